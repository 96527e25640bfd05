// Rolling snapshots and the policy at power-off ("undo point") in the configuration tree. Both
// calls work in both directions.
#pragma once

#include "lib/vmdbvmcfg/mapRows.h"

VmdbError VmdbVmCfgMapRollingTiers(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapUndopoint(VmdbVmCfgTransfer* transfer);
