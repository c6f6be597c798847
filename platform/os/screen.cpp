// The screen: its mode, what shows of each window, and the painting of frames and backgrounds.
#include <algorithm>

#include "os/user.h"

namespace Os {

ScreenImage (*ScreenImageHook)();

namespace {

// Atomic, so ClipGeneration can be asked without the UserLock.
std::atomic<int> ClipChanges;
struct Fill {
    RECT rectangle;
    COLORREF color;
};
// Fills in the order of painting, guarded by UserLock. PaintRectangle adds to them and DrawPending
// takes them all.
std::vector<Fill>& Pending = *new std::vector<Fill>;

// All processes of the machine see one screen.
ScreenMode& Mode() {
    // The memory starts zeroed, so a width of 0 means that no process has set a mode yet.
    static ScreenMode& mode = *static_cast<ScreenMode*>(MachineMemory("screen mode", sizeof(ScreenMode)));
    return mode;
}

void SetMode(int width, int height, Sim::ScreenFormat format) {
    // Indexed by Sim::ScreenFormat, so the rows must keep that type's order. The 8-bit row has no
    // masks, which ScreenCanvas takes as a sign to keep the usual ones.
    static constexpr struct {
        int bits;
        uint32_t red, green, blue;
    } Formats[] = {{8, 0, 0, 0},
                   {16, 0x7C00, 0x03E0, 0x001F},
                   {16, 0xF800, 0x07E0, 0x001F},
                   {24, 0xFF0000, 0x00FF00, 0x0000FF},
                   {32, 0xFF0000, 0x00FF00, 0x0000FF}};
    const auto& chosen = Formats[static_cast<int>(format)];
    Mode() = {width, height, chosen.bits, format, chosen.red, chosen.green, chosen.blue, Mode().generation + 1};
    // What shows of each window is cut to the desktop, so a new mode may change it.
    CountClipChange();
}

bool Overlap(const RECT& one, const RECT& other) {
    // Right and bottom lie outside a rectangle, so two that merely touch, such as 0 to 10 and 10
    // to 20, don't overlap.
    return one.left < other.right && other.left < one.right && one.top < other.bottom && other.top < one.bottom;
}

// What a window paints into the given parts of the screen: frame, caption and background, then what lies in it.
void PaintWindow(Window& window, const Parts& parts) {
    constexpr COLORREF FrameColor = 0xC0C0C0, CaptionColor = 0x800000;
    if (!Shows(window)) {
        return;
    }
    const RECT frame = FrameOnScreen(window), client = ClientOnScreen(window);
    // The side border's width serves as the top border too, and one row of frame stays above the
    // client area. A frame at 100, 50 with its client at 104, 74 gets a caption from row 54 up to,
    // but not including, row 73.
    const RECT caption = {client.left, frame.top + client.left - frame.left, client.right, client.top - 1};
    COLORREF background;
    const bool hasBackground = BrushColor(window.windowClass->description.hbrBackground, &background);
    for (const RECT& part : parts) {
        // What remains of the window without its client area is the frame. The caption is queued
        // after the frame color and so covers it.
        for (const RECT& visible : Subtract(Intersect(VisibleParts(window, false), part), client)) {
            PaintRectangle(visible, FrameColor);
            for (const RECT& bar : Intersect({visible}, caption)) {
                PaintRectangle(bar, CaptionColor);
            }
        }
        for (const RECT& visible : Intersect(VisibleParts(window, true), part)) {
            // Set wherever some of the client area shows, even for a class without a background
            // brush.
            window.needsPaint = true;
            if (hasBackground) {
                PaintRectangle(visible, background);
            }
        }
    }
    // Children come after their parent: without WS_CLIPCHILDREN the parent's background covers
    // their area as well.
    for (Window* child : window.children) {
        PaintWindow(*child, parts);
    }
}

}  // namespace

ScreenMode CurrentMode() {
    UserGuard guard(UserLock);
    // The first to ask sets the default mode, for all processes.
    if (!Mode().width) {
        SetMode(1600, 1200, Sim::ScreenFormat::Xrgb8888);
    }
    return Mode();
}

Canvas ScreenCanvas() {
    const ScreenMode mode = CurrentMode();
    // Asked anew for each canvas, because a page flip moves the start of the image.
    const ScreenImage image = ScreenImageHook();
    Canvas canvas = {image.pixels, image.pitch, mode.width, mode.height, mode.bits, {}};
    SetUsualMasks(canvas);
    // The depth alone can't tell the two 16-bit formats apart, so the mode's own masks replace the
    // usual ones.
    if (mode.redMask) {
        canvas.masks[0] = mode.redMask;
        canvas.masks[1] = mode.greenMask;
        canvas.masks[2] = mode.blueMask;
    }
    return canvas;
}

Parts Intersect(Parts parts, const RECT& rectangle) {
    for (RECT& part : parts) {
        // Parts that lie outside the rectangle come out with their edges crossed, and the step
        // below removes them.
        part = {std::max(part.left, rectangle.left), std::max(part.top, rectangle.top),
                std::min(part.right, rectangle.right), std::min(part.bottom, rectangle.bottom)};
    }
    std::erase_if(parts, [](const RECT& rest) { return rest.left >= rest.right || rest.top >= rest.bottom; });
    return parts;
}

Parts Subtract(const Parts& parts, const RECT& rectangle) {
    Parts result;
    for (const RECT& part : parts) {
        if (!Overlap(part, rectangle)) {
            result.push_back(part);
            continue;
        }
        const LONG top = std::max(part.top, rectangle.top), bottom = std::min(part.bottom, rectangle.bottom);
        // Up to four strips around the hole: above and below in full width, left and right between
        // them. {0, 0, 10, 10} without {2, 3, 5, 6} leaves {0, 0, 10, 3}, {0, 3, 2, 6}, {5, 3, 10,
        // 6} and {0, 6, 10, 10}, which don't overlap.
        const RECT around[] = {{part.left, part.top, part.right, top},
                               {part.left, top, rectangle.left, bottom},
                               {rectangle.right, top, part.right, bottom},
                               {part.left, bottom, part.right, part.bottom}};
        for (const RECT& rest : around) {
            // A strip is empty or turned around where the rectangle reaches the part's edge or
            // beyond it.
            if (rest.left < rest.right && rest.top < rest.bottom) {
                result.push_back(rest);
            }
        }
    }
    return result;
}

Parts VisibleParts(const Window& window, bool clientOnly) {
    if (!Shows(window)) {
        return {};
    }
    Parts parts = Intersect({clientOnly ? ClientOnScreen(window) : FrameOnScreen(window)}, Desktop().frame);
    // With this style, the visible children don't count as part of the window's own client area.
    if (clientOnly && (window.style & WS_CLIPCHILDREN)) {
        for (const Window* child : window.children) {
            if (child->style & WS_VISIBLE) {
                parts = Subtract(parts, FrameOnScreen(*child));
            }
        }
    }
    // Climbs to the desktop. At each level the parts are cut to the parent's client area and lose
    // what the siblings in front cover. Children are listed front to back, so the loop stops at
    // the window itself.
    for (const Window* inner = &window; inner->parent; inner = inner->parent) {
        parts = Intersect(std::move(parts), ClientOnScreen(*inner->parent));
        for (const Window* above : inner->parent->children) {
            if (above == inner) {
                break;
            }
            if (above->style & WS_VISIBLE) {
                parts = Subtract(parts, FrameOnScreen(*above));
            }
        }
    }
    return parts;
}

// Only queues the fill; the caller holds UserLock. Nothing reaches the screen before DrawPending.
void PaintRectangle(const RECT& rectangle, COLORREF color) {
    Pending.push_back({rectangle, color});
}

void DrawPending() {
    std::vector<Fill> fills;
    {
        UserGuard guard(UserLock);
        // Takes the whole list under the lock and draws after giving it up, so this function
        // doesn't hold UserLock while it calls ScreenImageHook or fills pixels.
        fills.swap(Pending);
    }
    if (!fills.empty()) {
        const Canvas screen = ScreenCanvas();
        for (const Fill& fill : fills) {
            FillCanvas(screen, fill.rectangle, fill.color);
        }
    }
}

void PaintScreen(const Parts& parts) {
    // Black goes first, and stays wherever no window paints.
    for (const RECT& part : parts) {
        PaintRectangle(part, 0);
    }
    auto& windows = Desktop().children;
    // From the last window to the first, so those in front are painted last.
    std::for_each(windows.rbegin(), windows.rend(), [&](Window* window) { PaintWindow(*window, parts); });
}

std::vector<RECT> VisibleClientParts(HWND window) {
    UserGuard guard(UserLock);
    const Window* record = FindWindow(window);
    return record ? VisibleParts(*record, true) : Parts();
}

void CountClipChange() {
    ++ClipChanges;
}

int ClipGeneration() {
    return ClipChanges;
}

}  // namespace Os

using namespace Os;

// Sets the mode without painting or telling the windows, unlike ChangeScreenMode.
void Sim::SetScreen(int width, int height, ScreenFormat format) {
    UserGuard guard(UserLock);
    SetMode(width, height, format);
}

void Sim::ChangeScreenMode(int width, int height, ScreenFormat format) {
    std::vector<HWND> windows;
    {
        UserGuard guard(UserLock);
        SetMode(width, height, format);
        PaintScreen({Desktop().frame});
        // Handles are gathered under the lock and notified after it, since a window may create or
        // destroy others as it answers. A copied list isn't disturbed by that.
        for (const Window* window : Desktop().children) {
            windows.push_back(window->handle);
        }
    }
    DrawPending();
    for (HWND window : windows) {
        // The message carries the bits for a pixel, then the width in the low word and the height
        // in the high one.
        Notify(window, WM_DISPLAYCHANGE, CurrentMode().bits, MAKELONG(width, height));
    }
}

uint32_t Sim::ScreenPixel(int x, int y) {
    const Canvas screen = ScreenCanvas();
    if (x < 0 || y < 0 || x >= screen.width || y >= screen.height) {
        return 0;
    }
    const COLORREF color = ColorOf(screen, ReadPixel(screen, x, y));
    // A COLORREF has red in its lowest byte; the result has it in the highest of three: 0x112233
    // becomes 0x332211. Points outside the screen give 0, the same as black.
    return (color & 0xFF) << 16 | (color & 0xFF00) | color >> 16;
}

int WINAPI GetSystemMetrics(int index) {
    const ScreenMode mode = CurrentMode();
    return index == SM_CXSCREEN ? mode.width : index == SM_CYSCREEN ? mode.height : 0;
}

// Shows the box on the standard error output, and presses the button that Enter would.
int WINAPI MessageBoxA(HWND owner, LPCSTR text, LPCSTR caption, UINT type) {
    // One row for each button set, in the order of the type's low four bits. Missing buttons are
    // 0.
    static constexpr int Buttons[][3] = {
        {IDOK},        {IDOK, IDCANCEL},    {IDABORT, IDRETRY, IDIGNORE}, {IDYES, IDNO, IDCANCEL},
        {IDYES, IDNO}, {IDRETRY, IDCANCEL},
    };
    fprintf(stderr, "[%s] %s\n", caption ? caption : "Error", text ? text : "");
    const auto& buttons = Buttons[std::min<size_t>(type & 0xF, std::size(Buttons) - 1)];
    // Bits 8 to 11 name the default button. MB_YESNO with MB_DEFBUTTON2 is 0x104: row 4, column 1,
    // so IDNO. With MB_DEFBUTTON3 the column is empty, and the first button, IDYES, is pressed.
    const int pressed = buttons[std::min(type >> 8 & 0xF, 2u)];
    return pressed ? pressed : buttons[0];
}

// Icons and cursors are never drawn: the handle of a system one is made of its number.
HICON WINAPI LoadIconA(HINSTANCE instance, LPCSTR name) {
    // Equal numbers give equal handles: 0x7F00 becomes 0x3007F00. Nothing is allocated, so there
    // is nothing to free.
    return reinterpret_cast<HICON>(0x3000000 | (reinterpret_cast<uintptr_t>(name) & 0xFFFF));
}

HCURSOR WINAPI LoadCursorA(HINSTANCE instance, LPCSTR name) {
    return LoadIconA(instance, name);
}
