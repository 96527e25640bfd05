/*
 * Checks device names, adapter limits and device listing, then how a primary's configuration is
 * carried over to its backup, first on dictionaries in memory and then on files. The tests in
 * memory build their input with View and Dict and read results with Get; the tests on files write
 * a Pair into its own directory, run the call and look at the return value, the log or the files
 * loaded anew. One view and one captured log are shared by the whole process, so a test that
 * matches log text has to clear the log first.
 */
#include "lib/ftConfig/ftConfig.h"

#include <gmock/gmock.h>

#include <fstream>
#include <memory>

#include "lib/config/cfgView.h"
#include "lib/file/fileIO.h"
#include "lib/file/skippedSleep.h"
#include "lib/keyLocator/keySafe.h"
#include "lib/log/capturedLog.h"
#include "lib/misc/testing/testDirectory.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// ConfigDB_GetCfgView hands this out for the whole run. No test here writes to it; one that did
// would have to undo that, because the view outlives each test.
std::unique_ptr<CfgView> view = CfgView_NewDictionary();

// The map drops a repeated key and keeps its first value, so a test can't override a setting by
// listing it twice.
std::unique_ptr<CfgView> View(const std::map<std::string, const char*>& values) {
    std::unique_ptr<CfgView> config = CfgView_NewDictionary();
    for (const auto& [key, value] : values) {
        config->SetText(value, key);
    }
    return config;
}

// A parse error marks the test as failed but still returns the dictionary, since EXPECT doesn't
// stop the caller.
DictionaryPtr Dict(const std::string& text) {
    DictionaryPtr dict = Dictionary_Create();
    EXPECT_TRUE(Dictionary_LoadFromBuffer(dict.get(), text, DictionaryKeep::Nothing));
    return dict;
}

// Tells a key that isn't set, "-", from one that is set to nothing, "", so that tests can check
// that sync removed an entry.
std::string Get(Dictionary* dict, const char* key) {
    return Dictionary_NotSet(dict, key) ? "-" : Dictionary_GetAsString(dict, key).value_or("");
}

// A pair's three files in one directory.
class Pair {
  public:
    // Each stream is a temporary that is closed at the end of its statement, so the files are
    // complete before the code under test reads them.
    Pair(const std::string& primaryText, const std::string& backupText) {
        std::ofstream(primary) << primaryText;
        std::ofstream(backup) << backupText;
        // This file ties the two together: it gives the paths of the primary and of its one
        // secondary. FT_GetVMRole is expected to find both roles from it.
        std::ofstream(directory.Path("shared.vmft"))
            << "primary.qevFilePath = \"" << primary << "\"\n"
            << "secondary.secondary0.qevFilePath = \"" << backup << "\"\n";
    }
    // Reads from disk on each call, so what it returns after a sync is what was really written.
    DictionaryPtr Load(const std::string& path) const {
        DictionaryPtr dict = Dictionary_Create();
        EXPECT_TRUE(Dictionary_Load(dict.get(), path.c_str()));
        return dict;
    }

    // Has to stay the first member: members are initialized in the order of declaration, and both
    // paths below are made from it.
    const TestDirectory directory;
    const std::string primary = directory.Path("vm.qev");
    const std::string backup = directory.Path("vm-b.qev");
};

}  // namespace

// Stands outside the anonymous namespace to have external linkage, so that library code linked
// into this test gets the view above.
CfgView* ConfigDB_GetCfgView() { return view.get(); }

// The prefix comes back in lower case, as SATA3:29 shows. Bus numbers are limited by adapter
// (scsi4 and ide2 are refused), but units aren't: ide1:10 parses although an IDE adapter has two.
// Leading zeros, signs and trailing text are refused. 4294967297 is 2^32 + 1, which would pass for
// unit 1 if it were cut to 32 bits.
TEST(FTConfig, ParsesDeviceNames) {
    const struct {
        const char* name;
        const char* prefix;  // null: refused
        unsigned bus;
        unsigned unit;
    } kCases[] = {
        {"scsi0:1", "scsi", 0, 1},   {"SATA3:29", "sata", 3, 29},
        {"nvme0:0", "nvme", 0, 0},   {"ide1:10", "ide", 1, 10},
        {"scsi4:0", nullptr, 0, 0},  {"ide2:0", nullptr, 0, 0},
        {"scsi01:1", nullptr, 0, 0}, {"ide0:07", nullptr, 0, 0},
        {"ide0", nullptr, 0, 0},     {"ide0:", nullptr, 0, 0},
        {"ide:0", nullptr, 0, 0},    {"ide0:-1", nullptr, 0, 0},
        {"ide0:0:0", nullptr, 0, 0}, {"scsi0:4294967297", nullptr, 0, 0},
        {"usb0:1", nullptr, 0, 0},   {"", nullptr, 0, 0},
    };
    for (const auto& test : kCases) {
        FTConfigDevice device;
        ASSERT_EQ(FTConfig_ParseDeviceName(test.name, &device), test.prefix != nullptr)
            << test.name;
        if (test.prefix != nullptr) {
            EXPECT_STREQ(device.prefix, test.prefix);
            EXPECT_EQ(device.bus, test.bus);
            EXPECT_EQ(device.unit, test.unit);
        }
    }
}

// A pvscsi adapter has 65 units from version 14 on and 16 in version 13. A larger maxTargets is
// capped at 255, and 3 doesn't lower the count below 16; version 10 and lsilogic ignore the
// setting. A numPorts of 0 still gives one port, and an adapter that can't exist gives -1.
TEST(FTConfig, KnowsTheUnitsOfAdapters) {
    const struct {
        const char* version;
        const char* type;
        const char* key;
        const char* value;
        const char* adapter;
        int units;
    } kCases[] = {
        {"14", "pvscsi", "x", "0", "scsi0", 65},
        {"13", "pvscsi", "x", "0", "scsi0", 16},
        {"14", "pvscsi", "scsi0.maxTargets", "300", "scsi0", 255},
        {"11", "pvscsi", "scsi0.maxTargets", "3", "scsi0", 16},
        {"10", "pvscsi", "scsi0.maxTargets", "300", "scsi0", 16},
        {"14", "lsilogic", "scsi0.maxTargets", "300", "scsi0", 16},
        {"14", "pvscsi", "x", "0", "ide1", 2},
        {"14", "pvscsi", "x", "0", "sata0", 30},
        {"14", "pvscsi", "sata0.numPorts", "0", "sata0", 1},
        {"14", "pvscsi", "nvme0.numNamespaces", "4", "nvme0", 4},
        {"14", "pvscsi", "x", "0", "nvme4", -1},
    };
    for (const auto& test : kCases) {
        // Rows that need no further setting use the key "x", which names no adapter setting.
        const auto config = View({{"virtualHW.version", test.version},
                                  {"scsi0.virtualDev", test.type},
                                  {test.key, test.value}});
        EXPECT_EQ(FTConfig_GetMaxUnits(config.get(), test.adapter), test.units)
            << "row " << &test - kCases;
    }
    EXPECT_EQ(FTConfig_GetMaxSCSITargetsByName(View({}).get(), "scsi3"), 16);
    EXPECT_EQ(FTConfig_GetMaxSCSITargetsByName(View({}).get(), "ide0"), -1);
}

// Four entries must not be listed or are special: ide1:1 is not present, ide1:2 lies beyond the
// two units of IDE, and scsi0:0 has no scsi0.present, whereas IDE needs no such line for its
// adapter. ide0:0 has no deviceType and counts as a disk.
TEST(FTConfig, ListsPresentDevices) {
    const auto config = View({{"ide0:0.present", "TRUE"},
                              {"ide1:0.present", "TRUE"},
                              {"ide1:0.deviceType", "CDROM-image"},
                              {"ide1:1.present", "FALSE"},
                              {"ide1:2.present", "TRUE"},
                              {"sata0.present", "TRUE"},
                              {"sata0:3.present", "TRUE"},
                              {"sata0:3.deviceType", "rawDisk"},
                              {"scsi0:0.present", "TRUE"}});
    const auto names = [&config](uint32_t filter) {
        std::vector<std::string> found;
        FTConfig_ForEachDevice(config.get(), filter, [&found](const FTConfigDevice& device) {
            found.push_back(device.name);
        });
        return found;
    };
    // The order among adapters is left open here; only the set matters.
    EXPECT_THAT(names(FTCONFIG_ALL_ADAPTERS | FTCONFIG_ALL_TYPES),
                testing::UnorderedElementsAre("ide0:0", "ide1:0", "sata0:3"));
    EXPECT_THAT(names(FTCONFIG_IDE | FTCONFIG_DISK), ElementsAre("ide0:0"));
    EXPECT_THAT(names(FTCONFIG_ALL_ADAPTERS | FTCONFIG_CDROMS), ElementsAre("ide1:0"));
    // A filter needs bits of both kinds: types without an adapter match nothing.
    EXPECT_THAT(names(FTCONFIG_ALL_TYPES), ElementsAre());
}

TEST(FTConfig, KeepsWhatIsTheBackupsOwn) {
    const auto sync = [](FTDiskNames diskNames, Dictionary* primary, Dictionary* backup) {
        return FT_SyncConfigDicts(diskNames, FTUniqueNames::Yes, primary, "vm", "/p/vm.qev", backup,
                                  "vm-b", "/b/vm-b.qev");
    };
    const DictionaryPtr primary = Dict(
        "memsize = 512\nlog.fileName = p.log\nnvram = nvram\nvc.uuid = p\nuuid.ft = p\n"
        "displayName = p\nft.allowUniqueName = TRUE\nmigrate.hostlog = p\n"
        "checkpoint.vmState = p\nnvme0:0.fileName = p\nide1:0.fileName = p.iso\n"
        "ide1:0.deviceType = cdrom-image\n");
    // MemSize differs from the primary's memsize in case only, and must be taken for the same key.
    // The comment line is there to show that it survives.
    const std::string backupText =
        "# of the backup\nMemSize = \"256\"\nonly.here = 1\nvc.uuid = b\ndisplayName = b\n"
        "checkpoint.vmState = b\nnvme0:0.fileName = b\nide1:0.fileName = b.iso\n"
        "ide1:0.deviceType = cdrom-image\n";
    DictionaryPtr backup = Dict(backupText);
    ASSERT_TRUE(sync(FTDiskNames::Own, primary.get(), backup.get()));
    // Most entries follow the primary, and only.here goes because the primary lacks it. Identity
    // and the disk's file name stay the backup's own, while the CD image, also a fileName, is
    // copied. The migration and checkpoint entries end up unset, even where both sides had one.
    const struct {
        const char* key;
        const char* value;
    } kExpected[] = {
        {"memsize", "512"},
        {"only.here", "-"},
        {"vc.uuid", "b"},
        {"uuid.ft", "p"},
        {"displayName", "b"},
        {"migrate.hostlog", "-"},
        {"checkpoint.vmState", "-"},
        {"nvme0:0.fileName", "b"},
        {"ide1:0.fileName", "p.iso"},
    };
    for (const auto& [key, value] : kExpected) {
        EXPECT_EQ(Get(backup.get(), key), value) << key;
    }
    std::string text;
    ASSERT_TRUE(Dictionary_WriteToBuffer(backup.get(), DictionaryEncrypt::No, &text));
    EXPECT_THAT(text, HasSubstr("# of the backup\n"));

    // Starts from the text again, since the first sync has changed the dictionary. With copied
    // disk names the file name of the disk follows the primary too.
    backup = Dict(backupText);
    ASSERT_TRUE(sync(FTDiskNames::Copied, primary.get(), backup.get()));
    EXPECT_EQ(Get(backup.get(), "nvme0:0.fileName"), "p");
}

// Sync must work on an unlocked encrypted dictionary and leave it encrypted, so memsize may not
// appear in the written text. Loaded again but still locked, the same dictionary has to be
// refused, and after unlocking it shows the synced values.
TEST(FTConfig, LeavesTheBackupEncrypted) {
    KeySafeUserRing ring;
    ASSERT_EQ(KeySafeUserRing_AddPassphrase(&ring, "secret", "AES-256", nullptr),
              KeySafeError::Success);
    const DictionaryPtr primary = Dict("log.fileName = a\nnvram = a\nmemsize = 512\n");
    const DictionaryPtr backup = Dict("log.fileName = b\nnvram = b\nuuid.location = b\n");
    ASSERT_TRUE(Dictionary_Rekey(backup.get(), &ring));
    const auto sync = [&primary](Dictionary* dict) {
        return FT_SyncConfigDicts(FTDiskNames::Copied, FTUniqueNames::Yes, primary.get(), "a", "/a",
                                  dict, "b", "/b");
    };
    ASSERT_TRUE(sync(backup.get()));

    std::string text;
    ASSERT_TRUE(Dictionary_WriteToBuffer(backup.get(), DictionaryEncrypt::Yes, &text));
    EXPECT_THAT(text, Not(HasSubstr("memsize")));
    const DictionaryPtr loaded = Dict(text);
    EXPECT_FALSE(sync(loaded.get())) << "what is sealed would be lost";
    ASSERT_TRUE(Dictionary_Unlock(loaded.get(), nullptr, &ring, nullptr));
    EXPECT_EQ(Get(loaded.get(), "memsize"), "512");
    EXPECT_EQ(Get(loaded.get(), "uuid.location"), "b");
}

// If both would use the same file, the first occurrence of the primary's base name is replaced:
// old-vm-vm becomes old-b-vm. Without an occurrence, or with equal bases, the backup's base is
// appended before the extension, and "snd" stands in for an empty one. Paths are compared after
// resolving "..", and relative ones against each configuration's directory.
TEST(FTConfig, NamesTheBackupsFilesApart) {
    const struct {
        const char* primary;
        const char* backup;  // "" for none
        const char* primaryBase;
        const char* backupBase;
        const char* expected;
    } kCases[] = {
        {"/d/vm.log", "/d/vm.log", "vm", "vm-b", "/d/vm-b.log"},
        {"/d/vm.log", "/usr/../d/vm.log", "vm", "vm-b", "/d/vm-b.log"},
        {"/d/vm.log", "/d/other.log", "vm", "vm-b", "/d/other.log"},
        {"vm.log", "vm.log", "vm", "vm-b", "vm.log"},  // in different directories
        {"vm.log", "", "vm", "vm-b", "vm-b.log"},
        {"/d/old-vm-vm", "/d/old-vm-vm", "vm", "b", "/d/old-b-vm"},
        {"/d/machine.log", "/d/machine.log", "vm", "b", "/d/machine-b.log"},
        {"/d/vm.log", "/d/vm.log", "vm", "vm", "/d/vm-vm.log"},
        {"/d/vm.log", "/d/vm.log", "vm", "", "/d/vm-snd.log"},
    };
    for (const auto& test : kCases) {
        const std::string name = "log.fileName = \"";
        const DictionaryPtr primary = Dict("nvram = n\n" + name + test.primary + "\"\n");
        const DictionaryPtr backup = Dict("nvram = n\n" + name + test.backup + "\"\n");
        ASSERT_TRUE(FT_SyncConfigDicts(FTDiskNames::Copied, FTUniqueNames::Yes, primary.get(),
                                       test.primaryBase, "/p/vm.qev", backup.get(), test.backupBase,
                                       "/b/vm.qev"));
        EXPECT_EQ(Get(backup.get(), "log.fileName"), test.expected) << "row " << &test - kCases;
    }
    // The primary has no log.fileName here, which makes the sync fail; the other dictionaries set
    // it for that reason.
    const DictionaryPtr incomplete = Dict("nvram = n\n");
    EXPECT_FALSE(FT_SyncConfigDicts(FTDiskNames::Copied, FTUniqueNames::Yes, incomplete.get(), "a",
                                    "/a", Dict("").get(), "b", "/b"));
}

// Neither file names a log or nvram, so the sync has to fill in defaults, and it writes the
// primary's file as well as the backup's.
TEST(FTConfig, SyncsTheFilesOfAPair) {
    const Pair pair("memsize = 512\nuuid.ft = 1\n", "memsize = 64\nuuid.ft = 1\n");
    ASSERT_EQ(SyncCfgFiles(pair.directory.Path(), "vm.qev"), 0) << capturedLog;
    const DictionaryPtr backup = pair.Load(pair.backup);
    EXPECT_EQ(Get(backup.get(), "memsize"), "512");
    EXPECT_EQ(Get(backup.get(), "nvram"), "nvram-vm-b");
    EXPECT_EQ(Get(pair.Load(pair.primary).get(), "log.fileName"), "zorvan.log");

    EXPECT_EQ(FT_GetVMRole(view.get(), pair.primary), FTRole::Primary);
    EXPECT_EQ(FT_GetVMRole(view.get(), pair.backup), FTRole::Secondary);
    // A file beside the pair that shared.vmft doesn't list has no role, and neither has one in a
    // directory that doesn't exist.
    EXPECT_EQ(FT_GetVMRole(view.get(), pair.directory.Path("x.qev")), FTRole::None);
    EXPECT_EQ(FT_GetVMRole(view.get(), "/nowhere/x.qev"), FTRole::None);
}

// A missing uuid.ft counts as a mismatch just like a different one. The last row names the backup
// as the source, so source and destination are one file.
TEST(FTConfig, RefusesToSyncWhatIsNoPair) {
    const struct {
        const char* path;
        const char* primary;
        const char* backup;
        const char* log;
    } kCases[] = {
        {"vm.txt", "", "", "Bad extension"},
        {"none.qev", "", "", "Could not load source config"},
        {"vm.qev", "uuid.ft = 1\n", "uuid.ft = 2\n", "uuid.ft mismatch"},
        {"vm.qev", "uuid.ft = 1\n", "", "uuid.ft mismatch"},
        {"vm-b.qev", "", "", "Cannot sync config file with itself"},
    };
    for (const auto& test : kCases) {
        const Pair pair(test.primary, test.backup);
        // The log is shared by all rows, and two of them expect the same message; without this an
        // earlier row could satisfy a later one.
        capturedLog.clear();
        EXPECT_EQ(SyncCfgFiles(pair.directory.Path(), test.path), -1);
        EXPECT_THAT(capturedLog, HasSubstr(test.log));
    }
}

TEST(FTConfig, ChecksTheSentinelFile) {
    const Pair pair("", "");
    EXPECT_TRUE(FT_CheckSentinel(pair.primary)) << "none is defined";
    EXPECT_FALSE(FT_CheckSentinel(pair.backup)) << "its own peer";
    EXPECT_FALSE(FT_CheckSentinel("/nowhere/vm.qev"));

    const std::string sentinel = pair.directory.Path("sentinel");
    // Replaces the backup's text. The sentinel is defined there and checked through the primary,
    // because the check reads the peer's configuration.
    std::ofstream(pair.backup) << "sched.swap.derivedName = \"" << sentinel << "\"\n";
    EXPECT_TRUE(FT_CheckSentinel(pair.primary)) << "the file isn't there";
    std::ofstream(sentinel) << "x";
    EXPECT_TRUE(FT_CheckSentinel(pair.primary));
    // Existing isn't enough to fail the check: only once the file is open with a lock here does it
    // return false.
    FileIODescriptor holder;
    ASSERT_EQ(FileIO_Open(&holder, sentinel, FIO_READ | FIO_WRITE | FIO_LOCKFILE, FIO_ACT_OPEN),
              FIO_SUCCESS);
    EXPECT_FALSE(FT_CheckSentinel(pair.primary));
}
