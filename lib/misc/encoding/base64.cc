// Base64 (RFC 4648).
#include "lib/misc/encoding/base64.h"

#include <array>

namespace {

constexpr std::string_view kAlphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// What a character means to the decoder, where it isn't the value of a digit.
enum : int8_t { kInvalid = -1, kSkip = -2, kEnd = -3 };

// Built at compile time. Each of the 256 byte values has an entry, so an index cast to unsigned
// char stays inside, and whatever isn't overwritten below remains invalid.
constexpr std::array<int8_t, 256> kMeanings = [] {
    std::array<int8_t, 256> meanings;
    meanings.fill(kInvalid);
    for (size_t i = 0; i < kAlphabet.size(); i++) {
        meanings[static_cast<unsigned char>(kAlphabet[i])] = static_cast<int8_t>(i);
    }
    for (char c : std::string_view("\t\n\v\f\r ")) {
        meanings[static_cast<unsigned char>(c)] = kSkip;
    }
    meanings['='] = kEnd;
    meanings['\0'] = kEnd;
    return meanings;
}();

// Rounds up without adding to the length first, which could wrap: 4 bytes give 1 + 1 = 2 groups.
size_t Groups(size_t length) { return length / 3 + (length % 3 != 0); }

// Writes whole groups and no NUL.
void Encode(const uint8_t* bytes, size_t length, char* text) {
    for (size_t i = 0; i < length; i += 3) {
        size_t present = length - i;
        // Missing bytes count as zero bits: "a" becomes 0x610000, whose upper two digits are 24
        // and 16, so the text is "YQ==".
        uint32_t group = bytes[i] << 16;
        group |= present > 1 ? bytes[i + 1] << 8 : 0;
        group |= present > 2 ? bytes[i + 2] : 0;
        *text++ = kAlphabet[group >> 18];
        *text++ = kAlphabet[group >> 12 & 63];
        *text++ = present > 1 ? kAlphabet[group >> 6 & 63] : '=';
        *text++ = present > 2 ? kAlphabet[group & 63] : '=';
    }
}

}  // namespace

std::string Base64_EasyEncode(const void* bytes, size_t length) {
    std::string text(Groups(length) * 4, '\0');
    Encode(static_cast<const uint8_t*>(bytes), length, text.data());
    return text;
}

std::optional<std::vector<uint8_t>> Base64_EasyDecode(std::string_view text) {
    // The size counts whole groups of four characters, so "YQ" gets an empty buffer and fails at
    // its first digit. White space can make it too large, hence the resize below.
    std::vector<uint8_t> bytes(Base64_DecodedLength(text));
    size_t length;
    if (!Base64_Decode(text, bytes.data(), bytes.size(), &length)) {
        return std::nullopt;
    }
    bytes.resize(length);
    return bytes;
}

bool Base64_Encode(const void* bytes, size_t length, char* buffer, size_t size,
                   size_t* encodedLength) {
    // Dividing the size, not multiplying the groups, avoids overflow, and the test for 0 keeps
    // size - 1 from wrapping. One byte needs a size of 5: (5 - 1) / 4 is 1 group, (4 - 1) / 4 is
    // 0.
    bool fits = size > 0 && (size - 1) / 4 >= Groups(length);
    size_t textLength = fits ? Groups(length) * 4 : 0;
    if (fits) {
        Encode(static_cast<const uint8_t*>(bytes), length, buffer);
        buffer[textLength] = '\0';
    }
    if (encodedLength != nullptr) {
        *encodedLength = textLength;
    }
    return fits;
}

bool Base64_Decode(std::string_view text, void* buffer, size_t size, size_t* decodedLength) {
    auto* bytes = static_cast<uint8_t*>(buffer);
    size_t length = 0;
    uint32_t bits = 0;
    int held = 0;
    bool valid = true;
    for (char c : text) {
        int8_t meaning = kMeanings[static_cast<unsigned char>(c)];
        if (meaning == kSkip) {
            continue;
        }
        if (meaning == kEnd) {
            break;
        }
        // A full buffer refuses the next digit at once, not only when that digit would complete a
        // byte. Fill characters and white space may still follow.
        if (meaning == kInvalid || length == size) {
            valid = false;
            break;
        }
        bits = bits << 6 | meaning;
        held += 6;
        // `held` counts the low bits not yet written. Over a group it goes 6, 12 - 8 = 4, 10 - 8 =
        // 2, 8 - 8 = 0. Bits left over at the end are dropped.
        if (held >= 8) {
            held -= 8;
            bytes[length++] = static_cast<uint8_t>(bits >> held);
        }
    }
    if (decodedLength != nullptr) {
        *decodedLength = valid ? length : 0;
    }
    return valid;
}

bool Base64_IsValid(std::string_view text) {
    for (char c : text) {
        // Stricter than the decoder about white space and NUL, whose entries are negative too. "="
        // passes at any position.
        if (c != '=' && kMeanings[static_cast<unsigned char>(c)] < 0) {
            return false;
        }
    }
    return true;
}

size_t Base64_EncodedLength(size_t length) { return Groups(length) * 4 + 1; }

size_t Base64_DecodedLength(std::string_view text) {
    size_t length = text.size() / 4 * 3;
    // With four characters or more the length is at least 3, so taking off two can't wrap: "YQ=="
    // gives 3 - 2 = 1.
    if (text.size() >= 4) {
        length -= text[text.size() - 1] == '=';
        length -= text[text.size() - 2] == '=';
    }
    return length;
}
