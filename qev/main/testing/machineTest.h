// For tests of the machine's modules: a machine without a guest, timers that run when the test says
// so, and what the user and the log were told. Included by one source of a test program.
#pragma once

#include <gmock/gmock.h>

#include <fstream>
#include <mutex>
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

// Guards `timers`, `logged` and `posted`: the threads of devices log and set timers, too. A test
// may use the three directly while no such thread runs.
inline std::mutex toldLock;

// Empties one of the three, and returns what was in it.
template <typename Told>
Told Take(Told* told) {
    const std::lock_guard guard(toldLock);
    return std::exchange(*told, {});
}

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
            const std::lock_guard guard(toldLock);
            for (const MsgList_Message& message : list.messages) {
                posted.push_back(message.id);
            }
        };
        callbacks.post = [](MsgSeverity, const char*, const std::string&) {};
        Msg_SetCallbacks(callbacks);
        Log_StartCustomOutput(
            [](int, const char* text) {
                const std::lock_guard guard(toldLock);
                logged += text;
            },
            LOG_LEVEL_VERBOSE);
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        Configure("");
        theCurrentVM = new VM;
    }
    void TearDown() override {
        PowerOff();
        Take(&timers);
        ConfigDB_Exit();
        Log_Shutdown();
        Msg_Exit();
        Take(&posted);
        Take(&logged);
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

    static std::string TakeLog() { return Take(&logged); }
    static std::vector<std::string> TakePosted() { return Take(&posted); }

    // Runs the timers that are set now; returns their delays.
    static std::vector<int64_t> RunTimers() {
        std::vector<int64_t> delays;
        for (const Timer& timer : Take(&timers)) {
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
    const std::lock_guard guard(machineTest::toldLock);
    machineTest::timers.push_back({callback, data, delayUs});
    return PollSuccess;
}
bool Poll_CallbackRemoveRTime(PollCallbackFn callback, void* data, bool) {
    const std::lock_guard guard(machineTest::toldLock);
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
