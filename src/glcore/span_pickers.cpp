// The pickers of what runs for fragments: the stages of spans and line runs, the buffers drawn to, depth tests and
// pixel rectangles. Every decision about a fragment is taken here once and becomes a short list of stages.
#include <algorithm>

#include "device/device.h"
#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "pixel/pixel.h"
#include "swrast/swrast.h"

// Spans leave depth and stencil alone, but nothing passes: the whole list is spared.
static bool DepthNeverPasses(const GLContext* context) {
    return HasMode(context, RMF_DEPTH) && !HasMode(context, RMF_STENCIL) && context->state.depth.func == GL_NEVER;
}

template <int N> static void AddStage(StageList<N>& list, StagePair stage) {
    list.stages[list.count] = stage.plain;
    list.masked[list.count] = stage.masked;
    ++list.count;
}

template <int N> static void AddColorStages(const GLContext* context, StageList<N>& list) {
    AddStage(list, HasMode(context, RMF_INTERP_COLOR) ? ShadeSpanSmooth : ShadeSpanFlat);
    if (HasMode(context, RMF_TEXTURE)) {
        AddStage(list, TextureSpan);
    }
    const FogMethod fog = FindFogMethod(context);
    if (fog >= FogMethod::Factors) {
        AddStage(list, fog == FogMethod::Distances ? FogSpanNicest : FogSpan);
    }
}

// ---- Spans ---------------------------------------------------------------------------------------------------------

template <int N> static void AddSpanTests(const GLContext* context, StageList<N>& list) {
    const bool depth = HasMode(context, RMF_DEPTH);
    if (HasMode(context, RMF_STENCIL)) {
        AddStage(list, StencilTestSpan);
        AddStage(list, depth ? DepthStencilTestSpan : StencilPassSpan);
    } else if (depth) {
        AddStage(list, DepthTestSpan);
    }
}

// Colours that replace what is there need neither the colour column nor the buffer's own store.
static const DirectStore* FindDirectStore(const GLContext* context) {
    const BufferRecord* record = context->buffers.draw->record;
    const uint32_t others =
        RMF_TEXTURE | RMF_ALPHA_TEST | RMF_FRONT_BUFFER | RMF_BLEND | RMF_LOGIC_OP | RMF_WRITE_MASK | RMF_DITHER;
    if (!HasMode(context, RMF_RGBA) || HasMode(context, others) || FindFogMethod(context) >= FogMethod::Factors ||
        !record || HasStereoPair(context->visual)) {
        return nullptr;
    }
    const bool smooth = HasMode(context, RMF_INTERP_COLOR);
    switch (record->bytesPerPixel) {
        case 2: return smooth ? nullptr : &StoreSpanFlat16;
        case 4: return smooth ? &StoreSpanSmooth32 : &StoreSpanFlat32;
        default: return nullptr;
    }
}

void PickSpanProcs(GLContext* context) {
    SpanProcList& list = context->raster.procs.span;
    const BufferState& buffers = context->buffers;
    list.count = 0;
    if (DepthNeverPasses(context)) {
        list.run = Nop;
        return;
    }
    if (!context->window.viewportInClipBox) {
        AddStage(list, ClipSpanToClipBox);
    }
    if (HasMode(context, RMF_POLYGON_STIPPLE)) {
        AddStage(list, StippleSpan);
    }
    if (const DirectStore* store = FindDirectStore(context)) {
        AddSpanTests(context, list);
        AddStage(list, store->stage);
        list.run = list.count == 1 ? store->run : RunSpanProcs;
        return;
    }
    if (HasMode(context, RMF_ALPHA_TEST)) {  // the colour decides before depth and stencil change
        AddColorStages(context, list);
        AddStage(list, AlphaTestSpan);
        AddSpanTests(context, list);
    } else {
        AddSpanTests(context, list);
        AddColorStages(context, list);
    }
    list.bufferStart = list.count;
    AddStage(list, StoreSpan);
    list.run = buffers.frontAndBack ? RunSpanProcsFrontAndBack : RunSpanProcs;
}

// Fragments that have their colours.
static void PickFragmentRowProcs(GLContext* context) {
    StageList<4>& list = context->raster.procs.fragmentRow;
    list.count = 0;
    if (HasMode(context, RMF_ALPHA_TEST)) {
        AddStage(list, AlphaTestSpan);
    }
    AddSpanTests(context, list);
    list.bufferStart = list.count;
    AddStage(list, StoreSpan);
}

// ---- Line runs -----------------------------------------------------------------------------------------------------

static void AddLineTests(const GLContext* context, LineProcList& list) {
    const bool depth = HasMode(context, RMF_DEPTH);
    if (HasMode(context, RMF_STENCIL)) {
        AddStage(list, StencilTestLineRun);
        AddStage(list, depth ? DepthStencilTestLineRun : StencilPassLineRun);
    } else if (depth) {
        AddStage(list, DepthTestLineRun);
    }
}

// Common formats have stores of their own, when a fragment replaces the pixel.
static StagePair FindLineStore(const GLContext* context) {
    const SwColorBuffer* draw = context->buffers.draw;
    const bool replaces = !HasMode(context, RMF_FRONT_BUFFER | RMF_BLEND | RMF_LOGIC_OP | RMF_WRITE_MASK) &&
                          !HasStereoPair(context->visual);
    const bool flat = !HasMode(context, RMF_FRAGMENT_FOG | RMF_TEXTURE | RMF_INTERP_COLOR) &&
                      !(context->state.enable.bits & EnableLineSmooth);
    const bool dither = HasMode(context, RMF_DITHER);
    const int bytes = draw->record ? draw->record->bytesPerPixel : 0;
    if (!replaces) {
        return StoreLineRun;
    }
    if (!HasMode(context, RMF_RGBA)) {
        return bytes != 1 ? StoreLineRun
               : dither   ? StoreLineRunIndex8Dither
               : flat     ? StoreLineRunIndex8Flat
                          : StoreLineRunIndex8;
    }
    switch (bytes) {
        case 2: return dither ? StoreLineRunRGB16Dither : flat ? StoreLineRunRGB16Flat : StoreLineRunRGB16;
        case 4: return flat ? StoreLineRunRGB32Flat : StoreLineRunRGB32;
        default: return StoreLineRun;
    }
}

void PickLineRunProcs(GLContext* context) {
    LineProcList& list = context->raster.procs.lineRun;
    if (DepthNeverPasses(context)) {
        list.run = Nop;
        return;
    }
    const bool smooth = context->state.enable.bits & EnableLineSmooth;
    const bool alphaTest = HasMode(context, RMF_ALPHA_TEST);
    list.count = 0;
    if (!smooth && HasMode(context, RMF_LINE_STIPPLE)) {
        AddStage(list, StippleLineRun);
    }
    list.wideStart = list.count;
    AddStage(list, ClipLineRun);
    if (!smooth && !alphaTest) {
        AddLineTests(context, list);
    }
    AddColorStages(context, list);
    if (smooth) {
        AddStage(list, CoverLineRunAntialiased);
    }
    if (alphaTest) {
        AddStage(list, AlphaTestSpan);
    }
    if (smooth || alphaTest) {
        AddLineTests(context, list);
    }
    list.bufferStart = list.count;
    AddStage(list, FindLineStore(context));

    const bool wide = !smooth && context->state.line.integerWidth > 1;
    const bool both = context->buffers.frontAndBack;
    list.run = wide ? (both ? RunWideLineProcsFrontAndBack : RunWideLineProcs)
                    : (both ? RunLineProcsFrontAndBack : RunLineProcs);
}

void PickLineProcs(GLContext* context) {
    LineProc line;
    if (context->renderMode == GL_FEEDBACK) {
        line = FeedbackLine;
    } else if (context->renderMode == GL_SELECT) {
        line = SelectLine;
    } else {
        line = context->state.enable.bits & EnableLineSmooth ? SwRenderLineAntialiased : SwRenderLine;
        PickLineRunProcs(context);
    }
    context->raster.procs.triangleEdges = SwRenderTriangleEdges;
    context->geometry.procs.line = line;
}

// ---- Buffers -------------------------------------------------------------------------------------------------------

void PickDrawBufferProcs(GLContext* context) {
    BufferState& buffers = context->buffers;
    buffers.drawBits = DrawnBuffers(context);
    const bool toFront = buffers.drawBits & MaskFront, toBack = buffers.drawBits & MaskBack;
    buffers.frontAndBack = toBack && toFront;
    if (toBack) {
        buffers.draw = &buffers.back;
    } else if (toFront || !buffers.draw) {
        buffers.draw = &buffers.front;
    }

    // Storage in system memory needs no lock.
    auto needsLock = [](const SwBuffer& buffer) {
        return buffer.record && buffer.record->lock && buffer.record->unlock;
    };
    buffers.lockMask = 0;
    if (toFront && needsLock(buffers.front)) {
        buffers.lockMask |= MaskFront;
    }
    if (toBack && needsLock(buffers.back)) {
        buffers.lockMask |= MaskBack;
    }
    const GLenum readBuffer = context->state.pixel.readBuffer;
    buffers.readBits = readBuffer == GL_FRONT  ? uint32_t(MaskFront)
                       : readBuffer == GL_BACK ? uint32_t(MaskBack)
                                               : buffers.lockMask;
    buffers.lockMask |= HasMode(context, RMF_DEPTH) ? MaskDepth : 0u;
    buffers.lockMask |= HasMode(context, RMF_STENCIL) ? MaskStencil : 0u;
}

// ---- Pixel rectangles ----------------------------------------------------------------------------------------------

static bool IsIdentity(const RgbaFactors& factors) {
    for (int i = 0; i < 4; ++i) {
        if (factors.scale[i] != 1 || factors.bias[i] != 0) {
            return false;
        }
    }
    return true;
}

static uint32_t DerivePixelModes(const GLContext* context) {
    const PixelModeState& pixel = context->state.pixel;
    const bool shifted = pixel.indexShift != 0 || pixel.indexOffset != 0;
    uint32_t modes = 0;
    if (pixel.mapColor || context->visual.rgba || shifted) {
        modes |= PixelModifyIndex;
    }
    if (pixel.mapStencil || shifted) {
        modes |= PixelModifyStencil;
    }
    if (pixel.mapColor || !IsIdentity(pixel.color)) {
        modes |= PixelModifyColor | PixelMapOrScaleColor;
    }
    if (pixel.depthScale != 1 || pixel.depthBias != 0) {
        modes |= PixelModifyDepth;
    }
    if (!IsIdentity(pixel.postColorMatrix)) {
        modes |= PixelPostColorMatrix | PixelModifyColor;
    }
    return modes;
}

// The colour (0, 0, 0, 1) as the transfer leaves it.
static void DeriveFillColor(GLContext* context) {
    const PixelModeState& pixel = context->state.pixel;
    PixelState& state = context->pixel;
    for (int i = 0; i < 4; ++i) {
        float value = i == 3 ? 1 : 0;
        if (state.modes & PixelModifyColor) {
            value = std::clamp(value * pixel.color.scale[i] + pixel.color.bias[i], 0.0f, 1.0f);
            const PixelMapRecord& map = state.maps[GL_PIXEL_MAP_R_TO_R - GL_PIXEL_MAP_I_TO_I + i];
            if (pixel.mapColor && map.size > 0) {
                value = map.values[Round<int>(value * (map.size - 1))];  // a NaN takes the first
            }
        }
        state.fillColor[i] = value * context->buffers.front.max[i];
    }
}

void PickPixelProcs(GLContext* context) {
    BufferState& buffers = context->buffers;
    PixelState& state = context->pixel;
    if (context->state.pixel.readBuffer == GL_FRONT) {
        buffers.read = &buffers.front;
    } else if (context->state.pixel.readBuffer == GL_BACK) {
        buffers.read = &buffers.back;
    }
    PickFragmentRowProcs(context);
    state.modes = DerivePixelModes(context);
    DeriveFillColor(context);
}
