// Signatures of the maker of the guest's tools: PKCS#7 in PEM over data that stands beside them.
//
// A signer is trusted when its certificate is the maker's or was issued by it; the host's other
// authorities don't count. Expired certificates stay good for what they have signed, revoked ones
// don't. Any thread, after SSL_Init (lib/ssl/ssl.h).
#pragma once

#include <cstdint>
#include <span>
#include <string>

// Files in PEM. There may be no lists of revoked certificates; one that can't be read refuses all.
struct ZlkSignTrust {
    std::string certificate = "/usr/share/certs/zorvan.cert";
    std::string revoked = "/usr/share/certs/zorvan.crl";
};

// False with the reason in `*error`.
[[nodiscard]] bool ZlkSign_VerifyData(std::span<const uint8_t> signature,
                                      std::span<const uint8_t> data, const ZlkSignTrust& trust,
                                      std::string* error);
