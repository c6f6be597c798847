// Fog factors of four vertices at once.
#include "codegen/blocks.h"

// X0 = a number of each record. Uses X1 to X3.
template <class T> static void EmitGather(Assembler& code, T Vertex::*field, uint32_t bytes = 0) {
    for (int lane = 0; lane < 4; ++lane) {
        code.Movd(Xmm(lane), FieldOf(lane, field) + bytes);
    }
    // From a, b, c and d in the lowest lanes, the unpacking makes pairs a b and c d, and the move
    // joins them to a b c d.
    code.Unpcklps(Xmm::X0, Xmm::X1);
    code.Unpcklps(Xmm::X2, Xmm::X3);
    code.Movlhps(Xmm::X0, Xmm::X2);
}

// X0 = how far away the vertices are.
static void EmitDistance(Assembler& code, TnlConstantPool& pool) {
    static constexpr Lanes magnitude = SplatBits(0x7FFFFFFF);
    code.IfBits(At(pool.fogCoordOn), 1, [&] { EmitGather(code, &Vertex::fogCoord); });
    code.IfNoBits(At(pool.fogCoordOn), 1, [&] {
        // Divides by the object's w, which equals that of the eye position when the modelview
        // matrix has no perspective. This has to come before EmitLighting, which replaces pool.eye
        // by divided values.
        EmitGather(code, &Vertex::object, 3 * sizeof(float));
        code.Movaps(Xmm::X1, At(pool.eye[2]));
        code.Divps(Xmm::X1, Xmm::X0);
        code.Movaps(Xmm::X0, Xmm::X1);
    });
    code.Andps(Xmm::X0, At(magnitude));
}

void EmitFog(Assembler& code, TnlConstantPool& pool) {
    static constexpr Lanes zero = Splat(0), one = Splat(1), minusLog2E = Splat(-1.442695f);
    code.IfBits(At(pool.needs), VertexFog, [&] {
        EmitDistance(code, pool);
        code.IfBits(At(pool.fogLinearOn), 1, [&] {
            // With an end of 100 and a scale of 0.01, a distance of 25 gives 0.75.
            code.Movaps(Xmm::X1, At(pool.fogEnd));
            code.Subps(Xmm::X1, Xmm::X0);
            code.Mulps(Xmm::X1, At(pool.fogScale));
            code.Movaps(Xmm::X0, Xmm::X1);
        });
        code.IfNoBits(At(pool.fogLinearOn), 1, [&] {
            code.Mulps(Xmm::X0, At(pool.fogDensity));
            code.IfBits(At(pool.fogSquaredOn), 1, [&] { code.Mulps(Xmm::X0, Xmm::X0); });
            // e^-x is 2^(-x * log2 e). With density 0.5 and distance 2 the product is 1, squared
            // or not, and the factor about 0.37.
            code.Mulps(Xmm::X0, At(minusLog2E));
            EmitExp2(code);
        });
        // Minps gives its second operand for a NaN, so that one ends as 1.
        code.Minps(Xmm::X0, At(one));
        code.Maxps(Xmm::X0, At(zero));
        for (int lane = 0; lane < 4; ++lane) {
            code.Movd(FieldOf(lane, &Vertex::fog), Xmm::X0);
            // Brings the next vertex's factor into the lowest lane, the one Movd stores.
            code.Shufps(Xmm::X0, Xmm::X0, 1, 2, 3, 0);
        }
    });
}
