// The small database of text settings that a virtual disk carries in its descriptor.
//
// Names are compared byte by byte and kept in that order. A database is guarded by its disk's lock.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct DDB;

// Null is allowed. A unique_ptr calls it by itself.
void DDB_Free(DDB* db);

template <>
struct std::default_delete<DDB> {
    void operator()(DDB* db) const { DDB_Free(db); }
};

std::unique_ptr<DDB> DDB_Create();

// Sets the name to the formatted value. Logs the change of a value that was there.
void DDB_Set(DDB* db, std::string_view name, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
void DDB_Remove(DDB* db, std::string_view name);

// A null database holds nothing.
std::optional<std::string> DDB_Get(const DDB* db, std::string_view name);
// The decimal number at the start of the value. False, with `*value` untouched, when there is none
// or it doesn't fit.
[[nodiscard]] bool DDB_GetInt32(const DDB* db, std::string_view name, int32_t* value);
[[nodiscard]] bool DDB_GetUint64(const DDB* db, std::string_view name, uint64_t* value);
std::vector<std::string> DDB_ListNames(const DDB* db);

// True when both exist and hold the same names and values.
bool DDB_Equal(const DDB* a, const DDB* b);
// Writes all entries to the log.
void DDB_Log(const DDB* db);
