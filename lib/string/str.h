// Formatted text, and bounded copies that end the process instead of overflowing.
//
// The formats are those of printf, with numbered arguments ("%2$s %1$s"), with these differences:
//
//     %s    a precision never cuts a UTF-8 character in two; null prints "(null)"
//     %ls   wide text is printed as UTF-8
//     %p    upper-case hexadecimal digits, no "0x"
//     %I, %I32, %I64 before an integer conversion: a size_t, an int, a 64-bit argument
//     %a    prints "a" and takes no argument, and so does any other letter that isn't one of
//           d i o u x X D O U c C s S p n e E f F g G
//
// Text that doesn't fit its buffer is cut after a whole character. All calls are thread-safe, keep
// no state, and leave signals, locks and the log alone.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

// New strings

std::string Str_AsprintfOrPanic(const char* format, ...) __attribute__((format(printf, 1, 2)));
std::string Str_VasprintfOrPanic(const char* format, va_list args)
    __attribute__((format(printf, 1, 0)));
// Empty when a wide character has no form in the locale, or the text would pass 2 GiB; the forms
// above end the process then.
std::optional<std::string> Str_Asprintf(const char* format, ...)
    __attribute__((format(printf, 1, 2)));
std::optional<std::string> Str_Vasprintf(const char* format, va_list args)
    __attribute__((format(printf, 1, 0)));

// Fixed buffers. `size` counts the NUL, which is always written unless `size` is 0.

// The length without the NUL, or -1 when the text was cut.
int Str_Snprintf(char* buffer, size_t size, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
int Str_Vsnprintf(char* buffer, size_t size, const char* format, va_list args)
    __attribute__((format(printf, 3, 0)));
// For text that always fits: ends the process when it doesn't.
int Str_Sprintf(char* buffer, size_t size, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
// The same with "." as the decimal point whatever the locale: for files and protocols.
int Str_SprintfNoLocale(char* buffer, size_t size, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

// Copies that end the process when text and NUL don't fit `size`.

char* Str_Strcpy(char* destination, const char* source, size_t size);
// At most `length` bytes of the source.
char* Str_Strncpy(char* destination, size_t size, const char* source, size_t length);
char* Str_Strcat(char* buffer, const char* source, size_t size);
char* Str_Strncat(char* buffer, size_t size, const char* source, size_t length);

// Looking and changing

size_t Str_Strnlen(const char* string, size_t limit);
// The first occurrence that lies within the first `limit` bytes of `buffer` and before its NUL, or
// null. An empty `substring` is found at once.
const char* Str_Strnstr(const char* buffer, const char* substring, size_t limit);
// Change the letters A to Z in place and return the string. Other bytes stay.
char* Str_ToLower(char* string);
char* Str_ToUpper(char* string);

// The length of `text` without the first bytes of a UTF-8 character at its end whose other bytes
// are missing: where to cut a text that was cut at a byte.
size_t Str_WholeLength(std::string_view text);

// The print engine under the calls above.
//
// Returns the length of the complete text, also when the buffer took less of it, or -1 on failure.
// The buffer's text is cut at a byte. The first form appends to a string.
int bsd_vsnprintf(std::string* output, const char* format, va_list args)
    __attribute__((format(printf, 2, 0)));
int bsd_vsnprintf(char* buffer, size_t size, const char* format, va_list args)
    __attribute__((format(printf, 3, 0)));
int bsd_vsnprintf_nolocale(char* buffer, size_t size, const char* format, va_list args)
    __attribute__((format(printf, 3, 0)));
