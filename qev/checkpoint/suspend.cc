// The suspend: its preconditions, the save, and the record in the configuration.
#include "qev/checkpoint/suspend.h"

#include <algorithm>
#include <cerrno>
#include <memory>
#include <utility>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/file/fileReplacement.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/objlib/objLibError.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "lib/user/msgFmt.h"
#include "qev/calls/disk.h"
#include "qev/calls/monitorCore.h"
#include "qev/checkpoint/checkpointInt.h"
#include "qev/checkpoint/migrate.h"
#include "qev/checkpoint/stateFiles.h"
#include "qev/checkpoint/stressTest.h"
#include "qev/main/appState.h"
#include "qev/main/config/configFile.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/operations/operations.h"

namespace {

// By SuspendError.
constexpr const char* kErrorMessages[] = {
    "@&!*@*@(msg.suspend.error.SUSPEND_E_SUCCESS)Operation completed successfully",
    "@&!*@*@(msg.suspend.error.SUSPEND_E_UNKNOWN)Unknown error",
    "@&!*@*@(msg.suspend.error.SUSPEND_E_VERSION)Suspend is not supported",
    "@&!*@*@(msg.suspend.error.SUSPEND_E_DISABLED)Suspend is disabled",
    "@&!*@*@(msg.suspend.error.SUSPEND_E_STATE)Incorrect virtual machine state",
    "@&!*@*@(msg.suspend.error.SUSPEND_E_INVAL)Invalid arguments",
    "@&!*@*@(msg.suspend.error.SUSPEND_E_CONFIG)Configuration file problem",
    "@&!*@*@(msg.suspend.error.SUSPEND_E_NOSPACE)Insufficient disk space",
    "@&!*@*@(msg.suspend.error.SUSPEND_E_NOPERM)Insufficient permissions",
    "@&!*@*@(msg.suspend.error.SUSPEND_E_LARGEFILES)Large files are required",
    "@&!*@*@(msg.suspend.error.SUSPEND_E_CHECKPOINT)Internal checkpoint error",
    "@&!*@*@(msg.suspend.error.SUSPEND_E_CANCELLED)Cancelled",
};

// Takes any number: 7 finds "Insufficient disk space", while -1 or 12, outside the twelve entries,
// give the text for an unknown error.
const char* MessageOf(int error) {
    return kErrorMessages[error >= 0 && error < std::ssize(kErrorMessages) ? error
                                                                           : SUSPEND_E_UNKNOWN];
}

// One suspend, from the call to its answer. The path is chosen when the request is made, so the
// check, the save and the record all speak of the same file.
struct Request {
    uint32_t flags;
    CheckpointProgressFn progress;
    void* progressData;
    CheckpointSuspendDoneFn done;
    void* doneData;
    std::string path;
    bool resumes = false;    // at once, in this process
    OperationTicket ticket;  // none for a hot add, which has its own
};
using RequestPtr = std::shared_ptr<Request>;
// Keeps each request alive meanwhile, since the stun itself carries only a bare pointer to it.
std::vector<RequestPtr> requests;  // that wait for their stun

// Needs no reset: it expires with the last RequestPtr, be it after a failed check or at the end of
// OnStunned.
std::weak_ptr<Request> resumingRequest;  // to suspend and resume, until it has been carried out

// --- Ends ---

void Complete(Request* request, SuspendError error) {
    Log("SUSPEND: %s suspend: '%s' (%d)\n", error == SUSPEND_E_SUCCESS ? "Completed" : "Failed to",
        Checkpoint_SuspendErrorText(error), error);
    const auto answer = [=] {
        if (request->done != nullptr) {
            request->done(request->doneData, error);
        }
    };
    // A ticket, where there is one, delivers the answer; otherwise the caller is called directly.
    // A caller without a callback gets the line in the log only.
    request->ticket ? request->ticket.Answer(answer) : answer();
}

void Fail(Request* request, SuspendError error) {
    Msg_AppendFormatted("@&!*@*@(msg.suspend.error)Failed to suspend the virtual machine: %s.\n",
                        MessageOf(error));
    // Before the messages are dropped or posted, so that the callback still finds them in the
    // list.
    Complete(request, error);
    // A quiet request, or one that was cancelled, shows the user nothing.
    if ((request->flags & CHECKPOINT_SUSPEND_QUIET) != 0 || error == SUSPEND_E_CANCELLED) {
        Msg_Reset(true);
    } else {
        Msg_Post(MsgSeverity::Error);
    }
}

// --- Saving ---

SuspendError ErrorOfFile(ObjLibError error) {
    // What the code means depends on the type of the error: FIO codes for files, errno for the
    // system. ENOSPC of the system and FIO_DEVICE_FULL of a file both end as SUSPEND_E_NOSPACE.
    const uint64_t code = ObjLib_SubCode(error);
    switch (ObjLib_GetErrorType(error)) {
        case OBJLIB_ERR_FILEIO:
        case OBJLIB_ERR_ENCFILE:
            if (code == FIO_DEVICE_FULL || code == FIO_QUOTA_EXCEEDED) {
                return SUSPEND_E_NOSPACE;
            }
            return code == FIO_NO_PERMISSION ? SUSPEND_E_NOPERM : SUSPEND_E_CHECKPOINT;
        case OBJLIB_ERR_SYSTEM:
            if (code == EPERM || code == EACCES || code == EROFS) {
                return SUSPEND_E_NOPERM;
            }
            return code == ENOSPC ? SUSPEND_E_NOSPACE : SUSPEND_E_CHECKPOINT;
        default:
            return SUSPEND_E_CHECKPOINT;
    }
}

SuspendError Save(const Request& request) {
    // Either of the two flags is enough to rule out cancelling.
    const bool cancellable =
        (request.flags & (CHECKPOINT_SUSPEND_FAST | CHECKPOINT_SUSPEND_NOT_CANCELLABLE)) == 0;
    MsgList messages;
    // The disks are closed before the state is written. If the suspend fails after this, the
    // unstun is what waits until they can be opened again.
    if (!Disk_CloseAll(&messages)) {
        Msg_AppendMsgList(messages);
        return SUSPEND_E_CHECKPOINT;
    }
    uint64_t ioError;
    const int32_t result = Checkpoint_Save({.path = request.path,
                                            .flags = cancellable ? CHECKPOINT_SAVE_CANCELLABLE : 0u,
                                            .progress = request.progress,
                                            .progressData = request.progressData},
                                           &ioError);
    if (result < CHECKPOINT_DONE) {
        // The I/O error is looked at only for a real failure; a cancelled save has its own code.
        return result == CHECKPOINT_CANCELLED ? SUSPEND_E_CANCELLED
                                              : ErrorOfFile(static_cast<ObjLibError>(ioError));
    }
    File_SyncDirectoryOf(request.path);  // the configuration is about to rely on the files' names
    return SUSPEND_E_SUCCESS;
}

SuspendError Record(const Request& request) {
    // Writing a configuration that is read-only by its own choice succeeds, and changes nothing.
    const SnapshotError error = ConfigDB_GetBool(false, "config.readOnly")
                                    ? SnapshotError{SNAPSHOT_E_NOPERM}
                                    : CheckpointRecordVMState(request.path, false);
    if (!error.Failed()) {
        return SUSPEND_E_SUCCESS;
    }
    // The save has succeeded by now, so it is up to this function to call the groups off when the
    // configuration can't name the file.
    Checkpoint_AbortGroups();
    // A configuration that can't be written counts as lack of permission, whatever type the error
    // has.
    if (error.type == SNAPSHOT_E_NOPERM || !ConfigDB_IsConfigWritable()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.suspend.save.error.noPerm)Insufficient permission to update the "
            "configuration file \"%s\".\n",
            ConfigDB_GetConfigFilePath().value_or("").c_str());
        return SUSPEND_E_NOPERM;
    }
    Msg_AppendFormatted(
        "@&!*@*@(msg.suspend.save.error.unknown)Failed to update the suspend state in the "
        "configuration file: %s.\n",
        Snapshot_Err2MsgString(error));
    return error.type == SNAPSHOT_E_CONFIG ? SUSPEND_E_CONFIG : SUSPEND_E_UNKNOWN;
}

// The machine stays stunned until it is gone.
void EndMachine(const Request& request) {
    const std::optional<std::string>& resumedFrom = checkpointState.restorePath;
    // The machine may have been resumed from the very file that it has now written. That file is
    // the new state and has to stay.
    if (resumedFrom && File_IsSameFile(*resumedFrom, request.path)) {
        checkpointState.keepFile = true;
    }
    if (request.resumes || Checkpoint_IsSuspendTestArmed()) {
        // Where the power was cut during the save, the next start would miss the state's file.
        if (!QEVRequestResume() && Checkpoint_ClearVMState()) {
            Checkpoint_DeleteState(request.path);
        }
        return;
    }
    if ((request.flags & CHECKPOINT_SUSPEND_FAST) != 0) {
        FSR_SourceDone();
    }
    // No unstun on this path: the guest must not run on past the state that has been saved.
    QEVRequestPowerOff();
    AppState_Set(AppStateVariable::Checkpoint, APPSTATE_SUSPENDED);
}

void OnStunned(void* data, int result) {
    // The stun hands back the bare pointer that Start gave it. The search must succeed, because
    // Start lists a request before it asks for the stun.
    const auto found = std::ranges::find(requests, data, &RequestPtr::get);
    // Copied before the erase, which would otherwise destroy the last reference to the request.
    const RequestPtr request = *found;
    requests.erase(found);
    // No unstun here: either the stun was refused before it began, or the machine has already been
    // let run again.
    if (result < CHECKPOINT_DONE) {
        Fail(request.get(), SUSPEND_E_CHECKPOINT);
        return;
    }
    // Neither saved nor answered now. The ticket carries the request over the restart.
    if (PowerCycle_IsAboutToRestart()) {
        return request->ticket.BeginAgain();  // in the next machine
    }
    // A power-off that has been requested meanwhile may have ended virtual CPUs already.
    SuspendError error = SUSPEND_E_STATE;
    if (PowerCycle_IsRunning()) {
        error = Save(*request);
        if (error == SUSPEND_E_SUCCESS) {
            error = Record(*request);
        }
        if (error == SUSPEND_E_SUCCESS) {
            // The end of the machine is requested before the caller hears of the success.
            EndMachine(*request);
            Complete(request.get(), error);
            return;
        }
        // Reached when the save or the record has failed. What has been written is of no use then,
        // and only takes up space.
        Checkpoint_DeleteState(request->path);
    }
    Fail(request.get(), error);
    // Without a callback, as Fail has already answered the request.
    Checkpoint_Unstun(nullptr, nullptr);
}

// --- Preconditions ---

SuspendError CheckPreconditions(const std::string& path, MsgList* messages) {
    if (ConfigDB_GetBool(false, "suspend.disabled")) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.suspend.error.disabled)The virtual machine is configured to "
                       "disallow suspend operations.\n");
        return SUSPEND_E_DISABLED;
    }
    // A machine that is still starting counts as not powered on.
    if (!qevState.poweredOn || PowerCycle_IsStarting()) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.suspend.error.internalState)The virtual machine is not powered "
                       "on and cannot suspend.\n");
        return SUSPEND_E_STATE;
    }
    const std::string configPath = ConfigDB_GetConfigFilePath().value_or("");
    if (!File_Exists(configPath)) {
        Log("SUSPEND: Could not find '%s': %s\n", configPath.c_str(), Err_ErrnoToString(errno));
        MsgList_Append(messages,
                       "@&!*@*@(msg.suspend.error.noConfig)This virtual machine cannot suspend due "
                       "to a missing or renamed configuration file. If the file has been renamed, "
                       "shut down this virtual machine and restart %s.\n",
                       ProductState_GetName());
        return SUSPEND_E_CONFIG;
    }
    // Adds no message of its own for these results, but asks the check to do the explaining.
    switch (Checkpoint_CheckSpace(path, CheckpointExplain::Yes)) {
        case CheckpointSpace::Enough:
            return SUSPEND_E_SUCCESS;
        case CheckpointSpace::Full:
            return SUSPEND_E_NOSPACE;
        case CheckpointSpace::NoAccess:
            return SUSPEND_E_NOPERM;
        case CheckpointSpace::FileTooLarge:
            return SUSPEND_E_LARGEFILES;
        case CheckpointSpace::Cancelled:
            return SUSPEND_E_CANCELLED;
    }
    // For a value that is none of the enumerators; each of them has returned above.
    return SUSPEND_E_UNKNOWN;
}

// The tests run from left to right, so the user is asked only where the configuration wants it and
// the test isn't armed yet. Otherwise each suspend of a running test would ask again.
bool UserWantsStressTest() {
    constexpr unsigned kYes = 0;
    return ConfigDB_GetBool(false, "checkpoint.runSuspendTest") &&
           !Checkpoint_IsSuspendTestArmed() &&
           MsgQuestion(Msg_YesNoButtons, kYes,
                       "@&!*@*@(msg.checkpoint.startTest)Start suspend stress test?\n") == kYes;
}

// --- The beginning ---

RequestPtr NewRequest(uint32_t flags, CheckpointProgressFn progress, void* progressData,
                      CheckpointSuspendDoneFn done, void* data) {
    Log("SUSPEND: Start suspend (flags=%#x)\n", flags);
    // Fills the members in their order up to the path; "resumes" and the ticket keep their
    // defaults.
    return std::make_shared<Request>(flags, progress, progressData, done, data,
                                     Checkpoint_SuspendFileName());
}

// Answers a request that can't be carried out.
bool Check(Request* request) {
    // After false the request is over: its callback has had the error, and the caller of Check
    // must not start it.
    MsgList messages;
    const SuspendError error = CheckPreconditions(request->path, &messages);
    if (error != SUSPEND_E_SUCCESS) {
        Msg_AppendMsgList(messages);
        Fail(request, error);
    }
    return error == SUSPEND_E_SUCCESS;
}

void Start(const RequestPtr& request) {
    // A fast suspend takes the role of the source, and isn't offered the stress test.
    if ((request->flags & CHECKPOINT_SUSPEND_FAST) != 0) {
        FSR_SetRole(FSRRole::Source);
    } else if (UserWantsStressTest()) {
        Checkpoint_ArmSuspendTest();
    }
    // Listed before the stun is asked for: a notifier may refuse it, and then OnStunned runs
    // within this very call and looks for the request.
    requests.push_back(request);
    CheckpointStun(CHECKPOINT_OPERATION_SUSPEND, CHECKPOINT_STUN_RETRY, OnStunned, request.get());
}

// Another one may have done it.
void EndUnanswered(const RequestPtr& request, OperationEnd why) {
    // Emptied, so that the answer goes to the caller directly.
    request->ticket = {};
    if (why == OperationEnd::Refused) {
        return Fail(request.get(), SUSPEND_E_STATE);
    }
    // If another suspend has ended the wait, the machine is suspended as wished, and this caller
    // too hears of a success.
    Complete(request.get(), why == OperationEnd::Suspended ? SUSPEND_E_SUCCESS : SUSPEND_E_STATE);
}

}  // namespace

// In English whatever the user's language, for use in logs; Fail passes the raw text to the
// message functions instead.
const char* Checkpoint_SuspendErrorText(int error) { return MsgFmt_English(MessageOf(error)); }

SuspendError Checkpoint_CanSuspend(MsgList* messages) {
    return CheckPreconditions(Checkpoint_SuspendFileName(), messages);
}

void Checkpoint_SuspendEx(uint32_t flags, CheckpointProgressFn progress, void* progressData,
                          CheckpointSuspendDoneFn done, void* data) {
    // Comes before the check, so the core is dumped even for a suspend that is then refused.
    if (ConfigDB_GetBool(false, "dumpMonCoreOnSuspend")) {
        MonitorLoop_SetCoreDumpOnPanic(true);
        MonitorLoop_DumpCore(false);
    }
    const RequestPtr request = NewRequest(flags, progress, progressData, done, data);
    // A first check, which spares a hopeless request the queue. The machine may change until the
    // request's turn comes, so OnStunned looks again whether it is running.
    if (!Check(request.get())) {
        return;
    }
    Operations_Request({.operation = Operation::Suspend,
                        .begin =
                            [=](OperationTicket ticket) {
                                request->ticket = std::move(ticket);
                                Start(request);
                            },
                        .unanswered = [=](OperationEnd why) { EndUnanswered(request, why); }});
}

void Checkpoint_Suspend(uint32_t flags, CheckpointSuspendDoneFn done, void* data) {
    Checkpoint_SuspendEx(flags, nullptr, nullptr, done, data);
}

// Goes to the stun without asking for a ticket. The outcome reaches the caller through the
// callback, as the return value is true in each case.
bool Checkpoint_SuspendResume(CheckpointSuspendDoneFn done, void* data) {
    if (!Checkpoint_IsSuspendResumeActive()) {
        const RequestPtr request = NewRequest(0, nullptr, nullptr, done, data);
        request->resumes = true;
        // From here Checkpoint_IsSuspendResumeActive answers true, before the check and the stun
        // begin.
        resumingRequest = request;
        if (Check(request.get())) {
            Start(request);
        }
    }
    return true;
}

bool Checkpoint_ResumeAgain() { return Checkpoint_FindVMStateFile().has_value(); }

bool Checkpoint_IsSuspendResumeActive() {
    // Three stages in a row: the request lives until OnStunned is through with it, the power cycle
    // then reports the resume, and an armed test counts throughout.
    return !resumingRequest.expired() || PowerCycle_IsResuming() || Checkpoint_IsSuspendTestArmed();
}

void CheckpointSuspend_PowerOff() {
    // Takes the list away before going through it, so nothing that is set off here meets an old
    // request. The callbacks aren't called, since the requests aren't over.
    for (const RequestPtr& request : std::exchange(requests, {})) {
        request->ticket.BeginAgain();  // in the next machine, if one comes
    }
}
