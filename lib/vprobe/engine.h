// The life of a probe script.
//
//     VpLoadScript    compiles it and attaches its probes, which don't fire yet
//     VpStartScript   QEVLoad fires, then all the others may
//     VpStopScript    waits until no probe runs; QEVUnload has fired
//     VpUnloadScript  forgets it
//
// All calls but those marked take safeCallLock, and so wait for each other and for the drain thread
// (drain.h). Firing takes no lock.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/vprobe/instance.h"

struct VpThreadCtx;

// Guards the instance and all that hangs on it, but for what running probes read.
extern MXUserExclLock* safeCallLock;

// Once.
void VpEngineInit();
void VpEngineExit();

// What the monitor sees, too. The caller keeps it until VpInstanceStop. `transStore` is protected
// as VpTransStoreProtect leaves it.
struct VpSharedMemory {
    VpExecState* execState;
    VpTransStore* transStore;
    VpGlobalData* globalData;
    std::span<char> perDomainHeap;
};
void VpInstanceStart(const VpSharedMemory& memory);
void VpInstanceStop();

// The caller keeps the context, zeroed before, until VpEngineExit.
void VpRegisterThreadCtx(VpThreadCtx* context);

// A script may begin with a digit from 0 to 3, which says in the log whether it calls itself
// destructive (1) or experimental (2); neither gives it any rights. One that is loaded already is
// unloaded first. False with the reason, of at most 255 characters, in `error`.
[[nodiscard]] bool VpLoadScript(std::string_view text, std::string* error);
void VpStartScript();
void VpStopScript();    // does nothing unless the script has been started
void VpUnloadScript();  // stops it first where needed; output that wasn't drained is lost
bool VpScriptRunning();

// Moves the samples of aggregates that the context has gathered to the drain. A thread that fires
// does so by itself, but only when it has many.
void VpFlushThreadCtx(VpThreadCtx* context);

// ---- Under safeCallLock ------------------------------------------------------------------------

VpInstance* VpGetInstance();
std::span<VpThreadCtx* const> VpThreadCtxs();  // in the order in which they were registered

// For the drain thread: has the script unloaded soon, and drains nothing more of it.
void VpRequestStop(VpInstance* instance);
