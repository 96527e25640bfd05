// Ports and accesses to them, with the test in the monitor's place.
#include "vmcore/ports/ioSpace.h"

#include <gmock/gmock.h>

#include <functional>
#include <memory>
#include <numeric>
#include <string>
#include <thread>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/log/capturedLog.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/main/device/device.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/monitorAction.h"
#include "vmcore/monitorLoop.h"
#include "vmcore/ports/ioSpaceShared.h"
#include "vmcore/testing/fakeSharedArea.h"
#include "vmcore/userCalls.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Counts messages of the one kind that the tests look for; SetUp clears it after the module's
// power-on.
int messages;
// What MonitorLoop_VCPUsRunning answers. While it is false, a change of the table is compacted
// within the call that makes it.
bool running;
std::vector<uint8_t> guestMemory;
// The lengths of the mappings asked of PhysMem_GetRegion, in order, which show how a string
// operation was cut up.
std::vector<size_t> pieces;

}  // namespace

void MonitorAction_EnqueueMsg(const MonitorActionMsg& msg, int) {
    messages += msg.kindWord == 0x8018;
}
bool MonitorLoop_VCPUsRunning() { return running; }
uint8_t* PhysMem_GetRegion(uint32_t region, uint64_t offset, uint64_t length, uint32_t,
                           PhysMemHandle*) {
    EXPECT_EQ(region, 1u);
    pieces.push_back(length);
    // Indexing the last byte with at() makes a piece that runs past the memory throw; the
    // subtraction then leads back to its start. For offset 4196 and length 3996 that is byte 8191
    // less 3995, which is 4196 again.
    return &guestMemory.at(offset + length - 1) - (length - 1);
}
void PhysMem_Release(PhysMemHandle*) {}

namespace {

// `data` points to a std::function, so a test can swap the behaviour of a port after registering
// it. The tests that register this with null data compare its address and must not let it be
// called.
uint32_t Serve(void* data, uint16_t port, uint32_t count, uint32_t size, uint32_t direction,
               void* buffer) {
    return (
        *static_cast<std::function<uint32_t(uint16_t, uint32_t, uint32_t, uint32_t, uint8_t*)>*>(
            data))(port, count, size, direction, static_cast<uint8_t*>(buffer));
}
// Claims every element without touching the buffer. Its address tells a newer registration from
// one with Serve.
uint32_t ServeOther(void*, uint16_t, uint32_t count, uint32_t, uint32_t, void*) { return count; }

class IOSpace : public testing::Test {
  protected:
    // The shared area has to be there before the module powers on, since the table lives in it.
    // The counters and the log are cleared last, so that tests see what they cause themselves.
    void SetUp() override {
        fakeSharedArea::PowerOn(1);
        vm_.numVCPUs = 1;
        theCurrentVM = &vm_;
        MX_Setup();
        ASSERT_TRUE(PowerOnModule("IOSpace"));
        messages = 0;
        running = true;  // the monitor asks for compactions
        capturedLog.clear();
        pieces.clear();
    }
    // Goes the opposite way to SetUp. theCurrentVM is cleared because it points to a member of the
    // fixture, which ends with the test.
    void TearDown() override {
        DevicesPowerOffAll();
        MX_Teardown();
        fakeSharedArea::PowerOff();
        theCurrentVM = nullptr;
    }

    void Register(uint16_t port, uint32_t owner, MXRecLock* lock = nullptr,
                  IOSpaceHandler handler = ServeOther) {
        IOSpace_RegisterPortMonLock({.port = port, .name = "test", .owner = owner}, lock, handler,
                                    nullptr);
    }
    // Null when nobody serves the port. The cast holds for ports served by the process, whose
    // entry carries the address of an IOSpaceUserCallback; for a monitor callback the field means
    // something else.
    static IOSpaceHandler HandlerOf(uint16_t port) {
        IOSpaceEntry entry;
        return IOSpace_Find(port, &entry)
                   ? reinterpret_cast<IOSpaceUserCallback*>(entry.handler)->handler
                   : nullptr;
    }
    // Stands in for the monitor, which would make this user call after the message about a changed
    // table.
    void Compact() { UserCall_GetEntry(USERCALL_COMPACT_PORTS)->handler(&block_); }

    // Looks the port up as the monitor would and fills in the block that Access passes on. There
    // is one block: the next Request wipes it, so results have to be read before that.
    IOSpaceUserRequest* Request(uint16_t port, uint32_t count, uint32_t size, uint32_t direction) {
        IOSpaceEntry entry;
        EXPECT_TRUE(IOSpace_Find(port, &entry));
        block_ = {};
        auto* request = block_.As<IOSpaceUserRequest>();
        request->portOrValue = port;
        request->handler = entry.handler;
        request->count = count;
        request->size = size;
        request->direction = direction;
        return request;
    }
    void Access() { UserCall_GetEntry(USERCALL_PORT_ACCESS)->handler(&block_); }

    VM vm_;
    UserCallBlock block_ = {};
};

// Both registrations share one entry after compaction, and the owner of the newer one decides
// whether the port goes. If the older owner leaves first, the port stays served; if the newer one
// leaves, the older doesn't come back, and its own call then finds no port.
TEST_F(IOSpace, TheNewerOfTwoRegistrationsServes) {
    const struct {
        bool lock;
        uint32_t secondOwner;
        std::vector<uint32_t> unregister;
        std::vector<const char*> logged;  // for each
        std::vector<bool> served;         // after each
    } kCases[] = {
        {false, 6, {5, 6}, {"leaving callback", ""}, {true, false}},
        {true, 6, {5, 6}, {"leaving callback", ""}, {true, false}},
        {false, 5, {5}, {"dropping all callbacks"}, {false}},
        {true,
         6,
         {6, 5},
         {"dropping all callbacks", "unreg. non-registered port 0x60"},
         {false, false}},
    };
    auto* lock = SharedArea_GetPerVM<MXRecLock>("testLock");
    for (const auto& row : kCases) {
        SCOPED_TRACE(&row - kCases);
        Register(0x60, 5, row.lock ? lock : nullptr, Serve);
        Register(0x60, row.secondOwner, row.lock ? lock : nullptr);
        EXPECT_THAT(capturedLog, HasSubstr("IOSPACE: 2nd registration for port 0x60 (test), old "));
        EXPECT_EQ(HandlerOf(0x60), ServeOther);
        Compact();
        EXPECT_EQ(theIOSpace->live, 1);
        EXPECT_EQ(theIOSpace->length, 1);
        // Bit 7 says that there was a second registration, and the low seven bits hold 2. Count()
        // shifts 0x82 left to 0x04 within eight bits and back to 2.
        EXPECT_EQ(theIOSpace->entries[0].countByte, 0x82);
        for (size_t i = 0; i < row.unregister.size(); i++) {
            capturedLog.clear();
            IOSpace_UnregisterPorts(0x60, 1, row.unregister[i]);
            EXPECT_THAT(capturedLog, HasSubstr(row.logged[i]));
            EXPECT_EQ(HandlerOf(0x60), row.served[i] ? ServeOther : nullptr);
        }
        Compact();
        EXPECT_EQ(theIOSpace->live, 0);
        EXPECT_EQ(theIOSpace->length, 0);
    }
}

TEST_F(IOSpace, PortsOfOthersStay) {
    Register(0x60, 5);
    Compact();
    IOSpace_UnregisterPorts(0x60, 1, 6);
    EXPECT_EQ(HandlerOf(0x60), ServeOther);
    EXPECT_EQ(capturedLog, "");
    // Even a call that removes nothing leaves the table unsorted, and with virtual CPUs running it
    // waits for the next compaction.
    EXPECT_EQ(theIOSpace->sorted, 0);
}

TEST_F(IOSpace, TheMonitorHearsOfTheFirstChangeUntilTheTableIsSorted) {
    // Port 0x20 comes twice and out of order, so compaction has to sort as well as merge: four
    // registrations become three entries.
    for (uint16_t port : {0x80, 0x20, 0x40, 0x20}) {
        Register(port, port);
    }
    EXPECT_EQ(messages, 1);
    Compact();
    EXPECT_EQ(theIOSpace->sorted, 1);
    std::vector<int> ports;
    for (int i = 0; i < theIOSpace->length; i++) {
        ports.push_back(theIOSpace->entries[i].port);
    }
    EXPECT_THAT(ports, ElementsAre(0x20, 0x40, 0x80));
    EXPECT_EQ(HandlerOf(0x40), ServeOther);
    EXPECT_EQ(HandlerOf(0x41), nullptr);

    // Without virtual CPUs nobody would ask for it.
    running = false;
    IOSpace_UnregisterPorts(0x40, 1, 0x40);
    EXPECT_EQ(messages, 2);
    EXPECT_EQ(theIOSpace->sorted, 1);
    EXPECT_EQ(theIOSpace->length, 2);
}

// A handler that computes with the place of its ports must not see an access to where they were.
TEST_F(IOSpace, AnAccessThatWaitedForTheLockFindsThePortsAsTheyAreNow) {
    auto* lock = SharedArea_GetPerVM<MXRecLock>("testLock");
    // The access takes the MXRecLock underneath, so the test can hold that one directly and watch
    // its state.
    const std::unique_ptr<MXUserRecLock> bound(MX_CreateBoundRecLock(lock, 611));
    const auto vmLock = std::make_unique<MXRecLock>();
    const std::unique_ptr<MXUserRecLock> boundVMLock(MX_CreateBoundRecLock(vmLock.get(), 1000));
    vm_.vmLock = boundVMLock.get();
    const struct {
        MXUserRecLock* lock;
        uint16_t flags;
        MXRecLock* held;
    } kCases[] = {{bound.get(), 0, lock}, {nullptr, IOSPACE_VM_LOCK, vmLock.get()}};
    for (const auto& row : kCases) {
        const IOSpacePort port = {
            .port = 0x1000, .name = "test", .owner = 5, .flags = row.flags, .lock = row.lock};
        // Kept across both rounds, so the second one also shows that an answer remembered from the
        // first isn't used after the table has changed. The two guest threads never overlap,
        // because the first is joined before the next starts.
        IOSpaceLookups lookups;
        for (const bool replaced : {false, true}) {
            IOSpace_RegisterPort(port, Serve, nullptr);
            // Taken before the thread starts, so that its access can't get through while the old
            // registration is in place.
            MX_LockRec(row.held);
            std::thread guest([&] {
                const IOSpaceAccessScope access(port.port, &lookups);
                ASSERT_EQ(access.Entry() != nullptr, replaced);
                if (replaced) {
                    EXPECT_TRUE(MX_IsLockedByCurThreadRec(row.held));
                    const uint64_t handler = access.Entry()->handler;
                    EXPECT_EQ(reinterpret_cast<IOSpaceUserCallback*>(handler)->handler, ServeOther);
                }
            });
            // The ports may change only once the guest thread is waiting for the lock. Changed
            // earlier, they might be looked up in their new state, and the test would prove
            // nothing.
            while (row.held->lock.state != 2) {
                std::this_thread::yield();
            }
            IOSpace_UnregisterPorts(port.port, 1, port.owner);
            if (replaced) {
                IOSpace_RegisterPort(port, ServeOther, nullptr);
            }
            MX_UnlockRec(row.held);
            guest.join();
            EXPECT_EQ(row.held->lock.state, 0);
        }
        IOSpace_UnregisterPorts(port.port, 1, port.owner);
    }
    // The bound lock ends with this function, before TearDown runs with the same VM.
    vm_.vmLock = nullptr;
}

TEST_F(IOSpace, AGuestCanMoveADeviceWithoutEnd) {
    // With one virtual CPU there is room for 622 registrations, and nobody calls Compact here, so
    // the 3,000 moves work only if the table makes room by itself.
    for (int i = 0; i < 3000; i++) {
        Register(static_cast<uint16_t>(0x1000 + i), 5);
        IOSpace_UnregisterPorts(static_cast<uint16_t>(0x1000 + i), 1, 5);
    }
    // Nor does it matter how many devices it puts into one place.
    for (uint32_t owner = 2; owner < 200; owner++) {
        // These 198 registrations of one port exceed 63, the highest count that seven signed bits
        // can hold.
        Register(0x60, owner);
    }
    EXPECT_EQ(HandlerOf(0x60), ServeOther);
}

TEST_F(IOSpace, ARangeIsServedByItsFirstPort) {
    auto* data = SharedArea_GetPerVM<uint64_t>("testData");
    const uint32_t callback = SCB_GetHandle("Test");
    IOSpace_RegisterPortRangeSCB({.port = 0x1000, .name = "range", .owner = 7, .flags = 0x100}, 8,
                                 callback, data);
    IOSpaceEntry entry;
    ASSERT_TRUE(IOSpace_Find(0x1007, &entry));
    EXPECT_EQ(entry.port, 0x1000);
    // The 0x100 of the registration and IOSPACE_ENTRY_CHANGED, as no compaction has run. Without
    // the process and user flags the handler is an address in the monitor.
    EXPECT_EQ(entry.flags, 0x120);
    EXPECT_EQ(entry.handler, SCB_GetCallback(callback));
    EXPECT_EQ(SharedArea_FromRef<uint64_t>(entry.data), data);
    EXPECT_FALSE(IOSpace_Find(0x1008, &entry));
    IOSpace_UnregisterPorts(0x1000, 8, 7);
    EXPECT_FALSE(IOSpace_Find(0x1003, &entry));
    EXPECT_EQ(capturedLog, "");
}

TEST_F(IOSpace, RangesInOnePlaceTakeTurns) {
    const uint32_t callback = SCB_GetHandle("Test");
    const auto place = [&](uint32_t owner, uint32_t count) {
        IOSpace_RegisterPortRangeSCB({.port = 0x1000, .name = "range", .owner = owner}, count,
                                     callback, nullptr);
    };
    place(5, 16);
    IOSpaceEntry entry;
    // Together with the first placement this makes 193 ranges, while the table holds 96, so ranges
    // that were given up must be used again.
    for (int i = 0; i < kIOSpacePortRanges; i++) {
        place(6, 4);
        // Owner 5 leaves all 16 ports, but the first four are now served by the newer range of
        // owner 6. Port 0x1003 therefore stays and 0x1004 goes.
        IOSpace_UnregisterPorts(0x1000, 16, 5);
        EXPECT_TRUE(IOSpace_Find(0x1003, &entry));
        EXPECT_FALSE(IOSpace_Find(0x1004, &entry));
        place(5, 16);
        IOSpace_UnregisterPorts(0x1000, 4, 6);
        EXPECT_TRUE(IOSpace_Find(0x100F, &entry));
    }
}

TEST_F(IOSpace, SharedSlotsGoWithTheirPort) {
    IOSpaceSharedPort* slot = IOSpace_AllocSharedPort(0x24, 1, 2);
    EXPECT_NE(IOSpace_AllocSharedPort(0x24, 1, 2), slot);
    IOSpace_RegisterSharedPort(slot, {.port = 0x3000, .name = "slot", .owner = 9, .flags = 0x80},
                               ServeOther, nullptr);
    IOSpaceEntry entry;
    ASSERT_TRUE(IOSpace_Find(0x3000, &entry));
    // 0x2F is made up of stored writes (0x1), slot (0x2), process (0x4), user callback (0x8) and
    // changed (0x20); the caller asked for 0x80 alone.
    EXPECT_EQ(entry.flags, 0x80 | 0x2F);
    EXPECT_EQ(SharedArea_FromRef<IOSpaceSharedPort>(entry.sharedValue), slot);
    EXPECT_EQ(slot->kind, 0x824);
    EXPECT_EQ(slot->status, 3);
    EXPECT_EQ(slot->port, 0x3000);
    IOSpace_UnregisterSharedPort(0x3000, slot, 9);
    // Unregistering takes away the registered bit and leaves the slot allocated, so it still
    // belongs to the caller until it is freed.
    EXPECT_EQ(slot->status, 1);
    EXPECT_FALSE(IOSpace_Find(0x3000, &entry));
    IOSpace_FreeSharedPort(slot);
    EXPECT_EQ(IOSpace_AllocSharedPort(1, 0, 0), slot);
}

TEST_F(IOSpace, HandlersServeAccesses) {
    std::function<uint32_t(uint16_t, uint32_t, uint32_t, uint32_t, uint8_t*)> handler;
    IOSpace_RegisterPort({.port = 0x1F0, .name = "data", .owner = 1}, Serve, &handler);

    uint32_t written = 0;
    handler = [&](uint16_t port, uint32_t count, uint32_t size, uint32_t, uint8_t* buffer) {
        EXPECT_EQ(port, 0x1F0);
        memcpy(&written, buffer, size);
        return count;
    };
    // A single write carries its data in this field. With a size of 2 the handler copies the low
    // two bytes, 0x5678.
    Request(0x1F0, 1, 2, IOSPACE_OUT)->offsetOrValue = 0x12345678;
    Access();
    EXPECT_EQ(written, 0x5678u);

    handler = [](uint16_t, uint32_t count, uint32_t, uint32_t, uint8_t* buffer) {
        *buffer = 0x42;
        return count;
    };
    IOSpaceUserRequest* request = Request(0x1F0, 1, 1, IOSPACE_IN);
    Access();
    EXPECT_EQ(request->portOrValue & 0xFF, 0x42u);

    // 5,000 bytes from 100 on, at most 300 elements at a time.
    guestMemory.assign(16384, 0);
    std::vector<uint8_t> expected(guestMemory);
    // `next` lives on between calls, so the bytes run on wherever the access is cut, and a lost or
    // repeated element shows up in the comparison.
    handler = [next = uint8_t{0}](uint16_t, uint32_t count, uint32_t size, uint32_t,
                                  uint8_t* buffer) mutable {
        count = std::min(count, 300u);
        std::iota(buffer, buffer + count * size, next);
        next = static_cast<uint8_t>(next + count * size);
        return count;
    };
    std::iota(&expected[4096 + 100], &expected[8192], uint8_t{0});
    // The second page goes on where the first ended: after 3996 bytes the pattern stands at 3996
    // modulo 256, which is 156.
    std::iota(&expected[12288], &expected[12288 + 1004], static_cast<uint8_t>(3996));
    request = Request(0x1F0, 2500, 2, IOSPACE_IN);
    request->isString = 1;
    request->numPages = 2;
    request->offsetOrValue = 100;
    // Pages 1 and 3 aren't neighbours, so they can't be mapped in one piece: 3996 bytes are left
    // in the first after offset 100, and 1004 go to the second.
    request->pages[0] = PhysMem_BPN(1, 1);
    (&request->pages[0])[1] = PhysMem_BPN(1, 3);
    Access();
    EXPECT_THAT(pieces, ElementsAre(3996, 1004));
    EXPECT_EQ(guestMemory, expected);

    std::string text;
    handler = [&](uint16_t, uint32_t count, uint32_t, uint32_t, uint8_t* buffer) {
        // This replaces the text instead of adding to it, so the comparison below holds only if
        // one call brings all 40,000 elements.
        text.assign(reinterpret_cast<char*>(buffer), count);
        return count;
    };
    guestMemory.assign(65536, 'x');
    request = Request(0x1F0, 40000, 1, IOSPACE_OUT);
    request->isString = 1;
    request->numPages = 10;
    for (uint32_t page = 0; page < 10; page++) {
        (&request->pages[0])[page] = PhysMem_BPN(1, page);
    }
    Access();
    EXPECT_EQ(text, std::string(40000, 'x'));
}

TEST_F(IOSpace, WhatNobodyServesReadsAsOnes) {
    std::function<uint32_t(uint16_t, uint32_t, uint32_t, uint32_t, uint8_t*)> handler =
        [](uint16_t, uint32_t, uint32_t, uint32_t, uint8_t*) { return 0u; };
    IOSpace_RegisterPort({.port = 0x10, .name = "stuck", .owner = 1}, Serve, &handler);
    // A null handler can be registered, and the port is then found like others. Accesses to it are
    // logged, unlike those that a handler ends by returning 0.
    IOSpace_RegisterPort({.port = 0x11, .name = "none", .owner = 1}, nullptr, nullptr);
    for (uint16_t port : {0x10, 0x11}) {
        IOSpaceUserRequest* request = Request(port, 1, 4, IOSPACE_IN);
        Access();
        // The field held the port number before the call, so all ones show that a result was
        // written.
        EXPECT_EQ(request->portOrValue, UINT32_MAX);
        Request(port, 1, 4, IOSPACE_OUT);
        Access();
    }
    EXPECT_EQ(capturedLog,
              "IOSpace: Port 0x11 read, but no callback function!\n"
              "IOSpace: Port 0x11 written, but no callback function!\n");
}

}  // namespace
