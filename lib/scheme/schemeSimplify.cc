// The one pass over a parse tree before it runs. It works bottom-up, evaluates constant expressions
// and leaves every other value and error as it was.
#include <cstring>
#include <string>
#include <string_view>

#include "lib/scheme/scheme.h"
#include "lib/scheme/schemeInt.h"

namespace scheme {
namespace {

// The longest chains that the primitives define have four letters. A longer name would have no
// function behind it.
constexpr size_t kMaxPathLetters = 4;

// Goes by the numeric order of Tag, so moving a tag across this limit changes which nodes are
// folded.
bool IsConstant(SchemeValue node) { return static_cast<unsigned>(TagOf(node)) <= 5; }

// The name is copied into the arena because callers may pass a temporary string, and the zero is
// added because the node holds a plain C string. The line is that of the call whose function is
// replaced.
SchemeValue Symbol(std::string_view name, uint16_t line, Arena* arena) {
    char* copy = static_cast<char*>(arena->Allocate(name.size() + 1));
    memcpy(copy, name.data(), name.size());
    copy[name.size()] = '\0';
    SymbolNode* symbol = arena->New<SymbolNode>();
    symbol->name = copy;
    symbol->line = line;
    return Refer(Tag::Symbol, symbol);
}

// The name of the function that a call names; empty when it doesn't.
std::string_view FunctionName(SchemeValue node) {
    if (TagOf(node) != Tag::Apply || TagOf(As<ApplyNode>(node)->function) != Tag::Symbol) {
        return {};
    }
    return As<SymbolNode>(As<ApplyNode>(node)->function)->name;
}

// The letters between "c" and "r" in a chain of car and cdr; empty for other names.
std::string_view PathLetters(std::string_view name) {
    // The plain names have one letter, so "car" gives "a" and the chain ";adr" gives "ad".
    if (name == "car" || name == "cdr") {
        return name.substr(1, 1);
    }
    // The shortest chain has four characters. The other names with a semicolon end in "=" or "?",
    // so the last letter is enough to tell them apart.
    if (name.size() > 3 && name[0] == ';' && name.back() == 'r') {
        return name.substr(1, name.size() - 2);
    }
    return {};
}

// Visit returns the node that takes the place of the one given, and every caller stores it back.
// Children are visited before their parent is folded, so a fold sees arguments that are already as
// simple as they get. Nodes are changed in place where possible; new ones come from the arena.
class Simplifier {
  public:
    explicit Simplifier(Arena* arena) : arena_(arena) {}

    SchemeValue Visit(SchemeValue node) {
        switch (TagOf(node)) {
            case Tag::Define:
                As<DefineNode>(node)->value = Visit(As<DefineNode>(node)->value);
                return node;
            case Tag::Lambda: {
                LambdaNode* lambda = As<LambdaNode>(node);
                for (int i = 0; i < lambda->numStatements; i++) {
                    lambda->statements[i] = Visit(lambda->statements[i]);
                }
                return node;
            }
            case Tag::Apply:
                return VisitApply(node);
            case Tag::Cond:
                return VisitCond(node);
            case Tag::If:
                return VisitIf(node);
            case Tag::Assert:
                return kNil;
            default:
                return node;
        }
    }

  private:
    SchemeValue VisitIf(SchemeValue node) {
        IfNode* branches = As<IfNode>(node);
        branches->test = Visit(branches->test);
        branches->yes = Visit(branches->yes);
        branches->no = Visit(branches->no);
        // Only false picks the second branch; nil and 0 count as true, as they do in the
        // primitives.
        if (IsConstant(branches->test)) {
            return branches->test == kFalse ? branches->no : branches->yes;
        }
        // Turns (if (not x) a b) into (if x b a), which saves a call. A "not" with a wrong number
        // of arguments stays, so that its error does too. A negated "=" doesn't get here, since
        // the visit has already made it ";!=".
        if (FunctionName(branches->test) == "not" && As<ApplyNode>(branches->test)->count == 1) {
            branches->test = As<ApplyNode>(branches->test)->arguments[0];
            std::swap(branches->yes, branches->no);
        }
        return node;
    }

    SchemeValue VisitCond(SchemeValue node) {
        CondNode* cond = As<CondNode>(node);
        for (uint32_t i = 0; i < cond->count; i++) {
            CondClause& clause = cond->clauses[i];
            clause.test = Visit(clause.test);
            for (uint32_t j = 0; j < clause.numStatements; j++) {
                clause.statements[j] = Visit(clause.statements[j]);
            }
        }
        // A cond needs at least one clause, as the first is read without a look at the count. If
        // its test isn't false, the cond keeps its shape and only its parts have been simplified.
        if (cond->clauses[0].test != kFalse) {
            return node;
        }
        while (cond->count > 0 && cond->clauses[0].test == kFalse) {
            // Clauses are dropped by moving the start of the array, so only those at the front can
            // go; a false test behind another clause stays.
            cond->clauses++;
            cond->count--;
        }
        if (cond->count == 0) {
            return kNil;
        }
        const CondClause& first = cond->clauses[0];
        // A first test that is true makes the clauses behind it unreachable. The single statement
        // can then stand for the whole cond, but several statements still need the clause to hold
        // them.
        return first.test == kTrue && first.numStatements == 1 ? first.statements[0] : node;
    }

    SchemeValue VisitApply(SchemeValue node) {
        ApplyNode* call = As<ApplyNode>(node);
        call->function = Visit(call->function);
        for (uint32_t i = 0; i < call->count; i++) {
            call->arguments[i] = Visit(call->arguments[i]);
        }
        // Empty if the function isn't a plain symbol, for example a lambda. Then none of the names
        // below match and the call is returned with its simplified parts.
        const std::string_view name = FunctionName(node);
        if (name == "string-append") {
            return FoldStringAppend(node);
        }
        if (name == "+" || name == "*" || name == "-") {
            return FoldArithmetic(node, name[0]);
        }
        if (name == "/") {
            return FoldDivide(node);
        }
        // Folded only for two integers. Other types and counts are left for the primitive, which
        // reports them when it runs.
        if (name == "=" && call->count == 2 && Scheme_IsInt(call->arguments[0]) &&
            Scheme_IsInt(call->arguments[1])) {
            return Scheme_MakeBool(Scheme_GetInt(call->arguments[0]) ==
                                   Scheme_GetInt(call->arguments[1]));
        }
        if (name == "and") {
            return FoldLogic(node, kFalse);
        }
        if (name == "or") {
            return FoldLogic(node, kTrue);
        }
        if (name == "not" && call->count == 1) {
            return FoldNot(node);
        }
        if (!PathLetters(name).empty() && call->count == 1) {
            FoldPath(call, PathLetters(name));
        }
        return node;
    }

    SchemeValue FoldStringAppend(SchemeValue node) {
        const ApplyNode* call = As<ApplyNode>(node);
        std::string text;
        // It's all or nothing: a single argument that isn't a constant string leaves the call as
        // it was, so a wrong type is still reported at run time.
        for (uint32_t i = 0; i < call->count; i++) {
            if (!Scheme_IsString(call->arguments[i])) {
                return node;
            }
            text += Scheme_GetString(call->arguments[i]);
        }
        return MakeString(text, arena_);
    }

    // Puts the constants together in the place of the first one. In a difference that isn't led by
    // a constant they are added up, since all of them are subtracted.
    SchemeValue FoldArithmetic(SchemeValue node, char op) {
        ApplyNode* call = As<ApplyNode>(node);
        if (call->count == 0) {
            return node;
        }
        // A single argument means a negation. The loop below would take the constant as it is and
        // make 5 of (- 5).
        if (op == '-' && call->count == 1) {
            return Scheme_IsInt(call->arguments[0])
                       ? MakeInt(Subtract(0, Scheme_GetInt(call->arguments[0])), arena_)
                       : node;
        }
        // With a variable in front the constants all count against it, so (- x 1 2) becomes (- x
        // 3). With a constant in front they are taken off it: (- 10 x 3) becomes (- 7 x).
        if (op == '-' && !Scheme_IsInt(call->arguments[0])) {
            op = '+';
        }
        // The arguments are packed in place; `kept` never runs ahead of `i`, so none is
        // overwritten before it is read. In (+ x 1 y 2), x stays at 0, the 1 reserves place 1, y
        // moves to 2 and the 2 is added to the 1, which leaves (+ x 3 y).
        uint32_t kept = 0;
        // The count itself is no valid place, so it stands for "no constant yet".
        uint32_t constant = call->count;  // its place among those kept
        int64_t value = 0;
        for (uint32_t i = 0; i < call->count; i++) {
            const SchemeValue argument = call->arguments[i];
            if (!Scheme_IsInt(argument)) {
                call->arguments[kept++] = argument;
            } else if (constant == call->count) {
                constant = kept++;
                value = Scheme_GetInt(argument);
            } else {
                const int64_t next = Scheme_GetInt(argument);
                // These are the same functions that the primitives use, so folding doesn't change
                // the arithmetic.
                value = op == '+'   ? Add(value, next)
                        : op == '*' ? Multiply(value, next)
                                    : Subtract(value, next);
            }
        }
        if (constant == call->count) {
            return kept == 1 ? call->arguments[0] : node;
        }
        call->count = kept;
        // The place was reserved when the first constant turned up, and its value is known only
        // now. If it is the only place, the constant replaces the call.
        call->arguments[constant] = MakeInt(value, arena_);
        return kept == 1 ? call->arguments[0] : node;
    }

    SchemeValue FoldDivide(SchemeValue node) {
        const ApplyNode* call = As<ApplyNode>(node);
        for (uint32_t i = 0; i < call->count; i++) {
            // The first of several arguments is the only one that isn't a divisor; a single one
            // is, since it divides 1. A zero divisor keeps the call, so the error comes when it
            // runs and only if it runs.
            const bool divides = i > 0 || call->count == 1;
            if (!Scheme_IsInt(call->arguments[i]) ||
                (divides && Scheme_GetInt(call->arguments[i]) == 0)) {
                return node;
            }
        }
        if (call->count == 0) {
            return node;
        }
        int64_t value = Scheme_GetInt(call->arguments[0]);
        if (call->count == 1) {
            value = Divide(1, value);
        }
        for (uint32_t i = 1; i < call->count; i++) {
            value = Divide(value, Scheme_GetInt(call->arguments[i]));
        }
        return MakeInt(value, arena_);
    }

    // `decisive` settles the result; the other boolean has no effect.
    SchemeValue FoldLogic(SchemeValue node, SchemeValue decisive) {
        ApplyNode* call = As<ApplyNode>(node);
        const SchemeValue neutral = decisive == kTrue ? kFalse : kTrue;
        uint32_t kept = 0;
        for (uint32_t i = 0; i < call->count; i++) {
            if (call->arguments[i] == decisive) {
                return decisive;
            }
            // The boolean without effect is dropped, but other constants such as 0 are kept.
            if (call->arguments[i] != neutral) {
                call->arguments[kept++] = call->arguments[i];
            }
        }
        call->count = kept;
        // A call with one argument left stays a call, because "and" and "or" return a boolean and
        // not the argument itself. With none left the result is the same as for an empty call.
        return kept == 0 ? neutral : node;
    }

    SchemeValue FoldNot(SchemeValue node) {
        const SchemeValue argument = As<ApplyNode>(node)->arguments[0];
        if (IsConstant(argument)) {
            return Scheme_MakeBool(argument == kFalse);
        }
        static constexpr struct {
            std::string_view name;
            std::string_view negated;
        } kNegations[] = {
            {"=", ";!="}, {"string=?", ";string!=?"}, {"string-ci=?", ";string-ci!=?"}};
        for (const auto& row : kNegations) {
            // Turns (not (= a b)) into (;!= a b), using the inner call again under its new name.
            // With another number of arguments the inner call keeps its name and its own error.
            if (FunctionName(argument) == row.name && As<ApplyNode>(argument)->count == 2) {
                ApplyNode* call = As<ApplyNode>(argument);
                call->function = Symbol(row.negated, call->line, arena_);
                return argument;
            }
        }
        return node;
    }

    void FoldPath(ApplyNode* call, std::string_view letters) {
        const std::string_view inner = PathLetters(FunctionName(call->arguments[0]));
        const ApplyNode* innerCall = As<ApplyNode>(call->arguments[0]);
        // Only when `inner` isn't empty is the argument known to be a call, so that is tested
        // before its count. A car around ";ddddr" would have five letters and stays a call of its
        // own.
        if (inner.empty() || innerCall->count != 1 ||
            letters.size() + inner.size() > kMaxPathLetters) {
            return;
        }
        // The outer letters come first, since the last letter is the first step taken: the car of
        // the cdr of x becomes ";adr" of x. Longer chains grow from the inside, as the inner call
        // has been merged before.
        const std::string name = ";" + std::string(letters) + std::string(inner) + "r";
        call->function = Symbol(name, call->line, arena_);
        call->arguments[0] = innerCall->arguments[0];
    }

    // Holds the new nodes, names and strings, so it has to live as long as the simplified tree.
    Arena* const arena_;
};

}  // namespace

// The root may be replaced as well, so the caller has to go on with the result and not with the
// node passed in.
SchemeValue Simplify(SchemeValue node, Arena* arena) { return Simplifier(arena).Visit(node); }

}  // namespace scheme
