// Settings that tell which adapters and disks a guest has.
//
// A guest that runs or is suspended knows its hardware, and can't go on with another one. Suspends,
// snapshots, moves and hot plug go by the machine's file, so that always describes what the guest
// has: a client's change waits for the next power-on that starts the guest afresh.
//
// Clients' changes are made on the main thread. Any thread may look at what waits.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "lib/config/cfgView.h"
#include "lib/dict/dictionary.h"

// Whether the setting has to wait with this value. `changes` has all that comes or waits with it.
bool HardwareSettings_MustWait(const std::string& name, const std::string& value,
                               Dictionary* changes);
// Leaves the value for that power-on. The one that the guest has takes back what waits.
void HardwareSettings_Leave(const std::string& name, const std::string& value);
// Both: false when the setting may change at once, or go, for which there is no value. What has
// waited for it doesn't any more. One that has to wait with going gets its default instead.
bool HardwareSettings_Postpone(const std::string& name, const std::optional<std::string>& value);

// Removes all that the file says of a device, and what waits.
void HardwareSettings_Remove(const std::string& device);

DictionaryPtr HardwareSettings_CopyWaiting();  // by name
void HardwareSettings_ForgetWaiting();         // the next power-on is to have what the file says
// The configuration as clients have made it, with what waits. For queries alone.
std::unique_ptr<CfgView> HardwareSettings_NewView();
