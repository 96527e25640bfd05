// Writes host instructions, for the code that compiler.cc makes of the guest's.
#pragma once

#include <cstdint>
#include <cstring>

#include "vmmon/soft/architecture.h"

namespace soft {

// A general register of the host, by its number. The high bytes AH to BH are written as those of
// their register with kHighByte.
using HostRegister = uint8_t;
inline constexpr HostRegister kHighByte = 0x40;
inline constexpr HostRegister kNoRegister = 0x80;

// What a ModRM byte can name.
struct Operand {
    static constexpr Operand Register(HostRegister reg) {
        return {.isRegister = true, .base = reg};
    }
    static constexpr Operand Memory(HostRegister base, int32_t displacement = 0,
                                    HostRegister index = kNoRegister, uint8_t scale = 0) {
        return {.isRegister = false,
                .base = base,
                .index = index,
                .scale = scale,
                .displacement = displacement};
    }

    bool isRegister;
    HostRegister base;  // or the register itself; may be kNoRegister in memory
    HostRegister index = kNoRegister;
    uint8_t scale = 0;  // a shift
    int32_t displacement = 0;
};

// Which operands are bytes, and need a REX prefix when they are SPL to DIL.
enum ByteOperands : uint8_t { kNoBytes = 0, kByteReg = 1, kByteRM = 2, kBothBytes = 3 };

// The arithmetic operations have the numbers of their opcodes.
enum ArithmeticOperation : unsigned { kAdd = 0, kOr = 1, kAnd = 4, kSubtract = 5, kCompare = 7 };

class Assembler {
  public:
    explicit Assembler(uint8_t* start) : next_(start) {}

    uint8_t* Next() const { return next_; }

    template <typename T>
    void Put(T value) {
        memcpy(next_, &value, sizeof value);
        next_ += sizeof value;
    }

    // An instruction with a ModRM byte, without its immediate. `opcode` is as in architecture.h.
    // `reg` may be a digit.
    void Emit(uint32_t opcode, unsigned bytes, HostRegister reg, const Operand& rm,
              ByteOperands byteOperands = kNoBytes, bool locked = false);
    void EmitRegisters(uint32_t opcode, unsigned bytes, HostRegister reg, HostRegister rm) {
        Emit(opcode, bytes, reg, Operand::Register(rm));
    }

    void Move(HostRegister to, HostRegister from) { EmitRegisters(0x8B, 8, to, from); }
    void Load(HostRegister to, const Operand& from) { Emit(0x8B, 8, to, from); }
    void Store(const Operand& to, HostRegister from) { Emit(0x89, 8, from, to); }
    void LoadAddress(HostRegister to, const Operand& from, unsigned bytes = 8) {
        Emit(0x8D, bytes, to, from);
    }
    // The address of what lies near the code. Returns the place of the distance, for Bind.
    uint8_t* LoadNearAddress(HostRegister to) {
        Put<uint16_t>(0x8D48);
        Put(static_cast<uint8_t>(to << 3 | 5));
        return PutDistance();
    }
    void Arithmetic(unsigned operation, unsigned bytes, const Operand& rm, int32_t immediate) {
        const bool isShort = immediate == static_cast<int8_t>(immediate);
        Emit(isShort ? 0x83 : 0x81, bytes, static_cast<HostRegister>(operation), rm);
        isShort ? Put(static_cast<int8_t>(immediate)) : Put(immediate);
    }
    void SetImmediate(HostRegister to, uint64_t value);

    // Jumps return the place of their distance, for Bind. `condition`: the low bits of a Jcc.
    uint8_t* JumpIf(unsigned condition) {
        Put<uint16_t>(static_cast<uint16_t>(0x800F | condition << 8));
        return PutDistance();
    }
    uint8_t* Jump() {
        Put<uint8_t>(0xE9);
        return PutDistance();
    }
    uint8_t* Call() {
        Put<uint8_t>(0xE8);
        return PutDistance();
    }
    static void Bind(uint8_t* distance, const uint8_t* target) {
        const auto value = static_cast<int32_t>(target - (distance + sizeof(int32_t)));
        __atomic_store_n(reinterpret_cast<int32_t*>(distance), value, __ATOMIC_RELAXED);
    }
    void BindHere(uint8_t* distance) const { Bind(distance, next_); }
    void JumpTo(const uint8_t* target) { Bind(Jump(), target); }
    void JumpIfTo(unsigned condition, const uint8_t* target) { Bind(JumpIf(condition), target); }
    void CallTo(const uint8_t* target) { Bind(Call(), target); }

  private:
    uint8_t* PutDistance() {
        Put<int32_t>(0);
        return next_ - sizeof(int32_t);
    }

    uint8_t* next_;
};

}  // namespace soft
