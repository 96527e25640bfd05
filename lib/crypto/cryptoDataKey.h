// Data keys: what encrypts the sectors of disks, and records of any length in them.
//
// A data key is a symmetric key together with an initialisation vector. It never changes, and any
// number of threads may use it at the same time. Whoever needs it keeps a copy of the shared_ptr.
//
// Sectors keep their size and aren't authenticated. With an XTS cipher the sector number is the
// tweak; otherwise each sector is CBC with a vector of its own, made of the data key's and the
// sector number.
//
// A record is a payload with room behind it:
//
//     offset    length
//     0         payload, and zeros up to a whole number of cipher blocks; encrypted with CBC
//     padded    one block: the record's own random initialisation vector
//     + block   20: HMAC-SHA-1 of the record number (8 bytes, little-endian), everything before it,
//               and the caller's extra data
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "lib/crypto/cryptoCipher.h"
#include "lib/crypto/cryptoError.h"
#include "lib/crypto/cryptoKey.h"
#include "lib/misc/secret.h"

struct CryptoDataKey;

constexpr size_t CRYPTO_SECTOR_SIZE = 512;

// Keeps a clone of the key and a copy of the vector. Null when the key isn't symmetric or can't be
// cloned, or the vector is shorter than a cipher block.
std::shared_ptr<CryptoDataKey> CryptoDataKey_Create(const CryptoKey* key,
                                                    std::span<const uint8_t> iv);
// Random key and vector. Failed when the cipher isn't symmetric.
CryptoError CryptoDataKey_Generate(const CryptoCipher* cipher,
                                   std::shared_ptr<CryptoDataKey>* dataKey);

const CryptoKey* CryptoDataKey_GetKey(const CryptoDataKey* dataKey);
std::span<const uint8_t> CryptoDataKey_GetIV(const CryptoDataKey* dataKey);
const CryptoCipher* CryptoDataKey_GetCipher(const CryptoDataKey* dataKey);

// One sector of CRYPTO_SECTOR_SIZE bytes. The output may be the input.
CryptoError CryptoDataKey_CryptSector(CryptoDirection direction, const CryptoDataKey* dataKey,
                                      uint64_t sector, const uint8_t* input, uint8_t* output);

// The room that a record needs behind its payload, and the most that any payload needs.
size_t CryptoDataKey_GetRecordOverhead(const CryptoDataKey* dataKey, size_t payloadLength);
size_t CryptoDataKey_GetMaxRecordOverhead(const CryptoDataKey* dataKey);

// In place. `record` is the payload and exactly its overhead, else BufferSize. `extra` may be
// empty.
CryptoError CryptoDataKey_EncryptRecord(const CryptoDataKey* dataKey, uint64_t recordNumber,
                                        std::span<uint8_t> record, size_t payloadLength,
                                        std::span<const uint8_t> extra);
// Failed when the record isn't the one that was written under this number with this extra data.
CryptoError CryptoDataKey_DecryptRecord(const CryptoDataKey* dataKey, uint64_t recordNumber,
                                        std::span<uint8_t> record, size_t payloadLength,
                                        std::span<const uint8_t> extra);

// Data kept encrypted in memory while nobody needs it, under a key of its own.
struct CryptoSealedBuffer {
    SecretBytes sealed;
    std::unique_ptr<CryptoKey> key;
};
[[nodiscard]] bool CryptoSealedBuffer_Seal(std::span<const uint8_t> data,
                                           CryptoSealedBuffer* buffer);
// Empty when nothing is sealed.
std::optional<SecretBytes> CryptoSealedBuffer_Unseal(const CryptoSealedBuffer& buffer);
