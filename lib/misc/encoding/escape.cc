// Putting arbitrary bytes into text, and getting them back.
#include "lib/misc/encoding/escape.h"

#include <cstring>

namespace {

// The value of a hexadecimal digit, or -1.
int HexDigit(char c) {
    if (c >= '0' && c <= '9') {
        return c - '0';
    }
    // Turns upper case into lower case; digits have already been dealt with.
    c |= 0x20;
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

bool IsOctalDigit(char c) { return c >= '0' && c <= '7'; }

std::string WithBackslashes(std::string_view text, std::string_view special) {
    std::string escaped;
    for (char c : text) {
        if (special.find(c) != special.npos) {
            escaped += '\\';
        }
        escaped += c;
    }
    return escaped;
}

}  // namespace

std::string Escape_Encode(char escape, const EscapeTable& table, std::string_view bytes) {
    return Escape_EncodeStr({&escape, 1}, table, bytes);
}

std::string Escape_EncodeStr(std::string_view escape, const EscapeTable& table,
                             std::string_view bytes) {
    constexpr std::string_view kDigits = "0123456789ABCDEF";
    std::string text;
    text.reserve(bytes.size());
    for (char c : bytes) {
        auto byte = static_cast<unsigned char>(c);
        // The table alone decides, and the escape character gets no special treatment. Unless its
        // own entry is set, a literal "%41" in the bytes would come back from decoding as "A".
        if (table[byte]) {
            text += escape;
            text += kDigits[byte >> 4];
            text += kDigits[byte & 0xF];
        } else {
            text += c;
        }
    }
    return text;
}

std::string Escape_Decode(char escape, std::string_view text) {
    std::string bytes;
    bytes.reserve(text.size());
    for (size_t i = 0; i < text.size(); i++) {
        // An escape character at the very end has nothing to introduce and is copied.
        if (text[i] != escape || i + 1 == text.size()) {
            bytes += text[i];
            continue;
        }
        int high = HexDigit(text[i + 1]);
        // Looked at only after a valid first digit and within the text.
        int low = high >= 0 && i + 2 < text.size() ? HexDigit(text[i + 2]) : -1;
        if (low >= 0) {
            bytes += static_cast<char>(high << 4 | low);
            i += 2;
        } else {
            // The byte that breaks an escape doesn't begin another one.
            size_t length = high >= 0 ? 3 : 2;
            // Copies the broken escape as it stands: "%g1" passes "%g" on, and "%4%41" passes
            // "%4%" and then a plain "41". At the end of the text substr cuts the length short.
            bytes += text.substr(i, length);
            i += length - 1;
        }
    }
    return bytes;
}

bool Escape_DecodeToBuffer(char escape, std::string_view text, char* buffer, size_t size) {
    std::string bytes = Escape_Decode(escape, text);
    // An equal size is refused too, since the NUL needs a place. The buffer is untouched on
    // failure.
    if (bytes.size() >= size) {
        return false;
    }
    memcpy(buffer, bytes.c_str(), bytes.size() + 1);
    return true;
}

std::string Escape_ShellSingleQuote(std::string_view text) {
    std::string quoted = "'";
    for (char c : text) {
        if (c == '\'') {
            // Nothing can be escaped inside single quotes, so this closes them, adds the quote in
            // double quotes and opens them again: it's becomes 'it'"'"'s'.
            quoted += R"('"'"')";
        } else {
            quoted += c;
        }
    }
    return quoted + "'";
}

std::string Escape_BRE(std::string_view text) { return WithBackslashes(text, "$*.[\\]^"); }

std::string Escape_Comma(std::string_view text) { return WithBackslashes(text, "\\,"); }

std::string Escape_CRLFToLF(std::string_view text) {
    std::string lines;
    for (size_t i = 0; i < text.size(); i++) {
        // Drops a CR only directly before an LF, in one pass: "\r\r\n" becomes "\r\n".
        if (!text.substr(i).starts_with("\r\n")) {
            lines += text[i];
        }
    }
    return lines;
}

size_t Escape_FindUnescaped(char escape, std::string_view text, char wanted) {
    bool escaped = false;
    for (size_t i = 0; i < text.size(); i++) {
        // Tested before `escaped` is updated, so the escape character itself can be searched for.
        if (text[i] == wanted && !escaped) {
            return i;
        }
        // An escaped escape character doesn't escape what follows: with a backslash, the comma in
        // \\, is found and the one in \, isn't.
        escaped = text[i] == escape && !escaped;
    }
    return text.npos;
}

std::string Escape_Strip(char escape, std::string_view text) {
    std::string stripped;
    bool escaped = false;
    for (char c : text) {
        // Of a doubled escape character the second stays. A single one at the end disappears.
        escaped = c == escape && !escaped;
        if (!escaped) {
            stripped += c;
        }
    }
    return stripped;
}

void Escape_UnescapeInPlace(std::string* text) {
    std::string& s = *text;
    // `out` never gets ahead of `i`, as each step writes one byte and reads at least one, so no
    // unread byte is overwritten.
    size_t out = 0;
    for (size_t i = 0; i < s.size(); i++, out++) {
        // c_str's NUL ends the look ahead.
        const char* next = s.c_str() + i + 1;
        if (s[i] != '\\') {
            s[out] = s[i];
        } else if (*next == 'n' || *next == '\\') {
            s[out] = *next == 'n' ? '\n' : '\\';
            i += 1;
        } else if (*next >= '0' && *next <= '3' && IsOctalDigit(next[1]) && IsOctalDigit(next[2])) {
            // The first digit ends at 3 so that the value fits a byte: \377 is 255, and \101 is 64
            // + 1 = 65, an "A".
            s[out] =
                static_cast<char>((next[0] - '0') << 6 | (next[1] - '0') << 3 | (next[2] - '0'));
            i += 3;
        } else {
            // An unknown escape keeps its backslash, and the next character is handled on its own.
            s[out] = '\\';
        }
    }
    s.resize(out);
}
