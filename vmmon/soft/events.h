// The delivery of faults, traps and interrupts to the guest's handlers.
#pragma once

#include <cstdint>
#include <optional>

#include "vmmon/soft/cpu.h"

namespace soft {

enum class Source : uint8_t {
    Fault,
    Trap,
    Interrupt,  // from outside, or an NMI
    Software,   // INT, INT3 and INTO, for which the gate's privilege level counts
};

struct Event {
    uint8_t vector;
    Source source;
    std::optional<uint32_t> error;
};
Event EventOf(const Fault& fault);

// Between instructions. Faults on the way are delivered in turn; the third sets CPU::shutDown.
void Deliver(CPU& cpu, Event event);
// Within an instruction, whose faults those on the way are. The handler returns to `rip`.
void EnterHandler(CPU& cpu, const Event& event, uint64_t rip);

}  // namespace soft
