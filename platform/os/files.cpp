// Files, and the kernel devices that programs open like files.
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <string>

#include "os/kernel.h"

namespace Os {

namespace {

// Opens files of the host system and registered devices behind one kind of handle. CreateFileA
// looks for a device of that name first and otherwise opens a file, locks it and wraps the
// descriptor in a kernel object. WriteFile and DeviceIoControl turn the handle back into its
// object and ask for the matching kind, so that a device cannot be written to as a file. The table
// of devices has no lock, so RegisterDevice must be done before other threads open anything.
std::map<std::string, DeviceProcs>& Devices() {
    static auto& devices = *new std::map<std::string, DeviceProcs>;
    return devices;
}

int OpenFlags(DWORD access) {
    const bool reads = access & GENERIC_READ, writes = access & GENERIC_WRITE;
    // With neither access asked for, the file is opened for reading. O_CLOEXEC keeps the
    // descriptor out of programs started with exec.
    return O_CLOEXEC | (reads && writes ? O_RDWR : writes ? O_WRONLY : O_RDONLY);
}

// Opens or makes the file; the last error tells which when both are allowed.
int OpenFile(const std::string& path, DWORD access, DWORD disposition) {
    const bool makes = disposition != OPEN_EXISTING;
    SetLastError(ERROR_SUCCESS);
    int file = -1;
    if (makes) {
        // O_EXCL makes this succeed only for a file that did not exist, which is how a made file
        // is told from an opened one.
        file = open(path.c_str(), OpenFlags(access) | O_CREAT | O_EXCL, 0666);
    }
    // With OPEN_ALWAYS on an existing file, the first try fails, this one opens it and the last
    // error becomes ERROR_ALREADY_EXISTS. For a new file this is skipped and ERROR_SUCCESS stays.
    if (file < 0 && disposition != CREATE_NEW) {
        file = open(path.c_str(), OpenFlags(access));
        SetLastError(file < 0 ? (errno == ENOENT ? ERROR_FILE_NOT_FOUND : ERROR_ACCESS_DENIED)
                     : makes  ? ERROR_ALREADY_EXISTS
                              : ERROR_SUCCESS);
    } else if (file < 0) {
        SetLastError(errno == EEXIST ? ERROR_FILE_EXISTS : ERROR_ACCESS_DENIED);
    }
    return file;
}

}  // namespace

void RegisterDevice(const char* name, DeviceProcs procs) {
    // Registering a name again replaces its procedures.
    Devices()[name] = procs;
}

}  // namespace Os

using namespace Os;

HANDLE WINAPI CreateFileA(LPCSTR name, DWORD access, DWORD share, LPSECURITY_ATTRIBUTES security, DWORD disposition,
                          DWORD attributes, HANDLE templateFile) {
    if (FailsWith("CreateFileA", ERROR_ACCESS_DENIED)) {
        return INVALID_HANDLE_VALUE;
    }
    // Relies on the dispositions being consecutive numbers; TRUNCATE_EXISTING lies above the range
    // and is refused.
    if (!name || disposition < CREATE_NEW || disposition > OPEN_ALWAYS) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return INVALID_HANDLE_VALUE;
    }
    // The name must match exactly, case and backslashes included, so this comes before the path is
    // rewritten.
    if (const auto device = Devices().find(name); device != Devices().end()) {
        const auto object = std::make_shared<KernelObject>(KernelObject::Device);
        object->device = device->second;
        return AddHandle(object);
    }
    std::string path = name;
    std::replace(path.begin(), path.end(), '\\', '/');
    const int file = OpenFile(path, access, disposition);
    if (file < 0) {
        return INVALID_HANDLE_VALUE;
    }
    const auto object = std::make_shared<KernelObject>(KernelObject::File);
    object->file = file;
    // Any sharing gives a shared lock, none an exclusive one. A file open without sharing thus
    // refuses a second open, even within this process, and LOCK_NB makes that fail at once instead
    // of waiting.
    if (flock(file, (share ? LOCK_SH : LOCK_EX) | LOCK_NB)) {
        SetLastError(ERROR_SHARING_VIOLATION);
        return INVALID_HANDLE_VALUE;
    }
    // Emptied only once the lock is held; otherwise a refused open would already have wiped a file
    // that another holder uses.
    if (disposition == CREATE_ALWAYS && ftruncate(file, 0)) {
        SetLastError(ERROR_ACCESS_DENIED);
        return INVALID_HANDLE_VALUE;
    }
    return AddHandle(object);
}

BOOL WINAPI WriteFile(HANDLE handle, LPCVOID data, DWORD size, LPDWORD written, LPOVERLAPPED overlapped) {
    // Cleared first, so that each failure below reports 0 bytes.
    if (written) {
        *written = 0;
    }
    if (FailsWith("WriteFile", ERROR_ACCESS_DENIED)) {
        return FALSE;
    }
    const ObjectPointer object = FindObject(handle, KernelObject::File);
    if (!object) {
        return FALSE;
    }
    // May write fewer bytes than asked; that still counts as success, and only the written count
    // tells.
    const ssize_t count = write(object->file, data, size);
    if (count < 0) {
        SetLastError(ERROR_ACCESS_DENIED);
        return FALSE;
    }
    if (written) {
        *written = static_cast<DWORD>(count);
    }
    return TRUE;
}

BOOL WINAPI DeviceIoControl(HANDLE handle, DWORD code, LPVOID input, DWORD inputSize, LPVOID output, DWORD outputSize,
                            LPDWORD returned, LPOVERLAPPED overlapped) {
    if (FailsWith("DeviceIoControl", ERROR_INVALID_FUNCTION)) {
        return FALSE;
    }
    const ObjectPointer object = FindObject(handle, KernelObject::Device);
    if (!object) {
        return FALSE;
    }
    // Stands in when the caller passes no pointer, so that the device can store its count without
    // a check.
    DWORD unwanted = 0;
    return object->device.control(code, input, inputSize, output, outputSize, returned ? returned : &unwanted);
}
