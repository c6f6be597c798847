// Lets the emulator count the instructions of the program that it runs. The count lies in the file that
// INSTRUCTION_COUNT names, where the program reads it. The emulator's interface is declared as far as it is used.
#include <fcntl.h>
#include <stddef.h>
#include <stdint.h>
#include <stdlib.h>
#include <sys/mman.h>
#include <unistd.h>

typedef uint64_t PluginId;
typedef struct Block Block;
int qemu_plugin_version = 1;
void qemu_plugin_register_vcpu_tb_trans_cb(PluginId id, void (*translated)(PluginId, Block*));
void qemu_plugin_register_vcpu_tb_exec_inline(Block* block, int operation, void* counter, uint64_t add);
size_t qemu_plugin_tb_n_insns(const Block* block);

static uint64_t* count;

static void AddToCount(PluginId id, Block* block) {
    qemu_plugin_register_vcpu_tb_exec_inline(block, 0, count, qemu_plugin_tb_n_insns(block));
}

int qemu_plugin_install(PluginId id, const void* info, int argc, char** argv) {
    const int file = open(getenv("INSTRUCTION_COUNT"), O_RDWR | O_CREAT, 0600);
    if (file < 0 || ftruncate(file, sizeof *count)) {
        return 1;
    }
    count = mmap(NULL, sizeof *count, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    if (count == MAP_FAILED) {
        return 1;
    }
    qemu_plugin_register_vcpu_tb_trans_cb(id, AddToCount);
    return 0;
}
