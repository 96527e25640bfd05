// The monitor's switches: what the guest's system and the configuration make of them, and the
// backdoor command through which test code asks for them.
#include "vmcore/monitorControl.h"

#include <strings.h>

#include <atomic>
#include <cstring>
#include <iterator>
#include <string>

#include "lib/config/configDB.h"
#include "lib/hwversion/guestOS.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/checksum.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "qev/main/host/iopl.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/monitorAction.h"
#include "vmcore/sharedArea.h"

namespace {

constexpr std::string_view kPrefix = "monitor_control.";

constexpr const char* kNames[] = {
#define MONITOR_CONTROL(number, constant, name) name,
#include "vmcore/monitorControlFlags.inc"
#undef MONITOR_CONTROL
};
constexpr int kNamedFlags = std::size(kNames);

std::string NameOf(int flag) {
    return flag < kNamedFlags ? kNames[flag]
                              : "available" + std::to_string(kMonitorControlFlags - 1 - flag);
}

// ---- Where the flags are -----------------------------------------------------------------------

// Bit n % 32 of word n / 32 stands for flag n.
struct MonitorControlWords {
    std::atomic<uint32_t> words[kMonitorControlFlags / 32];
};

// Until the monitor has them, and again when it is gone.
struct {
    std::atomic<bool> published;
    MonitorControlWords flags;
} sharedCflagsData;

MonitorControlWords* monitorControlFlags = nullptr;  // the shared variable, while published

MonitorControlWords& Current() {
    return sharedCflagsData.published ? *monitorControlFlags : sharedCflagsData.flags;
}

void Copy(const MonitorControlWords& from, MonitorControlWords* to) {
    for (size_t word = 0; word < std::size(from.words); word++) {
        to->words[word] = from.words[word].load();
    }
}

void Assign(MonitorControlFlag flag, bool on) {
    if (on) {
        MonitorControl_Set(flag);
    } else {
        MonitorControl_Clear(flag);
    }
}

// ---- Rules for guest systems -------------------------------------------------------------------

bool IsAny(GuestOSId) { return true; }
bool IsWin95Or98(GuestOSId id) { return GuestOS_IsOneOf(id, {GUEST_OS_WIN95, GUEST_OS_WIN98}); }
bool IsUbuntu32(GuestOSId id) { return id == GUEST_OS_UBUNTU; }
bool IsOther64(GuestOSId id) { return id == GUEST_OS_OTHER_64; }

// In this order: later rules override earlier ones.
constexpr struct {
    MonitorControlFlag flag;
    bool on;
    bool (*isFor)(GuestOSId guest);
} kRules[] = {
    {MONITOR_CONTROL_DIRTY_ON_UNLOCK, false, IsAny},
    {MONITOR_CONTROL_SLOWLOOP, true, IsWin95Or98},
    {MONITOR_CONTROL_HALT_DESCHED, true, IsAny},
    {MONITOR_CONTROL_LOG_VMSAMPLE, false, IsAny},
    {MONITOR_CONTROL_ENABLE_BIOS_REBOOT_WORKAROUND, true, IsUbuntu32},
    {MONITOR_CONTROL_ENABLE_ZEROMDA_IRQLATCH, true, GuestOS_IsLinux},
    {MONITOR_CONTROL_ENABLE_IRQSPACING, true, GuestOS_IsWin9x},
    {MONITOR_CONTROL_STARTUP_DELAY, true, GuestOS_IsSolaris},
    {MONITOR_CONTROL_STARTUP_INTERLOCK, true, GuestOS_IsWinNT},
    {MONITOR_CONTROL_VIRTUAL_RDTSC, true, IsAny},
    {MONITOR_CONTROL_ENABLE_PMATCH_W2KIDLE, true, GuestOS_IsWin2000},
    {MONITOR_CONTROL_ENABLE_PMATCH_W2KVGA, true, GuestOS_IsWin2000},
    {MONITOR_CONTROL_ENABLE_E1000_IMS_WORKAROUND, true, GuestOS_IsWindows},
    {MONITOR_CONTROL_ENABLE_CLEAR_IRR_ON_SOFT_DISABLE, true, GuestOS_IsLinux64},
    {MONITOR_CONTROL_ENABLE_SOFT_RESET_CLEAR_TSC, true, GuestOS_IsLinux64},
    {MONITOR_CONTROL_ENABLE_SOFT_RESET_CLEAR_TSC, true, GuestOS_IsWin8OrHigher},
    {MONITOR_CONTROL_RESTRICT_BACKDOOR, true, GuestOS_IsZULkernel4},
    {MONITOR_CONTROL_RESTRICT_BACKDOOR, false, GuestOS_IsZULkernel5},
    {MONITOR_CONTROL_DISABLE_VPMC_MSR_GP, true, GuestOS_IsZULkernel},
    {MONITOR_CONTROL_DISABLE_VPMC_MSR_GP, true, IsOther64},
    {MONITOR_CONTROL_DISABLE_VPMC_MSR_GP, true, GuestOS_IsWin10OrHigher},
};

void ApplyGuestRules() {
    const GuestOSId guest = GuestOS_GetId();
    for (const auto& rule : kRules) {
        if (rule.isFor(guest)) {
            Assign(rule.flag, rule.on);
        }
    }
}

// ---- Settings ----------------------------------------------------------------------------------

bool IsName(const char* name) {
    for (int flag = 0; flag < kMonitorControlFlags; flag++) {
        if (strcasecmp(name, NameOf(flag).c_str()) == 0) {
            return true;
        }
    }
    return false;
}

// Misspelt settings only leave a trace in the log.
void CheckNames() {
    bool allKnown = true;
    ConfigDB_Iterate([&](const std::string& key, const std::string&, int) {
        if (strncasecmp(key.c_str(), kPrefix.data(), kPrefix.size()) == 0 &&
            !IsName(key.c_str() + kPrefix.size())) {
            allKnown = false;
            Msg_AppendFormatted(
                "@&!*@*@(msg.monitorcontrol.unrecognized.config.name)The configuration file "
                "\"%s\" contains an unrecognized monitor control: \"%s\"\n",
                ConfigDB_GetConfigFileName().value_or("unknown").c_str(), key.c_str());
        }
        return true;
    });
    if (!allKnown) {
        Msg_Reset(true);
    }
}

void ApplySettings() {
    for (int flag = 0; flag < kMonitorControlFlags; flag++) {
        const std::string name = NameOf(flag);
        if (!ConfigDB_NotSet("monitor_control.%s", name.c_str())) {
            Assign(static_cast<MonitorControlFlag>(flag),
                   ConfigDB_GetBool(false, "monitor_control.%s", name.c_str()));
        }
    }
    if (!ConfigDB_NotSet("monitor.SleepWhenIdle")) {
        Assign(MONITOR_CONTROL_HALT_DESCHED, ConfigDB_GetBool(false, "monitor.SleepWhenIdle"));
    }
    Assign(MONITOR_CONTROL_DEBUGCTL_LBR,
           ConfigDB_GetBool(false, "monitor_control.debugctl_lbr") && !IOPL_InHypervisor());
    Assign(MONITOR_CONTROL_ENABLE_GUESTDEBUGONSTART,
           ConfigDB_GetBool(false, "monitor.debugOnStartGuest32"));
    Assign(MONITOR_CONTROL_ENABLE_GUESTDEBUGON64BIT,
           ConfigDB_GetBool(false, "monitor.debugOnStartGuest64"));
    Assign(MONITOR_CONTROL_ENABLE_VPROBES, ConfigDB_GetBool(false, "vprobe.enable"));
    MonitorControl_Set(MONITOR_CONTROL_DISABLE_MMU_LARGEPAGES);
    if (HWVersionQEV_ConfigGetBool("windows.vbs.available") &&
        ConfigDB_GetBool(false, "windows.vbs.enabled") &&
        ConfigDB_NotSet("monitor_control.enable_vmcs_shadow_opt")) {
        MonitorControl_Set(MONITOR_CONTROL_ENABLE_VMCS_SHADOW_OPT);
    }
    if (ConfigDB_GetBool(false, "smx.enable")) {
        MonitorControl_Set(MONITOR_CONTROL_STARTUP_DELAY);
    }
}

bool PowerOnEarly() {
    CheckNames();
    ApplyGuestRules();
    ApplySettings();
    return true;
}

void PowerOffEarly(Device*) {
    for (std::atomic<uint32_t>& word : sharedCflagsData.flags.words) {
        word = 0;
    }
}

bool StressOptionsPowerOn() { return true; }

// ---- Sharing -----------------------------------------------------------------------------------

// Modules that power off after the shared area still ask for flags: they get the process's copy.
void Unpublish(Device* device) {
    Copy(*monitorControlFlags, &sharedCflagsData.flags);
    sharedCflagsData.published = false;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = Unpublish,
};

bool PowerOn() {
    monitorControlFlags = SharedArea_GetPerVM<MonitorControlWords>("monitorControlFlags");
    Copy(sharedCflagsData.flags, monitorControlFlags);
    sharedCflagsData.published = true;
    Device_Register(new Device("MonitorControl", &kDeviceOps));
    return true;
}

// ---- The backdoor command ----------------------------------------------------------------------

constexpr uint32_t kNotSupported = 0xdeafc0de;
constexpr uint32_t kNameMismatch = 0xdeadc0de;

struct Answer {  // for EAX and ECX
    uint32_t value;
    uint32_t status;
};

// The guest may ask for any number; those beyond the last word are looked up in it.
bool IsSetClamped(uint32_t flag) {
    const uint32_t inRange = flag < kMonitorControlFlags ? flag : 96 + flag % 32;
    return MonitorControl_IsSet(static_cast<MonitorControlFlag>(inRange));
}

// `argument`: the flag's number and, above it, the checksum of its name, which tells whether the
// guest's tests were built for this list of flags.
Answer IsSetByName(uint32_t argument) {
    const uint32_t flag = argument & 0xffff;
    const uint32_t checksum = argument >> 16;
    if (flag < kMonitorControlFlags) {
        const std::string name = NameOf(static_cast<int>(flag));
        if ((Util_Crc32(name.data(), name.size()) & 0xffff) == checksum) {
            return {IsSetClamped(flag), 0};
        }
    }
    Log("CFLAG_ISSET_CRC mismatch. num == %d  crc == %d\n", static_cast<int>(flag),
        static_cast<int>(checksum));
    Log("tavrin version doesn't match qev, expect test failure.\n");
    return {0, kNameMismatch};
}

Answer ServeBackdoor(uint32_t command, uint32_t argument) {
    switch (command) {
        case 2:
            return {IsSetClamped(argument), 0};
        case 3:
            MonitorAction_EnqueueMsg(MonitorAction_BuildMsg(MONITOR_MSG_CONTROL, argument),
                                     MonitorAction_TargetVCPU());
            return {0, 0};
        case 7:
        case 8:
        case 9:
        case 15:
            return {0, 0};
        case 13:
            return {static_cast<uint32_t>(Hostinfo_NumProcessors()), 0};
        case 23:
            return {IOPL_InHypervisor(), 0};
        case 26:
            return IsSetByName(argument);
        case 11:
        case 14:
        case 25:
        case 27:
            return {0, kNotSupported};
        default:
            Log("bad monitor backdoor command %d\n", static_cast<int>(command));
            return {0, kNotSupported};
    }
}

}  // namespace

bool MonitorControl_IsSet(MonitorControlFlag flag) {
    return (Current().words[flag / 32] >> flag % 32 & 1) != 0;
}
void MonitorControl_Set(MonitorControlFlag flag) { Current().words[flag / 32] |= 1u << flag % 32; }
void MonitorControl_Clear(MonitorControlFlag flag) {
    Current().words[flag / 32] &= ~(1u << flag % 32);
}

void MonitorControl_SetLogVMSample(bool on) {
    if (theCurrentVM == nullptr) {
        return;
    }
    Log("Setting log_vmsample: %d\n", on);
    if (MonitorControl_IsSet(MONITOR_CONTROL_LOG_VMSAMPLE) == on) {
        return;
    }
    Assign(MONITOR_CONTROL_LOG_VMSAMPLE, on);
    if (sharedCflagsData.published) {
        MonitorAction_RaiseOnAll(MONITOR_ACTION_CONTROL_FLAGS);
    }
}

void MonitorControl_LogDisableAccel(bool on) {
    if (theCurrentVM != nullptr) {
        Log("Setting disableAccel: %d\n", on);
    }
}

bool MonitorControl_ConfigWriteAllowed() { return true; }

uint32_t MonitorControl_BackdoorCallback(void*) {
    const Answer answer = ServeBackdoor(VC_GetReg32(VCPU_RCX) >> 16, VC_GetReg32(VCPU_RBX));
    VC_SetReg32(VCPU_RCX, answer.status);
    return answer.value;
}

POWERON_ROW(16, "MonitorControlEarly", PowerOnEarly, PowerOffEarly);
POWERON_ROW(24, "StressOptions", StressOptionsPowerOn, nullptr);
POWERON_ROW(55, "MonitorControl", PowerOn, nullptr);
