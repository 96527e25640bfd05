// The NVDIMM controller, as the firmware finds it.
#include <gmock/gmock.h>

#include "devices/pci/testing/pciGuest.h"
#include "lib/misc/page.h"
#include "qev/checkpoint/testing/testCheckpoint.h"

namespace {

constexpr uint64_t kRegisters = pciGuest::kExtCfg + 0x3C00;
const std::string kHotAdd = "mem.hotadd = TRUE\nmemsize = 256\nmemory.maxgrow = 3\n";

class NVDIMM : public pciGuest::Guest {
  protected:
    bool PowerOn(const std::string& settings) {
        Start(settings);
        if (!PowerOnModule("NVDIMMEarly")) {
            return false;
        }
        PowerOnModules({"AcpiNotifyQueue", "MemoryHotplug"});
        MapPlatform();
        return PowerOnModule("DevicePowerOn");
    }
    uint64_t Get(uint64_t offset, uint32_t size) { return Read(kRegisters + offset, size); }
    void Put(uint64_t offset, uint32_t size, uint64_t value) {
        Write(kRegisters + offset, size, value);
    }
};

TEST_F(NVDIMM, OnlyAControllerWithoutModulesPowersOn) {
    const struct {
        std::string settings;
        bool starts;
        const char* message;
    } kCases[] = {
        {kHotAdd + "nvdimm0.present = TRUE\n", true, ""},
        {kHotAdd + "nvdimm0.present = TRUE\nnvdimm0:3.present = TRUE\n", false,
         "NVDIMMs are not supported on "},
        {kHotAdd + "nvdimm0:3.present = TRUE\n", true, ""},
        {kHotAdd + "nvdimm0.present = TRUE\nnvdimm0:3.present = TRUE\nnvdimm.available = FALSE\n",
         true, ""},
    };
    for (const auto& row : kCases) {
        EXPECT_EQ(PowerOn(row.settings), row.starts) << row.settings;
        EXPECT_THAT(Msg_TakeText(), testing::HasSubstr(row.message)) << row.settings;
    }
}

TEST_F(NVDIMM, TheGuestReadsLabelsAndScrubs) {
    ASSERT_TRUE(PowerOn(kHotAdd + "nvdimm0.present = TRUE\n"));
    uint64_t low = 0;
    uint64_t high = 0;
    const uint64_t checksum = Get(4 + 64, 8);
    for (uint32_t offset = 0; offset < 256; offset += 4) {
        low += offset == 64 || offset == 68 ? 0 : Get(4 + offset, 4);
        high += low & UINT32_MAX;
    }
    EXPECT_EQ(checksum, high << 32 | (low & UINT32_MAX));
    EXPECT_EQ(Get(4, 4), 0x454D414Eu);  // "NAME"
    EXPECT_EQ(Get(640, 8), 0u);         // crosses into the next part
    EXPECT_EQ(Get(776, 2), 257u);

    Put(0, 4, 64);
    EXPECT_EQ(Get(0, 4), 0u);
    Put(0, 4, 63);
    EXPECT_EQ(Get(0, 4), 63u);

    Put(644, 8, 0x123456789A);
    Put(652, 8, 0x1000);
    Put(662, 1, 3);
    EXPECT_EQ(Get(666, 2), 72u);
    EXPECT_EQ(Get(668 + 8, 8), 0x123456789Au);
    EXPECT_EQ(Get(668 + 16, 8), 0x1000u);

    TestCheckpoint saved;
    ASSERT_EQ(saved.Save("NVDIMMController"), CHECKPOINT_DONE);
    ASSERT_TRUE(PowerOn(kHotAdd + "nvdimm0.present = TRUE\n"));
    ASSERT_EQ(saved.Restore("NVDIMMController"), CHECKPOINT_DONE);
    EXPECT_EQ(Get(0, 4), 63u);
    EXPECT_EQ(Get(668 + 8, 8), 0x123456789Au);
    for (const auto& [item, value] :
         {std::pair("mappedNvdimmNum", uint64_t{64}), {"fhPA", UINT64_MAX - 100}}) {
        TestCheckpoint damaged = saved;
        damaged.Set(item, value);
        EXPECT_EQ(damaged.Restore("NVDIMMController"), CHECKPOINT_FAILED) << item;
    }
}

TEST_F(NVDIMM, FlushHintsHaveAPageBelowPersistentMemory) {
    ASSERT_TRUE(PowerOn(kHotAdd + "nvdimm0.present = TRUE\n"));
    const uint64_t address = Get(768, 8);
    EXPECT_EQ(address, (uint64_t{4096 + 768} << 20) - kPageSize);
    TakeOverMap();
    uint32_t value = 0x55AA;
    PhysMem_Write(address, &value, sizeof value, 0, PHYSMEM_REQUESTER_CPU);
    value = 0;
    PhysMem_Read(address, &value, sizeof value, 0, PHYSMEM_REQUESTER_CPU);
    EXPECT_EQ(value, 0x55AAu);
}

}  // namespace
