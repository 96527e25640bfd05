// Hashes: "SHA-1", "SHA-256".
//
//     const CryptoHash* hash;
//     uint8_t digest[32];
//     if (CryptoHash_FromString("SHA-256", &hash) == CryptoError::Success &&
//         CryptoHash_Compute(hash, data, digest) == CryptoError::Success) {
//
// A hash is a constant of the process. A running hash belongs to one thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "lib/crypto/cryptoError.h"

struct CryptoHash;
struct CryptoHashState;

template <>
struct std::default_delete<CryptoHashState> {
    void operator()(CryptoHashState* state) const;
};

// The exact name. UnknownAlgorithm otherwise, and `*hash` is null.
CryptoError CryptoHash_FromString(std::string_view name, const CryptoHash** hash);
const char* CryptoHash_GetName(const CryptoHash* hash);
size_t CryptoHash_GetBlockSize(const CryptoHash* hash);
size_t CryptoHash_GetOutputSize(const CryptoHash* hash);

// `digest` has exactly the hash's output size, else BufferSize.
CryptoError CryptoHash_Compute(const CryptoHash* hash, std::span<const uint8_t> data,
                               std::span<uint8_t> digest);

// The same for many pieces of data in turn, which saves each the making of a state. The state is
// from CryptoHash_Begin, and is used for nothing else.
CryptoError CryptoHash_ComputeNext(CryptoHashState* state, std::span<const uint8_t> data,
                                   std::span<uint8_t> digest);

// Piece by piece. Begin gives null when the library fails. Let the state go to abandon it.
std::unique_ptr<CryptoHashState> CryptoHash_Begin(const CryptoHash* hash);
CryptoError CryptoHash_Process(CryptoHashState* state, std::span<const uint8_t> data);
CryptoError CryptoHash_End(std::unique_ptr<CryptoHashState> state, std::span<uint8_t> digest);
const CryptoHash* CryptoHashState_GetHash(const CryptoHashState* state);
