// Contexts for which memory runs out on the way, and contexts that draw into a bitmap.
#include <functional>

#include "support/snapshot.h"

namespace {

// Whichever allocation fails, the call fails or nothing is missing, the next try succeeds, and nothing stays behind.
TEST(ContextLife, SurvivesEveryFailedAllocation) {
    Sim::SetChip(17, 0x80);  // whose contexts have code of their own
    int failures = 0;
    for (int skip = 0, untouched = 0; untouched < 3; ++skip) {
        TestWindow window;
        const HGLRC former = window.context;
        const int calls = Sim::CallCount("GlobalAlloc");
        Sim::Fail("GlobalAlloc", skip);
        HGLRC context = wglCreateContext(window.dc);
        bool complete = context && wglMakeCurrent(window.dc, context);
        untouched += Sim::CallCount("GlobalAlloc") - calls <= skip;
        Sim::StopFailing("GlobalAlloc");
        failures += !complete;
        if (!context) {
            context = wglCreateContext(window.dc);
        }
        ASSERT_TRUE(context) << skip;
        ASSERT_TRUE(wglMakeCurrent(window.dc, context)) << skip;
        EXPECT_EQ(Int(GL_MATRIX_MODE), GL_MODELVIEW);
        glPushMatrix();
        glPushAttrib(GL_ALL_ATTRIB_BITS);
        glRectf(-1, -1, 1, 1);
        EXPECT_NE(glGetString(GL_EXTENSIONS), nullptr);
        EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR)) << skip;
        wglMakeCurrent(window.dc, former);
        EXPECT_TRUE(wglDeleteContext(context));
    }
    EXPECT_GT(failures, 10);
}

TEST(ContextLife, NeedsNoWindow) {
    TestBitmap bitmap(1);
    const HGLRC context = wglCreateContext(bitmap.dc);
    ASSERT_TRUE(wglMakeCurrent(bitmap.dc, context));
    EXPECT_EQ(Floats(GL_VIEWPORT), std::vector<float>({0, 0, 64, 64}));
    for (GLenum mode : {GL_TEXTURE, GL_PROJECTION, GL_MODELVIEW}) {
        glMatrixMode(mode);
        glPushMatrix();
        glRotatef(30, 1, 1, 1);
        glPopMatrix();
    }
    glPushAttrib(GL_ALL_ATTRIB_BITS);
    for (GLenum cap : {GL_LIGHTING, GL_LIGHT0, GL_FOG, GL_DEPTH_TEST, GL_BLEND, GL_SCISSOR_TEST, GL_CULL_FACE,
                       GL_LINE_STIPPLE, GL_POINT_SMOOTH, GL_CLIP_PLANE0, GL_STENCIL_TEST}) {
        glEnable(cap);
        glRasterPos2i(0, 0);  // validates
    }
    glPopAttrib();
    glFinish();
    EXPECT_EQ(glGetError(), GLenum(GL_NO_ERROR));
    EXPECT_TRUE(wglMakeCurrent(nullptr, nullptr));
    EXPECT_TRUE(wglDeleteContext(context));
}

}  // namespace
