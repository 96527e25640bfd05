// Commands for snapshots, and the tiers of rolling ones.
#include <algorithm>
#include <set>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdbPath.h"
#include "management/snapshot/consolidate.h"
#include "management/snapshot/rollingTiers.h"
#include "management/snapshot/take.h"
#include "management/vmdb/callbacks.h"
#include "management/vmdb/configRequests.h"
#include "qev/calls/automation.h"
#include "qev/main/qev.h"
#include "qev/vmdb/busyOp.h"
#include "qev/vmdb/commandArray.h"
#include "qev/vmdb/qevVmdb.h"

namespace {

// Runs the take, consolidate, stun and unstun commands that clients put in the tree, and hands the
// tiers of rolling snapshots to the snapshot code. Taking and consolidating outlive the call that
// starts them: the path of the command's element travels as a heap string through the callbacks,
// which look the command up again with FindCommand, because the client may have removed it
// meanwhile. The set of stunners decides about the virtual CPUs, which stop when it gets its first
// client and go on when Unstun empties it.
constexpr char kName[] = "QEVVmdbSnapshotCmd";

// The clients whose commands "stun" hold the virtual CPUs. Any client lets them go on.
std::set<std::string> stunners;

// The exchange empties the set and hands back the old one, so the CPUs are released once however
// many clients held them, and a call with no holder does nothing.
void Unstun() {
    if (!std::exchange(stunners, {}).empty()) {
        QEV_StopVCPUs(false, kName);
    }
}

// Beside the commands, and with the tree of snapshots.
VmdbError PublishStunned(VmdbCtx* context, bool stunned) {
    for (const char* const node : {"/qev/snapshot/stunned", "/snapshot/stunned"}) {
        VMDB_TRY(Vmdb_SetBoolIfModified(context, std::string(kVmPath) + node, stunned, nullptr));
    }
    return VMDB_SUCCESS;
}

void PublishUnstunned() {
    QEVVmdb_Publish(__func__, [](VmdbCtx* context) { return PublishStunned(context, false); });
}

// While others still hold the CPUs, a lost client is just struck off. With A and B in the set,
// losing A leaves them stopped, and losing B then resumes them and publishes the change. Losing a
// client that isn't in the set changes nothing.
void ClientLost(const std::string& client) {
    if (stunners.size() > 1) {
        stunners.erase(client);
    } else if (stunners.contains(client)) {
        Log("%s: The client that has stopped the virtual CPUs has gone.\n", kName);
        Unstun();
        PublishUnstunned();
    }
}

// Wakes the main loop, so that the virtual CPUs stop at once.
void StunMainLoop(void*) {}

// A context at the command's element, and the command's name. Null when the client has removed it,
// or it has been answered.
std::unique_ptr<VmdbCtx> FindCommand(const std::string& element, std::string* name) {
    std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    return context != nullptr && Vmdb_SetCurrentPath(context.get(), element) >= 0 &&
                   Vmdb_Get(context.get(), "op", name) >= 0 && !name->empty()
               ? std::move(context)
               : nullptr;
}

// A pending message is preferred to the general text for the error. It is read before the reset,
// and a full stop is added only where the text ends in neither a full stop nor a newline.
void AnswerFailure(VmdbCtx* context, SnapshotError error, const char* what) {
    std::string detail =
        Msg_HasPending() ? Msg_PendingText() : Msg_LocalizeString(Snapshot_Err2MsgString(error));
    Msg_Reset(false);
    if (!detail.ends_with('\n') && !detail.ends_with('.')) {
        detail += '.';
    }
    QEVVmdbCmdSetStatus(context,
                        {.result = Snapshot_IsCancelError(error) ? VMDB_CANCELED : VMDB_MESSAGE,
                         .error = Msg_LocalizeString(what) + detail});
}

// Take has already let the CPUs go, so the published state is brought in line here. The UID is
// written ahead of the status that ends the command.
void AnswerTake(VmdbCtx* context, const std::string& name, int32_t uid) {
    static_cast<void>(QEVVmdb_CountConfigChange(context));
    static_cast<void>(PublishStunned(context, false));
    static_cast<void>(Vmdb_SetInt(context, "op/" + name + "/out/snapshotUID", uid));
    QEVVmdbCmdSetStatus(context, {});
}

// Borrows the string, which TakeDone still needs. Once this has answered, FindCommand gives
// TakeDone null, which leaves it to log the outcome.
void SnapshotTaken(void* data, int32_t uid) {
    std::string name;
    if (const auto context = FindCommand(*static_cast<std::string*>(data), &name)) {
        AnswerTake(context.get(), name, uid);
    }
}

void TakeDone(void* data, SnapshotError error, int32_t uid) {
    // Takes over the string, so this must be the last callback to use it.
    const std::unique_ptr<std::string> element(static_cast<std::string*>(data));
    std::string name;
    const auto context = FindCommand(*element, &name);
    QEVVmdb_SetSnapshotCommand("");
    if (context == nullptr) {
        Log("%s: Snapshot completion for UID %d, '%s'.\n", "QEVVmdbTakeSnapshotCB", uid,
            Snapshot_Err2String(error));
        if (error.Failed() && Msg_HasPending()) {
            Msg_Post(MsgSeverity::Error);
        }
    } else if (error.Failed()) {
        static_cast<void>(QEVVmdb_CountConfigChange(context.get()));
        AnswerFailure(context.get(), error,
                      "@&!*@*@(msg.snapshot.error.take)Error taking snapshot: ");
    } else {
        AnswerTake(context.get(), name, uid);
    }
}

// The name and description may be missing, but the three flags may not. They are read before
// Unstun, so a command that lacks one fails with the CPUs still held.
VmdbError Take(VmdbCtx* context, const QEVVmdbCommand& command) {
    SnapshotInfo info;
    bool saveDeviceState;
    bool lazy;
    bool saveAllocMaps;
    static_cast<void>(Vmdb_Get(context, command.Argument("displayName"), &info.displayName));
    static_cast<void>(Vmdb_Get(context, command.Argument("description"), &info.description));
    VMDB_TRY(Vmdb_GetBool(context, command.Argument("saveDeviceState"), &saveDeviceState));
    VMDB_TRY(Vmdb_GetBool(context, command.Argument("lazy"), &lazy));
    VMDB_TRY(Vmdb_GetBool(context, command.Argument("saveAllocMaps"), &saveAllocMaps));
    Unstun();
    QEVVmdb_SetSnapshotCommand(command.Element());
    SnapshotQEV_TakeSnapshot({
        .info = info,
        .flags = (saveDeviceState ? uint32_t{SNAPSHOT_QEV_DEVICE_STATE} : 0) |
                 (lazy ? uint32_t{SNAPSHOT_QEV_LAZY} : 0) |
                 (saveAllocMaps ? uint32_t{SNAPSHOT_QEV_SAVE_ALLOC_MAPS} : 0),
        .done = TakeDone,
        .started = SnapshotTaken,
        .isWanted =
            [](void* data) {
                std::string name;
                return FindCommand(*static_cast<std::string*>(data), &name) != nullptr;
            },
        .data = new std::string(command.Element()),
    });
    return VMDB_SUCCESS;
}

// Returns false when the client has removed the command or set its cancel flag. The percentage is
// rounded down, 1 of 3 giving 33, and a total of 0 counts as 0 percent instead of being divided
// by.
bool ConsolidateProgress(void* data, uint64_t done, uint64_t total) {
    std::string name;
    const auto context = FindCommand(*static_cast<std::string*>(data), &name);
    if (context == nullptr) {
        return false;
    }
    QEVVmdbCmdSetStatus(context.get(),
                        {.inProgress = true,
                         .percentDone = static_cast<int32_t>(total == 0 ? 0 : done * 100 / total)});
    bool cancel = false;
    static_cast<void>(Vmdb_GetBool(context.get(), "cancel", &cancel));
    return !cancel;
}

void ConsolidateDone(void* data, SnapshotError error) {
    const std::unique_ptr<std::string> element(static_cast<std::string*>(data));
    std::string name;
    const auto context = FindCommand(*element, &name);
    if (context == nullptr) {
        return;
    }
    static_cast<void>(QEVVmdb_CountConfigChange(context.get()));
    if (error.Failed()) {
        AnswerFailure(context.get(), error,
                      "@&!*@*@(msg.snapshot.error.consolidate)Unable to clean up deleted files: ");
    } else {
        QEVVmdbCmdSetStatus(context.get(), {});
    }
}

VmdbError SetStunned(VmdbCtx* context, bool stunned) {
    if (!stunned) {
        Unstun();
    } else {
        QEVVmdb_OnClientLost(ClientLost);
        // Has to be read before the insertion, after which the set is no longer empty.
        const bool isFirst = stunners.empty();
        stunners.insert(QEVVmdb_GetClient(Vmdb_GetCurrentPath(context)));
        if (isFirst) {
            VERIFY(Poll_Callback(PollMaskMain | PollMaskPaused, 0, StunMainLoop, nullptr,
                                 PollLoopPass, 0, nullptr) == PollSuccess);
            QEV_StopVCPUs(true, kName);
        }
    }
    VMDB_TRY(PublishStunned(context, stunned));
    QEVVmdbCmdSetStatus(context, {});
    return VMDB_SUCCESS;
}

VmdbError Run(VmdbCtx* context, const QEVVmdbCommand& command) {
    if (command.name == "take") {
        return Take(context, command);
    }
    if (command.name == "consolidate") {
        // Progress and completion share this one string, and ConsolidateDone frees it.
        auto* const element = new std::string(command.Element());
        SnapshotQEV_Consolidate({ConsolidateProgress, element, ConsolidateDone, element});
        return VMDB_SUCCESS;
    }
    if (command.name == "stun" || command.name == "unstun") {
        return SetStunned(context, command.name == "stun");
    }
    return VMDB_ONEOF_VIOLATED;
}

// Reads as many tiers as the count says, and fails if a tier lacks one of its numbers or its live
// flag; the two texts are optional.
VmdbError ReadTiers(VmdbCtx* context, std::vector<SnapshotTier>* tiers) {
    constexpr char kTiers[] = "/vm/#_QEV/qev/cfgState/val/snapshot/";
    uint32_t count;
    VMDB_TRY(Vmdb_GetUint(context, std::string(kTiers) + "numRollingTiers", &count));
    std::string path = std::string(kTiers) + "rollingTier/#";
    while (tiers->size() < count) {
        const VmdbError next = Vmdb_GetNextSibling(context, path, &path);
        // Also ends here when there are fewer tiers than the count. The caller gives up only on a
        // negative code, so with a positive one it goes on with the tiers read so far.
        if (next != VMDB_SUCCESS) {
            return next;
        }
        SnapshotTier tier;
        VMDB_TRY(Vmdb_GetInt(context, path + "uid", &tier.uid));
        VMDB_TRY(Vmdb_GetInt(context, path + "interval", &tier.intervalS));
        VMDB_TRY(Vmdb_GetInt(context, path + "baseTier", &tier.baseTier));
        VMDB_TRY(Vmdb_GetInt(context, path + "baseTierInterval", &tier.baseTierInterval));
        VMDB_TRY(Vmdb_GetInt(context, path + "maximum", &tier.maximum));
        VMDB_TRY(Vmdb_GetInt(context, path + "clientFlags", &tier.info.clientFlags));
        VMDB_TRY(Vmdb_GetBool(context, path + "live", &tier.live));
        static_cast<void>(Vmdb_Get(context, path + "displayName", &tier.info.displayName));
        static_cast<void>(Vmdb_Get(context, path + "description", &tier.info.description));
        tiers->push_back(tier);
    }
    return VMDB_SUCCESS;
}

}  // namespace

// Unlike Unstun, this doesn't tell the virtual CPUs to go on; it only forgets the holders and
// publishes the state.
void QEVVmdbForgetStun() {
    stunners.clear();
    PublishUnstunned();
}

void QEVVmdbSnapshotCmd(void*, std::span<const VmdbUpdate> updates) {
    QEVVmdb_ForEachCommand(updates, Run);
}

// Reads the whole list anew whichever value changed. On a negative code the new list is dropped,
// and the tiers in force aren't touched.
void QEVVmdbCbRollingTiers(void*, std::span<const VmdbUpdate>) {
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    std::vector<SnapshotTier> tiers;
    const VmdbError error = context == nullptr ? VMDB_ERROR : ReadTiers(context.get(), &tiers);
    if (error < 0) {
        return QEVVmdb_LogFailure(__func__, error);
    }
    SnapshotQEV_ChangeRollingTiers(tiers);
}
