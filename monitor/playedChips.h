// For tests: the interrupt controllers and clocks that KVM has inside itself. Their state are the
// records in which KVM tells it.
//
// Missing are rotating priorities, the special modes of the 8259s, system management interrupts,
// and of the PIT what its counter does but for modes 0, 2 and 3.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <vector>

#include "vmmon/kvm.h"

// A processor's local APIC, and what has come for the processor. Guarded by the chips' lock.
class PlayedLapic {
  public:
    explicit PlayedLapic(uint32_t number);

    uint32_t& At(uint32_t reg) { return registers[reg / sizeof(uint32_t)]; }
    void Wake();
    bool Accept(uint32_t mode, uint8_t vector, bool isLevel);
    int Highest(uint32_t set);  // vector; -1: none
    void SetVector(uint32_t set, uint8_t vector, bool on);
    int FindInterrupt();  // vector that the processor would take now; -1: none
    uint32_t TimerShift();
    uint64_t Period();
    uint32_t TimerCount();
    kvm_lapic_state Save();
    void Load(const kvm_lapic_state& state);
    bool TakesPICs();

    uint32_t registers[KVM_APIC_REG_SIZE / sizeof(uint32_t)] = {};
    bool nmi = false;
    bool init = false;
    int startVector = -1;
    uint64_t timerDue = 0;           // 0: not running
    std::atomic<bool> news = false;  // something has come
    const int wake;                  // an eventfd that is written then
};

class PlayedChips {
  public:
    PlayedChips();

    // All below are called with it.
    std::mutex lock;
    std::vector<PlayedLapic*> lapics;  // the processors', by number

    // Lets the clocks tick and returns when they are due again, by Hostinfo_MonotonicTimeNS.
    uint64_t Advance(uint64_t now);

    void SetRoutes(const kvm_irq_routing& table);
    void SetLine(uint32_t line, bool on);
    bool SendMessage(uint64_t address, uint32_t data);

    // An interrupt that the processor takes now; nothing when there is none.
    std::optional<uint8_t> Acknowledge(PlayedLapic* lapic);
    bool HasInterrupt(PlayedLapic* lapic);

    // False where no chip answers.
    bool In(uint16_t port, uint32_t* value);
    bool Out(uint16_t port, uint32_t value);
    bool Read(PlayedLapic* lapic, uint32_t address, uint32_t* value);
    bool Write(PlayedLapic* lapic, uint32_t address, uint32_t value);

    void SetPIT(const kvm_pit_state2& state);  // ticks that were missed are forgotten

    kvm_pic_state pics[2] = {};
    kvm_ioapic_state ioapic = {};
    kvm_pit_state2 pit = {};

  private:
    void SetPICInput(uint32_t input, bool on);
    int FindPICInterrupt(const kvm_pic_state& pic) const;
    uint8_t AcknowledgePIC(kvm_pic_state* pic, int input);
    void WritePIC(kvm_pic_state* pic, bool data, uint8_t value);
    void EndPICInterrupt(kvm_pic_state* pic, int input);

    uint32_t ReadIOAPIC() const;
    void SetPin(uint32_t pin, bool on);
    void ServePin(uint32_t pin);
    void EndAPICInterrupt(uint8_t vector);
    bool Deliver(uint32_t destination, bool isLogical, uint32_t mode, uint8_t vector, bool isLevel);
    void SendIPI(PlayedLapic* lapic);

    void WritePIT(uint32_t channel, uint8_t value);
    void CommandPIT(uint8_t value);
    uint8_t ReadPIT(uint32_t channel);
    uint64_t TicksOf(const kvm_pit_channel_state& channel) const;
    uint32_t CountOf(const kvm_pit_channel_state& channel) const;
    void StartTicks();

    std::vector<kvm_irq_routing_entry> routes_;
    uint64_t tickDue_ = 0;  // of the PIT's channel 0; 0: not running
    bool tickServed_ = true;
};
