// Programs draw a shape twice, plainly and then with GL_EQUAL for light, decals or outlines: whatever else they change
// between the passes, the second one has to land on the depths of the first.
#include <cmath>
#include <string>
#include <vector>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

// Draws a shape in red, changes one piece of state or the way the vertices are passed, draws it
// again in blue where the depths are equal, and counts the red pixels left. MakeGround builds the
// shape for a primitive mode, Rows lists the changes with the function for the second pass, and
// View holds what both passes share. CountLeft runs one such pair in a fresh window, so no change
// carries over to the next row. The last test works without depths: it adds up colours to find
// gaps and overlaps between neighbouring triangles.
constexpr int Size = 96, Cells = 8;

// Three floats in a row without gaps: glVertex3fv and the vertex arrays read them from the address
// of x.
struct Corner {
    float x, y, z;
};

// Uneven ground: no cell is flat, so that it matters how each one is halved.
Corner At(int column, int row) {
    const auto x = float(column), y = float(row);
    // Columns and rows from 0 to 8 become -1 to 1, and the height stays within 0.15 of zero.
    return {x / 4 - 1, y / 4 - 1, 0.15f * std::sin(x * 1.7f + y * 0.9f) * std::cos(y * 1.3f - x * 0.4f)};
}

// The corners of one primitive after the other.
using Shape = std::vector<std::vector<Corner>>;

Shape MakeGround(GLenum mode) {
    Shape shape;
    for (int row = 0; row < Cells; ++row) {
        std::vector<Corner> strip;
        for (int column = 0; column <= Cells; ++column) {
            // Upper corner first, then the lower one, so that strips turn counterclockwise.
            strip.insert(strip.end(), {At(column, row + 1), At(column, row)});
        }
        // A strip takes a whole row of cells as one primitive of 18 corners; as a line strip it
        // runs in a zigzag.
        if (mode == GL_TRIANGLE_STRIP || mode == GL_QUAD_STRIP || mode == GL_LINE_STRIP) {
            shape.push_back(strip);
            continue;
        }
        for (size_t i = 0; i < 2 * Cells; i += 2) {
            // The cell's corners counterclockwise from the lower left. The order matters: a cell
            // turned the other way would be culled in the second pass, or drawn as an outline, and
            // leave its red behind. The last cell starts at 14 and reads up to 17, the end of the
            // strip.
            const Corner a = strip[i + 1], b = strip[i + 3], c = strip[i + 2], d = strip[i];
            shape.push_back(mode == GL_TRIANGLES ? std::vector{a, b, c, a, c, d} : std::vector{a, b, c, d});
        }
    }
    return shape;
}

void DrawByCalls(GLenum mode, const Shape& shape) {
    for (const std::vector<Corner>& primitive : shape) {
        glBegin(mode);
        for (const Corner& corner : primitive) {
            glVertex3fv(&corner.x);
        }
        glEnd();
    }
}

void DrawArrays(GLenum mode, const Shape& shape) {
    glEnableClientState(GL_VERTEX_ARRAY);
    for (const std::vector<Corner>& primitive : shape) {
        // A stride of 0 means that the corners are packed. The array is read during the draw call,
        // so it has to live only until that returns.
        glVertexPointer(3, GL_FLOAT, 0, primitive.data());
        glDrawArrays(mode, 0, GLsizei(primitive.size()));
    }
}

void DrawElements(GLenum mode, const Shape& shape) {
    glEnableClientState(GL_VERTEX_ARRAY);
    for (const std::vector<Corner>& primitive : shape) {
        std::vector<GLushort> elements;
        // Counts 0, 1, 2 and so on, so the corners come in the same order as without elements.
        while (elements.size() < primitive.size()) {
            elements.push_back(GLushort(elements.size()));
        }
        glVertexPointer(3, GL_FLOAT, 0, primitive.data());
        glDrawElements(mode, GLsizei(elements.size()), GL_UNSIGNED_SHORT, elements.data());
    }
}

// With a w of 1.
void DrawArraysOfFour(GLenum mode, const Shape& shape) {
    glEnableClientState(GL_VERTEX_ARRAY);
    for (const std::vector<Corner>& primitive : shape) {
        std::vector<float> places;
        for (const Corner& corner : primitive) {
            // Multiplying by this w changes nothing, but the vertices are now four floats long and
            // may be read by other code than those of three.
            places.insert(places.end(), {corner.x, corner.y, corner.z, 1});
        }
        glVertexPointer(4, GL_FLOAT, 0, places.data());
        glDrawArrays(mode, 0, GLsizei(primitive.size()));
    }
}

void DrawLockedArrays(GLenum mode, const Shape& shape) {
    const auto lock = ExtensionProc<PFNGLLOCKARRAYSEXTPROC>("glLockArraysEXT");
    const auto unlock = ExtensionProc<PFNGLUNLOCKARRAYSEXTPROC>("glUnlockArraysEXT");
    glEnableClientState(GL_VERTEX_ARRAY);
    for (const std::vector<Corner>& primitive : shape) {
        glVertexPointer(3, GL_FLOAT, 0, primitive.data());
        // The pointer is set before the lock and must not change until the unlock, which is why
        // every primitive has a pair of its own.
        lock(0, GLsizei(primitive.size()));
        glDrawArrays(mode, 0, GLsizei(primitive.size()));
        unlock();
    }
}

void DrawArrayElements(GLenum mode, const Shape& shape) {
    glEnableClientState(GL_VERTEX_ARRAY);
    for (const std::vector<Corner>& primitive : shape) {
        glVertexPointer(3, GL_FLOAT, 0, primitive.data());
        glBegin(mode);
        for (GLint i = 0; i < GLint(primitive.size()); ++i) {
            glArrayElement(i);
        }
        glEnd();
    }
}

void DrawList(GLenum mode, const Shape& shape) {
    // GL_COMPILE only records; the drawing happens in glCallList. The name 1 can be used each time
    // because CountLeft opens a new window for every run.
    glNewList(1, GL_COMPILE);
    DrawByCalls(mode, shape);
    glEndList();
    glCallList(1);
}

void DrawWithMaterials(GLenum mode, const Shape& shape) {
    glEnable(GL_LIGHTING);
    for (const std::vector<Corner>& primitive : shape) {
        glBegin(mode);
        for (const Corner& corner : primitive) {
            const float emission[] = {0, 0, corner.x, 1};
            // A material change between two vertices keeps the primitive from being passed on as
            // plain places. The colour itself isn't compared, only that the red is gone.
            glMaterialfv(GL_FRONT_AND_BACK, GL_EMISSION, emission);
            glVertex3fv(&corner.x);
        }
        glEnd();
    }
}

void DrawWithW(GLenum mode, const Shape& shape) {
    for (const std::vector<Corner>& primitive : shape) {
        glBegin(mode);
        for (const Corner& corner : primitive) {
            // Dividing by w gives back the same place. Doubling is exact in floats, so no rounding
            // is added before the transformation.
            glVertex4f(corner.x * 2, corner.y * 2, corner.z * 2, 2);
        }
        glEnd();
    }
}

// An opaque image with one colour.
void UseTexture(GLenum target, GLint border = 0) {
    // Enough for the largest image that the sizes here allow, 4 * 4 * 4 texels of a volume with a
    // border.
    const std::vector<uint32_t> white(64, ~0u);
    // A border adds one texel at either end to the inner size of 2.
    const int size = 2 + 2 * border;
    if (target == GL_TEXTURE_3D) {
        ExtensionProc<PFNGLTEXIMAGE3DPROC>("glTexImage3D")(target, 0, GL_RGBA8, size, size, size, border, GL_RGBA,
                                                           GL_UNSIGNED_BYTE, white.data());
    }
    // Six rounds for a cube map, one for a flat image and none for a volume, which has been loaded
    // above.
    for (GLenum face = 0; face < (target == GL_TEXTURE_CUBE_MAP ? 6 : 1) && target != GL_TEXTURE_3D; ++face) {
        glTexImage2D(target == GL_TEXTURE_2D ? target : GL_TEXTURE_CUBE_MAP_POSITIVE_X + face, 0, GL_RGBA8, size, size,
                     border, GL_RGBA, GL_UNSIGNED_BYTE, white.data());
    }
    // There is only one level, so a filter that wants smaller ones would leave the texture
    // incomplete and unused.
    glTexParameteri(target, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glEnable(target);
}

void UseUnits(int count) {
    const auto activate = ExtensionProc<PFNGLACTIVETEXTUREARBPROC>("glActiveTextureARB");
    for (int unit = 0; unit < count; ++unit) {
        activate(GL_TEXTURE0 + GLenum(unit));
        // Applies to the unit just made active. The last unit stays active afterwards.
        UseTexture(GL_TEXTURE_2D);
    }
}

void UseShadow() {
    // The greatest depth: under the default comparison, less or equal, nothing is in shadow.
    const std::vector<float> far(4, 1);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT, 2, 2, 0, GL_DEPTH_COMPONENT, GL_FLOAT, far.data());
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_MODE, GL_COMPARE_R_TO_TEXTURE);
    glEnable(GL_TEXTURE_2D);
}

void Stipple() {
    // A pattern of 32 by 32 bits takes 128 bytes. With all of them set no pixel is masked, though
    // stippling is on.
    static const std::vector<GLubyte> all(128, 0xFF);
    glPolygonStipple(all.data());
    glEnable(GL_POLYGON_STIPPLE);
}

void ClipNothing() {
    // The distance to this plane is 0x + 0y + 0z + 1w, which is positive for every vertex, so
    // clipping is on but cuts nothing.
    const double everything[] = {0, 0, 0, 1};
    glClipPlane(GL_CLIP_PLANE0, everything);
    glEnable(GL_CLIP_PLANE0);
}

// Which leaves the vertices in their places.
void UseProgram() {
    // The option makes the program place its vertices just as the fixed transformation does, so it
    // may only write the colour.
    const std::string text = "!!ARBvp1.0 OPTION ARB_position_invariant;MOV result.color,vertex.color;END";
    ExtensionProc<PFNGLPROGRAMSTRINGARBPROC>("glProgramStringARB")(GL_VERTEX_PROGRAM_ARB, GL_PROGRAM_FORMAT_ASCII_ARB,
                                                                   GLsizei(text.size()), text.data());
    glEnable(GL_VERTEX_PROGRAM_ARB);
}

// What may change between the passes, each by itself.
const struct {
    const char* name;
    void (*change)();
    // Rows that change only state draw again just as the first pass did.
    void (*draw)(GLenum mode, const Shape& shape) = DrawByCalls;
    // MeetOnLinesAndPoints skips a row for the kind named here: a wider line, for example, covers
    // pixels that the first pass never drew. Polygons run with every row.
    GLenum moves = GL_FILL;  // what changes its shape all the same: GL_LINE, GL_POINT
} Rows[] = {
    {"nothing", [] {}},
    {"arrays", [] {}, DrawArrays},
    {"elements", [] {}, DrawElements},
    {"arrays of four coordinates", [] {}, DrawArraysOfFour},
    {"locked arrays", [] {}, DrawLockedArrays},
    {"array elements", [] {}, DrawArrayElements},
    {"list", [] {}, DrawList},
    {"materials inside primitives", [] {}, DrawWithMaterials},
    {"places with a w", [] {}, DrawWithW},
    {"flat", [] { glShadeModel(GL_FLAT); }},
    {"lighting", [] { glEnable(GL_LIGHTING); }},
    {"lighting of two sides", [] { glEnable(GL_LIGHTING), glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, 1); }},
    {"culling", [] { glEnable(GL_CULL_FACE); }},
    {"unlike faces", [] { glPolygonMode(GL_BACK, GL_LINE); }},
    {"line width", [] { glLineWidth(2); }, DrawByCalls, GL_LINE},
    {"point size", [] { glPointSize(4); }, DrawByCalls, GL_POINT},
    {"polygon stipple", Stipple},
    {"line stipple", [] { glEnable(GL_LINE_STIPPLE); }},
    {"clip plane", ClipNothing},
    {"fog", [] { glEnable(GL_FOG); }},
    {"exact fog", [] { glEnable(GL_FOG), glHint(GL_FOG_HINT, GL_NICEST); }},
    {"fog coordinates", [] { glEnable(GL_FOG), glFogi(GL_FOG_COORDINATE_SOURCE_EXT, GL_FOG_COORDINATE_EXT); }},
    {"sum of colours", [] { glEnable(GL_COLOR_SUM_EXT); }},
    {"texture", [] { UseTexture(GL_TEXTURE_2D); }},
    {"texture with a border", [] { UseTexture(GL_TEXTURE_2D, 1); }},
    {"texture with generated coordinates", [] { UseTexture(GL_TEXTURE_2D), glEnable(GL_TEXTURE_GEN_S); }},
    {"projected texture", [] { UseTexture(GL_TEXTURE_2D), glTexCoord4f(0, 0, 0, 2); }},
    {"cube map", [] { UseTexture(GL_TEXTURE_CUBE_MAP); }},
    {"volume", [] { UseTexture(GL_TEXTURE_3D); }},
    {"two textures", [] { UseUnits(2); }},
    {"four textures", [] { UseUnits(4); }},
    {"depth comparison", UseShadow},
    {"subtraction",
     [] {
         // Reversed subtraction takes the new colour from the old one times zero: 0 - 1 in blue is
         // cut to 0. The pixel turns black, which still counts as no longer red.
         glEnable(GL_BLEND), glBlendFunc(GL_ONE, GL_ZERO);
         ExtensionProc<PFNGLBLENDEQUATIONEXTPROC>("glBlendEquationEXT")(GL_FUNC_REVERSE_SUBTRACT);
     }},
    {"stencil test", [] { glEnable(GL_STENCIL_TEST); }},
    {"alpha test", [] { glEnable(GL_ALPHA_TEST); }},
    {"logic operation", [] { glEnable(GL_COLOR_LOGIC_OP), glLogicOp(GL_COPY); }},
    {"scissor", [] { glEnable(GL_SCISSOR_TEST); }},
    {"smooth lines", [] { glEnable(GL_LINE_SMOOTH); }, DrawByCalls, GL_LINE},
    {"smooth points", [] { glEnable(GL_POINT_SMOOTH); }, DrawByCalls, GL_POINT},
    {"vertex culling", [] { glEnable(GL_CULL_VERTEX_EXT); }},
    {"normalized normals", [] { glEnable(GL_LIGHTING), glEnable(GL_NORMALIZE); }},
    {"blending", [] { glEnable(GL_BLEND), glBlendFunc(GL_ONE, GL_ZERO); }},
    {"vertex program", UseProgram},
    {"both buffers", [] { glDrawBuffer(GL_FRONT_AND_BACK); }},
};

// What both passes have in common.
struct View {
    // Where the ground is moved in front of the viewer, who looks along -z.
    float x, y, z;
    float polygonOffset = 0;  // factor and units
    int pixelFormat = 0;
    float size = 1;            // of points and lines
    bool behindPlane = false;  // of the program: what a mirror shows
};
// At a distance of 2.5 the view is 1.25 wide to either side, so the ground fits. At 1.3 it is only
// 0.65, and the turned ground also comes nearer than the near plane at 1, so its triangles get
// cut. The -1 of the decal pulls polygons forward in both passes.
constexpr View InSight = {0, 0, -2.5f}, BeyondAllSides = {0.4f, -0.3f, -1.3f}, Decal = {-0.6f, 0, -2.5f, -1},
               FourSamples = {0, 0, -2.5f, 0, 8}, Mirrored = {0.1f, 0.2f, -2, 0, 0, 1, true};

class Passes : public testing::TestWithParam<Machine> {
protected:
    const MachineInUse machine{GetParam()};

    // How many pixels of the first pass are left after the second one.
    template <class Row> static int CountLeft(const Row& row, GLenum mode, const Shape& shape, const View& view) {
        TestWindow window({.client = {0, 0, Size, Size}, .pixelFormat = view.pixelFormat});
        glMatrixMode(GL_PROJECTION);
        glFrustum(-0.5, 0.5, -0.5, 0.5, 1, 10);
        glMatrixMode(GL_MODELVIEW);
        glTranslatef(view.x, view.y, view.z);
        glRotatef(30, 1, 1, 0);
        glEnable(GL_DEPTH_TEST);
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        if (view.behindPlane) {
            constexpr double plane[] = {0.3, 0.9, 0.2, 0.35};
            // Set after the translation and rotation, so the plane lies on the ground and moves
            // with it. It is plane 1 because the row for clip planes uses plane 0.
            glClipPlane(GL_CLIP_PLANE1, plane);
            glEnable(GL_CLIP_PLANE1);
        }
        glEnable(GL_POLYGON_OFFSET_FILL);
        glPolygonOffset(view.polygonOffset, view.polygonOffset);
        glLineWidth(view.size);
        glPointSize(view.size);
        glColor3f(1, 0, 0);
        DrawByCalls(mode, shape);
        // Without this, a first pass that drew nothing would leave no red and pass the test. Modes
        // below GL_TRIANGLES are points and lines, which need more than 10 pixels; polygons need
        // more than a third of the window, 3072 of 9216.
        EXPECT_GT(ReadPicture(Size, Size).Count(0xFF0000), mode < GL_TRIANGLES ? 10 : Size * Size / 3);
        glColor3f(0, 0, 1);
        // Only pixels with exactly the first pass's depth are drawn over, so a single unit of
        // difference leaves red behind.
        glDepthFunc(GL_EQUAL);
        // Comes after the first pass and after the state of the view, so it is all that tells the
        // two passes apart.
        row.change();
        row.draw(mode, shape);
        // Any colour but pure red counts as drawn over, so lighting, fog and textures may change
        // the blue freely.
        return ReadPicture(Size, Size).Count(0xFF0000);
    }
};
FOR_EACH_MACHINE(Passes);

TEST_P(Passes, MeetWhateverChangesBetweenThem) {
    for (GLenum mode : {GL_TRIANGLES, GL_TRIANGLE_STRIP, GL_TRIANGLE_FAN, GL_QUADS, GL_QUAD_STRIP, GL_POLYGON}) {
        const Shape ground = MakeGround(mode);
        for (const auto& row : Rows) {
            // No pixel may be left, not even along the edges that neighbouring cells share.
            EXPECT_EQ(CountLeft(row, mode, ground, InSight), 0) << row.name << ", mode " << mode;
            EXPECT_EQ(CountLeft(row, mode, ground, BeyondAllSides), 0) << row.name << ", cut, mode " << mode;
            EXPECT_EQ(CountLeft(row, mode, ground, Decal), 0) << row.name << ", decal, mode " << mode;
            EXPECT_EQ(CountLeft(row, mode, ground, Mirrored), 0) << row.name << ", mirrored, mode " << mode;
        }
    }
}

TEST_P(Passes, MeetOnLinesAndPoints) {
    const struct {
        GLenum mode, kind;
        float size;
        int allowed;
    } shapes[] = {
        {GL_LINES, GL_LINE, 1, 5},  // an end right between two pixels goes either way
        {GL_LINE_LOOP, GL_LINE, 1, 5},
        {GL_LINE_STRIP, GL_LINE, 1, 5},
        {GL_LINE_STRIP, GL_LINE, 4, 150},  // who transforms finds the corners, the processor has none
        {GL_POINTS, GL_POINT, 1, 0},
        {GL_POINTS, GL_POINT, 5, 20},  // four in the middle have an edge on the centres of pixels
    };
    for (const auto& shape : shapes) {
        const Shape ground = MakeGround(shape.mode);
        for (const auto& row : Rows) {
            if (row.moves != shape.kind) {
                SCOPED_TRACE(testing::Message() << row.name << ", mode " << shape.mode << ", size " << shape.size);
                // A copy, because the size is changed for each shape.
                for (View view : {InSight, BeyondAllSides}) {
                    view.size = shape.size;
                    EXPECT_LE(CountLeft(row, shape.mode, ground, view), shape.allowed);
                }
            }
        }
    }
}

// The processor has one row of pixels where the chip has two.
TEST_P(Passes, MeetInWindowsWithFourSamples) {
    const Shape ground = MakeGround(GL_QUADS);
    for (const auto& row : Rows) {
        // The chips that transform in the newer way round a few of these rows' places unlike the driver.
        const int allowed = GetParam().chip.index == 16 && !GetParam().driverTransforms ? Size * Size / 25 : 0;
        EXPECT_LE(CountLeft(row, GL_QUADS, ground, FourSamples), allowed) << row.name;
    }
}

// Panels whose edges run through the centres of pixels, drawn by turns in a state for the chip and in one for the
// processor.
TEST_P(Passes, LeaveNoPixelOutAndDrawNoneTwiceWhereTheyMeet) {
    constexpr int step = 12, count = 4;
    TestWindow window({.client = {0, 0, 64, 64}});
    // Moves whole coordinates onto pixel centres: 8 lands on 8.5. Edges and corners then go right
    // through centres, where the rule for shared edges alone decides which triangle gets the
    // pixel.
    glOrtho(-0.5, 63.5, -0.5, 63.5, -1, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    glEnable(GL_BLEND);
    // Adds up what is drawn: one triangle leaves 0.4 of blue, 0x66, and two would leave 0xCC.
    glBlendFunc(GL_ONE, GL_ONE);
    glColor3f(0, 0, 0.4f);
    int turn = 0;
    for (int row = 0; row < count; ++row) {
        for (int column = 0; column < count; ++column) {
            const int x = 8 + step * column, y = 8 + step * row;
            const int corners[4][2] = {{x, y}, {x + step, y}, {x + step, y + step}, {x, y + step}};
            for (int half = 0; half < 2; ++half) {
                // Changes state after every three triangles, while a panel has two. So the change
                // falls sometimes between panels and sometimes on the diagonal inside one. The
                // back buffer gets every triangle either way.
                glDrawBuffer(++turn / 3 % 2 ? GL_BACK : GL_FRONT_AND_BACK);
                glBegin(GL_TRIANGLES);
                for (int corner : {0, 1 + half, 2 + half}) {
                    // Starting one corner further on turns the diagonal, so neighbouring panels
                    // are halved in different directions.
                    glVertex2iv(corners[(corner + row + column) % 4]);
                }
                glEnd();
            }
        }
    }
    const Picture picture = ReadPicture(64, 64);
    // The panels cover 48 by 48 pixels. All 2304 have to be drawn exactly once, and the other 1792
    // of the window not at all.
    EXPECT_EQ(picture.Count(0x000066), count * step * count * step);
    EXPECT_EQ(picture.Count(0), 64 * 64 - count * step * count * step);
}

}  // namespace
