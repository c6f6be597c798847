// The records behind windows, device contexts and GDI objects.
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <utility>

#include "os/os.h"

namespace Os {

// Guards everything that this header declares. Never held while a procedure of the program runs.
extern std::recursive_mutex UserLock;
using UserGuard = std::unique_lock<std::recursive_mutex>;

// Objects by their handles. A handle never comes back, unless Sim::SetHandleReuse asks for it.
extern bool ReuseHandles;
template <class Object> class HandleTable {
public:
    explicit HandleTable(uintptr_t firstHandle) : next(firstHandle) {}
    Object* Add(Object object) {
        uintptr_t value = next;
        if (ReuseHandles && !freed.empty()) {
            value = freed.back();
            freed.pop_back();
        } else {
            next += 4;
        }
        object.handle = reinterpret_cast<decltype(object.handle)>(value);
        return &(objects[value] = std::move(object));
    }
    Object* Find(const void* handle) {
        auto found = objects.find(reinterpret_cast<uintptr_t>(handle));
        return found == objects.end() ? nullptr : &found->second;
    }
    void Remove(const void* handle) {
        if (objects.erase(reinterpret_cast<uintptr_t>(handle))) {
            freed.push_back(reinterpret_cast<uintptr_t>(handle));
        }
    }
    std::map<uintptr_t, Object> objects;

private:
    uintptr_t next;
    std::vector<uintptr_t> freed;
};

// ---- Windows

struct WindowClass {
    std::string name;
    WNDCLASSEXA description;
    int windows;  // that exist of this class
};

struct MessageQueue;

struct Window {
    HWND handle;
    MessageQueue* queue;  // of the thread that made the window; null for the desktop
    WindowClass* windowClass;
    DWORD style, exStyle;
    bool menu;
    std::string title;
    Window* parent;  // the desktop for top windows
    HWND owner;
    std::vector<Window*> children;  // the topmost first
    RECT frame;                     // in the client coordinates of the parent
    bool sizeUntold;                // no WM_SIZE yet
    bool needsPaint;
    bool dying;  // WM_DESTROY is sent
    int pixelFormat;
    HDC ownDc;  // of a CS_OWNDC class
};

Window* FindWindow(HWND handle);     // the desktop too
Window* RequireWindow(HWND handle);  // the same, with the last error when there is none
Window& Desktop();
RECT FrameOnScreen(const Window& window);
RECT ClientOnScreen(const Window& window);
bool Shows(const Window& window);  // it and all that it lies in are visible
// Takes a window out of all lists; its device contexts go with it.
void RemoveWindow(Window& window);

// ---- Messages

MessageQueue* CurrentQueue();
DWORD ThreadOf(const MessageQueue* queue);
// Drops the messages that wait for a window.
void ForgetMessages(const Window& window);
// Sends a message without waiting for the window's thread, when it is another one.
void Notify(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
// Removes the windows of a thread that ended; their procedures can't run any more.
void RemoveWindowsOf(const MessageQueue* queue);

// ---- Pixels

// A block of pixels that GDI draws into; a negative pitch where the rows are stored from the bottom up.
struct Canvas {
    uint8_t* pixels;  // the upper left one
    int pitch, width, height, bits;
    uint32_t masks[3];  // red, green, blue
};
void SetUsualMasks(Canvas& canvas);  // those of its bit count
void FillCanvas(const Canvas& canvas, RECT part, COLORREF color);
uint32_t PixelOf(const Canvas& canvas, COLORREF color);
uint32_t ReadPixel(const Canvas& canvas, int x, int y);
COLORREF ColorOf(const Canvas& canvas, uint32_t pixel);
Canvas ScreenCanvas();  // not under UserLock

using Parts = std::vector<RECT>;
Parts Intersect(Parts parts, const RECT& rectangle);
Parts Subtract(const Parts& parts, const RECT& rectangle);
// What shows of a window's client area or of all of it.
Parts VisibleParts(const Window& window, bool clientOnly);
// Asks for a rectangle of the screen to be filled, or for the frames and backgrounds that show in some parts of it.
// DrawPending then does so, without UserLock: whoever answers for the screen's image has a lock of its own.
void PaintRectangle(const RECT& rectangle, COLORREF color);
void PaintScreen(const Parts& parts);
void DrawPending();
void CountClipChange();

// ---- Device contexts and GDI objects

struct DeviceContext {
    HDC handle;
    DWORD type;  // OBJ_DC or OBJ_MEMDC
    HWND window;
    HGDIOBJ bitmap;  // of a memory DC
    HGDIOBJ brush, font;
    int pixelFormat;  // of a memory DC
    DWORD threadId;   // that opened it, and has to release it
    bool created;     // by CreateDCA, for the whole screen: it belongs to no window
};
DeviceContext* FindDeviceContext(HDC handle);
HDC AddDeviceContext(DWORD type, HWND window);
void RemoveDeviceContext(HDC handle);
// GetDC and ReleaseDC, for the system itself.
HDC OpenDeviceContext(HWND window);
bool CloseDeviceContext(HWND window, HDC dc);
void RemoveDeviceContextsOf(HWND window);

constexpr DWORD OBJ_BRUSH = 2;
struct GdiObject {
    HGDIOBJ handle;
    DWORD type;  // OBJ_BITMAP, OBJ_BRUSH or OBJ_FONT
    bool stock;
    bool hollow;  // a brush that paints nothing
    COLORREF color;
    Canvas canvas;
    std::unique_ptr<uint8_t, void (*)(void*)> memory{nullptr, free};
    bool isDib;
    BITMAPINFOHEADER header;  // of a DIB section, as it was asked for
    HDC selectedInto;
    int fontHeight;  // as CreateFont takes it
    std::string fontFile;
};
GdiObject* FindGdiObject(HGDIOBJ handle);
HGDIOBJ AddGdiObject(GdiObject object);
HGDIOBJ DefaultBitmap();  // what a new memory DC holds
// The colour of a brush or of a system colour's number plus one; false when there is nothing to paint.
bool BrushColor(HBRUSH brush, COLORREF* color);

}  // namespace Os
