// Shared folders in a Linux guest: a tree there and back, and requests at random while the host's
// links and directories change.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <random>

#include "lib/hgfsServer/testing/restlessShare.h"
#include "lib/misc/memUtil.h"
#include "monitor/boot/testing/linuxGuest.h"

namespace {

namespace fs = std::filesystem;

class LinuxFolders : public testing::Test {
  protected:
    void SetUp() override { SKIP_WITHOUT_LINUX(); }

    static std::string Settings(const std::string& directory) {
        return LinuxGuest::kOnAHCI + LinuxGuest::kWithTools + R"(
vmci0.present = TRUE
isolation.tools.hgfs.disable = FALSE
sharedFolder.maxNum = 1
sharedFolder0.present = TRUE
sharedFolder0.enabled = TRUE
sharedFolder0.readAccess = TRUE
sharedFolder0.writeAccess = TRUE
sharedFolder0.guestName = Data
sharedFolder0.hostPath = )" +
               directory + "\n";
    }
    static bool Boot(LinuxGuest* guest) {
        if (!guest->Start({"-s", "monitor.virtual_exec=software"}) || !guest->AwaitShell()) {
            return false;
        }
        guest->Run("mkdir /tmp/t && mount -t iso9660 /dev/sr0 /tmp/t && cp /tmp/t/guestTools /bin");
        return true;
    }
};

// Files of all sizes and with awkward names, some executable, some links.
void MakeTree(const fs::path& root, int files) {
    constexpr const char* kNames[] = {"plain", "with space", "Stra\u00DFe", "-r",
                                      "a\\b",  "per%cent",   "new\nline",   ".hidden"};
    constexpr size_t kSizes[] = {0, 1, 100, 4096, 61'440, 61'441, 200'000};
    std::minstd_rand random(1);
    for (int i = 0; i < files; ++i) {
        const fs::path directory = root / std::to_string(i / 1000) / std::to_string(i / 100 % 10);
        fs::create_directories(directory);
        const fs::path file = directory / (kNames[i % 8] + std::to_string(i));
        if (i % 50 == 7) {
            fs::create_symlink("../" + std::to_string(i), file);
            continue;
        }
        std::string text(i % 40 == 0 ? kSizes[i / 40 % std::size(kSizes)] : random() % 300, '\0');
        std::ranges::generate(text, [&] { return static_cast<char>(random()); });
        std::ofstream(file) << text;
        if (i % 10 == 0) {
            fs::permissions(file, fs::perms(0755));
        }
    }
}

TEST_F(LinuxFolders, ATreeComesBackTheSame) {
    const TestDirectory share;
    MakeTree(share.Path("tree"), 10'000);
    LinuxGuest guest(Settings(share.Path()));
    ASSERT_TRUE(Boot(&guest));
    for (const std::string channel : {"rpc", "vmci"}) {
        EXPECT_EQ(guest.Run("guestTools hgfs get " + channel +
                            " Data/tree /tmp/tree >/tmp/count && cat /tmp/count"),
                  "9800 files\n");
        EXPECT_EQ(guest.Run("guestTools hgfs put " + channel + " /tmp/tree Data/" + channel +
                            " >/dev/null && rm -r /tmp/tree"),
                  "");
        EXPECT_EQ(RunOnHost("cd " + share.Path() + " && diff -r --no-dereference tree " + channel),
                  "");
        EXPECT_EQ(RunOnHost("cd " + share.Path() + "; for tree in tree " + channel +
                            "; do (cd $tree; find . ! -type l -printf '%p %m\\n' | sort | md5sum); "
                            "done | uniq | wc -l"),
                  "1\n");
    }
    guest.PowerOff();
}

// Loaded into the machine's process. While there is a file "hanging.held" beside the file
// "hanging", the latter's size doesn't change, and whoever wants that waits and makes a file
// "hanging.wanted".
constexpr char kHangingCalls[] = R"(
#define _GNU_SOURCE
#include <dlfcn.h>
#include <fcntl.h>
#include <stdio.h>
#include <string.h>
#include <unistd.h>
static void Await(const char *link) {
    char path[4096] = "", held[4200], wanted[4200];
    if (readlink(link, path, sizeof path - 1) <= 0) return;
    const char *name = strrchr(path, '/');
    if (name == NULL || strcmp(name, "/hanging") != 0) return;
    snprintf(held, sizeof held, "%s.held", path);
    snprintf(wanted, sizeof wanted, "%s.wanted", path);
    if (access(held, F_OK) == 0) close(open(wanted, O_CREAT | O_WRONLY, 0600));
    while (access(held, F_OK) == 0) usleep(10000);
}
int truncate64(const char *path, off64_t size) {
    Await(path);
    return ((int (*)(const char *, off64_t))dlsym(RTLD_NEXT, "truncate64"))(path, size);
}
int ftruncate64(int fd, off64_t size) {
    char link[32];
    snprintf(link, sizeof link, "/proc/self/fd/%d", fd);
    Await(link);
    return ((int (*)(int, off64_t))dlsym(RTLD_NEXT, "ftruncate64"))(fd, size);
}
)";

// The machine goes on while the host's file system doesn't answer; only the guest's processor
// waits, and a snapshot not even for that.
TEST_F(LinuxFolders, AFileThatHangsHoldsUpNobodyElse) {
    for (const std::string& obstacle :
         {RealMachine::GetClientObstacle(), RealMachine::GetPreloadObstacle()}) {
        if (!obstacle.empty()) {
            GTEST_SKIP() << obstacle;
        }
    }
    const TestDirectory share;
    const std::string path = share.Path("hanging");
    std::ofstream(path) << "text";
    LinuxGuest guest(Settings(share.Path()));
    ASSERT_TRUE(guest.Preload(kHangingCalls) && Boot(&guest));
    for (const std::string channel : {"rpc", "vmci"}) {
        std::ofstream(path + ".held").put('1');
        guest.Run("(sleep 1; guestTools hgfs resize " + channel +
                  " Data/hanging 9; echo done >/tmp/" + channel + ") >/dev/null 2>&1 &");
        while (!fs::exists(path + ".wanted")) {
            Util_SleepUsec(10'000);
        }
        EXPECT_THAT(guest.Ask("HGFS"), testing::Optional(testing::HasSubstr("Data")));
        // A shrink isn't worth the guest's request, which counts as hanging after a second.
        Util_SleepUsec(1'100'000);
        const size_t before = guest.Log().size();
        EXPECT_THAT(guest.Ask("Disk.Shrink 2>&1 || true"),
                    testing::Optional(testing::HasSubstr("Failed to start a disk shrink")));
        EXPECT_EQ(guest.Log().find("The host's files don't answer", before), std::string::npos);
        EXPECT_THAT(guest.Ask("Snapshot.Take saveDeviceState=true"), testing::Optional(testing::_));
        EXPECT_EQ(fs::file_size(path), 4u);
        fs::remove(path + ".wanted");
        fs::remove(path + ".held");
        guest.Run("until [ -e /tmp/" + channel + " ]; do sleep 0.1; done");
        for (int i = 0; i < 1000 && fs::file_size(path) == 4; ++i) {
            Util_SleepUsec(10'000);
        }
        EXPECT_EQ(fs::file_size(path), 9u);
        fs::resize_file(path, 4);
    }
    guest.PowerOff();
}

TEST_F(LinuxFolders, RandomRequestsStayInside) {
    const RestlessShare share;
    LinuxGuest guest(Settings(share.Path()));
    ASSERT_TRUE(Boot(&guest));
    std::string names;
    for (const std::string& name : RestlessShare::kNames) {
        names += " " + name;
    }
    for (const std::string channel : {"rpc", "vmci"}) {
        EXPECT_THAT(guest.Run("guestTools hgfs noise " + channel + " 100000 1 " +
                              RestlessShare::kSecret + names),
                    testing::MatchesRegex("[0-9]{4,} succeeded\n0 found\n"));
    }
    guest.PowerOff();
}

}  // namespace
