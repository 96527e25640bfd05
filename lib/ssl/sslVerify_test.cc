/*
 * Tests how a client judges a server's certificate. One authority, shared by the suite, signs most
 * of the certificates; Connect runs a handshake against one of them, and the tests compare what
 * SSLVerifyParam holds afterwards: status, problem bits and their text. The last part leaves the
 * decision to a callback, which gets its problem bits from SSL_GetCertErrors. Host name matching
 * and conversion from DER to PEM are tested without a handshake.
 */
#include "lib/misc/containers/dynBuf.h"
#include "lib/ssl/sslInt.h"
#include "lib/ssl/testing/sslTest.h"

namespace {

class SSLVerifyTest : public testing::Test {
  protected:
    // SSL_Init comes first because Expire calls into the library. The certificates are made once,
    // and the tests only read them.
    static void SetUpTestSuite() {
        SSL_Init(nullptr, nullptr, nullptr);
        authority = new TestAuthority;
        // This certificate has one name in its subject and more beside it: two DNS names, one of
        // them a wildcard, an IPv4 and an IPv6 address.
        authority->Sign("named", "/CN=host.test",
                        "-addext subjectAltName=DNS:alt.test,DNS:*.wild.test,IP:10.1.2.3,IP:::1");
        authority->Sign("client", "/CN=host.test", "-addext extendedKeyUsage=clientAuth");
        authority->Make("self", "/CN=host.test", "");
        authority->Sign("old", "/CN=host.test", "");
        authority->Expire("old");
    }
    static void TearDownTestSuite() { delete authority; }

    // A handshake with a server that has this certificate.
    static bool Connect(const std::string& certificate, SSLVerifyParam* verify,
                        SSL_CTX* context = nullptr) {
        // Freed below whether used or not. A context that is passed in stays the caller's and can
        // serve several handshakes.
        SSL_CTX* own = SSL_NewDefaultContext();
        SSL_CTX* servers = authority->Context(certificate);
        bool connected;
        {
            // Lives in an inner block so that both sessions are closed before their contexts are
            // freed.
            TestPair pair;
            connected = pair.Connect(verify, context ? context : own, servers);
        }
        SSL_FreeContext(servers);
        SSL_FreeContext(own);
        return connected;
    }

    static inline TestAuthority* authority;
};

TEST(SSLMatchHostNameTest, Wildcards) {
    // A star stands for exactly one label and has to be the whole first one: "*.foo.com" takes
    // "bar.foo.com" but neither "rad.bar.foo.com" nor "foo.com". Equal strings still fail when
    // they're empty or hold a character like "$".
    struct {
        const char* pattern;
        const char* hostName;
        bool expected;
    } cases[] = {
        {"foo.com", "FOO.COM", true},
        {"fo$o.com", "fo$o.com", false},
        {"foo.com", "bar.foo.com", false},
        {"foo.com", "foo.co", false},
        {"*foo.com", "foo.com", false},
        {"bar.*.com", "bar.foo.com", false},
        {"*.foo.com", "bar.foo.com", true},
        {"*.foo.com", "rad.bar.foo.com", false},
        {"*.foo.com", "foo.com", false},
        {"*.*.foo.com", "foo.bar.foo.com", false},
        {"*.", "foo", false},
        {"", "", false},
    };
    for (const auto& [pattern, hostName, expected] : cases) {
        EXPECT_EQ(expected, SSLMatchHostName(pattern, hostName)) << pattern << " " << hostName;
    }
}

TEST_F(SSLVerifyTest, JudgesPeers) {
    const std::string sha1 = authority->Thumbprint("named", "sha1");
    const std::string sha256 = authority->Thumbprint("named");
    using Mode = SSLVerifyMode;
    using Status = SSLVerifyStatus;
    // In Full mode a matching thumbprint, SHA-1 or SHA-256, outweighs an unknown issuer and a
    // wrong host name. Both values belong to "named", so the "self" row that has one is a
    // mismatch. Some refusals set no problem bits, as when there is neither a host name nor a
    // thumbprint to compare, so status and problems are checked separately. A refused handshake
    // leaves the status at Checking.
    struct {
        const char* certificate;
        const char* hostName;
        std::string thumbprint;
        bool trusted;
        Mode mode;
        int disabled;
        Status status;
        uint64_t problems;
    } cases[] = {
        {"named", "host.test", "", true, Mode::Full, 0, Status::AcceptedTrusted, 0},
        {"named", "ALT.test", "", true, Mode::Full, 0, Status::AcceptedTrusted, 0},
        {"named", "a.wild.test", "", true, Mode::Full, 0, Status::AcceptedTrusted, 0},
        {"named", "a.b.wild.test", "", true, Mode::Full, 0, Status::Checking,
         SSL_PROBLEM_HOST_NAME},
        {"named", "10.1.2.3", "", true, Mode::Full, 0, Status::AcceptedTrusted, 0},
        {"named", "0::1", "", true, Mode::Full, 0, Status::AcceptedTrusted, 0},
        {"named", "10.1.2.4", "", true, Mode::Full, 0, Status::Checking, SSL_PROBLEM_HOST_NAME},
        {"named", "", "", true, Mode::Full, 0, Status::Checking, 0},
        {"named", "host.test", "", false, Mode::Full, 0, Status::Checking, SSL_PROBLEM_LEAF_ISSUER},
        {"named", "other.test", sha1, false, Mode::Full, 0, Status::Accepted, 0},
        {"named", "", sha256, false, Mode::Full, 0, Status::Accepted, 0},
        {"self", "host.test", sha256, false, Mode::Full, 0, Status::Checking,
         SSL_PROBLEM_SELF_SIGNED},
        {"named", "host.test", "", true, Mode::ThumbprintOnly, 0, Status::Checking, 0},
        {"named", "host.test", sha256, true, Mode::ThumbprintOnly, 0, Status::Accepted, 0},
        {"self", "other.test", "", false, Mode::ReportOnly, 0, Status::AcceptedReportOnly,
         SSL_PROBLEM_SELF_SIGNED | SSL_PROBLEM_HOST_NAME},
        {"self", "host.test", "", false, Mode::Full, 1, Status::AcceptedUnverified,
         SSL_PROBLEM_SELF_SIGNED},
        {"client", "host.test", "", true, Mode::Full, 0, Status::Checking,
         SSL_PROBLEM_USAGE | SSL_PROBLEM_LEAF_MALFORMED},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << row.certificate << " " << row.hostName << " "
                                        << row.thumbprint << " mode " << int(row.mode));
        SSLVerifyParam verify;
        verify.hostName = row.hostName;
        verify.thumbprint = row.thumbprint;
        verify.verifyMode = row.mode;
        if (row.trusted) {
            // The unreadable entry comes first: it mustn't keep the authority after it from being
            // used.
            verify.trustedCerts = {"not a certificate", authority->Pem("ca")};
        }
        // The switch isn't tied to a connection, so it goes back to 0 right after the handshake,
        // before it can affect later rows or tests.
        SSL_SetVerifyDisabled(row.disabled);
        EXPECT_EQ(row.status != Status::Checking, Connect(row.certificate, &verify));
        SSL_SetVerifyDisabled(0);
        EXPECT_EQ(row.status, verify.status);
        EXPECT_EQ(row.problems, verify.problems) << verify.problemText;
        EXPECT_EQ(row.problems == 0, verify.problemText.empty()) << verify.problemText;
        EXPECT_EQ(std::string(row.certificate) == "self", verify.selfSigned);
    }
}

TEST_F(SSLVerifyTest, ExplainsProblems) {
    SSLVerifyParam verify;
    verify.hostName = "other.test";
    verify.verifyMode = SSLVerifyMode::ReportOnly;
    EXPECT_TRUE(Connect("self", &verify));
    // The host name comes first although the bits have no order; a blank line separates the
    // problems, and no newline ends the text.
    EXPECT_EQ(
        "The remote host certificate has these problems:\n\n"
        "* Host name does not match the subject name(s) in certificate.\n\n"
        "* self-signed certificate",
        verify.problemText);
}

TEST_F(SSLVerifyTest, ForgetsEarlierAttempts) {
    SSLVerifyParam verify;
    verify.hostName = "host.test";
    verify.trustedCerts = {authority->Pem("ca")};
    EXPECT_TRUE(Connect("named", &verify));
    SSL_CTX* clients = SSL_NewDefaultContext();
    SSL_CTX* servers = SSL_NewDefaultContext();  // has no certificate and ends the handshake
    // This handshake ends before a certificate arrives to replace the first result, so the status
    // and thumbprint have to be cleared when an attempt starts.
    EXPECT_FALSE(TestPair().Connect(&verify, clients, servers));
    EXPECT_EQ(SSLVerifyStatus::None, verify.status);
    EXPECT_EQ("", verify.actualThumbprint);
    SSL_FreeContext(clients);
    SSL_FreeContext(servers);
}

// What one connection trusts must not leak into the others.
TEST_F(SSLVerifyTest, KeepsTrustedCertificatesToOneConnection) {
    SSL_CTX* context = SSL_NewDefaultContext();
    SSLVerifyParam verify;
    verify.hostName = "host.test";
    verify.trustedCerts = {authority->Pem("ca")};
    EXPECT_TRUE(Connect("named", &verify, context));
    // If the first connection had put the authority into the context's own store, the next one
    // would still succeed.
    verify.trustedCerts.reset();
    EXPECT_FALSE(Connect("named", &verify, context));
    SSL_FreeContext(context);
}

TEST_F(SSLVerifyTest, ConvertsCertificates) {
    SSL_CTX* context = authority->Context("named");
    EXPECT_EQ(authority->Thumbprint("named", "sha512"),
              SSL_GetContextCertThumbprint(context, SSLThumbprintType::SHA512));
    // The certificate is borrowed from the context and isn't freed here.
    std::optional<SSLDERCert> certificate = SSL_GetDERCert(SSL_CTX_get0_certificateFn(context));
    ASSERT_TRUE(certificate);
    EXPECT_EQ(authority->Thumbprint("named", "sha1"), certificate->thumbprint);
    DynBuf pem;
    EXPECT_TRUE(SSL_DERCertToPEM(certificate->der.data(), certificate->der.size(), &pem));
    EXPECT_EQ(authority->Pem("named"), DynBuf_Get(&pem));
    // One byte short, the data no longer fills the length that its DER header states, so the
    // conversion has to fail.
    EXPECT_FALSE(SSL_DERCertToPEM(certificate->der.data(), certificate->der.size() - 1, &pem));
    SSL_FreeContext(context);

    context = SSL_NewDefaultContext();
    EXPECT_FALSE(SSL_GetContextCertThumbprint(context, SSLThumbprintType::SHA1));
    SSL_FreeContext(context);
}

// ---- Validation by callback ------------------------------------------------------------------

struct Question {
    // Null and empty differ: for "named", null adds SSL_PROBLEM_LEAF_SIGNATURE to the unknown
    // issuer, and an empty list doesn't.
    const char* pemList = nullptr;
    std::string hostName = "host.test";
    std::string thumbprint;
    int answer = 1;
    int calls = 0;
    uint64_t problems = 0;
};

// Returns the prepared answer whatever problems it finds, so a handshake that succeeds despite
// problems shows that the answer decides. `data` is the Question given with the callback, which
// has to outlive the handshake.
int Ask(X509_STORE_CTX* storeContext, X509* certificate, void* data) {
    auto question = static_cast<Question*>(data);
    question->calls++;
    question->problems =
        SSL_GetCertErrors(storeContext, certificate, question->pemList, question->hostName.c_str(),
                          question->thumbprint.c_str());
    return question->answer;
}

TEST_F(SSLVerifyTest, AsksTheUserOnce) {
    const std::string ca = authority->Pem("ca");
    // The authority has to be found although another certificate and a line of plain text come
    // before it.
    const std::string both = authority->Pem("self") + "noise\n" + ca;
    // Cuts into the last line, which becomes "-----END CERTIFI". Such a list is reported as an
    // internal problem, not taken for an empty one.
    const std::string cut = ca.substr(0, ca.size() - 10);
    struct {
        const char* certificate;
        const char* pemList;
        const char* hostName;
        std::string thumbprint;
        uint64_t problems;
    } cases[] = {
        {"named", nullptr, "host.test", "", SSL_PROBLEM_LEAF_ISSUER | SSL_PROBLEM_LEAF_SIGNATURE},
        {"named", both.c_str(), "10.1.2.3", "", 0},
        {"named", cut.c_str(), "host.test", "", SSL_PROBLEM_INTERNAL},
        {"named", "", "host.test", "", SSL_PROBLEM_LEAF_ISSUER},
        {"old", nullptr, "host.test", "",
         SSL_PROBLEM_LEAF_ISSUER | SSL_PROBLEM_LEAF_SIGNATURE | SSL_PROBLEM_LEAF_TIME},
        {"self", nullptr, "other.test", "", SSL_PROBLEM_SELF_SIGNED | SSL_PROBLEM_HOST_NAME},
        {"self", nullptr, "other.test", authority->Thumbprint("self"), 0},
        {"client", both.c_str(), "host.test", "", SSL_PROBLEM_USAGE},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message()
                     << row.certificate << " " << row.hostName << " " << row.thumbprint);
        SSL_CTX* context = SSL_NewDefaultContext();
        Question question = {row.pemList, row.hostName, row.thumbprint};
        SSL_SetCertValidationCallback(context, Ask, &question);
        EXPECT_TRUE(Connect(row.certificate, nullptr, context));
        EXPECT_EQ(1, question.calls);
        EXPECT_EQ(row.problems, question.problems) << std::hex << question.problems;

        // The answer was for that connection only.
        EXPECT_FALSE(Connect(row.certificate, nullptr, context));
        // Still 1: the second handshake was refused without a question, so the callback has to be
        // set again for each connection.
        EXPECT_EQ(1, question.calls);

        // The same Question counts on, so being asked once more makes 2 calls.
        question.answer = 0;
        SSL_SetCertValidationCallback(context, Ask, &question);
        EXPECT_FALSE(Connect(row.certificate, nullptr, context));
        EXPECT_EQ(2, question.calls);
        SSL_FreeContext(context);
    }
}

}  // namespace
