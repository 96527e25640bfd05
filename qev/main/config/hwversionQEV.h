// What the machine's virtual hardware version has.
//
// Options are those of lib/hwversion/hwversion.h. Any thread, without "configDBLock".
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct HWVersionChange;
struct HWVersionDevice;

// Whether the running machine has the named feature ("pci.persistentSlots"): as its configuration
// says under that key, else as its "virtualHW.version" has it.
bool HWVersionQEV_ConfigGetBool(const std::string& option);
// The same as if the machine had that version.
bool HWVersionQEV_ConfigGetBoolForVersion(uint32_t version, const std::string& option);

// The most memory that the machine's virtual hardware version takes.
uint32_t HWVersionQEV_GetMaxMemoryMB();

// Change the machine's configuration as their namesakes in lib/hwversion/hwversion.h change a
// dictionary.
void HWVersionQEV_DisableUnsupportedDevices(const std::vector<HWVersionDevice>& devices);
void HWVersionQEV_ApplyUpgradeChanges(const std::vector<HWVersionChange>& changes);
