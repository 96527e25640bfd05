// A processor's local APIC, in xAPIC mode, with a timer of 1 GHz.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "vmmon/kvm.h"
#include "vmmon/soft/architecture.h"
#include "vmmon/soft/attention.h"
#include "vmmon/soft/chips/pit.h"

namespace soft {

class Chips;

// An interrupt on its way to local APICs.
struct ApicMessage {
    enum Delivery : uint8_t {
        kFixed,
        kLowestPriority,
        kNonMaskable = 4,
        kInit,
        kStartUp,
        kExternal
    };
    enum Targets : uint8_t { kNamed, kSelf, kAll, kOthers };

    // From the low half of a command, of an I/O APIC's entry, or from the data of an MSI.
    static ApicMessage From(uint32_t bits, uint8_t destination);

    uint8_t vector;
    Delivery delivery;
    bool isLogical;
    bool isLevel;
    uint8_t destination;
    Targets targets;
};

// One that is being handled, and one that waits for its end.
inline constexpr uint8_t kMaxNMIs = 2;

// What has come for the processor besides interrupts.
struct Signals {
    bool init;
    std::optional<uint8_t> startVector;
    uint8_t nmis;  // up to kMaxNMIs
};

// The processor's thread may call what is public at any time. The rest is for the chips, under
// their lock.
class LocalApic {
  public:
    LocalApic(uint8_t id, Attention* attention);

    // These two only change on the processor's thread.
    uint64_t Base() const { return base_; }
    uint8_t TaskPriority() const;
    bool IsOn() const { return (base_ & kApicBaseEnabled) != 0; }
    // Attention is raised when one of these turns true, or earlier.
    bool HasInterrupt() const { return hasInterrupt_.load(std::memory_order_relaxed); }
    // For compiled code: what HasInterrupt returns.
    const void* InterruptFlag() const { return &hasInterrupt_; }
    uint64_t DeadlineNs() const { return deadlineNs_.load(std::memory_order_relaxed); }

  private:
    friend class Chips;

    // What a write asks of the other chips.
    struct Effects {
        std::optional<ApicMessage> message;
        std::optional<uint8_t> endedLevelVector;
    };

    void Reset();
    void SetBase(uint64_t value);
    uint32_t Read(uint32_t offset) const;
    Effects Write(uint32_t offset, uint32_t value);
    void SetTaskPriority(uint8_t priority);
    kvm_lapic_state Save();
    void Load(const kvm_lapic_state& state);

    bool IsEnabled() const;  // by software, too
    bool IsAddressed(const ApicMessage& message) const;
    bool TakesPICs() const;
    uint32_t Priority() const;
    bool Accept(const ApicMessage& message);
    std::optional<uint8_t> FindInterrupt() const;
    uint8_t Acknowledge();  // there is one
    // Tells the processor what has changed, with the other chips' share.
    void Publish(bool picsRequest, uint64_t otherDeadlineNs);

    void RunTimer(uint64_t nowNs);
    unsigned TimerShift() const;
    uint32_t TimerCount() const;
    void StartTimer(uint32_t count);

    uint32_t& At(uint32_t offset) { return registers_[offset / sizeof(uint32_t)]; }
    uint32_t At(uint32_t offset) const { return registers_[offset / sizeof(uint32_t)]; }
    std::optional<uint8_t> Highest(uint32_t set) const;
    bool HasVector(uint32_t set, uint8_t vector) const;
    void SetVector(uint32_t set, uint8_t vector, bool on);

    const uint8_t firstId_;
    Attention* const attention_;
    uint64_t base_;
    uint32_t registers_[KVM_APIC_REG_SIZE / sizeof(uint32_t)] = {};
    TickSchedule timer_;
    Signals signals_ = {};
    std::atomic<bool> hasInterrupt_ = false;
    std::atomic<uint64_t> deadlineNs_ = kNever;
};

}  // namespace soft
