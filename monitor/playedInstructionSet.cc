/*
 * Plays the effect of x86 integer and system instructions on a processor's registers, flags,
 * memory and ports. FindRow turns an opcode into a row of kRows, which names the operand size, the
 * operands and the handler. A handler typically gets its operands by From and To, computes, and
 * writes back by SetTo; the arithmetic methods at the top compute results and set the flags that
 * later conditions read. Handlers refuse by throwing Fault or Unknown. One handler often serves
 * several opcodes and tells them apart by bits of the opcode or of the ModRM byte.
 */
#include <algorithm>
#include <array>
#include <bit>
#include <iterator>

#include "monitor/playedInstruction.h"

namespace played {

// ---- Arithmetic ----

void Instruction::SetResultFlags(uint32_t result) {
    // Results may have bits above the operand, since Add and Subtract return 32 bits whatever the
    // size. The mask and Top() pick the part that counts: 0x100 at size 1 is zero and not
    // negative. Parity looks at the low byte alone for all sizes.
    SetFlags(ZF, (result & Mask(size)) == 0);
    SetFlags(SF, (result & Top()) != 0);
    SetFlags(PF, std::popcount(result & 0xFF) % 2 == 0);
}

uint32_t Instruction::Add(uint32_t a, uint32_t b, bool carry) {
    // The sum is taken in 64 bits, so the carry out of 32-bit operands is still there to be
    // shifted down. With bytes 0xFF and 1 the sum is 0x100: bit 8 gives CF, the low byte gives ZF,
    // and OF stays clear since the operands differ in sign. Both operands must fit the size, or
    // bits above it would pass for a carry.
    const uint64_t sum = uint64_t{a} + b + carry;
    const auto result = static_cast<uint32_t>(sum);
    SetResultFlags(result);
    SetFlags(CF, (sum >> Bits() & 1) != 0);
    SetFlags(AF, ((a ^ b ^ result) & 0x10) != 0);
    SetFlags(OF, ((a ^ result) & (b ^ result) & Top()) != 0);
    return result;
}

uint32_t Instruction::Subtract(uint32_t a, uint32_t b, bool borrow) {
    const uint32_t result = a - b - borrow;
    SetResultFlags(result);
    // 64 bits keep b + borrow from wrapping: with b = 0xFFFFFFFF and a borrow the right side is
    // 0x100000000, so CF is set for every a.
    SetFlags(CF, uint64_t{a} < uint64_t{b} + borrow);
    SetFlags(AF, ((a ^ b ^ result) & 0x10) != 0);
    // Only operands of unlike signs can overflow, and then the result has lost the sign of a: 0x80
    // - 1 = 0x7F in bytes sets OF.
    SetFlags(OF, ((a ^ b) & (a ^ result) & Top()) != 0);
    return result;
}

// Takes a finished result and only derives the flags from it, so that TEST can call it and drop
// what it returns.
uint32_t Instruction::Logic(uint32_t result) {
    SetResultFlags(result);
    SetFlags(CF | OF | AF, false);
    return result;
}

// The order is that of the three-bit operation number in the instructions, so the values can't be
// rearranged.
enum Operation { ADD, OR, ADC, SBB, AND, SUB, XOR, CMP };

uint32_t Instruction::Calculate(uint32_t operation, uint32_t a, uint32_t b) {
    switch (operation) {
        case ADD:
            return Add(a, b, false);
        case OR:
            return Logic(a | b);
        case ADC:
            return Add(a, b, Is(CF));
        case SBB:
            return Subtract(a, b, Is(CF));
        case AND:
            return Logic(a & b);
        case XOR:
            return Logic(a ^ b);
        // SUB and CMP compute alike; it is CalculateBy that leaves out the write for CMP.
        default:
            return Subtract(a, b, false);
    }
}

// Moves one bit at a time, so that rotating through the carry needs no special count for each
// size: a byte rotated by 9 through CF comes back unchanged. The value must have no bits above the
// operand, since a shift to the right would move them down into it.
uint32_t Instruction::Shift(uint32_t kind, uint32_t value, uint32_t count) {
    // Odd kinds go to the right, and those from SHL on are shifts, not rotations. The code below
    // relies on both.
    enum { ROL, ROR, RCL, RCR, SHL, SHR, SAL, SAR };
    count &= 31;
    // A count that is 0 after masking, such as 32, must leave all flags as they were.
    if (count == 0) {
        return value;
    }
    bool carry = Is(CF);
    uint32_t before = value;
    for (uint32_t step = 0; step < count; step++) {
        const bool carryIn = carry;
        before = value;
        const bool toTheRight = (kind & 1) != 0;
        carry = (value & (toTheRight ? 1 : Top())) != 0;
        value = toTheRight ? value >> 1 : value << 1 & Mask(size);
        // What comes in is the old carry for RCL and RCR, the bit just pushed out for ROL and ROR,
        // the old sign for SAR, and 0 for the other shifts.
        const bool comesIn = kind == RCL || kind == RCR   ? carryIn
                             : kind == ROL || kind == ROR ? carry
                             : kind == SAR                ? (before & Top()) != 0
                                                          : false;
        value |= comesIn ? (toTheRight ? Top() : 1) : 0;
    }
    // Rotations leave ZF, SF and PF alone.
    if (kind >= SHL) {
        SetResultFlags(value);
    }
    SetFlags(CF, carry);
    // Compares the top bit before and after the last step only. SHL of byte 0x40 by 1 gives 0x80,
    // so OF is set while CF is clear.
    SetFlags(OF, ((value ^ before) & Top()) != 0);
    return value;
}

// The low bit turns the meaning round and the next three choose the test, so a whole opcode can be
// passed. For 0x75, 0x75 >> 1 & 7 is 2, which is ZF, and the low bit is 1: true when ZF is clear.
bool Instruction::IsTrue(uint32_t condition) const {
    const bool less = Is(SF) != Is(OF);
    const bool values[] = {Is(OF), Is(CF), Is(ZF), Is(CF | ZF),
                           Is(SF), Is(PF), less,   less || Is(ZF)};
    return values[condition >> 1 & 7] != ((condition & 1) != 0);
}

namespace {

// ---- What instructions do ----------------------------------------------------------------------

void Move(I& i) { i.SetTo(i.From()); }
// Two bytes in memory, whatever the size.
void MoveSegment(I& i) {
    // A register is still written at the operand size. The size has to change before Move, whose
    // write goes by it.
    i.size = i.isMemory ? 2 : i.size;
    Move(i);
}
// The source has a size of its own, so the row leaves it out and it is read here: opcode bit 0
// tells byte or word, bit 3 whether the sign is extended. The size is put back before SetTo, or
// the destination would be written at the size of the source.
void Extend(I& i) {
    const uint32_t size = i.size;
    const bool isSigned = (i.opcode & 8) != 0;
    i.size = (i.opcode & 1) + 1;
    const uint32_t value = i.Read(RM);
    const uint32_t extended = isSigned ? static_cast<uint32_t>(i.Signed(value)) : value;
    i.size = size;
    i.SetTo(extended);
}
void LoadAddress(I& i) { i.SetTo(i.offset); }
void MoveIf(I& i) {
    // Read before the condition is looked at, so the access takes place even if nothing is moved.
    const uint32_t value = i.From();
    if (i.IsTrue(i.opcode)) {
        i.SetTo(value);
    }
}
void SetIf(I& i) { i.SetTo(i.IsTrue(i.opcode)); }
void SwapBytes(I& i) { i.SetTo(__builtin_bswap32(i.To())); }
void Translate(I& i) {
    // The sum wraps at the address size: with 16-bit addresses, BX = 0xFFFF and AL = 2 lead to
    // offset 1.
    const uint32_t place = (i.Get(BX) + i.Get(AX, 1)) & I::Mask(i.addressSize);
    i.SetTo(i.ReadMemory(i.DataSegment(), place, 1));
}
// AL to AX, or AX to EAX.
void Widen(I& i) {
    const uint32_t value = i.Get(AX, i.size / 2);
    i.SetTo(i.size == 2 ? static_cast<uint32_t>(static_cast<int8_t>(value))
                        : static_cast<uint32_t>(static_cast<int16_t>(value)));
}
// Fills DX with the sign of AX at this size, which makes the pair that IDIV takes as its dividend.
void WidenIntoDX(I& i) { i.Set(DX, i.size, (i.Get(AX) & i.Top()) != 0 ? UINT32_MAX : 0); }

void Exchange(I& i) {
    // Set for every exchange, with or without a LOCK prefix, and before the first access.
    i.locked = true;
    const uint32_t value = i.To();
    // The destination may be memory, so it is written first: if that throws, the source register
    // still has its old value.
    i.SetTo(i.From());
    i.Write(i.row->from, value);
}

// ADD, OR, ADC, SBB, AND, SUB, XOR and CMP.
void CalculateBy(I& i, uint32_t operation) {
    const uint32_t value = i.To();
    const uint32_t result = i.Calculate(operation, value, i.From());
    if (operation != CMP) {
        i.SetTo(result);
    }
}
// Opcode bits 3 to 5 hold the operation: 0x2B >> 3 & 7 is 5, SUB.
void Arithmetic(I& i) { CalculateBy(i, i.opcode >> 3 & 7); }
// Here the register field of the ModRM byte holds the operation instead.
void ArithmeticImmediate(I& i) { CalculateBy(i, static_cast<uint32_t>(i.reg)); }
void Test(I& i) {
    const uint32_t value = i.To();
    i.Logic(value & i.From());
}
void Increment(I& i) {
    // Add and Subtract set CF, but INC and DEC must leave it as it was, so it is saved and put
    // back. Opcode bit 3 tells DEC, 0x48 to 0x4F, from INC.
    const bool carry = i.Is(CF);
    const uint32_t value = i.To();
    i.SetTo((i.opcode & 8) == 0 ? i.Add(value, 1, false) : i.Subtract(value, 1, false));
    i.SetFlags(CF, carry);
}
void Shift(I& i) {
    const uint32_t value = i.To();
    i.SetTo(i.Shift(static_cast<uint32_t>(i.reg), value, i.From()));
}

// The register field of the ModRM byte chooses the operation. Multiplication and division use a
// pair of registers of the operand size: the high half is AH for bytes and DX otherwise, the low
// half is AX at that size.
void MultiplyOrDivide(I& i) {
    enum { TEST, TEST_TOO, NOT, NEG, MUL, IMUL, DIV, IDIV };
    const uint32_t value = i.To();
    const int highRegister = i.size == 1 ? 4 : DX;  // AH
    const auto setPair = [&](uint64_t pair) {
        i.Set(AX, i.size, static_cast<uint32_t>(pair));
        i.Set(highRegister, i.size, static_cast<uint32_t>(pair >> i.Bits()));
    };
    const uint64_t pair = uint64_t{i.Get(highRegister, i.size)} << i.Bits() | i.Get(AX, i.size);
    switch (i.reg) {
        case TEST:
        case TEST_TOO:
            // Of this group only TEST has an immediate value, so the row can't name it and it is
            // read here.
            i.Logic(value & i.Read(IMM));
            break;
        case NOT:
            i.SetTo(~value);
            break;
        case NEG:
            // Subtracting from 0 also gives the right carry: set for any value but 0.
            i.SetTo(i.Subtract(0, value, false));
            break;
        case MUL: {
            const uint64_t product = uint64_t{i.Get(AX, i.size)} * value;
            setPair(product);
            i.SetFlags(CF | OF, product >> i.Bits() != 0);
            break;
        }
        case IMUL: {
            const int64_t product = int64_t{i.Signed(i.Get(AX, i.size))} * i.Signed(value);
            setPair(static_cast<uint64_t>(product));
            // The flags tell that the low half alone, taken as signed, is not the product: bytes
            // 0x40 and 2 give 128, but 0x80 reads as -128.
            i.SetFlags(CF | OF, product != i.Signed(static_cast<uint32_t>(product)));
            break;
        }
        case DIV:
            // The test for 0 comes first, so that the host itself doesn't divide by it. A quotient
            // too wide for its half faults as well.
            if (value == 0 || pair / value > I::Mask(i.size)) {
                throw Fault{DIVIDE_ERROR};
            }
            // The quotient goes low and the remainder high: 0x0107 divided by the byte 2 gives AL
            // = 0x83 and AH = 1.
            setPair(pair / value | pair % value << i.Bits());
            break;
        default: {
            // The pair fills 16, 32 or 64 bits. Shifting it to the top and back extends its sign
            // to 64 bits: by 48 for bytes, by 0 for 32-bit operands.
            const int unused = 64 - 2 * static_cast<int>(i.Bits());
            const int64_t dividend = static_cast<int64_t>(pair << unused) >> unused;
            const int64_t divisor = i.Signed(value);
            // INT64_MIN / -1 has no result in 64 bits and would trap on the host, so it is sorted
            // out before any division. The last test finds quotients too wide for the operand,
            // such as -128 / -1 = 128 for bytes.
            if (divisor == 0 || (dividend == INT64_MIN && divisor == -1) ||
                dividend / divisor != i.Signed(static_cast<uint32_t>(dividend / divisor))) {
                throw Fault{DIVIDE_ERROR};
            }
            // The mask keeps the sign bits of a negative quotient out of the remainder's half.
            setPair((static_cast<uint64_t>(dividend / divisor) & I::Mask(i.size)) |
                    static_cast<uint64_t>(dividend % divisor) << i.Bits());
        }
    }
}

// By an immediate value, or by the register itself.
void MultiplySigned(I& i) {
    const int64_t value = i.Signed(i.Read(RM));
    // With two operands the destination is also a factor. With three, the immediate value is the
    // factor and the destination is only written.
    const int64_t product = value * i.Signed(i.row->from == RM ? i.To() : i.From());
    i.SetTo(static_cast<uint32_t>(product));
    i.SetFlags(CF | OF, product != i.Signed(static_cast<uint32_t>(product)));
}

void ShiftDouble(I& i) {
    const bool toTheRight = (i.opcode & 8) != 0;
    const uint32_t value = i.To();
    const uint32_t other = i.Read(REG);
    const uint32_t count = i.From() & 31;
    if (count == 0) {
        return;
    }
    const uint32_t bits = i.Bits();
    // The register's bits are put beside the value on the side they come in from, so that one
    // 64-bit shift does it. Left by 1 with 0x8001 and 0xC000 at size 2: both is 0x8001C000, the
    // low word of the result is 0x0003, and CF is bit 31, the 1 that fell out.
    const uint64_t both =
        toTheRight ? uint64_t{other} << bits | value : uint64_t{value} << bits | other;
    const auto result = static_cast<uint32_t>(toTheRight ? both >> count : both << count >> bits);
    i.SetResultFlags(result);
    i.SetFlags(CF, (both >> (toTheRight ? count - 1 : 2 * bits - count) & 1) != 0);
    i.SetFlags(OF, ((value ^ result) & i.Top()) != 0);
    i.SetTo(result);
}

// BT, BTS, BTR and BTC. A bit's number may lead beyond the operand in memory.
void TestBit(I& i) {
    enum { TEST, SET, RESET, COMPLEMENT };
    const bool byRegister = i.row->from == REG;
    const uint32_t number = i.From();
    if (i.isMemory && byRegister) {
        // A number in a register is signed and may reach past the operand, so the offset moves by
        // whole operands first. At size 4, 100 moves it by 12 bytes and leaves bit 4; -1 moves it
        // back by 4 and leaves bit 31. To() must come after this, or it would read the wrong
        // operand.
        const int32_t operand = i.Signed(number) >> std::countr_zero(i.Bits());
        i.offset += static_cast<uint32_t>(operand) * i.size;
        i.offset &= I::Mask(i.addressSize);
    }
    const uint32_t bit = 1u << number % i.Bits();
    const uint32_t value = i.To();
    // Two bits tell the kind: 0x1AB >> 3 & 3 is 1, SET. With an immediate number they stand in the
    // ModRM byte.
    const uint32_t kind = (byRegister ? i.opcode >> 3 : static_cast<uint32_t>(i.reg)) & 3;
    i.SetFlags(CF, (value & bit) != 0);
    if (kind != TEST) {
        i.SetTo(kind == SET ? value | bit : kind == RESET ? value & ~bit : value ^ bit);
    }
}

void ScanBits(I& i) {
    const uint32_t value = i.From();
    i.SetFlags(ZF, value == 0);
    // For 0 only ZF tells the outcome, and the destination keeps its value. For 0x50 the scan from
    // the bottom gives 4, the one from the top 6.
    if (value != 0) {
        const bool fromTheTop = (i.opcode & 1) != 0;
        i.SetTo(static_cast<uint32_t>(fromTheTop ? 31 - std::countl_zero(value)
                                                 : std::countr_zero(value)));
    }
}

void CompareExchange(I& i) {
    const uint32_t value = i.To();
    const uint32_t expected = i.Get(AX, i.size);
    // The flags are those of comparing AX with the destination, so ZF tells the guest whether the
    // exchange took place. If not, AX receives the value that was found, ready for another try.
    i.Subtract(expected, value, false);
    if (expected == value) {
        i.SetTo(i.From());
    } else {
        i.Set(AX, i.size, value);
    }
}

void ExchangeAdd(I& i) {
    const uint32_t value = i.To();
    const uint32_t sum = i.Add(value, i.From(), false);
    // The order matters when both operands are the same register: the sum is written last and
    // stays.
    i.Write(i.row->from, value);
    i.SetTo(sum);
}

void LoadFarPointer(I& i) {
    if (!i.isMemory) {
        throw Fault{INVALID_OPCODE};
    }
    // 0xC4 and 0xC5 load segment registers 0 and 3. The two-byte opcodes have the number in their
    // low bits: 0x1B4 loads 4.
    const int target = static_cast<int>(i.opcode == 0xC4 ? 0 : i.opcode == 0xC5 ? 3 : i.opcode & 7);
    // The selector lies behind the offset. Both are read before the segment register changes,
    // because the pointer may lie in the very segment that is replaced.
    const uint32_t selector = i.ReadMemory(i.memorySegment, i.offset + i.size, 2);
    const uint32_t value = i.From();
    i.LoadSegment(target, static_cast<uint16_t>(selector));
    i.SetTo(value);
}

void Push(I& i) { i.Push(i.From()); }
void Pop(I& i) { i.SetTo(i.Pop()); }
void PushAll(I& i) {
    // Pushing moves SP, so the value from before the first push is kept for SP's own turn.
    const uint32_t top = i.Get(SP);
    for (int number = AX; number <= DI; number++) {
        i.Push(number == SP ? top : i.Get(number));
    }
}
void PopAll(I& i) {
    for (int number = DI; number >= AX; number--) {
        const uint32_t value = i.Pop();
        // The value in SP's place is popped but dropped; taking it over would lead the remaining
        // pops astray.
        if (number != SP) {
            i.Set(number, i.size, value);
        }
    }
}

void Leave(I& i) {
    i.Set(SP, i.StackSize(), i.Get(BP));
    i.Set(BP, i.size, i.Pop());
}

void PushFlags(I& i) { i.Push(static_cast<uint32_t>(i.p.regs.rflags) & ~(RF | VM)); }
void SetAllFlags(I& i, uint32_t value) {
    // A 16-bit pop leaves the upper flags alone, and flags outside kChangeableFlags keep their old
    // values at either size. Bit 1 is set whatever the guest gives.
    const uint32_t changeable = kChangeableFlags & I::Mask(i.size);
    const auto old = static_cast<uint32_t>(i.p.regs.rflags);
    i.p.regs.rflags = (old & ~changeable) | (value & changeable) | 2;
}

void PopFlags(I& i) { SetAllFlags(i, i.Pop()); }
void StoreFlags(I& i) {  // from AH
    i.SetFlags(SF | ZF | AF | PF | CF, false);
    i.SetFlags(i.Get(4, 1) & (SF | ZF | AF | PF | CF), true);
}
void LoadFlags(I& i) { i.Set(4, 1, static_cast<uint32_t>(i.p.regs.rflags)); }
// CLC, STC, CLI, STI, CLD and STD. The instruction after STI comes before any interrupt.
void ChangeFlag(I& i) {
    constexpr uint32_t kFlags[] = {CF, IF, DF};
    // The opcodes go in pairs, off before on: for 0xFB, (0xFB - 0xF8) / 2 is 1, IF, and the low
    // bit turns it on.
    const uint32_t flag = kFlags[(i.opcode - 0xF8) / 2];
    const bool on = (i.opcode & 1) != 0;
    // Worked out before the flag changes: only an STI that finds IF clear sets the shadow, and the
    // other five instructions clear it.
    i.p.shadow = on && flag == IF && !i.Is(IF);
    i.SetFlags(flag, on);
}
void ComplementCarry(I& i) { i.SetFlags(CF, !i.Is(CF)); }

// ---- Jumps ----

void JumpBy(I& i, uint32_t distance) { i.Jump(static_cast<uint32_t>(i.p.regs.rip) + distance); }
void Jump(I& i) { JumpBy(i, i.From()); }
void JumpIf(I& i) {
    // Fetched even if the jump isn't taken, so that execution goes on behind the distance.
    const uint32_t distance = i.From();
    if (i.IsTrue(i.opcode)) {
        JumpBy(i, distance);
    }
}
void Call(I& i) {
    const uint32_t distance = i.From();
    i.Push(static_cast<uint32_t>(i.p.regs.rip));
    JumpBy(i, distance);
}
void Return(I& i) {
    const uint32_t target = i.Pop();
    const uint32_t dropped = i.row->from == NONE ? 0 : i.From();
    i.Set(SP, i.StackSize(), i.Get(SP) + dropped);
    i.Jump(target);
}
void CallFar(I& i, uint16_t selector, uint32_t target) {
    i.Push(i.SegmentAt(CS).selector);
    i.Push(static_cast<uint32_t>(i.p.regs.rip));
    i.JumpFar(selector, target);
}
// Both have the offset and the selector behind the opcode.
void GoFar(I& i) {
    // In the code the offset, at the operand size, comes before the selector, so the two fetches
    // can't change places.
    const uint32_t target = i.From();
    const auto selector = static_cast<uint16_t>(i.Fetch(2));
    if (i.opcode == 0x9A) {
        CallFar(i, selector, target);
    } else {
        i.JumpFar(selector, target);
    }
}
void RaiseInterrupt(I& i) {
    i.Deliver(i.row->from == NONE ? uint8_t{BREAKPOINT} : static_cast<uint8_t>(i.From()), -1);
}
void ReturnFar(I& i) {
    const uint32_t target = i.Pop();
    const uint32_t selector = i.Pop();
    const uint32_t dropped = i.row->from == NONE ? 0 : i.From();
    i.JumpFar(static_cast<uint16_t>(selector), target);
    i.Set(SP, i.StackSize(), i.Get(SP) + dropped);
}

void ReturnFromInterrupt(I& i) {
    const uint32_t target = i.Pop();
    const uint32_t selector = i.Pop();
    const uint32_t flags = i.Pop();
    i.JumpFar(static_cast<uint16_t>(selector), target);
    // The flags come last: if the jump throws, they haven't been replaced yet.
    SetAllFlags(i, flags);
}

// LOOPNE, LOOPE, LOOP and JCXZ.
void Loop(I& i) {
    const uint32_t distance = i.From();
    const uint32_t kind = i.opcode & 3;
    uint32_t count = i.Get(CX, i.addressSize);
    bool jumps = count == 0;
    // Kinds 0 to 2 count down first, and a count of 0 wraps to the largest one. LOOPE, kind 1,
    // goes on while ZF is set, LOOPNE, kind 0, while it is clear. JCXZ, kind 3, only looks at the
    // count.
    if (kind != 3) {
        count = (count - 1) & I::Mask(i.addressSize);
        i.Set(CX, i.addressSize, count);
        jumps = count != 0 && (kind == 2 || i.Is(ZF) == (kind == 1));
    }
    if (jumps) {
        JumpBy(i, distance);
    }
}

// INC, DEC and the calls, jumps and pushes that share their opcode.
void IncreaseOrGo(I& i) {
    enum { INC, DEC, CALL, CALL_FAR, JMP, JMP_FAR, PUSH };
    // The byte form has only INC and DEC, and 7 means nothing in either form.
    if (i.reg >= CALL && (i.size == 1 || i.reg > PUSH)) {
        throw Fault{INVALID_OPCODE};
    }
    // The target and, below, the selector are read before anything is pushed, since a push may
    // overwrite the memory they lie in.
    const uint32_t value = i.To();
    const bool carry = i.Is(CF);
    uint16_t selector = 0;
    if (i.reg == CALL_FAR || i.reg == JMP_FAR) {
        selector = static_cast<uint16_t>(i.ReadMemory(i.memorySegment, i.offset + i.size, 2));
    }
    switch (i.reg) {
        case INC:
        case DEC:
            i.SetTo(i.reg == INC ? i.Add(value, 1, false) : i.Subtract(value, 1, false));
            i.SetFlags(CF, carry);
            break;
        case CALL:
            i.Push(static_cast<uint32_t>(i.p.regs.rip));
            i.Jump(value);
            break;
        case CALL_FAR:
            CallFar(i, selector, value);
            break;
        case JMP_FAR:
            i.JumpFar(selector, value);
            break;
        case JMP:
            i.Jump(value);
            break;
        default:
            i.Push(value);
    }
}

// ---- Strings ----

// False when a repeated instruction is done. Else it is to handle one element: the processor will
// execute it again.
bool TakeElement(I& i) {
    if (i.repeat == Repeat::NO) {
        return true;
    }
    // Each round handles one element and sets the instruction pointer back, so that events can be
    // taken between elements. With a count of 0 the pointer stays behind the instruction and
    // execution goes on there.
    const uint32_t count = i.Get(CX, i.addressSize);
    if (count != 0) {
        i.Set(CX, i.addressSize, count - 1);
        i.p.regs.rip = i.start;
    }
    return count != 0;
}

uint32_t Advance(I& i, int number) {
    // Returns the place from before the step. The step is the operand size, downwards when DF is
    // set.
    const uint32_t place = i.Get(number, i.addressSize);
    i.Set(number, i.addressSize, i.Is(DF) ? place - i.size : place + i.size);
    return place;
}
uint32_t ReadSource(I& i) { return i.ReadMemory(i.DataSegment(), Advance(i, SI), i.size); }
uint32_t ReadDestination(I& i) { return i.ReadMemory(ES, Advance(i, DI), i.size); }
void WriteDestination(I& i, uint32_t value) {
    i.WriteLinear(i.Linear(ES, Advance(i, DI), i.size), i.size, value);
}

void MoveString(I& i) {
    if (TakeElement(i)) {
        WriteDestination(i, ReadSource(i));
    }
}
void StoreString(I& i) {
    if (TakeElement(i)) {
        WriteDestination(i, i.From());
    }
}
void LoadString(I& i) {
    if (TakeElement(i)) {
        i.SetTo(ReadSource(i));
    }
}
// CMPS and SCAS, whose repetition also ends by what they find.
void CompareString(I& i) {
    // TakeElement sets the instruction pointer back, so the address behind the instruction is kept
    // here to end the repetition. WHILE_EQUAL ends when ZF is clear, the other kind when it is
    // set.
    const uint64_t next = i.p.regs.rip;
    if (TakeElement(i)) {
        const uint32_t value = i.row->from == NONE ? ReadSource(i) : i.From();
        i.Subtract(value, ReadDestination(i), false);
        if (i.repeat != Repeat::NO && i.Is(ZF) != (i.repeat == Repeat::WHILE_EQUAL)) {
            i.p.regs.rip = next;
        }
    }
}

// ---- Ports ----

void In(I& i) { i.SetTo(i.bus.In(static_cast<uint16_t>(i.From()), i.size, 1)); }
void Out(I& i) {
    const auto port = static_cast<uint16_t>(i.To());
    i.bus.Out(port, i.size, i.From(), false);
}
void InString(I& i) {
    // Taken before TakeElement lowers the count. It tells the bus how many elements can be asked
    // for in one go, though this call stores a single one.
    const uint32_t wanted = i.repeat == Repeat::NO ? 1 : i.Get(CX, i.addressSize);
    if (TakeElement(i)) {
        WriteDestination(i, i.bus.In(static_cast<uint16_t>(i.From()), i.size, wanted));
    }
}
void OutString(I& i) {
    if (TakeElement(i)) {
        i.bus.Out(static_cast<uint16_t>(i.To()), i.size, ReadSource(i), true);
    }
}

// ---- The system ----

void Nothing(I&) {}
void Halt(I& i) { i.p.halted = true; }
void Refuse(I&) { throw Fault{INVALID_OPCODE}; }
void Fence(I& i) {
    if (i.isMemory || i.reg < 5) {  // the state of the floating-point unit
        throw Unknown{};
    }
}
void ClearTaskSwitched(I& i) { i.p.sregs.cr0 &= ~uint64_t{8}; }

void AccessTable(I& i) {
    enum { SGDT, SIDT, LGDT, LIDT, SMSW, INVLPG = 7 };
    // Even numbers mean the GDT and odd ones the IDT. SMSW and INVLPG don't use the reference.
    kvm_dtable& table = (i.reg & 1) == 0 ? i.p.sregs.gdt : i.p.sregs.idt;
    const auto at = [&](uint32_t distance, uint32_t bytes) {
        return i.Linear(i.memorySegment, i.offset + distance, bytes);
    };
    switch (i.reg) {
        case SGDT:
        case SIDT:
            i.WriteLinear(at(0, 2), 2, table.limit);
            i.WriteLinear(at(2, 4), 4, static_cast<uint32_t>(table.base));
            break;
        case LGDT:
        case LIDT:
            table.limit = static_cast<uint16_t>(i.ReadLinear(at(0, 2), 2));
            // With 16-bit operands only 24 bits of the base are loaded.
            table.base = i.ReadLinear(at(2, 4), 4) & (i.size == 4 ? UINT32_MAX : 0xFFFFFF);
            break;
        case SMSW:
            i.Write(RM, static_cast<uint32_t>(i.p.sregs.cr0));
            break;
        case INVLPG:
            break;
        default:
            throw Unknown{};
    }
}

void AccessControlRegister(I& i) {
    kvm_sregs& all = i.p.sregs;
    // Indexed by the register field of the ModRM byte. Numbers without an entry are null and
    // fault.
    __u64* const registers[8] = {&all.cr0, nullptr, &all.cr2, &all.cr3, &all.cr4};
    __u64* const target = registers[i.reg];
    if (target == nullptr || i.isMemory) {
        throw Fault{INVALID_OPCODE};
    }
    if (i.opcode == 0x120) {
        i.Set(i.rm, 4, static_cast<uint32_t>(*target));
        return;
    }
    *target = i.Get(i.rm);
    // Paging isn't played: a write after which it is on ends as Unknown.
    if ((all.cr0 & kPaging) != 0) {
        throw Unknown{};
    }
}

void AccessMSR(I& i) {
    uint64_t value = uint64_t{i.Get(DX)} << 32 | i.Get(AX);
    const bool write = i.opcode == 0x130;
    if (!(write ? i.bus.WriteMSR(i.Get(CX), value) : i.bus.ReadMSR(i.Get(CX), &value))) {
        throw Fault{GENERAL_PROTECTION, 0};
    }
    if (!write) {
        i.Set(AX, 4, static_cast<uint32_t>(value));
        i.Set(DX, 4, static_cast<uint32_t>(value >> 32));
    }
}

void Identify(I& i) {
    uint32_t values[4] = {i.Get(AX), i.Get(BX), i.Get(CX), i.Get(DX)};
    i.bus.CPUID(values);
    // The bus takes and gives the values in this order, whatever the numbers of the registers are.
    constexpr int kOrder[] = {AX, BX, CX, DX};
    for (size_t n = 0; n < std::size(kOrder); n++) {
        i.Set(kOrder[n], 4, values[n]);
    }
}

void ReadClock(I& i) {
    const uint64_t value = i.bus.ReadTSC();
    i.Set(AX, 4, static_cast<uint32_t>(value));
    i.Set(DX, 4, static_cast<uint32_t>(value >> 32));
}

// ---- The table ---------------------------------------------------------------------------------

// Where a range holds several instructions, their opcode or ModRM byte tells which is meant.
constexpr Row kRows[] = {
    // Again at 0x08, 0x10 and so on to 0x38, for one operation each.
    {0x00, 0x01, BIT0, RM, REG, Arithmetic},
    {0x02, 0x03, BIT0, REG, RM, Arithmetic},
    {0x04, 0x05, BIT0, ACC, IMM, Arithmetic},

    {0x06, 0x06, FULL, NONE, OPSEG, Push},
    {0x07, 0x07, FULL, OPSEG, NONE, Pop},
    {0x0E, 0x0E, FULL, NONE, OPSEG, Push},
    {0x16, 0x16, FULL, NONE, OPSEG, Push},
    {0x17, 0x17, FULL, OPSEG, NONE, Pop},
    {0x1E, 0x1E, FULL, NONE, OPSEG, Push},
    {0x1F, 0x1F, FULL, OPSEG, NONE, Pop},
    {0x40, 0x4F, FULL, LOW, NONE, Increment},
    {0x50, 0x57, FULL, NONE, LOW, Push},
    {0x58, 0x5F, FULL, LOW, NONE, Pop},
    {0x60, 0x60, FULL, NONE, NONE, PushAll},
    {0x61, 0x61, FULL, NONE, NONE, PopAll},
    {0x68, 0x68, FULL, NONE, IMM, Push},
    {0x69, 0x69, FULL, REG, IMM, MultiplySigned},
    {0x6A, 0x6A, FULL, NONE, SIGNED8, Push},
    {0x6B, 0x6B, FULL, REG, SIGNED8, MultiplySigned},
    {0x6C, 0x6D, BIT0, NONE, PORT, InString},
    {0x6E, 0x6F, BIT0, PORT, NONE, OutString},
    {0x70, 0x7F, FULL, NONE, SIGNED8, JumpIf},
    {0x80, 0x82, BIT0, RM, IMM, ArithmeticImmediate},
    {0x83, 0x83, FULL, RM, SIGNED8, ArithmeticImmediate},
    {0x84, 0x85, BIT0, RM, REG, Test},
    {0x86, 0x87, BIT0, RM, REG, Exchange},
    {0x88, 0x89, BIT0, RM, REG, Move},
    {0x8A, 0x8B, BIT0, REG, RM, Move},
    {0x8C, 0x8C, FULL, RM, SEG, MoveSegment},
    {0x8D, 0x8D, FULL, REG, RM, LoadAddress},
    {0x8E, 0x8E, WORD, SEG, RM, Move},
    {0x8F, 0x8F, FULL, RM, NONE, Pop},
    {0x90, 0x97, FULL, ACC, LOW, Exchange},
    {0x98, 0x98, FULL, ACC, NONE, Widen},
    {0x99, 0x99, FULL, NONE, NONE, WidenIntoDX},
    {0x9A, 0x9A, FULL, NONE, IMM, GoFar},
    {0x9C, 0x9C, FULL, NONE, NONE, PushFlags},
    {0x9D, 0x9D, FULL, NONE, NONE, PopFlags},
    {0x9E, 0x9E, BYTE, NONE, NONE, StoreFlags},
    {0x9F, 0x9F, BYTE, NONE, NONE, LoadFlags},
    {0xA0, 0xA1, BIT0, ACC, OFFSET, Move},
    {0xA2, 0xA3, BIT0, OFFSET, ACC, Move},
    {0xA4, 0xA5, BIT0, NONE, NONE, MoveString},
    {0xA6, 0xA7, BIT0, NONE, NONE, CompareString},
    {0xA8, 0xA9, BIT0, ACC, IMM, Test},
    {0xAA, 0xAB, BIT0, NONE, ACC, StoreString},
    {0xAC, 0xAD, BIT0, ACC, NONE, LoadString},
    {0xAE, 0xAF, BIT0, NONE, ACC, CompareString},
    {0xB0, 0xB7, BYTE, LOW, IMM, Move},
    {0xB8, 0xBF, FULL, LOW, IMM, Move},
    {0xC0, 0xC1, BIT0, RM, IMM8, Shift},
    {0xC2, 0xC2, FULL, NONE, IMM16, Return},
    {0xC3, 0xC3, FULL, NONE, NONE, Return},
    {0xC4, 0xC5, FULL, REG, RM, LoadFarPointer},
    {0xC6, 0xC7, BIT0, RM, IMM, Move},
    {0xC9, 0xC9, FULL, NONE, NONE, Leave},
    {0xCA, 0xCA, FULL, NONE, IMM16, ReturnFar},
    {0xCB, 0xCB, FULL, NONE, NONE, ReturnFar},
    {0xCC, 0xCC, FULL, NONE, NONE, RaiseInterrupt},
    {0xCD, 0xCD, FULL, NONE, IMM8, RaiseInterrupt},
    {0xCF, 0xCF, FULL, NONE, NONE, ReturnFromInterrupt},
    {0xD0, 0xD1, BIT0, RM, ONE, Shift},
    {0xD2, 0xD3, BIT0, RM, COUNT, Shift},
    {0xD7, 0xD7, BYTE, ACC, NONE, Translate},
    {0xE0, 0xE3, FULL, NONE, SIGNED8, Loop},
    {0xE4, 0xE5, BIT0, ACC, IMM8, In},
    {0xE6, 0xE7, BIT0, IMM8, ACC, Out},
    {0xE8, 0xE8, FULL, NONE, IMM, Call},
    {0xE9, 0xE9, FULL, NONE, IMM, Jump},
    {0xEA, 0xEA, FULL, NONE, IMM, GoFar},
    {0xEB, 0xEB, FULL, NONE, SIGNED8, Jump},
    {0xEC, 0xED, BIT0, ACC, PORT, In},
    {0xEE, 0xEF, BIT0, PORT, ACC, Out},
    {0xF4, 0xF4, FULL, NONE, NONE, Halt},
    {0xF5, 0xF5, FULL, NONE, NONE, ComplementCarry},
    {0xF6, 0xF7, BIT0, RM, NONE, MultiplyOrDivide},
    {0xF8, 0xFD, FULL, NONE, NONE, ChangeFlag},
    {0xFE, 0xFF, BIT0, RM, NONE, IncreaseOrGo},

    {0x101, 0x101, FULL, RM, NONE, AccessTable},
    {0x106, 0x106, FULL, NONE, NONE, ClearTaskSwitched},
    {0x108, 0x109, FULL, NONE, NONE, Nothing},  // INVD, WBINVD
    {0x10B, 0x10B, FULL, NONE, NONE, Refuse},
    {0x118, 0x11F, FULL, RM, NONE, Nothing},  // hints
    {0x120, 0x120, FULL, RM, REG, AccessControlRegister},
    {0x122, 0x122, FULL, RM, REG, AccessControlRegister},
    {0x130, 0x130, FULL, NONE, NONE, AccessMSR},
    {0x131, 0x131, FULL, NONE, NONE, ReadClock},
    {0x132, 0x132, FULL, NONE, NONE, AccessMSR},
    {0x140, 0x14F, FULL, REG, RM, MoveIf},
    {0x180, 0x18F, FULL, NONE, IMM, JumpIf},
    {0x190, 0x19F, BYTE, RM, NONE, SetIf},
    {0x1A0, 0x1A0, FULL, NONE, OPSEG, Push},
    {0x1A1, 0x1A1, FULL, OPSEG, NONE, Pop},
    {0x1A2, 0x1A2, FULL, NONE, NONE, Identify},
    {0x1A3, 0x1A3, FULL, RM, REG, TestBit},
    {0x1A4, 0x1A4, FULL, RM, IMM8, ShiftDouble},
    {0x1A5, 0x1A5, FULL, RM, COUNT, ShiftDouble},
    {0x1A8, 0x1A8, FULL, NONE, OPSEG, Push},
    {0x1A9, 0x1A9, FULL, OPSEG, NONE, Pop},
    {0x1AB, 0x1AB, FULL, RM, REG, TestBit},
    {0x1AC, 0x1AC, FULL, RM, IMM8, ShiftDouble},
    {0x1AD, 0x1AD, FULL, RM, COUNT, ShiftDouble},
    {0x1AE, 0x1AE, FULL, RM, NONE, Fence},
    {0x1AF, 0x1AF, FULL, REG, RM, MultiplySigned},
    {0x1B0, 0x1B1, BIT0, RM, REG, CompareExchange},
    {0x1B2, 0x1B2, FULL, REG, RM, LoadFarPointer},
    {0x1B3, 0x1B3, FULL, RM, REG, TestBit},
    {0x1B4, 0x1B5, FULL, REG, RM, LoadFarPointer},
    {0x1B6, 0x1B7, FULL, REG, NONE, Extend},
    {0x1BA, 0x1BA, FULL, RM, IMM8, TestBit},
    {0x1BB, 0x1BB, FULL, RM, REG, TestBit},
    {0x1BC, 0x1BD, FULL, REG, RM, ScanBits},
    {0x1BE, 0x1BF, FULL, REG, NONE, Extend},
    {0x1C0, 0x1C1, BIT0, RM, REG, ExchangeAdd},
    {0x1C8, 0x1CF, FULL, LOW, NONE, SwapBytes},
};

}  // namespace

const Row* FindRow(uint32_t opcode) {
    // Built once, at the first call: one entry for each one-byte opcode and, from 0x100 on, for
    // each opcode behind 0x0F. Entries that no row covers stay null. The pointers lead into kRows,
    // so copying the array does no harm.
    static const auto rows = [] {
        std::array<const Row*, 0x200> result = {};
        for (const Row& row : kRows) {
            std::fill(&result[row.first], &result[row.last] + 1, &row);
        }
        return result;
    }();
    // The eight arithmetic operations share three rows: 0x2B is looked up as 3, and Arithmetic
    // gets the operation from the opcode itself. For 0x0E, 0x0E & 7 is 6, so it keeps its own
    // entry. The opcode must be below 0x200.
    return rows[opcode < 0x40 && (opcode & 7) < 6 ? opcode & 7 : opcode];
}

}  // namespace played
