// The 2D engine: fills, copies and filters of rectangles in video memory.
#pragma once

#include <cstdint>

namespace Card {

enum BlitOperation : uint32_t { BlitCopy = 1, BlitBlend = 2, BlitFill = 5 };

// The operand words that an operation takes; 0 for one that does not exist.
uint32_t BlitOperandCount(uint32_t operation);
// True for a copy whose texels follow in the stream.
bool BlitNeedsTexels(uint32_t operation, const uint32_t* operands);
void Blit(uint32_t operation, const uint32_t* operands, const uint32_t* texels = nullptr, uint32_t texelWords = 0);

}  // namespace Card
