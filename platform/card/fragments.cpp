#include "card/fragments.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <string>

#include "card/machine.h"
#include "ddraw/video_memory.h"

namespace Card {

namespace {

// ---- Surfaces

bool FindTarget(const Surface& surface, const char* user, Target* target) {
    const VideoMemory::Surface* found = VideoMemory::Find(surface.offset, 1);
    if (!found) {
        Fault(std::string(user) + " at offset " + std::to_string(surface.offset) + " is in no live surface");
        return false;
    }
    *target = {VideoMemory::Base() + surface.offset, surface.pitch, found->offset + found->size - surface.offset};
    return true;
}

// The first pixel of a run; null when the run leaves the surface. After that fault the target takes no more pixels.
uint8_t* RowOf(Target& target, const Run& run, int bytes) {
    const uint64_t first = uint64_t{static_cast<uint32_t>(run.y)} * target.pitch + static_cast<uint32_t>(run.x * bytes);
    if (first + static_cast<uint32_t>(run.count * bytes) > target.room) {
        if (target.start) {
            Fault("pixel " + std::to_string(run.x) + ", " + std::to_string(run.y) + " lies outside its surface");
        }
        target = {};
        return nullptr;
    }
    return target.start + first;
}

bool NeedsDepth(const DrawState& state) {
    return state.depthTest || state.depthWrite || state.stencilTest;
}

// ---- Depth and stencil

template <class T> bool Passes(Compare function, T value, T reference) {
    switch (function) {
        case Compare::Never:
            return false;
        case Compare::Less:
            return value < reference;
        case Compare::Equal:
            return value == reference;
        case Compare::LessEqual:
            return value <= reference;
        case Compare::Greater:
            return value > reference;
        case Compare::NotEqual:
            return value != reference;
        case Compare::GreaterEqual:
            return value >= reference;
        default:
            return true;
    }
}

// The leading bits of a float: its exponent with a smaller bias, and some of its mantissa.
template <int ExponentBits, int MantissaBits> uint32_t EncodeFloat(float depth) {
    constexpr uint32_t Lost = 127 - (1 << (ExponentBits - 1));
    const uint32_t bits = std::bit_cast<uint32_t>(depth);
    return bits >> 23 <= Lost ? 0 : (bits - (Lost << 23)) >> (23 - MantissaBits);
}

uint32_t EncodeDepth(DepthFormat format, float depth) {
    depth = depth > 0 ? std::min(depth, 1.0f) : 0;
    switch (format) {
        case DepthFormat::Integer16:
            return static_cast<uint32_t>(depth * 65535.0f);
        case DepthFormat::Integer32:
            return static_cast<uint32_t>(double{depth} * 4294967295.0);
        case DepthFormat::Float7_19:
            return EncodeFloat<7, 19>(depth);
        case DepthFormat::Float7_17Stencil:
            return EncodeFloat<7, 17>(depth);
        default:
            return EncodeFloat<5, 19>(depth);
    }
}

bool HasStencil(DepthFormat format) {
    return format >= DepthFormat::Float7_17Stencil;
}

uint8_t Apply(StencilAction action, uint8_t value, uint8_t reference) {
    switch (action) {
        case StencilAction::Zero:
            return 0;
        case StencilAction::Replace:
            return reference;
        case StencilAction::Increment:
            return value == 0xFF ? value : static_cast<uint8_t>(value + 1);
        case StencilAction::Decrement:
            return value ? static_cast<uint8_t>(value - 1) : value;
        case StencilAction::Invert:
            return static_cast<uint8_t>(~value);
        case StencilAction::IncrementWrap:
            return static_cast<uint8_t>(value + 1);
        case StencilAction::DecrementWrap:
            return static_cast<uint8_t>(value - 1);
        default:
            return value;
    }
}

// The new word of a pixel whose stencil test is on; `live` tells whether its colour is written.
uint32_t TestStencil(const DrawState& state, uint32_t stored, uint32_t depth, uint8_t* live) {
    const auto old = static_cast<uint8_t>(stored >> 24);
    const auto mask = state.stencilMask;
    const bool passes = Passes<uint8_t>(state.stencilFunction, state.stencilReference & mask, old & mask);
    const bool nearer = !state.depthTest || Passes(state.depthFunction, depth, stored & 0xFFFFFF);
    const StencilAction action = !passes ? state.stencilFail : !nearer ? state.stencilDepthFail : state.stencilPass;
    *live = passes && nearer;
    return static_cast<uint32_t>(Apply(action, old, state.stencilReference)) << 24 |
           (*live ? depth : stored & 0xFFFFFF);
}

template <class T> void TestDepth(const DrawState& state, const Run& run, uint8_t* row, uint8_t* live) {
    T* stored = reinterpret_cast<T*>(row);
    const bool packed = HasStencil(state.depthFormat);
    const bool stencil = state.stencilTest && packed;
    const auto compared = static_cast<T>(packed ? 0xFFFFFF : ~0u);
    const auto written = static_cast<T>(!state.depthWrite ? 0 : stencil ? state.depthMask : state.depthMask & compared);
    for (int i = 0; i < run.count; ++i) {
        if (!live[i]) {
            continue;
        }
        auto value = static_cast<T>(EncodeDepth(state.depthFormat, run.depth[i]));
        if (stencil) {
            value = static_cast<T>(TestStencil(state, stored[i], value, &live[i]));
        } else if (state.depthTest && !Passes<T>(state.depthFunction, value, stored[i] & compared)) {
            live[i] = 0;
            continue;
        }
        stored[i] = static_cast<T>((stored[i] & ~written) | (value & written));
    }
}

bool TestDepth(Drawing& drawing, Run& run) {
    bool any = false;
    for (int i = 0; i < drawing.outputCount; ++i) {
        const int bytes = drawing.state.depthFormat == DepthFormat::Integer16 ? 2 : 4;
        uint8_t* row = RowOf(drawing.outputs[i].depth, run, bytes);
        if (!row) {
            memset(run.live[i], 0, static_cast<size_t>(run.count));
        } else if (bytes == 2) {
            TestDepth<uint16_t>(drawing.state, run, row, run.live[i]);
        } else {
            TestDepth<uint32_t>(drawing.state, run, row, run.live[i]);
        }
        any = any || memchr(run.live[i], 1, static_cast<size_t>(run.count));
    }
    return any;
}

// ---- Colour

void AddSecondary(Run& run) {
    for (int i = 0; i < run.count; ++i) {
        for (int c = 0; c < 3; ++c) {
            run.color[i][c] = static_cast<uint8_t>(std::min(run.color[i][c] + run.secondary[i][c], 255));
        }
    }
}

// The share of the fragment's own colour, from 0 to 255.
uint32_t FogFactor(const DrawState& state, const Run& run, int i) {
    float factor = 0;
    const float distance = run.distance[i];
    switch (state.fog) {
        case FogKind::Linear:
            factor = (state.fogEnd - distance) * state.fogScale;
            break;
        case FogKind::Exponential:
            factor = std::exp(-state.fogDensity * distance);
            break;
        case FogKind::SquaredExponential:
            factor = std::exp(-state.fogDensity * state.fogDensity * distance * distance);
            break;
        default:
            return run.secondary[i][3];
    }
    return static_cast<uint32_t>((factor > 0 ? std::min(factor, 1.0f) : 0) * 255 + 0.5f);
}

void AddFog(const DrawState& state, Run& run) {
    for (int i = 0; i < run.count; ++i) {
        const uint32_t factor = FogFactor(state, run, i);
        for (int c = 0; c < 3; ++c) {
            run.color[i][c] =
                static_cast<uint8_t>((run.color[i][c] * factor + state.fogColor[c] * (255 - factor) + 127) / 255);
        }
    }
}

void TestAlpha(const Drawing& drawing, Run& run) {
    for (int i = 0; i < run.count; ++i) {
        if (!Passes(drawing.state.alphaFunction, run.color[i][3], drawing.state.alphaReference)) {
            run.live[0][i] = run.live[1][i] = 0;
        }
    }
}

// ---- Pixels

using Rgba = uint8_t[4];

uint8_t Widen(uint32_t field, int bits) {
    switch (bits) {
        case 0:
            return 255;  // a format without alpha counts as opaque
        case 8:
            return static_cast<uint8_t>(field);
        default: {
            const uint32_t most = (1u << bits) - 1;
            return static_cast<uint8_t>((field * 510 + most) / (2 * most));
        }
    }
}

void Unpack(const PixelFormat& format, uint32_t pixel, Rgba& color) {
    for (int c = 0; c < 4; ++c) {
        const auto [shift, bits] = format.channels[c];
        color[c] = Widen(bits ? pixel >> shift & ((1u << bits) - 1) : 0, bits);
    }
}

constexpr uint8_t Bayer[4][4] = {{0, 8, 2, 10}, {12, 4, 14, 6}, {3, 11, 1, 9}, {15, 7, 13, 5}};

// `rounding` is added before the fraction is cut off, in 32nds.
uint32_t Pack(const PixelFormat& format, const Rgba& color, uint32_t rounding) {
    uint32_t pixel = 0;
    for (int c = 0; c < 4; ++c) {
        const auto [shift, bits] = format.channels[c];
        if (bits == 8) {
            pixel |= uint32_t{color[c]} << shift;
        } else if (bits) {
            const uint32_t most = (1u << bits) - 1;
            pixel |= std::min((color[c] * most * 32 + rounding * 255) / (255 * 32), most) << shift;
        }
    }
    return pixel;
}

void Factor(BlendFactor factor, const Rgba& source, const Rgba& destination, const Rgba& constant, uint32_t (&out)[4]) {
    const auto set = [&](const Rgba& color, bool inverted) {
        for (int c = 0; c < 4; ++c) {
            out[c] = inverted ? 255u - color[c] : color[c];
        }
    };
    const auto setAll = [&](uint32_t value) { std::fill_n(out, 4, value); };
    switch (factor) {
        case BlendFactor::Zero:
            return setAll(0);
        case BlendFactor::One:
            return setAll(255);
        case BlendFactor::SourceColor:
        case BlendFactor::OneMinusSourceColor:
            return set(source, factor == BlendFactor::OneMinusSourceColor);
        case BlendFactor::SourceAlpha:
            return setAll(source[3]);
        case BlendFactor::OneMinusSourceAlpha:
            return setAll(255u - source[3]);
        case BlendFactor::DestinationAlpha:
            return setAll(destination[3]);
        case BlendFactor::OneMinusDestinationAlpha:
            return setAll(255u - destination[3]);
        case BlendFactor::DestinationColor:
        case BlendFactor::OneMinusDestinationColor:
            return set(destination, factor == BlendFactor::OneMinusDestinationColor);
        case BlendFactor::SourceAlphaSaturate:
            setAll(std::min<uint32_t>(source[3], 255u - destination[3]));
            out[3] = 255;
            return;
        case BlendFactor::ConstantColor:
        case BlendFactor::OneMinusConstantColor:
            return set(constant, factor == BlendFactor::OneMinusConstantColor);
        case BlendFactor::ConstantAlpha:
            return setAll(constant[3]);
        case BlendFactor::OneMinusConstantAlpha:
            return setAll(255u - constant[3]);
    }
}

void Blend(const DrawState& state, const Rgba& source, const Rgba& destination, Rgba& result) {
    if (state.blendEquation == BlendEquation::Minimum || state.blendEquation == BlendEquation::Maximum) {
        for (int c = 0; c < 4; ++c) {
            result[c] = state.blendEquation == BlendEquation::Minimum ? std::min(source[c], destination[c])
                                                                      : std::max(source[c], destination[c]);
        }
        return;
    }
    uint32_t sourceFactor[4], destinationFactor[4];
    Factor(state.sourceFactor, source, destination, state.blendConstant, sourceFactor);
    Factor(state.destinationFactor, source, destination, state.blendConstant, destinationFactor);
    for (int c = 0; c < 4; ++c) {
        const auto a = static_cast<int>(source[c] * sourceFactor[c]);
        const auto b = static_cast<int>(destination[c] * destinationFactor[c]);
        const int sum = state.blendEquation == BlendEquation::Add        ? a + b
                        : state.blendEquation == BlendEquation::Subtract ? a - b
                                                                         : b - a;
        result[c] = static_cast<uint8_t>(std::clamp((sum + 127) / 255, 0, 255));
    }
}

uint32_t ApplyLogicOp(uint8_t op, uint32_t source, uint32_t destination) {
    return (op & 8 ? source & destination : 0) | (op & 4 ? source & ~destination : 0) |
           (op & 2 ? ~source & destination : 0) | (op & 1 ? ~(source | destination) : 0);
}

constexpr uint8_t LogicCopy = 0xC;

template <class T> void WriteColors(const DrawState& state, const Run& run, uint8_t* row, const uint8_t* live) {
    T* stored = reinterpret_cast<T*>(row);
    const PixelFormat& format = state.colorFormat;
    const bool logic = state.logicOp != LogicCopy;
    const bool blend = state.blend && !logic;
    const auto mask = static_cast<T>(state.colorMask);
    for (int i = 0; i < run.count; ++i) {
        if (!live[i]) {
            continue;
        }
        Rgba blended;
        const Rgba* color = &run.color[i];
        if (blend) {
            Rgba destination;
            Unpack(format, stored[i], destination);
            Blend(state, run.color[i], destination, blended);
            color = &blended;
        }
        const uint32_t rounding = state.dither ? 2u * Bayer[run.y & 3][(run.x + i) & 3] + 1 : 16;
        uint32_t pixel = Pack(format, *color, rounding);
        if (logic) {
            pixel = ApplyLogicOp(state.logicOp, pixel, stored[i]);
        }
        stored[i] = static_cast<T>((stored[i] & ~mask) | (pixel & mask));
    }
}

// Depth and stencil come after the alpha test where there is one.
bool TestsLate(const DrawState& state) {
    return state.alphaTest;
}

}  // namespace

bool PrepareDrawing(const DrawState& state, Drawing* drawing) {
    drawing->state = state;
    drawing->outputCount = state.secondEye ? 2 : 1;
    const Surface colors[] = {state.color, state.secondColor}, depths[] = {state.depth, state.secondDepth};
    for (int i = 0; i < drawing->outputCount; ++i) {
        Output& output = drawing->outputs[i];
        output = {};
        if ((state.colorMask && !FindTarget(colors[i], "colour buffer", &output.color)) ||
            (NeedsDepth(state) && !FindTarget(depths[i], "depth buffer", &output.depth))) {
            return false;
        }
    }
    return true;
}

bool TestEarly(Drawing& drawing, Run& run) {
    for (int i = 0; i < drawing.outputCount; ++i) {
        memset(run.live[i], 1, static_cast<size_t>(run.count));
    }
    return !NeedsDepth(drawing.state) || TestsLate(drawing.state) || TestDepth(drawing, run);
}

void FinishRun(Drawing& drawing, Run& run) {
    const DrawState& state = drawing.state;
    if (state.secondaryColor) {
        AddSecondary(run);
    }
    if (state.fog != FogKind::Off) {
        AddFog(state, run);
    }
    if (state.alphaTest) {
        TestAlpha(drawing, run);
        if (NeedsDepth(state) && !TestDepth(drawing, run)) {
            return;
        }
    }
    if (!state.colorMask) {
        return;
    }
    for (int i = 0; i < drawing.outputCount; ++i) {
        uint8_t* row = RowOf(drawing.outputs[i].color, run, state.colorFormat.bytes);
        if (!row) {
            continue;
        }
        if (state.colorFormat.bytes == 4) {
            WriteColors<uint32_t>(state, run, row, run.live[i]);
        } else {
            WriteColors<uint16_t>(state, run, row, run.live[i]);
        }
    }
}

}  // namespace Card
