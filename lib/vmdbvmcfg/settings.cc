#include "lib/vmdbvmcfg/settings.h"

#include "lib/string/strUtil.h"

namespace {

using enum VmdbVmCfgType;

constexpr VmdbVmCfgEnumRow kKeyboardFilter[] = {{"allow"}, {"off"}, {"require"}};
constexpr VmdbVmCfgEnumRow kSensor[] = {{"disabled"}, {"manual"}, {"pass-through"}};
constexpr VmdbVmCfgEnumRow kVirtualization[] = {{"automatic"}, {"hardware"}, {"software"}};
constexpr VmdbVmCfgEnumRow kHostLocalSwap[] = {{"inherit"}, {"enabled"}, {"disabled"}};
constexpr VmdbVmCfgEnumRow kPlatforms[] = {{"both"}, {"windows"}, {"linux"}};
constexpr VmdbVmCfgEnumRow kProducts[] = {{"hosted"}, {"zul"}, {nullptr, "hosted"}};
constexpr VmdbVmCfgEnumRow kManaged[] = {{"UNKNOWN"}, {"TRUE"}, {"FALSE"}};

constexpr VmdbVmCfgRow kSettings[] = {
    {"productCompatibility", "virtualHW.productCompatibility", Word, nullptr, kProducts},
    {"virtualHW/scheduledUpgrade/version", "virtualHW.scheduledUpgrade.version", Int},
    {"virtualHW/scheduledUpgrade/when", "virtualHW.scheduledUpgrade.when", Str},
    {"virtualHW/scheduledUpgrade/state", "virtualHW.scheduledUpgrade.state", Str},
    {"virtualHW/scheduledUpgrade/reason", "virtualHW.scheduledUpgrade.reason", Str},
    {"guestOSAltName", "guestOSAltName", Str},
    {"annotation", "annotation", Str},
    {"uuid/location", "uuid.location", Str},
    {"uuid/bios", "uuid.bios", Str},
    {"uuid/action", "uuid.action", Str},
    {"stdinfile", "qev.stdin", Str, nullptr, {}, VmdbVmCfgWay::ReadOnly},
    {"stdoutfile", "qev.stdout", Str, nullptr, {}, VmdbVmCfgWay::ReadOnly},
    {"stderrfile", "qev.stderr", Str, nullptr, {}, VmdbVmCfgWay::ReadOnly},
    {"wwn/node", "wwn.node", Str},
    {"wwn/port", "wwn.port", Str},
    {"wwn/type", "wwn.type", Str},
    {"wwn/enabled", "wwn.enabled", Bool},
    {"ctkEnabled", "ctkEnabled", Bool},
    {"ctkDisallowed", "ctkDisallowed", Bool},
    {"bios/forceSetupOnce", "bios.forceSetupOnce", Bool},
    {"bios/bootDelay", "bios.bootDelay", Int},
    {"bios/bootDeviceClasses", "bios.bootDeviceClasses", Str},
    {"bios/bootOrder", "bios.bootOrder", Str},
    {"bios/hddOrder", "bios.hddOrder", Str},
    {"bios/bootRetryEnabled", "bios.bootRetry.enabled", Bool},
    {"bios/bootRetryDelay", "bios.bootRetry.delay", Int, "10000"},
    {"efi/legacyBootEnabled", "efi.legacyBoot.enabled", Bool},
    {"dataCacheMaxRAIOSize", "disklib.dataCacheMaxRAIOSize", Int, "-1"},
    {"suspendDisabled", "suspend.disabled", Bool},
    {"smcPresent", "smc.present", Bool},
    {"hpetPresent", "hpet0.present", Bool},
    {"ich7mPresent", "ich7m.present", Bool},
    {"bluetoothStartConnected", "usb.vbluetooth.startConnected", Bool},
    {"touchscreenPresent", "touchscreen.vusb.present", Bool},
    {"smbiosBoardIdReflectHost", "board-id.reflectHost", Bool},
    {"firmware", "firmware", Str, "bios"},
    {"secureBootEnabled", "uefi.secureBoot.enabled", Bool},
    {"vbsEnabled", "windows.vbs.enabled", Bool},
    {"vvtdEnabled", "vvtd.enable", Bool},
    {"buslogicNeeded", "buslogic.noDriver", Bool, "1"},
    {"lsilogicNeeded", "lsilogic.noDriver", Bool, "1"},
    {"sensorAccelerometer", "sensor.accelerometer", Word, "disabled", kSensor},
    {"sensorAmbientLight", "sensor.ambientLight", Word, "disabled", kSensor},
    {"sensorCompass", "sensor.compass", Word, "disabled", kSensor},
    {"sensorGyrometer", "sensor.gyrometer", Word, "disabled", kSensor},
    {"sensorInclinometer", "sensor.inclinometer", Word, "disabled", kSensor},
    {"sensorLocation", "sensor.location", Word, "disabled", kSensor},
    {"sensorOrientation", "sensor.orientation", Word, "disabled", kSensor},
    {"smbiosRestrictSerialCharset", "smbios.restrictSerialCharset", Bool},
    {"keyboardFilter", "mks.keyboardFilter", Word, "off", kKeyboardFilter},
    {"diskUuidEnabled", "disk.EnableUUID", Bool},
    {"useVirtualMmu", "monitor.virtual_mmu", Word, "automatic", kVirtualization},
    {"useVirtualExec", "monitor.virtual_exec", Word, "automatic", kVirtualization},
    {"debugStubAllow", "debugStub.allow", Bool, "1"},
    {"disableCopyPasteHG", "isolation.tools.copyPaste.HG.disable", Bool},
    {"disableCopyPasteGH", "isolation.tools.copyPaste.GH.disable", Bool},
    {"disableDragDropHG", "isolation.tools.dnd.HG.disable", Bool},
    {"disableDragDropGH", "isolation.tools.dnd.GH.disable", Bool},
    {"isolationToolsVMdebugDisable", "isolation.tools.vmdebug.disable", Bool},
    {"toolsSyncTime", "tools.syncTime", Bool},
    {"toolsInfoSizeLimit", "tools.setInfo.sizeLimit", Int, "1048576"},
    {"installationSourceDevice", "installationSourceDevice", Str},
    {"maxRemoteDisplayConnections", "RemoteDisplay.maxConnections", Int, "40"},
    {"toolsDesktopAutolock", "tools.guest.desktop.autolock", Bool},
    {"useToe", "net.toe", Bool, nullptr, {}, VmdbVmCfgWay::ReadOnly},
    {"logFileName", "log.fileName", Str},
    {"nvramFileName", "nvram", Str, "nvram"},
    {"hostLocalSwap", "sched.swap.hostLocal", Word, "inherit", kHostLocalSwap},
    {"onlineStandby", "chipset.onlineStandby", Bool},
    {"printers/enabled", "printers.enabled", Bool},
    {"printers/matchDefault", "printers.matchDefault", Bool, "1"},
    {"printers/updateIntervalSecs", "printers.updateIntervalSecs", Int, "60"},
    {"deploymentPlatform", "deploymentPlatform", Word, "windows", kPlatforms},
    {"policy/vm/setupComplete", "policy.vm.setupComplete", Bool, "1"},
    {"policy/vm/needsLockVM", "policy.vm.needsLockVM", Bool},
    {"policy/vm/managedVM", "policy.vm.managedVM", Word, "UNKNOWN", kManaged},
    {"policy/vm/mvmtid", "policy.vm.mvmtid", Str},
    {"policy/vm/mvmtid", "policy.vm.sourcevmid", Plain, nullptr, {}, VmdbVmCfgWay::WriteOnly},
    {"policy/vm/instanceid", "policy.vm.instanceid", Str},
    {"policy/vm/entitlementName", "policy.vm.entitlementName", Str},
    {"cryptoState", "cryptoState", Encrypted, nullptr, {}, VmdbVmCfgWay::ReadOnly},
    {"dataFileKey", "dataFileKey", Encrypted, nullptr, {}, VmdbVmCfgWay::ReadOnly},
    {"parentDataFileKeys", "ancestorDataFileKeys", Encrypted, nullptr, {}, VmdbVmCfgWay::ReadOnly},
    {"vmi/present", "vmi.present", Bool, nullptr, {}, VmdbVmCfgWay::ReadOnly},
    {"vassert/enabled", "vassert.enabled", Bool},
    {"vassert/logFile", "vassert.logFile", Str, "vlog.txt"},
    {"keyboardAndMouseProfile", "keyboardAndMouseProfile", Str},
    {"skipAntivirusCheck", "skipAntivirusCheck", Bool},
    {"xpMode/enabled", "xpMode.enabled", Bool},
    {"messageBusTunnelEnabled", "messageBus.tunnelEnabled", Bool},
};

// ReadSpecial gives these nodes their values.
constexpr VmdbVmCfgRow kWritten[] = {
    {"name", "displayName", Plain, nullptr, {}, VmdbVmCfgWay::WriteOnly},
    {"guestOS", "guestOS", Str, nullptr, {}, VmdbVmCfgWay::WriteOnly},
    {"virtualBattery", "chipset.useAcpiBattery", Bool, nullptr, {}, VmdbVmCfgWay::WriteOnly},
    {"virtualBattery", "chipset.useApmBattery", Bool, nullptr, {}, VmdbVmCfgWay::WriteOnly},
    {"extendedConfigFile", "extendedConfigFile", Str, nullptr, {}, VmdbVmCfgWay::WriteOnly},
};

// Clients know some systems by newer names than old files do.
constexpr VmdbVmCfgEnumRow kRenamedGuests[] = {
    {"nt4", "winnt"},
    {"win2000", "win2000pro"},
    {"winxp", "winxphome"},
    {"whistler", "winxphome"},
};

std::string GuestOSForClients(std::string name) {
    if (const VmdbVmCfgEnumRow* const renamed = VmdbVmCfgFindWord(kRenamedGuests, name)) {
        return renamed->value;
    }
    for (char& c : name) {
        c = c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c;
    }
    return name;
}

VmdbError ReadSpecial(VmdbVmCfgTransfer* transfer) {
    CfgView* const view = transfer->view;
    if (!transfer->configPath.empty()) {
        const std::string name =
            view->GetString(nullptr, "displayName", CfgSection::Plain).value_or("");
        VMDB_TRY(VmdbVmCfgSetString(transfer, "name", name.empty() ? transfer->configPath : name));
    }
    VMDB_TRY(VmdbVmCfgSetString(
        transfer, "guestOS", GuestOSForClients(view->GetString(nullptr, "guestOS").value_or(""))));
    VMDB_TRY(VmdbVmCfgSetBool(transfer, "virtualBattery",
                              view->GetBool(false, "chipset.useAcpiBattery") ||
                                  view->GetBool(false, "chipset.useApmBattery")));
    VMDB_TRY(VmdbVmCfgSetBool(transfer, "inVMTeam", view->GetBool(false, "inVMTeam")));
    const char* const fileKey =
        view->NotSet("extendedConfigFile") ? "mirraneFile" : "extendedConfigFile";
    return VmdbVmCfgSetString(transfer, "extendedConfigFile", view->GetString(nullptr, fileKey));
}

VmdbError WriteSpecial(VmdbVmCfgTransfer* transfer) {
    bool isInTeam;
    VMDB_TRY(Vmdb_GetBool(transfer->vmdb, "inVMTeam", &isInTeam));
    if (isInTeam) {
        VmdbVmCfgWriteBoolValue(transfer, "inVMTeam", false, true);
    } else {
        VmdbVmCfgUnset(transfer, "inVMTeam");
    }
    return VmdbVmCfgMapRows(transfer, "", kWritten);
}

// A read never shows "default".
constexpr VmdbVmCfgEnumRow kPowerKinds[] = {{"hard"}, {"soft"}, {"default", "soft"}, {"default"}};
constexpr VmdbVmCfgRow kPowerType[] = {
    {"powerOff", "powerType.powerOff", Word, "soft", kPowerKinds},
    {"powerOn", "powerType.powerOn", Word, "soft", kPowerKinds},
    {"suspend", "powerType.suspend", Word, "soft", kPowerKinds},
    {"reset", "powerType.reset", Word, "soft", kPowerKinds},
};

}  // namespace

VmdbError VmdbVmCfgMapMisc(VmdbVmCfgTransfer* transfer) {
    VMDB_TRY(transfer->writes ? WriteSpecial(transfer) : ReadSpecial(transfer));
    return VmdbVmCfgMapRows(transfer, "", kSettings);
}

// "cpuid.80000001.ecx.amd" is "cpuid/cpuid_81_ecx_amd".
VmdbError VmdbVmCfgMapCpuId(VmdbVmCfgTransfer* transfer) {
    constexpr VmdbVmCfgEnumRow kLeaves[] = {
        {"0"}, {"1"}, {"80000000", "80"}, {"80000001", "81"}, {"80000008", "88"},
    };
    for (const VmdbVmCfgEnumRow& leaf : kLeaves) {
        for (const char* reg : {"eax", "ebx", "ecx", "edx"}) {
            const std::string path = std::string("cpuid_") + VmdbVmCfgValueOf(leaf) + "_" + reg;
            const std::string key = std::string("cpuid.") + leaf.word + "." + reg;
            const std::string amdPath = path + "_amd";
            const std::string amdKey = key + ".amd";
            const VmdbVmCfgRow rows[] = {
                {path.c_str(), key.c_str(), Str},
                {amdPath.c_str(), amdKey.c_str(), Str},
            };
            VMDB_TRY(VmdbVmCfgMapRows(transfer, "cpuid/", rows));
        }
    }
    return VMDB_SUCCESS;
}

VmdbError VmdbVmCfgMapPowerType(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapRows(transfer, "powerType/", kPowerType);
}
