// The restore pass.
#include "qev/checkpoint/restore.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "qev/calls/automation.h"
#include "qev/calls/mainMem.h"
#include "qev/checkpoint/checkpointInt.h"
#include "qev/checkpoint/cptProgress.h"
#include "qev/checkpoint/stateFiles.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"

namespace {

constexpr char kCPUIDGroup[] = "cpuid";
constexpr char kCPUGroup[] = "cpu";
constexpr int kMBShift = 20;

CheckpointState& state = checkpointState;

// Holds from PrepareToReceive on, unless the header's operation replaces the value in
// TakeOperation.
bool IsMigration() { return state.operation == CHECKPOINT_OPERATION_MIGRATION; }
// A machine that moves here has no restorePath, since PrepareToReceive sets none, so messages name
// its stream "migration".
const char* Path() { return state.restorePath ? state.restorePath->c_str() : "migration"; }

// --- The file ---

bool BeginRestore() {
    // Only a state that is being resumed asks for rewriting, because EndAndMark may later mark
    // that file as used. A snapshot's state gets no flags and is just read.
    const DumperError error = Dumper_BeginRestore(state.dumper.get(), Path(),
                                                  state.isResume ? DUMPER_RESTORE_REWRITE : 0u);
    if (error == DUMPER_ERROR_SUCCESS) {
        return true;
    }
    Log("CPT: Failed to open checkpoint %s: %s\n", Path(), Dumper_ErrorString(error));
    // A migration leaves only the log line here. Its failure ends in Checkpoint_RestoreFailed,
    // which hands the collected messages to Migrate_FailReceive.
    if (!IsMigration()) {
        // The dumper's own text is preferred, and the general string for the error code stands in
        // when it has none. The cause is appended first, so that the message posted next carries
        // it along.
        const std::string cause =
            Dumper_GetErrorString(state.dumper.get()).value_or(Dumper_ErrorString(error));
        Msg_AppendFormatted("@&!*@*@(msg.checkpoint.restore.openCause)%s\n", cause.c_str());
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.checkpoint.restore.openfail)An error occurred while opening "
                          "file \"%s\".\n",
                          Path());
    }
    return false;
}

// The end of a restore can fail even when each group was read, so callers must not take the state
// as restored before this returns true. The user has then been told.
bool EndRestore(DumperEnd end) {
    if (Dumper_EndRestore(state.dumper.get(), end)) {
        return true;
    }
    if (const std::optional<std::string> text = Dumper_GetErrorString(state.dumper.get())) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.checkpoint.restore.closeiofail)An error occurred while "
                          "restoring checkpoint file \"%s\". I/O error reported: %s.\n",
                          Path(), text->c_str());
    } else {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.checkpoint.restore.closefail)An error occurred while "
                          "restoring checkpoint file \"%s\".\n",
                          Path());
    }
    return false;
}

// Estimates the work for the progress display: the sizes of the registered groups found in the
// file, plus main memory when that lies elsewhere. A group that the file lacks counts as 0.
uint64_t ExpectedBytes() {
    Dumper* const dumper = state.dumper.get();
    uint64_t bytes = 0;
    CheckpointForEachGroup([&](const CheckpointGroup& group) {
        const DumperGroup* const inFile = Dumper_FindGroup(dumper, group.name);
        bytes += inFile != nullptr ? Dumper_GroupSize(inFile) : 0;
        return true;
    });
    if (!IsMigration() && Dumper_FindGroup(dumper, "memory") != nullptr &&
        Dumper_BeginReadGroup(dumper, "memory")) {
        if (!Dumper_HasItem(dumper, {"Memory", 0, 0})) {  // it is in a file of its own
            // The smaller size counts: a state of 4096 MB in a machine of 8192 MB adds 4096 << 20
            // = 4294967296 bytes. That no longer fits 32 bits, hence the widening before the
            // shift.
            bytes += uint64_t{std::min(MainMem_GetCheckpointSizeMB(), MainMem_GetSizeMB())}
                     << kMBShift;
        }
        Dumper_EndReadGroup(dumper);
    }
    return bytes;
}

// --- Groups ---

// The name that the group had when the file was written.
std::string NameInFile(const std::string& name) {
    // In version 6, "sound" is looked for as "pciSound". In version 5, "Ethernet0" is looked for
    // as "VLANCE0", then as "QEVNET0". Just one character may follow "Ethernet", so "Ethernet10"
    // keeps its name. When no old name is in the file the present one is returned, and
    // RestoreGroup finds out whether it exists.
    std::vector<std::string> oldNames;
    constexpr std::string_view kEthernet = "Ethernet";
    if (name == "sound" && (state.dataVersion == 6 || state.dataVersion == 7)) {
        oldNames = {"pciSound"};
    } else if (state.dataVersion < 7 && name.starts_with(kEthernet) &&
               name.size() == kEthernet.size() + 1) {
        oldNames = {std::string("VLANCE") + name.back(), std::string("QEVNET") + name.back()};
    }
    for (const std::string& oldName : oldNames) {
        if (Dumper_FindGroup(state.dumper.get(), oldName) != nullptr) {
            return oldName;
        }
    }
    return name;
}

// A group that comes before the others must be in the file.
int32_t RestoreEarlyGroup(const std::string& name) {
    CheckpointGroup* const group = Checkpoint_FindGroup(name);
    if (group == nullptr) {
        Log("CPT: group %s not found in file\n", name.c_str());
        return CHECKPOINT_FAILED;
    }
    // Unlike RestoreGroup, this looks for the present name only and gives up when the group is
    // absent, without calling its handler.
    if (!Dumper_BeginReadGroup(state.dumper.get(), name)) {
        return CHECKPOINT_FAILED;
    }
    state.currentGroup = group;
    const int32_t result = group->ops.checkpoint(&state, group->data);
    state.currentGroup = nullptr;
    Dumper_EndReadGroup(state.dumper.get());
    // A handler may report success although reads failed beneath it, so the dumper's error state
    // overrules any result from CHECKPOINT_DONE up. A failure that the handler reported itself is
    // kept.
    return result >= CHECKPOINT_DONE && Dumper_IOError(state.dumper.get()) ? CHECKPOINT_IO_ERROR
                                                                           : result;
}

// "cpuid" comes before "cpu". It is required from hardware version 9 on, or when only changed
// groups are moved; otherwise it isn't read at all, as RestoreAllGroups passes over both names.
int32_t RestoreProcessors() {
    int32_t result = CHECKPOINT_DONE;
    if (state.operation == CHECKPOINT_OPERATION_CHANGED_GROUPS ||
        HWVersionQEV_ConfigGetBool("virtualHW.atLeast9")) {
        result = RestoreEarlyGroup(kCPUIDGroup);
    }
    if (result >= CHECKPOINT_DONE) {
        result = RestoreEarlyGroup(kCPUGroup);
    }
    if (result < CHECKPOINT_DONE && !IsMigration()) {
        Msg_AppendAndPost(
            MsgSeverity::Error,
            "@&!*@*@(msg.checkpoint.restore.cpufail)An error occurred while restoring "
            "the CPU state from file \"%s\".\n",
            Path());
    }
    return result;
}

// A cancellation is what was asked for, so it is logged and not shown as an error. The text for a
// migration names no file, since there is none to name.
void ReportGroupFailure(const CheckpointGroup& group, int32_t result) {
    if (result == CHECKPOINT_CANCELLED) {
        Log("Group %s reported cancel, aborting restore\n", group.name.c_str());
    } else if (IsMigration()) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.checkpoint.mrestoregroup.failed)An error occurred restoring "
                          "the virtual machine state during migration.\n");
    } else {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.checkpoint.restoregroup.failed)An error occurred while "
                          "restoring the virtual machine state from file \"%s\".\n",
                          Path());
    }
}

int32_t RestoreGroup(CheckpointGroup& group) {
    Dumper* const dumper = state.dumper.get();
    Log("  restoring %s\n", group.name.c_str());
    // The handler is called even when the file has no such group. It runs with `missing` set, and
    // the flag is taken back right after the call.
    group.missing = !Dumper_BeginReadGroup(dumper, NameInFile(group.name));
    if (group.missing) {
        Log("CPT: could not find group %s\n", group.name.c_str());
    }
    state.currentGroup = &group;
    const int32_t result = CheckpointCallLocked(group, group.ops.checkpoint);
    state.currentGroup = nullptr;
    group.missing = false;
    Dumper_EndReadGroup(dumper);
    if (result < CHECKPOINT_DONE) {
        ReportGroupFailure(group, result);
        return result;
    }
    // A lazy group counts as restored for the caller, and the pass goes on to the next one. The
    // rest of its work ends in Checkpoint_LazyRestoreDone.
    if (result == CHECKPOINT_LAZY) {
        CheckpointLazyBegan(CheckpointLazy::Restore);
    }
    if (Dumper_IOError(dumper)) {
        Log("CPT: I/O error detected, aborting checkpoint restore\n");
        return CHECKPOINT_IO_ERROR;
    }
    return CHECKPOINT_DONE;
}

int32_t RestoreAllGroups() {
    const uint64_t expectedBytes = ExpectedBytes();
    int32_t result = RestoreProcessors();
    if (result < CHECKPOINT_DONE) {
        return result;
    }
    // The processors may have answered a success other than CHECKPOINT_DONE, and the loop below
    // goes on only while the result is exactly that.
    result = CHECKPOINT_DONE;
    CheckpointProgress_Start(expectedBytes);
    CheckpointForEachGroup([&](CheckpointGroup& group) {
        // The header has been read in a pass of its own and the processors just above; reading
        // them again would load them twice.
        if (group.ops.checkpoint != nullptr && group.name != kCheckpointHeaderGroup &&
            group.name != kCPUIDGroup && group.name != kCPUGroup) {
            result = RestoreGroup(group);
            // Polls once without waiting after each group, so that events are still handled during
            // a long restore.
            Poll_LoopTimeout(false, nullptr, PollClassPump, 0);
        }
        return result == CHECKPOINT_DONE;
    });
    // CheckpointProgress_End stands first so that it also runs after a failure. When it returns
    // false, a complete restore becomes a cancelled one, while an earlier error stays as it was.
    return !CheckpointProgress_End() && result == CHECKPOINT_DONE ? CHECKPOINT_CANCELLED : result;
}

// A suspended state can be resumed only once.
bool EndAndMark() {
    // A snapshot's state is never marked, since it may be restored again and again. The option
    // gives a suspended state the same treatment.
    const bool marks = state.isResume && !ConfigDB_GetBool(false, "resume.repeatableLegacy");
    return EndRestore(marks ? DumperEnd::MarkResumed : DumperEnd::Keep);
}

}  // namespace

int32_t Checkpoint_RestoreSingleGroup(const std::string& name) {
    if (!BeginRestore()) {
        return CHECKPOINT_FAILED;
    }
    const int32_t result = RestoreEarlyGroup(name);
    // Takes the lower of the two when closing fails: a success turns into CHECKPOINT_FAILED, and a
    // result below that is kept.
    return EndRestore(DumperEnd::Keep) ? result : std::min<int32_t>(result, CHECKPOINT_FAILED);
}

int32_t Checkpoint_Restore() {
    const RecLockScope lock(VM_GetLock());
    Log("CPT: Restoring checkpoint %s\n", Path());
    state.restoredFrom = Path();
    int32_t result = CHECKPOINT_FAILED;
    if (BeginRestore()) {
        result = RestoreAllGroups();
        if (result != CHECKPOINT_DONE) {
            // The restore has failed already, so the outcome of closing changes nothing.
            static_cast<void>(EndRestore(DumperEnd::Keep));
        } else if (IsMigration()) {  // a stream can't be opened again
            // A file is closed unmarked here and marked in Checkpoint_CommitRestore, so a power-on
            // that fails in between can still resume from it. A stream has to be finished at once.
            result = EndAndMark() ? CHECKPOINT_DONE : CHECKPOINT_FAILED;
        } else if (!EndRestore(DumperEnd::Keep)) {
            result = CHECKPOINT_FAILED;
        }
    }
    if (result != CHECKPOINT_DONE) {
        Checkpoint_AbortGroups();
    }
    state.awaitsGuest = result == CHECKPOINT_DONE;
    // Lazy groups still read through the dumper, so it stays until the last of them reports to
    // Checkpoint_LazyRestoreDone.
    if (state.numPending != 0) {
        CheckpointProgress_StartLazy();
        return CHECKPOINT_LAZY;
    }
    state.dumper.reset();
    return result;
}

int32_t Checkpoint_ForgetRestored() {
    // A machine that moved here has no state named in the configuration, so there is nothing to
    // clear.
    if (!IsMigration() && !Checkpoint_ClearVMState()) {
        Checkpoint_AbortGroups();
        return CHECKPOINT_IO_ERROR;
    }
    // PrepareToRestore set this for a suspended state. It falls only after the configuration has
    // let go of the file; the other way round, a crash could leave a name without a file.
    state.keepFile = false;
    return CHECKPOINT_DONE;
}

bool Checkpoint_CommitRestore() {
    const RecLockScope lock(VM_GetLock());
    if (!IsMigration()) {
        // Checkpoint_Restore has dropped the dumper unless lazy groups still need it.
        if (state.dumper == nullptr) {
            state.dumper = Dumper_Create(CheckpointDefaultDumperOpen, nullptr);
        }
        // Reads no group: the file is opened again just to be closed with the mark. On failure
        // `awaitsGuest` stays set, and the caller must not let the guest run.
        if (!BeginRestore() || !EndAndMark()) {
            return false;
        }
    }
    state.awaitsGuest = false;
    if (state.numPending == 0) {
        state.dumper.reset();
    }
    // A restore that goes on beside the guest has its files open. They lose their names now, so
    // that a process that dies meanwhile leaves nothing behind.
    CheckpointClearRestoreFile();
    return true;
}

// Undoes Checkpoint_ForgetRestored. The groups stop first; then the file is kept and recorded
// again, as read-only if it was a snapshot's. A failure to record is only logged, and the file
// stays.
void Checkpoint_KeepRestored() {
    Checkpoint_AbortGroups();
    if (!IsMigration()) {
        state.keepFile = true;
        if (const SnapshotError error = CheckpointRecordVMState(state.restorePath, !state.isResume);
            error.Failed()) {
            Warning("CPT: Failed to record the saved state '%s' again: %s.\n", Path(),
                    Snapshot_Err2String(error));
        }
    }
}

void Checkpoint_LazyRestoreDone(int32_t result) {
    // Each group that began lazily must report exactly once, or the count below never reaches zero
    // or trips this check.
    VERIFY(state.lazy == CheckpointLazy::Restore && state.numPending != 0);
    if (result < CHECKPOINT_DONE && PowerCycle_IsRunning()) {
        QEVRequestPowerOff();
        if (result == CHECKPOINT_CANCELLED) {
            Log("CPT: Lazy restored completed with cancel error, %d.\n", result);
        } else {
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.checkpoint.restoreLazy.error)The virtual machine must "
                              "power off due to an error while restoring.");
        }
    }
    // With three groups pending, the first two reports return here and the third does the cleaning
    // up.
    if (--state.numPending != 0) {
        return;
    }
    CheckpointProgress_End();
    CheckpointLazyEnded();
    // Before the guest is committed the file is still needed, either to be marked or to be kept.
    // Checkpoint_CommitRestore clears it then.
    if (!state.awaitsGuest) {
        CheckpointClearRestoreFile();
    }
    state.dumper.reset();
    VMAutomation_ReportEvent(VMAUTOMATION_EVENT_BG_RESUME_COMPLETED);
}
