// The registry: a folder for each key and a file for each value, so that all processes of the machine have one.
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>

#include "os/kernel.h"

namespace fs = std::filesystem;

namespace Os {

namespace {

constexpr std::string_view DriverPrefix = "Vyn.3D.";

// The mutex guards all members. An open key is nothing but a number that leads to its folder; the
// values stay in the files and are read anew by each query.
struct Records {
    std::mutex mutex;
    std::map<uintptr_t, std::string> open;  // the folders of open keys
    // Counts successful opens by folder. Closing a key doesn't lower it, which is what
    // KeyOpenCount relies on.
    std::map<std::string, int> openCounts;
    uintptr_t last = 0;
};

Records& TheRecords() {
    static Records& records = *new Records;
    return records;
}

// Letters count alike, small or capital.
std::string EntryName(std::string_view name) {
    std::string result = FileName(name);
    // Taking the characters as unsigned keeps bytes above 127 within the range that tolower
    // accepts.
    std::transform(result.begin(), result.end(), result.begin(), [](unsigned char c) { return tolower(c); });
    return result;
}

// The folder of a key below another.
std::string KeyFolder(std::string folder, std::string_view path) {
    // Goes through the path piece by piece and skips empty pieces, so doubled, leading or trailing
    // backslashes make no difference.
    while (!path.empty()) {
        const size_t end = std::min(path.find('\\'), path.size());
        if (end) {
            folder += "/" + EntryName(path.substr(0, end));
        }
        // Drops the piece and its backslash; the last piece has none, hence the limit. For "A\B",
        // 2 characters go first and then 1.
        path.remove_prefix(std::min(end + 1, path.size()));
    }
    return folder;
}

std::string MachineKey(std::string_view path) {
    return KeyFolder(RegistryFolder() + "/machine", path);
}

// Values stand beside keys, so their names are told apart.
std::string ValueFile(const std::string& keyFolder, std::string_view name) {
    return keyFolder + "/=" + EntryName(name);
}

// The caller holds the mutex. An empty result means that the handle is neither a predefined key
// nor an open one.
std::string FolderOf(Records& records, HKEY key) {
    if (key == HKEY_LOCAL_MACHINE) {
        return RegistryFolder() + "/machine";
    }
    if (key == HKEY_CURRENT_USER) {
        return RegistryFolder() + "/user";
    }
    const auto found = records.open.find(reinterpret_cast<uintptr_t>(key));
    return found == records.open.end() ? "" : found->second;
}

// The value's type, then its bytes; nothing when there is no such value.
std::string ReadValue(const std::string& file) {
    std::ifstream stream(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
}

}  // namespace

void InstallRegistry() {
    fs::create_directories(MachineKey(Sim::DriverKey));
    fs::create_directories(RegistryFolder() + "/user");
    const std::string path = std::string("\\Registry\\Machine\\") + Sim::DriverKey;
    // The size counts the terminating zero, which belongs to the data of a string value. The
    // value's name has backslashes too, but only key paths are split at them.
    Sim::SetRegistryValue("HARDWARE\\DEVICEMAP\\VIDEO", "\\Device\\Video0", REG_SZ,
                          std::string_view(path.c_str(), path.size() + 1));
}

}  // namespace Os

using namespace Os;

LSTATUS WINAPI RegOpenKeyExA(HKEY key, LPCSTR subKey, DWORD options, REGSAM access, HKEY* result) {
    // The usual error, which Fails replaces if the test named another. Registry functions return
    // their error and leave the last error alone.
    LSTATUS error = ERROR_FILE_NOT_FOUND;
    if (Fails("RegOpenKeyExA", &error)) {
        return error;
    }
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    const std::string parent = FolderOf(records, key);
    if (parent.empty()) {
        return ERROR_INVALID_HANDLE;
    }
    // Without a subkey this opens the same key again, under a handle of its own.
    const std::string folder = KeyFolder(parent, subKey ? subKey : "");
    std::error_code none;
    if (!fs::is_directory(folder, none)) {
        return ERROR_FILE_NOT_FOUND;
    }
    // An ordinary user is refused as soon as one requested right lies outside KEY_READ. A missing
    // key is reported as missing first, whatever the rights.
    if (System().ordinaryUser && access & ~KEY_READ) {
        return ERROR_ACCESS_DENIED;
    }
    // Numbers from 4 upwards stay far from those of the predefined keys.
    records.last += 4;
    records.open[records.last] = folder;
    ++records.openCounts[folder];
    ++Counts.registryKeys;
    *result = reinterpret_cast<HKEY>(records.last);
    return ERROR_SUCCESS;
}

// Without `data` this only tells type and size, so a caller can ask for the size first and then
// fetch the bytes.
LSTATUS WINAPI RegQueryValueExA(HKEY key, LPCSTR name, LPDWORD reserved, LPDWORD type, LPBYTE data, LPDWORD size) {
    LSTATUS error = ERROR_FILE_NOT_FOUND;
    if (Fails("RegQueryValueExA", &error)) {
        return error;
    }
    if (reserved || (data && !size)) {
        return ERROR_INVALID_PARAMETER;
    }
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    const std::string folder = FolderOf(records, key);
    if (folder.empty()) {
        return ERROR_INVALID_HANDLE;
    }
    const std::string value = ReadValue(ValueFile(folder, name ? name : ""));
    // Every stored value begins with its four-byte type, so anything shorter, such as the empty
    // result for a missing file, is no value.
    if (value.size() < sizeof(DWORD)) {
        return ERROR_FILE_NOT_FOUND;
    }
    if (type) {
        memcpy(type, value.data(), sizeof(DWORD));
    }
    const size_t count = value.size() - sizeof(DWORD);
    // Must be settled before `*size` is overwritten with the true size. A REG_DWORD file has 8
    // bytes, so the count is 4: a buffer of 2 gets ERROR_MORE_DATA, no bytes, and 4 as the size.
    const bool fits = !data || *size >= count;
    if (data && fits) {
        memcpy(data, value.data() + sizeof(DWORD), count);
    }
    if (size) {
        *size = static_cast<DWORD>(count);
    }
    return fits ? ERROR_SUCCESS : ERROR_MORE_DATA;
}

LSTATUS WINAPI RegCloseKey(HKEY key) {
    // Predefined keys have no record, so closing them changes nothing and they stay usable.
    if (key == HKEY_LOCAL_MACHINE || key == HKEY_CURRENT_USER) {
        return ERROR_SUCCESS;
    }
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    // Nothing is erased for an unknown handle or one already closed, and the count of open keys
    // stays right.
    if (!records.open.erase(reinterpret_cast<uintptr_t>(key))) {
        return ERROR_INVALID_HANDLE;
    }
    --Counts.registryKeys;
    return ERROR_SUCCESS;
}

namespace Sim {

const char* const DriverKey = "SYSTEM\\CurrentControlSet\\Services\\vyn\\Device0";

void SetRegistryValue(std::string_view key, std::string_view name, DWORD value) {
    SetRegistryValue(key, name, REG_DWORD, {reinterpret_cast<const char*>(&value), sizeof value});
}

// Makes the key's folders where they are missing. Opening the stream empties an existing file, so
// a new value replaces the old one whole, type included.
void SetRegistryValue(std::string_view key, std::string_view name, DWORD type, std::string_view bytes) {
    const std::string folder = MachineKey(key);
    fs::create_directories(folder);
    std::ofstream stream(ValueFile(folder, name), std::ios::binary);
    stream.write(reinterpret_cast<const char*>(&type), sizeof type).write(bytes.data(), bytes.size());
}

void RemoveRegistryValue(std::string_view key, std::string_view name) {
    fs::remove(ValueFile(MachineKey(key), name));
}

void RemoveRegistryKey(std::string_view key) {
    // Takes the keys and values below along. Handles open on them stay valid, but their queries
    // then find no value.
    fs::remove_all(MachineKey(key));
}

void SetDriverValue(std::string_view name, DWORD value) {
    // The driver's values share one prefix: the name "X" is stored as "Vyn.3D.X".
    SetRegistryValue(DriverKey, std::string(DriverPrefix).append(name), value);
}

int KeyOpenCount(std::string_view key) {
    Records& records = TheRecords();
    std::lock_guard guard(records.mutex);
    // MachineKey brings the path to the same form as RegOpenKeyExA does, so capitals don't matter
    // here.
    const auto found = records.openCounts.find(MachineKey(key));
    return found == records.openCounts.end() ? 0 : found->second;
}

}  // namespace Sim
