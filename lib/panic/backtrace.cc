/*
 * Walks the calling thread's stack, to store its addresses or print it, and logs where the loaded
 * objects lie. One capture takes the host library's list and cuts it at the caller. The other,
 * like the printing, uses a shared walker over the unwinder, which hands each admitted frame to a
 * callback. Printing walks twice with the same limits, so that both listings number the frames
 * alike.
 */
#include "lib/panic/backtrace.h"

#include <dlfcn.h>
#include <execinfo.h>
#include <link.h>
#include <unwind.h>

#include <algorithm>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/panic/coreDumpSymbol.h"
#include "lib/thread/vthread.h"

namespace {

constexpr size_t kMaxFrames = 100;

// Valid only inside the callback, as the context belongs to the unwinder.
struct Frame {
    _Unwind_Context* context;
    uint64_t stackAddress;
    uintptr_t instruction;
    uintptr_t callSite;  // within the instruction that called, or faulted
};

// Calls `report` with each frame that the limits admit, from the innermost on.
template <typename Report>
void Walk(size_t skipFrames, uint64_t lowestStackAddress, size_t maxFrames, Report report) {
    // The unwinder takes a plain function and one pointer, so the lambda below can't capture and
    // finds its state here.
    struct State {
        size_t skipFrames;
        uint64_t lowestStackAddress;
        size_t maxFrames;
        Report& report;
        size_t seen = 0;
        size_t reported = 0;
    } state = {skipFrames, lowestStackAddress, maxFrames, report};

    _Unwind_Backtrace(
        [](_Unwind_Context* context, void* data) {
            auto& state = *static_cast<State*>(data);
            if (_Unwind_GetIP(context) == 0) {
                return _URC_END_OF_STACK;
            }
            state.seen++;
            const uint64_t stackAddress = _Unwind_GetCFA(context);
            // Behind the first frame the stack may be another one: a signal handler has its own.
            const bool isAbove = state.reported > 0 || stackAddress >= state.lowestStackAddress;
            // Frames below the lowest address use up `skipFrames` too: with 3 of them and a skip
            // of 2, the fourth frame is the first reported.
            if (state.seen > state.skipFrames && isAbove) {
                int beforeInstruction = 0;
                const uintptr_t instruction = _Unwind_GetIPInfo(context, &beforeInstruction);
                // A return address points behind the call, maybe into the next function, so one
                // byte is taken off to stay within the caller. In a frame that a signal
                // interrupted, the address is already that of the instruction.
                state.report(Frame{context, stackAddress, instruction,
                                   beforeInstruction ? instruction : instruction - 1});
                state.reported++;
            }
            const bool done = state.seen >= kMaxFrames || state.reported == state.maxFrames;
            return done ? _URC_END_OF_STACK : _URC_NO_REASON;
        },
        &state);
}

size_t EndWithNull(void** frames, size_t count, size_t maxFrames) {
    // When the array is full there is no null, so callers must go by the count.
    if (count < maxFrames) {
        frames[count] = nullptr;
    }
    return count;
}

}  // namespace

__attribute__((noinline)) size_t Backtrace_Capture(size_t skipFrames, size_t maxFrames,
                                                   void** frames) {
    void* all[kMaxFrames];
    void** const end = all + backtrace(all, kMaxFrames);
    // Drops the frames inside this function, however many there are; if the return address isn't
    // found, nothing is stored. With it at index 1 of 12, a skip of 3 and room for 5, entries 4 to
    // 8 are stored.
    void** caller = std::find(all, end, __builtin_return_address(0));
    caller += std::min<size_t>(skipFrames, end - caller);
    const size_t count = std::min<size_t>(maxFrames, end - caller);
    std::copy_n(caller, count, frames);
    return EndWithNull(frames, count, maxFrames);
}

__attribute__((noinline)) size_t Backtrace_CaptureUnwind(size_t skipFrames, size_t maxFrames,
                                                         void** frames) {
    size_t count = 0;
    // Walk compares with its limit only after it has reported a frame, so 0 must not reach it.
    if (maxFrames > 0) {
        const auto ownFrame = reinterpret_cast<uint64_t>(__builtin_frame_address(0));
        // Skipping is done here, because Walk would also count the frames below this one as
        // skipped.
        size_t left = skipFrames;
        Walk(0, ownFrame, skipFrames + maxFrames, [&](const Frame& frame) {
            if (left > 0) {
                left--;
            } else {
                frames[count++] = reinterpret_cast<void*>(frame.instruction);
            }
        });
    }
    return EndWithNull(frames, count, maxFrames);
}

__attribute__((noinline)) void Backtrace_Print(const BacktraceOptions* givenOptions,
                                               BacktracePrintFn print, void* data) {
    const BacktraceOptions options = givenOptions == nullptr ? BacktraceOptions() : *givenOptions;
    const uint64_t lowest = options.lowestStackAddress != 0
                                ? options.lowestStackAddress
                                : reinterpret_cast<uint64_t>(__builtin_frame_address(0));
    const size_t maxFrames = options.maxFrames == 0 ? kMaxFrames : options.maxFrames;
    const char* prefix = options.prefix;
    const char* suffix = options.suffix;

    if (options.bugNumber != 0) {
        print(data, "%sBacktrace for bugNr=%d%s", prefix, options.bugNumber, suffix);
    } else {
        print(data, "%sBacktrace:%s", prefix, suffix);
    }

    unsigned index = 0;
    // The numbers go out before any symbol is looked up, so they are there even if a lookup gets
    // stuck.
    Walk(options.skipFrames, lowest, maxFrames, [&](const Frame& frame) {
        // Takes the x86-64 DWARF numbers: 3 is rbx, 6 is rbp, and 12 to 15 are r12 to r15.
        // Functions must preserve these registers, so the unwinder can recover them for outer
        // frames.
        const auto saved = [&](int dwarfRegister) {
            return _Unwind_GetGR(frame.context, dwarfRegister);
        };
        print(data,
              "%sBacktrace[%u] %016lx rip=%016lx rbx=%016lx rbp=%016lx r12=%016lx r13=%016lx "
              "r14=%016lx r15=%016lx%s",
              prefix, index++, frame.stackAddress, frame.instruction, saved(3), saved(6), saved(12),
              saved(13), saved(14), saved(15), suffix);
    });

    // Where the heap may be broken or locked, no text is kept for the next time.
    const bool inTrouble = MXUser_IsInPanic() || VThread_IsInSignalHandler();
    CoreDumpSymbolStyle* style =
        options.symbolStyle == nullptr ? &CoreDumpSymbolStyleLegacyUtil : options.symbolStyle;
    index = 0;
    Walk(options.skipFrames, lowest, maxFrames, [&](const Frame& frame) {
        char text[1024];
        print(data, "%sSymBacktrace[%u] %016lx rip=%016lx in %s%s", prefix, index++,
              frame.stackAddress, frame.instruction,
              inTrouble ? CoreDumpSymbolFormat(frame.callSite, style, text, sizeof text)
                        : CoreDumpSymbolLookup(frame.callSite, style),
              suffix);
    });
}

void Backtrace_LogLoadedObjects(bool all) {
    if (all) {
        Log("Printing loaded objects\n");
    }
    dl_iterate_phdr(
        [](dl_phdr_info* object, size_t, void* data) {
            const bool all = *static_cast<bool*>(data);
            uintptr_t start = 0;  // of what isn't writable: code and constants
            uintptr_t end = 0;
            for (int i = 0; i < object->dlpi_phnum; i++) {
                const auto& segment = object->dlpi_phdr[i];
                if (segment.p_type == PT_LOAD && (segment.p_flags & PF_W) == 0) {
                    const uintptr_t address = object->dlpi_addr + segment.p_vaddr;
                    // An `end` of 0 means that no segment was found yet. Loadable segments come in
                    // ascending order, so the first gives the start and the last the end: 0 to
                    // 0x1000 and 0x1000 to 0x6000 become one range of 0x6000 bytes.
                    start = end == 0 ? address : start;
                    end = address + segment.p_memsz;
                }
            }
            const char* name = object->dlpi_name;
            const bool hasPath = name != nullptr && *name != '\0';
            if (end == 0 || (hasPath && !all)) {
                return 0;
            }
            if (!hasPath) {
                // The main program comes with an empty name, so its path is looked up by an
                // address in the middle of the range.
                Dl_info found;
                const bool known =
                    dladdr(reinterpret_cast<void*>(start + (end - start) / 2), &found) != 0 &&
                    found.dli_fname != nullptr;
                name = known ? found.dli_fname : "<no name>";
            }
            Log("[0x%p-0x%p): %s\n", reinterpret_cast<void*>(start), reinterpret_cast<void*>(end),
                name);
            return 0;
        },
        &all);
    if (all) {
        Log("End printing loaded objects\n");
    }
}
