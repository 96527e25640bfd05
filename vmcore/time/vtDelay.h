// Callbacks after a delay in the machine's time, for the emulated latency of devices.
//
// Every virtual CPU has a queue, whose callbacks run one by one in the order of their due times and
// never closer together than the longer delay of two neighbours: a device that promises an
// interrupt after 100 us doesn't deliver ten at once.
//
// The main thread's poll loop runs what is due. When the caller asks for it, the virtual CPU may do
// so earlier, on its own thread, as soon as its monitor sees the time has come.
//
// From the power-on of "VTDelay" to its power-off, on any thread. Each queue has a lock of its own
// (rank 1997), which is never held while a callback runs.
#pragma once

#include <cstdint>

struct MXUserRecLock;

// Runs with the VM lock and the entry's lock held. `fromPoll` is 1 on the main thread, 0 on that of
// a virtual CPU.
using VTDelayCallback = void (*)(void* clientData, int fromPoll);

enum class VTDelayNotify : bool { No, Yes };

// `lock` may be null; the device keeps it until the callback has run or is removed. The same
// callback may be queued several times.
void VTDelay_Add(VTDelayCallback callback, void* clientData, uint32_t delayUs, int vcpu,
                 MXUserRecLock* lock, VTDelayNotify notify);

// Removes every entry with this callback and client data from the queue; true when there was one.
// With the entry's lock held, what was removed never runs; otherwise it may just be running.
bool VTDelay_Remove(VTDelayCallback callback, void* clientData, int vcpu);

// Runs the first callback of the virtual CPU's queue, if it may run here: see above. On the virtual
// CPU's thread, with the VM lock held.
void VTDelay_FireFromVCPU(int vcpu);
