// For tests of PCI devices and of the chipset: the machine of halvesGuest.h with its PCI bus and
// its chipset, and the guest's ways to their configuration. Included by one source of a test
// program.
//
//     TEST_F(Card, HasItsIds) {
//         Start("card0.present = TRUE\n");
//         ASSERT_TRUE(PowerOnModule("DevicePowerOn"));
//         EXPECT_EQ(ReadConfig(BdfOf("card0"), PCI_REG_IDS), 0x12348086u);
#pragma once

#include <string>

#include "devices/pci/pci.h"
#include "devices/pci/pciShared.h"
#include "monitor/devices/testing/halvesGuest.h"
#include "qev/main/config/numVCPUs.h"

namespace pciGuest {

inline constexpr uint16_t kHostBridge = PCI_BDF(0, 0, 0);
inline constexpr uint16_t kISABridge = PCI_BDF(0, 7, 0);
inline constexpr uint16_t kPowerManagement = PCI_BDF(0, 7, 3);

// Where MapPlatform puts them, as the BIOS does.
inline constexpr uint64_t kExtCfg = 0xFE800000;
inline constexpr uint16_t kPMPorts = 0x1000;

class Guest : public halvesGuest::Guest {
  protected:
    void SetUp() override {}
    void TearDown() override {
        if (std::exchange(started_, false)) {
            halvesGuest::Guest::TearDown();
        }
    }

    // Powers a machine on, up to its extended configuration space, after it has powered off the one
    // before. It has hardware version 16, 4 MB of memory and no graphics adapter, which needs its
    // presentation, unless the settings say otherwise.
    void Start(const std::string& settings = "") {
        TearDown();
        settings_ = settings;
        for (const auto& [key, value] :
             {std::pair("virtualHW.version", "16"), {"memsize", "4"}, {"svga.present", "FALSE"}}) {
            if (settings.find(key) == std::string::npos) {
                settings_ += std::string(key) + " = " + value + "\n";
            }
        }
        halvesGuest::Guest::SetUp();
        started_ = true;
        vcpuSetFull = {{(1 << guestMemoryTest::kVCPUs) - 1}};
        *SharedArea_GetPerVM<int32_t>("monActionAwokenVcpu") = -1;
        PowerOnModules({"PCI", "AcpiGPE", "Chipset", "ExtCfgDevice", "OEMDevice"});
        StartHalves();
    }
    static void PowerOnModules(std::initializer_list<const char*> names) {
        for (const char* name : names) {
            ASSERT_TRUE(PowerOnModule(name)) << name;
        }
    }

    // Through the ports, so for the first 256 bytes.
    uint32_t ReadConfig(uint16_t bdf, uint32_t offset, uint32_t size = 4) {
        return In(Select(bdf, offset), size);
    }
    void WriteConfig(uint16_t bdf, uint32_t offset, uint32_t value, uint32_t size = 4) {
        Out(Select(bdf, offset), size, value);
    }
    static uint16_t BdfOf(const std::string& deviceName) {
        const int32_t bdf = PCI_GetBdfByDeviceName(deviceName);
        EXPECT_GE(bdf, 0) << deviceName;
        return static_cast<uint16_t>(bdf);
    }

    // Maps the extended configuration space and the power management's ports, in ACPI mode.
    void MapPlatform() {
        WriteConfig(kHostBridge, 0x44, kExtCfg);
        WriteConfig(kPowerManagement, 0x40, kPMPorts);
        WriteConfig(kPowerManagement, 0x80, 1);
        Out(kPMPorts + 4, 2, 1);
    }

  private:
    uint16_t Select(uint16_t bdf, uint32_t offset) {
        Out(kPCIAddressPort, 4, kPCIAddressEnable | uint32_t{bdf} << 8 | (offset & 0xFC));
        return static_cast<uint16_t>(kPCIDataPort + offset % 4);
    }

    bool started_ = false;
};

}  // namespace pciGuest
