// The registry of managers, results and their texts, and the manager "Simple".
#include "lib/aiomgr/aioMgr.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/ioctl.h>

#include <atomic>
#include <cerrno>
#include <cstring>

#include "lib/aiomgr/aioMgrInterface.h"
#include "lib/file/skippedSleep.h"
#include "lib/log/capturedLog.h"
#include "lib/misc/testing/testDirectory.h"

using testing::HasSubstr;

namespace {

struct Done {
    int calls = 0;
    uint32_t id = 0;
    uint64_t bytes = 0;
    AIOMgrError result = AIOMGR_PENDING;

    static void Store(void* data, uint32_t id, uint64_t bytes, AIOMgrError result) {
        auto* const done = static_cast<Done*>(data);
        *done = {done->calls + 1, id, bytes, result};
    }
};

class AIOMgr : public testing::Test {
  protected:
    AIOMgr() {
        AIOMgr_Init();
        capturedLog.clear();
    }
    ~AIOMgr() override { AIOMgr_Exit(); }

    std::unique_ptr<AIOHandle> Open(const std::string& name, FileIOAction action,
                                    const char* manager = nullptr) {
        AIOHandle* handle;
        EXPECT_EQ(
            AIOMgr_Open(&handle, directory_.Path(name), FIO_READ | FIO_WRITE, action, manager),
            AIOMGR_SUCCESS);
        return std::unique_ptr<AIOHandle>(handle);
    }

    const TestDirectory directory_;
};

// A manager whose files are all locked until `lockedOpens` is 0.
int lockedOpens, starts, ends;
bool mayStart = true;
const AIOMgrInterface kTestManager = {
    .name = "Test",
    .init = [] { return starts++, mayStart; },
    .exit = [] { ends++; },
    .open =
        [](const std::string&, uint32_t, FileIOAction, AIOHandle** handle) {
            if (lockedOpens > 0) {
                lockedOpens--;
                return AIOMGR_FILE_LOCKED;
            }
            *handle = new AIOHandle;
            return AIOMGR_SUCCESS;
        },
    .close =
        [](AIOHandle* handle) {
            delete handle;
            return AIOMGR_SUCCESS;
        },
};

TEST_F(AIOMgr, FindsManagersByName) {
    Open("a", FIO_ACT_CREATE_NEW);
    Open("a", FIO_ACT_OPEN, "sIMPLE");
    EXPECT_TRUE(AIOMgr_AddMgr(&kTestManager));
    Open("a", FIO_ACT_OPEN, "test");

    AIOMgr_EnableMgr(false, &kTestManager);
    AIOHandle* handle;
    EXPECT_EQ(AIOMgr_Open(&handle, "a", FIO_READ, FIO_ACT_OPEN, "test"), AIOMGR_NO_MANAGER);
    EXPECT_EQ(handle, nullptr);
    EXPECT_EQ(capturedLog, "AIOMGR: Failed to open \"a\": aiomgr \"test\" not found.\n");
    AIOMgr_EnableMgr(true, &kTestManager);
    Open("a", FIO_ACT_OPEN, "test");
}

TEST_F(AIOMgr, ManagersEndWithTheirLastHandle) {
    starts = ends = 0;
    mayStart = false;
    EXPECT_FALSE(AIOMgr_AddMgr(&kTestManager));
    mayStart = true;
    EXPECT_TRUE(AIOMgr_AddMgr(&kTestManager));
    EXPECT_EQ(starts, 2);

    auto handle = Open("a", FIO_ACT_OPEN, "Test");
    AIOMgr_DelMgr(&kTestManager);
    EXPECT_EQ(ends, 0);
    AIOHandle* other;
    EXPECT_EQ(AIOMgr_Open(&other, "a", FIO_READ, FIO_ACT_OPEN, "Test"), AIOMGR_NO_MANAGER);
    handle.reset();
    EXPECT_EQ(ends, 1);
    EXPECT_TRUE(AIOMgr_AddMgr(&kTestManager));
}

TEST_F(AIOMgr, RefusesWrongRegistrations) {
    EXPECT_TRUE(AIOMgr_AddMgr(&kTestManager));
    EXPECT_DEATH((void)AIOMgr_AddMgr(&kTestManager),
                 "AIOMgr_AddMgr: Attempt to insert AIOMgr Test twice.");
    AIOMgr_DelMgr(&kTestManager);
    EXPECT_DEATH(AIOMgr_DelMgr(&kTestManager),
                 "AIOMgr_DelMgr: Attempt to delete non-existent AIOMgr Test.");
    EXPECT_DEATH(AIOMgr_EnableMgr(false, &kTestManager),
                 "AIOMgr_EnableMgr: Attempt to disable non-existent AIOMgr Test.");
}

TEST_F(AIOMgr, TriesLockedFilesAgain) {
    EXPECT_TRUE(AIOMgr_AddMgr(&kTestManager));
    AIOHandle* handle;
    lockedOpens = 10;
    EXPECT_EQ(AIOMgr_OpenWithRetry(&handle, "d", FIO_READ, FIO_ACT_OPEN, "Test", 3),
              AIOMGR_FILE_LOCKED);
    EXPECT_EQ(lockedOpens, 6);
    EXPECT_EQ(capturedLog,
              "AIOMGR: AIOMgr_OpenWithRetry: Descriptor file 'd' locked (try 0)\n"
              "AIOMGR: AIOMgr_OpenWithRetry: Descriptor file 'd' locked (try 1)\n"
              "AIOMGR: AIOMgr_OpenWithRetry: Descriptor file 'd' locked (try 2)\n");
    EXPECT_EQ(skippedNs, 900'000'000);

    lockedOpens = 2;
    EXPECT_EQ(AIOMgr_OpenWithRetry(&handle, "d", FIO_READ, FIO_ACT_OPEN, "Test", 3),
              AIOMGR_SUCCESS);
    EXPECT_EQ(AIOMgr_Close(handle), AIOMGR_SUCCESS);
}

TEST_F(AIOMgr, NullHandlesAreNotSupported) {
    EXPECT_EQ(AIOMgr_Close(nullptr), AIOMGR_UNSUPPORTED);
    EXPECT_EQ(AIOMgr_Queue(nullptr, {}), AIOMGR_UNSUPPORTED);
    EXPECT_EQ(AIOMgr_Sync(nullptr), AIOMGR_UNSUPPORTED);
    EXPECT_FALSE(AIOMgr_Wait(nullptr));
    EXPECT_EQ(AIOMgr_GetFD(nullptr), -1);
    AIOMgr_ForceSyncMode(nullptr, true);
    EXPECT_EQ(capturedLog, "AIOMGR: AIOMgr_ForceSyncMode: AIOHandle should not be NULL\n");
}

TEST(AIOMgrErrors, HaveTexts) {
    const struct {
        uint64_t error;
        const char* text;
    } rows[] = {
        {0, "The command completed successfully"},
        {0x70000, "The command completed successfully"},
        {1, "Command completes asynchronously"},
        {0x20002, "No such file or directory"},
        {0x40003, FileIO_ErrorEnglish(FIO_LOCK_FAILED)},
        {5, "Invalid IO manager type"},
        {9, "Read beyond the end of file"},
        {0xA000D, "HTTP connection disconnected"},
        {14, "Operation not supported"},
        {4, "Invalid IO Manager error"},
        {0xFF, "Invalid IO Manager error"},
    };
    for (const auto& row : rows) {
        EXPECT_STREQ(AIOMgr_Err2String(static_cast<AIOMgrError>(row.error)), row.text) << row.error;
    }
    EXPECT_STREQ(AIOMgr_Err2MsgString(AIOMGR_END_OF_FILE),
                 "@&!*@*@(msg.aiomgr.endoffile)Read beyond the end of file");
    EXPECT_EQ(AIOMgr_ErrorFromErrno(0), 0x50002) << "a failure without a reason is no success";
}

TEST_F(AIOMgr, SimpleIsDoneAtOnce) {
    const auto file = Open("disk", FIO_ACT_CREATE_NEW);
    char text[] = "Hello, disk";
    iovec entries[] = {{text, 5}, {text + 5, 6}};
    Done done;
    EXPECT_EQ(AIOMgr_Queue(file.get(), {entries, true, 100, 11, 7, Done::Store, &done}),
              AIOMGR_PENDING);
    EXPECT_EQ(done.calls, 1);
    EXPECT_EQ(done.id, 7);
    EXPECT_EQ(done.bytes, 11);
    EXPECT_EQ(done.result, AIOMGR_SUCCESS);

    char read[12] = {};
    iovec whole = {read, 11};
    EXPECT_EQ(AIOMgr_Queue(file.get(), {{&whole, 1}, false, 100, 11}), AIOMGR_SUCCESS);
    EXPECT_STREQ(read, text);
    EXPECT_EQ(AIOMgr_Queue(file.get(), {{&whole, 1}, false, 105, 11}), AIOMGR_END_OF_FILE);
    whole.iov_len = SIZE_MAX;
    EXPECT_EQ(AIOMgr_Queue(file.get(), {{&whole, 1}, false, 0, uint64_t{1} << 31}),
              AIOMgr_ErrorFromErrno(EINVAL));

    uint64_t size, allocated;
    EXPECT_EQ(AIOMgr_Truncate(file.get(), 50), AIOMGR_SUCCESS);
    EXPECT_EQ(AIOMgr_GetSize(file.get(), &size), AIOMGR_SUCCESS);
    EXPECT_EQ(size, 50);
    EXPECT_EQ(AIOMgr_GetAllocSize(file.get(), &size, &allocated), AIOMGR_SUCCESS);
    EXPECT_EQ(size, 50);
    EXPECT_EQ(AIOMgr_SetAllocSize(file.get(), 100, nullptr, nullptr), AIOMGR_UNSUPPORTED);
    EXPECT_EQ(AIOMgr_SetAllocSize(file.get(), 100, Done::Store, &done), AIOMGR_PENDING);
    EXPECT_EQ(done.result, AIOMGR_UNSUPPORTED);

    EXPECT_EQ(lseek(AIOMgr_GetFD(file.get()), 0, SEEK_END), 50);
    int blockSize = 0;
    EXPECT_EQ(AIOMgr_IoctlSync(file.get(), FIONREAD, &blockSize), AIOMGR_SUCCESS);
    EXPECT_EQ(AIOMgr_Ioctl(file.get(), TIOCGWINSZ, &size, 3, Done::Store, &done), AIOMGR_PENDING);
    EXPECT_EQ(done.result, AIOMgr_ErrorFromErrno(ENOTTY));
}

}  // namespace
