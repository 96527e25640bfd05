// The device "devHP", through which the firmware's ACPI code hears of PCI devices that come and are
// to go, ejects them, and asks for their names. Bridges reach it through devices/chipset/chipset.h.
//
// A machine whose chipset version is 0 has none. The calls take the default device lock.
#pragma once

#include <cstdint>

// `bridgeId` is from PCI_GetBridgeId.
void DeviceHotPlug_Notify(int32_t bridgeId, uint32_t device, bool add);
// False when the guest has taken hot plug on root ports over from the firmware.
bool DeviceHotPlug_IsReady();
