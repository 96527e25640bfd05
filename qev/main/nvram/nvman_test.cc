/*
 * Tests the machine's NVRAM with real files in the directory of the configuration. Each test
 * writes the settings with Configure, powers on the row "Nvman" and then works with one entry
 * through Write and Read, or checks the messages that a refusal leaves. Checkpoint modes are set
 * from outside to see when the file is let go of, found again and written.
 */
#include "qev/main/nvram/nvman.h"

#include "lib/moduleTable/moduleRows.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/testing/machineTest.h"
#include "qev/main/testing/modules.h"

using machineTest::Machine;

namespace {

class Nvman : public Machine {
  protected:
    static bool Write(const std::string& data) {
        return Nvman_WriteEntry("EFI_NV",
                                {reinterpret_cast<const uint8_t*>(data.data()), data.size()});
    }
    // Turns each outcome into text for one comparison. "absent" stands for a missing entry as well
    // as for no NVRAM at all.
    static std::string Read() {
        uint32_t size;
        if (!Nvman_GetEntrySize("EFI_NV", &size)) {
            return "absent";
        }
        std::vector<uint8_t> data(size);
        return Nvman_ReadEntry("EFI_NV", data, NvmanOnFailure::Fail)
                   ? std::string(data.begin(), data.end())
                   : "unreadable";
    }
    static std::string Path() { return *ConfigDB_GetConfigDir() + "/vm.nvram"; }
};

TEST_F(Nvman, KeepsEntriesFromOnePowerCycleToTheNext) {
    // Nothing has been powered on yet, so there is no manager to write to.
    EXPECT_FALSE(Write("before"));
    Configure("nvram = vm.nvram\n");
    ASSERT_TRUE(PowerOnModule("Nvman"));
    EXPECT_TRUE(Write("variables"));
    PowerOff();
    EXPECT_EQ(Read(), "absent");
    // The second machine has just the file to learn the entry from.
    theCurrentVM = new VM;
    ASSERT_TRUE(PowerOnModule("Nvman"));
    EXPECT_EQ(Read(), "variables");
    EXPECT_TRUE(Nvman_DeleteEntry("EFI_NV"));
    // The entry is gone by now. The result is false, but as the last line checks, the user gets no
    // message.
    EXPECT_FALSE(Nvman_DeleteEntry("EFI_NV"));
    uint8_t cmos[128];
    EXPECT_TRUE(Nvman_DeleteEntry("CMOS"));
    EXPECT_FALSE(Nvman_ReadEntry("CMOS", cmos, NvmanOnFailure::Fail));
    // The same read as before, but it now writes the default entries and finds "CMOS" among them.
    EXPECT_TRUE(Nvman_ReadEntry("CMOS", cmos, NvmanOnFailure::ResetToDefaults));
    EXPECT_EQ(cmos[10], 0x26);
    EXPECT_THAT(TakePosted(), testing::IsEmpty());
}

TEST_F(Nvman, RefusesToStartWithoutAFile) {
    // The second file can be neither opened nor created, as its directory doesn't exist.
    const struct {
        const char* settings;
        const char* message;
    } cases[] = {
        {"nvram.mode = sometimes\n", "msg.nvram.badMode"},
        {"nvram = absent/vm.nvram\n", "msg.nvram.open"},
    };
    for (const auto& row : cases) {
        Configure(row.settings);
        EXPECT_FALSE(PowerOnModule("Nvman"));
        EXPECT_STREQ(MsgList_GetMsgID(Msg_TakeList()), row.message);
    }
}

TEST_F(Nvman, RefusesToStartWithAnotherTPM) {
    // Makes an empty file, too short for the header, so opening it fails.
    std::ofstream(Path()).flush();
    Configure("nvram = vm.nvram\nvtpm.present = TRUE\n");
    EXPECT_FALSE(PowerOnModule("Nvman"));
    EXPECT_THAT(MsgList_ToString(Msg_TakeList()), testing::HasSubstr(Path()));
    // The file hasn't been replaced or written to. Without the TPM, below, the same file is set
    // aside and a new one created.
    EXPECT_TRUE(std::filesystem::is_empty(Path()));
    Configure("nvram = vm.nvram\n");
    EXPECT_TRUE(PowerOnModule("Nvman"));
}

TEST_F(Nvman, LetsGoOfTheFileWhileTheMachineStands) {
    Configure("nvram = vm.nvram\n");
    ASSERT_TRUE(PowerOnModule("Nvman"));
    EXPECT_TRUE(Write("old"));
    TestCheckpoint snapshot;
    // A snapshot isn't one of the operations that keep the handle, so the file is closed and can
    // be renamed.
    snapshot.operation = CHECKPOINT_OPERATION_SNAPSHOT;
    EXPECT_EQ(snapshot.Sync("NVMAN", CHECKPOINT_MODE_STUNNING), CHECKPOINT_DONE);
    EXPECT_FALSE(Nvman_ResetToDefaults());
    std::filesystem::rename(Path(), Path() + ".away");
    // The file can't be found now, and still the checkpoint is done.
    EXPECT_EQ(snapshot.Sync("NVMAN", CHECKPOINT_MODE_CONTINUE_SYNC), CHECKPOINT_DONE);

    // The user hears of it once; the machine goes on.
    EXPECT_FALSE(Write("new"));
    // The first failure has made the NVRAM non-persistent, so this one ends before the file is
    // looked for and posts nothing.
    EXPECT_FALSE(Write("new"));
    EXPECT_THAT(TakePosted(), testing::Contains("msg.nvram.write").Times(1));
    EXPECT_EQ(Nvman_GetMode(), NvramMode::NonPersistent);
    EXPECT_FALSE(Nvman_ResetToDefaults());
    EXPECT_THAT(TakePosted(), testing::Contains("msg.nvram.wback1"));
    std::filesystem::rename(Path() + ".away", Path());
    // Reading doesn't need the persistent mode, and it looks for the file anew. The old text
    // proves that neither write got through.
    EXPECT_EQ(Read(), "old");
}

TEST_F(Nvman, WritesWhatAFaultTolerantMachineTakesOver) {
    Configure("nvram = vm.nvram\n");
    ASSERT_TRUE(PowerOnModule("Nvman"));
    const uint8_t data[] = {'f', 't'};
    const CheckpointModeScope resuming(CHECKPOINT_MODE_RESTORING);
    // A restore of another kind: the call succeeds without writing, as the next line shows.
    EXPECT_TRUE(Nvman_FlushAfterFTFailover(nullptr, "EFI_NV", data));
    EXPECT_EQ(Read(), "absent");
    const CheckpointModeScope failingOver(CHECKPOINT_MODE_RESTORING,
                                          CHECKPOINT_OPERATION_CHANGED_GROUPS);
    EXPECT_TRUE(Nvman_FlushAfterFTFailover(nullptr, "EFI_NV", data));
    EXPECT_EQ(Read(), "ft");
    Nvman_SetMode(NvramMode::NonPersistent);
    // A write is refused in this mode, and here the caller hears of it.
    EXPECT_FALSE(Nvman_FlushAfterFTFailover(nullptr, "EFI_NV", data));
}

}  // namespace
