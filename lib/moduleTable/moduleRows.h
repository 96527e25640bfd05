// Claiming a row of the init table or of the power-on table.
//
// A module that runs at process start or at power-on is listed, in order, in initTable.def or
// powerOnTable.def. Its own source makes the row live with one line at global scope:
//
//     POWERON_ROW(67, "MainMem", MainMem_PowerOn, nullptr);
//
// Index, name and the presence of each function are checked against the list when the claim is
// compiled; a second claim of the same row fails the link, and so does a row that nobody claims,
// unless the build has QEV_ALL_ROWS off: then it is skipped at run time (see moduleTable.h).
#pragma once

#include <cstddef>
#include <string_view>

struct Device;

// Starts a module. Returns false when it could not start; where the user must be told why, a
// message has been appended to the calling thread's pending messages. Runs on the main thread.
using ModuleStartFn = bool (*)();
using ModuleExitFn = void (*)();
// Undoes a power-on. Gets the device record that the table registered for the module.
using ModulePowerOffFn = void (*)(Device* device);

struct ModuleInitEntry {
    const char* name;
    ModuleStartFn init;  // may be null
    ModuleExitFn exit;   // may be null
};

struct ModulePowerOnEntry {
    const char* name;
    ModuleStartFn powerOn;      // may be null
    ModulePowerOffFn powerOff;  // may be null; else the module gets a device record
};

namespace moduleRows {

struct Row {
    int index;
    std::string_view name;
    bool starts;  // neither this nor `stops`: nobody claims the row
    bool stops;
};

inline constexpr Row kInit[] = {
#define INIT_MODULE(index, name, starts, stops) {index, name, starts, stops},
#define INIT_ABSENT(index, name) {index, name, false, false},
#include "lib/moduleTable/initTable.def"
#undef INIT_ABSENT
#undef INIT_MODULE
};

inline constexpr Row kPowerOn[] = {
#define POWERON_MODULE(index, name, starts, stops) {index, name, starts, stops},
#define POWERON_ABSENT(index, name) {index, name, false, false},
#include "lib/moduleTable/powerOnTable.def"
#undef POWERON_ABSENT
#undef POWERON_MODULE
};

constexpr bool Given(std::nullptr_t) { return false; }
template <typename F>
constexpr bool Given(F*) {
    return true;
}

template <size_t N>
constexpr bool Matches(const Row (&table)[N], size_t index, std::string_view name, bool starts,
                       bool stops) {
    return index < N && table[index].index == static_cast<int>(index) &&
           table[index].name == name && table[index].starts == starts &&
           table[index].stops == stops;
}

}  // namespace moduleRows

#define INIT_ROW(index, name, initFn, exitFn)                                                    \
    static_assert(moduleRows::Matches(moduleRows::kInit, index, name, moduleRows::Given(initFn), \
                                      moduleRows::Given(exitFn)),                                \
                  "no such row in initTable.def");                                               \
    extern "C" {                                                                                 \
    extern const ModuleInitEntry initRow##index;                                                 \
    [[gnu::used]] const ModuleInitEntry initRow##index = {name, initFn, exitFn};                 \
    }                                                                                            \
    static_assert(sizeof ::initRow##index != 0)

#define POWERON_ROW(index, name, powerOnFn, powerOffFn)                                       \
    static_assert(                                                                            \
        moduleRows::Matches(moduleRows::kPowerOn, index, name, moduleRows::Given(powerOnFn),  \
                            moduleRows::Given(powerOffFn)),                                   \
        "no such row in powerOnTable.def");                                                   \
    extern "C" {                                                                              \
    extern const ModulePowerOnEntry powerOnRow##index;                                        \
    [[gnu::used]] const ModulePowerOnEntry powerOnRow##index = {name, powerOnFn, powerOffFn}; \
    }                                                                                         \
    static_assert(sizeof ::powerOnRow##index != 0)
