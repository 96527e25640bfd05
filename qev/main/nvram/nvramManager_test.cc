/*
 * These tests run the manager against real files in a directory of their own. A test builds a file
 * image as a string from the header and entries, stores it, opens the manager on it and changes
 * entries through the fixture's wrappers. The result is checked from two sides: through the
 * manager, and by a separate parse of the file's bytes, so an error in the manager's own view
 * can't hide itself. Storing closes the current manager, so a test has to open again afterwards.
 * The later tests repeat one scenario with failing system calls or with power cuts at recorded
 * points, and check which entries survive.
 */
#include "qev/main/nvram/nvramManager.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <iterator>

#include "lib/config/cfgView.h"
#include "lib/file/testing/failingCalls.h"
#include "lib/log/capturedLog.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/string/str.h"
#include "qev/main/host/executableSections.h"

namespace {

using namespace std::string_literals;
using Result = ObjLibError;

// The magic number 0x4E56524D in little-endian order is 4D 52 56 4E, which reads "MRVN"; the
// version 1 follows in four bytes. The suffix s keeps the NULs, at the first of which a plain
// literal would end.
const std::string kHeader = "MRVN\1\0\0\0"s;
// Written as Layout() prints it, in the order in which a new file holds the entries.
const std::string kDefaults =
    "CMOStimA:4 CMOStimB:8 CMOS:128 CMOS440:128 CMOS440v:4 CMOS440x:128 ESCD:8192";

// resize() does what the format asks of names: it fills short ones with NULs and cuts long ones to
// 8 bytes. The length isn't checked against anything, so tests get damaged files by cutting the
// result.
std::string Entry(std::string name, const std::string& data) {
    name.resize(8);
    uint8_t length[4];
    StoreLittleEndian(length, static_cast<uint32_t>(data.size()));
    return name + std::string(length, length + 4) + data;
}
// Takes 12 + length bytes of the file, so Free(0) is a bare header. The dashes differ from the
// data of the entries in these tests.
std::string Free(size_t length) { return Entry("\0FREESPC"s, std::string(length, '-')); }

// The span borrows from the text, which must live until the call that takes it returns.
std::span<const uint8_t> Bytes(const std::string& text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

class NvramTest : public testing::Test {
  protected:
    void Store(const std::string& contents) {
        // The manager closes its file before the contents change under it. The stream is a
        // temporary and is flushed and closed at the end of its statement, so an Open that follows
        // sees all of it.
        manager_.reset();
        std::ofstream(path_, std::ios::binary) << contents;
    }
    static std::string Load(const std::string& path) {
        // A file that doesn't exist gives an empty string, the same as an empty file. Tests use
        // this to check that there is no copy.
        std::ifstream file(path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    // "A:5 free:3", and what follows the last whole entry.
    std::string Layout() const {
        const std::string file = Load(path_);
        EXPECT_EQ(file.substr(0, 8), kHeader);
        std::string layout;
        size_t at = 8;
        // Only a whole header of 12 bytes is parsed. An entry whose data runs past the end is
        // still listed, but then the position is beyond the file's size and the result ends in
        // "and a rest".
        while (at + 12 <= file.size()) {
            const std::string name = file.substr(at, 8);
            const auto length =
                LoadLittleEndian<uint32_t>(reinterpret_cast<const uint8_t*>(&file[at + 8]));
            // Unused space has to be recognised by all 8 bytes, since its name starts with a NUL
            // and would be empty as a C string. For other names c_str() drops the filling.
            layout += (layout.empty() ? "" : " ") +
                      (name == "\0FREESPC"s ? "free" : std::string(name.c_str()).substr(0, 8)) +
                      ":" + std::to_string(length);
            // The sum is made in size_t: in 32 bits a length of 0xFFFFFFFF plus 12 would wrap to
            // 11, and the loop would go on inside the entry.
            at += 12 + size_t{length};
        }
        return at == file.size() ? layout : layout + " and a rest";
    }

    Result Open(NvramMode mode = NvramMode::Persistent, NvramGetKeyFn getKey = nullptr,
                std::string_view precious = "") {
        return Nvrammgr_Open(path_, mode, getKey, config_.get(), precious, &manager_);
    }
    std::string Read(const char* name) {
        uint32_t size = 0;
        // Any failure reads as "absent", not just a missing entry. An entry without data gives an
        // empty string instead.
        if (Nvrammgr_GetEntrySize(manager_.get(), name, &size) != OBJLIB_SUCCESS) {
            return "absent";
        }
        std::vector<uint8_t> data(size);
        EXPECT_EQ(Nvrammgr_ReadEntry(manager_.get(), name, data), OBJLIB_SUCCESS);
        return {data.begin(), data.end()};
    }
    Result Write(const char* name, const std::string& data) {
        return Nvrammgr_WriteEntry(manager_.get(), name, Bytes(data));
    }

    // The order of the members matters: path_ is made from directory_, and destruction runs
    // backwards, so the manager goes first, while its configuration and its directory still exist.
    const TestDirectory directory_;
    const std::string path_ = directory_.Path("vm.nvram");
    const std::unique_ptr<CfgView> config_ = CfgView_NewDictionary();
    std::unique_ptr<NvramManager> manager_;
};

TEST_F(NvramTest, StartsWithTheDefaults) {
    ASSERT_EQ(Open(), OBJLIB_SUCCESS);
    EXPECT_EQ(Layout(), kDefaults);
    EXPECT_EQ(Read("CMOStimA"), "\0\0\0\x80"s);
    EXPECT_EQ(Read("CMOStimB"), "\0\0\0\x80\xff\xff\xff\xff"s);
    EXPECT_EQ(Read("CMOS").substr(0, 12), "\0\0\0\0\0\0\0\0\0\0\x26\2"s);
    EXPECT_EQ(Read("CMOS440x").substr(0, 4), "\x68\x80\x30\x18"s);

    // People who want a fresh file get the same from the program's section.
    const std::string built = VMLoader_LoadSection("nvram").value_or("");
    // The header's 8 bytes, six entry headers of 12, and 128 + 128 + 4 + 128 + 4 + 8192 = 8584
    // bytes of data make 8664.
    EXPECT_EQ(built.size(), 8664);
    Store(built);
    ASSERT_EQ(Open(), OBJLIB_SUCCESS);
    // The section has no CMOStimB, and opening doesn't add it: a file that exists and can be used
    // keeps the entries it has.
    EXPECT_EQ(Layout(), "CMOS:128 CMOS440:128 CMOS440v:4 CMOS440x:128 CMOStimA:4 ESCD:8192");
}

TEST_F(NvramTest, TakesTheDefaultsFromAFile) {
    const std::string defaults = directory_.Path("defaults");
    config_->SetString(defaults.c_str(), "nvram_default");
    // The two CMOStim entries come first in the new file whether or not the defaults have them,
    // and unused space isn't taken over. A file of defaults counts as a whole or not at all: in
    // the last row X has 3 of its 7 bytes, and so the intact CMOS before it is ignored too.
    const struct {
        std::string contents;
        std::string layout;
    } cases[] = {
        {kHeader + Entry("CMOS", "abc") + Free(5) + Entry("CMOStimA", "1234") + Entry("X", ""),
         "CMOStimA:4 CMOStimB:8 CMOS:3 X:0"},
        {kHeader, "CMOStimA:4 CMOStimB:8"},
        {"something else", kDefaults},
        {kHeader + Entry("CMOS", std::string(128, 'x')) + Entry("X", "cut off").substr(0, 15),
         kDefaults},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.layout);
        std::ofstream(defaults, std::ios::binary) << row.contents;
        manager_.reset();
        // Defaults are wanted only for a new file, so the one of the previous row has to go.
        std::filesystem::remove(path_);
        ASSERT_EQ(Open(), OBJLIB_SUCCESS);
        EXPECT_EQ(Layout(), row.layout);
        // The layout can't tell the two sources apart in the last row, where CMOS has 128 bytes in
        // both. The contents can.
        EXPECT_NE(Read("CMOS").substr(0, 3), "xxx");
    }
}

// Machines of one directory share the file, and may start for the first time together.
TEST_F(NvramTest, IsCreatedOnce) {
    constexpr int kRounds = 3;
    constexpr int kMachines = 4;
    for (int round = 0; round < kRounds; round++) {
        std::filesystem::remove(path_);
        for (int i = 0; i < kMachines; i++) {
            // _exit() ends the child without destructors or exit handlers, so the fixture's
            // members, the directory among them, are left to the parent.
            if (fork() == 0) {
                _exit(Open() == OBJLIB_SUCCESS ? 0 : 1);
            }
        }
        for (int i = 0; i < kMachines; i++) {
            // Starts as a failure, so that a wait() that returns without a child isn't taken for a
            // success.
            int status = -1;
            wait(&status);
            EXPECT_EQ(status, 0);
        }
        EXPECT_EQ(Layout(), kDefaults);
    }
}

TEST_F(NvramTest, PutsEntriesWhereTheyFit) {
    // A space is used if the data fills it exactly or leaves at least 12 bytes for the header of
    // the remaining space. Of 20 bytes, 8 leave 12, which become "free:0"; 9 leave 11, so the
    // entry goes to the end. Merging counts headers too: free:1, B:2 and free:3 give 1 + (12 + 2)
    // + (12 + 3) = 30.
    const struct {
        std::string before;
        size_t length;  // of the new data of B; SIZE_MAX deletes it
        std::string after;
    } cases[] = {
        {"A:5 B:30 C:5", 30, "A:5 B:30 C:5"},                            // in place
        {"A:5 B:30 C:5", 31, "A:5 free:30 C:5 B:31"},                    // at the end
        {"free:20 A:5 B:30", 20, "B:20 A:5"},                            // fills a space
        {"free:20 A:5 B:30", 9, "free:20 A:5 free:30 B:9"},              // no room for a header
        {"free:20 A:5 B:30", 8, "B:8 free:0 A:5"},                       // just
        {"free:50 A:5 free:20 A2:5 B:30", 20, "free:50 A:5 B:20 A2:5"},  // the smallest
        {"B:1 A:5 free:9 C:5", 9, "free:1 A:5 B:9 C:5"},
        {"A:5 free:1 B:2 free:3 C:5", SIZE_MAX, "A:5 free:30 C:5"},  // merges both sides
        {"A:5 free:1 B:2", SIZE_MAX, "A:5"},                         // and leaves the file
        {"B:7", SIZE_MAX, ""},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.before + " with " + std::to_string(row.length));
        std::string contents = kHeader;
        std::string rest = row.before;
        // strtok() writes NULs into the string that it splits, hence the copy of row.before.
        for (char* entry = strtok(rest.data(), " "); entry != nullptr;
             entry = strtok(nullptr, " ")) {
            char* colon = strchr(entry, ':');
            const std::string name(entry, colon);
            const size_t length = strtoul(colon + 1, nullptr, 10);
            // The data repeats the name's first letter. B's new data is made of 'n', so a write in
            // place at the same length shows as well.
            contents += name == "free" ? Free(length) : Entry(name, std::string(length, name[0]));
        }
        Store(contents);
        ASSERT_EQ(Open(), OBJLIB_SUCCESS);
        const bool removed = row.length == SIZE_MAX;
        // SIZE_MAX is only a mark and must not become the length of a string.
        const std::string data(removed ? 0 : row.length, 'n');
        ASSERT_EQ(removed ? Nvrammgr_DeleteEntry(manager_.get(), "B") : Write("B", data),
                  OBJLIB_SUCCESS);
        EXPECT_EQ(Layout(), row.after);
        EXPECT_EQ(Read("B"), removed ? "absent" : data);
        ASSERT_EQ(Open(), OBJLIB_SUCCESS);  // the file says the same
        EXPECT_EQ(Read("B"), removed ? "absent" : data);
    }
}

TEST_F(NvramTest, PutsDamagedFilesRight) {
    // Repairs without loss of an entry need no copy: second copies become unused space,
    // neighbouring spaces merge (1 + 12 + 0 + 12 + 2 = 27), and unused space or less than a header
    // at the end is cut off. A copy is kept where an entry's data is incomplete or lies out of
    // reach. In the row with NVRAM_MAX_FILE_SIZE, A starts within the limit and is kept whole,
    // while B starts beyond it.
    const struct {
        std::string contents;
        std::string layout;
        bool keepsCopy;
    } cases[] = {
        {"", "", false},
        {Entry("A", "1") + Entry("A", "22") + Entry("B", "3"), "A:1 free:2 B:1", false},
        {Entry("A", "1") + Free(1) + Free(0) + Free(2) + Entry("B", "3"), "A:1 free:27 B:1", false},
        {Entry("A", "1") + Free(4) + Entry("A", "2"), "A:1", false},
        {Entry("A", "1") + Free(9).substr(0, 15), "A:1", false},
        {Entry("A", "1") + "short", "A:1", false},
        {Entry("A", "1") + Entry("B", "234").substr(0, 14), "A:1", true},
        {Entry("A", std::string(NVRAM_MAX_FILE_SIZE, 'a')) + Entry("B", "2"), "A:10485760", true},
        {Entry("A", "1") + "B\0\0\0\0\0\0\0\xff\xff\xff\xff"s + Entry("C", "3"), "A:1", true},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.layout);
        Store(kHeader + row.contents);
        ASSERT_EQ(Open(), OBJLIB_SUCCESS);
        EXPECT_EQ(Layout(), row.layout);
        EXPECT_EQ(Load(path_ + ".damaged"), row.keepsCopy ? kHeader + row.contents : "");
        // Otherwise the copy would still be there for the next row, which may expect none.
        std::filesystem::remove(path_ + ".damaged");
    }
}

TEST_F(NvramTest, CutsNothingOffWithoutACopy) {
    const std::string damaged = kHeader + Entry("A", "1") + "B\0\0\0\0\0\0\0\xff\xff\xff\xff"s;
    // Looks at the contents of every file in the directory, because the test doesn't care under
    // which name the old bytes survive.
    const auto isKept = [&](const std::string& contents) {
        return std::ranges::any_of(
            std::filesystem::directory_iterator(std::filesystem::path(path_).parent_path()),
            [&](const auto& file) { return Load(file.path()) == contents; });
    };
    Store(damaged + "first");
    ASSERT_EQ(Open(), OBJLIB_SUCCESS);
    int run = 0;
    for (FailingCalls calls(ENOSPC); calls.Next();) {
        // The number makes each round's contents unique, so a copy from an earlier round can't
        // pass for this one's.
        const std::string contents = damaged + std::to_string(run++);
        Store(contents);
        // The write matters: it changes the file, after which the old bytes exist only if there is
        // a copy. If either step fails, the file itself may still be the one that holds them.
        calls.Run([&] { return Open() == OBJLIB_SUCCESS && Write("A", "22") == OBJLIB_SUCCESS; });
        SCOPED_TRACE(calls.Failed());
        EXPECT_TRUE(isKept(contents));
    }
    // The copy from before the loop must not have been overwritten by later ones.
    EXPECT_TRUE(isKept(damaged + "first"));
    EXPECT_EQ(Layout(), "free:1 A:2");
}

// A process that was to take the machine over has moved the entries, and has given it back.
TEST_F(NvramTest, FindsEntriesThatHaveMovedWhileItWasClosed) {
    Store(kHeader + Entry("A", "aaaa") + Entry("B", "bb"));
    ASSERT_EQ(Open(), OBJLIB_SUCCESS);
    Nvrammgr_MarkClosed(manager_.get(), NvramHandle::Close);
    // Not Store(), which would destroy the manager under test. A moves from offset 8 to 23 and B
    // from 24 to 8, so a remembered offset would lead to the wrong entry.
    std::ofstream(path_, std::ios::binary) << kHeader + Entry("B", "bbb") + Entry("A", "a");
    EXPECT_EQ(Read("A"), "a");
    EXPECT_EQ(Write("A", "new"), OBJLIB_SUCCESS);
    EXPECT_EQ(Read("B"), "bbb");
    EXPECT_EQ(Layout(), "B:3 free:1 A:3");
}

TEST_F(NvramTest, KeepsAFileThatItCannotUse) {
    const std::string newer = "MRVN\2\0\0\0"s + Entry("EFI_NV", "variables");
    Store(newer);
    ASSERT_EQ(Open(), OBJLIB_SUCCESS);
    EXPECT_EQ(Layout(), kDefaults);
    // The unusable file was moved aside under a numbered name before the new one took its place.
    EXPECT_EQ(Load(directory_.Path("vm-1.nvram")), newer);

    // It gets its name back when there can't be a new one.
    Store(newer);
    // With no space for the new file, opening fails after the old one may already have been
    // renamed, and the rename has to be undone.
    failingCalls = {.countdown = 1, .error = ENOSPC, .only = "pwrite"};
    EXPECT_NE(Open(), OBJLIB_SUCCESS);
    EXPECT_EQ(Load(path_), newer);

    // The configuration names a file that is something else.
    const std::string foreign = directory_.Path("passwd");
    // The name neither is "nvram" nor ends in ".nvram", so the file is neither renamed nor
    // replaced.
    std::ofstream(foreign) << "root:x:0:0";
    EXPECT_EQ(Nvrammgr_Open(foreign, NvramMode::Persistent, nullptr, config_.get(), "", &manager_),
              NVRAM_BAD_VERSION);
    EXPECT_EQ(Load(foreign), "root:x:0:0");
}

TEST_F(NvramTest, NeverReplacesAPreciousEntry) {
    const std::string cut = "B\0\0\0\0\0\0\0\xff\xff\xff\xff"s;
    // What decides is whether the entry can still be read. In the third row TPM lies behind the
    // damage, so a repair would cut it off and opening is refused; in the fourth it lies before
    // the damage and survives. A whole file without the entry opens.
    const struct {
        std::string file;
        bool opens;
    } cases[] = {
        {"", false},
        {"MRVN\2\0\0\0"s + Entry("TPM", "keys"), false},
        {kHeader + Entry("A", "1") + cut + Entry("TPM", "keys"), false},
        {kHeader + Entry("TPM", "keys") + cut, true},
        {kHeader + Entry("A", "1"), true},  // there hasn't been one yet
    };
    for (const auto& row : cases) {
        Store(row.file);
        EXPECT_EQ(Open(NvramMode::Persistent, nullptr, "TPM") == OBJLIB_SUCCESS, row.opens);
        if (!row.opens) {
            EXPECT_EQ(Load(path_), row.file);
            EXPECT_EQ(manager_, nullptr);
        }
    }
    // Where no file exists there is nothing to lose, so a new one is made even with a precious
    // entry.
    std::filesystem::remove(path_);
    EXPECT_EQ(Open(NvramMode::Persistent, nullptr, "TPM"), OBJLIB_SUCCESS);
}

TEST_F(NvramTest, NeverLosesAnEntryToAFailure) {
    const std::string kOld(20, 'o');
    // Each length takes another way through the file: 4 fills the space before B, 28 leaves just a
    // header of the 40 bytes behind it, 40 fills these exactly, and 100 fits only at the end.
    for (const size_t length : {4, 28, 40, 100}) {
        const std::string data(length, 'n');
        for (FailingCalls calls(EIO); calls.Next();) {
            Store(kHeader + Entry("A", "aaa") + Free(4) + Entry("B", kOld) + Free(40) +
                  Entry("C", "ccc"));
            ASSERT_EQ(Open(), OBJLIB_SUCCESS);
            const Result result = calls.Run([&] { return Write("B", data); });
            SCOPED_TRACE(std::to_string(length) + " " + calls.Failed());
            // Once when the process ends here, and once when it goes on.
            for (const bool goesOn : {false, true}) {
                // After a failure the manager must still know which parts of the file are in use,
                // or this write could land on an entry that counts.
                if (goesOn) {
                    EXPECT_EQ(Write("D", "ddd"), OBJLIB_SUCCESS);
                }
                const std::string file = Load(path_);
                // Set aside rather than closed: a second manager opens the same file, as a new
                // process would after this one has died, and the first goes on later with what it
                // knew.
                std::unique_ptr<NvramManager> goingOn = std::move(manager_);
                ASSERT_EQ(Open(), OBJLIB_SUCCESS);
                EXPECT_EQ(Read("A"), "aaa");
                EXPECT_EQ(Read("C"), "ccc");
                EXPECT_EQ(Read("D"), goesOn ? "ddd" : "absent");
                const std::string found = Read("B");
                // New data is fine even after a reported failure, but old data isn't after a
                // reported success.
                EXPECT_TRUE(found == data || (found == kOld && result != OBJLIB_SUCCESS)) << found;
                // The second manager may have repaired the file when it opened it. The first must
                // find the bytes that it left, so they are put back before it returns.
                Store(file);
                manager_ = std::move(goingOn);
            }
        }
    }
}

std::shared_ptr<const CryptoKey> MachineKey() {
    // One key for the whole process: files are closed and opened again within a test, and another
    // key couldn't decrypt them.
    static const std::shared_ptr<const CryptoKey> key = [] {
        const CryptoCipher* cipher = nullptr;
        std::unique_ptr<CryptoKey> created;
        EXPECT_EQ(CryptoCipher_FromString("AES-128", &cipher), CryptoError::Success);
        EXPECT_EQ(CryptoKey_Generate(cipher, &created), CryptoError::Success);
        return created;
    }();
    return key;
}

// The memory of a TPM has many pages, and the keys of the guest's disks.
TEST_F(NvramTest, OutlivesAPowerCut) {
    constexpr uint32_t kDraws = 5;
    const std::string kOld(10'000, 'o');
    for (const NvramGetKeyFn getKey : {NvramGetKeyFn(nullptr), NvramGetKeyFn(MachineKey)}) {
        // 10,000 is the length of the old data, but that is more than one page of 4096 bytes, so
        // it can't be written in place and has to move like the others.
        for (const size_t length : {10, 6000, 10'000, 30'000}) {
            const std::string data(length, 'n');
            manager_.reset();
            std::filesystem::remove(path_);
            ASSERT_EQ(Open(NvramMode::Persistent, getKey), OBJLIB_SUCCESS);
            ASSERT_EQ(Write("A", "aaa"), OBJLIB_SUCCESS);
            ASSERT_EQ(Write("B", kOld), OBJLIB_SUCCESS);
            ASSERT_EQ(Write("C", "ccc"), OBJLIB_SUCCESS);
            // Recording starts once the three entries are written, so the cuts fall only into the
            // two writes that follow and the closing of the file.
            FileJournal journal(directory_.Path());
            ASSERT_EQ(Write("B", data), OBJLIB_SUCCESS);
            ASSERT_EQ(Write("A", "new"), OBJLIB_SUCCESS);
            manager_.reset();
            const std::vector<size_t> cuts = journal.Stop();
            for (const size_t cut : cuts) {
                for (uint32_t seed = 0; seed < kDraws; seed++) {
                    SCOPED_TRACE(testing::Message() << (getKey == MachineKey) << ": " << length
                                                    << " bytes, cut at " << cut);
                    journal.CutPower(cut, seed);
                    ASSERT_EQ(Open(NvramMode::Persistent, getKey), OBJLIB_SUCCESS);
                    const std::string b = Read("B");
                    // At the last cut both writes have returned, and only the new data will do. At
                    // earlier ones the old data is right too, but never a mixture. Just the size
                    // is printed, not thousands of letters.
                    ASSERT_TRUE(b == data || (b == kOld && cut != cuts.back())) << b.size();
                    ASSERT_TRUE(Read("A") == "new" || (Read("A") == "aaa" && cut != cuts.back()));
                    ASSERT_EQ(Read("C"), "ccc");
                    manager_.reset();
                }
            }
        }
    }
}

TEST_F(NvramTest, OutlivesAPowerCutAfterAFailure) {
    constexpr uint32_t kDraws = 5;
    for (FailingCalls calls(EIO); calls.Next();) {
        Store(kHeader + Entry("A", "aaa") + Free(4) + Entry("B", std::string(20, 'o')) + Free(40) +
              Entry("C", "ccc"));
        ASSERT_EQ(Open(), OBJLIB_SUCCESS);
        FileJournal journal(directory_.Path());
        // Whether the write succeeds doesn't matter here. What counts is the state that it leaves
        // for the next one.
        static_cast<void>(calls.Run([&] { return Write("B", std::string(100, 'n')); }));
        // D may go where B was: if the old copy merges with its neighbours, 4 + (12 + 20) + (12 +
        // 40) = 88 bytes are unused. Neither this nor a leftover of the failed write may cost A or
        // C, wherever the cut falls.
        ASSERT_EQ(Write("D", std::string(30, 'd')), OBJLIB_SUCCESS);
        manager_.reset();
        for (const size_t cut : journal.Stop()) {
            for (uint32_t seed = 0; seed < kDraws; seed++) {
                SCOPED_TRACE(testing::Message() << calls.Failed() << ", cut at " << cut);
                journal.CutPower(cut, seed);
                ASSERT_EQ(Open(), OBJLIB_SUCCESS);
                EXPECT_EQ(Read("A"), "aaa");
                EXPECT_EQ(Read("C"), "ccc");
                manager_.reset();
            }
        }
    }
}

TEST_F(NvramTest, NeverLeavesHalfOfANewFile) {
    ASSERT_EQ(Open(), OBJLIB_SUCCESS);
    const std::string whole = Load(path_);
    for (FailingCalls calls(ENOSPC); calls.Next();) {
        manager_.reset();
        std::filesystem::remove(path_);
        (void)calls.Run([&] { return Open(); });
        // No file is fine, since the next start creates it. Half a file would be taken for an
        // existing one, and its missing defaults wouldn't be added.
        EXPECT_TRUE(!std::filesystem::exists(path_) || Load(path_) == whole) << calls.Failed();
    }
}

TEST_F(NvramTest, LeavesOtherFilesBesideANewOneAlone) {
    // A name that a temporary file might well have; creating the new file must not overwrite or
    // remove it.
    std::ofstream(path_ + ".new") << "the user's";
    ASSERT_EQ(Open(), OBJLIB_SUCCESS);
    EXPECT_EQ(Layout(), kDefaults);
    EXPECT_EQ(Load(path_ + ".new"), "the user's");
}

TEST_F(NvramTest, OnlyReadsWhenNonPersistent) {
    // Has a second copy and unused space at the end, which a persistent manager would clear away
    // on opening. Here even such repairs must not happen.
    const std::string contents = kHeader + Entry("A", "abc") + Entry("A", "2") + Free(3);
    Store(contents);
    ASSERT_EQ(Open(NvramMode::NonPersistent), OBJLIB_SUCCESS);
    // The nines show that the two bytes behind the entry's three are really set to zero.
    uint8_t buffer[5] = {9, 9, 9, 9, 9};
    EXPECT_EQ(Nvrammgr_ReadEntry(manager_.get(), "A", buffer), OBJLIB_SUCCESS);
    EXPECT_EQ(std::string(buffer, buffer + 5), "abc\0\0"s);
    EXPECT_EQ(Write("A", "xyz"), OBJLIB_READ_ONLY);
    EXPECT_EQ(Nvrammgr_DeleteEntry(manager_.get(), "A"), OBJLIB_READ_ONLY);
    EXPECT_EQ(Nvrammgr_CreateDefault(manager_.get()), OBJLIB_READ_ONLY);
    EXPECT_EQ(Load(path_), contents);

    // As after a migration that failed.
    Nvrammgr_MarkClosed(manager_.get(), NvramHandle::Close);
    EXPECT_TRUE(Nvrammgr_IsClosed(manager_.get()));
    Nvrammgr_SetMode(manager_.get(), NvramMode::Persistent);
    // This access opens the file again, now in persistent mode, so the second A and the space at
    // the end are removed as well.
    EXPECT_EQ(Write("A", "xyz"), OBJLIB_SUCCESS);
    EXPECT_FALSE(Nvrammgr_IsClosed(manager_.get()));
    EXPECT_EQ(Layout(), "A:3");
}

TEST_F(NvramTest, KeepsTheFileOfAnEncryptedMachineEncrypted) {
    ASSERT_EQ(Open(NvramMode::Persistent, MachineKey), OBJLIB_SUCCESS);
    const std::string large(70000, 's');
    EXPECT_EQ(Write("EFI_NV", large), OBJLIB_SUCCESS);
    EXPECT_EQ(Write("CMOS", "secret"), OBJLIB_SUCCESS);
    // Read while the manager is still open, so nothing that closing would write is in it.
    const std::string asAfterACrash = Load(path_);
    EXPECT_EQ(asAfterACrash.find("secret"), std::string::npos);
    // Destroys the manager first and then writes the bytes from before, which undoes whatever
    // closing did to the file.
    Store(asAfterACrash);
    ASSERT_EQ(Open(NvramMode::Persistent, MachineKey), OBJLIB_SUCCESS);
    EXPECT_EQ(Read("CMOS"), "secret");
    EXPECT_TRUE(Read("EFI_NV") == large);
}

TEST_F(NvramTest, RefusesWhatItWouldNotReadAgain) {
    Store(kHeader);
    ASSERT_EQ(Open(), OBJLIB_SUCCESS);
    EXPECT_EQ(Write("A", std::string(9 << 20, 'a')), OBJLIB_SUCCESS);
    // 9 MiB and 2 MiB exceed the limit of 10 MiB together. The size is checked before anything
    // stays in the file, as the layout below shows.
    EXPECT_EQ(Write("B", std::string(2 << 20, 'b')), NVRAM_TOO_BIG);
    EXPECT_EQ(Layout(), "A:9437184");
    EXPECT_TRUE(Nvrammgr_IsFileValid(path_));
    // One byte over the limit, which is where a file stops being valid.
    std::filesystem::resize_file(path_, NVRAM_MAX_FILE_SIZE + 1);
    EXPECT_FALSE(Nvrammgr_IsFileValid(path_));
    EXPECT_FALSE(Nvrammgr_IsFileValid(directory_.Path("absent")));
}

}  // namespace
