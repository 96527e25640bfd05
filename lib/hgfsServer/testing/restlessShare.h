// For tests: a shared directory in which the host keeps putting a link to another directory in the
// place of a file's own, and back. Whatever a guest asks meanwhile, it may not see or change what
// is outside.
#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include "lib/misc/descriptor.h"
#include "lib/misc/testing/testDirectory.h"

class RestlessShare {
  public:
    // Is in the name of a file outside and in the contents of all; no reply may have it.
    static constexpr char kSecret[] = "SECRET";
    // Of files to ask for, in a share that the guest knows as "Data".
    static inline const std::vector<std::string> kNames = {
        "Data",          "Data/dir", "Data/dir/file",  "Data/dir/below", "Data/dir/below/file",
        "Data/dir/link", "Data/new", "Data/../share2", "Data/away",
    };

    RestlessShare() {
        std::filesystem::create_directories(directory_.Path("share"));
        std::filesystem::create_directories(Outside() + "/below");
        for (const char* name : {"/file", "/SECRET", "/below/file"}) {
            std::ofstream(Outside() + name) << kSecret;
        }
        before_ = Describe();
        thread_ = std::thread([this] { Change(); });
    }
    // Fails the test when something outside has changed.
    ~RestlessShare() {
        stops_ = true;
        thread_.join();
        EXPECT_EQ(Describe(), before_);
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(directory_.Path()), {}), 2);
        EXPECT_GT(changes_, 100);
    }
    RestlessShare(const RestlessShare&) = delete;
    RestlessShare& operator=(const RestlessShare&) = delete;

    std::string Path() const { return directory_.Path("share"); }

  private:
    std::string Outside() const { return directory_.Path("share2"); }  // begins like the share

    std::string Describe() const {
        std::ostringstream text;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(Outside())) {
            struct stat status;
            EXPECT_EQ(lstat(entry.path().c_str(), &status), 0);
            text << entry.path() << " " << status.st_mode << " " << status.st_size << " "
                 << status.st_mtim.tv_sec << "." << status.st_mtim.tv_nsec << " "
                 << status.st_ctim.tv_sec << "." << status.st_ctim.tv_nsec << "\n";
        }
        return text.str();
    }

    // The guest can have put links here, too, which this must not follow.
    void Change() {
        const Descriptor share(open(Path().c_str(), O_PATH | O_DIRECTORY));
        const int root = share.Get();
        const auto openBelow = [&](const char* name) {
            return Descriptor(openat(root, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW));
        };
        for (; !stops_; ++changes_) {
            mkdirat(root, "dir", 0755);
            if (const Descriptor dir = openBelow("dir")) {
                mkdirat(dir.Get(), "below", 0755);
                Descriptor(openat(dir.Get(), "file", O_CREAT | O_WRONLY | O_NOFOLLOW, 0644));
            }
            renameat(root, "dir", root, "away");
            (void)!symlinkat("../share2", root, "dir");
            if (const Descriptor away = openBelow("away")) {
                (void)!symlinkat("../../share2/file", away.Get(), "link");
            }
            std::this_thread::sleep_for(std::chrono::microseconds(changes_ % 50));
            unlinkat(root, "dir", 0);
            renameat(root, "away", root, "dir");
        }
    }

    const TestDirectory directory_;
    std::string before_;
    std::atomic<bool> stops_ = false;
    std::atomic<int> changes_ = 0;
    std::thread thread_;
};
