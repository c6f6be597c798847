// Client vertex arrays.
#pragma once

#include "geometry/state.h"

struct VertexArrayRecord {
    const uint8_t* pointer;
    int32_t size;
    GLenum type;
    int32_t stride, givenStride;
    int32_t count;
    bool normalized;  // of generic attributes: integers span 0 to 1 or -1 to 1
    uint32_t bufferName, bufferOffset;  // of an array object
    union {
        void(APIENTRY* elementEntry)(const void*);
        void(APIENTRY* unitElementEntry)(GLenum target, const void*);
    };
    union {
        void (*converter)(GLContext*, const void*, Vertex*);
        void (*unitConverter)(GLContext*, const void*, Vertex*, int unit);
    };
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
    uint32_t genericMask;     // bit i for generic attribute i
    uint32_t enabledMask;     // ArrayBit
    uint32_t enabledFields;   // the same, as fields of a vertex: EnabledArrayFields bits
    uint32_t texCoordMask;    // bit u for unit u
    uint32_t fastEnableMask;  // 0x10 vertex, 0x20 normal, 0xC0 colour, bit u unit u
    uint32_t fastTypeMask;    // the same where the type suits the fast paths
    uint32_t clientActiveUnit;
};

enum VarFlag : uint8_t { VarValid = 1, VarInUse = 2 };  // of the vertex array range

struct ArrayState {
    ClientArrayState client;
    int32_t lockedFirst, lockedCount;
    bool locked;
    uint8_t varFlags;
    const void* varBase;
    int32_t varLength;
};
