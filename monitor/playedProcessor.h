// For tests: a processor that executes guest code, one instruction at a time.
//
// It knows the integer instructions of real mode and of 32-bit protected mode, without paging and
// with everything at privilege level 0. Its state are the records in which KVM tells a processor's.
#pragma once

#include <cstdint>

#include "vmmon/kvm.h"

// What stands around the processor. Sizes are in bytes: 1, 2 or 4. A call may throw: the
// instruction is then undone, and the next step executes it again.
class PlayedBus {
  public:
    virtual ~PlayedBus() = default;

    // Physical memory, within a page.
    virtual uint32_t Read(uint32_t address, uint32_t size) = 0;
    virtual void Write(uint32_t address, uint32_t size, uint32_t value) = 0;
    // Writes unless the memory has changed since `expected` was read there; false if it has.
    virtual bool Replace(uint32_t address, uint32_t size, uint32_t expected, uint32_t value) = 0;

    // `wanted` more elements follow at once, this one included.
    virtual uint32_t In(uint16_t port, uint32_t size, uint32_t wanted) = 0;
    virtual void Out(uint16_t port, uint32_t size, uint32_t value, bool isString) = 0;

    virtual uint64_t ReadTSC() = 0;
    // False when there is no such register.
    virtual bool ReadMSR(uint32_t number, uint64_t* value) = 0;
    virtual bool WriteMSR(uint32_t number, uint64_t value) = 0;
    // `registers`: EAX, EBX, ECX and EDX; EAX and ECX name the leaf.
    virtual void CPUID(uint32_t* registers) = 0;
};

enum class PlayedStep {
    Done,
    Shutdown,  // a fault that couldn't be delivered
    Unknown,   // an instruction, or a part of the architecture, that isn't played
};

struct PlayedProcessor {
    PlayedProcessor() { Reset(); }
    void Reset();

    // Executes an instruction, or one element of a repeated one: the instruction pointer then moves
    // on in the step that finds the count at 0.
    PlayedStep Step(PlayedBus* bus);
    // Delivers an interrupt from outside.
    PlayedStep Interrupt(PlayedBus* bus, uint8_t vector);
    bool TakesInterrupts() const;

    kvm_regs regs;
    kvm_sregs sregs;
    bool halted;
    bool shadow;  // interrupts wait for one more instruction
};
