// PCI passthrough adapters: those that are refused, and a device that a small plug-in makes.
#include "devices/pcipassthru/pciPluginApi.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "devices/pci/testing/pciGuest.h"
#include "lib/config/preference.h"
#include "qev/calls/pci.h"
#include "qev/checkpoint/testing/testCheckpoint.h"

using testing::HasSubstr;

namespace {

// The folder that holds the plug-in's source and its built library. It is set before the first
// test, and each path preference asked for below yields it.
std::string library;
bool hasDisplays = false;
// PLUGIN_NOTE as it was at the latest call of PCIPluginDisplaySetOwner, which tells whether the
// plug-in's PowerOff had already run by then.
std::string noteAtTheirEnd;  // the plug-in's

// A function with a BAR of 4 KB. Reads of its registers return the complement of what was written,
// but for number 2, which the monitor answers, and those from 8 on, which are plain memory. Writes
// to register 3 send a message, to 4 store the written address there in guest memory, and to 5 set
// the interrupt line.
constexpr char PLUGIN[] = R"(
#include <stdlib.h>
#include <string.h>
#include "devices/pcipassthru/pciPluginApi.h"
#include "lib/misc/host/pluginLdrApi.h"

static const PCIPluginApiDevice* api;
static const PCIPluginApiMks* mks;
static PCIPluginDevice* device;
static PCIPluginFunction* function;
static PCIPluginRegion* regions[7];
static uint32_t config[64];
static uint32_t registers[8];
static uint32_t* direct;

static void Config(void*, bool write, int, uint64_t offset, uint32_t, void* data, uint32_t*) {
    uint32_t& reg = config[offset / 4];
    if (!write) {
        memcpy(data, &reg, 4);
    } else if (offset == 0x10) {
        memcpy(&reg, data, 4);
        reg &= ~0xFFFu;
        api->mapRegion(regions[0], reg);
    }
}
static void Access(void*, bool write, int, uint64_t address, uint32_t length, void* data, uint32_t*) {
    const uint32_t number = address % 4096 / 4;
    uint32_t value = 0;
    if (!write) {
        value = ~registers[number];
        memcpy(data, &value, length);
        return;
    }
    memcpy(&value, data, length);
    registers[number] = value;
    if (number == 2) {
        *direct = value;
    } else if (number == 3) {
        api->sendMsi(function, 0xFEE00000, value);
    } else if (number == 4) {
        api->rwGuestMemory(device, value, 4, &value, true);
    } else if (number == 5) {
        api->setIntx(function, 0, value);
    }
}
static void Reset(void*) { memset(registers, 0, sizeof registers); }
static void PowerOff(void*, uint32_t) { setenv("PLUGIN_NOTE", "off", 1); }
static void Panicking(void*) { setenv("PLUGIN_NOTE", "panic", 1); }
static uint32_t saved;
static bool Save(void*, void* buffer, uint64_t, bool* more, uint64_t* length) {
    memcpy(buffer, &registers[saved], *length = 4);
    saved = (saved + 1) % 3;
    *more = saved != 0;
    return true;
}
static bool Restore(void*, uint32_t, const void* data, uint64_t length, int) {
    memcpy(&registers[saved], data, length);
    saved = (saved + 1) % 3;
    return registers[0] != 0xBAD;
}
static bool ChangeState(void*, int, uint64_t) { return true; }
static void EnableDisplays(PCIPluginDevice*, int, int) {}

static bool Attach(const char*, PCIPluginDevice* attached, const char* type, MsgList* messages) {
    device = attached;
    if (api->reservePassthru(device, type, nullptr, messages) == 0) {
        return false;
    }
    mks->setDisplayCallback(device, EnableDisplays);
    if (strcmp(type, "mockupThatFails") == 0) {
        return false;
    }
    api->setCallbacks(device, nullptr, Reset, PowerOff, Panicking, Save, Restore, ChangeState);
    config[0] = 0x12345678;
    config[0x3C / 4] = 0x100;
    int status = api->registerPciDevice(nullptr, false, device, &function) +
                 api->registerPciFunction(function, 0, sizeof config, config, Config, nullptr);
    for (int i = 0; i < 6; i++) {
        status += api->createGuestRegion(4096, Access, nullptr, PCI_PLUGIN_MEMORY, device, &regions[i]);
    }
    status += api->configureIOAccess(regions[0], 0, 8, 1016);
    status += api->setDirectRegister(regions[0], 0, 2, &direct);
    return status == 0 &&
           api->createGuestRegion(4096, Access, nullptr, PCI_PLUGIN_MEMORY, device, &regions[6]) ==
               PCI_PLUGIN_OUT_OF_RANGE &&
           api->setDirectRegister(regions[0], 0, 1024, &direct) == PCI_PLUGIN_OUT_OF_RANGE;
}

static const void* LookUp(const char* id) {
    static const PCIPluginVmiop table = {Attach};
    return strcmp(id, PCI_PLUGIN_VMIOP_ID) == 0 ? &table : nullptr;
}
extern "C" const void* (*VMIOP_InitModule(PluginLdr* loader, PluginLdr_HostLookupFn lookup))(const char*) {
    api = static_cast<const PCIPluginApiDevice*>(lookup(loader, PCI_PLUGIN_DEVICE_ID));
    mks = static_cast<const PCIPluginApiMks*>(lookup(loader, PCI_PLUGIN_MKS_ID));
    return lookup(loader, "com.zorvan.plugin.Unknown@1") == nullptr ? LookUp : nullptr;
}
)";

}  // namespace

std::optional<std::string> Preference_GetPathName(const char*, const char*) { return library; }

// Takes the place of the display code and records what the device code asks for. The plug-in is
// loaded into this process, so the variable it sets with setenv is visible here. A later call
// overwrites the note, so after a removal it describes the moment when the displays were taken
// away.
void PCIPluginDisplaySetOwner(PCIPluginDevice*, PCIPluginDisplayFn function) {
    hasDisplays = function != nullptr;
    const char* const note = getenv("PLUGIN_NOTE");
    noteAtTheirEnd = note != nullptr ? note : "";
}

namespace {

const std::string kPlugin =
    "pciPassthru0.present = TRUE\npciPassthru0.virtualDev = vmiop\npciPassthru0.vgpu = mockup\n"
    "qev.plugin.vmiop.enable = TRUE\n";

// Builds the plug-in above as a real shared library once for the suite, then powers on virtual
// machines whose settings name it. Tests see the plug-in's side through its registers, guest
// memory, interrupts and PLUGIN_NOTE.
class PCIPlugin : public pciGuest::Guest {
  protected:
    // A multiple of 4096, so the mask in the plug-in's Config leaves it unchanged.
    static constexpr uint64_t kBar = 0xF0000000;

    static void SetUpTestSuite() {
        // The process number keeps test runs that go on at the same time out of each other's
        // folder.
        library = testing::TempDir() + "pciPlugin_test." + std::to_string(getpid());
        std::filesystem::create_directories(library + "/plugin64");
        std::ofstream(library + "/plugin.cc") << PLUGIN;
        // The source includes headers of this tree, hence the -I. The library goes into the
        // subfolder plugin64, below the path that the preference returns.
        const std::string compile = "c++ -shared -fPIC -I " QEV_SOURCE_DIR " -o " + library +
                                    "/plugin64/libqev-vmiop.so " + library + "/plugin.cc";
        ASSERT_EQ(system(compile.c_str()), 0);
    }
    static void TearDownTestSuite() { std::filesystem::remove_all(library); }
    void SetUp() override {
        Guest::SetUp();
        if (geteuid() != 0) {
            GTEST_SKIP() << "only root's libraries are loaded";
        }
    }

    bool PowerOn(const std::string& settings) {
        Start(settings);
        return PowerOnModule("DevicePowerOn");
    }
    // The BAR is written first, because that write makes the plug-in's Config call mapRegion.
    // Tests may use addresses from kBar on only after both steps.
    void MapBar() {
        WriteConfig(BdfOf("pciPassthru0"), PCI_REG_BAR0, kBar);
        TakeOverMap();
    }
};

TEST_F(PCIPlugin, OtherAdaptersAreRefused) {
    // Each row has settings that make the power-on fail, and a text that the log must then
    // contain.
    const struct {
        const char* settings;
        const char* line;
    } kCases[] = {
        {"", "PCI passthru is not available in this product\n"},
        {"pciPassthru3.virtualDev = pci\n", "PCI passthru is not available in this product\n"},
        {"pciPassthru3.virtualDev = qevPy\n", "QevPy: not enabled\n"},
        {"pciPassthru3.virtualDev = pciePool\n",
         "PCIPassthru_CreatePCIEPoolAdapter: Creation of pciPassthru pool backed device not "
         "allowed.\n"},
        {"pciPassthru3.virtualDev = vmiop\n", "VMIOP: not enabled\n"},
        {"pciPassthru3.virtualDev = vmiop\nqev.plugin.vmiop.enable = TRUE\n"
         "pciPassthru3.vgpu = big\n",
         "VMIOP: no graphics device is available for vGPU big.\n"},
        {"pciPassthru3.virtualDev = vmiop\nqev.plugin.vmiop.enable = TRUE\n"
         "pciPassthru3.vgpu = mockupThatFails\n",
         "VMIOP: Loaded plugin "},
    };
    for (const auto& row : kCases) {
        // The first two rows expect the same line, so without this the second could pass on what
        // the first one logged.
        machineTest::logged.clear();
        EXPECT_FALSE(PowerOn("pciPassthru3.present = TRUE\n" + std::string(row.settings)));
        EXPECT_THAT(machineTest::logged, HasSubstr(row.line)) << row.settings;
        // This matters most for mockupThatFails: its Attach sets the display callback and only
        // then returns false, so the callback has to be withdrawn after the failure.
        EXPECT_FALSE(hasDisplays);  // of a plug-in that is no longer there
    }
}

TEST_F(PCIPlugin, TheGuestReachesThePluginsDevice) {
    ASSERT_TRUE(PowerOn(kPlugin)) << machineTest::logged;
    const uint16_t bdf = BdfOf("pciPassthru0");
    // This is config[0], which Attach fills in and Config copies out.
    EXPECT_EQ(ReadConfig(bdf, PCI_REG_IDS), 0x12345678u);
    MapBar();
    Write(kBar, 4, 0x1234);
    // The complement proves that the plug-in's Access answered; plain memory would return 0x1234.
    EXPECT_EQ(Read(kBar, 4), ~0x1234u);
    // Offset 8 is register 2. Access stores the value through the direct pointer as well, and the
    // read then yields 0x77 itself. Had Access answered the read, it would be ~0x77.
    Write(kBar + 8, 4, 0x77);
    EXPECT_EQ(Read(kBar + 8, 4), 0x77u);  // the monitor's answer
    // Offset 0x100 is register 64, within the range of 1016 registers from 8 on that Attach gave
    // to configureIOAccess. The value comes back uninverted, so Access wasn't asked.
    Write(kBar + 0x100, 4, 0x99);
    EXPECT_EQ(Read(kBar + 0x100, 4), 0x99u);
    // Of the 8 bytes only two, at 0xFFE and 0xFFF, lie in the region of 0x1000 bytes. The mask
    // keeps these two, which nothing has written.
    EXPECT_EQ(Read(kBar + 0xFFE, 8) & 0xFFFF, 0u);  // ends with the region

    // Messages from the mapping and the earlier accesses are dropped, so that the count below is
    // of this one write to register 3.
    guestMemoryTest::messages.clear();
    Write(kBar + 12, 4, 0x41);
    EXPECT_EQ(
        std::ranges::count(guestMemoryTest::messages, MONITOR_MSG_MSI, &MonitorActionMsg::Kind), 1);
    // Register 4 uses the value both as the address and as the data, so 0x2000 is expected at
    // 0x2000.
    Write(kBar + 16, 4, 0x2000);
    uint32_t stored = 0;
    PhysMem_Read(0x2000, &stored, sizeof stored, 0, PHYSMEM_REQUESTER_CPU);
    EXPECT_EQ(stored, 0x2000u);
    const uint32_t line = PCI_GetIntxRoute(PCI_LookupFunction(bdf));
    // The second 1 must not count again: the line follows the level that was set last, not the
    // number of calls, and a single 0 lowers it.
    for (const uint32_t level : {1, 1, 0}) {
        Write(kBar + 20, 4, level);
        EXPECT_EQ(LineCount(line), level);
    }

    PCIPlugin_PanicAll();
    EXPECT_STREQ(getenv("PLUGIN_NOTE"), "panic");
    // Raises the line once more, so that the removal has something to lower; the last check finds
    // it at 0.
    Write(kBar + 20, 4, 1);
    Device_Remove(Device_Lookup("pciPassthru0"));
    EXPECT_STREQ(getenv("PLUGIN_NOTE"), "off");
    EXPECT_FALSE(hasDisplays);
    // PowerOff changes the note from "panic" to "off". As "panic" was still there when the
    // displays were withdrawn, that happened before PowerOff.
    EXPECT_EQ(noteAtTheirEnd, "panic");  // while it still had them
    EXPECT_EQ(LineCount(line), 0u);
}

// The plug-in saves registers 0 to 2, one of 4 bytes at each call, and reports more to come after
// the first two. Its index wraps to 0 after the third, so that Restore begins at register 0 again.
TEST_F(PCIPlugin, StateIsSavedInPieces) {
    ASSERT_TRUE(PowerOn(kPlugin));
    MapBar();
    Write(kBar, 4, 11);
    Write(kBar + 4, 4, 22);
    TestCheckpoint saved;
    ASSERT_EQ(saved.Save("pciPassthru0"), CHECKPOINT_DONE);
    // Three pieces make six items, two for each.
    EXPECT_EQ(saved.Count(), 6u);
    // Both registers are overwritten, so the values found after the restore can only come from the
    // checkpoint.
    Write(kBar, 4, 0);
    Write(kBar + 4, 4, 0);
    ASSERT_EQ(saved.Restore("pciPassthru0"), CHECKPOINT_DONE);
    // Registers read as complements, so ~11 means that 11 was restored.
    EXPECT_EQ(Read(kBar, 4), ~11u);
    EXPECT_EQ(Read(kBar + 4, 4), ~22u);

    TestCheckpoint damaged = saved;
    // One byte more than 8 MB. The restore must fail on such a size.
    damaged.Set({"size", 1}, uint64_t{(8 << 20) + 1});
    EXPECT_EQ(damaged.Restore("pciPassthru0"), CHECKPOINT_FAILED);
}

}  // namespace
