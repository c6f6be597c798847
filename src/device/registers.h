// The chip's registers by byte address, and the words of its command stream.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

enum Register : uint32_t {
    REG_BUFCTL = 0x8A84,  // buffer and clear control; three words, then four of coarse Z
    REG_BUFCTL1 = 0x8A88,
    REG_BUFCTL2 = 0x8A8C,
    REG_COARSE_Z = 0x8A90,
    REG_DEPTH_CLEAR = 0x8AA4,
    REG_VTX_HIGHSLOT = 0x8AA8,
    REG_VTX_WORDMASK = 0x8AAC,
    REG_VTX_SLOTS0 = 0x8AB0,
    REG_VTX_SLOTS1 = 0x8AB4,
    REG_VTX_SLOTS2 = 0x8AB8,
    REG_VTX_SLOTS3 = 0x8ABC,
    REG_VB_ADDR = 0x8AC0,  // vertex data of a primitive in buffer mode
    REG_VB_COUNT = 0x8AC8,
    REG_VB_AUX = 0x8ACC,
    REG_VB_KICK = 0x8AD0,  // bit 0: indices follow; bits 2 on: bytes of data in system memory
    REG_POLY_OFFSET_FACTOR = 0x8AD4,
    REG_POLY_OFFSET_UNITS = 0x8AD8,
    REG_VTX_TEXDIM = 0x8ADC,
    REG_VTX_SIZE = 0x8AE0,  // dwords of a vertex in bits 20 to 25, AGP request in 28 on, count in the low 20
    REG_VTX_SIZE1 = 0x8AE4,
    REG_PRIM_SETUP = 0x8AE8,
    REG_STEREO = 0x8AEC,  // function; then how far two images lie apart
    REG_STEREO_SCALE = 0x8AF0,
    REG_STEREO_OFFSET = 0x8AF4,
    REG_ENABLE0 = 0x8B00,
    REG_ENABLE1 = 0x8B04,
    REG_DEPTH = 0x8B08,       // pitch / 4, function, format
    REG_DEPTH_MASK = 0x8B0C,  // depth and stencil write mask
    REG_DEPTH_STEREO = 0x8B10,
    REG_DEPTH_ADDR = 0x8B14,
    REG_ALPHA_TEST = 0x8B18,
    REG_DEPTH_ADDR2 = 0x8B1C,  // of the second eye
    REG_COLORBUF = 0x8B20,     // pitch / 4, format, logic op
    REG_COLOR_MASK = 0x8B24,
    REG_COLOR_ADDR = 0x8B28,
    REG_COLORBUF2 = 0x8B2C,  // the same three of the second eye
    REG_COLOR_MASK2 = 0x8B30,
    REG_COLOR_ADDR2 = 0x8B34,
    REG_LINE_STIPPLE = 0x8B38,
    REG_FOG = 0x8B3C,
    REG_FOG1 = 0x8B40,
    REG_FOG2 = 0x8B44,
    REG_FOG3 = 0x8B48,
    REG_STENCIL_0 = 0x8B50,
    REG_STENCIL_1 = 0x8B54,
    REG_BLEND_0 = 0x8B5C,
    REG_BLEND_1 = 0x8B60,
    REG_CLIP_Y = 0x8B64,  // first << 13 | last
    REG_CLIP_X = 0x8B68,
    REG_CONFIG = 0x8B90,    // four words
    REG_TEX_UNIT = 0x8BA0,  // a block of 0x60 bytes for each unit
    REG_STAGE_CTL = 0x8D30,
    REG_STAGE_COLOR = 0x8D34,  // one word for each of four stages
    REG_STAGE_ALPHA = 0x8D44,
    REG_COARSE_Z_CLEAR = 0x8D5C,
    REG_SYNC = 0x8D60,
    REG_PRIM_END = 0x8D64,
    REG_CLIP_FLOAT = 0x8D68,   // y0, y1 - 1, x0, x1 - 1
    REG_POINT_PARAM = 0x8D78,  // three words
    REG_STAGE_GLOBAL = 0x8D90,
    REG_STAGE2048 = 0x8DB0,
    REG_PS_CONFIG = 0x8E90,
    REG_CLIP_PLANE_CTL = 0x8EA0,
    REG_TNL_CTL0 = 0x9400,
    REG_TNL_CTL1 = 0x9404,
    REG_VIEWPORT = 0x9408,  // x scale, x offset, y scale, y offset, z scale, z offset
    REG_MATRIX = 0x95A0,
    REG_MODELVIEW = 0x95E0,
    REG_NORMAL_MATRIX = 0x9610,
    REG_TNL_CTL2048 = 0x9900,
    REG_CLIP_PLANES = 0x9904,
    REG_POINT_PARAM3 = 0x9940,  // four words
    REG_LIGHT_CTL0 = 0x9A00,
    REG_LIGHT_CTL1 = 0x9A04,
    REG_MATERIAL_A = 0x9A10,
    REG_TNL_FOG = 0x9A54,
    REG_MATERIAL_B = 0x9A60,
    REG_LIGHT_MODEL_AMBIENT = 0x9AA4,
    REG_LIGHT = 0x9B00,

    RegisterStart = 0x8A80,
    RegisterEnd = 0x9F00,
};

// Words of a texture unit's block.
constexpr uint32_t TexUnitBlock = 0x60;
enum TexUnitRegister : uint32_t {
    TEX_CONTROL = 0x00,  // layout of texels, wrapping, last level, kind of image; in the first unit also the stages
    TEX_FILTER = 0x04,   // filters, bias of the level, levels that lie in AGP memory
    TEX_SIZE = 0x08,     // depth << 24 (family 2048) | width << 12 | height
    TEX_DEFAULT0 = 0x0C,
    TEX_DEFAULT1 = 0x10,
    TEX_BORDER = 0x14,
    TEX_ADDRESS = 0x18,  // of twelve levels, or of six faces
    TEX_WRAP_R = 0x34,   // of a 3D image, which has one address
    TEX_PITCH = 0x48,    // two a word, the first one in the upper half; of rows and slices of a 3D image
};

// ---- Bits ----------------------------------------------------------------------------------------------------------

enum Enable0Bit : uint32_t {
    ENABLE0_DITHER = 0x1,
    ENABLE0_BLEND = 0x2,
    ENABLE0_FOG = 0x8,
    ENABLE0_SECONDARY_COLOR = 0x10,  // family 2048 adds it
    ENABLE0_FOG_PERSPECTIVE = 0x20,
    ENABLE0_TEXTURE_PLAIN = 0x200,  // no unit masks
    ENABLE0_TEXTURE = 0x400,
    ENABLE0_CULL = 0x800,
    ENABLE0_TEXTURE_UNITS = 0x7000,  // how many
    ENABLE0_COLOR_PERSPECTIVE = 0x8000,
    ENABLE0_ALPHA_TEST = 0x20000,
    ENABLE0_DEPTH_TEST = 0x80000,
    ENABLE0_DEPTH_WRITE = 0x100000,  // of the whole word, stencil included
    ENABLE0_STENCIL = 0x400000,
    ENABLE0_CLIP_PLANES = 0x800000,
    // Written in turns with the real word, they have the engine finish what it holds.
    ENABLE0_DRAIN_1024 = 0x40200040,
    ENABLE0_DRAIN_2048 = 0x200040,
};
enum Enable1Bit : uint32_t {
    ENABLE1_STEREO = 0x8,
    ENABLE1_LEVEL_BIAS = 0x20,  // that of the texture units counts
    ENABLE1_LINE_STIPPLE = 0x80,
    ENABLE1_DEPTH_MASK = 0x800,   // REG_DEPTH_MASK counts
    ENABLE1_COLOR_MASK = 0x4000,  // REG_COLOR_MASK counts
    ENABLE1_PT_DROP = 0x10000,    // for tests of the chip
    ENABLE1_COMBINERS = 0x20000,
    ENABLE1_SECONDARY_COLOR = 0x40000,
    ENABLE1_ROUND_POINTS = 0x80000,
    ENABLE1_POLYGON_OFFSET = 0x100000,
    ENABLE1_TILE_Z_TEST = 0x800000,  // family 2048
    ENABLE1_VERTEX_FOG = 0x2000000,
    // The alpha of the first texture unit decides over the fragment; then each next one.
    ENABLE1_MASK_UNIT = 0x10000000,
    ENABLE1_MASK_UNITS = 0xF0000000,
    ENABLE1_DRAIN_1024 = 0x208000,  // as ENABLE0_DRAIN_1024
};
// REG_DEPTH and REG_COLORBUF.
enum BufferWordBit : uint32_t {
    BUFFER_PITCH = 0xFFF,  // dwords
    DEPTH_FUNCTION = 0x70000,
    COLORBUF_FORMAT = 0xFF0000,
    COLORBUF_LOGIC_OP = 0xF000000,
    COLORBUF_COPY = 0xC000000,  // the operation that only stores
};
constexpr int LargestPitch = 16384;  // of a buffer, in bytes; the field is 0 then
constexpr uint32_t WithPitch(uint32_t word, int bytes) {
    return (word & ~BUFFER_PITCH) | (uint32_t(bytes) / 4 & BUFFER_PITCH);
}
enum PrimSetupBit : uint32_t {
    SETUP_LINES = 0x4,
    SETUP_TRIANGLES = 0x8,
    SETUP_ALWAYS = 0x20,
    SETUP_INDEXED = 0x50,         // indices follow
    SETUP_IN_PACKET = 0x80,       // the vertices stand among the commands
    SETUP_PLACED_LINES = 0xA00,   // family 1024: the driver has transformed
    SETUP_OBJECT_SPACE = 0x2000,  // the chip transforms
    SETUP_FAMILY_1024 = 0x4000,
    SETUP_OWN_DATA = 0x8000,  // indexed vertices lie in the primitive's own data
    SETUP_COMMON = 0x01B00000,
    SETUP_POINT_END = 0x10000000,     // the vertex whose colour a flat point takes,
    SETUP_LINE_END = 0x20000000,      // a flat line,
    SETUP_TRIANGLE_END = 0x30000000,  // and a flat triangle
    SETUP_SMOOTH = 0x40000000,
    SETUP_CULL_CCW = 0x80000000,  // the culled triangles run counter-clockwise on the screen
};
// Family 2048 has some of them for itself.
enum PrimSetup2048Bit : uint32_t {
    SETUP2048_P_DROP = 0x100,  // these two for tests of the chip
    SETUP2048_PTS_DROP = 0x4000,
    SETUP2048_PLACED = 0x400,  // the driver has transformed
    SETUP2048_SNAP6 = 0x800,   // places have 6 fraction bits, not 4
};
enum BufCtlBit : uint32_t {
    BUFCTL_POLYGON_MODE = 0x60000,  // 1 points, 2 lines, 3 filled
    BUFCTL_TEXTURE = 0x400000,
    BUFCTL_UPDATE_COARSE_Z = 0x08000000,
    BUFCTL_TEST_COARSE_Z = 0x10000000,
    BUFCTL_COARSE_Z_RANGE = 0x40000000,  // in some modes
    BUFCTL2_TALL_COARSE_Z = 0x100,       // of more than 1023 rows
};
constexpr uint32_t VertexCountGiven = 0x40000000;  // in REG_VB_COUNT
enum TnlControlBit : uint32_t {
    TNL_CTL0_TWO_SIDE = 0x1,
    TNL_CTL0_SINGLE_COLOR = 0x2,  // highlights are part of the primary colour
    TNL_CTL0_LIGHTING = 0x84,
    TNL_CTL0_SECONDARY_COLOR = 0x80,
    TNL_CTL0_PICK_SIDE = 0x8,  // by the direction that a triangle runs in
    TNL_CTL0_FRONT_IS_CCW = 0x10,
    TNL_CTL1_KEEP_ALL_FACES = 0x8,
    TNL_CTL2048_POINT_ATTENUATION = 0x8,
    TNL_CTL2048_CLIP_PLANES = 0x6E0,
};
enum LightControlBit : uint32_t {
    LIGHT_CTL0_LIGHTS = 0x3FF,  // one for each
    LIGHT_CTL0_LIGHTING = 0x400,
    LIGHT_CTL0_LOCAL_VIEWER = 0x1000,
    LIGHT_CTL0_NORMALIZE = 0x2000,
    LIGHT_CTL0_VERTEX_COLOR = 0x4000,
    LIGHT_CTL0_TWO_VERTEX_COLORS = 0x8000,
    LIGHT_CTL0_FOG_FORM = 0xF0000,
    LIGHT_CTL0_FOG = 0x20000,
    LIGHT_CTL0_FOG_EXP = 0x40000,
    LIGHT_CTL0_FOG_EXP2 = 0x80000,
    LIGHT_CTL0_FOG_LINEAR = 0xC0000,
    LIGHT_CTL0_NO_FOG = 0x500000,
    LIGHT_CTL0_MATERIAL_COLORS = 0xAAA00000,  // two bits for each colour of a material
};

// A texture unit's control word.
enum TexControlBit : uint32_t {
    TEX_LAST_STAGE = 0x7,  // of the combiner, in the first unit; 4 on family 1024: there is only one
    TEX_LAST_LEVEL = 0xF00,
    TEX_VOLUME = 0x1000,
    TEX_CUBE = 0x2000,
    TEX_PROJECTIVE = 0x8000,
    TEX_REPEAT_S = 0x10000,  // and T in the next bit, as with the others
    TEX_MIRROR_S = 0x40000,
    TEX_EDGE_S = 0x100000,
    TEX_BORDER_S = 0x400000,
};
enum TexWrapRCode : uint32_t {
    TEX_REPEAT_R = 0x10000000,
    TEX_MIRROR_R = 0x20000000,
    TEX_EDGE_R = 0x40000000,
    TEX_BORDER_R = 0x80000000,
};
enum TexFilterBit : uint32_t {
    TEX_LEVEL_BIAS = 0x7FE0,         // with a sign and 5 fraction bits
    TEX_LINEAR_TEXELS = 0x8000,      // where the image gets smaller,
    TEX_NEAREST_LEVEL = 0x10000,     // of levels
    TEX_LINEAR_LEVELS = 0x20000,     // or between two
    TEX_LINEAR_MAGNIFIED = 0x40000,  // where it gets larger
    TEX_AGP_LEVEL = 0x100000,        // the first one; then one bit for each
};

// Layouts of texels, in the top byte of a texture unit's control word.
enum TexelCode : uint32_t {
    TEXEL_DXT1 = 0x19000000,
    TEXEL_DXT3 = 0x1A000000,
    TEXEL_DXT5 = 0x1B000000,
    TEXEL_XRGB1555 = 0x60000000,
    TEXEL_ARGB1555 = 0x62000000,
    TEXEL_ARGB4444 = 0x63000000,
    TEXEL_ARGB8888 = 0x73000000,
    TEXEL_XRGB8888 = 0x74000000,
};

// Texture units take a pitch as nine bits and how far to shift them.
constexpr uint32_t EncodeTexturePitch(uint32_t pitch) {
    const uint32_t shift = std::min(std::countr_zero(pitch), 15);
    return shift << 9 | pitch >> shift;
}

// Headers of the command stream.
constexpr uint32_t RegWriteHeader = 0x36800000;  // | register; one value follows
constexpr uint32_t VertexPacketHeader = 0xB68A0000;
constexpr uint32_t BlitHeader = 0x968A0000;  // | operation
constexpr uint32_t BlitDataHeader = 0xD68A0000;
constexpr uint32_t PacketCount = 0x62100000;  // | dwords that follow
constexpr uint32_t NopCommandWord = 0x168F0000;

// The contents of all registers, by address.
struct RegisterImage {
    uint32_t words[(RegisterEnd - RegisterStart) / 4];

    uint32_t& operator[](uint32_t address) { return words[(address - RegisterStart) / 4]; }
    uint32_t operator[](uint32_t address) const { return words[(address - RegisterStart) / 4]; }
};
