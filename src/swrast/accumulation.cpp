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
    const Box box = context->window.pixelBox;
    BufferRecord* record = context->buffers.accum.record;
    if (!record->address) {  // the first use since the window changed
        record->update(record, context->buffers.drawable);
    }
    for (int y = box.y0; y < box.y1 && record->address; ++y) {  // there is none while memory is short
        auto* row = reinterpret_cast<AccumPixel*>(record->address + y * record->pitchBytes);
        for (int x = box.x0; x < box.x1; x += MaxAccumRun) {
            body(AccumRun{x + context->window.originX, y + context->window.originY, row + x,
                          std::min(MaxAccumRun, box.x1 - x)});
        }
    }
    UnlockBuffers(context, MaskAccum | otherBuffers);
}

// A pixel in the low half of a register.
static __m128i Load(const AccumPixel& pixel) {
    return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(&pixel));
}
static void Store(AccumPixel& pixel, __m128i value) {
    _mm_storel_epi64(reinterpret_cast<__m128i*>(&pixel), value);
}

// Towards zero, the low 16 bits of the result.
static __m128i CutOff(Quad value) {
    const __m128i lowBits = _mm_srai_epi32(_mm_slli_epi32(_mm_cvttps_epi32(value), 16), 16);
    return _mm_packs_epi32(lowBits, lowBits);
}

static Quad Widen(__m128i pixel) {
    return _mm_cvtepi32_ps(_mm_srai_epi32(_mm_unpacklo_epi16(pixel, pixel), 16));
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
            Store(run.pixels[i], combine(Load(run.pixels[i]), CutOff(factor * QuadOf(colors[i]))));
        }
    });
}

template <class Function> static void Change(GLContext* context, Function function) {
    ForEachRun(context, 0, [&](const AccumRun& run) {
        for (int i = 0; i < run.count; ++i) {
            Store(run.pixels[i], function(Load(run.pixels[i])));
        }
    });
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
    auto pick = [=](SwColorBuffer* buffer) { PickColorBufferProcs(context, buffer); };
    modes &= ~uint32_t(RMF_BLEND | RMF_LOGIC_OP);
    forDrawnBuffers(pick);
    ForEachRun(context, buffers.drawBits, [&](const AccumRun& run) {
        float colors[MaxAccumRun][4];
        for (int i = 0; i < run.count; ++i) {
            QuadOf(colors[i]) = factor * Widen(Load(run.pixels[i]));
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
        case GL_ACCUM: return Collect(context, value, [](auto old, auto color) { return _mm_add_epi16(old, color); });
        case GL_LOAD: return Collect(context, value, [](auto, auto color) { return color; });
        case GL_RETURN: return Return(context, value);
        case GL_MULT: return Change(context, [=](auto old) { return CutOff(value * Widen(old)); });
        default: {
            const __m128i added = CutOff(32767 * value + Quad{0.5f, 0.5f, 0.5f, 0.5f});
            return Change(context, [=](auto old) { return _mm_add_epi16(old, added); });
        }
    }
}

// ---- Clears --------------------------------------------------------------------------------------------------------

void ClearAccumBuffer(SwAccumBuffer* buffer) {
    const __m128i color = CutOff(32767 * QuadOf(buffer->context->state.accumClear));
    Change(buffer->context, [=](auto) { return color; });
}

void FormatAccumBuffer(SwAccumBuffer* buffer, const GLContext* context) {
    for (int i = 0; i < 4; ++i) {
        buffer->scale[i] = 32767 / context->buffers.front.max[i];
        buffer->inverseScale[i] = 1 / buffer->scale[i];
    }
}
