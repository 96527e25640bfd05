// The main thread after start-up: waiting, power-on, the running machine, power-off, and again.
#include "qev/main/qev.h"

#include <string>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/productState/productState.h"
#include "lib/sig/sig.h"
#include "lib/snapshot/snapshotError.h"
#include "lib/thread/vthread.h"
#include "lib/user/msg.h"
#include "qev/calls/automation.h"
#include "qev/calls/graphics.h"
#include "qev/calls/screen.h"
#include "qev/calls/vcpus.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/checkpoint/migrate.h"
#include "qev/checkpoint/restore.h"
#include "qev/checkpoint/snapshotQEV.h"
#include "qev/main/appState.h"
#include "qev/main/commandLine.h"
#include "qev/main/config/atPowerOn.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configParams.h"
#include "qev/main/device/device.h"
#include "qev/main/device/hotPlug.h"
#include "qev/main/host/host.h"
#include "qev/main/host/iopl.h"
#include "qev/main/moduleTable.h"
#include "qev/main/pollQEV.h"
#include "qev/main/powerCycleInt.h"
#include "qev/main/qevInt.h"
#include "qev/main/restart.h"
#include "qev/main/vm.h"
#include "qev/main/vui.h"
#include "qev/operations/operations.h"
#include "qev/zorad/hotPlugManager.h"
#include "qev/zorad/zoradBootstrap.h"

VM* theCurrentVM = nullptr;
std::atomic<bool> enableIdleExit = false;

namespace {

constexpr int kBoostedPriority = -10;
constexpr int64_t kMaxIdleSeconds = 2147;  // in microseconds, a signed 32-bit number

// --- Waiting ---

// One pass of the poll loop. The caller looks at what is wanted right before: what changes from
// then on ends the pass.
void ServeOnce(int pollClass) {
    Poll_Loop(false, &mainLoopExit, pollClass);
    mainLoopExit = false;
}

// Nobody has asked for a power-on in time: WaitForPowerOnRequest ends the process.
void QEVInitialIdleTimeout(void*) {
    if (!enableIdleExit.exchange(true)) {
        Log("Startup idle check: VM was idle.\n");
    }
    if (!qevState.powerOnRequested && VUINoConnection(false)) {
        Log("%s: no more client connections. Exiting.\n", __func__);
    }
    QEV_WakeMainLoop();
}

void StartIdleTimer() {
    int64_t seconds = ConfigDB_GetInt64(300, "qev.idleTimeout.delaySecs");
    if (seconds < 0 || seconds > kMaxIdleSeconds) {
        seconds = kMaxIdleSeconds;
    }
    VERIFY(Poll_Callback(PollMaskMain, 0, QEVInitialIdleTimeout, nullptr, PollRTime,
                         seconds * 1'000'000, nullptr) == PollSuccess);
}

void WaitForPowerOnRequest() {
    while (!qevState.powerOnRequested || PowerCycle_IsPowerOffAwaited()) {
        if (enableIdleExit || PowerCycle_IsPowerOffAwaited()) {
            Log("QEV idle exit\n");
            QEVExit(0);
        }
        ServeOnce(PollClassMain);
    }
}

// The state's change reaches the clients with the passes around it.
void AnnouncePoweredOff() {
    Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
    AppState_Set(AppStateVariable::Power, APPSTATE_POWERED_OFF);
    Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
}

// --- Power-on ---

// The user interface and this program belong together.
bool CheckUIBuild() {
    const uint32_t own = ProductState_GetProgramBuildNumber();
    const bool given = MainProductStateHas(PRODUCT_STATE_BUILD_NUMBER);
    const uint32_t ui = given ? ProductState_GetBuildNumber() : UINT32_MAX;
    Log("%s: QEV build %d, UI build %d\n", "QEV_PowerOn", static_cast<int>(own),
        static_cast<int>(ui));
    constexpr char kSkipKey[] = "qev.noUIBuildNumberCheck";
    if (!MainIsUIConnected() || ConfigDB_GetBool(false, kSkipKey) || ui == own) {
        return true;
    }
    if (!given) {
        Warning(
            "QEV build %u doesn't match UI (no build number set, version %s).  Failing "
            "power-on operation. Use %s to skip this check.\n",
            own, ProductState_GetVersion(), kSkipKey);
    } else if (ui == 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.main.versionMismatchAddendum)QEV build %u does not match UI build %u. "
            "Use %s to skip this check.\n",
            own, ui, kSkipKey);
    } else {
        Warning("QEV build %u does not match UI build %u. Use %s to skip this check.\n", own, ui,
                kSkipKey);
    }
    Msg_AppendAndPost(
        MsgSeverity::Error,
        "@&!*@*@(msg.main.versionMismatch)You have started %s with an out-of-date copy of the "
        "application. %s cannot power on virtual machines using this copy (version %s). To power "
        "on this virtual machine, run %s from the default location.",
        ProductState_GetName(), ProductState_GetName(), ProductState_GetVersion(),
        ProductState_GetName());
    return false;
}

bool CheckNesting() {
    if (ConfigDB_GetBool(false, "qev.allowNested")) {
        return true;
    }
    if (IOPL_HasOwnBackdoor() && !IOPL_SupportsNestedVMs()) {
        Msg_AppendAndPost(
            MsgSeverity::Error,
            "@&!*@*@(msg.qev.nestedMisconfiguredOuterVM)Running %s in a virtual machine requires "
            "the outer virtual machine to be configured for running a Zorvan ZUL guest operating "
            "system. You cannot power on a virtual machine until the outer virtual machine is "
            "reconfigured.",
            ProductState_GetName());
        return false;
    }
    return !IOPL_InHypervisor() ||
           Msg_Hint(MsgHintType::OkCancel,
                    "@&!*@*@(msg.qev.nestedVM)Running %s in a virtual machine will result in "
                    "degraded performance. Do you want to continue?",
                    ProductState_GetName()) != MsgHintAnswer::Cancel;
}

bool CheckWorkingDirectory() {
    const std::string directory = ConfigDB_GetString("", "workingDir").value_or("");
    if (directory.empty() || File_IsDirectory(directory)) {
        return true;
    }
    Msg_AppendAndPost(
        MsgSeverity::Error,
        "@&!*@*@(msg.qev.badWorkingDir)This virtual machine cannot be powered on because its "
        "working directory is not valid. Use the configuration editor to set a valid working "
        "directory, and then try again.\n");
    return false;
}

void WriteCleanShutdown(bool clean) {
    const RecLockScope lock(VM_GetLock());
    ConfigDB_SetBool(clean, "cleanShutdown");
    if (!clean) {
        ConfigDB_SetBool(false, "softPowerOff");
        ConfigDB_Unset("cleanShutdown.overriden");
    }
    // Changes that couldn't be saved earlier are still there, and this is their last chance.
    if (!ConfigDB_WriteConfig() && clean) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.config.notSaved)The configuration file \"%s\" could not be "
                          "saved. Changes to it are lost; the log file tells why.\n",
                          ConfigDB_GetConfigFilePath().value_or("").c_str());
    }
}

void DestroyVM() {
    PollQEV_PowerOff();
    Zorad_StopListen();
    DevicesPowerOffAll();
    delete theCurrentVM;
    theCurrentVM = nullptr;
    qevState.poweredOn = false;
}

bool PowerOnMachine() {
    PowerCycleStartVM();
    qevState.poweredOn = true;
    AppState_Set(AppStateVariable::Power, APPSTATE_POWERING_ON);
    PollQEV_PowerOn();
    if (Checkpoint_StartsAfresh()) {
        ConfigDB_ApplyAtPowerOn();  // before a module reads its settings
    }
    const bool ok = ModuleTable_PowerOn();
    Log("%s: ModuleTable_PowerOn = %d\n", "QEV_PowerOn", ok);
    return ok && Checkpoint_FinishPowerOn();
}

// A device that was added to the running machine must not take it down, nor must a setting that a
// client has changed: true when it can resume without.
bool GiveUpChanges() {
    const RecLockScope lock(VM_GetLock());
    return (Devices_GiveUpHotPlug() || ConfigParams_TakeBackChanges()) && Checkpoint_ResumeAgain();
}

// False when no machine came up; the user has been told why.
bool QEV_PowerOn() {
    Warning("PowerOn\n");
    enableIdleExit = true;
    const bool restarts = PowerCycle_IsRestarting();
    PowerCycleMove(PowerEvent::PowerOn);
    Sig_SetEndWhenOverdue(false);
    // A restart must not lose a running machine to a client that has connected meanwhile, nor ask
    // again what its user has agreed to. Hot plug restarts it, too.
    if ((restarts || (CheckUIBuild() && CheckNesting())) && CheckWorkingDirectory()) {
        Host_PlaceProcess();
        VUIPublishConfig();
        if ((restarts || !PowerCycle_IsPowerOffAwaited()) && PowerOnMachine()) {
            ConfigParams_KeepChanges();
            WriteCleanShutdown(false);
            if (restarts) {
                VMAutomation_ReportResetPowerOn();
            }
            return true;
        }
        if (PowerCycle_IsResuming() && GiveUpChanges()) {
            PowerCycleStopVM();
            while (theCurrentVM->stopCount > 0) {  // the next machine's guest is to run
                QEV_StopVCPUs(false, __func__);
            }
            DestroyVM();
            return QEV_PowerOn();
        }
        Zorad_FailHotPlugRequest();
    }
    // A power-off that waits has what it wants: it may have answered a question by "Cancel".
    const bool isCancelled = !restarts && VUI_IsEndingForPowerOff();
    if (isCancelled) {
        QEVRequestPowerOff();
    }
    PowerCycleMove(PowerEvent::Fail);
    // Modules leave their reasons pending.
    if (isCancelled) {
        Msg_Reset(true);
    } else if (Msg_HasPending()) {
        Msg_Post(MsgSeverity::Error);
    }
    Migrate_FailEarlyPowerOn();
    if (theCurrentVM != nullptr) {
        PowerCycleStopVM();
        DestroyVM();
    }
    AppState_Set(AppStateVariable::Power, APPSTATE_POWERED_OFF);
    VMAutomation_ReportPowerOpFinished(static_cast<int>(AppStateVariable::Power),
                                       APPSTATE_POWERED_OFF, false, 0);
    return false;
}

// --- The running machine ---

int PollClassForNow() {
    if (Checkpoint_GetMode() != CHECKPOINT_MODE_IDLE) {
        return PollClassCheckpoint;
    }
    return theCurrentVM->stopCount > 0 ? PollClassPaused : PollClassMain;
}

// Others wait for it from the request until the guest runs again.
OperationTicket restart;

// Operations hear of the end while their devices are still there.
void EndOperations() {
    if (PowerCycle_IsRestarting()) {
        restart = Operations_Enter({.operation = Operation::Restart, .spansRestart = true});
        return;
    }
    Sig_SetEndWhenOverdue(true);
    const int checkpoint = AppState_Get(AppStateVariable::Checkpoint);
    Operations_End(checkpoint == APPSTATE_SUSPENDED ? OperationEnd::Suspended
                                                    : OperationEnd::PoweredOff);
}

// The guest runs, or there won't be one: those who have waited for that go on.
void EndWaiting() {
    restart = {};
    Restart_DropKept();
    Zorad_EndRestart();
    QEVCarryOutLater();
}

void ServeUntilVCPUsStop() {
    VM* vm = theCurrentVM;
    bool guestRuns = false;
    bool stopping = false;
    while (MonitorLoop_VCPUsRunning()) {
        if (!guestRuns && PowerCycle_GetState().phase == PowerPhase::On) {
            guestRuns = true;
            EndWaiting();
        }
        if (Checkpoint_TakeStunRequest()) {
            const RecLockScope lock(vm->vmLock);
            CptVCPU_RequestState(CHECKPOINT_MODE_STUNNING);
        }
        if (!stopping && !PowerCycle_IsRunning()) {
            const RecLockScope lock(vm->vmLock);
            EndOperations();
            Log("Stopping VCPU threads...\n");
            MonitorLoop_StopVCPUs();
            stopping = true;
        }
        ServeOnce(PollClassForNow());
    }
}

void RunMachine() {
    PowerCycleMove(PowerEvent::Run);
    qevState.startPaused = false;
    MonitorLoop_StartVCPU0();
    const bool boosted = !ConfigDB_GetBool(false, "qev.noPriorityBoost") &&
                         VThread_SetSchedPriority(kBoostedPriority);
    ServeUntilVCPUsStop();
    if (boosted) {
        VThread_SetSchedPriority(0);
    }
    MonitorLoop_DestroyVCPUThreads();
    Checkpoint_FinishLazy(false, !PowerCycle_IsMoreToCome());
    SVGAThread_Stop();
    MKSThread_Stop();
}

// Returns the state that the machine was in.
VMRunState PowerOff() {
    PowerCycleMove(PowerEvent::Stop);
    const VMRunState state = PowerCycleStopVM();
    const bool isFollowed = theCurrentVM->restartPending;
    DestroyVM();
    const bool skipCleanShutdown = std::exchange(powerCycleWishes.skipCleanShutdown, false);
    if (!isFollowed && !skipCleanShutdown) {
        WriteCleanShutdown(true);
    }
    AnnouncePoweredOff();
    return state;
}

void Revert() {
    const uint32_t uid = powerCycleWishes.revertUid;
    if (const SnapshotError error = SnapshotQEV_Revert(uid); error.Failed()) {
        Panic("Revert to snapshot %u failed.\n%s.\n", uid, Snapshot_Err2String(error));
    }
    Log("Revert to snapshot %u succeeded.\n", uid);
    powerCycleWishes.revertUid = 0;
    PowerCycleMove(PowerEvent::Reverted);
    // Another process runs it.
    VMAutomation_ReportPowerOpFinished(static_cast<int>(AppStateVariable::Power),
                                       APPSTATE_POWERED_OFF, false, 0);
}

}  // namespace

void QEV_Run() {
    if (!qevState.powerOnRequested) {
        StartIdleTimer();
    }
    for (;;) {
        if (!PowerCycle_IsRestarting()) {
            WaitForPowerOnRequest();
        }
        Poll_CallbackRemove(PollMaskMain, 0, QEVInitialIdleTimeout, nullptr, PollRTime);
        qevState.powerOnRequested = false;
        if (!QEV_PowerOn()) {
            const bool isCancelled = PowerCycle_IsPowerOffAwaited();
            PowerCycleMove(PowerEvent::Stop);  // the reasons have been read
            Operations_Forget();
            EndWaiting();
            AnnouncePoweredOff();
            QEVExit(isCancelled ? 0 : 1);
        }
        if (theCurrentVM->runState == VM_NO_START) {
            PowerCycleMove(PowerEvent::NoStart);
        } else {
            RunMachine();
        }
        const VMRunState state = PowerOff();
        if (PowerCycle_IsRestarting()) {
            Operations_Restart();
        } else {
            Operations_Forget();
            EndWaiting();
        }
        switch (state) {
            case VM_RESET_REQUESTED:
            case VM_POWER_OFF_REQUESTED:
                break;
            case VM_NO_START:
                QEVExit(0);
            case VM_REVERT_REQUESTED:
                Revert();
                break;
            default:
                Warning("VM state is %d\n", state);
                NOT_IMPLEMENTED();
        }
    }
}
