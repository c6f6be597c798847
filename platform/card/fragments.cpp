#include "card/fragments.h"

#include <ddraw.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <string>

#include "card/machine.h"
#include "ddraw/video_memory.h"
#include "device/registers.h"

namespace Card {

namespace {

// ---- Surfaces

// Whether the registers describe the surface that lies there. Stereo glasses want every second row; on screens of 32
// bits there is room for 32 bits of depth, however many are used.
bool Describes(const Surface& surface, int bytesPerPixel, bool isDepth, const VideoMemory::Surface& found) {
    const auto pitch = static_cast<uint32_t>(found.pitch);
    const bool fits = isDepth ? bytesPerPixel <= found.bytesPerPixel : bytesPerPixel == found.bytesPerPixel;
    return (surface.pitch == pitch || surface.pitch == 2 * pitch) && fits &&
           isDepth == ((found.caps & DDSCAPS_ZBUFFER) != 0);
}

// By the first pixel that may be drawn.
bool FindTarget(const Surface& surface, int bytesPerPixel, const Rectangle& clip, const char* user, Target* target) {
    const bool isDepth = user[0] == 'd';
    const uint32_t pixel = surface.offset + static_cast<uint32_t>(clip.top) * surface.pitch +
                           static_cast<uint32_t>(clip.left * bytesPerPixel);
    const VideoMemory::Surface* found = VideoMemory::Find(pixel, 1);
    if (!found || surface.offset % static_cast<uint32_t>(bytesPerPixel)) {
        Fault(std::string(user) + " at offset " + std::to_string(surface.offset) + " is no pixel of a live surface");
        return false;
    }
    if (IsTaken(*found)) {
        Fault(std::string(user) + " in a surface that another program took");
        return false;
    }
    if (!Describes(surface, bytesPerPixel, isDepth, *found)) {
        Fault(std::string(user) + " with a pitch of " + std::to_string(surface.pitch) + " and " +
              std::to_string(bytesPerPixel) + " bytes for each pixel is no surface, but lies in one of " +
              std::to_string(found->pitch) + " and " + std::to_string(found->bytesPerPixel) + ", caps " +
              Hex(found->caps));
        return false;
    }
    const auto first = static_cast<int32_t>(found->offset - surface.offset);
    *target = {VideoMemory::Base() + static_cast<int32_t>(surface.offset), surface.pitch, first,
               first + static_cast<int32_t>(found->size)};
    return true;
}

// The first pixel of a run; null when the run leaves the surface. After that fault the target takes no more pixels.
uint8_t* RowOf(Target& target, const Run& run, int bytes) {
    const int64_t first = int64_t{run.y} * target.pitch + run.x * bytes;
    if (first < target.first || first + run.count * bytes > target.end) {
        if (target.origin) {
            Fault("pixel " + std::to_string(run.x) + ", " + std::to_string(run.y) + " lies outside its surface");
        }
        target = {};
        return nullptr;
    }
    return target.origin + first;
}

int DepthBytes(const DrawState& state) {
    return state.depthFormat == DepthFormat::Integer16 ? 2 : 4;
}

bool NeedsDepth(const DrawState& state) {
    return state.depthTest || state.depthWrite || state.stencilTest;
}

// ---- Depth and stencil

// Calls `body` with the comparison as a function, so that its loop has no choice in it.
template <class Body> auto WithCompare(Compare function, const Body& body) {
    switch (function) {
        case Compare::Never: return body([](uint32_t, uint32_t) { return false; });
        case Compare::Less: return body([](uint32_t a, uint32_t b) { return a < b; });
        case Compare::Equal: return body([](uint32_t a, uint32_t b) { return a == b; });
        case Compare::LessEqual: return body([](uint32_t a, uint32_t b) { return a <= b; });
        case Compare::Greater: return body([](uint32_t a, uint32_t b) { return a > b; });
        case Compare::NotEqual: return body([](uint32_t a, uint32_t b) { return a != b; });
        case Compare::GreaterEqual: return body([](uint32_t a, uint32_t b) { return a >= b; });
        default: return body([](uint32_t, uint32_t) { return true; });
    }
}

bool Passes(Compare function, uint32_t value, uint32_t reference) {
    return WithCompare(function, [&](auto passes) { return passes(value, reference); });
}

// The leading bits of a float: its exponent with a smaller bias, and some of its mantissa.
template <int ExponentBits, int MantissaBits> uint32_t EncodeFloat(double depth) {
    constexpr uint32_t Lost = 1023 - (1 << (ExponentBits - 1));
    const auto bits = static_cast<uint32_t>(std::bit_cast<uint64_t>(depth) >> 32);
    return bits >> 20 < Lost ? 0 : (bits - (Lost << 20)) >> (20 - MantissaBits);
}

void EncodeDepth(DepthFormat format, const Run& run, uint32_t* out) {
    const auto encode = [&](auto convert) {
        for (int i = 0; i < run.count; ++i) {
            out[i] = convert(run.depth[i] > 0 ? std::min(run.depth[i], 1.0) : 0);
        }
    };
    switch (format) {
        case DepthFormat::Integer16: return encode([](double depth) { return static_cast<uint32_t>(depth * 65535); });
        case DepthFormat::Integer32:
            return encode([](double depth) { return static_cast<uint32_t>(depth * 4294967295); });
        case DepthFormat::Float7_19: return encode(EncodeFloat<7, 19>);
        case DepthFormat::Float7_17Stencil: return encode(EncodeFloat<7, 17>);
        case DepthFormat::Float5_19Stencil: return encode(EncodeFloat<5, 19>);
    }
}

bool HasStencil(DepthFormat format) {
    return format >= DepthFormat::Float7_17Stencil;
}

uint8_t Apply(StencilAction action, uint8_t value, uint8_t reference) {
    switch (action) {
        case StencilAction::Zero: return 0;
        case StencilAction::Replace: return reference;
        case StencilAction::Increment: return value == 0xFF ? value : static_cast<uint8_t>(value + 1);
        case StencilAction::Decrement: return value ? static_cast<uint8_t>(value - 1) : value;
        case StencilAction::Invert: return static_cast<uint8_t>(~value);
        case StencilAction::IncrementWrap: return static_cast<uint8_t>(value + 1);
        case StencilAction::DecrementWrap: return static_cast<uint8_t>(value - 1);
        default: return value;
    }
}

// The new word of a pixel whose stencil test is on; `live` tells whether its colour is written.
uint32_t TestStencil(const DrawState& state, uint32_t stored, uint32_t depth, uint8_t* live) {
    const auto old = static_cast<uint8_t>(stored >> 24);
    const auto mask = state.stencilMask;
    const bool passes = Passes(state.stencilFunction, state.stencilReference & mask, old & mask);
    const bool nearer = !state.depthTest || Passes(state.depthFunction, depth, stored & 0xFFFFFF);
    const StencilAction action = !passes ? state.stencilFail : !nearer ? state.stencilDepthFail : state.stencilPass;
    *live = passes && nearer;
    return static_cast<uint32_t>(Apply(action, old, state.stencilReference)) << 24 |
           (*live ? depth : stored & 0xFFFFFF);
}

template <class T> void TestDepth(const DrawState& state, const Run& run, uint8_t* row, uint8_t* live) {
    T* stored = reinterpret_cast<T*>(row);
    const bool packed = HasStencil(state.depthFormat);
    const auto compared = static_cast<T>(packed ? 0xFFFFFF : ~0u);
    uint32_t depth[RunLimit];
    EncodeDepth(state.depthFormat, run, depth);
    if (packed && state.stencilTest) {
        const uint32_t written = state.depthWrite ? state.depthMask : 0;
        for (int i = 0; i < run.count; ++i) {
            if (live[i]) {
                const uint32_t value = TestStencil(state, stored[i], depth[i], &live[i]);
                stored[i] = static_cast<T>((stored[i] & ~written) | (value & written));
            }
        }
        return;
    }
    const auto written = static_cast<T>(state.depthWrite ? state.depthMask & compared : 0);
    WithCompare(state.depthTest ? state.depthFunction : Compare::Always, [&](auto passes) {
        for (int i = 0; i < run.count; ++i) {
            const T old = stored[i];
            live[i] = live[i] && passes(depth[i], old & compared);
            stored[i] = static_cast<T>(live[i] ? (old & ~written) | (depth[i] & written) : old);
        }
    });
}

bool TestDepth(Drawing& drawing, Run& run) {
    bool any = false;
    for (int i = 0; i < drawing.outputCount; ++i) {
        const int bytes = DepthBytes(drawing.state);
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

// Rounds to the nearest; the value goes up to 255 x 255.
uint8_t DivideBy255(uint32_t value) {
    value += 128;
    return static_cast<uint8_t>((value + (value >> 8)) >> 8);
}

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
        case FogKind::Linear: factor = (state.fogEnd - distance) * state.fogScale; break;
        case FogKind::Exponential: factor = std::exp(-state.fogDensity * distance); break;
        case FogKind::SquaredExponential:
            factor = std::exp(-state.fogDensity * state.fogDensity * distance * distance);
            break;
        default: return run.secondary[i][3];
    }
    return static_cast<uint32_t>((factor > 0 ? std::min(factor, 1.0f) : 0) * 255 + 0.5f);
}

void AddFog(const DrawState& state, Run& run) {
    for (int i = 0; i < run.count; ++i) {
        const uint32_t factor = FogFactor(state, run, i);
        for (int c = 0; c < 3; ++c) {
            const uint32_t fog = state.fogColor >> 8 * c & 0xFF;
            run.color[i][c] = DivideBy255(run.color[i][c] * factor + fog * (255 - factor));
        }
    }
}

// A masking unit drops the fragments where its image is transparent, and thins out the others.
void ApplyMask(Run& run, const Color* texels) {
    for (int i = 0; i < run.count; ++i) {
        const uint8_t alpha = texels[i][3];
        run.color[i][3] = DivideBy255(uint32_t{run.color[i][3]} * alpha);
        run.live[0][i] = run.live[0][i] && alpha;
        run.live[1][i] = run.live[1][i] && alpha;
    }
}

void TestAlpha(const Drawing& drawing, Run& run) {
    WithCompare(drawing.state.alphaFunction, [&](auto passes) {
        for (int i = 0; i < run.count; ++i) {
            const bool live = passes(run.color[i][3], drawing.state.alphaReference);
            run.live[0][i] = run.live[0][i] && live;
            run.live[1][i] = run.live[1][i] && live;
        }
    });
}

// ---- Pixels

bool HasWholeBytes(const PixelFormat& format) {
    return format.bytes == 4 && format.channels[0].shift == 0;
}

template <class T> void Unpack(const PixelFormat& format, const T* pixels, int count, Color* colors) {
    if (HasWholeBytes(format) && format.channels[3].bits == 8) {
        memcpy(colors, pixels, static_cast<size_t>(count) * 4);
        return;
    }
    for (int c = 0; c < 4; ++c) {
        const auto [shift, bits] = format.channels[c];
        for (int i = 0; i < count; ++i) {
            // A format without alpha counts as opaque.
            colors[i][c] = static_cast<uint8_t>(bits ? Widen(pixels[i] >> shift, bits) : 255);
        }
    }
}

constexpr uint8_t Bayer[4][4] = {{0, 8, 2, 10}, {12, 4, 14, 6}, {3, 11, 1, 9}, {15, 7, 13, 5}};

// Colours as the surface stores them. Narrow channels keep the leading bits, or are dithered by the place
// of the pixel.
void Pack(const DrawState& state, const Run& run, const Color* colors, uint32_t* pixels) {
    const PixelFormat& format = state.colorFormat;
    if (HasWholeBytes(format)) {
        const auto [shift, bits] = format.channels[3];
        const uint32_t kept = 0xFFFFFF | ((1u << bits) - 1) << shift;
        for (int i = 0; i < run.count; ++i) {
            uint32_t word;
            memcpy(&word, colors[i], 4);
            // Alpha of fewer bits stands at an odd place.
            pixels[i] = bits % 8 ? (word & 0xFFFFFF) | (word >> (32 - bits)) << shift : word & kept;
        }
        return;
    }
    std::fill_n(pixels, run.count, 0);
    for (int c = 0; c < 4; ++c) {
        const auto [shift, bits] = format.channels[c];
        const uint32_t most = (1u << bits) - 1;
        for (int i = 0; i < run.count && bits; ++i) {
            const uint32_t place = 2u * Bayer[run.y & 3][(run.x + i) & 3] + 1;
            const uint32_t value = state.dither && bits < 8 ? (colors[i][c] * most * 32 + place * 255) / (255 * 32)
                                                            : uint32_t{colors[i][c]} >> (8 - bits);
            pixels[i] |= std::min(value, most) << shift;
        }
    }
}

// The factors of a run's pixels, from 0 to 255.
void FillFactors(BlendFactor factor, uint32_t constant, const Color* source, const Color* destination, int count,
                 Color* out) {
    const auto fill = [&](auto value) {
        for (int i = 0; i < count; ++i) {
            for (int c = 0; c < 4; ++c) {
                out[i][c] = static_cast<uint8_t>(value(source[i], destination[i], c));
            }
        }
    };
    const auto constantAt = [constant](int c) { return constant >> 8 * c & 0xFF; };
    switch (factor) {
        case BlendFactor::Zero: return fill([](const Color&, const Color&, int) { return 0; });
        case BlendFactor::One: return fill([](const Color&, const Color&, int) { return 255; });
        case BlendFactor::SourceColor: return fill([](const Color& s, const Color&, int c) { return s[c]; });
        case BlendFactor::OneMinusSourceColor:
            return fill([](const Color& s, const Color&, int c) { return 255 - s[c]; });
        case BlendFactor::SourceAlpha: return fill([](const Color& s, const Color&, int) { return s[3]; });
        case BlendFactor::OneMinusSourceAlpha:
            return fill([](const Color& s, const Color&, int) { return 255 - s[3]; });
        case BlendFactor::DestinationAlpha: return fill([](const Color&, const Color& d, int) { return d[3]; });
        case BlendFactor::OneMinusDestinationAlpha:
            return fill([](const Color&, const Color& d, int) { return 255 - d[3]; });
        case BlendFactor::DestinationColor: return fill([](const Color&, const Color& d, int c) { return d[c]; });
        case BlendFactor::OneMinusDestinationColor:
            return fill([](const Color&, const Color& d, int c) { return 255 - d[c]; });
        case BlendFactor::SourceAlphaSaturate:
            return fill(
                [](const Color& s, const Color& d, int c) { return c == 3 ? 255 : std::min(+s[3], 255 - d[3]); });
        case BlendFactor::ConstantColor: return fill([&](const Color&, const Color&, int c) { return constantAt(c); });
        case BlendFactor::OneMinusConstantColor:
            return fill([&](const Color&, const Color&, int c) { return 255 - constantAt(c); });
        case BlendFactor::ConstantAlpha: return fill([&](const Color&, const Color&, int) { return constantAt(3); });
        case BlendFactor::OneMinusConstantAlpha:
            return fill([&](const Color&, const Color&, int) { return 255 - constantAt(3); });
    }
}

void Blend(const DrawState& state, const Color* source, const Color* destination, int count, Color* out) {
    const auto combine = [&](auto value) {
        for (int i = 0; i < count; ++i) {
            for (int c = 0; c < 4; ++c) {
                out[i][c] = value(i, c);
            }
        }
    };
    if (state.blendEquation == BlendEquation::Minimum) {
        return combine([&](int i, int c) { return std::min(source[i][c], destination[i][c]); });
    }
    if (state.blendEquation == BlendEquation::Maximum) {
        return combine([&](int i, int c) { return std::max(source[i][c], destination[i][c]); });
    }
    Color forSource[RunLimit], forDestination[RunLimit];
    FillFactors(state.sourceFactor, state.blendConstant, source, destination, count, forSource);
    FillFactors(state.destinationFactor, state.blendConstant, source, destination, count, forDestination);
    const int sourceSign = state.blendEquation == BlendEquation::ReverseSubtract ? -1 : 1;
    const int destinationSign = state.blendEquation == BlendEquation::Subtract ? -1 : 1;
    combine([&](int i, int c) {
        const int sum =
            sourceSign * source[i][c] * forSource[i][c] + destinationSign * destination[i][c] * forDestination[i][c];
        return DivideBy255(static_cast<uint32_t>(std::clamp(sum, 0, 255 * 255)));
    });
}

uint32_t ApplyLogicOp(uint8_t op, uint32_t source, uint32_t destination) {
    return (op & 8 ? source & destination : 0) | (op & 4 ? source & ~destination : 0) |
           (op & 2 ? ~source & destination : 0) | (op & 1 ? ~(source | destination) : 0);
}

constexpr uint8_t LogicCopy = 0xC;

template <class T> void WriteColors(const DrawState& state, const Run& run, uint8_t* row, const uint8_t* live) {
    T* stored = reinterpret_cast<T*>(row);
    const Color* colors = run.color;
    Color destination[RunLimit], blended[RunLimit];
    if (state.blend && state.logicOp == LogicCopy) {
        Unpack(state.colorFormat, stored, run.count, destination);
        Blend(state, run.color, destination, run.count, blended);
        colors = blended;
    }
    uint32_t pixels[RunLimit];
    Pack(state, run, colors, pixels);
    if (state.logicOp != LogicCopy) {
        for (int i = 0; i < run.count; ++i) {
            pixels[i] = ApplyLogicOp(state.logicOp, pixels[i], stored[i]);
        }
    }
    const uint32_t mask = state.colorMask;
    for (int i = 0; i < run.count; ++i) {
        const uint32_t changed = live[i] ? mask : 0;
        stored[i] = static_cast<T>((stored[i] & ~changed) | (pixels[i] & changed));
    }
}

// Depth and stencil come after all that may drop a fragment for its colour.
bool TestsLate(const Drawing& drawing) {
    return drawing.state.alphaTest || std::any_of(drawing.units, drawing.units + drawing.unitCount,
                                                  [](const TextureUnit& unit) { return unit.masks; });
}

// Masks have no colour that a stage could read.
bool StagesReadLiveUnits(const Drawing& drawing) {
    const auto reads = [&](const StageArgument& argument) {
        const int unit = argument.source - static_cast<int>(StageSource::Texture0);
        return unit < 0 || unit >= TextureUnits || (unit < drawing.unitCount && !drawing.units[unit].masks);
    };
    const auto readsAll = [&](const StageFormula& formula) {
        return reads(formula.a) && reads(formula.b) && reads(formula.c) && reads(formula.d) && reads(formula.e);
    };
    const Combiner& combiner = drawing.combiner;
    for (int i = 0; i < combiner.stageCount; ++i) {
        if (!readsAll(combiner.stages[i].color) || !readsAll(combiner.stages[i].alpha)) {
            Fault("combiner stage " + std::to_string(i) + " reads a texture unit that is off");
            return false;
        }
    }
    return true;
}

}  // namespace

bool PrepareDrawing(const DrawState& state, Drawing* drawing) {
    if (state.clip.left >= state.clip.right || state.clip.top >= state.clip.bottom) {
        return false;
    }
    drawing->state = state;
    drawing->outputCount = state.secondEye ? 2 : 1;
    const Surface colors[] = {state.color, state.secondColor}, depths[] = {state.depth, state.secondDepth};
    for (int i = 0; i < drawing->outputCount; ++i) {
        Output& output = drawing->outputs[i];
        output = {};
        if ((state.colorMask &&
             !FindTarget(colors[i], state.colorFormat.bytes, state.clip, "colour buffer", &output.color)) ||
            (NeedsDepth(state) &&
             !FindTarget(depths[i], DepthBytes(state), state.clip, "depth buffer", &output.depth))) {
            return false;
        }
    }
    drawing->unitCount = state.textureUnits;
    if (state.textureUnits > TextureUnits) {
        Fault(std::to_string(state.textureUnits) + " texture units");
        return false;
    }
    for (int i = 0; i < state.textureUnits; ++i) {
        if (!DecodeTextureUnit(ChipFamily(), i, &drawing->units[i])) {
            return false;
        }
    }
    drawing->combines = state.combinesTextures;
    if (drawing->combines) {
        drawing->combiner = DecodeCombiner(ChipFamily());
    }
    const bool anyMask = std::any_of(drawing->units, drawing->units + drawing->unitCount,
                                     [](const TextureUnit& unit) { return unit.masks; });
    if (drawing->unitCount && anyMask == ((RegisterWord(REG_ENABLE0) & ENABLE0_TEXTURE_PLAIN) != 0)) {
        Fault("the enables disagree on masks: " + Hex(RegisterWord(REG_ENABLE0)));
    }
    return !drawing->combines || StagesReadLiveUnits(*drawing);
}

bool TestEarly(Drawing& drawing, Run& run) {
    for (int i = 0; i < drawing.outputCount; ++i) {
        memset(run.live[i], 1, static_cast<size_t>(run.count));
    }
    return !NeedsDepth(drawing.state) || TestsLate(drawing) || TestDepth(drawing, run);
}

void FinishRun(Drawing& drawing, Run& run) {
    const DrawState& state = drawing.state;
    if (drawing.combines) {
        Combine(drawing.combiner, run);
    }
    if (state.secondaryColor) {
        AddSecondary(run);
    }
    if (state.fog != FogKind::Off) {
        AddFog(state, run);
    }
    for (int i = 0; i < drawing.unitCount; ++i) {
        if (drawing.units[i].masks) {
            ApplyMask(run, run.texels[i]);
        }
    }
    if (state.alphaTest) {
        TestAlpha(drawing, run);
    }
    if (TestsLate(drawing) && NeedsDepth(state) && !TestDepth(drawing, run)) {
        return;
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

void FillPixels(uint8_t* first, uint32_t count, int bytesPerPixel, uint32_t value) {
    switch (bytesPerPixel) {
        case 4: std::fill_n(reinterpret_cast<uint32_t*>(first), count, value); break;
        case 2: std::fill_n(reinterpret_cast<uint16_t*>(first), count, static_cast<uint16_t>(value)); break;
        default: memset(first, static_cast<int>(value & 0xFF), count);
    }
}

bool WritesPlainly(const Drawing& drawing) {
    const DrawState& state = drawing.state;
    return !drawing.unitCount && !NeedsDepth(state) && !state.alphaTest && state.fog <= FogKind::Vertex &&
           !state.blend && state.logicOp == LogicCopy && state.colorMask == ~0u &&
           (!state.dither || HasWholeBytes(state.colorFormat));
}

void RepeatFirst(Drawing& drawing, const Run& run) {
    for (int i = 0; i < drawing.outputCount; ++i) {
        uint8_t* row = RowOf(drawing.outputs[i].color, run, drawing.state.colorFormat.bytes);
        if (!row) {
            continue;
        }
        uint32_t pixel = 0;
        memcpy(&pixel, row, static_cast<size_t>(drawing.state.colorFormat.bytes));
        FillPixels(row, static_cast<uint32_t>(run.count), drawing.state.colorFormat.bytes, pixel);
    }
}

}  // namespace Card
