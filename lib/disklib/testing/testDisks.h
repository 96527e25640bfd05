// For tests of whole disks: a started library, a directory, and disks with known contents.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "lib/disklib/create/diskCreate.h"
#include "lib/misc/testing/testDirectory.h"

using TestDisk = std::unique_ptr<DiskLibHandle>;
using DiskImage = std::vector<uint8_t>;  // what a disk should hold

inline constexpr uint32_t kReadWrite = OPEN_LOCK | OPEN_PARENT | OPEN_NO_RETRY;
inline constexpr uint32_t kReadOnly = kReadWrite | OPEN_RDONLY;

class DiskTest : public testing::Test {
  protected:
    static constexpr uint64_t kCapacity = 2048;  // 16 grains

    // `parent` is where the directory is made.
    explicit DiskTest(const std::filesystem::path& parent = std::filesystem::temp_directory_path());
    ~DiskTest() override;

    std::string Path(const std::string& name) const { return directory_.Path(name); }

    // These expect to succeed, and use `ring_`. A disk is encrypted when that has a key.
    void Create(const std::string& name, const DiskLibLayout& layout,
                uint64_t capacity = kCapacity);
    void CreateChild(const std::string& parent, const std::string& name);
    TestDisk Open(const std::string& name, uint32_t flags = kReadWrite);
    // Writes runs of random bytes and of zeros, the same for the same seed, to both.
    void Scribble(DiskLibHandle* disk, DiskImage* image, uint32_t seed, int writes = 8);
    void Scribble(const std::string& name, DiskImage* image, uint32_t seed, int writes = 8);

    DiskLibError OpenResult(const std::string& name, uint32_t flags = kReadWrite);
    // Whether the disk opens, after a repair that loses nothing, and holds exactly the image.
    testing::AssertionResult Holds(const std::string& name, const DiskImage& image);
    static testing::AssertionResult Holds(DiskLibHandle* disk, const DiskImage& image);

    void UseKey(const char* cipher = "AES-256");
    static KeySafeUserRing NewRing(const char* cipher = "AES-256");

    std::string ReadFile(const std::string& name) const;
    void WriteFile(const std::string& name, std::string_view bytes) const;
    // All files below the directory, and the same with their contents.
    std::set<std::string> Files() const;
    using Snapshot = std::map<std::string, std::string>;
    Snapshot TakeSnapshot() const;
    void Restore(const Snapshot& snapshot) const;

    // The output of a shell command that is run in the directory; "FAILED" ends it if it does.
    std::string Shell(const std::string& command) const;
    bool HasProgram(const std::string& name) const;

    const TestDirectory directory_;
    KeySafeUserRing ring_;
};
