/*
 * Checks envelopes against files in a test directory and against a key store that is defined here
 * instead of the host's. The cases that change keys share one path: WriteEnvelope() stores kData
 * under one key, the call under test changes the file or copies it, and Contents() opens the
 * result and answers "data" or the id of the message that says why not. A key's name is also its
 * cipher and settles its bytes, so a test can ask for the same key again at any time by its name.
 * The header's bytes are compared literally, because files keep them.
 */
#include "lib/crypto/envelope.h"

#include <sys/wait.h>

#include <filesystem>
#include <fstream>
#include <numeric>

#include "lib/crypto/testing/cryptoTest.h"
#include "lib/file/testing/failingCalls.h"
#include "lib/keyLocator/keySafe.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/user/msgList.h"

// The host's key store, which names keys by their cipher.
std::unique_ptr<KeyFob> KeyFob_Lookup(std::string_view name, MsgList* messages) {
    // The name has to be one that CryptoCipher_FromString() knows; "unknown" takes the failing
    // path, which the core dump test relies on.
    const CryptoCipher* cipher;
    if (CryptoCipher_FromString(name, &cipher) != CryptoError::Success) {
        MsgList_Append(messages, "@&!*@*@(msg.test.unknown)No such key.");
        return nullptr;
    }
    SecretBytes key(CryptoCipher_GetKeySize(cipher));
    // Bytes 7, 8, 9 and so on, for as many as the cipher needs. Nothing is random, so two lookups
    // of one name give equal keys, and what one fob encrypted another one opens.
    std::iota(key.begin(), key.end(), uint8_t{7});
    // The name serves as keyInfo too, which is why the core dump test can pass "AES-128" as the
    // key info to look for.
    return std::unique_ptr<KeyFob>(new KeyFob{SecretText(name), SecretText(name), std::move(key)});
}

namespace {

using Bytes = std::vector<uint8_t>;

// Never null, so that the result can go into a std::string or EXPECT_STREQ; no message gives "".
const char* Id(const MsgList& messages) {
    const char* id = MsgList_GetMsgID(messages);
    return id == nullptr ? "" : id;
}

// Only for names that the lookup knows, since the result is dereferenced unchecked. The fob is
// moved out before the temporary pointer destroys what is left of it.
KeyFob Fob(const char* name) { return std::move(*KeyFob_Lookup(name, nullptr)); }

// A file that can't be opened gives no bytes, not an error.
Bytes ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return Bytes(std::istreambuf_iterator<char>(file), {});
}

// Replaces whatever the file held. The stream is a temporary that closes at the end of the
// statement, so the bytes can be read back as soon as this returns.
void WriteFile(const std::string& path, std::span<const uint8_t> bytes) {
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()),
               static_cast<std::streamsize>(bytes.size()));
}

// Collects pieces until the end or the first error, and returns what came until then; the caller
// notices an error by comparing the data. A null reader gives no bytes, so the result of a failed
// open can be passed straight in.
Bytes ReadAll(DataTransform* reader, MsgList* messages) {
    Bytes all;
    Bytes piece(100000);
    int64_t count;
    while (reader != nullptr && DataTransform_Read(reader, piece, &count, messages) &&
           count != DATA_TRANSFORM_END) {
        // A read may fill only a part of the piece; the rest is left from earlier reads and must
        // not be copied.
        all.insert(all.end(), piece.begin(), piece.begin() + count);
    }
    return all;
}

// Three times the piece of ReadAll(), so that reading takes several calls.
const Bytes kData(300000, 'x');

// The note comes first, so its size decides where in the header the attributes for compression and
// the key begin. The ASSERT macros only leave this function, not the test that calls it.
void WriteEnvelope(const std::string& path, const char* fob, EnvelopeWrap wrap,
                   size_t noteSize = 0) {
    Envelope envelope;
    ASSERT_TRUE(Envelope_AddAttribute(&envelope, "note", ENVELOPE_ATTR_BINARY, ENVELOPE_MAY_IGNORE,
                                      Bytes(noteSize), nullptr));
    ASSERT_TRUE(Envelope_SetCompression(&envelope, 6, nullptr));
    ASSERT_TRUE(Envelope_EstablishEncryption(&envelope, wrap, Fob(fob), nullptr));
    const auto writer = Envelope_OpenWriter(path, 0600, envelope, nullptr);
    ASSERT_NE(writer, nullptr);
    // DataTransformEnd::Yes ends the data with this one write. The writer goes when the function
    // returns, before a test looks at the file.
    ASSERT_TRUE(DataTransform_Write(writer.get(), DataTransformEnd::Yes, kData, nullptr));
}

// What the file holds for whoever has the key, or the message's id.
std::string Contents(const std::string& path, int64_t offset, const char* fob) {
    MsgList messages;
    std::optional<Envelope> envelope = Envelope_ReadFromPath(path, offset, nullptr, &messages);
    if (!envelope || !Envelope_EstablishDecryption(&*envelope, Fob(fob), &messages)) {
        return Id(messages);
    }
    // The same offset as for the header: the reader finds the data behind the header by itself.
    const auto reader = Envelope_OpenReader(path, offset, *envelope, &messages);
    const Bytes all = ReadAll(reader.get(), &messages);
    return all == kData ? "data" : Id(messages);
}

TEST(Envelope, Header) {
    // Even without attributes the header takes a whole page: 512 bytes in front and 3584 for
    // attributes.
    EXPECT_EQ(Envelope_Serialize({}).size(), 4096u);

    Envelope envelope;
    const uint8_t number[] = {1, 2};
    const Bytes text = {'t', 0};
    // Of the flags 0x101 only the low byte is stored, so the record below has 01 there.
    ASSERT_TRUE(Envelope_AddAttribute(&envelope, "n", 2, 0x101, number, nullptr));
    ASSERT_TRUE(Envelope_AddAttribute(&envelope, "t", 11, 0, text, nullptr));
    ASSERT_TRUE(Envelope_AddAttribute(&envelope, "b", 12, 0, number, nullptr));
    const SecretBytes header = Envelope_Serialize(envelope);
    // From the length field on: 8 bytes of length and version, records of 8, 8 and 16 bytes, then
    // 6 of the zeros that follow, which makes 46. Only the binary value has its length in front,
    // in 8 bytes.
    EXPECT_EQ(ToHex(std::span(header).subspan(504, 46)),
              "000e000001000000"  // 3584, version 1
              "020100006e000102"
              "0b0000007400"
              "7400"
              "0c0000006200"
              "0200000000000000"
              "0102"
              "00000000"
              "0000");

    const TestDirectory directory;
    WriteFile(directory.Path("file"), header);
    uint32_t version;
    const std::optional<Envelope> read =
        Envelope_ReadFromPath(directory.Path("file"), 0, &version, nullptr);
    ASSERT_TRUE(read);
    EXPECT_EQ(version, 1u);
    // Writing what was read must give the same bytes, so reading loses neither order, types nor
    // stored flags.
    EXPECT_EQ(Envelope_Serialize(*read), header);

    // This record takes 4 + 5 + 8 + 3550 = 3567 bytes. With the 32 that are there already that is
    // 3599, more than the 3584 of the first page, so the header grows by a page.
    ASSERT_TRUE(Envelope_AddAttribute(&envelope, "long", 12, 0, Bytes(3550), nullptr));
    EXPECT_EQ(Envelope_Serialize(envelope).size(), 8192u);
    // Finds "n" despite the case. The last attribute, "long", moves into the gap and is now the
    // first.
    ASSERT_TRUE(Envelope_RemoveAttribute(&envelope, "N", nullptr));
    EXPECT_EQ(envelope.attributes.front().name, "long");
}

TEST(Envelope, RefusesDamagedHeaders) {
    // Each row overwrites some bytes of an empty, valid header. An empty error means that the
    // header must still be readable. In the lengths, 0x0e01 breaks the multiple of 4096, 0x1e00
    // asks for 8192 bytes of a file that has 4096, and 0xff000e00 is beyond 1 MiB. The record at
    // 4090 is harmless because the type 0 at 512 ends the list before it.
    const struct {
        size_t offset;
        std::string bytes;
        const char* error;
    } rows[] = {
        {0, "d", "msg.e.notEnvelope"},
        {504, std::string("\x01\x0e", 2), "msg.e.notEnvelope"},
        {504, std::string("\x00\x1e", 2), "msg.e.notEnvelope"},  // longer than the file
        {504, std::string("\x00\x0e\x00\xff", 4), "msg.e.notEnvelope"},
        {508, std::string("\x02", 1), "msg.e.tooNew"},
        {508, std::string("\x00", 1), ""},
        {4095, "x", "msg.e.notEnvelope"},
        {512, std::string("\x0d\x00\x00\x00n\x00", 6), "msg.e.unknownDataType"},
        {512, std::string("\x01\x00\x00\x00\xff\x00", 6), "msg.e.notUTF8"},
        {512, std::string("\x01\x00\x00\x00_n\x00\x01", 8), "msg.e.invalidAttributeName"},
        {512, std::string("\x01\x00\x00\x00n\x00\x01\x01\x00\x00\x00N\x00\x01", 14),
         "msg.e.exists"},
        {512, std::string("\x0b\x00\x00\x00n\x00\xff\x00", 8), "msg.e.notUTF8"},
        {512, std::string("\x0c\x00\x00\x00n\x00\xff\xff\xff\xff\xff\xff\xff\xff", 14),
         "msg.e.notEnvelope"},
        {4090, std::string("\x01\x00\x00\x00n\x00", 6), ""},  // not reached
    };
    const TestDirectory directory;
    const std::string path = directory.Path("file");
    for (const auto& row : rows) {
        SecretBytes header = Envelope_Serialize({});
        std::copy(row.bytes.begin(), row.bytes.end(),
                  header.begin() + static_cast<ptrdiff_t>(row.offset));
        WriteFile(path, header);
        MsgList messages;
        EXPECT_EQ(Envelope_ReadFromPath(path, 0, nullptr, &messages).has_value(),
                  *row.error == '\0');
        EXPECT_STREQ(Id(messages), row.error) << row.offset;
    }
    // A record that fills the area to its end, and one that lacks its value there.
    for (const bool whole : {true, false}) {
        // The first 512 bytes are a real header's; the attribute area is made by hand, as
        // Envelope_Serialize() would leave zeros at its end.
        Bytes file(4096);
        const SecretBytes header = Envelope_Serialize({});
        std::copy_n(header.begin(), 512, file.begin());
        std::fill(file.begin() + 512, file.end(), uint8_t{'n'});
        // Type 11 has its name end at 4000 and its text at 4095, the last byte of the area. Type 4
        // needs 8 bytes of value, but its name already runs to 4095.
        file[512] = whole ? 11 : 4;
        file[4095] = 0;
        file[whole ? 4000 : 4095] = 0;
        WriteFile(path, file);
        EXPECT_EQ(Envelope_ReadFromPath(path, 0, nullptr, nullptr).has_value(), whole);
    }
}

TEST(Envelope, KnowsWhatItMustUnderstand) {
    // A known attribute must match in name and type: "own" with type 5 is as foreign as a new
    // name, unless its flags let readers ignore it.
    const EnvelopeKnownAttribute own[] = {{"own", 1}};
    const struct {
        const char* name;
        uint32_t type;
        uint32_t flags;
        bool known;
    } rows[] = {
        {"ZORVAN.IV", 12, 0, true}, {"own", 1, 0, true},  {"own", 5, 0, false},
        {"zorvan.iv", 1, 0, false}, {"new", 1, 0, false}, {"new", 1, 1, true},
    };
    for (const auto& row : rows) {
        Envelope envelope;
        // One byte is a valid value for all the types in the rows: 1 and 5 are numbers of one
        // byte, and 12 takes any length.
        ASSERT_TRUE(
            Envelope_AddAttribute(&envelope, row.name, row.type, row.flags, Bytes(1), nullptr));
        EXPECT_EQ(Envelope_CheckMustUnderstand(envelope, own), row.known) << row.name << row.type;
    }
}

TEST(Envelope, SettlesKeysAndCompressionOnce) {
    Envelope envelope;
    MsgList messages;
    ASSERT_TRUE(Envelope_SetCompression(&envelope, -1, &messages));
    EXPECT_FALSE(Envelope_SetCompression(&envelope, 10, &messages));
    EXPECT_FALSE(Envelope_SetCompression(&envelope, 6, &messages));
    // The newest message comes first, so the text shows the second refusal before the first. Level
    // -1 is shown as plain "gzip".
    EXPECT_EQ(MsgList_ToString(messages),
              "The specified compression method 'gzip(6)' differs from the established method "
              "'gzip'.\nThe specified gzip compression level (10) is invalid.\n");
    ASSERT_TRUE(
        Envelope_EstablishEncryption(&envelope, EnvelopeWrap::Yes, Fob("AES-128"), &messages));
    // Once a key is settled, neither direction can settle another, not even the same key again.
    EXPECT_FALSE(
        Envelope_EstablishEncryption(&envelope, EnvelopeWrap::Yes, Fob("AES-128"), nullptr));
    EXPECT_FALSE(Envelope_EstablishDecryption(&envelope, Fob("AES-128"), nullptr));
    // The key itself isn't stored, nor shown.
    EXPECT_EQ(Envelope_GetAttribute(envelope, "_cryptoKey", nullptr), nullptr);
    // The clone still says that the data is encrypted, but has lost the key. A writer must then
    // refuse instead of writing plain data.
    Envelope locked = Envelope_Clone(envelope);
    MsgList errors;
    EXPECT_EQ(Envelope_OpenWriter("/nonexistent/x", 0600, locked, &errors), nullptr);
    EXPECT_STREQ(Id(errors), "msg.e.encryptionRequired");
}

TEST(Envelope, ChangesKeys) {
    const TestDirectory directory;
    const std::string path = directory.Path("file");
    const std::string copy = directory.Path("copy");
    for (const auto wrap : {EnvelopeWrap::No, EnvelopeWrap::Yes}) {
        for (const auto depth : {EnvelopeRecrypt::Deep, EnvelopeRecrypt::Shallow}) {
            WriteEnvelope(path, "AES-128", wrap);
            EXPECT_EQ(Contents(path, 0, "AES-128"), "data");
            // The other fob has another cipher as well, and that is what the message reports.
            EXPECT_EQ(Contents(path, 0, "AES-256"), "msg.e.cipherMismatch");
            std::unique_ptr<DataTransform> reader;
            std::unique_ptr<DataTransform> writer;
            ASSERT_TRUE(Envelope_RecryptFile(path, 0, Fob("AES-128"), copy, Fob("XTS-AES-256"),
                                             depth, &reader, &writer, nullptr));
            // Envelope_RecryptFile() only opens both ends; moving the data is left to the caller,
            // here in a single write.
            ASSERT_TRUE(DataTransform_Write(writer.get(), DataTransformEnd::Yes,
                                            ReadAll(reader.get(), nullptr), nullptr));
            // Lets go of the copy before it is read back.
            writer.reset();
            EXPECT_EQ(Contents(copy, 0, "XTS-AES-256"), "data");
        }
    }
    // Without a wrapped key the data itself is encrypted with the fob's key, so a new header alone
    // can't change it. The file must stay as it was, byte for byte.
    WriteEnvelope(path, "AES-128", EnvelopeWrap::No);
    const Bytes before = ReadFile(path);
    MsgList messages;
    EXPECT_FALSE(Envelope_RecryptInPlace(path, 0, Fob("AES-128"), Fob("AES-256"), &messages));
    EXPECT_STREQ(Id(messages), "msg.e.noWrappedKey");
    EXPECT_EQ(ReadFile(path), before);
}

// Whatever fails, and wherever the process dies, the data opens with one of the two keys. The note
// moves what belongs to the key across the end of a page.
TEST(Envelope, ChangesKeysInPlaceOrNothing) {
    const TestDirectory directory;
    const std::string path = directory.Path("file");
    const auto recrypt = [&path] {
        return Envelope_RecryptInPlace(path, 0, Fob("AES-128"), Fob("AES-256"), nullptr);
    };
    // With 3400 bytes the note's record takes 4 + 5 + 8 + 3400 = 3417 and ends at 3929, only 167
    // bytes before the page does. The attributes behind it then reach into the second page.
    for (const size_t noteSize : {0, 3400}) {
        WriteEnvelope(path, "AES-128", EnvelopeWrap::Yes, noteSize);
        const Bytes stored = ReadFile(path);
        for (FailingCalls calls(EIO); calls.Next();) {
            // Back to the old key each time, since the round before may have replaced the header.
            WriteFile(path, stored);
            const bool done = calls.Run(recrypt);
            SCOPED_TRACE(calls.Failed());
            EXPECT_EQ(Contents(path, 0, done ? "AES-256" : "AES-128"), "data");
            // Recrypting may fail only when a call was made to fail.
            EXPECT_TRUE(done || !calls.Failed().empty());
        }
        int status = -1;
        // Dies at the first call, then at the second, and so on, until a child gets through
        // without reaching its call and exits with 0.
        for (int call = 1; status != 0; call++) {
            WriteFile(path, stored);
            const pid_t child = fork();
            if (child == 0) {
                // Set in the child only, so the parent's own file calls go on working.
                failingCalls = {.countdown = call, .pieceSize = 4096, .crash = true};
                // _exit() skips the exit handlers and buffered output that the child has inherited
                // from the test.
                _exit(recrypt() ? 0 : 1);
            }
            ASSERT_EQ(waitpid(child, &status, 0), child);
            // 99 is the crash that was asked for. A child that returns false exits with 1 and ends
            // the test.
            ASSERT_TRUE(status == 0 || WEXITSTATUS(status) == 99);
            EXPECT_TRUE(Contents(path, 0, "AES-128") == "data" ||
                        Contents(path, 0, "AES-256") == "data")
                << noteSize << " " << call;
        }
    }
}

TEST(Envelope, ChangesKeysOfCoreDumps) {
    const TestDirectory directory;
    WriteEnvelope(directory.Path("vmmcores-1.ve"), "AES-128", EnvelopeWrap::Yes);
    WriteEnvelope(directory.Path("vmmcores-2.ve"), "AES-192", EnvelopeWrap::Yes);
    // In this dump the envelope begins only after a page of other data, so its offset is 4096.
    Bytes dump(4096);
    const Bytes envelope = ReadFile(directory.Path("vmmcores-1.ve"));
    dump.insert(dump.end(), envelope.begin(), envelope.end());
    WriteFile(directory.Path("qev-zdump.3"), dump);
    // An envelope with the right key, but under a name that isn't a core dump's; it must keep its
    // key.
    WriteFile(directory.Path("notes.txt"), envelope);

    // The dump with another key is passed over and doesn't count as a failure.
    ASSERT_TRUE(Envelope_RecryptCoreDumps(directory.Path(), "AES-128", "AES-256", nullptr));
    EXPECT_EQ(Contents(directory.Path("vmmcores-1.ve"), 0, "AES-256"), "data");
    EXPECT_EQ(Contents(directory.Path("vmmcores-2.ve"), 0, "AES-192"), "data");
    EXPECT_EQ(Contents(directory.Path("qev-zdump.3"), 4096, "AES-256"), "data");
    EXPECT_EQ(Contents(directory.Path("notes.txt"), 0, "AES-128"), "data");

    MsgList messages;
    // Only the second dump has this key, so just one file is reported, with the reason behind it.
    EXPECT_FALSE(Envelope_RecryptCoreDumps(directory.Path(), "AES-192", "unknown", &messages));
    EXPECT_EQ(MsgList_ToString(messages), "Recrypting of file '" + directory.Path("vmmcores-2.ve") +
                                              "' failed.\nNo such key.\n");
    EXPECT_FALSE(Envelope_RecryptCoreDumps("relative", "a", "b", nullptr));
}

TEST(Envelope, NamesTheKeyServersKey) {
    KeySafeUserRing ring;
    EXPECT_FALSE(Envelope_GetRingFQIDLocator(&ring, nullptr));
    // A server role key alone doesn't give the ring a name on a key server; only the FQID below
    // does.
    KeySafeUserRing_AddServerRoleKey(&ring, nullptr, nullptr);
    EXPECT_FALSE(Envelope_GetRingFQIDLocator(&ring, nullptr));
    ASSERT_EQ(KeySafeUserRing_AddFQID(&ring, "server", "key", nullptr), KeySafeError::Success);
    EXPECT_EQ(Envelope_GetRingFQIDLocator(&ring, nullptr),
              "zorvan:key/fqid/<ZORVAN-NULL>/server/key");
}

}  // namespace
