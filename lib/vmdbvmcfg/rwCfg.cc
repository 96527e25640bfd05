// The two directions, as lists of their steps. Each group and kind of device has a module of its
// own.
#include "lib/vmdbvmcfg/rwCfg.h"

#include <algorithm>

#include "lib/log/log.h"
#include "lib/vmdbvmcfg/cpuMemory.h"
#include "lib/vmdbvmcfg/guestSettings.h"
#include "lib/vmdbvmcfg/nic.h"
#include "lib/vmdbvmcfg/options.h"
#include "lib/vmdbvmcfg/pciDevices.h"
#include "lib/vmdbvmcfg/ports.h"
#include "lib/vmdbvmcfg/rollingTiers.h"
#include "lib/vmdbvmcfg/settings.h"
#include "lib/vmdbvmcfg/sharedFolders.h"
#include "lib/vmdbvmcfg/storage.h"
#include "lib/vmdbvmcfg/usbAudioDisplay.h"
#include "lib/vmdbvmcfg/vnc.h"

namespace {

// One part of the configuration. The same function usually serves both directions and looks at the
// transfer's `writes` to tell them apart, so the name is what shows in the log which list was
// running.
struct Step {
    const char* name;  // in the log
    VmdbError (*map)(VmdbVmCfgTransfer* transfer);
};

// The order shows in the result, since disks are numbered over all buses: with one IDE and one
// SCSI disk, the IDE step comes first and its disk is "Hard Disk 1", the other "Hard Disk 2".
// Moving these steps would rename devices.
constexpr Step kReadSteps[] = {
    {"VmdbVmCfgReadVcpu", VmdbVmCfgMapVcpu},
    {"VmdbVmCfgReadVmi", VmdbVmCfgMapVmi},
    {"VmdbVmCfgReadScsiCtlr", VmdbVmCfgMapScsiCtlr},
    {"VmdbVmCfgReadNvmeCtlr", VmdbVmCfgMapNvmeCtlr},
    {"VmdbVmCfgReadSataCtlr", VmdbVmCfgMapSataCtlr},
    {"VmdbVmCfgReadMemory", VmdbVmCfgMapMemory},
    {"VmdbVmCfgReadIde", VmdbVmCfgMapIde},
    {"VmdbVmCfgReadScsi", VmdbVmCfgMapScsi},
    {"VmdbVmCfgReadNvme", VmdbVmCfgMapNvme},
    {"VmdbVmCfgReadSata", VmdbVmCfgMapSata},
    {"VmdbVmCfgReadFloppy", VmdbVmCfgMapFloppy},
    {"VmdbVmCfgReadNic", VmdbVmCfgMapNic},
    {"VmdbVmCfgReadUsbCtlr", VmdbVmCfgMapUsbCtlr},
    {"VmdbVmCfgReadXhciCtlr", VmdbVmCfgMapXhciCtlr},
    {"VmdbVmCfgReadAudio", VmdbVmCfgMapAudio},
    {"VmdbVmCfgReadSVGA", VmdbVmCfgMapSVGA},
    {"VmdbVmCfgReadSerial", VmdbVmCfgMapSerial},
    {"VmdbVmCfgReadParallel", VmdbVmCfgMapParallel},
    {"VmdbVmCfgReadPciBridge", VmdbVmCfgMapPciBridge},
    {"VmdbVmCfgReadPciPassthru", VmdbVmCfgMapPciPassthru},
    {"VmdbVmCfgReadVMCI", VmdbVmCfgMapVMCI},
    {"VmdbVmCfgReadMisc", VmdbVmCfgMapMisc},
    {"VmdbVmCfgReadRollingTiers", VmdbVmCfgMapRollingTiers},
    {"VmdbVmCfgReadUndopoint", VmdbVmCfgMapUndopoint},
    {"VmdbVmCfgReadOpt", VmdbVmCfgMapOpt},
    {"VmdbVmCfgReadPriority", VmdbVmCfgMapPriority},
    {"VmdbVmCfgReadVNC", VmdbVmCfgMapVNC},
    {"VmdbVmCfgReadApplianceView", VmdbVmCfgMapApplianceView},
    {"VmdbVmCfgReadHgfsUsability", VmdbVmCfgMapHgfsUsability},
    {"VmdbVmCfgReadUnity", VmdbVmCfgMapUnity},
    {"VmdbVmCfgReadNotificationArea", VmdbVmCfgMapNotificationArea},
    {"VmdbVmCfgReadReadme", VmdbVmCfgReadReadme},
    {"VmdbVmCfgReadToolScripts", VmdbVmCfgMapToolScripts},
    {"VmdbVmCfgReadToolPolicies", VmdbVmCfgMapToolPolicies},
    {"VmdbVmCfgReadToolsPendingDeployPkg", VmdbVmCfgMapToolsPendingDeployPkg},
    {"VmdbVmCfgReadPowerType", VmdbVmCfgMapPowerType},
    {"VmdbVmCfgRWGuestIsolation", VmdbVmCfgRWGuestIsolation},
    {"VmdbVmCfgReadSharedFolders", VmdbVmCfgMapSharedFolders},
    {"VmdbVmCfgReadCpuId", VmdbVmCfgMapCpuId},
};

// The functions are those of the read list, except that readme files have no step here: they are
// published but not written back. The order differs in places, for example IDE disks come after
// the other buses.
constexpr Step kWriteSteps[] = {
    {"VmdbVmCfgWriteVcpu", VmdbVmCfgMapVcpu},
    {"VmdbVmCfgWriteVmi", VmdbVmCfgMapVmi},
    {"VmdbVmCfgWriteScsiCtlr", VmdbVmCfgMapScsiCtlr},
    {"VmdbVmCfgWriteNVMeCtlr", VmdbVmCfgMapNvmeCtlr},
    {"VmdbVmCfgWriteSataCtlr", VmdbVmCfgMapSataCtlr},
    {"VmdbVmCfgWriteMemory", VmdbVmCfgMapMemory},
    {"VmdbVmCfgWriteScsi", VmdbVmCfgMapScsi},
    {"VmdbVmCfgWriteNvme", VmdbVmCfgMapNvme},
    {"VmdbVmCfgWriteSata", VmdbVmCfgMapSata},
    {"VmdbVmCfgWriteIde", VmdbVmCfgMapIde},
    {"VmdbVmCfgWriteFloppy", VmdbVmCfgMapFloppy},
    {"WriteNIC", VmdbVmCfgMapNic},
    {"VmdbVmCfgWriteUsbCtlr", VmdbVmCfgMapUsbCtlr},
    {"VmdbVmCfgWriteXhciCtlr", VmdbVmCfgMapXhciCtlr},
    {"VmdbVmCfgWriteAudio", VmdbVmCfgMapAudio},
    {"VmdbVmCfgWriteSVGA", VmdbVmCfgMapSVGA},
    {"VmdbVmCfgWriteSerial", VmdbVmCfgMapSerial},
    {"VmdbVmCfgWriteParallel", VmdbVmCfgMapParallel},
    {"VmdbVmCfgWritePciBridge", VmdbVmCfgMapPciBridge},
    {"VmdbVmCfgWritePciPassthru", VmdbVmCfgMapPciPassthru},
    {"VmdbVmCfgWriteVMCI", VmdbVmCfgMapVMCI},
    {"VmdbVmCfgRWGuestIsolation", VmdbVmCfgRWGuestIsolation},
    {"VmdbVmCfgWriteMisc", VmdbVmCfgMapMisc},
    {"VmdbVmCfgWriteRollingTiers", VmdbVmCfgMapRollingTiers},
    {"VmdbVmCfgWriteUndopoint", VmdbVmCfgMapUndopoint},
    {"VmdbVmCfgWriteOpt", VmdbVmCfgMapOpt},
    {"VmdbVmCfgWritePriority", VmdbVmCfgMapPriority},
    {"VmdbVmCfgWriteSharedFolders", VmdbVmCfgMapSharedFolders},
    {"VmdbVmCfgWriteVNC", VmdbVmCfgMapVNC},
    {"VmdbVmCfgWriteApplianceView", VmdbVmCfgMapApplianceView},
    {"VmdbVmCfgWriteHgfsUsability", VmdbVmCfgMapHgfsUsability},
    {"VmdbVmCfgWriteUnity", VmdbVmCfgMapUnity},
    {"VmdbVmCfgWriteNotificationArea", VmdbVmCfgMapNotificationArea},
    {"VmdbVmCfgWriteToolScripts", VmdbVmCfgMapToolScripts},
    {"VmdbVmCfgWriteToolPolicies", VmdbVmCfgMapToolPolicies},
    {"VmdbVmCfgWriteToolsPendingDeployPkg", VmdbVmCfgMapToolsPendingDeployPkg},
    {"VmdbVmCfgWritePowerType", VmdbVmCfgMapPowerType},
    {"VmdbVmCfgWriteCpuId", VmdbVmCfgMapCpuId},
};

// Stops at the first failure, so the steps after it don't run and those before it keep their
// effect. Codes that aren't negative count as success and aren't passed on.
VmdbError Run(VmdbVmCfgTransfer* transfer, std::span<const Step> steps) {
    for (const Step& step : steps) {
        const VmdbError result = step.map(transfer);
        if (result < 0) {
            Log("%s failed ret = %s\n", step.name, Vmdb_GetErrorText(result));
            return result;
        }
    }
    return VMDB_SUCCESS;
}

// The index of the tree's devices has to exist before the steps run, as they share it through the
// transfer. CfgWrite and CfgRehearse both come through here, so a rehearsal takes the same path as
// the write that it predicts.
VmdbError Write(VmdbVmCfgTransfer* transfer) {
    VMDB_TRY(VmdbVmCfgDevIndexBuild(transfer->vmdb, &transfer->devices));
    return Run(transfer, kWriteSteps);
}

// Names the public call in the log. When a step fails, Run has already logged the step, so the log
// has two lines: the step, then the call. A failure outside the steps has just this one.
VmdbError LogFailure(const char* function, VmdbError result) {
    if (result < 0) {
        Log("%s failed ret = %s\n", function, Vmdb_GetErrorText(result));
        return result;
    }
    return VMDB_SUCCESS;
}

}  // namespace

VmdbError VmdbVmCfg_CfgRead(VmdbCtx* context, const std::string& configPath, CfgView* view,
                            int32_t configVersion, int32_t hwVersion, bool* devicesChanged) {
    VmdbVmCfgTransfer transfer{.vmdb = context,
                               .view = view,
                               .configVersion = configVersion,
                               .hwVersion = hwVersion,
                               .configPath = configPath};
    // Listed before the transaction has touched all their nodes, which is faster.
    std::vector<std::string> devices;
    // This list is also the state before the read, which the removal and `devicesChanged` compare
    // with `seen` below. Listing after the steps would mix in the devices that they add.
    VmdbError result = VmdbVmCfgListPaths(context, "dev/", &devices);
    if (result >= 0) {
        result = Run(&transfer, kReadSteps);
    }
    // Nothing is removed unless every step has succeeded. After a failed step `seen` lacks the
    // devices of the steps that didn't run, and these would be deleted although the configuration
    // has them.
    if (result >= 0) {
        result = VmdbVmCfgRemoveOthers(context, devices, transfer.seen);
    }
    // There are two ways to differ: the steps have noted a change themselves, or a device listed
    // before wasn't seen. If the tree had two adapters and the configuration has one, the second
    // isn't in `seen` and the result is true. It is set after a failure too.
    if (devicesChanged != nullptr) {
        *devicesChanged =
            transfer.devicesChanged || std::ranges::any_of(devices, [&](const std::string& device) {
                return !transfer.seen.contains(device);
            });
    }
    return LogFailure(__func__, result);
}

// `unchanged` goes to the steps by pointer, so the caller's map has to live until the call
// returns, which it does as a reference parameter.
VmdbError VmdbVmCfg_CfgWrite(VmdbCtx* context, CfgView* view, int32_t configVersion,
                             int32_t hwVersion, const VmdbVmCfgSettings& unchanged, bool* changed) {
    VmdbVmCfgTransfer transfer{.vmdb = context,
                               .view = view,
                               .configVersion = configVersion,
                               .hwVersion = hwVersion,
                               .writes = true,
                               .unchanged = &unchanged};
    // The result is kept until `changed` has been updated, because the steps before a failed one
    // may have set keys. The flag is or-ed in, so a true from an earlier call survives.
    const VmdbError result = Write(&transfer);
    *changed |= transfer.changed;
    return LogFailure(__func__, result);
}

// Runs as a write, but with `rehearsed` in place of `unchanged`: the settings are collected in the
// caller's map, and no earlier settings are held back. The map can then be passed to CfgWrite as
// `unchanged`.
VmdbError VmdbVmCfg_CfgRehearse(VmdbCtx* context, CfgView* view, int32_t configVersion,
                                int32_t hwVersion, VmdbVmCfgSettings* settings) {
    VmdbVmCfgTransfer transfer{.vmdb = context,
                               .view = view,
                               .configVersion = configVersion,
                               .hwVersion = hwVersion,
                               .writes = true,
                               .rehearsed = settings};
    return LogFailure(__func__, Write(&transfer));
}
