// The guest's memory map, with the test in the monitor's place.
#include "vmcore/memory/physMem.h"

#include <atomic>
#include <cstring>
#include <thread>
#include <tuple>
#include <vector>

#include "lib/misc/page.h"
#include "qev/main/testing/modules.h"
#include "vmcore/memory/busMem.h"
#include "vmcore/memory/memSched.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/testing/guestMemoryTest.h"
#include "vmcore/userCalls.h"

using machineTest::logged;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr uint64_t kPage = kPageSize;
// A hole refuses writes as well, so both bits are expected in its flags: 0x60000000.
constexpr uint32_t kHole = PHYSMEM_RUN_HOLE | PHYSMEM_RUN_PROTECTED;

// One run of the table in a form that is easy to expect. It holds the BPN of the first page where
// PhysMemRun has a delta, so a row can be checked without knowing where the previous run ended.
struct Seen {
    uint64_t last;
    uint32_t flags;
    uint64_t bpn;  // of its first page; 0 in a hole

    bool operator==(const Seen&) const = default;
};
void PrintTo(const Seen& run, std::ostream* out) {
    *out << std::hex << "{" << run.last << ", " << run.flags << ", " << run.bpn << "}";
}

class PhysMem : public guestMemoryTest::GuestMemory {
  protected:
    // The table as the monitor gets it, without the numbers of mappings.
    std::vector<Seen> FetchTable() {
        // The table is larger than a request can carry, so it arrives as three pages, 12,288 bytes
        // for a table of 12,272. Each page is copied out before the next request is made, and the
        // 16 bytes left over are ignored.
        std::vector<uint8_t> bytes;
        for (uint64_t page = 0; page < 3; page++) {
            PhysMemRequest request = {};
            request.tablePage = page;
            const uint8_t* data = Request(PHYSMEM_REQUEST_FETCH_TABLE, request).table;
            bytes.insert(bytes.end(), data, data + kPage);
        }
        PhysMemGlobalTable table;
        memcpy(&table, bytes.data(), sizeof table);
        std::vector<Seen> runs;
        uint64_t first = 0;
        for (uint32_t i = 0; i < table.count; i++) {
            const PhysMemRun& run = table.runs[i];
            // Mapping numbers depend on what was mapped before, so they are masked out and only
            // the hole, aperture and protection bits are compared.
            const uint32_t flags = run.flags & ~PHYSMEM_RUN_MAPPING;
            // The delta is added to the first GPPN of the run, modulo 2^64. In a hole the sum
            // names no page, so 0 stands there.
            runs.push_back({run.last, flags, (flags & PHYSMEM_RUN_HOLE) ? 0 : first + run.delta});
            first = run.last + 1;
        }
        return runs;
    }
    void Protect(uint64_t bpn, uint32_t numPages, bool add) {
        PhysMemRequest request = {};
        request.protect = {bpn, numPages, 0, add};
        Request(PHYSMEM_REQUEST_PROTECT, request);
    }
    static uint32_t CreateROM(uint64_t numPages, uint8_t content) {
        const uint32_t region = PhysMem_CreateBackedRegion(numPages, 0, "Rom", 59);
        memset(physMemRegionsQEV[region].data, content, numPages * kPage);
        return region;
    }
    // Reads as a virtual CPU would, through the map that was last made. Where no memory answers,
    // the tests expect 0xFF, while untouched main memory gives 0.
    static uint8_t ReadByte(uint64_t address) {
        uint8_t value;
        PhysMem_Read(address, &value, 1, 0, PHYSMEM_REQUESTER_CPU);
        return value;
    }
};

// Main memory is mapped from GPPN 0, so below the devices' addresses kMain + n is the page seen at
// GPPN n.
constexpr uint64_t kMain = PhysMem_BPN(kPhysMemMainMemory, 0);

TEST_F(PhysMem, PrioritiesDecideWhatIsSeen) {
    EXPECT_THAT(FetchTable(), ElementsAre(Seen{0x3FF, 0, kMain}, Seen{0xFFFFFFFF, kHole, 0}));

    const uint32_t rom = CreateROM(4, 'r');
    // Two pages of the region, beginning with its page 1, go to GPPNs 0x100 and 0x101. Main memory
    // resumes at 0x102 with its page 0x102, not 0x100: what is covered is skipped, not moved.
    const uint32_t mapping =
        PhysMem_MapRegionRange(rom, 0x100, kPhysMemAllVCPUs, 1, 2, PHYSMEM_PRIORITY_DEVICE);
    EXPECT_THAT(FetchTable(),
                ElementsAre(Seen{0xFF, 0, kMain}, Seen{0x101, 0, PhysMem_BPN(rom, 1)},
                            Seen{0x3FF, 0, kMain + 0x102}, Seen{0xFFFFFFFF, kHole, 0}));
    EXPECT_EQ(ReadByte(0x100 * kPage), 'r');
    EXPECT_EQ(ReadByte(0x102 * kPage), 0);

    // Among equals, the region made later.
    const uint32_t other = CreateROM(1, 'o');
    // Cleared so that the message found below must come from the next mapping. It overlaps the
    // earlier one only at GPPN 0x101, and the log gives first and last page addresses of both.
    logged.clear();
    PhysMem_MapRegion(other, 0x101, PHYSMEM_PRIORITY_DEVICE);
    EXPECT_THAT(logged,
                HasSubstr("Memory regions  (0x100000, 0x101000) and  (0x101000, 0x101000)"));
    EXPECT_EQ(ReadByte(0x101 * kPage), 'o');

    // Hidden mappings don't split what covers them.
    const uint32_t hidden = PhysMem_MapRegion(other, 0x200, 1);
    EXPECT_EQ(FetchTable().size(), 5u);
    PhysMem_UnmapRegion(hidden);
    PhysMem_UnmapRegion(mapping);
    EXPECT_EQ(ReadByte(0x100 * kPage), 0);
    EXPECT_EQ(ReadByte(0x101 * kPage), 'o');
}

TEST_F(PhysMem, ProtectsExactlyThePagesThatTheMonitorNames) {
    const Seen protectedRun = {0x11, PHYSMEM_RUN_PROTECTED, kMain + 0x10};
    // The second call overlaps the first and adds page 0x11. Protection is a property of the page
    // and isn't counted, so the result is a single run of 0x10 and 0x11.
    Protect(kMain + 0x10, 1, true);
    Protect(kMain + 0x10, 2, true);
    EXPECT_THAT(FetchTable(),
                ElementsAre(Seen{0xF, 0, kMain}, protectedRun, Seen{0x3FF, 0, kMain + 0x12},
                            Seen{0xFFFFFFFF, kHole, 0}));
    const uint8_t value = 'w';
    // A write to a protected page is dropped, and the byte keeps its old value.
    PhysMem_Write(0x10 * kPage, &value, 1, 0, PHYSMEM_REQUESTER_CPU);
    EXPECT_EQ(ReadByte(0x10 * kPage), 0);

    Protect(kMain + 0x20, 9, true);
    // Clears 0x11 up to 0x24. Of the first range 0x10 is left, and of the second, 0x20 to 0x28,
    // the pages from 0x25 on.
    Protect(kMain + 0x11, 0x14, false);  // the end of the first, the start of the second
    EXPECT_THAT(
        FetchTable(),
        ElementsAre(Seen{0xF, 0, kMain}, Seen{0x10, PHYSMEM_RUN_PROTECTED, kMain + 0x10},
                    Seen{0x24, 0, kMain + 0x11}, Seen{0x28, PHYSMEM_RUN_PROTECTED, kMain + 0x25},
                    Seen{0x3FF, 0, kMain + 0x29}, Seen{0xFFFFFFFF, kHole, 0}));
    // Clearing 0x26 splits 0x25 to 0x28 in two and puts an open run between them, so six runs
    // become eight.
    Protect(kMain + 0x26, 1, false);  // the middle
    EXPECT_EQ(FetchTable().size(), 8u);
    // Once the flags are equal, neighbouring runs must join again. Page 0x3FF is left out of the
    // range but was not protected, so main memory becomes one run.
    Protect(kMain, 0x3FF, false);
    EXPECT_EQ(FetchTable().size(), 2u);
}

TEST_F(PhysMem, VirtualCPUsSeePagesOfTheirOwn) {
    const uint32_t apic = PhysMem_CreateBackedRegion(2, PHYSMEM_REGION_PER_VCPU, "LocalApic", 59);
    lapicPtrs[0]->regionIndex = lapicPtrs[1]->regionIndex = apic;
    const auto maps = [](int vcpu) {
        return SharedArea_GetPerVCPU<PhysMemLocalMaps>(vcpu, "physMemLocalMapsQEV");
    };
    // Virtual CPU 0 gets page 0 of the region at GPPN 0x3FE. Until virtual CPU 1 has its own page
    // at the same place, the virtual CPUs are not uniform.
    PhysMem_MapRegionRange(apic, 0x3FE, 0, 0, 1, PHYSMEM_PRIORITY_DEVICE);
    EXPECT_FALSE(thePhysMem->uniformVCPUs);
    const uint32_t second = PhysMem_MapRegionRange(apic, 0x3FE, 1, 1, 1, PHYSMEM_PRIORITY_DEVICE);
    EXPECT_TRUE(thePhysMem->uniformVCPUs);
    EXPECT_EQ(FetchTable().size(), 2u) << "devices see main memory there";

    const PhysMemLookupTable<3>& overlay = maps(1)->overlay;
    ASSERT_EQ(overlay.count, 3u);
    EXPECT_EQ(std::tuple(overlay.runs[0].last, overlay.runs[0].flags),
              std::tuple(0x3FDu, +PHYSMEM_RUN_USE_GLOBAL));
    // The last GPPN plus the delta is the BPN of the last page of a run. This run is one page
    // long, so that is also its only page.
    EXPECT_EQ(overlay.runs[1].last + overlay.runs[1].delta, PhysMem_BPN(apic, 1));
    const PhysMemLookupTable<53>& lookup = maps(1)->lookup;
    // A table that stood alone would need four runs here: main memory, the private page, main
    // memory's page 0x3FF and the hole. Three suffice because the parts around the private page
    // are left to the global table.
    ASSERT_EQ(lookup.count, 3u);
    EXPECT_EQ(lookup.runs[1].last + lookup.runs[1].delta, PhysMem_BPN(apic, 1));

    // With its private page gone, one run covers all GPPNs for virtual CPU 1. The table of virtual
    // CPU 0 must not change.
    PhysMem_UnmapRegion(second);
    EXPECT_EQ(maps(1)->overlay.count, 1u);
    EXPECT_EQ(maps(0)->overlay.count, 3u);
}

TEST_F(PhysMem, TheApertureGivesWayToDMARemapping) {
    // Slot n of the aperture shows the n-th of these pages, in any order. The bus error page marks
    // a slot that has no memory behind it.
    const uint64_t bpns[] = {kMain + 5, kMain + 3, PhysMem_BPN(kPhysMemBusError, 0)};
    PhysMem_Write(5 * kPage, "five", 4, 0, PHYSMEM_REQUESTER_CPU);
    PhysMem_Write(3 * kPage, "three", 5, 0, PHYSMEM_REQUESTER_CPU);
    PhysMem_SetGart(0x1000, bpns, 0, PHYSMEM_PRIORITY_DEVICE);
    EXPECT_EQ(ReadByte(0x1000 * kPage), 'f');
    EXPECT_EQ(ReadByte(0x1001 * kPage), 't');
    EXPECT_EQ(PhysMem_GPPNToBPN(0x1001, 0, PHYSMEM_REQUESTER_CPU), kMain + 3);
    PhysMem_Write(0x1002 * kPage, "none", 4, 0, PHYSMEM_REQUESTER_CPU);
    EXPECT_EQ(ReadByte(0x1002 * kPage), 0xFF) << "a hole stays one";
    EXPECT_TRUE(thePhysMem->gartInUse && thePhysMem->gartChangedPublished);

    const uint8_t* table = Request(PHYSMEM_REQUEST_FETCH_GART).table;
    // Five bytes a slot: page 5 of region 1, page 3 of region 1, then page 0 of region 0 for the
    // bus error. The slots behind those that were given are all ones.
    const uint8_t start[] = {5, 0, 0, 0, 1, 3, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0xFF, 0xFF, 0xFF};
    EXPECT_EQ(memcmp(table, start, sizeof start), 0);

    PhysMem_SetDmaExt(true, PHYSMEM_DMA_REMAPPING);
    PhysMem_Rebuild();
    PhysMem_Rebuild();
    EXPECT_THAT(logged, HasSubstr("DMAR and the GART are incompatible"));
    EXPECT_EQ(ReadByte(0x1000 * kPage), 0xFF);
    EXPECT_TRUE(thePhysMem->gartDisabled && !thePhysMem->gartInUse);
    // The aperture is only suspended while DMA remapping is on. Its pages come back here without
    // another PhysMem_SetGart.
    PhysMem_SetDmaExt(false, PHYSMEM_DMA_REMAPPING);
    PhysMem_Rebuild();
    EXPECT_EQ(ReadByte(0x1000 * kPage), 'f');

    // A shorter list replaces the whole table. Byte 5 is the first of slot 1, which must be ones
    // again and not keep its old page 3.
    PhysMem_SetGart(0x1000, std::span(bpns).first(1), 0, PHYSMEM_PRIORITY_DEVICE);
    table = Request(PHYSMEM_REQUEST_FETCH_GART).table;
    EXPECT_EQ(std::vector(table, table + 6), (std::vector<uint8_t>{5, 0, 0, 0, 1, 0xFF}));
    PhysMem_RemoveGart();
    EXPECT_EQ(ReadByte(0x1000 * kPage), 0xFF);
}

TEST_F(PhysMem, TheMonitorTakesChangesOverWhileVirtualCPUsRun) {
    const uint32_t rom = CreateROM(1, 'r');
    // While virtual CPUs run, a new mapping may not take effect at once. It only posts a message,
    // and reads still find main memory until TakeOverMap has played the monitor's part.
    guestMemoryTest::vcpusRun = true;
    PhysMem_MapRegion(rom, 0x100, PHYSMEM_PRIORITY_DEVICE);
    ASSERT_EQ(guestMemoryTest::messages.size(), 1u);
    EXPECT_EQ(guestMemoryTest::messages[0].Kind(), MONITOR_MSG_MEMORY_MAP);
    EXPECT_EQ(ReadByte(0x100 * kPage), 0);
    TakeOverMap();
    EXPECT_EQ(ReadByte(0x100 * kPage), 'r');
    EXPECT_FALSE(MXUser_IsCurThreadHoldingRecLock(physMemLock));
}

TEST_F(PhysMem, LocksPagesForTheMonitor) {
    const auto ask = [&](uint64_t bpn, uint32_t access) {
        PhysMemRequest request = {};
        request.bpn = bpn;
        request.access = access;
        const PhysMemRequest& answer = Request(PHYSMEM_REQUEST_LOCK_PAGE, request);
        return std::tuple(answer.result, answer.mpn, answer.pageFlags);
    };
    constexpr uint64_t kNone = 0x3FFFFFFFFF;
    const uint64_t mpn =
        reinterpret_cast<uintptr_t>(physMemRegionsQEV[1].readable) / kPage + 7;  // as vmmon has it
    // The count of used pages must rise by one for the page, although it is asked for twice below,
    // and fall back when it is unlocked.
    const uint32_t before = OvhdMem_GetPagesUsed(OvhdUser_MainMem);
    // A query reports the state without locking. The untouched page is zero and has no MPN yet.
    EXPECT_EQ(ask(kMain + 7, PHYSMEM_LOCK_QUERY),
              std::tuple(-1, kNone, uint32_t{PHYSMEM_REPORT_ZERO}));
    EXPECT_EQ(ask(kMain + 7, 0), std::tuple(-1, mpn, 0x8u));
    // Asking again for writing keeps the MPN and adds the written bit: 0x8 | 0x20 is 0x28.
    EXPECT_EQ(ask(kMain + 7, PHYSMEM_LOCK_FOR_WRITING), std::tuple(-1, mpn, 0x28u));
    EXPECT_EQ(OvhdMem_GetPagesUsed(OvhdUser_MainMem), before + 1);

    struct Query {
        uint64_t reserved;
        uint64_t count;
        uint64_t bpns[240];
        uint64_t mpns[240];
        uint8_t flags[240];
    };
    *block_.As<Query>() = {.reserved = 0, .count = 2, .bpns = {kMain + 7, kMain + 8}};
    UserCall_GetEntry(USERCALL_QUERY_PAGES)->handler(&block_);
    EXPECT_EQ(block_.As<Query>()->mpns[0], mpn);
    // The 0x28 of the lock request plus bit 0x1, which the unlocked neighbour has too.
    // PHYSMEM_REPORT_ZERO, 0x200, doesn't fit in these bytes.
    EXPECT_EQ(block_.As<Query>()->flags[0], 0x29);
    EXPECT_EQ(block_.As<Query>()->mpns[1], kNone);
    EXPECT_EQ(block_.As<Query>()->flags[1], 0x1);

    EXPECT_EQ(PhysMem_UnlockPage(kMain + 7), -1);
    // Unlocking also clears the written bit, but the page doesn't count as zero again, so the
    // report is 0 and not 0x200.
    EXPECT_EQ(ask(kMain + 7, PHYSMEM_LOCK_QUERY), std::tuple(-1, kNone, 0u));
    EXPECT_EQ(OvhdMem_GetPagesUsed(OvhdUser_MainMem), before);

    struct Adjust {
        uint64_t bpn;
        int32_t delta;
    };
    *block_.As<Adjust>() = {kMain + 7, 3};
    UserCall_GetEntry(USERCALL_ADJUST_PAGE_COUNTER)->handler(&block_);
    *block_.As<Adjust>() = {kMain + 7, -1};
    UserCall_GetEntry(USERCALL_ADJUST_PAGE_COUNTER)->handler(&block_);
    EXPECT_EQ(PhysMem_GetPageEntry(1, 7)->count, 2);
}

// Raised by QEV_WaitForHostMemory below and read by the region's lockPage, which as a lambda
// without captures needs it at namespace scope. Nothing resets it, so the test relies on no
// earlier wait in the process.
int waits;

TEST_F(PhysMem, WaitsForTheHostsMemoryWithoutTheLock) {
    constexpr PhysMemRegionFns kFns = {
        .lockPage =
            [](bool, uint64_t, uint32_t, uint64_t* mpn, void*) {
                *mpn = 42;
                return waits < 2 ? kPhysMemPageNoMemory : kPhysMemPageDone;
            },
    };
    const uint32_t region = PhysMem_CreateCustomRegion(1, 0, "Scarce", kFns, nullptr, 59);
    PhysMemRequest request = {};
    request.bpn = PhysMem_BPN(region, 0);
    // With this bit the refusal goes straight back to the monitor. Without it, the page is refused
    // at 0 and 1 waits and granted at 2, all within one request.
    request.access = PHYSMEM_LOCK_TRY_ONCE;
    EXPECT_EQ(Request(PHYSMEM_REQUEST_LOCK_PAGE, request).result, kPhysMemPageNoMemory);
    EXPECT_EQ(waits, 0);
    request.access = 0;
    EXPECT_EQ(Request(PHYSMEM_REQUEST_LOCK_PAGE, request).mpn, 42u);
    EXPECT_EQ(waits, 2);
}

// What the callback saw. It is written on the thread of the virtual CPU and read only after the
// join, so it needs no lock of its own.
struct Registers {
    MXUserRecLock* lock;
    bool bothHeld;
    uint64_t offset;
};
void AccessRegisters(void* data, uint64_t busAddress, uint32_t size, uint32_t direction,
                     void* buffer) {
    auto* registers = static_cast<Registers*>(data);
    registers->bothHeld = MXUser_IsCurThreadHoldingRecLock(registers->lock) &&
                          MXUser_IsCurThreadHoldingRecLock(theCurrentVM->vmLock);
    registers->offset = busAddress & kPhysMemBusOffsetMask;
    if ((direction & PHYSMEM_DIRECTION_READ) != 0) {
        memset(buffer, 0xAB, size);
    }
}

// A device's lock of a low rank comes before the VM lock: whoever holds it can have the VM lock.
TEST_F(PhysMem, RegistersAreServedUnderTheDevicesLock) {
    MXRecLock shared = {};
    Registers registers = {MX_CreateBoundRecLock(&shared, 500), false, 0};
    const uint32_t region = PhysMem_CreateUserMMIORegion(1, 0, "Registers", AccessRegisters,
                                                         registers.lock, &registers);
    ASSERT_NE(region, kPhysMemNoRegion);
    PhysMem_MapRegion(region, 0x2000, PHYSMEM_PRIORITY_DEVICE);
    EXPECT_EQ(ReadByte(0x2000 * kPage), 0xFF) << "devices don't reach registers";

    MXUser_AcquireRecLock(registers.lock);
    std::thread vcpu([&] {
        PhysMemRequest request = {};
        // A bus address is a BPN times the page size, so the region number moves up by 32 + 12 =
        // 44 bits. The low part, 0x10, is the offset the callback must find.
        request.mmio.busAddress = uint64_t{region} << 44 | 0x10;
        request.mmio.index = thePhysMem->regions[region].callbackValue - 4096;
        request.mmio.size = 4;
        request.mmio.direction = PHYSMEM_DIRECTION_READ;
        EXPECT_EQ(Request(PHYSMEM_REQUEST_USER_MMIO, request).mmio.data[3], 0xAB);
    });
    // Without this wait the attempt below could succeed merely because the other thread had not
    // reached its locks yet.
    while (shared.lock.state < 2) {  // until it waits
        std::this_thread::yield();
    }
    // Only tried, not awaited: if the other thread held the VM lock while it waits for the
    // device's, blocking here would be a deadlock.
    const bool gotVMLock = MXUser_TryAcquireRecLock(theCurrentVM->vmLock);
    EXPECT_TRUE(gotVMLock);
    if (gotVMLock) {
        MXUser_ReleaseRecLock(theCurrentVM->vmLock);
    }
    MXUser_ReleaseRecLock(registers.lock);
    vcpu.join();
    EXPECT_TRUE(registers.bothHeld);
    EXPECT_EQ(registers.offset, 0x10u);
    MXUser_DestroyRecLock(registers.lock);
}

TEST_F(PhysMem, RegionsHaveFixedAndRisingNumbers) {
    const auto create = [](const char* name, uint32_t flags) {
        return PhysMem_CreateBackedRegion(1, flags, name, 59);
    };
    const uint32_t first = create("MainMemory", 0);
    EXPECT_EQ(first, 67u);
    EXPECT_EQ(create("Low", PHYSMEM_REGION_LOW_INDEX), 2u);
    // The name alone selects this fixed number, since the flags are those of an ordinary region.
    // It uses up none of the rising numbers, so the loop goes on at first + 1.
    EXPECT_EQ(create("EPC", 0), kPhysMemEPC);
    for (uint32_t region = first + 1; region < kPhysMemRegions; region++) {
        ASSERT_EQ(create("Rom", 0), region);
    }
    EXPECT_EQ(create("One", 0), kPhysMemNoRegion);
    EXPECT_THAT(logged, HasSubstr("Failed to allocate memory handle for One\n"));
    // The 139 are the one-page regions 67 to 205, and the 2 are Low and EPC. The refused region
    // adds nothing.
    EXPECT_EQ(PhysMem_TotalPages(), 1024u + 1 + 139 + 2);
}

TEST_F(PhysMem, RangesEndWithTheGuestsAddresses) {
    const uint64_t top = uint64_t{1} << PhysMem_GetPhysBits();
    struct {
        uint64_t address;
        uint64_t length;
        // The end is exclusive, so a range may reach exactly to the top, but an empty one is
        // invalid. In {1, UINT64_MAX} and {UINT64_MAX, 1} the sum wraps to 0 and must not pass for
        // a small end.
        bool valid;
    } const cases[] = {
        {0, 1, true},    {0, 0, false},          {top - 1, 1, true},     {top - 1, 2, false},
        {top, 1, false}, {1, UINT64_MAX, false}, {UINT64_MAX, 1, false}, {0, top, true},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(PhysMem_IsValidRange(row.address, row.length), row.valid)
            << std::hex << row.address << " " << row.length;
    }
    // The third page is the first one beyond the top. One bad page makes the whole list invalid.
    const uint64_t gppns[] = {0, top / kPage - 1, top / kPage};
    EXPECT_TRUE(PhysMem_ArePagesValid(gppns, 2));
    EXPECT_FALSE(PhysMem_ArePagesValid(gppns, 3));
}

TEST_F(PhysMem, MemoryGoesOnAboveTheDevicesAddresses) {
    PowerOffMemory();
    // 4096 MB are 0x100000 pages. The first 0xC0000 lie below 3 GB, and the other 0x40000 follow
    // from 4 GB on, GPPNs 0x100000 to 0x13FFFF. The region itself has no gap: its page 0xC0000
    // comes next.
    Configure("virtualHW.version = 16\nmemsize = 4096\n");
    PowerOn();
    EXPECT_THAT(FetchTable(),
                ElementsAre(Seen{0xBFFFF, 0, kMain}, Seen{0xFFFFF, kHole, 0},
                            Seen{0x13FFFF, 0, kMain + 0xC0000}, Seen{0xFFFFFFFF, kHole, 0}));
}

TEST_F(PhysMem, RefusesAddressesThatAreTooWide) {
    PowerOffMemory();
    Configure("memsize = 4\nmonitor.phys_bits = 44\n");
    // The machine is started without its modules so that PhysMem can be powered on by itself and
    // its refusal seen. A refused power-on must leave no lock behind.
    StartMachine();
    EXPECT_FALSE(PowerOnModule("PhysMem"));
    const auto messages = Msg_TakeList();
    ASSERT_FALSE(messages.messages.empty());
    EXPECT_EQ(messages.messages.front().id, "msg.physmem.badPhysBitsSize");
    EXPECT_EQ(physMemLock, nullptr);
    StopMachine();
}

// Readers see the page of one of the regions, whole, whenever they look.
TEST_F(PhysMem, MayBeReadWhileItChanges) {
    const uint32_t a = CreateROM(1, 'a');
    const uint32_t b = CreateROM(1, 'b');
    PhysMem_MapRegion(a, 0x100, PHYSMEM_PRIORITY_DEVICE);
    std::atomic<bool> stop = false;
    std::atomic<int> seen[2] = {};
    std::vector<std::thread> readers;
    for (int i = 0; i < 2; i++) {
        readers.emplace_back([&] {
            PhysMem_RegisterThread();
            while (!stop) {
                char bytes[8];
                PhysMem_Read(0x100 * kPage + 8, bytes, sizeof bytes, 0, PHYSMEM_REQUESTER_CPU);
                const char first = bytes[0];
                // Main memory lies beneath both and would give 0, so this also catches a moment in
                // which neither is mapped. It keeps the index into seen at 0 or 1, too.
                ASSERT_TRUE(first == 'a' || first == 'b');
                // Eight equal bytes show that a read didn't take part of its data from one page
                // and part from the other.
                EXPECT_EQ(std::string(bytes, 8), std::string(8, first));
                seen[first - 'a']++;
            }
            PhysMem_UnregisterThread();
        });
    }
    // At least 500 changes, and as many more as it takes until both contents have been read.
    // Otherwise the test could pass without a reader ever meeting a change.
    for (int i = 0; i < 500 || seen[0] == 0 || seen[1] == 0; i++) {
        const uint32_t over = PhysMem_MapRegion(b, 0x100, PHYSMEM_PRIORITY_DEVICE + 1);
        PhysMem_UnmapRegion(over);
    }
    stop = true;
    for (std::thread& reader : readers) {
        reader.join();
    }
}

}  // namespace

// Stands in for the wait for host memory. It is told how often the page has been refused, counting
// from 1, and must be called without physMemLock. Raising waits is what lets lockPage succeed in
// the end, and true makes the caller try again.
bool QEV_WaitForHostMemory(int refusals) {
    EXPECT_EQ(refusals, ++waits);
    EXPECT_FALSE(MXUser_IsCurThreadHoldingRecLock(physMemLock));
    return true;
}
