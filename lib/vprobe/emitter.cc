// From checked forms to x86-64 code: a stack machine on the processor's stack (emitted.h).
//
// Every expression leaves one word on the stack. Registers: rbx holds the VpProbeFrame and rbp the
// frame of the current function, whose parameters are above it, the first one lowest; rax, rcx,
// rdx, rdi and rsi are scratch. The store begins with the exit for errors that code finds by
// itself.
#include <algorithm>
#include <array>
#include <cstring>
#include <initializer_list>
#include <optional>
#include <unordered_map>
#include <utility>

#include "lib/panic/panic.h"
#include "lib/vprobe/compilerInt.h"
#include "lib/vprobe/language.h"

namespace {

// What a probe may cost before it is ended. Only loops and calls look.
constexpr uint32_t kMostCost = 5000000;
constexpr uint32_t kStepCost = 10;  // of each turn of a loop and each call of a function
constexpr uint32_t kTryCost = 200;
constexpr uint32_t kSampleCost = 100000;
constexpr uint32_t kVariableCost = 20;

constexpr uint32_t kMostCallWords = 20;  // on the stack, where a builtin takes any number
constexpr uint32_t kRoom = 128;          // in the store, before every step; none is longer
// On the stack, beside the values of a body: return addresses and saved registers.
constexpr uint32_t kFrameWords = 4;

constexpr uint8_t kFrameCallouts = offsetof(VpProbeFrame, callouts);
constexpr uint8_t kFrameCallCallout = offsetof(VpProbeFrame, callCallout);
constexpr uint8_t kFrameVariables = offsetof(VpProbeFrame, variables);
constexpr uint8_t kFrameInstance = offsetof(VpProbeFrame, instance);
constexpr uint8_t kFrameCost = offsetof(VpProbeFrame, cost);
constexpr uint8_t kHeapBase = offsetof(VpInstance, perDomainHeap);
static_assert(offsetof(VpProbeFrame, stackLimit) == 0 && offsetof(VpHeap, base) == 0);

// Ends of instructions that compare.
enum Condition : uint8_t {
    kBelow = 0x2,
    kNotBelow = 0x3,
    kEqual = 0x4,
    kNotEqual = 0x5,
    kAbove = 0x7
};

// A place that `break`, `continue` and `return` can leave, or can't.
struct Scope {
    enum class Kind { Body, Loop, Try };
    Kind kind;
    uint32_t words;  // on the stack where it begins
    // Jumps whose target comes later.
    std::vector<uint32_t> toEnd = {};
    std::vector<uint32_t> toStep = {};
};

class Emitter {
  public:
    Emitter(VpSymbols* symbols, VpInstance* instance, VpCompiledScript* script)
        : symbols_(*symbols),
          instance_(*instance),
          store_(*instance->transStore),
          script_(*script) {}

    void EmitErrorExit();
    void EmitProbe(const VpNode& form);
    void EmitFunction(const VpNode& form);

  private:
    // ---- Bytes
    template <typename... Immediates>
    void Code(std::initializer_list<uint8_t> code, Immediates... immediates);
    template <typename Value>
    void Write(uint32_t offset, Value value) {
        memcpy(store_.code + offset, &value, sizeof value);
    }
    // A jump ends with its distance, whose place is returned for Link.
    uint32_t Jump(std::initializer_list<uint8_t> code);
    void Link(uint32_t jump, uint32_t target) { Write(jump, target - (jump + 4)); }
    void LinkHere(const std::vector<uint32_t>& jumps);

    // ---- Steps, which count the words on the stack
    void Pushed(uint32_t words = 1);
    void Popped(uint32_t words = 1) { words_ -= words; }
    void PushConstant(uint64_t value);
    void Drop();
    uint32_t PopAndJumpIf(Condition zero);
    uint32_t JumpAlways() { return Jump({0xe9}); }
    void AddCost(uint32_t cost);
    void CheckCost();
    uint32_t CheckStack(uint32_t words);
    void SetCheckedWords(uint32_t check, uint32_t words) {
        Write(check, static_cast<uint32_t>(words * sizeof(uint64_t)));
    }
    void RaiseIf(Condition condition, VpRaisedCode code);
    void CallOut(VpCallout callout, uint32_t words);
    void Fold(std::initializer_list<uint8_t> operation, const VpNode& call);
    void Compare(Condition condition);
    void InvertLogical();
    void Divide(bool remainder);
    void Convert(const RateConv_Ratio& ratio);

    // ---- Expressions
    void Emit(const VpNode& node);
    void EmitBody(const VpNode& list, size_t first);
    void EmitList(const VpNode& list);
    void EmitArguments(const VpNode& call, const char* signature);
    void EmitIdentifier(const std::string& name);
    void PushAddress(const VpNode& node);
    void EmitCall(const VpNode& call);
    void EmitOperation(const VpOperation& operation, const VpNode& call);
    void EmitCallout(const VpOperation& operation, const VpNode& call,
                     std::optional<uint32_t> result);
    void EmitLogical(const VpNode& call, bool isAnd);
    void EmitAddr2Sym(const VpOperation& operation, const VpNode& call);
    void EmitAssert(const VpNode& call);
    void EmitFindConst(const VpOperation& operation, const VpNode& call);
    void EmitPrintf(const VpOperation& operation, const VpNode& call);
    void EmitSetInt(const VpNode& call);
    void EmitStack(const VpOperation& operation, const VpNode& call);
    void EmitBuiltin(const VpBuiltin& builtin, const VpNode* call);
    void EmitFunctionCall(const VpFunction& function, const VpNode& call);
    void EmitSample(const VpNode& list);
    void EmitCond(const VpNode& list);
    void EmitFor(const VpNode& list);
    void EmitTry(const VpNode& list);
    void EmitLoopExit(bool isBreak);
    void EmitReturn(const VpNode& list);
    Scope& FindScope(Scope::Kind kind, const char* name);
    uint32_t SharedString(const VpOperation& operation);

    VpSymbols& symbols_;
    VpInstance& instance_;
    VpTransStore& store_;
    VpCompiledScript& script_;

    // Of the body that is being emitted.
    VpFunction* function_ = nullptr;
    uint32_t words_ = 0;  // on the stack
    uint32_t maxWords_ = 0;
    std::vector<Scope> scopes_;
    std::vector<uint32_t> recursions_;  // stack checks before calls of the function by itself

    std::unordered_map<const VpOperation*, uint32_t> sharedStrings_;
};

// ---- Bytes -------------------------------------------------------------------------------------

template <typename... Immediates>
void Emitter::Code(std::initializer_list<uint8_t> code, Immediates... immediates) {
    if (store_.capacity - store_.used < kRoom) {
        VpCompileError("not enough space in the vprobe translation store");
    }
    memcpy(store_.code + store_.used, std::data(code), code.size());
    store_.used += static_cast<uint32_t>(code.size());
    ((Write(store_.used, immediates), store_.used += sizeof immediates), ...);
}

uint32_t Emitter::Jump(std::initializer_list<uint8_t> code) {
    Code(code, uint32_t{0});
    return store_.used - 4;
}

void Emitter::LinkHere(const std::vector<uint32_t>& jumps) {
    for (const uint32_t jump : jumps) {
        Link(jump, store_.used);
    }
}

// ---- Steps -------------------------------------------------------------------------------------

void Emitter::Pushed(uint32_t words) {
    words_ += words;
    maxWords_ = std::max(maxWords_, words_);
}

void Emitter::PushConstant(uint64_t value) {
    if (value <= INT32_MAX) {
        Code({0x68}, static_cast<uint32_t>(value));  // push value
    } else {
        Code({0x48, 0xb8}, value);  // mov rax, value
        Code({0x50});               // push rax
    }
    Pushed();
}

void Emitter::Drop() {
    Code({0x48, 0x81, 0xc4}, uint32_t{8});  // add rsp, 8
    Popped();
}

uint32_t Emitter::PopAndJumpIf(Condition zero) {
    Code({0x58, 0x48, 0x83, 0xf8, 0x00});  // pop rax; cmp rax, 0
    Popped();
    return Jump({0x0f, static_cast<uint8_t>(0x80 | zero)});
}

void Emitter::AddCost(uint32_t cost) {
    if (cost != 0) {
        Code({0x48, 0xc7, 0xc1}, cost);        // mov rcx, cost
        Code({0x48, 0x01, 0x4b, kFrameCost});  // add [rbx + cost], rcx
    }
}

void Emitter::CheckCost() {
    AddCost(kStepCost);
    Code({0x48, 0xc7, 0xc1}, kMostCost);   // mov rcx, kMostCost
    Code({0x48, 0x39, 0x4b, kFrameCost});  // cmp [rbx + cost], rcx
    RaiseIf(kNotBelow, VP_RAISED_COST);
}

// Returns the place of the number, for SetCheckedWords.
uint32_t Emitter::CheckStack(uint32_t words) {
    Code({0x48, 0x8b, 0x03});               // mov rax, [rbx + stackLimit]
    Code({0x48, 0x81, 0xc0}, uint32_t{0});  // add rax, bytes
    const uint32_t check = store_.used - 4;
    SetCheckedWords(check, words);
    Code({0x48, 0x39, 0xe0});  // cmp rax, rsp
    RaiseIf(kNotBelow, VP_RAISED_STACK);
    return check;
}

void Emitter::RaiseIf(Condition condition, VpRaisedCode code) {
    Code({0xb9}, static_cast<uint32_t>(code));  // mov ecx, code
    Link(Jump({0x0f, static_cast<uint8_t>(0x80 | condition)}), 0);
}

void Emitter::EmitErrorExit() {
    Code({0x48, 0x89, 0xcf});                  // mov rdi, rcx
    Code({0x48, 0x8b, 0x43, kFrameCallouts});  // mov rax, [rbx + callouts]
    Code({0x48, 0x8b, 0x80}, static_cast<uint32_t>(VP_CALLOUT_RAISE_CODE * sizeof(void*)));
    Code({0x48, 0x83, 0xe4, 0xf0});        // and rsp, -16: the script left it anywhere
    Code({0x0f, 0xae, 0xe8, 0xff, 0xd0});  // lfence; call rax, which doesn't return
}

void Emitter::CallOut(VpCallout callout, uint32_t words) {
    Code({0xbf}, words);                       // mov edi, words
    Code({0x48, 0x89, 0xe6});                  // mov rsi, rsp
    Code({0x48, 0x8b, 0x43, kFrameCallouts});  // mov rax, [rbx + callouts]
    Code({0x48, 0x8b, 0x90}, static_cast<uint32_t>(callout * sizeof(void*)));  // mov rdx, [rax + n]
    Code({0x48, 0x8b, 0x43, kFrameCallCallout});  // mov rax, [rbx + callCallout]
    Code({0x0f, 0xae, 0xe8, 0xff, 0xd0});         // lfence; call rax
    Code({0x48, 0x81, 0xc4}, static_cast<uint32_t>(words * sizeof(uint64_t)));  // add rsp, bytes
    Code({0x50});                                                               // push rax
    Popped(words);
    Pushed();
}

// `operation` takes rax and rdx to rax.
void Emitter::Fold(std::initializer_list<uint8_t> operation, const VpNode& call) {
    Code({0x58});  // pop rax
    for (size_t i = 2; i < call.elements.size(); i++) {
        Code({0x5a});  // pop rdx
        Code(operation);
        Popped();
    }
    Code({0x50});  // push rax
}

void Emitter::Compare(Condition condition) {
    Code({0x58, 0x5a, 0x48, 0x39, 0xd0});  // pop rax; pop rdx; cmp rax, rdx
    Code({0xb8}, uint32_t{0});             // mov eax, 0
    Code({0x0f, static_cast<uint8_t>(0x90 | condition), 0xc0, 0x50});  // setCC al; push rax
    Popped();
}

void Emitter::InvertLogical() {
    Code({0x58, 0x48, 0x85, 0xc0});  // pop rax; test rax, rax
    Code({0xb8}, uint32_t{0});       // mov eax, 0
    Code({0x0f, 0x94, 0xc0, 0x50});  // sete al; push rax
}

void Emitter::Divide(bool remainder) {
    Code({0x58, 0x5a, 0x48, 0x83, 0xfa, 0x00});  // pop rax; pop rdx; cmp rdx, 0
    RaiseIf(kEqual, VP_RAISED_DIVISION);
    Code({0x48, 0x89, 0xd1, 0x48, 0x33, 0xd2, 0x48, 0xf7,
          0xf1});  // mov rcx, rdx; xor rdx, rdx; div rcx
    if (remainder) {
        Code({0x48, 0x89, 0xd0});  // mov rax, rdx
    }
    Code({0x50});  // push rax
    Popped();
}

// Like RateConv_ConvertNearest: the last bit that is shifted out rounds.
void Emitter::Convert(const RateConv_Ratio& ratio) {
    Code({0x58, 0x48, 0xba}, uint64_t{ratio.multiplier});  // pop rax; mov rdx, multiplier
    Code({0x48, 0xf7, 0xe2, 0xf8});                        // mul rdx; clc
    Code({0xb9}, ratio.shift);                             // mov ecx, shift
    Code({0x48, 0x0f, 0xad, 0xd0});                        // shrd rax, rdx, cl
    Code({0x48, 0x81, 0xd0}, uint32_t{0});                 // adc rax, 0
    Code({0x50});                                          // push rax
}

// ---- Probes and functions ----------------------------------------------------------------------

// Leaves the value of the last element, or 0.
void Emitter::EmitBody(const VpNode& list, size_t first) {
    for (size_t i = first; i < list.elements.size(); i++) {
        if (i != first) {
            Drop();
        }
        Emit(list.elements[i]);
    }
    if (first >= list.elements.size()) {
        PushConstant(0);
    }
}

void Emitter::EmitProbe(const VpNode& form) {
    const std::string& name = form.elements[1].text;
    const uint32_t entry = store_.used;
    words_ = maxWords_ = kFrameWords;
    const uint32_t check = CheckStack(0);
    scopes_.assign(1, {.kind = Scope::Kind::Body, .words = words_});
    EmitBody(form, 2);
    LinkHere(scopes_[0].toEnd);
    Drop();
    Code({0xc3});  // ret
    SetCheckedWords(check, maxWords_);

    VpCompileAt(form.line);
    VpCompiledProbe probe = {.name = VpProbeParseName(name), .nameRef = {}, .codeOffset = entry};
    const auto ref = VpHeapAlloc(&instance_.perDomainHeap, VP_HEAP_STRING, 1,
                                 static_cast<uint32_t>(name.size() + 1));
    if (!ref) {
        VpCompileError("Probe %s: out of memory", name.c_str());
    }
    memcpy(VpHeapResolve(instance_, *ref), name.c_str(), name.size() + 1);
    probe.nameRef = *ref;
    probe.line = form.line;
    script_.probes.push_back(std::move(probe));
}

void Emitter::EmitFunction(const VpNode& form) {
    function_ = symbols_.FindFunction(form.elements[1].text);
    function_->codeOffset = store_.used;
    recursions_.clear();
    words_ = maxWords_ = kFrameWords;
    Code({0x55, 0x48, 0x89, 0xe5});  // push rbp; mov rbp, rsp
    scopes_.assign(1, {.kind = Scope::Kind::Body, .words = words_});
    EmitBody(form, 3);
    LinkHere(scopes_[0].toEnd);
    const size_t parameterBytes = function_->parameters.size() * sizeof(uint64_t);
    Code({0x58, 0x5d, 0xc2}, static_cast<uint16_t>(parameterBytes));  // pop rax; pop rbp; ret bytes
    function_->maxWords = maxWords_;
    for (const uint32_t check : recursions_) {
        SetCheckedWords(check, maxWords_);
    }
    function_ = nullptr;
}

// ---- Variables ---------------------------------------------------------------------------------

int32_t OffsetOfParameter(int parameter) { return 16 + 8 * parameter; }  // from rbp
uint32_t OffsetOfSlot(const VpVarDesc& variable) {
    return static_cast<uint32_t>(variable.slot * sizeof(VpSlot));
}

void Emitter::EmitIdentifier(const std::string& name) {
    if (const int parameter = function_ != nullptr ? function_->FindParameter(name) : -1;
        parameter >= 0) {
        Code({0xff, 0xb5}, OffsetOfParameter(parameter));  // push [rbp + offset]
        Pushed();
        return;
    }
    if (const VpBuiltin* const builtin = VpBuiltinLookup(name)) {
        EmitBuiltin(*builtin, nullptr);
        return;
    }
    AddCost(kVariableCost);
    const uint32_t index = symbols_.FindVariable(name)->index;
    const VpVarDesc& variable = symbols_.Describe(index);
    if (variable.type != kVpTypeInteger) {
        PushConstant(index);
    } else if (variable.ref) {
        PushConstant(index);
        PushConstant(VP_LOAD_VARIABLE);
        PushConstant(0);
        CallOut(VP_CALLOUT_LOAD, 3);
    } else {
        Code({0x48, 0x8b, 0x43, kFrameVariables});         // mov rax, [rbx + variables]
        Code({0x48, 0x8b, 0x80}, OffsetOfSlot(variable));  // mov rax, [rax + offset]
        Code({0x50});                                      // push rax
        Pushed();
    }
}

void Emitter::PushAddress(const VpNode& node) {
    if (const int parameter = function_ != nullptr ? function_->FindParameter(node.text) : -1;
        parameter >= 0) {
        Code({0x48, 0x8d, 0x85}, OffsetOfParameter(parameter));  // lea rax, [rbp + offset]
    } else {
        const VpVarDesc& variable = symbols_.Describe(symbols_.FindVariable(node.text)->index);
        if (variable.ref) {
            Code({0x48, 0x8b, 0x43, kFrameInstance});       // mov rax, [rbx + instance]
            Code({0x48, 0x8b, 0x40, kHeapBase});            // mov rax, [rax + base]
            Code({0x48, 0x81, 0xc0}, variable.ref.offset);  // add rax, offset
        } else {
            Code({0x48, 0x8b, 0x43, kFrameVariables});         // mov rax, [rbx + variables]
            Code({0x48, 0x81, 0xc0}, OffsetOfSlot(variable));  // add rax, offset
        }
    }
    Code({0x50});  // push rax
    Pushed();
}

void Emitter::EmitSetInt(const VpNode& call) {
    const VpNode& target = call.elements[1];
    Emit(call.elements[2]);
    if (const int parameter = function_ != nullptr ? function_->FindParameter(target.text) : -1;
        parameter >= 0) {
        Code({0x48, 0x8b, 0x04, 0x24});                          // mov rax, [rsp]
        Code({0x48, 0x89, 0x85}, OffsetOfParameter(parameter));  // mov [rbp + offset], rax
        return;
    }
    const VpVarDesc& variable = symbols_.Describe(symbols_.FindVariable(target.text)->index);
    if (variable.ref) {
        PushAddress(target);
        CallOut(VP_CALLOUT_STORE, 2);
    } else {
        Code({0x48, 0x8b, 0x14, 0x24});                    // mov rdx, [rsp]
        Code({0x48, 0x8b, 0x43, kFrameVariables});         // mov rax, [rbx + variables]
        Code({0x48, 0x89, 0x90}, OffsetOfSlot(variable));  // mov [rax + offset], rdx
    }
}

// ---- Calls -------------------------------------------------------------------------------------

// The letter for argument `index`, from 0.
char LetterOf(const char* signature, size_t index) {
    const char* letter = signature + 1;
    for (size_t i = 0; i < index && letter[1] != '*'; i++) {
        letter += letter[1] == '?' ? 2 : 1;
    }
    return *letter;
}

// The first argument ends up on top.
void Emitter::EmitArguments(const VpNode& call, const char* signature) {
    for (size_t i = call.elements.size() - 1; i > 0; i--) {
        if (LetterOf(signature, i - 1) == 'I') {
            PushAddress(call.elements[i]);
        } else {
            Emit(call.elements[i]);
        }
    }
}

uint32_t Emitter::SharedString(const VpOperation& operation) {
    const auto [string, isNew] = sharedStrings_.emplace(&operation, 0);
    if (isNew) {
        string->second = symbols_.AddResultString();
    }
    return string->second;
}

void Emitter::EmitCallout(const VpOperation& operation, const VpNode& call,
                          std::optional<uint32_t> result) {
    const auto words =
        static_cast<uint32_t>(call.elements.size() - 1 + operation.numWords + (result ? 1 : 0));
    if (words > kMostCallWords) {
        VpCompileError("The number of arguments (%u) exceeds the max (%u)", words, kMostCallWords);
    }
    EmitArguments(call, operation.signature);
    if (result) {
        PushConstant(*result);
    }
    for (uint32_t i = operation.numWords; i > 0; i--) {
        PushConstant(operation.words[i - 1]);
    }
    CallOut(operation.callout, words);
}

void Emitter::EmitLogical(const VpNode& call, bool isAnd) {
    std::vector<uint32_t> decided;
    for (size_t i = 1; i < call.elements.size(); i++) {
        Emit(call.elements[i]);
        decided.push_back(PopAndJumpIf(isAnd ? kEqual : kNotEqual));
    }
    PushConstant(isAnd);
    const uint32_t end = JumpAlways();
    Popped();
    LinkHere(decided);
    PushConstant(!isAnd);
    LinkHere({end});
}

void Emitter::EmitAddr2Sym(const VpOperation& operation, const VpNode& call) {
    if (call.elements.size() > 2) {
        PushAddress(call.elements[2]);
    } else {
        PushConstant(0);
    }
    PushConstant(symbols_.AddResultString());
    Emit(call.elements[1]);
    PushConstant(operation.words[0]);
    CallOut(operation.callout, 4);
}

void Emitter::EmitAssert(const VpNode& call) {
    Emit(call.elements[1]);
    const uint32_t holds = PopAndJumpIf(kNotEqual);
    Emit(call.elements[2]);
    PushConstant(VP_RUNTIME_ASSERT);
    CallOut(VP_CALLOUT_RUNTIME, 2);  // doesn't return
    Popped();
    LinkHere({holds});
    PushConstant(1);
}

void Emitter::EmitFindConst(const VpOperation& operation, const VpNode& call) {
    if (call.elements.size() > 2) {
        Emit(call.elements[2]);
    } else {
        PushConstant(0);
    }
    PushConstant(operation.words[0]);
    Emit(call.elements[1]);
    CallOut(operation.callout, 3);
}

void Emitter::EmitPrintf(const VpOperation& operation, const VpNode& call) {
    EmitCallout(operation, call, SharedString(operation));
    PushConstant(VP_RUNTIME_LOGSTR);
    CallOut(VP_CALLOUT_RUNTIME, 2);
}

void Emitter::EmitStack(const VpOperation& operation, const VpNode& call) {
    constexpr uint64_t kDefaults[] = {64, 1};  // how many addresses; a flag
    for (size_t i = 3; i > 1; i--) {
        if (call.elements.size() > i) {
            Emit(call.elements[i]);
        } else {
            PushConstant(kDefaults[i - 2]);
        }
    }
    Emit(call.elements[1]);
    PushConstant(operation.words[1]);
    PushConstant(operation.words[0]);
    CallOut(operation.callout, 5);
}

void Emitter::EmitOperation(const VpOperation& operation, const VpNode& call) {
    AddCost(operation.cost);
    if (operation.form <= VpForm::Invert) {
        EmitArguments(call, operation.signature);
    }
    switch (operation.form) {
        case VpForm::Add:
            return Fold({0x48, 0x03, 0xc2}, call);
        case VpForm::Multiply:
            return Fold({0x48, 0xf7, 0xe2}, call);
        case VpForm::Or:
            return Fold({0x48, 0x0b, 0xc2}, call);
        case VpForm::And:
            return Fold({0x48, 0x23, 0xc2}, call);
        case VpForm::Xor:
            return Fold({0x48, 0x33, 0xc2}, call);
        case VpForm::Subtract:
            return Fold({0x48, 0x2b, 0xc2}, call);
        case VpForm::ShiftLeft:
            return Fold({0x48, 0x89, 0xd1, 0x48, 0xd3, 0xe0}, call);  // mov rcx, rdx; shl rax, cl
        case VpForm::ShiftRight:
            return Fold({0x48, 0x89, 0xd1, 0x48, 0xd3, 0xe8}, call);  // mov rcx, rdx; shr rax, cl
        case VpForm::Divide:
        case VpForm::Remainder:
            return Divide(operation.form == VpForm::Remainder);
        case VpForm::Greater:
            return Compare(kAbove);
        case VpForm::Less:
            return Compare(kBelow);
        case VpForm::Equal:
            return Compare(kEqual);
        case VpForm::GreaterOrEqual:
            Compare(kBelow);
            return InvertLogical();
        case VpForm::LessOrEqual:
            Compare(kAbove);
            return InvertLogical();
        case VpForm::NotEqual:
            Compare(kEqual);
            return InvertLogical();
        case VpForm::Not:
            return InvertLogical();
        case VpForm::Invert:
            return Code({0x58, 0x48, 0xf7, 0xd0, 0x50});  // pop rax; not rax; push rax
        case VpForm::LogicalAnd:
        case VpForm::LogicalOr:
            return EmitLogical(call, operation.form == VpForm::LogicalAnd);
        case VpForm::CalloutOnShared: {
            const std::string& name = call.elements[1].text;
            if (function_ != nullptr && function_->FindParameter(name) >= 0) {
                VpCompileError("cannot use atomics with function parameter '%s'", name.c_str());
            }
            if (!symbols_.Describe(symbols_.FindVariable(name)->index).ref) {
                VpCompileError("cannot use atomics with per-thread integer '%s'", name.c_str());
            }
            return EmitCallout(operation, call, std::nullopt);
        }
        case VpForm::Callout:
            return EmitCallout(operation, call, std::nullopt);
        case VpForm::CalloutForString:
            return EmitCallout(operation, call, symbols_.AddResultString());
        case VpForm::CalloutForSharedString:
            return EmitCallout(operation, call, SharedString(operation));
        case VpForm::Addr2Sym:
            return EmitAddr2Sym(operation, call);
        case VpForm::Assert:
            return EmitAssert(call);
        case VpForm::FindConst:
            return EmitFindConst(operation, call);
        case VpForm::Printf:
            return EmitPrintf(operation, call);
        case VpForm::SetInt:
            return EmitSetInt(call);
        case VpForm::Stack:
            return EmitStack(operation, call);
        case VpForm::NotAllowed:
            VpCompileError("%s not allowed", operation.name);
        case VpForm::NotSupported:
            VpCompileError("%s action not supported", operation.name);
    }
}

// `call` is null for a builtin that is named like a variable.
void Emitter::EmitBuiltin(const VpBuiltin& builtin, const VpNode* call) {
    if ((builtin.flags & (VP_BUILTIN_DESTRUCTIVE | VP_BUILTIN_EXPERIMENTAL)) != 0) {
        VpCompileError("%s not allowed", builtin.name);
    }
    AddCost(builtin.cost);
    if (call != nullptr) {
        EmitArguments(*call, builtin.signature);
    }
    switch (builtin.inlined) {
        case VpInline::None: {
            const size_t numArguments = call != nullptr ? call->elements.size() - 1 : 0;
            PushConstant(VpBuiltinType(builtin) == kVpTypeString ? symbols_.AddResultString()
                                                                 : UINT64_MAX);
            PushConstant(builtin.id);
            return CallOut(VP_CALLOUT_BUILTIN, static_cast<uint32_t>(numArguments + 2));
        }
        case VpInline::ProbeName:
            return PushConstant(kVpProbeNameString);
        case VpInline::ReadTSC:
            // rdtsc; shl rdx, 32; or rax, rdx; push rax
            Code({0x0f, 0x31, 0x48, 0xc1, 0xe2, 0x20, 0x48, 0x0b, 0xc2, 0x50});
            return Pushed();
        case VpInline::PTSC:
            return CallOut(VP_CALLOUT_PTSC_GET, 0);
        case VpInline::GetNS:
            CallOut(VP_CALLOUT_PTSC_GET, 0);
            return Convert(vpTSC2NS);
        case VpInline::TSC2NS:
            return Convert(vpTSC2NS);
        case VpInline::TSC2US:
            return Convert(vpTSC2US);
        case VpInline::TSC2MS:
            return Convert(vpTSC2MS);
        case VpInline::TSCHz:
            return PushConstant(vpTSCHz);
    }
}

void Emitter::EmitFunctionCall(const VpFunction& function, const VpNode& call) {
    for (size_t i = call.elements.size() - 1; i > 0; i--) {
        Emit(call.elements[i]);
    }
    CheckCost();
    const uint32_t check = CheckStack(function.maxWords);
    if (&function == function_) {
        recursions_.push_back(check);
    }
    Link(Jump({0xe8}), function.codeOffset);  // call
    Code({0x50});                             // push rax
    Popped(static_cast<uint32_t>(function.parameters.size()));
    Pushed();
}

void Emitter::EmitCall(const VpNode& call) {
    const std::string& name = call.elements[0].text;
    if (const VpOperation* const operation = VpFindOperation(name)) {
        EmitOperation(*operation, call);
    } else if (const VpBuiltin* const builtin = VpBuiltinLookup(name)) {
        EmitBuiltin(*builtin, &call);
    } else {
        EmitFunctionCall(*symbols_.FindFunction(name), call);
    }
}

void Emitter::EmitSample(const VpNode& list) {
    AddCost(kSampleCost);
    Emit(list.elements[4]);
    const std::vector<VpNode>& integers = list.elements[2].elements;
    const std::vector<VpNode>& strings = list.elements[3].elements;
    for (const VpNode& key : integers) {
        Emit(key);
    }
    for (const VpNode& key : strings) {
        Emit(key);
    }
    EmitIdentifier(list.elements[1].text);
    PushConstant(strings.size());
    PushConstant(integers.size());
    CallOut(VP_CALLOUT_AGGR_SAMPLE, static_cast<uint32_t>(integers.size() + strings.size() + 4));
}

// ---- Control flow ------------------------------------------------------------------------------

void Emitter::EmitCond(const VpNode& list) {
    std::vector<uint32_t> ends;
    for (size_t i = 1; i < list.elements.size(); i++) {
        const std::vector<VpNode>& clause = list.elements[i].elements;
        Emit(clause[0]);
        const uint32_t next = PopAndJumpIf(kEqual);
        Emit(clause[1]);
        ends.push_back(JumpAlways());
        Popped();
        LinkHere({next});
    }
    PushConstant(0);
    LinkHere(ends);
}

void Emitter::EmitFor(const VpNode& list) {
    Emit(list.elements[1]);
    Drop();
    const uint32_t top = store_.used;
    Emit(list.elements[2]);
    const uint32_t exit = PopAndJumpIf(kEqual);

    scopes_.push_back({.kind = Scope::Kind::Loop, .words = words_});
    Emit(list.elements[4]);
    const Scope loop = std::move(scopes_.back());
    scopes_.pop_back();
    Drop();

    LinkHere(loop.toStep);
    Emit(list.elements[3]);
    Drop();
    CheckCost();
    Link(JumpAlways(), top);
    LinkHere({exit});
    LinkHere(loop.toEnd);
    PushConstant(0);
}

void Emitter::EmitTry(const VpNode& list) {
    AddCost(kTryCost);
    scopes_.push_back({.kind = Scope::Kind::Try, .words = words_});
    CallOut(VP_CALLOUT_EXC_PUSH, 0);
    Code({0x5f});                              // pop rdi
    Code({0x48, 0x8b, 0x43, kFrameCallouts});  // mov rax, [rbx + callouts]
    Code({0x48, 0x8b, 0x80}, static_cast<uint32_t>(VP_CALLOUT_SETJMP * sizeof(void*)));
    Code({0x0f, 0xae, 0xe8, 0xff, 0xd0, 0x50});  // lfence; call rax; push rax
    const uint32_t caught = PopAndJumpIf(kNotEqual);
    Emit(list.elements[1]);
    const uint32_t end = JumpAlways();
    Popped();
    LinkHere({caught});
    Emit(list.elements[2]);
    LinkHere({end});
    CallOut(VP_CALLOUT_EXC_POP, 0);
    Drop();
    scopes_.pop_back();
}

// Refuses to leave an expression with operands on the stack, which nobody would take from there.
Scope& Emitter::FindScope(Scope::Kind kind, const char* name) {
    for (size_t i = scopes_.size(); i > 0; i--) {
        Scope& scope = scopes_[i - 1];
        if (scope.kind == Scope::Kind::Try) {
            VpCompileError("%s cannot be used in a try expression", name);
        }
        if (scope.kind == kind) {
            if (scope.words != words_) {
                VpCompileError("%s cannot be used inside an operand", name);
            }
            return scope;
        }
    }
    VpCompileError("%s cannot be used outside of a loop", name);
}

void Emitter::EmitLoopExit(bool isBreak) {
    Scope& loop = FindScope(Scope::Kind::Loop, isBreak ? "break" : "continue");
    (isBreak ? loop.toEnd : loop.toStep).push_back(JumpAlways());
    Pushed();  // for what follows, which expects a value and isn't reached
}

void Emitter::EmitReturn(const VpNode& list) {
    static_cast<void>(FindScope(Scope::Kind::Body, "return"));
    Emit(list.elements[1]);
    scopes_[0].toEnd.push_back(JumpAlways());
}

void Emitter::EmitList(const VpNode& list) {
    switch (list.Head()) {
        case VpNodeKind::Aggr:
            return EmitSample(list);
        case VpNodeKind::Cond:
            return EmitCond(list);
        case VpNodeKind::For:
            return EmitFor(list);
        case VpNodeKind::Break:
        case VpNodeKind::Continue:
            return EmitLoopExit(list.Head() == VpNodeKind::Break);
        case VpNodeKind::Return:
            return EmitReturn(list);
        case VpNodeKind::Do:
            return EmitBody(list, 1);
        case VpNodeKind::Try:
            return EmitTry(list);
        default:
            return EmitCall(list);
    }
}

void Emitter::Emit(const VpNode& node) {
    VpCompileAt(node.line);
    switch (node.kind) {
        case VpNodeKind::Integer:
            return PushConstant(node.value);
        case VpNodeKind::String:
            return PushConstant(symbols_.AddStringConstant(node.text));
        case VpNodeKind::Identifier:
            return EmitIdentifier(node.text);
        case VpNodeKind::List:
            return EmitList(node);
        default:
            NOT_REACHED();
    }
}

}  // namespace

void VpEmitScript(const std::vector<VpNode>& forms, VpSymbols* symbols, VpInstance* instance,
                  VpCompiledScript* script) {
    Emitter emitter(symbols, instance, script);
    emitter.EmitErrorExit();
    for (const VpNode& form : forms) {
        VpCompileAt(form.line);
        if (form.Head() == VpNodeKind::VProbe) {
            emitter.EmitProbe(form);
        } else if (form.Head() == VpNodeKind::Defun) {
            emitter.EmitFunction(form);
        }
    }
}
