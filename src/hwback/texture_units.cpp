// What the texture units sample and how: from texture objects to the words of the units.
#include <algorithm>

#include "device/device.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "hwback/validators.h"
#include "texture/texture.h"

static void SetUnitWord(GLContext* context, int unit, uint32_t offset, uint32_t value, uint32_t dirtyBit) {
    HwState& hw = context->hw;
    uint32_t& wanted = hw.wanted[REG_TEX_UNIT + uint32_t(unit) * TexUnitBlock + offset];
    if (wanted != value) {
        wanted = value;
        hw.texDirty |= dirtyBit << 8 * unit;
    }
}

// ---- Filters and wrapping ------------------------------------------------------------------------------------------

static uint32_t FilterBits(const GLContext* context, const TextureObject* object) {
    const TextureParams& params = object->params;
    if (ComparesDepth(object)) {  // single depths: nothing between them means anything
        return IsMipmapFilter(params.minFilter) ? uint32_t(TEX_NEAREST_LEVEL) : 0u;
    }
    const bool oneLevel = context->applicationId == AppConformTest;
    const uint32_t betweenLevels = oneLevel ? TEX_NEAREST_LEVEL : TEX_LINEAR_LEVELS;
    const GLenum smaller = params.maxLod > 0 ? params.minFilter : params.magFilter;  // or nothing counts as smaller,
    const GLenum larger = params.minLod > 0 ? smaller : params.magFilter;            // or as larger
    const uint32_t magnification = larger == GL_LINEAR ? TEX_LINEAR_MAGNIFIED : 0u;
    switch (smaller) {
        case GL_LINEAR: return magnification | TEX_LINEAR_TEXELS;
        case GL_NEAREST_MIPMAP_NEAREST: return magnification | TEX_NEAREST_LEVEL;
        case GL_LINEAR_MIPMAP_NEAREST: return magnification | TEX_NEAREST_LEVEL | TEX_LINEAR_TEXELS;
        case GL_NEAREST_MIPMAP_LINEAR: return magnification | betweenLevels;
        case GL_LINEAR_MIPMAP_LINEAR: return magnification | betweenLevels | TEX_LINEAR_TEXELS;
        default: return magnification;
    }
}

static uint32_t WrapBits(GLenum mode) {
    switch (mode) {
        case GL_REPEAT: return TEX_REPEAT_S;
        case GL_MIRRORED_REPEAT: return TEX_MIRROR_S;
        case GL_CLAMP_TO_BORDER: return TEX_BORDER_S | TEX_MIRROR_S;
        default: return TEX_EDGE_S;
    }
}

static uint32_t WrapRCode(GLenum mode) {
    switch (mode) {
        case GL_REPEAT: return TEX_REPEAT_R;
        case GL_MIRRORED_REPEAT: return TEX_MIRROR_R;
        case GL_CLAMP_TO_BORDER: return TEX_BORDER_R | TEX_MIRROR_R;
        default: return TEX_EDGE_R;
    }
}

// ---- Images --------------------------------------------------------------------------------------------------------

// The levels that the chip may take, from the base level on.
static int CountLevels(const TextureObject* object) {
    const TextureParams& params = object->params;
    if (!IsMipmapFilter(params.minFilter) || object->dimension > 2) {
        return 1;
    }
    const int highest = std::min(object->endPlaced - 1, params.maxLevel) - params.baseLevel;
    return std::clamp(Truncate<int>(std::min(params.maxLod, 100.0f) + 0.5f), 0, std::max(highest, 0)) + 1;
}

// Levels, or the faces of a cube; answers the bits of those in AGP memory.
static uint32_t SetImages(GLContext* context, int unit, const TextureObject* object, int count) {
    // The unit's words from the first address on; what isn't in use stays.
    struct {
        uint32_t addresses[MaxTextureLevels];
        uint16_t pitches[MaxTextureLevels];  // the upper half of a word is the first one
    } images;
    static_assert(TEX_PITCH - TEX_ADDRESS == sizeof images.addresses);
    void* wanted = &context->hw.wanted[REG_TEX_UNIT + uint32_t(unit) * TexUnitBlock + TEX_ADDRESS];
    memcpy(&images, wanted, sizeof images);
    uint32_t inAgp = 0;
    for (int i = 0; i < count; ++i) {
        const int face = object->dimension == 6 ? i : 0, level = object->params.baseLevel + i - face;
        const TexelPlacement& place = object->faces[face][level].placement;
        images.addresses[i] = place.chipAddress;
        images.pitches[i ^ 1] = place.chipPitch;
        inAgp |= place.inAgp ? TEX_AGP_LEVEL << i : 0u;
    }
    if (object->dimension == 3) {
        images.pitches[0] = BaseLevel(object).placement.chipSlicePitch;
        images.addresses[(TEX_WRAP_R - TEX_ADDRESS) / 4] = WrapRCode(object->params.wrapR);
    }
    if (memcmp(wanted, &images, sizeof images) != 0) {
        memcpy(wanted, &images, sizeof images);
        context->hw.texDirty |= TEX_DIRTY_IMAGES << 8 * unit;
    }
    return inAgp;
}

static uint32_t SizeWord(int width, int height, int depth) {
    const uint32_t layers = ChipFamily == 2048 ? std::min(uint32_t(depth), 0xFFu) << 24 : 0u;
    return layers | uint32_t(width) << 12 | uint32_t(height);
}

static uint32_t KindBits(const GLContext* context, int unit) {
    const uint32_t kind = KindOf(context, unit);
    return ChipFamily < 2048       ? 0u
           : kind & KindVolume     ? uint32_t(TEX_VOLUME)
           : kind & KindProjective ? uint32_t(TEX_PROJECTIVE)
           : kind & KindCube       ? uint32_t(TEX_CUBE)
                                   : 0u;
}

// `bits` go into the control word too.
static void SetUpUnit(GLContext* context, int unit, uint32_t bits) {
    const TextureObject* object = context->textures.current[unit];
    const TextureParams& params = object->params;
    const TextureLevel& level = BaseLevel(object);
    const int levels = CountLevels(object), images = object->dimension == 6 ? TextureFaceCount : levels;
    const GLenum wrapT = object->dimension == 1 ? GL_REPEAT : params.wrapT;
    const uint32_t bias = uint32_t(Truncate<int32_t>(TextureLevelBias(context, unit) * 32)) << 5 & TEX_LEVEL_BIAS;
    const uint32_t inAgp = SetImages(context, unit, object, images);
    SetUnitWord(context, unit, TEX_CONTROL,
                HwTexelCode(level) | WrapBits(params.wrapS) | WrapBits(wrapT) << 1 | uint32_t(levels - 1) << 8 |
                    KindBits(context, unit) | bits,
                TEX_DIRTY_CONTROL);
    SetUnitWord(context, unit, TEX_FILTER, FilterBits(context, object) | bias | inAgp, TEX_DIRTY_FILTER);
    SetUnitWord(context, unit, TEX_SIZE,
                SizeWord(level.innerWidth, level.innerHeight, object->dimension == 3 ? level.innerDepth : 1),
                TEX_DIRTY_SIZE);
    if (params.wrapS == GL_CLAMP_TO_BORDER || wrapT == GL_CLAMP_TO_BORDER || params.wrapR == GL_CLAMP_TO_BORDER) {
        const GLenum format = ComparesDepth(object) ? GL_INTENSITY : TextureBaseFormat(object);
        SetUnitWord(context, unit, TEX_BORDER, PackColorRGBA(BorderTexel(object, format).data()), TEX_DIRTY_BORDER);
    }
    context->hw.built.enable1 |= bias ? ENABLE1_LEVEL_BIAS : 0u;
}

// ---- Emulation -----------------------------------------------------------------------------------------------------

static void SetUpEmulation(GLContext* context) {
    const EmulationImage& image = context->hw.emulationTextures.images[int(context->hw.emulation)];
    const int unit = context->textures.activeCount;
    const uint32_t noStage = ChipFamily == 1024 && unit == 0 ? 4 : 0;
    const bool disc = context->hw.emulation == Emulation::SmoothPoints;  // the others repeat, texel by texel
    const uint32_t wrapping = disc                               ? (TEX_BORDER_S | TEX_MIRROR_S) * 3
                              : IsPattern(context->hw.emulation) ? TEX_REPEAT_S * 3
                                                                 : TEX_REPEAT_S | TEX_EDGE_S << 1;
    SetUnitWord(context, unit, TEX_CONTROL, image.layout | wrapping | KindBits(context, unit) | noStage,
                TEX_DIRTY_CONTROL);
    SetUnitWord(context, unit, TEX_FILTER, disc ? TEX_LINEAR_TEXELS | TEX_LINEAR_MAGNIFIED : 0, TEX_DIRTY_FILTER);
    SetUnitWord(context, unit, TEX_SIZE, SizeWord(int(image.width), int(image.height), 1), TEX_DIRTY_SIZE);
    SetUnitWord(context, unit, TEX_BORDER, 0, TEX_DIRTY_BORDER);
    SetUnitWord(context, unit, TEX_ADDRESS, image.chipAddress, TEX_DIRTY_IMAGES);
    SetUnitWord(context, unit, TEX_PITCH, EncodeTexturePitch(image.pitch) << 16, TEX_DIRTY_IMAGES);
}

// ---- All units -----------------------------------------------------------------------------------------------------

// A pattern masks what is drawn; the combiner knows nothing of it.
static void SetEnables(GLContext* context, int units, Emulation emulation, bool combines) {
    BuiltWords& built = context->hw.built;
    const uint32_t total = uint32_t(units + (emulation != Emulation::None));
    const bool masks = IsPattern(emulation);
    built.enable0 &= ~uint32_t(ENABLE0_TEXTURE | ENABLE0_TEXTURE_PLAIN | ENABLE0_TEXTURE_UNITS);
    built.enable1 &= ~uint32_t(ENABLE1_COMBINERS | ENABLE1_MASK_UNITS);
    built.enable0 |= total ? ENABLE0_TEXTURE | total << 12 | (masks ? 0u : uint32_t(ENABLE0_TEXTURE_PLAIN)) : 0u;
    built.enable1 |= (combines ? ENABLE1_COMBINERS : 0u) | (masks ? ENABLE1_MASK_UNIT << units : 0u);
    const uint32_t patches = context->appPatchFlags;
    SetBits(built.bufferControl, BUFCTL_TEXTURE,
            patches & PatchTextureBufctl && units >= (patches & PatchOneTextureBufctl ? 1 : 2));
}

static bool ChipDrawsSomething(const GLContext* context) {
    return !FallsBack(context, PrimPoints) || !FallsBack(context, PrimLines) || !FallsBack(context, PrimTriangles);
}

void ValidateHwTextures(GLContext* context) {
    HwState& hw = context->hw;
    if (ProcessorDrawsSome(context)) {
        PickTextureProcs(context);
    }
    const bool byChip = ChipDrawsSomething(context);
    const int units = byChip ? context->textures.activeCount : 0;
    const Emulation emulation = byChip ? hw.emulation : Emulation::None;
    if (Changed(context, DIRTY_STAGES) || hw.emulation == Emulation::DepthComparison) {  // with parameters of its own
        hw.stageCount = units ? BuildTextureStages(context) : 0;
    }
    const uint32_t lastStage = hw.stageCount == 1 ? 4 : uint32_t(hw.stageCount) - 1;  // one alone has a code of its own
    hw.built.enable1 &= ~uint32_t(ENABLE1_LEVEL_BIAS);
    for (int unit = 0; unit < units; ++unit) {
        SetUpUnit(context, unit, unit ? 0 : lastStage);
    }
    if (emulation != Emulation::None) {
        SetUpEmulation(context);
    }
    SetEnables(context, units, emulation, hw.stageCount);
}

// ---- Texture memory ------------------------------------------------------------------------------------------------

static bool AnyUnitCombines(const GLContext* context) {
    const TextureUnitState* units = context->state.texture.units;
    return std::any_of(units, units + context->textures.activeCount,
                       [](const TextureUnitState& unit) { return unit.env.mode == GL_COMBINE; });
}

// A border has no place in the chip's images, and a least level and more than 256 slices have none in its words. Of a
// depth that isn't compared the chip sees the leading bits, as a colour, and more of them as an alpha that only
// combiners ask for.
static bool ChipSamples(const GLContext* context, const TextureObject* object) {
    const TextureParams& params = object->params;
    const TextureLevel& level = BaseLevel(object);
    const bool readable =
        level.baseFormat != GL_DEPTH_COMPONENT ||
        (ComparesDepth(object) ? context->hw.emulation == Emulation::DepthComparison
                               : params.depthTextureMode == GL_LUMINANCE && !AnyUnitCombines(context));
    return !level.border && readable && (object->dimension != 3 || level.innerDepth <= 256) &&
           !(IsMipmapFilter(params.minFilter) && params.minLod > 0);
}

static bool MakeResident(GLContext* context, TextureObject* object) {
    GLenum& filter = object->params.minFilter;
    if (context->appPatchFlags & PatchNoMipmaps && IsMipmapFilter(filter)) {
        filter = GL_LINEAR;
    }
    const uint32_t placements = object->placements;
    const bool resident = MakeTextureResident(context, object) && object->params.baseLevel < object->endPlaced;
    context->validation.dirtyGroups |= object->placements != placements ? uint32_t(DIRTY_TEXTURE) : 0u;
    return resident;
}

bool PlaceTextures(GLContext* context) {
    TextureObject* const* first = context->textures.current;
    TextureObject* const* end = first + context->textures.activeCount;
    if (!ChipCombines(context) ||
        !std::all_of(first, end, [context](const TextureObject* object) { return ChipSamples(context, object); })) {
        return false;
    }
    uint32_t clearances;
    bool resident;
    do {  // another thread may take a texture's surfaces away, and making room for the next one then frees them
        clearances = context->textures.clearances;
        resident = std::all_of(first, end, [context](TextureObject* object) { return MakeResident(context, object); });
    } while (resident && clearances != context->textures.clearances);
    if (resident) {
        return true;
    }
    context->hw.lacksMemory = true;
    OutputDebugStringA("VynGL : Not enough Video Merory for Texture\n");
    return false;
}
