// Whether the chip transforms vertices, and what the driver computes for it all the same.
#include <bit>

#include "device/device.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwback/validators.h"
#include "texture/texture.h"

// Looks at the coordinates of a unit in use; true when they have a q that matters.
static bool ExamineUnit(GLContext* context, int unit, bool wasProjective) {
    constexpr uint32_t texGen = EnableTexGenS | EnableTexGenT | EnableTexGenR | EnableTexGenQ;
    HwState& hw = context->hw;
    const uint32_t enables = context->state.enable.texUnits[unit];
    const Matrix& matrix = context->matrices.texture[unit].top->matrix;
    hw.vertexStageOn |= enables & texGen || matrix.type != MATRIX_IDENTITY;
    for (int coordinate = 0; coordinate < 4; ++coordinate) {
        if (enables & EnableTexGenS << coordinate) {
            hw.vertexStageNeeds |= TexGenNeeds(context->state.texture.units[unit].texGen[coordinate].mode);
        }
    }
    if (context->state.enable.bits & EnableVertexProgram) {
        return context->programs.projectedUnits >> unit & 1;
    }
    // Vertices of the open primitive may wait that need it.
    const bool waits = wasProjective && context->validation.beginState == InsideBegin;
    const ArrayState& arrays = context->arrays;
    return waits || (arrays.unitsWithQ & arrays.projectedUnits) >> unit & 1 || enables & EnableTexGenQ ||
           HasPerspective(matrix) || context->state.current.texCoord[unit][3] != 1;
}

void ChooseTextureUnits(GLContext* context) {
    HwState& hw = context->hw;
    uint32_t& kinds = context->textures.kinds;
    const uint32_t formerKinds = kinds;
    const bool wasOn = hw.vertexStageOn;
    PickUnitTextures(context);
    hw.vertexStageOn = false;
    hw.vertexStageNeeds = VertexTexCoords;
    const int units = context->textures.activeCount;
    const bool allProjective = context->appPatchFlags & PatchAllProjective && units == 1;  // several look at their q
    for (int unit = 0; unit < units; ++unit) {
        if (!HasTexture(context, unit)) {
            continue;
        }
        const bool wasProjective = formerKinds >> 4 * unit & KindProjective;
        const bool projective = ExamineUnit(context, unit, wasProjective) || allProjective;
        if (projective && !(kinds >> 4 * unit & KindCube)) {  // which takes a direction
            kinds = (kinds & ~(KindPlane << 4 * unit)) | KindProjective << 4 * unit;
        }
    }
    if (kinds != formerKinds || hw.vertexStageOn != wasOn) {
        context->validation.dirtyGroups |= DIRTY_VERTICES | DIRTY_STAGES | DIRTY_FOG;
    }
}

static bool ClipPlanesNeedDriver(const GLContext* context) {
    const uint32_t planes = context->state.enable.clipPlanes;
    const bool byChip = ChipFamily == 2048 && context->appPatchFlags & PatchChipClipPlanes &&
                        context->textures.activeCount == 0 && __builtin_popcount(planes) <= 3;
    return planes && !byChip;
}

static bool TexturesNeedDriver(const GLContext* context) {
    if (ChipFamily < 2048) {
        return AnyUnitOfKind(context, KindProjective);
    }
    // Its vertices have room for three sets, or for two of which some have a third coordinate; then round points do
    // without one.
    const PrimClass drawn = context->hw.look.frontMode == GL_POINT ? ClassPoints : ClassOfMode(context->geometry.mode);
    return AnyUnitOfKind(context, ThreeCoordinateKinds) ? CoordinateSets(context) > 2
                                                        : CoordinateSetsOf(context, drawn) > 3;
}

// Drawing to the front buffer repeats every primitive for each visible part of the window, which are found out here.
static bool FrontBufferNeedsDriver(GLContext* context) {
    if (!(DrawnBuffers(context) & MaskFront)) {
        return false;
    }
    DrawableBuffers* drawable = context->buffers.drawable;
    DrawableLock lock(drawable);  // other threads make the list anew
    drawable->updateClipList(drawable);
    const Box& box = context->window.clipBox;
    const RECT* visible = drawable->clipRects;
    return context->applicationId == AppConformTest || drawable->clipRectCount != 1 || visible->left > box.x0 ||
           visible->top > box.y0 || visible->right < box.x1 || visible->bottom < box.y1;
}

// The chip lights a primitive with one material, whose colour follows the vertices on both sides or on none.
static bool MaterialsNeedDriver(const GLContext* context) {
    const LightingState& lighting = context->state.lighting;
    const uint32_t enables = context->state.enable.bits;
    const bool oneSideFollows =
        enables & EnableColorMaterial && lighting.model.twoSide && lighting.colorMaterialFace != GL_FRONT_AND_BACK;
    return LightingOn(context) && (context->hw.recent.needs & (NeedMaterials | NeedBrightColors) || oneSideFollows);
}

// The chip gets outlines and corners as lines and points: it doesn't know their face.
static bool UnfilledFacesNeedDriver(const GLContext* context) {
    const PolygonState& polygon = context->state.polygon;
    const uint32_t enables = context->state.enable.bits;
    const LightingState& lighting = context->state.lighting;
    const bool litAsOne = LightingOn(context) && (lighting.model.twoSide || lighting.shadeModel == GL_FLAT);
    const bool hasSlope = polygon.offsetFactor != 0 && enables & (EnablePolygonOffsetPoint | EnablePolygonOffsetLine);
    return context->hw.look.frontMode != GL_FILL &&
           (context->hw.recent.needs & NeedHiddenEdges || litAsOne || hasSlope);
}

// The older family moves all depths evenly.
static bool PolygonOffsetNeedsDriver(const GLContext* context) {
    constexpr uint32_t any = EnablePolygonOffsetPoint | EnablePolygonOffsetLine | EnablePolygonOffsetFill;
    return ChipFamily < 2048 && context->state.polygon.offsetFactor != 0 && context->state.enable.bits & any;
}

// Whether the corners of a quadrilateral would get colours of their own, for a light or the viewer is near. Within a
// few pixels that shows only at the edge of a spot, and the driver's light costs twice the chip's.
static bool LightsByPlace(const GLContext* context, GLenum mode) {
    const AttribState& state = context->state;
    const bool points = mode == GL_POINTS || (mode >= GL_TRIANGLES && context->hw.look.frontMode == GL_POINT);
    const bool wide =
        points ? state.point.integerSize > 8 || DistanceSizesPoints(context) : state.line.integerWidth > 8;
    bool byPlace = wide && state.lighting.model.localViewer;
    for (uint32_t left = state.enable.lights; left; left &= left - 1) {
        const LightParams& light = state.lighting.lights[std::countr_zero(left)];
        byPlace |= (wide || light.spotCutoff != 180) && !IsDirection(light.eyePosition);
    }
    return byPlace;
}

// The chip would cut the triangles at the application's planes too, and light the back of what it may not show the
// front of.
bool LargePrimitivesNeedDriver(const GLContext* context, GLenum mode) {
    const AttribState& state = context->state;
    const bool showsBacks = state.enable.bits & EnableCullFace && state.polygon.cullFace == GL_FRONT;
    return NeedsQuads(context, mode) &&
           (context->hw.quadsInWindow || state.enable.clipPlanes ||
            (LightingOn(context) && ((state.lighting.model.twoSide && showsBacks) || LightsByPlace(context, mode))));
}

bool NeedSoftwareTnl(GLContext* context) {
    const EnableState& enable = context->state.enable;
    const AttribState& state = context->state;
    const bool testSuite = context->applicationId == AppConformTest && (enable.map1 || enable.map2);
    const bool inParts = FrontBufferNeedsDriver(context);
    return Chosen.disableTnL || MaterialsNeedDriver(context) || UnfilledFacesNeedDriver(context) ||
           PolygonOffsetNeedsDriver(context) || TexturesNeedDriver(context) || ClipPlanesNeedDriver(context) ||
           context->hw.look.frontMode != context->hw.look.backMode || context->hw.recent.needs & NeedPlaceW ||
           testSuite || IsPattern(context->hw.emulation) ||
           (context->applicationId == AppAfxWindow && state.line.width > 1) ||
           LargePrimitivesNeedDriver(context, context->geometry.mode) ||
           enable.bits & (EnableVertexProgram | EnableCullVertex) ||
           (enable.bits & EnableFog && state.fog.coordinateSource == GL_FOG_COORDINATE) || inParts;
}
