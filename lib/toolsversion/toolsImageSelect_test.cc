/*
 * Checks which image ToolsISO_Select gives for a guest, first by the built-in table while the
 * directory has no list, then by a list written beside it. No image file is made, so the choice
 * rests on names alone.
 */
#include "lib/toolsversion/toolsImageSelect.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "lib/misc/testing/testDirectory.h"

namespace {

std::string Select(const std::string& libDir, const std::string& guest,
                   const std::optional<std::string>& hint = {},
                   ToolsISOTrust need = ToolsISOTrust::SignedIfPossible) {
    const auto image = ToolsISO_Select(libDir, guest, hint, need);
    return image ? image->baseName : "";
}

TEST(ToolsImageSelect, FollowsTheListOrElseTheTable) {
    const TestDirectory directory;
    const std::string lib = directory.Path(".");
    std::filesystem::create_directory(directory.Path("isoimages"));
    EXPECT_EQ(Select(lib, "debian10-64"), "linux");
    EXPECT_EQ(Select(lib, "nt4"), "winPre2k");
    EXPECT_EQ(Select(lib, "zulkernel7"), "");
    EXPECT_EQ(Select(lib, "nonsense"), "");
    EXPECT_EQ(Select(lib, "debian10-64", "freebsd.iso"), "freebsd");
    // Without a list the hint must match in case; with one, "New.iso" finds "new.iso" and the
    // result keeps the hint's spelling.
    EXPECT_EQ(Select(lib, "debian10-64", "FreeBSD.iso"), "");
    EXPECT_EQ(Select(lib, "debian10-64", "../../x.iso"), "");

    std::ofstream(directory.Path("isoimages/isoimages_manifest.txt"))
        << "debian10-64 = \"new.iso\"\nwin2000 = \"../x.iso\"\n";
    EXPECT_EQ(Select(lib, "debian10-64"), "new");
    EXPECT_EQ(Select(lib, "win2000"), "");
    // A list replaces the table outright, so a system that it leaves out gets no image.
    EXPECT_EQ(Select(lib, "centos-64"), "");
    EXPECT_EQ(Select(lib, "centos-64", "New.iso"), "New");
    EXPECT_EQ(Select(lib, "centos-64", "linux.iso"), "");
    EXPECT_EQ(Select(lib, "debian10-64", {}, ToolsISOTrust::Signed), "");
}

}  // namespace
