// The configuration of an encrypted machine, and who may open it.
#include <gtest/gtest.h>

#include <filesystem>

#include "lib/file/testing/failingCalls.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/objlib/objLib.h"
#include "lib/panic/panicSupport.h"
#include "lib/snapshot/vmEncryptor.h"
#include "lib/user/msg.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"

namespace {

// Tests that a sealed configuration opens with the right passphrase and no other, and that a rekey
// either takes effect in the file or changes nothing. The fixture writes a configuration with
// chosen users and keys, the test loads it through ConfigDB, and OpensWith then reads the file
// independently of what is loaded. The passphrase here is the answer that AskUser gives to the key
// locator, so a test sets it before it loads. The layers and pending messages are shared by the
// process and are cleared after each test.
std::string passphrase;  // that the user knows

// Passphrase locators alone get an answer; a key server locator counts as not answered.
bool AskUser(void*, const KeyLocator& locator, SecretText* answer) {
    *answer = SecretText(passphrase);
    return KeyLocator_GetType(locator) == KeyLocatorType::Phrase;
}

// A ring with a single user, who knows these words.
KeySafeUserRing RingOf(const char* words) {
    KeySafeUserRing ring;
    EXPECT_EQ(KeySafeUserRing_AddPassphrase(&ring, words, "AES-128", nullptr),
              KeySafeError::Success);
    return ring;
}

class ConfigKeys : public testing::Test {
  protected:
    void SetUp() override {
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        ASSERT_EQ(VMEncryptor_CreateDataFileKey(nullptr, &key_, nullptr),
                  VMEncryptorError::Success);
    }
    // Takes the messages that are still pending, so that the next test finds just its own.
    void TearDown() override {
        Msg_TakeList();
        ConfigDB_Exit();
    }

    // Bypasses ConfigDB and writes the file directly, which allows contents that a load must
    // refuse: a null key or ancestor text that can't be read.
    void Write(const KeySafeUserRing& users, const VMEncryptorKey& key,
               const char* ancestors = nullptr) {
        const DictionaryPtr dict = Dictionary_Create();
        ASSERT_TRUE(Dictionary_Rekey(dict.get(), &users));
        Dictionary_SetInt32(dict.get(), 8, "config.version");
        ASSERT_EQ(VMEncryptor_SetDataFileKey(dict.get(), VMDataFileKey::Current, key),
                  VMEncryptorError::Success);
        if (ancestors != nullptr) {
            Dictionary_SetStringEncrypted(dict.get(), ancestors, "ancestorDataFileKeys");
        }
        ASSERT_TRUE(Dictionary_Write(dict.get(), path_));
    }
    // Needs a dictionary and ring of its own: what ConfigDB has in memory may differ from the file
    // after a failed write. The version 8 that Write stores shows that the contents were read,
    // too.
    bool OpensWith(const char* words) {
        const DictionaryPtr dict = Dictionary_Create();
        const KeySafeUserRing ring = RingOf(words);
        return Dictionary_LoadAndUnlock(dict.get(), path_.c_str(), nullptr, &ring, nullptr) &&
               Dictionary_GetInt32(dict.get(), 0, "config.version") == 8;
    }

    const TestDirectory directory_;
    const std::string path_ = directory_.Path("vm.qev");
    VMEncryptorKey key_;
};

}  // namespace

// Gives ConfigDB the locator that asks AskUser. There is one for the whole run and it isn't freed,
// so tests vary the global passphrase and not the locator.
KeyLocatorState* ConfigDB_GetKeyLocator() {
    static KeyLocatorState* state = KeyLocator_Init(AskUser, nullptr).release();
    return state;
}

TEST_F(ConfigKeys, OpensAnEncryptedMachine) {
    Write(RingOf("open"), key_, "numkeys=0");
    // The wrong passphrase comes first: the failed load must leave no keys behind and must not
    // hinder the second one.
    passphrase = "shut";
    EXPECT_FALSE(ConfigDB_Load(path_));
    EXPECT_STREQ(MsgList_GetMsgID(Msg_TakeList()), "msg.dictionary.unlock.noKey");
    EXPECT_FALSE(ConfigDB_IsEncrypted());
    passphrase = "open";
    ASSERT_TRUE(ConfigDB_Load(path_));
    EXPECT_TRUE(ConfigDB_IsEncrypted());
    // The keys are in memory from here on, and a core dump would contain them.
    EXPECT_FALSE(Panic_MayDumpCore());
    EXPECT_TRUE(ConfigDB_IsDictionaryEncrypted());
    EXPECT_EQ(ConfigDB_GetKeySafeCopy()->entries.size(), 1u);
    // "numkeys=0" stands for no ancestors, so the ring of all keys has the machine's own key
    // alone: 1 entry here and 0 in the ancestors' ring.
    EXPECT_EQ(ConfigDB_GetAllKeysRing()->entries.size(), 1u);
    EXPECT_EQ(ConfigDB_GetAncestorKeyRing()->entries.size(), 0u);
    EXPECT_EQ(ConfigDB_GetConfigKeySafe()->locator.members.size(), 1u);
    EXPECT_FALSE(ConfigDB_GetKeyServerKey());

    std::unique_ptr<EncFile> file;
    EXPECT_EQ(ConfigDB_OpenEncFile("x", FIO_WRITE, ConfigDBMissing::Fail, &file),
              EncFileResult::NotFound);
    ASSERT_EQ(ConfigDB_OpenEncFile("x", FIO_WRITE, ConfigDBMissing::Create, &file),
              EncFileResult::Success);
    EXPECT_EQ(EncFile_Close(std::move(file)), EncFileResult::Success);
    // Opening the file by its full path with key_ shows both that "x" was put beside the
    // configuration and that it has the data file key.
    EXPECT_EQ(EncFile_Open(directory_.Path("x"), FIO_READ, FIO_ACT_OPEN, key_.get(), &file),
              EncFileResult::Success);

    ASSERT_TRUE(ObjLib_Init());
    ObjLibHandle object;
    EXPECT_TRUE(ObjLib_Failed(ConfigDB_OpenObject("y", FIO_READ, ConfigDBMissing::Fail, &object)));
    EXPECT_EQ(ConfigDB_OpenObject("y", FIO_READ | FIO_WRITE, ConfigDBMissing::Create, &object),
              OBJLIB_SUCCESS);
    EXPECT_EQ(ObjLib_Close(&object), OBJLIB_SUCCESS);
    EXPECT_EQ(ObjLib_Exit(), OBJLIB_SUCCESS);
    // An object is encrypted with the same key as a file, so EncFile can open it directly.
    EXPECT_EQ(EncFile_Open(directory_.Path("y"), FIO_READ, FIO_ACT_OPEN, key_.get(), &file),
              EncFileResult::Success);
}

// Made with Python's hashlib and "openssl enc": machines that are encrypted today open tomorrow.
TEST_F(ConfigKeys, OpensAStoredMachine) {
    std::filesystem::copy(QEV_SOURCE_DIR "/qev/main/config/configKeys_test.qev", path_);
    passphrase = "correct horse";
    ASSERT_TRUE(ConfigDB_Load(path_));
    EXPECT_EQ(ConfigDB_GetString(nullptr, "guestinfo.secret"), "s3cret");
    EXPECT_TRUE(ConfigDB_IsEncrypted());
    // The change makes the next call write the file, which shows that the stored key safe survives
    // being written again.
    ConfigDB_SetString("b", "a");
    ASSERT_TRUE(ConfigDB_WriteConfig());
    EXPECT_TRUE(OpensWith("correct horse"));
}

// Lists of machines show the names of those that they can't open.
TEST_F(ConfigKeys, LeavesTheMachinesNameReadable) {
    Write(RingOf("open"), key_);
    passphrase = "open";
    ASSERT_TRUE(ConfigDB_Load(path_));
    // Puts the name into the sealed section on purpose. The typed change below has to win over it,
    // and has to end up in the plain section.
    ConfigDB_Set(DictionaryValue::String("Sealed"), ConfigLayer::Config, "displayName",
                 CfgSection::Encrypted);  // where files of earlier versions have it
    EXPECT_EQ(ConfigDB_GetString(nullptr, "displayName"), "Sealed");
    ConfigDB_SetString("Mine", "displayName");
    EXPECT_EQ(ConfigDB_GetString(nullptr, "displayName"), "Mine");
    EXPECT_EQ(ConfigDB_GetAsString("displayName"), "Mine");
    ASSERT_TRUE(ConfigDB_WriteConfig());
    const DictionaryPtr locked = Dictionary_Create();
    // Loads without unlocking, so just the plain section can answer.
    ASSERT_TRUE(Dictionary_Load(locked.get(), path_.c_str()));
    EXPECT_EQ(Dictionary_GetString(locked.get(), nullptr, "displayName"), "Mine");
}

TEST_F(ConfigKeys, RefusesMissingKeys) {
    passphrase = "open";
    // A sealed section without a data file key: the last condition of ConfigDBReadKeys refuses it.
    Write(RingOf("open"), nullptr);
    EXPECT_FALSE(ConfigDB_Load(path_));
    EXPECT_STREQ(MsgList_GetMsgID(Msg_TakeList()), "msg.configdb.badKeys");
    Write(RingOf("open"), key_, "damaged");
    EXPECT_FALSE(ConfigDB_Load(path_));
    EXPECT_STREQ(MsgList_GetMsgID(Msg_TakeList()), "msg.configdb.badKeys");
}

// Whatever fails, the file opens with exactly one of the two passphrases, and whoever asked for the
// change knows which.
TEST_F(ConfigKeys, ChangesWhoMayOpen) {
    KeySafeUserRing users = RingOf("old");
    // A second user of another type. Replacing the passphrase must leave this one in the key safe,
    // which the checks for "name" confirm.
    ASSERT_EQ(KeySafeUserRing_AddFQID(&users, "server", "name", key_), KeySafeError::Success);
    bool seen[2] = {};
    for (FailingCalls calls(EIO); calls.Next();) {
        // Every round starts from a fresh file with the old passphrase, whatever the round before
        // left there.
        Write(users, key_);
        passphrase = "old";
        ASSERT_TRUE(ConfigDB_Load(path_));
        EXPECT_EQ(ConfigDB_GetKeyServerKey()->key, "name");
        const KeySafeUserRing ring = RingOf("new");
        const bool done = calls.Run([&ring] {
            // Writing is tried twice.
            failingCalls.alsoFirst = "rename";
            return ConfigDB_Rekey(KeyLocatorType::Phrase, ring, nullptr);
        });
        failingCalls.alsoFirst = nullptr;
        // The result is the index: false marks the first element, true the second.
        seen[done] = true;
        SCOPED_TRACE(calls.Failed());
        EXPECT_EQ(OpensWith("new"), done);
        EXPECT_EQ(OpensWith("old"), !done);
        // The next change doesn't bring the other key into the file.
        ConfigDB_SetString("b", "a");
        // This write has no injected failure. After a failed rekey it would carry the new key into
        // the file if the old key safe hadn't been put back in memory.
        EXPECT_TRUE(ConfigDB_WriteConfig());
        EXPECT_EQ(OpensWith("new"), done);
        EXPECT_EQ(OpensWith("old"), !done);
        EXPECT_EQ(ConfigDB_GetKeyServerKey()->key, "name");
    }
    // Without both outcomes, the checks above would have covered just one side.
    EXPECT_TRUE(seen[false] && seen[true]);
}

TEST_F(ConfigKeys, RefusesChangesThatWouldLockEverybodyOut) {
    Write(RingOf("old"), key_);
    passphrase = "old";
    ASSERT_TRUE(ConfigDB_Load(path_));
    // The file has a passphrase user alone, so there is no FQID member to replace.
    EXPECT_FALSE(ConfigDB_Rekey(KeyLocatorType::FQID, RingOf("new"), nullptr));
    EXPECT_FALSE(ConfigDB_Rekey(KeyLocatorType::Phrase, {}, nullptr));
    ConfigDB_SetBool(true, "config.readOnly");
    EXPECT_FALSE(ConfigDB_Rekey(KeyLocatorType::Phrase, RingOf("new"), nullptr));
    ConfigDB_SetBool(false, "config.readOnly");
    // Without the directory the write itself fails, after the users were exchanged in memory.
    std::filesystem::remove_all(directory_.Path());
    EXPECT_FALSE(ConfigDB_Rekey(KeyLocatorType::Phrase, RingOf("new"), nullptr));
    std::filesystem::create_directory(directory_.Path());
    ConfigDB_SetString("b", "a");
    EXPECT_TRUE(ConfigDB_WriteConfig());
    // The file was deleted, so this one was written from memory: the old passphrase opens it
    // because the rekey was undone there.
    EXPECT_TRUE(OpensWith("old"));
}
