#include "vmmon/soft/compiler/assembler.h"

namespace soft {
namespace {

constexpr uint8_t kLock = 0xF0;
constexpr uint8_t kOperandSize = 0x66;
constexpr uint8_t kRex = 0x40;
constexpr uint8_t kSIB = 4;  // in place of a base
constexpr uint8_t kNoIndex = 4;

bool NeedsRex(HostRegister byteRegister) {
    return (byteRegister & kHighByte) == 0 && byteRegister >= RSP;
}
bool IsExtended(HostRegister reg) { return (reg & (kNoRegister | kHighByte)) == 0 && reg >= R8; }
// AH to BH have the numbers of SPL to DIL.
uint8_t LowBits(HostRegister reg) {
    return static_cast<uint8_t>(((reg & kHighByte) != 0 ? reg + RSP : reg) & 7);
}

}  // namespace

void Assembler::Emit(uint32_t opcode, unsigned bytes, HostRegister reg, const Operand& rm,
                     ByteOperands byteOperands, bool locked) {
    if (locked) {
        Put(kLock);
    }
    if (bytes == 2) {
        Put(kOperandSize);
    }
    if (const uint8_t prefix = PrefixOf(opcode); prefix != 0) {
        Put(prefix);
    }
    const bool isPlainByte = ((byteOperands & kByteReg) != 0 && NeedsRex(reg)) ||
                             ((byteOperands & kByteRM) != 0 && rm.isRegister && NeedsRex(rm.base));
    const auto rex = static_cast<uint8_t>((bytes == 8) << 3 | IsExtended(reg) << 2 |
                                          IsExtended(rm.index) << 1 | IsExtended(rm.base));
    if (rex != 0 || isPlainByte) {
        Put(static_cast<uint8_t>(kRex | rex));
    }
    const uint32_t escapes = WithoutPrefix(opcode) >> 8;
    if (escapes > 0xFF) {
        Put(static_cast<uint8_t>(escapes >> 8));
    }
    if (escapes != 0) {
        Put(static_cast<uint8_t>(escapes));
    }
    Put(static_cast<uint8_t>(opcode));

    const auto middle = static_cast<uint8_t>(LowBits(reg) << 3);
    if (rm.isRegister) {
        Put(static_cast<uint8_t>(0xC0 | middle | LowBits(rm.base)));
        return;
    }
    if (rm.base == kNoRegister) {
        const uint8_t index = rm.index == kNoRegister ? kNoIndex : LowBits(rm.index);
        Put(static_cast<uint8_t>(middle | kSIB));
        Put(static_cast<uint8_t>(rm.scale << 6 | index << 3 | RBP));
        Put(rm.displacement);
        return;
    }
    const uint8_t base = LowBits(rm.base);
    const bool isByte = rm.displacement == static_cast<int8_t>(rm.displacement);
    const uint8_t mod = rm.displacement == 0 && base != RBP ? 0 : isByte ? 0x40 : 0x80;
    if (rm.index != kNoRegister || base == RSP) {
        const uint8_t index = rm.index == kNoRegister ? kNoIndex : LowBits(rm.index);
        Put(static_cast<uint8_t>(mod | middle | kSIB));
        Put(static_cast<uint8_t>(rm.scale << 6 | index << 3 | base));
    } else {
        Put(static_cast<uint8_t>(mod | middle | base));
    }
    if (mod == 0x40) {
        Put(static_cast<int8_t>(rm.displacement));
    } else if (mod == 0x80) {
        Put(rm.displacement);
    }
}

void Assembler::SetImmediate(HostRegister to, uint64_t value) {
    const auto low = static_cast<uint8_t>(to & 7);
    if (value <= UINT32_MAX) {
        if (to >= R8) {
            Put(static_cast<uint8_t>(kRex | 1));
        }
        Put(static_cast<uint8_t>(0xB8 | low));
        Put(static_cast<uint32_t>(value));
    } else if (static_cast<int64_t>(value) == static_cast<int32_t>(value)) {
        Emit(0xC7, 8, 0, Operand::Register(to));
        Put(static_cast<int32_t>(value));
    } else {
        Put(static_cast<uint8_t>(kRex | 8 | (to >= R8)));
        Put(static_cast<uint8_t>(0xB8 | low));
        Put(value);
    }
}

}  // namespace soft
