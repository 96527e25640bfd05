/*
 * Executes one x86 instruction against the processor's registers and the bus. Run gathers prefixes
 * and the opcode, looks up the table row, decodes a ModRM byte if an operand needs one, and calls
 * the row's function, which gets and stores operands through Read and Write. Memory operands pass
 * through Linear for the segment check and then through ReadLinear or WriteLinear to the bus.
 * Trouble leaves as a thrown Fault, Unknown or Again, and nothing here takes back registers
 * already changed, such as the instruction pointer that Fetch moves.
 */
#include "monitor/playedInstruction.h"

#include <initializer_list>

namespace played {

// ---- Memory and segments ----

uint32_t Instruction::Linear(int number, uint32_t place, uint32_t bytes) {
    const kvm_segment& from = SegmentAt(number);
    // The first comparison with the limit keeps the subtraction from wrapping. With limit 0xFFFF
    // and place 0xFFFE, two bytes pass (1 > 1 is false) and four fault (3 > 1).
    if (from.unusable != 0 || place > from.limit || bytes - 1 > from.limit - place) {
        throw Fault{number == SS ? STACK_FAULT : GENERAL_PROTECTION, 0};
    }
    return static_cast<uint32_t>(from.base) + place;
}

uint32_t Instruction::ReadLinear(uint32_t address, uint32_t bytes) {
    // The bus gets no access that crosses a page. Four bytes at 0xFFE would end at 0x1002, so they
    // are read singly, lowest first.
    if (address % kPage + bytes <= kPage) {
        return bus.Read(address, bytes);
    }
    uint32_t value = 0;
    for (uint32_t i = 0; i < bytes; i++) {
        value |= bus.Read(address + i, 1) << 8 * i;
    }
    return value;
}

void Instruction::WriteLinear(uint32_t address, uint32_t bytes, uint32_t value) {
    if (address % kPage + bytes <= kPage) {
        // Masked because callers may pass more than fits, as Push does with 32-bit flags when size
        // is 2.
        bus.Write(address, bytes, value & Mask(bytes));
        return;
    }
    for (uint32_t i = 0; i < bytes; i++) {
        bus.Write(address + i, 1, value >> 8 * i & 0xFF);
    }
}

uint32_t Instruction::Fetch(uint32_t bytes) {
    const uint32_t value = ReadMemory(CS, static_cast<uint32_t>(p.regs.rip), bytes);
    // Moved after the read, so a fault leaves the pointer at the bytes that could not be fetched.
    p.regs.rip = static_cast<uint32_t>(p.regs.rip + bytes);
    return value;
}

void Instruction::Push(uint32_t value) {
    const uint32_t stackSize = StackSize();
    // The item is as wide as the operand, but the pointer wraps by the stack's own width: on a
    // 16-bit stack, SP 0 less 2 becomes 0xFFFE. SP is stored last, so a faulting push leaves it
    // alone.
    const uint32_t top = (Get(SP) - size) & Mask(stackSize);
    WriteLinear(Linear(SS, top, size), size, value);
    Set(SP, stackSize, top);
}

uint32_t Instruction::Pop() {
    const uint32_t stackSize = StackSize();
    const uint32_t value = ReadMemory(SS, Get(SP, stackSize), size);
    Set(SP, stackSize, Get(SP) + size);
    return value;
}

void Instruction::LoadSegment(int number, uint16_t selector) {
    kvm_segment& target = SegmentAt(number);
    // Loading SS sets the shadow, in either mode, and other loads keep what is there.
    p.shadow = p.shadow || number == SS;
    if (!IsProtected()) {
        target.selector = selector;
        // Limit and attributes stay as they were; selector 0x1234 gives base 0x12340.
        target.base = selector * 16u;
        return;
    }
    // A null selector (0 to 3) may be loaded into a data segment. The fault comes from Linear when
    // the segment is used.
    if (selector < 4 && number != CS && number != SS) {
        target = {};
        target.unusable = 1;
        return;
    }
    if ((selector & 7) != 0) {  // a local table or another privilege level
        throw Unknown{};
    }
    // The descriptor's last byte must lie within the table: with limit 0x17, selector 0x10 fits
    // and 0x18 faults. A null selector gets here for CS and SS.
    if (selector == 0 || selector + 7 > p.sregs.gdt.limit) {
        throw Fault{GENERAL_PROTECTION, selector};
    }
    const uint32_t low = ReadLinear(static_cast<uint32_t>(p.sregs.gdt.base) + selector, 4);
    const uint32_t high = ReadLinear(static_cast<uint32_t>(p.sregs.gdt.base) + selector + 4, 4);
    const auto bits = [&](int first, uint32_t mask) {
        return static_cast<uint8_t>(high >> first & mask);
    };
    const bool isCode = bits(11, 1) != 0;
    if (bits(12, 1) == 0 || (number == CS && !isCode) || (number == SS && isCode)) {
        throw Fault{GENERAL_PROTECTION, selector};
    }
    if (bits(15, 1) == 0) {
        throw Fault{number == SS ? STACK_FAULT : NOT_PRESENT, selector};
    }
    // Nothing below throws, so a refused load leaves the old segment in place.
    target = {};
    target.selector = selector;
    // Base and limit lie scattered over both halves: low 0x5678FFFF and high 0x12CF9B34 give base
    // 0x12345678 and limit 0xFFFFF.
    target.base = low >> 16 | (high & 0xFF) << 16 | (high & 0xFF000000);
    target.limit = (low & 0xFFFF) | (high & 0xF0000);
    // The accessed bit is set in this copy, not in the descriptor in memory.
    target.type = bits(8, 15) | 1;  // accessed
    target.s = 1;
    target.dpl = bits(13, 3);
    target.present = 1;
    target.avl = bits(20, 1);
    target.db = bits(22, 1);
    target.g = bits(23, 1);
    if (target.g != 0) {
        // Linear compares bytes, so a limit in pages is converted: 0xFFFFF becomes 0xFFFFFFFF.
        target.limit = target.limit << 12 | 0xFFF;
    }
}

// ---- Operands ----

void Instruction::AddDisplacement(uint32_t mode, uint32_t longSize) {
    if (mode == 1) {
        // The sign is extended and the sum wraps, so 0xFE subtracts 2.
        offset += static_cast<uint32_t>(static_cast<int8_t>(Fetch(1)));
    } else if (mode == 2) {
        offset += Fetch(longSize);
    }
}

void Instruction::DecodeAddress16(uint32_t mode) {
    constexpr int kNone = -1;
    constexpr int kPairs[8][2] = {{BX, SI},    {BX, DI},    {BP, SI},    {BP, DI},
                                  {SI, kNone}, {DI, kNone}, {BP, kNone}, {BX, kNone}};
    // In place of BP without displacement, this encoding means a bare 16-bit address, in DS unless
    // a prefix says otherwise.
    if (mode == 0 && rm == 6) {
        offset = Fetch(2);
        return;
    }
    const auto& [base, index] = kPairs[rm];
    memorySegment = base == BP ? SS : DS;
    offset = Get(base) + (index == kNone ? 0 : Get(index));
    AddDisplacement(mode, 2);
    // Drops the registers' upper halves and wraps within 64 KB: 0xFFFF + 2 is 1.
    offset &= 0xFFFF;
}

void Instruction::DecodeAddress32(uint32_t mode) {
    int base = rm;
    // The number of SP announces a second byte with scale, index and base: 0x8B means BX + CX * 4.
    // As an index, SP's number means none.
    if (rm == SP) {
        const uint32_t sib = Fetch(1);
        const int index = static_cast<int>(sib >> 3 & 7);
        offset = index == SP ? 0 : Get(index) << (sib >> 6);
        base = static_cast<int>(sib & 7);
    }
    // Mode 0 with BP's number has no base register but a 32-bit displacement, added to the index
    // if there is one.
    if (mode == 0 && base == BP) {
        offset += Fetch(4);
        return;
    }
    memorySegment = base == SP || base == BP ? SS : DS;
    offset += Get(base);
    AddDisplacement(mode, 4);
}

void Instruction::DecodeModRM() {
    const uint32_t byte = Fetch(1);
    reg = static_cast<int>(byte >> 3 & 7);
    rm = static_cast<int>(byte & 7);
    isMemory = byte < 0xC0;
    if (isMemory && addressSize == 2) {
        DecodeAddress16(byte >> 6);
    } else if (isMemory) {
        DecodeAddress32(byte >> 6);
    }
    // A prefix also overrides the SS that BP and SP bases imply.
    memorySegment = segment >= 0 ? segment : memorySegment;
}

// Immediates and OFFSET addresses are fetched from the instruction at this moment, so a row's
// function must read them once and in the order of their bytes.
uint32_t Instruction::Read(At place) {
    switch (place) {
        case RM:
            if (!isMemory) {
                return Get(rm, size);
            }
            return seen = ReadMemory(memorySegment, offset, size);
        case REG:
            return Get(reg, size);
        case SEG:
            return SegmentAt(reg).selector;
        case LOW:
            return Get(opcode & 7, size);
        case OPSEG:
            return SegmentAt(opcode >> 3 & 7).selector;
        case ACC:
            return Get(AX, size);
        case COUNT:
            return Get(CX, 1);
        case PORT:
            return Get(DX, 2);
        case ONE:
            return 1;
        case IMM:
            return Fetch(size);
        case SIGNED8:
            return static_cast<uint32_t>(static_cast<int8_t>(Fetch(1))) & Mask(size);
        case IMM8:
            return Fetch(1);
        case IMM16:
            return Fetch(2);
        case OFFSET:
            return ReadMemory(DataSegment(), Fetch(addressSize), size);
        case NONE:
            break;
    }
    throw Unknown{};
}

void Instruction::Write(At place, uint32_t value) {
    switch (place) {
        case RM:
            // A locked write within one page succeeds if memory still holds what Read stored in
            // seen, so Read must come first. Otherwise Again is thrown and memory is left as the
            // other processor made it.
            if (!isMemory) {
                Set(rm, size, value);
            } else if (const uint32_t address = Linear(memorySegment, offset, size);
                       !locked || address % kPage + size > kPage) {
                WriteLinear(address, size, value);
            } else if (!bus.Replace(address, size, seen, value & Mask(size))) {
                throw Again{};
            }
            break;
        case REG:
            Set(reg, size, value);
            break;
        case SEG:
            LoadSegment(reg, static_cast<uint16_t>(value));
            break;
        case LOW:
            Set(opcode & 7, size, value);
            break;
        case OPSEG:
            LoadSegment(opcode >> 3 & 7, static_cast<uint16_t>(value));
            break;
        case ACC:
            Set(AX, size, value);
            break;
        case OFFSET:
            WriteLinear(Linear(DataSegment(), Fetch(addressSize), size), size, value);
            break;
        default:
            throw Unknown{};
    }
}

// ---- Interrupts ----

void Instruction::Deliver(uint8_t vector, int errorCode) {
    const auto flags = static_cast<uint32_t>(p.regs.rflags);
    const auto table = static_cast<uint32_t>(p.sregs.idt.base);
    const uint32_t entryBytes = IsProtected() ? 8 : 4;
    if (vector * entryBytes + entryBytes - 1 > p.sregs.idt.limit) {
        // The error code names the table entry, with bit 1 marking the interrupt table: vector 13
        // gives 0x6A.
        throw Fault{GENERAL_PROTECTION, vector * 8 + 2};
    }
    const uint32_t low = ReadLinear(table + vector * entryBytes, 4);
    uint32_t target = low & 0xFFFF;
    bool masksInterrupts = true;
    // Push and Jump go by size, so it now follows the gate and no longer the interrupted
    // instruction.
    size = 2;
    if (IsProtected()) {
        const uint32_t high = ReadLinear(table + vector * 8u + 4, 4);
        const uint32_t type = high >> 8 & 0x1F;
        if ((high & 0x8000) == 0) {
            throw Fault{NOT_PRESENT, vector * 8 + 2};
        }
        // Types 6, 7, 14 and 15 pass. Bit 3 then selects 32 bits, and a clear bit 0 an interrupt
        // gate, which masks interrupts.
        if ((type & 0x16) != 6) {  // neither an interrupt nor a trap gate
            throw Unknown{};
        }
        size = (type & 8) != 0 ? 4 : 2;
        target |= size == 4 ? high & 0xFFFF0000 : 0;
        masksInterrupts = (type & 1) == 0;
    }
    Push(flags);
    Push(SegmentAt(CS).selector);
    Push(static_cast<uint32_t>(p.regs.rip));
    if (errorCode >= 0 && IsProtected()) {
        Push(static_cast<uint32_t>(errorCode));
    }
    // Changed after the push, so the saved flags still hold the old TF and IF for the return.
    SetFlags(TF | RF, false);
    SetFlags(IF, Is(IF) && !masksInterrupts);
    JumpFar(static_cast<uint16_t>(low >> 16), target);
    p.halted = false;
}

// ---- Decoding ----

bool Instruction::TakePrefix() {
    switch (opcode) {
        case 0x26:
        case 0x2E:
        case 0x36:
        case 0x3E:
            // Bits 3 and 4 number the segment: 0x26 gives 0 (ES), 0x3E gives 3 (DS).
            segment = static_cast<int>(opcode >> 3 & 3);
            return true;
        case 0x64:
        case 0x65:
            segment = static_cast<int>(opcode & 7);
            return true;
        case 0x66:
            // Derived from the code segment instead of toggled, so a repeated prefix changes
            // nothing more.
            size = SegmentAt(CS).db != 0 ? 2 : 4;
            return true;
        case 0x67:
            addressSize = SegmentAt(CS).db != 0 ? 2 : 4;
            return true;
        case 0xF0:
            locked = true;
            return true;
        case 0xF2:
        case 0xF3:
            repeat = opcode == 0xF3 ? Repeat::WHILE_EQUAL : Repeat::WHILE_DIFFERENT;
            return true;
        default:
            return false;
    }
}

void Instruction::Run() {
    size = addressSize = SegmentAt(CS).db != 0 ? 4 : 2;
    do {
        opcode = Fetch(1);
    } while (TakePrefix());
    if (opcode == 0x0F) {
        opcode = 0x100 | Fetch(1);
    }
    row = FindRow(opcode);
    if (row == nullptr) {
        throw Unknown{};
    }
    // Comes after the prefixes, so a fixed operand size wins over 0x66.
    if (row->size == BYTE || (row->size == BIT0 && (opcode & 1) == 0)) {
        size = 1;
    } else if (row->size == WORD) {
        size = 2;
    }
    // The ModRM byte is decoded once, even if both operands are in it, and before the row's
    // function runs, because immediates follow it and its displacement.
    for (const At place : {row->to, row->from}) {
        if (place == RM || place == REG || place == SEG) {
            DecodeModRM();
            break;
        }
    }
    row->run(*this);
}

}  // namespace played
