// For tests: the example's client, which controls a real machine through its management modules.
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <optional>
#include <regex>
#include <string>

#include "monitor/boot/testing/realMachine.h"

class ManagementClient {
  public:
    explicit ManagementClient(const RealMachine& machine)
        : command_("/usr/bin/python3 " QEV_SOURCE_DIR "/examples/client.py " +
                   machine.Path("vm.qev") + " ") {}

    // Why the client can't run here; empty when it can.
    static std::string GetObstacle() {
        if (system("/usr/bin/python3 -c 'import google.protobuf' 2>/dev/null && which protoc "
                   ">/dev/null") != 0) {
            return "needs python3-protobuf and protobuf-compiler";
        }
        return geteuid() != 0 ? "only root's machines have a directory for clients" : "";
    }

    // What the client prints. A failure fails the test.
    std::optional<std::string> Run(const std::string& arguments) const {
        return RunOnHost(command_ + arguments);
    }

    // Hot plug: what `stage` asks for is carried out together at the end.
    template <typename Stage>
    void RunBatch(Stage stage) const {
        EXPECT_TRUE(Run("HotPlugManager.BeginBatch maxDurationSeconds=60"));
        stage();
        std::smatch batch;
        const std::string fields = Run("HotPlugManager").value_or("");
        ASSERT_TRUE(std::regex_search(fields, batch, std::regex("batchID: (\\d+)")));
        EXPECT_TRUE(Run("HotPlugManager.EndBatch isCommit=true batchID=" + batch.str(1)));
    }

  private:
    const std::string command_;
};
