// Encodings by number, text from and to other encodings, and operations that count characters.
//
// All text inside the process is UTF-8. Thread-safe after Unicode_InitProcess.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Stored and passed on as a number. 0 to 323 name the encodings that UnicodeIANALookup knows; these
// are the ones that code asks for.
enum class UnicodeEncoding : int32_t {
    Unknown = -2,  // not known, or known and not supported
    Local = -1,    // the host's: file names, environment, command line
    Utf8 = 0,
    Utf16le = 1,
    Utf16be = 2,
    Utf16 = 3,
    Utf32le = 4,
    Utf32be = 5,
    Utf32 = 6,
    Ascii = 7,
    Latin1 = 8,
    Windows1252 = 35,
};

// Reads the host's encoding and replaces the arguments and the environment, lists that a null ends,
// by UTF-8 copies that live as long as the process. First call of main; further calls do nothing.
// Ends the process when the host's encoding isn't supported.
void Unicode_InitProcess(char*** arguments, char*** environment);

// Encodings

// By any of the registered names and their aliases; case and punctuation don't matter.
UnicodeEncoding UnicodeIANALookup(const std::string& name);
// The preferred name. Ends the process for a value that isn't an encoding.
const char* Unicode_EncodingEnumToName(UnicodeEncoding encoding);
UnicodeEncoding Unicode_GetCurrentEncoding();
UnicodeEncoding Unicode_ResolveEncoding(UnicodeEncoding encoding);  // Local: the current one
bool Unicode_EncodingInRange(UnicodeEncoding encoding);             // one of 0 to 323

// Text from bytes. A length of -1 means up to the first zero unit of the encoding.

// Invalid bytes are replaced by U+FFFD. Ends the process when the encoding can't be converted.
std::string Unicode_AllocWithLength(const void* bytes, ptrdiff_t length, UnicodeEncoding encoding);
// The same for each string of a list that a null ends.
std::vector<std::string> Unicode_AllocList(const char* const* list, UnicodeEncoding encoding);

// Bytes from text

// Empty when the text has no form in the encoding, and for Local also when it isn't valid UTF-8.
std::optional<std::string> Unicode_GetAllocBytes(std::string_view text, UnicodeEncoding encoding);
bool Unicode_CanConvertTo(std::string_view text, UnicodeEncoding encoding);
// Copies what fits, and a zero unit. `size` is in bytes and has room for that unit at least. UTF-8
// and UTF-16 are cut after a whole character, other encodings after a whole unit. True when all of
// the text fitted; `copied` receives the bytes without the zero unit and may be null. Text without
// a form in the encoding copies nothing.
bool Unicode_CopyBytes(void* destination, std::string_view text, size_t size, size_t* copied,
                       UnicodeEncoding encoding);
// Bytes that the text needs at most in the encoding, terminator included.
size_t Unicode_EstimateBytes(std::string_view text, UnicodeEncoding encoding);

// Checks and messages. A length of -1 means as above.

bool Unicode_IsBufferValid(const void* bytes, ptrdiff_t length, UnicodeEncoding encoding);
bool Unicode_IsValidUTF8String(std::string_view text);
size_t Unicode_BufferByteLength(const void* bytes, UnicodeEncoding encoding);
// For messages: control characters, backslashes and bytes from 0x7F on become "\x0A" and the like.
std::string Unicode_EscapeBuffer(const void* bytes, ptrdiff_t length, UnicodeEncoding encoding);

// Operations on characters
//
// Positions and lengths count code points; a length of -1 means to the end, and what lies beyond
// the end is left out. Invalid text ends the process, except in Unicode_LengthInCodePoints, which
// returns -1.

ptrdiff_t Unicode_LengthInCodePoints(std::string_view text);
std::string Unicode_Substr(std::string_view text, ptrdiff_t start, ptrdiff_t length);
// The destination with a range replaced by a range of the source.
std::string Unicode_ReplaceRange(std::string_view destination, ptrdiff_t start, ptrdiff_t length,
                                 std::string_view source, ptrdiff_t sourceStart,
                                 ptrdiff_t sourceLength);

// The position in `text` where `what` begins, wholly within the range, or -1. An empty `what` is
// found at the start of the range.
ptrdiff_t Unicode_FindSubstrInRange(std::string_view text, ptrdiff_t start, ptrdiff_t length,
                                    std::string_view what, ptrdiff_t whatStart,
                                    ptrdiff_t whatLength);
ptrdiff_t Unicode_FindLastSubstrInRange(std::string_view text, ptrdiff_t start, ptrdiff_t length,
                                        std::string_view what, ptrdiff_t whatStart,
                                        ptrdiff_t whatLength);

enum class UnicodeCase { Sensitive, Ignore };

// -1, 0 or 1, in the order of code points. Ignore folds the case of every script.
int Unicode_CompareRange(std::string_view a, ptrdiff_t aStart, ptrdiff_t aLength,
                         std::string_view b, ptrdiff_t bStart, ptrdiff_t bLength,
                         UnicodeCase caseRule);
