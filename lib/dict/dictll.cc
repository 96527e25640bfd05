#include "lib/dict/dictll.h"

#include <algorithm>
#include <cstring>

#include "lib/misc/encoding/escape.h"

namespace {

constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

bool IsSpace(char c) { return c == ' ' || c == '\t'; }
bool IsNameByte(char c) { return c != '\0' && c != '#' && c != '=' && !IsSpace(c); }
bool IsUnquotedByte(char c) { return c != '\0' && c != '#' && !IsSpace(c); }
bool IsQuotedByte(char c) { return c != '\0' && c != '"'; }

// Bytes that a written value can't hold as they are. TAB and everything from 0x80 up can.
constexpr EscapeTable kEscaped = [] {
    EscapeTable table{};
    for (size_t byte = 0; byte < 0x20; byte++) {
        table[byte] = byte != '\t';
    }
    table['"'] = table['|'] = table[0x7F] = true;
    return table;
}();

// Takes the longest run of bytes of a class off the front.
template <typename Class>
std::string_view TakeRun(std::string_view* text, Class isMember) {
    size_t length = 0;
    while (length < text->size() && isMember((*text)[length])) {
        length++;
    }
    const std::string_view run = text->substr(0, length);
    text->remove_prefix(length);
    return run;
}

}  // namespace

bool DictLL_IsName(std::string_view text) {
    return !text.empty() && text[0] != '.' && std::all_of(text.begin(), text.end(), [](char c) {
        return IsNameByte(c) && c != '\n' && c != '\r' && (c & 0x80) == 0;
    });
}

bool DictLL_UnmarshalLine(std::string_view line, std::string* name, std::string* value) {
    name->clear();
    value->clear();
    TakeRun(&line, IsSpace);
    const std::string_view nameRun = TakeRun(&line, IsNameByte);
    TakeRun(&line, IsSpace);
    if (nameRun.empty() || line.empty() || line[0] != '=') {
        return false;
    }
    line.remove_prefix(1);
    TakeRun(&line, IsSpace);

    std::string_view valueRun;
    if (!line.empty() && line[0] == '"') {
        line.remove_prefix(1);
        valueRun = TakeRun(&line, IsQuotedByte);
        if (line.empty() || line[0] != '"') {
            return false;
        }
        line.remove_prefix(1);
    } else {
        valueRun = TakeRun(&line, IsUnquotedByte);
    }
    TakeRun(&line, IsSpace);
    if (!line.empty() && line[0] != '#') {
        return false;
    }
    name->assign(nameRun);
    *value = Escape_Decode('|', valueRun);
    return true;
}

bool DictLL_IsBlankOrComment(std::string_view line) {
    TakeRun(&line, IsSpace);
    return line.empty() || line[0] == '#';
}

void DictLL_MarshalLine(std::string_view name, std::string_view value, std::string* out) {
    std::string escaped = Escape_Encode('|', kEscaped, value);
    out->append(name).append(" = \"").append(escaped).append("\"\n");
    explicit_bzero(escaped.data(), escaped.size());
}

bool DictLL_ReadUTF8BOM(std::string_view* text) {
    if (!text->starts_with(kByteOrderMark)) {
        return false;
    }
    text->remove_prefix(kByteOrderMark.size());
    return true;
}

bool DictLL_ReadLine(std::string_view* text, DictLineEnds ends, std::string_view* line) {
    if (text->empty()) {
        return false;
    }
    const bool crEnds = ends == DictLineEnds::File;
    size_t end = 0;
    while (end < text->size() && (*text)[end] != '\n' && !(crEnds && (*text)[end] == '\r')) {
        end++;
    }
    if (end == text->size()) {
        *line = *text;
        *text = {};
        return true;
    }
    *line = text->substr(0, end);
    const bool crLf = text->substr(end).starts_with("\r\n");
    text->remove_prefix(end + (crLf ? 2 : 1));
    if (ends == DictLineEnds::Buffer && line->ends_with('\r')) {
        line->remove_suffix(1);
    }
    return true;
}
