// The chipset model: an Intel 440BX host bridge with its AGP bridge, which brings the PIIX4 south
// bridge (devices/chipset/) and the firmware's ROM. Others reach it through chipset.h.
#pragma once

#include "devices/chipset/chipset.h"

extern const ChipsetOps cs440bx;
