// Message queues, sent messages and hooks.
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <optional>

#include "os/user.h"

namespace Os {

using Clock = std::chrono::steady_clock;
constexpr std::chrono::seconds UsersPatience(2);

// A message that another thread sent; that thread may wait for the answer.
struct SentMessage {
    HWND window;
    UINT message;
    WPARAM wParam;
    LPARAM lParam;
    LRESULT result;
    bool done;
};

struct MessageQueue {
    DWORD threadId;
    std::deque<std::shared_ptr<SentMessage>> sent;
    std::deque<MSG> posted;
    bool quits;  // after the posted messages
    int quitCode;
    std::optional<Clock::time_point> paintsSince;  // and nothing else came
};

namespace {

constexpr DWORD ERROR_INVALID_HOOK_HANDLE = 1404, ERROR_INVALID_HOOK_FILTER = 1426, ERROR_INVALID_FILTER_PROC = 1427;

// A message, an answer or the end of a thread. Kept until the process ends, like the hooks.
std::condition_variable_any& Arrived = *new std::condition_variable_any;

struct Hook {
    uintptr_t handle;  // the newer the greater
    int type;
    HOOKPROC procedure;
    DWORD threadId;  // 0 for all threads
};
std::vector<Hook>& Hooks = *new std::vector<Hook>;  // the oldest first
uintptr_t LastHook = 0x50000;
thread_local Hook RunningHook;

// The queue of a thread goes with it, and its windows and hooks too. The main thread's stays for what runs at exit.
struct ThreadQueue {
    MessageQueue* queue = new MessageQueue{GetCurrentThreadId(), {}, {}, false, 0, {}};
    ~ThreadQueue() {
        if (getpid() == gettid()) {
            return;
        }
        RemoveWindowsOf(queue);
        UserGuard guard(UserLock);
        Counts.hooks -= std::erase_if(Hooks, [this](const Hook& hook) { return hook.threadId == queue->threadId; });
        for (const auto& sent : queue->sent) {
            sent->done = true;
        }
        Arrived.notify_all();
        delete queue;
    }
};

// Calls the newest hook of the calling thread that is older than `newer`, and so on as each calls the next.
LRESULT CallHooks(int type, uintptr_t newer, int code, WPARAM wParam, LPARAM lParam) {
    Hook hook;
    {
        UserGuard guard(UserLock);
        const DWORD threadId = GetCurrentThreadId();
        auto found = std::find_if(Hooks.rbegin(), Hooks.rend(), [&](const Hook& other) {
            return other.type == type && other.handle < newer && (!other.threadId || other.threadId == threadId);
        });
        if (found == Hooks.rend()) {
            return 0;
        }
        hook = *found;
    }
    const Hook outer = std::exchange(RunningHook, hook);
    const LRESULT result = hook.procedure(code, wParam, lParam);
    RunningHook = outer;
    return result;
}

LRESULT CallWindow(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    WNDPROC procedure = nullptr;
    {
        UserGuard guard(UserLock);
        if (const Window* record = FindWindow(window)) {
            procedure = record->windowClass->description.lpfnWndProc;
        }
    }
    return procedure ? procedure(window, message, wParam, lParam) : 0;
}

LRESULT Receive(HWND window, UINT message, WPARAM wParam, LPARAM lParam, bool sameThread) {
    CWPSTRUCT seen = {lParam, wParam, message, window};
    CallHooks(WH_CALLWNDPROC, UINTPTR_MAX, HC_ACTION, sameThread, reinterpret_cast<LPARAM>(&seen));
    return CallWindow(window, message, wParam, lParam);
}

// Runs the procedures for what other threads have sent to the calling one.
void ReceiveSent(MessageQueue* queue, UserGuard& guard) {
    while (!queue->sent.empty()) {
        const std::shared_ptr<SentMessage> sent = queue->sent.front();
        queue->sent.pop_front();
        guard.unlock();
        const LRESULT result = Receive(sent->window, sent->message, sent->wParam, sent->lParam, false);
        guard.lock();
        sent->result = result;
        sent->done = true;
        Arrived.notify_all();
    }
}

// The window's queue, or null with the last error when it has none.
MessageQueue* QueueOf(HWND window) {
    const Window* record = FindWindow(window);
    if (!record || !record->queue) {
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        return nullptr;
    }
    return record->queue;
}

bool IsInside(HWND window, HWND outer) {
    for (const Window* record = FindWindow(window); record; record = record->parent) {
        if (record->handle == outer) {
            return true;
        }
    }
    return false;
}

// A window of the thread, `outer` or in it, that has parts to paint.
Window* FindWindowToPaint(const MessageQueue* queue, Window& outer) {
    if (outer.queue == queue && outer.needsPaint && Shows(outer)) {
        return &outer;
    }
    for (Window* child : outer.children) {
        if (Window* found = FindWindowToPaint(queue, *child)) {
            return found;
        }
    }
    return nullptr;
}

bool Passes(UINT message, UINT first, UINT last) {
    return (!first && !last) || (message >= first && message <= last);
}

// Takes the next message that passes the filter: posted ones first, then the end, then what is to be painted.
bool Retrieve(MessageQueue* queue, MSG* message, HWND window, UINT first, UINT last, bool remove) {
    for (auto next = queue->posted.begin(); next != queue->posted.end(); ++next) {
        if ((!window || IsInside(next->hwnd, window)) && Passes(next->message, first, last)) {
            *message = *next;
            if (remove) {
                queue->posted.erase(next);
            }
            return true;
        }
    }
    if (queue->quits) {
        *message = {nullptr, WM_QUIT, static_cast<WPARAM>(queue->quitCode), 0, GetTickCount(), {}};
        queue->quits = !remove;
        return true;
    }
    if (!Passes(WM_PAINT, first, last)) {
        return false;
    }
    Window* outer = window ? FindWindow(window) : &Desktop();
    Window* painted = outer ? FindWindowToPaint(queue, *outer) : nullptr;
    if (!painted) {
        return false;
    }
    *message = {painted->handle, WM_PAINT, 0, 0, GetTickCount(), {}};
    return true;
}

void CallRetrievalHooks(MSG* message, UINT remove) {
    CallHooks(WH_GETMESSAGE, UINTPTR_MAX, HC_ACTION, remove, reinterpret_cast<LPARAM>(message));
}

// Nobody sits before the screen: a program whose main thread only waits for input, or only paints, is closed after a
// while.
void CloseAsUser(MessageQueue* queue) {
    if (getpid() != gettid()) {
        return;
    }
    for (const Window* window : Desktop().children) {
        if (window->queue == queue && Shows(*window)) {
            PostMessageA(window->handle, WM_CLOSE, 0, 0);
            return;
        }
    }
}

}  // namespace

MessageQueue* CurrentQueue() {
    thread_local ThreadQueue current;
    return current.queue;
}

DWORD ThreadOf(const MessageQueue* queue) {
    return queue->threadId;
}

void ForgetMessages(const Window& window) {
    std::erase_if(window.queue->posted, [&](const MSG& message) { return message.hwnd == window.handle; });
}

void Notify(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    {
        UserGuard guard(UserLock);
        MessageQueue* queue = QueueOf(window);
        if (!queue) {
            return;
        }
        if (queue != CurrentQueue()) {
            queue->sent.push_back(
                std::make_shared<SentMessage>(SentMessage{window, message, wParam, lParam, 0, false}));
            Arrived.notify_all();
            return;
        }
    }
    Receive(window, message, wParam, lParam, true);
}

}  // namespace Os

using namespace Os;

LRESULT Sim::Deliver(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    return SendMessageA(window, message, wParam, lParam);
}

LRESULT WINAPI SendMessageA(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    {
        UserGuard guard(UserLock);
        MessageQueue* queue = QueueOf(window);
        if (!queue) {
            return 0;
        }
        MessageQueue* own = CurrentQueue();
        if (queue != own) {
            auto sent = std::make_shared<SentMessage>(SentMessage{window, message, wParam, lParam, 0, false});
            queue->sent.push_back(sent);
            Arrived.notify_all();
            while (!sent->done) {
                ReceiveSent(own, guard);
                if (!sent->done) {
                    Arrived.wait(guard);
                }
            }
            return sent->result;
        }
    }
    return Receive(window, message, wParam, lParam, true);
}

BOOL WINAPI PostMessageA(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (FailsWith("PostMessageA", ERROR_NOT_ENOUGH_MEMORY)) {
        return FALSE;
    }
    UserGuard guard(UserLock);
    MessageQueue* queue = window ? QueueOf(window) : CurrentQueue();
    if (!queue) {
        return FALSE;
    }
    queue->posted.push_back({window, message, wParam, lParam, GetTickCount(), {}});
    Arrived.notify_all();
    return TRUE;
}

void WINAPI PostQuitMessage(int code) {
    UserGuard guard(UserLock);
    CurrentQueue()->quits = true;
    CurrentQueue()->quitCode = code;
}

BOOL WINAPI PeekMessageA(LPMSG message, HWND window, UINT first, UINT last, UINT remove) {
    {
        UserGuard guard(UserLock);
        MessageQueue* queue = CurrentQueue();
        ReceiveSent(queue, guard);
        if (!Retrieve(queue, message, window, first, last, remove & PM_REMOVE)) {
            if (Passes(WM_PAINT, first, last)) {
                queue->paintsSince.reset();  // there is nothing to paint
            }
            return FALSE;
        }
    }
    CallRetrievalHooks(message, remove);
    return TRUE;
}

BOOL WINAPI GetMessageA(LPMSG message, HWND window, UINT first, UINT last) {
    {
        UserGuard guard(UserLock);
        if (window && !RequireWindow(window)) {
            return -1;
        }
        MessageQueue* queue = CurrentQueue();
        ReceiveSent(queue, guard);
        while (!Retrieve(queue, message, window, first, last, true)) {
            if (Arrived.wait_for(guard, UsersPatience) == std::cv_status::timeout) {
                CloseAsUser(queue);
            }
            ReceiveSent(queue, guard);
        }
        if (message->message != WM_PAINT) {
            queue->paintsSince.reset();
        } else if (!queue->paintsSince) {
            queue->paintsSince = Clock::now();
        } else if (Clock::now() - *queue->paintsSince > UsersPatience) {
            CloseAsUser(queue);
        }
    }
    CallRetrievalHooks(message, PM_REMOVE);
    return message->message != WM_QUIT;
}

// Letters, digits and the keys that have a character of their own follow as WM_CHAR.
BOOL WINAPI TranslateMessage(const MSG* message) {
    const WPARAM key = message->wParam;
    const bool isLetter = key >= 'A' && key <= 'Z';
    if (message->message != WM_KEYDOWN ||
        !(isLetter || (key >= '0' && key <= '9') || key == ' ' || key == '\r' || key == '\b' || key == VK_ESCAPE)) {
        return FALSE;
    }
    return PostMessageA(message->hwnd, WM_CHAR, isLetter ? key + 'a' - 'A' : key, message->lParam);
}

LRESULT WINAPI DispatchMessageA(const MSG* message) {
    return message->hwnd ? CallWindow(message->hwnd, message->message, message->wParam, message->lParam) : 0;
}

HHOOK WINAPI SetWindowsHookExA(int type, HOOKPROC procedure, HINSTANCE module, DWORD threadId) {
    if (FailsWith("SetWindowsHookExA", ERROR_NOT_ENOUGH_MEMORY)) {
        return nullptr;
    }
    if (!procedure || (type != WH_CALLWNDPROC && type != WH_GETMESSAGE)) {
        SetLastError(procedure ? ERROR_INVALID_HOOK_FILTER : ERROR_INVALID_FILTER_PROC);
        return nullptr;
    }
    UserGuard guard(UserLock);
    Hooks.push_back({++LastHook, type, procedure, threadId});
    ++Counts.hooks;
    return reinterpret_cast<HHOOK>(LastHook);
}

BOOL WINAPI UnhookWindowsHookEx(HHOOK hook) {
    if (FailsWith("UnhookWindowsHookEx", ERROR_INVALID_HOOK_HANDLE)) {
        return FALSE;
    }
    UserGuard guard(UserLock);
    if (!std::erase_if(Hooks, [&](const Hook& other) { return other.handle == reinterpret_cast<uintptr_t>(hook); })) {
        SetLastError(ERROR_INVALID_HOOK_HANDLE);
        return FALSE;
    }
    --Counts.hooks;
    return TRUE;
}

// The handle says nothing: the next hook is the one behind that which runs.
LRESULT WINAPI CallNextHookEx(HHOOK hook, int code, WPARAM wParam, LPARAM lParam) {
    return RunningHook.handle ? CallHooks(RunningHook.type, RunningHook.handle, code, wParam, lParam) : 0;
}
