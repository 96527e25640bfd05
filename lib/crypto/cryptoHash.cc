// Hashes.
#include "lib/crypto/cryptoHash.h"

#include "lib/crypto/cryptoInt.h"
#include "lib/log/log.h"

// Owns the context but not the hash, which is kept so that the output size can be checked at the
// end.
struct CryptoHashState {
    const CryptoHash* hash;
    EVP_MD_CTX* context;
};

const CryptoHash cryptoHashSHA1 = {
    .name = "SHA-1",
    .blockSize = 64,
    .outputSize = 20,
    .digest = []() -> const EVP_MD* {
        // Fetched at the first call, not at program start, and by one thread even if several
        // arrive together. A null result is kept as well, so a failed fetch isn't tried again.
        static const EVP_MD* const digest = EVP_MD_fetchFn(nullptr, "SHA1", nullptr);
        return digest;
    },
};
const CryptoHash cryptoHashSHA256 = {
    .name = "SHA-256",
    .blockSize = 64,
    .outputSize = 32,
    .digest = []() -> const EVP_MD* {
        static const EVP_MD* const digest = EVP_MD_fetchFn(nullptr, "SHA256", nullptr);
        return digest;
    },
};

CryptoError CryptoHash_FromString(std::string_view name, const CryptoHash** hash) {
    for (const CryptoHash* candidate : {&cryptoHashSHA1, &cryptoHashSHA256}) {
        if (name == candidate->name) {
            *hash = candidate;
            return CryptoError::Success;
        }
    }
    *hash = nullptr;
    return CryptoError::UnknownAlgorithm;
}

const char* CryptoHash_GetName(const CryptoHash* hash) { return hash->name; }
size_t CryptoHash_GetBlockSize(const CryptoHash* hash) { return hash->blockSize; }
size_t CryptoHash_GetOutputSize(const CryptoHash* hash) { return hash->outputSize; }

std::unique_ptr<CryptoHashState> CryptoHash_Begin(const CryptoHash* hash) {
    // Comes before the error scope, whose constructor already calls into the library.
    CryptoInitLibrary();
    CryptoErrorScope errors;
    // The state owns the context from here on, so the early return below frees both.
    std::unique_ptr<CryptoHashState> state(new CryptoHashState{hash, EVP_MD_CTX_newFn()});
    const EVP_MD* digest = hash->digest();
    if (digest == nullptr || EVP_DigestInit_exFn(state->context, digest, nullptr) != 1) {
        return nullptr;
    }
    return state;
}

CryptoError CryptoHash_Process(CryptoHashState* state, std::span<const uint8_t> data) {
    // Empty data succeeds without a call to the library, as the pointer of an empty span may be
    // null.
    return data.empty() || EVP_DigestUpdateFn(state->context, data.data(), data.size()) == 1
               ? CryptoError::Success
               : CryptoError::Failed;
}

namespace {

CryptoError Finish(CryptoHashState* state, std::span<uint8_t> digest) {
    const size_t size = state->hash->outputSize;
    // The library's final call isn't told how large the buffer is, so the size has to be checked
    // first. A refused buffer is left untouched.
    if (digest.size() != size) {
        Log("hash outputs %zu bytes but buffer is %zu bytes\n", size, digest.size());
        return CryptoError::BufferSize;
    }
    return EVP_DigestFinal_exFn(state->context, digest.data(), nullptr) == 1 ? CryptoError::Success
                                                                             : CryptoError::Failed;
}

}  // namespace

CryptoError CryptoHash_End(std::unique_ptr<CryptoHashState> state, std::span<uint8_t> digest) {
    // The state was passed by value and is freed on return, whether this succeeds or not.
    return Finish(state.get(), digest);
}

CryptoError CryptoHash_ComputeNext(CryptoHashState* state, std::span<const uint8_t> data,
                                   std::span<uint8_t> digest) {
    // With a null digest the context starts over with the one that CryptoHash_Begin gave it.
    // Because the reset is at the start, it doesn't matter whether the call before finished,
    // failed halfway or was refused for its buffer size.
    if (EVP_DigestInit_exFn(state->context, nullptr, nullptr) != 1) {
        return CryptoError::Failed;
    }
    const CryptoError error = CryptoHash_Process(state, data);
    return error == CryptoError::Success ? Finish(state, digest) : error;
}

const CryptoHash* CryptoHashState_GetHash(const CryptoHashState* state) { return state->hash; }

void std::default_delete<CryptoHashState>::operator()(CryptoHashState* state) const {
    // The context goes first, since its only pointer is in the state. A unique_ptr doesn't call
    // this for null.
    EVP_MD_CTX_freeFn(state->context);
    delete state;
}

CryptoError CryptoHash_Compute(const CryptoHash* hash, std::span<const uint8_t> data,
                               std::span<uint8_t> digest) {
    std::unique_ptr<CryptoHashState> state = CryptoHash_Begin(hash);
    if (state == nullptr) {
        return CryptoError::Failed;
    }
    // Both ways out free the state: a failure here when `state` goes out of scope, success inside
    // CryptoHash_End.
    const CryptoError error = CryptoHash_Process(state.get(), data);
    return error == CryptoError::Success ? CryptoHash_End(std::move(state), digest) : error;
}
