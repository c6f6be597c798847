// The graphics card from outside: hand-written command words in, pixels out.
#include <ddraw.h>
#include <gtest/gtest.h>
#include <sim.h>

#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <map>

namespace {

using Vector = std::vector<uint32_t>;

// Registers and vertices take plain 32-bit words, so a float travels as its bit pattern and is not
// converted: 1.0f becomes 0x3F800000, not 1.
uint32_t Word(float value) {
    return std::bit_cast<uint32_t>(value);
}

// Keeps the low 32 bits, so the result is a whole address only where pointers have 32 bits.
uint32_t AddressOf(const void* memory) {
    return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(memory));
}

// The reply buffer is as long as the request, because the length tells the driver which form of a
// request it got. It starts zeroed, so words the driver leaves alone read 0. A wrong result of
// ExtEscape is recorded without ending the test, and the reply is still returned.
Vector Escape(Vector request, int expected = 1) {
    Vector reply(request.size());
    const int size = static_cast<int>(request.size() * 4);
    const HDC dc = GetDC(nullptr);
    EXPECT_EQ(ExtEscape(dc, 0x1100, size, reinterpret_cast<const char*>(request.data()), size,
                        reinterpret_cast<char*>(reply.data())),
              expected);
    ReleaseDC(nullptr, dc);
    return reply;
}

// A command stream that is itself the vector of its words. The inherited constructors accept raw
// words, which lets a test write a broken stream, and each builder returns the object so that
// calls can be chained.
struct Words : Vector {
    using Vector::Vector;
    // One register write takes two words, the address merged into a fixed command and then the
    // value. Writes run in stream order, so setting a register again later overrides what State()
    // gave it.
    Words& Set(uint32_t address, uint32_t value) {
        insert(end(), {0x36800000 | address, value});
        return *this;
    }
    // Writes consecutive registers, four bytes apart, with the bits of floats. {0, 63, 0, 63} at
    // 0x8D68 fills 0x8D68, 0x8D6C, 0x8D70 and 0x8D74. A braced list selects this overload, so its
    // integers arrive as floats too.
    Words& Set(uint32_t address, const std::vector<float>& values) {
        for (const float value : values) {
            Set(address, Word(value));
            address += 4;
        }
        return *this;
    }
    // The second word carries the payload's length in words in its low bits: six vertices of four
    // words give 0x62100018. The length must stay below 0x100000, or it would run into the fixed
    // bits.
    Words& Packet(uint32_t header, const Vector& payload) {
        insert(end(), {header, 0x62100000 | static_cast<uint32_t>(payload.size())});
        insert(end(), payload.begin(), payload.end());
        return *this;
    }
    Words& Vertices(const Vector& payload) { return Packet(0xB68A0000, payload); }
    // 12: vertex data in AGP memory, 24: in the process's own.
    void Send(uint32_t command = 12) {
        // Word 4 is the length of the stream in words, word 5 its address, word 6 the process that
        // address belongs to. The stream is emptied afterwards, so the object can be filled anew
        // without sending the old words twice.
        Escape({command, 0, 0, 0, static_cast<uint32_t>(size()), AddressOf(data()), GetCurrentProcessId(), 0, 0, 0});
        clear();
    }
};

// Maps a range of the chip into the process; null when the device refuses it.
uint8_t* MapRange(uint32_t chipAddress, uint32_t value) {
    const HANDLE device = CreateFileA("\\\\.\\zuriz", 0, 0, nullptr, OPEN_EXISTING, FILE_ATTRIBUTE_NORMAL, nullptr);
    EXPECT_NE(device, INVALID_HANDLE_VALUE);
    // The same twelve bytes are input and output. On success the second word, which held the
    // caller's value, holds the address of the mapping in this process.
    uint32_t request[] = {chipAddress, value, 0};
    DWORD returned = 0;
    const BOOL done = DeviceIoControl(device, 0x96002404, request, 12, request, 12, &returned, nullptr);
    // Callers go on using the returned pointer after this, so the mapping has to outlive the
    // handle.
    CloseHandle(device);
    return done ? reinterpret_cast<uint8_t*>(static_cast<uintptr_t>(request[1])) : nullptr;
}

// Set by the constructor of DirectDrawTest and released by its destructor. TestSurface creates its
// surfaces through it, so one can be made only while such a fixture is alive.
IDirectDraw7* DirectDraw;

// GoogleTest builds a new fixture for each test. As the base class it is constructed before the
// surfaces in derived fixtures and destroyed after them, so DirectDraw outlives the surfaces made
// from it.
struct DirectDrawTest : testing::Test {
    DirectDrawTest() {
        Sim::KeepRegisters();
        DirectDrawCreateEx(nullptr, reinterpret_cast<void**>(&DirectDraw), IID_IDirectDraw7, nullptr);
        DirectDraw->SetCooperativeLevel(nullptr, DDSCL_NORMAL);
    }
    ~DirectDrawTest() override { DirectDraw->Release(); }
};

// 64 x 64 pixels of 32 bits.
struct TestSurface {
    IDirectDrawSurface7* surface = nullptr;
    Sim::SurfaceInfo info;
    uint32_t offset, pitch;

    explicit TestSurface(Sim::SurfaceInfo::Kind kind = Sim::SurfaceInfo::OffScreen) {
        const bool isDepth = kind == Sim::SurfaceInfo::Depth;
        DDSURFACEDESC2 description = {.dwSize = sizeof description, .dwFlags = DDSD_CAPS | DDSD_WIDTH | DDSD_HEIGHT};
        description.dwWidth = description.dwHeight = 64;
        description.ddsCaps.dwCaps = (isDepth ? DDSCAPS_ZBUFFER : DDSCAPS_OFFSCREENPLAIN) | DDSCAPS_VIDEOMEMORY;
        if (isDepth) {
            description.dwFlags |= DDSD_PIXELFORMAT;
            description.ddpfPixelFormat = {.dwSize = sizeof(DDPIXELFORMAT), .dwFlags = DDPF_ZBUFFER};
            description.ddpfPixelFormat.dwZBufferBitDepth = 32;
        }
        EXPECT_EQ(DirectDraw->CreateSurface(&description, &surface, nullptr), DD_OK);
        // The lookup knows just the kind, so it must directly follow the creation. When a test
        // adds a surface while color is alive, it relies on getting the new one here.
        info = Sim::FindSurface(kind);
        offset = info.offset;
        pitch = static_cast<uint32_t>(info.pitch);
    }
    ~TestSurface() { surface->Release(); }
    uint32_t At(int x, int y) const { return Sim::SurfacePixel(info, x, y); }
    // The payload is position, offset, pitch, size, value and a fixed last word. The size has rows
    // in the high half and columns in the low half, here 64 of each.
    void Fill(uint32_t value) {
        Words().Packet(0x968A0005, {0, offset, 64 << 16 | pitch, 64 << 16 | 64, value, 0x20000}).Send();
    }
    // Compares the whole word, not just the colour bits. Drawn colours read back with a zero top
    // byte, so white is 0xFFFFFF here even if the vertex said 0xFFFFFFFF.
    int Count(uint32_t value) const {
        int count = 0;
        for (int i = 0; i < 64 * 64; ++i) {
            count += At(i % 64, i / 64) == value;
        }
        return count;
    }
};

struct CardTest : DirectDrawTest {
    TestSurface color, depth{Sim::SurfaceInfo::Depth};
    // Chooses the register words that State() and its relatives build. SetChip must therefore come
    // before them; a test that never calls it gets the words of family 1024.
    bool newer = false;

    // 7 is a chip of family 1024, 16 one of family 2048.
    void SetChip(int index) {
        Sim::SetChip(index);
        newer = index == 16;
    }

    // State for smooth triangles of window vertices: x, y, z, colour.
    Words State() {
        Words words;
        words.Set(0x8B00, 0).Set(0x8B04, newer ? 0x06802040 : 0x00592140).Set(0x8A84, 0x04060000);
        // The units differ: pitches count pixels of four bytes, the colour offset is halved and
        // the depth offset is quartered. A pitch of 256 bytes is written as 64.
        words.Set(0x8B20, 0x0C340000 | color.pitch / 4).Set(0x8B28, color.offset / 2);
        words.Set(0x8B08, (newer ? 0x01800000 : 0x00800000) | depth.pitch / 4).Set(0x8B14, depth.offset / 4);
        // The limits are the last row and column that may be drawn, not counts, so 63 admits all
        // 64.
        words.Set(0x8B64, 63).Set(0x8B68, 63);
        if (newer) {
            words.Set(0x8D68, {0, 63, 0, 63});
        }
        // Describes a vertex of four words: 0xF marks four words as present, and each hexadecimal
        // digit of 0x6210, lowest first, names the slot of one word. The first three go to slots
        // 0, 1 and 2, the colour to slot 6. The word count sits at bit 20 of 0x8AE0. The three
        // values have to agree, or the draw is reported as a fault.
        words.Set(0x8AAC, 0xF).Set(0x8AB0, 0x6210).Set(0x8AE0, 4 << 20).Set(0x8ADC, 0);
        words.Set(0x8AE8, newer ? 0x40000408 : 0x40000008);
        return words;
    }

    // Two triangles that share the diagonal from (x1, y0) to (x0, y1). They run in opposite
    // directions, so a state that culls would lose one of them. Pixel centres lie at whole
    // coordinates and the right and lower borders are left out: 8 to 24 covers pixels 8 to 23,
    // which makes 16 x 16 = 256.
    static Vector Quad(float x0, float y0, float x1, float y1, float z, uint32_t argb) {
        Vector vertices;
        for (const auto& [x, y] : {std::pair{x1, y0}, {x0, y0}, {x0, y1}, {x1, y0}, {x1, y1}, {x0, y1}}) {
            vertices.insert(vertices.end(), {Word(x), Word(y), Word(z), argb});
        }
        return vertices;
    }

    // State for triangles that the chip transforms: x, y, z, nx, ny, nz, colour. The window is 64 pixels square, the
    // matrix the identity of GL.
    Words TransformState() {
        Words words = State();
        // Seven words a vertex now: slots 0 to 2 for the position, 3 to 5 for the normal, 6 for
        // the colour. This relies on the later write winning over the same registers in State().
        words.Set(0x8AAC, 0x7F).Set(0x8AB0, 0x6543210).Set(0x8AE0, 7 << 20).Set(0x8ADC, 1).Set(0x8AE8, 0x40002008);
        if (newer) {
            // Here the matrix maps only z from -1..1 to 0..1, and the scale and offset below do
            // the rest: x = 1 gives 32 + 31.5 = 63.5 on top of the 786432 that this family's
            // offsets carry. A float of that size steps in sixteenths, so the half is kept
            // exactly.
            words.Set(0x95A0, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0.5f, 0, 0, 0, 0.5f, 1});
            words.Set(0x9408, {32, 786432 + 31.5f, -32, 786432 + 31.5f, 1, 0});
        } else {
            // Here the matrix already moves x and y to 0..1, so the scale is the full 64. x = 1
            // gives 1 * 64 - 0.5 = 63.5, and y = 1 gives -64 + 63.5 = -0.5, the upper border. Both
            // families thus place the same corner on the same pixel border. The translation is in
            // the last four values.
            words.Set(0x95A0, {0.5f, 0, 0, 0, 0, 0.5f, 0, 0, 0, 0, 0.5f, 0, 0.5f, 0.5f, 0.5f, 1});
            words.Set(0x9408, {64, -0.5f, -64, 63.5f, 1, 0});
        }
        words.Set(0x9400, 0).Set(0x9404, 8).Set(0x9A00, 0x4000);
        words.Set(0x95E0, {1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0}).Set(0x9610, {1, 0, 0, 0, 1, 0, 0, 0, 1});
        return words;
    }

    // Produces the seven words that TransformState() announces. The normal points along z, so the
    // sign of normalZ alone decides whether the face looks towards the light.
    static Vector ObjectTriangle(std::array<std::array<float, 3>, 3> corners, float normalZ, uint32_t argb) {
        Vector vertices;
        for (const auto& corner : corners) {
            vertices.insert(vertices.end(),
                            {Word(corner[0]), Word(corner[1]), Word(corner[2]), 0, 0, Word(normalZ), argb});
        }
        return vertices;
    }
};

using Corners = std::array<std::array<float, 3>, 3>;
// One triangle larger than the window: its long side runs through (1, 1), so it covers the whole
// square from -1 to 1 and clipping has to remove the rest.
constexpr Corners WholeWindow = {{{-1, -1, 0}, {3, -1, 0}, {-1, 3, 0}}};  // counter-clockwise
// The same triangle with its last two corners exchanged, which reverses its direction and nothing
// else.
constexpr Corners Backwards = {{{-1, -1, 0}, {-1, 3, 0}, {3, -1, 0}}};

// ---- Display driver

TEST(DisplayDriver, AnswersBothFormsOfEachRequest) {
    Sim::SetChip(17, 0x84);
    Sim::SetShareWords(1, 2);
    // The length selects the form. With seven words the chip's numbers come back in words 4 and 5,
    // with eight in words 6 and 7. The other words are 0, so the request isn't echoed.
    EXPECT_EQ(Escape({15, 0, 0, 0, 0, 0, 0}), (Vector{0, 0, 0, 0, 17, 0x84, 0}));
    EXPECT_EQ(Escape({15, 0, 0, 0, 0, 0, 0, 0}), (Vector{0, 0, 0, 0, 0, 0, 17, 0x84}));
    const Vector nothing = Escape({12, 0, 0, 0, 0, 0, 0, 0, 0, 0});
    EXPECT_EQ(nothing[7], 1u);
    EXPECT_EQ(nothing[8], 2u);
    EXPECT_EQ(Escape(Vector{12, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0})[11], 1u);

    Sim::CollectFaults(true);
    // Both a known request of a length that has no form and an unknown request return -1, and each
    // leaves one fault.
    Escape({15, 0, 0, 0, 0}, -1);
    Escape({99, 0, 0, 0}, -1);
    EXPECT_EQ(Sim::TakeFaults().size(), 2u);
    // A forced answer replaces the result, but the request still counts, which is why two are
    // expected below.
    Sim::SetEscapeAnswer(11, 0);
    Escape({11, 0, 0, 0}, 0);
    Sim::ClearEscapeAnswers();
    Escape({11, 0, 0, 0});
    EXPECT_EQ(Sim::EscapeCount(11), 2);
}

TEST(DisplayDriver, MapsTheRegisterWindowAndTheCommandBuffer) {
    const uint8_t* window = MapRange(0, Escape({23, 0, 0, 0, 0, 0})[5]);
    ASSERT_TRUE(window);
    EXPECT_TRUE(window[0x85CF] & 0x80);
    const Vector buffer = Escape({21, 0, 0, 0, 4 << 20, 0, 0});
    uint8_t* memory = MapRange(buffer[5], buffer[6]);
    ASSERT_TRUE(memory);
    // Request 18 turns a pointer into the mapping back into the chip's address, and it does so
    // inside the buffer as well: 64 bytes in gives 64 more.
    EXPECT_EQ(Escape({18, 0, 0, 0, AddressOf(memory + 64), 0})[5], buffer[5] + 64);
    // The value belongs to the start of the buffer. With an address 16 bytes further the device
    // refuses, and MapRange returns null.
    EXPECT_FALSE(MapRange(buffer[5] + 16, buffer[6]));

    Sim::KeepRegisters();
    // The window was mapped from chip address 0, so a register written through the stream shows up
    // at its own address as an offset.
    Words().Set(0x8B64, 63).Send();
    uint32_t value;
    memcpy(&value, window + 0x8B64, 4);
    EXPECT_EQ(value, 63u);
}

// ---- 2D engine

TEST_F(CardTest, CopiesAndFiltersRectangles) {
    TestSurface target;
    const uint32_t pitch = color.pitch, size = 2 << 16 | 2;
    color.Fill(0x00204060);
    target.Fill(0);
    // Positions have x in the high half.
    Words().Packet(0x968A0005, {3 << 16 | 5, color.offset, 64 << 16 | pitch, 1 << 16 | 4, 0x00402060, 0x20000}).Send();
    EXPECT_EQ(color.Count(0x00402060), 4);
    EXPECT_EQ(color.At(6, 5), 0x00402060u);
    // Copies 2 x 2 pixels from (3, 4) to (1, 2). Only the lower source row was recoloured, so (1,
    // 2) gets the colour of (3, 4) and (2, 3) that of (4, 5). Swapped halves of a position would
    // show at once.
    Words()
        .Packet(0x968A0001, {color.offset, pitch, 3 << 16 | 4, 1 << 16 | 2, target.offset, pitch, size, 0x2CC00})
        .Send();
    EXPECT_EQ(target.At(1, 2), 0x00204060u);
    EXPECT_EQ(target.At(2, 3), 0x00402060u);
    EXPECT_EQ(target.Count(0), 64 * 64 - 4);

    // Two rows become one: rows 4 and 5 of the source.
    Words().Packet(0x968A0001, {color.offset, pitch, 0, 0, target.offset, pitch, 4 << 16 | 8, 0x20088}).Send();
    // The mean of 0x204060 and 0x402060, taken for each channel: (0x20 + 0x40) / 2 = 0x30. Column
    // 7 lies beyond the four recoloured pixels, so both of its rows are equal and the mean changes
    // nothing.
    EXPECT_EQ(target.At(3, 2), 0x00303060u);
    EXPECT_EQ(target.At(7, 2), 0x00204060u);

    // Texels in the stream.
    Words()
        .Packet(0x968A0001, {0, 8, 0, 9 << 16 | 9, target.offset, 64 << 16 | pitch, size, 0x2CC10})
        .Packet(0xD68A0000, {1, 2, 3, 4})
        .Send();
    // The source pitch of 8 bytes is two texels, so 1 and 2 form the first row and 3 and 4 the
    // second, placed from (9, 9) on.
    EXPECT_EQ(target.At(10, 9), 2u);
    EXPECT_EQ(target.At(9, 10), 3u);
}

// ---- Strict rules

TEST_F(CardTest, ReportsWhatTheDriverNeverSends) {
    const Vector vertex = {0, 0, 0, 0};
    // 65 rows, one more than the surface has. With the limit of 63 the last would be clipped; the
    // case that uses this raises the limit to 100 so that it gets through.
    const auto beyond = Quad(0, 0, 64, 65, 0, 0);
    // Each stream breaks one rule, paired with a part of the message expected for it. Some break a
    // count: a packet that announces five words and holds one, or three indices in one word, which
    // has room for two.
    const std::pair<const char*, Words> cases[] = {
        {"unknown or broken command word 0x12345678", {0x12345678}},
        {"unknown or broken command word", {0xB68A0000, 0x62100005, 0}},
        {"register 0x00008AD4 is never written on family 1024", Words().Set(0x8AD4, 0)},
        {"register 0x00008AC4 is never written", Words().Set(0x8AC4, 0)},
        {"5 words of vertices with 4 each", State().Vertices({0, 0, 0, 0, 0})},
        {"4 vertices end in the middle", State().Vertices(Vector(16))},
        {"of which 0x00000007 are present", State().Set(0x8AAC, 7).Vertices(vertex)},
        {"goes to slot 1", State().Set(0x8AB0, 0x1210).Vertices(vertex)},
        {"a vertex has no place", State().Vertices({Word(NAN), 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0})},
        {"lies outside its surface", State().Set(0x8B64, 100).Vertices(beyond)},
        {"is no pixel of a live surface", State().Set(0x8B28, 0x3000000).Vertices(Vector(12))},
        {"fill outside every live surface",
         Words().Packet(0x968A0005, {0, color.offset, color.pitch, 30000 << 16 | 64, 0, 0x20000})},
        {"2D operation 3", Words().Packet(0x968A0003, {0})},
        {"no indices", Words().Set(0x8AD0, 1).Set(0x8B00, 0)},
        {"3 indices in 1 words", State().Set(0x8AE0, 4 << 20 | 3).Set(0x8AD0, 1).Vertices({0})},
        {"texels without", Words().Packet(0xD68A0000, {0})},
        {"are not in AGP memory", State().Set(0x8AC0, 0x42000000).Set(0x8AC8, 12).Set(0x8AD0, 0)},
        {"vertices outside every live surface", State().Set(0x8AC0, 4096).Set(0x8AC8, 12).Set(0x8AD0, 0)},
    };
    Sim::SetChip(7);
    Sim::CollectFaults(true);
    // Taken by value, because the table is constant and Send empties the stream.
    for (auto [text, words] : cases) {
        words.Send();
        const auto faults = Sim::TakeFaults();
        // Exactly one fault: the error must be noticed and must not set off further messages.
        // TakeFaults also has to leave nothing behind for the next case.
        ASSERT_EQ(faults.size(), 1u) << text;
        EXPECT_NE(faults[0].find(text), std::string::npos) << faults[0];
    }
}

// What was sent before another program took the screen is drawn, what was on its way is dropped. After that a driver
// can know.
TEST_F(CardTest, DrawsNothingWhileAnotherProgramHasTheScreen) {
    Sim::SetEngineDelayed(0);
    Sim::CollectFaults(true);
    color.Fill(1);
    Sim::SetScreenOwnedByOther(true);
    EXPECT_EQ(color.Count(1), 64 * 64);
    color.Fill(2);
    // The engine is delayed, so what is still waiting has to be run to its end before faults or
    // pixels say anything about the fill.
    Sim::FinishEngine();
    EXPECT_TRUE(Sim::TakeFaults().empty());
    color.Fill(3);
    Sim::FinishEngine();
    EXPECT_EQ(Sim::TakeFaults().size(), 1u);
    EXPECT_EQ(color.Count(1), 64 * 64);
}

// ---- Fragments

TEST_F(CardTest, AppliesEachFragmentOperation) {
    struct Case {
        const char* name;
        // Writes added after those of State(), so they replace its values. The map keeps one value
        // per register and sends them in order of address, not in the order written in the table.
        std::map<uint32_t, uint32_t> registers;
        uint32_t expected;
    };
    // The fragment has alpha 0x80, about one half. With source alpha, red becomes (200 * 128 + 64
    // * 127) / 255, about 132 or 0x84. Adding one and one takes red beyond 255, where it stops,
    // and subtracting takes blue below 0, where it stops too.
    constexpr uint32_t Before = 0x406080, Fragment = 0x80C86432;
    constexpr uint32_t DepthTest = 0x180000;
    // Rebuilds the whole depth register, because the function shares a word with the format and
    // the pitch. It reads newer, so the table of cases has to be made after SetChip, inside the
    // loop.
    const auto depthFunction = [&](uint32_t function) {
        return (newer ? 0x01800000 : 0x00800000) | function << 16 | depth.pitch / 4;
    };
    for (const int chip : {7, 16}) {
        SetChip(chip);
        const Case cases[] = {
            {"plain", {}, 0xC86432},
            {"source alpha", {{0x8B00, 2}, {0x8B5C, 0x100054}}, 0x846259},
            {"one and one", {{0x8B00, 2}, {0x8B5C, 0x100011}}, 0xFFC4B2},
            {"subtract", {{0x8B00, 2}, {0x8B5C, 0x1100011}}, 0x880400},
            {"maximum", {{0x8B00, 2}, {0x8B5C, 0x2100011}}, 0xC86480},
            {"minimum", {{0x8B00, 2}, {0x8B5C, 0x3100011}}, 0x406032},
            {"constant colour", {{0x8B00, 2}, {0x8B5C, 0x1000D0}, {0x8B60, 0x00FF8000}}, 0x403000},
            {"exclusive or", {{0x8B20, 0x06340000 | color.pitch / 4}}, 0x8804B2},
            {"colour mask", {{0x8B04, 0x00596140}, {0x8B24, 0x00FF00}}, 0x406480},
            {"alpha passes", {{0x8B00, 0x20000}, {0x8B18, 0x047F0000}}, 0xC86432},
            {"alpha fails", {{0x8B00, 0x20000}, {0x8B18, 0x04800000}}, Before},
            {"nearer", {{0x8B00, DepthTest}, {0x8B08, depthFunction(1)}}, 0xC86432},
            {"not farther", {{0x8B00, DepthTest}, {0x8B08, depthFunction(4)}}, Before},
            {"not equal", {{0x8B00, DepthTest}, {0x8B08, depthFunction(2)}}, Before},
            {"fog", {{0x8B00, 8}, {0x8B04, 0x02592140}, {0x8B3C, 0x0400FF00}, {0x8AB0, 0x7210}}, 0x80FF80},
        };
        for (const Case& row : cases) {
            color.Fill(Before);
            depth.Fill(0x1F80000);  // 0.5
            Words words = State();
            for (const auto& [address, value] : row.registers) {
                words.Set(address, value);
            }
            // The fog case has no colour word: white, with half of the fog.
            words.Vertices(Quad(8, 8, 24, 24, 0.25f, Fragment)).Send();
            // A fragment that passes changes exactly the 16 x 16 pixels of the quad; one that
            // fails must leave all 4096 pixels as they were.
            EXPECT_EQ(color.Count(row.expected), row.expected == Before ? 64 * 64 : 256) << row.name << " on " << chip;
        }
    }
}

TEST_F(CardTest, KeepsDepthAndStencilInOneWord) {
    for (const int chip : {7, 16}) {
        SetChip(chip);
        const uint32_t format = (newer ? 0x01F00000 : 0x00B00000) | depth.pitch / 4;
        depth.Fill(0x12345678);
        // A clear of the stencil alone replaces the top byte as far as the mask allows.
        State()
            .Set(0x8B00, 0x500000)
            .Set(0x8B04, 0x00592940)
            .Set(0x8B0C, 0x0F000000)
            .Set(0x8B08, format)
            .Set(0x8B50, 0x070055FF)
            .Set(0x8B54, 0x00222000)
            .Vertices(Quad(0, 0, 64, 64, 1, 0))
            .Send();
        // The top byte was 0x12, the new value is 0x55 and the mask 0x0F: (0x12 & 0xF0) | (0x55 &
        // 0x0F) = 0x15. The 24 bits of depth below it stay.
        EXPECT_EQ(depth.Count(0x15345678), 64 * 64);

        // Stencil equal to 0x15; incremented where the depth test passes, inverted where it fails.
        const auto draw = [&](float z) {
            State()
                .Set(0x8B00, 0x580000)
                .Set(0x8B08, format | 1 << 16)
                .Set(0x8B50, 0x020015FF)
                .Set(0x8B54, 0xFF053000)
                .Vertices(Quad(0, 0, 64, 64, z, 0xFFFFFFFF))
                .Send();
        };
        color.Fill(0);
        // Depth 1 is farther than the stored 0x345678, so the depth test fails: 0x15 is inverted
        // to 0xEA, and neither depth nor colour is written.
        draw(1);
        EXPECT_EQ(depth.Count(0xEA345678), 64 * 64);
        EXPECT_EQ(color.Count(0), 64 * 64);
        // Stencil 0x15 over a depth of 1. Drawing at 0.5 then passes both tests: the stencil goes
        // up to 0x16 and the depth becomes 0x7E0000, which is 0.5 in this format.
        depth.Fill(0x15800000);
        draw(0.5f);
        EXPECT_EQ(depth.Count(0x167E0000), 64 * 64);
        EXPECT_EQ(color.Count(0xFFFFFF), 64 * 64);
        draw(0.25f);  // the stencil has changed
        EXPECT_EQ(depth.Count(0x167E0000), 64 * 64);
    }
}

// ---- Primitives

TEST_F(CardTest, TouchesEachPixelOfAMeshOnce) {
    color.Fill(0);
    Words words = State();
    // Adds each fragment to what is there. A pixel missed along a shared edge stays 0 and one
    // drawn twice becomes 0x020202, so both errors lower the count of 0x010101.
    words.Set(0x8B00, 2).Set(0x8B5C, 0x100011);
    // A grid of 8 x 8 fields with crooked inner corners, each cut into two triangles.
    const auto corner = [](int i, int j) {
        const bool inner = i % 8 && j % 8;
        return std::array{static_cast<float>(i * 8) + (inner ? static_cast<float>(i * 37 % 11) / 3 - 1.6f : 0),
                          static_cast<float>(j * 8) + (inner ? static_cast<float>(j * i * 29 % 13) / 4 - 1.5f : 0)};
    };
    Vector vertices;
    for (int field = 0; field < 64; ++field) {
        const int i = field % 8, j = field / 8;
        for (const auto& [x, y] : {corner(i, j), corner(i + 1, j), corner(i, j + 1), corner(i + 1, j),
                                   corner(i + 1, j + 1), corner(i, j + 1)}) {
            vertices.insert(vertices.end(), {Word(x), Word(y), 0, 0x00010101});
        }
    }
    words.Vertices(vertices).Send();
    EXPECT_EQ(color.Count(0x010101), 64 * 64);

    // An outline whose corners lie on pixel centres; a line and a point whose vertices lie between pixels.
    color.Fill(0);
    const float low = 8, high = 20;
    vertices.clear();
    for (const auto& [x, y] : {std::pair{low, low},
                               {high, low},
                               {high, low},
                               {high, high},
                               {high, high},
                               {low, high},
                               {low, high},
                               {low, low}}) {
        vertices.insert(vertices.end(), {Word(x), Word(y), 0, 0x00010101});
    }
    State().Set(0x8B00, 2).Set(0x8B5C, 0x100011).Set(0x8AE8, 0x40000004).Vertices(vertices).Send();
    // Each of the four lines draws 12 pixels and leaves out its last one, which the next line
    // begins with. Otherwise the corners would be added twice and drop out of the count.
    EXPECT_EQ(color.Count(0x010101), 4 * 12);
    color.Fill(0);
    State().Set(0x8AE8, 0x40000004).Vertices({Word(63.5f), Word(7.5f), 0, 7, Word(-0.5f), Word(7.5f), 0, 7}).Send();
    EXPECT_EQ(color.Count(7), 64);
    State().Set(0x8AE8, 0x10000000).Vertices({Word(7.5f), Word(55.5f), 0, 8}).Send();
    // On a tie at half a pixel, x goes to the right, from 7.5 to 8, and y goes up, from 55.5 to
    // 55.
    EXPECT_EQ(color.At(8, 55), 8u);
}

TEST_F(CardTest, DrawsPointsAndOutlinesOfFamily2048) {
    SetChip(16);
    color.Fill(0);
    State().Set(0x8AE8, 0x10000400).Set(0x8D78, {4, 1, 64}).Vertices({Word(20), Word(20), 0, 0xFFFFFFFF}).Send();
    EXPECT_EQ(color.Count(0xFFFFFF), 16);
    color.Fill(0);
    const Vector triangle = {Word(8), Word(8), 0, 7, Word(24), Word(8), 0, 7, Word(8), Word(24), 0, 7};
    State().Set(0x8A84, 0x04040000).Vertices(triangle).Send();
    // The same three vertices as an outline. Each edge spans 16 pixels along its longer axis, the
    // slanted one included, and shared corners are drawn once or with the same colour.
    EXPECT_EQ(color.Count(7), 3 * 16);
    color.Fill(0);
    // A stipple of every second pixel.
    State()
        .Set(0x8B04, 0x068020C0)
        .Set(0x8B38, 0x55558000)
        .Set(0x8AE8, 0x40000404)
        .Vertices({Word(8), Word(8), 0, 7, Word(24), Word(8), 0, 7})
        .Send();
    EXPECT_EQ(color.Count(7), 8);
}

// ---- Transform and lighting

TEST_F(CardTest, TransformsLightsAndClips) {
    for (const int chip : {7, 16}) {
        SCOPED_TRACE(chip);
        SetChip(chip);
        const auto draw = [&](Words words, const Corners& corners, float normalZ, uint32_t argb) {
            color.Fill(0);
            words.Vertices(ObjectTriangle(corners, normalZ, argb)).Send();
        };
        // The window's corners lie on pixel borders; what is outside is cut away.
        draw(TransformState(), WholeWindow, 1, 0xFFFF8000);
        EXPECT_EQ(color.Count(0xFF8000), 64 * 64);
        draw(TransformState(), {{{-0.5f, -0.5f, 0}, {0.5f, -0.5f, 0}, {0, 0.5f, 0}}}, 1, 0xFFFF8000);
        EXPECT_EQ(color.At(32, 32), 0xFF8000u);
        // Half of a base of 32 pixels times a height of 32 pixels.
        EXPECT_EQ(color.Count(0xFF8000), 512);
        // z = 1.5 becomes 0.5 * 1.5 + 0.5 = 1.25, beyond the far limit of 1, so nothing may
        // remain.
        draw(TransformState(), {{{-1, -1, 1.5f}, {3, -1, 1.5f}, {-1, 3, 1.5f}}}, 1, 0xFFFF8000);
        EXPECT_EQ(color.Count(0), 64 * 64);

        // Culling of what runs clockwise, then the reverse.
        const auto culling = [&] { return TransformState().Set(0x8B00, 0x800).Set(0x9404, 0); };
        draw(culling(), WholeWindow, 1, 0xFFFFFFFF);
        EXPECT_EQ(color.Count(0xFFFFFF), 64 * 64);
        draw(culling(), Backwards, 1, 0xFFFFFFFF);
        EXPECT_EQ(color.Count(0), 64 * 64);
        // The top bit of 0x8AE8 reverses which direction is culled, so the triangle that just
        // vanished is drawn.
        draw(culling().Set(0x8AE8, 0xC0002008), Backwards, 1, 0xFFFFFFFF);
        EXPECT_EQ(color.Count(0xFFFFFF), 64 * 64);

        // One directional light along z, white, on a half grey material.
        const auto light = [&](uint32_t control) {
            Words words = TransformState();
            words.Set(0x9400, control).Set(0x9A00, 0xAAA00401).Set(0x9A04, 0x80000000);
            // Material times light is on a scale of 255: 127.5 is one half and reads back as 0x80.
            // The vertex colour is 0 in these draws, so what appears comes from the material.
            words.Set(0x9A10, {127.5f, 127.5f, 127.5f}).Set(0x9A1C, 0xFF);
            words.Set(0x9A60, {0, 127.5f, 0}).Set(0x9A6C, 0xFF);
            if (newer) {
                // The direction is three registers in a row on family 2048, but on family 1024 its
                // parts lie eight bytes apart and need separate writes. The light's colour has a
                // different address as well.
                words.Set(0x9B0C, {0, 0, 1}).Set(0x9B30, {1, 1, 1});
            } else {
                words.Set(0x9B18, Word(0)).Set(0x9B20, Word(0)).Set(0x9B28, Word(1)).Set(0x9B48, {1, 1, 1});
            }
            return words;
        };
        draw(light(0x86), WholeWindow, 1, 0);
        EXPECT_EQ(color.Count(0x808080), 64 * 64);
        // The normal points away from the light, so the product is negative and counts as 0.
        draw(light(0x86), WholeWindow, -1, 0);
        EXPECT_EQ(color.Count(0), 64 * 64);
        // Two-sided, front faces counter-clockwise: they take the second material, the others the first.
        draw(light(0x9F), WholeWindow, 1, 0);
        EXPECT_EQ(color.Count(0x008000), 64 * 64);
        // With two sides the normal is reversed for the back, so -1 faces the light here, where
        // the one-sided draw above stayed black.
        draw(light(0x9F), Backwards, -1, 0);
        EXPECT_EQ(color.Count(0x808080), 64 * 64);
    }
}

// ---- Textures

struct TextureTest : CardTest {
    TestSurface texture;
    uint32_t white = 0xFFFFFFFF;

    // A quad over the whole surface with the texture from (0, 0) to (s, t), through one stage: colour and alpha words
    // of family 1024, or the four words of family 2048.
    Words TexturedState(const Vector& stage, uint32_t control, uint32_t size, uint32_t filter = 0) {
        Words words = State();
        words.Set(0x8B00, 0x1600).Set(0x8B04, newer ? 0x06822040 : 0x005B2140);
        words.Set(0x8BA0, control | (newer ? 1 : 4)).Set(0x8BA4, filter).Set(0x8BA8, size);
        words.Set(0x8BB8, texture.offset).Set(0x8BE8, PitchCode(texture.pitch) << 16 | PitchCode(texture.pitch));
        if (newer) {
            words.Set(0x8DB0, stage[0] | 0x101)
                .Set(0x8DB4, stage[1])
                .Set(0x8DF0, stage[2] | 0x101)
                .Set(0x8DF4, stage[3]);
            words.Set(0x8DB8, 0).Set(0x8DBC, 0x8080).Set(0x8DF8, 0).Set(0x8DFC, 0x8080);
        } else {
            words.Set(0x8D34, stage[0]).Set(0x8D44, stage[1]);
        }
        // Seven words a vertex: the position in slots 0 to 2, 1/w in slot 3, the colour in slot 6
        // and the texture coordinates in slots 8 and 9. TexturedQuad writes them in this order.
        return words.Set(0x8AAC, 0x7F).Set(0x8AB0, 0x9863210).Set(0x8AE0, 7 << 20);
    }

    // Splits the pitch into an odd factor and a power of two, with the exponent from bit 9 up: 256
    // gives 8 << 9 | 1 = 0x1001, 320 gives 6 << 9 | 5 = 0xC05. The pitch must not be 0, and its
    // odd factor has to fit into nine bits.
    static uint32_t PitchCode(uint32_t pitch) {
        const auto zeros = static_cast<uint32_t>(std::countr_zero(pitch));
        return zeros << 9 | pitch >> zeros;
    }

    // The corners lie half a pixel outside the outer pixel centres, so pixel x samples at (x +
    // 0.5) / 64 of the range and never on a texel border at the edge. As in Quad, the two
    // triangles run in opposite directions.
    static Vector TexturedQuad(float s, float t, uint32_t argb, float inverseW = 1) {
        Vector vertices;
        for (const auto& [x, y] : {std::pair{1.0f, 0.0f}, {0, 0}, {0, 1}, {1, 0}, {1, 1}, {0, 1}}) {
            vertices.insert(vertices.end(), {Word(x * 64 - 0.5f), Word(y * 64 - 0.5f), 0, Word(inverseW), argb,
                                             Word(x * s), Word(y * t)});
        }
        return vertices;
    }

    // The same environments as words of both families.
    Vector Replace() const {
        return newer ? Vector{0x1002000, 0xC008080, 0x1002000, 0xC008080} : Vector{0x60510500, 0x60C43000};
    }
    Vector Modulate() const {
        return newer ? Vector{0x2000, 0xA068080, 0x2000, 0xA068080} : Vector{0x50560500, 0x50D83000};
    }
    Vector Decal() const {
        return newer ? Vector{0x1006000, 0xAE686A6, 0x1002000, 0xA008080} : Vector{0x61469401, 0x50C43000};
    }
    Vector Add() const {
        return newer ? Vector{0x1016000, 0xAC08680, 0x2000, 0xA068080} : Vector{0x51810500, 0x50D83000};
    }
    // GL_COMBINE of the texture and the primary colour: signed sum, dot product.
    Vector AddSigned() const {
        return newer ? Vector{0x1017000, 0xCC08380, 0x1002000, 0xA008080}
                     : Vector{((0x18u << 18 | 0x0C) << 8) | 0x10001, 0x50C43000};
    }
    Vector Dot3() const {
        return newer ? Vector{0xCC112000, (6u << 9 | 3) << 16 | 0x8000, 0x1002000, 0xA008080}
                     : Vector{(0x18u << 6 | 0x0C) << 20 | 0x10503, 0x50C43000};
    }
};

constexpr uint32_t RepeatWrap = 0x30000, EdgeWrap = 0x300000;

TEST_F(TextureTest, CombinesTexelsAndColours) {
    for (const int chip : {7, 16}) {
        SCOPED_TRACE(chip);
        SetChip(chip);
        texture.Fill(0x80C86432);
        const uint32_t control = 0x73000000 | RepeatWrap, size = 1 << 24 | 4 << 12 | 4;
        // Texture and vertex colour are uniform, so the surface must be too; only then does one
        // pixel stand for the result.
        const auto draw = [&](const Vector& stage, uint32_t argb) {
            color.Fill(0);
            TexturedState(stage, control, size).Vertices(TexturedQuad(1, 1, argb)).Send();
            EXPECT_EQ(color.Count(color.At(0, 0)), 64 * 64);
            return color.At(0, 0);
        };
        EXPECT_EQ(draw(Replace(), 0xFF00FF00), 0xC86432u);
        EXPECT_EQ(draw(Modulate(), 0xFF808080), 0x643219u);
        // The texel's alpha of 0x80 mixes it with the vertex colour: blue is (50 * 128 + 255 *
        // 127) / 255, about 152 or 0x98.
        EXPECT_EQ(draw(Decal(), 0xFF0000FF), 0x643298u);
        EXPECT_EQ(draw(Add(), 0xFF0080FF), 0xC8E4FFu);
        // The sum less one half: red 0xC8 + 0 - 0x80 = 0x48, blue 0x32 + 0xFF - 0x80 = 0xB1.
        EXPECT_EQ(draw(AddSigned(), 0xFF0080FF), 0x4864B1u);
        texture.Fill(0xFFFF8080);
        EXPECT_EQ(draw(Dot3(), 0xFFFF8080), 0xFFFFFFu);
    }
}

TEST_F(TextureTest, FiltersWrapsAndMasks) {
    SetChip(7);
    // Two columns of texels, black and white, in a texture of 2 x 1.
    texture.Fill(0xFF000000);
    Words().Packet(0x968A0005, {1 << 16 | 0, texture.offset, texture.pitch, 64 << 16 | 1, white, 0x20000}).Send();
    const uint32_t size = 2 << 12 | 1;
    color.Fill(7);
    TexturedState(Replace(), 0x73000000 | RepeatWrap, size).Vertices(TexturedQuad(2, 1, white)).Send();
    // Two repeats of two texels make four bands of 16 pixels: black, white, black, white.
    EXPECT_EQ(color.Count(0xFFFFFF), 32 * 64);
    EXPECT_EQ(color.At(15, 0), 0u);
    EXPECT_EQ(color.At(16, 0), 0xFFFFFFu);
    EXPECT_EQ(color.At(32, 0), 0u);
    // Linear filters, clamped: level at the edges, a ramp between.
    TexturedState(Replace(), 0x73000000 | EdgeWrap, size, 0x48000).Vertices(TexturedQuad(1, 1, white)).Send();
    EXPECT_EQ(color.At(15, 0), 0u);
    // Pixel 32 samples at 32.5 / 64 * 2 - 0.5 = 0.516 between the two texel centres, and 0.516 *
    // 255 is about 131 or 0x83. Pixels 15 and 48 lie just outside the centres, where clamping
    // keeps the plain colour.
    EXPECT_EQ(color.At(32, 0) & 0xFF, 0x83u);
    EXPECT_EQ(color.At(48, 0), 0xFFFFFFu);
    // As a mask: transparent texels leave the surface alone, and no stage sees the others.
    texture.Fill(0);
    Words().Packet(0x968A0005, {1 << 16 | 0, texture.offset, texture.pitch, 64 << 16 | 1, white, 0x20000}).Send();
    color.Fill(7);
    TexturedState(Replace(), 0x73000000 | RepeatWrap, size)
        .Set(0x8B00, 0x1400)
        .Set(0x8B04, 0x10592140)
        .Vertices(TexturedQuad(1, 1, 0xFF123456))
        .Send();
    EXPECT_EQ(color.Count(7), 32 * 64);
    // The opaque half shows the vertex colour, although the stage is set to replace it with the
    // texel.
    EXPECT_EQ(color.Count(0x123456), 32 * 64);
}

TEST_F(TextureTest, TakesTheLevelThatFitsAndReadsBlocks) {
    SetChip(16);
    TestSurface smaller;
    texture.Fill(0xFF111111);
    smaller.Fill(0xFF222222);
    // A texture of 64 texels four times over 64 pixels: its third level; here each level has a surface.
    const auto draw = [&](float times) {
        TexturedState(Replace(), 0x73000200 | RepeatWrap, 1 << 24 | 64 << 12 | 64, 0x10000)
            .Set(0x8BBC, texture.offset)
            .Set(0x8BC0, smaller.offset)
            .Set(0x8BEC, PitchCode(smaller.pitch) << 16)
            .Vertices(TexturedQuad(times, times, white))
            .Send();
        return color.At(20, 20);
    };
    EXPECT_EQ(draw(1), 0x111111u);
    // Four texels fall on a pixel, and log2(4) = 2 picks the third offset. At 64 times it would be
    // level 6, but the choice stops at the last level given.
    EXPECT_EQ(draw(4), 0x222222u);
    EXPECT_EQ(draw(64), 0x222222u);

    // One block of compressed colours: red and blue, a third of the way between them, and so on.
    Words()
        .Packet(0x968A0001, {0, 8, 0, 0, texture.offset, texture.pitch, 1 << 16 | 2, 0x2CC10})
        .Packet(0xD68A0000, {0x001FF800, 0xE4E4E4E4})
        .Send();
    TexturedState(Replace(), 0x19000000 | RepeatWrap, 1 << 24 | 4 << 12 | 4).Vertices(TexturedQuad(1, 1, white)).Send();
    // 0xF800 is pure red and 0x001F pure blue in five, six and five bits. 0xE4 gives the four
    // texels of a row the codes 0, 1, 2 and 3, each 16 pixels wide here. Code 2 is two thirds of
    // the first colour and one third of the second: 170 and 85, or 0xAA0055.
    EXPECT_EQ(color.At(0, 0), 0xFF0000u);
    EXPECT_EQ(color.At(16, 63), 0x0000FFu);
    EXPECT_EQ(color.At(32, 0), 0xAA0055u);
}

TEST_F(TextureTest, TakesOnlyUnitsWhoseWordsFitTogether) {
    SetChip(7);
    const uint32_t control = 0x73000000 | RepeatWrap, size = 4 << 12 | 4;
    const struct {
        const char* name;
        uint32_t address, value;
    } cases[] = {
        {"no layout of texels", 0x8BA0, 4 | RepeatWrap},
        {"no wrapping along s", 0x8BA0, 0x73020004},
        {"an address without a surface", 0x8BB8, 0x7F00000},
        {"more rows than the surface has", 0x8BA8, 4 << 12 | 2048},
        {"rows that the surface doesn't have", 0x8BE8, PitchCode(32) << 16},
        {"the wrong memory", 0x8BA4, 0x100000},
        {"a bias that isn't enabled", 0x8BA4, 0x200},
        {"a mask by one enable only", 0x8B00, 0x1400},
        {"a stage that reads the second unit", 0x8D34, 0x70510500},
        {"no coordinates", 0x8AB0, 0x0BA63210},
    };
    Sim::CollectFaults(true);
    for (const auto& wrong : cases) {
        TexturedState(Replace(), control, size)
            .Set(wrong.address, wrong.value)
            .Vertices(TexturedQuad(1, 1, white))
            .Send();
        EXPECT_EQ(Sim::TakeFaults().size(), 1u) << wrong.name;
    }
    // The unspoiled state draws without a fault, which shows that the faults above came from the
    // changed words and that none of them lingers.
    TexturedState(Replace(), control, size).Vertices(TexturedQuad(1, 1, white)).Send();
    EXPECT_EQ(Sim::TakeFaults().size(), 0u);
}

// ---- Buffers and delay

TEST_F(CardTest, DrawsFromBuffersAndByIndices) {
    Vector vertices = Quad(0, 0, 64, 64, 0, 0x00123456);
    for (const int chip : {7, 16}) {
        SetChip(chip);
        color.Fill(0);
        const uint32_t bytes = static_cast<uint32_t>(vertices.size()) * 4;
        Words words = State();
        words.Set(0x8AC0, AddressOf(vertices.data()));
        // Family 2048 takes the number of vertices beside their size in 0x8AE0, family 1024 the
        // number of words, 6 * 4 = 24, in 0x8AC8. The write to 0x8AD0 starts the draw and so must
        // come last; it holds the 96 bytes shifted left by two.
        words.Set(newer ? 0x8AE0 : 0x8AC8, newer ? 4 << 20 | 6 : 0x40000000 | 24).Set(0x8AD0, bytes << 2).Send(24);
        EXPECT_EQ(color.Count(0x123456), 64 * 64);

        color.Fill(0);
        const Vector buffer = Escape({21, 0, 0, 0, 4096, 0, 0});
        memcpy(MapRange(buffer[5], buffer[6]), vertices.data(), bytes);
        State()
            .Set(0x8AC0, buffer[5])
            .Set(0x8AE0, 4 << 20 | 3)
            .Set(0x8AD0, 1)
            .Vertices({1 << 16 | 0, 0xFFFF0000 | 2})
            .Send();
        EXPECT_EQ(color.At(0, 0), 0x123456u);
        // The indices are 0, 1 and 2, two to a word with the lower half first; the 0xFFFF only
        // fills the last word and is not used. They draw the first triangle of the quad, and this
        // pixel lies in the second.
        EXPECT_EQ(color.At(63, 63), 0u);
    }
}

TEST_F(CardTest, DelayedEngineWorksWhileTheProgramWaits) {
    color.Fill(0);
    Sim::SetEngineDelayed(1);
    Vector vertices = Quad(0, 0, 64, 64, 0, 7);
    Words words = State();
    // Each register write is two words, hence the half, and three more writes follow below. It has
    // to be counted before Send, which empties the stream.
    const int commands = static_cast<int>(words.size()) / 2 + 3;
    words.Set(0x8AC0, AddressOf(vertices.data())).Set(0x8AC8, 0x40000018).Set(0x8AD0, 96 << 2).Send(24);
    std::fill(vertices.begin(), vertices.end(), 0);  // the engine has its own copy
    int waits = 0;
    // Each Sleep lets the engine finish one command, so the pixels appear after as many waits as
    // there are commands. The limit ends the loop if they never do, and the comparison below then
    // fails.
    for (; color.Count(7) == 0 && waits < 1000; ++waits) {
        Sleep(0);
    }
    EXPECT_EQ(waits, commands);
    Words().Packet(0x968A0005, {0, color.offset, color.pitch, 64 << 16 | 64, 8, 0x20000}).Send();
    EXPECT_EQ(color.Count(8), 0);
    // Request 11 returns only when the engine has caught up, so the fill that was still pending a
    // line earlier is now visible.
    Escape({11, 0, 0, 0});
    EXPECT_EQ(color.Count(8), 64 * 64);
}

}  // namespace
