/*
 * Tests the upgrade and downgrade of a virtual machine: the check of what stands against it, the
 * rewriting of its configuration, the migration of its disks and the version noted in them. Most
 * tests parse a configuration from text, run one function of the upgrade on the dictionary and
 * then compare single keys or look into the disks. The undo point functions are defined here too
 * and answer from two globals, which SetUp empties before each test and a test fills before its
 * call. One test runs the upgrade in forked children and lets one file call after the other fail.
 */
#include "lib/upgradeVM/upgradeVM.h"

#include <gmock/gmock.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>
#include <map>

#include "lib/adapterTable/adapterTable.h"
#include "lib/dict/dictionary.h"
#include "lib/disklib/diskDatabase.h"
#include "lib/disklib/testing/testDisks.h"
#include "lib/file/testing/failingCalls.h"
#include "lib/undopoint/undopoint.h"
#include "lib/user/msgList.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr int32_t kHosted = ADAPTER_PRODUCT_HOSTED;

// Answers of the undo point functions below, by disk such as "ide0:0". A disk without an entry has
// no data file as far as the upgrade can tell.
std::map<std::string, UndopointDisk> undopointDisks;
UndopointFileNames undopointFiles;

// A text that doesn't parse fails the test, but the dictionary is returned all the same and the
// test goes on.
DictionaryPtr Dict(const std::string& text) {
    DictionaryPtr dict = Dictionary_Create();
    EXPECT_TRUE(Dictionary_LoadFromBuffer(dict.get(), text, DictionaryKeep::Nothing));
    return dict;
}

// Tells a key that isn't set, "-", from one that is set but yields no string, "", so that a table
// row can expect a removal.
std::string Get(Dictionary* dict, const std::string& key) {
    return Dictionary_NotSet(dict, key) ? "-" : Dictionary_GetAsString(dict, key).value_or("");
}

class UpgradeVM : public DiskTest {
  protected:
    // The two globals outlive a test, so entries of an earlier one would otherwise answer for
    // disks of the next.
    void SetUp() override {
        undopointDisks.clear();
        undopointFiles = {};
    }
    // The file's name is also its content, so the file isn't empty, and it is no valid disk
    // either.
    void Touch(const std::string& name) const { std::ofstream(directory_.Path(name)) << name; }
    DiskLibCreateType TypeOf(const std::string& disk) {
        DiskLibInfo info;
        EXPECT_EQ(DiskLib_GetInfo(Open(disk, OPEN_NOIO | OPEN_RDONLY).get(), &info),
                  DISKLIB_SUCCESS);
        return info.createType;
    }
    std::string VersionOf(const std::string& disk) {
        std::optional<std::string> version;
        EXPECT_EQ(DiskLib_DBGetStrict(Open(disk).get(), "virtualHWVersion", &version),
                  DISKLIB_SUCCESS);
        // An optional left empty becomes "", which differs from every version number the tests
        // compare with.
        return version.value_or("");
    }

    // Can be initialized from directory_ because that member is inherited and so constructed
    // earlier. Most tests create no file of this name: they pass the dictionary themselves, and
    // the path serves to find the files beside it.
    const std::string configPath_ = directory_.Path("vm.qev");
};

}  // namespace

// The undo points, as far as they matter here.
std::unique_ptr<UndopointInfo> Undopoint_Init(const std::string& configPath, Dictionary*) {
    // An empty path stands for a configuration that can't be understood. The last call in
    // MigratesEveryDisk gets its null this way.
    return configPath.empty() ? nullptr : std::make_unique<UndopointInfo>();
}
UndopointFileNames Undopoint_GetFileNames(const UndopointInfo&) { return undopointFiles; }
std::optional<UndopointDisk> UndopointGetDataFileKey(const UndopointInfo&,
                                                     const std::string& disk) {
    // Asks contains() first, since operator[] would add an empty entry for an unknown disk.
    return undopointDisks.contains(disk) ? std::optional(undopointDisks[disk]) : std::nullopt;
}
// Succeeds without touching the configuration, so the values that the tests expect are the work of
// the upgrade itself.
bool Undopoint_MigrateLegacy(const std::string&, Dictionary*) { return true; }

// Each configuration is checked twice, with and without warnings. The verdict has to be the same
// both times, since a warning alone doesn't stop an upgrade.
TEST_F(UpgradeVM, ChecksWhatStandsAgainstIt) {
    Touch("state");
    // The versions lie around a limit: in the win98 rows 7391 is refused and 7392 passes. "9000x"
    // would be above it by its digits, but isn't a number and is refused like an old version.
    for (const auto& [name, version] :
         {std::pair{"a.disk", "7391"}, {"b.disk", "7392"}, {"c.disk", "9000x"}}) {
        Create(name, DiskLibMonolithicSparse{});
        EXPECT_EQ(DiskLib_DBSet(Open(name).get(), "toolsVersion", version), DISKLIB_SUCCESS);
    }
    // Ends in the middle of a line, so that a row completes it with the name of a disk.
    const std::string disk = "ide0:0.present = TRUE\nide0:0.fileName = ";
    const std::string old = "config.version = 8\nvirtualHW.version = 4\n";
    // Target 3 is too old, 17 unknown and 16 accepted. A suspended state counts when its file
    // exists: "state" was created above, "gone" wasn't. Physical bus sharing is refused for a
    // plain device but not for a passed-through one. With the same old tools in a.disk, win98 is
    // refused unless upgrade.noToolsVersion is set, winxppro gets a warning and other gets no
    // message.
    const struct {
        std::string config;
        uint32_t target;
        bool isPossible;
        const char* message;  // the last; "" for none
    } kCases[] = {
        {"virtualHW.version = 8\n", 3, false, "msg.upgrade.oldTargetHW"},
        {"virtualHW.version = 8\n", 17, false, "msg.upgrade.unknownTargetHW"},
        {"virtualHW.version = 8\n", 16, true, ""},
        {old + "checkpoint.vmState = state\n", 16, false, "msg.upgrade.suspendedVM"},
        {old + "checkpoint.vmState = gone\n", 16, true, ""},
        {"virtualHW.version = 3\nscsi1:0.present = TRUE\nscsi1.sharedBus = Physical\n", 16, false,
         "msg.upgradeDisk.unsupportedClusterOption"},
        {"virtualHW.version = 3\nscsi1:0.present = TRUE\nscsi1.sharedBus = physical\n"
         "scsi1:0.deviceType = scsi-passThru-rdm\n",
         16, true, ""},
        {old + "guestOS = win98\n" + disk + "a.disk\n", 16, false, "msg.upgrade.forceToolsUpdate"},
        {old + "guestOS = win98\n" + disk + "b.disk\n", 16, true, ""},
        {old + "guestOS = win98\n" + disk + "c.disk\n", 16, false, "msg.upgrade.forceToolsUpdate"},
        {old + "guestOS = win98\nupgrade.noToolsVersion = TRUE\n" + disk + "a.disk\n", 16, true,
         ""},
        {old + "guestOS = winxppro\n" + disk + "a.disk\n", 16, true,
         "msg.upgradeVM.askToolsUpgrade"},
        {old + "guestOS = other\n" + disk + "a.disk\n", 16, true, ""},
    };
    // The row has to be bound by reference: a failure reports its number as &test - kCases, which
    // a copy would make meaningless.
    for (const auto& test : kCases) {
        MsgList messages;
        const DictionaryPtr dict = Dict(test.config);
        EXPECT_EQ(UpgradeVM_CheckUpgrade(configPath_, dict.get(), test.target, nullptr,
                                         UpgradeVMCheck::RefusalsAndWarnings, &messages),
                  test.isPossible)
            << "row " << &test - kCases;
        // Without a message the ID is null, which the table writes as "".
        const char* id = MsgList_GetMsgID(messages);
        EXPECT_STREQ(id == nullptr ? "" : id, test.message) << "row " << &test - kCases;

        // The winxppro row shows the difference between the two runs: the first one yields
        // msg.upgradeVM.askToolsUpgrade, while this list has to stay empty.
        MsgList refusals;
        EXPECT_EQ(UpgradeVM_CheckUpgrade(configPath_, dict.get(), test.target, nullptr,
                                         UpgradeVMCheck::Refusals, &refusals),
                  test.isPossible);
        EXPECT_EQ(MsgList_HasMsg(refusals), !test.isPossible);
    }

    // The file "state" now belongs to the undo point instead of the configuration. It stands in
    // the way when config.version is absent, which counts as version 1, but not with version 8.
    // Null is passed for the messages, which a caller may do.
    undopointFiles.checkpoint = directory_.Path("state");
    for (const bool hasSnapshots : {false, true}) {
        const DictionaryPtr dict = Dict(hasSnapshots ? "config.version = 8\n" : "");
        EXPECT_EQ(UpgradeVM_CheckUpgrade(configPath_, dict.get(), 16, nullptr,
                                         UpgradeVMCheck::Refusals, nullptr),
                  hasSnapshots);
    }
}

// Going from hardware version 6 to 4 is possible, but the warning has to name the devices that are
// lost or changed.
TEST_F(UpgradeVM, TellsWhatADowngradeTakesAway) {
    const DictionaryPtr dict = Dict(
        "config.version = 8\nvirtualHW.version = 6\nvmi.present = TRUE\n"
        "svga.autodetect = TRUE\nsvga.numDisplays = 1\n");
    MsgList messages;
    EXPECT_TRUE(UpgradeVM_CheckUpgrade(configPath_, dict.get(), 4, nullptr,
                                       UpgradeVMCheck::RefusalsAndWarnings, &messages));
    const std::string text = MsgList_ToString(messages);
    EXPECT_THAT(text, HasSubstr("will be removed:\n\n * vmi\n\n"));
    // Two svga keys are set, yet the device may be listed just once: the blank line right after it
    // ends the list.
    EXPECT_THAT(text, HasSubstr("will be modified:\n\n * svga\n\n"));
    EXPECT_THAT(text, HasSubstr("will restrict functionality"));
}

TEST_F(UpgradeVM, ConvertsBetweenVersionsOfConfigurationFiles) {
    Touch("a.redo");
    // Ends with the key of the redo log, so that each row appends a path. "a.redo" exists beside
    // the configuration, "gone.redo" doesn't.
    const std::string redo =
        "config.version = 7\nide0:0.present = TRUE\nide0:0.fileName = a\n"
        "ide0:0.mode = undoable\nide0:0.redo = ";
    // The same text can give different results, depending on the version it comes from: longhorn
    // becomes winvista from 7 to 8, stays as it is from 8 to 8, and becomes other from 8 to 7. An
    // undoable disk takes its redo log as its file and becomes persistent if the log is found,
    // even when the configuration names another directory for it. With autoRevert, or without the
    // log, the disk stays "a". The undoable mode is left alone in a file that is at version 8
    // already.
    const struct {
        std::string config;
        int32_t configVersion;
        const char* key;
        std::string value;
    } kCases[] = {
        {"config.version = 7\nguestOS = longhorn\n", 8, "guestOS", "winvista"},
        {"config.version = 7\nguestOS = winVista\n", 8, "guestOS", "winVista"},
        {"config.version = 8\nguestOS = longhorn\n", 8, "guestOS", "longhorn"},
        {"config.version = 8\nguestOS = winvista\n", 7, "guestOS", "longhorn"},
        {"config.version = 8\nguestOS = longhorn\n", 7, "guestOS", "other"},
        {"config.version = 7\n", 8, "config.version", "8"},
        {"config.version = 7\n", 8, "usb.present", "TRUE"},
        {"config.version = 8\n", 7, "usb.present", "FALSE"},
        {"config.version = 8\n", 8, "usb.present", "-"},
        {"config.version = 7\nredoLogDir = r\n", 8, "workingDir", "r"},
        {"config.version = 8\nsnapshot.action = keep\n", 7, "undopoint.action", "keep"},
        {"config.version = 7\nide0:0.present = TRUE\nide0:0.deviceType = ata-hardDisk\n", 8,
         "ide0:0.deviceType", "disk"},
        {"config.version = 8\nscsi0.present = TRUE\nscsi0:0.deviceType = disk\n", 7,
         "scsi0:0.deviceType", "scsi-hardDisk"},
        {"config.version = 8\nscsi0:0.present = TRUE\n", 8, "scsi0:0.present", "FALSE"},
        {"scsi0.present = TRUE\nscsi0.virtualDev = qevlsilogic\n", 8, "scsi0.virtualDev",
         "lsilogic"},
        {redo + "a.redo\n", 8, "ide0:0.mode", "persistent"},
        {redo + "a.redo\n", 8, "ide0:0.fileName", directory_.Path("a.redo")},
        {redo + "elsewhere/a.redo\n", 8, "ide0:0.fileName", directory_.Path("a.redo")},
        {redo + "a.redo\n", 8, "ide0:0.redo", "-"},
        {redo + "a.redo\nundopoint.action = autoRevert\n", 8, "ide0:0.mode",
         "independent-nonpersistent"},
        {redo + "a.redo\nundopoint.action = autoRevert\n", 8, "ide0:0.fileName", "a"},
        {redo + "gone.redo\n", 8, "ide0:0.fileName", "a"},
        {redo + "gone.redo\n", 8, "ide0:0.redo", "-"},
        {"config.version = 7\nide0:0.present = TRUE\nide0:0.mode = nonpersistent\n", 8,
         "ide0:0.mode", "independent-nonpersistent"},
        {"config.version = 8\nide0:0.present = TRUE\nide0:0.mode = undoable\n", 8, "ide0:0.mode",
         "undoable"},
    };
    for (const auto& test : kCases) {
        // The hardware version is 10 before and after, so that the conversion of the configuration
        // is seen by itself.
        const DictionaryPtr dict = Dict("virtualHW.version = 10\n" + test.config);
        ASSERT_TRUE(
            UpgradeVM_UpgradeConfig(configPath_, dict.get(), 10, test.configVersion, kHosted));
        EXPECT_EQ(Get(dict.get(), test.key), test.value) << "row " << &test - kCases;
    }
    // One bad argument each: hardware version 0, configuration version 0, and a product other than
    // kHosted.
    EXPECT_FALSE(UpgradeVM_UpgradeConfig(configPath_, Dict("").get(), 0, 8, kHosted));
    EXPECT_FALSE(UpgradeVM_UpgradeConfig(configPath_, Dict("").get(), 10, 0, kHosted));
    EXPECT_FALSE(UpgradeVM_UpgradeConfig(configPath_, Dict("").get(), 10, 8, 6));
}

TEST_F(UpgradeVM, FitsTheMachineToItsVersion) {
    // Here the configuration stays at version 8 and the hardware version changes. Limits apply on
    // the way down: 16 processors become 8 at version 7, while from 7 to 10 the 16 stays. Going
    // from 8 to 9 with vhv.enable leaves the note vhv.hwv8, and on the way back to 8 that note
    // decides whether vhv.enable is kept or removed.
    const struct {
        const char* config;
        uint32_t from;
        uint32_t to;
        const char* key;
        const char* value;
    } kCases[] = {
        {"", 6, 16, "virtualHW.version", "16"},
        {"", 6, 16, "pciBridge4.virtualDev", "pcieRootPort"},
        {"numvcpus = 16\n", 10, 7, "numvcpus", "8"},
        {"numvcpus = 16\n", 7, 10, "numvcpus", "16"},
        {"memsize = 65536\n", 10, 7, "memsize", "32768"},
        {"cpuid.coresPerSocket = 2\n", 10, 6, "cpuid.coresPerSocket", "-"},
        {"cpuid.coresPerSocket = 2\n", 10, 7, "cpuid.coresPerSocket", "2"},
        {"vhv.enable = TRUE\n", 8, 9, "vhv.hwv8", "TRUE"},
        {"vhv.enable = TRUE\n", 10, 8, "vhv.enable", "-"},
        {"vhv.enable = TRUE\nvhv.hwv8 = TRUE\n", 10, 8, "vhv.enable", "TRUE"},
        {"vmi.present = TRUE\n", 6, 10, "vmi.present", "FALSE"},
    };
    for (const auto& test : kCases) {
        const DictionaryPtr dict =
            Dict("config.version = 8\nvirtualHW.version = " + std::to_string(test.from) + "\n" +
                 test.config);
        ASSERT_TRUE(UpgradeVM_UpgradeConfig(configPath_, dict.get(), test.to, 8, kHosted));
        EXPECT_EQ(Get(dict.get(), test.key), test.value) << "row " << &test - kCases;
    }
}

TEST_F(UpgradeVM, DeletesOnlyTheMachinesOwnDatabase) {
    const TestDirectory elsewhere;
    // Going from hardware version 9 to 8 removes the key in each case. Whether the file goes too
    // depends on where it lies, which the callers check.
    const auto downgrade = [this](const std::string& file) {
        const DictionaryPtr dict = Dict(
            "config.version = 8\nvirtualHW.version = 9\nnamespaceMgr.dbFile = \"" + file + "\"\n");
        EXPECT_TRUE(UpgradeVM_UpgradeConfig(configPath_, dict.get(), 8, 8, kHosted));
        EXPECT_EQ(Get(dict.get(), "namespaceMgr.dbFile"), "-");
    };
    Touch("own.db");
    // The journal goes together with its database.
    Touch("own.db-journal");
    downgrade("own.db");
    EXPECT_FALSE(std::filesystem::exists(directory_.Path("own.db")));
    EXPECT_FALSE(std::filesystem::exists(directory_.Path("own.db-journal")));

    const std::string foreign = elsewhere.Path("foreign");
    std::ofstream(foreign) << "x";
    std::filesystem::create_symlink(foreign, directory_.Path("link"));
    std::filesystem::create_directory(directory_.Path("below"));
    Touch("below/file");
    // None of these is a plain file directly beside the configuration: an absolute path, a link, a
    // directory, a file in a subdirectory and a way out through "..". The last one reaches the
    // foreign file when both test directories have the same parent.
    for (const std::string& name :
         {foreign, std::string("link"), std::string("below"), std::string("below/file"),
          "../" + std::filesystem::path(elsewhere.Path()).filename().string() + "/foreign"}) {
        downgrade(name);
    }
    // Neither the target nor the link itself may be gone; is_symlink looks at the link without
    // following it.
    EXPECT_TRUE(std::filesystem::exists(foreign));
    EXPECT_TRUE(std::filesystem::is_symlink(directory_.Path("link")));
    EXPECT_TRUE(std::filesystem::exists(directory_.Path("below/file")));
}

// Every file call of an upgrade in turn fails, or is the last one before a crash. The machine then
// has the old configuration or the new one, with all that it names.
TEST_F(UpgradeVM, LeavesAMachineThatStartsWhenItIsInterrupted) {
    // Going from here to versions 8 and 8 has to turn the redo log into the disk's file, rename
    // redoLogDir to workingDir and give up the database, so the upgrade has to deal with several
    // files.
    const std::string old =
        "config.version = \"7\"\nvirtualHW.version = \"9\"\nmemsize = \"262144\"\n"
        "namespaceMgr.dbFile = \"own.db\"\nide0:0.present = \"TRUE\"\nide0:0.fileName = \"a\"\n"
        "ide0:0.mode = \"undoable\"\nide0:0.redo = \"a.redo\"\nredoLogDir = \".\"\n";
    // Loads, converts and writes the configuration, and stops at the first step that fails.
    const auto upgrade = [](const std::string& path) {
        const DictionaryPtr dict = Dictionary_Create();
        return Dictionary_Load(dict.get(), path.c_str()) &&
               UpgradeVM_UpgradeConfig(path, dict.get(), 8, 8, kHosted) &&
               Dictionary_Write(dict.get(), path);
    };
    for (const bool crash : {false, true}) {
        // The exit status of the last child. It starts at -1 to enter the loop, which ends with
        // the first child that finishes without reaching its failure.
        int status = -1;
        int upgraded = 0;
        for (int call = 1; status != 0; call++) {
            SCOPED_TRACE((crash ? "crash at call " : "failure of call ") + std::to_string(call));
            // Stops the test if no child ever gets through.
            ASSERT_LT(call, 1000);
            const TestDirectory directory;
            const std::string configPath = directory.Path("vm.qev");
            std::ofstream(configPath) << old;
            for (const char* name : {"own.db", "a", "a.redo"}) {
                std::ofstream(directory.Path(name)) << name;
            }
            // The failure happens in a child process, so that a crash doesn't end the test and the
            // parent's failingCalls stays unset for the second try.
            const pid_t child = fork();
            if (child == 0) {
                failingCalls = {.countdown = call, .error = ENOSPC, .crash = crash};
                const bool isDone = upgrade(configPath);
                // Status 0 needs a finished upgrade and a countdown still above 0, so that a
                // failure which the upgrade merely coped with doesn't end the loop. _exit skips
                // destructors and exit handlers, since the child holds copies of objects that the
                // parent goes on using.
                _exit(isDone && failingCalls.countdown > 0 ? 0 : 1);
            }
            ASSERT_EQ(waitpid(child, &status, 0), child);
            // An injected crash too has to end the child by an exit; a signal fails the test.
            ASSERT_TRUE(WIFEXITED(status));

            const DictionaryPtr dict = Dictionary_Create();
            ASSERT_TRUE(Dictionary_Load(dict.get(), configPath.c_str()));
            // The hardware version tells which of the two configurations is in place; the rest
            // must then agree with it.
            const bool isNew = Get(dict.get(), "virtualHW.version") == "8";
            upgraded += isNew;
            if (isNew) {
                EXPECT_EQ(Get(dict.get(), "config.version"), "8");
                EXPECT_EQ(Get(dict.get(), "workingDir"), ".");
                EXPECT_EQ(Get(dict.get(), "ide0:0.fileName"), directory.Path("a.redo"));
                EXPECT_EQ(Get(dict.get(), "namespaceMgr.dbFile"), "-");
            } else {
                // Compared byte for byte: an upgrade that didn't get through may not have changed
                // the file at all. The database has to be there as well, since the old
                // configuration still names it; it may go only once the new one is in place.
                std::ifstream file(configPath);
                EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), old);
                EXPECT_TRUE(std::filesystem::exists(directory.Path("own.db")));
            }
            EXPECT_TRUE(std::filesystem::exists(directory.Path("a")));
            EXPECT_TRUE(std::filesystem::exists(directory.Path("a.redo")));
            // Runs without an injected failure and has to work from either outcome, the old
            // configuration or the new one.
            EXPECT_TRUE(upgrade(configPath)) << "a second try";
        }
        // The last, undisturbed pass counts as one, so a second one shows that a failure also
        // struck after the replacement.
        EXPECT_GT(upgraded, 1) << "some steps come after the configuration is replaced";
    }
}

TEST_F(UpgradeVM, MigratesEveryDisk) {
    // Two disks count. The CD-ROM drive has to be passed over, and with 20 targets scsi0:19 is the
    // last one on its bus, so scsi0:20 has to be ignored.
    const DictionaryPtr dict = Dict(
        "ide0:0.present = TRUE\nide0:0.fileName = bad\nide1:0.present = TRUE\n"
        "ide1:0.deviceType = cdrom-image\nscsi0.virtualDev = pvscsi\nscsi0.maxTargets = 20\n"
        "scsi0:19.present = TRUE\nscsi0:19.fileName = good\nscsi0:20.present = TRUE\n");
    // No disk at all, so its migration fails. It comes first, which shows that the disks after it
    // are still migrated.
    Touch("bad");
    DiskImage base;
    Create("good", DiskLibLegacySparse{}, 4 * kCapacity);
    Scribble("good", &base, 1);
    CreateChild("good", "good.redo");
    // The redo log shows the content of its parent wherever it holds nothing itself, so its
    // expected content starts as a copy of the parent's.
    DiskImage redo = base;
    Scribble("good.redo", &redo, 2);
    const Snapshot old = TakeSnapshot();
    undopointDisks["ide0:0"] = {directory_.Path("bad"), "", {}};
    undopointDisks["scsi0:19"] = {directory_.Path("good"), directory_.Path("good.redo"), {}};
    MsgList messages;
    EXPECT_FALSE(UpgradeVM_MigrateDisks(configPath_, dict.get(), &messages));
    EXPECT_EQ(TypeOf("good"), DISKLIB_TYPE_SPLIT_SPARSE);
    EXPECT_EQ(TypeOf("good.redo"), DISKLIB_TYPE_SPLIT_SPARSE);
    EXPECT_TRUE(Holds("good", base));
    EXPECT_TRUE(Holds("good.redo", redo));
    EXPECT_STREQ(MsgList_GetMsgID(messages), "msg.upgradeDisk.diskMigrationError");

    // Without the bad disk the result is a success, though "good" and its redo log were converted
    // by the first call already.
    Dictionary_Unset(dict.get(), "ide0:0.present");
    EXPECT_TRUE(UpgradeVM_MigrateDisks(configPath_, dict.get(), nullptr));

    Restore(old);
    messages = {};
    // With a margin of 2^50 the check for free space fails. It has to do so before anything is
    // changed, hence the comparison with the snapshot.
    diskLibMiscOptions.createSpaceSafetyMargin = int64_t{1} << 50;
    EXPECT_FALSE(UpgradeVM_MigrateDisks(configPath_, dict.get(), &messages));
    EXPECT_TRUE(TakeSnapshot() == old);
    EXPECT_THAT(MsgList_ToString(messages), HasSubstr("enough free space for \""));
    EXPECT_FALSE(UpgradeVM_MigrateDisks("", dict.get(), nullptr));
}

TEST_F(UpgradeVM, NotesTheVersionInTheDisks) {
    for (const char* name : {"ide", "scsi", "raw"}) {
        Create(name, DiskLibMonolithicSparse{});
    }
    const DictionaryPtr dict = Dict(
        "ide0:0.present = TRUE\nide0:0.fileName = gone\nide0:1.present = TRUE\n"
        "ide0:1.fileName = ide\nide1:0.present = TRUE\nide1:0.fileName = raw\n"
        "ide1:0.deviceType = rawDisk\nscsi0:0.present = TRUE\nscsi0:0.fileName = scsi\n");
    // The missing disk decides the result, but the disks after it are still noted. The raw disk is
    // left out because of its deviceType.
    EXPECT_EQ(UpgradeVM_SetDisksHWVersion(configPath_, dict.get(), nullptr, 13),
              DISKLIB_FILENOTFOUND);
    EXPECT_EQ(VersionOf("ide"), "13");
    EXPECT_NE(VersionOf("scsi"), "13") << "its bus isn't there";
    EXPECT_NE(VersionOf("raw"), "13");

    // With its bus present the SCSI disk is noted too, and without the missing disk the result is
    // 0.
    Dictionary_SetBool(dict.get(), true, "scsi0.present");
    Dictionary_Unset(dict.get(), "ide0:0.present");
    EXPECT_EQ(UpgradeVM_SetDisksHWVersion(configPath_, dict.get(), nullptr, 15), 0u);
    EXPECT_EQ(VersionOf("scsi"), "15");
}

// Neither a regular file nor a missing one passes for a drive.
TEST_F(UpgradeVM, KnowsCDROMDrives) {
    Touch("file");
    EXPECT_FALSE(CDROM_RawVerify(directory_.Path("file")));
    EXPECT_FALSE(CDROM_RawVerify(directory_.Path("absent")));
}

// The lock sleeps after each call that is made to fail, and has tests of its own for that.
bool Dictionary_WriteLocked(Dictionary* dict, const std::string& path) {
    return Dictionary_Write(dict, path);
}
