// Which settings wait for the next power-on while the machine has a guest: those of its hardware,
// in the table below.
//
// A guest that runs or is suspended knows its hardware, and can't go on with another one. Suspends,
// snapshots, moves and hot plug go by the machine's file, so that always describes what the guest
// has: a client's change waits in the file (qev/main/config/atPowerOn.h) for the next power-on that
// starts the guest afresh. That one applies all that waits before any module reads a setting.
//
// Clients' changes are made on the main thread. Any thread may look at what waits.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "lib/config/cfgView.h"
#include "lib/dict/dictionary.h"

// Whose setting it is: "memsize" and "firmware" are the machine's, "scsi0.virtualDev" an adapter's
// and "scsi0:0.fileName" a disk's. The tree database's clients change the first two kinds by hot
// plug (management/vmdb/cfgState.cc), so they see there what the guest has, and of the others what
// waits.
enum class HardwareOf { Machine, AdapterOrDisk, MachineWithoutHotPlug, Adapter, Disk };

struct HardwareSetting {
    HardwareOf of;
    std::string_view name;
    std::string_view byDefault;  // what holds without an entry
};
inline constexpr HardwareSetting kHardwareSettings[] = {
    {HardwareOf::Machine, "memsize", "32"},
    {HardwareOf::Machine, "numvcpus", "1"},
    {HardwareOf::Machine, "virtualHW.version", "1"},
    {HardwareOf::AdapterOrDisk, "present", "FALSE"},
    {HardwareOf::MachineWithoutHotPlug, "guestOS", ""},  // many defaults go by it
    {HardwareOf::MachineWithoutHotPlug, "firmware", "bios"},
    {HardwareOf::MachineWithoutHotPlug, "uefi.secureBoot.enabled", "FALSE"},
    {HardwareOf::MachineWithoutHotPlug, "cpuid.coresPerSocket", "1"},
    {HardwareOf::MachineWithoutHotPlug, "vhv.enable", "FALSE"},
    {HardwareOf::Adapter, "virtualDev", ""},       // the first type of its class
    {HardwareOf::Adapter, "pciSlotNumber", "-1"},  // any that is free
    {HardwareOf::Adapter, "sharedBus", "none"},
    {HardwareOf::Adapter, "functions", "1"},
    {HardwareOf::Disk, "fileName", ""},
    {HardwareOf::Disk, "deviceType", "disk"},
    {HardwareOf::Disk, "mode", "persistent"},
    {HardwareOf::Disk, "writeThrough", "FALSE"},
    {HardwareOf::Disk, "digest", "FALSE"},
};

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

DictionaryPtr HardwareSettings_CopyWaiting();  // by name: what clients of the tree see
void HardwareSettings_ForgetWaiting();  // the next power-on is to have the devices of the file
// The configuration as clients have made it, with what waits. For queries alone.
std::unique_ptr<CfgView> HardwareSettings_NewView();
