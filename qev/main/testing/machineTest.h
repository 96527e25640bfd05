// For tests of the machine's modules: a machine without a guest, timers that run when the test says
// so, and what the user and the log were told. Included by one source of a test program.
#pragma once

#include <gmock/gmock.h>

#include <fstream>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "lib/log/log.h"
#include "lib/log/logOutput.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"

namespace machineTest {

struct Timer {
    PollCallbackFn callback;
    void* data;
    int64_t delayUs;
};
inline std::vector<Timer> timers;

inline std::string logged;
inline std::vector<std::string> posted;  // ids of messages

class Machine : public testing::Test {
  protected:
    void SetUp() override {
        MsgCallbacks callbacks = {};
        callbacks.postHook = [](MsgSeverity, const MsgList& list) {
            for (const MsgList_Message& message : list.messages) {
                posted.push_back(message.id);
            }
        };
        callbacks.post = [](MsgSeverity, const char*, const std::string&) {};
        Msg_SetCallbacks(callbacks);
        Log_StartCustomOutput([](int, const char* text) { logged += text; }, LOG_LEVEL_VERBOSE);
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        Configure("");
        theCurrentVM = new VM;
    }
    void TearDown() override {
        PowerOff();
        timers.clear();
        ConfigDB_Exit();
        Log_Shutdown();
        Msg_Exit();
        posted.clear();
        logged.clear();
    }

    void Configure(const std::string& text) {
        std::ofstream(ConfigPath()) << "config.version = 8\n" << text;
        EXPECT_TRUE(ConfigDB_Load(ConfigPath()));
    }
    std::string SavedConfig() const {
        std::stringstream text;
        text << std::ifstream(ConfigPath()).rdbuf();
        return text.str();
    }
    void PowerOff() {
        if (theCurrentVM != nullptr) {
            DevicesPowerOffAll();
            delete std::exchange(theCurrentVM, nullptr);
        }
    }

    static std::string TakeLog() { return std::exchange(logged, {}); }
    static std::vector<std::string> TakePosted() { return std::exchange(posted, {}); }

    // Runs the timers that are set now; returns their delays.
    static std::vector<int64_t> RunTimers() {
        std::vector<int64_t> delays;
        for (const Timer& timer : std::exchange(timers, {})) {
            delays.push_back(timer.delayUs);
            timer.callback(timer.data);
        }
        return delays;
    }

  private:
    std::string ConfigPath() const { return directory_.Path("vm.qev"); }

    const TestDirectory directory_;
};

}  // namespace machineTest

PollStatus Poll_CallbackRTime(PollCallbackFn callback, void* data, int64_t delayUs, bool,
                              MXUserRecLock*) {
    machineTest::timers.push_back({callback, data, delayUs});
    return PollSuccess;
}
bool Poll_CallbackRemoveRTime(PollCallbackFn callback, void* data, bool) {
    return std::erase_if(machineTest::timers, [=](const machineTest::Timer& timer) {
               return timer.callback == callback && timer.data == data;
           }) != 0;
}
bool Poll_CallbackRemove(PollClassMask, uint32_t, PollCallbackFn callback, void* data,
                         PollCallbackType) {
    return Poll_CallbackRemoveRTime(callback, data, false);
}
PollStatus Poll_Callback(PollClassMask, uint32_t, PollCallbackFn callback, void* data,
                         PollCallbackType, int64_t delayUs, MXUserRecLock* lock) {
    return Poll_CallbackRTime(callback, data, delayUs, false, lock);
}
