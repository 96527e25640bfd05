// Snapshots of a running Linux guest, controlled as users do it. The guest has a file system on a
// disk of its own.
#include <gmock/gmock.h>
#include <signal.h>
#include <unistd.h>

#include <filesystem>

#include "monitor/boot/testing/linuxGuest.h"
#include "monitor/boot/testing/screenPort.h"

using testing::HasSubstr;
using testing::Not;
using testing::Optional;

namespace {

// Finds the data disk by its size of 32 MB and mounts it. The disk is formatted only if its first
// 2048 bytes are all zero. A file system of the ext family has its superblock at byte 1024, so a
// disk formatted earlier is recognized and keeps its files when this runs again after a restart.
const std::string kMount =
    "d=" + LinuxGuest::DiskOf(32) +
    "; mkdir -p /data; "
    "[ -n \"$(head -c 2048 $d | tr -d '\\0')\" ] || mke2fs $d >/dev/null; mount $d /data";

// Fixture with a two-processor guest that has a second disk and a screen that can be watched from
// the host. Each test starts with the data disk mounted at /data.
class LinuxSnapshot : public testing::Test {
  protected:
    LinuxSnapshot()
        : guest_(LinuxGuest::kOnAHCI + R"(
sata0:1.present = TRUE
sata0:1.fileName = data.vuvu
numvcpus = 2
)" + screen_.Settings()) {}

    void SetUp() override {
        SKIP_WITHOUT_LINUX();
        // The Python client needs the protobuf module and protoc. The shell's status is nonzero if
        // either of them is missing.
        if (system("/usr/bin/python3 -c 'import google.protobuf' 2>/dev/null && which protoc "
                   ">/dev/null") != 0 ||
            geteuid() != 0) {
            GTEST_SKIP() << "needs root, python3-protobuf and protobuf-compiler";
        }
        ASSERT_TRUE(guest_.MakeDisk("data.vuvu", 32));
        ASSERT_TRUE(guest_.Boot());
        guest_.Run(kMount);
    }
    // What the client prints; empty, with a failure, when the machine refuses.
    std::string Client(const std::string& arguments) {
        return RunOnHost("/usr/bin/python3 " QEV_SOURCE_DIR "/examples/client.py " +
                         guest_.Path("vm.qev") + " " + arguments)
            .value_or("");
    }
    // Counts by extension, so it includes the boot disk, the data disk and each link that
    // snapshots add to them.
    size_t CountDisks() const {
        size_t count = 0;
        for (const auto& file : std::filesystem::directory_iterator(guest_.Path(""))) {
            count += file.path().extension() == ".vuvu";
        }
        return count;
    }

    // Must stay before guest_: members are initialized in the order of declaration, and the
    // guest's settings include those of the screen. The guest is also destroyed first.
    const ScreenPort screen_;
    LinuxGuest guest_;
};

// The snapshot has to bring back three things together: the file on the disk, the one in /tmp with
// the running work, and the picture on the screen.
TEST_F(LinuxSnapshot, RevertsToFilesAndMemory) {
    guest_.Run("echo old >/data/file; echo old >/tmp/file; sync");
    // The work is under way when the snapshot is taken. So it can be ended twice, once in the run
    // that goes on and once after the revert, with the same sum each time.
    const std::string sum = guest_.StartWork();
    std::unique_ptr<RfbClient> viewer = screen_.Watch();
    // The sequences hide the cursor and clear the screen. A blinking cursor would make the pixels
    // differ between two looks at the same text.
    guest_.Run("printf '\\033[?25l\\033[2Jold' >/dev/tty1; sleep 1");
    viewer->RequestUpdate(false);
    ASSERT_TRUE(viewer->ReadUpdate()) << viewer->error();
    const std::vector<uint32_t> old = viewer->pixels;
    Client("Snapshot.Take displayName=a saveDeviceState=true lazy=true");
    guest_.Run("echo new >/data/file; echo more >/data/more; echo new >/tmp/file; sync");
    EXPECT_THAT(Client("Snapshot"), HasSubstr("lastUID: 1\n"));
    EXPECT_THAT(Client("SnapshotTree"), HasSubstr("displayName: \"a\""));
    EXPECT_THAT(RunOnHost("/usr/bin/python3 " QEV_SOURCE_DIR "/monitor/boot/testing/readState.py " +
                          guest_.Path("vm-Snapshot1.vmsn")),
                Optional(HasSubstr("Snapshot config")));
    EXPECT_EQ(sum, guest_.EndWork());
    guest_.Run("echo new >/dev/tty1");
    EXPECT_TRUE(viewer->WaitFor([&] { return viewer->pixels != old; })) << viewer->error();
    // The power-off names the snapshot, whose UID of 1 was seen above, so that the next start goes
    // back to it instead of booting.
    Client("PowerState.InitiatePowerOff opType=2 forRevert=true snapshotUid=1");
    EXPECT_EQ(guest_.Wait(), 0);

    ASSERT_TRUE(guest_.Start());
    EXPECT_FALSE(viewer->ReadUpdate());  // a machine that ends tells its viewers so
    // The old connection ended with the process, so the restored picture needs a new viewer.
    viewer = screen_.Watch();
    EXPECT_TRUE(viewer->WaitFor([&] { return viewer->pixels == old; })) << viewer->error();
    EXPECT_EQ("old\nold\n", guest_.Run("cat /data/file /tmp/file"));
    EXPECT_EQ(sum, guest_.EndWork());
    // Up to here the text could come from the restored page cache. Dropping the caches makes the
    // guest read the disk itself, which must be at the same moment as its memory, without the file
    // that was added later.
    guest_.Run("echo 3 >/proc/sys/vm/drop_caches; cat /data/file; [ ! -e /data/more ]");
    // Two disks, each with its base and one link. The link that held the abandoned changes must
    // not remain.
    EXPECT_EQ(4, CountDisks());
    guest_.Run("! dmesg | grep -iE 'I/O error|fs error'");
    guest_.PowerOff();
}

TEST_F(LinuxSnapshot, ConsolidatesWhileTheGuestWrites) {
    // The two files and the later writes fall before, between and after the snapshots, so the
    // final sums depend on all the links of the chain being merged correctly.
    guest_.Run("head -c 8000000 /dev/urandom >/data/first; sync");
    Client("Snapshot.Take displayName=a");
    guest_.Run("head -c 8000000 /dev/urandom >/data/second; sync");
    Client("Snapshot.Take displayName=b");
    // Rewrites up to 50 files of 100000 bytes, at most 5 MB, and syncs each time so that writes
    // keep reaching the disk during the merge. It runs in the background until /tmp/stop exists,
    // and tells by /tmp/stopped that its last write is done.
    guest_.Run(
        "cd /data; (i=0; while [ ! -e /tmp/stop ]; do i=$((i + 1)); head -c 100000 /dev/urandom "
        ">w$((i % 50)); sync; done; touch /tmp/stopped) >/dev/null &");
    Client("Snapshot.Delete snapshotUID=1");
    Client("Snapshot.Delete snapshotUID=2");
    EXPECT_THAT(Client("SnapshotTree"), HasSubstr("needConsolidate: true"));
    EXPECT_THAT(Client("Disk"), HasSubstr("-000002.vuvu"));  // clients see the files in use
    Client("Snapshot.Consolidate");
    EXPECT_THAT(Client("Disk"), Not(HasSubstr("-000002.vuvu")));
    EXPECT_THAT(Client("SnapshotTree"), Not(HasSubstr("needConsolidate: true")));
    // The sums are taken only after the writer has stopped, as its files would otherwise change
    // while they are read. The pattern covers first, second and the w files.
    const std::string sums = guest_.Run(
        "touch /tmp/stop; until [ -e /tmp/stopped ]; do sleep 0.1; done; sync; "
        "cd /data; md5sum [fsw]*");
    EXPECT_EQ(2, CountDisks());
    guest_.Run("! dmesg | grep -iE 'I/O error|fs error'");
    // A kill gives the process no chance to tidy up, so the comparison below rests on what had
    // reached the disk files. Wait reports the signal as a negative number.
    kill(guest_.Pid(), SIGKILL);
    ASSERT_EQ(-SIGKILL, guest_.Wait());
    ASSERT_TRUE(guest_.Boot());
    // The guest has booted afresh and has to mount again. The superblock is found this time, so
    // nothing is formatted.
    guest_.Run(kMount);
    EXPECT_EQ(sums, guest_.Run("cd /data; md5sum [fsw]*"));
    guest_.PowerOff();
}

}  // namespace
