// The tables of the language.
#include "lib/vprobe/language.h"

#include <algorithm>
#include <string>
#include <unordered_map>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/vprobe/compilerInt.h"

namespace {

constexpr VpBuiltin kBuiltins[] = {
    {VP_BUILTIN_PROBENAME, "PROBENAME", "s", 100, VP_BUILTIN_VARIABLE, VpInline::ProbeName},
    {VP_BUILTIN_ARG0, "ARG0", "i", 10, VP_BUILTIN_VARIABLE},
    {VP_BUILTIN_ARG0 + 1, "ARG1", "i", 10, VP_BUILTIN_VARIABLE},
    {VP_BUILTIN_ARG0 + 2, "ARG2", "i", 10, VP_BUILTIN_VARIABLE},
    {VP_BUILTIN_ARG0 + 3, "ARG3", "i", 10, VP_BUILTIN_VARIABLE},
    {VP_BUILTIN_ARG0 + 4, "ARG4", "i", 10, VP_BUILTIN_VARIABLE},
    {VP_BUILTIN_ARG0 + 5, "ARG5", "i", 10, VP_BUILTIN_VARIABLE},
    {VP_BUILTIN_ARG0 + 6, "ARG6", "i", 10, VP_BUILTIN_VARIABLE},
    {VP_BUILTIN_ARG0 + 7, "ARG7", "i", 10, VP_BUILTIN_VARIABLE},
    {VP_BUILTIN_ARG0 + 8, "ARG8", "i", 10, VP_BUILTIN_VARIABLE},
    {VP_BUILTIN_ARG0 + 9, "ARG9", "i", 10, VP_BUILTIN_VARIABLE},
    {VP_BUILTIN_FORMAT, "format", "ssx*", 200, 0},
    {VP_BUILTIN_GETCHARAT, "getcharat", "isi", 200, 0},
    {VP_BUILTIN_GETNS, "getns", "i", 20, 0, VpInline::GetNS},
    {VP_BUILTIN_GETRA, "getra", "ii?", 1200, 0},
    {VP_BUILTIN_LOG2, "log2", "ii", 10, 0},
    {VP_BUILTIN_LOG10, "log10", "ii", 10, 0},
    {VP_BUILTIN_RAND, "rand", "ii?", 40, 0},
    {VP_BUILTIN_RDTSC, "RDTSC", "i", 10, VP_BUILTIN_VARIABLE, VpInline::ReadTSC},
    {VP_BUILTIN_STRCHR, "strchr", "isi", 200, 0},
    {VP_BUILTIN_STRCMP, "strcmp", "iss", 200, 0},
    {VP_BUILTIN_STRLEN, "strlen", "is", 200, 0},
    {VP_BUILTIN_SUBSTR, "substr", "ssii", 200, 0},
    {VP_BUILTIN_TSC, "TSC", "i", 10, VP_BUILTIN_VARIABLE, VpInline::PTSC},
    {VP_BUILTIN_TSC2NS, "tsc2ns", "ii", 20, 0, VpInline::TSC2NS},
    {VP_BUILTIN_TSC2US, "tsc2us", "ii", 20, 0, VpInline::TSC2US},
    {VP_BUILTIN_TSC2MS, "tsc2ms", "ii", 20, 0, VpInline::TSC2MS},
    {VP_BUILTIN_TSC_HZ, "TSC_HZ", "i", 10, VP_BUILTIN_VARIABLE, VpInline::TSCHz},
};

constexpr VpOperation Callout(const char* name, const char* signature, uint32_t cost,
                              VpCallout callout, VpForm form = VpForm::Callout) {
    return {name, signature, cost, form, callout};
}
constexpr VpOperation Runtime(const char* name, const char* signature, uint32_t cost,
                              VpRuntimeCode code, VpForm form = VpForm::Callout) {
    return {name, signature, cost, form, VP_CALLOUT_RUNTIME, {static_cast<uint32_t>(code)}, 1};
}
// A number in front of the address chooses what to read. The word before that one has no meaning.
constexpr VpOperation Load(const char* name, VpLoadSource source) {
    return {name, "ii", 800, VpForm::Callout, VP_CALLOUT_LOAD, {0, static_cast<uint32_t>(source)},
            2};
}
constexpr VpOperation LoadString(const char* name, VpLoadSource source) {
    return {
        name, "isii", 800, VpForm::Callout, VP_CALLOUT_LOAD_STR, {static_cast<uint32_t>(source)},
        1};
}
constexpr VpOperation BagRead(const char* name, bool remove) {
    return {name, "ibi", 200, VpForm::Callout, VP_CALLOUT_BAG_READ, {remove}, 1};
}
constexpr VpOperation FindConst(const char* name, const char* signature, VpConstKind kind) {
    return {name,
            signature,
            800,
            VpForm::FindConst,
            VP_CALLOUT_FIND_CONST,
            {static_cast<uint32_t>(kind)},
            1};
}
constexpr VpOperation Stack(const char* name, const char* signature, VpLoadSource source) {
    return {name,
            signature,
            1200,
            VpForm::Stack,
            VP_CALLOUT_RUNTIME,
            {VP_RUNTIME_STACK, static_cast<uint32_t>(source)},
            2};
}

constexpr VpOperation kOperations[] = {
    {"+", "iiii*", 10, VpForm::Add},
    {"-", "iii", 10, VpForm::Subtract},
    {"*", "iiii*", 10, VpForm::Multiply},
    {"/", "iii", 10, VpForm::Divide},
    {"%", "iii", 10, VpForm::Remainder},
    {"<<", "iii", 10, VpForm::ShiftLeft},
    {">>", "iii", 10, VpForm::ShiftRight},
    {"!", "ii", 10, VpForm::Not},
    {"||", "iiii*", 10, VpForm::LogicalOr},
    {"&&", "iiii*", 10, VpForm::LogicalAnd},
    {">", "iii", 10, VpForm::Greater},
    {"<", "iii", 10, VpForm::Less},
    {">=", "iii", 10, VpForm::GreaterOrEqual},
    {"<=", "iii", 10, VpForm::LessOrEqual},
    {"==", "iii", 10, VpForm::Equal},
    {"!=", "iii", 10, VpForm::NotEqual},
    {"~", "ii", 10, VpForm::Invert},
    {"|", "iiii*", 10, VpForm::Or},
    {"&", "iiii*", 10, VpForm::And},
    {"^", "iiii*", 10, VpForm::Xor},

    Runtime("logint", "ii", 200, VP_RUNTIME_LOGINT),
    Runtime("logstr", "is", 200, VP_RUNTIME_LOGSTR),
    Runtime("writeint", "iii", 200, VP_RUNTIME_WRITEINT),
    Runtime("printa", "ias?i?i?", 200, VP_RUNTIME_PRINTA),
    Runtime("logaggr", "iai?i?", 200, VP_RUNTIME_LOGAGGR),
    Runtime("clearaggr", "ia", 200, VP_RUNTIME_CLEARAGGR),
    Runtime("exit", "i", 200, VP_RUNTIME_EXIT),
    Stack("gueststack", "isi?", VP_LOAD_GUEST_LINEAR),
    Stack("zrvstack", "isi?i?", VP_LOAD_PROCESS),
    Runtime("printstack", "is?", 1200, VP_RUNTIME_PRINTSTACK),
    Runtime("addr2sym", "siI?", 800, VP_RUNTIME_ADDR2SYM, VpForm::Addr2Sym),
    Runtime("sym2addr", "is", 800, VP_RUNTIME_SYM2ADDR),
    {"getzrv", "iii?", 800, VpForm::NotSupported},
    Load("getguest", VP_LOAD_GUEST_LINEAR),
    Load("getguestphys", VP_LOAD_GUEST_PHYSICAL),
    {"getzrvstr", "isii", 800, VpForm::NotSupported},
    LoadString("getgueststr", VP_LOAD_GUEST_LINEAR),
    LoadString("getguestphysstr", VP_LOAD_GUEST_PHYSICAL),
    Runtime("getsystemtime", "i", 200, VP_RUNTIME_GETSYSTEMTIME),
    Callout("baginsert", "ibii", 200, VP_CALLOUT_BAG_INSERT),
    BagRead("bagremove", true),
    BagRead("bagpeek", false),
    Callout("bagiterate", "ibIII", 200, VP_CALLOUT_BAG_ITERATE),
    {"readpmc", "ii", 200, VpForm::NotSupported},
    Callout("readmsr", "ii", 200, VP_CALLOUT_READ_MSR),
    {"getmeminfo", "i", 200, VpForm::NotAllowed},
    Callout("setint", "iIi", 10, VP_CALLOUT_STORE, VpForm::SetInt),
    Callout("setstr", "sss", 200, VP_CALLOUT_SET_STR),
    Callout("sprintf", "issx*", 200, VP_CALLOUT_SPRINTF),
    Callout("printf", "isx*", 200, VP_CALLOUT_SPRINTF, VpForm::Printf),
    Runtime("timetostr", "si", 1000, VP_RUNTIME_TIMETOSTR, VpForm::CalloutForString),
    Runtime("strerror", "si", 200, VP_RUNTIME_STRERROR, VpForm::CalloutForString),
    FindConst("offatret", "ii", VP_CONST_RET),
    FindConst("offatstrcpy", "iii", VP_CONST_STRCPY),
    FindConst("offatseg", "ii", VP_CONST_SEG),
    Callout("getvmcs", "ii", 200, VP_CALLOUT_GET_VMCS),
    Runtime("getgpr", "ii", 200, VP_RUNTIME_GETGPR),
    Runtime("getphysgpr", "ii", 200, VP_RUNTIME_GETPHYSGPR),
    Runtime("assert", "iis", 200, VP_RUNTIME_ASSERT, VpForm::Assert),
    Callout("throw", "iss", 200, VP_CALLOUT_EXC_THROW),
    Runtime("excname", "s", 200, VP_RUNTIME_EXCNAME, VpForm::CalloutForSharedString),
    Runtime("excdesc", "s", 200, VP_RUNTIME_EXCDESC, VpForm::CalloutForSharedString),
    Runtime("listprobes", "i", 1000, VP_RUNTIME_LISTPROBES),
    Runtime("listglobals", "i", 1000, VP_RUNTIME_LISTGLOBALS),
    {"suspendvm", "ii?", 0, VpForm::NotAllowed},
    {"delayus", "ii", 0, VpForm::NotAllowed},
    {"livecore", "ii?", 0, VpForm::NotAllowed},
    {"fatalPSOD", "i", 0, VpForm::NotAllowed},
    {"setgpr", "iii", 0, VpForm::NotAllowed},
    {"setphysgpr", "iii", 0, VpForm::NotAllowed},
    {"setzrv", "iiii?", 0, VpForm::NotAllowed},
    Runtime("cmpxchg", "iIii", 400, VP_RUNTIME_CMPXCHG, VpForm::CalloutOnShared),
    Runtime("fetchadd", "iIi", 400, VP_RUNTIME_FETCHADD, VpForm::CalloutOnShared),
    {"pebs_load", "ii?s?i?", 10000, VpForm::NotAllowed},
    {"pebs_marker", "ii", 10000, VpForm::NotAllowed},
    {"pebs_start", "i", 10000, VpForm::NotAllowed},
    {"pebs_stop", "i", 10000, VpForm::NotAllowed},
    {"pebs_abort", "i", 10000, VpForm::NotAllowed},
    {"pebs_events", "i", 10000, VpForm::NotAllowed},
};

// Filled by VpBuiltinInit, and only read afterwards.
std::vector<const VpBuiltin*> builtins;
std::unordered_map<std::string_view, const VpBuiltin*> builtinsByName;

void AddBuiltins(std::span<const VpBuiltin> rows) {
    for (const VpBuiltin& row : rows) {
        if (row.signature[0] == '\0') {
            Panic("Bad builtin signature: %s\n", row.name);
        }
        if (!builtinsByName.emplace(row.name, &row).second) {
            Panic("Builtin name collision: %s\n", row.name);
        }
        builtins.push_back(&row);
    }
}

}  // namespace

const VpOperation* VpFindOperation(std::string_view name) {
    const auto* const found = std::ranges::find(kOperations, name, &VpOperation::name);
    return found == std::end(kOperations) ? nullptr : found;
}

void VpBuiltinInit(std::span<const VpBuiltin> environment) {
    AddBuiltins(kBuiltins);
    AddBuiltins(environment);
}

void VpBuiltinExit() {
    builtins.clear();
    builtinsByName.clear();
}

const VpBuiltin* VpBuiltinLookup(std::string_view name) {
    const auto found = builtinsByName.find(name);
    return found == builtinsByName.end() ? nullptr : found->second;
}

std::span<const VpBuiltin* const> VpBuiltinRows() { return builtins; }

VpType VpBuiltinType(const VpBuiltin& builtin) {
    return builtin.signature[0] == 's' ? kVpTypeString : kVpTypeInteger;
}

bool VpIsReservedName(std::string_view name) {
    return VpBuiltinLookup(name) != nullptr || VpFindOperation(name) != nullptr;
}
