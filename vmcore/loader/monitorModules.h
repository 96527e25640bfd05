// Choosing a module of the monitor.
//
// The kinds are defined in monitorModules.def. Who knows which module of a kind the machine needs
// says so with one line at global scope of its own source:
//
//     MONITOR_MODULE_CHOOSER(AHCI, ChooseMonitorModule);
//
// The kind is checked when the claim is compiled; a second claim fails the link. A device without a
// chooser has no module.
#pragma once

#include <string_view>

// The module's name ("ahci-ahci"), or null when the machine needs none of the kind, which only
// devices may answer. Called once, while the monitor's image is built: the place to reserve shared
// variables (SharedArea_Reserve). Main thread.
using MonitorModuleChooser = const char* (*)();

namespace monitorModules {

constexpr bool IsKind(std::string_view name) {
#define MONITOR_MODULE(kind, module) \
    if (name == #kind) {             \
        return true;                 \
    }
#define MONITOR_DEVICE_MODULE(kind) MONITOR_MODULE(kind, nullptr)
#include "vmcore/loader/monitorModules.def"
#undef MONITOR_DEVICE_MODULE
#undef MONITOR_MODULE
    return false;
}

}  // namespace monitorModules

#define MONITOR_MODULE_CHOOSER(kind, chooser)                                           \
    static_assert(monitorModules::IsKind(#kind), "no such kind in monitorModules.def"); \
    extern "C" {                                                                        \
    extern const MonitorModuleChooser monitorModuleChooser_##kind;                      \
    [[gnu::used]] const MonitorModuleChooser monitorModuleChooser_##kind = chooser;     \
    }                                                                                   \
    static_assert(sizeof ::monitorModuleChooser_##kind != 0)
