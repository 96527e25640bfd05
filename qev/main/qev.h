// The process and its power cycle: what others ask of it, and what it tells them.
//
// The main thread waits until the machine is to be powered on, powers it on, runs its poll loop
// until the virtual CPUs have stopped, and powers it off. Requests only say what is wanted; the
// main thread acts on them when it is back in its loop. They are made on the main thread unless
// they say otherwise.
//
// What the machine is doing is known in qev/main/powerCycle.h, and goes to the management clients
// through qev/main/appState.h. Its record is defined in qev/main/vm.h.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

// --- The process ---

// Written by the main thread, read by any.
struct QEVState {
    std::atomic<bool> poweredOn;         // a machine exists, from power-on to power-off
    std::atomic<bool> powerOnRequested;  // until the power-on begins
    std::atomic<bool> exiting;           // clients are answered, and nothing begins any more
    std::atomic<bool> configCheckFailed;
    std::atomic<bool> startPaused;           // the next power-on leaves the virtual CPUs paused
    std::atomic<bool> toolsSoftPowerOn;      // the guest's power-on scripts run after the power-on
    std::atomic<uint32_t> configGeneration;  // counts configurations that clients have pushed
};
extern QEVState qevState;

// Once set the process ends as soon as it waits for a power-on. Nothing clears it: a process
// normally serves one power cycle.
extern std::atomic<bool> enableIdleExit;

// Runs the machine's power cycles until the process ends. Called once, by main.
[[noreturn]] void QEV_Run();

// Ends the process in good order: answers all that clients have asked, and ends the modules of the
// init table and then the libraries, in reverse order of their start. Main thread, outside
// power-on, the running machine and the requests of clients.
[[noreturn]] void QEVExit(int status);
// The same for a start that failed: a client that waits for the machine is told first.
[[noreturn]] void QEVBootstrapFailExit(int status);

// --- Requests ---

void QEVRequestPowerOn();
// Without a machine the process ends. Also on a virtual CPU's thread that holds the VM lock.
bool QEVRequestPowerOff();
// Resets the devices and virtual CPUs, or powers the machine off and on where that doesn't suffice.
// False when the machine isn't running.
bool QEVRequestReset();
// Powers the machine off and on, to resume from the state that has just been saved. False when it
// has been powered off meanwhile, and doesn't come back.
bool QEVRequestResume();
// Powers off and goes back to a snapshot. False, with a line in the log, when the machine isn't
// running.
bool QEVRequestRevert(uint32_t snapshotUid);

// `error` is 0 on success.
using QEVSuspendDoneFn = void (*)(void* data, int error);
// `done` may be null. Any thread.
void QEVRequestSuspend(QEVSuspendDoneFn done, void* data);

// Requests that the guest's tools carry out. False when the machine isn't in the state for it, or
// the tools refuse; `done` (may be null) is called once otherwise.
using QEVSoftDoneFn = void (*)(bool ok, void* data);
bool QEV_SoftHalt(QEVSoftDoneFn done, void* data);
bool QEV_SoftReboot(QEVSoftDoneFn done, void* data);
bool QEV_SoftSuspend(QEVSoftDoneFn done, void* data);
// These power the machine on, too.
bool QEV_SoftResume(QEVSoftDoneFn done, void* data);
bool QEV_SoftPowerOn(QEVSoftDoneFn done, void* data);

// Keeps every virtual CPU out of guest code from a call with true to one with false; counted. Does
// nothing without a machine. `name` is the caller's, for debugging. Any thread.
void QEV_StopVCPUs(bool stop, const char* name);

// The next power-off doesn't record that the machine was shut down cleanly: its state lives on
// elsewhere.
void QEVSkipCleanShutdown();

// Lets the main loop look at once at what has changed; it does so every second by itself. The
// requests above do it. Any thread.
void QEV_WakeMainLoop();

// --- Events of the machine ---

// The guest runs, for the first time or again after a resume. `report` tells the automation
// clients, too. Takes the VM lock.
void QEV_ReportPoweredOn(bool report);

// --- Facts ---

int32_t QEV_GetVMId();  // -1 without a machine

struct QEVProductInfo {
    std::string name;
    std::string version;
    std::string build;     // "build-00001"
    int32_t platform = 1;  // the host's kind: Linux
};
QEVProductInfo QEV_GetProductInfo();
int QEV_GetProcessType();  // 4: runs on a general-purpose host

// The virtual CPU that the calling thread runs; -1 on every other thread.
void QEV_SetCurrentVCPU(int vcpu);
int QEV_GetCurrentVCPU();

// The thread that runs main.
extern uint64_t qevThreadID;

// --- Services ---

// Puts three descriptors in the place of the standard ones; fd0 -1 puts /dev/null there. False
// without a machine, and when the host refuses.
bool QEVRedirectStdio(int fd0, int fd1, int fd2);
// A descriptor of this program's own file, for its sections; -1 on failure. The caller closes it.
int QEV_OpenOwnExecutable();
void QEVSetMKSFlag(bool on);

// Locks a page of the process's memory into the host's memory and returns 0 and its machine page
// number. Tries again every second while the host is short of memory and asks the user from the
// sixth time on; the host's error (-10009 to -10001) when he gives up. Any thread; blocks.
[[nodiscard]] int QEV_LockPage(const void* page, bool newRequest, uint64_t* machinePage);
// The waiting that QEV_LockPage does between its attempts, for callers that lock pages themselves.
// `refusals` counts how often in a row the host has refused. False when the user gives up. The
// caller holds no lock that the main thread may need.
[[nodiscard]] bool QEV_WaitForHostMemory(int refusals);
