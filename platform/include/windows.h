// The part of the Win32 interface that the driver and its programs use.
#pragma once

#include <stdarg.h>
#include <stddef.h>
#include <stdint.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>

// Under stdcall the called function takes its own arguments off the stack. A callback or function
// pointer declared without the same convention, or with another argument count, leaves the stack
// pointer wrong after the call.
#define __stdcall __attribute__((stdcall))
#define __cdecl __attribute__((cdecl))
#define WINAPI __stdcall
#define CALLBACK __stdcall
#define APIENTRY WINAPI
#define WINGDIAPI
#define CONST const
#define VOID void
#define DECLSPEC_IMPORT

typedef int BOOL;
typedef unsigned char BYTE;
typedef char CHAR;
typedef short SHORT;
typedef unsigned short WORD;
typedef unsigned short USHORT;
// Windows text units have 16 bits, while wchar_t is usually wider on the systems that bring
// strings.h, so L"" literals don't fit an LPWSTR there.
typedef unsigned short WCHAR;
typedef unsigned short ATOM;
typedef int INT;
typedef unsigned int UINT;
// LONG, ULONG and DWORD have their 32 bits only where long has 32, so the header counts on a
// 32-bit x86 build. With a 64-bit long, every structure below that holds one would change its
// layout.
typedef long LONG;
typedef unsigned long ULONG;
typedef unsigned long DWORD;
typedef long long LONGLONG;
typedef unsigned long long ULONGLONG;
typedef float FLOAT;
typedef void* PVOID;
typedef void* LPVOID;
typedef const void* LPCVOID;
typedef char* LPSTR;
typedef const char* LPCSTR;
typedef WCHAR* LPWSTR;
typedef const WCHAR* LPCWSTR;
typedef BYTE* LPBYTE;
typedef DWORD* LPDWORD;
typedef BOOL* PBOOL;
typedef uintptr_t UINT_PTR;
typedef intptr_t LONG_PTR;
typedef uintptr_t ULONG_PTR;
typedef uintptr_t DWORD_PTR;
typedef size_t SIZE_T;
typedef UINT_PTR WPARAM;
typedef LONG_PTR LPARAM;
typedef LONG_PTR LRESULT;
typedef LONG HRESULT;
typedef DWORD COLORREF;
typedef LONG LSTATUS;

// On little-endian x86 the low half lies first, so both views name the same eight bytes: LowPart 2
// and HighPart 1 read as QuadPart 4294967298.
typedef union _LARGE_INTEGER {
    struct {
        DWORD LowPart;
        LONG HighPart;
    };
    LONGLONG QuadPart;
} LARGE_INTEGER;

typedef void* HANDLE;
// Each handle kind becomes a pointer to a struct of its own, so passing an HDC where an HWND is
// wanted doesn't compile. HANDLE, HGLOBAL and HGDIOBJ stay void*: typed handles convert to them
// silently, but C++ needs a cast for the way back.
#define DECLARE_HANDLE(name) \
    struct name##__ {        \
        int unused;          \
    };                       \
    typedef struct name##__* name
DECLARE_HANDLE(HWND);
DECLARE_HANDLE(HDC);
DECLARE_HANDLE(HGLRC);
DECLARE_HANDLE(HINSTANCE);
DECLARE_HANDLE(HHOOK);
DECLARE_HANDLE(HMENU);
DECLARE_HANDLE(HICON);
DECLARE_HANDLE(HBITMAP);
DECLARE_HANDLE(HBRUSH);
DECLARE_HANDLE(HFONT);
DECLARE_HANDLE(HRGN);
DECLARE_HANDLE(HKEY);
DECLARE_HANDLE(HMONITOR);
typedef HINSTANCE HMODULE;
typedef HICON HCURSOR;
typedef HANDLE HGLOBAL;
typedef void* HGDIOBJ;

#ifdef __cplusplus
extern "C" {
#endif

// The empty parameter list is a placeholder. Cast the pointer to the function's real type before
// the call, since stdcall needs caller and callee to agree on the arguments.
typedef int(WINAPI* FARPROC)(void);
typedef int(WINAPI* PROC)(void);

#define FALSE 0
#define TRUE 1
#define MAX_PATH 260
// CreateFileA reports failure with this value, whereas the functions that create mutexes, events
// and mappings report it with null. A test for the wrong one takes a failure for a handle.
#define INVALID_HANDLE_VALUE ((HANDLE)(LONG_PTR)-1)
#define INFINITE 0xFFFFFFFF

// Both halves come out unsigned. A signed coordinate packed into a message parameter needs a cast
// to short: -1 is stored as 0xFFFF and would otherwise read as 65535.
#define LOWORD(value) ((WORD)((DWORD_PTR)(value)&0xFFFF))
#define HIWORD(value) ((WORD)(((DWORD_PTR)(value) >> 16) & 0xFFFF))
// The high half is widened to DWORD before the shift so that no bits are lost. MAKELONG(640, 480)
// gives 0x01E00280, from which LOWORD returns 640 and HIWORD 480.
#define MAKELONG(low, high) ((LONG)(((WORD)(low)) | ((DWORD)((WORD)(high))) << 16))
// Red takes the lowest byte: RGB(0x12, 0x34, 0x56) is 0x00563412. That is the reverse of the
// 0x00RRGGBB that Sim::ScreenPixel answers, so swap red and blue before comparing the two.
#define RGB(red, green, blue) ((COLORREF)((BYTE)(red) | ((WORD)((BYTE)(green)) << 8) | ((DWORD)(BYTE)(blue) << 16)))

typedef struct tagPOINT {
    LONG x, y;
} POINT, *LPPOINT;
typedef struct tagSIZE {
    LONG cx, cy;
} SIZE;
// By Win32 convention right and bottom lie just outside the area, so the width is right - left
// with no 1 added, and equal edges mean an empty rectangle.
typedef struct tagRECT {
    LONG left, top, right, bottom;
} RECT, *LPRECT;
typedef const RECT* LPCRECT;

// Errors
#define ERROR_SUCCESS 0
// Registry functions return these codes directly as LSTATUS. Most others return a plain failure
// value and leave the code for GetLastError, which has to be read before another call replaces it.
#define ERROR_INVALID_FUNCTION 1
#define ERROR_FILE_NOT_FOUND 2
#define ERROR_ACCESS_DENIED 5
#define ERROR_INVALID_HANDLE 6
#define ERROR_NOT_ENOUGH_MEMORY 8
#define ERROR_INVALID_DATA 13
#define ERROR_SHARING_VIOLATION 32
#define ERROR_FILE_EXISTS 80
#define ERROR_INVALID_PARAMETER 87
#define ERROR_INSUFFICIENT_BUFFER 122
#define ERROR_PROC_NOT_FOUND 127
#define ERROR_MOD_NOT_FOUND 126
#define ERROR_ALREADY_EXISTS 183
#define ERROR_MORE_DATA 234
#define ERROR_NOT_OWNER 288
#define ERROR_DLL_INIT_FAILED 1114
#define ERROR_DC_NOT_FOUND 1425
#define ERROR_NO_SYSTEM_RESOURCES 1450
#define ERROR_INVALID_WINDOW_HANDLE 1400
#define ERROR_CLASS_ALREADY_EXISTS 1410
#define ERROR_CLASS_DOES_NOT_EXIST 1411
#define ERROR_INVALID_PIXEL_FORMAT 2000

DWORD WINAPI GetLastError(void);
void WINAPI SetLastError(DWORD error);

// Processes, threads, time
#define DLL_PROCESS_DETACH 0
#define DLL_PROCESS_ATTACH 1
#define DLL_THREAD_ATTACH 2
#define DLL_THREAD_DETACH 3

#define VER_PLATFORM_WIN32_WINDOWS 1
#define VER_PLATFORM_WIN32_NT 2

typedef struct _OSVERSIONINFOA {
    // The caller sets this to the structure's size before GetVersionExA: five DWORDs and 128
    // characters make 148 bytes.
    DWORD dwOSVersionInfoSize;
    DWORD dwMajorVersion;
    DWORD dwMinorVersion;
    DWORD dwBuildNumber;
    DWORD dwPlatformId;
    CHAR szCSDVersion[128];
} OSVERSIONINFOA, *LPOSVERSIONINFOA;

typedef struct _SECURITY_ATTRIBUTES {
    DWORD nLength;
    LPVOID lpSecurityDescriptor;
    BOOL bInheritHandle;
} SECURITY_ATTRIBUTES, *LPSECURITY_ATTRIBUTES;

typedef DWORD(WINAPI* LPTHREAD_START_ROUTINE)(LPVOID parameter);

BOOL WINAPI GetVersionExA(LPOSVERSIONINFOA version);
HANDLE WINAPI GetCurrentProcess(void);
DWORD WINAPI GetCurrentProcessId(void);
DWORD WINAPI GetCurrentThreadId(void);
HANDLE WINAPI CreateThread(LPSECURITY_ATTRIBUTES security, SIZE_T stackSize, LPTHREAD_START_ROUTINE start,
                           LPVOID parameter, DWORD flags, LPDWORD threadId);
__attribute__((noreturn)) void WINAPI ExitProcess(UINT code);
void WINAPI Sleep(DWORD milliseconds);
// The count has 32 bits and wraps to 0 after about 49.7 days. Unsigned subtraction still gives the
// right span: from 0xFFFFFFF0 to 0x10 is 0x20, or 32 ms. Comparing two readings with < fails
// across the wrap.
DWORD WINAPI GetTickCount(void);
BOOL WINAPI QueryPerformanceCounter(LARGE_INTEGER* count);
BOOL WINAPI QueryPerformanceFrequency(LARGE_INTEGER* frequency);

// The thread environment block. Its own address stands at 0x18, the 64 thread-local slots at 0xE10 (at 0x88 on the 9x
// family).
struct _TEB;
#ifdef __cplusplus
// Each thread has its own copy of the block. The initial-exec model reads it at a fixed offset
// from the thread pointer without a helper call, which needs the defining module to have its place
// in the static thread storage. The slots fit the 0x1000 bytes: 0xE10 + 64 * 4 is 0xF10.
extern __thread unsigned char ThreadEnvironmentBlock[0x1000] __attribute__((tls_model("initial-exec"), aligned(16)));
// struct _TEB stays incomplete, so callers reach its contents through byte offsets from this
// address. The result belongs to the calling thread and must not be kept for use by another.
static inline struct _TEB* NtCurrentTeb(void) {
    return (struct _TEB*)ThreadEnvironmentBlock;
}
#endif

// Index 0 is a valid slot, so a failed TlsAlloc has to be recognised by this value and not by a
// test for zero.
#define TLS_OUT_OF_INDEXES ((DWORD)0xFFFFFFFF)
DWORD WINAPI TlsAlloc(void);
BOOL WINAPI TlsFree(DWORD index);
LPVOID WINAPI TlsGetValue(DWORD index);
BOOL WINAPI TlsSetValue(DWORD index, LPVOID value);

// Synchronisation and shared memory
typedef struct _RTL_CRITICAL_SECTION {
    PVOID DebugInfo;
    LONG LockCount;
    LONG RecursionCount;
    HANDLE OwningThread;
    HANDLE LockSemaphore;
    ULONG_PTR SpinCount;
} CRITICAL_SECTION, *LPCRITICAL_SECTION;

void WINAPI InitializeCriticalSection(LPCRITICAL_SECTION section);
void WINAPI EnterCriticalSection(LPCRITICAL_SECTION section);
BOOL WINAPI TryEnterCriticalSection(LPCRITICAL_SECTION section);
void WINAPI LeaveCriticalSection(LPCRITICAL_SECTION section);
void WINAPI DeleteCriticalSection(LPCRITICAL_SECTION section);

// These are macros over compiler builtins, so they take the width of the target's type and have no
// address to pass on. Exchange answers the former value.
#define InterlockedExchange(target, value) __atomic_exchange_n((target), (value), __ATOMIC_SEQ_CST)
// The builtin wants the expected value before the new one, hence the swapped arguments. The answer
// is the value found: the exchange took place exactly when it equals comparand.
#define InterlockedCompareExchange(target, value, comparand) __sync_val_compare_and_swap((target), (comparand), (value))
#define InterlockedIncrement(target) __atomic_add_fetch((target), 1, __ATOMIC_SEQ_CST)
// The answer is the value after the change. A reference count that goes from 1 to 0 yields 0 for
// just one caller, which can then destroy the object.
#define InterlockedDecrement(target) __atomic_sub_fetch((target), 1, __ATOMIC_SEQ_CST)

#define WAIT_OBJECT_0 0
// The wait did succeed: the caller now owns the mutex, but its former owner ended without
// releasing it, so the data it guards may be half changed.
#define WAIT_ABANDONED 0x80
#define WAIT_TIMEOUT 258
#define WAIT_FAILED ((DWORD)0xFFFFFFFF)
#define SYNCHRONIZE 0x00100000
#define MUTEX_ALL_ACCESS 0x001F0001
#define PAGE_READWRITE 4
#define FILE_MAP_WRITE 2
#define FILE_MAP_READ 4
#define FILE_MAP_ALL_ACCESS 0xF001F

// When the name exists already, the call still succeeds with a handle to the existing mutex and
// leaves ERROR_ALREADY_EXISTS. initialOwner is then ignored, so the caller must wait for the mutex
// to own it.
HANDLE WINAPI CreateMutexA(LPSECURITY_ATTRIBUTES security, BOOL initialOwner, LPCSTR name);
HANDLE WINAPI OpenMutexA(DWORD access, BOOL inherit, LPCSTR name);
BOOL WINAPI ReleaseMutex(HANDLE mutex);
HANDLE WINAPI CreateEventA(LPSECURITY_ATTRIBUTES security, BOOL manualReset, BOOL initialState, LPCSTR name);
BOOL WINAPI SetEvent(HANDLE event);
BOOL WINAPI ResetEvent(HANDLE event);
DWORD WINAPI WaitForSingleObject(HANDLE object, DWORD milliseconds);
// With INVALID_HANDLE_VALUE as the file, the mapping is plain shared memory of the given size. For
// an existing name, ERROR_ALREADY_EXISTS tells the joining process not to initialise the contents
// again.
HANDLE WINAPI CreateFileMappingA(HANDLE file, LPSECURITY_ATTRIBUTES security, DWORD protection, DWORD sizeHigh,
                                 DWORD sizeLow, LPCSTR name);
HANDLE WINAPI OpenFileMappingA(DWORD access, BOOL inherit, LPCSTR name);
LPVOID WINAPI MapViewOfFile(HANDLE mapping, DWORD access, DWORD offsetHigh, DWORD offsetLow, SIZE_T size);
BOOL WINAPI UnmapViewOfFile(LPCVOID view);
BOOL WINAPI CloseHandle(HANDLE object);

// Memory, files, libraries, debugger output
#define GMEM_FIXED 0
#define GMEM_ZEROINIT 0x40
#define GPTR 0x40

HGLOBAL WINAPI GlobalAlloc(UINT flags, SIZE_T size);
SIZE_T WINAPI GlobalSize(HGLOBAL block);
// Success is null here; a failure gives the block's handle back.
HGLOBAL WINAPI GlobalFree(HGLOBAL block);

#define MEM_COMMIT 0x1000
#define MEM_RESERVE 0x2000
#define MEM_RELEASE 0x8000
#define PAGE_EXECUTE_READ 0x20
#define PAGE_EXECUTE_READWRITE 0x40
LPVOID WINAPI VirtualAlloc(LPVOID address, SIZE_T size, DWORD type, DWORD protection);
// MEM_RELEASE needs the base address that VirtualAlloc returned and a size of 0; any other size
// makes the call fail.
BOOL WINAPI VirtualFree(LPVOID address, SIZE_T size, DWORD type);
BOOL WINAPI VirtualProtect(LPVOID address, SIZE_T size, DWORD protection, LPDWORD former);
BOOL WINAPI FlushInstructionCache(HANDLE process, LPCVOID address, SIZE_T size);

#define GENERIC_READ 0x80000000
#define GENERIC_WRITE 0x40000000
#define FILE_SHARE_READ 1
#define FILE_SHARE_WRITE 2
// CREATE_NEW fails with ERROR_FILE_EXISTS if the file is there, and OPEN_EXISTING fails if it is
// not. CREATE_ALWAYS empties an existing file, while OPEN_ALWAYS keeps its contents.
#define CREATE_NEW 1
#define CREATE_ALWAYS 2
#define OPEN_EXISTING 3
#define OPEN_ALWAYS 4
#define FILE_ATTRIBUTE_NORMAL 0x80

typedef struct _OVERLAPPED {
    ULONG_PTR Internal, InternalHigh;
    DWORD Offset, OffsetHigh;
    HANDLE hEvent;
} OVERLAPPED, *LPOVERLAPPED;

HANDLE WINAPI CreateFileA(LPCSTR name, DWORD access, DWORD share, LPSECURITY_ATTRIBUTES security, DWORD disposition,
                          DWORD attributes, HANDLE templateFile);
BOOL WINAPI WriteFile(HANDLE file, LPCVOID data, DWORD size, LPDWORD written, LPOVERLAPPED overlapped);
BOOL WINAPI DeviceIoControl(HANDLE device, DWORD code, LPVOID input, DWORD inputSize, LPVOID output, DWORD outputSize,
                            LPDWORD returned, LPOVERLAPPED overlapped);
HMODULE WINAPI LoadLibraryA(LPCSTR name);
BOOL WINAPI FreeLibrary(HMODULE library);
FARPROC WINAPI GetProcAddress(HMODULE library, LPCSTR name);
HMODULE WINAPI GetModuleHandleA(LPCSTR name);
void WINAPI OutputDebugStringA(LPCSTR text);
int WINAPI lstrcmpiA(LPCSTR first, LPCSTR second);
#define _strnicmp strncasecmp
#define _stricmp strcasecmp

// Registry
#define HKEY_CURRENT_USER ((HKEY)(ULONG_PTR)0x80000001)
#define HKEY_LOCAL_MACHINE ((HKEY)(ULONG_PTR)0x80000002)
#define KEY_QUERY_VALUE 1
#define KEY_READ 0x20019
#define KEY_ALL_ACCESS 0xF003F
#define REG_SZ 1
#define REG_BINARY 3
#define REG_DWORD 4

typedef DWORD REGSAM;
LSTATUS WINAPI RegOpenKeyExA(HKEY key, LPCSTR subKey, DWORD options, REGSAM access, HKEY* result);
// size is read and written: the buffer's bytes go in, the value's bytes come out. Set it anew
// before each query, or a short value shrinks the room claimed for the next. A buffer that is too
// small gives ERROR_MORE_DATA.
LSTATUS WINAPI RegQueryValueExA(HKEY key, LPCSTR name, LPDWORD reserved, LPDWORD type, LPBYTE data, LPDWORD size);
LSTATUS WINAPI RegCloseKey(HKEY key);

// Windows and messages
typedef LRESULT(CALLBACK* WNDPROC)(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
typedef LRESULT(CALLBACK* HOOKPROC)(int code, WPARAM wParam, LPARAM lParam);

#define CS_VREDRAW 1
#define CS_HREDRAW 2
#define CS_OWNDC 0x20

typedef struct tagWNDCLASSA {
    UINT style;
    WNDPROC lpfnWndProc;
    int cbClsExtra, cbWndExtra;
    HINSTANCE hInstance;
    HICON hIcon;
    HCURSOR hCursor;
    HBRUSH hbrBackground;
    LPCSTR lpszMenuName, lpszClassName;
} WNDCLASSA, WNDCLASS;

typedef struct tagWNDCLASSEXA {
    // Set this to sizeof(WNDCLASSEXA) before registering. WNDCLASSA has no such member, so the two
    // structures can't stand in for each other.
    UINT cbSize;
    UINT style;
    WNDPROC lpfnWndProc;
    int cbClsExtra, cbWndExtra;
    HINSTANCE hInstance;
    HICON hIcon;
    HCURSOR hCursor;
    HBRUSH hbrBackground;
    LPCSTR lpszMenuName, lpszClassName;
    HICON hIconSm;
} WNDCLASSEXA, WNDCLASSEX;

typedef struct tagMSG {
    HWND hwnd;
    UINT message;
    WPARAM wParam;
    LPARAM lParam;
    DWORD time;
    POINT pt;
} MSG, *LPMSG;

// The members run in the reverse order of a window procedure's parameters, so fill and read them
// by name. The lParam of a WH_CALLWNDPROC hook points to this structure.
typedef struct tagCWPSTRUCT {
    LPARAM lParam;
    WPARAM wParam;
    UINT message;
    HWND hwnd;
} CWPSTRUCT;

typedef struct tagCREATESTRUCTA {
    LPVOID lpCreateParams;
    HINSTANCE hInstance;
    HMENU hMenu;
    HWND hwndParent;
    // Height comes before width and y before x, the reverse of CreateWindowExA's parameters. An
    // initialiser by position would swap them unnoticed.
    int cy, cx, y, x;
    LONG style;
    LPCSTR lpszName, lpszClass;
    DWORD dwExStyle;
} CREATESTRUCTA, CREATESTRUCT;

typedef struct tagPAINTSTRUCT {
    HDC hdc;
    BOOL fErase;
    RECT rcPaint;
    BOOL fRestore, fIncUpdate;
    BYTE rgbReserved[32];
} PAINTSTRUCT, *LPPAINTSTRUCT;

typedef struct tagWINDOWPOS {
    HWND hwnd, hwndInsertAfter;
    int x, y, cx, cy;
    UINT flags;
} WINDOWPOS;

#define WM_CREATE 0x0001
#define WM_DESTROY 0x0002
#define WM_MOVE 0x0003
#define WM_SIZE 0x0005
#define WM_ACTIVATE 0x0006
#define WM_GETTEXT 0x000D
#define WM_PAINT 0x000F
#define WM_CLOSE 0x0010
// GetMessageA returns 0 for this message, which ends the usual loop; it isn't dispatched to a
// window procedure.
#define WM_QUIT 0x0012
#define WM_ERASEBKGND 0x0014
#define WM_SHOWWINDOW 0x0018
#define WM_ACTIVATEAPP 0x001C
#define WM_WINDOWPOSCHANGED 0x0047
#define WM_DISPLAYCHANGE 0x007E
#define WM_NCCREATE 0x0081
#define WM_NCDESTROY 0x0082
#define WM_KEYDOWN 0x0100
#define WM_KEYUP 0x0101
#define WM_CHAR 0x0102
#define WM_SYSKEYDOWN 0x0104
#define WM_SYSKEYUP 0x0105
#define WM_COMMAND 0x0111
#define WM_TIMER 0x0113
#define WM_MOUSEMOVE 0x0200
#define WM_LBUTTONDOWN 0x0201
#define WM_POWERBROADCAST 0x0218
#define WM_PALETTECHANGED 0x0311
// Messages from here up to 0x7FFF are for a window class's private use.
#define WM_USER 0x0400

// wParam of WM_POWERBROADCAST
#define PBT_APMQUERYSUSPEND 0
#define PBT_APMQUERYSTANDBY 1
#define PBT_APMQUERYSUSPENDFAILED 2
#define PBT_APMQUERYSTANDBYFAILED 3
#define PBT_APMSUSPEND 4
#define PBT_APMSTANDBY 5
#define PBT_APMRESUMECRITICAL 6
#define PBT_APMRESUMESUSPEND 7
#define PBT_APMRESUMESTANDBY 8

#define VK_TAB 0x09
#define VK_ESCAPE 0x1B
#define VK_CONTROL 0x11
#define VK_MENU 0x12

#define WH_GETMESSAGE 3
#define WH_CALLWNDPROC 4
#define HC_ACTION 0

#define WS_OVERLAPPED 0x00000000
#define WS_POPUP 0x80000000
#define WS_CHILD 0x40000000
#define WS_VISIBLE 0x10000000
#define WS_CLIPSIBLINGS 0x04000000
#define WS_CLIPCHILDREN 0x02000000
// The caption style contains the WS_BORDER bit, so a window with just a border passes style &
// WS_CAPTION. Compare the masked result with WS_CAPTION itself.
#define WS_CAPTION 0x00C00000
#define WS_BORDER 0x00800000
#define WS_VSCROLL 0x00200000
#define WS_HSCROLL 0x00100000
#define WS_SYSMENU 0x00080000
#define WS_THICKFRAME 0x00040000
#define WS_MINIMIZEBOX 0x00020000
#define WS_MAXIMIZEBOX 0x00010000
// The parts add up to 0x00CF0000. WS_OVERLAPPED adds nothing, being 0, and so can't be found with
// a mask.
#define WS_OVERLAPPEDWINDOW (WS_OVERLAPPED | WS_CAPTION | WS_SYSMENU | WS_THICKFRAME | WS_MINIMIZEBOX | WS_MAXIMIZEBOX)
#define WS_EX_TOPMOST 8
#define WS_EX_CLIENTEDGE 0x200
#define WS_EX_APPWINDOW 0x40000

// Negative indexes select the window's own attributes; those from 0 up address the extra bytes
// reserved through cbWndExtra.
#define GWL_STYLE (-16)
#define GWL_EXSTYLE (-20)
#define CW_USEDEFAULT ((int)0x80000000)
#define SW_HIDE 0
#define SW_SHOWNORMAL 1
#define SW_SHOW 5
#define SWP_NOSIZE 1
#define SWP_NOMOVE 2
#define SWP_NOZORDER 4
#define SWP_NOACTIVATE 0x10
#define HWND_TOP ((HWND)0)
#define HWND_BOTTOM ((HWND)1)
#define HWND_TOPMOST ((HWND)-1)
#define PM_NOREMOVE 0
#define PM_REMOVE 1
#define SM_CXSCREEN 0
#define SM_CYSCREEN 1
// One value from each group is combined: MB_YESNO | MB_ICONQUESTION | MB_DEFBUTTON2 is 0x124. The
// groups are numbers and not single flags, as MB_ICONEXCLAMATION (0x30) shows: it has the bits of
// both icons before it. Mask a group, then compare.
#define MB_OK 0
#define MB_OKCANCEL 1
#define MB_ABORTRETRYIGNORE 2
#define MB_YESNOCANCEL 3
#define MB_YESNO 4
#define MB_RETRYCANCEL 5
#define MB_ICONSTOP 0x10
#define MB_ICONQUESTION 0x20
#define MB_ICONEXCLAMATION 0x30
#define MB_ICONINFORMATION 0x40
#define MB_DEFBUTTON2 0x100
#define MB_DEFBUTTON3 0x200
#define IDOK 1
#define IDCANCEL 2
#define IDABORT 3
#define IDRETRY 4
#define IDIGNORE 5
#define IDYES 6
#define IDNO 7
// As a class background the number is passed as a brush with 1 added, (HBRUSH)(COLOR_WINDOW + 1),
// so that colour 0 differs from no brush.
#define COLOR_WINDOW 5
#define COLOR_BTNFACE 15
// These are resource numbers in pointer form and not addresses of text, so they must not be read
// as strings. IDI_APPLICATION and IDC_ARROW share 32512; the loading function decides which is
// meant.
#define IDI_APPLICATION ((LPCSTR)32512)
#define IDI_WINLOGO ((LPCSTR)32517)
#define IDC_ARROW ((LPCSTR)32512)

ATOM WINAPI RegisterClassA(const WNDCLASSA* windowClass);
ATOM WINAPI RegisterClassExA(const WNDCLASSEXA* windowClass);
BOOL WINAPI UnregisterClassA(LPCSTR className, HINSTANCE instance);
HWND WINAPI CreateWindowExA(DWORD exStyle, LPCSTR className, LPCSTR title, DWORD style, int x, int y, int width,
                            int height, HWND parent, HMENU menu, HINSTANCE instance, LPVOID parameter);
BOOL WINAPI DestroyWindow(HWND window);
BOOL WINAPI ShowWindow(HWND window, int command);
BOOL WINAPI UpdateWindow(HWND window);
BOOL WINAPI InvalidateRect(HWND window, const RECT* rectangle, BOOL erase);
BOOL WINAPI ValidateRect(HWND window, const RECT* rectangle);
// BeginPaint marks the window's dirty area as valid. A WM_PAINT handler that neither calls it nor
// validates the area gets the message again and again. Each call needs an EndPaint with the same
// structure.
HDC WINAPI BeginPaint(HWND window, LPPAINTSTRUCT paint);
BOOL WINAPI EndPaint(HWND window, const PAINTSTRUCT* paint);
BOOL WINAPI SetWindowPos(HWND window, HWND insertAfter, int x, int y, int width, int height, UINT flags);
// The rectangle goes in as the wanted client area and comes out as the whole window, so left and
// top may turn negative. Use the differences of the edges as the window's size.
BOOL WINAPI AdjustWindowRectEx(LPRECT rectangle, DWORD style, BOOL menu, DWORD exStyle);
BOOL WINAPI AdjustWindowRect(LPRECT rectangle, DWORD style, BOOL menu);
LRESULT WINAPI DefWindowProcA(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
// The result has three cases: 0 for WM_QUIT, -1 for an error, and nonzero otherwise. A loop that
// tests just for nonzero carries on after an error.
BOOL WINAPI GetMessageA(LPMSG message, HWND window, UINT first, UINT last);
BOOL WINAPI PeekMessageA(LPMSG message, HWND window, UINT first, UINT last, UINT remove);
BOOL WINAPI TranslateMessage(const MSG* message);
LRESULT WINAPI DispatchMessageA(const MSG* message);
LRESULT WINAPI SendMessageA(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
BOOL WINAPI PostMessageA(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
void WINAPI PostQuitMessage(int code);
HHOOK WINAPI SetWindowsHookExA(int type, HOOKPROC procedure, HINSTANCE module, DWORD threadId);
BOOL WINAPI UnhookWindowsHookEx(HHOOK hook);
// A hook procedure passes the call on through this function so that other hooks see it too; for a
// code below 0 it should do nothing else.
LRESULT WINAPI CallNextHookEx(HHOOK hook, int code, WPARAM wParam, LPARAM lParam);
int WINAPI GetWindowTextA(HWND window, LPSTR text, int size);
BOOL WINAPI SetWindowTextA(HWND window, LPCSTR text);
// Reads the title without sending a message to the window.
int WINAPI InternalGetWindowText(HWND window, LPWSTR text, int size);
int WINAPI GetClassNameA(HWND window, LPSTR name, int size);
HWND WINAPI GetParent(HWND window);
HWND WINAPI GetDesktopWindow(void);
BOOL WINAPI IsWindow(HWND window);
LONG WINAPI GetWindowLongA(HWND window, int index);
DWORD WINAPI GetWindowThreadProcessId(HWND window, LPDWORD processId);
BOOL WINAPI GetWindowRect(HWND window, LPRECT rectangle);
BOOL WINAPI GetClientRect(HWND window, LPRECT rectangle);
BOOL WINAPI ClientToScreen(HWND window, LPPOINT point);
int WINAPI GetSystemMetrics(int index);
int WINAPI MessageBoxA(HWND owner, LPCSTR text, LPCSTR caption, UINT type);
HICON WINAPI LoadIconA(HINSTANCE instance, LPCSTR name);
HCURSOR WINAPI LoadCursorA(HINSTANCE instance, LPCSTR name);
HDC WINAPI GetDC(HWND window);
int WINAPI ReleaseDC(HWND window, HDC dc);
HWND WINAPI WindowFromDC(HDC dc);

// These macros replace the bare name wherever it appears after this header, class members
// included. A method called GetMessage compiles as GetMessageA, so its declaration and its uses
// must all see the header.
#define RegisterClass RegisterClassA
#define RegisterClassEx RegisterClassExA
#define UnregisterClass UnregisterClassA
#define CreateWindowEx CreateWindowExA
#define CreateWindowA(className, title, style, x, y, width, height, parent, menu, instance, parameter) \
    CreateWindowExA(0, className, title, style, x, y, width, height, parent, menu, instance, parameter)
#define CreateWindow CreateWindowA
#define DefWindowProc DefWindowProcA
#define GetMessage GetMessageA
#define PeekMessage PeekMessageA
#define DispatchMessage DispatchMessageA
#define SendMessage SendMessageA
#define PostMessage PostMessageA
#define MessageBox MessageBoxA
#define LoadIcon LoadIconA
#define LoadCursor LoadCursorA
#define SetWindowText SetWindowTextA
#define GetModuleHandle GetModuleHandleA
#define LoadLibrary LoadLibraryA

// GDI
#define OBJ_DC 3
#define OBJ_METADC 4
#define OBJ_FONT 6
#define OBJ_BITMAP 7
#define OBJ_MEMDC 10
#define OBJ_ENHMETADC 12
#define HORZRES 8
#define VERTRES 10
#define BITSPIXEL 12
#define BLACK_BRUSH 4
#define BI_RGB 0
// With this compression, three DWORD masks for red, green and blue stand where the colour table
// begins. For 5-6-5 pixels they are 0xF800, 0x07E0 and 0x001F.
#define BI_BITFIELDS 3
#define DIB_RGB_COLORS 0
#define DIB_PAL_COLORS 1
#define SRCCOPY 0x00CC0020

typedef struct tagBITMAP {
    LONG bmType, bmWidth, bmHeight, bmWidthBytes;
    WORD bmPlanes, bmBitsPixel;
    LPVOID bmBits;
} BITMAP;

typedef struct tagRGBQUAD {
    BYTE rgbBlue, rgbGreen, rgbRed, rgbReserved;
} RGBQUAD;

typedef struct tagBITMAPINFOHEADER {
    DWORD biSize;
    // A positive height means that the bottom row comes first in memory, a negative one the top
    // row. Rows are padded to 4 bytes: 3 pixels of 24 bits take 9 bytes but occupy 12.
    LONG biWidth, biHeight;
    WORD biPlanes, biBitCount;
    DWORD biCompression, biSizeImage;
    LONG biXPelsPerMeter, biYPelsPerMeter;
    DWORD biClrUsed, biClrImportant;
} BITMAPINFOHEADER;

typedef struct tagBITMAPINFO {
    BITMAPINFOHEADER bmiHeader;
    // The array stands for as many entries as the format needs. Room for an 8-bit image is the
    // 40-byte header plus 256 * 4 bytes, 1064 in all, and not sizeof(BITMAPINFO).
    RGBQUAD bmiColors[1];
} BITMAPINFO;

// GetObjectA fills all of this only for a bitmap made by CreateDIBSection; for others it stops
// after the BITMAP part. The returned byte count tells the two apart.
typedef struct tagDIBSECTION {
    BITMAP dsBm;
    BITMAPINFOHEADER dsBmih;
    DWORD dsBitfields[3];
    HANDLE dshSection;
    DWORD dsOffset;
} DIBSECTION;

#define RDH_RECTANGLES 1
typedef struct _RGNDATAHEADER {
    DWORD dwSize, iType, nCount, nRgnSize;
    RECT rcBound;
} RGNDATAHEADER;

typedef struct _RGNDATA {
    RGNDATAHEADER rdh;
    // The rectangles begin here, nCount of them. Two need 32 + 2 * 16 = 64 bytes; sizeof(RGNDATA)
    // would count this one byte and its padding as well.
    char Buffer[1];
} RGNDATA, *LPRGNDATA;

DWORD WINAPI GetObjectType(HGDIOBJ object);
HGDIOBJ WINAPI GetCurrentObject(HDC dc, UINT type);
int WINAPI GetObjectA(HGDIOBJ object, int size, LPVOID buffer);
HDC WINAPI CreateDCA(LPCSTR driver, LPCSTR device, LPCSTR port, const void* mode);
HDC WINAPI CreateCompatibleDC(HDC dc);
BOOL WINAPI DeleteDC(HDC dc);
// Pass the device context of a window or the screen for a colour bitmap. A fresh memory context
// holds a 1 x 1 monochrome bitmap, and one compatible with it is monochrome too.
HBITMAP WINAPI CreateCompatibleBitmap(HDC dc, int width, int height);
HBITMAP WINAPI CreateDIBSection(HDC dc, const BITMAPINFO* info, UINT usage, void** bits, HANDLE section, DWORD offset);
// The answer is the object that was selected before. Keep it and select it back before deleting
// the new one, because an object still selected into a context can't be deleted properly.
HGDIOBJ WINAPI SelectObject(HDC dc, HGDIOBJ object);
BOOL WINAPI DeleteObject(HGDIOBJ object);
HGDIOBJ WINAPI GetStockObject(int object);
HBRUSH WINAPI CreateSolidBrush(COLORREF color);

#define FW_NORMAL 400
#define FW_BOLD 700
#define ANSI_CHARSET 0
#define OUT_TT_PRECIS 4
#define CLIP_DEFAULT_PRECIS 0
#define DEFAULT_QUALITY 0
#define DEFAULT_PITCH 0
#define FF_DONTCARE 0
HFONT WINAPI CreateFontA(int height, int width, int escapement, int orientation, int weight, DWORD italic,
                         DWORD underline, DWORD strikeOut, DWORD charSet, DWORD outputPrecision, DWORD clipPrecision,
                         DWORD quality, DWORD pitchAndFamily, LPCSTR face);
#define CreateFont CreateFontA
int WINAPI FillRect(HDC dc, const RECT* rectangle, HBRUSH brush);
int WINAPI GetDeviceCaps(HDC dc, int index);
int WINAPI GetDIBits(HDC dc, HBITMAP bitmap, UINT start, UINT lines, LPVOID bits, BITMAPINFO* info, UINT usage);
// An answer above 0 is success, 0 means that the escape is not supported, and below 0 that it
// failed. Sizes are in bytes, so a request of three 32-bit words has an inputSize of 12.
int WINAPI ExtEscape(HDC dc, int escape, int inputSize, LPCSTR input, int outputSize, LPSTR output);

// Pixel formats and the OpenGL loader
#define PFD_TYPE_RGBA 0
#define PFD_TYPE_COLORINDEX 1
#define PFD_MAIN_PLANE 0
#define PFD_DOUBLEBUFFER 0x00000001
#define PFD_STEREO 0x00000002
#define PFD_DRAW_TO_WINDOW 0x00000004
#define PFD_DRAW_TO_BITMAP 0x00000008
#define PFD_SUPPORT_GDI 0x00000010
#define PFD_SUPPORT_OPENGL 0x00000020
// On its own this flag marks the system's software renderer. Together with PFD_GENERIC_ACCELERATED
// it marks a partly accelerated driver, and a format with neither belongs to a full OpenGL driver.
#define PFD_GENERIC_FORMAT 0x00000040
#define PFD_NEED_PALETTE 0x00000080
#define PFD_NEED_SYSTEM_PALETTE 0x00000100
#define PFD_SWAP_EXCHANGE 0x00000200
#define PFD_SWAP_COPY 0x00000400
#define PFD_SWAP_LAYER_BUFFERS 0x00000800
#define PFD_GENERIC_ACCELERATED 0x00001000
// The DONTCARE flags belong in a request to ChoosePixelFormat; they don't describe a format.
#define PFD_DEPTH_DONTCARE 0x20000000
#define PFD_DOUBLEBUFFER_DONTCARE 0x40000000
#define PFD_STEREO_DONTCARE 0x80000000

typedef struct tagPIXELFORMATDESCRIPTOR {
    WORD nSize;
    WORD nVersion;
    DWORD dwFlags;
    BYTE iPixelType;
    BYTE cColorBits;
    // A shift counts from the pixel's lowest bit: 8 red bits with shift 16 cover 0x00FF0000.
    BYTE cRedBits, cRedShift;
    BYTE cGreenBits, cGreenShift;
    BYTE cBlueBits, cBlueShift;
    BYTE cAlphaBits, cAlphaShift;
    BYTE cAccumBits, cAccumRedBits, cAccumGreenBits, cAccumBlueBits, cAccumAlphaBits;
    BYTE cDepthBits;
    BYTE cStencilBits;
    BYTE cAuxBuffers;
    BYTE iLayerType;
    BYTE bReserved;
    DWORD dwLayerMask;
    DWORD dwVisibleMask;
    DWORD dwDamageMask;
} PIXELFORMATDESCRIPTOR, *LPPIXELFORMATDESCRIPTOR;

typedef struct tagLAYERPLANEDESCRIPTOR {
    WORD nSize;
    WORD nVersion;
    DWORD dwFlags;
    BYTE iPixelType;
    BYTE cColorBits;
    BYTE cRedBits, cRedShift;
    BYTE cGreenBits, cGreenShift;
    BYTE cBlueBits, cBlueShift;
    BYTE cAlphaBits, cAlphaShift;
    BYTE cAccumBits, cAccumRedBits, cAccumGreenBits, cAccumBlueBits, cAccumAlphaBits;
    BYTE cDepthBits;
    BYTE cStencilBits;
    BYTE cAuxBuffers;
    // Planes above 0 are overlays and those below 0 underlays, so treat the byte as signed. The
    // main plane, 0, is described by PIXELFORMATDESCRIPTOR instead.
    BYTE iLayerPlane;
    BYTE bReserved;
    COLORREF crTransparent;
} LAYERPLANEDESCRIPTOR, *LPLAYERPLANEDESCRIPTOR;

int WINAPI ChoosePixelFormat(HDC dc, const PIXELFORMATDESCRIPTOR* descriptor);
// Formats are numbered from 1, and the answer is the highest number, or 0 on failure. A call with
// a null descriptor therefore serves to get the count.
int WINAPI DescribePixelFormat(HDC dc, int format, UINT size, LPPIXELFORMATDESCRIPTOR descriptor);
int WINAPI GetPixelFormat(HDC dc);
// A window's format can be set once and not changed afterwards. It has to be in place before
// wglCreateContext is called for its device context.
BOOL WINAPI SetPixelFormat(HDC dc, int format, const PIXELFORMATDESCRIPTOR* descriptor);
BOOL WINAPI SwapBuffers(HDC dc);

HGLRC WINAPI wglCreateContext(HDC dc);
HGLRC WINAPI wglCreateLayerContext(HDC dc, int plane);
BOOL WINAPI wglDeleteContext(HGLRC context);
// A context can be current on one thread at a time. A null context releases the calling thread's
// current one.
BOOL WINAPI wglMakeCurrent(HDC dc, HGLRC context);
HGLRC WINAPI wglGetCurrentContext(void);
HDC WINAPI wglGetCurrentDC(void);
BOOL WINAPI wglCopyContext(HGLRC source, HGLRC destination, UINT mask);
// The second context takes over the first one's display lists, so share before the second has
// created any of its own.
BOOL WINAPI wglShareLists(HGLRC first, HGLRC second);
// The addresses hold for the current context's pixel format, so a context must be current at the
// call. Without one the answer is null.
PROC WINAPI wglGetProcAddress(LPCSTR name);
BOOL WINAPI wglUseFontBitmapsA(HDC dc, DWORD first, DWORD count, DWORD listBase);
#define wglUseFontBitmaps wglUseFontBitmapsA
BOOL WINAPI wglDescribeLayerPlane(HDC dc, int format, int plane, UINT size, LPLAYERPLANEDESCRIPTOR descriptor);
int WINAPI wglGetLayerPaletteEntries(HDC dc, int plane, int start, int count, COLORREF* colors);
int WINAPI wglSetLayerPaletteEntries(HDC dc, int plane, int start, int count, const COLORREF* colors);
BOOL WINAPI wglRealizeLayerPalette(HDC dc, int plane, BOOL realize);
BOOL WINAPI wglSwapLayerBuffers(HDC dc, UINT planes);

// previous is null in Win32 programs, so it can't reveal another running instance. commandLine
// leaves out the program's name.
int WINAPI WinMain(HINSTANCE instance, HINSTANCE previous, LPSTR commandLine, int show);

#ifdef __cplusplus
}
#endif
