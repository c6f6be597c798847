// What the registers ask of the 3D engine, in one form for all chip families.
#pragma once

#include <cstdint>

namespace Card {

enum class Compare : uint8_t { Never, Less, Equal, LessEqual, Greater, NotEqual, GreaterEqual, Always };
enum class StencilAction : uint8_t { Keep, Zero, Replace, Increment, Decrement, Invert, IncrementWrap, DecrementWrap };
enum class BlendEquation : uint8_t { Add, Subtract, Maximum, Minimum, ReverseSubtract };
enum class BlendFactor : uint8_t {
    Zero,
    One,
    SourceColor,
    OneMinusSourceColor,
    SourceAlpha,
    OneMinusSourceAlpha,
    DestinationAlpha,
    OneMinusDestinationAlpha,
    DestinationColor,
    OneMinusDestinationColor,
    SourceAlphaSaturate,
    ConstantColor,
    OneMinusConstantColor,
    ConstantAlpha,
    OneMinusConstantAlpha,
};

struct PixelFormat {
    int bytes;
    struct Channel {
        uint8_t shift, bits;
    } channels[4];  // blue, green, red, alpha
};

// The channel from 0 to 255 that the lowest bits of a value stand for.
constexpr uint32_t Widen(uint32_t value, int bits) {
    const uint32_t most = (1u << bits) - 1;
    return ((value & most) * 255 + most / 2) / most;
}

// The floats keep the leading mantissa bits of a depth from 0 to 1, so that their words compare like integers.
enum class DepthFormat : uint8_t { Integer16, Integer32, Float7_19, Float7_17Stencil, Float5_19Stencil };

struct Surface {
    uint32_t offset, pitch;
};

struct Rectangle {
    int left, top, right, bottom;  // right and bottom are outside
};

enum class PrimitiveKind : uint8_t { Points, Lines, Triangles };
enum class Assembly : uint8_t { List, Strip, Fan };
enum class PolygonMode : uint8_t { Fill, Line, Point };
enum class FogKind : uint8_t { Off, Vertex, Linear, Exponential, SquaredExponential };

struct DrawState {
    // Targets
    Surface color, depth;
    PixelFormat colorFormat;
    uint32_t colorMask;  // pixel bits that may change
    uint8_t logicOp;     // the truth table of source (bit 3: both set, bit 2: source alone, 1: destination alone, 0)
    bool dither;
    Rectangle clip;
    bool secondEye;
    Surface secondColor, secondDepth;

    // Tests
    bool alphaTest;
    Compare alphaFunction;
    uint8_t alphaReference;
    bool depthTest, depthWrite;
    Compare depthFunction;
    DepthFormat depthFormat;
    uint32_t depthMask;  // bits of a depth and stencil word that may change
    bool stencilTest;
    Compare stencilFunction;
    uint8_t stencilReference, stencilMask;
    StencilAction stencilFail, stencilDepthFail, stencilPass;

    // Colours
    int textureUnits;  // in use
    bool combinesTextures;
    bool secondaryColor;  // added to the colour
    FogKind fog;
    uint32_t fogColor;  // 0xRRGGBB
    float fogEnd, fogScale, fogDensity;
    bool blend;
    BlendEquation blendEquation;
    BlendFactor sourceFactor, destinationFactor;
    uint32_t blendConstant;  // 0xAARRGGBB

    // Primitives
    PrimitiveKind kind;
    Assembly assembly;
    int subpixelBits;
    bool smooth, perspectiveColors, perspectiveFog;
    bool cull, cullClockwise;  // as seen on the screen
    PolygonMode polygonMode;
    bool offset;
    float offsetFactor, offsetUnits;
    bool lineStipple;
    uint16_t stipplePattern;
    int stippleFactor;
    float pointSize, pointMinimum, pointMaximum;
    bool attenuatePoints, roundPoints;
    float pointAttenuation[3];
};

// Reads the registers as they stand; reports values that no state of the driver gives.
DrawState DecodeDrawState(int chipFamily);

}  // namespace Card
