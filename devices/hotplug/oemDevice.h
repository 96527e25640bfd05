// The device "OEMDevice", through which the firmware shows the guest the host's batteries and AC
// adapter, and which passes on the host's buttons.
//
// It is one register of the host bridge. The firmware writes 0x40E9 << 16 | command << 8 | argument
// and reads the answer from it, a dword at a time. With the default device lock held.
#pragma once

#include <cstdint>

uint32_t OEMDevice_Read();
void OEMDevice_Write(uint32_t value);
