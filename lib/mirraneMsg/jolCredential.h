// Credentials for the guest, as its tools read them: in Base64, with the letter "a" in front where
// that is asked for. A name and a password are one text, each with its NUL.
//
// This hides them from a glance, and protects nothing. Any thread may call.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "lib/misc/secret.h"

enum class JolCredentialPrefix { No, Yes };
SecretText JolMsg_EncodeCredential(std::span<const uint8_t> bytes, JolCredentialPrefix prefix);
SecretText JolMsg_EncodeNamePassword(std::string_view name, std::string_view password);

// Without a prefix. Empty when the text is malformed.
std::optional<SecretBytes> JolMsg_DecodeCredential(std::string_view text);
// With a prefix, without which the text is malformed.
std::optional<SecretText> JolMsg_DecodeString(std::string_view text);
bool JolMsg_DecodeNamePassword(std::string_view text, SecretText* name, SecretText* password);
