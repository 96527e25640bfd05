// The plain functions of the crypto library: unlike its newer interface they allocate nothing and
// work whatever providers the host has configured.
#define OPENSSL_SUPPRESS_DEPRECATED
#include "lib/misc/encoding/digest.h"

#include <openssl/crypto.h>

void Sha1Digest_Init(Sha1Digest* context) { SHA1_Init(&context->state); }

void Sha1Digest_Update(Sha1Digest* context, const void* data, size_t length) {
    SHA1_Update(&context->state, data, length);
}

std::array<uint8_t, 20> Sha1Digest_Final(Sha1Digest* context) {
    std::array<uint8_t, 20> hash;
    SHA1_Final(hash.data(), &context->state);
    OPENSSL_cleanse(context, sizeof *context);
    return hash;
}

void Md5Digest_Init(Md5Digest* context) { MD5_Init(&context->state); }

void Md5Digest_Update(Md5Digest* context, const void* data, size_t length) {
    MD5_Update(&context->state, data, length);
}

std::array<uint8_t, 16> Md5Digest_Final(Md5Digest* context) {
    std::array<uint8_t, 16> hash;
    MD5_Final(hash.data(), &context->state);
    OPENSSL_cleanse(context, sizeof *context);
    return hash;
}
