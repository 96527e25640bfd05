// What the platform's devices ask of the firmware's services.
#include "lib/config/configDB.h"
#include "qev/calls/chipset.h"
#include "qev/pending/pending.h"

PENDING bool Chipset_SRPEnabled() { return false; }
PENDING bool Firmware_IsBIOS() { return ConfigDB_GetString("bios", "firmware") != "efi"; }
