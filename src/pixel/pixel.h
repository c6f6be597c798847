// Pixel rectangles: what other folders call of them.
#pragma once

#include "context/context.h"

// Reads a 32 x 32 bit pattern from the application's memory under the unpack state.
void UnpackStipple(GLContext* context, const GLubyte* mask, PolygonStipple* pattern);
// Writes one under the pack state.
void PackStipple(GLContext* context, const PolygonStipple& pattern, GLubyte* mask);

void RasterizeBitmapSw(GLContext*, const BitmapParams& params, const GLubyte* bits);
// The pixel of a bitmap's first bit, with the window's origin, and the way to the next row.
struct BitmapPlace {
    int64_t x, y;
    int step;
};
BitmapPlace PlaceOfBitmap(const GLContext*, const BitmapParams& params);
// The one colour of a bitmap, in the buffer's units: what textures and fog make of the raster position's.
void FindBitmapColor(GLContext*, float color[4]);
void MoveRasterPosition(GLContext*, float x, float y);

// ---- Images --------------------------------------------------------------------------------------------------------
// Whoever moves an image describes both ends, lays them out, and calls one of the transfers.

// What images have for 1 in unsigned integers of 32 bits: a float holds it.
constexpr double LargestOf32Bits = 4294964992.0;

int BytesPerElement(GLenum type);  // 0 for no type
// The error of an application's type for pixels of a format, or GL_NO_ERROR. Who takes GL_BITMAP is another question.
GLenum CheckPixelType(GLenum format, GLenum type);

// Describe an image of the application, under its unpack or its pack state; but for the images that are skipped.
void InitUnpackSpanInfo(GLContext* context, PixelSpanInfo* span, int width, int height, int depth, GLenum format,
                        GLenum type, const void* pixels);
void InitPackSpanInfo(GLContext* context, PixelSpanInfo* span, int width, int height, int depth, GLenum format,
                      GLenum type, void* pixels);
// Where the first image for a 3D texture lies in the application's memory. Other calls skip no images.
uint8_t* SkipImages(const PixelStoreState& store, int width, int height, GLenum format, GLenum type,
                    const void* pixels);

// Describes a rectangle of the read buffer as the source, and cuts it to the window. False: nothing is left of it.
void InitFramebufferReadSpan(GLContext* context, PixelSpanInfo* span, int x, int y, int width, int height);
bool ClipReadRectangle(GLContext* context, PixelSpanInfo* span);

// Compute strides and the first pixel of an end; reset the span's flags.
void ComputeSrcImageLayout(PixelSpanInfo* span);
void ComputeDstImageLayout(PixelSpanInfo* span);

// Move an image between memory and memory, or out of the framebuffer, whose buffers the caller has locked.
void TransferImage(GLContext* context, PixelSpanInfo* span);
void TransferFramebufferToImage(GLContext* context, PixelSpanInfo* span);

// Copies an image out of the application's memory into tight rows, as display lists keep it: into memory of the
// caller's, or of its own, which the caller frees with the context's allocator. Null without an image, and when memory
// ran out, which is recorded.
void CopyClientImage(GLContext* context, int width, int height, int depth, GLenum format, GLenum type,
                     const void* pixels, void* copy);
void* UnpackClientImage(GLContext* context, int width, int height, int depth, GLenum format, GLenum type,
                        const void* pixels);
// Copies such an image to the application's memory under the pack state.
void PackClientImage(GLContext* context, int width, int height, GLenum format, GLenum type, const void* copy,
                     void* pixels);
// Bytes of such an image.
uint64_t ImageSizeBytes(int width, int height, int depth, GLenum format, GLenum type);

// ---- Life of a context ---------------------------------------------------------------------------------------------
// At creation, or at the first make-current; false when memory ran out. A free takes up whatever was made.

bool InitPixelState(GLContext* context);
void FreePixelState(GLContext* context);
