// Depths as the elements of depth buffers hold them.
#include <gtest/gtest.h>

#include "swrast/depth_words.h"
#include "swrast/swrast.h"

namespace {

// Depths are turned into the stored words of six buffer forms and compared with known values, then
// words are turned into floats and back. Both tests go two ways, straight through EncodeDepth and
// by WindowZ and StoredDepth, which must agree. The order here is that of the columns in the table
// below.
constexpr DepthWords AllWords[] = {DepthWords::Integer16, DepthWords::Integer24Stencil, DepthWords::Integer32,
                                   DepthWords::Float7_19, DepthWords::Float7_17Stencil, DepthWords::Float5_19Stencil};

TEST(DepthWordsTest, HoldDepths) {
    // The 16 and 24 bit integers cut off: 0.25 * 65535 = 16383.75 becomes 0x3FFF. In the float
    // forms 1 is a lone exponent, 64 << 19 = 0x2000000 for Float7_19 and 16 << 19 = 0x800000 for
    // Float5_19Stencil. Depths outside 0 to 1 are clamped, and NaN counts as 0.
    constexpr struct {
        double depth;
        uint32_t stored[6];
    } rows[] = {
        {0, {0, 0, 0, 0, 0, 0}},
        {0.25, {0x3FFF, 0x3FFFFF, 0x40000000, 0x1F00000, 0x7C0000, 0x700000}},
        {0.5, {0x7FFF, 0x7FFFFF, 0x80000000, 0x1F80000, 0x7E0000, 0x780000}},
        {0.75, {0xBFFF, 0xBFFFFF, 0xC0000000, 0x1FC0000, 0x7F0000, 0x7C0000}},
        {1, {0xFFFF, 0xFFFFFF, 0xFFFFFFFF, 0x2000000, 0x800000, 0x800000}},
        {2, {0xFFFF, 0xFFFFFF, 0xFFFFFFFF, 0x2000000, 0x800000, 0x800000}},
        {-1, {0, 0, 0, 0, 0, 0}},
        {std::nan(""), {0, 0, 0, 0, 0, 0}},
        {1e-30, {0, 0, 0, 0, 0, 0}},
    };
    for (const auto& row : rows) {
        for (int i = 0; i < 6; ++i) {
            EXPECT_EQ(EncodeDepth(AllWords[i], row.depth), row.stored[i]) << row.depth << " in form " << i;
            EXPECT_EQ(StoredDepth(AllWords[i], WindowZ(AllWords[i], row.depth)), row.stored[i]) << row.depth;
        }
    }
}

// Pixel commands read depths as floats and draw them again as fragments.
TEST(DepthWordsTest, ComeBackFromFloats) {
    for (const DepthWords words :
         {DepthWords::Integer16, DepthWords::Float7_19, DepthWords::Float7_17Stencil, DepthWords::Float5_19Stencil}) {
        // The float forms have too many words to try them all, so a large odd step samples them.
        // The bound of the loop keeps stored from passing the word for depth 1.
        const uint32_t farthest = EncodeDepth(words, 1), step = words == DepthWords::Integer16 ? 1 : 9973;
        for (uint32_t stored = EncodeDepth(words, 0x1p-12); stored <= farthest - step; stored += step) {
            const auto depth = float(DecodeDepth(words, stored));
            ASSERT_EQ(EncodeDepth(words, depth), stored) << int(words);
            ASSERT_EQ(StoredDepth(words, WindowZ(words, depth)), stored) << int(words);
        }
    }
}

}  // namespace
