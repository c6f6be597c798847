// The GL state machine: what other folders call of it.
#pragma once

#include <emmintrin.h>

#include <algorithm>
#include <atomic>
#include <cmath>

#include "context/context.h"
#include "icd/icd.h"

// ---- Entry points --------------------------------------------------------------------------------------------------

// Records a GL error in the calling thread's context; the first one stays until glGetError.
void SetGLError(GLenum code);

// Makes a colour current whose packed form is known.
inline void SetCurrentColor(GLContext* context, const float color[4], uint32_t packed) {
    memcpy(context->state.current.color, color, sizeof context->state.current.color);
    context->state.current.packedColor = packed;
    context->geometry.procs.colorMaterial(context);
}

// The calling thread's context for a call that is illegal between glBegin and glEnd; null, with the error recorded,
// there.
inline GLContext* GetContextOutsideBegin() {
    GLContext* context = GetCurrentContext();
    if (context->validation.beginState == InsideBegin) {
        SetGLError(GL_INVALID_OPERATION);
        return nullptr;
    }
    return context;
}

constexpr GLenum FirstTextureSGIS = 0x835E;  // the older extension's names of the texture units

// Has the next drawing call validate these groups of state.
inline void MarkDirty(GLContext* context, uint32_t groups) {
    if (context->validation.beginState != InsideBegin) {  // glEnd looks at the groups
        context->validation.beginState = NeedsValidation;
    }
    context->validation.dirtyGroups |= groups;
}

// The same for a context that another thread may be using.
inline void MarkDirtyOutside(GLContext* context, uint32_t groups) {
    std::atomic_ref(context->validation.markedOutside).fetch_or(groups);
}

inline bool IsMarkedOutside(GLContext* context, uint32_t groups) {
    return std::atomic_ref(context->validation.markedOutside).load(std::memory_order_relaxed) & groups;
}

// Validates at once when a state change is pending; for calls that act outside a primitive.
inline void ValidatePending(GLContext* context) {
    std::atomic_ref markedOutside(context->validation.markedOutside);
    if (markedOutside.load(std::memory_order_relaxed)) {
        MarkDirty(context, markedOutside.exchange(0));
    }
    if (context->validation.beginState == NeedsValidation) {
        context->procs.validate(context);
        context->validation.beginState = StateValid;
    }
}

// Whether one of some modes (RasterModeFlag) is on.
inline bool HasMode(const GLContext* context, uint32_t modes) {
    return context->validation.rasterModes & modes;
}

// Whether the vertices are lit as the state says; a vertex program lights by itself.
inline bool LightingOn(const GLContext* context) {
    return (context->state.enable.bits & (EnableLighting | EnableVertexProgram)) == EnableLighting;
}
// Whether they light materials that follow the colour.
inline bool LightsByColor(const GLContext* context) {
    return LightingOn(context) && context->state.enable.bits & EnableColorMaterial;
}
// Whether a light's position is a direction. Programs that mean one may leave out its fourth number: a place so far
// that the square of its distance is beyond the reach of floats is one, too.
inline bool IsDirection(const float place[4]) {
    const float size = std::max(std::max(std::fabs(place[0]), std::fabs(place[1])), std::fabs(place[2]));
    return std::fabs(place[3]) * 1e18f <= size;
}
// Whether a colour is stronger than its packed form can be, which only such materials show.
inline bool IsBright(const float color[3]) {
    return std::max(std::max(color[0], color[1]), color[2]) > 1;
}
// Whether neither their packed forms nor one material can stand for both colours.
inline bool DifferBrightly(const float a[4], const float b[4]) {
    return (IsBright(a) || IsBright(b)) && memcmp(a, b, 4 * sizeof(float)) != 0;
}
// Whether lines have gaps. Many programs leave stipples on, and draw through a full pattern.
inline bool StipplesLines(const GLContext* context) {
    return context->state.enable.bits & EnableLineStipple && context->state.line.stipplePattern != 0xFFFF;
}
// Whether each point has the size that its vertex program gave it.
inline bool ProgramSizesPoints(const GLContext* context) {
    constexpr uint32_t both = EnableVertexProgram | EnableProgramPointSize;
    return (context->state.enable.bits & both) == both;
}
// Whether points get smaller with their distance.
inline bool DistanceSizesPoints(const GLContext* context) {
    const float* factors = context->state.point.attenuation;
    return factors[0] != 1 || factors[1] != 0 || factors[2] != 0;
}
// Whether points of the state's size may cover more than a pixel.
inline bool HasLargePoints(const GLContext* context) {
    return context->state.point.integerSize != 1 || DistanceSizesPoints(context);
}

// How the stereo display tool has a stereo window show what lies behind, as StereoFlag.
inline uint32_t SeeThrough(const GLContext* context) {
    return context->visual.stereoActive ? StereoFlags & StereoSeeThrough : 0;
}

// The colour buffers that glDrawBuffer names, as BufferMask.
inline uint32_t DrawnBuffers(const GLContext* context) {
    const GLenum drawn = context->state.colorBuffer.drawBuffer;
    const bool both = drawn == GL_FRONT_AND_BACK;
    return (both || drawn == GL_FRONT ? MaskFront : 0u) |
           ((both || drawn == GL_BACK) && context->visual.doubleBuffer ? MaskBack : 0u);
}

// What generated texture coordinates need of a vertex, as vertex flags.
constexpr uint32_t TexGenNeeds(GLenum mode) {
    switch (mode) {
        case GL_OBJECT_LINEAR: return 0;
        case GL_EYE_LINEAR: return VertexEyePosition;
        case GL_NORMAL_MAP: return VertexEyeNormal;
        default: return VertexEyePosition | VertexEyeNormal;  // reflections
    }
}

// The same for all units in use.
uint32_t CoordinateNeeds(const GLContext* context);

// ---- Life of a context ---------------------------------------------------------------------------------------------

// The creation step: allocates what depends on the limits alone. False when memory ran out; FreeContextData then frees
// what was made.
bool InitGenericContextObjects(GLContext* context);
// The GL defaults, at the first make-current: some depend on the drawable. False when memory ran out; a later call
// makes what is missing.
bool InitGenericContext(GLContext* context);
// Brings the stored colours into colour-buffer units, once, after InitGenericContext.
void ScaleStoredColors(GLContext* context);
void FreeContextData(GLContext* context);
// Takes up what was copied into the context since it was last current.
void ApplyCopiedState(GLContext* context);
// The buffer goes: levels of the client attribute stack don't bring arrays in it back.
void DetachSavedArrays(GLContext* context, const ObjectBuffer& buffer);

// ---- Validation ----------------------------------------------------------------------------------------------------

// Whether one of some groups of state changed, or all did.
inline bool Changed(const GLContext* context, uint32_t groups) {
    return context->validation.dirtyGroups & (groups | DIRTY_GENERIC);
}

// Brings the raster modes of the groups that changed up to date.
void DeriveRasterModes(GLContext* context);
// Chooses what the driver transforms, lights and finishes vertices with.
void ValidateVertexProcs(GLContext* context);
// What the processor draws into the buffers with.
void ValidateBuffers(GLContext* context);
void BuildTestTables(GLContext* context);  // those of the processor's alpha and stencil tests
// The part of it that depends on the format of their pixels.
void PickPixelStores(GLContext* context);

void PickTexGenProcs(GLContext* context);
void PickFogProcs(GLContext* context);
void PickPointProcs(GLContext* context);
void PickLineProcs(GLContext* context);
void PickLineRunProcs(GLContext* context);
void PickTriangleProcs(GLContext* context);
void PickPixelProcs(GLContext* context);
void PickDrawBufferProcs(GLContext* context);
void PickSpanProcs(GLContext* context);
void LazyPickSpanProcs(GLContext* context);  // stands in for the runner until the first span
void PickRunProcs(GLContext* context);
// Finds the texture object of each unit; marks what a change of units touches.
void PickUnitTextures(GLContext* context);
void PickTextureProcs(GLContext* context);
void PickDepthTestProc(GLContext* context);
// Before the processor draws or reads pixels: the engine is idle, and what fragments run through follows the state, of
// which the chip may have taken up some alone.
void PreparePixelCommand(GLContext* context);
void PreparePixelReading(GLContext* context);  // where nothing is drawn

// Follows up a change of the colour that materials track, or of what they track.
void ColorMaterialChanged(GLContext* context);
// Follows up a change of the polygon stipple pattern, also one by glPopAttrib or a display list.
void PolygonStippleChanged(GLContext* context);

// The arguments of a glMaterialfv.
struct MaterialCall {
    GLenum face, pname;
    float params[4];
};
GLenum CheckMaterialCall(const MaterialCall& call);  // answers its error
// Makes several such calls at once, which have no errors.
void SetMaterials(GLContext* context, const MaterialCall* calls, int count);

// ---- Matrices ------------------------------------------------------------------------------------------------------

// Whether w may become another number than 1.
inline bool HasPerspective(const Matrix& matrix) {
    const float* m = matrix.m;
    return m[3] != 0 || m[7] != 0 || m[11] != 0 || m[15] != 1;
}
void NormalizeVector3(float out[3], const float in[3]);
int FloorLog2(uint32_t value);

// The top modelview entry, with its inverse and normal scale up to date.
MatrixStackEntry* ModelViewWithInverse(GLContext* context);

// ---- Window transform ----------------------------------------------------------------------------------------------

void ApplyViewport(GLContext* context);
// From where a vertex was placed to the window's own rows: it may have been in a supersampled image.
float ToOwnRow(const GLContext* context, float y);
void SetDepthRange(GLContext* context, double zNear, double zFar);
void ReapplyDepthRange(GLContext* context);
void ComputeClipBox(GLContext* context);
void UpdateCullVertexPosition(GLContext* context);
// Window coordinates with the origin's bias, and the application's, which count rows from the bottom.
float BiasWindowY(const GLContext* context, float y);
float UnbiasWindowX(const GLContext* context, float x);
float UnbiasWindowY(const GLContext* context, float y);

// ---- Colours -------------------------------------------------------------------------------------------------------

// What a component of a colour or normal stands for: integers span 0 to 1, or -1 to 1 when signed.
template <class T> auto Normalized(T value) {
    if constexpr (std::is_floating_point_v<T>) {
        return value;
    } else {
        constexpr double scale = sizeof(T) == 1 ? 1 / 255.0f : sizeof(T) == 2 ? 1 / 65535.0f : 2.328307824317477e-10;
        return std::is_signed_v<T> ? (2.0 * value + 1) * scale : value * scale;
    }
}

// Four components each, R G B A; the application's may be floats or integers. Out and in may be the same.
template <class T> void ScaleColor(const GLContext* context, float out[4], const T in[4]);  // to colour-buffer units
template <class T> void ScaleClampColor(const GLContext* context, float out[4], const T in[4]);
template <class T> void ClampColorUnit(float out[4], const T in[4]);
void UnscaleColor(const GLContext* context, float out[4], const float in[4]);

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
inline void UnpackColor(uint32_t packed, float color[4]) {
    constexpr int shifts[4] = {16, 8, 0, 24};
    for (int channel = 0; channel < 4; ++channel) {
        color[channel] = float(packed >> shifts[channel] & 255) / 255;
    }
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

// ---- Name tables ---------------------------------------------------------------------------------------------------
// The names of lists, textures or programs and the objects behind them. Contexts that share objects share the table;
// every function may be called from several threads at once. Names from 1 on are handed out; a name in use may have no
// object yet.

struct NameTable;

NameTable* CreateNameTable(GLContext* context);  // null, with the error recorded, when memory ran out
NameTable* ShareNameTable(NameTable* table);     // takes one more reference
// Drops a reference; the last one takes the objects along. Null is allowed, and null again afterwards.
void ReleaseNameTable(GLContext* context, NameTable*& table);

// Takes a block of free names into use; answers the first one, or 0. Only want of memory is an error.
uint32_t ReserveNames(GLContext* context, NameTable* table, uint32_t count);
// The same, written to an array. Nothing is written on failure, which is always an error.
void GenNames(GLContext* context, NameTable* table, uint32_t count, GLuint* names);
bool IsName(NameTable* table, uint32_t name);
void DeleteNameRange(GLContext* context, NameTable* table, uint32_t first, uint32_t count);

// Puts an object, or null, under a name in place of the one there. The table takes over the caller's reference, unless
// the answer is false: memory ran out, the error is recorded.
bool StoreNamedObject(GLContext* context, NameTable* table, uint32_t name, NamedObject* object);
// The object of a name, with a reference for the caller; null when there is none.
NamedObject* LockNamedObject(NameTable* table, uint32_t name);
// The same for names as glCallLists takes them, of a valid type; `base` is added to each.
void LockNamedObjectBatch(NameTable* table, uint32_t count, GLenum type, uint32_t base, const void* names,
                          NamedObject** objects);
// Drops a reference; the last one destroys the object. Null is allowed.
void UnlockNamedObject(GLContext* context, NamedObject* object);

// Keeps other threads out of a table, for a look-up that creates what it doesn't find.
struct NameTableLock {
    explicit NameTableLock(NameTable* table);
    ~NameTableLock();
    NameTableLock(const NameTableLock&) = delete;
    NameTable* table;
};
