// Network adapters in the configuration tree. Works in both directions.
#pragma once

#include "lib/vmdbvmcfg/mapRows.h"

VmdbError VmdbVmCfgMapNic(VmdbVmCfgTransfer* transfer);
