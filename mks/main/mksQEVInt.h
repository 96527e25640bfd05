// What the files of the device "MKSQEV" share.
#pragma once

#include "qev/main/device/device.h"
#include "zorad/modules/MKS.h"

// Null while no machine is powered on.
Device* MKSQEV_GetDevice();

void MKSQEV_RegisterBackdoorCommands();
