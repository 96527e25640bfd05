// Conversions between UTF-8, UTF-16 and UTF-32 in the caller's buffers, and the check for
// well-formed UTF-8.
//
// Units are in host byte order. Nothing is allocated or locked.
#pragma once

#include <cstddef>
#include <span>
#include <string_view>

// Well-formed by RFC 3629: no overlong forms, no surrogates, nothing above U+10FFFF. Empty text and
// NULs are fine.
bool UTF8Validator_IsValid(std::string_view text);
bool UTF8Validator_IsValidLen(const void* bytes, size_t length);

// The same for one character of 1 to 4 bytes. The second form reads the length from the first byte
// and refuses a character that runs past the end.
bool UnicodeIsLegalUTF8(const char* bytes, size_t length);
bool UnicodeIsLegalUTF8Sequence(const char* bytes, const char* end);

// For text that a terminal will show, which control characters could command: puts a "?" in the
// place of each of their bytes. Newlines and tabs stay, and so do all other characters. Those from
// U+0080 to U+009F count, and so do bytes that are such characters where the text isn't UTF-8.
void Unicode_HideControls(std::span<char> text);

enum class UnicodeConvertResult : int {
    Done = 0,
    SourceExhausted = 1,  // the input ends inside a character
    TargetExhausted = 2,  // no room for the next character
    SourceIllegal = 3,
};

// What happens to surrogates that don't belong into the source.
enum class UnicodeConvertMode {
    Strict,   // SourceIllegal
    Lenient,  // converted like other values, or replaced by U+FFFD where the target has no form
};

// Both cursors move behind the last character that was converted. The conversion stops at the first
// trouble, except at values above U+10FFFF: from UTF-32 these become U+FFFD and it goes on, but a
// strict conversion to UTF-16 leaves them out. All but the lenient one to UTF-16 then return
// SourceIllegal at the end.
UnicodeConvertResult UnicodeConvert_UTF32ToUTF16(const char32_t** source, const char32_t* sourceEnd,
                                                 char16_t** target, char16_t* targetEnd,
                                                 UnicodeConvertMode mode);
UnicodeConvertResult UnicodeConvert_UTF32ToUTF8(const char32_t** source, const char32_t* sourceEnd,
                                                char** target, char* targetEnd,
                                                UnicodeConvertMode mode);
UnicodeConvertResult UnicodeConvert_UTF16ToUTF32(const char16_t** source, const char16_t* sourceEnd,
                                                 char32_t** target, char32_t* targetEnd,
                                                 UnicodeConvertMode mode);
UnicodeConvertResult UnicodeConvert_UTF16ToUTF8(const char16_t** source, const char16_t* sourceEnd,
                                                char** target, char* targetEnd,
                                                UnicodeConvertMode mode);
UnicodeConvertResult UnicodeConvert_UTF8ToUTF16(const char** source, const char* sourceEnd,
                                                char16_t** target, char16_t* targetEnd,
                                                UnicodeConvertMode mode);
UnicodeConvertResult UnicodeConvert_UTF8ToUTF32(const char** source, const char* sourceEnd,
                                                char32_t** target, char32_t* targetEnd,
                                                UnicodeConvertMode mode);
