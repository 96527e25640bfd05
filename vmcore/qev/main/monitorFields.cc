#include "vmcore/qev/main/monitorFields.h"

#include "lib/config/cfgView.h"
#include "lib/config/configDB.h"

namespace {

MonitorAssist GetAssist(const char* key) {
    static constexpr CfgEnumEntry kWords[] = {
        {"automatic", static_cast<int>(MonitorAssist::Automatic)},
        {"hardware", static_cast<int>(MonitorAssist::Hardware)},
        {"software", static_cast<int>(MonitorAssist::Software)},
        {nullptr, -1}};
    return static_cast<MonitorAssist>(CfgView_GetEnum(ConfigDB_GetCfgView(), key, kWords));
}

}  // namespace

MonitorFields Monitor_GetFields() {
    return {.disableAcceleration = ConfigDB_GetBool(false, "disable_acceleration"),
            .virtualMMU = GetAssist("monitor.virtual_mmu"),
            .virtualExecution = GetAssist("monitor.virtual_exec"),
            .guestIntegrity = ConfigDB_GetBool(false, "guestIntegrity.enable"),
            .virtualVTd = ConfigDB_GetBool(false, "vvtd.enable"),
            .windowsVBS = ConfigDB_GetBool(false, "windows.vbs.enabled")};
}
