#include "management/migrate/migrateWire.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "lib/crypto/cryptoKeyedHash.h"

namespace {

constexpr size_t kTypeAt = 0;
constexpr size_t kVersionAt = 4;
constexpr size_t kOffsetAt = 16;
constexpr size_t kLengthAt = 24;
constexpr size_t kReplyLengthAt = 28;
constexpr size_t kAddressAt = 32;
constexpr size_t kMigrationIdAt = 40;
constexpr size_t kWorldIdAt = 48;

// Calls `move` with each field and its place.
template <typename Header, typename Move>
void ForEachField(Header& header, Move move) {
    move(kTypeAt, header.type);
    move(kVersionAt, header.version);
    move(kOffsetAt, header.offset);
    move(kLengthAt, header.length);
    move(kReplyLengthAt, header.replyLength);
    move(kAddressAt, header.address);
    move(kMigrationIdAt, header.migrationId);
    move(kWorldIdAt, header.worldId);
}

}  // namespace

const char* MigrateMessage_Name(uint32_t type) {
    constexpr const char* kNames[] = {
        "INIT",           "SAVE_END",    "PRECOPY_START", "PRECOPY_END", "WRITE_DATA",
        "WRITE_PAGE",     "READ_PAGE",   "RESTORE_START", "RESTORE_END", "SEND_PAGES",
        "ALL_PAGES_SENT", "GET_CHKSUMS", "LAST",
    };
    static_assert(std::size(kNames) == MIGRATE_LAST + 1);
    return kNames[std::min<uint32_t>(type, MIGRATE_LAST)];
}

MigrateHeaderBytes MigrateHeader_Encode(const MigrateHeader& header) {
    MigrateHeaderBytes bytes = {};
    ForEachField(header,
                 [&](size_t at, const auto& field) { memcpy(&bytes[at], &field, sizeof field); });
    return bytes;
}

MigrateHeader MigrateHeader_Decode(const MigrateHeaderBytes& bytes) {
    MigrateHeader header;
    ForEachField(header, [&](size_t at, auto& field) { memcpy(&field, &bytes[at], sizeof field); });
    return header;
}

std::optional<MigrateProof> MigrateProof_Make(MigrateSide side, std::string_view secret,
                                              uint64_t migrationId, const MigrateHello& hello,
                                              std::span<const uint8_t> destinationRandom) {
    const CryptoKeyedHash* hash = nullptr;
    if (CryptoKeyedHash_FromString("HMAC-SHA-256", &hash) != CryptoError::Success) {
        return std::nullopt;
    }
    std::array<uint8_t, 1 + sizeof migrationId> head = {static_cast<uint8_t>(side)};
    memcpy(&head[1], &migrationId, sizeof migrationId);
    const std::span<const uint8_t> pieces[] = {head, hello, destinationRandom};
    const std::span key(reinterpret_cast<const uint8_t*>(secret.data()), secret.size());
    MigrateProof proof;
    return CryptoKeyedHash_ComputeIov(hash, key, pieces, proof) == CryptoError::Success
               ? std::optional(proof)
               : std::nullopt;
}
