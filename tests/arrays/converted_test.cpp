// Vertices that the driver converts once for many draws: what is drawn is what the memory holds.
#include <GL/glext.h>

#include <algorithm>
#include <cstddef>
#include <memory>
#include <random>

#include "support/chips.h"

namespace {

// Checks draws from vertices that live in driver-owned memory against the same vertices sent one
// by one, or against known pixel counts and command lengths. A test opens a window, builds one of
// two kinds of memory from a mesh, points the arrays into it, and then draws, rewrites or deletes
// while the simulated engine may lag behind. Pictures are read only after flushing and letting the
// engine finish. Two tests look at the length of the command stream instead, to see that unchanged
// vertices aren't sent again.
constexpr int Size = 64;
constexpr GLsizei Count = 90;

// Without padding an element takes 36 bytes: texCoord at 0, color at 8, normal at 12, place at 24.
// Both kinds of memory use sizeof(Element) as the stride and these offsets, so a change of layout
// reaches them by itself.
struct Element {
    float texCoord[2];
    GLubyte color[4];
    float normal[3];
    float place[3];
};
using Mesh = std::vector<Element>;

// The function type is deduced from the pointer that is filled, so the signature is written just
// once, where the field is declared.
template <class Function> void Load(Function& function, const char* name) {
    function = ExtensionProc<Function>(name);
}

// The two kinds of memory that vertices are converted from.
struct Memory {
    virtual ~Memory() = default;
    // Sets the four array pointers but enables none of them; that is left to the test.
    virtual void PointArrays() = 0;
    // Here first and count are in elements, not bytes, and first + count must stay within the mesh
    // that the memory was made from.
    virtual void Write(size_t first, const Element* from, size_t count) = 0;
};

// Owns memory from wglAllocateMemoryNV and declares it as the context's vertex array range. The
// arrays are then set with plain addresses into it.
class Range : public Memory {
public:
    explicit Range(const Mesh& mesh) {
        Load(set, "glVertexArrayRangeNV");
        Load(flush, "glFlushVertexArrayRangeNV");
        Load(release, "wglFreeMemoryNV");
        const auto bytes = GLsizei(mesh.size() * sizeof(Element));
        elements = static_cast<Element*>(
            ExtensionProc<void*(WINAPI*)(GLsizei, GLfloat, GLfloat, GLfloat)>("wglAllocateMemoryNV")(bytes, 0, 0, 1));
        // The mesh is copied before the range is declared and enabled, so no draw can meet
        // elements that aren't filled yet.
        std::copy(mesh.begin(), mesh.end(), elements);
        set(bytes, elements);
        glEnableClientState(GL_VERTEX_ARRAY_RANGE_NV);
    }
    ~Range() override {
        set(0, nullptr);
        // Freed only after the range has been set to nothing; otherwise the context would still
        // hold a range over memory that is gone.
        release(elements);
    }
    void PointArrays() override {
        glTexCoordPointer(2, GL_FLOAT, sizeof(Element), elements->texCoord);
        glColorPointer(4, GL_UNSIGNED_BYTE, sizeof(Element), elements->color);
        glNormalPointer(GL_FLOAT, sizeof(Element), elements->normal);
        glVertexPointer(3, GL_FLOAT, sizeof(Element), elements->place);
    }
    void Write(size_t first, const Element* from, size_t count) override {
        // Elements are overwritten in place, so earlier draws must have taken their vertices
        // first. Without the flush, a draw that is still waiting could show the new ones.
        flush();
        std::copy_n(from, count, elements + first);
    }

private:
    void(APIENTRY* set)(GLsizei, const void*);
    void(APIENTRY* flush)();
    void(WINAPI* release)(void*);
    Element* elements;
};

// Owns an object buffer and knows it only by name: arrays are set by byte offsets, and changes go
// through a call, so the program never holds an address to write to.
class Buffer : public Memory {
public:
    explicit Buffer(const Mesh& mesh) {
        Load(create, "glNewObjectBufferATI");
        Load(update, "glUpdateObjectBufferATI");
        Load(remove, "glDeleteObjectBufferATI");
        Load(place, "glArrayObjectATI");
        name = create(GLsizei(mesh.size() * sizeof(Element)), mesh.data(), GL_STATIC_ATI);
    }
    ~Buffer() override { remove(name); }
    void PointArrays() override {
        place(GL_TEXTURE_COORD_ARRAY, 2, GL_FLOAT, sizeof(Element), name, offsetof(Element, texCoord));
        place(GL_COLOR_ARRAY, 4, GL_UNSIGNED_BYTE, sizeof(Element), name, offsetof(Element, color));
        place(GL_NORMAL_ARRAY, 3, GL_FLOAT, sizeof(Element), name, offsetof(Element, normal));
        place(GL_VERTEX_ARRAY, 3, GL_FLOAT, sizeof(Element), name, offsetof(Element, place));
    }
    void Write(size_t first, const Element* from, size_t count) override {
        // GL_PRESERVE_ATI keeps the elements outside the updated part. For first 87 and count 3
        // the call changes 108 bytes from byte 3132 on. Unlike in Range, no flush comes first:
        // keeping earlier draws intact is up to the driver.
        update(name, GLuint(first * sizeof(Element)), GLsizei(count * sizeof(Element)), from, GL_PRESERVE_ATI);
    }

private:
    GLuint(APIENTRY* create)(GLsizei, const void*, GLenum);
    void(APIENTRY* update)(GLuint, GLuint, GLsizei, const void*, GLenum);
    void(APIENTRY* remove)(GLuint);
    void(APIENTRY* place)(GLenum, GLint, GLenum, GLsizei, GLuint, GLuint);
    GLuint name;
};

class Converted : public ChipTest {
protected:
    // True gives the object buffer, false the vertex array range. A current context is needed, as
    // both constructors call GL.
    static std::unique_ptr<Memory> Make(bool buffer, const Mesh& mesh) {
        return buffer ? std::unique_ptr<Memory>(new Buffer(mesh)) : std::unique_ptr<Memory>(new Range(mesh));
    }
};
FOR_EACH_CHIP(Converted);

Element RandomElement(std::mt19937& random) {
    // Gives -1 to 1 in steps of a thousandth: a remainder of 1500 becomes 0.5. Values in braces
    // are evaluated from left to right, so a seed always leads to the same element.
    auto part = [&] { return float(random() % 2001) / 1000 - 1; };
    return {{part(), part()},
            {GLubyte(random()), GLubyte(random()), GLubyte(random()), 255},
            {part(), part(), 1},
            {part(), part(), 0}};
}

void DrawByVertex(const Mesh& mesh, const std::vector<GLushort>& elements) {
    // Asked before glBegin, since glIsEnabled isn't allowed inside. With the colour array off no
    // colour is sent and the current one holds, just as it does for the array draw. The caller
    // must therefore leave that array as it was for the draw being compared.
    const bool colors = glIsEnabled(GL_COLOR_ARRAY);
    glBegin(GL_TRIANGLES);
    for (GLushort i : elements) {
        if (colors) {
            glColor4ubv(mesh[i].color);
        }
        glTexCoord2fv(mesh[i].texCoord);
        glNormal3fv(mesh[i].normal);
        glVertex3fv(mesh[i].place);
    }
    glEnd();
}

Picture PictureAtLast() {
    // Commands that are still held back go out first, then the engine catches up with them; a
    // picture read earlier could lack the last draws.
    glFlush();
    Sim::FinishEngine();
    return DrawnPicture();
}

// Programs change the vertices, the state and the elements between their draws, in any order, while the engine is
// behind.
TEST_P(Converted, DrawsFollowEveryChange) {
    for (const bool buffer : {false, true}) {
        const TestWindow window({.client = {0, 0, Size, Size}});
        // The fixed seed makes each run take the same steps, so a failing step number can be
        // reproduced.
        std::mt19937 random(7);
        Mesh mesh(Count);
        std::generate(mesh.begin(), mesh.end(), [&] { return RandomElement(random); });
        // Declared after the window and so destroyed before it: the destructors call GL and need
        // its context.
        const auto memory = Make(buffer, mesh);
        memory->PointArrays();
        const GLuint texels[4] = {0xFFFFFFFF, 0xFF0000FF, 0xFF00FF00, 0xFFFF0000};
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 2, 2, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);
        // The texture has a single level, and the default filter wants mipmaps; without this line
        // it would be incomplete and texturing would have no effect.
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glEnable(GL_LIGHT0);
        glEnableClientState(GL_TEXTURE_COORD_ARRAY);
        glEnableClientState(GL_VERTEX_ARRAY);
        glEnableClientState(GL_NORMAL_ARRAY);
        // Delayed only once the setup is done. From here on an element can change while a draw
        // that uses it is still unread.
        Sim::SetEngineDelayed(10);
        for (int step = 0; step < 200; ++step) {
            std::vector<std::vector<GLushort>> draws(3);
            // Holds a copy of the mesh for each draw, because the mesh may change before the next
            // one and the comparison needs the elements as they were.
            std::vector<Mesh> meshes;
            const bool lit = random() % 4 == 0, colored = random() % 2, textured = random() % 3 == 0;
            textured ? glEnable(GL_TEXTURE_2D) : glDisable(GL_TEXTURE_2D);
            lit ? glEnable(GL_LIGHTING) : glDisable(GL_LIGHTING);
            colored ? glEnableClientState(GL_COLOR_ARRAY) : glDisableClientState(GL_COLOR_ARRAY);
            const GLubyte shade = GLubyte(random() % 3 * 100 + 20);
            glColor3ub(shade, 90, 0);
            glClear(GL_COLOR_BUFFER_BIT);
            for (auto& elements : draws) {
                if (random() % 8 == 0) {
                    // Up to five elements change, fewer at the end of the mesh: first 87 leaves
                    // three.
                    const size_t first = random() % Count, count = std::min<size_t>(5, Count - first);
                    std::generate_n(&mesh[first], count, [&] { return RandomElement(random); });
                    memory->Write(first, &mesh[first], count);
                }
                meshes.push_back(mesh);
                // Starts at 0, 20, 40 or 60, so index 71 is the highest and draws often share
                // vertices that were drawn before, with or without a change in between.
                const auto first = GLushort(random() % 4 * 20);
                // The indices are noted for glDrawArrays too, so that DrawByVertex can replay
                // either kind of draw.
                for (GLushort i = 0; i < 12; ++i) {
                    elements.push_back(GLushort(first + i));
                }
                if (random() % 2) {
                    glDrawArrays(GL_TRIANGLES, first, 12);
                } else {
                    std::shuffle(elements.begin(), elements.end(), random);
                    glDrawElements(GL_TRIANGLES, 12, GL_UNSIGNED_SHORT, elements.data());
                }
            }
            const Picture picture = PictureAtLast();
            glClear(GL_COLOR_BUFFER_BIT);
            // Set again because drawing from a colour array leaves the current colour undefined.
            glColor3ub(shade, 90, 0);
            // Replayed in the order of the draws: there is no depth test, so later triangles cover
            // earlier ones.
            for (size_t i = 0; i < draws.size(); ++i) {
                DrawByVertex(meshes[i], draws[i]);
            }
            ASSERT_EQ(picture, PictureAtLast()) << "step " << step;
        }
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    }
}

// One triangle over the whole window.
const Mesh Cover = {{{}, {255, 0, 0, 255}, {0, 0, 1}, {-1, -1, 0}},
                    {{}, {255, 0, 0, 255}, {0, 0, 1}, {3, -1, 0}},
                    {{}, {255, 0, 0, 255}, {0, 0, 1}, {-1, 3, 0}}};

void DrawInHalf(int left) {
    // The triangle reaches beyond the clip volume and is cut to it, so it fills exactly the half
    // of the window that the viewport covers: 32 x 64 pixels.
    glViewport(left, 0, Size / 2, Size);
    glDrawArrays(GL_TRIANGLES, 0, 3);
}

// A draw in another colour takes the place of vertices that the engine has yet to read.
TEST_P(Converted, EarlierDrawsKeepTheirVertices) {
    const TestWindow window({.client = {0, 0, Size, Size}});
    const auto memory = Make(true, Cover);
    memory->PointArrays();
    glEnableClientState(GL_VERTEX_ARRAY);
    Sim::SetEngineDelayed(10);
    glColor3f(1, 0, 0);
    DrawInHalf(0);
    glColor3f(0, 1, 0);
    // The many green draws use the same three vertices as the red one. If they overwrote what the
    // red draw has yet to read, the left half would lose its 2048 red pixels.
    for (int i = 0; i < 100; ++i) {
        DrawInHalf(Size / 2);
    }
    const Picture picture = PictureAtLast();
    EXPECT_EQ(picture.Count(0xFF0000), Size * Size / 2);
    EXPECT_EQ(picture.Count(0x00FF00), Size * Size / 2);
}

TEST_P(Converted, NeedsNoMemory) {
    for (const int failures : {0, 1, 2}) {  // without AGP memory it takes video memory
        const TestWindow window({.client = {0, 0, Size, Size}});
        glEnableClientState(GL_COLOR_ARRAY);
        glEnableClientState(GL_VERTEX_ARRAY);
        // Drawn before the failures begin, so that these meet the surfaces made for the buffer and
        // not what a first draw may need.
        glDrawArrays(GL_POINTS, 0, 1);
        Sim::Fail("IDirectDraw::CreateSurface", 0, failures);
        auto memory = Make(true, Cover);
        Sim::StopFailing("IDirectDraw::CreateSurface");
        memory->PointArrays();
        // Begins only when the buffer exists and the arrays point to it; the draws below must fill
        // the window all the same.
        Sim::Fail("GlobalAlloc");
        for (int i = 0; i < 3; ++i) {
            glClear(GL_COLOR_BUFFER_BIT);
            glDrawArrays(GL_TRIANGLES, 0, 3);
            EXPECT_EQ(PictureAtLast().Count(0xFF0000), Size * Size) << failures;
            if (i == 1) {  // all surfaces are lost
                Sim::ChangeScreenMode(1024, 768, Sim::ScreenFormat::Xrgb8888);
                // Drawn right after the change of mode. Its picture isn't looked at, but the pass
                // that follows must be whole again.
                glDrawArrays(GL_TRIANGLES, 0, 3);
                PumpMessages();
                SwapBuffers(window.dc);
            }
        }
        // Deleted while the engine has yet to draw from it.
        Sim::SetEngineDelayed(10);
        glClear(GL_COLOR_BUFFER_BIT);
        glDrawArrays(GL_TRIANGLES, 0, 3);
        // Runs ~Buffer, which deletes the name. The draw before it must still find its vertices
        // when the engine gets there.
        memory.reset();
        EXPECT_EQ(PictureAtLast().Count(0xFF0000), Size * Size) << failures;
    }
}

// A stipple of polygons counts again behind lines, which have none.
TEST_P(Converted, FollowOtherPrimitives) {
    const TestWindow window({.client = {0, 0, Size, Size}});
    const auto memory = Make(true, Cover);
    memory->PointArrays();
    glEnableClientState(GL_VERTEX_ARRAY);
    glEnable(GL_POLYGON_STIPPLE);
    // A pattern has 32 rows of 4 bytes. 0x0F sets four of eight bits, so 2048 of the 4096 pixels
    // are drawn.
    std::vector<GLubyte> half(128, 0x0F);
    glPolygonStipple(half.data());
    for (int i = 0; i < 3; ++i) {
        glClear(GL_COLOR_BUFFER_BIT);
        // One vertex makes no line, so no pixel changes, but the driver still passes from
        // triangles to lines and back.
        glDrawArrays(GL_LINES, 0, 1);
        glDrawArrays(GL_TRIANGLES, 0, 3);
        EXPECT_EQ(PictureAtLast().Count(0xFFFFFF), Size * Size / 2) << i;
    }
}

// Programs end without a word about their buffers.
TEST_P(Converted, EndsWithTheContext) {
    std::vector<int> surfaces;
    for (const bool draws : {false, true}) {
        {
            const TestWindow window({.client = {0, 0, Size, Size}});
            if (draws) {
                const auto bytes = GLsizei(Cover.size() * sizeof(Element));
                // The name is dropped on purpose, so nothing can delete the buffer but the end of
                // the context.
                ExtensionProc<GLuint(APIENTRY*)(GLsizei, const void*, GLenum)>("glNewObjectBufferATI")(bytes, nullptr,
                                                                                                       GL_STATIC_ATI);
                ExtensionProc<void(APIENTRY*)(GLsizei, const void*)>("glVertexArrayRangeNV")(bytes, Cover.data());
                glEnableClientState(GL_VERTEX_ARRAY_RANGE_NV);
                glVertexPointer(3, GL_FLOAT, sizeof(Element), Cover[0].place);
                glEnableClientState(GL_VERTEX_ARRAY);
                glDrawArrays(GL_TRIANGLES, 0, 3);
            }
        }
        // Counted after the inner block has closed the window. The pass without draws gives the
        // number that the other must match.
        surfaces.push_back(Sim::Open().surfaces);
    }
    EXPECT_EQ(surfaces[0], surfaces[1]);
}

// The words that a draw takes.
size_t LengthOf(GLsizei count) {
    // Sends what is pending before the stream is cleared, so that only the words of this draw are
    // counted.
    glFlush();
    Sim::ClearStream();
    glDrawArrays(GL_TRIANGLES, 0, count);
    glFlush();
    return Sim::Stream().size();
}

TEST_P(Converted, VerticesAreSentOnce) {
    for (const bool buffer : {false, true}) {
        const TestWindow window({.client = {0, 0, Size, Size}});
        const auto memory = Make(buffer, Mesh(Count));
        memory->PointArrays();
        glEnableClientState(GL_VERTEX_ARRAY);
        // The first draw also carries the state and the conversion, so its length is dropped.
        // After it, 90 vertices may take fewer than 49 words more than three do, while their
        // places alone would be 270 floats.
        LengthOf(3);
        EXPECT_LT(LengthOf(Count), LengthOf(3) + Count / 2 + 4);
    }
}

// Programs finish each frame, or change vertices for it: from its first draw on they lie converted again.
TEST_P(Converted, VerticesAreConvertedAnewInEachFrame) {
    for (const bool buffer : {false, true}) {
        const TestWindow window({.client = {0, 0, Size, Size}});
        const Mesh mesh(Count);
        const auto memory = Make(buffer, mesh);
        memory->PointArrays();
        glEnableClientState(GL_VERTEX_ARRAY);
        // The length of the very first draw, conversion included, is the limit for all later
        // frames.
        const size_t length = LengthOf(Count);
        for (int frame = 0; frame < 4; ++frame) {
            EXPECT_LE(LengthOf(Count), length) << frame;
            if (frame % 2) {
                glFinish();
            } else {
                SwapBuffers(window.dc);
                // Writes the same content again: the picture stays, but the memory counts as
                // changed.
                memory->Write(0, mesh.data(), 1);
            }
        }
    }
}

}  // namespace
