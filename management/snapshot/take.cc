// Taking a snapshot of the running machine.
//
//     SnapshotQEV_TakeSnapshot    checks; the rest follows from the poll loop, when earlier takes
//                                 are over
//     PrepareMemory               spares the guest a part of the stun, if the save is lazy
//     Prepared                    quiesces the guest, if asked to, and stuns it
//     SaveStunned                 saves the state, puts new links on the disks, unstuns
//     Finish                      after the unstun, or after a lazy save
//     Complete, CleanUp           what a failed take has left goes; the caller hears of the end
#include "management/snapshot/take.h"

#include <algorithm>
#include <memory>

#include "devices/disk/disk.h"
#include "lib/config/configDB.h"
#include "lib/disklib/storage/nativeLinks.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/productState/productState.h"
#include "lib/snapshot/snapshotPaths.h"
#include "lib/snapshot/snapshotState.h"
#include "lib/user/msg.h"
#include "management/automation/powerCommands.h"
#include "management/snapshot/consolidate.h"
#include "management/tools/backup/toolsAllocMap.h"
#include "qev/calls/automation.h"
#include "qev/calls/disk.h"
#include "qev/calls/mainMem.h"
#include "qev/calls/tools.h"
#include "qev/calls/toolsBackup.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/save.h"
#include "qev/checkpoint/snapshotQEV.h"
#include "qev/checkpoint/stateFiles.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/hardwareSettings.h"
#include "qev/main/powerCycle.h"
#include "qev/main/vm.h"
#include "qev/operations/operations.h"

namespace {

struct Request : SnapshotQEVTakeParams {
    enum class Stage {
        Queued,      // until the machine is free for it
        Saving,      // until the work under stun is done
        LazySaving,  // memory is being saved, and the machine is about to run
        Finishing,
    };
    Stage stage = Stage::Queued;
    OperationTicket ticket;
    SnapshotTake take;
    uint32_t takeFlags = 0;
    SnapshotError error;
    MsgList messages;
    bool stateSaved = false;
    bool memorySaved = false;  // before the machine has gone on
    bool rolledBack = false;
    bool awaitsStun = false;   // its turn, the stun, or the stun's end
    bool awaitsGuest = false;  // an answer of its tools
    bool interrupted = false;  // by another operation, while it has the guest quiesced
    uint64_t progressDone = 0;
    uint64_t progressTotal = 0;

    bool timing = false;
    uint64_t startUs = 0;
    uint64_t savedUs = 0;
    uint64_t overtakenUs = 0;  // by a power-off; 0: not yet

    bool Has(uint32_t flag) const { return (flags & flag) != 0; }
};

constexpr char kPoweredOff[] =
    "@&!*@*@(msg.snapshot.preparedPowerOff)The virtual machine powered off before the snapshot "
    "operation could complete.";

constexpr int32_t kQuiesceStarting = -1;

std::vector<Request*> requests;  // that aren't over
int32_t quiesceUid = 0;          // of the quiesced snapshot, or kQuiesceStarting
SnapshotRoom roomForRevert;      // until the machine has powered off

uint64_t NowUs() { return Hostinfo_MonotonicTimeNS() / 1000; }

void TakeThreadMessages(Request* request) {
    MsgList_AppendList(&request->messages, Msg_TakeList());
}

void Fail(Request* request, SnapshotError error) {
    request->error = error;
    TakeThreadMessages(request);
}

// ---- The end -----------------------------------------------------------------------------------

void CleanUp(Request* request) {
    const SnapshotError error = request->error;
    if (error.Failed()) {
        Msg_AppendMsgList(request->messages);
        if (!Msg_HasPending()) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.checkpoint.save.fail2.std3)An error occurred while saving the "
                "snapshot: %s.",
                Snapshot_Err2String(error));
            if (!request->take.stateFile.empty()) {
                Msg_AppendFormatted(
                    "@&!*@*@(msg.checkpoint.save.fail2.std)An error occurred while saving snapshot "
                    "file \"%s\".",
                    request->take.stateFile.c_str());
            }
        }
    }
    std::erase(requests, request);
    if (request->Has(SNAPSHOT_QEV_SAVE_ALLOC_MAPS)) {
        ToolsAllocMap_Done();
    }
    if (request->Has(SNAPSHOT_QEV_QUIET)) {
        Msg_Reset(true);
    }
    const auto answer = [=] {
        request->done(request->data, error, error.Failed() ? 0 : request->take.uid);
    };
    request->ticket ? request->ticket.Answer(answer) : answer();
    SnapshotQEVReportChanged();
    delete request;
}

void NotifyDisksOfFailure() {
    if (!PowerCycle_IsRunning()) {
        return;
    }
    Disk_ForEach([](DiskHandle* disk) {
        if (Disk_IsHardDisk(disk) && Disk_IsOpen(disk)) {
            const DiskLibError error = DiskLib_NotifySnapshotFailure(disk->diskLib);
            if (DiskLib_Failed(error)) {
                Log("%s: Snapshot failure notification failed, %s.\n", "SnapshotQEV",
                    DiskLib_Err2String(error));
            }
        }
        return true;
    });
}

// True when a consolidation follows, which then ends the take.
bool RemoveFailedSnapshot(Request* request) {
    constexpr char kName[] = "SnapshotQEVTakeSnapshotComplete";
    const int32_t uid = request->take.uid;
    Log("%s: Cleaning up incomplete snapshot %d.\n", kName, uid);
    if (!request->rolledBack) {
        Log("%s: Deleting incomplete snapshot %d.\n", kName, uid);
        const SnapshotError error = SnapshotQEV_Delete({&uid, 1}, SnapshotChildren::Keep);
        if (error.Failed()) {
            Log("%s: Failed to delete incomplete snapshot: %s (%d).\n", kName,
                Snapshot_Err2String(error), error.type);
            return false;
        }
    }
    if (Snapshot_IsCancelError(request->error)) {
        Log("%s: Skip consolidation on cancelled snapshot\n", kName);
        return false;
    }
    Log("%s: Starting snapshot consolidation for cleaning up incomplete snapshots.\n", kName);
    request->ticket.StepAside();  // for the consolidation
    SnapshotQEV_Consolidate({
        .progress =
            [](void* data, uint64_t, uint64_t) {
                const auto* const request = static_cast<Request*>(data);
                if (request->progress != nullptr) {
                    request->progress(request->progressData, 100, 100);
                }
                return true;
            },
        .progressData = request,
        .done = [](void* data, SnapshotError) { CleanUp(static_cast<Request*>(data)); },
        .data = request,
    });
    return true;
}

void HearFromGuest(void* data, bool, SnapshotError answer) {
    auto* const request = static_cast<Request*>(data);
    request->awaitsGuest = false;
    if (!request->error.Failed() && answer.Failed()) {
        MsgList_Append(&request->messages,
                       "@&!*@*@(msg.checkpoint.complete.fail)Snapshot '%s' has been created "
                       "successfully but an error occurred while completing quiescing: %s.",
                       request->info.displayName.c_str(), Snapshot_Err2String(answer));
    }
    request->error = answer;
    CleanUp(request);
}

void Complete(Request* request) {
    constexpr char kName[] = "SnapshotQEVTakeSnapshotComplete";
    const SnapshotError error = request->error;
    const int32_t uid = request->take.uid;
    MainMem_ForgetProtection();
    if (error.Failed() && !request->stateSaved) {
        NotifyDisksOfFailure();
    }
    Log("%s: Done with snapshot '%s': %d\n", kName, request->info.displayName.c_str(), uid);
    if (request->timing) {
        const uint64_t nowUs = NowUs();
        Log("%s: End take   took %ld us\n", kName, nowUs - request->savedUs);
        Log("%s: ALL        took %ld us\n", kName, nowUs - request->startUs);
    }
    if (error.Failed()) {
        Log("%s: Snapshot %d failed: %s (%d).\n", kName, uid, Snapshot_Err2String(error),
            error.type);
        if (uid != 0 && RemoveFailedSnapshot(request)) {
            return;
        }
    }
    request->awaitsGuest = true;
    ToolsBackup_SnapshotCompleted(uid, error, HearFromGuest, request);
}

constexpr char kQuiesceEnded[] = "SnapshotQEVEndQuiesceCB";

void RollBack(Request* request) {
    const SnapshotError error =
        Snapshot_RollbackSnapshot(SnapshotQEV_GetMachine(), request->take.uid);
    request->rolledBack = !error.Failed();
    if (error.Failed()) {
        Log("%s: Failed to delete quiesced snapshot: %s\n", kQuiesceEnded,
            Snapshot_Err2String(error));
    }
}

// True when the snapshot has gone.
bool Remove(Request* request) {
    const int32_t uid = request->take.uid;
    return uid == 0 || request->rolledBack ||
           !SnapshotQEV_Delete({&uid, 1}, SnapshotChildren::Keep).Failed();
}

// After the operation that has interrupted it.
void BeginAgain(Request* request) {
    request->stage = Request::Stage::Queued;
    request->take = {};
    request->takeFlags = 0;
    request->error = {};
    request->stateSaved = request->memorySaved = request->rolledBack = false;
    request->ticket.BeginAgain();
}

bool IsUncommitted(const Request& request) {
    return request.take.uid != 0 && (request.takeFlags & SNAPSHOT_TAKE_UNCOMMITTED) != 0;
}

void QuiesceEnded(void* data, bool, SnapshotError error) {
    auto* const request = static_cast<Request*>(data);
    request->awaitsGuest = false;
    quiesceUid = 0;
    if (IsUncommitted(*request)) {
        if (!error.Failed()) {
            error = Snapshot_CommitSnapshot(SnapshotQEV_GetMachine(), request->take.uid);
            if (error.Failed()) {
                Log("%s: Failed to commit quiesced snapshot: %s\n", kQuiesceEnded,
                    Snapshot_Err2String(error));
            }
        }
        if (error.Failed()) {
            RollBack(request);
        }
    }
    if (error.Failed() && std::exchange(request->interrupted, false) && Remove(request)) {
        return BeginAgain(request);
    }
    request->error = error;
    Complete(request);
}

// The machine runs, and nothing is being saved any more.
void Finish(Request* request) {
    if (request->stateSaved && request->Has(SNAPSHOT_QEV_LAZY) && !request->error.Failed()) {
        request->error = Snapshot_CommitSnapshot(SnapshotQEV_GetMachine(), request->take.uid);
    }
    if (quiesceUid != 0 && request->Has(SNAPSHOT_QEV_QUIESCED)) {
        request->awaitsGuest = true;
        ToolsBackup_EndQuiesce(request->take.uid, request->error, QuiesceEnded, request);
    } else {
        Complete(request);
    }
}

// ---- Under stun --------------------------------------------------------------------------------

// A power-off waits for the rest of a save, but only for a moment.
bool IsOvertaken(Request* request) {
    constexpr uint64_t kPatienceUs = 3'000'000;
    if (PowerCycle_GetState().phase != PowerPhase::Ending) {
        return false;
    }
    request->overtakenUs = request->overtakenUs == 0 ? NowUs() : request->overtakenUs;
    return NowUs() - request->overtakenUs > kPatienceUs;
}

bool ReportProgress(Request* request, bool isSave, uint64_t done, uint64_t total) {
    if (isSave && IsOvertaken(request)) {
        return false;
    }
    if (isSave || !request->Has(SNAPSHOT_QEV_DEVICE_STATE)) {
        request->progressDone = done;
        request->progressTotal = total;
    }
    return request->progress == nullptr ||
           request->progress(request->progressData, request->progressDone,
                             std::max<uint64_t>(request->progressTotal, 1));
}

SnapshotError ExplainCancel(const Request& request) {
    return request.overtakenUs == 0 ? SnapshotError{SNAPSHOT_E_CANCELLED}
                                    : SnapshotQEVExplainEnd(OperationEnd::PoweredOff);
}

void LazySaveDone(void* data, int result) {
    auto* const request = static_cast<Request*>(data);
    if (result < CHECKPOINT_DONE) {
        Fail(request, result == CHECKPOINT_CANCELLED ? ExplainCancel(*request)
                                                     : SnapshotError{SNAPSHOT_E_CHECKPOINT});
    }
    // A client's request can have had the rest saved at once.
    if (request->stage == Request::Stage::Saving || request->awaitsStun) {
        request->memorySaved = true;
        return;
    }
    request->stage = Request::Stage::Finishing;
    Finish(request);
}

SnapshotError SaveState(Request* request, int32_t* result) {
    switch (Checkpoint_CheckSpace(request->take.stateFile, request->Has(SNAPSHOT_QEV_QUIET)
                                                               ? CheckpointExplain::No
                                                               : CheckpointExplain::Yes)) {
        case CheckpointSpace::Enough:
            break;
        case CheckpointSpace::Full:
            return {SNAPSHOT_E_NOSPACE};
        default:
            return {SNAPSHOT_E_CHECKPOINT};
    }
    uint64_t ioError;
    *result = Checkpoint_Save(
        {
            .path = request->take.stateFile,
            .snapshotName = request->info.displayName,
            .flags = CHECKPOINT_SAVE_CANCELLABLE |
                     (request->Has(SNAPSHOT_QEV_LAZY) ? uint32_t{CHECKPOINT_SAVE_LAZY} : 0) |
                     (request->Has(SNAPSHOT_QEV_QUIET) ? uint32_t{CHECKPOINT_SAVE_QUIET} : 0),
            .progress =
                [](void* data, uint64_t done, uint64_t total) {
                    return ReportProgress(static_cast<Request*>(data), true, done, total);
                },
            .progressData = request,
            .done = LazySaveDone,
            .doneData = request,
        },
        &ioError);
    if (*result >= CHECKPOINT_DONE) {
        return {};
    }
    const auto storageError = static_cast<ObjLibError>(ioError);
    if (*result == CHECKPOINT_CANCELLED) {
        return ExplainCancel(*request);
    }
    return !ObjLib_Failed(storageError) || ObjLib_ErrorClass(storageError) == OBJLIB_ERR_UNKNOWN
               ? SnapshotError{SNAPSHOT_E_CHECKPOINT}
               : Snapshot_ErrFromObjLib(storageError);
}

// `*lazy`: memory goes on being saved.
SnapshotError TakeWithState(Request* request, bool* lazy) {
    const SnapshotMachine machine = SnapshotQEV_GetMachine();
    SNAPSHOT_TRY(Snapshot_TakeBegin(machine, request->info, &request->take));
    int32_t result = CHECKPOINT_FAILED;
    SnapshotError error = SaveState(request, &result);
    *lazy = result == CHECKPOINT_LAZY;
    if (!error.Failed()) {
        error = !Disk_CloseAll(&request->messages)
                    ? SnapshotError{SNAPSHOT_E_CHECKPOINT}
                    : Snapshot_TakeEnd(
                          machine, request->take,
                          *lazy ? SnapshotStateFile::StillWritten : SnapshotStateFile::Complete,
                          &request->messages);
        if (error.Failed()) {
            Checkpoint_AbortGroups();
        }
    }
    if (error.Failed()) {
        Snapshot_TakeAbort(machine, request->take);
        request->take.uid = 0;
        *lazy = false;
    }
    return error;
}

SnapshotError Take(Request* request, bool* lazy) {
    *lazy = false;
    HBACommon_FinishRemovals();
    if (request->Has(SNAPSHOT_QEV_SAVE_ALLOC_MAPS)) {
        ToolsAllocMap_RetrieveAll();
        ToolsAllocMap_Done();
    }
    if (request->Has(SNAPSHOT_QEV_DEVICE_STATE)) {
        return TakeWithState(request, lazy);
    }
    if (!Disk_CloseAll(&request->messages)) {
        return {SNAPSHOT_E_CHECKPOINT};
    }
    SNAPSHOT_TRY(Snapshot_Take(SnapshotQEV_GetMachine(), request->info, request->takeFlags,
                               &request->take.uid, &request->messages));
    if (request->Has(SNAPSHOT_QEV_QUIESCED)) {
        quiesceUid = request->take.uid;
    }
    return {};
}

void Stunned(void* data, int result);

void SaveStunned(Request* request) {
    constexpr char kName[] = "SnapshotQEVTakeSnapshotWork";
    const uint64_t beganUs = NowUs();
    if (request->timing) {
        Log("%s: Begin take took %ld us\n", kName, beganUs - request->startUs);
    }
    bool lazy;
    const SnapshotError error = Take(request, &lazy);
    request->savedUs = NowUs();
    if (error.Failed()) {
        Fail(request, error);
    } else {
        request->stateSaved = true;
        if (request->timing) {
            Log("%s: Save       took %ld us\n", kName, request->savedUs - beganUs);
        }
    }
    if (!lazy) {
        request->flags &= ~SNAPSHOT_QEV_LAZY;
    }
    request->stage = lazy ? Request::Stage::LazySaving : Request::Stage::Finishing;
    request->awaitsStun = true;
    Checkpoint_Unstun(Stunned, request);
}

// The end of every stun and unstun of a take.
void Stunned(void* data, int result) {
    auto* const request = static_cast<Request*>(data);
    const Request::Stage stage = request->stage;
    request->awaitsStun = false;
    if (result < CHECKPOINT_DONE) {
        Fail(request, {SNAPSHOT_E_CHECKPOINT});
        Log("%s: Failed to quiesce for snapshotting. (mode=%d, error=%d)\n",
            "SnapshotQEVTakeSnapshotCB", static_cast<int>(stage), result);
        if (stage == Request::Stage::LazySaving) {
            request->stage = Request::Stage::Finishing;
            MsgList_Log(request->messages);
            // The end of the save ends the take.
            request->memorySaved ? Finish(request) : static_cast<void>(Checkpoint_CancelLazy());
            return;
        }
        request->flags &= ~SNAPSHOT_QEV_LAZY;
        return Finish(request);
    }
    switch (stage) {
        case Request::Stage::Queued:
            NOT_REACHED();
        case Request::Stage::Saving:
            return SaveStunned(request);
        case Request::Stage::LazySaving:
            request->stage = Request::Stage::Finishing;
            if (request->started != nullptr) {
                request->started(request->data, request->take.uid);
            }
            Log("%s: Initiated lazy snapshot '%s': %d\n", "SnapshotQEVTakeSnapshotWork",
                request->info.displayName.c_str(), request->take.uid);
            if (request->memorySaved) {
                Finish(request);
            }
            return;
        case Request::Stage::Finishing:
            return Finish(request);
    }
}

// ---- The beginning -----------------------------------------------------------------------------

void StunForTake(Request* request) {
    request->awaitsStun = true;
    CheckpointStun(CHECKPOINT_OPERATION_SNAPSHOT, CHECKPOINT_STUN_RETRY, Stunned, request);
}

void QuiesceStarted(void* data, bool commitLater, SnapshotError error) {
    auto* const request = static_cast<Request*>(data);
    request->awaitsGuest = false;
    if (error.Failed() && std::exchange(request->interrupted, false)) {
        quiesceUid = 0;
        return BeginAgain(request);
    }
    if (error.Failed()) {
        quiesceUid = 0;
        Fail(request, error);
        return Complete(request);
    }
    request->takeFlags |= commitLater ? uint32_t{SNAPSHOT_TAKE_UNCOMMITTED} : 0;
    StunForTake(request);
}

void HaveBitmaps(void* data) {
    auto* const request = static_cast<Request*>(data);
    request->awaitsGuest = false;
    StunForTake(request);
}

void Prepared(void* data) {
    auto* const request = static_cast<Request*>(data);
    if (PowerCycle_IsAboutToRestart()) {
        return;  // SnapshotQEVEndTakes has it begin again
    }
    request->awaitsStun = false;
    if (!PowerCycle_IsRunning()) {
        MsgList_Append(&request->messages, kPoweredOff);
        request->error = {SNAPSHOT_E_FAILED};
        return Complete(request);
    }
    if (request->Has(SNAPSHOT_QEV_SAVE_ALLOC_MAPS)) {
        request->awaitsGuest = true;
        return ToolsAllocMap_RequestBitmaps(HaveBitmaps, request);
    }
    if (!request->Has(SNAPSHOT_QEV_QUIESCED)) {
        return StunForTake(request);
    }
    quiesceUid = kQuiesceStarting;
    request->awaitsGuest = true;
    ToolsBackup_StartSnapshotQuiesce(
        QuiesceStarted, request,
        [](void* hookData, uint64_t done, uint64_t total) {
            return ReportProgress(static_cast<Request*>(hookData), false, done, total);
        },
        request, request->quiesceData);
}

void Post(void (*step)(void*), uint32_t flags, Request* request) {
    request->awaitsStun = true;
    VERIFY(Poll_Callback(PollMaskMain | PollMaskPaused, PollFlagRemoveAtPowerOff | flags, step,
                         request, PollRTime, 0, nullptr) == PollSuccess);
}

// The main loop serves others between the parts.
void PrepareMemory(void* data) {
    auto* const request = static_cast<Request*>(data);
    if (PowerCycle_IsRunning() && MainMem_ProtectAhead()) {
        Post(PrepareMemory, PollFlagNoVMLock, request);
    } else {
        Post(Prepared, 0, request);
    }
}

void Begin(Request* request) {
    request->stage = Request::Stage::Saving;
    if (request->Has(SNAPSHOT_QEV_LAZY)) {
        Post(PrepareMemory, PollFlagNoVMLock, request);
    } else {
        Post(Prepared, 0, request);
    }
}

// The guest may take its time to answer, or never do. All else ends by itself, and a power-off
// doesn't wait for a snapshot that the guest only has to finish.
void Interrupt(Request* request, OperationStop how) {
    const bool isQuiesced = quiesceUid != 0;  // else the guest only hears that it is complete
    if (request->awaitsGuest && request->Has(SNAPSHOT_QEV_QUIESCED) && isQuiesced &&
        (quiesceUid == kQuiesceStarting || how == OperationStop::Interrupt)) {
        request->interrupted = true;
        ToolsBackup_Cancel();
    }
}

void EndUnanswered(Request* request, OperationEnd why) {
    request->ticket = {};
    request->stage = Request::Stage::Finishing;
    request->error = SnapshotQEVExplainEnd(why);
    TakeThreadMessages(request);
    CleanUp(request);
}

SnapshotError CheckAllocationMaps(const Request& request) {
    if (request.Has(SNAPSHOT_QEV_QUIESCED)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.snapshot.take.quiesceAndAllocMaps)Cannot take quiesced snapshot with "
            "allocation maps.\n");
    } else if (!request.Has(SNAPSHOT_QEV_DEVICE_STATE)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.snapshot.take.allocMapsNoState)Cannot request allocation maps without "
            "saving device state.\n");
    } else if (VMAutomation_IsPaused()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.snapshot.take.pausedAllocMap)Cannot request allocation maps when VM is "
            "paused.\n");
    } else if (Tools_GetRunningStatus() == 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.snapshot.take.notoolsAllocMap)Cannot request allocation maps when Zorvan "
            "Tools is not running.\n");
    } else {
        return {};
    }
    return {SNAPSHOT_E_INVAL};
}

SnapshotError Check(Request* request) {
    constexpr char kName[] = "SnapshotQEV_TakeSnapshot";
    const std::string configPath = ConfigDB_GetConfigFilePath().value_or("");
    if (!File_Exists(configPath)) {
        Warning("Could not find %s: %s\n", configPath.c_str(), "no such file");
        Msg_AppendAndPost(
            MsgSeverity::Error,
            "@&!*@*@(msg.snapshot.cantFindConfig)The snapshot operation is not allowed on this VM "
            "due to a missing or renamed configuration file.\nIf the file or path has been "
            "renamed, shut down this VM and restart %s.\n",
            ProductState_GetName());
        return {SNAPSHOT_E_NOTFOUND};
    }
    if (request->Has(SNAPSHOT_QEV_FORCE_NATIVE)) {
        Log("%s: Native Snapshots are only available on %s.\n", kName, "Zorvan ZULi");
        return {SNAPSHOT_E_INVAL};
    }
    if (request->Has(SNAPSHOT_QEV_QUIESCED) && request->Has(SNAPSHOT_QEV_DEVICE_STATE)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.snapshot.take.quiesceAndDevice)Cannot take quiesced snapshot with device "
            "state.\n");
        return {SNAPSHOT_E_INVAL};
    }
    if (request->Has(SNAPSHOT_QEV_LAZY) && !request->Has(SNAPSHOT_QEV_DEVICE_STATE)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.snapshot.take.lazyAndDevice)Cannot take a background snapshot without "
            "device state.\n");
        return {SNAPSHOT_E_INVAL};
    }
    if (requests.size() > 1) {
        request->flags &= ~SNAPSHOT_QEV_SAVE_ALLOC_MAPS;
    }
    if (request->Has(SNAPSHOT_QEV_SAVE_ALLOC_MAPS)) {
        SNAPSHOT_TRY(CheckAllocationMaps(*request));
    }
    if (request->Has(SNAPSHOT_QEV_QUIESCED) && VMAutomation_IsPaused()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.snapshot.take.pausedQuiesce)Cannot take quiesced snapshot when VM is "
            "paused.\n");
        return {SNAPSHOT_E_INVAL};
    }
    if (quiesceUid != 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.snapshot.take.quiescing)Cannot take snapshot during a quiesce "
            "operation.\n");
        return {SNAPSHOT_E_LOCKED};
    }
    return {};
}

}  // namespace

void SnapshotQEV_TakeSnapshot(SnapshotQEVTakeParams params) {
    auto* const request = new Request{std::move(params)};
    Log("%s start: '%s', deviceState=%d, lazy=%d, quiesced=%d, forceNative=%d, tryNative=%d, "
        "saveAllocMaps=%d\n",
        __func__, request->info.displayName.c_str(), request->Has(SNAPSHOT_QEV_DEVICE_STATE),
        request->Has(SNAPSHOT_QEV_LAZY), request->Has(SNAPSHOT_QEV_QUIESCED),
        request->Has(SNAPSHOT_QEV_FORCE_NATIVE), request->Has(SNAPSHOT_QEV_TRY_NATIVE),
        request->Has(SNAPSHOT_QEV_SAVE_ALLOC_MAPS));
    requests.push_back(request);
    request->error = Check(request);
    if (request->error.Failed()) {
        request->stage = Request::Stage::Finishing;
        TakeThreadMessages(request);
        return Complete(request);
    }
    request->timing = ConfigDB_GetBool(false, "snapshot.create.timing");
    request->startUs = NowUs();
    if (!PowerCycle_IsRunning() && !PowerCycle_IsAboutToRestart()) {
        return Begin(request);  // only to fail
    }
    Operations_Request(
        {.operation = Operation::Take,
         .begin =
             [=](OperationTicket ticket) {
                 request->ticket = std::move(ticket);
                 Begin(request);
             },
         .unanswered = [=](OperationEnd why) { EndUnanswered(request, why); },
         .stop = [=](OperationStop how) { Interrupt(request, how); },
         .isWanted =
             [=] { return request->isWanted == nullptr || request->isWanted(request->data); }});
}

void SnapshotQEV_CancelTake(const void* data) {
    const auto request = std::ranges::find(requests, data, &Request::data);
    if (request != requests.end() && (*request)->awaitsGuest &&
        (*request)->Has(SNAPSHOT_QEV_QUIESCED)) {
        ToolsBackup_Cancel();
    }
}

void SnapshotQEVEndTakes() {
    const std::vector<Request*> waiting = requests;
    for (Request* const request : waiting) {
        if (request->awaitsStun && request->stage == Request::Stage::Saving &&
            PowerCycle_IsRestarting()) {
            request->awaitsStun = false;
            request->stage = Request::Stage::Queued;
            request->ticket.BeginAgain();
        } else if (std::exchange(request->awaitsStun, false)) {
            request->flags &= ~SNAPSHOT_QEV_LAZY;
            if (!request->stateSaved ||
                (request->stage == Request::Stage::LazySaving && !request->memorySaved)) {
                Fail(request, SnapshotQEVExplainEnd(OperationEnd::PoweredOff));
            } else if (request->stage == Request::Stage::LazySaving && !request->error.Failed()) {
                request->error =
                    Snapshot_CommitSnapshot(SnapshotQEV_GetMachine(), request->take.uid);
            }
            Complete(request);
        } else if (request->awaitsGuest) {
            if (IsUncommitted(*request)) {
                RollBack(request);
            }
            Fail(request, SnapshotQEVExplainEnd(OperationEnd::PoweredOff));
            CleanUp(request);
        }
    }
    quiesceUid = 0;
}

SnapshotError SnapshotQEV_Delete(std::span<const int32_t> uids, SnapshotChildren children) {
    if (quiesceUid != 0 && std::ranges::find(uids, quiesceUid) != uids.end()) {
        Log("%s : Can't delete snapshot with ID = %u during ongoing quiesce operation.\n", __func__,
            quiesceUid);
        return {SNAPSHOT_E_INVAL};
    }
    Checkpoint_FinishLazy(false, false);
    const SnapshotError error = Snapshot_Delete(SnapshotQEV_GetMachine(), uids, children);
    if (!error.Failed()) {
        SnapshotQEVReportChanged();
    }
    return error;
}

void SnapshotQEV_KeepRoomForRevert(SnapshotRoom room) { roomForRevert = std::move(room); }

SnapshotError SnapshotQEVRevertToSnapshot(int32_t uid) {
    Log("%s: Reverting to snapshot UID: %d\n", __func__, uid);
    roomForRevert.clear();
    ConfigDB_WriteConfig();
    const SnapshotError error = Snapshot_Revert(SnapshotQEV_GetMachine(), uid);
    if (!ConfigDB_Load(ConfigDB_GetConfigFilePath().value_or(""))) {
        Msg_Post(MsgSeverity::Error);
    }
    // A disk that waited for a power-on when the snapshot was taken would now replace the
    // snapshot's.
    if (!error.Failed() && !Checkpoint_FindVMStateFile()) {
        HardwareSettings_ForgetWaiting();
    }
    ConfigDB_WriteConfig();
    SnapshotQEVReportChanged();
    if (error.Failed()) {
        Log("%s: Couldn't revert to snapshot at power off: %s.\n", __func__,
            Snapshot_Err2String(error));
    }
    return error;
}

SnapshotError SnapshotQEV_Revert(uint32_t uid) {
    constexpr uint32_t kCurrentSnapshot = static_cast<uint32_t>(-2);
    if (uid != kCurrentSnapshot) {
        return SnapshotQEVRevertToSnapshot(static_cast<int32_t>(uid));
    }
    SnapshotTree tree;
    const SnapshotError error = Snapshot_GetTree(SnapshotQEV_GetMachine(), &tree);
    return tree.current == SnapshotTree::kNone
               ? error
               : SnapshotQEVRevertToSnapshot(tree.nodes[tree.current].uid);
}

SnapshotError SnapshotQEV_PushMRU(int32_t uid, int32_t maxItems) {
    SNAPSHOT_TRY(Snapshot_PushMRU(SnapshotQEV_GetMachine(), uid, maxItems));
    SnapshotQEVReportChanged();
    return {};
}

SnapshotError SnapshotQEV_SetInfo(int32_t uid, const SnapshotInfo& info,
                                  const std::optional<std::vector<int32_t>>& tiers) {
    SNAPSHOT_TRY(Snapshot_SetInfo(SnapshotQEV_GetMachine(), uid, info, tiers));
    SnapshotQEVReportChanged();
    return {};
}

SnapshotError SnapshotQEVExplainEnd(OperationEnd why) {
    switch (why) {
        case OperationEnd::Refused:
            return {SNAPSHOT_E_CHECKPOINT};
        case OperationEnd::Unwanted:
            return {SNAPSHOT_E_CANCELLED};
        case OperationEnd::PoweredOff:
            Msg_AppendFormatted(kPoweredOff);
            break;
        case OperationEnd::Suspended:
            Msg_AppendFormatted(
                "@&!*@*@(msg.snapshot.suspended)The virtual machine was suspended before the "
                "snapshot operation could complete.");
            break;
        case OperationEnd::Dropped:
            break;
    }
    return {SNAPSHOT_E_FAILED};
}

void SnapshotQEVPlatformHint(bool begin) {
    const std::string configPath = ConfigDB_GetConfigFilePath().value_or("");
    const SnapshotError error = begin
                                    ? Snapshot_PlatformHintBegin(configPath, SnapshotHintKind::Stun)
                                    : Snapshot_PlatformHintEnd(configPath, SnapshotHintKind::Stun);
    if (error.Failed()) {
        Log("%s: Failed to deliver platform hint: %s (%d)\n", __func__, Snapshot_Err2String(error),
            error.type);
    }
}

SnapshotMachine SnapshotQEV_GetMachine() {
    return {ConfigDB_GetConfigFilePath().value_or(""), ConfigDB_GetKeyLocator(), nullptr};
}
