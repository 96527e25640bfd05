// Signatures of the maker of the guest's tools and of its partners: PKCS#7 in PEM over data that is
// beside them, or within.
//
// A signer is trusted when its certificate is the maker's or a partner's, or was issued by it; the
// host's other authorities don't count. Expired certificates stay good for what they have signed,
// revoked ones don't. Any thread.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

// Files in PEM. There may be no lists of revoked certificates; one that can't be read refuses all.
struct ZlkSignTrust {
    std::string certificate = "/usr/share/certs/zorvan.cert";
    std::string revoked = "/usr/share/certs/zorvan.crl";
    // There may be no partners.
    std::string partner = "/usr/share/certs/zrvpartner.cert";
    std::string partnerRevoked = "/usr/share/certs/zrvpartner.crl";
};

enum class ZlkSignerType : uint32_t {
    Maker = 1,
    Partner = 2,
    Unsigned = 3,
    InvalidDigest = 4,
    InvalidCertificate = 5,  // nobody whom the host trusts, or over other data
};
const char* ZlkSign_SignerTypeToString(ZlkSignerType type);

struct ZlkSignResult {
    ZlkSignerType type = ZlkSignerType::InvalidCertificate;
    std::string content;       // that was signed: 32 bytes of it at most
    std::string organization;  // the signer's, as its certificate says: 32 bytes at most
};

// Tells who has signed `data`, or without any, what the signature has within. False with the reason
// in `*error` when that can't be told: the signature or the host's own certificates can't be read.
[[nodiscard]] bool ZlkSign_Verify(std::span<const uint8_t> signature,
                                  std::optional<std::span<const uint8_t>> data,
                                  const ZlkSignTrust& trust, ZlkSignResult* result,
                                  std::string* error);
// Whether the maker or a partner has signed what the signature has within.
[[nodiscard]] bool ZlkSign_IsSigned(std::span<const uint8_t> signature, const ZlkSignTrust& trust,
                                    std::string* error);
// What the signature has within, whoever has signed it. False with the reason in `*error`.
[[nodiscard]] bool ZlkSign_GetContent(std::span<const uint8_t> signature, std::string* content,
                                      std::string* error);

// Whether the maker has signed `data`. False with the reason in `*error`.
[[nodiscard]] bool ZlkSign_VerifyData(std::span<const uint8_t> signature,
                                      std::span<const uint8_t> data, const ZlkSignTrust& trust,
                                      std::string* error);
