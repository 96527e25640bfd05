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

// Runs instructions, and delivers the fault that ends them. False when the last one didn't
// complete.
template <typename Run>
[[gnu::always_inline]] inline bool RunCatching(CPU& cpu, const Run& run) {
    std::optional<Fault> fault;
    try {
        run();
        return true;
    } catch (const Fault& thrown) {
        fault = thrown;
    } catch (const Abandoned&) {
    }
    cpu.RIP() += cpu.current->start;
    cpu.exits.DropWrites();
    cpu.debugging.found = 0;  // what it has accessed it accesses again
    if (fault) {
        Deliver(cpu, EventOf(*fault));
    }
    return false;
}

}  // namespace soft
