// Colours between the application's form and the stored one, which is scaled to the colour buffer's units.
#include "glcore/glcore.h"

// 2 / 2^32 and its counterpart, as the rest of the driver rounds them.
static const float IntToFloatScale = BitsFloat(0x2F800005);
static const float FloatToIntScale = BitsFloat(0x4F7FFFF7);

// The comparisons let a NaN through.
static float Clamp(float value, float high) {
    if (value < 0) {
        return 0;
    }
    return value > high ? high : value;
}

static float IntToUnit(GLint value) {
    return float((2.0 * value + 1) * IntToFloatScale);
}

void ScaleColor(const GLContext* context, float out[4], const float in[4]) {
    for (int i = 0; i < 4; ++i) {
        out[i] = in[i] * context->colorScales.scale[i];
    }
}

void ScaleClampColor(const GLContext* context, float out[4], const float in[4]) {
    ScaleColor(context, out, in);
    ClampColorToScale(context, out, out);
}

void ClampColorToScale(const GLContext* context, float out[4], const float in[4]) {
    for (int i = 0; i < 4; ++i) {
        out[i] = Clamp(in[i], context->colorScales.scale[i]);
    }
}

void ClampColorUnit(float out[4], const float in[4]) {
    for (int i = 0; i < 4; ++i) {
        out[i] = Clamp(in[i], 1);
    }
}

void IntColorToScaledColorUnclamped(const GLContext* context, float out[4], const GLint in[4]) {
    for (int i = 0; i < 4; ++i) {
        out[i] = float((2.0 * in[i] + 1) * IntToFloatScale * context->colorScales.scale[i]);
    }
}

void IntColorToScaledColor(const GLContext* context, float out[4], const GLint in[4]) {
    IntColorToScaledColorUnclamped(context, out, in);
    ClampColorToScale(context, out, out);
}

void IntColorToUnitColor(float out[4], const GLint in[4]) {
    for (int i = 0; i < 4; ++i) {
        out[i] = Clamp(IntToUnit(in[i]), 1);
    }
}

void UnscaleColor(const GLContext* context, float out[4], const float in[4]) {
    for (int i = 0; i < 4; ++i) {
        out[i] = in[i] * context->colorScales.inverse[i];
    }
}

GLint UnitToInt(double value) {
    return Truncate<GLint>(std::floor(value * FloatToIntScale * 0.5));
}
