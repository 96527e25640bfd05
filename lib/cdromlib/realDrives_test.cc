// The host's own drives, through its kernel's drivers. Since this writes to the floppy disk and
// ejects the disc, it only runs where it is told to: monitor/boot does, in a guest.
#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>

#include "lib/aiomgr/aioMgr.h"
#include "lib/cdromlib/cdrom.h"
#include "lib/floppylib/floppyLib.h"
#include "lib/misc/encoding/bigEndian.h"

namespace {

using Bytes = std::vector<uint8_t>;

class RealDrives : public testing::Test {
  protected:
    void SetUp() override {
        AIOMgr_Init();
        if (getenv("QEV_TEST_DRIVES") == nullptr) {
            GTEST_SKIP() << "would change what is in the host's drives";
        }
    }
    void TearDown() override { AIOMgr_Exit(); }
};

// The data, or key, code and qualifier.
Bytes Ask(CDROMHandle* drive, const Bytes& cdb, size_t size = 0) {
    Bytes data(size);
    CDROMCommand command = {.cdbLength = static_cast<uint32_t>(cdb.size()),
                            .direction = size == 0 ? SCSI_DIRECTION_NONE : SCSI_DIRECTION_IN,
                            .buffer = data,
                            .done = [](CDROMCommand*) {}};
    std::ranges::copy(cdb, command.cdb.begin());
    CDROM_ProcessCommand(drive, &command);
    CDROM_Drain(drive);
    if (command.sense.key != SCSI_KEY_NO_SENSE) {
        return {command.sense.key, command.sense.asc, command.sense.ascq};
    }
    data.resize(command.numBytes);
    return data;
}

TEST_F(RealDrives, ADiscIsReadLockedAndEjected) {
    const Bytes eject = {SCSI_START_STOP_UNIT, 0, 0, 0, 2, 0};
    Bytes expected(2 * kCDROMSectorSize);
    std::ifstream("/dev/sr0")
        .seekg(16 * kCDROMSectorSize)
        .read(reinterpret_cast<char*>(expected.data()),
              static_cast<std::streamsize>(expected.size()));
    CDROM_SetOptions({.aioManager = "Simple"});
    for (const CDROMKind kind : {CDROMKind::Passthrough, CDROMKind::HostDrive}) {
        CDROMHandle* drive = CDROM_Open("/dev/sr0", kind, CDROMVerification::None);
        ASSERT_NE(drive, nullptr);
        EXPECT_EQ(Ask(drive, {SCSI_TEST_UNIT_READY, 0, 0, 0, 0, 0}), Bytes{});
        EXPECT_EQ(Ask(drive, {SCSI_READ_10, 0, 0, 0, 0, 16, 0, 0, 2, 0}, 4096), expected);
        const Bytes capacity = Ask(drive, {SCSI_READ_CAPACITY, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 8);
        const Bytes leadOut = Ask(drive, {SCSI_READ_TOC, 0, 0, 0, 0, 0, 0xAA, 0, 12, 0}, 12);
        ASSERT_EQ(capacity.size() + leadOut.size(), 20u);
        EXPECT_EQ(LoadBigEndian<uint32_t>(&leadOut[8]), LoadBigEndian<uint32_t>(&capacity[0]) + 1);
        EXPECT_EQ(Ask(drive, {SCSI_PREVENT_ALLOW_REMOVAL, 0, 0, 0, 1, 0}), Bytes{});
        EXPECT_EQ(Ask(drive, eject), (Bytes{5, 0x53, 2}));
        EXPECT_EQ(Ask(drive, {SCSI_PREVENT_ALLOW_REMOVAL, 0, 0, 0, 0, 0}), Bytes{});
        if (kind == CDROMKind::HostDrive) {
            EXPECT_EQ(Ask(drive, eject), Bytes{});
        }
        EXPECT_TRUE(CDROM_Close(&drive, CDROMLock::Respect));
    }
}

TEST_F(RealDrives, AFloppyDiskIsReadWrittenAndFormatted) {
    FloppyLibDrive drive;
    FloppyRequest request;
    const auto run = [&](FloppyOperation operation, uint8_t code, uint32_t length) {
        request.parameters = {code, 0, 3, 0, 2, 2, 18};
        request.length = length;
        drive.cylinder = 3;
        drive.head = 0;
        drive.sector = 2;
        return FloppyLib_RunNow(&drive, drive.ops->run(&drive, operation, &request));
    };
    ASSERT_EQ(FloppyHost_Connect(&drive, "/dev/fd0", {.aioManager = "Simple"}),
              FloppyConnectResult::Connected);
    request.buffer.fill('w');
    EXPECT_EQ(run(FloppyOperation::Write, 0x45, 512), FloppyOutcome::Done);
    request.buffer.fill(0);
    EXPECT_EQ(run(FloppyOperation::Read, 0x46, 1024), FloppyOutcome::Done);
    EXPECT_EQ(request.buffer[511], 'w');
    EXPECT_NE(request.buffer[512], 'w');
    EXPECT_EQ(run(FloppyOperation::ReadId, 0x4A, 0), FloppyOutcome::Done);
    EXPECT_EQ(request.results[3], 3);
    for (uint8_t i = 0; i < 18; i++) {
        const uint8_t header[] = {3, 0, static_cast<uint8_t>(i + 1), kFloppySizeCode};
        std::ranges::copy(header, &request.buffer[i * sizeof header]);
    }
    EXPECT_EQ(run(FloppyOperation::Format, 0x4D, 72), FloppyOutcome::Done);
    EXPECT_EQ(run(FloppyOperation::Read, 0x46, 512), FloppyOutcome::Done);
    EXPECT_EQ(request.buffer[0], request.buffer[511]);
    EXPECT_NE(request.buffer[0], 'w');
    FloppyLib_Disconnect(&drive);
}

}  // namespace
