// A data map: a small record of typed fields, each under a number that sender and receiver agree
// on. It travels as the packets of the guest's sockets.
//
// Encoded, every 32-bit word big-endian:
//
//     offset  size  meaning
//          0     4  length of what follows
//          4        fields in any order, each with a number of its own
//
// and a field:
//
//     offset  size  meaning
//          0     4  type
//          4     4  number
//          8        Int64       low word, high word
//                   String      length (above 0 when received), bytes
//                   Int64List   count, then each value as low word, high word
//                   StringList  count, then each string as length, bytes
//
// A map is a value, used by one thread at a time. Strings are bytes and may hold NULs.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <variant>
#include <vector>

// The numbers appear in logs.
enum class [[nodiscard]] DataMapResult : int{
    Success = 0,        NotFound = 1,    Exists = 2,
    Repeated = 3,  // encoded data holds a number twice
    WrongType = 5,      UnknownType = 7,
    TooShort = 8,        // encoded data ends inside a field
    TooLarge = 10,       // for the encoding's lengths
    InvalidLength = 11,  // encoded data holds an impossible length or count
};

enum class DataMapType : uint32_t {
    None = 0,
    Int64 = 1,
    String = 2,
    Int64List = 3,
    StringList = 4,
};

// The alternatives are in the order of DataMapType.
using DataMapField = std::variant<std::monostate, int64_t, std::string, std::vector<int64_t>,
                                  std::vector<std::string>>;

struct DataMap {
    std::map<uint32_t, DataMapField> fields;
};

// Exists, with nothing changed, when the map has the field and it isn't to be replaced. A replaced
// field takes the new type.
enum class DataMapReplace { No, Yes };
DataMapResult DataMap_SetInt64(DataMap* map, uint32_t id, int64_t value, DataMapReplace replace);
DataMapResult DataMap_SetString(DataMap* map, uint32_t id, std::string value,
                                DataMapReplace replace);
DataMapResult DataMap_SetInt64List(DataMap* map, uint32_t id, std::vector<int64_t> values,
                                   DataMapReplace replace);
DataMapResult DataMap_SetStringList(DataMap* map, uint32_t id, std::vector<std::string> values,
                                    DataMapReplace replace);

// NotFound or WrongType leave the output alone. What a pointer leads to belongs to the map.
DataMapResult DataMap_GetInt64(const DataMap& map, uint32_t id, int64_t* value);
DataMapResult DataMap_GetString(const DataMap& map, uint32_t id, const std::string** value);
DataMapResult DataMap_GetInt64List(const DataMap& map, uint32_t id,
                                   const std::vector<int64_t>** values);
DataMapResult DataMap_GetStringList(const DataMap& map, uint32_t id,
                                    const std::vector<std::string>** values);
DataMapType DataMap_GetType(const DataMap& map, uint32_t id);  // None when it isn't there

// TooLarge for a string of 2 GiB or more, or 4 GiB in all.
DataMapResult DataMap_Serialize(const DataMap& map, std::vector<uint8_t>* encoded);
// Ignores what is behind the encoded length. The map is empty after a failure.
DataMapResult DataMap_Deserialize(std::span<const uint8_t> encoded, DataMap* map);

struct DataMapFieldName {
    uint32_t id;
    const char* name;
};
inline constexpr size_t DATAMAP_NO_LIMIT = SIZE_MAX;
// The map for a log, at most 10,239 characters. Longer lists and strings are cut with "...".
std::string DataMap_ToString(const DataMap& map, std::span<const DataMapFieldName> names = {},
                             size_t maxListElements = DATAMAP_NO_LIMIT,
                             size_t maxStringLength = DATAMAP_NO_LIMIT);
