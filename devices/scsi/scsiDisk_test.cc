// What a SCSI disk says of itself, as the usual tools read it.
#include "devices/scsi/scsiDisk.h"

#include "devices/scsi/testing/initiator.h"
#include "devices/scsi/testing/storageGuest.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "monitor/boot/testing/realMachine.h"

namespace {

using namespace storageGuest;
using testing::HasSubstr;

class SCSIDiskData : public Guest {
  protected:
    void SetUp() override {
        if (!RunOnHost("command -v sg_inq sg_vpd sdparm sg_decode_sense")) {
            GTEST_SKIP() << "The host lacks sg3-utils or sdparm.";
        }
        // The UUID has to be enabled, for without it the disk refuses the serial number and
        // identification pages that the tests ask for.
        Start("scsi0.present = TRUE\nscsi0.virtualDev = lsilogic\ndisk.EnableUUID = TRUE\n" +
              Disk("scsi0:0"));
    }
    // What the tool prints of the data; empty when it finds fault with it.
    std::string Decode(const std::string& tool, const Bytes& data) {
        // The path is appended directly to the tool's command line, so that must end with an
        // option such as "--inhex=".
        const std::string path = Path("data.hex");
        std::ofstream file(path);
        for (const uint8_t byte : data) {
            // The shift and the mask turn the byte into an int, which prints as a hexadecimal
            // digit instead of a character: 0x3F becomes "3f ".
            file << std::hex << (byte >> 4) << (byte & 0xF) << ' ';
        }
        // Closing writes out what is still buffered before the tool opens the file.
        file.close();
        return RunOnHost(tool + path + " 2>&1").value_or("");
    }
};

TEST_F(SCSIDiskData, IsUnderstoodByTools) {
    // Each case pairs a CDB with the tool that decodes its answer and with texts that must appear
    // in the output.
    const struct {
        Bytes cdb;
        const char* tool;
        std::vector<const char*> texts;
    } cases[] = {
        {{SCSI_INQUIRY, 0, 0, 0, 255, 0},
         "sg_vpd --page=sinq --inhex=",
         {"PDT=0 ", "CmdQue=1", "Product_revision_level: 1.0"}},
        {{SCSI_INQUIRY, 1, 0x00, 0, 255, 0},
         "sg_vpd --page=sv --inhex=",
         {"Unit serial number", "Device identification", "Block device characteristics"}},
        {{SCSI_INQUIRY, 1, 0x80, 0, 255, 0}, "sg_vpd --page=sn --inhex=", {" serial number: "}},
        {{SCSI_INQUIRY, 1, 0x83, 0, 255, 0},
         "sg_vpd --page=di --inhex=",
         {"designator type: NAA", "Addressed logical unit"}},
        {{SCSI_INQUIRY, 1, 0xB1, 0, 255, 0},
         "sg_vpd --page=bdc --inhex=",
         {"Medium rotation rate is not reported"}},
        {{SCSI_MODE_SENSE_10, 0, 0x08, 0, 0, 0, 0, 0, 255, 0},
         "sdparm --inhex=",
         {"Caching (SBC) mode page", "WCE           1"}},
        {{SCSI_MODE_SENSE_6, 0, 0x3F, 0, 255, 0},
         "sdparm --six --all --flexible --inhex=",
         {"Read write error recovery", "Format (SBC)", "Rigid disk (SBC)", "Caching (SBC)",
          "Control mode page"}},
    };
    Locked([&] {
        Initiator initiator("scsi0:0");
        for (const auto& c : cases) {
            const std::string output = Decode(c.tool, initiator.Read(c.cdb, 255));
            for (const char* text : c.texts) {
                EXPECT_THAT(output, HasSubstr(text)) << c.tool;
            }
        }
        uint8_t sector[512];
        // The address is 0xFF000000, far past the end of the test disk, so the range check in
        // SCSIDisk::Execute answers with sense data.
        const uint8_t beyondEnd[] = {SCSI_READ_10, 0, 0xFF, 0, 0, 0, 0, 0, 1, 0};
        const auto outcome = initiator.Run(beyondEnd, SCSI_DIRECTION_IN, sector, sizeof sector);
        EXPECT_THAT(Decode("sg_decode_sense --file=", outcome.sense),
                    HasSubstr("Fixed format, current; Sense key: Illegal Request\n"
                              "Additional sense: Logical block address out of range"));
    });
}

TEST(BounceBuffers, AreLimitedTogether) {
    SCSICommand commands[3];
    for (SCSICommand& command : commands) {
        // Two commands of 250 MiB fit and a third doesn't, so the shared limit must lie between
        // 500 and 750 MiB.
        command.iov.numBytes = 250 << 20;
        EXPECT_EQ(HBAHostedAllocBounce(&command), &command != &commands[2]);
    }
    // Giving back one buffer makes room for the command that was refused, which also shows that
    // the refusal itself used up nothing.
    HBAHosted_ReleaseBuffers(&commands[0]);
    EXPECT_TRUE(HBAHostedAllocBounce(&commands[2]));
    // The first command is released a second time here, so releasing one that holds no buffer has
    // to be harmless.
    for (SCSICommand& command : commands) {
        HBAHosted_ReleaseBuffers(&command);
    }
}

TEST_F(SCSIDiskData, WritesReachTheMediumWhenTheyMust) {
    Locked([&] {
        Initiator initiator("scsi0:0");
        Bytes data = Pattern(77, 512);
        // One block at address 9, with forced access, so the write goes through Disk_Flush and
        // must still end with good status.
        const uint8_t write[] = {SCSI_WRITE_10, kSCSIForceUnitAccess, 0, 0, 0, 9, 0, 0, 1, 0};
        EXPECT_EQ(initiator.Run(write, SCSI_DIRECTION_OUT, data.data(), 512).status,
                  SCSI_STATUS_GOOD);
        EXPECT_EQ(initiator.Read({SCSI_READ_10, 0, 0, 0, 0, 9, 0, 0, 1, 0}, 512), data);
    });
}

TEST_F(SCSIDiskData, VerifyComparesWithTheMedium) {
    constexpr uint8_t kCompare = 0x02, kCompareOneBlock = 0x06;
    // At 512 bytes a block, 300 blocks take pieces of 128, 128 and 44, so both the loop and the
    // shorter last piece are exercised.
    constexpr uint32_t kBlocks = 300;  // more than are read at a time
    Bytes block = Pattern(5, 512);
    Bytes data;
    for (uint32_t i = 0; i < kBlocks; i++) {
        data.insert(data.end(), block.begin(), block.end());
    }
    Bytes changed = data;
    // Only the very last byte differs, so the first two pieces match and the miscompare has to be
    // found in the third.
    changed.back() ^= 1;
    // The write below fills blocks 16 to 315. A length of 301 therefore needs 154112 bytes where
    // data has 153600, and with one block it reaches block 316, which doesn't hold the pattern.
    const struct {
        uint8_t check;
        uint32_t first;
        uint16_t numBlocks;
        Bytes* data;
        uint8_t senseKey;
    } cases[] = {
        {0, 16, kBlocks, nullptr, SCSI_KEY_NO_SENSE},
        {0, 0x1000000, 1, nullptr, SCSI_KEY_ILLEGAL_REQUEST},
        {kCompare, 16, kBlocks, &data, SCSI_KEY_NO_SENSE},
        {kCompare, 16, kBlocks, &changed, SCSI_KEY_MISCOMPARE},
        {kCompare, 16, kBlocks + 1, &data, SCSI_KEY_HARDWARE_ERROR},  // too little data
        {kCompareOneBlock, 16, kBlocks, &block, SCSI_KEY_NO_SENSE},
        {kCompareOneBlock, 16, kBlocks + 1, &block, SCSI_KEY_MISCOMPARE},
    };
    Locked([&] {
        Initiator initiator("scsi0:0");
        // The length is big-endian: 300 is 0x012C, so its bytes are 1 and 44.
        const uint8_t write[] = {SCSI_WRITE_10, 0, 0, 0, 0, 16, 0, kBlocks >> 8, kBlocks & 0xFF, 0};
        ASSERT_EQ(
            initiator
                .Run(write, SCSI_DIRECTION_OUT, data.data(), static_cast<uint32_t>(data.size()))
                .status,
            SCSI_STATUS_GOOD);
        for (const auto& c : cases) {
            uint8_t cdb[10] = {SCSI_VERIFY_10, c.check};
            // The widths follow from the types of the fields: four bytes for the address and two
            // for the length, as VERIFY(10) lays them out.
            StoreBigEndian(&cdb[2], c.first);
            StoreBigEndian(&cdb[7], c.numBlocks);
            const auto outcome =
                initiator.Run(cdb, c.data != nullptr ? SCSI_DIRECTION_OUT : SCSI_DIRECTION_NONE,
                              c.data != nullptr ? c.data->data() : nullptr,
                              c.data != nullptr ? static_cast<uint32_t>(c.data->size()) : 0);
            // The pointer difference is the index of the case, which tells apart cases that expect
            // the same key.
            EXPECT_EQ(SCSICdb_DecodeSense(outcome.sense).key, c.senseKey)
                << &c - cases << ", status " << outcome.status;
        }
    });
}

}  // namespace
