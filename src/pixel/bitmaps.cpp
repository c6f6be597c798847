// glBitmap, and bitmaps drawn by the processor.
#include <algorithm>

#include "device/device.h"
#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "icd/entries.h"
#include "pixel/pixel.h"
#include "pixel/span_steps.h"
#include "swrast/swrast.h"
#include "texture/texture.h"

void ShadeRasterColors(GLContext* context, float (*colors)[4], int count) {
    const Vertex& raster = context->state.rasterVertex;
    if (context->textures.activeCount > 0) {
        TextureFragments(context, colors, count, raster.texCoord, nullptr);
    }
    if (context->state.enable.bits & EnableFog) {
        FogFragments(context, colors, count, &raster);
    }
}

BitmapPlace PlaceOfBitmap(const GLContext* context, const BitmapParams& params) {
    const float* raster = context->state.rasterVertex.window;
    const int step = context->window.yInverted ? -1 : 1;
    return {Truncate<int32_t>(raster[0] - params.xOrigin), Truncate<int32_t>(raster[1] - float(step) * params.yOrigin),
            step};
}

void FindBitmapColor(GLContext* context, float color[4]) {
    for (int c = 0; c < 4; ++c) {
        color[c] = (*context->state.rasterVertex.colors)[c] * context->colorScales.toBuffer[c];
    }
    ShadeRasterColors(context, reinterpret_cast<float(*)[4]>(color), 1);
}

// Draws a fragment for each bit that is set, as far as bitmaps may go.
static void DrawBits(GLContext* context, const BitmapParams& params, const GLubyte* bits) {
    const Vertex& raster = context->state.rasterVertex;
    const Box box = context->window.Biased(context->window.pixelBox);
    Fragment fragment = {.z = Truncate<uint32_t>(FragmentZ(context, raster.window[2]))};
    FindBitmapColor(context, fragment.color);

    const auto [x0, y0, step] = PlaceOfBitmap(context, params);
    const int64_t firstColumn = std::max<int64_t>(box.x0 - x0, 0);
    const int64_t endColumn = std::min<int64_t>(box.x1 - x0, params.width);
    const size_t rowBytes = (size_t(params.width) + 7) / 8;
    for (int row = 0; row < params.height; ++row, bits += rowBytes) {
        const int64_t y = y0 + int64_t(row) * step;
        if (y < box.y0 || y >= box.y1) {
            continue;
        }
        fragment.y = int32_t(y);
        for (int64_t column = firstColumn; column < endColumn; ++column) {
            if (bits[column / 8] & 0x80 >> column % 8) {
                fragment.x = int32_t(x0 + column);
                context->raster.procs.storeFragment(context->buffers.draw, &fragment);
            }
        }
    }
}

void RasterizeBitmapSw(GLContext* context, const BitmapParams& params, const GLubyte* bits) {
    if (!context->state.rasterValid) {
        return;
    }
    if (context->renderMode == GL_FEEDBACK) {
        FeedbackPixels(context, GL_BITMAP_TOKEN);
    } else if (context->renderMode == GL_RENDER && bits) {
        PreparePixelCommand(context);
        const TextureReading textures(context);
        LockContextBuffers(context);
        DrawBits(context, params, bits);
        UnlockContextBuffers(context);
    }
    MoveRasterPosition(context, params.xMove, params.yMove);
}

void MoveRasterPosition(GLContext* context, float x, float y) {
    Vertex& raster = context->state.rasterVertex;
    raster.window[0] += x;
    raster.window[1] += context->window.yInverted ? -y : y;
}

// Whether rows follow each other as they are drawn from. Those in lists do.
static bool IsPacked(const PixelStoreState& unpack, int width, uint64_t rowBytes) {
    return !(unpack.lsbFirst || unpack.skipPixels || unpack.skipRows) &&
           (unpack.rowLength == 0 || unpack.rowLength == width) && rowBytes % uint32_t(unpack.alignment) == 0;
}

// Draws a bitmap of the application's memory, and moves the raster position.
static void RenderBitmap(GLContext* context, const BitmapParams& params, const GLubyte* bitmap) {
    GLubyte letter[512];  // text allocates nothing
    const uint64_t rowBytes = (uint64_t(params.width) + 7) / 8, size = rowBytes * uint64_t(params.height);
    if (bitmap && size && IsPacked(context->pixel.unpack, params.width, rowBytes)) {
        return context->pixel.bitmap(context, params, bitmap);
    }
    if (bitmap && size && size <= sizeof letter) {
        CopyClientImage(context, params.width, params.height, 1, GL_COLOR_INDEX, GL_BITMAP, bitmap, letter);
        return context->pixel.bitmap(context, params, letter);
    }
    void* bits = UnpackClientImage(context, params.width, params.height, 1, GL_COLOR_INDEX, GL_BITMAP, bitmap);
    context->pixel.bitmap(context, params, static_cast<const GLubyte*>(bits));
    context->allocator.release(context, bits);
}

void APIENTRY ExecBitmap(GLsizei width, GLsizei height, GLfloat xOrigin, GLfloat yOrigin, GLfloat xMove, GLfloat yMove,
                         const GLubyte* bitmap) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    ValidatePending(context);
    if (width < 0 || height < 0) {
        return SetGLError(GL_INVALID_VALUE);
    }
    RenderBitmap(context, {width, height, xOrigin, yOrigin, xMove, yMove}, bitmap);
}
