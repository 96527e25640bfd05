// What Intel's IOMMU shares with the monitor, whose half serves its registers.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "vmcore/intr/intrSource.h"
#include "vmcore/sharedArea.h"

struct [[gnu::packed]] VVTDRegisters {
    uint32_t version;
    uint32_t globalCommand;
    uint32_t globalStatus;  // VVTDGlobalStatus
    uint32_t faultStatus;
    uint32_t faultEventControl;
    uint32_t faultEventData;
    uint32_t faultEventAddress;
    uint32_t faultEventUpperAddress;
    uint32_t invalidationStatus;
    uint32_t invalidationEventControl;
    uint32_t invalidationEventData;
    uint32_t invalidationEventAddress;
    uint32_t invalidationEventUpperAddress;
    uint64_t capability;
    uint64_t extendedCapability;
    uint64_t interruptTable;
    uint64_t queueHead;
    uint64_t queueTail;
    uint64_t queueAddress;
    uint64_t rootTable;
    uint64_t faultLow;  // the one fault record
    uint64_t faultHigh;
    uint64_t contextCommand;
    uint64_t iotlbInvalidate;
    uint64_t invalidateAddress;
    uint32_t protectedEnable;
    uint32_t protectedLowBase;
    uint32_t protectedLowLimit;
    uint64_t protectedHighBase;
    uint64_t protectedHighLimit;
};
static_assert(offsetof(VVTDRegisters, capability) == 52 &&
              offsetof(VVTDRegisters, faultLow) == 108 &&
              offsetof(VVTDRegisters, protectedEnable) == 148 && sizeof(VVTDRegisters) == 176);
inline constexpr SharedPerVM<VVTDRegisters> kSharedVVTDRegisters{"vvtdRegs"};

inline constexpr uint32_t kVVTDTranslation = 1u << 31;  // of the global status
inline constexpr uint32_t kVVTDInterruptRemapping = 1u << 25;
inline constexpr uint32_t kVVTDCompatibilityInterrupts = 1u << 23;

// "vvtdFaultMsi" and "vvtdInvalMsi" are IntrSource records.
static_assert(sizeof(IntrSource) == 48);

// The context entry of each PCI function that was used last; the monitor clears them when the guest
// invalidates them. The low word, with the domain in bits 56 to 63; 0: none.
struct VVTDContexts {
    std::atomic<uint64_t> entries[70];  // by handle
};
inline constexpr SharedPerVM<VVTDContexts> kSharedVVTDContexts{"vvtdCtes"};

// Accesses in flight. To wait for them, the monitor moves on to the other epoch and waits for the
// count of the old one to reach 0.
struct VVTDDrainState {
    std::atomic<uint64_t> accesses[2];  // by epoch - 1
    std::atomic<uint8_t> epoch;         // 1 or 2
    std::atomic<uint8_t> draining;
};
static_assert(offsetof(VVTDDrainState, epoch) == 16 && sizeof(VVTDDrainState) == 24);
inline constexpr SharedPerVM<VVTDDrainState> kSharedVVTDDrainState{"vvtdDrainState"};
