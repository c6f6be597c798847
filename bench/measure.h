// What a benchmark measures: `for (auto _ : Measure(state, "Memset"))`. bench/run prints it in one table.
#pragma once

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>

// The loop of a benchmark; its price is that of one item.
class Measure {
public:
    // `against` names the benchmark of the same program beside which the table shows this one.
    explicit Measure(benchmark::State& state, const char* against = "", int64_t itemsPerIteration = 1)
        : state(state), against(against), itemsPerIteration(itemsPerIteration) {}
    ~Measure() {
        const int64_t items = state.iterations() * itemsPerIteration;
        if (Executed()) {
            state.counters["instructions"] = double(Executed() - start) / double(items);
        }
        state.SetItemsProcessed(items);
        state.SetLabel(against);
    }
    Measure(const Measure&) = delete;

    auto begin() { return state.begin(); }
    auto end() {
        auto end = state.end();  // starts the clock
        start = Executed();
        return end;
    }

private:
    // The instructions of the process so far; 0 where nobody counts them. See instruction_counter.c.
    static uint64_t Executed() {
        static const volatile uint64_t* const count = [] {
            const char* path = getenv("INSTRUCTION_COUNT");
            const int file = path ? open(path, O_RDONLY | O_CLOEXEC) : -1;
            void* page = mmap(nullptr, sizeof *count, PROT_READ, MAP_SHARED, file, 0);
            close(file);
            return page == MAP_FAILED ? nullptr : static_cast<const volatile uint64_t*>(page);
        }();
        return count ? *count : 0;
    }

    benchmark::State& state;
    const char* against;
    int64_t itemsPerIteration;
    uint64_t start = 0;
};
