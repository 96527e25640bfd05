/*
 * Checks the handling of states and stored keys, and the check of a machine's files, with real
 * dictionaries, key rings and encrypted files. The functions of the snapshot and disk libraries
 * defined here replace the real ones: they answer from a few variables, so a test describes a
 * machine by filling those and then calls the validator. Configurations, the snapshot list and the
 * other files are written to a test directory, while disks are mere names with a common
 * DiskLibInfo. The variables keep their values between calls, so each row of the table sets all of
 * them anew.
 */
#include "lib/snapshot/vmEncryptor.h"

#include <gtest/gtest.h>

#include <fstream>

#include "lib/dict/dictionary.h"
#include "lib/disklib/diskLib.h"
#include "lib/encFile/encFile.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/snapshot/snapshot.h"

// A machine's files, by the calls that list them.
namespace {
std::vector<std::string> suspendFiles;
std::vector<std::string> configFiles;
std::vector<std::string> baseDisks;
std::vector<std::string> snapshotFiles;
DiskLibInfo diskInfo;

// The value-initialised error has to count as success for the validator, since rows of the table
// expect Success.
SnapshotError List(const std::vector<std::string>& files, std::vector<std::string>* paths) {
    *paths = files;
    return {};
}
}  // namespace

SnapshotError Snapshot_GetSuspendFiles(const SnapshotMachine&, std::vector<std::string>* paths) {
    return List(suspendFiles, paths);
}
SnapshotError Snapshot_GetConfigFiles(const SnapshotMachine&, std::vector<std::string>* paths) {
    return List(configFiles, paths);
}
SnapshotError Snapshot_GetBaseDisks(const SnapshotMachine&, std::vector<std::string>* paths) {
    return List(baseDisks, paths);
}
// One snapshot is enough for the validator to ask for the files of a snapshot. The answer below
// ignores the number it is asked for, so further nodes would get the same list.
SnapshotError Snapshot_GetTree(const SnapshotMachine&, SnapshotTree* tree) {
    tree->nodes = {{1}};
    return {};
}
SnapshotError Snapshot_GetFilesForSnapshot(const SnapshotMachine&, int32_t,
                                           std::vector<std::string>* paths) {
    return List(snapshotFiles, paths);
}
// Path and flags don't matter: every disk looks like `diskInfo`. The result is nonzero just for a
// disk with data keys that is opened without a ring, and the info is filled in even then. A ring
// with the wrong keys passes here, so the BadKey row must get its error from another file than the
// disks.
DiskLibError DiskLib_OpenWithInfo(const std::string&, uint32_t, const KeySafeUserRing* ring,
                                  DiskLibHandle** handle, DiskLibInfo* info) {
    *handle = nullptr;
    *info = diskInfo;
    return diskInfo.hasDataKeys && ring == nullptr ? 26 : 0;
}

namespace {

// The key's bytes as they are, not as digits. Comparing them compares the contents of keys, where
// comparing two VMEncryptorKey values would compare pointers.
std::string Hex(const VMEncryptorKey& key) {
    const auto bytes = CryptoKey_GetKeyData(key.get());
    return std::string(bytes.begin(), bytes.end());
}

// Each call makes a ring with a key of its own, so two rings can't open each other's files. EXPECT
// is used because ASSERT can't return from a function that has a result.
KeySafeUserRing NewRing() {
    std::optional<KeySafeUserRing> ring;
    EXPECT_EQ(VMEncryptor_CreateDataFileKey(nullptr, nullptr, &ring), VMEncryptorError::Success);
    return *ring;
}

TEST(VMEncryptor, States) {
    // Upper case is accepted although the configuration has the names in lower case.
    EXPECT_EQ(VMEncryptor_StateFromString("ENCRYPTED"), VMCryptoState::Encrypted);
    EXPECT_EQ(VMEncryptor_StateFromString("bogus"), VMCryptoState::None);
    // The bound covers the enumerators 0 to 3, and a further state needs a higher one.
    for (int i = 0; i < 4; i++) {
        const auto state = static_cast<VMCryptoState>(i);
        EXPECT_EQ(VMEncryptor_StateFromString(VMEncryptor_StateToString(state)), state);
    }
    // The suffix counts in either case, but something must precede the dot.
    EXPECT_TRUE(VMEncryptor_IsDiskName("a.VUVU"));
    EXPECT_FALSE(VMEncryptor_IsDiskName(".vuvu"));
}

TEST(VMEncryptor, KeepsKeysInTheSealedSection) {
    const KeySafeUserRing users = NewRing();
    const DictionaryPtr dict = Dictionary_Create();
    // The dictionary needs the ring before it is written, since this is what seals the section and
    // what unlocks it again below.
    ASSERT_TRUE(Dictionary_Rekey(dict.get(), &users));
    VMEncryptorKey key;
    std::optional<KeySafeUserRing> ancestors;
    std::optional<KeySafeUserRing> all;
    // A machine without any keys is no error: both rings stay empty.
    EXPECT_EQ(VMEncryptor_GetAncestorDataFileRings(dict.get(), &ancestors, &all),
              VMEncryptorError::Success);
    EXPECT_FALSE(ancestors || all);

    ASSERT_EQ(VMEncryptor_CreateDataFileKey("XTS-AES-256", &key, nullptr),
              VMEncryptorError::Success);
    ASSERT_EQ(VMEncryptor_SetDataFileKey(dict.get(), VMDataFileKey::Current, key),
              VMEncryptorError::Success);
    SecretText ancestorText;
    // The header has no call that sets the ancestors' keys, so the test exports a ring and stores
    // its text under the name itself.
    ASSERT_EQ(KeySafeUserRing_Export(NewRing(), KeySafePassphrases::Omit, &ancestorText),
              KeySafeError::Success);
    Dictionary_SetStringEncrypted(dict.get(), ancestorText.c_str(), "ancestorDataFileKeys");

    std::string text;
    ASSERT_TRUE(Dictionary_WriteToBuffer(dict.get(), DictionaryEncrypt::Yes, &text));
    // Without its first letter the text matches both "dataFileKey" and "ancestorDataFileKeys", so
    // neither name may be readable in the output.
    EXPECT_EQ(text.find("ataFileKey"), std::string::npos);
    // A second dictionary proves that the keys come from the text and not from what the first one
    // has in memory.
    const DictionaryPtr read = Dictionary_Create();
    ASSERT_TRUE(Dictionary_LoadFromBuffer(read.get(), text, DictionaryKeep::Nothing));
    ASSERT_TRUE(Dictionary_Unlock(read.get(), nullptr, &users, nullptr));
    VMEncryptorKey stored;
    ASSERT_EQ(VMEncryptor_GetDataFileKey(read.get(), VMDataFileKey::Current, &stored, nullptr),
              VMEncryptorError::Success);
    EXPECT_EQ(Hex(stored), Hex(key));
    EXPECT_EQ(VMEncryptor_GetAncestorDataFileRings(read.get(), &ancestors, &all),
              VMEncryptorError::Success);
    ASSERT_TRUE(ancestors && all);
    // The ring of all keys has the current key first and the one ancestor after it, which makes
    // two entries.
    EXPECT_EQ(ancestors->entries.size(), 1u);
    ASSERT_EQ(all->entries.size(), 2u);
    EXPECT_EQ(Hex(all->entries[0].key), Hex(key));

    // Both rings still hold the result of the successful call above, so finding them empty shows
    // that a failing call clears its outputs.
    Dictionary_SetStringEncrypted(dict.get(), "damaged", "dataFileKey");
    EXPECT_EQ(VMEncryptor_GetDataFileKey(dict.get(), VMDataFileKey::Current, &stored, nullptr),
              VMEncryptorError::Crypto);
    EXPECT_EQ(VMEncryptor_GetAncestorDataFileRings(dict.get(), &ancestors, &all),
              VMEncryptorError::Crypto);
    EXPECT_FALSE(ancestors || all);
}

TEST(VMEncryptor, ChecksTheFilesOfAMachine) {
    const TestDirectory directory;
    const KeySafeUserRing users = NewRing();
    const KeySafeUserRing strangers = NewRing();
    const std::string config = directory.Path("vm.qev");
    const std::string plain = directory.Path("plain");
    const std::string container = directory.Path("container");
    const std::string snapshots = directory.Path("vm.vmsd");
    std::ofstream(plain) << "text";
    std::unique_ptr<EncFile> file;
    ASSERT_EQ(
        EncFile_Open(container, FIO_WRITE, FIO_ACT_CREATE_NEW, users.entries[0].key.get(), &file),
        EncFileResult::Success);
    // Closes the file, so that the validator finds it complete on disk.
    file.reset();

    const auto write = [&](const std::string& path, VMCryptoState state, int version) {
        const DictionaryPtr dict = Dictionary_Create();
        const bool encrypted = state != VMCryptoState::None;
        ASSERT_TRUE(!encrypted || Dictionary_Rekey(dict.get(), &users));
        Dictionary_SetInt32(dict.get(), version, "config.version");
        VMEncryptor_SetCryptoState(dict.get(), state);
        ASSERT_EQ(VMEncryptor_SetDataFileKey(dict.get(), VMDataFileKey::Current,
                                             encrypted ? users.entries[0].key : nullptr),
                  VMEncryptorError::Success);
        ASSERT_TRUE(Dictionary_Write(dict.get(), path));
    };
    // The first three rows are consistent machines, one for each state they use. The others each
    // spoil something and expect the error of the part that disagrees: FileIO for a plain or
    // encrypted file, Dictionary for the snapshot list, DiskLib for a disk.
    const struct {
        VMCryptoState state;
        const std::string* suspendFile;
        VMCryptoState snapshotList;
        DiskLibInfo disk;
        const std::string* snapshotFile;
        VMEncryptorError error;
        const KeySafeUserRing* ring = nullptr;
        // The last row has version 7 and also an encrypted suspend file in a plain machine;
        // Version must win over that mismatch.
        int version = 8;
    } rows[] = {
        {VMCryptoState::None, &plain, VMCryptoState::None, {}, &plain, VMEncryptorError::Success},
        {VMCryptoState::Encrypted,
         &container,
         VMCryptoState::Encrypted,
         {.encryptedDescriptor = true, .hasDataKeys = true},
         &container,
         VMEncryptorError::Success},
        {VMCryptoState::Obfuscated,
         &container,
         VMCryptoState::Encrypted,
         {.encryptedDescriptor = true},
         &container,
         VMEncryptorError::Success},
        {VMCryptoState::Encrypted,
         &plain,
         VMCryptoState::Encrypted,
         {.encryptedDescriptor = true, .hasDataKeys = true},
         &container,
         VMEncryptorError::FileIO},
        {VMCryptoState::Encrypted,
         &container,
         VMCryptoState::None,
         {.encryptedDescriptor = true, .hasDataKeys = true},
         &container,
         VMEncryptorError::Dictionary},
        {VMCryptoState::Encrypted,
         &container,
         VMCryptoState::Encrypted,
         {.encryptedDescriptor = true},
         &container,
         VMEncryptorError::DiskLib},
        {VMCryptoState::Obfuscated,
         &container,
         VMCryptoState::Encrypted,
         {},
         &container,
         VMEncryptorError::DiskLib},
        {VMCryptoState::None,
         &plain,
         VMCryptoState::None,
         {},
         &container,
         VMEncryptorError::FileIO},
        {VMCryptoState::Encrypted,
         &container,
         VMCryptoState::Encrypted,
         {.encryptedDescriptor = true, .hasDataKeys = true},
         &container,
         VMEncryptorError::BadKey,
         &strangers},
        {VMCryptoState::None,
         &container,
         VMCryptoState::None,
         {},
         &plain,
         VMEncryptorError::Version,
         nullptr,
         7},
    };
    for (const auto& row : rows) {
        write(config, row.state, row.version);
        write(snapshots, row.snapshotList, 8);
        suspendFiles = {*row.suspendFile};
        // The suspend file is in two lists, and the consistent rows must succeed with this
        // duplicate.
        configFiles = {snapshots, *row.suspendFile};
        baseDisks = {"disk.vuvu"};
        diskInfo = row.disk;
        // No disk is ever created: the names have the suffix of disks, and DiskLib_OpenWithInfo
        // above answers for them.
        snapshotFiles = {"disk-1.vuvu", *row.snapshotFile};
        EXPECT_EQ(VMEncryptor_ValidateVMEncryptedFiles(config, nullptr,
                                                       row.ring == nullptr ? &users : row.ring),
                  row.error)
            << &row - rows;
    }
}

}  // namespace
