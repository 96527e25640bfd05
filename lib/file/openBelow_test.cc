// Paths inside and out of a directory, with the kernel's own call for them and without.
#include "lib/file/openBelow.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/syscall.h>

#include <cerrno>
#include <cstdarg>
#include <filesystem>

#include "lib/misc/testing/testDirectory.h"

namespace {

int refusal = 0;  // the errno of openat2

}  // namespace

// Takes the place of the C library's function in this program, so that File_OpenDirectoryBelow can
// meet a refused openat2 on any host. Other calls, and openat2 while `refusal` is 0, are passed
// on.
long syscall(long number, ...) {
    va_list list;
    va_start(list, number);
    // No system call takes more than six arguments, so passing on six fits any number.
    long arguments[6];
    for (long& argument : arguments) {
        argument = va_arg(list, long);
    }
    va_end(list);
    if (number == SYS_openat2 && refusal != 0) {
        errno = refusal;
        return -1;
    }
    // RTLD_NEXT skips this definition; calling syscall by name would recurse.
    static const auto real = reinterpret_cast<long (*)(long, ...)>(dlsym(RTLD_NEXT, "syscall"));
    return real(number, arguments[0], arguments[1], arguments[2], arguments[3], arguments[4],
                arguments[5]);
}

namespace {

namespace fs = std::filesystem;

TEST(OpenBelow, StaysBelow) {
    const TestDirectory directory;
    fs::create_directories(directory.Path("root/a/b"));
    fs::create_directories(directory.Path("outside"));
    // The target lies below the root, yet the cases expect ELOOP: links are refused wherever they
    // lead.
    fs::create_directory_symlink("a", directory.Path("root/link"));
    fs::create_directory_symlink("../outside", directory.Path("root/out"));
    const Descriptor root(open(directory.Path("root").c_str(), O_PATH | O_DIRECTORY));
    const struct {
        const char* path;
        const char* leadsTo;  // null: nowhere
        int error;
    } kCases[] = {
        {"", "root", 0},          {"a", "root/a", 0},          {"a/b", "root/a/b", 0},
        {"a//b/", "root/a/b", 0}, {"link", nullptr, ELOOP},    {"link/b", nullptr, ELOOP},
        {"out", nullptr, ELOOP},  {"..", nullptr, EXDEV},      {"../outside", nullptr, EXDEV},
        {"/", nullptr, EXDEV},    {"a/none", nullptr, ENOENT}, {"none/b", nullptr, ENOENT},
    };
    // 0 leaves openat2 to the kernel, the other two force the walk; each path must give the same
    // errno either way.
    for (const int error : {0, ENOSYS, EPERM}) {
        refusal = error;
        for (const auto& test : kCases) {
            SCOPED_TRACE(testing::Message() << error << ": " << test.path);
            const Descriptor opened = File_OpenDirectoryBelow(root.Get(), test.path);
            const int result = opened ? 0 : errno;
            EXPECT_EQ(result, test.error);
            if (opened && test.leadsTo != nullptr) {
                // The link in /proc names the directory that the descriptor really refers to.
                EXPECT_EQ(fs::read_symlink("/proc/self/fd/" + std::to_string(opened.Get())),
                          fs::canonical(directory.Path(test.leadsTo)));
            }
        }
    }
    // Later tests in the program would otherwise inherit the last EPERM.
    refusal = 0;
}

// As the kernel finds its way.
TEST(OpenBelow, WalksLikeTheKernel) {
    const TestDirectory directory;
    fs::create_directories(directory.Path("a/b"));
    fs::create_directory_symlink("b/..", directory.Path("a/self"));
    fs::create_directory_symlink(directory.Path("a"), directory.Path("a/b/up"));
    fs::create_symlink("loop", directory.Path("loop"));
    fs::create_symlink("a/new", directory.Path("dangling"));
    const Descriptor root(open(directory.Path().c_str(), O_PATH | O_DIRECTORY));
    const auto follow = [](int, const std::string&, FileWalkKind) { return 0; };
    // In the first path, self goes through b and back to a, b is entered, up starts again from "/"
    // and arrives at a, and the last b remains as the leaf. "loop" ends at its 41st link.
    const struct {
        std::string path;
        const char* leadsTo;
        int error;
    } kCases[] = {
        {"a/self/b/up/b", "a/b", 0},
        {directory.Path("a/b/up/"), "a", 0},
        {"a/b/..", "a", 0},
        {"dangling", "a/new", 0},
        {"loop", nullptr, ELOOP},
        {"a/none/b", nullptr, ENOENT},
        {"", "", 0},
    };
    for (const auto& test : kCases) {
        SCOPED_TRACE(test.path);
        FileWalkEnd end;
        EXPECT_EQ(File_WalkPath(root.Get(), test.path, follow, &end), test.error);
        if (test.error == 0) {
            const fs::path place =
                fs::read_symlink("/proc/self/fd/" + std::to_string(end.directory.Get()));
            // The leaf may be ".", which the lexical form removes, or missing like a/new, which
            // weakly_canonical accepts. Appending "" gives both sides a trailing slash, so that
            // they compare equal.
            EXPECT_EQ((place / end.leaf).lexically_normal() / "",
                      fs::weakly_canonical(directory.Path(test.leadsTo)) / "");
        }
    }
}

}  // namespace
