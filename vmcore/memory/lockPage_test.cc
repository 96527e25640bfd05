/*
 * Drives QEV_LockPage against a host that refuses a set number of times, with no real locking or
 * sleeping. The functions at the end count down the refusals and count the sleeps, while the
 * message callback counts the questions and gives the prepared answer.
 */
#include <gtest/gtest.h>

#include "lib/config/configDB.h"
#include "lib/misc/memUtil.h"
#include "lib/user/msg.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/qev.h"

namespace {

int refusals = 0;  // before the host has memory again
int sleeps = 0;
int questions = 0;
unsigned answer = 0;  // Retry

TEST(LockPage, WaitsForMemoryAndThenAsks) {
    MsgCallbacks callbacks = {};
    callbacks.question = [](auto, unsigned, const char*, const std::string&) {
        questions++;
        return answer;
    };
    Msg_SetCallbacks(callbacks);

    // Seven refusals answered with Retry bring a question at the sixth and at the seventh. With
    // the other answer, the sixth ends the wait after five sleeps.
    const struct {
        int refusals;
        unsigned answer;
        int result;
        int questions;
    } cases[] = {{0, 0, 0, 0}, {5, 0, 0, 0}, {7, 0, 0, 2}, {7, 1, VMMON_LOCK_REFUSED_LAST, 1}};
    for (const auto& row : cases) {
        SCOPED_TRACE(testing::Message() << row.refusals << " " << row.answer);
        refusals = row.refusals;
        answer = row.answer;
        sleeps = questions = 0;
        uint64_t machinePage = 0;
        EXPECT_EQ(QEV_LockPage(&refusals, false, &machinePage), row.result);
        EXPECT_EQ(machinePage, row.result == 0 ? 42u : 0u);
        EXPECT_EQ(questions, row.questions);
        EXPECT_EQ(sleeps, row.result == 0 ? row.refusals : 5);
    }
    Msg_SetCallbacks({});
}

}  // namespace

int VMMon_LockPage(const void*, uint64_t* machinePage) {
    if (refusals-- > 0) {
        return VMMON_LOCK_REFUSED_LAST;
    }
    *machinePage = 42;
    return VMMON_LOCKED;
}

void Util_SleepUsec(uint64_t) { sleeps++; }
