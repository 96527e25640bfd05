// Keyed hashes.
#include "lib/crypto/cryptoKeyedHash.h"

#include "lib/crypto/cryptoInt.h"
#include "lib/log/log.h"

// outputSize must not exceed what the hash puts out, since End copies that many bytes of it.
struct CryptoKeyedHash {
    const char* name;
    size_t outputSize;  // the first bytes of the hash's output
    const CryptoHash* hash;
};

// Owns the context, which the deleter below frees. keyedHash points into the constant table and
// isn't owned.
struct CryptoKeyedHashState {
    const CryptoKeyedHash* keyedHash;
    HMAC_CTX* context;
};

namespace {

// Room for the longest hash in the table, SHA-256. The library isn't told the size of End's
// buffer, so a longer hash needs a larger value here.
constexpr size_t kMaxHashSize = 32;

// Callers hold pointers to these entries, and CryptoKeyedHash_HMAC_SHA_1 takes the first by its
// index, so that one has to stay in front.
constexpr CryptoKeyedHash kKeyedHashes[] = {
    {"HMAC-SHA-1", 20, &cryptoHashSHA1},
    {"HMAC-SHA-1-128", 16, &cryptoHashSHA1},
    {"HMAC-SHA-256", 32, &cryptoHashSHA256},
};

}  // namespace

const CryptoKeyedHash* const CryptoKeyedHash_HMAC_SHA_1 = &kKeyedHashes[0];

CryptoError CryptoKeyedHash_FromString(std::string_view name, const CryptoKeyedHash** keyedHash) {
    for (const CryptoKeyedHash& candidate : kKeyedHashes) {
        if (name == candidate.name) {
            *keyedHash = &candidate;
            return CryptoError::Success;
        }
    }
    *keyedHash = nullptr;
    return CryptoError::UnknownAlgorithm;
}

const char* CryptoKeyedHash_GetName(const CryptoKeyedHash* keyedHash) { return keyedHash->name; }
size_t CryptoKeyedHash_GetOutputSize(const CryptoKeyedHash* keyedHash) {
    return keyedHash->outputSize;
}

std::unique_ptr<CryptoKeyedHashState> CryptoKeyedHash_Begin(const CryptoKeyedHash* keyedHash,
                                                            std::span<const uint8_t> key) {
    CryptoInitLibrary();
    CryptoErrorScope errors;
    // Owned from here on, so the early return below frees the context too.
    std::unique_ptr<CryptoKeyedHashState> state(
        new CryptoKeyedHashState{keyedHash, HMAC_CTX_newFn()});
    // A null key would mean that of the last use.
    const void* keyBytes = key.empty() ? "" : static_cast<const void*>(key.data());
    const EVP_MD* digest = keyedHash->hash->digest();
    // The library takes the key's length as an int, which a longer key would overflow.
    if (digest == nullptr || key.size() > INT32_MAX ||
        HMAC_Init_exFn(state->context, keyBytes, static_cast<int>(key.size()), digest, nullptr) !=
            1) {
        return nullptr;
    }
    return state;
}

// An empty piece adds nothing to the MAC, so it succeeds without a call to the library.
CryptoError CryptoKeyedHash_Process(CryptoKeyedHashState* state, std::span<const uint8_t> data) {
    return data.empty() || HMAC_UpdateFn(state->context, data.data(), data.size()) == 1
               ? CryptoError::Success
               : CryptoError::Failed;
}

// Takes the state over, so it's gone afterwards even when the buffer has the wrong size; the
// caller then has to begin again.
CryptoError CryptoKeyedHash_End(std::unique_ptr<CryptoKeyedHashState> state,
                                std::span<uint8_t> mac) {
    const size_t size = state->keyedHash->outputSize;
    if (mac.size() != size) {
        Log("keyedHash outputs %zu bytes but buffer is %zu bytes\n", size, mac.size());
        return CryptoError::BufferSize;
    }
    uint8_t whole[kMaxHashSize];
    // The library writes the whole hash: 20 bytes for HMAC-SHA-1-128, whose `mac` holds 16. Hence
    // the detour through a buffer of our own.
    if (HMAC_FinalFn(state->context, whole, nullptr) != 1) {
        return CryptoError::Failed;
    }
    memcpy(mac.data(), whole, size);
    // A plain memset of a buffer that isn't read again could be optimised away.
    explicit_bzero(whole, sizeof whole);
    return CryptoError::Success;
}

void std::default_delete<CryptoKeyedHashState>::operator()(CryptoKeyedHashState* state) const {
    // The context goes first, as its pointer is in the state.
    HMAC_CTX_freeFn(state->context);
    delete state;
}

// Runs Begin, Process for each piece, then End. `mac` is written only when all of them succeed,
// and leaving early frees the state.
CryptoError CryptoKeyedHash_ComputeIov(const CryptoKeyedHash* keyedHash,
                                       std::span<const uint8_t> key,
                                       std::span<const std::span<const uint8_t>> pieces,
                                       std::span<uint8_t> mac) {
    std::unique_ptr<CryptoKeyedHashState> state = CryptoKeyedHash_Begin(keyedHash, key);
    if (state == nullptr) {
        return CryptoError::Failed;
    }
    for (std::span<const uint8_t> piece : pieces) {
        const CryptoError error = CryptoKeyedHash_Process(state.get(), piece);
        if (error != CryptoError::Success) {
            return error;
        }
    }
    return CryptoKeyedHash_End(std::move(state), mac);
}

CryptoError CryptoKeyedHash_Compute(const CryptoKeyedHash* keyedHash, std::span<const uint8_t> key,
                                    std::span<const uint8_t> data, std::span<uint8_t> mac) {
    // The parameter itself serves as an array of one piece; it outlives the call.
    return CryptoKeyedHash_ComputeIov(keyedHash, key, {&data, 1}, mac);
}

bool CryptoKeyedHash_Equal(std::span<const uint8_t> a, std::span<const uint8_t> b) {
    CryptoInitLibrary();
    // Lengths are compared first, as the comparison reads a.size() bytes of both. Only the
    // contents are compared in constant time; a different length returns at once. Two empty spans
    // are equal.
    return a.size() == b.size() && CRYPTO_memcmpFn(a.data(), b.data(), a.size()) == 0;
}
