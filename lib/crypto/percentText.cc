// Secrets in text.
#include "lib/crypto/percentText.h"

namespace {

int HexDigit(char c) {
    if (c >= '0' && c <= '9') {
        return c - '0';
    }
    // Setting bit 0x20 turns 'A' to 'F' into 'a' to 'f' and brings no other character into that
    // range.
    const char lower = static_cast<char>(c | 0x20);
    return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

}  // namespace

void PercentText_Append(std::string_view bytes, bool (*isPlain)(char), SecretText* text) {
    static constexpr char kDigits[] = "0123456789abcdef";
    for (char c : bytes) {
        if (isPlain(c)) {
            text->push_back(c);
        } else {
            text->push_back('%');
            // The cast matters where char is signed: 0xE9 is negative there, and shifting it would
            // give a negative index.
            text->push_back(kDigits[static_cast<unsigned char>(c) >> 4]);
            text->push_back(kDigits[c & 0xF]);
        }
    }
}

SecretText PercentText_Decode(std::string_view text, bool* valid) {
    SecretText bytes;
    // Decoding never makes the text longer, so the buffer doesn't have to grow and move while it
    // holds part of a secret.
    bytes.reserve(text.size());
    bool allValid = true;
    for (size_t i = 0; i < text.size(); i++) {
        if (text[i] == '%') {
            // Two more characters have to follow: for "%4" at i = 0, 2 > 2 is false and the "%"
            // stays.
            const int high = text.size() - i > 2 ? HexDigit(text[i + 1]) : -1;
            const int low = high >= 0 ? HexDigit(text[i + 2]) : -1;
            if (low >= 0) {
                bytes.push_back(static_cast<char>(high << 4 | low));
                i += 2;
                continue;
            }
            allValid = false;
        }
        // After a failed match only the "%" is copied, and the next character is looked at afresh:
        // "%%41" becomes "%A".
        bytes.push_back(text[i]);
    }
    if (valid != nullptr) {
        *valid = allValid;
    }
    return bytes;
}
