// Every entry point, called with whatever a program may pass: the driver obeys or refuses, and goes on.
#include <climits>
#include <cmath>
#include <random>
#include <string_view>
#include <tuple>

#include <GL/glext.h>

#include "support/chips.h"

namespace {

// The fixed seed repeats the same calls on each run. All tests here share the generator and none
// seeds it again, so one draw more or less changes all that follows, and a chip tested alone gets
// other calls than after another chip.
std::mt19937 Random(3);

// A value listed twice comes up twice as often. The list must not be empty, as it would divide by
// zero.
template <class T> T OneOf(std::initializer_list<T> values) {
    return values.begin()[Random() % values.size()];
}

// Both ends belong to the range, and last must not lie below first, as the unsigned difference
// would wrap.
struct EnumRange {
    GLenum first, last;
};
// Ranges follow the numbers, not the meaning: Faces runs from 0x404 to 0x408 and so includes
// GL_LEFT and GL_RIGHT, which are no material faces.
constexpr EnumRange Faces = {GL_FRONT, GL_FRONT_AND_BACK}, Images = {GL_TEXTURE_1D, GL_TEXTURE_2D},
                    Formats = {GL_COLOR_INDEX, GL_LUMINANCE_ALPHA}, Types = {GL_BYTE, GL_FLOAT},
                    Factors = {GL_ZERO, GL_ONE}, StencilOps = {GL_KEEP, GL_DECR};

// What calls with several enums take, as random ones would hardly ever fit together. The first row holds whose text is
// part of the name.
constexpr struct {
    // Found anywhere in the name, so a longer text must stand before one that it contains:
    // LightModel before Light, ColorMaterial before Material.
    std::string_view text;
    // One range for each enum of the call, in order. A range left out is {0, 0} and yields 0.
    EnumRange ranges[3];
} EnumRows[] = {
    {"ColorMaterial", {Faces, {GL_AMBIENT, GL_SPECULAR}}},
    {"Material", {Faces, {GL_EMISSION, GL_COLOR_INDEXES}}},
    {"LightModel", {{GL_LIGHT_MODEL_LOCAL_VIEWER, GL_LIGHT_MODEL_AMBIENT}}},
    {"Light", {{GL_LIGHT0, GL_LIGHT7}, {GL_AMBIENT, GL_QUADRATIC_ATTENUATION}}},
    {"Hint", {{GL_PERSPECTIVE_CORRECTION_HINT, GL_FOG_HINT}, {GL_DONT_CARE, GL_NICEST}}},
    {"PolygonMode", {Faces, {GL_POINT, GL_FILL}}},
    {"BlendFunc", {Factors, Factors}},
    {"StencilOp", {StencilOps, StencilOps, StencilOps}},
    {"TexParameter", {Images, {GL_TEXTURE_MAG_FILTER, GL_TEXTURE_WRAP_T}}},
    {"TexEnv", {{GL_TEXTURE_ENV, GL_TEXTURE_ENV}, {GL_TEXTURE_ENV_MODE, GL_TEXTURE_ENV_COLOR}}},
    {"TexGen", {{GL_S, GL_Q}, {GL_TEXTURE_GEN_MODE, GL_EYE_PLANE}}},
    {"TexImage", {Images, Formats, Types}},
    {"TexSubImage", {Images, Formats, Types}},
    {"Pixels", {Formats, Types}},
    {"Elements", {{GL_POINTS, GL_POLYGON}, Types}},
};

// Large enough for what a call reads or writes by its numbers, where those are small.
uint32_t Input[4 << 20], Output[4 << 20];

// Makes one random call from a function's type and the text of its parameter list. Each argument
// takes its piece off the front of the text, so an object serves for a single call.
class Call {
public:
    Call(std::string_view name, std::string_view parameters) : name(name), parameters(parameters) {
        auto named = [name](const char* text) { return name.find(text) != name.npos; };
        // Numbers stay small where a call has a pointer, draws from arrays set earlier, or changes
        // how later images are read. A count of INT_MAX would run far past Input and Output.
        sizes = parameters.find('*') != parameters.npos || named("Array") || named("Element") || named("PixelStore") ||
                named("EvalMesh");
    }

    template <class Result, class... Arguments> void Do(Result(APIENTRY* procedure)(Arguments...)) {
        if (procedure) {
            // The braces matter: they evaluate the arguments from left to right, as Argument needs
            // to keep types and text in step. Parentheses would leave the order open.
            std::apply(procedure, std::tuple<Arguments...>{Argument<Arguments>()...});
        }
    }

private:
    GLenum Enum() {
        const size_t index = enumCount++;
        for (const auto& row : EnumRows) {
            // Each matching row is passed over once in 16 times; the search then goes on to later
            // rows and at last to the random values below. The index check covers calls with more
            // than three enums.
            if (name.find(row.text) != name.npos && index < 3 && Random() % 16) {
                return row.ranges[index].first + Random() % (row.ranges[index].last - row.ranges[index].first + 1);
            }
        }
        // Half of the values lie in 0xB00 to 0xDFF, where much of the GL state has its names. The
        // others have a high byte up to 0x3F and a low one up to 15: 0x14 and 6 give 0x1406,
        // GL_FLOAT.
        return Random() % 2 ? 0xB00 + Random() % 0x300 : (Random() % 0x40 << 8) + Random() % 16;
    }

    template <class T> T Number() {
        if constexpr (std::is_floating_point_v<T>) {
            const bool wild = Random() % 4 == 0 && name.find("PixelStore") == name.npos;  // a size, too
            // Tame values run from -2 to 2 in steps of 0.002. The cast to int comes before the
            // subtraction, which would wrap in unsigned numbers. Among the wild ones, 1e-40 is
            // denormal as a float and 4294967296 is the first value too large for 32 bits.
            return wild ? OneOf<T>({NAN, INFINITY, -INFINITY, T(3e38), T(1e-40), 0, T(-0.0), 4294967296})
                        : T(int(Random() % 2001) - 1000) / 500;
        }
        // One integer in four is extreme, unless it may be a size. Narrow types cut it down: 65536
        // becomes 0 in 16 bits.
        return T(sizes || Random() % 4 ? int(Random() % 64) : OneOf({INT_MIN, INT_MAX, -1, 2049, 65536}));
    }

    template <class T> T Argument() {
        const std::string_view text = parameters.substr(0, parameters.find(','));
        // The comma goes with its parameter. The last one has none, and removing more than is left
        // would be undefined, hence the minimum.
        parameters.remove_prefix(std::min(parameters.size(), text.size() + 1));
        using Target = std::remove_pointer_t<T>;
        using Value = std::remove_cv_t<Target>;
        if constexpr (!std::is_pointer_v<T>) {
            // Only the text can tell an enum from a number, as GLenum and GLuint are the same type
            // to the compiler.
            return text.find("GLenum") != text.npos ? T(Enum()) : Number<T>();
        } else if constexpr (std::is_pointer_v<Value>) {
            // With a pointer among the parameters a count is at most 63, so 64 entries suffice.
            // They are filled anew each time, as a call may have written pointers here.
            static void* list[64];
            for (void*& entry : list) {
                entry = Input;
            }
            return reinterpret_cast<T>(list);
        } else if constexpr (std::is_floating_point_v<Value> && std::is_const_v<Target>) {
            // Input's small integers would read as floats next to zero, so the first 16 values,
            // enough for a matrix, are drawn afresh. The rest stay zero.
            static Value values[16384];
            std::generate_n(values, 16, [this] { return Number<Value>(); });
            return values;
        } else {
            // GL keeps some of these pointers after the call, as for vertex arrays and the
            // feedback buffer, so the memory must outlast it.
            return reinterpret_cast<T>(std::is_const_v<Target> ? Input : Output);
        }
    }

    std::string_view name, parameters;
    bool sizes;  // numbers may say how much is read, written or drawn
    // Enums handed out so far, which selects the range in a row.
    size_t enumCount = 0;
};

// Each line of the two lists becomes a lambda without captures, which converts to a plain function
// pointer. Those of the second list look up their procedure at each call, and Do passes over a
// null one.
constexpr void (*Calls[])() = {
#define GL_FUNCTION(result, name, parameters, arguments) [] { Call(#name, #parameters).Do(name); },
#include "../platform/loader/gl_functions.inc"
#define ENTRY(slot, result, Name, parameters, arguments) \
    [] { Call(#Name, #parameters).Do(ExtensionProc<result(APIENTRY*) parameters>("gl" #Name)); },
#include "../src/icd/gl_entries.inc"
};

void Draw() {
    // Modes 0 to 9 are all the primitives, from GL_POINTS to GL_POLYGON.
    glBegin(Random() % 10);
    for (int i = Random() % 8; i > 0; --i) {
        Calls[Random() % std::size(Calls)]();
        glVertex2f(float(Random() % 200) / 100 - 1, float(Random() % 200) / 100 - 1);
    }
    glEnd();
}

// What random calls hardly ever bring about, as it takes several that fit together.
constexpr void (*Preparations[])() = {
    [] {
        const GLsizei width = 1 << Random() % 7, height = 1 << Random() % 7;
        const auto target = OneOf<GLenum>({GL_TEXTURE_1D, GL_TEXTURE_2D, GL_TEXTURE_3D, GL_TEXTURE_CUBE_MAP});
        // 3 and 4 are component counts in the old style. Some pairs cannot work, such as a depth
        // format with a colour source, and are to be refused.
        const auto format = OneOf<GLenum>({3, 4, GL_ALPHA8, GL_LUMINANCE, GL_INTENSITY8, GL_RGB5, GL_COMPRESSED_RGBA,
                                           GL_COMPRESSED_RGB, GL_DEPTH_COMPONENT24, GL_COLOR_INDEX8_EXT});
        const auto source = OneOf<GLenum>({GL_RGBA, GL_BGRA, GL_LUMINANCE, GL_RGB});
        const auto image3D = ExtensionProc<PFNGLTEXIMAGE3DPROC>("glTexImage3D");
        // Sides are halved per level without a minimum of 1: 32 ends at 1, 64 stops at 2, and 4
        // reaches 0 at level 3. So complete, incomplete and empty images all occur.
        for (int i = 0; i < 6; ++i) {
            switch (target) {
                case GL_TEXTURE_1D: glTexImage1D(target, i, format, width >> i, 0, source, GL_FLOAT, Input); break;
                case GL_TEXTURE_3D:
                    image3D(target, i, format, width >> i, height >> i, 4 >> i, 0, source, GL_UNSIGNED_BYTE, Input);
                    break;
                case GL_TEXTURE_CUBE_MAP:
                    // Here i counts the six faces, not levels, and both sides are the width, as
                    // faces must be square.
                    glTexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + GLenum(i), 0, format, width, width, 0, source,
                                 GL_UNSIGNED_BYTE, Input);
                    break;
                default: glTexImage2D(target, i, format, width >> i, height >> i, 0, source, GL_FLOAT, Input);
            }
        }
        glTexParameteri(target, GL_TEXTURE_MIN_FILTER, Random() % 2 ? GL_LINEAR : GL_NEAREST_MIPMAP_LINEAR);
        glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, OneOf({GL_MODULATE, GL_DECAL, GL_BLEND, GL_COMBINE, GL_ADD}));
        glEnable(target);
    },
    [] {
        // S and T only, as GL refuses GL_SPHERE_MAP for R and Q.
        glTexGeni(GL_S + Random() % 2, GL_TEXTURE_GEN_MODE, OneOf({GL_OBJECT_LINEAR, GL_EYE_LINEAR, GL_SPHERE_MAP}));
        glEnable(GL_TEXTURE_GEN_S + Random() % 2);
    },
    [] {
        // The last program lacks its END and must be refused; vertex programs are enabled all the
        // same.
        const std::string_view text = OneOf<std::string_view>(
            {"!!ARBvp1.0 MOV result.position, vertex.position; MOV result.color, vertex.color; END",
             "!!ARBvp1.0 ATTRIB p = vertex.position; PARAM m[4] = {state.matrix.mvp}; TEMP t; DP4 t.x, p, m[0];"
             "DP4 t.y, p, m[1]; DP4 t.zw, p, m[3]; EX2 t.z, t.x; MOV result.position, t;"
             "MOV result.texcoord[0], program.env[3]; END",
             "!!ARBvp1.0 MOV result.position, vertex.position"});
        ExtensionProc<PFNGLPROGRAMSTRINGARBPROC>("glProgramStringARB")(
            GL_VERTEX_PROGRAM_ARB, GL_PROGRAM_FORMAT_ASCII_ARB, GLsizei(text.size()), text.data());
        glEnable(GL_VERTEX_PROGRAM_ARB);
    },
    [] {
        // Positions are listed twice, as without them the other arrays draw nothing.
        const auto array =
            OneOf<GLenum>({GL_VERTEX_ARRAY, GL_VERTEX_ARRAY, GL_NORMAL_ARRAY, GL_COLOR_ARRAY, GL_TEXTURE_COORD_ARRAY});
        // 0 means tightly packed; 50 puts every other vertex at an address that is no multiple of
        // 4.
        const GLsizei stride = OneOf({0, 16, 36, 50});
        switch (array) {
            case GL_VERTEX_ARRAY: glVertexPointer(2 + Random() % 3, GL_FLOAT, stride, Input); break;
            case GL_NORMAL_ARRAY: glNormalPointer(GL_BYTE, stride, Input); break;
            case GL_COLOR_ARRAY: glColorPointer(3 + Random() % 2, GL_UNSIGNED_BYTE, stride, Input); break;
            default: glTexCoordPointer(1 + Random() % 4, GL_SHORT, stride, Input);
        }
        glEnableClientState(array);
    },
    [] { glDrawArrays(Random() % 10, Random() % 100, Random() % 100); },
    [] {
        // Input holds numbers below 4096, so even index 4095 with stride 50 reads near byte
        // 204750, well inside its 16 MB.
        glDrawElements(Random() % 10, Random() % 100, OneOf<GLenum>({GL_UNSIGNED_SHORT, GL_UNSIGNED_INT}), Input);
    },
    [] {
        // The list stays open, so that the calls after it are compiled until something ends it.
        // With only four names, glCallList often finds a list.
        glNewList(1 + Random() % 4, OneOf<GLenum>({GL_COMPILE, GL_COMPILE_AND_EXECUTE}));
    },
    [] { glEndList(), glCallList(1 + Random() % 4); },
    [] {
        glRenderMode(OneOf<GLenum>({GL_RENDER, GL_RENDER, GL_FEEDBACK, GL_SELECT}));
    },
    [] {
        static GLuint results[1000];
        // Back to rendering first, as GL refuses a new buffer while the mode that uses it is on.
        glRenderMode(GL_RENDER), glSelectBuffer(Random() % 1000, results);
        glFeedbackBuffer(Random() % 1000, Random() % 2 ? GL_3D : GL_4D_COLOR_TEXTURE,
                         reinterpret_cast<float*>(results));
    },
    [] {
        for (int i = 0; i < 3; ++i) {
            glEnable(OneOf<GLenum>({GL_LIGHTING,        GL_LIGHT0,      GL_LIGHT1,         GL_COLOR_MATERIAL,
                                    GL_NORMALIZE,       GL_FOG,         GL_BLEND,          GL_DEPTH_TEST,
                                    GL_STENCIL_TEST,    GL_ALPHA_TEST,  GL_SCISSOR_TEST,   GL_LINE_STIPPLE,
                                    GL_POLYGON_STIPPLE, GL_LINE_SMOOTH, GL_POINT_SMOOTH,   GL_POLYGON_OFFSET_FILL,
                                    GL_CLIP_PLANE0,     GL_CLIP_PLANE3, GL_COLOR_LOGIC_OP, GL_CULL_FACE}));
        }
        glLightModeli(GL_LIGHT_MODEL_TWO_SIDE, Random() % 2), glPointSize(Random() % 9), glLineWidth(Random() % 9);
    },
    [] {
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | OneOf({0, GL_STENCIL_BUFFER_BIT, GL_ACCUM_BUFFER_BIT}));
    },
    [] {
        glCopyPixels(0, 0, 50, 50, OneOf<GLenum>({GL_COLOR, GL_DEPTH, GL_STENCIL}));
    },
    [] {
        glCopyTexImage2D(GL_TEXTURE_2D, 0, OneOf<GLenum>({GL_RGB, GL_ALPHA}), 0, 0, 64, 32, 0);
    },
    [] {
        glAccum(OneOf<GLenum>({GL_LOAD, GL_ACCUM, GL_MULT, GL_RETURN}), 0.5f);
    },
    [] { glLoadIdentity(), glRasterPos2f(-0.5f, 0.5f), glDisable(GL_CULL_FACE), glColorMask(1, 1, 1, 1); },
    [] {
        const float points[4][3] = {{-1, -1, 0}, {1, -1, 0.5f}, {-1, 1, 0}, {1, 1, 0}};
        glMap2f(GL_MAP2_VERTEX_3, 0, 1, 3, 2, 0, 1, 6, 2, points[0]);
        // The mesh always runs to column 5 and row 3, so a grid of fewer than 5 columns is
        // evaluated beyond the end of the map.
        glEnable(GL_MAP2_VERTEX_3), glMapGrid2f(1 + Random() % 9, 0, 1, 3, 0, 1), glEvalMesh2(GL_FILL, 0, 5, 0, 3);
    },
};

void ChangeSomething(const TestWindow& window) {
    using Sim::ScreenFormat;
    const auto format = OneOf({ScreenFormat::Index8, ScreenFormat::Rgb555, ScreenFormat::Rgb565, ScreenFormat::Rgb888});
    switch (Random() % 6) {
        case 0: Sim::ChangeScreenMode(800, 600, format); break;
        case 1: Sim::ChangeScreenMode(1600, 1200, ScreenFormat::Xrgb8888); break;
        case 2: SetWindowPos(window.window, nullptr, 0, 0, Random() % 200, Random() % 200, SWP_NOMOVE); break;
        // The failure outlasts this function. DoesNoHarm ends it by name, so a name added here
        // must be added there too.
        case 3: Sim::Fail(OneOf({"GlobalAlloc", "ExtEscape", "IDirectDraw7::CreateSurface", "GetDIBits"})); break;
        default: SwapBuffers(window.dc);
    }
}

class AnyCall : public ChipTest {};
FOR_EACH_CHIP(AnyCall);
FOR_OTHER_CHIPS(AnyCall);

TEST_P(AnyCall, DoesNoHarm) {
    // Small values, as calls also read counts and indices from here.
    std::generate(std::begin(Input), std::end(Input), [] { return Random() % 4096; });
    for (int round = 0; round < 40; ++round) {  // each begins with a context in order
        TestWindow window({.client = {0, 0, 100, 100}});
        // A round makes 400 calls, 50 primitives, 25 preparations and 7 changes; all kinds come
        // together at i = 0.
        for (int i = 0; i < 400; ++i) {
            Calls[Random() % std::size(Calls)]();
            if (i % 8 == 0) {
                Draw();
            }
            if (i % 16 == 0) {
                Preparations[Random() % std::size(Preparations)]();
            }
            if (i % 64 == 0) {
                ChangeSomething(window);
                const GLenum error = glGetError();
                ASSERT_TRUE(!error || (error >= GL_INVALID_ENUM && error <= GL_OUT_OF_MEMORY)) << error;
            }
        }
        // A random glBegin may still be open, and the driver does not release a context inside a
        // primitive.
        glEnd();
        for (const char* function : {"GlobalAlloc", "ExtEscape", "IDirectDraw7::CreateSurface", "GetDIBits"}) {
            Sim::StopFailing(function);
        }
        Sim::ChangeScreenMode(1600, 1200, Sim::ScreenFormat::Xrgb8888);
    }
    // After all rounds a new window must still draw: the white square covers pixels 25 to 75, with
    // the tested one in its middle.
    TestWindow window({.client = {0, 0, 100, 100}});
    glRectf(-0.5f, -0.5f, 0.5f, 0.5f);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(50, 50), 0xFFFFFFu);
}

}  // namespace
