// Dictionaries on disk. Disk calls of the library come through this file, which can let one fail.
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <sstream>
#include <utility>

#include "lib/dict/dictionary.h"
#include "lib/file/fileIO.h"
#include "lib/file/fileReplacement.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msgList.h"

namespace {

enum class Step { None, Write, ShortWrite, Sync, Rename };
Step failingStep = Step::None;

// Runs once, while a new text is on its way to the disk.
std::function<void()> duringSync;

bool Fails(Step step, int error) {
    if (failingStep != step) {
        return false;
    }
    errno = error;
    return true;
}

class DictionaryFile : public testing::Test {
  protected:
    void SetUp() override {
        char directory[] = "/tmp/dictionaryXXXXXX";
        ASSERT_NE(mkdtemp(directory), nullptr);
        directory_ = directory;
        path_ = directory_ + "/vm.qev";
    }
    void TearDown() override {
        failingStep = Step::None;
        std::filesystem::remove_all(directory_);
    }

    void Put(const std::string& text) { std::ofstream(path_) << text; }
    std::string Get() {
        std::stringstream text;
        text << std::ifstream(path_).rdbuf();
        return text.str();
    }
    DictionaryPtr Load() {
        DictionaryPtr dict = Dictionary_Create();
        EXPECT_TRUE(Dictionary_LoadUTF8(dict.get(), path_.c_str(), nullptr));
        return dict;
    }
    int FilesInDirectory() {
        return static_cast<int>(std::distance(std::filesystem::directory_iterator(directory_),
                                              std::filesystem::directory_iterator()));
    }
    mode_t Mode() {
        struct stat info = {};
        EXPECT_EQ(stat(path_.c_str(), &info), 0);
        return info.st_mode & 07777;
    }

    std::string directory_;
    std::string path_;
};

}  // namespace

extern "C" {
ssize_t write(int fd, const void* bytes, size_t length) {
    if (Fails(Step::Write, ENOSPC)) {
        return -1;
    }
    return syscall(SYS_write, fd, bytes, failingStep == Step::ShortWrite ? 1 : length);
}
int fsync(int fd) {
    if (duringSync) {
        std::exchange(duringSync, nullptr)();
    }
    return Fails(Step::Sync, EIO) ? -1 : static_cast<int>(syscall(SYS_fsync, fd));
}
int rename(const char* from, const char* to) noexcept {
    return Fails(Step::Rename, EBUSY) ? -1 : static_cast<int>(syscall(SYS_rename, from, to));
}
}

TEST_F(DictionaryFile, RefusesWhatItCannotRead) {
    const struct {
        const char* text;
        const char* message;
    } rows[] = {
        {"a = 1\nb\n", "msg.dictionary.read.syntaxError"},
        {"a = 1\nA = 2\nb = 3\n", "msg.dictionary.alreadyDefined"},
        {"\xC3\xA9 = 1\n", "msg.dictionary.nameNotASCII"},
        {".encoding = \"klingon\"\n", "msg.dictionary.unknownEncoding"},
        {".encoding = UTF-8\na = \"\xFF\"\n", "msg.dictionary.badEncodedInput"},
        {"a = \"\xFF\"\n", "msg.dictionary.badEncodedInputNoLine"},
        {".encoding = UTF-8\n.encoding = US-ASCII\n", "msg.dictionary.hasEncoding"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.text);
        Put(row.text);
        const DictionaryPtr dict = Dictionary_Create();
        MsgList messages;
        EXPECT_FALSE(Dictionary_LoadUTF8(dict.get(), path_.c_str(), &messages));
        EXPECT_STREQ(MsgList_GetMsgID(messages), row.message);
    }
    const DictionaryPtr dict = Dictionary_Create();
    MsgList messages;
    EXPECT_FALSE(Dictionary_LoadUTF8(dict.get(), directory_.c_str(), &messages));
    EXPECT_STREQ(MsgList_GetMsgID(messages), "msg.dictionary.load.isDirectory");
    messages = {};
    EXPECT_FALSE(Dictionary_LoadUTF8(dict.get(), (path_ + "x").c_str(), &messages));
    EXPECT_STREQ(MsgList_GetMsgID(messages), "msg.dictionary.load.openFailed");
    // A disk in place of a configuration.
    ASSERT_EQ(truncate(path_.c_str(), off_t{1} << 42), 0);
    messages = {};
    EXPECT_FALSE(Dictionary_LoadUTF8(dict.get(), path_.c_str(), &messages));
    EXPECT_STREQ(MsgList_GetMsgID(messages), "msg.dictionary.read.readError");
}

// The first definition of a name counts; the others stay in the file as they are.
// Its writer may never come.
TEST_F(DictionaryFile, DoesNotWaitForAPipe) {
    const TestDirectory directory;
    ASSERT_EQ(mkfifo(directory.Path("pipe").c_str(), 0600), 0);
    const DictionaryPtr dict = Dictionary_Create();
    MsgList messages;
    EXPECT_FALSE(Dictionary_LoadMsgs(dict.get(), directory.Path("pipe").c_str(), &messages));
    EXPECT_STREQ(MsgList_GetMsgID(messages), "msg.dictionary.load.openFailed");
}

TEST_F(DictionaryFile, KeepsRepeatedNames) {
    for (const int repetitions : {100, 101}) {
        std::string text = "a = 0\n";
        for (int i = 1; i <= repetitions; i++) {
            text += "A = " + std::to_string(i) + "\n";
        }
        Put(text + "b = 1\n");
        const DictionaryPtr dict = Dictionary_Create();
        EXPECT_FALSE(Dictionary_LoadUTF8(dict.get(), path_.c_str(), nullptr));
        EXPECT_EQ(Dictionary_GetInt32(dict.get(), 5, "a"), 0);
        EXPECT_EQ(Dictionary_IsDefined(dict.get(), "b"), repetitions == 100);
        if (repetitions == 100) {
            ASSERT_TRUE(Dictionary_WriteMsgs(dict.get(), path_, nullptr));
            EXPECT_EQ(Get(), ".encoding = \"UTF-8\"\n" + text + "b = 1\n");
        }
    }
}

TEST_F(DictionaryFile, ReadsEveryLineEnd) {
    for (const char* text : {"\xEF\xBB\xBF"
                             "a=1\r\n# x\r\nb=2",
                             "a=1\r# x\rb=2\r", "a=1\n# x\nb=2\n"}) {
        Put(text);
        const DictionaryPtr dict = Load();
        Dictionary_MarkModified(dict.get());
        ASSERT_TRUE(Dictionary_WriteMsgs(dict.get(), path_, nullptr));
        EXPECT_EQ(Get(), ".encoding = \"UTF-8\"\na=1\n# x\nb=2\n");
    }
}

// After a failure at any step the old file is there, whole and alone, and the changes wait.
TEST_F(DictionaryFile, ReplacesTheFileWhole) {
    const struct {
        Step step;
        const char* message;
    } rows[] = {
        {Step::Write, "msg.dictionary.writefile.write"},
        {Step::Sync, "msg.dictionary.writefile.sync"},
        {Step::Rename, "msg.dictionary.writefile.atomicUpdate"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.message);
        Put("a = 1\n");
        const DictionaryPtr dict = Load();
        Dictionary_SetInt32(dict.get(), 2, "a");
        MsgList messages;
        failingStep = row.step;
        EXPECT_FALSE(Dictionary_WriteMsgs(dict.get(), path_, &messages));
        failingStep = Step::ShortWrite;
        EXPECT_STREQ(MsgList_GetMsgID(messages), row.message);
        EXPECT_EQ(Get(), "a = 1\n");
        EXPECT_EQ(FilesInDirectory(), 1);
        EXPECT_TRUE(Dictionary_IsModified(dict.get()));
        EXPECT_TRUE(Dictionary_WriteMsgs(dict.get(), path_, nullptr));
        EXPECT_EQ(Get(), ".encoding = \"UTF-8\"\na = \"2\"\n");
        EXPECT_EQ(FilesInDirectory(), 1);
        EXPECT_FALSE(Dictionary_IsModified(dict.get()));
    }
}

// The caller's descriptor follows its file: it reads what the dictionary has written.
TEST_F(DictionaryFile, ReadsAndReplacesOpenFiles) {
    Put("a = 1\n");
    FileIODescriptor file;
    ASSERT_EQ(FileIO_Open(&file, path_, FIO_READ | FIO_WRITE, FIO_ACT_OPEN), FIO_SUCCESS);
    FileIO_Seek(file, 3, FIO_SEEK_BEGIN);
    const DictionaryPtr dict = Dictionary_Create();
    ASSERT_TRUE(Dictionary_LoadFromFileIO(dict.get(), &file, nullptr));
    EXPECT_EQ(FileIO_Seek(file, 0, FIO_SEEK_CURRENT), 0);
    Dictionary_SetInt32(dict.get(), 2, "a");
    Put("a = 1\nb = 3\n");
    for (const Step step : {Step::Sync, Step::Rename, Step::None}) {
        failingStep = step;
        EXPECT_EQ(Dictionary_WriteFile(dict.get(), &file, nullptr), step == Step::None);
        const DictionaryPtr read = Dictionary_Create();
        ASSERT_TRUE(Dictionary_LoadFromFileIO(read.get(), &file, nullptr));
        EXPECT_EQ(Dictionary_GetInt32(read.get(), 0, "a"), step == Step::None ? 2 : 1);
        EXPECT_EQ(Dictionary_GetInt32(read.get(), 0, "b"), 3);
    }
    EXPECT_EQ(FilesInDirectory(), 1);

    FileIODescriptor readOnly;
    ASSERT_EQ(FileIO_Open(&readOnly, path_, FIO_READ, FIO_ACT_OPEN), FIO_SUCCESS);
    MsgList messages;
    EXPECT_FALSE(Dictionary_WriteFile(dict.get(), &readOnly, &messages));
    EXPECT_STREQ(MsgList_GetMsgID(messages), "msg.dictionary.writefile.write");

    int pipeEnds[2];
    ASSERT_EQ(pipe(pipeEnds), 0);
    const Descriptor writer(pipeEnds[1]);
    const FileIODescriptor pipe = FileIO_FromPosixDescriptor(pipeEnds[0], O_RDONLY);
    messages = {};
    EXPECT_FALSE(Dictionary_LoadFromFileIO(dict.get(), &pipe, &messages));
    EXPECT_STREQ(MsgList_GetMsgID(messages), "msg.dictionary.loadFile.seekFailed");
}

TEST_F(DictionaryFile, KeepsModeAndLinks) {
    const mode_t mask = umask(0);
    const DictionaryPtr dict = Dictionary_Create();
    EXPECT_TRUE(Dictionary_WriteMsgs(dict.get(), path_, nullptr));
    EXPECT_EQ(Mode(), 0754u);
    ASSERT_EQ(chmod(path_.c_str(), 0640), 0);
    const std::string link = directory_ + "/link";
    ASSERT_EQ(symlink("vm.qev", link.c_str()), 0);
    Dictionary_SetBool(dict.get(), true, "a");
    EXPECT_TRUE(Dictionary_WriteMsgs(dict.get(), link, nullptr));
    EXPECT_EQ(Mode(), 0640u);
    EXPECT_TRUE(std::filesystem::is_symlink(link));
    EXPECT_EQ(Get(), ".encoding = \"UTF-8\"\na = \"TRUE\"\n");
    EXPECT_TRUE(Dictionary_MakeExecutable(path_));
    EXPECT_EQ(Mode(), 0750u);
    umask(mask);
}

// A person edits the file while a program holds its dictionary.
TEST_F(DictionaryFile, KeepsEditsOfOthers) {
    Put("# mine\na = 1\nb = 2\nc = 3\nd = 4\n");
    const DictionaryPtr dict = Load();
    Dictionary_GetInt32(dict.get(), 9, "f");
    Dictionary_SetInt32(dict.get(), 10, "a");
    Dictionary_Unset(dict.get(), "d");
    Put("# theirs\nnew=\"x\"   # why\nb = 20\na = 100\nd = 40\nf = 6\nhalf a li");
    ASSERT_TRUE(Dictionary_WriteMsgs(dict.get(), path_, nullptr));
    const std::string merged =
        "# theirs\n.encoding = \"UTF-8\"\nnew=\"x\"   # why\nb = 20\na = \"10\"\nf = 6\nhalf a "
        "li\n";
    EXPECT_EQ(Get(), merged);

    // The program goes on with what it had.
    EXPECT_EQ(Dictionary_GetInt32(dict.get(), 0, "b"), 2);
    EXPECT_EQ(Dictionary_GetInt32(dict.get(), 0, "c"), 3);
    EXPECT_EQ(Dictionary_GetInt32(dict.get(), 0, "f"), 9);
    EXPECT_FALSE(Dictionary_IsDefined(dict.get(), "new"));
    EXPECT_FALSE(Dictionary_HasPrefix(dict.get(), "new"));
    EXPECT_EQ(Dictionary_CountSet(dict.get()), 3);

    // Nothing of it goes back, and what the program sets now is where the person put it.
    Dictionary_SetString(dict.get(), "y", "new");
    ASSERT_TRUE(Dictionary_WriteMsgs(dict.get(), path_, nullptr));
    std::string expected = merged;
    expected.replace(expected.find("new=\"x\"   # why"), 15, "new = \"y\"");
    EXPECT_EQ(Get(), expected);
}

// The editor has saved the file in another encoding, without a word about it.
TEST_F(DictionaryFile, ReadsEditsInTheirOwnEncoding) {
    Put(".encoding = \"windows-1252\"\na = \"\xE9\"\n");
    const DictionaryPtr dict = Load();
    Dictionary_SetString(dict.get(), "\u00FC", "b");
    Put("a = \"\u00E8\"\n");
    ASSERT_TRUE(Dictionary_WriteMsgs(dict.get(), path_, nullptr));
    EXPECT_EQ(Get(), ".encoding = \"UTF-8\"\na = \"\u00E8\"\nb = \"\u00FC\"\n");
}

// A person has added a setting of which the program knows only its own default.
TEST_F(DictionaryFile, WritesEverySettingOnce) {
    Put("a = 1\n");
    const DictionaryPtr dict = Load();
    Dictionary_GetInt32(dict.get(), 9, "b");
    Put("a = 1\nb = 2\n");
    ASSERT_TRUE(Dictionary_WriteMsgs(dict.get(), path_, nullptr));
    const DictionaryPtr clone = Dictionary_Clone(dict.get());
    for (Dictionary* writer : {clone.get(), dict.get()}) {
        Dictionary_SetInt32(writer, 9, "b");
        ASSERT_TRUE(Dictionary_WriteMsgs(writer, path_, nullptr));
        EXPECT_EQ(Get(), ".encoding = \"UTF-8\"\na = 1\nb = \"9\"\n");
    }
}

// A cleared dictionary knows no file, and replaces it whatever others have put there.
TEST_F(DictionaryFile, StartsAfreshWhenCleared) {
    Put("a = 1\n");
    const DictionaryPtr dict = Load();
    Dictionary_Clear(dict.get());
    Put("a = 1\nb = 2\n");
    Dictionary_SetInt32(dict.get(), 3, "c");
    ASSERT_TRUE(Dictionary_WriteMsgs(dict.get(), path_, nullptr));
    EXPECT_EQ(Dictionary_GetInt32(Load().get(), 0, "c"), 3);
    EXPECT_FALSE(Dictionary_IsDefined(Load().get(), "a"));
}

TEST_F(DictionaryFile, KeepsEditsMadeWhileItWrites) {
    Put("a = 1\n");
    const DictionaryPtr dict = Load();
    Dictionary_SetInt32(dict.get(), 2, "a");
    duringSync = [this] { Put("a = 1\nb = 3\n"); };
    ASSERT_TRUE(Dictionary_WriteMsgs(dict.get(), path_, nullptr));
    EXPECT_EQ(Get(), ".encoding = \"UTF-8\"\na = \"2\"\nb = 3\n");
    EXPECT_EQ(FilesInDirectory(), 1);
}

// An editor has emptied the file and is about to fill it, or somebody has by accident.
TEST_F(DictionaryFile, TakesNoEmptyFileForAnEdit) {
    Put("a = 1\n");
    const DictionaryPtr dict = Load();
    Put("");
    Dictionary_SetInt32(dict.get(), 2, "b");
    ASSERT_TRUE(Dictionary_WriteMsgs(dict.get(), path_, nullptr));
    EXPECT_EQ(Get(), ".encoding = \"UTF-8\"\na = 1\nb = \"2\"\n");
}

TEST_F(DictionaryFile, PutsOnlyPathsIntoTheInterpreterLine) {
    Put("a = 1\n");
    const DictionaryPtr dict = Load();
    EXPECT_FALSE(Dictionary_AddInterpreterLine(dict.get(), "/bin/x\nb = 2"));
    EXPECT_TRUE(Dictionary_AddInterpreterLine(dict.get(), "/usr/bin/qev"));
    EXPECT_FALSE(Dictionary_AddInterpreterLine(dict.get(), "/usr/bin/other"));
    ASSERT_TRUE(Dictionary_WriteMsgs(dict.get(), path_, nullptr));
    EXPECT_EQ(Get(), "#!/usr/bin/qev\n.encoding = \"UTF-8\"\na = 1\n");
}

TEST(DictionaryLock, SweepsWhatKilledSavesOfItsOwnFileLeft) {
    const TestDirectory directory;
    FileReplacement own, other;
    ASSERT_GE(own.Create(directory.Path("a.qev"), 0600), 0);
    ASSERT_GE(other.Create(directory.Path("b.qev"), 0600), 0);
    ASSERT_TRUE(Dictionary_WriteLocked(Dictionary_Create().get(), directory.Path("a.qev")));
    EXPECT_NE(own.Rename(directory.Path("a.qev")), 0);
    EXPECT_EQ(other.Rename(directory.Path("b.qev")), 0);
}

TEST(DictionaryBuffer, RefusesANameThatNoFileCouldHold) {
    EXPECT_FALSE(Dictionary_LoadFromBuffer(Dictionary_Create().get(), "a\rb = 1\n",
                                           DictionaryKeep::Nothing));
}
