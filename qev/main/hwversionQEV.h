// What the machine's virtual hardware version has.
#pragma once

#include <cstdint>
#include <string>

// Whether the running machine has the named feature ("pci.persistentSlots"): as its configuration
// says under that key, else as its "virtualHW.version" has it. Any thread.
bool HWVersionQEV_ConfigGetBool(const std::string& option);

// The most memory that the machine's virtual hardware version takes. Any thread.
uint32_t HWVersionQEV_GetMaxMemoryMB();
