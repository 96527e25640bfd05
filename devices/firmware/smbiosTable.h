// An SMBIOS structure table that is being read or edited.
//
// Each structure has a formatted area and then a set of strings:
//
//     offset  size  meaning
//          0     1  type
//          1     1  length of the formatted area
//          2     2  handle
//          4        fields by type; a string field holds the number of a string, from 1, or 0
//
// Every string ends with a NUL, and the set with another one; an empty set is two NULs.
//
// The bytes may be anything. Structures are known by their offsets, which come from this module and
// stay good until something in front of them changes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

inline constexpr size_t kSMBIOSLength = 1;
inline constexpr size_t kSMBIOSHandle = 2;
inline constexpr size_t kSMBIOSHeaderSize = 4;
inline constexpr size_t kSMBIOSLongestString = 64;  // longer ones are cut

struct SMBIOSTable {
    std::vector<uint8_t> bytes;
    size_t capacity;  // changes that would need more fail
};

// Where the structure ends and the next one would begin; empty when no whole structure stands
// there.
std::optional<size_t> SMBIOSTable_NextStruct(const SMBIOSTable& table, size_t structure);
std::vector<size_t> SMBIOSTable_ListStructs(const SMBIOSTable& table);
std::optional<size_t> SMBIOSTable_FindType(const SMBIOSTable& table, uint8_t type);  // the first

// Empty when the structure has no string of that number, or no such field.
std::optional<std::string> SMBIOSTable_GetString(const SMBIOSTable& table, size_t structure,
                                                 unsigned number);
std::optional<std::string> SMBIOSTable_GetStringField(const SMBIOSTable& table, size_t structure,
                                                      size_t field);

// The texts of these two aren't empty. The second makes the text string `number`, or the last one
// if there are fewer, and returns the number that it has got.
[[nodiscard]] bool SMBIOSTable_SetString(SMBIOSTable* table, size_t structure, unsigned number,
                                         std::string_view text);
[[nodiscard]] std::optional<uint8_t> SMBIOSTable_InsertString(SMBIOSTable* table, size_t structure,
                                                              unsigned number,
                                                              std::string_view text);

// Replaces the field's string, or gives it one. An empty text leaves it without.
[[nodiscard]] bool SMBIOSTable_SetStringField(SMBIOSTable* table, size_t structure, size_t field,
                                              std::string_view text);
