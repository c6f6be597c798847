// Buffers of the driver that arrays may lie in, the element array, and the vertex array range.
#include <GL/glext.h>

#include <cstring>

#include "support/chips.h"

namespace {

// The pointer type is deduced from the field that receives it, so a signature stands only once, at
// its declaration. A field declared with the wrong arguments or calling convention would compile
// all the same and break the stack at the call.
template <class Function> void Load(Function& function, const char* name) {
    function = ExtensionProc<Function>(name);
}

// Each test makes this after its window, because WGL gives out extension functions only while a
// context is current.
struct BufferCalls {
    BufferCalls() {
        Load(create, "glNewObjectBufferATI");
        Load(isBuffer, "glIsObjectBufferATI");
        Load(update, "glUpdateObjectBufferATI");
        Load(remove, "glDeleteObjectBufferATI");
        Load(place, "glArrayObjectATI");
        Load(drawElements, "glDrawElementArrayATI");
    }
    GLuint(APIENTRY* create)(GLsizei, const void*, GLenum);
    GLboolean(APIENTRY* isBuffer)(GLuint);
    void(APIENTRY* update)(GLuint, GLuint, GLsizei, const void*, GLenum);
    void(APIENTRY* remove)(GLuint);
    void(APIENTRY* place)(GLenum, GLint, GLenum, GLsizei, GLuint, GLuint);
    void(APIENTRY* drawElements)(GLenum, GLsizei);
};

// The long side of this triangle runs along x + y = 2 and so through the corner (1, 1). With the
// default matrices it covers the whole window: 32 * 32 pixels in a window of that size.
constexpr float Whole[3][3] = {{-1, -1, 0}, {3, -1, 0}, {-1, 3, 0}};
// Three corners in one point have no area, so no pixel is drawn. It has the size of Whole, so
// either can replace the other in a buffer.
constexpr float Nothing[3][3] = {};

// Draws from whatever arrays are set at the moment. The current colour starts as white, so
// counting white pixels needs no colour array.
int Covered() {
    glClear(GL_COLOR_BUFFER_BIT);
    glDrawArrays(GL_TRIANGLES, 0, 3);
    return DrawnPicture().Count(0xFFFFFF);
}

TEST(ObjectBuffers, NamesAreTakenAgainAndBadOnesRefused) {
    const TestWindow window;
    const BufferCalls buffers;
    // A creation that fails must not use up a name: the first one that succeeds below still gets
    // 1.
    for (int allocation : {0, 1}) {
        Sim::Fail("GlobalAlloc", allocation);
        EXPECT_EQ(buffers.create(16, nullptr, GL_STATIC_ATI), 0u);
        EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
        Sim::StopFailing("GlobalAlloc");
    }
    // Errors can't be asked for between glBegin and glEnd, so the one error is read afterwards.
    // The refused creation takes no name, and the removal comes before there is a buffer 1.
    glBegin(GL_TRIANGLES);
    EXPECT_EQ(buffers.create(16, nullptr, GL_STATIC_ATI), 0u);
    buffers.remove(1);
    glEnd();
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_OPERATION));
    EXPECT_EQ(buffers.create(16, nullptr, GL_STATIC_ATI), 1u);
    EXPECT_EQ(buffers.create(16, nullptr, GL_DYNAMIC_ATI), 2u);
    // The lowest free name is given out again, here 1 while 2 is still in use.
    buffers.remove(1);
    EXPECT_FALSE(buffers.isBuffer(1));
    EXPECT_EQ(buffers.create(16, nullptr, GL_STATIC_ATI), 1u);
    // One byte more than 32 MiB gives name 0 but leaves no error, unlike the negative size further
    // down.
    EXPECT_EQ(buffers.create(0x2000001, nullptr, GL_STATIC_ATI), 0u);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    // The names go on at 3, so the refused large buffer has left no gap.
    for (GLuint name = 3; name < 40; ++name) {
        EXPECT_EQ(buffers.create(16, nullptr, GL_STATIC_ATI), name);
    }
    EXPECT_EQ(buffers.create(-1, nullptr, GL_STATIC_ATI), 0u);
    EXPECT_EQ(glGetError(), GLenum(GL_OUT_OF_MEMORY));
    EXPECT_EQ(buffers.create(16, nullptr, GL_FLOAT), 0u);
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_ENUM));
    // Buffer 1 holds 16 bytes, so a start of 17 lies behind its end. A start of 8 leaves room for
    // 8 bytes; adding INT32_MAX to it would overflow a signed sum, and reading that much would run
    // far past the 36 bytes of Whole.
    buffers.update(1, 17, 1, Whole, GL_PRESERVE_ATI);
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_VALUE));
    buffers.update(1, 8, INT32_MAX, Whole, GL_PRESERVE_ATI);  // only what the buffer holds
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    buffers.remove(0);
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_VALUE));
}

TEST(ObjectBuffers, DrawsFollowUpdatesAndEndWithTheBuffer) {
    UseChip(TransformingChips[0]);
    const TestWindow window({.client = {0, 0, 32, 32}});
    const BufferCalls buffers;
    const GLuint name = buffers.create(sizeof Whole, Whole, GL_DYNAMIC_ATI);
    buffers.place(GL_VERTEX_ARRAY, 3, GL_FLOAT, 0, name, 0);
    glEnableClientState(GL_VERTEX_ARRAY);
    EXPECT_EQ(Covered(), 32 * 32);
    // The array isn't placed again after the update, so the draw itself has to notice the new
    // contents.
    buffers.update(name, 0, sizeof Nothing, Nothing, GL_DISCARD_ATI);
    EXPECT_EQ(Covered(), 0);
    buffers.update(name, 0, sizeof Whole, Whole, GL_DISCARD_ATI);
    EXPECT_EQ(Covered(), 32 * 32);
    // An update reaches the next draw also when another buffer is drawn between.
    const GLuint other = buffers.create(sizeof Nothing, Nothing, GL_STATIC_ATI);
    buffers.update(name, 0, sizeof Nothing, Nothing, GL_DISCARD_ATI);
    buffers.update(other, 0, sizeof Whole, Whole, GL_DISCARD_ATI);
    // The buffer called name was updated first but is drawn last, after two draws of the other
    // one. Its change must still be waiting then, which gives 0 pixels.
    for (const auto& [buffer, pixels] : {std::pair{other, 32 * 32}, {other, 32 * 32}, {name, 0}}) {
        buffers.place(GL_VERTEX_ARRAY, 3, GL_FLOAT, 0, buffer, 0);
        EXPECT_EQ(Covered(), pixels) << buffer;
    }
    buffers.update(name, 0, sizeof Whole, Whole, GL_DISCARD_ATI);

    const GLushort order[] = {0, 1, 2};
    const GLuint elements = buffers.create(sizeof order, order, GL_STATIC_ATI);
    buffers.place(GL_ELEMENT_ARRAY_ATI, 0, GL_UNSIGNED_SHORT, 0, elements, 0);
    glEnableClientState(GL_ELEMENT_ARRAY_ATI);
    glClear(GL_COLOR_BUFFER_BIT);
    buffers.drawElements(GL_TRIANGLES, 3);
    EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), 32 * 32);

    // Compiling reads the elements and vertices at once, while the buffer is full. That is why the
    // list can still draw after the buffer is gone.
    glNewList(1, GL_COMPILE);
    glClear(GL_COLOR_BUFFER_BIT);
    buffers.drawElements(GL_TRIANGLES, 3);
    glEndList();

    // Saved arrays don't bring a deleted buffer back, nor take the one that has its name now.
    glPushClientAttrib(GL_CLIENT_VERTEX_ARRAY_BIT);
    // The array loses its buffer here. The next creation gets the same name and holds Whole, so an
    // array that remembered just the number would cover the window again.
    buffers.remove(name);
    EXPECT_EQ(Covered(), 0);
    EXPECT_EQ(buffers.create(sizeof Whole, Whole, GL_STATIC_ATI), name);
    buffers.remove(other);
    EXPECT_EQ(Covered(), 0);
    glPopClientAttrib();
    EXPECT_EQ(Covered(), 0);
    glCallList(1);  // keeps the vertices
    EXPECT_EQ(DrawnPicture().Count(0xFFFFFF), 32 * 32);
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));

    // A call that is refused leaves the array where it is, also once it was saved.
    glVertexPointer(3, GL_FLOAT, 0, Nothing);
    // An array of vertices takes 2 to 4 components, so 9 is refused. The buffer holds Whole, and
    // had the array moved there, the last draw would cover 1024 pixels instead of none.
    buffers.place(GL_VERTEX_ARRAY, 9, GL_FLOAT, 0, name, 0);
    EXPECT_EQ(glGetError(), GLenum(GL_INVALID_VALUE));
    glPushClientAttrib(GL_CLIENT_VERTEX_ARRAY_BIT);
    glPopClientAttrib();
    EXPECT_EQ(Covered(), 0);
}

TEST(VertexArrayRange, IsKeptAndItsMemoryDrawn) {
    UseChip(TransformingChips[0]);
    const TestWindow window({.client = {0, 0, 32, 32}});
    const auto allocate = ExtensionProc<void*(WINAPI*)(GLsizei, GLfloat, GLfloat, GLfloat)>("wglAllocateMemoryNV");
    const auto release = ExtensionProc<void(WINAPI*)(void*)>("wglFreeMemoryNV");
    const auto setRange = ExtensionProc<void(APIENTRY*)(GLsizei, const void*)>("glVertexArrayRangeNV");
    EXPECT_EQ(allocate(0, 0, 0, 0), nullptr);
    void* memory = allocate(sizeof Whole, 0, 0, 1);
    memcpy(memory, Whole, sizeof Whole);
    setRange(sizeof Whole, memory);
    // Setting a range doesn't switch it on; that takes the client state below.
    EXPECT_FALSE(glIsEnabled(GL_VERTEX_ARRAY_RANGE_NV));
    glEnableClientState(GL_VERTEX_ARRAY_RANGE_NV);
    glVertexPointer(3, GL_FLOAT, 0, memory);
    glEnableClientState(GL_VERTEX_ARRAY);
    EXPECT_EQ(Covered(), 32 * 32);
    void* base = nullptr;
    glGetPointerv(GL_VERTEX_ARRAY_RANGE_POINTER_NV, &base);
    EXPECT_EQ(base, memory);
    setRange(sizeof Whole, memory);  // the same again keeps it in use
    EXPECT_TRUE(glIsEnabled(GL_VERTEX_ARRAY_RANGE_NV));
    // The range is given up before its memory is released. The vertex array still points there, so
    // no draw may follow the release.
    setRange(0, nullptr);
    glGetPointerv(GL_VERTEX_ARRAY_RANGE_POINTER_NV, &base);
    EXPECT_EQ(base, nullptr);
    release(memory);
}

}  // namespace
