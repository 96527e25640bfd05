// The interpreter: memory, names and evaluation.
#include "lib/scheme/scheme.h"

#include <atomic>
#include <cstdarg>
#include <cstring>
#include <utility>

#include "lib/log/log.h"
#include "lib/misc/allocate.h"
#include "lib/panic/panic.h"
#include "lib/scheme/schemeInt.h"
#include "lib/string/str.h"

namespace scheme {
namespace {

// Also the largest single request: AddChunk refuses anything bigger, however much room is left.
constexpr size_t kChunkBytes = 16 * 1024 - 16;
// Reached in whole chunks: 320 of 16,368 bytes are 5,237,760 and fit, a 321st would exceed
// 5,242,880.
constexpr size_t kMaxArenaBytes = 5 * 1024 * 1024;
constexpr int kMaxDepth = 800;
constexpr int kMaxCalls = 100'000;
// The largest depth that a symbol can remember, which it keeps in a uint8_t.
constexpr unsigned kMaxFrames = 255;

SchemeInterp* baseInterp;

// XOR of the bytes, cut to 16 buckets. Order doesn't count: "ab" and "ba" both give 0x61 ^ 0x62 =
// 3. The number is the same for every scope, so Resolve computes it once for the whole chain.
unsigned BucketOf(const char* name) {
    unsigned hash = 0;
    for (; *name != '\0'; name++) {
        hash ^= static_cast<unsigned char>(*name);
    }
    return hash & 15;
}

Binding* FindInScope(const GlobalScope& scope, const char* name, unsigned bucket) {
    for (Binding* binding = scope.buckets[bucket]; binding != nullptr; binding = binding->next) {
        if (strcmp(binding->name, name) == 0) {
            return binding;
        }
    }
    return nullptr;
}

// A second definition overwrites the value in the existing binding and doesn't add another,
// because symbols remember the binding's address and must see the new value.
void DefineGlobal(const char* name, SchemeValue value, SchemeInterp* interp) {
    const unsigned bucket = BucketOf(name);
    Binding* binding = FindInScope(interp->globals, name, bucket);
    if (binding != nullptr) {
        binding->value = value;
        return;
    }
    binding = interp->arena.New<Binding>();
    *binding = {name, value, interp->globals.buckets[bucket]};
    interp->globals.buckets[bucket] = binding;
}

// Searches the frames from the innermost outwards, then the global scopes from the interpreter's
// own to its ancestors. What it finds is noted in the symbol for Lookup. Depth and slot hold for
// every later call, since they follow from how the lambdas are nested in the text.
SchemeValue Resolve(SymbolNode* symbol, SchemeInterp* interp) {
    // An internal define counts from when it has run. As long as one may still come between the
    // symbol and what it means now, the meaning isn't remembered.
    bool mayChange = false;
    unsigned depth = 0;
    Frame* frame = interp->frame;
    for (; frame->lambda != nullptr; frame = frame->parent, depth++) {
        if (depth > kMaxFrames) {
            Fail("lexical nesting too deep.\n");
        }
        for (int slot = 0; slot < frame->lambda->numSlots; slot++) {
            if (strcmp(frame->lambda->slotNames[slot], symbol->name) != 0) {
                continue;
            }
            // An empty slot belongs to an internal define that hasn't run yet. The search goes on
            // outwards: a body that uses x before its own define of x gets the outer x now and the
            // inner one afterwards, so neither may be noted.
            if (frame->slots[slot]) {
                if (!mayChange) {
                    symbol->isLocal = true;
                    symbol->depth = static_cast<uint8_t>(depth);
                    symbol->slot = static_cast<uint8_t>(slot);
                }
                return frame->slots[slot];
            }
            mayChange = true;
        }
    }
    const unsigned bucket = BucketOf(symbol->name);
    for (const GlobalScope* scope = frame->globals; scope != nullptr; scope = scope->parent) {
        Binding* binding = FindInScope(*scope, symbol->name, bucket);
        if (binding != nullptr) {
            if (!mayChange) {
                symbol->binding = binding;
                // The binding is good only for the interpreter that found it. Another one running
                // the same program has a different id and resolves the name anew.
                symbol->scopeId = frame->globals->id;
            }
            return binding->value;
        }
    }
    Fail("unbound variable.\n");
}

// The fast path: takes the place that Resolve noted in the symbol and searches only if there is
// none or it doesn't hold now.
SchemeValue Lookup(SchemeValue expression, SchemeInterp* interp) {
    SymbolNode* symbol = As<SymbolNode>(expression);
    if (symbol->isLocal) {
        Frame* frame = interp->frame;
        for (unsigned depth = symbol->depth; depth > 0; depth--) {
            frame = frame->parent;
        }
        // The place was noted in an earlier call perhaps; in this one the define that fills the
        // slot may not have run yet. Resolve then looks further out.
        if (frame->slots[symbol->slot]) {
            return frame->slots[symbol->slot];
        }
    } else if (symbol->scopeId == interp->frame->globals->id) {
        return symbol->binding->value;
    }
    interp->node = expression;
    return Resolve(symbol, interp);
}

SchemeValue Eval(SchemeValue expression, SchemeInterp* interp);

// Memory that a call took is given back when its result refers to none of it: then nothing does,
// since a call can store only into its own frame. The exception are its arguments, which belong to
// the caller: a define among them stores there, and `outerDefines` counts it.
SchemeValue ApplyClosure(SchemeValue expression, const ClosureObject* closure,
                         SchemeInterp* interp) {
    const ApplyNode* call = As<ApplyNode>(expression);
    const LambdaNode* lambda = closure->lambda;
    interp->node = expression;
    // Checked before any argument is evaluated, so a call with the wrong count has no effects.
    if (call->count != static_cast<uint32_t>(lambda->numParameters)) {
        Fail("wrong number of arguments in:\n");
    }
    // The depth counts from before the arguments, so calls nested in them add up as well: (f (f (f
    // 1))) reaches 3. It bounds the native stack, as each closure call recurses through Eval.
    if (++interp->depth > kMaxDepth) {
        Fail("lambda depth limit exceeded.\n");
    }
    if (++interp->calls > kMaxCalls) {
        Fail("lambda apply limit exceeded.\n");
    }
    // Taken before the frame is made, so that a rollback gives back the frame, what the arguments
    // took and what the body took.
    const Arena::Mark mark = interp->arena.GetMark();
    const uint64_t definesBefore = interp->outerDefines;
    Frame* frame = interp->arena.New<Frame>(lambda->numSlots * sizeof(SchemeValue));
    frame->parent = closure->frame;
    frame->lambda = lambda;
    frame->globals = closure->frame->globals;
    // The caller's frame is still the current one here, so the arguments see the caller's names.
    // They are evaluated from first to last, unlike those of a primitive with two.
    for (int slot = 0; slot < lambda->numParameters; slot++) {
        frame->slots[slot] = Eval(call->arguments[slot], interp);
    }
    // Slots after the parameters are for internal defines. Empty means "not yet run", which Lookup
    // and Resolve test for.
    for (int slot = lambda->numParameters; slot < lambda->numSlots; slot++) {
        frame->slots[slot] = {};
    }
    // The count after the arguments and before the body. Defines in the body fill this call's own
    // frame and don't matter to the caller, so the count returns to this value afterwards. From 7,
    // one define among the arguments gives 8 and two in the body 10; it is set back to 8, and 8
    // against 7 keeps the memory.
    const uint64_t defines = interp->outerDefines;

    Frame* const caller = std::exchange(interp->frame, frame);
    SchemeValue result;
    for (int statement = 0; statement < lambda->numStatements; statement++) {
        result = Eval(lambda->statements[statement], interp);
    }
    interp->frame = caller;
    interp->outerDefines = defines;
    interp->depth--;
    // A small result without outer defines lets a long series of calls run in constant memory. A
    // string, pair, closure or boxed integer as the result keeps all that the call took until an
    // enclosing call rolls back or the interpreter is freed.
    if (IsImmediate(result) && defines == definesBefore) {
        interp->arena.RollBack(mark);
    }
    return result;
}

SchemeValue ApplyPrimitive(SchemeValue expression, const PrimitiveObject* primitive,
                           SchemeInterp* interp) {
    const ApplyNode* call = As<ApplyNode>(expression);
    // The comparison uses the enumerators as numbers, so None, One and Two must stay equal to
    // their argument counts.
    if (primitive->arity != Arity::Any && call->count != static_cast<uint32_t>(primitive->arity)) {
        interp->node = expression;
        Fail("wrong number of arguments in:\n");
    }
    switch (primitive->arity) {
        case Arity::None:
            interp->node = expression;
            return primitive->none(interp);
        case Arity::One: {
            const SchemeValue argument = Eval(call->arguments[0], interp);
            // Evaluating the argument may have moved the node to something inside it. Set again,
            // it makes a failure of the primitive itself show the whole call.
            interp->node = expression;
            return primitive->one(argument, interp);
        }
        case Arity::Two: {
            // The second argument goes first. It shows when arguments define names or fail: if
            // both would fail, the second one's error is logged.
            const SchemeValue second = Eval(call->arguments[1], interp);
            const SchemeValue first = Eval(call->arguments[0], interp);
            interp->node = expression;
            return primitive->two(first, second, interp);
        }
        // Gets the expressions unevaluated and calls Scheme_EvalArgument for those it wants, so it
        // can leave some out.
        case Arity::Any:
            interp->node = expression;
            return primitive->any(call->arguments, static_cast<int>(call->count), interp);
    }
    NOT_REACHED();
}

// Names a value that Apply couldn't call. The last three kinds don't get here: Apply has taken
// closures and primitives, and Eval turns a lambda into a closure.
const char* KindName(SchemeValue value) {
    switch (TagOf(value)) {
        case Tag::Nil:
            return "nil";
        case Tag::Bool:
            return "bool";
        case Tag::SmallInt:
        case Tag::BoxedInt:
            return "int";
        case Tag::String:
            return "string";
        case Tag::Symbol:
            return "symbol";
        case Tag::Pair:
            return "pair";
        case Tag::Define:
            return "define";
        case Tag::Apply:
            return "apply";
        case Tag::Cond:
            return "cond";
        case Tag::If:
            return "if";
        case Tag::Assert:
            return "assert";
        case Tag::Lambda:
        case Tag::Closure:
        case Tag::Primitive:
            break;
    }
    NOT_REACHED();
}

// The function position is an expression too and is evaluated before the arguments. (1 2)
// evaluates to the integer 1 there and fails with type 'int'.
SchemeValue Apply(SchemeValue expression, SchemeInterp* interp) {
    const SchemeValue function = Eval(As<ApplyNode>(expression)->function, interp);
    if (TagOf(function) == Tag::Closure) {
        return ApplyClosure(expression, As<ClosureObject>(function), interp);
    }
    if (TagOf(function) == Tag::Primitive) {
        return ApplyPrimitive(expression, As<PrimitiveObject>(function), interp);
    }
    interp->node = expression;
    Fail("type '%s' cannot be applied in:\n", KindName(function));
}

// The value is computed before the name gets it, so with a global x of 4, (define x (+ x 1)) at
// the top level gives 5. A lambda can still call itself by the name, which it looks up only when
// it runs.
void Define(const DefineNode* define, SchemeInterp* interp) {
    const SchemeValue value = Eval(define->value, interp);
    // Counted for every define; ApplyClosure takes those of its own body back out.
    interp->outerDefines++;
    // Only the top frame has no lambda. A define among a call's arguments runs in the caller's
    // frame and so fills the caller's slot.
    if (interp->frame->lambda != nullptr) {
        interp->frame->slots[define->slot] = value;
    } else {
        DefineGlobal(define->name, value, interp);
    }
}

// Evaluates one expression. The chosen branch of an "if" and the last statement of a "cond" clause
// are taken up by the loop instead of a nested Eval, so chains of them don't deepen the native
// stack; calls do.
SchemeValue Eval(SchemeValue expression, SchemeInterp* interp) {
    for (;;) {
        switch (TagOf(expression)) {
            case Tag::Symbol:
                return Lookup(expression, interp);
            case Tag::Apply:
                return Apply(expression, interp);
            case Tag::Define:
                Define(As<DefineNode>(expression), interp);
                return kNil;
            case Tag::Lambda: {
                // The closure keeps the frame it was made in, which is what its free names refer
                // to. If it is a call's result, it isn't immediate, and so the frame stays.
                ClosureObject* closure = interp->arena.New<ClosureObject>();
                *closure = {As<LambdaNode>(expression), interp->frame};
                return Refer(Tag::Closure, closure);
            }
            case Tag::If: {
                const IfNode* node = As<IfNode>(expression);
                // Compared with false alone, so 0 and the empty list choose the first branch: (if
                // 0 1 2) is 1.
                expression = Eval(node->test, interp) == kFalse ? node->no : node->yes;
                continue;
            }
            case Tag::Cond: {
                const CondNode* node = As<CondNode>(expression);
                const CondClause* clause = node->clauses;
                const CondClause* const end = clause + node->count;
                while (clause != end && Eval(clause->test, interp) == kFalse) {
                    clause++;
                }
                // No clause that holds, or one with a test and no statements, gives nil; the value
                // of the test isn't returned. Past this point there is a last statement, so the
                // subtraction below can't wrap.
                if (clause == end || clause->numStatements == 0) {
                    return kNil;
                }
                for (uint32_t i = 0; i + 1 < clause->numStatements; i++) {
                    Eval(clause->statements[i], interp);
                }
                expression = clause->statements[clause->numStatements - 1];
                continue;
            }
            case Tag::Assert:
                return kNil;
            // Integers, strings and other finished values stand for themselves.
            default:
                return expression;
        }
    }
}

// Only symbols and calls carry a line; 0 means none is known.
int LineOf(SchemeValue node) {
    switch (TagOf(node)) {
        case Tag::Symbol:
            return As<SymbolNode>(node)->line;
        case Tag::Apply:
            return As<ApplyNode>(node)->line;
        default:
            return 0;
    }
}

void LogError(const Error& error, SchemeValue node) {
    // The messages bring their own newline. Those that end with "in:" lead over to the expression
    // printed next.
    Log("Scheme error: %s", error.message.c_str());
    if (!node) {
        return;
    }
    const std::string text = Scheme_ToString(node);
    if (LineOf(node) != 0) {
        Log("  %d: %s\n"
            "Note: Line numbers (above) may not correspond to the raw source\n"
            "      file if the code was preprocessed before being passed to\n"
            "      the interpreter.\n",
            LineOf(node), text.c_str());
    } else {
        Log("  %s\n", text.c_str());
    }
}

// The arity and the member that is filled must agree, because ApplyPrimitive picks the member to
// call by the arity alone.
template <Arity arity, typename Function>
void BindPrimitive(const char* name, Function PrimitiveObject::*slot, Function function,
                   SchemeInterp* interp) {
    PrimitiveObject* primitive = interp->arena.New<PrimitiveObject>();
    primitive->name = name;
    primitive->arity = arity;
    primitive->*slot = function;
    DefineGlobal(name, Refer(Tag::Primitive, primitive), interp);
}

}  // namespace

// Leaves through Eval and the primitives to Scheme_Interp, which logs the message with
// interp->node; code that may fail therefore sets the node first. Nothing on the way restores the
// frame or the depth or rolls the arena back: the next run resets the first two, and the memory
// stays taken.
void Fail(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Error error{Str_VasprintfOrPanic(format, arguments)};
    va_end(arguments);
    throw error;
}

// Frees the chunks without running destructors for what lies in them, so objects in an arena
// mustn't own anything outside it.
Arena::~Arena() {
    for (char* chunk : chunks_) {
        free(chunk);
    }
}

// Moves on to the next chunk; the rest of the previous one stays unused. Since current_ counts the
// chunks in use, it is also the index of the next, and a chunk left over from a rollback is taken
// before a new one is allocated.
void Arena::AddChunk(size_t size) {
    if (size > kChunkBytes) {
        Fail("out-of-memory---request too big %zu\n", size);
    }
    if (current_ == chunks_.size()) {
        if ((chunks_.size() + 1) * kChunkBytes > kMaxArenaBytes) {
            Fail("out-of-memory---max heap size exceeded\n");
        }
        chunks_.push_back(static_cast<char*>(Util_MallocOrPanic(kChunkBytes)));
    }
    next_ = chunks_[current_++];
    end_ = next_ + kChunkBytes;
}

// Includes chunks that a rollback has emptied, as they are kept for reuse.
size_t Arena::Size() const { return chunks_.size() * kChunkBytes; }

// Everything handed out since the mark becomes invalid, though no chunk is freed. A mark taken
// before the first chunk has chunk 0 and no end to compute.
void Arena::RollBack(Mark mark) {
    current_ = mark.chunk;
    next_ = mark.next;
    end_ = current_ == 0 ? nullptr : chunks_[current_ - 1] + kChunkBytes;
}

SchemeValue MakeString(std::string_view text, Arena* arena) {
    StringObject* string = arena->New<StringObject>(text.size() + 1);
    // The size includes the NUL: "abc" is stored as 4, and Scheme_GetString takes 1 off again.
    string->size = static_cast<uint32_t>(text.size() + 1);
    text.copy(string->bytes, text.size());
    string->bytes[text.size()] = '\0';
    return Refer(Tag::String, string);
}

// The low four bits hold the tag, which leaves 60 for a small integer. Shifting up and back shows
// whether the value fits: 2^59 comes back as -2^59 and is boxed, 2^59 - 1 is not. Two boxes with
// the same number are different words, so == doesn't find them equal; compare them with
// Scheme_GetInt.
SchemeValue MakeInt(int64_t value, Arena* arena) {
    const uint64_t shifted = static_cast<uint64_t>(value) << 4;
    if (static_cast<int64_t>(shifted) >> 4 == value) {
        return {shifted | static_cast<uint64_t>(Tag::SmallInt)};
    }
    int64_t* box = arena->New<int64_t>();
    *box = value;
    return Refer(Tag::BoxedInt, box);
}

}  // namespace scheme

using namespace scheme;

// ---- Interpreters and programs ----

void Scheme_Init() {
    VERIFY(baseInterp == nullptr);
    // The pointer is still null during this call, so the base interpreter gets no parent.
    baseInterp = Scheme_NewInterp(nullptr).release();
    DefinePrimitives(baseInterp);
}

void Scheme_Exit() { Scheme_FreeInterp(std::exchange(baseInterp, nullptr)); }

SchemeInterpPtr Scheme_NewInterp(SchemeInterp* parent) {
    static std::atomic<uint64_t> lastId;
    if (parent == nullptr) {
        parent = baseInterp;
    }
    SchemeInterpPtr interp(new SchemeInterp);
    interp->globals.parent = parent == nullptr ? nullptr : &parent->globals;
    // An id isn't used twice, while the address of a freed interpreter may be. Symbols can
    // therefore tell a binding of another interpreter by it.
    interp->globals.id = ++lastId;
    // The outermost frame. Its missing lambda ends the walk in Resolve and sends a define to the
    // global names.
    interp->top = interp->arena.New<Frame>();
    interp->top->parent = nullptr;
    interp->top->lambda = nullptr;
    interp->top->globals = &interp->globals;
    interp->frame = interp->top;
    return interp;
}

void Scheme_FreeInterp(SchemeInterp* interp) { delete interp; }

void Scheme_FreeProgram(SchemeProgram* program) { delete program; }

SchemeValue Scheme_Interp(SchemeProgram* program, SchemeInterp* interp) {
    // A failed run leaves the frame, node and counters as they were when it stopped, so each run
    // starts them afresh. For the same reason a primitive mustn't call this on the interpreter
    // that is running it: the outer run would lose its frame.
    interp->frame = interp->top;
    interp->node = {};
    interp->depth = 0;
    interp->calls = 0;
    // What a program without forms returns. A failure returns an empty value instead, which is not
    // nil.
    SchemeValue result = kNil;
    try {
        for (SchemeValue form : program->forms) {
            result = Eval(form, interp);
        }
        return result;
    } catch (const Error& error) {
        LogError(error, interp->node);
    }
    Log("Scheme: interpreter error.\n");
    return {};
}

SchemeValue Scheme_Eval(std::string_view text, SchemeInterp* interp) {
    SchemeProgramPtr program = Scheme_Parse(text);
    if (!program) {
        Warning("parse program failed -- returning null.\n");
        return {};
    }
    // Kept before it runs and even if it then fails: closures defined on the way point into its
    // nodes. The vector may grow later, which moves the pointers and not the programs.
    interp->programs.push_back(std::move(program));
    return Scheme_Interp(interp->programs.back().get(), interp);
}

// ---- Values ----

SchemeValue Scheme_Nil() { return kNil; }
SchemeValue Scheme_MakeBool(bool value) { return value ? kTrue : kFalse; }
SchemeValue Scheme_MakeInt(int64_t value, SchemeInterp* interp) {
    return MakeInt(value, &interp->arena);
}
SchemeValue Scheme_MakeString(std::string_view text, SchemeInterp* interp) {
    return MakeString(text, &interp->arena);
}
SchemeValue Scheme_MakePair(SchemeValue first, SchemeValue second, SchemeInterp* interp) {
    PairObject* pair = interp->arena.New<PairObject>();
    *pair = {first, second};
    return Refer(Tag::Pair, pair);
}

bool Scheme_IsNil(SchemeValue value) { return value == kNil; }
bool Scheme_IsBool(SchemeValue value) { return TagOf(value) == Tag::Bool; }
bool Scheme_IsTrue(SchemeValue value) { return value == kTrue; }
bool Scheme_IsInt(SchemeValue value) {
    return TagOf(value) == Tag::SmallInt || TagOf(value) == Tag::BoxedInt;
}
bool Scheme_IsString(SchemeValue value) { return TagOf(value) == Tag::String; }
bool Scheme_IsPair(SchemeValue value) { return TagOf(value) == Tag::Pair; }

int64_t Scheme_GetInt(SchemeValue value) {
    // The shift drops the tag and keeps the sign.
    return TagOf(value) == Tag::SmallInt ? static_cast<int64_t>(value.word) >> 4
                                         : *As<int64_t>(value);
}
std::string_view Scheme_GetString(SchemeValue value) {
    const StringObject* string = As<StringObject>(value);
    // The view points into the arena and leaves out the NUL, which still follows it.
    return {string->bytes, string->size - 1};
}
SchemeValue Scheme_GetFirst(SchemeValue pair) { return As<PairObject>(pair)->first; }
SchemeValue Scheme_GetSecond(SchemeValue pair) { return As<PairObject>(pair)->second; }

// ---- Primitives of the host ----

void Scheme_SetHostContext(const SchemeHostContext* context, SchemeInterp* interp) {
    // Belongs to this interpreter alone; Scheme_NewInterp doesn't pass on the parent's. An
    // inherited primitive sees the context of the interpreter that runs it.
    interp->hostContext = context;
}
const SchemeHostContext* Scheme_GetHostContext(const SchemeInterp* interp) {
    return interp->hostContext;
}

void Scheme_DefinePrimitive(const char* name, SchemePrimitive0 function, SchemeInterp* interp) {
    BindPrimitive<Arity::None>(name, &PrimitiveObject::none, function, interp);
}
void Scheme_DefinePrimitive(const char* name, SchemePrimitive1 function, SchemeInterp* interp) {
    BindPrimitive<Arity::One>(name, &PrimitiveObject::one, function, interp);
}
void Scheme_DefinePrimitive(const char* name, SchemePrimitive2 function, SchemeInterp* interp) {
    BindPrimitive<Arity::Two>(name, &PrimitiveObject::two, function, interp);
}
void Scheme_DefinePrimitive(const char* name, SchemePrimitiveN function, SchemeInterp* interp) {
    BindPrimitive<Arity::Any>(name, &PrimitiveObject::any, function, interp);
}

// Puts the node back, so that a later failure of the primitive shows its call and not this
// argument. If the argument itself fails, the node stays at the place of that failure.
SchemeValue Scheme_EvalArgument(SchemeValue expression, SchemeInterp* interp) {
    const SchemeValue node = interp->node;
    const SchemeValue value = Eval(expression, interp);
    interp->node = node;
    return value;
}
