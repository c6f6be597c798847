// A context that the processor draws for, into buffers in plain memory. For tests that are linked with the driver's
// objects.
#pragma once

#include <cstring>
#include <deque>
#include <memory>
#include <vector>

#include "context/context.h"
#include "device/device.h"
#include "device/hw_context.h"
#include "glcore/glcore.h"
#include "icd/exports.h"
#include "support/test_window.h"

struct SoftwareOptions {
    // Tests name only the fields they change, and designated initializers must keep the order in
    // which the fields stand here.
    int width = 64, height = 64;
    int colorBits = 32;  // 8888; 16 is 565, 24 is 888, 8 is 332
    bool rgba = true;
    bool doubleBuffer = true;
    int depthBits = 24, stencilBits = 8;  // beside 16 bits of depth stencil values have a buffer of their own
    bool topDown = true;                  // like a window; bitmaps may run from the bottom
};

// The memory of a buffer. It can be reached only while the buffer is locked, and whoever writes beside it is found out.
class GuardedPixels {
public:
    // The member width counts bytes, the parameter pixels. With 64 pixels of 32 bits a row has 256
    // bytes, and the pitch is 256 + 64, rounded up to a multiple of 4: 320. The members are
    // initialized in the order of their declaration, so width must stay before pitch and pitch
    // before bytes.
    GuardedPixels(BufferRecord& record, int width, int height, int bits)
        : record(record),
          width(size_t(width) * size_t((bits + 7) / 8)),
          pitch((this->width + 64 + 3) & ~size_t(3)),
          bytes(pitch * size_t(height + 2 * GuardRows), Guard) {
        // The picture itself starts as zeros; only what lies around it keeps the guard value.
        for (int y = 0; y < height; ++y) {
            memset(Row(y), 0, this->width);
        }
        // The record points back to this object, which is why it can't be copied. Locking puts the
        // address of the first row in memory into the record and unlocking takes it out, so a
        // procedure that draws without the lock finds a null address.
        record = {.width = width,
                  .height = height,
                  .bits = bits,
                  .bytesPerPixel = (bits + 7) / 8,
                  .pitchBytes = int(pitch),
                  .memory = this,
                  .update = [](BufferRecord*, DrawableBuffers*) { return BufferUpdate::Done; },
                  .lock =
                      [](BufferRecord* record, DrawableBuffers*) {
                          record->address = static_cast<GuardedPixels*>(record->memory)->Row(0);
                          return true;
                      },
                  .unlock = [](BufferRecord* record, DrawableBuffers*) { record->address = nullptr; }};
    }
    // Reads the record, which must therefore outlive this object.
    ~GuardedPixels() { EXPECT_TRUE(Intact()) << "written beside a buffer of " << record.bits << " bits"; }
    GuardedPixels(const GuardedPixels&) = delete;

    // Rows in the order of memory.
    uint8_t* Row(int y) { return bytes.data() + pitch * size_t(y + GuardRows); }
    uint32_t Element(int x, int y) {
        uint32_t element = 0;
        // Elements narrower than 32 bits are filled up with zeros. Of the accumulation buffer's 8
        // bytes only the first 4 are returned.
        memcpy(&element, Row(y) + x * record.bytesPerPixel, size_t(std::min(record.bytesPerPixel, 4)));
        return element;
    }
    // Paints the guard value over the picture in a copy; if nothing else was changed, the whole
    // copy then holds that value. This covers the 64 bytes or more behind each row and the 16 rows
    // before and after the picture.
    bool Intact() {
        std::vector<uint8_t> guards = bytes;
        for (int y = 0; y < record.height; ++y) {
            memset(guards.data() + (Row(y) - bytes.data()), Guard, width);
        }
        return guards == std::vector<uint8_t>(bytes.size(), Guard);
    }

private:
    static constexpr uint8_t Guard = 0xA5;
    static constexpr int GuardRows = 16;
    BufferRecord& record;
    size_t width, pitch;
    std::vector<uint8_t> bytes;
};

// GL calls go through `gl`. All places are counted in pixels from the lower left corner.
class SoftwareContext {
    // These stand before the buffers and the context, so that they are there when Create fills
    // them in and are still there when the buffers check their guards at the end.
    TestWindow window;
    DrawableRecord drawable = {.refCount = 1};
    WglContextRecord owner = {};
    std::vector<RECT> visible;

public:
    // The comma makes DllMain run before Create. The driver is linked into the test, so it gets
    // the attach call by hand, with the program's own module. The window is made without a pixel
    // format or context, as the context comes from Create.
    explicit SoftwareContext(const SoftwareOptions& options = {})
        : window({.client = {100, 50, 100 + options.width, 50 + options.height}, .context = false}),
          options(options),
          context((DllMain(GetModuleHandleA(nullptr), DLL_PROCESS_ATTACH, nullptr), Create())),
          gl(context->activeDispatch) {
        SetVisibleParts({{0, 0, options.width, options.height}});
        drawable.attached = &owner;
        drawable.buffers.owner = &drawable;
        UpdateDrawableGeometry(&drawable);
        // Set after UpdateDrawableGeometry, so that the size and direction from the options are
        // the ones that stay.
        drawable.buffers.width = options.width;
        drawable.buffers.height = options.height;
        drawable.buffers.yInverted = options.topDown;
        // The list of visible parts is the one from SetVisibleParts.
        drawable.buffers.updateClipList = Nop;
        drawable.buffers.visual = context->visual;
        EXPECT_TRUE(MakeCurrentHw(context));
    }
    // The context is released before it is destroyed, and the detach call comes last, as the
    // counterpart of the constructor's attach. The buffers are members and go after this body, so
    // their guards are checked when all drawing is over.
    ~SoftwareContext() {
        EXPECT_TRUE(LoseCurrentHw(context));
        SetCurrentContext(NullContext);
        EXPECT_TRUE(DestroyHwContext(context));
        DeleteCriticalSection(&drawable.buffers.lock);
        EXPECT_TRUE(DllMain(GetModuleHandleA(nullptr), DLL_PROCESS_DETACH, nullptr));
    }
    SoftwareContext(const SoftwareContext&) = delete;

    // Runs procedures of the rasterizer as primitives do: the state is validated, what they draw to is locked.
    template <class Body> void Run(const Body& body) {
        // Validation must come before the body, because it may choose other procedures for the
        // state that the test has just set.
        ValidatePending(context);
        LockContextBuffers(context);
        body();
        UnlockContextBuffers(context);
    }
    // Vertices that wait to be drawn; colours from 0 to 1.
    Vertex* At(float x, float y, float z = 0.5f, float red = 1, float green = 1, float blue = 1, float alpha = 1) {
        // A deque doesn't move its elements when it grows at the end, so pointers from earlier
        // calls stay good until the context goes. Vertices are not removed in between.
        Vertex& vertex = vertices.emplace_back();
        const float color[4] = {red, green, blue, alpha};
        for (int i = 0; i < 4; ++i) {
            vertex.frontColor[i] = color[i] * context->colorScales.scale[i];
            vertex.backColor[i] = vertex.frontColor[i];
        }
        vertex.colors = &vertex.frontColor;
        // Takes the place of the vertex transformation: the coordinates are already window
        // coordinates and only get the context's origin and bias. W is 1, so nothing is in
        // perspective.
        vertex.window[0] = x + context->window.originXF;
        vertex.window[1] = BiasWindowY(context, y);
        vertex.window[2] = z;
        vertex.inverseW = vertex.clip[3] = 1;
        vertex.flags = VertexFrontColor | VertexBackColor | VertexTexCoords | VertexProjected | VertexEdge;
        return &vertex;
    }
    void Triangle(Vertex* a, Vertex* b, Vertex* c) {
        // The last vertex is the provoking one, which gives the colour under flat shading.
        context->geometry.provoking = c;
        // The procedure is looked up inside the body, after Run has validated the state. Looked up
        // before, it could be the one for the former state.
        Run([&] { context->geometry.procs.triangle(context, a, b, c); });
    }
    void Rectangle(float x0, float y0, float x1, float y1, float z = 0.5f, float red = 1, float green = 1,
                   float blue = 1, float alpha = 1) {
        auto corner = [&](float x, float y) { return At(x, y, z, red, green, blue, alpha); };
        // Two triangles with the same winding that share the diagonal from (x0, y0) to (x1, y1).
        // Pixels on it must be drawn by just one of them, or blending shows them twice.
        Triangle(corner(x0, y0), corner(x1, y0), corner(x1, y1));
        Triangle(corner(x0, y0), corner(x1, y1), corner(x0, y1));
    }
    void Line(Vertex* a, Vertex* b) {
        context->geometry.provoking = b;
        Run([&] { context->geometry.procs.line(context, a, b); });
    }
    void Point(Vertex* a) {
        context->geometry.provoking = a;
        Run([&] { context->geometry.procs.point(context, a); });
    }

    // Elements as they are stored.
    uint32_t Pixel(int x, int y) { return (options.doubleBuffer ? back : front)->Element(x, RowOf(y)); }
    uint32_t FrontPixel(int x, int y) { return front->Element(x, RowOf(y)); }
    uint32_t Depth(int x, int y) { return depth->Element(x, RowOf(y)); }
    // Without a buffer of its own the stencil value is the upper byte of the depth word, so Depth
    // returns both together in that case.
    uint32_t Stencil(int x, int y) { return stencil ? stencil->Element(x, RowOf(y)) : Depth(x, y) >> 24; }
    // How many pixels hold a value.
    int Count(uint32_t pixel) {
        int count = 0;
        for (int y = 0; y < options.height; ++y) {
            for (int x = 0; x < options.width; ++x) {
                count += Pixel(x, y) == pixel;
            }
        }
        return count;
    }
    // What other windows leave of the front buffer, rows from the top.
    void SetVisibleParts(const std::vector<RECT>& parts) {
        // The drawable keeps only a pointer, so the rectangles are copied into a member that lives
        // as long as it does. The pointer is set anew each time because the assignment may move
        // them.
        visible = parts;
        drawable.buffers.clipRects = visible.data();
        drawable.buffers.clipRectCount = uint32_t(visible.size());
    }

private:
    // Turns a row from the bottom into a row of memory: with 64 rows from the top, y = 0 is row
    // 63.
    int RowOf(int y) const { return options.topDown ? options.height - 1 - y : y; }

    Visual DescribeBuffers() {
        const uint32_t masks[][4] = {
            {0xE0, 0x1C, 0x03}, {0xF800, 0x7E0, 0x1F}, {0xFF0000, 0xFF00, 0xFF}, {0xFF0000, 0xFF00, 0xFF, 0xFF000000}};
        // The colour depth must be 8, 16, 24 or 32, which give the indices 0 to 3. The first three
        // formats name no fourth mask, so their alpha mask and alpha bits are 0.
        const uint32_t* mask = masks[options.colorBits / 8 - 1];
        // The width of a channel is the number of ones in its mask: 0x7E0 gives 6.
        auto bits = [&](int i) { return __builtin_popcount(mask[i]); };
        return {.rgba = options.rgba,
                .colorIndex = !options.rgba,
                .doubleBuffer = options.doubleBuffer,
                .hasAccum = options.rgba,
                .hasDepth = options.depthBits > 0,
                .hasStencil = options.stencilBits > 0,
                .redBits = bits(0),
                .greenBits = bits(1),
                .blueBits = bits(2),
                .alphaBits = bits(3),
                .redMask = mask[0],
                .greenMask = mask[1],
                .blueMask = mask[2],
                .alphaMask = mask[3],
                .colorBits = options.colorBits,
                .depthBits = options.depthBits,
                .stencilBits = options.stencilBits};
    }

    // Runs as the initializer of context. It uses the options, the window and the buffer pointers,
    // which are declared earlier and so exist by then.
    GLContext* Create() {
        Sim::SetChip(6);  // which draws nothing for the driver
        DrawableBuffers& buffers = drawable.buffers;
        InitializeCriticalSection(&buffers.lock);
        auto make = [&](BufferRecord& record, int bits) {
            return std::make_unique<GuardedPixels>(record, options.width, options.height, bits);
        };
        front = make(buffers.front, options.colorBits);
        back = make(buffers.back, options.colorBits);
        accum = make(buffers.accum, 64);
        // 24 bits of depth take a word of 32, with room for stencil in the upper byte.
        depth = make(buffers.depth, options.depthBits > 16 ? 32 : 16);
        if (options.depthBits == 16) {
            stencil = make(buffers.stencil, 8);
        } else {
            // A copy of the record, so the depth buffer must be made first. Both records lead to
            // the same memory, and the pointer stencil stays null, by which Stencil knows that the
            // values share a word.
            buffers.stencil = buffers.depth;
        }
        owner.dc = drawable.dc = window.dc;
        drawable.window = window.window;
        owner.drawable = &drawable;
        owner.ownerThread = GetCurrentThreadId();
        owner.visual = DescribeBuffers();
        // A copy, so that the new owner doesn't reach the table of NullContext.
        AllocatorTable allocator = NullContext->allocator;
        allocator.owner = &owner;
        return owner.context = CreateHwContext(&allocator, &owner.visual);
    }

    const SoftwareOptions options;
    std::unique_ptr<GuardedPixels> front, back, accum, depth, stencil;
    std::deque<Vertex> vertices;

public:
    // Must stay behind the buffers and options, which Create needs, and before gl, which is taken
    // from it.
    GLContext* const context;
    DispatchTable& gl;
};
