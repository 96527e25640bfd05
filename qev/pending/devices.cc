// What the device registry and hot-plug ask of the device families, the monitor and the published
// state: no family is built, and nobody looks at what is published.
#include "lib/user/msgList.h"
#include "qev/calls/chipset.h"
#include "qev/calls/disk.h"
#include "qev/calls/pci.h"
#include "qev/calls/screen.h"
#include "qev/calls/vmdb.h"
#include "qev/calls/zorad.h"
#include "qev/main/config/configDB.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/pending/pending.h"

PENDING void QEVVmdb_RegisterConfigurableDevice(const std::string&) {}
PENDING void QEVVmdb_UnregisterConfigurableDevice(const std::string&) {}
PENDING void QEVVmdb_Connect(const std::string&, const char*) {}
PENDING void QEVVmdb_SetDevPresent(const std::string&, int) {}
PENDING void QEVVmdb_AddLED(int, const std::string&, int) {}
PENDING void QEVVmdb_UpdateLED(int, int) {}
PENDING void QEVVmdb_RemoveLED(int) {}
PENDING unsigned SWBWindow_GetCount() { return 0; }

PENDING void QEVZoradClassEthernet_SetMigrateConnect(int, int) {}
