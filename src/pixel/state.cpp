// glPixelStore, glPixelTransfer, glPixelMap, glPixelZoom, glReadBuffer, and the state that they set.
#include <algorithm>

#include "glcore/glcore.h"
#include "icd/entries.h"
#include "pixel/pixel.h"

// ---- Pixel store ---------------------------------------------------------------------------------------------------

static int32_t* StoredNumber(PixelStoreState& store, GLenum field) {
    switch (field) {
        case GL_PACK_ROW_LENGTH: return &store.rowLength;
        case GL_PACK_SKIP_ROWS: return &store.skipRows;
        case GL_PACK_SKIP_PIXELS: return &store.skipPixels;
        case GL_PACK_SKIP_IMAGES: return &store.skipImages;
        case GL_PACK_IMAGE_HEIGHT: return &store.imageHeight;
        default: return &store.alignment;
    }
}

static void SetPixelStore(PixelStoreState& store, GLenum field, GLint param) {
    const bool isAlignment = param == 1 || param == 2 || param == 4 || param == 8;
    if (field == GL_PACK_SWAP_BYTES || field == GL_PACK_LSB_FIRST) {
        (field == GL_PACK_SWAP_BYTES ? store.swapBytes : store.lsbFirst) = param != 0;
    } else if (field == GL_PACK_ALIGNMENT ? isAlignment : param >= 0) {
        *StoredNumber(store, field) = param;
    } else {
        SetGLError(GL_INVALID_VALUE);
    }
}

static bool IsPackName(GLenum name) {
    return (name >= GL_PACK_SWAP_BYTES && name <= GL_PACK_ALIGNMENT) || name == GL_PACK_SKIP_IMAGES ||
           name == GL_PACK_IMAGE_HEIGHT;
}
// The pack name of an unpack name; any other name stays itself.
static GLenum PackNameOf(GLenum name) {
    if (name >= GL_UNPACK_SWAP_BYTES && name <= GL_UNPACK_ALIGNMENT) {
        return name - GL_UNPACK_SWAP_BYTES + GL_PACK_SWAP_BYTES;
    }
    return name == GL_UNPACK_SKIP_IMAGES || name == GL_UNPACK_IMAGE_HEIGHT
               ? name - GL_UNPACK_SKIP_IMAGES + GL_PACK_SKIP_IMAGES
               : name;
}

void APIENTRY ExecPixelStorei(GLenum pname, GLint param) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    const GLenum field = PackNameOf(pname);
    if (!IsPackName(field)) {
        return SetGLError(GL_INVALID_ENUM);
    }
    SetPixelStore(field == pname ? context->pixel.pack : context->pixel.unpack, field, param);
    MarkDirty(context, DIRTY_PIXEL);
}

void APIENTRY ExecPixelStoref(GLenum pname, GLfloat param) {
    const GLenum field = PackNameOf(pname);
    const bool isSwitch = field == GL_PACK_SWAP_BYTES || field == GL_PACK_LSB_FIRST;
    ExecPixelStorei(pname, isSwitch ? param != 0 : Round<GLint>(param));
}

// ---- Pixel transfer ------------------------------------------------------------------------------------------------

void APIENTRY ExecPixelZoom(GLfloat xfactor, GLfloat yfactor) {
    if (GLContext* context = GetContextOutsideBegin()) {
        context->state.pixel.zoomX = xfactor;
        context->state.pixel.zoomY = yfactor;
        MarkDirty(context, DIRTY_PIXEL);
    }
}

// The names of scales and biases run through red, green, blue and alpha; null for another name.
static float* FactorOf(RgbaFactors& factors, GLenum name, GLenum first) {
    const GLenum index = name - first;
    return index < 4 ? &factors.scale[index] : index < 8 ? &factors.bias[index - 4] : nullptr;
}
static float* TransferFactor(PixelModeState& modes, GLenum name) {
    switch (name) {
        // Of the plain factors each bias follows its scale, and the depth's stand behind alpha's.
        case GL_RED_SCALE: return &modes.color.scale[0];
        case GL_RED_BIAS: return &modes.color.bias[0];
        case GL_GREEN_SCALE: return &modes.color.scale[1];
        case GL_GREEN_BIAS: return &modes.color.bias[1];
        case GL_BLUE_SCALE: return &modes.color.scale[2];
        case GL_BLUE_BIAS: return &modes.color.bias[2];
        case GL_ALPHA_SCALE: return &modes.color.scale[3];
        case GL_ALPHA_BIAS: return &modes.color.bias[3];
        case GL_DEPTH_SCALE: return &modes.depthScale;
        case GL_DEPTH_BIAS: return &modes.depthBias;
    }
    float* factor = FactorOf(modes.postConvolution, name, GL_POST_CONVOLUTION_RED_SCALE);
    return factor ? factor : FactorOf(modes.postColorMatrix, name, GL_POST_COLOR_MATRIX_RED_SCALE);
}

void APIENTRY ExecPixelTransferf(GLenum pname, GLfloat param) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    PixelModeState& modes = context->state.pixel;
    switch (pname) {
        case GL_MAP_COLOR: modes.mapColor = param != 0; break;
        case GL_MAP_STENCIL: modes.mapStencil = param != 0; break;
        case GL_INDEX_SHIFT: modes.indexShift = Round<int32_t>(param); break;
        case GL_INDEX_OFFSET: modes.indexOffset = Round<int32_t>(param); break;
        default:
            float* factor = TransferFactor(modes, pname);
            if (!factor) {
                return SetGLError(GL_INVALID_ENUM);
            }
            *factor = param;
    }
    MarkDirty(context, DIRTY_PIXEL);
}

void APIENTRY ExecPixelTransferi(GLenum pname, GLint param) {
    ExecPixelTransferf(pname, GLfloat(param));
}

// ---- Pixel maps ----------------------------------------------------------------------------------------------------

static bool HoldsIndexes(GLenum map) {
    return map == GL_PIXEL_MAP_I_TO_I || map == GL_PIXEL_MAP_S_TO_S;
}

// Gives a map new entries, all zero; the old ones stay when memory ran out.
static bool ResizePixelMap(GLContext* context, PixelMapRecord& map, int size) {
    float* entries;
    if (!Allocate(context, entries, size_t(size))) {
        return false;
    }
    context->allocator.release(context, map.values);
    map.size = size;
    map.values = entries;
    return true;
}

template <class T> static void SetPixelMap(GLenum name, GLsizei size, const T* values) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (name < GL_PIXEL_MAP_I_TO_I || name > GL_PIXEL_MAP_A_TO_A) {
        return SetGLError(GL_INVALID_ENUM);
    }
    const bool masked = name <= GL_PIXEL_MAP_I_TO_A;  // looked up by an index's low bits
    if (size < 0 || size > context->limits.pixelMapTable || (masked && (size == 0 || size & (size - 1)))) {
        return SetGLError(GL_INVALID_VALUE);
    }
    PixelMapRecord& map = context->pixel.maps[name - GL_PIXEL_MAP_I_TO_I];
    if (!ResizePixelMap(context, map, std::max(size, 1))) {
        return SetGLError(GL_OUT_OF_MEMORY);
    }
    for (int i = 0; i < size; ++i) {
        if (HoldsIndexes(name)) {
            map.indexes[i] = std::is_floating_point_v<T> ? Round<int32_t>(double(values[i])) : int32_t(values[i]);
        } else if constexpr (std::is_floating_point_v<T>) {
            map.values[i] = values[i] > 1 ? 1 : values[i] > 0 ? values[i] : 0;
        } else {
            map.values[i] = float(Normalized(values[i]));
        }
    }
    MarkDirty(context, DIRTY_PIXEL);
}

void APIENTRY ExecPixelMapfv(GLenum map, GLsizei mapsize, const GLfloat* values) {
    SetPixelMap(map, mapsize, values);
}
void APIENTRY ExecPixelMapuiv(GLenum map, GLsizei mapsize, const GLuint* values) {
    SetPixelMap(map, mapsize, values);
}
void APIENTRY ExecPixelMapusv(GLenum map, GLsizei mapsize, const GLushort* values) {
    SetPixelMap(map, mapsize, values);
}

// ---- Read buffer ---------------------------------------------------------------------------------------------------

void APIENTRY ExecReadBuffer(GLenum mode) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    GLenum buffer = GL_NONE;
    switch (mode) {
        case GL_FRONT_LEFT:
        case GL_FRONT:
        case GL_LEFT: buffer = GL_FRONT; break;
        case GL_BACK_LEFT:
        case GL_BACK: buffer = context->visual.doubleBuffer ? GL_BACK : GL_NONE; break;
        case GL_FRONT_AND_BACK: return SetGLError(GL_INVALID_ENUM);
        default:
            if (mode < GL_FRONT_LEFT || mode >= 0x0500) {
                return SetGLError(GL_INVALID_ENUM);
            }
    }
    if (buffer == GL_NONE) {  // the right eye's, or an auxiliary buffer: no pixel format has one
        return SetGLError(GL_INVALID_OPERATION);
    }
    context->state.pixel.readBuffer = buffer;
    context->state.pixel.requestedReadBuffer = mode;
    MarkDirty(context, DIRTY_GENERIC | DIRTY_PIXEL);
}

// ---- Life of a context ---------------------------------------------------------------------------------------------

bool InitPixelState(GLContext* context) {
    constexpr RgbaFactors identity = {{1, 1, 1, 1}, {0, 0, 0, 0}};
    const GLenum buffer = context->visual.doubleBuffer ? GL_BACK : GL_FRONT;
    context->state.pixel = {.color = identity,
                            .depthScale = 1,
                            .postConvolution = identity,
                            .postColorMatrix = identity,
                            .zoomX = 1,
                            .zoomY = 1,
                            .readBuffer = buffer,
                            .requestedReadBuffer = buffer};
    context->pixel.pack.alignment = context->pixel.unpack.alignment = 4;
    for (PixelMapRecord& map : context->pixel.maps) {
        if (!map.values && !ResizePixelMap(context, map, 1)) {
            return false;
        }
    }
    return true;
}

void FreePixelState(GLContext* context) {
    for (PixelMapRecord& map : context->pixel.maps) {
        context->allocator.release(context, map.values);
        map = {};
    }
}
