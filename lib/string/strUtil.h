// Tokens, strict numbers, sizes for people, and other small services over text.
//
// Thread-safe; nothing is logged.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct DynBuf;

// Tokens

// The next run of characters outside `delimiters`, from *index on; empty when there is none. *index
// is left behind the token, and at the end of the text when there is none.
std::optional<std::string> StrUtil_NextToken(size_t* index, std::string_view text,
                                             std::string_view delimiters);
// The same for a number. False when there is no token, or it isn't a number as below.
bool StrUtil_NextTokenInt32(int32_t* value, size_t* index, std::string_view text,
                            std::string_view delimiters);
bool StrUtil_NextTokenUint32(uint32_t* value, size_t* index, std::string_view text,
                             std::string_view delimiters);

// Numbers
//
// True when the whole text is one number that fits. White space and a sign may precede it; "0x"
// makes it hexadecimal and a leading 0 octal. *value is also written when the answer is false, and
// errno is changed.

bool StrUtil_ParseInt32(int32_t* value, const std::string& text);
bool StrUtil_ParseUint32(uint32_t* value, const std::string& text);
bool StrUtil_ParseInt64(int64_t* value, const std::string& text);
// A "-" is accepted here and negates modulo 2^64.
bool StrUtil_ParseUint64(uint64_t* value, const std::string& text);

// Reads a decimal number at *text and moves *text behind it. False, with nothing moved or written,
// when there is none or it doesn't fit.
bool StrUtil_ScanUint32(uint32_t* value, const char** text);

// Text for people

// "1 byte", "1023 bytes", "1.5 KB", up to TB. Units are powers of 1,024.
std::string StrUtil_FormatSize(uint64_t bytes);

// Of the longest line, its newline included.
size_t StrUtil_GetLongestLineLength(std::string_view text);

// Comparisons

// NoCase: ASCII letters
bool StrUtil_EqualsNoCase(std::string_view a, std::string_view b);
bool StrUtil_StartsWith(std::string_view text, std::string_view prefix);
bool StrUtil_StartsWithNoCase(std::string_view text, std::string_view prefix);
bool StrUtil_EndsWith(std::string_view text, std::string_view suffix);

// The names that a misspelt one may stand for: those that differ in the fewest letters, at most 3.
// None when even they differ in more than a third of them. Without regard to case.
std::vector<std::string_view> StrUtil_FindClosest(std::string_view misspelt,
                                                  std::span<const std::string_view> names);

// Without the white space at both ends.
std::string StrUtil_TrimWhitespace(std::string_view text);

// Formatted text behind the contents of a buffer, in the format of lib/string/str.h. A NUL follows
// that the buffer's size doesn't count. False, with the contents as they were, when memory runs out
// or the text can't be formatted.

bool StrUtil_DynBufPrintf(DynBuf* buffer, const char* format, ...)
    __attribute__((format(printf, 2, 3)));
bool StrUtil_DynBufVPrintf(DynBuf* buffer, const char* format, va_list args)
    __attribute__((format(printf, 2, 0)));
void StrUtil_DynBufPrintfOrPanic(DynBuf* buffer, const char* format, ...)
    __attribute__((format(printf, 2, 3)));
