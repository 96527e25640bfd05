// Powering on and hot-plugging adapters of a few pretended device modules; the chipset, the guest
// system's preference and the suspend are this file's.
#include "qev/main/device/devicePowerOn.h"

#include "lib/adapterTable/adapterRows.h"
#include "qev/calls/chipset.h"
#include "qev/calls/disk.h"
#include "qev/calls/pci.h"
#include "qev/checkpoint/migrate.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/appState.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/powerCycle.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"
#include "qev/operations/operations.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

std::vector<std::string> created;
uint32_t chipset;
int preference;  // of ethernet0 for the primary bus
bool suspendStarts;
CheckpointDoneFn suspendDone;
FSRDoneFn handOverDone;
bool ejectable;
bool restarts = false;  // the machine

constexpr DeviceOps kOps = {.powerOff = Device_DefaultPowerOff};

bool Create(const std::string& name, int, Device** device) {
    created.push_back(name);
    *device = new Device(name, &kOps);
    Device_Register(*device);
    return true;
}
bool Init() { return true; }
bool CreateNothing(const std::string&, int, Device**) { return true; }
bool CreateChild(const std::string& name, int, Device* parent, Device** device) {
    EXPECT_EQ(name.find(parent->name), 0U);
    return Create(name, 0, device);
}

class DevicePowerOn : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        chipset = CHIPSET_HOTPLUG | CHIPSET_DEVICE_HOTPLUG;
        preference = 1;
        suspendStarts = true;
        ejectable = true;
        suspendDone = nullptr;
        handOverDone = nullptr;
    }
    void TearDown() override {
        Machine::TearDown();
        created.clear();
        answers.clear();
    }

    static bool PowerOn() { return PowerOnModule("DevicePowerOn"); }
    // Suspended and resumed: what is queued is done by the new power-on.
    void Resume() {
        restarts = true;
        PowerOff();
        restarts = false;
        theCurrentVM = new VM;
        created.clear();
        ASSERT_TRUE(PowerOn());
        Devices_PostPowerOn();
        RunTimers();
    }
    static int Slot(const char* name) { return ConfigDB_GetInt32(-1, "%s.pciSlotNumber", name); }

    static int HotAdd(const char* name, bool clean = false, const char* type = nullptr) {
        DictionaryPtr settings = Dictionary_Create();
        if (type != nullptr) {
            Dictionary_SetText(settings.get(), type, "%s.virtualDev", name);
        }
        Devices_HotAdd(name, std::move(settings), clean, Answer, nullptr);
        return TakeAnswer();
    }
    static int HotRemove(const char* name) {
        Devices_HotRemove(name, Answer, nullptr);
        return TakeAnswer();
    }
    static void Answer(void*, int status, const MsgList& messages) {
        answers.push_back(status);
        numMessages = messages.messages.size();
    }
    static int TakeAnswer() {
        EXPECT_EQ(answers.size(), 1U);
        return std::exchange(answers, {}).back();
    }
    static inline std::vector<int> answers;
    static inline size_t numMessages;  // of the last one
};

const std::string kBridges =
    "virtualHW.version = 16\npciBridge0.present = TRUE\npciBridge4.present = TRUE\n"
    "pciBridge4.virtualDev = pcieRootPort\npciBridge4.functions = 12\n";

}  // namespace

ADAPTER_TYPE_FUNCTIONS(pciBridge, pciBridge, Create, nullptr);
ADAPTER_TYPE_FUNCTIONS(pciBridge, pcieRootPort, Create, nullptr);
ADAPTER_CLASS_FUNCTIONS(ide, Init, CreateNothing, CreateChild);
ADAPTER_CLASS_FUNCTIONS(svga, nullptr, CreateNothing, nullptr);
ADAPTER_TYPE_FUNCTIONS(scsi, lsilogic, Create, CreateChild);
ADAPTER_TYPE_FUNCTIONS(scsi, pvscsi, Create, CreateChild);
ADAPTER_TYPE_FUNCTIONS(ethernet, vlance, Create, nullptr);
ADAPTER_TYPE_FUNCTIONS(ethernet, e1000, Create, nullptr);
ADAPTER_TYPE_FUNCTIONS(ethernet, vorivi3, Create, nullptr);

bool PowerCycle_IsRestarting() { return restarts; }
uint32_t Chipset_GetVersion() { return chipset; }
int32_t GuestOS_ConfigGetInt32(const std::string&) { return preference; }
int Disk_GetMaxTargetsOnAdapter(int) { return 16; }
bool PCI_SendHotPlugEvent(bool, Device*) { return ejectable; }
bool Checkpoint_SuspendResume(CheckpointDoneFn done, void*) {
    suspendDone = done;
    return suspendStarts;
}
bool FSR_Start(FSRDoneFn done, void*) {
    handOverDone = done;
    return true;
}
bool Migrate_IsSource() { return Checkpoint_IsSaving(); }
bool Migrate_IsDestination() { return Checkpoint_IsRestoring(); }

TEST_F(DevicePowerOn, GivesEveryAdapterASlotAndKeepsIt) {
    Configure(kBridges +
              "scsi0.present = TRUE\nscsi0.virtualDev = lsilogic\nscsi0:3.present = TRUE\n"
              "scsi1.present = TRUE\nscsi1.virtualDev = pvscsi\n"
              "ethernet0.present = TRUE\nethernet0.virtualDev = e1000\n"
              "ethernet1.present = TRUE\nethernet1.pciSlotNumber = 33\n"
              "ethernet2.present = TRUE\nethernet2.pciSlotNumber = 33\n"
              "ethernet3.pciSlotNumber = 40\n");
    ASSERT_TRUE(PowerOn());
    EXPECT_THAT(created, ElementsAre("pciBridge0", "pciBridge4", "scsi0", "scsi0:3", "scsi1",
                                     "ethernet0", "ethernet1", "ethernet2"));
    EXPECT_EQ(Device_Lookup("ethernet2")->instance, 2);
    const struct {
        const char* name;
        int slot;
    } slots[] = {
        {"pciBridge0", 17}, {"pciBridge4", 21}, {"scsi0", 16},     {"scsi1", 160},
        {"ethernet0", 32},  {"ethernet1", 33},  {"ethernet2", 34}, {"ethernet3", -1},
    };
    for (const auto& row : slots) {
        EXPECT_EQ(Slot(row.name), row.slot) << row.name;
    }
    const std::string saved = SavedConfig();
    EXPECT_THAT(saved, HasSubstr("ethernet2.pciSlotNumber = \"34\""));

    // Nothing moves when an earlier adapter goes, nor is the file written again.
    ConfigDB_SetBool(false, "ethernet0.present");
    Resume();
    for (const auto& row : slots) {
        EXPECT_EQ(Slot(row.name), std::string(row.name) == "ethernet0" ? -1 : row.slot);
    }
    const std::string before = SavedConfig();
    Resume();
    EXPECT_EQ(SavedConfig(), before);
}

TEST_F(DevicePowerOn, RefusesWhatTheMachineCannotHave) {
    const struct {
        const char* config;
        int preference;
        const char* posted;  // null: powers on
    } cases[] = {
        {"ethernet0.present = TRUE", 1, nullptr},  // on the primary bus, without bridges
        {"ethernet0.present = TRUE", 0, "msg.devicePowerOn.outOfSlots"},
        {"ethernet0.present = TRUE", 3, nullptr},
        {"ethernet0.present = TRUE\nethernet1.present = TRUE\nethernet1.pciSlotNumber = 18\n"
         "ethernet2.present = TRUE\nethernet2.pciSlotNumber = 19\nethernet3.present = TRUE\n"
         "ethernet3.pciSlotNumber = 20",
         3, "msg.devicePowerOn.outOfSlots"},
        {"scsi0.present = TRUE\nscsi0.virtualDev = foo", 1, "msg.devicePowerOn.invalidDT"},
        {"pciBridge0.present = TRUE\npciBridge0.virtualDev = foo", 1,
         "msg.devicePowerOn.invalidBridgeDT"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.config);
        Configure(std::string("virtualHW.version = 16\n") + row.config + "\n");
        preference = row.preference;
        EXPECT_EQ(PowerOn(), row.posted == nullptr);
        if (row.posted != nullptr) {
            EXPECT_THAT(TakePosted(), ElementsAre(row.posted));
        }
        PowerOff();
        theCurrentVM = new VM;
    }
}

// Old machines get their slots anew each time, and their adapters type by type.
// Slot 21 of the primary bus is what an earlier start without a root port had saved.
TEST_F(DevicePowerOn, GivesAnExpressAdapterARootPort) {
    Configure(
        "virtualHW.version = 16\npciBridge0.present = TRUE\nethernet0.present = TRUE\n"
        "ethernet0.virtualDev = vorivi3\nethernet0.pciSlotNumber = 21\n");
    ASSERT_TRUE(PowerOn());
    EXPECT_THAT(created, ElementsAre("pciBridge0", "pciBridge4", "ethernet0"));
    EXPECT_EQ(Slot("ethernet0"), 160);
    EXPECT_THAT(SavedConfig(), HasSubstr("pciBridge4.virtualDev = \"pcieRootPort\""));
}

TEST_F(DevicePowerOn, ASavedMachineKeepsTheTypesOfItsAdapters) {
    Configure(kBridges + "ethernet0.present = TRUE\nethernet0.virtualDev = e1000\n");
    ASSERT_TRUE(PowerOn());
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("AdapterTypes"), CHECKPOINT_DONE);
    Resume();
    EXPECT_EQ(checkpoint.Restore("AdapterTypes"), CHECKPOINT_DONE);
    ConfigDB_SetString("vlance", "ethernet0.virtualDev");
    Resume();
    EXPECT_EQ(checkpoint.Restore("AdapterTypes"), CHECKPOINT_FAILED);
    EXPECT_THAT(Msg_TakeText(), HasSubstr("\"ethernet0\" was of the type \"e1000\""));
    EXPECT_EQ(TestCheckpoint().Restore("AdapterTypes"), CHECKPOINT_DONE);  // of an older version
}

TEST_F(DevicePowerOn, OldMachinesKeepNoSlots) {
    Configure(
        "virtualHW.version = 4\nethernet0.present = TRUE\nethernet0.virtualDev = e1000\n"
        "ethernet1.present = TRUE\nethernet1.pciSlotNumber = 17\nscsi0.present = TRUE\n"
        "scsi0.virtualDev = foo\nscsi1.present = TRUE\nscsi1.virtualDev = pvscsi\n"
        "nvme0.present = TRUE\n");
    chipset = 0;
    ASSERT_TRUE(PowerOn());
    EXPECT_THAT(TakePosted(), ElementsAre("msg.devicePowerOn.tooNew", "msg.devicePowerOn.tooNew",
                                          "msg.devicePowerOn.leftOut"));
    EXPECT_THAT(created, ElementsAre("ethernet1", "ethernet0"));
    EXPECT_THAT(SavedConfig(), Not(HasSubstr("pciSlotNumber")));
    EXPECT_THAT(TakeLog(), HasSubstr("Adapter scsi0 was not created - unknown virtual device"));
}

TEST(AdapterNames, Parse) {
    const struct {
        const char* name;
        const char* row;  // null: no adapter
        int instance;
    } cases[] = {
        {"svga", "svga", 0},
        {"SCSI3", "scsi", 3},
        {"scsi", "scsi", 0},
        {"usb_xhci", "usb_xhci", 0},
        {"hpet0", "hpet0", 0},
        {"scsi99", "scsi", 99},
        {"7", nullptr, 0},
        {"", nullptr, 0},
        {"scsi0:1", nullptr, 0},
        {"serial0", nullptr, 0},
        {"scsi99999999999", nullptr, 0},
    };
    for (const auto& row : cases) {
        const AdapterClass* found;
        int instance;
        ASSERT_EQ(Devices_ParseAdapterName(row.name, &found, &instance), row.row != nullptr)
            << row.name;
        if (row.row != nullptr) {
            EXPECT_STREQ(found->name, row.row);
            EXPECT_EQ(instance, row.instance) << row.name;
        }
    }
}

TEST_F(DevicePowerOn, AddsAdaptersWithOneSuspend) {
    Configure(kBridges + "ethernet1.left = over\n");
    ASSERT_TRUE(PowerOn());
    EXPECT_EQ(HotAdd("ethernet1", true, "e1000"), HOTPLUG_DONE);
    EXPECT_EQ(HotAdd("scsi0", false, "pvscsi"), HOTPLUG_DONE);
    EXPECT_TRUE(Devices_IsHotAddQueued("SCSI0"));
    EXPECT_EQ(Slot("ethernet1"), 32);
    EXPECT_EQ(Slot("scsi0"), 160);
    EXPECT_THAT(SavedConfig(), Not(HasSubstr("left")));
    EXPECT_THAT(RunTimers(), ElementsAre(1'000'000));
    Resume();
    EXPECT_THAT(created, ElementsAre("pciBridge0", "pciBridge4", "scsi0", "ethernet1"));
    EXPECT_FALSE(Devices_IsHotAddQueued("scsi0"));
    EXPECT_THAT(TakePosted(), IsEmpty());
}

TEST_F(DevicePowerOn, SuspendsOnceForAddsThatHaveWaited) {
    Configure(kBridges);
    ASSERT_TRUE(PowerOn());
    OperationTicket take = Operations_Enter({.operation = Operation::Take});
    for (const char* name : {"ethernet1", "ethernet2"}) {
        EXPECT_EQ(HotAdd(name), HOTPLUG_DONE);
        RunTimers();
    }
    EXPECT_EQ(suspendDone, nullptr);
    take = {};
    RunTimers();
    EXPECT_NE(std::exchange(suspendDone, nullptr), nullptr);
    Resume();
    RunTimers();
    EXPECT_EQ(suspendDone, nullptr);
}

TEST_F(DevicePowerOn, GivesUpAfterSomeTries) {
    Configure(kBridges);
    ASSERT_TRUE(PowerOn());
    suspendStarts = false;
    EXPECT_EQ(HotAdd("ethernet1"), HOTPLUG_DONE);
    std::vector<int64_t> delays;
    for (auto more = RunTimers(); !more.empty(); more = RunTimers()) {
        delays.insert(delays.end(), more.begin(), more.end());
    }
    EXPECT_THAT(delays,
                ElementsAre(1'000'000, 2'000'000, 2'000'000, 2'000'000, 2'000'000, 2'000'000));
    EXPECT_THAT(TakePosted(),
                ElementsAre("msg.devices.hotplug.cannotStart", "msg.devices.hotadd.failed",
                            "msg.devices.hotplug.failed"));
    EXPECT_FALSE(Devices_IsInstancePresent("ethernet", 1));
    EXPECT_EQ(Slot("ethernet1"), -1);
}

TEST_F(DevicePowerOn, RefusesHotPlugRequests) {
    Configure(kBridges + "scsi0.present = TRUE\nscsi0.virtualDev = pvscsi\n");
    ASSERT_TRUE(PowerOn());
    const struct {
        const char* name;
        const char* type;
        int add;
        int remove;
    } cases[] = {
        {"", nullptr, HOTPLUG_NO_NAME, HOTPLUG_NO_NAME},
        {"config", nullptr, HOTPLUG_UNKNOWN_DEVICE, HOTPLUG_UNKNOWN_DEVICE},
        {"ethernet10", nullptr, HOTPLUG_INVALID, HOTPLUG_UNKNOWN_DEVICE},
        {"scsi0", nullptr, HOTPLUG_FAILED, HOTPLUG_DONE},
        {"scsi1", "foo", HOTPLUG_FAILED, HOTPLUG_FAILED},
        {"ide1", nullptr, HOTPLUG_FAILED, HOTPLUG_INVALID},
        {"usb", nullptr, HOTPLUG_FAILED, HOTPLUG_FAILED},  // not built
        {"sound", "es1371", HOTPLUG_FAILED, HOTPLUG_FAILED},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        EXPECT_EQ(HotRemove(row.name), row.remove);
        EXPECT_EQ(numMessages, row.remove == HOTPLUG_DONE ? 0U : 2U) << "without a reason";
        EXPECT_EQ(HotAdd(row.name, true, row.type), row.add);
        EXPECT_EQ(numMessages, 2U) << "without a reason";
    }
    EXPECT_THAT(SavedConfig(), HasSubstr("config.version"));
    ejectable = false;
    EXPECT_EQ(HotRemove("scsi0"), HOTPLUG_FAILED);
    chipset = CHIPSET_HOTPLUG;
    EXPECT_EQ(HotAdd("scsi1"), HOTPLUG_DISABLED);
    EXPECT_EQ(HotRemove("scsi0"), HOTPLUG_DISABLED);
}

TEST_F(DevicePowerOn, CommitsOrRollsBackBatches) {
    Configure(kBridges);
    ASSERT_TRUE(PowerOn());
    EXPECT_EQ(Devices_HotPlugBeginBatch(3), HOTPLUG_INVALID);
    EXPECT_EQ(Devices_HotPlugBeginBatch(HOTPLUG_BATCH_RUN), HOTPLUG_DONE);
    EXPECT_EQ(Devices_HotPlugBeginBatch(HOTPLUG_BATCH_RUN), HOTPLUG_BUSY);
    static int status;
    Devices_QueueHotPlugAction(
        "a", true, [](void*, int result) { status = result; }, nullptr);
    EXPECT_THAT(RunTimers(), IsEmpty());
    Devices_HotPlugCommitBatch(false, Answer, nullptr);
    EXPECT_EQ(TakeAnswer(), HOTPLUG_DONE);
    EXPECT_EQ(status, HOTPLUG_ROLLED_BACK);
    Devices_HotPlugCommitBatch(true, Answer, nullptr);
    EXPECT_EQ(TakeAnswer(), HOTPLUG_NO_BATCH);

    ASSERT_EQ(Devices_HotPlugBeginBatch(HOTPLUG_BATCH_RUN), HOTPLUG_DONE);
    EXPECT_EQ(HotAdd("ethernet1"), HOTPLUG_DONE);
    int batch;
    Devices_HotPlugCommitBatch(true, Answer, &batch);
    EXPECT_TRUE(Devices_IsBatchSuspend(&batch));
    EXPECT_THAT(answers, IsEmpty());
    suspendDone(nullptr, 1);
    EXPECT_EQ(TakeAnswer(), HOTPLUG_FAILED);
    EXPECT_FALSE(Devices_IsInstancePresent("ethernet", 1));

    // The machine powers off before the end of a batch.
    ASSERT_EQ(Devices_HotPlugBeginBatch(HOTPLUG_BATCH_RUN), HOTPLUG_DONE);
    Devices_QueueHotPlugAction(
        "a", true, [](void*, int result) { status = result; }, nullptr);
    PowerOff();
    EXPECT_EQ(status, HOTPLUG_FAILED);

    // No batch outlives its machine.
    theCurrentVM = new VM;
    ASSERT_TRUE(PowerOn());
    ASSERT_EQ(Devices_HotPlugBeginBatch(HOTPLUG_BATCH_RUN), HOTPLUG_DONE);
    Resume();
    EXPECT_EQ(Devices_HotPlugBeginBatch(HOTPLUG_BATCH_RUN), HOTPLUG_DONE);
}

// Another process takes the machine over: it must know the configuration as it is in the end.
TEST_F(DevicePowerOn, HandsOverOnlyWhatTheOtherProcessKnows) {
    Configure(kBridges + "hotplug.fsr = TRUE\n");
    ASSERT_TRUE(PowerOn());
    TestCheckpoint checkpoint;
    EXPECT_EQ(HotAdd("ethernet1"), HOTPLUG_DONE);
    RunTimers();
    ASSERT_NE(handOverDone, nullptr);
    EXPECT_EQ(HotAdd("ethernet2"), HOTPLUG_DONE);
    EXPECT_EQ(checkpoint.Save("DevicesPowerOn"), CHECKPOINT_DONE);
    EXPECT_TRUE(checkpoint.Get<bool>("configModified"));
    EXPECT_EQ(checkpoint.Restore("DevicesPowerOn"), CHECKPOINT_FAILED);
    EXPECT_THAT(TakePosted(), ElementsAre("msg.devices.hotplugDuringMigration"));
    handOverDone(nullptr, 1, {});
    EXPECT_THAT(RunTimers(), ElementsAre(5'000'000));

    EXPECT_EQ(checkpoint.Save("DevicesPowerOn"), CHECKPOINT_DONE);
    EXPECT_FALSE(checkpoint.Get<bool>("configModified"));
    // Too late for this one.
    EXPECT_EQ(HotAdd("ethernet3"), HOTPLUG_DONE);
    EXPECT_FALSE(Devices_IsInstancePresent("ethernet", 3));
    EXPECT_THAT(TakePosted(),
                ElementsAre("msg.devices.hotadd.failed", "msg.devices.hotplug.failed"));
    handOverDone(nullptr, 0, {});
    AppState_Set(AppStateVariable::Checkpoint, APPSTATE_HANDED_OVER);
    PowerOff();
    EXPECT_FALSE(Devices_IsHotAddQueued("ethernet1"));
    AppState_Set(AppStateVariable::Checkpoint, APPSTATE_NO_CHECKPOINT);
}
