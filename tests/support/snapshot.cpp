/*
 * Reads OpenGL state for tests without a table of how many values each name has. A query writes
 * into a buffer filled with a marker value, and what still holds the marker at the end is cut off.
 * TakeSnapshot finds out by trial which names glGet answers, then reads those and the state of
 * lights, materials, clip planes and textures into one map. Differences compares two such maps as
 * text. The queries go to the context that is current on the calling thread.
 */
#include "support/snapshot.h"

#include <cmath>
#include <functional>

namespace {

// A query may write up to 100 values; the others stay as they are, which no state is.
template <class T> constexpr T Untouched = T(-987654);

template <class T> std::vector<T> Written(const std::function<void(T*)>& query) {
    std::vector<T> values(100, Untouched<T>);
    query(values.data());
    // Cut from the end only, so a query that writes three values gives a vector of three.
    while (!values.empty() && values.back() == Untouched<T>) {
        values.pop_back();
    }
    // Asking also takes the error away, so that probing an unknown name leaves nothing behind for
    // the next query or for the test. An error from before the query ends up here too, and then
    // fails the test because values were written.
    if (glGetError() != GL_NO_ERROR) {
        EXPECT_TRUE(values.empty());
    }
    return values;
}

std::string Hex(GLenum name) {
    char text[16];
    snprintf(text, sizeof text, "%X", name);
    return text;
}

}  // namespace

std::vector<float> Floats(GLenum name) {
    return Written<float>([=](float* values) { glGetFloatv(name, values); });
}

std::vector<int> Ints(GLenum name) {
    return Written<int>([=](int* values) { glGetIntegerv(name, values); });
}

std::vector<double> Doubles(GLenum name) {
    return Written<double>([=](double* values) { glGetDoublev(name, values); });
}

int Int(GLenum name) {
    // A name with no value or with several fails the test but still returns, with 0 or the first
    // value.
    const std::vector<int> values = Ints(name);
    EXPECT_EQ(values.size(), 1u) << Hex(name);
    return values.empty() ? 0 : values[0];
}

Snapshot TakeSnapshot() {
    // Found once and kept for the whole program, since the probe makes 0x9000 queries. The list is
    // that of the context that was current at the first call.
    static std::vector<GLenum> names;
    if (names.empty()) {
        for (GLenum name = 0; name < 0x9000; ++name) {
            if (!Floats(name).empty()) {
                names.push_back(name);
            }
        }
    }
    Snapshot snapshot;
    for (GLenum name : names) {
        snapshot[Hex(name)] = Floats(name);
    }
    auto add = [&snapshot](GLenum object, std::initializer_list<GLenum> parameters, auto query) {
        for (GLenum parameter : parameters) {
            // The ambient colour of the first light, for example, has the key "4000/1200".
            snapshot[Hex(object) + "/" + Hex(parameter)] =
                Written<float>([=](float* values) { query(object, parameter, values); });
        }
    };
    for (GLenum light = GL_LIGHT0; light <= GL_LIGHT7; ++light) {
        add(light,
            {GL_AMBIENT, GL_DIFFUSE, GL_SPECULAR, GL_POSITION, GL_SPOT_DIRECTION, GL_SPOT_EXPONENT, GL_SPOT_CUTOFF,
             GL_CONSTANT_ATTENUATION, GL_LINEAR_ATTENUATION, GL_QUADRATIC_ATTENUATION},
            glGetLightfv);
    }
    for (GLenum face : {GL_FRONT, GL_BACK}) {
        add(face, {GL_AMBIENT, GL_DIFFUSE, GL_SPECULAR, GL_EMISSION, GL_SHININESS, GL_COLOR_INDEXES}, glGetMaterialfv);
    }
    for (GLenum plane = GL_CLIP_PLANE0; plane <= GL_CLIP_PLANE5; ++plane) {
        // glGetClipPlane takes no parameter and writes doubles, so this gives it the shape that
        // add calls. The 0 serves only for the key, as in "3000/0".
        add(plane, {0}, [](GLenum plane, GLenum, float* values) {
            double equation[4];
            glGetClipPlane(plane, equation);
            std::copy_n(equation, 4, values);
        });
    }
    for (GLenum coord : {GL_S, GL_T, GL_R, GL_Q}) {
        add(coord, {GL_TEXTURE_GEN_MODE, GL_OBJECT_PLANE, GL_EYE_PLANE}, glGetTexGenfv);
    }
    add(GL_TEXTURE_ENV, {GL_TEXTURE_ENV_MODE, GL_TEXTURE_ENV_COLOR, GL_COMBINE_RGB}, glGetTexEnvfv);
    return snapshot;
}

std::string Differences(const Snapshot& before, const Snapshot& after) {
    std::string text;
    for (const auto& [name, values] : after) {
        const auto old = before.find(name);
        // Values are compared exactly, but printed with six decimals. A changed line width gives
        // "B21: 1.000000 -> 2.000000"; a name that is new has nothing before the arrow.
        if (old == before.end() || old->second != values) {
            text += name + ":";
            for (float value : old == before.end() ? std::vector<float>() : old->second) {
                text += " " + std::to_string(value);
            }
            text += " ->";
            for (float value : values) {
                text += " " + std::to_string(value);
            }
            text += "\n";
        }
    }
    return text;
}
