// What a query found, and its conversion to the type that the application asked for.
#pragma once

#include <algorithm>

#include "glcore/glcore.h"

// -1 to 1 onto the whole range of an integer, as queries answer colours.
GLint UnitToInt(double value);

class QueryResult {
public:
    enum Kind {
        None,             // the name isn't one
        FloatValues,      // as an integer rounded
        TruncatedFloats,  // as an integer cut off
        IntValues,
        BoolValues,
        ColorValues,   // -1 to 1 onto the range of an integer
        ScaledColors,  // the same, and floats as they were set
    };

    // Each takes the values and answers true, so that a query is one line.
    bool Float(float value) { return Floats(&value, 1); }
    bool Floats(const float* values, int count) { return SetFloats(FloatValues, values, count); }
    bool Truncated(float value) { return SetFloats(TruncatedFloats, &value, 1); }
    bool Color(const float* values, int count = 4) { return SetFloats(ColorValues, values, count); }
    // A colour kept in colour-buffer units.
    bool UnscaledColor(const GLContext* context, const float* values) {
        kind = ScaledColors;
        count = 4;
        for (int i = 0; i < 4; ++i) {
            reals[i] = double(values[i]) * context->colorScales.inverse[i];
            reals[i + 4] = values[i] / context->colorScales.scale[i];
        }
        return true;
    }
    bool Int(int64_t value) {
        const auto word = static_cast<int32_t>(value);
        return Ints(&word, 1);
    }
    bool Ints(const int32_t* values, int newCount) {
        kind = IntValues;
        count = newCount;
        std::copy_n(values, count, ints);
        return true;
    }
    bool Bool(bool value) {
        kind = BoolValues;
        count = 1;
        ints[0] = value;
        return true;
    }
    bool Bools(const uint8_t* values, int newCount) {
        kind = BoolValues;
        count = newCount;
        std::transform(values, values + count, ints, [](uint8_t value) { return value != 0; });
        return true;
    }

    // Writes the values as the application's type; records an invalid enumerant, and writes nothing, for no result.
    template <class T> void Write(T* out) const {
        if (kind == None) {
            return SetGLError(GL_INVALID_ENUM);
        }
        for (int i = 0; i < count; ++i) {
            out[i] = Value<T>(i);
        }
    }

private:
    bool SetFloats(Kind newKind, const float* values, int newCount) {
        kind = newKind;
        count = newCount;
        std::copy_n(values, count, reals);
        return true;
    }

    template <class T> T Value(int i) const {
        const bool isInteger = kind == IntValues || kind == BoolValues;
        if constexpr (std::is_same_v<T, GLboolean>) {
            return isInteger ? ints[i] != 0 : reals[i] != 0;
        } else if constexpr (std::is_same_v<T, GLint>) {
            return isInteger                 ? ints[i]
                   : kind >= ColorValues     ? UnitToInt(reals[i])
                   : kind == TruncatedFloats ? Truncate<GLint>(reals[i])
                                             : Round<GLint>(reals[i]);
        } else {
            return isInteger ? T(ints[i]) : T(float(reals[kind == ScaledColors ? i + 4 : i]));
        }
    }

    Kind kind = None;
    int count = 0;
    union {
        double reals[16];
        int32_t ints[4];
    };
};

// What glIsEnabled answers; false for a name that isn't a switch.
bool GetSwitch(GLContext* context, GLenum cap, QueryResult& result);
