/*
 * Turns the registers of a texture unit into a TextureUnit and takes filtered colours from its
 * images. DecodeTextureUnit has to succeed first: it settles format, wrapping, sizes and filters,
 * looks up the surface behind each image and keeps a plain pointer to the texels. SampleTexture
 * then trusts those fields, chooses a level and a filter by the level of detail, and goes down
 * through SampleImage to ReadTexel, which unpacks a single texel. Colours travel between these
 * steps as 0xAARRGGBB words, so texels, the border colour and mixed results can stand in for each
 * other.
 */
#include "card/texture.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>

#include "card/machine.h"
#include "ddraw/video_memory.h"
#include "device/registers.h"

namespace Card {

namespace {

// ---- Registers

bool DecodeFormat(uint32_t code, TexelFormat* format) {
    struct Row {
        uint32_t code;
        TexelFormat format;
    };
    constexpr Row Rows[] = {{TEXEL_XRGB8888, TexelFormat::Xrgb8888}, {TEXEL_ARGB8888, TexelFormat::Argb8888},
                            {TEXEL_ARGB4444, TexelFormat::Argb4444}, {TEXEL_XRGB1555, TexelFormat::Xrgb1555},
                            {TEXEL_ARGB1555, TexelFormat::Argb1555}, {TEXEL_DXT1, TexelFormat::Dxt1},
                            {TEXEL_DXT3, TexelFormat::Dxt3},         {TEXEL_DXT5, TexelFormat::Dxt5}};
    for (const Row& row : Rows) {
        if (row.code == code) {
            *format = row.format;
            return true;
        }
    }
    // With no matching code the caller's format stays as it was.
    return false;
}

// A word has one bit for each way; the border's stands beside the mirror's.
Wrap DecodeWrap(uint32_t word, uint32_t repeat, uint32_t mirror, uint32_t edge, uint32_t border) {
    if (!(word & (repeat | mirror | edge | border))) {
        Fault("no wrapping in " + Hex(word));
    }
    // When several bits are set, border wins over edge, edge over mirror and mirror over repeat.
    return word & border ? Wrap::Border : word & edge ? Wrap::Edge : word & mirror ? Wrap::Mirror : Wrap::Repeat;
}

// Nine bits, and how far to shift them.
uint32_t DecodePitch(uint32_t code) {
    // For example 0x900 holds 256 in its low nine bits and a shift of 4, which makes 4096 bytes.
    // Bits from 13 up drop out, so a caller may pass a whole word to decode its lower half.
    return (code & 0x1FF) << (code >> 9 & 0xF);
}

// The comparison counts on the block formats standing last in TexelFormat; ReadTexel and
// SampleImage do the same.
int BlockSize(TexelFormat format) {
    return format >= TexelFormat::Dxt1 ? 4 : 1;
}

// Bytes of a texel or of a block.
uint32_t UnitBytes(TexelFormat format) {
    switch (format) {
        case TexelFormat::Xrgb8888:
        case TexelFormat::Argb8888: return 4;
        case TexelFormat::Dxt1: return 8;
        case TexelFormat::Dxt3:
        case TexelFormat::Dxt5: return 16;
        default: return 2;
    }
}

// A long image runs out of rows before it runs out of columns: 256 x 16 at level 6 is 4 x 1, not 4
// x 0.
int LevelSize(int size, int level) {
    return std::max(size >> level, 1);
}

// The image must lie in a live surface, in the kind of memory that the unit was told of, and have its rows. Images with
// three dimensions lie in surfaces as they like. Surfaces with rows of 4096 bytes may be memory that programs part.
bool FindImage(const TextureUnit& unit, uint32_t address, bool inAgp, int level, TextureUnit::Image* image) {
    const int block = BlockSize(unit.format);
    // Rounded up to whole blocks: 6 texels take 2 blocks, and a level of 1 or 2 texels still takes
    // a full one.
    const auto columns = static_cast<uint32_t>((LevelSize(unit.size[0], level) + block - 1) / block);
    const auto rows = static_cast<uint32_t>((LevelSize(unit.size[1], level) + block - 1) / block);
    const uint64_t slices = unit.volume ? static_cast<uint64_t>(unit.size[2] - 1) * unit.slicePitch : 0;
    // The last row counts with its own texels and not with the full pitch, so an image may end
    // right at the end of its surface. 64 x 64 texels of 4 bytes with a pitch of 256 need 63 x 256
    // + 256 = 16384. The sum has 64 bits because pitches from the registers could overflow 32.
    const uint64_t bytes = slices + uint64_t{rows - 1} * image->pitch + columns * UnitBytes(unit.format);
    const VideoMemory::Surface* surface =
        bytes <= ~0u ? VideoMemory::Find(address, static_cast<uint32_t>(bytes)) : nullptr;
    const bool hasRows =
        surface && (unit.volume || rows == 1 || image->pitch == static_cast<uint32_t>(surface->pitch) ||
                    (surface->pitch == 4096 && surface->pitch % static_cast<int>(image->pitch) == 0));
    // Addresses from AgpChipAddress up are AGP memory, and the kind that the filter register names
    // has to agree with that.
    if (!hasRows || inAgp != (address >= VideoMemory::AgpChipAddress)) {
        Fault("texture of " + std::to_string(bytes) + " bytes at " + Hex(address) + " with a pitch of " +
              std::to_string(image->pitch) + " is no live surface in " + (inAgp ? "AGP memory" : "video memory"));
        return false;
    }
    image->texels = VideoMemory::Address(address);
    return true;
}

// ---- Texels

uint32_t Widen565(uint32_t value) {
    // The fields go in without a mask, so this counts on Widen to use just the lowest bits that it
    // is told of.
    return Widen(value >> 11, 5) << 16 | Widen(value >> 5, 6) << 8 | Widen(value, 5);
}

// Each channel of two colours: (a x first + b x second) / (a + b).
uint32_t MixColors(uint32_t first, uint32_t a, uint32_t second, uint32_t b) {
    // The top byte stays 0, and BlockColor puts the alpha in. The division rounds down: 255 and 0
    // mixed 2 to 1 give 170.
    uint32_t result = 0;
    for (int shift = 0; shift < 24; shift += 8) {
        result |= ((first >> shift & 0xFF) * a + (second >> shift & 0xFF) * b) / (a + b) << shift;
    }
    return result;
}

// Unpacks one texel of an 8-byte colour block: two end colours in 5-6-5 bits, then two bits for
// each of the 16 texels. Indices 0 and 1 mean the ends themselves. If the first end isn't greater
// than the second and hasTransparent is set, 2 is the middle and 3 is transparent black; otherwise
// 2 and 3 lie at the thirds between the ends.
uint32_t BlockColor(const uint8_t* block, int texel, bool hasTransparent) {
    uint16_t ends[2];
    uint32_t indices;
    memcpy(ends, block, 4);
    memcpy(&indices, block + 4, 4);
    const uint32_t index = indices >> 2 * texel & 3, first = Widen565(ends[0]), second = Widen565(ends[1]);
    if (index < 2) {
        return 0xFF000000 | (index ? second : first);
    }
    // The raw 16-bit words are compared, not the widened colours. Blocks with an alpha part of
    // their own pass false and have four colours in either order.
    if (hasTransparent && ends[0] <= ends[1]) {
        return index == 3 ? 0 : 0xFF000000 | MixColors(first, 1, second, 1);
    }
    return 0xFF000000 | (index == 2 ? MixColors(first, 2, second, 1) : MixColors(first, 1, second, 2));
}

// The first two bytes are the end values, and 3-bit indices follow from bit 16 on, so that texel
// 15 takes bits 61 to 63. The order of the ends chooses between six steps in between, and four
// steps with 0 and 255 added.
uint32_t BlockAlpha(const uint8_t* block, int texel) {
    uint64_t word;
    memcpy(&word, block, 8);
    const auto first = static_cast<uint32_t>(word & 0xFF), second = static_cast<uint32_t>(word >> 8 & 0xFF);
    const auto index = static_cast<uint32_t>(word >> (16 + 3 * texel) & 7);
    if (index < 2) {
        return index ? second : first;
    }
    if (first > second) {
        // Ends of 200 and 60 with index 3 give (5 x 200 + 2 x 60) / 7 = 160.
        return ((8 - index) * first + (index - 1) * second) / 7;
    }
    return index == 6 ? 0 : index == 7 ? 255 : ((6 - index) * first + (index - 1) * second) / 5;
}

// Expects row to point to the row of texels, or for block formats to the row of blocks, that holds
// y. Hence y serves here just to find the texel within its block: x = 6, y = 5 is texel 6 of the
// second block.
uint32_t ReadTexel(TexelFormat format, const uint8_t* row, int x, int y) {
    uint32_t word = 0;
    if (format >= TexelFormat::Dxt1) {
        const uint8_t* block = row + static_cast<uint32_t>(x / 4) * UnitBytes(format);
        const int texel = y % 4 * 4 + x % 4;
        if (format == TexelFormat::Dxt1) {
            return BlockColor(block, texel, true);
        }
        // Dxt3 has four bits of alpha for each texel, the even texel in the lower half of the
        // byte; times 17 stretches 15 to 255.
        const uint32_t alpha =
            format == TexelFormat::Dxt5 ? BlockAlpha(block, texel) : (block[texel / 2] >> texel % 2 * 4 & 0xFu) * 17;
        return (BlockColor(block + 8, texel, false) & 0xFFFFFF) | alpha << 24;
    }
    // Formats of two bytes fill the lower half of the word; the upper half is still 0 from above.
    memcpy(&word, row + static_cast<uint32_t>(x) * UnitBytes(format), UnitBytes(format));
    switch (format) {
        case TexelFormat::Xrgb8888: return word | 0xFF000000;
        case TexelFormat::Argb8888: return word;
        case TexelFormat::Argb4444:
            // Each 4-bit channel moves to the lower half of its own byte, and times 17 repeats it
            // in the upper half without a carry: 0x8F31 becomes 0x080F0301 and then 0x88FF3311.
            return ((word & 0xF000) << 12 | (word & 0xF00) << 8 | (word & 0xF0) << 4 | (word & 0xF)) * 17;
        default: {
            const uint32_t alpha = format == TexelFormat::Xrgb1555 || word & 0x8000 ? 0xFF000000 : 0;
            return alpha | Widen(word >> 10, 5) << 16 | Widen(word >> 5, 5) << 8 | Widen(word, 5);
        }
    }
}

// ---- Sampling

// The texel that a place along one direction means; -1 for the border.
int WrapTexel(Wrap wrap, int texel, int size) {
    switch (wrap) {
        // The remainder keeps the sign of the texel, so -1 in a size of 64 has to be lifted to 63.
        case Wrap::Repeat: texel %= size; return texel < 0 ? texel + size : texel;
        case Wrap::Mirror:
            // The pattern repeats after two sizes, the second one backwards. With a size of 4,
            // texel 5 becomes 2, and -1 becomes 7 and then 0, so edge texels appear twice in a
            // row.
            texel %= 2 * size;
            texel = texel < 0 ? texel + 2 * size : texel;
            return texel < size ? texel : 2 * size - 1 - texel;
        case Wrap::Edge: return std::clamp(texel, 0, size - 1);
        default: return texel >= 0 && texel < size ? texel : -1;
    }
}

// Mixes two colours with a weight from 0 to 256, two channels at once.
uint32_t Mix(uint32_t first, uint32_t second, uint32_t weight) {
    const auto mix = [weight](uint32_t a, uint32_t b) {
        // Each channel has 16 bits of room, and 255 x 256 plus the 0x80 for rounding still fits,
        // so nothing spills into its neighbour. A weight of 256 gives exactly the second colour.
        return (a * (256 - weight) + b * weight + 0x00800080) >> 8 & 0x00FF00FF;
    };
    return mix(first & 0x00FF00FF, second & 0x00FF00FF) | mix(first >> 8 & 0x00FF00FF, second >> 8 & 0x00FF00FF) << 8;
}

// Where a place from 0 to 1 lies among the texels: whole part and 256ths.
struct Place {
    int texel;
    uint32_t fraction;
};
// For linear filtering the place moves back by half a texel, because a texel's colour belongs to
// its centre: 0.5 in a size of 64 gives texel 31 with a fraction of 128. The fraction may round up
// to 256, which Mix accepts.
Place PlaceOf(float coordinate, int size, bool linear) {
    // Keeps the conversion to int defined, with room for the neighbour at texel + 1.
    constexpr float Farthest = 1 << 20;
    const float place = coordinate * static_cast<float>(size) - (linear ? 0.5f : 0);
    const float limited = place > -Farthest ? std::min(place, Farthest) : -Farthest;  // also for NaN
    const float whole = std::floor(limited);
    return {static_cast<int>(whole), static_cast<uint32_t>((limited - whole) * 256 + 0.5f)};
}

uint32_t SampleImage(const TextureUnit& unit, const TextureUnit::Image& image, int width, int height,
                     const TextureCoordinates& at, bool linear) {
    const Place x = PlaceOf(at.s, width, linear), y = PlaceOf(at.t, height, linear);
    const int columns[] = {WrapTexel(unit.wrap[0], x.texel, width), WrapTexel(unit.wrap[0], x.texel + 1, width)};
    const int rows[] = {WrapTexel(unit.wrap[1], y.texel, height), WrapTexel(unit.wrap[1], y.texel + 1, height)};
    const auto texel = [&](const uint8_t* slice, int column, int row) {
        // The border colour takes the place of single texels before they are mixed, so a linear
        // filter fades into it at the edge.
        if (columns[column] < 0 || rows[row] < 0) {
            return unit.border;
        }
        // The pitch of a block format leads from one row of blocks to the next, four rows of
        // texels further.
        const auto line = static_cast<uint32_t>(unit.format >= TexelFormat::Dxt1 ? rows[row] / 4 : rows[row]);
        return ReadTexel(unit.format, slice + line * image.pitch, columns[column], rows[row]);
    };
    const auto slice = [&](const uint8_t* texels) {
        return linear ? Mix(Mix(texel(texels, 0, 0), texel(texels, 1, 0), x.fraction),
                            Mix(texel(texels, 0, 1), texel(texels, 1, 1), x.fraction), y.fraction)
                      : texel(texels, 0, 0);
    };
    if (!unit.volume) {
        return slice(image.texels);
    }
    const Place z = PlaceOf(at.r, unit.size[2], linear);
    const auto layer = [&](int number) {
        const int wrapped = WrapTexel(unit.wrap[2], number, unit.size[2]);
        return wrapped < 0 ? unit.border : slice(image.texels + static_cast<uint32_t>(wrapped) * unit.slicePitch);
    };
    return linear ? Mix(layer(z.texel), layer(z.texel + 1), z.fraction) : layer(z.texel);
}

uint32_t SampleLevel(const TextureUnit& unit, int level, const TextureCoordinates& at, bool linear) {
    return SampleImage(unit, unit.images[level], LevelSize(unit.size[0], level), LevelSize(unit.size[1], level), at,
                       linear);
}

// The face that a direction points to, and the place on it.
int FindFace(TextureCoordinates& at) {
    const float x = at.s, y = at.t, z = at.r;
    const float ax = std::fabs(x), ay = std::fabs(y), az = std::fabs(z);
    const auto place = [&](float s, float t, float major) {
        // A direction without length has no major axis; it gets the middle of the face instead of
        // a division by 0.
        at.s = major > 0 ? (s / major + 1) / 2 : 0.5f;
        at.t = major > 0 ? (t / major + 1) / 2 : 0.5f;
    };
    // The longest component chooses the face, and ties go to x before y before z. The direction
    // (2, 1, -1) hits face 0 at s = (1 / 2 + 1) / 2 = 0.75 and t = (-1 / 2 + 1) / 2 = 0.25.
    if (ax >= ay && ax >= az) {
        place(x > 0 ? -z : z, -y, ax);
        return x > 0 ? 0 : 1;
    }
    if (ay >= az) {
        place(x, y > 0 ? z : -z, ay);
        return y > 0 ? 2 : 3;
    }
    place(z > 0 ? x : -x, -y, az);
    return z > 0 ? 4 : 5;
}

}  // namespace

// Format, volume, size and slice pitch have to be set before FindImage, which measures the image
// with them. After false the unit may be partly filled and must not be sampled.
bool DecodeTextureUnit(int chipFamily, int index, TextureUnit* unit) {
    const uint32_t base = REG_TEX_UNIT + static_cast<uint32_t>(index) * TexUnitBlock;
    const uint32_t control = RegisterWord(base + TEX_CONTROL), filter = RegisterWord(base + TEX_FILTER);
    const uint32_t size = RegisterWord(base + TEX_SIZE);
    *unit = {};
    if (!DecodeFormat(control & 0xFF000000, &unit->format)) {
        Fault("unknown texture format in " + Hex(control));
        return false;
    }
    unit->masks = Bit(RegisterWord(REG_ENABLE1), 28 + index);
    unit->volume = chipFamily == 2048 && control & TEX_VOLUME;
    unit->cube = chipFamily == 2048 && control & TEX_CUBE;
    unit->projective = control & TEX_PROJECTIVE;
    unit->wrap[0] = DecodeWrap(control, TEX_REPEAT_S, TEX_MIRROR_S, TEX_EDGE_S, TEX_BORDER_S);
    unit->wrap[1] = DecodeWrap(control, TEX_REPEAT_S << 1, TEX_MIRROR_S << 1, TEX_EDGE_S << 1, TEX_BORDER_S << 1);
    if (unit->volume) {
        unit->wrap[2] =
            DecodeWrap(RegisterWord(base + TEX_WRAP_R), TEX_REPEAT_R, TEX_MIRROR_R, TEX_EDGE_R, TEX_BORDER_R);
    }
    const uint32_t depth = chipFamily == 2048 ? size >> 24 : 1;
    unit->size[0] = static_cast<int>(Bits(size, 12, 12));
    unit->size[1] = static_cast<int>(Bits(size, 0, 12));
    // Eight bits can't hold 256, so 0xFF stands for it.
    unit->size[2] = unit->volume ? static_cast<int>(depth == 0xFF ? 256 : depth) : 1;
    // Above 1 the code means mipmaps, its lowest bit linear texels, and from 4 on a mix of two
    // levels: 3 is linear texels from the nearest level, 5 is linear in both.
    const uint32_t minification = Bits(filter, 15, 3);
    unit->mipmaps = minification >= 2;
    unit->linearTexels = minification & 1;
    unit->linearLevels = minification >= 4;
    unit->linearMagnification = Bit(filter, 18);
    if (filter & TEX_LEVEL_BIAS && !(RegisterWord(REG_ENABLE1) & ENABLE1_LEVEL_BIAS)) {
        Fault("the bias in " + Hex(filter) + " doesn't count");
    }
    // Shifting up and back by 22 extends the sign of the ten bits, which count 32nds of a level:
    // 0x3F0 is -16, a bias of -0.5.
    unit->lodBias = static_cast<float>(static_cast<int32_t>(Bits(filter, 5, 10) << 22) >> 22) / 32;
    unit->border = RegisterWord(base + TEX_BORDER);
    unit->lastLevel = unit->mipmaps && !unit->volume && !unit->cube ? static_cast<int>(Bits(control, 8, 4)) : 0;
    // There is room for 12 images, and WrapTexel divides by the sizes.
    if (!unit->size[0] || !unit->size[1] || !unit->size[2] || unit->lastLevel > 11 || minification > 5) {
        Fault("texture unit " + std::to_string(index) + " with size " + Hex(size) + ", control " + Hex(control) +
              ", filter " + Hex(filter));
        return false;
    }
    const int count = unit->cube ? 6 : unit->lastLevel + 1;
    for (int i = 0; i < count; ++i) {
        const auto step = static_cast<uint32_t>(i);
        // Two images share a word, the even one in the upper half. For a volume the lower half is
        // the distance between slices.
        const uint32_t pitches = RegisterWord(base + TEX_PITCH + step / 2 * 4);
        unit->images[i].pitch = DecodePitch(i % 2 ? pitches : pitches >> 16);
        unit->slicePitch = unit->volume ? DecodePitch(pitches) : 0;
        // The faces of a cube are all of full size, so they are measured as level 0.
        if (!FindImage(*unit, RegisterWord(base + TEX_ADDRESS + 4 * step), Bit(filter, 20 + i), unit->cube ? 0 : i,
                       &unit->images[i])) {
            return false;
        }
    }
    return true;
}

uint32_t SampleTexture(const TextureUnit& unit, const TextureCoordinates& at) {
    const float lod = at.lod + unit.lodBias;
    // When linear magnification meets mipmaps with nearest texels, the change between them waits
    // until 0.5: a level of detail of 0.3 is still magnified.
    const float border = unit.linearMagnification && unit.mipmaps && !unit.linearTexels ? 0.5f : 0;
    // Written as a negation so that NaN counts as magnified and stays away from the level
    // arithmetic below.
    const bool larger = !(lod > border);
    if (unit.cube) {
        // FindFace overwrites s and t with the place on the face, so it works on a copy.
        TextureCoordinates onFace = at;
        const int face = FindFace(onFace);
        return SampleImage(unit, unit.images[face], unit.size[0], unit.size[1], onFace,
                           larger ? unit.linearMagnification : unit.linearTexels);
    }
    if (larger) {
        return SampleLevel(unit, 0, at, unit.linearMagnification);
    }
    if (!unit.mipmaps) {
        return SampleLevel(unit, 0, at, unit.linearTexels);
    }
    const float level = std::min(lod, static_cast<float>(unit.lastLevel));
    // Rounds to the nearest level, with halves going down: 1.5 gives 1 and 1.6 gives 2.
    if (!unit.linearLevels) {
        return SampleLevel(unit, static_cast<int>(std::ceil(level + 0.5f)) - 1, at, unit.linearTexels);
    }
    // The level isn't negative here, so the cast rounds down. Level 2.25 mixes levels 2 and 3 with
    // a weight of 64; at the last level both are the same image.
    const int first = static_cast<int>(level), second = std::min(first + 1, unit.lastLevel);
    return Mix(SampleLevel(unit, first, at, unit.linearTexels), SampleLevel(unit, second, at, unit.linearTexels),
               static_cast<uint32_t>((level - static_cast<float>(first)) * 256));
}

}  // namespace Card
