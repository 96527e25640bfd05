// The header of a message between source and destination: see qev/migrate/migrateHosted.h.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

enum MigrateMessage : uint32_t {
    MIGRATE_INIT = 0,
    MIGRATE_SAVE_END = 1,
    MIGRATE_PRECOPY_START = 2,  // 32 bytes: the number of guest pages, in the first 8
    MIGRATE_PRECOPY_END = 3,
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
