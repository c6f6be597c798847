#include "codegen/assembler.h"

// ---- Bytes ---------------------------------------------------------------------------------------------------------

void Assembler::Byte(uint32_t value) {
    if (size < capacity) {
        code[size++] = uint8_t(value);
    } else {
        failed = true;
    }
}

void Assembler::Dword(uint32_t value) {
    for (int shift = 0; shift < 32; shift += 8) {
        Byte(value >> shift);
    }
}

// ---- Operands ------------------------------------------------------------------------------------------------------

void Assembler::Opcode(uint32_t opcode) {
    for (int shift = 16; shift >= 0; shift -= 8) {
        if (opcode >> shift) {
            Byte(opcode >> shift);
        }
    }
}

void Assembler::Encode(uint32_t opcode, int reg, int other) {
    Opcode(opcode);
    Byte(0xC0 | uint32_t(reg << 3 | other));
}

void Assembler::Encode(uint32_t opcode, int reg, const Mem& mem) {
    Opcode(opcode);
    const uint32_t base = mem.base == Gpr::Esp ? 0x05 : 0x80 | uint32_t(mem.base);
    Byte(base | uint32_t(reg << 3));
    Dword(mem.displacement);
}

void Assembler::Packed(uint32_t opcode, Xmm reg, const XmmOrMem& other) {
    if (other.isRegister) {
        return Encode(opcode, int(reg), int(other.reg));
    }
    failed |= !other.mem.aligned;
    Encode(opcode, int(reg), other.mem);
}

void Assembler::Shift(int kind, Xmm reg, int bits) {
    Encode(0x660F72, kind, int(reg));
    Byte(uint32_t(bits));
}

// ---- Jumps ---------------------------------------------------------------------------------------------------------

// Until the label is bound, the distance of each jump holds the place of the one before it.
void Assembler::Distance(Label* label) {
    if (label->bound) {
        return Dword(label->position - (size + 4));
    }
    openLabels += !label->position;
    const uint32_t former = label->position;
    label->position = size;
    Dword(former);
}

void Assembler::Bind(Label* label) {
    openLabels -= label->position != 0;
    for (uint32_t jump = failed ? 0 : label->position; jump;) {
        const auto former = Load<uint32_t>(code + jump);
        const uint32_t distance = size - (jump + 4);
        memcpy(code + jump, &distance, sizeof distance);
        jump = former;
    }
    label->bound = true;
    label->position = size;
}

void Assembler::Jmp(Label* label) {
    Byte(0xE9);
    Distance(label);
}

void Assembler::Jcc(Condition condition, Label* label) {
    Opcode(0x0F80 | uint32_t(condition));
    Distance(label);
}
