// What network adapters tell the management module "Ethernet", which publishes it to clients
// (zorad/modules/Ethernet.zorad).
//
// Any thread, with or without the adapter's lock.
#pragma once

#include "qev/main/device/device.h"

// The adapter's connect operation has ended with `result`; with `pending`, a later call follows.
void QEVZoradClassEthernet_SetConnectionStatus(int adapter, bool connect,
                                               DeviceConnectResult result, bool pending);
// The settings of the adapter's address may have changed.
void QEVZoradClassEthernet_UpdateAddressType(int adapter);

// Whether at least so many of the machine's adapters are connected. The log tells which aren't.
bool QEVZoradClassEthernet_CheckAllConnectionStatus(int expected);
