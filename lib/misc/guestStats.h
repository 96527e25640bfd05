// Checks the statistics that the guest's tools report, before anything reads them.
//
// The guest sends a sequence of records, little-endian and without padding:
//
//     4 bytes  flags: bit n is set when datum n follows; at least one is
//     datums, the lowest bit's first:
//         2 bytes  size
//         size     data
//
//     bit  datum
//      1   namespace: text, not empty; holds for all later records too
//      2   id: an integer above 1, after a namespace
//      3   value type: one of GuestStats_ValueType
//      5   unit: an integer above 0
//      7   value, of the value type
//          others are skipped
//
// Integers have 1, 2, 4 or 8 bytes, floating-point numbers 4 or 8, and no bytes stand for 0. Text
// is UTF-8 and ends with a NUL; empty text may leave that out.
//
// What is refused goes to the log with level debug. Any thread may call.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

// The guest sends these numbers.
enum class GuestStats_ValueType : uint32_t {
    Invalid = 0,
    Nil = 1,  // never has a value
    Int8 = 2,
    UInt8 = 3,
    Int16 = 4,
    UInt16 = 5,
    Int32 = 6,
    UInt32 = 7,
    Int64 = 8,
    UInt64 = 9,
    Float = 10,
    Double = 11,
    String = 12,
    Unchecked = 13,  // any bytes
};

[[nodiscard]] bool GuestStats_Validate(std::span<const uint8_t> buffer);

// The data of one datum. Empty, and logged with the datum's offset in the buffer, when it isn't of
// its kind.
std::optional<uint64_t> GuestStats_DecodeUInt(std::span<const uint8_t> data, size_t offset);
std::optional<int64_t> GuestStats_DecodeInt(std::span<const uint8_t> data, size_t offset);
std::optional<double> GuestStats_DecodeFloat(std::span<const uint8_t> data, size_t offset);
std::optional<uint64_t> GuestStats_GetId(std::span<const uint8_t> data, size_t offset);
std::optional<uint32_t> GuestStats_GetUnit(std::span<const uint8_t> data, size_t offset);
// Any number above 0, also of types that this host doesn't know.
std::optional<uint32_t> GuestStats_GetValueType(std::span<const uint8_t> data, size_t offset);
