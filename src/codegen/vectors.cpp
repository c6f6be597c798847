// Normals, and what else is done to vectors of four vertices at once.
#include "codegen/blocks.h"

void EmitDot3(Assembler& code, Xmm sum, const Mem& a, const Mem& b) {
    for (uint32_t i = 0; i < 3; ++i) {
        const Xmm product = i == 0 ? sum : Xmm::X0;
        code.Movaps(product, a + i * sizeof(Lanes));
        code.Mulps(product, b + i * sizeof(Lanes));
        if (i > 0) {
            code.Addps(sum, product);
        }
    }
}

void EmitLastRow(Assembler& code, const Lanes (&row)[4]) {
    for (int i = 0; i < 4; ++i) {
        code.Mulps(Xmm(i), At(row[i]));
    }
    code.Addps(Xmm::X0, Xmm::X1);
    code.Addps(Xmm::X0, Xmm::X2);
    code.Addps(Xmm::X3, Xmm::X0);
}

void EmitNormalize(Assembler& code) {
    static constexpr Lanes zero = Splat(0), one = Splat(1);
    for (Xmm component : Vector) {
        const Xmm square = component == Vector[0] ? Xmm::X0 : Xmm::X1;
        code.Movaps(square, component);
        code.Mulps(square, component);
        if (square == Xmm::X1) {
            code.Addps(Xmm::X0, square);
        }
    }
    code.Sqrtps(Xmm::X0, Xmm::X0);
    code.Movaps(Xmm::X1, At(one));
    code.Divps(Xmm::X1, Xmm::X0);
    code.Movaps(Xmm::X2, At(zero));
    code.Cmpps(Comparison::Less, Xmm::X2, Xmm::X0);
    code.Andps(Xmm::X1, Xmm::X2);
    for (Xmm component : Vector) {
        code.Mulps(component, Xmm::X1);
    }
}

void EmitLoadVector(Assembler& code, const Mem& from) {
    for (uint32_t i = 0; i < 3; ++i) {
        code.Movaps(Vector[i], from + i * sizeof(Lanes));
    }
}
void EmitStoreVector(Assembler& code, const Mem& to) {
    for (uint32_t i = 0; i < 3; ++i) {
        code.Movaps(to + i * sizeof(Lanes), Vector[i]);
    }
}

void EmitNormals(Assembler& code, TnlConstantPool& pool) {
    code.IfBits(At(pool.needs), VertexEyeNormal, [&] {
        EmitLoadVectors(code, &Vertex::normal);
        for (int row = 0; row < 3; ++row) {
            EmitRow<3>(code, Vector[row], Xmm::X3, At(pool.normalMatrix[row]));
        }
        code.IfBits(At(pool.normalizeOn), 1, [&] { EmitNormalize(code); });
        EmitStoreVector(code, At(pool.normal));
        for (int i = 0; i < 3; ++i) {
            code.Movaps(Xmm(i), Vector[i]);
        }
        EmitStoreVectors(code, &Vertex::normal);
    });
}
