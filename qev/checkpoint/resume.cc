// The driver's rows of the power-on table: whether the machine starts afresh or from a saved state,
// the header group, and what becomes of a state that can't be restored.
#include <algorithm>
#include <array>
#include <cstring>

#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/objlib/objLib.h"
#include "lib/user/msg.h"
#include "qev/calls/graphics.h"
#include "qev/calls/mainMem.h"
#include "qev/checkpoint/checkpointInt.h"
#include "qev/checkpoint/migrate.h"
#include "qev/checkpoint/restore.h"
#include "qev/checkpoint/stateFiles.h"
#include "qev/checkpoint/stressTest.h"
#include "qev/checkpoint/stun.h"
#include "qev/checkpoint/suspend.h"
#include "qev/main/appState.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "qev/zorad/zoradBootstrap.h"

namespace {

constexpr char kMaker[] = "Zorvan";
constexpr uint32_t kMBPerGiB = 1024;

// Answers are compared by address, not by text, so the lists below must hold these very constants.
constexpr char kCancelButton[] = "@&!*@*@(button.checkpoint.fail.cancel)Cancel";
constexpr char kDiscardButton[] = "@&!*@*@(button.checkpoint.fail.discard)Discard";
constexpr char kContinueButton[] = "@&!*@*@(button.checkpoint.fail.continue)Continue";
constexpr char kPreserveButton[] = "@&!*@*@(button.checkpoint.fail.preserve)Preserve";
// The first button, which changes nothing, is the default.
constexpr const char* kCancelDiscard[] = {kCancelButton, kDiscardButton, nullptr};
constexpr const char* kCancelContinue[] = {kCancelButton, kContinueButton, nullptr};
constexpr const char* kCancelDiscardContinue[] = {kCancelButton, kDiscardButton, kContinueButton,
                                                  nullptr};
constexpr const char* kPreserveDiscard[] = {kPreserveButton, kDiscardButton, nullptr};

CheckpointState& state = checkpointState;

// Another process hands the machine over, and this one's configuration says how much memory it has.
bool IsDestination() { return Migrate_IsDestination() || FSR_IsDestination(); }

// --- The header group ---

using HeaderText = std::array<char, 256>;

// Moves one text as a block of 256 bytes in either direction. An own text of 300 characters is cut
// to 255, and the rest of the block is zero.
HeaderText MoveText(CheckpointState* checkpoint, const char* name, const std::string& own) {
    HeaderText text = {};
    if (Checkpoint_IsSaving()) {
        own.copy(text.data(), text.size() - 1);
    }
    Checkpoint_Block(checkpoint, name, text.data(), text.size());
    // A block from a file may have no terminator, and the text is later printed as a C string.
    text.back() = '\0';
    return text;
}

// The product data is informative: on a restore it ends up in the log and decides nothing.
void MoveProduct(CheckpointState* checkpoint) {
    constexpr const char* kPlatforms[] = {"Unknown", "Linux Host", "Windows Host", "Mac OS Host"};
    const QEVProductInfo own = QEV_GetProductInfo();
    const HeaderText name = MoveText(checkpoint, "ProductName", own.name);
    const HeaderText version = MoveText(checkpoint, "VersionNumber", own.version);
    const HeaderText build = MoveText(checkpoint, "BuildNumber", own.build);
    int32_t platform = Checkpoint_IsSaving() ? own.platform : 0;
    Checkpoint_Int32(checkpoint, "Platform", &platform);
    if (state.operation != CHECKPOINT_OPERATION_CHANGED_GROUPS) {
        // The number comes from the file and must not index past the table. 2 gives "Windows
        // Host", while 4 or -1 gives "Unknown".
        Log("Checkpointed in %s, %s, %s, %s\n", name.data(), version.data(), build.data(),
            kPlatforms[platform > 0 && platform < std::ssize(kPlatforms) ? platform : 0]);
    }
}

// A snapshot's state may have been a suspended one once. What else a file calls itself is ignored:
// groups would skip their data for it.
void TakeOperation(uint32_t stored) {
    // PrepareToRestore has already chosen an operation from the configuration. If a snapshot's
    // file calls itself suspended, `isResume` is false and the operation stays
    // CHECKPOINT_OPERATION_SNAPSHOT. A destination takes over any value but 0 from its source.
    if (stored == CHECKPOINT_OPERATION_SNAPSHOT || (IsDestination() && stored != 0) ||
        (stored == CHECKPOINT_OPERATION_SUSPEND && state.isResume)) {
        state.operation = static_cast<CheckpointOperation>(stored);
    }
}

bool TakeMemorySize(uint32_t storedMB) {
    const int32_t configuredMB = MainMem_GetConfigSizeMB();
    // A stored size of 0 means that the file gives none, and the configured size stands in, so
    // that the comparison below finds no difference.
    const int32_t savedMB = storedMB != 0 ? static_cast<int32_t>(storedMB) : configuredMB;
    MainMem_SetCheckpointSizeMB(static_cast<uint32_t>(savedMB));
    // With hot-add, sizes may differ either way. A stored value of 2^31 or more turns negative in
    // the conversion and is refused even then.
    if (configuredMB != savedMB && (savedMB < 0 || !ConfigDB_GetBool(false, "mem.hotadd"))) {
        // Hot-add is suggested only when the configuration has grown. The text is just appended,
        // as the caller's failure path goes on to present or forward it.
        if (configuredMB > savedMB) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.checkpoint.memsize.needhotadd)Unable to resume virtual machine. The "
                "memory size of the checkpointed virtual machine does not match the configured "
                "size of %d MB. To restore this virtual machine, enable memory hot-add or return "
                "the configured memory size to %d MB.\n",
                configuredMB, savedMB);
        } else {
            Msg_AppendFormatted(
                "@&!*@*@(msg.checkpoint.memsize.mismatch)Unable to resume virtual machine. The "
                "memory size of the checkpointed virtual machine does not match the configured "
                "size of %d MB. To restore this virtual machine, return the configured memory size "
                "to %d MB.\n",
                configuredMB, savedMB);
        }
        return false;
    }
    // Where hot-add allows a difference the larger size wins: 4096 saved and 8192 configured give
    // 8192, and so do 8192 saved and 4096 configured.
    const int32_t sizeMB = std::max(savedMB, configuredMB);
    // A destination got its size from the configuration in RestoreHeader, and other modules have
    // used it since. It isn't changed any more, so a difference is only logged.
    if (!IsDestination()) {
        MainMem_SetSizeMB(static_cast<uint32_t>(sizeMB));
    } else if (sizeMB != configuredMB) {
        Warning("Checkpointed memSize (%d) != config memSize (%d).\n", sizeMB, configuredMB);
    }
    return true;
}

// One function for both directions: each call writes its variable when saving and fills it when
// restoring. A restore then judges what it has read, while a save is done after the last item.
int32_t MoveHeader(CheckpointState* checkpoint, void*) {
    const bool saving = Checkpoint_IsSaving();
    // Goes straight into the state, because NameInFile and CheckVersion depend on it after the
    // header is closed.
    Checkpoint_Uint32(checkpoint, "fileversion", &state.dataVersion);
    MoveProduct(checkpoint);
    auto operation = static_cast<uint32_t>(state.operation);
    uint32_t memoryMB = saving ? MainMem_GetSizeMB() : 0;
    uint32_t frameBufferBytes = saving ? SVGAGFB_GetVRAMSize() : 0;
    Checkpoint_Uint32(checkpoint, "usageMode", &operation);
    Checkpoint_Uint32(checkpoint, "memSize", &memoryMB);
    Checkpoint_Uint32(checkpoint, "maxFBSize", &frameBufferBytes);
    if (saving) {
        return CHECKPOINT_DONE;
    }
    TakeOperation(operation);
    if (!TakeMemorySize(memoryMB)) {
        return CHECKPOINT_FAILED;
    }
    // The mere presence of either item makes the state unusable here, whatever its value.
    if (Checkpoint_HasItem(checkpoint, "configmodified") ||
        Checkpoint_HasItem(checkpoint, "config.isModified")) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.oldproduct)Unable to resume virtual machine. The virtual "
            "machine cannot resume because it was suspended in an incompatible version of a Zorvan "
            "product.\n");
        return CHECKPOINT_FAILED;
    }
    return CHECKPOINT_DONE;
}

// The header has handlers like any group, but RestoreAllGroups leaves it out. It is read by
// RestoreHeader, or by CheckpointLate_PowerOn for a machine that moves here.
constexpr CheckpointGroupOps kHeaderOps = {
    .checkpoint = MoveHeader,
    .saveNeeded = Checkpoint_SaveNotNeeded,
};

// --- A state that can't be restored ---

void DiscardState() {
    // The configuration must let go of the file before it is deleted; if that fails, the file
    // stays, so that no missing file is named. A snapshot's file belongs to the snapshot and is
    // never deleted here.
    if (Checkpoint_ClearVMState() && state.isResume) {
        Checkpoint_DeleteState(state.restorePath.value_or(""));
    }
}

// Returns one of the button constants. A snapshot's state can be dropped from the configuration
// without loss, so its question is the same for each error. For a suspended state, which exists
// only once, the kind of error decides.
const char* AskAfterFailure(int32_t result) {
    if (!state.isResume) {
        return kCancelDiscard[MsgQuestion(
            kCancelDiscard, 0,
            "@&!*@*@(msg.checkpoint.restore.error)An error caused the restore operation to fail. "
            "Cancel the restore operation and correct the error, or discard the snapshot's state "
            "and power off.  The saved snapshot will not be affected.")];
    }
    if (result == CHECKPOINT_CORRUPT) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.checkpoint.resume.hardError)An error caused the resume "
                          "operation to fail. The suspended state is corrupt and will be "
                          "discarded.\n");
        // Nothing can be gained from keeping a corrupt state, so the user is told and not asked.
        return kDiscardButton;
    }
    if (result == CHECKPOINT_IO_ERROR) {
        return kPreserveDiscard[MsgQuestion(
            kPreserveDiscard, 0,
            "@&!*@*@(msg.checkpoint.resume.softError)Your virtual machine did not resume because "
            "of a correctable error. Preserve the suspended state and correct the error, or "
            "discard the suspended state.\n")];
    }
    return kPreserveDiscard[MsgQuestion(
        kPreserveDiscard, 0,
        "@&!*@*@(msg.checkpoint.resume.error)An error caused the resume operation to fail. "
        "Preserve the suspended state and correct the error, or discard the suspended state.\n")];
}

void Checkpoint_RestoreFailed(int32_t result) {
    // The guest of a machine that restarts was running, and may go on without what has changed.
    const bool mayDiscard = !PowerCycle_IsRestarting();
    // A failed migration asks nothing here, since the messages belong to the one who started it.
    // They are taken off the list and handed on.
    if (Migrate_InProgress()) {
        Migrate_FailReceive(Msg_TakeList());
    } else if (result == CHECKPOINT_CANCELLED) {
        // After a cancellation, messages collected on the way would only confuse. The state stays
        // for the next attempt.
        Msg_Reset(false);
    } else if (mayDiscard && AskAfterFailure(result) == kDiscardButton) {
        // On a restart `mayDiscard` is false and the question isn't even asked.
        DiscardState();
    }
    // Comes after the question and DiscardState, as both read `isResume`.
    state.isResume = false;
    state.operation = CHECKPOINT_OPERATION_NONE;
    state.dumper.reset();
    checkpointMode = CHECKPOINT_MODE_IDLE;
}

// Offers no way to continue. Both texts leave the choice between changing nothing and discarding.
const char* AskAboutIncompatibleVersion() {
    if (state.isResume) {
        return kCancelDiscard[MsgQuestion(
            kCancelDiscard, 0,
            "@&!*@*@(msg.checkpoint.resume.newVersion)The suspended state for this virtual machine "
            "was created by an incompatible version of %s software. Resuming is not possible. "
            "Cancel the operation and retry on a compatible product, or discard the suspended "
            "state.\n",
            kMaker)];
    }
    return kCancelDiscard[MsgQuestion(
        kCancelDiscard, 0,
        "@&!*@*@(msg.checkpoint.restore.newVersion)The current snapshot state for this virtual "
        "machine was created by an incompatible version of %s software. Restoring is not possible. "
        "Cancel the operation and try to restore on a compatible product, or discard the suspended "
        "state. Existing snapshots will not be affected.\n",
        kMaker)];
}

// Reached only with checkpoint.overrideVersionCheck. A snapshot's question has no discard button,
// so its state stays in the configuration unless the user continues.
const char* AskAboutOldVersion() {
    if (state.isResume) {
        return kCancelDiscardContinue[MsgQuestion(
            kCancelDiscardContinue, 0,
            "@&!*@*@(msg.checkpoint.resume.oldVersion)The suspended state for this virtual machine "
            "was created by a previous version of %s software. Resuming may be attempted but is "
            "not supported. Cancel the operation and retry on a compatible product, or discard the "
            "suspended state.\n",
            kMaker)];
    }
    return kCancelContinue[MsgQuestion(
        kCancelContinue, 0,
        "@&!*@*@(msg.checkpoint.restore.oldVersion)The current snapshot state for this virtual "
        "machine was created by a previous version of %s software. Restoring may be attempted but "
        "is not supported. Cancel the operation and retry on a compatible product.\n",
        kMaker)];
}

// Needs the header, which supplies the version. Versions from the oldest to the newest, both
// included, pass without a question. An older one may pass if the option is set and the user
// continues; a newer one never does, whatever the option says.
bool CheckVersion() {
    const uint32_t version = state.dataVersion;
    if (version >= CHECKPOINT_VERSION_OLDEST && version <= CHECKPOINT_VERSION_NEWEST) {
        return true;
    }
    const char* const answer = version < CHECKPOINT_VERSION_OLDEST &&
                                       ConfigDB_GetBool(false, "checkpoint.overrideVersionCheck")
                                   ? AskAboutOldVersion()
                                   : AskAboutIncompatibleVersion();
    if (answer == kContinueButton) {
        Log("CPT: Resume from old checkpoint version (%d vs. %d)\n", static_cast<int>(version),
            static_cast<int>(CHECKPOINT_VERSION_CURRENT));
    } else if (answer == kDiscardButton) {
        DiscardState();
    }
    // Discarding also gives false: the state is gone, but this power-on still ends.
    return answer == kContinueButton;
}

// --- Power-on and power-off ---

void PrepareToReceive() {
    // The stream is opened through Migrate_Open in place of a file. The rest of the restore works
    // on the dumper and needs no other distinction here.
    state.dumper = Dumper_Create(Migrate_Open, nullptr);
    state.operation = CHECKPOINT_OPERATION_MIGRATION;
    // Makes the stream count as a suspended state, which is used up by being read.
    state.isResume = true;
    checkpointMode = CHECKPOINT_MODE_RESTORING;
    if (Migrate_GetMigrationType() == MIGRATION_FT_SECONDARY) {
        Warning("Migrating to a FT secondary VM\n");
    }
}

// False when the configuration names a state that isn't there.
bool PrepareToRestore() {
    // The result is used unchecked: Checkpoint_PowerOn calls this only after
    // Checkpoint_StartsAfresh has returned false on a machine that isn't a migration's
    // destination, which means that a file is named.
    const std::optional<CheckpointStateFile> file = Checkpoint_FindVMStateFile();
    if (!File_Exists(file->path)) {
        if (file->readOnly) {
            Warning("Could not find checkpoint file %s\n", file->path.c_str());
        } else {
            Log("Could not find suspend file %s\n", file->path.c_str());
        }
        // The file may only be out of reach, so its owner decides.
        Msg_AppendFormatted(
            "@&!*@*@(msg.checkpoint.stateMissing)The file \"%s\", which has the virtual machine's "
            "state, is missing.\n",
            file->path.c_str());
        // Path and kind must be set before the failure is handled, since they choose the question
        // and tell DiscardState what to delete. CHECKPOINT_IO_ERROR leads to a question for a
        // suspended state, not to the outright discard of a corrupt one.
        state.restorePath = file->path;
        state.isResume = !file->readOnly;
        Checkpoint_RestoreFailed(CHECKPOINT_IO_ERROR);
        // Removes the path and kind set just above, so that nothing later takes this for a
        // restore.
        state = {};
        return false;
    }
    state.restorePath = file->path;
    state.dumper = Dumper_Create(CheckpointDefaultDumperOpen, nullptr);
    // A read-only file is a snapshot's state and survives the restore. Any other is a suspended
    // state, which is kept only until Checkpoint_ForgetRestored.
    state.operation = file->readOnly ? CHECKPOINT_OPERATION_SNAPSHOT : CHECKPOINT_OPERATION_SUSPEND;
    state.isResume = state.keepFile = !file->readOnly;
    checkpointMode = CHECKPOINT_MODE_RESTORING;
    return true;
}

// The modules that follow must know how much memory the machine has.
bool RestoreHeader() {
    // The configured size has to do for a destination at this point. For a migration,
    // CheckpointLate_PowerOn reads the header and TakeMemorySize compares the two sizes.
    if (IsDestination()) {
        MainMem_SetSizeMB(static_cast<uint32_t>(MainMem_GetConfigSizeMB()));
        Log("Resuming migrated virtual machine with %d MB of memory.\n", MainMem_GetConfigSizeMB());
        return true;
    }
    const int32_t result = Checkpoint_RestoreSingleGroup(kCheckpointHeaderGroup);
    if (result < CHECKPOINT_DONE) {
        Checkpoint_RestoreFailed(result);
        return false;
    }
    Log("Resuming virtual machine from %s with %d MB of memory.\n", state.restorePath->c_str(),
        static_cast<int>(MainMem_GetSizeMB()));
    // Progress counts in whole GiB, rounded down: 3584 MB gives 3, and less than 1024 MB gives 0.
    Zorad_SetRestoreProgress(0, MainMem_GetSizeMB() / kMBPerGiB);
    return true;
}

// The order of the tests matters: a startup that never got past APPSTATE_STARTING answers first,
// before the configuration is consulted. A suspended state is reported only if this power cycle
// isn't itself resuming.
int StateAfterPowerOff() {
    if (AppState_Get(AppStateVariable::Startup) == APPSTATE_STARTING) {
        return APPSTATE_HANDED_OVER;
    }
    const std::optional<CheckpointStateFile> file = Checkpoint_FindVMStateFile();
    if (file && file->readOnly) {
        return APPSTATE_SUSPENDED_READ_ONLY;
    }
    return file && !PowerCycle_IsResuming() ? APPSTATE_SUSPENDED : APPSTATE_NO_CHECKPOINT;
}

// The state is emptied only after the restore file and the other parts of the driver have been
// dealt with. What is reported at the end therefore comes from the configuration and the power
// cycle, not from `state`.
void Checkpoint_PowerOff(Device* device) {
    CheckpointClearRestoreFile();
    CheckpointStun_PowerOff();
    CheckpointSuspend_PowerOff();
    CheckpointStressTest_PowerOff();
    checkpointMode = CHECKPOINT_MODE_IDLE;
    theCurrentVM->checkpoint = nullptr;
    state = {};
    AppState_Set(AppStateVariable::Checkpoint, StateAfterPowerOff());
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = Checkpoint_PowerOff,
};

bool Checkpoint_PowerOn() {
    // Groups of an earlier power-on would otherwise still be found by name and called.
    CheckpointClearGroups();
    cptUse32 = !HWVersionQEV_ConfigGetBool("mmu.pa44");
    state = {};
    CheckpointStressTest_PowerOn();
    // A destination is handled before the configuration is looked at, so a state named there isn't
    // restored over the arriving machine.
    if (Migrate_IsDestination()) {
        PrepareToReceive();
    } else if (!Checkpoint_StartsAfresh() && !PrepareToRestore()) {
        return false;
    }
    // Registered before the header is read, because RestoreEarlyGroup looks the group up by name
    // and fails without it.
    auto* const device = new Device(kCheckpointHeaderGroup, &kDeviceOps);
    device->checkpointOps = &kHeaderOps;
    Device_Register(device);
    theCurrentVM->checkpoint = &state;
    // True only if one of the two preparations above has set the mode. A machine that starts
    // afresh skips this.
    if (Checkpoint_IsRestoring()) {
        if (!RestoreHeader()) {
            return false;
        }
        QEV_StopVCPUs(true, "Checkpoint_PowerOn");  // until all groups are ready
    }
    AppState_Set(AppStateVariable::Checkpoint, APPSTATE_NO_CHECKPOINT);
    return true;
}

bool CheckpointLate_PowerOn() {
    if (Checkpoint_IsRestoring()) {
        // The state of a machine that moves here has come only now.
        int32_t result = Migrate_IsDestination()
                             ? Checkpoint_RestoreSingleGroup(kCheckpointHeaderGroup)
                             : CHECKPOINT_DONE;
        if (result >= CHECKPOINT_DONE) {
            // Stands between the header, which brings the version, and the other groups, which
            // would misread data of an unknown format. A refusal has had its own question, so
            // Checkpoint_RestoreFailed isn't called for it.
            if (!CheckVersion()) {
                return false;
            }
            result = Checkpoint_Restore();
        }
        // CHECKPOINT_LAZY isn't below CHECKPOINT_DONE, so the power-on goes on while groups are
        // still loading in the background.
        if (result < CHECKPOINT_DONE) {
            Checkpoint_RestoreFailed(result);
            return false;
        }
    }
    // Comes last, so that no test stun falls into a restore.
    CheckpointStressTest_StartStuns();
    return true;
}

void CheckpointLate_PowerOff(Device*) { Checkpoint_FinishLazy(false, true); }

bool CptOps_PowerOn() { return true; }

// Checkpoint files are objects.
bool Checkpoint_Init() { return ObjLib_Init(); }

// The dumper goes first, as the files it may hold open are objects of the library that is shut
// down next.
void Checkpoint_Exit() {
    state.dumper.reset();  // the process may end in the middle of a power-on
    static_cast<void>(ObjLib_Exit());
}

}  // namespace

bool Checkpoint_StartsAfresh() {
    // After any other reset the machine starts afresh, whatever the configuration names.
    const bool mayRestore = PowerCycle_IsResuming() || !PowerCycle_IsRestarting();
    // An ordinary power-on is neither resuming nor restarting, so it starts afresh only if no
    // state is named. A restart that isn't resuming does so in any case, and a migration's
    // destination never does.
    return !Migrate_IsDestination() && !(mayRestore && Checkpoint_FindVMStateFile());
}

bool Checkpoint_FinishPowerOn() {
    // Without a restored state there is nothing to forget, and a fresh start passes straight
    // through.
    const int32_t result = state.awaitsGuest ? Checkpoint_ForgetRestored() : CHECKPOINT_DONE;
    if (result < CHECKPOINT_DONE) {
        // Checkpoint_ForgetRestored has stopped the groups by now. Its CHECKPOINT_IO_ERROR lets
        // the user preserve a suspended state.
        Checkpoint_RestoreFailed(result);
    }
    return result >= CHECKPOINT_DONE;
}

INIT_ROW(24, "Checkpoint", Checkpoint_Init, Checkpoint_Exit);
// The driver has two working rows: this one settles the source of the state and the memory size,
// and the one at 150 restores the groups, which must be registered by then.
POWERON_ROW(9, "Checkpoint", Checkpoint_PowerOn, nullptr);
POWERON_ROW(85, "CptOps", CptOps_PowerOn, nullptr);
POWERON_ROW(150, "CheckpointLate", CheckpointLate_PowerOn, CheckpointLate_PowerOff);
