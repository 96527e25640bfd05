#include "vmcore/cpu/hyperV.h"

#include <gmock/gmock.h>

#include <cstring>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/memory/busMem.h"
#include "vmcore/memory/mem.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/testing/fakeSharedArea.h"

using testing::ElementsAre;

namespace {

std::set<std::string> hardware;  // options that are on
std::set<std::string> guest;
std::set<std::string> configured;
uint8_t pages[2][4096];
int pagesUsed;
std::vector<std::string> regions;

}  // namespace

bool HWVersionQEV_ConfigGetBool(const std::string& option) { return hardware.contains(option); }
bool GuestOS_ConfigGetBool(const std::string& option) { return guest.contains(option); }
bool ConfigDB_GetBool(bool, const char* key, ...) { return configured.contains(key); }
bool ConfigDB_NotSet(const char* key, ...) { return !configured.contains(key); }
void* Mem_Map(int, size_t, void*, uint32_t) { return pages[pagesUsed++]; }
void* MemAllocLockedPage(int, uint64_t* mpn, uint32_t flags) {
    EXPECT_EQ(flags, MEM_LOCK);
    *mpn = 70 + static_cast<uint64_t>(pagesUsed);
    return pages[pagesUsed++];
}
uint32_t PhysMem_CreateMemRegion(uint64_t, uint32_t, const char* name, void* memory, int) {
    regions.push_back(name);
    EXPECT_EQ(memory, pages[0]);
    return 7;
}
uint32_t PhysMem_CreateMMIORegion(uint64_t, uint32_t flags, const char* name, uint32_t, uint32_t,
                                  void* memory) {
    regions.push_back(name);
    EXPECT_EQ(flags, 80u);
    EXPECT_EQ(memory, pages[1]);
    return 8;
}
void BusMem_NotifyPages(uint64_t bpn, uint64_t, bool) { EXPECT_EQ(bpn, PhysMem_BPN(7, 0)); }

namespace {

bool MoveVersion(CheckpointState* state) {
    HyperV_CheckpointVersion(state);
    return true;
}
TestCheckpoint::MoveFn MoveVCPU(int vcpu) {
    return [vcpu](CheckpointState* state) { return HyperV_CheckpointVCPU(state, vcpu); };
}

// The version as a checkpoint without one leaves it: what the configuration says.
void Decide() { TestCheckpoint().Restore(MoveVersion); }

class HyperV : public testing::Test {
  protected:
    void SetUp() override {
        fakeSharedArea::PowerOn(2);
        vm_.numVCPUs = 2;
        theCurrentVM = &vm_;
        pagesUsed = 0;
        regions.clear();
        configured.clear();
        hardware = guest = {"hypervisor.cpuid.v0", "hypervisor.cpuid.v1", "hypervisor.cpuid.v2",
                            "hypervisor.cpuid.v3", "hypervisor.cpuid.v4"};
    }
    void TearDown() override {
        fakeSharedArea::PowerOff();
        theCurrentVM = nullptr;
    }

    VM vm_;
};

TEST_F(HyperV, ChoosesTheVersion) {
    const std::set<std::string> all = hardware;
    const struct {
        const char* what;
        std::set<std::string> hardware;
        std::set<std::string> guest;
        std::set<std::string> configured;
        int32_t version;
    } kCases[] = {
        {"newest", all, all, {}, 4},
        {"newest that both have", all, {"hypervisor.cpuid.v0", "hypervisor.cpuid.v2"}, {}, 2},
        {"only the leaves", {"hypervisor.cpuid.v0"}, all, {}, 0},
        {"not on this hardware", {"hypervisor.cpuid.v4"}, all, {}, -1},
        {"not for this guest", all, {"hypervisor.cpuid.v4"}, {}, -1},
        {"breaks security",
         {"windows.vbs.available", "hypervisor.cpuid.v0"},
         {"hypervisor.cpuid.v0", "hypervisor.cpuid.v0.vbsBroken"},
         {"windows.vbs.enabled"},
         -1},
        {"wanted nevertheless",
         {"windows.vbs.available", "hypervisor.cpuid.v0"},
         {"hypervisor.cpuid.v0", "hypervisor.cpuid.v0.vbsBroken"},
         {"windows.vbs.enabled", "hypervisor.cpuid.v0"},
         0},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.what);
        hardware = row.hardware;
        guest = row.guest;
        configured = row.configured;
        EXPECT_EQ(HyperV_ComputeVersion(), row.version);
    }
}

TEST_F(HyperV, ProvidesPages) {
    guest.insert("hypervisor.syncRefTsc");
    Decide();
    ASSERT_TRUE(PowerOnModule("HyperV"));
    EXPECT_THAT(regions, ElementsAre("hyvHCall", "RefTsc"));
    EXPECT_EQ(*SharedArea_GetPerVM<int32_t>("hyvVersion"), 4);
    EXPECT_EQ(*SharedArea_GetPerVM<uint32_t>("hyvHcMem"), 7u);
    EXPECT_EQ(*SharedArea_GetPerVM<uint32_t>("hyvTscMem"), 8u);
    EXPECT_EQ(*SharedArea_GetPerVM<uint64_t>("hyvTscMPN"), 71u);
    EXPECT_EQ(*SharedArea_GetPerVM<uint8_t>("hyvSyncRefTsc"), 1);
    EXPECT_EQ(pages[0][0], 0xb8);

    vm_.numVCPUs = 1;
    pagesUsed = 0;
    ASSERT_TRUE(PowerOnModule("HyperV"));
    EXPECT_EQ(*SharedArea_GetPerVM<uint8_t>("hyvSyncRefTsc"), 0);

    hardware.clear();
    Decide();
    regions.clear();
    ASSERT_TRUE(PowerOnModule("HyperV"));
    EXPECT_THAT(regions, ElementsAre());
    EXPECT_EQ(*SharedArea_GetPerVM<int32_t>("hyvVersion"), -1);
}

TEST_F(HyperV, FollowsTheSettingsAtEachPowerOn) {
    for (const int32_t expected : {4, 3, 2, 1, 0, -1}) {
        pagesUsed = 0;
        ASSERT_TRUE(PowerOnModule("HyperV"));
        EXPECT_EQ(*SharedArea_GetPerVM<int32_t>("hyvVersion"), expected);
        EXPECT_EQ(HyperV_GetVersion(), expected);
        hardware.erase("hypervisor.cpuid.v" + std::to_string(expected));
    }
}

TEST_F(HyperV, SavesWhatTheGuestSees) {
    Decide();
    const auto assist = [](int vcpu) {
        return static_cast<uint8_t*>(SharedArea_GetPerVCPU(vcpu, "hyvVpAssistSave", 4096));
    };
    *SharedArea_GetPerVM<uint64_t>("hyvMsrHypercall") = 0x1001;
    *SharedArea_GetPerVCPU<uint64_t>(1, "hyvMsrVpAssistPage") = 0x5001;
    assist(1)[99] = 42;
    TestCheckpoint checkpoint;
    EXPECT_TRUE(checkpoint.Save([](CheckpointState* state) {
        return MoveVersion(state) && MoveVCPU(0)(state) && MoveVCPU(1)(state);
    }));
    EXPECT_FALSE(checkpoint.Has({"hyvVpAssistSave", 0}));

    fakeSharedArea::PowerOn(2);
    hardware.clear();  // the checkpoint's version holds
    checkpoint.Restore(MoveVersion);
    EXPECT_EQ(HyperV_GetVersion(), 4);
    EXPECT_TRUE(checkpoint.Restore(MoveVCPU(0)));
    EXPECT_TRUE(checkpoint.Restore(MoveVCPU(1)));
    EXPECT_EQ(*SharedArea_GetPerVM<uint64_t>("hyvMsrHypercall"), 0x1001u);
    EXPECT_EQ(assist(1)[99], 42);

    checkpoint.Erase({"hyvMsrRefTsc", 0});
    EXPECT_FALSE(checkpoint.Restore(MoveVCPU(0)));
    checkpoint.Set({"paraGuest", 1}, uint8_t{0});
    EXPECT_FALSE(checkpoint.Restore(MoveVCPU(1)));

    checkpoint.Set({"hyvVersion", 0}, 99);
    checkpoint.Restore(MoveVersion);
    EXPECT_EQ(HyperV_GetVersion(), -1);
}

}  // namespace
