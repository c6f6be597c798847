// Each encoding against its known bytes.
#include "codegen/assembler.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using enum Xmm;
using enum Gpr;

// A space follows each byte, the last one too, which is why the expected strings end in one.
std::string Hex(const std::vector<uint8_t>& bytes) {
    std::string text;
    for (uint8_t byte : bytes) {
        // Room for two digits, the space and the terminating zero.
        char digits[4];
        snprintf(digits, sizeof digits, "%02X ", byte);
        text += digits;
    }
    return text;
}

// The last member says whether the address is aligned to 16 bytes. Esp as a base stands for no
// register at all: the bytes below hold just the 32-bit address, 70 56 34 12. Offsets are written
// in full, so 0x10 becomes 10 00 00 00.
constexpr Mem Address = {Esp, 0x12345670, true}, Behind = {Esi, 0x10, true}, Unaligned = {Ebp, 0x28, false};

// The lambdas capture nothing and so convert to a plain function pointer. In the test of mistakes
// the text describes the case instead of giving bytes.
struct Row {
    const char* bytes;
    void (*write)(Assembler&);
};
// The operands are different registers so that a swap shows. For X1, X2 the last byte CA is 11 001
// 010 in binary: two registers, target 1, source 2. The other way round it would be D1.
const Row Rows[] = {
    {"0F 28 CA ", [](Assembler& code) { code.Movaps(X1, X2); }},
    {"0F 28 0D 70 56 34 12 ", [](Assembler& code) { code.Movaps(X1, Address); }},
    {"0F 28 BE 10 00 00 00 ", [](Assembler& code) { code.Movaps(X7, Behind); }},
    {"0F 29 1D 70 56 34 12 ", [](Assembler& code) { code.Movaps(Address, X3); }},
    {"0F 10 85 28 00 00 00 ", [](Assembler& code) { code.Movups(X0, Unaligned); }},
    {"0F 11 AD 28 00 00 00 ", [](Assembler& code) { code.Movups(Unaligned, X5); }},
    {"66 0F 6E 8D 28 00 00 00 ", [](Assembler& code) { code.Movd(X1, Unaligned); }},
    {"66 0F 7E 8D 28 00 00 00 ", [](Assembler& code) { code.Movd(Unaligned, X1); }},
    {"0F 50 C7 ", [](Assembler& code) { code.Movmskps(Eax, X7); }},
    {"0F 14 CA ", [](Assembler& code) { code.Unpcklps(X1, X2); }},
    {"0F 15 CA ", [](Assembler& code) { code.Unpckhps(X1, X2); }},
    {"0F 16 CA ", [](Assembler& code) { code.Movlhps(X1, X2); }},
    {"0F 12 CA ", [](Assembler& code) { code.Movhlps(X1, X2); }},
    {"0F C6 CA E4 ", [](Assembler& code) { code.Shufps(X1, X2, 0, 1, 2, 3); }},
    {"0F 58 CA ", [](Assembler& code) { code.Addps(X1, X2); }},
    {"0F 58 0D 70 56 34 12 ", [](Assembler& code) { code.Addps(X1, Address); }},
    {"0F 5C CA ", [](Assembler& code) { code.Subps(X1, X2); }},
    {"0F 59 CA ", [](Assembler& code) { code.Mulps(X1, X2); }},
    {"0F 5E CA ", [](Assembler& code) { code.Divps(X1, X2); }},
    {"0F 51 CA ", [](Assembler& code) { code.Sqrtps(X1, X2); }},
    {"0F 5D CA ", [](Assembler& code) { code.Minps(X1, X2); }},
    {"0F 5F CA ", [](Assembler& code) { code.Maxps(X1, X2); }},
    {"0F 54 CA ", [](Assembler& code) { code.Andps(X1, X2); }},
    {"0F 56 CA ", [](Assembler& code) { code.Orps(X1, X2); }},
    {"0F 57 CA ", [](Assembler& code) { code.Xorps(X1, X2); }},
    {"0F C2 CA 00 ", [](Assembler& code) { code.Cmpps(Comparison::Equal, X1, X2); }},
    {"0F C2 CA 01 ", [](Assembler& code) { code.Cmpps(Comparison::Less, X1, X2); }},
    {"0F C2 CA 02 ", [](Assembler& code) { code.Cmpps(Comparison::LessEqual, X1, X2); }},
    {"0F C2 CA 04 ", [](Assembler& code) { code.Cmpps(Comparison::NotEqual, X1, X2); }},
    {"0F C2 CA 05 ", [](Assembler& code) { code.Cmpps(Comparison::NotLess, X1, X2); }},
    {"0F C2 CA 06 ", [](Assembler& code) { code.Cmpps(Comparison::NotLessEqual, X1, X2); }},
    {"66 0F 5B CA ", [](Assembler& code) { code.Cvtps2dq(X1, X2); }},
    {"0F 5B CA ", [](Assembler& code) { code.Cvtdq2ps(X1, X2); }},
    {"66 0F FE CA ", [](Assembler& code) { code.Paddd(X1, X2); }},
    {"66 0F FA CA ", [](Assembler& code) { code.Psubd(X1, X2); }},
    {"66 0F 72 F1 17 ", [](Assembler& code) { code.Pslld(X1, 23); }},
    {"66 0F 72 D1 17 ", [](Assembler& code) { code.Psrld(X1, 23); }},
    {"8B 0D 70 56 34 12 ", [](Assembler& code) { code.Mov(Ecx, Address); }},
    {"89 0D 70 56 34 12 ", [](Assembler& code) { code.Mov(Address, Ecx); }},
    {"C7 C1 07 00 00 00 ", [](Assembler& code) { code.Mov(Ecx, 7); }},
    {"8D 8E 10 00 00 00 ", [](Assembler& code) { code.Lea(Ecx, Behind); }},
    {"81 C1 07 00 00 00 ", [](Assembler& code) { code.Add(Ecx, 7); }},
    {"81 E9 07 00 00 00 ", [](Assembler& code) { code.Sub(Ecx, 7); }},
    {"81 2D 70 56 34 12 07 00 00 00 ", [](Assembler& code) { code.Sub(Address, 7); }},
    {"0B 0D 70 56 34 12 ", [](Assembler& code) { code.Or(Ecx, Address); }},
    {"09 0D 70 56 34 12 ", [](Assembler& code) { code.Or(Address, Ecx); }},
    {"81 0D 70 56 34 12 07 00 00 00 ", [](Assembler& code) { code.Or(Address, 7); }},
    {"81 F9 07 00 00 00 ", [](Assembler& code) { code.Cmp(Ecx, 7); }},
    {"F7 C1 07 00 00 00 ", [](Assembler& code) { code.Test(Ecx, 7); }},
    {"F7 05 70 56 34 12 07 00 00 00 ", [](Assembler& code) { code.Test(Address, 7); }},
    {"0F 4C CB ", [](Assembler& code) { code.Cmov(Condition::Less, Ecx, Ebx); }},
    {"55 5D C3 ",
     [](Assembler& code) {
         code.Push(Ebp);
         code.Pop(Ebp);
         code.Ret();
     }},
    {"E9 06 00 00 00 0F 84 00 00 00 00 0F 8F EF FF FF FF ",
     [](Assembler& code) {
         // Distances count from the end of the jump. The first jump ends at 5 and its target lies
         // at 11, which gives 6; the second ends at 11 itself and gives 0. The last ends at 17 and
         // goes back to 0, so it holds -17, or EF FF FF FF.
         Label start, end;
         code.Bind(&start);
         code.Jmp(&end);
         code.Jcc(Condition::Zero, &end);
         // Both jumps before this were written without knowing their target, so their distances
         // can be filled in only now.
         code.Bind(&end);
         code.Jcc(Condition::Greater, &start);
     }},
};

TEST(Assembler, WritesEachInstruction) {
    for (const Row& row : Rows) {
        std::vector<uint8_t> bytes(64);
        Assembler code(bytes.data(), uint32_t(bytes.size()));
        row.write(code);
        // Finish gives the length of the code, and the rest of the 64 bytes is cut off. If it
        // answered 0, the text would be empty and match no row.
        bytes.resize(code.Finish());
        EXPECT_EQ(Hex(bytes), row.bytes);
    }
}

TEST(Assembler, AnswersNoCodeAfterAMistake) {
    const Row mistakes[] = {
        {"a label that nobody binds",
         [](Assembler& code) {
             // The jump is written, but its distance stays unknown to the end, so the code can't
             // be used.
             Label end;
             code.Jmp(&end);
         }},
        {"an address that isn't aligned", [](Assembler& code) { code.Addps(X0, Unaligned); }},
        {"more than there is room for",
         [](Assembler& code) {
             // The jump takes 5 bytes and the returns 60, which is one more than the 64 allowed.
             // The label is bound after the room has run out, so that call too has to cope with
             // the overflow.
             Label end;
             code.Jmp(&end);
             for (int i = 0; i < 60; ++i) {
                 code.Ret();
             }
             code.Bind(&end);
         }},
    };
    for (const Row& row : mistakes) {
        // The assembler is told of 64 bytes only. The one behind them is a guard: a 65th byte of
        // code, C3 in the last case, would overwrite its 0.
        uint8_t bytes[65] = {};
        Assembler code(bytes, 64);
        row.write(code);
        // Instructions written before the mistake don't count: the answer is 0, not a shorter
        // length.
        EXPECT_EQ(code.Finish(), 0u) << row.bytes;
        EXPECT_EQ(bytes[64], 0);
    }
}

}  // namespace
