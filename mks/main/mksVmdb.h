// The MKS in the tree database, below "mks/".
#pragma once

#include <cstdint>

struct MKSScreenLimits;

void MKSVmdb_UpdateLEDs(uint32_t leds);  // "keyboardLEDState"; MKSLEDs
void MKSVmdb_NotifySVGALimits(const MKSScreenLimits& limits);
