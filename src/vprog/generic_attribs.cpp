// The current values of the generic vertex attributes.
#include "glcore/glcore.h"
#include "icd/entries.h"

// Attribute 0 is the vertex: inside a primitive it draws one.
static void StoreAttrib(GLuint index, const float value[4]) {
    GLContext* context = GetCurrentContext();
    if (index >= MaxGenericAttribs) {
        return SetGLError(GL_INVALID_VALUE);
    }
    memcpy(context->state.current.generic[index], value, sizeof(float) * 4);
    // The value is stored first and then also sent on as a vertex. Outside a primitive, attribute
    // 0 is merely stored like the others. The call goes through the dispatch table in use, so it
    // reaches whichever Vertex4fv is installed there at the moment.
    if (index == 0 && context->validation.beginState == InsideBegin) {
        context->dispatchInUse->Vertex4fv(value);
    }
}

// Fills the components that the caller didn't give with 0, 0 and 1 for y, z and w, so two values 3
// and 4 become (3, 4, 0, 1). Integers keep their magnitude: a GLubyte of 255 is stored as 255.0.
template <int N, class T> static void SetAttrib(GLuint index, const T* v) {
    // The inner conditions choose index 0 for components beyond N. Those reads are never made, but
    // the index stays inside a shorter array even in the branch that isn't taken.
    const float value[4] = {float(v[0]), N > 1 ? float(v[N > 1]) : 0, N > 2 ? float(v[N > 2 ? 2 : 0]) : 0,
                            N > 3 ? float(v[N > 3 ? 3 : 0]) : 1};
    StoreAttrib(index, value);
}
// Needs four values at v, as there is no shorter normalized form. Unlike SetAttrib, it passes each
// integer through Normalized before storing it, where OpenGL has the full range of an unsigned
// type stand for 0 to 1 and that of a signed one for -1 to 1.
template <class T> static void SetNormalizedAttrib(GLuint index, const T* v) {
    const float value[4] = {float(Normalized(v[0])), float(Normalized(v[1])), float(Normalized(v[2])),
                            float(Normalized(v[3]))};
    StoreAttrib(index, value);
}

// Makes eight entry points for one type: one to four components, each as separate arguments and as
// a pointer. Separate arguments are gathered into an array first, so that both forms share
// SetAttrib and its defaults. The pointer forms read exactly as many values as their name says.
#define ATTRIB_ENTRIES(suffix, T)                                                    \
    void APIENTRY ExecVertexAttrib1##suffix##ARB(GLuint index, T x) {                \
        SetAttrib<1>(index, &x);                                                     \
    }                                                                                \
    void APIENTRY ExecVertexAttrib2##suffix##ARB(GLuint index, T x, T y) {           \
        const T v[] = {x, y};                                                        \
        SetAttrib<2>(index, v);                                                      \
    }                                                                                \
    void APIENTRY ExecVertexAttrib3##suffix##ARB(GLuint index, T x, T y, T z) {      \
        const T v[] = {x, y, z};                                                     \
        SetAttrib<3>(index, v);                                                      \
    }                                                                                \
    void APIENTRY ExecVertexAttrib4##suffix##ARB(GLuint index, T x, T y, T z, T w) { \
        const T v[] = {x, y, z, w};                                                  \
        SetAttrib<4>(index, v);                                                      \
    }                                                                                \
    void APIENTRY ExecVertexAttrib1##suffix##vARB(GLuint index, const T* v) {        \
        SetAttrib<1>(index, v);                                                      \
    }                                                                                \
    void APIENTRY ExecVertexAttrib2##suffix##vARB(GLuint index, const T* v) {        \
        SetAttrib<2>(index, v);                                                      \
    }                                                                                \
    void APIENTRY ExecVertexAttrib3##suffix##vARB(GLuint index, const T* v) {        \
        SetAttrib<3>(index, v);                                                      \
    }                                                                                \
    void APIENTRY ExecVertexAttrib4##suffix##vARB(GLuint index, const T* v) {        \
        SetAttrib<4>(index, v);                                                      \
    }
// These three types get all eight forms. The other integer types below have only the
// four-component pointer form, and there too the plain entries convert without scaling, while
// those with N in their name normalize.
ATTRIB_ENTRIES(s, GLshort)
ATTRIB_ENTRIES(f, GLfloat)
ATTRIB_ENTRIES(d, GLdouble)

#define INTEGER_ATTRIB_ENTRY(suffix, T)                                       \
    void APIENTRY ExecVertexAttrib4##suffix##vARB(GLuint index, const T* v) { \
        SetAttrib<4>(index, v);                                               \
    }
INTEGER_ATTRIB_ENTRY(b, GLbyte)
INTEGER_ATTRIB_ENTRY(ub, GLubyte)
INTEGER_ATTRIB_ENTRY(us, GLushort)
INTEGER_ATTRIB_ENTRY(i, GLint)
INTEGER_ATTRIB_ENTRY(ui, GLuint)

#define NORMALIZED_ATTRIB_ENTRY(suffix, T)                                     \
    void APIENTRY ExecVertexAttrib4N##suffix##vARB(GLuint index, const T* v) { \
        SetNormalizedAttrib(index, v);                                         \
    }
NORMALIZED_ATTRIB_ENTRY(b, GLbyte)
NORMALIZED_ATTRIB_ENTRY(ub, GLubyte)
NORMALIZED_ATTRIB_ENTRY(s, GLshort)
NORMALIZED_ATTRIB_ENTRY(us, GLushort)
NORMALIZED_ATTRIB_ENTRY(i, GLint)
NORMALIZED_ATTRIB_ENTRY(ui, GLuint)

void APIENTRY ExecVertexAttrib4NubARB(GLuint index, GLubyte x, GLubyte y, GLubyte z, GLubyte w) {
    // The one normalized entry that takes separate arguments; the array lets it share the path of
    // the pointer forms.
    const GLubyte v[] = {x, y, z, w};
    SetNormalizedAttrib(index, v);
}

// ---- Queries -------------------------------------------------------------------------------------------------------

template <class T> static void GetAttrib(GLuint index, GLenum pname, T* params) {
    const GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (index >= MaxGenericAttribs) {
        return SetGLError(GL_INVALID_VALUE);
    }
    const ClientArrayState& client = context->arrays.client;
    const VertexArrayRecord& array = client.generic[index];
    switch (pname) {
        // Enabled arrays are kept as one bit per attribute: with a mask of 10, attribute 3 gives
        // 10 >> 3 & 1 = 1 and attribute 2 gives 0. The answers about the array are a single value
        // each.
        case GL_VERTEX_ATTRIB_ARRAY_ENABLED_ARB: *params = T(client.genericMask >> index & 1); return;
        case GL_VERTEX_ATTRIB_ARRAY_SIZE_ARB: *params = T(array.size); return;
        case GL_VERTEX_ATTRIB_ARRAY_STRIDE_ARB: *params = T(array.stride); return;
        case GL_VERTEX_ATTRIB_ARRAY_TYPE_ARB: *params = T(array.type); return;
        case GL_VERTEX_ATTRIB_ARRAY_NORMALIZED_ARB: *params = T(array.normalized); return;
        // The only query that writes four values, so params must have room for all of them.
        case GL_CURRENT_VERTEX_ATTRIB_ARB:
            for (int i = 0; i < 4; ++i) {
                const float value = context->state.current.generic[index][i];
                // A plain cast to an integer is undefined in C++ when the value doesn't fit the
                // type, so integer queries go through Truncate instead.
                params[i] = std::is_integral_v<T> ? Truncate<T>(value) : T(value);
            }
            return;
        default: SetGLError(GL_INVALID_ENUM);
    }
}

void APIENTRY ExecGetVertexAttribfvARB(GLuint index, GLenum pname, GLfloat* params) {
    GetAttrib(index, pname, params);
}
void APIENTRY ExecGetVertexAttribdvARB(GLuint index, GLenum pname, GLdouble* params) {
    GetAttrib(index, pname, params);
}
void APIENTRY ExecGetVertexAttribivARB(GLuint index, GLenum pname, GLint* params) {
    GetAttrib(index, pname, params);
}

// Returns the client's pointer itself, not the data behind it. The record keeps it as a pointer to
// const bytes while the caller receives a plain GLvoid*, hence the const_cast. On an error,
// nothing is written to pointer.
void APIENTRY ExecGetVertexAttribPointervARB(GLuint index, GLenum pname, GLvoid** pointer) {
    const GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (index >= MaxGenericAttribs || pname != GL_VERTEX_ATTRIB_ARRAY_POINTER_ARB) {
        return SetGLError(GL_INVALID_VALUE);
    }
    *pointer = const_cast<uint8_t*>(context->arrays.client.generic[index].pointer);
}
