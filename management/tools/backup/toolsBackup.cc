/*
 * Brings a guest to rest through its tools, lets a snapshot be taken and then sees the guest
 * through its cleaning up. One Operation at a time holds the state, which is moved on by the
 * guest's events, the answers to messages sent to it, and the calls of whoever takes the snapshot.
 * Events change the state where they arrive and leave the work that follows to the main thread.
 * Each way to the end passes through Finish, except at power-off, or through
 * ToolsBackup_EndQuiesce for a lost operation. Callbacks carry the operation's id, never its
 * address.
 */
#include "management/tools/backup/toolsBackup.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstring>
#include <memory>
#include <optional>
#include <utility>

#include "devices/disk/disk.h"
#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/file/fileReplacement.h"
#include "lib/hgFileCopy/hgFileCopy.h"
#include "lib/log/guestLog.h"
#include "lib/objlib/objLib.h"
#include "lib/poll/poll.h"
#include "lib/snapshot/snapshot.h"
#include "lib/string/strUtil.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msg.h"
#include "lib/uuid/uuid.h"
#include "management/snapshot/take.h"
#include "management/tools/backup/writableSnapshot.h"
#include "management/tools/rpc/xdrBuf.h"
#include "management/tools/toolsInt.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/vm.h"

namespace {

// ---- The operation -----------------------------------------------------------------------------

constexpr char kService[] = "toolbox";
constexpr int64_t kTickS = 900;

enum class State {
    Created,           // the guest hasn't taken the start message yet
    Started,           // until the guest is at rest
    Committed,         // it is
    Finishing,         // the snapshot has been taken, and the guest told
    CompleteSnapshot,  // the guest is done; it also wants to know when the snapshot is complete
    Finishing2,        // it knows
    DoneWait,          // it has named its manifest
    GetManifest,       // which is being copied
    ErrorWait,         // until the guest has cleaned up after a failure
    Over,
    Lost,  // failed at rest; whoever took the snapshot is still to hear of that
};
// The names stand in the order of the enum's values, so a new state needs a name at the same
// place. Created and Over both appear as IDLE in the log.
const char* GetName(State state) {
    static constexpr const char* kNames[] = {
        "IDLE",        "STARTED",   "COMMITTED",    "FINISHING",  "COMPLETE_SNAPSHOT",
        "FINISHING_2", "DONE_WAIT", "GET_MANIFEST", "ERROR_WAIT", "IDLE",
        "DONE"};
    return kNames[static_cast<size_t>(state)];
}

// There is at most one, owned by `operation`. The pointer `done` is cleared whenever a caller has
// had its last answer, and set again by the call for the next stage: start, end of quiescing,
// completion of the snapshot.
struct Operation {
    uint64_t id;  // by which callbacks know whether it is still the current one
    State state = State::Created;

    // Of the call that is to be answered; null when there is none.
    ToolsBackupDoneFn done = nullptr;
    void* data = nullptr;
    bool withoutSnapshot = false;  // `done` is called again when the guest fails at rest
    bool awaitsEnd = false;        // ToolsBackup_EndQuiesce will come
    CheckpointProgressFn progress = nullptr;
    void* progressData = nullptr;

    GuestRpcMessageId message = 0;  // in flight
    int64_t timeLeftS = 0;
    bool keepAlive = false;         // the guest has asked for more time since the last tick
    bool awaitsCompletion = false;  // the guest wants to know when a writable snapshot is complete

    // An operation can be aborted without an error of its own, for example after the guest reports
    // one; Answer then supplies a general one.
    SnapshotError error;
    bool aborted = false;
    bool writable = false;  // the guest works on the snapshot's disks
    int32_t uid = 0;
    std::string guestManifest;
    bool isGenericManifest = false;
    bool hasManifest = false;
};
std::unique_ptr<Operation> operation;
uint64_t lastId = 0;

void* ToData(uint64_t id) { return reinterpret_cast<void*>(id); }
bool IsCurrent(uint64_t id) { return operation != nullptr && operation->id == id; }

// Needs a current operation; callers make sure of it first.
void SetState(State state) {
    Log("ToolsBackup: changing quiesce state: %s -> %s\n", GetName(operation->state),
        GetName(state));
    operation->state = state;
}

void OnTick(void*);
void OnCancelLate(void* id);

void StartTimer() { Poll_CallbackRTime(OnTick, nullptr, kTickS * 1'000'000, true, nullptr); }
void StopTimer() { Poll_CallbackRemoveRTime(OnTick, nullptr, true); }

// Taken out before the call, because `done` can lead straight to a call that sets the next one. An
// aborted operation is never reported as a success, even if nobody has noted a reason.
void Answer(Operation* answered) {
    const ToolsBackupDoneFn done = std::exchange(answered->done, nullptr);
    if (done == nullptr) {
        return;
    }
    const bool hasNoReason = answered->aborted && !answered->error.Failed();
    done(answered->data, false,
         hasNoReason ? SnapshotError{SNAPSHOT_E_QUIESCINGERROR} : answered->error);
}

// Undoes what Begin and later steps have set up, and needs the operation for its id and message.
// Events from the guest are no longer accepted afterwards.
void Release() {
    GuestRpc_UnregisterCommand(GUESTRPC_BACKUP_EVENT_SET);
    StopTimer();
    Poll_CallbackRemoveRTime(OnCancelLate, ToData(operation->id), false);
    GuestRpc_CancelTCLOMsg(std::exchange(operation->message, 0));
}

// The answer may start the next operation.
void Finish() {
    // Nothing may call back into the operation once it is destroyed, so timers, command and
    // message go first.
    Release();
    // The caller was told that the guest is at rest and will come back with
    // ToolsBackup_EndQuiesce. The operation stays until then as Lost, so that the call learns of
    // the failure.
    if (operation->awaitsEnd) {
        return SetState(State::Lost);
    }
    // Moved out of the global first: with `operation` empty, Begin accepts a new one from within
    // `done`, while the old one lives on until the answer is given.
    const std::unique_ptr<Operation> finished = std::move(operation);
    Answer(finished.get());
}

void FinishAborted() {
    operation->aborted = true;
    Finish();
}

// What has to end the operation from outside of it. The snapshot's disks leave the machine first.
void GiveUp() {
    // A lost operation has already ended and just waits to be collected by ToolsBackup_EndQuiesce.
    if (operation == nullptr || operation->state == State::Lost) {
        return;
    }
    operation->aborted = true;
    if (WritableSnapshot_IsActive()) {
        WritableSnapshot_Finish(WritableSnapshotResult::Failed);
    } else {
        Finish();
    }
}

// Nothing more is to come from the guest for now.
void EndStep() {
    // A writable snapshot is finished first, and ToolsBackupWritableEnded can come back here once
    // it is no longer active. In CompleteSnapshot the caller gets its answer, but the operation
    // stays alive without a timer until ToolsBackup_SnapshotCompleted. Otherwise the operation is
    // over.
    if (WritableSnapshot_IsActive()) {
        WritableSnapshot_Finish(WritableSnapshotResult::Done);
    } else if (operation->state == State::CompleteSnapshot) {
        StopTimer();
        Answer(operation.get());
    } else {
        Finish();
    }
}

// ---- Messages to the guest ---------------------------------------------------------------------

std::string DescribeGuestText(const std::string& text) {
    return !text.empty() && Unicode_IsValidUTF8String(text)
               ? text
               : Msg_LocalizeString(
                     "@&!*@*@(msg.snapshot.quiesce.noerrmsg)(no valid message provided)");
}

// Tools that don't know the command get an error of their own, so that the caller can tell them
// from a guest that tried and failed.
void StartFailed(const std::string& reply) {
    if (StrUtil_StartsWithNoCase(reply, "Unknown command")) {
        operation->error = {SNAPSHOT_E_NOQUIESCING};
    } else {
        Msg_AppendAndPost(MsgSeverity::Warning,
                          "@&!*@*@(msg.snapshot.quiesce.startfail)Failed to start quiescing "
                          "operation in the virtual machine.\nThe error message was: %s\n",
                          DescribeGuestText(reply).c_str());
    }
    FinishAborted();
}

// The answer to the message in flight. Success matters in two states: the guest has taken the
// start message, or it has heard that the snapshot is complete. An abort message that arrives
// changes nothing here, as ErrorWait lasts until the guest says that it is done or time runs out.
void OnSent(void* data, const GuestRpcAnswer& answer) {
    if (!IsCurrent(reinterpret_cast<uint64_t>(data)) || operation->state == State::Lost) {
        return;
    }
    operation->message = 0;
    const State state = operation->state;
    if (answer.Succeeded()) {
        // NoteStart may have moved the state on already, if an event of the guest overtook this
        // answer.
        if (state == State::Created) {
            SetState(State::Started);
        } else if (state == State::CompleteSnapshot) {
            SetState(State::Finishing2);
        }
    } else if (answer.status == GUESTRPC_TIMED_OUT) {
        Msg_AppendAndPost(MsgSeverity::Warning,
                          "@&!*@*@(msg.snapshot.quiesce.rpc_timeout)A timeout occurred while "
                          "communicating with Zorvan Tools in the virtual machine.");
        GiveUp();
    } else if (state == State::Created) {
        StartFailed(answer.text);
    } else if (state != State::Over) {
        // The guest refused a message after the start. It is still expected to clean up, so the
        // operation waits for its "req.done" instead of ending here.
        operation->aborted = true;
        SetState(State::ErrorWait);
    }
}

// ---- Starting ----------------------------------------------------------------------------------

// The disks that the guest is to look after: a blank and the UUID of each. Empty for a disk that
// can't be described.
enum class DiskChoice { Persistent, All };
std::optional<std::string> ListDisks(DiskChoice choice, const std::string& only = {}) {
    std::string list;
    size_t count = 0;
    const bool ok = Disk_ForEach([&](DiskHandle* disk) {
        if (Disk_IsCDROM(disk) || (!only.empty() && !StrUtil_EqualsNoCase(disk->name, only))) {
            return true;
        }
        const std::optional<DiskBacking> backing = Disk_GetConfiguredBacking(disk->name);
        if (!backing) {
            Log("ToolsBackup: could not get parameters for disk node %s\n", disk->name.c_str());
            return false;
        }
        // The guest has to be able to see the disk's UUID, or it couldn't find the disk by it.
        // Disks that aren't persistent are named only on request.
        if (!Disk_IsIDE(disk) && disk->uuidState == DiskUUIDState::Exposed &&
            (choice == DiskChoice::All || backing->mode == DiskMode::Persistent)) {
            // Each disk goes to the front with its own blank, so the list runs in reverse order
            // and can be appended to a command as it is.
            list.insert(0, " " + *UUID_SpacedToRFC4122(UUID_FormatSpaced(disk->uuid)));
            ++count;
        }
        return true;
    });
    if (!ok) {
        return std::nullopt;
    }
    // Too few free nodes give an empty list, not a failure: the guest is then quiesced without
    // being told of disks.
    if (const size_t free = WritableSnapshot_ListFreeNodes().size(); free < count) {
        Log("ToolsBackup: not enough empty nodes (needed %zu, found %zu)\n", count, free);
        return "";
    }
    return list;
}

bool TakeEvent(void*, const GuestRpcChannelInfo&, std::string_view arguments, std::string* reply);

// False after `done` has been called.
bool Begin(ToolsBackupDoneFn done, void* data, uint32_t timeoutS) {
    // Creates the operation, starts its clock and opens the command for the guest's events. On a
    // refusal because another operation is running, `operation` belongs to that one, so callers
    // must not touch it after false.
    int status = 0;
    if (!Tools_GetAppStatus(kService, &status, nullptr) || status != 1) {
        Msg_AppendAndPost(MsgSeverity::Warning,
                          "@&!*@*@(msg.snapshot.quiesce.notools)Cannot quiesce this virtual "
                          "machine because Zorvan Tools is not currently available.\n");
    } else if (operation != nullptr) {
        Msg_AppendAndPost(MsgSeverity::Warning,
                          "@&!*@*@(msg.snapshot.quiesce.busy)Cannot quiesce this virtual machine "
                          "because another quiesce operation is currently in progress.\n");
    } else {
        operation = std::make_unique<Operation>(Operation{.id = ++lastId});
        operation->done = done;
        operation->data = data;
        // At least one tick, and counted in whole ticks. A limit of 1000 s has 100 s left after
        // the first tick and ends at the second, after 1800 s; a limit of 900 s ends at the first
        // tick.
        operation->timeLeftS = std::max<int64_t>(
            timeoutS != 0 ? timeoutS : ConfigDB_GetInt32(kTickS, "snapshot.quiesce.timeout"),
            kTickS);
        StartTimer();
        GuestRpc_RegisterCommand(GUESTRPC_BACKUP_EVENT_SET, "backupEventDisable",
                                 "vmbackup.eventSet", TakeEvent, nullptr);
        return true;
    }
    done(data, false, {SNAPSHOT_E_QUIESCINGERROR});
    return false;
}

// Must be the caller's last step: if there is no message or it can't be sent, the operation is
// destroyed here and `done` has been called.
void SendStart(const std::optional<std::string>& message) {
    if (!message || !ToolsBackupSend(*message)) {
        Log("ToolsBackup: failed to send start message.\n");
        FinishAborted();
    }
}

struct Parameters {
    bool createManifest = false;
    ToolsQuiesceOptions options;
    DiskChoice choice = DiskChoice::Persistent;
    std::string disk;  // only this one
    bool isV2 = false;
    uint32_t values[2] = {};
    uint8_t flags[2] = {};
};
// Builds the start message with its parameters in XDR. Empty if a disk can't be described or the
// parameters don't fit, which SendStart turns into an abort.
std::optional<std::string> MakeStart(const Parameters& parameters) {
    std::optional<std::string> disks = ListDisks(parameters.choice, parameters.disk);
    if (!disks) {
        return std::nullopt;
    }
    // A copy that can be changed, since the record takes plain char pointers. It and `disks` have
    // to live until Xdr_Append has read them.
    std::string argument = parameters.options.scriptArgument;
    GuestQuiesceParamsV2 record = {
        .v1 = {.createManifest = parameters.createManifest,
               .quiesceApps = parameters.options.applications,
               .quiesceFS = parameters.options.fileSystems,
               .allowHWProvider = parameters.options.hardwareProvider,
               .execScripts = parameters.options.scripts,
               .scriptArg = argument.data(),
               .timeout = parameters.options.timeoutS,
               .diskUuids = disks->data()},
        .values = {parameters.values[0], parameters.values[1]},
        .flags = {static_cast<char>(parameters.flags[0]), static_cast<char>(parameters.flags[1])},
    };
    GuestQuiesceParams message = {};
    // The second version contains the first, so one record serves both; for the first version just
    // its inner part is sent.
    if (parameters.isV2) {
        message.ver = GUEST_MESSAGE_V2;
        message.GuestQuiesceParams_u.v2 = &record;
    } else {
        message.ver = GUEST_MESSAGE_V1;
        message.GuestQuiesceParams_u.v1 = &record.v1;
    }
    std::string text = "vmbackup.startWithOpts ";
    if (!Xdr_Append(&text, xdr_GuestQuiesceParams, &message)) {
        Log("ToolsBackup: the quiesce parameters are too long.\n");
        return std::nullopt;
    }
    return text;
}

// ---- The manifest ------------------------------------------------------------------------------

constexpr char kManifestExtensions[] = "xml,txt,zip,gz";
constexpr uint64_t kMaxManifestBytes = 256 << 20;

// Of the last component, behind its last point.
std::string GetGuestExtension(const std::string& path) {
    // The guest may use either kind of slash. From "C:\a.b\list" comes no extension, because the
    // point belongs to a directory, and from "x.tar.gz" comes "gz".
    const std::string name = path.substr(path.find_last_of("/\\") + 1);
    const size_t dot = name.rfind('.');
    return dot == std::string::npos ? "" : name.substr(dot + 1);
}

bool IsManifestNameAllowed(const std::string& path) {
    // The loop stops at the extension itself or at the end of the list, when `known` is empty.
    // With the default list "a.zip" passes and "a.exe" doesn't, nor does "a.ZIP", as case counts.
    // A name without an extension is allowed.
    const std::string extension = GetGuestExtension(path);
    const std::string allowed =
        *ConfigDB_GetString(kManifestExtensions, "snapshot.quiesce.genericManifestExtensions");
    size_t position = 0;
    std::optional<std::string> known;
    while (!extension.empty() && (known = StrUtil_NextToken(&position, allowed, ",")) &&
           known != extension) {
    }
    if (extension.empty() || (known && extension.find('/') == std::string::npos)) {
        return true;
    }
    GUEST_WARNING("ToolsBackup: Backup manifest file name extension %s not allowed\n",
                  extension.c_str());
    return false;
}

// Placed beside the configuration file and numbered by the snapshot's uid, so that snapshots don't
// share a manifest. With the base "/vm/a" and uid 3, the path is "/vm/a-vss_manifests3.zip", or
// "/vm/a-quiesce_manifest3.xml" for a generic one named "m.xml".
std::string GetManifestPath() {
    const std::string base = File_DropExtension(ConfigDB_GetConfigFilePath().value_or(""));
    const std::string uid = std::to_string(operation->uid);
    if (!operation->isGenericManifest) {
        return base + "-vss_manifests" + uid + ".zip";
    }
    const std::string extension = GetGuestExtension(operation->guestManifest);
    return base + "-quiesce_manifest" + uid + (extension.empty() ? "" : ".") + extension;
}

// A failed copy sets no error, so a plain quiesced snapshot still succeeds without a manifest.
// ToolsBackup_SnapshotCompleted does look at hasManifest and fails without it.
void ManifestCopied(bool ok, const std::string& path) {
    if (ok) {
        std::string name;
        File_GetPathName(path, nullptr, &name);
        operation->hasManifest = true;
        operation->error =
            Snapshot_SetBackupManifest(SnapshotQEV_GetMachine(), operation->uid, name);
    }
    // The state is set before EndStep, which chooses by it whether the operation ends or stays for
    // the completion.
    SetState(operation->awaitsCompletion && operation->writable ? State::CompleteSnapshot
                                                                : State::Over);
    EndStep();
}

// Shared by the writer and the completion of the transfer, so it stays valid even if the operation
// ends while data is still coming in.
struct ManifestFile {
    std::string path;
    std::optional<KeySafeUserRing> keys;  // those of an encrypted machine
    OwnedObject object;
};

int WriteManifest(ManifestFile* file, std::span<const uint8_t> data, uint64_t offset) {
    if (data.empty()) {
        return 0;
    }
    // Compared with what is left, so that a huge offset can't overflow the sum. At offset
    // 268435000 there are 456 bytes left, and a block of 1000 is refused with EFBIG.
    if (offset > kMaxManifestBytes || data.size() > kMaxManifestBytes - offset) {
        return EFBIG;
    }
    const ObjLibError error = ObjLib_Write(file->object.Get(), data.data(), data.size(), offset);
    if (!ObjLib_Failed(error)) {
        return 0;
    }
    Log("ToolsBackup: %s: Failed to write @%lu, %zu bytes: %s (%lx)\n", "ToolsBackupManifestWriter",
        offset, data.size(), ObjLib_Err2String(error), static_cast<unsigned long>(error));
    return EIO;
}

void CopyManifest() {
    SetState(State::GetManifest);
    const auto file = std::make_shared<ManifestFile>();
    file->path = GetManifestPath();
    file->keys = ConfigDB_GetKeySafeCopy();
    // A link at this path goes first, so that the manifest isn't written to wherever the link
    // points.
    File_UnlinkIfSymbolicLink(file->path);
    const ObjLibError error = ObjLib_CreateAndOpen(
        file->path, FIO_ACT_CREATE_EMPTY, FIO_READ | FIO_WRITE, 0600, OBJCLASS_GENERIC, 0,
        file->keys ? &*file->keys : nullptr, file->object.Out());
    if (ObjLib_Failed(error)) {
        Log("ToolsBackup: %s: Failed to create manifest file %s, %s.\n", __func__,
            file->path.c_str(), ObjLib_Err2String(error));
        return ManifestCopied(false, file->path);
    }
    // The transfer can outlast the operation, so the id and the state decide whether anyone still
    // wants the file; if not, it is deleted.
    const auto done = [file, id = operation->id](bool ok, uint32_t status) {
        // The file is closed first in the expression, hence after a failed transfer too, and an
        // error on closing counts as a failed copy.
        ok = !ObjLib_Failed(file->object.Close()) && ok;
        if (!ok || !IsCurrent(id) || operation->state != State::GetManifest) {
            Log("ToolsBackup: manifest file transfer failed; hgfs status = %u.\n", status);
            File_UnlinkIfExists(file->path);
            ok = false;
        }
        if (IsCurrent(id) && operation->state == State::GetManifest) {
            ManifestCopied(ok, file->path);
        }
        return true;
    };
    HGFileCopy_TransferFileUsingReader(
        {.transfer = [file](std::span<uint8_t> data, uint64_t offset,
                            uint32_t*) { return WriteManifest(file.get(), data, offset); }},
        operation->guestManifest,
        {.transport = ToolsGetFileTransport(kService), .completion = done},
        ToolsGetCopyFlags(HGFILECOPY_SILENT | HGFILECOPY_DELETE_ALL | HGFILECOPY_OVERWRITE),
        std::nullopt, HGFileCopyDirection::FromGuest);
}

// ---- What the guest tells ----------------------------------------------------------------------
//
// The state changes at once, since the guest's next event can come before the main thread has seen
// this one.

void OnMainThread(void (*work)()) {
    // The id is read now and compared when the work runs: the operation can have ended by then, or
    // another can have begun. The work itself may therefore use `operation` freely.
    Tools_RunOnMainThread([id = operation->id, work] {
        if (IsCurrent(id)) {
            work();
        }
    });
}

void HaveCommitted() {
    // An error from the guest or a timeout can come between the event and this call; the guest is
    // then no longer at rest.
    if (operation->state != State::Committed) {
        return;
    }
    // For a snapshot the answer is the last until ToolsBackup_EndQuiesce, which is noted before
    // the call because the caller may make it at once. Without a snapshot `done` stays, to report
    // a later failure.
    const ToolsBackupDoneFn done = operation->done;
    if (!operation->withoutSnapshot) {
        operation->done = nullptr;
        operation->awaitsEnd = true;
    }
    done(operation->data, operation->writable, operation->error);
}

// The guest's answer to a start message may not have reached the main thread yet.
void NoteStart() {
    // An event while the start message is no longer pending shows that the guest has taken it.
    // Without this step a quick commit would be refused, because TakeCommit demands Started.
    if (operation->state == State::Created && !GuestRpc_IsPending(operation->message)) {
        SetState(State::Started);
    }
}

// Accepted once, from Started. The text "true", in any case, means that the guest wants to work on
// the snapshot's disks.
bool TakeCommit(const std::string& text) {
    if (operation->state != State::Started) {
        return false;
    }
    // Without a snapshot there are no disks for the guest, and nothing that has a manifest.
    operation->writable = !operation->withoutSnapshot && StrUtil_EqualsNoCase(text, "true");
    SetState(State::Committed);
    OnMainThread(HaveCommitted);
    return true;
}

// Just notes the name. The copy begins with the "req.done" that follows, since DoneWait sends
// TakeDone to CopyManifest.
bool TakeManifest(const std::string& event, const std::string& path, bool isGeneric) {
    if (operation->state != State::Finishing || operation->withoutSnapshot) {
        GUEST_LOG("ToolsBackup: received %s in quiescing machine state %s\n", event.c_str(),
                  GetName(operation->state));
        return false;
    }
    if (isGeneric && !IsManifestNameAllowed(path)) {
        return false;
    }
    operation->guestManifest = path;
    operation->isGenericManifest = isGeneric;
    SetState(State::DoneWait);
    return true;
}

// After ErrorWait this is the guest's word that it has cleaned up; the operation still fails then,
// because it is marked as aborted. The state Over makes a second "req.done" be refused.
bool TakeDone() {
    switch (operation->state) {
        case State::Finishing:
        case State::Finishing2:
        case State::ErrorWait:
            SetState(State::Over);
            OnMainThread(EndStep);
            return true;
        case State::DoneWait:
            OnMainThread([] {
                // Checked again, since the state didn't change when the event came: a repeated
                // "req.done" posts a second call, which finds GetManifest and must not start
                // another copy.
                if (operation->state == State::DoneWait) {
                    CopyManifest();
                }
            });
            return true;
        default:
            return false;
    }
}

bool TakeError(uint32_t code, const std::string& text) {
    if (operation->state == State::Created || operation->state == State::Over) {
        return false;
    }
    // The first error is reported, and further ones are accepted silently. An operation that is
    // already aborted for another reason shows no message either.
    if (!std::exchange(operation->aborted, true)) {
        SetState(State::ErrorWait);
        // Posted without the operation's id, so the user gets the message even if the operation
        // ends before the main thread runs it.
        Tools_RunOnMainThread([code, text] {
            Msg_AppendAndPost(MsgSeverity::Warning,
                              "@&!*@*@(msg.snapshot.quiesce.vmerr)The guest OS has reported an "
                              "error during quiescing.\nThe error code was: %u\nThe error message "
                              "was: %s\n",
                              code, DescribeGuestText(text).c_str());
        });
    }
    return true;
}

// Returns whether the event fits the present state; TakeEvent refuses the others. Unknown events
// are refused as well.
bool ProcessEvent(const std::string& event, uint32_t code, const std::string& text) {
    NoteStart();
    if (event == "req.keepAlive") {
        // Before the guest has taken the start message, a request for more time is accepted but
        // has no effect.
        operation->keepAlive = operation->keepAlive || operation->state != State::Created;
        return true;
    }
    if (event == "reset") {
        return true;
    }
    if (event == "prov.snapshotPrepare") {
        return operation->state != State::Created;
    }
    if (event == "prov.snapshotCommit") {
        return TakeCommit(text);
    }
    if (event == "req.manifest" || event == "req.genericManifest") {
        return TakeManifest(event, text, event == "req.genericManifest");
    }
    if (event == "req.done") {
        return TakeDone();
    }
    for (const char* error :
         {"prov.snapshotAbort", "req.writerError", "req.error", "req.aborted"}) {
        if (event == error) {
            return TakeError(code, text);
        }
    }
    return false;
}

bool TakeEvent(void*, const GuestRpcChannelInfo&, std::string_view arguments, std::string* reply) {
    if (operation == nullptr) {
        return ToolsRefuse(reply, "No quiesce operation in progress.");
    }
    // What follows a zero byte is ignored.
    arguments = arguments.substr(0, arguments.find('\0'));
    size_t position = 0;
    const std::optional<std::string> event = StrUtil_NextToken(&position, arguments, " ");
    uint32_t code;
    if (!event || !StrUtil_NextTokenUint32(&code, &position, arguments, " ")) {
        return ToolsRefuse(reply, "Error processing event.");
    }
    // The rest behind one blank, unsplit, as messages and paths can contain blanks.
    // "prov.snapshotCommit 0 true" gives the code 0 and the text "true"; without a text the limit
    // keeps substr from going past the end.
    const std::string text(arguments.substr(std::min(position + 1, arguments.size())));
    return ProcessEvent(*event, code, text) || ToolsRefuse(reply, "Error processing event.");
}

// ---- Time --------------------------------------------------------------------------------------

void OnTick(void*) {
    if (operation == nullptr) {
        return;
    }
    // The operation goes on only if time is left and the guest has asked for more since the last
    // tick. The flag is cleared by reading it, so the guest has to ask anew within each tick.
    operation->timeLeftS -= kTickS;
    if (operation->timeLeftS > 0 && std::exchange(operation->keepAlive, false)) {
        if (operation->progress != nullptr) {
            Log("ToolsBackup: Updating progress when quiesce state : %s\n",
                GetName(operation->state));
            operation->progress(operation->progressData, 0, 1);
        }
        return;
    }
    Msg_AppendAndPost(MsgSeverity::Warning,
                      "@&!*@*@(msg.snapshot.quiesce.timeout)Timed out while quiescing the virtual "
                      "machine.\n");
    GiveUp();
}

// The guest has been told that the snapshot is cancelled, and doesn't say that it has cleaned up.
void OnCancelLate(void* id) {
    if (IsCurrent(reinterpret_cast<uint64_t>(id))) {
        operation->message = 0;  // the guest may still fetch what it was told
        GiveUp();
    }
}

// ---- The sub-module ----------------------------------------------------------------------------

bool Init() { return true; }

void Reset() {
    if (operation != nullptr) {
        // The work is posted, so GiveUp runs on the main thread and only if this operation is
        // still there.
        OnMainThread(GiveUp);
    }
}

// Whoever waits ends with the machine too.
void Exit() {
    WritableSnapshot_PowerOff();
    if (operation != nullptr) {
        // Release reads the id and the message, so it has to come before the operation is
        // destroyed. No answer is given.
        Release();
        operation.reset();
    }
}

}  // namespace

TOOLS_MODULE(vmbackup, .init = Init, .exit = Exit, .reset = Reset);

// ---- For the others ----------------------------------------------------------------------------

void ToolsBackup_StartSnapshotQuiesce(ToolsBackupDoneFn done, void* data,
                                      CheckpointProgressFn progress, void* progressData,
                                      std::span<const uint8_t> specification) {
    enum Kind : uint32_t { PLAIN = 1, WITH_OPTIONS = 2, WITH_ALL = 3 };
    struct {
        uint32_t kind, unused, timeoutS, unused2, values[2];
        uint8_t flags[2], padding[2];
    } spec = {.kind = PLAIN};
    static_assert(sizeof spec == 28);
    // A shorter specification leaves the rest at zero and a longer one is cut. An empty one thus
    // means PLAIN with the configured time limit.
    memcpy(&spec, specification.data(), std::min(specification.size(), sizeof spec));
    if (!Begin(done, data, spec.timeoutS)) {
        return;
    }
    // Set before the start message goes out, since the guest's events or a failure can follow at
    // once.
    operation->progress = progress;
    operation->progressData = progressData;
    operation->awaitsCompletion = spec.kind == WITH_ALL;
    if (spec.kind == PLAIN) {
        const std::optional<std::string> disks = ListDisks(DiskChoice::Persistent);
        // The older command is plain text: "vmbackup.start 1" and then the disks, each with its
        // leading blank.
        return SendStart(disks ? std::optional("vmbackup.start 1" + *disks) : std::nullopt);
    }
    SendStart(MakeStart({
        .createManifest = true,
        .options = {.applications = true,
                    .fileSystems = true,
                    .hardwareProvider = true,
                    .scripts = true,
                    .timeoutS = spec.timeoutS},
        .isV2 = spec.kind == WITH_ALL,
        .values = {spec.values[0], spec.values[1]},
        .flags = {spec.flags[0], spec.flags[1]},
    }));
}

void ToolsBackup_GuestQuiesceBegin(const ToolsQuiesceOptions& options, ToolsBackupDoneFn done,
                                   void* data) {
    if (Begin(done, data, options.timeoutS)) {
        // Has to be set before the guest can commit, because TakeCommit and HaveCommitted decide
        // by it. There is no snapshot here that could leave out disks, so independent ones are
        // listed too.
        operation->withoutSnapshot = true;
        SendStart(MakeStart({.options = options, .choice = DiskChoice::All}));
    }
}

void ToolsBackup_QuiesceFileSystem(ToolsBackupDoneFn done, void* data, const std::string& disk) {
    if (Begin(done, data, 0)) {
        SendStart(MakeStart({.options = {.fileSystems = true}, .disk = disk}));
    }
}

void ToolsBackup_EndQuiesce(int32_t uid, SnapshotError error, ToolsBackupDoneFn done, void* data) {
    // The guest failed before the snapshot was done. The lost operation is removed before `done`
    // is called, so that a new one can begin, and the caller gets its own error or else a general
    // one.
    if (operation == nullptr || operation->state == State::Lost) {
        operation.reset();
        return done(data, false, error.Failed() ? error : SnapshotError{SNAPSHOT_E_QUIESCINGERROR});
    }
    operation->done = done;
    operation->data = data;
    // From here on Finish answers the new `done` and no longer keeps the operation as Lost.
    operation->awaitsEnd = false;
    operation->uid = uid;
    // Nothing is sent in this case: the guest's "req.done" or the clock ends the operation, and
    // Answer reports the failure because it is marked as aborted.
    if (operation->state != State::Committed) {  // the guest has failed, and is cleaning up
        operation->error = error;
    } else if (error.Failed()) {
        operation->error = error;
        ToolsBackupAbort();
    } else {
        SetState(State::Finishing);
        // With a writable snapshot the guest isn't told yet that the snapshot is done; its disks
        // have to be given to the guest first. Otherwise the guest hears of it at once and may go
        // on.
        if (operation->writable) {
            if (!WritableSnapshot_Start(uid)) {
                operation->aborted = true;
                ToolsBackupAbort();
            }
        } else if (!ToolsBackupSend("vmbackup.snapshotDone")) {
            ToolsBackupAbort();
        }
    }
}

void ToolsBackup_SnapshotCompleted(int32_t uid, SnapshotError error, ToolsBackupDoneFn done,
                                   void* data) {
    // There is nothing to tell the guest unless the operation was kept for this, so the caller's
    // own error is passed back unchanged.
    if (operation == nullptr || operation->state != State::CompleteSnapshot) {
        return done(data, false, error);
    }
    operation->done = done;
    operation->data = data;
    // EndStep had stopped the clock. The guest now gets a single tick, which requests for more
    // time don't extend.
    operation->timeLeftS = kTickS;
    StartTimer();
    // The snapshot counts as failed without a manifest, even if it was taken without an error. The
    // guest is then told to abort.
    operation->error =
        error.Failed() || operation->hasManifest ? error : SnapshotError{SNAPSHOT_E_QUIESCINGERROR};
    operation->uid = uid;
    if (operation->error.Failed() || !ToolsBackupSend("vmbackup.snapshotCompleted")) {
        ToolsBackupAbort();
    }
}

void ToolsBackup_Cancel() {
    constexpr int64_t kPatienceUs = 10'000'000;
    // Nothing to cancel if nobody waits for an answer, no snapshot is involved, the operation is
    // over, or it has been cancelled before.
    if (operation == nullptr || operation->done == nullptr || operation->withoutSnapshot ||
        operation->state == State::Over || operation->error.type == SNAPSHOT_E_CANCELLED) {
        return;
    }
    Log("ToolsBackup: the snapshot is cancelled.\n");
    operation->aborted = true;
    operation->error = {SNAPSHOT_E_CANCELLED};
    // Set before the abort, which can destroy the operation: its id would be gone, and Release
    // couldn't remove the timer. The guest has 10 s to clean up.
    Poll_CallbackRTime(OnCancelLate, ToData(operation->id), kPatienceUs, false, nullptr);
    if (WritableSnapshot_IsActive()) {
        GiveUp();
    } else {
        ToolsBackupAbort();
    }
}

// Without the daemon no more events can be expected, so the operation is given up instead of
// waiting for the clock.
void ToolsBackup_AppStatusChanged(const std::string& application, int status) {
    if (application == "daemon" && status == 0 && operation != nullptr) {
        if (WritableSnapshot_IsActive()) {
            Log("ToolsBackup: in-guest VSS components have failed, aborting writable snapshot.\n");
        }
        GiveUp();
    }
}

bool ToolsBackupSend(const std::string& message) {
    constexpr uint64_t kTimeoutUs = 30'000'000;
    // Needs an operation, whose id goes along for OnSent. A result of 0 means that nothing was
    // sent and OnSent won't come, so the caller has to act on false itself.
    operation->message =
        GuestRpc_SendTCLOMsg(kService, message, kTimeoutUs, OnSent, ToData(operation->id));
    if (operation->message == 0) {
        Log("ToolsBackup: failed to send backup protocol message to guest.\n");
    }
    return operation->message != 0;
}

// Without an operation the answer is true, so work that outlives it stops as well.
bool ToolsBackupIsAborted() { return operation == nullptr || operation->aborted; }

// Tells the guest to clean up and waits for it. If the message can't be sent, the operation ends
// here and `done` is called, so callers must not use `operation` afterwards.
void ToolsBackupAbort() {
    if (ToolsBackupSend("vmbackup.abort")) {
        SetState(State::ErrorWait);
    } else {
        FinishAborted();
    }
}

void ToolsBackupWritableEnded(bool failed) {
    if (operation == nullptr) {
        return;
    }
    // A failure is added to what is known; a good end doesn't take back an earlier abort.
    operation->aborted = operation->aborted || failed;
    // All went well and the guest awaits completion, so EndStep answers the caller and keeps the
    // operation.
    if (operation->state == State::CompleteSnapshot && !operation->aborted &&
        !operation->error.Failed()) {
        EndStep();
    } else if (operation->state == State::Over || operation->state == State::CompleteSnapshot) {
        Finish();
    } else {
        // The guest was still at work when its disks went away, so this is a failure whatever
        // `failed` says, and the guest has to clean up.
        operation->aborted = true;
        ToolsBackupAbort();
    }
}
