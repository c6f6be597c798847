// The machine: a folder and a shared memory that the processes of one test have in common.
#include <fcntl.h>
#include <spawn.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <map>
#include <system_error>

#include "os/kernel.h"

namespace fs = std::filesystem;

namespace Os {

namespace {

constexpr size_t PageSize = 4096;

// The first page of the shared memory lists its parts.
struct Contents {
    struct Part {
        char name[48];
        uint32_t offset, size;
    } parts[64];
};
static_assert(sizeof(Contents) <= PageSize);

struct Machine {
    std::string folder;
    int creator = 0;  // the process that removes the folder
    int memory = -1;
    Contents* contents = nullptr;
    std::mutex mutex;
    std::map<std::string, void*> mapped;
};

[[noreturn]] void Die(const char* what) {
    perror(what);
    abort();
}

void* Map(int file, uint32_t offset, size_t size) {
    void* address = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, static_cast<off_t>(offset));
    if (address == MAP_FAILED) {
        Die("can't map the machine's memory");
    }
    return address;
}

// Folders in memory come and go at once; those of a disk can take longer than a test.
fs::path TemporaryFolder() {
    const char* memory = "/dev/shm";
    return access(memory, W_OK) == 0 ? fs::path(memory) : fs::temp_directory_path();
}

// A process that crashed has left its folder, where the link to its memory leads nowhere.
void RemoveAbandoned(const fs::path& parent) {
    std::error_code error;
    for (const fs::directory_entry& entry : fs::directory_iterator(parent, error)) {
        const fs::path link = entry.path() / "memory";
        if (entry.path().filename().string().starts_with("machine-") && fs::is_symlink(link, error) &&
            fs::status(link, error).type() == fs::file_type::not_found) {
            fs::remove_all(entry.path(), error);
        }
    }
}

// The memory has no file, so that it is gone when a process crashes; the folder holds a link to it.
void Create(Machine& machine) {
    RemoveAbandoned(TemporaryFolder());
    std::string folder = TemporaryFolder() / "machine-XXXXXX";
    if (!mkdtemp(folder.data())) {
        Die(folder.c_str());
    }
    machine.folder = folder;
    machine.creator = getpid();
    machine.memory = memfd_create("machine", MFD_CLOEXEC);
    if (machine.memory < 0 || ftruncate(machine.memory, PageSize)) {
        Die("can't make the machine's memory");
    }
    const std::string file = "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(machine.memory);
    fs::create_symlink(file, folder + "/memory");
}

void Join(Machine& machine, const char* folder) {
    machine.folder = folder;
    machine.memory = open((machine.folder + "/memory").c_str(), O_RDWR | O_CLOEXEC);
    if (machine.memory < 0) {
        Die(folder);
    }
}

Machine& ThisMachine() {
    static Machine& machine = *[] {
        auto* made = new Machine;
        const char* folder = getenv("SIM_MACHINE");
        folder ? Join(*made, folder) : Create(*made);
        made->contents = static_cast<Contents*>(Map(made->memory, 0, PageSize));
        return made;
    }();
    return machine;
}

// A picture is wanted where the program was started, wherever it goes.
void KeepPicturePath() {
    const char* picture = getenv("SIM_PICTURE");
    if (picture && *picture != '/') {
        setenv("SIM_PICTURE", fs::absolute(picture).c_str(), true);
    }
}

__attribute__((constructor(101))) void StartMachine() {
    KeepPicturePath();
    const Machine& machine = ThisMachine();
    if (machine.creator) {
        System().platformId = VER_PLATFORM_WIN32_NT;
        fs::create_directory(ObjectFolder());
        InstallRegistry();
    }
}

__attribute__((destructor)) void EndMachine() {
    const Machine& machine = ThisMachine();
    if (machine.creator == getpid()) {
        std::error_code error;
        fs::remove_all(machine.folder, error);
    }
}

}  // namespace

void* MachineMemory(const char* name, size_t size) {
    Machine& machine = ThisMachine();
    std::lock_guard guard(machine.mutex);
    void*& address = machine.mapped[name];
    if (address) {
        return address;
    }
    flock(machine.memory, LOCK_EX);
    uint32_t end = PageSize;
    for (Contents::Part& part : machine.contents->parts) {
        if (!part.name[0]) {
            snprintf(part.name, sizeof part.name, "%s", name);
            part.offset = end;
            part.size = static_cast<uint32_t>(size);
            if (ftruncate(machine.memory, static_cast<off_t>(end + size))) {
                Die("can't enlarge the machine's memory");
            }
        }
        if (part.name == std::string_view(name)) {
            address = Map(machine.memory, part.offset, part.size);
            break;
        }
        end = (part.offset + part.size + PageSize - 1) / PageSize * PageSize;
    }
    flock(machine.memory, LOCK_UN);
    return address;
}

SystemState& System() {
    static auto& state = *static_cast<SystemState*>(MachineMemory("system", sizeof(SystemState)));
    return state;
}

std::string FileName(std::string_view name) {
    std::string result;
    for (const char c : name) {
        if (c == '/' || c == '%' || (c == '.' && result.empty())) {
            char code[4];
            snprintf(code, sizeof code, "%%%02X", static_cast<unsigned char>(c));
            result += code;
        } else {
            result += c;
        }
    }
    return result;
}

std::string ObjectFolder() {
    return ThisMachine().folder + "/objects";
}

std::string RegistryFolder() {
    return ThisMachine().folder + "/registry";
}

}  // namespace Os

std::string Sim::MachineFolder() {
    return Os::ThisMachine().folder;
}

int Sim::StartProcess(const std::vector<std::string>& arguments) {
    setenv("SIM_MACHINE", MachineFolder().c_str(), true);
    std::string program = fs::read_symlink("/proc/self/exe");
    std::vector<char*> argv = {program.data()};
    for (const std::string& argument : arguments) {
        argv.push_back(const_cast<char*>(argument.c_str()));
    }
    argv.push_back(nullptr);
    pid_t process = 0;
    if (posix_spawn(&process, program.c_str(), nullptr, nullptr, argv.data(), environ)) {
        Os::Die(program.c_str());
    }
    return process;
}

int Sim::WaitProcess(int processId) {
    int status = 0;
    while (waitpid(processId, &status, 0) < 0) {
        if (errno != EINTR) {
            return -1;
        }
    }
    return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
}
