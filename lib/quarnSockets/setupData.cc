/*
 * Receives, searches and builds blocks of typed elements. Receiving is a chain of callbacks: four
 * bytes of length, then the block itself, with the state in the caller's QuarnSetupRead and Finish
 * as the way out of every branch here. All searches go through one walk over the elements, and the
 * calls for numbers and text add their checks of size to it. Building writes the same layout in
 * the other direction, and HeaderSize is what keeps the two in step.
 */
#include "lib/quarnSockets/setupData.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "lib/asyncsocket/asyncSocketKind.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/quarnSockets/connectionTypes.h"

namespace {

// Three masks that split the type byte without overlap. 0x85 is a minor element of type 5; 0x61 is
// a major one of type 1 with both carried bits set.
enum TypeBits : uint8_t { TypeMinor = 0x80, TypeCarried = 0x60, TypeNumber = 0x1F };

constexpr size_t kMajorHeader = 3;
constexpr size_t kMinorHeader = 2;
constexpr size_t kMaxMinorLength = 255;

size_t HeaderSize(uint8_t type) { return (type & TypeMinor) != 0 ? kMinorHeader : kMajorHeader; }

// ---- Looking for a value ---------------------------------------------------------------------

// `kind` is TypeMinor or 0.
bool Find(std::span<const uint8_t> block, uint8_t kind, uint8_t type,
          std::span<const uint8_t>* value) {
    *value = {};
    size_t pos = 0;
    // `pos` never passes the end, because each step forward is checked first, so the unsigned
    // difference can't wrap. The shorter header is enough to go on; a single byte left over ends
    // the search.
    while (block.size() - pos >= kMinorHeader) {
        const uint8_t found = block[pos];
        const size_t header = HeaderSize(found);
        // Two bytes are left but a major element needs three.
        if (block.size() - pos < header) {
            break;
        }
        // The length fills the header after the type byte. For 00 00 03 the header is 3, so two
        // bytes are read and give 3.
        const auto length = LoadBigEndian<size_t>(&block[pos + 1], header - 1);
        pos += header;
        // Checked before the type, so an element that runs past the end stops the search even when
        // it is of another type. Elements after a match are not looked at. The length is compared
        // with what remains, which avoids a sum that could overflow.
        if (block.size() - pos < length) {
            Warning("Not enough bytes remaining in the buffer\n");
            return false;
        }
        // The carried bits are left out of the comparison, so 0x61 is found as major type 1. A
        // `type` above 31 matches nothing.
        if ((found & TypeMinor) == kind && (found & TypeNumber) == type) {
            Log("Found requested value, length:%d\n", static_cast<int>(length));
            Log("Bytes Processed: %d\n", static_cast<int>(pos));
            *value = block.subspan(pos, length);
            return true;
        }
        pos += length;
    }
    Warning("Could not find a value for this type\n");
    Log("Bytes Processed: %d\n", static_cast<int>(pos));
    return false;
}

// `wrongSize` is a format with one %d, for the size that was found. The number is set to 0 first,
// so each failure leaves 0 behind.
template <typename Number>
bool GetNumber(std::span<const uint8_t> block, uint8_t type, Number* number,
               const char* wrongSize) {
    *number = 0;
    std::span<const uint8_t> value;
    if (!QuarnSocketGetMinorTLVValue(block, type, &value)) {
        Warning("Could not find minor type %d.\n", type);
        return false;
    }
    // The size must be exact: a value of two bytes is neither cut to a byte nor widened to an int.
    if (value.size() != sizeof(Number)) {
        Warning(wrongSize, static_cast<int>(value.size()));
        return false;
    }
    *number = LoadBigEndian<Number>(value.data());
    return true;
}

template <typename Number>
size_t PutNumber(std::span<uint8_t> buffer, Number value) {
    if (buffer.size() < sizeof value) {
        return 0;
    }
    StoreBigEndian(buffer.data(), value);
    return sizeof value;
}

// ---- Receiving a block -----------------------------------------------------------------------

// The completion may destroy `read`, and post a receive of its own.
void Finish(AsyncSocket* asock, QuarnSetupRead* read, bool success) {
    // Comes before the completion, which may post a receive of its own; cancelled afterwards, that
    // one would be lost.
    AsyncSocket_CancelRecvEx(asock, nullptr, nullptr, nullptr, true);
    // The bytes move to a local because the completion may destroy `read` while it still uses the
    // block. They are freed when this function returns.
    const std::vector<uint8_t> block = std::exchange(read->block, {});
    read->completion(asock, success ? std::span(block) : std::span<const uint8_t>(), success,
                     read->clientData);
}

// The bytes are already in `read->block`, where the receive was told to put them, so the data
// pointer isn't needed.
void QuarnSocketGetParamsDataCb(void*, int length, AsyncSocket* asock, void* clientData) {
    AsyncSocketLog(asock, LOG_LEVEL_INFO, "Received %d bytes of Quarn Setup Data\n", length);
    Finish(asock, static_cast<QuarnSetupRead*>(clientData), true);
}

void QuarnSocketGetParamsLengthCb(void*, int received, AsyncSocket* asock, void* clientData) {
    auto read = static_cast<QuarnSetupRead*>(clientData);
    const auto length = LoadBigEndian<uint32_t>(read->length);
    AsyncSocketLog(asock, LOG_LEVEL_INFO, "Received %d bytes of TLV length value:%u\n", received,
                   length);
    // Checked before the resize, so that four bytes from a client can't ask for gigabytes. 16,384
    // passes and 16,385 is refused.
    if (length > QUARN_MAX_SETUP_DATA) {
        AsyncSocketLog(asock, LOG_LEVEL_WARNING, "Client requested too large of a buffer.\n");
        Finish(asock, read, false);
        // `read` may be gone once Finish has run, so nothing may follow it.
        return;
    }
    // Sized before the receive is posted, because the receive writes straight into this memory.
    // The vector must not grow or move until then.
    read->block.resize(length);
    // An empty block counts as a failure, and the test for 0 comes first so that no receive of
    // zero bytes is posted.
    if (length == 0 || AsyncSocket_Recv(asock, read->block.data(), static_cast<int>(length),
                                        QuarnSocketGetParamsDataCb, read) != ASOCKERR_SUCCESS) {
        Finish(asock, read, false);
        return;
    }
    AsyncSocketLog(asock, LOG_LEVEL_INFO, "Called Recv to get the TLV data\n");
}

}  // namespace

const char* QuarnSocketUserModeName(uint8_t userMode) {
    // The modes are matched one by one because their numbers differ from those of
    // QuarnConnectionType: mixed is 2 here and 0 there.
    switch (userMode) {
        case QUARN_USER_MODE_TCP_ONLY:
            return QuarnConnection_TypeName(QuarnConnectionTcpOnly);
        case QUARN_USER_MODE_MIXED:
            return QuarnConnection_TypeName(QuarnConnectionMixedMode);
        case QUARN_USER_MODE_UDP_ONLY:
            return QuarnConnection_TypeName(QuarnConnectionUdpOnly);
        case QUARN_USER_MODE_LEGACY:
            return QuarnConnection_TypeName(QuarnConnectionLegacy);
        default:
            return "unknown";
    }
}

void QuarnSocketGetParams(AsyncSocket* asock, QuarnSetupRead* read, QuarnSetupFn completion,
                          void* clientData) {
    // The completion can run, and close the socket, before this function is done with `asock`, so
    // the scope covers the whole call.
    AsyncSocketScope hold(asock);
    AsyncSocketLog(asock, LOG_LEVEL_INFO, "Get Quarn Setup Params\n");
    // Stored before the receive is posted, since Finish reads both and may run before this call
    // returns.
    read->completion = completion;
    read->clientData = clientData;
    if (AsyncSocket_Recv(asock, read->length, sizeof read->length, QuarnSocketGetParamsLengthCb,
                         read) != ASOCKERR_SUCCESS) {
        Finish(asock, read, false);
        return;
    }
    AsyncSocketLog(asock, LOG_LEVEL_INFO, "Called Recv to start getting setup data\n");
}

bool QuarnSocketGetTLVValue(std::span<const uint8_t> block, uint8_t type,
                            std::span<const uint8_t>* value) {
    Log("Get Value for Type %d\n", type);
    return Find(block, 0, type, value);
}

bool QuarnSocketGetMinorTLVValue(std::span<const uint8_t> block, uint8_t type,
                                 std::span<const uint8_t>* value) {
    Log("Get Value for Minor TLV Type %d\n", type);
    return Find(block, TypeMinor, type, value);
}

bool QuarnSocketGetMinorTLVByte(std::span<const uint8_t> block, uint8_t type, uint8_t* value) {
    return GetNumber(block, type, value, "incorrect bytes %d to extract byte value\n");
}

bool QuarnSocketGetMinorTLVShort(std::span<const uint8_t> block, uint8_t type, uint16_t* value) {
    return GetNumber(block, type, value, "incorrect bytes %d to extract short value\n");
}

bool QuarnSocketGetMinorTLVInt(std::span<const uint8_t> block, uint8_t type, uint32_t* value) {
    return GetNumber(block, type, value, "incorrect bytes %d to extract int value\n");
}

bool QuarnSocketGetMinorTLVString(std::span<const uint8_t> block, uint8_t type,
                                  std::span<char> buffer, uint8_t* length) {
    // Stays empty when nothing is found, so the lines below then give a length of 0 and copy
    // nothing. A minor length is one byte on the wire, so the cast loses nothing. A value of 4
    // bytes and a buffer of 2 give two bytes and a length of 4, by which the caller can tell that
    // it was clipped.
    std::span<const uint8_t> value;
    const bool found = QuarnSocketGetMinorTLVValue(block, type, &value);
    if (!found) {
        Warning("Could not find minor type %d.\n", type);
    }
    *length = static_cast<uint8_t>(value.size());
    std::copy_n(value.begin(), std::min(value.size(), buffer.size()), buffer.begin());
    return found;
}

// ---- Building a block ------------------------------------------------------------------------

void QuarnTLV_SetMajor(QuarnTLVElement* element, uint8_t type, const void* value, uint16_t length) {
    *element = {static_cast<uint8_t>((element->type & TypeCarried) | (type & TypeNumber)), length,
                static_cast<const uint8_t*>(value)};
}

bool QuarnTLV_SetMinor(QuarnTLVElement* element, uint8_t type, const void* value, size_t length) {
    if (length > kMaxMinorLength) {
        return false;
    }
    QuarnTLV_SetMajor(element, type, value, static_cast<uint16_t>(length));
    // Has to follow QuarnTLV_SetMajor, which keeps only the 0x60 bits of the old type and so
    // clears this one. With 0x20 carried and type 5 the result is 0xA5.
    element->type |= TypeMinor;
    return true;
}

size_t QuarnTLV_EncodeByte(std::span<uint8_t> buffer, uint8_t value) {
    return PutNumber(buffer, value);
}

size_t QuarnTLV_EncodeShort(std::span<uint8_t> buffer, uint16_t value) {
    return PutNumber(buffer, value);
}

size_t QuarnTLV_EncodeInt(std::span<uint8_t> buffer, uint32_t value) {
    return PutNumber(buffer, value);
}

size_t QuarnTLV_EncodeString(std::span<uint8_t> buffer, std::string_view text) {
    // Text that is too long is refused whole, never shortened.
    if (text.size() > std::min(buffer.size(), kMaxMinorLength)) {
        return 0;
    }
    std::copy(text.begin(), text.end(), buffer.begin());
    return text.size();
}

std::vector<uint8_t> QuarnTLV_Build(std::span<const QuarnTLVElement> elements) {
    // Room for the length in front, which is known only after the loop.
    std::vector<uint8_t> block(sizeof(uint32_t));
    for (const QuarnTLVElement& element : elements) {
        uint8_t header[kMajorHeader] = {element.type};
        const size_t size = HeaderSize(element.type);
        // Two bytes of length for a major element, one for a minor one.
        StoreBigEndian(&header[1], element.length, size - 1);
        block.insert(block.end(), header, header + size);
        // An element of length 0 adds its header alone, so its value may be null.
        block.insert(block.end(), element.value, element.value + element.length);
    }
    // Doesn't count its own four bytes. A major value of 3 bytes and a minor one of 4 give 3 + 3 +
    // 2 + 4 = 12.
    StoreBigEndian(block.data(), static_cast<uint32_t>(block.size() - sizeof(uint32_t)));
    return block;
}

bool QuarnTLV_MinorValuesSize(std::span<const QuarnTLVDataType> types, bool withHeaders,
                              size_t* size) {
    *size = withHeaders ? kMinorHeader * types.size() : 0;
    // Text counts with its full 255 bytes, as its real length isn't known here. One of each type
    // with headers comes to 8 + 1 + 2 + 4 + 255 = 270.
    for (const QuarnTLVDataType type : types) {
        switch (type) {
            case QUARN_TLV_BYTE:
                *size += sizeof(uint8_t);
                break;
            case QUARN_TLV_SHORT:
                *size += sizeof(uint16_t);
                break;
            case QUARN_TLV_INT:
                *size += sizeof(uint32_t);
                break;
            case QUARN_TLV_STRING:
                *size += kMaxMinorLength;
                break;
            // Drops the partial sum, so that a failure doesn't leave a size that looks usable.
            default:
                *size = 0;
                return false;
        }
    }
    return true;
}
