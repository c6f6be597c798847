// The hardware back end: what other folders call of it.
#pragma once

#include <emmintrin.h>

#include "context/context.h"

// ---- The chip's context --------------------------------------------------------------------------------------------

// Gives a context the procedures that draw by the chip; one on a memory device context only those of primitives, which
// leave them to the processor.
void InstallHwContextProcs(GLContext* context);
// Whether there is a chip that draws to the context's buffers, in the colours of the display mode too; some modes have
// colours of their own.
inline bool ChipDraws(const GLContext* context) {
    return context->hw.drawsColors;
}

// Sends what changed before a primitive of this code opens, and says by the open state whether it goes on or begins.
void EmitDirtyHwState(GLContext* context, uint32_t code);
// Sends what changed of what decides over fragments, before an operation outside a primitive; not the `ownGroups`
// (RegDirtyBit), which the caller writes itself.
void EmitFragmentHwState(GLContext* context, uint32_t ownGroups);
// Sends every register.
void EmitFullHwState(GLContext* context);
// Points the chip at a front buffer that is drawn to; where it lies is only known while it is locked.
void FollowFrontBuffer(GLContext* context);

// ---- Packed colours, 0xAARRGGBB ------------------------------------------------------------------------------------

// Eight bits of a colour channel given as a float from 1 to 2: the top of its mantissa.
inline uint32_t PackChannel(float onePlus) {
    const auto bits = static_cast<int32_t>(FloatBits(onePlus));
    return bits >= 0x40000000 ? 0xFF : bits <= 0x3F800000 ? 0 : uint32_t(bits) >> 15 & 0xFF;
}

// Of channels from 0 to 1, clamped.
inline uint32_t PackColorRGB(const float color[3]) {
    return 0xFF000000 | PackChannel(color[0] + 1) << 16 | PackChannel(color[1] + 1) << 8 | PackChannel(color[2] + 1);
}
inline uint32_t PackColorRGBA(const float color[4]) {
    // A little less than 1, so that an alpha of one half stays below 128.
    return (PackColorRGB(color) & 0xFFFFFF) | PackChannel(color[3] + 0.999999f) << 24;
}

// Of a channel from 0 to 255: rounded, with halfway below 128, and not clamped.
inline uint32_t RoundChannel255(float value) {
    return value == 127.5f ? 127 : FloatBits(value + 12582912.0f) & 0xFF;
}

// The same of four channels; these are clamped.
inline uint32_t PackColorRGBA255(const float color[4]) {
    const __m128 channels = _mm_loadu_ps(color);
    const __m128i halfway = _mm_castps_si128(_mm_cmpeq_ps(channels, _mm_set1_ps(127.5f)));
    const __m128i rounded = _mm_add_epi32(_mm_cvtps_epi32(channels), halfway);
    const __m128i words = _mm_packs_epi32(_mm_shuffle_epi32(rounded, _MM_SHUFFLE(3, 0, 1, 2)), rounded);
    return uint32_t(_mm_cvtsi128_si32(_mm_packus_epi16(words, words)));
}

// ---- Vertices ------------------------------------------------------------------------------------------------------

// What a vertex has to bring besides its position and texture coordinates, for the chip to transform it.
enum HwVertexContent { ContentColor, ContentNormal, ContentNormalColor, ContentTwoColors, HwVertexContentCount };
HwVertexContent HwContentOf(const GLContext* context);

// ---- Texture units -------------------------------------------------------------------------------------------------

// The kinds of coordinates that a unit takes; those in use have one or more, in fields of four bits.
enum TexUnitKind : uint32_t { KindPlane = 1, KindVolume = 2, KindCube = 4, KindProjective = 8 };
constexpr uint32_t ThreeCoordinateKinds = KindVolume | KindCube | KindProjective;

inline bool AnyUnitOfKind(const GLContext* context, uint32_t kinds) {
    return context->textures.kinds & kinds * 0x11111111;
}

// The kind of a unit's coordinates. The unit behind those in use is an emulation's; depths are compared with an r that
// is divided as the shadow's own coordinates are.
inline uint32_t KindOf(const GLContext* context, int unit) {
    const uint32_t kinds = context->textures.kinds;
    return unit < context->textures.activeCount                  ? kinds >> 4 * unit & 15
           : context->hw.emulation == Emulation::DepthComparison ? kinds >> 4 * context->hw.shadowUnit & 15
                                                                 : uint32_t(KindPlane);
}

// The sets of texture coordinates that vertices bring: those of the units in use, and an emulation's.
inline int CoordinateSets(const GLContext* context) {
    return context->textures.activeCount + (context->hw.emulation != Emulation::None ? 1 : 0);
}

// ---- Transform -----------------------------------------------------------------------------------------------------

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

// Draws triangles, which the driver transforms, by their corners among some records.
struct TriangleCorners;
void RenderSharedTriangles(GLContext* context, Vertex* records, int count, const TriangleCorners& corners);

// ---- Emulation textures --------------------------------------------------------------------------------------------

// The pattern that an emulation draws with changed.
void ForgetEmulationImage(GLContext* context, Emulation emulation);
