// Signatures of executable images, which secure boot asks about.
//
// An image is a PE/COFF file that the caller reads for this library, piece by piece. Its
// Authenticode digest covers everything but the checksum and the certificate table; the table holds
// PKCS#7 signatures of that digest. Which certificates and digests are allowed is the caller's
// business. Images come from the guest: nothing in them is trusted.
//
// SSL_Init must have run. An image belongs to one thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "lib/uuid/uuid.h"

struct AuthenticodeImage;
struct AuthenticodeHashParams;

// Digest algorithms of images.
extern const AuthenticodeHashParams SHA1HashParameters;
extern const AuthenticodeHashParams SHA256HashParameters;
// The type under which the firmware's signature databases list such digests.
const EFIGuid* Authenticode_HashParamsGuid(const AuthenticodeHashParams* params);

// Reads `size` bytes at `offset` of the image. The library asks only for bytes inside the image.
using AuthenticodeReadFn = bool (*)(void* userData, uint64_t offset, void* buffer, size_t size);

// Null when the headers can't be read (silently) or aren't those of a PE image (logged).
AuthenticodeImage* Authenticode_Open(AuthenticodeReadFn read, uint64_t imageSize, void* userData);
void Authenticode_Close(AuthenticodeImage* image);

template <>
struct std::default_delete<AuthenticodeImage> {
    void operator()(AuthenticodeImage* image) const { Authenticode_Close(image); }
};

bool Authenticode_HasSignatures(const AuthenticodeImage* image);

// Empty when a read fails, or the sections don't fit the image.
std::optional<std::vector<uint8_t>> Authenticode_HashImage(const AuthenticodeImage* image,
                                                           const AuthenticodeHashParams* params);

// Calls `each` for every signature. False when it returned false, or the table is damaged or holds
// something else; the signatures before that have been seen.
using AuthenticodeSignatureFn = bool (*)(const AuthenticodeImage* image,
                                         std::span<const uint8_t> signature, void* userData);
[[nodiscard]] bool Authenticode_ForEachSignature(const AuthenticodeImage* image,
                                                 AuthenticodeSignatureFn each, void* userData);

// The digest algorithm that a signature uses. Null for others than the two above.
const AuthenticodeHashParams* Authenticode_HashParamsForSignature(
    std::span<const uint8_t> signature);

// Whether the signature is one of this digest, and, with a certificate (DER), whether that one is
// its signer's or is above it. Validity periods don't matter: firmware has no trusted clock.
[[nodiscard]] bool Authenticode_VerifySignature(std::span<const uint8_t> signature,
                                                std::optional<std::span<const uint8_t>> certificate,
                                                std::span<const uint8_t> digest);
