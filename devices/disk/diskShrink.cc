// Shrinking one disk while the guest is paused, and what all ways to shrink share. Clients have
// disks shrunk while the guest runs: diskClassJobs.cc.
#include "devices/disk/diskInt.h"
#include "lib/config/configDB.h"
#include "lib/disklib/jobs/shrink.h"
#include "lib/log/log.h"
#include "lib/misc/memUtil.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "qev/calls/tools.h"
#include "qev/main/vm.h"
#include "vmcore/monitorLoop.h"

namespace {

// A disk takes no requests while it shrinks, so the guest must not make any.
class GuestPause {
  public:
    // The pause is asked for first and then awaited, since a virtual CPU may still be in the
    // middle of an access. The VM lock is given up only for the wait, and is held again when the
    // constructor returns.
    GuestPause() {
        MonitorLoop_Pause(true);
        const DiskLockPause vmLockPause(VM_GetLock());  // which their last accesses may want
        // With no virtual CPUs running, nobody would ever report the pause, so the loop has to end
        // on that condition too.
        while (MonitorLoop_VCPUsRunning() && !MonitorLoop_IsPaused()) {
            Util_SleepUsec(kPollUs);
        }
    }
    ~GuestPause() { MonitorLoop_Pause(false); }
    GuestPause(const GuestPause&) = delete;
    GuestPause& operator=(const GuestPause&) = delete;

  private:
    static constexpr uint64_t kPollUs = 200;
};

// False stops the shrink, so a true from Msg_Progress counts as the user's cancel. 3 of 8 units
// show as 37; a total of 0 shows as 100, which avoids dividing by it.
bool DiskProgressCancellable(void*, uint64_t done, uint64_t total) {
    return !Msg_Progress(total == 0 ? 100 : static_cast<int>(done * 100 / total), true);
}

}  // namespace

// Any value but the two named here, a misspelt one included, ends as SHRINK_DEFAULT.
DiskShrinkMode DiskGetShrinkMode(const DiskHandle* disk) {
    const std::string mode = *ConfigDB_GetString("default", "%s.shrinkMode", disk->name.c_str());
    return mode == "inPlace" ? SHRINK_IN_PLACE : mode == "copy" ? SHRINK_COPY : SHRINK_DEFAULT;
}

void DiskReportShrinkFailure(const std::string& name, const std::string& fileName,
                             DiskLibError error) {
    if (error == DISKLIB_CANCELLED) {
        Log("User canceled shrink operation\n");
    } else if (error == DISKLIB_CANTSHRINK) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.Shrink.CantShrink)%s cannot shrink the virtual disk '%s' "
                          "because a snapshot was taken while %s was preparing to shrink the disk. "
                          "To shrink the disk, suspend or power off the virtual machine, remove "
                          "the snapshot, then shrink the virtual disk.",
                          ProductState_GetName(), name.c_str(), ProductState_GetName());
    } else if (DiskLib_Failed(error)) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.Shrink.ShrinkFailed)Failed to shrink \"%s\": %s.\n",
                          fileName.c_str(), DiskLib_Err2String(error));
    }
}

void DiskCatchUpGuestClock() {
    if (ConfigDB_GetBool(true, "time.synchronize.shrink")) {
        Tools_SendTimeSync(ConfigDB_GetBool(false, "time.synchronize.shrink.backward"));
    }
}

DiskLibError Disk_Shrink(DiskHandle* disk) {
    DiskLibError error = DISKLIB_CANTSHRINK;
    if (disk->isShrinkable) {
        // Declared before the lock pause and so destroyed after it: the VM lock is held again
        // before the guest goes on. Draining has to follow the pause, or the guest could add
        // requests behind it.
        const GuestPause guestPause;
        Disk_DrainIO(disk);
        const DiskLockPause vmLockPause(VM_GetLock());
        Msg_Progress(-1, true, "@&!*@*@(msg.disk.shrinkStatus)Shrinking disk '%s'.",
                     disk->fileName.c_str());
        error = DiskLib_Shrink(disk->diskLib, {DiskProgressCancellable}, DiskGetShrinkMode(disk),
                               Disk_GetWorkingDir());
        // Like the -1 above, 101 lies outside the 0 to 100 that the callback reports, and frames
        // those reports. It is reached after a failure or a cancel, too.
        Msg_Progress(101, true);
    }
    DiskReportShrinkFailure(disk->name, disk->fileName, error);
    return error;
}
