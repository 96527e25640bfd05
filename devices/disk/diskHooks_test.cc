// Opening disks again while the guest is paused.
#include <filesystem>

#include "devices/scsi/testing/storageGuest.h"
#include "lib/disklib/create/childDisk.h"
#include "lib/file/testing/failingCalls.h"

namespace {

using namespace storageGuest;

class PausedGuest : public Guest {
  protected:
    // The second disk builds on another file.
    void SetUp() override {
        std::string settings = "sata0.present = TRUE\n" + Disk("sata0:0") + Disk("sata0:1");
        DiskLibHandle* base = nullptr;
        // The file of the second disk becomes the base of child.vuvu. It is closed again before
        // Start, where the guest opens the chain itself.
        ASSERT_EQ(DiskLib_Open(Path("sata0:1.vuvu"), OPEN_LOCK | OPEN_RDONLY, nullptr, &base),
                  DISKLIB_SUCCESS);
        EXPECT_EQ(DiskLib_CreateChild(
                      base, {.path = Path("child.vuvu"), .layout = DiskLibMonolithicSparse{}}),
                  DISKLIB_SUCCESS);
        EXPECT_EQ(DiskLib_Close(base), DISKLIB_SUCCESS);
        // The name to replace has 12 characters. If the settings didn't hold it, replace would
        // throw and the test would fail in SetUp.
        settings.replace(settings.find("sata0-1.vuvu"), 12, "child.vuvu");
        Start(settings);
    }
    static bool AreAllOpen() {
        return Disk_ForEach([](const DiskHandle* disk) { return Disk_IsOpen(disk); });
    }
};

// Somebody may take the last of it at any moment, and without its disks the guest loses its power.
TEST_F(PausedGuest, AwaitsSpaceForAnyStep) {
    for (const int error : {ENOSPC, EDQUOT}) {
        for (FailingCalls calls(error); calls.Next();) {
            Locked([&] {
                ASSERT_TRUE(Disk_CloseAll());
                const bool awaits = calls.Run(Disk_AwaitsSpace);
                SCOPED_TRACE(std::to_string(error) + " " + calls.Failed());
                // A round ends either with all disks open or with a wait for space, never both or
                // neither; a second call, with no failure, opens the rest.
                EXPECT_NE(awaits, AreAllOpen()) << TakeLog();
                EXPECT_FALSE(Disk_AwaitsSpace());
                EXPECT_TRUE(AreAllOpen());
            });
        }
    }
}

TEST_F(PausedGuest, DoesNotAwaitADiskThatIsGone) {
    Locked([&] {
        ASSERT_TRUE(Disk_CloseAll());
        std::filesystem::rename(Path("sata0:1.vuvu"), Path("gone"));
        // The child is there but its base is not, which more space can't mend. The false after the
        // file is back means something else: nothing is closed any more.
        EXPECT_FALSE(Disk_AwaitsSpace());
        EXPECT_FALSE(AreAllOpen());
        std::filesystem::rename(Path("gone"), Path("sata0:1.vuvu"));
        EXPECT_FALSE(Disk_AwaitsSpace());
        EXPECT_TRUE(AreAllOpen());
    });
}

}  // namespace
