// For tests of main memory: a machine that is powered on again with other settings, and a PCI hole
// that the test moves. Included by one source of a test program.
#pragma once

#include <string>
#include <vector>

#include "devices/chipset/chipset.h"
#include "vmcore/testing/guestMemoryTest.h"

namespace mainMemTest {
inline uint64_t pciHoleStart;
}

uint64_t Chipset_GetPCIHoleStart() { return mainMemTest::pciHoleStart; }
bool Chipset_PCIHoleRemap() { return true; }

class MainMemTest : public guestMemoryTest::GuestMemory {
  protected:
    void SetUp() override {
        mainMemTest::pciHoleStart = 0xC0000;
        GuestMemory::SetUp();
    }

    bool Restart(uint32_t sizeMB, const std::string& settings) {
        PowerOffMemory();
        machineTest::timers.clear();
        Configure("virtualHW.version = 16\nmemsize = " + std::to_string(sizeMB) + "\n" + settings);
        StartMachine();
        return PowerOnModule("PhysMem") && PowerOnModule("MainMem");
    }

    // The first bytes of a guest page.
    static void Poke(uint64_t ppn, uint64_t value) {
        PhysMem_Write(ppn * kPageSize, &value, sizeof value, 0, 0);
    }
    static uint64_t Peek(uint64_t ppn) {
        uint64_t value;
        PhysMem_Read(ppn * kPageSize, &value, sizeof value, 0, 0);
        return value;
    }
    static uint64_t BPNOf(uint64_t ppn) { return PhysMem_GPPNToBPN(ppn, PHYSMEM_READ, 0); }

    static std::vector<std::string> TakePending() {
        std::vector<std::string> ids;
        for (const MsgList_Message& message : Msg_TakeList().messages) {
            ids.push_back(message.id);
        }
        return ids;
    }
};
