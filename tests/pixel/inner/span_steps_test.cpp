// The steps of a transfer, each on one short row.
#include "pixel/span_steps.h"

#include <gtest/gtest.h>

#include <memory>
#include <vector>

namespace {

using Floats = std::vector<float>;

void ExpectNear(const Floats& found, const Floats& expected) {
    ASSERT_EQ(found.size(), expected.size());
    for (size_t i = 0; i < found.size(); ++i) {
        EXPECT_NEAR(found[i], expected[i], 1e-6) << i;
    }
}

struct SpanSteps : testing::Test {
    const std::unique_ptr<GLContext> context{new GLContext()};
    PixelSpanInfo span = {};
    uint32_t out[64] = {};

    SpanSteps() {
        for (int c = 0; c < 4; ++c) {
            context->buffers.front.max[c] = 255;
            context->buffers.front.inverseMax[c] = 1 / 255.0f;
            context->colorScales.scale[c] = 255;
            context->state.pixel.color.scale[c] = 1;
        }
    }
    // Runs a step on rows that hold `count` pixels of `elements` each at both ends.
    const void* Run(SpanModifier step, const void* in, int count, int elements = 1) {
        span.count = count;
        span.src.elements = span.dst.elements = elements;
        memset(out, 0, sizeof out);
        step(context.get(), &span, in, out);
        return out;
    }
    Floats RunToFloats(SpanModifier step, const void* in, int count, int elements, int results) {
        const auto* floats = static_cast<const float*>(Run(step, in, count, elements));
        return {floats, floats + results};
    }
};

TEST_F(SpanSteps, PackedTypesKeepTheirComponentsBothWays) {
    const struct {
        GLenum type;
        uint32_t word;
        Floats colors;
    } cases[] = {
        {GL_UNSIGNED_BYTE_3_3_2, 0xE1, {1, 0, 1 / 3.0f}},
        {GL_UNSIGNED_BYTE_2_3_3_REV, 0x47, {1, 0, 1 / 3.0f}},
        {GL_UNSIGNED_SHORT_5_6_5, 0xF800, {1, 0, 0}},
        {GL_UNSIGNED_SHORT_5_6_5, 0x07E0, {0, 1, 0}},
        {GL_UNSIGNED_SHORT_5_6_5_REV, 0x001F, {1, 0, 0}},
        {GL_UNSIGNED_SHORT_4_4_4_4, 0xF05A, {1, 0, 1 / 3.0f, 2 / 3.0f}},
        {GL_UNSIGNED_SHORT_4_4_4_4_REV, 0xA50F, {1, 0, 1 / 3.0f, 2 / 3.0f}},
        {GL_UNSIGNED_SHORT_5_5_5_1, 0x0001, {0, 0, 0, 1}},
        {GL_UNSIGNED_SHORT_1_5_5_5_REV, 0x8011, {17 / 31.0f, 0, 0, 1}},
        {GL_UNSIGNED_INT_8_8_8_8, 0xFF330066, {1, 0.2f, 0, 0.4f}},
        {GL_UNSIGNED_INT_8_8_8_8_REV, 0x660033FF, {1, 0.2f, 0, 0.4f}},
        {GL_UNSIGNED_INT_10_10_10_2, 0xFFC00001, {1, 0, 0, 1 / 3.0f}},
        {GL_UNSIGNED_INT_2_10_10_10_REV, 0xC00003FF, {1, 0, 0, 1}},
        {TexelXrgb1555, 0xFC00, {1, 0, 0}},
        {TexelArgb4444, 0x3F00, {1, 0, 0, 0.2f}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.type << " " << c.word);
        const int count = PackedComponents(c.type);
        ASSERT_EQ(count, int(c.colors.size()));
        ExpectNear(RunToFloats(FindUnpackStep(GL_RGBA, c.type, false), &c.word, 1, count, count), c.colors);
        EXPECT_EQ(*static_cast<const uint32_t*>(Run(FindPackStep(GL_RGBA, c.type), c.colors.data(), 1, count)), c.word);
    }
}

// Every value that a field can hold returns when it is read and written again.
TEST_F(SpanSteps, FiveBitsSurviveTheWayThroughFloats) {
    for (uint32_t word = 0; word < 0x10000; ++word) {
        float colors[3];
        memcpy(colors, Run(FindUnpackStep(GL_RGB, GL_UNSIGNED_SHORT_5_6_5, false), &word, 1, 3), sizeof colors);
        ASSERT_EQ(*static_cast<const uint16_t*>(Run(FindPackStep(GL_RGB, GL_UNSIGNED_SHORT_5_6_5), colors, 1, 3)),
                  word);
    }
}

TEST_F(SpanSteps, IntegersToColorsAndBack) {
    const struct {
        GLenum type;
        uint32_t stored;
        float color;
        uint32_t packed;  // what the colour is written as
    } cases[] = {
        {GL_BYTE, 0x00, 1 / 255.0f, 0x00},
        {GL_BYTE, 0x80, -1, 0x80},
        {GL_BYTE, 0x7F, 1, 0x7F},
        {GL_UNSIGNED_BYTE, 0xFF, 1, 0xFF},
        {GL_UNSIGNED_BYTE, 0x7F, 127 / 255.0f, 0x7F},
        {GL_SHORT, 0x8000, -1, 0x8000},
        {GL_UNSIGNED_SHORT, 0xFFFF, 1, 0xFFFF},
        {GL_UNSIGNED_INT, 0xFFFFFFFF, 1.0000006f, 0xFFFFFFFF},
        {GL_UNSIGNED_INT, 0x80000000, 0.5000004f, 0x80000080},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.type << " " << c.stored);
        const Floats color = RunToFloats(FindUnpackStep(GL_RED, c.type, false), &c.stored, 1, 1, 1);
        EXPECT_FLOAT_EQ(color[0], c.color);
        EXPECT_EQ(*static_cast<const uint32_t*>(Run(FindPackStep(GL_RED, c.type), color.data(), 1)), c.packed);
    }
    const int16_t index = -1;
    ExpectNear(RunToFloats(FindUnpackStep(GL_STENCIL_INDEX, GL_SHORT, false), &index, 1, 1, 1), {-1});
    const float stencil = 300;
    EXPECT_EQ(*static_cast<const uint8_t*>(Run(FindPackStep(GL_STENCIL_INDEX, GL_UNSIGNED_BYTE), &stencil, 1)), 44);
}

// Several are packed at once, the last ones alone.
TEST_F(SpanSteps, ElementsOfARowArePackedAsSingleOnes) {
    const Floats values = {0, 0.3f, 0.5f, 0.5f / 65535, 1, 0.99999f, NAN, 1e-7f, 0.7f};
    for (const auto& [format, type] : {std::pair{GL_RED, GL_UNSIGNED_SHORT}, {GL_DEPTH_COMPONENT24, GL_UNSIGNED_INT}}) {
        const SpanModifier pack = FindPackStep(GLenum(format), GLenum(type));
        const int bytes = type == GL_UNSIGNED_SHORT ? 2 : 4;
        for (int i = 0; i < 9; ++i) {
            uint32_t alone = 0, inRow = 0;
            memcpy(&alone, Run(pack, &values[size_t(i)], 1), size_t(bytes));
            memcpy(&inRow, static_cast<const char*>(Run(pack, values.data(), 9)) + i * bytes, size_t(bytes));
            EXPECT_EQ(inRow, alone) << std::hex << format << " " << i;
        }
    }
}

TEST_F(SpanSteps, BitsStartAnywhereAndSpareTheirNeighbours) {
    const float ones[] = {1, 1, 1, 1, 1, 1, 1, 1, 1};
    span.dst.bitOffset = 2;
    EXPECT_EQ(*static_cast<const uint16_t*>(Run(FindPackStep(GL_STENCIL_INDEX, GL_BITMAP), ones, 9)), 0xE03F);
    const uint8_t byte = 0x10;
    span.src.bitOffset = 3;
    ExpectNear(RunToFloats(FindUnpackStep(GL_COLOR_INDEX, GL_BITMAP, false), &byte, 2, 1, 2), {1, 0});
    span.src.lsbFirst = true;
    ExpectNear(RunToFloats(FindUnpackStep(GL_COLOR_INDEX, GL_BITMAP, false), &byte, 2, 1, 2), {0, 1});
}

TEST_F(SpanSteps, FormatsWidenToFourComponentsAndNarrowAgain) {
    const struct {
        GLenum format;
        Floats in, rgba;
    } cases[] = {
        {GL_RED, {0.5f}, {0.5f, 0, 0, 1}},
        {GL_ALPHA, {0.5f}, {0, 0, 0, 0.5f}},
        {GL_BGR, {0.1f, 0.2f, 0.3f}, {0.3f, 0.2f, 0.1f, 1}},
        {GL_BGRA, {0.1f, 0.2f, 0.3f, 0.4f}, {0.3f, 0.2f, 0.1f, 0.4f}},
        {GL_ABGR_EXT, {0.1f, 0.2f, 0.3f, 0.4f}, {0.4f, 0.3f, 0.2f, 0.1f}},
        {GL_LUMINANCE_ALPHA, {0.5f, 0.25f}, {0.5f, 0.5f, 0.5f, 0.25f}},
        {GL_INTENSITY, {0.5f}, {0.5f, 0.5f, 0.5f, 0.5f}},
        {FormatTableLuminanceAlpha, {0.5f, 0.25f}, {0.5f, 0, 0, 0.25f}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.format);
        const int count = int(c.in.size());
        const Floats plain = RunToFloats(FindExpandStep(c.format, false), c.in.data(), 1, count, 4);
        ExpectNear(plain, c.rgba);
        ExpectNear(RunToFloats(FindSelectStep(c.format, false, false), plain.data(), 1, count, count), c.in);
        const Floats scaled = RunToFloats(FindExpandStep(c.format, true), c.in.data(), 1, count, 4);
        EXPECT_FLOAT_EQ(scaled[3], c.rgba[3] * 255);
        ExpectNear(RunToFloats(FindSelectStep(c.format, true, false), scaled.data(), 1, count, count), c.in);
    }
    const float gray[] = {100, 100, 100, 255}, dark[] = {10, 20, 30, 255};
    ExpectNear(RunToFloats(FindSelectStep(GL_LUMINANCE, true, true), gray, 1, 1, 1), {1});
    ExpectNear(RunToFloats(FindSelectStep(GL_LUMINANCE, true, true), dark, 1, 1, 1), {60 / 255.0f});
}

TEST_F(SpanSteps, TransfersScaleShiftAndMap) {
    PixelModeState& modes = context->state.pixel;
    modes.color.scale[0] = 2;
    const float red = 0.75f;
    ExpectNear(RunToFloats(FindTransferStep(GL_RED), &red, 1, 1, 1), {255});
    float map[] = {0, 0.25f, 0.5f, 1};
    context->pixel.maps[GL_PIXEL_MAP_R_TO_R - GL_PIXEL_MAP_I_TO_I] = {4, {.values = map}};
    modes.mapColor = true;
    modes.color.scale[0] = 1;
    const float half = 0.5f;
    ExpectNear(RunToFloats(FindTransferStep(GL_RED), &half, 1, 1, 1), {127.5f});

    context->visual.colorBits = 8;
    span.dst.format = GL_COLOR_INDEX;
    const struct {
        int shift, offset;
        float index, result;
    } shifts[] = {{-2, 1, 13, 4}, {40, 0, 1, 256}, {20, 0, 1, 256}, {-40, 3, 77, 3}};
    for (const auto& c : shifts) {
        modes.indexShift = c.shift;
        modes.indexOffset = c.offset;
        ExpectNear(RunToFloats(FindTransferStep(GL_COLOR_INDEX), &c.index, 1, 1, 1), {c.result});
    }

    modes.depthScale = 2;
    modes.depthBias = -0.5f;
    const float depths[] = {0.3f, 0.9f, 0.1f};
    ExpectNear(RunToFloats(FindTransferStep(GL_DEPTH_COMPONENT), depths, 3, 1, 3), {0.1f, 1, 0});
}

TEST_F(SpanSteps, MinifiedRowsTakeOnePixelForEachColumn) {
    const uint16_t pixels[] = {0x0102, 0x0304, 0x0506, 0x0708, 0x090A};
    int32_t runs[] = {0, 2, 4};
    span.runTable = runs;
    span.columns.count = 3;
    span.src.groupBytes = 2;
    const auto* taken = static_cast<const uint16_t*>(Run(FindPrepareStep(true, false, true, 2), pixels, 5));
    EXPECT_EQ(span.count, 3);
    ExpectNear(Floats(taken, taken + 4), {0x0201, 0x0605, 0x0A09, 0});
}

TEST_F(SpanSteps, BytesGoStraightToTexels) {
    const struct {
        GLenum fromType, fromFormat;
        int elements;
        uint16_t in[4];
        GLenum toType, toFormat;
        uint32_t out;
    } cases[] = {
        {GL_UNSIGNED_BYTE, GL_RGB, 3, {255, 128, 7}, TexelXrgb1555, GL_RGB, 0xFE00},
        {GL_UNSIGNED_BYTE, GL_LUMINANCE, 1, {0x80}, TexelXrgb1555, GL_RGB, 0xC210},
        {GL_UNSIGNED_BYTE, GL_LUMINANCE_ALPHA, 2, {0xFF, 0x30}, TexelArgb4444, GL_RGBA, 0x3FFF},
        {GL_UNSIGNED_BYTE, GL_BGRA, 4, {1, 2, 3, 4}, GL_UNSIGNED_BYTE, GL_RGB, 0x010203},
        {GL_UNSIGNED_BYTE, GL_BGRA, 4, {1, 2, 3, 4}, GL_UNSIGNED_BYTE, GL_RGBA, 0x04010203},
        {GL_UNSIGNED_BYTE, GL_RGB, 3, {1, 2, 3}, GL_UNSIGNED_BYTE, GL_ABGR_EXT, 0x010203FF},
        {GL_UNSIGNED_BYTE, GL_ALPHA, 1, {7}, GL_UNSIGNED_BYTE, GL_RGBA, 0x07000000},
        {GL_UNSIGNED_SHORT, GL_RGB, 3, {0xFFFF, 0x0800, 0x07FF}, TexelXrgb1555, GL_RGB, 0xFC20},
    };
    for (const auto& c : cases) {
        uint8_t bytes[4];
        std::copy(c.in, c.in + 4, bytes);
        span.src.type = c.fromType, span.src.format = c.fromFormat, span.src.elements = c.elements;
        span.dst.type = c.toType, span.dst.format = c.toFormat;
        const SpanModifier step = FindByteConverter(span.src, span.dst);
        ASSERT_TRUE(step);
        const void* in = c.fromType == GL_UNSIGNED_BYTE ? static_cast<const void*>(bytes) : c.in;
        EXPECT_EQ(*static_cast<const uint32_t*>(Run(step, in, 1, c.elements)), c.out);
    }
    span.src.format = GL_ABGR_EXT;
    EXPECT_FALSE(FindByteConverter(span.src, span.dst));
}

}  // namespace
