// The machine's options ("opt") and the priority of its process, in the configuration tree. Both
// calls work in both directions.
#pragma once

#include "lib/vmdbvmcfg/mapRows.h"

VmdbError VmdbVmCfgMapOpt(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapPriority(VmdbVmCfgTransfer* transfer);
