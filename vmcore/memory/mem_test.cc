// Regions of memory, with locks that can fail and accounts that are this file's.
#include "vmcore/memory/mem.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <vector>

#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/main/device/device.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/qev.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/memory/ovhdMem.h"

namespace {

std::map<int, int> charged;
int locksLeft;

}  // namespace

void OvhdMem_AllocPages(int category, uint32_t pages) { charged[category] += pages; }
void OvhdMem_FreePages(int category, uint32_t pages) { charged[category] -= pages; }
int QEV_LockPage(const void* page, bool, uint64_t* mpn) {
    return locksLeft-- > 0 ? VMMon_LockPage(page, mpn) : VMMON_LOCK_REFUSED_FIRST;
}

namespace {

class Mem : public testing::Test {
  protected:
    void SetUp() override {
        charged.clear();
        locksLeft = 100;
        theCurrentVM = &vm_;
        ASSERT_TRUE(PowerOnModule("Mem"));
    }
    void TearDown() override {
        DevicesPowerOffAll();
        theCurrentVM = nullptr;
        EXPECT_EQ(MemGetBackingFd(), -1);
        EXPECT_EQ(VMMon_NextLockedMPN(kVMMonNoMPN), kVMMonNoMPN) << "a page is still locked";
    }

    static int64_t FileSize() {
        struct stat status;
        EXPECT_EQ(fstat(MemGetBackingFd(), &status), 0);
        EXPECT_EQ(status.st_nlink, 0u);
        return status.st_size;
    }

    VM vm_;
};

TEST_F(Mem, GrowsItsFileWithEveryRegion) {
    char* const first = static_cast<char*>(Mem_Map(1, 8192, nullptr, 0));
    char* const second = static_cast<char*>(Mem_Map(1, 4095, nullptr, MEM_CONTIGUOUS));
    ASSERT_TRUE(first != nullptr && second != nullptr);
    EXPECT_EQ(FileSize(), 12288);
    second[5] = 'x';
    char read = 0;
    EXPECT_EQ(pread(MemGetBackingFd(), &read, 1, 8192 + 5), 1);
    EXPECT_EQ(read, 'x');

    char* const low = static_cast<char*>(Mem_Map(1, 4096, nullptr, MEM_CONTIGUOUS_LOW));
    char* const run = static_cast<char*>(Mem_Map(1, 3 * 4096, nullptr, MEM_CONTIGUOUS));
    ASSERT_TRUE(low != nullptr && run != nullptr);
    EXPECT_EQ(VMMon_LookUpMPN(run + 2 * 4096), VMMon_LookUpMPN(run) + 2);
    EXPECT_EQ(FileSize(), 12288) << "contiguous pages come from the layer";
    Mem_Unmap(first);
    Mem_Unmap(low);
    Mem_Unmap(low + 1);
    EXPECT_EQ(second[5], 'x');
}

TEST_F(Mem, IsSavedWithoutTakingThePagesThatNobodyHasUsed) {
    constexpr size_t kSize = 64 * 4096;
    ASSERT_NE(Mem_Map(1, 4096, nullptr, 0), nullptr);
    char* const region = static_cast<char*>(Mem_Map(1, kSize, nullptr, 0));
    ASSERT_NE(region, nullptr);
    region[5 * 4096] = 'x';
    const auto countBlocks = [] {
        struct stat status;
        EXPECT_EQ(fstat(MemGetBackingFd(), &status), 0);
        return status.st_blocks;
    };
    const auto before = countBlocks();
    std::vector<uint8_t> copy(kSize / 2, 1);
    EXPECT_TRUE(Mem_Read(region + 4096, copy));
    EXPECT_EQ(copy[4 * 4096], 'x');
    EXPECT_EQ(std::ranges::count(copy, 0), kSize / 2 - 1);
    copy[4 * 4096] = 'y';
    Mem_Update(region + 4096, copy);
    EXPECT_EQ(region[5 * 4096], 'y');
    EXPECT_EQ(countBlocks(), before);
    EXPECT_FALSE(Mem_Read(region + kSize / 2 + 1, copy));
    EXPECT_FALSE(Mem_Read(&before, copy));
}

TEST_F(Mem, LocksAllPagesOrNone) {
    uint64_t mpn = 0;
    void* const page = MemAllocLockedPage(3, &mpn, MEM_LOCK);
    ASSERT_NE(page, nullptr);
    EXPECT_EQ(VMMon_NextLockedMPN(kVMMonNoMPN), mpn);
    EXPECT_EQ(charged[3], 1);

    locksLeft = 2;
    EXPECT_EQ(Mem_Map(4, 3 * 4096, nullptr, MEM_LOCK), nullptr);
    EXPECT_STREQ(MsgList_GetMsgID(Msg_TakeList()), "msg.mem.lockFailed.page");
    EXPECT_EQ(charged[4], 0);
    EXPECT_EQ(FileSize(), 4096);
    EXPECT_EQ(VMMon_NextLockedMPN(mpn), kVMMonNoMPN);

    locksLeft = 2;
    ASSERT_NE(Mem_Map(5, 2 * 4096, nullptr, MEM_LOCK), nullptr);
    Mem_Unmap(page);
    EXPECT_EQ(charged[3], 0);
    DevicesPowerOffAll();
    EXPECT_EQ(charged[5], 0);
}

TEST_F(Mem, LeavesRegionsThatOutliveThePowerOff) {
    char* const kept = static_cast<char*>(Mem_Map(1, 8192, nullptr, MEM_KEEP));
    ASSERT_NE(kept, nullptr);
    strcpy(kept, "kept");
    DevicesPowerOffAll();
    EXPECT_STREQ(kept, "kept");
    kept[4096] = 1;  // a page that wasn't there yet
    ASSERT_TRUE(PowerOnModule("Mem"));
    EXPECT_EQ(FileSize(), 0);
}

}  // namespace
