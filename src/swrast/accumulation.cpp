// The accumulation buffer. It holds four signed 16-bit channels for each pixel, 32767 for the largest value of a colour
// buffer's. What leaves that range wraps.
#include <emmintrin.h>

#include "device/device.h"
#include "glcore/glcore.h"
#include "icd/entries.h"
#include "swrast/buffers.h"
#include "swrast/runs.h"
#include "swrast/swrast.h"

struct AccumPixel {
    int16_t channels[4];
};

// A part of a row that is worked on together.
struct AccumRun {
    int x, y;  // window position
    AccumPixel* pixels;
    int count;
};
constexpr int MaxAccumRun = 64;

// What a clear reaches is worked on, with other buffers locked as well.
template <class Body> static void ForEachRun(GLContext* context, uint32_t otherBuffers, Body body) {
    LockBuffers(context, MaskAccum | otherBuffers);
    const Box box = ClearBox(context);
    const BufferRecord* record = context->buffers.accum.record;
    for (int y = box.y0; y < box.y1 && record->address; ++y) {  // there is none when memory was short
        auto* row = reinterpret_cast<AccumPixel*>(record->address + y * record->pitchBytes);
        for (int x = box.x0; x < box.x1; x += MaxAccumRun) {
            body(AccumRun{x + context->window.originX, y + context->window.originY, row + x,
                          std::min(MaxAccumRun, box.x1 - x)});
        }
    }
    UnlockBuffers(context, MaskAccum | otherBuffers);
}

// Towards zero, the low 16 bits of the result.
static AccumPixel CutOff(Quad value) {
    int32_t whole[4];
    _mm_storeu_si128(reinterpret_cast<__m128i*>(whole), _mm_cvttps_epi32(value));
    return {{int16_t(whole[0]), int16_t(whole[1]), int16_t(whole[2]), int16_t(whole[3])}};
}

static Quad Widen(const AccumPixel& pixel) {
    const int16_t* channels = pixel.channels;
    return Quad{float(channels[0]), float(channels[1]), float(channels[2]), float(channels[3])};
}

static AccumPixel operator+(const AccumPixel& a, const AccumPixel& b) {
    AccumPixel sum;
    for (int i = 0; i < 4; ++i) {
        sum.channels[i] = int16_t(a.channels[i] + b.channels[i]);
    }
    return sum;
}

// ---- The operations of glAccum -------------------------------------------------------------------------------------

// Takes the colours of the read buffer, times a factor; `combine` puts them to what is there.
template <class Combine> static void Collect(GLContext* context, float value, Combine combine) {
    const BufferState& buffers = context->buffers;
    const Quad factor = value * QuadOf(buffers.accum.scale);
    ForEachRun(context, buffers.readBits, [&](const AccumRun& run) {
        float colors[MaxAccumRun][4];
        buffers.read->fetch(buffers.read, run.x, run.y, run.count, colors);
        for (int i = 0; i < run.count; ++i) {
            run.pixels[i] = combine(run.pixels[i], CutOff(factor * QuadOf(colors[i])));
        }
    });
}

template <class Function> static void Change(GLContext* context, Function function) {
    ForEachRun(context, 0,
               [&](const AccumRun& run) { std::transform(run.pixels, run.pixels + run.count, run.pixels, function); });
}

// Neither blending nor logic operations touch what comes back.
static void Return(GLContext* context, float value) {
    BufferState& buffers = context->buffers;
    uint32_t& modes = context->validation.rasterModes;
    const uint32_t formerModes = modes;
    const Quad factor = value * QuadOf(buffers.accum.inverseScale);
    auto forDrawnBuffers = [&](auto function) {
        for (auto [buffer, bit] : {std::pair(&buffers.front, MaskFront), std::pair(&buffers.back, MaskBack)}) {
            if (buffers.drawBits & bit) {
                function(buffer);
            }
        }
    };
    auto pick = [=](SwColorBuffer* buffer) { buffer->pick(context, buffer); };
    modes &= ~uint32_t(RMF_BLEND | RMF_LOGIC_OP);
    forDrawnBuffers(pick);
    ForEachRun(context, buffers.drawBits, [&](const AccumRun& run) {
        float colors[MaxAccumRun][4];
        for (int i = 0; i < run.count; ++i) {
            QuadOf(colors[i]) = factor * Widen(run.pixels[i]);
        }
        forDrawnBuffers([&](SwColorBuffer* buffer) { buffer->store(buffer, run.x, run.y, run.count, colors); });
    });
    modes = formerModes;
    forDrawnBuffers(pick);
}

void APIENTRY ExecAccum(GLenum operation, GLfloat value) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    ValidatePending(context);
    if (!context->visual.hasAccum || !context->visual.rgba) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    if (operation < GL_ACCUM || operation > GL_ADD) {
        return SetGLError(GL_INVALID_ENUM);
    }
    if (context->renderMode != GL_RENDER) {
        return;
    }
    PreparePixelCommand(context);
    switch (operation) {
        case GL_ACCUM: return Collect(context, value, [](auto old, auto color) { return old + color; });
        case GL_LOAD: return Collect(context, value, [](auto, auto color) { return color; });
        case GL_RETURN: return Return(context, value);
        case GL_MULT: return Change(context, [=](auto old) { return CutOff(value * Widen(old)); });
        default: {
            const AccumPixel added = CutOff(32767 * value + Quad{0.5f, 0.5f, 0.5f, 0.5f});
            return Change(context, [=](auto old) { return old + added; });
        }
    }
}

// ---- Clears --------------------------------------------------------------------------------------------------------

static void ClearAccumBuffer(SwAccumBuffer* buffer) {
    const AccumPixel color = CutOff(32767 * QuadOf(buffer->context->state.accumClear));
    Change(buffer->context, [=](auto) { return color; });
}

void FormatAccumBuffer(SwAccumBuffer* buffer, const GLContext* context) {
    for (int i = 0; i < 4; ++i) {
        buffer->scale[i] = 32767 / context->buffers.front.max[i];
        buffer->inverseScale[i] = 1 / buffer->scale[i];
    }
}

void InitAccumBuffer(SwAccumBuffer* buffer, GLContext* context) {
    FormatAccumBuffer(buffer, context);
    buffer->clear = ClearAccumBuffer;
}
