// Certificates and connected pairs for the tests of the TLS layer.
#pragma once

#include <sys/socket.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <string>

#include "gtest/gtest.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/misc/testing/testShell.h"
#include "lib/ssl/openssl.h"
#include "lib/ssl/ssl.h"

inline std::string ReadFile(const std::string& path) {
    std::ifstream file(path);
    std::stringstream text;
    text << file.rdbuf();
    return text.str();
}

// Output of a command; the test fails when the command does.
inline std::string Shell(const std::string& command) {
    const TestShellResult result = TestShell_Run(command + " 2>&1");
    EXPECT_EQ(0, result.status) << command << "\n" << result.output;
    return result.output;
}

// An authority "ca" and what it signs, as files NAME.crt and NAME.key.
class TestAuthority {
  public:
    TestAuthority() {
        Make("ca", "/CN=Test authority",
             "-addext basicConstraints=critical,CA:TRUE -addext keyUsage=keyCertSign,cRLSign");
    }

    // `options` of openssl req; signed by itself when it names no authority.
    void Make(const std::string& name, const std::string& subject, const std::string& options) {
        Shell(
            "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 30 "
            "-keyout " +
            Path(name + ".key") + " -out " + Path(name + ".crt") + " -subj '" + subject + "' " +
            options);
    }
    void Sign(const std::string& name, const std::string& subject, const std::string& options) {
        Make(name, subject,
             "-CA " + Path("ca.crt") + " -CAkey " + Path("ca.key") +
                 " -addext basicConstraints=CA:FALSE " + options);
    }

    // Signs the certificate anew, as one that expired long ago.
    void Expire(const std::string& name) {
        auto open = [&](const std::string& file, const char* mode) {
            return BIO_new_fileFn(Path(file).c_str(), mode);
        };
        BIO* keyFile = open("ca.key", "r");
        BIO* file = open(name + ".crt", "r");
        EVP_PKEY* key = PEM_read_bio_PrivateKeyFn(keyFile, nullptr, nullptr, nullptr);
        X509* certificate = PEM_read_bio_X509Fn(file, nullptr, nullptr, nullptr);
        ASN1_TIME* year2001 = ASN1_TIME_setFn(nullptr, 1'000'000'000);
        X509_set_notBeforeFn(certificate, year2001);
        X509_set_notAfterFn(certificate, year2001);
        EXPECT_LT(0, X509_signFn(certificate, key, EVP_sha256Fn()));
        BIO_freeFn(file);
        file = open(name + ".crt", "w");
        EXPECT_EQ(1, PEM_write_bio_X509Fn(file, certificate));
        ASN1_TIME_freeFn(year2001);
        X509_freeFn(certificate);
        EVP_PKEY_freeFn(key);
        BIO_freeFn(file);
        BIO_freeFn(keyFile);
    }

    std::string Path(const std::string& name) const { return directory_.Path(name); }
    std::string Pem(const std::string& name) const { return ReadFile(Path(name + ".crt")); }
    std::string Thumbprint(const std::string& name, const std::string& digest = "sha256") const {
        std::string line =
            Shell("openssl x509 -noout -fingerprint -" + digest + " -in " + Path(name + ".crt"));
        return line.substr(line.find('=') + 1, line.find('\n') - line.find('=') - 1);
    }

    // A context with this certificate, for servers. The caller frees it.
    SSL_CTX* Context(const std::string& name) const {
        SSL_CTX* context = SSL_NewDefaultContext();
        EXPECT_EQ(1, SSL_CTX_use_certificate_chain_fileFn(context, Path(name + ".crt").c_str()));
        EXPECT_EQ(1, SSL_CTX_use_PrivateKey_fileFn(context, Path(name + ".key").c_str(),
                                                   SSL_FILETYPE_PEM));
        return context;
    }

  private:
    TestDirectory directory_;
};

// Two connected sockets whose descriptors don't block, so that one thread can play both sides.
struct TestPair {
    explicit TestPair(int flags = SOCK_NONBLOCK) {
        int fds[2];
        EXPECT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | flags, 0, fds));
        client = SSL_SockNew(fds[0], true);
        server = SSL_SockNew(fds[1], true);
    }
    ~TestPair() {
        CloseClient();
        CloseServer();
    }
    void CloseClient() { Close(client); }
    void CloseServer() { Close(server); }

    // Both handshakes to their ends. True when the client's succeeded.
    bool Connect(SSLVerifyParam* verify, SSL_CTX* clientContext, SSL_CTX* serverContext) {
        EXPECT_TRUE(SSL_SetupConnect(client, verify, clientContext));
        EXPECT_TRUE(SSL_SetupAccept(server, serverContext));
        int clientStep = 0;
        int serverStep = 0;
        while (clientStep == 0 || (serverStep == 0 && clientStep == 1)) {
            if (clientStep == 0) {
                clientStep = SSL_TryCompleteConnect(client);
            }
            if (serverStep == 0) {
                serverStep = SSL_TryCompleteAccept(server);
            }
        }
        return clientStep == 1;
    }

    SSLSock* client;
    SSLSock* server;

  private:
    static void Close(SSLSock*& sock) {
        if (sock != nullptr) {
            SSL_SockClose(sock);
            sock = nullptr;
        }
    }
};
