// Client vertex arrays.
#pragma once

#include "device/state.h"

// Hands one element to the entry point that takes its type and size; `index` is a texture unit's name or the number of
// a generic attribute. The element may lie at any address.
using ElementProc = void (*)(const uint8_t* element, GLuint index);

struct VertexArrayRecord {
    const uint8_t* pointer;
    int32_t size;
    GLenum type;
    int32_t stride, givenStride;  // in bytes from one element to the next; as the application gave it
    int32_t count;
    bool normalized;                    // of generic attributes: integers span 0 to 1 or -1 to 1
    uint32_t bufferName, bufferOffset;  // of an array object
    ElementProc emit;
};

enum ArrayBit : uint32_t {
    ArrayNormal = 0x1,
    ArrayColor = 0x2,
    ArrayTexCoord = 0x4,  // of some unit
    ArrayIndex = 0x8,
    ArrayEdgeFlag = 0x10,
    ArrayVertex = 0x20,
    ArrayFogCoord = 0x40,
    ArraySecondaryColor = 0x80,
    ArrayElement = 0x100,
};

// Saved as a whole by glPushClientAttrib(GL_CLIENT_VERTEX_ARRAY_BIT).
struct ClientArrayState {
    VertexArrayRecord vertex, normal, color, secondaryColor, fogCoord, index, texCoord[MaxTextureUnits], edgeFlag,
        element;
    VertexArrayRecord generic[MaxGenericAttribs];
    uint32_t genericMask;   // bit i for generic attribute i
    uint32_t enabledMask;   // ArrayBit
    uint32_t texCoordMask;  // bit u for unit u
    uint32_t clientActiveUnit;
};

enum VarFlag : uint8_t { VarValid = 1, VarInUse = 2 };  // of the vertex array range

// An array that elements are read from.
struct ActiveArray {
    const uint8_t* pointer;
    int32_t stride;
    GLuint index;
    ElementProc emit;

    // An element number may be any: the address wraps like that of an application's own loop.
    const uint8_t* At(uint32_t element) const {
        return reinterpret_cast<const uint8_t*>(reinterpret_cast<uintptr_t>(pointer) + element * uint32_t(stride));
    }
};
constexpr int MaxActiveArrays = 8 + MaxTextureUnits + MaxGenericAttribs;

// Writes an attribute of some elements as the chip takes it, each `step` words behind the one before. They are those of
// a list, or all from the first on.
struct WordSource;
using ConvertProc = void (*)(const WordSource& source, const uint32_t* elements, uint32_t first, int count,
                             uint32_t* out, int step);

// Where an attribute's words lie, and the bytes from one vertex to the next.
struct WordSource {
    const void* pointer;
    uint32_t stride;
    ConvertProc convert;  // null: the words are copied
    int at;               // where in a vertex they go, if they are converted

    bool operator==(const WordSource&) const = default;
};

struct VertexWords;
using WriteRangeProc = uint32_t* (*)(const VertexWords&, uint32_t first, int count, uint32_t* out);
using WriteListProc = uint32_t* (*)(const VertexWords&, const uint32_t* elements, int count, uint32_t* out);

// Arrays, or current values with a stride of 0.
struct VertexWords {
    WordSource place, normal, color, secondaryColor, texCoord[MaxTextureUnits];
    WordSource third[2];        // the r or q of a set that has one
    int size;                   // in words, of a vertex with attributes that are converted
    WriteRangeProc writeRange;  // null: the vertices have to go through the entry points
    WriteListProc writeList;

    bool operator==(const VertexWords&) const = default;
};

struct ConvertedRun;
struct PlacedElements;

// Vertices that stay as they are for many draws, beside a block in which they lie as the chip takes them.
struct ConvertedMemory {
    const uint8_t* source;
    uint32_t size;
    SurfaceMemoryBlock block;  // without a surface nothing is converted
    ConvertedRun* runs;
    uint32_t drawn;  // the engine may have to read the block until ArrayState::engineWaits gets there
};

// Memory of the driver that arrays may lie in; its name is its place in the table, from 1 on.
struct ObjectBuffer {
    uint8_t* data;  // null: the name is free
    uint32_t size;
    GLenum usage;
    ConvertedMemory converted;
};

struct ArrayState {
    ClientArrayState client;
    // Chosen by validation, in the order in which glArrayElement hands them on: the vertex is the last.
    ActiveArray active[MaxActiveArrays];
    int32_t activeCount;
    bool drawsVertices;        // some active array gives the vertex
    bool placesHaveW;          // the vertex array's, which has to be looked at
    bool colorsAreFloats;      // or doubles, which may be above 1
    uint32_t unitsWithQ;       // bit u for unit u, whose coordinates have to be looked at
    uint32_t projectedUnits;   // of them, those that had a q other than 1 lately
    int32_t verticesWithoutQ;  // drawn since all of these had one
    int32_t lockedFirst, lockedCount;
    bool locked;
    VertexWords words;  // found by the first draw after a validation
    bool wordsFound;
    PlacedElements* placed;  // null until there are some
    int32_t placedCount;     // that are good until the next validation
    uint8_t varFlags;
    ConvertedMemory varMemory;
    ConvertedMemory* converted;  // that the vertex array lies in; null: every draw reads the arrays
    uint32_t engineWaits;        // for the engine to be through with converted vertices
    uint32_t nextWaitFrame;      // the first in which vertices that changed are worth another one
    ObjectBuffer* buffers;
    uint32_t bufferCapacity;
};
