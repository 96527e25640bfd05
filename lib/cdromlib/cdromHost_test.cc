// Both ways to a drive of the host. A manager of the test's own plays the driver and the drive.
#include <gtest/gtest.h>
#include <linux/cdrom.h>
#include <linux/fs.h>
#include <scsi/sg.h>

#include <cerrno>
#include <functional>

#include "lib/aiomgr/aioMgrInterface.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "lib/user/msg.h"

constexpr uint64_t kAskMediaChanged = CDROM_MEDIA_CHANGED;
#undef CDROM_MEDIA_CHANGED
#undef CDROM_AUDIO_INVALID
#undef CDROM_AUDIO_PAUSED
#undef CDROM_AUDIO_NO_STATUS
#include "lib/cdromlib/cdrom.h"

namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint32_t kBlocks = 5000;

// The driver, with a disc whose blocks hold their number.
struct Drive {
    bool hasDisc = true;
    bool trayOpen = false;
    bool changed = false;
    bool locked = false;
    uint64_t options = CDO_AUTO_CLOSE | CDO_LOCK | CDO_USE_FFLAGS;
    int numRequests = 0;
    int numOpen = 0;
    bool later = false;  // requests are completed when somebody waits
    std::vector<std::function<void()>> pending;

    void Change(bool disc) {
        hasDisc = disc;
        changed = true;
        trayOpen = !disc;
    }
} drive;

AIOMgrError Value(uint64_t value) { return AIOMgr_Error(AIOMGR_KIND_SUCCESS, value); }

void RunPacket(sg_io_hdr_t* header) {
    const uint8_t* const cdb = header->cmdp;
    const std::span<uint8_t> data(static_cast<uint8_t*>(header->dxferp), header->dxfer_len);
    header->resid = 0;
    if (cdb[0] == SCSI_TEST_UNIT_READY && !drive.hasDisc) {
        const auto sense = SCSICdb_EncodeSense(kSenseNoMedium);
        header->sb_len_wr = static_cast<uint8_t>(std::min<size_t>(sense.size(), header->mx_sb_len));
        std::copy_n(sense.begin(), header->sb_len_wr, header->sbp);
        header->masked_status = SCSI_STATUS_CHECK_CONDITION >> 1;
        header->status = SCSI_STATUS_CHECK_CONDITION;
        header->info = SG_INFO_CHECK;
    } else if (cdb[0] == SCSI_GET_EVENT_STATUS) {
        const uint8_t nothing[] = {
            0, 6, CDROM_CLASS_MEDIA, 0x10, 0, drive.hasDisc ? uint8_t{2} : uint8_t{0}, 0, 0};
        std::copy_n(nothing, std::min(data.size(), sizeof nothing), data.begin());
    } else if (cdb[0] == SCSI_MODE_SENSE_10 && data.size() > 14) {
        data[8] = 0x2A;
        data[14] = drive.locked ? 2 : 0;
    } else if (cdb[0] == SCSI_READ_10) {
        StoreBigEndian(data.data(), LoadBigEndian<uint32_t>(cdb + 2));
    }
}

AIOMgrError Ask(uint64_t request, void* argument) {
    const auto value = reinterpret_cast<uintptr_t>(argument);
    drive.numRequests++;
    switch (request) {
        case CDROM_DRIVE_STATUS:
            return Value(drive.hasDisc    ? CDS_DISC_OK
                         : drive.trayOpen ? CDS_TRAY_OPEN
                                          : CDS_NO_DISC);
        case kAskMediaChanged:
            return Value(std::exchange(drive.changed, false));
        case CDROM_DISC_STATUS:
            return Value(CDS_DATA_1);
        case CDROM_SET_OPTIONS:
            return Value(drive.options |= value);
        case CDROM_CLEAR_OPTIONS:
            return Value(drive.options &= ~value);
        case CDROM_LOCKDOOR:
            drive.locked = value != 0;
            return AIOMGR_SUCCESS;
        case CDROMEJECT:
            if (drive.locked) {
                return AIOMgr_ErrorFromErrno(EBUSY);
            }
            drive.Change(false);
            return AIOMGR_SUCCESS;
        case CDROMCLOSETRAY:
            drive.Change(true);
            return AIOMGR_SUCCESS;
        case CDROMSUBCHNL:
            *static_cast<cdrom_subchnl*>(argument) = {.cdsc_audiostatus = 0x15,
                                                      .cdsc_adr = 1,
                                                      .cdsc_ctrl = 4,
                                                      .cdsc_trk = 2,
                                                      .cdsc_ind = 1,
                                                      .cdsc_absaddr = {.lba = 2000}};
            return AIOMGR_SUCCESS;
        case CDROMREADTOCHDR:
            *static_cast<cdrom_tochdr*>(argument) = {1, 3};
            return AIOMGR_SUCCESS;
        case CDROMREADTOCENTRY: {
            auto* const entry = static_cast<cdrom_tocentry*>(argument);
            entry->cdte_adr = 1;
            entry->cdte_ctrl = 4;
            entry->cdte_addr.lba = entry->cdte_track == 0xAA ? int{kBlocks}
                                   : entry->cdte_track == 1  ? -150
                                                             : entry->cdte_track * 1000;
            return AIOMGR_SUCCESS;
        }
        case CDROMMULTISESSION:
            return AIOMGR_SUCCESS;
        case BLKGETSIZE:
            *static_cast<unsigned long*>(argument) = kBlocks * 4;
            return AIOMGR_SUCCESS;
        case CDROMREADAUDIO: {
            const auto* const read = static_cast<cdrom_read_audio*>(argument);
            if (read->nframes < 1 || read->nframes > CD_FRAMES) {
                return AIOMgr_ErrorFromErrno(EINVAL);
            }
            std::fill_n(read->buf, read->nframes * CD_FRAMESIZE_RAW, 0xA0);
            return AIOMGR_SUCCESS;
        }
        case SG_IO:
            RunPacket(static_cast<sg_io_hdr_t*>(argument));
            return AIOMGR_SUCCESS;
        default:
            return AIOMgr_ErrorFromErrno(ENOTTY);
    }
}

AIOMgrError Complete(AIOMgrError result, uint64_t bytes, uint32_t id, AIOMgrCompletionFn done,
                     void* data) {
    if (done == nullptr) {
        return result;
    }
    if (drive.later) {
        drive.pending.push_back([=] { done(data, id, bytes, result); });
    } else {
        done(data, id, bytes, result);
    }
    return AIOMGR_PENDING;
}

bool Wait(AIOHandle*, std::span<const uint32_t>) {
    const auto pending = std::exchange(drive.pending, {});
    for (const auto& complete : pending) {
        complete();
    }
    return !pending.empty();
}

const AIOMgrInterface kManager = {
    .name = "Drive",
    .init = [] { return true; },
    .exit = [] {},
    .open =
        [](const std::string&, uint32_t flags, FileIOAction, AIOHandle** handle) {
            const bool reads = (flags & FIO_NONBLOCK) == 0;
            if (reads && !drive.hasDisc) {
                return AIOMgr_ErrorFromErrno(ENOMEDIUM);
            }
            drive.locked = drive.locked || (reads && (drive.options & CDO_LOCK) != 0);
            drive.numOpen++;
            *handle = new AIOHandle;
            return AIOMGR_SUCCESS;
        },
    .close =
        [](AIOHandle* handle) {
            Wait(handle, {});
            delete handle;
            drive.numOpen--;
            drive.locked = drive.locked && drive.numOpen > 0;
            return AIOMGR_SUCCESS;
        },
    .queue =
        [](AIOHandle*, const AIORequest& io) {
            const auto block = static_cast<uint32_t>(io.offset / kCDROMSectorSize);
            const bool inside = drive.hasDisc && io.offset + io.size <= kBlocks * kCDROMSectorSize;
            if (inside) {
                StoreBigEndian(static_cast<uint8_t*>(io.entries[0].iov_base), block);
            }
            return Complete(inside ? AIOMGR_SUCCESS : AIOMGR_END_OF_FILE, inside ? io.size : 0,
                            io.id, io.done, io.clientData);
        },
    .ioctl = [](AIOHandle*, uint64_t request, void* argument, uint32_t id, AIOMgrCompletionFn done,
                void* data) { return Complete(Ask(request, argument), 0, id, done, data); },
    .wait = Wait,
};

class HostCDROM : public testing::TestWithParam<bool> {
  protected:
    void SetUp() override {
        drive = {.later = GetParam()};
        AIOMgr_Init();
        ASSERT_TRUE(AIOMgr_AddMgr(&kManager));
        CDROM_SetOptions({.aioManager = "Drive"});
    }
    void TearDown() override {
        CDROM_Close(&handle_, CDROMLock::Break);
        EXPECT_TRUE(drive.pending.empty());
        AIOMgr_Exit();
    }
    void Open(CDROMKind kind) {
        handle_ = CDROM_Open("/dev/test", kind, CDROMVerification::None);
        ASSERT_NE(handle_, nullptr);
    }

    // The data, or key, code and qualifier.
    Bytes Run(const Bytes& cdb, size_t size = 0) {
        Bytes data(size);
        CDROMCommand command = {.cdbLength = static_cast<uint32_t>(std::max<size_t>(cdb.size(), 6)),
                                .direction = size == 0 ? SCSI_DIRECTION_NONE : SCSI_DIRECTION_IN,
                                .buffer = data,
                                .done = [](CDROMCommand* done) { done->handle = nullptr; }};
        std::ranges::copy(cdb, command.cdb.begin());
        command.handle = handle_;
        CDROM_ProcessCommand(handle_, &command);
        CDROM_Drain(handle_);
        EXPECT_EQ(command.handle, nullptr) << "not completed";
        if (command.sense.key != SCSI_KEY_NO_SENSE) {
            return {command.sense.key, command.sense.asc, command.sense.ascq};
        }
        data.resize(command.numBytes);
        return data;
    }

    CDROMHandle* handle_ = nullptr;
};
INSTANTIATE_TEST_SUITE_P(CompletesAtOnceOrLater, HostCDROM, testing::Bool());

const Bytes kReady = {SCSI_TEST_UNIT_READY};
const Bytes kEject = {SCSI_START_STOP_UNIT, 0, 0, 0, 2, 0};
const Bytes kLoad = {SCSI_START_STOP_UNIT, 0, 0, 0, 3, 0};
const Bytes kNoMedium = {2, 0x3A, 0}, kChanged = {6, 0x28, 0};

TEST_P(HostCDROM, ReadsADisc) {
    Open(CDROMKind::HostDrive);
    EXPECT_EQ(Run(kReady), Bytes{});
    EXPECT_EQ(Run({SCSI_READ_CAPACITY, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 8),
              (Bytes{0, 0, 0x13, 0x87, 0, 0, 8, 0}));
    const Bytes data = Run({SCSI_READ_10, 0, 0, 0, 1, 2, 0, 0, 2, 0}, 4096);
    ASSERT_EQ(data.size(), 4096u);
    EXPECT_EQ(LoadBigEndian<uint32_t>(data.data()), 0x102u);
    EXPECT_EQ(Run({SCSI_READ_10, 0, 0, 0, 0x13, 0x88, 0, 0, 1, 0}, 2048), (Bytes{5, 0x21, 0}));
    EXPECT_EQ(Run({SCSI_READ_CD, 0, 0, 0, 0, 7, 0, 0, 10, 0x10, 0, 0}, 20480).size(), 20480u);
    EXPECT_EQ(Run({SCSI_READ_CD, 0, 0, 0, 0, 7, 0, 0, 80, 0xF8, 0, 0}, 188160),
              Bytes(188160, 0xA0));  // the driver takes 75 frames at a time
    EXPECT_EQ(Run({SCSI_READ_CD, 0, 0, 0, 0, 7, 0, 0, 1, 0xF8, 0, 0}, 2048), (Bytes{5, 0x24, 0}));

    EXPECT_EQ(
        Run({SCSI_READ_TOC, 0, 0, 0, 0, 0, 3, 0, 100, 0}, 100),
        (Bytes{0, 18, 1, 3, 0, 0x14, 3, 0, 0, 0, 0x0B, 0xB8, 0, 0x14, 0xAA, 0, 0, 0, 0x13, 0x88}));
    EXPECT_EQ(Run({SCSI_READ_TOC, 0, 0, 0, 0, 0, 5, 0, 100, 0}, 100).size(), 12u);
    EXPECT_EQ(Run({SCSI_READ_TOC, 0, 0, 0, 0, 0, 1, 0, 12, 0}, 100),
              (Bytes{0, 34, 1, 3, 0, 0x14, 1, 0, 0, 0, 0, 0}));
    EXPECT_EQ(Run({SCSI_READ_SUBCHANNEL, 0, 0x40, 1, 0, 0, 0, 0, 12, 0}, 100),
              (Bytes{0, 0x15, 0, 12, 1, 0x14, 2, 1, 0, 0, 0x07, 0xD0}));
}

TEST_P(HostCDROM, TellsOfEachChangeOnce) {
    Open(CDROMKind::HostDrive);
    EXPECT_EQ(Run(kReady), Bytes{});
    drive.Change(true);
    EXPECT_EQ(Run(kReady), kChanged);
    EXPECT_EQ(Run(kReady), Bytes{});
    drive.Change(false);
    EXPECT_EQ(Run(kReady), kNoMedium);
    const int before = drive.numRequests;
    EXPECT_EQ(Run(kReady), kNoMedium);
    EXPECT_EQ(drive.numRequests, before) << "an empty drive is left alone for a while";
    EXPECT_EQ(Run(kLoad), Bytes{});
    EXPECT_EQ(Run(kReady), kChanged);
    EXPECT_EQ(Run(kReady), Bytes{});
}

// The library finds a change by itself, between two polls of the guest.
TEST_P(HostCDROM, TellsOfADiscThatWasExchangedQuickly) {
    const Bytes poll = {SCSI_GET_EVENT_STATUS, 1, 0, 0, 0x10, 0, 0, 0, 8, 0};
    const Bytes quiet = {0, 6, 4, 0x56, 0, 2, 0, 0}, newDisc = {0, 6, 4, 0x56, 2, 2, 0, 0};
    drive.changed = true;  // as every driver says at first
    Open(CDROMKind::HostDrive);
    EXPECT_EQ(Run(poll, 8), quiet);
    drive.Change(true);
    EXPECT_EQ(Run(poll, 8), quiet);
    EXPECT_EQ(Run(poll, 8), newDisc);
    EXPECT_EQ(Run(poll, 8), quiet);
    drive.Change(true);
    EXPECT_EQ(Run({SCSI_PREVENT_ALLOW_REMOVAL, 0, 0, 0, 1, 0}), Bytes{});
    EXPECT_TRUE(drive.locked);
    EXPECT_EQ(Run(poll, 8), newDisc);
}

TEST_P(HostCDROM, LocksAndOpensTheTray) {
    Open(CDROMKind::HostDrive);
    EXPECT_EQ(drive.options, uint64_t{CDO_USE_FFLAGS});
    EXPECT_EQ(Run({SCSI_PREVENT_ALLOW_REMOVAL, 0, 0, 0, 1, 0}), Bytes{});
    EXPECT_TRUE(drive.locked);
    EXPECT_EQ(Run(kEject), (Bytes{5, 0x53, 2}));
    EXPECT_FALSE(CDROM_Close(&handle_, CDROMLock::Respect));
    EXPECT_EQ(Run({SCSI_PREVENT_ALLOW_REMOVAL, 0, 0, 0, 0, 0}), Bytes{});
    EXPECT_FALSE(drive.locked);
    EXPECT_EQ(Run(kEject), Bytes{});
    EXPECT_TRUE(drive.trayOpen);
    EXPECT_EQ(Run({SCSI_READ_10, 0, 0, 0, 0, 0, 0, 0, 1, 0}, 2048), kNoMedium);
    EXPECT_TRUE(CDROM_Close(&handle_, CDROMLock::Respect));
    EXPECT_EQ(drive.options, uint64_t{CDO_AUTO_CLOSE | CDO_LOCK | CDO_USE_FFLAGS});
}

TEST_P(HostCDROM, PassesPacketsThrough) {
    const Bytes poll = {SCSI_GET_EVENT_STATUS, 1, 0, 0, 0x10, 0, 0, 0, 8, 0};
    Open(CDROMKind::Passthrough);
    EXPECT_EQ(Run({SCSI_READ_10, 0, 0, 0, 1, 2, 0, 0, 1, 0}, 2048).at(3), 2);
    EXPECT_EQ(Run(poll, 8).at(4), 0);
    drive.hasDisc = false;
    EXPECT_EQ(Run(kReady), kNoMedium);
    EXPECT_EQ(Run(poll, 8), (Bytes{0, 6, 4, 0x10, 3, 1, 0, 0}));
    EXPECT_EQ(Run(poll, 8).at(4), 0);
    drive.hasDisc = true;
    EXPECT_EQ(Run(kReady), kChanged);
    EXPECT_EQ(Run(poll, 8), (Bytes{0, 6, 4, 0x10, 2, 2, 0, 0}));
}

}  // namespace
