// Programs often draw on another thread than the one that has the window.
#pragma once

#include <windows.h>

#include <functional>
#include <semaphore>

// A thread that does one thing after the other, each while the calling thread waits.
class SecondThread {
public:
    SecondThread() : thread(CreateThread(nullptr, 0, Run, this, 0, nullptr)) {}
    ~SecondThread() {
        Do(nullptr);
        WaitForSingleObject(thread, INFINITE);
        CloseHandle(thread);
    }
    SecondThread(const SecondThread&) = delete;

    void Do(std::function<void()> body) {
        next = std::move(body);
        given.release();
        done.acquire();
    }

private:
    static DWORD WINAPI Run(void* self) {
        auto& thread = *static_cast<SecondThread*>(self);
        for (bool goesOn = true; goesOn;) {
            thread.given.acquire();
            goesOn = thread.next != nullptr;
            if (goesOn) {
                thread.next();
            }
            thread.done.release();
        }
        return 0;
    }

    std::function<void()> next;
    std::binary_semaphore given{0}, done{0};
    HANDLE thread;
};
