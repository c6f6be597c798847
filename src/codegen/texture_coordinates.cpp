// Generates and transforms the texture coordinates of four vertices at once.
#include "codegen/blocks.h"

static constexpr Lanes Zero = Splat(0), Half = Splat(0.5f), One = Splat(1), Two = Splat(2);

// The way from the eye, thrown back by the surface, and where a sphere map shows what lies there.
static void EmitReflection(Assembler& code, TnlConstantPool& pool) {
    EmitLoadVector(code, At(pool.eye));
    EmitNormalize(code);
    EmitStoreVector(code, At(pool.reflection));
    const Xmm twice = Xmm::X1;
    EmitDot3(code, twice, At(pool.normal), At(pool.reflection));
    code.Mulps(twice, At(Two));
    for (int i = 0; i < 3; ++i) {
        code.Movaps(Xmm::X0, At(pool.normal[i]));
        code.Mulps(Xmm::X0, twice);
        code.Subps(Vector[i], Xmm::X0);
    }
    EmitStoreVector(code, At(pool.reflection));
    // The map shows, seen from the front, the normals that throw the way to the viewer there.
    code.Addps(Vector[2], At(One));
    EmitNormalize(code);
    for (int i = 0; i < 2; ++i) {
        code.Mulps(Vector[i], At(Half));
        code.Addps(Vector[i], At(Half));
        code.Movaps(At(pool.sphere[i]), Vector[i]);
    }
}

// The coordinates lie in X0 to X3.
static void EmitGenerate(Assembler& code, const TnlCoordinate& coordinate, Xmm to) {
    const auto source = [](uint32_t i) { return Mem{Gpr::Eax, i * uint32_t(sizeof(Lanes)), true}; };
    code.Mov(Gpr::Eax, At(coordinate.source));
    code.Test(Gpr::Eax, ~0u);
    code.SkipIf(Condition::Zero, [&] {
        code.Movaps(to, source(0));
        code.IfBits(At(coordinate.planeOn), 1, [&] {
            code.Mulps(to, At(coordinate.plane[0]));
            for (uint32_t i = 1; i < 4; ++i) {
                code.Movaps(Xmm::X4, source(i));
                code.Mulps(Xmm::X4, At(coordinate.plane[i]));
                code.Addps(to, Xmm::X4);
            }
        });
    });
}

static void EmitTransform(Assembler& code, const Lanes (&matrix)[4][4]) {
    for (int row = 0; row < 3; ++row) {
        EmitRow<4>(code, Vector[row], Xmm::X4, At(matrix[row]));
    }
    EmitLastRow(code, matrix[3]);
    for (int i = 0; i < 3; ++i) {
        code.Movaps(Xmm(i), Vector[i]);
    }
}

void EmitTexCoords(Assembler& code, TnlConstantPool& pool) {
    code.IfBits(At(pool.needs), VertexTexCoords, [&] {
        code.IfBits(At(pool.objectOn), 1, [&] {
            EmitLoadVectors(code, &Vertex::object);
            for (int i = 0; i < 4; ++i) {
                code.Movaps(At(pool.object[i]), Xmm(i));
            }
        });
        code.IfBits(At(pool.reflectionOn), 1, [&] { EmitReflection(code, pool); });
        for (uint32_t i = 0; i < MaxTextureUnits; ++i) {
            const TnlTextureUnit& unit = pool.units[i];
            const uint32_t place = i * sizeof(Vertex::texCoord[0]);
            code.IfBits(At(unit.workOn), 1, [&] {
                EmitLoadVectors(code, &Vertex::texCoord, place);
                for (int c = 0; c < 4; ++c) {
                    EmitGenerate(code, unit.coordinates[c], Xmm(c));
                }
                code.IfBits(At(unit.matrixOn), 1, [&] { EmitTransform(code, unit.matrix); });
                EmitStoreVectors(code, &Vertex::texCoord, place);
            });
        }
    });
}
