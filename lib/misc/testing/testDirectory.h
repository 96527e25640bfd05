// A directory for one test, removed with all it holds.
#pragma once

#include <stdlib.h>

#include <filesystem>
#include <string>

class TestDirectory {
  public:
    TestDirectory() : TestDirectory(std::filesystem::temp_directory_path()) {}
    explicit TestDirectory(const std::filesystem::path& parent) {
        std::string path = parent / "qevtest.XXXXXX";
        path_ = mkdtemp(path.data());
    }
    ~TestDirectory() {
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }
    TestDirectory(const TestDirectory&) = delete;
    TestDirectory& operator=(const TestDirectory&) = delete;

    const std::string& Path() const { return path_; }
    std::string Path(const std::string& name) const { return path_ + "/" + name; }

  private:
    std::string path_;
};
