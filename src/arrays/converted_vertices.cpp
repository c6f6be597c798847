#include "arrays/converted_vertices.h"

#include <ddraw.h>

#include "arrays/bright_colors.h"
#include "arrays/vertex_words.h"
#include "geometry/immediate_batch.h"
#include "glcore/glcore.h"
#include "icd/icd.h"

// Elements that lie converted, each at its own number from element 0 on.
struct ConvertedRun {
    ConvertedRun* next;
    VertexWords words;  // nothing, when the source changed: only the place is taken
    uint32_t color;     // the current one, which vertices without a colour array have
    uint32_t first, end;
    uint32_t start, bytes;  // of element 0 in the block; of a vertex
    uint32_t patience;      // others may ask so often for the place of a run that nobody draws

    bool Covers(const ConvertedRun& other) const {
        return start + first * bytes < other.start + other.end * other.bytes &&
               other.start + other.first * other.bytes < start + end * bytes;
    }
    bool HoldsSame(const ConvertedRun& other) const { return words == other.words && color == other.color; }
};

// Programs that draw some vertices now in one state, now in another would convert them for ever, and wait for the
// engine each time. So would those that change vertices between their draws; once a frame they may.
constexpr uint32_t Patience = 64;

// ---- Memory --------------------------------------------------------------------------------------------------------

bool AllocConvertedMemory(GLContext* context, ConvertedMemory* memory, const void* source, uint32_t size) {
    *memory = {.source = static_cast<const uint8_t*>(source), .size = size};
    return AllocSurfaceMemory(context, &memory->block, size, true) ||
           AllocSurfaceMemory(context, &memory->block, size, false);
}

static bool EngineMayRead(const GLContext* context, const ConvertedMemory& memory) {
    return memory.drawn > context->arrays.engineWaits;
}

// What was drawn from the block has to be through before others write there.
static void WaitForDraws(GLContext* context, const ConvertedMemory& memory) {
    if (EngineMayRead(context, memory) && context->device.queue.valid) {
        context->procs.finishEngine(context);
        ++context->arrays.engineWaits;
        context->arrays.nextWaitFrame = FrameCounter + 1;
    }
}

void FreeConvertedMemory(GLContext* context, ConvertedMemory* memory) {
    WaitForDraws(context, *memory);
    while (ConvertedRun* run = memory->runs) {
        memory->runs = run->next;
        WglFree(run);
    }
    FreeSurfaceMemory(&memory->block);
    *memory = {};
}

void ForgetConvertedVertices(ConvertedMemory* memory) {
    for (ConvertedRun* run = memory->runs; run; run = run->next) {
        run->words = {};
    }
}

bool KeepConvertedBlock(GLContext* context, ConvertedMemory* memory) {
    if (memory->block.surface && memory->block.surface->IsLost() != DD_OK) {
        const ConvertedMemory lost = *memory;
        FreeConvertedMemory(context, memory);
        AllocConvertedMemory(context, memory, lost.source, lost.size);
    }
    return memory->block.surface;
}

// ---- Runs ----------------------------------------------------------------------------------------------------------

static bool TakesCurrentColor(const VertexWords& words) {
    return words.color.pointer && !words.color.stride;
}

// Whether all that the vertices are made of lies in the memory; only the colour may be the current one.
static bool LieIn(const ConvertedMemory& memory, const VertexWords& words, uint32_t last) {
    auto liesIn = [&](const WordSource& source) {
        const auto offset = uint64_t(static_cast<const uint8_t*>(source.pointer) - memory.source);
        return !source.pointer || (source.stride && offset + uint64_t(last) * source.stride < memory.size);
    };
    return liesIn(words.place) && liesIn(words.normal) && (TakesCurrentColor(words) || liesIn(words.color)) &&
           liesIn(words.secondaryColor) && std::all_of(std::begin(words.texCoord), std::end(words.texCoord), liesIn);
}

// Makes room for a run that isn't in the list; false while another one is worth more.
static bool TakePlace(GLContext* context, ConvertedMemory* memory, const ConvertedRun& wanted) {
    for (ConvertedRun** link = &memory->runs; ConvertedRun* run = *link;) {
        if (run->HoldsSame(wanted) || !run->Covers(wanted)) {
            link = &run->next;
            continue;
        }
        const bool changed = !run->words.writeRange;
        const bool ready =
            changed && (!EngineMayRead(context, *memory) || FrameCounter >= context->arrays.nextWaitFrame);
        if (run->patience && !ready) {
            --run->patience;
            return false;
        }
        WaitForDraws(context, *memory);
        *link = run->next;
        WglFree(run);
    }
    return true;
}

static ConvertedRun* FindRun(const ConvertedMemory& memory, const ConvertedRun& wanted) {
    ConvertedRun* run = memory.runs;
    while (run && !(run->HoldsSame(wanted) && wanted.first <= run->end && run->first <= wanted.end)) {
        run = run->next;
    }
    return run;
}

static void Convert(const ConvertedMemory& memory, const ConvertedRun& run, uint32_t first, uint32_t end) {
    auto* out = reinterpret_cast<uint32_t*>(memory.block.address + run.start + first * run.bytes);
    run.words.writeRange(run.words, first, int(end - first), out);
}

// A run that has the wanted elements, converted as far as they aren't yet; null when they have no place, or colours
// that the chip can't take.
static ConvertedRun* ProvideRun(GLContext* context, ConvertedMemory* memory, const ConvertedRun& wanted) {
    ConvertedRun* run = FindRun(*memory, wanted);
    if (run && run->first <= wanted.first && wanted.end <= run->end) {
        return run;
    }
    if (HaveBrightColors(context, ElementRange{GLsizei(wanted.end - wanted.first), wanted.first}) ||
        !TakePlace(context, memory, wanted)) {
        return nullptr;
    }
    if (!run) {
        run = static_cast<ConvertedRun*>(WglMalloc(sizeof *run));
        if (!run) {
            return nullptr;
        }
        *run = wanted;
        run->next = memory->runs;
        run->end = run->first;
        memory->runs = run;
    }
    if (wanted.first < run->first) {
        Convert(*memory, *run, wanted.first, run->first);
        run->first = wanted.first;
    }
    if (wanted.end > run->end) {
        Convert(*memory, *run, run->end, wanted.end);
        run->end = wanted.end;
    }
    return run;
}

uint32_t PrepareConvertedVertices(GLContext* context, ElementSpan span) {
    ConvertedMemory* memory = context->arrays.converted;
    if (!memory || !context->hw.copiesAttribs || BuffersAreStale(context) || span.last > 0xFFFF) {
        return 0;
    }
    const VertexWords& words = CurrentWords(context);
    if (!words.writeRange || !LieIn(*memory, words, span.last)) {
        return 0;
    }
    const SurfaceMemoryBlock& block = memory->block;
    const uint32_t offset = AddressWord(words.place.pointer) - AddressWord(memory->source);
    const ConvertedRun wanted = {.words = words,
                                 .color = TakesCurrentColor(words) ? context->state.current.packedColor : 0,
                                 .first = span.first,
                                 .end = span.last + 1,
                                 .start = ((block.chipAddress + offset + 15) & ~15u) - block.chipAddress,
                                 .bytes = context->hw.formats[ClassTriangles].size >> 20 << 2,
                                 .patience = Patience};
    if (wanted.start + wanted.end * wanted.bytes > block.size) {
        return 0;
    }
    ConvertedRun* run = ProvideRun(context, memory, wanted);
    if (!run) {
        return 0;
    }
    run->patience = Patience;
    memory->drawn = context->arrays.engineWaits + 1;
    return block.chipAddress + run->start;
}
