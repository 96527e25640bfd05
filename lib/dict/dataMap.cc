/*
 * Keeps typed fields under 32-bit ids and turns them into bytes, back again, and into text for
 * logs. A field is a variant, and its index serves as the type number in the encoding and in the
 * table of type names, so reordering the alternatives would change the meaning of encoded data.
 * The encoding is a length word, then the type, id and value of each field. Serializing measures
 * all fields before it writes the first; deserializing consumes a shrinking span and leaves an
 * empty map on an error.
 */
#include "lib/dict/dataMap.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "lib/string/str.h"

namespace {

constexpr size_t kMaxStringLength = INT32_MAX;
constexpr uint64_t kMaxEncodedLength = 0xFFFFFFFB;  // with its own word it still fits in 32 bits
constexpr size_t kMaxDumpLength = 10239;

using Int64List = std::vector<int64_t>;
using StringList = std::vector<std::string>;

// A new id first gets an empty field, which the assignment then fills. An existing one is left
// alone under DataMapReplace::No; otherwise the value replaces it, even one of another type.
template <typename T>
DataMapResult Set(DataMap* map, uint32_t id, T value, DataMapReplace replace) {
    const auto [field, isNew] = map->fields.try_emplace(id);
    if (!isNew && replace == DataMapReplace::No) {
        return DataMapResult::Exists;
    }
    field->second = std::move(value);
    return DataMapResult::Success;
}

// Hands out a pointer into the map, not a copy, so it lasts only until the field is replaced or
// the map cleared. `*value` is written on Success only.
template <typename T>
DataMapResult Get(const DataMap& map, uint32_t id, const T** value) {
    const auto field = map.fields.find(id);
    if (field == map.fields.end()) {
        return DataMapResult::NotFound;
    }
    const T* found = std::get_if<T>(&field->second);
    if (found == nullptr) {
        return DataMapResult::WrongType;
    }
    *value = found;
    return DataMapResult::Success;
}

// --- Encoding ---

class Writer {
  public:
    explicit Writer(std::vector<uint8_t>* out) : out_(out) {}

    void Word(uint32_t word) {
        for (int shift = 24; shift >= 0; shift -= 8) {
            out_->push_back(static_cast<uint8_t>(word >> shift));
        }
    }
    // The low word goes first, though each word has its highest byte first: 1 becomes 00 00 00 01
    // 00 00 00 00. Reader has to keep the same order.
    void Value(int64_t value) {
        Word(static_cast<uint32_t>(value));
        Word(static_cast<uint32_t>(static_cast<uint64_t>(value) >> 32));
    }
    void Value(const std::string& value) {
        Word(static_cast<uint32_t>(value.size()));
        out_->insert(out_->end(), value.begin(), value.end());
    }
    // Writes the count, then each element in its own form: 8 bytes for an integer, a length word
    // and the bytes for a string.
    template <typename T>
    void Value(const std::vector<T>& values) {
        Word(static_cast<uint32_t>(values.size()));
        for (const T& value : values) {
            Value(value);
        }
    }
    void Value(std::monostate) {}

  private:
    std::vector<uint8_t>* out_;
};

uint64_t EncodedSize(std::monostate) { return 0; }
uint64_t EncodedSize(int64_t) { return 8; }
// A string over the limit counts as more than a whole map may hold, so DataMap_Serialize returns
// TooLarge without a check of its own.
uint64_t EncodedSize(const std::string& value) {
    return value.size() > kMaxStringLength ? kMaxEncodedLength + 1 : 4 + value.size();
}
// Has to stand below the overloads for the elements: int64_t and std::string don't bring this
// namespace into the lookup, so only what is declared above is found.
template <typename T>
uint64_t EncodedSize(const std::vector<T>& values) {
    uint64_t size = 4;
    for (const T& value : values) {
        size += EncodedSize(value);
    }
    return size;
}

// --- Decoding ---

class Reader {
  public:
    explicit Reader(std::span<const uint8_t> bytes) : bytes_(bytes) {}

    size_t Left() const { return bytes_.size(); }

    // Takes the word off the front of the span; with fewer than 4 bytes left, nothing is consumed.
    DataMapResult Word(uint32_t* word) {
        if (bytes_.size() < 4) {
            return DataMapResult::TooShort;
        }
        *word = uint32_t{bytes_[0]} << 24 | uint32_t{bytes_[1]} << 16 | uint32_t{bytes_[2]} << 8 |
                bytes_[3];
        bytes_ = bytes_.subspan(4);
        return DataMapResult::Success;
    }
    // After an error the number may be half read, which does no harm as DataMap_Deserialize then
    // drops the whole map.
    DataMapResult Value(int64_t* value) {
        uint32_t low = 0;
        uint32_t high = 0;
        DataMapResult result = Word(&low);
        if (result == DataMapResult::Success) {
            result = Word(&high);
        }
        *value = static_cast<int64_t>(uint64_t{high} << 32 | low);
        return result;
    }
    DataMapResult Value(std::string* value) {
        uint32_t length = 0;
        if (const DataMapResult result = Word(&length); result != DataMapResult::Success) {
            return result;
        }
        if (length == 0 || length > kMaxStringLength) {
            return DataMapResult::InvalidLength;
        }
        // Has to come before the copy, which would otherwise read past the end.
        if (length > bytes_.size()) {
            return DataMapResult::TooShort;
        }
        value->assign(bytes_.begin(), bytes_.begin() + length);
        bytes_ = bytes_.subspan(length);
        return DataMapResult::Success;
    }
    template <typename T>
    DataMapResult Value(std::vector<T>* values) {
        // The least space an element takes: 8 bytes for an integer, the length word for a string.
        // With 20 bytes left, more than 2 integers or 5 strings are refused before the list grows.
        constexpr size_t kSmallestElement = std::is_same_v<T, int64_t> ? 8 : 4;
        uint32_t count = 0;
        if (const DataMapResult result = Word(&count); result != DataMapResult::Success) {
            return result;
        }
        if (count > bytes_.size() / kSmallestElement) {
            return DataMapResult::InvalidLength;
        }
        for (; count > 0; count--) {
            if (const DataMapResult result = Value(&values->emplace_back());
                result != DataMapResult::Success) {
                return result;
            }
        }
        return DataMapResult::Success;
    }
    template <typename T>
    DataMapResult Field(DataMapField* field) {
        // Makes the field hold an empty T and reads straight into it; the type of the pointer
        // selects the Value to call.
        return Value(&field->emplace<T>());
    }

  private:
    std::span<const uint8_t> bytes_;
};

DataMapResult ReadField(Reader* reader, DataMap* map) {
    uint32_t type = 0;
    uint32_t id = 0;
    if (const DataMapResult result = reader->Word(&type); result != DataMapResult::Success) {
        return result;
    }
    // 0 is the index of the empty alternative and isn't accepted. After this check, the default
    // case below can only be a list of strings.
    if (type < 1 || type > 4) {
        return DataMapResult::UnknownType;
    }
    if (const DataMapResult result = reader->Word(&id); result != DataMapResult::Success) {
        return result;
    }
    // An id may occur once. The new field stays in the map even when its value can't be read;
    // DataMap_Deserialize clears it.
    const auto [field, isNew] = map->fields.try_emplace(id);
    if (!isNew) {
        return DataMapResult::Repeated;
    }
    switch (static_cast<DataMapType>(type)) {
        case DataMapType::Int64:
            return reader->Field<int64_t>(&field->second);
        case DataMapType::String:
            return reader->Field<std::string>(&field->second);
        case DataMapType::Int64List:
            return reader->Field<Int64List>(&field->second);
        default:
            return reader->Field<StringList>(&field->second);
    }
}

// --- Text for logs ---

bool IsPrintable(char c) { return (c >= ' ' && c <= '~') || (c >= '\t' && c <= '\r'); }

// Appends to a text until it has its greatest length.
class Dump {
  public:
    Dump(size_t maxListElements, size_t maxStringLength)
        : maxListElements_(maxListElements), maxStringLength_(maxStringLength) {}

    const std::string& Text() const { return text_; }
    // The text may grow one character over the limit, to 10240, and that one tells that something
    // was cut: a text of exactly 10239 is still whole.
    bool IsFull() const { return text_.size() > kMaxDumpLength; }
    void Add(std::string_view text) {
        if (!IsFull()) {
            text_ += text.substr(0, kMaxDumpLength + 1 - text_.size());
        }
    }

    void Value(std::monostate) {}
    void Value(int64_t value) { Add(std::to_string(value)); }
    void Value(const std::string& value) {
        const bool isCut = value.size() > maxStringLength_;
        const std::string_view shown = std::string_view(value).substr(0, maxStringLength_);
        // One closing NUL is left out of the check and of the quoted form, so the three bytes 61
        // 62 00 show as "ab". The hex form below keeps it.
        const std::string_view text = shown.ends_with('\0') ? shown.substr(0, shown.size() - 1)  //
                                                            : shown;
        if (std::all_of(text.begin(), text.end(), IsPrintable)) {
            Add("\"");
            Add(text);
            Add(isCut ? "...\"" : "\"");
            return;
        }
        Add("(");
        for (size_t i = 0; i < shown.size() && !IsFull(); i++) {
            // Without the cast, a negative char would be widened and print as eight digits.
            Add(Str_AsprintfOrPanic(i == 0 ? "%02x" : ",%02x", static_cast<uint8_t>(shown[i])));
        }
        Add(isCut ? ",...)" : ")");
    }
    template <typename T>
    void Value(const std::vector<T>& values) {
        // With a limit of 2, the list 1, 2, 3 becomes "1,2,...".
        const size_t shown = std::min(values.size(), maxListElements_);
        for (size_t i = 0; i < shown && !IsFull(); i++) {
            Add(i == 0 ? "" : ",");
            Value(values[i]);
        }
        Add(shown < values.size() ? ",..." : "");
    }

  private:
    const size_t maxListElements_;
    const size_t maxStringLength_;
    std::string text_;
};

}  // namespace

DataMapResult DataMap_SetInt64(DataMap* map, uint32_t id, int64_t value, DataMapReplace replace) {
    return Set(map, id, value, replace);
}
DataMapResult DataMap_SetString(DataMap* map, uint32_t id, std::string value,
                                DataMapReplace replace) {
    return Set(map, id, std::move(value), replace);
}
DataMapResult DataMap_SetInt64List(DataMap* map, uint32_t id, std::vector<int64_t> values,
                                   DataMapReplace replace) {
    return Set(map, id, std::move(values), replace);
}
DataMapResult DataMap_SetStringList(DataMap* map, uint32_t id, std::vector<std::string> values,
                                    DataMapReplace replace) {
    return Set(map, id, std::move(values), replace);
}

// Copies the number, unlike the getters below, which give pointers into the map.
DataMapResult DataMap_GetInt64(const DataMap& map, uint32_t id, int64_t* value) {
    const int64_t* found = nullptr;
    const DataMapResult result = Get(map, id, &found);
    if (result == DataMapResult::Success) {
        *value = *found;
    }
    return result;
}
DataMapResult DataMap_GetString(const DataMap& map, uint32_t id, const std::string** value) {
    return Get(map, id, value);
}
DataMapResult DataMap_GetInt64List(const DataMap& map, uint32_t id, const Int64List** values) {
    return Get(map, id, values);
}
DataMapResult DataMap_GetStringList(const DataMap& map, uint32_t id, const StringList** values) {
    return Get(map, id, values);
}

DataMapType DataMap_GetType(const DataMap& map, uint32_t id) {
    const auto field = map.fields.find(id);
    return field == map.fields.end() ? DataMapType::None
                                     : static_cast<DataMapType>(field->second.index());
}

DataMapResult DataMap_Serialize(const DataMap& map, std::vector<uint8_t>* encoded) {
    encoded->clear();
    uint64_t size = 0;
    for (const auto& [id, field] : map.fields) {
        // The 8 bytes are the type and id words. A single integer field makes 16, and the encoding
        // has 20 bytes, as the length word doesn't count itself.
        size += 8 + std::visit([](const auto& value) { return EncodedSize(value); }, field);
        // Nothing has been written yet, so `encoded` is empty when the map is too large.
        if (size > kMaxEncodedLength) {
            return DataMapResult::TooLarge;
        }
    }
    encoded->reserve(4 + size);
    Writer writer(encoded);
    writer.Word(static_cast<uint32_t>(size));
    for (const auto& [id, field] : map.fields) {
        writer.Word(static_cast<uint32_t>(field.index()));
        writer.Word(id);
        std::visit([&](const auto& value) { writer.Value(value); }, field);
    }
    return DataMapResult::Success;
}

DataMapResult DataMap_Deserialize(std::span<const uint8_t> encoded, DataMap* map) {
    map->fields.clear();
    uint32_t length = 0;
    DataMapResult result = Reader(encoded).Word(&length);
    // The subtraction can't wrap, since a word that was read means at least 4 bytes. Bytes after
    // the stated length are ignored.
    if (result == DataMapResult::Success && length > encoded.size() - 4) {
        result = DataMapResult::TooShort;
    }
    if (result == DataMapResult::Success) {
        Reader reader(encoded.subspan(4, length));
        while (result == DataMapResult::Success && reader.Left() > 0) {
            result = ReadField(&reader, map);
        }
    }
    if (result != DataMapResult::Success) {
        map->fields.clear();
    }
    return result;
}

std::string DataMap_ToString(const DataMap& map, std::span<const DataMapFieldName> names,
                             size_t maxListElements, size_t maxStringLength) {
    constexpr const char* kTypes[] = {"", "int64", "string", "int64List", "stringList"};
    Dump dump(maxListElements, maxStringLength);
    dump.Add("--> Begin\n");
    for (const auto& [id, field] : map.fields) {
        // The first row with this id wins. An id without a row gets an empty name, as in
        // "FIELD_(7, int64)".
        const auto name =
            std::find_if(names.begin(), names.end(),
                         [id = id](const DataMapFieldName& row) { return row.id == id; });
        dump.Add(Str_AsprintfOrPanic("--> FIELD_%s(%d, %s): [",
                                     name == names.end() ? "" : name->name, static_cast<int>(id),
                                     kTypes[field.index()]));
        std::visit([&](const auto& value) { dump.Value(value); }, field);
        dump.Add("]\n");
    }
    dump.Add("--> End.\n");
    if (!dump.IsFull()) {
        return dump.Text();
    }
    constexpr std::string_view kTruncated = " DATA TRUNCATED!!!\n";
    // Makes room for the notice, so that the result has exactly the greatest length: 10220
    // characters of the dump and 19 of the notice.
    return dump.Text().substr(0, kMaxDumpLength - kTruncated.size()).append(kTruncated);
}
