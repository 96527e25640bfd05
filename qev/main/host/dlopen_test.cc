// Which libraries the process agrees to load.
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>

#include "lib/misc/testing/testDirectory.h"
#include "lib/misc/testing/userNamespace.h"

namespace {

// Copies a real library once per case, gives the copy and its directory the case's owners and
// mode, then loads it by path. Root is needed because chown to another user is refused to others.
TEST(Dlopen, LoadsByPathOnlyWhatRootHasPutThere) {
    if (geteuid() != 0) {
        GTEST_SKIP() << "needs root's files";
    }
    void* known = dlopen("libz.so.1", RTLD_NOW);  // by name: from the system's directories
    ASSERT_NE(known, nullptr) << dlerror();
    Dl_info info;
    // dladdr names the file that holds crc32, so the copies are made from a library that is known
    // to load.
    ASSERT_NE(dladdr(dlsym(known, "crc32"), &info), 0);

    const TestDirectory directory;
    const struct {
        const char* what;
        unsigned directoryMode;
        uid_t directoryOwner;
        uid_t fileOwner;
        bool loads;
    } cases[] = {
        {"root's", 0755, 0, 0, true},
        {"writable by the group", 0775, 0, 0, true},
        {"writable by others", 0757, 0, 0, false},
        {"another user's directory", 0755, 65534, 0, false},
        {"another user's file", 0755, 0, 65534, false},
    };
    // Names the directories in the order of the cases: 0 is root's, 2 is the one with mode 0757.
    // The link at the end relies on this.
    int number = 0;
    for (const auto& [what, mode, directoryOwner, fileOwner, loads] : cases) {
        SCOPED_TRACE(what);
        const std::string place = directory.Path(std::to_string(number++));
        const std::string library = place + "/libcopy.so";
        std::filesystem::create_directory(place);
        std::filesystem::copy_file(std::filesystem::canonical(info.dli_fname), library);
        ASSERT_EQ(chown(library.c_str(), fileOwner, 0), 0);
        ASSERT_EQ(chown(place.c_str(), directoryOwner, 0), 0);
        std::filesystem::permissions(place, std::filesystem::perms(mode));

        void* loaded = dlopen(library.c_str(), RTLD_NOW);
        EXPECT_EQ(loaded != nullptr, loads);
        if (loaded != nullptr) {
            dlclose(loaded);
        } else {
            // The path in the message shows that the check denied the library, not that the linker
            // failed on it for another reason.
            EXPECT_THAT(dlerror(), testing::HasSubstr("/dev/null/dlopen/denied"));
        }
    }
    // A link is judged by what it leads to.
    std::filesystem::create_symlink(directory.Path("2/libcopy.so"), directory.Path("0/link.so"));
    // The link lies in directory 0, which passes, but resolves to directory 2, which others may
    // write.
    EXPECT_EQ(dlopen(directory.Path("0/link.so").c_str(), RTLD_NOW), nullptr);
}

// Everybody else's files have the same owner there.
TEST(Dlopen, LoadsTheSystemsLibrariesInAUserNamespace) {
    if (geteuid() != 0) {
        GTEST_SKIP() << "needs root to make another user's library";
    }
    void* known = dlopen("libz.so.1", RTLD_NOW);
    ASSERT_NE(known, nullptr) << dlerror();
    Dl_info info;
    ASSERT_NE(dladdr(dlsym(known, "crc32"), &info), 0);
    const std::string system = std::filesystem::canonical(info.dli_fname);
    const TestDirectory directory;
    const std::string others = directory.Path("libcopy.so");
    std::filesystem::copy_file(system, others);
    std::filesystem::permissions(directory.Path(), std::filesystem::perms(0755));

    // access comes first to prove that the copy is readable in the namespace, so a null from the
    // last dlopen means a denial and not an unreachable file.
    const std::optional<bool> isRight = UserNamespace_Run([&](uid_t) {
        return access(others.c_str(), R_OK) == 0 && dlopen(system.c_str(), RTLD_NOW) != nullptr &&
               dlopen(others.c_str(), RTLD_NOW) == nullptr;
    });
    if (!isRight) {
        GTEST_SKIP() << "this host permits no user namespaces";
    }
    EXPECT_TRUE(*isRight);
}

}  // namespace
