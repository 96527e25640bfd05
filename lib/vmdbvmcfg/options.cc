#include "lib/vmdbvmcfg/options.h"

#include "lib/adapterTable/adapterTable.h"
#include "lib/productState/productState.h"

namespace {

using enum VmdbVmCfgType;

constexpr VmdbVmCfgEnumRow kViewModes[] = {{"windowed"}, {"fullscreen"}, {"unity"}, {"none"}};
constexpr VmdbVmCfgEnumRow kAutofitModes[] = {
    {"useAppPref"}, {"center"}, {"stretch"}, {"resize"}, {"resizeWindow"},
};
constexpr VmdbVmCfgEnumRow kBuildTypes[] = {{"release"}, {"debug"}, {"stats"}, {"default"}};
constexpr VmdbVmCfgEnumRow kHostBuffer[] = {{"automatic"}, {"enabled"}, {"disabled"}};
constexpr VmdbVmCfgEnumRow kPageAlignment[] = {{"unknown"}, {"aligned"}, {"unaligned"}};
constexpr VmdbVmCfgEnumRow kStretchModes[] = {{"aspect"}, {"fullfill"}, {"hostdpi"}};

constexpr VmdbVmCfgRow kOptions[] = {
    {"fileSearchPath", "fileSearchPath", Str, "."},
    {"renamePathPrefix", "vuzero.renamePathPrefix", Str},
    {"templateVM", "templateVM", Bool},
    {"exitAtPowerOff", "gui.exitAtPowerOff", Bool},
    {"fullScreenOnAllHostDisplays", "gui.fullScreenOnAllHostDisplays", Bool},
    {"fullScreenAtPowerOn", "gui.fullScreenAtPowerOn", Bool},
    {"viewModeAtPowerOn", "gui.viewModeAtPowerOn", Word, "windowed", kViewModes},
    {"lastPoweredViewMode", "gui.lastPoweredViewMode", Word, "windowed", kViewModes},
    {"perVMWindowAutofitMode", "gui.perVMWindowAutofitMode", Word, "useAppPref", kAutofitModes},
    {"perVMFullscreenAutofitMode", "gui.perVMFullscreenAutofitMode", Word, "useAppPref",
     kAutofitModes},
    {"proxyApps/publishToGuest", "proxyApps.publishToGuest", Bool},
    {"proxyApps/publishToHost", "proxyApps.publishToHost", Bool, "1"},
    {"proxyApps/hostPublishDirectory", "proxyApps.hostPublishDirectory", Str},
    {"enableLogging", "logging", Bool, "1"},
    {"enableUSBAnalyzer", "usb.analyzer.enable", Bool},
    {"enableAutoDiskCleanUp", "diskCleanup.automatic", Bool},
    {"monitorType", "qev.buildType", Word, "default", kBuildTypes},
    {"virtualizedHV", "vhv.enable", Bool},
    {"virtualizedPMC", "vpmc.enable", Bool},
    {"hideTypeOfReadOnlyPartitions", "hard-disk.enableIBR", Bool},
    {"disableAcceleration", "disable_acceleration", Bool},
    {"logVmSample", "monitor_control.log_vmsample", Bool},
    {"suspendDirectory", "suspend.Directory", Str, "."},
    {"kvmDirectKey", "fullScreenSwitch.directKey", Str, nullptr, {}, VmdbVmCfgWay::ReadOnly},
    {"memTrimRate", "MemTrimRate", Int, "30"},
    {"keepEasyInstallFloppy", "easyInstall.keepFloppy", Bool},
    {"hardDiskHostBuffer", "hard-disk.hostBuffer", Word, "automatic", kHostBuffer},
    {"hardDiskPageAlignment", "hard-disk.pageAlignment", Word, "unknown", kPageAlignment},
    {"fitGuestUsingNativeDisplayResolution", "gui.fitGuestUsingNativeDisplayResolution", Bool},
    {"applyHostDisplayScalingToGuest", "gui.applyHostDisplayScalingToGuest", Bool, "1"},
    {"stretchGuestMode", "gui.stretchGuestMode", Word, "aspect", kStretchModes},
    {"enableStretchGuest", "gui.enableStretchGuest", Bool},
    {"macOSXForceRecoveryModeInstall", "macosguest.forceRecoveryModeInstall", Bool},
    {"forceDiscreteGPU", "mks.forceDiscreteGPU", Bool},
    {"disableWorkloadBasedGPUSwitching", "mks.disableWorkloadBasedGPUSwitching", Bool},
};

// Both the empty word and an absent one leave the choice to the user's preferences.
constexpr VmdbVmCfgEnumRow kPriorities[] = {
    {"high"}, {"normal"}, {"idle", "low"}, {"", "default"}, {"default"}, {nullptr, "default"},
};
constexpr VmdbVmCfgRow kPriority[] = {
    {"grabbed", "priority.grabbed", Word, nullptr, kPriorities},
    {"ungrabbed", "priority.ungrabbed", Word, nullptr, kPriorities},
};

}  // namespace

VmdbError VmdbVmCfgMapOpt(VmdbVmCfgTransfer* transfer) {
    const VmdbVmCfgRow varying[] = {
        {"redoLogDir", transfer->configVersion < 8 ? "redoLogDir" : "workingDir", Str},
        {"exitOnCliHlt", "gui.exitOnCLIHLT", Bool,
         ProductState_GetProduct() == ADAPTER_PRODUCT_BARE_METAL ? "1" : "0"},
    };
    VMDB_TRY(VmdbVmCfgMapRows(transfer, "opt/", varying));
    return VmdbVmCfgMapRows(transfer, "opt/", kOptions);
}

VmdbError VmdbVmCfgMapPriority(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapRows(transfer, "priority/", kPriority);
}
