// Pixel store, transfer and map state.
#pragma once

#include "context/basics.h"

struct PixelStoreState {
    uint8_t swapBytes, lsbFirst;
    int32_t rowLength, imageHeight, skipImages, skipRows, skipPixels, alignment;
};

struct RgbaFactors {
    float scale[4], bias[4];
};

// Saved as a whole by glPushAttrib(GL_PIXEL_MODE_BIT). Nothing convolves: its factors are only answered.
struct PixelModeState {
    RgbaFactors color;
    float depthScale, depthBias;
    RgbaFactors postConvolution, postColorMatrix;
    float zoomX, zoomY;
    int32_t indexShift, indexOffset;
    uint8_t mapColor, mapStencil;
    GLenum readBuffer, requestedReadBuffer;
};

// One of the ten maps, GL_PIXEL_MAP_I_TO_I and on; the first two hold integers, the others floats from 0 to 1.
struct PixelMapRecord {
    int32_t size;
    union {
        int32_t* indexes;
        float* values;
    };
};
constexpr int PixelMapCount = 10;

// What transfers have to do to pixels.
enum PixelMode : uint32_t {
    PixelModifyIndex = 0x1,
    PixelModifyStencil = 0x2,
    PixelModifyColor = 0x4,
    PixelMapOrScaleColor = 0x8,
    PixelModifyDepth = 0x10,
    PixelPostColorMatrix = 0x20,
};

// Formats and types that only images of the driver's own have.
constexpr GLenum FormatTableLuminanceAlpha = 1;              // of colour tables: two components
enum TexelLayout : GLenum { TexelXrgb1555, TexelArgb4444 };  // 16-bit texels of the chip

// One end of a transfer of pixels: an image in memory, or the framebuffer, which has no address.
struct PixelImageDesc {
    GLenum format, type;
    uint8_t* base;   // as the caller gave it
    uint8_t* start;  // the first pixel to move
    ptrdiff_t rowStride, imageStride;
    int32_t elements, elementBytes, groupBytes;  // of one pixel
    bool swapBytes, lsbFirst;
    int32_t skipPixels, skipRows, skipImages;  // clipping adds to them
    int32_t rowLength, imageHeight;            // never 0 once filled
    int32_t alignment;
    int32_t bitOffset;  // GL_BITMAP: of the first pixel within its byte
};

struct PixelSpanInfo;
struct ComponentTables;
// The steps of a transfer; each works on one row.
using SpanModifier = void (*)(GLContext*, PixelSpanInfo*, const void* in, void* out);
using SpanReader = void (*)(GLContext*, PixelSpanInfo*, void* out);
using SpanWriter = void (*)(GLContext*, PixelSpanInfo*, const void* in);

// The columns or rows that a drawn image covers, in the order of its pixels.
struct AxisRun {
    int32_t start, count;
    int32_t direction;  // +1 or -1
    double offset;      // from the image's first edge to the centre of the first column or row
};

// One transfer of a rectangle of pixels, on the stack of whoever does it. The steps are chosen once and run on each
// row.
struct PixelSpanInfo {
    PixelImageDesc src, dst;
    int32_t width, height, depth;  // of the source, after clipping
    int64_t readX, readY;          // window position that is read
    double dstX, dstY;             // where drawing starts, counted from the window's lower left corner
    float zoomX, zoomY;            // the size of a drawn pixel
    AxisRun columns, rows;
    uint32_t rasterZ;  // depth of drawn colours, as a fraction of the range
    // For each source pixel the columns that it covers; when minifying, for each column the pixel that it shows.
    int32_t* runTable;
    int32_t count;  // pixels of the row under way; a step that skips pixels lowers it
    int32_t modifierCount;
    SpanReader reader;
    SpanModifier modifiers[13];
    SpanWriter writer;
    const ComponentTables* tables;  // of the step that looks pixels up
    bool scaleToBuffer;             // colours travel in the colour buffer's units, not from 0 to 1
    bool transferOn;                // glPixelTransfer applies
};

// A glBitmap call without its bits, as display lists keep it.
struct BitmapParams {
    int32_t width, height;
    float xOrigin, yOrigin, xMove, yMove;
};

struct PixelState {
    PixelStoreState pack, unpack;
    PixelMapRecord maps[PixelMapCount];
    // Chosen by validation. Rows are tight, bit 7 first; null bits only move the raster position.
    void (*bitmap)(GLContext*, const BitmapParams& params, const GLubyte* bits);
    uint32_t modes;      // PixelMode
    float fillColor[4];  // the transferred defaults of components that a format lacks, in the buffer's units
};
