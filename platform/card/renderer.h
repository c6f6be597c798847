// The 3D engine: takes vertex data, puts primitives together and draws them by the registers.
#pragma once

#include <cstdint>

namespace Card {

// Vertices that stand in the command stream.
void DrawInline(const uint32_t* vertices, uint32_t words);
// Vertices in memory, as the buffer registers describe them.
void DrawBuffer();
// The same through 16-bit indices, two in a word.
void DrawIndexed(const uint32_t* indices, uint32_t words);

// Fills the depth surface with the clear value.
void ClearDepthSurface(uint32_t value);

}  // namespace Card
