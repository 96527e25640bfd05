/*
 * Checks what a TLS client makes of the revocation lists that a server's certificate names.
 * openssl commands make the certificates, MakeList makes the lists, and ListServer hands them out
 * from its own thread, since the test's thread plays both ends of each handshake. A table then
 * pairs certificates with modes and expects certain problems and a number of HTTP requests. The
 * map of lists has to be complete before the first handshake, because the server's thread reads it
 * without a lock.
 */
#include <netinet/in.h>
#include <unistd.h>

#include <atomic>
#include <map>
#include <thread>

#include "lib/ssl/testing/sslTest.h"

namespace {

// Serves files over HTTP on a port of its own, a connection at a time.
class ListServer {
  public:
    // The port stays 0 in the zeroed address, so the kernel picks a free one and getsockname reads
    // it back. Listening starts before the thread does, so a client can connect as soon as the
    // constructor returns.
    ListServer() {
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        listener_ = socket(AF_INET, SOCK_STREAM, 0);
        EXPECT_EQ(0, bind(listener_, reinterpret_cast<sockaddr*>(&address), size));
        EXPECT_EQ(0, listen(listener_, 8));
        getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
        port_ = ntohs(address.sin_port);
        thread_ = std::thread([this] { Serve(); });
    }
    ~ListServer() {
        // On Linux, shutdown makes the pending accept fail, which ends the thread's loop. Closing
        // waits for the join, or the descriptor's number could be reused while the thread still
        // accepts on it.
        shutdown(listener_, SHUT_RDWR);
        thread_.join();
        close(listener_);
    }

    std::string Url(const std::string& name) const {
        return "http://127.0.0.1:" + std::to_string(port_) + "/" + name;
    }

    std::map<std::string, std::string> files;  // not changed while clients connect
    std::atomic<int> requests = 0;

  private:
    void Serve() {
        int client;
        while ((client = accept(listener_, nullptr, nullptr)) >= 0) {
            std::string request;
            char buffer[1024];
            ssize_t got;
            while (request.find("\r\n\r\n") == std::string::npos &&
                   (got = read(client, buffer, sizeof buffer)) > 0) {
                request.append(buffer, got);
            }
            // Counted before the answer goes out, so a client that has its answer is already in
            // the count.
            requests++;
            // In "GET /good HTTP/1.0" the next blank after offset 5 is at 9, which leaves 4
            // characters, "good".
            std::string name = request.substr(5, request.find(' ', 5) - 5);  // "GET /NAME HTTP..."
            auto file = files.find(name);
            std::string response =
                file == files.end()
                    ? "HTTP/1.0 404 Not Found\r\n\r\n"
                    : "HTTP/1.0 200 OK\r\nContent-Length: " + std::to_string(file->second.size()) +
                          "\r\n\r\n" + file->second;
            EXPECT_EQ(ssize_t(response.size()), write(client, response.data(), response.size()));
            close(client);
        }
    }

    int listener_;
    int port_;
    std::thread thread_;
};

// A list of the authority `ca` that revokes `serials`. `validity`: options of openssl ca.
// `extension`: a line of its configuration.
std::string MakeList(const TestAuthority& authority, const std::string& ca,
                     const std::vector<std::string>& serials, const std::string& validity,
                     const std::string& extension = "") {
    // Each call overwrites the same files, so the list is returned as bytes and calls mustn't
    // overlap.
    std::ofstream(authority.Path("ca.conf"))
        << "[ca]\ndefault_ca=own\n[own]\ndefault_md=sha256\ndatabase=" << authority.Path("index")
        << "\n"
        << (extension.empty() ? "" : "crl_extensions=list\n[list]\n" + extension + "\n");
    std::ofstream index(authority.Path("index"));
    for (const std::string& serial : serials) {
        // Fields of openssl's database, split by tabs: R for revoked, expiry, time of revocation,
        // serial in hex, file, subject. Without such lines the list revokes nothing.
        index << "R\t491231235959Z\t200101000000Z\t" << serial << "\tunknown\t/CN=x\n";
    }
    index.close();
    Shell("openssl ca -gencrl -config " + authority.Path("ca.conf") + " -cert " +
          authority.Path(ca + ".crt") + " -keyfile " + authority.Path(ca + ".key") + " " +
          validity + " -out " + authority.Path("list.pem"));
    Shell("openssl crl -outform DER -in " + authority.Path("list.pem") + " -out " +
          authority.Path("list"));
    return ReadFile(authority.Path("list"));
}

TEST(SSLVerifyLinuxTest, AsksTheListsThatCertificatesName) {
    SSL_Init(nullptr, nullptr, nullptr);
    ListServer server;
    TestAuthority authority;
    // Has the authority's name but another key, so its list seems to come from the right issuer
    // until the signature is checked.
    authority.Make("impostor", "/CN=Test authority", "-addext basicConstraints=CA:TRUE");
    authority.Sign("none", "/CN=host.test", "");
    authority.Sign("secure", "/CN=host.test",
                   "-addext crlDistributionPoints=URI:https://127.0.0.1:1/x");
    for (const char* name : {"good", "revoked", "missing", "forged", "old", "old-revoked", "scoped",
                             "part", "authorities", "delta", "foreign", "own"}) {
        // Nothing is stored under "second", so a row with 2 requests tried both addresses in vain,
        // and a row with 1 stopped at the first list it got.
        authority.Sign(name, "/CN=host.test",
                       "-addext crlDistributionPoints=URI:" + server.Url(name) +
                           ",URI:" + server.Url("second"));
    }
    auto serial = [&](const std::string& name) {
        std::string line =
            Shell("openssl x509 -noout -serial -in " + authority.Path(name + ".crt"));
        // Drops "serial=" and the newline: of the 12 characters in "serial=0A1B\n", the 4 from
        // offset 7 remain.
        return line.substr(7, line.size() - 8);
    };
    std::vector<std::string> many = {serial("revoked")};
    // Adds the serials 10000000 to 10001387. Each entry takes 23 bytes in DER, which brings the
    // list above 100,000 bytes.
    for (int i = 0; i < 5000; i++) {
        char text[16];
        snprintf(text, sizeof text, "%08X", 0x10000000 + i);
        many.push_back(text);
    }
    const std::string past = "-crl_lastupdate 20200101000000Z -crl_nextupdate 20200201000000Z";
    server.files["good"] = MakeList(authority, "ca", {"01"}, "-crldays 1");
    server.files["revoked"] = MakeList(authority, "ca", many, "-crldays 1");
    server.files["forged"] = MakeList(authority, "impostor", {}, "-crldays 1");
    server.files["old"] = MakeList(authority, "ca", {}, past);
    server.files["old-revoked"] = MakeList(authority, "ca", {serial("old-revoked")}, past);
    EXPECT_GT(server.files["revoked"].size(), 100'000u);
    const std::string scope = "issuingDistributionPoint=critical,";
    server.files["scoped"] = MakeList(authority, "ca", {}, "-crldays 1",
                                      scope + "onlyuser:TRUE,fullname:URI:" + server.Url("scoped"));
    server.files["part"] =
        MakeList(authority, "ca", {}, "-crldays 1", scope + "fullname:URI:" + server.Url("other"));
    server.files["authorities"] =
        MakeList(authority, "ca", {}, "-crldays 1", scope + "onlyCA:TRUE");
    server.files["delta"] =
        MakeList(authority, "ca", {}, "-crldays 1", "2.5.29.27=critical,DER:020101");
    authority.Make("stranger", "/CN=Another authority", "-addext basicConstraints=CA:TRUE");
    server.files["foreign"] = MakeList(authority, "stranger", {}, "-crldays 1");
    server.files["own"] = MakeList(authority, "own", {}, "-crldays 1");
    // Makes the clients trust the stranger too: the signer of "foreign" is trusted but still isn't
    // the certificate's issuer.
    std::ofstream(authority.Path("ca.crt"), std::ios::app) << authority.Pem("stranger");

    using Mode = SSLCRLMode;
    // Off outweighs `required`: no request is made and even "revoked" passes. When the named lists
    // can't be had, Strict or `required` makes that a problem; when the certificate names none,
    // only `required` does. A lapsed list still revokes in Lenient mode.
    struct {
        const char* certificate;
        Mode mode;
        bool required;
        int requests;
        uint64_t problems;  // 0: accepted
    } cases[] = {
        {"good", Mode::Strict, true, 1, 0},
        {"revoked", Mode::Lenient, false, 1, SSL_PROBLEM_LEAF_REVOKED},
        {"revoked", Mode::Off, true, 0, 0},
        {"missing", Mode::Unset, false, 2, 0},
        {"missing", Mode::Strict, false, 2, SSL_PROBLEM_LEAF_CRL},
        {"missing", Mode::Lenient, true, 2, SSL_PROBLEM_LEAF_CRL},
        {"none", Mode::Strict, false, 0, 0},
        {"none", Mode::Lenient, true, 0, SSL_PROBLEM_LEAF_CRL},
        {"secure", Mode::Lenient, false, 0, 0},
        {"secure", Mode::Strict, false, 0, SSL_PROBLEM_LEAF_CRL},
        {"forged", Mode::Lenient, false, 1, SSL_PROBLEM_LEAF_SIGNATURE},
        {"old", Mode::Lenient, false, 1, 0},
        {"old", Mode::Strict, false, 1, SSL_PROBLEM_LEAF_TIME},
        {"old-revoked", Mode::Lenient, false, 1, SSL_PROBLEM_LEAF_REVOKED},
        // Genuine lists that say nothing about the certificate.
        {"scoped", Mode::Strict, false, 1, 0},
        {"part", Mode::Strict, false, 1, SSL_PROBLEM_LEAF_CRL},
        {"authorities", Mode::Strict, false, 1, SSL_PROBLEM_LEAF_CRL},
        {"delta", Mode::Strict, false, 1, SSL_PROBLEM_LEAF_CRL},
        {"foreign", Mode::Lenient, false, 1, 0},
        {"foreign", Mode::Strict, false, 1, SSL_PROBLEM_LEAF_CRL},
        {"own", Mode::Lenient, false, 1, SSL_PROBLEM_LEAF_CRL},  // signed by the peer itself
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message()
                     << row.certificate << " mode " << int(row.mode) << " " << row.required);
        SSL_CTX* clients = SSL_NewDefaultContext();
        SSL_CTX* servers = authority.Context(row.certificate);
        EXPECT_TRUE(SSL_LoadVerifyLocations(clients, authority.Path("ca.crt").c_str(), nullptr));
        SSLVerifyParam verify;
        verify.hostName = "host.test";
        verify.checkRevocation = true;
        verify.crlMode = row.mode;
        verify.crlRequired = row.required;
        server.requests = 0;
        EXPECT_EQ(row.problems == 0, TestPair().Connect(&verify, clients, servers));
        EXPECT_EQ(row.problems, verify.problems) << verify.problemText;
        EXPECT_EQ(row.requests, server.requests);

        // Others on the same context didn't ask for the check.
        verify.checkRevocation = false;
        // Uses the context of the checked connection again: a check stored there would show as a
        // refusal of "revoked" or as further requests.
        EXPECT_TRUE(TestPair().Connect(&verify, clients, servers));
        EXPECT_TRUE(TestPair().Connect(nullptr, clients, servers));
        EXPECT_EQ(row.requests, server.requests);
        SSL_FreeContext(clients);
        SSL_FreeContext(servers);
    }
}

}  // namespace
