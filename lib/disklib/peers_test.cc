// The library's disks as the host's own tools see them, and disks that lie on a device of the host.
#include <fcntl.h>
#include <gmock/gmock.h>

#include "lib/disklib/diskHandle.h"
#include "lib/disklib/host/devicePartitions.h"
#include "lib/disklib/jobs/clone.h"
#include "lib/disklib/jobs/grow.h"
#include "lib/disklib/jobs/unlink.h"
#include "lib/disklib/testing/testDisks.h"
#include "lib/misc/descriptor.h"
#include "lib/string/str.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// Hands the library's disks to tools of the host and compares what both sides see. The first group
// makes flat disks, whose extent file a tool can read as a raw image, and checks file systems,
// partition tables and encryption in it. The second group builds disks on a loop device that lasts
// as long as holder_, and checks who may write to it and which of its sectors a guest reaches.
// Tests are skipped where a tool or the device isn't to be had.
constexpr uint64_t kSectors = 16384;

// Two digits for each byte, 0a and not a, as openssl reads the key by pairs.
std::string Hex(std::span<const uint8_t> bytes) {
    std::string text;
    for (const uint8_t byte : bytes) {
        text += Str_AsprintfOrPanic("%02x", byte);
    }
    return text;
}

class Peers : public DiskTest {
  protected:
    void SetUp() override {
        for (const char* program : {"mkfs.ext4", "e2fsck", "sgdisk", "sfdisk", "openssl"}) {
            if (!HasProgram(program)) {
                GTEST_SKIP() << program << " is not installed";
            }
        }
    }
    void Clone(const std::string& from, const std::string& to, const DiskLibLayout& layout) {
        EXPECT_EQ(DiskLib_Clone(Open(from, kReadOnly).get(), {.path = Path(to), .layout = layout}),
                  DISKLIB_SUCCESS);
    }
};

TEST_F(Peers, AFileSystemSurvivesEveryLayout) {
    Create("a.vuvu", DiskLibMonolithicFlat{}, kSectors);
    // mkfs writes straight into the extent's file, which holds the sectors without a header. No
    // handle is open at that time.
    ASSERT_EQ(
        Shell("mkdir d && seq 200000 > d/numbers && mkfs.ext4 -q -F -d d a-flat.vuvu >/dev/null"),
        "");
    Clone("a.vuvu", "b.vuvu", DiskLibMonolithicSparse{});
    Clone("b.vuvu", "c.vuvu", DiskLibStreamOptimized{});
    Clone("c.vuvu", "d.vuvu", DiskLibSplitSparse{.splitSize = kSectors / 4});
    Clone("d.vuvu", "e.vuvu", DiskLibMonolithicFlat{});
    // One comparison for four clones: a sector lost in any of them shows up here.
    EXPECT_EQ(Shell("cmp a-flat.vuvu e-flat.vuvu"), "");
    EXPECT_THAT(Shell("e2fsck -fn e-flat.vuvu"), Not(HasSubstr("FAILED")));
}

TEST_F(Peers, AGrownDiskGetsItsBackupGptAtTheNewEnd) {
    Create("a.vuvu", DiskLibMonolithicFlat{}, kSectors);
    ASSERT_THAT(Shell("sfdisk -q --no-tell-kernel a-flat.vuvu <<E\nlabel: gpt\n2048,4096\nE\n"),
                Not(HasSubstr("FAILED")));
    ASSERT_EQ(DiskLib_Grow(Path("a.vuvu"), nullptr, 2 * kSectors, DiskLibGrowGeometry::Recompute),
              DISKLIB_SUCCESS);
    // Before the update the backup still lies at the old end, so this shows that the tool sees the
    // difference.
    EXPECT_THAT(Shell("sgdisk -v a-flat.vuvu"), Not(HasSubstr("No problems found")));
    bool changed;
    EXPECT_EQ(DiskLib_UpdateGptHeader(Open("a.vuvu").get(), &changed), DISKLIB_SUCCESS);
    EXPECT_TRUE(changed);
    EXPECT_THAT(Shell("sgdisk -v a-flat.vuvu"), HasSubstr("No problems found"));
    // Of 32768 sectors the backup header takes the last one and its entries the 32 before it. That
    // leaves 32735, counted from 0, so the last is 32734.
    EXPECT_THAT(Shell("sfdisk -d a-flat.vuvu"), HasSubstr("last-lba: 32734"));
}

// In CBC all blocks but the first decrypt without the sector's vector.
TEST_F(Peers, OpenSslDecryptsASector) {
    constexpr size_t kBlock = 16;
    UseKey();
    Create("a.vuvu", DiskLibMonolithicFlat{});
    const TestDisk disk = Open("a.vuvu");
    std::string sector(DISKLIB_SECTOR_SIZE, '.');
    sector.replace(100, 6, "secret");
    ASSERT_EQ(DiskLib_Write(disk.get(), 5, 1, sector.data()), DISKLIB_SUCCESS);
    EXPECT_THAT(ReadFile("a-flat.vuvu"), Not(HasSubstr("secret")));
    const std::string key =
        Hex(CryptoKey_GetKeyData(CryptoDataKey_GetKey(disk->Top()->dataKey.get())));
    // dd counts in blocks of 512 bytes, so this is sector 5. The vector given needn't be the
    // sector's: a wrong one garbles the first 16 bytes alone, and these are cut off on both sides.
    EXPECT_EQ(Shell("dd if=a-flat.vuvu skip=5 count=1 status=none | openssl enc -d -aes-256-cbc "
                    "-nopad -K " +
                    key + " -iv " + std::string(2 * kBlock, '0'))
                  .substr(kBlock),
              sector.substr(kBlock));
}

class HostDevice : public Peers {
  protected:
    void SetUp() override {
        Peers::SetUp();
        // GTEST_SKIP in the base leaves only that SetUp, so this one has to stop by itself.
        if (IsSkipped()) {
            return;
        }
        WriteFile("device", std::string(kSectors * DISKLIB_SECTOR_SIZE, 'h'));
        device_ = Shell("losetup --find --show device");
        if (!device_.starts_with("/dev/")) {
            GTEST_SKIP() << "no loop device: " << device_;
        }
        device_.pop_back();
        // It goes away with this descriptor, however the test ends.
        holder_ = Descriptor(open(device_.c_str(), O_RDONLY | O_CLOEXEC));
        // Must come after the open: while holder_ has the device, Linux puts off the detaching
        // until the last close.
        Shell("losetup -d " + device_);
    }
    void Partition(const std::string& script) {
        ASSERT_THAT(Shell("sfdisk -q --no-reread --no-tell-kernel " + device_ + " <<E\n" + script +
                          "\nE\n"),
                    Not(HasSubstr("FAILED")));
    }
    std::string DeviceBytes() const {
        std::string bytes(kSectors * DISKLIB_SECTOR_SIZE, 0);
        EXPECT_EQ(pread(holder_.Get(), bytes.data(), bytes.size(), 0), std::ssize(bytes));
        return bytes;
    }

    std::string device_;
    Descriptor holder_;
};

TEST_F(HostDevice, AFullDeviceIsTheDeviceAndOutlivesItsDisk) {
    Create("a.vuvu", DiskLibFullDevice{device_}, 0);
    DiskImage image(kSectors * DISKLIB_SECTOR_SIZE, 'h');
    Scribble("a.vuvu", &image, 1);
    EXPECT_EQ(Shell("blockdev --getsize64 " + device_), std::to_string(image.size()) + "\n");
    EXPECT_EQ(DiskLib_Unlink(Path("a.vuvu"), nullptr), DISKLIB_SUCCESS);
    EXPECT_TRUE(HostDisk_IsBlockDevice(device_));
    EXPECT_TRUE(DeviceBytes() == std::string(image.begin(), image.end()));
}

TEST_F(HostDevice, AMountedFileSystemIsNotWrittenTo) {
    Create("a.vuvu", DiskLibFullDevice{device_}, 0);
    Shell("mkdir there");
    if (Shell("mkfs.ext4 -q -F " + device_ + " && mount " + device_ + " there") != "") {
        GTEST_SKIP() << "can't mount";
    }
    // The same open succeeds after the umount, so it's the mount that makes the difference.
    EXPECT_EQ(OpenResult("a.vuvu"), DISKLIB_RAWDISKINUSE);
    EXPECT_EQ(OpenResult("a.vuvu", kReadOnly), DISKLIB_SUCCESS);
    EXPECT_EQ(Shell("umount there"), "");
    EXPECT_EQ(OpenResult("a.vuvu"), DISKLIB_SUCCESS);
}

TEST_F(HostDevice, ADeviceHasOneWriterWhateverDescriptorsListIt) {
    Create("a.vuvu", DiskLibFullDevice{device_}, 0);
    Create("b.vuvu", DiskLibFullDevice{device_}, 0);
    {
        const TestDisk writer = Open("a.vuvu");
        EXPECT_EQ(OpenResult("b.vuvu"), DISKLIB_RAWDISKINUSE);
        EXPECT_EQ(OpenResult("b.vuvu", kReadOnly), DISKLIB_SUCCESS);
    }
    EXPECT_EQ(OpenResult("b.vuvu"), DISKLIB_SUCCESS);
    CreateChild("a.vuvu", "one.vuvu");  // as snapshots do
    CreateChild("a.vuvu", "two.vuvu");
    {
        // This child has a.vuvu as its parent, and that is enough to shut out a writer through
        // b.vuvu. The second child builds on the same parent and may still open.
        const TestDisk machine = Open("one.vuvu");
        EXPECT_EQ(OpenResult("b.vuvu"), DISKLIB_RAWDISKINUSE);
        EXPECT_EQ(OpenResult("two.vuvu"), DISKLIB_SUCCESS);
    }
    EXPECT_EQ(OpenResult("b.vuvu"), DISKLIB_SUCCESS);
}

TEST_F(HostDevice, TheGuestReachesOnlyTheSelectedPartition) {
    constexpr uint64_t kOwnStart = 8192;
    constexpr uint64_t kOwnSize = 4096;
    // In each table the guest's partition is sectors 8192 to 12287. The second wraps it in an
    // extended partition from 6144, which isn't listed: there are 2 partitions every time.
    for (const std::string script :
         {"label: dos\n2048,2048\n8192,4096", "label: dos\n2048,2048\n6144,8192,E\n8192,4096",
          "label: gpt\n2048,2048\n8192,4096"}) {
        SCOPED_TRACE(script);
        Partition(script);
        const auto list = std::make_shared<DevCreatPartitionList>();
        ASSERT_EQ(DevCreat_GetPartitionList(device_, list.get()), DISKLIB_SUCCESS);
        ASSERT_EQ(list->partitions.size(), 2u);
        list->partitions[1].selected = true;
        Create("a.vuvu", DiskLibPartitionedDevice{list}, 0);

        std::string expected = DeviceBytes();
        Clone("a.vuvu", "seen.vuvu", DiskLibMonolithicFlat{});
        // The device has 'h' at the other partition, and the guest sees zeros there.
        EXPECT_EQ(ReadFile("seen-flat.vuvu").substr(2048 * DISKLIB_SECTOR_SIZE, 4),
                  std::string(4, 0));
        EXPECT_THAT(Shell("sfdisk -d seen-flat.vuvu"),
                    testing::AllOf(testing::ContainsRegex("start= *8192, size= *4096"),
                                   testing::ContainsRegex("type=(2d|3B8D52F7)"),
                                   Not(HasSubstr("corrupt"))));

        // A guest that overwrites its whole disk.
        const std::string tables = ReadFile("a-pt.vuvu");
        // The scripts are 30, 42 and 30 characters long, so each run writes a byte that the one
        // before didn't leave in the partition.
        const std::string data(16 * DISKLIB_SECTOR_SIZE, static_cast<char>(script.size()));
        TestDisk disk = Open("a.vuvu");
        for (uint64_t sector = 0; sector < kSectors; sector += 16) {
            // Whether a write outside the partition is refused doesn't matter here, only what
            // reaches the device.
            DiskLib_Write(disk.get(), sector, 16, data.data());
        }
        disk.reset();
        std::fill_n(&expected[kOwnStart * DISKLIB_SECTOR_SIZE], kOwnSize * DISKLIB_SECTOR_SIZE,
                    data[0]);
        EXPECT_TRUE(DeviceBytes() == expected);

        // The guest's writes went over the table's file as well, so it's put back before the disk
        // is opened again.
        WriteFile("a-pt.vuvu", tables);
        EXPECT_EQ(OpenResult("a.vuvu"), DISKLIB_SUCCESS);
        // The second partition goes from 4096 to 2048 sectors, so the disk no longer fits the
        // device's table.
        Partition("label: dos\n2048,2048\n8192,2048");
        EXPECT_EQ(OpenResult("a.vuvu"), DISKLIB_PARTMISMATCH);
        // A mismatch doesn't stand in the way of deleting, and the next script needs the names
        // free.
        EXPECT_EQ(DiskLib_Unlink(Path("a.vuvu"), nullptr), DISKLIB_SUCCESS);
        EXPECT_EQ(DiskLib_Unlink(Path("seen.vuvu"), nullptr), DISKLIB_SUCCESS);
        EXPECT_THAT(Files(), testing::ElementsAre("device"));
    }
}

}  // namespace
