// Stands in for "/dev/vmci" on hosts without its driver: the machine gets the context id that it
// asks for and talks with this process alone. Nothing is ever pending, and other contexts can't be
// reached.
#pragma once

#include "vmmon/device.h"

extern const VMMonDeviceOps vmciAbsent;
