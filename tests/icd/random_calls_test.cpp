// The loader's calls in any order, with handles that are live, dead or never were: none may harm the driver.
#include <functional>
#include <memory>
#include <random>

#include "icd/driver_exports.h"

namespace {

class RandomCalls : public testing::TestWithParam<int> {
protected:
    int Pick(int count) { return int(random() % unsigned(count)); }
    template <class T> auto& PickFrom(T& list) { return list[Pick(int(std::size(list)))]; }

    HDC AnyDC() {
        constexpr uintptr_t firstHandle = 0x1010010;
        const bool known = !windows.empty() && Pick(20);
        return known ? PickFrom(windows)->dc : reinterpret_cast<HDC>(firstHandle + 4 * uintptr_t(Pick(9)));
    }
    ULONG AnyContext() { return !contexts.empty() && Pick(10) ? PickFrom(contexts) : ULONG(Pick(20)); }
    RECT AnyPlace() {
        const int x = Pick(900), y = Pick(700);
        return {x, y, x + Pick(1000), y + Pick(800)};
    }

    void OpenWindow() {
        if (windows.size() < 4) {
            const HWND parent = !windows.empty() && !Pick(4) ? windows[0]->window : nullptr;
            const DWORD style = parent ? WS_CHILD | WS_VISIBLE : WS_POPUP | WS_VISIBLE;
            windows.push_back(std::make_unique<TestWindow>(WindowOptions{
                .client = AnyPlace(), .className = className, .style = style, .parent = parent, .context = false}));
            SetPixelFormat(windows.back()->dc, Pick(2) ? 2 : 1 + Pick(12), nullptr);  // may be refused
        }
    }
    // With the windows inside it, which went too.
    void CloseWindow() {
        if (!windows.empty() && !Pick(4)) {
            DestroyWindow(PickFrom(windows)->window);
            std::erase_if(windows, [](const auto& window) { return !IsWindow(window->window); });
        }
    }
    void MoveWindow() {
        if (!windows.empty()) {
            const RECT to = AnyPlace();
            SetWindowPos(PickFrom(windows)->window, nullptr, to.left, to.top, to.right - to.left, to.bottom - to.top,
                         Pick(2) ? SWP_NOSIZE : 0);
        }
    }
    void SendMessageToWindow() {
        constexpr UINT messages[] = {WM_ACTIVATEAPP, WM_PALETTECHANGED, WM_DISPLAYCHANGE};
        if (!windows.empty()) {
            Sim::Deliver(PickFrom(windows)->window, PickFrom(messages), WPARAM(Pick(2)));
        }
    }
    void OpenContext() {
        if (const ULONG context = contexts.size() < 6 ? CreateContext(AnyDC()) : 0) {
            contexts.push_back(context);
        }
    }
    void CloseContext() {
        const ULONG context = AnyContext();
        if (DeleteContext(context)) {
            std::erase(contexts, context);
        }
    }
    void Draw(const uint32_t* table) {
        constexpr int rectf = 88, drawBuffer = 202, clear = 203;
        constexpr GLenum buffers[] = {GL_NONE, GL_FRONT, GL_BACK, GL_FRONT_AND_BACK};
        if (table) {
            reinterpret_cast<void(APIENTRY*)(GLenum)>(table[1 + drawBuffer])(PickFrom(buffers));
            reinterpret_cast<void(APIENTRY*)(GLbitfield)>(table[1 + clear])(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
            reinterpret_cast<void(APIENTRY*)(GLfloat, GLfloat, GLfloat, GLfloat)>(table[1 + rectf])(-1, -1, 0.5f, 1);
        }
    }

    const std::function<void()> calls[14] = {
        [this] { OpenWindow(); },
        [this] { CloseWindow(); },
        [this] { MoveWindow(); },
        [this] { SendMessageToWindow(); },
        [this] { OpenContext(); },
        [this] { CloseContext(); },
        [this] { ReleaseContext(AnyContext()); },
        [this] { ShareLists(AnyContext(), AnyContext()); },
        [this] { CopyContext(AnyContext(), AnyContext(), UINT(random()) & GL_ALL_ATTRIB_BITS); },
        [this] { SwapWindow(AnyDC()); },
        [this] { Draw(SetContext(AnyDC(), AnyContext())); },
        [this] { Draw(SetContext(AnyDC(), AnyContext())); },
        [this] { Sim::RunThread([this] { Draw(SetContext(AnyDC(), AnyContext())); }, Pick(2), false); },
        [this] {
            using enum Sim::ScreenFormat;
            Sim::ChangeScreenMode(Pick(2) ? 1600 : 800, 600, Pick(2) ? Xrgb8888 : Rgb565);
        },
    };

    std::mt19937 random{unsigned(GetParam())};
    std::vector<std::unique_ptr<TestWindow>> windows;
    std::vector<ULONG> contexts;
    const char* className = "TestWindow";
};

TEST_P(RandomCalls, AreSurvived) {
    constexpr int chips[] = {5, 7, 9, 11, 16, 17, 18};
    constexpr const char* classes[] = {"TestWindow", "VglGenericClass", "Homeworld", "Q3 Arena"};
    Sim::SetChip(PickFrom(chips), Pick(2) ? 0x40 : 0x80);
    Sim::SetHandleReuse(Pick(2));
    className = PickFrom(classes);
    for (int i = 0; i < 1000; ++i) {
        PickFrom(calls)();
    }
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomCalls, testing::Range(0, 8));

}  // namespace
