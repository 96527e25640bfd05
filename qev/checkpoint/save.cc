// The save pass, and the end of what groups do in the background.
#include "qev/checkpoint/save.h"

#include <strings.h>

#include <cerrno>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/objlib/objLibError.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/snapshot/snapshotState.h"
#include "lib/user/msg.h"
#include "qev/calls/automation.h"
#include "qev/calls/graphics.h"
#include "qev/calls/mainMem.h"
#include "qev/checkpoint/checkpointInt.h"
#include "qev/checkpoint/cptProgress.h"
#include "qev/checkpoint/stun.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/device.h"
#include "zorad/modules/Snapshot.h"

namespace {

constexpr int32_t kFirstCompressingHardware = 11;

CheckpointState& state = checkpointState;

uint32_t ChooseDataVersion() {
    if (SVGA_NeedsCheckpointV12()) {
        return CHECKPOINT_VERSION_EXTENDED_SVGA;
    }
    return MainMem_HasMultipleRegions() ? CHECKPOINT_VERSION_MEMORY_REGIONS
                                        : CHECKPOINT_VERSION_PLAIN;
}

DumperCompression ConfiguredCompression() {
    const std::string name = ConfigDB_GetString("", "checkpoint.compressDumperType").value_or("");
    if (strcasecmp(name.c_str(), "none") == 0) {
        return DumperCompression::None;
    }
    return strcasecmp(name.c_str(), "zeros") == 0 ? DumperCompression::ZeroPages
                                                  : DumperCompression::FastLZ;
}

bool BeginFullSave() {
    Dumper* const dumper = state.dumper.get();
    if (ConfigDB_GetInt32(1, "virtualHW.version") < kFirstCompressingHardware ||
        !ConfigDB_GetBool(false, "checkpoint.compressDumper")) {
        return Dumper_BeginSaveDefault(dumper, state.numSavedGroups, state.save.path);
    }
    const std::optional<uint32_t> version = Dumper_ChooseVersion(true, true, state.numSavedGroups);
    return version && Dumper_BeginSave(dumper, state.numSavedGroups, state.save.path, *version,
                                       ConfiguredCompression());
}

// Tells the user what has happened to the file, and returns its code; 0 when nothing has.
uint64_t ReportIOError() {
    const Dumper* const dumper = state.dumper.get();
    if (const std::optional<std::string> text = Dumper_GetErrorString(dumper)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.save.fail.ioError)An error occurred while saving: %s.\n",
            text->c_str());
    }
    return Dumper_GetErrorCode(dumper);
}

void DropMessagesIfQuiet() {
    if ((state.save.flags & CHECKPOINT_SAVE_QUIET) != 0) {
        Msg_Reset(true);
    }
}

// The poll loop runs meanwhile, and a client may want a save to be finished. One that still writes
// its groups has yet to begin its background, and whoever is finishing one goes on with it.
bool isWritingGroups = false;
bool isFinishing = false;
bool isSaving = false;  // in Checkpoint_Save, which then tells its caller itself

int32_t SaveGroup(CheckpointGroup& group) {
    Dumper* const dumper = state.dumper.get();
    group.saved = false;
    if (!Dumper_BeginWriteGroup(dumper, group.name)) {
        return CHECKPOINT_FAILED;
    }
    int32_t result;
    {
        const CheckpointGroupTimer timer(CheckpointGroupTimer::Phase::Save, group.name);
        state.currentGroup = &group;
        result = group.ops.checkpoint(&state, group.data);
        state.currentGroup = nullptr;
    }
    if (result < CHECKPOINT_DONE) {
        Log("CPT: error saving group %s, %d\n", group.name.c_str(), result);
        return result;
    }
    if (result == CHECKPOINT_LAZY) {
        CheckpointLazyBegan(CheckpointLazy::Save);
    }
    Dumper_EndWriteGroup(dumper);
    if (Dumper_IOError(dumper)) {
        Log("CPT: I/O error detected, aborting checkpoint\n");
        return CHECKPOINT_IO_ERROR;
    }
    return CHECKPOINT_DONE;
}

int32_t SaveAllGroups() {
    const bool logSizes = state.operation == CHECKPOINT_OPERATION_MIGRATION &&
                          ConfigDB_GetBool(false, "checkpoint.logSizes");
    uint64_t expectedBytes = 0;
    CheckpointForEachGroup([&](const CheckpointGroup& group) {
        expectedBytes += group.device != nullptr ? group.device->checkpointBytes : 0;
        return true;
    });
    CheckpointProgress_Start(expectedBytes);
    int32_t result = CHECKPOINT_DONE;
    uint64_t totalBytes = 0;
    CheckpointForEachGroup([&](CheckpointGroup& group) {
        if (group.ops.checkpoint == nullptr) {
            return true;
        }
        result = SaveGroup(group);
        if (result == CHECKPOINT_DONE && logSizes) {
            const uint64_t size =
                Dumper_GroupSize(Dumper_FindGroup(state.dumper.get(), group.name));
            Log("CPT: group %s size 0x%lx\n", group.name.c_str(), size);
            totalBytes += size;
        }
        Poll_LoopTimeout(false, nullptr, PollClassPump, 0);
        return result == CHECKPOINT_DONE;
    });
    if (logSizes) {
        Log("CPT: total cpt size 0x%lx\n", totalBytes);
    }
    return !CheckpointProgress_End() && result == CHECKPOINT_DONE ? CHECKPOINT_CANCELLED : result;
}

bool BeginChangedGroupsSave() {
    static uint32_t loggedCount = UINT32_MAX;
    const uint32_t count = state.numSavedGroups;
    const std::optional<uint32_t> version = Dumper_ChooseVersion(true, false, count);
    if (version && std::exchange(loggedCount, count) != count) {
        Log("CPT: Using dumper version %d (%d groups)\n", static_cast<int>(*version),
            static_cast<int>(count));
    }
    if (!version || !Dumper_BeginSave(state.dumper.get(), count, state.save.path, *version)) {
        return false;
    }
    Dumper_SetComplete(state.dumper.get(), false);
    return true;
}

int32_t SaveChangedGroups() {
    int32_t result = CHECKPOINT_DONE;
    CheckpointForEachGroup([&](CheckpointGroup& group) {
        if (group.ops.checkpoint == nullptr ||
            (group.saved && group.ops.saveNeeded != nullptr && !group.ops.saveNeeded(group.data))) {
            return true;
        }
        result = SaveGroup(group);
        group.saved = result == CHECKPOINT_DONE;
        return group.saved;
    });
    return result;
}

// A save that has failed never gets the magic of a file that can be restored.
bool EndSave(int32_t result) {
    if (result < CHECKPOINT_DONE) {
        Dumper_SetComplete(state.dumper.get(), false);
    }
    return Dumper_EndSave(state.dumper.get(), state.numSavedGroups);
}

}  // namespace

void* CheckpointDefaultDumperOpen(Dumper* dumper, const std::string& path, DumperAccess access,
                                  void*) {
    const std::optional<KeySafeUserRing> keyRing = ConfigDB_GetKeySafeCopy();
    return Snapshot_QEVDumperOpen(keyRing ? &*keyRing : nullptr, path, access, dumper);
}

int32_t Checkpoint_Save(const CheckpointSaveRequest& request, uint64_t* ioError) {
    VERIFY(Checkpoint_IsSaving() && state.numPending == 0);
    *ioError = 0;
    state.save = request;
    state.lazyCancelled = state.lazyFailed = false;
    state.dataVersion = ChooseDataVersion();
    state.numSavedGroups = CheckpointNumSavedGroups();
    state.dumper = Dumper_Create(
        request.open != nullptr ? request.open : CheckpointDefaultDumperOpen, nullptr);

    const bool changedOnly = state.operation == CHECKPOINT_OPERATION_CHANGED_GROUPS;
    int32_t result = CHECKPOINT_FAILED;
    isSaving = true;
    if (changedOnly ? BeginChangedGroupsSave() : BeginFullSave()) {
        isWritingGroups = true;
        result = changedOnly ? SaveChangedGroups() : SaveAllGroups();
        isWritingGroups = false;
        const bool goesOn = result == CHECKPOINT_DONE && state.numPending != 0;
        if (goesOn ? !Dumper_WriteHeaderAndTable(state.dumper.get(), state.numSavedGroups)
                   : !EndSave(result)) {
            result = std::min<int32_t>(result, CHECKPOINT_FAILED);
            *ioError = ReportIOError();
        }
        if (result < CHECKPOINT_DONE) {
            Checkpoint_AbortGroups();
        }
    } else {
        *ioError = ReportIOError();
    }
    if (state.numPending != 0) {
        CheckpointProgress_StartLazy();
        result = CHECKPOINT_LAZY;
    } else {
        state.dumper.reset();
    }
    isSaving = false;
    DropMessagesIfQuiet();
    return result;
}

void Checkpoint_LazySaveDone(int32_t groupResult) {
    VERIFY(state.lazy == CheckpointLazy::Save && state.numPending != 0);
    state.lazyCancelled |= groupResult == CHECKPOINT_CANCELLED;
    state.lazyFailed |= groupResult < CHECKPOINT_DONE && groupResult != CHECKPOINT_CANCELLED;
    if (--state.numPending != 0) {
        return;
    }
    int32_t result = state.lazyFailed      ? CHECKPOINT_FAILED
                     : state.lazyCancelled ? CHECKPOINT_CANCELLED
                                           : CHECKPOINT_DONE;
    if (!EndSave(result)) {
        result = CHECKPOINT_FAILED;
    }
    CheckpointProgress_End();
    CheckpointLazyEnded();
    if (isSaving) {
        state.dumper.reset();
        return;
    }
    VMAutomation_ReportEvent(result == CHECKPOINT_DONE ? VMAUTOMATION_EVENT_BG_SNAPSHOT_COMPLETED
                                                       : VMAUTOMATION_EVENT_BG_SNAPSHOT_FAILED);
    ReportIOError();
    state.dumper.reset();
    DropMessagesIfQuiet();
    if (state.save.done != nullptr) {
        state.save.done(state.save.doneData, result);
    }
    if (Msg_HasPending()) {
        Msg_Post(MsgSeverity::Error);
    }
}

void Checkpoint_FinishLazy(bool cancel, bool poweringOff) {
    if (state.numPending == 0) {
        return;
    }
    state.lazyCancelled |= cancel;
    if (isWritingGroups || isFinishing) {
        return;
    }
    isFinishing = true;
    if (!poweringOff || !Checkpoint_IsLazyRestoring()) {  // else nobody needs the rest
        CheckpointProgress_Block();
    }
    CheckpointForEachGroup([&](const CheckpointGroup& group) {
        VERIFY(group.ops.finishLazy == nullptr ||
               group.ops.finishLazy(&state, group.data, cancel, poweringOff) == CHECKPOINT_DONE);
        return true;
    });
    isFinishing = false;
}

bool Checkpoint_CancelLazy() {
    if (state.lazy == CheckpointLazy::None ||
        (state.save.flags & CHECKPOINT_SAVE_CANCELLABLE) == 0) {
        return false;
    }
    Checkpoint_FinishLazy(true, false);
    return true;
}

void CheckpointLazyBegan(CheckpointLazy what) {
    state.numPending++;
    state.lazy = what;
    if (!state.memory) {
        state.memory =
            Operations_Enter({.operation = Operation::Memory, .hurry = MainMem_HurryLazy});
    }
    Snapshot_Publish();  // whose fields tell whether memory is being saved or read
}

void CheckpointLazyEnded() {
    state.lazy = CheckpointLazy::None;
    state.memory = {};
    Snapshot_Publish();
}

bool Checkpoint_IsLazySaving() { return state.lazy == CheckpointLazy::Save; }
bool Checkpoint_IsLazyRestoring() { return state.lazy == CheckpointLazy::Restore; }

void Checkpoint_AbortGroups() {
    CheckpointForEachGroup([](const CheckpointGroup& group) {
        VERIFY(group.ops.abort == nullptr ||
               CheckpointCallLocked(group, group.ops.abort) == CHECKPOINT_DONE);
        return true;
    });
    // An aborted group doesn't report the end of its background work.
    if (std::exchange(state.numPending, 0) != 0) {
        CheckpointProgress_End();
        CheckpointLazyEnded();
        state.dumper.reset();
    }
}

int32_t Checkpoint_PreCheck(MsgList* messages) {
    int32_t result = CHECKPOINT_DONE;
    CheckpointForEachGroup([&](const CheckpointGroup& group) {
        if (group.ops.preCheck != nullptr) {
            Device_Lock(group.device);
            result = group.ops.preCheck(&state, group.data, messages);
            Device_Unlock(group.device);
        }
        return result == CHECKPOINT_DONE;
    });
    return result;
}
