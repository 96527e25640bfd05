// Contexts as the preferences want them, which are read once a process.
#include <cstring>

#include "lib/config/preference.h"
#include "lib/ssl/testing/sslTest.h"

// Supplies the preference lookup itself, with two old protocols in mixed case and a single cipher,
// and returns the caller's default for other keys. The test then connects a client to a server and
// expects the higher of the two protocols, TLS 1.1, together with exactly that cipher.
std::optional<std::string> Preference_GetString(const char* defaultValue, const char* key) {
    if (strcmp(key, "tls.protocols") == 0) {
        return "tls1.0, TLS1.1";
    }
    return strcmp(key, "tls.ciphers") == 0 ? "ECDHE-ECDSA-AES128-SHA" : defaultValue;
}

namespace {

TEST(SSLPreferencesTest, AllowOldProtocols) {
    TestAuthority authority;
    authority.Sign("server", "/CN=host.test", "");
    SSL_CTX* servers = authority.Context("server");
    SSLVerifyParam verify;
    verify.hostName = "host.test";
    verify.trustedCerts = {authority.Pem("ca")};
    TestPair pair;
    EXPECT_TRUE(pair.Connect(&verify, nullptr, servers));
    SSL* session = SSL_SockGetSession(pair.client);
    EXPECT_STREQ("TLSv1.1", SSL_get_versionFn(session));
    EXPECT_STREQ("ECDHE-ECDSA-AES128-SHA",
                 SSL_CIPHER_get_nameFn(SSL_get_current_cipherFn(session)));
    SSL_FreeContext(servers);
}

}  // namespace
