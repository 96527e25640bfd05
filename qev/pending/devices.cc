// What the device registry and hot-plug ask of the device families, the monitor and the published
// state: no family is built, and nobody looks at what is published.
#include "lib/user/msgList.h"
#include "qev/calls/chipset.h"
#include "qev/calls/disk.h"
#include "qev/calls/pci.h"
#include "qev/calls/screen.h"
#include "qev/calls/vmdb.h"
#include "qev/main/config/configDB.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/pending/pending.h"

PENDING unsigned SWBWindow_GetCount() { return 0; }
