// What CDBs ask for, and sense data.
#include "lib/scsiCdb/scsiCdb.h"

#include <gtest/gtest.h>

namespace {

using Cdb = std::array<uint8_t, kSCSIMaxCdbLength>;

TEST(SCSICdb, TellsDirectionAndLength) {
    const struct {
        Cdb cdb;
        SCSIDirection direction;
        int64_t length;
    } cases[] = {
        {{SCSI_TEST_UNIT_READY}, SCSI_DIRECTION_NONE, 0},
        {{SCSI_INQUIRY, 0, 0, 0, 36}, SCSI_DIRECTION_IN, 36},
        {{0x08, 0, 0, 0, 0}, SCSI_DIRECTION_IN, 256 * 2048},
        {{SCSI_READ_10, 0, 0, 0, 0, 0, 0, 1, 2}, SCSI_DIRECTION_IN, 258 * 2048},
        {{SCSI_READ_12, 0, 0, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF},
         SCSI_DIRECTION_IN,
         0xFFFFFFFFLL * 2048},
        {{SCSI_MODE_SELECT_10, 0, 0, 0, 0, 0, 0, 1, 0}, SCSI_DIRECTION_OUT, 256},
        {{SCSI_VERIFY_10, 0, 0, 0, 0, 0, 0, 0, 3}, SCSI_DIRECTION_OUT, 0},
        {{SCSI_VERIFY_10, 2, 0, 0, 0, 0, 0, 0, 3}, SCSI_DIRECTION_OUT, 3 * 2048},
        {{SCSI_FORMAT_UNIT, 0x10}, SCSI_DIRECTION_OUT, 4},  // the header, which tells the rest
        {{SCSI_FORMAT_UNIT, 0x30}, SCSI_DIRECTION_OUT, 8},
        {{SCSI_READ_CD, 0, 0, 0, 0, 0, 0, 0, 2, 0xF8}, SCSI_DIRECTION_IN, 2 * 2352},
        {{0xDE}, SCSI_DIRECTION_UNKNOWN, -1},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(SCSICdb_GetDirection(c.cdb.data()), c.direction) << &c - cases;
        EXPECT_EQ(SCSICdb_GetXferLength(c.cdb.data(), {}, 2048), c.length) << &c - cases;
    }
}

TEST(SCSICdb, BuildsTheShortestTransferThatFits) {
    const std::pair<SCSITransfer, uint32_t> cases[] = {{{UINT32_MAX, 0xFFFF, true}, 10},
                                                       {{uint64_t{1} << 32, 1, false}, 16},
                                                       {{0, 0x10000, true}, 16}};
    for (const auto& [transfer, length] : cases) {
        Cdb cdb = {};
        EXPECT_EQ(SCSICdb_BuildTransfer(transfer, cdb), length);
        const SCSITransfer parsed = SCSICdb_ParseTransfer(cdb.data()).value();
        EXPECT_EQ(std::tuple(parsed.firstBlock, parsed.numBlocks, parsed.read),
                  std::tuple(transfer.firstBlock, transfer.numBlocks, transfer.read));
    }
}

TEST(SCSICdb, DecodesSenseOfBothFormats) {
    const auto fixed = SCSICdb_EncodeSense(kSenseBlockOutOfRange);
    const uint8_t descriptor[] = {0x72, SCSI_KEY_ILLEGAL_REQUEST, 0x21, 0, 0, 0, 0, 0};
    EXPECT_EQ(SCSICdb_DecodeSense(fixed).asc, 0x21);
    EXPECT_EQ(SCSICdb_DecodeSense(descriptor).asc, 0x21);
    EXPECT_EQ(SCSICdb_DecodeSense(std::span(fixed).first(8)).asc, 0);
    EXPECT_EQ(SCSICdb_DecodeSense({}).key, 0);
}

}  // namespace
