// The machine's general settings, the overrides of CPUID and the kinds of power operations, in the
// configuration tree. All calls work in both directions.
#pragma once

#include "lib/vmdbvmcfg/mapRows.h"

VmdbError VmdbVmCfgMapMisc(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapCpuId(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapPowerType(VmdbVmCfgTransfer* transfer);
