// Property lists: numbered values of several types, as requests, responses and events carry them.
//
//     offset  size  each property, without gaps up to the end of the list
//          0     4  id
//          4     4  JolPropertyType
//          8     4  length of the value
//         12        value: 4 or 8 bytes of a number, one of a truth value, a text with its NUL, or
//                   any bytes
//
// Ids normally occur once; `index` counts the earlier properties with the same one. All values are
// wiped before their memory is given back, since some are passwords.
//
// A list belongs to one thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/mirraneMsg/jolError.h"
#include "lib/misc/secret.h"

enum JolPropertyType : int32_t {
    JOL_PROPERTY_ANY = 0,  // only to look for one
    JOL_PROPERTY_INTEGER = 1,
    JOL_PROPERTY_STRING = 2,
    JOL_PROPERTY_BOOL = 3,
    JOL_PROPERTY_INT64 = 5,
    JOL_PROPERTY_BLOB = 6,
};

struct JolPropertyValue {
    int32_t id;
    JolPropertyType type;
    bool dirty;         // set by every change
    int64_t number;     // of the types with a number
    SecretBytes bytes;  // of the others; a text's with its NUL
};

struct JolPropertyList {
    std::vector<JolPropertyValue> values;
};

// JOL_E_UNRECOGNIZED_PROPERTY with null when there is none, JOL_E_TYPE_MISMATCH with the property
// when it has another type.
[[nodiscard]] JolError JolPropertyList_Find(const JolPropertyList& list, int32_t id,
                                            JolPropertyType type, int index,
                                            const JolPropertyValue** property);
bool JolPropertyList_Exists(const JolPropertyList& list, int32_t id, JolPropertyType type);

// The errors of Find. `value` is left as it is then, so that it can hold a default.
JolError JolPropertyList_GetInteger(const JolPropertyList& list, int32_t id, int index,
                                    int32_t* value);
JolError JolPropertyList_GetBool(const JolPropertyList& list, int32_t id, int index, bool* value);
JolError JolPropertyList_GetInt64(const JolPropertyList& list, int32_t id, int index,
                                  int64_t* value);
JolError JolPropertyList_GetString(const JolPropertyList& list, int32_t id, int index,
                                   std::string* value);
JolError JolPropertyList_GetBlob(const JolPropertyList& list, int32_t id, int index,
                                 SecretBytes* value);

// Change the first property with the id, or append it. False when it has another type.
bool JolPropertyList_SetInteger(JolPropertyList* list, int32_t id, int32_t value);
bool JolPropertyList_SetBool(JolPropertyList* list, int32_t id, bool value);
bool JolPropertyList_SetInt64(JolPropertyList* list, int32_t id, int64_t value);
bool JolPropertyList_SetString(JolPropertyList* list, int32_t id, std::string_view value);
bool JolPropertyList_SetBlob(JolPropertyList* list, int32_t id, std::span<const uint8_t> value);

// Appends the list's bytes. JOL_E_INVALID_UTF8_STRING, with nothing appended, when a text has none.
enum class JolProperties { All, Dirty };
[[nodiscard]] JolError JolPropertyList_Serialize(const JolPropertyList& list, JolProperties which,
                                                 std::vector<uint8_t>* bytes);

// Adds the properties found. One whose id is there already takes its place, or is appended, too.
// On failure the list is empty.
enum class JolDuplicates { Replace, Append };
enum class JolInvalidText { Refuse, Escape, Keep };  // texts that aren't UTF-8
[[nodiscard]] JolError JolPropertyList_Deserialize(
    JolPropertyList* list, std::span<const uint8_t> bytes,
    JolDuplicates duplicates = JolDuplicates::Replace,
    JolInvalidText invalidText = JolInvalidText::Refuse);
