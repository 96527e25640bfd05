// A drive of the host. A manager of the test's own plays the driver, behind a node that needs no
// device.
#include <gtest/gtest.h>
#include <linux/fd.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <cerrno>
#include <functional>

#include "lib/aiomgr/aioMgrInterface.h"
#include "lib/floppylib/floppyLib.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

// Runs the host's floppy code against a simulated driver. The tests set disk, flags, count and
// errors in the global driver, and kManager answers opens, transfers and ioctls from it. The
// fixture registers that manager and connects by its name, so the node serves just for the checks
// of its path. Each test runs twice: with requests that complete at once, and with requests that
// complete when somebody waits.
constexpr size_t kDiskBytes = 1440 << 10;

// Global because the manager's functions have no state of their own. A count other than zero lets
// the tests tell it from its negation, and an errno of zero means success.
struct Driver {
    std::vector<uint8_t> disk;  // empty: none
    int generation = 5;
    unsigned long flags = FD_DISK_WRITABLE;
    bool present = true;
    int openErrno = 0;
    int rawErrno = 0;
    int numReads = 0;
    floppy_raw_cmd raw = {};  // the last one
    uint8_t reply[7] = {};
    bool later = false;  // requests are completed when somebody waits
    std::vector<std::function<void()>> pending;
} driver;

// Without a callback the caller expects its answer now, even in the late mode. Otherwise the work
// is already done and just its report is held back, with copies of all it needs.
AIOMgrError Complete(AIOMgrError result, AIOMgrCompletionFn done, void* data) {
    if (done == nullptr || !driver.later) {
        return result;
    }
    driver.pending.push_back([=] { done(data, 0, 0, result); });
    return AIOMGR_PENDING;
}

AIOMgrError Transfer(const AIORequest& io) {
    // A cleared disk has size 0, so even a read of one byte fails. That is how these tests take a
    // disk out.
    if (io.offset + io.size > driver.disk.size()) {
        return AIOMgr_ErrorFromErrno(EIO);
    }
    // Looks at the first entry alone, so requests must have their data in one piece.
    auto* const memory = static_cast<uint8_t*>(io.entries[0].iov_base);
    const auto disk = driver.disk.begin() + static_cast<ptrdiff_t>(io.offset);
    if (io.write) {
        std::copy_n(memory, io.size, disk);
    } else {
        std::copy_n(disk, io.size, memory);
        // Failed reads aren't counted.
        driver.numReads++;
    }
    return AIOMGR_SUCCESS;
}

AIOMgrError Ask(uint64_t request, void* argument) {
    switch (request) {
        case FDFMTTRK: {
            const auto& track = *static_cast<format_descr*>(argument);
            // Tracks lie head by head, with 18 sectors of 512 bytes. Track 7, head 1 is the 15th
            // from 0 and starts at 138240.
            std::fill_n(&driver.disk[(track.track * 2 + track.head) * 18 * 512], 18 * 512, 0xF6);
            return AIOMGR_SUCCESS;
        }
        // Accepted without a trace, so the tests don't notice their order or absence.
        case FDFMTBEG:
        case FDFMTEND:
        case FDRESET:
        case FDFLUSH:
            return AIOMGR_SUCCESS;
        case FDRAWCMD: {
            if (driver.rawErrno != 0) {
                return AIOMgr_ErrorFromErrno(driver.rawErrno);
            }
            auto* const raw = static_cast<floppy_raw_cmd*>(argument);
            // Kept before the reply is filled in, so tests see the command as it was sent.
            driver.raw = *raw;
            raw->reply_count = 7;
            std::ranges::copy(driver.reply, raw->reply);
            // The heads' return to the first track, with which connecting looks for a drive. Its
            // status depends on present and not on the reply that a test has set.
            if (raw->cmd[0] == 0x07) {
                raw->reply[0] = driver.present ? 0x20 : 0x70;
            }
            return AIOMGR_SUCCESS;
        }
        case FDGETDRVTYP:
            strcpy(static_cast<char*>(argument), "H1440");
            return AIOMGR_SUCCESS;
        case FDPOLLDRVSTAT:
            *static_cast<floppy_drive_struct*>(argument) = {.flags = driver.flags,
                                                            .generation = driver.generation};
            return AIOMGR_SUCCESS;
        // The total comes first, then sectors, heads and tracks: 80 * 2 * 18 = 2880.
        case FDGETPRM:
            *static_cast<floppy_struct*>(argument) = {2880, 18, 2, 80};
            return AIOMGR_SUCCESS;
        default:
            return AIOMgr_ErrorFromErrno(ENOTTY);
    }
}

const AIOMgrInterface kManager = {
    .name = "Floppy",
    .init = [] { return true; },
    .exit = [] {},
    .open =
        [](const std::string&, uint32_t, FileIOAction, AIOHandle** handle) {
            // Path and flags are ignored, so with an errno set both opens of a reopening fail
            // alike.
            if (driver.openErrno != 0) {
                return AIOMgr_ErrorFromErrno(driver.openErrno);
            }
            *handle = new AIOHandle;
            return AIOMGR_SUCCESS;
        },
    .close =
        [](AIOHandle* handle) {
            delete handle;
            return AIOMGR_SUCCESS;
        },
    .queue = [](AIOHandle*,
                const AIORequest& io) { return Complete(Transfer(io), io.done, io.clientData); },
    .ioctl = [](AIOHandle*, uint64_t request, void* argument, uint32_t, AIOMgrCompletionFn done,
                void* data) { return Complete(Ask(request, argument), done, data); },
    .wait =
        [](AIOHandle*, std::span<const uint32_t>) {
            // Taken out before the calls, since a completion may resume a coroutine that queues
            // its next request at once. That would change the list during the loop; now it waits
            // for the next round.
            const auto pending = std::exchange(driver.pending, {});
            for (const auto& complete : pending) {
                complete();
            }
            // Tells whether anything was completed.
            return !pending.empty();
        },
};

class FloppyHost : public testing::TestWithParam<bool> {
  protected:
    void SetUp() override {
        // The driver outlives a test, so all that the last one set is put back here.
        driver = {.later = GetParam()};
        driver.disk = Disk(1);
        AIOMgr_Init();
        ASSERT_TRUE(AIOMgr_AddMgr(&kManager));
        // The path check demands a real block device node, which usually takes root to make.
        // TearDown still runs after the skip, with a drive that was never connected.
        if (!MakeNode("fd1", 1)) {
            GTEST_SKIP() << "this needs the right to make device nodes";
        }
    }
    void TearDown() override {
        // Before the manager goes, as it is the one that closes and frees the handle.
        FloppyLib_Disconnect(&drive_);
        AIOMgr_Exit();
    }
    bool MakeNode(const char* name, unsigned minorNumber) {
        // Major 2 belongs to Linux's floppy driver; the code under test looks at the minor.
        return mknod(directory_.Path(name).c_str(), S_IFBLK | 0600, makedev(2, minorNumber)) == 0;
    }
    static std::vector<uint8_t> Disk(uint8_t seed) {
        std::vector<uint8_t> disk(kDiskBytes);
        for (size_t i = 0; i < disk.size(); i++) {
            // Fills a sector with one value, 7 more than the sector before, modulo 256. The first
            // byte thus tells neighbours apart: with seed 1, sector 108 holds 1 + 756, which is
            // 245.
            disk[i] = static_cast<uint8_t>(seed + i / 512 * 7);
        }
        return disk;
    }
    FloppyConnectResult Connect(bool trackCache = false, const char* node = "fd1") {
        return FloppyHost_Connect(&drive_, directory_.Path(node),
                                  {.trackCache = trackCache, .aioManager = "Floppy"});
    }
    // From the sector on, one sector.
    FloppyOutcome Run(FloppyOperation operation, uint8_t code, uint32_t cylinder, uint32_t sector) {
        // The place is given twice: sector transfers take it from the drive's fields, raw commands
        // from these bytes.
        request_.parameters = {
            code, 1, static_cast<uint8_t>(cylinder), 0, static_cast<uint8_t>(sector), 2, 18};
        request_.length = 512;
        drive_.cylinder = cylinder;
        drive_.head = 0;
        drive_.sector = sector;
        return FloppyLib_RunNow(&drive_, drive_.ops->run(&drive_, operation, &request_));
    }

    FloppyChange CheckMedia() { return FloppyLib_RunNow(&drive_, drive_.ops->checkMedia(&drive_)); }

    const TestDirectory directory_;
    FloppyLibDrive drive_;
    FloppyRequest request_;
};

INSTANTIATE_TEST_SUITE_P(CompletesAtOnceOrLater, FloppyHost, testing::Bool());

// The ways to fail come in the order of the checks: a node with a format, no node, no answer from
// the drive. The busy device has to give a result of its own.
TEST_P(FloppyHost, ConnectsOnlyRealDrives) {
    ASSERT_TRUE(MakeNode("fd0u1440", 28));
    EXPECT_EQ(Connect(false, "fd0u1440"), FloppyConnectResult::BadConfiguration);
    EXPECT_EQ(Connect(false, "missing"), FloppyConnectResult::BadConfiguration);
    driver.present = false;
    EXPECT_EQ(Connect(), FloppyConnectResult::BadConfiguration);
    driver.present = true;
    driver.openErrno = EBUSY;
    EXPECT_EQ(Connect(), FloppyConnectResult::CantOpen);
    // None of the failed attempts may have left the drive usable.
    EXPECT_EQ(drive_.ops, nullptr);
    driver.openErrno = 0;
    EXPECT_EQ(Connect(), FloppyConnectResult::Connected);
    EXPECT_EQ(driver.raw.cmd[1], 1);
    // The driver's answer, 80 cylinders with 2 heads and 18 sectors, equals the default geometry.
    EXPECT_EQ(drive_.geometry, FloppyGeometry());
}

TEST_P(FloppyHost, ReadsAndWritesSectors) {
    for (const bool cached : {false, true}) {
        ASSERT_EQ(Connect(cached), FloppyConnectResult::Connected);
        // Taken after connecting, which reads a byte itself.
        const int before = driver.numReads;
        for (uint32_t sector = 1; sector <= 18; sector++) {
            ASSERT_EQ(Run(FloppyOperation::Read, 0x46, 3, sector), FloppyOutcome::Done);
            // A cylinder has 36 sectors, so sector 1 of cylinder 3 is number 108 from 0.
            EXPECT_EQ(request_.buffer[0], driver.disk[(3 * 36 + sector - 1) * 512]);
        }
        // The first read fetches the cylinder and the other 17 are served from memory.
        EXPECT_EQ(driver.numReads - before, cached ? 1 : 18);
        request_.buffer.fill('w');
        ASSERT_EQ(Run(FloppyOperation::Write, 0x45, 3, 2), FloppyOutcome::Done);
        // With the cache on, this would return the old sector if the write hadn't dropped it.
        ASSERT_EQ(Run(FloppyOperation::Read, 0x46, 3, 2), FloppyOutcome::Done);
        EXPECT_EQ(request_.buffer[511], 'w');
        driver.disk = Disk(1);
        FloppyLib_Disconnect(&drive_);
    }
    ASSERT_EQ(Connect(), FloppyConnectResult::Connected);
    // Takes away FD_DISK_WRITABLE, which must stop the write before it reaches the disk.
    driver.flags = 0;
    EXPECT_TRUE(drive_.ops->isWriteProtected(&drive_));
    EXPECT_EQ(Run(FloppyOperation::Write, 0x45, 0, 1), FloppyOutcome::Failed);
    EXPECT_EQ(request_.results[1], ST1_NOT_WRITABLE);
}

// Counts go from 5 to 7. The first new disk is noticed by a read, which must return its data and
// not the cached sector.
TEST_P(FloppyHost, NoticesANewDisk) {
    ASSERT_EQ(Connect(true), FloppyConnectResult::Connected);
    ASSERT_EQ(Run(FloppyOperation::Read, 0x46, 0, 1), FloppyOutcome::Done);
    EXPECT_EQ(CheckMedia(), FloppyChange::None);
    driver.disk = Disk(9);
    driver.generation++;
    ASSERT_EQ(Run(FloppyOperation::Read, 0x46, 0, 1), FloppyOutcome::Done);
    EXPECT_EQ(request_.buffer[0], 9);
    driver.disk.clear();
    // The flag makes the check try a read, which fails without a disk. The stored count remains 6.
    driver.flags |= FD_DISK_NEWCHANGE;
    EXPECT_EQ(CheckMedia(), FloppyChange::Empty);
    EXPECT_EQ(Run(FloppyOperation::Read, 0x46, 0, 1), FloppyOutcome::Refused);
    driver.disk = Disk(1);
    driver.flags = FD_DISK_WRITABLE;
    driver.generation++;
    // The new count leads to a reopening, and that fails.
    driver.openErrno = ENXIO;
    EXPECT_EQ(CheckMedia(), FloppyChange::Lost);
}

// Connecting stores -5. The count of 5 then differs from it once and is stored as it is, so the
// second check finds no change.
TEST_P(FloppyHost, ADriveThatWasEmptyTellsOfItsFirstDiskOnce) {
    driver.flags |= FD_VERIFY;
    ASSERT_EQ(Connect(), FloppyConnectResult::Connected);
    driver.flags = FD_DISK_WRITABLE;
    EXPECT_EQ(CheckMedia(), FloppyChange::Changed);
    EXPECT_EQ(CheckMedia(), FloppyChange::None);
}

TEST_P(FloppyHost, PassesOtherCommandsOn) {
    ASSERT_EQ(Connect(), FloppyConnectResult::Connected);
    // An abnormal end whose sole cause is the end of the cylinder. It must reach the guest as
    // success: 0x41 keeps its unit bit, 0x80 becomes 0 and the later bytes stay.
    driver.reply[0] = 0x41, driver.reply[1] = 0x80, driver.reply[3] = 7;  // the end of the cylinder
    request_.rate = FLOPPY_RATE_500K;
    EXPECT_EQ(Run(FloppyOperation::ReadTrack, 0x42, 7, 1), FloppyOutcome::Done);
    EXPECT_EQ(driver.raw.flags, 0xC9u);
    EXPECT_EQ(driver.raw.cmd_count, 9);
    EXPECT_EQ(driver.raw.cmd[0], 0x42);
    EXPECT_EQ(driver.raw.track, 7);
    EXPECT_EQ(driver.raw.length, 512);
    EXPECT_EQ(request_.results[0], 1);
    EXPECT_EQ(request_.results[1], 0);
    EXPECT_EQ(request_.results[3], 7);
}

TEST_P(FloppyHost, DoesWithoutRawCommands) {
    // Set before connecting, so the search for the drive has to get by without raw commands too.
    driver.rawErrno = EOPNOTSUPP;
    ASSERT_EQ(Connect(), FloppyConnectResult::Connected);
    EXPECT_EQ(Run(FloppyOperation::ReadTrack, 0x42, 7, 1), FloppyOutcome::Done);
    EXPECT_EQ(request_.buffer[0], driver.disk[7 * 36 * 512]);
    // Asks with sector 0, which no track has; the substitute reads sector 1 instead.
    EXPECT_EQ(Run(FloppyOperation::ReadId, 0x4A, 7, 0), FloppyOutcome::Done);
    EXPECT_EQ(request_.results[0], 1);
    EXPECT_EQ(request_.results[3], 7);
    // The start of the first sector's header, track and then head. The sector checked below is
    // number 270, the first on head 1 of track 7.
    request_.buffer[0] = 7, request_.buffer[1] = 1;
    EXPECT_EQ(Run(FloppyOperation::Format, 0x4D, 7, 0), FloppyOutcome::Done);
    EXPECT_EQ(driver.disk[(7 * 36 + 18) * 512], 0xF6);
    // Has no substitute and must come back as an invalid command.
    EXPECT_EQ(Run(FloppyOperation::Verify, 0xD6, 7, 0), FloppyOutcome::Refused);
    EXPECT_EQ(request_.results[0], ST0_INVALID);
}

}  // namespace
