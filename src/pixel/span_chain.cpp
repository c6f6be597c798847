#include "pixel/span_chain.h"

#include "pixel/clipping.h"
#include "pixel/packed_types.h"
#include "pixel/span_steps.h"

// ---- Choosing the steps --------------------------------------------------------------------------------------------

namespace {

struct ChainBuilder {
    GLContext* context;
    PixelSpanInfo* span;
    bool fromFramebuffer, toFramebuffer, sumLuminance;
    bool transfer = false;  // glPixelTransfer changes these pixels
    bool clampIn = false;

    ChainBuilder(GLContext* context, PixelSpanInfo* span, PixelOperation operation)
        : context(context),
          span(span),
          fromFramebuffer(operation != PixelOperation::Draw && operation != PixelOperation::ImageToImage),
          toFramebuffer(operation == PixelOperation::Draw || operation == PixelOperation::Copy),
          sumLuminance(operation == PixelOperation::Read) {
        transfer = span->transferOn && HasModes(ModesOfFormat(Format()));
    }

    // The kind of the pixels: a framebuffer has all kinds, so there the other end tells.
    GLenum Format() const { return fromFramebuffer ? span->dst.format : span->src.format; }
    bool HasModes(uint32_t modes) const { return context->pixel.modes & modes; }
    bool IsColor() const { return FindColorFormat(Format()) >= 0; }

    static uint32_t ModesOfFormat(GLenum format) {
        switch (format) {
            case GL_STENCIL_INDEX: return PixelModifyStencil;
            case GL_COLOR_INDEX: return PixelModifyIndex;
            case GL_DEPTH_COMPONENT:
            case GL_DEPTH_COMPONENT16:
            case GL_DEPTH_COMPONENT24:
            case GL_DEPTH_COMPONENT32: return PixelModifyDepth;
            default: return PixelMapOrScaleColor;
        }
    }

    void Add(SpanModifier step) {
        if (step) {
            span->modifiers[span->modifierCount++] = step;
        }
    }

    // The pixels go as they are, or by one converter.
    bool TryDirectCopy(bool sameFormat, bool imaging) {
        const PixelImageDesc &src = span->src, &dst = span->dst;
        const bool integers = src.type == GL_UNSIGNED_BYTE || src.type == GL_UNSIGNED_SHORT;
        if (!integers || transfer || imaging || clampIn || IsSwapped(src) || IsSwapped(dst) || IsMisaligned(src) ||
            IsMisaligned(dst)) {
            return false;
        }
        const bool same = sameFormat && src.type == dst.type;
        Add(same ? CopySpanBytes : FindByteConverter(src, dst));
        return span->modifierCount > 0;
    }

    static bool IsSwapped(const PixelImageDesc& image) { return image.swapBytes && image.elementBytes > 1; }
    static bool IsMisaligned(const PixelImageDesc& image) {
        return image.type != GL_BITMAP && image.elementBytes > 1 &&
               uintptr_t(image.start) % uint32_t(image.elementBytes);
    }

    void AddUnpackSteps(bool expand) {
        PixelImageDesc& src = span->src;
        const bool minify = toFramebuffer && IsMinified(span);
        if (src.type != GL_BITMAP) {
            Add(FindPrepareStep(IsSwapped(src), IsMisaligned(src), minify, src.elementBytes));
        }
        if (src.type != GL_FLOAT) {
            Add(FindUnpackStep(src.format, src.type, minify));
        }
        if (const int components = PackedComponents(src.type)) {
            src.elements = components;
        }
        if (clampIn) {
            Add(ClampSourceSpanUnit);
        }
        if (transfer) {
            Add(FindTransferStep(src.format));
        } else if (expand) {
            Add(FindExpandStep(src.format, span->scaleToBuffer));
        }
    }

    void AddReadSteps() {
        const bool minify = toFramebuffer && IsMinified(span);
        const bool indexed = IsColor() && !context->visual.rgba;
        const GLenum kind = indexed ? GLenum(GL_COLOR_INDEX) : Format();
        span->reader = FindSpanReader(kind, minify);
        if (IsColor() && !indexed && transfer) {
            Add(NormalizeSpanRgba);
            Add(FindTransferStep(GL_RGBA));
        } else if (transfer || indexed) {
            Add(FindTransferStep(ModesOfFormat(kind) == PixelModifyDepth ? GLenum(GL_DEPTH_COMPONENT) : kind));
        }
    }

    void AddPackSteps(bool reduce) {
        PixelImageDesc& dst = span->dst;
        if (reduce) {
            Add(FindSelectStep(dst.format, span->scaleToBuffer, sumLuminance));
        }
        if (clampIn && span->transferOn) {
            const bool isSigned = dst.type == GL_BYTE || dst.type == GL_SHORT || dst.type == GL_INT;
            Add(isSigned ? ClampSpanNonNegative : dst.type == GL_FLOAT ? ClampSpanUnit : nullptr);
        }
        if (const int components = PackedComponents(dst.type)) {
            dst.elements = components;
        }
        if (dst.type != GL_FLOAT) {
            Add(FindPackStep(dst.format, dst.type));
        }
        Add(FindStoreStep(IsSwapped(dst), IsMisaligned(dst), dst.elementBytes));
    }
};

// Both name the same components.
bool SameComponents(GLenum a, GLenum b) {
    auto plain = [](GLenum format) {
        return format == GL_LUMINANCE_ALPHA ? FormatTableLuminanceAlpha : format == GL_LUMINANCE ? GL_RED : format;
    };
    return plain(a) == plain(b);
}

}  // namespace

void BuildSpanChain(GLContext* context, PixelSpanInfo* span, PixelOperation operation) {
    ChainBuilder chain(context, span, operation);
    span->modifierCount = 0;
    span->reader = nullptr;
    span->writer = nullptr;
    const bool imaging = span->transferOn && chain.IsColor() && chain.HasModes(PixelPostColorMatrix);
    if (!chain.fromFramebuffer) {
        const PixelImageDesc& src = span->src;
        const bool isIndex = src.format == GL_COLOR_INDEX || src.format == GL_STENCIL_INDEX;
        const bool inRange = src.type == GL_BITMAP || src.type == GL_UNSIGNED_BYTE || src.type == GL_UNSIGNED_SHORT ||
                             src.type == GL_UNSIGNED_INT;
        const uint32_t modify = chain.IsColor() ? PixelModifyColor : PixelModifyDepth;
        chain.clampIn = !isIndex && !inRange && !(span->transferOn && chain.HasModes(modify));  // which clamps too
    }

    bool convert = true;  // the formats differ, or the steps between want R, G, B, A
    if (operation == PixelOperation::ImageToImage) {
        convert = chain.transfer || imaging || !SameComponents(span->src.format, span->dst.format);
        if (chain.TryDirectCopy(!convert, imaging)) {
            return;
        }
    }
    if (chain.fromFramebuffer) {
        chain.AddReadSteps();
    } else {
        chain.AddUnpackSteps(convert);
    }
    if (imaging) {
        chain.Add(PostColorMatrixScaleBias);
        chain.Add(ClampSpanRgba);
    }
    if (chain.toFramebuffer) {
        span->writer = FindSpanWriter(span->dst.format, IsMagnified(span));
    } else {
        chain.AddPackSteps(convert);
    }
    if (operation == PixelOperation::ImageToImage && span->modifierCount == 0) {
        chain.Add(CopySpanBytes);
    }
}

// ---- Running rows --------------------------------------------------------------------------------------------------

RowBuffers::RowBuffers(GLContext* context, int pixels) : floats(context, size_t(pixels) * 8) {
    rows[0] = floats.Data();
    rows[1] = floats.Data() + size_t(pixels) * 4;
}

const void* RowBuffers::Run(GLContext* context, PixelSpanInfo* span, const void* in, void* out) {
    int next = in == rows[0];
    for (int i = 0; i < span->modifierCount; ++i, next ^= 1) {
        void* to = out && i == span->modifierCount - 1 ? out : rows[next];
        span->modifiers[i](context, span, in, to);
        in = to;
    }
    return in;
}
