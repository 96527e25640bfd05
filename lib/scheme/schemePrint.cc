// The printed form of values and parse trees.
//
// Nesting has no limit but the memory of an interpreter, so what is still to be printed is on a
// stack of its own.
#include <string>
#include <utility>
#include <vector>

#include "lib/scheme/scheme.h"
#include "lib/scheme/schemeInt.h"
#include "lib/string/str.h"

namespace scheme {
namespace {

// Limits the names of symbols only; those of primitives and lambda parameters are printed in full.
constexpr size_t kMaxNameLength = 1024;

// Works off a stack of texts and values. Printing a value appends what can be written at once and
// pushes the rest, last part first, so that nested values take no recursion. The result is moved
// out at the end, so each printer is used for one value.
class Printer {
  public:
    std::string Print(SchemeValue value) {
        Add(value);
        while (!pending_.empty()) {
            // Copied before it is removed, because PrintOne pushes new items, which may move the
            // vector's storage.
            const Item item = pending_.back();
            pending_.pop_back();
            if (item.text != nullptr) {
                text_ += item.text;
            } else {
                PrintOne(item.value);
            }
        }
        return std::move(text_);
    }

  private:
    struct Item {
        const char* text;  // null for a value
        SchemeValue value;
    };

    void Add(SchemeValue value) { pending_.push_back({nullptr, value}); }
    void Add(const char* text) { pending_.push_back({text, {}}); }

    // In reverse order, behind the text that goes first.
    template <typename... Items>
    void Print(const char* text, Items... items) {
        text_ += text;
        AddReversed(items...);
    }
    void AddReversed() {}
    template <typename First, typename... Rest>
    void AddReversed(First first, Rest... rest) {
        // The rest goes on the stack first, so the first item ends up on top and is printed next.
        AddReversed(rest...);
        Add(first);
    }

    // Each value gets a space in front of it. For 1 and 2 the pushes are 2, space, 1, space, which
    // come off as " 1 2". The space belongs here, so callers push whatever precedes the values
    // without one.
    void AddEach(const SchemeValue* values, size_t count) {
        for (size_t i = count; i-- > 0;) {
            Add(values[i]);
            Add(" ");
        }
    }

    void PrintString(std::string_view string) {
        text_ += '"';
        for (char c : string) {
            // The position found also picks the letter from the second list below, so both must
            // keep the same order.
            const size_t simple = std::string_view("\t\n\f\"\\").find(c);
            if (simple != std::string_view::npos) {
                text_ += '\\';
                text_ += "tnf\"\\"[simple];
            } else if (static_cast<unsigned char>(c) < ' ' || c == 127) {
                text_ += Str_AsprintfOrPanic("\\%03o", c);
            } else {
                text_ += c;
            }
        }
        text_ += '"';
    }

    void PrintLambda(const LambdaNode* lambda) {
        text_ += "(lambda (";
        // The parameters come first among the slot names; slots behind them are not printed. They
        // are plain names that can't nest, so they are written at once instead of going on the
        // stack.
        for (int i = 0; i < lambda->numParameters; i++) {
            text_.append(i == 0 ? "" : " ").append(lambda->slotNames[i]);
        }
        text_ += ")";
        Add(")");
        AddEach(lambda->statements, static_cast<size_t>(lambda->numStatements));
    }

    void PrintCond(const CondNode* cond) {
        // Opens the first clause along with the cond, which is why the loop pushes " (" only for
        // later clauses. At least one clause is needed for the brackets to match. Two clauses give
        // "(cond (a 1) (b 2))".
        text_ += "(cond (";
        Add(")");
        for (uint32_t i = cond->count; i-- > 0;) {
            const CondClause& clause = cond->clauses[i];
            // The end of the clause is pushed first and its test last, since the stack gives them
            // back the other way round.
            Add(")");
            AddEach(clause.statements, clause.numStatements);
            Add(clause.test);
            if (i > 0) {
                Add(" (");
            }
        }
    }

    void PrintOne(SchemeValue value) {
        switch (TagOf(value)) {
            case Tag::Nil:
                text_ += "()";
                break;
            case Tag::Bool:
                text_ += value == kTrue ? "true" : "false";
                break;
            case Tag::SmallInt:
            case Tag::BoxedInt:
                text_ += std::to_string(Scheme_GetInt(value));
                break;
            case Tag::String:
                PrintString(Scheme_GetString(value));
                break;
            case Tag::Symbol:
                text_.append(
                    std::string_view(As<SymbolNode>(value)->name).substr(0, kMaxNameLength));
                break;
            case Tag::Pair:
                // Lists get no short form: the list of 1 and 2 is printed as "(1 . (2 . ()))".
                Print("(", Scheme_GetFirst(value), " . ", Scheme_GetSecond(value), ")");
                break;
            case Tag::Define:
                Print("(define ", As<DefineNode>(value)->name, " ", As<DefineNode>(value)->value,
                      ")");
                break;
            case Tag::Lambda:
                PrintLambda(As<LambdaNode>(value));
                break;
            case Tag::Closure:
                // A closure is printed as the lambda it was made from, without the values it
                // holds.
                PrintLambda(As<ClosureObject>(value)->lambda);
                break;
            case Tag::Primitive:
                text_ += As<PrimitiveObject>(value)->name;
                break;
            case Tag::Apply: {
                const ApplyNode* call = As<ApplyNode>(value);
                text_ += "(";
                // The closing bracket goes below the arguments and the function on top of them:
                // for (f 1 2) the stack gives f, " ", 1, " ", 2 and ")".
                Add(")");
                AddEach(call->arguments, call->count);
                Add(call->function);
                break;
            }
            case Tag::Cond:
                PrintCond(As<CondNode>(value));
                break;
            case Tag::If: {
                const IfNode* node = As<IfNode>(value);
                Print("(if ", node->test, " ", node->yes, " ", node->no, ")");
                break;
            }
            case Tag::Assert:
                Print("(assert ", As<AssertNode>(value)->expression, ")");
                break;
        }
    }

    std::string text_;
    std::vector<Item> pending_;
};

}  // namespace
}  // namespace scheme

std::string Scheme_ToString(SchemeValue value) { return scheme::Printer().Print(value); }
