/*
 * Runs the upgrade module's power-on and power-off steps, its client setters and Upgrade_DoUpgrade
 * against a machine whose configuration is given as text. The functions through which the module
 * asks about the checkpoint, the tools, a coming restart and whether an upgrade is possible are
 * defined here, and they answer from the variables at the top. A test therefore sets these
 * variables first, then configures, powers on or calls, and compares the version, the module's
 * fields and the saved file. Tables of cases share one fixture, so a row starts by configuring the
 * machine anew.
 */
#include "qev/main/config/upgrade.h"

#include "lib/moduleTable/moduleRows.h"
#include "lib/snapshot/vmEncryptor.h"
#include "lib/upgradeVM/upgradeVM.h"
#include "qev/calls/tools.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/qev.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"
#include "qev/zorad/testing/moduleFields.h"
#include "zorad/modules/Upgrade.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

CheckpointMode mode;
bool askForTools;
bool refuse;
bool toolsHaveLeft;
int resets;
// SetUp leaves this one and `answer` alone: PowerOffMachine sets this, and the test that reaches a
// question sets the other.
bool restarts;
// Index of the button that a question returns. In the upgrade's question 0 cancels and 1 goes on.
unsigned answer;

// Keeps the order of the list, which runs from the general message to its cause:
// "msg.upgrade.failed" comes first and the reason last.
std::vector<std::string> IdsOf(const MsgList& messages) {
    std::vector<std::string> ids;
    for (const MsgList_Message& message : messages.messages) {
        ids.push_back(message.id);
    }
    return ids;
}

class Upgrade : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        // Starts from the callbacks in place and replaces just the question, so the others go on
        // working.
        MsgCallbacks callbacks = Msg_GetCallbacks();
        callbacks.question = [](std::span<const std::string>, unsigned, const char*,
                                const std::string&) { return answer; };
        Msg_SetCallbacks(callbacks);
        mode = CHECKPOINT_MODE_IDLE;
        askForTools = refuse = toolsHaveLeft = false;
        resets = 0;
    }

    // The second row runs only if the first succeeded, so a refused power-on stops there.
    static bool PowerOnMachine() {
        return PowerOnModule("Upgrade") && PowerOnModule("UpgradeLate");
    }
    // As the module table and the device list do it.
    void PowerOffMachine(bool restart) {
        // Has to be set before the modules power off, because PowerCycle_IsMoreToCome answers from
        // it while they do.
        restarts = restart;
        PowerOffModule("UpgradeLate");
        PowerOff();
        // Puts a fresh VM in place, so that a test can read fields and configure again after the
        // power-off.
        theCurrentVM = new VM;
    }

    static UpgradeFields Fields() { return ModuleFields(_zoradvtable_Upgrade); }
    // A missing entry reads as 0, which no case expects as a version.
    static int32_t Version() { return ConfigDB_GetInt32(0, "virtualHW.version"); }
};

constexpr char kVersion10[] = "virtualHW.version=10\n";
// Names no version, so this schedule goes to the newest, 16 in the cases below.
constexpr char kSafe[] =
    "virtualHW.version=10\nvirtualHW.scheduledUpgrade.state=scheduled\n"
    "virtualHW.scheduledUpgrade.when=safe\n";
// Asks for 14 and not the newest, so a result of 14 proves that the schedule's own version was
// used.
constexpr char kAlways[] =
    "virtualHW.version=10\nvirtualHW.scheduledUpgrade.state=scheduled\n"
    "virtualHW.scheduledUpgrade.when=always\nvirtualHW.scheduledUpgrade.version=14\n";

}  // namespace

CheckpointMode Checkpoint_GetMode() { return mode; }
bool PowerCycle_IsMoreToCome() { return restarts; }
bool Tools_IsoImageExists() { return true; }
// Tools that have left give status 0 and a clean exit; otherwise the status is 1 and the exit
// isn't clean, as after a crash of the guest.
bool Tools_GetAppStatus(const std::string&, int* status, bool* leftCleanly) {
    *status = toolsHaveLeft ? 0 : 1;
    *leftCleanly = toolsHaveLeft;
    return true;
}
// Built on the first call and released from its owner, so the one state lives until the process
// ends. The callback offers the passphrase used by the test of the encrypted machine, and accepts
// phrase locators alone.
KeyLocatorState* ConfigDB_GetKeyLocator() {
    static KeyLocatorState* state =
        KeyLocator_Init(
            [](void*, const KeyLocator& locator, SecretText* words) {
                *words = SecretText("open");
                return KeyLocator_GetType(locator) == KeyLocatorType::Phrase;
            },
            nullptr)
            .release();
    return state;
}
// Counts the requests and reports success, since the count is above 0 after the increment.
bool QEVRequestReset() { return ++resets > 0; }
// A refusal gives a message and false. Old tools give a message but still true, so the caller has
// to look at the messages even on success. With "upgrade.noToolsVersion" set in the dictionary,
// old tools pass silently. `refuse` wins when both are set.
bool UpgradeVM_CheckUpgrade(const std::string&, Dictionary* dict, uint32_t, const KeySafeUserRing*,
                            UpgradeVMCheck, MsgList* messages) {
    if (refuse) {
        MsgList_Append(messages, "@&!*@*@(msg.test.refused)No.\n");
    } else if (askForTools && !Dictionary_GetBool(dict, false, "upgrade.noToolsVersion")) {
        MsgList_Append(messages, "@&!*@*@(msg.upgradeVM.askToolsUpgrade)Old tools.\n");
    }
    return !refuse;
}

TEST_F(Upgrade, RefusesVersionsThatAreTooOldOrTooNew) {
    const struct {
        const char* config;
        bool expected;
    } kCases[] = {
        {"", false},
        {"virtualHW.version=3", false},
        {"virtualHW.version=4", true},
        {"virtualHW.version=16", true},
    };
    // Both 4 and 16 are accepted, 3 is not, and a configuration without a version is refused as
    // well. Messages must be there exactly when the power-on fails.
    for (const auto& row : kCases) {
        Configure(row.config);
        EXPECT_EQ(PowerOnModule("Upgrade"), row.expected) << row.config;
        EXPECT_EQ(IdsOf(Msg_TakeList()).empty(), row.expected) << row.config;
    }
}

// The latest changes of such a disk are in its redo log.
TEST_F(Upgrade, ConvertsFilesOfEarlierVersions) {
    const TestDirectory directory;
    for (const char* name : {"state", "disk.redo"}) {
        std::ofstream(directory.Path(name)) << "x";
    }
    // An undoable disk ends up with the redo log as its file, and config.version goes from 7 to 8.
    // With a suspended state present nothing is converted and 7 stays. A persistent disk gets the
    // new version but keeps its file, although a redo log is named. An unknown mode fails the
    // power-on and leaves 6.
    const struct {
        const char* what;
        int32_t configVersion;
        std::string config;
        bool expected;
        int32_t versionAfter;
        std::string fileName;
    } kCases[] = {
        {"undoable", 7, "ide0:0.mode = undoable\n", true, 8, directory.Path("disk.redo")},
        {"suspended", 7,
         "ide0:0.mode = undoable\ncheckpoint.vmState = \"" + directory.Path("state") + "\"\n", true,
         7, "disk"},
        {"persistent", 7, "", true, 8, "disk"},
        {"a mode that nobody knows", 6, "ide0:0.mode = odd\n", false, 6, "disk"},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.what);
        Configure(std::string(kVersion10) +
                  "ide0:0.present = TRUE\nide0:0.fileName = disk\n"
                  "ide0:0.redo = \"" +
                  directory.Path("disk.redo") + "\"\n" + row.config);
        ConfigDB_SetInt32(row.configVersion, "config.version");
        EXPECT_EQ(PowerOnModule("Upgrade"), row.expected);
        EXPECT_EQ(IdsOf(Msg_TakeList()).empty(), row.expected);
        EXPECT_EQ(ConfigDB_GetInt32(0, "config.version"), row.versionAfter);
        EXPECT_EQ(ConfigDB_GetString("", "ide0:0.fileName"), row.fileName);
        EXPECT_THAT(SavedConfig(), HasSubstr(row.fileName));
        // Converting the file's format must not touch the virtual hardware's version, which is a
        // separate number.
        EXPECT_EQ(Version(), 10);
        PowerOff();
        theCurrentVM = new VM;
    }
}

// With config.readOnly the conversion happens in memory alone: the loaded mode becomes
// "persistent" and the version 8, while the file still says "undoable".
TEST_F(Upgrade, ConvertsWhatItMustNotWrite) {
    Configure(std::string(kVersion10) +
              "config.readOnly = TRUE\nide0:0.present = TRUE\nide0:0.fileName = disk\n"
              "ide0:0.mode = undoable\n");
    ConfigDB_SetInt32(7, "config.version");
    EXPECT_TRUE(PowerOnModule("Upgrade"));
    EXPECT_EQ(ConfigDB_GetInt32(0, "config.version"), 8);
    EXPECT_EQ(ConfigDB_GetString("", "ide0:0.mode"), "persistent");
    EXPECT_THAT(SavedConfig(), HasSubstr("undoable"));
}

TEST_F(Upgrade, UpgradesOnRequestAndClearsTheSchedule) {
    const struct {
        const char* what;
        uint32_t flags;
        int32_t target;
        bool refuse;
        bool askForTools;
        unsigned answer;
        bool expected;
        int32_t version;
        std::vector<std::string> messages;
    } kCases[] = {
        {"newest", UPGRADE_CHECK_TOOLS, 0, false, false, 0, true, 16, {}},
        {"same version", UPGRADE_CHECK_TOOLS, 10, true, false, 0, true, 10, {}},
        {"refused",
         UPGRADE_CHECK_TOOLS,
         0,
         true,
         false,
         0,
         false,
         10,
         {"msg.upgrade.failed", "msg.upgrade.unsupported", "msg.test.refused"}},
        {"old tools, user cancels",
         UPGRADE_CHECK_TOOLS,
         0,
         false,
         true,
         0,
         false,
         10,
         {"msg.upgrade.failed"}},
        {"old tools, user continues", UPGRADE_CHECK_TOOLS, 0, false, true, 1, true, 16, {}},
        {"old tools don't matter", 0, 0, false, true, 0, true, 16, {}},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.what);
        Configure(kSafe);
        refuse = row.refuse;
        askForTools = row.askForTools;
        answer = row.answer;
        // Starts as true, so the rows that expect false prove that the call writes it.
        bool cancelled = true;
        MsgList messages;
        EXPECT_EQ(Upgrade_DoUpgrade(row.flags, row.target, &cancelled, &messages), row.expected);
        // The number of messages tells the outcomes apart: none on success, one when the user
        // cancels, three on a refusal.
        EXPECT_EQ(cancelled, row.messages.size() == 1);
        EXPECT_EQ(IdsOf(messages), row.messages);
        EXPECT_EQ(Version(), row.version);
        // A failed or cancelled attempt must leave the schedule in place; success clears it, even
        // when the version was already right.
        EXPECT_EQ(Fields().scheduledUpgradeState, row.expected
                                                      ? UpgradeFields::UPGRADE_STATE_NONE
                                                      : UpgradeFields::UPGRADE_STATE_SCHEDULED);
        // The file must name version 16 exactly when the machine has it, so a failed attempt can't
        // leave a half-made upgrade on disk.
        EXPECT_EQ(SavedConfig().find("virtualHW.version = \"16\"") != std::string::npos,
                  row.version == 16);
    }
}

TEST_F(Upgrade, LeavesARunningMachineAsItIs) {
    Configure(kSafe);
    refuse = askForTools = false;
    // Set directly, without running the power-on rows, because the refusal depends on this flag.
    qevState.poweredOn = true;
    bool cancelled;
    MsgList messages;
    EXPECT_FALSE(Upgrade_DoUpgrade(0, 0, &cancelled, &messages));
    EXPECT_TRUE(Upgrade_DoUpgrade(0, Version(), &cancelled, nullptr));  // nothing to do
    // Put back before the remaining checks. The checks above are EXPECT and not ASSERT, so this
    // line is reached even if one fails.
    qevState.poweredOn = false;
    EXPECT_EQ(Version(), 10);
    EXPECT_EQ(IdsOf(messages).back(), "msg.upgrade.poweredOn");
}

TEST_F(Upgrade, KeepsAnEncryptedMachineEncrypted) {
    KeySafeUserRing users;
    // Has to be the passphrase that ConfigDB_GetKeyLocator's callback offers, or the configuration
    // couldn't be opened again.
    ASSERT_EQ(KeySafeUserRing_AddPassphrase(&users, "open", "AES-128", nullptr),
              KeySafeError::Success);
    const DictionaryPtr dict = Dictionary_Create();
    ASSERT_TRUE(Dictionary_Rekey(dict.get(), &users));
    VMEncryptorKey key;
    ASSERT_EQ(VMEncryptor_CreateDataFileKey(nullptr, &key, nullptr), VMEncryptorError::Success);
    ASSERT_EQ(VMEncryptor_SetDataFileKey(dict.get(), VMDataFileKey::Current, key),
              VMEncryptorError::Success);
    Dictionary_SetInt32(dict.get(), 10, "virtualHW.version");
    Dictionary_SetString(dict.get(), "secret", "annotation");
    std::string text;
    ASSERT_TRUE(Dictionary_WriteToBuffer(dict.get(), DictionaryEncrypt::Yes, &text));
    Configure(text);
    // The version was written into the encrypted text, so reading 10 proves that the configuration
    // was decrypted.
    ASSERT_EQ(Version(), 10);

    bool cancelled;
    EXPECT_TRUE(Upgrade_DoUpgrade(UPGRADE_CHECK_TOOLS, 0, &cancelled, nullptr));
    EXPECT_EQ(Version(), 16);
    EXPECT_EQ(ConfigDB_GetString(nullptr, "annotation"), "secret");
    // The upgrade rewrites the file, and must do so encrypted: the annotation is readable in
    // memory, but its text may not appear in the file.
    EXPECT_TRUE(ConfigDB_IsDictionaryEncrypted());
    EXPECT_THAT(SavedConfig(), HasSubstr("encryption.data"));
    EXPECT_THAT(SavedConfig(), Not(HasSubstr("secret")));
}

TEST_F(Upgrade, RunsTheScheduleAtItsMoment) {
    const struct {
        const char* what;
        const char* config;
        bool softPowerOff;
        bool restart;
        CheckpointMode mode;
        int32_t version;
    } kCases[] = {
        {"hard power-off", kSafe, false, false, CHECKPOINT_MODE_IDLE, 10},
        {"soft power-off", kSafe, true, false, CHECKPOINT_MODE_IDLE, 16},
        {"a reset isn't safe", kSafe, true, true, CHECKPOINT_MODE_IDLE, 10},
        {"suspended", kSafe, true, false, CHECKPOINT_MODE_SAVING, 10},
        {"nothing scheduled", kVersion10, true, false, CHECKPOINT_MODE_IDLE, 10},
        {"a restored machine waits for its power-off", kAlways, false, false,
         CHECKPOINT_MODE_RESTORING, 10},
        {"always", kAlways, false, true, CHECKPOINT_MODE_IDLE, 14},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.what);
        Configure(row.config);
        mode = row.mode;
        ASSERT_TRUE(PowerOnMachine());
        // Set after the power-on and just before the power-off, whose kind it describes.
        ConfigDB_SetBool(row.softPowerOff, "softPowerOff");
        PowerOffMachine(row.restart);
        EXPECT_EQ(Version(), row.version);
        // Only rows whose upgrade ran. A schedule that was carried out ends as DONE, where an
        // upgrade on request ends as NONE, and its "when" leaves the file.
        if (row.version > 10) {
            EXPECT_EQ(Fields().scheduledUpgradeState, UpgradeFields::UPGRADE_STATE_DONE);
            EXPECT_EQ(Fields().scheduledUpgradeWhen, UpgradeFields::UPGRADE_WHEN_NEVER);
            EXPECT_THAT(SavedConfig(), Not(HasSubstr("scheduledUpgrade.when")));
        }
    }
}

// An "always" schedule runs at power-on, and nobody can be asked about old tools then, so it
// fails. The machine still powers on with version 10, and the reason is kept for clients while the
// wanted version, 14, is dropped.
TEST_F(Upgrade, KeepsTheReasonOfAFailedSchedule) {
    Configure(kAlways);
    askForTools = true;
    ASSERT_TRUE(PowerOnMachine());
    const UpgradeFields fields = Fields();
    EXPECT_EQ(fields.scheduledUpgradeState, UpgradeFields::UPGRADE_STATE_FAILED);
    EXPECT_EQ(fields.scheduledUpgradeVersion, 0);
    EXPECT_THAT(fields.scheduledUpgradeReason.value_or(""),
                HasSubstr("not running the latest version of Zorvan Tools"));
    EXPECT_EQ(Version(), 10);
}

TEST_F(Upgrade, TurnsAGuestsRebootIntoAPowerCycle) {
    Configure(kSafe);
    ASSERT_TRUE(PowerOnMachine());
    EXPECT_TRUE(Upgrade_IsPending());
    // Runs the timers too, so that work put off to a timer is done before the checks.
    const auto reboot = [] {
        Upgrade_GuestReboot();
        RunTimers();
    };
    reboot();
    EXPECT_EQ(resets, 0);  // the guest crashed: its tools didn't leave
    toolsHaveLeft = true;
    reboot();
    EXPECT_EQ(resets, 1);
    // The restart that the reset asked for. A "safe" schedule runs in it, unlike in a plain reset,
    // because the guest's tools left first.
    PowerOffMachine(true);
    EXPECT_EQ(Version(), 16);
    EXPECT_FALSE(Upgrade_IsPending());

    Configure(kSafe);
    ASSERT_TRUE(PowerOnMachine());
    reboot();
    // The first reboot asks for a reset, bringing the count to 2. The second finds the upgrade
    // still undone and gives up: no third reset, and the schedule is marked as failed.
    reboot();  // the power cycle didn't happen
    EXPECT_EQ(resets, 2);
    EXPECT_EQ(Fields().scheduledUpgradeState, UpgradeFields::UPGRADE_STATE_FAILED);
    EXPECT_THAT(Fields().scheduledUpgradeReason.value_or(""), HasSubstr("could not be initiated"));
}

TEST_F(Upgrade, TakesASchedule) {
    Configure(kVersion10);
    // The setters get a null device and work on a machine that isn't powered on.
    const ZoradVTable_Upgrade& module = _zoradvtable_Upgrade;
    // 17 is above the newest version, 16, and is refused with a message.
    EXPECT_FALSE(module.SetScheduledUpgradeVersion.sync(nullptr, 17));
    EXPECT_THAT(IdsOf(Msg_TakeList()), ElementsAre("msg.upgrade.invalidUpgradeVersion"));
    EXPECT_TRUE(module.SetScheduledUpgradeVersion.sync(nullptr, 12));
    EXPECT_TRUE(
        module.SetScheduledUpgradeState.sync(nullptr, UpgradeFields::UPGRADE_STATE_SCHEDULED));
    EXPECT_TRUE(module.SetScheduledUpgradeWhen.sync(nullptr, UpgradeFields::UPGRADE_WHEN_ALWAYS));
    EXPECT_THAT(SavedConfig(), HasSubstr("virtualHW.scheduledUpgrade.state = \"scheduled\""));
    EXPECT_EQ(Fields().scheduledUpgradeVersion, 12);
    // 0 stands for the newest version and is kept by removing the entry.
    EXPECT_TRUE(module.SetScheduledUpgradeVersion.sync(nullptr, 0));
    EXPECT_THAT(SavedConfig(), Not(HasSubstr("scheduledUpgrade.version")));
}
