// What every method of a DirectDraw object starts with.
#pragma once

#include <ddraw.h>

#include "os/os.h"

namespace DirectDraw {

// Gives the card's delayed engine its turn, and answers the error when a test has this call fail.
inline HRESULT Enter(const char* interface, const char* method) {
    Os::Wait();
    long error = DDERR_GENERIC;
    return Os::MethodFails(interface, method, &error) ? error : DD_OK;
}

}  // namespace DirectDraw

// Leaves the method when its call is to fail.
#define ENTER(interface, method)                                                          \
    if (const HRESULT failure = DirectDraw::Enter(interface, method); failure != DD_OK) { \
        return failure;                                                                   \
    }
