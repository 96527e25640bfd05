// Names on a host whose local encoding isn't UTF-8.
#include "lib/misc/encoding/localText.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>

#include "lib/misc/posix.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

const bool kLatin1 = setenv("G_FILENAME_ENCODING", "ISO-8859-1", 1) == 0;

TEST(LocalText, FilesHaveLocalNames) {
    ASSERT_TRUE(kLatin1);
    TestDirectory directory;
    errno = EXDEV;
    const int fd = Posix_Creat(directory.Path("gr\xC3\xBC\xC3\x9F"), 0600);
    EXPECT_EQ(errno, EXDEV);
    ASSERT_GE(fd, 0);
    close(fd);
    EXPECT_TRUE(std::filesystem::exists(directory.Path("gr\xFC\xDF")));
    EXPECT_EQ(Posix_RealPath(directory.Path("gr\xC3\xBC\xC3\x9F")),
              std::filesystem::canonical(directory.Path()).string() + "/gr\xC3\xBC\xC3\x9F");

    for (const char* name : {"\xE6\x97\xA5", "\xFC", "\xC3"}) {  // not in Latin-1, not UTF-8
        errno = 0;
        EXPECT_EQ(Posix_Creat(directory.Path(name), 0600), -1);
        EXPECT_EQ(errno, EINVAL);
    }
}

TEST(LocalText, TheEnvironmentIsLocal) {
    ASSERT_EQ(Posix_Setenv("QEV_TEST", "\xC3\xBC", true), 0);
    EXPECT_STREQ(getenv("QEV_TEST"), "\xFC");
    EXPECT_STREQ(Posix_Getenv("QEV_TEST"), "\xC3\xBC");
}

TEST(LocalText, ListsConvertAsAWhole) {
    const LocalList list({"a", "\xC3\xBC"});
    ASSERT_TRUE(list);
    EXPECT_STREQ(list.Get()[1], "\xFC");
    EXPECT_EQ(list.Get()[2], nullptr);
    EXPECT_FALSE(LocalList({"a", "\xE6\x97\xA5"}));
}

}  // namespace
