// Snapshots that the process takes by itself while nobody uses the machine. Main thread.
#pragma once

#include <span>

#include "lib/snapshot/tiers.h"

// The tiers have been changed. Without a machine nothing happens: the next one reads them.
void SnapshotQEV_ChangeRollingTiers(std::span<const SnapshotTier> descriptors);
