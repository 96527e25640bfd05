// What the process asks of the machine's core, which defines it: the headers of vmcore/ that are
// named here have the rest. Main thread, unless said otherwise.
#pragma once

#include <cstdint>
#include <span>

struct MXUserRecLock;

// ---- The threads of the virtual CPUs: monitorLoop.h --------------------------------------------

// Starts the thread of the first virtual CPU, whose monitor has the others started. A thread that
// the host refuses ends the process.
void MonitorLoop_StartVCPU0();
// A thread still runs. The last one to end wakes the main loop (QEV_WakeMainLoop). Any thread.
bool MonitorLoop_VCPUsRunning();
// Lets the threads come to their end. With the VM lock held.
void MonitorLoop_StopVCPUs();
void MonitorLoop_DestroyVCPUThreads();  // waits for their end

// Keeps the virtual CPUs out of guest code from a call with true to one with false; counted. Does
// nothing without virtual CPUs. Any thread.
void MonitorLoop_Pause(bool pause);
// Whether a panic writes the monitor's core dump. Any thread.
void MonitorLoop_SetCoreDumpOnPanic(bool on);
// Writes the monitor's core dump, if these are enabled.
// Panic calls this on any thread, with any lock held: it must neither wait nor fail.
void MonitorLoop_DumpCore(bool panic);
// Puts earlier dumps aside. Main thread.
void CoreDump_RotateOld();

// ---- Stops and resets: cpu/cptVcpu.h, monitorAction.h, memory/physMem.h, ports/ioSpace.h -------

// Asks the monitor for a step of a checkpoint: a CheckpointMode other than the two of restoring,
// which end the process. Any thread; doesn't wait. The monitor tells what it has reached with a
// user call.
void CptVCPU_RequestState(int mode);
// Resets the whole machine's virtual CPUs, or only one, before they run again.
void MonitorAction_RequestReset(bool wholeVM);
// While the virtual CPUs are stopped for a checkpoint, only actions of classes 4 and 5 may be
// raised; any other ends the process.
bool MonitorAction_IsAddRestricted();
void MonitorAction_ClearAddRestricted();
// Has the callbacks of all regions with that lock do nothing from now on: reads give ones. While
// the virtual CPUs are stunned, before what the callbacks work on goes.
void PhysMem_SilenceUserMMIO(const MXUserRecLock* lock);
// Has the process's handlers of all ports with that lock do nothing until they are unregistered:
// reads give ones. While the virtual CPUs are stunned, before what the handlers work on goes.
void IOSpace_SilencePorts(MXUserRecLock* lock);

// ---- Memory of the process: memory/mem.h, memory/ovhdMem.h -------------------------------------

// Copies a part of a region, without taking memory of the host for pages that nobody has used yet.
// False where there is no region but of contiguous pages or of a file of the caller's.
bool Mem_Read(const void* address, std::span<uint8_t> copy);
// Gives a part of a region new contents, but leaves pages alone that have them already.
void Mem_Update(void* address, std::span<const uint8_t> contents);
// Charges large tables of the disk library: `bytes` allocated, or below 0 freed. Any thread.
void OvhdMem_ChargeDiskLib(int64_t bytes);

// ---- Others ------------------------------------------------------------------------------------

void MonitorControl_SetLogVMSample(bool on);  // logs samples of what the virtual CPUs do

// A register of the virtual CPU whose thread calls: cpu/vcpuRegisters.h.
uint32_t VC_GetReg32(int reg);
void VC_SetReg32(int reg, uint32_t value);  // the upper half stays as it is
