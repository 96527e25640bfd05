// From the text of a probe script to machine code.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "lib/vprobe/probeName.h"
#include "lib/vprobe/variables.h"

struct VpInstance;

// A probe that has been compiled, but isn't attached yet.
struct VpCompiledProbe {
    VpProbeName name;
    VpHeapRef nameRef;    // a copy of the whole name
    uint32_t codeOffset;  // of its entry
    int line = 1;         // in the script
};

struct VpCompiledScript {
    std::vector<VpCompiledProbe> probes;  // in the order of the text
    std::vector<std::string> sources;     // the files that the script says it was made of
    bool isForTroubleshooting = false;
};

// Compiles into the instance's code, variables, heap, aggregates and perThreadTemplate, which are
// as VpStorageReset leaves them. The code is executable afterwards. False, with the reason in
// `error`, leaves them half filled: reset them. Under safeCallLock.
[[nodiscard]] bool VpCompileScript(VpInstance* instance, std::string_view text,
                                   VpCompiledScript* script, std::string* error);
