// Window classes and windows.
#include <algorithm>

#include "os/user.h"

namespace Os {

// Keeps the window classes and the tree of windows, and answers the Win32 calls that create,
// place, show, paint and destroy them. Window records live in a handle table, with the desktop as
// a separate root above the top windows. Calls change records under UserLock, but let go of it
// before they send messages or call DrawPending. A window procedure may destroy any window
// meanwhile, so code that goes on afterwards looks the handle up again instead of keeping a
// pointer. Changes of place or visibility first ask for repaints through PaintScreen, which
// DrawPending then carries out.
std::recursive_mutex UserLock;
bool ReuseHandles;

namespace {

constexpr DWORD ERROR_CANNOT_FIND_WND_CLASS = 1407, ERROR_CLASS_HAS_WINDOWS = 1412;
constexpr DWORD WS_DLGFRAME = 0x00400000;
constexpr int CaptionHeight = 19, MenuHeight = 19;
constexpr ATOM FirstAtom = 0xC000;

// These live until the process ends: the driver still asks for its windows while it is unloaded.
HandleTable<Window>& Windows = *new HandleTable<Window>(0x10010);
// A class's atom is FirstAtom plus its index here: "Static" has 0xC000, and the first class of a
// program gets 0xC003. Entries must therefore keep their places; an unregistered class leaves a
// null behind.
std::vector<std::unique_ptr<WindowClass>>& Classes = *[] {
    auto* classes = new std::vector<std::unique_ptr<WindowClass>>;
    auto add = [&](const char* name, uintptr_t color) {
        // The brush field can hold a system colour's number plus one, the form that BrushColor
        // takes; the one added keeps colour 0 apart from a null brush.
        const WNDCLASSEXA description = {.lpfnWndProc = DefWindowProcA,
                                         .hbrBackground = reinterpret_cast<HBRUSH>(color + 1)};
        classes->push_back(std::make_unique<WindowClass>(WindowClass{name, description, 1}));
    };
    // The system's own. Each counts a window too many, so that no program can unregister it.
    add("Static", COLOR_BTNFACE);
    add("Button", COLOR_BTNFACE);
    add("Edit", COLOR_WINDOW);
    return classes;
}();
// The window that was activated last, or null while the process isn't active. Guarded by UserLock.
HWND Active;

// Finds a class by name or by the atom that stands in its place; names differ by more than case. `index` may be null.
WindowClass* FindClass(LPCSTR name, size_t* index = nullptr) {
    const auto atom = reinterpret_cast<uintptr_t>(name);
    for (size_t i = 0; i < Classes.size(); ++i) {
        // A value below 0x10000 is taken as an atom and not read as a string. Null entries of
        // unregistered classes are skipped, so their atoms find nothing.
        if (Classes[i] && (atom < 0x10000 ? atom == FirstAtom + i : !strcasecmp(Classes[i]->name.c_str(), name))) {
            if (index) {
                *index = i;
            }
            return Classes[i].get();
        }
    }
    return nullptr;
}

// How far the frame reaches beyond the client area on each side.
RECT FrameWidths(DWORD style, DWORD exStyle, bool menu) {
    // The widest border that the style asks for wins. WS_CAPTION consists of two bits, WS_BORDER
    // and WS_DLGFRAME, so the caption counts only when both are set. A thick frame with caption
    // and menu gives 4 on three sides and 4 + 19 + 19 = 42 on top.
    LONG border = style & WS_THICKFRAME ? 4 : style & WS_DLGFRAME ? 3 : style & WS_BORDER ? 1 : 0;
    border += exStyle & WS_EX_CLIENTEDGE ? 2 : 0;
    const LONG top = border + ((style & WS_CAPTION) == WS_CAPTION ? CaptionHeight : 0) + (menu ? MenuHeight : 0);
    return {border, top, border, border};
}

// Puts a window into its parent's stack; topmost windows stay above the others.
void Stack(Window& window, HWND after) {
    auto& stack = window.parent->children;
    // Taken out first, so that the searches below meet only other windows and the window can't
    // stand in the list twice.
    std::erase(stack, &window);
    if (after == HWND_TOPMOST) {
        window.exStyle |= WS_EX_TOPMOST;
    }
    auto place = stack.end();
    if (after == HWND_TOP || after == HWND_TOPMOST) {
        // Finds the first place that the window may take: the very front for a topmost one,
        // otherwise just before the first window that isn't topmost. With T topmost, placing C
        // into T, A, B gives T, C, A, B.
        place = std::find_if(stack.begin(), stack.end(), [&](const Window* other) {
            return (window.exStyle & WS_EX_TOPMOST) || !(other->exStyle & WS_EX_TOPMOST);
        });
    } else if (after != HWND_BOTTOM) {
        place = std::find_if(stack.begin(), stack.end(), [&](const Window* other) { return other->handle == after; });
        // Steps past the window that was found, to lie right below it. When there is none, the
        // place stays at the end, the bottom of the stack.
        place += place != stack.end();
    }
    stack.insert(place, &window);
}

// A frame of any numbers, kept where sums of them can't overflow.
RECT FrameAt(int x, int y, int width, int height) {
    constexpr int Limit = 1 << 20;
    // Negative sizes become 0, and a position of 2000000 becomes 1048576. Right and bottom edges
    // thus stay within 2097152.
    x = std::clamp(x, -Limit, Limit);
    y = std::clamp(y, -Limit, Limit);
    return {x, y, x + std::clamp(width, 0, Limit), y + std::clamp(height, 0, Limit)};
}

// Repaints what a change uncovered or brought to the screen.
void Repaint(const Window& window, const Parts& before, bool all) {
    // Runs under UserLock after the change, with the parts that showed before it. Without `all`,
    // what showed both before and after is left alone: raising a window whose right half was
    // covered repaints that half only. A move or a new size needs `all`, as the old pixels no
    // longer fit.
    CountClipChange();
    const Parts now = VisibleParts(window, false);
    Parts uncovered = before, fresh = now;
    if (!all) {
        for (const RECT& part : now) {
            uncovered = Subtract(uncovered, part);
        }
        for (const RECT& part : before) {
            fresh = Subtract(fresh, part);
        }
    }
    PaintScreen(uncovered);
    PaintScreen(fresh);
}

// Sent without UserLock. The width goes into the low word and the height into the high one: 640 by
// 480 becomes 0x01E00280.
void TellSize(HWND window) {
    RECT client;
    GetClientRect(window, &client);
    SendMessageA(window, WM_SIZE, 0, MAKELONG(client.right, client.bottom));
}

// Tells the screen position of the client area's corner, not that of the frame.
void TellPlace(HWND window) {
    POINT origin = {};
    ClientToScreen(window, &origin);
    SendMessageA(window, WM_MOVE, 0, MAKELONG(origin.x, origin.y));
}

// Makes a window the process's active one; null when the process isn't active any more. Nobody waits for the threads
// that are told.
void Activate(HWND window) {
    HWND former;
    {
        UserGuard guard(UserLock);
        // Exchanged in one step under the lock, so that each caller tells the very window that it
        // replaced.
        former = std::exchange(Active, window);
    }
    if (former == window) {
        return;
    }
    if (former) {
        Notify(former, WM_ACTIVATE, 0, 0);
    }
    // WM_ACTIVATEAPP goes out only when the whole process gains or loses activity, between the two
    // WM_ACTIVATE messages. A switch from one window to another skips it.
    if (!former || !window) {
        Notify(window ? window : former, WM_ACTIVATEAPP, window != nullptr, 0);
    }
    if (window) {
        Notify(window, WM_ACTIVATE, 1, 0);
    }
}

// Hands activity on to the topmost visible top window, or to none. The caller must have cleared
// the window's WS_VISIBLE before, or the search could choose the same window again.
void Deactivate(HWND window) {
    HWND next = nullptr;
    {
        UserGuard guard(UserLock);
        if (Active != window) {
            return;
        }
        for (const Window* other : Desktop().children) {
            if (!next && (other->style & WS_VISIBLE)) {
                next = other->handle;
            }
        }
    }
    Activate(next);
}

// Returns a copy of the handles, since the callers send messages between them and a procedure may
// change the list. An unknown window gives an empty one.
std::vector<HWND> Children(HWND window) {
    UserGuard guard(UserLock);
    std::vector<HWND> children;
    if (const Window* parent = FindWindow(window)) {
        for (const Window* child : parent->children) {
            children.push_back(child->handle);
        }
    }
    return children;
}

void SendDestroy(HWND window) {
    {
        UserGuard guard(UserLock);
        if (Window* record = FindWindow(window)) {
            // Makes DestroyWindow refuse this window from now on, so that a call from within
            // WM_DESTROY doesn't start the destruction again.
            record->dying = true;
        }
    }
    SendMessageA(window, WM_DESTROY, 0, 0);
    for (HWND child : Children(window)) {
        SendDestroy(child);
    }
}

// The second pass, from the bottom up: children hold a pointer to their parent's record, so they
// have to go before it. SendDestroy went from the top down, while all the records still existed.
void FinishDestroy(HWND window) {
    for (HWND child : Children(window)) {
        FinishDestroy(child);
    }
    SendMessageA(window, WM_NCDESTROY, 0, 0);
    {
        UserGuard guard(UserLock);
        // Looked up after the message, since the procedure may have got the window removed.
        if (Window* record = FindWindow(window)) {
            RemoveWindow(*record);
        }
    }
    DrawPending();
}

}  // namespace

Window& Desktop() {
    static Window& desktop = *[] {
        auto* window = new Window{};
        // Lies below 0x10010, where the handles of the table begin, so no other window can get it.
        window->handle = reinterpret_cast<HWND>(0x10000);
        window->windowClass = new WindowClass{"#32769", {}, 1};
        window->style = WS_POPUP | WS_VISIBLE;
        return window;
    }();
    // The frame follows the current mode at each call. As this writes to the shared record,
    // callers hold UserLock even if they only want the handle.
    const ScreenMode mode = CurrentMode();
    desktop.frame = {0, 0, mode.width, mode.height};
    return desktop;
}

// The pointer holds as long as UserLock is held and the window isn't removed. Adding or removing
// other windows doesn't move a record in the map; the parent and children pointers depend on that.
Window* FindWindow(HWND handle) {
    return handle == Desktop().handle ? &Desktop() : Windows.Find(handle);
}

Window* RequireWindow(HWND handle) {
    Window* window = FindWindow(handle);
    if (!window) {
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
    }
    return window;
}

RECT FrameOnScreen(const Window& window) {
    RECT frame = window.frame;
    // A top window's frame is in screen coordinates already, as its parent is the desktop. A child
    // adds the corner of its parent's client area: in a window at 100, 50 with a thick frame and a
    // caption that corner is 104, 73, so a child at 10, 10 lies at 114, 83.
    if (window.parent && window.parent->parent) {
        const RECT outer = ClientOnScreen(*window.parent);
        frame = {frame.left + outer.left, frame.top + outer.top, frame.right + outer.left, frame.bottom + outer.top};
    }
    return frame;
}

RECT ClientOnScreen(const Window& window) {
    const RECT frame = FrameOnScreen(window);
    if (!window.parent) {
        return frame;
    }
    const RECT widths = FrameWidths(window.style, window.exStyle, window.menu);
    RECT client = {frame.left + widths.left, frame.top + widths.top, frame.right - widths.right,
                   frame.bottom - widths.bottom};
    // A frame smaller than its own borders gives an empty client area, not one with negative size.
    client.right = std::max(client.right, client.left);
    client.bottom = std::max(client.bottom, client.top);
    return client;
}

bool Shows(const Window& window) {
    return (window.style & WS_VISIBLE) && (!window.parent || Shows(*window.parent));
}

// Needs UserLock, and sends no messages. The visible parts are measured while the window is still
// in its parent's list, and the repaint is asked for once it is out, so that what lay beneath
// shows. The table entry goes last, because `window` refers to it.
void RemoveWindow(Window& window) {
    RemoveDeviceContextsOf(window.handle);
    ForgetMessages(window);
    const Parts before = VisibleParts(window, false);
    std::erase(window.parent->children, &window);
    CountClipChange();
    PaintScreen(before);
    if (Active == window.handle) {
        Active = nullptr;
    }
    --window.windowClass->windows;
    --Counts.windows;
    Windows.Remove(window.handle);
}

static void RemoveTree(Window& window) {
    // RemoveWindow takes each child out of this list, which ends the loop.
    while (!window.children.empty()) {
        RemoveTree(*window.children.front());
    }
    RemoveWindow(window);
}

void RemoveWindowsOf(const MessageQueue* queue) {
    UserGuard guard(UserLock);
    auto isOwn = [queue](const auto& entry) { return entry.second.queue == queue; };
    auto& windows = Windows.objects;
    // Searches anew after each tree, because RemoveTree may erase further entries, even the one
    // that an iterator would go to next. Children go with their parent even when another thread
    // made them.
    for (auto own = std::find_if(windows.begin(), windows.end(), isOwn); own != windows.end();
         own = std::find_if(windows.begin(), windows.end(), isOwn)) {
        RemoveTree(own->second);
    }
    guard.unlock();
    DrawPending();
}

}  // namespace Os

using namespace Os;

// When on, new objects get the handle that was freed last, so an old handle may find a new window.
void Sim::SetHandleReuse(bool on) {
    ReuseHandles = on;
}

ATOM WINAPI RegisterClassExA(const WNDCLASSEXA* windowClass) {
    if (FailsWith("RegisterClassExA", ERROR_NOT_ENOUGH_MEMORY)) {
        return 0;
    }
    if (windowClass->cbSize != sizeof(WNDCLASSEXA) || !windowClass->lpfnWndProc || !windowClass->lpszClassName) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    UserGuard guard(UserLock);
    // The system's own classes count too, so "button" is refused as well as a name registered
    // twice.
    if (FindClass(windowClass->lpszClassName)) {
        SetLastError(ERROR_CLASS_ALREADY_EXISTS);
        return 0;
    }
    Classes.push_back(std::make_unique<WindowClass>(WindowClass{windowClass->lpszClassName, *windowClass, 0}));
    ++Counts.windowClasses;
    return static_cast<ATOM>(FirstAtom + Classes.size() - 1);
}

ATOM WINAPI RegisterClassA(const WNDCLASSA* windowClass) {
    // The fields stand in the order of WNDCLASSEXA; the null at the end is the small icon, which
    // WNDCLASSA lacks.
    const WNDCLASSEXA extended = {sizeof extended,           windowClass->style,         windowClass->lpfnWndProc,
                                  windowClass->cbClsExtra,   windowClass->cbWndExtra,    windowClass->hInstance,
                                  windowClass->hIcon,        windowClass->hCursor,       windowClass->hbrBackground,
                                  windowClass->lpszMenuName, windowClass->lpszClassName, nullptr};
    return RegisterClassExA(&extended);
}

BOOL WINAPI UnregisterClassA(LPCSTR className, HINSTANCE instance) {
    if (FailsWith("UnregisterClassA", ERROR_CLASS_DOES_NOT_EXIST)) {
        return FALSE;
    }
    UserGuard guard(UserLock);
    size_t index;
    const WindowClass* windowClass = FindClass(className, &index);
    if (!windowClass || windowClass->windows) {
        SetLastError(windowClass ? ERROR_CLASS_HAS_WINDOWS : ERROR_CLASS_DOES_NOT_EXIST);
        return FALSE;
    }
    // Emptied but not erased: erasing would shift the classes behind it and change their atoms.
    Classes[index].reset();
    --Counts.windowClasses;
    return TRUE;
}

// Builds the record hidden and under the lock, then lets the procedure accept it through
// WM_NCCREATE and WM_CREATE, and shows it last. A refused WM_NCCREATE removes the record at once,
// without WM_DESTROY; -1 from WM_CREATE goes through all of DestroyWindow.
HWND WINAPI CreateWindowExA(DWORD exStyle, LPCSTR className, LPCSTR title, DWORD style, int x, int y, int width,
                            int height, HWND parent, HMENU menu, HINSTANCE instance, LPVOID parameter) {
    if (FailsWith("CreateWindowExA", ERROR_NOT_ENOUGH_MEMORY)) {
        return nullptr;
    }
    const bool isChild = style & WS_CHILD;
    HWND window;
    {
        UserGuard guard(UserLock);
        WindowClass* windowClass = FindClass(className);
        Window* outer = parent ? FindWindow(parent) : nullptr;
        // A child needs an existing parent. A top window can do without, but a handle that is
        // given has to be valid, as it becomes the owner.
        if (!windowClass || ((parent || isChild) && !outer)) {
            SetLastError(windowClass ? ERROR_INVALID_WINDOW_HANDLE : ERROR_CANNOT_FIND_WND_CLASS);
            return nullptr;
        }
        // A default x decides about y too, and a default width about the height. On a screen of
        // 1024 by 768 a top window gets 768 by 576.
        if (x == CW_USEDEFAULT) {
            x = y = isChild ? 0 : 64;
        }
        if (width == CW_USEDEFAULT) {
            width = isChild ? 0 : CurrentMode().width * 3 / 4;
            height = isChild ? 0 : CurrentMode().height * 3 / 4;
        }
        Window* record = Windows.Add({});
        window = record->handle;
        record->queue = CurrentQueue();
        record->windowClass = windowClass;
        // WS_VISIBLE is held back, so that the ShowWindow at the end finds a change to make and
        // sends its messages.
        record->style = (style & ~WS_VISIBLE) | (isChild ? 0 : WS_CLIPSIBLINGS);
        record->exStyle = exStyle;
        // For a child the menu argument is its number, which takes no room in the frame.
        record->menu = menu && !isChild;
        record->title = title ? title : "";
        record->parent = isChild ? outer : &Desktop();
        record->owner = isChild ? nullptr : parent;
        record->frame = FrameAt(x, y, width, height);
        record->sizeUntold = true;
        if (windowClass->description.style & CS_OWNDC) {
            record->ownDc = AddDeviceContext(OBJ_DC, window);
        }
        ++windowClass->windows;
        ++Counts.windows;
        Stack(*record, HWND_TOP);
    }
    // Holds the position and size after the defaults are filled in, but the style as it was asked
    // for. The structure wants height before width and y before x.
    const CREATESTRUCTA creation = {parameter, instance,  menu,   parent, height, width, y, x, static_cast<LONG>(style),
                                    title,     className, exStyle};
    if (!SendMessageA(window, WM_NCCREATE, 0, reinterpret_cast<LPARAM>(&creation))) {
        UserGuard guard(UserLock);
        if (Window* record = FindWindow(window)) {
            RemoveWindow(*record);
        }
        return nullptr;
    }
    if (SendMessageA(window, WM_CREATE, 0, reinterpret_cast<LPARAM>(&creation)) == -1) {
        DestroyWindow(window);
        return nullptr;
    }
    if (style & WS_VISIBLE) {
        ShowWindow(window, SW_SHOW);
    }
    // Any of the messages may have led to the window's destruction.
    return IsWindow(window) ? window : nullptr;
}

BOOL WINAPI DestroyWindow(HWND window) {
    if (FailsWith("DestroyWindow", ERROR_ACCESS_DENIED)) {
        return FALSE;
    }
    std::vector<HWND> owned;
    bool isOnScreen;
    {
        UserGuard guard(UserLock);
        const Window* record = FindWindow(window);
        // Only the thread that made a window may destroy it, and only once.
        if (!record || record->queue != CurrentQueue() || record->dying) {
            SetLastError(record ? ERROR_ACCESS_DENIED : ERROR_INVALID_WINDOW_HANDLE);
            return FALSE;
        }
        isOnScreen = record->parent == &Desktop() && Shows(*record);
        // Only gathers handles: the destruction sends messages, which must wait until the lock is
        // off, and it changes this very map.
        for (const auto& [handle, other] : Windows.objects) {
            if (other.owner == window && other.queue == record->queue) {
                owned.push_back(other.handle);
            }
        }
    }
    if (isOnScreen) {
        // Comes before the owned windows go and this one is hidden, while it still shows.
        SavePicture(false);
    }
    for (HWND other : owned) {
        DestroyWindow(other);
    }
    // Hides the window while its record is whole; for a top window this also passes activity on
    // before WM_DESTROY arrives.
    ShowWindow(window, SW_HIDE);
    SendDestroy(window);
    FinishDestroy(window);
    return TRUE;
}

BOOL WINAPI ShowWindow(HWND window, int command) {
    const bool show = command != SW_HIDE;
    bool isTop, tellSize;
    {
        UserGuard guard(UserLock);
        const Window* record = FindWindow(window);
        if (!record || !record->parent) {
            SetLastError(ERROR_INVALID_WINDOW_HANDLE);
            return FALSE;
        }
        // Nothing to change, so no messages. The result tells whether the window was visible
        // before, which here equals `show`; the end of the function returns the opposite.
        if (show == !!(record->style & WS_VISIBLE)) {
            return show;
        }
    }
    SendMessageA(window, WM_SHOWWINDOW, show, 0);
    {
        UserGuard guard(UserLock);
        Window* record = FindWindow(window);
        if (!record) {
            return FALSE;
        }
        const Parts before = VisibleParts(*record, false);
        record->style ^= WS_VISIBLE;
        isTop = record->parent == &Desktop();
        // Raised before Repaint, which measures what shows at the new place in the stack.
        if (isTop && show) {
            Stack(*record, HWND_TOP);
        }
        Repaint(*record, before, false);
        // Only the first showing tells size and place; hiding leaves sizeUntold as it is.
        tellSize = show && record->sizeUntold;
        record->sizeUntold &= !show;
    }
    DrawPending();
    if (isTop) {
        show ? Activate(window) : Deactivate(window);
    }
    if (show) {
        const HDC dc = OpenDeviceContext(window);
        SendMessageA(window, WM_ERASEBKGND, reinterpret_cast<WPARAM>(dc), 0);
        CloseDeviceContext(window, dc);
    }
    // The flags say that nothing moved or changed size, so DefWindowProcA adds no WM_SIZE or
    // WM_MOVE to those sent below.
    WINDOWPOS place = {window, HWND_TOP, 0, 0, 0, 0, SWP_NOSIZE | SWP_NOMOVE};
    SendMessageA(window, WM_WINDOWPOSCHANGED, 0, reinterpret_cast<LPARAM>(&place));
    if (tellSize) {
        TellSize(window);
        TellPlace(window);
    }
    return !show;
}

BOOL WINAPI UpdateWindow(HWND window) {
    bool paint;
    {
        UserGuard guard(UserLock);
        Window* record = RequireWindow(window);
        if (!record) {
            return FALSE;
        }
        // A hidden window keeps its flag, so the paint is still due once it shows.
        paint = record->needsPaint && Shows(*record);
    }
    if (paint) {
        SendMessageA(window, WM_PAINT, 0, 0);
    }
    return TRUE;
}

// Windows are painted whole: each part stands for all of them.
BOOL WINAPI InvalidateRect(HWND window, const RECT* rectangle, BOOL erase) {
    {
        UserGuard guard(UserLock);
        Window* record = RequireWindow(window);
        if (!record) {
            return FALSE;
        }
        record->needsPaint = true;
        // The background is filled now, not at the next BeginPaint; only the parts of the client
        // area that show are touched.
        if (erase) {
            PaintScreen(VisibleParts(*record, true));
        }
    }
    DrawPending();
    return TRUE;
}

BOOL WINAPI ValidateRect(HWND window, const RECT* rectangle) {
    UserGuard guard(UserLock);
    Window* record = RequireWindow(window);
    if (record) {
        record->needsPaint = false;
    }
    return record != nullptr;
}

HDC WINAPI BeginPaint(HWND window, LPPAINTSTRUCT paint) {
    *paint = {};
    // Clears the flag before the program draws, so an InvalidateRect during the drawing asks for
    // another paint.
    if (!ValidateRect(window, nullptr)) {
        return nullptr;
    }
    GetClientRect(window, &paint->rcPaint);
    return paint->hdc = OpenDeviceContext(window);
}

BOOL WINAPI EndPaint(HWND window, const PAINTSTRUCT* paint) {
    return CloseDeviceContext(window, paint->hdc);
}

BOOL WINAPI SetWindowPos(HWND window, HWND insertAfter, int x, int y, int width, int height, UINT flags) {
    {
        UserGuard guard(UserLock);
        Window* record = FindWindow(window);
        if (!record || !record->parent) {
            SetLastError(ERROR_INVALID_WINDOW_HANDLE);
            return FALSE;
        }
        const Parts before = VisibleParts(*record, false);
        const RECT former = record->frame;
        RECT& frame = record->frame;
        // Takes the values that are to stay from the current frame, in the parent's client
        // coordinates, so that FrameAt can build the whole frame anew.
        if (flags & SWP_NOMOVE) {
            x = frame.left;
            y = frame.top;
        }
        if (flags & SWP_NOSIZE) {
            width = frame.right - frame.left;
            height = frame.bottom - frame.top;
        }
        frame = FrameAt(x, y, width, height);
        if (!(flags & SWP_NOZORDER)) {
            Stack(*record, insertAfter);
        }
        const bool moved = former.left != frame.left || former.top != frame.top;
        const bool resized = former.right - former.left != frame.right - frame.left ||
                             former.bottom - former.top != frame.bottom - frame.top;
        // The flags now tell what really changed: a move to the same place gets SWP_NOMOVE, and
        // DefWindowProcA then sends no WM_MOVE.
        flags = (flags & ~(SWP_NOMOVE | SWP_NOSIZE)) | (moved ? 0 : SWP_NOMOVE) | (resized ? 0 : SWP_NOSIZE);
        // After a mere change of stacking only the differences are painted.
        Repaint(*record, before, moved || resized);
    }
    DrawPending();
    WINDOWPOS place = {window, insertAfter, x, y, width, height, flags};
    SendMessageA(window, WM_WINDOWPOSCHANGED, 0, reinterpret_cast<LPARAM>(&place));
    return TRUE;
}

LRESULT WINAPI DefWindowProcA(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        // CreateWindowExA gives up a window whose WM_NCCREATE returns 0.
        case WM_NCCREATE:
        case WM_ERASEBKGND:  // the background is painted already: see PaintScreen
            return 1;
        // Clears needsPaint even though nothing is drawn, so that the paint counts as done.
        case WM_PAINT: ValidateRect(window, nullptr); return 0;
        case WM_CLOSE: DestroyWindow(window); return 0;
        case WM_GETTEXT: {
            UserGuard guard(UserLock);
            const Window* record = FindWindow(window);
            if (!record || !wParam) {
                return 0;
            }
            auto* text = reinterpret_cast<char*>(lParam);
            // wParam counts the ending zero too: with 4, the title "Hello" becomes "Hel" and the
            // result is 3.
            const size_t length = record->title.copy(text, wParam - 1);
            text[length] = 0;
            return static_cast<LRESULT>(length);
        }
        // WM_MOVE and WM_SIZE after SetWindowPos come from here, so a procedure that keeps this
        // message to itself doesn't get them.
        case WM_WINDOWPOSCHANGED:
            if (const auto* place = reinterpret_cast<const WINDOWPOS*>(lParam)) {
                if (!(place->flags & SWP_NOMOVE)) {
                    TellPlace(window);
                }
                if (!(place->flags & SWP_NOSIZE)) {
                    TellSize(window);
                }
            }
            return 0;
    }
    return 0;
}

BOOL WINAPI AdjustWindowRectEx(LPRECT rectangle, DWORD style, BOOL menu, DWORD exStyle) {
    // Uses the same widths as ClientOnScreen, so a window of the resulting size has the wanted
    // client area. With a thick frame and a caption, 0, 0, 640, 480 becomes -4, -23, 644, 484.
    const RECT widths = FrameWidths(style, exStyle, menu);
    rectangle->left -= widths.left;
    rectangle->top -= widths.top;
    rectangle->right += widths.right;
    rectangle->bottom += widths.bottom;
    return TRUE;
}

BOOL WINAPI AdjustWindowRect(LPRECT rectangle, DWORD style, BOOL menu) {
    return AdjustWindowRectEx(rectangle, style, menu, 0);
}

int WINAPI GetWindowTextA(HWND window, LPSTR text, int size) {
    if (size <= 0) {
        return 0;
    }
    // Leaves an empty string when nobody fills the buffer.
    text[0] = 0;
    const LRESULT length = SendMessageA(window, WM_GETTEXT, size, reinterpret_cast<LPARAM>(text));
    // The length comes from the window's procedure and may be any number; clamping keeps the
    // ending zero within the buffer. With a size of 10, an answer of 100 puts it at index 9.
    text[std::clamp<LRESULT>(length, 0, size - 1)] = 0;
    return length;
}

BOOL WINAPI SetWindowTextA(HWND window, LPCSTR text) {
    UserGuard guard(UserLock);
    Window* record = RequireWindow(window);
    if (!record) {
        return FALSE;
    }
    record->title = text ? text : "";
    return TRUE;
}

int WINAPI InternalGetWindowText(HWND window, LPWSTR text, int size) {
    UserGuard guard(UserLock);
    // Reads the record without sending WM_GETTEXT, so it doesn't wait for the window's thread. An
    // unknown window gives an empty string.
    const Window* record = FindWindow(window);
    if (size <= 0) {
        return 0;
    }
    int length = 0;
    for (; record && length < size - 1 && length < static_cast<int>(record->title.size()); ++length) {
        // Through BYTE, so that a character such as 0xE9 keeps its value where char is signed.
        text[length] = static_cast<BYTE>(record->title[length]);
    }
    text[length] = 0;
    return length;
}

int WINAPI GetClassNameA(HWND window, LPSTR name, int size) {
    UserGuard guard(UserLock);
    const Window* record = FindWindow(window);
    if (!record || size <= 0) {
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        return 0;
    }
    // The class can't have gone: UnregisterClassA refuses while windows of it exist.
    const size_t length = record->windowClass->name.copy(name, size - 1);
    name[length] = 0;
    return static_cast<int>(length);
}

HWND WINAPI GetParent(HWND window) {
    UserGuard guard(UserLock);
    const Window* record = RequireWindow(window);
    if (!record) {
        return nullptr;
    }
    // A child names its parent and a popup its owner. Any other top window gives null, even when
    // it has an owner.
    return record->style & WS_CHILD ? record->parent->handle : record->style & WS_POPUP ? record->owner : nullptr;
}

HWND WINAPI GetDesktopWindow() {
    // The lock is for Desktop, which writes the frame anew.
    UserGuard guard(UserLock);
    return Desktop().handle;
}

BOOL WINAPI IsWindow(HWND window) {
    UserGuard guard(UserLock);
    return FindWindow(window) != nullptr;
}

LONG WINAPI GetWindowLongA(HWND window, int index) {
    UserGuard guard(UserLock);
    const Window* record = FindWindow(window);
    if (!record || (index != GWL_STYLE && index != GWL_EXSTYLE)) {
        SetLastError(record ? ERROR_INVALID_PARAMETER : ERROR_INVALID_WINDOW_HANDLE);
        return 0;
    }
    return static_cast<LONG>(index == GWL_STYLE ? record->style : record->exStyle);
}

DWORD WINAPI GetWindowThreadProcessId(HWND window, LPDWORD processId) {
    UserGuard guard(UserLock);
    const Window* record = RequireWindow(window);
    if (!record) {
        return 0;
    }
    if (processId) {
        *processId = GetCurrentProcessId();
    }
    // The desktop has no queue and so no thread to name; it answers 1.
    return record->queue ? ThreadOf(record->queue) : 1;
}

BOOL WINAPI GetWindowRect(HWND window, LPRECT rectangle) {
    UserGuard guard(UserLock);
    const Window* record = RequireWindow(window);
    if (!record) {
        return FALSE;
    }
    *rectangle = FrameOnScreen(*record);
    return TRUE;
}

BOOL WINAPI GetClientRect(HWND window, LPRECT rectangle) {
    UserGuard guard(UserLock);
    const Window* record = RequireWindow(window);
    if (!record) {
        return FALSE;
    }
    const RECT client = ClientOnScreen(*record);
    *rectangle = {0, 0, client.right - client.left, client.bottom - client.top};
    return TRUE;
}

BOOL WINAPI ClientToScreen(HWND window, LPPOINT point) {
    UserGuard guard(UserLock);
    const Window* record = RequireWindow(window);
    if (!record) {
        return FALSE;
    }
    const RECT client = ClientOnScreen(*record);
    point->x += client.left;
    point->y += client.top;
    return TRUE;
}
