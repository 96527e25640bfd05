// The management class of the network adapters: no client looks at their state.
#include "devices/net/zoradEthernet.h"
#include "qev/calls/ethernet.h"
#include "qev/pending/pending.h"

PENDING void QEVZoradClassEthernet_SetConnectionStatus(int, bool, DeviceConnectResult, bool) {}
PENDING void QEVZoradClassEthernet_UpdateAddressType(int) {}
PENDING void Zorad_EthernetScheduleReconnect(uint32_t) {}
PENDING void Zorad_EthernetCancelReconnect(unsigned) {}
