/*
 * Sends data through chains of stages into real files and back: what the writers store the readers
 * must return, and damaged files or misused chains must fail with the expected message id. A chain
 * is built from the file upwards, so written data enters at the outermost stage and passes down to
 * the file, while a read pulls it up again. WriteAll and ReadAll drive a chain in uneven pieces up
 * to its end. WriteEncrypted and Footer make stored files by hand, so that damaged footers can be
 * tried.
 */
#include "lib/crypto/dataTransform.h"

#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>

#include <filesystem>
#include <fstream>
#include <random>

#include "lib/crypto/testing/cryptoTest.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/user/msgList.h"

namespace {

using Bytes = std::vector<uint8_t>;
using Stage = std::unique_ptr<DataTransform>;

const Bytes kKey = FromHex("000102030405060708090a0b0c0d0e0f");
const Bytes kIV = FromHex("f0f1f2f3f4f5f6f7f8f9fafbfcfdfeff");
constexpr size_t kMiB = 1 << 20;

Bytes Noise(size_t length) {
    Bytes bytes(length);
    std::mt19937 random(static_cast<uint32_t>(length));
    for (uint8_t& byte : bytes) {
        byte = static_cast<uint8_t>(random());
    }
    return bytes;
}

Bytes ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return Bytes(std::istreambuf_iterator<char>(file), {});
}

void WriteFile(const std::string& path, const Bytes& bytes) {
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()),
               static_cast<std::streamsize>(bytes.size()));
}

// In odd pieces, the last one with the end mark.
bool WriteAll(const Stage& chain, std::span<const uint8_t> data, MsgList* messages) {
    // Not a multiple of 16 or 512, so a stage has to carry a rest from one write to the next.
    constexpr size_t kPiece = 300001;
    // Exactly kPiece bytes still go with the end mark, so the last piece is empty only when the
    // data was. 3 MiB + 511 bytes make ten full pieces and one of 146229.
    while (data.size() > kPiece) {
        if (!DataTransform_Write(chain.get(), DataTransformEnd::No, data.first(kPiece), messages)) {
            return false;
        }
        data = data.subspan(kPiece);
    }
    return DataTransform_Write(chain.get(), DataTransformEnd::Yes, data, messages);
}

// Until the end or a failure, which `messages` tells.
Bytes ReadAll(const Stage& chain, MsgList* messages) {
    Bytes all;
    Bytes piece(70001);
    int64_t count;
    // A count of 0 without the end just loops again. On failure the caller gets what was read
    // before it, which the tests of refused files compare with nothing at all.
    while (DataTransform_Read(chain.get(), piece, &count, messages) &&
           count != DATA_TRANSFORM_END) {
        all.insert(all.end(), piece.begin(), piece.begin() + count);
    }
    return all;
}

Stage RawWriter(const std::string& path) {
    return DataTransform_CreateRawFileWriter(path, {}, 0600, nullptr);
}
Stage RawReader(const std::string& path) {
    return DataTransform_CreateRawFileReader(path, 0, nullptr);
}
Stage EncryptingWriter(const std::string& path) {
    return DataTransform_CreateBlockPadder(
        DataTransform_CreateEncryptor("AES-128", kKey, kIV, RawWriter(path), nullptr), nullptr);
}
Stage DecryptingReader(const std::string& path, DataTransformFooter footer) {
    return DataTransform_CreateDecryptor(footer, "AES-128", kKey, kIV, RawReader(path), nullptr);
}

const char* Id(const MsgList& messages) {
    const char* id = MsgList_GetMsgID(messages);
    return id == nullptr ? "" : id;
}

TEST(DataTransform, EncryptsAnyLength) {
    const TestDirectory directory;
    const std::string path = directory.Path("file");
    // The lengths lie on and around 1 MiB and the 512-byte step. With 4096 bytes of footer, 1 MiB
    // - 4096 fills the file to exactly 1 MiB, while 1 MiB - 1024 puts the footer across that mark.
    for (const size_t length : {size_t{0}, size_t{1}, size_t{512}, size_t{4096}, kMiB - 4096,
                                kMiB - 1024, kMiB, kMiB + 100, kMiB + 8192, 3 * kMiB + 511}) {
        const Bytes data = Noise(length);
        ASSERT_TRUE(WriteAll(EncryptingWriter(path), data, nullptr));
        // Padded up to 512, then a footer of 4096: 0 bytes give 4096, 1 byte gives 4608, and 1 MiB
        // + 100 gives 1 MiB + 512 + 4096.
        EXPECT_EQ(std::filesystem::file_size(path), (length + 511) / 512 * 512 + 4096);
        for (const auto footer : {DataTransformFooter::Required, DataTransformFooter::Optional}) {
            MsgList messages;
            EXPECT_TRUE(ReadAll(DecryptingReader(path, footer), &messages) == data) << length;
            EXPECT_STREQ(Id(messages), "") << length;
        }
    }
}

// The hash is that of the same stream made with "openssl enc", block by block.
TEST(DataTransform, StoresTheFormat) {
    const TestDirectory directory;
    const std::string path = directory.Path("file");
    const Bytes data = {'x'};
    ASSERT_TRUE(WriteAll(EncryptingWriter(path), data, nullptr));
    // Key, IV and padding are fixed, so the 4608 stored bytes are too. A round trip would miss a
    // change made to reader and writer alike; this digest does not.
    Bytes digest(32);
    ASSERT_EQ(CryptoHash_Compute(Hash("SHA-256"), ReadFile(path), digest), CryptoError::Success);
    EXPECT_EQ(ToHex(digest), "8c073e4509e4c382619a0bb7d06e97d7865e4eae848ed7ec1267f33f470d12ea");
}

TEST(DataTransform, CompressesAndEncrypts) {
    const TestDirectory directory;
    const std::string path = directory.Path("file");
    Bytes data(5 * kMiB);
    for (size_t i = 0; i < data.size(); i++) {
        // Runs of 1000 equal bytes, so 5 MiB must shrink below 262144 bytes even with the padding
        // and the footer.
        data[i] = static_cast<uint8_t>(i / 1000);
    }
    ASSERT_TRUE(
        WriteAll(DataTransform_CreateDeflater(-1, EncryptingWriter(path), nullptr), data, nullptr));
    EXPECT_LT(std::filesystem::file_size(path), data.size() / 20);
    MsgList messages;
    const Stage reader = DataTransform_CreateInflater(
        DecryptingReader(path, DataTransformFooter::Required), &messages);
    EXPECT_TRUE(ReadAll(reader, &messages) == data);
    int64_t count;
    uint8_t byte;
    EXPECT_TRUE(DataTransform_Read(reader.get(), {&byte, 1}, &count, &messages));
    EXPECT_EQ(count, DATA_TRANSFORM_END);
    EXPECT_STREQ(Id(messages), "");
}

// Written in the clear and encrypted again by the encryptor, whose output is the stored form.
void WriteEncrypted(const std::string& path, const Bytes& plain) {
    WriteFile(path, plain);
    // Here the encryptor is read from instead of written to. No padder is on the chain, so the
    // callers keep to multiples of 512. The reader is gone before the same path is overwritten.
    const Bytes stored = ReadAll(
        DataTransform_CreateEncryptor("AES-128", kKey, kIV, RawReader(path), nullptr), nullptr);
    EXPECT_EQ(stored.size(), plain.size());
    WriteFile(path, stored);
}

Bytes Footer(size_t size, uint32_t padding, uint32_t version) {
    // The mark stands 512 bytes before the end, whatever the size, and its 26 bytes include the
    // terminating NUL. The padding count and the version fill the last 8 bytes.
    Bytes footer(size);
    memcpy(&footer[size - 512], "DataTransformCryptoFooter", 26);
    memcpy(&footer[size - 8], &padding, 4);
    memcpy(&footer[size - 4], &version, 4);
    return footer;
}

TEST(DataTransform, ChecksTheFooter) {
    const TestDirectory directory;
    const std::string path = directory.Path("file");
    // Version 1 goes with 512 bytes of footer, version 2 with 4096; 24 bytes of padding leave 1000
    // of 1024. A count may exceed neither the data (1025 of 1024) nor what the version allows (513
    // for version 1), though 8192 bytes are there.
    const struct {
        size_t data;
        Bytes footer;
        size_t read;  // with a required footer
        const char* error;
        // Optional forgives only a missing footer, whose file is then read whole; one that is
        // there but wrong still gives nothing.
        size_t readOptional;
    } rows[] = {
        {1024, Footer(4096, 24, 2), 1000, "", 1000},
        {1024, Footer(512, 24, 1), 1000, "", 1000},
        {kMiB, Footer(512, 0, 1), kMiB, "", kMiB},
        {1024, {}, 0, "msg.dt.cipher.footerMissing", 1024},
        {0, {}, 0, "msg.dt.cipher.footerMissing", 0},
        {1024, Footer(4096, 24, 3), 0, "msg.dt.cipher.footerUnknownVersion", 0},
        {1024, Footer(512, 24, 2), 0, "msg.dt.cipher.footerMissing", 0},
        {1024, Footer(4096, 1025, 2), 0, "msg.dt.cipher.padding.invalid", 0},
        {0, Footer(4096, 1, 2), 0, "msg.dt.cipher.padding.invalid", 0},
        {8192, Footer(512, 513, 1), 0, "msg.dt.cipher.padding.invalid", 0},
        {8192, Footer(4096, 0xffffffff, 2), 0, "msg.dt.cipher.padding.invalid", 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(std::string(row.error) + std::to_string(row.data));
        Bytes plain(row.data, 'x');
        plain.insert(plain.end(), row.footer.begin(), row.footer.end());
        WriteEncrypted(path, plain);
        MsgList messages;
        EXPECT_EQ(ReadAll(DecryptingReader(path, DataTransformFooter::Required), &messages),
                  Bytes(row.read, 'x'));
        EXPECT_STREQ(Id(messages), row.error);
        EXPECT_EQ(ReadAll(DecryptingReader(path, DataTransformFooter::Optional), nullptr),
                  Bytes(row.readOptional, 'x'));
    }

    // The last row left 8192 bytes of 'x' and a footer here. Cut to 1000, the file is no longer a
    // multiple of 512.
    Bytes cut = ReadFile(path);
    cut.resize(1000);
    WriteFile(path, cut);
    MsgList messages;
    ReadAll(DecryptingReader(path, DataTransformFooter::Required), &messages);
    EXPECT_STREQ(Id(messages), "msg.dt.cipher.size.invalid");
    // Nor does a reader that tries again get what was refused.
    WriteEncrypted(path, Bytes(1024, 'x'));
    // These 1024 bytes have no footer, so the first read fails. The second may fail or report the
    // end; what it must not do is hand out bytes.
    const auto reader = DecryptingReader(path, DataTransformFooter::Required);
    Bytes out(1024);
    int64_t count;
    EXPECT_FALSE(DataTransform_Read(reader.get(), out, &count, nullptr));
    static_cast<void>(DataTransform_Read(reader.get(), out, &count, nullptr));
    EXPECT_LE(count, 0);
    WriteFile(path, cut);
    // 1000 bytes hold one full unit of 512, which is read; the other 488 are dropped.
    EXPECT_EQ(ReadAll(DecryptingReader(path, DataTransformFooter::Optional), nullptr),
              Bytes(512, 'x'));
}

TEST(DataTransform, InflatesNothingButTheStream) {
    const TestDirectory directory;
    const std::string path = directory.Path("file");
    const Bytes data(100000, 'x');
    ASSERT_TRUE(WriteAll(DataTransform_CreateDeflater(9, RawWriter(path), nullptr), data, nullptr));
    const Bytes stored = ReadFile(path);
    // The first byte of a zlib header with a 32 KiB window, where a gzip file would begin with
    // 0x1f.
    EXPECT_EQ(stored[0], 0x78);

    Bytes longer = stored;
    // What follows the end of the compressed stream must be neither returned nor taken for an
    // error.
    longer.resize(stored.size() + 100000, 'y');
    WriteFile(path, longer);
    MsgList messages;
    EXPECT_TRUE(ReadAll(DataTransform_CreateInflater(RawReader(path), nullptr), &messages) == data);
    EXPECT_STREQ(Id(messages), "");

    // One byte short cuts into the checksum at the end: the data is complete, yet the stream has
    // no end and must be refused.
    for (const size_t length : {size_t{0}, stored.size() / 2, stored.size() - 1}) {
        WriteFile(path, {stored.begin(), stored.begin() + static_cast<ptrdiff_t>(length)});
        MsgList errors;
        ReadAll(DataTransform_CreateInflater(RawReader(path), nullptr), &errors);
        EXPECT_STREQ(Id(errors), "msg.dt.gzip.stream.transfer.error") << length;
    }
}

TEST(DataTransform, WritesGzipFiles) {
    const TestDirectory directory;
    const std::string path = directory.Path("file.gz");
    for (const size_t length : {size_t{0}, size_t{16384}, 2 * kMiB + 5}) {
        const Bytes data = Noise(length);
        ASSERT_TRUE(
            WriteAll(DataTransform_CreateGzipFileWriter(path, 0600, 1, Z_HUFFMAN_ONLY, nullptr),
                     data, nullptr));
        // The gzip tool is the judge here: it verifies the stored checksum and length, and an
        // empty input must make a valid file too.
        EXPECT_EQ(system(("gzip -t " + path).c_str()), 0);
        ASSERT_EQ(system(("gzip -dc " + path + " > " + directory.Path("out")).c_str()), 0);
        EXPECT_TRUE(ReadFile(directory.Path("out")) == data);
    }
}

TEST(DataTransform, ReplacesFiles) {
    const TestDirectory directory;
    const std::string path = directory.Path("file");
    WriteFile(path, Bytes(100));
    chmod(path.c_str(), 0644);
    const Bytes prefix = {'a', 'b'};
    const Bytes data = {'c'};
    ASSERT_TRUE(
        WriteAll(DataTransform_CreateRawFileWriter(path, prefix, 0600, nullptr), data, nullptr));
    EXPECT_EQ(ReadFile(path), (Bytes{'a', 'b', 'c'}));
    struct stat status;
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    EXPECT_EQ(ReadAll(DataTransform_CreateRawFileReader(path, 2, nullptr), nullptr), data);
}

TEST(DataTransform, TellsWhatFailed) {
    const TestDirectory directory;
    const std::string path = directory.Path("file");
    // The readers in the rows need a file to open, and as a plain file it can't be the directory
    // of "/x" below.
    WriteFile(path, {});
    const struct {
        const char* id;
        bool (*run)(const std::string& path, MsgList* messages);
    } rows[] = {
        {"msg.dt.read.unavailable",
         [](const std::string& path, MsgList* messages) {
             int64_t count;
             uint8_t byte;
             return DataTransform_Read(RawWriter(path).get(), {&byte, 1}, &count, messages);
         }},
        {"msg.dt.write.unavailable",
         [](const std::string& path, MsgList* messages) {
             return WriteAll(RawReader(path), {}, messages);
         }},
        {"msg.dt.raw.file.open.failed",
         [](const std::string& path, MsgList* messages) {
             return DataTransform_CreateRawFileWriter(path + "/x", {}, 0600, messages) != nullptr;
         }},
        {"msg.dt.raw.file.invalidStartingOffset",
         [](const std::string& path, MsgList* messages) {
             return DataTransform_OpenRawFile(path, -1, messages) != nullptr;
         }},
        // The disk is full, which only shows when the buffered bytes go there.
        {"msg.dt.raw.file.io.error",
         [](const std::string& path, MsgList* messages) {
             const Stage writer = RawWriter(path);
             const Bytes data(100);
             // With 100 bytes to write, the file may grow to 50. The limit holds for the whole
             // process, so it is lifted again before returning, ahead of the rows that follow.
             rlimit limit = {50, RLIM_INFINITY};
             setrlimit(RLIMIT_FSIZE, &limit);
             const bool written = WriteAll(writer, data, messages);
             limit.rlim_cur = RLIM_INFINITY;
             setrlimit(RLIMIT_FSIZE, &limit);
             return written;
         }},
        {"msg.dt.gzip.stream.next.invalid",
         [](const std::string& path, MsgList* messages) {
             return DataTransform_CreateDeflater(1, RawReader(path), messages) != nullptr;
         }},
        {"msg.dt.cipher.stream.error",
         [](const std::string& path, MsgList* messages) {
             // Without a padder 1000 bytes are 62 AES blocks and 8 bytes over, which the encryptor
             // can't finish.
             return WriteAll(
                 DataTransform_CreateEncryptor("AES-128", kKey, kIV, RawWriter(path), messages),
                 Bytes(1000), messages);
         }},
        {"msg.dt.cipher.unknown",
         [](const std::string& path, MsgList* messages) {
             return DataTransform_CreateEncryptor("X", kKey, kIV, RawWriter(path), messages) !=
                    nullptr;
         }},
        {"msg.dt.cipher.invalid.keyOrIv",
         [](const std::string& path, MsgList* messages) {
             return DataTransform_CreateEncryptor("AES-128", kKey, {}, RawWriter(path), messages) !=
                    nullptr;
         }},
    };
    // By default the signal sent at the file size limit would end the process; ignored, the write
    // fails with an error instead.
    signal(SIGXFSZ, SIG_IGN);
    for (const auto& row : rows) {
        MsgList messages;
        EXPECT_FALSE(row.run(path, &messages)) << row.id;
        EXPECT_STREQ(Id(messages), row.id);
    }
}

}  // namespace
