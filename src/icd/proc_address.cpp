#include "icd/entries.h"
#include "icd/exports.h"

struct NamedProc {
    const char* name;  // null: not handed out
    void* procedure;
};

// The loader has the OpenGL 1.1 entries itself, and cull vertices are not offered.
constexpr bool HandedOut(uint32_t slot) {
    constexpr uint32_t cullParameterdv = 353, cullParameterfv = 354;
    return slot >= LoaderEntryCount && slot != cullParameterdv && slot != cullParameterfv;
}

static const NamedProc ProcTable[] = {
    {"wglGetExtensionsStringARB", (void*)wglGetExtensionsStringARB},
    {"wglGetExtensionsStringEXT", (void*)wglGetExtensionsStringEXT},
    {"wglSwapIntervalEXT", (void*)wglSwapIntervalEXT},
    {"wglGetSwapIntervalEXT", (void*)wglGetSwapIntervalEXT},
    {"wglAllocateMemoryNV", (void*)wglAllocateMemoryNV},
    {"wglFreeMemoryNV", (void*)wglFreeMemoryNV},
    {"wglGetPixelFormatAttribivARB", (void*)wglGetPixelFormatAttribivARB},
    {"wglGetPixelFormatAttribfvARB", (void*)wglGetPixelFormatAttribfvARB},
    {"wglChoosePixelFormatARB", (void*)wglChoosePixelFormatARB},
    {"wglGetPixelFormatAttribivEXT", (void*)wglGetPixelFormatAttribivARB},
    {"wglGetPixelFormatAttribfvEXT", (void*)wglGetPixelFormatAttribfvARB},
    {"wglChoosePixelFormatEXT", (void*)wglChoosePixelFormatARB},
    {"wglCreatePbufferARB", (void*)wglCreatePbufferARB},
    {"wglGetPbufferDCARB", (void*)wglGetPbufferDCARB},
    {"wglReleasePbufferDCARB", (void*)wglReleasePbufferDCARB},
    {"wglDestroyPbufferARB", (void*)wglDestroyPbufferARB},
    {"wglQueryPbufferARB", (void*)wglQueryPbufferARB},
    {"wglBindTexImageARB", (void*)wglBindTexImageARB},
    {"wglReleaseTexImageARB", (void*)wglReleaseTexImageARB},
    {"wglSetPbufferAttribARB", (void*)wglSetPbufferAttribARB},
#define ENTRY(slot, result, Name, parameters, arguments) \
    {HandedOut(slot) ? "gl" #Name : nullptr, (void*)Dispatch##Name},
#define ALIAS(Name, Entry) {"gl" #Name, (void*)Dispatch##Entry},
#include "icd/gl_entries.inc"
#undef ALIAS
#undef ENTRY
    {"glNewBufferRegion", (void*)glNewBufferRegion},
    {"glDeleteBufferRegion", (void*)glDeleteBufferRegion},
    {"glReadBufferRegion", (void*)glReadBufferRegion},
    {"glDrawBufferRegion", (void*)glDrawBufferRegion},
    {"glBufferRegionEnabled", (void*)glBufferRegionEnabled},
};

PROC WINAPI DrvGetProcAddress(const char* name) {
    if (GetCurrentContextAttach() == NullContext) {
        ReportSystemError("wglGetProcAddress", ERROR_INVALID_HANDLE);
        return nullptr;
    }
    for (const NamedProc& proc : ProcTable) {
        if (name && proc.name && !strcmp(proc.name, name)) {
            return reinterpret_cast<PROC>(proc.procedure);
        }
    }
    return nullptr;
}
