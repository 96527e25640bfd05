// PCI bridges, passed-through PCI devices and the VMCI device in the configuration tree. All calls
// work in both directions.
#pragma once

#include "lib/vmdbvmcfg/mapRows.h"

VmdbError VmdbVmCfgMapPciBridge(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapPciPassthru(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapVMCI(VmdbVmCfgTransfer* transfer);
