// The passes of the compiler, and what they hand on. All of it lives for one compile.
//
// Every pass throws a VpCompileFailure (error.h) at the first error.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "lib/vprobe/compiler.h"
#include "lib/vprobe/emitted.h"
#include "lib/vprobe/error.h"
#include "lib/vprobe/instance.h"

// ---- reader.cc ---------------------------------------------------------------------------------

enum class VpNodeKind : uint8_t {
    List,
    Integer,
    String,
    Identifier,
    Operator,
    // Words of the language.
    Aggr,
    Break,
    Cond,
    Continue,
    DefAggr,
    DefBag,
    DefInteger,
    DefString,
    Defun,
    Do,
    For,
    Pragma,
    Return,
    Try,
    Version,
    VProbe,
};

struct VpNode {
    VpNodeKind kind = VpNodeKind::List;
    uint64_t value = 0;            // of an integer
    std::string text;              // of a string, an identifier or an operator
    std::vector<VpNode> elements;  // of a list
    int line = 1;                  // where it begins

    bool Is(VpNodeKind wanted) const { return kind == wanted; }
    // The kind of a list's first element; List for an empty list and for what is no list.
    VpNodeKind Head() const { return elements.empty() ? VpNodeKind::List : elements[0].kind; }
};

// The forms at the top level. Lists are at most 50 levels deep.
std::vector<VpNode> VpParseScript(const std::string& text);

// ---- language.cc -------------------------------------------------------------------------------

// How an operator or a builtin is compiled.
enum class VpForm : uint8_t {
    Add,
    Multiply,
    Or,
    And,
    Xor,
    Subtract,
    Divide,
    Remainder,
    ShiftLeft,
    ShiftRight,
    Greater,
    Less,
    GreaterOrEqual,
    LessOrEqual,
    Equal,
    NotEqual,
    Not,
    Invert,
    LogicalAnd,
    LogicalOr,
    // A callout, with `words` before the arguments. Those of signature I are passed by address.
    Callout,
    CalloutForString,  // the word behind `words` is a string of this call's own, for the result
    CalloutForSharedString,  // of all calls of the builtin
    CalloutOnShared,         // the first argument is an integer that threads share
    // With code of their own.
    Addr2Sym,
    Assert,
    FindConst,
    Printf,
    SetInt,
    Stack,
    // Nobody has the rights for it.
    NotAllowed,
    NotSupported,
};

struct VpOperation {
    const char* name;
    const char* signature;  // as in language.h
    uint32_t cost;
    VpForm form;
    VpCallout callout = VP_CALLOUT_RUNTIME;
    std::array<uint32_t, 2> words = {};
    uint32_t numWords = 0;
};
// Null when the name is neither an operator nor one of these builtins.
const VpOperation* VpFindOperation(std::string_view name);

// ---- symbols.cc --------------------------------------------------------------------------------

// A type that may not be known yet. Those that must be equal are linked.
struct VpTypeSlot {
    VpType type = kVpTypeUnknown;
    VpTypeSlot* link = nullptr;
};

struct VpVariable {
    VpTypeSlot type;
    uint32_t index;  // in the table of variables
};

struct VpParameter {
    std::string name;
    VpTypeSlot type;
};

struct VpFunction {
    std::string name;
    std::vector<VpParameter> parameters;
    VpTypeSlot result;
    // Once it has been emitted.
    uint32_t codeOffset = 0;
    uint32_t maxWords = 0;  // that it pushes

    // The place of a parameter; -1 when there is none of that name.
    int FindParameter(std::string_view parameter) const;
};

enum class VpStorage : uint8_t { PerThread = 0, PerDomain = 1, PerHost = 2 };

// What a script has defined. The calls that add a variable give it its place, with its first value,
// and return its index in the table of variables.
class VpSymbols {
  public:
    explicit VpSymbols(VpInstance* instance) : instance_(*instance) {}

    void DeclareInteger(const std::string& name, uint64_t value, VpStorage storage);
    void DeclareString(const std::string& name, std::string_view value);
    void DeclareBag(const std::string& name, uint64_t capacity);
    void DeclareAggr(const std::string& name, uint32_t numIntegers, uint32_t numStrings);
    // A string of each thread's own, for results.
    uint32_t AddResultString();
    uint32_t AddStringConstant(std::string_view text);

    VpFunction* DeclareFunction(const std::string& name);

    // Null when there is none.
    VpVariable* FindVariable(const std::string& name);
    VpFunction* FindFunction(const std::string& name);
    const VpVarDesc& Describe(uint32_t variable) const;

  private:
    uint32_t Register(VpType type);
    uint32_t Register(const std::string& name, VpType type);
    VpVarDesc& DescOf(uint32_t variable);
    VpSlot& TakeSlot(uint32_t variable, const std::string& name);

    VpInstance& instance_;
    uint16_t usedSlots_ = 0;
    // Pointers to both kinds stay valid.
    std::unordered_map<std::string, VpVariable> variables_;
    std::unordered_map<std::string, VpFunction> functions_;
};

// ---- checker.cc --------------------------------------------------------------------------------

// Checks every form and the type of every expression, and declares what the script defines. What
// passes has the elements that the emitter expects, in number and kind.
void VpCheckScript(const std::vector<VpNode>& forms, VpSymbols* symbols, VpCompiledScript* script);

// ---- emitter.cc --------------------------------------------------------------------------------

// Writes the code of every function and probe.
void VpEmitScript(const std::vector<VpNode>& forms, VpSymbols* symbols, VpInstance* instance,
                  VpCompiledScript* script);
