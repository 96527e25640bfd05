// Commands to a drive that a manager of the test's own plays: sectors hold their number.
#include "lib/sg/sg.h"

#include <gmock/gmock.h>
#include <linux/cdrom.h>
#include <scsi/sg.h>

#include <cerrno>
#include <functional>

#include "lib/aiomgr/aioMgrInterface.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/scsiCdb/scsiCdb.h"

namespace {

using testing::ElementsAre;

// The default of 131,072 bytes in sectors of 2,048. It applies because the path that SetUp opens
// doesn't lead to a block device.
constexpr uint32_t kMaxSectors = 64;  // of a transfer, where the host doesn't say

struct Drive {
    // One option that SG_Open has to clear and one that it has to leave alone.
    uint32_t options = CDO_LOCK | CDO_USE_FFLAGS;
    int numOpens = 0;
    // The CDBs in the order they were sent, one for each part of a split command.
    std::vector<std::vector<uint8_t>> cdbs;
    std::function<void(sg_io_hdr_t*)> answer;  // null: as a working drive
    int ioctlErrno = 0;
} drive;

// Puts the number of each sector in its first four bytes, so a part read to the wrong place shows
// up. Commands that aren't block transfers are left unanswered, with status and residual still 0.
void ReadSectors(sg_io_hdr_t* header) {
    if (const auto transfer = SCSICdb_ParseTransfer(header->cmdp)) {
        // The CDB and the header state the length separately; they have to agree for every part.
        EXPECT_EQ(header->dxfer_len, transfer->numBlocks * kCDROMSectorSize);
        auto* const data = static_cast<uint8_t*>(header->dxferp);
        for (uint32_t i = 0; i < transfer->numBlocks; i++) {
            StoreBigEndian(data + i * kCDROMSectorSize,
                           static_cast<uint32_t>(transfer->firstBlock + i));
        }
    }
}

AIOMgrError Ioctl(uint64_t request, void* argument) {
    // Only meaningful for the option requests, which carry a number in the pointer. SG_IO takes
    // the argument as a real pointer below.
    const auto options = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(argument));
    switch (request) {
        case CDROM_SET_OPTIONS:
            drive.options |= options;
            // Like the kernel, returns the options now in force, here as the sub-error of a
            // success.
            return AIOMgr_Error(AIOMGR_KIND_SUCCESS, drive.options);
        case CDROM_CLEAR_OPTIONS:
            drive.options &= ~options;
            return AIOMgr_Error(AIOMGR_KIND_SUCCESS, drive.options);
        case SG_IO: {
            auto* const header = static_cast<sg_io_hdr_t*>(argument);
            // Copied, because the request reuses its CDB memory for the next part. It is recorded
            // before the answer runs, so an answer can tell from the count which part it is
            // serving.
            drive.cdbs.emplace_back(header->cmdp, header->cmdp + header->cmd_len);
            (drive.answer ? drive.answer : ReadSectors)(header);
            return drive.ioctlErrno == 0 ? AIOMGR_SUCCESS : AIOMgr_ErrorFromErrno(drive.ioctlErrno);
        }
        default:
            return AIOMgr_ErrorFromErrno(ENOTTY);
    }
}

const AIOMgrInterface kManager = {
    .name = "Drive",
    .init = [] { return true; },
    .exit = [] {},
    .open =
        [](const std::string&, uint32_t, FileIOAction, AIOHandle** handle) {
            drive.numOpens++;
            *handle = new AIOHandle;
            return AIOMGR_SUCCESS;
        },
    .close =
        [](AIOHandle* handle) {
            delete handle;
            return AIOMGR_SUCCESS;
        },
    .ioctl =
        [](AIOHandle*, uint64_t request, void* argument, uint32_t id, AIOMgrCompletionFn done,
           void* data) {
            const AIOMgrError result = Ioctl(request, argument);
            // Without a completion function the call is synchronous and the result is returned.
            // Otherwise the completion runs right here, before AIOMGR_PENDING is returned, which
            // tests that the request isn't touched after it was handed over.
            if (done == nullptr) {
                return result;
            }
            done(data, id, 0, result);
            return AIOMGR_PENDING;
        },
    .wait = [](AIOHandle*, std::span<const uint32_t>) { return false; },
};

class SG : public testing::Test {
  protected:
    void SetUp() override {
        // Reset before SG_Open, which already changes the options and counts opens.
        drive = {};
        AIOMgr_Init();
        ASSERT_TRUE(AIOMgr_AddMgr(&kManager));
        SG_SetConfigOpts({.aioManager = "Drive"});
        SGHandle* handle;
        ASSERT_EQ(SG_Open("/nowhere", &handle), AIOMGR_SUCCESS);
        handle_.reset(handle);
    }
    void TearDown() override {
        // Closing restores the options through the manager, so it has to come before AIOMgr_Exit.
        handle_.reset();
        AIOMgr_Exit();
    }

    SGResult Read(const std::vector<uint8_t>& cdb, uint32_t numSectors) {
        data_.assign(numSectors * kCDROMSectorSize, 0);
        // Two entries that meet in the middle of a sector force the bounce buffer and its
        // scattering: one sector, for example, is split into 1,124 and 924 bytes.
        const size_t half = data_.size() / 2 + 100;
        const iovec entries[] = {{data_.data(), half}, {data_.data() + half, data_.size() - half}};
        return SG_SendCmd(
            handle_.get(),
            {.cdb = cdb, .entries = entries, .direction = SCSI_DIRECTION_IN, .sense = sense_});
    }
    void ExpectSectors(uint32_t first) {
        for (uint32_t i = 0; i < data_.size() / kCDROMSectorSize; i++) {
            ASSERT_EQ(LoadBigEndian<uint32_t>(&data_[i * kCDROMSectorSize]), first + i);
        }
    }

    std::unique_ptr<SGHandle> handle_;
    std::vector<uint8_t> data_;
    uint8_t sense_[18] = {};
};

TEST_F(SG, KeepsTheHostFromTheDoor) {
    // Opened once to read and clear the options, and again because the change counts for later
    // opens.
    EXPECT_EQ(drive.numOpens, 2);
    EXPECT_EQ(drive.options, uint32_t{CDO_USE_FFLAGS});
    handle_.reset();
    EXPECT_EQ(drive.options, uint32_t{CDO_LOCK | CDO_USE_FFLAGS});
    EXPECT_EQ(SG_ResolveDeviceName("Auto Detect"), "/dev/cdrom");
    EXPECT_EQ(SG_ResolveDeviceName("/dev/sr1"), "/dev/sr1");
}

TEST_F(SG, SplitsLargeTransfers) {
    // Bytes 2 to 5 name block 256. The 150 sectors go out as 64, 64 and 22, at blocks 256, 320 and
    // 384.
    EXPECT_EQ(Read({SCSI_READ_10, 0, 0, 0, 1, 0, 0, 0, 150, 0}, 150).bytes, 150 * kCDROMSectorSize);
    ExpectSectors(256);
    EXPECT_THAT(drive.cdbs,
                ElementsAre(ElementsAre(SCSI_READ_10, 0, 0, 0, 1, 0, 0, 0, kMaxSectors, 0),
                            ElementsAre(SCSI_READ_10, 0, 0, 0, 1, 64, 0, 0, kMaxSectors, 0),
                            ElementsAre(SCSI_READ_10, 0, 0, 0, 1, 128, 0, 0, 22, 0)));
    // The last part starts behind what six bytes can name.
    drive.cdbs.clear();
    // The first part starts at 0x1FFFF0 and still fits six bytes. The second starts 64 blocks on,
    // at 0x200030, and takes the remaining 36 sectors as a READ(10).
    EXPECT_EQ(Read({SCSI_READ_6, 0x1F, 0xFF, 0xF0, 100, 0}, 100).bytes, 100 * kCDROMSectorSize);
    ExpectSectors(0x1FFFF0);
    EXPECT_EQ(drive.cdbs[0][0], SCSI_READ_6);
    EXPECT_THAT(drive.cdbs[1], ElementsAre(SCSI_READ_10, 0, 0, 0x20, 0, 0x30, 0, 0, 36, 0));

    // One missing byte in the first part is enough to fail a split command.
    drive.answer = [](sg_io_hdr_t* header) { header->resid = 1; };
    EXPECT_EQ(Read({SCSI_READ_10, 0, 0, 0, 1, 0, 0, 0, 150, 0}, 150).error,
              AIOMgr_ErrorFromErrno(EINVAL));
    // Larger than the limit, but with no block range to split by.
    EXPECT_EQ(Read({SCSI_INQUIRY, 0, 0, 0, 36, 0}, 150).error, AIOMgr_ErrorFromErrno(EINVAL));
    // Three bytes of a ten-byte command: refused although a single sector needs no splitting.
    EXPECT_EQ(Read({SCSI_READ_10, 0, 0}, 1).error, AIOMgr_ErrorFromErrno(EINVAL));
}

TEST_F(SG, ReportsFailures) {
    const std::vector<uint8_t> read = {SCSI_READ_10, 0, 0, 0, 0, 0, 0, 0, 1, 0};
    drive.answer = [](sg_io_hdr_t* header) {
        const auto sense = SCSICdb_EncodeSense(kSenseReadError);
        std::ranges::copy(sense, header->sbp);
        // Without a length the sense data would be ignored.
        header->sb_len_wr = sense.size();
        header->status = SCSI_STATUS_CHECK_CONDITION;
    };
    SGResult result = Read(read, 1);
    EXPECT_EQ(result.status, SCSI_STATUS_CHECK_CONDITION);
    EXPECT_EQ(result.bytes, 0u);
    EXPECT_EQ(SCSICdb_DecodeSense(sense_), kSenseReadError);

    // The drive gives no sense data here; the key checked below is made up from host_status.
    drive.answer = [](sg_io_hdr_t* header) { header->host_status = 4; };
    EXPECT_EQ(Read(read, 1).bytes, 0u);
    EXPECT_EQ(SCSICdb_DecodeSense(sense_).key, SCSI_KEY_HARDWARE_ERROR);

    // A command that isn't split may come up short: 2,048 less 100 gives 1,948 bytes, with no
    // error.
    drive.answer = [](sg_io_hdr_t* header) { header->resid = 100; };
    EXPECT_EQ(Read(read, 1).bytes, kCDROMSectorSize - 100);

    // Of a part of a command, too: the others don't follow it.
    drive.answer = [](sg_io_hdr_t* header) {
        // The count includes the current command, so the second part is the one that finds the
        // drive busy. The third isn't sent, and the first part's bytes aren't reported.
        header->status = drive.cdbs.size() == 2 ? SCSI_STATUS_BUSY : SCSI_STATUS_GOOD;
    };
    drive.cdbs.clear();
    result = Read({SCSI_READ_10, 0, 0, 0, 1, 0, 0, 0, 150, 0}, 150);
    EXPECT_EQ(result.status, SCSI_STATUS_BUSY);
    EXPECT_EQ(result.bytes, 0u);
    EXPECT_EQ(drive.cdbs.size(), 2u);

    drive.ioctlErrno = ENODEV;
    EXPECT_EQ(Read(read, 1).error, AIOMgr_ErrorFromErrno(ENODEV));
    uint8_t data[36];
    EXPECT_EQ(SG_Inquiry(handle_.get(), data), AIOMgr_ErrorFromErrno(ENODEV));
}

TEST_F(SG, CompletesEachCommandOnce) {
    // 200 sectors make four parts, yet just one completion is expected, with the full size.
    const std::vector<uint8_t> cdb = {SCSI_READ_10, 0, 0, 0, 0, 7, 0, 0, 200, 0};
    data_.resize(200 * kCDROMSectorSize);
    const iovec whole = {data_.data(), data_.size()};
    std::vector<uint64_t> completed;
    const auto done = [](void* data, const SGResult& result) {
        static_cast<std::vector<uint64_t>*>(data)->push_back(result.bytes);
    };
    SG_SendCmdAsync(
        handle_.get(),
        {.cdb = cdb, .entries = {&whole, 1}, .direction = SCSI_DIRECTION_IN, .sense = {}}, done,
        &completed);
    // A direction that can't be translated fails in SetUp; `done` still runs, with 0 bytes.
    SG_SendCmdAsync(handle_.get(),
                    {.cdb = cdb, .entries = {}, .direction = SCSI_DIRECTION_UNKNOWN, .sense = {}},
                    done, &completed);
    EXPECT_THAT(completed, ElementsAre(data_.size(), 0u));
    ExpectSectors(7);
}

TEST_F(SG, ReadsTheStateOfTheDoor) {
    uint8_t page = 0x2A;
    // Captures `page` by reference, so changing it later changes the answer.
    drive.answer = [&](sg_io_hdr_t* header) {
        // Offset 8 is the page code behind the mode header, and 14 the byte with the lock bit.
        static_cast<uint8_t*>(header->dxferp)[8] = page;
        static_cast<uint8_t*>(header->dxferp)[14] = 0x02;
    };
    bool locked = false;
    EXPECT_EQ(SG_GetLockState(handle_.get(), &locked), AIOMGR_SUCCESS);
    EXPECT_TRUE(locked);
    page = 0;
    EXPECT_EQ(SG_GetLockState(handle_.get(), &locked), AIOMGR_CORRUPT);
    // Back to the default answer, which leaves the header as it is, so the status stays GOOD.
    drive.answer = {};
    EXPECT_EQ(SG_StartUnit(handle_.get(), SGTray::Load), AIOMGR_SUCCESS);
    // 3 is the load-or-eject bit together with the start bit.
    EXPECT_THAT(drive.cdbs.back(), ElementsAre(SCSI_START_STOP_UNIT, 0, 0, 0, 3, 0));
}

}  // namespace
