// Calls into the monitor's loop, for the layers below, which can't include the owner's own headers.
// Main thread, unless said otherwise.
#pragma once

// Writes the monitor's core dump, if these are enabled.
// Panic calls this on any thread, with any lock held: it must neither wait nor fail.
void MonitorLoop_DumpCore(bool panic);
