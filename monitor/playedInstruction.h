// The parts of the played processor: an instruction while it is executed (playedInstruction.cc),
// and the table of all instructions (playedInstructionSet.cc).
#pragma once

#include <cstdint>

#include "monitor/playedProcessor.h"

namespace played {

enum Flag : uint32_t {
    CF = 0x1,
    PF = 0x4,
    AF = 0x10,
    ZF = 0x40,
    SF = 0x80,
    TF = 0x100,
    IF = 0x200,
    DF = 0x400,
    OF = 0x800,
    RF = 0x10000,
    VM = 0x20000,
};
constexpr uint32_t kChangeableFlags = 0x247FD5;  // by POPF and IRET

// Registers in the order in which instructions number them.
enum General { AX, CX, DX, BX, SP, BP, SI, DI };
constexpr __u64 kvm_regs::*kGeneral[] = {&kvm_regs::rax, &kvm_regs::rcx, &kvm_regs::rdx,
                                         &kvm_regs::rbx, &kvm_regs::rsp, &kvm_regs::rbp,
                                         &kvm_regs::rsi, &kvm_regs::rdi};
enum Segment { ES, CS, SS, DS, FS, GS };
constexpr kvm_segment kvm_sregs::*kSegments[] = {&kvm_sregs::es, &kvm_sregs::cs, &kvm_sregs::ss,
                                                 &kvm_sregs::ds, &kvm_sregs::fs, &kvm_sregs::gs};

constexpr uint64_t kProtectedMode = 0x1;  // of CR0
constexpr uint64_t kPaging = 0x80000000;
constexpr uint32_t kPage = 4096;

enum Vector : uint8_t {
    DIVIDE_ERROR = 0,
    BREAKPOINT = 3,
    INVALID_OPCODE = 6,
    DOUBLE_FAULT = 8,
    NOT_PRESENT = 11,
    STACK_FAULT = 12,
    GENERAL_PROTECTION = 13,
};

// Thrown by instructions.
struct Fault {
    uint8_t vector;
    int errorCode = -1;  // -1: none
};
struct Unknown {};
struct Again {};  // another processor was faster

// ---- The table ---------------------------------------------------------------------------------

// Where an instruction finds an operand.
enum class At : uint8_t {
    NONE,
    RM,       // the register or memory of the ModRM byte
    REG,      // the other register that the byte names
    SEG,      // the same as a segment register
    LOW,      // the register in the opcode's lowest three bits
    OPSEG,    // the segment register in the three bits above them
    ACC,      // AL, AX or EAX
    COUNT,    // CL
    PORT,     // DX
    ONE,      // the number
    IMM,      // in the instruction, as long as the other operand
    SIGNED8,  // the same, but one byte
    IMM8,     // one byte without a sign
    IMM16,    // two bytes
    OFFSET,   // memory, whose address stands in the instruction
};
enum class Size : uint8_t {
    BYTE,
    WORD,
    FULL,  // two or four bytes, by mode and prefix
    BIT0,  // BYTE or FULL, by the opcode's lowest bit
};
using enum At;
using enum Size;

class Instruction;
using I = Instruction;

struct Row {
    uint16_t first;  // opcodes; 0x100 and above: behind 0x0F
    uint16_t last;
    Size size;
    At to;
    At from;
    void (*run)(I& i);
};
const Row* FindRow(uint32_t opcode);

enum class Repeat : uint8_t { NO, WHILE_EQUAL, WHILE_DIFFERENT };

class Instruction {
  public:
    Instruction(PlayedProcessor* processor, PlayedBus* newBus)
        : p(*processor), bus(*newBus), start(static_cast<uint32_t>(p.regs.rip)) {}
    void Run();

    // ---- Registers ----
    uint32_t Get(int number) const { return static_cast<uint32_t>(p.regs.*kGeneral[number]); }
    uint32_t Get(int number, uint32_t bytes) const {
        return bytes == 1 && number >= 4 ? Get(number - 4) >> 8 & 0xFF : Get(number) & Mask(bytes);
    }
    void Set(int number, uint32_t bytes, uint32_t value) {
        const int shift = bytes == 1 && number >= 4 ? 8 : 0;
        __u64& whole = p.regs.*kGeneral[shift == 8 ? number - 4 : number];
        const uint32_t mask = Mask(bytes) << shift;
        whole = (static_cast<uint32_t>(whole) & ~mask) | (value << shift & mask);
    }
    kvm_segment& SegmentAt(int number) { return p.sregs.*kSegments[number]; }
    void LoadSegment(int number, uint16_t selector);
    uint32_t StackSize() { return SegmentAt(SS).db != 0 ? 4 : 2; }  // of the stack pointer
    int DataSegment() const { return segment >= 0 ? segment : DS; }
    bool IsProtected() const { return (p.sregs.cr0 & kProtectedMode) != 0; }
    bool Is(uint32_t flags) const { return (p.regs.rflags & flags) != 0; }
    void SetFlags(uint32_t flags, bool on) {
        p.regs.rflags = on ? p.regs.rflags | flags : p.regs.rflags & ~uint64_t{flags};
    }
    bool IsTrue(uint32_t condition) const;

    // ---- Memory ----
    uint32_t Linear(int segment, uint32_t offset, uint32_t bytes);
    uint32_t ReadLinear(uint32_t address, uint32_t bytes);
    void WriteLinear(uint32_t address, uint32_t bytes, uint32_t value);
    uint32_t ReadMemory(int segment, uint32_t offset, uint32_t bytes) {
        return ReadLinear(Linear(segment, offset, bytes), bytes);
    }
    uint32_t Fetch(uint32_t bytes);
    void Push(uint32_t value);
    uint32_t Pop();

    // ---- Operands ----
    uint32_t Read(At place);
    void Write(At place, uint32_t value);
    uint32_t From() { return Read(row->from); }
    uint32_t To() { return Read(row->to); }
    void SetTo(uint32_t value) { Write(row->to, value); }
    uint32_t Bits() const { return size * 8; }
    uint32_t Top() const { return 1u << (Bits() - 1); }
    static uint32_t Mask(uint32_t bytes) { return UINT32_MAX >> (32 - 8 * bytes); }
    int32_t Signed(uint32_t value) const {
        return static_cast<int32_t>(value << (32 - Bits())) >> (32 - Bits());
    }

    // ---- Control ----
    void Jump(uint32_t offset) { p.regs.rip = offset & Mask(size); }
    void JumpFar(uint16_t selector, uint32_t offset) {
        LoadSegment(CS, selector);
        Jump(offset);
    }
    void Deliver(uint8_t vector, int errorCode);

    // ---- Arithmetic ----
    void SetResultFlags(uint32_t result);
    uint32_t Add(uint32_t a, uint32_t b, bool carry);
    uint32_t Subtract(uint32_t a, uint32_t b, bool borrow);
    uint32_t Logic(uint32_t result);
    uint32_t Calculate(uint32_t operation, uint32_t a, uint32_t b);
    uint32_t Shift(uint32_t kind, uint32_t value, uint32_t count);

    PlayedProcessor& p;
    PlayedBus& bus;
    const uint32_t start;  // instruction pointer
    const Row* row = nullptr;
    uint32_t opcode = 0;
    uint32_t size = 0;  // of the operands
    uint32_t addressSize = 0;
    int segment = -1;  // by prefix
    Repeat repeat = Repeat::NO;
    bool locked = false;

    // Of the ModRM byte.
    bool isMemory = false;
    int reg = 0;
    int rm = 0;
    int memorySegment = DS;
    uint32_t offset = 0;  // in the segment
    uint32_t seen = 0;    // what stood in memory when it was read

  private:
    bool TakePrefix();
    void DecodeModRM();
    void DecodeAddress16(uint32_t mode);
    void DecodeAddress32(uint32_t mode);
    void AddDisplacement(uint32_t mode, uint32_t longSize);
};

}  // namespace played
