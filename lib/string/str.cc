// Formatting into strings and buffers, and bounded copies. The engine is in bsdVsnprintf.cc.
#include "lib/string/str.h"

#include <cstdint>
#include <cstring>

#include "lib/panic/panic.h"

#undef VERIFY_SOURCE
// Wraps the print engine for strings and fixed buffers, and adds copies, searches and case changes
// for C strings. Calls that format into a buffer pass the engine's result through BoundedResult,
// which turns a cut text into -1 and ends it after a whole character. Str_Sprintf,
// Str_SprintfNoLocale and the copying calls panic when the buffer is too small, while Str_Snprintf
// and Str_Vsnprintf leave the -1 to the caller. Sizes of buffers include the NUL.
#define VERIFY_SOURCE "lib/string/str"

// A macro, so that __LINE__ is the line of the call that failed.
#define BUFFER_TOO_SMALL() Panic("%s:%d Buffer too small\n", VERIFY_SOURCE, __LINE__)

namespace {

// What the bounded calls return for the engine's result. A text that was cut ends after a whole
// character.
int BoundedResult(char* buffer, size_t size, int length) {
    if (length >= 0 && static_cast<size_t>(length) < size) {
        return length;
    }
    if (size > 0) {
        // After an error the engine's NUL marks the end; a text that was cut fills size - 1 bytes.
        // "ab€" has 5 bytes, so in a buffer of 5 the first two bytes of "€" remain and are
        // removed, which leaves "ab".
        buffer[Str_WholeLength({buffer, length < 0 ? strlen(buffer) : size - 1})] = '\0';
    }
    return -1;
}

// Changes ASCII letters only, whatever the locale, so the bytes of longer UTF-8 characters stay as
// they are.
char ToLower(char c) { return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c; }
char ToUpper(char c) { return c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c; }

}  // namespace

std::string Str_VasprintfOrPanic(const char* format, va_list args) {
    std::string text;
    int length = bsd_vsnprintf(&text, format, args);
    VERIFY(length >= 0);
    return text;
}

std::string Str_AsprintfOrPanic(const char* format, ...) {
    va_list args;
    va_start(args, format);
    std::string text = Str_VasprintfOrPanic(format, args);
    va_end(args);
    return text;
}

std::optional<std::string> Str_Vasprintf(const char* format, va_list args) {
    std::string text;
    // The part printed before an error is dropped with `text`.
    if (bsd_vsnprintf(&text, format, args) < 0) {
        return std::nullopt;
    }
    return text;
}

std::optional<std::string> Str_Asprintf(const char* format, ...) {
    va_list args;
    va_start(args, format);
    std::optional<std::string> text = Str_Vasprintf(format, args);
    va_end(args);
    return text;
}

int Str_Vsnprintf(char* buffer, size_t size, const char* format, va_list args) {
    return BoundedResult(buffer, size, bsd_vsnprintf(buffer, size, format, args));
}

int Str_Snprintf(char* buffer, size_t size, const char* format, ...) {
    va_list args;
    va_start(args, format);
    int length = Str_Vsnprintf(buffer, size, format, args);
    va_end(args);
    return length;
}

int Str_Sprintf(char* buffer, size_t size, const char* format, ...) {
    va_list args;
    va_start(args, format);
    int length = Str_Vsnprintf(buffer, size, format, args);
    va_end(args);
    if (length < 0) {
        BUFFER_TOO_SMALL();
    }
    return length;
}

int Str_SprintfNoLocale(char* buffer, size_t size, const char* format, ...) {
    va_list args;
    va_start(args, format);
    int length = BoundedResult(buffer, size, bsd_vsnprintf_nolocale(buffer, size, format, args));
    va_end(args);
    if (length < 0) {
        BUFFER_TOO_SMALL();
    }
    return length;
}

char* Str_Strcpy(char* destination, const char* source, size_t size) {
    size_t length = strlen(source);
    // The NUL needs a byte as well, so "abc" takes a size of 4. The copy below counts on Panic not
    // to return.
    if (length >= size) {
        BUFFER_TOO_SMALL();
    }
    return static_cast<char*>(memcpy(destination, source, length + 1));
}

char* Str_Strncpy(char* destination, size_t size, const char* source, size_t length) {
    // The source needs no NUL within `length` bytes. The destination gets one, and isn't filled up
    // behind it.
    length = Str_Strnlen(source, length);
    if (length >= size) {
        BUFFER_TOO_SMALL();
    }
    memcpy(destination, source, length);
    destination[length] = '\0';
    return destination;
}

char* Str_Strcat(char* buffer, const char* source, size_t size) {
    size_t used = Str_Strnlen(buffer, size);
    size_t length = strlen(source);
    // `used` is at most `size`, so the subtraction can't wrap. A buffer without a NUL leaves 0
    // bytes and panics even for an empty source.
    if (length >= size - used) {
        BUFFER_TOO_SMALL();
    }
    memcpy(buffer + used, source, length + 1);
    return buffer;
}

char* Str_Strncat(char* buffer, size_t size, const char* source, size_t length) {
    size_t used = Str_Strnlen(buffer, size);
    length = Str_Strnlen(source, length);
    if (length >= size - used) {
        BUFFER_TOO_SMALL();
    }
    memcpy(buffer + used, source, length);
    buffer[used + length] = '\0';
    return buffer;
}

size_t Str_Strnlen(const char* string, size_t limit) { return strnlen(string, limit); }

const char* Str_Strnstr(const char* buffer, const char* substring, size_t limit) {
    // The match has to lie within the limit as a whole: with 4, "abcdef" contains "cd" but not
    // "de".
    return static_cast<const char*>(
        memmem(buffer, strnlen(buffer, limit), substring, strlen(substring)));
}

char* Str_ToLower(char* string) {
    for (char* p = string; *p != '\0'; p++) {
        *p = ToLower(*p);
    }
    return string;
}

char* Str_ToUpper(char* string) {
    for (char* p = string; *p != '\0'; p++) {
        *p = ToUpper(*p);
    }
    return string;
}

size_t Str_WholeLength(std::string_view text) {
    if (text.empty()) {
        return 0;
    }
    size_t lead = text.size() - 1;
    // Steps back over bytes of the form 10xxxxxx to the one that starts the last character.
    while (lead > 0 && (text[lead] & 0xC0) == 0x80) {
        lead--;
    }
    auto first = static_cast<unsigned char>(text[lead]);
    size_t present = text.size() - lead;
    // The one-bits at the top of a first byte give the character's length: 0xE2 is 11100010, so 3.
    // The low 24 bits are ones after the inversion, so __builtin_clz never gets 0, for which it is
    // undefined.
    size_t announced = __builtin_clz(~(uint32_t{first} << 24));  // one-bits at the top
    return first < 0x80 || announced == present ? text.size() : lead;
}
