// The process's DirectDraw objects, and what is said of their failures.
#include <cstdio>

#include "device/buffer_regions.h"
#include "device/stereo.h"
#include "device/surfaces.h"

static HMODULE Library;
static IDirectDraw7* PrimaryDDraw;
static IDirectDraw* TextureDDraw;

// ---- Errors --------------------------------------------------------------------------------------------------------

struct ErrorName {
    HRESULT code;
    const char* name;
};
#define NAME(code) \
    { code, #code }
static constexpr ErrorName ErrorNames[] = {
    NAME(DDERR_ALREADYINITIALIZED),
    NAME(DDERR_CANNOTATTACHSURFACE),
    NAME(DDERR_CANNOTDETACHSURFACE),
    NAME(DDERR_CURRENTLYNOTAVAIL),
    NAME(DDERR_EXCEPTION),
    NAME(DDERR_GENERIC),
    NAME(DDERR_HEIGHTALIGN),
    NAME(DDERR_INCOMPATIBLEPRIMARY),
    NAME(DDERR_INVALIDCAPS),
    NAME(DDERR_INVALIDCLIPLIST),
    NAME(DDERR_INVALIDMODE),
    NAME(DDERR_INVALIDOBJECT),
    NAME(DDERR_INVALIDPARAMS),
    NAME(DDERR_INVALIDPIXELFORMAT),
    NAME(DDERR_INVALIDRECT),
    NAME(DDERR_LOCKEDSURFACES),
    NAME(DDERR_NO3D),
    NAME(DDERR_NOALPHAHW),
    NAME(DDERR_NOCLIPLIST),
    NAME(DDERR_NOCOLORCONVHW),
    NAME(DDERR_NOCOOPERATIVELEVELSET),
    NAME(DDERR_NOCOLORKEY),
    NAME(DDERR_NOCOLORKEYHW),
    NAME(DDERR_NODIRECTDRAWSUPPORT),
    NAME(DDERR_NOEXCLUSIVEMODE),
    NAME(DDERR_NOFLIPHW),
    NAME(DDERR_NOGDI),
    NAME(DDERR_NOMIRRORHW),
    NAME(DDERR_NOTFOUND),
    NAME(DDERR_NOOVERLAYHW),
    NAME(DDERR_NORASTEROPHW),
    NAME(DDERR_NOROTATIONHW),
    NAME(DDERR_NOSTRETCHHW),
    NAME(DDERR_NOT4BITCOLOR),
    NAME(DDERR_NOT4BITCOLORINDEX),
    NAME(DDERR_NOT8BITCOLOR),
    NAME(DDERR_NOTEXTUREHW),
    NAME(DDERR_NOVSYNCHW),
    NAME(DDERR_NOZBUFFERHW),
    NAME(DDERR_NOZOVERLAYHW),
    NAME(DDERR_OUTOFCAPS),
    NAME(DDERR_OUTOFMEMORY),
    NAME(DDERR_OUTOFVIDEOMEMORY),
    NAME(DDERR_OVERLAYCANTCLIP),
    NAME(DDERR_OVERLAYCOLORKEYONLYONEACTIVE),
    NAME(DDERR_PALETTEBUSY),
    NAME(DDERR_COLORKEYNOTSET),
    NAME(DDERR_SURFACEALREADYATTACHED),
    NAME(DDERR_SURFACEALREADYDEPENDENT),
    NAME(DDERR_SURFACEBUSY),
    NAME(DDERR_SURFACEISOBSCURED),
    NAME(DDERR_SURFACELOST),
    NAME(DDERR_SURFACENOTATTACHED),
    NAME(DDERR_TOOBIGHEIGHT),
    NAME(DDERR_TOOBIGWIDTH),
    NAME(DDERR_UNSUPPORTED),
    NAME(DDERR_UNSUPPORTEDFORMAT),
    NAME(DDERR_UNSUPPORTEDMASK),
    NAME(DDERR_VERTICALBLANKINPROGRESS),
    NAME(DDERR_WASSTILLDRAWING),
    NAME(DDERR_XALIGN),
    NAME(DDERR_INVALIDDIRECTDRAWGUID),
    NAME(DDERR_DIRECTDRAWALREADYCREATED),
    NAME(DDERR_NODIRECTDRAWHW),
    NAME(DDERR_PRIMARYSURFACEALREADYEXISTS),
    NAME(DDERR_NOEMULATION),
    NAME(DDERR_REGIONTOOSMALL),
    NAME(DDERR_CLIPPERISUSINGHWND),
    NAME(DDERR_NOCLIPPERATTACHED),
    NAME(DDERR_NOHWND),
    NAME(DDERR_HWNDSUBCLASSED),
    NAME(DDERR_HWNDALREADYSET),
    NAME(DDERR_NOPALETTEATTACHED),
    NAME(DDERR_NOPALETTEHW),
    NAME(DDERR_BLTFASTCANTCLIP),
    NAME(DDERR_NOBLTHW),
    NAME(DDERR_NODDROPSHW),
    NAME(DDERR_OVERLAYNOTVISIBLE),
    NAME(DDERR_NOOVERLAYDEST),
    NAME(DDERR_INVALIDPOSITION),
    NAME(DDERR_NOTAOVERLAYSURFACE),
    NAME(DDERR_EXCLUSIVEMODEALREADYSET),
    NAME(DDERR_NOTFLIPPABLE),
    NAME(DDERR_CANTDUPLICATE),
    NAME(DDERR_NOTLOCKED),
    NAME(DDERR_CANTCREATEDC),
    NAME(DDERR_NODC),
    NAME(DDERR_WRONGMODE),
    NAME(DDERR_IMPLICITLYCREATED),
    NAME(DDERR_NOTPALETTIZED),
    NAME(DDERR_UNSUPPORTEDMODE),
};
#undef NAME

void ReportDDrawError(const char* text, HRESULT error) {
    const char* name = "Unknown";
    for (const ErrorName& row : ErrorNames) {
        if (row.code == error) {
            name = row.name;
            break;
        }
    }
    char message[256];
    snprintf(message, sizeof message, "WGL: %s: DDERROR = %s\n", text, name);
    WglMessage(message);
}

bool CheckDDraw(HRESULT result, const char* text) {
    if (result != DD_OK) {
        ReportDDrawError(text, result);
    }
    return result == DD_OK;
}

void FatalSurfaceError(HRESULT error) {
    if (error == DDERR_OUTOFVIDEOMEMORY) {
        MessageBoxA(GetDesktopWindow(),
                    "Warning:\nCan't Create a New Surface\nOut of video memory.\nThis program will exit.", "VYNGL",
                    MB_OK);
    }
    ExitProcess(1);
}

// ---- The objects ---------------------------------------------------------------------------------------------------

template <class Proc> static Proc FindProc(const char* name) {
    return reinterpret_cast<Proc>(reinterpret_cast<void*>(GetProcAddress(Library, name)));
}

static void CreateTextureDDraw() {
    using CreateProc = HRESULT(WINAPI*)(GUID*, IDirectDraw**, IUnknown*);
    auto create = FindProc<CreateProc>("DirectDrawCreate");
    const HRESULT result = create ? create(nullptr, &TextureDDraw, nullptr) : DDERR_UNSUPPORTED;
    if (!CheckDDraw(result, "DDraw: Texture Object Allocate: Create")) {
        TextureDDraw = nullptr;
        return;
    }
    TextureDDraw->SetCooperativeLevel(nullptr, DDSCL_NORMAL);
}

bool AttachDevice() {
    using CreateProc = HRESULT(WINAPI*)(GUID*, void**, REFIID, IUnknown*);
    Library = LoadLibraryA("DDRAW.DLL");
    auto create = Library ? FindProc<CreateProc>("DirectDrawCreateEx") : nullptr;
    void* object = nullptr;
    if (!create || create(nullptr, &object, IID_IDirectDraw7, nullptr) != DD_OK) {
        return false;
    }
    PrimaryDDraw = static_cast<IDirectDraw7*>(object);
    CreateTextureDDraw();
    return true;
}

void DetachDevice() {
    StereoLoseCurrent();  // another thread may have had the screen
    DeleteBufferRegions();
    if (TextureDDraw) {
        TextureDDraw->Release();
        TextureDDraw = nullptr;
    }
    if (PrimaryDDraw) {
        PrimaryDDraw->Release();
        PrimaryDDraw = nullptr;
    }
    if (Library) {
        FreeLibrary(Library);
        Library = nullptr;
    }
}

IDirectDraw7* GetPrimaryDDraw() {
    return PrimaryDDraw;
}

IDirectDraw* GetTextureDDraw() {
    return TextureDDraw;
}
