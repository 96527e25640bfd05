// What the monitor reports of itself: failures, log lines, and the loop that runs it.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

struct MonitorRegisterBlock;

// Runs a virtual CPU on the calling thread until its monitor ends that. Failures of the monitor end
// the process.
void Monitor_RunVCPU(int vcpu);

// A check of the monitor that failed, by its address: "vcpu-0:ASSERT path:line". On the thread of a
// virtual CPU, from the power-on of "MonitorLog" to its power-off.
std::string Monitor_FormatAssert(uint64_t address);

// Takes the calling virtual CPU out of service after a failure of the monitor. The first one that
// comes here with a recorded failure reports it and ends the process; the others never return.
// Returns only to a virtual CPU that has been here before.
void Monitor_PanicExit();

// The registers with which a virtual CPU left the monitor, and the last of them; zeros when they
// can't be had, which is logged. Any thread.
uint64_t Monitor_GetVCPUContext(int vcpu, MonitorRegisterBlock* registers);

// The failure was asked for: no core dumps.
bool Monitor_IsQuickExit();

// Virtual CPU threads that are inside vmmon's run request.
extern std::atomic<int32_t> numVCPUsInVMM;
// A panic of the monitor also dumps the guest.
extern std::atomic<bool> monGuestDumpOnPanic;
