// What the processor takes from textures, at each place and scale.
#include <algorithm>
#include <cmath>
#include <vector>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

constexpr int Width = 80;

class SoftwareTextures : public testing::Test {
protected:
    SoftwareTextures() {
        glDisable(GL_DITHER);
        glDrawBuffer(GL_FRONT_AND_BACK);  // which only the processor does
    }

    static void SetFilters(GLenum target, GLenum smaller, GLenum larger) {
        glTexParameteri(target, GL_TEXTURE_MIN_FILTER, GLint(smaller));
        glTexParameteri(target, GL_TEXTURE_MAG_FILTER, GLint(larger));
    }
    // A row of pixels across the window, with coordinates from one place to another.
    static std::vector<int> Draw(const float (&from)[3], const float (&to)[3]) {
        glBegin(GL_QUADS);
        glTexCoord3fv(from);
        glVertex2i(-1, -1);
        glTexCoord3fv(to);
        glVertex2i(1, -1);
        glVertex2i(1, 1);
        glTexCoord3fv(from);
        glVertex2i(-1, 1);
        glEnd();
        const Picture picture = DrawnPicture();
        std::vector<int> row;
        for (int x = 0; x < Width; ++x) {
            row.push_back(int(picture.At(x, 1) & 0xFF));
        }
        return row;
    }

    TestWindow window{{.client = {0, 0, Width, 4}}};
    const PFNGLTEXIMAGE3DPROC setVolume = ExtensionProc<PFNGLTEXIMAGE3DPROC>("glTexImage3D");
};

// ---- Wrapping ------------------------------------------------------------------------------------------------------

constexpr int Size = 4;
// With the border on both sides, be it the texture's own or the border colour.
constexpr int Texels[Size + 2] = {51, 0, 200, 80, 255, 51};

int TexelAt(GLenum wrap, int i) {
    switch (wrap) {
        case GL_REPEAT: i &= Size - 1; break;
        case GL_MIRRORED_REPEAT: i = i & Size ? ~i & (Size - 1) : i & (Size - 1); break;
        case GL_CLAMP_TO_EDGE: i = std::clamp(i, 0, Size - 1); break;
        default: i = std::clamp(i, -1, Size); break;
    }
    return Texels[i + 1];
}

// The texture at a place, which counts in texels.
int ValueAt(GLenum wrap, GLenum filter, double place) {
    if (filter == GL_NEAREST) {
        return TexelAt(wrap == GL_CLAMP ? GLenum(GL_CLAMP_TO_EDGE) : wrap, int(std::floor(place)));
    }
    const double between = (wrap == GL_CLAMP ? std::clamp(place, 0.0, double(Size)) : place) - 0.5;
    const int first = int(std::floor(between));
    const double part = between - first;
    return int(TexelAt(wrap, first) * (1 - part) + TexelAt(wrap, first + 1) * part);
}

// The same texels lie along one axis of a texture after the other.
TEST_F(SoftwareTextures, WrapOnEveryAxis) {
    const struct {
        GLenum target, wrap;
        int axes, along;
    } rows[] = {{GL_TEXTURE_1D, GL_TEXTURE_WRAP_S, 1, 0},
                {GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, 2, 0},
                {GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, 2, 1},
                {GL_TEXTURE_3D, GL_TEXTURE_WRAP_T, 3, 1},
                {GL_TEXTURE_3D, GL_TEXTURE_WRAP_R, 3, 2}};
    const float borderColor[] = {0.2f, 0.2f, 0.2f, 0.2f};
    for (const auto& row : rows) {
        glEnable(row.target);
        glTexParameterfv(row.target, GL_TEXTURE_BORDER_COLOR, borderColor);
        for (const int border : {0, 1}) {
            int sizes[3], at[3];
            for (int axis = 0; axis < 3; ++axis) {
                sizes[axis] = axis >= row.axes ? 1 : (axis == row.along ? Size : 2) + 2 * border;
            }
            std::vector<uint8_t> image;
            for (at[2] = 0; at[2] < sizes[2]; ++at[2]) {
                for (at[1] = 0; at[1] < sizes[1]; ++at[1]) {
                    for (at[0] = 0; at[0] < sizes[0]; ++at[0]) {
                        image.push_back(uint8_t(Texels[at[row.along] + 1 - border]));
                    }
                }
            }
            glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
            if (row.axes == 1) {
                glTexImage1D(row.target, 0, GL_LUMINANCE8, sizes[0], border, GL_LUMINANCE, GL_UNSIGNED_BYTE,
                             image.data());
            } else if (row.axes == 2) {
                glTexImage2D(row.target, 0, GL_LUMINANCE8, sizes[0], sizes[1], border, GL_LUMINANCE, GL_UNSIGNED_BYTE,
                             image.data());
            } else {
                setVolume(row.target, 0, GL_LUMINANCE8, sizes[0], sizes[1], sizes[2], border, GL_LUMINANCE,
                          GL_UNSIGNED_BYTE, image.data());
            }
            for (const GLenum wrap : {GL_REPEAT, GL_MIRRORED_REPEAT, GL_CLAMP, GL_CLAMP_TO_EDGE, GL_CLAMP_TO_BORDER}) {
                glTexParameteri(row.target, row.wrap, GLint(wrap));
                for (const GLenum filter : {GL_NEAREST, GL_LINEAR}) {
                    SetFilters(row.target, filter, filter);
                    float from[3] = {0.5f, 0.5f, 0.5f}, to[3] = {0.5f, 0.5f, 0.5f};
                    from[row.along] = -2;
                    to[row.along] = 3;
                    const std::vector<int> values = Draw(from, to);
                    for (int x = 0; x < Width; ++x) {
                        const double place = -2 * Size + (x + 0.5) * 5 * Size / Width;
                        ASSERT_NEAR(values[size_t(x)], ValueAt(wrap, filter, place), 1)
                            << std::hex << row.target << ", axis " << row.along << ", border " << border << ", wrap "
                            << wrap << ", filter " << filter << std::dec << ", texel " << place;
                    }
                }
            }
            glTexParameteri(row.target, row.wrap, GL_REPEAT);
        }
        glDisable(row.target);
    }
}

// ---- Faces ---------------------------------------------------------------------------------------------------------

TEST_F(SoftwareTextures, HaveTheirFacesAroundTheCentre) {
    constexpr struct {
        float middle[3], right[3], up[3];  // right and up as the face's coordinates grow
    } faces[] = {{{1, 0, 0}, {0, 0, -1}, {0, -1, 0}}, {{-1, 0, 0}, {0, 0, 1}, {0, -1, 0}},
                 {{0, 1, 0}, {1, 0, 0}, {0, 0, 1}},   {{0, -1, 0}, {1, 0, 0}, {0, 0, -1}},
                 {{0, 0, 1}, {1, 0, 0}, {0, -1, 0}},  {{0, 0, -1}, {-1, 0, 0}, {0, -1, 0}}};
    glEnable(GL_TEXTURE_CUBE_MAP);
    SetFilters(GL_TEXTURE_CUBE_MAP, GL_NEAREST, GL_NEAREST);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    for (int face = 0; face < 6; ++face) {
        const uint8_t first = uint8_t(face * 40),
                      image[] = {first, uint8_t(first + 10), uint8_t(first + 20), uint8_t(first + 30)};
        glTexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + GLenum(face), 0, GL_LUMINANCE8, 2, 2, 0, GL_LUMINANCE,
                     GL_UNSIGNED_BYTE, image);
    }
    for (int face = 0; face < 6; ++face) {
        const auto& f = faces[face];
        for (const int row : {0, 1}) {
            float from[3], to[3];
            for (int i = 0; i < 3; ++i) {
                const float middle = 3 * (f.middle[i] + (float(row) - 0.5f) * f.up[i]);
                from[i] = middle - 2.9f * f.right[i];
                to[i] = middle + 2.9f * f.right[i];
            }
            const std::vector<int> values = Draw(from, to);
            for (int x = 0; x < Width; ++x) {
                ASSERT_EQ(values[size_t(x)], face * 40 + row * 20 + (x >= Width / 2) * 10)
                    << "face " << face << ", row " << row << ", pixel " << x;
            }
        }
    }
}

// ---- Levels --------------------------------------------------------------------------------------------------------

TEST_F(SoftwareTextures, MixTheLevelsAroundAScale) {
    constexpr int values[] = {0, 200, 40, 240, 120, 160};  // of the levels
    glEnable(GL_TEXTURE_2D);
    for (int level = 0; level < 6; ++level) {
        const int size = 32 >> level;
        const std::vector<uint8_t> image(size_t(size * size), uint8_t(values[level]));
        glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
        glTexImage2D(GL_TEXTURE_2D, level, GL_LUMINANCE8, size, size, 0, GL_LUMINANCE, GL_UNSIGNED_BYTE, image.data());
    }
    constexpr struct {
        float scale;  // texels to a pixel
        int nearest, mixed;
    } rows[] = {{0.5f, 0, 0}, {1.25f, 0, 56}, {1.5f, 200, 112}, {2, 200, 200}, {3, 40, 110}, {1000, 160, 160}};
    for (const auto& row : rows) {
        const float last = row.scale * Width / 32;
        SetFilters(GL_TEXTURE_2D, GL_LINEAR_MIPMAP_NEAREST, GL_LINEAR);
        EXPECT_EQ(Draw({0, 0, 0}, {last, 0, 0})[Width / 2], row.nearest) << row.scale;
        SetFilters(GL_TEXTURE_2D, GL_NEAREST_MIPMAP_LINEAR, GL_NEAREST);
        EXPECT_NEAR(Draw({0, 0, 0}, {last, 0, 0})[Width / 2], row.mixed, 1) << row.scale;
    }
}

}  // namespace
