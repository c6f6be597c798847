// Buffers outside video memory: plain blocks, the bitmap that an application draws into, and DIB sections beside it.
#include <algorithm>
#include <cstdio>

#include "device/surfaces.h"

static void ResetRecord(BufferRecord* record, int bits) {
    record->width = record->height = 0;
    record->address = nullptr;
    SetBufferFormat(record, bits);
    record->pitchBytes = 0;
    record->lock = nullptr;
    record->unlock = nullptr;
}

// ---- Blocks --------------------------------------------------------------------------------------------------------

constexpr uintptr_t Alignment = 32;

static void FreeMemoryBuffer(BufferRecord* record, DrawableBuffers*) {
    WglFree(record->memory);
    record->memory = nullptr;
    record->address = nullptr;
}

static BufferUpdate UpdateMemoryBuffer(BufferRecord* record, DrawableBuffers* buffers) {
    const int unit = int(Alignment) / record->bytesPerPixel;
    const int pitch = ((buffers->width & ~(unit - 1)) + unit) * record->bytesPerPixel;
    const size_t size = size_t(pitch) * size_t(buffers->height) + Alignment - 1;
    void* block = record->memory ? WglRealloc(record->memory, size) : WglMalloc(size);
    if (!block) {
        OglErrorMessage(record->memory ? "Mem: Update: Realloc failed" : "Mem: Update: Malloc failed");
        return BufferUpdate::Failed;
    }
    record->memory = block;
    record->address =
        reinterpret_cast<uint8_t*>((reinterpret_cast<uintptr_t>(block) + Alignment - 1) & ~(Alignment - 1));
    record->width = buffers->width;
    record->height = buffers->height;
    record->pitchBytes = pitch;
    return BufferUpdate::Done;
}

void InstallMemoryBufferProcs(BufferRecord* record, DrawableBuffers*, int bits) {
    ResetRecord(record, bits);
    record->update = UpdateMemoryBuffer;
    record->release = FreeMemoryBuffer;
}

// ---- DIB sections --------------------------------------------------------------------------------------------------

static void FreeDibBuffer(BufferRecord* record, DrawableBuffers*) {
    SideBlock& side = record->side;
    if (!side.bitmap) {
        return;
    }
    SelectObject(side.dc, side.formerBitmap);
    if (!DeleteObject(side.bitmap)) {
        OglErrorMessage("DIB: Free: DeleteObject failed");
    }
    if (!DeleteDC(side.dc)) {
        OglErrorMessage("DIB: Free: DeleteDC failed");
    }
    side = {};
    record->address = nullptr;
}

// A bitmap description with room for the colour table or the channel masks behind it.
struct DibInfo {
    BITMAPINFOHEADER header;
    union {
        uint32_t masks[3];
        uint16_t palette[256];
    };
};

static DibInfo DescribeDib(const Visual& visual, int bits, int stride, int height) {
    DibInfo info = {};
    info.header.biSize = sizeof info.header;
    info.header.biWidth = stride * 8 / bits;
    info.header.biHeight = -(height + 1);  // from the top, and one row more than the buffer has
    info.header.biPlanes = 1;
    info.header.biBitCount = WORD(bits);
    if (bits == 16) {
        info.header.biCompression = BI_BITFIELDS;
        info.header.biSizeImage = DWORD(stride * (height + 1));
        info.masks[0] = visual.redMask;
        info.masks[1] = visual.greenMask;
        info.masks[2] = visual.blueMask;
    } else if (bits <= 8) {
        for (int i = 0; i < 1 << bits; ++i) {
            info.palette[i] = uint16_t(i);
        }
    }
    return info;
}

static BufferUpdate UpdateDibBuffer(BufferRecord* record, DrawableBuffers* buffers) {
    FreeDibBuffer(record, buffers);
    const int bits = record->bits;
    const int stride = std::max((bits * buffers->width + 127) / 128 * 16, 16);
    DibInfo info = DescribeDib(buffers->visual, bits, stride, buffers->height);
    HDC dc = buffers->owner->dc;
    SideBlock& side = record->side;
    void* pixels = nullptr;
    side.bitmap = CreateDIBSection(dc, reinterpret_cast<BITMAPINFO*>(&info),
                                   bits <= 8 ? DIB_PAL_COLORS : DIB_RGB_COLORS, &pixels, nullptr, 0);
    if (!side.bitmap) {
        char text[96];
        snprintf(text, sizeof text, "DIB: Update: CreateDIBSection failed: 0x%x 0x%x", unsigned(GetLastError()),
                 unsigned(reinterpret_cast<uintptr_t>(pixels)));
        OglErrorMessage(text);
        return BufferUpdate::Failed;
    }
    side.dc = CreateCompatibleDC(dc);
    side.formerBitmap = SelectObject(side.dc, side.bitmap);
    record->address = static_cast<uint8_t*>(pixels);
    record->width = buffers->width;
    record->height = buffers->height;
    record->pitchBytes = stride;
    return BufferUpdate::Done;
}

void InstallDibBufferProcs(BufferRecord* record, DrawableBuffers*, int bits) {
    ResetRecord(record, bits);
    record->update = UpdateDibBuffer;
    record->release = FreeDibBuffer;
}

// ---- The application's bitmap --------------------------------------------------------------------------------------

void InitUnmanagedDIB(DrawableBuffers* buffers, int bits) {
    BufferRecord* front = &buffers->front;
    ResetRecord(front, bits);
    front->update = [](BufferRecord*, DrawableBuffers*) { return BufferUpdate::Done; };
    front->release = nullptr;
    HGDIOBJ bitmap = GetCurrentObject(buffers->owner->dc, OBJ_BITMAP);
    if (!bitmap) {
        return OglErrorMessage("__wglInitUnmanagedDIB: GetCurrentObject failed");
    }
    DIBSECTION section = {};
    if (GetObjectA(bitmap, sizeof section, &section) != sizeof section) {
        return OglErrorMessage("__wglInitUnmanagedDIB: GetObject failed");
    }
    const BITMAP& image = section.dsBm;
    if (image.bmBitsPixel != bits) {
        return OglErrorMessage("__wglInitUnmanagedDIB: the bitmap has another depth than the pixel format");
    }
    front->width = buffers->width = buffers->owner->width = image.bmWidth;
    front->height = buffers->height = buffers->owner->height = image.bmHeight;
    front->address = static_cast<uint8_t*>(image.bmBits);
    front->pitchBytes = (image.bmWidthBytes + 3) & ~3;
    buffers->yInverted = section.dsBmih.biHeight < 0;
    const RECT everything = {0, 0, image.bmWidth, image.bmHeight};
    SetClipRects(buffers, 1, &everything);
}
