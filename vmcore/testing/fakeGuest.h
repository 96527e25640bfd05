// For tests of devices: a machine whose guest is the test. Ports, registers in memory, interrupt
// lines and guest memory (guestMemoryTest.h) are the real ones; no monitor runs. Included by one
// source of a test program.
//
//     class Speaker : public fakeGuest::Guest {};
//
//     TEST_F(Speaker, Beeps) {
//         ASSERT_TRUE(PowerOnModule("ExtCfgDevice"));
//         Out(0x61, 1, 3);
//
// Accesses are those of virtual CPU 0 and take the locks that they take in a running machine.
#pragma once

#include <cstring>
#include <utility>

#include "lib/misc/page.h"
#include "qev/main/testing/modules.h"
#include "vmcore/intr/intr.h"
#include "vmcore/ports/ioSpaceShared.h"
#include "vmcore/testing/guestMemoryTest.h"
#include "vmcore/userCalls.h"

namespace fakeGuest {

class Guest : public guestMemoryTest::GuestMemory {
  protected:
    void SetUp() override {
        GuestMemory::SetUp();
        platform_ = theCurrentVM->devices;
        theCurrentVM->defaultDeviceLock =
            MX_CreateBoundRecLock(SharedArea_GetPerVM<MXRecLock>("bigDeviceLock"), 1101);
        ASSERT_TRUE(PowerOnModule("MonitorAction"));
        ASSERT_TRUE(PowerOnModule("IOSpace"));
        ASSERT_TRUE(PowerOnModule("Intr"));
        guestMemoryTest::messages.clear();
    }
    void TearDown() override {
        {
            const RecLockScope scope(theCurrentVM->vmLock);
            while (theCurrentVM->devices != platform_) {
                Device_Remove(theCurrentVM->devices);
            }
        }
        PowerOffModule("MonitorAction");
        MXUser_DestroyRecLock(std::exchange(theCurrentVM->defaultDeviceLock, nullptr));
        GuestMemory::TearDown();
    }

    // Ports that the process doesn't serve read as all ones.
    void Out(uint16_t port, uint32_t size, uint32_t value) {
        AccessPort(port, size, IOSPACE_OUT, value);
    }
    uint32_t In(uint16_t port, uint32_t size) { return AccessPort(port, size, IOSPACE_IN, 0); }

    // Registers that the process serves, at their guest-physical address.
    void Write(uint64_t address, uint32_t size, uint32_t value) {
        AccessRegister(address, size, 0, value);
    }
    uint32_t Read(uint64_t address, uint32_t size) {
        return AccessRegister(address, size, PHYSMEM_DIRECTION_READ, 0);
    }

    // How many devices assert the line. Interrupts that are messages stand in
    // guestMemoryTest::messages.
    static uint32_t LineCount(uint32_t line) {
        return static_cast<const uint32_t*>(SharedArea_GetPerVM("irqRefCounts", 128))[line];
    }

  private:
    static uint32_t Narrow(uint32_t value, uint32_t size) {
        return size == 4 ? value : value & ((1u << 8 * size) - 1);
    }

    uint32_t AccessPort(uint16_t port, uint32_t size, uint32_t direction, uint32_t value) {
        IOSpaceLookups lookups;
        const IOSpaceAccessScope access(port, &lookups);
        if (access.Entry() == nullptr || (access.Entry()->flags & IOSPACE_ENTRY_USER) == 0) {
            return Narrow(UINT32_MAX, size);
        }
        UserCallBlock block = {};
        auto* request = block.As<IOSpaceUserRequest>();
        request->portOrValue = port;
        request->handler = access.Entry()->handler;
        request->count = 1;
        request->size = size;
        request->direction = direction;
        request->offsetOrValue = value;
        QEV_SetCurrentVCPU(0);
        UserCall_GetEntry(USERCALL_PORT_ACCESS)->handler(&block);
        QEV_SetCurrentVCPU(-1);
        return Narrow(request->portOrValue, size);
    }

    uint32_t AccessRegister(uint64_t address, uint32_t size, uint32_t direction, uint32_t value) {
        const uint64_t bpn =
            PhysMem_GPPNToBPN(address >> kPageShift, PHYSMEM_READ_WRITE, PHYSMEM_REQUESTER_CPU);
        const PhysMemRegion& region = thePhysMem->regions[bpn >> 32];
        if ((region.flags & PHYSMEM_REGION_MMIO) == 0) {
            ADD_FAILURE() << std::hex << address << " is no register";
            return 0;
        }
        PhysMemRequest request = {};
        request.mmio.busAddress =
            bpn >> 32 << 44 | (bpn & UINT32_MAX) << kPageShift | address % kPageSize;
        request.mmio.index = region.callbackValue - 4096;
        request.mmio.size = size;
        request.mmio.direction = direction;
        memcpy(request.mmio.data, &value, sizeof value);
        QEV_SetCurrentVCPU(0);
        memcpy(&value, Request(PHYSMEM_REQUEST_USER_MMIO, request).mmio.data, sizeof value);
        QEV_SetCurrentVCPU(-1);
        return Narrow(value, size);
    }

    Device* platform_ = nullptr;  // the newest device of the machine without its devices
};

}  // namespace fakeGuest
