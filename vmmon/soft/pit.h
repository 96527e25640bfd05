// The 8254 interval timer and port 0x61. As in KVM, it counts in binary whatever it is told, and
// its counters follow from the time at which they were loaded. Guarded by the chips' lock.
#pragma once

#include <cstdint>

#include "vmmon/kvm.h"
#include "vmmon/soft/attention.h"

namespace soft {

// Shorter periods of a timer would keep the host busy, and the guest from getting anywhere.
inline constexpr uint64_t kShortestPeriodNs = 200'000;

// The first end of a period after `nowNs`: those that were missed merge into one.
inline uint64_t NextPeriodEnd(uint64_t dueNs, uint64_t periodNs, uint64_t nowNs) {
    return nowNs + periodNs - (nowNs - dueNs) % periodNs;
}

class PIT {
  public:
    PIT();

    static bool HasPort(uint16_t port);
    uint8_t In(uint16_t port, uint64_t nowNs);
    void Out(uint16_t port, uint8_t value, uint64_t nowNs);

    uint64_t DueNs() const { return dueNs_; }  // of counter 0's next interrupt
    [[nodiscard]] bool TakeTick(uint64_t nowNs);

    kvm_pit_state2 Save(uint64_t nowNs) const;
    void Load(const kvm_pit_state2& state, uint64_t nowNs);  // counter 0 begins a new period

  private:
    static constexpr unsigned kCounters = 3;

    bool IsHeld(unsigned number) const;
    uint64_t ElapsedNs(unsigned number, uint64_t nowNs) const;
    uint16_t CountOf(unsigned number, uint64_t nowNs) const;
    bool OutputOf(unsigned number, uint64_t nowNs) const;
    void Start(unsigned number, uint64_t nowNs);
    void SetGate(unsigned number, bool on, uint64_t nowNs);
    void LatchCount(unsigned number, uint64_t nowNs);
    void ReadBack(uint8_t command, uint64_t nowNs);
    void WriteCommand(uint8_t command, uint64_t nowNs);
    void WriteCounter(unsigned number, uint8_t value, uint64_t nowNs);
    uint8_t ReadCounter(unsigned number, uint64_t nowNs);

    kvm_pit_state2 state_ = {};
    uint64_t heldNs_[kCounters] = {};  // what had elapsed when the gate stopped the counter
    uint64_t dueNs_ = kNever;
};

}  // namespace soft
