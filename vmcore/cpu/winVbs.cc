#include "vmcore/cpu/winVbs.h"

#include "lib/config/configDB.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/host/iopl.h"
#include "qev/main/host/vmmonUser.h"
#include "vmcore/cpu/hvCapsInt.h"
#include "vmcore/cpu/msr.h"
#include "vmcore/monitorControl.h"
#include "vmcore/sharedArea.h"

namespace {

constexpr int kModeBasedExecution = 22;  // of the secondary controls

bool PowerOn() {
    if (WinVBS_IsEnabled() && IOPL_InHypervisor()) {
        Msg_AppendAndPost(
            MsgSeverity::Error,
            "@&!*@*@(msg.vbs.nested)Running a VBS guest nested inside of another VM will result in "
            "severely degraded performance and is not recommended.");
    }
    *SharedArea_GetPerVM<uint8_t>("vnptSimMBXEnabled") = WinVBS_SimMBXEnabled();
    return true;
}
POWERON_ROW(141, "WinVBS", PowerOn, nullptr);

}  // namespace

bool WinVBS_IsEnabled() {
    return HWVersionQEV_ConfigGetBool("windows.vbs.available") &&
           ConfigDB_GetBool(false, "windows.vbs.enabled");
}

bool WinVBS_SimMBXPermitted() {
    return HV_HostIsVTx() && ConfigDB_GetBool(WinVBS_IsEnabled(), "vvt.simMBX.permitted") &&
           HWVersionQEV_ConfigGetBool("vvt.simMBX.available") &&
           ConfigDB_GetBool(false, "vhv.enable");
}

bool WinVBS_SimMBXEnabled() {
    return WinVBS_SimMBXPermitted() &&
           (!MSR_Allows(VMMon_GetMSR(kMSRVMXSecondary), kModeBasedExecution) ||
            MonitorControl_IsSet(MONITOR_CONTROL_DISABLE_HW_MBX));
}
