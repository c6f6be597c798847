// Pixel rectangles between the application's memory and the window's buffers.
#include <GL/glext.h>

#include <cmath>
#include <cstring>
#include <numeric>
#include <vector>

#include "support/test_window.h"

namespace {

using Bytes = std::vector<uint8_t>;

// googletest builds this fixture anew for each test, so each starts with a window of its own. The
// window is a member and is therefore complete before the constructor's body asks for an extension
// function and sets the raster position.
struct PixelRectangles : testing::Test {
    TestWindow window{{.client = {0, 0, 64, 64}}};

    PixelRectangles() { MoveTo(0, 0); }
    // glWindowPos takes window coordinates, so neither the matrices nor the viewport move the
    // position, and it stays valid outside the window. Like glRasterPos it also captures the
    // current colour, so glColor has to come before it.
    static void MoveTo(int x, int y) { ExtensionProc<PFNGLWINDOWPOS2IARBPROC>("glWindowPos2iARB")(x, y); }
    // Returns the rectangle tightly packed, lowest row first. The buffer starts with four bytes
    // for each pixel, the most that the formats told apart below need, and is cut to size
    // afterwards. Only the pack alignment is set, and it stays at 1 after the call; a row length
    // or skip that a test has set still applies here.
    static Bytes Read(int x, int y, int width, int height, GLenum format = GL_RGB) {
        Bytes pixels(size_t(width * height) * 4, 0xCD);
        glPixelStorei(GL_PACK_ALIGNMENT, 1);
        glReadPixels(x, y, width, height, format, GL_UNSIGNED_BYTE, pixels.data());
        // Formats other than GL_RGB, GL_RGBA and GL_BGRA count as one byte a pixel, so a further
        // format with more components needs a case here.
        const size_t size = format == GL_RGB ? 3 : format == GL_RGBA || format == GL_BGRA ? 4 : 1;
        pixels.resize(size_t(width * height) * size);
        return pixels;
    }
    static void Clear() { glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT); }
};

// An image inside a larger one goes into the window and comes back inside another, and touches nothing else.
TEST_F(PixelRectangles, KeepToTheirPlaceInMemory) {
    // A row has 7 pixels of 4 bytes, which the alignment of 8 set below pads from 28 to 32 bytes;
    // this is room for 7 such rows. The bytes count up from 1, so a pixel taken from the wrong
    // place shows.
    std::vector<uint8_t> source(7 * 4 * 8);
    std::iota(source.begin(), source.end(), uint8_t(1));
    glPixelStorei(GL_UNPACK_ROW_LENGTH, 7);
    glPixelStorei(GL_UNPACK_SKIP_PIXELS, 2);
    glPixelStorei(GL_UNPACK_SKIP_ROWS, 1);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 8);
    glDrawPixels(3, 2, GL_RGBA, GL_UNSIGNED_BYTE, source.data());

    glPixelStorei(GL_PACK_ROW_LENGTH, 5);
    glPixelStorei(GL_PACK_SKIP_PIXELS, 1);
    glPixelStorei(GL_PACK_SKIP_ROWS, 2);
    // Both start as the same filler, and the expected pixels are then laid over one of them. A
    // byte written outside the rectangle therefore breaks the comparison as much as a wrong pixel
    // does.
    Bytes found(5 * 6 * 4, 0xCD), expected = found;
    glReadPixels(0, 0, 3, 2, GL_RGBA, GL_UNSIGNED_BYTE, found.data());
    for (size_t row = 0; row < 2; ++row) {
        // The packed rows are 5 pixels long without padding. For row 0 the target starts at (2 * 5
        // + 1) * 4 = 44 and the source at 32 + 8 = 40; for row 1 they are 64 and 72.
        memcpy(&expected[((row + 2) * 5 + 1) * 4], &source[(row + 1) * 32 + 2 * 4], 3 * 4);
    }
    EXPECT_EQ(found, expected);
}

// Draws one pixel from each combination of format and type, reads it as RGB, and for the packed
// types also reads it back in its own layout.
TEST_F(PixelRectangles, ComeInEveryFormat) {
    const struct {
        GLenum format, type;
        // The pixel as it lies in little-endian memory. Types of single components take it from
        // the lowest byte on: 0x1E140A is the bytes 10, 20, 30. Packed types take the word or its
        // lower part as a number, with the first component in the highest bits, or in the lowest
        // for the _REV types.
        uint32_t word;
        int red, green, blue;
    } cases[] = {
        {GL_RGB, GL_UNSIGNED_BYTE, 0x1E140A, 10, 20, 30},
        {GL_BGR, GL_UNSIGNED_BYTE, 0x1E140A, 30, 20, 10},
        {GL_RGBA, GL_UNSIGNED_BYTE, 0xFF1E140A, 10, 20, 30},
        {GL_BGRA, GL_UNSIGNED_BYTE, 0xFF1E140A, 30, 20, 10},
        {GL_ABGR_EXT, GL_UNSIGNED_BYTE, 0x0A141EFF, 10, 20, 30},
        {GL_RED, GL_UNSIGNED_BYTE, 0x0A, 10, 0, 0},
        {GL_GREEN, GL_UNSIGNED_BYTE, 0x0A, 0, 10, 0},
        {GL_BLUE, GL_UNSIGNED_BYTE, 0x0A, 0, 0, 10},
        {GL_LUMINANCE, GL_UNSIGNED_BYTE, 0x0A, 10, 10, 10},
        {GL_LUMINANCE_ALPHA, GL_UNSIGNED_BYTE, 0xFF0A, 10, 10, 10},
        {GL_LUMINANCE, GL_UNSIGNED_SHORT, 0xFFFF, 255, 255, 255},
        {GL_RED, GL_INT, 0x7FFFFFFF, 255, 0, 0},
        {GL_RED, GL_FLOAT, 0x3F000000, 128, 0, 0},
        {GL_RED, GL_FLOAT, 0x40000000, 255, 0, 0},  // 2
        {GL_RGB, GL_UNSIGNED_BYTE_3_3_2, 0xE0, 255, 0, 0},
        {GL_RGBA, GL_UNSIGNED_SHORT_4_4_4_4, 0xF0FF, 255, 0, 255},
        {GL_BGRA, GL_UNSIGNED_SHORT_5_5_5_1, 0xF801, 0, 0, 255},
        {GL_RGBA, GL_UNSIGNED_INT_8_8_8_8, 0x0A141EFF, 10, 20, 30},
        {GL_RGBA, GL_UNSIGNED_INT_10_10_10_2, 0xFFC00003, 255, 0, 0},
        {GL_RGB, GL_UNSIGNED_BYTE_2_3_3_REV, 0x07, 255, 0, 0},
        {GL_RGB, GL_UNSIGNED_SHORT_5_6_5, 0xF81F, 255, 0, 255},
        {GL_BGR, GL_UNSIGNED_SHORT_5_6_5_REV, 0x001F, 0, 0, 255},
        {GL_RGBA, GL_UNSIGNED_SHORT_4_4_4_4_REV, 0xFF0F, 255, 0, 255},
        {GL_BGRA, GL_UNSIGNED_SHORT_1_5_5_5_REV, 0xFC00, 255, 0, 0},
        {GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, 0xFF0A141E, 10, 20, 30},
        {GL_BGRA, GL_UNSIGNED_INT_8_8_8_8, 0x1E140AFF, 10, 20, 30},
        {GL_RGBA, GL_UNSIGNED_INT_2_10_10_10_REV, 0xC00003FF, 255, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.format << " " << c.type << " " << c.word);
        Clear();
        glDrawPixels(1, 1, c.format, c.type, &c.word);
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
        const Bytes drawn = Read(0, 0, 1, 1);
        // One step of tolerance, as some inputs fall between two values: the float 0x3F000000 is
        // 0.5, which makes 127.5 of 255.
        EXPECT_NEAR(drawn[0], c.red, 1);
        EXPECT_NEAR(drawn[1], c.green, 1);
        EXPECT_NEAR(drawn[2], c.blue, 1);
        // The packed types have larger enum values than the types of single components, so this
        // comparison picks them out. Their words can be compared exactly because the alpha bits in
        // them are all set, as they are when read back.
        if (c.type >= GL_UNSIGNED_BYTE_3_3_2) {
            // Must be zero beforehand: the packed types of one or two bytes fill only the lower
            // part, and the whole word is compared.
            uint32_t word = 0;
            glReadPixels(0, 0, 1, 1, c.format, c.type, &word);
            EXPECT_EQ(word, c.word);
        }
    }
    const uint8_t colors[] = {10, 20, 30, 100, 100, 100};
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glDrawPixels(2, 1, GL_RGB, GL_UNSIGNED_BYTE, colors);
    // Luminance is read as the sum of red, green and blue, not their average: 10 + 20 + 30 = 60,
    // and 3 * 100 = 300 is clamped to 255.
    EXPECT_EQ(Read(0, 0, 2, 1, GL_LUMINANCE), (Bytes{60, 255}));
    EXPECT_EQ(Read(1, 0, 1, 1, GL_BGRA), (Bytes{100, 100, 100, 255}));
}

// The roads that copy and the steps that convert agree.
TEST_F(PixelRectangles, SwapAndTransfer) {
    // With its bytes swapped the red value is 0xFF00, and 65280 / 65535 * 255 rounds to 254.
    // Without the swap it would be about 1.
    const uint16_t swapped[] = {0x00FF, 0, 0};
    glPixelStorei(GL_UNPACK_SWAP_BYTES, GL_TRUE);
    glDrawPixels(1, 1, GL_RGB, GL_UNSIGNED_SHORT, swapped);
    EXPECT_EQ(Read(0, 0, 1, 1), (Bytes{254, 0, 0}));  // 0xFF00
    glPixelStorei(GL_UNPACK_SWAP_BYTES, GL_FALSE);

    const uint8_t color[] = {191, 200, 50};
    // Transfer modes work on drawing and on reading alike, so each result below has been through
    // them twice.
    const auto draw = [&] {
        glDrawPixels(1, 1, GL_RGB, GL_UNSIGNED_BYTE, color);
        return Read(0, 0, 1, 1);
    };
    EXPECT_EQ(draw(), (Bytes{191, 200, 50}));
    // 191 * 2 is clamped to 255 when drawn, and again when read.
    glPixelTransferf(GL_RED_SCALE, 2);
    EXPECT_EQ(draw()[0], 255);
    glPixelTransferf(GL_RED_SCALE, 1);
    // A map is looked up at the nearest entry, without interpolation: 191 / 255 is 0.75, which
    // rounds to entry 1 of the two. The maps for green and blue still have their initial single
    // entry of 0, so both vanish once GL_MAP_COLOR is on.
    const float upwards[] = {0, 1}, downwards[] = {1, 0};
    glPixelMapfv(GL_PIXEL_MAP_R_TO_R, 2, upwards);
    glPixelTransferi(GL_MAP_COLOR, GL_TRUE);
    EXPECT_EQ(draw(), (Bytes{255, 0, 0}));
    // Red 191 now finds entry 1 and is stored as 0; reading looks up entry 0 and gets 1, hence 255
    // again.
    glPixelMapfv(GL_PIXEL_MAP_R_TO_R, 2, downwards);  // alone, between two draws
    EXPECT_EQ(draw(), (Bytes{255, 0, 0}));            // reading maps the 0 back
    glPixelTransferi(GL_MAP_COLOR, GL_FALSE);
    // With the map off again this scale alone acts: green 200 * 2 is clamped to 255, and red and
    // blue keep their values.
    glPixelTransferf(GL_POST_COLOR_MATRIX_GREEN_SCALE, 2);
    EXPECT_EQ(draw(), (Bytes{191, 255, 50}));
    glPixelTransferf(GL_POST_COLOR_MATRIX_GREEN_SCALE, 1);
    EXPECT_EQ(draw(), (Bytes{191, 200, 50}));
}

// Large images are converted in other ways than small ones.
TEST_F(PixelRectangles, AreTheSameWholeAndInParts) {
    constexpr int size = 64, part = 4;
    const struct {
        GLenum format, type;
    } cases[] = {{GL_RGB, GL_UNSIGNED_SHORT_5_6_5},
                 {GL_BGRA, GL_UNSIGNED_SHORT_1_5_5_5_REV},
                 {GL_RGBA, GL_UNSIGNED_SHORT_4_4_4_4},
                 {GL_BGRA, GL_UNSIGNED_INT_8_8_8_8},
                 {GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV},
                 {GL_RGB, GL_UNSIGNED_BYTE_3_3_2},
                 {GL_LUMINANCE_ALPHA, GL_UNSIGNED_BYTE},
                 {GL_ABGR_EXT, GL_UNSIGNED_BYTE},
                 {GL_RGB, GL_UNSIGNED_BYTE},
                 {GL_RED, GL_UNSIGNED_BYTE},
                 {GL_RGBA, GL_UNSIGNED_INT_2_10_10_10_REV}};
    // Four bytes a pixel are enough for the widest case; narrower formats use just the front of
    // the image. The multiplier is odd, so no two words are alike, and the products wrap around in
    // 32 bits as intended.
    std::vector<uint32_t> image(size * size);
    for (size_t i = 0; i < image.size(); ++i) {
        image[i] = uint32_t(i) * 2654435761u;
    }
    // Loaded once, but without effect until GL_MAP_COLOR is switched on for the odd passes. It
    // turns green around: 0 becomes 1, the middle 0.3 and full green 0.
    const float map[] = {1, 0.3f, 0};
    glPixelMapfv(GL_PIXEL_MAP_G_TO_G, 3, map);
    // With the row length fixed at the full width, a tile's rows are found in the large image.
    // Each case has 64, 128, 192 or 256 bytes in a row, so the default alignment of 4 adds no
    // padding.
    glPixelStorei(GL_UNPACK_ROW_LENGTH, size), glPixelStorei(GL_PACK_ROW_LENGTH, size);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGB5, size, size, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
    // Each case runs twice, an even i with plain pixels and an odd one with the transfer modes on.
    for (int i = 0; i < 2 * int(std::size(cases)); ++i) {
        const auto [format, type] = cases[i / 2];
        SCOPED_TRACE(testing::Message() << std::hex << format << " " << type << (i % 2 ? " transferred" : ""));
        // Draws the image, has it become texels, and reads both back.
        const auto move = [&](int step) {
            std::vector<uint32_t> read(size * size), texels(size * size);
            glPixelTransferi(GL_MAP_COLOR, i % 2), glPixelTransferf(GL_RED_SCALE, i % 2 ? 0.6f : 1);
            for (int y = 0; y < size; y += step) {
                for (int x = 0; x < size; x += step) {
                    // The skips match the raster position and the texture offset, so each source
                    // pixel reaches the same place whatever the step is, and the tiles read back
                    // join up in one image.
                    glPixelStorei(GL_UNPACK_SKIP_PIXELS, x), glPixelStorei(GL_UNPACK_SKIP_ROWS, y);
                    glPixelStorei(GL_PACK_SKIP_PIXELS, x), glPixelStorei(GL_PACK_SKIP_ROWS, y);
                    MoveTo(x, y);
                    glDrawPixels(step, step, format, type, image.data());
                    glTexSubImage2D(GL_TEXTURE_2D, 0, x, y, step, step, format, type, image.data());
                    glReadPixels(x, y, step, step, format, type, read.data());
                }
            }
            // The last tile leaves both skips at 60, and glGetTexImage obeys them as well. A whole
            // image written from there would end at byte 23988 of a vector that has 16384.
            glPixelStorei(GL_PACK_SKIP_PIXELS, 0), glPixelStorei(GL_PACK_SKIP_ROWS, 0);
            // Three bytes a texel fill 12288 of the 16384 bytes; the rest stays zero in both
            // results and doesn't disturb the comparison.
            glGetTexImage(GL_TEXTURE_2D, 0, GL_RGB, GL_UNSIGNED_BYTE, texels.data());
            read.insert(read.end(), texels.begin(), texels.end());
            return read;
        };
        EXPECT_TRUE(move(size) == move(part));
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    }
}

// A zoom scales the image away from the raster position, and a negative one turns it to the other
// side. At x = 4 with a zoom of -2 the first pixel covers columns 2 and 3 and the second 0 and 1,
// so the row 1, 2 appears as 2, 2, 1, 1. A zoom of 0 leaves nothing.
TEST_F(PixelRectangles, ZoomAndMirror) {
    const uint8_t pixels[] = {1, 2, 3, 4};  // two rows of two
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    const struct {
        int x, y;
        float zoomX, zoomY;
        Bytes result;  // the 4 x 4 pixels around (2, 2), the lowest row first
    } cases[] = {
        {2, 2, 1, 1, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 2, 0, 0, 3, 4}},
        {0, 0, 2, 2, {1, 1, 2, 2, 1, 1, 2, 2, 3, 3, 4, 4, 3, 3, 4, 4}},
        {2, 0, -1, 1, {2, 1, 0, 0, 4, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
        {0, 2, 1, -1, {3, 4, 0, 0, 1, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
        {4, 0, -2, 1, {2, 2, 1, 1, 4, 4, 3, 3, 0, 0, 0, 0, 0, 0, 0, 0}},
        {0, 0, 0, 1, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.zoomX << " x " << c.zoomY);
        // The cases cover different pixels, so what the last one drew has to go first.
        Clear();
        MoveTo(c.x, c.y);
        glPixelZoom(c.zoomX, c.zoomY);
        glDrawPixels(2, 2, GL_RED, GL_UNSIGNED_BYTE, pixels);
        Bytes found = Read(0, 0, 4, 4, GL_RED);
        EXPECT_EQ(found, c.result);
    }
    // Every second pixel and row is left.
    std::vector<uint8_t> many(16);
    std::iota(many.begin(), many.end(), uint8_t(1));
    Clear();
    MoveTo(0, 0);
    glPixelZoom(0.5f, 0.5f);
    glDrawPixels(4, 4, GL_RED, GL_UNSIGNED_BYTE, many.data());
    const Bytes small = Read(0, 0, 3, 3, GL_RED);
    // A 4 x 4 image at half size covers 2 x 2 of the 3 x 3 pixels read, which leaves 5 black.
    // Which pixel of each pair stays is left open; only the distances are checked, 2 between
    // columns and 2 rows of 4 = 8 between rows.
    EXPECT_EQ(std::count(small.begin(), small.end(), 0), 5);
    EXPECT_EQ(small[1] - small[0], 2);
    EXPECT_EQ(small[3] - small[0], 8);
}

// Each pixel of the window shows that of the image which has its centre; on an edge that is the one above or to the
// right.
TEST_F(PixelRectangles, LieWhereTheirCentresDo) {
    constexpr int size = 8;
    Bytes image(size * size);
    std::iota(image.begin(), image.end(), uint8_t(1));
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    const auto moveTo = ExtensionProc<PFNGLWINDOWPOS2FARBPROC>("glWindowPos2fARB");
    // Finds which column or row of the image holds the centre of a window pixel, or size if none
    // does. Element i spans place + i * zoom to place + (i + 1) * zoom, with the lower end
    // included and the upper not. With place 20.5 and zoom 1, pixel 20 has its centre on the edge
    // and shows element 0; with zoom -1 that goes to pixel 19, and pixel 20 shows nothing.
    const auto indexAt = [](int pixel, float place, float zoom) {
        int index = 0;
        const auto edge = [&](int i) { return place + float(i) * zoom; };
        const auto holds = [&](int i) {
            return pixel + 0.5f >= std::min(edge(i), edge(i + 1)) && pixel + 0.5f < std::max(edge(i), edge(i + 1));
        };
        while (index < size && !holds(index)) ++index;
        return index;
    };
    // All of these are multiples of 1/8, which floats hold exactly, so a centre that falls on an
    // edge does so without rounding error. The last two places let the image cross a border of the
    // window.
    const float places[] = {20, 20.25f, 20.5f, 20.75f, -0.5f, 62.5f},
                zooms[] = {1, -1, 2, 0.5f, 1.25f, -2.75f, -0.375f};
    for (const float place : places) {
        for (const float zoom : zooms) {
            const float other = 50 - place;
            Clear();
            // The opposite sign for y has each pass test one mirrored and one upright direction.
            glPixelZoom(zoom, -zoom);
            GLfloat stored = 0;
            glGetFloatv(GL_ZOOM_X, &stored);
            EXPECT_EQ(stored, zoom);
            moveTo(place, other);
            glDrawPixels(size, size, GL_RED, GL_UNSIGNED_BYTE, image.data());
            const Bytes found = Read(0, 0, 64, 64, GL_RED);
            for (int i = 0; i < 64 * 64; ++i) {
                const int column = indexAt(i % 64, place, zoom), row = indexAt(i / 64, other, -zoom);
                // The image holds 1 to 64, so 0 can only be the cleared background.
                const int expected = column < size && row < size ? image[size_t(row * size + column)] : 0;
                // Stops at the first wrong pixel; going on could report thousands for a single
                // mistake.
                ASSERT_EQ(found[size_t(i)], expected) << place << " x " << zoom << ": " << i % 64 << ", " << i / 64;
            }
        }
    }
}

TEST_F(PixelRectangles, DepthsAndStencilValues) {
    // Depth pixels go through the depth test and are stored only while it is enabled, so it is on
    // and lets everything pass.
    glDepthFunc(GL_ALWAYS);
    glEnable(GL_DEPTH_TEST);
    glClearDepth(0.5);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);  // nothing has used the stencil buffer yet
    const GLuint depths[] = {0xFFFFFFFF, 0x80000000, 0x40000000};
    glDrawPixels(3, 1, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT, depths);
    float found[4];
    glReadPixels(0, 0, 4, 1, GL_DEPTH_COMPONENT, GL_FLOAT, found);
    // The fourth pixel lies beside the image and keeps the cleared 0.5.
    const float expected[] = {1, 0.5f, 0.25f, 0.5f};
    for (int i = 0; i < 4; ++i) {
        EXPECT_NEAR(found[i], expected[i], 1 / 65536.0) << i;
    }
    // The triangle at 0.3 passes against 1 and 0.5 but not against 0.25. The depth image also laid
    // down the white raster colour, so the third pixel still has green while the red triangle
    // covers the others.
    glDepthFunc(GL_LESS);
    glColor3f(1, 0, 0);
    glBegin(GL_TRIANGLES);  // at a depth of 0.3
    glVertex3f(-1, -1, -0.4f), glVertex3f(0, -1, -0.4f), glVertex3f(-1, 0, -0.4f);
    glEnd();
    EXPECT_EQ(Read(0, 0, 4, 1, GL_GREEN), (Bytes{0, 0, 255, 0}));  // which is white where the triangle lies behind

    const uint8_t value = 0x5A;
    MoveTo(5, 0);
    glColor3f(0, 1, 0);
    glDrawPixels(1, 1, GL_STENCIL_INDEX, GL_UNSIGNED_BYTE, &value);
    // At a depth of (-0.8 + 1) / 2 = 0.1 it lies in front of everything stored and covers the
    // whole window, so each pixel read must turn green, the one with the new stencil value
    // included.
    glBegin(GL_TRIANGLES);  // finds the depths in the form that they have now
    glVertex3f(-1, -1, -0.8f), glVertex3f(3, -1, -0.8f), glVertex3f(-1, 3, -0.8f);
    glEnd();
    EXPECT_EQ(Read(4, 0, 3, 1, GL_GREEN), (Bytes{255, 255, 255}));
    // Only the low four bits may change now: 0x5A keeps its 5 and takes the F, which gives 0x5F.
    glStencilMask(0x0F);
    const uint8_t other = 0xFF;
    glDrawPixels(1, 1, GL_STENCIL_INDEX, GL_UNSIGNED_BYTE, &other);
    uint8_t stored = 0;
    glReadPixels(5, 0, 1, 1, GL_STENCIL_INDEX, GL_UNSIGNED_BYTE, &stored);
    EXPECT_EQ(stored, 0x5F);
    // Writing stencil values must leave the depth beside them alone; it is still that of the last
    // triangle.
    glReadPixels(5, 0, 1, 1, GL_DEPTH_COMPONENT, GL_FLOAT, found);
    EXPECT_NEAR(found[0], 0.1f, 1 / 65536.0);
}

// Source and target overlap in each move, so a copy that runs in the wrong direction would read
// pixels it has already overwritten. The moves go up, down, right, left and along two diagonals,
// and the result must be as if the whole source had been read first.
TEST_F(PixelRectangles, CopyOntoThemselves) {
    Bytes image(8 * 8);
    std::iota(image.begin(), image.end(), uint8_t(1));
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    const int moves[][2] = {{0, 1}, {0, -1}, {1, 0}, {-1, 0}, {2, 3}, {-3, -2}};
    for (const auto& move : moves) {
        Clear();
        MoveTo(10, 10);
        glDrawPixels(8, 8, GL_RED, GL_UNSIGNED_BYTE, image.data());
        MoveTo(10 + move[0], 10 + move[1]);
        glCopyPixels(10, 10, 8, 8, GL_COLOR);
        EXPECT_EQ(Read(10 + move[0], 10 + move[1], 8, 8, GL_RED), image) << move[0] << ", " << move[1];
    }
}

// Primitives end there, images at the scissor box alone.
TEST_F(PixelRectangles, ReachBeyondTheViewport) {
    const Bytes image(64 * 64 * 4, 0xFF);
    const GLenum buffers[] = {GL_BACK, GL_FRONT};
    for (const GLenum buffer : buffers) {
        glDrawBuffer(buffer), glReadBuffer(buffer);
        // Counts the pixels that aren't black and clears them for the next step. glClear obeys the
        // scissor box too, which is enough in the last step since nothing was drawn outside it.
        const auto drawn = [](GLenum format) {
            const Bytes pixels = Read(0, 0, 64, 64, format);
            Clear();
            return 64 * 64 - std::count(pixels.begin(), pixels.end(), 0);
        };
        Clear();
        glViewport(20, 30, 10, 10);
        glDrawPixels(64, 64, GL_RGBA, GL_UNSIGNED_BYTE, image.data());
        EXPECT_EQ(drawn(GL_RED), 64 * 64);
        glDrawPixels(8, 4, GL_RGBA, GL_UNSIGNED_BYTE, image.data());
        MoveTo(50, 50);
        glCopyPixels(0, 0, 8, 4, GL_COLOR);
        // The image at the origin and its copy at (50, 50), 32 pixels each; both lie outside the
        // viewport.
        EXPECT_EQ(drawn(GL_RED), 2 * 8 * 4);
        MoveTo(0, 0);
        // The rectangle is larger than the clip volume, so the viewport of 10 x 10 bounds it.
        glRectf(-2, -2, 2, 2);
        EXPECT_EQ(drawn(GL_RED), 10 * 10);
        glEnable(GL_SCISSOR_TEST);
        glScissor(3, 5, 20, 7);
        glDrawPixels(64, 64, GL_RGBA, GL_UNSIGNED_BYTE, image.data());
        EXPECT_EQ(drawn(GL_RED), 20 * 7);
        // Has to be off again before the next buffer is cleared as a whole.
        glDisable(GL_SCISSOR_TEST);
    }
}

TEST_F(PixelRectangles, AreCutAtTheWindow) {
    glClearColor(1, 0, 0, 1);
    Clear();
    Bytes guarded(16, 0xCD);
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    // Only the upper right quarter of this rectangle lies in the window. The bytes for the rest
    // are expected to keep their filler.
    glReadPixels(-2, -2, 4, 4, GL_RED, GL_UNSIGNED_BYTE, guarded.data());
    EXPECT_EQ(guarded, (Bytes{0xCD, 0xCD, 0xCD, 0xCD, 0xCD, 0xCD, 0xCD, 0xCD,  //
                              0xCD, 0xCD, 255, 255, 0xCD, 0xCD, 255, 255}));
    guarded.assign(16, 0xCD);
    // Columns 60 to 63 are all that the window has of this row. The right edge, 60 + 0x7FFFFFFF,
    // doesn't fit in an int, so the width must be cut before it is added or used for a size.
    glReadPixels(60, 0, 0x7FFFFFFF, 1, GL_RED, GL_UNSIGNED_BYTE, guarded.data());
    EXPECT_EQ(std::count(guarded.begin(), guarded.end(), 255), 4);

    // Black on a red window: a pixel that gets drawn lowers the count of 255 at the end.
    const uint8_t pixel[4] = {};
    const auto moveFar = ExtensionProc<PFNGLWINDOWPOS2FARBPROC>("glWindowPos2fARB");
    for (const float place : {-1e10f, 1e10f, float(NAN), float(INFINITY), -5.0f, 64.0f}) {
        moveFar(place, 0);
        glDrawPixels(1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
        moveFar(0, place);
        glDrawPixels(1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
        glCopyPixels(0, 0, 3, 3, GL_COLOR);
    }
    // glRasterPos, unlike glWindowPos, clips: x = -1.1 lies outside the clip volume and makes the
    // position invalid. It would be at about -3.2 in the window, and the zoom of 10 would bring
    // the pixel into view if it were drawn all the same.
    glRasterPos2f(-1.1f, 0);  // which is no position, unlike those above
    glPixelZoom(10, 10);
    glDrawPixels(1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
    glCopyPixels(0, 0, 3, 3, GL_COLOR);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    const Bytes all = Read(0, 0, 64, 64, GL_RED);
    EXPECT_EQ(std::count(all.begin(), all.end(), 255), 64 * 64);
}

TEST_F(PixelRectangles, RefuseWrongArguments) {
    uint8_t pixels[64] = {};
    // The same format and type can fail differently by direction: GL_RGB with GL_BITMAP is an
    // invalid enum for drawing and an invalid operation for reading.
    const struct {
        bool draw;
        int width;
        GLenum format, type, error;
    } cases[] = {
        {true, -1, GL_RGB, GL_UNSIGNED_BYTE, GL_INVALID_VALUE},
        {false, -1, GL_RGB, GL_UNSIGNED_BYTE, GL_INVALID_VALUE},
        {true, 1, GL_RGB, GL_BITMAP, GL_INVALID_ENUM},
        {false, 1, GL_RGB, GL_BITMAP, GL_INVALID_OPERATION},
        {false, 1, GL_COLOR_INDEX, GL_UNSIGNED_BYTE, GL_INVALID_OPERATION},
        {true, 1, GL_RGBA, GL_UNSIGNED_BYTE_3_3_2, GL_INVALID_OPERATION},
        {true, 1, GL_RGBA, GL_UNSIGNED_SHORT_5_6_5, GL_INVALID_OPERATION},
        {false, 1, GL_RGB, GL_UNSIGNED_INT_8_8_8_8_REV, GL_INVALID_OPERATION},
        {false, 1, GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT_5_6_5_REV, GL_INVALID_OPERATION},
        {true, 1, GL_INTENSITY, GL_UNSIGNED_BYTE, GL_INVALID_ENUM},
        {true, 1, GL_RGB, GL_DOUBLE, GL_INVALID_ENUM},
    };
    for (const auto& c : cases) {
        if (c.draw) {
            glDrawPixels(c.width, 1, c.format, c.type, pixels);
        } else {
            glReadPixels(0, 0, c.width, 1, c.format, c.type, pixels);
        }
        // glGetError also resets the error, so each case starts without that of the one before.
        EXPECT_EQ(glGetError(), c.error) << std::hex << c.format << " " << c.type;
    }
    glBegin(GL_POINTS);
    glDrawPixels(1, 1, GL_RGB, GL_UNSIGNED_BYTE, pixels);
    // glGetError isn't allowed between glBegin and glEnd, so the error is asked for after this.
    glEnd();
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION));
    const float map[4] = {};
    // In 32 bits 0x40000001 * 4 bytes wraps round to 4, so the count itself must be refused before
    // any size is computed from it.
    glPixelMapfv(GL_PIXEL_MAP_R_TO_R, 0x40000001, map);
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_VALUE));
    // Maps that are looked up by an index need a power of two as their size; those looked up by a
    // colour component take 3 as well.
    glPixelMapfv(GL_PIXEL_MAP_I_TO_R, 3, map);
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_VALUE));
    glPixelStorei(GL_UNPACK_ALIGNMENT, 3);
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_VALUE));
    glDrawPixels(1, 1, GL_RGB, GL_UNSIGNED_BYTE, nullptr);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
}

// Text, as programs write it: each letter moves on to the next one's place.
TEST_F(PixelRectangles, BitmapsComeOneAfterTheOther) {
    // The lowest row comes first and the highest bit lies on the left. The rows have 1, 2, 7, 2
    // and 1 bits set, 13 in all.
    const uint8_t arrow[] = {0x08, 0x0C, 0xFE, 0x0C, 0x08};
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    Clear();
    glColor3f(0, 1, 0);
    MoveTo(4, 4);
    glColor3f(1, 1, 1);  // too late: the position keeps its colour
    for (int i = 0; i < 3; ++i) {
        // The origin of (0, 1) puts the lowest row one pixel below the raster position, at y = 3
        // for the first arrow. Afterwards the position moves by (10, 2).
        glBitmap(8, 5, 0, 1, 10, 2, arrow);
    }
    const Bytes pixels = Read(0, 0, 64, 64);
    int count = 0;
    for (int i = 0; i < 64 * 64; ++i) {
        const bool drawn = pixels[size_t(i) * 3 + 1] == 255;
        count += drawn;
        // Red in a drawn pixel would mean that the current white was used instead of the captured
        // green.
        EXPECT_FALSE(drawn && pixels[size_t(i) * 3]);
    }
    EXPECT_EQ(count, 3 * 13);
    for (int i = 0; i < 3; ++i) {
        // The shaft, 0xFE, is the third row and so starts at (4, 5) in the first arrow; the row
        // below it, 0x0C, has its leftmost bit clear. Each further arrow is offset by the move.
        EXPECT_EQ(Read(4 + 10 * i, 5 + 2 * i, 1, 1), (Bytes{0, 255, 0})) << i;
        EXPECT_EQ(Read(4 + 10 * i, 4 + 2 * i, 1, 1), (Bytes{0, 0, 0})) << i;
    }
    GLfloat position[4];
    glGetFloatv(GL_CURRENT_RASTER_POSITION, position);
    EXPECT_FLOAT_EQ(position[0], 34);
    EXPECT_FLOAT_EQ(position[1], 10);
}

TEST_F(PixelRectangles, BitmapsWithoutBitsMoveTheRasterPosition) {
    MoveTo(4, 4);
    // An empty bitmap draws nothing but still moves the position, from (4, 4) by (3, 5). Its null
    // pointer is allowed.
    glBitmap(0, 0, 0, 0, 3, 5, nullptr);
    GLfloat position[4];
    glGetFloatv(GL_CURRENT_RASTER_POSITION, position);
    EXPECT_FLOAT_EQ(position[0], 7);
    EXPECT_FLOAT_EQ(position[1], 9);
}

// In feedback each call leaves its token and the raster position.
TEST_F(PixelRectangles, AreTokensInFeedback) {
    const uint8_t pixel[4] = {0xFF};
    GLfloat tokens[9] = {};
    // GL_2D stores a token, x and y for each call, so three calls fill the 9 values exactly. The
    // buffer must be given before feedback mode is entered.
    glFeedbackBuffer(9, GL_2D, tokens);
    glRenderMode(GL_FEEDBACK);
    glDrawPixels(1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
    glCopyPixels(0, 0, 1, 1, GL_COLOR);
    glBitmap(8, 1, 0, 0, 0, 0, pixel);
    EXPECT_EQ(glRenderMode(GL_RENDER), 9);
    EXPECT_EQ(tokens[0], GL_DRAW_PIXEL_TOKEN);
    EXPECT_EQ(tokens[3], GL_COPY_PIXEL_TOKEN);
    EXPECT_EQ(tokens[6], GL_BITMAP_TOKEN);
}

// Bytes are read straight from the buffer, floats by steps.
TEST(ShortPixels, AreTheSameInBytesAndFloats) {
    // The screen's format is chosen before the window is created on it, which is why this test
    // doesn't use the fixture.
    Sim::SetScreen(1600, 1200, Sim::ScreenFormat::Rgb565);
    const TestWindow window({.client = {0, 0, 64, 64}});
    glDisable(GL_DITHER);
    Bytes image(64 * 64 * 3);
    for (size_t i = 0; i < image.size(); ++i) {
        image[i] = uint8_t(i * 31);
    }
    ExtensionProc<PFNGLWINDOWPOS2IARBPROC>("glWindowPos2iARB")(0, 0);
    glDrawPixels(64, 64, GL_RGB, GL_UNSIGNED_BYTE, image.data());
    for (const GLenum format : {GL_RGB, GL_BGR, GL_RGBA, GL_BGRA}) {
        // Room for four components; the formats with three leave the last quarter zero in both
        // vectors, where it compares equal.
        Bytes bytes(64 * 64 * 4);
        std::vector<float> floats(bytes.size());
        glReadPixels(0, 0, 64, 64, format, GL_UNSIGNED_BYTE, bytes.data());
        glReadPixels(0, 0, 64, 64, format, GL_FLOAT, floats.data());
        for (size_t i = 0; i < bytes.size(); ++i) {
            // Both ways must round alike: the float times 255 gives the very byte, without
            // tolerance.
            ASSERT_EQ(bytes[i], std::lround(floats[i] * 255)) << std::hex << format << " " << i;
        }
    }
}

// Returns the number of the first double-buffered pixel format with exactly this many depth bits.
// Formats count from 1, and DescribePixelFormat returns 0 past the last, so without a match the
// result is one more than the last valid number. The window here only supplies a device context.
int FormatWithDepth(BYTE bits) {
    const TestWindow window({.context = false});
    const HDC dc = GetDC(window.window);
    PIXELFORMATDESCRIPTOR format = {};
    int number = 1;
    while (DescribePixelFormat(dc, number, sizeof format, &format) &&
           (format.cDepthBits != bits || !(format.dwFlags & PFD_DOUBLEBUFFER))) {
        ++number;
    }
    return number;
}

// Depths of all kinds, read and drawn back, are the same to the last bit.
TEST(DepthImages, ComeBackAsTheyWere) {
    const struct {
        BYTE bits;
        GLenum type;
    } cases[] = {{16, GL_FLOAT}, {16, GL_UNSIGNED_SHORT}, {24, GL_FLOAT}, {32, GL_FLOAT}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << int(c.bits) << " bits, type " << c.type);
        const TestWindow window({.client = {0, 0, 64, 64}, .pixelFormat = FormatWithDepth(c.bits)});
        const auto read = [](GLenum type) {
            // Words of 32 bits hold each of the types; shorts fill just the first half, and the
            // rest stays zero.
            std::vector<uint32_t> image(64 * 64);
            glReadPixels(0, 0, 64, 64, GL_DEPTH_COMPONENT, type, image.data());
            return image;
        };
        glEnable(GL_DEPTH_TEST);
        glDepthFunc(GL_ALWAYS);
        glBegin(GL_QUADS);
        // The corners differ in z, so depths from the nearest to the farthest are spread over the
        // window.
        glVertex3f(-1, -1, -1), glVertex3f(1, -1, 0.2f), glVertex3f(1, 1, 1), glVertex3f(-1, 1, -0.9f);
        glEnd();
        // The second reading, always as integers, is the reference: it is compared with the buffer
        // after the image has been drawn back.
        const std::vector<uint32_t> image = read(c.type), stored = read(GL_UNSIGNED_INT);
        // Without this the comparison would pass even if nothing were drawn. The depth test stays
        // on with GL_ALWAYS, so that the image is stored.
        glClear(GL_DEPTH_BUFFER_BIT);
        glRasterPos2f(-1, -1);
        glDrawPixels(64, 64, GL_DEPTH_COMPONENT, c.type, image.data());
        EXPECT_EQ(read(GL_UNSIGNED_INT), stored);
    }
}

// Text and images on a panel of the same depth.
TEST(PixelDepths, AreThoseOfPrimitives) {
    for (const BYTE bits : {16, 24, 32}) {
        const TestWindow window({.client = {0, 0, 64, 64}, .pixelFormat = FormatWithDepth(bits)});
        glEnable(GL_DEPTH_TEST);
        glDrawBuffer(GL_FRONT_AND_BACK);  // which leaves bitmaps to the processor
        const uint8_t white[4] = {255, 255, 255, 255};
        // At 1 the panel fails GL_LESS against the cleared depth and isn't drawn, but the buffer
        // then holds the same depth 1 and the white pixels must still appear.
        for (const float z : {-0.9f, -0.5f, 0.0f, 0.3f, 0.77f, 1.0f}) {
            glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
            glDepthFunc(GL_LESS);
            glColor3f(0, 0, 1);
            glBegin(GL_QUADS);
            glVertex3f(-1, -1, z), glVertex3f(1, -1, z), glVertex3f(1, 1, z), glVertex3f(-1, 1, z);
            glEnd();
            glDepthFunc(GL_EQUAL);
            // Before glRasterPos, which captures the colour for the bitmap.
            glColor3f(1, 1, 1);
            glRasterPos3f(-1, -1, z);
            // The first bit of the array is set, which makes one white pixel. The move of 1 then
            // puts the image beside it, at (1, 0).
            glBitmap(1, 1, 0, 0, 1, 0, white);
            glDrawPixels(1, 1, GL_RGBA, GL_UNSIGNED_BYTE, white);
            EXPECT_EQ(ReadPixel(0, 0), 0xFFFFFFFF) << "a bitmap at " << z << " in " << int(bits) << " bits";
            EXPECT_EQ(ReadPixel(1, 0), 0xFFFFFFFF) << "an image at " << z << " in " << int(bits) << " bits";
        }
    }
}

// Rows of images go through the tests and the store together, bitmaps in the front buffer pixel by pixel.
TEST(PixelStages, TreatImagesAsBitmaps) {
    // The states build on each other: each entry changes only what its name says and keeps the
    // rest, so their order matters. Calling one twice changes nothing more, which the test needs
    // because it draws twice for each. For fog, glWindowPos gives a distance of 0, which lies
    // halfway between the start of -1 and the default end of 1.
    const struct {
        const char* name;
        void (*set)();
    } states[] = {
        {"stencil",
         [] {
             // Passes where the upper four bits stored are above 6: 0x75 passes and, if the depth
             // test does too, becomes 0x60, while 0x65 fails and is inverted to 0x9A.
             glEnable(GL_STENCIL_TEST), glStencilFunc(GL_LESS, 0x60, 0xF0);
             glStencilOp(GL_INVERT, GL_DECR, GL_REPLACE);
         }},
        {"stencil and depth", [] { glEnable(GL_DEPTH_TEST); }},
        {"and alpha", [] { glEnable(GL_ALPHA_TEST), glAlphaFunc(GL_GREATER, 0.3f); }},
        {"and blending", [] { glEnable(GL_BLEND), glBlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA); }},
        {"and fog", [] { glEnable(GL_FOG), glFogi(GL_FOG_MODE, GL_LINEAR), glFogf(GL_FOG_START, -1); }},
        {"in both buffers", [] { glDrawBuffer(GL_FRONT_AND_BACK); }},
        {"without stencil", [] { glDisable(GL_STENCIL_TEST); }},
        {"never", [] { glDepthFunc(GL_NEVER); }},
        {"masked", [] { glDisable(GL_DEPTH_TEST), glColorMask(1, 0, 1, 1); }},
    };
    constexpr int width = 100, height = 3;  // more than go at once
    const TestWindow window({.client = {0, 0, width, height}});
    const auto moveTo = ExtensionProc<PFNGLWINDOWPOS3FARBPROC>("glWindowPos3fARB");
    glDrawBuffer(GL_FRONT);
    std::vector<uint32_t> images[4];  // colours, depths, stencil values, and what is drawn over them
    for (uint32_t i = 0; i < 4 * width * height; ++i) {
        // The words are dealt out in turn, so each of the four images gets 300 different ones.
        images[i % 4].push_back((i + 1) * 2654435761u);
    }
    // Fills colour, depth and stencil with the same contents, applies the state and draws the last
    // image over them, as one rectangle or as a bitmap for each pixel. Returns what all the
    // buffers then hold.
    const auto draw = [&](void (*set)(), bool byBitmaps) {
        // The states gathered so far must not affect the filling, so they are put aside and come
        // back with glPopAttrib. That also restores the old raster position, which is why it is
        // set again after it.
        glPushAttrib(GL_ALL_ATTRIB_BITS);
        glDisable(GL_STENCIL_TEST), glDisable(GL_ALPHA_TEST), glDisable(GL_BLEND), glDisable(GL_FOG);
        glDrawBuffer(GL_FRONT_AND_BACK), glColorMask(1, 1, 1, 1);
        moveTo(0, 0, 0);
        glEnable(GL_DEPTH_TEST), glDepthFunc(GL_ALWAYS);
        // Comes before the colours, because drawing depths also lays down the raster colour. The
        // depth test is then switched off, so that the colours neither meet it nor change the
        // depths.
        glDrawPixels(width, height, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT, images[1].data());
        glDisable(GL_DEPTH_TEST);
        glDrawPixels(width, height, GL_RGBA, GL_UNSIGNED_BYTE, images[0].data());
        glDrawPixels(width, height, GL_STENCIL_INDEX, GL_UNSIGNED_INT, images[2].data());
        glPopAttrib();
        set();
        moveTo(0, 0, 0.5f);
        if (!byBitmaps) {
            glDrawPixels(width, height, GL_RGBA, GL_UNSIGNED_BYTE, images[3].data());
        }
        for (int i = 0; byBitmaps && i < width * height; ++i) {
            const GLubyte bit = 0x80;
            // The same four bytes as the pixel of the image, taken as red, green, blue and alpha.
            // The colour must be set before moveTo, which captures it.
            glColor4ubv(reinterpret_cast<const GLubyte*>(&images[3][size_t(i)]));
            moveTo(float(i % width), float(i / width), 0.5f);
            glBitmap(1, 1, 0, 0, 0, 0, &bit);
        }
        std::vector<uint32_t> found(4 * width * height);
        // Front colours, back colours, depths and stencil values, each in its own 300 words of the
        // result. Even where only the front is drawn to, the back must agree.
        const std::pair<GLenum, GLenum> ends[] = {
            {GL_BGRA, GL_FRONT}, {GL_BGRA, GL_BACK}, {GL_DEPTH_COMPONENT, GL_BACK}, {GL_STENCIL_INDEX, GL_BACK}};
        for (size_t i = 0; i < 4; ++i) {
            glReadBuffer(ends[i].second);
            glReadPixels(0, 0, width, height, ends[i].first, i < 2 ? GL_UNSIGNED_BYTE : GL_UNSIGNED_INT,
                         &found[i * width * height]);
        }
        return found;
    };
    for (const auto& state : states) {
        EXPECT_TRUE(draw(state.set, false) == draw(state.set, true)) << state.name;
    }
}

TEST(DepthImages, FollowTheTransferModes) {
    for (const BYTE bits : {16, 24, 32}) {
        const TestWindow window({.client = {0, 0, 64, 64}, .pixelFormat = FormatWithDepth(bits)});
        glClear(GL_DEPTH_BUFFER_BIT);
        glPixelTransferf(GL_DEPTH_SCALE, 0.5f);
        GLushort half = 0;
        glReadPixels(0, 0, 1, 1, GL_DEPTH_COMPONENT, GL_UNSIGNED_SHORT, &half);
        GLuint exactly = 0;
        glReadPixels(0, 0, 1, 1, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT, &exactly);
        // The cleared depth 1 becomes 0.5. As a short that is 32767.5, which rounds up to 0x8000;
        // as a 32-bit integer it must stay just below 0x80000000, so its upper half is 0x7FFF.
        EXPECT_EQ(half, 0x8000) << int(bits);
        EXPECT_EQ(exactly >> 16, 0x7FFFu) << int(bits);
    }
}

// The conformance suite compares its bitmaps bit by bit; the driver knows it by its window.
TEST(ConformanceSuite, SeesTheSameBitmapsWithBlending) {
    Sim::SetScreen(640, 480, Sim::ScreenFormat::Rgb565);
    const TestWindow window({.client = {0, 0, 64, 64}, .title = "Conform Test", .className = "ctkLibWClass"});
    // Rows of two bytes. Behind the three skipped bits, 0x15 0x50 gives 1010101010; the scissor
    // box cuts the first two, which leaves pixels 2, 4, 6 and 8. The other two rows give ten set
    // bits, of which eight remain.
    const uint8_t bits[] = {0xFF, 0xF8, 0x15, 0x50, 0x1F, 0xF8};  // three columns are left out
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glPixelStorei(GL_UNPACK_SKIP_PIXELS, 3);
    glPixelStorei(GL_UNPACK_ROW_LENGTH, 16);
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    glPixelStorei(GL_PACK_SKIP_PIXELS, 0);
    glScissor(6, 0, 58, 64);  // the first two columns lie outside
    const auto draw = [&] {
        // glClear obeys the scissor box, and the columns outside it must be black as well.
        glDisable(GL_SCISSOR_TEST);
        glClear(GL_COLOR_BUFFER_BIT);
        glEnable(GL_SCISSOR_TEST);
        ExtensionProc<PFNGLWINDOWPOS2IARBPROC>("glWindowPos2iARB")(4, 4);
        glBitmap(10, 3, 0, 0, 0, 0, bits);
        Bytes found(12 * 3);
        glReadPixels(4, 4, 12, 3, GL_RED, GL_UNSIGNED_BYTE, found.data());
        return found;
    };
    const Bytes plain = draw();
    EXPECT_EQ(plain, (Bytes{0, 0, 255, 255, 255, 255, 255, 255, 255, 255, 0, 0,  //
                            0, 0, 255, 0,   255, 0,   255, 0,   255, 0,   0, 0,  //
                            0, 0, 255, 255, 255, 255, 255, 255, 255, 255, 0, 0}));
    // The blend function is still the default, GL_ONE and GL_ZERO, which replaces the target, so
    // blending mustn't change a pixel.
    glEnable(GL_BLEND);
    EXPECT_EQ(draw(), plain);
}

// Between two colours of a screen with few of them, dithering takes each for half of the pixels; lists draw the same.
TEST(PixelsOf16Bits, AreDithered) {
    Sim::SetScreen(640, 480, Sim::ScreenFormat::Rgb565);
    const TestWindow window({.client = {0, 0, 64, 64}});
    const std::vector<uint8_t> image(8 * 8 * 3, 128);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    // Pixels are unpacked when the list is compiled, so the alignment has to be set before.
    // Dithering isn't part of the list and follows the state at the time of the call.
    glNewList(1, GL_COMPILE);
    glDrawPixels(8, 8, GL_RGB, GL_UNSIGNED_BYTE, image.data());
    glEndList();
    const auto draw = [&](bool dither, bool byList) {
        dither ? glEnable(GL_DITHER) : glDisable(GL_DITHER);
        ExtensionProc<PFNGLWINDOWPOS2IARBPROC>("glWindowPos2iARB")(0, 0);
        byList ? glCallList(1) : glDrawPixels(8, 8, GL_RGB, GL_UNSIGNED_BYTE, image.data());
        Bytes found(8 * 8);
        glPixelStorei(GL_PACK_ALIGNMENT, 1);
        glReadPixels(0, 0, 8, 8, GL_RED, GL_UNSIGNED_BYTE, found.data());
        return found;
    };
    const Bytes dithered = draw(true, false), plain = draw(false, false);
    // 128 / 255 * 31 is 15.56, so without dithering it rounds to 16, which reads back as 16 * 255
    // / 31 = 132; 15 would read as 123.
    EXPECT_EQ(plain, Bytes(8 * 8, 132));  // 16 of 31
    // The first pixels of the four 4 x 4 blocks in rows of 8: 36 is row 4, column 4. Each block by
    // itself must be half dark, so the pattern has to be even and not just right on average.
    for (size_t block : {0, 4, 32, 36}) {
        int darker = 0;
        for (size_t i = 0; i < 16; ++i) {
            darker += dithered[block + i / 4 * 8 + i % 4] == 123;  // 15 of 31
        }
        EXPECT_EQ(darker, 8) << block;
    }
    EXPECT_EQ(draw(true, true), dithered);
    EXPECT_EQ(draw(false, true), plain);
}

}  // namespace
