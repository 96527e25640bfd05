/*
 * Runs the Posix_ wrappers on the real host and checks their results, the errno they leave and the
 * files that remain. Tests that need files make a TestDirectory of their own; others work on the
 * environment, a forked child or the host's user database, where root must have the number 0.
 * Groups come from the getgrnam_r defined here. It has to stay outside the anonymous namespaces,
 * since only with external linkage can it stand in for the C library's.
 */
#include "lib/misc/posix.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "lib/misc/testing/testDirectory.h"

namespace {

TEST(Posix, RefusesNamesThatTheHostCantHave) {
    TestDirectory directory;
    // The first five aren't valid UTF-8. The last has a NUL inside and needs the explicit length
    // 3: as a plain literal it would end after the "a".
    const std::string names[] = {
        "\x80", "a\xC3", "\xC0\xAF", "\xED\xA0\x80", "\xF4\x90\x80\x80", std::string("a\0b", 3),
    };
    for (const std::string& name : names) {
        SCOPED_TRACE(testing::PrintToString(name));
        const std::string path = directory.Path(name);
        // Cleared so that the EINVAL can't be left over from an earlier call.
        errno = 0;
        EXPECT_EQ(Posix_Open(path, O_CREAT | O_RDWR, 0600), -1);
        EXPECT_EQ(errno, EINVAL);
        errno = 0;
        EXPECT_EQ(Posix_Rename(directory.Path(), path), -1);
        EXPECT_EQ(errno, EINVAL);
        // An exec that went through would replace the test program by /bin/true, whose exit status
        // 0 would pass for a successful run.
        EXPECT_EQ(Posix_Execv("/bin/true", {"true", name}), -1);
    }
    EXPECT_TRUE(std::filesystem::is_empty(directory.Path()));
}

TEST(Posix, KeepsErrnoOnSuccessAndTheHostsOnFailure) {
    TestDirectory directory;
    const std::string path = directory.Path("gr\xC3\xBC\xC3\x9F");
    struct stat status;
    // None of the calls up to the check is expected to set this value, so it survives only if they
    // leave errno alone when they succeed.
    errno = EXDEV;
    const int fd = Posix_Creat(path, 0640);
    ASSERT_GE(fd, 0);
    close(fd);
    EXPECT_EQ(Posix_Stat(path, &status), 0);
    EXPECT_EQ(Posix_Access(path, R_OK), 0);
    EXPECT_EQ(errno, EXDEV);
    // Asks past the wrappers whether the name reached the host byte for byte.
    EXPECT_TRUE(std::filesystem::exists(path));
    EXPECT_EQ(Posix_Stat(path + "x", &status), -1);
    EXPECT_EQ(errno, ENOENT);
}

TEST(Posix, ReadsLinksOfAnyLength) {
    TestDirectory directory;
    const std::string link = directory.Path("link");
    // readlink cuts off a target that doesn't fit and reports no error. Lengths around 2048 and up
    // to 4095, the longest that Linux takes, show that nothing is lost.
    for (size_t length : {1, 2047, 2048, 3072, 4095}) {
        const std::string target(length, 'x');
        ASSERT_EQ(Posix_Symlink(target, link), 0);
        EXPECT_EQ(Posix_ReadLink(link), target) << length;
        // The next round makes a link of the same name, which would fail with EEXIST.
        ASSERT_EQ(Posix_Unlink(link), 0);
    }
    errno = 0;
    EXPECT_EQ(Posix_ReadLink(directory.Path()), std::nullopt);
    EXPECT_EQ(errno, EINVAL);
}

TEST(Posix, MkTempLeavesNothingBehind) {
    TestDirectory directory;
    const auto name = Posix_MkTemp(directory.Path("aXXXXXX"));
    ASSERT_TRUE(name);
    EXPECT_TRUE(name->starts_with(directory.Path("a")));
    EXPECT_NE(*name, directory.Path("aXXXXXX"));
    EXPECT_TRUE(std::filesystem::is_empty(directory.Path()));
}

TEST(Posix, ValuesOfTheEnvironmentOutliveChanges) {
    ASSERT_EQ(Posix_Setenv("QEV_TEST", "first", true), 0);
    const char* first = Posix_Getenv("QEV_TEST");
    // Compares addresses, not texts: an unchanged value is handed out from the same place.
    EXPECT_EQ(Posix_Getenv("QEV_TEST"), first);
    for (const char* value : {"second", "third", "fourth"}) {
        ASSERT_EQ(Posix_Setenv("QEV_TEST", value, true), 0);
        EXPECT_STREQ(Posix_Getenv("QEV_TEST"), value);
    }
    // The old pointer still shows its old text after three replacements.
    EXPECT_STREQ(first, "first");
    ASSERT_EQ(Posix_Unsetenv("QEV_TEST"), 0);
    EXPECT_EQ(Posix_Getenv("QEV_TEST"), nullptr);
}

TEST(Posix, RunsPrograms) {
    const pid_t child = fork();
    if (child == 0) {
        // The first "sh" is looked up in PATH and the second is argv[0]. Behind the script, "sh"
        // becomes $0 and "7" becomes $1, so the shell exits with 7.
        Posix_Execlp("sh", "sh", "-c", "exit $1", "sh", "7", nullptr);
        // Reached only when the exec failed. _exit keeps the child from running the test program's
        // exit handlers, and 1 differs from the expected 7.
        _exit(1);
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(WEXITSTATUS(status), 7);
}

TEST(Posix, FindsUsers) {
    const struct passwd* root = Posix_Getpwnam("root");
    ASSERT_NE(root, nullptr);
    EXPECT_EQ(root->pw_uid, 0u);
    // Copied because the next lookup may overwrite the entry.
    const std::string home = root->pw_dir;
    EXPECT_EQ(Posix_Getpwnam("no such user"), nullptr);

    struct passwd entry;
    struct passwd* found = nullptr;
    char buffer[1024];
    ASSERT_EQ(Posix_Getpwuid_r(0, &entry, buffer, sizeof buffer, &found), 0);
    EXPECT_EQ(found, &entry);
    EXPECT_STREQ(entry.pw_name, "root");
    EXPECT_EQ(entry.pw_dir, home);
    // Eight bytes can't hold the texts of root's entry. The result must be null then, although the
    // call before had set it.
    EXPECT_EQ(Posix_Getpwnam_r("root", &entry, buffer, 8, &found), ERANGE);
    EXPECT_EQ(found, nullptr);
    // An unknown name is no error: the call returns 0, and only the null result tells.
    EXPECT_EQ(Posix_Getpwnam_r("no such user", &entry, buffer, sizeof buffer, &found), 0);
    EXPECT_EQ(found, nullptr);

    int users = 0;
    while (Posix_Getpwent() != nullptr) {
        users++;
    }
    Posix_Endpwent();
    EXPECT_GT(users, 0);
}

}  // namespace

// The group database of this test.
int getgrnam_r(const char* name, struct group* entry, char* buffer, size_t size,
               struct group** found) {
    // Name at 0, password at 6, members at 8 and 12. With the last NUL that makes 18 bytes, which
    // end before the member list at 32.
    static const char kTexts[] = "staff\0x\0ada\0b\xC3\xB6rk";
    static const size_t kMembers = 32;  // place of the member list in the buffer
    *found = nullptr;
    if (strcmp(name, "staff") != 0) {
        return 0;
    }
    // The list has two members and a null pointer: with pointers of 8 bytes, 32 + 3 * 8 = 56 bytes
    // are needed.
    if (size < kMembers + 3 * sizeof(char*)) {
        return ERANGE;
    }
    memcpy(buffer, kTexts, sizeof kTexts);
    auto** members = reinterpret_cast<char**>(buffer + kMembers);
    members[0] = buffer + 8;
    members[1] = buffer + 12;
    members[2] = nullptr;
    *entry = {.gr_name = buffer, .gr_passwd = buffer + 6, .gr_gid = 50, .gr_mem = members};
    *found = entry;
    return 0;
}

namespace {

TEST(Posix, FindsGroupsWithTheirMembers) {
    struct group entry;
    struct group* found = nullptr;
    // Exactly the 56 bytes that getgrnam_r above asks for, aligned because it stores pointers at
    // offset 32.
    alignas(char*) char buffer[56];
    ASSERT_EQ(Posix_Getgrnam_r("staff", &entry, buffer, sizeof buffer, &found), 0);
    ASSERT_EQ(found, &entry);
    // Both variants must give the same group. The casts give the list's elements one type, without
    // which the loop doesn't compile.
    for (const struct group* group : {static_cast<const struct group*>(found),
                                      static_cast<const struct group*>(Posix_Getgrnam("staff"))}) {
        ASSERT_NE(group, nullptr);
        EXPECT_STREQ(group->gr_name, "staff");
        EXPECT_STREQ(group->gr_passwd, "x");
        EXPECT_EQ(group->gr_gid, 50u);
        EXPECT_STREQ(group->gr_mem[0], "ada");
        EXPECT_STREQ(group->gr_mem[1], "b\xC3\xB6rk");
        EXPECT_EQ(group->gr_mem[2], nullptr);
    }
    EXPECT_EQ(Posix_Getgrnam("nobody's"), nullptr);
}

TEST(Posix, ReadsMountTables) {
    TestDirectory directory;
    // Makes a line far longer than a usual fixed buffer of 4096 bytes.
    const std::string options(10'000, 'o');
    // The temporary stream is closed at the end of the statement, so the text is in the file
    // before the table is opened. In such tables \040 stands for a space.
    std::ofstream(directory.Path("mtab"))
        << "/dev/sda1 /a\\040b ext4 rw,noatime 1 2\noverlay / overlay " << options << " 0 0\n";
    FILE* table = Posix_Setmntent(directory.Path("mtab"), "r");
    ASSERT_NE(table, nullptr);
    const struct mntent* entry = Posix_Getmntent(table);
    ASSERT_NE(entry, nullptr);
    EXPECT_STREQ(entry->mnt_fsname, "/dev/sda1");
    EXPECT_STREQ(entry->mnt_dir, "/a b");
    EXPECT_EQ(entry->mnt_freq, 1);
    EXPECT_EQ(entry->mnt_passno, 2);
    // May reuse the memory of the first entry, whose fields are therefore checked before.
    entry = Posix_Getmntent(table);
    ASSERT_NE(entry, nullptr);
    EXPECT_EQ(entry->mnt_opts, options);
    EXPECT_EQ(Posix_Getmntent(table), nullptr);
    endmntent(table);
}

TEST(Posix, UnknowableUsersAreInTheirBaseGroup) {
    gid_t groups[4] = {};
    int count = 4;
    // The count goes in as the room in the array and comes out as the number of groups. A name
    // that isn't valid UTF-8 still yields the base group, here 12.
    EXPECT_EQ(Posix_GetGroupList("\xFF", 12, groups, &count), 1);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(groups[0], 12u);
    // Without room even for the base group the call fails.
    count = 0;
    EXPECT_EQ(Posix_GetGroupList("\xFF", 12, groups, &count), -1);
    EXPECT_EQ(errno, EINVAL);
}

}  // namespace
