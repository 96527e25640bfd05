// The walks over the init table and the power-on table.
//
// Both run on the main thread. Rows are claimed through lib/moduleTable/moduleRows.h; an absent
// module's row is passed over.
#pragma once

#include <span>

#include "lib/moduleTable/moduleRows.h"

// Starts the modules of the init table in order. False when one failed: the user has been told why
// where the module has said so, and those started before it have been ended again.
bool ModuleTable_Init();
// Ends the modules that ModuleTable_Init started, the last one first.
void ModuleTable_Exit();

// Powers the modules on in order. Each with a power-off gets a device record, so that powering off
// the machine's devices (DevicesPowerOffAll) undoes what was done, newest first. False when one
// failed, with its messages pending, or when the user cancelled; what was done remains then.
[[nodiscard]] bool ModuleTable_PowerOn();

// The tables as built: null for the row of an absent module.
std::span<const ModuleInitEntry* const> ModuleTable_InitRows();
std::span<const ModulePowerOnEntry* const> ModuleTable_PowerOnRows();
