#include "device/buffer_access.h"

#include <algorithm>

#include "context/context.h"
#include "device/clears.h"
#include "glcore/glcore.h"
#include "hwback/hwback.h"
#include "icd/entries.h"

// ---- Make current --------------------------------------------------------------------------------------------------

// Gives the buffer objects that the visual asks for the drawable's records; with no drawable takes them away.
static void TieBuffers(GLContext* context, DrawableBuffers* drawable) {
    BufferState& buffers = context->buffers;
    const Visual& visual = context->visual;
    auto tie = [=](SwBuffer& buffer, BufferRecord DrawableBuffers::*record, bool wanted) {
        buffer = drawable && wanted ? SwBuffer{context, &(drawable->*record)} : SwBuffer{};
    };
    tie(buffers.front, &DrawableBuffers::front, true);
    tie(buffers.back, &DrawableBuffers::back, visual.doubleBuffer);
    tie(buffers.accum, &DrawableBuffers::accum, visual.hasAccum);
    tie(buffers.depth, &DrawableBuffers::depth, visual.hasDepth);
    tie(buffers.stereoDepth, &DrawableBuffers::stereoDepth, visual.hasDepth);
    tie(buffers.stencil, &DrawableBuffers::stencil, visual.hasStencil);
    buffers.drawable = drawable;
}

void MakeCurrentGeneric(GLContext* context) {
    DrawableBuffers* drawable = &context->allocator.owner->drawable->buffers;
    WindowTransform& window = context->window;
    float& rasterY = context->state.rasterVertex.window[1];
    const float fromBelow = UnbiasWindowY(context, rasterY);
    if (window.yInverted != drawable->yInverted) {
        window.yInverted = drawable->yInverted;
        MarkDirty(context, DIRTY_ALL);
    }
    DrawableLock lock(drawable);
    window.drawableWidth = drawable->width;
    window.drawableHeight = drawable->height;
    rasterY = BiasWindowY(context, fromBelow);  // the window may be another, or have another height by now
    TieBuffers(context, drawable);
}

void LoseCurrentGeneric(GLContext* context) {
    const DrawableLock lock(context->buffers.drawable);
    TieBuffers(context, nullptr);
}

// ---- A changed window ----------------------------------------------------------------------------------------------

static void FollowSize(GLContext* context, int width, int height) {
    WindowTransform& window = context->window;
    float* position = context->state.rasterVertex.window;
    if (width != window.drawableWidth || height != window.drawableHeight) {
        if (window.yInverted) {
            position[1] += float(height - window.drawableHeight);
        }
        window.drawableWidth = width;
        window.drawableHeight = height;
        MarkDirty(context, DIRTY_SCISSOR | DIRTY_VIEWPORT);
    } else if (context->applicationId == AppPersDraw) {
        position[0] = window.originXF;
        position[1] = BiasWindowY(context, 0);
    }
}

bool RevalidateContextBuffers(GLContext* context) {
    DrawableBuffers* drawable = context->buffers.drawable;
    if (!drawable) {
        return false;
    }
    DrawableLock lock(drawable);
    FollowSize(context, drawable->width, drawable->height);
    ComputeClipBox(context);
    return true;
}

// ---- Locks ---------------------------------------------------------------------------------------------------------

// The records of a mask in the order of their locks.
static int CollectRecords(GLContext* context, uint32_t mask, BufferRecord* (&list)[6]) {
    DrawableBuffers* drawable = context->buffers.drawable;
    int count = 0;
    auto add = [&](uint32_t bit, BufferRecord* record) {
        if (mask & bit) {
            list[count++] = record;
        }
    };
    add(MaskFront, &drawable->front);
    add(MaskBack, &drawable->back);
    add(MaskDepth, &drawable->depth);
    if (HasStereoPair(context->visual)) {
        add(MaskDepth, &drawable->stereoDepth);
    }
    add(MaskStencil, &drawable->stencil);
    add(MaskAccum, &drawable->accum);
    return count;
}

static void UnlockFirst(DrawableBuffers* drawable, BufferRecord* const* list, int count) {
    for (int i = 0; i < count; ++i) {
        if (list[i]->unlock) {
            list[i]->unlock(list[i], drawable);
        }
    }
}

// Undoes what it did when it meets a lost surface, and answers false.
static bool LockRecords(GLContext* context, uint32_t mask) {
    DrawableBuffers* drawable = context->buffers.drawable;
    BufferRecord* list[6];
    const int count = CollectRecords(context, mask, list);
    for (int i = 0; i < count; ++i) {
        if (list[i]->lock && !list[i]->lock(list[i], drawable)) {
            UnlockFirst(drawable, list, i);
            return false;
        }
    }
    return true;
}

static void UnlockRecords(GLContext* context, uint32_t mask) {
    BufferRecord* list[6];
    UnlockFirst(context->buffers.drawable, list, CollectRecords(context, mask, list));
}

static void Lock(GLContext* context, uint32_t mask) {
    BufferState& buffers = context->buffers;
    LockDrawable(buffers.drawable, context);
    if (buffers.lockNesting++ > 0) {
        return;
    }
    while (!LockRecords(context, mask)) {
        // Lost surfaces are made anew under the process lock, which is never taken inside a drawable's.
        --buffers.lockNesting;
        UnlockDrawable(buffers.drawable);
        RestoreDrawableSurfaces(buffers.drawable);
        LockDrawable(buffers.drawable, context);
        ++buffers.lockNesting;
    }
    if (IsMarkedOutside(context, DIRTY_GENERIC)) {  // since the state was validated
        PickPixelStores(context);
    }
    FollowFrontBuffer(context);
}

static void NoteDrawn(GLContext* context, uint32_t mask) {
    if (mask & (MaskDepth | MaskStencil)) {
        context->buffers.drawable->newestDepth = Newest::Pixels;
    }
}

void LockBuffers(GLContext* context, uint32_t mask) {
    Lock(context, mask);
    NoteDrawn(context, mask);
}

void UnlockBuffers(GLContext* context, uint32_t mask) {
    BufferState& buffers = context->buffers;
    if (--buffers.lockNesting == 0) {
        UnlockRecords(context, mask);
    }
    UnlockDrawable(buffers.drawable);
}

void LockContextBuffers(GLContext* context) {
    LockBuffers(context, context->buffers.lockMask);
}

void UnlockContextBuffers(GLContext* context) {
    UnlockBuffers(context, context->buffers.lockMask);
}

BufferReading::BufferReading(GLContext* context, uint32_t mask, uint32_t drawn) : context(context), mask(mask | drawn) {
    Lock(context, this->mask);
    NoteDrawn(context, drawn);
    if (mask & MaskFront) {
        clip.emplace(context->buffers.drawable);
    }
}

BufferReading::~BufferReading() {
    clip.reset();
    UnlockBuffers(context, mask);
}

// ---- Hints for the next swap ---------------------------------------------------------------------------------------

void APIENTRY ExecAddSwapHintRectWIN(GLint x, GLint y, GLsizei width, GLsizei height) {
    GLContext* context = GetContextOutsideBegin();
    if (!context || !context->visual.doubleBuffer) {
        return;
    }
    auto clamp = [](int64_t value, int limit) { return int(std::clamp<int64_t>(value, 0, limit)); };
    const int maxX = context->window.drawableWidth, maxY = context->window.drawableHeight;
    const int x0 = clamp(x, maxX), y0 = clamp(y, maxY);
    const int x1 = clamp(int64_t(x) + width, maxX), y1 = clamp(int64_t(y) + height, maxY);
    if (!AddSwapRect(context->buffers.drawable, x0, y0, x1 - x0, y1 - y0)) {
        SetGLError(GL_OUT_OF_MEMORY);
    }
}
