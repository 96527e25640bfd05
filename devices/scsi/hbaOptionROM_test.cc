// An option ROM gets its adapter's disks.
#include "devices/firmware/oprom.h"
#include "devices/scsi/testing/storageGuest.h"
#include "lib/misc/encoding/littleEndian.h"
#include "vmcore/cpu/vcpuRegisters.h"

namespace {

using namespace storageGuest;
using testing::ElementsAre;

constexpr uint32_t kSegment = 0x3000, kImage = kSegment * 16, kSize = 1024;
constexpr uint16_t kUpper = 0x40, kLower = 0x88, kGeometries = 0xC8, kReady = 0x148, kBoot = 0x149,
                   kTargets = 0x151, kHeader = 0x170, kVector = 0x1234, kDistance = 5;
constexpr uint32_t kUnusable = UINT32_MAX;

uint32_t answeredPorts = 0;

class OptionROM : public Guest {
  protected:
    void SetUp() override {
        Start("scsi0.present = TRUE\nscsi0.virtualDev = lsilogic\nbios.hddOrder = \"SCSI0:3,x\"\n" +
              Disk("scsi0:1") + Disk("scsi0:3") + Disk("scsi0:9"));
        WriteConfig(BdfOf("scsi0"), PCI_REG_BAR0, 0x2000);
        const std::pair<uint16_t, uint16_t> words[] = {
            {0, 0xAA55},          {2, kSize / 512},       {0x0A, kUpper}, {0x0C, kDistance},
            {0x0E, kLower},       {0x10, kGeometries},    {0x12, kReady}, {0x14, kBoot},
            {0x16, kTargets},     {0x1A, kHeader},        {kUpper, 4},    {kHeader + 4, 0x0201},
            {kHeader + 10, 0x30}, {kHeader + 22, kVector}};
        for (const auto& [offset, value] : words) {
            StoreLittleEndian(&image_[offset], value);
        }
    }
    uint32_t Initialise() {
        Poke(kImage, image_);
        const PCIFunction* const function = PCI_LookupFunction(BdfOf("scsi0"));
        const RecLockScope scope(theCurrentVM->vmLock);
        Device_Lock(function->owner);
        const uint32_t result = function->optionROMInit(function->context);
        Device_Unlock(function->owner);
        return result;
    }
    static uint16_t Word(uint32_t offset) { return Peek<uint16_t>(kImage + offset); }

    Bytes image_ = Bytes(kSize);
};

TEST_F(OptionROM, GetsTheDisksInTheirBootOrder) {
    EXPECT_EQ(Initialise(), 0x120u);
    EXPECT_EQ(answeredPorts, 0x2000u);
    EXPECT_EQ(Peek<uint8_t>(kImage + kReady), 1);
    EXPECT_THAT(Peek(kImage + kBoot, 4), ElementsAre(0, 1, 2, 0));
    EXPECT_THAT(Peek(kImage + kTargets, 5), ElementsAre(3, 1, 9, 3, 4));
    EXPECT_EQ(Peek<uint32_t>(kImage + kLower + 4), kDiskSectors);
    EXPECT_EQ(Word(kGeometries + 2) & Word(kGeometries), Word(kGeometries));

    std::vector<std::string> names;
    for (uint16_t header = kHeader, number = 1; header != 0; header = Word(header + 6), number++) {
        EXPECT_EQ(OPROM_Checksum(Peek(kImage + header, 32)), 0);
        EXPECT_EQ(Word(header + 18), number << 8 | 2);
        EXPECT_EQ(Word(header + 22), kVector + (number - 1) * kDistance);
        const Bytes text = Peek(kImage + Word(header + 16), 60);
        names.emplace_back(reinterpret_cast<const char*>(text.data()));
    }
    EXPECT_THAT(names, ElementsAre("Zorvan Virtual SCSI Hard Drive (0:3)",
                                   "Zorvan Virtual SCSI Hard Drive (0:1)",
                                   "Zorvan Virtual SCSI Hard Drive (0:9)"));
}

TEST_F(OptionROM, WithoutAMapOfTargetsHasASlotForEach) {
    image_[0x16] = image_[0x17] = 0;
    EXPECT_EQ(Initialise(), 0x120u);
    EXPECT_THAT(Peek(kImage + kBoot, 3), ElementsAre(3, 1, 9));
    EXPECT_EQ(Peek<uint32_t>(kImage + kLower + 9 * 4), kDiskSectors);
}

TEST_F(OptionROM, EndsWhereItHasNoRoomLeft) {
    StoreLittleEndian<uint16_t>(&image_[0x1A], kSize - 32);
    std::copy_n(&image_[kHeader], 32, &image_[kSize - 32]);
    EXPECT_EQ(Initialise(), 0x120u);
    EXPECT_EQ(Word(kSize - 32 + 6), 0);
    EXPECT_EQ(OPROM_Checksum(Peek(kImage + kSize - 32, 32)), 0);
}

TEST_F(OptionROM, IsLeftAloneWhenItsTablesAreWrong) {
    const std::pair<uint16_t, uint16_t> damages[] = {{0, 0},
                                                     {0x0A, kSize - 4},
                                                     {kUpper, 67},
                                                     {0x0E, kLower + 2},
                                                     {0x10, 0},
                                                     {0x12, kSize},
                                                     {0x14, kSize - 7},
                                                     {0x16, 27},
                                                     {0x1A, kSize - 31},
                                                     {kHeader + 4, 1},
                                                     {kHeader + 10, 0x54},
                                                     {kHeader + 22, 0}};
    const Bytes good = image_;
    for (const auto& [offset, value] : damages) {
        image_ = good;
        StoreLittleEndian(&image_[offset], value);
        EXPECT_EQ(Initialise(), kUnusable) << offset;
        EXPECT_EQ(Peek(kImage, kSize), image_) << offset;
    }
}

}  // namespace

uint32_t VC_GetSegSelector(int) { return kSegment; }
void VC_SetReg32(int, uint32_t value) { answeredPorts = value; }
