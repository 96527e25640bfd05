// The small database of text settings that a virtual disk carries in its descriptor.
#include "lib/misc/ddb.h"

#include <cctype>
#include <charconv>
#include <cstdarg>
#include <functional>
#include <map>

#include "lib/log/log.h"
#include "lib/string/str.h"

struct DDB {
    // `std::less<>` lets a string_view be looked up without making a string of it.
    std::map<std::string, std::string, std::less<>> entries;
};

namespace {

// As scanf reads a decimal number, but refuses one that doesn't fit.
template <typename T>
bool GetNumber(const DDB* db, std::string_view name, T* value) {
    std::optional<std::string> text = DDB_Get(db, name);
    if (!text) {
        return false;
    }
    const char* start = text->c_str();
    // std::from_chars accepts neither leading white space nor a plus sign, so both are skipped
    // here. The cast is needed because isspace isn't defined for negative characters.
    while (isspace(static_cast<unsigned char>(*start))) {
        start++;
    }
    // "+7" gives 7. In "+-1" the plus stays, so that the text is refused rather than read as -1.
    if (*start == '+' && start[1] != '-') {
        start++;
    }
    // Text after the digits is ignored, so "12abc" gives 12. For an unsigned type a minus sign is
    // refused. On failure from_chars leaves `*value` alone.
    return std::from_chars(start, text->data() + text->size(), *value).ec == std::errc{};
}

}  // namespace

void DDB_Free(DDB* db) { delete db; }

std::unique_ptr<DDB> DDB_Create() { return std::unique_ptr<DDB>{new DDB}; }

void DDB_Set(DDB* db, std::string_view name, const char* format, ...) {
    va_list args;
    va_start(args, format);
    std::string value = Str_VasprintfOrPanic(format, args);
    va_end(args);
    auto found = db->entries.find(name);
    // A new name is added without a line in the log.
    if (found == db->entries.end()) {
        db->entries.emplace(name, std::move(value));
    } else if (found->second != value) {
        // Logged before the move, which takes the text out of `value`.
        Log("DDB: \"%s\" = \"%s\" (was \"%s\")\n", found->first.c_str(), value.c_str(),
            found->second.c_str());
        found->second = std::move(value);
    }
}

void DDB_Remove(DDB* db, std::string_view name) {
    auto found = db->entries.find(name);
    if (found != db->entries.end()) {
        db->entries.erase(found);
    }
}

std::optional<std::string> DDB_Get(const DDB* db, std::string_view name) {
    if (db) {
        auto found = db->entries.find(name);
        if (found != db->entries.end()) {
            // Returns a copy, so it outlasts later changes of the entry.
            return found->second;
        }
    }
    return std::nullopt;
}

bool DDB_GetInt32(const DDB* db, std::string_view name, int32_t* value) {
    return GetNumber(db, name, value);
}

bool DDB_GetUint64(const DDB* db, std::string_view name, uint64_t* value) {
    return GetNumber(db, name, value);
}

std::vector<std::string> DDB_ListNames(const DDB* db) {
    std::vector<std::string> names;
    if (db) {
        for (const auto& [name, value] : db->entries) {
            names.push_back(name);
        }
    }
    return names;
}

// Both maps are sorted the same way, so the order in which the entries were set makes no
// difference.
bool DDB_Equal(const DDB* a, const DDB* b) { return a && b && a->entries == b->entries; }

void DDB_Log(const DDB* db) {
    if (db) {
        for (const auto& [name, value] : db->entries) {
            Log("DDB: %20s = '%s'\n", name.c_str(), value.c_str());
        }
    }
}
