#pragma once

#include <ddraw.h>

#include <atomic>
#include <vector>

namespace DirectDraw {

// Keeps blits to a surface inside what shows of a window.
class Clipper final : public IDirectDrawClipper {
public:
    Clipper();
    ULONG WINAPI AddRef() override;
    ULONG WINAPI Release() override;
    HRESULT WINAPI GetClipList(LPRECT rectangle, LPRGNDATA list, LPDWORD size) override;
    HRESULT WINAPI GetHWnd(HWND* window) override;
    HRESULT WINAPI IsClipListChanged(BOOL* changed) override;
    HRESULT WINAPI SetHWnd(DWORD flags, HWND window) override;

    bool HasWindow() const { return window; }
    // What of a part of the screen a blit may write.
    std::vector<RECT> VisibleParts(const RECT& part) const;

private:
    ~Clipper();

    std::atomic<ULONG> references = 1;
    HWND window = nullptr;
    int listedGeneration = -1;  // of the clip list that GetClipList gave last
};

}  // namespace DirectDraw
