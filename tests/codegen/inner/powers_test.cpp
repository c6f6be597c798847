// The powers that generated code computes for highlights, spot lights and fog.
#include <array>
#include <cmath>

#include "block_runner.h"

namespace {

constexpr float NotANumber = std::numeric_limits<float>::quiet_NaN();

using Numbers = std::array<float, 4>;

// Loading turns four records into lanes, so the four numbers of x share one register and the
// exponent fills the next. The result is stored over the first component and read back from there.
Numbers Compute(void (*emit)(Assembler&), const Numbers& x, float exponent = 0) {
    BlockRunner runner([=](Assembler& code, TnlConstantPool&) {
        EmitLoadVectors(code, &Vertex::object);  // the exponent is the second component
        emit(code);
        EmitStoreVectors(code, &Vertex::object);
    });
    std::vector<Vertex> records(4);
    for (size_t i = 0; i < 4; ++i) {
        records[i].object[0] = x[i];
        records[i].object[1] = exponent;
    }
    runner.Run(records);
    return {records[0].object[0], records[1].object[0], records[2].object[0], records[3].object[0]};
}

TEST(Powers, HaveEndsOfTheirRange) {
    // Zeros, NaN and numbers below the normal range all count as the smallest normal number, 2 to
    // the power of -126.
    EXPECT_EQ(Compute(EmitLog2, {0, -0.0f, NotANumber, 1e-40f}), (Numbers{-126, -126, -126, -126}));
    // The sign is ignored: -1 gives the same as 1.
    EXPECT_EQ(Compute(EmitLog2, {1, -1, 8, 0.25f}), (Numbers{0, 0, 3, -2}));
    const float most = std::ldexp(1.0f, 127);
    // The result is cut off at both ends, and NaN goes to the upper one.
    EXPECT_EQ(Compute(EmitExp2, {-126.6f, -1e30f, NotANumber, 1e30f}), (Numbers{0, 0, most, most}));
    EXPECT_EQ(Compute(EmitExp2, {0, 3, -2, 127}), (Numbers{1, 8, 0.25f, most}));
    EXPECT_GT(Compute(EmitExp2, {-126.5f})[0], 0);
    EXPECT_EQ(Compute(EmitPow, {0, 0.3f, 1, 100}, 0), (Numbers{1, 1, 1, 1}));
    // This agrees with the logarithm above: -126 times 2 is -252, for which the power of two is 0.
    EXPECT_EQ(Compute(EmitPow, {0, -0.0f, 1, NotANumber}, 2), (Numbers{0, 0, 1, 0}));
}

TEST(Powers, AreCloseEnoughForColors) {
    for (float exponent : {1.0f, 1.5f, 10.0f, 128.0f}) {
        for (int i = 0; i <= 256; i += 4) {
            // The last step has i = 256, so its fourth lane is 259 / 259 and the range includes 1.
            const Numbers x = {float(i) / 259, float(i + 1) / 259, float(i + 2) / 259, float(i + 3) / 259};
            const Numbers result = Compute(EmitPow, x, exponent);
            for (size_t lane = 0; lane < 4; ++lane) {
                // An eighth of a step between two 8-bit color values, which is about 0.0039.
                ASSERT_NEAR(result[lane], std::pow(x[lane], exponent), 0.0005) << x[lane] << " ^ " << exponent;
            }
        }
    }
}

}  // namespace
