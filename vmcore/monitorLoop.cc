#include "vmcore/monitorLoop.h"

#include <atomic>
#include <cerrno>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/misc/encoding/url.h"
#include "lib/misc/err.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/thread/vthread.h"
#include "lib/user/msg.h"
#include "qev/calls/monitorCore.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/checkpoint/migrate.h"
#include "qev/main/device/device.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/dump/coreDump.h"
#include "vmcore/dump/monitorPanic.h"
#include "vmcore/intr/intr.h"
#include "vmcore/loader/monitorImage.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/monitorAction.h"
#include "vmcore/sharedArea.h"
#include "vmcore/sharedState.h"
#include "vmcore/userCalls.h"

namespace {

struct MonitorLoop : Device {
    explicit MonitorLoop(int numVCPUs);

    std::atomic<int32_t> running = 0;  // threads that have been started and haven't ended
    std::atomic<bool> coreDumpOnPanic = true;
    std::vector<VThreadID> threads;  // by virtual CPU; 0 until it is started
};
std::atomic<MonitorLoop*> monitorLoop = nullptr;

// ---- Pausing -----------------------------------------------------------------------------------
//
// The count moves into the shared area when the monitor's actions are there to tell of it.

std::atomic<int32_t> earlyPauseCount = 0;
std::atomic<std::atomic<int32_t>*> pauseCount = &earlyPauseCount;
std::atomic<std::atomic<uint8_t>*> monPaused = nullptr;  // the shared flag: the monitor's

// The first pause, or the last one ends.
void TellMonitor(bool pause) {
    std::atomic<uint8_t>* const paused = monPaused;
    const bool isStarting = PowerCycle_IsStarting();
    if (paused == nullptr || PowerCycle_HasStopped()) {
        return;
    }
    MonitorAction_Raise(MONITOR_ACTION_PAUSE, MonitorAction_TargetVCPU());
    if (isStarting) {
        *paused = pause;  // no virtual CPU runs that would do it
    }
}

bool PowerOnLate() {
    auto* const paused = kSharedPaused.Get();
    auto* const count = kSharedPauseCount.Get();
    pauseCount = count;
    *count += earlyPauseCount.exchange(0);
    monPaused = paused;
    if (*count > 0) {
        TellMonitor(true);
    }
    return true;
}
POWERON_ROW(61, "MonitorLoopLate", PowerOnLate, nullptr);

// ---- The machine in vmmon ------------------------------------------------------------------

void PowerOff(Device* device) {
    monPaused = nullptr;
    pauseCount = &earlyPauseCount;
    earlyPauseCount = 0;
    // A process that takes the machine over goes on with it.
    if (!Migrate_IsSource() || Migrate_GetMigrationType() != MIGRATION_FSR) {
        VMMon_ReleaseVM();
    }
    monitorLoop = nullptr;
    theCurrentVM->id = 0;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kOps = {
    .powerOff = PowerOff,
};

MonitorLoop::MonitorLoop(int numVCPUs)
    : Device("MonitorLoop", &kOps), threads(static_cast<size_t>(numVCPUs)) {}

bool MonitorLoop_PowerOn() {
    const std::string parameters = VMLoader_ReadBlobSection(".host_params").value_or("");
    const int id = VMMon_CreateVM(parameters, Intr_GetConfiguredApicIds());
    const int error = errno;
    if (id <= 0) {
        theCurrentVM->id = 0;
        if (id == 0) {
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.monitorLoop.createVMTooMany)Cannot power on virtual "
                              "machine: Too many virtual machines.\n");
        } else {
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.monitorLoop.createVMFailed.hosted)Failed to allocate "
                              "kernel virtual machine structure: %s.\n",
                              Err_ErrnoToString(error));
        }
        return false;
    }
    theCurrentVM->id = id;
    auto* const device = new MonitorLoop(theCurrentVM->numVCPUs);
    device->coreDumpOnPanic = ConfigDB_GetBool(true, "panic.monitorCoreDump");
    numVCPUsInVMM = 0;
    monitorLoop = device;
    Device_Register(device);
    return true;
}
POWERON_ROW(23, "MonitorLoop", MonitorLoop_PowerOn, nullptr);

// ---- Threads -----------------------------------------------------------------------------------

void RunVCPU(void* data) {
    const int vcpu = static_cast<int>(reinterpret_cast<intptr_t>(data));
    *SharedArea_GetPerVCPU<uint64_t>(vcpu, "vthreadCurID") = VThread_CurID();
    QEV_SetCurrentVCPU(vcpu);
    PhysMem_RegisterThread();
    Monitor_RunVCPU(vcpu);
    PhysMem_UnregisterThread();
    QEV_SetCurrentVCPU(-1);
    if (--monitorLoop.load()->running == 0) {
        QEV_WakeMainLoop();
    }
}

void MonitorLoop_StartVCPUThread(int vcpu) {
    MonitorLoop* const loop = monitorLoop;
    loop->running++;
    const auto* const name = *kSharedThreadName.Get(vcpu);
    if (!VThread_CreateThread(RunVCPU, reinterpret_cast<void*>(intptr_t{vcpu}), name,
                              &loop->threads[static_cast<size_t>(vcpu)])) {
        loop->running--;
        Panic("Cannot start VCPU thread %d\n", vcpu);
    }
}

void StartOtherVCPUs(UserCallBlock*) {
    for (int vcpu = 1; vcpu < theCurrentVM->numVCPUs; vcpu++) {
        MonitorLoop_StartVCPUThread(vcpu);
    }
}
USER_CALL(USERCALL_START_OTHERS, UserCallVMLock::Free, StartOtherVCPUs);

void ReportStarted(UserCallBlock*) {
    Devices_PostPowerOn();
    Devices_ZoradRefreshAll();
    if (Checkpoint_GetMode() != CHECKPOINT_MODE_RESTORING) {
        QEV_ReportPoweredOn(true);
    }
}
USER_CALL(USERCALL_STARTED, UserCallVMLock::Held, ReportStarted);

}  // namespace

void MonitorLoop_StartVCPU0() { MonitorLoop_StartVCPUThread(0); }

bool MonitorLoop_VCPUsRunning() {
    const MonitorLoop* const loop = monitorLoop;
    return loop != nullptr && loop->running != 0;
}

void MonitorLoop_StopVCPUs() {
    MonitorLoop_Pause(true);
    Checkpoint_FinishLazy(false, !PowerCycle_IsMoreToCome());
    MonitorAction_RequestExit();
}

void MonitorLoop_DestroyVCPUThreads() {
    for (VThreadID& thread : monitorLoop.load()->threads) {
        if (thread != 0) {
            VThread_DestroyThread(std::exchange(thread, 0));
        }
    }
}

void MonitorLoop_Pause(bool pause) {
    if (theCurrentVM == nullptr || theCurrentVM->numVCPUs == 0) {
        return;
    }
    std::atomic<int32_t>& count = *pauseCount;
    const int32_t before = pause ? count++ : count--;
    if (before == (pause ? 0 : 1)) {
        TellMonitor(pause);
    }
}

bool MonitorLoop_IsPauseRequested() { return *pauseCount.load() > 0; }

bool MonitorLoop_IsPaused() {
    const std::atomic<uint8_t>* const paused = monPaused;
    return paused != nullptr && *paused != 0 && MonitorLoop_IsPauseRequested();
}

void MonitorLoop_SetCoreDumpOnPanic(bool on) {
    if (MonitorLoop* const loop = monitorLoop; loop != nullptr) {
        loop->coreDumpOnPanic = on;
    }
}

void MonitorLoop_DumpCore(bool panic) {
    const MonitorLoop* const loop = monitorLoop;
    std::string path;
    if (loop != nullptr && loop->coreDumpOnPanic && CoreDump(&path, panic)) {
        URL_SetParamValue(URLParam::CoreLocation, path.c_str());
    }
}
