// Selection: what would be drawn leaves a hit for the names on the stack, with its range of depths.
#include <algorithm>

#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "icd/entries.h"

// A window depth as hit records have it.
static uint32_t HitDepth(const GLContext* context, float z) {
    if (context->visual.depthBits < 32) {
        return Truncate<uint32_t>(double(z) * 4294964992.0);
    }
    if (!(z <= 1)) {
        OutputDebugStringA("Z is greater than 1\n");
        return Truncate<uint32_t>(z);
    }
    return Truncate<uint32_t>(double(z) * 2147483647.5);
}

static bool AppendWord(SelectState& select, uint32_t word) {
    select.overflow = select.cursor - select.base >= select.size;
    if (!select.overflow) {
        *select.cursor++ = word;
    }
    return !select.overflow;
}

// Number of names, least and greatest depth, the names from the bottom up.
static void OpenHitRecord(SelectState& select, uint32_t depth) {
    select.hitPending = true;
    const bool counted = AppendWord(select, uint32_t(select.nameTop - select.names));
    select.hits += counted;
    select.depthPair = select.cursor;
    if (!counted || !AppendWord(select, depth) || !AppendWord(select, depth)) {
        return;
    }
    for (const uint32_t* name = select.names; name < select.nameTop && AppendWord(select, *name); ++name) {
    }
}

static void UpdateHit(GLContext* context, const Vertex* vertex) {
    SelectState& select = context->geometry.select;
    if (select.overflow) {
        return;
    }
    const uint32_t depth = HitDepth(context, vertex->window[2]);
    if (select.hitPending) {
        select.depthPair[0] = std::min(select.depthPair[0], depth);
        select.depthPair[1] = std::max(select.depthPair[1], depth);
    } else {
        OpenHitRecord(select, depth);
    }
}

void SelectPoint(GLContext* context, Vertex* vertex) {
    UpdateHit(context, vertex);
}

void SelectLine(GLContext* context, Vertex* a, Vertex* b) {
    UpdateHit(context, a);
    UpdateHit(context, b);
}

void SelectTriangle(GLContext* context, Vertex* a, Vertex* b, Vertex* c) {
    if (FaceOf(context, SignedArea(a, b, c)) != context->raster.culledFace) {
        UpdateHit(context, a);
        UpdateHit(context, b);
        UpdateHit(context, c);
    }
}

void APIENTRY ExecSelectBuffer(GLsizei size, GLuint* buffer) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (size < 0) {
        return SetGLError(GL_INVALID_VALUE);
    }
    if (context->renderMode == GL_SELECT) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    SelectState& select = context->geometry.select;
    select.overflow = false;
    select.base = select.cursor = buffer;
    select.size = buffer ? size : 0;
}

// ---- The name stack ------------------------------------------------------------------------------------------------

// The state that a name call changes; null outside selection. The next primitive opens a new record if there is no
// error.
static SelectState* NamesInSelection() {
    GLContext* context = GetContextOutsideBegin();
    return context && context->renderMode == GL_SELECT ? &context->geometry.select : nullptr;
}

void APIENTRY ExecInitNames(void) {
    if (SelectState* select = NamesInSelection()) {
        select->nameTop = select->names;
        select->hitPending = false;
    }
}

void APIENTRY ExecLoadName(GLuint name) {
    SelectState* select = NamesInSelection();
    if (!select) {
        return;
    }
    if (select->nameTop == select->names) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    select->nameTop[-1] = name;
    select->hitPending = false;
}

void APIENTRY ExecPushName(GLuint name) {
    SelectState* select = NamesInSelection();
    if (!select) {
        return;
    }
    if (select->nameTop - select->names >= GetCurrentContext()->limits.nameStackDepth) {
        return SetGLError(GL_STACK_OVERFLOW);
    }
    *select->nameTop++ = name;
    select->hitPending = false;
}

void APIENTRY ExecPopName(void) {
    SelectState* select = NamesInSelection();
    if (!select) {
        return;
    }
    if (select->nameTop == select->names) {
        return SetGLError(GL_STACK_UNDERFLOW);
    }
    --select->nameTop;
    select->hitPending = false;
}
