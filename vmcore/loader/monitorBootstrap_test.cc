// The hand-over of the program's own image, over a layer and page tables that the test fakes.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "lib/log/capturedLog.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/vm.h"
#include "vmcore/loader/monLoader.h"
#include "vmcore/loader/monitorImage.h"
#include "vmcore/sharedArea.h"

namespace {

char roots[2][4096];
char area[0x10000];
bool layerWorks;
std::string handedOver;
uint32_t handedHeader;
std::vector<uint64_t> handedRoots;
std::vector<size_t> handedAreas;

}  // namespace

void* Monitor_GetRootPage(int vcpu) { return roots[vcpu]; }
bool MonitorPT_EnsurePageTable(int, uint64_t) { return false; }

SharedAreaClassInfo SharedArea_GetClassInfo(SharedAreaClass which) {
    return {
        .firstCopy = area, .pagesPerCopy = 3, .numCopies = which == SHARED_PER_VM_QEV ? 1u : 2u};
}

bool VMMon_InitVM(std::string_view image, uint32_t headerOffset,
                  std::span<const uint64_t> vcpuValues, std::span<const std::byte> perVMArea,
                  std::span<const std::byte> perVCPUAreas) {
    handedOver = image;
    handedHeader = headerOffset;
    handedRoots.assign(vcpuValues.begin(), vcpuValues.end());
    handedAreas = {perVMArea.size(), perVCPUAreas.size()};
    return layerWorks;
}

// Every table has all that is asked for.
bool MonLoaderCallout_Init() { return true; }
void MonLoaderCallout_Cleanup() {}
uint64_t MonLoaderCallout_GetRootMPN(int vcpu) {
    return roots[vcpu][0] ? kMonLoaderNoMPN : uint64_t{1};
}
bool MonLoaderCallout_AddPageTableMPN(uint64_t, int) { return true; }
bool MonLoaderCallout_GetPTE(uint64_t, uint32_t, int, uint64_t* entry) {
    *entry = 0x2063;
    return true;
}
bool MonLoaderCallout_ConditionHolds() { return false; }
bool MonLoaderCallout_Validate(uint16_t, uint64_t, uint16_t, uint64_t) { return true; }

namespace {

TEST(MonitorBootstrap, GivesTheLayerAllButTheModules) {
    VM vm;
    vm.numVCPUs = 2;
    theCurrentVM = &vm;
    layerWorks = true;
    EXPECT_TRUE(Monitor_LoadBootstrap());
    EXPECT_EQ(handedOver.size(), static_cast<size_t>(VMLoader_FindBlobSection("vmmmods")));
    uint64_t magic;
    memcpy(&magic, handedOver.data() + handedHeader, sizeof magic);
    EXPECT_EQ(magic, kMonLoaderMagic);
    EXPECT_THAT(handedRoots, testing::ElementsAre(reinterpret_cast<uintptr_t>(roots[0]),
                                                  reinterpret_cast<uintptr_t>(roots[1])));
    EXPECT_THAT(handedAreas, testing::ElementsAre(3 * 4096, 6 * 4096));

    layerWorks = false;
    EXPECT_FALSE(Monitor_LoadBootstrap());
    layerWorks = true;
    roots[1][0] = 1;
    capturedLog.clear();
    EXPECT_FALSE(Monitor_LoadBootstrap());
    EXPECT_EQ(capturedLog, "VMLoader: error 10 at entry 0 of virtual CPU 1.\n");
    VMLoader_Unload();
    theCurrentVM = nullptr;
}

}  // namespace
