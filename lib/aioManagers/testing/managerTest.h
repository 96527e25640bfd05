// For tests: the asynchronous managers with all that they need, and requests that can be counted.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "lib/aioManagers/aioGeneric.h"
#include "lib/aioManagers/aioLinux.h"
#include "lib/aiomgr/aioMgr.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/thread/vthread.h"
#include "lib/workerLib/workerLib.h"

// Memory for direct I/O.
struct alignas(4096) Sector {
    // The alignment pads the type to 4096 bytes, so in an array each sector starts on its own
    // 4096-byte boundary.
    char bytes[512];
};

// What completions told, in their order.
struct Completions {
    // One call of a completion function; comparing whole rows checks id, count and result
    // together.
    struct Row {
        uint32_t id;
        uint64_t bytes;
        AIOMgrError result;
        bool operator==(const Row&) const = default;
    };
    std::vector<Row> rows;  // all run on the test's thread

    // Fits as completion function when the client data is the Completions object, which must
    // outlive the request.
    static void Add(void* data, uint32_t id, uint64_t bytes, AIOMgrError result) {
        static_cast<Completions*>(data)->rows.push_back({id, bytes, result});
    }
};

class ManagerTest : public testing::Test {
  protected:
    static void SetUpTestSuite() { VThread_Init("test"); }
    // The registry exists before the managers are started, because AIOMgr_AddMgr demands its lock.
    ManagerTest() {
        PollDefault_Init();
        EXPECT_TRUE(Worker_Init(VThread_CreateThreadDefault, VThread_DestroyThread, nullptr));
        AIOMgr_Init();
        AIOGeneric_InitEx(8);
        AIOLinux_Init();
    }
    // Undoes the constructor in reverse. Members of a derived test are already destroyed here, so
    // files it held are gone before their managers.
    ~ManagerTest() override {
        AIOLinux_Exit();
        AIOGeneric_Exit();
        AIOMgr_Exit();
        Worker_Exit();
        Poll_Exit();
    }

    // Null where the file system has no direct I/O.
    std::unique_ptr<AIOHandle> Open(const char* manager, uint32_t flags = 0,
                                    FileIOAction action = FIO_ACT_OPEN_CREATE) {
        // Needs no initial value: AIOMgr_Open sets it to null before anything can fail.
        AIOHandle* handle;
        const AIOMgrError error = AIOMgr_Open(&handle, directory_.Path("disk"),
                                              FIO_READ | FIO_WRITE | flags, action, manager);
        // EINVAL is how Linux refuses to open a file for direct I/O where it isn't supported. Any
        // other error fails the test.
        EXPECT_TRUE(error == AIOMGR_SUCCESS || error == AIOMgr_ErrorFromErrno(EINVAL))
            << AIOMgr_Err2String(error);
        return std::unique_ptr<AIOHandle>(handle);
    }

    // May end with more rows than asked for, as one poll can run several completions, and returns
    // at once if there are enough already.
    void RunUntil(size_t count) {
        while (completions_.rows.size() < count) {
            Poll_LoopTimeout(false, nullptr, PollClassMain, 1'000'000);
        }
    }

    // Without a completion function the result comes back from the call itself, so the local text
    // lives long enough. It is a copy because an iovec needs a pointer to writable memory.
    AIOMgrError Write(AIOHandle* file, std::string text, uint64_t offset) {
        const iovec entry = {text.data(), text.size()};
        return AIOMgr_Queue(file, {{&entry, 1}, true, offset, text.size()});
    }
    // The bytes, or the error's text.
    std::string Read(AIOHandle* file, uint64_t offset, size_t size) {
        // The filling shows up in the result if a read claims success but leaves bytes untouched.
        std::string text(size, '?');
        const iovec entry = {text.data(), size};
        const AIOMgrError error = AIOMgr_Queue(file, {{&entry, 1}, false, offset, size});
        return error == AIOMGR_SUCCESS ? text : AIOMgr_Err2String(error);
    }

    const TestDirectory directory_;
    Completions completions_;
};
