#include "lib/toolsversion/toolsVersion.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/ssl/ssl.h"

namespace {

using Status = ToolsVersionStatus;

TEST(ToolsVersion, ComparesEachComponent) {
    const std::string host = "monolithic.version = \"11.0.0\"\na.version = \"10.3.0\"\n";
    const std::string whole = "monolithic.version = \"11.0.0\"\n";
    const auto a = [&](const std::string& version) {
        return whole + "a.version = \"" + version + "\"\na.installed = \"TRUE\"\n";
    };
    const std::string allowed =
        "a.version = \"10.0.0\"\na.version_max = \"12.0.0\"\na.version_illegal = \"10.1.2.3#2, "
        "11.5.1\"\n";
    const struct {
        std::optional<std::string> allowed;
        std::string guest;
        Status status;
    } cases[] = {
        {{}, a("10.3.0"), Status::Current},
        {{}, a("10.3.0.77"), Status::Current},
        {{}, a("10.2.5"), Status::TooOld},
        {allowed, a("10.2.5"), Status::SupportedOld},
        {allowed, a("9.9.9"), Status::TooOld},
        {allowed, a("10.1.9"), Status::Blacklisted},
        {allowed, a("11.5.1"), Status::Blacklisted},
        {allowed, a("11.5.2"), Status::SupportedNew},
        {allowed, a("12.0.1"), Status::TooNew},
        {allowed, a("10.3."), Status::Current},  // no version, so it is missing
        {allowed, whole + "a.version = \"1.0.0\"\n", Status::Current},  // not installed
        {allowed, "monolithic.version = \"10.9.0\"\n", Status::SupportedOld},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(ToolsVersion_CompareManifests(host, test.allowed, test.guest), test.status)
            << test.guest;
    }
}

TEST(ToolsVersion, ExplainsItself) {
    static std::string log;
    log.clear();
    Log_StartCustomOutput([](int, const char* text) { log += text; }, LOG_LEVEL_INFO);
    const std::string host =
        "components.log = \"TRUE\"\nresult.log = \"TRUE\"\nmonolithic.version = \"11.0.0\"\n"
        "a.version = \"2.0.0\"\nb.version = \"2.0.0\"\nc.version = \"2.0.0\"\n";
    const std::string guest =
        "monolithic.version = \"10.0.0\"\na.version = \"1.9#2\"\na.installed = \"TRUE\"\n";
    EXPECT_EQ(ToolsVersion_CompareManifests(host, "a.version_illegal = \"1.2#2, 3.0.0\"\n", guest),
              Status::SupportedOld);
    EXPECT_EQ(ToolsVersion_CompareManifests(host, {}, guest), Status::TooOld);
    Log_Shutdown();
    for (const char* line :
         {"a                       : supported o 1.9.0.0#2        Y 2.0.0.0          "
          "                                  1.2.0.0#2, 3.0.0.0\n",
          "ToolsVersion: missing from the guest  : (  2) b and c\n",
          "Status is supported old because this is status of monolithic version, and b and c are "
          "missing from the guest.\n",
          "Status is too old because this is status of monolithic version and a.\n"}) {
        EXPECT_NE(log.find(line), std::string::npos) << line << log;
    }
}

TEST(ToolsVersion, ReadsTheImage) {
    if (system("which xorriso >/dev/null") != 0) {
        GTEST_SKIP() << "needs xorriso";
    }
    SSL_Init(nullptr, nullptr, nullptr);
    const TestDirectory directory;
    std::filesystem::create_directories(directory.Path("isoimages"));
    std::filesystem::create_directories(directory.Path("files"));
    std::ofstream(directory.Path("files/manifest.txt")) << "monolithic.version = \"11.1.0\"\n";
    const auto makeImage = [&] {
        return system(("xorriso -as mkisofs -quiet -R -o " + directory.Path("isoimages/linux.iso") +
                       " " + directory.Path("files") + " 2>/dev/null")
                          .c_str());
    };
    ASSERT_EQ(makeImage(), 0);
    const auto ask = [&](uint32_t version, int32_t type = 0,
                         ToolsISOTrust need = ToolsISOTrust::SignedIfPossible) {
        return ToolsVersion_GetStatus(directory.Path("."),
                                      {.system = "debian10-64", .version = version, .type = type},
                                      {}, need);
    };
    EXPECT_EQ(ask(11 << 10 | 1 << 5), Status::Current);
    EXPECT_EQ(ask(11 << 10), Status::TooOld);
    EXPECT_EQ(ask(11 << 10, 0, ToolsISOTrust::Signed), Status::Current);  // by the number alone
    EXPECT_EQ(ask(12 << 10), Status::SupportedNew);
    EXPECT_EQ(ask(8 << 10), Status::TooOld);
    EXPECT_EQ(ask(kToolsVersionNone), Status::NoTools);
    EXPECT_EQ(ask(kToolsVersionUnmanaged), Status::Unmanaged);
    EXPECT_EQ(ask(11 << 10, 3), Status::Unmanaged);

    // A directory for manifests takes the image's place until there is a newer image.
    const std::string cached = directory.Path("linux_manifest.txt");
    ToolsVersion_SetHostManifestCacheDir(directory.Path("."));
    EXPECT_EQ(ask(11 << 10 | 1 << 5), Status::Current);
    EXPECT_TRUE(std::filesystem::exists(cached));
    std::ofstream(cached) << "monolithic.version = \"11.2.0\"\n";
    EXPECT_EQ(ask(11 << 10 | 1 << 5), Status::TooOld);
    ASSERT_EQ(makeImage(), 0);
    EXPECT_EQ(ask(11 << 10 | 1 << 5), Status::Current);
    ToolsVersion_SetHostManifestCacheDir(directory.Path("missing"));
    EXPECT_EQ(ask(11 << 10 | 1 << 5), Status::Current);
    ToolsVersion_SetHostManifestCacheDir("");
}

}  // namespace
