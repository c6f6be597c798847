// The table through which a thread's OpenGL calls go.
#pragma once

#include <GL/gl.h>

namespace Loader {

// As the driver hands it over: the count of its entries, then the entries.
struct GlTable {
    ULONG count;
#define GL_FUNCTION(result, name, parameters, arguments) result(APIENTRY* name) parameters;
#include "loader/gl_functions.inc"
#undef GL_FUNCTION
};
constexpr ULONG GlFunctionCount = 336, OldGlFunctionCount = 306;
static_assert(sizeof(GlTable) == (1 + GlFunctionCount) * 4);

// The table of threads without a context: its functions do nothing.
extern const GlTable NothingTable;

struct Context;

struct Thread {
    const GlTable* table;  // first, for the speed of every call
    Context* context;
    HDC dc;
    GlTable copy;  // of the driver's table
};
extern constinit thread_local Thread CurrentThread __attribute__((tls_model("initial-exec")));

}  // namespace Loader
