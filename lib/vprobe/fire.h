// Probes: small scripts that count and print while the machine runs. They are loaded into the
// running process, compiled to machine code, and run where the process or the monitor fires them.
// This is the header for the places that fire; they pay one load and one branch while no script
// runs.
//
//     source text ── reader ── checker ── emitter ──► machine code      compiler.h
//                    with the tables of the language (language.h), the variables (variables.h) and
//                    the syntax of probe names (probeName.h)
//     a point fires ── fire.cc ── exec ──► the code, which calls the runtime: emitted.h is all that
//                    the two know of each other. builtins, format and bag are the runtime's rest.
//     output ── queue, one for each thread ── drain, a thread ──► files. aggregate, printa and
//                    stackText print what takes more than a line.
//     engine.h loads, starts, stops and unloads scripts; instance.h is its state. What the engine
//                    asks of the machine is in environment.h, and defined above the libraries.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <type_traits>

// Bit 0 is set while a script runs.
extern std::atomic<uint32_t> vprobeExecMask;

// The points with a name, by number. A script names them as they are called here.
enum class VProbeStatic : uint8_t {
#define STATIC_PROBE(number, domain, name, isFired) name = number,
#include "lib/vprobe/staticProbes.def"
#undef STATIC_PROBE
};
inline constexpr size_t kVProbeStatics = 99;
inline constexpr size_t kVProbeMostValues = 10;

// For VProbe_FireStatic: runs the probes attached to the point, in the order in which they were
// attached. Not for probes that fire from inside another one on the same thread: these are dropped.
void VProbeFire(VProbeStatic probe, size_t numValues, const uint64_t* values);

// For VProbe_FireStatic: an integer or an address as scripts see it.
template <typename Value>
constexpr uint64_t VProbeWord(Value value) {
    if constexpr (std::is_pointer_v<Value>) {
        return static_cast<uint64_t>(reinterpret_cast<uintptr_t>(value));
    } else {
        return static_cast<uint64_t>(value);
    }
}

// Fires a point with up to ten integers or addresses, which scripts see as ARG0 to ARG9. On any
// thread, with any locks held; probes take none.
template <typename... Values>
inline void VProbe_FireStatic(VProbeStatic probe, Values... values) {
    static_assert(sizeof...(Values) <= kVProbeMostValues);
    if (vprobeExecMask.load(std::memory_order_relaxed) != 0) [[unlikely]] {
        const std::array<uint64_t, sizeof...(Values)> words = {VProbeWord(values)...};
        VProbeFire(probe, words.size(), words.data());
    }
}
