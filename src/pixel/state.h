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

struct PixelState {
    PixelStoreState pack, unpack;
    PixelMapRecord maps[PixelMapCount];
};
