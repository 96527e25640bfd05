// A real machine that is asked for two operations at once, for each pair of them and in both
// orders, through both sockets for clients.
#include <gtest/gtest.h>

#include "monitor/boot/testing/realMachine.h"

namespace {

TEST(OperationsProcess, AnswersBothRequestsOfEachPair) {
    if (const std::string obstacle = RealMachine::GetClientObstacle(); !obstacle.empty()) {
        GTEST_SKIP() << obstacle;
    }
    EXPECT_EQ(RunOnHost("/usr/bin/python3 " QEV_SOURCE_DIR "/qev/operations/testing/pairs.py " +
                        std::string(QEV_BINARY)),
              "");
}

}  // namespace
