#include "lib/vprobe/compiler.h"

#include <cstring>

#include "lib/vprobe/compilerInt.h"

uint64_t vpTSCHz = 0;
RateConv_Ratio vpTSC2NS = {};
RateConv_Ratio vpTSC2US = {};
RateConv_Ratio vpTSC2MS = {};

bool VpCompileScript(VpInstance* instance, std::string_view text, VpCompiledScript* script,
                     std::string* error) {
    *script = {};
    memset(instance->perThreadTemplate, 0, sizeof(VpPerThread));
    VpTransStoreProtect(instance->transStore, VpStoreAccess::Write);
    bool compiled = false;
    try {
        const std::vector<VpNode> forms = VpParseScript(std::string(text));
        VpSymbols symbols(instance);
        VpCheckScript(forms, &symbols, script);
        VpEmitScript(forms, &symbols, instance, script);
        compiled = true;
    } catch (const VpCompileFailure& failure) {
        *script = {};
        *error = failure.text;
    }
    VpTransStoreProtect(instance->transStore, VpStoreAccess::Run);
    return compiled;
}
