#include "ddraw/clipper.h"

#include <algorithm>
#include <climits>

#include "ddraw/calls.h"

namespace DirectDraw {

static constexpr char Interface[] = "IDirectDrawClipper";

Clipper::Clipper() {
    ++Os::Counts.clippers;
}

Clipper::~Clipper() {
    --Os::Counts.clippers;
}

ULONG Clipper::AddRef() {
    return ++references;
}

ULONG Clipper::Release() {
    const ULONG left = --references;
    if (!left) {
        delete this;
    }
    return left;
}

HRESULT Clipper::SetHWnd(DWORD flags, HWND newWindow) {
    ENTER(Interface, "SetHWnd");
    if (newWindow && !IsWindow(newWindow)) {
        return DDERR_INVALIDPARAMS;
    }
    window = newWindow;
    listedGeneration = -1;
    return DD_OK;
}

HRESULT Clipper::GetHWnd(HWND* result) {
    ENTER(Interface, "GetHWnd");
    *result = window;
    return DD_OK;
}

std::vector<RECT> Clipper::VisibleParts(const RECT& part) const {
    std::vector<RECT> parts = Os::VisibleClientParts(window);
    for (RECT& visible : parts) {
        visible = {std::max(visible.left, part.left), std::max(visible.top, part.top),
                   std::min(visible.right, part.right), std::min(visible.bottom, part.bottom)};
    }
    std::erase_if(parts, [](const RECT& rest) { return rest.left >= rest.right || rest.top >= rest.bottom; });
    return parts;
}

HRESULT Clipper::GetClipList(LPRECT rectangle, LPRGNDATA list, LPDWORD size) {
    ENTER(Interface, "GetClipList");
    if (!size) {
        return DDERR_INVALIDPARAMS;
    }
    if (!window) {
        return DDERR_NOCLIPLIST;
    }
    const int generation = Os::ClipGeneration();
    const RECT everything = {LONG_MIN, LONG_MIN, LONG_MAX, LONG_MAX};
    const std::vector<RECT> parts = VisibleParts(rectangle ? *rectangle : everything);
    const DWORD room = *size, dataSize = static_cast<DWORD>(parts.size() * sizeof(RECT));
    *size = sizeof list->rdh + dataSize;
    if (!list) {
        return DD_OK;
    }
    if (room < *size) {
        return DDERR_REGIONTOOSMALL;
    }
    RECT bounds = {};
    for (const RECT& part : parts) {
        bounds = &part == parts.data() ? part
                                       : RECT{std::min(bounds.left, part.left), std::min(bounds.top, part.top),
                                              std::max(bounds.right, part.right), std::max(bounds.bottom, part.bottom)};
    }
    list->rdh = {sizeof list->rdh, RDH_RECTANGLES, static_cast<DWORD>(parts.size()), dataSize, bounds};
    std::copy(parts.begin(), parts.end(), reinterpret_cast<RECT*>(list->Buffer));
    listedGeneration = generation;
    return DD_OK;
}

HRESULT Clipper::IsClipListChanged(BOOL* changed) {
    ENTER(Interface, "IsClipListChanged");
    *changed = listedGeneration != Os::ClipGeneration();
    return DD_OK;
}

}  // namespace DirectDraw
