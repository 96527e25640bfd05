#include "lib/vprobe/exec.h"

#include <x86intrin.h>

#include <algorithm>
#include <cstring>

#include "lib/panic/panic.h"
#include "lib/vprobe/bag.h"
#include "lib/vprobe/builtins.h"
#include "lib/vprobe/drain.h"
#include "lib/vprobe/engine.h"
#include "lib/vprobe/environment.h"
#include "lib/vprobe/error.h"
#include "lib/vprobe/instance.h"

VpExecDomainInfo vpexecDomainInfo{2500, 500};
VpCalloutTable vpCallouts;

namespace {

thread_local VpThreadCtx* runningCtx = nullptr;

// ---- Errors ------------------------------------------------------------------------------------

void CopyText(char (&target)[kVpStringSize], std::string_view text) {
    target[text.copy(target, kVpStringSize - 1)] = '\0';
}

// Chooses the frame that handles an error: the innermost whose handler doesn't run already. The
// caller leaves all scopes and jumps to it.
VpExcFrame* CatchError(std::string_view name, std::string_view description) {
    VpThreadCtx* const context = runningCtx;
    while (context->excFrames[context->excDepth].caught) {
        VERIFY(context->excDepth != 0);
        context->excDepth--;
    }
    VpExcFrame* const frame = &context->excFrames[context->excDepth];
    frame->caught = true;
    CopyText(frame->name, name);
    CopyText(frame->description, description);
    return frame;
}

// What emitted code calls in the place of `function`, whose errors must not unwind into it.
template <auto function>
uint64_t Callout(int count, uint64_t* args) {
    VpExcFrame* frame;
    try {
        return function(count, args);
    } catch (const VpError& error) {
        frame = CatchError(error.name, error.description);
    } catch (const std::exception& error) {  // no memory
        frame = CatchError("InternalError", error.what());
    }
    longjmp(frame->context, 1);
}

[[noreturn]] void VpRaiseCode(VpRaisedCode code) {
    constexpr std::string_view kErrors[][2] = {{"StackOverflowError", "out of stack space"},
                                               {"InternalError", "invalid function arguments"},
                                               {"DivByZeroError", "division by zero"},
                                               {"RuntimeLimitError", "probe ran too long"},
                                               {"AssertionError", "assertion error"}};
    VERIFY(code >= VP_RAISED_STACK && code <= VP_RAISED_ASSERTION);
    const auto& error = kErrors[code - VP_RAISED_STACK];
    longjmp(CatchError(error[0], error[1])->context, 1);
}

uint64_t VProbeExec_ExcPush(int, uint64_t*) {
    VpThreadCtx* const context = runningCtx;
    if (context->excDepth + 1 == kVpExcFrames) {
        VpThrow("StackOverflowError", "exception stack overflow");
    }
    VpExcFrame& frame = context->excFrames[++context->excDepth];
    frame.caught = false;
    return reinterpret_cast<uintptr_t>(&frame.context);
}

uint64_t VProbeExec_ExcPop(int, uint64_t*) {
    runningCtx->excDepth--;
    return 0;
}

uint64_t VProbeExec_ExcThrow(int, uint64_t* args) {
    if (args[0] == kVpProbeNameString || args[1] == kVpProbeNameString) {
        VpThrow("GlobalVarError", "%s: cannot store into a global variable", "throw");
    }
    throw VpError{std::string(VpResolveString(args[0], "throw")),
                  std::string(VpResolveString(args[1], "throw"))};
}

// ---- Variables ---------------------------------------------------------------------------------

const VpVarDesc& Variable(uint64_t index) {
    const VpExecState& state = *runningCtx->instance->execState;
    if (index >= state.count) {
        VpThrow("TypeError", "invalid variable");
    }
    return state.variables[index];
}

char* StringBytes(uint64_t index, const char* builtin) {
    const VpInstance& instance = *runningCtx->instance;
    if (index >= instance.execState->count) {
        VpThrow("TypeError", "invalid variable in %s", builtin);
    }
    const VpVarDesc& variable = instance.execState->variables[index];
    if (variable.type != kVpTypeString) {
        VpThrow("TypeError", "variable not of type string in %s", builtin);
    }
    return variable.ref ? VpHeapResolve<char>(instance, variable.ref)
                        : runningCtx->variables.slots[variable.slot].bytes;
}

uint64_t VProbeExec_Load(int, uint64_t* args) {
    uint64_t value = 0;
    switch (args[1]) {
        case VP_LOAD_GUEST_LINEAR:
            VpEnvRead(VpAddress::Linear, args[2], &value, sizeof value, "getguest");
            return value;
        case VP_LOAD_GUEST_PHYSICAL:
            VpEnvRead(VpAddress::Physical, args[2], &value, sizeof value, "getguestphys");
            return value;
        default:
            break;
    }
    const VpVarDesc& variable = Variable(args[2]);
    if (variable.type == kVpTypeString) {
        return args[2];
    }
    auto* const word = variable.ref
                           ? VpHeapResolve<uint64_t>(*runningCtx->instance, variable.ref)
                           : reinterpret_cast<uint64_t*>(
                                 runningCtx->variables.slots[variable.slot % kVpSlots].bytes);
    return std::atomic_ref(*word).load();
}

// Emitted code gives addresses of integer variables only.
std::atomic_ref<uint64_t> Word(uint64_t address) {
    return std::atomic_ref(*reinterpret_cast<uint64_t*>(address));
}

uint64_t VProbeExec_Store(int, uint64_t* args) {
    Word(args[0]).store(args[1]);
    return args[1];
}

uint64_t VProbeExec_LoadStr(int, uint64_t* args) {
    const bool isLinear = args[0] == VP_LOAD_GUEST_LINEAR;
    const char* const builtin = isLinear ? "getgueststr" : "getguestphysstr";
    const uint64_t length = args[2];
    if (length == 0) {
        VpThrow("BuiltinArgError", "%s: length 0 is invalid", builtin);
    }
    if (length >= kVpStringSize) {
        VpThrow("BuiltinArgError", "%s: length %lu exceeds maximum %u", builtin, length,
                static_cast<uint32_t>(kVpStringSize - 1));
    }
    char* const target = VpResolveTarget(args[1], builtin);
    VpEnvRead(isLinear ? VpAddress::Linear : VpAddress::Physical, args[3], target, length, builtin);
    target[length] = '\0';
    return args[1];
}

uint64_t VProbeExec_SetStr(int, uint64_t* args) {
    VpStoreString(VpResolveTarget(args[0], "setstr"), VpResolveString(args[1], "setstr"));
    return args[0];
}

// ---- Bags --------------------------------------------------------------------------------------

VpBag* Bag(uint64_t index) {
    const VpVarDesc& variable = Variable(index);
    if (variable.type != kVpTypeBag) {
        VpThrow("TypeError", "invalid variable");
    }
    return VpHeapResolve<VpBag>(*runningCtx->instance, variable.ref);
}

uint64_t VProbeExec_BagInsert(int, uint64_t* args) {
    VpBagInsert(Bag(args[0]), args[1], args[2]);
    return args[2];
}

uint64_t VProbeExec_BagRead(int, uint64_t* args) {
    return VpBagRead(Bag(args[1]), args[2], args[0] != 0);
}

uint64_t VProbeExec_BagIterate(int, uint64_t* args) {
    uint64_t cursor = Word(args[1]).load();
    uint64_t key = 0;
    uint64_t value = 0;
    if (!VpBagIterate(Bag(args[0]), &cursor, &key, &value)) {
        return 0;
    }
    Word(args[1]).store(cursor);
    Word(args[2]).store(key);
    Word(args[3]).store(value);
    return 1;
}

// ---- Samples -----------------------------------------------------------------------------------

constexpr size_t kMaxSampleSize = sizeof(VpSample) + kVpMaxKeyLength;
static_assert(kMaxSampleSize <= kVpMaxPayload);

VpSample* SampleAt(VpSampleBuffer* buffer, uint32_t place) {
    return reinterpret_cast<VpSample*>(buffer->records + place - 1);
}
char* KeyOf(VpSample* sample) { return reinterpret_cast<char*>(sample + 1); }

// Writes the key of a sample and returns its length.
uint16_t WriteKey(char* key, std::span<const uint64_t> integers,
                  std::span<const uint64_t> strings) {
    size_t length = integers.size_bytes();
    if (length <= kVpMaxKeyLength) {
        memcpy(key, integers.data(), length);
    }
    for (const uint64_t string : strings) {
        const std::string_view text = VpResolveString(string, "aggr");
        if (length + text.size() + 1 <= kVpMaxKeyLength) {
            key[length + text.copy(key + length, text.size())] = '\0';
        }
        length += text.size() + 1;
    }
    if (length > kVpMaxKeyLength) {
        VpThrow("AggrKeyOverflowError", "key length exceeds maximum %u bytes",
                static_cast<uint32_t>(kVpMaxKeyLength));
    }
    return static_cast<uint16_t>(length);
}

uint64_t VProbeExec_AggrSample(int, uint64_t* args) {
    const size_t numIntegers = args[0];
    const size_t numStrings = args[1];
    const uint64_t* const keys = args + 3;
    const uint64_t value = keys[numStrings + numIntegers];

    VpSampleBuffer& buffer = runningCtx->samples;
    if (buffer.used + kMaxSampleSize > sizeof buffer.records) {
        VpFlushSamples(runningCtx);
    }
    VpSample* const sample = SampleAt(&buffer, buffer.used + 1);
    const uint16_t keyLength =
        WriteKey(KeyOf(sample), {keys + numStrings, numIntegers}, {keys, numStrings});
    const uint16_t aggregate = Variable(args[2]).slot;
    const VpTotals totals{
        .count = 1, .sum = value, .minimum = value, .maximum = value, .overflowed = false};

    const size_t hash = std::hash<std::string_view>()({KeyOf(sample), keyLength});
    uint32_t* const bucket = &buffer.buckets[hash % VpSampleBuffer::kBuckets];
    for (uint32_t place = *bucket; place != 0;) {
        VpSample* const other = SampleAt(&buffer, place);
        if (other->aggregate == aggregate && other->keyLength == keyLength &&
            memcmp(KeyOf(other), KeyOf(sample), keyLength) == 0) {
            VpTotalsAdd(&other->totals, totals);
            return value;
        }
        place = other->next;
    }
    *sample = {.totals = totals, .keyLength = keyLength, .aggregate = aggregate, .next = *bucket};
    *bucket = buffer.used + 1;
    constexpr uint32_t kAlignment = alignof(VpSample);
    buffer.used += (sizeof *sample + keyLength + kAlignment - 1) / kAlignment * kAlignment;
    return value;
}

// ---- Other domains' builtins --------------------------------------------------------------------

uint64_t VProbeEnv_ReadMSR(int, uint64_t*) { VpThrowUnavailable("readmsr"); }
uint64_t VProbeEnv_GetVMCS(int, uint64_t*) { VpThrowUnavailable("getvmcs"); }
uint64_t VProbeEnv_FindConst(int, uint64_t* args) {
    VpThrowUnavailable(args[1] == VP_CONST_RET   ? "offatret"
                       : args[1] == VP_CONST_SEG ? "offatseg"
                                                 : "offatstrcpy");
}

// ---- Firing ------------------------------------------------------------------------------------

// How deep emitted code may go, in bytes.
constexpr uint64_t kCodeStack = 4104;

void ReportUncaught(VpThreadCtx* context) {
    const VpExcFrame& frame = context->excFrames[0];
    const std::string_view probe = VpResolveString(kVpProbeNameString, "");
    uint8_t* const place = VpQueueReserve(&context->queue);
    if (place != nullptr) {
        char* const text = reinterpret_cast<char*>(place);
        const int length =
            snprintf(text, kVpStringSize, "VProbe QEV error: %s in %.*s: %s\n", frame.name,
                     static_cast<int>(probe.size()), probe.data(), frame.description);
        if (length >= static_cast<int>(kVpStringSize)) {
            text[kVpStringSize - 2] = '\n';
        }
        VpQueueCommit(&context->queue, VP_ENTRY_ERROR,
                      std::min(static_cast<size_t>(length) + 1, kVpStringSize));
        VpDrain_WakeIfFull(context->queue);
    }
}

// The probe's own frame takes what the script doesn't catch. Nothing here has a destructor.
void VpExecProbe(VpThreadCtx* context, const VpInstance* instance, uint32_t codeOffset) {
    VpExcFrame& frame = context->excFrames[0];
    if (_setjmp(frame.context) == 0) {
        VpProbeFrame probeFrame{
            .stackLimit = 0,
            .reserved = 0,
            .callouts = &vpCallouts,
            .callCallout = reinterpret_cast<const void*>(&VProbeExec_TCCallout),
            .variables = &context->variables,
            .instance = instance,
            .numArguments = context->numArguments,
            .cost = 0,
        };
        probeFrame.stackLimit = reinterpret_cast<uintptr_t>(&probeFrame) - kCodeStack;
        VpTCEnter(&probeFrame, instance->transStore->code + codeOffset);
    } else {
        ReportUncaught(runningCtx);
        runningCtx->excFrames[0].caught = false;
    }
}

// Claims a context that is free.
bool Begin(VpThreadCtx* context) {
    uint32_t free = 0;
    return context->busy.compare_exchange_strong(free, 1);
}

void EnterInstance(VpThreadCtx* context) {
    const VpInstance* const instance = VpGetInstance();
    context->instance = instance;
    VpQueueBeginFiring(&context->queue, &instance->globalData->sequence);
}

void End(VpThreadCtx* context) {
    VpQueueEndFiring(&context->queue);
    context->instance = nullptr;
    context->busy.store(0, std::memory_order_release);
}

constexpr uint32_t kFiringsPerSample = 11;
constexpr uint64_t kWindowCycles = 2'000'000'000;
constexpr uint64_t kMostOverheadPercent = 90;

// Ends the script when probes have taken nearly all of the thread's time, two windows in a row.
// Once is no proof: a busy host can have interrupted a firing that was being measured.
void VpOverheadCheck(VpThreadCtx* context, uint64_t now, uint64_t windowStart) {
    if (!context->windowStart.compare_exchange_strong(windowStart, now)) {
        return;
    }
    const uint64_t elapsed = now - windowStart;
    const uint64_t overhead = std::min(context->overhead.exchange(0), elapsed);
    const bool isOverloaded = overhead * 100 > elapsed * kMostOverheadPercent;
    if (context->wasOverloaded.exchange(isOverloaded) && isOverloaded &&
        (vprobeExecMask.fetch_and(~1U) & 1) != 0) {
        VpGetInstance()->globalData->flags.fetch_or(VP_GLOBAL_OVERHEAD_ABORT);
    }
    VProbe_FireStatic(VProbeStatic::ProbeFireOvhdEpoch, overhead * 100 / elapsed, overhead,
                      elapsed);
}

void Account(VpThreadCtx* context, bool isStatic, uint64_t start) {
    const uint64_t now = __rdtsc();
    const uint64_t fixedCost =
        isStatic ? vpexecDomainInfo.staticFiring : vpexecDomainInfo.dynamicFiring;
    const uint64_t cost = (now > start ? now - start : 0) + fixedCost;
    context->overhead.fetch_add(kFiringsPerSample * cost);
    const uint64_t windowStart = context->windowStart;
    if (now > windowStart && now - windowStart >= kWindowCycles) {
        VpOverheadCheck(context, now, windowStart);
    }
}

void Fire(const VpProbe& first, size_t numArguments, const uint64_t* arguments, uint32_t mask,
          const void* stackFrame) {
    VpThreadCtx* const context = VpCurrentCtx();
    if (context == nullptr || context->state != VpCtxState::Active) {
        return;
    }
    // A count that is lost between threads that share the context does no harm.
    const uint32_t count = context->fireCount.load(std::memory_order_relaxed);
    context->fireCount.store(count + 1, std::memory_order_relaxed);
    const uint64_t start = count % kFiringsPerSample == 0 ? __rdtsc() : 0;
    bool isStatic = true;

    if (Begin(context)) {
        // Looked at again: VpStopScript clears the mask, and then waits for contexts in use.
        if ((vprobeExecMask | mask) != 0 && first.attached != 0) {
            isStatic = first.kind == VP_PROBE_STATIC;
            EnterInstance(context);
            context->arguments = arguments;
            context->numArguments = numArguments;
            context->stackFrame = stackFrame;
            context->stack.numAddresses = 0;
            runningCtx = context;
            for (const VpProbe* probe = &first; probe != nullptr;
                 probe = VpHeapResolve<VpProbe>(*context->instance, probe->next)) {
                context->probe = probe;
                context->excDepth = 0;
                VpExecProbe(context, context->instance, probe->codeOffset);
            }
            runningCtx = nullptr;
        }
        End(context);
    }
    if (start != 0) {
        Account(context, isStatic, start);
    }
}

}  // namespace

void VpFireProbes(const VpProbe& first, size_t numArguments, const uint64_t* arguments) {
    Fire(first, numArguments, arguments, 0, __builtin_frame_address(0));
}

void VpFireProbesUnmasked(const VpProbe& first, size_t numArguments, const uint64_t* arguments) {
    Fire(first, numArguments, arguments, 1, __builtin_frame_address(0));
}

void VpFlushSamples(VpThreadCtx* context) {
    VpSampleBuffer& buffer = context->samples;
    for (uint32_t& bucket : buffer.buckets) {
        for (uint32_t place = bucket; place != 0;) {
            const VpSample* const sample = SampleAt(&buffer, place);
            VpQueueWrite(&context->queue, VP_ENTRY_SAMPLE, sample,
                         sizeof *sample + sample->keyLength);
            place = sample->next;
        }
        bucket = 0;
    }
    buffer.used = 0;
    VpDrain_WakeIfFull(context->queue);
}

void VpFlushCtx(VpThreadCtx* context) {
    if (Begin(context)) {
        EnterInstance(context);
        VpFlushSamples(context);
        End(context);
    }
}

VpThreadCtx* VpRunningCtx() { return runningCtx; }

std::string_view VpResolveString(uint64_t variable, const char* builtin) {
    const char* const text =
        variable == kVpProbeNameString
            ? VpHeapResolve<char>(*runningCtx->instance, runningCtx->probe->name)
            : StringBytes(variable, builtin);
    return {text, strnlen(text, kVpStringSize - 1)};
}

char* VpResolveTarget(uint64_t variable, const char* builtin) {
    if (variable == kVpProbeNameString) {
        VpThrow("GlobalVarError", "%s: cannot store into a global variable", builtin);
    }
    return StringBytes(variable, builtin);
}

void VpStoreString(char* target, std::string_view text) {
    const size_t length = std::min(text.size(), kVpStringSize - 1);
    memmove(target, text.data(), length);  // a string may be copied onto itself
    target[length] = '\0';
}

void VpCalloutTableInit() {
    const auto address = [](auto* function) { return reinterpret_cast<const void*>(function); };
    vpCallouts.functions[VP_CALLOUT_RUNTIME] = address(&Callout<VProbeExec_Runtime>);
    vpCallouts.functions[VP_CALLOUT_BUILTIN] = address(&Callout<VProbeExec_Builtin>);
    vpCallouts.functions[VP_CALLOUT_LOAD] = address(&Callout<VProbeExec_Load>);
    vpCallouts.functions[VP_CALLOUT_STORE] = address(&Callout<VProbeExec_Store>);
    vpCallouts.functions[VP_CALLOUT_AGGR_SAMPLE] = address(&Callout<VProbeExec_AggrSample>);
    vpCallouts.functions[VP_CALLOUT_BAG_INSERT] = address(&Callout<VProbeExec_BagInsert>);
    vpCallouts.functions[VP_CALLOUT_BAG_READ] = address(&Callout<VProbeExec_BagRead>);
    vpCallouts.functions[VP_CALLOUT_BAG_ITERATE] = address(&Callout<VProbeExec_BagIterate>);
    vpCallouts.functions[VP_CALLOUT_LOAD_STR] = address(&Callout<VProbeExec_LoadStr>);
    vpCallouts.functions[VP_CALLOUT_SET_STR] = address(&Callout<VProbeExec_SetStr>);
    vpCallouts.functions[VP_CALLOUT_SPRINTF] = address(&Callout<VProbeExec_Sprintf>);
    vpCallouts.functions[VP_CALLOUT_EXC_PUSH] = address(&Callout<VProbeExec_ExcPush>);
    vpCallouts.functions[VP_CALLOUT_EXC_POP] = address(&Callout<VProbeExec_ExcPop>);
    vpCallouts.functions[VP_CALLOUT_EXC_THROW] = address(&Callout<VProbeExec_ExcThrow>);
    vpCallouts.functions[VP_CALLOUT_SETJMP] = address(&_setjmp);
    vpCallouts.functions[VP_CALLOUT_LONGJMP] = address(&longjmp);
    vpCallouts.functions[VP_CALLOUT_RAISE_CODE] = address(&VpRaiseCode);
    // No script can use readpmc and getmeminfo, which need rights that are never granted.
    vpCallouts.functions[VP_CALLOUT_READ_MSR] = address(&Callout<VProbeEnv_ReadMSR>);
    vpCallouts.functions[VP_CALLOUT_GET_VMCS] = address(&Callout<VProbeEnv_GetVMCS>);
    vpCallouts.functions[VP_CALLOUT_FIND_CONST] = address(&Callout<VProbeEnv_FindConst>);
    vpCallouts.functions[VP_CALLOUT_PTSC_GET] =
        address(+[](int, uint64_t*) { return VpEnvTime(); });
}
