/*
 * Builds small PE images in memory, changes or extends them, and checks what the library opens,
 * hashes, walks and verifies. TestImage::Build lays out the bytes, Open hands them over through
 * ReadBytes, and Hash and Signatures open the image anew on each call, so that a changed byte or
 * size is seen the next time. The vector has to outlive the image, which reads from it through a
 * bare pointer. The last test signs such an image and needs the openssl and osslsigncode programs.
 */
#include "lib/authenticode/authVerify.h"

#include <cstring>
#include <functional>

#include "lib/ssl/testing/sslTest.h"

namespace {

using Bytes = std::vector<uint8_t>;

// A small image: headers, two sections of 512 bytes and 40 bytes behind them.
struct TestImage {
    // Decides how many bytes of the optional header come before the directories: 112 for PE32+, 96
    // otherwise. The offsets behind them move by 16.
    bool plus = true;  // PE32+
    uint32_t directories = 16;
    bool swapSections = false;  // in the table; their place in the file is the same

    static constexpr size_t kPe = 64;
    static constexpr size_t kHeaders = 512;

    Bytes Build() const {
        Bytes bytes(kHeaders + 2 * 512 + 40);
        // The pattern repeats after 256 bytes, so both sections hold the same data, and swapping
        // them changes nothing but the section table.
        for (size_t i = kHeaders; i < bytes.size(); i++) {
            bytes[i] = static_cast<uint8_t>(i * 7);
        }
        auto put = [&](size_t offset, auto value) { memcpy(&bytes[offset], &value, sizeof value); };
        // With 16 directories this is 112 + 128 = 240 for PE32+. The tests count on it: kPe + 24 +
        // 240 = 328 is where the section table begins.
        const uint16_t optionalSize = (plus ? 112 : 96) + 8 * directories;
        put(0, uint16_t{0x5A4D});
        put(60, uint32_t{kPe});
        put(kPe, uint32_t{0x4550});
        put(kPe + 4, uint16_t{0x8664});
        put(kPe + 6, uint16_t{2});
        put(kPe + 20, optionalSize);
        put(kPe + 24, uint16_t(plus ? 0x20B : 0x10B));
        put(kPe + 84, uint32_t{kHeaders});
        put(kPe + (plus ? 132 : 116), directories);
        for (uint32_t i = 0; i < 2; i++) {
            size_t header = kPe + 24 + optionalSize + 40 * i;
            put(header + 16, uint32_t{512});
            // The headers point at 512 and 1024, or at 1024 and 512 when swapped.
            put(header + 20, uint32_t(kHeaders + 512 * (swapSections ? 1 - i : i)));
        }
        return bytes;
    }
    // Offset of the fifth directory, that of the certificate table: 24 bytes of PE signature and
    // file header, 112 or 96 bytes of fields, then 4 * 8 for the directories before it.
    size_t TableEntry() const { return kPe + (plus ? 168 : 152); }
};

bool ReadBytes(void* data, uint64_t offset, void* buffer, size_t size) {
    auto bytes = static_cast<Bytes*>(data);
    // Holds the library to its promise to ask only for bytes inside the image.
    EXPECT_LE(offset + size, bytes->size());
    memcpy(buffer, bytes->data() + offset, size);
    return true;
}

std::unique_ptr<AuthenticodeImage> Open(Bytes& bytes) {
    return std::unique_ptr<AuthenticodeImage>(Authenticode_Open(ReadBytes, bytes.size(), &bytes));
}

std::optional<Bytes> Hash(Bytes& bytes) {
    return Authenticode_HashImage(Open(bytes).get(), &SHA256HashParameters);
}

Bytes Load(const std::string& path) {
    std::string text = ReadFile(path);
    return Bytes(text.begin(), text.end());
}

void Save(const std::string& path, const Bytes& bytes) {
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
}

// Copies the signatures, because the tests use them after the image has been closed. The vector
// travels as user data, since a lambda with captures doesn't convert to a function pointer. A
// failed walk gives nullopt and drops what was found before the failure.
std::optional<std::vector<Bytes>> Signatures(Bytes& bytes) {
    std::vector<Bytes> found;
    bool whole = Authenticode_ForEachSignature(
        Open(bytes).get(),
        [](const AuthenticodeImage*, std::span<const uint8_t> signature, void* data) {
            static_cast<std::vector<Bytes>*>(data)->emplace_back(signature.begin(),
                                                                 signature.end());
            return true;
        },
        &found);
    return whole ? std::optional(found) : std::nullopt;
}

TEST(AuthenticodeTest, RefusesWhatIsNoImage) {
    // Each row sets one byte of a good image of 1576 bytes, then the size. For instance, 1 at byte
    // 62 turns the PE offset from 0x40 into 0x10040, and 4 in the first section's size turns 512
    // into 1024, so that this section runs from 512 to 1536 and over the second one at 1024.
    struct {
        size_t offset;
        uint8_t value;
        size_t size;
        bool opens;
        bool hashes;
    } cases[] = {
        {0, 'M', 1576, true, true},
        {0, 'N', 1576, false, false},
        {TestImage::kPe, 'Q', 1576, false, false},
        {TestImage::kPe + 25, 3, 1576, false, false},  // kind
        {62, 1, 1576, false, false},                   // PE offset outside
        {0, 'M', 63, false, false},
        {0, 'M', 300, false, false},
        {0, 'M', 1500, true, false},                             // a section is cut
        {TestImage::kPe + 85, 0, 1576, true, false},             // headers of no size
        {TestImage::kPe + 87, 1, 1576, true, false},             // and of 16 MiB
        {TestImage::kPe + 7, 0xFF, 1576, true, false},           // more sections than bytes
        {TestImage::kPe + 24 + 240 + 17, 4, 1576, true, false},  // sections that overlap
        {TestImage::kPe + 24 + 240 + 43, 0, 1576, true, true},
        {TestImage::kPe + 24 + 240 + 22, 1, 1576, true, false},  // a section beyond the end
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << row.offset << " " << int(row.value) << " " << row.size);
        Bytes bytes = TestImage().Build();
        bytes[row.offset] = row.value;
        bytes.resize(row.size);
        std::unique_ptr<AuthenticodeImage> image = Open(bytes);
        ASSERT_EQ(row.opens, image != nullptr);
        if (image != nullptr) {
            EXPECT_EQ(row.hashes,
                      Authenticode_HashImage(image.get(), &SHA1HashParameters).has_value());
        }
    }
}

TEST(AuthenticodeTest, SkipsSectionsWithoutData) {
    Bytes bytes = TestImage().Build();
    // Size and file offset are neighbours in the section header, so one copy sets both. The offset
    // lies far beyond the image, but must not matter when the size is 0.
    const uint32_t sizeAndOffset[] = {0, 0xFFFFFFFF};
    memcpy(&bytes[TestImage::kPe + 24 + 240 + 16], sizeAndOffset, sizeof sizeAndOffset);
    EXPECT_TRUE(Hash(bytes));
}

TEST(AuthenticodeTest, LeavesChecksumAndCertificateTableOut) {
    for (bool plus : {false, true}) {
        TestImage layout = {plus};
        Bytes bytes = layout.Build();
        const std::optional<Bytes> digest = Hash(bytes);
        ASSERT_TRUE(digest);

        TestImage swapped = {plus, 16, true};
        Bytes other = swapped.Build();
        EXPECT_NE(digest, Hash(other));  // the table itself differs

        // The checksum's first byte; the field lies 64 bytes into the optional header in both
        // kinds of image.
        bytes[TestImage::kPe + 88]++;
        EXPECT_EQ(digest, Hash(bytes));
        // The table begins at the old end, 1576, and takes 16 bytes. Neither this directory entry
        // nor the bytes it points to may change the digest.
        uint32_t table[] = {static_cast<uint32_t>(bytes.size()), 16};
        memcpy(&bytes[layout.TableEntry()], table, sizeof table);
        bytes.resize(bytes.size() + 16);
        EXPECT_EQ(digest, Hash(bytes));
        bytes[TestImage::kHeaders]++;
        EXPECT_NE(digest, Hash(bytes));
        // The sections end at 1536, and 40 + 16 = 56 bytes follow them.
        table[1] = 60;  // more than follows the sections
        memcpy(&bytes[layout.TableEntry()], table, sizeof table);
        EXPECT_FALSE(Hash(bytes));
    }
    // Four directories: no certificate table, and its place belongs to the digest.
    TestImage few = {true, 4};
    Bytes bytes = few.Build();
    EXPECT_FALSE(Authenticode_HasSignatures(Open(bytes).get()));
    const std::optional<Bytes> digest = Hash(bytes);
    // With four directories the optional header ends at 64 + 24 + 144 = 232, so this is the first
    // byte of the section table.
    bytes[few.TableEntry()]++;
    EXPECT_NE(digest, Hash(bytes));
}

TEST(AuthenticodeTest, WalksTheCertificateTable) {
    const Bytes guid = {0x9d, 0xd2, 0xaf, 0x4a, 0xdf, 0x68, 0xee, 0x49,
                        0x8a, 0xa9, 0x34, 0x7d, 0x37, 0x56, 0x65, 0xa7};
    Bytes wrongGuid = guid;
    wrongGuid[0]++;
    struct Entry {
        uint32_t length;
        uint16_t type;
        Bytes data;
    };
    // An entry's length counts its 8 header bytes, and its place in the table is rounded up to a
    // multiple of 8. Length 11 thus takes 16 bytes, and cutting 5 of them fails the walk although
    // the 11 are there. Type 0x0EF1 needs the 16 bytes of the GUID at the front of its data, for
    // which length 16 leaves no room. The entry of 1 MiB and one byte is passed over, and the one
    // behind it is still found.
    struct {
        std::vector<Entry> entries;
        int cut;    // bytes missing at the end of the table
        int found;  // -1: the walk fails
    } cases[] = {
        {{}, 0, 0},
        {{{11, 2, {1, 2, 3}}}, 0, 1},
        {{{11, 2, {1, 2, 3}}}, 5, -1},
        {{{11, 2, {1, 2, 3}}, {24, 0x0EF1, guid}}, 0, 2},
        {{{24, 0x0EF1, wrongGuid}}, 0, -1},
        {{{16, 0x0EF1, {}}}, 0, -1},
        {{{16, 2, {}}, {16, 1, {}}}, 0, -1},
        {{{7, 2, {}}}, 0, -1},
        {{{17, 2, {}}}, 8, -1},
        {{{0xFFFFFFFF, 2, {}}}, 0, -1},
        {{{0x100001, 2, {}}, {16, 2, {}}}, 0, 1},  // too large to be read
    };
    for (size_t i = 0; i < std::size(cases); i++) {
        SCOPED_TRACE(i);
        TestImage layout;
        Bytes bytes = layout.Build();
        size_t begin = bytes.size();
        for (const Entry& entry : cases[i].entries) {
            size_t offset = bytes.size();
            // Lengths above 16 MiB get just 16 bytes, so that 0xFFFFFFFF neither allocates 4 GiB
            // nor wraps around when 7 is added. The minimum of 8 leaves room for the header fields
            // written below.
            bytes.resize(offset + std::max<size_t>(
                                      8, entry.length > 1 << 24 ? 16 : (entry.length + 7) / 8 * 8));
            memcpy(&bytes[offset], &entry.length, 4);
            memcpy(&bytes[offset + 6], &entry.type, 2);
            std::ranges::copy(entry.data, bytes.begin() + offset + 8);
        }
        bytes.resize(bytes.size() - cases[i].cut);
        uint32_t table[] = {static_cast<uint32_t>(begin),
                            static_cast<uint32_t>(bytes.size() - begin)};
        memcpy(&bytes[layout.TableEntry()], table, sizeof table);
        std::optional<std::vector<Bytes>> found = Signatures(bytes);
        EXPECT_EQ(cases[i].found, found ? static_cast<int>(found->size()) : -1);
        // A table of nonzero size counts here, even one whose walk fails.
        EXPECT_EQ(!cases[i].entries.empty(), Authenticode_HasSignatures(Open(bytes).get()));
    }
}

TEST(AuthenticodeTest, VerifiesSignedImages) {
    SSL_Init(nullptr, nullptr, nullptr);
    TestAuthority authority;
    authority.Sign("signer", "/CN=Signer", "-addext extendedKeyUsage=codeSigning");
    // Has the signer's subject name, so that a comparison by name alone would take it for the
    // signer.
    authority.Sign("other", "/CN=Signer", "-addext extendedKeyUsage=codeSigning");
    authority.Make("impostor", "/CN=Test authority", "-addext basicConstraints=CA:TRUE");
    authority.Sign("old", "/CN=Old signer", "-addext extendedKeyUsage=codeSigning");
    // Comes before the signing, so the signature is made with a certificate that has already
    // expired.
    authority.Expire("old");
    // Each call rewrites the same file, so it is loaded at once. The returned bytes live until the
    // end of the calling statement, as long as the span made from them is in use.
    auto der = [&](const std::string& name) {
        Shell("openssl x509 -outform DER -in " + authority.Path(name + ".crt") + " -out " +
              authority.Path("der"));
        return Load(authority.Path("der"));
    };
    Save(authority.Path("image"), TestImage().Build());

    struct {
        const char* signer;
        const char* digest;
        const AuthenticodeHashParams* params;
    } cases[] = {
        {"signer", "sha256", &SHA256HashParameters},
        {"signer", "sha1", &SHA1HashParameters},
        {"signer", "sha384", nullptr},
        {"old", "sha256", &SHA256HashParameters},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << row.signer << " " << row.digest);
        // Removing the previous output keeps a failed run from passing off the last row's file as
        // its own. The input is the unsigned image each time, which is why exactly one signature
        // is expected.
        Shell("cd " + authority.Path("") + " && rm -f signed && cat " + row.signer +
              ".crt ca.crt > chain && osslsigncode sign -certs chain -key " + row.signer +
              ".key -h " + row.digest + " -in image -out signed");
        Bytes bytes = Load(authority.Path("signed"));
        std::optional<std::vector<Bytes>> signatures = Signatures(bytes);
        ASSERT_TRUE(signatures && signatures->size() == 1);
        Bytes& signature = signatures->front();
        ASSERT_EQ(row.params, Authenticode_HashParamsForSignature(signature));
        // The walk finds a SHA-384 signature too, but without parameters there is no digest to
        // check it against.
        if (row.params == nullptr) {
            continue;
        }
        std::optional<Bytes> digest = Authenticode_HashImage(Open(bytes).get(), row.params);
        ASSERT_TRUE(digest);
        EXPECT_TRUE(Authenticode_VerifySignature(signature, std::nullopt, *digest));
        EXPECT_TRUE(Authenticode_VerifySignature(signature, der(row.signer), *digest));
        EXPECT_TRUE(Authenticode_VerifySignature(signature, der("ca"), *digest));
        for (const char* wrong : {"other", "impostor"}) {
            EXPECT_FALSE(Authenticode_VerifySignature(signature, der(wrong), *digest)) << wrong;
        }
        // An empty or cut certificate has to fail. It must not be taken for nullopt, which leaves
        // the signer open.
        for (size_t length : {0, 9}) {
            EXPECT_FALSE(Authenticode_VerifySignature(signature, std::span(signature).first(length),
                                                      *digest));
        }

        Bytes wrongDigest = *digest;
        wrongDigest[0]++;
        EXPECT_FALSE(Authenticode_VerifySignature(signature, std::nullopt, wrongDigest));
        // A copy, as the intact signature is needed again below. In the DER encoding 32 bytes of
        // headers, content type and version precede the digest algorithm's identifier, so byte 36
        // is the fifth of that identifier.
        Bytes unknownAlgorithm = signature;
        unknownAlgorithm[36] ^= 0x40;
        EXPECT_FALSE(Authenticode_VerifySignature(unknownAlgorithm, der(row.signer), *digest));
        // Bytes 2 and 3 hold the length L of the contents, which start at byte 4 and so end at 3 +
        // L. With 05 10 there, L is 1296 and the last byte is number 1299. The damage stays, so
        // checks that need an intact signature belong above this line.
        signature[3 + signature[2] * 256 + signature[3]]++;  // its last byte, before the padding
        EXPECT_FALSE(Authenticode_VerifySignature(signature, der(row.signer), *digest));
        // Leaves far less than the length in the outer header announces.
        signature.resize(100);
        EXPECT_FALSE(Authenticode_VerifySignature(signature, std::nullopt, *digest));
    }
}

}  // namespace
