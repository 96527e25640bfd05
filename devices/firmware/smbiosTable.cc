#include "devices/firmware/smbiosTable.h"

#include <algorithm>
#include <utility>

#include "lib/log/log.h"

namespace {

size_t StringsStart(const SMBIOSTable& table, size_t structure) {
    return structure + table.bytes[structure + kSMBIOSLength];
}

std::string_view StringAt(const SMBIOSTable& table, size_t offset) {
    return reinterpret_cast<const char*>(&table.bytes[offset]);
}

// Where each string begins. The structure is whole, so they all end.
std::vector<size_t> ListStrings(const SMBIOSTable& table, size_t structure) {
    std::vector<size_t> strings;
    for (size_t offset = StringsStart(table, structure); table.bytes[offset] != 0;
         offset += StringAt(table, offset).size() + 1) {
        strings.push_back(offset);
    }
    return strings;
}

std::optional<size_t> FindString(const SMBIOSTable& table, size_t structure, unsigned number) {
    const std::vector<size_t> strings = ListStrings(table, structure);
    return number >= 1 && number <= strings.size() ? std::optional(strings[number - 1])
                                                   : std::nullopt;
}

bool Replace(SMBIOSTable* table, size_t offset, size_t length, std::string_view replacement) {
    if (table->bytes.size() - length + replacement.size() > table->capacity) {
        return false;
    }
    const auto place = table->bytes.begin() + static_cast<ptrdiff_t>(offset);
    table->bytes.insert(table->bytes.erase(place, place + static_cast<ptrdiff_t>(length)),
                        replacement.begin(), replacement.end());
    return true;
}

}  // namespace

std::optional<size_t> SMBIOSTable_NextStruct(const SMBIOSTable& table, size_t structure) {
    const std::vector<uint8_t>& bytes = table.bytes;
    if (structure + kSMBIOSHeaderSize > bytes.size() ||
        bytes[structure + kSMBIOSLength] < kSMBIOSHeaderSize) {
        return {};
    }
    for (size_t offset = StringsStart(table, structure); offset + 1 < bytes.size(); offset++) {
        if (bytes[offset] == 0 && bytes[offset + 1] == 0) {
            return offset + 2;
        }
    }
    return {};
}

std::vector<size_t> SMBIOSTable_ListStructs(const SMBIOSTable& table) {
    std::vector<size_t> structures;
    size_t structure = 0;
    while (const std::optional<size_t> next = SMBIOSTable_NextStruct(table, structure)) {
        structures.push_back(std::exchange(structure, *next));
    }
    return structures;
}

std::optional<size_t> SMBIOSTable_FindType(const SMBIOSTable& table, uint8_t type) {
    for (const size_t structure : SMBIOSTable_ListStructs(table)) {
        if (table.bytes[structure] == type) {
            return structure;
        }
    }
    return {};
}

std::optional<std::string> SMBIOSTable_GetString(const SMBIOSTable& table, size_t structure,
                                                 unsigned number) {
    const std::optional<size_t> offset = FindString(table, structure, number);
    return offset ? std::optional(std::string(StringAt(table, *offset))) : std::nullopt;
}

std::optional<std::string> SMBIOSTable_GetStringField(const SMBIOSTable& table, size_t structure,
                                                      size_t field) {
    if (field >= table.bytes[structure + kSMBIOSLength]) {
        return {};
    }
    return SMBIOSTable_GetString(table, structure, table.bytes[structure + field]);
}

bool SMBIOSTable_SetString(SMBIOSTable* table, size_t structure, unsigned number,
                           std::string_view text) {
    const std::optional<size_t> offset = FindString(*table, structure, number);
    if (!offset) {
        Warning("SMBIOS: bad string index %u in struct @ %p\n", number, &table->bytes[structure]);
        return false;
    }
    return Replace(table, *offset, StringAt(*table, *offset).size(),
                   text.substr(0, kSMBIOSLongestString));
}

std::optional<uint8_t> SMBIOSTable_InsertString(SMBIOSTable* table, size_t structure,
                                                unsigned number, std::string_view text) {
    const std::vector<size_t> strings = ListStrings(*table, structure);
    if (strings.size() >= UINT8_MAX) {
        Warning("SMBIOS: struct @ %p, type %u is too long\n", &table->bytes[structure],
                table->bytes[structure]);
        return {};
    }
    const size_t before = std::min<size_t>(number - 1, strings.size());
    std::string inserted(text.substr(0, kSMBIOSLongestString));
    size_t offset = StringsStart(*table, structure);
    if (!strings.empty()) {  // else the set's first NUL ends the text
        inserted += '\0';
    }
    if (before != 0) {
        offset = strings[before - 1] + StringAt(*table, strings[before - 1]).size() + 1;
    }
    if (!Replace(table, offset, 0, inserted)) {
        return {};
    }
    return static_cast<uint8_t>(before + 1);
}

bool SMBIOSTable_SetStringField(SMBIOSTable* table, size_t structure, size_t field,
                                std::string_view text) {
    const uint8_t* const start = &table->bytes[structure];
    if (field >= start[kSMBIOSLength]) {
        Warning("SMBIOS: Table @ %p is too short (%u) for index @ %p\n", start,
                start[kSMBIOSLength], start + field);
        return false;
    }
    if (!text.empty() && start[field] != 0) {
        return SMBIOSTable_SetString(table, structure, start[field], text);
    }
    const std::optional<uint8_t> number =
        text.empty() ? 0 : SMBIOSTable_InsertString(table, structure, UINT8_MAX, text);
    if (number) {
        table->bytes[structure + field] = *number;
    }
    return number.has_value();
}
