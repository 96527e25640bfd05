// What the guest and its tools may do, and how they fit in with the host's desktop, in the
// configuration tree. All calls work in both directions.
#pragma once

#include "lib/vmdbvmcfg/mapRows.h"

VmdbError VmdbVmCfgMapToolScripts(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapToolPolicies(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapToolsPendingDeployPkg(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapApplianceView(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapUnity(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapNotificationArea(VmdbVmCfgTransfer* transfer);
// This one only reads.
VmdbError VmdbVmCfgReadReadme(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgRWGuestIsolation(VmdbVmCfgTransfer* transfer);
