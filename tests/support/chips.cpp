/*
 * Puts a simulated chip and driver settings in place for drawing tests, and turns what was drawn
 * into pictures that can be compared. MachineInUse makes its settings before the driver loads and
 * takes them back at its end. Pictures come from the back buffer's surface or through
 * glReadPixels, both with the top row first and without the top byte, so they compare directly.
 */
#include "support/chips.h"

#include <algorithm>
#include <cstdlib>

#include <GL/glext.h>

void UseChip(const Chip& chip) {
    Sim::SetChip(chip.index, chip.queueFlags);
    if (chip.packets) {
        Sim::SetDriverValue("GL_Command_Mode", 1);
    }
}

MachineInUse::MachineInUse(const Machine& machine) : processorDraws(machine.processorDraws) {
    UseChip(machine.chip);
    if (machine.driverTransforms) {
        Sim::SetDriverValue("GL_Disable_TnL", 1);
    }
    PrepareWindow();
}

void MachineInUse::PrepareWindow() const {
    if (processorDraws) {
        Sim::Fail("IDirectDraw7::CreateSurface", 2, -1, long(0x80004001));  // the back buffer lies in system memory
    }
}

// Removing the driver's key drops the values set for packets and for transforming, so the next
// machine starts without them.
MachineInUse::~MachineInUse() {
    Sim::StopFailing("IDirectDraw7::CreateSurface");
    Sim::RemoveRegistryKey(Sim::DriverKey);
    Sim::UnloadDriver();
}

int Picture::Count(uint32_t color) const {
    return int(std::count(pixels.begin(), pixels.end(), color));
}

Picture DrawnPicture() {
    // The surface is read behind GL's back, so all drawing must have ended.
    glFinish();
    const Sim::SurfaceInfo surface = Sim::FindSurface(Sim::SurfaceInfo::BackBuffer);
    Picture picture = {surface.width, surface.height, std::vector<uint32_t>(size_t(surface.width * surface.height))};
    uint32_t* pixel = picture.pixels.data();
    for (int y = 0; y < surface.height; ++y) {
        for (int x = 0; x < surface.width; ++x) {
            *pixel++ = Sim::SurfacePixel(surface, x, y) & 0xFFFFFF;
        }
    }
    return picture;
}

Picture ReadPicture(int width, int height) {
    Picture picture = {width, height, std::vector<uint32_t>(size_t(width * height))};
    for (int row = 0; row < height; ++row) {
        uint32_t* pixels = &picture.pixels[size_t(row * width)];
        // GL counts rows from the bottom: with a height of 240, row 0 of the picture is GL's row
        // 239.
        glReadPixels(0, height - 1 - row, width, 1, GL_BGRA_EXT, GL_UNSIGNED_BYTE, pixels);
        std::for_each(pixels, pixels + width, [](uint32_t& pixel) { pixel &= 0xFFFFFF; });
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

static bool HasNear(const Picture& picture, int x, int y, uint32_t color) {
    // Place 4 is the pixel itself, as 4 % 3 - 1 and 4 / 3 - 1 are both 0.
    constexpr int places[] = {4, 0, 1, 2, 3, 5, 6, 7, 8};  // nearly always the same pixel has it
    return std::any_of(std::begin(places), std::end(places), [&](int place) {
        return Distance(color, picture.At(x + place % 3 - 1, y + place / 3 - 1)) <= 16;
    });
}

static int Missing(const Picture& of, const Picture& in, int left, int low, int size) {
    int count = 0;
    // Leaves out the outermost pixels, so that neighbours stay within the square: a size of 10
    // checks 8 x 8.
    for (int y = low + 1; y < low + size - 1; ++y) {
        for (int x = left + 1; x < left + size - 1; ++x) {
            count += !HasNear(in, x, y, of.At(x, y));
        }
    }
    return count;
}

int Difference(const Picture& a, const Picture& b, int x, int y, int size) {
    // Both ways, because a thin line in one picture alone goes unnoticed from the other, whose
    // pixels find their background beside it.
    return Missing(a, b, x, y, size) + Missing(b, a, x, y, size);
}
