// What reaches the chip of arrays that it can take as they are.
#include <GL/glext.h>

#include <algorithm>
#include <cstring>
#include <functional>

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
    // The length is part of the second header word, 0x62100003 for 3 dwords, so the caller has to
    // know it beforehand. A packet of another length counts as missing, and the two header words
    // are left out of the result.
    const Words stream = Sim::Stream(), header = {0xB68A0000, 0x62100000 | words};
    const auto at = std::search(stream.begin(), stream.end(), header.begin(), header.end());
    return at == stream.end() ? Words() : Words(at + 2, at + 2 + int(words));
}

// Sends what is due and takes the stream from here on.
void StartStream() {
    // Without finishing first, commands still queued from earlier calls would land in the stream
    // after it was cleared.
    glFinish();
    Sim::ClearStream();
}

// The tests on Buffer look at indices or at how little is sent, those on Newer at vertices that
// stand in the packet itself.
constexpr Chip Newer = TransformingChips[2], Buffer = TransformingChips[1];

TEST(ArrayWords, LockedElementsAreWrittenOnceAndDrawnByIndex) {
    UseChip(Buffer);
    const TestWindow window;
    const float places[6][3] = {{}, {}, {-1, -1, 0}, {1, -1, 0}, {1, 1, 0}, {-1, 1, 0}};
    const GLubyte indices[7] = {2, 3, 4, 2, 4, 5, 2};
    glVertexPointer(3, GL_FLOAT, 0, places);
    glEnableClientState(GL_VERTEX_ARRAY);
    // The array has 6 elements, so only those that the indices name may be read, not the whole
    // locked range.
    ExtensionProc<void(APIENTRY*)(GLint, GLsizei)>("glLockArraysEXT")(1, 1000);  // more than there are
    StartStream();
    glDrawElements(GL_TRIANGLES, 7, GL_UNSIGNED_BYTE, indices);
    glFlush();
    // The seventh index starts a triangle that never gets complete and is dropped, which leaves 6.
    EXPECT_EQ(Sim::Register(0x8AE0) & 0xFFFFF, 6u);
    // Two indices of 16 bits share a dword, the first in the low half. They count from the
    // smallest element used, which is 2: elements 2, 3, 4, 2, 4, 5 become 0, 1, 2, 0, 2, 3.
    EXPECT_EQ(FindPacket(3), (Words{0x00010000, 0x00000002, 0x00030002}));
    EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), 256 * 256);
}

TEST(ArrayWords, EveryModeSharesLockedElements) {
    UseChip(Buffer);
    const TestWindow window;
    const float places[6][3] = {};
    glVertexPointer(3, GL_FLOAT, 0, places);
    glEnableClientState(GL_VERTEX_ARRAY);
    ExtensionProc<void(APIENTRY*)(GLint, GLsizei)>("glLockArraysEXT")(1, 5);
    // Each mode is taken apart into separate lines or triangles, again counted from element 2. In
    // a strip every second triangle swaps its first two corners to keep its direction: elements 2,
    // 3, 5, 4 give 0, 1, 3 and then 3, 1, 2. Quads end both triangles with their fourth corner,
    // and polygons end each with their first, the corners that give the flat colour in GL. What is
    // left over at the end is dropped.
    const struct {
        GLenum mode;
        std::vector<GLubyte> elements;
        std::vector<GLushort> indices;
    } rows[] = {
        {GL_LINES, {2, 3, 3, 4, 4}, {0, 1, 1, 2}},
        {GL_LINE_STRIP, {2, 3, 4, 2}, {0, 1, 1, 2, 2, 0}},
        {GL_TRIANGLE_STRIP, {2, 3, 5, 4, 2, 3}, {0, 1, 3, 3, 1, 2, 3, 2, 0, 0, 2, 1}},
        {GL_TRIANGLE_FAN, {2, 3, 4, 5, 3, 2}, {0, 1, 2, 0, 2, 3, 0, 3, 1, 0, 1, 0}},
        {GL_QUADS, {2, 3, 4, 5, 5, 4, 3, 2, 2}, {0, 1, 3, 1, 2, 3, 3, 2, 0, 2, 1, 0}},
        {GL_QUAD_STRIP, {2, 3, 5, 4, 2, 3, 2}, {3, 0, 2, 0, 1, 2, 0, 3, 1, 3, 2, 1}},
        {GL_POLYGON, {2, 3, 4, 5, 3, 2}, {1, 2, 0, 2, 3, 0, 3, 1, 0, 1, 0, 0}},
    };
    for (const auto& row : rows) {
        StartStream();
        glDrawElements(row.mode, GLsizei(row.elements.size()), GL_UNSIGNED_BYTE, row.elements.data());
        glFlush();
        // Two indices fill a dword, so each row needs an even number of them.
        Words expected(row.indices.size() / 2);
        memcpy(expected.data(), row.indices.data(), row.indices.size() * 2);
        EXPECT_EQ(FindPacket(uint32_t(expected.size())), expected) << row.mode;
    }
}

TEST(ArrayWords, WholeTrianglesNeedNoIndices) {
    UseChip(Buffer);
    const TestWindow window;
    std::vector<float> places(3000 * 3);
    glVertexPointer(3, GL_FLOAT, 0, places.data());
    glEnableClientState(GL_VERTEX_ARRAY);
    // Drawn once before the stream is measured, so that what only a first draw has to send isn't
    // counted.
    glDrawArrays(GL_TRIANGLES, 0, 3000);
    glNewList(1, GL_COMPILE);
    glDrawArrays(GL_TRIANGLES, 0, 3000);
    glEndList();
    const std::function<void()> draws[] = {[] { glDrawArrays(GL_TRIANGLES, 0, 3000); }, [] { glCallList(1); }};
    for (const auto& draw : draws) {
        StartStream();
        draw();
        glFlush();
        // Indices for 3000 vertices would take 1500 dwords, and the places alone 9000. Fewer than
        // 500 means that neither is in the stream, whether drawn directly or from the list.
        EXPECT_LT(Sim::Stream().size(), 500u);
    }
}

// More than a part of the buffer, and more indices than the queue takes at once.
TEST(ArrayWords, LargeLockedMeshesGoInParts) {
    // The largest count goes beyond the 65536 elements that a 16-bit index can tell apart.
    for (GLsizei locked : {1000, 5000, 70000}) {
        UseChip(Buffer);
        Sim::SetDriverValue("VtxBufBlkShift", 16);
        {
            const TestWindow window;
            std::vector<float> places(size_t(locked) * 3);
            std::vector<GLuint> indices;
            const float corners[3][3] = {{-1, -1, 0}, {3, -1, 0}, {-1, 3, 0}};
            // Only the last three vertices span a triangle, and it covers the window. The others
            // lie in one point, so a full picture proves that the end of the array and the end of
            // the indices were both reached.
            memcpy(&places[places.size() - 9], corners, sizeof corners);
            // These are 33333 triangles without area, on elements 0 to 301. With the three indices
            // added below, 100002 are drawn.
            for (GLuint i = 0; i < 100000 / 3; ++i) {
                indices.insert(indices.end(), {i % 300, i % 300 + 1, i % 300 + 2});
            }
            const auto last = GLuint(locked);
            indices.insert(indices.end(), {last - 3, last - 2, last - 1});
            glVertexPointer(3, GL_FLOAT, 0, places.data());
            glEnableClientState(GL_VERTEX_ARRAY);
            ExtensionProc<void(APIENTRY*)(GLint, GLsizei)>("glLockArraysEXT")(0, locked);
            for (GLenum mode : {GL_TRIANGLES, GL_TRIANGLE_STRIP}) {
                glClear(GL_COLOR_BUFFER_BIT);
                glDrawElements(mode, GLsizei(indices.size()), GL_UNSIGNED_INT, indices.data());
                EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), 256 * 256) << locked;
            }
        }
        // The inner block has closed the window by now. The next round starts over with the driver
        // unloaded.
        Sim::UnloadDriver();
    }
}

TEST(ArrayWords, IncompleteTrianglesDontShiftTheNextOnes) {
    UseChip(Newer);
    const TestWindow window;
    float places[8][3];
    for (int i = 0; i < 8; ++i) {
        // Eighths are exact in binary, and each vertex gets its own value, so a shifted vertex
        // shows in the comparison.
        std::fill_n(places[i], 3, float(i) / 8);
    }
    glVertexPointer(3, GL_FLOAT, 0, places);
    glEnableClientState(GL_VERTEX_ARRAY);
    glDrawArrays(GL_POINTS, 0, 1);
    StartStream();
    // Vertex 3 begins a second triangle that stays incomplete. If it were sent, the next draw
    // would be put together as 3, 4, 5 instead of 4, 5, 6.
    glDrawArrays(GL_TRIANGLES, 0, 4);
    glDrawArrays(GL_TRIANGLES, 4, 3);
    glFlush();
    Words expected;
    for (int i : {0, 1, 2, 4, 5, 6}) {
        // The fourth dword is the current colour, white by default. Six vertices of 4 dwords make
        // the 24 of one packet, which both draws share.
        expected.insert(expected.end(), {Bits(places[i][0]), Bits(places[i][1]), Bits(places[i][2]), 0xFFFFFFFF});
    }
    EXPECT_EQ(FindPacket(24), expected);
}

TEST(ArrayWords, AttributesComeFromTheirArrayOrFromTheCurrentState) {
    UseChip(Newer);
    const TestWindow window;
    // The members follow each other as GL_T2F_C4UB_V3F wants them: 8, 4 and 12 bytes without gaps,
    // so a stride of 0 fits.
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
    // The place leads each vertex in the packet although it comes last in memory.
    auto after = [&](Words more) {
        more.insert(more.begin(), place.begin(), place.end());
        return more;
    };
    glInterleavedArrays(GL_T2F_C4UB_V3F, 0, &element);
    // The colour goes with alpha on top, then red, green and blue: 10, 20, 30, 40 become
    // 0x280A141E. No texture is on, so the coordinates are left out and 4 dwords suffice.
    EXPECT_EQ(drawn(4), after({0x280A141E}));
    glDisableClientState(GL_COLOR_ARRAY);
    glColor4ub(1, 2, 3, 4);
    EXPECT_EQ(drawn(4), after({0x04010203}));

    glEnable(GL_LIGHTING);
    glNormalPointer(GL_FLOAT, 0, normal);
    glEnableClientState(GL_NORMAL_ARRAY);
    // With lighting the normal takes the place of the colour, which doesn't matter while
    // GL_COLOR_MATERIAL is off: 3 + 3 dwords.
    EXPECT_EQ(drawn(6), after({0, Bits(1), 0}));
    glNormal3f(0, 0, 1);
    glDisableClientState(GL_NORMAL_ARRAY);
    EXPECT_EQ(drawn(6), after({0, 0, Bits(1)}));
    // Without a vertex array there is nothing to draw, so no packet is found.
    glDisableClientState(GL_VERTEX_ARRAY);
    EXPECT_EQ(drawn(6), Words());
}

TEST(ArrayWords, OtherTypesAreConvertedOnTheirWay) {
    UseChip(Newer);
    const TestWindow window;
    const GLshort places[3][2] = {{}, {3, 4}, {}};
    const GLubyte bytes[4] = {10, 20, 30, 40};
    // GL maps a signed byte c to (2c + 1) / 255, so 0 becomes 1 / 255 and gives 01, while -128
    // becomes -1 and is clamped to 00. The row takes three components, so alpha is FF and the
    // fourth byte isn't used.
    const GLbyte signedBytes[4] = {127, 0, -128, 127};
    // 32768 is just over half of 65535 and rounds to 0x80.
    const GLushort shorts[4] = {65535, 32768, 0, 0};
    // Values outside 0 to 1 are clamped: -1 gives 00 and 2 gives FF. The half, 127.5 of 255,
    // rounds up to 0x80.
    const double doubles[4] = {1, 0.5, -1, 2};
    const struct {
        GLint size;
        GLenum type;
        const void* color;
        uint32_t word;
    } rows[] = {{3, GL_UNSIGNED_BYTE, bytes, 0xFF0A141E},
                {4, GL_UNSIGNED_BYTE, bytes, 0x280A141E},
                {3, GL_BYTE, signedBytes, 0xFFFF0100},
                {4, GL_UNSIGNED_SHORT, shorts, 0x00FF8000},
                {4, GL_DOUBLE, doubles, 0xFFFF8000}};
    glVertexPointer(2, GL_SHORT, 0, places);
    glEnableClientState(GL_VERTEX_ARRAY);
    glEnableClientState(GL_COLOR_ARRAY);
    for (const auto& row : rows) {
        glColorPointer(row.size, row.type, 0, row.color);
        const GLubyte element = 0;
        StartStream();
        glDrawElements(GL_POINTS, 1, GL_UNSIGNED_BYTE, &element);
        glFlush();
        EXPECT_EQ(FindPacket(4), (Words{0, 0, 0, row.word})) << row.type;
    }
    glDisableClientState(GL_COLOR_ARRAY);
    StartStream();
    // Element 1 is the pair 3, 4. The shorts arrive as floats and the missing z as 0.
    glDrawArrays(GL_POINTS, 1, 1);
    glFlush();
    EXPECT_EQ(FindPacket(4), (Words{Bits(3), Bits(4), 0, 0xFFFFFFFF}));
}

// The numbers of the elements that a draw sends, one after the other.
std::vector<int> ElementsSent(GLenum mode, GLsizei count, uint32_t vertices) {
    // The array must hold each element's number as its x, and a vertex must be 4 dwords long. The
    // caller says how many vertices to expect; with any other number the result is empty.
    StartStream();
    glDrawArrays(mode, 0, count);
    glFlush();
    std::vector<int> elements;
    const Words words = FindPacket(vertices * 4);
    for (size_t i = 0; i < words.size(); i += 4) {
        float x;
        memcpy(&x, &words[i], sizeof x);
        elements.push_back(int(x));
    }
    return elements;
}

TEST(ArrayWords, PrimitivesThatShareVerticesGoOneByOne) {
    UseChip(Newer);
    const TestWindow window;
    float places[100][3] = {};
    for (int i = 0; i < 100; ++i) {
        places[i][0] = float(i);
    }
    glVertexPointer(3, GL_FLOAT, 0, places);
    glEnableClientState(GL_VERTEX_ARRAY);
    glDrawArrays(GL_POINTS, 0, 1);
    EXPECT_EQ(ElementsSent(GL_TRIANGLE_STRIP, 5, 9), (std::vector<int>{0, 1, 2, 2, 1, 3, 2, 3, 4}));
    std::vector<int> strip, fan, loop;
    // Odd triangles swap their first two corners: i = 1 gives 2, 1, 3. The 98 triangles of 100
    // vertices make 294 elements.
    for (int i = 0; i < 98; ++i) {
        strip.insert(strip.end(), {i + i % 2, i + 1 - i % 2, i + 2});
        fan.insert(fan.end(), {0, i + 1, i + 2});
    }
    for (int i = 0; i < 100; ++i) {
        // The remainder closes the loop: the last line goes from 99 back to 0.
        loop.insert(loop.end(), {i, (i + 1) % 100});
    }
    EXPECT_EQ(ElementsSent(GL_TRIANGLE_STRIP, 100, 294), strip);
    EXPECT_EQ(ElementsSent(GL_TRIANGLE_FAN, 100, 294), fan);
    EXPECT_EQ(ElementsSent(GL_LINE_LOOP, 100, 200), loop);
    // A single vertex must not become a line from itself to itself.
    EXPECT_EQ(ElementsSent(GL_LINE_LOOP, 1, 2), std::vector<int>());

    const std::vector<int> expected = ElementsSent(GL_TRIANGLES, 12, 12);
    // Elements 3 to 52 are locked but the draw takes 0 to 11, so it starts outside the range and
    // must send the same as without the lock.
    ExtensionProc<void(APIENTRY*)(GLint, GLsizei)>("glLockArraysEXT")(3, 50);
    EXPECT_EQ(ElementsSent(GL_TRIANGLES, 12, 12), expected);
}

// ---- Texture coordinates -------------------------------------------------------------------------------------------

void UseTexture(GLenum target) {
    const GLuint texel = 0xFFFFFFFF;
    if (target == GL_TEXTURE_3D) {
        // The Windows library exports only the functions of OpenGL 1.1, so this one has to be
        // fetched from the driver.
        ExtensionProc<PFNGLTEXIMAGE3DPROC>("glTexImage3D")(target, 0, GL_RGBA, 1, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE,
                                                           &texel);
    } else {
        glTexImage2D(target, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &texel);
    }
    // The default filter wants mipmaps. With level 0 alone the texture would be incomplete, and GL
    // would draw as if it were off.
    glTexParameteri(target, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glEnable(target);
}

// A texture is switched on between two draws of the same arrays.
TEST(ArrayWords, TexturesGetTheirCoordinates) {
    UseChip(Newer);
    const TestWindow window;
    struct {
        float texCoord[2];
        GLubyte color[4];
        float place[3];
    } const elements[3] = {{{0.25f, 0.5f}, {10, 20, 30, 40}, {0.125f, 0.75f, 0}}, {}, {}};
    glInterleavedArrays(GL_T2F_C4UB_V3F, 0, elements);
    for (GLenum target : {GL_TEXTURE_2D, GL_TEXTURE_3D}) {
        // This draw comes without a texture, so the following ones have to change the layout of
        // the vertex.
        glDrawArrays(GL_LINE_STRIP, 0, 2);
        UseTexture(target);
        Words vertex = {Bits(0.125f), Bits(0.75f), 0, 0x280A141E, Bits(0.25f), Bits(0.5f)};
        // The array gives two coordinates, and the third that a 3D texture needs is filled with 0.
        if (target == GL_TEXTURE_3D) {
            vertex.push_back(0);
        }
        const auto size = uint32_t(vertex.size());
        for (const auto& [mode, count] : {std::pair{GL_LINE_STRIP, 2}, {GL_TRIANGLES, 3}, {GL_TRIANGLE_STRIP, 3}}) {
            StartStream();
            glDrawArrays(GLenum(mode), 0, count);
            glFlush();
            Words packet = FindPacket(size * uint32_t(count));
            // Only the first vertex is compared. A missing packet turns into zeros here and still
            // fails.
            packet.resize(size);
            EXPECT_EQ(packet, vertex) << mode;
            // The size of a vertex in dwords stands from bit 20 up: 6 gives 0x00600000, 7 gives
            // 0x00700000.
            EXPECT_EQ(Sim::Register(0x8AE0), size << 20);
        }
        glDisable(target);
    }
}

TEST(ArrayWords, EveryAttributeAtOnce) {
    UseChip(Newer);
    const TestWindow window;
    // The four arrays read the same rows of doubles, 32 bytes apart. The fourth value is there but
    // none of them takes it.
    const double values[3][4] = {{0.5, 0.25, 0.125, 1}, {0.5, 0.25, 0.125, 1}, {0.5, 0.25, 0.125, 1}};
    glVertexPointer(3, GL_DOUBLE, sizeof values[0], values);
    glNormalPointer(GL_DOUBLE, sizeof values[0], values);
    glColorPointer(3, GL_DOUBLE, sizeof values[0], values);
    glTexCoordPointer(2, GL_DOUBLE, sizeof values[0], values);
    for (GLenum array : {GL_VERTEX_ARRAY, GL_NORMAL_ARRAY, GL_COLOR_ARRAY, GL_TEXTURE_COORD_ARRAY}) {
        glEnableClientState(array);
    }
    UseTexture(GL_TEXTURE_2D);
    glEnable(GL_LIGHTING);
    // This brings the colour back into a lit vertex, beside the normal.
    glEnable(GL_COLOR_MATERIAL);
    StartStream();
    glDrawArrays(GL_TRIANGLES, 0, 3);
    glFlush();
    const uint32_t x = Bits(0.5f), y = Bits(0.25f), z = Bits(0.125f);
    // Place 3, normal 3, colour 1 and coordinates 2 make 9 dwords, times 3 vertices. In the colour
    // 0.5, 0.25 and 0.125 round to 80, 40 and 20.
    Words packet = FindPacket(27);
    packet.resize(9);
    EXPECT_EQ(packet, (Words{x, y, z, x, y, z, 0xFF804020, x, y}));
    EXPECT_EQ(Sim::Register(0x8AE0), 0x00900000u);
    EXPECT_EQ(Sim::Register(0x8AAC), 0x1FFu);
    EXPECT_EQ(Sim::Register(0x8AB0), 0x86543210u);
    EXPECT_EQ(Sim::Register(0x8AB4), 0x9u);
    EXPECT_EQ(Sim::Register(0x8ADC), 1u);
}

}  // namespace
