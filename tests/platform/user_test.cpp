// Windows, messages, the screen and GDI as programs use them.
#include <gtest/gtest.h>
#include <sim.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <climits>
#include <ctime>
#include <thread>

// Added to each reading of the steady clock below. ProgramsThatOnlyPaintAreClosed moves it forward
// by three seconds for each of its cases, and nothing sets it back, so time never runs backwards
// for the tests that follow.
static std::chrono::nanoseconds ClockAhead;

// Stands before the C++ library's own function, so that no test waits for the system's patience to end.
std::chrono::steady_clock::time_point std::chrono::steady_clock::now() noexcept {
    timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    // With ClockAhead at 3 s, a system reading of 10 s and 5 ns comes out as 13 s and 5 ns.
    return time_point(seconds(time.tv_sec) + nanoseconds(time.tv_nsec) + ClockAhead);
}

namespace {

using Log = std::vector<std::string>;
// Where Procedure records messages, or null while nobody looks. It points to a local variable of
// the running test, so TearDown clears it before the last windows are destroyed.
Log* Seen;

// Null for a message that isn't listed, which keeps it out of the log. The tests compare whole
// logs, so another case here changes what they must expect.
const char* NameOf(UINT message) {
    switch (message) {
        case WM_NCCREATE: return "nccreate";
        case WM_CREATE: return "create";
        case WM_SHOWWINDOW: return "show";
        case WM_ACTIVATEAPP: return "activateapp";
        case WM_WINDOWPOSCHANGED: return "poschanged";
        case WM_SIZE: return "size";
        case WM_MOVE: return "move";
        case WM_DESTROY: return "destroy";
        case WM_NCDESTROY: return "ncdestroy";
        case WM_DISPLAYCHANGE: return "displaychange";
        case WM_GETTEXT: return "gettext";
        case WM_USER: return "user";
    }
    return nullptr;
}

// Reads the title without sending WM_GETTEXT. GetWindowText would send it to Procedure, which logs
// that message and would come back here without end. An empty title gives '?'.
char TitleMark(HWND window) {
    WCHAR title[8];
    return InternalGetWindowText(window, title, 8) ? static_cast<char>(title[0]) : '?';
}

// Serves both test classes. A message is logged before it is handled, so whatever its handling
// sends on appears after it.
LRESULT CALLBACK Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (Seen && NameOf(message)) {
        Seen->push_back(std::string(1, TitleMark(window)) + " " + NameOf(message));
    }
    if (message == WM_DESTROY) {
        EXPECT_FALSE(DestroyWindow(window));  // it is being destroyed already
    }
    if (message == WM_USER) {
        // The answer tells which thread ran the procedure: wParam 5 gives 6 on the window's own
        // thread, and 0 on another.
        return GetCurrentThreadId() == GetWindowThreadProcessId(window, nullptr) ? wParam + 1 : 0;
    }
    return DefWindowProc(window, message, wParam, lParam);
}

// Registers the classes before each test and clears up after it. Windows that come from Make are
// remembered and destroyed in TearDown, also when a failed assertion ended the test early.
class User : public testing::Test {
protected:
    void SetUp() override {
        Register("Test", background);
        // CS_OWNDC gives each window of this class one device context of its own, and without a
        // brush it has no background.
        Register("Bare", nullptr, CS_OWNDC);
    }
    void TearDown() override {
        // The order matters: destroying windows sends messages that must not reach a dead log, a
        // class can't go while it has windows, and the brush is in use as long as its class.
        Seen = nullptr;
        std::for_each(windows.begin(), windows.end(), DestroyWindow);  // some are gone already
        UnregisterClass("Test", nullptr);
        UnregisterClass("Bare", nullptr);
        DeleteObject(background);
    }
    // A failed ASSERT leaves only this function, which must return void for that; SetUp goes on.
    static void Register(const char* name, HBRUSH background, UINT style = 0) {
        const WNDCLASS windowClass = {style, Procedure, 0, 0, nullptr, nullptr, nullptr, background, nullptr, name};
        ASSERT_NE(RegisterClass(&windowClass), 0);
    }
    // A borderless window, unless another style is asked for.
    HWND Make(const char* title, RECT place, DWORD style = WS_POPUP | WS_VISIBLE, HWND parent = nullptr,
              const char* className = "Test") {
        // Turns edges into a size: {10, 10, 210, 110} becomes 200 x 100 at (10, 10). For a child
        // the place counts from the parent's client area. A null from a failed creation is
        // remembered too, and TearDown ignores what DestroyWindow answers to it.
        windows.push_back(CreateWindow(className, title, style, place.left, place.top, place.right - place.left,
                                       place.bottom - place.top, parent, nullptr, nullptr, nullptr));
        return windows.back();
    }

private:
    // On the screen this colour reads 0x0080FF, which Row calls "b".
    const HBRUSH background = CreateSolidBrush(RGB(0, 128, 255));
    std::vector<HWND> windows;
};

// RECT has no comparison of its own; as text, rectangles can be compared and a failure shows their
// numbers.
std::string Text(const std::vector<RECT>& parts) {
    std::string text;
    for (const RECT& part : parts) {
        text += "(" + std::to_string(part.left) + "," + std::to_string(part.top) + "," + std::to_string(part.right) +
                "," + std::to_string(part.bottom) + ")";
    }
    return text;
}

TEST_F(User, LifeOfAWindowInMessages) {
    Log log;
    Seen = &log;
    const HWND window = Make("a", {10, 10, 210, 110}, WS_OVERLAPPEDWINDOW | WS_VISIBLE);
    EXPECT_EQ(log, (Log{"a nccreate", "a create", "a show", "a activateapp", "a poschanged", "a size", "a move"}));
    // Creating the child logs messages as well, hence the clear before the next step.
    const HWND child = Make("b", {5, 5, 50, 50}, WS_CHILD | WS_VISIBLE, window);
    EXPECT_EQ(GetParent(child), window);
    log.clear();
    // The place stays (10, 10) and only the size changes, so no "move" may follow. SWP_NOZORDER
    // makes the null second argument meaningless; without it, null would mean the top.
    SetWindowPos(window, nullptr, 10, 10, 300, 200, SWP_NOZORDER);
    EXPECT_EQ(log, (Log{"a poschanged", "a size"}));
    log.clear();
    EXPECT_TRUE(DestroyWindow(window));
    // The window is hidden first. Then "destroy" goes from parent to child, while "ncdestroy"
    // comes from the child first, so a parent outlives its children.
    EXPECT_EQ(log,
              (Log{"a show", "a activateapp", "a poschanged", "a destroy", "b destroy", "b ncdestroy", "a ncdestroy"}));
    EXPECT_FALSE(IsWindow(window) || IsWindow(child));
    EXPECT_FALSE(DestroyWindow(window));
    EXPECT_EQ(GetLastError(), static_cast<DWORD>(ERROR_INVALID_WINDOW_HANDLE));
}

TEST_F(User, ClassesAreNamedOnceAndStayWhileUsed) {
    const WNDCLASS windowClass = {0, Procedure, 0, 0, nullptr, nullptr, nullptr, nullptr, nullptr, "Test"};
    // SetUp has registered this name already.
    EXPECT_EQ(RegisterClass(&windowClass), 0);
    EXPECT_EQ(GetLastError(), static_cast<DWORD>(ERROR_CLASS_ALREADY_EXISTS));
    const HWND window = Make("a", {0, 0, 10, 10});
    EXPECT_FALSE(UnregisterClass("Test", nullptr));
    DestroyWindow(window);
    EXPECT_TRUE(UnregisterClass("Test", nullptr));
    // The class is gone by now, so no window can be made of it.
    EXPECT_EQ(Make("a", {0, 0, 10, 10}), nullptr);
    char name[16];
    // The length doesn't count the terminating zero.
    EXPECT_EQ(GetClassNameA(GetDesktopWindow(), name, sizeof name), 6);
    EXPECT_STREQ(name, "#32769");
}

TEST_F(User, ClientAreaIsWhatWasAskedFor) {
    for (const DWORD style : std::vector<DWORD>{WS_OVERLAPPEDWINDOW, WS_POPUP, WS_POPUP | WS_BORDER, WS_CAPTION}) {
        for (const DWORD exStyle : {0, 0x200}) {
            // The client area wanted: 640 x 480 at (100, 50). AdjustWindowRectEx moves the edges
            // outwards by the frame, and the window made from the result must have exactly this
            // area inside.
            RECT frame = {100, 50, 740, 530};
            AdjustWindowRectEx(&frame, style, FALSE, exStyle);
            const HWND window =
                CreateWindowEx(exStyle, "Test", "a", style, frame.left, frame.top, frame.right - frame.left,
                               frame.bottom - frame.top, nullptr, nullptr, nullptr, nullptr);
            RECT client;
            POINT origin = {};
            ASSERT_TRUE(GetClientRect(window, &client) && ClientToScreen(window, &origin));
            EXPECT_EQ(Text({client}), "(0,0,640,480)") << style;
            EXPECT_TRUE(origin.x == 100 && origin.y == 50) << style;
            // Extreme values must neither fail nor overflow: INT_MAX as both left edge and width
            // has no right edge that fits an int. The height of -5 ends as an empty client area.
            EXPECT_TRUE(SetWindowPos(window, nullptr, INT_MAX, INT_MIN, INT_MAX, -5, 0));
            GetClientRect(window, &client);
            EXPECT_EQ(client.bottom, 0);
            DestroyWindow(window);
        }
    }
}

// Hooks see sent messages before the procedure does, the newest first, on the window's thread only.
std::vector<int> HookCalls;
// Each Number makes a function of its own, so the log tells which hook ran. Other messages than
// WM_USER are left out, as the system may send some at any time.
template <int Number> LRESULT CALLBACK Hook(int code, WPARAM wParam, LPARAM lParam) {
    if (reinterpret_cast<const CWPSTRUCT*>(lParam)->message == WM_USER) {
        HookCalls.push_back(Number);
    }
    // The number is noted before the next hook is called, which is why the newest stands first in
    // HookCalls. The null handle is fine, since the function ignores that argument.
    return CallNextHookEx(nullptr, code, wParam, lParam);
}

TEST_F(User, HooksSeeSentMessagesOnly) {
    const HWND window = Make("a", {0, 0, 10, 10});
    // Counted relative to what is open already.
    const int before = Sim::Open().hooks;
    const HHOOK first = SetWindowsHookExA(WH_CALLWNDPROC, Hook<1>, nullptr, GetCurrentThreadId());
    const HHOOK second = SetWindowsHookExA(WH_CALLWNDPROC, Hook<2>, nullptr, GetCurrentThreadId());
    EXPECT_EQ(Sim::Open().hooks, before + 2);
    EXPECT_EQ(SendMessage(window, WM_USER, 5, 0), 6);
    EXPECT_EQ(HookCalls, (std::vector{2, 1}));
    MSG message;
    // A posted message reaches the procedure through DispatchMessage and isn't a sent one: the
    // answer is 6 again, but HookCalls keeps its two entries.
    PostMessage(window, WM_USER, 5, 0);
    ASSERT_TRUE(PeekMessage(&message, window, WM_USER, WM_USER, PM_REMOVE));
    EXPECT_EQ(DispatchMessage(&message), 6);
    EXPECT_EQ(HookCalls.size(), 2u);
    EXPECT_TRUE(UnhookWindowsHookEx(second));
    // With the second hook removed, only the first one adds its number.
    Sim::Deliver(window, WM_USER);
    EXPECT_EQ(HookCalls, (std::vector{2, 1, 1}));
    EXPECT_TRUE(UnhookWindowsHookEx(first));
    EXPECT_FALSE(UnhookWindowsHookEx(first));
}

LRESULT CALLBACK ReplaceMessage(int code, WPARAM wParam, LPARAM lParam) {
    auto& message = *reinterpret_cast<MSG*>(lParam);
    // Changes the message in place, so that the caller of GetMessage receives the new one. Others
    // pass unchanged.
    message.message = message.message == WM_SYSKEYDOWN ? WM_USER : message.message;
    return CallNextHookEx(nullptr, code, wParam, lParam);
}

TEST_F(User, RetrievalHookChangesMessages) {
    const HWND window = Make("a", {0, 0, 10, 10});
    const HHOOK hook = SetWindowsHookExA(WH_GETMESSAGE, ReplaceMessage, nullptr, GetCurrentThreadId());
    PostMessage(window, WM_SYSKEYDOWN, 9, 0);
    MSG message;
    // The filter is applied to the message as it was posted, before the hook runs. That is how a
    // call that asks for WM_SYSKEYDOWN alone can return WM_USER.
    ASSERT_TRUE(GetMessage(&message, window, WM_SYSKEYDOWN, WM_SYSKEYDOWN));
    EXPECT_EQ(message.message, static_cast<UINT>(WM_USER));
    UnhookWindowsHookEx(hook);
}

TEST_F(User, QuitComesAfterThePostedMessages) {
    // Invisible, so that no WM_PAINT gets between the messages.
    const HWND window = Make("a", {0, 0, 10, 10}, WS_POPUP);
    // Requested before the post below, yet it must arrive after it: quitting is a note on the
    // thread that is looked at once no posted message is left.
    PostQuitMessage(7);
    PostMessage(window, WM_USER, 1, 0);
    MSG message;
    // Compared with TRUE, because GetMessage can also return -1 for an error.
    ASSERT_EQ(GetMessage(&message, nullptr, 0, 0), TRUE);
    EXPECT_EQ(message.message, static_cast<UINT>(WM_USER));
    ASSERT_EQ(GetMessage(&message, nullptr, 0, 0), FALSE);
    EXPECT_EQ(message.wParam, 7u);
    // The quit message comes once.
    EXPECT_FALSE(PeekMessage(&message, nullptr, 0, 0, PM_REMOVE));
}

// The steps keep the threads in order: at 1 the window exists but its thread handles no messages,
// at 2 it begins to. Until then whoever sends to the window must wait.
TEST_F(User, AnotherThreadsWindowAnswersWhenItPumps) {
    HWND window = nullptr;
    std::atomic<int> step = 0;
    std::thread owner([&] {
        window = Make("a", {0, 0, 10, 10});
        // Set after Make has stored the window, so the main thread's own Make never changes the
        // list at the same time.
        step = 1;
        while (step != 2) {
            std::this_thread::yield();
        }
        MSG message;
        while (GetMessage(&message, nullptr, 0, 0)) {
            DispatchMessage(&message);
        }
    });
    while (step != 1) {
        std::this_thread::yield();
    }
    // Only the thread that made a window may destroy it.
    EXPECT_FALSE(DestroyWindow(window));
    EXPECT_NE(Make("b", {0, 0, 10, 10}), nullptr);  // becomes active without waiting for the other
    std::atomic<bool> answered = false;
    std::thread sender([&] {
        char title[8];
        // Within one process this sends WM_GETTEXT to the window's thread and so blocks until that
        // thread pumps.
        EXPECT_EQ(GetWindowTextA(window, title, sizeof title), 1);
        answered = true;
        EXPECT_EQ(SendMessage(window, WM_USER, 41, 0), 42);
        // Ends the owner's loop, as GetMessage returns 0 for it. PostQuitMessage would reach only
        // the thread that calls it.
        PostMessage(window, WM_QUIT, 0, 0);
    });
    // Time for the sender to get stuck. Should it start late, answered is still false, so the
    // check doesn't fail by timing.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_FALSE(answered);
    step = 2;
    // The sender goes first, because its last message is what lets the owner end.
    sender.join();
    owner.join();
    EXPECT_FALSE(IsWindow(window));  // it went with its thread
    EXPECT_EQ(SendMessage(window, WM_USER, 41, 0), 0);
}

// A window asks to be painted until somebody did, and each message before that comes first.
TEST_F(User, PaintMessagesComeUntilTheWindowIsPainted) {
    const HWND window = Make("a", {0, 0, 10, 10}, WS_POPUP);
    MSG message;
    // Nothing to paint while the window is hidden.
    EXPECT_FALSE(PeekMessage(&message, window, 0, 0, PM_REMOVE));
    ShowWindow(window, SW_SHOW);
    // The first round paints with BeginPaint and EndPaint, the second through the default
    // procedure.
    for (bool again : {false, true}) {
        for (int i = 0; i < 3; ++i) {
            // PM_REMOVE doesn't take WM_PAINT away: it is made anew as long as part of the window
            // is invalid.
            ASSERT_TRUE(PeekMessage(&message, window, 0, 0, PM_REMOVE)) << again << i;
            EXPECT_EQ(message.message, static_cast<UINT>(WM_PAINT));
        }
        // Posted while painting is still due, and delivered ahead of it.
        PostMessage(window, WM_USER, 0, 0);
        ASSERT_TRUE(PeekMessage(&message, window, 0, 0, PM_REMOVE));
        EXPECT_EQ(message.message, static_cast<UINT>(WM_USER));
        if (again) {
            UpdateWindow(window);  // the default procedure only notes that it is painted
        } else {
            PAINTSTRUCT paint;
            const HDC dc = BeginPaint(window, &paint);
            EXPECT_TRUE(dc && paint.hdc == dc && paint.rcPaint.right == 10);
            EXPECT_TRUE(EndPaint(window, &paint));
        }
        EXPECT_FALSE(PeekMessage(&message, window, 0, 0, PM_REMOVE));
        // Makes the window ask again, for the second round.
        EXPECT_TRUE(InvalidateRect(window, nullptr, FALSE));
    }
}

// Three seconds pass between two paint messages. A program that found nothing to do meanwhile keeps its window.
TEST_F(User, ProgramsThatOnlyPaintAreClosed) {
    // A poll for keys alone doesn't count as having looked for messages, so the window is asked to
    // close. The polls without a filter and from 0 to WM_USER do count, and painting goes on.
    const struct {
        UINT first, last;  // that the program polls for in vain
        UINT next;         // message after the second WM_PAINT
    } cases[] = {{WM_KEYDOWN, WM_KEYDOWN, WM_CLOSE}, {0, 0, WM_PAINT}, {0, WM_USER, WM_PAINT}};
    const HWND window = Make("a", {0, 0, 10, 10});
    MSG message;
    for (const auto& row : cases) {
        // The first row finds the new window unpainted; later rows find it still invalid from the
        // row before.
        GetMessage(&message, nullptr, 0, 0);
        EXPECT_EQ(message.message, static_cast<UINT>(WM_PAINT));
        // Without this the poll with no filter would find WM_PAINT instead of nothing.
        ValidateRect(window, nullptr);
        EXPECT_FALSE(PeekMessage(&message, nullptr, row.first, row.last, PM_NOREMOVE));
        ClockAhead += std::chrono::seconds(3);
        InvalidateRect(window, nullptr, FALSE);
        for (const UINT expected : {UINT{WM_PAINT}, row.next}) {
            // Messages are fetched but not dispatched. So WM_CLOSE doesn't reach the default
            // procedure, which would destroy the window that the next rows need.
            GetMessage(&message, nullptr, 0, 0);
            EXPECT_EQ(message.message, expected) << row.first << " to " << row.last;
        }
    }
}

TEST(Desktop, HasTheSystemsWindowClasses) {
    for (const char* name : {"STATIC", "Button", "edit"}) {
        const HWND window = CreateWindow(name, "", WS_POPUP, 0, 0, 9, 9, nullptr, nullptr, nullptr, nullptr);
        // Fails also when the window could not be made, so one check covers both. The mixed case
        // of the names shows that it doesn't matter.
        EXPECT_TRUE(DestroyWindow(window)) << name;
        EXPECT_FALSE(UnregisterClass(name, nullptr));
    }
}

// No one presses a button: the default one answers. It is the first unless the type says
// otherwise, so MB_YESNO gives IDYES, and IDNO with MB_DEFBUTTON2.
TEST(Desktop, MessageBoxesAreAnsweredByTheirButtons) {
    const struct {
        UINT type;
        int answer;
    } cases[] = {
        {MB_OK, IDOK},
        {MB_OKCANCEL, IDOK},
        {MB_YESNO | MB_ICONQUESTION, IDYES},
        {MB_YESNO | MB_ICONQUESTION | MB_DEFBUTTON2, IDNO},
        {MB_YESNOCANCEL | MB_DEFBUTTON3, IDCANCEL},
        {MB_ABORTRETRYIGNORE, IDABORT},
        {MB_RETRYCANCEL, IDRETRY},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(MessageBox(nullptr, "?", "Test", row.type), row.answer) << row.type;
    }
}

// Paints a window's whole client area.
void Paint(HWND window, COLORREF color) {
    const HDC dc = GetDC(window);
    const HBRUSH brush = CreateSolidBrush(color);
    // Larger than the windows here on all sides; the device context's clipping cuts it down to
    // what the window shows.
    const RECT all = {-1000, -1000, 5000, 5000};
    EXPECT_TRUE(FillRect(dc, &all, brush));
    EXPECT_TRUE(DeleteObject(brush) && ReleaseDC(window, dc));
}

// The screen's colours along a row, each named once: "r" red, "g" green, "b" the class background, "." nothing.
std::string Row(int y, std::vector<int> columns) {
    std::string colors;
    for (int x : columns) {
        const uint32_t pixel = Sim::ScreenPixel(x, y);
        // Any other colour than the three becomes '?', so that a wrong one shows up in the
        // comparison.
        colors += pixel == 0xFF0000 ? 'r' : pixel == 0x00FF00 ? 'g' : pixel == 0x0080FF ? 'b' : pixel ? '?' : '.';
    }
    return colors;
}

TEST_F(User, WindowsPaintOnlyWhatShowsOfThem) {
    // On the screen this window covers columns 10 to 59, the one above it 40 to 79, and the child
    // 10 to 19.
    const HWND below = Make("a", {10, 0, 60, 100}, WS_POPUP | WS_VISIBLE | WS_CLIPCHILDREN);
    const HWND above = Make("b", {40, 0, 80, 100});
    const HWND child = Make("c", {0, 0, 10, 1000}, WS_CHILD | WS_VISIBLE, below);
    // Pairs on both sides of each edge: 9 is outside and 10 inside, 19 is the child's last and 20
    // free of it, and so on.
    const std::vector<int> columns = {9, 10, 19, 20, 39, 40, 59, 60, 79, 80};
    EXPECT_EQ(Row(50, columns), ".bbbbbbbb.");
    Paint(below, RGB(255, 0, 0));
    // Only 20 to 39 turn red. WS_CLIPCHILDREN spares the child's columns, and the other window
    // lies over the rest.
    EXPECT_EQ(Row(50, columns), ".bbrrbbbb.");
    Paint(child, RGB(0, 255, 0));
    EXPECT_EQ(Row(50, columns), ".ggrrbbbb.");
    // Just under the windows. The child is 1000 high, but its parent cuts it off at 100.
    EXPECT_EQ(Row(100, columns), "..........");
    // What a window leaves shows the others' backgrounds again.
    SetWindowPos(above, nullptr, 50, 0, 0, 0, SWP_NOSIZE | SWP_NOZORDER);
    EXPECT_EQ(Row(50, {39, 40, 49, 50, 89, 90}), "rbbbb.");
    SetWindowPos(above, HWND_BOTTOM, 0, 0, 0, 0, SWP_NOSIZE | SWP_NOMOVE);
    Paint(above, RGB(0, 255, 0));
    // The moved window covers 50 to 89 but is now the lower one, so green starts at 60, where the
    // other ends.
    EXPECT_EQ(Row(50, {39, 59, 60, 89, 90}), "rbgg.");
    DestroyWindow(above);
    ShowWindow(below, SW_HIDE);
    // A child of a hidden parent doesn't show either, so this leaves no trace.
    Paint(child, RGB(255, 0, 0));
    EXPECT_EQ(Row(50, columns), "..........");
}

TEST_F(User, ModeChangeTellsTheTopWindows) {
    const HWND window = Make("a", {0, 0, 100, 100});
    // A child, which must not be told: the log below has no entry for "b".
    Make("b", {0, 0, 10, 10}, WS_CHILD | WS_VISIBLE, window);
    Log log;
    Seen = &log;
    Sim::ChangeScreenMode(800, 600, Sim::ScreenFormat::Rgb565);
    EXPECT_EQ(log, Log{"a displaychange"});
    Paint(window, RGB(255, 132, 8));
    // What 5, 6 and 5 bits keep of the colour, widened by repeating the upper bits: red 255 stays
    // 0xFF; green 132 becomes 33, then 33 * 4 + 2 = 134 or 0x86; blue 8 becomes 1, then 8.
    EXPECT_EQ(Sim::ScreenPixel(50, 50), 0xFF8608u & 0xFFFFFF);
    const HDC screen = GetDC(nullptr);
    EXPECT_EQ(WindowFromDC(screen), GetDesktopWindow());
    EXPECT_EQ(GetDeviceCaps(screen, HORZRES), 800);
    EXPECT_EQ(GetDeviceCaps(screen, VERTRES), 600);
    ReleaseDC(nullptr, screen);
    // The handle is dead after its release, so the answer is 0 and no longer 800.
    EXPECT_EQ(GetDeviceCaps(screen, HORZRES), 0);
}

TEST_F(User, CompatibleBitmapTellsTheScreensFormat) {
    using enum Sim::ScreenFormat;
    const struct {
        Sim::ScreenFormat format;
        WORD bits;
        DWORD compression, red, green, blue;
    } cases[] = {{Index8, 8, BI_RGB, 0, 0, 0},
                 {Rgb555, 16, BI_BITFIELDS, 0x7C00, 0x3E0, 0x1F},
                 {Rgb565, 16, BI_BITFIELDS, 0xF800, 0x7E0, 0x1F},
                 {Rgb888, 24, BI_RGB, 0, 0, 0},
                 {Xrgb8888, 32, BI_BITFIELDS, 0xFF0000, 0xFF00, 0xFF}};
    const HDC dc = GetDC(nullptr);
    for (const auto& expected : cases) {
        Sim::SetScreen(640, 480, expected.format);
        const HBITMAP bitmap = CreateCompatibleBitmap(dc, 1, 1);
        // GetDIBits writes masks or a colour table right behind the header, so there is room for
        // 256 entries. All start at zero, which shows whether a call wrote them.
        struct {
            BITMAPINFOHEADER header;
            DWORD masks[256];
        } info = {{sizeof info.header}, {}};
        // With a bit count of 0 the first call fills in the header only. The second finds the
        // count set by the first and adds the masks.
        for (int call = 0; call < 2; ++call) {
            EXPECT_TRUE(GetDIBits(dc, bitmap, 0, 1, nullptr, reinterpret_cast<BITMAPINFO*>(&info), DIB_RGB_COLORS));
            EXPECT_EQ(info.header.biBitCount, expected.bits);
            EXPECT_EQ(info.header.biCompression, expected.compression);
            EXPECT_EQ(info.masks[0], call ? expected.red : 0);
            EXPECT_EQ(info.masks[1], call ? expected.green : 0);
            EXPECT_EQ(info.masks[2], call ? expected.blue : 0);
        }
        EXPECT_TRUE(DeleteObject(bitmap));
    }
    ReleaseDC(nullptr, dc);
}

// A section of 5 x 3 pixels whose upper left pixel is painted white: where it lies, and what GetObject tells.
TEST_F(User, DibSectionsOfEveryDepthAndDirection) {
    for (const WORD bits : {1, 8, 16, 24, 32}) {
        for (const LONG height : {3, -3}) {
            BITMAPINFO info = {{sizeof info.bmiHeader, 5, height, 1, bits}, {}};
            void* pixels;
            const HBITMAP bitmap = CreateDIBSection(nullptr, &info, DIB_RGB_COLORS, &pixels, nullptr, 0);
            ASSERT_NE(bitmap, nullptr);
            const HDC dc = CreateCompatibleDC(nullptr);
            EXPECT_EQ(GetObjectType(dc), static_cast<DWORD>(OBJ_MEMDC));
            EXPECT_EQ(GetCurrentObject(dc, OBJ_BITMAP), nullptr);
            const HGDIOBJ former = SelectObject(dc, bitmap);
            EXPECT_EQ(GetCurrentObject(dc, OBJ_BITMAP), bitmap);
            // Refused while the bitmap is selected; it must survive for the checks that follow.
            EXPECT_FALSE(DeleteObject(bitmap));  // selected

            const HBRUSH white = CreateSolidBrush(RGB(255, 255, 255));
            // Reaches over the corner, so clipping must leave the one pixel at (0, 0).
            const RECT corner = {-1, -1, 1, 1};
            FillRect(dc, &corner, white);
            // Rows are padded to multiples of 4 bytes: 5 pixels of 24 bits are 120 bits, and (120
            // + 31) / 32 * 4 is 16 bytes.
            const int pitch = (5 * bits + 31) / 32 * 4;
            std::vector<uint8_t> expected(pitch * 3);
            // With 1 bit the leftmost pixel is the highest bit of its byte. With 16 bits the
            // default is five bits for each colour, so white leaves the top bit clear.
            const uint32_t pixel = bits == 1 ? 0x80 : bits == 16 ? 0x7FFF : bits == 8 ? 0xFF : 0xFFFFFF;
            // A negative height stores the top row first, a positive one last: at 24 bits it then
            // begins at byte 32. A depth of 1 bit still needs one byte, hence the max.
            memcpy(&expected[height < 0 ? 0 : 2 * pitch], &pixel, std::max(bits / 8, 1));
            // Compares the padding and the untouched pixels too, which must have stayed zero.
            EXPECT_EQ(memcmp(pixels, expected.data(), expected.size()), 0) << bits << " bits, height " << height;

            DIBSECTION section;
            // The sizes of DIBSECTION here and BITMAP below where pointers have 4 bytes. The size
            // of the buffer decides which one is told.
            EXPECT_EQ(GetObjectA(bitmap, sizeof section, &section), 84);
            EXPECT_EQ(section.dsBm.bmWidthBytes, pitch);
            // BITMAP's height has lost its sign; the header's keeps it and with it the direction.
            EXPECT_EQ(section.dsBm.bmHeight, 3);
            EXPECT_EQ(section.dsBm.bmBits, pixels);
            EXPECT_EQ(section.dsBmih.biHeight, height);
            EXPECT_EQ(GetObjectA(bitmap, sizeof(BITMAP), &section), 24);

            // The bitmap must leave the context before it can be deleted.
            EXPECT_EQ(SelectObject(dc, former), bitmap);
            EXPECT_TRUE(DeleteObject(bitmap) && DeleteObject(white) && DeleteDC(dc));
        }
    }
    // One row alone would be more bytes than 32 bits can count.
    const BITMAPINFO huge = {{sizeof huge.bmiHeader, 0x7FFFFFFF, 0x7FFFFFFF, 1, 32}, {}};
    EXPECT_EQ(CreateDIBSection(nullptr, &huge, DIB_RGB_COLORS, nullptr, nullptr, 0), nullptr);
}

TEST_F(User, DeviceContextsAreFreshOrOwn) {
    const HWND plain = Make("a", {0, 0, 10, 10}), own = Make("b", {0, 0, 10, 10}, WS_POPUP, nullptr, "Bare");
    const Sim::OpenObjects before = Sim::Open();
    const HDC first = GetDC(plain), second = GetDC(plain);
    EXPECT_NE(first, second);
    // The class with CS_OWNDC gives the same context each time, and the count below grows only by
    // the two of the plain window.
    EXPECT_EQ(GetDC(own), GetDC(own));
    EXPECT_EQ(Sim::Open().deviceContexts, before.deviceContexts + 2);
    Sim::RunThread([&] { EXPECT_FALSE(ReleaseDC(plain, second)) << "it belongs to another thread"; });
    EXPECT_TRUE(ReleaseDC(plain, second));
    EXPECT_FALSE(ReleaseDC(plain, second));
    EXPECT_EQ(WindowFromDC(first), plain);
    // The first context was never released; it ends with its window, and the count is back where
    // it began.
    DestroyWindow(plain);
    EXPECT_TRUE(!WindowFromDC(first) && !GetObjectType(first));
    EXPECT_EQ(Sim::Open().deviceContexts, before.deviceContexts);

    const HDC screen = CreateDCA("DISPLAY", nullptr, nullptr, nullptr);
    EXPECT_TRUE(GetObjectType(screen) == OBJ_DC && !WindowFromDC(screen));
    // A context from CreateDC is ended by DeleteDC, not by ReleaseDC.
    EXPECT_TRUE(!ReleaseDC(nullptr, screen) && DeleteDC(screen));

    const HDC dc = GetDC(own);
    DestroyWindow(own);
    // Normally a dead window's handle isn't given out again at once. With reuse switched on, the
    // next window gets both the old handle and the old context's handle.
    EXPECT_NE(Make("c", {0, 0, 10, 10}, WS_POPUP, nullptr, "Bare"), own);
    Sim::SetHandleReuse(true);
    const HWND next = Make("d", {0, 0, 10, 10}, WS_POPUP, nullptr, "Bare");
    EXPECT_EQ(next, own);
    EXPECT_EQ(GetDC(next), dc);
}

TEST_F(User, CallsFailWhenAsked) {
    // Fails one call: the last Make of this test succeeds again.
    Sim::Fail("CreateWindowExA");
    EXPECT_EQ(Make("a", {0, 0, 10, 10}), nullptr);
    Sim::Fail("SetWindowsHookExA", 0, 1, ERROR_ACCESS_DENIED);
    EXPECT_EQ(SetWindowsHookExA(WH_CALLWNDPROC, Hook<1>, nullptr, 0), nullptr);
    EXPECT_EQ(GetLastError(), static_cast<DWORD>(ERROR_ACCESS_DENIED));
    EXPECT_NE(Make("a", {0, 0, 10, 10}), nullptr);
}

}  // namespace
