// The displays of a PCI device plug-in, as screens of the machine.
//
// The plug-in says where a display's picture is in its memory, and says so again whenever that has
// changed. The picture is copied into a surface when a frame is made. One device at a time has the
// displays: the one that has set the function.
#pragma once

#include "devices/pcipassthru/pciPluginApi.h"

// With the device's lock held. Null gives the displays up, if they are the device's.
void PCIPluginDisplaySetOwner(PCIPluginDevice* device, PCIPluginDisplayFn function);
void PCIPluginDisplayEnable(PCIPluginDevice* device, bool enable);  // likewise if they are its own

int PCIPluginMks_SetDisplay(uint32_t display, const PCIPluginDisplay* picture);
