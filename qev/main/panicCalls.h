// What Panic asks of the layers above it. They define these calls; each may be called on any
// thread, with any lock held, and must neither wait for other threads nor fail.
#pragma once

// Writes the monitor's core dump, if these are enabled.
void MonitorLoop_DumpCore(bool panic);
// Gives the keyboard and the mouse back to the host.
void MKS_PanicReleaseGrab();
// Calls the panic callback of every loaded PCI device plug-in.
void PCIPlugin_PanicAll();
