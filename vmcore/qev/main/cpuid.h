// The processor that the guest sees.
#pragma once

// How many virtual CPUs share a socket: decided by the first caller after the machine's virtual
// CPUs are counted, from the configuration. 0 when that can't be, with a message to the user; with
// `quiet` 1 stands in for it. Main thread.
int CPUID_GetCoresPerSocket(bool quiet);
