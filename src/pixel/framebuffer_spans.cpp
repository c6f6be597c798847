// The framebuffer's ends of a transfer: one row read from the window's buffers, or drawn as fragments.
#include <algorithm>

#include "pixel/pixel.h"
#include "pixel/span_steps.h"
#include "swrast/swrast.h"

// ---- Reading -------------------------------------------------------------------------------------------------------

// Calls read(x, y, count, i) for each run of the row that the reader takes: the whole, or one pixel of each step.
template <bool Stepped, class Read> static void ForEachRead(PixelSpanInfo* span, Read read) {
    const int x = int(span->readX), y = int(span->readY);
    if (!Stepped) {
        read(x, y, span->count, 0);
        return;
    }
    span->count = span->columns.count;
    for (int i = 0; i < span->count; ++i) {
        read(x + span->runTable[i], y, 1, i);
    }
}

// Four floats in the buffer's units.
template <bool Stepped> static void ReadRgbaSpan(GLContext* context, PixelSpanInfo* span, void* out) {
    const SwColorBuffer* buffer = context->buffers.read;
    auto* to = static_cast<float(*)[4]>(out);
    ForEachRead<Stepped>(span, [=](int x, int y, int count, int i) { buffer->fetch(buffer, x, y, count, to + i); });
}

template <bool Stepped> static void ReadIndexSpan(GLContext* context, PixelSpanInfo* span, void* out) {
    const SwColorBuffer* buffer = context->buffers.read;
    auto* to = static_cast<float*>(out);
    ForEachRead<Stepped>(span, [=](int x, int y, int count, int i) {
        for (int k = 0; k < count; ++k) {
            float color[1][4];
            buffer->fetch(buffer, x + k, y, 1, color);
            to[i + k] = color[0][0];
        }
    });
}

template <bool Stepped> static void ReadDepthSpan(GLContext* context, PixelSpanInfo* span, void* out) {
    auto* to = static_cast<float*>(out);
    ForEachRead<Stepped>(
        span, [=](int x, int y, int count, int i) { FetchDepths(&context->buffers.depth, x, y, count, to + i); });
}

template <bool Stepped> static void ReadStencilSpan(GLContext* context, PixelSpanInfo* span, void* out) {
    auto* to = static_cast<float*>(out);
    ForEachRead<Stepped>(span, [=](int x, int y, int count, int i) {
        for (int k = 0; k < count; ++k) {
            uint8_t value;
            FetchStencils(context, x + k, y, 1, &value);
            to[i + k] = value;
        }
    });
}

SpanReader FindSpanReader(GLenum format, bool stepped) {
    switch (format) {
        case GL_STENCIL_INDEX: return stepped ? ReadStencilSpan<true> : ReadStencilSpan<false>;
        case GL_DEPTH_COMPONENT:
        case GL_DEPTH_COMPONENT16:
        case GL_DEPTH_COMPONENT24:
        case GL_DEPTH_COMPONENT32: return stepped ? ReadDepthSpan<true> : ReadDepthSpan<false>;
        case GL_COLOR_INDEX: return stepped ? ReadIndexSpan<true> : ReadIndexSpan<false>;
        default: return stepped ? ReadRgbaSpan<true> : ReadRgbaSpan<false>;
    }
}

// ---- Drawing -------------------------------------------------------------------------------------------------------

// Calls draw(x, y, i) for each column that pixel i covers in the row that is drawn, from the left.
template <bool Zoomed, class Draw> static void ForEachDrawn(const PixelSpanInfo* span, Draw draw) {
    const AxisRun columns = span->columns;  // a copy, which the compiler knows to stay the same
    const int y = span->rows.start, count = Zoomed ? span->count : std::min(span->count, columns.count);
    const bool mirrored = columns.direction < 0;
    int x = mirrored ? columns.start + 1 - (Zoomed ? columns.count : count) : columns.start;
    for (int k = 0, i = mirrored ? count - 1 : 0; k < count; ++k, i += columns.direction) {
        for (int left = Zoomed ? span->runTable[i] : 1; left > 0; --left, ++x) {
            draw(x, y, i);
        }
    }
}

// Stores a fragment for each pixel; `take` fills in what the span's values stand for.
template <bool Zoomed, class Take> static void StoreFragments(GLContext* context, PixelSpanInfo* span, Take take) {
    const auto store = context->raster.procs.storeFragment;
    SwColorBuffer* buffer = context->buffers.draw;
    Fragment fragment = {.z = span->rasterZ};
    ForEachDrawn<Zoomed>(span, [&](int x, int y, int i) {
        fragment.x = x;
        fragment.y = y;
        take(fragment, i);
        store(buffer, &fragment);
    });
}

template <bool Zoomed> static void WriteRgbaSpan(GLContext* context, PixelSpanInfo* span, const void* in) {
    const auto* from = static_cast<const float(*)[4]>(in);
    float(*colors)[4] = context->raster.span.fragmentColors;
    int end = 0, count = 0;  // of the columns that wait to be stored
    auto store = [&] {
        ShadeRasterColors(context, colors, count);
        StoreFragmentRow(context, end - count, span->rows.start, count, span->rasterZ);
        count = 0;
    };
    ForEachDrawn<Zoomed>(span, [&](int x, int, int i) {
        memcpy(colors[count++], from[i], sizeof *colors);
        end = x + 1;
        if (count == MaxTextureRun) {
            store();
        }
    });
    if (count > 0) {
        store();
    }
}

template <bool Zoomed> static void WriteIndexSpan(GLContext* context, PixelSpanInfo* span, const void* in) {
    const auto* from = static_cast<const float*>(in);
    StoreFragments<Zoomed>(context, span, [=](Fragment& fragment, int i) {
        fragment.color[0] = float(Truncate<int32_t>(from[i]) & context->buffers.front.redMax);
        ShadeRasterColors(context, &fragment.color, 1);
    });
}

// The colour is that of the raster position.
template <bool Zoomed> static void WriteDepthSpan(GLContext* context, PixelSpanInfo* span, const void* in) {
    const auto* from = static_cast<const float*>(in);
    float color[4];
    FindBitmapColor(context, color);
    StoreFragments<Zoomed>(context, span, [&](Fragment& fragment, int i) {
        memcpy(fragment.color, color, sizeof color);
        fragment.z = WindowZ(context->buffers.depth.words, from[i]);
    });
}

// No test and no colour: the values go into the buffer, under the write mask.
template <bool Zoomed> static void WriteStencilSpan(GLContext* context, PixelSpanInfo* span, const void* in) {
    const auto* from = static_cast<const float*>(in);
    ForEachDrawn<Zoomed>(span, [&](int x, int y, int i) {
        const auto value = uint8_t(Truncate<int32_t>(from[i]));
        StoreStencils(context, x, y, 1, &value);
    });
}

SpanWriter FindSpanWriter(GLenum format, bool zoomed) {
    switch (format) {
        case GL_STENCIL_INDEX: return zoomed ? WriteStencilSpan<true> : WriteStencilSpan<false>;
        case GL_DEPTH_COMPONENT: return zoomed ? WriteDepthSpan<true> : WriteDepthSpan<false>;
        case GL_COLOR_INDEX: return zoomed ? WriteIndexSpan<true> : WriteIndexSpan<false>;
        default: return zoomed ? WriteRgbaSpan<true> : WriteRgbaSpan<false>;
    }
}
