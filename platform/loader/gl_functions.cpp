// The gl* functions of programs: each is a jump through the thread's table.
#include "loader/gl_table.h"

namespace Loader {

namespace {

// Converts to every function that returns zero and takes its arguments from the stack.
struct NothingType {
    template <class Result, class... Arguments> using Function = Result(APIENTRY*)(Arguments...);
    template <class Result, class... Arguments> static Result APIENTRY Return(Arguments...) { return Result(); }
    template <class Result, class... Arguments> constexpr operator Function<Result, Arguments...>() const {
        return Return<Result, Arguments...>;
    }
};
constexpr NothingType Nothing;

}  // namespace

const GlTable NothingTable = {
    GlFunctionCount,
#define GL_FUNCTION(result, name, parameters, arguments) Nothing,
#include "loader/gl_functions.inc"
#undef GL_FUNCTION
};

constinit thread_local Thread CurrentThread = {&NothingTable, nullptr, nullptr, {}};

}  // namespace Loader

#define GL_FUNCTION(result, name, parameters, arguments)    \
    result APIENTRY name parameters {                       \
        return Loader::CurrentThread.table->name arguments; \
    }
#include "loader/gl_functions.inc"
