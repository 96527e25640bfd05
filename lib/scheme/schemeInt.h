// What the files of the Scheme interpreter share: the representation of values and parse trees, the
// arena they live in, and the interpreter's record.
//
// A value is a word whose low four bits tell its kind. Small values are in the word itself,
// others in an arena at the address without those bits. The parse tree is made of the same words.
#pragma once

#include <cstddef>
#include <cstdint>
#include <new>
#include <string>
#include <vector>

#include "lib/scheme/scheme.h"

namespace scheme {

enum class Tag : unsigned {
    Nil = 1,
    Bool = 2,        // bit 4 is the value
    SmallInt = 3,    // the value shifted left by four
    BoxedInt = 4,    // int64_t
    String = 5,      // StringObject
    Symbol = 6,      // SymbolNode
    Pair = 7,        // PairObject
    Define = 8,      // DefineNode
    Lambda = 9,      // LambdaNode
    Closure = 10,    // ClosureObject
    Primitive = 11,  // PrimitiveObject
    Apply = 12,      // ApplyNode
    Cond = 13,       // CondNode
    If = 14,         // IfNode
    Assert = 15,     // AssertNode
};

constexpr SchemeValue kNil{1};
constexpr SchemeValue kFalse{2};
constexpr SchemeValue kTrue{18};

inline Tag TagOf(SchemeValue value) { return static_cast<Tag>(value.word & 15); }
inline bool IsImmediate(SchemeValue value) { return (value.word & 15) <= 3; }

template <typename T>
T* As(SchemeValue value) {
    return reinterpret_cast<T*>(value.word & ~uint64_t{15});
}
inline SchemeValue Refer(Tag tag, const void* object) {
    return {reinterpret_cast<uint64_t>(object) | static_cast<uint64_t>(tag)};
}

// Ends a parse or a run. The entry point that catches it logs the message, which ends in a newline.
struct Error {
    std::string message;
};
[[noreturn]] void Fail(const char* format, ...) __attribute__((format(printf, 1, 2)));

// Memory that is given back all at once, or back to a mark.
class Arena {
  public:
    Arena() = default;
    Arena(const Arena&) = delete;
    Arena& operator=(const Arena&) = delete;
    ~Arena();

    // Aligned to 16 bytes, not cleared. Fails above the limits.
    void* Allocate(size_t size) {
        size = (size + 15) & ~size_t{15};
        if (size > static_cast<size_t>(end_ - next_)) {
            AddChunk(size);
        }
        void* block = next_;
        next_ += size;
        return block;
    }
    template <typename T>
    T* New(size_t extraBytes = 0) {
        return new (Allocate(sizeof(T) + extraBytes)) T;
    }

    struct Mark {
        size_t chunk;
        char* next;
    };
    Mark GetMark() const { return {current_, next_}; }
    void RollBack(Mark mark);

    size_t Size() const;  // bytes that it has ever taken from the heap

  private:
    void AddChunk(size_t size);

    std::vector<char*> chunks_;
    size_t current_ = 0;  // the number of chunks in use; those behind wait to be used again
    char* next_ = nullptr;
    char* end_ = nullptr;
};

struct StringObject {
    uint32_t size;  // with the NUL
    char bytes[];
};

struct PairObject {
    SchemeValue first;
    SchemeValue second;
};

struct Binding {
    const char* name;
    SchemeValue value;
    Binding* next;
};

struct GlobalScope {
    const GlobalScope* parent;
    uint64_t id;  // never used twice in the process
    Binding* buckets[16];
};

struct LambdaNode {
    int numParameters;
    int numSlots;  // parameters, then internal defines
    int numStatements;
    const char** slotNames;
    SchemeValue statements[];
};

// Where names are looked up: the variables of a call, or the end of the chain with the global ones.
struct Frame {
    Frame* parent;
    const LambdaNode* lambda;  // null at the end of the chain
    GlobalScope* globals;
    SchemeValue slots[];
};

struct ClosureObject {
    const LambdaNode* lambda;
    Frame* frame;
};

enum class Arity : uint8_t { None, One, Two, Any };

struct PrimitiveObject {
    const char* name;
    Arity arity;
    union {
        SchemePrimitive0 none;
        SchemePrimitive1 one;
        SchemePrimitive2 two;
        SchemePrimitiveN any;
    };
};

// Remembers where its name was found. A global binding is only good for the scope that it was
// looked up in.
struct SymbolNode {
    const char* name;
    Binding* binding = nullptr;
    uint64_t scopeId = 0;
    uint16_t line;
    bool isLocal = false;
    uint8_t depth = 0;
    uint8_t slot = 0;
};

struct DefineNode {
    const char* name;
    SchemeValue value;
    uint16_t line;
    uint8_t slot = 0;  // inside a lambda
};

struct ApplyNode {
    uint32_t count;
    uint16_t line;
    SchemeValue function;
    SchemeValue arguments[];
};

struct CondClause {
    SchemeValue test;
    SchemeValue* statements;
    uint32_t numStatements;
};
struct CondNode {
    uint32_t count;
    CondClause* clauses;
};

struct IfNode {
    SchemeValue test;
    SchemeValue yes;
    SchemeValue no;
};

struct AssertNode {
    SchemeValue expression;
    uint16_t line;
};

// ---- Text ----

SchemeValue MakeString(std::string_view text, Arena* arena);
SchemeValue MakeInt(int64_t value, Arena* arena);

// A parse tree with constant expressions evaluated and some calls replaced by cheaper ones.
SchemeValue Simplify(SchemeValue node, Arena* arena);

// ---- What folding and evaluation have in common ----

inline int64_t Add(int64_t a, int64_t b) {
    return static_cast<int64_t>(static_cast<uint64_t>(a) + static_cast<uint64_t>(b));
}
inline int64_t Subtract(int64_t a, int64_t b) {
    return static_cast<int64_t>(static_cast<uint64_t>(a) - static_cast<uint64_t>(b));
}
inline int64_t Multiply(int64_t a, int64_t b) {
    return static_cast<int64_t>(static_cast<uint64_t>(a) * static_cast<uint64_t>(b));
}
inline int64_t Divide(int64_t a, int64_t b) { return b == -1 ? Subtract(0, a) : a / b; }

void DefinePrimitives(SchemeInterp* interp);

}  // namespace scheme

struct SchemeProgram {
    scheme::Arena arena;
    std::vector<SchemeValue> forms;
};

struct SchemeInterp {
    scheme::Arena arena;
    scheme::GlobalScope globals = {};
    scheme::Frame* top = nullptr;    // the end of the chain, for the forms of a program
    scheme::Frame* frame = nullptr;  // of the expression that is evaluated
    SchemeValue node;                // the symbol or call that an error is reported for
    int depth = 0;                   // nested calls of closures
    int calls = 0;                   // of closures in this run
    uint64_t outerDefines = 0;       // see ApplyClosure
    const SchemeHostContext* hostContext = nullptr;
    std::vector<SchemeProgramPtr> programs;
};
