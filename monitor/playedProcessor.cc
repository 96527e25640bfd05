/*
 * Takes the played processor through one instruction or interrupt at a time and keeps its record
 * whole when that fails. `Step` runs the instruction inside `Try`, which puts back a copy of the
 * processor on any exception. A fault therefore reaches `DeliverFault` with the registers as they
 * were before the instruction, and interrupts from outside are delivered the same way.
 */
#include "monitor/playedProcessor.h"

#include <utility>

#include "monitor/playedInstruction.h"

using namespace played;

namespace {

// Carries a step out whole, or leaves the processor as it was.
template <typename Action>
PlayedStep Try(PlayedProcessor* processor, PlayedBus* bus, const Action& action) {
    const PlayedProcessor before = *processor;
    for (;;) {
        try {
            Instruction instruction(processor, bus);
            action(instruction);
            return PlayedStep::Done;
        } catch (const Again&) {
            *processor = before;
        } catch (const Unknown&) {
            *processor = before;
            return PlayedStep::Unknown;
        } catch (...) {
            *processor = before;
            throw;
        }
    }
}

PlayedStep DeliverFault(PlayedProcessor* processor, PlayedBus* bus, const Fault& fault) {
    try {
        return Try(processor, bus, [&](I& i) { i.Deliver(fault.vector, fault.errorCode); });
    } catch (const Fault&) {
        // A fault during delivery becomes a double fault with error code 0, and a fault during
        // that one a shutdown, so the recursion is at most one call deep.
        return fault.vector == DOUBLE_FAULT ? PlayedStep::Shutdown
                                            : DeliverFault(processor, bus, {DOUBLE_FAULT, 0});
    }
}

}  // namespace

// As after power-on.
void PlayedProcessor::Reset() {
    regs = {};
    regs.rip = 0xFFF0;
    regs.rdx = 0x600;
    regs.rflags = 2;
    sregs = {};
    for (kvm_segment kvm_sregs::*segment : kSegments) {
        sregs.*segment = {.limit = 0xFFFF, .type = 3, .present = 1, .s = 1};
    }
    sregs.cs.type = 11;
    sregs.cs.selector = 0xF000;
    // With the instruction pointer this makes 0xFFFFFFF0, the address of the first instruction.
    sregs.cs.base = 0xFFFF0000;
    sregs.ldt = {.limit = 0xFFFF, .type = 2, .present = 1};
    sregs.tr = {.limit = 0xFFFF, .type = 11, .present = 1};
    sregs.gdt.limit = 0xFFFF;
    sregs.idt.limit = 0xFFFF;
    sregs.cr0 = 0x60000010;
    halted = false;
    shadow = false;
}

PlayedStep PlayedProcessor::Step(PlayedBus* bus) {
    // Cleared before the instruction runs, so that the instruction can set it anew. If the bus
    // throws, the step will be repeated, and the old value has to come back.
    const bool wasInShadow = std::exchange(shadow, false);
    try {
        return Try(this, bus, [](I& i) { i.Run(); });
    } catch (const Fault& fault) {
        return DeliverFault(this, bus, fault);
    } catch (...) {
        shadow = wasInShadow;
        throw;
    }
}

PlayedStep PlayedProcessor::Interrupt(PlayedBus* bus, uint8_t vector) {
    return DeliverFault(this, bus, {vector});
}

bool PlayedProcessor::TakesInterrupts() const { return (regs.rflags & IF) != 0 && !shadow; }
