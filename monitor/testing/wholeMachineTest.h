// For tests that run a machine with all modules that are built: each case runs on the software
// processor and, where the host has it, on KVM.
//
//     class Sums : public WholeMachineTest {};
//     TEST_P(Sums, ComeOut) {
//         RunFirmware(image, 1);
//         EXPECT_THAT(GuestLines(), ...);
//     }
//     INSTANTIATE_TEST_SUITE_P(, Sums, testing::Bool(), WholeMachineTest::NameOf);
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>
#include <string>
#include <string_view>
#include <vector>

#include "lib/log/testing/logTest.h"
#include "lib/misc/testing/testProcess.h"
#include "monitor/testing/textPort.h"
#include "monitor/testing/wholeMachine.h"
#include "vmmon/engine.h"

class WholeMachineTest : public LogTest, public testing::WithParamInterface<bool> {
  public:
    static std::string NameOf(const testing::TestParamInfo<bool>& info) {
        return info.param ? "HostsKVM" : "Software";
    }

  protected:
    void SetUp() override {
        wholeMachineEngine = GetParam() ? "hardware" : "software";
        TextPort_Enable();
        if (GetParam() && !VMMonEngine_IsKVMAvailable()) {
            GTEST_SKIP() << "no KVM";
        }
        // ./run shows an ordinary user's machine another directory in its place.
        static const bool hasSockets = geteuid() == 0 || access("/run/zorvan", W_OK) == 0;
        if (!hasSockets) {
            GTEST_SKIP() << "needs root, or a /run/zorvan for sockets";
        }
    }

    // Returns when the machine has ended. A module of the test can claim a row of the power-on
    // table that is free.
    void Run(const std::string& config, int expectedStatus = 0) {
        const int status = TestProcess_Run(directory_.Path("stderr"), [&] {
            StartFile();
            WholeMachine_Run(config);
        });
        std::string errors;
        for (const std::string& line : LogTest_ReadLines(directory_.Path("stderr"))) {
            errors += line + "\n";
        }
        if (status != expectedStatus) {
            for (const std::string& line : Lines()) {
                errors += line + "\n";
            }
        }
        EXPECT_EQ(status, expectedStatus) << errors;
    }
    // The same with firmware of 64 KiB, whose last 16 bytes are executed first.
    void RunFirmware(std::string_view image, int numVCPUs) {
        WholeMachine_WriteROM(directory_.Path("test.rom"), image);
        WholeMachine_WriteConfig(directory_.Path("test.qev"), "test.rom", numVCPUs);
        Run(directory_.Path("test.qev"));
    }

    // What is behind `label` in the log.
    std::vector<std::string> LinesWith(std::string_view label) const {
        std::vector<std::string> result;
        for (const std::string& line : Lines()) {
            if (const size_t place = line.find(label); place != std::string::npos) {
                result.push_back(line.substr(place + label.size()));
            }
        }
        return result;
    }
    // What the guest has written to port 0xE9.
    std::vector<std::string> GuestLines() const { return LinesWith("Guest: "); }
};
