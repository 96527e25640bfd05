// Branching a disk: it gets a new top link while the machine is paused for a moment, with the
// guest's file systems at rest if its tools run.
#include <memory>
#include <string>

#include "devices/disk/disk.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/snapshot/consolidation.h"
#include "lib/user/msg.h"
#include "management/snapshot/take.h"
#include "qev/calls/diskBranch.h"
#include "qev/calls/tools.h"
#include "qev/calls/toolsBackup.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/operations/operations.h"

namespace {

struct BranchDiskRequest {
    std::string disk;
    BranchDiskDoneFn done;
    void* data;
    SnapshotError error;
    MsgList messages;
    bool fileSystemQuiesced = false;
    OperationTicket ticket = {};
};

void BranchDiskBranchCB(BranchDiskRequest* finished) {
    const std::unique_ptr<BranchDiskRequest> request(finished);
    if (request->error.Failed()) {
        const char* const text = Snapshot_Err2String(request->error);
        Log("%s: Failed to branch the disk %s: %s\n", __func__, request->disk.c_str(), text);
        if (Snapshot_IsCancelError(request->error)) {
            MsgList_Append(&request->messages,
                           "@&!*@*@(msg.zorad.operationCancelled)The operation was cancelled by "
                           "the user.");
        } else {
            MsgList_Append(&request->messages,
                           "@&!*@*@(msg.disk.zorad.branch.error)An error occurred while branching "
                           "a disk: %s.",
                           text);
        }
    }
    const auto answer = [&] {
        request->done(request->data, request->error.Failed() ? request->messages : MsgList());
    };
    request->ticket ? request->ticket.Answer(answer) : answer();
}

void BranchDiskEndQuiesceCB(void* data, bool, SnapshotError error) {
    auto* const request = static_cast<BranchDiskRequest*>(data);
    if (error.Failed()) {
        Warning("%s: End file system quiesce failed: %s (%d).\n", __func__,
                Snapshot_Err2String(error), error.type);
    } else {
        Log("%s: file system quiesce ended.\n", __func__);
    }
    BranchDiskBranchCB(request);
}

void EndQuiesce(BranchDiskRequest* request) {
    if (request->fileSystemQuiesced) {
        ToolsBackup_EndQuiesce(0, request->error, BranchDiskEndQuiesceCB, request);
    } else {
        BranchDiskBranchCB(request);
    }
}

void BranchDiskUnstunCB(void* data, int result) {
    auto* const request = static_cast<BranchDiskRequest*>(data);
    if (result < CHECKPOINT_DONE) {
        MsgList_AppendList(&request->messages, Msg_TakeList());
        Warning("%s: Failed to unstun VM.\n", __func__);
        request->error =
            request->error.Failed() ? request->error : SnapshotError{SNAPSHOT_E_CHECKPOINT};
    }
    EndQuiesce(request);
}

void BranchDiskStunCB(void* data, int result) {
    auto* const request = static_cast<BranchDiskRequest*>(data);
    if (result < CHECKPOINT_DONE) {
        Log("%s: Failed to stun VM.\n", __func__);
        MsgList_AppendList(&request->messages, Msg_TakeList());
        request->error = {SNAPSHOT_E_CHECKPOINT};
        return EndQuiesce(request);
    }
    if (DiskHandle* const disk = Disk_HandleLookupFromName(request->disk)) {
        Disk_Close(disk);
        request->error = Snapshot_BranchDisk(SnapshotQEV_GetMachine(), disk->name);
    } else {
        MsgList_Append(&request->messages,
                       "@&!*@*@(msg.zorad.invalidDeviceLabel)Device label '%s' is invalid.",
                       request->disk.c_str());
        request->error = {SNAPSHOT_E_FAILED};
    }
    Checkpoint_Unstun(BranchDiskUnstunCB, request);
}

void Stun(void* data) {
    if (!static_cast<BranchDiskRequest*>(data)->ticket) {
        return;  // the machine has restarted, and the operation begins again
    }
    CheckpointStun(CHECKPOINT_OPERATION_QUIESCE, CHECKPOINT_STUN_RETRY, BranchDiskStunCB, data);
}

void BranchDiskQuiesceCB(void* data, bool, SnapshotError error) {
    auto* const request = static_cast<BranchDiskRequest*>(data);
    request->fileSystemQuiesced = !error.Failed();
    if (error.Failed()) {
        Warning("%s: File system quiescing failed: %s (%d).\n", __func__,
                Snapshot_Err2String(error), error.type);
    }
    VERIFY(Poll_Callback(PollMaskMain | PollMaskPaused, PollFlagRemoveAtPowerOff, Stun, request,
                         PollRTime, 0, nullptr) == PollSuccess);
}

void EndUnanswered(BranchDiskRequest* request, OperationEnd why) {
    request->ticket = {};
    request->error = SnapshotQEVExplainEnd(why);
    request->messages = Msg_TakeList();
    BranchDiskBranchCB(request);
}

void BranchDiskTryQuiesceFileSystem(BranchDiskRequest* request) {
    int status = 0;
    if (Tools_GetAppStatus("toolbox", &status, nullptr) && status == 1) {
        return ToolsBackup_QuiesceFileSystem(BranchDiskQuiesceCB, request, request->disk);
    }
    Log("%s: Tools are not running: skipping FS quiesing.\n", __func__);
    Stun(request);
}

}  // namespace

void BranchDisk_Branch(const std::string& disk, bool (*isWanted)(void* data), BranchDiskDoneFn done,
                       void* data) {
    auto* const request = new BranchDiskRequest{disk, done, data, {}, {}};
    Operations_Request({.operation = Operation::ChangeDisk,
                        .begin =
                            [=](OperationTicket ticket) {
                                request->ticket = std::move(ticket);
                                BranchDiskTryQuiesceFileSystem(request);
                            },
                        .unanswered = [=](OperationEnd why) { EndUnanswered(request, why); },
                        .isWanted = [=] { return isWanted(data); }});
}
