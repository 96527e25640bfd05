// The adapters "pciPassthru0" to "pciPassthru15". Devices of the host aren't passed through: what
// asks for one is refused. Plug-ins can be such adapters (pciPluginApi.h).
//
// What the platform asks of them is declared in qev/calls/pci.h.
#pragma once

#include <string>

struct Device;

// Creates an adapter of the type "vmiop" (pciPlugin.cc).
bool PCIPlugin_Create(const std::string& name, int adapter, Device** device);
