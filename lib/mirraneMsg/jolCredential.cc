#include "lib/mirraneMsg/jolCredential.h"

#include <algorithm>

#include "lib/misc/encoding/base64.h"

namespace {

constexpr char kPrefix = 'a';

// Characters that would end an argument on the guest's side, and the codes that stand for them
// behind a backslash. Base64 has none, so that only texts of others are changed.
constexpr char kEscapes[][2] = {{'\\', '\\'}, {'\'', 'q'}, {'"', 'd'}, {' ', 's'},
                                {'\r', 'r'},  {'\n', 'n'}, {'\t', 't'}};

std::optional<SecretText> Unescape(std::string_view text) {
    SecretText plain;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '\\') {
            plain.push_back(text[i]);
            continue;
        }
        const char code = ++i < text.size() ? text[i] : '\0';
        const auto* const found =
            std::ranges::find_if(kEscapes, [=](const char* escape) { return escape[1] == code; });
        if (found == std::end(kEscapes)) {
            return {};
        }
        plain.push_back((*found)[0]);
    }
    return plain;
}

}  // namespace

SecretText JolMsg_EncodeCredential(std::span<const uint8_t> bytes, JolCredentialPrefix prefix) {
    SecretText text;
    const size_t start = prefix == JolCredentialPrefix::Yes ? 1 : 0;
    const size_t room = Base64_EncodedLength(bytes.size());
    text.resize(start + room - 1);  // without the NUL, which has its own place
    if (start != 0) {
        text.data()[0] = kPrefix;
    }
    Base64_Encode(bytes.data(), bytes.size(), text.data() + start, room, nullptr);
    return text;
}

SecretText JolMsg_EncodeNamePassword(std::string_view name, std::string_view password) {
    SecretBytes plain;
    plain.reserve(name.size() + password.size() + 2);
    for (const std::string_view part : {name, password}) {
        plain.insert(plain.end(), part.begin(), part.end());
        plain.push_back(0);
    }
    return JolMsg_EncodeCredential(plain, JolCredentialPrefix::No);
}

std::optional<SecretBytes> JolMsg_DecodeCredential(std::string_view text) {
    const std::optional<SecretText> encoded = Unescape(text);
    if (!encoded) {
        return {};
    }
    SecretBytes bytes(Base64_DecodedLength(*encoded) + 1);
    size_t length = 0;
    if (!Base64_Decode(*encoded, bytes.data(), bytes.size(), &length)) {
        return {};
    }
    bytes.resize(length);
    return bytes;
}

std::optional<SecretText> JolMsg_DecodeString(std::string_view text) {
    if (!text.starts_with(kPrefix)) {
        return {};
    }
    const std::optional<SecretBytes> bytes = JolMsg_DecodeCredential(text.substr(1));
    return bytes ? std::optional(SecretText(Secret_AsText(*bytes))) : std::nullopt;
}

bool JolMsg_DecodeNamePassword(std::string_view text, SecretText* name, SecretText* password) {
    const std::optional<SecretBytes> bytes = JolMsg_DecodeCredential(text);
    if (!bytes) {
        return false;
    }
    const std::string_view plain = Secret_AsText(*bytes);
    const size_t nameEnd = plain.find('\0');
    if (nameEnd == std::string_view::npos || !plain.ends_with('\0') ||
        nameEnd + 1 == plain.size()) {
        return false;
    }
    *name = SecretText(plain.substr(0, nameEnd));
    *password = SecretText(plain.substr(nameEnd + 1, plain.size() - nameEnd - 2));
    return true;
}
