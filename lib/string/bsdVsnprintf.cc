// The print engine.
//
// The format is read one conversion at a time (ParseConversion). Arguments come straight from the
// caller's list until the format numbers one; from then on from a table of all arguments, which a
// first pass over the whole format prepares (Arguments). The text goes to a fixed buffer, which
// drops what it has no room for but counts it, or to a string (Output).
#include <algorithm>
#include <charconv>
#include <climits>
#include <clocale>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <cwchar>
#include <memory>

#include "lib/string/str.h"
#include "lib/unicode/unicodeConvert.h"

namespace {

// Formats text as printf does. Printer::Print copies the plain text, has ParseConversion read each
// conversion, lets Arguments::Take fill in its value, width and precision, and passes both to
// PrintConversion. The methods behind that work out their text first, because PrintPadded needs
// its length before anything goes to the Output. Take has to run once for each conversion, in the
// order of the format, since it counts the arguments. An error ends the work with -1 and leaves
// what was already written.
static_assert(sizeof(long) == 8 && sizeof(intmax_t) == 8 && sizeof(wchar_t) == sizeof(char32_t));

// A piece that fits is copied to the buffer, and only one that doesn't goes through Beyond. begin_
// <= next_ <= end_ holds throughout. Length() counts every byte, kept or dropped, and both the
// result and "%n" rest on that.
class Output {
  public:
    // Room for the text and not for a NUL. Text beyond it goes to `string`, or is only counted.
    Output(char* buffer, size_t room, std::string* string)
        : begin_(buffer), next_(buffer), end_(buffer + room), string_(string) {}

    void Write(const char* bytes, size_t length) {
        if (length <= static_cast<size_t>(end_ - next_)) [[likely]] {
            memcpy(next_, bytes, length);
            next_ += length;
        } else {
            WriteBeyond(bytes, length);
        }
    }
    void Write(std::string_view text) {
        // An empty view may hold a null pointer, which memcpy must not get even for a length of 0.
        if (!text.empty()) {
            Write(text.data(), text.size());
        }
    }

    void Fill(char byte, size_t count) {
        if (count == 0) {
            return;
        }
        if (count <= static_cast<size_t>(end_ - next_)) [[likely]] {
            memset(next_, byte, count);
            next_ += count;
        } else {
            FillBeyond(byte, count);
        }
    }

    size_t Length() const { return beyond_ + (next_ - begin_); }
    // Where a caller that kept one byte behind `room` can put its NUL, even when the buffer is
    // full.
    char* Next() const { return next_; }
    // Hands what the buffer holds to the string.
    void Flush() {
        // Needs a string, which isn't checked here. The bytes move from the buffer's share to
        // beyond_, so Length() stays the same.
        string_->append(begin_, next_ - begin_);
        beyond_ += next_ - begin_;
        next_ = begin_;
    }

  private:
    void WriteBeyond(const char* bytes, size_t length) {
        Beyond(
            length, [&](size_t room) { memcpy(next_, bytes, room); },
            [&] { string_->append(bytes, length); });
    }
    void FillBeyond(char byte, size_t count) {
        Beyond(
            count, [&](size_t room) { memset(next_, byte, room); },
            [&] { string_->append(count, byte); });
    }

    // For a piece that the buffer has no room for: all of it goes to the string, or its first bytes
    // to the buffer.
    template <typename ToBuffer, typename ToString>
    void Beyond(size_t length, ToBuffer toBuffer, ToString toString) {
        if (string_ != nullptr) {
            // The buffer's bytes come before this piece, so they must reach the string first. With
            // 500 bytes in a buffer of 512 and a piece of 20, the string gets 500 and then 20, and
            // beyond_ becomes 520.
            Flush();
            if (Length() + length < INT_MAX) {  // more is an error in the end
                toString();
            }
            beyond_ += length;
        } else {
            // With room for 9 bytes and a piece of 12, 9 are copied and beyond_ becomes 3, so
            // Length() is 12. Later pieces find a room of 0 and are only counted.
            size_t room = end_ - next_;
            toBuffer(room);
            next_ = end_;
            beyond_ += length - room;
        }
    }

    char* const begin_;
    char* next_;
    char* const end_;
    std::string* const string_;
    size_t beyond_ = 0;  // bytes that the buffer doesn't hold
};

// How numbers are written. The texts are one UTF-8 character each.
struct NumberStyle {
    std::string_view decimalPoint = ".";
    std::string_view thousandsSeparator = ",";
    const char* grouping = "";  // sizes of the digit groups, from the right; the last one repeats
};

// The first character of a text of the locale. What isn't UTF-8 has no place in our texts.
std::string_view FirstCharacter(const char* text, std::string_view otherwise) {
    // Takes the shortest legal start of 1 to 4 bytes. The NUL is looked for before each try, so
    // nothing behind the end of the text is read.
    for (size_t length = 1; length <= 4 && text[length - 1] != '\0'; length++) {
        if (UnicodeIsLegalUTF8(text, length)) {
            return {text, length};
        }
    }
    return otherwise;
}

// The style points into the data of localeconv, which a later call of it or of setlocale may
// change, so it must not be kept beyond one print call.
NumberStyle LocaleNumberStyle() {
    const lconv* conventions = localeconv();
    NumberStyle style;
    style.decimalPoint = FirstCharacter(conventions->decimal_point, ".");
    style.thousandsSeparator = FirstCharacter(conventions->thousands_sep, "");
    // Without a usable separator the grouping stays empty, and Group then copies the digits as
    // they are.
    if (!style.thousandsSeparator.empty()) {
        style.grouping = conventions->grouping;
    }
    return style;
}

// The order matters: ArgumentKind takes Long and all that follows it as 64 bits wide.
enum class Size : uint8_t {
    Default,
    Char,
    Short,
    Long,      // "l", which also makes characters and strings wide
    LongLong,  // "ll", "q", "L", "I64"; a long double for floating point
    Word,      // the other names of 64-bit integers
};

// What the format says about one conversion. A width or precision that comes from an argument is
// filled in by Take, so both are final only after it.
struct Conversion {
    // An argument's number where the format has one.
    static constexpr int kNone = -1;  // not taken from the arguments
    // Arguments are numbered from 1, so 0 is free for this.
    static constexpr int kNext = 0;   // the next argument

    char letter;  // NUL when the format ended
    Size size = Size::Default;
    bool left = false;
    bool plus = false;
    bool blank = false;
    bool alternate = false;
    bool zero = false;
    bool group = false;
    int argument = kNext;
    int widthArgument = kNone;
    int precisionArgument = kNone;
    size_t width = 0;
    int precision = -1;  // -1: none given

    bool HasNumbers() const { return argument > 0 || widthArgument > 0 || precisionArgument > 0; }
    bool IsWide() const { return size == Size::Long; }
};

bool IsDigit(char c) { return c >= '0' && c <= '9'; }

// Stops growing at INT_MAX, which no result can reach.
int ParseNumber(const char** format) {
    int64_t number = 0;
    for (; IsDigit(**format); ++*format) {
        // Limited after each digit, so the product stays far within 64 bits however many digits
        // follow.
        number = std::min<int64_t>(number * 10 + (**format - '0'), INT_MAX);
    }
    return static_cast<int>(number);
}

// What a format can number. One more stands for everything beyond.
constexpr int kMaxArgument = 4096;

// The number of an argument ("2$"), or kNext with nothing read.
int ParseArgumentNumber(const char** format) {
    // Reads ahead on a copy, since digits without a "$" are a flag or a width. For "%08d" it reads
    // 08, meets the "d" and leaves the format where it was.
    const char* p = *format;
    int number = ParseNumber(&p);
    if (number == 0 || *p != '$') {
        return Conversion::kNext;
    }
    *format = p + 1;
    // MakeTable counts on from this number, which would overflow from INT_MAX. 4097 can't, and is
    // still refused there.
    return std::min(number, kMaxArgument + 1);
}

Size ParseSize(const char** format) {
    const char* p = *format;
    auto take = [&](int length, Size size) {
        *format += length;
        return size;
    };
    switch (*p) {
        case 'h':
            return p[1] == 'h' ? take(2, Size::Char) : take(1, Size::Short);
        case 'l':
            return p[1] == 'l' ? take(2, Size::LongLong) : take(1, Size::Long);
        case 'q':
        case 'L':
            return take(1, Size::LongLong);
        case 'j':
        case 't':
        case 'z':
        case 'Z':
            return take(1, Size::Word);
        case 'I':
            // p[2] is read only after p[1] has matched, so a format that ends in "I" isn't read
            // past its NUL.
            if (p[1] == '3' && p[2] == '2') {
                return take(3, Size::Default);
            }
            if (p[1] == '6' && p[2] == '4') {
                return take(3, Size::LongLong);
            }
            return take(1, Size::Word);
        default:
            return Size::Default;
    }
}

// Reads what follows a "%" and moves the format behind it.
Conversion ParseConversion(const char** format) {
    Conversion c;
    const char* p = *format;
    // A small letter is already the size or the conversion, so "%d" and "%ls" skip flags, width
    // and precision.
    if (!(*p >= 'a' && *p <= 'z')) {
        if (IsDigit(*p)) {
            c.argument = ParseArgumentNumber(&p);
        }
        // `continue` goes on with the loop, and anything but a flag leaves the switch and meets
        // the `break`. Flags may come in any order and repeat.
        for (;; p++) {
            switch (*p) {
                case '-':
                    c.left = true;
                    continue;
                case '+':
                    c.plus = true;
                    continue;
                case ' ':
                    c.blank = true;
                    continue;
                case '#':
                    c.alternate = true;
                    continue;
                case '0':
                    c.zero = true;
                    continue;
                case '\'':
                    c.group = true;
                    continue;
            }
            break;
        }
        if (*p == '*') {
            p++;
            c.widthArgument = ParseArgumentNumber(&p);
        } else {
            c.width = ParseNumber(&p);
        }
        if (*p == '.') {
            p++;
            if (*p == '*') {
                p++;
                c.precisionArgument = ParseArgumentNumber(&p);
            } else {
                // No digits give 0, so "%.f" has a precision of 0 and not the default of 6.
                c.precision = ParseNumber(&p);
            }
        }
    }
    c.size = ParseSize(&p);
    c.letter = *p;
    switch (c.letter) {
        // The format stays on the NUL, so the caller can't step over the end.
        case '\0':
            *format = p;
            return c;
        // These capitals mean the small letter with "l" and overrule a size before them: "%hD" is
        // read as "%ld".
        case 'D':
            c.letter = 'd';
            c.size = Size::Long;
            break;
        case 'O':
            c.letter = 'o';
            c.size = Size::Long;
            break;
        case 'U':
            c.letter = 'u';
            c.size = Size::Long;
            break;
        case 'C':
            c.letter = 'c';
            c.size = Size::Long;
            break;
        case 'S':
            c.letter = 's';
            c.size = Size::Long;
            break;
    }
    *format = p + 1;
    return c;
}

// How an argument is fetched from the list. Integers of less than 64 bits are passed as ints.
enum class Kind : uint8_t { Int, Word, Double, LongDouble, Nothing };

// MakeTable and Take both use this, so they agree on which conversions take an argument. The kind
// must also match the member of Argument that PrintConversion reads.
Kind ArgumentKind(const Conversion& c) {
    switch (c.letter) {
        case 'd':
        case 'i':
        case 'o':
        case 'u':
        case 'x':
        case 'X':
            return c.size >= Size::Long ? Kind::Word : Kind::Int;
        case 'c':
            return Kind::Int;
        case 's':
        case 'p':
        case 'n':
            return Kind::Word;
        case 'e':
        case 'E':
        case 'f':
        case 'F':
        case 'g':
        case 'G':
            return c.size == Size::LongLong ? Kind::LongDouble : Kind::Double;
        case 'a':
        case 'A':
            // Not printed, but one that is numbered has its place among the others.
            if (c.argument != Conversion::kNext) {
                return c.size == Size::LongLong ? Kind::LongDouble : Kind::Double;
            }
            return Kind::Nothing;
        default:
            return Kind::Nothing;
    }
}

// Doesn't know its own kind; the conversion tells. Pointers are kept in `integer`, and an int is
// widened with its sign.
union Argument {
    int64_t integer;
    double real;
    long double longReal;

    template <typename T>
    T* Pointer() const {
        return reinterpret_cast<T*>(integer);
    }
};
static_assert(sizeof(Argument) == 16);

// A va_list can only be walked forward and with the right types, so a numbered argument can't be
// fetched before the kinds of those in front of it are known. Up to the first number rest_ is
// enough; MakeTable then starts over with all_, which hasn't moved until then.
class Arguments {
  public:
    Arguments(const char* format, va_list args) : format_(format) {
        va_copy(all_, args);
        va_copy(rest_, args);
    }
    ~Arguments() {
        va_end(all_);
        va_end(rest_);
    }
    // Each list must be ended just once, and table_ may point into the object itself.
    Arguments(const Arguments&) = delete;
    Arguments& operator=(const Arguments&) = delete;

    // Fetches what the conversion refers to, and fills its width and precision in. False when the
    // format numbers more arguments than any call passes.
    bool Take(Conversion* c, Argument* value) {
        if (c->HasNumbers() && table_ == nullptr && !MakeTable()) {
            return false;
        }
        // A number also moves the count: after "%3$d" a plain "%d" takes argument 4, and "%2$*d"
        // has its width in argument 2 and its value in 3.
        if (c->argument != Conversion::kNext) {
            next_ = c->argument;
        }
        // Width, precision and value are passed in this order, and MakeTable refers to them in the
        // same one. A change here needs the same change there.
        if (c->widthArgument != Conversion::kNone) {
            int width = FetchInt(c->widthArgument);
            c->left = c->left || width < 0;
            // A negative width means the flag "-" and the width without its sign. It is widened
            // first because INT_MIN has no positive int.
            c->width = std::abs(int64_t{width});
        }
        if (c->precisionArgument != Conversion::kNone) {
            c->precision = std::max(FetchInt(c->precisionArgument), -1);
        }
        Kind kind = ArgumentKind(*c);
        if (kind != Kind::Nothing) {
            Fetch(Conversion::kNext, kind, value);
        }
        return true;
    }

  private:
    static constexpr int kOwnSlots = 8;  // the first one stays empty

    // The caller's list has to move on with each call. It does where va_list is an array type, as
    // on x86-64 Linux, since the parameter is then a pointer.
    static void FetchFrom(va_list list, Kind kind, Argument* argument) {
        switch (kind) {
            case Kind::Word:
                argument->integer = va_arg(list, int64_t);
                break;
            case Kind::Double:
                argument->real = va_arg(list, double);
                break;
            case Kind::LongDouble:
                argument->longReal = va_arg(list, long double);
                break;
            default:
                argument->integer = va_arg(list, int);
                break;
        }
    }

    void Fetch(int number, Kind kind, Argument* argument) {
        if (number == Conversion::kNext) {
            number = next_++;
        }
        // With a table the kind was settled in MakeTable. Without one no reference has a number,
        // so the next argument of rest_ is the right one.
        if (table_ != nullptr) {
            *argument = table_[number];
        } else {
            FetchFrom(rest_, kind, argument);
        }
    }

    int FetchInt(int number) {
        Argument argument;
        Fetch(number, Kind::Int, &argument);
        return static_cast<int>(argument.integer);
    }

    // Walks the whole format for the kind of each argument, then fetches them in order.
    bool MakeTable() {
        Kind kinds[kMaxArgument + 1];
        // An argument that no conversion refers to is fetched as an int, such as the first one
        // when the format is just "%2$s".
        std::fill(std::begin(kinds), std::end(kinds), Kind::Int);
        int count = 0;
        int next = 1;
        // Counts as Fetch does: only a reference without a number moves `next`. If several refer
        // to one argument, the last one sets its kind.
        auto refer = [&](int number, Kind kind) {
            number = number == Conversion::kNext ? next++ : number;
            count = std::max(count, number);
            if (number <= kMaxArgument) {
                kinds[number] = kind;
            }
        };
        // Starts at the beginning and not at the current conversion, so arguments already taken
        // from rest_ get their numbers too.
        for (const char* p = format_; (p = strchr(p, '%')) != nullptr;) {
            p++;
            Conversion c = ParseConversion(&p);
            if (c.letter == '\0') {
                break;
            }
            if (c.argument != Conversion::kNext) {
                next = c.argument;
            }
            if (c.widthArgument != Conversion::kNone) {
                refer(c.widthArgument, Kind::Int);
            }
            if (c.precisionArgument != Conversion::kNone) {
                refer(c.precisionArgument, Kind::Int);
            }
            if (Kind kind = ArgumentKind(c); kind != Kind::Nothing) {
                refer(Conversion::kNext, kind);
            }
        }
        if (count > kMaxArgument) {
            return false;
        }
        table_ = ownSlots_;
        // Slots 1 to 7 are in the object. From the eighth argument on the table is on the heap,
        // with one slot more for the empty first one.
        if (count >= kOwnSlots) {
            moreSlots_ = std::make_unique<Argument[]>(count + 1);
            table_ = moreSlots_.get();
        }
        for (int i = 1; i <= count; i++) {
            FetchFrom(all_, kinds[i], &table_[i]);
        }
        return true;
    }

    const char* const format_;
    va_list all_;   // from the first argument on
    va_list rest_;  // from the next one on, while there is no table
    // Also counted while rest_ is in use, because the table can take over at any conversion.
    int next_ = 1;
    Argument* table_ = nullptr;
    Argument ownSlots_[kOwnSlots];
    std::unique_ptr<Argument[]> moreSlots_;
};

// Prints one text. style_ may point at the object's own localeStyle_, so a copy would refer to the
// original.
class Printer {
  public:
    Printer(Output* output, const NumberStyle* style) : output_(*output), style_(style) {}

    // The length of the text, or -1. A text of INT_MAX bytes would have no room for its NUL.
    int Print(const char* format, va_list args) {
        Arguments arguments(format, args);
        while (true) {
            const char* percent = strchrnul(format, '%');
            output_.Write(format, percent - format);
            if (*percent == '\0') {
                break;
            }
            format = percent + 1;
            Conversion c = ParseConversion(&format);
            Argument value;
            // A "%" with no letter before the end prints nothing, and the text is complete without
            // an error.
            if (c.letter == '\0') {
                break;
            }
            // Take comes first because it fills in the width and precision tested here.
            // ParseNumber stops at INT_MAX, so larger numbers in the format are caught as well.
            if (!arguments.Take(&c, &value) || c.width >= INT_MAX || c.precision == INT_MAX ||
                !PrintConversion(c, value)) {
                return -1;
            }
        }
        return output_.Length() < INT_MAX ? static_cast<int>(output_.Length()) : -1;
    }

  private:
    // Room for the digits of a 64-bit integer, and for those of a double in any style.
    static constexpr size_t kIntegerDigits = 22;
    // The largest double, about 1.8e308, has 309 digits before the point. For integers, base 8 is
    // the longest: 21 digits hold only 63 bits, so 64 need 22.
    static constexpr size_t kRealDigits = 309;
    // Digits behind which a double has only zeros: after the point, and in all.
    static constexpr int kExactFraction = 1074;
    static constexpr int kExactDigits = 767;

    bool PrintConversion(const Conversion& c, const Argument& value) {
        switch (c.letter) {
            case 'd':
            case 'i':
                PrintSigned(c, value.integer);
                return true;
            // The 0 of "%#o" counts as a digit for the precision, so PrintInteger adds it and
            // there is no prefix.
            case 'o':
                PrintInteger(c, Unsigned(c, value.integer), 8, "");
                return true;
            case 'u':
                PrintInteger(c, Unsigned(c, value.integer), 10, "");
                return true;
            case 'x':
            case 'X': {
                uint64_t number = Unsigned(c, value.integer);
                bool prefixed = c.alternate && number != 0;
                PrintInteger(c, number, 16, !prefixed ? "" : c.letter == 'x' ? "0x" : "0X");
                return true;
            }
            // Bare digits without "0x", and in capitals, since PrintInteger keeps small ones for
            // "x" alone.
            case 'p':
                PrintInteger(c, value.integer, 16, "");
                return true;
            case 's':
                // Tested before the pointer is followed. A precision cuts this text too: "%.3s"
                // gives "(nu".
                if (value.integer == 0) {
                    PrintString(c, "(null)");
                } else if (c.IsWide()) {
                    PrintWideString(c, value.Pointer<const wchar_t>());
                } else {
                    PrintString(c, value.Pointer<const char>());
                }
                return true;
            case 'c':
                return PrintCharacter(c, static_cast<int>(value.integer));
            case 'n':
                StoreCount(c, value);
                return true;
            case 'e':
            case 'E':
            case 'f':
            case 'F':
            case 'g':
            case 'G':
                PrintReal(
                    c, c.size == Size::LongLong ? static_cast<double>(value.longReal) : value.real);
                return true;
            default:
                // "%%" ends here, and so does a letter without a meaning, which is printed without
                // its "%".
                PrintPadded(c, c.zero, "", 1, [&] { output_.Write(&c.letter, 1); });
                return true;
        }
    }

    // `body` writes `length` bytes.
    template <typename Body>
    void PrintPadded(const Conversion& c, bool withZeros, std::string_view prefix, size_t length,
                     Body body) {
        // The prefix goes before zeros but after blanks: -5 is "-0005" with "%05d" and "   -5"
        // with "%5d". With the flag "-" the padding comes last and is blank, as zeros there would
        // change the number.
        length += prefix.size();
        size_t padding = c.width > length ? c.width - length : 0;
        if (!c.left && !withZeros) {
            output_.Fill(' ', padding);
        }
        output_.Write(prefix);
        if (!c.left && withZeros) {
            output_.Fill('0', padding);
        }
        body();
        if (c.left) {
            output_.Fill(' ', padding);
        }
    }

    // Asks the locale at the first need and keeps the answer, so a format without grouping or a
    // decimal point doesn't call localeconv.
    const NumberStyle& Style() {
        if (style_ == nullptr) {
            localeStyle_ = LocaleNumberStyle();
            style_ = &localeStyle_;
        }
        return *style_;
    }

    static std::string_view Sign(const Conversion& c, bool negative) {
        return negative ? "-" : c.plus ? "+" : c.blank ? " " : "";
    }

    // An int was widened with its sign, so -1 arrives as 64 one-bits. For "%u" it must be cut to
    // 32 of them, which is 4294967295.
    static uint64_t Unsigned(const Conversion& c, int64_t value) {
        switch (c.size) {
            case Size::Char:
                return static_cast<uint8_t>(value);
            case Size::Short:
                return static_cast<uint16_t>(value);
            case Size::Default:
                return static_cast<uint32_t>(value);
            default:
                return value;
        }
    }

    void PrintSigned(const Conversion& c, int64_t value) {
        if (c.size == Size::Char) {
            value = static_cast<int8_t>(value);
        } else if (c.size == Size::Short) {
            value = static_cast<int16_t>(value);
        }
        // Negated as unsigned, because the smallest int64_t has no positive counterpart; this way
        // it gives 9223372036854775808.
        uint64_t magnitude = value < 0 ? -static_cast<uint64_t>(value) : value;
        PrintInteger(c, magnitude, 10, Sign(c, value < 0));
    }

    void PrintInteger(const Conversion& c, uint64_t value, int base, std::string_view prefix) {
        char digits[kIntegerDigits + 1];
        char* begin = digits + 1;  // room for the 0 of "%#o"
        char* end = begin;
        // A zero with a precision of 0 has no digits at all, as in C.
        if (value != 0 || c.precision != 0) {
            end = std::to_chars(begin, digits + sizeof digits, value, base).ptr;
        }
        if (base == 16 && c.letter != 'x') {
            std::transform(begin, end, begin, [](char d) { return d >= 'a' ? d - 'a' + 'A' : d; });
        }
        // Also gives "%#.0o" of 0 its only digit. It comes before the precision is applied, so 8
        // with "%#.3o" is "010" and gets no further zero.
        if (base == 8 && c.alternate && (begin == end || *begin != '0')) {
            *--begin = '0';
        }
        std::string_view text(begin, end - begin);
        char grouped[kIntegerDigits * kGroupedDigit];
        if (c.group && base == 10) {
            text = Group(text, grouped, sizeof grouped);
        }
        size_t precision = std::max(c.precision, 0);
        // 7 with "%5.3d" has one digit, so two zeros join it, and the length of 3 leaves two
        // blanks for PrintPadded.
        size_t zeros = precision > text.size() ? precision - text.size() : 0;
        // A precision overrules the flag 0.
        PrintPadded(c, c.zero && c.precision < 0, prefix, zeros + text.size(), [&] {
            output_.Fill('0', zeros);
            output_.Write(text);
        });
    }

    // Bytes of a digit and a separator behind it.
    static constexpr size_t kGroupedDigit = 5;

    // The digits with the locale's separators, in `buffer`.
    std::string_view Group(std::string_view digits, char* buffer, size_t size) {
        const NumberStyle& style = Style();
        const char* grouping = style.grouping;
        char* const end = buffer + size;
        char* begin = end;
        int inGroup = 0;
        // Goes from the last digit to the first and fills the buffer from its end. A separator is
        // written only when one more digit follows on its left, so none can lead: in threes,
        // 123456 becomes "123,456".
        for (size_t i = digits.size(); i > 0; i--) {
            // A size of 127, or none at all, ends the grouping.
            if (*grouping > 0 && *grouping < CHAR_MAX && inGroup == *grouping) {
                begin -= style.thousandsSeparator.size();
                style.thousandsSeparator.copy(begin, style.thousandsSeparator.size());
                inGroup = 0;
                // The last size repeats because the pointer stays on it. Sizes of 3 and 2 turn
                // 12345678 into "1,23,45,678".
                if (grouping[1] != '\0') {
                    grouping++;
                }
            }
            *--begin = digits[i - 1];
            inGroup++;
        }
        return {begin, static_cast<size_t>(end - begin)};
    }

    void PrintString(const Conversion& c, const char* string) {
        size_t length;
        if (c.precision < 0) {
            length = strlen(string);
        } else {
            // The precision counts bytes, and the string needs no NUL within them. A character
            // that would be cut in two is dropped, so "é" with "%.1s" prints nothing.
            length = strnlen(string, c.precision);
            length = Str_WholeLength({string, length});
        }
        PrintPadded(c, c.zero, "", length, [&] { output_.Write(string, length); });
    }

    void PrintWideString(const Conversion& c, const wchar_t* string) {
        // No character takes less than a byte.
        size_t limit = c.precision < 0 ? SIZE_MAX : c.precision;
        std::u32string characters(string, string + wcsnlen(string, limit));
        // UTF-8 takes at most 4 bytes for a character. With a precision of 5, three characters of
        // two bytes get 5 bytes of room, and the two that fit fill 4.
        std::string text(std::min(characters.size() * 4, limit), '\0');
        const char32_t* source = characters.data();
        char* target = text.data();
        // Stops before the first character that goes past the precision. Values that aren't
        // characters are replaced.
        (void)UnicodeConvert_UTF32ToUTF8(&source, source + characters.size(), &target,
                                         text.data() + text.size(), UnicodeConvertMode::Lenient);
        text.resize(target - text.data());
        PrintPadded(c, c.zero, "", text.size(), [&] { output_.Write(text); });
    }

    // False when the locale can't express a wide character, which makes Print return -1. A 0 is
    // printed as one NUL byte.
    bool PrintCharacter(const Conversion& c, int value) {
        char bytes[MB_LEN_MAX] = {static_cast<char>(value)};
        size_t length = 1;
        if (c.IsWide()) {
            mbstate_t state{};
            length = wcrtomb(bytes, static_cast<wchar_t>(value), &state);
            if (length == static_cast<size_t>(-1)) {
                return false;
            }
        }
        PrintPadded(c, c.zero, "", length, [&] { output_.Write(bytes, length); });
        return true;
    }

    // Bytes that the buffer had no room for count too. The size decides how much is stored: "%hhn"
    // writes one byte and "%ln" eight.
    void StoreCount(const Conversion& c, const Argument& value) {
        size_t count = output_.Length();
        switch (c.size) {
            case Size::Char:
                *value.Pointer<int8_t>() = static_cast<int8_t>(count);
                break;
            case Size::Short:
                *value.Pointer<int16_t>() = static_cast<int16_t>(count);
                break;
            case Size::Default:
                *value.Pointer<int32_t>() = static_cast<int32_t>(count);
                break;
            default:
                *value.Pointer<int64_t>() = static_cast<int64_t>(count);
                break;
        }
    }

    // A finite value as text: integer . leadingZeros fraction trailingZeros exponent.
    struct RealText {
        std::string_view integer;
        // Runs of zeros are only counted, so a huge precision needs no more buffer.
        int leadingZeros = 0;
        std::string_view fraction = "";
        int trailingZeros = 0;
        std::string_view exponent = "";
    };

    void PrintReal(const Conversion& c, double value) {
        bool upper = c.letter < 'a';
        // signbit also finds the minus of -0.0, which value < 0 would miss. The digits are made
        // from the absolute value.
        std::string_view sign = Sign(c, std::signbit(value));
        if (!std::isfinite(value)) {
            const char* name =
                std::isnan(value) ? (upper ? "NAN" : "nan") : (upper ? "INF" : "inf");
            PrintPadded(c, c.zero, sign, 3, [&] { output_.Write(name, 3); });
            return;
        }
        // Holds the longest fixed text: 309 digits, the point and 1074 more digits. The views in
        // `text` point into it until PrintPadded is done.
        char buffer[kRealDigits + 1 + kExactFraction];
        RealText text = c.letter == 'f' || c.letter == 'F'
                            ? FixedText(c, std::fabs(value), buffer, sizeof buffer)
                            : ScientificText(c, std::fabs(value), buffer, sizeof buffer);
        char grouped[kRealDigits * kGroupedDigit];
        // With an exponent there is a single digit before the point and nothing to group.
        if (c.group && text.exponent.empty()) {
            text.integer = Group(text.integer, grouped, sizeof grouped);
        }
        std::string_view point = "";
        // The point needs something behind it or the flag "#": 3.0 is "3" with "%.0f" and "3."
        // with "%#.0f".
        if (!text.fraction.empty() || text.trailingZeros > 0 || c.alternate) {
            point = Style().decimalPoint;
        }
        size_t length = text.integer.size() + point.size() + text.leadingZeros +
                        text.fraction.size() + text.trailingZeros + text.exponent.size();
        PrintPadded(c, c.zero, sign, length, [&] {
            output_.Write(text.integer);
            output_.Write(point);
            output_.Fill('0', text.leadingZeros);
            output_.Write(text.fraction);
            output_.Fill('0', text.trailingZeros);
            output_.Write(text.exponent);
        });
    }

    // Splits the text of to_chars at its point, which is left out because PrintReal writes the
    // locale's. 3.14159 with "%.2f" is "3.14" there and becomes "3" and "14".
    static RealText FixedText(const Conversion& c, double value, char* buffer, size_t size) {
        int precision = c.precision < 0 ? 6 : c.precision;
        // Digits that can only be zeros aren't asked for: a precision of 2000 gives 1074 digits
        // and 926 trailing zeros.
        int exact = std::min(precision, kExactFraction);
        char* end =
            std::to_chars(buffer, buffer + size, value, std::chars_format::fixed, exact).ptr;
        char* point = exact > 0 ? end - exact - 1 : end;
        return {.integer{buffer, static_cast<size_t>(point - buffer)},
                .fraction{end - exact, static_cast<size_t>(exact)},
                .trailingZeros = precision - exact};
    }

    // For "e" and "g". The notation is chosen by the exponent after rounding: 999.9 with "%.3g"
    // becomes 1.00e+03, and as 3 is above the precision of 2 left after the first digit, it prints
    // "1e+03".
    static RealText ScientificText(const Conversion& c, double value, char* buffer, size_t size) {
        bool shortest = c.letter == 'g' || c.letter == 'G';
        int precision = c.precision < 0 ? 6 : c.precision;
        if (shortest) {
            precision =
                std::max(precision, 1) - 1;  // of the digits in all, one is before the point
        }
        int exact = std::min(precision, kExactDigits - 1);

        char* end =
            std::to_chars(buffer, buffer + size, value, std::chars_format::scientific, exact).ptr;
        // Skips the first digit and, with a fraction, the point and its digits. In "1.23450e+02"
        // that is 1 + 6 = 7, the place of the "e".
        char* exponentText = buffer + 1 + (exact > 0 ? exact + 1 : 0);
        int exponent = 0;
        // from_chars takes no "+", so it starts behind the sign, which is applied separately.
        std::from_chars(exponentText + 2, end, exponent);
        exponent = exponentText[1] == '-' ? -exponent : exponent;

        RealText text{.trailingZeros = precision - exact};
        if (shortest && exponent >= -4 && exponent <= precision) {
            char* digits = buffer;
            if (exact > 0) {
                // Joins the digits into one run: "1.23450" becomes "123450", starting one byte
                // later.
                digits[1] = digits[0];  // over the point
                digits++;
            }
            // 123.45 has the exponent 2, so 3 digits go before the point and "450" after it.
            // 0.00012345 has -4, so the integer is "0" and 3 zeros lead the fraction.
            int before = std::max(exponent + 1, 0);
            text.integer = before > 0 ? std::string_view(digits, before) : "0";
            text.leadingZeros = before > 0 ? 0 : -exponent - 1;
            text.fraction = {digits + before, static_cast<size_t>(exact + 1 - before)};
        } else {
            if (c.letter < 'a') {
                *exponentText = 'E';
            }
            text.integer = {buffer, 1};
            text.fraction = {exponentText - exact, static_cast<size_t>(exact)};
            text.exponent = {exponentText, static_cast<size_t>(end - exponentText)};
        }
        // Only the fraction loses its zeros: 123.450 becomes 123.45, while 100000 stays whole. If
        // no fraction is left, PrintReal drops the point as well.
        if (shortest && !c.alternate) {
            while (text.fraction.ends_with('0')) {
                text.fraction.remove_suffix(1);
            }
            text.trailingZeros = 0;
        }
        return text;
    }

    Output& output_;
    const NumberStyle* style_;  // null until the locale's is needed
    NumberStyle localeStyle_;
};

int PrintToBuffer(char* buffer, size_t size, const NumberStyle* style, const char* format,
                  va_list args) {
    char none;
    // With a size of 0 the text is only counted, and `buffer` isn't touched, so it may be null.
    Output output(size > 0 ? buffer : &none, size > 0 ? size - 1 : 0, nullptr);
    int length = Printer(&output, style).Print(format, args);
    // Done after an error too. BoundedResult in str.cc relies on this NUL.
    if (size > 0) {
        *output.Next() = '\0';
    }
    return length;
}

}  // namespace

// Appends to what the string holds. After an error it also gets the text printed up to there.
int bsd_vsnprintf(std::string* string, const char* format, va_list args) {
    char buffer[512];  // most texts are complete before they reach the string
    Output output(buffer, sizeof buffer, string);
    int length = Printer(&output, nullptr).Print(format, args);
    output.Flush();
    return length;
}

// Returns the length of the whole text, so a result of `size` or more means that it was cut.
int bsd_vsnprintf(char* buffer, size_t size, const char* format, va_list args) {
    return PrintToBuffer(buffer, size, nullptr, format, args);
}

// With a style given the locale's is never fetched: the point is ".", and the flag for grouping
// has no effect.
int bsd_vsnprintf_nolocale(char* buffer, size_t size, const char* format, va_list args) {
    static constexpr NumberStyle kPlain;
    return PrintToBuffer(buffer, size, &kPlain, format, args);
}
