// Devices' access to guest memory: what isn't there, the IOMMU, and memory in pieces.
#include "vmcore/memory/physMemHandle.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <numeric>
#include <string>
#include <thread>
#include <vector>

#include "lib/misc/page.h"
#include "vmcore/memory/busMem.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/viommu.h"
#include "vmcore/testing/guestMemoryTest.h"

using machineTest::logged;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr uint64_t kPage = kPageSize;
constexpr uint64_t kEnd = guestMemoryTest::kMemoryPages * kPage;
constexpr uint32_t kDevice = 5;  // requester id

std::map<uint64_t, uint64_t> translations;  // of pages, by the IOMMU
int dmaAccesses;                            // that have begun and not ended

uint64_t Translate(uint64_t address, uint64_t* translated, uint64_t length, uint32_t, uint32_t) {
    uint64_t done = 0;
    for (uint64_t page = address / kPage; done < length; page++) {
        const auto target = translations.find(page);
        if (target == translations.end() ||
            (done != 0 && target->second != (*translated + done) / kPage)) {
            break;
        }
        if (done == 0) {
            *translated = target->second * kPage + address % kPage;
        }
        done += kPage - (address + done) % kPage;
    }
    return std::min(done, length);
}

class PhysMemHandles : public guestMemoryTest::GuestMemory {
  protected:
    void SetUp() override {
        GuestMemory::SetUp();
        // Every 16 bits tell their place, and none of them is all ones.
        std::vector<uint16_t> words(kEnd / 2);
        std::iota(words.begin(), words.end(), uint16_t{0});
        std::ranges::replace(words, uint16_t{0xFFFF}, uint16_t{0});
        PhysMem_Write(0, words.data(), kEnd, 0, PHYSMEM_REQUESTER_CPU);
        translations.clear();
        dmaAccesses = 0;
    }
    void TearDown() override {
        viommuOps.translateDMA = nullptr;
        viommuOps.beginDMA = nullptr;
        viommuOps.endDMA = nullptr;
        EXPECT_EQ(dmaAccesses, 0);
        GuestMemory::TearDown();
    }
    static void TurnOnIOMMU() {
        viommuOps.translateDMA = Translate;
        viommuOps.beginDMA = [](uint64_t*, uint64_t, uint32_t, uint32_t) { dmaAccesses++; };
        viommuOps.endDMA = [](uint64_t*) { dmaAccesses--; };
        PhysMem_SetDmaExt(true, PHYSMEM_DMA_REMAPPING);
    }
    static std::string Read(uint64_t address, uint64_t length, uint32_t requester = 0) {
        std::string bytes(length, 'x');
        PhysMem_Read(address, bytes.data(), length, 0, requester);
        return bytes;
    }
    // What is there by itself.
    static std::string Memory(uint64_t address, uint64_t length) {
        return {
            reinterpret_cast<const char*>(physMemRegionsQEV[kPhysMemMainMemory].readable) + address,
            length};
    }
    static std::string Ones(size_t length) { return std::string(length, '\xFF'); }
};

TEST_F(PhysMemHandles, MemoryThatIsNotThereReadsAsOnes) {
    struct {
        uint64_t address;
        uint64_t length;
        std::string expected;
        uint32_t numPages;
    } const cases[] = {
        {100, 4, Memory(100, 4), 1},
        {4090, 20000, Memory(4090, 20000), 1},
        {kEnd, 4, Ones(4), 1},
        {kEnd - 16, 8192, Memory(kEnd - 16, 16) + Ones(8176), 3},
        {kEnd - 16, 32, Memory(kEnd - 16, 16) + Ones(16), 2},
        {uint64_t{1} << 60, 8, Ones(8), 1},
        {0 - kPage, kPage, Ones(kPage), 1},
        {0 - uint64_t{4}, 8, Ones(4) + Memory(0, 4), 2},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << row.address << "+" << row.length);
        EXPECT_EQ(Read(row.address, row.length), row.expected);
        PhysMemHandle handle;
        PhysMem_Get(row.address, row.length, PHYSMEM_READ, 0, &handle);
        EXPECT_EQ(handle.numPages, row.numPages);
        PhysMem_Release(&handle);
    }

    // Writes reach what there is.
    const std::string text(32, 'w');
    PhysMem_Write(kEnd - 16, text.data(), 32, 0, 0);
    EXPECT_EQ(Read(kEnd - 17, 18), Memory(kEnd - 17, 1) + std::string(16, 'w') + Ones(1));
    PhysMem_Zero(kEnd - 4, 5000, 0);
    EXPECT_EQ(Read(kEnd - 5, 6), std::string("w\0\0\0\0\xFF", 6));
}

TEST_F(PhysMemHandles, ChecksWhatTheGuestAsksFor) {
    PhysMemHandle handle;
    EXPECT_FALSE(PhysMem_GetChecked(0, 0, PHYSMEM_READ, 0, &handle));
    EXPECT_EQ(handle.numPages, 0u);
    PhysMem_Release(&handle);  // does no harm
    EXPECT_FALSE(PhysMem_GetChecked(16, UINT64_MAX, PHYSMEM_READ, 0, &handle));
    EXPECT_FALSE(PhysMem_GetChecked(0, uint64_t{1} << 35, PHYSMEM_READ, 0, &handle));
    ASSERT_TRUE(PhysMem_GetChecked(16, 16, PHYSMEM_READ, 0, &handle));
    EXPECT_TRUE(handle.IsMemory());
    PhysMem_Release(&handle);
}

TEST_F(PhysMemHandles, WritesToNowhereHaveFewBuffers) {
    PhysMemHandle handles[12];
    for (PhysMemHandle& handle : handles) {
        PhysMem_Get(kEnd, 8, PHYSMEM_READ_WRITE, 0, &handle);
        EXPECT_FALSE(handle.IsMemory());
        memset(handle.data, 0, 8);
    }
    EXPECT_EQ(OvhdMem_GetPagesUsed(OvhdUser_QevPhysMemErrPages), 10u);
    EXPECT_EQ(handles[10].data, handles[11].data);
    EXPECT_THAT(logged, HasSubstr("PhysMemSetupDummyPage: Ran out of error pages.\n"));
    for (PhysMemHandle& handle : handles) {
        PhysMem_Release(&handle);
    }
    EXPECT_EQ(OvhdMem_GetPagesUsed(OvhdUser_QevPhysMemErrPages), 0u);
    EXPECT_EQ(Read(kEnd, 8), Ones(8));
}

TEST_F(PhysMemHandles, TheIOMMUTranslatesDevices) {
    TurnOnIOMMU();
    translations = {{0x800, 7}, {0x801, 8}, {0x802, 3}};
    EXPECT_EQ(Read(0x800 * kPage + 4, 8000, kDevice), Memory(7 * kPage + 4, 8000));
    EXPECT_EQ(Read(0x801 * kPage, 3 * kPage, kDevice),
              Memory(8 * kPage, kPage) + Memory(3 * kPage, kPage) + Ones(kPage));
    EXPECT_THAT(logged, HasSubstr("PhysMemHandleDmarFault: pa=0x803000 len=0x1000 flags=0x1\n"));
    logged.clear();
    EXPECT_EQ(Read(0x803 * kPage, 4, kDevice), Ones(4));
    EXPECT_THAT(logged, HasSubstr("PhysMemHandleDmarFault: pa=0x803000 len=0x4 flags=0x1\n"));
    EXPECT_EQ(Read(7 * kPage, 4, PHYSMEM_REQUESTER_CPU), Memory(7 * kPage, 4));
    EXPECT_EQ(PhysMem_GPPNToBPN(0x802, 0, kDevice), PhysMem_BPN(1, 3));
    EXPECT_EQ(PhysMem_GPPNToBPN(0x803, 0, kDevice), kPhysMemNoBPN);
}

TEST_F(PhysMemHandles, MapsPagesOneBehindTheOther) {
    const uint64_t gppns[] = {10, 11, 12, 40};
    bool fault = true;
    PhysMemHandle handle;
    ASSERT_TRUE(PhysMem_MapGuestPages(gppns, 4, PHYSMEM_READ_WRITE, kDevice, &fault, &handle));
    EXPECT_FALSE(fault);
    EXPECT_EQ(handle.record.numExtents, 2u);
    EXPECT_EQ(std::string(reinterpret_cast<char*>(handle.data), 4 * kPage),
              Memory(10 * kPage, 3 * kPage) + Memory(40 * kPage, kPage));
    handle.data[3 * kPage] = '!';
    EXPECT_EQ(Read(40 * kPage, 1), "!");

    PhysMemHandle_EndDMA(&handle);
    EXPECT_TRUE(PhysMem_RevalidateGuestPages(&handle, kDevice));
    TurnOnIOMMU();
    EXPECT_FALSE(PhysMem_RevalidateGuestPages(&handle, kDevice));
    PhysMemHandle_Unmap(&handle);

    translations = {{10, 20}, {11, 21}, {12, 30}, {40, 31}};
    ASSERT_TRUE(PhysMem_MapGuestPages(gppns, 4, PHYSMEM_READ, kDevice, &fault, &handle));
    EXPECT_EQ(std::string(reinterpret_cast<char*>(handle.data), 4 * kPage),
              Memory(20 * kPage, 2 * kPage) + Memory(30 * kPage, 2 * kPage));
    PhysMemHandle_EndDMA(&handle);
    EXPECT_TRUE(PhysMem_RevalidateGuestPages(&handle, kDevice));
    PhysMemHandle_EndDMA(&handle);
    translations[12] = 3;
    EXPECT_FALSE(PhysMem_RevalidateGuestPages(&handle, kDevice));
    PhysMemHandle_Unmap(&handle);

    translations[12] = guestMemoryTest::kMemoryPages;
    EXPECT_FALSE(PhysMem_MapGuestPages(gppns, 4, PHYSMEM_READ, kDevice, &fault, &handle));
    EXPECT_TRUE(fault);
    translations.erase(12);
    EXPECT_FALSE(PhysMem_MapGuestPages(gppns, 4, PHYSMEM_READ, kDevice, nullptr, &handle));

    const uint64_t beyondAddresses = uint64_t{1} << 52 | 10;
    EXPECT_FALSE(PhysMem_MapGuestPages(&beyondAddresses, 1, PHYSMEM_READ, 0, nullptr, &handle));
    EXPECT_EQ(PhysMem_GPPNToBPN(beyondAddresses, 0, 0), 0u);
}

TEST_F(PhysMemHandles, PooledHandlesGoOnBeyondThePool) {
    PhysMemPooledHandle* chain = nullptr;
    for (uint64_t i = 0; i < 257; i++) {
        ASSERT_NE(PhysMem_GetPooledChecked(i * kPage, 8, PHYSMEM_READ, 0, &chain), nullptr);
    }
    EXPECT_EQ(chain->poolIndex, -1);
    EXPECT_EQ(chain->next->poolIndex, 255);
    EXPECT_EQ(PhysMem_GetPooledChecked(0, 0, PHYSMEM_READ, 0, &chain), nullptr);
    PhysMem_ReleaseList(&chain);
    EXPECT_EQ(chain, nullptr);
    PhysMem_GetPooled(0, 8, PHYSMEM_READ, 0, &chain);
    EXPECT_EQ(chain->poolIndex, 0);
    PhysMem_ReleaseList(&chain);
}

// Over two pages of memory and one that isn't there.
TEST_F(PhysMemHandles, ReadsPiecesInOrder) {
    const uint64_t start = kEnd - kPage - 6;
    const std::string expected = Memory(start, kPage + 6) + Ones(10);
    PhysMemHandle handle;
    PhysMem_Get(start, expected.size(), PHYSMEM_READ, 0, &handle);
    ASSERT_EQ(handle.numPages, 3u);

    iovec pieces[3];
    ASSERT_EQ(PhysMemHandle_GetSGList(&handle, pieces), 3u);
    std::string gathered;
    for (const iovec& piece : pieces) {
        gathered.append(static_cast<const char*>(piece.iov_base), piece.iov_len);
    }
    EXPECT_EQ(gathered, expected);

    for (const uint32_t step : {1u, 3u, 8u, 4096u, 4112u}) {
        PhysMemCursor cursor;
        PhysMemCursor_InitHandle(&cursor, &handle);
        std::string read;
        while (cursor.remaining != 0) {
            std::string piece(std::min(step, cursor.remaining), 'x');
            PhysMemCursor_Read(&cursor, static_cast<uint32_t>(piece.size()), piece.data());
            read += piece;
        }
        EXPECT_EQ(read, expected) << step;
    }
    PhysMemCursor cursor;
    PhysMemCursor_InitHandle(&cursor, &handle);
    const auto expect = [&](auto value, size_t offset) {
        EXPECT_EQ(memcmp(&value, &expected[offset], sizeof value), 0) << offset;
    };
    expect(PhysMemCursor_Read32(&cursor), 0);
    expect(PhysMemCursor_Read64(&cursor), 4);  // on two pages
    expect(PhysMemCursor_Read16(&cursor), 12);
    PhysMemCursor_Skip(&cursor, kPage - 14);
    expect(PhysMemCursor_Read64(&cursor), kPage);
    EXPECT_EQ(PhysMemHandle_AddressAt(&handle, 7), handle.pages[1] + 1);
    EXPECT_TRUE(PhysMem_IsError(PhysMemHandle_AddressAt(&handle, kPage + 8)));
    PhysMem_Release(&handle);
}

TEST_F(PhysMemHandles, TellsTheMonitorWhatItTraces) {
    uint8_t bitmap[200] = {};
    thePhysMem->regions[kPhysMemMainMemory].traceOffset = 2;
    busmemTraceBitmap = bitmap;
    bitmap[2 + 9 / 8] = 1 << 9 % 8;  // page 9
    PhysMem_Zero(0, 9 * kPage, 0);
    Read(9 * kPage, 1);
    PhysMem_Zero(10 * kPage, 1, 0);
    EXPECT_TRUE(guestMemoryTest::messages.empty());
    PhysMem_Zero(8 * kPage + 4095, 2, 0);
    busmemTraceBitmap = nullptr;
    ASSERT_EQ(guestMemoryTest::messages.size(), 1u);
    struct Traced {
        uint64_t busAddress;
        uint64_t length;
        uint32_t kind;
    };
    const auto traced = guestMemoryTest::messages[0].As<Traced>();
    EXPECT_EQ(guestMemoryTest::messages[0].Kind(), MONITOR_MSG_TRACED_WRITE);
    EXPECT_EQ(traced.busAddress, uint64_t{1} << 44 | 8 * kPage);
    EXPECT_EQ(traced.length, 2 * kPage);
    EXPECT_EQ(traced.kind, 33u);
}

// What devices read is whole, and what they write arrives, while the monitor and the main thread
// change all that a lookup depends on.
TEST_F(PhysMemHandles, ServesDevicesWhileEverythingChanges) {
    viommuOps.translateDMA = [](uint64_t address, uint64_t* translated, uint64_t length, uint32_t,
                                uint32_t) {
        *translated = address;
        return length;
    };
    const uint32_t rom = PhysMem_CreateBackedRegion(2, 0, "Rom", 59);
    memset(physMemRegionsQEV[rom].data, 'r', 2 * kPage);
    MXUserRecLock* const deviceLock = MXUser_CreateRecLock("device", 500);
    PhysMem_RegisterDeviceLock(deviceLock, true);
    const std::vector<uint8_t> bitmap(200, 0xFF);  // the monitor traces all

    constexpr uint64_t kMoving = 0x100 * kPage;     // memory or ROM
    constexpr uint64_t kAperture = 0x1000 * kPage;  // memory or nothing
    const std::string memory = Memory(kMoving + kPage - 8, 16);
    std::atomic<int> working = 3;
    const auto work = [&](uint64_t device) {
        PhysMem_RegisterThread();
        const uint64_t pages[] = {0x200 + device, 0x300 + device};  // the device's own
        for (int i = 0; i < 1000; i++) {
            const std::string moving = Read(kMoving + kPage - 8, 16, kDevice);
            EXPECT_TRUE(moving.substr(0, 8) == memory.substr(0, 8) ||
                        moving.substr(0, 8) == std::string(8, 'r'));
            EXPECT_TRUE(moving.substr(8) == memory.substr(8) ||
                        moving.substr(8) == std::string(8, 'r'));
            const std::string shown = Read(kAperture, 8, kDevice);
            EXPECT_TRUE(shown == Memory(5 * kPage, 8) || shown == Ones(8));

            const RecLockScope scope(deviceLock);
            PhysMemHandle handle;
            ASSERT_TRUE(PhysMem_MapGuestPages(pages, 2, PHYSMEM_WRITE, kDevice, nullptr, &handle));
            memcpy(handle.data + kPage, &i, sizeof i);
            PhysMem_Release(&handle);
            PhysMemPooledHandle* chain = nullptr;
            const PhysMemHandle* own =
                PhysMem_GetPooledChecked(pages[1] * kPage, 4, PHYSMEM_READ, kDevice, &chain);
            EXPECT_EQ(memcmp(own->data, &i, sizeof i), 0);
            PhysMem_ReleaseList(&chain);
        }
        PhysMem_UnregisterThread();
        working--;
    };
    std::thread devices[] = {std::thread(work, 0), std::thread(work, 1), std::thread(work, 2)};
    const uint64_t bpns[] = {PhysMem_BPN(kPhysMemMainMemory, 5)};
    while (working != 0) {
        guestMemoryTest::vcpusRun = !guestMemoryTest::vcpusRun;
        busmemTraceBitmap = const_cast<uint8_t*>(bitmap.data());
        const uint32_t mapping = PhysMem_MapRegion(rom, 0x100, PHYSMEM_PRIORITY_DEVICE);
        PhysMem_SetGart(0x1000, bpns, 0, PHYSMEM_PRIORITY_DEVICE);
        TakeOverMap();
        PhysMem_SetDmaExt(true, PHYSMEM_DMA_PROTECTED);
        PhysMem_UnmapRegion(mapping);
        PhysMem_RemoveGart();
        TakeOverMap();
        PhysMem_SetDmaExt(false, PHYSMEM_DMA_PROTECTED);
    }
    for (std::thread& device : devices) {
        device.join();
    }
    busmemTraceBitmap = nullptr;
    EXPECT_GT(guestMemoryTest::messages.size(), 1000u);
}

std::vector<int> lockOrder;

TEST_F(PhysMemHandles, TheMonitorTakesLocksByRank) {
    static const int ranks[] = {1280, 1999 - 1, 3};
    for (const int& rank : ranks) {
        PhysMemRegisterLockOps([](void* lock) { lockOrder.push_back(*static_cast<int*>(lock)); },
                               [](void* lock) { lockOrder.push_back(-*static_cast<int*>(lock)); },
                               const_cast<int*>(&rank), static_cast<uint32_t>(rank));
    }
    Request(PHYSMEM_REQUEST_ACQUIRE_LOCKS);
    EXPECT_THAT(lockOrder, ElementsAre(3, 1280, 1998));
    EXPECT_TRUE(MXUser_IsCurThreadHoldingRecLock(physMemLock));
    EXPECT_TRUE(MXUser_IsCurThreadHoldingRecLock(theCurrentVM->vmLock));
    lockOrder.clear();
    Request(PHYSMEM_REQUEST_RELEASE_LOCKS);
    EXPECT_THAT(lockOrder, ElementsAre(-3, -1280, -1998));
    EXPECT_FALSE(MXUser_IsCurThreadHoldingRecLock(physMemLock));
}

}  // namespace
