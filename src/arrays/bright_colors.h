// Colours above 1: materials that follow them lose their strength where the chip takes them packed.
#pragma once

#include "arrays/elements.h"
#include "arrays/vertex_words.h"
#include "glcore/glcore.h"

// For each draw, of which most have none: no test before the last element.
template <class T, class Elements>
[[gnu::noinline]] bool HaveBrightColors(const VertexArrayRecord& colors, const Elements& elements) {
    const ActiveArray array = {colors.pointer, colors.stride};
    T brightest = 0;
    for (GLsizei i = 0; i < elements.count; ++i) {
        const uint8_t* color = array.At(elements[i]);
        for (size_t j = 0; j < 3; ++j) {
            brightest = std::max(Load<T>(color + j * sizeof(T)), brightest);
        }
    }
    return brightest > 1;
}

template <class Elements> bool HaveBrightColors(const GLContext* context, const Elements& elements) {
    const ArrayState& arrays = context->arrays;
    if (!arrays.colorsAreFloats || !LightsByColor(context)) {
        return false;
    }
    const VertexArrayRecord& colors = arrays.client.color;
    return colors.type == GL_DOUBLE ? HaveBrightColors<double>(colors, elements)
                                    : HaveBrightColors<float>(colors, elements);
}

// The chip would light all vertices by a current colour above 1. As long as this lives, it gives way to their own.
class OwnColors {
public:
    explicit OwnColors(GLContext* context) : context(context) {
        const ClientArrayState& client = context->arrays.client;
        if (LightsByColor(context) && IsBright(context->state.current.color) &&
            ArrayInUse(client.color, client.enabledMask & ArrayColor)) {
            GiveWay();
        }
    }
    ~OwnColors() {
        if (replaced) {
            SetCurrentColor(context, color, packedColor);
        }
    }
    OwnColors(const OwnColors&) = delete;

private:
    [[gnu::noinline]] void GiveWay() {
        static constexpr float white[4] = {1, 1, 1, 1};
        replaced = true;
        packedColor = context->state.current.packedColor;
        memcpy(color, context->state.current.color, sizeof color);
        SetCurrentColor(context, white, ~0u);
        ValidatePending(context);
    }

    GLContext* context;
    bool replaced = false;
    float color[4];
    uint32_t packedColor;
};
