// What the probe engine asks of the process and the machine around it. The functions are defined
// above the libraries: in vmcore/vprobe.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "lib/vprobe/language.h"
#include "lib/vprobe/probeName.h"
#include "lib/vprobe/stackText.h"

struct VpDynamicProbe;
struct VpThreadCtx;

// The context on which the calling thread fires probes; null when it can't fire any. The hot path
// of firing.
VpThreadCtx* VpCurrentCtx();

// The pseudo time-stamp counter.
uint64_t VpEnvTime();

// How fast the host's time-stamp counter runs.
uint64_t VpEnvTSCHz();

// Has the running script unloaded soon. Under safeCallLock, on the drain thread.
void VpEnvRequestUnload();

// Has the guest's processors look out for the row's place, whose probes are then fired, until
// VpEnvForgetGuest. False when they have no means left. Both under safeCallLock.
[[nodiscard]] bool VpEnvWatchGuest(const VpDynamicProbe& row);
// False when they never have any.
bool VpEnvHasBreakpoints();
void VpEnvForgetGuest();

// The function of the monitor or the process that holds an address.
std::optional<VpDomSyms::Symbol> VpEnvSymbol(VpDomain domain, uint64_t address);

// ---- For builtins: on a thread that runs a probe; these throw VpErrors -------------------------

// The builtins that the process adds. Their ids are kVpEnvironmentClass and a number.
std::span<const VpBuiltin> VpEnvBuiltins();
// The value of one of them. A string is written to the variable `target`, which is the value then.
uint64_t VpEnvGlobal(uint64_t number, uint64_t target);

// Reads guest memory; never waits. `builtin` is named in errors. Physical addresses without memory
// read as all ones, linear ones that aren't mapped are errors.
enum class VpAddress { Linear, Physical };
void VpEnvRead(VpAddress kind, uint64_t address, void* buffer, size_t length, const char* builtin);

// The return addresses on the stack of the guest that the calling thread runs, at most `count`.
void VpEnvGuestStack(size_t count, VpStackTrace* stack);
