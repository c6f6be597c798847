#include <windows.h>

extern "C" __attribute__((visibility("default"))) BOOL WINAPI DllMain(HINSTANCE instance, DWORD reason, void* reserved) {
    return TRUE;
}
