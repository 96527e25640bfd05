// Running probes: the context that every thread has for them, firing, errors, and the buffer in
// which samples of aggregates are gathered.
//
// A thread runs one probe at a time. What fires meanwhile on the same context, from inside the
// probe or on another thread that shares the context, is dropped: nothing here waits, takes a lock
// or allocates, unless a probe throws.
#pragma once

#include <setjmp.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "lib/vprobe/aggregate.h"
#include "lib/vprobe/emitted.h"
#include "lib/vprobe/probe.h"
#include "lib/vprobe/queue.h"
#include "lib/vprobe/stackText.h"
#include "lib/vprobe/variables.h"

// Where an error goes: the probe itself, and one for each `try` that is open.
struct VpExcFrame {
    bool caught;  // its handler runs, which may ask for the error's name and text
    jmp_buf context;
    char name[kVpStringSize];
    char description[kVpStringSize];
};
inline constexpr size_t kVpExcFrames = 5;

// Samples of this thread that aren't in the queue yet, by key.
struct VpSampleBuffer {
    static constexpr size_t kBuckets = 16;
    uint32_t buckets[kBuckets];  // 1 + the offset of the newest record, 0: none
    uint32_t used;
    uint32_t reserved;
    alignas(8) uint8_t records[1024];  // VpSamples, each with its key, 8-byte aligned
};

enum class VpCtxState : uint32_t { Unregistered = 0, Active = 1 };

// One for each thread that can fire probes. A zeroed record is ready for VpRegisterThreadCtx.
struct VpThreadCtx {
    // 1 while a probe runs, or somebody else uses the context in its place.
    std::atomic<uint32_t> busy;
    std::atomic<VpCtxState> state;

    // What firing costs, in TSC cycles, since `windowStart`. One firing in eleven is measured.
    std::atomic<uint32_t> fireCount;
    std::atomic<uint64_t> windowStart;
    std::atomic<uint64_t> overhead;
    std::atomic<bool> wasOverloaded;  // in the window before

    // The rest belongs to whoever has set `busy`.
    const VpInstance* instance;  // null between firings
    const VpProbe* probe;
    const uint64_t* arguments;
    uint64_t numArguments;
    const void* stackFrame;  // of the function that fired
    size_t excDepth;         // of the innermost frame in use
    VpExcFrame excFrames[kVpExcFrames];
    VpStackTrace stack;  // of this firing, once a builtin has asked for it
    VpSampleBuffer samples;
    VpQueue queue;
    VpPerThread variables;
};

// ---- Firing ------------------------------------------------------------------------------------

// Run the probes attached to a point, whose row in a table is `first`, on the calling thread's
// context, if there is one. The first does so only while bit 0 of vprobeExecMask is set. Any
// thread, with any locks held.
void VpFireProbes(const VpProbe& first, size_t numArguments, const uint64_t* arguments);
void VpFireProbesUnmasked(const VpProbe& first, size_t numArguments, const uint64_t* arguments);

// What one firing costs beyond what is measured around it, in TSC cycles.
struct VpExecDomainInfo {
    std::atomic<uint32_t> dynamicFiring;
    std::atomic<uint32_t> staticFiring;
};
extern VpExecDomainInfo vpexecDomainInfo;

// Moves the samples that the context has gathered to its queue, unless a probe runs there. Under
// safeCallLock.
void VpFlushCtx(VpThreadCtx* context);

// Puts the table of functions that emitted code calls together.
void VpCalloutTableInit();
extern VpCalloutTable vpCallouts;

// ---- For builtins ------------------------------------------------------------------------------
//
// These are called while a probe runs, by its thread, and throw VpErrors.

// The context on which the calling thread runs a probe.
VpThreadCtx* VpRunningCtx();

// The text of a string variable. `builtin` is named in errors.
std::string_view VpResolveString(uint64_t variable, const char* builtin);
// The kVpStringSize bytes of a string variable that is to be written.
char* VpResolveTarget(uint64_t variable, const char* builtin);
// Writes a text there, cut to what fits.
void VpStoreString(char* target, std::string_view text);

// "%s is not available in the qev", for builtins that only other domains have.
[[noreturn]] void VpThrowUnavailable(const char* builtin);

// Moves the gathered samples to the queue, in front of what asks for their aggregate.
void VpFlushSamples(VpThreadCtx* context);
