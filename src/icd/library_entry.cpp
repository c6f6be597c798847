#include "icd/exports.h"

BOOL WINAPI DllMain(HINSTANCE instance, DWORD reason, void* reserved) {
    return TRUE;
}
