// Processors, memory and the VMI ROM in the configuration tree. All calls work in both directions.
#pragma once

#include "lib/vmdbvmcfg/mapRows.h"

VmdbError VmdbVmCfgMapVcpu(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapVmi(VmdbVmCfgTransfer* transfer);
VmdbError VmdbVmCfgMapMemory(VmdbVmCfgTransfer* transfer);
