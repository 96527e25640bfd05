// What the compiler does with each instruction of a block: the host's encoding, which operands it
// reads and writes, and how it treats the flags.
#include <algorithm>
#include <cstdlib>

#include "vmmon/soft/compiler/compilerInt.h"
#include "vmmon/soft/instructions/instructions.h"
#include "vmmon/soft/model.h"

namespace soft {

// Turns each decoded instruction into a plan: which kind of host code it becomes, with which
// opcode, digit and immediate, and which operands and flags that touches. PlanFor takes the shape
// of an instruction, its opcode and the prefixes that matter, offers it to the planners of the
// families until one accepts, and then fills in sizes, observation and locking. What nobody
// accepts keeps the default plan. FindNeededFlags goes over the plans of a whole block backwards,
// so plans_ must be complete up to count_ before it runs.
BlockCompiler::Shape BlockCompiler::ShapeOf(const Instruction& in) const {
    constexpr uint8_t kEscape = 0x0F;
    Shape shape = {};
    const uint8_t* next = source_.bytes + in.start;
    for (;; next++) {
        switch (*next) {
            case 0x66:
                shape.vectorPrefix = 0x66;
                continue;
            case 0xF0:
                shape.locked = true;
                continue;
            case 0x26:
            case 0x2E:
            case 0x36:
            case 0x3E:
            case 0x64:
            case 0x65:
            case 0x67:
            case 0xF2:
            case 0xF3:
                continue;
            default:
                break;
        }
        // The break in the switch leaves only the switch, so each byte that is no other prefix
        // gets here. In 64 bits 0x40 to 0x4F are REX prefixes and are skipped too; in 32 bits they
        // are INC and DEC, and the search ends at them.
        if (!is64Bit_ || (*next & 0xF0) != 0x40) {
            break;
        }
    }
    // If 0x66 is there as well, F3 or F2 takes its place, as it does when the processor selects a
    // vector instruction.
    if (in.repeat != Repeat::None) {
        shape.vectorPrefix = in.repeat == Repeat::WhileEqual ? 0xF3 : 0xF2;
    }
    // The planners compare with numbers that are put together here: 0F B6 gives 0x0FB6, and 0F 38
    // F0 gives 0x0F38F0, provided that HasThreeBytes accepts it.
    shape.opcode = *next == kEscape ? 0x0F00 | next[1] : *next;
    if (const uint32_t longer = shape.opcode << 8 | next[2]; HasThreeBytes(longer)) {
        shape.opcode = longer;
    }
    return shape;
}

// Whether the address of an operand in memory can be computed here.
bool BlockCompiler::IsReachable(const Instruction& in) const {
    // The margin of a page leaves room to add an offset within a page to the displacement without
    // overflowing 32 signed bits. In 32 bits, ES, SS and DS pass but CS, FS and GS don't; the
    // comparison relies on the processor's numbering, where FS and GS come last.
    return in.addressBytes != 2 && in.index != OffsetOf(kBiasRegister) &&
           in.displacement <= INT32_MAX - static_cast<int32_t>(kPageSize) &&
           (is64Bit_ || (in.segment != CS && in.segment < FS));
}

// The eight operations from ADD to CMP have their number in bits 3 to 5 of an opcode below 0x40,
// or in the digit for 0x80 to 0x83. For example, 0x2B gives 5, which is SUB, and its bit 1 makes
// the register the destination.
bool BlockCompiler::PlanArithmetic(const Instruction& in, uint32_t opcode, Plan* plan) const {
    const bool hasImmediate = (opcode & ~3u) == 0x80 || (opcode < 0x40 && (opcode & 7) >= 4);
    if (!hasImmediate && (opcode >= 0x40 || (opcode & 7) >= 6)) {
        return false;
    }
    // The test for immediates above also matches low bits 6 and 7, which are pushes and pops of
    // segments, prefixes and decimal adjustments.
    if (opcode < 0x40 && (opcode & 7) >= 6) {
        return false;
    }
    const unsigned operation = opcode < 0x40 ? opcode >> 3 : DigitOf(in);
    const bool writes = operation != kCompare;
    const bool toRegister = !hasImmediate && (opcode & 2) != 0;
    *plan = {.kind = Kind::Plain,
             .opcode = opcode,
             .readsReg = !hasImmediate,
             .writesReg = toRegister && writes,
             .readsRM = true,
             .writesRM = !toRegister && writes,
             .flagsIn = operation == 2 || operation == 3 ? FlagsIn::Carry : FlagsIn::None,
             .flagsOut = FlagsOut::All};
    if (hasImmediate) {
        // Immediates are encoded anew, as short as possible: CMP EAX, 5 may come as 0x3D with four
        // bytes and becomes 0x83 /7 with one, while 0x1000 takes 0x81 and four. An operand of 8
        // bytes gets 4 too, which the processor extends by the sign.
        const bool isShort = in.immediate == static_cast<int8_t>(in.immediate);
        plan->opcode = in.operandBytes == 1 ? 0x80 : isShort ? 0x83 : 0x81;
        plan->digit = static_cast<int8_t>(operation);
        plan->immediateBytes =
            in.operandBytes == 1 || isShort ? 1 : std::min<uint8_t>(in.operandBytes, 4);
    }
    return true;
}

// Opcodes F6 and F7.
bool BlockCompiler::PlanGroup3(const Instruction& in, uint32_t opcode, Plan* plan) const {
    // Digits 0 and 1 are both TEST and become 0. NOT, which is 2, leaves the flags alone, unlike
    // NEG, which is 3. Then come two multiplications and two divisions.
    switch (const unsigned digit = DigitOf(in); digit) {
        case 0:
        case 1:
            *plan = {.kind = Kind::Plain,
                     .opcode = opcode,
                     .digit = 0,
                     .immediateBytes = std::min<uint8_t>(in.operandBytes, 4),
                     .readsRM = true,
                     .flagsOut = FlagsOut::All};
            return true;
        case 2:
        case 3:
            *plan = {.kind = Kind::Plain,
                     .opcode = opcode,
                     .digit = static_cast<int8_t>(digit),
                     .readsRM = true,
                     .writesRM = true,
                     .flagsOut = digit == 2 ? FlagsOut::None : FlagsOut::All};
            return true;
        default:
            *plan = {.kind = digit < 6 ? Kind::MultiplyWide : Kind::Divide,
                     .opcode = opcode,
                     .digit = static_cast<int8_t>(digit),
                     .readsRM = true,
                     .flagsOut = digit < 6 ? FlagsOut::Product : FlagsOut::None};
            // Narrow operands are turned down after the plan has been written, so callers must go
            // by the result and not by what is in the plan.
            return in.operandBytes >= 4;
    }
}

// Shifts and rotates by one become those by an immediate, so D1 /4 is encoded as C1 /4 with a byte
// for the count.
bool BlockCompiler::PlanShift(const Instruction& in, uint32_t opcode, Plan* plan) const {
    const bool isDouble = opcode == 0x0FA4 || opcode == 0x0FAC;
    const bool byCL = opcode == 0xD2 || opcode == 0xD3;
    const bool byImmediate = (opcode & ~0x11u) == 0xC0 || isDouble;
    if (!byCL && !byImmediate) {
        return false;
    }
    // The processor masks counts in the same way. 32 is thus 0 for an operand of 4 bytes and
    // leaves all flags as they were, which FlagsOut::All would misstate, so such an instruction
    // gets no plan.
    const int64_t count = in.immediate & (in.operandBytes == 8 ? 63 : 31);
    if ((byImmediate && count == 0) || (byCL && in.inMemory) ||
        (isDouble && in.operandBytes == 2)) {
        return false;
    }
    // Digit 6 is a second encoding of SHL, which is 4. Digits below 4 rotate.
    const unsigned digit = DigitOf(in) == 6 ? 4 : DigitOf(in);
    // Rotates change only the carry and overflow flags, and a count in CL can be 0 and change
    // none. The other flags must come from before, so both take all flags as input.
    const bool isShift = isDouble || digit >= 4;
    *plan = {.kind = byCL ? Kind::ShiftByCL : Kind::Plain,
             .opcode = byImmediate && !isDouble ? 0xC0 | (opcode & 1) : opcode,
             .digit = static_cast<int8_t>(isDouble ? -1 : static_cast<int>(digit)),
             .immediateBytes = byImmediate,
             .readsReg = isDouble,
             .readsRM = true,
             .writesRM = true,
             .flagsIn = byCL || !isShift ? FlagsIn::All : FlagsIn::None,
             .flagsOut = FlagsOut::All};
    return true;
}

bool BlockCompiler::PlanMove(const Instruction& in, uint32_t opcode, Plan* plan) const {
    const bool extends = (opcode & ~9u) == 0x0FB6;  // MOVZX, MOVSX
    if (extends || (opcode == 0x63 && is64Bit_)) {
        // The opcode tells the width of the source: 1 byte for 0FB6 and 0FBE, 2 for 0FB7 and 0FBF,
        // and 4 for MOVSXD. As it is set here, PlanFor doesn't replace it by the operand's size.
        const uint8_t from = opcode == 0x63 ? 4 : opcode % 2 == 0 ? 1 : 2;
        *plan = {.kind = Kind::Plain,
                 .opcode = opcode,
                 .regBytes = in.operandBytes,
                 .rmBytes = from,
                 .writesReg = true,
                 .readsRM = true};
        return in.operandBytes > from || (extends && in.operandBytes == from);
    }
    // The register is also read, because it keeps its value if the condition is false.
    if ((opcode & ~0xFu) == 0x0F40) {  // CMOVcc
        *plan = {.kind = Kind::Plain,
                 .opcode = opcode,
                 .readsReg = true,
                 .writesReg = true,
                 .readsRM = true,
                 .flagsIn = FlagsIn::All};
        return true;
    }
    if ((opcode & ~0xFu) == 0x0F90) {  // SETcc
        *plan = {.kind = Kind::Plain,
                 .opcode = opcode,
                 .digit = 0,
                 .writesRM = true,
                 .flagsIn = FlagsIn::All};
        return true;
    }
    if ((opcode & ~0xFu) == 0xB0 || opcode == 0xC6 || opcode == 0xC7) {
        // A register of 8 bytes can get an immediate of 8 bytes, which C7 can't hold, so wide
        // registers have a kind of their own. In memory, C7 with 4 bytes is enough, as the sign
        // fills the rest.
        const bool isWide = !in.inMemory && in.operandBytes >= 4;
        *plan = {.kind = isWide ? Kind::MoveImmediate : Kind::Plain,
                 .opcode = in.operandBytes == 1 ? 0xC6u : 0xC7u,
                 .digit = 0,
                 .immediateBytes = std::min<uint8_t>(in.operandBytes, 4),
                 .writesRM = true};
        return true;
    }
    switch (opcode) {
        case 0x88:
        case 0x89:
        case 0x0FC3:  // MOVNTI
            *plan = {.kind = Kind::Plain,
                     .opcode = in.operandBytes == 1 ? 0x88u : 0x89u,
                     .readsReg = true,
                     .writesRM = true};
            return true;
        case 0x8A:
        case 0x8B:
            *plan = {.kind = Kind::Plain, .opcode = opcode, .writesReg = true, .readsRM = true};
            return true;
        // LEA computes an address without accessing it, so it can't fault there and nobody looks
        // at the flags. PlanFor doesn't set `observes` for this kind, so it has to be right here.
        case 0x8D:
            *plan = {.kind = Kind::Address, .observes = false};
            return in.operandBytes >= 4;
        case 0x98:
            *plan = {.kind = Kind::Extend, .observes = false};
            return true;
        case 0x99:
            *plan = {.kind = Kind::ExtendToRDX, .observes = false};
            return true;
        default:
            return false;
    }
}

bool BlockCompiler::PlanBits(const Instruction& in, uint32_t opcode, Plan* plan) const {
    // An exchange of a register with itself would have the same register as two destinations.
    const bool isSameRegister = RegisterAt(in.reg) == RegisterAt(in.rm) && !in.inMemory;
    // The short forms that exchange RAX with another register become the general one.
    if (opcode > 0x90 && opcode < 0x98) {
        *plan = {.kind = Kind::Plain,
                 .opcode = 0x87,
                 .readsReg = true,
                 .writesReg = true,
                 .readsRM = true,
                 .writesRM = true};
        return !isSameRegister;
    }
    if ((opcode & ~7u) == 0x0FC8) {
        *plan = {.kind = Kind::SwapBytes, .observes = false};
        return in.operandBytes >= 4;
    }
    switch (opcode) {
        // With REX.B this byte exchanges RAX and R8, and with F3 it is PAUSE. Neither is planned
        // as nothing.
        case 0x90:
            *plan = {.kind = Kind::Nothing, .observes = false};
            return in.rm == OffsetOf(RAX) && in.repeat != Repeat::WhileEqual;
        case 0x86:
        case 0x87:
        case 0x0FC0:
        case 0x0FC1:
            *plan = {.kind = Kind::Plain,
                     .opcode = opcode,
                     .readsReg = true,
                     .writesReg = true,
                     .readsRM = true,
                     .writesRM = true,
                     .flagsOut = opcode >= 0x0FC0 ? FlagsOut::All : FlagsOut::None};
            return !isSameRegister;
        case 0x0FB0:
        case 0x0FB1:
            *plan = {.kind = Kind::CompareAndExchange, .opcode = opcode, .flagsOut = FlagsOut::All};
            return in.inMemory && in.operandBytes != 2;
        // A bit number in a register isn't cut to the size of an operand in memory: bit 100 with
        // operands of 4 bytes is bit 4 of the word at offset 12. Hence the stricter condition for
        // memory here than for the immediate form below.
        case 0x0FA3:
        case 0x0FAB:
        case 0x0FB3:
        case 0x0FBB:
            *plan = {.kind = Kind::Bits,
                     .opcode = opcode,
                     .readsReg = true,
                     .readsRM = true,
                     .writesRM = opcode != 0x0FA3,
                     .flagsOut = FlagsOut::One};
            return !in.inMemory || (in.operandBytes >= 4 && in.addressBytes == 8);
        case 0x0FBA:
            *plan = {.kind = Kind::Bits,
                     .opcode = opcode,
                     .digit = static_cast<int8_t>(DigitOf(in)),
                     .immediateBytes = 1,
                     .readsRM = true,
                     .writesRM = DigitOf(in) != 4,
                     .flagsOut = FlagsOut::One};
            return true;
        // The F3 belongs to the opcode of POPCNT, so it is part of the number.
        case 0x0FB8:
            *plan = {.kind = Kind::Plain,
                     .opcode = 0xF30FB8,
                     .writesReg = true,
                     .readsRM = true,
                     .flagsOut = FlagsOut::All};
            return true;
        // CRC32 reads the sum so far from the register and writes the new one there, in at least 4
        // bytes. The source has its own width.
        case 0x0F38F0:
        case 0x0F38F1:
            *plan = {.kind = Kind::Plain,
                     .opcode = WithPrefix(0xF2, opcode),
                     .regBytes = std::max<uint8_t>(in.operandBytes, 4),
                     .rmBytes = opcode == 0x0F38F0 ? uint8_t{1} : in.operandBytes,
                     .readsReg = true,
                     .writesReg = true,
                     .readsRM = true};
            return opcode == 0x0F38F0 || in.operandBytes != 2;
        case 0x0FC7:
            *plan = {.kind = Kind::CompareAndExchange16, .flagsOut = FlagsOut::One};
            return DigitOf(in) == 1 && in.inMemory && in.operandBytes == 8 &&
                   (cpu_.mode.missing & kFeatureCMPXCHG16B) == 0;
        case 0x0FBC:
        case 0x0FBD:
            *plan = {.kind = Kind::BitScan,
                     .opcode = opcode,
                     .readsRM = true,
                     .flagsOut = FlagsOut::One};
            return in.operandBytes >= 4;
        default:
            return false;
    }
}

// Conditional jumps are the only kind here that keeps the opcode, for its condition, and that
// needs the flags.
bool BlockCompiler::PlanBranch(const Instruction& in, uint32_t opcode, Plan* plan) const {
    constexpr int64_t kFarthest = INT32_MAX - 2 * int64_t{kPageSize};
    if ((opcode & ~0xFu) == 0x70 || (opcode & ~0xFu) == 0x0F80) {
        *plan = {.kind = Kind::JumpIf, .opcode = opcode, .flagsIn = FlagsIn::All};
    } else if ((opcode & ~7u) == 0x50) {
        *plan = {.kind = Kind::Push};
    } else if ((opcode & ~7u) == 0x58) {
        *plan = {.kind = Kind::Pop};
    } else if (opcode == 0x68 || opcode == 0x6A) {
        *plan = {.kind = Kind::PushImmediate};
    } else if (opcode == 0xC9) {
        *plan = {.kind = Kind::Leave};
    } else if (opcode == 0xC2 || opcode == 0xC3) {
        *plan = {.kind = Kind::Return};
    } else if (opcode == 0xE8) {
        *plan = {.kind = Kind::CallRelative};
    } else if (opcode == 0xE9 || opcode == 0xEB) {
        *plan = {.kind = Kind::Jump};
    } else if (opcode == 0xFF && (DigitOf(in) == 2 || DigitOf(in) == 4)) {
        *plan = {.kind = DigitOf(in) == 2 ? Kind::CallOperand : Kind::JumpToOperand};
    } else {
        return false;
    }
    // This holds for all the kinds above: operands have the natural size of the mode, so a push of
    // 2 bytes gets no plan, and immediates stay two pages clear of the limits of 32 bits.
    return in.operandBytes == (is64Bit_ ? 8 : 4) && std::abs(in.immediate) < kFarthest;
}

BlockCompiler::Plan BlockCompiler::PlanFor(const Instruction& in) const {
    constexpr uint32_t kPushFlags = 0x9C;
    constexpr uint32_t kClearInterrupts = 0xFA;
    constexpr uint32_t kSetInterrupts = 0xFB;
    const Shape shape = ShapeOf(in);
    const uint32_t opcode = shape.opcode;
    // As this comes first, no case below has to deal with an address that can't be computed.
    if (IsRefused(in) || (in.inMemory && !IsReachable(in))) {
        return {};
    }
    if (opcode == 0x0F0D || (opcode & ~7u) == 0x0F18) {
        return {.kind = Kind::Nothing, .observes = false};
    }
    // The lowest bit, which tells bytes from larger operands, is dropped, so 0xA5 becomes 0xA4.
    if (const uint32_t string = opcode & ~1u;
        (string == 0xA4 || string == 0xAA || string == 0xAC) && in.repeat == Repeat::None) {
        const bool hasPlainSource = is64Bit_ || (in.segment != CS && in.segment < FS);
        return {.kind = hasPlainSource && in.addressBytes == (is64Bit_ ? 8 : 4) ? Kind::String
                                                                                : Kind::Call,
                .opcode = string};
    }
    if (opcode == kClearInterrupts && !isUser_) {
        return {.kind = Kind::ClearInterrupts};
    }
    // The processor holds interrupts back until the instruction after STI is done. At the end of a
    // block there is no such instruction, so STI isn't given this kind there.
    if (opcode == kSetInterrupts && !isUser_ && in.end != source_.length) {
        return {.kind = Kind::SetInterrupts};
    }
    if (opcode == kPushFlags && in.operandBytes == 8) {
        return {.kind = Kind::PushFlags};
    }
    Plan plan;
    // A planner that says no may have written to the plan already. That does no harm, because each
    // of these five assigns the whole plan before it says yes.
    bool known = PlanArithmetic(in, opcode, &plan) || PlanMove(in, opcode, &plan) ||
                 PlanShift(in, opcode, &plan) || PlanBits(in, opcode, &plan) ||
                 PlanBranch(in, opcode, &plan);
    if (!known) {
        const bool isWide = opcode == 0xFF || opcode == 0xF7 || (opcode & 1) != 0;
        if (opcode == 0xF6 || opcode == 0xF7) {
            known = PlanGroup3(in, opcode, &plan);
        } else if (((opcode == 0xFE || opcode == 0xFF) && DigitOf(in) < 2) ||
                   ((opcode & ~0xFu) == 0x40 && !is64Bit_)) {  // INC, DEC
            // For 0x40 to 0x4F the operation is in bit 3: 0x4B gives 1, DEC, and becomes FF /1,
            // since its own byte would be a REX prefix on a 64-bit host. Both operations preserve
            // the carry, so they need it as input.
            const unsigned digit = opcode >= 0xFE ? DigitOf(in) : opcode >> 3 & 1;
            plan = {.kind = Kind::Plain,
                    .opcode = opcode == 0xFE ? 0xFEu : 0xFFu,
                    .digit = static_cast<int8_t>(digit),
                    .readsRM = true,
                    .writesRM = true,
                    .flagsIn = FlagsIn::Carry,
                    .flagsOut = FlagsOut::All};
            known = true;
        } else if (opcode == 0x84 || opcode == 0x85) {  // TEST
            plan = {.kind = Kind::Plain,
                    .opcode = opcode,
                    .readsReg = true,
                    .readsRM = true,
                    .flagsOut = FlagsOut::All};
            known = true;
        } else if (opcode == 0xA8 || opcode == 0xA9) {
            plan = {.kind = Kind::Plain,
                    .opcode = isWide ? 0xF7u : 0xF6u,
                    .digit = 0,
                    .immediateBytes = std::min<uint8_t>(in.operandBytes, 4),
                    .readsRM = true,
                    .flagsOut = FlagsOut::All};
            known = true;
        } else if (opcode == 0x0FAF || opcode == 0x69 || opcode == 0x6B) {  // IMUL
            const bool hasImmediate = opcode != 0x0FAF;
            const bool isShort = opcode == 0x6B;
            plan = {.kind = Kind::Plain,
                    .opcode = opcode,
                    .immediateBytes = !hasImmediate ? uint8_t{0}
                                      : isShort     ? uint8_t{1}
                                                    : std::min<uint8_t>(in.operandBytes, 4),
                    .readsReg = !hasImmediate,
                    .writesReg = true,
                    .readsRM = true,
                    .flagsOut = FlagsOut::Product};
            known = true;
        } else {
            known = PlanVector(in, shape, &plan);
        }
    }
    if (!known) {
        return {};
    }
    // Sizes that are still 0 are the operand's. An access to memory can fault, which exposes the
    // flags from before it, and an instruction that sets a single flag leaves the others to its
    // predecessors.
    if (plan.kind == Kind::Plain || plan.kind == Kind::ShiftByCL || plan.kind == Kind::Bits) {
        plan.regBytes = plan.regBytes != 0 ? plan.regBytes : in.operandBytes;
        plan.rmBytes = plan.rmBytes != 0 ? plan.rmBytes : in.operandBytes;
        plan.observes = in.inMemory || plan.flagsOut == FlagsOut::One;
    }
    // The processor locks XCHG with memory even without the prefix.
    const bool exchanges = opcode == 0x86 || opcode == 0x87;
    plan.locked = in.inMemory && (shape.locked || exchanges);
    return plan;
}

// From the end backwards: somebody may look at the flags in the record unless an instruction
// computes all of them anew before that.
void BlockCompiler::FindNeededFlags() {
    bool needed = true;
    for (size_t i = count_; i-- != 0;) {
        const Plan& plan = plans_[i];
        // This is about the flags after instruction i, so it is stored before plan i changes the
        // answer. With two ADDs of registers and a JNZ, the second ADD must keep its flags for the
        // jump, and those of the first aren't needed.
        flagsNeeded_[i] = needed;
        const bool replaces = plan.flagsOut == FlagsOut::All || plan.flagsOut == FlagsOut::Product;
        // Input counts more than replacement: ADC computes all flags anew, yet what precedes it
        // must still leave the carry.
        needed = plan.observes || plan.flagsIn != FlagsIn::None || (needed && !replaces);
    }
}

}  // namespace soft
