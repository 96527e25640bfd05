// The VNC server in the configuration tree. Works in both directions.
//
// Clients get the key schedule of the password, in base64, and never the password itself.
#pragma once

#include <string>

#include "lib/vmdbvmcfg/mapRows.h"

VmdbError VmdbVmCfgMapVNC(VmdbVmCfgTransfer* transfer);

// What "RemoteDisplay.vnc.key" holds for a password, which is wiped. As secret as the password.
std::string VNC_DeriveKey(std::string* password);
