/*
 * Tests the state that the TLS layer keeps for the whole process, then the layer against a foreign
 * peer. The first tests start and end the library, read protocol lists, choose Diffie-Hellman
 * groups and load the server's default certificate, for which library functions are swapped and
 * put back. The last two run the openssl program as the other end of a Unix socket. Apart from the
 * death test and the protocol lists, each test calls SSL_Init before it uses the library.
 */
#include "lib/ssl/ssl.h"

#include <sys/un.h>
#include <unistd.h>

#include <cstring>

#include "lib/ssl/sslInt.h"
#include "lib/ssl/testing/sslTest.h"

namespace {

int resolverCalls;

std::optional<std::string> Resolve(const char*, const char* key) {
    EXPECT_STREQ("libdir", key);
    resolverCalls++;
    return std::nullopt;
}

TEST(SSLTest, StartsAgainAfterItsEnd) {
    for (int round = 1; round <= 2; round++) {
        SSL_Init(Resolve, nullptr, "libdir");
        // Has no effect: the resolver isn't asked again, so the count is 1 after both calls of
        // round 1. A single SSL_Exit then undoes the two.
        SSL_Init(Resolve, nullptr, "libdir");
        EXPECT_EQ(round, resolverCalls);
        EXPECT_TRUE(SSL_IsInitialized());
        EXPECT_FALSE(SSL_IsFIPSMode());
        // The stack is borrowed from the default context's store, so it isn't freed. It holds
        // something exactly when the host's list of authorities can be read.
        auto authorities = reinterpret_cast<const OPENSSL_STACK*>(
            X509_STORE_get0_objectsFn(SSL_CTX_get_cert_storeFn(SSL_DefaultContext())));
        EXPECT_EQ(access("/etc/ssl/certs/ca-certificates.crt", R_OK) == 0,
                  sk_numFn(authorities) > 0);
        SSL_Exit();
        EXPECT_FALSE(SSL_IsInitialized());
    }
}

TEST(SSLDeathTest, NamesFunctionsCalledTooEarly) {
    // A null pointer stands for a function that isn't loaded yet. EXPECT_DEATH makes the call in a
    // child process, since it ends the process.
    OpenSSLFunction<int(int)> early = {nullptr, "SSL_early"};
    EXPECT_DEATH(early(1), "SSL wrapper: invoked uninitialized function SSL_early!");
}

TEST(SSLTest, ReadsProtocolLists) {
    // The options forbid protocols, so a list starts with all these bits and clears the ones it
    // names: "tls1.1, TLS1.2" leaves SSLv3, TLS 1.0 and TLS 1.3 forbidden. Unknown words such as
    // "tls1." and "tls1.22" clear nothing.
    const uint64_t none = SSL_OP_NO_SSLv3 | SSL_OP_NO_TLSv1 | SSL_OP_NO_TLSv1_1 |
                          SSL_OP_NO_TLSv1_2 | SSL_OP_NO_TLSv1_3;
    struct {
        const char* list;
        uint64_t allowed;
    } cases[] = {
        {"tls1.2", SSL_OP_NO_TLSv1_2},
        {"tls1.1, TLS1.2", SSL_OP_NO_TLSv1_1 | SSL_OP_NO_TLSv1_2},
        {"ssl2 tls1.0,ssl3", SSL_OP_NO_TLSv1 | SSL_OP_NO_SSLv3},
        {"", 0},
        {" ,tls1.,tls1.22,", 0},
    };
    for (const auto& [list, allowed] : cases) {
        EXPECT_EQ(none & ~allowed, SSLProtocolOptions(list)) << list;
    }
}

// The bits of the group that a session at this security level gets.
int GroupBits(DH* (*callback)(SSL*, int, int), int level, int bits) {
    // The level has to be set before the session is made, because a session copies it from its
    // context. DH_size counts bytes, so 256 means 2048 bits; 0 means that the callback gave no
    // group. The group stays the callback's and isn't freed.
    SSL_CTX* context = SSL_NewDefaultContext();
    std::string ciphers = "DEFAULT:@SECLEVEL=" + std::to_string(level);
    SSL_CTX_set_cipher_listFn(context, ciphers.c_str());
    SSL* session = SSL_newFn(context);
    DH* group = callback(session, 0, bits);
    int found = group != nullptr ? DH_sizeFn(group) * 8 : 0;
    SSL_freeFn(session);
    SSL_FreeContext(context);
    return found;
}

TEST(SSLTest, ChoosesDiffieHellmanGroups) {
    SSL_Init(nullptr, nullptr, nullptr);
    TestDirectory directory;
    std::string groups = directory.Path("dh.pem");
    // The last file doesn't exist yet. The row below that asks for 3072 bits relies on the path
    // being kept and the file being read later.
    SSL_SetDHParamFiles(directory.Path("missing").c_str(), nullptr, groups.c_str());
    EXPECT_EQ(0, GroupBits(SSLFileDHCallback, 1, 1024));
    Shell("openssl genpkey -genparam -algorithm DH -pkeyopt group:ffdhe3072 -out " + groups);
    // Requests are rounded up, so 1025 bits get 2048, and the level sets a floor: a request for
    // 1024 gets 2048 at level 2 and 3072 at level 3.
    struct {
        int level;
        int bits;
        int expected;
    } cases[] = {
        {1, 512, 1024},  {1, 1024, 1024}, {1, 1025, 2048},
        {2, 1024, 2048}, {3, 1024, 3072}, {1, 3072, 3072},  // from the file
    };
    for (const auto& [level, bits, expected] : cases) {
        EXPECT_EQ(expected, GroupBits(SSLTmpDHCallback, level, bits)) << level << " " << bits;
    }
    // SSL_Exit drops the file paths, so a request for 3072 bits now goes up to 4096.
    SSL_Exit();
    SSL_Init(nullptr, nullptr, nullptr);
    EXPECT_EQ(4096, GroupBits(SSLTmpDHCallback, 1, 3072));
    SSL_DisallowDH1024();
    EXPECT_EQ(2048, GroupBits(SSLTmpDHCallback, 1, 1024));

    // A cipher that needs a group.
    std::string path = directory.Path("rsa");
    // DHE-RSA needs an RSA key, while TestAuthority makes keys on the P-256 curve.
    Shell("openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=x -keyout " + path + " -out " +
          path + ".crt");
    SSL_CTX* context = SSL_NewDefaultContext();
    if (SSL_CTX_set_cipher_listFn(context, "DHE-RSA-AES128-GCM-SHA256") != 1) {
        // GTEST_SKIP returns from the test, so the context is freed first.
        SSL_FreeContext(context);
        GTEST_SKIP() << "This host's libssl has no DHE ciphers, so no handshake can use a group.";
    }
    SSL_CTX_use_certificate_fileFn(context, (path + ".crt").c_str(), SSL_FILETYPE_PEM);
    SSL_CTX_use_PrivateKey_fileFn(context, path.c_str(), SSL_FILETYPE_PEM);
    EXPECT_TRUE(TestPair().Connect(nullptr, context, context));
    SSL_FreeContext(context);
}

// ---- The server's certificate files ----------------------------------------------------------

const TestAuthority* files;
std::string keyName;
// The real functions, which the replacements call with the test's own files after checking the
// path they were given.
decltype(SSL_CTX_use_certificate_fileFn.function) loadCertificate;
decltype(SSL_CTX_use_PrivateKey_fileFn.function) loadKey;

int LoadCertificate(SSL_CTX* context, const char* path, int type) {
    EXPECT_STREQ("/etc/zorvan/ssl/rui.crt", path);
    return loadCertificate(context, files->Path("server.crt").c_str(), type);
}

int LoadKey(SSL_CTX* context, const char* path, int type) {
    EXPECT_STREQ("/etc/zorvan/ssl/rui.key", path);
    return loadKey(context, files->Path(keyName).c_str(), type);
}

TEST(SSLTest, ServesWithItsCertificateFiles) {
    SSL_Init(nullptr, nullptr, nullptr);
    TestAuthority authority;
    authority.Sign("server", "/CN=host.test", "");
    files = &authority;
    loadCertificate = std::exchange(SSL_CTX_use_certificate_fileFn.function, LoadCertificate);
    loadKey = std::exchange(SSL_CTX_use_PrivateKey_fileFn.function, LoadKey);

    // The first key doesn't exist and the second doesn't belong to the certificate. Neither
    // failure may stick: the default context has to load once the name is right.
    for (std::string wrong : {"missing.key", "ca.key"}) {
        keyName = wrong;
        EXPECT_FALSE(SSL_LoadDefaultCertAndKey()) << wrong;
        SSLSock* sock = SSL_SockNew(-1, false);
        EXPECT_FALSE(SSL_SockAccept(sock));
        SSL_SockClose(sock);
    }
    keyName = "server.key";
    SSLVerifyParam verify;
    verify.hostName = "host.test";
    verify.trustedCerts = {authority.Pem("ca")};
    EXPECT_TRUE(TestPair().Connect(&verify, nullptr, nullptr));

    // `files` points to an authority that ends with this test, so the replacements mustn't outlast
    // it. The checks above are EXPECTs, which carry on after a failure and so reach this point.
    SSL_CTX_use_certificate_fileFn.function = loadCertificate;
    SSL_CTX_use_PrivateKey_fileFn.function = loadKey;
}

// ---- Real peers ------------------------------------------------------------------------------

sockaddr_un Address(const std::string& path) {
    // The path and its zero byte have to fit in sun_path, 108 bytes on Linux.
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    strcpy(address.sun_path, path.c_str());
    return address;
}

TEST(SSLPeerTest, TalksToACommandLineServer) {
    SSL_Init(nullptr, nullptr, nullptr);
    TestAuthority authority;
    authority.Sign("server", "/CN=host.test", "");
    const std::string path = authority.Path("socket");
    // Sends each line back reversed.
    FILE* server =
        popen(("exec openssl s_server -rev -naccept 1 -unix " + path + " -cert " +
               authority.Path("server.crt") + " -key " + authority.Path("server.key") + " 2>&1")
                  .c_str(),
              "r");
    char line[256];
    std::string said;
    // The server prints ACCEPT once it listens; connecting earlier could fail. If it ends instead,
    // fgets returns null and the failed connect shows what it said.
    while (fgets(line, sizeof line, server) && strncmp(line, "ACCEPT", 6) != 0) {
        said += line;
    }
    sockaddr_un address = Address(path);
    int fd = socket(AF_UNIX, SOCK_STREAM, 0);
    ASSERT_EQ(0, connect(fd, reinterpret_cast<sockaddr*>(&address), sizeof address))
        << strerror(errno) << "\n"
        << said;
    SSLSock* sock = SSL_SockNew(fd, true);
    SSLVerifyParam verify;
    verify.hostName = "host.test";
    verify.trustedCerts = {authority.Pem("ca")};
    EXPECT_TRUE(SSL_ConnectAndVerify(sock, &verify)) << verify.problemText;
    EXPECT_EQ(6, SSL_SockWrite(sock, "hello\n", 6));
    char reply[16] = {};
    EXPECT_EQ(6, SSL_SockRead(sock, reply, sizeof reply));
    EXPECT_STREQ("olleh\n", reply);
    // Closing comes before pclose, which waits for the server to exit; -naccept 1 lets it do so
    // after this one connection.
    SSL_SockClose(sock);
    pclose(server);
}

TEST(SSLPeerTest, ServesACommandLineClient) {
    SSL_Init(nullptr, nullptr, nullptr);
    TestAuthority authority;
    authority.Sign("server", "/CN=host.test", "");
    const std::string path = authority.Path("socket");
    sockaddr_un address = Address(path);
    int listener = socket(AF_UNIX, SOCK_STREAM, 0);
    ASSERT_EQ(0, bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address));
    ASSERT_EQ(0, listen(listener, 1));
    // Started after listen, or its connect could fail. With -verify_return_error a certificate
    // that doesn't verify ends the client with an error, which pclose reports below. -quiet also
    // keeps it from stopping at the end of its empty input.
    FILE* client = popen(("exec openssl s_client -quiet -verify_return_error -verify_hostname " +
                          ("host.test -CAfile " + authority.Path("ca.crt")) + " -unix " + path +
                          " 2>/dev/null </dev/null")
                             .c_str(),
                         "r");
    SSL_CTX* context = authority.Context("server");
    // With quiet shutdown off, closing sends close_notify, so the client sees an orderly end and
    // can exit with 0.
    SSL_CTX_set_quiet_shutdownFn(context, 0);
    SSLSock* sock = SSL_SockNew(accept(listener, nullptr, nullptr), true);
    EXPECT_TRUE(SSL_AcceptWithContext(sock, context));
    EXPECT_TRUE(SSL_CompleteAccept(sock));
    EXPECT_EQ(6, SSL_SockWrite(sock, "hello\n", 6));
    EXPECT_EQ(0, SSL_SockClose(sock));
    char reply[16] = {};
    EXPECT_TRUE(fgets(reply, sizeof reply, client));
    EXPECT_STREQ("hello\n", reply);
    EXPECT_EQ(0, pclose(client));
    SSL_FreeContext(context);
    close(listener);
}

}  // namespace
