// The VNC server in the configuration tree. Works in both directions.
//
// Clients get the key schedule of the password, in base64, and never the password itself.
#pragma once

#include "lib/vmdbvmcfg/mapRows.h"

VmdbError VmdbVmCfgMapVNC(VmdbVmCfgTransfer* transfer);
