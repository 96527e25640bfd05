// For tests of the log: a log file with settings of the test's choice, and what is in it.
#pragma once

#include <gtest/gtest.h>

#include <fstream>
#include <map>
#include <string>
#include <vector>

#include "lib/config/cfgView.h"
#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/misc/testing/testDirectory.h"

using LogTestSettings = std::map<std::string, std::string>;

inline std::unique_ptr<CfgView> LogTest_Dictionary(const LogTestSettings& settings) {
    std::unique_ptr<CfgView> dictionary = CfgView_NewDictionary();
    for (const auto& [key, value] : settings) {
        EXPECT_TRUE(dictionary->SetText(value, key));
    }
    return dictionary;
}

inline std::vector<std::string> LogTest_ReadLines(const std::string& path) {
    std::ifstream file(path);
    std::vector<std::string> lines;
    for (std::string line; std::getline(file, line);) {
        lines.push_back(line);
    }
    return lines;
}

class LogTest : public testing::Test {
  protected:
    ~LogTest() override {
        Log_Shutdown();
        // Drops the lines that wait for an output.
        Log_StartCustomOutput([](int, const char*) {}, LOG_LEVEL_NONE);
        Log_Shutdown();
    }

    // The output "file" at `path`, with level designators as the only prefix unless set otherwise.
    LogOutput* StartFile(const std::string& path, LogTestSettings settings = {}) {
        settings.insert({{"log.fileName", path},
                         {"log.useTimeStamps", "FALSE"},
                         {"log.useThreadName", "FALSE"}});
        return Log_StartFileOutput(nullptr, LogTest_Dictionary(settings).get(), nullptr, false);
    }
    LogOutput* StartFile(LogTestSettings settings = {}) {
        return StartFile(path_, std::move(settings));
    }

    // What was logged: the file without the lines that name the process.
    std::vector<std::string> Lines() const {
        std::vector<std::string> lines = LogTest_ReadLines(path_);
        constexpr size_t kLabelLines = 5;
        EXPECT_GE(lines.size(), kLabelLines);
        lines.erase(lines.begin(), lines.begin() + std::min(lines.size(), kLabelLines));
        return lines;
    }

    const TestDirectory directory_;
    const std::string path_ = directory_.Path("run.log");
};
