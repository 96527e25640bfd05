// Sequential writes through a container, side by side with the same cipher, MAC and write done by
// hand; and compression.
#include "lib/encFile/encFile.h"

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <unistd.h>

#include <cstring>
#include <string>
#include <vector>

#include "lib/encFile/lzBlock.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

// A 4096-byte block less 16 bytes of initialisation vector and 16 of MAC: 4096 - 32 = 4064, the D
// of a new container.
constexpr size_t kDataSize = 4064;
constexpr size_t kWriteSize = 64 * 1024;
constexpr size_t kFileSize = 64 << 20;
const std::vector<uint8_t> kKeyBytes(16, 7);

void EncFileWrite(benchmark::State& state) {
    const TestDirectory directory;
    const CryptoCipher* cipher;
    std::unique_ptr<CryptoKey> key;
    std::unique_ptr<EncFile> file;
    if (CryptoCipher_FromString("AES-128", &cipher) != CryptoError::Success ||
        CryptoKey_Create(cipher, kKeyBytes, &key) != CryptoError::Success ||
        EncFile_Open(directory.Path("file"), FIO_WRITE, FIO_ACT_CREATE_NEW, key.get(), &file) !=
            EncFileResult::Success) {
        state.SkipWithError("can't open");
        return;
    }
    const std::vector<uint8_t> data(kWriteSize, 'x');
    size_t written = 0;
    for (auto _ : state) {
        // Going back to the start after 64 MiB, which is 1024 writes of 64 KiB, bounds the file.
        // From the second lap on, the writes replace blocks that exist instead of appending.
        if (written >= kFileSize) {
            EncFile_Seek(file.get(), 0, FIO_SEEK_BEGIN);
            written = 0;
        }
        benchmark::DoNotOptimize(EncFile_Write(file.get(), data.data(), data.size()));
        written += data.size();
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kWriteSize));
}
BENCHMARK(EncFileWrite);

void WriteByHand(benchmark::State& state) {
    const TestDirectory directory;
    const int fd = open(directory.Path("file").c_str(), O_RDWR | O_CREAT, 0600);
    EVP_CIPHER_CTX* cipher = EVP_CIPHER_CTX_new();
    EVP_MAC* method = EVP_MAC_fetch(nullptr, "HMAC", nullptr);
    EVP_MAC_CTX* hmac = EVP_MAC_CTX_new(method);
    char digest[] = "SHA1";
    const OSSL_PARAM parameters[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, digest, 0),
        OSSL_PARAM_construct_end()};
    // The key is handed over once, here. The calls in the loop pass a null key, which restarts the
    // MAC with this one.
    EVP_MAC_init(hmac, kKeyBytes.data(), kKeyBytes.size(), parameters);
    std::vector<uint8_t> iv(16);
    EVP_EncryptInit_ex(cipher, EVP_aes_128_cbc(), nullptr, kKeyBytes.data(), iv.data());
    // 4064 bytes are 254 cipher blocks of 16, so the ciphertext is as long as the data without
    // padding. The loop doesn't set the context up again: the CBC chain runs on from one block
    // into the next.
    EVP_CIPHER_CTX_set_padding(cipher, 0);
    const std::vector<uint8_t> data(kWriteSize, 'x');
    std::vector<uint8_t> block(4096);
    uint64_t number = 0;
    // Bytes that don't fill a block yet are carried over. 65536 = 16 * 4064 + 512, so most rounds
    // write 16 blocks, and the eighth, with 7 * 512 carried in, writes 17. On average the work
    // matches the bytes reported.
    size_t left = 0;
    for (auto _ : state) {
        for (left += kWriteSize; left >= kDataSize; left -= kDataSize) {
            int length;
            size_t macLength;
            uint8_t mac[20];
            EVP_EncryptUpdate(cipher, block.data(), &length, data.data(), kDataSize);
            EVP_MAC_init(hmac, nullptr, 0, nullptr);
            EVP_MAC_update(hmac, reinterpret_cast<const uint8_t*>(&number), sizeof number);
            EVP_MAC_update(hmac, block.data(), kDataSize + 16);
            EVP_MAC_final(hmac, mac, &macLength, sizeof mac);
            // HMAC-SHA-1 gives 20 bytes, of which the format keeps the first 16.
            memcpy(&block[kDataSize + 16], mac, 16);
            // 64 MiB is a multiple of 4096, so the offset wraps between two blocks.
            const auto offset = static_cast<off_t>(number++ * block.size() % kFileSize);
            benchmark::DoNotOptimize(pwrite(fd, block.data(), block.size(), offset));
        }
    }
    EVP_MAC_CTX_free(hmac);
    EVP_MAC_free(method);
    EVP_CIPHER_CTX_free(cipher);
    close(fd);
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kWriteSize));
}
BENCHMARK(WriteByHand);

// Of memory pages with some structure.
void LZBlockCompress(benchmark::State& state) {
    std::vector<uint8_t> data(static_cast<size_t>(state.range(0)));
    for (size_t i = 0; i < data.size(); i++) {
        // Of 64 bytes, 40 repeat the values 0 to 7 and 24 come from the square of the index: at i
        // = 40, 1600 >> 7 = 12.
        data[i] = static_cast<uint8_t>(i % 64 < 40 ? i % 8 : i * i >> 7);
    }
    std::vector<uint8_t> block(LZBlock_MaxCompressedSize(data.size()));
    for (auto _ : state) {
        benchmark::DoNotOptimize(
            LZBlock_Compress(data.data(), static_cast<int32_t>(data.size()), block.data()));
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
}
BENCHMARK(LZBlockCompress)->Arg(4096)->Arg(1 << 20);

}  // namespace
