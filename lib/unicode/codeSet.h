// Conversion between UTF-8, which all text inside the process is, and other encodings by name.
//
// ICU converts when its data file is installed, the host's iconv otherwise. Thread-safe after
// CodeSet_Init; nothing is logged.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

// What happens to input that is invalid, or has no form in the target encoding.
enum class CodeSetErrors : int {
    Stop = 0,        // the conversion fails
    Substitute = 1,  // a replacement character stands for it
    Skip = 2,        // it is left out
};

// Looks for ICU's data in a directory, by default the installation's own (null). Called once, by
// Unicode_InitProcess; conversions before it use iconv.
void CodeSet_Init(const char* dataDirectory);

// The encoding of file names and the environment: the first name in G_FILENAME_ENCODING ("@locale"
// stands for the locale's), the locale's when G_BROKEN_FILENAMES is set, else "UTF-8". Read once.
const char* CodeSet_CurrentCodeSetName();

// Empty on failure, also when an encoding is unknown. The result has the target's bytes; only one
// zero byte follows them.
std::optional<std::string> CodeSet_Convert(const char* sourceName, std::string_view bytes,
                                           const char* targetName, CodeSetErrors errors);
std::optional<std::string> CodeSet_Utf8ToLocal(std::string_view text);

// Empty on invalid input: an odd length, a lone surrogate. The bytes need no alignment.
std::optional<std::string> CodeSet_Utf16leToUtf8(const void* bytes, size_t length);
std::optional<std::u16string> CodeSet_Utf8ToUtf16le(std::string_view text);

// Whether all bytes are valid in the encoding. With ICU, an unknown encoding ends the process, and
// so do more than 2 GiB.
bool CodeSet_IsValidBuffer(std::string_view bytes, const char* name);

// Characters of UTF-8
//
// These calls accept surrogates and values up to U+13FFFF, which UTF8Validator_IsValid refuses.

// Length of the character at `position` (1 to 4), or 0 when it is invalid or runs past `end`.
// `codePoint` may be null.
size_t CodeSet_DecodeUtf8Char(const char* position, const char* end, char32_t* codePoint);
// -1 when the text is invalid.
ptrdiff_t CodeSet_CountCodePoints(std::string_view text);
// Where the character of that number begins; -1 when the text is shorter or invalid.
ptrdiff_t CodeSet_CharOffsetToByteOffset(std::string_view text, size_t characterOffset);
std::optional<std::u32string> CodeSet_Utf8ToCodePoints(std::string_view text);
// Empty when a value is above U+10FFFF.
std::optional<std::string> CodeSet_CodePointsToUtf8(std::u32string_view codePoints);
