// The management class of the network adapters: no client looks at their state.
#include "devices/net/zoradEthernet.h"
#include "qev/pending/pending.h"

PENDING void QEVZoradClassEthernet_SetConnectionStatus(int, bool, DeviceConnectResult, bool) {}
PENDING void QEVZoradClassEthernet_UpdateAddressType(int) {}
