// A lock that lies in memory of the machine, so that all its processes share it. Zeroed memory is a free lock.
#pragma once

#include <sched.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdint>

namespace Os {

// Of any process of the machine.
inline bool HasEnded(int threadId) {
    return kill(threadId, 0) != 0 && errno == ESRCH;
}

class MachineLock {
public:
    void lock() {
        thread_local const auto self = static_cast<uint32_t>(syscall(SYS_gettid));
        for (uint32_t spins = 1;; ++spins) {
            uint32_t holder = 0;
            if (owner.compare_exchange_weak(holder, self)) {
                return;
            }
            sched_yield();
            // A process that ended while it held the lock never gives it back.
            if (spins % 1024 == 0 && holder && HasEnded(static_cast<int>(holder))) {
                owner.compare_exchange_strong(holder, 0);
            }
        }
    }
    void unlock() { owner = 0; }

private:
    std::atomic<uint32_t> owner;
};

}  // namespace Os
