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

// Saved as a whole by glPushAttrib(GL_PIXEL_MODE_BIT).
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
    PixelIndexOrStencil = 0x4,
    PixelModifyColor = 0x8,
    PixelMapOrScaleColor = 0x10,
    PixelModifyDepth = 0x20,
    PixelPostConvolution = 0x100,
    PixelPostColorMatrix = 0x800,
};

// The procedures that move pixel rectangles, and what validation derived for them.
struct PixelProcs {
    // `tight`: the image comes packed from a display list.
    void (*draw)(GLContext*, GLsizei width, GLsizei height, GLenum format, GLenum type, const void* pixels, bool tight);
    void (*read)(GLContext*, GLint x, GLint y, GLsizei width, GLsizei height, GLenum format, GLenum type, void* pixels);
    void (*copy)(GLContext*, GLint x, GLint y, GLsizei width, GLsizei height, GLenum format);
    void (*bitmap)(GLContext*, GLsizei width, GLsizei height, GLfloat xOrigin, GLfloat yOrigin, GLfloat xMove,
                   GLfloat yMove, const GLubyte* bits);
};

struct PixelState {
    PixelStoreState pack, unpack;
    PixelMapRecord maps[PixelMapCount];
    PixelProcs procs;
    uint32_t modes;      // PixelMode
    bool fastPath;       // fragments go to the buffer as they are
    float fillColor[4];  // the transferred defaults of components that a format lacks, in the buffer's units
    bool colorTablesValid, indexTablesValid;
};
