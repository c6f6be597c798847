#include "device/escapes.h"

#include <cstdio>
#include <utility>

#include "context/context.h"
#include "texture/texture.h"

uint32_t ShareDataWords[2];
bool SubmissionOn = true, MachineSleeps;
std::atomic<uint32_t> SubmissionCount;

constexpr int CommandEscape = 0x1100;
constexpr int WindowEscape = 0x1102;
constexpr uint32_t WindowMarker = 0x334E5956;  // tells the display driver whose request it is

struct Command {
    uint32_t code;
    const char* name;
    int bytes, wideBytes;  // of the request and of the reply; wide on a 64-bit system
    const char* notSupported = " escape not supported\n";
    const char* failed = " escape failed\n";
};

constexpr Command WaitEngineIdle = {11, "CMD_WAIT_ENGINE_IDLE", 16, 16};
constexpr Command EnableByContext = {13, "CMD_ENABLE_3D_HW", 48, 48};
constexpr Command EnableByEngine = {13, "CMD_ENABLE_3D_HW", 48, 56};
constexpr Command GetChipVer = {15, "CMD_GETCHIPVER", 28, 32};
constexpr Command DelApMessage = {16, "CMD_DELAPMESSAGE", 20, 32};
constexpr Command ChangeModeDone = {17, "CMD_CHANGEMODEDONE", 20, 32};
constexpr Command GetAgpPhy = {18, "CMD_GET_AGP_PHY", 24, 40};
constexpr Command GetVmBase = {19, "CMD_GET_VM_BASE", 20, 32};
constexpr Command WriteShareData = {20, "CMD_WRITE_SHARE_DATA", 40, 40};
constexpr Command GetAgpBuffer = {21, "CMD_GET_AGP_Buffer", 28, 48};
constexpr Command GetEngIo = {23, "CMD_GET_ENG_IO", 24, 40};

// A request and its reply. The command's own fields begin behind the reserved ones, which are wider on a 64-bit system.
struct Message {
    uint32_t in[16] = {}, out[16] = {};

    static int FirstField() { return Config.wow64 ? 6 : 4; }
    uint32_t* Fields() { return in + FirstField(); }
    const uint32_t* Results() const { return out + FirstField(); }
};

static bool Report(const char* name, int answer, const char* notSupported, const char* failed) {
    if (answer > 0) {
        return true;
    }
    char line[128];
    snprintf(line, sizeof line, "%s%s", name, answer == 0 ? notSupported : failed);
    OutputDebugStringA(line);
    return false;
}

static bool Send(HDC dc, const Command& command, Message& message) {
    message.in[0] = command.code;
    const int size = Config.wow64 ? command.wideBytes : command.bytes;
    const int answer = ExtEscape(dc, CommandEscape, size, reinterpret_cast<const char*>(message.in), size,
                                 reinterpret_cast<char*>(message.out));
    return Report(command.name, answer, command.notSupported, command.failed);
}

static HDC ContextDC(const GLContext* context) {
    return context->allocator.owner->dc;
}

// ---- Submission ----------------------------------------------------------------------------------------------------

void VynExtEscWaitEngineIdle(GLContext* context) {
    Message message;
    Send(ContextDC(context), WaitEngineIdle, message);
}

void ChooseSubmission() {
    const bool wasOn = std::exchange(SubmissionOn, !MachineSleeps && !Chosen.dumpStart);
    if (SubmissionOn && !wasOn) {
        EvictTextures();
    }
}

void VynExtEscDispatchCmd(GLContext* context) {
    const DeviceState& device = context->device;
    const CommandQueue& queue = device.queue;
    if (queue.cursor == queue.base || !SubmissionOn) {
        return;
    }
    const bool wide = Config.wow64;
    const bool toFront = context->buffers.drawBits & MaskFront;
    const bool fromSystemMemory = device.agp.systemMemory != nullptr;
    const Command dispatch = {
        toFront ? (fromSystemMemory ? 25u : 22u) : (fromSystemMemory ? 24u : 12u),
        "",
        40,
        64,
        wide ? "VynExtEscDispatchCmd_64 CMD_DISPATCH Escape Not Supported\n" : "CMD_DISPATCH Escape Not Supported\n",
        "CMD_DISPATCH Escape Failed\n",
    };
    Message message;
    message.in[1] = ExclusiveFlipWindow ? 0x1000 : 0;
    const auto count = static_cast<uint32_t>(queue.cursor - queue.base);
    DrawableRecord* drawable = context->allocator.owner->drawable;
    if (wide) {
        message.in[6] = count;
        message.in[8] = AddressWord(queue.base);
        message.in[10] = device.processId;
        message.in[14] = toFront && drawable ? AddressWord(&drawable->handle3DWide) : 0;
    } else {
        message.in[4] = count;
        message.in[5] = AddressWord(queue.base);
        message.in[6] = device.processId;
        message.in[9] = toFront && drawable ? AddressWord(&drawable->handle3D) : 0;
    }
    if (Send(ContextDC(context), dispatch, message)) {
        memcpy(ShareDataWords, message.out + (wide ? 11 : 7), sizeof ShareDataWords);
    }
    ++SubmissionCount;
}

void VynExtEscChangeModeDone(GLContext* context) {
    Message message;
    message.Fields()[0] = context->device.processId;
    Send(ContextDC(context), ChangeModeDone, message);
    context->device.fullStateRequest = true;
}

void VynExtEscDelApMessage(GLContext* context) {
    Message message;
    message.Fields()[0] = context->device.processId;
    Send(ContextDC(context), DelApMessage, message);
}

void VynExtEscWriteShareData() {
    const HDC screen = GetDC(nullptr);
    Message message;
    memcpy(message.in + 7, ShareDataWords, sizeof ShareDataWords);
    Send(screen, WriteShareData, message);
    ReleaseDC(nullptr, screen);
}

// ---- The 3D engine -------------------------------------------------------------------------------------------------

void EnableEngine(GLContext* context, EnableRequest request) {
    // What the display driver expects of each; the last word of the first two is the process.
    static constexpr uint32_t Values[][8] = {
        {20, 38, 0, 255, 30, 154, 255, 0},
        {20, 38, 32, 95, 30, 130, 255, 0},
        {36, 78, 12, 192, 79, 240, 15, 0},
    };
    Message message;
    const bool byEngine = request == EnableRequest::Engine;
    uint32_t* fields = byEngine ? message.Fields() : message.in + 4;
    memcpy(fields, Values[int(request)], sizeof Values[0]);
    Command command = byEngine ? EnableByEngine : EnableByContext;
    if (!byEngine) {
        fields[7] = context->device.processId;
        command.name = Config.wow64 ? "VynExtEscEnable_3DHW_64 CMD_ENABLE_3D_HW" : command.name;
    }
    Send(ContextDC(context), command, message);
}

void VynExtEscEnable3DWindow(DrawableRecord* drawable) {
    HWND window = drawable->window;
    HDC dc = GetDC(window);
    if (!dc) {
        window = nullptr;
        dc = GetDC(nullptr);
    }
    const uint32_t request[4] = {WindowMarker, AddressWord(window), 0, 0};
    uint32_t handle[2] = {};
    const bool wide = Config.wow64;
    const int answer = ExtEscape(dc, WindowEscape, wide ? 16 : 12, reinterpret_cast<const char*>(request), wide ? 8 : 4,
                                 reinterpret_cast<char*>(handle));
    ReleaseDC(window, dc);
    if (!Report(EnableByContext.name, answer, EnableByContext.notSupported, EnableByContext.failed)) {
        return;
    }
    if (wide) {
        drawable->handle3DWide = uint64_t(handle[1]) << 32 | handle[0];
    } else {
        drawable->handle3D = handle[0];
    }
}

// ---- Queries -------------------------------------------------------------------------------------------------------

bool VynExtEscGetChipVer(HDC dc, ChipReply* reply) {
    Command command = GetChipVer;
    if (Config.wow64) {
        char line[32];
        snprintf(line, sizeof line, "Size is %x \n", command.wideBytes);
        OutputDebugStringA(line);
        command.name = "VynExtEscGetChipVer_64 CMD_GETCHIPVER";
    }
    Message message;
    const bool ok = Send(dc, command, message);
    *reply = {message.Results()[0], message.Results()[1]};
    return ok;
}

bool VynExtEscGetAgpBuffer(GLContext* context, uint32_t size, AgpMapRequest* buffer) {
    Message message;
    message.Fields()[0] = size;
    if (!Send(ContextDC(context), GetAgpBuffer, message)) {
        return false;
    }
    *buffer = Config.wow64 ? AgpMapRequest{message.out[8], message.out[10], 0}
                           : AgpMapRequest{message.out[5], message.out[6], 0};
    return true;
}

uint32_t VynExtEscGetEngIo(GLContext* context) {
    OutputDebugStringA(Config.wow64 ? "CMD_GET_ENG_IO 64 \n" : "CMD_GET_ENG_IO 32");
    Message message;
    return Send(ContextDC(context), GetEngIo, message) ? message.out[Config.wow64 ? 8 : 5] : 0;
}

uint32_t GetAgpPhysicalAddress(GLContext* context, const void* address) {
    Message message;
    message.Fields()[0] = AddressWord(address);
    return Send(ContextDC(context), GetAgpPhy, message) ? message.out[Config.wow64 ? 8 : 5] : 0;
}

uint32_t VynExtEscGetVmBase() {
    OutputDebugStringA(Config.wow64 ? "CMD_GET_VM_BASE 64. \n" : "CMD_GET_VM_BASE 32. \n");
    const HDC screen = GetDC(nullptr);
    Message message;
    const bool ok = Send(screen, GetVmBase, message);
    ReleaseDC(nullptr, screen);
    return ok ? message.Results()[0] : 0;
}

// ---- The service device --------------------------------------------------------------------------------------------

bool MapAgpBuffer(AgpMapRequest* request) {
    constexpr DWORD mapRange = 0x96002404;
    const HANDLE device = CreateFileA("\\\\.\\zuriz", 0, 0, nullptr, OPEN_EXISTING, FILE_ATTRIBUTE_NORMAL, nullptr);
    if (device == INVALID_HANDLE_VALUE) {
        return false;
    }
    DWORD returned = 0;
    const BOOL ok =
        DeviceIoControl(device, mapRange, request, sizeof *request, request, sizeof *request, &returned, nullptr);
    CloseHandle(device);
    return ok;
}
