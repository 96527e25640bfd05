// Blocks under symmetric keys.
//
// A context keeps the expanded key, so an operation only sets its initialisation vector.
#include <algorithm>

#include "lib/crypto/cryptoInt.h"
#include "lib/log/log.h"

namespace {

constexpr size_t kMaxPiece = 1 << 30;  // the library counts in int

// Sets up everything but the initialisation vector, which CryptWithContext sets for each
// operation. Returns null on failure and leaves it to Crypt to log the library's errors.
EVP_CIPHER_CTX* NewContext(const CryptoKey* key, CryptoMode mode, CryptoDirection direction) {
    CryptoInitLibrary();
    EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_newFn();
    // A cipher with a shorter key than the whole takes the first bytes.
    if (EVP_CipherInit_exFn(context, (*key->cipher->modes[mode])(), nullptr, key->bytes.data(),
                            nullptr, direction == CryptoDirection::Encrypt) != 1 ||
        EVP_CIPHER_CTX_set_paddingFn(context, 0) != 1) {
        EVP_CIPHER_CTX_freeFn(context);
        return nullptr;
    }
    return context;
}

bool CryptWithContext(EVP_CIPHER_CTX* context, const uint8_t* iv, const uint8_t* input,
                      uint8_t* output, size_t length) {
    // Null for cipher and key and -1 for the direction keep what NewContext set, so the key isn't
    // expanded again. Without a new vector, a reused CBC context would go on from the last block
    // of the previous operation. ECB has no vector and skips this.
    if (iv != nullptr && EVP_CipherInit_exFn(context, nullptr, nullptr, nullptr, iv, -1) != 1) {
        return false;
    }
    for (size_t done = 0; done < length;) {
        const int piece = static_cast<int>(std::min(length - done, kMaxPiece));
        int written = 0;
        // With padding off, whole blocks come out at once. Another count means that the output
        // isn't complete.
        if (EVP_CipherUpdateFn(context, output + done, &written, input + done, piece) != 1 ||
            written != piece) {
            return false;
        }
        done += piece;
    }
    return true;
}

// `length` is a number of whole blocks, and not 0.
CryptoError Crypt(const CryptoKey* key, CryptoMode mode, CryptoDirection direction,
                  const uint8_t* iv, const uint8_t* input, uint8_t* output, size_t length) {
    // A null entry means that the cipher doesn't have this mode.
    if (key->cipher->modes[mode] == nullptr) {
        return CryptoError::InvalidOperation;
    }
    // Each mode and direction of a key has one place for an unused context. The exchange takes it
    // out, so a second thread finds null and makes its own, and no context serves two threads at
    // once. Acquire pairs with the release below: the taker sees the context as its last user left
    // it.
    std::atomic<EVP_CIPHER_CTX*>& idle = key->contexts[mode][static_cast<int>(direction)];
    EVP_CIPHER_CTX* context = idle.exchange(nullptr, std::memory_order_acquire);
    if (context == nullptr) {
        context = NewContext(key, mode, direction);
    }
    // A context that failed may be halfway through an operation, so it is freed and not put back.
    // Freeing null does nothing.
    if (context == nullptr || !CryptWithContext(context, iv, input, output, length)) {
        SSLPrintErrors(LOG_LEVEL_INFO);
        EVP_CIPHER_CTX_freeFn(context);
        return CryptoError::Failed;
    }
    // Two threads that both found the place empty return with a context each: the second gets the
    // first one's in exchange and frees it, so at most one stays here.
    context = idle.exchange(context, std::memory_order_acq_rel);
    if (context != nullptr) [[unlikely]] {
        EVP_CIPHER_CTX_freeFn(context);
    }
    return CryptoError::Success;
}

// Does the checks that CBC and XTS share. A wrong vector size or length is logged and fills the
// output with zeros: with blocks of 16 bytes, a length of 20 clears 20 bytes and returns
// BufferSize.
CryptoError CryptChained(const char* name, const CryptoKey* key, CryptoMode mode,
                         CryptoDirection direction, std::span<const uint8_t> iv,
                         const uint8_t* input, uint8_t* output, size_t length) {
    if (key->cipher->type != CryptoCipherType::Symmetric) {
        return CryptoError::InvalidOperation;
    }
    const size_t blockSize = key->cipher->blockSize;
    if (iv.size() != blockSize) {
        Log("%s: wrong IV size (expected %zu bytes, got %zu)\n", name, blockSize, iv.size());
    } else if (length % blockSize != 0) {
        Log("%s: text size (%zu bytes) not a multiple of block size (%zu bytes)\n", name, length,
            blockSize);
    } else {
        // Crypt needs at least one block, so an empty text succeeds here without it. The vector is
        // checked before that: one of the wrong size fails even at length 0.
        return length == 0 ? CryptoError::Success
                           : Crypt(key, mode, direction, iv.data(), input, output, length);
    }
    if (output != nullptr) {
        memset(output, 0, length);
    }
    return CryptoError::BufferSize;
}

// Takes exactly one block or nothing. Unlike CryptChained, it neither logs a wrong length nor
// touches the output then.
CryptoError CryptOneBlock(const CryptoKey* key, CryptoDirection direction, const uint8_t* input,
                          uint8_t* output, size_t length) {
    if (key->cipher->type != CryptoCipherType::Symmetric) {
        return CryptoError::InvalidOperation;
    }
    if (length == 0) {
        return CryptoError::Success;
    }
    if (length != key->cipher->blockSize) {
        return CryptoError::BufferSize;
    }
    return Crypt(key, CRYPTO_ECB, direction, nullptr, input, output, length);
}

}  // namespace

// The CBC and XTS calls differ only in mode and direction; `__func__` puts the name of the public
// call into the log.
CryptoError CryptoKey_CBCEncrypt(const CryptoKey* key, std::span<const uint8_t> iv,
                                 const uint8_t* input, uint8_t* output, size_t length) {
    return CryptChained(__func__, key, CRYPTO_CBC, CryptoDirection::Encrypt, iv, input, output,
                        length);
}

CryptoError CryptoKey_CBCDecrypt(const CryptoKey* key, std::span<const uint8_t> iv,
                                 const uint8_t* input, uint8_t* output, size_t length) {
    return CryptChained(__func__, key, CRYPTO_CBC, CryptoDirection::Decrypt, iv, input, output,
                        length);
}

CryptoError CryptoKey_XTSEncrypt(const CryptoKey* key, std::span<const uint8_t> tweak,
                                 const uint8_t* input, uint8_t* output, size_t length) {
    return CryptChained(__func__, key, CRYPTO_XTS, CryptoDirection::Encrypt, tweak, input, output,
                        length);
}

CryptoError CryptoKey_XTSDecrypt(const CryptoKey* key, std::span<const uint8_t> tweak,
                                 const uint8_t* input, uint8_t* output, size_t length) {
    return CryptChained(__func__, key, CRYPTO_XTS, CryptoDirection::Decrypt, tweak, input, output,
                        length);
}

CryptoError CryptoKey_ECBEncrypt(const CryptoKey* key, const uint8_t* input, uint8_t* output,
                                 size_t length) {
    return CryptOneBlock(key, CryptoDirection::Encrypt, input, output, length);
}

CryptoError CryptoKey_ECBDecrypt(const CryptoKey* key, const uint8_t* input, uint8_t* output,
                                 size_t length) {
    return CryptOneBlock(key, CryptoDirection::Decrypt, input, output, length);
}
