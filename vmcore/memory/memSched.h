// The memory scheduler: this machine's share of the memory that the host lets all machines lock.
//
// At power-on it has the machine admitted, or tells the user what would fit. From then on, once a
// second, it divides the lockable memory among the host's machines by shares, with a tax on idle
// memory, and has the guest's balloon or the monitor give up what this machine holds above its
// target. All counts are pages of 4,096 bytes.
//
// "physMemLock" guards the targets. Calls that say so expect it to be held.
#pragma once

#include <cstddef>
#include <cstdint>

#include "vmcore/sharedArea.h"

struct PhysMemPageEntry;

// Settings, read when the machine is admitted.
struct MemSchedConfig {
    uint32_t maxVMTargetPages;
    uint32_t maxTotalLockedPages;
    uint32_t restoreLockedPct;
    int32_t maxMemCtlPages;       // -1: no limit of its own
    uint8_t memCtlMaxPercent;     // of the guest's memory that the balloon may take
    int64_t balloonTimeoutDelta;  // seconds of virtual CPU time
    uint8_t idleTax;              // percent
    uint32_t idleTaxMultiplier;   // what an idle page costs, active ones costing 1
    uint32_t trimRate;
    uint32_t logInterval;  // samples
    uint8_t minActivePct;
    uint8_t minDirtiedPct;
    int64_t vmTimeoutDelta;
};
extern MemSchedConfig memschedConfig;

// What scheduler and monitor tell each other; the monitor fixes the layout.
struct MemSchedInfo {
    uint8_t reserved00[8];
    uint8_t preallocate;
    uint8_t samplingFixed;  // every page counts as touched and dirtied
    uint8_t reserved0A[22];
    uint8_t preallocationMode;
    uint8_t reserved21[7];
    uint64_t balloonListMPN;
    uint32_t balloonResetLimit;
    uint32_t reserved34;
    uint32_t balloonDecayPeriod;
    uint32_t reserved3C;
    uint8_t balloonPresent;
    uint8_t balloonEnabled;
    uint8_t balloonS1Wakeup;
    uint8_t reserved43[5];
    uint64_t balloonTarget;      // the scheduler's
    uint64_t balloonSize;        // the monitor's
    uint32_t balloonProgress;    // the monitor's: counts the balloon's answers
    uint32_t balloonGeneration;  // the monitor's: changes when that count starts again
    uint32_t balloonKind;        // the monitor's: of the guest's driver
    uint32_t balloonDebugZeroFrequency;
    uint64_t balloonLimit;  // the monitor's: the guest's own, 0 for none
    uint64_t balloonMaxDebugTarget;
    uint64_t minGuestSize;     // the scheduler's: below it the balloon doesn't press the guest
    uint32_t servicesPending;  // atomic; 1: the monitor is to fetch work (memServices.h)
    uint8_t forceSmallPages;
    uint8_t reserved85[43];
    uint8_t touchedPct;
    uint8_t dirtiedPct;
    uint16_t sampleSize;
    uint32_t samplePeriodS;
    uint32_t numSamples;  // of the working set, from which the estimates below come
    uint32_t reservedBC;
    uint64_t minActivePages;   // the scheduler's
    uint64_t minDirtiedPages;  // the scheduler's
    uint32_t reservedD0;
    uint32_t activePct;
    uint32_t activeStats[3][4];  // percent
    uint32_t reserved108;
    uint32_t estimatedDirtiedPct;
    uint32_t dirtiedStats[3][4];
    uint8_t reserved140[8];
};
static_assert(
    offsetof(MemSchedInfo, preallocationMode) == 32 &&
    offsetof(MemSchedInfo, balloonListMPN) == 40 && offsetof(MemSchedInfo, balloonPresent) == 64 &&
    offsetof(MemSchedInfo, balloonTarget) == 0x48 &&
    offsetof(MemSchedInfo, balloonProgress) == 0x58 &&
    offsetof(MemSchedInfo, balloonKind) == 0x60 && offsetof(MemSchedInfo, balloonLimit) == 0x68 &&
    offsetof(MemSchedInfo, minGuestSize) == 0x78 &&
    offsetof(MemSchedInfo, forceSmallPages) == 132 && offsetof(MemSchedInfo, touchedPct) == 176 &&
    offsetof(MemSchedInfo, numSamples) == 0xb8 && offsetof(MemSchedInfo, minActivePages) == 0xc0 &&
    offsetof(MemSchedInfo, activePct) == 0xd4 && offsetof(MemSchedInfo, activeStats) == 0xd8 &&
    offsetof(MemSchedInfo, estimatedDirtiedPct) == 0x10c &&
    offsetof(MemSchedInfo, dirtiedStats) == 0x110 && sizeof(MemSchedInfo) == 328);
extern MemSchedInfo* memschedInfo;  // null until "MemSched" has powered on

// Begins the sampling, once the machine's memory can be released. Main thread.
void MemSched_StartSampling();
// Takes one sample now, unless the machine is being saved. Any thread.
void MemSchedSampleNow();
// Changes "MemTrimRate" of the running machine. Any thread.
void MemSched_SetTrimRate(int32_t rate);

// Pages that the machine may still lock while its memory is restored. Any thread.
uint32_t MemSched_RestorablePages();
// Counts pages that were locked, and looks at the host's memory again after many. Any thread.
void MemSched_PagesAllocated(uint32_t pages);

// Mark a page that the monitor has released, or that is locked again. With "physMemLock" held.
void MemSchedPageReleased(PhysMemPageEntry* page);
void MemSchedPageRestored(PhysMemPageEntry* page);
// In the host's worst state: asks for the next pages, after some were released.
void MemSchedLowStateRelease();

inline constexpr SharedPerVM<MemSchedInfo> kSharedMemSchedInfo{"memschedInfo"};
