// The command stream: queues the words of each submission and runs them.
#pragma once

#include <cstdint>

namespace Card {

// The words around the command that runs, for reports of faults.
struct StreamPosition {
    const uint32_t* words;
    uint32_t count, at;
};
extern StreamPosition CurrentPosition;

// Runs as many queued words as a waiting program gives a delayed engine time for.
void RunWhileWaiting();

}  // namespace Card
