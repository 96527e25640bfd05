// The monitor's settings as management clients see them: the module "Monitor".
#include "lib/config/cfgView.h"
#include "lib/config/configDB.h"
#include "zorad/modules/Monitor.h"

namespace {

constexpr CfgEnumEntry kMMUs[] = {{"automatic", MonitorFields::MONITOR_VMMU_AUTOMATIC},
                                  {"hardware", MonitorFields::MONITOR_VMMU_HARDWARE},
                                  {"software", MonitorFields::MONITOR_VMMU_SOFTWARE},
                                  {nullptr, -1}};
constexpr CfgEnumEntry kExecutions[] = {{"automatic", MonitorFields::MONITOR_VEXEC_AUTOMATIC},
                                        {"hardware", MonitorFields::MONITOR_VEXEC_HARDWARE},
                                        {"software", MonitorFields::MONITOR_VEXEC_SOFTWARE},
                                        {nullptr, -1}};

void FieldsGet(Device*, MonitorFields* fields) {
    CfgView* const view = ConfigDB_GetCfgView();
    *fields = {.useVirtualMmu = static_cast<MonitorFields::VirtualMMUType>(
                   CfgView_GetEnum(view, "monitor.virtual_mmu", kMMUs)),
               .useVirtualExec = static_cast<MonitorFields::VirtualExecType>(
                   CfgView_GetEnum(view, "monitor.virtual_exec", kExecutions)),
               .disableAcceleration = ConfigDB_GetBool(false, "disable_acceleration"),
               .enableGuestIntegrity = ConfigDB_GetBool(false, "guestIntegrity.enable"),
               .enableVvtd = ConfigDB_GetBool(false, "vvtd.enable"),
               .enableVbs = ConfigDB_GetBool(false, "windows.vbs.enabled")};
}

}  // namespace

const ZoradVTable_Monitor _zoradvtable_Monitor = {.fieldsGet = FieldsGet};
