// What a remote-display client says before anything else, when it comes over plain TCP: its ticket
// and what kind of connection it wants.
//
// A block of elements, numbers big-endian:
//
//     offset  size  meaning
//          0     4  bytes that follow, at most 16,384
//          4        elements, one after another
//
//     element: offset  size  meaning
//                   0     1  0x80 minor, 0x60 carried along, 0x1F type
//                   1   2/1  bytes of the value: two for a major element, one for a minor one
//                            value
//
// The calls that look for a value take the elements without the length in front, as the server
// receives them. They log what they look for, and leave 0 in their outputs when it isn't there.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "lib/asyncsocket/asyncSocket.h"

enum QuarnMajorType : uint8_t {
    QUARN_MAJOR_VAUTH = 0,             // the ticket (authTickets.h)
    QUARN_MAJOR_RECONNECT_COOKIE = 1,  // what an earlier connection was given
    QUARN_MAJOR_ROUTE_SPECIFIER = 2,
    QUARN_MAJOR_SUBPROTOCOL = 3,
};
enum QuarnMinorType : uint8_t {
    QUARN_MINOR_USER_MODE = 1,           // byte: QuarnUserMode
    QUARN_MINOR_BROKER_PROTOCOL = 2,     // byte: its low 4 bits are 1 for TCP, 2 for UDP
    QUARN_MINOR_PRIMARY_PROTOCOL = 3,    // the same
    QUARN_MINOR_SECONDARY_PROTOCOL = 4,  // the same
    QUARN_MINOR_GENERATION_ID = 5,       // int
};

enum QuarnUserMode : uint8_t {
    QUARN_USER_MODE_TCP_ONLY = 1,
    QUARN_USER_MODE_MIXED = 2,
    QUARN_USER_MODE_UDP_ONLY = 3,
    QUARN_USER_MODE_LEGACY = 4,
};
const char* QuarnSocketUserModeName(uint8_t userMode);  // "unknown" for other numbers

// ---- Receiving a block -----------------------------------------------------------------------

inline constexpr uint32_t QUARN_MAX_SETUP_DATA = 16384;

// `block` is gone when the callback returns. Without success it is empty, and the socket is of no
// more use.
using QuarnSetupFn = void (*)(AsyncSocket* asock, std::span<const uint8_t> block, bool success,
                              void* clientData);

// One read. It is part of the connection's own record, and stays there until the completion runs or
// the socket is closed.
struct QuarnSetupRead {
    QuarnSetupFn completion = nullptr;
    void* clientData = nullptr;
    uint8_t length[4] = {};
    std::vector<uint8_t> block;
};

// Reads the block of a client. The socket has its error handler already, which hears of a broken
// connection; in all other cases the completion runs once, perhaps before the call returns. It may
// post the next receive or close the socket.
void QuarnSocketGetParams(AsyncSocket* asock, QuarnSetupRead* read, QuarnSetupFn completion,
                          void* clientData);

// ---- Looking for a value ---------------------------------------------------------------------

// The first element of the type; the value is a part of the block.
[[nodiscard]] bool QuarnSocketGetTLVValue(std::span<const uint8_t> block, uint8_t type,
                                          std::span<const uint8_t>* value);
[[nodiscard]] bool QuarnSocketGetMinorTLVValue(std::span<const uint8_t> block, uint8_t type,
                                               std::span<const uint8_t>* value);
// A minor element whose value has just the size of the number.
[[nodiscard]] bool QuarnSocketGetMinorTLVByte(std::span<const uint8_t> block, uint8_t type,
                                              uint8_t* value);
[[nodiscard]] bool QuarnSocketGetMinorTLVShort(std::span<const uint8_t> block, uint8_t type,
                                               uint16_t* value);
[[nodiscard]] bool QuarnSocketGetMinorTLVInt(std::span<const uint8_t> block, uint8_t type,
                                             uint32_t* value);
// Copies as much as `buffer` takes, without a NUL; `length` is that of the element.
[[nodiscard]] bool QuarnSocketGetMinorTLVString(std::span<const uint8_t> block, uint8_t type,
                                                std::span<char> buffer, uint8_t* length);

// ---- Building a block ------------------------------------------------------------------------

// The value is borrowed.
struct QuarnTLVElement {
    uint8_t type = 0;  // as on the wire
    uint16_t length = 0;
    const uint8_t* value = nullptr;
};

// Fill an element. Bits 0x60 of its type stay. A minor value has 255 bytes at most: longer ones are
// refused, and the element stays as it was.
void QuarnTLV_SetMajor(QuarnTLVElement* element, uint8_t type, const void* value, uint16_t length);
[[nodiscard]] bool QuarnTLV_SetMinor(QuarnTLVElement* element, uint8_t type, const void* value,
                                     size_t length);

// Values of minor elements. Each writes into the buffer and returns the bytes written: 0 when they
// don't fit, or when a text is empty or longer than 255 bytes.
[[nodiscard]] size_t QuarnTLV_EncodeByte(std::span<uint8_t> buffer, uint8_t value);
[[nodiscard]] size_t QuarnTLV_EncodeShort(std::span<uint8_t> buffer, uint16_t value);
[[nodiscard]] size_t QuarnTLV_EncodeInt(std::span<uint8_t> buffer, uint32_t value);
[[nodiscard]] size_t QuarnTLV_EncodeString(std::span<uint8_t> buffer, std::string_view text);

// The whole block with its length in front, as a client sends it.
std::vector<uint8_t> QuarnTLV_Build(std::span<const QuarnTLVElement> elements);

enum QuarnTLVDataType : uint32_t {
    QUARN_TLV_BYTE = 0,
    QUARN_TLV_SHORT = 1,
    QUARN_TLV_INT = 2,
    QUARN_TLV_STRING = 3,  // 255 bytes at most
};
// The most room that minor values of these types need, each with its two bytes of header when
// `withHeaders`. False for an unknown type.
[[nodiscard]] bool QuarnTLV_MinorValuesSize(std::span<const QuarnTLVDataType> types,
                                            bool withHeaders, size_t* size);
