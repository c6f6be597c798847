// The display driver, the chip's command stream and the buffers of windows.
#pragma once

#include <emmintrin.h>
#include <optional>

#include "context/context.h"
#include "icd/icd.h"

// ---- The process and its contexts ----------------------------------------------------------------------------------

// Loads DirectDraw; without it the library is of no use. At the library's end lets everything go.
bool AttachDevice();
void DetachDevice();
// A context that the chip draws for; its lifecycle procedures do all else. Null without memory.
GLContext* CreateHwContext(const AllocatorTable* allocator, const Visual* visual);

// The display driver's chip: family 256, 512, 1024 or 2048, and its model. 0 until the first context is created.
extern uint32_t ChipFamily, ChipModel;

enum ChipModels : uint32_t {
    ModelQN1 = 1025,
    ModelQM1 = 1026,
    ModelQM2 = 1027,  // also QM3 and QM5
    ModelQM7 = 1028,
    ModelQN2 = 1029,
    ModelQX4 = 2048,
    ModelQM6 = 2049,
    ModelQN3 = 2050,
};

// The integrated chips that read vertices from system memory; they keep the configured queue mode and may join a buffer
// that another process uses.
inline bool ReadsVerticesFromSystemMemory() {
    return ChipModel == ModelQM7 || ChipModel == ModelQN2 || ChipModel == ModelQM6 || ChipModel == ModelQN3;
}
// The newest integrated chips: no status byte to poll, colour buffers on 8-pixel boundaries.
inline bool IsQM6OrQN3() {
    return ChipModel == ModelQM6 || ChipModel == ModelQN3;
}

// The window that has the whole screen and presents by exchanging buffers; null without one.
extern const DrawableBuffers* ExclusiveFlipWindow;
inline bool ExclusiveFlipMode(const DrawableBuffers* buffers) {
    return ExclusiveFlipWindow == buffers;
}
// Nothing is submitted while the machine sleeps, nor before the frame that a dump starts with.
extern bool SubmissionOn, MachineSleeps;
// Takes up a change of either. What was to change textures meanwhile never reached them: they are loaded anew.
void ChooseSubmission();

// ---- Command stream ------------------------------------------------------------------------------------------------
// The writers test no limit: whoever opens a primitive or writes an operation makes room first.

inline void WriteCommandWord(GLContext* context, uint32_t word) {
    *context->device.queue.cursor++ = word;
}
inline void WriteRegister(GLContext* context, uint32_t address, uint32_t value) {
    uint32_t*& cursor = context->device.queue.cursor;
    cursor[0] = RegWriteHeader | address;
    cursor[1] = value;
    cursor += 2;
}
// So many of four registers in a row.
inline void WriteRegisters(GLContext* context, uint32_t address, __m128i values, int count = 4) {
    const __m128i headers = _mm_add_epi32(_mm_set1_epi32(int(RegWriteHeader | address)), _mm_setr_epi32(0, 4, 8, 12));
    uint32_t* out = context->device.queue.cursor;
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_unpacklo_epi32(headers, values));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out + 4), _mm_unpackhi_epi32(headers, values));
    context->device.queue.cursor = out + count * 2;
}
inline void WriteRegisters(GLContext* context, uint32_t address, __m128 values, int count = 4) {
    WriteRegisters(context, address, _mm_castps_si128(values), count);
}
// Opens a run of vertex data; its count is filled in when it is closed.
void WritePacketHeader(GLContext* context, uint32_t count);
// Commands begin on 8 bytes, submissions end on 16.
void PadCommandBuffer8(GLContext* context);
void PadCommandBuffer16(GLContext* context);

// What follows a primitive, by chip family; on older chips nothing does.
struct HwPrimFuncTable {
    ContextProc endSequenceA, endSequenceB;
    uint32_t setupBits;  // in every primitive's setup word
};
extern HwPrimFuncTable HwPrimFuncs;
// What the settings add to every setup word of family 2048.
inline uint32_t SetupSettings2048() {
    return (Config.snap6Mode ? SETUP2048_SNAP6 : 0u) | (Chosen.pDrop ? SETUP2048_P_DROP : 0u) |
           (Chosen.ptsDrop ? SETUP2048_PTS_DROP : 0u);
}
// The setup word of filled triangles that the driver places, outside the application's primitives.
inline uint32_t PlacedTrianglesSetup() {
    return SETUP_TRIANGLE_END | SETUP_TRIANGLES | SETUP_ALWAYS |
           (ChipFamily == 2048 ? SETUP2048_PLACED | SetupSettings2048() : uint32_t(SETUP_IN_PACKET));
}
// Fills the table, and gives a context the procedures that open its primitives.
void SelectHwPrimFuncs(GLContext* context);

// Opens triangles whose vertices lie ready for the chip at its address. Room for 40,000 indices follows.
void OpenIndexedTriangles(GLContext* context, uint32_t vertices);
// Where the 16-bit indices of an open primitive go on, and how far they were written. They lie behind register writes
// that the end of the primitive fills in.
constexpr int ReservedWords = 10;
inline uint16_t* FirstIndex(const GLContext* context) {
    return reinterpret_cast<uint16_t*>(context->device.agp.reservedBlock + ReservedWords);
}
inline uint16_t* NextIndex(const GLContext* context) {
    return FirstIndex(context) + context->device.agp.indexCount;
}
inline void EndIndices(GLContext* context, const uint16_t* end) {
    AgpCommandBuffer& agp = context->device.agp;
    agp.indexCount = uint32_t(end - FirstIndex(context));
    context->device.queue.cursor = agp.reservedBlock + ReservedWords + (agp.indexCount + 1) / 2;
}

// Closes whatever primitive is open.
void ClosePrimitive(GLContext* context);
// Closes, and makes room for an operation outside a primitive.
void PrepareOperation(GLContext* context);
// Closes and submits the queue.
void FlushCommandBuffer(GLContext* context);
// Submits everything and waits until the engine is idle.
void FinishHw(GLContext* context);
bool SharesEngine(const GLContext* context);  // more than one process is registered
// When the window's buffers were made anew: forgets the commands that name the old ones, and learns the new size.
void TakeUpNewBuffers(GLContext* context);

// ---- Memory that the chip reads ------------------------------------------------------------------------------------

// The process's address of video memory's first byte: chip addresses count from there.
uint32_t GetPrimaryOffset();
inline uint32_t AddressWord(const void* address) {
    return uint32_t(reinterpret_cast<uintptr_t>(address));
}
// The byte offset in video memory of an address.
inline uint32_t VideoMemoryOffset(const void* address) {
    return AddressWord(address) - GetPrimaryOffset();
}
// Where the engine draws the colours of a buffer. The newest integrated chips want REG_COLOR_ADDR on 8-pixel
// boundaries: the rest of the way is drawn to the right.
struct ColorTarget {
    uint32_t address, xOffset;
};
inline ColorTarget ColorTargetOf(const BufferRecord& record) {
    const uint32_t address = VideoMemoryOffset(record.address) / 2, rest = IsQM6OrQN3() ? address & 7 : 0;
    return {address - rest, rest * 2 / uint32_t(record.bytesPerPixel)};
}

struct IDirectDraw;
// The process's object for texture surfaces, at the normal cooperative level; null when the system has none.
IDirectDraw* GetTextureDDraw();
void ReportDDrawError(const char* text, HRESULT error);
// False after a failure, which is reported.
bool CheckDDraw(HRESULT result, const char* text);

// The chip's address of locked AGP surface memory, 0 when it has none.
uint32_t GetAgpPhysicalAddress(GLContext* context, const void* address);
// Blocks of at least `size` bytes, in AGP memory or else in video memory. A free fails while others hold the surface.
bool AllocSurfaceMemory(GLContext* context, SurfaceMemoryBlock* block, uint32_t size, bool inAgp);
bool FreeSurfaceMemory(SurfaceMemoryBlock* block);

// A rectangle of texels on its way into a texture surface in video memory.
struct TexelCopy {
    const void* surface;  // its address when it was locked
    uint32_t pitch;
    int x, y, width, height;
    int bytesPerTexel;
};
// Has the engine copy texels in the order of the command stream. Answers where the caller writes them at once, row
// after row without gaps; null when the engine can't: finish it then, and write to the surface.
uint8_t* CopyTexels(GLContext* context, const TexelCopy& copy);

// A place for texels that a command names; the processor writes them before the command is submitted.
struct StagedTexels {
    uint8_t* texels;  // null: there is no room
    uint32_t chipAddress;
};
StagedTexels StageTexels(GLContext* context, TexelStaging* staging, uint32_t bytes, uint32_t capacity, bool inAgp);

// ---- Dumps ---------------------------------------------------------------------------------------------------------

extern uint32_t FrameCounter;  // swaps of the process

enum class DumpEvent { Start = 0, Frame = 1, End = 2 };
void DumpFrameInfo(DumpEvent event);

// ---- Windows -------------------------------------------------------------------------------------------------------

// Makes the drawable's buffers anew, for its present size and the present display mode.
bool ValidateDrawableBuffers(DrawableBuffers* buffers);
// The same after the display mode changed or another program had the screen; and brings the contexts on it back in
// step. Takes the process lock, which comes before the drawable's.
void RestoreDrawableSurfaces(DrawableBuffers* buffers);
// Does so when they are lost; at a frame's end it would be too late for what was drawn.
void RestoreLostSurfaces(GLContext* context);
// Has the next drawing call look for lost surfaces.
void StartFrame(GLContext* context);
// After a change of the viewport or the scissor box: also takes up a window that was resized meanwhile.
void HwApplyViewport(GLContext* context);
// Give a new drawable its buffers, which get their storage at the first validation; and take them away.
void SetupWindowBuffers(DrawableRecord* drawable);
void SetupDibBuffers(DrawableRecord* drawable);  // of a memory device context
void FreeDrawableBuffers(DrawableRecord* drawable);
// Ends the process with a message when video memory has no room for the window's buffers even without textures.
void RequireVideoMemory(HWND window, const Visual& visual);
// Each eye has buffers of its own.
inline bool HasStereoPair(const Visual& visual) {
    return Config.stereoMode == 1 && visual.stereoActive;
}

// ---- Supersampling -------------------------------------------------------------------------------------------------

// Rows of the supersampled buffer, and of depth, for each of the window's.
inline int SampleRows(const DrawableBuffers& buffers) {
    return buffers.supersampled.surface && buffers.twiceRows ? 2 : 1;
}
// Whether primitives lie among samples. The front buffer alone has none: there they lie among the window's own pixels.
inline bool DrawsSamples(const GLContext* context) {
    const DrawableBuffers* drawable = context->buffers.drawable;
    return drawable && drawable->supersampled.surface && context->buffers.drawBits != MaskFront;
}
// Rows that the engine draws for each of the window's.
inline int ImageRows(const GLContext* context) {
    return DrawsSamples(context) ? SampleRows(*context->buffers.drawable) : 1;
}
// Bring the back buffer up to date for whoever reads or shows it, and for the processor, which draws there.
void FsaaResolveForReading(GLContext* context);
void FsaaResolveForPixels(GLContext* context);
// When a thread has drawn and another one shows the window, which can't ask the engine for it. Whoever showed it last
// itself does so at the swap.
void FsaaResolveForOtherThreads(GLContext* context);

// ---- Clears --------------------------------------------------------------------------------------------------------

// Brings the command stream to a point where clears may follow: nothing open, the engine's state known. Restores the
// surfaces first when they are lost.
void PrepareHwClear(GLContext* context, GLbitfield mask);
// Clears depth and stencil together where they share their words; answers the mask of what is left to clear.
GLbitfield ClearPackedDepthStencil(GLContext* context, GLbitfield mask);
// The coarse depth buffer no longer follows the depth buffer.
void GiveUpCoarseZ(GLContext* context);
// Stencil values lie in the depth buffer's words only from the first use of stencil on.
void EnableStencilInDepthBuffer(GLContext* context);

// ---- Software access to the buffers --------------------------------------------------------------------------------
// Nested calls lock the buffers once; the drawable's lock is entered at each.
//
// Lock first, then measure: until then other threads may give the window another size and its pixels another format.
// The lock takes both up, with the procedures that store and fetch pixels.

void LockBuffers(GLContext* context, uint32_t mask);
void UnlockBuffers(GLContext* context, uint32_t mask);
void LockContextBuffers(GLContext* context);  // those that drawing touches
void UnlockContextBuffers(GLContext* context);

// Locks what a context reads, and what it draws meanwhile. Of a front buffer it reads all that can be seen, also beyond
// the scissor box.
class BufferReading {
public:
    BufferReading(GLContext* context, uint32_t mask, uint32_t drawn = 0);
    ~BufferReading();
    BufferReading(const BufferReading&) = delete;

private:
    GLContext* context;
    uint32_t mask;
    std::optional<WholeWindowClip> clip;
};
