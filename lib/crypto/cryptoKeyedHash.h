// Keyed hashes, which authenticate data: HMAC (RFC 2104) with SHA-1 or SHA-256.
//
//     "HMAC-SHA-1"      20 bytes
//     "HMAC-SHA-1-128"  16 bytes, the first of the former
//     "HMAC-SHA-256"    32 bytes
//
// A keyed hash is a constant of the process. A running one belongs to one thread at a time.
// Whoever checks a stored or received value compares it with CryptoKeyedHash_Equal.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "lib/crypto/cryptoError.h"

struct CryptoKeyedHash;
struct CryptoKeyedHashState;

template <>
struct std::default_delete<CryptoKeyedHashState> {
    void operator()(CryptoKeyedHashState* state) const;
};

extern const CryptoKeyedHash* const CryptoKeyedHash_HMAC_SHA_1;

// The exact name. UnknownAlgorithm otherwise, and `*keyedHash` is null.
CryptoError CryptoKeyedHash_FromString(std::string_view name, const CryptoKeyedHash** keyedHash);
const char* CryptoKeyedHash_GetName(const CryptoKeyedHash* keyedHash);
size_t CryptoKeyedHash_GetOutputSize(const CryptoKeyedHash* keyedHash);

// `mac` has exactly the output size, else BufferSize.
CryptoError CryptoKeyedHash_Compute(const CryptoKeyedHash* keyedHash, std::span<const uint8_t> key,
                                    std::span<const uint8_t> data, std::span<uint8_t> mac);
// Of the pieces, in order, as if they were one.
CryptoError CryptoKeyedHash_ComputeIov(const CryptoKeyedHash* keyedHash,
                                       std::span<const uint8_t> key,
                                       std::span<const std::span<const uint8_t>> pieces,
                                       std::span<uint8_t> mac);
// Takes the same time wherever the two differ.
bool CryptoKeyedHash_Equal(std::span<const uint8_t> a, std::span<const uint8_t> b);

// Piece by piece. Begin gives null when the library fails. Let the state go to abandon it.
std::unique_ptr<CryptoKeyedHashState> CryptoKeyedHash_Begin(const CryptoKeyedHash* keyedHash,
                                                            std::span<const uint8_t> key);
CryptoError CryptoKeyedHash_Process(CryptoKeyedHashState* state, std::span<const uint8_t> data);
CryptoError CryptoKeyedHash_End(std::unique_ptr<CryptoKeyedHashState> state,
                                std::span<uint8_t> mac);
