// For tests: single modules of the power-on table, by name.
//
// `occurrence` tells rows of the same name apart: 0 is the first. A name that the table lacks, or a
// module that isn't built, ends the test program.
#pragma once

#include <string_view>

#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "qev/main/moduleTable.h"

inline const ModulePowerOnEntry& FindModule(std::string_view name, int occurrence = 0) {
    for (const ModulePowerOnEntry* entry : ModuleTable_PowerOnRows()) {
        if (entry != nullptr && entry->name == name && occurrence-- == 0) {
            return *entry;
        }
    }
    Panic("No module '%.*s' is built.\n", static_cast<int>(name.size()), name.data());
}

// Unlike the table's walk, this registers no device record: the test calls PowerOffModule itself.
inline bool PowerOnModule(std::string_view name, int occurrence = 0) {
    return FindModule(name, occurrence).powerOn();
}

// The same for the init table.
inline const ModuleInitEntry& FindInitModule(std::string_view name) {
    for (const ModuleInitEntry* entry : ModuleTable_InitRows()) {
        if (entry != nullptr && entry->name == name) {
            return *entry;
        }
    }
    Panic("No module '%.*s' is built.\n", static_cast<int>(name.size()), name.data());
}

inline void PowerOffModule(std::string_view name) { FindModule(name).powerOff(nullptr); }
