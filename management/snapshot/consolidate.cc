// Consolidation: online, in steps for which the machine is paused only briefly, or offline,
// while it is paused for all of it.
//
// For the machine's own disks the long part works on links that the guest doesn't write: a disk
// that has only two gets a new top link first. That new link is combined in the end, under stun, or
// once more in the same way while it is large.
//
//     Begin ─► stun ─► PickItem ─► unstun ─► Combine ─► CombineEnded ─► stun ─► ItemCombined ─┐
//                         ▲  └─ none left, or cancelled ─► unstun ─► End                      │
//                         └───────────────────────────────────────────────────────────────────┘
#include "management/snapshot/consolidate.h"

#include <algorithm>
#include <atomic>
#include <set>

#include "devices/disk/disk.h"
#include "lib/config/configDB.h"
#include "lib/disklib/diskSpace.h"
#include "lib/disklib/jobs/combine.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "management/snapshot/take.h"
#include "qev/calls/disk.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/save.h"
#include "qev/checkpoint/snapshotQEV.h"
#include "qev/main/appState.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/operations/operations.h"

namespace {

constexpr uint64_t kUnitsPerCombine = 512;  // of the progress
constexpr uint64_t kMicrosecondsPerSecond = 1'000'000;
constexpr PollClassMask kClasses = PollMaskMain | PollMaskPaused;

// Somebody who has asked for a consolidation while one was running.
struct Joined {
    SnapshotQEVConsolidateParams params;
    OperationTicket ticket;
};

struct Consolidation : SnapshotQEVConsolidateParams {
    OperationTicket ticket;
    std::vector<Joined> joined;

    bool online = false;
    bool forceSync = true;
    int32_t maxIterations = 10;
    uint64_t maxSeconds = 6;

    SnapshotError error;
    MsgList messages;
    std::optional<SnapshotWorkItem> item;
    std::set<std::string> skippedNodes;

    bool needsBranch = true;
    bool branched = false;
    int32_t helperBranches = 0;        // since the last combine under stun
    std::optional<double> bytesPerUs;  // of the last combine; empty when it is unknown

    uint64_t totalItems = 0;
    uint64_t combinesStarted = 0;
    uint64_t startUs = 0;
    std::atomic<bool> cancelled = false;
    bool interrupted = false;  // cancelled by another operation, after which it can go on
    std::atomic<bool> combining = false;
    std::atomic<DiskLibError> combineResult = DISKLIB_SUCCESS;
    DiskLibHandle* ownHandle = nullptr;  // of a disk that the machine doesn't have

    DiskHandle* CurrentDisk() const {
        return item && item->isCurrent ? Disk_HandleLookupFromName(item->node) : nullptr;
    }
    DiskLibHandle* Handle() const {
        const DiskHandle* const disk = CurrentDisk();
        return disk == nullptr ? ownHandle : disk->diskLib;
    }
};

Consolidation* current = nullptr;

uint64_t NowUs() { return Hostinfo_MonotonicTimeNS() / 1000; }

void PickItem(void* data, int stunned);
void End(void* data, int unstunned);
void NextChunk(void* data);
void CombineEnded(void* data);

// ---- The end -----------------------------------------------------------------------------------

void SetConsolidating(bool on) {
    AppState_Set(AppStateVariable::Consolidation,
                 on ? APPSTATE_CONSOLIDATING : APPSTATE_NOT_CONSOLIDATING);
}

void Answer(OperationTicket* ticket, const SnapshotQEVConsolidateParams& params,
            const MsgList& messages, SnapshotError error) {
    ticket->Answer([&] {
        Msg_AppendMsgList(messages);
        params.done(params.data, error);
    });
}

void Finish(Consolidation* job) {
    if (job->ownHandle != nullptr) {
        DiskLib_Close(std::exchange(job->ownHandle, nullptr));  // a combine ends now, and queues
    }
    Poll_CallbackRemove(kClasses, 0, NextChunk, job, PollRTime);
    Poll_CallbackRemove(kClasses, 0, CombineEnded, job, PollRTime);
    if (DiskHandle* const disk = job->CurrentDisk()) {
        disk->consolidation = nullptr;
    }
    if (!job->error.Failed() && !job->skippedNodes.empty()) {
        job->error = {SNAPSHOT_E_FAILED};
    }
    if (job->online && !job->error.Failed()) {
        const SnapshotError error = Snapshot_OnlineConsolidateDone(SnapshotQEV_GetMachine());
        if (error.Failed()) {
            Log("%s: Failed to update needConsolidate flag: %s (%d)\n", "SnapshotQEV",
                Snapshot_Err2String(error), error.type);
        }
    }
    if (job->online) {
        SetConsolidating(false);
    }
    current = nullptr;
    Log("%s: Done with consolidate\n", "SnapshotQEV");
    // The next one goes on where this one has stopped. Others don't share its client's cancel.
    const bool isCancelled = Snapshot_IsCancelError(job->error);
    if (job->interrupted && isCancelled) {
        job->ticket.BeginAgain();
    } else {
        Answer(&job->ticket, *job, job->messages, job->error);
    }
    for (Joined& other : job->joined) {
        if (isCancelled) {
            other.ticket.BeginAgain();
        } else {
            Answer(&other.ticket, other.params, job->messages, job->error);
        }
    }
    SnapshotQEVReportChanged();
    delete job;
}

// The machine doesn't know what its disks are any more.
void FailAndPowerOff(Consolidation* job) {
    job->error = {SNAPSHOT_E_CHECKPOINT};
    Msg_AppendAndPost(MsgSeverity::Error,
                      "@&!*@*@(msg.snapshotQEV.consolidate.cptError)An error occurred while "
                      "consolidating disks. The virtual machine will be powered off.\n");
    SetConsolidating(false);
    QEVRequestPowerOff();
    Finish(job);
}

// The machine runs on. Its disks show the same as before, and the next consolidation finds links
// that have been combined.
void FailToStun(Consolidation* job) {
    MsgList_AppendList(&job->messages, Msg_TakeList());
    job->error = {SNAPSHOT_E_CHECKPOINT};
    Finish(job);
}

void End(void* data, int unstunned) {
    auto* const job = static_cast<Consolidation*>(data);
    if (unstunned < CHECKPOINT_DONE) {
        return FailAndPowerOff(job);
    }
    Finish(job);
}

void UnstunAndEnd(Consolidation* job) {
    job->item.reset();
    Checkpoint_Unstun(End, job);
}

// ---- Progress ----------------------------------------------------------------------------------

// Of all items together.
bool CombineProgressTotal(void* data, uint64_t done, uint64_t total) {
    auto* const job = static_cast<Consolidation*>(data);
    if (job->cancelled) {
        return false;
    }
    if (job->progress != nullptr &&
        !job->progress(
            job->progressData,
            (total == 0 ? 0 : done * kUnitsPerCombine / total) +
                (job->combinesStarted - 1) * kUnitsPerCombine,
            std::max<uint64_t>(job->totalItems, job->combinesStarted) * kUnitsPerCombine)) {
        job->cancelled = true;
    }
    return !job->cancelled;
}

// The guest is paused meanwhile, but not for long unless it has to.
bool HelperProgress(void* data, uint64_t done, uint64_t total) {
    constexpr int kPumps = 20;
    auto* const job = static_cast<Consolidation*>(data);
    const uint64_t seconds = (NowUs() - job->startUs) / kMicrosecondsPerSecond;
    const uint64_t maxSeconds = 2 * job->maxSeconds;
    if (seconds > maxSeconds && !job->forceSync) {
        Log("%s: Stunned for %lu secs (max = %u secs). Aborting consolidate.\n",
            "SnapshotQEVConsolidateHelperProgress", seconds, static_cast<unsigned>(maxSeconds));
        MsgList_Append(&job->messages,
                       "@&!*@*@(msg.snapshot.consolidate.abort)The virtual machine has exceeded "
                       "the maximum downtime of %u seconds for disk consolidation.",
                       static_cast<unsigned>(maxSeconds));
        return false;
    }
    if (job->progress != nullptr) {
        return CombineProgressTotal(data, done, total);
    }
    for (int i = 0; i < kPumps; i++) {
        QEVVmdb_PumpPoll(false);
    }
    return true;
}

// ---- Combining while the machine runs ----------------------------------------------------------

// The disk library calls back on any thread; the job goes on on the main one.
void Queue(PollCallbackFn function, Consolidation* job) {
    VERIFY(Poll_Callback(kClasses, 0, function, job, PollRTime, 0, nullptr) == PollSuccess);
}

void NextChunk(void* data) {
    auto* const job = static_cast<Consolidation*>(data);
    if (DiskLibHandle* const handle = job->Handle(); job->combining && handle != nullptr) {
        DiskLib_CombineNextChunk(handle);
    }
}

void MeasureRate(Consolidation* job) {
    constexpr char kName[] = "SnapshotQEVCalculateConsolidateRate";
    job->bytesPerUs.reset();
    uint64_t bytes = 0;
    DiskLibHandle* const handle = job->Handle();
    const DiskLibError error =
        handle == nullptr
            ? DISKLIB_INVAL
            : DiskLib_GetDataBytes(handle, job->item->firstLink, job->item->linkCount - 1, &bytes);
    if (DiskLib_Failed(error)) {
        Log("%s: Failed to get size of consolidated disks : %s (%d).\n", kName,
            DiskLib_Err2String(error), error);
        return;
    }
    const uint64_t elapsedUs = std::max<uint64_t>(NowUs() - job->startUs, 1);
    job->bytesPerUs = static_cast<double>(bytes) / static_cast<double>(elapsedUs);
    Log("%s: ConsolidateSize = %lu bytes, consolidateTime = %lu  usec, consolidateRate = %f "
        "MBps\n",
        kName, bytes, elapsedUs, *job->bytesPerUs);
}

// Whether combining the helper link under stun would take too long.
bool NeedsIteration(Consolidation* job) {
    constexpr char kName[] = "SnapshotQEVNeedConsolidateIteration";
    if (job->helperBranches > job->maxIterations) {
        Log("%s: Took maximum permissible helper branches, performing synchronous consolidate of "
            "current disk.\n",
            kName);
        return false;
    }
    if (!job->bytesPerUs || *job->bytesPerUs <= 0) {
        Log("%s : %sconsolidateRate (%f MBps), not branching any more \n", kName,
            job->bytesPerUs ? "" : "Invalid ", job->bytesPerUs.value_or(4294967296.0));
        return false;
    }
    const std::string& path = job->item->links.front();
    DiskLibHandle* handle = nullptr;
    uint64_t bytes = 0;
    DiskLibError error = DiskLib_Open(path, OPEN_NOIO | OPEN_RDONLY, job->item->Keys(), &handle);
    const std::unique_ptr<DiskLibHandle> helper(handle);
    if (!DiskLib_Failed(error)) {
        error = DiskLib_GetDataBytes(handle, 0, 1, &bytes);
    }
    if (DiskLib_Failed(error)) {
        Log("%s: Failed to get disk space of bottom link: %s (%d)\n", kName,
            DiskLib_Err2String(error), error);
        job->error = Snapshot_ErrFromDiskLib(error);
        return false;
    }
    const double seconds = static_cast<double>(bytes) / (*job->bytesPerUs * kMicrosecondsPerSecond);
    Log("%s: Size of helper disk '%s' = %lu bytes, approx. time required for consolidating helper "
        "disk = %f sec.\n",
        kName, path.c_str(), bytes, seconds);
    return seconds > static_cast<double>(2 * job->maxSeconds);
}

void ItemCombined(void* data, int stunned) {
    auto* const job = static_cast<Consolidation*>(data);
    if (stunned < CHECKPOINT_DONE) {
        return FailToStun(job);
    }
    if (DiskHandle* const disk = job->CurrentDisk()) {
        Disk_Close(disk);
    }
    if (!job->error.Failed() && !job->needsBranch) {
        job->needsBranch = NeedsIteration(job);
        Log("%s: Another iteration of helper branch is %sneeded.\n",
            "SnapshotQEVNeedConsolidateIteration", job->needsBranch ? "" : "not ");
    }
    if (!job->error.Failed()) {
        job->error = Snapshot_ConsolidateWorkItemDone(SnapshotQEV_GetMachine(), *job->item);
    }
    if (job->error.Failed()) {
        return UnstunAndEnd(job);
    }
    PickItem(job, CHECKPOINT_DONE);
}

void CombineEnded(void* data) {
    auto* const job = static_cast<Consolidation*>(data);
    const DiskLibError result = job->combineResult;
    Log("%s: Done with combine of %d links, starting from %d in %ld usec with error 0x%x: %s\n",
        "SnapshotQEVCombineFinalCb", job->item->linkCount, job->item->firstLink,
        NowUs() - job->startUs, result, DiskLib_Err2String(result));
    if (!DiskLib_Failed(result)) {
        MeasureRate(job);
    }
    if (DiskHandle* const disk = job->CurrentDisk()) {
        disk->consolidation = nullptr;
    }
    if (job->ownHandle != nullptr) {
        DiskLib_Close(std::exchange(job->ownHandle, nullptr));
    }
    job->error = Snapshot_ErrFromDiskLib(result);
    if (Snapshot_IsCancelError(job->error)) {
        Log("%s: Cancelling in-progress online consolidate.\n", "SnapshotQEVCombineFinalCb");
        return Finish(job);
    }
    CheckpointStun(CHECKPOINT_OPERATION_CONSOLIDATION, CHECKPOINT_STUN_RETRY, ItemCombined, job);
}

// The machine runs, on a disk of which the links can be written.
void Combine(void* data, int unstunned) {
    auto* const job = static_cast<Consolidation*>(data);
    if (unstunned < CHECKPOINT_DONE) {
        return FailAndPowerOff(job);
    }
    const SnapshotWorkItem& item = *job->item;
    DiskLibError error = DISKLIB_SUCCESS;
    if (DiskHandle* const disk = job->CurrentDisk()) {
        error = disk->consolidationError;
    } else if (!item.isCurrent) {
        error = Snapshot_WorkItemOpenDisk(item, OPEN_LOCK, &job->ownHandle);
    }
    if (!DiskLib_Failed(error) && job->Handle() == nullptr) {
        error = DISKLIB_INVAL;
    }
    if (DiskLib_Failed(error)) {
        job->error = Snapshot_ErrFromDiskLib(error);
        return Finish(job);
    }
    Log("%s: Starting combine of %s %s. %d links, starting from %d\n", "SnapshotQEV",
        item.node.c_str(), item.isCurrent ? item.links.front().c_str() : "noncurrent disk",
        item.linkCount, item.firstLink);
    job->combinesStarted++;
    job->startUs = NowUs();
    job->combining = true;
    // Answers ASYNC; the outcome comes through `done`.
    DiskLibCombine(
        job->Handle(), item.firstLink, item.linkCount, {CombineProgressTotal, job},
        {.chunkReady =
             [](void* clientData) { Queue(NextChunk, static_cast<Consolidation*>(clientData)); },
         .done =
             [](void* clientData, DiskLibError result) {
                 auto* const ended = static_cast<Consolidation*>(clientData);
                 ended->combineResult = result;
                 ended->combining = false;
                 Queue(CombineEnded, ended);
             },
         .clientData = job});
}

// ---- Choosing, under stun ----------------------------------------------------------------------

void SkipDisk(Consolidation* job) { job->skippedNodes.insert(job->item->node); }

void CombineUnderStun(Consolidation* job) {
    const std::string node = job->item->node;
    job->combinesStarted++;
    job->startUs = NowUs();
    const SnapshotError error =
        Snapshot_ConsolidateWorkItem(SnapshotQEV_GetMachine(), *job->item, {HelperProgress, job});
    if (error.Failed()) {
        Log("%s: Synchronous consolidate failed for disk node: %s. Adding it to skip list.\n",
            "SnapshotQEV", node.c_str());
        SkipDisk(job);
        MsgList_Append(&job->messages,
                       "@&!*@*@(msg.snapshot.syncconsolidate.failed)Synchronous consolidate failed "
                       "for %s: %s.",
                       node.c_str(), Snapshot_Err2String(error));
    }
}

// For a disk whose top link is to be combined. False: the consolidation ends with an error.
bool PrepareTopLink(Consolidation* job) {
    Disk_CloseAll();
    if (job->needsBranch) {
        job->branched = true;
        job->needsBranch = false;
        job->totalItems++;
        if (job->item->linkCount <= 2) {
            Log("%s: Branching work item.\n", "SnapshotQEV");
            job->error = Snapshot_BranchWorkItem(SnapshotQEV_GetMachine(), *job->item);
            job->helperBranches++;
        }
        if (job->error.type != SNAPSHOT_E_MAXSNAPSHOTS) {
            return !job->error.Failed();
        }
        // The disk has as many links as it can, and deleting snapshots is the way out.
        Log("%s: No room for another branch, performing synchronous consolidate.\n", "SnapshotQEV");
        job->error = {};
        job->totalItems--;
    }
    if (job->helperBranches <= job->maxIterations || job->forceSync) {
        CombineUnderStun(job);
    } else {
        job->combinesStarted++;
        Log("%s: Maximum iterations reached. Adding disk node %s to skip list.\n", "SnapshotQEV",
            job->item->node.c_str());
        SkipDisk(job);
        MsgList_Append(&job->messages,
                       "@&!*@*@(msg.snapshot.consolidate.maxretries)The maximum consolidate "
                       "retries was exceeded for %s.",
                       job->item->node.c_str());
    }
    job->needsBranch = true;
    job->branched = false;
    job->helperBranches = 0;
    return true;
}

// The disk library combines a disk with its digest in one go only.
bool HasDigest(const SnapshotWorkItem& item) {
    DiskLibHandle* handle = nullptr;
    DiskLibInfo info;
    const DiskLibError error = DiskLib_OpenWithInfo(
        item.links[item.firstLink], OPEN_NOIO | OPEN_RDONLY, item.Keys(), &handle, &info);
    const std::unique_ptr<DiskLibHandle> link(handle);
    return !DiskLib_Failed(error) && !info.digestFileName.empty();
}

void PickItem(void* data, int stunned) {
    auto* const job = static_cast<Consolidation*>(data);
    if (stunned < CHECKPOINT_DONE) {
        return FailToStun(job);
    }
    for (;;) {
        if (job->cancelled) {
            job->error = {SNAPSHOT_E_CANCELLED};
            return UnstunAndEnd(job);
        }
        job->error = Snapshot_ConsolidateWorkItemGet(SnapshotQEV_GetMachine(), job->skippedNodes,
                                                     &job->item);
        if (job->error.Failed()) {
            Warning("%s failed to get work item: %s (%d).\n", "SnapshotQEV",
                    Snapshot_Err2String(job->error), job->error.type);
        }
        if (job->error.Failed() || !job->item) {
            return UnstunAndEnd(job);
        }
        if (HasDigest(*job->item)) {
            Disk_CloseAll();
            CombineUnderStun(job);
            continue;
        }
        DiskHandle* const disk = job->CurrentDisk();
        if (disk == nullptr) {
            return Checkpoint_Unstun(Combine, job);
        }
        if (job->branched || job->item->firstLink != 0) {
            Disk_Close(disk);
            job->branched = false;
            if (job->item->firstLink == 0) {
                job->item->firstLink++;
                job->item->linkCount--;
            }
            disk->consolidation = &*job->item;
            return Checkpoint_Unstun(Combine, job);
        }
        if (!PrepareTopLink(job)) {
            return UnstunAndEnd(job);
        }
    }
}

// ---- The beginning -----------------------------------------------------------------------------

void StartOnline(Consolidation* job) {
    job->forceSync = ConfigDB_GetBool(true, "snapshot.asyncConsolidate.forceSync");
    job->maxIterations = ConfigDB_GetInt32(10, "snapshot.maxIterations");
    job->maxSeconds =
        static_cast<uint64_t>(std::max(ConfigDB_GetInt32(6, "snapshot.maxConsolidateTime"), 0));
    std::vector<SnapshotWorkItem> items;
    job->error = Snapshot_GetConsolidateWorkItems(SnapshotQEV_GetMachine(), &items);
    if (job->error.Failed()) {
        return Finish(job);
    }
    job->totalItems = items.size();
    SetConsolidating(true);
    CheckpointStun(CHECKPOINT_OPERATION_CONSOLIDATION, CHECKPOINT_STUN_RETRY, PickItem, job);
}

void OfflineEnded(void* data, int unstunned) {
    auto* const job = static_cast<Consolidation*>(data);
    if (unstunned < CHECKPOINT_DONE) {
        return FailAndPowerOff(job);
    }
    Finish(job);
}

void ConsolidateOffline(void* data, int stunned) {
    auto* const job = static_cast<Consolidation*>(data);
    if (stunned < CHECKPOINT_DONE) {
        job->error = {SNAPSHOT_E_CHECKPOINT};
        MsgList_Append(&job->messages,
                       "@&!*@*@(msg.snapshot.consolidate.retry)Unable to consolidate at this time. "
                       "Try again later.");
        return Finish(job);
    }
    Disk_CloseAll();
    job->combinesStarted = job->totalItems = 1;
    job->error = Snapshot_Consolidate(SnapshotQEV_GetMachine(), {CombineProgressTotal, job});
    Checkpoint_Unstun(OfflineEnded, job);
}

SnapshotError DeleteHelper() {
    int32_t uid;
    SnapshotError error = Snapshot_GetHelperUID(SnapshotQEV_GetMachine(), &uid);
    if (error.Failed()) {
        Log("%s : Could get snapshot information: %s (%d)\n", "SnapshotQEV_Consolidate",
            Snapshot_Err2String(error), error.type);
    } else if (uid != 0) {
        error = Snapshot_Delete(SnapshotQEV_GetMachine(), {&uid, 1}, SnapshotChildren::Keep);
        if (error.Failed()) {
            Log("%s: Could not delete the helper snapshot: %s (%d)\n", "SnapshotQEV_Consolidate",
                Snapshot_Err2String(error), error.type);
        }
    }
    return error;
}

void Begin(const SnapshotQEVConsolidateParams& params, OperationTicket ticket) {
    if (current != nullptr) {
        current->joined.push_back({params, std::move(ticket)});
        return;
    }
    if (PowerCycle_IsAboutToRestart()) {
        return ticket.BeginAgain();  // in the next machine
    }
    if (const SnapshotError error = DeleteHelper(); error.Failed()) {
        return Answer(&ticket, params, {}, error);
    }
    if (!PowerCycle_IsRunning()) {
        return Answer(&ticket, params, {}, {SNAPSHOT_E_INVAL});
    }
    const bool online = ConfigDB_GetBool(true, "snapshot.asyncConsolidate");
    Log("%s: Starting online snapshot consolidate operation.\n", "SnapshotQEV_Consolidate");
    current = new Consolidation{params, std::move(ticket), {}};
    current->online = online;
    if (online) {
        StartOnline(current);
    } else {
        CheckpointStun(CHECKPOINT_OPERATION_QUIESCE, 0, ConsolidateOffline, current);
    }
}

void Cancel() {
    Log("%s: Requesting consolidate cancel.\n", "SnapshotQEV_ConsolidateCancel");
    current->cancelled = true;
    DiskLibHandle* const handle = current->Handle();
    if (current->combining && handle != nullptr) {
        const DiskLibError error = DiskLib_CombineCancel(handle);
        if (DiskLib_Failed(error)) {
            Log("%s: Failed to cancel disk consolidation: \"%s\" (%u)\n",
                "SnapshotQEV_ConsolidateCancel", DiskLib_Err2String(error), error);
        }
    }
}

void Interrupt() {
    if (current != nullptr) {
        current->interrupted |= !current->cancelled;
        Cancel();
    }
}

}  // namespace

void SnapshotQEV_Consolidate(const SnapshotQEVConsolidateParams& params) {
    Operations_Request(
        {.operation = Operation::Consolidate,
         .begin = [=](OperationTicket ticket) { Begin(params, std::move(ticket)); },
         .unanswered =
             [=](OperationEnd why) { params.done(params.data, SnapshotQEVExplainEnd(why)); },
         .stop = [](OperationStop) { Interrupt(); },
         .isWanted = [=] { return params.isWanted == nullptr || params.isWanted(params.data); }});
}

void SnapshotQEVEndConsolidation() {
    if (current != nullptr) {
        current->interrupted = true;
        current->error = {SNAPSHOT_E_CANCELLED};
        Finish(current);
    }
}

SnapshotError SnapshotQEV_SpaceNeededForConsolidate(std::vector<SnapshotSpaceEstimate>* estimates) {
    estimates->clear();
    std::vector<SnapshotWorkItem> items;
    SNAPSHOT_TRY(Snapshot_GetConsolidateWorkItems(SnapshotQEV_GetMachine(), &items));
    for (const SnapshotWorkItem& item : items) {
        const DiskHandle* const disk =
            item.isCurrent ? Disk_HandleLookupFromName(item.node) : nullptr;
        const SnapshotError error = Snapshot_EstimateWorkItemConsolidate(
            item, disk == nullptr ? nullptr : disk->diskLib, estimates);
        if (error.Failed()) {
            Log("%s : Failed to estimate space for work item : %s (%d)\n", __func__,
                Snapshot_Err2String(error), error.type);
            estimates->clear();
            return error;
        }
    }
    return {};
}
