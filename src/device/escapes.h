// The two channels to the maker's kernel side: escapes to the display driver, and the service device that maps chip
// memory. No failure stops the driver: each is reported to the debugger, and the caller gets 0 or false.
#pragma once

#include <atomic>

#include "device/device.h"

// Process-wide words that every submission brings back; the stereo code changes them and sends them.
extern uint32_t ShareDataWords[2];

// How often the process has submitted work to the engine.
extern std::atomic<uint32_t> SubmissionCount;

void VynExtEscWaitEngineIdle(GLContext* context);
// Submits what the context's queue holds.
void VynExtEscDispatchCmd(GLContext* context);
void VynExtEscChangeModeDone(GLContext* context);
void VynExtEscDelApMessage(GLContext* context);
void VynExtEscWriteShareData();
void VynExtEscEnable3DWindow(DrawableRecord* drawable);

// Which context set-up asks for the engine: make-current, without a queue or with one, or the engine's initialisation.
enum class EnableRequest { MakeCurrent, MakeCurrentWithoutQueue, Engine };
void EnableEngine(GLContext* context, EnableRequest request);

struct ChipReply {
    uint32_t index, queueFlags;
};
// False after a failure, which is reported; the index is then none.
bool VynExtEscGetChipVer(HDC dc, ChipReply* reply);

// A range of chip memory as the display driver names it, until it is mapped.
struct AgpMapRequest {
    uint32_t chipAddress;
    uint32_t value;  // to map; becomes the range's address in the process
    uint32_t reserved;
};
static_assert(sizeof(AgpMapRequest) == 12);
bool VynExtEscGetAgpBuffer(GLContext* context, uint32_t size, AgpMapRequest* buffer);
uint32_t VynExtEscGetEngIo(GLContext* context);
bool MapAgpBuffer(AgpMapRequest* request);

// The primary surface's offset in video memory.
uint32_t VynExtEscGetVmBase();
