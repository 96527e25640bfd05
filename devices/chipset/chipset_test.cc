// The host bridge, the south bridge and the extended configuration space, as a guest finds them.
#include "devices/chipset/chipset.h"

#include <gmock/gmock.h>

#include "devices/chipset/acpiGpe.h"
#include "devices/chipset/acpiNotify.h"
#include "devices/chipset/extCfg.h"
#include "devices/chipset/piix4PM.h"
#include "devices/chipset/smram.h"
#include "devices/pci/testing/pciGuest.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "vmcore/intr/intrShared.h"
#include "vmcore/memory/a20.h"

using pciGuest::kExtCfg;
using pciGuest::kHostBridge;
using pciGuest::kISABridge;
using pciGuest::kPMPorts;
using pciGuest::kPowerManagement;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

// The fakes below stand in for calls into the process and the monitor, and append a word here in
// the order they are called. Tests compare the list through TakeRequests, which empties it, so a
// comparison covers what came since the last one.
std::vector<std::string> requests;  // of the process and the processors
// Kept by the fake and not called there, so that a test decides when a suspend ends and with which
// status.
QEVSuspendDoneFn suspendDone;

}  // namespace

// The comma operator records the request and then answers true, so the caller takes the power-off
// as accepted.
bool QEVRequestPowerOff() { return requests.push_back("off"), true; }
void QEV_StopVCPUs(bool, const char*) {}
void QEVRequestSuspend(QEVSuspendDoneFn done, void*) {
    requests.push_back("suspend");
    suspendDone = done;
}
// Nothing is reset and the callback isn't called. A test that needs a device's own reset to run
// calls Chipset::Reset.
void Devices_ResetAll(DeviceDoneFn) { requests.push_back("hard reset"); }
void MonitorAction_RequestReset(bool all) { requests.push_back(all ? "CPUs reset" : "CPU reset"); }
void Intr_SendSMI(const VCPUSet&) { requests.push_back("SMI"); }

namespace {

enum PMPort : uint16_t {
    // These addresses hold while register 0x40 of the power management function is kPMPorts. A
    // test that moves the ports has to work out others from the new base.
    PMSTS = kPMPorts,
    PMEN = kPMPorts + 0x02,
    PMCNTRL = kPMPorts + 0x04,
    PMTMR = kPMPorts + 0x08,
    GPSTS = kPMPorts + 0x0C,
    GPEN = kPMPorts + 0x0E,
    PLVL3 = kPMPorts + 0x15,
    GLBSTS = kPMPorts + 0x18,
    DEVSTS = kPMPorts + 0x1C,
    GLBCTL = kPMPorts + 0x28,
    DEVCTL = kPMPorts + 0x2C,
};
constexpr uint32_t kSCI = 9;
// Bits 0 and 16. While the source of an SMI is unserved, writing both reads back as 1, so bit 16
// doesn't stick until the source has been cleared.
constexpr uint32_t kSMIsOn = 0x10001;

class Chipset : public pciGuest::Guest {
  protected:
    // Powers on the modules behind memory and events, then lets MapPlatform place the ports. A
    // test that places the ports itself, or that looks just at configuration registers, calls
    // Start alone.
    void StartMapped(const std::string& settings = "") {
        Start(settings);
        PowerOnModules({"AcpiNotifyQueue", "Smram", "A20"});
        MapPlatform();
        // Comes last, so that a request made while starting isn't counted as the test's.
        requests.clear();
    }
    static std::vector<std::string> TakeRequests() { return std::exchange(requests, {}); }
    // Calls the reset operation of one device directly; the other devices keep their state.
    static void Reset(const char* name) {
        Device* const device = Device_Lookup(name);
        device->ops->reset(device);
    }

    // What a guest page shows: 'm' main memory, 'p' the same protected, 'r' the ROM's page of the
    // same address below 4 GiB, '-' nothing.
    static char Shown(uint64_t page) {
        // The mapping for reads tells whether main memory is seen, but not whether it can be
        // written. That takes the trial write below.
        const uint64_t bpn = PhysMem_GPPNToBPN(page, PHYSMEM_READ, PHYSMEM_REQUESTER_CPU);
        if (bpn == PhysMem_BPN(kPhysMemMainMemory, page)) {
            const uint8_t written = 0x5A;
            uint8_t read = 0;
            PhysMem_Write(page * kPageSize, &read, 1, PHYSMEM_WRITE, PHYSMEM_REQUESTER_CPU);
            // The page number doubles as the offset in the page: page 0xC3 is tried at 0xC30C3.
            // This stays inside the page because the tests ask for pages below 0x100.
            PhysMem_Write(page * kPageSize + page, &written, 1, PHYSMEM_WRITE,
                          PHYSMEM_REQUESTER_CPU);
            PhysMem_Read(page * kPageSize + page, &read, 1, PHYSMEM_READ, PHYSMEM_REQUESTER_CPU);
            // Without this, a later call for the same page, protected by then, would still read
            // 0x5A and answer 'm'.
            PhysMem_Zero(page * kPageSize + page, 1, PHYSMEM_REQUESTER_CPU);
            return read == written ? 'm' : 'p';
        }
        // The upper half of a BPN is its region. For the ROM, page 0xE3 has to be the same page as
        // 0xFFFE3, the one at that place in the last MiB below 4 GiB. Anything else shows as '?',
        // which no expected string contains.
        return bpn >> 32 == kPhysMemBusError ? '-'
               : bpn == PhysMem_GPPNToBPN(0xFFF00 + page, PHYSMEM_READ, PHYSMEM_REQUESTER_CPU)
                   ? 'r'
                   : '?';
    }
    // From 0xC0000 on, in steps of 16 KiB.
    static std::string Shadow() {
        std::string shown;
        // Looks at the last page of each 16 KiB, 0xC3 to 0xFF, which gives 16 characters. The last
        // four belong to one segment, since 0xF0000 to 0xFFFFF has a single pair of bits.
        for (uint64_t page = 0xC3; page < 0x100; page += 4) {
            shown += Shown(page);
        }
        return shown;
    }
};

// ---- What follows from the configuration -------------------------------------------------------

TEST_F(Chipset, VersionTellsWhatCanBeHotPlugged) {
    const std::string both = "vcpu.hotadd = TRUE\nvcpu.hotremove = TRUE\n";
    // The plain version is 0x13. Adding processors contributes 0x04 and removing them 0x08, but
    // removal counts only together with adding. Turning off device hot plug takes away 0x02: 0x13
    // + 0x0C - 0x02 = 0x1D. With two cores per socket 0x08 is lost, with four both are.
    const std::pair<std::string, uint32_t> kCases[] = {
        {"", 0x13},
        {"virtualHW.version = 4\n", 0},
        {"vcpu.hotadd = TRUE\n", 0x17},
        {"vcpu.hotremove = TRUE\n", 0x13},
        {both + "devices.hotplug = FALSE\n", 0x1D},
        {both + "cpuid.coresPerSocket = 2\n", 0x17},
        {both + "cpuid.coresPerSocket = 4\n", 0x13},
        {both + "chipset.version = 1\n", 1},
    };
    for (const auto& [settings, version] : kCases) {
        Start(settings);
        // The whole register is compared, so its upper half, the hot plug data, has to be 0 at the
        // start as well.
        EXPECT_EQ(ReadConfig(kHostBridge, 0xC0), version) << settings;
    }
}

TEST_F(Chipset, PCIHoleBeginsWhereTheSettingsSay) {
    // By default the hole takes the last 1024 MB below 4096 MB, else 512 or 256 MB. Of start and
    // dynStart the lower one wins. Odd values are adjusted: 2050 becomes 2048, 3 becomes 4, and -1
    // ends at 4064.
    const std::pair<const char*, uint32_t> kCases[] = {
        {"", 3072},
        {"pciHole.use1GB = FALSE\npciHole.use512MB = TRUE\n", 3584},
        {"pciHole.use1GB = FALSE\npciHole.use512MB = FALSE\n", 3840},
        {"pciHole.start = 2050\n", 2048},
        {"pciHole.start = 2800\npciHole.dynStart = 3000\n", 2800},
        {"pciHole.start = 3200\npciHole.dynStart = 3000\n", 3000},
        {"pciHole.start = 3\n", 4},
        {"pciHole.dynStart = -1\n", 4064},
    };
    for (const auto& [settings, startMB] : kCases) {
        Start(settings);
        // The function answers in pages of 4 KiB, 256 to the MB.
        EXPECT_EQ(Chipset_GetPCIHoleStart(), startMB * 256u) << settings;
    }
}

// ---- The host bridge ---------------------------------------------------------------------------

TEST_F(Chipset, RowBoundariesAddUpToTheMemory) {
    // Row 0 is the lowest byte, in units of 8 MB. 384 MB are 48 units, a module of 32 and one of
    // 16: rows 0x10, 0x20, 0x28, 0x30, and the empty rows repeat 0x30.
    const std::pair<int, uint64_t> kCases[] = {{8, 0x0101010101010100},
                                               {256, 0x2020202020202010},
                                               {384, 0x3030303030282010},
                                               {248, 0x1F1D1C1A18141008}};
    for (const auto& [sizeMB, rows] : kCases) {
        Start("memsize = " + std::to_string(sizeMB) + "\n");
        EXPECT_EQ(uint64_t{ReadConfig(kHostBridge, 0x64)} << 32 | ReadConfig(kHostBridge, 0x60),
                  rows);
        EXPECT_EQ(ReadConfig(kHostBridge, 0xFC), sizeMB * 256u);
    }
}

TEST_F(Chipset, ShadowMemoryFollowsThePAMRegisters) {
    // The steps aren't separated by a reset, so each also checks the change from the one before.
    // In the third, the digits 3, 2, 1, 0 of the high register give 'm', '-', 'p', '-' below
    // 0xE0000: a segment that is just writable looks like a closed one.
    const struct {
        uint32_t low, high;
        const char* shown;
    } kSteps[] = {
        {0x33333000, 0x00000000, "mmmm----rrrrmmmm"}, {0x11111000, 0x31313131, "pppppmpmpmpmpppp"},
        {0x00132000, 0x01230123, "mp--m-p-mrprrrrr"}, {0x33333000, 0x33333333, "mmmmmmmmmmmmmmmm"},
        {0x00001000, 0x00000001, "----p---rrrrpppp"},
    };
    StartMapped();
    for (const auto& step : kSteps) {
        WriteConfig(kHostBridge, 0x58, step.low);
        WriteConfig(kHostBridge, 0x5C, step.high);
        EXPECT_EQ(Shadow(), step.shown);
    }
    Reset("Cs440bx");
    // With the registers at 0, nothing is seen below 0xE0000 and the ROM above it.
    EXPECT_EQ(Shadow(), "--------rrrrrrrr");
}

TEST_F(Chipset, ApertureRegistersExistOnlyWithTheGART) {
    for (const bool on : {false, true}) {
        StartMapped(on ? "chipset.enableGART = TRUE\n" : "");
        // The size has to come first, since it decides which address bits stick: 0x30 << 22 is
        // 0x0C000000, which with 0xF0000000 and the prefetchable bit makes 0xFC000008. Without the
        // GART both writes are dropped.
        WriteConfig(kHostBridge, 0xB4, 0x30);
        WriteConfig(kHostBridge, PCI_REG_BAR0, UINT32_MAX);
        EXPECT_EQ(ReadConfig(kHostBridge, PCI_REG_BAR0), on ? 0xFC000008 : 0);
        EXPECT_EQ(ReadConfig(kHostBridge, PCI_REG_CAPABILITIES), on ? 0xA0u : 0);
    }
}

TEST_F(Chipset, SMRAMIsSeenWhileOpenAndLocksUntilAReset) {
    // Memory is seen with 0x40 and 0x08 both set. 0x5A brings the lock bit 0x10 along with 0x40,
    // and 0x40 is dropped, leaving 0x1A. The last write finds the register locked and changes
    // nothing.
    const struct {
        uint32_t written, read;
        char shown;
    } kSteps[] = {{0x4A, 0x4A, 'm'},
                  {0x0A, 0x0A, '-'},
                  {0x42, 0x42, '-'},
                  {0x5A, 0x1A, '-'},
                  {0x4A, 0x1A, '-'}};
    StartMapped();
    for (const auto& step : kSteps) {
        WriteConfig(kHostBridge, 0x72, step.written, 1);
        EXPECT_EQ(ReadConfig(kHostBridge, 0x72, 1), step.read);
        EXPECT_EQ(Shown(0xBF), step.shown);
    }
    Reset("Cs440bx");
    EXPECT_EQ(ReadConfig(kHostBridge, 0x72, 1), 0u);
}

TEST_F(Chipset, SMRAMGrowsWithTheProcessors) {
    // More processors need more pages, up to 128 processors. With hot add, two processors already
    // get the 48 pages of 128, because the others may come later. EFI takes none, so its 200
    // processors aren't refused.
    const struct {
        const char* settings;
        int numVCPUs;
        int numPages;  // -1: refused
    } kCases[] = {
        {"", 64, 32},
        {"", 70, 40},
        {"", 128, 48},
        {"", 129, -1},
        {"chipset.forceLegacySmram = TRUE\n", 65, -1},
        {"vcpu.hotadd = TRUE\n", 2, 48},
        {"firmware = efi\n", 200, 0},
    };
    for (const auto& row : kCases) {
        Start(row.settings);
        PowerOnModules({"AcpiNotifyQueue", "VCPUHotPlug"});
        // The number is replaced after the other modules have powered on, so that just "Smram"
        // sees it, and put back before the next Start.
        const int real = std::exchange(theCurrentVM->numVCPUs, row.numVCPUs);
        guestMemoryTest::vcpusRun = true;  // no tables are made for processors that don't exist
        const bool ok = PowerOnModule("Smram");
        guestMemoryTest::vcpusRun = false;
        theCurrentVM->numVCPUs = real;
        EXPECT_EQ(ok ? static_cast<int>(kSharedSMRAMConfig.Get()->numPages) : -1, row.numPages)
            << row.settings << row.numVCPUs;
    }
}

// ---- The ISA bridge ----------------------------------------------------------------------------

TEST_F(Chipset, RoutesPCILinesToTheInputsThatCanHaveThem) {
    StartMapped();
    // The four PCI lines follow the 16 inputs before them. The span looks into the shared table
    // itself, so it shows later writes, too.
    const std::span routes(kSharedPICRoutes.Get()->inputs + 16, 4);
    // From the lowest byte: 5 is taken; 0x79 loses its bits 4 to 6 and becomes 9; 0x8A has bit 7
    // set, which means no route, 255; 0x0F is 15. The second write asks for 1, 2, 8 and 13, which
    // PCI lines can't have.
    WriteConfig(kISABridge, 0x60, 0x0F8A7905);
    EXPECT_EQ(ReadConfig(kISABridge, 0x60), 0x0F8A0905u);
    EXPECT_THAT(std::vector(routes.begin(), routes.end()), ElementsAre(5, 9, 255, 15));
    WriteConfig(kISABridge, 0x60, 0x0D080201);
    EXPECT_THAT(std::vector(routes.begin(), routes.end()), ElementsAre(255, 255, 255, 255));
}

TEST_F(Chipset, LegacyPortsKeepValuesAndReset) {
    // The rows share one machine and their order counts. On 0xCF9, bit 2 triggers the reset and
    // isn't kept, and bit 1 chooses the hard one. 0xB2 makes no SMI, as none are turned on here.
    const struct {
        uint16_t port;
        uint32_t size, written, read;
        std::vector<std::string> requests;
    } kCases[] = {
        {0xB2, 2, 0x1234, 0x1234, {}},      {0xB3, 1, 0x56, 0x56, {}},
        {0x80, 1, 0x42, 0x42, {}},          {0xED, 1, 0x42, 0xFF, {}},
        {0xCF9, 1, 0x02, 0x02, {}},         {0xCF9, 1, 0x06, 0x02, {"hard reset"}},
        {0xCF9, 1, 0x04, 0, {"CPU reset"}}, {0x92, 1, 0x03, 0x02, {"CPU reset"}},
    };
    StartMapped();
    for (const auto& row : kCases) {
        Out(row.port, row.size, row.written);
        EXPECT_EQ(In(row.port, row.size), row.read) << row.port;
        EXPECT_EQ(TakeRequests(), row.requests) << row.port;
    }
    // Left by the last row, which wrote 0x03 to port 0x92: bit 0 reset the processor, bit 1 opened
    // the gate.
    EXPECT_TRUE(A20_GetFastGate());
}

// ---- Power management --------------------------------------------------------------------------

TEST_F(Chipset, PortsMoveUntilTheyAreLocked) {
    Start();
    WriteConfig(kPowerManagement, 0x40, kPMPorts);
    // Bit 0 is what opens the ports, so 0x40 leaves them closed. Once it has been set, writing 0
    // doesn't close them again.
    WriteConfig(kPowerManagement, 0x80, 0x40);
    EXPECT_EQ(In(PMCNTRL, 2), 0xFFFFu);
    WriteConfig(kPowerManagement, 0x80, 1);
    WriteConfig(kPowerManagement, 0x80, 0);
    EXPECT_EQ(In(PMCNTRL, 2), 0u);
    // Makes 256 moves, so a move has to give up the ports of the one before.
    for (uint32_t base = 0x2000; base < 0x6000;
         base += 0x40) {  // more than the table of ports holds
        WriteConfig(kPowerManagement, 0x40, base);
    }
    PIIX4PM_Lock();
    WriteConfig(kPowerManagement, 0x40, kPMPorts);
    EXPECT_EQ(In(PMTMR, 4), UINT32_MAX);
    // The last base was 0x5FC0, and the timer is still there at + 8. The lock kept the move back
    // to kPMPorts from happening.
    EXPECT_EQ(In(0x5FC8, 4), 0u);
    Reset("Cs440bx");
    WriteConfig(kPowerManagement, 0x40, kPMPorts);
    EXPECT_EQ(In(PMTMR, 4), 0u);
}

TEST_F(Chipset, TimerCountsAndInterruptsOnlyWhileEnabled) {
    StartMapped();
    PassTime(1'000'000'000);
    EXPECT_EQ(In(PMTMR, 4), 3'579'545u);
    // A byte in the middle of the register: 3'579'545 is 0x369E99, so this reads 0x36.
    EXPECT_EQ(In(PMTMR + 2, 1), 3'579'545u >> 16);
    Out(PMEN, 2, 1);
    PassTime(1'343'000'000);  // the top bit changes after 2.3435 seconds
    EXPECT_EQ(LineCount(kSCI), 0u);
    PassTime(1'000'000);
    EXPECT_EQ(LineCount(kSCI), 1u);
    // Disabling lowers the line but keeps the status bit. It takes a 1 written to that bit to
    // clear it, as below.
    Out(PMEN, 1, 0);
    EXPECT_EQ(LineCount(kSCI), 0u);
    EXPECT_EQ(In(PMSTS, 2), 1u);
    Out(PMEN, 1, 1);
    Out(PMSTS, 2, 1);
    EXPECT_EQ(LineCount(kSCI), 0u);
    // Brings the total to 5 seconds. The counter has 24 bits, so it has wrapped once, and its top
    // bit has changed back on the way, which interrupts again.
    PassTime(2'656'000'000);
    EXPECT_EQ(LineCount(kSCI), 1u);
    EXPECT_EQ(In(PMTMR, 4), 5 * 3'579'545u - 0x1000000);
}

TEST_F(Chipset, ButtonNeedsACPIModeAndItsEnableBit) {
    StartMapped();
    EXPECT_TRUE(Chipset_SleepRequest(ChipsetSleepKind::SleepButton));
    EXPECT_EQ(LineCount(kSCI), 0u);
    // Bit 8 of the register, through its upper byte. The press was recorded while disabled, so
    // enabling raises the line at once.
    Out(PMEN + 1, 1, 1);
    EXPECT_EQ(LineCount(kSCI), 1u);
    Out(PMSTS + 1, 1, 1);
    EXPECT_EQ(LineCount(kSCI), 0u);
    EXPECT_EQ(In(GLBSTS, 2), 0u);
    Out(PMCNTRL, 2, 0);
    // Out of ACPI mode the press is refused and leaves no status that would interrupt later.
    EXPECT_FALSE(Chipset_SleepRequest(ChipsetSleepKind::SleepButton));
    EXPECT_EQ(In(PMSTS, 2), 0u);
}

TEST_F(Chipset, SleepStatesEndOrSuspendTheMachine) {
    // Bits 10 to 12 of the control value are the sleep type and bit 13 starts it: 0x2401 is type
    // 1, 0x2C01 type 3, 0x3001 type 4. Type 5 does nothing, nor does type 4 without bit 13. Types
    // 1 and 3 resume with a reset of the processors, type 4 with its status bits.
    const struct {
        uint32_t control;
        std::vector<std::string> requests;
        std::vector<std::string> onResume;
        uint32_t status;  // afterwards
    } kCases[] = {
        {0x2401, {"suspend"}, {"CPUs reset"}, 0},
        {0x2C01, {"suspend"}, {"CPUs reset"}, 0},
        {0x3001, {"suspend"}, {}, 0x8100},
        {0x3401, {}, {}, 0},
        {0x1001, {}, {}, 0},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.control);
        StartMapped();
        Out(PMCNTRL, 2, row.control);
        EXPECT_EQ(TakeRequests(), row.requests);
        TestCheckpoint checkpoint;
        ASSERT_EQ(checkpoint.Save("Cs440bx"), CHECKPOINT_DONE);

        // The checkpoint is restored into a new machine, whose post-power-on step then does what
        // the sleep type asks for.
        Start();
        ASSERT_EQ(checkpoint.Restore("Cs440bx"), CHECKPOINT_DONE);
        Devices_PostPowerOn();
        EXPECT_EQ(TakeRequests(), row.onResume);
        EXPECT_EQ(In(PMCNTRL, 2), row.control & ~0x2000u);
        EXPECT_EQ(In(PMSTS, 2), row.status);
    }

    EXPECT_EQ(In(PLVL3, 1), 0u);
    suspendDone(nullptr, 1);
    EXPECT_EQ(In(PMSTS, 2), 0x8000u);

    Out(PMCNTRL, 2, 0x2001);
    EXPECT_THAT(RunTimers(), ElementsAre(30'000'000));
    // Covers what was requested since the loop, not just by the write of type 0 above.
    EXPECT_THAT(TakeRequests(), ElementsAre("suspend", "off", "off"));
    EXPECT_THAT(SavedConfig(), HasSubstr("softPowerOff = \"TRUE\""));
}

TEST_F(Chipset, OnlineStandbyLastsUntilTheGuestIsWoken) {
    StartMapped("chipset.onlineStandby = TRUE\n");
    Out(PMEN, 2, 0x100);
    Out(PMCNTRL, 2, 0x3001);
    // The same value asks for a suspend in the test above. With online standby the machine keeps
    // running and the processors just count as asleep.
    EXPECT_THAT(TakeRequests(), IsEmpty());
    EXPECT_TRUE(MonitorPIIX4_IsAsleep(nullptr));
    MonitorAction_WakeFromPoweronSuspend();
    bool othersSleep = false;
    // Runs in the middle of the call that ends the sleep, and asks as another processor would. The
    // hook is emptied afterwards, because it would run in later calls as well.
    halvesGuest::duringCalls = [&] { othersSleep = MonitorPIIX4_IsAsleep(nullptr); };
    EXPECT_FALSE(MonitorPIIX4_IsAsleep(nullptr));
    halvesGuest::duringCalls = [] {};
    EXPECT_TRUE(othersSleep) << "and could read a status of 0";
    EXPECT_FALSE(MonitorPIIX4_IsAsleep(nullptr));
    EXPECT_EQ(In(PMSTS, 2), 0x8100u);
    EXPECT_EQ(LineCount(kSCI), 1u);
}

TEST_F(Chipset, OneSMIComesUntilTheFirmwareEndsIt) {
    StartMapped();
    Out(GLBCTL, 4, kSMIsOn);
    Out(0xB2, 1, 0);
    // The second write comes while the first SMI is unserved, so no other is sent.
    Out(0xB2, 1, 0);
    EXPECT_THAT(TakeRequests(), ElementsAre("SMI"));
    Out(GLBCTL, 4, kSMIsOn);  // with the source unserved
    EXPECT_EQ(In(GLBCTL, 4), 1u);
    Out(GLBSTS, 2, 0x20);
    Out(GLBCTL, 4, kSMIsOn);
    EXPECT_EQ(In(GLBCTL, 4), kSMIsOn);

    // A base of 0x302 with the mask 3 covers ports 0x300 to 0x303: the masked bits of the base
    // don't count. Reading 0x304 is outside and 0x300 inside, though no device answers there.
    WriteConfig(kPowerManagement, 0x60, 1 << 21 | 0x3 << 16 | 0x302);
    Out(DEVCTL, 4, 1 << 19);
    In(0x304, 1);
    EXPECT_THAT(TakeRequests(), IsEmpty());
    EXPECT_EQ(In(0x300, 1), 0xFFu);
    EXPECT_THAT(TakeRequests(), ElementsAre("SMI"));
    // Bit 4 can't be cleared here while its cause, bit 25 of DEVSTS, is still set.
    Out(GLBSTS, 2, 0xFFFF);
    EXPECT_EQ(In(GLBSTS, 2), 0x10u);
    Out(DEVSTS, 4, 1 << 25);
    Out(DEVCTL, 4, 0);
    In(0x300, 1);
    EXPECT_EQ(In(GLBSTS, 2), 0u);
}

TEST_F(Chipset, SMBusReadsTheMemoryModules) {
    // Odd addresses read, even ones write. 0x48 transfers a byte and 0x4C a word; 0x54 isn't
    // supported and 0xB1 has no module, so both end with status 4. Without 0x40 in the control
    // value nothing starts. A 9 left in the data registers shows that they weren't touched.
    const struct {
        uint32_t address, command, control;
        uint32_t status, data0, data1;
    } kCases[] = {
        {0xA1, 2, 0x48, 2, 4, 9},   {0xAF, 3, 0x4C, 2, 12, 9}, {0xA1, 35, 0x4C, 2, 0x10, 0},
        {0xA1, 255, 0x4C, 2, 0, 0}, {0xA0, 2, 0x48, 2, 9, 9},  {0xA2, 2, 0x54, 4, 9, 9},
        {0xB1, 2, 0x48, 4, 9, 9},   {0xA1, 2, 0x08, 0, 9, 9},
    };
    StartMapped();
    WriteConfig(kPowerManagement, 0x90, 0x1040);
    EXPECT_EQ(In(0x1040, 1), 0xFFu);
    WriteConfig(kPowerManagement, PCI_REG_COMMAND, kPCICommandIO);
    for (const auto& row : kCases) {
        // The order matters: 0xFF clears the old status first, and the control register comes last
        // because it starts the transfer.
        for (const auto& [offset, value] : {std::pair(0, 0xFFu),
                                            {5, 9u},
                                            {6, 9u},
                                            {4, row.address},
                                            {3, row.command},
                                            {2, row.control}}) {
            Out(static_cast<uint16_t>(0x1040 + offset), 1, value);
        }
        EXPECT_THAT((std::array{In(0x1040, 1), In(0x1045, 1), In(0x1046, 1)}),
                    ElementsAre(row.status, row.data0, row.data1))
            << &row - kCases;
    }
}

// ---- Events and their queues -------------------------------------------------------------------

TEST_F(Chipset, QueueHoldsItsEventUntilAllIsCompleted) {
    using Completions = std::vector<std::pair<uint64_t, uint32_t>>;
    StartMapped();
    Completions completions;
    const AcpiNotifyClientPtr client = AcpiNotifyQueue_AddClient(
        nullptr, 7,
        [](void* data, uint64_t tag, uint32_t status) {
            static_cast<Completions*>(data)->emplace_back(tag, status);
        },
        &completions);
    const uint32_t payload[] = {0x11223344};
    AcpiNotifyClient_Post(client.get(), 100, payload);
    // This client is gone as soon as the line ends, but its event stays in the queue and is read
    // below as 8.
    AcpiNotifyClient_Post(AcpiNotifyQueue_AddClient(nullptr, 8, nullptr, nullptr).get(), 101, {});
    EXPECT_EQ(LineCount(kSCI), 0u);
    Out(GPEN, 1, 0xFF);
    Out(GPEN + 1, 1, 0xFF);
    EXPECT_EQ(In(GPEN, 2), 0x0F85u);
    // Starts two bytes before the event: two zero bytes, the number 7 in four, then the lower half
    // of the payload.
    EXPECT_EQ(Read(kExtCfg + 0x102, 8), 0x3344000000070000u);

    Write(kExtCfg + 0x100, 2, 1);  // too short
    Write(kExtCfg + 0x100, 4, 55);
    // Clears nothing that lasts, since the second event is waiting and holds the bit.
    Out(GPSTS, 1, 0xFF);
    EXPECT_EQ(LineCount(kSCI), 1u);
    EXPECT_EQ(Read(kExtCfg + 0x104, 8), 8u);
    Write(kExtCfg + 0x100, 4, 56);
    Write(kExtCfg + 0x100, 4, 57);
    EXPECT_THAT(TakeLog(), HasSubstr("Spurious ACPI event completion, data 0x00000039."));
    EXPECT_EQ(completions, (Completions{{100, 55}}));
    EXPECT_EQ(LineCount(kSCI), 1u);
    Out(GPSTS, 1, 4);
    EXPECT_EQ(LineCount(kSCI), 0u);

    // Sources 0 and 31 share a status bit, so it stays until both are withdrawn. No write by the
    // guest is needed then.
    Chipset_SetGPESource(0, true);
    Chipset_SetGPESource(31, true);
    Chipset_SetGPESource(0, false);
    EXPECT_EQ(In(GPSTS + 1, 1), 2u);
    Chipset_SetGPESource(31, false);
    EXPECT_EQ(LineCount(kSCI), 0u);
}

// ---- The extended configuration space ----------------------------------------------------------

TEST_F(Chipset, ExtendedSpaceRoutesAccessesAcrossRegionsAndGaps) {
    StartMapped();
    std::array<uint8_t, 4> bytes = {1, 2, 3, 4};
    // Serves one byte whatever the length, so the rest has to be asked for again from where the
    // handler stopped.
    const auto readOne = [](void* data, uint32_t offset, uint32_t, void* buffer) {
        return ExtCfgDevice_ReadBytes({static_cast<uint8_t*>(data), 4}, offset, 1, buffer);
    };
    const auto write = [](void* data, uint32_t offset, uint32_t length, void* buffer) {
        memcpy(static_cast<uint8_t*>(data) + offset, buffer, length);
        return length;
    };
    const auto refuse = [](void*, uint32_t, uint32_t, void*) { return 0u; };
    // Registered out of order of address, with a gap at 0x804. The read below crosses the gap, all
    // of "first" and both bytes of "second".
    ExtCfgDevice_RegisterRegion("second", 0x805, 2, readOne, nullptr, bytes.data());
    ExtCfgDevice_RegisterRegion("third", 0x807, 4, refuse, refuse, nullptr);
    ExtCfgRegionPtr first(
        ExtCfgDevice_RegisterRegion("first", 0x800, 4, readOne, write, bytes.data()));
    EXPECT_EQ(Read(kExtCfg + 0x7FF, 8), 0x0201000403020100u);
    EXPECT_EQ(Read(kExtCfg + 0x806, 4), 2u);
    Write(kExtCfg + 0x802, 8, UINT64_MAX);
    // Of the eight bytes written, two reach "first"; the others meet the gap, a region without a
    // write handler, and one that refuses.
    EXPECT_THAT(bytes, ElementsAre(1, 2, 0xFF, 0xFF));

    WriteConfig(kHostBridge, 0x40, 0x1060);
    Out(0x1060, 2, 0x801);
    EXPECT_EQ(In(0x1064, 2), 0xFF02u);
    first.reset();
    EXPECT_EQ(In(0x1064, 2), 0u);
    Out(0x1060, 4, UINT32_MAX);
    EXPECT_EQ(In(0x1064, 4), 0u);

    WriteConfig(kHostBridge, 0x40, UINT32_MAX);
    EXPECT_EQ(ReadConfig(kHostBridge, 0x40), 0xFFE1u);
    // The result is all ones only if both reads are: the old window is gone, and there is none at
    // 0xFFE0 either.
    EXPECT_EQ(In(0x1064, 4) & In(0xFFE4, 4), UINT32_MAX);
    ExtCfgDevice_Lock();
    WriteConfig(kHostBridge, 0x44, 0);
    EXPECT_EQ(Read(kExtCfg + 0x805, 1), 1u);
    Reset("ExtCfgDevice");
    EXPECT_EQ(Read(kExtCfg + 0x805, 1), 0xFFu);

    Start("virtualHW.version = 4\n");
    EXPECT_EQ(ExtCfgDevice_RegisterRegion("none", 0, 4, readOne, nullptr, nullptr), nullptr);
    WriteConfig(kHostBridge, 0x44, kExtCfg);
    EXPECT_EQ(ReadConfig(kHostBridge, 0x44), 0u);
}

// ---- Checkpoints -------------------------------------------------------------------------------

TEST_F(Chipset, ComesBackAsItWasSaved) {
    constexpr const char* kGroups[] = {"acpiGPE", "Cs440bx", "ExtCfgDevice", "AcpiNotify"};
    StartMapped();
    WriteConfig(kHostBridge, 0x58, 0x00031000);
    WriteConfig(kHostBridge, 0x72, 0x48, 1);
    WriteConfig(kHostBridge, 0xC4, 0xF0000003);
    WriteConfig(PCI_BDF(0, 1, 0), PCI_REG_MEMORY_WINDOW, 0xD000C000);
    Out(0x80, 1, 0x33);
    Out(PMEN, 2, 1);
    Out(GPEN, 2, 4);
    const uint32_t payload[] = {9};
    AcpiNotifyClient_Post(AcpiNotifyQueue_AddClient(nullptr, 7, nullptr, nullptr).get(), 1,
                          payload);
    std::map<std::string, TestCheckpoint> saved;
    for (const char* group : kGroups) {
        ASSERT_EQ(saved[group].Save(group), CHECKPOINT_DONE) << group;
    }
    // Saving clears the marks of change, and one port write sets them again.
    EXPECT_FALSE(TestCheckpoint::SaveNeeded("Cs440bx"));
    Out(0x80, 1, 0x34);
    EXPECT_TRUE(TestCheckpoint::SaveNeeded("Cs440bx"));

    const auto restart = [&] {
        Start();
        PowerOnModules({"AcpiNotifyQueue", "Smram"});
    };
    restart();
    for (const char* group : kGroups) {
        ASSERT_EQ(saved[group].Restore(group), CHECKPOINT_DONE) << group;
    }
    // Saving the restored machine once more has to give equal contents, which finds state that a
    // restore drops or alters.
    for (const char* group : kGroups) {
        TestCheckpoint again;
        again.Save(group);
        EXPECT_EQ(again, saved[group]) << group;
    }
    EXPECT_EQ(Shadow(), "m-------rrrrpppp");
    EXPECT_EQ(Shown(0xA0), 'm');
    // Function 00:01.0 lies at 0x8000 in the PCI Express window, and 0x20 is its memory window
    // register.
    EXPECT_EQ(Read(0xF0008020, 4), 0xD000C000u);
    EXPECT_EQ(Read(kExtCfg + 0x104, 8), 0x900000007u);
    Out(GPSTS, 2, 4);
    EXPECT_EQ(LineCount(kSCI), 1u);
    PassTime(3'000'000'000);
    EXPECT_EQ(In(PMSTS, 2), 1u);

    const struct {
        const char* group;
        CheckpointItem item;
        uint32_t value;
    } kDamages[] = {
        {"Cs440bx", "version2", 64},
        {"Cs440bx", "biosRomSize", 0x100000},
        {"AcpiNotify", {"anq.entry.size", 0, 0}, 3},
        {"AcpiNotify", {"anq.entry.size", 0, 0}, 253},
        {"AcpiNotify", {"anq.entry.count", 0}, UINT32_MAX},
    };
    for (const auto& damage : kDamages) {
        // A failed restore may leave some of its values behind, so the next case gets a new
        // machine.
        restart();
        TestCheckpoint damaged = saved[damage.group];
        damaged.Set(damage.item, damage.value);
        EXPECT_EQ(damaged.Restore(damage.group), CHECKPOINT_FAILED) << damage.item.name;
    }

    // 0x20 isn't among the known bits 0xF85. The restore succeeds all the same, logs the pending
    // bit, and drops the bit from the enables: 0x24 becomes 4.
    saved["acpiGPE"].Set({"gpe.status", 0}, 0x20u);
    saved["acpiGPE"].Set({"gpe.enable", 0}, 0x24u);
    EXPECT_EQ(saved["acpiGPE"].Restore("acpiGPE"), CHECKPOINT_DONE);
    EXPECT_THAT(TakeLog(), HasSubstr("(index=0, pending=00000020, known=00000F85)"));
    EXPECT_EQ(AcpiGPE_ReadEnable(0), 4u);
}

}  // namespace
