// Hot extension of a disk.
#include "qev/checkpoint/hotExtend.h"

#include <memory>

#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/calls/diskExtend.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/operations/operations.h"

namespace {

constexpr size_t kMaxDiskName = 15;

// Lives on the heap from Checkpoint_HotExtendDisk to Complete, which frees it; the callbacks
// between them pass on the bare pointer. `error` keeps its initial success when the stun fails, so
// the requester has to look at both parts of the result.
struct Request {
    std::string disk;
    uint64_t newSectors;
    DiskLibProgressCallback progress;
    CheckpointHotExtendDoneFn done;
    void* data;
    DiskLibError error = DISKLIB_SUCCESS;
    OperationTicket ticket = {};
};

// Both paths end here, after the unstun or after a failed stun. The request is freed on return,
// once `done` has had its data.
void Complete(void* data, int stunResult) {
    const std::unique_ptr<Request> request(static_cast<Request*>(data));
    const auto answer = [&] {
        request->done(request->data, {request->error, stunResult == CHECKPOINT_DONE});
    };
    // Without a ticket, as when the operation ended unanswered, the requester is called directly.
    request->ticket ? request->ticket.Answer(answer) : answer();
}

void OnStunned(void* data, int result) {
    // The machine wasn't stunned, so this path goes to Complete without an unstun.
    if (result < CHECKPOINT_DONE) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.disk.hotextend.FailedStun)Failed to quiesce I/Os while "
                          "preparing to extend the disk.");
        Complete(data, result);
        return;
    }
    auto* const request = static_cast<Request*>(data);
    // An error is kept in the request and told after the unstun, which has to follow whether or
    // not the disk has grown.
    request->error = Disk_GrowStunned(request->disk, request->newSectors, request->progress);
    Checkpoint_Unstun(Complete, request);
}

}  // namespace

void Checkpoint_HotExtendDisk(const std::string& prefix, int bus, int target, uint64_t newSectors,
                              DiskLibProgressCallback progress, CheckpointHotExtendDoneFn done,
                              void* data) {
    const std::string disk = Str_AsprintfOrPanic("%s%d:%d", prefix.c_str(), bus, target);
    if (disk.size() > kMaxDiskName) {
        // Refusals before the stun say `stunned` true, so that false stands for a failed stun
        // alone.
        done(data, {DISKLIB_UNSUPPORTEDDEVICE, true});
        Msg_AppendAndPost(
            MsgSeverity::Error,
            "@&!*@*@(msg.disk.hotextend.invalid)Request to hot-extend invalid device rejected.\n");
        return;
    }
    // Asked while the machine still runs, so a refused extension costs it no stun.
    if (const DiskLibError error = Disk_HotExtend(disk, newSectors); DiskLib_Failed(error)) {
        done(data, {error, true});
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.disk.hotextend.Failed)Failed to extend disk '%s'.\n",
                          disk.c_str());
        return;
    }
    auto* const request = new Request{disk, newSectors, progress, done, data};
    Operations_Request({.operation = Operation::ChangeDisk,
                        .begin =
                            [=](OperationTicket ticket) {
                                request->ticket = std::move(ticket);
                                CheckpointStun(CHECKPOINT_OPERATION_QUIESCE, CHECKPOINT_STUN_RETRY,
                                               OnStunned, request);
                            },
                        .unanswered =
                            [=](OperationEnd) {
                                // The empty ticket makes Complete answer directly, and the failure
                                // then takes the path of a failed stun, message included.
                                request->ticket = {};
                                OnStunned(request, CHECKPOINT_FAILED);
                            }});
}
