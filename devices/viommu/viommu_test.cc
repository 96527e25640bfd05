// The IOMMUs, with tables that the test writes into guest memory in the guest's place.
#include <gmock/gmock.h>

#include "devices/pci/testing/pciGuest.h"
#include "devices/viommu/vvtdShared.h"
#include "lib/cpuid/cpuidSet.h"
#include "qev/calls/chipset.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/loader/monitorModules.h"
#include "vmcore/memory/viommu.h"

// Drives the IOMMU models through viommuOps, as devices do, and checks translated addresses,
// remapped interrupts and the faults left for the guest. The VIOMMU fixture starts a machine and
// runs the module chooser before the power-on rows, which depend on its flags. The VVTD fixture
// adds a small set of tables in guest memory and writes the shared registers directly, which
// stands in for the guest's register accesses. Most tests then loop over a table of cases and
// empty the fault record after each, since a fault that is still recorded hides the next one.
extern "C" const MonitorModuleChooser monitorModuleChooser_viommu;
extern bool amdIommuLoaded;

namespace {
CPUIDSet host;
}
// Takes the place of the real host query, so a test picks the processor vendor by writing to host.
const CPUIDSet* CPUID_GetHost() { return &host; }

namespace {

// The requester that is there without a device: function 7 of device 0.
constexpr uint32_t kRequester = 11;
// On bus 0 the source number is just 7. It indexes the context and device tables and comes back in
// the low bits of the fault records.
constexpr uint32_t kFunction = 7;

class VIOMMU : public pciGuest::Guest {
  protected:
    // The chooser goes first because it sets the flags from which the VIOMMU row decides what to
    // create. A wrong module name shows up here, with the settings that led to it.
    void PowerOn(const std::string& settings, const char* module) {
        Start(settings);
        EXPECT_STREQ(monitorModuleChooser_viommu(), module) << settings;
        PowerOnModules({"VIOMMU", "VIOMMULate"});
        TakeOverMap();
    }
    // The late row is powered off before the rest because the model's hook reaches its window
    // through the global device pointer, which the device's own power-off clears.
    void TearDown() override {
        if (theCurrentVM != nullptr) {
            PowerOffModule("VIOMMULate");
        }
        pciGuest::Guest::TearDown();
    }
    // Writes consecutive 64-bit words as the processor would, so a table entry is given by its
    // words in order, the low one first.
    static void Store(uint64_t address, std::initializer_list<uint64_t> words) {
        PhysMem_Write(address, words.begin(), words.size() * sizeof(uint64_t), 0,
                      PHYSMEM_REQUESTER_CPU);
    }
};

TEST_F(VIOMMU, TheHostDecidesTheModel) {
    const struct {
        CPUIDVendor vendor;
        bool amdIommu;
        const char* settings;
        const char* module;
    } kCases[] = {
        {CPUID_VENDOR_INTEL, false, "", "viommu-none"},
        {CPUID_VENDOR_INTEL, false, "vvtd.enable = TRUE\n", "viommu-vvtd"},
        {CPUID_VENDOR_INTEL, false, "vvtd.enable = TRUE\nvirtualHW.version = 13\n", "viommu-none"},
        {CPUID_VENDOR_AMD, true, "vvtd.enable = TRUE\n", "viommu-none"},
        {CPUID_VENDOR_INTEL, true, "", "viommu-amd"},
    };
    // The third row asks for VVTD on hardware version 13, where the chooser finds no support for
    // it and falls back to none. The fourth asks on an AMD host, which is refused as well.
    for (const auto& row : kCases) {
        Start(row.settings);
        host.vendor = row.vendor;
        amdIommuLoaded = row.amdIommu;
        EXPECT_STREQ(monitorModuleChooser_viommu(), row.module) << &row - kCases;
        EXPECT_EQ(vvtdLoaded, row.module == std::string("viommu-vvtd"));
    }
    // The flags and viommuOps outlive this test, so the chooser runs once more to leave them at
    // none for the tests after it.
    amdIommuLoaded = false;
    monitorModuleChooser_viommu();
}

// Legacy translation with one requester and one page of tables per level. Tests change single
// entries or registers from this starting point.
class VVTD : public VIOMMU {
  protected:
    static constexpr uint64_t kRoot = 0x10000;
    static constexpr uint64_t kContext = 0x11000;
    static constexpr uint64_t kTables[] = {0x12000, 0x13000, 0x14000, 0x15000};
    static constexpr uint64_t kInterrupts = 0x16000;

    void SetUp() override {
        host.vendor = CPUID_VENDOR_INTEL;
        PowerOn("vvtd.enable = TRUE\n", "viommu-vvtd");
        registers = kSharedVVTDRegisters.Get();
        // Device pages 0 to 3 are the guest's pages 0x200, 0x201, 0x300 (read-only) and none.
        Store(kRoot, {kContext | 1, 0});
        // The low word is the top table with the present bit. The 2 in the high word is the width
        // for four levels, with domain 0.
        SetContext(kTables[0] | 1, 2);
        for (int i = 0; i < 3; i++) {
            // The value 3 allows reading and writing in the second-level format and means present
            // and writable in the first-level one, so the same tables serve both walks.
            Store(kTables[i], {kTables[i + 1] | 3});
        }
        Store(kTables[3], {0x200003, 0x201003, 0x300001, 0});
        registers->rootTable = kRoot;
        // Translation is on from here; a test that wants addresses unchanged clears this status
        // itself.
        registers->globalStatus = kVVTDTranslation;
    }
    // A legacy entry has 16 bytes, so function 7 lies at 0x11070. The model keeps the entry it
    // last used for a requester, and without the invalidation it would go on using the old one.
    void SetContext(uint64_t low, uint64_t high) {
        Store(kContext + kFunction * 16, {low, high});
        viommuOps.invalidateContext(kRequester);
    }
    // The guest takes the fault. 0: there was none.
    uint64_t TakeFault() {
        // The reason sits in bits 32 to 39 of the high word. Both the record and the status are
        // cleared, because either one left set makes the model drop later faults.
        const uint64_t high = registers->faultHigh;
        registers->faultHigh = 0;
        registers->faultStatus = 0;
        return high >> 32 & 0xFF;
    }

    VVTDRegisters* registers = nullptr;
};

TEST_F(VVTD, AddressesGoThroughTheGuestsTables) {
    const struct {
        uint64_t address;
        uint64_t length;
        uint32_t access;
        uint64_t result;
        uint64_t translated;
        uint64_t fault;
    } kCases[] = {
        {0x10, 0x100, PHYSMEM_READ, 0x100, 0x200010, 0},
        {0x10, 0x1FF0, PHYSMEM_WRITE, 0x1FF0, 0x200010, 0},
        {0x1010, 0x2000, PHYSMEM_READ, 0xFF0, 0x201010, 0},
        {0x2000, 8, PHYSMEM_WRITE, 0, 0, 0x5},
        {0x2000, 8, PHYSMEM_READ, 8, 0x300000, 0},
        {0x3000, 8, PHYSMEM_READ, 0, 0, 0x6},
        {uint64_t{1} << 39, 8, PHYSMEM_READ, 0, 0, 0x6},
        {0, 8, PHYSMEM_READ | PHYSMEM_ANY_RANGE, 0, 0, 0x1B},
    };
    // In the second row the first page leaves 0xFF0 bytes, and the next page continues at
    // 0x201000, so all 0x1FF0 bytes are one piece. In the third the next page is 0x300000 instead
    // of 0x202000, so the answer stops after 0xFF0 bytes. Address 1 << 39 selects entry 1 of the
    // top table, which is empty.
    for (const auto& row : kCases) {
        // Starting at zero shows that a refused request leaves the output untouched.
        uint64_t translated = 0;
        EXPECT_EQ(
            viommuOps.translateDMA(row.address, &translated, row.length, row.access, kRequester),
            row.result)
            << &row - kCases;
        EXPECT_EQ(translated, row.translated) << &row - kCases;
        EXPECT_EQ(TakeFault(), row.fault) << &row - kCases;
    }
}

TEST_F(VVTD, BadContextsFault) {
    const struct {
        uint64_t low;
        uint64_t high;
        uint64_t fault;
    } kCases[] = {
        {0, 2, 0x2},
        {2, 2, 0},  // faults disabled
        {kTables[0] | 1, 3, 0x3},
        {kTables[0] | 3, 3, 0},
        {kTables[0] | 1, 2 | 256 << 8, 0x3},
        {0xFFFFFFFFFF001, 2, 0x9},
    };
    uint64_t translated = 0;
    // A width of 3 and a domain of 256, one above the largest, both make the entry invalid. The
    // last row points to a table outside guest memory. Rows with bit 1 set are refused just the
    // same but leave no record.
    for (const auto& row : kCases) {
        SetContext(row.low, row.high);
        EXPECT_EQ(viommuOps.translateDMA(0, &translated, 8, PHYSMEM_READ, kRequester), 0u);
        EXPECT_EQ(TakeFault(), row.fault) << &row - kCases;
    }
    // Type 2 in bits 2 and 3 gives 9 with the present bit. No table is named, and the address
    // comes back as it went in.
    SetContext(2 << 2 | 1, 2);  // passes through
    EXPECT_EQ(viommuOps.translateDMA(0x5000, &translated, 8, PHYSMEM_READ, kRequester), 8u);
    EXPECT_EQ(translated, 0x5000u);
}

TEST_F(VVTD, ScalableModeKnowsTheGuestsProcesses) {
    // This bit in the root table register switches the model from legacy to scalable entries.
    constexpr uint64_t kScalable = 1 << 11;
    constexpr uint64_t kProcesses = 0x17000;  // the PASID directory
    constexpr uint64_t kAllowsPASIDs = 1 << 11;
    constexpr uint64_t kNested = kTables[0] | kAllowsPASIDs | 1;
    // Places a context type above the two lowest bits and marks the entry present; for type 6 this
    // gives 0x19.
    constexpr auto type = [](uint64_t value) { return value << 2 | 1; };
    // The process number travels in the upper half of the access flags, so process 5 adds 0x50000
    // to the flag that announces it.
    constexpr auto pasid = [](uint32_t value) { return value << 16 | PHYSMEM_ANY_RANGE; };
    // These are entries 1 and 2 of the level 2 table, so they cover the addresses from 0x200000
    // and from 0x400000.
    Store(kTables[2] + 8, {0x200083, 0x8000000000300003});  // a large page, and one without code
    // Entry 1 of the level 3 table covers the addresses from 0x40000000; a large page at this
    // level is refused.
    Store(kTables[1] + 8, {0x83});                          // a larger one
    // Process 5 gets a usable entry, 6 an absent one and 7 one with bit 11 set, which has to be
    // clear.
    Store(kProcesses + 5 * 8, {kTables[0] | 1, 0, kTables[0] | 0x801});
    registers->rootTable = kRoot | kScalable;
    const struct {
        uint64_t low;
        uint64_t high;
        uint64_t address;
        uint32_t access;
        uint64_t fault;
        uint64_t translated = 0;
    } kCases[] = {
        {0, 2, 0, PHYSMEM_READ, 0x2},
        {kNested, 3, 0, PHYSMEM_READ, 0x3},
        {kNested | type(6), 2, 0, PHYSMEM_READ, 0x3},
        {kNested | uint64_t{1} << 52, 2, 0, PHYSMEM_READ, 0xB},
        {kNested, 2, 0x1010, PHYSMEM_WRITE, 0, 0x201010},
        {kNested, 2, 0x2000, PHYSMEM_WRITE, 0x5},
        {type(2), 2, 0x5000, PHYSMEM_WRITE, 0, 0x5000},
        {type(4), 2, 0x5000, PHYSMEM_WRITE, 0, 0x5000},
        {kTables[0] | 1, 2, 0, PHYSMEM_READ | pasid(5), 0x10},
        {kNested | type(2), 2, 0, PHYSMEM_READ | pasid(5), 0xD},
        {kNested, 2, 0, PHYSMEM_READ | pasid(32), 0x11},
        {kNested, 2, 0, PHYSMEM_READ | pasid(6), 0x12},
        {kNested, 2, 0, PHYSMEM_READ | pasid(7), 0x13},
        {kNested, 2, uint64_t{1} << 47, PHYSMEM_READ | pasid(5), 0x14},
        {kNested, 2, 0x1010, PHYSMEM_WRITE | pasid(5), 0, 0x201010},
        {kNested, 2, 0x2000, PHYSMEM_WRITE | pasid(5), 0x5},
        {kNested, 2, 0x3000, PHYSMEM_READ | pasid(5), 0x6},
        {kNested, 2, 0x2ABCDE, PHYSMEM_WRITE | pasid(5), 0, 0x2ABCDE},
        {kNested, 2, 0x400000, PHYSMEM_READ | pasid(5), 0x16},
        {kNested, 2, 0x40000000, PHYSMEM_READ | pasid(5), 0x16},
    };
    // The directory size is 0, which means 32 entries, so process 32 is the first one too large.
    // Address 0x2ABCDE falls in the large page at 0x200000 and keeps its offset 0xABCDE. Address 1
    // << 47 fails because the bits above it aren't copies of it.
    for (const auto& row : kCases) {
        // A scalable entry has 32 bytes, so function 7 lies 0xE0 into the page. No invalidation is
        // needed, since this mode reads the entry again for each request.
        Store(kContext + kFunction * 32, {row.low, row.high, kProcesses, 0});
        uint64_t translated = 0;
        EXPECT_EQ(viommuOps.translateDMA(row.address, &translated, 8, row.access, kRequester),
                  row.fault == 0 ? 8 : 0)
            << &row - kCases;
        EXPECT_EQ(translated, row.translated) << &row - kCases;
        EXPECT_EQ(TakeFault(), row.fault) << &row - kCases;
    }
    // The record names the process.
    uint64_t translated;
    viommuOps.translateDMA(0, &translated, 8, PHYSMEM_READ | pasid(6), kRequester);
    // From the top: the recorded and read bits give 0xC, process 6 starts at bit 40, reason 0x12
    // at bit 32, bit 31 says that a process is named, and the source is 7.
    EXPECT_EQ(registers->faultHigh, 0xC000061280000007);
}

TEST_F(VVTD, FaultsWaitForTheGuest) {
    uint64_t translated;
    viommuOps.translateDMA(0x3000, &translated, 8, PHYSMEM_READ, kRequester);
    viommuOps.translateDMA(0x2000, &translated, 8, PHYSMEM_WRITE, kRequester);
    // The record still describes the first request; the write to 0x2000 faulted too but found the
    // record taken.
    EXPECT_EQ(registers->faultLow, 0x3000u);
    EXPECT_EQ(registers->faultHigh, 0xC000000600000007);
    EXPECT_EQ(registers->faultEventControl, 0xC0000000);  // masked, so pending
}

TEST_F(VVTD, ProtectedMemoryIsClosed) {
    // With translation off addresses pass unchanged, so a refusal below can only come from the
    // protected ranges.
    registers->globalStatus = 0;
    registers->protectedEnable = 1;
    registers->protectedLowBase = 0x100000;
    registers->protectedLowLimit = 0x101000;
    registers->protectedHighBase = 0x1000;  // no region: its limit lies below
    // The limit 0x101000 covers its whole page, up to 0x101FFF. From 0xFFFF0, 0x10 bytes end just
    // below the base, and one byte more touches it.
    const std::tuple<uint64_t, uint64_t, uint64_t> kCases[] = {{0xFFFF0, 0x10, 0x10},
                                                               {0xFFFF0, 0x11, 0},
                                                               {0x101FFF, 1, 0},
                                                               {0x102000, 1, 1},
                                                               {0x1000, 1, 1}};
    for (const auto& [address, length, result] : kCases) {
        uint64_t translated;
        EXPECT_EQ(viommuOps.translateDMA(address, &translated, length, PHYSMEM_READ, kRequester),
                  result)
            << std::hex << address;
    }
}

TEST_F(VVTD, InterruptsAreRemapped) {
    constexpr uint64_t kPresent = 1;
    constexpr uint64_t kEntry = uint64_t{0x5} << 40 | 0x31 << 16 | kPresent;
    constexpr uint64_t kVerify = 1 << 18;
    // The size field 2 means 2 << 2 entries, which makes handle 8 the first one out of range.
    registers->interruptTable = kInterrupts | 2;  // 8 entries
    Store(kInterrupts, {kEntry, 0, 0, 0, kEntry, kVerify | kFunction, kEntry, kVerify | 6, kEntry,
                        3 << 18, kEntry, kVerify | 1 << 16 | 3});
    const struct {
        uint32_t handle;
        uint64_t fault;
    } kCases[] = {{0, 0}, {1, 0x22}, {2, 0}, {3, 0x26}, {4, 0x24}, {5, 0}, {8, 0x21}};
    IntrSource source;
    IntrSource_Init(&source, kIntrNoLine, kRequester);
    uint64_t address = 0xFEE00010;
    uint32_t data = 0;
    // While remapping is off the hook declines, and messages in the old format are allowed.
    EXPECT_FALSE(viommuOps.remapMSI(&source, &address, &data, true));
    EXPECT_TRUE(viommuOps.allowsCompatibilityMSI(kRequester));
    registers->globalStatus |= kVVTDInterruptRemapping;
    for (const auto& row : kCases) {
        // Bit 4 marks the message as remappable and bit 3 asks for the data to be added. The
        // handle in the address itself is 0, so the data alone picks the entry.
        address = 0xFEE00018;  // the data is added to the handle
        data = row.handle;
        EXPECT_TRUE(viommuOps.isRemappableMSI(address));
        EXPECT_EQ(viommuOps.remapMSI(&source, &address, &data, true), row.fault == 0) << row.handle;
        EXPECT_EQ(TakeFault(), row.fault) << row.handle;
        if (row.fault == 0) {
            EXPECT_EQ(address, 5u);
            EXPECT_EQ(data, 0x31u);
        }
    }
    EXPECT_FALSE(viommuOps.isRemappableMSI(0xFEE00000));
    // Remapping is on and the status that admits old-format messages is clear, so the question
    // itself records a fault.
    EXPECT_FALSE(viommuOps.allowsCompatibilityMSI(kRequester));
    EXPECT_EQ(TakeFault(), 0x25u);
}

TEST_F(VVTD, DrainingCountsByEpoch) {
    VVTDDrainState* const state = kSharedVVTDDrainState.Get();
    uint64_t first;
    uint64_t second;
    viommuOps.beginDMA(&first, 1, 0, kRequester);
    // Stands for the monitor starting a drain: later accesses count in the second slot while the
    // first one runs empty.
    state->epoch = 2;
    viommuOps.beginDMA(&second, 1, 0, kRequester);
    EXPECT_EQ(state->accesses[0], 1u);
    EXPECT_EQ(state->accesses[1], 1u);
    // The access ends in the slot where it began, although the epoch has moved on; otherwise the
    // first count would never reach zero.
    viommuOps.endDMA(&first);
    EXPECT_EQ(state->accesses[0], 0u);
    viommuOps.endDMA(&second);
    EXPECT_EQ(state->accesses[1], 0u);
}

TEST_F(VVTD, RegistersAreSaved) {
    registers->invalidateAddress = 0x123456789AB;
    TestCheckpoint saved;
    ASSERT_EQ(saved.Save("VVTD"), CHECKPOINT_DONE);
    // Reset turns translation off, and the flag kept for guest memory has to follow. The restore
    // then has to bring both back.
    Device_Lookup("VVTD")->ops->reset(nullptr);
    EXPECT_EQ(registers->rootTable, 0u);
    EXPECT_EQ(*SharedArea_GetPerVM<uint8_t>("physMemDmaExtEnabled"), 0u);
    ASSERT_EQ(saved.Restore("VVTD"), CHECKPOINT_DONE);
    EXPECT_EQ(registers->invalidateAddress, 0x123456789ABu);
    EXPECT_EQ(*SharedArea_GetPerVM<uint8_t>("physMemDmaExtEnabled"), PHYSMEM_DMA_REMAPPING);
    // A checkpoint that lacks a single register must fail to restore, not leave that register at
    // some older value.
    saved.Erase("phmLimReg");
    EXPECT_EQ(saved.Restore("VVTD"), CHECKPOINT_FAILED);
}

TEST_F(VIOMMU, AMDsRemapsInterruptsThroughTheDeviceTable) {
    constexpr uint64_t kDevices = 0x10000;
    constexpr uint64_t kInterrupts = 0x11000;
    constexpr uint64_t kValid = kInterrupts | 2 << 1 | 1;  // four entries
    constexpr auto control = [](uint64_t value) { return value << 60; };
    constexpr uint64_t kNMIPass = uint64_t{1} << 58;
    constexpr uint32_t kEntry = 0x31 << 16 | 0x5 << 8 | 1 << 6 | 1 << 2 | 1;
    host.vendor = CPUID_VENDOR_INTEL;
    amdIommuLoaded = true;
    PowerOn("monitor.phys_bits = 40\n", "viommu-amd");
    // Cleared only now because the power-on row reads the flag as well; left set, it would decide
    // the model in later tests.
    amdIommuLoaded = false;
    auto& registers = *SharedArea_GetPerVM<std::array<uint64_t, 12>>("amdiRegs");
    // Entries have four bytes, two to a word, and the first lies in the lower half: entry 0 is
    // complete, entry 1 lacks its lowest bit, and entry 2 has 7 in the bits from 2 up.
    Store(kInterrupts, {uint64_t{kEntry & ~1u} << 32 | kEntry, kEntry | 7 << 2});
    const struct {
        uint64_t entry;
        uint32_t data;
        uint64_t address;  // 0: blocked
        uint32_t remapped;
        uint64_t event;
    } kCases[] = {
        {0, 0x4041, 0x12, 0x4841, 0},  // no interrupts to remap
        {kValid | control(0), 0, 0, 0, 0},
        {kValid | control(1), 0x41, 0x12, 0x841, 0},
        {kValid | control(2), 0xC000, 5, 0xC931, 0},
        {kValid | control(2), 1, 0, 0, 0x2008000000000007},
        {kValid | control(2), 2, 0, 0, 0x2098000000000007},
        {kValid | control(2), 4, 0, 0, 0x2008000000000007},
        {kValid | control(2) | 0xF << 1, 0, 0, 0, 0},
        {kValid | control(3), 0, 0, 0, 0x1088000000000007},
        {kValid | control(2), 0x400, 0, 0, 0},
        {kValid | control(2) | kNMIPass, 0x400, 0x12, 0xC00, 0},
        {kValid, 0x200, 0x12, 0xA00, 0},
    };
    IntrSource source;
    IntrSource_Init(&source, kIntrNoLine, kRequester);
    registers[0] = kDevices;
    for (const auto& row : kCases) {
        SCOPED_TRACE(&row - kCases);
        // Device table entries have 32 bytes, and the third word is the one about interrupts.
        Store(kDevices + kFunction * 32, {0, 0, row.entry, 0});
        guestMemoryTest::messages.clear();
        uint64_t address = 0xFEE12004;
        uint32_t data = row.data;
        // First the same message with the IOMMU off: it has to get through whatever the table
        // says, with 0x12 taken from the address.
        registers[3] = 0;  // the IOMMU is off
        EXPECT_TRUE(viommuOps.remapMSI(&source, &address, &data, true));
        EXPECT_EQ(address, 0x12u);

        address = 0xFEE12004;
        data = row.data;
        registers[3] = 1;
        EXPECT_EQ(viommuOps.remapMSI(&source, &address, &data, true), row.address != 0);
        if (row.address != 0) {
            EXPECT_EQ(address, row.address);
            EXPECT_EQ(data, row.remapped);
        }
        uint64_t event = 0;
        // A case without an event leaves no message, and the comparison is then with 0.
        if (!guestMemoryTest::messages.empty()) {
            memcpy(&event, guestMemoryTest::messages[0].body, sizeof event);
        }
        EXPECT_EQ(event, row.event);
    }
    EXPECT_EQ(ReadConfig(PCI_BDF(0, 2, 0), 0), 0x15771022u);
    EXPECT_EQ(ReadConfig(PCI_BDF(0, 2, 0), 0x54) & 0xFF, 0x5u);
    TestCheckpoint saved;
    // This model can't be checkpointed, and saving has to say so.
    EXPECT_EQ(saved.Save("AMDIOMMU"), CHECKPOINT_FAILED);
}

}  // namespace
