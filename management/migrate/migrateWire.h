// The header of a message between source and destination: see management/migrate/migrateHosted.h.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

enum MigrateMessage : uint32_t {
    MIGRATE_INIT = 0,
    MIGRATE_SAVE_END = 1,
    MIGRATE_PRECOPY_START = 2,  // MigrateHello; the answer has data, too
    MIGRATE_PRECOPY_END = 3,    // the source's proof, 32 bytes
    MIGRATE_WRITE_DATA = 4,
    MIGRATE_WRITE_PAGE = 5,  // data of less than a page stands for a page of zeros
    MIGRATE_READ_PAGE = 6,   // from here on unknown here, but for the next two
    MIGRATE_RESTORE_START = 7,
    MIGRATE_RESTORE_END = 8,
    MIGRATE_SEND_PAGES = 9,
    MIGRATE_ALL_PAGES_SENT = 10,
    MIGRATE_GET_CHKSUMS = 11,
    MIGRATE_LAST = 12,
};
// For the log. Any number.
const char* MigrateMessage_Name(uint32_t type);

inline constexpr uint32_t kMigrateVersion = 0x00020000;
inline constexpr uint32_t kMigrateMajorShift = 16;

struct MigrateHeader {
    uint32_t type = MIGRATE_LAST;
    uint32_t version = kMigrateVersion;
    uint64_t offset = 0;
    uint32_t length = 0;
    uint32_t replyLength = 0;
    uint32_t address = 0;
    uint64_t migrationId = 0;
    uint32_t worldId = 0;
};

inline constexpr size_t kMigrateHeaderBytes = 80;
using MigrateHeaderBytes = std::array<uint8_t, kMigrateHeaderBytes>;
MigrateHeaderBytes MigrateHeader_Encode(const MigrateHeader& header);
MigrateHeader MigrateHeader_Decode(const MigrateHeaderBytes& bytes);

// How the two sides get to know each other. Neither sends anything of a machine, nor takes it,
// before the other has proved that it knows the migration's secret.
//
//     PRECOPY_START   0  8   number of guest pages
//                     8  24  random bytes of the source
//     its answer      0  24  random bytes of the destination
//                     24 32  the destination's proof
//     PRECOPY_END     0  32  the source's proof
//
// A proof is the HMAC-SHA-256, under the secret, of the side's letter ("S" or "D"), the migration's
// id, and the 32 bytes of PRECOPY_START and the 24 of the answer.
inline constexpr size_t kMigrateRandomBytes = 24;
inline constexpr size_t kMigrateProofBytes = 32;
using MigrateRandom = std::array<uint8_t, kMigrateRandomBytes>;
using MigrateProof = std::array<uint8_t, kMigrateProofBytes>;
using MigrateHello = std::array<uint8_t, sizeof(uint64_t) + kMigrateRandomBytes>;
using MigrateHelloAnswer = std::array<uint8_t, kMigrateRandomBytes + kMigrateProofBytes>;

enum class MigrateSide : uint8_t { Source = 'S', Destination = 'D' };
// Empty when the cryptographic library fails.
std::optional<MigrateProof> MigrateProof_Make(MigrateSide side, std::string_view secret,
                                              uint64_t migrationId, const MigrateHello& hello,
                                              std::span<const uint8_t> destinationRandom);
