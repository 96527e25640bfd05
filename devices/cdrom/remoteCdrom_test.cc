// The packets of a drive whose disc a remote client has, with the test as the client.
#include "devices/cdrom/remoteCdrom.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "devices/disk/disk.h"
#include "lib/lock/userLock.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/pollDefault/pollDefault.h"
#include "qev/main/device/remoteDevice.h"
#include "qev/main/vm.h"

namespace {

using Bytes = std::vector<uint8_t>;
std::vector<Bytes> requests;
uint64_t nowNs = 1'000'000'000;

}  // namespace

uint64_t Hostinfo_MonotonicTimeNS() { return nowNs; }

void RemoteDevice_SendData(Device*, uint32_t, std::span<const uint8_t> payload) {
    requests.emplace_back(payload.begin(), payload.end());
}
bool RemoteDevice_Wait(Device*, int) { return false; }

namespace {

struct Command : CDROMCommand {
    int numDone = 0;
    Bytes data;
};

constexpr DeviceOps kOps = {.powerOff = [](Device*) {}};

class RemoteCDROM : public testing::Test {
  protected:
    void SetUp() override {
        PollDefault_Init();
        theCurrentVM = new VM;
        theCurrentVM->defaultDeviceLock = MXUser_CreateRecLock("devices", 1);
        requests.clear();
    }
    void TearDown() override {
        RemoteCDROM_Drain(&disk_);
        MXUser_DestroyRecLock(theCurrentVM->defaultDeviceLock);
        delete std::exchange(theCurrentVM, nullptr);
        Poll_Exit();
    }

    std::unique_ptr<Command> Send(const Bytes& cdb, SCSIDirection direction, size_t size) {
        auto command = std::make_unique<Command>();
        std::ranges::copy(cdb, command->cdb.begin());
        command->cdbLength = static_cast<uint32_t>(cdb.size());
        command->direction = direction;
        command->data.assign(size, '-');
        command->buffer = command->data;
        command->done = [](CDROMCommand* done) { static_cast<Command*>(done)->numDone++; };
        RemoteCDROM_Send(&disk_, command.get());
        return command;
    }
    void Reply(uint32_t slot, SCSISense sense, uint32_t status, uint16_t transferred,
               uint32_t length, size_t reallySent) {
        Bytes reply(304 + reallySent, 'd');
        std::fill_n(reply.begin(), 304, 0);
        StoreLittleEndian(&reply[4], slot);
        reply[20] = sense.key, reply[21] = sense.asc, reply[22] = sense.ascq;
        StoreLittleEndian(&reply[24], transferred);
        StoreLittleEndian(&reply[288], status);
        StoreLittleEndian(&reply[300], length);
        RemoteCDROMQEV_Callback(&disk_, reply);
        Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
    }
    static uint32_t SlotOf(const Bytes& request) { return LoadLittleEndian<uint32_t>(&request[4]); }

    DiskHandle disk_{"ide1:0", &kOps};
};

constexpr uint32_t kOk = 1975;
const Bytes kRead = {SCSI_READ_10, 0, 0, 0, 0, 0, 0, 0, 2, 0};

TEST_F(RemoteCDROM, RepliesCompletePackets) {
    const struct {
        Bytes cdb;
        SCSISense sense;
        uint32_t status;
        uint16_t transferred;
        uint32_t length;
        size_t reallySent;
        uint32_t numBytes;
        uint8_t key;
    } kCases[] = {
        {kRead, {}, kOk, 4096, 4096, 4096, 4096, 0},
        {kRead, {}, kOk, 4096, 8192, 8192, 4096, 0},  // more than was asked for
        {kRead, {}, kOk, 4096, 4096, 1000, 1000, 0},  // less than it says
        {{SCSI_READ_TOC, 0, 0, 0, 0, 0, 0, 0x10, 0, 0}, {}, kOk, 20, 4096, 4096, 20, 0},
        {kRead, {2, 0x3A, 0}, 1988, 0, 4096, 4096, 0, 2},
        {kRead, {}, 1982, 0, 0, 0, 0, 3},
        {kRead, {}, 12345, 0, 0, 0, 0, 3},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(&row - kCases);
        const auto command = Send(row.cdb, SCSI_DIRECTION_IN, 4096);
        const Bytes& request = requests.back();
        EXPECT_EQ(request.size(), 304u);
        EXPECT_TRUE(std::ranges::equal(row.cdb, std::span(request).subspan(8, row.cdb.size())));
        Reply(SlotOf(request), row.sense, row.status, row.transferred, row.length, row.reallySent);
        EXPECT_EQ(command->numDone, 1);
        EXPECT_EQ(command->sense.key, row.key);
        EXPECT_EQ(command->numBytes, row.numBytes);
        EXPECT_EQ(std::ranges::count(command->data, 'd'), row.numBytes);
    }
}

TEST_F(RemoteCDROM, ForeignRepliesAreDropped) {
    const auto command = Send(kRead, SCSI_DIRECTION_IN, 4096);
    const uint32_t slot = SlotOf(requests.back());
    RemoteCDROMQEV_Callback(&disk_, Bytes(303));
    for (const uint32_t other : {100u, UINT32_MAX, (slot + 1) % 100}) {
        Reply(other, {}, kOk, 0, 4096, 4096);
    }
    EXPECT_EQ(command->numDone, 0);
    Reply(slot, {}, kOk, 0, 4096, 4096);
    Reply(slot, {}, kOk, 0, 4096, 4096);
    EXPECT_EQ(command->numDone, 1);
}

TEST_F(RemoteCDROM, AClientMayTakeItsTimeOnce) {
    const auto wait = [](uint64_t seconds) {
        for (; seconds > 0; seconds--) {
            nowNs += 1'000'000'000;
            Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
            Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
        }
    };
    const auto slow = Send(kRead, SCSI_DIRECTION_IN, 4096);
    wait(50);
    EXPECT_EQ(slow->numDone, 0);
    wait(15);
    EXPECT_EQ(slow->numDone, 1);
    EXPECT_EQ(slow->sense.asc, 0x3A);
    const auto next = Send(kRead, SCSI_DIRECTION_IN, 4096);
    wait(3);
    EXPECT_EQ(next->numDone, 1);

    const auto answered = Send(kRead, SCSI_DIRECTION_IN, 4096);
    Reply(SlotOf(requests.back()), {}, kOk, 0, 4096, 4096);
    EXPECT_EQ(answered->numBytes, 4096u);
    const auto patient = Send(kRead, SCSI_DIRECTION_IN, 4096);
    wait(50);
    EXPECT_EQ(patient->numDone, 0);
}

TEST_F(RemoteCDROM, WithoutItsClientTheDriveIsEmpty) {
    std::vector<std::unique_ptr<Command>> commands;
    for (int i = 0; i < 101; i++) {
        commands.push_back(Send(kRead, SCSI_DIRECTION_IN, 4096));
    }
    EXPECT_EQ(requests.size(), 100u);  // the last one has no slot
    Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
    EXPECT_EQ(commands.back()->numDone, 1);
    EXPECT_EQ(commands.front()->numDone, 0);
    RemoteCDROM_Disconnect(&disk_);
    RemoteCDROM_Drain(&disk_);
    for (const auto& command : commands) {
        EXPECT_EQ(command->numDone, 1);
        EXPECT_EQ(command->sense.key, 2);
        EXPECT_EQ(command->sense.asc, 0x3A);
    }
}

}  // namespace
