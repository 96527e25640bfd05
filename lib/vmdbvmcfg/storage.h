// Storage controllers, and the disks and CD-ROM drives on them, in the configuration tree. All
// calls work in both directions.
#pragma once

#include "lib/vmdbvmcfg/mapRows.h"

VmdbError VmdbVmCfgMapScsiCtlr(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapNvmeCtlr(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapSataCtlr(VmdbVmCfgTransfer* transfer);

// Hard disks and CD-ROM drives are counted over all buses, in the order of the reads. A write gives
// an absent SCSI or NVMe controller back to the machine when there is a device on it, so the
// controllers are written first.
VmdbError VmdbVmCfgMapIde(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapScsi(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapNvme(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapSata(VmdbVmCfgTransfer* transfer);
