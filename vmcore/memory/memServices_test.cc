// Requests for guest memory, with the test in the monitor's place.
#include "vmcore/memory/memServices.h"

#include <gmock/gmock.h>

#include <vector>

#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/memory/mem.h"
#include "vmcore/memory/memRelease.h"
#include "vmcore/memory/memSched.h"
#include "vmcore/monitorAction.h"
#include "vmcore/testing/fakeSharedArea.h"
#include "vmcore/userCalls.h"

using testing::ElementsAre;

namespace {

// One list for each kind, handed out in the order of allocation, so the second belongs to
// releases. Each has the 512 entries of a full batch.
PhysMemPageRef page[2][512];
int allocations;
int kicks;
uint32_t available;  // pages that may be released
std::vector<uint32_t> asked;
std::vector<uint32_t> released;

}  // namespace

// The machine page number follows the index: 0x1000 for the first list, 0x1001 for the second.
void* MemAllocLockedPage(int, uint64_t* mpn, uint32_t) {
    *mpn = 0x1000u + static_cast<uint64_t>(allocations);
    return page[allocations++];
}
bool MonitorAction_RaiseOnAll(uint32_t action) {
    kicks += action == MONITOR_ACTION_RELEASE_REQUESTS;
    return false;
}
// Doesn't use up `available`, so each batch gets what it asks for until a test lowers the number.
uint32_t MemRelease_PickPages(PhysMemPageRef* list, uint32_t count, bool) {
    EXPECT_EQ(list, page[1]);
    asked.push_back(count);
    return std::min(count, available);
}
void MemRelease_ReleasePages(PhysMemPageRef* list, uint32_t count) {
    EXPECT_EQ(list, page[1]);
    released.push_back(count);
}

namespace {

class MemServices : public testing::Test {
  protected:
    void SetUp() override {
        // The shared area and the locks have to exist before MemServices_Init, which creates a
        // lock, and before requests, which mark themselves pending in that area.
        theCurrentVM = &vm_;
        memschedInfo = kSharedMemSchedInfo.Get();
        MX_Setup();
        allocations = kicks = 0;
        available = 10000;
        asked.clear();
        released.clear();
        EXPECT_FALSE(MemServices_Request(MEM_SERVICES_RELEASE, 1, true)) << "not yet";
        ASSERT_TRUE(MemServices_Init());
    }
    void TearDown() override {
        // The devices go first, while the locks and the shared area still exist; their power-off
        // makes later requests fail.
        DevicesPowerOffAll();
        EXPECT_FALSE(MemServices_Request(MEM_SERVICES_RELEASE, 1, true)) << "not any more";
        memschedInfo = nullptr;
        theCurrentVM = nullptr;
        MX_Teardown();
        fakeSharedArea::PowerOff();
    }

    // What the monitor does when it is kicked.
    void Serve() {
        // Cleared before the work is fetched, so that a request made from here on raises the
        // action again.
        memschedInfo->servicesPending = 0;
        auto* work = block_.As<MemServicesWork>();
        *work = {};
        // A batch of 0 pages clears the kind's bit and thereby ends the loop; it isn't reported as
        // done.
        do {
            UserCall_GetEntry(USERCALL_GET_MEMORY_WORK)->handler(&block_);
            if (work->count != 0) {
                EXPECT_EQ(work->listMPN, 0x1001u);
                UserCall_GetEntry(USERCALL_MEMORY_WORK_DONE)->handler(&block_);
            }
        } while (work->pendingKinds != 0);
    }

    VM vm_;
    UserCallBlock block_ = {};
};

TEST_F(MemServices, WorkIsDoneInBatches) {
    EXPECT_TRUE(MemServices_Request(MEM_SERVICES_RELEASE, 1300, false));
    EXPECT_FALSE(MemServices_Request(MEM_SERVICES_RELEASE, 7, false));
    // The first request hasn't begun, so the forced one replaces it instead of adding to it: 512 +
    // 512 + 277 are 1,301. The action is already pending, hence a single kick.
    EXPECT_TRUE(MemServices_Request(MEM_SERVICES_RELEASE, 1301, true));
    EXPECT_EQ(kicks, 1);
    Serve();
    EXPECT_THAT(asked, ElementsAre(512, 512, 277, 0));
    EXPECT_THAT(released, ElementsAre(512, 512, 277));
    Serve();  // nothing left
    // With no request open the handler returns before it picks pages.
    EXPECT_EQ(asked.size(), 4u);
    EXPECT_TRUE(MemServices_Request(MEM_SERVICES_RELEASE, 7, false));
    EXPECT_EQ(kicks, 2);
}

TEST_F(MemServices, AForcedRequestWaitsForItsTurn) {
    EXPECT_TRUE(MemServices_Request(MEM_SERVICES_RELEASE, 600, false));
    memschedInfo->servicesPending = 0;
    // Fetches one batch of 512 and leaves 88 pages, so the request is in progress when the next
    // two arrive.
    UserCall_GetEntry(USERCALL_GET_MEMORY_WORK)->handler(&block_);
    EXPECT_FALSE(MemServices_Request(MEM_SERVICES_RELEASE, 20, false));
    EXPECT_TRUE(MemServices_Request(MEM_SERVICES_RELEASE, 20, true));
    EXPECT_EQ(kicks, 2);
    // With nothing to pick, the batch of 88 comes back empty and ends the request early, and the
    // waiting one for 20 pages gets a kick of its own.
    available = 0;
    memschedInfo->servicesPending = 0;
    UserCall_GetEntry(USERCALL_GET_MEMORY_WORK)->handler(&block_);
    EXPECT_EQ(block_.As<MemServicesWork>()->pendingKinds, 0u);
    EXPECT_EQ(kicks, 3) << "for the next one";
    Serve();
    EXPECT_THAT(asked, ElementsAre(512, 88, 20));
}

}  // namespace
