// The devices that KVM has inside itself: both 8259s, the I/O APIC, the local APICs and the PIT,
// with the routes of interrupt lines. Their state is kept in KVM's records.
//
// Any thread may call. One lock guards all of them; nothing else is taken while it is held. There
// is no thread for the timers: each processor calls RunTimers when its APIC's deadline has come,
// and the first processor's deadline covers the PIT's.
#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <vector>

#include "vmmon/kvm.h"
#include "vmmon/soft/chips/apic.h"
#include "vmmon/soft/chips/pic.h"
#include "vmmon/soft/chips/pit.h"

namespace soft {

class Chips {
  public:
    Chips();
    void Add(LocalApic* apic);  // borrowed for good

    // ---- For a processor, with its own APIC ----

    // False where no chip answers.
    bool In(uint16_t port, uint32_t* value);
    bool Out(uint16_t port, uint32_t value);
    bool Read(LocalApic* apic, uint64_t address, uint64_t* value);
    bool Write(LocalApic* apic, uint64_t address, unsigned bytes, uint64_t value);

    void SetApicBase(LocalApic* apic, uint64_t value);
    void SetTaskPriority(LocalApic* apic, uint8_t priority);
    void RunTimers(LocalApic* apic);
    // The vector of the interrupt that the processor takes now.
    std::optional<uint8_t> Acknowledge(LocalApic* apic);
    // An INIT resets the APIC as it is taken.
    Signals TakeSignals(LocalApic* apic);

    // ---- For the engine's requests ----

    void SetRoutes(const kvm_irq_routing& table);  // which has been checked
    void SetLine(uint32_t line, bool on);
    bool SendMessage(const kvm_msi& msi);  // false when no APIC takes it
    // These two are false for a number that no chip has.
    bool SaveChip(kvm_irqchip* chip);
    bool LoadChip(const kvm_irqchip& chip);
    kvm_pit_state2 SavePIT();
    // Ticks that any timer has missed don't come any more: this also ends a pause of the machine.
    void LoadPIT(const kvm_pit_state2& state);
    kvm_lapic_state SaveApic(LocalApic* apic);
    void LoadApic(LocalApic* apic, const kvm_lapic_state& state);

  private:
    struct Route {
        uint32_t line;
        uint32_t chip;
        uint32_t pin;
    };

    // All of these are called with the lock.
    void Publish(LocalApic* apic);
    void PublishAll();
    void DriveLine(uint32_t line, bool on);
    bool Send(const ApicMessage& message, const LocalApic* sender = nullptr);
    void SetPin(uint32_t pin, bool on);
    void ServePin(uint32_t pin);
    void ServeLevelPins();
    void EndLevelInterrupt(uint8_t vector);
    uint32_t ReadIOAPIC() const;
    void WriteIOAPIC(uint32_t value);

    std::mutex lock_;
    std::vector<LocalApic*> apics_;
    std::vector<Route> routes_;
    PICs pics_;
    PIT pit_;
    kvm_ioapic_state ioapic_ = {};  // its "irr" holds the levels of the pins
};

}  // namespace soft
