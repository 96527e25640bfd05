// USB controllers, the sound card and the display in the configuration tree. All calls work in both
// directions.
#pragma once

#include "lib/vmdbvmcfg/mapRows.h"

VmdbError VmdbVmCfgMapUsbCtlr(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapXhciCtlr(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapAudio(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapSVGA(VmdbVmCfgTransfer* transfer);
