// Sectors and keyed hashes beside the library's own calls.
#include <benchmark/benchmark.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <cstring>

#include "lib/crypto/cryptoDataKey.h"
#include "lib/crypto/cryptoKeyedHash.h"

namespace {

// XTS with AES-256 takes two 32-byte keys, 64 bytes in all. The other ciphers read only as many
// bytes from the front as their key size asks for.
constexpr uint8_t kKey[64] = {1, 2, 3};
constexpr uint8_t kIV[16] = {4, 5, 6};

// Arguments: the cipher, and whether it encrypts.
constexpr const char* kCiphers[] = {"AES-128", "AES-256", "XTS-AES-256"};

// The key setup stays outside the timed loop. Each round works in place on the result of the round
// before, under the next sector number.
void BM_CryptSector(benchmark::State& state) {
    const CryptoCipher* cipher;
    std::unique_ptr<CryptoKey> key;
    if (CryptoCipher_FromString(kCiphers[state.range(0)], &cipher) != CryptoError::Success ||
        CryptoKey_Create(cipher, {kKey, CryptoCipher_GetKeySize(cipher)}, &key) !=
            CryptoError::Success) {
        state.SkipWithError("no key");
        return;
    }
    const auto dataKey = CryptoDataKey_Create(key.get(), kIV);
    const auto direction = static_cast<CryptoDirection>(state.range(1));
    uint8_t data[CRYPTO_SECTOR_SIZE] = {};
    uint64_t sector = 0;
    for (auto _ : state) {
        if (CryptoDataKey_CryptSector(direction, dataKey.get(), sector++, data, data) !=
            CryptoError::Success) {
            state.SkipWithError("failed");
        }
    }
    state.SetBytesProcessed(state.iterations() * CRYPTO_SECTOR_SIZE);
    state.SetLabel(kCiphers[state.range(0)]);
}
BENCHMARK(BM_CryptSector)->ArgsProduct({{0, 1, 2}, {0, 1}});

// The context keeps its key schedule between sectors, so the loop pays only for a new vector.
// Padding is off because whole sectors must come out as long as they went in.
EVP_CIPHER_CTX* KeptContext(const EVP_CIPHER* cipher, bool encrypt) {
    EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
    EVP_CipherInit_ex(context, cipher, nullptr, kKey, kIV, encrypt);
    EVP_CIPHER_CTX_set_padding(context, 0);
    return context;
}

void BM_EVPSector(benchmark::State& state) {
    const EVP_CIPHER* const kModes[] = {EVP_aes_128_cbc(), EVP_aes_256_cbc(), EVP_aes_256_xts()};
    // The CBC modes encrypt the sector number with this block cipher to get their vector. XTS
    // takes the number itself, hence the null.
    const EVP_CIPHER* const kBlocks[] = {EVP_aes_128_ecb(), EVP_aes_256_ecb(), nullptr};
    const EVP_CIPHER* block = kBlocks[state.range(0)];
    EVP_CIPHER_CTX* context = KeptContext(kModes[state.range(0)], state.range(1));
    // Vectors are encrypted even when the data is decrypted, since both directions need the same
    // vector.
    EVP_CIPHER_CTX* vectors = block ? KeptContext(block, true) : nullptr;
    uint8_t data[CRYPTO_SECTOR_SIZE] = {};
    uint64_t sector = 0;
    for (auto _ : state) {
        uint8_t vector[16] = {};
        int length;
        // The number fills the first 8 bytes in the host's byte order, and the other 8 stay zero.
        memcpy(vector, &sector, sizeof sector);
        sector++;
        if (block != nullptr) {
            EVP_CipherUpdate(vectors, vector, &length, vector, sizeof vector);
        }
        // Null cipher and key keep what the context has, and -1 keeps its direction, so only the
        // vector changes.
        EVP_CipherInit_ex(context, nullptr, nullptr, nullptr, vector, -1);
        EVP_CipherUpdate(context, data, &length, data, sizeof data);
    }
    EVP_CIPHER_CTX_free(context);
    EVP_CIPHER_CTX_free(vectors);
    state.SetBytesProcessed(state.iterations() * CRYPTO_SECTOR_SIZE);
    state.SetLabel(kCiphers[state.range(0)]);
}
BENCHMARK(BM_EVPSector)->ArgsProduct({{0, 1, 2}, {0, 1}});

// Key and digest lengths, 16 and 20 bytes, must match those in BM_HMAC, or the two timings can't
// be compared.
void BM_KeyedHash(benchmark::State& state) {
    const std::vector<uint8_t> data(static_cast<size_t>(state.range(0)));
    uint8_t mac[20];
    for (auto _ : state) {
        if (CryptoKeyedHash_Compute(CryptoKeyedHash_HMAC_SHA_1, {kKey, 16}, data, mac) !=
            CryptoError::Success) {
            state.SkipWithError("failed");
        }
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
}
BENCHMARK(BM_KeyedHash)->Arg(64)->Arg(4096)->Arg(65536);

void BM_HMAC(benchmark::State& state) {
    const std::vector<uint8_t> data(static_cast<size_t>(state.range(0)));
    uint8_t mac[20];
    for (auto _ : state) {
        HMAC(EVP_sha1(), kKey, 16, data.data(), data.size(), mac, nullptr);
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
}
BENCHMARK(BM_HMAC)->Arg(64)->Arg(4096)->Arg(65536);

}  // namespace
