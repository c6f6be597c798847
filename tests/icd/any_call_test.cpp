// Every entry point, called with whatever a program may pass: the driver obeys or refuses, and goes on.
#include <climits>
#include <cmath>
#include <random>
#include <string_view>
#include <tuple>

#include <GL/glext.h>

#include "support/chips.h"

namespace {

std::mt19937 Random(3);

template <class T> T OneOf(std::initializer_list<T> values) {
    return values.begin()[Random() % values.size()];
}

struct EnumRange {
    GLenum first, last;
};
constexpr EnumRange Faces = {GL_FRONT, GL_FRONT_AND_BACK}, Images = {GL_TEXTURE_1D, GL_TEXTURE_2D},
                    Formats = {GL_COLOR_INDEX, GL_LUMINANCE_ALPHA}, Types = {GL_BYTE, GL_FLOAT},
                    Factors = {GL_ZERO, GL_ONE}, StencilOps = {GL_KEEP, GL_DECR};

// What calls with several enums take, as random ones would hardly ever fit together. The first row holds whose text is
// part of the name.
constexpr struct {
    std::string_view text;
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

class Call {
public:
    Call(std::string_view name, std::string_view parameters) : name(name), parameters(parameters) {
        auto named = [name](const char* text) { return name.find(text) != name.npos; };
        sizes = parameters.find('*') != parameters.npos || named("Array") || named("Element") || named("PixelStore");
    }

    template <class Result, class... Arguments> void Do(Result(APIENTRY* procedure)(Arguments...)) {
        if (procedure) {
            std::apply(procedure, std::tuple<Arguments...>{Argument<Arguments>()...});
        }
    }

private:
    GLenum Enum() {
        const size_t index = enumCount++;
        for (const auto& row : EnumRows) {
            if (name.find(row.text) != name.npos && index < 3 && Random() % 16) {
                return row.ranges[index].first + Random() % (row.ranges[index].last - row.ranges[index].first + 1);
            }
        }
        return Random() % 2 ? 0xB00 + Random() % 0x300 : (Random() % 0x40 << 8) + Random() % 16;
    }

    template <class T> T Number() {
        if constexpr (std::is_floating_point_v<T>) {
            return Random() % 4 ? T(int(Random() % 2001) - 1000) / 500
                                : OneOf<T>({NAN, INFINITY, -INFINITY, T(3e38), T(1e-40), 0, T(-0.0), 4294967296});
        }
        return T(sizes || Random() % 4 ? int(Random() % 64) : OneOf({INT_MIN, INT_MAX, -1, 2049, 65536}));
    }

    template <class T> T Argument() {
        const std::string_view text = parameters.substr(0, parameters.find(','));
        parameters.remove_prefix(std::min(parameters.size(), text.size() + 1));
        using Target = std::remove_pointer_t<T>;
        using Value = std::remove_cv_t<Target>;
        if constexpr (!std::is_pointer_v<T>) {
            return text.find("GLenum") != text.npos ? T(Enum()) : Number<T>();
        } else if constexpr (std::is_pointer_v<Value>) {
            static void* list[64];
            for (void*& entry : list) {
                entry = Input;
            }
            return reinterpret_cast<T>(list);
        } else if constexpr (std::is_floating_point_v<Value> && std::is_const_v<Target>) {
            static Value values[16384];
            std::generate_n(values, 16, [this] { return Number<Value>(); });
            return values;
        } else {
            return reinterpret_cast<T>(std::is_const_v<Target> ? Input : Output);
        }
    }

    std::string_view name, parameters;
    bool sizes;  // numbers may say how much is read or written
    size_t enumCount = 0;
};

constexpr void (*Calls[])() = {
#define GL_FUNCTION(result, name, parameters, arguments) [] { Call(#name, #parameters).Do(name); },
#include "../platform/loader/gl_functions.inc"
#define ENTRY(slot, result, Name, parameters, arguments) \
    [] { Call(#Name, #parameters).Do(ExtensionProc<result(APIENTRY*) parameters>("gl" #Name)); },
#include "../src/icd/gl_entries.inc"
};

void Draw() {
    glBegin(Random() % 10);
    for (int i = Random() % 8; i > 0; --i) {
        Calls[Random() % std::size(Calls)]();
        glVertex2f(float(Random() % 200) / 100 - 1, float(Random() % 200) / 100 - 1);
    }
    glEnd();
}

void ChangeSomething(const TestWindow& window) {
    using Sim::ScreenFormat;
    const auto format = OneOf({ScreenFormat::Index8, ScreenFormat::Rgb555, ScreenFormat::Rgb565, ScreenFormat::Rgb888});
    switch (Random() % 6) {
        case 0: Sim::ChangeScreenMode(800, 600, format); break;
        case 1: Sim::ChangeScreenMode(1600, 1200, ScreenFormat::Xrgb8888); break;
        case 2: SetWindowPos(window.window, nullptr, 0, 0, Random() % 200, Random() % 200, SWP_NOMOVE); break;
        case 3: Sim::Fail(OneOf({"GlobalAlloc", "ExtEscape", "IDirectDraw7::CreateSurface", "GetDIBits"})); break;
        default: SwapBuffers(window.dc);
    }
}

class AnyCall : public ChipTest {};
FOR_EACH_CHIP(AnyCall);

TEST_P(AnyCall, DoesNoHarm) {
    std::generate(std::begin(Input), std::end(Input), [] { return Random() % 4096; });
    {
        TestWindow window({.client = {0, 0, 100, 100}});
        for (int i = 0; i < 60000; ++i) {
            Calls[Random() % std::size(Calls)]();
            if (i % 8 == 0) {
                Draw();
            }
            if (i % 64 == 0) {
                ChangeSomething(window);
                const GLenum error = glGetError();
                ASSERT_TRUE(!error || (error >= GL_INVALID_ENUM && error <= GL_OUT_OF_MEMORY)) << error;
            }
        }
        glEnd();
        for (const char* function : {"GlobalAlloc", "ExtEscape", "IDirectDraw7::CreateSurface", "GetDIBits"}) {
            Sim::StopFailing(function);
        }
    }
    Sim::ChangeScreenMode(1600, 1200, Sim::ScreenFormat::Xrgb8888);
    TestWindow window({.client = {0, 0, 100, 100}});
    glRectf(-0.5f, -0.5f, 0.5f, 0.5f);
    SwapBuffers(window.dc);
    EXPECT_EQ(window.ScreenPixel(50, 50), 0xFFFFFFu);
}

}  // namespace
