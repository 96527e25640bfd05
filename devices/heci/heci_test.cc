// The HECI device, with the test in the places of the guest's driver and of the host's engine. The
// engine has a client 1, which sends every message back, and a client 7 with a fixed address.
#include <fcntl.h>
#include <gmock/gmock.h>

#include <cerrno>
#include <deque>

#include "devices/heci/heciHost.h"
#include "devices/pci/testing/pciGuest.h"
#include "qev/checkpoint/testing/testCheckpoint.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

bool hasEngine = true;
std::deque<std::vector<uint8_t>> echoes;

}  // namespace

int HECIHost_Open() { return hasEngine ? open("/dev/null", O_RDWR) : (errno = ENOENT, -1); }
bool HECIHost_Enumerate(int, HECIClientMap* clients) { return *clients = {0x82}, true; }
bool HECIHost_GetProperties(int, uint8_t client, HECIClientProperties* properties) {
    *properties = {.protocol = {client},
                   .maxConnections = 3,
                   .fixedAddress = client == 7,
                   .maxMessageLength = 600};
    return true;
}
bool HECIHost_Connect(int, const std::array<uint8_t, 16>& protocol) { return protocol[0] == 1; }
ssize_t HECIHost_Read(int, void* buffer, size_t size) {
    if (echoes.empty()) {
        errno = EAGAIN;
        return -1;
    }
    const std::vector<uint8_t> message = echoes.front();
    echoes.pop_front();
    EXPECT_LE(message.size(), size);
    memcpy(buffer, message.data(), message.size());
    return static_cast<ssize_t>(message.size());
}
ssize_t HECIHost_Write(int, const void* buffer, size_t size) {
    const auto* const bytes = static_cast<const uint8_t*>(buffer);
    echoes.emplace_back(bytes, bytes + size);
    return static_cast<ssize_t>(size);
}

namespace {

constexpr uint64_t kBar = 0xF0000000;
constexpr uint64_t kHostWindow = kBar;
constexpr uint64_t kHostControl = kBar + 4;
constexpr uint64_t kMEWindow = kBar + 8;
constexpr uint64_t kMEControl = kBar + 12;
constexpr uint32_t kComplete = 1u << 31;

class HECI : public pciGuest::Guest {
  protected:
    bool PowerOn() {
        Start("heci.present = TRUE\n");
        echoes.clear();
        return PowerOnModule("DevicePowerOn");
    }
    void MapBar() {
        WriteConfig(BdfOf("heci"), PCI_REG_BAR0, kBar);
        WriteConfig(BdfOf("heci"), PCI_REG_COMMAND, kPCICommandMemory);
        TakeOverMap();
    }
    void Boot() {
        ASSERT_TRUE(PowerOn());
        MapBar();
        Write(kHostControl, 4, 0x10);
        Write(kHostControl, 4, 0x0A);
    }
    // One piece of a message, and what the device answers.
    std::vector<uint32_t> Send(std::initializer_list<uint32_t> dwords) {
        for (const uint32_t dword : dwords) {
            Write(kHostWindow, 4, dword);
        }
        Write(kHostControl, 4, 0x0E);
        return Receive();
    }
    std::vector<uint32_t> Receive() {
        std::vector<uint32_t> answer;
        const uint64_t control = Read(kMEControl, 4);
        for (uint64_t i = control >> 8 & 0xFF; i < (control >> 16 & 0xFF); i++) {
            answer.push_back(static_cast<uint32_t>(Read(kMEWindow, 4)));
        }
        Write(kHostControl, 4, 0x0E);  // fetches the next
        return answer;
    }
    bool IsMEInReset() { return (Read(kMEControl, 4) & 0x10) != 0; }
};

TEST_F(HECI, WithoutAnEngineThereIsNoDevice) {
    hasEngine = false;
    EXPECT_FALSE(PowerOn());
    EXPECT_THAT(machineTest::posted,
                ElementsAre("msg.heciLinux.openFailed", "msg.heci.createAdapter"));
    hasEngine = true;
}

TEST_F(HECI, TheDriverStartsTheBus) {
    ASSERT_TRUE(PowerOn());
    MapBar();
    EXPECT_EQ(Read(kMEControl, 4), 0x80000009u);
    EXPECT_EQ(Read(kHostControl, 2), 0xFFFFu);
    Write(kHostControl, 4, 0x10);
    EXPECT_EQ(Read(kHostControl, 4), 0x80000012u);
    Write(kHostControl, 4, 0x0A);
    EXPECT_THAT(Send({0x80040000, 0x01000001}), ElementsAre(0x80040000, 0x01000181));
    EXPECT_THAT(Send({0x80040000, 4}), testing::Contains(0x82u));
    const std::vector<uint32_t> properties = Send({0x80040000, 0x0105});
    ASSERT_EQ(properties.size(), 8u);
    EXPECT_EQ(properties[7], 600u);
}

TEST_F(HECI, MessagesReachTheClientAndComeBack) {
    Boot();
    const std::pair<uint32_t, uint32_t> kConnects[] = {
        {0x050006, 4}, {0x050206, 1}, {0x050706, 4}, {0x000106, 4}, {0x050106, 0}};
    for (const auto& [request, status] : kConnects) {
        EXPECT_THAT(Send({0x80040000, request}),
                    ElementsAre(0x80040000, request | 0x80 | status << 24));
    }
    EXPECT_THAT(Receive(), ElementsAre(0x80080000, 0x050108, 0));
    EXPECT_THAT(Send({0x80040000, 0x050106}), ElementsAre(0x80040000, 0x02050186));

    EXPECT_THAT(Send({kComplete | 6 << 16 | 0x0501, 0x11223344, 0x5566}),
                ElementsAre(0x80080000, 0x050108, 0));
    EXPECT_THAT(Send({0x80080000, 0x050108, 0}),
                ElementsAre(kComplete | 6 << 16 | 0x0501, 0x11223344, 0x5566));
    Send({0x80080000, 0x050108, 0});
    echoes.push_back({1});
    RunTimers();
    EXPECT_THAT(Receive(), ElementsAre(kComplete | 1 << 16 | 0x0501, 1));

    EXPECT_THAT(Send({0x80040000, 0x050107}), ElementsAre(0x80040000, 0x050187));
}

TEST_F(HECI, AnEndlessMessageEndsTheConnection) {
    Boot();
    Send({0x80040000, 0x050106});
    Receive();
    for (int i = 0; i < 2; i++) {
        Write(kHostWindow, 4, 400 << 16 | 0x0501);
        for (int dword = 0; dword < 100; dword++) {
            Write(kHostWindow, 4, dword);
        }
        Write(kHostControl, 4, 0x0E);
    }
    EXPECT_THAT(Receive(), ElementsAre(0x80040000, 0x050107));
    EXPECT_THAT(echoes, IsEmpty());
    EXPECT_FALSE(IsMEInReset());
}

TEST_F(HECI, BrokenMessagesResetTheEngine) {
    const std::vector<uint32_t> kCases[] = {
        std::vector<uint32_t>(129),         // more than the buffer takes
        {0x81FF0000, 0},                    // longer than what was written
        {0x80040000, 0x0A},                 // an unknown command
        {0x80000000},                       // an empty one
        {0x80040001, 0x01000001},           // to a client, without a connection
        {0x00020000, 1},                    // a piece that isn't whole dwords
        {0x00080000, 0, 0, 0x80040000, 0},  // too long for a command
    };
    for (const std::vector<uint32_t>& dwords : kCases) {
        Boot();
        for (const uint32_t dword : dwords) {
            Write(kHostWindow, 4, dword);
        }
        Write(kHostControl, 4, 0x0E);
        EXPECT_TRUE(IsMEInReset()) << &dwords - kCases;
    }
}

TEST_F(HECI, ADriverThatNeverReadsIsStopped) {
    Boot();
    for (int i = 0; i < 3000 && !IsMEInReset(); i++) {
        Write(kHostWindow, 4, 0x80040000);
        Write(kHostWindow, 4, 4);
        Write(kHostControl, 4, 0x0E);
    }
    EXPECT_TRUE(IsMEInReset());
}

TEST_F(HECI, AResetForgetsTheDriver) {
    Boot();
    Send({0x80040000, 0x050106});
    Write(kHostControl, 4, 0x09);
    EXPECT_EQ(LineCount(PCI_GetIntxRoute(PCI_LookupFunction(BdfOf("heci")))), 1u);
    Device* const device = Device_Lookup("heci");
    device->ops->reset(device);
    EXPECT_EQ(LineCount(PCI_GetIntxRoute(PCI_LookupFunction(BdfOf("heci")))), 0u);
    EXPECT_EQ(ReadConfig(BdfOf("heci"), PCI_REG_COMMAND), 0u);
    EXPECT_EQ(ReadConfig(BdfOf("heci"), PCI_REG_BAR0), 0u);
    MapBar();
    EXPECT_EQ(Read(kMEControl, 4), 0x80000009u);
    EXPECT_EQ(Read(kHostControl, 4), 0x80000000u);
}

TEST_F(HECI, ARestoredDriverStartsAgain) {
    Boot();
    TestCheckpoint saved;
    ASSERT_EQ(saved.Save("heci"), CHECKPOINT_DONE);
    ASSERT_TRUE(PowerOn());
    ASSERT_EQ(saved.Restore("heci"), CHECKPOINT_DONE);
    TakeOverMap();
    EXPECT_TRUE(IsMEInReset());
    saved.Set("hcsr", 0x80FF0000u);
    EXPECT_EQ(saved.Restore("heci"), CHECKPOINT_FAILED);
}

}  // namespace
