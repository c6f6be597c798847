// The part of the DirectDraw interface that the driver uses: version 7, and version 1 for textures.
#pragma once

#include <windows.h>

// ---- Results

#define MAKE_DDHRESULT(code) ((HRESULT)(0x88760000 + (code)))
#ifndef FAILED
// The sign bit alone decides, so the cast to the signed HRESULT matters: an unsigned value would
// pass this test whatever it held. DD_FALSE, which is 1, counts as success. The guard looks for
// FAILED only, so a header that already defines FAILED has to bring SUCCEEDED with it.
#define SUCCEEDED(result) ((HRESULT)(result) >= 0)
// For example, MAKE_DDHRESULT(450) is 0x88760000 + 0x1C2 = 0x887601C2; its top bit is set, so it
// is negative as an HRESULT and the test holds.
#define FAILED(result) ((HRESULT)(result) < 0)
#endif

#define DD_OK ((HRESULT)0)
// A success code that differs from DD_OK: FAILED does not catch it, so a caller that cares has to
// compare with DD_OK itself.
#define DD_FALSE ((HRESULT)1)
// The codes are written in decimal and added to a hexadecimal base, so in a debugger they appear
// converted: 5 gives 0x88760005, but 540 gives 0x8876021C.
#define DDERR_ALREADYINITIALIZED MAKE_DDHRESULT(5)
#define DDERR_CANNOTATTACHSURFACE MAKE_DDHRESULT(10)
#define DDERR_CANNOTDETACHSURFACE MAKE_DDHRESULT(20)
#define DDERR_CURRENTLYNOTAVAIL MAKE_DDHRESULT(40)
#define DDERR_EXCEPTION MAKE_DDHRESULT(55)
// Same value as COM's E_FAIL. This code, DDERR_INVALIDPARAMS, DDERR_OUTOFMEMORY and
// DDERR_UNSUPPORTED are general COM results, so they are spelled out instead of being built on the
// DirectDraw base.
#define DDERR_GENERIC ((HRESULT)0x80004005)
#define DDERR_HEIGHTALIGN MAKE_DDHRESULT(90)
#define DDERR_INCOMPATIBLEPRIMARY MAKE_DDHRESULT(95)
#define DDERR_INVALIDCAPS MAKE_DDHRESULT(100)
#define DDERR_INVALIDCLIPLIST MAKE_DDHRESULT(110)
#define DDERR_INVALIDMODE MAKE_DDHRESULT(120)
#define DDERR_INVALIDOBJECT MAKE_DDHRESULT(130)
#define DDERR_INVALIDPARAMS ((HRESULT)0x80070057)
#define DDERR_INVALIDPIXELFORMAT MAKE_DDHRESULT(145)
#define DDERR_INVALIDRECT MAKE_DDHRESULT(150)
#define DDERR_LOCKEDSURFACES MAKE_DDHRESULT(160)
#define DDERR_NO3D MAKE_DDHRESULT(170)
#define DDERR_NOALPHAHW MAKE_DDHRESULT(180)
#define DDERR_NOCLIPLIST MAKE_DDHRESULT(205)
#define DDERR_NOCOLORCONVHW MAKE_DDHRESULT(210)
#define DDERR_NOCOOPERATIVELEVELSET MAKE_DDHRESULT(212)
#define DDERR_NOCOLORKEY MAKE_DDHRESULT(215)
#define DDERR_NOCOLORKEYHW MAKE_DDHRESULT(220)
#define DDERR_NODIRECTDRAWSUPPORT MAKE_DDHRESULT(222)
#define DDERR_NOEXCLUSIVEMODE MAKE_DDHRESULT(225)
#define DDERR_NOFLIPHW MAKE_DDHRESULT(230)
#define DDERR_NOGDI MAKE_DDHRESULT(240)
#define DDERR_NOMIRRORHW MAKE_DDHRESULT(250)
#define DDERR_NOTFOUND MAKE_DDHRESULT(255)
#define DDERR_NOOVERLAYHW MAKE_DDHRESULT(260)
#define DDERR_NORASTEROPHW MAKE_DDHRESULT(280)
#define DDERR_NOROTATIONHW MAKE_DDHRESULT(290)
#define DDERR_NOSTRETCHHW MAKE_DDHRESULT(310)
#define DDERR_NOT4BITCOLOR MAKE_DDHRESULT(316)
#define DDERR_NOT4BITCOLORINDEX MAKE_DDHRESULT(317)
#define DDERR_NOT8BITCOLOR MAKE_DDHRESULT(320)
#define DDERR_NOTEXTUREHW MAKE_DDHRESULT(330)
#define DDERR_NOVSYNCHW MAKE_DDHRESULT(335)
#define DDERR_NOZBUFFERHW MAKE_DDHRESULT(340)
#define DDERR_NOZOVERLAYHW MAKE_DDHRESULT(350)
#define DDERR_OUTOFCAPS MAKE_DDHRESULT(360)
#define DDERR_OUTOFMEMORY ((HRESULT)0x8007000E)
#define DDERR_OUTOFVIDEOMEMORY MAKE_DDHRESULT(380)
#define DDERR_OVERLAYCANTCLIP MAKE_DDHRESULT(382)
#define DDERR_OVERLAYCOLORKEYONLYONEACTIVE MAKE_DDHRESULT(384)
#define DDERR_PALETTEBUSY MAKE_DDHRESULT(387)
#define DDERR_COLORKEYNOTSET MAKE_DDHRESULT(400)
#define DDERR_SURFACEALREADYATTACHED MAKE_DDHRESULT(410)
#define DDERR_SURFACEALREADYDEPENDENT MAKE_DDHRESULT(420)
#define DDERR_SURFACEBUSY MAKE_DDHRESULT(430)
#define DDERR_SURFACEISOBSCURED MAKE_DDHRESULT(440)
// The surface's memory has been taken away, for instance by a change of display mode. Restore
// gives the memory back but not the picture, which has to be drawn again.
#define DDERR_SURFACELOST MAKE_DDHRESULT(450)
#define DDERR_SURFACENOTATTACHED MAKE_DDHRESULT(460)
#define DDERR_TOOBIGHEIGHT MAKE_DDHRESULT(470)
#define DDERR_TOOBIGWIDTH MAKE_DDHRESULT(490)
// Same value as COM's E_NOTIMPL. The default method bodies below return it, so calling a method
// that no class overrides fails cleanly instead of jumping through an empty table entry.
#define DDERR_UNSUPPORTED ((HRESULT)0x80004001)
#define DDERR_UNSUPPORTEDFORMAT MAKE_DDHRESULT(510)
#define DDERR_UNSUPPORTEDMASK MAKE_DDHRESULT(520)
#define DDERR_VERTICALBLANKINPROGRESS MAKE_DDHRESULT(537)
// Means "try again" rather than a lasting failure: the hardware was busy and the call did not ask
// to wait with its own WAIT flag.
#define DDERR_WASSTILLDRAWING MAKE_DDHRESULT(540)
#define DDERR_XALIGN MAKE_DDHRESULT(560)
#define DDERR_INVALIDDIRECTDRAWGUID MAKE_DDHRESULT(561)
#define DDERR_DIRECTDRAWALREADYCREATED MAKE_DDHRESULT(562)
#define DDERR_NODIRECTDRAWHW MAKE_DDHRESULT(563)
#define DDERR_PRIMARYSURFACEALREADYEXISTS MAKE_DDHRESULT(564)
#define DDERR_NOEMULATION MAKE_DDHRESULT(565)
#define DDERR_REGIONTOOSMALL MAKE_DDHRESULT(566)
#define DDERR_CLIPPERISUSINGHWND MAKE_DDHRESULT(567)
#define DDERR_NOCLIPPERATTACHED MAKE_DDHRESULT(568)
#define DDERR_NOHWND MAKE_DDHRESULT(569)
#define DDERR_HWNDSUBCLASSED MAKE_DDHRESULT(570)
#define DDERR_HWNDALREADYSET MAKE_DDHRESULT(571)
#define DDERR_NOPALETTEATTACHED MAKE_DDHRESULT(572)
#define DDERR_NOPALETTEHW MAKE_DDHRESULT(573)
#define DDERR_BLTFASTCANTCLIP MAKE_DDHRESULT(574)
#define DDERR_NOBLTHW MAKE_DDHRESULT(575)
#define DDERR_NODDROPSHW MAKE_DDHRESULT(576)
#define DDERR_OVERLAYNOTVISIBLE MAKE_DDHRESULT(577)
#define DDERR_NOOVERLAYDEST MAKE_DDHRESULT(578)
#define DDERR_INVALIDPOSITION MAKE_DDHRESULT(579)
#define DDERR_NOTAOVERLAYSURFACE MAKE_DDHRESULT(580)
#define DDERR_EXCLUSIVEMODEALREADYSET MAKE_DDHRESULT(581)
#define DDERR_NOTFLIPPABLE MAKE_DDHRESULT(582)
#define DDERR_CANTDUPLICATE MAKE_DDHRESULT(583)
#define DDERR_NOTLOCKED MAKE_DDHRESULT(584)
#define DDERR_CANTCREATEDC MAKE_DDHRESULT(585)
#define DDERR_NODC MAKE_DDHRESULT(586)
#define DDERR_WRONGMODE MAKE_DDHRESULT(587)
#define DDERR_IMPLICITLYCREATED MAKE_DDHRESULT(588)
#define DDERR_NOTPALETTIZED MAKE_DDHRESULT(589)
#define DDERR_UNSUPPORTEDMODE MAKE_DDHRESULT(590)

// ---- Flags

// Fields of a surface description that hold something
#define DDSD_CAPS 0x1
#define DDSD_HEIGHT 0x2
#define DDSD_WIDTH 0x4
// Pitch and linear size share one field of the description, so this bit and DDSD_LINEARSIZE tell a
// reader which of the two the field holds.
#define DDSD_PITCH 0x8
#define DDSD_BACKBUFFERCOUNT 0x20
#define DDSD_LPSURFACE 0x800
#define DDSD_PIXELFORMAT 0x1000
// The mipmap count and the refresh rate also share one field; a description can carry one of them,
// not both.
#define DDSD_MIPMAPCOUNT 0x20000
#define DDSD_REFRESHRATE 0x40000
#define DDSD_LINEARSIZE 0x80000

#define DDSCAPS_BACKBUFFER 0x4
#define DDSCAPS_COMPLEX 0x8
#define DDSCAPS_FLIP 0x10
#define DDSCAPS_FRONTBUFFER 0x20
#define DDSCAPS_OFFSCREENPLAIN 0x40
#define DDSCAPS_PRIMARYSURFACE 0x200
#define DDSCAPS_SYSTEMMEMORY 0x800
#define DDSCAPS_TEXTURE 0x1000
#define DDSCAPS_3DDEVICE 0x2000
#define DDSCAPS_VIDEOMEMORY 0x4000
#define DDSCAPS_VISIBLE 0x8000
#define DDSCAPS_ZBUFFER 0x20000
#define DDSCAPS_MIPMAP 0x400000
#define DDSCAPS_LOCALVIDMEM 0x10000000
#define DDSCAPS_NONLOCALVIDMEM 0x20000000
// Belongs in dwCaps2, not in dwCaps like the bits above, so it can be expressed only in a
// DDSCAPS2. Or-ing it into dwCaps would set an unrelated bit.
#define DDSCAPS2_STEREOSURFACELEFT 0x80000

// These bits say which members of the unions in DDPIXELFORMAT are meaningful; read dwFlags before
// a bit count or a mask.
#define DDPF_ALPHAPIXELS 0x1
#define DDPF_ALPHA 0x2
#define DDPF_FOURCC 0x4
#define DDPF_PALETTEINDEXED8 0x20
#define DDPF_RGB 0x40
#define DDPF_ZBUFFER 0x400
#define DDPF_LUMINANCE 0x20000

#define DDSCL_FULLSCREEN 0x1
#define DDSCL_NOWINDOWCHANGES 0x4
#define DDSCL_NORMAL 0x8
// Used together with DDSCL_FULLSCREEN; DirectDraw does not accept exclusive mode on its own.
#define DDSCL_EXCLUSIVE 0x10

// Zero, so it merely names the default behaviour. It cannot be tested for with a bitwise and.
#define DDLOCK_SURFACEMEMORYPTR 0x0
#define DDLOCK_WAIT 0x1
#define DDLOCK_READONLY 0x10
#define DDLOCK_WRITEONLY 0x20
#define DDLOCK_NOSYSLOCK 0x800

#define DDBLT_COLORFILL 0x400
// The wait bit differs between calls: 0x1000000 for Blt, but 0x1 for Lock and Flip. Passing one
// call's flag to another does not make it wait.
#define DDBLT_WAIT 0x1000000

#define DDFLIP_WAIT 0x1
#define DDFLIP_NOVSYNC 0x8
#define DDFLIP_STEREO 0x10

// The first character lands in the lowest byte, so in little-endian memory the code reads in
// order: 'D', 'X', 'T', '1' gives 0x31545844. The BYTE cast stops a negative char from spreading
// its sign over the higher bytes, and the DWORD cast keeps the shift by 24 out of the sign bit of
// an int.
#define MAKEFOURCC(a, b, c, d) \
    ((DWORD)(BYTE)(a) | (DWORD)(BYTE)(b) << 8 | (DWORD)(BYTE)(c) << 16 | (DWORD)(BYTE)(d) << 24)

// ---- Records

typedef struct _GUID {
    // The fields take 4 + 2 + 2 + 8 = 16 bytes with no padding between them; the comparison below
    // depends on this.
    DWORD Data1;
    WORD Data2, Data3;
    BYTE Data4[8];
} GUID, IID;
// A reference, so callers pass the identifier itself, while at the binary level a pointer is
// passed as COM expects.
typedef const IID& REFIID;

// Compares the raw 16 bytes. That is valid only because GUID has no padding, whose content would
// be indeterminate and could make equal identifiers differ.
inline bool operator==(const GUID& one, const GUID& other) {
    return !memcmp(&one, &other, sizeof one);
}

// Inline variables let several source files include this header and still share one definition,
// without a separate library of identifiers.
inline const GUID IID_IUnknown = {0, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
inline const GUID IID_IDirectDraw = {0x6C14DB80, 0xA733, 0x11CE, {0xA5, 0x21, 0x00, 0x20, 0xAF, 0x0B, 0xE5, 0x60}};
inline const GUID IID_IDirectDraw7 = {0x15E65EC0, 0x3B9C, 0x11D2, {0xB9, 0x2F, 0x00, 0x60, 0x97, 0x97, 0xEA, 0x5B}};

// A range of colours with both ends included; a single colour is given by setting low and high to
// the same value.
typedef struct _DDCOLORKEY {
    DWORD dwColorSpaceLowValue, dwColorSpaceHighValue;
} DDCOLORKEY, *LPDDCOLORKEY;

typedef struct _DDSCAPS {
    DWORD dwCaps;
} DDSCAPS, *LPDDSCAPS;

// The first word has the same meaning as in DDSCAPS. The three further words add 12 bytes, part of
// the size difference between the two surface descriptions.
typedef struct _DDSCAPS2 {
    DWORD dwCaps, dwCaps2, dwCaps3, dwCaps4;
} DDSCAPS2, *LPDDSCAPS2;

typedef struct _DDPIXELFORMAT {
    // The caller sets this to the size of the record before passing it; DirectDraw uses it to
    // check which record it was given. The same holds for the other records that begin with
    // dwSize.
    DWORD dwSize;
    DWORD dwFlags;
    DWORD dwFourCC;
    union {
        // One storage word under several names, chosen by dwFlags. A 16-bit 5-6-5 colour format
        // has 16 here and the masks 0xF800, 0x07E0 and 0x001F in the red, green and blue words.
        DWORD dwRGBBitCount, dwZBufferBitDepth, dwLuminanceBitCount, dwAlphaBitDepth;
    };
    union {
        // For a depth format this word is a number of stencil bits, not a mask, although its
        // neighbours remain masks.
        DWORD dwRBitMask, dwLuminanceBitMask, dwStencilBitDepth;
    };
    union {
        DWORD dwGBitMask, dwZBitMask;
    };
    union {
        DWORD dwBBitMask, dwStencilBitMask;
    };
    union {
        DWORD dwRGBAlphaBitMask, dwLuminanceAlphaBitMask;
    };
} DDPIXELFORMAT, *LPDDPIXELFORMAT;
// Eight words of 4 bytes. The record is embedded in both surface descriptions, so a change of size
// here would shift the fields after it there as well.
static_assert(sizeof(DDPIXELFORMAT) == 32);

typedef struct _DDSURFACEDESC {
    DWORD dwSize;
    DWORD dwFlags;
    DWORD dwHeight, dwWidth;
    union {
        // Bytes from the start of one row to the next, which may exceed width times pixel size.
        // Step through rows with this value and never with the width.
        LONG lPitch;
        DWORD dwLinearSize;
    };
    DWORD dwBackBufferCount;
    union {
        // Only this older description has a depth count here; in DDSURFACEDESC2 the depth is given
        // through ddpfPixelFormat.
        DWORD dwMipMapCount, dwZBufferBitDepth, dwRefreshRate;
    };
    DWORD dwAlphaBitDepth;
    DWORD dwReserved;
    // Filled in by Lock, and valid only until the matching Unlock.
    LPVOID lpSurface;
    DDCOLORKEY ddckCKDestOverlay, ddckCKDestBlt, ddckCKSrcOverlay, ddckCKSrcBlt;
    DDPIXELFORMAT ddpfPixelFormat;
    DDSCAPS ddsCaps;
} DDSURFACEDESC, *LPDDSURFACEDESC;
// 40 bytes up to and including lpSurface, 32 for the colour keys, 32 for the pixel format and 4
// for the caps. The sum assumes 4-byte pointers, so a 64-bit build stops here instead of running
// with a wrong layout.
static_assert(sizeof(DDSURFACEDESC) == 108);

// Laid out like DDSURFACEDESC up to the caps at offset 104, after which the two part. Since the
// beginnings agree, dwSize is what tells them apart.
typedef struct _DDSURFACEDESC2 {
    DWORD dwSize;
    DWORD dwFlags;
    DWORD dwHeight, dwWidth;
    union {
        LONG lPitch;
        DWORD dwLinearSize;
    };
    DWORD dwBackBufferCount;
    union {
        DWORD dwMipMapCount, dwRefreshRate;
    };
    DWORD dwAlphaBitDepth;
    DWORD dwReserved;
    LPVOID lpSurface;
    DDCOLORKEY ddckCKDestOverlay, ddckCKDestBlt, ddckCKSrcOverlay, ddckCKSrcBlt;
    DDPIXELFORMAT ddpfPixelFormat;
    DDSCAPS2 ddsCaps;
    DWORD dwTextureStage;
} DDSURFACEDESC2, *LPDDSURFACEDESC2;
// The 108 bytes of the older record, plus 12 for the wider caps and 4 for the texture stage.
static_assert(sizeof(DDSURFACEDESC2) == 124);

typedef struct _DDBLTFX {
    DWORD dwSize;
    DWORD dwDDFX, dwROP, dwDDROP, dwRotationAngle;
    DWORD dwZBufferOpCode, dwZBufferLow, dwZBufferHigh, dwZBufferBaseDest;
    DWORD dwZDestConstBitDepth, dwZDestConst, dwZSrcConstBitDepth, dwZSrcConst;
    DWORD dwAlphaEdgeBlendBitDepth, dwAlphaEdgeBlend, dwReserved;
    DWORD dwAlphaDestConstBitDepth, dwAlphaDestConst, dwAlphaSrcConstBitDepth, dwAlphaSrcConst;
    union {
        // Read for DDBLT_COLORFILL. The value is a raw pixel in the destination's own format,
        // without conversion: full red is 0xF800 on a 5-6-5 surface but 0xFF0000 on a 32-bit one
        // with the usual masks.
        DWORD dwFillColor, dwFillDepth, dwFillPixel;
    };
    DDCOLORKEY ddckDestColorkey, ddckSrcColorkey;
} DDBLTFX, *LPDDBLTFX;
// 25 words of 4 bytes; the fill value is the 21st, at offset 80.
static_assert(sizeof(DDBLTFX) == 100);

// ---- Interfaces, with their methods in the order of the published tables; those that nobody calls are unsupported

#define STDMETHOD(name) virtual HRESULT WINAPI name
// For methods that return something other than an HRESULT. Both macros declare virtual functions,
// so the order of declarations fixes the table slots: inserting, removing or reordering a method
// breaks callers and objects built against the published layout.
#define STDMETHOD_(type, name) virtual type WINAPI name

struct IUnknown {
    // The default leaves the caller's pointer untouched, so the result has to be checked before
    // the pointer is used.
    STDMETHOD(QueryInterface)(REFIID id, void** object) { return DDERR_UNSUPPORTED; }
    STDMETHOD_(ULONG, AddRef)() = 0;
    // Objects are given up through this call, not with delete. There is no virtual destructor,
    // since it would occupy table slots that the published interface does not have.
    STDMETHOD_(ULONG, Release)() = 0;
};

// These types appear only behind pointers, so declaring their names is enough; code that needs
// their contents would have to define them first.
struct IDirectDrawPalette;
struct DDCAPS;
struct DDOVERLAYFX;
struct DDBLTBATCH;
struct DDDEVICEIDENTIFIER2;

struct IDirectDrawClipper : IUnknown {
    // Methods marked "= 0" have to be implemented by a class before it can be instantiated; the
    // others may be left at their default.
    STDMETHOD(GetClipList)(LPRECT rectangle, LPRGNDATA list, LPDWORD size) = 0;
    STDMETHOD(GetHWnd)(HWND* window) = 0;
    // Writing "struct" here introduces the name at namespace scope, so it denotes the same
    // IDirectDraw that is defined further down.
    STDMETHOD(Initialize)(struct IDirectDraw* directDraw, DWORD flags) { return DDERR_UNSUPPORTED; }
    STDMETHOD(IsClipListChanged)(BOOL* changed) = 0;
    STDMETHOD(SetClipList)(LPRGNDATA list, DWORD flags) { return DDERR_UNSUPPORTED; }
    STDMETHOD(SetHWnd)(DWORD flags, HWND window) = 0;
};

// Versions 1 and 7 have the same methods up to UpdateOverlayZOrder and WaitForVerticalBlank; they differ in the records
// and interfaces that these take.
template <class Surface, class Description, class Caps, class Locked> struct IDirectDrawSurfaceMethods : IUnknown {
    typedef HRESULT(CALLBACK* EnumCallback)(Surface* surface, Description* description, void* context);
    // Slot 3 of the table, after the three of IUnknown. A method without support still holds its
    // place: without AddOverlayDirtyRect, a call to Blt in slot 5 would reach BltBatch.
    STDMETHOD(AddAttachedSurface)(Surface* surface) { return DDERR_UNSUPPORTED; }
    STDMETHOD(AddOverlayDirtyRect)(LPRECT rectangle) { return DDERR_UNSUPPORTED; }
    // A null rectangle stands for the whole surface. A colour fill needs no source and takes its
    // value from the effects.
    STDMETHOD(Blt)(LPRECT destination, Surface* source, LPRECT from, DWORD flags, LPDDBLTFX effects) = 0;
    STDMETHOD(BltBatch)(DDBLTBATCH* batch, DWORD count, DWORD flags) { return DDERR_UNSUPPORTED; }
    STDMETHOD(BltFast)(DWORD x, DWORD y, Surface* source, LPRECT from, DWORD flags) { return DDERR_UNSUPPORTED; }
    STDMETHOD(DeleteAttachedSurface)(DWORD flags, Surface* surface) { return DDERR_UNSUPPORTED; }
    STDMETHOD(EnumAttachedSurfaces)(void* context, EnumCallback callback) { return DDERR_UNSUPPORTED; }
    STDMETHOD(EnumOverlayZOrders)(DWORD flags, void* context, EnumCallback callback) { return DDERR_UNSUPPORTED; }
    // With a null target, the flip goes to the next back buffer in the chain.
    STDMETHOD(Flip)(Surface* target, DWORD flags) = 0;
    // The surface handed out carries a reference of its own, which the caller has to release.
    STDMETHOD(GetAttachedSurface)(Caps* caps, Surface** surface) = 0;
    STDMETHOD(GetBltStatus)(DWORD flags) { return DDERR_UNSUPPORTED; }
    STDMETHOD(GetCaps)(Caps* caps) = 0;
    STDMETHOD(GetClipper)(IDirectDrawClipper** clipper) { return DDERR_UNSUPPORTED; }
    STDMETHOD(GetColorKey)(DWORD flags, LPDDCOLORKEY key) { return DDERR_UNSUPPORTED; }
    STDMETHOD(GetDC)(HDC* dc) { return DDERR_UNSUPPORTED; }
    STDMETHOD(GetFlipStatus)(DWORD flags) { return DDERR_UNSUPPORTED; }
    STDMETHOD(GetOverlayPosition)(LONG* x, LONG* y) { return DDERR_UNSUPPORTED; }
    STDMETHOD(GetPalette)(IDirectDrawPalette** palette) { return DDERR_UNSUPPORTED; }
    STDMETHOD(GetPixelFormat)(LPDDPIXELFORMAT format) = 0;
    STDMETHOD(GetSurfaceDesc)(Description* description) = 0;
    STDMETHOD(Initialize)(struct IDirectDraw* directDraw, Description* description) { return DDERR_UNSUPPORTED; }
    // Returns a result, not a truth value: DD_OK, which is zero, means that the surface is still
    // there. Test it with FAILED.
    STDMETHOD(IsLost)() = 0;
    // Puts the address and the pitch into the description. With a rectangle, the address is that
    // of its top left corner, but the pitch still spans a full row of the surface. Each successful
    // lock needs an Unlock before the surface can be blitted or flipped.
    STDMETHOD(Lock)(LPRECT rectangle, Description* description, DWORD flags, HANDLE event) = 0;
    STDMETHOD(ReleaseDC)(HDC dc) { return DDERR_UNSUPPORTED; }
    STDMETHOD(Restore)() = 0;
    // Null detaches the current clipper.
    STDMETHOD(SetClipper)(IDirectDrawClipper* clipper) = 0;
    STDMETHOD(SetColorKey)(DWORD flags, LPDDCOLORKEY key) { return DDERR_UNSUPPORTED; }
    STDMETHOD(SetOverlayPosition)(LONG x, LONG y) { return DDERR_UNSUPPORTED; }
    STDMETHOD(SetPalette)(IDirectDrawPalette* palette) { return DDERR_UNSUPPORTED; }
    // Version 1 takes the locked address here, version 7 the locked rectangle; null for the whole surface.
    STDMETHOD(Unlock)(Locked* locked) = 0;
    STDMETHOD(UpdateOverlay)(LPRECT from, Surface* to, LPRECT destination, DWORD flags, DDOVERLAYFX* effects) {
        return DDERR_UNSUPPORTED;
    }
    STDMETHOD(UpdateOverlayDisplay)(DWORD flags) { return DDERR_UNSUPPORTED; }
    STDMETHOD(UpdateOverlayZOrder)(DWORD flags, Surface* reference) { return DDERR_UNSUPPORTED; }
};

// The interface passes itself to the template while still incomplete; this works because the
// template uses it only behind pointers. With void as the last argument, Unlock takes a plain
// address.
struct IDirectDrawSurface : IDirectDrawSurfaceMethods<IDirectDrawSurface, DDSURFACEDESC, DDSCAPS, void> {};

struct IDirectDrawSurface7 : IDirectDrawSurfaceMethods<IDirectDrawSurface7, DDSURFACEDESC2, DDSCAPS2, RECT> {
    // Follows UpdateOverlayZOrder, which has slot 35, so the methods added for version 7 start at
    // slot 36.
    STDMETHOD(GetDDInterface)(void** directDraw) { return DDERR_UNSUPPORTED; }
    STDMETHOD(PageLock)(DWORD flags) { return DDERR_UNSUPPORTED; }
    STDMETHOD(PageUnlock)(DWORD flags) { return DDERR_UNSUPPORTED; }
    STDMETHOD(SetSurfaceDesc)(LPDDSURFACEDESC2 description, DWORD flags) { return DDERR_UNSUPPORTED; }
    STDMETHOD(SetPrivateData)(REFIID tag, LPVOID data, DWORD size, DWORD flags) { return DDERR_UNSUPPORTED; }
    STDMETHOD(GetPrivateData)(REFIID tag, LPVOID data, LPDWORD size) { return DDERR_UNSUPPORTED; }
    STDMETHOD(FreePrivateData)(REFIID tag) { return DDERR_UNSUPPORTED; }
    STDMETHOD(GetUniquenessValue)(LPDWORD value) { return DDERR_UNSUPPORTED; }
    STDMETHOD(ChangeUniquenessValue)() { return DDERR_UNSUPPORTED; }
    STDMETHOD(SetPriority)(DWORD priority) { return DDERR_UNSUPPORTED; }
    STDMETHOD(GetPriority)(LPDWORD priority) { return DDERR_UNSUPPORTED; }
    STDMETHOD(SetLOD)(DWORD level) { return DDERR_UNSUPPORTED; }
    STDMETHOD(GetLOD)(LPDWORD level) { return DDERR_UNSUPPORTED; }
};

// Stops at SetCooperativeLevel, because the next method, SetDisplayMode, takes different
// parameters in the two versions. Whatever comes after it has to be declared in each interface
// separately to keep its slot.
template <class Surface, class Description, class Caps> struct IDirectDrawMethods : IUnknown {
    typedef HRESULT(CALLBACK* EnumModesCallback)(Description* mode, void* context);
    typedef HRESULT(CALLBACK* EnumSurfacesCallback)(Surface* surface, Description* description, void* context);
    STDMETHOD(Compact)() { return DDERR_UNSUPPORTED; }
    STDMETHOD(CreateClipper)(DWORD flags, IDirectDrawClipper** clipper, IUnknown* outer) = 0;
    STDMETHOD(CreatePalette)(DWORD flags, void* colors, IDirectDrawPalette** palette, IUnknown* outer) {
        return DDERR_UNSUPPORTED;
    }
    // The new surface comes with one reference that belongs to the caller. The outer object has to
    // be null, as DirectDraw does not support aggregation.
    STDMETHOD(CreateSurface)(Description* description, Surface** surface, IUnknown* outer) = 0;
    STDMETHOD(DuplicateSurface)(Surface* original, Surface** copy) { return DDERR_UNSUPPORTED; }
    STDMETHOD(EnumDisplayModes)(DWORD flags, Description* filter, void* context, EnumModesCallback callback) {
        return DDERR_UNSUPPORTED;
    }
    STDMETHOD(EnumSurfaces)(DWORD flags, Description* filter, void* context, EnumSurfacesCallback callback) {
        return DDERR_UNSUPPORTED;
    }
    STDMETHOD(FlipToGDISurface)() { return DDERR_UNSUPPORTED; }
    STDMETHOD(GetCaps)(DDCAPS* hardware, DDCAPS* emulation) { return DDERR_UNSUPPORTED; }
    STDMETHOD(GetDisplayMode)(Description* mode) = 0;
    STDMETHOD(GetFourCCCodes)(LPDWORD count, LPDWORD codes) { return DDERR_UNSUPPORTED; }
    STDMETHOD(GetGDISurface)(Surface** surface) { return DDERR_UNSUPPORTED; }
    STDMETHOD(GetMonitorFrequency)(LPDWORD frequency) { return DDERR_UNSUPPORTED; }
    STDMETHOD(GetScanLine)(LPDWORD line) { return DDERR_UNSUPPORTED; }
    STDMETHOD(GetVerticalBlankStatus)(BOOL* inBlank) { return DDERR_UNSUPPORTED; }
    STDMETHOD(Initialize)(GUID* id) { return DDERR_UNSUPPORTED; }
    STDMETHOD(RestoreDisplayMode)() { return DDERR_UNSUPPORTED; }
    // Has to succeed before surfaces are created; otherwise DirectDraw answers
    // DDERR_NOCOOPERATIVELEVELSET.
    STDMETHOD(SetCooperativeLevel)(HWND window, DWORD flags) = 0;
};

struct IDirectDraw : IDirectDrawMethods<IDirectDrawSurface, DDSURFACEDESC, DDSCAPS> {
    STDMETHOD(SetDisplayMode)(DWORD width, DWORD height, DWORD bits) { return DDERR_UNSUPPORTED; }
    STDMETHOD(WaitForVerticalBlank)(DWORD flags, HANDLE event) { return DDERR_UNSUPPORTED; }
};

struct IDirectDraw7 : IDirectDrawMethods<IDirectDrawSurface7, DDSURFACEDESC2, DDSCAPS2> {
    // Five parameters against three in version 1. Under the WINAPI convention of 32-bit Windows
    // the called function removes its arguments, so calling through the wrong interface version
    // would also unbalance the stack.
    STDMETHOD(SetDisplayMode)(DWORD width, DWORD height, DWORD bits, DWORD refreshRate, DWORD flags) {
        return DDERR_UNSUPPORTED;
    }
    STDMETHOD(WaitForVerticalBlank)(DWORD flags, HANDLE event) { return DDERR_UNSUPPORTED; }
    STDMETHOD(GetAvailableVidMem)(LPDDSCAPS2 caps, LPDWORD total, LPDWORD free) = 0;
    STDMETHOD(GetSurfaceFromDC)(HDC dc, IDirectDrawSurface7** surface) { return DDERR_UNSUPPORTED; }
    STDMETHOD(RestoreAllSurfaces)() { return DDERR_UNSUPPORTED; }
    // Reports through its result whether the application can go on drawing, for example after
    // another program has taken exclusive mode.
    STDMETHOD(TestCooperativeLevel)() = 0;
    STDMETHOD(GetDeviceIdentifier)(DDDEVICEIDENTIFIER2* identifier, DWORD flags) { return DDERR_UNSUPPORTED; }
    STDMETHOD(StartModeTest)(SIZE* modes, DWORD count, DWORD flags) { return DDERR_UNSUPPORTED; }
    STDMETHOD(EvaluateMode)(DWORD flags, LPDWORD secondsLeft) { return DDERR_UNSUPPORTED; }
};

typedef IDirectDraw* LPDIRECTDRAW;
typedef IDirectDraw7* LPDIRECTDRAW7;
typedef IDirectDrawSurface* LPDIRECTDRAWSURFACE;
typedef IDirectDrawSurface7* LPDIRECTDRAWSURFACE7;
typedef IDirectDrawClipper* LPDIRECTDRAWCLIPPER;

// Exported by DDRAW.DLL.
extern "C" {
// A null driver selects the active display driver. The object returned has the version 1
// interface; C linkage keeps C++ name mangling away so that the name matches the export.
HRESULT WINAPI DirectDrawCreate(GUID* driver, LPDIRECTDRAW* directDraw, IUnknown* outer);
// Accepts only IID_IDirectDraw7 as the identifier. The result arrives through an untyped pointer,
// so the compiler cannot check that the caller's variable is an LPDIRECTDRAW7.
HRESULT WINAPI DirectDrawCreateEx(GUID* driver, LPVOID* directDraw, REFIID id, IUnknown* outer);
}
