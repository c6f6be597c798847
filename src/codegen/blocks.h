// The parts of generated code. Each works on a group of four vertices, and has all registers but those of the records.
// What one part leaves for another lies in the pool.
#pragma once

#include "codegen/assembler.h"
#include "codegen/pool.h"

// ---- Records -------------------------------------------------------------------------------------------------------

// The registers that hold the addresses of a group's four records; blocks keep them. The last group of a run may repeat
// its last record, which is then read and written several times with the same values: a block reads a field of all four
// before it writes to any. Eax, Ecx and Edx are free.
constexpr Gpr Records[4] = {Gpr::Ebx, Gpr::Esi, Gpr::Edi, Gpr::Ebp};

template <class T> Mem FieldOf(int lane, T Vertex::*field) {
    static const Vertex vertex = {};
    const auto offset = reinterpret_cast<const char*>(&(vertex.*field)) - reinterpret_cast<const char*>(&vertex);
    return {Records[lane], uint32_t(offset), false};
}

// Leaves the columns in rows[0], rows[2], rows[3] and the second of the two other registers.
void EmitTranspose(Assembler& code, const Xmm (&rows)[4], Xmm other, Xmm last);

// Reads fields of four floats into X0 to X3, component by component; uses X4 and X5. `bytes` leads further into the
// record.
template <class T> void EmitLoadVectors(Assembler& code, T Vertex::*field, uint32_t bytes = 0) {
    constexpr Xmm rows[4] = {Xmm::X0, Xmm::X4, Xmm::X1, Xmm::X2};
    for (int lane = 0; lane < 4; ++lane) {
        code.Movups(rows[lane], FieldOf(lane, field) + bytes);
    }
    EmitTranspose(code, rows, Xmm::X5, Xmm::X3);
}
// The way back, from any four registers; uses them and two others.
template <class T> void EmitStoreVectors(Assembler& code, const Xmm (&components)[4], Xmm other, Xmm last,
                                         T Vertex::*field, uint32_t bytes = 0) {
    EmitTranspose(code, components, other, last);
    const Xmm columns[4] = {components[0], components[2], components[3], last};
    for (int lane = 0; lane < 4; ++lane) {
        code.Movups(FieldOf(lane, field) + bytes, columns[lane]);
    }
}
// From X0 to X3; uses X4 and X5 too.
template <class T> void EmitStoreVectors(Assembler& code, T Vertex::*field, uint32_t bytes = 0) {
    EmitStoreVectors(code, {Xmm::X0, Xmm::X1, Xmm::X2, Xmm::X3}, Xmm::X4, Xmm::X5, field, bytes);
}

// ---- Vectors -------------------------------------------------------------------------------------------------------

// The registers that a vector of three components is computed in.
constexpr Xmm Vector[3] = {Xmm::X5, Xmm::X6, Xmm::X7};

void EmitLoadVector(Assembler& code, const Mem& from);
void EmitStoreVector(Assembler& code, const Mem& to);
// Gives the vector the length 1, or 0 where it has none. Leaves its former length in X0; uses X1 and X2.
void EmitNormalize(Assembler& code);
// sum = a . b of vectors in memory; uses X0.
void EmitDot3(Assembler& code, Xmm sum, const Mem& a, const Mem& b);
// sum = a row of a matrix times the N numbers from X0 on; uses `product`.
template <int N> void EmitRow(Assembler& code, Xmm sum, Xmm product, const Mem& row) {
    code.Movaps(sum, row);
    code.Mulps(sum, Xmm::X0);
    for (int i = 1; i < N; ++i) {
        code.Movaps(product, row + uint32_t(i) * sizeof(Lanes));
        code.Mulps(product, Xmm(i));
        code.Addps(sum, product);
    }
}
// X3 = a row of a matrix times X0 to X3, which are used up.
void EmitLastRow(Assembler& code, const Lanes (&row)[4]);

// ---- Parts ---------------------------------------------------------------------------------------------------------

void EmitEntry(Assembler& code, TnlConstantPool& pool);
void EmitGroupSetup(Assembler& code, TnlConstantPool& pool);
void EmitNextGroup(Assembler& code, TnlConstantPool& pool, Label* loop);

// A whole procedure without arguments: runs the body for each group of pool.left vertices from pool.first.
template <class Body> void EmitForEachGroup(Assembler& code, TnlConstantPool& pool, Body body) {
    Label loop;
    EmitEntry(code, pool);
    code.Bind(&loop);
    EmitGroupSetup(code, pool);
    body();
    EmitNextGroup(code, pool, &loop);
}

// From object to window coordinates, and the sides of the clip planes that each vertex is beyond.
void EmitPositions(Assembler& code, TnlConstantPool& pool);

// The following compute what pool.needs names, and run in this order.

// With VertexEyePosition: pool.eye, and those of the records.
void EmitEyePositions(Assembler& code, TnlConstantPool& pool);
// With VertexEyeNormal: pool.normal, and those of the records.
void EmitNormals(Assembler& code, TnlConstantPool& pool);
// With VertexFog.
void EmitFog(Assembler& code, TnlConstantPool& pool);
// With VertexTexCoords.
void EmitTexCoords(Assembler& code, TnlConstantPool& pool);
// With VertexFrontColor and VertexBackColor: gives materials that follow the vertices' colours those of the group.
void EmitColorMaterial(Assembler& code, TnlConstantPool& pool);
// With VertexFrontColor and VertexBackColor.
void EmitLighting(Assembler& code, TnlConstantPool& pool);

// Notes in the records that they have what pool.needs names.
void EmitMarkFinished(Assembler& code, TnlConstantPool& pool);

// X0 = |X0| to the power of X1, which stays. Uses X2 to X4.
void EmitPow(Assembler& code);
// X0 = 2 to the power of X0, between 2^-126 and 2^127, or 0 below. Uses X2 and X3.
void EmitExp2(Assembler& code);
// X0 = the binary logarithm of |X0|, -126 at least. Uses X2 to X4.
void EmitLog2(Assembler& code);
