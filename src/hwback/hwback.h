// The hardware back end: what other folders call of it.
#pragma once

#include "device/device.h"

// ---- The chip's context --------------------------------------------------------------------------------------------

// Gives a context the procedures that draw by the chip; one on a memory device context only those of primitives, which
// leave them to the processor.
void InstallHwContextProcs(GLContext* context);
// Whether there is a chip that draws to the context's buffers, in the colours of the display mode too; some modes have
// colours of their own, and some windows are too wide.
inline bool ChipDraws(const GLContext* context) {
    return context->hw.drawsColors;
}

// Gives a register its word, and marks its group (RegDirtyBit) when it had another.
inline void SetRegister(GLContext* context, uint32_t address, uint32_t value, uint32_t dirtyBit) {
    HwState& hw = context->hw;
    if (hw.wanted[address] != value) {
        hw.wanted[address] = value;
        hw.dirty |= dirtyBit;
    }
}
// The same with some of its bits.
inline void SetRegisterBits(GLContext* context, uint32_t address, uint32_t bits, bool on, uint32_t dirtyBit) {
    const uint32_t former = context->hw.wanted[address];
    SetRegister(context, address, on ? former | bits : former & ~bits, dirtyBit);
}

// Sends what changed before a primitive of this code opens, and says by the open state whether it goes on or begins.
void EmitDirtyHwState(GLContext* context, uint32_t code);
// Sends every register.
void EmitFullHwState(GLContext* context);
// Points the chip at a front buffer that is drawn to; where it lies is only known while it is locked.
void FollowFrontBuffer(GLContext* context);

inline bool FillsAllFaces(const GLContext* context) {
    return context->hw.look.frontMode == GL_FILL && context->hw.look.backMode == GL_FILL;
}

// ---- Vertices ------------------------------------------------------------------------------------------------------

// What a vertex has to bring besides its position and texture coordinates, for the chip to transform it.
enum HwVertexContent { ContentColor, ContentNormal, ContentNormalColor, ContentTwoColors, HwVertexContentCount };
HwVertexContent HwContentOf(const GLContext* context);

// ---- Texture units -------------------------------------------------------------------------------------------------

inline bool AnyUnitOfKind(const GLContext* context, uint32_t kinds) {
    return context->textures.kinds & kinds * 0x11111111;
}

// Whether anything that runs over primitives follows their w. A pattern doesn't.
inline bool NeedsW(const GLContext* context) {
    return context->textures.activeCount > 0 || context->state.enable.bits & EnableFog;
}

// The kind of a unit's coordinates. The unit behind those in use is an emulation's; depths are compared with an r that
// is divided as the shadow's own coordinates are, and a q undoes for patterns what w does.
inline uint32_t KindOf(const GLContext* context, int unit) {
    const uint32_t kinds = context->textures.kinds;
    return unit < context->textures.activeCount                  ? kinds >> 4 * unit & 15
           : context->hw.emulation == Emulation::DepthComparison ? kinds >> 4 * context->hw.shadowUnit & 15
           : ChipFamily == 2048 && NeedsW(context)               ? uint32_t(KindProjective)
                                                                 : uint32_t(KindPlane);
}

// The sets of texture coordinates that vertices bring: those of the units in use, and an emulation's.
inline int CoordinateSets(const GLContext* context) {
    return context->textures.activeCount + (context->hw.emulation != Emulation::None ? 1 : 0);
}

// Family 2048 draws round points itself, and wants one more set for them.
inline bool ChipRoundsPoints(const GLContext* context) {
    return ChipFamily == 2048 && context->state.enable.bits & EnablePointSmooth;
}
inline int CoordinateSetsOf(const GLContext* context, PrimClass primClass) {
    return CoordinateSets(context) + (primClass == ClassPoints && ChipRoundsPoints(context) ? 1 : 0);
}

// ---- Transform -----------------------------------------------------------------------------------------------------

// Takes up another colour for lit materials to follow. Vertices have no room for one above 1: the chip gets that as a
// material, for whole primitives.
void FollowBrightColor(GLContext* context);

// The chip clips some axes from 0 to w, and gets their rows of a matrix as (row + w) / 2: the mask of those axes.
inline __m128 AxesFromZero() {
    alignas(16) static constexpr uint32_t masks[2][4] = {{0, 0, ~0u}, {~0u, ~0u, ~0u}};
    return _mm_load_ps(reinterpret_cast<const float*>(masks[ChipFamily == 1024]));
}
// What is left of a column when the chip has it. The driver places vertices by that too, to find the same places.
inline __m128 AsChipHasIt(__m128 column, __m128 axesFromZero) {
    const __m128 w = _mm_and_ps(axesFromZero, _mm_shuffle_ps(column, column, 0xFF));
    return column + w - w;
}

// Takes up the mode of the next primitives; another one may have to be drawn in another way.
void FollowMode(GLContext* context, GLenum mode);

// For modes whose points or lines become triangles before the chip transforms them: whether those of a run can, or are
// left to the driver.
bool ChipTakesQuads(GLContext* context, GLenum mode, Vertex* vertices, int count);

// Whether the software draws primitives of a code.
inline bool FallsBack(const GLContext* context, uint32_t code) {
    return context->hw.fallback >> code & 1;
}
inline bool FallsBack(const GLContext* context, PrimClass primClass) {
    return FallsBack(context, uint32_t(PrimPoints) + primClass);
}

// Whether the driver transforms a class: for the chip, or for the processor, which then draws it too.
inline bool DriverTransforms(const GLContext* context, PrimClass primClass) {
    return context->hw.softwareTnl || FallsBack(context, primClass);
}

// The same for any class. What the processor draws with follows every change then, and so do derived lighting values.
inline bool ProcessorDrawsSome(const GLContext* context) {
    return context->hw.fallback & (1 << PrimPoints | 1 << PrimLines | 1 << PrimTriangles);
}
inline bool DriverTransformsSome(const GLContext* context) {
    return context->hw.softwareTnl || ProcessorDrawsSome(context);
}

// Whether anything has to change for places with a w other than 1: the chip has no room for it, and takes the distance
// of pixels in the fog from the perspective division, whoever transforms.
inline bool PlaceWMatters(const GLContext* context) {
    return !context->hw.softwareTnl || context->validation.rasterModes & RMF_FRAGMENT_FOG;
}

// The open primitive needs something that the chip can't do. True when the driver has to take over: the state is to be
// validated.
bool NotePrimitiveNeed(GLContext* context, PrimitiveNeed need);
// The same for a place with a w other than 1.
bool NotePlaceW(GLContext* context);
// So many vertices follow that need none of it but `kept`. True when they are worth it that the chip has its work back:
// the state is to be validated.
bool ForgetPrimitiveNeeds(GLContext* context, int vertices, uint32_t kept);

// Draws triangles by their corners among some records.
struct TriangleCorners;
void RenderSharedTriangles(GLContext* context, Vertex* records, int count, const TriangleCorners& corners);

// Whether the chip draws what the vertices of a class make without the driver's help.
bool TakesVerticesAsTheyAre(const GLContext* context, PrimClass primClass);
// Transforms vertices for that, and writes them one behind the other; those outside the view leave a gap.
void PackVertices(GLContext* context, PrimClass primClass, Vertex* records, int count, uint32_t* out);

// ---- Emulation textures --------------------------------------------------------------------------------------------

// The pattern that an emulation draws with changed.
void ForgetEmulationImage(GLContext* context, Emulation emulation);
