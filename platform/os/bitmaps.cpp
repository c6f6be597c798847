// Bitmaps, brushes and drawing with them.
#include <algorithm>
#include <bit>

#include "os/user.h"

namespace Os {

namespace {

// Kept until the process ends, like the windows.
HandleTable<GdiObject>& Objects = *new HandleTable<GdiObject>(0x2010010);

// The index is the number that GetStockObject takes. The last colour is never painted, as that
// brush is marked hollow.
constexpr COLORREF StockColors[] = {0xFFFFFF, 0xC0C0C0, 0x808080, 0x404040, 0x000000, 0};  // white to black, hollow
// The handle of a stock brush is this base plus its index, so hollow, number 5, is 0x1900015. The
// bitmap's handle lies just below the range.
constexpr uintptr_t StockBrushes = 0x1900010, StockBitmap = 0x190000F;

// Each row holds the masks of red, green and blue. SetUsualMasks picks the row by the bit count,
// so their order matters.
constexpr uint32_t Masks[][3] = {
    {1, 1, 1},                       // 1 bit
    {0x07, 0x38, 0xC0},              // 8 bits: a fixed palette, laid out like this
    {0x7C00, 0x03E0, 0x001F},        // 16 bits, unless a bitmap names others
    {0xFF0000, 0x00FF00, 0x0000FF},  // 24 and 32 bits
};

// Doesn't clip: callers must keep x and y inside the canvas.
void WritePixel(const Canvas& canvas, int x, int y, uint32_t pixel) {
    uint8_t* row = canvas.pixels + static_cast<ptrdiff_t>(y) * canvas.pitch;
    if (canvas.bits == 1) {
        // The leftmost pixel is the highest bit of its byte, and the seven neighbours must
        // survive.
        const uint8_t bit = 0x80 >> (x & 7);
        row[x / 8] = pixel ? row[x / 8] | bit : row[x / 8] & ~bit;
    } else {
        // Copies the low bytes of the pixel, which relies on little-endian memory. At 24 bits the
        // fourth byte is left out, as it belongs to the next pixel.
        memcpy(row + x * (canvas.bits / 8), &pixel, canvas.bits / 8);
    }
}

// Rows of bitmaps are whole double words.
int64_t PitchOf(int64_t width, int bits) {
    // Ten pixels of 24 bits are 240 bits or 30 bytes, and take 32.
    return (width * bits + 31) / 32 * 4;
}

// Gives a bitmap its zeroed pixels; false for a size or depth that can't be.
bool AllocatePixels(GdiObject& bitmap, int64_t width, int64_t height, int bits, bool topDown) {
    const int64_t pitch = PitchOf(width, bits);
    const bool knownBits = bits == 1 || (bits && bits % 8 == 0 && bits <= 32);
    // The sizes are checked before the division, so the height is never 0 there. The last test
    // keeps the whole size within an int, on which later products of pitch and height rely.
    if (width <= 0 || height <= 0 || !knownBits || pitch > INT32_MAX / height) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return false;
    }
    bitmap.memory.reset(static_cast<uint8_t*>(calloc(pitch, height)));
    if (!bitmap.memory) {
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return false;
    }
    // `pixels` points to the top row in both layouts. With 3 rows of 32 bytes stored bottom first,
    // it starts at byte 64 and the pitch is -32, so y = 0 is the top everywhere.
    bitmap.canvas = {bitmap.memory.get() + (topDown ? 0 : (height - 1) * pitch),
                     static_cast<int>(topDown ? pitch : -pitch),
                     static_cast<int>(width),
                     static_cast<int>(height),
                     bits,
                     {}};
    SetUsualMasks(bitmap.canvas);
    return true;
}

// Takes the colour masks behind a bitmap's header, when it has any; false for those that no channel of 8 bits fits.
bool TakeMasks(Canvas& canvas, const BITMAPINFO& info) {
    const DWORD compression = info.bmiHeader.biCompression;
    if (compression != BI_BITFIELDS) {
        // Plain RGB keeps the masks that the canvas has already; compressed kinds are refused.
        return compression == BI_RGB;
    }
    memcpy(canvas.masks, info.bmiColors, sizeof canvas.masks);
    // PixelOf and ColorOf depend on this: a mask of more than 8 bits would make their shift counts
    // negative, and an empty one would keep the loop in ColorOf from ending.
    return (canvas.bits == 16 || canvas.bits == 32) &&
           std::all_of(canvas.masks, canvas.masks + 3, [](uint32_t mask) { return mask && std::popcount(mask) <= 8; });
}

// Gives null for handles of other kinds, so callers needn't check the type.
GdiObject* FindBitmap(HGDIOBJ handle) {
    GdiObject* object = FindGdiObject(handle);
    return object && object->type == OBJ_BITMAP ? object : nullptr;
}

}  // namespace

void SetUsualMasks(Canvas& canvas) {
    // Depths 1, 8 and 16 give rows 0, 1 and 2, while 24 and above share row 3. No bit count from 0
    // up leaves the table, so GetDIBits may call this before it checks the depth.
    std::copy_n(Masks[canvas.bits >= 24 ? 3 : canvas.bits / 8], 3, canvas.masks);
}

// Looks among the stock objects, built at the first call, then in the table. Hold UserLock as long
// as the result is in use, since DeleteObject can remove the record.
GdiObject* FindGdiObject(HGDIOBJ handle) {
    static std::vector<GdiObject>& stock = *[] {
        auto* objects = new std::vector<GdiObject>;
        for (COLORREF color : StockColors) {
            GdiObject brush = {};
            brush.type = OBJ_BRUSH;
            brush.stock = true;
            brush.color = color;
            objects->push_back(std::move(brush));
        }
        objects->back().hollow = true;
        GdiObject bitmap = {};
        bitmap.type = OBJ_BITMAP;
        bitmap.stock = true;
        // One pixel of one bit, which DefaultBitmap names.
        AllocatePixels(bitmap, 1, 1, 1, true);
        objects->push_back(std::move(bitmap));
        return objects;
    }();
    const auto value = reinterpret_cast<uintptr_t>(handle);
    if (value == StockBitmap) {
        return &stock.back();
    }
    // The subtraction is unsigned: a handle below the base, null included, wraps to a huge number,
    // so one comparison checks both ends of the range.
    return value - StockBrushes < std::size(StockColors) ? &stock[value - StockBrushes] : Objects.Find(handle);
}

HGDIOBJ AddGdiObject(GdiObject object) {
    // DeleteObject takes this back. Stock objects never pass through here and aren't counted.
    ++Counts.gdiObjects;
    return Objects.Add(std::move(object))->handle;
}

HGDIOBJ DefaultBitmap() {
    return reinterpret_cast<HGDIOBJ>(StockBitmap);
}

// Keeps the highest bits of each channel. With masks for 5 bits each, 0xFF8040 has red 0x40, green
// 0x80 and blue 0xFF, which become 8, 16 and 31 and together 0x221F. With 1 bit, a single channel
// of 128 or more sets the pixel.
uint32_t PixelOf(const Canvas& canvas, COLORREF color) {
    uint32_t pixel = 0;
    for (int channel = 0; channel < 3; ++channel) {
        const uint32_t mask = canvas.masks[channel], value = (color >> (8 * channel)) & 0xFF;
        pixel |= (value >> (8 - std::popcount(mask))) << std::countr_zero(mask);
    }
    return pixel;
}

COLORREF ColorOf(const Canvas& canvas, uint32_t pixel) {
    COLORREF color = 0;
    for (int channel = 0; channel < 3; ++channel) {
        const uint32_t mask = canvas.masks[channel];
        const int width = std::popcount(mask);
        uint32_t value = ((pixel & mask) >> std::countr_zero(mask)) << (8 - width);
        // Repeats the known bits downwards, so that a full channel becomes 0xFF. Five set bits
        // start as 0xF8 and are filled up by 0xF8 >> 5 = 7; a single bit goes from 0x80 through
        // 0xC0 and 0xF0 to 0xFF.
        for (int known = width; known < 8; known *= 2) {
            value |= value >> known;
        }
        color |= value << (8 * channel);
    }
    return color;
}

uint32_t ReadPixel(const Canvas& canvas, int x, int y) {
    const uint8_t* row = canvas.pixels + static_cast<ptrdiff_t>(y) * canvas.pitch;
    if (canvas.bits == 1) {
        return row[x / 8] >> (7 - (x & 7)) & 1;
    }
    // Zeroed first, because fewer than four bytes may be copied into it.
    uint32_t pixel = 0;
    memcpy(&pixel, row + x * (canvas.bits / 8), canvas.bits / 8);
    return pixel;
}

void FillCanvas(const Canvas& canvas, RECT part, COLORREF color) {
    // Cut to the canvas, as WritePixel doesn't check.
    const Parts inside = Intersect({part}, {0, 0, canvas.width, canvas.height});
    if (inside.empty()) {
        return;
    }
    part = inside[0];
    const uint32_t pixel = PixelOf(canvas, color);
    for (int y = part.top; y < part.bottom; ++y) {
        // Only the first row is written pixel by pixel, and the others copy the row above. With 1
        // bit a row may start or end within a byte, so copying bytes would spoil the neighbours.
        if (canvas.bits == 1 || y == part.top) {
            for (int x = part.left; x < part.right; ++x) {
                WritePixel(canvas, x, y, pixel);
            }
        } else {
            const int bytes = canvas.bits / 8;
            uint8_t* row = canvas.pixels + static_cast<ptrdiff_t>(y) * canvas.pitch + part.left * bytes;
            // Subtracting the pitch leads to the row above in either layout, as a negative pitch
            // moves forward in memory.
            memcpy(row, row - canvas.pitch, (part.right - part.left) * bytes);
        }
    }
}

// False when there is nothing to paint with: a hollow brush, or a handle that is no brush. `color`
// is untouched then.
bool BrushColor(HBRUSH brush, COLORREF* color) {
    const auto value = reinterpret_cast<uintptr_t>(brush);
    // Windows allows the number of a system colour plus one in place of a brush. COLOR_WINDOW is
    // 5, so 6 means white; the others all become light grey.
    if (value && value < 32) {
        constexpr uintptr_t Window = 6;
        *color = value == Window ? 0xFFFFFF : 0xC0C0C0;
        return true;
    }
    const GdiObject* object = FindGdiObject(brush);
    if (!object || object->type != OBJ_BRUSH || object->hollow) {
        return false;
    }
    *color = object->color;
    return true;
}

}  // namespace Os

using namespace Os;

// Only the brushes have numbers here; other stock objects give null.
HGDIOBJ WINAPI GetStockObject(int object) {
    return object >= 0 && object < static_cast<int>(std::size(StockColors))
               ? reinterpret_cast<HGDIOBJ>(StockBrushes + object)
               : nullptr;
}

HBRUSH WINAPI CreateSolidBrush(COLORREF color) {
    if (FailsWith("CreateSolidBrush", ERROR_NOT_ENOUGH_MEMORY)) {
        return nullptr;
    }
    UserGuard guard(UserLock);
    GdiObject brush = {};
    brush.type = OBJ_BRUSH;
    brush.color = color;
    return static_cast<HBRUSH>(AddGdiObject(std::move(brush)));
}

HBITMAP WINAPI CreateCompatibleBitmap(HDC dc, int width, int height) {
    if (FailsWith("CreateCompatibleBitmap", ERROR_NOT_ENOUGH_MEMORY)) {
        return nullptr;
    }
    const Canvas screen = ScreenCanvas();
    UserGuard guard(UserLock);
    const DeviceContext* context = FindDeviceContext(dc);
    if (!context) {
        SetLastError(ERROR_INVALID_HANDLE);
        return nullptr;
    }
    // The bitmap selected into the device context sets the depth, and the screen does when there
    // is none. A context that holds the default bitmap therefore gives a monochrome one.
    const GdiObject* model = FindGdiObject(context->bitmap);
    const Canvas& like = model ? model->canvas : screen;
    GdiObject bitmap = {};
    bitmap.type = OBJ_BITMAP;
    if (!AllocatePixels(bitmap, width, height, like.bits, true)) {
        return nullptr;
    }
    // The model may have masks of its own, such as 5-6-5, which differ from the usual ones of its
    // depth.
    std::copy_n(like.masks, 3, bitmap.canvas.masks);
    return static_cast<HBITMAP>(AddGdiObject(std::move(bitmap)));
}

HBITMAP WINAPI CreateDIBSection(HDC dc, const BITMAPINFO* info, UINT usage, void** bits, HANDLE section, DWORD offset) {
    // Cleared before anything can fail, so the program finds null after each failure.
    if (bits) {
        *bits = nullptr;
    }
    if (FailsWith("CreateDIBSection", ERROR_NOT_ENOUGH_MEMORY)) {
        return nullptr;
    }
    const BITMAPINFOHEADER& header = info->bmiHeader;
    // Longer headers are accepted. Pixels in a file mapping are not.
    if (header.biSize < sizeof header || section) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    UserGuard guard(UserLock);
    GdiObject bitmap = {};
    bitmap.type = OBJ_BITMAP;
    bitmap.isDib = true;
    bitmap.header = header;
    // Widened first, because the lowest 32-bit number has no positive counterpart. A negative
    // height means that the top row comes first.
    const int64_t height = header.biHeight;
    if (!AllocatePixels(bitmap, header.biWidth, std::abs(height), header.biBitCount, height < 0)) {
        return nullptr;
    }
    if (!TakeMasks(bitmap.canvas, *info)) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    // Worked out anew, whatever the program wrote there. AllocatePixels has made sure that it
    // fits.
    bitmap.header.biSizeImage = std::abs(bitmap.canvas.pitch) * bitmap.canvas.height;
    // The program gets the start of the memory, which is the bottom row for a positive height. The
    // bitmap still owns it, so the pointer ends with DeleteObject.
    if (bits) {
        *bits = bitmap.memory.get();
    }
    return static_cast<HBITMAP>(AddGdiObject(std::move(bitmap)));
}

BOOL WINAPI DeleteObject(HGDIOBJ object) {
    if (FailsWith("DeleteObject", ERROR_INVALID_HANDLE)) {
        return FALSE;
    }
    UserGuard guard(UserLock);
    const GdiObject* record = FindGdiObject(object);
    // A bitmap selected into a device context can't be deleted, since drawing there still looks it
    // up.
    if (!record || record->selectedInto) {
        SetLastError(ERROR_INVALID_HANDLE);
        return FALSE;
    }
    // Deleting a stock object succeeds and changes nothing.
    if (!record->stock) {
        Objects.Remove(object);
        --Counts.gdiObjects;
    }
    return TRUE;
}

DWORD WINAPI GetObjectType(HGDIOBJ object) {
    long answer = 0;  // a test may name the type of what is not built here
    if (Fails("GetObjectType", &answer)) {
        return static_cast<DWORD>(answer);
    }
    UserGuard guard(UserLock);
    // Device contexts are objects too for this call, but have handles of their own, so they are
    // looked up first.
    if (const DeviceContext* context = FindDeviceContext(static_cast<HDC>(object))) {
        return context->type;
    }
    const GdiObject* record = FindGdiObject(object);
    return record ? record->type : 0;
}

int WINAPI GetObjectA(HGDIOBJ object, int size, LPVOID buffer) {
    if (FailsWith("GetObjectA", ERROR_INVALID_HANDLE)) {
        return 0;
    }
    UserGuard guard(UserLock);
    const GdiObject* bitmap = FindBitmap(object);
    if (!bitmap) {
        SetLastError(ERROR_INVALID_HANDLE);
        return 0;
    }
    const Canvas& canvas = bitmap->canvas;
    // A DIBSECTION begins with the BITMAP, so one answer serves both sizes: the whole for a DIB
    // when the program has room, otherwise only the beginning.
    DIBSECTION answer = {};
    answer.dsBm = {0,
                   canvas.width,
                   canvas.height,
                   std::abs(canvas.pitch),
                   1,
                   static_cast<WORD>(canvas.bits),
                   bitmap->isDib ? bitmap->memory.get() : nullptr};
    answer.dsBmih = bitmap->header;
    if (bitmap->header.biCompression == BI_BITFIELDS) {
        std::copy_n(canvas.masks, 3, answer.dsBitfields);
    }
    const int full = bitmap->isDib && size >= static_cast<int>(sizeof answer) ? sizeof answer : sizeof answer.dsBm;
    // Without a buffer the program learns how much it needs; for a DIB that still depends on the
    // `size` it passes.
    if (!buffer) {
        return full;
    }
    if (size < full) {
        return 0;
    }
    memcpy(buffer, &answer, full);
    return full;
}

int WINAPI FillRect(HDC dc, const RECT* rectangle, HBRUSH brush) {
    if (FailsWith("FillRect", ERROR_INVALID_HANDLE)) {
        return 0;
    }
    UserGuard guard(UserLock);
    const DeviceContext* context = FindDeviceContext(dc);
    if (!context) {
        SetLastError(ERROR_INVALID_HANDLE);
        return 0;
    }
    COLORREF color;
    if (!BrushColor(brush, &color)) {
        // Nothing to paint counts as success.
        return 1;
    }
    // With a bitmap selected, the rectangle is in the bitmap's own coordinates and no window is
    // involved.
    if (const GdiObject* bitmap = FindGdiObject(context->bitmap)) {
        FillCanvas(bitmap->canvas, *rectangle, color);
        return 1;
    }
    const Window& window = *FindWindow(context->window);
    const RECT client = ClientOnScreen(window);
    // Moves the rectangle from the client area to the screen: with the client area at (100, 50),
    // {0, 0, 10, 10} becomes {100, 50, 110, 60}.
    const RECT part = {rectangle->left + client.left, rectangle->top + client.top, rectangle->right + client.left,
                       rectangle->bottom + client.top};
    // Painting only the visible parts spares the windows that lie above.
    for (const RECT& visible : Intersect(VisibleParts(window, true), part)) {
        PaintRectangle(visible, color);
    }
    guard.unlock();
    DrawPending();
    return 1;
}

// Without bits it describes the bitmap: a bit count of 0 asks for the header, another also for the colour masks.
int WINAPI GetDIBits(HDC dc, HBITMAP bitmap, UINT start, UINT lines, LPVOID bits, BITMAPINFO* info, UINT usage) {
    if (FailsWith("GetDIBits", ERROR_INVALID_PARAMETER)) {
        return 0;
    }
    UserGuard guard(UserLock);
    const GdiObject* object = FindBitmap(bitmap);
    BITMAPINFOHEADER& header = info->bmiHeader;
    if (!object || !FindDeviceContext(dc) || header.biSize < sizeof header) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    const Canvas& source = object->canvas;
    if (!bits) {
        // Must be read before the header is overwritten below, which fills in the bit count.
        const bool headerOnly = !header.biBitCount;
        // These depths can have various masks, so the header says that masks matter. The program
        // needs room for three of them behind it on the second call.
        const bool hasMasks = source.bits == 16 || source.bits == 32;
        header = {header.biSize,
                  source.width,
                  source.height,
                  1,
                  static_cast<WORD>(source.bits),
                  static_cast<DWORD>(hasMasks ? BI_BITFIELDS : BI_RGB),
                  static_cast<DWORD>(std::abs(source.pitch) * source.height)};
        if (!headerOnly && hasMasks) {
            memcpy(info->bmiColors, source.masks, sizeof source.masks);
        }
        return source.height;
    }
    Canvas target = {static_cast<uint8_t*>(bits), 0, header.biWidth, static_cast<int>(lines), header.biBitCount, {}};
    SetUsualMasks(target);
    const int64_t pitch = PitchOf(target.width, target.bits);
    // Only depths without a palette can be delivered. A pitch of 0 or less comes from a width that
    // isn't positive.
    if ((target.bits != 16 && target.bits != 24 && target.bits != 32) || pitch <= 0 || pitch > INT32_MAX ||
        !TakeMasks(target, *info)) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    target.pitch = static_cast<int>(pitch);
    // Scan lines count from the bottom, unless a negative height asks for the top first.
    const UINT height = source.height;
    // The test comes first because the subtraction is unsigned and would wrap. From a height of
    // 100, start 90 and 20 lines give 10.
    const UINT count = start < height ? std::min(lines, height - start) : 0;
    for (UINT line = 0; line < count; ++line) {
        // With a height of 100 and start 0, the first line delivered is y = 99, or y = 0 when the
        // top comes first.
        const int y = header.biHeight < 0 ? start + line : height - 1 - start - line;
        // Pixels beyond the narrower width keep what the program's memory held.
        for (int x = 0; x < std::min(source.width, target.width); ++x) {
            // Goes through a COLORREF, so depth and masks may differ between the two sides.
            WritePixel(target, x, line, PixelOf(target, ColorOf(source, ReadPixel(source, x, y))));
        }
    }
    return count;
}
