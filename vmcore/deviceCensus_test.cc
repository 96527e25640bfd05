#include "vmcore/deviceCensus.h"

#include <gtest/gtest.h>

#include "qev/calls/disk.h"
#include "qev/main/testing/machineTest.h"

DiskAdapterType Disk_GetAdapterTypeOfIndex(unsigned adapter) {
    return static_cast<DiskAdapterType>(adapter + 2);
}
DiskAdapterType Disk_GetSATAAdapterType(unsigned) { return DISK_ADAPTER_SATA; }

namespace {

using DeviceCensusTest = machineTest::Machine;

TEST_F(DeviceCensusTest, CountsWhatIsPresent) {
    std::string settings;
    for (const char* device :
         {"scsi0", "scsi1", "scsi2", "sata3", "nvme0", "nvme4", "qat1", "pciPassthru15"}) {
        settings += std::string(device) + ".present = \"TRUE\"\n";
    }
    const char* const kAdapters[] = {
        nullptr,   "vlance", "QEVNET", "E1000E",  "foo",  "zorud",
        "vorivi3", "bar",    "e1000",  "vorivi3", "e1000"};  // ethernet10 is one too many
    for (size_t i = 0; i < std::size(kAdapters); i++) {
        const std::string adapter = "ethernet" + std::to_string(i);
        settings += adapter + ".present = \"TRUE\"\n";
        if (kAdapters[i] != nullptr) {
            settings += adapter + ".virtualDev = \"" + kAdapters[i] + "\"\n";
        }
    }
    Configure(settings);
    TakeLog();
    const DeviceCensus census = Net_GetNumAdapters();
    EXPECT_EQ(census.pvscsi, 1u);
    EXPECT_EQ(census.lsiLogic, 1u);
    EXPECT_EQ(census.pciPassthru, 1u);
    EXPECT_EQ(census.vlance, 3u);
    EXPECT_EQ(census.e1000, 2u);
    EXPECT_EQ(census.vorivi3, 3u);
    EXPECT_EQ(census.zorud, 1u);
    EXPECT_EQ(census.ahci, 1u);
    EXPECT_EQ(census.nvme, 1u);
    EXPECT_EQ(census.qat, 1u);
    EXPECT_EQ(TakeLog(), "Net_GetNumAdapters: unknown adapter: foo\n");
}

}  // namespace
