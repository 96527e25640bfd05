// Random bytes for keys, initialisation vectors, salts and identifiers. Any thread.
#pragma once

#include <cstdint>
#include <span>

#include "lib/crypto/cryptoError.h"

// On failure the buffer is all zeros.
CryptoError CryptoRandom_GetBytes(std::span<uint8_t> buffer);
// Adds entropy to what the host gives.
void CryptoRandom_Seed(std::span<const uint8_t> bytes);
