#include "icd/threads.h"

#include "icd/contexts.h"
#include "icd/drawables.h"
#include "icd/pbuffers.h"

// What the library keeps of an attached thread.
struct ThreadRecord {
    DWORD id;
    HHOOK hook;
    ThreadRecord* next;
};

static ThreadRecord* Threads;
static CRITICAL_SECTION ProcessLock;
CRITICAL_SECTION TextureMemorySection, VertexRingSection;

static DWORD ContextSlot, RecordSlot;
uint32_t ContextSlotOffset;
static uint32_t RecordSlotOffset;

void CreateProcessLocks() {
    for (CRITICAL_SECTION* section : {&ProcessLock, &TextureMemorySection, &VertexRingSection}) {
        InitializeCriticalSection(section);
    }
}

void DeleteProcessLocks() {
    for (CRITICAL_SECTION* section : {&ProcessLock, &TextureMemorySection, &VertexRingSection}) {
        DeleteCriticalSection(section);
    }
}

GlobalLock::GlobalLock() {
    EnterCriticalSection(&ProcessLock);
}

GlobalLock::~GlobalLock() {
    LeaveCriticalSection(&ProcessLock);
}

// ---- Thread-local slots --------------------------------------------------------------------------------------------

template <class T> static T*& SlotValue(uint32_t offset) {
    return *reinterpret_cast<T**>(reinterpret_cast<char*>(NtCurrentTeb()) + offset);
}

void SetCurrentContext(GLContext* context) {
    SlotValue<GLContext>(ContextSlotOffset) = context;
}

GLContext* GetCurrentContextAttach() {
    if (!GetCurrentContext()) {
        AttachThread();
    }
    GLContext* context = GetCurrentContext();
    return context ? context : NullContext;
}

static bool AllocateSlot(DWORD* slot, uint32_t* offset) {
    constexpr DWORD slotsInBlock = 64;
    *slot = TlsAlloc();
    if (*slot >= slotsInBlock) {
        TlsFree(*slot);
        return false;
    }
    *offset = (IsWindows9x ? 0x88 : 0xE10) + *slot * 4;
    return true;
}

bool AllocateThreadSlots() {
    if (!AllocateSlot(&ContextSlot, &ContextSlotOffset)) {
        return false;
    }
    if (!AllocateSlot(&RecordSlot, &RecordSlotOffset)) {
        TlsFree(ContextSlot);
        return false;
    }
    return true;
}

// ---- Attached threads ----------------------------------------------------------------------------------------------

// Null when there is none.
static ThreadRecord* FindThread(DWORD id) {
    GlobalLock lock;
    ThreadRecord* record = Threads;
    while (record && record->id != id) {
        record = record->next;
    }
    return record;
}

// Makes the record of a thread unless there is one; null without memory.
static ThreadRecord* AddThread(DWORD id) {
    GlobalLock lock;
    if (ThreadRecord* record = FindThread(id)) {
        return record;
    }
    auto* record = static_cast<ThreadRecord*>(WglMalloc(sizeof(ThreadRecord)));
    if (!record) {
        ReportSystemError("attachThread", ERROR_NOT_ENOUGH_MEMORY);
        return nullptr;
    }
    record->id = id;
    record->next = Threads;
    return Threads = record;
}

static bool AttachMessageHook(ThreadRecord* record) {
    if (!record->hook) {
        record->hook = SetWindowsHookExA(WH_CALLWNDPROC, WindowHookProc, ModuleHandle, record->id);
    }
    if (!record->hook) {
        ReportSystemError("attachMessageHook", ERROR_DLL_INIT_FAILED);
    }
    return record->hook;
}

bool HookThread(DWORD id) {
    ThreadRecord* record = AddThread(id);
    return record && AttachMessageHook(record);
}

bool AttachThread() {
    ThreadRecord* record = AddThread(GetCurrentThreadId());
    if (!record) {
        return false;
    }
    SlotValue<ThreadRecord>(RecordSlotOffset) = record;
    if (!GetCurrentContext()) {
        SetCurrentContext(NullContext);
    }
    InvalidatePixelFormatTable();
    return AttachMessageHook(record);
}

// Unlinks and frees a record; false when its hook can't be removed.
static bool ReleaseThread(ThreadRecord* record) {
    GlobalLock lock;
    for (ThreadRecord** link = &Threads; *link; link = &(*link)->next) {
        if (*link == record) {
            *link = record->next;
            break;
        }
    }
    bool unhooked = !record->hook || UnhookWindowsHookEx(record->hook);
    if (!unhooked) {
        ReportSystemError("dettachMessageHook", ERROR_DLL_INIT_FAILED);
    }
    WglFree(record);
    return unhooked;
}

bool DetachThread() {
    AbandonCurrentContext();
    SetCurrentContext(nullptr);
    DropDrawablesOfThread();
    ForgetPbuffersOfThread();
    // A thread that is older than the library may have none.
    ThreadRecord* record = FindThread(GetCurrentThreadId());
    if (!record) {
        return true;
    }
    SlotValue<ThreadRecord>(RecordSlotOffset) = nullptr;
    InvalidatePixelFormatTable();
    return ReleaseThread(record);
}

bool FreeThreadSlots() {
    SetCurrentContext(nullptr);
    SlotValue<ThreadRecord>(RecordSlotOffset) = nullptr;
    bool released = true;
    while (Threads) {
        released &= ReleaseThread(Threads);
    }
    TlsFree(ContextSlot);
    TlsFree(RecordSlot);
    return released;
}

HHOOK CurrentThreadHook() {
    ThreadRecord*& record = SlotValue<ThreadRecord>(RecordSlotOffset);
    if (!record) {  // hooked by another thread
        record = FindThread(GetCurrentThreadId());
    }
    return record ? record->hook : nullptr;
}
