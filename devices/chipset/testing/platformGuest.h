// For tests of the platform's devices: the machine of halvesGuest.h with its chipset, its NVRAM and
// the extended configuration space, mapped where the BIOS puts it. Included by one source of a test
// program.
#pragma once

#include "monitor/devices/testing/halvesGuest.h"

namespace platformGuest {

class Guest : public halvesGuest::Guest {
  protected:
    static constexpr uint64_t kExtCfg = 0xFE800000;

    void SetUp() override {
        halvesGuest::Guest::SetUp();
        Configure("virtualHW.version = 16\nnvram = vm.nvram\n");
        for (const char* module :
             {"ST", "LED", "PCI", "AcpiGPE", "Chipset", "ExtCfgDevice", "Nvman"}) {
            ASSERT_TRUE(PowerOnModule(module)) << module;
        }
        StartHalves();
        Out(0xCF8, 4, 0x80000044);
        Out(0xCFC, 4, kExtCfg);
        TakeOverMap();
    }
    void TearDown() override {
        halvesGuest::Guest::TearDown();
        PowerOffModule("LED");
    }
};

}  // namespace platformGuest
