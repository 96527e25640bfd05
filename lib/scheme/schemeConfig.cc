// Arguments and results of the configuration primitives.
#include "lib/scheme/schemeConfig.h"

#include <strings.h>

#include <cstdio>
#include <cstring>
#include <string_view>

#include "lib/string/strUtil.h"

namespace {

// The host's appendMessage takes exactly this many texts, so a change here needs one there and in
// the call below.
constexpr size_t kMaxMessageTexts = 3;

// The context must be set before a primitive that asks the host runs; SchemeConfig_NewInterp
// leaves that to its caller.
const SchemeHostContext& Host(SchemeInterp* interp) { return *Scheme_GetHostContext(interp); }

std::string Text(SchemeValue string) { return std::string(Scheme_GetString(string)); }

// An empty string remains a string here; only a missing one becomes nil.
SchemeValue StringOrNil(const std::optional<std::string>& text, SchemeInterp* interp) {
    return text ? Scheme_MakeString(*text, interp) : Scheme_Nil();
}

// ---- The machine's configuration ----

SchemeValue GetInt64(SchemeValue defaultValue, SchemeValue key, SchemeInterp* interp) {
    // Arguments of the wrong kind give nil and not a failure, so the program goes on. The other
    // primitives here that take a default do the same.
    if (!Scheme_IsInt(defaultValue) || !Scheme_IsString(key)) {
        return Scheme_Nil();
    }
    const SchemeHostContext& host = Host(interp);
    return Scheme_MakeInt(
        host.ops->getInt64(Scheme_GetInt(defaultValue), Text(key), host.clientData), interp);
}

// The parameter names a member of the host's table, which is itself a function pointer. One body
// thus serves both the 32-bit numbers and the tri-states.
template <int32_t (*SchemeHostOps::*get)(int32_t, const std::string&, void*)>
SchemeValue GetInt32(SchemeValue defaultValue, SchemeValue key, SchemeInterp* interp) {
    if (!Scheme_IsInt(defaultValue) || !Scheme_IsString(key)) {
        return Scheme_Nil();
    }
    const SchemeHostContext& host = Host(interp);
    const auto shortDefault = static_cast<int32_t>(Scheme_GetInt(defaultValue));
    return Scheme_MakeInt((host.ops->*get)(shortDefault, Text(key), host.clientData), interp);
}

SchemeValue GetString(SchemeValue defaultValue, SchemeValue key, SchemeInterp* interp) {
    const bool hasDefault = Scheme_IsString(defaultValue);
    // The default is a string or nil, and nil reaches the host as a null pointer. Anything else is
    // refused, as is a key that isn't a string.
    if ((!hasDefault && !Scheme_IsNil(defaultValue)) || !Scheme_IsString(key)) {
        return Scheme_Nil();
    }
    const SchemeHostContext& host = Host(interp);
    return StringOrNil(
        host.ops->getString(hasDefault ? Scheme_GetString(defaultValue).data() : nullptr, Text(key),
                            host.clientData),
        interp);
}

SchemeValue GetBool(SchemeValue defaultValue, SchemeValue key, SchemeInterp* interp) {
    if (!Scheme_IsBool(defaultValue) || !Scheme_IsString(key)) {
        return Scheme_Nil();
    }
    const SchemeHostContext& host = Host(interp);
    return Scheme_MakeBool(
        host.ops->getBool(Scheme_IsTrue(defaultValue), Text(key), host.clientData));
}

SchemeValue NotSet(SchemeValue key, SchemeInterp* interp) {
    if (!Scheme_IsString(key)) {
        return Scheme_Nil();
    }
    const SchemeHostContext& host = Host(interp);
    return Scheme_MakeBool(host.ops->notSet(Text(key), host.clientData));
}

// ---- The host ----

std::optional<std::string> HostParameter(SchemeValue name, SchemeInterp* interp) {
    // A name of the wrong kind looks like a missing parameter, so the three callers need only one
    // test.
    if (!Scheme_IsString(name)) {
        return {};
    }
    const SchemeHostContext& host = Host(interp);
    return host.ops->getHostParameter(Text(name), host.clientData);
}

SchemeValue GetHostInt(SchemeValue name, SchemeInterp* interp) {
    const std::optional<std::string> text = HostParameter(name, interp);
    int64_t value;
    // Nil stands both for a missing parameter and for text that doesn't parse as an integer.
    return text && StrUtil_ParseInt64(&value, *text) ? Scheme_MakeInt(value, interp) : Scheme_Nil();
}

SchemeValue GetHostString(SchemeValue name, SchemeInterp* interp) {
    const std::optional<std::string> text = HostParameter(name, interp);
    // An empty text counts as missing, unlike in the machine's configuration.
    return text && !text->empty() ? Scheme_MakeString(*text, interp) : Scheme_Nil();
}

SchemeValue GetHostBool(SchemeValue name, SchemeInterp* interp) {
    const std::optional<std::string> text = HostParameter(name, interp);
    // Case doesn't matter, but only these two words count: "1" or "yes" gives nil.
    if (text && strcasecmp(text->c_str(), "TRUE") == 0) {
        return Scheme_MakeBool(true);
    }
    if (text && strcasecmp(text->c_str(), "FALSE") == 0) {
        return Scheme_MakeBool(false);
    }
    return Scheme_Nil();
}

// ---- PCI addresses ----

// Decimal numbers with single separators between them; what follows the last one doesn't matter.
bool ReadNumbers(const char* text, uint32_t* numbers, int count) {
    for (int i = 0; i < count; i++) {
        if (i > 0 && *text != '.' && *text != ':') {
            return false;
        }
        // Steps over the separator just checked; the first number has none before it.
        text += i > 0;
        // Numbers read before a failure stay in the array, so the caller must reset what it uses
        // again.
        if (!StrUtil_ScanUint32(&numbers[i], &text)) {
            return false;
        }
    }
    return true;
}

// Packs an address into one integer: "1:2:3.4" gives 65536 + 512 + 24 + 4 = 66076. Errors give
// false and not nil, so that a program can test the result with "if", where nil would count as
// true.
SchemeValue ParsePCIAddress(SchemeValue value, SchemeInterp* interp) {
    if (!Scheme_IsString(value)) {
        return Scheme_MakeBool(false);
    }
    const char* text = Scheme_GetString(value).data();
    // Everything up to the first '-' is skipped, whatever it says.
    const char* minus = strchr(text, '-');
    if (minus != nullptr) {
        text = minus + 1;
    }
    uint32_t sbdf[4] = {};  // segment, bus, device, function
    // Four numbers are tried before three. As trailing text is ignored, the other order would read
    // "0:3:0.1" as bus 0, device 3, function 0. For "3:0.1" the fourth number is missing; the 3
    // already stored as the segment is cleared, and the second reading gives bus 3, device 0,
    // function 1.
    if (!ReadNumbers(text, sbdf, 4)) {
        sbdf[0] = 0;
        if (!ReadNumbers(text, sbdf + 1, 3)) {
            return Scheme_MakeBool(false);
        }
    }
    // Each part must fit its bits, 16, 8, 5 and 3, or it would spill into its neighbour.
    if (sbdf[0] > 0xffff || sbdf[1] > 255 || sbdf[2] > 31 || sbdf[3] > 7) {
        return Scheme_MakeBool(false);
    }
    return Scheme_MakeInt(sbdf[0] << 16 | sbdf[1] << 8 | sbdf[2] << 3 | sbdf[3], interp);
}

// ---- Messages ----

// How many "%s" are in the format; empty when it has another conversion.
std::optional<size_t> CountTexts(std::string_view format) {
    size_t count = 0;
    for (size_t at = format.find('%'); at != std::string_view::npos;
         at = format.find('%', at + 2)) {
        // Refuses "%%" and a single '%' at the end too, where the piece is only one character
        // long.
        if (format.substr(at, 2) != "%s") {
            return {};
        }
        count++;
    }
    return count;
}

SchemeValue AppendMessage(const SchemeValue* expressions, int count, SchemeInterp* interp) {
    const SchemeHostContext& host = Host(interp);
    // Returns before the arguments are evaluated, so defines among them don't run in this case.
    if (count == 0 || host.ops->appendMessage == nullptr) {
        return Scheme_Nil();
    }
    SchemeValue format;
    std::string texts[kMaxMessageTexts];
    // Every argument is evaluated, in order, even those beyond the third text. One that isn't a
    // string leaves its text empty.
    for (int i = 0; i < count; i++) {
        const SchemeValue value = Scheme_EvalArgument(expressions[i], interp);
        if (i == 0) {
            format = value;
        } else if (i <= static_cast<int>(kMaxMessageTexts) && Scheme_IsString(value)) {
            texts[i - 1] = Text(value);
        }
    }
    // A format with another conversion counts as 4 texts and so fails the same test as one with
    // too many. Fewer arguments than "%s" pass; the missing texts are empty.
    if (!Scheme_IsString(format) ||
        CountTexts(Scheme_GetString(format)).value_or(kMaxMessageTexts + 1) > kMaxMessageTexts) {
        return Scheme_Nil();
    }
    host.ops->appendMessage(Text(format), texts[0], texts[1], texts[2], host.clientData);
    return Scheme_Nil();
}

}  // namespace

// Makes a child of the base interpreter, so Scheme_Init must have run for the built-in names to be
// there. The names given here are literals and outlive the interpreter, which keeps only their
// addresses.
SchemeInterpPtr SchemeConfig_NewInterp() {
    SchemeInterpPtr interp = Scheme_NewInterp(nullptr);
    SchemeInterp* const self = interp.get();
    Scheme_DefinePrimitive("vmconfig-getint64", GetInt64, self);
    Scheme_DefinePrimitive("vmconfig-getlong", GetInt32<&SchemeHostOps::getInt32>, self);
    Scheme_DefinePrimitive("vmconfig-getstr", GetString, self);
    Scheme_DefinePrimitive("vmconfig-getbool", GetBool, self);
    Scheme_DefinePrimitive("vmconfig-gettristate", GetInt32<&SchemeHostOps::getTriState>, self);
    Scheme_DefinePrimitive("vmconfig-notset", NotSet, self);
    Scheme_DefinePrimitive("hostconfig-getint", GetHostInt, self);
    Scheme_DefinePrimitive("hostconfig-getstr", GetHostString, self);
    Scheme_DefinePrimitive("hostconfig-getbool", GetHostBool, self);
    Scheme_DefinePrimitive("parse-dec-sbdf", ParsePCIAddress, self);
    Scheme_DefinePrimitive("msglist-append", AppendMessage, self);
    return interp;
}
