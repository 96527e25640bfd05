// The lines of a dictionary file.
//
// A line is a pair (name = "value"), a comment, blank, or broken:
//
//     name = value            # a comment may follow
//     name = "any value"
//
// Names hold no white space, "#" or "=". An unquoted value holds no white space or "#"; a quoted
// one anything but a double quote. In both, "|" and two hexadecimal digits stand for a byte.
// Values are bytes in the file's encoding; see lib/dict/dictionary.h for what they mean.
#pragma once

#include <string>
#include <string_view>

// True for a name that a file can hold and give back: US-ASCII, and no full stop in front, which
// marks the file's own declarations.
bool DictLL_IsName(std::string_view text);

// Splits a line (without its end) into name and value, the value unescaped. False when the line
// isn't a pair; both outputs are then empty.
[[nodiscard]] bool DictLL_UnmarshalLine(std::string_view line, std::string* name,
                                        std::string* value);

// True for a line of white space, and for one whose first other character is "#".
bool DictLL_IsBlankOrComment(std::string_view line);

// Appends the line `name = "value"` with its line feed, the value escaped.
void DictLL_MarshalLine(std::string_view name, std::string_view value, std::string* out);

// Skips the UTF-8 byte-order mark at the start of a file's text. True when there was one.
bool DictLL_ReadUTF8BOM(std::string_view* text);

enum class DictLineEnds {
    File,    // a line ends at LF, CR LF or a lone CR
    Buffer,  // a line ends at LF or CR LF; a lone CR is text
};

// Takes the next line off `text`, without its end. False when nothing is left.
[[nodiscard]] bool DictLL_ReadLine(std::string_view* text, DictLineEnds ends,
                                   std::string_view* line);
