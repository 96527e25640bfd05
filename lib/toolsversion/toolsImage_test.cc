// Images with hashes that openssl(1) has signed.
#include "lib/toolsversion/toolsImage.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <fstream>

#include "lib/cdromlib/toolsISO.h"
#include "lib/crypto/cryptoHash.h"
#include "lib/http/testing/httpTestServer.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/pollDefault/pollDefault.h"

namespace {

using Bytes = std::vector<uint8_t>;
// No multiple of the block sizes in use, so the last block is a short one: with 4,096 there are 25
// blocks, the last with 100,000 - 24 * 4,096 = 1,696 bytes.
constexpr size_t kImageSize = 100'000;

// Makes keys, certificates and an image in a directory of its own for each test. A test writes the
// hash file, signs it and then loads it. Sign works on the bytes that are on the disk at that
// moment, so a change to the hashes calls for a new signature.
class ToolsImage : public testing::Test {
  protected:
    void SetUp() override {
        if (system("which openssl >/dev/null") != 0) {
            GTEST_SKIP() << "needs openssl";
        }
        for (const char* who : {"maker", "other", "partner"}) {
            Shell("openssl req -x509 -newkey rsa:2048 -nodes -days 2 -subj /O=" + std::string(who) +
                  " -keyout " + who + ".key -out " + who + ".pem");
        }
        // The signer's certificate is issued by the maker. The request stays in s.csr, from which
        // another test has a second certificate made for the same key.
        Shell("openssl req -newkey rsa:2048 -nodes -subj /CN=signer -keyout signer.key -out s.csr");
        Shell(
            "openssl x509 -req -in s.csr -CA maker.pem -CAkey maker.key -set_serial 7 -days 2 "
            "-out signer.pem");
        trust_ = {Path("maker.pem"), Path("maker.crl"), Path("partner.pem"), Path("partner.crl")};
        for (size_t i = 0; i < kImageSize; i++) {
            // i * 7 alone repeats every 256 bytes and would make all full blocks equal. The shift
            // adds the number of the 512-byte block, below 196 here, so no two blocks are the same
            // and a mix-up shows.
            image_.push_back(static_cast<uint8_t>(i * 7 + (i >> 9)));
        }
        Write("t.iso", image_);
    }
    std::string Path(const std::string& name) const { return directory_.Path(name); }
    void Write(const std::string& name, const Bytes& bytes) const {
        std::ofstream(Path(name)) << std::string(bytes.begin(), bytes.end());
    }
    void Shell(const std::string& command) const {
        // The newline ends the command before the brace, so callers need no semicolon. A failure
        // here leaves only Shell: the test goes on, marked as failed.
        ASSERT_EQ(system(("cd " + Path(".") + " && { " + command + "\n} >/dev/null 2>&1").c_str()),
                  0)
            << command;
    }

    // Lays out a header of 512 bytes and behind it one SHA-256 digest of 32 bytes for each block.
    // The signature's fields at 80 and 88 stay 0, which goes with a signature in a file of its
    // own.
    Bytes HashFile(uint32_t blockSize) const {
        const uint64_t count = (kImageSize + blockSize - 1) / blockSize;
        Bytes file(512 + count * 32);
        memcpy(file.data(), "A Zorvan External Hashdata File", 32);
        StoreLittleEndian<uint32_t>(file.data() + 32, 512);
        StoreLittleEndian<uint32_t>(file.data() + 44, blockSize);
        StoreLittleEndian<uint32_t>(file.data() + 48, 32);
        StoreLittleEndian<uint64_t>(file.data() + 64, 512);
        StoreLittleEndian<uint64_t>(file.data() + 72, count);
        memcpy(file.data() + 96, "SHA-256", 8);
        const CryptoHash* hash;
        EXPECT_EQ(CryptoHash_FromString("SHA-256", &hash), CryptoError::Success);
        for (uint64_t i = 0; i < count; i++) {
            const size_t start = i * blockSize;
            const size_t length = std::min<size_t>(blockSize, kImageSize - start);
            EXPECT_EQ(CryptoHash_Compute(hash, std::span(image_).subspan(start, length),
                                         std::span(file).subspan(512 + i * 32, 32)),
                      CryptoError::Success);
        }
        return file;
    }
    void Sign(const std::string& signer) const {
        // Without -nodetach the signature doesn't carry the data, and -binary keeps openssl from
        // changing line ends in it.
        Shell("openssl smime -sign -binary -outform PEM -in t.iso.sha -signer " + signer +
              ".pem -inkey " + signer + ".key -out t.iso.sig");
    }
    bool Load() {
        return ToolsISO_LoadHashFile(Path("t.iso"), kImageSize, ToolsISOHashes::Required, trust_,
                                     &hashes_);
    }

    const TestDirectory directory_;
    ZlkSignTrust trust_;
    Bytes image_;
    std::unique_ptr<ToolsISOHashData> hashes_;
};

TEST_F(ToolsImage, TrustsTheMakerAlone) {
    EXPECT_FALSE(Load());
    Write("t.iso.sha", HashFile(4096));
    EXPECT_FALSE(Load());
    for (const auto& [signer, isTrusted] :
         {std::pair("maker", true), {"signer", true}, {"other", false}, {"partner", false}}) {
        Sign(signer);
        EXPECT_EQ(Load(), isTrusted) << signer;
    }

    Sign("signer");
    Shell(
        "touch index.txt; echo 01 >number; printf '[ca]\\ndefault_ca=c\\n[c]\\n"
        "database=index.txt\\ncrlnumber=number\\ndefault_md=sha256\\ndefault_crl_days=2\\n' >c");
    const std::string authority = "openssl ca -config c -cert maker.pem -keyfile maker.key ";
    Shell(authority + "-gencrl -out maker.crl");
    EXPECT_TRUE(Load());
    Shell(authority + "-revoke signer.pem");
    // Revoking only marks the certificate in index.txt; the list has to be made anew to carry it.
    Shell(authority + "-gencrl -out maker.crl");
    EXPECT_FALSE(Load());
    // A list that can't be read fails even the maker's own signature, rather than counting as no
    // list.
    Shell("echo '-----BEGIN X509 CRL-----' >maker.crl; echo rubbish >>maker.crl");
    Sign("maker");
    EXPECT_FALSE(Load());
}

// The list counts whether or not the signature brings along the certificate of who has issued it.
TEST_F(ToolsImage, AnAuthorityRevokesTheMaker) {
    Write("t.iso.sha", HashFile(4096));
    Shell(
        "echo subjectKeyIdentifier=hash >x; openssl x509 -req -in s.csr -CA maker.pem -CAkey "
        "maker.key -set_serial 8 -days 2 -extfile x -out leaf.pem");
    // The trusted certificate is now one that the maker has issued, so the list comes from its
    // issuer and names the trusted certificate itself.
    trust_.certificate = Path("leaf.pem");
    for (const char* extensions :
         {"", "crl_extensions=e\\n[e]\\nauthorityKeyIdentifier=keyid\\n"}) {
        SCOPED_TRACE(extensions);
        Shell(
            "rm -f index.txt*; touch index.txt; echo 01 >number; printf "
            "'[ca]\\ndefault_ca=c\\n[c]\\n"
            "database=index.txt\\ncrlnumber=number\\ndefault_md=sha256\\ndefault_crl_days=2\\n" +
            std::string(extensions) + "' >c");
        const std::string authority = "openssl ca -config c -cert maker.pem -keyfile maker.key ";
        for (const char* more : {"", " -certfile maker.pem"}) {
            SCOPED_TRACE(more);
            Shell(
                "openssl smime -sign -binary -outform PEM -in t.iso.sha -signer leaf.pem "
                "-inkey signer.key -out t.iso.sig" +
                std::string(more));
            // The database is emptied so that the revocation of the round before doesn't carry
            // over into the next list.
            Shell("rm -f index.txt; touch index.txt");
            Shell(authority + "-gencrl -out maker.crl");
            EXPECT_TRUE(Load());
            Shell(authority + "-revoke leaf.pem");
            Shell(authority + "-gencrl -out maker.crl");
            EXPECT_FALSE(Load());
        }
    }
}

TEST_F(ToolsImage, TakesASignatureInTheSameFile) {
    Bytes hashes = HashFile(4096);
    Bytes signature;
    StoreLittleEndian<uint64_t>(hashes.data() + 80, hashes.size());
    for (int i = 0; i < 2; i++) {  // the second one knows its length
        // The length is among the signed bytes, so the first round signs with 0 only to learn it.
        // The second signs with the real one, which holds as long as both signatures are equally
        // long.
        StoreLittleEndian<uint64_t>(hashes.data() + 88, signature.size());
        Write("t.iso.sha", hashes);
        Sign("maker");
        ASSERT_TRUE(ToolsISO_ReadFile(Path("t.iso.sig"), &signature));
    }
    Shell("cat t.iso.sig >>t.iso.sha; rm t.iso.sig");
    EXPECT_TRUE(Load());
    // Byte 600 is in the third digest (600 - 512 = 88, and 88 / 32 = 2), so a signed hash is
    // altered here while the header stays as it was.
    hashes[600] ^= 1;
    hashes.insert(hashes.end(), signature.begin(), signature.end());
    Write("t.iso.sha", hashes);
    EXPECT_FALSE(Load());
}

TEST_F(ToolsImage, TellsWhoHasSigned) {
    const Bytes data = {'d', 'a', 't', 'a'};
    const auto read = [&](const char* name) {
        Bytes bytes;
        EXPECT_TRUE(ToolsISO_ReadFile(Path(name), &bytes));
        return bytes;
    };
    Write("data", data);
    for (const auto& [signer, type] : {std::pair("maker", ZlkSignerType::Maker),
                                       {"partner", ZlkSignerType::Partner},
                                       {"other", ZlkSignerType::InvalidCertificate}}) {
        SCOPED_TRACE(signer);
        const std::string command = "openssl smime -sign -binary -outform PEM -in data -signer " +
                                    std::string(signer) + ".pem -inkey " + signer + ".key -out ";
        Shell(command + "beside");
        Shell(command + "within -nodetach");
        ZlkSignResult result;
        std::string error;
        std::string content;
        ASSERT_TRUE(ZlkSign_Verify(read("beside"), data, trust_, &result, &error)) << error;
        EXPECT_EQ(result.type, type);
        EXPECT_EQ(result.content, "data");
        EXPECT_EQ(result.organization, signer);
        // A true result says only that the signature could be read; the verdict is in the type,
        // and the content stays empty when the data don't match.
        ASSERT_TRUE(ZlkSign_Verify(read("beside"), image_, trust_, &result, &error)) << error;
        EXPECT_EQ(result.type, ZlkSignerType::InvalidCertificate);
        EXPECT_EQ(result.content, "");
        // Both the maker and the partner count here, unlike for the hashes of an image.
        EXPECT_EQ(ZlkSign_IsSigned(read("within"), trust_, &error),
                  type != ZlkSignerType::InvalidCertificate);
        // This holds for "other" too: taking the content out says nothing about who has signed it.
        EXPECT_TRUE(ZlkSign_GetContent(read("within"), &content, &error)) << error;
        EXPECT_EQ(content, "data");
        EXPECT_FALSE(ZlkSign_IsSigned(read("beside"), trust_, &error));
        EXPECT_FALSE(ZlkSign_GetContent(read("beside"), &content, &error));
        EXPECT_FALSE(ZlkSign_GetContent(data, &content, &error));
    }
}

TEST_F(ToolsImage, FindsChangedBlocks) {
    for (const uint32_t blockSize : {512, 2048, 4096}) {
        Write("t.iso.sha", HashFile(blockSize));
        Sign("maker");
        ASSERT_TRUE(Load());
        EXPECT_TRUE(ToolsISO_VerifyData(*hashes_, 0, image_));
        Bytes changed = image_;
        // The last byte is in the short block, which a check that stops at the last full block
        // would miss.
        changed.back() ^= 1;
        EXPECT_FALSE(ToolsISO_VerifyData(*hashes_, 0, changed));
        changed.push_back(0);
        EXPECT_FALSE(ToolsISO_VerifyData(*hashes_, 0, changed));
        EXPECT_FALSE(ToolsISO_VerifyData(*hashes_, 100, image_));
    }
}

// Whoever is between could change what comes over plain HTTP.
TEST_F(ToolsImage, AnImageOnAServerNeedsSignedHashes) {
    const HttpTestServer server([&](int, const std::string& request) -> std::string {
        // The path ends at the query or at the space before the protocol, so "/t.iso?key=1" finds
        // t.iso. The file is read anew for each request, so changes made in the test show at once.
        const std::string name = request.substr(request.find('/') + 1);
        std::ifstream file(Path(name.substr(0, name.find_first_of("? "))));
        const std::string bytes{std::istreambuf_iterator(file), {}};
        const size_t range = request.find("bytes=");
        size_t first = 0;
        size_t last = 0;
        if (bytes.empty()) {
            return "HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\n\r\n";
        }
        // Without a range the answer has the length but no body, as for a HEAD request.
        if (range == std::string::npos ||
            sscanf(&request[range], "bytes=%zu-%zu", &first, &last) != 2) {
            return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(bytes.size()) +
                   "\r\n\r\n";
        }
        const std::string part = bytes.substr(first, last + 1 - first);
        return "HTTP/1.1 206 Partial Content\r\nContent-Range: bytes " + std::to_string(first) +
               "-" + std::to_string(last) + "/" + std::to_string(bytes.size()) +
               "\r\nContent-Length: " + std::to_string(part.size()) + "\r\n\r\n" + part;
    });
    using Result = ToolsISOReader::Result;
    PollDefault_Init();
    std::unique_ptr<ToolsISOReader> reader;
    const auto open = [&](const std::string& name) {
        return ToolsISOReader::Open(name, ToolsISOHashes::Optional, trust_, &reader);
    };
    const std::string url = server.Url("/t.iso?key=1");
    EXPECT_EQ(open(server.Url("/none.iso")), Result::Inaccessible);
    // The same image without hashes opens from the disk but not from the server, though hashes are
    // Optional for both.
    EXPECT_EQ(open(Path("t.iso")), Result::Success);
    EXPECT_EQ(open(url), Result::BadSignature);
    Write("t.iso.sha", HashFile(4096));
    Sign("maker");
    // Changed after the hashes were made, so opening still succeeds and only reads that touch the
    // block find out.
    image_[50'000] ^= 1;
    Write("t.iso", image_);
    for (const std::string& name : {Path("t.iso"), url}) {
        SCOPED_TRACE(name);
        ASSERT_EQ(open(name), Result::Success);
        Bytes data(10'000);
        // None of these touches block 12, which has the changed byte (50,000 / 4,096 = 12.2): the
        // read at 7,777 ends in block 4, and the one at 90,000 runs exactly to the end of the
        // image.
        for (const uint64_t offset : {0, 4'096, 7'777, 90'000}) {
            ASSERT_TRUE(reader->Read(data, offset));
            EXPECT_TRUE(std::equal(data.begin(), data.end(), image_.begin() + offset));
        }
        EXPECT_FALSE(reader->Read(data, 45'000));
        // One byte beyond the end: 90,001 + 10,000 = 100,001.
        EXPECT_FALSE(reader->Read(data, 90'001));
    }
    // The reader has to go before the poll that it was opened under.
    reader.reset();
    Poll_Exit();
}

TEST_F(ToolsImage, RefusesBadHeaders) {
    const Bytes good = HashFile(2048);
    EXPECT_NE(ToolsISO_ParseHashData(good), nullptr);
    // Each pair spoils one field of a good file. The values of ~0 are for sums that wrap: (2^64 -
    // 1) * 32 is -32 in 64 bits, which would make a huge count look small.
    for (const auto& [offset, value] : {std::pair<size_t, uint64_t>(0, 0),
                                        {32, 100},
                                        {44, 0},
                                        {44, 8192},
                                        {44, 3000},
                                        {48, 20},
                                        {64, 0},
                                        {64, ~uint64_t{0}},
                                        {72, 0},
                                        {72, ~uint64_t{0}},
                                        {80, 1000},
                                        {88, 1},  // a hash that isn't signed
                                        {88, ~uint64_t{0}},
                                        {96, 0}}) {
        Bytes bad = good;
        const size_t width = offset < 64 ? 4 : 8;
        memcpy(bad.data() + offset, &value, width);
        EXPECT_EQ(ToolsISO_ParseHashData(bad), nullptr) << offset << " " << value;
    }
}

}  // namespace
