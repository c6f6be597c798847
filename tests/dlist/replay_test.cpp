// Any calls, made by the program or partly by lists, under any state: the same picture and the same current values.
#include <functional>
#include <random>

#include "support/chips.h"

#include <GL/glext.h>

namespace {

using Calls = std::vector<std::function<void()>>;

void SecondTexCoord(float s, float t) {
    ExtensionProc<PFNGLMULTITEXCOORD2FARBPROC>("glMultiTexCoord2fARB")(GL_TEXTURE1, s, t);
}

// Calls around a few primitives, mostly in order: some begin twice, or give vertices outside.
class RandomCalls {
public:
    explicit RandomCalls(unsigned seed) : random(seed) {}

    Calls Make() {
        Calls calls;
        for (int primitive = 0; primitive < 6; ++primitive) {
            AddAttribs(calls, 3);
            const GLenum mode = Number(10);
            calls.push_back([=] { glBegin(mode); });
            const int vertices = Number(4) ? Number(14) : 60 + Number(40);
            for (int i = 0; i < vertices; ++i) {
                AddAttribs(calls, Number(3));
                AddVertex(calls);
                if (!Number(25)) {
                    AddRarity(calls);
                }
            }
            AddAttribs(calls, Number(2));
            if (Number(12)) {
                calls.push_back([] { glEnd(); });
            }
        }
        calls.push_back([] { glEnd(); });
        return calls;
    }
    int Number(int below) { return int(random() % unsigned(below)); }

private:
    float Unit() { return float(Number(1000)) / 1000; }
    GLubyte Byte() { return GLubyte(Number(256)); }

    void AddVertex(Calls& calls) {
        const float x = 2 * Unit() - 1, y = 2 * Unit() - 1, z = Unit() / 2;
        switch (Number(8)) {
            case 0: return calls.push_back([=] { glVertex2f(x, y); });
            case 1: return calls.push_back([=] { glVertex2s(short(2 * x), short(2 * y)); });
            case 2: return calls.push_back([=] { glVertex3d(x, y, z); });
            case 3: return Number(5) ? AddVertex(calls) : calls.push_back([=] { glVertex4f(x, y, z, 2); });
            default: return calls.push_back([=] { glVertex3f(x, y, z); });
        }
    }
    void AddAttribs(Calls& calls, int count) {
        for (; count > 0; --count) {
            const float a = Unit(), b = Unit(), c = Unit();
            const GLubyte red = Byte(), green = Byte(), blue = Byte(), alpha = Byte();
            switch (Number(9)) {
                case 0: calls.push_back([=] { glColor3f(a, b, c); }); break;
                case 1: calls.push_back([=] { glColor4ub(red, green, blue, alpha); }); break;
                case 2: calls.push_back([=] { glColor3ub(red, green, blue); }); break;
                case 3: calls.push_back([=] { glColor4s(short(red << 7), short(green << 7), 0, 32767); }); break;
                case 4:
                case 5: calls.push_back([=] { glNormal3f(a, b, c + 0.1f); }); break;
                case 6: calls.push_back([=] { glTexCoord2f(a, b); }); break;
                case 7: calls.push_back([=] { SecondTexCoord(a, b); }); break;
                case 8: calls.push_back([=] { glTexCoord1i(red & 1); }); break;
            }
        }
    }
    void AddRarity(Calls& calls) {
        const float a = Unit(), b = Unit(), color[] = {a, b, Unit(), 1};
        switch (Number(7)) {
            case 0: return calls.push_back([=] { glEdgeFlag(a < 0.5f); });
            case 1: return calls.push_back([=] { glMaterialfv(GL_FRONT, GL_DIFFUSE, std::data(color)); });
            case 2: return calls.push_back([] { glCallList(100); });
            case 3: return calls.push_back([=] { glEvalCoord1f(a); });
            case 4: return calls.push_back([=] { glTexCoord4f(a, b, 0.3f, 2); });
            case 5: return calls.push_back([] { glTranslatef(9, 9, 9); });  // refused
            case 6: return calls.push_back([=] { glArrayElement(a < 0.5f); });
        }
    }

    std::mt19937 random;
};

void MakeTexture() {
    std::vector<uint32_t> texels(64);
    for (uint32_t i = 0; i < 64; ++i) {
        texels[i] = 0xFF404040 + i * 0x030201;
    }
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, 8, 8, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels.data());
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    glEnable(GL_TEXTURE_2D);
}

void Light() {
    glEnable(GL_LIGHTING);
    glEnable(GL_LIGHT0);
}

void CutOff() {
    const double plane[] = {1, 0, 0, 0.5};
    glClipPlane(GL_CLIP_PLANE0, plane);
    glEnable(GL_CLIP_PLANE0);
}

const struct {
    const char* name;
    void (*set)();
} States[] = {
    {"plain", [] {}},
    {"flat", [] { glShadeModel(GL_FLAT); }},
    {"lit", Light},
    {"tracked colour", [] { Light(), glEnable(GL_COLOR_MATERIAL); }},
    {"textured", MakeTexture},
    {"textured and lit", [] { MakeTexture(), Light(); }},
    {"outlines", [] { glPolygonMode(GL_FRONT_AND_BACK, GL_LINE); }},
    {"by the driver", CutOff},
    {"by the driver, tracked colour", [] { CutOff(), Light(), glEnable(GL_COLOR_MATERIAL); }},
    {"by the processor", [] { glDrawBuffer(GL_FRONT_AND_BACK); }},
    {"two colours", [] { glEnable(GL_COLOR_SUM_EXT); }},
};

struct Result {
    Picture picture;
    std::vector<float> values;  // current ones, and what feedback gave
    bool operator==(const Result&) const = default;
};

// Who makes the calls: the program, lists, both in turn, or the program while a list takes them up.
enum Way { ByCalls, ByLists, ByEvenLists, ByOddLists, WhileCompiled };

class Replay : public ChipTest {
protected:
    static Result Run(const Calls& calls, void (*set)(), Way way, GLenum mode) {
        TestWindow window({.client = {0, 0, 64, 64}});
        const float curve[] = {-1, 0, 0, 1, 0.5f, 0}, elements[] = {0.5f, 0.5f, -0.5f, 0};
        glMap1f(GL_MAP1_VERTEX_3, 0, 1, 3, 2, curve);
        glEnable(GL_MAP1_VERTEX_3);
        glVertexPointer(2, GL_FLOAT, 0, elements);
        glEnableClientState(GL_VERTEX_ARRAY);
        glNewList(100, GL_COMPILE);
        glColor3f(1, 1, 0.2f);
        glVertex2f(0.1f, 0.2f);
        glVertex2f(-0.1f, 0.3f);
        glEndList();
        set();

        constexpr size_t partSize = 23;
        const int parts = int((calls.size() + partSize - 1) / partSize);
        const auto make = [&](int part) {
            for (size_t i = size_t(part) * partSize; i < std::min(calls.size(), size_t(part + 1) * partSize); ++i) {
                calls[i]();
            }
        };
        const auto listed = [way](int part) { return way == ByLists || way == (part & 1 ? ByOddLists : ByEvenLists); };
        for (int part = 0; part < parts; ++part) {
            if (listed(part)) {
                glNewList(GLuint(part + 1), GL_COMPILE);
                make(part);
                glEndList();
            }
        }
        Result result;
        std::vector<float> feedback(100000, -1);
        glFeedbackBuffer(GLsizei(feedback.size()), GL_3D_COLOR_TEXTURE, feedback.data());
        glRenderMode(mode);
        if (way == WhileCompiled) {
            glNewList(200, GL_COMPILE_AND_EXECUTE);
        }
        for (int part = 0; part < parts; ++part) {
            listed(part) ? glCallList(GLuint(part + 1)) : make(part);
        }
        if (way == WhileCompiled) {
            glEndList();
        }
        result.values.push_back(float(glGetError()));
        feedback.resize(size_t(std::max(glRenderMode(GL_RENDER), 0)));
        for (GLenum name : {GL_CURRENT_COLOR, GL_CURRENT_NORMAL, GL_CURRENT_TEXTURE_COORDS, GL_EDGE_FLAG}) {
            float values[4] = {};
            glGetFloatv(name, values);
            result.values.insert(result.values.end(), values, values + 4);
        }
        result.values.insert(result.values.end(), feedback.begin(), feedback.end());
        result.picture = DrawnPicture();
        return result;
    }
};
FOR_EACH_CHIP(Replay);
FOR_OTHER_CHIPS(Replay);

TEST_P(Replay, IsWhatTheCallsDo) {
    unsigned seed = 0;
    for (const auto& state : States) {
        for (GLenum mode : {GL_RENDER, GL_RENDER, GL_FEEDBACK}) {
            const Calls calls = RandomCalls(++seed).Make();
            const Result expected = Run(calls, state.set, ByCalls, mode);
            for (Way way : {ByLists, seed & 1 ? ByEvenLists : ByOddLists, WhileCompiled}) {
                EXPECT_TRUE(Run(calls, state.set, way, mode) == expected) << state.name << seed << ", way " << way;
            }
        }
    }
}

}  // namespace
