// A small Scheme interpreter for models that the program carries as text.
//
// The language: integers (64 bits, wrapping), booleans, strings, pairs and the empty list;
// `define`, `lambda`, `let`, `if` (always with both branches), `cond`, `begin`. Only false is
// false. There is no `quote`, no `set!` and no tail call. An `assert` is parsed and never
// evaluated. Calls of the built-in arithmetic and logic with constant arguments are folded when the
// text is parsed, by name: a program that gives one of those names another meaning mustn't use it
// with constants.
//
// Every evaluation is bounded: 5 MiB of memory, 800 nested calls and 100,000 calls of closures in a
// run, 50 nested forms in a text.
//
// A failure is logged where it happens, with the line and the expression, and reported as an empty
// result. An interpreter belongs to one thread at a time; nothing is locked.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

struct SchemeHostContext;
struct SchemeInterp;
struct SchemeProgram;

// A value, or an expression that a primitive was handed to evaluate. Strings and pairs live in the
// interpreter that made them, until it is freed.
struct SchemeValue {
    uint64_t word = 0;

    explicit operator bool() const { return word != 0; }  // false: no value, after a failure
    bool operator==(const SchemeValue&) const = default;  // the same object, or equal small values
};

// The base interpreter holds the built-in primitives. It is the parent of all others, which must be
// gone when it ends.
void Scheme_Init();
void Scheme_Exit();

void Scheme_FreeInterp(SchemeInterp* interp);
struct SchemeInterpDeleter {
    void operator()(SchemeInterp* interp) const { Scheme_FreeInterp(interp); }
};
using SchemeInterpPtr = std::unique_ptr<SchemeInterp, SchemeInterpDeleter>;

// A new interpreter sees the names of its parent (null: of the base interpreter) and defines its
// own. The parent must outlive it.
SchemeInterpPtr Scheme_NewInterp(SchemeInterp* parent);

void Scheme_FreeProgram(SchemeProgram* program);
struct SchemeProgramDeleter {
    void operator()(SchemeProgram* program) const { Scheme_FreeProgram(program); }
};
using SchemeProgramPtr = std::unique_ptr<SchemeProgram, SchemeProgramDeleter>;

// Null for a text with an error.
SchemeProgramPtr Scheme_Parse(std::string_view text);

// Runs the forms in order and returns the last one's value. What ran before an error stays defined.
// The program must outlive the interpreter, which keeps closures of it.
SchemeValue Scheme_Interp(SchemeProgram* program, SchemeInterp* interp);
// Parses and runs; the interpreter keeps the program.
SchemeValue Scheme_Eval(std::string_view text, SchemeInterp* interp);

// The printed form: strings in quotes, lists as pairs "(1 . (2 . ()))".
std::string Scheme_ToString(SchemeValue value);

// ---- Values ----

SchemeValue Scheme_Nil();
SchemeValue Scheme_MakeBool(bool value);
SchemeValue Scheme_MakeInt(int64_t value, SchemeInterp* interp);
SchemeValue Scheme_MakeString(std::string_view text, SchemeInterp* interp);
SchemeValue Scheme_MakePair(SchemeValue first, SchemeValue second, SchemeInterp* interp);

bool Scheme_IsNil(SchemeValue value);
bool Scheme_IsBool(SchemeValue value);
bool Scheme_IsTrue(SchemeValue value);  // the boolean true itself
bool Scheme_IsInt(SchemeValue value);
bool Scheme_IsString(SchemeValue value);
bool Scheme_IsPair(SchemeValue value);

// Of a value of that kind only. A string is followed by a NUL.
int64_t Scheme_GetInt(SchemeValue value);
std::string_view Scheme_GetString(SchemeValue value);
SchemeValue Scheme_GetFirst(SchemeValue pair);
SchemeValue Scheme_GetSecond(SchemeValue pair);

// ---- Primitives of the host ----

// What the primitives of an interpreter reach the host with; borrowed.
void Scheme_SetHostContext(const SchemeHostContext* context, SchemeInterp* interp);
const SchemeHostContext* Scheme_GetHostContext(const SchemeInterp* interp);

// A primitive takes no argument, one, two, or any number; in the last case it evaluates them
// itself.
using SchemePrimitive0 = SchemeValue (*)(SchemeInterp* interp);
using SchemePrimitive1 = SchemeValue (*)(SchemeValue argument, SchemeInterp* interp);
using SchemePrimitive2 = SchemeValue (*)(SchemeValue first, SchemeValue second,
                                         SchemeInterp* interp);
using SchemePrimitiveN = SchemeValue (*)(const SchemeValue* expressions, int count,
                                         SchemeInterp* interp);

// The name isn't copied.
void Scheme_DefinePrimitive(const char* name, SchemePrimitive0 function, SchemeInterp* interp);
void Scheme_DefinePrimitive(const char* name, SchemePrimitive1 function, SchemeInterp* interp);
void Scheme_DefinePrimitive(const char* name, SchemePrimitive2 function, SchemeInterp* interp);
void Scheme_DefinePrimitive(const char* name, SchemePrimitiveN function, SchemeInterp* interp);

// For primitives only: a failure leaves the primitive as an exception, which it lets pass.
SchemeValue Scheme_EvalArgument(SchemeValue expression, SchemeInterp* interp);
