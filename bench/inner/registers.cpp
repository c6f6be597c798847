// Register writes into the command queue, beside a loop that only stores their words.
#include "../measure.h"
#include "context/context.h"
#include "device/device.h"

// Both benchmarks fill the same array with 1024 pairs of words, one by bare stores and one through
// WriteRegister, so the difference is what the function adds. The addresses go round 64 registers,
// 4 bytes apart: pair 65 meets REG_ENABLE0 + 4 again.
constexpr int Pairs = 1024;
static uint32_t Words[2 * Pairs];

static void PlainStores(benchmark::State& state) {
    for (auto _ : Measure(state, "", Pairs)) {
        uint32_t* next = Words;
        for (uint32_t i = 0; i < Pairs; ++i) {
            *next++ = RegWriteHeader | (REG_ENABLE0 + i % 64 * 4);
            *next++ = i;
        }
        benchmark::ClobberMemory();
    }
}
BENCHMARK(PlainStores);

static void RegisterWrites(benchmark::State& state) {
    static GLContext context;
    for (auto _ : Measure(state, "PlainStores", Pairs)) {
        // Set back for every iteration, since the array has room for just one round of pairs.
        context.device.queue.cursor = Words;
        for (uint32_t i = 0; i < Pairs; ++i) {
            WriteRegister(&context, REG_ENABLE0 + i % 64 * 4, i);
        }
        benchmark::ClobberMemory();
    }
}
BENCHMARK(RegisterWrites);

BENCHMARK_MAIN();
