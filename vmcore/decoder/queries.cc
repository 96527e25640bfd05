#include "vmcore/decoder/queries.h"

#include <algorithm>
#include <bit>

namespace {

using Kind = x86_OperandKind;
using Size = x86_OperandSize;

constexpr int kSegmentSS = 2;
constexpr int kSegmentDS = 3;
constexpr uint32_t kRegisterAX = 0;
constexpr uint32_t kRegisterCX = 1;
constexpr uint32_t kRegisterDX = 2;
constexpr uint32_t kRegisterBX = 3;
constexpr uint32_t kRegisterSI = 6;
constexpr uint32_t kRegisterDI = 7;
constexpr int kGroup3IMUL = 5;  // ModRM.reg of IMUL behind F6 and F7
constexpr int kRegisterSP = 4;
constexpr int kRegisterBP = 5;

bool Is64(const x86_Instr& instr) { return instr.flags & kX86Code64; }

void AppendNumber(std::vector<uint8_t>* bytes, uint64_t value, size_t size) {
    for (size_t i = 0; i < size; i++) {
        bytes->push_back(value >> 8 * i);
    }
}

void AppendLegacyPrefixes(std::vector<uint8_t>* bytes, uint32_t flags) {
    constexpr uint8_t kSegments[] = {0x26, 0x2e, 0x36, 0x3e, 0x64, 0x65};
    constexpr struct {
        uint32_t flag;
        uint8_t byte;
    } kPrefixes[] = {{kX86Rep, 0xf3},         {kX86Repne, 0xf2},       {kX86Lock, 0xf0},
                     {kX86Mandatory66, 0x66}, {kX86MandatoryF3, 0xf3}, {kX86MandatoryF2, 0xf2}};
    if (flags & kX86AddressPrefix) {
        bytes->push_back(0x67);
    }
    if (flags & kX86OperandPrefix) {
        bytes->push_back(0x66);
    }
    if (const uint32_t segment = (flags & kX86SegmentMask) >> kX86SegmentShift; segment != 0) {
        bytes->push_back(kSegments[segment - 1]);
    }
    for (const auto& prefix : kPrefixes) {
        if (flags & prefix.flag) {
            bytes->push_back(prefix.byte);
        }
    }
}

void AppendVex(std::vector<uint8_t>* bytes, const x86_Instr& instr) {
    const uint32_t flags = instr.flags;
    const uint8_t w = flags & (kX86RexW | kX86WConsumed) ? 0x80 : 0;
    const uint8_t registers = (flags & kX86RexR ? 0 : 0x80) | (flags & kX86RexX ? 0 : 0x40) |
                              (flags & kX86RexB ? 0 : 0x20);
    const uint8_t second = (~instr.vvvv & 0xf) << 3 | instr.column;
    if (instr.IsEvex()) {
        const uint8_t map = instr.map - kX86MapEvex0F + 1;
        const uint8_t third = instr.zeroing << 7 | instr.vectorLength << 5 | instr.broadcast << 4 |
                              (instr.vvvv & 0x10 ? 0 : 8) | instr.opmask;
        bytes->insert(bytes->end(),
                      {0x62, uint8_t(registers | (flags & kX86EvexR ? 0 : 0x10) | map),
                       uint8_t(w | second | 4), third});
        return;
    }
    const uint8_t last = second | instr.vectorLength << 2;
    if (instr.map == kX86MapVex0F && w == 0 && (registers & 0x60) == 0x60) {
        bytes->insert(bytes->end(), {0xc5, uint8_t((registers & 0x80) | last)});
        return;
    }
    const bool isXop = instr.map >= kX86MapXop8;
    const uint8_t map = isXop ? instr.map - kX86MapXop8 + 8 : instr.map;
    bytes->insert(bytes->end(),
                  {uint8_t(isXop ? 0x8f : 0xc4), uint8_t(registers | map), uint8_t(w | last)});
}

}  // namespace

const x86_OpcodeRow& x86_GetRow(const x86_Instr& instr) {
    return x86_GetOpcodeTable().rows[instr.entry];
}

std::string_view x86_OpcodeName(const x86_Instr& instr) {
    return x86_GetOpcodeTable().names[instr.opcodeId];
}

x86_Mode x86_CodeSize(const x86_Instr& instr) {
    if (Is64(instr)) {
        return x86_Mode::Code64;
    }
    const bool isPrefixed = instr.flags & kX86AddressPrefix;
    const bool is32 = instr.flags & kX86Address32;
    return is32 != isPrefixed ? x86_Mode::Code32 : x86_Mode::Code16;
}

int x86_AddressBytes(const x86_Instr& instr) {
    return instr.flags & kX86Address32 ? 4 : Is64(instr) ? 8 : 2;
}

int x86_VectorLength(const x86_Instr& instr) {
    if (instr.IsEvex() && instr.broadcast && instr.IsRegisterForm()) {
        return 64;
    }
    return 16 << instr.vectorLength;
}

int x86_SizeBytes(const x86_Instr& instr, x86_OperandSize size) {
    const bool w = instr.flags & kX86RexW;
    const int operand = w ? 8 : instr.flags & kX86Operand32 ? 4 : 2;
    const int vector = x86_VectorLength(instr);
    switch (size) {
        case Size::None:
            return 0;
        case Size::Byte:
            return 1;
        case Size::Word:
            return 2;
        case Size::Dword:
            return 4;
        case Size::Qword:
            return 8;
        case Size::Operand:
            return operand;
        case Size::OperandMax4:
            return std::min(operand, 4);
        case Size::Dword64:
            return w ? 8 : 4;
        case Size::Mode:
            return Is64(instr) ? 8 : 4;
        case Size::Stack:
            return operand == 2 ? 2 : Is64(instr) ? 8 : 4;
        case Size::FarPointer:
            return operand + 2;
        case Size::Pair:
            return w ? 16 : 8;
        case Size::Vector:
        case Size::VectorHalf:
            if (instr.broadcast && !instr.IsRegisterForm()) {
                return instr.flags & kX86WConsumed ? 8 : 4;
            }
            return size == Size::Vector ? vector : vector / 2;
        case Size::VectorQuarter:
            return vector / 4;
        case Size::VectorEighth:
            return vector / 8;
    }
    return 0;
}

uint64_t x86_NextAddress(const x86_Instr& instr) {
    const uint64_t next = instr.address + instr.length;
    return Is64(instr) ? next : uint32_t(next);
}

std::optional<uint64_t> x86_BranchTarget(const x86_Instr& instr) {
    if (!x86_GetRow(instr).Has(Kind::Relative)) {
        return {};
    }
    const uint64_t target = x86_NextAddress(instr) + int64_t{instr.immediate};
    return Is64(instr) ? target : instr.flags & kX86Operand32 ? uint32_t(target) : uint16_t(target);
}

bool x86_IsRipRelative(const x86_Instr& instr) {
    return Is64(instr) && (instr.flags & kX86Addressing) && instr.Mod() == 0 && instr.Rm() == 5;
}

std::optional<x86_FarPointer> x86_FarBranchTarget(const x86_Instr& instr) {
    if (!x86_GetRow(instr).Has(Kind::FarPointer)) {
        return {};
    }
    // The last two of its 4 or 6 bytes are the selector.
    const auto last = uint32_t(instr.immediate);
    return x86_FarPointer{.selector = uint16_t(last >> 16),
                          .offset = instr.immediateSize == 6
                                        ? uint16_t(instr.displacement) | last << 16
                                        : uint16_t(last)};
}

bool x86_InhibitsInterrupts(const x86_Instr& instr) {
    switch (instr.opcodeId) {
        case kX86RSM:
        case kX86STI:
        case kX86VMLAUNCH:
        case kX86VMRESUME:
        case kX86VMRUN:
            return true;
        case kX86MOVRS:
            return instr.Reg() == kSegmentSS;
        default:
            return instr.map == kX86MapOneByte && instr.opcode == 0x17;  // POP SS
    }
}

uint64_t x86_RipRelativeAddress(const x86_Instr& instr) {
    const uint64_t address = x86_NextAddress(instr) + int64_t{instr.displacement};
    return instr.flags & kX86Address32 ? uint32_t(address) : address;
}

uint64_t x86_WideImmediate(const x86_Instr& instr) {
    switch (instr.immediateSize) {
        case 8:
            return uint64_t{uint32_t(instr.immediate)} << 32 | uint32_t(instr.displacement);
        case 2:
            return uint16_t(instr.immediate);
        default:
            return uint32_t(instr.immediate);
    }
}

x86_MemOperandParts x86_MemOperand(const x86_Instr& instr) {
    const int mod = instr.Mod();
    const int rm = instr.Rm();
    if (x86_AddressBytes(instr) == 2) {
        // BX, BP, SI and DI, alone or in pairs.
        constexpr int kBase[] = {3, 3, 5, 5, 6, 7, 5, 3};
        constexpr int kIndex[] = {6, 7, 6, 7, -1, -1, -1, -1};
        return {.base = mod == 0 && rm == 6 ? -1 : kBase[rm], .index = kIndex[rm]};
    }
    const int extendBase = instr.flags & kX86RexB ? 8 : 0;
    if (!(instr.flags & kX86HasSib)) {
        return {.base = mod == 0 && rm == 5 ? -1 : rm + extendBase};
    }
    const int base = instr.sib & 7;
    int index = (instr.sib >> 3 & 7) + (instr.flags & kX86RexX ? 8 : 0);
    if (x86_GetRow(instr).Has(Kind::VectorMemory)) {
        index += instr.vvvv & 0x10;
    } else if (index == 4) {
        index = -1;
    }
    return {.base = mod == 0 && base == 5 ? -1 : base + extendBase,
            .index = index,
            .scaleShift = instr.sib >> 6};
}

int64_t x86_ScaledDisplacement(const x86_Instr& instr) {
    if (!instr.IsEvex() || instr.displacementSize != 1) {
        return instr.displacement;
    }
    for (const x86_Operand& operand : x86_GetRow(instr).operands) {
        if (operand.kind == Kind::VectorMemory) {
            return int64_t{instr.displacement} * (instr.flags & kX86WConsumed ? 8 : 4);
        }
        if (operand.kind == Kind::VectorRm || operand.kind == Kind::GeneralRm ||
            operand.kind == Kind::Memory) {
            return int64_t{instr.displacement} * std::max(x86_SizeBytes(instr, operand.size), 1);
        }
    }
    return instr.displacement;
}

int x86_DefaultSegment(const x86_Instr& instr) {
    if (const uint32_t segment = (instr.flags & kX86SegmentMask) >> kX86SegmentShift) {
        return int(segment) - 1;
    }
    const int base = x86_MemOperand(instr).base;
    return base == kRegisterSP || base == kRegisterBP ? kSegmentSS : kSegmentDS;
}

bool x86_IsMemoryOperand(const x86_Instr& instr, const x86_Operand& operand) {
    switch (operand.kind) {
        case Kind::MemoryOffset:
        case Kind::StringSource:
        case Kind::StringDestination:
        case Kind::TranslateTable:
            return true;
        case Kind::GeneralRm:
        case Kind::MmxRm:
        case Kind::VectorRm:
        case Kind::MaskRm:
        case Kind::Memory:
        case Kind::VectorMemory:
            return !instr.IsRegisterForm() && instr.opcodeId != kX86LEA &&
                   instr.opcodeId != kX86NOP;
        default:
            return false;
    }
}

bool x86_AccessesMemory(const x86_Instr& instr, uint8_t access) {
    return std::ranges::any_of(x86_GetRow(instr).operands, [&](const x86_Operand& operand) {
        return (operand.access & access) && x86_IsMemoryOperand(instr, operand);
    });
}

x86_Registers x86_AddressRegs(const x86_Instr& instr) {
    if (!(instr.flags & kX86Addressing) || instr.IsRegisterForm() || x86_IsRipRelative(instr)) {
        return {};
    }
    const x86_MemOperandParts parts = x86_MemOperand(instr);
    const bool isGeneral = parts.index >= 0 && !x86_GetRow(instr).Has(Kind::VectorMemory);
    return {.read = (parts.base >= 0 ? 1u << parts.base : 0) | (isGeneral ? 1u << parts.index : 0)};
}

x86_Registers x86_OperandRegs(const x86_Instr& instr, const x86_Operand& operand) {
    const int extension = instr.flags & kX86RexB ? 8 : 0;
    int number = 0;
    switch (operand.kind) {
        case Kind::General:
            number = instr.Reg() + (instr.flags & kX86RexR ? 8 : 0);
            break;
        case Kind::GeneralVvvv:
            number = instr.vvvv;
            break;
        case Kind::GeneralOpcode:
            number = (instr.opcode & 7) + extension;
            break;
        case Kind::FixedByte:
        case Kind::FixedWord:
            number = operand.number;
            break;
        case Kind::Accumulator:
            break;
        case Kind::GeneralRm:
            if (!instr.IsRegisterForm()) {
                return x86_AddressRegs(instr);
            }
            number = instr.Rm() + extension;
            break;
        case Kind::MmxRm:
        case Kind::VectorRm:
        case Kind::MaskRm:
        case Kind::Memory:
        case Kind::VectorMemory:
            return x86_AddressRegs(instr);
        case Kind::StringSource:
            return {1 << kRegisterSI, 1 << kRegisterSI};
        case Kind::StringDestination:
            return {1 << kRegisterDI, 1 << kRegisterDI};
        case Kind::TranslateTable:
            return {1 << kRegisterBX | 1, 0};
        default:
            return {};
    }
    const int size = x86_SizeBytes(instr, operand.size);
    if (size == 1 && number >= 4 && number < 8 && !(instr.flags & kX86Rex)) {
        number -= 4;  // AH, CH, DH and BH
    }
    const uint32_t bit = 1u << number;
    const bool writes = operand.access & kX86Writes;
    const bool reads = (operand.access & kX86Reads) || (writes && size < 4);
    return {reads ? bit : 0, writes ? bit : 0};
}

x86_Registers x86_InstrRegs(const x86_Instr& instr) {
    const x86_OpcodeRow& row = x86_GetRow(instr);
    if (instr.opcodeId == kX86NOP) {
        return {};
    }
    x86_Registers registers;
    for (const x86_Operand& operand : row.operands) {
        registers |= x86_OperandRegs(instr, operand);
    }
    const bool clears = instr.opcodeId == kX86XOR || instr.opcodeId == kX86SUB;
    if (clears && instr.IsRegisterForm() && row.operands[1].kind != Kind::Immediate &&
        std::has_single_bit(registers.read) && registers.read == registers.written &&
        x86_SizeBytes(instr, row.operands[0].size) >= 4) {
        registers.read = 0;
    }
    // Only the forms of IMUL and MUL with a single operand have a result in two registers, and not
    // those of bytes.
    x86_Registers implied = x86_GetOpcodeTable().effects[instr.opcodeId].implied;
    if (row.map == kX86MapOneByte && row.opcode == 0xf6) {
        implied.read &= 1;
        implied.written &= 1;
    }
    registers |= implied;
    if (row.map == kX86MapOneByte && row.opcode == 0xf7 && row.reg == kGroup3IMUL) {
        registers |= {1 << kRegisterAX, 1 << kRegisterAX | 1 << kRegisterDX};
    } else if (row.map == kX86MapOneByte && row.opcode == 0xf6 && row.reg == kGroup3IMUL) {
        registers |= {1 << kRegisterAX, 1 << kRegisterAX};
    }
    if ((instr.flags & (kX86Rep | kX86Repne)) &&
        (row.Has(Kind::StringSource) || row.Has(Kind::StringDestination))) {
        registers |= {1 << kRegisterCX, 1 << kRegisterCX};
    }
    return registers;
}

std::optional<x86_Constant> x86_ConstantLoad(const x86_Instr& instr) {
    const x86_OpcodeRow& row = x86_GetRow(instr);
    const int bytes = x86_SizeBytes(instr, row.operands[0].size);
    const uint32_t written = x86_InstrRegs(instr).written;
    uint64_t value = 0;
    if (instr.opcodeId == kX86LEA) {
        const x86_MemOperandParts parts = x86_MemOperand(instr);
        if (parts.base >= 0 || parts.index >= 0) {
            return {};
        }
        value = x86_IsRipRelative(instr)       ? x86_RipRelativeAddress(instr)
                : x86_AddressBytes(instr) == 8 ? int64_t{instr.displacement}
                : x86_AddressBytes(instr) == 4 ? uint32_t(instr.displacement)
                                               : uint16_t(instr.displacement);
    } else if (instr.opcodeId == kX86MOV && row.Has(Kind::Immediate) && written != 0) {
        value = instr.immediateSize == 8 ? x86_WideImmediate(instr) : int64_t{instr.immediate};
    } else {
        return {};
    }
    if (bytes < 4) {
        return {};
    }
    return x86_Constant{.reg = std::countr_zero(written),
                        .value = bytes == 4 ? uint32_t(value) : value};
}

int x86_PickFreeReg(const x86_Instr& instr, uint32_t candidates, uint32_t firstChoices,
                    uint32_t secondChoices, uint8_t access) {
    const x86_Registers used = x86_InstrRegs(instr);
    candidates &=
        ~((access & kX86Reads ? used.read : 0) | (access & kX86Writes ? used.written : 0));
    for (const uint32_t choices : {firstChoices, secondChoices, candidates}) {
        if ((candidates & choices) != 0) {
            return std::countr_zero(candidates & choices);
        }
    }
    return -1;
}

x86_FlagUse x86_GetFlagUse(const x86_Instr& instr) {
    return x86_GetOpcodeTable().effects[instr.opcodeId].flags;
}

std::vector<uint8_t> x86_Encode(const x86_Instr& instr) {
    const uint32_t flags = instr.flags;
    std::vector<uint8_t> bytes;
    AppendLegacyPrefixes(&bytes, flags);
    if (flags & kX86Vex) {
        AppendVex(&bytes, instr);
    } else if (flags & kX86Rex) {
        bytes.push_back(0x40 | (flags & kX86RexW ? 8 : 0) | (flags & kX86RexR ? 4 : 0) |
                        (flags & kX86RexX ? 2 : 0) | (flags & kX86RexB ? 1 : 0));
    }
    if (instr.map >= kX86Map0F && instr.map <= kX86Map0F3A) {
        bytes.push_back(0x0f);
        if (instr.map != kX86Map0F) {
            bytes.push_back(instr.map == kX86Map0F38 ? 0x38 : 0x3a);
        }
    }
    bytes.push_back(instr.opcode);
    if (flags & kX86HasModrm) {
        bytes.push_back(instr.modrm);
    }
    if (flags & kX86HasSib) {
        bytes.push_back(instr.sib);
    }
    if (instr.immediateSize > 4) {
        AppendNumber(&bytes, uint32_t(instr.displacement), instr.immediateSize - 4);
        AppendNumber(&bytes, uint32_t(instr.immediate), 4);
    } else {
        AppendNumber(&bytes, uint32_t(instr.displacement), instr.displacementSize);
        AppendNumber(&bytes, uint32_t(instr.immediate), instr.immediateSize);
    }
    return bytes;
}
