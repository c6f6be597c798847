// The entry points that set current vertex attributes: the hottest of all. They store and pack, and test nothing that
// validation can decide.
#include <algorithm>

#include "geometry/geometry.h"
#include "glcore/glcore.h"
#include "icd/entries.h"

// ---- Colours -------------------------------------------------------------------------------------------------------

template <int N, class T> static void SetColor(const T* v) {
    GLContext* context = GetCurrentContext();
    CurrentAttribs& current = context->state.current;
    for (int i = 0; i < N; ++i) {
        current.color[i] = float(Normalized(v[i]));
    }
    if (N == 3) {
        current.color[3] = 1;
    }
    if constexpr (std::is_same_v<T, GLubyte>) {
        current.packedColor = uint32_t(N == 4 ? v[3] : 0xFF) << 24 | v[0] << 16 | v[1] << 8 | v[2];
    } else {
        current.packedColor = N == 4 ? PackColorRGBA(current.color) : PackColorRGB(current.color);
    }
    context->geometry.procs.colorMaterial(context);
}

// The secondary colour as vertices use it: clamped, in colour-buffer units.
static void UpdateScaledSecondaryColor(GLContext* context) {
    CurrentAttribs& current = context->state.current;
    for (int i = 0; i < 4; ++i) {
        current.scaledSecondaryColor[i] =
            std::min(std::max(current.secondaryColor[i], 0.0f), 1.0f) * context->colorScales.scale[i];
    }
}

template <class T> static void SetSecondaryColor(const T* v) {
    GLContext* context = GetCurrentContext();
    CurrentAttribs& current = context->state.current;
    for (int i = 0; i < 3; ++i) {
        current.secondaryColor[i] = float(Normalized(v[i]));
    }
    current.secondaryColor[3] = 0;
    current.packedSecondaryColor = PackColorRGB(current.secondaryColor);
    UpdateScaledSecondaryColor(context);
}

#define COLOR_ENTRIES(suffix, T)                                             \
    void APIENTRY ExecColor3##suffix(T red, T green, T blue) {               \
        const T v[] = {red, green, blue};                                    \
        SetColor<3>(v);                                                      \
    }                                                                        \
    void APIENTRY ExecColor4##suffix(T red, T green, T blue, T alpha) {      \
        const T v[] = {red, green, blue, alpha};                             \
        SetColor<4>(v);                                                      \
    }                                                                        \
    void APIENTRY ExecColor4##suffix##v(const T* v) {                        \
        SetColor<4>(v);                                                      \
    }                                                                        \
    void APIENTRY ExecSecondaryColor3##suffix##EXT(T red, T green, T blue) { \
        const T v[] = {red, green, blue};                                    \
        SetSecondaryColor(v);                                                \
    }
COLOR_ENTRIES(b, GLbyte)
COLOR_ENTRIES(ub, GLubyte)
COLOR_ENTRIES(s, GLshort)
COLOR_ENTRIES(us, GLushort)
COLOR_ENTRIES(i, GLint)
COLOR_ENTRIES(ui, GLuint)
COLOR_ENTRIES(f, GLfloat)
COLOR_ENTRIES(d, GLdouble)

#define COLOR_VECTOR_ENTRIES(suffix, T)                           \
    void APIENTRY ExecColor3##suffix##v(const T* v) {             \
        SetColor<3>(v);                                           \
    }                                                             \
    void APIENTRY ExecSecondaryColor3##suffix##vEXT(const T* v) { \
        SetSecondaryColor(v);                                     \
    }
COLOR_VECTOR_ENTRIES(b, GLbyte)
COLOR_VECTOR_ENTRIES(ub, GLubyte)
COLOR_VECTOR_ENTRIES(s, GLshort)
COLOR_VECTOR_ENTRIES(us, GLushort)
COLOR_VECTOR_ENTRIES(i, GLint)
COLOR_VECTOR_ENTRIES(ui, GLuint)
COLOR_VECTOR_ENTRIES(d, GLdouble)

static bool SameRgb(const float* a, const float* b) {
    return a[0] == b[0] && a[1] == b[1] && a[2] == b[2];
}

// Applications repeat these two for every vertex; an unchanged colour needs no work.
void APIENTRY ExecColor3fv(const GLfloat* v) {
    const CurrentAttribs& current = GetCurrentContext()->state.current;
    if (!SameRgb(v, current.color) || current.color[3] != 1) {
        SetColor<3>(v);
    }
}
void APIENTRY ExecSecondaryColor3fvEXT(const GLfloat* v) {
    if (!SameRgb(v, GetCurrentContext()->state.current.secondaryColor)) {
        SetSecondaryColor(v);
    }
}

// ---- Index, fog coordinate, normal, edge flag ----------------------------------------------------------------------

#define INDEX_ENTRIES(suffix, T)                              \
    void APIENTRY ExecIndex##suffix(T c) {                    \
        GetCurrentContext()->state.current.index = float(c);  \
    }                                                         \
    void APIENTRY ExecIndex##suffix##v(const T* c) {          \
        GetCurrentContext()->state.current.index = float(*c); \
    }
INDEX_ENTRIES(ub, GLubyte)
INDEX_ENTRIES(s, GLshort)
INDEX_ENTRIES(i, GLint)
INDEX_ENTRIES(f, GLfloat)
INDEX_ENTRIES(d, GLdouble)

#define FOG_COORD_ENTRIES(suffix, T)                                 \
    void APIENTRY ExecFogCoord##suffix##EXT(T coord) {               \
        GetCurrentContext()->state.current.fogCoord = float(coord);  \
    }                                                                \
    void APIENTRY ExecFogCoord##suffix##vEXT(const T* coord) {       \
        GetCurrentContext()->state.current.fogCoord = float(*coord); \
    }
FOG_COORD_ENTRIES(f, GLfloat)
FOG_COORD_ENTRIES(d, GLdouble)

template <class T> static void SetNormal(T x, T y, T z) {
    float* normal = GetCurrentContext()->state.current.normal;
    normal[0] = float(Normalized(x));
    normal[1] = float(Normalized(y));
    normal[2] = float(Normalized(z));
}

#define NORMAL_ENTRIES(suffix, T)                         \
    void APIENTRY ExecNormal3##suffix(T nx, T ny, T nz) { \
        SetNormal(nx, ny, nz);                            \
    }                                                     \
    void APIENTRY ExecNormal3##suffix##v(const T* v) {    \
        SetNormal(v[0], v[1], v[2]);                      \
    }
NORMAL_ENTRIES(b, GLbyte)
NORMAL_ENTRIES(s, GLshort)
NORMAL_ENTRIES(i, GLint)
NORMAL_ENTRIES(f, GLfloat)
NORMAL_ENTRIES(d, GLdouble)

void APIENTRY ExecEdgeFlag(GLboolean flag) {
    GLContext* context = GetCurrentContext();
    context->geometry.edgeFlagBit = flag ? uint32_t(VertexEdge) : 0;
    if (!flag && context->hw.look.frontMode != GL_FILL) {
        HideEdges(context);
    }
}
void APIENTRY ExecEdgeFlagv(const GLboolean* flag) {
    ExecEdgeFlag(*flag);
}

// ---- Texture coordinates -------------------------------------------------------------------------------------------

template <int N, class T> static void SetTexCoord(GLContext* context, uint32_t unit, const T* v) {
    float* coord = context->state.current.texCoord[unit];
    coord[0] = float(v[0]);
    coord[1] = N > 1 ? float(v[1]) : 0;
    coord[2] = N > 2 ? float(v[2]) : 0;
    coord[3] = N > 3 ? float(v[3]) : 1;
    if (N == 4 && coord[3] != 1) {
        ProjectTexture(context, int(unit));
    }
}

template <int N, class T> static void SetMultiTexCoord(uint32_t unit, const T* v) {
    GLContext* context = GetCurrentContext();
    if (unit < uint32_t(context->textureUnits)) {
        SetTexCoord<N>(context, unit, v);
    } else {
        SetGLError(GL_INVALID_ENUM);
    }
}

// The parameters and the array of N coordinates.
#define COORDS_1(T) T s
#define COORDS_2(T) T s, T t
#define COORDS_3(T) T s, T t, T r
#define COORDS_4(T) T s, T t, T r, T q
#define VALUES_1 \
    { s }
#define VALUES_2 \
    { s, t }
#define VALUES_3 \
    { s, t, r }
#define VALUES_4 \
    { s, t, r, q }

#define TEX_COORD_ENTRIES(N, suffix, T)                                             \
    void APIENTRY ExecTexCoord##N##suffix(COORDS_##N(T)) {                          \
        const T v[] = VALUES_##N;                                                   \
        SetTexCoord<N>(GetCurrentContext(), 0, v);                                  \
    }                                                                               \
    void APIENTRY ExecTexCoord##N##suffix##v(const T* v) {                          \
        SetTexCoord<N>(GetCurrentContext(), 0, v);                                  \
    }                                                                               \
    void APIENTRY ExecMultiTexCoord##N##suffix##ARB(GLenum target, COORDS_##N(T)) { \
        const T v[] = VALUES_##N;                                                   \
        SetMultiTexCoord<N>(target - GL_TEXTURE0, v);                               \
    }                                                                               \
    void APIENTRY ExecMultiTexCoord##N##suffix##vARB(GLenum target, const T* v) {   \
        SetMultiTexCoord<N>(target - GL_TEXTURE0, v);                               \
    }                                                                               \
    void APIENTRY ExecMultiTexCoord##N##suffix##vSGIS(GLenum target, const T* v) {  \
        SetMultiTexCoord<N>(target - FirstTextureSGIS, v);                          \
    }
#define TEX_COORD_SGIS_ENTRY(Name, N, T)                   \
    void APIENTRY Name(GLenum target, COORDS_##N(T)) {     \
        const T v[] = VALUES_##N;                          \
        SetMultiTexCoord<N>(target - FirstTextureSGIS, v); \
    }
#define TEX_COORD_TYPES(N)                                        \
    TEX_COORD_ENTRIES(N, s, GLshort)                              \
    TEX_COORD_ENTRIES(N, i, GLint)                                \
    TEX_COORD_ENTRIES(N, f, GLfloat)                              \
    TEX_COORD_ENTRIES(N, d, GLdouble)                             \
    TEX_COORD_SGIS_ENTRY(ExecMultiTexCoord##N##sSGIS, N, GLshort) \
    TEX_COORD_SGIS_ENTRY(ExecMultiTexCoord##N##iSGIS, N, GLint)   \
    TEX_COORD_SGIS_ENTRY(ExecMultiTexCoord##N##dSGIS, N, GLdouble)
TEX_COORD_TYPES(1)
TEX_COORD_TYPES(2)
TEX_COORD_TYPES(3)
TEX_COORD_TYPES(4)
TEX_COORD_SGIS_ENTRY(ExecMultiTexCoord1fSGIS, 1, GLfloat)
TEX_COORD_SGIS_ENTRY(ExecMTexCoord2fSGIS, 2, GLfloat)  // the extension's own name for it
TEX_COORD_SGIS_ENTRY(ExecMultiTexCoord3fSGIS, 3, GLfloat)
TEX_COORD_SGIS_ENTRY(ExecMultiTexCoord4fSGIS, 4, GLfloat)

// ---- Vertices ------------------------------------------------------------------------------------------------------
// The float forms stand with glBegin; every other one ends in a float vector of the dispatch table in use.

#define VERTEX_ENTRIES(N, suffix, T)                                            \
    void APIENTRY ExecVertex##N##suffix##v(const T* v) {                        \
        float coords[N];                                                        \
        std::transform(v, v + N, coords, [](T value) { return float(value); }); \
        GetCurrentContext()->dispatchInUse->Vertex##N##fv(coords);              \
    }
#define VERTEX_TYPES(N)           \
    VERTEX_ENTRIES(N, s, GLshort) \
    VERTEX_ENTRIES(N, i, GLint)   \
    VERTEX_ENTRIES(N, d, GLdouble)
VERTEX_TYPES(2)
VERTEX_TYPES(3)
VERTEX_TYPES(4)

#define VERTEX_SCALAR_ENTRIES(suffix, T)                            \
    void APIENTRY ExecVertex2##suffix(T x, T y) {                   \
        const float v[] = {float(x), float(y)};                     \
        GetCurrentContext()->dispatchInUse->Vertex2fv(v);           \
    }                                                               \
    void APIENTRY ExecVertex3##suffix(T x, T y, T z) {              \
        const float v[] = {float(x), float(y), float(z)};           \
        GetCurrentContext()->dispatchInUse->Vertex3fv(v);           \
    }                                                               \
    void APIENTRY ExecVertex4##suffix(T x, T y, T z, T w) {         \
        const float v[] = {float(x), float(y), float(z), float(w)}; \
        GetCurrentContext()->dispatchInUse->Vertex4fv(v);           \
    }
VERTEX_SCALAR_ENTRIES(s, GLshort)
VERTEX_SCALAR_ENTRIES(i, GLint)
VERTEX_SCALAR_ENTRIES(d, GLdouble)
