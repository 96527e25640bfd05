// The machine's configuration as a subtree of the tree database.
//
// Clients see and edit the configuration as a tree: an element of "dev/#" for each device, and
// groups of settings ("opt", "vnc", "sharedFolder"). Its schema is that of
// VmSchema_DeclareCfgState. These two calls carry it over, as a whole, in either direction.
//
// The context's current path is the root of the tree: that of the machine's configuration, or of a
// client's request, which has the same layout. Both calls belong to the main thread, work in the
// context's open transaction if there is one, and leave the current path as it was. They log a
// failure, and what they had done before it stays: the caller aborts the transaction or drops the
// staged changes.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "lib/config/cfgView.h"
#include "lib/vmdb/vmdb.h"

using VmdbVmCfgSettings = std::map<std::string, std::string>;  // texts by key

// Publishes the configuration, and removes the elements of devices that it doesn't have. Only nodes
// whose value differs are written. The path of the configuration's file is the name of a machine
// that has no name of its own; an empty one leaves the name as it is. The versions are those of
// "config.version" and "virtualHW.version". `devicesChanged` may be null; else it is set to whether
// the tree had the devices otherwise.
VmdbError VmdbVmCfg_CfgRead(VmdbCtx* context, const std::string& configPath, CfgView* view,
                            int32_t configVersion, int32_t hwVersion, bool* devicesChanged);

// Writes the tree into the configuration. A key is set only when its value differs from what the
// configuration answers, with its default. Sets `changed` to true when the configuration has
// changed, and otherwise leaves it alone.
//
// The tree also shows what isn't set, such as a name for a machine without one. So that a client
// only sets what it has changed, `unchanged` has what a write of the tree would set that the client
// has got: these keys are left alone while their values are the same.
VmdbError VmdbVmCfg_CfgWrite(VmdbCtx* context, CfgView* view, int32_t configVersion,
                             int32_t hwVersion, const VmdbVmCfgSettings& unchanged, bool* changed);
// What such a write would set. The configuration stays as it is.
VmdbError VmdbVmCfg_CfgRehearse(VmdbCtx* context, CfgView* view, int32_t configVersion,
                                int32_t hwVersion, VmdbVmCfgSettings* settings);
