/*
 * Walks a guest's buffer of statistics from front to back and stops at the first thing that breaks
 * the format. GuestStats_Validate splits it into records and datums and checks a namespace, an id
 * or a unit as soon as it comes; the type and the value wait for the end of their record, since
 * the type decides what the value may be. Besides its position, the walk carries from one record
 * to the next only whether a namespace was seen. The decoders turn a datum's bytes into a number,
 * and the getters add the range that its kind allows.
 */
#include "lib/misc/guestStats.h"

#include "lib/log/log.h"
#include "lib/unicode/unicodeConvert.h"

#include <bit>
#include <cstring>
#include <string_view>

namespace {

constexpr int FAILURE = LOG_LEVEL_DEBUG;
constexpr int NOTE = LOG_LEVEL_DEBUG + 1;

// A view into the caller's buffer that copies nothing, so it mustn't outlive that buffer.
struct Datum {
    std::span<const uint8_t> data;
    size_t offset;  // of its header in the buffer

    unsigned Size() const { return static_cast<unsigned>(data.size()); }
};

// 0 needs its own test because it has no bit set; the sizes that pass are 0, 1, 2, 4 and 8.
bool IsIntegerSize(size_t size) { return size == 0 || (size <= 8 && std::has_single_bit(size)); }

bool CheckString(const Datum& datum, const char* what, bool mayBeEmpty) {
    const unsigned size = datum.Size();
    const std::string_view text(reinterpret_cast<const char*>(datum.data.data()), size);
    // Empty text comes in two forms, no bytes at all or a lone NUL. Both end here, so front() and
    // back() below have a byte to look at.
    if (size == 0 || (size == 1 && text[0] == '\0')) {
        if (!mayBeEmpty) {
            Log_Level(NOTE, "GuestStats: Illegal empty string for type=%s, len=%u, offset=%zu\n",
                      what, size, datum.offset);
        }
        return mayBeEmpty;
    }
    if (text.front() == '\0') {
        Log_Level(FAILURE, "GuestStats: Starting NUL for %s, len=%u, offset=%zu\n", what, size,
                  datum.offset);
        return false;
    }
    if (text.back() != '\0') {
        Log_Level(FAILURE, "GuestStats: Missing NUL terminator for %s, len=%u, offset=%zu\n", what,
                  size, datum.offset);
        return false;
    }
    // The terminator isn't part of the text and is left out of the check.
    if (!UTF8Validator_IsValid(text.substr(0, size - 1))) {
        Log_Level(FAILURE, "GuestStats: Invalid UTF8 string value for %s, len=%u, offset=%zu\n",
                  what, size, datum.offset);
        return false;
    }
    return true;
}

// Expects a type that CheckTypedValue has found to be no higher than Unchecked: the default case
// computes a width from it and would take a higher number for an integer type.
bool CheckValue(uint32_t type, const Datum& value) {
    const size_t size = value.data.size();
    switch (static_cast<GuestStats_ValueType>(type)) {
        case GuestStats_ValueType::Invalid:
            Log_Level(FAILURE, "GuestStats: Invalid type for stat.\n");
            return false;
        case GuestStats_ValueType::Nil:
            // Even a value of 0 bytes is refused here, because its datum is present.
            Log_Level(
                FAILURE,
                "GuestStats: Unexpected value present for NIL stat, valueSize=%u, offset=%zu\n",
                value.Size(), value.offset);
            return false;
        case GuestStats_ValueType::Float:
        case GuestStats_ValueType::Double:
            // 8 bytes pass for Double only, but a Double may also come as 4 bytes.
            if (size != 0 && size != 4 &&
                !(size == 8 && type == static_cast<uint32_t>(GuestStats_ValueType::Double))) {
                Log_Level(FAILURE,
                          "GuestStats: Invalid valueSize for floating point stat, found=%u, "
                          "offset=%zu\n",
                          value.Size(), value.offset);
                return false;
            }
            return true;
        case GuestStats_ValueType::String:
            return CheckString(value, "stat", true);
        case GuestStats_ValueType::Unchecked:
            return true;
        default: {
            // Types 2 and 3 give 1 byte, 4 and 5 give 2, 6 and 7 give 4, 8 and 9 give 8. For
            // UInt16, (5 - 2) / 2 is 1 and 1 << 1 is 2.
            const size_t width = size_t{1} << (type - 2) / 2;  // two types for each
            // The width is an upper bound: an Int32 may come in 0, 1, 2 or 4 bytes, but not in 3
            // or 8.
            if (!IsIntegerSize(size) || size > width) {
                Log_Level(FAILURE,
                          "GuestStats: Invalid valueSize for int stat, found=%u, offset=%zu\n",
                          value.Size(), value.offset);
                return false;
            }
            return true;
        }
    }
}

// The value type of a record, and its value if there is one.
bool CheckTypedValue(const Datum& type, const std::optional<Datum>& value) {
    const std::optional<uint32_t> number = GuestStats_GetValueType(type.data, type.offset);
    if (!number) {
        return false;
    }
    // GuestStats_GetValueType lets higher numbers through, so the limit of the known types is
    // applied here.
    if (*number > static_cast<uint32_t>(GuestStats_ValueType::Unchecked)) {
        Log_Level(NOTE, "GuestStats: Unknown value type for stat, found=%u, offset=%zu\n", *number,
                  type.offset);
        return false;
    }
    if (value && !CheckValue(*number, *value)) {
        return false;
    }
    Log_Level(NOTE, "GuestStats: Obtained stat type %u, typeSize=%d, offset=%zu\n", *number,
              value ? static_cast<int>(value->Size()) : 0, type.offset);
    return true;
}

// The format gets the number first and the offset second, so it needs %lu and then %zu in that
// order.
std::optional<uint32_t> GetPositiveUInt32(std::span<const uint8_t> data, size_t offset,
                                          const char* format) {
    const std::optional<uint64_t> number = GuestStats_DecodeUInt(data, offset);
    // An empty datum decodes to 0 and is refused here too. A failed decoding has already been
    // logged and passes through as empty.
    if (number && (*number == 0 || *number > UINT32_MAX)) {
        Log_Level(FAILURE, format, *number, offset);
        return {};
    }
    // The range check above makes the narrowing to 32 bits lossless.
    return number;
}

}  // namespace

std::optional<uint64_t> GuestStats_DecodeUInt(std::span<const uint8_t> data, size_t offset) {
    if (!IsIntegerSize(data.size())) {
        Log_Level(FAILURE, "GuestStats: Invalid dataSize for UInt datum, found=%zu, offset=%zu\n",
                  data.size(), offset);
        return {};
    }
    uint64_t number = 0;
    for (size_t i = 0; i < data.size(); i++) {
        // Putting the number together byte by byte works at any alignment and on any host: the
        // bytes 01 02 give 0x0201. The widening comes before the shift, as an int couldn't be
        // shifted by 32 or more.
        number |= uint64_t{data[i]} << (8 * i);
    }
    return number;
}

std::optional<int64_t> GuestStats_DecodeInt(std::span<const uint8_t> data, size_t offset) {
    if (!IsIntegerSize(data.size())) {
        Log_Level(FAILURE, "GuestStats: Invalid dataSize for Int datum, found=%zu, offset=%zu\n",
                  data.size(), offset);
        return {};
    }
    // The bits above the datum's own. Without bytes this would be 64, and shifting a 64-bit number
    // that far is undefined, so 0 is used.
    const size_t unused = data.empty() ? 0 : 64 - 8 * data.size();
    // Moves the datum's sign bit to the top and back down, which fills the upper bits with copies
    // of it. The byte FE is shifted up by 56 and comes back as -2. The size was checked above, so
    // the decoded number is there.
    return static_cast<int64_t>(*GuestStats_DecodeUInt(data, offset) << unused) >> unused;
}

std::optional<double> GuestStats_DecodeFloat(std::span<const uint8_t> data, size_t offset) {
    switch (data.size()) {
        case 0:
            return 0.0;
        case 4:
            // The four bytes are taken as a float, which then widens to double without loss.
            return std::bit_cast<float>(
                static_cast<uint32_t>(*GuestStats_DecodeUInt(data, offset)));
        case 8:
            return std::bit_cast<double>(*GuestStats_DecodeUInt(data, offset));
        default:
            Log_Level(FAILURE,
                      "GuestStats: Invalid dataSize for Float datum, found=%zu, offset=%zu\n",
                      data.size(), offset);
            return {};
    }
}

std::optional<uint64_t> GuestStats_GetId(std::span<const uint8_t> data, size_t offset) {
    const std::optional<uint64_t> id = GuestStats_DecodeUInt(data, offset);
    // Refuses 0 and 1, and with them an empty datum, which decodes to 0.
    if (id && *id <= 1) {
        Log_Level(FAILURE, "GuestStats: Invalid id, found=%lX, offset=%zu\n", *id, offset);
        return {};
    }
    return id;
}

std::optional<uint32_t> GuestStats_GetUnit(std::span<const uint8_t> data, size_t offset) {
    return GetPositiveUInt32(data, offset, "GuestStats: Invalid unit, found=%lu, offset=%zu\n");
}

std::optional<uint32_t> GuestStats_GetValueType(std::span<const uint8_t> data, size_t offset) {
    return GetPositiveUInt32(data, offset,
                             "GuestStats: Invalid value type, found=%lu, offset=%zu\n");
}

bool GuestStats_Validate(std::span<const uint8_t> buffer) {
    constexpr size_t flagsSize = 4;
    constexpr size_t headerSize = 2;
    // What is still to be read. It only shrinks from the front, so buffer.size() - rest.size() is
    // the current offset in the buffer. An empty buffer has no records and is valid.
    std::span<const uint8_t> rest = buffer;
    bool hasNamespace = false;
    while (!rest.empty()) {
        if (rest.size() < flagsSize) {
            Log_Level(FAILURE,
                      "GuestStats: Guest stat dataSize (%zu bytes) smaller than stat header size "
                      "(%zu bytes)?\n",
                      rest.size(), flagsSize);
            return false;
        }
        uint32_t flags;
        // Records follow each other without padding, so the flags may lie at any address and are
        // copied instead of read through a pointer.
        memcpy(&flags, rest.data(), sizeof flags);
        if (flags == 0) {
            Log_Level(FAILURE, "GuestStats: No datum flags set in stat header? offset=%zu\n",
                      buffer.size() - rest.size());
            return false;
        }
        rest = rest.subspan(flagsSize);

        // Both start empty for each record, so a type doesn't reach the value of a later one.
        std::optional<Datum> type;
        std::optional<Datum> value;
        // Each round handles the lowest set bit and then clears it. Flags of 0x8A stand for bits
        // 1, 3 and 7: 0x8A becomes 0x88, then 0x80, then 0.
        for (; flags != 0; flags &= flags - 1) {
            if (rest.size() < headerSize) {
                Log_Level(FAILURE,
                          "GuestStats: Datum header too small, found %zu bytes, expected min %zu "
                          "bytes\n",
                          rest.size(), headerSize);
                return false;
            }
            uint16_t size;
            memcpy(&size, rest.data(), sizeof size);
            // The size comes from the guest, so it is compared with what is left before subspan,
            // which doesn't check. The sum is a size_t and can't overflow with a 16-bit size.
            if (rest.size() < headerSize + size) {
                Log_Level(FAILURE,
                          "GuestStats: Datum entry too small, found %zu bytes, expected min %zu "
                          "bytes\n",
                          rest.size(), headerSize + size);
                return false;
            }
            // The offset has to be taken before rest moves on, so that it points at the datum's
            // header.
            const Datum datum = {rest.subspan(headerSize, size), buffer.size() - rest.size()};
            rest = rest.subspan(headerSize + size);

            bool isValid = true;
            switch (std::countr_zero(flags)) {
                case 1:
                    // Bit 1 comes before bit 2, so a namespace also serves an id in its own
                    // record.
                    isValid = hasNamespace = CheckString(datum, "namespace", false);
                    break;
                case 2:
                    if (!hasNamespace) {
                        Log_Level(FAILURE,
                                  "GuestStats: Id without namespace for stat, offset=%zu\n",
                                  datum.offset);
                        return false;
                    }
                    isValid = GuestStats_GetId(datum.data, datum.offset).has_value();
                    break;
                case 3:
                    type = datum;
                    break;
                case 5:
                    isValid = GuestStats_GetUnit(datum.data, datum.offset).has_value();
                    break;
                case 7:
                    value = datum;
                    break;
                default:
                    // A datum of another bit needs no more than this, as rest is already behind
                    // it.
                    break;
            }
            if (!isValid) {
                return false;
            }
        }
        // Only now is it known whether bit 7 brought a value. A type without one is checked by
        // itself.
        if (type && !CheckTypedValue(*type, value)) {
            return false;
        }
    }
    return true;
}
