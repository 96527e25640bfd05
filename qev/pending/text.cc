// The print engine and the texts of errors, by the host's printf and strerror.
#include "lib/misc/err.h"
#include "lib/misc/escape.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"
#include "lib/unicode/unicode.h"
#include "qev/pending/pending.h"

#include <cstdio>
#include <cstring>

// Formats text with the host's vasprintf and vsnprintf and describes errors with strerrordesc_np.
// The variadic functions only gather their arguments for a va_list version, which decides on
// success. A failure comes back as an empty optional or -1, except where the function promises a
// text: there VERIFY stops it. The number and token parsers at the end give only their failure
// answer.
PENDING std::optional<std::string> Str_Vasprintf(const char* format, va_list args) {
    char* text = nullptr;
    const int length = vasprintf(&text, format, args);
    // After a failure the pointer's value is undefined, so it is neither read nor freed.
    if (length < 0) {
        return {};
    }
    // With the length given, null characters printed by %c stay in the result.
    std::string result(text, static_cast<size_t>(length));
    free(text);
    return result;
}

PENDING std::optional<std::string> Str_Asprintf(const char* format, ...) {
    va_list args;
    va_start(args, format);
    std::optional<std::string> text = Str_Vasprintf(format, args);
    va_end(args);
    return text;
}

PENDING std::string Str_VasprintfOrPanic(const char* format, va_list args) {
    std::optional<std::string> text = Str_Vasprintf(format, args);
    // The check has to come before the optional is opened.
    VERIFY(text);
    return *std::move(text);
}

PENDING std::string Str_AsprintfOrPanic(const char* format, ...) {
    va_list args;
    va_start(args, format);
    std::string text = Str_VasprintfOrPanic(format, args);
    va_end(args);
    return text;
}

// vsnprintf returns the length that the whole text needs, without its terminator. In a buffer of
// 4, "abc" returns 3, while "abcd" returns -1 and leaves "abc" there. A size of 0 gives -1 even
// for an empty text.
PENDING int Str_Vsnprintf(char* buffer, size_t size, const char* format, va_list args) {
    const int length = vsnprintf(buffer, size, format, args);
    return length < 0 || static_cast<size_t>(length) >= size ? -1 : length;
}

PENDING int Str_Snprintf(char* buffer, size_t size, const char* format, ...) {
    va_list args;
    va_start(args, format);
    const int length = Str_Vsnprintf(buffer, size, format, args);
    va_end(args);
    return length;
}

PENDING int Str_Sprintf(char* buffer, size_t size, const char* format, ...) {
    va_list args;
    va_start(args, format);
    const int length = Str_Vsnprintf(buffer, size, format, args);
    va_end(args);
    // Text that doesn't fit ends here, so a caller never sees -1.
    VERIFY(length >= 0);
    return length;
}

PENDING const char* Err_ErrnoToString(int errorNumber) {
    // The description is null for a number that the host doesn't know.
    const char* text = strerrordesc_np(errorNumber);
    return text != nullptr ? text : "Unknown error";
}

PENDING const char* Err_LastErrnoString() { return Err_ErrnoToString(errno); }

PENDING int Err_StringToErrno(const char* text) {
    for (int number = 0; number < 200; number++) {
        if (strerrordesc_np(number) == text) {
            return number;
        }
    }
    return -1;
}

PENDING std::optional<std::string> StrUtil_NextToken(size_t*, std::string_view, std::string_view) {
    LOG_PENDING_ONCE();
    return {};
}
// The three parsers leave their output arguments unwritten.
PENDING bool StrUtil_ParseUint32(uint32_t*, const std::string&) { return false; }
PENDING bool StrUtil_ParseUint64(uint64_t*, const std::string&) { return false; }
PENDING bool StrUtil_ScanUint32(uint32_t*, const char**) { return false; }
