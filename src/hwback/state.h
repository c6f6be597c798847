// The chip's registers as a context wants them, and what was sent.
#pragma once

#include "device/registers.h"
#include "device/state.h"

// The registers that a change marks for sending.
enum RegDirtyBit : uint32_t {
    REG_DIRTY_ENABLE0 = 1u << 0,
    REG_DIRTY_ENABLE1 = 1u << 1,
    REG_DIRTY_DEPTH = 1u << 2,
    REG_DIRTY_ALPHA_TEST = 1u << 3,
    REG_DIRTY_COLORBUF = 1u << 4,
    REG_DIRTY_STEREO = 1u << 6,
    REG_DIRTY_STENCIL = 1u << 7,
    REG_DIRTY_FOG = 1u << 8,
    REG_DIRTY_BLEND = 1u << 9,
    REG_DIRTY_CLIP = 1u << 11,
    REG_DIRTY_LIGHT_MODEL = 1u << 14,
    REG_DIRTY_LIGHTS = 1u << 15,
    REG_DIRTY_TNL_CTL0 = 1u << 16,
    REG_DIRTY_TNL_CTL1 = 1u << 17,
    REG_DIRTY_LIGHT_CTL0 = 1u << 18,
    REG_DIRTY_LIGHT_CTL1 = 1u << 19,
    REG_DIRTY_MODELVIEW = 1u << 20,
    REG_DIRTY_PROJECTION = 1u << 21,
    REG_DIRTY_NORMAL_MATRIX = 1u << 22,
    REG_DIRTY_VIEWPORT = 1u << 23,
    REG_DIRTY_MATERIAL = 1u << 24,
    REG_DIRTY_TNL_FOG = 1u << 26,
    REG_DIRTY_BUFCTL = 1u << 27,
    REG_DIRTY_POLY_OFFSET = 1u << 29,
    REG_DIRTY_POINT_PARAM = 1u << 30,
    REG_DIRTY_TNL = 0x07FFC000,  // all of the chip's transform and lighting
};

// What the generated transform and lighting code has to take up anew.
enum TnlDirtyBit : uint32_t {
    TnlDirtyProjection = 0x400,
    TnlDirtyViewport = 0x10000,
    TnlDirtyClipPlanes = 0x40000,
    TnlDirtyModelView = 0x200000,
};

// The lighting part of TnlNeedFlags; the other bits belong to the choice of the vertex path.
enum TnlNeedFlag : uint32_t {
    TnlNeedLighting = 0x20000,
    TnlNeedNormalize = 0x40000,
    TnlNeedRescale = 0x80000,
    TnlNeedColorMaterial = 0x100000,
    TnlNeedLocalViewer = 0x200000,
    TnlNeedTwoSide = 0x400000,
    TnlNeedSeparateSpecular = 0x800000,
};

struct HwState {
    RegisterImage built;  // by validation
    RegisterImage sent;
    uint32_t dirty;       // RegDirtyBit
    uint32_t texDirty;    // eight bits a unit
    uint32_t stageDirty;  // family 2048
    bool statePending;
    bool tnlBatchOn;                  // vertices go through the transform batch
    uint32_t projectiveUnits;         // texture units whose coordinates have a q
    bool repickDrawPath;              // the render mode changed: choose the draw procedures anew
    uint8_t fallback[PrimCodeCount];  // nonzero: the software draws primitives of this code
    bool swPathsActive;               // some class is drawn by software: derived lighting values are kept
    uint32_t tnlNeeds;                // TnlNeedFlag
    uint32_t generatedCodeDirty;      // TnlDirtyBits
    // Chips that want colour buffers on 8-pixel boundaries draw this much further to the right.
    float vertexXOffset, vertexXBias;
};
