#include "support/chips.h"

#include <algorithm>
#include <cstdlib>

void UseChip(const Chip& chip) {
    Sim::SetChip(chip.index, chip.queueFlags);
    if (chip.packets) {
        Sim::SetDriverValue("GL_Command_Mode", 1);
    }
}

int Picture::Count(uint32_t color) const {
    return int(std::count(pixels.begin(), pixels.end(), color));
}

Picture DrawnPicture() {
    glFinish();
    const Sim::SurfaceInfo surface = Sim::FindSurface(Sim::SurfaceInfo::BackBuffer);
    Picture picture = {surface.width, surface.height, {}};
    for (int y = 0; y < surface.height; ++y) {
        for (int x = 0; x < surface.width; ++x) {
            picture.pixels.push_back(Sim::SurfacePixel(surface, x, y) & 0xFFFFFF);
        }
    }
    return picture;
}

int Distance(uint32_t a, uint32_t b) {
    int distance = 0;
    for (int shift : {0, 8, 16}) {
        distance = std::max(distance, std::abs(int(a >> shift & 0xFF) - int(b >> shift & 0xFF)));
    }
    return distance;
}
