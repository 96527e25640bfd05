// Numbered copies.
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <map>

#include "lib/file/file.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

class FileRotate : public testing::Test {
  protected:
    FileRotate() { std::filesystem::create_directory(directory_); }

    // Each file holds its name as it was made.
    void Make(const std::string& name) { std::ofstream(directory_ + name) << name; }
    std::map<std::string, std::string> Files() const {
        std::map<std::string, std::string> files;
        for (const auto& entry : std::filesystem::directory_iterator(directory_)) {
            std::ifstream(entry.path()) >> files[entry.path().filename()];
        }
        return files;
    }

    const TestDirectory top_;
    // Neither the dot nor the percent sign of a directory means anything.
    const std::string directory_ = top_.Path("v1.0%s/");
};

TEST_F(FileRotate, KeepsAsManyAsAsked) {
    using Files = std::map<std::string, std::string>;
    struct {
        const char* what;
        std::vector<const char*> before;
        const char* file;
        int keep;
        FileRotation rotation;
        Files after;
        const char* newName;  // null: none
    } const cases[] = {
        {"shifts copies and drops the oldest",
         {"run.log", "run-0.log", "run-1.log", "run-2.log"},
         "run.log",
         3,
         FileRotation::Shift,
         {{"run-0.log", "run.log"}, {"run-1.log", "run-0.log"}, {"run-2.log", "run-1.log"}},
         "run-0.log"},
        {"the first copy",
         {"a.b.c"},
         "a.b.c",
         1,
         FileRotation::Shift,
         {{"a.b-0.c", "a.b.c"}},
         "a.b-0.c"},
        {"no extension", {"run"}, "run", 2, FileRotation::Shift, {{"run-0", "run"}}, "run-0"},
        {"none kept",
         {"run.log", "run-0.log"},
         "run.log",
         0,
         FileRotation::Renumber,
         {{"run-0.log", "run-0.log"}},
         nullptr},
        {"nothing to do",
         {"run.log"},
         "run.log",
         -1,
         FileRotation::Shift,
         {{"run.log", "run.log"}},
         nullptr},
        {"no file",
         {"run-0.log"},
         "run.log",
         2,
         FileRotation::Shift,
         {{"run-1.log", "run-0.log"}},
         nullptr},
        {"new numbers",
         {"run.log", "run-1.log", "run-7.log", "run-x.log", "run-8.txt"},
         "run.log",
         2,
         FileRotation::Renumber,
         {{"run-7.log", "run-7.log"},
          {"run-8.log", "run.log"},
          {"run-8.txt", "run-8.txt"},
          {"run-x.log", "run-x.log"}},
         "run-8.log"},
        {"a number that has no next one",
         {"run.log", "run-2147483647.log"},
         "run.log",
         2,
         FileRotation::Renumber,
         {{"run-1.log", "run.log"}, {"run-2147483647.log", "run-2147483647.log"}},
         "run-1.log"},
        {"the first number",
         {"run.log"},
         "run.log",
         2,
         FileRotation::Renumber,
         {{"run-1.log", "run.log"}},
         "run-1.log"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.what);
        for (const auto& [name, text] : this->Files()) {
            unlink((directory_ + name).c_str());
        }
        for (const char* name : row.before) {
            Make(name);
        }
        const auto newName = File_Rotate(directory_ + row.file, row.keep, row.rotation);
        EXPECT_EQ(this->Files(), row.after);
        EXPECT_EQ(newName.value_or("none"),
                  row.newName == nullptr ? "none" : directory_ + row.newName);
    }
}

}  // namespace
