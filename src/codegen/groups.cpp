// Takes the vertices of a run in groups of four.
#include "codegen/blocks.h"

void EmitTranspose(Assembler& code, const Xmm (&rows)[4], Xmm other, Xmm last) {
    const auto [a, b, c, d] = rows;
    // `other` and `last` save what unpacking overwrites. Movhlps keeps the upper half of its
    // target, so c, holding c1 d1 there, becomes a1 b1 c1 d1.
    code.Movaps(other, a);
    code.Unpcklps(a, b);
    code.Unpckhps(other, b);
    code.Movaps(last, c);
    code.Unpcklps(c, d);
    code.Unpckhps(last, d);
    code.Movaps(b, a);
    code.Movlhps(a, c);
    code.Movhlps(c, b);
    code.Movaps(d, other);
    code.Movlhps(d, last);
    code.Movhlps(last, other);
}

void EmitEntry(Assembler& code, TnlConstantPool& pool) {
    // The calling convention wants these registers back unchanged; EmitNextGroup pops them in
    // reverse order.
    for (Gpr reg : Records) {
        code.Push(reg);
    }
    code.Mov(Records[0], At(pool.first));
}

// The last group repeats its last vertex in the places that are left.
void EmitGroupSetup(Assembler& code, TnlConstantPool& pool) {
    code.Mov(Gpr::Eax, At(pool.left));
    // With 2 vertices left, lane 1 gets the second, and lanes 2 and 3 fall back on it.
    for (int lane = 1; lane < 4; ++lane) {
        code.Lea(Records[lane], {Records[lane - 1], sizeof(Vertex), false});
        code.Cmp(Gpr::Eax, uint32_t(lane + 1));
        code.Cmov(Condition::Less, Records[lane], Records[lane - 1]);
    }
}

void EmitNextGroup(Assembler& code, TnlConstantPool& pool, Label* loop) {
    code.Lea(Records[0], {Records[3], sizeof(Vertex), false});
    // The test comes after the body, so a run needs at least one vertex. From 6 left it goes on
    // with 2, then ends at -2.
    code.Sub(At(pool.left), 4);
    code.Jcc(Condition::Greater, loop);
    for (int lane = 3; lane >= 0; --lane) {
        code.Pop(Records[lane]);
    }
    code.Ret();
}

void EmitMarkFinished(Assembler& code, TnlConstantPool& pool) {
    code.Mov(Gpr::Eax, At(pool.needs));
    for (int lane = 0; lane < 4; ++lane) {
        code.Or(FieldOf(lane, &Vertex::flags), Gpr::Eax);
    }
}
