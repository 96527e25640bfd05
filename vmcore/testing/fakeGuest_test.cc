// A device as its author writes and tests it. This one copies guest memory: the guest gives it two
// addresses and starts it by a length, and takes the interrupt back through a register.
#include "vmcore/testing/fakeGuest.h"

#include <string>

#include "lib/lock/userLock.h"
#include "lib/misc/page.h"

namespace {

constexpr uint16_t kPorts = 0x300;  // source, destination and length
constexpr uint64_t kRegisters = 0xF0000000;
constexpr uint32_t kLine = 10;

struct Copier : Device {
    Copier();

    uint32_t addresses[2] = {};
    uint32_t line = 0;
};

uint32_t AccessPorts(void* data, uint16_t port, uint32_t count, uint32_t size, uint32_t direction,
                     void* buffer) {
    auto* copier = static_cast<Copier*>(data);
    EXPECT_TRUE(MXUser_IsCurThreadHoldingRecLock(copier->lock));
    EXPECT_EQ(size, sizeof(uint32_t));
    const auto index = static_cast<size_t>((port - kPorts) / 4);
    if (direction == IOSPACE_IN) {
        memcpy(buffer, &copier->addresses[index], size);
        return 1;
    }
    uint32_t value;
    memcpy(&value, buffer, size);
    if (index < 2) {
        copier->addresses[index] = value;
        return 1;
    }
    std::string bytes(value, '\0');
    PhysMem_Read(copier->addresses[0], bytes.data(), bytes.size(), 0, PHYSMEM_REQUESTER_CHIPSET);
    PhysMem_Write(copier->addresses[1], bytes.data(), bytes.size(), 0, PHYSMEM_REQUESTER_CHIPSET);
    Intr_SetLevel(kLine, &copier->line, true);
    return count;
}

void AccessRegister(void* data, uint64_t busAddress, uint32_t size, uint32_t direction,
                    void* buffer) {
    auto* copier = static_cast<Copier*>(data);
    EXPECT_TRUE(MXUser_IsCurThreadHoldingRecLock(copier->lock));
    EXPECT_EQ(busAddress & kPhysMemBusOffsetMask, 8u);
    if (direction == PHYSMEM_DIRECTION_READ) {
        memcpy(buffer, &copier->line, size);
    } else {
        Intr_SetLevel(kLine, &copier->line, false);
    }
}

Copier::Copier() : Device("copier", &Device_DefaultOps) {
    lock = Device_GetDefaultLock();
    Intr_InitLine(&line);
    for (uint16_t port = kPorts; port < kPorts + 12; port += 4) {
        IOSpace_RegisterPort(
            {.port = port, .name = "Copier", .owner = kIOSpacePlatform, .lock = lock}, AccessPorts,
            this);
    }
    PhysMem_MapRegion(PhysMem_CreateUserMMIORegion(1, 0, "Copier", AccessRegister, lock, this),
                      kRegisters >> kPageShift, PHYSMEM_PRIORITY_DEVICE);
}

class FakeGuest : public fakeGuest::Guest {};

TEST_F(FakeGuest, DrivesADeviceLikeARealOne) {
    Device_Register(new Copier);
    const std::string text = "brought to you by DMA";
    PhysMem_Write(0x1000, text.data(), text.size(), 0, PHYSMEM_REQUESTER_CPU);
    Out(kPorts, 4, 0x1000);
    Out(kPorts + 4, 4, 0x2FF8);  // over the end of a page
    EXPECT_EQ(In(kPorts + 4, 4), 0x2FF8u);
    EXPECT_EQ(In(kPorts + 1, 1), 0xFFu);
    EXPECT_EQ(Read(kRegisters + 8, 4), 0u);

    Out(kPorts + 8, 4, static_cast<uint32_t>(text.size()));
    std::string copy(text.size(), '\0');
    PhysMem_Read(0x2FF8, copy.data(), copy.size(), 0, PHYSMEM_REQUESTER_CPU);
    EXPECT_EQ(copy, text);
    EXPECT_EQ(LineCount(kLine), 1u);
    EXPECT_EQ(Read(kRegisters + 8, 4), 1u);
    Write(kRegisters + 8, 4, 0);
    EXPECT_EQ(LineCount(kLine), 0u);
}

}  // namespace
