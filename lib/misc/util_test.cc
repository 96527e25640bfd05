/*
 * Tests the host utilities, mostly by tables of cases that run through one loop. The program
 * defines getrlimit, setrlimit, setlocale, Posix_RealPath and Posix_Fopen itself, so the code
 * under test reaches these instead of the host's. What the first three answer is kept in static
 * variables, which a test sets before it calls the utility and may read afterwards. The other
 * tests work on the real environment, file system and process. Environment variables, the home
 * override, getopt's position and pending messages are shared by the whole process, so tests set,
 * reset or take them where they matter.
 */
#include "lib/misc/util.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <clocale>
#include <cstdarg>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "lib/misc/posix.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"

namespace {

// The stream reads the string's own buffer: the string must outlive it and stay unchanged until
// fclose.
FILE* OpenText(std::string* text) { return fmemopen(text->data(), text->size(), "r"); }

// Paths

TEST(Util, ExpandsPaths) {
    setenv("HOME", "/home/u", 1);
    setenv("QEV_X", "x/y", 1);
    // A PID in the environment would go before the process's own number and spoil the cases below.
    unsetenv("PID");
    const std::string pid = std::to_string(getpid());
    const struct {
        // A variable's name runs as far as it can: "$HOMEx" asks for HOMEx, which isn't set, while
        // the hyphen ends the name in "$QEV_X-". "$pid" shows that the case of the built-in names
        // doesn't matter. A "$" without a name and the form with braces stay as written.
        std::string text, expanded;
    } cases[] = {
        {"", ""},
        {"/plain/path", "/plain/path"},
        {"a~b", "a~b"},
        {"~", "/home/u"},
        {"~/vm/x.qev", "/home/u/vm/x.qev"},
        {"~root/x", std::string(Posix_Getpwnam("root")->pw_dir) + "/x"},
        {"~no such user/x", "~no such user/x"},
        {"$HOME/x", "/home/u/x"},
        {"$HOMEx", ""},
        {"a$QEV_X-$QEV_X", "ax/y-x/y"},
        {"$PID", pid},
        {"log-$pid.log", "log-" + pid + ".log"},
        {"$", "$"},
        {"price$", "price$"},
        {"${HOME}", "${HOME}"},
        {"~/$QEV_X", "/home/u/x/y"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Util_ExpandString(c.text), c.expanded) << c.text;
    }
    // Fifty variables are the most that one text may have; the 51st makes the result empty.
    std::string text;
    for (int i = 0; i < 50; i++) {
        text += "$QEV_X/";
    }
    EXPECT_TRUE(Util_ExpandString(text));
    EXPECT_EQ(Util_ExpandString(text + "$QEV_X"), std::nullopt);

    Util_SetHomeDirOverride("/other");
    EXPECT_EQ(Util_ExpandString("~/x"), "/other/x");
    // The override holds for the whole process, so it is taken back for the tests that follow.
    gHomeDirOverride = nullptr;
}

TEST(Util, DerivesFileNames) {
    const struct {
        // Only a dot in the last component starts an extension, so "dir.d/disk" gets one added. A
        // new base drops the old extension too: "other" alone gives "dir/other", not
        // "dir/other.img". A leading "./" vanishes from the result.
        const char *path, *base, *extension, *derived;
    } cases[] = {
        {"dir/disk.img", nullptr, "lck", "dir/disk.lck"},
        {"dir.d/disk", nullptr, "lck", "dir.d/disk.lck"},
        {"./disk.img", nullptr, "lck", "disk.lck"},
        {"/disk.img", nullptr, "lck", "/disk.lck"},
        {"dir/disk.img", "other", nullptr, "dir/other"},
        {"dir/disk.img", "other", "x", "dir/other.x"},
        {"dir/disk.img", "/x/y", nullptr, "/x/y"},
        {"disk.img", "other", "x", "other.x"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Util_DeriveFileName(c.path, c.base, c.extension), c.derived) << c.path;
    }
    EXPECT_EQ(Util_DeriveFileName("dir/disk.img", nullptr, nullptr), std::nullopt);
}

TEST(Util, EnsuresDirectories) {
    TestDirectory directory;
    setenv("QEV_TEST_DIR", directory.Path().c_str(), 1);
    EXPECT_TRUE(Util_EnsureDirectory("$QEV_TEST_DIR/new", 0700));
    // The second call finds the directory that the first one made and has to succeed as well.
    EXPECT_TRUE(Util_EnsureDirectory("$QEV_TEST_DIR/new", 0700));
    EXPECT_TRUE(std::filesystem::is_directory(directory.Path("new")));
    // Success leaves no message, which also means that the texts taken below come from the failing
    // calls alone.
    EXPECT_FALSE(Msg_HasPending());

    std::ofstream(directory.Path("file")) << "x";
    EXPECT_FALSE(Util_EnsureDirectory(directory.Path("file"), 0700));
    EXPECT_EQ(Msg_TakeText(),
              "The path \"" + directory.Path("file") + "\" exists, but it is not a directory.\n");
    // The parent "no" is missing, and only the last component would be created.
    EXPECT_FALSE(Util_EnsureDirectory(directory.Path("no/such"), 0700));
    EXPECT_EQ(Msg_TakeText(), "Cannot create directory \"" + directory.Path("no/such") +
                                  "\": No such file or directory.\n");
}

// Texts

TEST(Util, RecognizesAddresses) {
    const struct {
        const char* text;
        // An IPv4 address needs all four numbers, and a zone needs an address before it: "%eth0"
        // alone is neither kind.
        bool v4, v6;
    } cases[] = {
        {"1.2.3.4", true, false},      {"1.2.3", false, false}, {"::1", false, true},
        {"fe80::1%eth0", false, true}, {"%eth0", false, false}, {"host", false, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Util_IsIPv4Literal(c.text), c.v4) << c.text;
        EXPECT_EQ(Util_IsIPv6Literal(c.text), c.v6) << c.text;
        EXPECT_EQ(Util_IsIPLiteral(c.text), c.v4 || c.v6) << c.text;
    }
}

TEST(Util, ComparesVersions) {
    const struct {
        const char *a, *b;
        // Parts compare as numbers, so "2" comes before "10". A text without a number ranks level
        // with "1" and therefore below "1.0.1".
        int order;
    } cases[] = {
        {"1.2.10", "1.2.9", 1}, {"1.2", "1.2.0", 0}, {"1.2.3.4.5", "1.2.3.4.6", -1},
        {"2", "10", -1},        {"x", "1", 0},       {"x", "1.0.1", -1},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Util_CompareDotted(c.a, c.b), c.order) << c.a << " " << c.b;
        // Swapping the two sides must turn the sign and nothing else.
        EXPECT_EQ(Util_CompareDotted(c.b, c.a), -c.order) << c.b << " " << c.a;
    }
}

TEST(Util, DumpsWhatFits) {
    const unsigned char bytes[] = {0x0A, 0xBC, 0xFF};
    const struct {
        // Each byte takes three places: two digits and a blank, or the final null after the last.
        // Three bytes need 9; with 8 the third pair is left out whole, and with 2 not even one
        // pair fits.
        size_t size, length;
        const char* text;
        bool whole;
    } cases[] = {
        {9, 3, "0A BC FF", true}, {8, 3, "0A BC", false}, {3, 1, "0A", true},
        {2, 1, "", false},        {1, 0, "", true},
    };
    for (const auto& c : cases) {
        char buffer[16];
        memset(buffer, '#', sizeof buffer);
        EXPECT_EQ(Util_HexDumpToBuffer(buffer, c.size, bytes, c.length), c.whole) << c.size;
        EXPECT_STREQ(buffer, c.text) << c.size;
        // The byte just behind the given size still has its filling, so nothing was written past
        // the end.
        EXPECT_EQ(buffer[c.size], '#') << c.size;
    }
    // Even an empty dump needs one place for the final null, so size 0 fails without touching the
    // buffer.
    EXPECT_FALSE(Util_HexDumpToBuffer(nullptr, 0, bytes, 0));
}

TEST(Util, ReadsLinesOfAllKinds) {
    // Holds all three line ends. CR LF counts as one, so the empty line comes from the LF after
    // it, and "last" counts as a line without having an end.
    std::string text = "a\rb\nc\r\n\nlast";
    FILE* stream = OpenText(&text);
    std::string line;
    for (const char* expected : {"a", "b", "c", "", "last"}) {
        ASSERT_EQ(Util_ReadLine(stream, &line), UtilReadLine::Line);
        EXPECT_EQ(line, expected);
    }
    EXPECT_EQ(Util_ReadLine(stream, &line), UtilReadLine::End);
    fclose(stream);

    text = "abc\nabcd\n";
    stream = OpenText(&text);
    // With a maximum of 4, "abc" passes, while "abcd" reaches the maximum and is refused.
    EXPECT_EQ(Util_ReadLine(stream, &line, 4), UtilReadLine::Line);
    EXPECT_EQ(Util_ReadLine(stream, &line, 4), UtilReadLine::Error);
    EXPECT_EQ(errno, E2BIG);
    fclose(stream);

    stream = fopen("/", "r");  // a directory can't be read
    // Opening a directory for reading works and only the read fails, so this tells an error apart
    // from the end of the stream.
    EXPECT_EQ(Util_ReadLine(stream, &line), UtilReadLine::Error);
    EXPECT_EQ(errno, EISDIR);
    fclose(stream);
}

TEST(Util, ThinsOutRepetitions) {
    for (uint32_t count : {1, 99, 100, 200, 9'900, 10'000, 20'000, 1'000'000, 3'000'000}) {
        EXPECT_TRUE(Util_Throttle(count)) << count;
    }
    // Each is a multiple of a smaller step only: 10,100 of 100 where 10,000 is asked for, and
    // 1,010,000 of 10,000 where 1,000,000 is.
    for (uint32_t count : {101, 150, 10'100, 1'010'000}) {
        EXPECT_FALSE(Util_Throttle(count)) << count;
    }
}

// Backtraces

void Collect(void* data, const char* format, ...) {
    // Appending keeps the backtrace whole, however many calls it is printed with.
    va_list args;
    va_start(args, format);
    *static_cast<std::string*>(data) += Str_VasprintfOrPanic(format, args);
    va_end(args);
}

TEST(Util, BacktracesBeginWithTheCaller) {
    std::string text;
    Util_BacktraceWithFunc(7, Collect, &text);
    EXPECT_THAT(text, testing::StartsWith("Backtrace for bugNr=7\nBacktrace[0] "));
    EXPECT_THAT(text, testing::HasSubstr("\nSymBacktrace[1] "));
    // The caller is this test, which the loader knows by its program only.
    const size_t first = text.find("SymBacktrace[0]");
    // Cut to the line of frame 0, so that the program's name in a later frame can't satisfy the
    // check.
    EXPECT_THAT(text.substr(first, text.find('\n', first) - first),
                testing::HasSubstr("lib_misc_util_test"));

    uintptr_t frames[3] = {};
    // The stack is deeper than the array, so the walk ends when all three places are filled.
    EXPECT_EQ(
        Util_BacktraceToBuffer(reinterpret_cast<uintptr_t>(__builtin_frame_address(0)), frames),
        3u);
    EXPECT_NE(frames[2], 0u);
    // No frame lies at or above the highest address, so none is stored.
    EXPECT_EQ(Util_BacktraceToBuffer(UINTPTR_MAX, frames), 0u);
}

// The process

}  // namespace

// The descriptor limits of this test's host.
static struct rlimit fdLimit;
// The highest hard limit that setrlimit below grants beyond the present one; 0 grants no raise at
// all.
static rlim_t mostForRoot;
// Makes setrlimit fail whatever is asked for.
static bool refuse;
// Has the C library's name and signature, so the calls in the code under test are bound to it.
int getrlimit(__rlimit_resource_t, struct rlimit* limit) noexcept {
    *limit = fdLimit;
    return 0;
}
// Doesn't look at who is asking: a raise of the hard limit passes if `mostForRoot` covers it. With
// hard 4096 and `mostForRoot` 0, a request for 16,384 gives EPERM and one for 4096 succeeds.
int setrlimit(__rlimit_resource_t, const struct rlimit* limit) noexcept {
    if (refuse || limit->rlim_max > std::max(fdLimit.rlim_max, mostForRoot)) {
        errno = EPERM;
        return -1;
    }
    fdLimit = *limit;
    return 0;
}

namespace {

TEST(Util, RaisesTheDescriptorLimit) {
    const struct {
        const char* what;
        rlim_t soft, hard, forRoot;
        uint32_t wanted;
        // Beyond the hard limit both values end at the old hard one, 4096. As root both become
        // 16,384, because the hard limit is raised just as far as needed.
        rlim_t newSoft, newHard;
    } cases[] = {
        {"enough", 300, 400, 0, 200, 300, 400},
        {"unlimited", RLIM_INFINITY, RLIM_INFINITY, 0, 200, RLIM_INFINITY, RLIM_INFINITY},
        {"the usual number", 1024, 20'000, 0, 0, 16'384, 20'000},
        {"beyond the hard limit", 1024, 4096, 0, 16'384, 4096, 4096},
        {"beyond it, as root", 1024, 4096, 1 << 20, 16'384, 16'384, 16'384},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        fdLimit = {c.soft, c.hard};
        mostForRoot = c.forRoot;
        uint32_t current = 0;
        uint32_t wanted = c.wanted;
        EXPECT_EQ(Util_RaiseFdLimit(&current, &wanted), 0);
        // The limit is reported in 32 bits, so RLIM_INFINITY is expected as its lower half.
        EXPECT_EQ(current, static_cast<uint32_t>(c.soft));
        EXPECT_EQ(wanted, c.wanted != 0 ? c.wanted : 16'384);
        EXPECT_EQ(fdLimit.rlim_cur, c.newSoft);
        EXPECT_EQ(fdLimit.rlim_max, c.newHard);
    }
    fdLimit = {1024, 4096};
    // Now the last attempt, with the old hard limit, fails too, and only then does an error come
    // back. The null arguments stand for the usual number and for no report. `refuse` stays set
    // afterwards, so a test of limits added below has to clear it first.
    refuse = true;
    EXPECT_EQ(Util_RaiseFdLimit(nullptr, nullptr), EPERM);
}

TEST(Util, NamesProcesses) {
    // The kernel keeps 15 bytes of the program's name: "lib_misc_util_t".
    EXPECT_EQ(Util_GetProcessName(getpid()), std::string("lib_misc_util_test").substr(0, 15));
    // Linux gives out no process number this high, so there is no status file to open.
    EXPECT_EQ(Util_GetProcessName(INT_MAX), std::nullopt);
}

TEST(Util, ParsesOptions) {
    int flag = 0;
    // Covers the kinds of rows: with a letter, with a flag, and with a letter only. The value 300
    // is beyond the range of letters, so "raw" has just its long name. The empty row ends the
    // table.
    const UtilOption options[] = {
        {"all", no_argument, nullptr, 'a'},
        {"name", required_argument, nullptr, 'n'},
        {"raw", no_argument, &flag, 300},
        {nullptr, optional_argument, nullptr, 'o'},
        {},
    };
    char program[] = "x", a[] = "-a", name[] = "--name=y", raw[] = "--raw", o[] = "-oz",
         other[] = "other", missing[] = "-n";
    // Permuting may reorder these pointers, so the array is used for one pass only and `more`
    // serves the rest.
    char* arguments[] = {program, a, name, raw, o, other, missing, nullptr};
    const auto next = [&](UtilGetOptMode mode) {
        return Util_GetOpt(7, arguments, options, mode, true);
    };
    // 0 rather than 1 makes glibc's getopt start afresh and forget its position in the previous
    // arguments and its mode.
    optind = 0;
    EXPECT_EQ(next(UtilGetOptMode::Permute), 'a');
    EXPECT_EQ(next(UtilGetOptMode::Permute), 'n');
    EXPECT_STREQ(optarg, "y");
    // An option with a flag returns 0 and puts its value into the flag.
    EXPECT_EQ(next(UtilGetOptMode::Permute), 0);
    EXPECT_EQ(flag, 300);
    EXPECT_EQ(next(UtilGetOptMode::Permute), 'o');
    EXPECT_STREQ(optarg, "z");
    // "other" is passed over, and "-n" at the end lacks its argument, which quiet mode reports as
    // ':'.
    EXPECT_EQ(next(UtilGetOptMode::Permute), ':');
    EXPECT_EQ(next(UtilGetOptMode::Permute), -1);
    char* more[] = {program, other, a, nullptr};
    optind = 0;
    // "other" comes first, so the options end before "-a" is seen; in the mode below the same word
    // is returned as option 1.
    EXPECT_EQ(Util_GetOpt(3, more, options, UtilGetOptMode::StopAtFirst, true), -1);
    optind = 0;
    EXPECT_EQ(Util_GetOpt(3, more, options, UtilGetOptMode::InOrder, true), 1);
}

}  // namespace

// The locales of this test: the process has "C", its user the one below.
static std::string usersLocale;
// What the process has at the moment. Tests compare it with "C" to see that the utility has put it
// back.
static std::string currentLocale = "C";
char* setlocale(int, const char* locale) noexcept {
    // As with the C library, null only asks and the empty name selects the user's locale. The
    // category is ignored, and the result points into a string that the next change overwrites.
    if (locale != nullptr) {
        currentLocale = *locale == '\0' ? usersLocale : locale;
    }
    return currentLocale.data();
}

namespace {

TEST(Util, FindsTheLanguageOfMessages) {
    const struct {
        // Letter case doesn't matter, and a language alone is enough. An empty language is
        // expected both for a locale without a catalog and for no choice at all.
        const char *locale, *language;
    } cases[] = {
        {"de_CH.UTF-8", "de"}, {"DE_at", "de"},     {"ja", "ja"}, {"pt_BR.UTF-8", "pt_BR"},
        {"en_US.UTF-8", ""},   {"de_XX.UTF-8", ""}, {"C", ""},    {"POSIX", ""},
    };
    for (const auto& c : cases) {
        usersLocale = c.locale;
        EXPECT_EQ(Util_GetMessagesLanguage().value_or(""), c.language) << c.locale;
        EXPECT_EQ(currentLocale, "C");
    }
    usersLocale = "fr_CH.UTF-8";
    // Unlike the language of messages, this is the full name with its encoding.
    EXPECT_EQ(Util_GetNumericLocale(), "fr_CH.UTF-8");
}

TEST(Util, TellsErrorsInTheUsersLanguage) {
    // The locale for this text comes from newlocale, which reads the environment and not
    // `usersLocale`. The English text is expected where the environment selects no translation.
    EXPECT_EQ(Locale_Errno2LocalString(ENOENT), "No such file or directory");
}

}  // namespace

// A host with a rotating disk sda and a solid-state disk nvme0n1 below a logical volume.
std::optional<std::string> Posix_RealPath(const std::string& path) {
    // The partitions lie inside their disk's directory, as in sysfs, which lets the step up to the
    // parent be tested. Paths that aren't listed can't be resolved.
    static const std::pair<const char*, const char*> kLinks[] = {
        {"/dev/disk/by-id/dm-name-fast", "/dev/dm-0"},
        {"/sys/class/block/dm-0", "/sys/devices/virtual/block/dm-0"},
        {"/sys/class/block/sda1", "/sys/devices/pci/block/sda/sda1"},
        {"/sys/class/block/nvme0n1p2", "/sys/devices/pci/block/nvme0n1/nvme0n1p2"},
    };
    for (const auto& [link, target] : kLinks) {
        if (path == link) {
            return target;
        }
    }
    return std::nullopt;
}

FILE* Posix_Fopen(const std::string& path, const char* mode) {
    // Static, because the stream goes on using the buffer after this function has returned.
    static std::string zero = "0\n";
    static std::string one = "1\n";
    if (path == "/sys/devices/pci/block/sda/queue/rotational") {
        return fmemopen(one.data(), one.size(), mode);
    }
    if (path == "/sys/devices/pci/block/nvme0n1/queue/rotational" ||
        path == "/sys/devices/virtual/block/dm-0/queue/rotational") {
        return fmemopen(zero.data(), zero.size(), mode);
    }
    // Partitions end here, which sends the caller to the disk's directory. The caller logs errno
    // if that fails too.
    errno = ENOENT;
    return nullptr;
}

namespace {

TEST(Util, TellsSolidStateDisks) {
    // "sda1" has no queue, so the answer comes from "sda", which reports 1.
    EXPECT_FALSE(Util_IsPhysicalSSD("/dev/sda1"));
    EXPECT_TRUE(Util_IsPhysicalSSD("/dev/nvme0n1p2"));
    EXPECT_TRUE(Util_IsPhysicalSSD("nvme0n1p2"));
    EXPECT_TRUE(Util_IsPhysicalSSD("/dev/mapper/fast"));
    // This one fails at the volume's link below /dev/disk, "/dev/sdb" at the link in sysfs; both
    // count as not solid-state.
    EXPECT_FALSE(Util_IsPhysicalSSD("/dev/mapper/other"));
    EXPECT_FALSE(Util_IsPhysicalSSD("/dev/sdb"));
}

}  // namespace
