// The graphics card: the display driver that answers escapes, the kernel device, and the engine behind them.
#pragma once

#include <cstdint>

namespace Card {

// Hands words to the engine, which copies them. `addressesAreProcess`: vertex addresses in them are addresses of this
// process, and are read before the call returns.
void Submit(const uint32_t* words, uint32_t count, bool addressesAreProcess);
// Runs everything queued.
void Finish();
bool Idle();

// Off for benchmarks, which leave out what the card does.
extern bool DrawingOn;

}  // namespace Card
