// Recorded calls that lead to much data: images, maps, names, texts. Images are kept in tight rows, whatever the unpack
// state is when the list runs.
#include <algorithm>

#include "dlist/records.h"
#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "icd/entries.h"
#include "icd/icd.h"
#include "pixel/pixel.h"
#include "texture/texture.h"

// ---- Images --------------------------------------------------------------------------------------------------------

struct ImageSize {
    int width, height, depth;
    GLenum format, type;
};

template <auto Entry> struct PlayWithImage {
    template <class... Args> void operator()(GLContext* context, const void* data, Args... arguments) const {
        PixelStoreState& unpack = context->pixel.unpack;
        const PixelStoreState given = unpack;
        unpack = {.alignment = 1};
        (ExecuteTable(context).*Entry)(arguments..., static_cast<const uint8_t*>(data));
        unpack = given;
    }
};

template <auto Entry, class... Args>
static void RecordImage(const ImageSize& size, const void* pixels, Args... arguments) {
    GLContext* context = GetCurrentContext();
    const auto& [width, height, depth, format, type] = size;
    const bool any = pixels && width > 0 && height > 0 && depth > 0;
    RecordCall(
        context, any ? ImageSizeBytes(width, height, depth, format, type) : 0,
        [&](void* copy) {
            CopyClientImage(context, size.width, size.height, size.depth, size.format, size.type, pixels, copy);
        },
        PlayWithImage<Entry>{}, arguments...);
}

void APIENTRY CompileBitmap(GLsizei width, GLsizei height, GLfloat xOrigin, GLfloat yOrigin, GLfloat xMove,
                            GLfloat yMove, const GLubyte* bitmap) {
    RecordImage<&DispatchTable::Bitmap>({width, height, 1, GL_COLOR_INDEX, GL_BITMAP}, bitmap, width, height, xOrigin,
                                        yOrigin, xMove, yMove);
}
void APIENTRY CompilePolygonStipple(const GLubyte* mask) {
    RecordImage<&DispatchTable::PolygonStipple>({32, 32, 1, GL_COLOR_INDEX, GL_BITMAP}, mask);
}
void APIENTRY CompileDrawPixels(GLsizei width, GLsizei height, GLenum format, GLenum type, const void* pixels) {
    RecordImage<&DispatchTable::DrawPixels>({width, height, 1, format, type}, pixels, width, height, format, type);
}

// Questions to a proxy are answered at once.
void APIENTRY CompileTexImage1D(GLenum target, GLint level, GLint internalFormat, GLsizei width, GLint border,
                                GLenum format, GLenum type, const void* pixels) {
    if (IsProxyTarget(target)) {
        return ExecTexImage1D(target, level, internalFormat, width, border, format, type, pixels);
    }
    RecordImage<&DispatchTable::TexImage1D>({width, 1, 1, format, type}, pixels, target, level, internalFormat, width,
                                            border, format, type);
}
void APIENTRY CompileTexImage2D(GLenum target, GLint level, GLint internalFormat, GLsizei width, GLsizei height,
                                GLint border, GLenum format, GLenum type, const void* pixels) {
    if (IsProxyTarget(target)) {
        return ExecTexImage2D(target, level, internalFormat, width, height, border, format, type, pixels);
    }
    RecordImage<&DispatchTable::TexImage2D>({width, height, 1, format, type}, pixels, target, level, internalFormat,
                                            width, height, border, format, type);
}
void APIENTRY CompileTexImage3DEXT(GLenum target, GLint level, GLenum internalFormat, GLsizei width, GLsizei height,
                                   GLsizei depth, GLint border, GLenum format, GLenum type, const void* pixels) {
    if (IsProxyTarget(target)) {
        return ExecTexImage3DEXT(target, level, internalFormat, width, height, depth, border, format, type, pixels);
    }
    pixels = SkipImages(GetCurrentContext()->pixel.unpack, width, height, format, type, pixels);
    RecordImage<&DispatchTable::TexImage3DEXT>({width, height, depth, format, type}, pixels, target, level,
                                               internalFormat, width, height, depth, border, format, type);
}
void APIENTRY CompileTexSubImage1D(GLenum target, GLint level, GLint x, GLsizei width, GLenum format, GLenum type,
                                   const void* pixels) {
    RecordImage<&DispatchTable::TexSubImage1D>({width, 1, 1, format, type}, pixels, target, level, x, width, format,
                                               type);
}
void APIENTRY CompileTexSubImage2D(GLenum target, GLint level, GLint x, GLint y, GLsizei width, GLsizei height,
                                   GLenum format, GLenum type, const void* pixels) {
    RecordImage<&DispatchTable::TexSubImage2D>({width, height, 1, format, type}, pixels, target, level, x, y, width,
                                               height, format, type);
}
void APIENTRY CompileTexSubImage3DEXT(GLenum target, GLint level, GLint x, GLint y, GLint z, GLsizei width,
                                      GLsizei height, GLsizei depth, GLenum format, GLenum type, const void* pixels) {
    pixels = SkipImages(GetCurrentContext()->pixel.unpack, width, height, format, type, pixels);
    RecordImage<&DispatchTable::TexSubImage3DEXT>({width, height, depth, format, type}, pixels, target, level, x, y, z,
                                                  width, height, depth, format, type);
}
void APIENTRY CompileColorTableEXT(GLenum target, GLenum internalFormat, GLsizei width, GLenum format, GLenum type,
                                   const void* entries) {
    RecordImage<&DispatchTable::ColorTableEXT>({width, 1, 1, format, type}, entries, target, internalFormat, width,
                                               format, type);
}
void APIENTRY CompileColorSubTableEXT(GLenum target, GLsizei start, GLsizei count, GLenum format, GLenum type,
                                      const void* entries) {
    RecordImage<&DispatchTable::ColorSubTableEXT>({count, 1, 1, format, type}, entries, target, start, count, format,
                                                  type);
}

// ---- Client arrays -------------------------------------------------------------------------------------------------

// They are switched at once, under whichever name.
static bool IsClientArray(GLenum cap) {
    return (cap >= GL_VERTEX_ARRAY && cap <= GL_EDGE_FLAG_ARRAY) || cap == GL_FOG_COORDINATE_ARRAY_EXT ||
           cap == GL_SECONDARY_COLOR_ARRAY_EXT;
}

template <auto Entry> static void RecordSwitch(GLenum cap) {
    RecordCall(
        GetCurrentContext(), 0, [](void*) {},
        [](GLContext* context, const void*, GLenum cap) { (ExecuteTable(context).*Entry)(cap); }, cap);
}
void APIENTRY CompileEnable(GLenum cap) {
    IsClientArray(cap) ? ExecEnableClientState(cap) : RecordSwitch<&DispatchTable::Enable>(cap);
}
void APIENTRY CompileDisable(GLenum cap) {
    IsClientArray(cap) ? ExecDisableClientState(cap) : RecordSwitch<&DispatchTable::Disable>(cap);
}

// ---- Plain arrays --------------------------------------------------------------------------------------------------

template <auto Entry, class T> struct PlayWithArray {
    template <class... Args> void operator()(GLContext* context, const void* data, Args... arguments) const {
        (ExecuteTable(context).*Entry)(arguments..., static_cast<const T*>(data));
    }
};

// An array of `count` values that follows the other arguments.
template <auto Entry, class T, class... Args>
static void RecordValues(const T* values, GLsizei count, Args... arguments) {
    const uint64_t bytes = values && count > 0 ? uint64_t(uint32_t(count)) * sizeof(T) : 0;
    RecordCall(
        GetCurrentContext(), bytes, [=](void* copy) { memcpy(copy, values, size_t(bytes)); }, PlayWithArray<Entry, T>{},
        arguments...);
}

void APIENTRY CompilePixelMapfv(GLenum map, GLsizei size, const GLfloat* values) {
    RecordValues<&DispatchTable::PixelMapfv>(values, size, map, size);
}
void APIENTRY CompilePixelMapuiv(GLenum map, GLsizei size, const GLuint* values) {
    RecordValues<&DispatchTable::PixelMapuiv>(values, size, map, size);
}
void APIENTRY CompilePixelMapusv(GLenum map, GLsizei size, const GLushort* values) {
    RecordValues<&DispatchTable::PixelMapusv>(values, size, map, size);
}
void APIENTRY CompileProgramStringARB(GLenum target, GLenum format, GLsizei length, const void* text) {
    if (format != GL_PROGRAM_FORMAT_ASCII_ARB || length < 0) {
        return RecordError(GetCurrentContext(), GL_INVALID_ENUM);
    }
    RecordValues<&DispatchTable::ProgramStringARB>(static_cast<const char*>(text), length, target, format, length);
}

void APIENTRY CompilePrioritizeTextures(GLsizei n, const GLuint* textures, const GLfloat* priorities) {
    if (n < 0) {
        RecordError(GetCurrentContext(), GL_INVALID_VALUE);
    }
    for (GLsizei i = 0; i < n; ++i) {
        RecordCall(
            GetCurrentContext(), 0, [](void*) {},
            [](GLContext* context, const void*, GLuint texture, GLfloat priority) {
                ExecuteTable(context).PrioritizeTextures(1, &texture, &priority);
            },
            textures[i], priorities[i]);
    }
}

#define RECT_ENTRIES(suffix, T)                                      \
    void APIENTRY CompileRect##suffix##v(const T* v1, const T* v2) { \
        CompileRect##suffix(v1[0], v1[1], v2[0], v2[1]);             \
    }
RECT_ENTRIES(d, GLdouble)
RECT_ENTRIES(f, GLfloat)
RECT_ENTRIES(i, GLint)
RECT_ENTRIES(s, GLshort)

// ---- Maps ----------------------------------------------------------------------------------------------------------
// The points are kept without gaps. What the call will refuse is kept without points.

template <auto Entry, class T>
static void RecordMap1(GLenum target, T u1, T u2, GLint stride, GLint order, const T* points) {
    GLContext* context = GetCurrentContext();
    const int components = MapTargetComponents(target);
    const bool valid =
        components > 0 && stride >= components && order > 0 && order <= context->limits.evalOrder && points;
    RecordCall(
        context, valid ? sizeof(T) * size_t(order * components) : 0,
        [=](void* copy) {
            for (int i = 0; i < order; ++i) {
                std::copy_n(points + int64_t(i) * stride, components, static_cast<T*>(copy) + i * components);
            }
        },
        PlayWithArray<Entry, T>{}, target, u1, u2, valid ? GLint(components) : stride, order);
}

template <auto Entry, class T> static void RecordMap2(GLenum target, T u1, T u2, GLint uStride, GLint uOrder, T v1,
                                                      T v2, GLint vStride, GLint vOrder, const T* points) {
    GLContext* context = GetCurrentContext();
    const int components = MapTargetComponents(target), most = context->limits.evalOrder;
    const bool valid = components > 0 && uStride >= components && vStride >= components && uOrder > 0 && vOrder > 0 &&
                       uOrder <= most && vOrder <= most && points;
    RecordCall(
        context, valid ? sizeof(T) * size_t(uOrder * vOrder * components) : 0,
        [=](void* copy) {
            auto* to = static_cast<T*>(copy);
            for (int i = 0; i < uOrder * vOrder; ++i, to += components) {
                std::copy_n(points + int64_t(i / vOrder) * uStride + int64_t(i % vOrder) * vStride, components, to);
            }
        },
        PlayWithArray<Entry, T>{}, target, u1, u2, valid ? GLint(components * vOrder) : uStride, uOrder, v1, v2,
        valid ? GLint(components) : vStride, vOrder);
}

void APIENTRY CompileMap1f(GLenum target, GLfloat u1, GLfloat u2, GLint stride, GLint order, const GLfloat* points) {
    RecordMap1<&DispatchTable::Map1f>(target, u1, u2, stride, order, points);
}
void APIENTRY CompileMap1d(GLenum target, GLdouble u1, GLdouble u2, GLint stride, GLint order, const GLdouble* points) {
    RecordMap1<&DispatchTable::Map1d>(target, u1, u2, stride, order, points);
}
void APIENTRY CompileMap2f(GLenum target, GLfloat u1, GLfloat u2, GLint uStride, GLint uOrder, GLfloat v1, GLfloat v2,
                           GLint vStride, GLint vOrder, const GLfloat* points) {
    RecordMap2<&DispatchTable::Map2f>(target, u1, u2, uStride, uOrder, v1, v2, vStride, vOrder, points);
}
void APIENTRY CompileMap2d(GLenum target, GLdouble u1, GLdouble u2, GLint uStride, GLint uOrder, GLdouble v1,
                           GLdouble v2, GLint vStride, GLint vOrder, const GLdouble* points) {
    RecordMap2<&DispatchTable::Map2d>(target, u1, u2, uStride, uOrder, v1, v2, vStride, vOrder, points);
}
