// What ATA disks and drives say of themselves, as hdparm reads it.
#include "devices/vide/ataIdentity.h"

#include "devices/scsi/testing/storageGuest.h"
#include "monitor/boot/testing/realMachine.h"

namespace {

using namespace storageGuest;
using testing::ContainsRegex;

class ATAIdentityData : public Guest {
  protected:
    static std::string Decode(ATAIdentity identity) {
        ATAIdentity_Seal(&identity, ATAIdentity_GetGeometry(identity));
        std::string words;
        for (const uint16_t word : identity.words) {
            char text[8];
            snprintf(text, sizeof text, "%04x ", word);
            words += text;
        }
        return RunOnHost("echo '" + words + "' | hdparm --Istdin").value_or("");
    }
};

TEST_F(ATAIdentityData, IsUnderstoodByTools) {
    if (!RunOnHost("command -v hdparm")) {
        GTEST_SKIP() << "The host lacks hdparm.";
    }
    Start("sata0.present = TRUE\nide0.present = TRUE\n" + Disk("sata0:0") + Disc("sata0:1") +
          Disk("ide0:0"));
    const struct {
        ATAController controller;
        const char* unit;
        std::vector<const char*> texts;
    } cases[] = {
        {ATAController::AHCI,
         "sata0:0",
         {"ATA device", "LBA48 +user addressable sectors: +4096", "Queue depth: 32",
          "\\*.Write cache", "\\*.FLUSH_CACHE_EXT", "Checksum: correct"}},
        {ATAController::IDE,
         "ide0:0",
         {"ATA device", "LBA +user addressable sectors: +4096", "\\*.Write cache",
          "Checksum: correct"}},
        {ATAController::AHCI, "sata0:1", {"ATAPI CD-ROM", "\\*.PACKET command feature set"}},
    };
    for (const auto& c : cases) {
        std::string output;
        Locked([&] {
            output = Decode(ATAIdentity_Build(c.controller, Disk_HandleLookupFromName(c.unit)));
        });
        for (const char* text : c.texts) {
            EXPECT_THAT(output, ContainsRegex(text)) << c.unit;
        }
    }
}

TEST_F(ATAIdentityData, ChangesByCommands) {
    Start("sata0.present = TRUE\n" + Disk("sata0:0"));
    Locked([&] {
        ATAIdentity identity =
            ATAIdentity_Build(ATAController::AHCI, Disk_HandleLookupFromName("sata0:0"));
        ATAGeometry geometry = ATAIdentity_GetGeometry(identity);
        ATAPowerMode power = ATA_POWER_IDLE;
        for (const auto& [feature, isOn] : {std::pair(0x82, false), {0x02, true}}) {
            ATATaskFile registers = {.command = ATA_SET_FEATURES,
                                     .features = static_cast<uint8_t>(feature)};
            EXPECT_TRUE(ATA_ExecuteNonData({ATAController::AHCI, 0, &identity, &geometry, &power},
                                           &registers));
            EXPECT_EQ(ATAIdentity_HasWriteCache(identity), isOn);
        }
        ATATaskFile verify = {.command = ATA_READ_VERIFY, .count = 1};
        EXPECT_TRUE(
            ATA_ExecuteNonData({ATAController::AHCI, 0, &identity, &geometry, &power}, &verify));
        EXPECT_EQ(power, ATA_POWER_ACTIVE);
    });
}

}  // namespace
