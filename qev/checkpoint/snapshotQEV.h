// Snapshots of the running process's machine.
//
// Main thread.
#pragma once

#include <cstdint>
#include <string>

#include "lib/snapshot/snapshotError.h"

// The machine is powered off.
SnapshotError SnapshotQEV_Revert(uint32_t uid);

// Whether the next power-off takes or reverts to a snapshot as "snapshot.action" says.
void SnapshotQEV_SetPowerOffActionEnabled(bool enabled);
bool SnapshotQEV_IsPowerOffActionEnabled();
// Takes or reverts to a snapshot, as the action says. The machine has powered off.
void SnapshotQEVTakeOnPowerOff(const std::string& action);
