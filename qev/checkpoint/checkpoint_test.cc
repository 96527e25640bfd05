// Groups, items, the save pass and the files of a state, without a running machine. Whole machines
// are stunned, suspended and resumed in monitor/resume_test.cc.
#include "qev/checkpoint/checkpoint.h"

#include <filesystem>

#include "lib/checkpointdumper/testing/memoryFile.h"
#include "lib/file/file.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/string/str.h"
#include "qev/calls/diskExtend.h"
#include "qev/calls/mainMem.h"
#include "qev/checkpoint/checkpointInt.h"
#include "qev/checkpoint/hotExtend.h"
#include "qev/checkpoint/stateFiles.h"
#include "qev/checkpoint/suspend.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/testing/machineTest.h"

using testing::ElementsAre;

namespace {

// What the fakes below answer. These outlive a test, so a test that depends on them sets them
// before its call.
int64_t freeSpace;
DiskLibError diskAllows;
bool stunWorks;

}  // namespace

void Poll_LoopTimeout(bool, const PollExitFlag*, int, uint32_t) {}
int64_t File_GetFreeSpace(const std::string&, FileMissing) { return freeSpace; }
// Calls back before it returns, with 1 or 0 for `stunWorks`. OnStunned in hotExtend.cc takes the 0
// as a failure, being less than CHECKPOINT_DONE.
void CheckpointStun(CheckpointOperation, uint32_t, CheckpointDoneFn done, void* data) {
    done(data, stunWorks);
}
void Checkpoint_Unstun(CheckpointDoneFn done, void* data) { done(data, 1); }
DiskLibError Disk_HotExtend(const std::string&, uint64_t) { return diskAllows; }
// Grows one disk alone, so a request for "scsi0:1" passes Disk_HotExtend and then fails while the
// machine is stunned.
DiskLibError Disk_GrowStunned(const std::string& disk, uint64_t, DiskLibProgressCallback) {
    return disk == "sata0:1" ? DISKLIB_SUCCESS : DISKLIB_INVAL;
}

namespace {

class Checkpoint : public machineTest::Machine {
  protected:
    void SetUp() override {
        Machine::SetUp();
        // Starts from the callbacks in place and replaces two, which leaves the others as
        // Machine::SetUp has set them.
        MsgCallbacks callbacks = Msg_GetCallbacks();
        callbacks.progress = [](const char*, const std::string&, int, bool) { return false; };
        callbacks.hint = [](MsgHintType, const char*, const std::string&) {
            return MsgHintAnswer::Ok;
        };
        Msg_SetCallbacks(callbacks);
        // Groups hold pointers to variables of the test that added them, such as `done_`, so none
        // may be left for the next test.
        CheckpointClearGroups();
    }

    // Into `file`. Returns the result and the groups that the file holds.
    static std::pair<int32_t, std::string> Save(CheckpointOperation operation) {
        // Lasts until Save returns. The call of Checkpoint_LazySaveDone in the test of lazy groups
        // is thus made outside this scope.
        const CheckpointModeScope saving(CHECKPOINT_MODE_SAVING, operation);
        // Starts from an empty file, so that the names and Magic() tell of this save and not of
        // the one before.
        file = {};
        const DumperOpenFn open = [](Dumper* dumper, const std::string& path, DumperAccess access,
                                     void*) {
            return DumperMemoryFile::Open(dumper, path, access, &file);
        };
        const auto done = [](void*, int result) {
            events += "done " + std::to_string(result) + ";";
        };
        uint64_t ioError;
        const int32_t result = Checkpoint_Save({.open = open, .done = done}, &ioError);
        std::string names;
        // The number of groups is at offset 8, and their entries of 80 bytes follow from offset
        // 12, each beginning with the name. The third entry is at 12 + 160 = 172. One letter is
        // taken from each name, so groups in one test need different first letters.
        for (uint32_t i = 0; i < LoadLittleEndian<uint32_t>(&file.bytes[8]); i++) {
            names += static_cast<char>(file.bytes[12 + 80 * i]);
        }
        return {result, names};
    }
    static uint32_t Magic() { return LoadLittleEndian<uint32_t>(file.bytes.data()); }

    // A group whose function answers `*result`.
    static void Add(const char* name, int32_t* result, bool (*saveNeeded)(void*) = nullptr) {
        const CheckpointGroupOps ops = {
            .checkpoint = [](CheckpointState*, void* data) { return *static_cast<int32_t*>(data); },
            .abort =
                [](CheckpointState*, void*) {
                    // One entry for each aborted group, so the test can count them.
                    events += "abort;";
                    return 1;
                },
            .saveNeeded = saveNeeded,
        };
        Checkpoint_RegisterGroup(name, ops, result, nullptr);
    }

    // Static, because the lambdas above capture nothing and still have to reach both. `events`
    // therefore keeps its text until a test clears it.
    static inline DumperMemoryFile file;
    static inline std::string events;
    int32_t done_ = CHECKPOINT_DONE;
};

TEST_F(Checkpoint, SavesGroupsInTheOrderOfTheirPlaces) {
    Add("a", &done_, Checkpoint_SaveNotNeeded);
    Add("b", &done_);
    Add("c", &done_, [](void*) { return true; });
    // Has no checkpoint function, and its "o" is missing from the names expected below.
    Checkpoint_RegisterGroup("only syncs", {}, nullptr, nullptr);
    // Frees the second place, which "d" then takes. Hence the order is "adc" and not "acd", the
    // order of registration.
    Checkpoint_UnregisterGroup("b");
    Add("d", &done_);
    EXPECT_EQ(Save(CHECKPOINT_OPERATION_SUSPEND), std::pair(1, std::string("adc")));
    EXPECT_EQ(Magic(), DUMPER_MAGIC);

    // The first save of changed groups still holds "a", though its function says that no save is
    // needed; the second leaves it out. "c" stays because its function answers true, and "d"
    // because it has no such function.
    EXPECT_EQ(Save(CHECKPOINT_OPERATION_CHANGED_GROUPS).second, "adc");
    EXPECT_EQ(Save(CHECKPOINT_OPERATION_CHANGED_GROUPS).second, "dc");
    // A file with changed groups alone is marked incomplete even when its save has succeeded.
    EXPECT_EQ(Magic(), DUMPER_MAGIC_INCOMPLETE);
}

// The magic number tells whether a file can be used. It turns to DUMPER_MAGIC when both the groups
// in the foreground and the work in the background have succeeded. In the last row the second
// group fails at once: both groups are aborted, and the done callback isn't called because Save
// itself returns the error.
TEST_F(Checkpoint, AFileIsWholeOnlyWhenAllItsGroupsHaveSucceeded) {
    const struct {
        int32_t second;      // the first group goes on in the background
        int32_t background;  // its result
        int32_t result;
        uint32_t magic;
        const char* events;
    } cases[] = {
        {1, 1, CHECKPOINT_LAZY, DUMPER_MAGIC, "done 1;"},
        {1, 0, CHECKPOINT_LAZY, DUMPER_MAGIC_INCOMPLETE, "done 0;"},
        {1, -3, CHECKPOINT_LAZY, DUMPER_MAGIC_INCOMPLETE, "done -3;"},
        {-2, 1, CHECKPOINT_IO_ERROR, DUMPER_MAGIC_INCOMPLETE, "abort;abort;"},
    };
    int32_t lazy = CHECKPOINT_LAZY;
    int32_t second;
    Add("a", &lazy);
    Add("b", &second);
    for (const auto& row : cases) {
        // The pointer difference is the index of the row, which a failure then shows.
        SCOPED_TRACE(&row - cases);
        events.clear();
        // Group "b" was registered with the address of this variable, so the new answer needs no
        // new registration.
        second = row.second;
        EXPECT_EQ(Save(CHECKPOINT_OPERATION_SNAPSHOT).first, row.result);
        if (row.result == CHECKPOINT_LAZY) {
            // The foreground part is over, but the file may not pass for a whole one until the
            // background part reports.
            EXPECT_EQ(Magic(), DUMPER_MAGIC_IN_PROGRESS);
            Checkpoint_LazySaveDone(row.background);
        }
        EXPECT_EQ(Magic(), row.magic);
        EXPECT_EQ(events, row.events);
        // Holds after success and failure alike; the next row starts its own save.
        EXPECT_EQ(Checkpoint_GetDumper(nullptr), nullptr);
    }
}

TEST_F(Checkpoint, ItemsComeBack) {
    struct Values {
        bool flag;
        uint16_t narrow;
        uint64_t page;
        uint64_t pages[2];
        std::optional<std::string> text;
        bool operator==(const Values&) const = default;
    } values;
    // One function serves both directions, as in the groups themselves. The single & calls all
    // five even after a failure, so one bad item doesn't keep the others from being moved.
    const auto move = [&](CheckpointState* state) {
        return Checkpoint_Bool(state, "flag", &values.flag) &
               Checkpoint_Uint16As32(state, {"narrow", 1u, 2}, &values.narrow) &
               Checkpoint_PPN(state, "page", &values.page) &
               Checkpoint_PageNumArray(state, "pages", values.pages) &
               Checkpoint_String(state, "text", &values.text);
    };
    // Values at the edges: the largest uint16_t, the largest page number that survives the 32-bit
    // form, one with its top bit set, which a signed conversion would spoil, and a text one byte
    // longer than a piece, which takes two reads.
    const Values saved = {
        true, 0xFFFF, 0xFFFFFFFF, {1, 0x80000000}, std::string((1 << 20) + 1, 'x')};
    TestCheckpoint checkpoint;
    for (const bool narrow : {false, true}) {
        cptUse32 = narrow;
        values = saved;
        ASSERT_TRUE(checkpoint.Save(move));
        // A 16-bit value that takes 4 bytes, whatever cptUse32 says.
        EXPECT_EQ(checkpoint.Bytes({"narrow", 1, 2}).size(), 4u);
        // Three page numbers in the two items: 3 * 4 = 12 bytes when narrow, 3 * 8 = 24 otherwise.
        EXPECT_EQ(checkpoint.Bytes("page").size() + checkpoint.Bytes("pages").size(),
                  narrow ? 12u : 24u);
        // Neither 0 nor 1, yet it has to come back as true.
        checkpoint.Set("flag", uint8_t{2});
        // Emptied, so that the comparison can't succeed with what was there before the restore.
        values = {};
        EXPECT_TRUE(checkpoint.Restore(move));
        EXPECT_TRUE(values == saved);
    }

    // The byte 0xFF occurs nowhere in UTF-8. `values` still holds the long text of the last round,
    // so the empty result shows that a failed restore drops it.
    checkpoint.Bytes("text") = {0xFF};
    EXPECT_FALSE(checkpoint.Restore(move));
    EXPECT_EQ(values.text, std::nullopt);
    EXPECT_EQ(Msg_TakeList().messages.front().id, "msg.checkpoint.string.encoding");
    // One MiB above the limit for texts, so it is refused by its length before any of it is read.
    checkpoint.Bytes("text").assign(17 << 20, 'x');  // a few KB in a compressed file
    EXPECT_FALSE(checkpoint.Restore(move));
    EXPECT_EQ(Msg_TakeList().messages.front().id, "msg.checkpoint.string.length");
    checkpoint.Cut(1);
    EXPECT_EQ(checkpoint.Restore(move), CHECKPOINT_IO_ERROR);
}

TEST_F(Checkpoint, FindsTheSuspendFileWhereItPutsIt) {
    const std::string directory = *ConfigDB_GetConfigDir();
    // The name is worked out anew here, so that a change to it is noticed: files suspended earlier
    // would no longer be found. The sum wraps at 32 bits. For the directory "/" it is 5381 * 33 +
    // 47 = 177620, which gives "vm-0002b5d4.vmss".
    uint32_t hash = 5381;
    for (const char byte : directory) {
        hash = hash * 33 + static_cast<uint32_t>(byte);
    }
    const std::string name = Str_AsprintfOrPanic("vm-%08x.vmss", hash);
    const std::string elsewhere = directory + "/states";
    std::filesystem::create_directory(elsewhere);
    // Without settings the file lies beside the configuration. An existing workingDir wins over
    // suspend.directory, and an absent one is passed over.
    const struct {
        std::string settings;
        std::string directory;
    } cases[] = {
        {"", "."},
        {"suspend.directory = " + elsewhere + "\n", elsewhere},
        {"suspend.directory = " + elsewhere + "\nworkingDir = " + directory + "\n", directory},
        {"suspend.directory = " + elsewhere + "\nworkingDir = /absent\n", elsewhere},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.settings);
        Configure(row.settings);
        EXPECT_EQ(Checkpoint_SuspendFileName(), row.directory + "/" + name);
        // An absolute right side replaces the left one, so `directory` matters for the "." row
        // alone.
        const std::string path = std::filesystem::path(directory) / row.directory / name;
        // The temporary stream closes at the end of the statement, so the byte is in the file
        // before the state is recorded.
        std::ofstream(path).put('x');
        ASSERT_FALSE(CheckpointRecordVMState(path, false).Failed());
        // Compares the files and not the paths, which may be spelt differently, as with the "." in
        // the first row.
        EXPECT_TRUE(File_IsSameFile(Checkpoint_FindVMStateFile()->path, path));
        EXPECT_FALSE(Checkpoint_FindVMStateFile()->readOnly);
        // Both are needed before the next row: one removes the file, the other the record of it.
        EXPECT_TRUE(Checkpoint_DeleteState(path) && Checkpoint_ClearVMState());
        EXPECT_FALSE(Checkpoint_FindVMStateFile().has_value());
    }
}

// A machine from elsewhere can name any file of its new user's as its state.
TEST_F(Checkpoint, UsesUpNoStateOfAnotherMachine) {
    const std::string directory = *ConfigDB_GetConfigDir();
    const std::string elsewhere = directory + "/elsewhere";
    std::filesystem::create_directory(elsewhere);
    for (const char* const name : {"/work.vmss", "/work.vmem"}) {
        std::ofstream(elsewhere + name) << "precious";
    }
    // The target is relative to the link's own directory, so the link leads to
    // elsewhere/work.vmss.
    std::filesystem::create_symlink("elsewhere/work.vmss", directory + "/link.vmss");
    // The link lies beside the configuration, but what counts is where it leads: both ways of
    // naming the file make it read-only.
    for (const char* const name : {"/elsewhere/work.vmss", "/link.vmss"}) {
        Configure("checkpoint.vmState = " + directory + name + "\n");
        EXPECT_TRUE(Checkpoint_FindVMStateFile()->readOnly) << name;
    }
    // Success here doesn't mean that the file is gone: a state in another directory is left alone.
    // Of the link, the link itself goes and its target stays.
    EXPECT_TRUE(Checkpoint_DeleteState(elsewhere + "/work.vmss"));
    EXPECT_TRUE(Checkpoint_DeleteState(directory + "/link.vmss"));
    EXPECT_FALSE(File_IsSymbolicLink(directory + "/link.vmss"));
    EXPECT_TRUE(File_Exists(elsewhere + "/work.vmss") && File_Exists(elsewhere + "/work.vmem"));

    // It may also be this one's, from the time when it had another name. A snapshot's is no news.
    for (const char* const owner : {"", "checkpoint.vmState.readOnly = TRUE\n"}) {
        Configure("checkpoint.vmState = " + elsewhere + "/work.vmss\n" + owner);
        EXPECT_TRUE(Checkpoint_ClearVMState());
        // Dropping the state posts one message, unless the setting already marks it as read-only.
        EXPECT_EQ(TakePosted().size(), *owner == '\0' ? 1 : 0);
    }
}

// With 16 MB of memory the save needs 24 MB in all, and one byte less is too little. The file
// old.vmem holds one byte, which counts as free for a save to old.vmss and makes up for the
// missing one. A free space of -1 passes as enough, and an absent directory is reported as such
// however much space there is.
TEST_F(Checkpoint, CountsTheFilesThatASaveReplacesAsFree) {
    const std::string directory = *ConfigDB_GetConfigDir();
    MainMem_SetSizeMB(16);
    std::ofstream(directory + "/old.vmem") << "1";
    const struct {
        const char* name;
        int64_t freeSpace;
        CheckpointSpace space;
    } cases[] = {
        {"/new.vmss", 24 << 20, CheckpointSpace::Enough},
        {"/new.vmss", (24 << 20) - 1, CheckpointSpace::Full},
        {"/old.vmss", (24 << 20) - 1, CheckpointSpace::Enough},
        {"/new.vmss", -1, CheckpointSpace::Enough},
        {"/absent/new.vmss", 24 << 20, CheckpointSpace::NoAccess},
    };
    for (const auto& row : cases) {
        freeSpace = row.freeSpace;
        EXPECT_EQ(Checkpoint_CheckSpace(directory + row.name, CheckpointExplain::Yes), row.space)
            << &row - cases;
        // Both refusals, for space and for access, leave two messages; a save that fits leaves
        // none.
        EXPECT_EQ(Msg_TakeList().messages.size(), row.space == CheckpointSpace::Enough ? 0u : 2u);
    }
}

// The requester hears exactly once, whichever step fails. The second row fails in growing the
// disk, which posts no message. The third reports no disk error, just that the stun failed.
TEST_F(Checkpoint, AnswersEveryRequestToExtendADisk) {
    const struct {
        const char* prefix;
        DiskLibError diskAllows;
        bool stunWorks;
        std::pair<DiskLibError, bool> result;
        std::vector<std::string> posted;
    } cases[] = {
        {"sata", DISKLIB_SUCCESS, true, {DISKLIB_SUCCESS, true}, {}},
        {"scsi", DISKLIB_SUCCESS, true, {DISKLIB_INVAL, true}, {}},
        {"sata",
         DISKLIB_SUCCESS,
         false,
         {DISKLIB_SUCCESS, false},
         {"msg.disk.hotextend.FailedStun"}},
        {"sata", DISKLIB_INVAL, true, {DISKLIB_INVAL, true}, {"msg.disk.hotextend.Failed"}},
        {"much too long",
         DISKLIB_SUCCESS,
         true,
         {DISKLIB_UNSUPPORTEDDEVICE, true},
         {"msg.disk.hotextend.invalid"}},
    };
    for (const auto& row : cases) {
        diskAllows = row.diskAllows;
        stunWorks = row.stunWorks;
        using Results = std::vector<std::pair<DiskLibError, bool>>;
        Results results;
        // Appends and doesn't overwrite, so that a second answer would show up in ElementsAre.
        const auto done = [](void* data, CheckpointHotExtendResult result) {
            static_cast<Results*>(data)->emplace_back(result.error, result.stunned);
        };
        // The name becomes the prefix and "0:1". "much too long" has 13 characters and so makes
        // 16, one above the limit.
        Checkpoint_HotExtendDisk(row.prefix, 0, 1, 1000, {}, done, &results);
        EXPECT_THAT(results, ElementsAre(row.result)) << &row - cases;
        EXPECT_EQ(TakePosted(), row.posted) << &row - cases;
    }
}

}  // namespace
