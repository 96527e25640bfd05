#include "lib/vprobe/engine.h"

#include <x86intrin.h>

#include <algorithm>
#include <memory>
#include <utility>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/vprobe/aggregate.h"
#include "lib/vprobe/compiler.h"
#include "lib/vprobe/environment.h"
#include "lib/vprobe/exec.h"
#include "lib/vprobe/fire.h"
#include "lib/vprobe/language.h"
#include "lib/vprobe/probe.h"

MXUserExclLock* safeCallLock = nullptr;
uint64_t vpTSCHz;
RateConv_Ratio vpTSC2NS;
RateConv_Ratio vpTSC2US;
RateConv_Ratio vpTSC2MS;

namespace {

constexpr size_t kMaxErrorLength = 255;
constexpr uint32_t kMayFire = 1;  // in vprobeExecMask

VpInstance vpInstance;
VpAggrTable aggregates;
std::unique_ptr<VpPerThread> perThreadTemplate;
std::vector<VpThreadCtx*> contexts;

// Takes a context from its thread, which fires nothing meanwhile.
class BusyScope {
  public:
    explicit BusyScope(VpThreadCtx* context) : _context(*context) {
        uint32_t free = 0;
        while (!_context.busy.compare_exchange_weak(free, 1)) {
            free = 0;
            _mm_pause();
        }
    }
    ~BusyScope() { _context.busy.store(0, std::memory_order_release); }
    BusyScope(const BusyScope&) = delete;
    BusyScope& operator=(const BusyScope&) = delete;

  private:
    VpThreadCtx& _context;
};

// Forgets everything of a script. No probe runs, and none is attached.
void Reset() {
    VpStorageReset(&vpInstance);
    for (VpThreadCtx* context : contexts) {
        BusyScope busy(context);
        context->variables = {};
        context->samples = {};
        VpQueueDiscard(&context->queue);
    }
    VpAggrTableClear(&aggregates);
    vpInstance.globalData->sequence = 1;
    vpInstance.globalData->flags = 0;
}

void Stop() {
    if (!vpInstance.started) {
        return;
    }
    vprobeExecMask.fetch_and(~kMayFire);
    for (VpThreadCtx* context : contexts) {
        BusyScope{context};  // a probe that ran has ended
        VpFlushCtx(context);
    }
    VpFireUnmasked(VProbeStatic::QEVUnload);
    vpInstance.started = false;
}

void Unload() {
    Stop();
    VpDetachProbes();
    Reset();
    vpInstance.running = false;
}

// The rights that a script claims by its first character.
struct Claims {
    bool destructive = false;
    bool experimental = false;
};
Claims TakeClaims(std::string_view* text) {
    if (text->empty() || text->front() < '0' || text->front() > '3') {
        return {};
    }
    const int digit = text->front() - '0';
    text->remove_prefix(1);
    return {.destructive = (digit & 1) != 0, .experimental = (digit & 2) != 0};
}

void LogLoad(size_t length, const Claims& claims, const VpCompiledScript& script) {
    Log("Loading VProbes script: %u bytes%s%s%s\n", static_cast<uint32_t>(length),
        claims.destructive ? " [destructive]" : "", claims.experimental ? " [experimental]" : "",
        script.isForTroubleshooting ? " [troubleshoot]" : "");
    for (const std::string& source : script.sources) {
        if (!source.starts_with("<_")) {  // what a front end adds by itself
            Log("Script source: %s\n", source.c_str());
        }
    }
}

}  // namespace

void VpEngineInit() {
    safeCallLock = MXUser_CreateExclLock("safeCallLock", 0);
    vpTSCHz = VpEnvTSCHz();
    VERIFY(RateConv_ComputeRatio(vpTSCHz, 1'000'000'000, &vpTSC2NS) &&
           RateConv_ComputeRatio(vpTSCHz, 1'000'000, &vpTSC2US) &&
           RateConv_ComputeRatio(vpTSCHz, 1000, &vpTSC2MS));
    VpBuiltinInit(VpEnvBuiltins());
    VpCalloutTableInit();
}

void VpEngineExit() {
    {
        ExclLockScope lock(safeCallLock);
        for (VpThreadCtx* context : contexts) {
            context->state = VpCtxState::Unregistered;
        }
        contexts.clear();
        VpBuiltinExit();
    }
    MXUser_DestroyExclLock(std::exchange(safeCallLock, nullptr));
}

void VpInstanceStart(const VpSharedMemory& memory) {
    ExclLockScope lock(safeCallLock);
    perThreadTemplate = std::make_unique<VpPerThread>();
    vpInstance.execState = memory.execState;
    vpInstance.transStore = memory.transStore;
    vpInstance.globalData = memory.globalData;
    vpInstance.aggregates = &aggregates;
    vpInstance.perThreadTemplate = perThreadTemplate.get();
    vpInstance.perDomainHeap = {.base = memory.perDomainHeap.data(),
                                .id = kVpPerDomainHeap,
                                .size = static_cast<uint32_t>(memory.perDomainHeap.size()),
                                .used = 0,
                                .usedPartOnly = true};
    memory.globalData->random = static_cast<uint32_t>(__rdtsc()) & 0x7fffffff;
    Reset();
}

void VpInstanceStop() {
    ExclLockScope lock(safeCallLock);
    if (vpInstance.running) {
        Unload();
    }
    vpInstance.execState = nullptr;
    vpInstance.transStore = nullptr;
    vpInstance.globalData = nullptr;
    vpInstance.aggregates = nullptr;
    vpInstance.perThreadTemplate = nullptr;
    vpInstance.perDomainHeap = {};
    perThreadTemplate.reset();
}

void VpRegisterThreadCtx(VpThreadCtx* context) {
    ExclLockScope lock(safeCallLock);
    if (vpInstance.running) {
        context->variables = *perThreadTemplate;
    }
    context->windowStart = __rdtsc();
    context->state = VpCtxState::Active;
    contexts.push_back(context);
}

bool VpLoadScript(std::string_view text, std::string* error) {
    ExclLockScope lock(safeCallLock);
    if (vpInstance.running) {
        Unload();
    }
    const Claims claims = TakeClaims(&text);
    VpCompiledScript script;
    *perThreadTemplate = {};
    if (!VpCompileScript(&vpInstance, text, &script, error) ||
        !VpAttachProbes(&vpInstance, script.probes, error)) {
        VpDetachProbes();
        Reset();
        error->resize(std::min(error->size(), kMaxErrorLength));
        return false;
    }
    for (VpThreadCtx* context : contexts) {
        BusyScope busy(context);
        context->variables = *perThreadTemplate;
        context->wasOverloaded = false;
    }
    vpInstance.running = true;
    LogLoad(text.size(), claims, script);
    return true;
}

void VpStartScript() {
    ExclLockScope lock(safeCallLock);
    if (!vpInstance.running || vpInstance.started) {
        return;
    }
    VpFireUnmasked(VProbeStatic::QEVLoad);
    vpInstance.started = true;
    vprobeExecMask.fetch_or(kMayFire);
}

void VpStopScript() {
    ExclLockScope lock(safeCallLock);
    Stop();
}

void VpUnloadScript() {
    ExclLockScope lock(safeCallLock);
    if (vpInstance.running) {
        Unload();
    }
}

bool VpScriptRunning() {
    ExclLockScope lock(safeCallLock);
    return vpInstance.running;
}

void VpFlushThreadCtx(VpThreadCtx* context) {
    ExclLockScope lock(safeCallLock);
    if (vpInstance.started) {
        VpFlushCtx(context);
    }
}

VpInstance* VpGetInstance() { return &vpInstance; }

std::span<VpThreadCtx* const> VpThreadCtxs() { return contexts; }

void VpRequestStop(VpInstance* instance) {
    VpEnvRequestUnload();
    instance->globalData->flags.fetch_or(VP_GLOBAL_STOPPING);
}
