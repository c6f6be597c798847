// Which textures lie in texture memory, and which of them make room for others. The memory is one for all contexts of
// the process. What a texture gives up stays there while a context may have commands that name it.
#include <algorithm>
#include <bit>

#include "device/device.h"
#include "glcore/glcore.h"
#include "texture/levels.h"
#include "texture/texture.h"
#include "texture/texture_surfaces.h"

struct TextureSurfaces {
    TextureObject* object;  // null: given up
    uint32_t users;         // of surfaces given up; else the object knows them
    TextureSurfaces *older, *newer;
    FaceSurfaces faces;
};

constexpr int EvictedAtOnce = 5;

static TextureSurfaces List = {.older = &List, .newer = &List};  // its newer one is the oldest of all
static int GivenUpCount;                                         // surfaces that are only kept
static uint32_t UserBits;                                        // those that contexts have
static GLContext* Users[32];                                     // and whose they are

// ---- The list ------------------------------------------------------------------------------------------------------
// All of it under the guard.

static uint32_t& UsersOf(TextureSurfaces* surfaces) {
    return surfaces->object ? surfaces->object->users : surfaces->users;
}

static void FreeSurfaces(TextureSurfaces* surfaces) {
    surfaces->older->newer = surfaces->newer;
    surfaces->newer->older = surfaces->older;
    ReleaseTextureSurfaces(surfaces->faces);
    WglFree(surfaces);
    --GivenUpCount;
}

static void RemoveUser(TextureSurfaces* surfaces, uint32_t bit) {
    UsersOf(surfaces) &= ~bit;
    if (!surfaces->object && !surfaces->users) {
        FreeSurfaces(surfaces);
    }
}

static void GiveUp(TextureObject* object) {
    TextureSurfaces* surfaces = object->surfaces;
    if (!surfaces) {
        return;
    }
    surfaces->users = object->users;  // which may still look for it, and take what comes next
    surfaces->object = nullptr;
    ++GivenUpCount;
    object->surfaces = nullptr;
    object->firstPlaced = object->endPlaced = 0;
    RemoveUser(surfaces, 0);
}

// Runs `visit` for all surfaces from the oldest on; it may free the one that it gets.
template <class Visit> static void ForEachSurfaces(Visit visit) {
    for (TextureSurfaces *surfaces = List.newer, *next; surfaces != &List; surfaces = next) {
        next = surfaces->newer;
        visit(surfaces);
    }
}

// ---- Users ---------------------------------------------------------------------------------------------------------

// False when too many contexts draw at once.
static bool BecomeUser(GLContext* context) {
    uint32_t& bit = context->textures.userBit;
    if (!bit && ~UserBits) {
        bit = ~UserBits & (UserBits + 1);
        UserBits |= bit;
        Users[std::countr_zero(bit)] = context;
    }
    return bit;
}

void LetGoTextures(GLContext* context) {
    const SectionLock guard(&TextureMemorySection);
    const uint32_t bit = context->textures.userBit;
    ForEachSurfaces([bit](TextureSurfaces* surfaces) { RemoveUser(surfaces, bit); });
    UserBits &= ~bit;
    context->textures.userBit = 0;
    MarkDirtyOutside(context, DIRTY_TEXTURE);
}

void EvictTextures() {
    const SectionLock guard(&TextureMemorySection);
    ForEachSurfaces([](TextureSurfaces* surfaces) {
        if (surfaces->object) {
            GiveUp(surfaces->object);
        }
    });
    // Registers still name what left, while another context may give a texture its next place and change it there.
    for (uint32_t left = UserBits; left; left &= left - 1) {
        MarkDirtyOutside(Users[std::countr_zero(left)], DIRTY_TEXTURE);
    }
}

void InvalidateTexture(TextureObject* object) {
    // Others may be giving it up, and an object without surfaces may end at once.
    const SectionLock guard(&TextureMemorySection);
    GiveUp(object);
}

// ---- Room ----------------------------------------------------------------------------------------------------------

static bool IsCurrent(const GLContext* context, const TextureObject* object) {
    const auto& current = context->textures.current;
    return std::find(current, current + MaxTextureUnits, object) != current + MaxTextureUnits;
}

// Not when another context draws with a texture, or a unit needs it now.
static bool MayLeave(const GLContext* context, const TextureObject* object) {
    return object && !(object->users & ~context->textures.userBit) && !IsCurrent(context, object);
}

static int CountThoseWhoMayLeave(const GLContext* context) {
    const SectionLock guard(&TextureMemorySection);
    int count = 0;
    ForEachSurfaces([&](const TextureSurfaces* surfaces) { count += MayLeave(context, surfaces->object); });
    return count;
}

// Waits for the context's commands, and frees what they alone kept of textures that left.
static void FreeEvictedTextures(GLContext* context) {
    context->procs.finishEngine(context);
    const SectionLock guard(&TextureMemorySection);
    const uint32_t bit = context->textures.userBit;
    bool freed = false;
    ForEachSurfaces([&](TextureSurfaces* surfaces) {
        if (!surfaces->object) {
            freed |= (surfaces->users & bit) != 0;
            RemoveUser(surfaces, bit);
        }
    });
    if (freed) {  // the registers may still name them
        ++context->textures.clearances;
        MarkDirty(context, DIRTY_TEXTURE);
    }
}

void FreeTextureMemory() {
    EvictTextures();
    GLContext* context = GetCurrentContextAttach();
    if (context->buffers.drawable && context->validation.beginState != InsideBegin) {
        FreeEvictedTextures(context);
    }
}

static void Evict(TextureObject* object) {
    object->users = 0;
    GiveUp(object);
}

// Lets some of the oldest leave, of those that weren't drawn with for so many frames. False when there are none.
static bool EvictOldest(const GLContext* context, uint32_t idleFrames) {
    int evicted = 0;
    ForEachSurfaces([&](const TextureSurfaces* surfaces) {
        TextureObject* object = surfaces->object;
        if (evicted < EvictedAtOnce && MayLeave(context, object) && FrameCounter - object->checkedFrame >= idleFrames) {
            Evict(object);
            ++evicted;
        }
    });
    return evicted > 0;
}

static bool EvictNewest(const GLContext* context) {
    TextureSurfaces* surfaces = List.older;
    while (surfaces != &List && !MayLeave(context, surfaces->object)) {
        surfaces = surfaces->older;
    }
    if (surfaces == &List) {
        return false;
    }
    Evict(surfaces->object);
    return true;
}

// Whether the last frames had too little room for what they draw with, as this one has.
static bool IsAlwaysShort() {
    static uint32_t first, last;  // of a run of such frames
    if (FrameCounter - last > 1) {
        first = FrameCounter;
    }
    last = FrameCounter;
    return FrameCounter - first >= 2;
}

// False when none could leave. Those that frames draw with no more go first, then the oldest: their places may fit
// better. Where each frame is short of room it needs the oldest next: the newest goes.
static bool MakeRoom(GLContext* context) {
    FreeEvictedTextures(context);
    const SectionLock guard(&TextureMemorySection);
    return EvictOldest(context, 2) || (IsAlwaysShort() ? EvictNewest(context) : EvictOldest(context, 0));
}

// ---- Residency -----------------------------------------------------------------------------------------------------

static bool IsLost(const TextureSurfaces* surfaces) {
    return std::any_of(surfaces->faces, surfaces->faces + TextureFaceCount,
                       [](IDirectDrawSurface* surface) { return surface && surface->IsLost() != DD_OK; });
}

// Whether surfaces hold the texture's texels already.
static bool IsPlaced(const TextureObject* object) {
    return object->surfaces && !IsLost(object->surfaces);
}

static HRESULT CreateSurfaces(GLContext* context, TextureObject* object) {
    auto* surfaces = static_cast<TextureSurfaces*>(WglMalloc(sizeof(TextureSurfaces)));
    if (!surfaces) {
        return DDERR_OUTOFMEMORY;
    }
    HRESULT result = CreateTextureSurfaces(object, surfaces->faces);
    if (result == DD_OK && !FillTextureSurfaces(context, object, surfaces->faces)) {
        ReleaseTextureSurfaces(surfaces->faces);
        result = DDERR_GENERIC;
    }
    if (result != DD_OK) {
        WglFree(surfaces);
        return result;
    }
    surfaces->object = object;
    surfaces->older = List.older;
    surfaces->newer = &List;
    List.older = List.older->newer = surfaces;
    object->surfaces = surfaces;
    ++object->placements;
    return DD_OK;
}

// Makes the context a user of the texture's surfaces. Where there are none it makes them, when it may.
static HRESULT Place(GLContext* context, TextureObject* object, bool mayCreate) {
    const SectionLock guard(&TextureMemorySection);
    if (!BecomeUser(context)) {
        return DDERR_GENERIC;
    }
    object->users = (object->users & UserBits) | context->textures.userBit;
    if (IsPlaced(object)) {
        return DD_OK;
    }
    GiveUp(object);
    return mayCreate ? CreateSurfaces(context, object) : DDERR_NOTFOUND;
}

// Where all that could leave did so in vain, nobody leaves again until there are more.
static bool PlaceInsteadOfOthers(GLContext* context, TextureObject* object) {
    const int others = CountThoseWhoMayLeave(context);
    if (others <= object->evictedInVain) {
        return false;
    }
    while (MakeRoom(context)) {
        const HRESULT result = Place(context, object, true);
        if (result != DDERR_OUTOFVIDEOMEMORY) {
            return result == DD_OK;
        }
    }
    object->evictedInVain = others;
    return false;
}

bool PlaceTexture(GLContext* context, TextureObject* object) {
    object->checkedFrame = FrameCounter;
    if (Place(context, object, false) == DD_OK) {
        return true;
    }
    if (GivenUpCount > 0) {
        FreeEvictedTextures(context);
    }
    if (!HasSurfaceForm(object)) {
        return false;
    }
    const HRESULT result = Place(context, object, true);
    return result == DD_OK || (result == DDERR_OUTOFVIDEOMEMORY && PlaceInsteadOfOthers(context, object));
}

// Surfaces are lost together with the window's, which a swap finds out: that they are there is checked once a frame.
bool MakeTextureResident(GLContext* context, TextureObject* object) {
    const bool checked =
        object->surfaces && object->users & context->textures.userBit && object->checkedFrame == FrameCounter;
    return checked || PlaceTexture(context, object);
}
