#include "swrast/corners.h"

#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "swrast/swrast.h"

// ---- Places --------------------------------------------------------------------------------------------------------

// Rounding in the clipper may have led a vertex astray. A NaN stays one.
static float KeepToViewport(const WindowTransform& window, int axis, float value) {
    const float reach = std::fabs(window.scale[axis]) + LineOvershoot;
    return std::min(std::max(value, window.center[axis] - reach), window.center[axis] + reach);
}

// The chip rounds places before it finds the depths between them.
static float RoundAsChip(float value) {
    const float steps = ChipFamily == 2048 && Config.snap6Mode ? 64 : 16;
    const float moved = value * steps + 0.5f, whole = float(int(moved));  // std::floor would be a call
    return (whole - float(whole > moved)) / steps;
}

static bool IsPlace(float value) {
    return std::fabs(value) < 0x1000000;
}

bool PlaceCorner(const GLContext* context, const Vertex* vertex, Corner& corner) {
    const float* place = vertex->window;
    if (!IsPlace(place[0]) || !IsPlace(place[1]) || !std::isfinite(place[2])) {
        return false;
    }
    const WindowTransform& window = context->window;
    corner.x = KeepToViewport(window, 0, place[0]);
    corner.y = KeepToViewport(window, 1, place[1]);
    // The processor draws into no larger image.
    if (DrawsBesideChip(context)) {
        corner.x = RoundAsChip(corner.x);
        corner.y = ToOwnRow(context, RoundAsChip(corner.y)) - RowNudge(window);
    } else {
        corner.y = ToOwnRow(context, corner.y);
    }
    corner.z = FragmentZ(context, place[2]);
    return true;
}

void AddressSpan(GLContext* context, int x, int y) {
    SpanState& span = context->raster.span;
    const BufferState& buffers = context->buffers;
    if (HasMode(context, RMF_DEPTH)) {
        span.depthAddress = PixelAddress(context, buffers.depth, x, y);
    }
    if (HasMode(context, RMF_STENCIL)) {
        span.stencilAddress = StencilAddress(context, x, y);
    }
}

// ---- Values --------------------------------------------------------------------------------------------------------

VaryingQuads::VaryingQuads(const GLContext* context)
    : first(HasMode(context, RMF_INTERP_COLOR) ? ColorQuad : FogQuad), end(FogQuad) {
    if (HasMode(context, RMF_TEXTURE)) {
        end = TexCoordQuad + context->textures.activeCount;
    } else if (FindFogMethod(context) >= FogMethod::Factors) {
        end = SecondaryQuad;
    }
}

void BufferColor(const GLContext* context, const float (*colors)[4], float out[4]) {
    for (int i = 0; i < 4; ++i) {
        out[i] = colors[0][i] * context->colorScales.toBuffer[i];
    }
}

void SecondaryColor(const GLContext* context, const float (*colors)[4], float out[3]) {
    for (int i = 0; i < 3; ++i) {
        out[i] = colors[2][i] * context->colorScales.toBuffer[i];
    }
}

void AddSecondary(const GLContext* context, const float secondary[3], float color[4]) {
    const SwColorBuffer& buffer = context->buffers.front;
    for (int i = 0; i < 3 && HasMode(context, RMF_COLOR_SUM); ++i) {
        color[i] = std::min(color[i] + secondary[i], buffer.max[i]);
    }
}

float FogFactorOf(GLContext* context, const Vertex* vertex) {
    return vertex->flags & VertexFog ? vertex->fog : context->geometry.procs.fogFactor(context, vertex);
}

void FillCornerValues(GLContext* context, const Vertex* vertex, const float (*colors)[4], Corner& corner) {
    corner.values = {};  // whole quads are interpolated
    if (HasMode(context, RMF_INTERP_COLOR)) {
        BufferColor(context, colors, corner.values.color);
    }
    switch (FindFogMethod(context)) {
        case FogMethod::None: break;
        case FogMethod::Vertices: BlendBufferFog(context, corner.values.color, FogFactorOf(context, vertex)); break;
        case FogMethod::Factors: corner.values.fog = FogFactorOf(context, vertex) * vertex->inverseW; break;
        case FogMethod::Distances: corner.values.fog = FogDistance(context, vertex) * vertex->inverseW; break;
    }
    corner.values.inverseW = vertex->inverseW;
    if (HasMode(context, RMF_TEXTURE)) {
        SecondaryColor(context, colors, corner.values.secondary);
        const float weight = HasMode(context, RMF_PERSPECTIVE) ? vertex->inverseW : 1;
        for (int unit = 0; unit < context->textures.activeCount; ++unit) {
            for (int i = 0; i < 4; ++i) {
                corner.values.texCoord[unit][i] = vertex->texCoord[unit][i] * weight;
            }
        }
    }
}
