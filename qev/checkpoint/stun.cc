// The stun: the steps by which the process and the monitor bring the machine to a standstill and
// let it run again.
//
//     process asks for   monitor reports   process then
//     STUNNING           STUNNING          completes background work; the groups drain their I/O
//     STUNNED            STUNNED
//     SAVING             SAVING            runs the operation, which ends with an unstun
//     CONTINUE_SYNC      CONTINUE_SYNC     the groups get ready; asks for IDLE
//
// After a restore the monitor reports RESTORING and RESTORE_SYNC without being asked.
#include "qev/checkpoint/stun.h"

#include <atomic>
#include <deque>
#include <memory>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/snapshot/snapshotState.h"
#include "lib/user/msg.h"
#include "qev/calls/automation.h"
#include "qev/calls/disk.h"
#include "qev/calls/ethernet.h"
#include "qev/calls/graphics.h"
#include "qev/calls/monitorCore.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/checkpointInt.h"
#include "qev/checkpoint/migrate.h"
#include "qev/checkpoint/restore.h"
#include "qev/main/appState.h"
#include "qev/main/config/configFile.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/statusMessages.h"
#include "qev/operations/operations.h"

namespace {

// The driver's shared state. One pair of fields, stunDone and stunData, serves both halves of an
// operation: CheckpointStun stores whom to call once the machine stands, and Checkpoint_Unstun
// replaces that with whom to call once it runs again.
CheckpointState& state = checkpointState;
std::atomic<bool> stunRequested = false;  // until the main loop has told the monitor

// --- Timing ---

using Phase = CheckpointGroupTimer::Phase;

// The clock of one phase. Whether it logs is decided when the phase starts and holds until its
// end.
struct Timing {
    const char* name;
    bool enabled = false;
    int64_t startUs = 0;
    int64_t monitorEndUs = 0;  // 0: not noted
};
// In the order of Phase, whose values index this table. The names are also part of the
// configuration keys: Phase::Save is 3, finds "save", and so listens to "checkpoint.save.timing".
Timing timings[] = {{"total"}, {"stun"}, {"quiesce"}, {"save"}, {"unstun"}};

Timing& TimingOf(Phase phase) { return timings[static_cast<int>(phase)]; }
int64_t NowUs() { return static_cast<int64_t>(Hostinfo_MonotonicTimeNS() / 1000); }

void StartTiming(Phase phase) {
    Timing& timing = TimingOf(phase);
    timing.enabled = ConfigDB_GetBool(false, "checkpoint.timing") ||
                     ConfigDB_GetBool(false, "checkpoint.%s.timing", timing.name);
    // Set even where timing is off, since Checkpoint_Unstun reads the start of the total for
    // "checkpoint.stuntiming".
    timing.startUs = NowUs();
    timing.monitorEndUs = 0;
}

// Splits a phase in two: up to here the monitor was at work, from here to EndTiming the process
// is.
void NoteMonitorEnd(Phase phase) {
    if (Timing& timing = TimingOf(phase); timing.enabled) {
        timing.monitorEndUs = NowUs();
        Log("CheckpointTiming %s: VMM took %ld us\n", timing.name,
            timing.monitorEndUs - timing.startUs);
    }
}

void EndTiming(Phase phase) {
    Timing& timing = TimingOf(phase);
    // Ends the phase at most once per start; a further call logs nothing.
    if (!std::exchange(timing.enabled, false)) {
        return;
    }
    const int64_t nowUs = NowUs();
    // With a start at 1000, the monitor's end at 1400 and now at 1900, this logs 500 for QEV and
    // 900 for ALL. The total has no monitor's end, and logs ALL alone.
    if (timing.monitorEndUs != 0) {
        Log("CheckpointTiming %s: QEV took %ld us\n", timing.name, nowUs - timing.monitorEndUs);
    }
    Log("CheckpointTiming %s: ALL took %ld us\n", timing.name, nowUs - timing.startUs);
}

// --- Hints to the storage ---

void DeliverHint(bool stunned) {
    // Only a change is passed on: the exchange stores the new value and compares the old one with
    // it. Changed groups return before the exchange, and so leave the flag alone.
    if (state.operation == CHECKPOINT_OPERATION_CHANGED_GROUPS ||
        std::exchange(state.hintDelivered, stunned) == stunned) {
        return;
    }
    const std::string configPath = ConfigDB_GetConfigFilePath().value_or("");
    const SnapshotError error = stunned
                                    ? Snapshot_PlatformHintBegin(configPath, SnapshotHintKind::Stun)
                                    : Snapshot_PlatformHintEnd(configPath, SnapshotHintKind::Stun);
    // A failure is logged and no more. The flag has changed already, so a begin that has failed is
    // still followed by an end.
    if (error.Failed()) {
        Warning("CPT: Failed to deliver platform hint on %sstun: %s.\n", stunned ? "" : "un",
                Snapshot_Err2String(error));
    }
}

// --- Waiting for another stun ---

struct WaitingStun {
    CheckpointOperation operation;
    CheckpointDoneFn done;
    void* data;
};
// First come, first served. Each entry has one poll callback of its own, which takes whatever is
// in front.
std::deque<WaitingStun> waitingStuns;

// The main loop doesn't serve its classes while a checkpoint is in progress.
void CheckpointStunIdleCB(void*) {
    // Copied and removed before the call below, which may append the same stun again if another
    // has begun meanwhile.
    const WaitingStun stun = waitingStuns.front();
    waitingStuns.pop_front();
    CheckpointStun(stun.operation, CHECKPOINT_STUN_RETRY, stun.done, stun.data);
    // Last, so that a stun that has begun or queued again has already placed its own stop when
    // this one is lifted.
    QEV_StopVCPUs(false, "CheckpointStunIdleCB");
}

// The guest doesn't run in between.
void WaitForIdle(const WaitingStun& stun) {
    QEV_StopVCPUs(true, "CheckpointStunIdle");
    waitingStuns.push_back(stun);
    // Without delay, but from the main loop and not from within the caller.
    VERIFY(Poll_Callback(PollMaskMain | PollMaskPaused, PollFlagRemoveAtPowerOff,
                         CheckpointStunIdleCB, nullptr, PollRTime, 0, nullptr) == PollSuccess);
}

// --- The steps ---

// Every group is asked, also after one has failed. Answers the first failure, which no later group
// can take back.
int32_t SyncGroups(Phase phase) {
    const bool timed = TimingOf(phase).enabled;
    int32_t outcome = CHECKPOINT_DONE;
    // The graphics are asked first and waited for last, so that their work can go on while the
    // other groups are synced.
    SVGA_CheckpointSyncRequest();
    CheckpointForEachGroup([&](const CheckpointGroup& group) {
        if (group.ops.sync == nullptr) {
            return true;
        }
        // Lives until the end of this call of the lambda, so its line in the log covers just this
        // group. Where timing is off, the name isn't copied.
        std::optional<CheckpointGroupTimer> timer;
        if (timed) {
            timer.emplace(phase, group.name);
        }
        const int32_t result = CheckpointCallLocked(group, group.ops.sync);
        if (result != CHECKPOINT_DONE) {
            Log("CPT: error syncing group %s\n", group.name.c_str());
            // Failures lie below CHECKPOINT_DONE. Results of done, failed, cancelled, done would
            // leave "failed" as the outcome.
            outcome = outcome < CHECKPOINT_DONE ? outcome : result;
        }
        return true;
    });
    const CheckpointGroupTimer timer(phase, "SVGA async wait");
    SVGA_CheckpointSyncWait();
    return outcome;
}

// The process's mode changes at once; the step that follows waits until the monitor reports the
// same state to Checkpoint_ProcessMode.
void Enter(CheckpointMode mode) {
    checkpointMode = mode;
    CptVCPU_RequestState(mode);
}

// The virtual CPUs stand. Lazy work is finished before the groups are synced, and only if each of
// them succeeds is the monitor asked to go further.
void OnVCPUsStopped() {
    NoteMonitorEnd(Phase::Stun);
    Checkpoint_FinishLazy(false, false);
    const int32_t outcome = SyncGroups(Phase::Stun);
    EndTiming(Phase::Stun);
    if (outcome < CHECKPOINT_DONE) {
        // Only the operation has failed: the guest has lost nothing, and runs on.
        state.stunFailed = true;
        // Hands the same callback on, so the caller isn't called here but once, from OnContinuing,
        // which turns stunFailed into CHECKPOINT_FAILED.
        Checkpoint_Unstun(state.stunDone, state.stunData);
        return;
    }
    StartTiming(Phase::Quiesce);
    Enter(CHECKPOINT_MODE_STUNNED);
}

void OnQuiesced() {
    NoteMonitorEnd(Phase::Quiesce);
    EndTiming(Phase::Quiesce);
    StartTiming(Phase::Save);
    Enter(CHECKPOINT_MODE_SAVING);
}

void OnStanding() {
    NoteMonitorEnd(Phase::Save);
    // Runs the operation itself. It may call Checkpoint_Unstun in here, which replaces stunDone
    // and starts the clock of the unstun while that of the save still runs.
    state.stunDone(state.stunData, CHECKPOINT_DONE);
    EndTiming(Phase::Save);
}

void OnContinuing() {
    NoteMonitorEnd(Phase::Unstun);
    checkpointMode = CHECKPOINT_MODE_CONTINUE_SYNC;
    // A failure here doesn't cut the sequence short: the mode still returns to idle and the
    // callback still hears of it, with the power-off already requested.
    int32_t outcome = SyncGroups(Phase::Unstun);
    DeliverHint(false);
    if (outcome < CHECKPOINT_DONE) {  // before the guest can meet the device that has failed
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.checkpoint.continuesync.error)An operation required the "
                          "virtual machine to quiesce and the virtual machine was unable to "
                          "continue running.\n");
        QEVRequestPowerOff();
    }
    state.operation = CHECKPOINT_OPERATION_NONE;
    Enter(CHECKPOINT_MODE_IDLE);
    QEV_StopVCPUs(false, "CheckpointContinueSync");
    EndTiming(Phase::Unstun);
    EndTiming(Phase::Total);
    // The stun had failed before the operation could run. Even if the groups have now continued
    // well, the caller must hear of a failure.
    if (std::exchange(state.stunFailed, false)) {
        Msg_AppendString("Failed to quiesce the virtual machine.\n");
        outcome = CHECKPOINT_FAILED;
    }
    // Last, and with the field cleared beforehand: the mode is idle again, so the callback may
    // begin another stun, whose own callback must not be wiped out afterwards. It is null where
    // nobody waits, as after a failed suspend.
    if (const CheckpointDoneFn done = std::exchange(state.stunDone, nullptr)) {
        done(state.stunData, outcome);
    }
}

void OnRestored() {
    checkpointMode = CHECKPOINT_MODE_RESTORE_SYNC;
    // The commit is tried only when each group has synced. On success nothing is requested here;
    // OnResumed goes on when the monitor reports RESTORE_SYNC.
    if (SyncGroups(Phase::Unstun) >= CHECKPOINT_DONE && Checkpoint_CommitRestore()) {
        return;
    }
    Checkpoint_KeepRestored();  // the user can try again
    Msg_AppendAndPost(MsgSeverity::Error,
                      "@&!*@*@(msg.checkpoint.restoresync.fail)An error occurred while restoring "
                      "the device state from file \"%s\". Power off and restart the virtual "
                      "machine.\n",
                      state.restoredFrom.c_str());
    QEVVmdb_EndCurrentExecReq();
    VMAutomation_ReportPowerOpFinished(static_cast<int>(AppStateVariable::Checkpoint),
                                       APPSTATE_SUSPENDED_READ_ONLY, false, 0);
    // Also the sign by which OnResumed recognizes the failure.
    checkpointMode = CHECKPOINT_MODE_IDLE;
    QEVRequestPowerOff();
}

void OnResumed() {
    if (checkpointMode != CHECKPOINT_MODE_RESTORE_SYNC) {
        return;  // a group has failed: the guest is kept from running until the power-off
    }
    // Where the take-over fails, the stop on the virtual CPUs isn't lifted, so the guest doesn't
    // run before the power-off.
    if (!Migrate_TakeOver()) {
        checkpointMode = CHECKPOINT_MODE_IDLE;
        QEVRequestPowerOff();
        return;
    }
    state.operation = CHECKPOINT_OPERATION_NONE;
    checkpointMode = CHECKPOINT_MODE_IDLE;
    QEV_ReportPoweredOn(true);
    QEV_StopVCPUs(false, "Checkpoint_ProcessMode");
}

void RemoveSpaceMessage() {
    // 0 stands for no message, which makes a repeated call harmless.
    if (const int message = std::exchange(state.spaceMessage, 0)) {
        VUI_RemoveStatusMessage(message);
    }
}

// Without its disks the guest would be lost. It waits for them, paused, while the main loop goes
// on.
void ContinueWithDisks(void*) {
    constexpr int64_t kRetryUs = 1'000'000;
    // A machine that is no longer running doesn't wait for space, but goes straight on to the
    // request below.
    if (PowerCycle_IsRunning() && Disk_AwaitsSpace()) {
        // The message's number also marks that the user has been told, so many retries give one
        // message and one warning.
        if (state.spaceMessage == 0) {
            state.spaceMessage = VUI_AddStatusMessage(
                "@&!*@*@(msg.checkpoint.awaitsSpace)The virtual machine is paused until there is "
                "free space for it on the host's disk.");
            Warning("CPT: The disks can't be opened for lack of space. The guest waits for it.\n");
        }
        // Fires once, a second from now, and is set up again by each try that still finds no
        // space.
        VERIFY(Poll_Callback(PollMaskMainThread, PollFlagRemoveAtPowerOff, ContinueWithDisks,
                             nullptr, PollRTime, kRetryUs, nullptr) == PollSuccess);
        return;
    }
    RemoveSpaceMessage();
    // Asks the monitor only. checkpointMode keeps its old value until OnContinuing, so another
    // stun still finds the driver busy.
    CptVCPU_RequestState(CHECKPOINT_MODE_CONTINUE_SYNC);
}

// --- An operation under a stun ---

struct DiskOp {
    void (*operation)(void* data);
    CheckpointDiskOpDoneFn done;
    void* data;
    OperationTicket ticket;
};

void DiskOpEnded(void* data, int result) {
    // Takes the ownership back, so nothing may use the pointer after this call.
    const std::unique_ptr<DiskOp> op(static_cast<DiskOp*>(data));
    const auto answer = [&] { op->done(op->data, result == CHECKPOINT_DONE); };
    // Without a ticket, as after a request that was never begun, the caller is answered directly.
    op->ticket ? op->ticket.Answer(answer) : answer();
}

void DiskOpStunned(void* data, int result) {
    if (result < CHECKPOINT_DONE) {
        // Taken out as a list of its own because it is needed twice: in the message that is
        // posted, and again after it.
        const MsgList reasons = Msg_TakeList();
        Msg_AppendMsgList(reasons);
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.disk.setSharing.failedStun)The disk set sharing operation "
                          "failed: Unable to quiesce I/Os.");
        Msg_AppendMsgList(reasons);  // for whoever has asked for it
        DiskOpEnded(data, result);
        return;
    }
    const auto* const op = static_cast<DiskOp*>(data);
    // Returns no result. The success that is reported later means that the machine stood for it
    // and then continued.
    op->operation(op->data);
    Checkpoint_Unstun(DiskOpEnded, data);
}

}  // namespace

CheckpointGroupTimer::CheckpointGroupTimer(Phase phase, std::string what)
    : phase_(phase), what_(std::move(what)), startUs_(NowUs()) {}

CheckpointGroupTimer::~CheckpointGroupTimer() {
    // Asked at the end, not at the beginning: a timer that outlives EndTiming of its phase logs
    // nothing.
    if (const Timing& timing = TimingOf(phase_); timing.enabled) {
        Log("CheckpointTiming %s: %s took %ld us\n", timing.name, what_.c_str(),
            NowUs() - startUs_);
    }
}

void CheckpointStun(CheckpointOperation operation, uint32_t flags, CheckpointDoneFn done,
                    void* data) {
    // With CHECKPOINT_STUN_RETRY a busy driver means a place in the queue; without it, the
    // callback gets the failure before this function returns.
    if (checkpointMode != CHECKPOINT_MODE_IDLE) {
        if ((flags & CHECKPOINT_STUN_RETRY) != 0) {
            WaitForIdle({operation, done, data});
            return;
        }
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.stun.errorBusy)The virtual machine cannot be quiesced while a "
            "quiesce operation is already in progress.\n");
        done(data, CHECKPOINT_FAILED);
        return;
    }
    // Any of them can refuse. They are asked before anything has changed, so a refusal leaves
    // nothing to undo.
    for (const CheckpointStunNotifierFn notifier : state.stunNotifiers) {
        if (!notifier(operation)) {
            done(data, CHECKPOINT_FAILED);
            return;
        }
    }
    StartTiming(Phase::Total);
    StartTiming(Phase::Stun);
    Zorad_EthernetReconnectNow();
    state.stunDone = done;
    state.stunData = data;
    // Before DeliverHint, which reads it to decide whether the storage is told at all.
    state.operation = operation;
    checkpointMode = CHECKPOINT_MODE_STUNNING;
    DeliverHint(true);
    // Set before the main loop is woken, which might otherwise look for the request too early.
    stunRequested = true;
    QEV_StopVCPUs(true, "CheckpointStun");  // wakes the main loop, too
}

// Replaces the callback of the stun by that of the unstun; null is allowed. It only sets the
// continuation going: the callback comes later, from OnContinuing.
void Checkpoint_Unstun(CheckpointDoneFn done, void* data) {
    state.stunDone = done;
    state.stunData = data;
    StartTiming(Phase::Unstun);
    ContinueWithDisks(nullptr);
    if (state.operation != CHECKPOINT_OPERATION_CHANGED_GROUPS &&
        ConfigDB_GetBool(false, "checkpoint.stuntiming")) {
        Log("%s: vm stopped for %ld us\n", __func__, NowUs() - TimingOf(Phase::Total).startUs);
    }
}

// The plain read spares the usual case, without a request, an atomic write. The exchange then lets
// just one caller have the request.
bool Checkpoint_TakeStunRequest() { return stunRequested && stunRequested.exchange(false); }

// Chooses the step by what the monitor reports, not by checkpointMode. Idle is a state that is
// asked for but has no step.
void Checkpoint_ProcessMode(CheckpointMode mode) {
    switch (mode) {
        case CHECKPOINT_MODE_STUNNING:
            return OnVCPUsStopped();
        case CHECKPOINT_MODE_STUNNED:
            return OnQuiesced();
        case CHECKPOINT_MODE_SAVING:
            return OnStanding();
        case CHECKPOINT_MODE_RESTORING:
            return OnRestored();
        case CHECKPOINT_MODE_RESTORE_SYNC:
            return OnResumed();
        case CHECKPOINT_MODE_CONTINUE_SYNC:
            return OnContinuing();
        case CHECKPOINT_MODE_IDLE:
            break;
    }
    NOT_REACHED();
}

void Checkpoint_AddStunNotifier(CheckpointStunNotifierFn notifier) {
    state.stunNotifiers.push_back(notifier);
}

void Checkpoint_ClearRestrictedAdd() { MonitorAction_ClearAddRestricted(); }
bool Checkpoint_RestrictedAddIsClear() { return !MonitorAction_IsAddRestricted(); }

void Checkpoint_StunForDiskOp(void (*operation)(void* data), CheckpointDiskOpDoneFn done,
                              void* data) {
    auto* const op = new DiskOp{operation, done, data, {}};
    Operations_Request({.operation = Operation::ChangeDisk,
                        .begin =
                            [=](OperationTicket ticket) {
                                op->ticket = std::move(ticket);
                                CheckpointStun(CHECKPOINT_OPERATION_QUIESCE, CHECKPOINT_STUN_RETRY,
                                               DiskOpStunned, op);
                            },
                        .unanswered =
                            [=](OperationEnd why) {
                                // Emptied so that DiskOpEnded calls the caller directly. Only a
                                // refusal goes by way of DiskOpStunned, which also posts a
                                // message.
                                op->ticket = {};
                                why == OperationEnd::Refused ? DiskOpStunned(op, CHECKPOINT_FAILED)
                                                             : DiskOpEnded(op, CHECKPOINT_FAILED);
                            }});
}

void CheckpointStun_PowerOff() {
    DeliverHint(false);
    RemoveSpaceMessage();
    stunRequested = false;
    // The callbacks that would take these entries are registered to vanish at power-off, so queue
    // and callbacks must go together.
    waitingStuns.clear();
    for (Timing& timing : timings) {
        timing.enabled = false;
    }
}
