// Localisable texts: a printf-style format kept apart from its arguments, so that the text can be
// formatted again later in another language, stored, or sent to a client.
//
// A message string is one text "@&!*@*@(id)English format". The id names the message in catalogs
// and in the configuration; the English text ends the string. Code writes such strings whole.
//
// All calls are pure: no shared state, any thread.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The numbers are stored and sent to peers.
enum class MsgFmt_ArgType : int32_t {
    None = 0,
    Int32 = 1,
    Int64 = 2,
    Ptr32 = 3,
    Ptr64 = 4,
    Float64 = 5,
    String8 = 6,
    String16 = 7,  // known by number only: such an argument has no text here and can't be printed
    String32 = 8,
    Errno = 9,  // a system error: its text and its number, for a translation of its own
};

enum class MsgFmt_ErrorKind : uint32_t {
    None = 0,
    Host = 1,     // an errno of this host
    Windows = 2,  // an error code that came from a Windows peer
};

// One captured argument. Only the fields of its type are set.
struct MsgFmt_Arg {
    MsgFmt_ArgType type = MsgFmt_ArgType::None;
    MsgFmt_ErrorKind errorKind = MsgFmt_ErrorKind::None;  // Errno
    uint32_t errorNumber = 0;                             // Errno
    int64_t word = 0;                      // numbers and pointers; the bits of a Float64
    std::optional<std::string> text;       // String8, Errno; absent for a null pointer
    std::optional<std::wstring> wide;      // String32; absent for a null pointer
    std::optional<std::string> localText;  // printed instead of `text`: set while a message is
                                           // formatted in another language

    double Float() const;

    bool operator==(const MsgFmt_Arg&) const = default;
};

// Argument n (counting from 1) is entry n - 1.
using MsgFmt_Args = std::vector<MsgFmt_Arg>;

// Captures the arguments that `format` describes. On failure `args` is empty, `error` (may be
// null) says why, and the result is false. "%n", "*" as width or precision, long doubles, and
// formats that number only some of their arguments are refused. A text of Err_ErrnoToString is
// recognised and captured as the error it stands for.
[[nodiscard]] bool MsgFmt_GetArgs(const char* format, va_list arguments, MsgFmt_Args* args,
                                  std::string* error);

// Formats `format`, which may come from a catalog, with captured arguments. Empty when it asks for
// an argument that isn't there or has another type, or for more than 4,096 characters of padding. A
// String8 that is itself a message string is printed without its id.
std::optional<std::string> MsgFmt_Asprintf(const char* format, std::span<const MsgFmt_Arg> args);

// The two halves of a message string. Text without the prefix has no id.
struct MsgFmt_IdString {
    std::string_view id;
    const char* english;  // points into the given string
};
std::optional<MsgFmt_IdString> MsgFmt_SplitId(const char* message);

// The English text of a message string, or the whole string when it has no id. Points into it.
const char* MsgFmt_English(const char* message);
