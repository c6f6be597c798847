// The steps that a transfer of pixels is put together from, for the folder's own files. Each works on `count` pixels of
// a row. Inside a transfer colours travel as rows of floats. Each finder answers null where no step is needed.
#pragma once

#include "context/context.h"

// ---- From a stored row to floats -----------------------------------------------------------------------------------

// Makes the stored elements readable: swaps bytes, aligns, and skips what minification leaves out.
SpanModifier FindPrepareStep(bool swap, bool misaligned, bool skip, int elementBytes);
// Elements to floats. `stepped`: bits that minification leaves out are skipped here.
SpanModifier FindUnpackStep(GLenum format, GLenum type, bool stepped);
// Components of a format to R, G, B, A: with glPixelTransfer, or alone, in the buffer's units or from 0 to 1. The first
// also serves indices, stencil and depth.
SpanModifier FindTransferStep(GLenum format);
SpanModifier FindExpandStep(GLenum format, bool toBuffer);

// ---- From floats to a stored row -----------------------------------------------------------------------------------

// R, G, B, A to the components of a format. `sum`: luminance is the sum of the colours, as glReadPixels has it.
SpanModifier FindSelectStep(GLenum format, bool fromBuffer, bool sum);
SpanModifier FindPackStep(GLenum format, GLenum type);
SpanModifier FindStoreStep(bool swap, bool misaligned, int elementBytes);

// The components of a type that holds a whole pixel in one word; 0 for other types.
int PackedComponents(GLenum type);

// ---- Single steps --------------------------------------------------------------------------------------------------

#define SPAN_MODIFIER(Name) void Name(GLContext*, PixelSpanInfo*, const void* in, void* out);
SPAN_MODIFIER(CopySpanBytes)
SPAN_MODIFIER(ClampSourceSpanUnit)       // the source's components, to 0 and 1
SPAN_MODIFIER(ClampSpanUnit)             // the destination's
SPAN_MODIFIER(ClampSpanNonNegative)      // the destination's, to 0 and more
SPAN_MODIFIER(PostColorMatrixScaleBias)  // R, G, B, A, as the next ones; results may lie outside their range
SPAN_MODIFIER(ClampSpanRgba)             // to the range in which colours travel
SPAN_MODIFIER(NormalizeSpanRgba)         // from the buffer's units to 0 and 1
#undef SPAN_MODIFIER

// Converts rows of bytes and shorts to an image's layout without floats; null where there is no such converter.
SpanModifier FindByteConverter(const PixelImageDesc& from, const PixelImageDesc& to);

// ---- The framebuffer's ends ----------------------------------------------------------------------------------------

// By the kind of pixels: GL_STENCIL_INDEX, GL_COLOR_INDEX, GL_DEPTH_COMPONENT, or any format of colours.
SpanReader FindSpanReader(GLenum format, bool stepped);
SpanWriter FindSpanWriter(GLenum format, bool zoomed);
// Texture and fog at the raster position, for up to MaxTextureRun fragments there.
void ShadeRasterColors(GLContext*, float (*colors)[4], int count);
