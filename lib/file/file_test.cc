#include "lib/file/file.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <fstream>
#include <map>

#include "lib/misc/testDirectory.h"

using testing::ElementsAre;
using testing::UnorderedElementsAre;

namespace {

class FileTest : public testing::Test {
  protected:
    // Each file holds its name as it was made.
    void Make(const std::string& name) { std::ofstream(directory_.Path(name)) << name; }
    std::map<std::string, std::string> Files() const {
        std::map<std::string, std::string> files;
        for (const auto& entry : std::filesystem::directory_iterator(directory_.Path())) {
            std::ifstream(entry.path()) >> files[entry.path().filename()];
        }
        return files;
    }

    const TestDirectory directory_;
};

TEST_F(FileTest, Rotation) {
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
            unlink(directory_.Path(name).c_str());
        }
        for (const char* name : row.before) {
            Make(name);
        }
        const auto newName = File_Rotate(directory_.Path(row.file), row.keep, row.rotation);
        EXPECT_EQ(this->Files(), row.after);
        EXPECT_EQ(newName.value_or("none"),
                  row.newName == nullptr ? "none" : directory_.Path(row.newName));
    }
}

TEST_F(FileTest, Directories) {
    EXPECT_TRUE(File_CreateDirectoryHierarchy(directory_.Path("a/b/c")));
    EXPECT_TRUE(File_CreateDirectoryHierarchy(directory_.Path("a/b//d/")));
    Make("file");
    EXPECT_FALSE(File_CreateDirectoryHierarchy(directory_.Path("file/below")));
    EXPECT_FALSE(File_IsDirectory(directory_.Path("file")));
    EXPECT_THAT(*File_ListDirectory(directory_.Path("a/b")), UnorderedElementsAre("c", "d"));
    EXPECT_THAT(*File_ListDirectory(directory_.Path("a/b/c")), ElementsAre());
    EXPECT_EQ(File_ListDirectory(directory_.Path("file")), std::nullopt);
}

TEST_F(FileTest, FullPaths) {
    const std::string real = std::filesystem::canonical(directory_.Path());
    std::filesystem::create_directory(real + "/dir");
    ASSERT_EQ(symlink("dir", (real + "/link").c_str()), 0);
    ASSERT_EQ(symlink("/", (real + "/root").c_str()), 0);
    const std::string current = std::filesystem::current_path();
    const struct {
        std::string path;
        std::string full;
    } cases[] = {
        {real + "/link", real + "/dir"},
        {real + "/link/new/file", real + "/dir/new/file"},
        {real + "/root/no such file", "/no such file"},
        {"/", "/"},
        {"/no such file/below", "/no such file/below"},
        {"no such file", current + "/no such file"},
        {"", current},
    };
    for (const auto& [path, full] : cases) {
        EXPECT_EQ(File_FullPath(path), full) << path;
    }
}

}  // namespace
