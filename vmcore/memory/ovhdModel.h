// The overhead model's answers: what a machine of this configuration needs beside its guest memory.
//
// The model itself is a Scheme program (vmcore/memory/overheadModel.scm) that reads the
// machine's configuration. Its module must be powered on ("VMOvhd"). Main thread.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "vmcore/memory/ovhdMem.h"

// Gives every category its kind and its reservation for this power-on. False, logged, when the
// model has no answer.
[[nodiscard]] bool OvhdMem_PowerOn();

// The sums for a guest memory of `guestPages`; 0 takes the machine's own. False when the model has
// no answer.
[[nodiscard]] bool OvhdModel_GetOverheads(uint32_t guestPages, OvhdMemTotals* totals);

// ---- Settings of devices that aren't in the machine's configuration ----
//
// The model sees them as "#disk0.capacityMB" or "#nvdimm0.size": the number is the device's place
// among the registered ones. They are kept from the power-on of "OvhdMem" to its power-off; outside
// of that time nothing is stored and every key is absent. Any thread.

using OvhdMemSettings = std::map<std::string, std::string>;  // "capacityMB" to "20480"

// `device` tells the sets apart; one replaces what was added for the same device. The model sees a
// change that is for later with the next one that isn't.
enum class OvhdMemEffect { Later, Now };
void OvhdMem_AddDiskConfig(const void* device, OvhdMemSettings settings, OvhdMemEffect);
void OvhdMem_AddNvdimmConfig(const void* device, OvhdMemSettings settings, OvhdMemEffect);
void OvhdMem_RemoveDiskConfig(const void* device);  // now

// Every key and value as the model sees them, for the management clients.
std::vector<std::pair<std::string, std::string>> OvhdMemGetFields();

// As the calls of lib/config/configDB.h, for keys that begin with "#".
int64_t OvhdMem_ConfigGetInt64(int64_t defaultValue, const std::string& key);
int32_t OvhdMem_ConfigGetInt32(int32_t defaultValue, const std::string& key);
std::optional<std::string> OvhdMem_ConfigGetString(const char* defaultValue,
                                                   const std::string& key);
bool OvhdMem_ConfigGetBool(bool defaultValue, const std::string& key);
int32_t OvhdMem_ConfigGetTriState(int32_t defaultValue, const std::string& key);
bool OvhdMem_ConfigNotSet(const std::string& key);
