// What the guest may ask for: the geometry of a disk, by the backdoor; and by guest RPC whether it
// may wipe its disks, and to have them shrunk.
#include <algorithm>

#include "devices/disk/diskInt.h"
#include "devices/firmware/backdoor.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "qev/calls/guestRpc.h"
#include "vmcore/monitorLoop.h"

namespace {

// The subcommand is 0 to 3 for the IDE drives; else it has a SCSI adapter above 4 bits of target.
// The answer has the cylinders in its low half, then the heads, then the sectors.
uint32_t GetDiskGeometry(void*) {
    constexpr uint32_t kMaxCylinders = 1024;
    const uint32_t drive = Backdoor_GetSubcommand();
    const DiskHandle* const disk = Disk_HandleLookupFromName(
        drive <= 3 ? Disk_FormatName(StorageKind::IDE, drive >> 1, drive & 1)
                   : Disk_FormatName(StorageKind::SCSI, drive >> 4 & 3, drive & 0xF));
    if (!Disk_IsHardDisk(disk) || disk->biosGeometry.heads == 0) {
        return UINT32_MAX;
    }
    const DiskGeometry& geometry = disk->biosGeometry;
    return std::min(geometry.cylinders, kMaxCylinders) | (geometry.heads & 0xFF) << 16 |
           geometry.sectors << 24;
}

template <typename Function>
void ForEachOpenHardDisk(Function function) {
    Disk_ForEach([&](DiskHandle* disk) {
        if (!Disk_IsCDROM(disk) && Disk_IsOpen(disk)) {
            function(disk);
        }
        return true;
    });
}

bool HasNoArgument(std::string_view arguments, std::string* reply) {
    if (!arguments.empty()) {
        *reply = "No argument expected";
    }
    return arguments.empty();
}

bool MayWipe(void*, const GuestRpcChannelInfo&, std::string_view arguments, std::string* reply) {
    if (!HasNoArgument(arguments, reply)) {
        return false;
    }
    *reply = "1";
    ForEachOpenHardDisk([&](const DiskHandle* disk) {
        if (!disk->canShrink) {
            *reply = "0";
        }
    });
    return true;
}

bool ShrinkOpenDisks() {
    DiskLibError result = DISKLIB_SUCCESS;
    ForEachOpenHardDisk([&](DiskHandle* disk) {
        const DiskLibError error = Disk_Shrink(disk);
        result = DiskLib_Failed(result) ? result : error;
    });
    DiskCatchUpGuestClock();
    return !DiskLib_Failed(result);
}

bool ShrinkAll(void*, const GuestRpcChannelInfo&, std::string_view arguments, std::string* reply) {
    if (!HasNoArgument(arguments, reply)) {
        return false;
    }
    if (!MonitorLoop_VCPUsRunning()) {
        return ShrinkOpenDisks();
    }
    // The guest, which has asked, runs on.
    return Poll_CallbackRTime([](void*) { DiskClassShrinkForGuest(); }, nullptr, 0, false,
                              nullptr) == PollSuccess;
}

bool DiskBackdoor() {
    Backdoor_RegisterCommand(BACKDOOR_CMD_GET_DISK_GEO, "getDiskGeoDisable", GetDiskGeometry,
                             nullptr, Device_GetDefaultLock(),
                             BACKDOOR_VM_LOCK | BACKDOOR_ANY_PRIVILEGE);
    GuestRpc_RegisterCommand(GUESTRPC_DISK_WIPER_ENABLE, "diskWiperDisable", "disk.wiper.enable",
                             MayWipe, nullptr);
    GuestRpc_RegisterCommand(GUESTRPC_DISK_SHRINK, "diskShrinkDisable", "disk.shrink", ShrinkAll,
                             nullptr);
    return true;
}

}  // namespace

POWERON_ROW(111, "DiskBackdoor", DiskBackdoor, nullptr);
