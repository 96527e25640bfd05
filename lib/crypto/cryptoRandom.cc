// Random bytes, from the library's generator.
#include "lib/crypto/cryptoRandom.h"

#include <algorithm>
#include <cstring>

#include "lib/crypto/cryptoInt.h"

namespace {
constexpr size_t kMaxPiece = 1 << 30;  // the library counts in int
}

CryptoError CryptoRandom_GetBytes(std::span<uint8_t> buffer) {
    CryptoInitLibrary();
    CryptoErrorScope errors;
    for (std::span<uint8_t> rest = buffer; !rest.empty();) {
        // A request for 2.5 GiB goes out as 1 GiB, 1 GiB and 0.5 GiB, so the cast to int never
        // overflows. An empty buffer never gets here and succeeds.
        const size_t piece = std::min(rest.size(), kMaxPiece);
        if (RAND_bytesFn(rest.data(), static_cast<int>(piece)) != 1) {
            // Clears the whole buffer, not just the rest, as earlier pieces already hold random
            // bytes and the header promises zeros on failure.
            explicit_bzero(buffer.data(), buffer.size());
            return CryptoError::Failed;
        }
        rest = rest.subspan(piece);
    }
    return CryptoError::Success;
}

void CryptoRandom_Seed(std::span<const uint8_t> bytes) {
    CryptoInitLibrary();
    for (; !bytes.empty(); bytes = bytes.subspan(std::min(bytes.size(), kMaxPiece))) {
        RAND_seedFn(bytes.data(), static_cast<int>(std::min(bytes.size(), kMaxPiece)));
    }
}
