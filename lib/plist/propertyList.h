// Property lists in Apple's XML form, as disk images carry them.
//
// A list is a tree of values that the caller owns. The parser needs libxml2 on the host.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

struct CFType;
using CFArray = std::vector<CFType>;
using CFDictionary = std::map<std::string, CFType, std::less<>>;
using CFData = std::vector<uint8_t>;
struct CFDate {
    double absoluteTime;  // seconds since 2001-01-01T00:00:00Z
};

struct CFType {
    // Strings are UTF-8.
    std::variant<bool, int64_t, double, CFDate, std::string, CFData, CFArray, CFDictionary> value;
};

// The value as a type of the variant, or null when it is of another type. Null is accepted, so that
// a path through a tree is checked once, at its end:
//
//     const auto* blocks = CFType_Get<CFArray>(CFDictionaryGetValue(&list, "blkx"));
template <typename T>
const T* CFType_Get(const CFType* type) {
    return type == nullptr ? nullptr : std::get_if<T>(&type->value);
}
// The value under the key; null when there is none, or `type` is no dictionary.
const CFType* CFDictionaryGetValue(const CFType* type, std::string_view key);

// The value in the document's "plist" element. Nothing when the document or one of its values is
// invalid: `error` (may be null) then says why, in English, if the text isn't XML or there is no
// parser, and else is null. Any thread.
std::optional<CFType> CFPropertyListCreateFromXMLData(std::string_view xml, const char** error);
