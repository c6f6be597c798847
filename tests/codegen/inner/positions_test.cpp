// The positions that generated code finds, against plain C++ that adds in the same order: bit for bit.
#include <algorithm>
#include <cfloat>
#include <cstring>
#include <random>

#include "block_runner.h"
#include "geometry/geometry.h"

namespace {

constexpr float Infinity = std::numeric_limits<float>::infinity(), NotANumber = std::numeric_limits<float>::quiet_NaN();
// Both zeros, both infinities, a NaN, a number too small to be normal and one that overflows when
// it is doubled.
constexpr float SpecialNumbers[] = {0, -0.0f, 1, -1, 0.5f, 2, Infinity, -Infinity, NotANumber, 1e-40f, 3e38f};

// Fills the pool with numbers of its own instead of taking them from a context, places records in
// plain C++ by Place, and expects the generated code to give the same bits.
class Positions : public testing::Test {
protected:
    std::minstd_rand random{3};
    BlockRunner runner{EmitPositions};
    TnlConstantPool& pool = runner.pool;

    // Thousandths from -2 to 2: a remainder of 3000 gives 1.
    float Any() { return float(random() % 4001) / 1000 - 2; }
    float Special() { return random() % 3 ? Any() : SpecialNumbers[random() % std::size(SpecialNumbers)]; }
    // Every lane of an entry gets the same number, which is why the plain code may read lane 0
    // alone.
    template <int N, class Number> void Fill(Lanes (&rows)[N], Number number) {
        for (Lanes& lanes : rows) {
            lanes = Splat(number());
        }
    }
    void FillPool(uint32_t planes, bool special) {
        const auto number = [&] { return special ? Special() : Any(); };
        for (int i = 0; i < 4; ++i) {
            Fill(pool.combined[i], number);
            Fill(pool.modelView[i], number);
        }
        Fill(pool.windowScale, number);
        Fill(pool.windowCenter, number);
        for (auto& plane : pool.clipPlanes) {
            Fill(plane, number);
        }
        pool.clipPlanesOn = planes;
    }

    // The order of the additions matters: float sums are not associative, and another order could
    // change the last bit that Compare checks.
    static float Row(const Lanes (&row)[4], const float* point) {
        return row[0].v[0] * point[0] + row[1].v[0] * point[1] + row[2].v[0] * point[2] + row[3].v[0] * point[3];
    }
    uint32_t PlaneOutcodes(const float* object) const {
        float eye[4];
        for (int i = 0; i < 4; ++i) {
            eye[i] = Row(pool.modelView[i], object);
        }
        uint32_t outcodes = 0;
        for (int i = 0; i < MaxClipPlanes; ++i) {
            const auto& plane = pool.clipPlanes[i];
            const float distance =
                plane[0].v[0] * eye[0] + plane[1].v[0] * eye[1] + plane[2].v[0] * eye[2] + plane[3].v[0] * eye[3];
            // The bits of the user planes begin at bit 22: plane 2 sets 0x1000000. A distance that
            // is NaN is not less than 0 and sets nothing.
            outcodes |= pool.clipPlanesOn >> i & 1 && distance < 0 ? 0x400000u << i : 0;
        }
        return outcodes;
    }
    void Place(Vertex* vertex) const {
        float clip[4];
        for (int i = 0; i < 4; ++i) {
            clip[i] = Row(pool.combined[i], vertex->object);
        }
        // An infinite w is cut to the largest finite number, so that an infinite coordinate still
        // lies outside. A NaN stays, since std::min returns its first argument when the comparison
        // fails.
        const float w = std::min(clip[3], FLT_MAX);
        uint32_t outcodes = PlaneOutcodes(vertex->object);
        for (int axis = 0; axis < 3; ++axis) {
            // Two bits for each axis, from bit 16: below -w, then above w. The second test is
            // negated so that a NaN in the coordinate or in w counts as outside.
            outcodes |= uint32_t(clip[axis] < -w) << (16 + 2 * axis) | uint32_t(!(clip[axis] <= w)) << (17 + 2 * axis);
        }
        // A w that is negative, zero, below the smallest normal number or NaN gives 0, which moves
        // finite coordinates to the window's center instead of dividing.
        vertex->inverseW = clip[3] >= FLT_MIN ? 1 / clip[3] : 0;
        for (int axis = 0; axis < 3; ++axis) {
            vertex->window[axis] =
                clip[axis] * vertex->inverseW * pool.windowScale[axis].v[0] + pool.windowCenter[axis].v[0];
        }
        std::copy_n(clip, 4, vertex->clip);
        vertex->flags |= VertexProjected | outcodes;
    }

    // Two NaNs are equal, whatever their bits.
    static bool AreSame(const Vertex& a, const Vertex& b) {
        Vertex x = a, y = b;
        for (Vertex* vertex : {&x, &y}) {
            for (float* numbers : {vertex->clip, vertex->window}) {
                std::replace_if(
                    numbers, numbers + 4, [](float number) { return number != number; }, NotANumber);
            }
        }
        return memcmp(&x, &y, sizeof x) == 0;
    }
    // Random words fill the records first, so that a store into any other field shows. The copies
    // for Place are made before the generated code runs.
    void Compare(int count, bool atEnd) {
        const GuardedRecords records(count, atEnd);
        for (size_t i = 0; i < size_t(count) * sizeof(Vertex) / 4; ++i) {
            reinterpret_cast<uint32_t*>(records.first)[i] = uint32_t(random());
        }
        std::vector<Vertex> expected;
        uint32_t all = 0;
        for (Vertex* vertex = records.first; vertex < records.first + count; ++vertex) {
            std::generate_n(vertex->object, 4, [this] { return Special(); });
            // Outcodes are only ever added to the flags, so the upper half has to start empty; the
            // lower half keeps its random bits.
            vertex->flags &= 0xFFFF;
            expected.push_back(*vertex);
            Place(&expected.back());
            all |= expected.back().flags & 0xFFFF0000;
        }
        pool.allOutcodes = 0;
        runner.Run(records.first, count);
        EXPECT_EQ(pool.allOutcodes, all);
        for (int i = 0; i < count; ++i) {
            ASSERT_TRUE(AreSame(records.first[i], expected[size_t(i)])) << i << " of " << count;
        }
    }
};

TEST_F(Positions, AreThoseOfPlainCode) {
    for (int round = 0; round < 300; ++round) {
        // Every fourth round turns planes on, with the round's quarter as the mask: round 20 gives
        // 5, planes 0 and 2. 300 rounds go through all 64 masks. Every third round puts special
        // numbers into the pool as well.
        FillPool(round % 4 ? 0 : round / 4 & 63, round % 3 == 0);
        for (int count : {1, 2, 3, 4, 5, 6, 7, 8, 9, 108}) {
            // Odd rounds put the records against the page behind them, even rounds against the
            // page in front.
            Compare(count, round & 1);
            ASSERT_FALSE(HasFailure()) << round;
        }
    }
}

}  // namespace
