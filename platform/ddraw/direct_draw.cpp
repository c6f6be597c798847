// DDRAW.DLL: the objects behind both versions of the interface.
#include <ddraw.h>
#include <unistd.h>

#include "ddraw/calls.h"
#include "ddraw/surfaces.h"

namespace DirectDraw {

namespace {

struct Version1 {
    using DirectDraw = IDirectDraw;
    using Surface = IDirectDrawSurface;
    using Description = DDSURFACEDESC;
    using Caps = DDSCAPS;
    using Locked = void;
    static constexpr char Name[] = "IDirectDraw", SurfaceName[] = "IDirectDrawSurface";
};

struct Version7 {
    using DirectDraw = IDirectDraw7;
    using Surface = IDirectDrawSurface7;
    using Description = DDSURFACEDESC2;
    using Caps = DDSCAPS2;
    using Locked = RECT;
    static constexpr char Name[] = "IDirectDraw7", SurfaceName[] = "IDirectDrawSurface7";
};

// A record of either version as one of version 7, and back.
template <class Long, class Short> Long Widen(const Short& record) {
    Long result = {};
    memcpy(&result, &record, sizeof record);
    return result;
}

template <class Short, class Long> void Narrow(const Long& record, Short* result) {
    memcpy(result, &record, sizeof *result);
}

template <class Description> HRESULT Answer(const DDSURFACEDESC2& description, Description* result) {
    if (!result || result->dwSize != sizeof *result) {
        return DDERR_INVALIDPARAMS;
    }
    Narrow(description, result);
    result->dwSize = sizeof *result;
    return DD_OK;
}

template <class Version> class SurfaceObject final : public Version::Surface, public Surface {
    using Face = typename Version::Surface;
    using Description = typename Version::Description;
    using Caps = typename Version::Caps;
    static constexpr auto& Name = Version::SurfaceName;

public:
    static Surface* Make() { return new SurfaceObject; }

    ULONG WINAPI AddRef() override { return ++references; }

    // A release that a test has fail leaves the surface as it is.
    ULONG WINAPI Release() override {
        return Enter(Name, "Release") == DD_OK ? ReleaseSurface(this) : references.load();
    }

    HRESULT WINAPI Blt(LPRECT to, Face* source, LPRECT from, DWORD flags, LPDDBLTFX effects) override {
        ENTER(Name, "Blt");
        return BlitSurface(*this, to, static_cast<SurfaceObject*>(source), from, flags, effects);
    }

    HRESULT WINAPI Flip(Face* target, DWORD flags) override {
        ENTER(Name, "Flip");
        return target ? DDERR_UNSUPPORTED : FlipSurface(*this, flags);
    }

    HRESULT WINAPI GetAttachedSurface(Caps* caps, Face** result) override {
        ENTER(Name, "GetAttachedSurface");
        Surface* const found = FindAttached(*this, Widen<DDSCAPS2>(*caps));
        if (!found) {
            return DDERR_NOTFOUND;
        }
        ++found->references;
        *result = static_cast<SurfaceObject*>(found);
        return DD_OK;
    }

    HRESULT WINAPI GetCaps(Caps* caps) override {
        ENTER(Name, "GetCaps");
        Narrow(description.ddsCaps, caps);
        return DD_OK;
    }

    HRESULT WINAPI GetPixelFormat(LPDDPIXELFORMAT format) override {
        ENTER(Name, "GetPixelFormat");
        *format = description.ddpfPixelFormat;
        return DD_OK;
    }

    HRESULT WINAPI GetSurfaceDesc(Description* result) override {
        ENTER(Name, "GetSurfaceDesc");
        return Answer(description, result);
    }

    HRESULT WINAPI IsLost() override {
        ENTER(Name, "IsLost");
        return StateOf(*this);
    }

    HRESULT WINAPI Lock(LPRECT part, Description* result, DWORD flags, HANDLE event) override {
        ENTER(Name, "Lock");
        if (!result || result->dwSize != sizeof *result) {
            return DDERR_INVALIDPARAMS;
        }
        DDSURFACEDESC2 locked;
        const HRESULT error = LockSurface(*this, part, flags, &locked);
        return error == DD_OK ? Answer(locked, result) : error;
    }

    HRESULT WINAPI Restore() override {
        ENTER(Name, "Restore");
        return RestoreSurface(*this);
    }

    HRESULT WINAPI SetClipper(IDirectDrawClipper* newClipper) override {
        ENTER(Name, "SetClipper");
        SetSurfaceClipper(*this, static_cast<Clipper*>(newClipper));
        return DD_OK;
    }

    HRESULT WINAPI Unlock(typename Version::Locked* locked) override {
        ENTER(Name, "Unlock");
        if constexpr (std::is_same_v<typename Version::Locked, RECT>) {
            return UnlockSurface(*this, locked);
        }
        return UnlockSurface(*this, nullptr);
    }
};

template <class Version> class ObjectMethods : public Version::DirectDraw {
    using Description = typename Version::Description;
    static constexpr auto& Name = Version::Name;

public:
    ObjectMethods() { ++Os::Counts.directDrawObjects; }

    ULONG WINAPI AddRef() override { return ++references; }

    ULONG WINAPI Release() override {
        if (Enter(Name, "Release") != DD_OK) {
            return references;
        }
        const ULONG left = --references;
        if (!left) {
            delete this;
        }
        return left;
    }

    HRESULT WINAPI CreateClipper(DWORD flags, IDirectDrawClipper** clipper, IUnknown* outer) override {
        ENTER(Name, "CreateClipper");
        *clipper = new Clipper;
        return DD_OK;
    }

    HRESULT WINAPI CreateSurface(Description* description, typename Version::Surface** result,
                                 IUnknown* outer) override {
        ENTER(Name, "CreateSurface");
        if (!description || description->dwSize != sizeof *description) {
            return DDERR_INVALIDPARAMS;
        }
        if (!level) {
            return DDERR_NOCOOPERATIVELEVELSET;
        }
        Surface* surface;
        const HRESULT error =
            ::DirectDraw::CreateSurface(Widen<DDSURFACEDESC2>(*description), SurfaceObject<Version>::Make, &surface);
        if (error == DD_OK) {
            *result = static_cast<SurfaceObject<Version>*>(surface);
        }
        return error;
    }

    HRESULT WINAPI GetDisplayMode(Description* mode) override {
        ENTER(Name, "GetDisplayMode");
        return Answer(DescribeMode(), mode);
    }

    HRESULT WINAPI SetCooperativeLevel(HWND window, DWORD flags) override {
        ENTER(Name, "SetCooperativeLevel");
        const bool exclusive = flags & DDSCL_EXCLUSIVE;
        if (exclusive ? !(flags & DDSCL_FULLSCREEN) || !IsWindow(window) : !(flags & DDSCL_NORMAL)) {
            return DDERR_INVALIDPARAMS;
        }
        if (exclusive && !VideoMemory::TakeScreen(getpid())) {
            return DDERR_EXCLUSIVEMODEALREADYSET;
        }
        if (!exclusive) {
            LeaveScreen();
        }
        level = flags;
        return DD_OK;
    }

protected:
    virtual ~ObjectMethods() {
        LeaveScreen();
        --Os::Counts.directDrawObjects;
    }

private:
    void LeaveScreen() {
        if (level & DDSCL_EXCLUSIVE) {
            VideoMemory::LeaveScreen(getpid());
        }
    }

    std::atomic<ULONG> references = 1;
    DWORD level = 0;  // 0 before the first SetCooperativeLevel
};

using Object1 = ObjectMethods<Version1>;

class Object7 final : public ObjectMethods<Version7> {
    HRESULT WINAPI GetAvailableVidMem(LPDDSCAPS2 caps, LPDWORD total, LPDWORD free) override {
        ENTER(Version7::Name, "GetAvailableVidMem");
        *total = VideoMemory::Size;
        *free = VideoMemory::FreeBytes();
        return DD_OK;
    }

    HRESULT WINAPI TestCooperativeLevel() override {
        ENTER(Version7::Name, "TestCooperativeLevel");
        const int owner = VideoMemory::ScreenOwner();
        return owner && owner != getpid() ? DDERR_EXCLUSIVEMODEALREADYSET : DD_OK;
    }
};

}  // namespace

}  // namespace DirectDraw

HRESULT WINAPI DirectDrawCreate(GUID* driver, LPDIRECTDRAW* directDraw, IUnknown* outer) {
    if (long error = DDERR_GENERIC; Os::Fails("DirectDrawCreate", &error)) {
        return error;
    }
    *directDraw = new DirectDraw::Object1;
    return DD_OK;
}

HRESULT WINAPI DirectDrawCreateEx(GUID* driver, LPVOID* directDraw, REFIID id, IUnknown* outer) {
    if (long error = DDERR_GENERIC; Os::Fails("DirectDrawCreateEx", &error)) {
        return error;
    }
    if (!(id == IID_IDirectDraw7)) {
        return DDERR_INVALIDPARAMS;
    }
    *directDraw = static_cast<IDirectDraw7*>(new DirectDraw::Object7);
    return DD_OK;
}

static const bool Registered = [] {
    static const Os::Export exports[] = {{"DirectDrawCreate", reinterpret_cast<void*>(DirectDrawCreate)},
                                         {"DirectDrawCreateEx", reinterpret_cast<void*>(DirectDrawCreateEx)}};
    Os::RegisterLibrary("DDRAW.DLL", exports, std::size(exports));
    return true;
}();
