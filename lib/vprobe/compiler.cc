#include "lib/vprobe/compiler.h"

#include "lib/string/str.h"
#include "lib/vprobe/compilerInt.h"

bool VpCompileScript(VpInstance* instance, std::string_view text, VpCompiledScript* script,
                     std::string* error) {
    *script = {};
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
        *error = Str_AsprintfOrPanic("line %d: %s", failure.line, failure.text.c_str());
    }
    VpTransStoreProtect(instance->transStore, VpStoreAccess::Run);
    return compiled;
}
