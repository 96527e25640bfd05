// The operations of the management module "Disk" that take time. Their requests are answered when
// they are over.
//
// A shrink works in steps, for some of which the guest is stopped. All are done on a worker thread,
// and meanwhile the main thread serves clients, whose cancel must get through.
#include <algorithm>
#include <atomic>
#include <chrono>
#include <memory>
#include <thread>
#include <utility>
#include <vector>

#include "devices/disk/diskClass.h"
#include "lib/disklib/diskDatabase.h"
#include "lib/disklib/diskSpace.h"
#include "lib/disklib/jobs/shrink.h"
#include "lib/disklib/storage/storagePolicy.h"
#include "lib/disklib/upkeep/diskQueries.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/string/strUtil.h"
#include "lib/workerLib/workerLib.h"
#include "lib/zorad/zoradResult.h"
#include "qev/calls/diskBranch.h"
#include "qev/calls/diskWipe.h"
#include "qev/calls/sharedFolders.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/checkpoint/hotExtend.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/powerCycle.h"
#include "qev/main/vm.h"
#include "qev/operations/operations.h"
#include "qev/zorad/hotPlugManager.h"
#include "qev/zorad/zorad.h"

namespace {

// Gives null for a name that is missing, unknown, not a hard disk's or not open, so callers need
// only one check. Call it again after anything that lets the guest run on, for a disk may have
// gone in between.
DiskHandle* FindOpenDisk(DiskClassText label) {
    DiskHandle* const disk = Disk_HandleLookupFromName(label.value_or(""));
    return Disk_IsHardDisk(disk) && Disk_IsOpen(disk) ? disk : nullptr;
}

// ---- Sharing -----------------------------------------------------------------------------------

constexpr const char* kMultiWriter = "multi-writer";

// Multi-writer is the one mode that is written out. Every other mode is passed as null, the same
// as the default given here, so the configuration holds no explicit value for it.
void WriteSharing(CfgView* config, const std::string& label, DiskFields::Sharing sharing) {
    CfgView_SetStringIfNotDefault(
        config, label.c_str(), "sharing", nullptr,
        sharing == DiskFields::DISK_SHARING_MULTI_WRITER ? kMultiWriter : nullptr);
}

// Lives on the heap from DiskClassSetSharing until DiskSetSharingCallback, which frees it. Whether
// the change has worked is told by the messages alone: none means success.
struct SharingChange {
    ZoradRequest request;
    std::string label;
    DiskFields::Sharing sharing;
    MsgList messages;
};

void AppendSharingFailed(MsgList* messages, const char* reason) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.disk.setSharing.failed)The disk set sharing operation failed: %s.",
                   reason);
}

// The machine is paused. It would have to power off if the disk couldn't be opened when it runs on,
// so that is done here, where the old mode can still be kept.
void DiskHotSetSharing(void* data) {
    auto* const change = static_cast<SharingChange*>(data);
    Log("%s: Setting sharing mode %d for %s\n", __func__, change->sharing, change->label.c_str());
    DiskHandle* const disk = FindOpenDisk(change->label);
    // The disk was there when the request came, but the machine has run on until this stop. The
    // message left here makes the callback answer with an error.
    if (disk == nullptr) {
        return Zorad_ErrDoesNotExist(&change->messages, change->label);
    }
    CfgView* const config = ConfigDB_GetCfgView();
    const std::string key = change->label + ".sharing";
    // Keeps "not set" apart from a value, so that a failure can put back exactly what was there:
    // null for a key that wasn't set.
    const std::optional<std::string> old =
        config->NotSet(key) ? std::nullopt : config->GetString(nullptr, key);
    // The order matters: the disk is closed under the old mode, the new mode is written, and only
    // then does DiskDDB show whether the disk can be had with it.
    Disk_Close(disk);
    WriteSharing(config, change->label, change->sharing);
    if (!DiskDDB(disk, DiskWriteThrough::AsConfigured)) {
        MsgList reasons;
        // The library's own reasons are taken out and become the end of the one sentence that the
        // client gets.
        DiskTakeMessages(&reasons);
        AppendSharingFailed(&change->messages, MsgList_ToString(reasons).c_str());
        CfgView_SetStringIfNotDefault(config, change->label.c_str(), "sharing", nullptr,
                                      old ? old->c_str() : nullptr);
    }
}

// Takes over the change and frees it on every path. A machine that wasn't stopped counts as busy,
// whatever else is in the messages.
void DiskSetSharingCallback(void* data, bool stunned) {
    const std::unique_ptr<SharingChange> change(static_cast<SharingChange*>(data));
    if (!stunned) {
        Log("%s: Failed to unstun VM.\n", __func__);
        DiskTakeMessages(&change->messages);
        AppendSharingFailed(&change->messages, DiskLib_Err2String(DISKLIB_BUSY));
    }
    // Done after a failure too, since the configuration may have been written twice by then: the
    // new mode and the old one again.
    DiskClassSaveSettings();
    if (!MsgList_HasMsg(change->messages)) {
        return Zorad_ReplyDone(change->request);
    }
    Zorad_ReplyError(change->request, change->messages);
}

// ---- Shrinking ---------------------------------------------------------------------------------

struct ShrinkingDisk {
    DiskHandle* handle;  // may be gone once the job is cancelled; null when the disk has gone
    // What identifies the disk from one turn to the next. The handle is looked up from it again.
    std::string name;
    // Kept here because the report to the guest's user is made at the end, when the handle may no
    // longer be valid.
    std::string fileName;
};

// On the main thread, but for what its worker does while it has one.
struct ShrinkJob {
    ZoradRequest request;  // none: the guest has asked for it
    ZoradRequest cancelRequest;
    std::optional<std::string> label;  // none: all disks that can shrink
    void* progress = nullptr;          // that the user sees, when the guest has asked

    std::vector<ShrinkingDisk> disks;
    // Its size is also the index of the disk in turn. With three disks and two results, disks[2]
    // is being shrunk, and the job is through when both sizes are equal.
    std::vector<DiskLibError> results;         // of those that are done
    // Kept from stop to stop while one disk is being shrunk. Empty means that a disk has yet to
    // begin or must begin anew, and then OnStunnedForShrink looks up the handles again.
    std::optional<DiskLibShrinkSteps> steps;   // of the next one
    // Measured by AdvanceShrink and used by WorkOnShrink right after it, to let the guest run for
    // as long.
    std::chrono::steady_clock::duration stop;  // how long the guest was stopped last
    // Set at the first successful stop, together with the list of disks, and never cleared. It
    // chooses between "failed to start" and "failed to complete", and tells whether the guest's
    // clock has to catch up.
    bool started = false;
    int hangs = 0;  // how often in a row the guest has been found waiting for the host's files
    // Not null from the start of a step until the main thread has freed the group.
    // StopShrinkWorker tells by it whether there is a thread to wait for.
    WorkerGroup* worker = nullptr;
    OperationTicket ticket = {};

    // These are atomic because one thread uses them while the other is at work. The plain fields
    // that a worker writes, such as the results and the steps, are touched by the main thread only
    // after it has waited for that worker.
    std::atomic<int> percent = 0;
    std::atomic<bool> cancelled = false;
    std::atomic<bool> interrupted = false;  // another operation wants the disks meanwhile
    DiskLibError error = DISKLIB_SUCCESS;   // the first
};
// Null while no shrink is queued or running. The main thread's callbacks get no data and find the
// job here, so those that use it unchecked must be removed before it goes.
std::unique_ptr<ShrinkJob> shrinkJob;

// Without a label this lists all disks that can shrink. An empty label is not the same: it matches
// only a disk whose name is empty. Case doesn't matter.
std::vector<DiskHandle*> ListShrinkable(const std::optional<std::string>& label) {
    std::vector<DiskHandle*> disks;
    Disk_ForEach([&](DiskHandle* disk) {
        if (Disk_IsHardDisk(disk) && Disk_IsOpen(disk) && disk->isShrinkable &&
            (!label || StrUtil_EqualsNoCase(disk->name, *label))) {
            disks.push_back(disk);
        }
        return true;
    });
    return disks;
}

// What a shrink of these disks may give back.
void PublishShrinkable(const std::vector<DiskHandle*>& disks) {
    Device* const device = Zorad_LookupDevice("Disk");
    Device_Lock(device);
    if (DiskFields* const fields = device != nullptr ? Disk_GetFields(device) : nullptr) {
        // Emptied first, so a call with no disks publishes zero and empty lists.
        fields->numShrinkable = 0;
        fields->reclaimableSpace.clear();
        fields->shrinkableDiskNames.clear();
        fields->shrinkableDisks.clear();
        for (const DiskHandle* const disk : disks) {
            DiskExtentSizeInfo sizes;
            // A disk whose size can't be had is left out of all three lists and of the count, so
            // entries with the same index belong to the same disk. If one of three fails, the
            // count is 2.
            if (!DiskLib_Failed(DiskLib_GetSpaceUsed(disk->diskLib, 0, 0, &sizes))) {
                fields->shrinkableDiskNames.push_back(disk->fileName);
                fields->shrinkableDisks.push_back(disk->name);
                fields->reclaimableSpace.push_back(static_cast<int64_t>(sizes.logicalBytes));
                fields->numShrinkable++;
            }
        }
        Disk_Put(device);
    }
    Device_Unlock(device);
}

MsgList DescribeShrinkFailure(const ShrinkJob& job) {
    const char* const reason = DiskLib_Err2String(job.error);
    MsgList messages = job.started
                           ? MsgList_Create(
                                 "@&!*@*@(msg.disk.zorad.shrink.failed)Failed to complete a "
                                 "disk shrink operation: %s.",
                                 reason)
                           : MsgList_Create(
                                 "@&!*@*@(msg.disk.zorad.shrink.shrinkFailedEarly)Failed to "
                                 "start a disk shrink operation: %s.",
                                 reason);
    // Added to the general message so that a client can tell a cancel from a failure.
    if (job.error == DISKLIB_CANCELLED) {
        Zorad_ErrOperationCancelled(&messages);
    }
    MsgList reasons;
    DiskTakeMessages(&reasons);  // why the guest couldn't be stopped
    // The reasons go first and the general message follows them. Taking them empties the store, so
    // this description can be made only once for a job.
    MsgList_AppendList(&reasons, std::move(messages));
    return reasons;
}

// Runs on a timer that exists only for a shrink the guest has asked for. It uses the job
// unchecked, so AnswerShrink and DiskClassForgetJobs remove the timer before the job is gone.
void ShowShrinkProgress(void*) {
    ShrinkJob* const job = shrinkJob.get();
    if (Msg_LazyProgress(job->progress, true, job->percent)) {
        // The flag stops a worker at its next look at it. A job that still waits for its turn has
        // no worker, and is ended by the call below, which asks isWanted.
        job->cancelled = true;
        Operations_EndUnwanted();
    }
}

void AnswerShrink() {
    // Taken out of the global first. What the next call sets off then finds no job, so nothing is
    // answered twice, and the job is freed when this function returns.
    const std::unique_ptr<ShrinkJob> job = std::move(shrinkJob);
    Operations_EndUnwanted();   // the turn that it may wait for isn't the next job's
    job->ticket.Answer([] {});  // the clients' requests are below
    // A job that ended before its first stop has cost the guest no time.
    if (job->started) {
        DiskCatchUpGuestClock();
    }
    // With no client to answer, the outcome is shown to the user disk by disk. Each result has the
    // same index as its disk.
    if (!job->request) {
        Poll_CallbackRemoveRTime(ShowShrinkProgress, nullptr, true);
        static_cast<void>(Msg_LazyProgressEnd(job->progress));
        for (size_t i = 0; i < job->results.size(); i++) {
            const ShrinkingDisk& disk = job->disks[i];
            DiskReportShrinkFailure(disk.name, disk.fileName, job->results[i]);
        }
        Msg_Post(MsgSeverity::Error);  // why the guest couldn't be stopped
    } else if (DiskLib_Failed(job->error)) {
        Zorad_ReplyError(job->request, DescribeShrinkFailure(*job));
    } else {
        PublishShrinkable({});
        Zorad_ReplyDone(job->request);
    }
    // A cancel is answered only now that the shrink is over, after the shrink's own request, and
    // with success even if the shrink finished before the cancel could take effect.
    Zorad_ReplyDone(job->cancelRequest);
}

// Called while a worker runs the library's steps. Each disk counts for 1000 steps, whatever its
// size. With three disks, one done and the second at 50 of 200, that is 1000 + 250 of 3000, so 41
// percent. Returning false tells the library to stop.
bool ReportShrinkProgress(void* data, uint64_t done, uint64_t total) {
    constexpr uint64_t kStepsPerDisk = 1000;
    auto* const job = static_cast<ShrinkJob*>(data);
    // A total of zero counts as no progress, which avoids a division by zero, and a count beyond
    // the total can't run into the next disk's share.
    const uint64_t steps = total == 0 ? 0 : std::min(done, total) * kStepsPerDisk / total;
    const uint64_t allDone = job->results.size() * kStepsPerDisk + steps;
    const uint64_t all = job->disks.size() * kStepsPerDisk;
    job->percent = static_cast<int>(allDone * 100 / all);
    Zorad_ReportProgress(job->request, allDone, all);
    return !job->cancelled && !job->interrupted;
}

// Needs a disk that isn't done. The log line must come before the result is added, as adding it
// moves the index on to the next disk. The job keeps its first error, so a later success doesn't
// hide it.
void EndShrinkOfDisk(ShrinkJob* job, DiskLibError error) {
    job->steps.reset();
    Log("DISK: Shrinking '%s': %s\n", job->disks[job->results.size()].name.c_str(),
        DiskLib_Err2String(error));
    job->results.push_back(error);
    job->error = DiskLib_FirstError(job->error, error);
}

// Without another stop of the guest, so the steps that are left are given up. One that hasn't begun
// has no disks yet.
void CancelShrink() {
    // Call it only while no worker is running, and don't use the job afterwards, since
    // AnswerShrink frees it.
    ShrinkJob* const job = shrinkJob.get();
    // An error that the caller has set stays. After a failed stop the client is told that the
    // disks are busy, not that the shrink was cancelled, though every disk left over ends as
    // cancelled.
    job->error = DiskLib_FirstError(job->error, DISKLIB_CANCELLED);
    while (job->results.size() < job->disks.size()) {
        EndShrinkOfDisk(job, DISKLIB_CANCELLED);
    }
    AnswerShrink();
}

// ---- The steps: the guest is stopped, a worker advances, the guest runs, a worker works, and so
// on.

void OnShrinkWorked(void*);
void OnShrinkAdvanced(void*);

// Each step gets a group of its own with a single thread. That thread is handed a bare pointer to
// the job, so the job must not be freed before the group has been waited for.
void StartShrinkWorker(WorkerFn work) {
    shrinkJob->worker = Worker_CreateGroup(1, 0, __func__);
    Worker_Dispatch(shrinkJob->worker, Worker_NewTag(), work, shrinkJob.get(), nullptr, nullptr);
}

// The first thing that both main thread callbacks do. From here until the next worker starts, the
// job's plain fields belong to the main thread.
void EndShrinkWorker() {
    Worker_WaitGroup(shrinkJob->worker);  // its thread may just be leaving its function
    Worker_FreeGroup(std::exchange(shrinkJob->worker, nullptr));
}

// The way back from a worker. If the callback couldn't be queued, nothing would ever go on with
// the job, and the guest might stay stopped, hence the check.
void CallOnMainThread(PollCallbackFn function) {
    VERIFY(Poll_Callback(PollMaskMainThread, 0, function, nullptr, PollRTime, 0, nullptr) ==
           PollSuccess);
}

// On the worker thread, as the next one.
void AdvanceShrink(void* data) {
    auto* const job = static_cast<ShrinkJob*>(data);
    const auto start = std::chrono::steady_clock::now();
    bool hasWork = false;
    // Goes from disk to disk until one has work that can be done while the guest runs. If the
    // first disk's steps are over, its result is noted and the second begins within the same stop.
    while (!hasWork && !job->interrupted && job->results.size() < job->disks.size()) {
        // Looked at in every round, so all disks that are left get a result. With one of three
        // done, two rounds fill the list, and OnShrinkAdvanced then sees a job that is through.
        if (job->cancelled) {
            EndShrinkOfDisk(job, DISKLIB_CANCELLED);
            continue;
        }
        const DiskHandle* const disk = job->disks[job->results.size()].handle;
        // This ends only the disk that has gone. The others are still shrunk.
        if (disk == nullptr) {
            EndShrinkOfDisk(job, DISKLIB_CANTSHRINK);
            continue;
        }
        // Made once for a disk and kept over its later stops, so each call of Advance goes on
        // where the last Work ended.
        if (!job->steps) {
            job->steps.emplace(disk->diskLib, DiskLibProgressCallback{ReportShrinkProgress, job},
                               DiskGetShrinkMode(disk), Disk_GetWorkingDir());
        }
        hasWork = job->steps->Advance();
        // After an interruption, no more work doesn't mean that the disk is done. It gets no
        // result, so it is still the disk in turn when the job begins again.
        if (!hasWork && !job->interrupted) {
            EndShrinkOfDisk(job, job->steps->Result());
        }
    }
    // Covers this function only, not the time that stopping the guest and letting it run again
    // takes.
    job->stop = std::chrono::steady_clock::now() - start;
    // Must come last, because the main thread goes on with the job from here.
    CallOnMainThread(OnShrinkAdvanced);
}

// The guest runs at least half of the time, also when there is nothing to do meanwhile.
void WorkOnShrink(void* data) {
    auto* const job = static_cast<ShrinkJob*>(data);
    // Taken before the work, so the work counts towards the guest's share. After a stop of 200 ms,
    // 150 ms of work leave 50 ms to sleep, and 300 ms of work leave none.
    const auto end = std::chrono::steady_clock::now() + job->stop;
    job->steps->Work();
    while (!job->cancelled && !job->interrupted && std::chrono::steady_clock::now() < end) {
        // Short naps rather than one long sleep, so that a cancel or another operation is noticed
        // within a few milliseconds.
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    CallOnMainThread(OnShrinkWorked);
}

void OnStunnedForShrink(void*, int result) {
    ShrinkJob* const job = shrinkJob.get();
    // The guest wasn't stopped, so nothing has to be undone before the job is given up.
    if (result < CHECKPOINT_DONE) {
        job->error = DISKLIB_BUSY;
        return CancelShrink();
    }
    // The list is made at the first stop, not when the request comes, because the job may have
    // waited in the queue. Later turns keep it, with the results so far.
    if (!job->started) {
        for (DiskHandle* const disk : ListShrinkable(job->label)) {  // one may have gone meanwhile
            job->disks.push_back({disk, disk->name, disk->fileName});
        }
        // The worker is started all the same. It finds nothing to do, and OnShrinkAdvanced lets
        // the guest run again and answers with this error, since no disks and no results are
        // equally many.
        if (job->disks.empty()) {
            job->error = DISKLIB_CANTSHRINK;
        }
        job->started = true;
    }
    // While there are steps, they hold on to the library's handle of their disk, so the handles
    // are looked up only when none are left.
    if (!job->steps) {  // others have had their turn
        for (ShrinkingDisk& disk : job->disks) {
            disk.handle = FindOpenDisk(disk.name);
        }
    }
    StartShrinkWorker(AdvanceShrink);
}

void StopGuestForShrink(void*);

// Others may change the disks' links, so the disk that isn't done begins anew.
void MakeWayForOthers() {
    // The results stay, so disks that are done aren't shrunk again. If the second of three is
    // interrupted, it starts from its beginning and the first keeps its result.
    shrinkJob->steps.reset();
    // Cleared before the job asks for another turn. Otherwise that turn would end at once.
    shrinkJob->interrupted = false;
    shrinkJob->ticket.BeginAgain();
}

void OnShrinkAdvanced(void*) {
    EndShrinkWorker();
    Checkpoint_Unstun(
        [](void*, int result) {
            const ShrinkJob& job = *shrinkJob;
            // Comes first, so a job whose disks all have results is answered as it is, even when a
            // cancel has arrived meanwhile. What is left for CancelShrink is a cancel that the
            // worker didn't see, or a guest that couldn't be let run properly.
            if (job.results.size() == job.disks.size()) {
                AnswerShrink();
            } else if (job.cancelled || result < CHECKPOINT_DONE) {
                CancelShrink();
            } else if (job.interrupted) {
                MakeWayForOthers();
            } else {
                StartShrinkWorker(WorkOnShrink);
            }
        },
        nullptr);
}

// A guest whose request for a shared folder hangs can't be stopped before that has failed. It goes
// on with it, and the shrink waits or is given up.
void StopGuestForShrink(void*) {
    // The job is given up at the 101st late finding in a row, after 100 waits of 100 ms, so about
    // ten seconds.
    constexpr int64_t kRetryUs = 100'000;
    constexpr int kMostRetries = 100;
    ShrinkJob* const job = shrinkJob.get();
    const bool filesHang = GuestWork_IsLate();
    // One look at which nothing hangs starts the count anew. Only an unbroken wait leads to giving
    // up.
    job->hangs = filesHang ? job->hangs + 1 : 0;
    const bool isGivenUp = job->hangs > kMostRetries;
    if (isGivenUp) {
        job->error = DiskLib_FirstError(job->error, DISKLIB_BUSY);
    }
    // Before the wait for the guest's files, so a cancelled job ends now and an interrupted one
    // gives up its turn now, instead of at the end of a retry.
    if (isGivenUp || job->cancelled) {
        CancelShrink();
    } else if (job->interrupted) {
        MakeWayForOthers();
    } else if (filesHang) {
        // The retry uses the job unchecked. The flag takes it away at power-off, when the job goes
        // too.
        VERIFY(Poll_Callback(PollMaskMain | PollMaskPaused, PollFlagRemoveAtPowerOff,
                             StopGuestForShrink, nullptr, PollRTime, kRetryUs,
                             nullptr) == PollSuccess);
    } else {
        CheckpointStun(CHECKPOINT_OPERATION_QUIESCE, CHECKPOINT_STUN_RETRY, OnStunnedForShrink,
                       nullptr);
    }
}

void OnShrinkWorked(void*) {
    EndShrinkWorker();
    StopGuestForShrink(nullptr);
}

// Stops what runs on the worker thread, and waits for its end.
void StopShrinkWorker(std::atomic<bool> ShrinkJob::*reason) {
    // The caller picks the flag: cancelled ends the job for good, interrupted lets it begin again
    // later. Both make the library's progress callback return false.
    if (shrinkJob == nullptr) {
        return;
    }
    (*shrinkJob).*reason = true;
    if (shrinkJob->worker != nullptr) {
        // The job may need both for its I/O. A client's operation comes with the devices' lock
        // held.
        const DiskLockPause deviceLockPause(Device_GetDefaultLock());
        const DiskLockPause vmLockPause(VM_GetLock());
        // The group is only waited for, not freed. The worker has queued its callback by now, and
        // that frees the group, or DiskClassForgetJobs does after removing the callback.
        Worker_WaitGroup(shrinkJob->worker);
    }
    // Only after the wait, since the worker uses the steps. They must be gone before the caller
    // goes on with the disk whose library handle they hold.
    shrinkJob->steps.reset();
}

void BeginShrink(OperationTicket ticket) {
    if (shrinkJob == nullptr) {
        return;  // the guest that has asked for it has gone
    }
    // The job keeps its ticket until AnswerShrink uses it up or MakeWayForOthers gives the turn
    // back.
    shrinkJob->ticket = std::move(ticket);
    StopGuestForShrink(nullptr);
}

// Stopping for another operation only sets a flag. The worker ends its step early, and the main
// thread then hands over the turn. isWanted turns false with a cancel, so a job still in the queue
// is dropped through unanswered, which answers the client.
void QueueShrink() {
    Operations_Request({.operation = Operation::Shrink,
                        .begin = BeginShrink,
                        .unanswered =
                            [](OperationEnd why) {
                                if (shrinkJob != nullptr) {
                                    // A job dropped because nobody wants it counts as cancelled.
                                    // Any other reason is reported as busy. It must be set before
                                    // CancelShrink, which keeps the first error.
                                    shrinkJob->error = why == OperationEnd::Unwanted
                                                           ? DISKLIB_CANCELLED
                                                           : DISKLIB_BUSY;
                                    CancelShrink();
                                }
                            },
                        .stop = [](OperationStop) { shrinkJob->interrupted = true; },
                        .isWanted = [] { return shrinkJob != nullptr && !shrinkJob->cancelled; }});
}

void StartShrink(const ZoradRequest& request, const std::optional<std::string>& label) {
    if (Operations_IsRefused(Operation::Shrink)) {
        return Zorad_ReplyError(request);
    }
    // Both checks come before the job is made, so a refused request leaves nothing behind to clean
    // up.
    if (ListShrinkable(label).empty()) {
        if (label) {
            Warning("DISK: Device '%s' was not found in the list of shrinkable devices.\n",
                    label->c_str());
        }
        return Zorad_ReplyError(
            request, MsgList_Create("@&!*@*@(msg.disk.zorad.shrink.noShrinkableDisks)No shrinkable "
                                    "disks found."));
    }
    shrinkJob = std::make_unique<ShrinkJob>();
    shrinkJob->request = request;
    shrinkJob->label = label;
    // The client still gets its answer if the machine restarts meanwhile. DiskClassForgetJobs
    // keeps the job for it, or answers it as cancelled.
    ZoradRequest_OutliveRestart(request);
    QueueShrink();
}

// ---- Wiping ------------------------------------------------------------------------------------

struct WipeJob {
    ZoradRequest request;  // none: no wipe runs
    // Set while the tools are asked to stop. It also switches off the timeout, so that the two
    // don't both end the wipe.
    ZoradRequest cancelRequest;
};
// The request doubles as the sign that a wipe runs. Whoever answers it takes it out, and callbacks
// that come late find none and do nothing.
WipeJob wipe;

void AppendWipeFailed(MsgList* messages) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.disk.zorad.wipe.failed)Failed to complete wipe operation.\n");
}

void OnWipeTimeout(void*) {
    if (!wipe.request || wipe.cancelRequest) {
        return;
    }
    // Taken out before the tools are told to stop, so that the failure they then report isn't
    // answered a second time.
    const ZoradRequest request = std::exchange(wipe.request, {});
    ToolsDiskWipe_Cancel(nullptr, nullptr);
    Zorad_ReplyError(request, MsgList_Create("@&!*@*@(msg.disk.zorad.wipe.timedout)A disk wipe "
                                             "operation timed out."));
}

// Use it wherever a running wipe is over. The timer has to go with the request, or it could end a
// later wipe too early. Without a wipe it gives back an empty request.
ZoradRequest EndWipe() {
    Poll_CallbackRemoveRTime(OnWipeTimeout, nullptr, false);
    return std::exchange(wipe.request, {});
}

// The result may point into the text, so it is good only as long as the text is.
const char* ReasonOf(const std::string& text) { return text.empty() ? "unknown" : text.c_str(); }

// A wipe that has started isn't answered here but by DiskZoradWipeProgressCB. Only a failure to
// start ends it.
void DiskZoradWipeInitiatedCB(void*, bool ok, const std::string& text) {
    if (ok || !wipe.request) {
        return;
    }
    Warning("%s: Wipe could not be initiated: %s\n", __func__, ReasonOf(text));
    MsgList messages;
    DiskTakeMessages(&messages);
    AppendWipeFailed(&messages);
    Zorad_ReplyError(EndWipe(), messages);
}

void DiskZoradWipeProgressCB(void*, bool ok, int percent, const std::string& text) {
    constexpr int kComplete = 100;
    if (!wipe.request) {
        return;
    }
    if (!ok) {
        Warning("%s: Wipe progress RPC Error: %s\n", __func__, ReasonOf(text));
        MsgList messages;
        AppendWipeFailed(&messages);
        // Compared with the tools' exact words, line break included. If they said it otherwise, a
        // cancel would look like a plain failure.
        if (text == "Wipe cancelled by user.\n") {
            Zorad_ErrOperationCancelled(&messages);
        }
        Zorad_ReplyError(EndWipe(), messages);
    } else if (percent < kComplete) {
        // A percentage below zero is reported as 0, since the cast would turn it into a huge
        // number.
        Zorad_ReportProgress(wipe.request, static_cast<uint64_t>(std::max(percent, 0)), kComplete);
    } else {
        // Before the answer, so a client that reads the fields as soon as it has its reply finds
        // the new sizes.
        PublishShrinkable(ListShrinkable({}));
        Zorad_ReplyDone(EndWipe());
    }
}

// Answers the cancel alone. The wipe's own request stays open until the tools report through
// DiskZoradWipeProgressCB that it has ended.
void DiskZoradWipeCancelCB(void*, bool ok, const std::string& text) {
    const ZoradRequest request = std::exchange(wipe.cancelRequest, {});
    if (ok) {
        return Zorad_ReplyDone(request);
    }
    Warning("%s: Cancel wipe RPC error: %s\n", __func__, ReasonOf(text));
    Zorad_ReplyError(request, MsgList_Create("@&!*@*@(msg.disk.zorad.wipe.cancelFailed)Failed to "
                                             "cancel a disk wipe operation."));
}

// ---- Branching ---------------------------------------------------------------------------------

ZoradRequest branchRequest;  // none: no branch runs
// Read by the function that DiskClassBranch hands over, to tell whether the branch is still
// wanted.
bool branchCancelled = false;

void DiskZoradBranchCB(void*, const MsgList& messages) {
    // Taken out before anything is answered, so the next branch can be accepted from then on.
    const ZoradRequest request = std::exchange(branchRequest, {});
    Disk_Publish();  // a failure may have come after the disk had got its new link
    if (MsgList_HasMsg(messages)) {
        return Zorad_ReplyError(request, messages);
    }
    Log("%s: Disk branch completed successfully.\n", __func__);
    Zorad_ReplyDone(request);
}

// ---- Growing -----------------------------------------------------------------------------------

void OnExtended(void* data, CheckpointHotExtendResult result) {
    // Owns the copy that DiskClassExtend has made, and frees it on both paths.
    const std::unique_ptr<ZoradRequest> request(static_cast<ZoradRequest*>(data));
    // Both must hold. Without an error from the library, but with a machine that couldn't be
    // stopped, the answer is DISKLIB_BUSY.
    if (!DiskLib_Failed(result.error) && result.stunned) {
        return Zorad_ReplyDone(*request);
    }
    Zorad_ReplyError(
        *request, MsgList_Create("@&!*@*@(msg.disk.extendFailure)The disk extend operation "
                                 "failed: %s",
                                 DiskLib_Err2String(DiskLib_Failed(result.error) ? result.error
                                                                                 : DISKLIB_BUSY)));
}

}  // namespace

void DiskClassSetSharing(Device*, const ZoradRequest& request, DiskClassText label,
                         DiskFields::Sharing sharing) {
    MsgList messages;
    // For a device that the machine doesn't have, changing the configuration is enough, and
    // nothing has to be stopped. If there is no place to write to, the code falls through to the
    // error at the end.
    if (DiskClassFind(label, &messages) == DiskClassKind::Absent) {
        if (CfgView* const config = Zorad_GetDeviceParamDict(*label, false, &messages)) {
            WriteSharing(config, *label, sharing);
            return Zorad_ReplyDone(request);
        }
    } else if (!MsgList_HasMsg(messages) && DiskClassFindDisk(label, &messages)) {
        // From here the request is answered by DiskSetSharingCallback, which also frees the change
        // made here.
        ZoradRequest_OutliveRestart(request);
        return Checkpoint_StunForDiskOp(DiskHotSetSharing, DiskSetSharingCallback,
                                        new SharingChange{request, *label, sharing, {}});
    }
    Zorad_ReplyError(request, messages);
}

// The library refuses policies that name I/O filters, so no machine has to be stopped for one.
void DiskClassSetPolicy(Device*, const ZoradRequest& request, DiskClassText label,
                        DiskClassText policy) {
    MsgList messages;
    if (!DiskClassFindDisk(label, &messages)) {
        return Zorad_ReplyError(request, messages);
    }
    const std::optional<DiskBacking> backing = Disk_GetConfiguredBacking(*label);
    DiskHandle* const disk = FindOpenDisk(label);
    // The mode comes from the configuration and the library handle from the open disk. Without
    // either of them there is nothing to apply a policy to.
    if (!backing || disk == nullptr) {
        DiskTakeMessages(&messages);
        Zorad_ErrDoesNotExist(&messages, label);
    } else if (DiskIsNonPersistent(backing->mode)) {
        MsgList_Append(&messages,
                       "@&!*@*@(msg.disk.policyChangeNonpersistent)Storage policy changes cannot "
                       "be applied on non-persistent disks while the virtual machine is running.");
    } else if (const DiskLibError error = DiskLib_ChangePolicy(disk->diskLib, policy, &messages);
               DiskLib_Failed(error)) {
        MsgList_Append(&messages,
                       "@&!*@*@(msg.disk.policyChangeFailure)Storage policy change failure: %s.",
                       DiskLib_Err2String(error));
    } else {
        return Zorad_ReplyDone(request);
    }
    Zorad_ReplyError(request, messages);
}

void DiskClassExtend(Device*, const ZoradRequest& request, DiskClassText label,
                     int64_t newSectors) {
    MsgList messages;
    FTConfigDevice device;
    if (label && Disk_NameIsIDE(*label)) {
        Zorad_ErrNotOnThisPlatform(&messages);
    } else if (newSectors <= 0) {
        // Zero and less are refused here, which is what makes the cast to an unsigned number below
        // sound.
        Zorad_ErrInvalidArgument(&messages);
    } else if (DiskClassFindDisk(label, &messages) && FTConfig_ParseDeviceName(*label, &device)) {
        // The request is copied to the heap because the answer comes from OnExtended, after this
        // call has returned.
        return Checkpoint_HotExtendDisk(
            device.prefix, static_cast<int>(device.bus), static_cast<int>(device.unit),
            static_cast<uint64_t>(newSectors), {}, OnExtended, new ZoradRequest(request));
    }
    Zorad_ReplyError(request, messages);
}

void DiskClassSetMetadata(Device*, const ZoradRequest& request, DiskClassText label,
                          DiskClassText key, DiskClassText value) {
    MsgList messages;
    const DiskHandle* const disk = FindOpenDisk(label);
    if (disk == nullptr) {
        Log("%s: The %s disk not found or is not a disk.\n", "DiskSetMetadata",
            label.value_or("").c_str());
        Zorad_ErrDoesNotExist(&messages, label);
        return Zorad_ReplyError(request, messages);
    }
    // A key or value that is missing goes to the library as an empty string.
    const std::string name = key.value_or("");
    const std::string text = value.value_or("");
    const DiskLibError error = DiskLib_DBSet(disk->diskLib, name, text);
    if (!DiskLib_Failed(error)) {
        return Zorad_ReplyDone(request);
    }
    Log("DISK: Failed to set key '%s' to value '%s' in '%s' : %s (%d).\n", name.c_str(),
        text.c_str(), disk->fileName.c_str(), DiskLib_Err2String(error), error);
    Zorad_ReplyError(request, MsgList_Create("@&!*@*@(msg.disk.zorad.dbset.failed)Failed to set "
                                             "disk database entry %s: %s.",
                                             name.c_str(), DiskLib_Err2String(error)));
}

// The machine can't give up links of a disk while it runs: the answer is always why.
void DiskClassPromote(Device*, const ZoradRequest& request, DiskClassText label, int32_t offset,
                      int32_t numLinks) {
    // The checks go from the name to the open disk to the numbers. A negative offset or count is
    // turned down before the casts, which would make 4294967295 of -1.
    const char* const name = label ? label->c_str() : "(null)";
    MsgList messages;
    bool allowed = false;
    const DiskHandle* const disk = FindOpenDisk(label);
    if (!DiskClassFind(label, &messages)) {
        Log("%s: Passed invalid device %s to promote.\n", __func__, name);
    } else if (disk == nullptr) {
        Log("%s: The %s disk not found or is not a disk.\n", __func__, name);
        Zorad_ErrDoesNotExist(&messages, label);
    } else if (const DiskLibError error =
                   offset < 0 || numLinks < 0
                       ? DISKLIB_INVAL
                       : DiskLib_IsPromoteAllowed(disk->diskLib, static_cast<uint32_t>(offset),
                                                  static_cast<uint32_t>(numLinks), &allowed);
               DiskLib_Failed(error)) {
        Log("%s: Promote disk is not allowed: %s (%d)\n", __func__, DiskLib_Err2String(error),
            error);
        MsgList_Append(&messages,
                       "@&!*@*@(msg.disk.promotedisk.disklib.error)Promote disk failed for %s: %s.",
                       name, DiskLib_Err2String(error));
    } else {
        Log("%s: Promoting a disk is not supported.\n", __func__);
        MsgList_Append(&messages,
                       "@&!*@*@(msg.promotedisk.notsupported)Promote disk is not supported.");
    }
    Zorad_ReplyError(request, messages);
}

// Promoting is answered within its own call, so there is never one to cancel.
bool DiskClassPromoteCancel(Device*) {
    Log("%s: Promote disk not in progress.\n", "DiskZoradPromoteDiskCancel");
    return false;
}

void DiskClassBranch(Device*, const ZoradRequest& request, DiskClassText label) {
    MsgList messages;
    if (branchRequest) {
        MsgList_Append(&messages,
                       "@&!*@*@(msg.disk.zorad.branch.inprogress)Branch disk is in-progress.");
    } else if (DiskClassFindDisk(label, &messages)) {
        // Marks the branch as running, which turns away a second one until DiskZoradBranchCB has
        // taken the request out.
        branchRequest = request;
        ZoradRequest_OutliveRestart(request);
        // Reset before the branch begins. A cancel that came after the last one had ended would
        // otherwise stop this one too.
        branchCancelled = false;
        return BranchDisk_Branch(
            *label, [](void*) { return !branchCancelled; }, DiskZoradBranchCB, nullptr);
    }
    Zorad_ReplyError(request, messages);
}

// Only sets the flag and has waiting operations checked. The request itself is answered by
// DiskZoradBranchCB.
bool DiskClassBranchCancel(Device*) {
    branchCancelled = true;
    Operations_EndUnwanted();
    return true;
}

void DiskClassWipe(Device*, const ZoradRequest& request, int64_t timeoutS) {
    constexpr int64_t kUsPerSecond = 1'000'000;
    constexpr int64_t kMaxTimeoutUs = 0xFFFFFFC0;  // what a timer of the tools can take
    // Dividing the limit, rather than multiplying the argument, keeps large values from
    // overflowing. The limit comes to 4294 whole seconds, so 4294 is taken and 4295 refused.
    if (timeoutS < 0 || timeoutS > kMaxTimeoutUs / kUsPerSecond) {
        return Zorad_ReplyError(
            request, MsgList_Create("@&!*@*@(msg.disk.zorad.wipe.invalidTimeout)The specified "
                                    "timeout is invalid.\n"));
    }
    if (wipe.request) {
        return Zorad_ReplyError(
            request, MsgList_Create("@&!*@*@(msg.disk.zorad.wipeInProgress)A disk wipe operation "
                                    "is already in progress."));
    }
    // Stored before the tools are asked, as their callbacks do nothing while there is no request.
    wipe.request = request;
    // Zero means no timer here. The wipe then runs until the tools report its end or a client
    // cancels it.
    if (timeoutS > 0) {
        Poll_CallbackRTime(OnWipeTimeout, nullptr, timeoutS * kUsPerSecond, false, nullptr);
    }
    ToolsDiskWipe_Initiate(DiskZoradWipeInitiatedCB, nullptr, DiskZoradWipeProgressCB, nullptr,
                           static_cast<int>(timeoutS));
}

void DiskClassWipeCancel(Device*, const ZoradRequest& request) {
    if (!wipe.request) {
        return Zorad_ReplyError(
            request, MsgList_Create("@&!*@*@(msg.disk.zorad.wipeNotRunning)A disk wipe operation "
                                    "is not running."));
    }
    if (wipe.cancelRequest) {
        return Zorad_ReplyError(
            request, MsgList_Create("@&!*@*@(msg.disk.zorad.wipe.cancelInProgress)A disk wipe "
                                    "cancellation is already in progress."));
    }
    wipe.cancelRequest = request;
    ToolsDiskWipe_Cancel(DiskZoradWipeCancelCB, nullptr);
}

void DiskClassShrink(Device*, const ZoradRequest& request) { StartShrink(request, {}); }

// A missing label becomes an empty name rather than none, so a request for one disk can't turn
// into a shrink of all of them.
void DiskClassShrinkDisk(Device*, const ZoradRequest& request, DiskClassText label) {
    StartShrink(request, label.value_or(""));
}

void DiskClassShrinkCancel(Device*, const ZoradRequest& request) {
    if (shrinkJob == nullptr) {
        return Zorad_ReplyError(
            request, MsgList_Create("@&!*@*@(msg.disk.zorad.shrinkNotRunning)A disk shrink "
                                    "operation is not running."));
    }
    if (shrinkJob->cancelRequest) {
        return Zorad_ReplyError(
            request, MsgList_Create("@&!*@*@(msg.disk.zorad.shrink.cancelInProgress)A disk shrink "
                                    "cancellation is already in progress."));
    }
    // Both are set before the call below, which may end a queued job at once. It asks isWanted,
    // which reads the flag, and AnswerShrink then answers this request. The job may be gone when
    // it returns.
    shrinkJob->cancelRequest = request;
    shrinkJob->cancelled = true;
    Operations_EndUnwanted();  // else its worker ends it
}

void DiskClassShrinkForGuest() {
    constexpr int64_t kProgressUs = 500'000;
    // There is no client to tell, so a shrink that can't be done is dropped without an answer.
    if (ListShrinkable({}).empty() || Operations_IsRefused(Operation::Shrink)) {
        return Msg_Reset(true);
    }
    shrinkJob = std::make_unique<ShrinkJob>();
    shrinkJob->progress = Msg_LazyProgressStart(
        true, "@&!*@*@(msg.disk.shrinkAllStatus)Shrinking the virtual disks.");
    // Repeats every half second until the job ends, so a cancel by the user can take that long to
    // be noticed.
    Poll_CallbackRTime(ShowShrinkProgress, nullptr, kProgressUs, true, nullptr);
    QueueShrink();
}

void DiskClassStopJobsOn(const DiskHandle* disk) {
    // Before the first stop the job has no handles, so it is left alone and will list the disks
    // that are there by then.
    if (shrinkJob != nullptr &&
        std::ranges::count(shrinkJob->disks, disk, &ShrinkingDisk::handle)) {
        // With a restart the job only loses its turn. Otherwise it is cancelled, and the callback
        // that the worker has queued brings it to its end.
        StopShrinkWorker(PowerCycle_IsRestarting() ? &ShrinkJob::interrupted
                                                   : &ShrinkJob::cancelled);
    }
}

void DiskClassForgetJobs() {
    // Only a client's shrink is carried over a restart. One that the guest has asked for ends with
    // that guest.
    const bool goesOn = PowerCycle_IsRestarting() && shrinkJob != nullptr && shrinkJob->request &&
                        !shrinkJob->cancelled;
    StopShrinkWorker(goesOn ? &ShrinkJob::interrupted : &ShrinkJob::cancelled);
    if (shrinkJob != nullptr) {
        Worker_FreeGroup(std::exchange(shrinkJob->worker, nullptr));
        // The worker may have queued one of these just before it ended. It would find the group
        // already freed, or no job at all.
        for (const PollCallbackFn function : {OnShrinkAdvanced, OnShrinkWorked}) {
            Poll_CallbackRemove(PollMaskMainThread, 0, function, nullptr, PollRTime);
        }
        Poll_CallbackRemoveRTime(ShowShrinkProgress, nullptr, true);
        if (goesOn) {
            MakeWayForOthers();
        } else if (PowerCycle_IsRestarting()) {
            CancelShrink();  // its request outlives the restart, and waits for an answer
        } else {
            shrinkJob.reset();
        }
    }
    // Here the request given back is dropped. Clearing both makes later callbacks from the tools
    // find no wipe.
    EndWipe();
    wipe.cancelRequest = {};
    // Over a restart the branch goes on, as its request was made to outlive one. Otherwise it is
    // forgotten.
    branchRequest = PowerCycle_IsRestarting() ? branchRequest : ZoradRequest();
}
