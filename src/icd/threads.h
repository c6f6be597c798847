// Threads, their hooks and the library's memory, for the folder's own files.
#pragma once

#include "icd/icd.h"

// From the start of process attach to the start of process detach; outside it context handles mean nothing.
extern bool LibraryAttached;

// Every context gets a copy, with its own record as the owner.
extern const AllocatorTable ContextAllocator;

void CreateProcessLocks();
void DeleteProcessLocks();

// Takes the library's two thread-local slots; false when the system has none left that the thread environment block
// holds.
bool AllocateThreadSlots();
// Removes the records and hooks of all threads, then the slots.
bool FreeThreadSlots();

// Has WindowHookProc see the messages to a thread's windows; false when it can't.
bool HookThread(DWORD id);
// Gives the calling thread a record, the null context and the message hook.
bool AttachThread();
bool DetachThread();
// Null on a thread that has none.
HHOOK CurrentThreadHook();

// Sees every message sent to a window of an attached thread before the window does.
LRESULT CALLBACK WindowHookProc(int code, WPARAM wParam, LPARAM lParam);
