// What reaches the chip of arrays that it can take as they are.
#include <algorithm>
#include <cstring>

#include "support/chips.h"

namespace {

using Words = std::vector<uint32_t>;

uint32_t Bits(float value) {
    uint32_t bits;
    memcpy(&bits, &value, sizeof bits);
    return bits;
}

// The words of the only packet whose length is `words` dwords; empty when there is none.
Words FindPacket(uint32_t words) {
    const Words stream = Sim::Stream(), header = {0xB68A0000, 0x62100000 | words};
    const auto at = std::search(stream.begin(), stream.end(), header.begin(), header.end());
    return at == stream.end() ? Words() : Words(at + 2, at + 2 + int(words));
}

// Sends what is due and takes the stream from here on.
void StartStream() {
    glFinish();
    Sim::ClearStream();
}

constexpr Chip Newer = TransformingChips[2], Buffer = TransformingChips[1];

TEST(ArrayWords, LockedElementsAreWrittenOnceAndDrawnByIndex) {
    UseChip(Buffer);
    const TestWindow window;
    const float places[6][3] = {{}, {}, {-1, -1, 0}, {1, -1, 0}, {1, 1, 0}, {-1, 1, 0}};
    const GLubyte indices[7] = {2, 3, 4, 2, 4, 5, 2};
    glVertexPointer(3, GL_FLOAT, 0, places);
    glEnableClientState(GL_VERTEX_ARRAY);
    ExtensionProc<void(APIENTRY*)(GLint, GLsizei)>("glLockArraysEXT")(1, 1000);  // more than there are
    StartStream();
    glDrawElements(GL_TRIANGLES, 7, GL_UNSIGNED_BYTE, indices);
    glFlush();
    EXPECT_EQ(Sim::Register(0x8AE0) & 0xFFFFF, 6u);
    EXPECT_EQ(FindPacket(3), (Words{0x00010000, 0x00000002, 0x00030002}));
    EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), 256 * 256);
}

// More than a part of the buffer, and more indices than the queue takes at once.
TEST(ArrayWords, LargeLockedMeshesGoInParts) {
    for (GLsizei locked : {1000, 5000, 70000}) {
        UseChip(Buffer);
        Sim::SetDriverValue("VtxBufBlkShift", 16);
        {
            const TestWindow window;
            std::vector<float> places(size_t(locked) * 3);
            std::vector<GLuint> indices;
            const float corners[3][3] = {{-1, -1, 0}, {3, -1, 0}, {-1, 3, 0}};
            memcpy(&places[places.size() - 9], corners, sizeof corners);
            for (GLuint i = 0; i < 100000 / 3; ++i) {
                indices.insert(indices.end(), {i % 300, i % 300 + 1, i % 300 + 2});
            }
            const auto last = GLuint(locked);
            indices.insert(indices.end(), {last - 3, last - 2, last - 1});
            glVertexPointer(3, GL_FLOAT, 0, places.data());
            glEnableClientState(GL_VERTEX_ARRAY);
            ExtensionProc<void(APIENTRY*)(GLint, GLsizei)>("glLockArraysEXT")(0, locked);
            glDrawElements(GL_TRIANGLES, GLsizei(indices.size()), GL_UNSIGNED_INT, indices.data());
            EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), 256 * 256) << locked;
        }
        Sim::UnloadDriver();
    }
}

TEST(ArrayWords, IncompleteTrianglesDontShiftTheNextOnes) {
    UseChip(Newer);
    const TestWindow window;
    float places[8][3];
    for (int i = 0; i < 8; ++i) {
        std::fill_n(places[i], 3, float(i) / 8);
    }
    glVertexPointer(3, GL_FLOAT, 0, places);
    glEnableClientState(GL_VERTEX_ARRAY);
    glDrawArrays(GL_POINTS, 0, 1);
    StartStream();
    glDrawArrays(GL_TRIANGLES, 0, 4);
    glDrawArrays(GL_TRIANGLES, 4, 3);
    glFlush();
    Words expected;
    for (int i : {0, 1, 2, 4, 5, 6}) {
        expected.insert(expected.end(), {Bits(places[i][0]), Bits(places[i][1]), Bits(places[i][2]), 0xFFFFFFFF});
    }
    EXPECT_EQ(FindPacket(24), expected);
}

TEST(ArrayWords, AttributesComeFromTheirArrayOrFromTheCurrentState) {
    UseChip(Newer);
    const TestWindow window;
    struct {
        float texCoord[2];
        GLubyte color[4];
        float place[3];
    } const element = {{0.25f, 0.5f}, {10, 20, 30, 40}, {0.125f, 0.75f, 0}};
    const float normal[3] = {0, 1, 0};
    const Words place = {Bits(0.125f), Bits(0.75f), 0};
    auto drawn = [&](uint32_t words) {
        StartStream();
        glDrawArrays(GL_POINTS, 0, 1);
        glFlush();
        return FindPacket(words);
    };
    auto after = [&](Words more) {
        more.insert(more.begin(), place.begin(), place.end());
        return more;
    };
    glInterleavedArrays(GL_T2F_C4UB_V3F, 0, &element);
    EXPECT_EQ(drawn(4), after({0x280A141E}));
    glDisableClientState(GL_COLOR_ARRAY);
    glColor4ub(1, 2, 3, 4);
    EXPECT_EQ(drawn(4), after({0x04010203}));

    glEnable(GL_LIGHTING);
    glNormalPointer(GL_FLOAT, 0, normal);
    glEnableClientState(GL_NORMAL_ARRAY);
    EXPECT_EQ(drawn(6), after({0, Bits(1), 0}));
    glNormal3f(0, 0, 1);
    glDisableClientState(GL_NORMAL_ARRAY);
    EXPECT_EQ(drawn(6), after({0, 0, Bits(1)}));
    glDisableClientState(GL_VERTEX_ARRAY);
    EXPECT_EQ(drawn(6), Words());
}

}  // namespace
