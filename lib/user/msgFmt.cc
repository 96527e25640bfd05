// Captures the arguments of a printf-style format and formats them again later.
//
// Both directions read conversions with one reader, which knows the whole grammar of the print
// engine (lib/string/str.h). Capturing then refuses what a stored message can't carry. Formatting
// hands each conversion to the engine, with the captured value as its only argument.
#include "lib/user/msgFmt.h"

#include "lib/misc/err.h"
#include "lib/string/str.h"

#include <bit>
#include <cstring>
#include <map>
#include <utility>

double MsgFmt_Arg::Float() const { return std::bit_cast<double>(word); }

std::optional<MsgFmt_IdString> MsgFmt_SplitId(const char* message) {
    constexpr std::string_view prefix = "@&!*@*@(";
    if (message == nullptr || strncmp(message, prefix.data(), prefix.size()) != 0) {
        return {};
    }
    const char* id = message + prefix.size();
    const char* end = strchr(id, ')');
    if (end == nullptr) {
        return {};
    }
    return MsgFmt_IdString{{id, end}, end + 1};
}

const char* MsgFmt_English(const char* message) {
    const std::optional<MsgFmt_IdString> split = MsgFmt_SplitId(message);
    return split ? split->english : message;
}

namespace {

// A width or a precision: a number, or "*" for an argument.
struct Amount {
    enum { Absent, Number, Argument } kind = Absent;
    int value = 0;  // the number, or the number of the argument; 0 is the next one
};

// What is between a "%" and the end of its conversion.
struct Conversion {
    int position = 0;       // number of the argument; 0 is the next one
    std::string_view text;  // from behind the position to the end
    std::string_view flags;
    Amount width;
    Amount precision;
    char length = 0;     // H (hh), h, l, L (ll, L, q, I64), z (z, Z, I), j, t
    char character = 0;  // 0: the format ends inside the conversion
    bool valid = true;   // false: a number is too large
};

class Reader {
  public:
    explicit Reader(const char* cursor) : cursor_(cursor) {}

    // Reads one conversion from behind its "%".
    Conversion Read() {
        Conversion result;
        if (*cursor_ >= '1' && *cursor_ <= '9') {
            const char* begin = cursor_;
            const int number = ReadNumber();
            if (*cursor_ == '$') {
                cursor_++;
                result.position = number;
            } else {
                cursor_ = begin;
            }
        }
        const char* text = cursor_;
        cursor_ += strspn(cursor_, "#0- +'");
        result.flags = {text, cursor_};
        result.width = ReadAmount();
        if (*cursor_ == '.') {
            cursor_++;
            result.precision = ReadAmount();
            if (result.precision.kind == Amount::Absent) {
                result.precision.kind = Amount::Number;
            }
        }
        result.length = ReadLength();
        result.character = *cursor_;
        if (*cursor_ != '\0') {
            cursor_++;
        }
        result.text = {text, cursor_};
        result.valid = valid_;
        return result;
    }

    const char* Cursor() const { return cursor_; }

  private:
    int ReadNumber() {
        int number = 0;
        for (; *cursor_ >= '0' && *cursor_ <= '9'; cursor_++) {
            if (__builtin_mul_overflow(number, 10, &number) ||
                __builtin_add_overflow(number, *cursor_ - '0', &number)) {
                valid_ = false;
                number = 0;
            }
        }
        return number;
    }

    Amount ReadAmount() {
        if (*cursor_ == '*') {
            cursor_++;
            const char* begin = cursor_;
            const int number = ReadNumber();
            if (*cursor_ == '$') {
                cursor_++;
                return {Amount::Argument, number};
            }
            cursor_ = begin;
            return {Amount::Argument, 0};
        }
        if (*cursor_ >= '0' && *cursor_ <= '9') {
            return {Amount::Number, ReadNumber()};
        }
        return {};
    }

    char ReadLength() {
        static constexpr std::pair<std::string_view, char> lengths[] = {
            {"hh", 'H'}, {"h", 'h'}, {"ll", 'L'}, {"l", 'l'},   {"L", 'L'}, {"q", 'L'}, {"j", 'j'},
            {"t", 't'},  {"z", 'z'}, {"Z", 'z'},  {"I64", 'L'}, {"I32", 0}, {"I", 'z'},
        };
        for (const auto& [text, length] : lengths) {
            if (strncmp(cursor_, text.data(), text.size()) == 0) {
                cursor_ += text.size();
                return length;
            }
        }
        return 0;
    }

    const char* cursor_;
    bool valid_ = true;
};

// --- Capturing ---

struct Wanted {
    MsgFmt_ArgType type = MsgFmt_ArgType::None;
    int precision = -1;  // of a text
};

// By argument number. A number that is far too large costs nothing here: it leaves a gap.
using WantedArgs = std::map<int, Wanted>;

constexpr int MALFORMED = -2;

MsgFmt_ArgType TypeOf(char character, char length) {
    const bool isLong = length == 'l' || length == 'L' || length == 'j';
    switch (character) {
        case 'c':
        case 'C':
            return MsgFmt_ArgType::Int32;
        case 'p':
            return MsgFmt_ArgType::Ptr64;
        case 's':
            return isLong ? MsgFmt_ArgType::String32 : MsgFmt_ArgType::String8;
        case 'S':
            return MsgFmt_ArgType::String32;
        case 'd':
        case 'i':
        case 'o':
        case 'u':
        case 'x':
        case 'X':
            return length == 0 || length == 'H' || length == 'h' ? MsgFmt_ArgType::Int32
                                                                 : MsgFmt_ArgType::Int64;
        default:
            return MsgFmt_ArgType::Float64;
    }
}

// Finds out what the format takes. Returns what is wrong with it, or "".
std::string CollectWanted(const char* format, WantedArgs* wanted) {
    static const char malformed[] = "MsgFmt_GetArgs: error in format string";
    int count = 0;
    bool numbered = false;
    for (const char* percent = strchr(format, '%'); percent != nullptr;
         percent = strchr(format, '%')) {
        if (percent[1] == '%') {
            format = percent + 2;
            continue;
        }
        Reader reader(percent + 1);
        const Conversion conversion = reader.Read();
        format = reader.Cursor();

        count++;
        if (count == 1) {
            numbered = conversion.position != 0;
        } else if (numbered != (conversion.position != 0)) {
            return malformed;
        }
        const int position = numbered ? conversion.position : count;
        const std::string text(conversion.text);
        const char character = conversion.character;
        if (character == '\0' || conversion.width.kind == Amount::Argument ||
            conversion.precision.kind == Amount::Argument) {
            return malformed;
        }
        if (!conversion.valid || strchr("0123456789 -.#'+LlhjtZzqI", character) != nullptr) {
            return Str_AsprintfOrPanic(
                "MsgFmtGetArg1: bad specifier, status %d, pos \"%d\", type \"%s\"", MALFORMED,
                position, text.c_str());
        }
        if (strchr("ACEFGSXacdefginopsux", character) == nullptr) {
            return malformed;
        }
        if (character == 'n') {
            return Str_AsprintfOrPanic("MsgFmtGetArg1: %%n not supported, pos \"%d\", type \"%s\"",
                                       position, text.c_str());
        }
        const MsgFmt_ArgType type = TypeOf(character, conversion.length);
        if (type == MsgFmt_ArgType::Float64 &&
            (conversion.length == 'L' || conversion.length == 'j')) {
            return Str_AsprintfOrPanic(
                "MsgFmtGetArg1: %%%c%c not supported, pos \"%d\", type \"%s\"", conversion.length,
                character, position, text.c_str());
        }
        Wanted& argument = (*wanted)[position];
        if (argument.type != MsgFmt_ArgType::None && argument.type != type) {
            return Str_AsprintfOrPanic(
                "MsgFmtGetArg1: incompatible specifiers for argument %d, old type %d, new type "
                "%d, pos \"%d\", type \"%s\"",
                position, static_cast<int>(argument.type), static_cast<int>(type), position,
                text.c_str());
        }
        argument.type = type;
        argument.precision =
            conversion.precision.kind == Amount::Number ? conversion.precision.value : -1;
    }

    int expected = 1;
    for (const auto& [position, argument] : *wanted) {
        if (position != expected) {
            return Str_AsprintfOrPanic("MsgFmt_GetArgs: gap in arguments at position %d", expected);
        }
        expected++;
    }
    return {};
}

}  // namespace

bool MsgFmt_GetArgs(const char* format, va_list arguments, MsgFmt_Args* args, std::string* error) {
    args->clear();
    WantedArgs wanted;
    const std::string problem = CollectWanted(format, &wanted);
    if (error != nullptr) {
        *error = problem;
    }
    if (!problem.empty()) {
        return false;
    }

    args->reserve(wanted.size());
    for (const auto& [position, argument] : wanted) {
        MsgFmt_Arg& arg = args->emplace_back();
        arg.type = argument.type;
        switch (argument.type) {
            case MsgFmt_ArgType::Int32:
                arg.word = va_arg(arguments, int);
                break;
            case MsgFmt_ArgType::Float64:
                arg.word = std::bit_cast<int64_t>(va_arg(arguments, double));
                break;
            case MsgFmt_ArgType::String8: {
                const char* text = va_arg(arguments, const char*);
                if (text == nullptr) {
                    break;
                }
                // The engine cuts at a whole character.
                arg.text = Str_AsprintfOrPanic("%.*s", argument.precision, text);
                const int number = Err_StringToErrno(text);
                if (number >= 0) {
                    arg.type = MsgFmt_ArgType::Errno;
                    arg.errorKind = MsgFmt_ErrorKind::Host;
                    arg.errorNumber = static_cast<uint32_t>(number);
                }
                break;
            }
            case MsgFmt_ArgType::String32: {
                const wchar_t* text = va_arg(arguments, const wchar_t*);
                if (text != nullptr) {
                    // A precision counts the bytes of the result, of which a character has one or
                    // more.
                    arg.wide.emplace(text,
                                     argument.precision < 0
                                         ? wcslen(text)
                                         : wcsnlen(text, static_cast<size_t>(argument.precision)));
                }
                break;
            }
            default:
                arg.word = va_arg(arguments, int64_t);
                break;
        }
    }
    return true;
}

// --- Formatting ---

namespace {

// Far more than any message needs.
constexpr int MAX_PADDING = 4096;

// Takes the arguments of one format in turn.
class Formatter {
  public:
    explicit Formatter(std::span<const MsgFmt_Arg> args) : args_(args) {}

    // Appends one conversion. False when its arguments don't fit.
    bool Append(const Conversion& conversion, std::string* output) {
        int width = 0;
        int precision = -1;
        if (!conversion.valid || !GetAmount(conversion.width, &width) ||
            !GetAmount(conversion.precision, &precision)) {
            return false;
        }
        // A format from elsewhere may not fill the memory: only the precision of a text shortens.
        const bool isText = strchr("sS", conversion.character) != nullptr;
        if (width > MAX_PADDING || width < -MAX_PADDING || (precision > MAX_PADDING && !isText)) {
            return false;
        }
        if (conversion.position != 0) {
            next_ = static_cast<size_t>(conversion.position);
        }

        // "D", "O" and "U" are old names of "ld", "lo" and "lu", "C" and "S" of "lc" and "ls".
        char length = conversion.length;
        char character = conversion.character;
        if (strchr("DOUCS", character) != nullptr) {
            length = 'l';
            character = static_cast<char>(character - 'A' + 'a');
        }

        const auto print = [&](auto value) {
            std::string spec = "%";
            spec += conversion.flags;
            spec += "*.*";
            if (length == 'H') {
                spec += "hh";
            } else if (length == 'L') {
                spec += "ll";
            } else if (length != 0) {
                spec += length;
            }
            spec += character;
            std::optional<std::string> text = Str_Asprintf(spec.c_str(), width, precision, value);
            if (text) {
                *output += *text;
            }
            return text.has_value();
        };

        const MsgFmt_Arg* arg = nullptr;
        if (strchr("diouxXcpeEfFgGaAs", character) != nullptr) {
            arg = Take();
            if (arg == nullptr) {
                return false;
            }
        }
        switch (character) {
            case 'd':
            case 'i':
            case 'o':
            case 'u':
            case 'x':
            case 'X': {
                const bool isInt = length == 0 || length == 'H' || length == 'h';
                if (arg->type == MsgFmt_ArgType::Int64) {
                    return !isInt && print(arg->word);
                }
                if (arg->type != MsgFmt_ArgType::Int32 || length == 'L' || length == 'j') {
                    return false;
                }
                if (isInt) {
                    return print(static_cast<int>(arg->word));
                }
                return character == 'd' || character == 'i' ? print(arg->word)
                                                            : print(arg->word & UINT32_MAX);
            }
            case 'c':
                return arg->type == MsgFmt_ArgType::Int32 && print(static_cast<int>(arg->word));
            case 'p':
                return (arg->type == MsgFmt_ArgType::Ptr64 || arg->type == MsgFmt_ArgType::Ptr32) &&
                       print(arg->word);
            case 'e':
            case 'E':
            case 'f':
            case 'F':
            case 'g':
            case 'G':
                return arg->type == MsgFmt_ArgType::Float64 && length != 'L' && print(arg->Float());
            case 's':
                if (length == 'l' || length == 'L') {
                    return arg->type == MsgFmt_ArgType::String32 &&
                           print(arg->wide ? arg->wide->c_str() : nullptr);
                }
                return (arg->type == MsgFmt_ArgType::String8 ||
                        arg->type == MsgFmt_ArgType::Errno) &&
                       print(arg->localText ? arg->localText->c_str()
                             : arg->text    ? MsgFmt_English(arg->text->c_str())
                                            : nullptr);
            case 'n':
                return false;
            default:
                return print(0);  // the engine prints any other character itself
        }
    }

  private:
    const MsgFmt_Arg* Take() {
        const size_t index = next_ - 1;
        next_++;
        return index < args_.size() ? &args_[index] : nullptr;
    }

    bool GetAmount(const Amount& amount, int* value) {
        if (amount.kind == Amount::Number) {
            *value = amount.value;
        } else if (amount.kind == Amount::Argument) {
            const size_t index = static_cast<size_t>(amount.value) - 1;
            const MsgFmt_Arg* arg = amount.value == 0      ? Take()
                                    : index < args_.size() ? &args_[index]
                                                           : nullptr;
            if (arg == nullptr || arg->type != MsgFmt_ArgType::Int32) {
                return false;
            }
            *value = static_cast<int>(arg->word);
        }
        return true;
    }

    std::span<const MsgFmt_Arg> args_;
    size_t next_ = 1;  // number of the argument that comes next
};

}  // namespace

std::optional<std::string> MsgFmt_Asprintf(const char* format, std::span<const MsgFmt_Arg> args) {
    std::string output;
    Formatter formatter(args);
    for (;;) {
        const char* percent = strchr(format, '%');
        if (percent == nullptr) {
            return output += format;
        }
        output.append(format, percent);
        Reader reader(percent + 1);
        const Conversion conversion = reader.Read();
        format = reader.Cursor();
        if (conversion.character == '%') {
            output += '%';
        } else if (conversion.character != '\0' && !formatter.Append(conversion, &output)) {
            return {};
        }
    }
}
