// Base64 (RFC 4648) with "=" as the fill character.
//
// Decoding skips white space, and ends at the first "=" or NUL. Pure functions of their arguments.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

std::string Base64_EasyEncode(const void* bytes, size_t length);
// Empty when the text holds other characters, or its length without fill characters and white space
// isn't that of whole groups.
std::optional<std::vector<uint8_t>> Base64_EasyDecode(std::string_view text);

// Into the caller's buffer. The lengths are 0 on failure and may be null.

// False when text and NUL don't fit.
bool Base64_Encode(const void* bytes, size_t length, char* buffer, size_t size,
                   size_t* encodedLength);
// False when the text is invalid or the buffer too small. What was decoded before stays in it.
bool Base64_Decode(std::string_view text, void* buffer, size_t size, size_t* decodedLength);

// True when there are only letters, digits, "+", "/" and "=".
bool Base64_IsValid(std::string_view text);

// Buffer sizes: the encoded one counts the NUL, the decoded one assumes text without white space.
size_t Base64_EncodedLength(size_t length);
size_t Base64_DecodedLength(std::string_view text);
