// Colours between the application's form and the stored one, which is scaled to the colour buffer's units. NaN
// stays NaN.
#include <algorithm>

#include "glcore/query_result.h"

// 2^32 - 1, as the rest of the driver rounds it.
static const float FloatToIntScale = BitsFloat(0x4F7FFFF7);

template <class T> void ScaleColor(const GLContext* context, float out[4], const T in[4]) {
    for (int i = 0; i < 4; ++i) {
        out[i] = float(Normalized(in[i]) * context->colorScales.scale[i]);
    }
}
template void ScaleColor(const GLContext*, float*, const GLfloat*);
template void ScaleColor(const GLContext*, float*, const GLint*);

template <class T> void ScaleClampColor(const GLContext* context, float out[4], const T in[4]) {
    ScaleColor(context, out, in);
    for (int i = 0; i < 4; ++i) {
        out[i] = std::clamp(out[i], 0.0f, context->colorScales.scale[i]);
    }
}
template void ScaleClampColor(const GLContext*, float*, const GLfloat*);
template void ScaleClampColor(const GLContext*, float*, const GLint*);

template <class T> void ClampColorUnit(float out[4], const T in[4]) {
    for (int i = 0; i < 4; ++i) {
        out[i] = std::clamp(float(Normalized(in[i])), 0.0f, 1.0f);
    }
}
template void ClampColorUnit(float*, const GLfloat*);
template void ClampColorUnit(float*, const GLint*);

void UnscaleColor(const GLContext* context, float out[4], const float in[4]) {
    for (int i = 0; i < 4; ++i) {
        out[i] = in[i] / context->colorScales.scale[i];  // the reciprocal would lose the last bit
    }
}

GLint UnitToInt(double value) {
    return Truncate<GLint>(std::floor(value * FloatToIntScale * 0.5));
}
