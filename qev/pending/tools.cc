// The guest's tools: none run in the guest, and there are none to install.
#include "qev/calls/tools.h"
#include "lib/user/msg.h"
#include "qev/calls/diskWipe.h"
#include "qev/calls/toolsBackup.h"
#include "qev/pending/pending.h"

PENDING bool ToolInstall_IsUsingDevice(const std::string&) { return false; }
PENDING std::optional<ToolInstallImage> ToolInstall_GetImageForDevice(const std::string&) {
    return {};
}
PENDING void ToolInstall_Cancel() {}
PENDING uint32_t Tools_GetVersion() { return 0; }
PENDING bool Tools_IsoImageExists() { return false; }
PENDING int ToolInstall_Begin(const std::optional<std::string>&, ToolInstallDoneFn done, void* data,
                              ToolInstallBacking, const std::optional<std::string>&, bool) {
    constexpr int kNoImage = 1;
    if (done != nullptr) {
        done(data, kNoImage);
    }
    return kNoImage;
}
PENDING void ToolInstall_BeginDefault() {}
PENDING void ToolInstall_BeginWithImage(const std::string&) {}
PENDING void ToolsDiskWipe_Initiate(ToolsDiskWipeDoneFn started, void* data,
                                    ToolsDiskWipeProgressFn, void*, int) {
    LOG_PENDING_ONCE();
    Msg_AppendFormatted(
        "@&!*@*@(msg.disk.zorad.wipe.toolsNotRunning)Zorvan Tools is not running in the guest.\n");
    started(data, false, "Zorvan Tools is not running in the Guest OS");
}
PENDING void ToolsDiskWipe_Cancel(ToolsDiskWipeDoneFn done, void* data) {
    if (done != nullptr) {
        done(data, false, "Could not send disk wipe cancel RPC");
    }
}
PENDING void ToolsBackup_StartSnapshotQuiesce(ToolsBackupDoneFn done, void* data,
                                              CheckpointProgressFn, void*,
                                              std::span<const uint8_t>) {
    LOG_PENDING_ONCE();
    done(data, false, {SNAPSHOT_E_NOQUIESCING});
}
PENDING void ToolsBackup_QuiesceFileSystem(ToolsBackupDoneFn done, void* data) {
    LOG_PENDING_ONCE();
    done(data, false, {SNAPSHOT_E_NOQUIESCING});
}
PENDING void ToolsBackup_EndQuiesce(int32_t, SnapshotError error, ToolsBackupDoneFn done,
                                    void* data) {
    done(data, false, error);
}
PENDING void ToolsBackup_SnapshotCompleted(int32_t, SnapshotError error, ToolsBackupDoneFn done,
                                           void* data) {
    done(data, false, error);
}
