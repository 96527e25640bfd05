// The shape of every form, and the types of all expressions, which are inferred.
#include <cstdlib>
#include <optional>

#include "lib/log/log.h"
#include "lib/vprobe/compilerInt.h"
#include "lib/vprobe/language.h"

namespace {

constexpr size_t kMostParameters = 32;
constexpr uint64_t kMostKeys = 20;      // of one type, in an `aggr`
constexpr uint64_t kMostKeyWords = 16;  // of both types, in a `defaggr`
constexpr size_t kProbeNameSize = 256;
constexpr size_t kNameSize = 64;

enum class Use { Value, Statement };  // whether anybody uses the result

void CheckLength(const VpNode& list, size_t least, std::optional<size_t> most) {
    const size_t length = list.elements.size();
    const auto plural = [](size_t count) { return count == 1 ? "" : "s"; };
    if (length < least) {
        VpCompileError("s-expression has %zu arg%s, requires at least %zu arg%s", length,
                       plural(length), least, plural(least));
    }
    if (most && length > *most) {
        VpCompileError("s-expression has %zu arg%s, requires at most %zu arg%s", length,
                       plural(length), *most, plural(*most));
    }
}

const std::string& Identifier(const VpNode& node, size_t size = kNameSize) {
    if (!node.Is(VpNodeKind::Identifier)) {
        VpCompileError("expected an identifier node");
    }
    if (node.text.size() >= size) {
        VpCompileError("identifier is more than %zu characters long: %s", size - 1,
                       node.text.c_str());
    }
    return node.text;
}

uint64_t Integer(const VpNode& node) {
    if (!node.Is(VpNodeKind::Integer)) {
        VpCompileError("expected an integer type");
    }
    return node.value;
}

const std::string& String(const VpNode& node) {
    if (!node.Is(VpNodeKind::String)) {
        VpCompileError("expected a string type");
    }
    return node.text;
}

VpStorage Storage(const VpNode& node) {
    const std::string& text = String(node);
    if (text == "perthread") {
        return VpStorage::PerThread;
    }
    if (text == "perdomain") {
        return VpStorage::PerDomain;
    }
    if (text == "perhost") {
        return VpStorage::PerHost;
    }
    VpCompileError("invalid storage shareability class specifier ('%s')", text.c_str());
}

// The slot that stands for all those linked to it.
VpTypeSlot* Representative(VpTypeSlot* slot) {
    while (slot->type == kVpTypeUnknown && slot->link != nullptr) {
        slot = slot->link;
    }
    return slot;
}

class Checker {
  public:
    Checker(VpSymbols* symbols, VpCompiledScript* script) : symbols_(*symbols), script_(*script) {}

    void CheckTop(const VpNode& form);

  private:
    void CheckVersion(const VpNode& form);
    void CheckPragma(const VpNode& form);
    void CheckProbe(const VpNode& form);
    void CheckFunction(const VpNode& form);
    void DeclareAggr(const VpNode& form);
    void DeclareBag(const VpNode& form);
    void DeclareInteger(const VpNode& form);

    void Unify(VpTypeSlot* left, VpTypeSlot* right);
    void UnifyArgument(VpTypeSlot* argument, VpTypeSlot* wanted);
    VpTypeSlot* FindNamed(const VpNode& node, bool toBeWritten);

    // Null where nothing has a value, which is only in statements.
    VpTypeSlot* Check(const VpNode& node, Use use);
    VpTypeSlot* CheckList(const VpNode& list, Use use);
    VpTypeSlot* CheckSample(const VpNode& list);
    VpTypeSlot* CheckCond(const VpNode& list, Use use);
    VpTypeSlot* CheckTry(const VpNode& list, Use use);
    void CheckFor(const VpNode& list, Use use);
    void CheckReturn(const VpNode& list, Use use);
    VpTypeSlot* CheckCall(const VpNode& call);
    VpTypeSlot* CheckBuiltin(const char* name, const char* signature, const VpNode& call);
    VpTypeSlot* CheckFunctionCall(VpFunction* function, const VpNode& call);
    // All but the last are statements. The value of no elements is an integer.
    VpTypeSlot* CheckBody(const VpNode& list, size_t first, Use lastUse);
    VpTypeSlot* SlotOfLetter(char letter);

    VpSymbols& symbols_;
    VpCompiledScript& script_;

    std::string context_ = "top-level";  // for messages
    VpFunction* function_ = nullptr;     // that is being checked

    // Never unknown, so they don't change.
    VpTypeSlot integer_ = {.type = kVpTypeInteger};
    VpTypeSlot string_ = {.type = kVpTypeString};
    VpTypeSlot bag_ = {.type = kVpTypeBag};
    VpTypeSlot anyAggr_ = {.type = kVpTypeAnyAggr};
};

// ---- Types -------------------------------------------------------------------------------------

void Checker::Unify(VpTypeSlot* left, VpTypeSlot* right) {
    left = Representative(left);
    right = Representative(right);
    if (left->type == right->type) {
        if (left->type == kVpTypeUnknown && left != right) {
            left->link = right;
        }
    } else if (left->type == kVpTypeUnknown) {
        left->type = right->type;
    } else if (right->type == kVpTypeUnknown) {
        right->type = left->type;
    } else {
        VpCompileError("type error in %s: %s vs %s", context_.c_str(),
                       VpTypeName(left->type).c_str(), VpTypeName(right->type).c_str());
    }
}

// Any aggregate will do where none in particular is wanted.
void Checker::UnifyArgument(VpTypeSlot* argument, VpTypeSlot* wanted) {
    if (Representative(wanted)->type != kVpTypeAnyAggr ||
        !VpIsAggrType(Representative(argument)->type)) {
        Unify(argument, wanted);
    }
}

VpTypeSlot* Checker::SlotOfLetter(char letter) {
    switch (letter) {
        case 's':
            return &string_;
        case 'b':
            return &bag_;
        case 'a':
            return &anyAggr_;
        default:
            return &integer_;
    }
}

VpTypeSlot* Checker::FindNamed(const VpNode& node, bool toBeWritten) {
    const std::string& name = Identifier(node);
    if (const int parameter = function_ != nullptr ? function_->FindParameter(name) : -1;
        parameter >= 0) {
        return &function_->parameters[static_cast<size_t>(parameter)].type;
    }
    if (const VpBuiltin* const builtin = VpBuiltinLookup(name);
        builtin != nullptr && (builtin->flags & VP_BUILTIN_VARIABLE) != 0) {
        if (toBeWritten) {
            VpCompileError("cannot set immutable variable '%s'", name.c_str());
        }
        return SlotOfLetter(builtin->signature[0]);
    }
    VpVariable* const variable = symbols_.FindVariable(name);
    if (variable == nullptr) {
        VpCompileError("undeclared variable: %s", name.c_str());
    }
    return &variable->type;
}

// ---- The top level -----------------------------------------------------------------------------

void Checker::CheckVersion(const VpNode& form) {
    CheckLength(form, 2, 2);
    const VpNode& version = form.elements[1];
    const std::string text =
        version.Is(VpNodeKind::Integer) ? std::to_string(version.value) : Identifier(version);
    const size_t dot = text.find('.');
    char* majorEnd = nullptr;
    char* minorEnd = nullptr;
    const long long major = strtoll(text.c_str(), &majorEnd, 10);
    const char* const minorStart = text.c_str() + (dot == text.npos ? text.size() : dot + 1);
    const long long minor = strtoll(minorStart, &minorEnd, 10);
    if (dot == text.npos || dot == 0 || majorEnd != text.c_str() + dot || minorEnd == minorStart ||
        minorEnd != text.c_str() + text.size()) {
        VpCompileError("could not parse the version expression \"%s\"", text.c_str());
    }
    if (major < 0 || minor < 0) {
        VpCompileError("the major and minor version (%lld.%lld) cannot be negative", major, minor);
    }
    if (major > kVpMajor) {
        VpCompileError(
            "this VProbes installation has a VP version of %u.%u. The requested file's version is "
            "%lld.%lld which is incompatible.",
            kVpMajor, kVpMinor, major, minor);
    }
    if (major < kVpMajor) {
        Log("Warning: This VProbes installation has a VP version of %u.%u. The requested file's "
            "version is %lld.%lld which is smaller in the major version. We will run the requested "
            "VP file but there might be issues due to the major version mismatch.\n",
            kVpMajor, kVpMinor, major, minor);
    } else if (minor > kVpMinor) {
        Log("Warning: This VProbes installation has a VP version of %u.%u. The requested file's "
            "version is %lld.%lld which is larger in the minor version. We will run the requested "
            "VP file but there might be issues due to the minor version mismatch.\n",
            kVpMajor, kVpMinor, major, minor);
    }
}

void Checker::CheckPragma(const VpNode& form) {
    CheckLength(form, 2, std::nullopt);
    const std::string& name = Identifier(form.elements[1]);
    if (name == "troubleshoot") {
        script_.isForTroubleshooting = true;
    } else if (name == "sources") {
        for (size_t i = 2; i < form.elements.size(); i++) {
            script_.sources.push_back(String(form.elements[i]));
        }
    } else {
        VpCompileError("invalid pragma: %s", name.c_str());
    }
}

void Checker::CheckProbe(const VpNode& form) {
    CheckLength(form, 2, std::nullopt);
    context_ = Identifier(form.elements[1], kProbeNameSize);
    CheckBody(form, 2, Use::Statement);
}

void Checker::CheckFunction(const VpNode& form) {
    CheckLength(form, 3, std::nullopt);
    const std::string& name = Identifier(form.elements[1]);
    const VpNode& parameters = form.elements[2];
    if (!parameters.Is(VpNodeKind::List)) {
        VpCompileError("defun %s needs parens around function parameters", name.c_str());
    }
    if (parameters.elements.size() > kMostParameters) {
        VpCompileError("defun %s has too many arguments (%zu) for this vprobe implementation (%zu)",
                       name.c_str(), parameters.elements.size(), kMostParameters);
    }
    // It may call itself.
    function_ = symbols_.DeclareFunction(name);
    for (const VpNode& parameter : parameters.elements) {
        function_->parameters.push_back({.name = Identifier(parameter)});
    }
    context_ = name;
    Unify(CheckBody(form, 3, Use::Value), &function_->result);
}

void Checker::DeclareAggr(const VpNode& form) {
    CheckLength(form, 4, 5);
    const std::string& name = Identifier(form.elements[1]);
    const uint64_t numIntegers = Integer(form.elements[2]);
    const uint64_t numStrings = Integer(form.elements[3]);
    const VpStorage storage =
        form.elements.size() == 5 ? Storage(form.elements[4]) : VpStorage::PerDomain;
    if (numIntegers > kMostKeys || numStrings > kMostKeys ||
        numIntegers + numStrings > kMostKeyWords) {
        VpCompileError("too many keys in defaggr %s", name.c_str());
    }
    if (storage == VpStorage::PerThread) {
        VpCompileError("aggregates cannot be perthread: %s", name.c_str());
    }
    if (storage == VpStorage::PerHost) {
        VpCompileError("perhost aggregates are not supported: %s", name.c_str());
    }
    symbols_.DeclareAggr(name, static_cast<uint32_t>(numIntegers),
                         static_cast<uint32_t>(numStrings));
}

void Checker::DeclareBag(const VpNode& form) {
    CheckLength(form, 3, 4);
    const std::string& name = Identifier(form.elements[1]);
    const uint64_t capacity = Integer(form.elements[2]);
    const VpStorage storage =
        form.elements.size() == 4 ? Storage(form.elements[3]) : VpStorage::PerDomain;
    if (storage == VpStorage::PerThread) {
        VpCompileError("bags cannot be perthread: %s", name.c_str());
    }
    if (storage == VpStorage::PerHost) {
        VpCompileError("perhost bags not supported: %s", name.c_str());
    }
    symbols_.DeclareBag(name, capacity);
}

void Checker::DeclareInteger(const VpNode& form) {
    CheckLength(form, 2, 4);
    const std::string& name = Identifier(form.elements[1]);
    const uint64_t value = form.elements.size() >= 3 ? Integer(form.elements[2]) : 0;
    const VpStorage storage =
        form.elements.size() == 4 ? Storage(form.elements[3]) : VpStorage::PerThread;
    if (storage == VpStorage::PerHost) {
        VpCompileError("perhost integers are not supported: %s", name.c_str());
    }
    symbols_.DeclareInteger(name, value, storage);
}

void Checker::CheckTop(const VpNode& form) {
    VpCompileAt(form.line);
    if (!form.Is(VpNodeKind::List)) {
        VpCompileError("Non s-expression at top level");
    }
    if (form.elements.empty()) {
        VpCompileError("Sexp with no arguments");
    }
    context_ = "top-level";
    function_ = nullptr;
    switch (form.Head()) {
        case VpNodeKind::Version:
            return CheckVersion(form);
        case VpNodeKind::Pragma:
            return CheckPragma(form);
        case VpNodeKind::VProbe:
            return CheckProbe(form);
        case VpNodeKind::Defun:
            return CheckFunction(form);
        case VpNodeKind::DefAggr:
            return DeclareAggr(form);
        case VpNodeKind::DefBag:
            return DeclareBag(form);
        case VpNodeKind::DefInteger:
            return DeclareInteger(form);
        case VpNodeKind::DefString:
            CheckLength(form, 2, 3);
            return symbols_.DeclareString(
                Identifier(form.elements[1]),
                form.elements.size() == 3 ? String(form.elements[2]) : std::string());
        default:
            VpCompileError("invalid s-expression at top level");
    }
}

// ---- Expressions -------------------------------------------------------------------------------

VpTypeSlot* Checker::CheckBody(const VpNode& list, size_t first, Use lastUse) {
    VpTypeSlot* result = &integer_;
    for (size_t i = first; i < list.elements.size(); i++) {
        const bool isLast = i + 1 == list.elements.size();
        result = Check(list.elements[i], isLast ? lastUse : Use::Statement);
    }
    return result;
}

VpTypeSlot* Checker::CheckSample(const VpNode& list) {
    CheckLength(list, 5, 5);
    VpTypeSlot* const aggregate = FindNamed(list.elements[1], true);
    const VpNode& integers = list.elements[2];
    const VpNode& strings = list.elements[3];
    if (!integers.Is(VpNodeKind::List)) {
        VpCompileError("aggr integer args not enclosed in ()'s");
    }
    if (integers.elements.size() > kMostKeys) {
        VpCompileError("aggregation uses %zu integer keys, exceeds maximum %lu keys",
                       integers.elements.size(), kMostKeys);
    }
    for (const VpNode& key : integers.elements) {
        Unify(Check(key, Use::Value), &integer_);
    }
    if (!strings.Is(VpNodeKind::List)) {
        VpCompileError("aggr string args not enclosed in ()'s");
    }
    if (strings.elements.size() > kMostKeys) {
        VpCompileError("aggregation uses %zu string keys, exceeds maximum %lu keys",
                       strings.elements.size(), kMostKeys);
    }
    for (const VpNode& key : strings.elements) {
        Unify(Check(key, Use::Value), &string_);
    }
    VpTypeSlot type = {.type = VpAggrType(static_cast<uint32_t>(integers.elements.size()),
                                          static_cast<uint32_t>(strings.elements.size()))};
    Unify(aggregate, &type);
    Unify(Check(list.elements[4], Use::Value), &integer_);
    return &integer_;
}

VpTypeSlot* Checker::CheckCond(const VpNode& list, Use use) {
    VpTypeSlot* result = nullptr;
    bool hasElse = false;
    for (size_t i = 1; i < list.elements.size(); i++) {
        const VpNode& clause = list.elements[i];
        if (clause.elements.size() != 2) {
            VpCompileError("expected: (cond (test0 branch0) ... (testN branchN))");
        }
        const VpNode& test = clause.elements[0];
        Unify(Check(test, Use::Value), &integer_);
        hasElse = hasElse || (test.Is(VpNodeKind::Integer) && test.value != 0);
        VpTypeSlot* const branch = Check(clause.elements[1], use);
        if (use == Use::Value) {
            if (result != nullptr) {
                Unify(branch, result);
            }
            result = branch;
        }
    }
    if (use == Use::Statement) {
        return nullptr;
    }
    if (result == nullptr) {
        return &integer_;
    }
    if (!hasElse) {
        Unify(result, &integer_);  // 0 when no test holds
    }
    return result;
}

VpTypeSlot* Checker::CheckTry(const VpNode& list, Use use) {
    CheckLength(list, 3, 3);
    VpTypeSlot* const body = Check(list.elements[1], use);
    VpTypeSlot* const handler = Check(list.elements[2], use);
    if (use == Use::Statement) {
        return nullptr;
    }
    Unify(body, handler);
    return body;
}

void Checker::CheckFor(const VpNode& list, Use use) {
    if (use == Use::Value) {
        VpCompileError("expression tries to use for loop result");
    }
    CheckLength(list, 5, 5);
    Check(list.elements[1], Use::Statement);
    Unify(Check(list.elements[2], Use::Value), &integer_);
    Check(list.elements[3], Use::Statement);
    Check(list.elements[4], Use::Statement);
}

void Checker::CheckReturn(const VpNode& list, Use use) {
    if (use == Use::Value) {
        VpCompileError("expression tries to use the result of a return");
    }
    CheckLength(list, 2, 2);
    Unify(Check(list.elements[1], Use::Value),
          function_ != nullptr ? &function_->result : &integer_);
}

VpTypeSlot* Checker::CheckBuiltin(const char* name, const char* signature, const VpNode& call) {
    const char* letter = signature + 1;
    for (size_t i = 1; i < call.elements.size(); i++) {
        if (*letter == '\0') {
            VpCompileError("too many arguments in call to '%s'", name);
        }
        const VpNode& argument = call.elements[i];
        VpTypeSlot* const type =
            *letter == 'I' ? FindNamed(argument, true) : Check(argument, Use::Value);
        if (*letter != 'x') {
            UnifyArgument(type, SlotOfLetter(*letter));
        }
        if (letter[1] == '?') {
            letter += 2;
        } else if (letter[1] != '*') {
            letter++;
        }
    }
    if (*letter != '\0' && letter[1] != '?' && letter[1] != '*') {
        VpCompileError("too few arguments in call to '%s'", name);
    }
    return SlotOfLetter(signature[0]);
}

VpTypeSlot* Checker::CheckFunctionCall(VpFunction* function, const VpNode& call) {
    const size_t numArguments = call.elements.size() - 1;
    if (numArguments < function->parameters.size()) {
        VpCompileError("too few arguments in call to '%s'", function->name.c_str());
    }
    if (numArguments > function->parameters.size()) {
        VpCompileError("too many arguments in call to '%s'", function->name.c_str());
    }
    for (size_t i = 0; i < numArguments; i++) {
        UnifyArgument(Check(call.elements[i + 1], Use::Value), &function->parameters[i].type);
    }
    return &function->result;
}

VpTypeSlot* Checker::CheckCall(const VpNode& call) {
    const VpNode& head = call.elements[0];
    const std::string& name = head.Is(VpNodeKind::Operator) ? head.text : Identifier(head);
    if (const VpOperation* const operation = VpFindOperation(name)) {
        return CheckBuiltin(name.c_str(), operation->signature, call);
    }
    if (const VpBuiltin* const builtin = VpBuiltinLookup(name)) {
        return CheckBuiltin(name.c_str(), builtin->signature, call);
    }
    VpFunction* const function = symbols_.FindFunction(name);
    if (function == nullptr) {
        VpCompileError("call to undefined function: %s", name.c_str());
    }
    return CheckFunctionCall(function, call);
}

VpTypeSlot* Checker::CheckList(const VpNode& list, Use use) {
    if (list.elements.empty()) {
        VpCompileError("Sexp with no arguments");
    }
    const VpNodeKind head = list.Head();
    switch (head) {
        case VpNodeKind::List:
        case VpNodeKind::Integer:
        case VpNodeKind::String:
            VpCompileError("bogus beginning of s-expression");
        case VpNodeKind::Version:
            VpCompileError("version declaration not at top level");
        case VpNodeKind::Pragma:
            VpCompileError("pragma not at top level");
        case VpNodeKind::VProbe:
            VpCompileError("probe definition not at top level");
        case VpNodeKind::Defun:
            VpCompileError("function definition not at top level");
        case VpNodeKind::DefAggr:
        case VpNodeKind::DefBag:
        case VpNodeKind::DefInteger:
        case VpNodeKind::DefString:
            VpCompileError("variable definition not at top level");
        case VpNodeKind::Aggr:
            return CheckSample(list);
        case VpNodeKind::Cond:
            return CheckCond(list, use);
        case VpNodeKind::For:
            CheckFor(list, use);
            return nullptr;
        case VpNodeKind::Break:
        case VpNodeKind::Continue:
            if (use == Use::Value) {
                VpCompileError("expression tries to use the result of %s",
                               head == VpNodeKind::Break ? "break" : "continue");
            }
            CheckLength(list, 1, 1);
            return nullptr;
        case VpNodeKind::Return:
            CheckReturn(list, use);
            return nullptr;
        case VpNodeKind::Do:
            return CheckBody(list, 1, use);
        case VpNodeKind::Try:
            return CheckTry(list, use);
        case VpNodeKind::Identifier:
        case VpNodeKind::Operator:
            return CheckCall(list);
    }
    return nullptr;
}

VpTypeSlot* Checker::Check(const VpNode& node, Use use) {
    VpCompileAt(node.line);
    switch (node.kind) {
        case VpNodeKind::Integer:
            return &integer_;
        case VpNodeKind::String:
            return &string_;
        case VpNodeKind::Identifier:
            return FindNamed(node, false);
        case VpNodeKind::List:
            return CheckList(node, use);
        default:
            VpCompileError("syntax error: invalid token in expression argument");
    }
}

}  // namespace

void VpCheckScript(const std::vector<VpNode>& forms, VpSymbols* symbols, VpCompiledScript* script) {
    Checker checker(symbols, script);
    for (const VpNode& form : forms) {
        checker.CheckTop(form);
    }
}
