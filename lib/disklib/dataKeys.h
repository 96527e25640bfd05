// The keys of encrypted disks.
//
// Sectors are encrypted with data keys, each known by a key id. A link's descriptor carries the
// data keys of the link and of its ancestors in a key safe, as a dictionary numbered from 1:
//
//     dataKey1.keyID    eight hexadecimal digits
//     dataKey1.key      the exported key
//     dataKey1.iv       the initialisation vector, in Base64
//
// The descriptor itself may be encrypted too, with a key from a second key safe.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "lib/crypto/cryptoDataKey.h"
#include "lib/disklib/diskLibError.h"
#include "lib/keyLocator/keySafe.h"

// A value; it belongs to one operation at a time.
struct DiskLibKeyTable {
    struct Entry {
        uint32_t keyId;
        std::shared_ptr<CryptoDataKey> key;
    };
    std::vector<Entry> entries;  // newest first
};

// An id that is there already keeps its key.
void DiskLibKeyTable_Add(DiskLibKeyTable* table, uint32_t keyId,
                         const std::shared_ptr<CryptoDataKey>& key);
std::shared_ptr<CryptoDataKey> DiskLibKeyTable_Find(const DiskLibKeyTable& table, uint32_t keyId);
// Adds the keys of a dictionary and returns their number. Unusable entries are skipped.
uint32_t DiskLibKeyTable_Import(DiskLibKeyTable* table, std::string_view dictionary);
// A key safe with the table's keys, for the users of the ring. NOKEY when it has none.
[[nodiscard]] DiskLibError DiskLibKeyTable_Seal(const KeySafeUserRing& ring,
                                                const DiskLibKeyTable& table, KeySafe* safe);

// An unlocked key safe with a new key, for a descriptor.
[[nodiscard]] DiskLibError DiskLibNewKeySafeFromUserRing(const KeySafeUserRing& ring,
                                                         KeySafe* safe);

// How a new disk is encrypted.
struct DiskLibCreateCryptoParam {
    bool enabled = false;
    const CryptoCipher* cipher = nullptr;  // of a new data key; null: what suits the ring
    KeySafeUserRing keyRing;               // who may open the disk
    DiskLibKeyTable keyTable;              // data keys that are known already
    uint32_t keyId = 0;                    // the one of them to use; 0: a new one
};

[[nodiscard]] DiskLibError DiskLibCreateCryptoParam_SetCipherByName(DiskLibCreateCryptoParam* param,
                                                                    std::string_view name);

// The key that encrypts a new link; null when it isn't encrypted. A new key enters the parameters'
// table, and its id becomes theirs.
[[nodiscard]] DiskLibError DiskLinkGetCreateDataKey(DiskLibCreateCryptoParam* param,
                                                    std::shared_ptr<CryptoDataKey>* key);
