#include "lib/vprobe/builtins.h"

#include <x86intrin.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>

#include "lib/misc/host/hostinfo.h"
#include "lib/misc/random.h"
#include "lib/panic/panic.h"
#include "lib/thread/vthread.h"
#include "lib/vprobe/drain.h"
#include "lib/vprobe/environment.h"
#include "lib/vprobe/error.h"
#include "lib/vprobe/exec.h"
#include "lib/vprobe/instance.h"

namespace {

constexpr uint64_t kMaxStringIndex = kVpStringSize - 1;
using Arguments = std::span<const uint64_t>;  // the script's own

// An argument that may have been left out.
uint64_t Optional(Arguments arguments, size_t index, uint64_t otherwise) {
    return index < arguments.size() ? arguments[index] : otherwise;
}

// ---- Stacks ------------------------------------------------------------------------------------

// The place that fired, and the functions that led there. The functions of the engine and emitted
// code are below and don't count. Emitted code can't be unwound, but all our functions keep frame
// pointers; a chain that leaves the stack or turns back has reached somebody else's code.
void CaptureProcessStack(size_t count, VpStackTrace* stack) {
    struct Frame {
        const Frame* caller;
        uint64_t returnAddress;
    };
    constexpr int kFramesOfEngine = 1;  // VpFireProbes, which returns into VProbeFire

    stack->domain = VP_DOMAIN_QEV;
    const auto* frame = static_cast<const Frame*>(VpRunningCtx()->stackFrame);
    for (int skip = kFramesOfEngine; stack->numAddresses < count; skip--) {
        if (reinterpret_cast<uintptr_t>(frame) % alignof(Frame) != 0 ||
            !VThread_IsAddrOnStack(frame) || !VThread_IsAddrOnStack(&frame->returnAddress) ||
            frame->returnAddress == 0) {
            return;
        }
        if (skip <= 0) {
            stack->addresses[stack->numAddresses++] = frame->returnAddress;
        }
        if (frame->caller <= frame) {
            return;
        }
        frame = frame->caller;
    }
}

uint64_t GetReturnAddress(uint64_t depth) {
    constexpr uint64_t kMaxDepth = kVpMaxFrames - 2;
    if (depth > kMaxDepth) {
        VpThrow("BuiltinArgError", "%s: depth %lu is out of bounds [0 - %d]", "getra", depth,
                static_cast<int>(kMaxDepth));
    }
    // Most ask only for the nearest, and again and again.
    VpStackTrace& stack = VpRunningCtx()->stack;
    if (stack.numAddresses < depth + 2) {
        stack.numAddresses = 0;
        CaptureProcessStack(depth == 0 ? 2 : kVpMaxFrames, &stack);
    }
    if (stack.numAddresses < depth + 2) {
        VpThrow("BuiltinArgError", "getra: could not get address for depth %lu", depth);
    }
    return stack.addresses[depth + 1];
}

enum StackOf : uint64_t { STACK_OF_GUEST = 0, STACK_OF_PROCESS = 5 };

uint64_t StackToString(uint64_t whose, uint64_t target, uint64_t count) {
    const char* const builtin = whose == STACK_OF_GUEST ? "gueststack" : "zrvstack";
    if (count == 0 || count > kVpMaxFrames) {
        VpThrow("BuiltinArgError", "%s: requested %lu entries, expected between 1 and %d entries",
                builtin, count, static_cast<int>(kVpMaxFrames));
    }
    char* const text = VpResolveTarget(target, builtin);
    VpStackTrace stack{};
    if (whose == STACK_OF_GUEST) {
        VpEnvGuestStack(count, &stack);
    } else {
        CaptureProcessStack(count, &stack);
    }
    VpStoreString(text, VpStackFormat(stack, kMaxStringIndex));
    return 1;
}

// ---- Output ------------------------------------------------------------------------------------

// Puts an item together in the queue. A full queue takes nothing, which is no error of the script.
class Item {
  public:
    explicit Item(VpRuntimeItem kind)
        : _queue(VpRunningCtx()->queue), _payload(VpQueueReserve(&_queue)) {
        Add(uint64_t{kind});
    }
    template <typename Value>
    requires std::is_integral_v<Value> Item& Add(Value value) {
        return AddBytes(&value, sizeof value);
    }
    Item& Add(std::string_view text) {
        AddBytes(text.data(), text.size());
        return Add('\0');
    }
    uint64_t Commit() {
        if (_payload == nullptr) {
            return 0;
        }
        VpQueueCommit(&_queue, VP_ENTRY_RUNTIME, _length);
        VpDrain_WakeIfFull(_queue);
        return 1;
    }

  private:
    Item& AddBytes(const void* bytes, size_t length) {
        if (_payload != nullptr) {
            memcpy(_payload + _length, bytes, length);
        }
        _length += length;
        return *this;
    }

    VpQueue& _queue;
    uint8_t* _payload;
    size_t _length = 0;
};

uint64_t LogString(std::string_view text) { return Item(VP_ITEM_LOGSTR).Add(text).Commit(); }

uint64_t WriteInteger(uint64_t value, uint64_t width) {
    if (width > sizeof value) {
        VpThrow("BuiltinArgError", "writeint: cannot write %d bytes", static_cast<int>(width));
    }
    return Item(VP_ITEM_WRITEINT).Add(value).Add(static_cast<uint8_t>(width)).Commit();
}

uint64_t AggregateOf(uint64_t variable) {
    const VpExecState& state = *VpRunningCtx()->instance->execState;
    if (variable >= state.count || !VpIsAggrType(state.variables[variable].type)) {
        VpThrow("TypeError", "invalid variable");
    }
    return state.variables[variable].slot;
}

uint64_t PrintAggregate(uint64_t variable, std::string_view format, uint64_t flags,
                        uint64_t limit) {
    const uint64_t aggregate = AggregateOf(variable);
    VpFlushSamples(VpRunningCtx());
    return Item(VP_ITEM_PRINTA).Add(aggregate).Add(flags).Add(limit).Add(format).Commit();
}

uint64_t LogAggregate(Arguments arguments) {
    uint64_t flags = 0;
    if (Optional(arguments, 1, 0) != 0) {
        flags |= VP_PRINTA_STACKS;
    }
    if (arguments.size() > 2) {
        flags |= VP_PRINTA_LIMIT;
    }
    return PrintAggregate(arguments[0], "", flags, Optional(arguments, 2, 0));
}

uint64_t Printa(Arguments arguments) {
    if (arguments.size() == 3 && arguments[2] != 0) {
        VpThrow("BuiltinArgError", "printa: invalid flags");
    }
    const std::string_view format =
        arguments.size() > 1 ? VpResolveString(arguments[1], "printa") : "";
    const bool limited = arguments.size() > 3;
    return PrintAggregate(arguments[0], format, limited ? uint64_t{VP_PRINTA_LIMIT} : 0,
                          Optional(arguments, 3, 0));
}

uint64_t ClearAggregate(uint64_t variable) {
    const uint64_t aggregate = AggregateOf(variable);
    VpFlushSamples(VpRunningCtx());
    return Item(VP_ITEM_CLEARAGGR).Add(aggregate).Commit();
}

uint64_t PrintStack(Arguments arguments) {
    Item item(VP_ITEM_PRINTSTACK);
    if (!arguments.empty()) {
        return item.Add(VpResolveString(arguments[0], "printstack")).Commit();
    }
    VpStackTrace stack{};
    CaptureProcessStack(kVpMaxFrames, &stack);
    return item.Add(VpStackFormat(stack, kMaxStringIndex)).Commit();
}

uint64_t Exit() {
    VpQueue& queue = VpRunningCtx()->queue;
    const bool written = VpQueueWrite(&queue, VP_ENTRY_EXIT, nullptr, 0);
    VpDrain_WakeIfFull(queue);
    return written;
}

// ---- Values ------------------------------------------------------------------------------------

uint64_t ProbeArgument(uint64_t number) {
    const VpThreadCtx& context = *VpRunningCtx();
    if (number >= context.numArguments) {
        VpThrow("ProbeArgError", "probe %s has %ld args, cannot access arg %u",
                VpResolveString(kVpProbeNameString, "").data(),
                static_cast<long>(context.numArguments), static_cast<uint32_t>(number + 1));
    }
    return context.arguments[number];
}

uint64_t Logarithm2(uint64_t value) {
    if (value == 0) {
        VpThrow("BuiltinArgError", "%s: invalid argument", "log2");
    }
    return static_cast<uint64_t>(std::bit_width(value)) - 1;
}

uint64_t Logarithm10(uint64_t value) {
    if (value == 0) {
        VpThrow("BuiltinArgError", "%s: invalid argument", "log10");
    }
    uint64_t logarithm = 0;
    for (; value >= 10; value /= 10) {
        logarithm++;
    }
    return logarithm;
}

uint64_t NextRandom(Arguments arguments) {
    std::atomic<uint32_t>& state = VpRunningCtx()->instance->globalData->random;
    const auto seed = static_cast<uint32_t>(Optional(arguments, 0, state));
    const int32_t next = Random_ParkMillerNext(static_cast<int32_t>(seed));
    state = static_cast<uint32_t>(next);
    return static_cast<uint64_t>(next);
}

// ---- Strings -----------------------------------------------------------------------------------

uint64_t GetCharacter(uint64_t variable, uint64_t index) {
    const std::string_view text = VpResolveString(variable, "getcharat");
    if (index > kMaxStringIndex) {
        VpThrow("StringOverflowError", "string index outside of legal range");
    }
    // Guest memory that was read as a string is there as a whole, NULs and all.
    if (index > text.size() && variable == kVpProbeNameString) {
        return 0;
    }
    return static_cast<uint64_t>(static_cast<signed char>(text.data()[index]));
}

uint64_t FindCharacter(uint64_t variable, uint64_t character) {
    const std::string_view text = VpResolveString(variable, "strchr");
    const size_t place = static_cast<char>(character) == '\0'
                             ? text.size()
                             : text.find(static_cast<char>(character));
    return std::min(place, kVpStringSize);
}

uint64_t CompareStrings(uint64_t a, uint64_t b) {
    const int order = VpResolveString(a, "strcmp").compare(VpResolveString(b, "strcmp"));
    return static_cast<uint64_t>(int64_t{order > 0} - int64_t{order < 0});
}

uint64_t Substring(uint64_t target, uint64_t source, uint64_t start, uint64_t length) {
    char* const place = VpResolveTarget(target, "substr");
    const std::string_view text = VpResolveString(source, "substr");
    if (start > kMaxStringIndex || length > kMaxStringIndex || start + length > kMaxStringIndex) {
        VpThrow("StringOverflowError", "substring outside of legal range");
    }
    VpStoreString(place, text.substr(std::min(start, text.size()), length));
    return target;
}

uint64_t TimeToString(uint64_t target, uint64_t timeUs) {
    constexpr uint64_t kLatest = uint64_t{1} << 52;
    if (timeUs > kLatest) {
        VpThrow("BuiltinArgError", "timetostr: date is beyond year 2112");
    }
    VpStoreString(VpResolveTarget(target, "strftime"), VpTimeText(timeUs));
    return target;
}

enum class ErrorPart { Name, Description };
uint64_t CaughtError(uint64_t target, ErrorPart part) {
    const char* const builtin = part == ErrorPart::Name ? "excname" : "excdesc";
    char* const place = VpResolveTarget(target, builtin);
    const VpThreadCtx& context = *VpRunningCtx();
    const VpExcFrame& frame = context.excFrames[context.excDepth];
    if (!frame.caught) {
        VpThrow("BuiltinContextError", "%s: not in a catch block", builtin);
    }
    VpStoreString(place, part == ErrorPart::Name ? frame.name : frame.description);
    return target;
}

// ---- Lists -------------------------------------------------------------------------------------

uint64_t ListProbes() {
    uint64_t written = 1;
    for (const VpStaticPoint& point : VpStaticPoints()) {
        written &= LogString(std::string(point.name) + "\n");
    }
    return written;
}

uint64_t ListGlobals() {
    uint64_t written = 1;
    for (const VpBuiltin* builtin : VpBuiltinRows()) {
        if ((builtin->flags & VP_BUILTIN_VARIABLE) != 0 &&
            (builtin->flags & VP_BUILTIN_EXPERIMENTAL) == 0) {
            written &= LogString(std::string(builtin->name) + "\n");
        }
    }
    return written;
}

// Emitted code gives addresses of shared integers only.
std::atomic_ref<uint64_t> SharedInteger(uint64_t address) {
    return std::atomic_ref(*reinterpret_cast<uint64_t*>(address));
}

}  // namespace

uint64_t VProbeExec_Builtin(int count, uint64_t* args) {
    const uint64_t id = args[0];
    const uint64_t target = args[1];  // the variable for a result that is a string
    const Arguments arguments(args + 2, static_cast<size_t>(count) - 2);
    if (id >= kVpEnvironmentClass) {
        return VpEnvGlobal(id - kVpEnvironmentClass, target);
    }
    if (id >= VP_BUILTIN_ARG0 && id < VP_BUILTIN_FORMAT) {
        return ProbeArgument(id - VP_BUILTIN_ARG0);
    }
    switch (id) {
        case VP_BUILTIN_FORMAT:
            return VProbeExec_Sprintf(count - 1, args + 1);
        case VP_BUILTIN_GETCHARAT:
            return GetCharacter(arguments[0], arguments[1]);
        case VP_BUILTIN_GETRA:
            return GetReturnAddress(Optional(arguments, 0, 0));
        case VP_BUILTIN_LOG2:
            return Logarithm2(arguments[0]);
        case VP_BUILTIN_LOG10:
            return Logarithm10(arguments[0]);
        case VP_BUILTIN_RAND:
            return NextRandom(arguments);
        case VP_BUILTIN_STRCHR:
            return FindCharacter(arguments[0], arguments[1]);
        case VP_BUILTIN_STRCMP:
            return CompareStrings(arguments[0], arguments[1]);
        case VP_BUILTIN_STRLEN:
            return VpResolveString(arguments[0], "strlen").size();
        case VP_BUILTIN_SUBSTR:
            return Substring(target, arguments[0], arguments[1], arguments[2]);
        default:
            NOT_REACHED();  // compiled to code of its own
    }
}

uint64_t VProbeExec_Runtime(int count, uint64_t* args) {
    const Arguments arguments(args + 1, static_cast<size_t>(count) - 1);
    switch (args[0]) {
        case VP_RUNTIME_EXIT:
            return Exit();
        case VP_RUNTIME_LOGINT:
            return Item(VP_ITEM_LOGINT).Add(arguments[0]).Commit();
        case VP_RUNTIME_LOGSTR:
            return LogString(VpResolveString(arguments[0], "logstr"));
        case VP_RUNTIME_WRITEINT:
            return WriteInteger(arguments[0], arguments[1]);
        case VP_RUNTIME_LOGAGGR:
            return LogAggregate(arguments);
        case VP_RUNTIME_PRINTA:
            return Printa(arguments);
        case VP_RUNTIME_PRINTSTACK:
            return PrintStack(arguments);
        case VP_RUNTIME_CLEARAGGR:
            return ClearAggregate(arguments[0]);
        case VP_RUNTIME_STACK:
            return StackToString(arguments[0], arguments[1], arguments[2]);
        case VP_RUNTIME_GETSYSTEMTIME:
            return static_cast<uint64_t>(Hostinfo_GetTimeOfDayUS());
        case VP_RUNTIME_ASSERT:
            throw VpError{"AssertionError",
                          std::string(VpResolveString(arguments[0], "assert runtime callout"))};
        case VP_RUNTIME_EXCNAME:
            return CaughtError(arguments[0], ErrorPart::Name);
        case VP_RUNTIME_EXCDESC:
            return CaughtError(arguments[0], ErrorPart::Description);
        case VP_RUNTIME_CMPXCHG: {
            uint64_t expected = arguments[1];
            return SharedInteger(arguments[0]).compare_exchange_strong(expected, arguments[2]);
        }
        case VP_RUNTIME_FETCHADD:
            return SharedInteger(arguments[0]).fetch_add(arguments[1]);
        case VP_RUNTIME_GETGPR:
            VpThrowUnavailable("getgpr");
        case VP_RUNTIME_GETPHYSGPR:
            VpThrowUnavailable("getphysgpr");
        case VP_RUNTIME_TIMETOSTR:
            return TimeToString(arguments[0], arguments[1]);
        case VP_RUNTIME_STRERROR:
            VpThrowUnavailable("strerror");
        case VP_RUNTIME_ADDR2SYM:
            VpThrowUnavailable("addr2sym");
        case VP_RUNTIME_SYM2ADDR:
            VpThrowUnavailable("sym2addr");
        case VP_RUNTIME_LISTPROBES:
            return ListProbes();
        case VP_RUNTIME_LISTGLOBALS:
            return ListGlobals();
        default:
            NOT_REACHED();  // the others need rights that no script has
    }
}

uint64_t VProbeExec_Sprintf(int count, uint64_t* args) {
    char* const target = VpResolveTarget(args[0], "sprintf");
    char text[kVpStringSize];  // the target may be among the values
    VpFormat(text, sizeof text, VpResolveString(args[1], "sprintf"),
             {args + 2, static_cast<size_t>(count) - 2});
    VpStoreString(target, text);
    return args[0];
}

void VpThrowUnavailable(const char* builtin) {
    VpThrow("BuiltinDomainError", "%s is not available in the qev", builtin);
}
