// Program objects: their names, text and parameters, and the entry points for all of them.
#include <algorithm>
#include <cstdlib>

#include "glcore/glcore.h"
#include "icd/entries.h"
#include "vprog/program.h"
#include "vprog/vprog.h"

// ---- Objects -------------------------------------------------------------------------------------------------------

static void DestroyProgram(GLContext*, NamedObject* object) {
    auto* program = static_cast<ProgramObject*>(object);
    // Loaded programs are counted apart from their objects, so one that is still running outlives
    // the object it came from. Null is fine here.
    ReleaseLoadedProgram(program->loaded);
    free(program);
}

// With one reference, the caller's. Null when memory ran out.
static ProgramObject* CreateProgram(uint32_t name) {
    // The zeroed memory is the initial state: no loaded program, all counts 0, and local
    // parameters of zero.
    auto* program = static_cast<ProgramObject*>(calloc(1, sizeof(ProgramObject)));
    if (program) {
        program->refCount = 1;
        program->destroy = DestroyProgram;
        program->name = name;
    }
    return program;
}

static void MarkProgram(GLContext* context) {
    MarkDirty(context, DIRTY_PROGRAM);
}

// Makes an object current, and takes over the caller's reference.
static void UseProgram(GLContext* context, ProgramObject* program) {
    ProgramObject* former = context->programs.current;
    context->programs.current = program;
    // Released after the new one is in place, so current does not point at a freed object in
    // between. Binding the current object again works too: LockProgram added one reference and
    // this drops one. At the first call there is no former object, and null goes through.
    UnlockNamedObject(context, former);
    MarkProgram(context);
}

static void UseDefaultProgram(GLContext* context) {
    // The context keeps one reference in defaultProgram for its whole life, and current needs
    // another, which UseProgram takes over. Relaxed order is enough, since the object can't vanish
    // while the first one is held.
    __atomic_add_fetch(&context->programs.defaultProgram->refCount, 1, __ATOMIC_RELAXED);
    UseProgram(context, context->programs.defaultProgram);
}

// The object of a name with a reference for the caller, made when the name has none; null when memory ran out.
static ProgramObject* LockProgram(GLContext* context, uint32_t name) {
    NameTable* table = context->programs.names;
    // Held over both the search and the store, so two contexts that share the table can't each
    // make an object for the same name.
    const NameTableLock lock(table);
    if (NamedObject* found = LockNamedObject(table, name)) {
        return static_cast<ProgramObject*>(found);
    }
    ProgramObject* program = CreateProgram(name);
    if (!program) {
        SetGLError(GL_OUT_OF_MEMORY);
    } else if (!StoreNamedObject(context, table, name, program)) {
        // Gives back the reference from CreateProgram, which is the only one, as the table did not
        // take the object.
        UnlockNamedObject(context, program);
        return nullptr;
    }
    // The reference from CreateProgram now belongs to the table, so the caller gets a second one
    // by the ordinary search.
    return program ? static_cast<ProgramObject*>(LockNamedObject(table, name)) : nullptr;
}

static void BindProgramCore(GLContext* context, uint32_t name) {
    // Name 0 means the default program, which belongs to the context and is not kept in the table
    // of names.
    if (name == 0) {
        UseDefaultProgram(context);
    } else if (ProgramObject* program = LockProgram(context, name)) {
        UseProgram(context, program);
    }
}

bool InitProgramState(GLContext* context) {
    ProgramState& programs = context->programs;
    // -1 is what a query of the error position gives as long as no program failed.
    programs.errorPosition = -1;
    programs.errorString = "";
    programs.defaultProgram = CreateProgram(0);
    if (!programs.defaultProgram) {
        return false;
    }
    UseDefaultProgram(context);
    // A table that is already in place is kept.
    if (!programs.names) {
        programs.names = CreateNameTable(context);
    }
    return programs.names;
}

void FreeProgramState(GLContext* context) {
    ProgramState& programs = context->programs;
    // Matches the two references of InitProgramState: when the default program is also current, it
    // is unlocked twice, once for each pointer.
    UnlockNamedObject(context, programs.current);
    UnlockNamedObject(context, programs.defaultProgram);
    // The loaded program in use has its own reference, apart from the one of the object it came
    // from.
    ReleaseLoadedProgram(programs.running);
    programs.current = programs.defaultProgram = nullptr;
    programs.running = nullptr;
    ReleaseNameTable(context, programs.names);
}

void SharePrograms(GLContext* context, GLContext* source) {
    // The new share is taken before the old table is released. If both contexts already use the
    // same table, it then can't drop to zero users in between.
    NameTable* shared = ShareNameTable(source->programs.names);
    ReleaseNameTable(context, context->programs.names);
    context->programs.names = shared;
}

// ---- Names ---------------------------------------------------------------------------------------------------------

void APIENTRY ExecGenProgramsARB(GLsizei n, GLuint* programs) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (n < 0) {
        return SetGLError(GL_INVALID_VALUE);
    }
    // Hands out names and no objects; LockProgram makes the object when a name is first bound.
    if (n > 0 && programs) {
        GenNames(context, context->programs.names, uint32_t(n), programs);
    }
}

void APIENTRY ExecDeleteProgramsARB(GLsizei n, const GLuint* programs) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (n < 0) {
        return SetGLError(GL_INVALID_VALUE);
    }
    // A null array is passed over without an error, like a count of 0.
    for (GLsizei i = 0; i < n && programs; ++i) {
        // Name 0 is skipped silently, so the default program can't be deleted.
        if (programs[i] == 0) {
            continue;
        }
        // The current program is unbound first, and the default takes its place. If the same name
        // comes twice in the array, the second finds the default current, whose name is 0, and
        // does not match.
        if (programs[i] == context->programs.current->name) {
            UseDefaultProgram(context);
        }
        // Other contexts may still have the object current; their references keep it alive after
        // its name is gone.
        DeleteNameRange(context, context->programs.names, programs[i], 1);
    }
}

GLboolean APIENTRY ExecIsProgramARB(GLuint program) {
    GLContext* context = GetContextOutsideBegin();
    // A successful search adds a reference, which has to be given back. The answer afterwards
    // rests on the pointer alone and does not touch the object, which may be gone by then. Without
    // a context or with name 0 there is no search.
    NamedObject* object = context && program ? LockNamedObject(context->programs.names, program) : nullptr;
    UnlockNamedObject(context, object);
    return object != nullptr;
}

void APIENTRY ExecBindProgramARB(GLenum target, GLuint program) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (target != GL_VERTEX_PROGRAM_ARB) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    BindProgramCore(context, program);
}

// ---- Text ----------------------------------------------------------------------------------------------------------

void APIENTRY ExecProgramStringARB(GLenum target, GLenum format, GLsizei len, const GLvoid* string) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (target != GL_VERTEX_PROGRAM_ARB) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    // A null string is accepted only together with a length of 0, where it is not read. The empty
    // text then fails in the parser for want of a header.
    if (len < 0 || (len > 0 && !string)) {
        return SetGLError(GL_INVALID_VALUE);
    }
    ProgramObject* program = context->programs.current;
    // Stored before the parse and whatever its outcome, so queries tell about the last string that
    // was given.
    program->length = len;
    program->format = format;
    LoadProgram(context, program, static_cast<const char*>(string), len);
    // Needed after a failure too, because LoadProgram has then replaced the loaded program by
    // null.
    MarkProgram(context);
}

void APIENTRY ExecGetProgramStringARB(GLenum target, GLenum pname, GLvoid* string) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (target != GL_VERTEX_PROGRAM_ARB || pname != GL_PROGRAM_STRING_ARB) {
        return SetGLError(GL_INVALID_VALUE);
    }
    // Another context sharing the names could load new text into the same object; the lock keeps
    // the block from being freed during the copy.
    const NameTableLock lock(context->programs.names);
    if (const LoadedProgram* loaded = context->programs.current->loaded) {
        // Copies the bytes without a terminating nul, so the application's buffer must hold
        // loaded->length bytes. With nothing loaded, the buffer stays as it is.
        memcpy(string, loaded->text, size_t(loaded->length));
    }
}

void APIENTRY ExecGetProgramivARB(GLenum target, GLenum pname, GLint* params) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (target != GL_VERTEX_PROGRAM_ARB) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    const NameTableLock lock(context->programs.names);
    const ProgramObject& program = *context->programs.current;
    static constexpr LoadedProgram nothing = {};
    const LoadedProgram& loaded = program.loaded ? *program.loaded : nothing;
    switch (pname) {
        case GL_PROGRAM_LENGTH_ARB: *params = program.length; return;
        case GL_PROGRAM_FORMAT_ARB: *params = GLint(program.format); return;
        case GL_PROGRAM_BINDING_ARB: *params = GLint(program.name); return;
        case GL_PROGRAM_INSTRUCTIONS_ARB:
        // The native counts and limits are the same as the plain ones, so a program that loaded is
        // within the native limits as well, and that query answers GL_TRUE without a look at it.
        // The end mark added by TranslateProgram is not counted.
        case GL_PROGRAM_NATIVE_INSTRUCTIONS_ARB: *params = program.counts.instructions; return;
        case GL_MAX_PROGRAM_INSTRUCTIONS_ARB:
        case GL_MAX_PROGRAM_NATIVE_INSTRUCTIONS_ARB: *params = MaxProgramInstructions; return;
        case GL_PROGRAM_TEMPORARIES_ARB:
        case GL_PROGRAM_NATIVE_TEMPORARIES_ARB: *params = program.counts.temporaries; return;
        case GL_MAX_PROGRAM_TEMPORARIES_ARB:
        case GL_MAX_PROGRAM_NATIVE_TEMPORARIES_ARB: *params = MaxProgramTemporaries; return;
        case GL_PROGRAM_PARAMETERS_ARB:
        // Counts registers after sharing: two variables bound to the same state add 1, not 2.
        case GL_PROGRAM_NATIVE_PARAMETERS_ARB: *params = loaded.paramCount; return;
        case GL_MAX_PROGRAM_PARAMETERS_ARB:
        case GL_MAX_PROGRAM_NATIVE_PARAMETERS_ARB:
        case GL_MAX_PROGRAM_LOCAL_PARAMETERS_ARB:
        case GL_MAX_PROGRAM_ENV_PARAMETERS_ARB: *params = MaxProgramParams; return;
        case GL_PROGRAM_ATTRIBS_ARB:
        case GL_PROGRAM_NATIVE_ATTRIBS_ARB: *params = loaded.attribCount; return;
        case GL_MAX_PROGRAM_ATTRIBS_ARB:
        case GL_MAX_PROGRAM_NATIVE_ATTRIBS_ARB: *params = MaxProgramAttribs; return;
        case GL_PROGRAM_ADDRESS_REGISTERS_ARB:
        case GL_PROGRAM_NATIVE_ADDRESS_REGISTERS_ARB: *params = program.counts.addressRegisters; return;
        case GL_MAX_PROGRAM_ADDRESS_REGISTERS_ARB:
        case GL_MAX_PROGRAM_NATIVE_ADDRESS_REGISTERS_ARB: *params = MaxAddressRegisters; return;
        case GL_PROGRAM_UNDER_NATIVE_LIMITS_ARB: *params = GL_TRUE; return;
        // An unknown name leaves *params untouched.
        default: SetGLError(GL_INVALID_ENUM);
    }
}

// ---- Parameters ----------------------------------------------------------------------------------------------------

// Legal inside a primitive, which goes on with the values that it began with.
template <class T> static void SetParameter(GLContext* context, float (*parameters)[4], GLuint index, const T* values) {
    // The index is unsigned, so a negative one from the application arrives as a huge number and
    // is caught by the same test.
    if (index >= MaxProgramParams) {
        return SetGLError(GL_INVALID_VALUE);
    }
    // Reads exactly four values and stores them as float, whatever type they came in.
    std::transform(values, values + 4, parameters[index], [](T value) { return float(value); });
    MarkProgram(context);
}

template <class T> static void SetEnv(GLenum target, GLuint index, const T* values) {
    // Takes the current context without asking whether a primitive is open, unlike the queries,
    // which go through GetContextOutsideBegin.
    GLContext* context = GetCurrentContext();
    if (target != GL_VERTEX_PROGRAM_ARB) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    SetParameter(context, context->programs.env, index, values);
}
template <class T> static void SetLocal(GLuint index, const T* values) {
    GLContext* context = GetCurrentContext();
    // Local parameters live in the program object, so they go with it when another is bound, and
    // contexts that share the object share them. The env parameters belong to the context and
    // serve all its programs.
    SetParameter(context, context->programs.current->local, index, values);
}

// Takes a function instead of the array, because the array can be looked up only once the context
// is known to exist: LocalOf goes through context->programs.current.
template <class T>
static void GetParameter(GLenum target, GLuint index, T* values, float (*(*parametersOf)(GLContext*))[4]) {
    GLContext* context = GetContextOutsideBegin();
    if (!context) {
        return;
    }
    if (target != GL_VERTEX_PROGRAM_ARB) {
        return SetGLError(GL_INVALID_OPERATION);
    }
    if (index >= MaxProgramParams) {
        return SetGLError(GL_INVALID_VALUE);
    }
    std::copy_n(parametersOf(context)[index], 4, values);
}
// The return type is a pointer to rows of four floats, one row for each parameter, so an index
// picks a whole vector.
static float (*EnvOf(GLContext* context))[4] {
    return context->programs.env;
}
static float (*LocalOf(GLContext* context))[4] {
    return context->programs.current->local;
}

// Each use defines six entry points for one type, with the suffix pasted into the names: f gives
// ExecProgramEnvParameter4fARB and ExecProgramEnvParameter4fvARB, among others. The forms with x,
// y, z, w pack them into an array, so that both kinds go through the same checks.
#define PARAMETER_ENTRIES(suffix, T)                                                                         \
    void APIENTRY ExecProgramEnvParameter4##suffix##ARB(GLenum target, GLuint index, T x, T y, T z, T w) {   \
        const T values[] = {x, y, z, w};                                                                     \
        SetEnv(target, index, values);                                                                       \
    }                                                                                                        \
    void APIENTRY ExecProgramEnvParameter4##suffix##vARB(GLenum target, GLuint index, const T* params) {     \
        SetEnv(target, index, params);                                                                       \
    }                                                                                                        \
    void APIENTRY ExecProgramLocalParameter4##suffix##ARB(GLenum target, GLuint index, T x, T y, T z, T w) { \
        const T values[] = {x, y, z, w};                                                                     \
        SetLocal(index, values);                                                                             \
    }                                                                                                        \
    void APIENTRY ExecProgramLocalParameter4##suffix##vARB(GLenum target, GLuint index, const T* params) {   \
        SetLocal(index, params);                                                                             \
    }                                                                                                        \
    void APIENTRY ExecGetProgramEnvParameter##suffix##vARB(GLenum target, GLuint index, T* params) {         \
        GetParameter(target, index, params, EnvOf);                                                          \
    }                                                                                                        \
    void APIENTRY ExecGetProgramLocalParameter##suffix##vARB(GLenum target, GLuint index, T* params) {       \
        GetParameter(target, index, params, LocalOf);                                                        \
    }
// Both types work on the same float storage, so a double comes back rounded: 0.1 set through d is
// read as about 0.100000001.
PARAMETER_ENTRIES(f, GLfloat)
PARAMETER_ENTRIES(d, GLdouble)
