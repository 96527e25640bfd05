#include "vmmon/soft/chips/apic.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "lib/misc/host/hostinfo.h"
#include "vmmon/soft/chips/pit.h"

namespace soft {
namespace {

enum Offset : uint32_t {
    kId = 0x20,
    kVersion = 0x30,
    kTaskPriority = 0x80,
    kProcessorPriority = 0xA0,
    kEndOfInterrupt = 0xB0,
    kLogicalId = 0xD0,
    kDestinationFormat = 0xE0,
    kSpurious = 0xF0,
    kInService = 0x100,  // 256 bits each, 32 to a register
    kLevelTriggered = 0x180,
    kRequested = 0x200,
    kCommand = 0x300,
    kCommandTarget = 0x310,
    kTimer = 0x320,  // the first of the local vector table
    kLint0 = 0x350,
    kError = 0x370,  // its last
    kInitialCount = 0x380,
    kCurrentCount = 0x390,
    kDivider = 0x3E0,
};
constexpr uint32_t kSpacing = 0x10;

constexpr uint32_t kVersionValue = 0x50014;  // with six entries in the local vector table
constexpr unsigned kIdShift = 24;
constexpr uint32_t kIdMask = 0xFFu << kIdShift;
constexpr uint32_t kFlatModel = 0xF0000000;  // of kDestinationFormat
constexpr uint32_t kEnabled = 1 << 8;        // of kSpurious
constexpr uint32_t kSpuriousKnown = 0x3FF;
constexpr uint32_t kDividerKnown = 0xB;
constexpr uint32_t kClassMask = 0xF0;  // of a vector or priority
constexpr uint8_t kFirstVector = 16;
constexpr uint8_t kBroadcast = 0xFF;

// Commands and entries of the local vector table.
constexpr unsigned kDeliveryShift = 8;
constexpr uint32_t kDeliveryMask = 7 << kDeliveryShift;
constexpr uint32_t kLogical = 1 << 11;
constexpr uint32_t kAsserted = 1 << 14;
constexpr uint32_t kLevel = 1 << 15;
constexpr uint32_t kMasked = 1 << 16;
constexpr uint32_t kPeriodic = 1 << 17;
constexpr unsigned kTargetsShift = 18;
constexpr uint32_t kCommandKnown = 0xCCFFF;
constexpr uint32_t kTimerKnown = 0x300FF;
constexpr uint32_t kEntryKnown = 0x1A7FF;
constexpr uint32_t kExternalEntry = ApicMessage::kExternal << kDeliveryShift;

}  // namespace

ApicMessage ApicMessage::From(uint32_t bits, uint8_t destination) {
    return {.vector = static_cast<uint8_t>(bits),
            .delivery = static_cast<Delivery>((bits & kDeliveryMask) >> kDeliveryShift),
            .isLogical = (bits & kLogical) != 0,
            .isLevel = (bits & kLevel) != 0,
            .destination = destination,
            .targets = kNamed};
}

LocalApic::LocalApic(uint8_t id, Attention* attention)
    : firstId_(id),
      attention_(attention),
      base_(kApicAddress | kApicBaseEnabled | (id == 0 ? kApicBaseIsBoot : 0)) {
    At(kId) = uint32_t{id} << kIdShift;
    Reset();
}

// As in KVM, the boot processor hears the 8259s before any firmware has asked for that.
void LocalApic::Reset() {
    const uint32_t id = At(kId);
    std::ranges::fill(registers_, 0);
    At(kId) = id;
    At(kVersion) = kVersionValue;
    At(kDestinationFormat) = UINT32_MAX;
    At(kSpurious) = UINT8_MAX;
    for (uint32_t entry = kTimer; entry <= kError; entry += kSpacing) {
        At(entry) = entry == kLint0 && (base_ & kApicBaseIsBoot) != 0 ? kExternalEntry : kMasked;
    }
    timer_.Start(kNever);
}

void LocalApic::SetBase(uint64_t value) {
    const bool wasOn = IsOn();
    base_ = value;
    if (wasOn && !IsOn()) {
        At(kId) = uint32_t{firstId_} << kIdShift;
        Reset();
    }
}

// ---- Interrupts --------------------------------------------------------------------------------

std::optional<uint8_t> LocalApic::Highest(uint32_t set) const {
    for (uint32_t word = 8; word-- != 0;) {
        if (const uint32_t bits = At(set + word * kSpacing); bits != 0) {
            return static_cast<uint8_t>(word * 32 + static_cast<uint32_t>(std::bit_width(bits)) -
                                        1);
        }
    }
    return {};
}

bool LocalApic::HasVector(uint32_t set, uint8_t vector) const {
    return (At(set + vector / 32 * kSpacing) >> vector % 32 & 1) != 0;
}

void LocalApic::SetVector(uint32_t set, uint8_t vector, bool on) {
    uint32_t& word = At(set + vector / 32 * kSpacing);
    word = (word & ~(1u << vector % 32)) | uint32_t{on} << vector % 32;
}

uint8_t LocalApic::TaskPriority() const { return static_cast<uint8_t>(At(kTaskPriority)); }
void LocalApic::SetTaskPriority(uint8_t priority) { At(kTaskPriority) = priority; }

uint32_t LocalApic::Priority() const {
    return std::max<uint32_t>(TaskPriority(), Highest(kInService).value_or(0) & kClassMask);
}

bool LocalApic::IsEnabled() const { return IsOn() && (At(kSpurious) & kEnabled) != 0; }

bool LocalApic::TakesPICs() const {
    return IsOn() ? (At(kLint0) & (kMasked | kDeliveryMask)) == kExternalEntry
                  : (base_ & kApicBaseIsBoot) != 0;
}

// Logical ids are eight bits, or the number of a cluster and four bits.
bool LocalApic::IsAddressed(const ApicMessage& message) const {
    constexpr uint32_t kMembers = 0x0F;
    const uint32_t logical = At(kLogicalId) >> kIdShift;
    if (message.destination == kBroadcast) {
        return true;
    }
    if (!message.isLogical) {
        return message.destination == At(kId) >> kIdShift;
    }
    if ((At(kDestinationFormat) & kFlatModel) == kFlatModel) {
        return (message.destination & logical) != 0;
    }
    return ((message.destination ^ logical) & ~kMembers) == 0 &&
           (message.destination & logical & kMembers) != 0;
}

bool LocalApic::Accept(const ApicMessage& message) {
    if (!IsOn()) {
        return false;
    }
    switch (message.delivery) {
        case ApicMessage::kFixed:
        case ApicMessage::kLowestPriority:
            if (!IsEnabled() || message.vector < kFirstVector) {
                return false;
            }
            SetVector(kRequested, message.vector, true);
            SetVector(kLevelTriggered, message.vector, message.isLevel);
            return true;
        case ApicMessage::kNonMaskable:
            signals_.nmis = std::min<uint8_t>(signals_.nmis + 1, kMaxNMIs);
            break;
        case ApicMessage::kInit:
            signals_ = {.init = true};
            break;
        case ApicMessage::kStartUp:
            signals_.startVector = signals_.startVector.value_or(message.vector);
            break;
        default:
            return false;
    }
    attention_->Raise(Attention::kSignals);
    return true;
}

std::optional<uint8_t> LocalApic::FindInterrupt() const {
    const std::optional<uint8_t> vector = Highest(kRequested);
    return vector && IsOn() && (*vector & kClassMask) > Priority() ? vector : std::nullopt;
}

uint8_t LocalApic::Acknowledge() {
    const uint8_t vector = *Highest(kRequested);
    SetVector(kRequested, vector, false);
    SetVector(kInService, vector, true);
    return vector;
}

void LocalApic::Publish(bool picsRequest, uint64_t otherDeadlineNs) {
    const bool hasInterrupt = (picsRequest && TakesPICs()) || FindInterrupt();
    const uint64_t deadlineNs = std::min(timer_.DueNs(), otherDeadlineNs);
    const bool isNews = (hasInterrupt && !HasInterrupt()) || deadlineNs < DeadlineNs();
    hasInterrupt_.store(hasInterrupt, std::memory_order_relaxed);
    deadlineNs_.store(deadlineNs, std::memory_order_relaxed);
    if (isNews) {
        attention_->Raise(Attention::kLook);
    }
}

// ---- The timer ---------------------------------------------------------------------------------

// A count takes a nanosecond, or up to 128 with the divider.
unsigned LocalApic::TimerShift() const {
    return ((At(kDivider) & 3) + (At(kDivider) >> 1 & 4) + 1) % 8;
}

// Not 0 until the interrupt has been raised.
uint32_t LocalApic::TimerCount() const {
    const uint64_t endNs = timer_.PeriodEndNs();
    if (endNs == kNever) {
        return 0;
    }
    const uint64_t leftNs = endNs - std::min(endNs, Hostinfo_MonotonicTimeNS());
    return static_cast<uint32_t>(
        std::max<uint64_t>(std::min<uint64_t>(leftNs >> TimerShift(), At(kInitialCount)), 1));
}

void LocalApic::StartTimer(uint32_t count) {
    timer_.Start(count == 0 ? kNever
                            : Hostinfo_MonotonicTimeNS() + (uint64_t{count} << TimerShift()));
}

void LocalApic::RunTimer(uint64_t nowNs) {
    const uint32_t entry = At(kTimer);
    const uint64_t periodNs =
        (entry & kPeriodic) == 0
            ? 0
            : std::max(uint64_t{At(kInitialCount)} << TimerShift(), kShortestPeriodNs);
    if (timer_.Take(nowNs, periodNs) && (entry & kMasked) == 0) {
        Accept({.vector = static_cast<uint8_t>(entry), .delivery = ApicMessage::kFixed});
    }
}

// ---- Registers ---------------------------------------------------------------------------------

uint32_t LocalApic::Read(uint32_t offset) const {
    if (offset >= sizeof registers_ || offset % kSpacing >= sizeof(uint32_t)) {
        return 0;
    }
    const uint32_t reg = offset - offset % kSpacing;
    const uint32_t value = reg == kCurrentCount        ? TimerCount()
                           : reg == kProcessorPriority ? Priority()
                                                       : At(reg);
    return value >> 8 * (offset - reg);
}

LocalApic::Effects LocalApic::Write(uint32_t offset, uint32_t value) {
    switch (offset) {
        case kId:
        case kLogicalId:
        case kCommandTarget:
            At(offset) = value & kIdMask;
            break;
        case kTaskPriority:
            SetTaskPriority(static_cast<uint8_t>(value));
            break;
        case kDestinationFormat:
            At(offset) = value | ~kFlatModel;
            break;
        case kEndOfInterrupt:
            if (const std::optional<uint8_t> vector = Highest(kInService)) {
                SetVector(kInService, *vector, false);
                return {.endedLevelVector =
                            HasVector(kLevelTriggered, *vector) ? vector : std::nullopt};
            }
            break;
        case kSpurious:
            At(offset) = value & kSpuriousKnown;
            for (uint32_t entry = kTimer; entry <= kError && !IsEnabled(); entry += kSpacing) {
                At(entry) |= kMasked;
            }
            break;
        case kCommand: {
            At(offset) = value & kCommandKnown;
            if ((value & (kLevel | kAsserted)) == kLevel) {  // the end of an INIT
                break;
            }
            ApicMessage message = ApicMessage::From(
                value & ~kLevel, static_cast<uint8_t>(At(kCommandTarget) >> kIdShift));
            message.targets = static_cast<ApicMessage::Targets>(value >> kTargetsShift & 3);
            return {.message = message};
        }
        case kInitialCount:
            At(offset) = value;
            StartTimer(value);
            break;
        case kDivider: {
            const uint32_t left = TimerCount();
            At(offset) = value & kDividerKnown;
            StartTimer(left);
            break;
        }
        default:
            if (offset >= kTimer && offset <= kError && offset % kSpacing == 0) {
                At(offset) = (value & (offset == kTimer ? kTimerKnown : kEntryKnown)) |
                             (IsEnabled() ? 0 : kMasked);
            }
    }
    return {};
}

kvm_lapic_state LocalApic::Save() {
    At(kCurrentCount) = TimerCount();
    At(kProcessorPriority) = Priority();
    return std::bit_cast<kvm_lapic_state>(registers_);
}

// KVM gives a count of 0 for a timer whose interrupt it hasn't raised yet, and starts that anew.
void LocalApic::Load(const kvm_lapic_state& state) {
    memcpy(registers_, state.regs, sizeof registers_);
    At(kVersion) = kVersionValue;
    StartTimer(At(kCurrentCount) != 0 ? At(kCurrentCount) : At(kInitialCount));
}

}  // namespace soft
