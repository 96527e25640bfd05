// Powering the machine off, resetting, suspending and pausing it for management clients, softly or
// at once: soft operations ask the guest's tools to end or restart the guest system in good order.
//
// Main thread.
#pragma once

#include <cstdint>

#include "lib/mirraneMsg/jolError.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/qev.h"

// Clients know the numbers.
enum VMPowerOption : uint32_t {
    VM_POWER_SOFT = 0x1,            // else, or when the tools don't run, at once
    VM_POWER_HARD = 0x2,            // says the configured type; changes nothing
    VM_POWER_SOFT_ONLY = 0x4,       // refuse it rather than do it at once
    VM_POWER_CONFIGURED = 0x20,     // add the type that the configuration names for the operation
    VM_POWER_NO_SNAPSHOT = 0x8000,  // power-off only: without "snapshot.action"
};

inline constexpr int64_t kNoRevert = -1;

// These return JOL_OK when the operation is under way. `soft` then tells whether the tools carry it
// out, and `done` is called once they have, or have failed; it isn't called otherwise.
[[nodiscard]] JolError VMAutomation_InitiatePowerOffImpl(uint32_t options, int64_t revertUid,
                                                         QEVSoftDoneFn done, void* data,
                                                         bool* soft);
[[nodiscard]] JolError VMAutomation_ResetImpl(uint32_t options, QEVSoftDoneFn done, void* data,
                                              bool* soft);

// A suspend that isn't soft calls the other two: `progress` as it goes on, and `ended` once.
struct VMSuspendCallbacks {
    QEVSoftDoneFn done;
    CheckpointProgressFn progress;  // may be null
    CheckpointSuspendDoneFn ended;
};
[[nodiscard]] JolError VMAutomation_SuspendImpl(uint32_t options,
                                                const VMSuspendCallbacks& callbacks, void* data,
                                                bool* soft);

// Clients can pause the machine several times; one call lets it go on.
void VMAutomation_PauseVCPUs(bool pause, const char* caller);
bool VMAutomation_IsPaused();
// Pauses the new machine if the process was asked to start it so.
void VMAutomation_InitPause();
