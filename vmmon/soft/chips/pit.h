// The 8254 interval timer and port 0x61. As in KVM, it counts in binary whatever it is told, and
// its counters follow from the time at which they were loaded. Guarded by the chips' lock.
#pragma once

#include <algorithm>
#include <cstdint>

#include "vmmon/kvm.h"
#include "vmmon/soft/attention.h"

namespace soft {

// Shorter periods of a timer would keep the host busy, and the guest from getting anywhere.
inline constexpr uint64_t kShortestPeriodNs = 200'000;

// When a timer interrupts. Periods that ended while the host kept the guest waiting are made up
// for, up to kMostLateTicks of them: a system that counts ticks keeps its time.
class TickSchedule {
  public:
    void Start(uint64_t dueNs) {
        endNs_ = dueNs;
        numLate_ = 0;
    }
    void DropLate() { numLate_ = 0; }
    uint64_t PeriodEndNs() const { return endNs_; }  // of the one that runs
    uint64_t DueNs() const { return numLate_ != 0 ? std::min(lateNs_, endNs_) : endNs_; }

    // Whether there is a tick now. A period of 0 means that the one that runs is the last; what is
    // late of those before, when the timer was a periodic one, doesn't come any more.
    [[nodiscard]] bool Take(uint64_t nowNs, uint64_t periodNs) {
        if (periodNs == 0) {
            const bool ended = nowNs >= endNs_;
            Start(ended ? kNever : endNs_);
            return ended;
        }
        if (nowNs < DueNs()) {
            return false;
        }
        if (nowNs >= endNs_) {
            const uint64_t ended = (nowNs - endNs_) / periodNs + 1;
            endNs_ += ended * periodNs;
            numLate_ = std::min(numLate_ + ended, kMostLateTicks + 1);
        }
        numLate_--;
        lateNs_ = nowNs + periodNs / 4;  // the guest must have served the one before
        return true;
    }

  private:
    static constexpr uint64_t kMostLateTicks = 100;

    uint64_t endNs_ = kNever;
    uint64_t numLate_ = 0;
    uint64_t lateNs_ = 0;
};

class PIT {
  public:
    PIT();

    static bool HasPort(uint16_t port);
    uint8_t In(uint16_t port, uint64_t nowNs);
    void Out(uint16_t port, uint8_t value, uint64_t nowNs);

    uint64_t DueNs() const { return ticks_.DueNs(); }  // of counter 0's next interrupt
    [[nodiscard]] bool TakeTick(uint64_t nowNs);

    kvm_pit_state2 Save(uint64_t nowNs) const;
    void Load(const kvm_pit_state2& state, uint64_t nowNs);  // counter 0 begins a new period

  private:
    static constexpr unsigned kCounters = 3;

    bool IsHeld(unsigned number) const;
    uint64_t ElapsedNs(unsigned number, uint64_t nowNs) const;
    uint16_t CountOf(unsigned number, uint64_t nowNs) const;
    bool OutputOf(unsigned number, uint64_t nowNs) const;
    bool ShowSpeakerOutput(uint64_t nowNs);
    void Start(unsigned number, uint64_t nowNs);
    void SetGate(unsigned number, bool on, uint64_t nowNs);
    void LatchCount(unsigned number, uint64_t nowNs);
    void ReadBack(uint8_t command, uint64_t nowNs);
    void WriteCommand(uint8_t command, uint64_t nowNs);
    void WriteCounter(unsigned number, uint8_t value, uint64_t nowNs);
    uint8_t ReadCounter(unsigned number, uint64_t nowNs);

    kvm_pit_state2 state_ = {};
    uint64_t heldNs_[kCounters] = {};  // what had elapsed when the gate stopped the counter
    bool isEndShown_ = false;          // port 0x61 has been asked since the speaker's count ended
    TickSchedule ticks_;
};

}  // namespace soft
