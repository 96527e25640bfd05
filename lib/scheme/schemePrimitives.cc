// The primitives of the base interpreter.
//
// Names that begin with a semicolon can't be written in a program: only the simplifier uses them.
#include <strings.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cerrno>
#include <cstdlib>
#include <limits>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "lib/log/log.h"
#include "lib/scheme/scheme.h"
#include "lib/scheme/schemeInt.h"

namespace scheme {
namespace {

// ---- Arguments ----

int64_t IntArgument(SchemeValue value, int position, const char* name) {
    // Only integers pass: nothing is converted, so a string of digits fails as well. The position
    // is used for the message alone and counts from 0.
    if (!Scheme_IsInt(value)) {
        Fail("argument %d to '%s' must have type int.\n", position, name);
    }
    return Scheme_GetInt(value);
}

struct IntPair {
    int64_t first;
    int64_t second;
};
IntPair IntArguments(SchemeValue first, SchemeValue second, const char* name) {
    // Both types are tested before either value is unpacked, and one message serves for both, so
    // it doesn't tell which argument was wrong.
    if (!Scheme_IsInt(first) || !Scheme_IsInt(second)) {
        Fail("arguments to '%s' must have type int.\n", name);
    }
    return {Scheme_GetInt(first), Scheme_GetInt(second)};
}

void NeedArguments(int count, const char* name) {
    // For primitives that have no result for an empty call. The callers go on to read the first
    // expression or to return a start value, so they rely on Fail not coming back.
    if (count == 0) {
        Fail("wrong number of arguments to '%s' in:\n", name);
    }
}

// ---- Numbers ----

bool Less(SchemeValue a, SchemeValue b) {
    const IntPair pair = IntArguments(a, b, "<");
    return pair.first < pair.second;
}
bool LessOrEqual(SchemeValue a, SchemeValue b) {
    const IntPair pair = IntArguments(a, b, "<=");
    return pair.first <= pair.second;
}
bool Equal(SchemeValue a, SchemeValue b) {
    const IntPair pair = IntArguments(a, b, "=");
    return pair.first == pair.second;
}

// One predicate serves for two primitives, since its result is compared with `expected`.
// LessOrEqual with false makes "greater": for 3 and 2 the test gives false, which equals
// `expected`, so the answer is true.
template <bool (*test)(SchemeValue, SchemeValue), bool expected>
SchemeValue Compare(SchemeValue a, SchemeValue b, SchemeInterp*) {
    return Scheme_MakeBool(test(a, b) == expected);
}

// Every argument in turn is combined with the value so far.
template <typename Combine>
SchemeValue Fold(const SchemeValue* expressions, int begin, int count, const char* name,
                 int64_t value, SchemeInterp* interp, Combine combine) {
    // Each argument is evaluated, checked and combined before the next one is evaluated, so a
    // wrong type ends the call before later expressions run. `begin` is 1 when the caller has used
    // up the first argument as the start value; `i` remains the position in the whole call, as the
    // message needs it.
    for (int i = begin; i < count; i++) {
        const SchemeValue argument = Scheme_EvalArgument(expressions[i], interp);
        value = combine(value, IntArgument(argument, i, name));
    }
    return Scheme_MakeInt(value, interp);
}

SchemeValue Min(const SchemeValue* expressions, int count, SchemeInterp* interp) {
    // Without this check an empty call would return the start value of the fold, the largest
    // int64.
    NeedArguments(count, "min");
    return Fold(expressions, 0, count, "min", std::numeric_limits<int64_t>::max(), interp,
                [](int64_t a, int64_t b) { return std::min(a, b); });
}
SchemeValue Max(const SchemeValue* expressions, int count, SchemeInterp* interp) {
    // As in Min, this keeps the start value, here the smallest int64, from becoming the result of
    // an empty call.
    NeedArguments(count, "max");
    return Fold(expressions, 0, count, "max", std::numeric_limits<int64_t>::min(), interp,
                [](int64_t a, int64_t b) { return std::max(a, b); });
}
SchemeValue Plus(const SchemeValue* expressions, int count, SchemeInterp* interp) {
    // Zero doesn't change the first argument and is also the result of a call without arguments.
    return Fold(expressions, 0, count, "+", 0, interp, Add);
}
SchemeValue Times(const SchemeValue* expressions, int count, SchemeInterp* interp) {
    // One plays the same part for a product, so (*) is 1.
    return Fold(expressions, 0, count, "*", 1, interp, Multiply);
}
SchemeValue Minus(const SchemeValue* expressions, int count, SchemeInterp* interp) {
    NeedArguments(count, "-");
    // A single argument is subtracted from 0, so (- 5) is -5. With more, the first one is the
    // start value: (- 10 3 2) goes from 10 to 7 to 5.
    if (count == 1) {
        return Fold(expressions, 0, count, "-", 0, interp, Subtract);
    }
    // Evaluated before the fold starts on the rest, which keeps the evaluation order from left to
    // right.
    const int64_t first = IntArgument(Scheme_EvalArgument(expressions[0], interp), 0, "-");
    return Fold(expressions, 1, count, "-", first, interp, Subtract);
}
SchemeValue Quotient(const SchemeValue* expressions, int count, SchemeInterp* interp) {
    NeedArguments(count, "/");
    const auto divide = [](int64_t a, int64_t b) {
        // Every divisor passes through here before Divide sees it. The simplifier leaves a call
        // with a constant zero divisor alone, so that it still ends in this message.
        if (b == 0) {
            Fail("'/' failed due to divide-by-zero error.\n");
        }
        return Divide(a, b);
    };
    // A single argument divides 1. Otherwise the first argument is divided by each of the others
    // in turn: (/ 100 5 2) goes from 100 to 20 to 10.
    if (count == 1) {
        return Fold(expressions, 0, count, "/", 1, interp, divide);
    }
    const int64_t first = IntArgument(Scheme_EvalArgument(expressions[0], interp), 0, "/");
    return Fold(expressions, 1, count, "/", first, interp, divide);
}

SchemeValue Remainder(SchemeValue a, SchemeValue b, SchemeInterp* interp) {
    const IntPair pair = IntArguments(a, b, "remainder");
    if (pair.second == 0) {
        Fail("the second argument to remainder must be non-zero.\n");
    }
    // The remainder by -1 is 0 for every number, but computing it for the smallest int64 would
    // overflow, which is undefined in C++ and traps on some processors. In other cases the result
    // takes the sign of the first operand: -7 and 2 give -1.
    return Scheme_MakeInt(pair.second == -1 ? 0 : pair.first % pair.second, interp);
}

SchemeValue Shift(SchemeValue a, SchemeValue b, SchemeInterp* interp) {
    const auto [number, count] = IntArguments(a, b, "arithmetic-shift");
    // A positive count shifts left, a negative one right. Only the low six bits of the distance
    // are used, because C++ doesn't define a shift of 64 bits by 64 or more: a count of 65 shifts
    // by 1, and 64 leaves the number as it is.
    const unsigned distance = static_cast<unsigned>(count > 0 ? count : Subtract(0, count)) & 63;
    // The left shift is done on an unsigned number, so bits that reach or pass the sign are no
    // signed overflow. The right shift is done on the signed one and copies the sign: -8 with a
    // count of -1 gives -4.
    return Scheme_MakeInt(count > 0
                              ? static_cast<int64_t>(static_cast<uint64_t>(number) << distance)
                              : number >> distance,
                          interp);
}

SchemeValue BitwiseAnd(SchemeValue a, SchemeValue b, SchemeInterp* interp) {
    const IntPair pair = IntArguments(a, b, "bitwise-and");
    return Scheme_MakeInt(pair.first & pair.second, interp);
}
SchemeValue BitwiseOr(SchemeValue a, SchemeValue b, SchemeInterp* interp) {
    const IntPair pair = IntArguments(a, b, "bitwise-or");
    return Scheme_MakeInt(pair.first | pair.second, interp);
}
SchemeValue BitwiseXor(SchemeValue a, SchemeValue b, SchemeInterp* interp) {
    const IntPair pair = IntArguments(a, b, "bitwise-xor");
    return Scheme_MakeInt(pair.first ^ pair.second, interp);
}
SchemeValue BitwiseNot(SchemeValue a, SchemeInterp* interp) {
    return Scheme_MakeInt(~IntArgument(a, 0, "bitwise-not"), interp);
}

// ---- Logic ----

template <bool decisive>
SchemeValue Logic(const SchemeValue* expressions, int count, SchemeInterp* interp) {
    // Stops at the first argument that settles the result, so the expressions behind it aren't
    // evaluated. Everything but false counts as true, even nil and 0.
    for (int i = 0; i < count; i++) {
        if ((Scheme_EvalArgument(expressions[i], interp) != kFalse) == decisive) {
            return Scheme_MakeBool(decisive);
        }
    }
    // The result is a boolean and not the last value. With no arguments "and" gives true and "or"
    // gives false, which FoldLogic in the simplifier has to match.
    return Scheme_MakeBool(!decisive);
}

SchemeValue Not(SchemeValue value, SchemeInterp*) { return Scheme_MakeBool(value == kFalse); }

// ---- Pairs ----

// The steps are bits, the first one lowest: 0 takes the first of a pair, 1 the second.
template <unsigned steps, int numSteps>
SchemeValue Walk(SchemeValue value, SchemeInterp*) {
    for (int i = 0; i < numSteps; i++) {
        // Checked anew at each step, since the value reached by the step before can be of any
        // type. Walking past the end of a list fails here, as nil is not a pair.
        if (!Scheme_IsPair(value)) {
            Fail("argument to 'car'/'cdr' must have type 'cons'.\n");
        }
        // For ";adr" the steps are binary 101: bit 0 is 1 and takes the second of the pair, then
        // bit 1 is 0 and takes the first of what that gave. The marker in bit 2 isn't read,
        // because numSteps ends the loop below it.
        value = (steps >> i & 1) != 0 ? Scheme_GetSecond(value) : Scheme_GetFirst(value);
    }
    return value;
}

// The chains of two to four steps, ";aar" to ";ddddr". A chain's number is its steps behind a bit
// that marks their end.
constexpr unsigned kFirstWalk = 4;
// One past the last chain, so the numbers run from binary 100 to 11111. Longer chains would also
// need more room in WalkName and a higher kMaxPathLetters in the simplifier.
constexpr unsigned kEndWalk = 32;

// The marker is the highest bit set, so the width less one is the number of steps: 4 is three bits
// wide and has two steps.
constexpr int StepsOf(unsigned walk) { return std::bit_width(walk) - 1; }

// Just large enough for the semicolon, four letters, the "r" and the terminating zero.
struct WalkName {
    char text[7];
};
// The array starts out as zeros, and that is what terminates the name behind the "r".
constexpr WalkName NameOf(unsigned walk) {
    WalkName name = {};
    int at = 0;
    name.text[at++] = ';';
    // The step taken last is written first, as in the usual names for such chains. For 5, binary
    // 101, bit 1 gives "a" and bit 0 gives "d", so the name is ";adr", the car of the cdr.
    for (int i = StepsOf(walk) - 1; i >= 0; i--) {
        name.text[at++] = (walk >> i & 1) != 0 ? 'd' : 'a';
    }
    name.text[at] = 'r';
    return name;
}

// These names have static storage, so the pointers handed out by DefineWalks stay valid for as
// long as the program runs.
template <unsigned walk>
constexpr WalkName kWalkName = NameOf(walk);

// The offsets count from 0 and are moved up by kFirstWalk, so name and function come from the same
// number and can't drift apart.
template <unsigned... offset>
void DefineWalks(SchemeInterp* interp, std::integer_sequence<unsigned, offset...>) {
    (Scheme_DefinePrimitive(kWalkName<kFirstWalk + offset>.text,
                            Walk<kFirstWalk + offset, StepsOf(kFirstWalk + offset)>, interp),
     ...);
}

SchemeValue Cons(SchemeValue first, SchemeValue second, SchemeInterp* interp) {
    return Scheme_MakePair(first, second, interp);
}

SchemeValue List(const SchemeValue* expressions, int count, SchemeInterp* interp) {
    SchemeValue list = kNil;
    // Works from the last argument to the first, so that each new pair can point to the finished
    // rest of the list. The expressions are therefore evaluated from right to left, unlike in the
    // other primitives here that take a variable number of arguments.
    while (count > 0) {
        list = Scheme_MakePair(Scheme_EvalArgument(expressions[--count], interp), list, interp);
    }
    return list;
}

SchemeValue IsNull(SchemeValue value, SchemeInterp*) { return Scheme_MakeBool(value == kNil); }

// ---- Strings ----

SchemeValue IsString(SchemeValue value, SchemeInterp*) {
    return Scheme_MakeBool(Scheme_IsString(value));
}

SchemeValue StringLength(SchemeValue value, SchemeInterp* interp) {
    if (!Scheme_IsString(value)) {
        Fail("argument to 'string-length' must have type 'string'.\n");
    }
    // The length is in bytes, so a character that takes several bytes in UTF-8 counts several
    // times.
    return Scheme_MakeInt(static_cast<int64_t>(Scheme_GetString(value).size()), interp);
}

void NeedStrings(SchemeValue a, SchemeValue b, const char* name) {
    if (!Scheme_IsString(a) || !Scheme_IsString(b)) {
        Fail("arguments to '%s' must have type string.\n", name);
    }
}

// Negative, zero or positive for less, same or greater. Only the letters A to Z are folded,
// whatever the locale is. Folding to lower case matters for the order too: "_" (95) comes before
// "B", which counts as "b" (98).
int CompareNoCase(std::string_view a, std::string_view b) {
    const auto lower = [](char c) {
        // The cast to unsigned puts bytes above 127 behind all ASCII characters, even where char
        // is signed.
        return static_cast<unsigned char>(c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c);
    };
    for (size_t i = 0; i < a.size() && i < b.size(); i++) {
        if (lower(a[i]) != lower(b[i])) {
            return lower(a[i]) - lower(b[i]);
        }
    }
    // Reached when one text begins with the other: the shorter one is less, so "ab" comes before
    // "ABC".
    return a.size() < b.size() ? -1 : a.size() > b.size();
}

bool SameString(SchemeValue a, SchemeValue b) {
    NeedStrings(a, b, "string=?");
    return Scheme_GetString(a) == Scheme_GetString(b);
}
bool SameStringNoCase(SchemeValue a, SchemeValue b) {
    NeedStrings(a, b, "string-ci=?");
    return CompareNoCase(Scheme_GetString(a), Scheme_GetString(b)) == 0;
}
bool StringLessNoCase(SchemeValue a, SchemeValue b) {
    NeedStrings(a, b, "string-ci<?");
    return CompareNoCase(Scheme_GetString(a), Scheme_GetString(b)) < 0;
}

SchemeValue StringAppend(const SchemeValue* expressions, int count, SchemeInterp* interp) {
    std::string text;
    SchemeValue argument;
    for (int i = 0; i < count; i++) {
        argument = Scheme_EvalArgument(expressions[i], interp);
        if (!Scheme_IsString(argument)) {
            Fail("argument to 'string-append' must have type 'string'.\n");
        }
        text += Scheme_GetString(argument);
    }
    // A single string is handed back itself instead of being built again. Without arguments the
    // loop doesn't run and the result is an empty string.
    return count == 1 ? argument : Scheme_MakeString(text, interp);
}

SchemeValue StringToNumber(SchemeValue value, SchemeInterp* interp) {
    if (!Scheme_IsString(value)) {
        // A value of another type gives nil here and not an error, just like a text without a
        // number.
        return kNil;
    }
    const char* text = Scheme_GetString(value).data();
    char* end;
    // strtoll sets errno on overflow but doesn't clear it on success, so an old value would be
    // taken for a failure.
    errno = 0;
    const int64_t number = strtoll(text, &end, 10);
    // Text behind the number is ignored: "12ab" gives 12, while "ab" and an empty text leave `end`
    // at the start and give nil. A number too large for 64 bits gives nil too.
    return end == text || errno != 0 ? kNil : Scheme_MakeInt(number, interp);
}

SchemeValue ToString(SchemeValue value, SchemeInterp* interp) {
    return Scheme_MakeString(Scheme_ToString(value), interp);
}

SchemeValue LogValues(const SchemeValue* expressions, int count, SchemeInterp* interp) {
    std::string text;
    for (int i = 0; i < count; i++) {
        const SchemeValue value = Scheme_EvalArgument(expressions[i], interp);
        // Strings go into the log as they are; Scheme_ToString would put them in quotes and escape
        // them.
        if (Scheme_IsString(value)) {
            text += Scheme_GetString(value);
        } else {
            text += Scheme_ToString(value);
        }
    }
    // The text is passed as an argument and not as the format, so percent signs in it are logged
    // unchanged.
    Log("%s", text.c_str());
    return kNil;
}

// The result is a view into `text` and holds only as long as that does. An empty set removes
// nothing; a text made up of nothing but characters of the set becomes empty.
std::string_view Trim(std::string_view text, std::string_view set) {
    const size_t begin = text.find_first_not_of(set);
    if (begin == std::string_view::npos) {
        return {};
    }
    return text.substr(begin, text.find_last_not_of(set) - begin + 1);
}

SchemeValue StringTokenize(const SchemeValue* expressions, int count, SchemeInterp* interp) {
    if (count < 2) {
        Fail("string-tokenize requires two or three arguments.\n");
    }
    if (count > 3) {
        Fail("string-tokenize should have no more than 3 arguments.\n");
    }
    const SchemeValue text = Scheme_EvalArgument(expressions[0], interp);
    const SchemeValue delimiters = Scheme_EvalArgument(expressions[1], interp);
    if (!Scheme_IsString(text) || !Scheme_IsString(delimiters)) {
        Fail("string-tokenize accepts only string arguments.\n");
    }
    std::string_view trimSet;
    if (count == 3) {
        const SchemeValue set = Scheme_EvalArgument(expressions[2], interp);
        if (!Scheme_IsString(set)) {
            Fail("trim char set should be of a string datatype.\n");
        }
        trimSet = Scheme_GetString(set);
    }
    // The pieces are views into the text argument and become strings of their own only when the
    // list is built.
    std::vector<std::string_view> pieces;
    std::string_view rest = Scheme_GetString(text);
    while (!rest.empty()) {
        const size_t length =
            std::min(rest.find_first_of(Scheme_GetString(delimiters)), rest.size());
        // Nothing is added between two neighbouring delimiters, so "a,,b" gives two pieces. The
        // test comes before trimming: with a space as trim set, "a, ,b" gives three, the middle
        // one empty.
        if (length > 0) {
            pieces.push_back(Trim(rest.substr(0, length), trimSet));
        }
        // Skips the piece and its delimiter. The last piece has no delimiter, and the minimum
        // keeps the step within the text.
        rest.remove_prefix(std::min(length + 1, rest.size()));
    }
    SchemeValue list = kNil;
    // From the back, since a list grows at its front; the result is in the order of the text.
    for (auto piece = pieces.rbegin(); piece != pieces.rend(); ++piece) {
        list = Scheme_MakePair(Scheme_MakeString(*piece, interp), list, interp);
    }
    return list;
}

SchemeValue StringTrim(const SchemeValue* expressions, int count, SchemeInterp* interp) {
    if (count > 2) {
        Fail("string-trim accepts two arguments max.\n");
    }
    const SchemeValue text =
        count == 0 ? SchemeValue{} : Scheme_EvalArgument(expressions[0], interp);
    // Nil passes through before the second argument is evaluated or checked.
    if (text == kNil) {
        return kNil;
    }
    if (!Scheme_IsString(text)) {
        Fail("string-trim accepts only string arguments or nil.\n");
    }
    std::string_view set = " \t\n\r\f";
    if (count == 2) {
        const SchemeValue argument = Scheme_EvalArgument(expressions[1], interp);
        if (!Scheme_IsString(argument)) {
            Fail("string-trim accepts only string arguments.\n");
        }
        set = Scheme_GetString(argument);
    }
    return Scheme_MakeString(Trim(Scheme_GetString(text), set), interp);
}

SchemeValue Version(SchemeInterp* interp) { return Scheme_MakeString("1.0", interp); }

}  // namespace

void DefinePrimitives(SchemeInterp* interp) {
    Scheme_DefinePrimitive("<", Compare<Less, true>, interp);
    Scheme_DefinePrimitive("<=", Compare<LessOrEqual, true>, interp);
    Scheme_DefinePrimitive(">", Compare<LessOrEqual, false>, interp);
    Scheme_DefinePrimitive(">=", Compare<Less, false>, interp);
    Scheme_DefinePrimitive("=", Compare<Equal, true>, interp);
    // No program can write this name; the simplifier puts it in for "not" around "=". The names
    // here and in its table have to agree, as for the two negated string tests below.
    Scheme_DefinePrimitive(";!=", Compare<Equal, false>, interp);
    Scheme_DefinePrimitive("min", Min, interp);
    Scheme_DefinePrimitive("max", Max, interp);
    Scheme_DefinePrimitive("+", Plus, interp);
    Scheme_DefinePrimitive("-", Minus, interp);
    Scheme_DefinePrimitive("/", Quotient, interp);
    Scheme_DefinePrimitive("*", Times, interp);
    Scheme_DefinePrimitive("remainder", Remainder, interp);
    Scheme_DefinePrimitive("and", Logic<false>, interp);
    Scheme_DefinePrimitive("or", Logic<true>, interp);
    Scheme_DefinePrimitive("not", Not, interp);
    Scheme_DefinePrimitive("arithmetic-shift", Shift, interp);
    Scheme_DefinePrimitive("bitwise-and", BitwiseAnd, interp);
    Scheme_DefinePrimitive("bitwise-or", BitwiseOr, interp);
    Scheme_DefinePrimitive("bitwise-xor", BitwiseXor, interp);
    Scheme_DefinePrimitive("bitwise-not", BitwiseNot, interp);
    Scheme_DefinePrimitive("cons", Cons, interp);
    Scheme_DefinePrimitive("car", Walk<0, 1>, interp);
    Scheme_DefinePrimitive("cdr", Walk<1, 1>, interp);
    // Passes the offsets 0 to 27, one for each chain of two to four steps. The chains of a single
    // step are defined above under their plain names.
    DefineWalks(interp, std::make_integer_sequence<unsigned, kEndWalk - kFirstWalk>());
    Scheme_DefinePrimitive("list", List, interp);
    Scheme_DefinePrimitive("null?", IsNull, interp);
    Scheme_DefinePrimitive("string?", IsString, interp);
    Scheme_DefinePrimitive("string-length", StringLength, interp);
    Scheme_DefinePrimitive("string=?", Compare<SameString, true>, interp);
    Scheme_DefinePrimitive("string-ci=?", Compare<SameStringNoCase, true>, interp);
    Scheme_DefinePrimitive(";string!=?", Compare<SameString, false>, interp);
    Scheme_DefinePrimitive(";string-ci!=?", Compare<SameStringNoCase, false>, interp);
    Scheme_DefinePrimitive("string-ci<?", Compare<StringLessNoCase, true>, interp);
    Scheme_DefinePrimitive("string-append", StringAppend, interp);
    Scheme_DefinePrimitive("string->number", StringToNumber, interp);
    Scheme_DefinePrimitive("log", LogValues, interp);
    Scheme_DefinePrimitive("string-tokenize", StringTokenize, interp);
    Scheme_DefinePrimitive("tostring", ToString, interp);
    Scheme_DefinePrimitive("string-trim", StringTrim, interp);
    Scheme_DefinePrimitive("version", Version, interp);
}

}  // namespace scheme
