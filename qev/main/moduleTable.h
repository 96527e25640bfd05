// The walks over the init table and the power-on table.
//
// All calls run on the main thread. Rows are claimed through lib/moduleTable/moduleRows.h.
#pragma once

// Starts the modules of the init table in order. False when one failed; those started before it
// have been ended again.
bool ModuleTable_Init();

// Ends the modules that ModuleTable_Init started, the last one first.
void ModuleTable_Exit();
