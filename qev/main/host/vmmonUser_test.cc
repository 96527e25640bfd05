// The requests to the virtualization layer and to the host's driver for queues between machines;
// both devices are this file's.
#include "qev/main/host/vmmonUser.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <map>
#include <string>
#include <vector>

#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/main/host/vmciUser.h"
#include "vmmon/device.h"

using testing::ElementsAre;

// Drives the requests against a scripted device. A test puts one answer per request number into a
// table; the device looks the number up and lets the answer fill the caller's record, and the test
// checks the result, the record or the messages. SetUp points the layers for vmmon and for queues
// at this one device, so they share the table and what it notes down: nodes opened, the map
// offset, open descriptors. Answers are plain function pointers and can't capture, so values pass
// in and out of them through statics. TearDown demands that as many descriptors were closed as
// opened.
extern "C" const ModuleInitEntry initRow16;  // "VMMon"

namespace {

// A request's result, or a negative error number; it may fill the record.
using Answer = long (*)(void* record);
// By request number. A number without an entry fails with ENOTTY, as from a driver that doesn't
// know the request; several tests rely on that for their failure cases.
std::map<unsigned, Answer> answers;
int openError;
std::vector<std::string> opened;
// Counts successful opens less closes. SetUp doesn't reset it, so a descriptor left open by one
// test also fails those after it.
int numOpen;
off_t mappedAt;
std::vector<std::string> messages;

// Turns a driver's result into what the C library returns: -ENOMEM becomes -1 with errno ENOMEM,
// while 0 and positive results, such as a version, pass unchanged.
long Answered(long result) {
    if (result < 0) {
        errno = static_cast<int>(-result);
        return -1;
    }
    return result;
}

const VMMonDeviceOps kDevice = {
    .open =
        [](const char* node) {
            // Noted before the error is looked at, so that refused opens are listed, too.
            opened.push_back(node);
            if (openError != 0) {
                errno = openError;
                return -1;
            }
            numOpen++;
            // A real descriptor, so that the close below has something valid to close.
            return open("/dev/null", O_RDWR);
        },
    .request =
        [](int, unsigned number, uintptr_t argument) {
            const auto answer = answers.find(number);
            return Answered(answer == answers.end()
                                ? -ENOTTY
                                : answer->second(reinterpret_cast<void*>(argument)));
        },
    .map =
        [](int, size_t bytes, off_t offset) {
            mappedAt = offset;
            // Descriptor and offset have no part in the mapping. The caller gets ordinary memory
            // that it can unmap, and the offset is kept for the test to compare.
            return mmap(nullptr, bytes, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        },
    .close =
        [](int fd) {
            numOpen--;
            return close(fd);
        },
};

class VMMonUser : public testing::Test {
  protected:
    void SetUp() override {
        vmmonDevice = &kDevice;
        vmciDevice = &kDevice;
        // The version that is accepted: 361 in the upper 16 bits, 0 in the lower ones. With 1 in
        // the lower bits it is refused, as the first test shows.
        answers = {{IOCTL_QEV86_VERSION, [](void*) -> long { return 361 << 16; }}};
        openError = 0;
        opened.clear();
        MsgCallbacks callbacks = {};
        callbacks.postHook = [](MsgSeverity, const MsgList& list) {
            for (const MsgList_Message& message : list.messages) {
                messages.push_back(message.id);
            }
        };
        callbacks.post = [](MsgSeverity, const char*, const std::string&) {};
        Msg_SetCallbacks(callbacks);
        messages.clear();
    }
    void TearDown() override {
        EXPECT_EQ(numOpen, 0);
        Msg_Exit();
    }
};

// Messages are expected from the closest cause to the most general one. The rows without a version
// answer must fail at open: a request would call the null pointer.
TEST_F(VMMonUser, ExplainsWhyTheLayerCantBeUsed) {
    const std::string failed = "msg.vmmonPosix.initFailed";
    const std::string bad = "msg.vmmonPosix.badDriver";
    const struct {
        int openError;
        Answer version;
        std::vector<std::string> messages;
    } cases[] = {
        {0, [](void*) -> long { return 361 << 16; }, {}},
        {ENODEV, nullptr, {"msg.vmmonPosix.TooManyVMs", failed}},
        {EACCES, nullptr, {"msg.vmmonPosix.openFailed", failed}},
        {0, [](void*) -> long { return -EIO; }, {"msg.vmmonPosix.noVersion", bad, failed}},
        {0,
         [](void*) -> long { return 361 << 16 | 1; },
         {"msg.vmmonPosix.badVersion", bad, failed}},
    };
    for (const auto& row : cases) {
        messages.clear();
        openError = row.openError;
        answers[IOCTL_QEV86_VERSION] = row.version;
        EXPECT_EQ(initRow16.init(), row.messages.empty());
        EXPECT_EQ(messages, row.messages);
        if (row.messages.empty()) {
            // Only a start that succeeded is ended here. One that failed has to close its
            // descriptor by itself, which the count below checks for both.
            initRow16.exit();
        }
        EXPECT_EQ(numOpen, 0);
    }
}

TEST_F(VMMonUser, AsksForTheRightsOfAnInstallation) {
    setenv("USER", "someone", 1);
    EXPECT_FALSE(VMMon_SetUID());
    answers[IOCTL_QEV86_SET_UID] = [](void*) -> long { return 0; };
    EXPECT_TRUE(VMMon_SetUID());
    // Two entries: each call opens the node anew, and its name comes from USER. The first call
    // fails because its request has no answer yet.
    EXPECT_THAT(opened, ElementsAre("/dev/qev86.someone", "/dev/qev86.someone"));
}

TEST_F(VMMonUser, TellsRefusalsFromFailures) {
    uint64_t mpn = 7;
    EXPECT_EQ(VMMon_LockPage(&mpn, &mpn), VMMON_LOCK_FAILED);
    // The request itself succeeds and the refusal is in the record. -10003 lies between -10001 and
    // -10009, so it reaches the caller as it is, and `mpn` keeps its 7.
    answers[IOCTL_QEV86_LOCK_PAGE_NEW] = [](void* record) -> long {
        static_cast<VMMonPageLock*>(record)->status = -10003;
        return 0;
    };
    EXPECT_EQ(VMMon_LockPageNew(&mpn, &mpn), -10003);
    EXPECT_EQ(mpn, 7u);

    const auto create = [](long result) {
        // Static, so that the answer below can read it without capturing.
        static long answer;
        answer = result;
        answers[IOCTL_QEV86_CREATE_VM] = [](void* record) -> long {
            // Filled in on failure as well: the expected 0 and -1 show that the id isn't taken
            // from a request that failed.
            static_cast<VMMonCreateVM*>(record)->id = 12;
            return answer;
        };
        return VMMon_CreateVM("", std::vector<uint32_t>(1));
    };
    EXPECT_EQ(create(0), 12);
    EXPECT_EQ(create(-ENOMEM), 0);
    EXPECT_EQ(create(-ENOENT), -1);
    answers[IOCTL_QEV86_RUN_VCPU] = [](void*) -> long { return -EINTR; };
    EXPECT_EQ(VMMon_RunVCPU(0), -EINTR);
}

TEST_F(VMMonUser, DescribesTheMonitorToTheLayer) {
    static VMMonInitBlock seen;
    answers[IOCTL_QEV86_INIT_VM] = [](void* record) -> long {
        // The record only holds the block's address. The block is copied during the request
        // because it is the caller's and needn't outlive the call.
        seen = *reinterpret_cast<VMMonInitBlock*>(static_cast<VMMonCell*>(record)->address);
        return 0;
    };
    const uint64_t roots[] = {3, 4};
    // Made-up addresses, which nothing may read through. Only their pages count: 0x7000 / 4,096 is
    // page 7, and 0x2000 bytes are 2 pages.
    const std::span perVM(reinterpret_cast<const std::byte*>(0x7000), 0x2000);
    const std::span perVCPU(reinterpret_cast<const std::byte*>(0x9000), 0x1000);
    EXPECT_TRUE(VMMon_InitVM("image", 2, roots, perVM, perVCPU));
    EXPECT_EQ(seen.length, 5u);
    EXPECT_EQ(seen.headerOffset, 2u);
    EXPECT_EQ(seen.numVCPUs, 2);
    EXPECT_EQ(seen.vcpuValues[1], 4u);
    EXPECT_EQ(seen.regions[0].firstPage, 7u);
    EXPECT_EQ(seen.regions[0].numPages, 2u);
    EXPECT_EQ(seen.regions[1].kind, 2u);
    EXPECT_EQ(seen.regions[1].firstPage, 9u);
    // Two areas were given, so the third region is unused and marked by a first page of all ones.
    EXPECT_EQ(seen.regions[2].firstPage, ~uint64_t{0});
}

TEST_F(VMMonUser, AsksForContiguousPagesByTheirPlace) {
    answers[IOCTL_QEV86_LOCK_PAGE] = [](void* record) -> long {
        // The record brings an address and takes back a page number. Shifting by 12 makes each
        // page's MPN its own address / 4,096, so the third one must be the first plus 2.
        static_cast<VMMonPageLock*>(record)->page >>= 12;
        return 0;
    };
    answers[IOCTL_QEV86_UNLOCK_PAGE] = [](void*) -> long { return 0; };
    // The limits stand on both sides of each step: 0xffffe still gets the first offset and
    // 0xfffff, the last page below 4 GB, the second; the next step is between 0x3ffffffffb and
    // 0x3ffffffffc.
    const struct {
        uint64_t maxMPN;
        off_t mappedAt;
    } cases[] = {{4095, 0x12000000},
                 {0xffffe, 0x12000000},
                 {0xfffff, 0x02000000},
                 {0x3ffffffffb, 0x02000000},
                 {0x3ffffffffc, 0x22000000}};
    for (const auto& row : cases) {
        uint64_t mpns[3];
        void* const pages = VMMon_AllocContigPages(mpns, 3, 2, row.maxMPN);
        ASSERT_NE(pages, nullptr);
        EXPECT_EQ(mappedAt, row.mappedAt) << std::hex << row.maxMPN;
        EXPECT_EQ(mpns[2], (reinterpret_cast<uintptr_t>(pages) >> 12) + 2);
        EXPECT_EQ(VMMon_FreeContigPages(pages, 3), 0);
    }
    openError = EMFILE;
    EXPECT_EQ(VMMon_AllocContigPages(nullptr, 1, 0, 4095), nullptr);
}

TEST_F(VMMonUser, TakesDriversForQueuesByTheirVersion) {
    constexpr unsigned kVersion = 1951;
    constexpr unsigned kInitContext = 1952;
    constexpr unsigned kNotify = 1957;
    constexpr unsigned kVersion2 = 1959;
    // Returns the id, or 0 on failure whatever the variable holds, with the ids of the pending
    // messages. Taking the list empties it, so each attempt shows its own messages only.
    const auto init = [] {
        uint32_t id = 5;
        const int fd = VMMon_VMCIInit(&id, 1);
        std::vector<std::string> ids;
        for (const MsgList_Message& message : Msg_TakeList().messages) {
            ids.push_back(message.id);
        }
        return std::pair(fd < 0 ? 0 : id, ids);
    };
    using Result = std::pair<uint32_t, std::vector<std::string>>;

    EXPECT_EQ(init(), Result(0, {"msg.vmciLinux.noVersion"}));
    answers[kVersion] = [](void*) -> long { return 10 << 16; };
    EXPECT_EQ(init(), Result(0, {"msg.vmciLinux.badVersion"}));
    answers[kVersion] = [](void*) -> long { return 11 << 16; };
    answers[kInitContext] = [](void*) -> long { return -EEXIST; };
    EXPECT_EQ(init(), Result(0, {"msg.vmciLinux.dupEntry"}));
    // The device is opened again after a failed attempt, so an open error still shows here.
    openError = ENOENT;
    EXPECT_EQ(init(), Result(0, {"msg.vmciLinux.openAccessDenied"}));
    openError = 0;

    // Until now this request had no answer and the one for kVersion decided: 10 in the upper half
    // was refused, 11 taken. Here the driver answers with one more than the number it was sent,
    // which is accepted, too.
    answers[kVersion2] = [](void* version) -> long { return *static_cast<uint32_t*>(version) + 1; };
    answers[kInitContext] = [](void* record) -> long {
        // The driver may change the id that was asked for: 5 goes in and 105 comes back.
        static_cast<uint32_t*>(record)[0] += 100;
        return 0;
    };
    EXPECT_EQ(init(), Result(105, {}));
    EXPECT_EQ(init(), Result(105, {}));  // the next machine
    EXPECT_EQ(VMCINotify(1, true), VMCI_FAILED);
    answers[kNotify] = [](void* record) -> long {
        // The two 16-bit fields are at bytes 8 and 10, the result at byte 12. Joining them as
        // decimal digits shows both in one number: 10 is 1 and 0, 12 is 1 and 2.
        const auto* const halves = static_cast<uint16_t*>(record) + 4;
        static_cast<int32_t*>(record)[3] = halves[0] * 10 + halves[1];
        return 0;
    };
    EXPECT_EQ(VMCINotify(1, true), 10);
    EXPECT_EQ(VMCINotifyResource(1, false), 12);
    VMCIDatagram datagram = {};
    EXPECT_EQ(VMCIDatagramSend(&datagram), VMCI_UNAVAILABLE);
    VMCIQueuePairAlloc queues = {};
    EXPECT_EQ(VMMon_VMCIQueuePairAlloc(&queues), VMCI_FAILED);
    // The descriptor is kept from one init to the next, so it has to be closed here for TearDown's
    // count.
    VMMon_VMCIExit();
}

}  // namespace
