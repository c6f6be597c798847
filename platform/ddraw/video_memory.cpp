/*
 * Hands out video and AGP memory to the processes of the machine from one shared list, and keeps
 * track of which image shows and who owns the screen. Each operation builds an Access, which locks
 * the list and first brings it in step with the display mode. Live surfaces are ordered by offset,
 * and free room is found as the gaps between them. A mode change or a new screen owner marks
 * surfaces as lost, and Restore clears the mark. The Sim functions at the end let tests look at
 * the list and its pixels.
 */
#include "ddraw/video_memory.h"

#include <ddraw.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <utility>

#include "card/card.h"
#include "card/machine.h"
#include "os/machine_lock.h"
#include "os/os.h"

namespace VideoMemory {

namespace {

// The start of video memory is kept for the screen, however large a mode is.
constexpr uint32_t ScreenRoom = 32u << 20;
// Slot numbers are stored in 16 bits in `order`, so this can't grow beyond 65536.
constexpr uint32_t MaxSurfaces = 16384;

// Lies in memory of the machine.
struct List {
    Os::MachineLock lock;
    int modeGeneration;
    uint32_t screenOffset, screenSize;  // of the image that shows; a flip chain's may lie anywhere
    int screenPitch;
    int screenOwner;
    // Goes up with each change of owner in TakeScreen, so that IsScreenNewlyTaken can tell one
    // taking from the next.
    uint32_t screenTakings;
    uint32_t lastNumber;
    uint32_t count;
    uint16_t order[MaxSurfaces];  // the live surfaces by their offsets
    // A surface stays in its slot for life and just `order` is rearranged, so pointers from
    // Allocate stay valid. A number of 0 marks a free slot.
    Surface surfaces[MaxSurfaces];
};

List& Shared() {
    static List& list = *static_cast<List*>(Os::MachineMemory("surfaces", sizeof(List)));
    return list;
}

// Rounds a row up to a power of two, whose negative serves as the mask. 200 bytes become 208 by
// units of 16; 8200 bytes become 8224 by units of 32.
int PitchFor(int width, int bytesPerPixel) {
    const int bytes = width * bytesPerPixel;
    const int unit = bytes > 8192 ? 32 : 16;  // a texture's pitch is sent as nine bits and a shift
    return (bytes + unit - 1) & -unit;
}

// Signal 0 just asks whether the process exists. Being refused for lack of rights still proves
// that it does, so only ESRCH counts as dead.
bool IsAlive(int processId) {
    return processId == OtherProgram || !kill(processId, 0) || errno != ESRCH;
}

// Offsets in both kinds of memory share one number range, with AGP memory from AgpChipAddress on.
bool InAgp(uint32_t offset) {
    return offset >= AgpChipAddress;
}

// The machine's list, locked and in step with the display mode.
class Access {
public:
    // The members are set in the order of their declaration, so the mode is read before the lock
    // is held, and the list is touched only after.
    Access() : mode(Os::CurrentMode()), list(Shared()), guard(list.lock) {
        // Another process may have seen a newer mode meanwhile.
        if (mode.generation - list.modeGeneration > 0) {
            list.modeGeneration = mode.generation;
            list.screenOffset = 0;
            list.screenPitch = PitchFor(mode.width, mode.bits / 8);
            list.screenSize = static_cast<uint32_t>(list.screenPitch * mode.height);
            if (list.screenSize > ScreenRoom) {
                Os::ReportFault("no room for the screen in video memory");
            }
            // In a new mode the screen is back at offset 0, and the surfaces of all processes are
            // lost.
            LoseSurfaces(0);
        }
    }

    uint32_t Count() const { return list.count; }
    Surface& At(uint32_t index) { return list.surfaces[list.order[index]]; }

    void LoseSurfaces(int spared) {
        for (uint32_t i = 0; i < list.count; ++i) {
            // Surfaces that are lost already stay so, even those of the spared process.
            At(i).lost |= At(i).processId != spared;
        }
    }

    // The first index whose surface lies behind an offset.
    uint32_t Behind(uint32_t offset) const {
        // The entry before the answer is thus the last surface that starts at or before the
        // offset. Find and FreeAgp rely on this.
        const uint16_t *first = list.order, *end = first + list.count;
        const auto lies = [&](uint32_t at, uint16_t slot) { return at < list.surfaces[slot].offset; };
        return static_cast<uint32_t>(std::upper_bound(first, end, offset, lies) - first);
    }

    void Sort() {
        std::sort(list.order, list.order + list.count, [&](uint16_t one, uint16_t other) {
            return list.surfaces[one].offset < list.surfaces[other].offset;
        });
    }

    // The first free range of a size between two offsets; `end` when there is none.
    uint32_t Place(uint32_t size, uint32_t start, uint32_t end) {
        // First fit: tries the start, then the room behind each surface in turn.
        uint32_t place = start;
        // Behind(start - 1) is the first surface at or after the start. A start of 0 is treated
        // apart, as the subtraction would wrap.
        for (uint32_t i = start ? Behind(start - 1) : 0; i < list.count && At(i).offset < end; ++i) {
            if (At(i).offset - place >= size) {
                return place;
            }
            // The next candidate lies at a multiple of 16 bytes: 1000 bytes from offset 0 on lead
            // to 1008.
            place = (At(i).offset + At(i).size + 15) & ~15u;
        }
        return end - place >= size ? place : end;
    }

    // Copies a surface into a free slot and inserts the slot where the order by offset asks for
    // it. Null when all slots are taken.
    Surface* Add(Surface surface) {
        Surface* const slot = std::find_if(list.surfaces, list.surfaces + MaxSurfaces,
                                           [](const Surface& other) { return !other.number; });
        if (slot == list.surfaces + MaxSurfaces) {
            return nullptr;
        }
        // Numbers grow with each surface, so they also tell the order of creation.
        surface.number = ++list.lastNumber;
        *slot = surface;
        const uint32_t index = Behind(surface.offset);
        std::copy_backward(list.order + index, list.order + list.count, list.order + list.count + 1);
        list.order[index] = static_cast<uint16_t>(slot - list.surfaces);
        ++list.count;
        return slot;
    }

    // Puts the image that a flip chain showed where the screen lies otherwise.
    void KeepShownImage() {
        if (list.screenOffset) {
            // A flip chain's other image lies behind ScreenRoom and the image is no larger than
            // that room, so the two ranges don't overlap.
            memcpy(Base(), Base() + list.screenOffset, list.screenSize);
            list.screenOffset = 0;
        }
    }

    void Remove(uint32_t index) {
        Surface& surface = At(index);
        // The image that shows is moved before its memory can be given to another surface.
        if (surface.caps & DDSCAPS_PRIMARYSURFACE && surface.offset == list.screenOffset) {
            KeepShownImage();
        }
        // Clears the number too, which frees the slot.
        surface = {};
        std::copy(list.order + index + 1, list.order + list.count, list.order + index);
        --list.count;
    }

    void Remove(const Surface* surface) {
        for (uint32_t i = 0; i < list.count; ++i) {
            if (&At(i) == surface) {
                Remove(i);
                return;
            }
        }
    }

    // What a process leaves behind when it ends is free.
    void RemoveDeadOnes() {
        // Goes backwards because Remove shifts the later entries down by one.
        for (uint32_t i = list.count; i-- > 0;) {
            if (At(i).processId != getpid() && !IsAlive(At(i).processId)) {
                Remove(i);
            }
        }
    }

    const Os::ScreenMode mode;
    List& list;

private:
    // Declared last, so it is made after `list`, whose lock it holds until the Access ends.
    std::lock_guard<Os::MachineLock> guard;
};

Os::ScreenImage ShownImage() {
    Access access;
    return {Base() + access.list.screenOffset, access.list.screenPitch};
}

// Runs while the program's static objects are set up, and so puts the hook in place before it is
// used from main on.
const bool Installed = [] {
    Os::ScreenImageHook = ShownImage;
    return true;
}();

}  // namespace

uint8_t* Base() {
    static uint8_t* const base = static_cast<uint8_t*>(Os::MachineMemory("video memory", Size));
    return base;
}

uint8_t* AgpBase() {
    static uint8_t* const base = static_cast<uint8_t*>(Os::MachineMemory("AGP memory", AgpSize));
    return base;
}

uint8_t* Address(uint32_t offset) {
    return InAgp(offset) ? AgpBase() + (offset - AgpChipAddress) : Base() + offset;
}

Surface* Allocate(int width, int height, int bytesPerPixel, DWORD caps) {
    Surface surface = {
        .width = width, .height = height, .bytesPerPixel = bytesPerPixel, .caps = caps, .processId = getpid()};
    // The width is bounded before PitchFor multiplies it.
    if (width < 1 || height < 1 || width > static_cast<int>(MaxPitch) || height > 65536 ||
        PitchFor(width, bytesPerPixel) > static_cast<int>(MaxPitch)) {
        return nullptr;
    }
    surface.pitch = PitchFor(width, bytesPerPixel);
    // Worked out in 64 bits, as a product of 2^32 would wrap to 0 in 32. The size is then cut to
    // Size, which is more than local memory has behind ScreenRoom.
    const uint64_t size = uint64_t{static_cast<uint32_t>(surface.pitch)} * static_cast<uint32_t>(height);
    surface.size = static_cast<uint32_t>(std::min<uint64_t>(size, Size));
    Access access;
    // Primary surfaces skip the search for room. Those of several processes share the start of
    // video memory.
    if (caps & DDSCAPS_PRIMARYSURFACE) {
        return access.Add(surface);  // at the start
    }
    const bool inAgp = caps & DDSCAPS_NONLOCALVIDMEM;
    const uint32_t end = inAgp ? AgpChipAddress + AgpSize : Size;
    // The second try comes after the surfaces of ended processes are removed.
    for (const bool again : {false, true}) {
        surface.offset = access.Place(surface.size, inAgp ? AgpChipAddress : ScreenRoom, end);
        if (surface.offset != end) {
            return access.Add(surface);
        }
        if (!again) {
            access.RemoveDeadOnes();
        }
    }
    return nullptr;
}

void Free(Surface* surface) {
    Access access;
    access.Remove(surface);
}

const Surface* Find(uint32_t offset, uint32_t size) {
    Access access;
    // Starts at the last surface at or before the offset, and goes further back only among
    // surfaces with the same offset.
    for (uint32_t i = access.Behind(offset); i-- > 0;) {
        const Surface& surface = access.At(i);
        const uint32_t inside = offset - surface.offset;
        // Compares with what is left behind `inside`, as offset + size could overflow. In a
        // surface at 1000 with 500 bytes, 100 bytes from 1400 on just fit.
        if (inside < surface.size && size <= surface.size - inside) {
            return &surface;
        }
        if (!i || access.At(i - 1).offset != surface.offset) {  // else primary surfaces of several processes
            break;
        }
    }
    return nullptr;
}

uint32_t FreeBytes() {
    Access access;
    access.RemoveDeadOnes();
    // Answers the sum of free bytes, which may lie in several gaps, so one surface of this size
    // needn't fit. Primary surfaces are told by their caps, because a flip changes their offsets.
    uint32_t free = Size - ScreenRoom;
    for (uint32_t i = 0; i < access.Count(); ++i) {
        const Surface& surface = access.At(i);
        free -= InAgp(surface.offset) || surface.caps & DDSCAPS_PRIMARYSURFACE ? 0 : surface.size;
    }
    return free;
}

// Processes share such a block, so it belongs to none.
uint32_t AllocateAgp(uint32_t size) {
    Access access;
    constexpr uint32_t end = AgpChipAddress + AgpSize;
    // Empty and oversized requests end up like a full AGP memory, with the answer 0.
    const uint32_t place = size && size <= AgpSize ? access.Place(size, AgpChipAddress, end) : end;
    return place != end && access.Add({.offset = place, .size = size}) ? place : 0;
}

void FreeAgp(uint32_t chipAddress) {
    Access access;
    const uint32_t index = access.Behind(chipAddress);
    // Only the exact start of a block frees it; other addresses change nothing.
    if (index && access.At(index - 1).offset == chipAddress) {
        access.Remove(index - 1);
    }
}

void Exchange(Surface* one, Surface* other) {
    Access access;
    std::swap(one->offset, other->offset);
    uint32_t& shown = access.list.screenOffset;
    // The offsets are swapped already. With the front at 0 and the back at B, 0 now belongs to
    // `other`, so B becomes the shown offset. If neither surface showed, as with left eyes,
    // nothing changes.
    shown = shown == one->offset ? other->offset : shown == other->offset ? one->offset : shown;
    // Swapped offsets break the order that Behind and Place search by.
    access.Sort();
}

bool IsLost(const Surface& surface) {
    Access access;
    return surface.lost;
}

// Fails while another process owns the screen. Just the mark is cleared; the old pixels don't come
// back.
bool Restore(Surface* surface) {
    Access access;
    if (access.list.screenOwner && access.list.screenOwner != getpid()) {
        return false;
    }
    if (surface->caps & DDSCAPS_PRIMARYSURFACE) {
        // After flips the primary's memory may lie elsewhere than at the start, so the screen has
        // to follow it.
        access.list.screenOffset = surface->offset;
    }
    surface->lost = false;
    return true;
}

bool TakeScreen(int processId) {
    // Queued work is done before the screen changes hands, and the card is locked before the list.
    Card::Finish();
    const Card::Lock cardLock;
    Access access;
    int& owner = access.list.screenOwner;
    // A living owner keeps the screen against other processes, but not against OtherProgram. A
    // dead one is replaced.
    if (processId != OtherProgram && owner && owner != processId && IsAlive(owner)) {
        return false;
    }
    // Taking the screen again as its owner changes nothing, so no surfaces get lost.
    if (owner != processId) {
        owner = processId;
        ++access.list.screenTakings;
        access.KeepShownImage();
        access.LoseSurfaces(processId);
    }
    return true;
}

void LeaveScreen(int processId) {
    Access access;
    if (access.list.screenOwner == processId) {
        access.list.screenOwner = 0;
        access.KeepShownImage();
    }
}

int ScreenOwner() {
    Access access;
    int& owner = access.list.screenOwner;
    // An owner that ended without leaving is noticed here, at the next question.
    if (owner && !IsAlive(owner)) {
        owner = 0;
        access.KeepShownImage();
    }
    return owner;
}

bool IsScreenNewlyTaken() {
    thread_local uint32_t known;
    // Comes before the Access, because ScreenOwner locks the list itself.
    const int owner = ScreenOwner();
    Access access;
    // True once per thread for each taking by another process. With 0 known and 3 takings it
    // answers true and remembers 3, so the next call answers false.
    return owner && owner != getpid() && std::exchange(known, access.list.screenTakings) != access.list.screenTakings;
}

}  // namespace VideoMemory

std::vector<Sim::SurfaceInfo> Sim::Surfaces() {
    VideoMemory::Access access;
    access.RemoveDeadOnes();
    std::vector<VideoMemory::Surface> surfaces;
    for (uint32_t i = 0; i < access.Count(); ++i) {
        // Blocks from AllocateAgp are added without caps and are passed over.
        if (access.At(i).caps) {
            surfaces.push_back(access.At(i));
        }
    }
    // By age, which FindSurface needs to get the newest one.
    std::sort(surfaces.begin(), surfaces.end(),
              [](const auto& one, const auto& other) { return one.number < other.number; });
    std::vector<SurfaceInfo> result;
    for (const VideoMemory::Surface& surface : surfaces) {
        const auto has = [&](DWORD caps) { return (surface.caps & caps) == caps; };
        // The first match decides, so a texture that is also a 3D device counts as a texture.
        const auto kind = has(DDSCAPS_PRIMARYSURFACE)                        ? SurfaceInfo::Primary
                          : has(DDSCAPS_ZBUFFER)                             ? SurfaceInfo::Depth
                          : has(DDSCAPS_TEXTURE)                             ? SurfaceInfo::Texture
                          : has(DDSCAPS_BACKBUFFER) || has(DDSCAPS_3DDEVICE) ? SurfaceInfo::BackBuffer
                                                                             : SurfaceInfo::OffScreen;
        result.push_back({kind, surface.offset, surface.width, surface.height, surface.pitch, surface.bytesPerPixel,
                          surface.caps, surface.purpose, surface.lost});
    }
    return result;
}

uint32_t Sim::SurfacePixel(const SurfaceInfo& surface, int x, int y) {
    if (x < 0 || y < 0 || x >= surface.width || y >= surface.height) {
        return 0;
    }
    const uint8_t* bytes = VideoMemory::Address(surface.offset) + y * surface.pitch + x * surface.bytesPerPixel;
    uint32_t pixel = 0;
    if (surface.bytesPerPixel == 4) {  // tests read whole pictures
        memcpy(&pixel, bytes, 4);
    } else {
        // Fills the first bytes of the number and leaves the rest 0.
        memcpy(&pixel, bytes, static_cast<size_t>(surface.bytesPerPixel));
    }
    return pixel;
}

Sim::SurfaceInfo Sim::FindSurface(SurfaceInfo::Kind kind) {
    const std::vector<SurfaceInfo> surfaces = Surfaces();
    // Searched from the end, so the newest surface of the kind is found.
    const auto found =
        std::find_if(surfaces.rbegin(), surfaces.rend(), [&](const auto& info) { return info.kind == kind; });
    if (found == surfaces.rend()) {
        Os::ReportFault("no live surface of kind " + std::to_string(kind));
        return {};
    }
    return *found;
}

void Sim::SetScreenOwnedByOther(bool owned) {
    if (owned) {
        VideoMemory::TakeScreen(VideoMemory::OtherProgram);
    } else {
        VideoMemory::LeaveScreen(VideoMemory::OtherProgram);
    }
}
