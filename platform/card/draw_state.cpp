/*
 * Translates the engine's register words into a DrawState, whose plain values say how to draw.
 * DecodeDrawState starts from a zeroed state, reads the two enable words and passes them to one
 * helper for each group of settings: targets, tests, colours and primitives, with a further one
 * for family 2048. The order matters: the primitives need the kind of fog that the colours decide,
 * and the helper for family 2048 replaces defaults set just before it. Codes that can't be decoded
 * are reported through Fault, and decoding goes on with a substitute or with the feature off.
 */
#include "card/draw_state.h"

#include <bit>
#include <string>

#include "card/machine.h"
#include "device/registers.h"

namespace Card {

namespace {

// A pitch is stored in double words; 0 stands for 16384 bytes.
uint32_t Pitch(uint32_t word) {
    // The mask drops the other settings that share the word. A field of 0x280 gives 640 x 4 = 2560
    // bytes; 16384 would need a field of 4096, one more than 12 bits can hold.
    const uint32_t pitch = (word & 0xFFF) * 4;
    return pitch ? pitch : 16384;
}

bool DecodeColorFormat(uint32_t code, PixelFormat* format) {
    // Bit 6 only reverses the channel order, so it is left out here and applied after the switch.
    // Each row gives the bytes of a pixel, then the shift and width of each channel; a width of 0
    // means that the channel isn't stored.
    switch (code & ~0x40u) {
        case 0x34: *format = {4, {{0, 8}, {8, 8}, {16, 8}, {24, 0}}}; break;
        case 0x30: *format = {4, {{0, 8}, {8, 8}, {16, 8}, {28, 1}}}; break;
        case 0x31: *format = {4, {{0, 8}, {8, 8}, {16, 8}, {30, 2}}}; break;
        case 0x32: *format = {4, {{0, 8}, {8, 8}, {16, 8}, {28, 4}}}; break;
        case 0x33: *format = {4, {{0, 8}, {8, 8}, {16, 8}, {24, 8}}}; break;
        case 0x10: *format = {2, {{0, 5}, {5, 5}, {10, 5}, {15, 0}}}; break;
        case 0x11: *format = {2, {{0, 5}, {5, 6}, {11, 5}, {16, 0}}}; break;
        case 0x12: *format = {2, {{0, 5}, {5, 5}, {10, 5}, {15, 1}}}; break;
        case 0x13: *format = {2, {{0, 4}, {4, 4}, {8, 4}, {12, 4}}}; break;
        default: return false;
    }
    if (code & 0x40) {
        // Code 0x51 is 0x11 with its outer channels exchanged: the first then starts at bit 11 and
        // the third at bit 0.
        std::swap(format->channels[0], format->channels[2]);
    }
    return true;
}

bool DecodeDepthFormat(int chipFamily, uint32_t code, DepthFormat* format) {
    struct Row {
        uint8_t code1024, code2048;
        DepthFormat format;
    };
    // The caller passes a code of seven bits, at most 0x7F, so 0xFF matches nothing: Integer32
    // exists only in the column of family 2048. That column serves this one family, the other
    // column all the rest.
    constexpr Row Rows[] = {
        {0x00, 0x00, DepthFormat::Integer16},        {0xFF, 0x08, DepthFormat::Integer32},
        {0x08, 0x18, DepthFormat::Float7_19},        {0x0B, 0x1F, DepthFormat::Float7_17Stencil},
        {0x0D, 0x5F, DepthFormat::Float5_19Stencil},
    };
    for (const Row& row : Rows) {
        if (code == (chipFamily == 2048 ? row.code2048 : row.code1024)) {
            *format = row.format;
            return true;
        }
    }
    return false;
}

// The clip rectangle stands in the registers twice.
void CheckClip(const Rectangle& clip) {
    // The float registers hold the first and the last pixel inside, while `bottom` and `right` lie
    // one past the end. A clip from 0 to 640 is therefore compared with 0 and 639.
    const int edges[] = {clip.top, clip.bottom - 1, clip.left, clip.right - 1};
    for (uint32_t i = 0; i < 4; ++i) {
        if (RegisterFloat(REG_CLIP_FLOAT + i * 4) != static_cast<float>(edges[i])) {
            Fault("clip edge " + std::to_string(i) + " is " + std::to_string(edges[i]) + " and " +
                  std::to_string(RegisterFloat(REG_CLIP_FLOAT + i * 4)));
        }
    }
}

void DecodeTargets(DrawState& state, int chipFamily, uint32_t enable1) {
    const uint32_t color = RegisterWord(REG_COLORBUF);
    if (!DecodeColorFormat(Bits(color, 16, 7), &state.colorFormat)) {
        Fault("unknown colour format in " + Hex(color));
        // The substitute is a code from the table, so the state has a usable format even after the
        // fault.
        DecodeColorFormat(0x34, &state.colorFormat);
    }
    // Colour addresses are stored in units of 2 bytes and depth addresses in units of 4.
    state.color = {RegisterWord(REG_COLOR_ADDR) * 2, Pitch(color)};
    // With the mask switched off, its register may hold anything, so all bits are made writable
    // instead.
    state.colorMask = Bit(enable1, 14) ? RegisterWord(REG_COLOR_MASK) : ~0u;
    state.logicOp = static_cast<uint8_t>(Bits(color, 24, 4));
    state.dither = Bit(RegisterWord(REG_ENABLE0), 0);
    state.secondEye = Bit(enable1, 3);
    state.secondColor = {RegisterWord(REG_COLOR_ADDR2) * 2, Pitch(RegisterWord(REG_COLORBUF2))};
    const uint32_t depth = RegisterWord(REG_DEPTH);
    state.depth = {RegisterWord(REG_DEPTH_ADDR) * 4, Pitch(depth)};
    // Both depth surfaces share one pitch, whereas the second colour surface has a pitch of its
    // own but the format of the first.
    state.secondDepth = {RegisterWord(REG_DEPTH_ADDR2) * 4, Pitch(depth)};
    const uint32_t y = RegisterWord(REG_CLIP_Y), x = RegisterWord(REG_CLIP_X);
    // Each word holds the first pixel in its upper 13-bit field and the last in the lower one.
    // With 10 and 649 the clip runs from 10 to 650, where 650 is already outside.
    state.clip = {static_cast<int>(Bits(x, 13, 13)), static_cast<int>(Bits(y, 13, 13)),
                  static_cast<int>(Bits(x, 0, 13)) + 1, static_cast<int>(Bits(y, 0, 13)) + 1};
    if (chipFamily == 2048) {
        CheckClip(state.clip);
    }
}

void DecodeTests(DrawState& state, int chipFamily, uint32_t enable0, uint32_t enable1) {
    const uint32_t alpha = RegisterWord(REG_ALPHA_TEST);
    state.alphaTest = Bit(enable0, 17);
    state.alphaFunction = static_cast<Compare>(Bits(alpha, 24, 3));
    state.alphaReference = static_cast<uint8_t>(Bits(alpha, 16, 8));

    const uint32_t depth = RegisterWord(REG_DEPTH);
    const uint32_t stencil0 = RegisterWord(REG_STENCIL_0), stencil1 = RegisterWord(REG_STENCIL_1);
    state.depthTest = Bit(enable0, 19);
    state.depthWrite = Bit(enable0, 20);
    state.depthFunction = static_cast<Compare>(Bits(depth, 16, 3));
    state.stencilTest = Bit(enable0, 22);
    const bool known = DecodeDepthFormat(chipFamily, Bits(depth, 20, 7), &state.depthFormat);
    // An unknown format matters only if something uses depth or stencil; otherwise the register
    // may hold a leftover value.
    if (!known && (state.depthTest || state.depthWrite || state.stencilTest)) {
        Fault("unknown depth format in " + Hex(depth));
    }
    state.stencilFunction = static_cast<Compare>(Bits(stencil0, 24, 3));
    state.stencilReference = static_cast<uint8_t>(Bits(stencil0, 8, 8));
    state.stencilMask = static_cast<uint8_t>(Bits(stencil0, 0, 8));
    state.stencilPass = static_cast<StencilAction>(Bits(stencil1, 12, 3));
    state.stencilDepthFail = static_cast<StencilAction>(Bits(stencil1, 16, 3));
    state.stencilFail = static_cast<StencilAction>(Bits(stencil1, 20, 3));
    // The stencil words have a write mask of their own, which holds only beside the depth test.
    state.depthMask = Bit(enable1, 11) ? RegisterWord(REG_DEPTH_MASK) : ~0u;
    if (state.depthTest && state.stencilTest) {
        // The top byte of this word is the stencil write mask. The OR fills the lower 24 bits, so
        // that depth stays writable: a top byte of 0x0F gives 0x0FFFFFFF, which then narrows the
        // general mask.
        state.depthMask &= stencil1 | 0xFFFFFF;
    }
}

// A chip float of 18 bits: sign, 7 exponent bits with bias 64, 10 mantissa bits.
float DecodeFloat18(uint32_t word) {
    // Zero needs a case of its own, since an exponent field of 0 would otherwise give 2 to the
    // power of -64. The sign is left out of the test, so negative zero becomes 0 as well.
    if (!(word & 0x1FFFF)) {
        return 0;
    }
    // Adding 63 moves the bias from 64 to the 127 of an IEEE float, and the shift by 13 widens the
    // mantissa from 10 to 23 bits. The word 0x10000 has exponent 64, which becomes 127, and so
    // stands for 1.0.
    return std::bit_cast<float>(Bits(word, 17, 1) << 31 | (Bits(word, 10, 7) + 63) << 23 | Bits(word, 0, 10) << 13);
}

void DecodeColors(DrawState& state, uint32_t enable0) {
    const uint32_t fog = RegisterWord(REG_FOG);
    state.fog = FogKind::Off;
    if (Bit(enable0, 3)) {
        switch (Bits(fog, 24, 3)) {
            case 4: state.fog = FogKind::Vertex; break;
            case 5: state.fog = FogKind::Linear; break;
            case 6: state.fog = FogKind::Exponential; break;
            case 7: state.fog = FogKind::SquaredExponential; break;
            default: Fault("unknown fog form in " + Hex(fog));
        }
    }
    state.fogColor = fog & 0xFFFFFF;
    // Both are signed fixed-point numbers, with 6 fraction bits here and 10 in the scale: 640 is
    // an end of 10, and -512 a scale of -0.5.
    state.fogEnd = static_cast<float>(static_cast<int32_t>(RegisterWord(REG_FOG1))) / 64;
    state.fogScale = static_cast<float>(static_cast<int32_t>(RegisterWord(REG_FOG2))) / 1024;
    state.fogDensity = DecodeFloat18(RegisterWord(REG_FOG3));

    const uint32_t blend = RegisterWord(REG_BLEND_0);
    state.blend = Bit(enable0, 1);
    state.blendConstant = RegisterWord(REG_BLEND_1);
    constexpr BlendEquation Equations[] = {BlendEquation::Add,     BlendEquation::Subtract,
                                           BlendEquation::Maximum, BlendEquation::Minimum,
                                           BlendEquation::Add,     BlendEquation::ReverseSubtract};
    const uint32_t equation = Bits(blend, 24, 3), source = Bits(blend, 0, 4), destination = Bits(blend, 4, 5);
    // The codes are checked only while blending is on. A bad one turns blending off and leaves the
    // equation and both factors at zero.
    if (state.blend && (equation == 4 || equation > 5 || source > 14 || destination > 16)) {
        Fault("unknown blending " + Hex(blend));
        state.blend = false;
        return;
    }
    // The remainder keeps codes 6 and 7, which get here only with blending off, inside the table
    // of six.
    state.blendEquation = Equations[equation % 6];
    state.sourceFactor = static_cast<BlendFactor>(source);
    // The constants of the destination stand two codes higher.
    state.destinationFactor = static_cast<BlendFactor>(destination > 12 ? destination - 2 : destination);
}

void DecodePrimitives(DrawState& state, uint32_t enable0) {
    const uint32_t setup = RegisterWord(REG_PRIM_SETUP);
    if (Bits(setup, 2, 2) == 3 || Bits(setup, 0, 2) == 3) {
        Fault("unknown primitive in " + Hex(setup));
    }
    // Code 3 has been reported above; the remainder turns it into 0, so the cast yields a kind the
    // rest can handle.
    state.kind = static_cast<PrimitiveKind>(Bits(setup, 2, 2) % 3);
    state.assembly = static_cast<Assembly>(Bits(setup, 0, 2) % 3);
    state.smooth = Bits(setup, 28, 3) == 4;
    constexpr uint32_t flatCodes[] = {1, 2, 3};  // the vertex that gives the colour: the last one of each kind
    if (!state.smooth && Bits(setup, 28, 3) != flatCodes[static_cast<int>(state.kind)]) {
        Fault("unknown shading in " + Hex(setup));
    }
    state.perspectiveColors = Bit(enable0, 15);
    // Relies on `state.fog`, so DecodeColors has to run first.
    state.perspectiveFog = Bit(enable0, 5) && state.fog == FogKind::Vertex;
    state.cull = Bit(enable0, 11) && state.kind == PrimitiveKind::Triangles;
    state.cullClockwise = !Bit(setup, 31);
    // These are the values for chips without such settings; DecodePrimitives2048 replaces them.
    state.subpixelBits = 4;
    state.pointSize = state.pointMinimum = state.pointMaximum = 1;
}

// Family 2048 draws points and polygon modes itself, offsets depth and stipples lines.
void DecodePrimitives2048(DrawState& state, uint32_t enable1) {
    // The two-bit code has four values but only three modes, so code 3 fills just as 0 does.
    constexpr PolygonMode Modes[] = {PolygonMode::Fill, PolygonMode::Point, PolygonMode::Line, PolygonMode::Fill};
    state.polygonMode = Modes[Bits(RegisterWord(REG_BUFCTL), 17, 2)];
    state.subpixelBits = Bit(RegisterWord(REG_PRIM_SETUP), 11) ? 6 : 4;
    state.offset = Bit(enable1, 20);
    state.offsetFactor = RegisterFloat(REG_POLY_OFFSET_FACTOR);
    state.offsetUnits = RegisterFloat(REG_POLY_OFFSET_UNITS);
    const uint32_t stipple = RegisterWord(REG_LINE_STIPPLE);
    state.lineStipple = Bit(enable1, 7);
    state.stipplePattern = static_cast<uint16_t>(stipple >> 16);
    // The factor is stored less one: 0 repeats each bit of the pattern once, 255 repeats it 256
    // times.
    state.stippleFactor = static_cast<int>(Bits(stipple, 0, 8)) + 1;
    state.pointSize = RegisterFloat(REG_POINT_PARAM);
    state.pointMinimum = RegisterFloat(REG_POINT_PARAM + 4);
    state.pointMaximum = RegisterFloat(REG_POINT_PARAM + 8);
    // The two limits are put in order, whichever way round the registers hold them.
    if (state.pointMinimum > state.pointMaximum) {
        std::swap(state.pointMinimum, state.pointMaximum);
    }
    state.roundPoints = Bit(enable1, 19);
    state.attenuatePoints = Bit(RegisterWord(REG_TNL_CTL2048), 3);
    for (uint32_t i = 0; i < 3; ++i) {
        state.pointAttenuation[i] = RegisterFloat(REG_POINT_PARAM3 + 4 * i);
    }
}

}  // namespace

DrawState DecodeDrawState(int chipFamily) {
    // Zeroing matters: on other families DecodePrimitives2048 isn't called, so depth offset, line
    // stipple and round points stay off.
    DrawState state{};
    const uint32_t enable0 = RegisterWord(REG_ENABLE0), enable1 = RegisterWord(REG_ENABLE1);
    DecodeTargets(state, chipFamily, enable1);
    DecodeTests(state, chipFamily, enable0, enable1);
    DecodeColors(state, enable0);
    DecodePrimitives(state, enable0);
    const bool clipsByUnit = Bit(enable0, 23);  // user clip planes take the first unit for themselves
    state.textureUnits = Bit(enable0, 10) && !clipsByUnit ? static_cast<int>(Bits(enable0, 12, 3)) : 0;
    // The bit for the stages counts only when at least one texture unit is on, so user clip planes
    // switch the stages off too.
    state.combinesTextures = state.textureUnits && Bit(enable1, 17);
    if (chipFamily == 2048) {
        state.secondaryColor = Bit(enable0, 4);
        DecodePrimitives2048(state, enable1);
    } else {
        // The stages name the secondary colour themselves.
        state.secondaryColor = Bit(enable1, 18) && !state.combinesTextures;
    }
    return state;
}

}  // namespace Card
