// The program's own monitor, as a machine links it at power-on.
#include "vmcore/loader/monitorImage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <string>

#include "lib/moduleTable/moduleRows.h"
#include "lib/string/str.h"
#include "monitor/hostParameters.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/linker/symbolTable.h"
#include "vmcore/loader/monLoader.h"
#include "vmcore/loader/monitorModules.h"
#include "vmcore/sharedArea.h"
#include "vmcore/userCalls.h"

namespace {

using testing::HasSubstr;

CPUIDSet host;
const char* storageModule;

const char* ChooseStorage() {
    SharedArea_Reserve("ahciShared", 100);
    return storageModule;
}

}  // namespace

MONITOR_MODULE_CHOOSER(AHCI, ChooseStorage);

const CPUIDSet* CPUID_GetHost() { return &host; }

namespace {

class MonitorImage : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        theCurrentVM->numVCPUs = 3;
        host = {.leaves = {{1, 0, {.ecx = 1 << 5}}}};
        storageModule = "ahci-ahci";
    }
    void TearDown() override {
        VMLoader_Release();
        Machine::TearDown();
    }
};

TEST_F(MonitorImage, ServesTheMachinesSharedArea) {
    ASSERT_TRUE(PowerOnModule("Mem"));
    ASSERT_TRUE(PowerOnModule("VMLoader"));
    ASSERT_TRUE(PowerOnModule("SharedArea"));
    int variables = 0;
#define SHARED(which, name, size)                                                  \
    {                                                                              \
        SharedAreaClass found;                                                     \
        ASSERT_TRUE(SharedArea_ClassFromSectionName(".shared_" #which, &found));   \
        const auto* address =                                                      \
            static_cast<char*>(SharedArea_Lookup(found, 0, name, size, nullptr));  \
        EXPECT_EQ((address - static_cast<char*>(sharedAreaBase)) % 64, 0) << name; \
        variables++;                                                               \
    }
#define CALLBACK(name)
#include "monitor/interface.inc"
#undef CALLBACK
#undef SHARED
    EXPECT_EQ(SharedArea_GetClassInfo(SHARED_PER_VM_QEV).numCopies, 1u);
    EXPECT_GT(variables, 10);
    uint32_t first;
    SharedArea_Lookup(SHARED_INTER_VCPU_QEV, 0, "monitorActionShared", 1960, &first);
    EXPECT_EQ(first, 0u);
    memset(SharedArea_GetPerVM("ahciShared", 100), 1, 100);
    // The area outlives the loader, whose heap goes.
    ASSERT_TRUE(PowerOnModule("PatchMonitor"));
    EXPECT_EQ(*SharedArea_GetPerVM<char>("monVCPUsExiting"), 0);
    PowerOffModule("SharedArea");
}

TEST_F(MonitorImage, HasTheCallbacksBehindItsEntry) {
    const VMLoaderImage* image = VMLoader_GetImage();
    ASSERT_NE(image, nullptr);
    EXPECT_EQ(image->entry, 0xfffffffffc800000);
    const std::optional<VMLoaderBytes> table = VMLoader_ReadLinkedSection(".scb");
    ASSERT_TRUE(table);
    struct Callback {
        char name[80];
        uint64_t address;
        uint64_t unused;
    };
    uint64_t number = 0;
#define SHARED(which, name, size)
#define CALLBACK(expected)                                                           \
    {                                                                                \
        Callback callback;                                                           \
        ASSERT_LE((number + 1) * sizeof callback, table->bytes.size());              \
        memcpy(&callback, &table->bytes[number * sizeof callback], sizeof callback); \
        EXPECT_STREQ(callback.name, expected);                                       \
        EXPECT_EQ((callback.address - image->entry) / 16 - 1, number) << expected;   \
        number++;                                                                    \
    }
#include "monitor/interface.inc"
#undef CALLBACK
#undef SHARED
    const SymbolRecord* interrupts = SymbolTable_Find(*VMLoader_GetSymbols(), "int_0");
    ASSERT_NE(interrupts, nullptr);
    EXPECT_EQ(SymbolTable_SymbolAddress(*interrupts), image->entry + 16 * (number + 1));
    const std::optional<VMLoaderBytes> assertions = VMLoader_ReadLinkedSection(".assert_info");
    ASSERT_TRUE(assertions);
    EXPECT_EQ(memcmp(assertions->bytes.data(), &image->entry, 8), 0);
    const std::optional<VMLoaderBytes> rodata = VMLoader_ReadLinkedSection(".rodata");
    ASSERT_TRUE(rodata);
    EXPECT_TRUE(rodata->bytes.ends_with(std::string("monitor/image/vmm.S\0", 20)));
    EXPECT_FALSE(VMLoader_ReadLinkedSection(".patch"));
}

TEST_F(MonitorImage, DescribesItself) {
    const VMLoaderImage* image = VMLoader_GetImage();
    ASSERT_NE(image, nullptr);
    const VMLoaderSection* text = VMLoader_FindSection(image, ".text");
    ASSERT_NE(text, nullptr);
    EXPECT_TRUE(text->mapped && text->executable && text->oneCopy && !text->writable);
    EXPECT_FALSE(VMLoader_FindSection(image, ".scb")->mapped);
    EXPECT_FALSE(VMLoader_FindSection(image, ".shared_per_vcpu")->oneCopy);
    EXPECT_EQ(image->lowest, text->address);
    EXPECT_EQ(image->highest % 4096, 0u);
    const uint64_t data = VMLoader_CountPages(VMLoaderPages::CodeAndData);
    EXPECT_EQ(data, (text->size + 4095) / 4096 + 1);
    // The others are tables for the process, or shared.
    EXPECT_EQ(VMLoader_CountPages(VMLoaderPages::All), data);
    const std::string list = VMLoader_ModuleList();
    EXPECT_THAT(list,
                testing::StartsWith("vmm.vmm64, vprobe-none.vmm64, hv-vt.vmm64, gphys-ept.vmm64, "
                                    "callstack-none.vmm64, vmce-"));
    EXPECT_THAT(list, HasSubstr("ahci-ahci.vmm64, "));
    EXPECT_THAT(list, HasSubstr("!ahciShared=0x"));
    EXPECT_THAT(list, HasSubstr("{UseUnwind}=0x0, numVCPUsAsAddr=0x3, {SharedAreaReservations}="));
    EXPECT_THAT(list, testing::EndsWith("{textAddr}=0xfffffffffc800000, {textSize}=0x" +
                                        Str_AsprintfOrPanic("%lx", text->size) + ", <MonSrcFile>"));

    VMLoader_Release();  // the monitor may still ask what it was made of
    UserCallBlock block = {};
    UserCall_GetEntry(USERCALL_COPY_LOADER_STATE)->handler(&block);
    EXPECT_STREQ(reinterpret_cast<char*>(block.arguments), "vmm");
    EXPECT_STREQ(reinterpret_cast<char*>(block.arguments) + 40, "hv-vt");
    uint32_t numVCPUs;
    memcpy(&numVCPUs, block.arguments + 1272, sizeof numVCPUs);
    EXPECT_EQ(numVCPUs, 3u);
}

TEST_F(MonitorImage, ChoosesModulesForTheHost) {
    host = {};
    storageModule = nullptr;
    ASSERT_NE(VMLoader_GetImage(), nullptr);
    EXPECT_THAT(VMLoader_ModuleList(), HasSubstr("hv-svm.vmm64, gphys-npt.vmm64"));
    EXPECT_THAT(VMLoader_ModuleList(), testing::Not(HasSubstr("ahci-")));
    VMLoader_Unload();
    storageModule = "ahci-unknown";
    EXPECT_EQ(VMLoader_GetImage(), nullptr);
    EXPECT_THAT(TakeLog(), HasSubstr("the program has no monitor module ahci-unknown.vmm64."));
    storageModule = "hv-vt";  // a second one of its kind
    EXPECT_EQ(VMLoader_GetImage(), nullptr);
    storageModule = "ahci-ahci";
    EXPECT_NE(VMLoader_GetImage(), nullptr);
}

TEST_F(MonitorImage, HoldsWhatTheLayerTakes) {
    EXPECT_EQ(VMLoader_ReadBlobSection(".host_params"), kMonitorHostParameters);
    EXPECT_EQ(VMLoader_ReadBlobSection(".crosspage").value_or("").size(), 4096u);
    EXPECT_EQ(VMLoader_ReadBlobSection("missing"), std::nullopt);
    EXPECT_EQ(VMLoader_GetBlobEntry(), 0xffffffffff000000);
    EXPECT_GE(VMLoader_FindBlobSection("vmmmods"), 4096);
    std::string header = VMLoader_ReadBlobSection(".monLoaderHeader").value_or("");
    const auto entries = MonLoader_GetEntries(std::as_writable_bytes(std::span(header)));
    ASSERT_EQ(entries.size(), 1u);
    EXPECT_EQ(entries[0].type, MONLOADER_PAGE_TABLES);
    EXPECT_EQ(uint64_t{entries[0].numPages}, 0x4000u);
}

}  // namespace
