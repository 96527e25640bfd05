// Checking an image of the tools by the hashes of its blocks, beside one hash over all of it. The
// blocks must reach 0.95 of that speed.
#include "lib/toolsversion/toolsImage.h"

#include <benchmark/benchmark.h>

#include "lib/crypto/cryptoHash.h"
#include "lib/ssl/ssl.h"

namespace {

constexpr size_t kSize = 16 << 20;
constexpr uint32_t kBlock = 4'096;
constexpr size_t kDigest = 32;

const CryptoHash* Hash() {
    static const CryptoHash* const hash = [] {
        const CryptoHash* found = nullptr;
        // The lookup comes after SSL_Init, and the static keeps both to one run however often a
        // benchmark starts.
        SSL_Init(nullptr, nullptr, nullptr);
        return CryptoHash_FromString("SHA-256", &found) == CryptoError::Success ? found : nullptr;
    }();
    return hash;
}

void Blocks(benchmark::State& state) {
    const std::vector<uint8_t> image(kSize, 7);
    // The hashes stand alone here, without a header, so the first is at offset 0.
    ToolsISOHashData hashes = {.bytes = std::vector<uint8_t>(kSize / kBlock * kDigest),
                               .blockSize = kBlock,
                               .firstHash = 0,
                               .numHashes = kSize / kBlock,
                               .signature = 0};
    // Every byte of the image is 7, so all 4,096 blocks are alike and the hash of the first serves
    // for each slot of 32 bytes, 131,072 bytes in all.
    for (size_t i = 0; i < hashes.numHashes; ++i) {
        std::ignore = CryptoHash_Compute(Hash(), std::span(image).first(kBlock),
                                         std::span(hashes.bytes).subspan(i * kDigest, kDigest));
    }
    for (auto _ : state) {
        // A failed check could end early and look fast, so it is reported as an error instead of a
        // speed.
        if (!ToolsISO_VerifyData(hashes, 0, image)) {
            state.SkipWithError("other blocks");
        }
    }
    state.SetBytesProcessed(state.iterations() * kSize);
}
BENCHMARK(Blocks);

void Whole(benchmark::State& state) {
    const std::vector<uint8_t> image(kSize, 7);
    uint8_t digest[kDigest];
    for (auto _ : state) {
        // The same 16 MiB as in Blocks, so the two speeds compare directly.
        std::ignore = CryptoHash_Compute(Hash(), image, digest);
    }
    state.SetBytesProcessed(state.iterations() * kSize);
}
BENCHMARK(Whole);

}  // namespace
