// From object to window coordinates, for four vertices at once. Sums run in the order of the columns, as in PlaceRun:
// both give the same bits.
#include <cfloat>

#include "codegen/blocks.h"

static constexpr Lanes Zero = Splat(0), One = Splat(1), SignBit = SplatBits(0x80000000),
                       Magnitude = SplatBits(0x7FFFFFFF), Least = Splat(FLT_MIN), Most = Splat(FLT_MAX);

// Of the point in X0 to X3, which stays there; uses X4 and X5.
static void EmitEye(Assembler& code, TnlConstantPool& pool) {
    for (int row = 0; row < 4; ++row) {
        EmitRow<4>(code, Xmm::X5, Xmm::X4, At(pool.modelView[row]));
        code.Movaps(At(pool.eye[row]), Xmm::X5);
    }
}

void EmitEyePositions(Assembler& code, TnlConstantPool& pool) {
    code.IfBits(At(pool.needs), VertexEyePosition, [&] {
        EmitLoadVectors(code, &Vertex::object);
        EmitEye(code, pool);
        for (int i = 0; i < 4; ++i) {
            code.Movaps(Xmm(i), At(pool.eye[i]));
        }
        EmitStoreVectors(code, &Vertex::eye);
    });
}

// ---- Outcodes ------------------------------------------------------------------------------------------------------

// Where the clip coordinates of the group lie until they are stored.
static constexpr Xmm Clip[4] = {Xmm::X5, Xmm::X6, Xmm::X7, Xmm::X3};
static constexpr Xmm Reach = Xmm::X2;  // w, or the greatest number in place of infinity

static void EmitAddOutcode(Assembler& code, TnlConstantPool& pool, Xmm outside, const Mem& bit) {
    code.Andps(outside, bit);
    code.Orps(outside, At(pool.outcodes));
    code.Movaps(At(pool.outcodes), outside);
}

// Of the planes of the application; the point is in X0 to X3, and stays there.
static void EmitPlaneOutcodes(Assembler& code, TnlConstantPool& pool) {
    static constexpr Lanes bits[MaxClipPlanes] = {
        SplatBits(VertexOutsideUserPlane0),      SplatBits(VertexOutsideUserPlane0 << 1),
        SplatBits(VertexOutsideUserPlane0 << 2), SplatBits(VertexOutsideUserPlane0 << 3),
        SplatBits(VertexOutsideUserPlane0 << 4), SplatBits(VertexOutsideUserPlane0 << 5)};
    EmitEye(code, pool);
    for (int i = 0; i < MaxClipPlanes; ++i) {
        code.IfBits(At(pool.clipPlanesOn), 1u << i, [&] {
            const Xmm distance = Xmm::X5, product = Xmm::X4;
            code.Movaps(distance, At(pool.clipPlanes[i][0]));
            code.Mulps(distance, At(pool.eye[0]));
            for (int j = 1; j < 4; ++j) {
                code.Movaps(product, At(pool.clipPlanes[i][j]));
                code.Mulps(product, At(pool.eye[j]));
                code.Addps(distance, product);
            }
            code.Cmpps(Comparison::Less, distance, At(Zero));
            EmitAddOutcode(code, pool, distance, At(bits[i]));
        });
    }
}

// Of the view volume. A NaN is beyond every upper side, and so is infinity.
static void EmitFrustumOutcodes(Assembler& code, TnlConstantPool& pool) {
    static constexpr Lanes bits[3][2] = {{SplatBits(0x10000), SplatBits(0x20000)},
                                         {SplatBits(0x40000), SplatBits(0x80000)},
                                         {SplatBits(0x100000), SplatBits(0x200000)}};
    const Xmm minusW = Xmm::X0, outside = Xmm::X1;
    code.Movaps(minusW, Reach);
    code.Xorps(minusW, At(SignBit));
    for (int axis = 0; axis < 3; ++axis) {
        code.Movaps(outside, Clip[axis]);
        code.Cmpps(Comparison::Less, outside, minusW);
        EmitAddOutcode(code, pool, outside, At(bits[axis][0]));
        code.Movaps(outside, Clip[axis]);
        code.Cmpps(Comparison::NotLessEqual, outside, Reach);
        EmitAddOutcode(code, pool, outside, At(bits[axis][1]));
    }
}

// A bit in Eax for each vertex that may be beyond a side of the view volume.
static void EmitFindOutside(Assembler& code) {
    const Xmm outside = Xmm::X0, beyond = Xmm::X1;
    code.Movaps(Reach, At(Most));
    code.Minps(Reach, Clip[3]);
    for (int axis = 0; axis < 3; ++axis) {
        const Xmm result = axis == 0 ? outside : beyond;
        code.Movaps(result, Clip[axis]);
        code.Andps(result, At(Magnitude));
        code.Cmpps(Comparison::NotLessEqual, result, Reach);
        if (axis > 0) {
            code.Orps(outside, beyond);
        }
    }
    code.Movmskps(Gpr::Eax, outside);
}

static void EmitOutcodes(Assembler& code, TnlConstantPool& pool) {
    EmitFindOutside(code);
    code.Or(Gpr::Eax, At(pool.clipPlanesOn));
    code.SkipIf(Condition::Zero, [&] {
        EmitFrustumOutcodes(code, pool);
        code.Mov(Gpr::Ecx, At(pool.allOutcodes));
        for (int lane = 0; lane < 4; ++lane) {
            code.Mov(Gpr::Eax, At(pool.outcodes.v[lane]));
            code.Or(FieldOf(lane, &Vertex::flags), Gpr::Eax);
            code.Or(Gpr::Ecx, At(pool.outcodes.v[lane]));
        }
        code.Mov(At(pool.allOutcodes), Gpr::Ecx);
        code.Movaps(Xmm::X0, At(Zero));
        code.Movaps(At(pool.outcodes), Xmm::X0);
    });
    for (int lane = 0; lane < 4; ++lane) {
        code.Or(FieldOf(lane, &Vertex::flags), VertexProjected);
    }
}

// ---- Window --------------------------------------------------------------------------------------------------------

void EmitPositions(Assembler& code, TnlConstantPool& pool) {
    EmitLoadVectors(code, &Vertex::object);
    code.IfBits(At(pool.clipPlanesOn), ~0u, [&] { EmitPlaneOutcodes(code, pool); });
    for (int row = 0; row < 3; ++row) {
        EmitRow<4>(code, Clip[row], Xmm::X4, At(pool.combined[row]));
    }
    EmitLastRow(code, pool.combined[3]);
    EmitOutcodes(code, pool);

    const Xmm inverse = Xmm::X4, defined = Xmm::X0;
    code.Movaps(inverse, At(One));
    code.Divps(inverse, Clip[3]);
    code.Movaps(defined, At(Least));
    code.Cmpps(Comparison::LessEqual, defined, Clip[3]);
    code.Andps(inverse, defined);
    for (int axis = 0; axis < 3; ++axis) {
        const Xmm window = Xmm(axis);
        code.Movaps(window, Clip[axis]);
        code.Mulps(window, inverse);
        code.Mulps(window, At(pool.windowScale[axis]));
        code.Addps(window, At(pool.windowCenter[axis]));
    }
    code.Movaps(At(pool.kept[0]), Xmm::X2);
    code.Movaps(At(pool.kept[1]), inverse);
    EmitStoreVectors(code, Clip, Xmm::X2, inverse, &Vertex::clip);
    code.Movaps(Xmm::X2, At(pool.kept[0]));
    code.Movaps(Xmm::X3, At(pool.kept[1]));
    EmitStoreVectors(code, &Vertex::window);
}
