// Calls to the monitor's core dumps (vmcore/monitorLoop.h, dump/coreDump.h), for the layers below,
// which can't include the owners' own headers.
#pragma once

// Whether a panic writes the monitor's core dump. Any thread.
void MonitorLoop_SetCoreDumpOnPanic(bool on);
// Writes the monitor's core dump, if these are enabled.
// Panic calls this on any thread, with any lock held: it must neither wait nor fail.
void MonitorLoop_DumpCore(bool panic);
// Puts earlier dumps aside. Main thread.
void CoreDump_RotateOld();
