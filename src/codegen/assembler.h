// Writes machine code of the processor: what packed single precision needs, with operands that have types.
#pragma once

#include "context/basics.h"

enum class Xmm : uint8_t { X0, X1, X2, X3, X4, X5, X6, X7 };
enum class Gpr : uint8_t { Eax, Ecx, Edx, Ebx, Esp, Ebp, Esi, Edi };

// A place in memory: an object of the driver, by its address; or bytes behind a register.
struct Mem {
    Gpr base;  // Esp: none
    uint32_t displacement;
    bool aligned;  // to 16 bytes, for as long as a register adds a multiple of that

    constexpr Mem operator+(uint32_t bytes) const { return {base, displacement + bytes, aligned && bytes % 16 == 0}; }
};
// The object has to stay where it is for as long as the code.
template <class T> Mem At(const T& object) {
    const auto address = uint32_t(reinterpret_cast<uintptr_t>(&object));
    return {Gpr::Esp, address, address % 16 == 0};
}
// The object so many bytes further in its array.
template <class T> Mem At(const T& object, Gpr offset) {
    const Mem first = At(object);
    return {offset, first.displacement, first.aligned};
}

// Of packed arithmetic; memory has to be aligned.
struct XmmOrMem {
    constexpr XmmOrMem(Xmm reg) : isRegister(true), reg(reg), mem() {}
    constexpr XmmOrMem(const Mem& mem) : isRegister(false), reg(), mem(mem) {}
    bool isRegister;
    Xmm reg;
    Mem mem;
};

// A place in the code. Jumps may come before it is bound.
class Label {
    friend class Assembler;
    uint32_t position = 0;  // bound: of the code here; else the newest jump to here, which names the one before it
    bool bound = false;
};

enum class Comparison : uint8_t { Equal, Less, LessEqual, Unordered, NotEqual, NotLess, NotLessEqual, Ordered };
enum class Condition : uint8_t { Zero = 4, NotZero = 5, Less = 12, GreaterEqual = 13, LessEqual = 14, Greater = 15 };

class Assembler {
public:
    Assembler(uint8_t* code, uint32_t capacity) : code(code), capacity(capacity) {}
    Assembler(const Assembler&) = delete;
    // The length of the code; 0 when it didn't fit, a label is missing or an operand wasn't aligned.
    uint32_t Finish() const { return failed || openLabels ? 0 : size; }

    // ---- Moves -----------------------------------------------------------------------------------------------------

    void Movaps(Xmm to, const XmmOrMem& from) { Packed(0x0F28, to, from); }
    void Movaps(const Mem& to, Xmm from) { Packed(0x0F29, from, to); }
    void Movups(Xmm to, const Mem& from) { Encode(0x0F10, int(to), from); }
    void Movups(const Mem& to, Xmm from) { Encode(0x0F11, int(from), to); }
    // The lowest lane; a load clears the others.
    void Movd(Xmm to, const Mem& from) { Encode(0x660F6E, int(to), from); }
    void Movd(const Mem& to, Xmm from) { Encode(0x660F7E, int(from), to); }
    // The sign of each lane, as a bit.
    void Movmskps(Gpr to, Xmm from) { Encode(0x0F50, int(to), int(from)); }

    // ---- Lanes -----------------------------------------------------------------------------------------------------

    void Unpcklps(Xmm to, const XmmOrMem& from) { Packed(0x0F14, to, from); }
    void Unpckhps(Xmm to, const XmmOrMem& from) { Packed(0x0F15, to, from); }
    void Movlhps(Xmm to, Xmm from) { Encode(0x0F16, int(to), int(from)); }
    void Movhlps(Xmm to, Xmm from) { Encode(0x0F12, int(to), int(from)); }
    // Lanes a and b of the first operand, then c and d of the second.
    void Shufps(Xmm to, const XmmOrMem& from, int a, int b, int c, int d) {
        Packed(0x0FC6, to, from);
        Byte(uint32_t(a | b << 2 | c << 4 | d << 6));
    }

    // ---- Arithmetic ------------------------------------------------------------------------------------------------

    void Addps(Xmm to, const XmmOrMem& from) { Packed(0x0F58, to, from); }
    void Subps(Xmm to, const XmmOrMem& from) { Packed(0x0F5C, to, from); }
    void Mulps(Xmm to, const XmmOrMem& from) { Packed(0x0F59, to, from); }
    void Divps(Xmm to, const XmmOrMem& from) { Packed(0x0F5E, to, from); }
    void Sqrtps(Xmm to, const XmmOrMem& from) { Packed(0x0F51, to, from); }
    // Where one of the two is NaN, the result is `from`.
    void Minps(Xmm to, const XmmOrMem& from) { Packed(0x0F5D, to, from); }
    void Maxps(Xmm to, const XmmOrMem& from) { Packed(0x0F5F, to, from); }

    void Andps(Xmm to, const XmmOrMem& from) { Packed(0x0F54, to, from); }
    void Orps(Xmm to, const XmmOrMem& from) { Packed(0x0F56, to, from); }
    void Xorps(Xmm to, const XmmOrMem& from) { Packed(0x0F57, to, from); }
    // All bits of the lanes where it is true.
    void Cmpps(Comparison comparison, Xmm to, const XmmOrMem& from) {
        Packed(0x0FC2, to, from);
        Byte(uint32_t(comparison));
    }

    // ---- Integers in lanes -----------------------------------------------------------------------------------------

    void Cvtps2dq(Xmm to, const XmmOrMem& from) { Packed(0x660F5B, to, from); }  // rounds
    void Cvtdq2ps(Xmm to, const XmmOrMem& from) { Packed(0x0F5B, to, from); }
    void Paddd(Xmm to, const XmmOrMem& from) { Packed(0x660FFE, to, from); }
    void Psubd(Xmm to, const XmmOrMem& from) { Packed(0x660FFA, to, from); }
    void Pslld(Xmm to, int bits) { Shift(6, to, bits); }
    void Psrld(Xmm to, int bits) { Shift(2, to, bits); }

    // ---- General registers -----------------------------------------------------------------------------------------

    void Mov(Gpr to, const Mem& from) { Encode(0x8B, int(to), from); }
    void Mov(const Mem& to, Gpr from) { Encode(0x89, int(from), to); }
    void Mov(Gpr to, uint32_t value) { Immediate(0xC7, 0, int(to), value); }
    void Lea(Gpr to, const Mem& from) { Encode(0x8D, int(to), from); }
    void Add(Gpr to, uint32_t value) { Immediate(0x81, 0, int(to), value); }
    void Or(Gpr to, const Mem& from) { Encode(0x0B, int(to), from); }
    void Or(const Mem& to, Gpr from) { Encode(0x09, int(from), to); }
    void Or(const Mem& to, uint32_t value) { Immediate(0x81, 1, to, value); }
    void Sub(Gpr to, uint32_t value) { Immediate(0x81, 5, int(to), value); }
    void Sub(const Mem& to, uint32_t value) { Immediate(0x81, 5, to, value); }
    void Cmp(Gpr first, uint32_t second) { Immediate(0x81, 7, int(first), second); }
    void Test(Gpr first, uint32_t mask) { Immediate(0xF7, 0, int(first), mask); }
    void Test(const Mem& first, uint32_t mask) { Immediate(0xF7, 0, first, mask); }
    void Cmov(Condition condition, Gpr to, Gpr from) { Encode(0x0F40 | uint32_t(condition), int(to), int(from)); }
    void Push(Gpr reg) { Byte(0x50 | uint32_t(reg)); }
    void Pop(Gpr reg) { Byte(0x58 | uint32_t(reg)); }
    void Ret() { Byte(0xC3); }

    // ---- Jumps -----------------------------------------------------------------------------------------------------

    void Bind(Label* label);
    void Jmp(Label* label);
    void Jcc(Condition condition, Label* label);

    // What the body writes runs when the word has some bit of the mask.
    template <class Body> void IfBits(const Mem& word, uint32_t mask, Body body) {
        Test(word, mask);
        SkipIf(Condition::Zero, body);
    }
    template <class Body> void IfNoBits(const Mem& word, uint32_t mask, Body body) {
        Test(word, mask);
        SkipIf(Condition::NotZero, body);
    }
    template <class Body> void SkipIf(Condition condition, Body body) {
        Label end;
        Jcc(condition, &end);
        body();
        Bind(&end);
    }

private:
    void Byte(uint32_t value);
    void Dword(uint32_t value);
    // An instruction with a register and a second one, or a place in memory. The opcode's highest byte comes first.
    void Opcode(uint32_t opcode);
    void Encode(uint32_t opcode, int reg, int other);
    void Encode(uint32_t opcode, int reg, const Mem& mem);
    void Packed(uint32_t opcode, Xmm reg, const XmmOrMem& other);
    void Shift(int kind, Xmm reg, int bits);
    template <class Operand> void Immediate(uint32_t opcode, int kind, const Operand& operand, uint32_t value) {
        Encode(opcode, kind, operand);
        Dword(value);
    }
    void Distance(Label* label);

    uint8_t* code;
    uint32_t capacity, size = 0;
    int openLabels = 0;  // named by jumps, not bound yet
    bool failed = false;
};
