// The frequency of the time-stamp counter from estimates that this file makes up.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "lib/misc/posix.h"
#include "lib/misc/testing/testDirectory.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/host/host.h"
#include "qev/main/host/vmmonUser.h"

namespace {

uint32_t layerEstimate;
const TestDirectory* root;

}  // namespace

uint32_t VMMon_GetkHzEstimate() { return layerEstimate; }

// The kernel's files lie in the test's directory.
FILE* Posix_Fopen(const std::string& path, const char* mode) {
    return fopen(root->Path(path).c_str(), mode);
}
DIR* Posix_OpenDir(const std::string& path) { return opendir(root->Path(path).c_str()); }

TEST(HostTSC, TakesTheBestEstimate) {
    const TestDirectory directory;
    root = &directory;
    const auto put = [&](const std::string& path, const std::string& text) {
        std::filesystem::create_directories(
            std::filesystem::path(directory.Path(path)).parent_path());
        std::ofstream(directory.Path(path)) << text;
    };
    put("proc/cpuinfo", "cpu MHz\t\t: 2100.5\nmodel\t: 7\n\ncpu MHz\t\t: 2600.001\n");
    const std::string cpus = "sys/devices/system/cpu/";
    std::filesystem::create_directories(directory.Path(cpus + "cpufreq"));
    std::filesystem::create_directories(directory.Path(cpus + "cpu1a"));
    put(cpus + "cpu0/cpufreq/cpuinfo_max_freq", "2900000\n");
    put(cpus + "cpu12/cpufreq/cpuinfo_max_freq", "3000000\n");

    // The frequency is computed once in a process, so each answer is a process's exit status.
    const auto estimate = [](uint32_t layer, uint32_t expected) {
        EXPECT_EXIT(
            {
                ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
                layerEstimate = layer;
                const uint32_t khz = Host_GetTSCkHz();
                fprintf(stderr, "%u kHz\n", khz);
                layerEstimate = 1;
                _exit(Host_GetTSCkHz() == khz ? 0 : 1);
            },
            testing::ExitedWithCode(0), std::to_string(expected) + " kHz");
    };
    estimate(0, 3'000'000);
    std::filesystem::create_directories(directory.Path(cpus + "cpu3"));
    estimate(0, 2'600'001);
    estimate(2'700'000, 2'700'000);
}
