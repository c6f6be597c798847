// Images that go straight into a buffer's memory, and the buffer's pixels as an image.
#include "pixel/direct_rows.h"

#include <algorithm>

#include "device/device.h"
#include "glcore/glcore.h"
#include "pixel/component_tables.h"
#include "pixel/packed_types.h"
#include "swrast/runs.h"

namespace {

// Where the pixels of a buffer lie, and how a colour is put together.
struct Target {
    const BufferRecord* record;
    int originX, originY;
    int shift[3], cut[3];  // R, G, B: the channel's place, and the low bits of a byte that it lacks
    uint32_t mask;         // bits that hold colour
    const bool* passing;   // alpha test, by alpha

    Target(const GLContext* context, const SwColorBuffer* buffer)
        : record(buffer->record),
          originX(context->window.originX),
          originY(context->window.originY),
          shift{buffer->redShift, buffer->greenShift, buffer->blueShift},
          cut{8 - context->visual.redBits, 8 - context->visual.greenBits, 8 - context->visual.blueBits},
          mask(buffer->writeMask),
          passing(context->raster.alphaTest.passes) {}

    uint8_t* At(int x, int y) const {
        return record->address + (y - originY) * record->pitchBytes + (x - originX) * record->bytesPerPixel;
    }
};

// ---- Colours into a buffer -----------------------------------------------------------------------------------------

constexpr uint8_t DitherMatrix[4][4] = {
    {0, 136, 34, 170}, {204, 68, 238, 102}, {51, 187, 17, 153}, {255, 119, 221, 85}};

enum class Stored { Word32, Word16, Word16Dithered, Word16AlphaTested };

// Draws pixels of N bytes to columns from x on, in either direction.
template <int N, bool BlueFirst, Stored Form>
void DrawRow(const Target& target, const uint8_t* from, int x, int y, int count, int direction) {
    uint8_t* to = target.At(x, y);
    const int step = direction * (Form == Stored::Word32 ? 4 : 2);
    for (; count > 0; --count, from += N, to += step, x += direction) {
        const uint32_t red = from[BlueFirst ? 2 : 0], green = from[1], blue = from[BlueFirst ? 0 : 2];
        if constexpr (Form == Stored::Word32) {
            const uint32_t alpha = N == 4 ? from[3] : 0xFF;
            const uint32_t word = (alpha << 24 | red << 16 | green << 8 | blue) & target.mask;
            memcpy(to, &word, sizeof word);
            continue;
        }
        if constexpr (Form == Stored::Word16AlphaTested) {
            if (!target.passing[from[3]]) {
                continue;
            }
        }
        const uint32_t channels[3] = {red, green, blue};
        uint32_t word = 0;
        for (int c = 0; c < 3; ++c) {
            const uint32_t dithered =
                ((channels[c] << (8 - target.cut[c])) - channels[c] + DitherMatrix[y & 3][x & 3]) >> 8;
            word |= (Form == Stored::Word16Dithered ? dithered : channels[c] >> target.cut[c]) << target.shift[c];
        }
        const auto stored = uint16_t(word);
        memcpy(to, &stored, sizeof stored);
    }
}

using DrawRowProc = void (*)(const Target&, const uint8_t* from, int x, int y, int count, int direction);

// By format and stored form; empty where the steps dither or test.
constexpr DrawRowProc DrawRows[][4] = {
    {DrawRow<3, false, Stored::Word32>, DrawRow<3, false, Stored::Word16>, DrawRow<3, false, Stored::Word16Dithered>},
    {DrawRow<3, true, Stored::Word32>, DrawRow<3, true, Stored::Word16>},
    {DrawRow<4, false, Stored::Word32>, DrawRow<4, false, Stored::Word16>, DrawRow<4, false, Stored::Word16>,
     DrawRow<4, false, Stored::Word16AlphaTested>},
    {DrawRow<4, true, Stored::Word32>, DrawRow<4, true, Stored::Word16>, nullptr,
     DrawRow<4, true, Stored::Word16AlphaTested>},
};

int RowOfFormat(GLenum format) {
    switch (format) {
        case GL_RGB: return 0;
        case GL_BGR: return 1;
        case GL_RGBA: return 2;
        case GL_BGRA: return 3;
        default: return -1;
    }
}

// Whether colours go into one buffer as they are, but for the alpha test.
bool ReplacesPixels(const GLContext* context) {
    constexpr uint32_t fragmentWork =
        RMF_DEPTH | RMF_TEXTURE | RMF_POLYGON_STIPPLE | RMF_STENCIL | RMF_LOGIC_OP | RMF_BLEND | RMF_WRITE_MASK;
    return context->visual.rgba && context->buffers.draw->record && !HasMode(context, fragmentWork) &&
           !(context->state.enable.bits & EnableFog) && !context->buffers.frontAndBack && context->buffers.drawBits &&
           !HasStereoPair(context->visual);
}

DrawRowProc ChooseDrawRow(const GLContext* context, const PixelSpanInfo* span) {
    const int format = RowOfFormat(span->src.format);
    const SwColorBuffer* buffer = context->buffers.draw;
    if (format < 0 || span->src.type != GL_UNSIGNED_BYTE || !ReplacesPixels(context) ||
        (span->transferOn && context->pixel.modes & PixelModifyColor)) {
        return nullptr;
    }
    const bool dither = HasMode(context, RMF_DITHER), alphaTest = HasMode(context, RMF_ALPHA_TEST);
    if (buffer->record->bytesPerPixel == 4 && context->visual.redBits == 8) {
        return alphaTest ? nullptr : DrawRows[format][0];
    }
    if (buffer->record->bytesPerPixel != 2 || (dither && alphaTest)) {
        return nullptr;
    }
    return DrawRows[format][alphaTest ? 3 : dither ? 2 : 1];
}

// ---- Depths into a buffer ------------------------------------------------------------------------------------------

void DrawDepthRow(const Target& target, const uint8_t* from, int x, int y, int count, int direction) {
    uint8_t* to = target.At(x, y);
    for (; count > 0; --count, from += 2, to += direction * 2) {
        memcpy(to, from, 2);
    }
}

// Only where nothing but the depth changes, and it changes to what is given.
bool CopiesDepth(const GLContext* context, const PixelSpanInfo* span) {
    const uint8_t* mask = context->state.colorBuffer.colorMask;
    const BufferRecord* record = context->buffers.depth.record;
    const DepthState& depth = context->state.depth;
    return span->src.format == GL_DEPTH_COMPONENT && span->src.type == GL_UNSIGNED_SHORT && record &&
           record->bytesPerPixel == 2 && !mask[0] && !mask[1] && !mask[2] && !mask[3] && HasMode(context, RMF_DEPTH) &&
           depth.func == GL_ALWAYS && depth.writeMask && !HasMode(context, RMF_STENCIL | RMF_ALPHA_TEST) &&
           !(context->pixel.modes & PixelModifyDepth) && !HasStereoPair(context->visual);
}

// ---- The walk over a rectangle -------------------------------------------------------------------------------------

bool IsUnit(float zoom) {
    return zoom == 1 || zoom == -1;
}

// The run's part between two bounds: how many of its pixels come before, and how many are inside.
struct Inside {
    int skipped, count;

    Inside(const AxisRun& run, int length, int low, int high) {
        skipped = std::max(run.direction > 0 ? low - run.start : run.start - (high - 1), 0);
        const int left = run.direction > 0 ? high - run.start : run.start - low + 1;
        count = std::min(left, length) - skipped;
    }
};

void DrawInside(const Target& target, const PixelSpanInfo* span, DrawRowProc drawRow, const RECT& bounds) {
    const Inside columns(span->columns, std::min(span->width, span->columns.count), int(bounds.left),
                         int(bounds.right));
    const Inside rows(span->rows, std::min(span->height, span->rows.count), int(bounds.top), int(bounds.bottom));
    if (columns.count <= 0) {
        return;
    }
    for (int row = rows.skipped; row < rows.skipped + rows.count; ++row) {
        const uint8_t* from = span->src.start + row * span->src.rowStride + columns.skipped * span->src.groupBytes;
        drawRow(target, from, span->columns.start + columns.skipped * span->columns.direction,
                span->rows.start + row * span->rows.direction, columns.count, span->columns.direction);
    }
}

}  // namespace

bool CopiesBytes(const GLContext* context) {
    return ReplacesPixels(context) && context->buffers.draw->record->bytesPerPixel == 4 &&
           !HasMode(context, RMF_ALPHA_TEST);
}

bool DrawPixelsDirect(GLContext* context, const PixelSpanInfo* span) {
    if (!IsUnit(span->zoomX) || !IsUnit(span->zoomY) || span->src.swapBytes) {
        return false;
    }
    Target target(context, context->buffers.draw);
    DrawRowProc drawRow = ChooseDrawRow(context, span);
    if (CopiesDepth(context, span)) {
        target.record = context->buffers.depth.record;
        drawRow = DrawDepthRow;
    }
    if (!drawRow || !target.record->address) {
        return false;
    }
    const DrawableBuffers* drawable = context->buffers.drawable;
    const int x = target.originX, y = target.originY;
    if (target.record != &drawable->front) {
        DrawInside(target, span, drawRow, {x, y, x + target.record->width, y + target.record->height});
        return true;
    }
    for (uint32_t i = 0; i < drawable->clipRectCount; ++i) {  // other windows may cover the screen
        const RECT& rect = drawable->clipRects[i];
        DrawInside(target, span, drawRow, {rect.left + x, rect.top + y, rect.right + x, rect.bottom + y});
    }
    return true;
}

// ---- Out of a buffer -----------------------------------------------------------------------------------------------

// Whether all of a rectangle is the window's. What other windows cover of the screen reads as black.
static bool IsOwn(const GLContext* context, const BufferRecord* record, const PixelSpanInfo* span) {
    const DrawableBuffers* drawable = context->buffers.drawable;
    if (record != &drawable->front || context->visual.memoryDC) {
        return true;
    }
    const int x = int(span->readX) - context->window.originX, y = int(span->readY) - context->window.originY;
    const int top = context->window.yInverted ? y - span->height + 1 : y;
    const RECT* visible = drawable->clipRects;
    return drawable->clipRectCount == 1 && visible->left <= x && visible->top <= top &&
           visible->right >= x + span->width && visible->bottom >= top + span->height;
}

// What the pixels of a buffer are in memory, as the source of a transfer: colours, or depths where they are wanted as
// they are. Without elements the steps have to read them.
static PixelImageDesc StoredForm(const GLContext* context, const BufferRecord& record, const PixelImageDesc& wanted) {
    if (FindColorFormat(wanted.format) < 0) {
        const DepthWords words = context->buffers.depth.words;
        const bool isShort = words == DepthWords::Integer16;
        const GLenum format = isShort ? GL_DEPTH_COMPONENT16 : GL_DEPTH_COMPONENT32;
        const bool same = (isShort || words == DepthWords::Integer32) && !(context->pixel.modes & PixelModifyDepth) &&
                          (wanted.format == GL_DEPTH_COMPONENT || wanted.format == format) &&
                          wanted.type == GLenum(isShort ? GL_UNSIGNED_SHORT : GL_UNSIGNED_INT);
        return {.format = wanted.format, .type = wanted.type, .elements = same, .elementBytes = record.bytesPerPixel};
    }
    const Visual& visual = context->visual;
    if (visual.rgba && HasFewBits(wanted.type)) {
        if (record.bytesPerPixel == 4 && visual.redMask == 0xFF0000 && visual.alphaMask) {
            return {.format = GL_BGRA, .type = GL_UNSIGNED_BYTE, .elements = 4, .elementBytes = 1};
        }
        if (record.bytesPerPixel == 2 && visual.redMask == 0xF800) {
            return {.format = GL_RGB, .type = GL_UNSIGNED_SHORT_5_6_5, .elements = 1, .elementBytes = 2};
        }
    }
    return {};
}

bool ReadPixelsDirect(GLContext* context, PixelSpanInfo* span) {
    const SwBuffer* buffer = context->buffers.read;
    if (FindColorFormat(span->dst.format) < 0) {
        buffer = &context->buffers.depth;
    }
    const BufferRecord* record = buffer->record;
    if (!record || !record->address || !IsOwn(context, record, span)) {
        return false;
    }
    PixelImageDesc stored = StoredForm(context, *record, span->dst);
    if (!stored.elements) {
        return false;
    }
    stored.groupBytes = record->bytesPerPixel;
    stored.start = PixelAddress(context, *buffer, int(span->readX), int(span->readY));
    stored.rowStride = context->window.yInverted ? -record->pitchBytes : record->pitchBytes;
    span->src = stored;
    TransferImage(context, span);
    return true;
}
