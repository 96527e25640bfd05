// RSA and DSA keys, against the command-line tool of the library.
#include <cstdlib>
#include <fstream>

#include "lib/crypto/testing/cryptoTest.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

// GoogleTest constructs a new fixture object for each test, so directory_ is made anew and nothing
// is handed on from one test to the next. The tests put files there with Write or the tool, and
// get them back with Read.
class AsymmetricKey : public testing::Test {
  protected:
    void Write(const std::string& name, std::string_view text) {
        // The stream is a temporary: it is flushed and closed at the end of this statement, so a
        // command that runs next finds the whole file. Binary mode matters because signatures pass
        // through here as well as PEM texts.
        std::ofstream(directory_.Path(name), std::ios::binary) << text;
    }
    std::string Read(const std::string& name) {
        // A file that can't be opened gives an empty string and no error, so its absence only
        // shows in what the caller does with the text.
        std::ifstream file(directory_.Path(name), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    // Runs openssl in the directory.
    bool OpenSSL(const std::string& arguments) {
        // Zero needs both commands to succeed, because && skips openssl when cd fails. The output
        // is thrown away, so a caller learns nothing but true or false.
        return system(("cd " + directory_.Path() + " && openssl " + arguments + " >/dev/null 2>&1")
                          .c_str()) == 0;
    }

    TestDirectory directory_;
};

TEST_F(AsymmetricKey, SignaturesAreThoseOfOthers) {
    for (const char* cipher : {"RSA-2048", "DSA-1024"}) {
        std::unique_ptr<CryptoKey> key, publicKey;
        ASSERT_EQ(CryptoKey_Generate(Cipher(cipher), &key), CryptoError::Success);
        EXPECT_TRUE(CryptoKey_HasPrivateKey(key.get()));
        ASSERT_EQ(CryptoKey_GetPublicKey(key.get(), &publicKey), CryptoError::Success);
        EXPECT_FALSE(CryptoKey_HasPrivateKey(publicKey.get()));
        SecretText text;
        ASSERT_EQ(CryptoKey_Export(key.get(), "pass", &text), CryptoError::Success);
        Write("key.pem", text);
        Write("data", "some data");
        // The tool derives the public key from the exported private key. The checks below
        // therefore cover the export too: a wrongly written key would give a public.pem that
        // doesn't match the signatures.
        ASSERT_TRUE(OpenSSL("pkey -in key.pem -passin pass:pass -pubout -out public.pem"));

        // The first element fixes the type as a pair of const char*, which is what lets the second
        // be written as bare braces.
        for (const auto& [hash, option] : {std::pair("SHA-1", "-sha1"), {"SHA-256", "-sha256"}}) {
            SecretBytes signature;
            ASSERT_EQ(
                CryptoKey_Sign(key.get(), Secret_AsBytes("some data"), Hash(hash), &signature),
                CryptoError::Success);
            Write("signature", Secret_AsText(signature));
            // The tool hashes the file "data", which holds exactly the nine bytes signed above,
            // without a newline. One more byte would make the verification fail.
            EXPECT_TRUE(OpenSSL(std::string("dgst ") + option +
                                " -verify public.pem -signature signature data"))
                << cipher << " " << hash;
            EXPECT_EQ(CryptoKey_Verify(publicKey.get(), Secret_AsBytes("some data"), Hash(hash),
                                       signature),
                      CryptoError::Success);
            // The signature is the valid one from above and only the text differs, so the result
            // must be Failed and not an error of another kind.
            EXPECT_EQ(CryptoKey_Verify(publicKey.get(), Secret_AsBytes("more data"), Hash(hash),
                                       signature),
                      CryptoError::Failed);
            // Signing needs the private half. This comes last in the loop because it names the
            // signature as its output, and nothing reads it afterwards.
            EXPECT_EQ(CryptoKey_Sign(publicKey.get(), Secret_AsBytes("some data"), Hash(hash),
                                     &signature),
                      CryptoError::InvalidOperation);
        }
    }
}

TEST_F(AsymmetricKey, Texts) {
    ASSERT_TRUE(OpenSSL("genrsa -traditional -out old.pem 2048"));
    // This writes the bare PKCS #1 form of the public key, unlike the -pubout of the test above,
    // which writes the general form that also names the algorithm.
    ASSERT_TRUE(OpenSSL("rsa -in old.pem -RSAPublicKey_out -out public.pem"));
    // Here the encryption is described in the PEM headers, while the pkcs8 command below puts it
    // inside the encoded structure. Import has to handle a password in both places.
    ASSERT_TRUE(OpenSSL("rsa -in old.pem -traditional -aes256 -passout pass:pass -out locked.pem"));
    ASSERT_TRUE(OpenSSL("pkcs8 -topk8 -in old.pem -passout pass:pass -out pkcs8.pem"));
    // 3072 bits are a modulus of 384 bytes. The table of ciphers has RSA with 256 and 512 bytes
    // only, so this well-formed key must be refused.
    ASSERT_TRUE(OpenSSL("genrsa -out odd.pem 3072"));
    ASSERT_TRUE(OpenSSL("genpkey -algorithm ED25519 -out other.pem"));
    // The tool writes the DSA parameters as a block of their own before the private key, so Import
    // has to find the key behind them.
    ASSERT_TRUE(OpenSSL("dsaparam -genkey -out dsa.pem 1024"));
    // The locked files appear with the right password and with none, and locked.pem also with a
    // wrong one. In refused cases isPrivate is never looked at.
    const struct {
        const char* file;
        const char* password;
        const char* cipher;  // null: refused
        bool isPrivate;
    } kCases[] = {
        {"old.pem", nullptr, "RSA-2048", true},   {"public.pem", nullptr, "RSA-2048", false},
        {"locked.pem", "pass", "RSA-2048", true}, {"locked.pem", "word", nullptr, false},
        {"locked.pem", nullptr, nullptr, false},  {"pkcs8.pem", "pass", "RSA-2048", true},
        {"pkcs8.pem", nullptr, nullptr, false},   {"odd.pem", nullptr, nullptr, false},
        {"other.pem", nullptr, nullptr, false},   {"dsa.pem", nullptr, "DSA-1024", true},
    };
    for (const auto& c : kCases) {
        std::unique_ptr<CryptoKey> key;
        const CryptoError error = CryptoKey_Import(Read(c.file), c.password, &key);
        EXPECT_EQ(error == CryptoError::Success, c.cipher != nullptr) << c.file;
        // This has to be an ASSERT: a key that is missing against expectation would be skipped
        // below, and an unexpected one would reach Cipher with a null name.
        ASSERT_EQ(key != nullptr, c.cipher != nullptr) << c.file;
        if (key == nullptr) {
            continue;
        }
        EXPECT_EQ(CryptoKey_GetCipher(key.get()), Cipher(c.cipher));
        EXPECT_EQ(CryptoKey_HasPrivateKey(key.get()), c.isPrivate) << c.file;

        SecretText text;
        std::unique_ptr<CryptoKey> again;
        // The round trip also runs for public.pem, so Export and Import must work without a
        // private half. A null password is used both ways.
        ASSERT_EQ(CryptoKey_Export(key.get(), nullptr, &text), CryptoError::Success);
        ASSERT_EQ(CryptoKey_Import(text, nullptr, &again), CryptoError::Success);
        EXPECT_TRUE(
            std::ranges::equal(CryptoKey_GetKeyData(again.get()), CryptoKey_GetKeyData(key.get())));
    }
}

TEST_F(AsymmetricKey, Encryption) {
    std::unique_ptr<CryptoKey> key, dsaKey;
    ASSERT_EQ(CryptoKey_Generate(Cipher("RSA-2048"), &key), CryptoError::Success);
    // OAEP with SHA-1 takes 2 * 20 + 2 = 42 bytes, and 256 - 42 = 214. PKCS1 padding takes 11,
    // which would leave 245, but the limit expected here is one byte lower. Each pair of cases
    // stands on both sides of its limit.
    const struct {
        CryptoPadding padding;
        size_t length;
        CryptoError error;
    } kCases[] = {
        {CryptoPadding::OAEP, 214, CryptoError::Success},
        {CryptoPadding::OAEP, 215, CryptoError::BufferSize},
        {CryptoPadding::PKCS1, 244, CryptoError::Success},
        {CryptoPadding::PKCS1, 245, CryptoError::BufferSize},
    };
    for (const auto& c : kCases) {
        const SecretBytes plain(c.length, 9);
        SecretBytes encrypted, decrypted;
        ASSERT_EQ(CryptoKey_PublicEncrypt(key.get(), c.padding, plain, &encrypted), c.error);
        if (c.error == CryptoError::Success) {
            // RSA output is as long as the modulus whatever the length of the input: 2048 / 8 =
            // 256.
            EXPECT_EQ(encrypted.size(), 256u);
            EXPECT_EQ(CryptoKey_PrivateDecrypt(key.get(), c.padding, encrypted, &decrypted),
                      CryptoError::Success);
            EXPECT_EQ(decrypted, plain);
        }
    }
    ASSERT_EQ(CryptoKey_Generate(Cipher("DSA-1024"), &dsaKey), CryptoError::Success);
    SecretBytes output;
    // DSA can only sign. The input is empty in both calls, and the error must still name the
    // operation and not the size.
    EXPECT_EQ(CryptoKey_EncryptWithMAC(dsaKey.get(), CryptoKeyedHash_HMAC_SHA_1, {}, &output),
              CryptoError::InvalidOperation);
    EXPECT_EQ(CryptoKey_DecryptWithMAC(dsaKey.get(), CryptoKeyedHash_HMAC_SHA_1, {}, &output),
              CryptoError::InvalidOperation);
}

}  // namespace
