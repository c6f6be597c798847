// Calls of glMaterial that follow each other in a list are one record: made at once they cost little more than one.
#include <algorithm>
#include <new>

#include "dlist/records.h"
#include "glcore/glcore.h"
#include "icd/entries.h"

struct MaterialRun : ListRecord {
    int32_t count;

    // They lie behind the record.
    MaterialCall* Calls() { return reinterpret_cast<MaterialCall*>(this + 1); }
    const MaterialCall* Calls() const { return reinterpret_cast<const MaterialCall*>(this + 1); }
};
static_assert(sizeof(MaterialRun) % 8 == 0 && sizeof(MaterialCall) % 8 == 0);

static void PLAY_CALL PlayMaterials(GLContext* context, const ListRecord* record) {
    const auto* run = static_cast<const MaterialRun*>(record);
    SetMaterials(context, run->Calls(), run->count);
}

static void RecordMaterial(const MaterialCall& call) {
    GLContext* context = GetCurrentContext();
    if (const GLenum error = CheckMaterialCall(call)) {
        return RecordError(context, error);
    }
    ListArena& arena = context->lists.arena;
    const bool goesOn = arena.size && arena.materialsEnd == arena.size;
    ListRecord* memory = AddListRecord(context, sizeof call + (goesOn ? 0 : sizeof(MaterialRun)));
    if (!memory) {
        return;
    }
    if (!goesOn) {
        new (memory) MaterialRun{{PlayMaterials, sizeof(MaterialRun)}, 0};
        arena.materials = arena.size;
        arena.size += sizeof(MaterialRun);
    }
    auto* run = reinterpret_cast<MaterialRun*>(arena.records + arena.materials);
    run->Calls()[run->count++] = call;
    run->size += sizeof call;
    arena.materialsEnd = arena.size += sizeof call;
    if (context->lists.mode == GL_COMPILE_AND_EXECUTE) {
        SetMaterials(context, &call, 1);
    }
}

template <class T> static void RecordMaterial(GLenum face, GLenum pname, const T* params) {
    const bool isColor = pname != GL_SHININESS && pname != GL_COLOR_INDEXES;
    MaterialCall call = {face, pname, {}};
    std::transform(params, params + (params ? ValuesOfParameter(pname) : 0), call.params,
                   [=](T value) { return isColor ? float(Normalized(value)) : float(value); });
    RecordMaterial(call);
}

// Names of more values than one are refused.
template <class T> static void RecordMaterialValue(GLenum face, GLenum pname, T param) {
    RecordMaterial(face, pname == GL_SHININESS ? pname : GLenum(GL_NONE), &param);
}

void APIENTRY CompileMaterialfv(GLenum face, GLenum pname, const GLfloat* params) {
    RecordMaterial(face, pname, params);
}
void APIENTRY CompileMaterialiv(GLenum face, GLenum pname, const GLint* params) {
    RecordMaterial(face, pname, params);
}
void APIENTRY CompileMaterialf(GLenum face, GLenum pname, GLfloat param) {
    RecordMaterialValue(face, pname, param);
}
void APIENTRY CompileMateriali(GLenum face, GLenum pname, GLint param) {
    RecordMaterialValue(face, pname, param);
}
