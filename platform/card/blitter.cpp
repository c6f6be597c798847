/*
 * Carries out one 2D operation on rectangles of pixels: a fill, a plain copy, or a filter that
 * averages pixels. Blit takes the operand words apart, has Locate turn offsets and positions into
 * checked pointers, and passes these to Fill, Copy or Run, which write the pixels.
 * BlitOperandCount and BlitNeedsTexels tell a caller what to gather before that call, since Blit
 * reads its operands by index and is not told how many there are. When a check fails, the
 * operation ends before it has written a pixel.
 */
#include "card/blitter.h"

#include <algorithm>
#include <cstring>

#include "card/fragments.h"
#include "card/machine.h"

namespace Card {

namespace {

// A rectangle of a surface: its first pixel, and the distance from row to row.
struct Pixels {
    uint8_t* first;
    uint32_t pitch;
};

struct Size {
    uint32_t width, height;
};

// Bits 16 and 17 of a control word tell the pixel size.
uint32_t BytesPerPixel(uint32_t control) {
    // Codes 0, 1 and 2 give 1, 2 and 4 bytes, and 3 counts as 2.
    return 1u << std::min<uint32_t>(control >> 16 & 3, 2);
}

// The other bits tell what is done. A copy's source lies in video memory, in the stream or in AGP memory.
constexpr uint32_t CopyKind = 0xCC00, CopyTexelsKind = 0xCC10, CopyAgpKind = 0xCC20;

uint32_t KindOf(uint32_t control) {
    return control & ~0x30000u;
}

// The width is in the low half, while a position has its x in the high half: 0x00100020 is 32 wide
// and 16 high.
Size SizeOf(uint32_t word) {
    return {word & 0xFFFF, word >> 16};
}

// The rectangle at a position (x high, y low); null when it does not lie in one live surface.
Pixels Locate(uint32_t offset, uint32_t position, uint32_t pitch, Size size, uint32_t bytesPerPixel, const char* user) {
    // Worked out in 64 bits, so that large operands cannot wrap round to a valid offset. Position
    // 0x00050002 with pitch 1024 and 2 bytes per pixel adds 2048 + 10.
    const uint64_t start = offset + uint64_t{position & 0xFFFF} * pitch + uint64_t{position >> 16} * bytesPerPixel;
    // The last row counts only up to its last pixel: 8 by 3 pixels of 2 bytes at pitch 256 take 2
    // * 256 + 16 = 528 bytes. A height of 0 would wrap, so callers return early for empty sizes.
    const uint64_t length = uint64_t{size.height - 1} * pitch + uint64_t{size.width} * bytesPerPixel;
    // The pixel size is a power of two, so one test of the combined bits finds a remainder in
    // either value.
    if ((start | pitch) % bytesPerPixel) {
        Fault(std::string(user) + " between two pixels");
        return {};
    }
    return {SurfaceMemory(start, length, user), pitch};
}

// Goes through memcpy because the bytes need not be aligned for T.
template <class T> T Load(const uint8_t* address) {
    T value;
    memcpy(&value, address, sizeof value);
    return value;
}

// The average of pixels for each channel, rounded down. `Count` is 2 or 4.
template <class T, int Count> T Average(const T (&pixels)[Count]) {
    constexpr int Shift = Count == 2 ? 1 : 2;
    // The row is picked by sizeof(T) / 2, so 1, 2 and 4 bytes give 0, 1 and 2. Masks left at zero
    // add nothing.
    constexpr uint32_t Masks[3][4] = {{0xFF}, {0xF800, 0x07E0, 0x001F}, {0xFF000000, 0xFF0000, 0xFF00, 0xFF}};
    uint32_t result = 0;
    for (const uint32_t mask : Masks[sizeof(T) / 2]) {
        // Channels are summed in place, and four top bytes of 32-bit pixels need more than 32
        // bits.
        uint64_t sum = 0;
        for (const T pixel : pixels) {
            sum += pixel & mask;
        }
        // The mask drops the fraction, which would otherwise run into the channel below. Greens 1
        // and 2 of a 16-bit pixel give (0x20 + 0x40) >> 1 = 0x30, masked to 0x20, which is 1.
        result |= static_cast<uint32_t>(sum >> Shift) & mask;
    }
    return static_cast<T>(result);
}

enum class Filter { Copy, TwoRows, FourPixels, Neighbours, Blend };

// Ignores the pixel size bits. On false, the filter is left unset.
bool FilterOf(uint32_t control, Filter* filter) {
    switch (KindOf(control)) {
        case CopyKind:
        case CopyTexelsKind:
        case CopyAgpKind: *filter = Filter::Copy; return true;
        case 0xEE08:
        case 0x88: *filter = Filter::TwoRows; return true;
        case 0x8EE08:
        case 0x48: *filter = Filter::FourPixels; return true;
        case 0x400008: *filter = Filter::Neighbours; return true;
        case 7: *filter = Filter::Blend; return true;
        default: return false;
    }
}

// How many source pixels the filter reads for a destination of this size.
Size SourceSize(Filter filter, Size size) {
    // Has to cover all that Run reads, as Locate checks the source by this size. Neighbours needs
    // one more column and row for the last pixels.
    switch (filter) {
        case Filter::TwoRows: return {size.width, size.height * 2};
        case Filter::FourPixels: return {size.width * 2, size.height * 2};
        case Filter::Neighbours: return {size.width + 1, size.height + 1};
        default: return size;
    }
}

template <class T> void Run(Filter filter, Pixels source, Pixels destination, Size size) {
    for (uint32_t y = 0; y < size.height; ++y) {
        uint8_t* out = destination.first + y * destination.pitch;
        const uint32_t sourceRow = filter == Filter::TwoRows || filter == Filter::FourPixels ? 2 * y : y;
        const uint8_t* in = source.first + sourceRow * source.pitch;
        const uint8_t* below = in + source.pitch;
        for (uint32_t x = 0; x < size.width; ++x, out += sizeof(T)) {
            // Pixel x * step + next of a row. With step 2, destination pixel 3 reads source pixels
            // 6 and 7.
            const auto at = [x](const uint8_t* row, uint32_t step, uint32_t next = 0) {
                return Load<T>(row + (x * step + next) * sizeof(T));
            };
            T pixel;
            switch (filter) {
                case Filter::TwoRows: pixel = Average<T, 2>({at(in, 1), at(below, 1)}); break;
                case Filter::FourPixels:
                    pixel = Average<T, 4>({at(in, 2), at(in, 2, 1), at(below, 2), at(below, 2, 1)});
                    break;
                case Filter::Neighbours:
                    pixel = Average<T, 4>({at(in, 1), at(in, 1, 1), at(below, 1), at(below, 1, 1)});
                    break;
                // Blend: the destination's present pixel is the second half of the average. Blit
                // sends plain copies to Copy instead.
                default: pixel = Average<T, 2>({at(in, 1), Load<T>(out)});
            }
            memcpy(out, &pixel, sizeof pixel);
        }
    }
}

// A copy may overlap its source: rows go in the order that reads each before it is overwritten.
void Copy(const uint8_t* source, uint32_t sourcePitch, Pixels destination, uint32_t rowBytes, uint32_t height) {
    // If the destination lies behind the source, the last row goes first. memmove takes care of
    // overlap within a row.
    const bool upwards = destination.first > source;
    for (uint32_t i = 0; i < height; ++i) {
        const uint32_t y = upwards ? height - 1 - i : i;
        memmove(destination.first + y * destination.pitch, source + y * sourcePitch, rowBytes);
    }
}

// The operands are position, offset, pitch, size, pixel value and control word.
void Fill(const uint32_t* operands) {
    const uint32_t bytesPerPixel = BytesPerPixel(operands[5]);
    const Size size = SizeOf(operands[3]);
    if (!size.width || !size.height) {
        return;
    }
    const Pixels pixels = Locate(operands[1], operands[0], operands[2] & 0xFFFF, size, bytesPerPixel, "fill");
    if (!pixels.first) {
        return;
    }
    for (uint32_t y = 0; y < size.height; ++y) {
        FillPixels(pixels.first + y * pixels.pitch, size.width, static_cast<int>(bytesPerPixel), operands[4]);
    }
}

}  // namespace

uint32_t BlitOperandCount(uint32_t operation) {
    switch (operation) {
        case BlitCopy: return 8;
        case BlitBlend: return 9;
        case BlitFill: return 6;
        default: return 0;
    }
}

bool BlitNeedsTexels(uint32_t operation, const uint32_t* operands) {
    // The operation is tested first, since a fill has no operand 7.
    return operation == BlitCopy && KindOf(operands[7]) == CopyTexelsKind;
}

void Blit(uint32_t operation, const uint32_t* operands, const uint32_t* texels, uint32_t texelWords) {
    if (operation == BlitFill) {
        Fill(operands);
        return;
    }
    const uint32_t control = operands[operation == BlitBlend ? 8 : 7];
    const uint32_t bytesPerPixel = BytesPerPixel(control);
    const uint32_t sourcePitch = operands[1] & 0xFFFF;
    const Size size = SizeOf(operands[6]);
    Filter filter;
    // The blend control word and the blend operation must come together. The other filters belong
    // to a copy.
    if (!FilterOf(control, &filter) || (filter == Filter::Blend) != (operation == BlitBlend)) {
        Fault("unknown control word of a 2D operation: " + Hex(control));
        return;
    }
    if (!size.width || !size.height) {
        return;
    }
    const Pixels destination =
        Locate(operands[4], operands[3], operands[5] & 0xFFFF, size, bytesPerPixel, "destination of a 2D operation");
    if (!destination.first) {
        return;
    }
    const uint32_t rowBytes = size.width * bytesPerPixel;
    const uint64_t sourceBytes = uint64_t{size.height - 1} * sourcePitch + rowBytes;
    if (texels) {
        // Texels come in whole words, so the bytes needed are compared with four times their
        // count.
        if (sourceBytes > uint64_t{texelWords} * 4) {
            Fault("fewer texels than the 2D operation copies");
            return;
        }
        Copy(reinterpret_cast<const uint8_t*>(texels), sourcePitch, destination, rowBytes, size.height);
        return;
    }
    if (KindOf(control) == CopyAgpKind) {
        // The high half of operand 1 supplies the address from bit 22 up, operand 0 the 22 bits
        // below: 3 and 0x1000 give 0xC01000.
        const uint32_t address = (operands[1] >> 16) << 22 | (operands[0] & 0x3FFFFF);
        // The largest sizes and pitches need slightly more than 32 bits. Capped, they stay huge
        // instead of wrapping to a small length.
        const uint8_t* source = SystemMemory(address, static_cast<uint32_t>(std::min<uint64_t>(sourceBytes, ~0u)));
        if (!source) {
            Fault("2D operation reads outside AGP memory at " + Hex(address));
            return;
        }
        Copy(source, sourcePitch, destination, rowBytes, size.height);
        return;
    }
    // The smoothing filter ignores its source position.
    const uint32_t position = filter == Filter::Neighbours ? 0 : operands[2];
    const Pixels source =
        Locate(operands[0], position, sourcePitch, SourceSize(filter, size), bytesPerPixel, "source of a 2D operation");
    if (!source.first) {
        return;
    }
    if (filter == Filter::Copy) {
        Copy(source.first, sourcePitch, destination, rowBytes, size.height);
        return;
    }
    switch (bytesPerPixel) {
        case 4: Run<uint32_t>(filter, source, destination, size); break;
        case 2: Run<uint16_t>(filter, source, destination, size); break;
        default: Run<uint8_t>(filter, source, destination, size);
    }
}

}  // namespace Card
