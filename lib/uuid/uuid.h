// The 128-bit names of virtual machines, disks, devices and hosts.
//
// The bytes are stored, printed and parsed in one order. Configuration files carry the spaced
// form, "56 4d 00 11 22 33 44 55-66 77 88 99 aa bb cc dd"; other programs know the form of
// RFC 4122, "564d0011-2233-4455-6677-8899aabbccdd".
//
// All calls are thread-safe. Random bytes come from the host's secure source; the process ends when
// that fails.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

using UUID = std::array<uint8_t, 16>;

// A UUID as EFI stores it: numbers in the processor's byte order.
struct EFIGuid {
    uint32_t data1;
    uint16_t data2;
    uint16_t data3;
    uint8_t data4[8];

    bool operator==(const EFIGuid&) const = default;
};

// Told by the first byte; the numbers are passed on by callers.
enum class UUIDKind : int {
    Location = 0,  // "VM": made from where a file is
    Random = 1,    // "R"
    B = 2,         // "B" and a byte of its maker's choice
    P = 3,         // "P", the same
    Other = 4,
};
UUIDKind UUID_GetKind(const UUID& uuid);
// True for kinds B and P with this second byte.
bool UUID_MatchesKind(const UUID& uuid, uint8_t second);

// Text

std::string UUID_FormatSpaced(const UUID& uuid);
std::optional<UUID> UUID_ParseSpaced(const std::string& text);
// Empty when the text isn't in the spaced form.
std::optional<std::string> UUID_SpacedToRFC4122(const std::string& spaced);
std::optional<EFIGuid> UUID_ParseGuid(const std::string& rfc4122);

// New ones

std::string UUID_CreateRandom();  // in the spaced form, as the next two
// `second` counts for kinds B and P only. There are no random ones of kind Other.
std::string UUID_CreateRandomOfKind(uint8_t second, UUIDKind kind);
// The same for the same file on the same host, another one for a copy elsewhere: how a machine
// notices that it was moved or copied.
std::string UUID_CreateLocation(const std::string& path);
// What to store for a file at `path` whose location was `stored`: the same, or a new one where the
// old one was made from the host's network address or name, which change. Empty when the file was
// elsewhere. May ask the host's name servers.
std::optional<UUID> UUID_RenewLocation(const UUID& stored, const std::string& path);
UUID UUID_CreateRandomRFC4122V4();
EFIGuid UUID_CreateRandomEFI();

// This host's own: its firmware's, which only root can read, else made from the id of its
// installation, else from its network address or name. Text, mostly in the spaced form. The first
// call reads the firmware's tables and logs how it went.
std::string UUID_GetHostUUID();
