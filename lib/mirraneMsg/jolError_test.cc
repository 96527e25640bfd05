// The table of automation errors, and the translations into it.
#include <gtest/gtest.h>

#include "lib/mirraneMsg/jolTranslate.h"

namespace {

TEST(JolError, TheFirstRowOfTheLowBitsAnswers) {
    const std::pair<uint64_t, const char*> cases[] = {{25, "JOL_E_OBJECT_NOT_FOUND"},
                                                      {25000, "JOL_E_REG_INCORRECT_VALUE_TYPE"},
                                                      {65536, "JOL_OK"},
                                                      {16044, "JOL_E_FAIL"}};
    for (const auto& [code, name] : cases) {
        EXPECT_STREQ(Jol_GetErrorName(JolError{code}), name);
    }
    EXPECT_STREQ(DiskLib_Err2String(DiskLib_MakeErrorFromPlugin(3)),
                 "One of the parameters was invalid");
    EXPECT_EQ(Jol_GetLocalizedErrorText(JOL_E_REG_KEY_INVALID), "JOL_E_REG_KEY_INVALID");
    EXPECT_EQ(Jol_PowerOptionsToString(0x603),
              "RUN_SCRIPTS | DONT_RUN_SCRIPTS | LAUNCH_SEPARATE_GUI | LAUNCH_GUI");
    EXPECT_EQ(Jol_PowerOptionsToString(0x400), "");
}

TEST(JolError, DiskErrorsAreTranslatedByWhatLiesUnderThem) {
    const std::pair<DiskLibError, uint64_t> cases[] = {
        {DISKLIB_NEEDSREPAIR, 16006},
        {DISKLIB_DIGEST, 1},
        {DISKLIB_IOMGR, 1},
        {DiskLib_MakeErrorFromAIOMgr(AIOMGR_END_OF_FILE), 14005},
        {DiskLib_MakeErrorFromFileIO(FIO_LOCK_FAILED), 15},
        {DiskLib_MakeErrorFromErrno(EROFS), 7},
        {DiskLib_MakeError(DISKLIB_THIRDPARTY, V2I_NOT_IMPLEMENTED), 16044},
        {DiskLib_MakeError(DISKLIB_SNAPSHOT, DISKLIB_SNAPSHOT_TOOMANY_SNAPSHOTS), 13019},
    };
    for (const auto& [error, code] : cases) {
        EXPECT_EQ(Jol_TranslateDiskLibError(error), code) << error;
    }
    EXPECT_EQ(Jol_TranslateSnapshotError(5, DISKLIB_DIGEST), JOL_E_SNAPSHOT_DISKLIB);
    EXPECT_EQ(Jol_TranslateVmdbError(-63), JOL_E_VMDB);
    EXPECT_EQ(Jol_TranslateVmdbError(-57), JOL_E_FAIL);
}

TEST(JolError, MessagesAreKnownByTheirText) {
    std::string file;
    EXPECT_EQ(
        Jol_TranslateMsgPostError("Disk '' at 'a.vuvu'. Reason: Failed to lock the file", &file),
        JOL_E_FILE_ALREADY_LOCKED);
    EXPECT_EQ(file, "a.vuvu");
    EXPECT_EQ(Jol_TranslateMsgPostError("Busy", nullptr), std::nullopt);
}

}  // namespace
