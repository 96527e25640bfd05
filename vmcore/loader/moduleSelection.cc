// The table of module kinds with their choosers, and the walk over it.
#include "vmcore/loader/moduleSelection.h"

#include <algorithm>
#include <string_view>

#include "lib/log/log.h"
#include "vmcore/loader/monitorModules.h"

// Kinds that nobody claims have a null chooser.
extern "C" {
#define MONITOR_MODULE(kind, module) \
    extern const MonitorModuleChooser monitorModuleChooser_##kind __attribute__((weak));
#define MONITOR_DEVICE_MODULE(kind) MONITOR_MODULE(kind, nullptr)
#include "vmcore/loader/monitorModules.def"
#undef MONITOR_DEVICE_MODULE
#undef MONITOR_MODULE
}

namespace {

struct Kind {
    const char* name;
    const char* module;  // without a chooser; null: the kind belongs to a device
    const MonitorModuleChooser* chooser;
};
const Kind kinds[] = {
#define MONITOR_MODULE(kind, module) {#kind, module, &monitorModuleChooser_##kind},
#define MONITOR_DEVICE_MODULE(kind) MONITOR_MODULE(kind, nullptr)
#include "vmcore/loader/monitorModules.def"
#undef MONITOR_DEVICE_MODULE
#undef MONITOR_MODULE
};

bool IsOfKind(std::string_view module, std::string_view kind) {
    return module.starts_with(kind) && (module.size() == kind.size() || module[kind.size()] == '-');
}

}  // namespace

std::vector<std::string> MonitorModules_Select() {
    std::vector<std::string> modules;
    for (const Kind& kind : kinds) {
        const char* module = kind.chooser ? (*kind.chooser)() : kind.module;
        if (module != nullptr) {
            modules.emplace_back(module);
        }
    }
    for (const Kind& kind : kinds) {
        const auto count = std::ranges::count_if(
            modules, [&](const std::string& module) { return IsOfKind(module, kind.name); });
        if (kind.module != nullptr && count != 1) {
            Log("VMLoader: %d modules of the kind %s.\n", static_cast<int>(count), kind.name);
            return {};
        }
    }
    return modules;
}
