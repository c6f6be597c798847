// Writes the screen as a PNG file.
#define STB_IMAGE_WRITE_IMPLEMENTATION
#define STB_IMAGE_WRITE_STATIC
#include <stb/stb_image_write.h>

#include <algorithm>

#include "os/user.h"

// `right` and `bottom` lie just outside the part. An empty or inverted part stands for the whole
// screen.
bool Sim::SaveScreen(const std::string& path, RECT part) {
    const Os::Canvas screen = Os::ScreenCanvas();
    if (part.right <= part.left || part.bottom <= part.top) {
        part = {0, 0, screen.width, screen.height};
    }
    const int width = part.right - part.left, height = part.bottom - part.top;
    std::vector<uint8_t> pixels;
    pixels.reserve(static_cast<size_t>(width) * height * 3);
    for (int y = part.top; y < part.bottom; ++y) {
        for (int x = part.left; x < part.right; ++x) {
            // What lies off the screen becomes black, so the picture keeps the size asked for.
            const bool inside = x >= 0 && y >= 0 && x < screen.width && y < screen.height;
            const COLORREF color = inside ? Os::ColorOf(screen, Os::ReadPixel(screen, x, y)) : 0;
            // A COLORREF has red in its lowest byte, which gives the order red, green, blue that
            // PNG wants.
            pixels.insert(pixels.end(), {static_cast<uint8_t>(color), static_cast<uint8_t>(color >> 8),
                                         static_cast<uint8_t>(color >> 16)});
        }
    }
    return stbi_write_png(path.c_str(), width, height, 3, pixels.data(), width * 3) != 0;
}

// Where the windows lie; empty when there are none.
static RECT WindowArea() {
    const Os::UserGuard guard(Os::UserLock);
    const RECT screen = Os::Desktop().frame;
    // Starts inside out, so that the first window shown replaces every edge. Without one it stays
    // so, and SaveScreen then takes the whole screen.
    RECT area = {screen.right, screen.bottom, 0, 0};
    for (const Os::Window* window : Os::Desktop().children) {
        if (Os::Shows(*window)) {
            const RECT& frame = window->frame;
            area = {std::min(area.left, frame.left), std::min(area.top, frame.top), std::max(area.right, frame.right),
                    std::max(area.bottom, frame.bottom)};
        }
    }
    // Windows may reach beyond the desktop; the picture doesn't.
    return {std::max(area.left, screen.left), std::max(area.top, screen.top), std::min(area.right, screen.right),
            std::min(area.bottom, screen.bottom)};
}

// The call at the end writes only when no earlier call has tried to; other calls overwrite the
// file each time.
void Os::SavePicture(bool atEnd) {
    static bool saved;
    const char* path = getenv("SIM_PICTURE");
    if (!path || (atEnd && saved)) {
        return;
    }
    // Set before writing, so a failed attempt isn't repeated at the end.
    saved = true;
    if (!Sim::SaveScreen(path, WindowArea())) {
        fprintf(stderr, "can't write %s\n", path);
    }
}
