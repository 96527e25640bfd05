// SHA-1 and MD5, for identifiers and old protocols that ask for them. Neither protects anything:
// cryptography proper is in lib/crypto.
//
//     Sha1Digest digest;
//     Sha1Digest_Init(&digest);
//     Sha1Digest_Update(&digest, text.data(), text.size());
//     std::array<uint8_t, 20> hash = Sha1Digest_Final(&digest);
//
// The calls never fail. A context belongs to one thread at a time; Final wipes it.
#pragma once

#include <openssl/md5.h>
#include <openssl/sha.h>

#include <array>
#include <cstddef>
#include <cstdint>

struct Sha1Digest {
    SHA_CTX state;
};
void Sha1Digest_Init(Sha1Digest* context);
void Sha1Digest_Update(Sha1Digest* context, const void* data, size_t length);
std::array<uint8_t, 20> Sha1Digest_Final(Sha1Digest* context);

struct Md5Digest {
    MD5_CTX state;
};
void Md5Digest_Init(Md5Digest* context);
void Md5Digest_Update(Md5Digest* context, const void* data, size_t length);
std::array<uint8_t, 16> Md5Digest_Final(Md5Digest* context);
