// What a vertex record takes from the current state: one procedure for each combination that the state can need.
#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "hwemit/hwemit.h"

template <bool Normal, bool Color, int Units> static void CopyAttribs(const GLContext* context, Vertex* vertex) {
    const CurrentAttribs& current = context->state.current;
    if constexpr (Normal) {
        memcpy(vertex->normal, current.normal, sizeof vertex->normal);
    }
    if constexpr (Color) {
        memcpy(vertex->frontColor, current.scaledColor, sizeof vertex->frontColor);
        vertex->packedColor = current.packedColor;
    }
    vertex->fogCoord = current.fogCoord;
    memcpy(vertex->texCoord, current.texCoord, sizeof current.texCoord[0] * Units);
}

// Lit with materials that follow the colour.
static void CopyAttribsTracked(const GLContext* context, Vertex* vertex) {
    CopyAttribs<true, true, MaxTextureUnits>(context, vertex);
    memcpy(vertex->generic[GenericColor], context->state.current.color, sizeof vertex->generic[0]);
}

static void CopyAttribsSecondary(const GLContext* context, Vertex* vertex) {
    const CurrentAttribs& current = context->state.current;
    CopyAttribs<true, true, MaxTextureUnits>(context, vertex);
    memcpy(vertex->frontSecondary, current.scaledSecondaryColor, sizeof vertex->frontSecondary);
    vertex->packedSecondary = current.packedSecondaryColor;
}

static void CopyAttribsProgram(const GLContext* context, Vertex* vertex) {
    CopyAttribsSecondary(context, vertex);
    vertex->normal[3] = 1;
    memcpy(vertex->generic, context->state.current.generic, sizeof vertex->generic);
}

static void CopyAttribsIndex(const GLContext* context, Vertex* vertex) {
    CopyAttribs<true, false, MaxTextureUnits>(context, vertex);
    vertex->frontColor[0] = context->state.current.index;
}

using CopyProc = void (*)(const GLContext*, Vertex*);
template <int Units>
static constexpr CopyProc CopyRow[4] = {CopyAttribs<false, false, Units>, CopyAttribs<true, false, Units>,
                                        CopyAttribs<false, true, Units>, CopyAttribs<true, true, Units>};

static CopyProc FindCopyProc(const GLContext* context) {
    static constexpr const CopyProc* rows[MaxTextureUnits + 1] = {CopyRow<0>, CopyRow<1>, CopyRow<2>, CopyRow<3>,
                                                                  CopyRow<4>};
    const uint32_t enables = context->state.enable.bits;
    const bool lighting = LightingOn(context);
    if (!context->visual.rgba) {
        return CopyAttribsIndex;
    }
    if (enables & EnableVertexProgram) {
        return CopyAttribsProgram;
    }
    if (enables & EnableColorSum && !lighting) {
        return CopyAttribsSecondary;
    }
    if (lighting && enables & EnableColorMaterial) {
        return CopyAttribsTracked;
    }
    const bool feedback = context->renderMode == GL_FEEDBACK;
    const bool normal =
        lighting || enables & EnableCullVertex || feedback || CoordinateNeeds(context) & VertexEyeNormal;
    const bool color = !lighting || enables & EnableColorMaterial || feedback;
    return rows[RecordTexCoordCount(context)][int(normal) + 2 * int(color)];
}

void PickBatchProcs(GLContext* context) {
    ImmediateBatch& batch = context->geometry.batch;
    batch.copyAttribs = FindCopyProc(context);
    batch.packAttribs = FindPackProc(HwContentOf(context), context->textures.activeCount);
}
