// What the firmware's ACPI code is told of memory, processors, buttons, batteries and the machine's
// generation.
#include <fcntl.h>
#include <gmock/gmock.h>

#include <cerrno>

#include "devices/chipset/chipset.h"
#include "devices/chipset/chipsetManagement.h"
#include "devices/chipset/memoryHotplug.h"
#include "devices/hotplug/hotButton.h"
#include "devices/hotplug/vcpuHotPlug.h"
#include "devices/hotplug/vmGenCtr.h"
#include "devices/pci/testing/pciGuest.h"
#include "lib/hostPower/battery.h"
#include "lib/string/str.h"
#include "qev/calls/mainMem.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/operations/operations.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/memory/numa.h"
#include "vmcore/sharedState.h"

using pciGuest::kExtCfg;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

int numNodes = 1;
struct Action {
    std::string text;
    HotPlugActionDoneFn done;
    void* data;
};
std::vector<Action> actions;
BatteryStatus batteryStatus;
BatteryChange batteryChange;

}  // namespace

// Keeps the machines' gigabytes from being real.
int fallocate(int, int, off_t, off_t) {
    errno = EOPNOTSUPP;
    return -1;
}

int NUMA_GetNumNodes() { return numNodes; }
uint8_t NUMA_GetNodeOfVCPU(int vcpu) { return static_cast<uint8_t>(vcpu % numNodes); }
NumVCPUsCheckResult NumVCPUsCheck(int count, int*) {
    return count < 1 ? NumVCPUsCheckResult::None : NumVCPUsCheckResult::Fine;
}
void Devices_QueueHotPlugAction(const std::string& name, bool add, HotPlugActionDoneFn done,
                                void* data) {
    actions.push_back({(add ? "+" : "-") + name, done, data});
}
bool Devices_IsHotAddQueued(const std::string&) { return !actions.empty(); }

void Battery_Init() {}
void Battery_Exit() {}
void Battery_Tick() {}
int Battery_GetCount() { return 1; }
BatteryACState Battery_GetACState() { return BatteryACState::OffLine; }
BatteryChange Battery_GetChanges() { return std::exchange(batteryChange, BatteryChange::None); }
bool Battery_GetStatus(int, BatteryStatus* status) { return *status = batteryStatus, true; }
bool Battery_GetInfo(int battery, BatteryInfo* info) {
    *info = {.capacityState = BatteryCapacityState::Critical,
             .chargingState = BatteryChargingState::Discharging,
             .remainingCapacity = 70,
             .presentRate = 900};
    return battery == 1;
}

namespace {

class HotPlug : public pciGuest::Guest {
  protected:
    // As far as a restore, which `Run` follows.
    void PowerOn(const std::string& settings, int nodes = 1) {
        numNodes = nodes;
        CPUID_PowerOff();  // forgets the last machine's cores per socket
        Start(settings + "numVCPUs = 2\n");
        actions.clear();
        PowerOnModules({"AcpiNotifyQueue", "VCPUHotPlug", "MemoryHotplug", "VMGenCtr", "HotButton",
                        "VCPUNUMA"});
        MapPlatform();
    }
    void Run() {
        Devices_PostPowerOn();
        Out(pciGuest::kPMPorts + 0x0E, 1, 0x4);  // the guest listens
    }
    void Boot(const std::string& settings, int nodes = 1) {
        PowerOn(settings, nodes);
        Run();
    }

    // Completes the default queue's entries, and returns each as "client: payload".
    std::vector<std::string> TakeNotifications() {
        std::vector<std::string> entries;
        while (const uint64_t client = Read(kExtCfg + 0x104, 4)) {
            entries.push_back(Str_AsprintfOrPanic("%lu: %lu %lu", client, Read(kExtCfg + 0x108, 4),
                                                  Read(kExtCfg + 0x10C, 4)));
            Write(kExtCfg + 0x100, 4, 0);
        }
        return entries;
    }

    // The id of the reason for a refusal, or the status.
    template <typename Request>
    static std::string Ask(const Request& request, int32_t argument) {
        std::string answer;
        request(
            argument,
            [](void* data, int status, const MsgList& messages) {
                *static_cast<std::string*>(data) = MsgList_HasMsg(messages) && status < 0
                                                       ? MsgList_GetMsgID(messages)
                                                       : std::to_string(status);
            },
            &answer);
        return answer;
    }

    // The ranges from 1 MiB on as "first-end:flags/node" in MB, and a "+" for each spare entry.
    std::string MemoryTable() {
        EXPECT_EQ(Read(kExtCfg + 0x1000, 8), 0xA0u);
        EXPECT_EQ(Read(kExtCfg + 0x1008, 8), 0xA0000u);
        std::string text;
        for (uint64_t entry = kExtCfg + 0x1010; entry < kExtCfg + 0x3000; entry += 16) {
            const uint64_t first = Read(entry, 8);
            const uint64_t end = Read(entry + 8, 8);
            if (first != 0) {
                text += first >> 20 == end >> 20
                            ? "+"
                            : Str_AsprintfOrPanic("%lu-%lu:%lx/%lu ", first >> 20, end >> 20,
                                                  first & 0xFF, first >> 8 & 0xFF);
            }
        }
        return text;
    }
};

// ---- Memory ------------------------------------------------------------------------------------

const std::string kHotAdd = "mem.hotadd = TRUE\n";

TEST_F(HotPlug, MemoryTableListsWhatIsAndMayBe) {
    const struct {
        std::string settings;
        int nodes;
        const char* table;
    } kCases[] = {
        {"memsize = 16\n", 1, "1-16:a0/0 "},
        {"memsize = 4096\n", 1, "1-256:a0/0 256-3072:a0/0 4096-5120:a0/0 "},
        {"memsize = 3072\n", 1, "1-256:a0/0 256-3072:a0/0 "},
        {kHotAdd + "memsize = 256\nmemory.maxgrow = 3\n", 1, "1-256:a0/0 256-768:80/0 ++++"},
        {kHotAdd + "memsize = 256\nmemory.gransize = 3\n", 1, "1-256:a0/0 "},
        {kHotAdd + "memsize = 2048\nmemory.gransize = 1536\nmemory.maxsize = 5000\n", 1,
         "1-256:a0/0 256-2048:a0/0 2048-3072:80/0 4096-5120:80/0 ++"},
        {kHotAdd + "memsize = 2048\nmemory.gransize = 512\nmemory.noHotAddOver4GB = TRUE\n", 1,
         "1-256:a0/0 256-2048:a0/0 2048-3072:80/0 ++"},
        {kHotAdd + "memsize = 256\nmemory.maxgrow = 2\nmemory.hotremove = TRUE\n", 1,
         "1-256:a0/0 256-384:c0/0 384-512:c0/0 "},
        {kHotAdd + "memsize = 4096\nmemory.gransize = 1024\nmemory.maxsize = 5120\n"
                   "memory.hotremove = TRUE\n",
         1, "1-256:a0/0 256-3072:a0/0 4096-5120:ef/0 5120-6144:c0/0 "},
        {kHotAdd + "memsize = 256\nmemory.maxgrow = 4\nmemory.gransize = 256\n"
                   "memory.skipbios = TRUE\n",
         1, "1-256:a0/0 256-512:80/0 512-768:80/0 768-1024:80/0 +++"},
        {"memsize = 1280\nnuma.memory.gransize = 256\n", 2,
         "1-256:a0/0 256-512:a0/0 512-768:a0/0 768-1024:a0/1 1024-1280:a0/1 "},
        {kHotAdd + "memsize = 512\nmemory.maxsize = 1280\nnuma.memory.gransize = 256\n"
                   "numa.memory.hotadd = TRUE\n",
         2, "1-256:a0/0 256-512:a0/1 512-768:80/0 768-1024:80/1 1024-1280:80/0 "},
    };
    for (const auto& row : kCases) {
        Boot(row.settings, row.nodes);
        EXPECT_EQ(MemoryTable(), row.table) << row.settings;
    }
}

TEST_F(HotPlug, MemoryTableCoversLargeMachinesWithinItsSize) {
    for (const std::string more : {"", "memory.hotremove = TRUE\n", "numa.memory.gransize = 4\n"}) {
        Boot(kHotAdd + "memsize = 6000\nmemory.gransize = 4\n" + more, 3);
        uint64_t presentBytes = 0;
        uint64_t end = 0;
        for (uint64_t entry = kExtCfg + 0x1000; entry < kExtCfg + 0x3000; entry += 16) {
            if (const uint64_t first = Read(entry, 8); first != 0) {
                EXPECT_GE(first >> 20 << 20, end) << more;
                EXPECT_LT(first >> 8 & 0xFF, 3u) << more;
                end = Read(entry + 8, 8);
                presentBytes += (first & 0x20) != 0 ? end - (first >> 20 << 20) : 0;
            }
        }
        EXPECT_EQ(presentBytes, (uint64_t{5999} << 20) + 0xA0000) << more;
    }
}

TEST_F(HotPlug, MemoryRequestsAreChecked) {
    const std::pair<int32_t, const char*> kCases[] = {
        {1000, "0"},
        {-4, "msg.memoryHotplug.noMemory"},
        {1030, "msg.memoryHotplug.unevenMemorySizeBasic"},
        {512, "msg.memoryHotplug.noRemove"},
        {1032, "msg.memoryHotplug.unevenMemorySize"},
        {1024, "msg.memoryHotplug.tooSmallAddition"},
        {16128, "msg.memoryHotplug.tooBig"},
        {16000, "0"},
        {2048, "msg.memoryHotplug.inProgress"},
    };
    Boot(kHotAdd + "memsize = 1000\n");
    for (const auto& [sizeMB, answer] : kCases) {
        EXPECT_EQ(Ask(MemoryHotplug_Request, sizeMB), answer) << sizeMB;
    }
    ASSERT_EQ(actions.size(), 1u);
    EXPECT_EQ(actions[0].text, "+memory");
    EXPECT_EQ(ConfigDB_GetInt32(0, "memsize"), 16000);
    MainMem_SetSizeMB(16000);  // of a machine that couldn't resume with it
    actions[0].done(actions[0].data, HOTPLUG_FAILED);
    EXPECT_EQ(ConfigDB_GetInt32(0, "memsize"), 1000);

    Boot("memsize = 16\n");
    EXPECT_EQ(Ask(MemoryHotplug_Request, 256), "msg.memoryHotplug.disabled");
    EXPECT_EQ(Ask(ChipsetSetMemSize, 256), "msg.pAndM.mayNotHotAddMem");
    EXPECT_EQ(Ask(ChipsetSetMemSize, 6), "msg.pAndM.invalidMemSize");
}

TEST_F(HotPlug, AddedMemoryIsAnnouncedAfterTheRestore) {
    const struct {
        const char* settings;
        const char* table;
        std::vector<std::string> notifications;
    } kCases[] = {
        {"", "1-256:a0/0 256-512:af/0 512-768:80/0 +++", {"1: 1 2"}},
        {"memory.hotremove = TRUE\n",
         "1-256:a0/0 256-384:ef/0 384-512:ef/0 512-640:c0/0 640-768:c0/0 ",
         {"1: 1 2", "1: 1 3"}},
    };
    TestCheckpoint checkpoint;
    for (const auto& row : kCases) {
        const std::string settings = kHotAdd + "memory.maxgrow = 3\n" + row.settings;
        Boot(settings + "memsize = 256\n");
        EXPECT_THAT(TakeNotifications(), IsEmpty());
        ASSERT_EQ(checkpoint.Save("MemoryHotplug"), CHECKPOINT_DONE);
        PowerOn(settings + "memsize = 512\n");
        ASSERT_EQ(checkpoint.Restore("MemoryHotplug"), CHECKPOINT_DONE);
        Run();
        EXPECT_EQ(MemoryTable(), row.table);
        EXPECT_EQ(TakeNotifications(), row.notifications);
        EXPECT_EQ(Ask(MemoryHotplug_Request, 896), "msg.memoryHotplug.tooBig");
    }

    const std::function<void(TestCheckpoint*)> kDamages[] = {
        [](TestCheckpoint* damaged) { damaged->Set("entries", 513u); },
        [](TestCheckpoint* damaged) { damaged->Set("entries", 7u); },
        [](TestCheckpoint* damaged) {
            damaged->Set({"base", 2}, uint64_t{1} << 20);
        },
        [](TestCheckpoint* damaged) {
            damaged->Set({"end", 5}, uint64_t{0});
        },
        [](TestCheckpoint* damaged) {
            damaged->Set({"present", 3}, true);
        },
    };
    for (const auto& damage : kDamages) {
        TestCheckpoint damaged = checkpoint;
        damage(&damaged);
        EXPECT_EQ(damaged.Restore("MemoryHotplug"), CHECKPOINT_FAILED) << &damage - kDamages;
    }
}

TEST_F(HotPlug, OnlyThePresentSizesAreTakenBesideAMove) {
    Boot(kHotAdd + "vcpu.hotadd = TRUE\nmemsize = 1000\n");
    const OperationTicket move = Operations_Enter({.operation = Operation::Move});
    EXPECT_EQ(Ask(MemoryHotplug_Request, 1000), "0");
    EXPECT_EQ(Ask(MemoryHotplug_Request, 2000), "msg.migrate.notify.error");
    EXPECT_EQ(Ask(VCPUHotPlug_Request, 2), "0");
    EXPECT_EQ(Ask(VCPUHotPlug_Request, 4), "msg.migrate.notify.error");
}

// ---- Processors --------------------------------------------------------------------------------

TEST_F(HotPlug, FirmwareFindsTheProcessors) {
    Boot("vcpu.hotadd = TRUE\ncpuid.maxVCPUs = 12\n", 2);
    EXPECT_EQ(Read(kExtCfg + 0x40, 8), 0x3u);
    EXPECT_EQ(Read(kExtCfg + 0x7E, 4), 0x0FFF0000u);
    EXPECT_EQ(Read(kExtCfg + 0x3200, 4), 0x06040200u);
    EXPECT_EQ(Read(kExtCfg + 0x3100, 8), 0x0001000000010000u);

    Boot("firmware = efi\nextcfg.rom.vcpus.2048 = TRUE\n", 2);
    EXPECT_EQ(Read(kExtCfg + 0x80, 8), 0x3u);
    for (const auto& [offset, expected] :
         {std::pair(0x28000u, 0x01000100u), {0x28800, 3}, {0x28900, 3}, {0x29FFC, 0x0FFE0FFC}}) {
        uint32_t value = 0;
        PhysMem_Read(kExtCfg + offset, &value, 4, PHYSMEM_READ, PHYSMEM_REQUESTER_CPU);
        EXPECT_EQ(value, expected) << offset;
    }
}

TEST_F(HotPlug, ProcessorsAreAddedBySockets) {
    const std::string settings = "vcpu.hotadd = TRUE\ncpuid.maxVCPUs = 8\n";
    PowerOn(settings + "cpuid.coresPerSocket = 2\n");
    EXPECT_EQ(Ask(VCPUHotPlug_Request, 4), "msg.vcpuHotplug.osNotRunning");
    Run();
    for (const auto& [count, answer] : {std::pair(2, "0"),
                                        {0, "-6"},
                                        {10, "msg.vcpuHotplug.tooMany"},
                                        {5, "msg.vcpuHotplug.partialSocket"},
                                        {4, "0"}}) {
        EXPECT_EQ(Ask(VCPUHotPlug_Request, count), answer) << count;
    }
    ASSERT_EQ(actions.size(), 1u);
    EXPECT_EQ(ConfigDB_GetInt32(0, "numVCPUs"), 4);
    actions[0].done(actions[0].data, HOTPLUG_FAILED);
    EXPECT_EQ(ConfigDB_GetInt32(0, "numVCPUs"), 2);

    Boot(settings);
    EXPECT_EQ(Ask(VCPUHotPlug_Request, 1), "msg.vcpuHotplug.noHotRemove");
    EXPECT_EQ(Ask(ChipsetSetVCpuCount, 2049), "msg.pAndM.invalidNumVcpus");
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("vcpuHotPlug"), CHECKPOINT_DONE);
    *kSharedCptVCPUs.Get() = {{0x1}};
    ASSERT_EQ(checkpoint.Restore("vcpuHotPlug"), CHECKPOINT_DONE);
    EXPECT_THAT(TakeNotifications(), ElementsAre("2: 0 1"));
    checkpoint.Set("vchp:coresPerSocket", 0u);
    EXPECT_EQ(checkpoint.Restore("vcpuHotPlug"), CHECKPOINT_FAILED);
}

TEST_F(HotPlug, ProcessorsGoOneByOneAsTheGuestEjectsThem) {
    const auto become = [](int count) {  // nothing here runs them
        theCurrentVM->numVCPUs = count;
        ConfigDB_SetInt32(count, "numVCPUs");
        *kSharedCptVCPUs.Get() = {{0xF}};
    };
    Boot("vcpu.hotadd = TRUE\nvcpu.hotremove = TRUE\n");
    become(4);
    EXPECT_EQ(Ask(VCPUHotPlug_Request, 2), "0");
    for (const uint32_t set : {0x0, 0x1, 0xC, 0x10, 0x2, 0x2}) {
        Write(kExtCfg + 0x60, 4, set);
    }
    RunTimers();
    EXPECT_THAT(actions, IsEmpty());
    EXPECT_THAT(TakeNotifications(), ElementsAre("2: 3 3", "2: 0 1"));

    for (int i = 0; i < 2; i++) {
        Write(kExtCfg + 0x60, 4, 0x18);
        RunTimers();
    }
    ASSERT_EQ(actions.size(), 1u);
    EXPECT_EQ(actions[0].text, "-cpu");
    EXPECT_EQ(ConfigDB_GetInt32(0, "numVCPUs"), 3);
    for (const auto& [count, expected] :
         {std::pair(3, std::vector<std::string>{"2: 3 2"}), {2, {}}}) {
        TestCheckpoint checkpoint;
        checkpoint.Save("vcpuHotPlug");
        become(count);
        ASSERT_EQ(checkpoint.Restore("vcpuHotPlug"), CHECKPOINT_DONE);
        EXPECT_EQ(TakeNotifications(), expected);
    }
}

// A client may change its mind before the machine or its guest has carried the first change out.
TEST_F(HotPlug, TheLastNumberOfProcessorsHolds) {
    Boot("vcpu.hotadd = TRUE\n");
    for (const int count : {4, 3, 2, 4, 2}) {
        EXPECT_EQ(Ask(ChipsetSetVCpuCount, count), "0");
        EXPECT_EQ(ConfigDB_GetInt32(0, "numVCPUs"), count);
    }
    EXPECT_THAT(TakeNotifications(), IsEmpty());

    Boot("vcpu.hotadd = TRUE\nvcpu.hotremove = TRUE\n");
    EXPECT_EQ(Ask(ChipsetSetVCpuCount, 1), "0");
    EXPECT_EQ(Ask(ChipsetSetVCpuCount, 2), "0");
    const auto eject = [&] {
        Write(kExtCfg + 0x60, 4, 0x2);
        RunTimers();
    };
    TestCheckpoint checkpoint;  // the machine may be suspended before the guest has ejected it
    ASSERT_EQ(checkpoint.Save("vcpuHotPlug"), CHECKPOINT_DONE);
    PowerOn("vcpu.hotadd = TRUE\nvcpu.hotremove = TRUE\n");
    *kSharedCptVCPUs.Get() = {{0x3}};
    ASSERT_EQ(checkpoint.Restore("vcpuHotPlug"), CHECKPOINT_DONE);
    Run();
    eject();
    EXPECT_THAT(actions, IsEmpty());
    EXPECT_THAT(TakeNotifications(), ElementsAre("2: 0 1"));
    // A guest that starts anew has forgotten what it was asked for.
    for (int i = 0; i < 2; i++) {
        Device* const device = Device_Lookup("vcpuHotPlug");
        device->ops->reset(device);
        EXPECT_EQ(Ask(ChipsetSetVCpuCount, 1), "0");
        EXPECT_THAT(TakeNotifications(), ElementsAre("2: 3 1"));
    }
    eject();
    EXPECT_EQ(actions.size(), 1u);
}

// ---- The generation, buttons and batteries -----------------------------------------------------

TEST_F(HotPlug, GenerationChangesWhenASnapshotIsRestored) {
    const auto value = [] {
        std::array<int64_t, 2> words;
        PhysMem_Read(0x2000, words.data(), sizeof words, PHYSMEM_READ, PHYSMEM_REQUESTER_CPU);
        return words;
    };
    Boot("vmGenCounter.enable = TRUE\nvm.genid = 5\nvm.genidX = 6\n");
    Write(kExtCfg + 0x408, 8, 0xFFFFFFFFFFFFFFF1);
    Write(kExtCfg + 0x408, 8, 0x2003);
    EXPECT_EQ(Read(kExtCfg + 0x408, 8), 0x2000u);
    EXPECT_THAT(value(), ElementsAre(0, 0));
    Write(kExtCfg + 0x408, 1, 0x01);
    VMGenCtr_LockAddr();
    Write(kExtCfg + 0x408, 8, 0);

    TestCheckpoint checkpoint;
    checkpoint.Sync("VMGenCtr", CHECKPOINT_MODE_RESTORE_SYNC);
    checkpoint.operation = CHECKPOINT_OPERATION_SNAPSHOT;
    checkpoint.Sync("VMGenCtr", CHECKPOINT_MODE_CONTINUE_SYNC);
    EXPECT_THAT(value(), ElementsAre(5, 6));
    checkpoint.Sync("VMGenCtr", CHECKPOINT_MODE_RESTORE_SYNC);
    EXPECT_TRUE(value()[0] != 5 && value()[1] != 6);
    EXPECT_THAT(value(),
                ElementsAre(ConfigDB_GetInt64(0, "vm.genid"), ConfigDB_GetInt64(0, "vm.genidX")));
    EXPECT_THAT(TakeNotifications(), ElementsAre("4: 0 0"));

    checkpoint.Save("VMGenCtr");
    checkpoint.Erase("CtrCountX");
    EXPECT_EQ(checkpoint.Restore("VMGenCtr"), CHECKPOINT_FAILED);
}

TEST_F(HotPlug, OnlyConfiguredButtonsReachTheGuest) {
    const std::string buttons = "sleepButton.available = TRUE\nlidButton.available = TRUE\n";
    Boot(buttons);
    EXPECT_EQ(HotButton_Press(1), HOT_BUTTON_UNAVAILABLE);
    Boot(buttons + "chipset.useHotButtons = TRUE\n");
    EXPECT_EQ(Read(kExtCfg + 0x3014, 8), 0x0000000A00000001u);
    EXPECT_TRUE(Chipset_PressButton(1));
    EXPECT_FALSE(Chipset_PressButton(4));
    EXPECT_FALSE(Chipset_PressButton(33));
    EXPECT_THAT(TakeNotifications(), ElementsAre("3: 3 0", "3: 1 0"));
}

TEST_F(HotPlug, FirmwareReadsTheHostsBatteries) {
    const auto ask = [&](uint32_t command, size_t count) {
        WriteConfig(pciGuest::kHostBridge, 0xD8, 0x40E90000 | command);
        std::vector<uint32_t> words(count);
        std::ranges::generate(words, [&] { return ReadConfig(pciGuest::kHostBridge, 0xD8); });
        return words;
    };
    const struct {
        uint32_t command;
        std::vector<uint32_t> without, with;
    } kCases[] = {
        {0x8100, {0xF}, {0xF}},
        {0x8101, {0}, {0x1F}},
        {0x8102, {0}, {0}},
        {0x8301, {0, 0, 0, 0, 1}, {5, 900, 70, 10000, 1}},
        {0x8400, {1, 1}, {0, 1}},
        {0x8501, {0x1FF, 0x80FF, 0xFFFF, 0, 0, 0}, {0x000, 0x1128, 0x8222, 1, 0, 1}},
        {0x8A00, std::vector<uint32_t>(40), std::vector<uint32_t>(40)},
    };
    batteryStatus = {BatteryCapacityState::Ok, BatteryChargingState::Charging, 40, 32767};
    for (const bool on : {false, true}) {
        Boot(on ? "chipset.useAcpiBattery = TRUE\nchipset.useApmBattery = TRUE\n" : "");
        for (const auto& row : kCases) {
            EXPECT_EQ(ask(row.command, row.with.size()), on ? row.with : row.without)
                << row.command;
        }
    }

    const machineTest::Timer poll = machineTest::timers.at(0);
    const auto isSignalled = [&] { return In(pciGuest::kPMPorts + 0x0D, 1) == 0x2; };
    batteryChange = BatteryChange::Information;
    poll.callback(poll.data);
    EXPECT_FALSE(isSignalled());
    ask(0x8700, 1);
    poll.callback(poll.data);
    EXPECT_TRUE(isSignalled());
    EXPECT_THAT(ask(0x8600, 1), ElementsAre(0x81));
    EXPECT_FALSE(isSignalled());

    // It may go on beside other batteries.
    TestCheckpoint checkpoint;
    checkpoint.Save("OEMDevice");
    EXPECT_EQ(checkpoint.Restore("OEMDevice"), CHECKPOINT_DONE);
    poll.callback(poll.data);
    EXPECT_TRUE(isSignalled());
    EXPECT_THAT(ask(0x8600, 1), ElementsAre(0x81));
}

}  // namespace
