// Each rewriting changes the record, has its bytes written, and decodes them, so that all fields of
// the result agree.
#include "vmcore/decoder/rewrite.h"

namespace {

constexpr int kRegisterSP = 4;
constexpr int kRegisterBP = 5;
constexpr uint8_t kHasSib = 4;        // ModRM.rm
constexpr uint8_t kNoIndex = 4;       // in a SIB byte
constexpr uint8_t kDisplacement = 5;  // ModRM.rm or the base of a SIB byte, with mod 0
constexpr uint32_t kPrefixes = kX86OperandPrefix | kX86Rep | kX86Repne | kX86Lock |
                               kX86Mandatory66 | kX86MandatoryF3 | kX86MandatoryF2;

std::optional<x86_Instr> Redecode(const x86_Instr& instr, x86_Mode mode) {
    x86_Instr result;
    if (x86_Decode(mode, instr.address, x86_Encode(instr), &result) != x86_Status::Ok) {
        return {};
    }
    return result;
}

bool HasMemory(const x86_Instr& instr) {
    return (instr.flags & kX86Addressing) && !instr.IsRegisterForm();
}

void SetFlag(x86_Instr* instr, uint32_t flag, bool value) {
    instr->flags = value ? instr->flags | flag : instr->flags & ~flag;
}

// A REX prefix has to be there if one of its bits is. A VEX prefix always holds them.
void AddRexIfNeeded(x86_Instr* instr) {
    if (!(instr->flags & kX86Vex) && (instr->flags & (kX86RexB | kX86RexX | kX86RexR | kX86RexW))) {
        instr->flags |= kX86Rex;
    }
}

}  // namespace

std::optional<x86_Instr> x86_WithMemOperand(const x86_Instr& instr,
                                            const x86_MemOperandParts& parts,
                                            int32_t displacement) {
    const bool is64 = instr.flags & kX86Code64;
    const int registers = is64 ? 16 : 8;
    if (!HasMemory(instr) || x86_AddressBytes(instr) == 2 || parts.index == kRegisterSP ||
        parts.base >= registers || parts.index >= registers) {
        return {};
    }
    x86_Instr result = instr;
    // The byte of an EVEX instruction's displacement counts operands.
    const bool fitsByte = displacement == int8_t(displacement) && !instr.IsEvex();
    int mod = 0;
    if (parts.base < 0) {
        result.displacementSize = 4;
    } else if (displacement == 0 && (parts.base & 7) != kRegisterBP) {
        result.displacementSize = 0;
    } else {
        result.displacementSize = fitsByte ? 1 : 4;
        mod = fitsByte ? 1 : 2;
    }
    result.displacement = displacement;
    const uint8_t base = parts.base < 0 ? kDisplacement : parts.base & 7;
    const bool hasSib = parts.index >= 0 || base == kRegisterSP || (parts.base < 0 && is64);
    result.modrm = mod << 6 | instr.Reg() << 3 | (hasSib ? kHasSib : base);
    SetFlag(&result, kX86HasSib, hasSib);
    if (hasSib) {
        result.sib = parts.index < 0 ? kNoIndex << 3 | base
                                     : parts.scaleShift << 6 | (parts.index & 7) << 3 | base;
    }
    SetFlag(&result, kX86RexB, parts.base >= 8);
    SetFlag(&result, kX86RexX, parts.index >= 8);
    AddRexIfNeeded(&result);
    return Redecode(result, x86_CodeSize(instr));
}

std::optional<x86_Instr> x86_WithDisplacement(const x86_Instr& instr, int32_t displacement) {
    if (!HasMemory(instr)) {
        return {};
    }
    if (x86_IsRipRelative(instr)) {
        x86_Instr result = instr;
        result.displacement = displacement;
        return result;
    }
    return x86_WithMemOperand(instr, x86_MemOperand(instr), displacement);
}

std::optional<x86_Instr> x86_WithRegRmSwapped(const x86_Instr& instr) {
    const bool isOneByte = instr.map == kX86MapOneByte || instr.map == kX86MapOneByte64;
    const uint8_t opcode = instr.opcode;
    const bool isArithmetic = opcode < 0x40 && (opcode & 7) < 4;
    const bool isMove = opcode >= 0x88 && opcode <= 0x8b;
    const bool isSymmetric = opcode >= 0x84 && opcode <= 0x87;  // TEST and XCHG
    if (!isOneByte || !instr.IsRegisterForm() || !(isArithmetic || isMove || isSymmetric)) {
        return {};
    }
    constexpr uint8_t kDirection = 2;
    x86_Instr result = instr;
    result.opcode ^= isSymmetric ? 0 : kDirection;
    result.modrm = 0xc0 | instr.Rm() << 3 | instr.Reg();
    SetFlag(&result, kX86RexB, instr.flags & kX86RexR);
    SetFlag(&result, kX86RexR, instr.flags & kX86RexB);
    return Redecode(result, x86_CodeSize(instr));
}

std::optional<x86_Instr> x86_MakeMove(const x86_Instr& instr, x86_MoveDirection direction, int reg,
                                      int bytes) {
    const x86_Mode mode = x86_CodeSize(instr);
    const bool isLoad = direction == x86_MoveDirection::Load;
    const bool isValidSize =
        bytes == 4 || (bytes == 8 && mode == x86_Mode::Code64) || (bytes == 2 && isLoad);
    if (!HasMemory(instr) || (instr.flags & kX86Vex) ||
        x86_GetRow(instr).Has(x86_OperandKind::VectorMemory) || !isValidSize || reg < 0 ||
        reg >= (mode == x86_Mode::Code64 ? 16 : 8)) {
        return {};
    }
    x86_Instr result = instr;
    result.flags &= ~kPrefixes;
    result.map = bytes == 2 ? kX86Map0F : kX86MapOneByte;
    result.opcode = bytes == 2 ? 0xb7 : isLoad ? 0x8b : 0x89;
    result.immediateSize = 0;
    result.modrm = (instr.modrm & 0xc7) | (reg & 7) << 3;
    SetFlag(&result, kX86OperandPrefix, mode == x86_Mode::Code16);
    SetFlag(&result, kX86RexR, reg >= 8);
    SetFlag(&result, kX86RexW, bytes == 8);
    AddRexIfNeeded(&result);
    return Redecode(result, mode);
}

std::optional<x86_Instr> x86_To64BitForm(const x86_Instr& instr) {
    if (x86_CodeSize(instr) != x86_Mode::Code32 || x86_AddressBytes(instr) == 2) {
        return {};
    }
    x86_Instr result = instr;
    if (instr.map == kX86MapOneByte) {
        if (instr.opcode == 0x82) {
            result.opcode = 0x80;
        } else if ((instr.opcode & 0xf0) == 0x40) {
            // INC and DEC of a register are REX prefixes there.
            const bool isDec = instr.opcode & 8;
            result.opcode = 0xff;
            result.modrm = 0xc0 | (isDec ? 1 << 3 : 0) | (instr.opcode & 7);
            result.flags |= kX86HasModrm;
        }
    }
    if (!HasMemory(instr)) {
        return Redecode(result, x86_Mode::Code64);
    }
    result.flags |= kX86AddressPrefix;
    // An address without registers would be relative to the instruction.
    if (instr.Mod() == 0 && instr.Rm() == kDisplacement) {
        result.modrm = (instr.modrm & 0xf8) | kHasSib;
        result.sib = kNoIndex << 3 | kDisplacement;
        result.flags |= kX86HasSib;
    }
    return Redecode(result, x86_Mode::Code64);
}
