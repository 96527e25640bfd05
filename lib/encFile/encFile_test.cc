/*
 * Runs containers through real files in a temporary directory and checks both what the calls
 * return and which bytes end up on disk. The fixture holds one path and two keys; tests write
 * through a handle, close it so that the data reaches the file, and then open it afresh to read
 * the contents back. To damage a container they load its raw bytes, change some, store them and
 * open the result. The failure tests repeat one scenario with failing system calls, and compare
 * what is left with what the calls had reported.
 */
#include "lib/encFile/encFile.h"

#include <signal.h>

#include <filesystem>
#include <fstream>
#include <random>

#include "lib/crypto/testing/cryptoTest.h"
#include "lib/file/testing/failingCalls.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

using Result = EncFileResult;
using Open = std::unique_ptr<EncFile>;

// Contents held by one block of a new file. Block 0 is the header, so the contents from n * 4064
// on are in block n + 1 of the file.
constexpr int64_t kDataSize = 4064;

class EncFileTest : public ::testing::Test {
  protected:
    // A null `with` stands for the fixture's key, so this helper can't open a plain file. A
    // failure is recorded but doesn't end the test, and the handle returned is then whatever the
    // open left in it.
    Open Reopen(FileIOAction action = FIO_ACT_OPEN_CREATE, uint32_t newFileFlags = 0,
                const CryptoKey* with = nullptr) {
        Open file;
        EXPECT_EQ(EncFile_OpenEx(path, FIO_READ | FIO_WRITE, action, 0600, newFileFlags,
                                 with == nullptr ? key.get() : with, &file),
                  Result::Success);
        return file;
    }
    // The handle is closed again at once and nothing is read, so this shows only what opening
    // itself checks, not the state of the data blocks.
    Result OpenResult(const CryptoKey* with) {
        Open file;
        return EncFile_Open(path, FIO_READ, FIO_ACT_OPEN, with, &file);
    }
    // Failures come back as text too: a comparison with the expected contents then fails and shows
    // the reason. Asking for exactly the size of the file makes Success the right answer; one byte
    // more would give EndOfFile.
    std::string Contents(const CryptoKey* with) {
        Open file;
        if (EncFile_Open(path, FIO_READ, FIO_ACT_OPEN, with, &file) != Result::Success) {
            return "closed";
        }
        std::string text(static_cast<size_t>(EncFile_GetSize(file.get())), '\0');
        const Result result = EncFile_Read(file.get(), text.data(), text.size());
        return result == Result::Success ? text : EncFile_ErrorEnglish(result);
    }
    void Store(const std::string& bytes) {
        // The stream is a temporary, destroyed at the end of this statement, so the bytes are in
        // the file before the next line of a test opens it.
        std::ofstream(path, std::ios::binary | std::ios::trunc) << bytes;
    }
    std::string Stored() const {
        std::ifstream file(path, std::ios::binary);
        return std::string(std::istreambuf_iterator<char>(file), {});
    }
    // Everything in the directory.
    size_t CountFiles() const {
        return static_cast<size_t>(
            std::distance(std::filesystem::directory_iterator(directory.Path()), {}));
    }

    // Has to stay the first member: `path` is made from it, and members are initialised in the
    // order of their declaration.
    const TestDirectory directory;
    const std::string path = directory.Path("file");
    const std::unique_ptr<CryptoKey> key = Key("AES-128", "000102030405060708090a0b0c0d0e0f");
    const std::unique_ptr<CryptoKey> otherKey =
        Key("AES-256", "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f");
};

Result WriteText(const Open& file, const std::string& text) {
    return EncFile_Write(file.get(), text.data(), text.size());
}

// The length is the seed, so equal lengths give equal bytes and a failure can be repeated. Random
// bytes hardly compress, which the tests of compressed files count on.
std::string Noise(size_t length) {
    std::string text(length, '\0');
    std::mt19937 random(static_cast<uint32_t>(length));
    for (char& c : text) {
        c = static_cast<char>(random());
    }
    return text;
}

// Made with Python's hmac and "openssl enc", in blocks of 80 bytes: what is encrypted today opens
// tomorrow.
TEST_F(EncFileTest, OpensStoredFile) {
    const std::vector<uint8_t> stored = FromHex(
        "9edd43890100000030000000100000001000000000000000360000000000000000000000000000000000000000"
        "000000"
        "000000000000000000000000000000007fc4fcacf4d231933978d38e4c6900f77c9358ced20b41c861d1f6c288"
        "9dcf5b"
        "be1bc74b374e7df57cb6280e9ed3d6d4244f0eaff4a290f614eae78178401dbd50505050505050505050505050"
        "505050"
        "d707b428c7e5b8f09833cc3a53d0820198d3f04a8769563bba7876b3d0dd47e25b9abf5b57433ccae02183b0f8"
        "37850d"
        "ae832fcf1e75ab9a6cbaeb7d257e95045151515151515151515151515151515126b75c114b54f52307d27e5543"
        "9c6c81");
    Store(std::string(stored.begin(), stored.end()));
    EXPECT_EQ(Contents(key.get()), "Machines that are encrypted today open tomorrow, too.\n");
    Open file = Reopen();
    // Appending at 54 starts inside a block: 80 bytes less 16 of vector and 16 of MAC hold 48, and
    // 54 = 48 + 6. The stored block has to be decrypted, filled up and encrypted again.
    EXPECT_EQ(EncFile_Seek(file.get(), 0, FIO_SEEK_END), 54);
    EXPECT_EQ(WriteText(file, std::string(100, '+')), Result::Success);
    EXPECT_EQ(EncFile_Close(std::move(file)), Result::Success);
    EXPECT_EQ(Contents(key.get()),
              "Machines that are encrypted today open tomorrow, too.\n" + std::string(100, '+'));
}

TEST_F(EncFileTest, NewFilesHaveTheFormat) {
    // A file that is closed without a write still gets its header, a whole block of 4096 bytes.
    EXPECT_EQ(EncFile_Close(Reopen()), Result::Success);
    const std::string stored = Stored();
    ASSERT_EQ(stored.size(), 4096u);
    EXPECT_EQ(ToHex(Secret_AsBytes(stored).first(48)),
              "9edd438901000000e00f00001000000010000000000000000000000000000000"
              "00000000000000000000000000000000");
    EXPECT_EQ(EncFile_IsEncryptedFile(path), Result::Success);
    Store("plain");
    EXPECT_EQ(EncFile_IsEncryptedFile(path), Result::BadMagic);
    Store("no");
    // Two bytes are too few for the four of the magic number, so the answer is that the file
    // ended, not that it is something else.
    EXPECT_EQ(EncFile_IsEncryptedFile(path), Result::EndOfFile);
}

// The same operations on a container, a plain file and a string.
TEST_F(EncFileTest, BehavesLikeAFile) {
    for (const bool encrypted : {true, false}) {
        std::filesystem::remove(path);
        // The seed is fixed and the numbers drawn depend only on the model, so both rounds go
        // through the same operations.
        std::mt19937 random(7);
        std::string model;
        size_t position = 0;
        const auto open = [&] {
            Open file;
            EXPECT_EQ(EncFile_Open(path, FIO_WRITE, FIO_ACT_OPEN_CREATE,
                                   encrypted ? key.get() : nullptr, &file),
                      Result::Success);
            EXPECT_EQ(EncFile_IsEncrypted(file.get()), encrypted);
            // A new handle starts at the beginning, while the model keeps its contents: reopening
            // must change nothing else.
            position = 0;
            return file;
        };
        Open file = open();
        for (int i = 0; i < 3000; i++) {
            SCOPED_TRACE(i);
            // Two thirds of the lengths stay below 100, within a block or across one border; the
            // others reach 19999, which spans several blocks.
            const size_t length = random() % 3 == 0 ? random() % 20000 : random() % 100;
            switch (random() % 8) {
                case 0:
                case 1: {
                    const std::string text(length, static_cast<char>('a' + i % 26));
                    ASSERT_EQ(WriteText(file, text), Result::Success);
                    // A write of no bytes behind the end doesn't make the file longer. A longer
                    // one does, and the gap up to its position reads as zeros, as resize fills the
                    // model.
                    if (length > 0) {
                        model.resize(std::max(model.size(), position + length));
                        model.replace(position, length, text);
                    }
                    position += length;
                    break;
                }
                case 2:
                case 3:
                case 4: {
                    std::string text(length, '\0');
                    size_t moved;
                    const Result result =
                        EncFile_Read(file.get(), text.data(), text.size(), &moved);
                    // The position may lie behind the end, where substr would throw.
                    const std::string expected =
                        position < model.size() ? model.substr(position, length) : "";
                    // Reading no bytes is a Success even behind the end, since 0 < 0 is false.
                    ASSERT_EQ(result,
                              expected.size() < length ? Result::EndOfFile : Result::Success);
                    text.resize(moved);
                    ASSERT_TRUE(text == expected);
                    position += moved;
                    break;
                }
                case 5:
                    // Up to 9999 bytes behind the end, so that later reads and writes start there
                    // too. The offset given below counts from the end and is negative for a
                    // position inside the file.
                    position = random() % (model.size() + 10000);
                    ASSERT_EQ(
                        EncFile_Seek(file.get(),
                                     static_cast<int64_t>(position) - EncFile_GetSize(file.get()),
                                     FIO_SEEK_END),
                        static_cast<int64_t>(position));
                    break;
                case 6:
                    if (random() % 4 == 0) {
                        // Shrinks or grows the file. The position stays where it was, even if that
                        // is now behind the end.
                        model.resize(random() % (model.size() + 10000));
                        ASSERT_TRUE(
                            EncFile_Truncate(file.get(), static_cast<int64_t>(model.size())));
                    }
                    break;
                default:
                    if (random() % 4 == 0) {
                        ASSERT_EQ(EncFile_Close(std::move(file)), Result::Success);
                        file = open();
                    }
            }
            ASSERT_EQ(EncFile_GetSize(file.get()), static_cast<int64_t>(model.size()));
        }
    }
}

// Another program may have left the old bytes behind the end of the last block.
TEST_F(EncFileTest, GrowsByZeros) {
    Open file = Reopen();
    ASSERT_EQ(WriteText(file, std::string(9000, 'x')), Result::Success);
    // Puts the old bytes on disk before the file is cut; otherwise there might be nothing behind
    // the new end to find again.
    ASSERT_EQ(EncFile_Flush(file.get()), Result::Success);
    ASSERT_TRUE(EncFile_Truncate(file.get(), 100));
    ASSERT_EQ(EncFile_Close(std::move(file)), Result::Success);
    // 9000 bytes take three data blocks, 2 * 4064 + 872, and the header makes four. Cutting the
    // contents to 100 bytes gives none of them back.
    EXPECT_EQ(std::filesystem::file_size(path), 4u * 4096);

    file = Reopen();
    ASSERT_TRUE(EncFile_Truncate(file.get(), 9000));
    ASSERT_EQ(EncFile_Close(std::move(file)), Result::Success);
    EXPECT_TRUE(Contents(key.get()) == std::string(100, 'x') + std::string(8900, '\0'));
}

TEST_F(EncFileTest, RefusesWhatDoesNotFit) {
    Open file = Reopen();
    // Three data blocks, 10000 = 2 * 4064 + 1872, so the file has 16384 bytes. The sizes and cuts
    // below are chosen around these numbers.
    ASSERT_EQ(WriteText(file, Noise(10000)), Result::Success);
    ASSERT_EQ(EncFile_Close(std::move(file)), Result::Success);
    const std::string stored = Stored();
    EXPECT_EQ(OpenResult(nullptr), Result::NeedKey);
    EXPECT_EQ(OpenResult(Key("AES-128", "ff0102030405060708090a0b0c0d0e0f").get()), Result::BadMAC);
    std::unique_ptr<CryptoKey> rsa;
    ASSERT_EQ(CryptoKey_Generate(Cipher("RSA-2048"), &rsa), CryptoError::Success);
    EXPECT_EQ(OpenResult(rsa.get()), Result::CryptoFailed);

    // Each row overwrites four bytes of the header block. Sizes that can't fit the file are
    // Corrupt: 20000 bytes would need five data blocks where three exist. A plausible 9999 is
    // caught by the MAC alone, and so is the change at 4000, behind the header's fields but still
    // in the part that the MAC covers.
    const struct {
        size_t offset;
        uint32_t value;
        Result result;
    } rows[] = {
        {0, 0x12345678, Result::BadMagic},
        {4, 3, Result::BadVersion},
        {8, 8, Result::BadMAC},
        {8, 0, Result::Corrupt},
        {8, 16, Result::Corrupt},
        {8, 524288, Result::Corrupt},
        {12, 32, Result::BadMAC},
        {12, 0, Result::BadMAC},
        {16, 20, Result::BadMAC},
        {20, 4097, Result::Corrupt},
        {24, 20000, Result::Corrupt},
        {28, 0xffffffff, Result::Corrupt},
        {24, 9999, Result::BadMAC},
        {4000, 1, Result::BadMAC},
    };
    for (const auto& row : rows) {
        std::string damaged = stored;
        damaged.replace(row.offset, 4, reinterpret_cast<const char*>(&row.value), 4);
        Store(damaged);
        EXPECT_EQ(OpenResult(key.get()), row.result) << row.offset << " " << row.value;
    }
    // Less than a block, the header alone, and one byte short of the full 16384: the header still
    // promises 10000 bytes.
    for (const size_t length : {100, 4096, 3 * 4096 + 4095}) {
        Store(stored.substr(0, length));
        EXPECT_EQ(OpenResult(key.get()), Result::Corrupt) << length;
    }
    // A block that was changed, or that belongs elsewhere.
    for (const bool moved : {false, true}) {
        std::string damaged = stored;
        damaged[4096 + 50] ^= moved ? 0 : 1;
        if (moved) {
            // Block 2 is genuine, but its MAC was made with the number 2, so it doesn't pass in
            // the place of block 1.
            damaged.replace(4096, 4096, stored, 2 * 4096, 4096);
        }
        Store(damaged);
        file = Reopen();
        char byte;
        EXPECT_EQ(EncFile_Read(file.get(), &byte, 1), Result::BadMAC);
        // Opening succeeded because it doesn't look at this block, and the failed read leaves the
        // handle usable: the third data block, at 8128, is intact.
        EXPECT_EQ(EncFile_Seek(file.get(), 2 * kDataSize, FIO_SEEK_BEGIN), 2 * kDataSize);
        EXPECT_EQ(EncFile_Read(file.get(), &byte, 1), Result::Success);
    }
}

TEST_F(EncFileTest, CompressesStreams) {
    const std::string pieces[] = {"0123456789", std::string(50000, 'x'), Noise(5000),
                                  std::string(100000, 'y')};
    Open file = Reopen(FIO_ACT_CREATE_NEW, ENCFILE_COMPRESSED | ENCFILE_NO_MAC);
    std::string all;
    for (const std::string& piece : pieces) {
        ASSERT_EQ(WriteText(file, piece), Result::Success);
        all += piece;
        // The position counts bytes before compression: 10, 50010, 55010, 155010. Asking for it is
        // a seek to where the file already is, which a compressed file allows.
        EXPECT_EQ(EncFile_Seek(file.get(), 0, FIO_SEEK_CURRENT), static_cast<int64_t>(all.size()));
    }
    EXPECT_EQ(EncFile_Seek(file.get(), 5, FIO_SEEK_BEGIN), -1);
    EXPECT_FALSE(EncFile_Truncate(file.get(), 5));
    ASSERT_EQ(EncFile_Close(std::move(file)), Result::Success);
    EXPECT_LT(std::filesystem::file_size(path), 20000u);
    EXPECT_EQ(OpenResult(key.get()), Result::BadMAC);

    // Only ENCFILE_NO_MAC has to be repeated. That the file is compressed is read from its header.
    file = Reopen(FIO_ACT_OPEN, ENCFILE_NO_MAC);
    // 777 matches no record, so reads cross their borders: the first takes 10 bytes from one
    // record and 767 from the next.
    for (size_t at = 0; at < all.size(); at += 777) {
        std::string text(std::min<size_t>(777, all.size() - at), '\0');
        ASSERT_EQ(EncFile_Read(file.get(), text.data(), text.size()), Result::Success);
        ASSERT_TRUE(text == all.substr(at, 777));
    }
    char byte;
    EXPECT_EQ(EncFile_Read(file.get(), &byte, 1), Result::EndOfFile);
    // A negative position starts the stream again; it is the one way back in a compressed file.
    EXPECT_EQ(EncFile_Seek(file.get(), INT64_MIN, FIO_SEEK_BEGIN), 0);
    EXPECT_EQ(EncFile_Read(file.get(), &byte, 1), Result::Success);
    EXPECT_EQ(byte, '0');
    ASSERT_TRUE(EncFile_Truncate(file.get(), 0));
    EXPECT_EQ(EncFile_Read(file.get(), &byte, 1), Result::EndOfFile);

    // Nothing authenticates this one: lengths from the file are checked.
    ASSERT_EQ(EncFile_Close(std::move(file)), Result::Success);
    file = Reopen(FIO_ACT_CREATE_EMPTY, ENCFILE_NO_MAC);
    // Written without compression, so these bytes become the contents as they are. With the flag
    // set afterwards the first 16 are taken for a record's two lengths, which are equal and far
    // larger than the file.
    ASSERT_EQ(WriteText(file, std::string(32, '\x7f')), Result::Success);
    ASSERT_EQ(EncFile_Close(std::move(file)), Result::Success);
    std::string stored = Stored();
    stored[40] |= ENCFILE_COMPRESSED;
    Store(stored);
    EXPECT_EQ(EncFile_Read(Reopen(FIO_ACT_OPEN, ENCFILE_NO_MAC).get(), &byte, 1), Result::Corrupt);

    // A record of one byte that claims 1.7 GB.
    file = Reopen(FIO_ACT_CREATE_EMPTY, ENCFILE_NO_MAC);
    // The length is given because the literal contains zero bytes, at the first of which a string
    // would end: 8 + 8 + 1 = 17. The first length is 0x65000000, or 1694498816, and the second is
    // 1.
    ASSERT_EQ(WriteText(file, std::string("\0\0\0\x65\0\0\0\0\1\0\0\0\0\0\0\0x", 17)),
              Result::Success);
    ASSERT_EQ(EncFile_Close(std::move(file)), Result::Success);
    stored = Stored();
    stored[40] |= ENCFILE_COMPRESSED;
    Store(stored);
    EXPECT_EQ(EncFile_Read(Reopen(FIO_ACT_OPEN, ENCFILE_NO_MAC).get(), &byte, 1), Result::Corrupt);

    stored[39] = '\x80';  // a negative size before compression
    Store(stored);
    EXPECT_EQ(EncFile_OpenEx(path, FIO_READ, FIO_ACT_OPEN, 0, ENCFILE_NO_MAC, key.get(), &file),
              Result::Corrupt);
}

TEST_F(EncFileTest, AuthenticationCantBeSwitchedOff) {
    ASSERT_EQ(EncFile_Close(Reopen()), Result::Success);
    std::string stored = Stored();
    // Sets the flag in the header alone. The caller didn't ask for a file without MAC, and the
    // caller's flags decide, so the header can't excuse itself from the check.
    stored[40] = ENCFILE_NO_MAC;
    Store(stored);
    EXPECT_EQ(OpenResult(key.get()), Result::BadMAC);
}

TEST_F(EncFileTest, StaysUsableAfterFailures) {
    const std::string text = Noise(20000);
    for (FailingCalls calls(ENOSPC); calls.Next();) {
        SCOPED_TRACE(calls.Failed());
        // Opened before the calls begin to fail, so that the failures hit the write and the flush.
        Open file = Reopen(FIO_ACT_CREATE_EMPTY);
        const Result result = calls.Run([&] {
            const Result written = WriteText(file, text);
            return written == Result::Success ? EncFile_Flush(file.get()) : written;
        });
        // Holds both ways: a failed call must be reported, and without one the write must succeed.
        EXPECT_EQ(result == Result::Success, calls.Failed().empty());
        // There is room again.
        EXPECT_EQ(EncFile_Seek(file.get(), 0, FIO_SEEK_BEGIN), 0);
        ASSERT_EQ(WriteText(file, text), Result::Success);
        ASSERT_EQ(EncFile_Close(std::move(file)), Result::Success);
        EXPECT_TRUE(Contents(key.get()) == text);
    }
}

// A part of a header isn't left where the next attempt would find it.
TEST_F(EncFileTest, CreatesWhatCouldNotBeCreatedBefore) {
    for (const auto action : {FIO_ACT_OPEN_CREATE, FIO_ACT_CREATE_EMPTY, FIO_ACT_CREATE_NEW}) {
        // In pieces of 1000 bytes the 4096 of the header need several writes, so the failure comes
        // when a part of them is already out.
        failingCalls = {.countdown = 2, .error = ENOSPC, .only = "write", .pieceSize = 1000};
        Open file;
        // FIO_DEVICE_FULL has no name in EncFileResult; results of the file layer pass through
        // with their numbers.
        EXPECT_EQ(EncFile_Open(path, FIO_WRITE, action, key.get(), &file),
                  static_cast<Result>(FIO_DEVICE_FULL));
        // The settings are global, and left in place they would reach the next open as well.
        failingCalls = {};
        EXPECT_EQ(EncFile_Close(Reopen()), Result::Success);
        std::filesystem::remove(path);
    }
}

// What was written before a failure waits for the next flush.
TEST_F(EncFileTest, LosesNothingToALaterFailure) {
    const std::string text = Noise(10000);
    for (FailingCalls calls(ENOSPC); calls.Next();) {
        SCOPED_TRACE(calls.Failed());
        Open file = Reopen(FIO_ACT_CREATE_EMPTY);
        ASSERT_EQ(WriteText(file, text), Result::Success);
        EXPECT_EQ(EncFile_Seek(file.get(), 0, FIO_SEEK_BEGIN), 0);
        // Changes a block that was written before, and isn't flushed. If growing the file fails,
        // these three bytes must still get there with the close.
        ASSERT_EQ(WriteText(file, "new"), Result::Success);
        const bool grown = calls.Run([&] { return EncFile_Truncate(file.get(), 30000); });
        EXPECT_EQ(grown, calls.Failed().empty());
        ASSERT_EQ(EncFile_Close(std::move(file)), Result::Success);
        std::string expected = "new" + text.substr(3);
        // Growing is all or nothing: 30000 bytes with zeros at the end, or the 10000 from before.
        expected.resize(grown ? 30000 : expected.size());
        EXPECT_TRUE(Contents(key.get()) == expected);
    }
}

TEST_F(EncFileTest, CompressedStreamsGoOnAfterFailures) {
    const std::string first(5000, 'x');
    const std::string second = Noise(20000);
    for (FailingCalls calls(ENOSPC); calls.Next();) {
        SCOPED_TRACE(calls.Failed());
        Open file = Reopen(FIO_ACT_CREATE_EMPTY, ENCFILE_COMPRESSED);
        ASSERT_EQ(WriteText(file, first), Result::Success);
        if (calls.Run([&] { return WriteText(file, second); }) != Result::Success) {
            // There is no seeking back in a compressed file, so a failed write must leave the
            // stream as it was. The same call again then adds the record once, without remains of
            // the first attempt.
            ASSERT_EQ(WriteText(file, second), Result::Success);
        }
        ASSERT_EQ(EncFile_Close(std::move(file)), Result::Success);
        EXPECT_TRUE(Contents(key.get()) == first + second);
    }
    for (FailingCalls calls(EIO); calls.Next();) {
        SCOPED_TRACE(calls.Failed());
        // The file is the one that the loop above left, with both records in it.
        const Open file = Reopen();
        std::string text(first.size() + second.size(), '\0');
        size_t moved = 0;
        static_cast<void>(
            calls.Run([&] { return EncFile_Read(file.get(), text.data(), text.size(), &moved); }));
        // Goes on where the failed read stopped, which needs an exact `moved`. When nothing
        // failed, no bytes are left to read and the answer is Success.
        EXPECT_EQ(EncFile_Read(file.get(), text.data() + moved, text.size() - moved),
                  Result::Success);
        EXPECT_TRUE(text == first + second);
    }
}

// Whatever fails, the path holds the contents under one of the two keys.
TEST_F(EncFileTest, ChangesKeysOrNothing) {
    const std::string text = Noise(9000);
    for (FailingCalls calls(EIO); calls.Next();) {
        // Starts each round with a file under the first key, since the round before may have
        // changed it.
        std::filesystem::remove(path);
        Open file = Reopen();
        ASSERT_EQ(WriteText(file, text), Result::Success);
        ASSERT_EQ(EncFile_Close(std::move(file)), Result::Success);
        const bool done = calls.Run([&] {
            // Declared inside, so that its destructor, which deletes the copy, runs while calls
            // still fail.
            EncFileRekey rekey;
            return EncFile_RekeyBegin(path, key.get(), otherKey.get(), &rekey) == Result::Success &&
                   EncFile_RekeyCommit(&rekey) == Result::Success;
        });
        SCOPED_TRACE(calls.Failed());
        EXPECT_TRUE(Contents(done ? otherKey.get() : key.get()) == text);
        EXPECT_EQ(OpenResult(done ? key.get() : otherKey.get()), Result::BadMAC);
        // When deleting is what failed, the copy may stay behind. After other failures the file
        // has to be alone in the directory.
        if (calls.Failed().find("unlink") == std::string::npos) {
            EXPECT_EQ(CountFiles(), 1u);
        }
        // Not required the other way round: the change may succeed although some call failed.
        if (calls.Failed().empty()) {
            EXPECT_TRUE(done);
        }
    }
    EncFileRekey rekey;
    // The last round changed the key, so the first one no longer opens the file.
    EXPECT_EQ(EncFile_RekeyBegin(path, key.get(), otherKey.get(), &rekey), Result::BadMAC);
    // A null new key makes the copy a plain file. It stands next to the original until it is
    // committed or aborted.
    ASSERT_EQ(EncFile_RekeyBegin(path, otherKey.get(), nullptr, &rekey), Result::Success);
    EXPECT_EQ(CountFiles(), 2u);
    EncFile_RekeyAbort(&rekey);
    EXPECT_EQ(CountFiles(), 1u);
}

TEST_F(EncFileTest, CopiesFiles) {
    const std::string copy = directory.Path("copy");
    Store("plain text");
    ASSERT_EQ(EncFile_CopyFile(path, nullptr, copy, key.get(), EncFileOverwrite::No),
              Result::Success);
    EXPECT_EQ(EncFile_CopyFile(path, nullptr, copy, key.get(), EncFileOverwrite::No),
              Result::Exists);
    // Source and destination have different keys, so the contents are decrypted with one and
    // encrypted with the other; here they replace the plain file.
    ASSERT_EQ(EncFile_CopyFile(copy, key.get(), path, otherKey.get(), EncFileOverwrite::Yes),
              Result::Success);
    EXPECT_EQ(Contents(otherKey.get()), "plain text");
    // A copy that fails leaves the destination alone.
    EXPECT_EQ(EncFile_CopyFile(copy, otherKey.get(), path, key.get(), EncFileOverwrite::Yes),
              Result::BadMAC);
    EXPECT_EQ(Contents(otherKey.get()), "plain text");
    // Only the two files are there: neither the copies that succeeded nor the one that failed left
    // a temporary file.
    EXPECT_EQ(CountFiles(), 2u);

    const std::string link = directory.Path("link");
    std::filesystem::create_symlink(path, link);
    // Copying onto a symbolic link replaces the file it points to and keeps the link, so `path`
    // now opens with the first key.
    ASSERT_EQ(EncFile_CopyFile(copy, key.get(), link, key.get(), EncFileOverwrite::Yes),
              Result::Success);
    EXPECT_TRUE(std::filesystem::is_symlink(link));
    EXPECT_EQ(Contents(key.get()), "plain text");
}

}  // namespace
