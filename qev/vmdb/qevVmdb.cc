// The start of the machine's tree database, and contexts for everybody who publishes or reads
// there.
#include "qev/vmdb/qevVmdb.h"

#include <unistd.h>

#include <algorithm>
#include <ctime>

#include "lib/config/configDB.h"
#include "lib/connect/cnxUnix.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/posix.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/vmdbpoll/onPoll.h"
#include "lib/vmdbschema/vmSchema.h"
#include "lib/vmdbsecure/stdSecPolicy.h"
#include "qev/main/appState.h"
#include "qev/main/qev.h"
#include "qev/vmdb/connections.h"

namespace {

constexpr char kUser[] = "U:qev";
constexpr char kGuestToolsUser[] = "U:guest_tools_qev";
constexpr char kAccessRoot[] = "/access/";

// The contexts go before the adaptors that serve them, and both before the database.
struct Binding {
    std::unique_ptr<VmdbDb> db;
    std::shared_ptr<VmdbOnPoll> mainPoll;
    std::shared_ptr<VmdbOnPoll> pumpedPoll;
    std::unique_ptr<VmdbCtx> model;  // the one that QEVVmdb_AllocCtx copies; never changes
    std::unique_ptr<VmdbCtx> requests;
    std::unique_ptr<VmdbCtx> pumped;
    std::unique_ptr<VmdbCtx> guest;
    bool hasSocketDir = false;
};
// Never destroyed: the process may end while a machine runs.
Binding& binding = *new Binding;

// Lets clients go on while somebody waits for a value. A negative count is no limit.
void QEVVmdbWaitCb(int32_t* remainingMs) {
    constexpr int64_t kNsPerUs = 1000;
    constexpr int64_t kUsPerMs = 1000;
    // The time is taken before the pump, so that the whole stay in it is charged to the waiter.
    const int64_t startUs = Hostinfo_MonotonicTimeNS() / kNsPerUs;
    QEVVmdb_PumpPoll(true);
    const int64_t elapsedMs = (Hostinfo_MonotonicTimeNS() / kNsPerUs - startUs) / kUsPerMs;
    // A count below 0 stays as it is. Otherwise the rest stops at 0, since a negative result would
    // turn a limit into none: with 5 ms left and 8 ms spent, -3 becomes 0. Elapsed time is rounded
    // down, so 2,700 us count as 2 ms.
    if (*remainingMs >= 0) {
        *remainingMs = static_cast<int32_t>(std::max<int64_t>(0, *remainingMs - elapsedMs));
    }
}

// With Never a context gets no wait callback. Start picks it for the context on the pumped
// adaptor, whose callbacks may themselves run inside a nested wait.
enum class Waits { Never, WithPump };

// Leaves `context` null on failure. Without a poll adaptor its callbacks never run.
VmdbError AllocCtx(std::optional<std::string_view> user, std::shared_ptr<VmdbOnPoll> poll,
                   Waits waits, std::unique_ptr<VmdbCtx>* context) {
    // The lambda lets each VMDB_TRY leave early, while the cleanup below stays in one place.
    const auto make = [&]() -> VmdbError {
        VMDB_TRY(Vmdb_AllocCtx(binding.db.get(), user, context));
        Vmdb_SetCtxParam(context->get(),
                         {.wait = waits == Waits::WithPump ? QEVVmdbWaitCb : nullptr});
        VMDB_TRY(Vmdb_SetCurrentPath(context->get(), kVmPath));
        // The adaptor comes last, when the context has its wait callback and path, so that no
        // callback is served on a context that is half set up.
        return poll == nullptr ? VMDB_SUCCESS : Vmdb_SetCtxPoll(context->get(), std::move(poll));
    };
    const VmdbError error = make();
    if (error < 0) {
        context->reset();
        QEVVmdb_LogFailure("QEVVmdbAllocCtx", error);
    }
    return error;
}

std::unique_ptr<VmdbCtx> AllocCtxOrNull(std::optional<std::string_view> user,
                                        std::shared_ptr<VmdbOnPoll> poll) {
    // AllocCtx has logged a failure already, so the caller just gets null.
    std::unique_ptr<VmdbCtx> context;
    const VmdbError error = AllocCtx(user, std::move(poll), Waits::WithPump, &context);
    return error < 0 ? nullptr : std::move(context);
}

// Only the host's configuration and the command line are loaded yet, so that a machine's own file
// can't choose who may do what with it.
VmdbError LoadSecurityPolicy(VmdbCtx* context) {
    const std::shared_ptr<VmdbStdSecPolicy> policy =
        VmdbStdSecPolicy_Create(binding.db.get(), kUser);
    VMDB_TRY(VmdbStdSecPolicy_AddSubPolicy(policy.get(), kAccessRoot));
    VMDB_TRY(VmdbStdSecPolicy_AddMount(policy.get(), kAccessRoot, "/", "/"));
    // The policy is in force from here on, before its file is read. Its adaptor is mainPoll, which
    // Start must have created by now.
    Vmdb_SetSecPolicy(binding.db.get(), policy);
    VMDB_TRY(VmdbStdSecPolicy_SetPoll(policy.get(), binding.mainPoll));

    const std::optional<std::string> path = ConfigDB_GetString(nullptr, "secpolicy.fileName");
    // Naming no file is a normal case, and the policy stays as set up above. A file that is named
    // but can't be opened makes the whole start fail.
    if (!path || path->empty()) {
        return VMDB_SUCCESS;
    }
    Warning("%s: open and parse security policy '%s'\n", "QEVVmdbInitSecPolicy", path->c_str());
    // A unique_ptr doesn't call its deleter on null, so a failed open never reaches fclose.
    const std::unique_ptr<FILE, int (*)(FILE*)> file(Posix_Fopen(*path, "r"), fclose);
    if (file == nullptr) {
        Warning("%s: could not open security policy file: %s\n", "QEVVmdbInitSecPolicy",
                path->c_str());
        return VMDB_ERROR;
    }
    // One transaction spans the whole file, so that an error halfway takes back the entries parsed
    // before it.
    VMDB_TRY(Vmdb_BeginTransaction(context));
    const VmdbError parsed =
        VmdbStdSecPolicyFile_ParseSecPolicyFile(context, file.get(), kAccessRoot);
    // The result of the abort is dropped, so that the caller learns why parsing failed.
    if (parsed < 0) {
        (void)Vmdb_EndTransaction(context, VmdbEnd::Abort);
        return parsed;
    }
    return Vmdb_EndTransaction(context, VmdbEnd::Commit);
}

// The paths are relative to the machine's root, which the context has inherited from the model.
// "present" is set last, after every other value has been written without an error.
VmdbError PublishVmInfo(VmdbCtx* context) {
    const std::string& configPath = QEVVmdb_GetConfigPath();
    VMDB_TRY(Vmdb_Set(context, "status", "running"));
    VMDB_TRY(Vmdb_Set(context, "cfgPath", configPath));
    // The node is written only when the file isn't writable. Otherwise it is left alone, not set
    // to false.
    if (Posix_Access(configPath, W_OK) != 0) {
        VMDB_TRY(Vmdb_SetBool(context, "qev/readOnlyCfg", true));
    }
    VMDB_TRY(Vmdb_Set(context, "qev/type", "cx"));
    VMDB_TRY(Vmdb_SetInt(context, "qev/pid", getpid()));
    VMDB_TRY(Vmdb_SetBool(context, "qev/snapshot/powerOffActionEnabled", false));
    return Vmdb_SetBool(context, "present", true);
}

// Runs one step with a context of its own.
VmdbError WithCtx(const char* name, VmdbError (*step)(VmdbCtx*)) {
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    // Without a context the step doesn't run, and the caller gets VMDB_ERROR.
    const VmdbError error = context == nullptr ? VMDB_ERROR : step(context.get());
    if (error < 0) {
        QEVVmdb_LogFailure(name, error);
    }
    return error;
}

// The order matters: the schema comes before any context, the model before WithCtx, which clones
// it, and mainPoll before the security policy, which uses it. Both callback sets are registered
// before the machine is shown as present. The first error ends the start and leaves the rest of
// the binding empty; QEVVmdb_Init then clears what there is.
VmdbError Start() {
    // The result is kept in the binding, so that QEVVmdb_Exit undoes the socket directory only if
    // it was set up.
    binding.hasSocketDir = CnxUnix_InitSocketDir();
    if (!binding.hasSocketDir) {
        return VMDB_ERROR;
    }
    binding.mainPoll = VmdbOnPoll_CreateForClass(PollMaskMain | PollMaskPaused);
    binding.db = Vmdb_AllocDb();
    VMDB_TRY(VmdbSchema_Run(binding.db.get(), VmSchema_Declare));
    // The model needs no adaptor, as it has no callbacks and serves only as the pattern for
    // clones.
    VMDB_TRY(AllocCtx(kUser, nullptr, Waits::WithPump, &binding.model));
    VMDB_TRY(WithCtx("QEVVmdbInitSecPolicy", LoadSecurityPolicy));
    VMDB_TRY(AllocCtx(kUser, binding.mainPoll, Waits::WithPump, &binding.requests));
    VMDB_TRY(QEVVmdbCb_RegisterEarlyCallbacks(binding.requests.get()));
    binding.pumpedPoll = VmdbOnPoll_CreateForClass(PollMaskMainThread);
    VMDB_TRY(AllocCtx(kUser, binding.pumpedPoll, Waits::Never, &binding.pumped));
    VMDB_TRY(QEVVmdbCb_RegisterOBCallbacks(binding.pumped.get()));
    VMDB_TRY(AllocCtx(kGuestToolsUser, nullptr, Waits::WithPump, &binding.guest));
    return WithCtx("QEVVmdbInitVmInfo", PublishVmInfo);
}

// Also clears up after a start that failed halfway, so any member may still be null. A second call
// finds an empty binding and leaves the socket directory alone.
void QEVVmdb_Exit() {
    // Copied first, because assigning the empty binding below clears the flag.
    const bool hasSocketDir = binding.hasSocketDir;
    binding.guest.reset();
    binding.pumped.reset();
    binding.requests.reset();
    binding = Binding();
    if (hasSocketDir) {
        CnxUnix_ExitSocketDir();
    }
}

bool QEVVmdb_Init() {
    const VmdbError error = Start();
    if (error < 0) {
        Log("%s Failed: ret = %s\n", __func__, Vmdb_GetErrorText(error));
        QEVVmdb_Exit();
    }
    return error >= 0;
}

}  // namespace

VmdbDb* QEVVmdb_GetDb() { return binding.db.get(); }
VmdbCtx* QEVVmdb_GetRequestCtx() { return binding.requests.get(); }
VmdbCtx* QEVVmdb_GetGuestCtx() { return binding.guest.get(); }
std::shared_ptr<VmdbOnPoll> QEVVmdb_GetPumpedPoll() { return binding.pumpedPoll; }

std::string QEVVmdb_GetVmPath() { return kVmPath; }

std::unique_ptr<VmdbCtx> QEVVmdb_AllocCtx() {
    std::unique_ptr<VmdbCtx> context;
    // Before the start and after the exit there is no model, and callers get null and a line in
    // the log. A clone takes over user, wait callback and path, but no adaptor.
    const VmdbError error =
        binding.model == nullptr
            ? VMDB_BAD_ARGUMENT
            : Vmdb_CloneCtx(binding.model.get(),
                            VMDB_CLONE_USER | VMDB_CLONE_PARAMS | VMDB_CLONE_PATH, &context);
    if (error < 0) {
        QEVVmdb_LogFailure("QEVVmdbAllocCtx", error);
    }
    return context;
}
// Unlike a clone of the model, this context is attached to mainPoll, so callbacks registered on it
// do run.
std::unique_ptr<VmdbCtx> QEVVmdb_AllocCtxWithCallbacks() {
    return AllocCtxOrNull(kUser, binding.mainPoll);
}
std::unique_ptr<VmdbCtx> QEVVmdb_AllocCtxForUser(std::optional<std::string_view> user) {
    return AllocCtxOrNull(user, binding.mainPoll);
}

void QEVVmdb_PumpPoll(bool wait) {
    if (wait) {
        Poll_Loop(false, nullptr, PollClassPump);
    } else {
        // A timeout of 0 handles what is ready and returns without waiting.
        Poll_LoopTimeout(false, nullptr, PollClassPump, 0);
    }
}

// Each attempt uses a new context and calls `write` again, up to ten times in all. So `write`
// should change nothing but the tree, or be able to bear being repeated.
bool QEVVmdb_Publish(const char* name, const std::function<VmdbError(VmdbCtx*)>& write) {
    constexpr int kAttempts = 10;
    // Starting as stale gets the loop into its first round. Any other result, good or bad, ends
    // it.
    VmdbError error = VMDB_STALE;
    for (int attempt = 0; attempt < kAttempts && error == VMDB_STALE; attempt++) {
        const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
        error = context == nullptr ? VMDB_ERROR : Vmdb_BeginTransaction(context.get());
        if (error >= 0) {
            error = write(context.get());
            const VmdbError ended =
                Vmdb_EndTransaction(context.get(), error < 0 ? VmdbEnd::Abort : VmdbEnd::Commit);
            // The error of `write` goes before that of ending the transaction. If `write` succeeds
            // but the commit is stale, `ended` brings on the next attempt.
            error = error < 0 ? error : ended;
        }
    }
    if (error < 0) {
        QEVVmdb_LogFailure(name, error);
    }
    return error >= 0;
}

VmdbError QEVVmdb_Increment(VmdbCtx* context, const std::string& path) {
    int32_t number;
    VMDB_TRY(Vmdb_GetInt(context, path, &number));
    // The sum is unsigned, because signed overflow is undefined: 2147483647 wraps to -2147483648
    // and counting goes on.
    return Vmdb_SetInt(context, path, static_cast<int32_t>(static_cast<uint32_t>(number) + 1));
}

VmdbError QEVVmdb_CountConfigChange(VmdbCtx* context) {
    return QEVVmdb_Increment(context, kConfigGeneration);
}

void QEVVmdb_EnableIdleExit() { enableIdleExit = true; }

void QEVVmdb_LogFailure(const char* name, VmdbError error) {
    Log("%s failed: ret = %s\n", name, Vmdb_GetErrorText(error));
}

void QEVVmdb_Require(const char* name, VmdbError error) {
    if (error < 0) {
        Panic("%s failed: ret = %s\n", name, Vmdb_GetErrorText(error));
    }
}

bool QEVVmdb_LateInit() {
    QEVVmdb_LoadConfig();
    // The machine may be suspended, which only its configuration tells.
    QEVVmdb_ChangeStateCallback(static_cast<int>(AppStateVariable::Power), APPSTATE_POWERED_OFF);
    VmdbCtx* const context = binding.requests.get();
    // Clients tell by this number whether they have seen the newest configuration.
    const auto generation = static_cast<int32_t>(time(nullptr));
    // Starting from the clock keeps the numbers of successive processes apart: one that starts at
    // 1000 and counts 3 changes ends at 1003, while one started 60 seconds later begins at 1060. A
    // failure here is only logged, and the start goes on.
    if (Vmdb_SetCurrentPath(context, kVmPath) < 0 ||
        Vmdb_SetInt(context, kConfigGeneration, generation) < 0) {
        Log("%s: the configuration has no generation number.\n", __func__);
    }
    // Connections are accepted unless the setting says no. When it does, nothing listens and the
    // result is still true.
    if (ConfigDB_GetBool(true, "qev.acceptConnections") && !QEVVmdb_ListenForClients()) {
        Log("%s: failed to register vmdb listener\n", __func__);
        return false;
    }
    return true;
}

// The row is how the two functions above are reached from outside. Its number is part of the
// symbol initRow3, by which the benchmark starts the tree.
INIT_ROW(3, "QEVVmdb", QEVVmdb_Init, QEVVmdb_Exit);
