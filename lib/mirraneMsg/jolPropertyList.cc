#include "lib/mirraneMsg/jolPropertyList.h"

#include <algorithm>
#include <bitset>

#include "lib/log/log.h"
#include "lib/mirraneMsg/jolMsg.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/unicode/unicode.h"

namespace {

constexpr size_t kPropertyHeader = 12;

bool IsText(JolPropertyType type) { return type == JOL_PROPERTY_STRING; }
bool HasBytes(JolPropertyType type) { return IsText(type) || type == JOL_PROPERTY_BLOB; }

size_t NumberSize(JolPropertyType type) {
    switch (type) {
        case JOL_PROPERTY_BOOL:
            return 1;
        case JOL_PROPERTY_INTEGER:
            return sizeof(int32_t);
        default:
            return sizeof(int64_t);
    }
}

size_t ValueSize(const JolPropertyValue& property) {
    return HasBytes(property.type) ? property.bytes.size() : NumberSize(property.type);
}

std::string_view TextOf(const JolPropertyValue& property) {
    return Secret_AsText(std::span(property.bytes).first(property.bytes.size() - 1));
}

// The first with the id; null, with one appended, when there is none. Null with another type.
JolPropertyValue* FindToSet(JolPropertyList* list, int32_t id, JolPropertyType type) {
    auto found = std::ranges::find(list->values, id, &JolPropertyValue::id);
    if (found == list->values.end()) {
        list->values.push_back({.id = id, .type = type, .dirty = true, .number = 0, .bytes = {}});
        return &list->values.back();
    }
    found->dirty = true;
    return found->type == type ? &*found : nullptr;
}

bool SetNumber(JolPropertyList* list, int32_t id, JolPropertyType type, int64_t value) {
    JolPropertyValue* const property = FindToSet(list, id, type);
    if (property != nullptr) {
        property->number = value;
    }
    return property != nullptr;
}

template <typename T, typename Take>
JolError Get(const JolPropertyList& list, int32_t id, JolPropertyType type, int index, T* value,
             Take take) {
    const JolPropertyValue* property = nullptr;
    const JolError error = JolPropertyList_Find(list, id, type, index, &property);
    if (error == JOL_OK) {
        *value = take(*property);
    }
    return error;
}

template <typename T>
JolError GetNumber(const JolPropertyList& list, int32_t id, JolPropertyType type, int index,
                   T* value) {
    return Get(list, id, type, index, value,
               [](const JolPropertyValue& property) { return static_cast<T>(property.number); });
}

int64_t ReadNumber(JolPropertyType type, const uint8_t* from) {
    switch (type) {
        case JOL_PROPERTY_BOOL:
            return *from != 0;
        case JOL_PROPERTY_INTEGER:
            return LoadLittleEndian<int32_t>(from);
        default:
            return LoadLittleEndian<int64_t>(from);
    }
}

JolError ReadText(std::span<const uint8_t> value, int32_t id, JolInvalidText invalidText,
                  SecretBytes* bytes) {
    if (value.back() != 0) {
        return JOL_E_INVALID_SERIALIZED_DATA;
    }
    const std::string_view text = Secret_AsText(
        value.first(static_cast<size_t>(std::ranges::find(value, 0) - value.begin())));
    if (invalidText == JolInvalidText::Keep || Unicode_IsValidUTF8String(text)) {
        bytes->assign(text.begin(), text.end());
    } else {
        Log("%s: non-UTF-8 string received for property %d.\n", "JolPropertyListDeserializeImpl",
            id);
        if (invalidText == JolInvalidText::Refuse) {
            return JOL_E_INVALID_UTF8_STRING;
        }
        const std::string escaped = Unicode_EscapeBuffer(
            text.data(), static_cast<ptrdiff_t>(text.size()), UnicodeEncoding::Utf8);
        bytes->assign(escaped.begin(), escaped.end());
    }
    bytes->push_back(0);
    return JOL_OK;
}

// Finds the properties that a list has while it grows, which is quick as long as ids differ in
// their low bits.
class Places {
  public:
    explicit Places(JolPropertyList* list) : list_(list) {
        for (const JolPropertyValue& property : list->values) {
            seen_.set(Hash(property.id));
        }
    }
    JolPropertyValue* Find(int32_t id) {
        if (!seen_.test(Hash(id))) {
            seen_.set(Hash(id));
            return nullptr;
        }
        const auto found = std::ranges::find(list_->values, id, &JolPropertyValue::id);
        return found == list_->values.end() ? nullptr : &*found;
    }

  private:
    static constexpr size_t kBits = 4096;
    static size_t Hash(int32_t id) { return static_cast<uint32_t>(id) % kBits; }

    JolPropertyList* list_;
    std::bitset<kBits> seen_;
};

JolError ReadProperties(JolPropertyList* list, std::span<const uint8_t> bytes,
                        JolDuplicates duplicates, JolInvalidText invalidText) {
    Places places(list);
    // What is too short for a property at the end isn't looked at.
    while (bytes.size() > kPropertyHeader) {
        const auto id = LoadLittleEndian<int32_t>(bytes.data());
        const auto type = LoadLittleEndian<JolPropertyType>(bytes.data() + 4);
        const auto length = LoadLittleEndian<int32_t>(bytes.data() + 8);
        bytes = bytes.subspan(kPropertyHeader);
        if (length <= 0 || static_cast<size_t>(length) > bytes.size()) {
            return JOL_E_INVALID_SERIALIZED_DATA;
        }
        const std::span<const uint8_t> value = bytes.first(static_cast<size_t>(length));
        bytes = bytes.subspan(value.size());
        if (type != JOL_PROPERTY_INTEGER && type != JOL_PROPERTY_BOOL &&
            type != JOL_PROPERTY_INT64 && !HasBytes(type)) {
            return JOL_E_UNRECOGNIZED_PROPERTY;
        }
        JolPropertyValue* property =
            duplicates == JolDuplicates::Append ? nullptr : places.Find(id);
        if (property == nullptr) {
            property = &list->values.emplace_back(
                JolPropertyValue{.id = id, .type = type, .dirty = true, .number = 0, .bytes = {}});
        } else if (property->type != type) {
            return JOL_E_TYPE_MISMATCH;
        }
        property->dirty = true;
        if (type == JOL_PROPERTY_BLOB) {
            property->bytes.assign(value.begin(), value.end());
        } else if (IsText(type)) {
            const JolError error = ReadText(value, id, invalidText, &property->bytes);
            if (error != JOL_OK) {
                return error;
            }
        } else if (value.size() != NumberSize(type)) {
            return JOL_E_INVALID_SERIALIZED_DATA;
        } else {
            property->number = ReadNumber(type, value.data());
        }
    }
    return JOL_OK;
}

}  // namespace

JolError JolPropertyList_Find(const JolPropertyList& list, int32_t id, JolPropertyType type,
                              int index, const JolPropertyValue** property) {
    *property = nullptr;
    for (const JolPropertyValue& value : list.values) {
        if (value.id == id && index-- == 0) {
            *property = &value;
            return type == JOL_PROPERTY_ANY || type == value.type ? JOL_OK : JOL_E_TYPE_MISMATCH;
        }
    }
    return JOL_E_UNRECOGNIZED_PROPERTY;
}

bool JolPropertyList_Exists(const JolPropertyList& list, int32_t id, JolPropertyType type) {
    const JolPropertyValue* property = nullptr;
    return JolPropertyList_Find(list, id, type, 0, &property) == JOL_OK;
}

JolError JolPropertyList_GetInteger(const JolPropertyList& list, int32_t id, int index,
                                    int32_t* value) {
    return GetNumber(list, id, JOL_PROPERTY_INTEGER, index, value);
}
JolError JolPropertyList_GetBool(const JolPropertyList& list, int32_t id, int index, bool* value) {
    return GetNumber(list, id, JOL_PROPERTY_BOOL, index, value);
}
JolError JolPropertyList_GetInt64(const JolPropertyList& list, int32_t id, int index,
                                  int64_t* value) {
    return GetNumber(list, id, JOL_PROPERTY_INT64, index, value);
}
JolError JolPropertyList_GetString(const JolPropertyList& list, int32_t id, int index,
                                   std::string* value) {
    return Get(list, id, JOL_PROPERTY_STRING, index, value,
               [](const JolPropertyValue& property) { return std::string(TextOf(property)); });
}
JolError JolPropertyList_GetBlob(const JolPropertyList& list, int32_t id, int index,
                                 SecretBytes* value) {
    return Get(list, id, JOL_PROPERTY_BLOB, index, value,
               [](const JolPropertyValue& property) { return property.bytes; });
}

bool JolPropertyList_SetInteger(JolPropertyList* list, int32_t id, int32_t value) {
    return SetNumber(list, id, JOL_PROPERTY_INTEGER, value);
}
bool JolPropertyList_SetBool(JolPropertyList* list, int32_t id, bool value) {
    return SetNumber(list, id, JOL_PROPERTY_BOOL, value);
}
bool JolPropertyList_SetInt64(JolPropertyList* list, int32_t id, int64_t value) {
    return SetNumber(list, id, JOL_PROPERTY_INT64, value);
}
bool JolPropertyList_SetString(JolPropertyList* list, int32_t id, std::string_view value) {
    JolPropertyValue* const property = FindToSet(list, id, JOL_PROPERTY_STRING);
    if (property != nullptr) {
        property->bytes.assign(value.begin(), value.end());
        property->bytes.push_back(0);
    }
    return property != nullptr;
}
bool JolPropertyList_SetBlob(JolPropertyList* list, int32_t id, std::span<const uint8_t> value) {
    JolPropertyValue* const property = FindToSet(list, id, JOL_PROPERTY_BLOB);
    if (property != nullptr) {
        property->bytes.assign(value.begin(), value.end());
    }
    return property != nullptr;
}

JolError JolPropertyList_Serialize(const JolPropertyList& list, JolProperties which,
                                   std::vector<uint8_t>* bytes) {
    const auto isLeftOut = [which](const JolPropertyValue& property) {
        return which == JolProperties::Dirty && !property.dirty;
    };
    size_t size = 0;
    JolError error = JOL_OK;
    for (const JolPropertyValue& property : list.values) {
        if (isLeftOut(property)) {
            continue;
        }
        if (IsText(property.type) && !Unicode_IsValidUTF8String(TextOf(property))) {
            Log("%s: attempted to send a non-UTF-8 string for property %d.\n", __func__,
                property.id);
            error = JOL_E_INVALID_UTF8_STRING;
        }
        size += kPropertyHeader + ValueSize(property);
    }
    if (error != JOL_OK) {
        return error;
    }
    bytes->reserve(bytes->size() + size);
    for (const JolPropertyValue& property : list.values) {
        if (isLeftOut(property)) {
            continue;
        }
        const size_t length = ValueSize(property);
        JolMsg_Append<int32_t>(bytes, property.id);
        JolMsg_Append<int32_t>(bytes, property.type);
        JolMsg_Append<int32_t>(bytes, static_cast<int32_t>(length));
        const auto* const value = HasBytes(property.type)
                                      ? property.bytes.data()
                                      : reinterpret_cast<const uint8_t*>(&property.number);
        bytes->insert(bytes->end(), value, value + length);
    }
    return JOL_OK;
}

JolError JolPropertyList_Deserialize(JolPropertyList* list, std::span<const uint8_t> bytes,
                                     JolDuplicates duplicates, JolInvalidText invalidText) {
    const JolError error = ReadProperties(list, bytes, duplicates, invalidText);
    if (error != JOL_OK) {
        list->values.clear();
    }
    return error;
}
