// Text in UTF-8 and US-ASCII only, until the other encodings are built.
#include "lib/unicode/unicode.h"

#include <strings.h>

#include <algorithm>

#include "lib/misc/base64.h"
#include "lib/misc/escape.h"
#include "lib/string/strUtil.h"
#include "lib/unicode/unicodeConvert.h"
#include "qev/pending/pending.h"

// Takes text as bytes that are already in the right encoding, so a conversion is a check and a
// copy. Unicode_GetAllocBytes asks Unicode_CanConvertTo, which asks Unicode_IsBufferValid, so one
// test decides for all three. Unicode_AllocWithLength and Unicode_EscapeBuffer copy without that
// test. The Escape functions work on single bytes, whatever the encoding.
PENDING UnicodeEncoding UnicodeIANALookup(const std::string& name) {
    return strcasecmp(name.c_str(), "UTF-8") == 0      ? UnicodeEncoding::Utf8
           : strcasecmp(name.c_str(), "US-ASCII") == 0 ? UnicodeEncoding::Ascii
                                                       : UnicodeEncoding::Unknown;
}
// Any value but Ascii is named UTF-8, even Unknown.
PENDING const char* Unicode_EncodingEnumToName(UnicodeEncoding encoding) {
    return encoding == UnicodeEncoding::Ascii ? "US-ASCII" : "UTF-8";
}
PENDING UnicodeEncoding Unicode_GetCurrentEncoding() { return UnicodeEncoding::Utf8; }
PENDING UnicodeEncoding Unicode_ResolveEncoding(UnicodeEncoding encoding) {
    return encoding == UnicodeEncoding::Local ? UnicodeEncoding::Utf8 : encoding;
}
PENDING std::string Unicode_AllocWithLength(const void* bytes, ptrdiff_t length, UnicodeEncoding) {
    return std::string(static_cast<const char*>(bytes), static_cast<size_t>(length));
}
// Every encoding but Utf8 is held to ASCII. An empty buffer passes there.
PENDING bool Unicode_IsBufferValid(const void* bytes, ptrdiff_t length, UnicodeEncoding encoding) {
    const auto* text = static_cast<const char*>(bytes);
    if (encoding == UnicodeEncoding::Utf8) {
        return UTF8Validator_IsValidLen(text, static_cast<size_t>(length));
    }
    // The cast makes the test work where char is unsigned: 0xC3 becomes -61 and fails.
    return std::all_of(text, text + length,
                       [](char c) { return static_cast<signed char>(c) >= 0; });
}
PENDING bool Unicode_CanConvertTo(std::string_view text, UnicodeEncoding encoding) {
    return Unicode_IsBufferValid(text.data(), static_cast<ptrdiff_t>(text.size()), encoding);
}
PENDING std::optional<std::string> Unicode_GetAllocBytes(std::string_view text,
                                                         UnicodeEncoding encoding) {
    return Unicode_CanConvertTo(text, encoding) ? std::optional<std::string>(text) : std::nullopt;
}
PENDING std::string Unicode_EscapeBuffer(const void* bytes, ptrdiff_t length, UnicodeEncoding) {
    return std::string(static_cast<const char*>(bytes), static_cast<size_t>(length));
}

// The table says for each byte value whether to escape it. With '%' and a table that marks the
// space, "a b" becomes "a%20b". The escape character itself must be marked too if the text is to
// survive Escape_Decode.
PENDING std::string Escape_Encode(char escape, const EscapeTable& table, std::string_view bytes) {
    constexpr char kHex[] = "0123456789ABCDEF";
    std::string out;
    for (const char c : bytes) {
        // A negative char would index before the start of the table.
        const auto byte = static_cast<unsigned char>(c);
        if (table[byte]) {
            out.append({escape, kHex[byte >> 4], kHex[byte & 15]});
        } else {
            out.push_back(c);
        }
    }
    return out;
}

PENDING std::string Escape_Decode(char escape, std::string_view text) {
    // Gives the value of the hex digit at i, or -1 for another character or past the end.
    // Upper-case letters sit in the second half of the string, and the low four bits bring both
    // halves together: 'A' is at 26, and 26 & 15 = 10. A null is ruled out first because index
    // would find the terminator.
    const auto digit = [text](size_t i) {
        const char* kHex = "0123456789abcdef0123456789ABCDEF";
        const char* found = i < text.size() && text[i] != '\0' ? index(kHex, text[i]) : nullptr;
        return found == nullptr ? -1 : static_cast<int>((found - kHex) & 15);
    };
    std::string out;
    for (size_t i = 0; i < text.size(); i++) {
        if (text[i] != escape) {
            out.push_back(text[i]);
        } else if (digit(i + 1) >= 0 && digit(i + 2) >= 0) {
            // For "%41" this is 4 << 4 | 1 = 65, the letter A.
            out.push_back(static_cast<char>(digit(i + 1) << 4 | digit(i + 2)));
            i += 2;
        } else {
            // A broken escape is kept as it stands, up to the character that broke it: "%4x" keeps
            // all three, "%xy" keeps "%x". Near the end substr cuts it short. The kept characters
            // aren't looked at again.
            const std::string_view kept = text.substr(i, digit(i + 1) >= 0 ? 3 : 2);
            out.append(kept);
            i += kept.size() - 1;
        }
    }
    return out;
}

PENDING std::string Base64_EasyEncode(const void*, size_t) {
    LOG_PENDING_ONCE();
    return {};
}
PENDING std::optional<std::vector<uint8_t>> Base64_EasyDecode(std::string_view) {
    LOG_PENDING_ONCE();
    return {};
}

// The sizes are compared first, so strncasecmp doesn't read past the end of the text. An empty
// prefix matches.
PENDING bool StrUtil_StartsWithNoCase(std::string_view text, std::string_view prefix) {
    return text.size() >= prefix.size() &&
           strncasecmp(text.data(), prefix.data(), prefix.size()) == 0;
}
