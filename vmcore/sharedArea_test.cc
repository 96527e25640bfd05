// The area over a small image of the test's own, with locks that can fail.
#include "vmcore/sharedArea.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <string>
#include <vector>

#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/main/device/device.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/qev.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/loader/monitorImage.h"
#include "vmcore/memory/mem.h"
#include "vmcore/memory/ovhdMem.h"

namespace {

constexpr uint64_t kPage = 4096;
constexpr int kVCPUs = 2;
const std::string kLongName(40, 'x');
const std::string kLongerName = kLongName + "other";  // the same variable

VMLoaderImage image;
std::vector<std::vector<SharedAreaVarDesc>> tables;
bool haveImage;
size_t missingBytes;
std::vector<std::pair<std::string, uint32_t>> placed;

std::map<int, int> charged;
uint32_t locksLeft;
std::vector<std::string> posted;

SharedAreaVarDesc Variable(const std::string& name, uint32_t offset, uint32_t size) {
    SharedAreaVarDesc variable = {};
    memcpy(variable.name, name.data(), std::min(name.size(), sizeof variable.name));
    variable.offset = offset;
    variable.size = size;
    return variable;
}

void AddClass(const std::string& section, const std::vector<SharedAreaVarDesc>& variables,
              uint64_t length) {
    image.sections.push_back({section + "_meta", variables.size() * sizeof(SharedAreaVarDesc)});
    tables.push_back(variables);
    image.sections.push_back({section, length});
    tables.emplace_back();
}

}  // namespace

void OvhdMem_AllocPages(int category, uint32_t pages) { charged[category] += pages; }
void OvhdMem_FreePages(int category, uint32_t pages) { charged[category] -= pages; }
int QEV_LockPage(const void* page, bool, uint64_t* mpn) {
    return locksLeft-- > 0 ? VMMon_LockPage(page, mpn) : VMMON_LOCK_REFUSED_FIRST;
}

const VMLoaderImage* VMLoader_GetImage() {
    if (!haveImage) {
        return nullptr;
    }
    SharedArea_Reserve("small", 10);
    SharedArea_ReserveAligned("page", 4096, 4096);
    SharedArea_Reserve("smaller", 8);
    EXPECT_EQ(SharedArea_ReservedSize(), 4224u);
    SharedArea_LayoutReservations();
    return &image;
}
size_t VMLoader_LoadImageSection(const VMLoaderImage*, size_t section, void* destination) {
    std::ranges::copy(tables[section], static_cast<SharedAreaVarDesc*>(destination));
    return tables[section].size() * sizeof(SharedAreaVarDesc) - missingBytes;
}
void VMLoader_AddReservation(const std::string& name, uint32_t offset) {
    placed.emplace_back(name, offset);
}

namespace {

class SharedArea : public testing::Test {
  protected:
    void SetUp() override {
        charged.clear();
        posted.clear();
        placed.clear();
        locksLeft = 1000;
        haveImage = true;
        missingBytes = 0;
        image = {};
        image.reservationOffset = kPage;
        tables.clear();
        // One page of its own, two for the reservations, and two copies of three pages.
        AddClass(".shared_per_vm_qev", {Variable("misc", 64, 56), Variable(kLongName, 128, 4)},
                 3 * kPage + kVCPUs * 3 * kPage - 100);
        AddClass(".shared_inter_vcpu_qev",
                 {Variable("vcpuTimes", 8192, 104), Variable("lapic", 0, 392)}, 2 * kPage + 104);
        AddClass(".shared_per_vcpu_qev",
                 {Variable("__VC", 0, 7000), Variable("vcpuThreadName", 7040, 16),
                  Variable("curVcpuid", 7104, 4), Variable("curVcpuidSet", 7168, 256),
                  Variable("vtState", 7488, 56)},
                 2 * kPage);
        AddClass(".shared_per_vm", {Variable("own", 8, 8)}, kPage + kVCPUs * kPage);
        AddClass(".shared_inter_vcpu", {Variable("own", 16, 8)}, 1);
        AddClass(".shared_per_vcpu", {Variable("own", 24, 8)}, kPage);

        MsgCallbacks callbacks = {};
        callbacks.postHook = [](MsgSeverity, const MsgList& list) {
            for (const MsgList_Message& message : list.messages) {
                posted.push_back(message.id);
            }
        };
        callbacks.post = [](MsgSeverity, const char*, const std::string&) {};
        Msg_SetCallbacks(callbacks);
        vm_.numVCPUs = kVCPUs;
        theCurrentVM = &vm_;
        ASSERT_TRUE(PowerOnModule("Mem"));
    }
    void TearDown() override {
        EXPECT_EQ(sharedAreaBase, nullptr);
        EXPECT_EQ(vcpuTimesPtrs, nullptr);
        EXPECT_EQ(charged[OvhdUser_SharedArea], 0);
        DevicesPowerOffAll();
        theCurrentVM = nullptr;
        EXPECT_EQ(VMMon_NextLockedMPN(kVMMonNoMPN), kVMMonNoMPN) << "a page is still locked";
        Msg_Exit();
    }

    static ptrdiff_t Offset(const void* address) {
        return static_cast<const char*>(address) - static_cast<char*>(sharedAreaBase);
    }

    VM vm_;
};

TEST_F(SharedArea, VariablesLieWhereTheMonitorExpectsThem) {
    for (int cycle = 0; cycle < 2; cycle++) {
        ASSERT_TRUE(PowerOnModule("SharedArea"));
        EXPECT_EQ(sharedQevSubLength, 9 * kPage);
        EXPECT_EQ(sharedNonQevSubLength, 3 * kPage);

        constexpr uint64_t kEnd = 12 * kPage;  // of both sub-areas
        const struct {
            SharedAreaClass which;
            int copy;
            const char* name;
            size_t size;
            uint64_t offset;
        } kCases[] = {
            {SHARED_PER_VM_QEV, 0, "misc", 56, 64},
            {SHARED_PER_VM_QEV, 0, kLongerName.c_str(), 4, 128},
            {SHARED_PER_VM_QEV, 0, "page", 4096, kPage},
            {SHARED_PER_VM_QEV, 0, "smaller", 8, 2 * kPage},
            {SHARED_PER_VM_QEV, 0, "small", 10, 2 * kPage + 64},
            {SHARED_INTER_VCPU_QEV, 0, "lapic", 392, 3 * kPage},
            {SHARED_INTER_VCPU_QEV, 1, "lapic", 392, 6 * kPage},
            {SHARED_PER_VM, 0, "own", 8, 9 * kPage + 8},
            {SHARED_INTER_VCPU, 1, "own", 8, 11 * kPage + 16},
            {SHARED_PER_VCPU, 1, "own", 8, kEnd + kPage + 24},
            {SHARED_PER_VCPU_QEV, 1, "curVcpuid", 4, kEnd + 2 * kPage + 2 * kPage + 7104},
        };
        for (const auto& row : kCases) {
            uint32_t offset;
            void* address = SharedArea_Lookup(row.which, row.copy, row.name, row.size, &offset);
            EXPECT_EQ(Offset(address), static_cast<ptrdiff_t>(row.offset))
                << row.which << ' ' << row.name;
            EXPECT_EQ(Offset(SharedArea_ClassBase(row.which, row.copy)) + offset, row.offset);
        }
        EXPECT_EQ(placed, (decltype(placed){{"page", 0}, {"smaller", 4096}, {"small", 4160}}));

        void* small = SharedArea_GetPerVM("small", 10);
        EXPECT_EQ(SharedArea_GetRef(small), 3 * kPage + 64);
        EXPECT_EQ(SharedArea_FromRef<void>(SharedArea_GetRef(small)), small);
        EXPECT_EQ(SharedArea_GetRef(nullptr), 0u);
        EXPECT_EQ(SharedArea_FromRef<void>(0), nullptr);

        EXPECT_STREQ(static_cast<char*>(SharedArea_GetPerVCPU(1, "vcpuThreadName", 16)), "vcpu-1");
        EXPECT_EQ(*SharedArea_GetPerVCPU<int32_t>(1, "curVcpuid"), 1);
        EXPECT_EQ(SharedArea_GetPerVCPU<VCPUSet>(1, "curVcpuidSet")->words[0], 2u);
        EXPECT_EQ(vcpuTimesPtrs[1], SharedArea_GetInterVCPU(1, "vcpuTimes", 104));
        EXPECT_EQ(lapicPtrs[0], SharedArea_GetInterVCPU(0, "lapic", 392));
        EXPECT_EQ(vcpuContextPtrs[1], SharedArea_GetPerVCPU(1, "__VC", 7000));

        const SharedAreaClassInfo info = SharedArea_GetClassInfo(SHARED_PER_VCPU_QEV);
        EXPECT_EQ(Offset(info.firstCopy), static_cast<ptrdiff_t>(kEnd + 2 * kPage));
        EXPECT_EQ(info.pagesPerCopy, 2u);
        EXPECT_EQ(info.numCopies, 2u);
        EXPECT_EQ(info.numVariables, 5u);

        EXPECT_DEATH(SharedArea_GetPerVM("misc", 55),
                     "Size mismatch for 'misc'.  Wanted 55, found 56");
        EXPECT_DEATH(SharedArea_GetPerVM("nothing", 1), "'nothing'");

        ASSERT_TRUE(PowerOnModule("SharedAreaLate"));
        EXPECT_EQ(charged[OvhdUser_SharedArea], 18);
        EXPECT_EQ(SharedArea_LookUpMPN(SHARED_PER_VCPU_QEV, 1, 1),
                  reinterpret_cast<uint64_t>(sharedAreaBase) / kPage + 17);
        PowerOffModule("SharedArea");
        placed.clear();
    }
}

TEST_F(SharedArea, FailuresNameTheirReason) {
    haveImage = false;
    EXPECT_FALSE(PowerOnModule("SharedArea"));
    haveImage = true;
    missingBytes = 1;
    EXPECT_FALSE(PowerOnModule("SharedArea"));
    missingBytes = 0;
    ASSERT_TRUE(PowerOnModule("SharedArea"));
    locksLeft = 3;
    EXPECT_FALSE(PowerOnModule("SharedAreaLate"));
    PowerOffModule("SharedArea");
    EXPECT_EQ(posted,
              (std::vector<std::string>{"msg.sharedarea.read.vmmaddr", "msg.sharedarea.loadsection",
                                        "msg.sharedArea.noLockedMem"}));
}

}  // namespace
