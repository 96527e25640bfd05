#include "lib/uuid/uuid.h"

#include "lib/misc/random.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <tuple>

namespace {

UUID CreateRandom(const char* function) {
    UUID uuid;
    if (!Random_Crypto(uuid.size(), uuid.data())) {
        Panic("%s: Failure!\n", function);
    }
    return uuid;
}

UUID CreateRandomV4(const char* function) {
    UUID uuid = CreateRandom(function);
    uuid[6] = static_cast<uint8_t>((uuid[6] & 0x0F) | 0x40);  // version
    uuid[8] = static_cast<uint8_t>((uuid[8] & 0x3F) | 0x80);  // variant
    return uuid;
}

// `format` takes the 16 bytes.
std::string Format(const char* format, const UUID& uuid) {
    return std::apply([format](auto... bytes) { return Str_AsprintfOrPanic(format, bytes...); },
                      uuid);
}

}  // namespace

UUIDKind UUID_GetKind(const UUID& uuid) {
    switch (uuid[0]) {
        case 'V':
            return uuid[1] == 'M' ? UUIDKind::Location : UUIDKind::Other;
        case 'R':
            return UUIDKind::Random;
        case 'B':
            return UUIDKind::B;
        case 'P':
            return UUIDKind::P;
        default:
            return UUIDKind::Other;
    }
}

bool UUID_MatchesKind(const UUID& uuid, uint8_t second) {
    const UUIDKind kind = UUID_GetKind(uuid);
    return (kind == UUIDKind::B || kind == UUIDKind::P) && uuid[1] == second;
}

std::string UUID_FormatSpaced(const UUID& uuid) {
    return Format("%02x %02x %02x %02x %02x %02x %02x %02x-%02x %02x %02x %02x %02x %02x %02x %02x",
                  uuid);
}

std::optional<UUID> UUID_ParseSpaced(const std::string& text) {
    unsigned bytes[16];
    char excess;
    if (sscanf(text.c_str(), "%x %x %x %x %x %x %x %x-%x %x %x %x %x %x %x %x %c", &bytes[0],
               &bytes[1], &bytes[2], &bytes[3], &bytes[4], &bytes[5], &bytes[6], &bytes[7],
               &bytes[8], &bytes[9], &bytes[10], &bytes[11], &bytes[12], &bytes[13], &bytes[14],
               &bytes[15], &excess) != 16 ||
        std::ranges::any_of(bytes, [](unsigned byte) { return byte > 0xFF; })) {
        return {};
    }
    UUID uuid;
    std::ranges::copy(bytes, uuid.begin());
    return uuid;
}

std::optional<std::string> UUID_SpacedToRFC4122(const std::string& spaced) {
    const std::optional<UUID> uuid = UUID_ParseSpaced(spaced);
    if (!uuid) {
        return {};
    }
    return Format("%02x%02x%02x%02x-%02x%02x-%02x%02x-%02x%02x-%02x%02x%02x%02x%02x%02x", *uuid);
}

std::optional<EFIGuid> UUID_ParseGuid(const std::string& rfc4122) {
    EFIGuid guid;
    uint8_t* data4 = guid.data4;
    if (rfc4122.size() < 36 ||
        sscanf(rfc4122.c_str(), "%8x-%4hx-%4hx", &guid.data1, &guid.data2, &guid.data3) != 3 ||
        sscanf(rfc4122.c_str() + 18, "-%2hhx%2hhx-%2hhx%2hhx%2hhx%2hhx%2hhx%2hhx", &data4[0],
               &data4[1], &data4[2], &data4[3], &data4[4], &data4[5], &data4[6], &data4[7]) != 8) {
        return {};
    }
    return guid;
}

std::string UUID_CreateRandom() { return UUID_CreateRandomOfKind(0, UUIDKind::Random); }

std::string UUID_CreateRandomOfKind(uint8_t second, UUIDKind kind) {
    UUID uuid = CreateRandom("UUIDCreateRandom");
    switch (kind) {
        case UUIDKind::Location:
            uuid[0] = 'V';
            uuid[1] = 'M';
            break;
        case UUIDKind::Random:
            uuid[0] = 'R';
            break;
        case UUIDKind::B:
            uuid[0] = 'B';
            uuid[1] = second;
            break;
        case UUIDKind::P:
            uuid[0] = 'P';
            uuid[1] = second;
            break;
        default:
            NOT_REACHED();
    }
    return UUID_FormatSpaced(uuid);
}

UUID UUID_CreateRandomRFC4122V4() { return CreateRandomV4("UUID_CreateRandomRFC4122V4"); }

EFIGuid UUID_CreateRandomEFI() {
    const UUID uuid = CreateRandomV4("UUID_CreateRandomEFI");
    EFIGuid guid;
    static_assert(sizeof guid == sizeof uuid);
    memcpy(&guid, uuid.data(), sizeof guid);
    guid.data1 = __builtin_bswap32(guid.data1);
    guid.data2 = __builtin_bswap16(guid.data2);
    guid.data3 = __builtin_bswap16(guid.data3);
    return guid;
}
