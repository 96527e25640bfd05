// Folders that the host shares with the guest, and the guest's own folders that lead to the host,
// in the configuration tree. Both calls work in both directions.
#pragma once

#include "lib/vmdbvmcfg/mapRows.h"

VmdbError VmdbVmCfgMapSharedFolders(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapHgfsUsability(VmdbVmCfgTransfer* transfer);
