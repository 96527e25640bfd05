/*
 * Checks how the undo modes of a machine's disks are classed and migrated, which files are saved
 * on the way, and which redo log is taken for a disk's own. The fixture's helper builds a
 * configuration with up to two disks, and each test puts real files beside it. The calls under
 * test then work on that dictionary and that directory, and the checks read both afterwards.
 * Undopoint_MigrateLegacy changes the dictionary it is given, so the order of calls on one
 * dictionary matters.
 */
#include "lib/undopoint/undopoint.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "lib/dict/dictionary.h"
#include "lib/disklib/testing/testDisks.h"

namespace {

using Legacy = UndopointLegacyMode;

class Undopoint : public DiskTest {
  protected:
    // An empty mode leaves that disk out altogether, so ("undoable", "") describes a machine with
    // ide0:0 alone. Both nodes name the same disk file.
    DictionaryPtr Config(int version, const std::string& first, const std::string& second) const {
        DictionaryPtr dict = Dictionary_Create();
        Dictionary_SetInt32(dict.get(), version, "config.version");
        Dictionary_SetBool(dict.get(), true, "scsi0.present");
        // The first element spells out std::pair because it alone fixes the element type of the
        // list; the second pair of braces is converted to it.
        for (const auto& [node, mode] : {std::pair{"ide0:0", first}, {"scsi0:1", second}}) {
            if (!mode.empty()) {
                Dictionary_SetBool(dict.get(), true, "%s.present", node);
                Dictionary_SetString(dict.get(), "disk.vuvu", "%s.fileName", node);
                Dictionary_SetString(dict.get(), mode.c_str(), "%s.mode", node);
            }
        }
        return dict;
    }
    // A missing entry reads as "", so the checks can't tell it from an empty one.
    static std::string Get(Dictionary* dict, const char* name) {
        return Dictionary_GetAsString(dict, name).value_or("");
    }
};

TEST_F(Undopoint, MigratesModes) {
    const struct {
        int version;
        const char* first;
        const char* second;
        Legacy legacy;
        bool migrated;
        const char* firstAfter;
        const char* secondAfter;
        bool recorded;
    } kCases[] = {
        {6, "", "", Legacy::NoDisks, true, "", "", false},
        {6, "nonpersistent", "nonpersistent", Legacy::NonPersistent, true, "undoable", "undoable",
         true},
        {6, "undoable", "append", Legacy::Undoable, true, "undoable", "undoable", true},
        {6, "persistent", "persistent", Legacy::Persistent, true, "persistent", "persistent",
         false},
        {6, "persistent", "nonPersistent", Legacy::Mixed, true, "independent-persistent",
         "independent-nonpersistent", false},
        {6, "undoable", "persistent", Legacy::Mixed, true, "undoable", "independent-persistent",
         true},
        {6, "persistent", "independent-persistent", Legacy::Invalid, true, "persistent",
         "independent-persistent", false},
        {6, "undoable", "independent-persistent", Legacy::Invalid, false, "undoable",
         "independent-persistent", false},
        {7, "persistent", "", Legacy::NotLegacy, false, "persistent", "", false},
    };
    // The rows show that "append" counts as undoable, that a mix turns persistent and
    // nonpersistent disks into independent ones, and that an invalid combination with an undoable
    // disk is refused with its modes unchanged.
    for (const auto& row : kCases) {
        SCOPED_TRACE(testing::Message() << row.version << " " << row.first << " " << row.second);
        Restore({});
        Create("disk.vuvu", DiskLibMonolithicSparse{});
        WriteFile("vm.cfg", "old");
        const DictionaryPtr dict = Config(row.version, row.first, row.second);
        // Has to come before the migration, which rewrites the modes: two "nonpersistent" disks
        // read "undoable" afterwards and would be classed differently.
        const auto info = Undopoint_Init(Path("vm.cfg"), dict.get());
        ASSERT_NE(info, nullptr);
        EXPECT_EQ(Undopoint_GetLegacyMode(*info), row.legacy);
        EXPECT_EQ(Undopoint_MigrateLegacy(Path("vm.cfg"), dict.get()), row.migrated);
        EXPECT_EQ(Get(dict.get(), "ide0:0.mode"), row.firstAfter);
        EXPECT_EQ(Get(dict.get(), "scsi0:1.mode"), row.secondAfter);
        // Nonpersistent and undoable disks both end as "undoable"; this entry is what still tells
        // the two apart.
        EXPECT_EQ(Get(dict.get(), "undopoint.action"),
                  row.legacy == Legacy::NonPersistent ? "autoRevert" : "");
        // The copy is expected exactly in the rows where migration succeeds and leaves an undoable
        // disk.
        EXPECT_EQ(Files().contains("vm.cfg.sav"), row.recorded);
    }
    // An unknown mode yields no info at all, unlike a bad combination of known modes, which is
    // classed as Invalid.
    EXPECT_EQ(Undopoint_Init(Path("vm.cfg"), Config(6, "odd", "").get()), nullptr);
}

// A machine may come from elsewhere, with links to its new user's files.
TEST_F(Undopoint, KeepsItsCopiesAndNotWhatLinksLeadTo) {
    Create("disk.vuvu", DiskLibMonolithicSparse{});
    for (const char* const name : {"vm.cfg", "nvram", "vm.png"}) {
        WriteFile(name, "old");
        // The link's target is relative, so it leads to "precious" in the same directory. Writing
        // through any of the three links would replace that file's text with "old".
        std::filesystem::create_symlink("precious", Path(std::string(name) + ".sav"));
    }
    WriteFile("precious", "precious");
    EXPECT_TRUE(Undopoint_MigrateLegacy(Path("vm.cfg"), Config(6, "undoable", "").get()));
    EXPECT_EQ(ReadFile("precious"), "precious");
    EXPECT_EQ(ReadFile("vm.cfg.sav") + ReadFile("nvram.sav") + ReadFile("vm.png.sav"), "oldoldold");
}

TEST_F(Undopoint, ReplacesNothingElsewhere) {
    Create("disk.vuvu", DiskLibMonolithicSparse{});
    std::filesystem::create_directory(Path("letters"));
    WriteFile("vm.cfg", "new");
    WriteFile("letters/one", "new");
    WriteFile("letters/one.sav", "precious");
    const DictionaryPtr dict = Config(6, "undoable", "");
    // Points the nvram entry into a subdirectory, where a file with the name of the copy already
    // exists. Migration must still succeed and leave that file as it is.
    Dictionary_SetString(dict.get(), "letters/one", "nvram");
    EXPECT_TRUE(Undopoint_MigrateLegacy(Path("vm.cfg"), dict.get()));
    EXPECT_EQ(ReadFile("letters/one.sav"), "precious");
}

// Only a redo log that was made on this disk is its own.
TEST_F(Undopoint, FindsTheRedoLog) {
    Create("disk.vuvu", DiskLibMonolithicSparse{});
    Create("other.vuvu", DiskLibMonolithicSparse{});
    DiskImage ignored;
    Scribble("other.vuvu", &ignored, 1);  // gives it a content id of its own
    // The name fits disk.vuvu but the parent is other.vuvu, so a search by name alone would take
    // this log.
    CreateChild("other.vuvu", "disk.vuvu.REDO_a");
    const DictionaryPtr dict = Config(7, "undoable", "");
    EXPECT_EQ(Undopoint_Init(Path("vm.cfg"), dict.get())->disks.at(0).redoPath, "");
    CreateChild("disk.vuvu", "disk.vuvu.REDO_b");
    // Both logs are there now, and the one with the right parent must win although the other sorts
    // first.
    EXPECT_EQ(Undopoint_Init(Path("vm.cfg"), dict.get())->disks.at(0).redoPath,
              Path("disk.vuvu.REDO_b"));
}

}  // namespace
