// What the sources of the interrupt code share: lines (intr.cc), sources of devices
// (intrSource.cc), hints (intrHints.cc) and the checkpoint (intrCheckpoint.cc).
#pragma once

#include <atomic>
#include <cstdint>

#include "qev/checkpoint/checkpoint.h"
#include "vmcore/intr/intrShared.h"
#include "vmcore/intr/intrSource.h"

struct IntrMachine {  // variables of these names, from the power-on of "Intr" on
    PICShared* pics;
    IOAPICShared* ioapic;
    uint32_t* lineCounts;   // "irqRefCounts": who asserts each line
    uint8_t* picInputs;     // "IRQToPICLine"
    uint8_t* routerCounts;  // "intrRouterRefCounts": asserted lines routed to each input
    uint8_t* vectorPins;    // "ioapicVectorMap"
    MXLock* lock;           // "intrLock"
    IntrVCPUHints* hints;   // "intrVcpuHints"
    std::atomic<uint64_t>* hintCallbacks;  // "intrHintsCBBitMap": slots that have one
    APICVersionState* apicVersion;
};
extern IntrMachine intrMachine;

inline constexpr int kIntrPICInputs = 16;

class IntrScope {
  public:
    IntrScope() { MX_Lock(intrMachine.lock); }
    ~IntrScope() { MX_Unlock(intrMachine.lock); }
    IntrScope(const IntrScope&) = delete;
    IntrScope& operator=(const IntrScope&) = delete;
};

// Counts one more or one less that asserts the line, and tells the monitor when that matters.
void IntrCountLine(uint32_t line, bool asserted);
// The same for a device that is restored, whose monitor needs no telling.
void IntrRestoreLine(uint32_t line);

// While the machine is paused, the monitor takes no interrupts: that ends the process.
void IntrVerifyCanPost();

// The slot's source now delivers this. Calls the slot's callback, if it has one.
void IntrUpdateHint(uint16_t slot, uint32_t destination, uint32_t data);
void IntrUpdateLineHint(uint32_t pin, uint8_t vector);  // with the lock held
void IntrResetHints();

extern const CheckpointGroupOps kIntrCheckpointOps;
