// The tables of the probe language: every operator and builtin with its signature and its cost.
//
// A signature is a string: the type of the result, then those of the arguments.
//
//     i integer   s string   b bag   a any aggregate   x anything
//     I an integer variable, which the builtin writes
//     ? after a letter: may be left out, and so may all that follow      * : any number of them
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "lib/vprobe/variables.h"

inline constexpr int kVpMajor = 1;  // the language's version
inline constexpr int kVpMinor = 0;

// ---- Builtins by row: variables such as ARG0 and RAX, and functions with a value ---------------

enum VpBuiltinFlag : uint32_t {
    VP_BUILTIN_DESTRUCTIVE = 0x2,
    VP_BUILTIN_EXPERIMENTAL = 0x4,
    VP_BUILTIN_VARIABLE = 0x8,  // written without parentheses, and only read
};

// Those that are compiled to code of their own.
enum class VpInline : uint8_t {
    None,
    ProbeName,
    GetNS,
    ReadTSC,
    PTSC,
    TSC2NS,
    TSC2US,
    TSC2MS,
    TSCHz
};

struct VpBuiltin {
    // The first word that VP_CALLOUT_BUILTIN gets: kVpEnvironmentClass + n for the rows of the
    // environment.
    uint64_t id;
    const char* name;
    const char* signature;
    uint32_t cost;
    uint32_t flags;  // VpBuiltinFlag
    VpInline inlined = VpInline::None;
};
inline constexpr uint64_t kVpEnvironmentClass = 1 << 24;

enum VpBuiltinId : uint64_t {
    VP_BUILTIN_PROBENAME = 0,
    VP_BUILTIN_ARG0 = 1,  // to ARG9
    VP_BUILTIN_FORMAT = 11,
    VP_BUILTIN_GETCHARAT = 12,
    VP_BUILTIN_GETNS = 13,
    VP_BUILTIN_GETRA = 14,
    VP_BUILTIN_LOG2 = 15,
    VP_BUILTIN_LOG10 = 16,
    VP_BUILTIN_RAND = 17,
    VP_BUILTIN_RDTSC = 18,
    VP_BUILTIN_STRCHR = 19,
    VP_BUILTIN_STRCMP = 20,
    VP_BUILTIN_STRLEN = 21,
    VP_BUILTIN_SUBSTR = 22,
    VP_BUILTIN_TSC = 23,
    VP_BUILTIN_TSC2NS = 24,
    VP_BUILTIN_TSC2US = 25,
    VP_BUILTIN_TSC2MS = 26,
    VP_BUILTIN_TSC_HZ = 27,
};

// Adds the environment's rows, which must stay, to the language's own. Ends the process when a name
// comes twice or a signature is empty. Once, before the first script.
void VpBuiltinInit(std::span<const VpBuiltin> environment);
void VpBuiltinExit();

const VpBuiltin* VpBuiltinLookup(std::string_view name);  // null when there is none
std::span<const VpBuiltin* const> VpBuiltinRows();        // all, in the order of their ids
VpType VpBuiltinType(const VpBuiltin& builtin);           // of its result

// True for the name of anything that the language defines, which a script can't define again.
bool VpIsReservedName(std::string_view name);
