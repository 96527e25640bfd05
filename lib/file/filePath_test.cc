// Paths as texts and on the host.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "lib/file/file.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

TEST(FilePath, Splits) {
    const struct {
        const char* path;
        const char* directory;       // of File_GetPathName
        const char* slashDirectory;  // of File_SplitName
        const char* baseName;
        const char* parent;
    } rows[] = {
        {"/a/b", "/a", "/a/", "b", "/a"},
        {"/a", "", "/", "a", "/"},
        {"a//b", "a", "a//", "b", "a"},
        {"b", "", "", "b", "/"},
        {"/a/b/", "/a/b", "/a/b/", "", "/a"},
        {"/", "", "/", "", "/"},
        {"", "", "", "", "/"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.path);
        std::string directory;
        std::string baseName;
        File_GetPathName(row.path, &directory, &baseName);
        EXPECT_EQ(directory, row.directory);
        EXPECT_EQ(baseName, row.baseName);
        File_SplitName(row.path, &directory, nullptr);
        EXPECT_EQ(directory, row.slashDirectory);
        std::string parent = row.path;
        EXPECT_EQ(File_ToParentDirectory(&parent), std::string(row.path) == "/");
        EXPECT_EQ(parent, row.parent);
    }
}

TEST(FilePath, JoinsAndReplaces) {
    EXPECT_EQ(File_PathJoin("/", "x"), "/x");
    EXPECT_EQ(File_PathJoin("a/", "/b"), "a/b");
    EXPECT_EQ(File_TrimTrailingSlashes("a//"), "a");
    EXPECT_EQ(File_TrimTrailingSlashes("/"), "");
    EXPECT_EQ(File_DropExtension("a.b/c.d.e"), "a.b/c.d");
    EXPECT_EQ(File_ReplaceExtension("dir.v/file", ".x"), "dir.v/file.x");
    EXPECT_EQ(File_ReplaceExtension("file.old", ".x"), "file.x");
    EXPECT_EQ(File_ReplaceExtension("file.old", ".x", {".a", ".old"}), "file.x");
    EXPECT_EQ(File_ReplaceExtension("file.new", ".x", {".a", ".old"}), "file.new.x");

    const FilePathPrefix prefixes[] = {{"/data/", "/mnt/"}, {"/data", "/other"}, {"/", "/root"}};
    EXPECT_EQ(File_ReplacePathPrefix("/data/vm/a", prefixes), "/mnt/vm/a");
    EXPECT_EQ(File_ReplacePathPrefix("/data", prefixes), "/mnt");
    EXPECT_EQ(File_ReplacePathPrefix("/database/a", prefixes), "/root/database/a");
    EXPECT_EQ(File_ReplacePathPrefix("/database/a", std::span(prefixes).first(2)), std::nullopt);

    EXPECT_EQ(File_PrependToPath("a;b;c", "b"), "b;a;c");
    EXPECT_EQ(File_PrependToPath("a;b;bb;b", "b"), "b;a;bb;b");
    EXPECT_EQ(File_PrependToPath("a;c", "c"), "c;a");
    EXPECT_EQ(File_PrependToPath("", "b"), "b");
}

class FilePathOnHost : public testing::Test {
  protected:
    FilePathOnHost() {
        std::filesystem::create_directories(directory_.Path("real/sub"));
        std::filesystem::create_symlink("real", directory_.Path("link"));
        std::ofstream(directory_.Path("real/sub/file"));
        std::filesystem::current_path(directory_.Path());
    }
    ~FilePathOnHost() override { std::filesystem::current_path(old_); }

    const std::filesystem::path old_ = std::filesystem::current_path();
    const TestDirectory directory_;
    const std::string top_ = std::filesystem::canonical(directory_.Path());
};

TEST_F(FilePathOnHost, FullPaths) {
    EXPECT_EQ(File_FullPath(""), top_);
    EXPECT_EQ(File_FullPath("link/sub/../sub/file"), top_ + "/real/sub/file");
    EXPECT_EQ(File_FullPath("link/sub/new/newer"), top_ + "/real/sub/new/newer");
    EXPECT_EQ(File_FullPath("new"), top_ + "/new");
    EXPECT_EQ(File_FullPath("/qev-missing//a"), "/qev-missing/a");
    EXPECT_EQ(File_FullPath("/"), "/");
    std::filesystem::create_symlink("/", "root");
    EXPECT_EQ(File_FullPath("root/qev missing"), "/qev missing");
    std::filesystem::create_directory("gone");
    std::filesystem::current_path("gone");
    std::filesystem::remove(top_ + "/gone");
    EXPECT_EQ(File_FullPath("a"), std::nullopt);
    EXPECT_EQ(File_FullPath(top_ + "/link"), top_ + "/real");
}

TEST_F(FilePathOnHost, SearchPaths) {
    const std::string file = top_ + "/real/sub/file";
    EXPECT_EQ(File_FindFileInSearchPath("file", "", "link/sub"), file);
    EXPECT_EQ(File_FindFileInSearchPath("file", "nowhere;;link/sub", top_), file);
    EXPECT_EQ(File_FindFileInSearchPath("file", ".;" + top_ + "/real/sub", top_), file);
    EXPECT_EQ(File_FindFileInSearchPath("sub/file", "link", top_), std::nullopt);
    EXPECT_EQ(File_FindFileInSearchPath(file, "", "/"), file);
    EXPECT_EQ(File_FindFileInSearchPath("/file", top_ + "/real/sub", top_), std::nullopt);
}

}  // namespace
