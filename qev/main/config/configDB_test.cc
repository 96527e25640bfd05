// The layered configuration on the files of a pretended host.
#include "qev/main/config/configLayers.h"
#include "qev/main/config/configParams.h"
#include "qev/main/config/hardwareSettings.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include "lib/config/preference.h"
#include "lib/file/fileLock.h"
#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/misc/util.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msg.h"
#include "qev/main/appState.h"
#include "qev/main/config/atPowerOn.h"
#include "qev/main/config/configCheck.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/device.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "qev/zorad/testing/moduleFields.h"
#include "zorad/modules/ConfigParams.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

extern "C" const ModuleInitEntry initRow9;  // "Defaults"

namespace {

TestDirectory* directory;
std::string logged;
std::vector<std::string> posted;
std::string refusedKey;
std::string unwritable;  // the next attempt to replace this file fails

void Put(const std::string& path, const std::string& text) { std::ofstream(path) << text; }

std::string Get(const std::string& path) {
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

std::vector<std::string> TakePosted() { return std::exchange(posted, {}); }

class ConfigDB : public testing::Test {
  protected:
    void SetUp() override {
        directory = &directory_;
        std::filesystem::create_directories(directory_.Path("home/.zorvan"));
        gHomeDirOverride = home_.c_str();
        Put(directory_.Path("host"), "libdir = \"" + directory_.Path() + "\"\nlayer = host\n" +
                                         "zorvan.fullpath = /opt/qev\nserial0.fileType = pipe\n");
        Put(directory_.Path("config"), "layer = site\nsite = 1\n");
        Put(directory_.Path("settings"), "fixed = global\n");
        Put(directory_.Path("home/.zorvan/config"), "layer = user\nuser = 1\n");
        MsgCallbacks callbacks = {};
        callbacks.postHook = [](MsgSeverity, const MsgList& list) {
            posted.push_back(MsgList_GetMsgID(list));
        };
        callbacks.post = [](MsgSeverity, const char*, const std::string&) {};
        Msg_SetCallbacks(callbacks);
        Log_StartCustomOutput([](int, const char* text) { logged += text; }, LOG_LEVEL_VERBOSE);
        ConfigDB_InitDictionaries(ConfigManagedVM::No);
        TakePosted();
        logged.clear();
    }
    void TearDown() override {
        refusedKey.clear();
        ConfigDB_Exit();
        Log_Shutdown();
        gHomeDirOverride = nullptr;
    }

    // Loads a machine's file.
    bool Load(const std::string& text) {
        Put(path_, text);
        return ConfigDB_Load(path_);
    }
    std::string Saved() { return Get(path_); }

    TestDirectory directory_;
    const std::string home_ = directory_.Path("home");
    const std::string path_ = directory_.Path("vm.qev");
};

}  // namespace

// The host's file is a file of this test.
int Posix_Open(const std::string& path, int flags, mode_t mode) {
    return open(path == "/etc/zorvan/config" ? directory->Path("host").c_str() : path.c_str(),
                flags, mode);
}

// Files take a while to be replaced: whoever saves at the same time has a chance to come between.
int Posix_Rename(const std::string& from, const std::string& to) {
    usleep(5000);
    if (to == unwritable) {
        unwritable.clear();
        errno = EIO;
        return -1;
    }
    return rename(from.c_str(), to.c_str());
}

bool ConfigCheck_ValidateEntry(const std::string& key, const std::string&) {
    if (key == refusedKey) {
        Msg_AppendFormatted("@&!*@*@(msg.test.refused)No.\n");
    }
    return key != refusedKey;
}

// A machine from elsewhere runs no code of its own on the host.
TEST_F(ConfigDB, TheMachinesFileNamesNoCodeToRun) {
    ASSERT_TRUE(
        Load("config.version = 8\nLibDir = .\nvmgl.libGL = ./evil.so\nvmgl.libEGL = ./evil.so\n"));
    EXPECT_EQ(ConfigDB_GetPathName("", "libdir"), directory_.Path());
    EXPECT_NE(logged.find("Ignoring \"libdir\" in the machine's file"), std::string::npos);
    EXPECT_TRUE(ConfigDB_NotSet("vmgl.libGL"));
    EXPECT_EQ(ConfigDB_GetPathName("libGL.so.1", "vmgl.libGL"), "libGL.so.1");
    ConfigDB_SetFromString(ConfigLayer::NonPersistent, "vmgl.libGL=mine.so", ConfigReplace::Yes);
    EXPECT_EQ(ConfigDB_GetPathName("libGL.so.1", "vmgl.libGL"), "mine.so");
    EXPECT_EQ(ConfigDB_GetPathName("libEGL.so.1", "vmgl.libEGL"), "libEGL.so.1");
}

TEST_F(ConfigDB, AsksLayerAfterLayer) {
    EXPECT_EQ(ConfigDB_GetString(nullptr, "layer"), "user");
    EXPECT_EQ(ConfigDB_GetInt32(0, "site"), 1);
    EXPECT_FALSE(ConfigDB_Unset("layer"));
    EXPECT_EQ(ConfigDB_GetString(nullptr, "layer"), std::nullopt);
    ConfigDB_SetString("file", "user");
    EXPECT_EQ(ConfigDB_GetString(nullptr, "USER"), "file");
    ConfigDB_SetFromString(ConfigLayer::NonPersistent, "user=run", ConfigReplace::No);
    EXPECT_THAT(TakePosted(), ElementsAre());
    ConfigDB_SetFromString(ConfigLayer::NonPersistent, "user=late", ConfigReplace::No);
    EXPECT_THAT(TakePosted(), ElementsAre("msg.dictionary.alreadyDefined.string"));
    EXPECT_EQ(ConfigDB_GetString(nullptr, "user"), "run");
    EXPECT_EQ(ConfigDB_GetAsStringInDictionary(ConfigLayer::Config, "user", CfgSection::Current),
              "file");
}

TEST_F(ConfigDB, KeepsTheFirstDefault) {
    EXPECT_EQ(ConfigDB_GetInt32(5, "some%d.key", 1), 5);
    EXPECT_EQ(ConfigDB_GetInt32(7, "some1.key"), 5);
    EXPECT_TRUE(ConfigDB_NotSet("some1.key"));
    EXPECT_FALSE(ConfigDB_GetCfgView()->IsDefined("some1.key"));
    EXPECT_FALSE(ConfigDB_IsModified());
    EXPECT_EQ(ConfigDB_GetTriState(-1, "tri"), -1);
}

TEST_F(ConfigDB, HoldsTheProgramsDefaults) {
    ASSERT_TRUE(initRow9.init());
    EXPECT_EQ(ConfigDB_GetString("cdrom", "ide%d:%d.deviceType", 0, 0), "disk");
    EXPECT_THAT(logged, HasSubstr("default config(ide0:0.deviceType)=cdrom ignored, != disk\n"));
    logged.clear();
    EXPECT_EQ(ConfigDB_GetInt32(32, "memsize"), 32);
    EXPECT_EQ(ConfigDB_GetString(nullptr, "ethernet0.vnet"), "");
    EXPECT_EQ(ConfigDB_GetString("device", "serial0.fileType"), "pipe");
    EXPECT_EQ(logged, "");
    EXPECT_EQ(ConfigDB_GetInt32(64, "memsize"), 32);
    EXPECT_THAT(logged, HasSubstr("default config(memsize)=64 ignored, != 32\n"));
}

// Fewer are registered while no SCSI disk has a setting.
TEST_F(ConfigDB, HoldsTheDefaultsOfScsiDisks) {
    for (const bool isAnySet : {false, true}) {
        SCOPED_TRACE(isAnySet);
        ConfigDB_Exit();
        ConfigDB_InitDictionaries(ConfigManagedVM::No);
        if (isAnySet) {
            ConfigDB_SetFromString(ConfigLayer::User, "scsi3:7.present=maybe", ConfigReplace::Yes);
        }
        ASSERT_TRUE(initRow9.init());
        EXPECT_EQ(TakePosted().size(), isAnySet);
        ConfigDB_Unset("SCSI0:1.devicetype");
        ConfigDB_UnsetByPrefix("scsi2:");
        const struct {
            const char* key;
            const char* type;
        } rows[] = {
            {"scsi0:0.deviceType", "disk"},    {"SCSI3:254.devicetype", "disk"},
            {"scsi0:1.deviceType", "cdrom"},   {"scsi2:254.deviceType", "cdrom"},
            {"scsi3:255.deviceType", "cdrom"}, {"scsi4:0.deviceType", "cdrom"},
            {"scsi0:02.deviceType", "cdrom"},  {"scsi0:2.deviceTypes", "cdrom"},
        };
        for (const auto& row : rows) {
            EXPECT_EQ(ConfigDB_GetString("cdrom", "%s", row.key), row.type) << row.key;
        }
        EXPECT_TRUE(ConfigDB_IsDefinedInDictionary(ConfigLayer::Code, "scsi0:3.deviceType"));
        EXPECT_TRUE(ConfigDB_NotSet("scsi0:3.deviceType"));
    }
}

TEST_F(ConfigDB, RefusesChanges) {
    ConfigDB_SetString("mine", "fixed");
    EXPECT_THAT(TakePosted(), ElementsAre("msg.config.badset"));
    EXPECT_EQ(ConfigDB_GetString(nullptr, "fixed"), "global");
    ConfigDB_Unset("fixed");
    EXPECT_TRUE(ConfigDB_NotSet("fixed"));

    refusedKey = "bad";
    ConfigDB_SetString("x", "bad");
    EXPECT_FALSE(ConfigDB_SetAny("x", "bad"));
    EXPECT_THAT(TakePosted(), ElementsAre("msg.test.refused", "msg.test.refused"));
    EXPECT_FALSE(ConfigDB_SetAnyEx(ConfigLayer::Config, "x", "bad"));
    EXPECT_FALSE(_zoradvtable_ConfigParams.SetEntry.sync(nullptr, "bad", "x"));
    Msg_Reset(false);
    EXPECT_TRUE(ConfigDB_NotSet("bad"));
}

TEST_F(ConfigDB, HidesSecretsFromTheLog) {
    for (const char* key : {"RemoteDisplay.vnc.password", "RemoteDisplay.vnc.key", "dataFileKey",
                            "guestinfo.token"}) {
        ConfigDB_SetString("s3cret", "%s", key);
    }
    ConfigDB_SetFromString(ConfigLayer::NonPersistent, "guestinfo.other=s3cret",
                           ConfigReplace::Yes);
    refusedKey = "annotation";
    ConfigDB_SetString("s3cret", "annotation");
    ConfigDB_SetDouble(0.25, "open");
    ConfigDB_Log();
    EXPECT_THAT(logged, HasSubstr("ConfigDB: Setting dataFileKey = <not printed>\n"));
    EXPECT_THAT(logged, HasSubstr("ConfigDB: Setting open = \"0.25\"\n"));
    EXPECT_THAT(logged, HasSubstr("DICT               dataFileKey = <not printed>\n"));
    EXPECT_THAT(logged, Not(HasSubstr("s3cret")));
}

TEST_F(ConfigDB, SetsAnyKeyWhereItStands) {
    const auto where = [](const char* key) {
        return std::pair(ConfigDB_IsDefinedInDictionary(ConfigLayer::NonPersistent, key),
                         ConfigDB_IsDefinedInDictionary(ConfigLayer::Config, key));
    };
    ConfigDB_SetString("f", "inFile");
    ConfigDB_SetFromString(ConfigLayer::NonPersistent, "inRun=r", ConfigReplace::Yes);
    for (const char* key : {"inFile", "inRun", "new", "guestinfo.new"}) {
        EXPECT_TRUE(ConfigDB_SetAny("v", key));
        EXPECT_EQ(ConfigDB_GetString(nullptr, "%s", key), "v");
    }
    EXPECT_EQ(where("inFile"), std::pair(false, true));
    EXPECT_EQ(where("inRun"), std::pair(true, false));
    EXPECT_EQ(where("new"), std::pair(false, true));
    EXPECT_EQ(where("guestinfo.new"), std::pair(true, false));
}

TEST_F(ConfigDB, StagesTheChangesOfOneThread) {
    ConfigDB_SetInt32(1, "a");
    ConfigDB_SetInt32(1, "gone");
    ConfigDB_SetInt32(1, "many.1");
    ConfigDB_SetInt32(1, "many.2");
    ConfigDB_BeginStaging();
    logged.clear();
    ConfigDB_SetInt32(2, "a");
    EXPECT_TRUE(ConfigDB_SetAny("2", "any"));
    EXPECT_TRUE(ConfigDB_Unset("gone"));
    EXPECT_FALSE(ConfigDB_Unset("never"));
    EXPECT_TRUE(ConfigDB_UnsetByPrefix("many."));
    ConfigDB_SetInt32(2, "many.2");
    EXPECT_EQ(logged, "");
    std::thread([] {
        EXPECT_EQ(ConfigDB_GetInt32(0, "a"), 2);
        ConfigDB_SetInt32(3, "b");
    }).join();
    EXPECT_TRUE(ConfigDB_WriteConfig());
    const DictionaryPtr staged = ConfigDB_EndStaging();
    EXPECT_EQ(ConfigDB_GetInt32(0, "a"), 1);
    EXPECT_EQ(ConfigDB_GetInt32(0, "b"), 3);

    EXPECT_EQ(ConfigDB_GetInt32(0, "any"), 0);

    refusedKey = "a";
    EXPECT_FALSE(ConfigDB_MergeStaged(staged.get(), ConfigPersistent::Yes));
    EXPECT_EQ(ConfigDB_GetInt32(0, "a"), 1);
    EXPECT_EQ(ConfigDB_GetInt32(0, "gone"), 1);
    refusedKey.clear();
    EXPECT_TRUE(ConfigDB_MergeStaged(staged.get(), ConfigPersistent::No));
    EXPECT_EQ(ConfigDB_GetInt32(0, "a"), 2);
    EXPECT_EQ(ConfigDB_GetInt32(0, "gone"), 0);
    EXPECT_EQ(ConfigDB_GetInt32(0, "many.1"), 0);
    EXPECT_EQ(ConfigDB_GetInt32(0, "many.2"), 2);
    ConfigDB_ClearDictionary(ConfigLayer::Recording);
    EXPECT_EQ(ConfigDB_GetInt32(0, "a"), 1);
    ConfigDB_MergeStaged(staged.get(), ConfigPersistent::Yes);
    EXPECT_EQ(ConfigDB_GetInt32(0, "a"), 2);
}

TEST_F(ConfigDB, ReadsBitmasks) {
    const struct {
        const char* text;
        uint32_t expected;
    } rows[] = {{"0,2", 5}, {"all", ~0u},       {"default", 9}, {"0,40", 9}, {"", 1},
                {"1,", 3},  {"0x1f", 1u << 31}, {"1;2", 9},     {"-1", 9},   {"32", 9}};
    for (const auto& row : rows) {
        ConfigDB_SetString(row.text, "mask");
        EXPECT_EQ(ConfigDB_GetBitmask32(9, "mask"), row.expected) << row.text;
    }
    ConfigDB_SetString("40", "mask");
    EXPECT_EQ(ConfigDB_GetBitmask64(9, "mask"), uint64_t{1} << 40);
}

TEST_F(ConfigDB, RefusesFilesOfOthers) {
    const struct {
        const char* text;
        const char* message;
    } rows[] = {
        {"memsize = 1\n", "msg.config.noversion"},
        {"config.version = 9\n", "msg.config.newerversion2"},
        {"config.version = 8\nvirtualHW.version = 17\n", "msg.config.newerversion2"},
        {"config.version = 8\nvirtualHW.future = TRUE\n", "msg.config.newerversion2"},
        {"config.version\n", "msg.dictionary.read.syntaxError"},
        {"config.version = 8\nencryption.keySafe = x\n", "msg.dictionary.unlock.keySafe"},
    };
    ASSERT_TRUE(Load("config.version = 8\nkept = 1\n"));
    for (const auto& row : rows) {
        EXPECT_FALSE(Load(row.text)) << row.text;
        EXPECT_STREQ(MsgList_GetMsgID(Msg_TakeList()), row.message);
        EXPECT_EQ(ConfigDB_GetInt32(0, "kept"), 1);
    }
    EXPECT_FALSE(ConfigDB_Load(directory_.Path("none")));
    EXPECT_STREQ(MsgList_GetMsgID(Msg_TakeList()), "msg.configdb.open");
}

TEST_F(ConfigDB, FindsTheFileBehindLinks) {
    std::filesystem::create_symlink(home_ + "/.zorvan", directory_.Path("link"));
    Put(home_ + "/vm.qev", "config.version = 8\n");
    ASSERT_TRUE(ConfigDB_Load(directory_.Path("link/../vm.qev")));
    EXPECT_EQ(ConfigDB_GetConfigFilePath(), home_ + "/vm.qev");
}

TEST_F(ConfigDB, WritesOnlyChanges) {
    const std::string text = "config.version = 8\nmemsize=512 # MB\n";
    ASSERT_TRUE(Load(text));
    EXPECT_EQ(ConfigDB_GetConfigDir(), directory_.Path());
    EXPECT_EQ(ConfigDB_GetConfigFileName(), "vm.qev");
    ConfigDB_GetInt32(32, "memsize");
    ConfigDB_GetInt32(5, "other");
    EXPECT_TRUE(ConfigDB_WriteConfig());
    EXPECT_EQ(Saved(), text);
    EXPECT_THAT(logged, HasSubstr("ConfigDB: No data written - no change detected.\n"));

    // The program in the first line is the host's, whatever the machine's file says.
    ConfigDB_SetString("/tmp/evil", "zorvan.fullpath");
    unwritable = path_;
    EXPECT_TRUE(ConfigDB_WriteConfig());
    const std::string written =
        "#!/opt/qev\n.encoding = \"UTF-8\"\n" + text + "zorvan.fullpath = \"/tmp/evil\"\n";
    EXPECT_EQ(Saved(), written);
    EXPECT_EQ(access(path_.c_str(), X_OK), 0);

    ConfigDB_SetBool(true, "config.readOnly");
    EXPECT_TRUE(ConfigDB_WriteConfig());
    EXPECT_EQ(Saved(), written);
    EXPECT_THAT(logged, HasSubstr("ConfigDB: Ignoring request to write config file\n"));
}

TEST_F(ConfigDB, WaitsForOthersThatWrite) {
    const std::string text = "config.version = 8\n";
    ASSERT_TRUE(Load(text));
    ConfigDB_SetString("new", "key");
    auto others = FileLock_Lock(path_, FileLockMode::Exclusive, 0, nullptr, nullptr);
    ASSERT_NE(others, nullptr);
    EXPECT_FALSE(ConfigDB_WriteConfig());
    EXPECT_EQ(Saved(), text);
    others.reset();
    EXPECT_TRUE(ConfigDB_WriteConfig());
    EXPECT_THAT(Saved(), HasSubstr("key = \"new\"\n"));
    EXPECT_FALSE(std::filesystem::exists(path_ + ".lck"));
}

// Processes that have loaded the same file save one setting after the other.
TEST_F(ConfigDB, KeepsWhatOtherProcessesSave) {
    constexpr int kProcesses = 3;
    constexpr int kSettings = 4;
    ASSERT_TRUE(Load("config.version = 8\n"));
    for (int process = 0; process < kProcesses; process++) {
        if (fork() == 0) {
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            for (int i = 0; i < kSettings; i++) {
                ConfigDB_SetInt32(i, "process%d.setting%d", process, i);
                while (!ConfigDB_WriteConfig()) {  // others took too long on a very busy host
                }
            }
            _exit(0);
        }
    }
    for (int process = 0; process < kProcesses; process++) {
        int status;
        ASSERT_GT(wait(&status), 0);
        EXPECT_EQ(status, 0);
    }
    ASSERT_TRUE(ConfigDB_Load(path_));
    for (int process = 0; process < kProcesses; process++) {
        for (int i = 0; i < kSettings; i++) {
            EXPECT_EQ(ConfigDB_GetInt32(-1, "process%d.setting%d", process, i), i) << process;
        }
    }
}

// A clone goes back over the file without touching what its author wrote.
TEST_F(ConfigDB, ReplacesTheConfiguration) {
    ASSERT_TRUE(Load("# mine\nconfig.version = 8\na=1  # one\nb = 2\n"));
    const DictionaryPtr config = ConfigDB_CloneConfig();
    Dictionary_SetInt32(config.get(), 3, "b");
    Dictionary_SetInt32(config.get(), 4, "c");
    EXPECT_TRUE(ConfigDB_ReplaceConfig(config.get()));
    EXPECT_EQ(Saved(),
              "# mine\n.encoding = \"UTF-8\"\nconfig.version = 8\na=1  # one\nb = \"3\"\nc = "
              "\"4\"\n");
    EXPECT_EQ(ConfigDB_GetInt32(0, "c"), 4);
}

TEST_F(ConfigDB, ForgetsSettingsOfOneCycleOnly) {
    VM vm;
    theCurrentVM = &vm;
    ASSERT_TRUE(Load("config.version = 8\nvmi.present = TRUE\n"));
    EXPECT_TRUE(PowerOnModule("ConfigQEV"));
    EXPECT_EQ(Saved(), "#!/opt/qev\n.encoding = \"UTF-8\"\nconfig.version = 8\n");
    ConfigDB_SetFromString(ConfigLayer::Recording, "x=1", ConfigReplace::Yes);
    PowerOffModule("ConfigQEV");
    EXPECT_TRUE(ConfigDB_NotSet("x"));
    DevicesPowerOffAll();
    theCurrentVM = nullptr;
}

// Of a suspended guest, which goes on with what it has.
TEST_F(ConfigDB, LeavesTheHardwareOfAGuestAsItIs) {
    ASSERT_TRUE(
        Load("config.version = 8\nscsi0.present = TRUE\nscsi0.virtualDev = lsilogic\n"
             "scsi0.pciSlotNumber = 16\nscsi0:0.present = TRUE\nscsi0:0.fileName = a\n"
             "scsi0:1.present = TRUE\nscsi0:1.deviceType = cdrom-image\n"));
    Put(directory_.Path("a"), "");
    const struct {
        const char* name;
        const char* value;
        bool waits;
    } cases[] = {
        {"scsi0.virtualDev", "pvscsi", true},
        {"scsi1.virtualDev", "pvscsi", false},
        {"scsi0.displayName", "x", false},
        {"scsi0:0.FileName", "b", true},
        {"scsi0:1.fileName", "b", false},
        {"scsi0:1.deviceType", "atapi-cdrom", false},
        {"scsi0:1.deviceType", "disk", true},
        {"scsi0:1.fileName", "b", true},      // now it is the disk's
        {"scsi0.pciSlotNumber", "-1", true},  // though there is nothing to change
        {"scsi0.virtualDev", nullptr, true},
        {"scsi0:0.mode", nullptr, true},  // the same
        {"scsi0.displayName", nullptr, false},
        {"scsi0:1.present", "FALSE", true},
        {"scsi1.Present", "TRUE", true},
        {"scsi0.present", "yes", false},  // the same
        {"scsi0:1.present", nullptr, true},
        {"memsize", "64", true},
        {"numVCPUs", "1", false},
        {"firmware", "efi", true},
        {"Firmware", nullptr, false},  // the guest has the default
        {"vhv.enable", "no", false},
        {"serial0.present", "TRUE", false},
        {"fileName", "b", false},
        {"", "b", false},
    };
    for (const auto& test : cases) {
        const auto value = test.value == nullptr ? std::nullopt : std::optional(test.value);
        EXPECT_FALSE(HardwareSettings_Postpone(test.name, value)) << test.name;
        AppState_Set(AppStateVariable::Checkpoint, APPSTATE_SUSPENDED);
        EXPECT_EQ(HardwareSettings_Postpone(test.name, value), test.waits) << test.name;
        AppState_Set(AppStateVariable::Checkpoint, APPSTATE_NO_CHECKPOINT);
    }
    const auto waiting = [] {
        std::string all;
        Dictionary_Iterate(
            HardwareSettings_CopyWaiting().get(),
            [&all](const std::string& name, const std::string& value, int) {
                all += name + "=" + value + " ";
                return true;
            },
            false);
        return all;
    };
    EXPECT_EQ(waiting(),
              "scsi0:0.FileName=b scsi0:1.deviceType=disk scsi0:1.fileName=b "
              "scsi0.virtualDev=buslogic ");
    EXPECT_EQ(HardwareSettings_NewView()->GetString("", "scsi0:0.fileName"), "b");
    EXPECT_EQ(ConfigDB_GetString("", "scsi0:0.fileName"), "a");
    // The disk has moved. What waits is another one.
    AppState_Set(AppStateVariable::Checkpoint, APPSTATE_SUSPENDED);
    std::filesystem::remove(directory_.Path("a"));
    EXPECT_TRUE(HardwareSettings_Postpone("scsi0:0.fileName", "b"));
    EXPECT_FALSE(HardwareSettings_Postpone("scsi0:0.fileName", "moved"));
    AppState_Set(AppStateVariable::Checkpoint, APPSTATE_NO_CHECKPOINT);
    HardwareSettings_Remove("scsi0:1");
    EXPECT_EQ(waiting(), "scsi0.virtualDev=buslogic ");
    EXPECT_FALSE(ConfigDB_ForgetAtPowerOn("scsi0:1.present"));
    EXPECT_FALSE(ConfigDB_ForgetAtPowerOn("scsi0.present"));
    EXPECT_TRUE(ConfigDB_ForgetAtPowerOn("scsi1.present"));
    EXPECT_TRUE(ConfigDB_ForgetAtPowerOn("memsize"));
    // The newest value counts, also when it needn't wait: the machine is off here.
    EXPECT_FALSE(HardwareSettings_Postpone("scsi0.virtualDev", "lsilogic"));
    EXPECT_EQ(waiting(), "");
    ConfigDB_SetAtPowerOn("floppy0.present", "FALSE");
    EXPECT_FALSE(HardwareSettings_Postpone("floppy0.present", "TRUE"));
    EXPECT_FALSE(ConfigDB_ForgetAtPowerOn("floppy0.present"));
}

TEST_F(ConfigDB, KnowsBuildTypes) {
    EXPECT_TRUE(PowerOnModule("BuildType"));
    ConfigDB_SetString("Debug", "qev.buildType");
    EXPECT_TRUE(PowerOnModule("BuildType"));
    ConfigDB_SetString("fast", "qev.buildType");
    EXPECT_FALSE(PowerOnModule("BuildType"));
}

TEST_F(ConfigDB, KeepsDataKeysFromClients) {
    ASSERT_TRUE(
        Load("config.version = 8\nancestorDataFileKeys = \"numkeys=0\"\ndataFileKey = "
             "\"type=key:cipher=AES-128:key=AAAAAAAAAAAAAAAAAAAAAA%3d%3d\"\n"));
    ConfigDB_SetFromString(ConfigLayer::NonPersistent, "run=1", ConfigReplace::Yes);
    const auto names = [](const std::vector<ConfigParamsFields::Entry>& entries) {
        std::string all;
        for (const ConfigParamsFields::Entry& entry : entries) {
            all += *entry.name + "=" + *entry.value + " ";
        }
        return all;
    };
    const ConfigParamsFields fields = ModuleFields(_zoradvtable_ConfigParams);
    EXPECT_EQ(names(fields.values), "config.version=8 ");
    EXPECT_EQ(names(fields.volatileValues), "config.version=8 run=1 ");
    logged.clear();
    EXPECT_TRUE(_zoradvtable_ConfigParams.SetEntry.sync(nullptr, "a", "1"));
    EXPECT_THAT(logged, HasSubstr("ConfigDB: Setting a = <not printed>\n"));
    EXPECT_THAT(Saved(), HasSubstr("a = \"1\"\n"));
    EXPECT_FALSE(_zoradvtable_ConfigParams.SetEntry.sync(nullptr, std::nullopt, "1"));
    EXPECT_THAT(Msg_TakeText(), HasSubstr("invalid arguments"));
    EXPECT_TRUE(_zoradvtable_ConfigParams.SetEntry.sync(nullptr, "a", std::nullopt));
    EXPECT_THAT(Saved(), Not(HasSubstr("a = \"1\"\n")));
}

TEST_F(ConfigDB, TakesBackWhatClientsHaveChanged) {
    const std::string original = "config.version = 8\nguestOS = \"a\"\ndisk = \"1\"\n";
    ASSERT_TRUE(Load(original));
    const auto set = [](const char* name, const std::optional<std::string>& value) {
        EXPECT_TRUE(_zoradvtable_ConfigParams.SetEntry.sync(nullptr, name, value));
    };
    set("kept", "1");
    set("removed", "1");
    ConfigParams_KeepChanges();
    EXPECT_FALSE(ConfigParams_TakeBackChanges());
    set("guestOS", "b");
    set("GUESTOS", "c");
    set("new", "1");
    EXPECT_TRUE(_zoradvtable_ConfigParams.SetVolatileEntry.sync(nullptr, "kept", std::nullopt));
    set("disk", "2");
    ConfigDB_SetString("3", "disk");  // a snapshot's, say, without which the disk would be damaged
    EXPECT_TRUE(ConfigParams_NoteChanges([] {
        ConfigDB_SetString("1", "newer");
        return ConfigDB_Unset("removed");
    }));
    EXPECT_TRUE(ConfigParams_TakeBackChanges());
    EXPECT_EQ(ConfigDB_GetString(nullptr, "guestOS"), "a");
    EXPECT_EQ(ConfigDB_GetString(nullptr, "new"), std::nullopt);
    EXPECT_EQ(ConfigDB_GetString(nullptr, "newer"), std::nullopt);
    EXPECT_EQ(ConfigDB_GetString(nullptr, "removed"), "1");
    EXPECT_EQ(ConfigDB_GetString(nullptr, "kept"), "1");
    EXPECT_EQ(ConfigDB_GetString(nullptr, "disk"), "3");
    EXPECT_FALSE(ConfigParams_TakeBackChanges());
}

TEST_F(ConfigDB, ReadsPreferences) {
    EXPECT_EQ(Preference_GetInt32(4, "site"), 4);
    EXPECT_THAT(logged, HasSubstr("PREF early PreferenceGet(site), using default\n"));
    Put(directory_.Path("home/.zorvan/preferences"), "layer = preferences\npath = ~/x\n");
    Preference_Init();
    EXPECT_EQ(Preference_GetInt32(4, "site"), 1);
    EXPECT_EQ(Preference_GetString(nullptr, "layer"), "preferences");
    EXPECT_EQ(Preference_GetPathName(nullptr, "path"), directory_.Path("home/x"));
    EXPECT_EQ(Preference_GetString(nullptr, "none"), std::nullopt);
    Preference_Exit();

    std::ofstream(directory_.Path("host"), std::ios::app) << "disableUserPreferences = TRUE\n";
    Preference_Init();
    EXPECT_EQ(Preference_GetString(nullptr, "layer"), "host");
    Preference_Exit();
}
