// Floppy drives, serial and parallel ports in the configuration tree. All calls work in both
// directions.
#pragma once

#include "lib/vmdbvmcfg/mapRows.h"

VmdbError VmdbVmCfgMapFloppy(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapSerial(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapParallel(VmdbVmCfgTransfer* transfer);
