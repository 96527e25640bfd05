// The process's end of sockets, with the test as a program in the guest.
#include <gmock/gmock.h>

#include <atomic>
#include <cerrno>
#include <random>
#include <thread>

#include "devices/crosstalk/vmciInt.h"
#include "devices/pci/testing/pciGuest.h"
#include "devices/vsock/vsockSocket.h"
#include "lib/misc/encoding/littleEndian.h"
#include "qev/checkpoint/testing/testCheckpoint.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using Bytes = std::vector<uint8_t>;
constexpr uint32_t kContext = 4660, kPort = 5000, kGuestPort = 3000;
constexpr uint64_t kFirstPage = 0x100;
constexpr uint64_t kSize = 8192;
constexpr char kSettings[] = "vmci0.present = TRUE\nvmci0.id = 4660\n";

class VSock : public pciGuest::Guest {
  protected:
    void SetUp() override { PowerOn(); }
    void PowerOn() {
        Start(kSettings);
        ASSERT_TRUE(PowerOnModule("DevicePowerOn"));
        ASSERT_TRUE(PowerOnModule("VSock"));
        WriteConfig(BdfOf("vmci0"), PCI_REG_COMMAND, kPCICommandBusMaster);
    }
    static int32_t Ask(uint32_t resource, const Bytes& payload) {
        const RecLockScope lock(Device_GetDefaultLock());
        Bytes datagram =
            VMCIEncode({{kVMCIHostContext, resource}, {kContext, kVSockGuestResource}, payload});
        return VMCIDispatch(vmciCurrentDevice, datagram);
    }
    static int32_t Send(VSockPacketType type, uint64_t argument = 0, uint16_t protocols = 0,
                        uint32_t from = kGuestPort, uint32_t to = kPort) {
        Bytes packet(32);
        packet[0] = 1;
        packet[1] = type;
        StoreLittleEndian(packet.data() + 2, protocols);
        StoreLittleEndian(packet.data() + 4, from);
        StoreLittleEndian(packet.data() + 8, to);
        StoreLittleEndian(packet.data() + 16, argument);
        return Ask(15, packet);
    }
    // The types of the packets that the guest has got.
    static std::vector<int> Take() {
        std::vector<int> types;
        for (const Bytes& datagram : std::exchange(vmciCurrentDevice->pending, {})) {
            if (VMCIDecode(datagram).source.resource == 15) {
                types.push_back(datagram[25]);
            }
        }
        vmciCurrentDevice->pendingBytes = 0;
        return types;
    }
    static Bytes AllocRequest(uint64_t handle, uint64_t size, uint32_t peer = 0) {
        const uint64_t numPages = 2 * (size / kPageSize + 1);
        const uint64_t header[] = {handle, peer, size, size, numPages};
        const uint64_t numListed = std::min<uint64_t>(numPages, 16);
        Bytes request(sizeof header + numListed * 4);
        memcpy(request.data(), header, sizeof header);
        for (uint64_t i = 0; i < numListed; i++) {
            StoreLittleEndian(request.data() + sizeof header + i * 4,
                              static_cast<uint32_t>(kFirstPage + (handle >> 32) * 16 + i));
        }
        return request;
    }
    static uint64_t Alloc(uint32_t id, uint64_t size = kSize, uint32_t peer = 0,
                          uint32_t context = kContext) {
        const uint64_t handle = uint64_t{id} << 32 | context;
        EXPECT_EQ(Ask(VMCI_RESOURCE_QUEUE_PAIR_ALLOC, AllocRequest(handle, size, peer)),
                  VMCI_SUCCESS);
        return handle;
    }
    static int32_t Detach(uint64_t handle) {
        Bytes request(sizeof handle);
        StoreLittleEndian(request.data(), handle);
        return Ask(VMCI_RESOURCE_QUEUE_PAIR_DETACH, request);
    }
    static VSockRef Listen(uint32_t backlog = 5) {
        const RecLockScope lock(Device_GetDefaultLock());
        VSockRef listener;
        EXPECT_EQ(VSockSocket_Create(VSockType::Stream, &listener), 0);
        VSockSocket_SetEventCallback(
            listener.get(), [](void*, uint32_t) {}, nullptr);
        EXPECT_EQ(VSockSocket_Bind(listener, kPort), 0);
        EXPECT_EQ(VSockSocket_Listen(listener, backlog), 0);
        return listener;
    }
    static VSockRef Accept(const VSockRef& listener) {
        VSockRef socket;
        std::ignore = VSockSocket_Accept(listener.get(), &socket);
        return socket;
    }
    // The guest's own view of the first queue pair.
    static VMCIQueuePair GuestEnd(const VSockRef& socket) {
        VMCIQueuePair guest = *socket->queuePair;
        std::rotate(guest.pages.begin(),
                    guest.pages.begin() + static_cast<ptrdiff_t>(guest.numProducePages),
                    guest.pages.end());
        return guest;
    }
};

TEST_F(VSock, TakesOnlyTheQueuesThatWereAgreed) {
    const VSockRef listener = Listen();
    const uint64_t wrongSize = Alloc(1, 4096);
    const uint64_t right = Alloc(2);
    EXPECT_EQ(Send(VSOCK_PACKET_REQUEST, kSize, 1), VMCI_ERROR_INVALID_ARGS);  // not of this type
    EXPECT_THAT(Take(), ElementsAre(VSOCK_PACKET_RESET));
    for (const uint64_t handle : {wrongSize, right + 1}) {
        Send(VSOCK_PACKET_REQUEST2, kSize, 1);
        Send(VSOCK_PACKET_OFFER, handle);
        EXPECT_THAT(Take(), ElementsAre(VSOCK_PACKET_NEGOTIATE2, VSOCK_PACKET_RESET));
    }
    Send(VSOCK_PACKET_REQUEST2, kSize, 1);
    Send(VSOCK_PACKET_OFFER, right);
    EXPECT_THAT(Take(), ElementsAre(VSOCK_PACKET_NEGOTIATE2, VSOCK_PACKET_ATTACH));
    Send(VSOCK_PACKET_REQUEST, kSize, 0, kGuestPort + 1);
    Send(VSOCK_PACKET_OFFER, right, 0, kGuestPort + 1);  // that another socket has
    EXPECT_THAT(Take(), ElementsAre(VSOCK_PACKET_NEGOTIATE, VSOCK_PACKET_RESET));
    EXPECT_NE(Accept(listener), nullptr);
    EXPECT_EQ(Accept(listener), nullptr);
}

TEST_F(VSock, RefusesMoreThanTheBacklogAndForgetsLateGuests) {
    const VSockRef listener = Listen(2);
    for (uint32_t i = 0; i < 3; i++) {
        Send(VSOCK_PACKET_REQUEST, 64, 0, kGuestPort + i);
    }
    EXPECT_THAT(Take(),
                ElementsAre(VSOCK_PACKET_NEGOTIATE, VSOCK_PACKET_NEGOTIATE, VSOCK_PACKET_RESET));
    for (const VSockRef& socket : VSockSockets()) {
        socket->deadline = {};
    }
    {
        const RecLockScope lock(Device_GetDefaultLock());
        RunTimers();
    }
    EXPECT_THAT(Take(), ElementsAre(VSOCK_PACKET_RESET, VSOCK_PACKET_RESET));
    EXPECT_EQ(VSockSockets().size(), 1u);
}

// Each way of waking, for a guest that has to wait for data and for room.
TEST_F(VSock, WakesTheGuest) {
    const VSockRef listener = Listen();
    for (const bool isNewer : {false, true}) {
        const uint32_t port = kGuestPort + (isNewer ? 1 : 0);
        isNewer ? Send(VSOCK_PACKET_REQUEST2, kSize, 1, port)
                : Send(VSOCK_PACKET_REQUEST, kSize, 0, port);
        Send(VSOCK_PACKET_OFFER, Alloc(isNewer ? 1 : 2), 0, port);
        const RecLockScope lock(Device_GetDefaultLock());
        const VSockRef socket = Accept(listener);
        ASSERT_NE(socket, nullptr);
        VMCIQueuePair guest = GuestEnd(socket);
        Take();

        Bytes data(kSize);
        if (!isNewer) {
            Send(VSOCK_PACKET_WAITING_READ, 0, 0, port);
            EXPECT_THAT(Take(), IsEmpty());
        }
        EXPECT_EQ(VSockSocket_Send(socket.get(), std::span(data).first(100)), 100);
        EXPECT_THAT(Take(), ElementsAre(VSOCK_PACKET_WROTE));
        EXPECT_EQ(VSockSocket_Send(socket.get(), std::span(data).first(100)), 100);
        EXPECT_THAT(Take(), IsEmpty());

        EXPECT_EQ(VMCIQueuePair_Enqueue(&guest, data), static_cast<int64_t>(kSize - 1));
        if (!isNewer) {
            Send(VSOCK_PACKET_WAITING_WRITE, 0, 0, port);
        }
        EXPECT_EQ(VSockSocket_Recv(socket.get(), data), static_cast<int64_t>(kSize - 1));
        EXPECT_THAT(Take(), ElementsAre(VSOCK_PACKET_READ));
    }
}

// Either side ends one direction; the guest is still woken in the other.
TEST_F(VSock, EndsOneDirection) {
    const VSockRef listener = Listen();
    for (const bool byGuest : {false, true}) {
        SCOPED_TRACE(byGuest);
        const uint32_t port = kGuestPort + (byGuest ? 1 : 0);
        Send(VSOCK_PACKET_REQUEST2, kSize, 1, port);
        Send(VSOCK_PACKET_OFFER, Alloc(byGuest ? 1 : 2), 0, port);
        const RecLockScope lock(Device_GetDefaultLock());
        const VSockRef socket = Accept(listener);
        ASSERT_NE(socket, nullptr);
        VMCIQueuePair guest = GuestEnd(socket);
        Take();
        if (byGuest) {
            Send(VSOCK_PACKET_SHUTDOWN, VSOCK_SHUTDOWN_RECEIVE, 0, port);
        } else {
            EXPECT_EQ(VSockSocket_Shutdown(socket.get(), 4), EINVAL);
            EXPECT_EQ(VSockSocket_Shutdown(socket.get(), VSOCK_SHUTDOWN_SEND), 0);
            EXPECT_THAT(Take(), ElementsAre(VSOCK_PACKET_SHUTDOWN));
        }
        Bytes data(kSize);
        EXPECT_EQ(VSockSocket_Send(socket.get(), data), -EPIPE);
        EXPECT_EQ(VMCIQueuePair_Enqueue(&guest, data), static_cast<int64_t>(kSize - 1));
        EXPECT_EQ(VSockSocket_Recv(socket.get(), data), static_cast<int64_t>(kSize - 1));
        EXPECT_THAT(Take(), ElementsAre(VSOCK_PACKET_READ));
    }
}

TEST_F(VSock, KeepsWhatTheGuestSentBeforeItLeft) {
    const VSockRef listener = Listen();
    Send(VSOCK_PACKET_REQUEST2, kSize, 1);
    const uint64_t handle = Alloc(1);
    Send(VSOCK_PACKET_OFFER, handle);
    const VSockRef socket = Accept(listener);
    ASSERT_NE(socket, nullptr);
    {
        const RecLockScope lock(Device_GetDefaultLock());
        VMCIQueuePair guest = GuestEnd(socket);
        EXPECT_EQ(VMCIQueuePair_Enqueue(&guest, Bytes(3, 7)), 3);
    }
    EXPECT_EQ(Detach(handle), VMCI_SUCCESS);
    Bytes data(10);
    EXPECT_EQ(VSockSocket_Recv(socket.get(), data), 3);
    EXPECT_EQ(data[2], 7);
    EXPECT_EQ(VSockSocket_Recv(socket.get(), data), -EPIPE);
    EXPECT_EQ(VSockSocket_Send(socket.get(), data), -EPIPE);
}

// The process connects; the guest allocates the queues under the handle that it is offered.
TEST_F(VSock, ConnectsToTheGuest) {
    const struct {
        const char* name;
        std::vector<std::tuple<VSockPacketType, uint64_t, uint16_t>> answers;
        std::vector<int> packets;
        int error;
    } kCases[] = {
        {"connected",
         {{VSOCK_PACKET_NEGOTIATE2, kSize, 1}, {VSOCK_PACKET_ATTACH, uint64_t{1} << 32, 0}},
         {VSOCK_PACKET_REQUEST2, VSOCK_PACKET_OFFER},
         0},
        {"an older guest",
         {{VSOCK_PACKET_INVALID, 0, 0},
          {VSOCK_PACKET_RESET, 0, 0},
          {VSOCK_PACKET_NEGOTIATE, kSize, 0},
          {VSOCK_PACKET_ATTACH, uint64_t{1} << 32, 0}},
         {VSOCK_PACKET_REQUEST2, VSOCK_PACKET_REQUEST, VSOCK_PACKET_OFFER},
         0},
        {"nobody listens", {{VSOCK_PACKET_RESET, 0, 0}}, {VSOCK_PACKET_REQUEST2}, ECONNRESET},
        {"other queues",
         {{VSOCK_PACKET_NEGOTIATE2, kSize * 2, 1}, {VSOCK_PACKET_ATTACH, uint64_t{1} << 32, 0}},
         {VSOCK_PACKET_REQUEST2, VSOCK_PACKET_OFFER, VSOCK_PACKET_RESET},
         EINVAL},
        {"another handle",
         {{VSOCK_PACKET_NEGOTIATE2, kSize, 1}, {VSOCK_PACKET_ATTACH, uint64_t{2} << 32, 0}},
         {VSOCK_PACKET_REQUEST2, VSOCK_PACKET_OFFER, VSOCK_PACKET_RESET},
         EINVAL},
        {"a size of its own",
         {{VSOCK_PACKET_NEGOTIATE2, uint64_t{1} << 40, 1}},
         {VSOCK_PACKET_REQUEST2, VSOCK_PACKET_RESET},
         EINVAL},
        {"out of turn",
         {{VSOCK_PACKET_ATTACH, uint64_t{1} << 32, 0}},
         {VSOCK_PACKET_REQUEST2, VSOCK_PACKET_RESET},
         EINVAL},
    };
    Alloc(0x1, kSize, 0, kVMCIHostContext);
    for (const auto& test : kCases) {
        SCOPED_TRACE(test.name);
        static uint32_t events;
        events = 0;
        VSockRef socket;
        {
            const RecLockScope lock(Device_GetDefaultLock());
            ASSERT_EQ(VSockSocket_Create(VSockType::Stream, &socket), 0);
            ASSERT_EQ(VSockSocket_Connect(socket, kGuestPort), 0);
            VSockSocket_SetEventCallback(
                socket.get(), [](void*, uint32_t event) { events |= event; }, nullptr);
        }
        for (const auto& [type, argument, protocols] : test.answers) {
            Send(type, argument, protocols, kGuestPort, socket->local.port);
        }
        EXPECT_EQ(Take(), test.packets);
        EXPECT_EQ(socket->error, test.error);
        EXPECT_EQ(events, test.error == 0 ? VSOCK_EVENT_CONNECTED : VSOCK_EVENT_CLOSED);
        const RecLockScope lock(Device_GetDefaultLock());
        VSockSocket_Release(socket);
        Take();
    }
}

// Nothing that a guest sends, in any order, reaches memory outside the queues, whatever another of
// its processors makes of their headers meanwhile.
TEST_F(VSock, OutlivesAnyGuest) {
    constexpr uint32_t kPairs = 4;
    constexpr uint32_t kRounds = 20'000;
    std::mt19937_64 random(1);
    const auto below = [&](uint64_t limit) { return static_cast<uint32_t>(random() % limit); };
    const auto anyHandle = [&] { return uint64_t{below(kPairs)} << 32 | kContext * below(2); };
    const auto anyNumber = [&] { return random() >> below(64); };

    std::atomic<bool> isDone = false;
    std::thread otherProcessor([&] {
        std::mt19937_64 values(2);
        while (!isDone) {
            const uint64_t page = kFirstPage + values() % (kPairs * 16);
            const uint64_t value = values() >> values() % 64;
            PhysMem_Write(page * kPageSize + values() % 3 * 8, &value, sizeof value, 0,
                          PHYSMEM_REQUESTER_CPU);
        }
    });

    const VSockRef listener = Listen(kPairs);
    std::vector<VSockRef> sockets;
    VSockRef datagrams;
    ASSERT_EQ(VSockSocket_Create(VSockType::Datagram, &datagrams), 0);
    ASSERT_EQ(VSockSocket_Bind(datagrams, kVMCINoId), 0);
    uint32_t numConnected = 0;
    for (uint32_t i = 0; i < kRounds; ++i) {
        const VSockRef some = sockets.empty() ? listener : sockets[below(sockets.size())];
        Bytes data(below(2 * kSize));
        const uint32_t action = below(16);
        if (action == 0) {
            data.resize(data.size() % 100);
            std::ranges::generate(data, [&] { return static_cast<uint8_t>(anyNumber()); });
            Ask(below(VMCI_NUM_RESOURCES), data);
        } else if (action == 1) {
            Ask(VMCI_RESOURCE_QUEUE_PAIR_ALLOC,
                AllocRequest(anyHandle(), below(8) == 0 ? anyNumber() : kSize));
        } else if (action == 2) {
            Detach(anyHandle());
        } else if (action <= 4) {
            Send(VSOCK_PACKET_REQUEST2, kSize, 1, kGuestPort + below(4));
            Send(VSOCK_PACKET_OFFER, anyHandle(), 0, kGuestPort + below(4));
        } else if (action <= 8) {
            Send(static_cast<VSockPacketType>(below(14)), below(2) == 0 ? anyHandle() : anyNumber(),
                 static_cast<uint16_t>(below(4)), kGuestPort + below(4), some->local.port);
        }
        const RecLockScope lock(Device_GetDefaultLock());
        EXPECT_LE(datagrams->receivedBytes, datagrams->options.receiveBuffer);
        if (below(200) == 0) {
            VSockAddress source;
            while (VSockSocket_RecvFrom(datagrams.get(), data, VSockTake::Remove, &source) !=
                   -EAGAIN) {
            }
        }
        if (action == 9 && sockets.size() < kPairs) {
            VSockRef socket = Accept(listener);
            if (socket == nullptr) {
                EXPECT_EQ(VSockSocket_Create(VSockType::Stream, &socket), 0);
                EXPECT_EQ(VSockSocket_Connect(socket, kGuestPort + below(4)), 0);
            }
            sockets.push_back(std::move(socket));
        } else if (action >= 10 && some != listener) {
            numConnected += some->state == VSockState::Connected ? 1 : 0;
            const int64_t moved = action <= 12 ? VSockSocket_Recv(some.get(), data)
                                               : VSockSocket_Send(some.get(), data);
            EXPECT_LE(moved, static_cast<int64_t>(data.size()));
            if (action == 15) {
                VSockSocket_Release(some);
                std::erase(sockets, some);
            }
        }
        Take();
    }
    isDone = true;
    otherProcessor.join();
    EXPECT_GT(numConnected, 100u);
}

TEST_F(VSock, SurvivesASuspend) {
    VSockRef listener = Listen();
    Send(VSOCK_PACKET_REQUEST2, kSize, 1);
    Send(VSOCK_PACKET_OFFER, Alloc(1));
    ASSERT_NE(Accept(listener), nullptr);
    Send(VSOCK_PACKET_REQUEST, kSize, 0, kGuestPort + 1);  // in the middle of its handshake
    TestCheckpoint vmci;
    TestCheckpoint vsock;
    ASSERT_EQ(vsock.Sync("vsock", CHECKPOINT_MODE_STUNNING), CHECKPOINT_DONE);
    ASSERT_EQ(vmci.Save("vmci0"), CHECKPOINT_DONE);
    ASSERT_EQ(vsock.Save("vsock"), CHECKPOINT_DONE);
    listener = nullptr;

    PowerOn();
    ASSERT_EQ(vmci.Restore("vmci0"), CHECKPOINT_DONE);
    ASSERT_EQ(vsock.Restore("vsock"), CHECKPOINT_DONE);
    ASSERT_EQ(vmci.Sync("vmci0", CHECKPOINT_MODE_RESTORE_SYNC), CHECKPOINT_DONE);
    Take();
    ASSERT_EQ(vsock.Sync("vsock", CHECKPOINT_MODE_RESTORE_SYNC), CHECKPOINT_DONE);
    EXPECT_THAT(Take(), ElementsAre(VSOCK_PACKET_RESET));  // its owner hasn't come back

    // The listener's has, and the guest goes on with its handshake.
    listener = Listen();
    Send(VSOCK_PACKET_OFFER, Alloc(2), 0, kGuestPort + 1);
    EXPECT_THAT(Take(), ElementsAre(VSOCK_PACKET_ATTACH));
    EXPECT_NE(Accept(listener), nullptr);
}

TEST_F(VSock, HasOneResourceForDatagrams) {
    const RecLockScope lock(Device_GetDefaultLock());
    VSockRef first;
    VSockRef second;
    ASSERT_EQ(VSockSocket_Create(VSockType::Datagram, &first), 0);
    ASSERT_EQ(VSockSocket_Create(VSockType::Datagram, &second), 0);
    EXPECT_EQ(VSockSocket_Bind(first, kVMCINoId), 0);
    const struct {
        uint32_t port;
        int error;
    } cases[] = {{kVMCINoId, EADDRNOTAVAIL},
                 {first->local.port, EADDRINUSE},
                 {15, EADDRINUSE},
                 {VMCI_RESOURCE_CONTEXT_ID, EADDRNOTAVAIL},
                 {VMCI_NUM_RESOURCES, EADDRNOTAVAIL}};
    for (const auto& test : cases) {
        EXPECT_EQ(VSockSocket_Bind(second, test.port), test.error) << test.port;
    }
    EXPECT_EQ(VSockSocket_SendTo(second, kGuestPort, {}), EADDRNOTAVAIL);
    VSockSocket_Release(first);
    EXPECT_EQ(VSockSocket_SendTo(first, kGuestPort, {}), EPIPE);
    EXPECT_EQ(VSockSocket_Bind(second, kVMCINoId), 0);
}

TEST_F(VSock, MovesDatagrams) {
    const RecLockScope lock(Device_GetDefaultLock());
    VSockRef socket;
    ASSERT_EQ(VSockSocket_Create(VSockType::Datagram, &socket), 0);
    EXPECT_EQ(VSockSocket_SendTo(socket, kVMCINoId, {}), ENOTCONN);
    ASSERT_EQ(VSockSocket_Connect(socket, kGuestPort), 0);
    const Bytes sent = {1, 2, 3};
    ASSERT_EQ(VSockSocket_SendTo(socket, kVMCINoId, sent), 0);
    const VMCIMessage message = VMCIDecode(vmciCurrentDevice->pending.back());
    EXPECT_EQ(message.destination, (VMCIHandle{kContext, kGuestPort}));
    EXPECT_EQ(message.source, (VMCIHandle{kVMCIHostContext, socket->local.port}));
    EXPECT_THAT(message.payload, testing::ElementsAreArray(sent));
    EXPECT_EQ(VSockSocket_SendTo(socket, kGuestPort, Bytes(kVSockMaxDatagram + 1)), EMSGSIZE);

    Bytes buffer(2);
    VSockAddress source;
    const auto take = [&](VSockTake how) {
        return VSockSocket_RecvFrom(socket.get(), buffer, how, &source);
    };
    EXPECT_EQ(take(VSockTake::Remove), -EAGAIN);
    EXPECT_EQ(Ask(socket->local.port, sent), VMCI_SUCCESS);
    EXPECT_EQ(Ask(socket->local.port, {}), VMCI_SUCCESS);
    EXPECT_EQ(VSockSocket_Poll(socket.get(), VSOCK_READY_READ), VSOCK_READY_READ);
    EXPECT_EQ(take(VSockTake::Peek), -EMSGSIZE);
    EXPECT_EQ(take(VSockTake::Remove), -EMSGSIZE);
    EXPECT_THAT(buffer, ElementsAre(1, 2));
    EXPECT_EQ(source, (VSockAddress{kContext, kVSockGuestResource}));
    EXPECT_EQ(take(VSockTake::Remove), 0);
    EXPECT_EQ(take(VSockTake::Remove), -EAGAIN);

    // A guest can't fill the process's memory, not even with nothing.
    uint32_t taken = 0;
    while (taken < 10'000 && Ask(socket->local.port, {}) == VMCI_SUCCESS) {
        ++taken;
    }
    EXPECT_EQ(taken, socket->options.receiveBuffer / kVMCIDatagramHeader);
    while (take(VSockTake::Remove) == 0) {
    }
    EXPECT_EQ(Ask(socket->local.port, Bytes(kVSockMaxDatagram)), VMCI_SUCCESS);
    EXPECT_EQ(Ask(socket->local.port, {}), VMCI_ERROR_NO_RESOURCES);
}

TEST_F(VSock, KeepsOptions) {
    const auto bytes = [](uint64_t number, size_t width) {
        Bytes value(sizeof number);
        StoreLittleEndian(value.data(), number);
        value.resize(width);
        return value;
    };
    constexpr auto kStream = VSockLevel::Stream;
    constexpr auto kSocket = VSockLevel::Socket;
    const struct {
        VSockType type;
        VSockLevel level;
        uint32_t option;
        size_t width;
        uint64_t set;
        int error;
        uint64_t get;
    } cases[] = {
        {VSockType::Stream, kStream, VSOCK_STREAM_QUEUE_SIZE, 8, 1 << 20, 0, 1 << 20},
        {VSockType::Stream, kStream, VSOCK_STREAM_QUEUE_SIZE, 8, 0, EINVAL, 262'144},
        {VSockType::Stream, kStream, VSOCK_STREAM_QUEUE_SIZE, 4, 4096, EINVAL, 0},
        {VSockType::Stream, kStream, VSOCK_STREAM_CONNECT_TIMEOUT, 4, 50, 0, 50},
        {VSockType::Datagram, kStream, VSOCK_STREAM_CONNECT_TIMEOUT, 4, 50, ENOPROTOOPT, 0},
        {VSockType::Stream, kSocket, VSOCK_SOCKET_RECEIVE_BUFFER, 4, 1, 0, 1},
        {VSockType::Datagram, kSocket, VSOCK_SOCKET_RECEIVE_BUFFER, 4, 1, 0, 128},
        {VSockType::Datagram, kSocket, VSOCK_SOCKET_RECEIVE_BUFFER, 4, ~0u, 0, 131'072},
        {VSockType::Datagram, kSocket, VSOCK_SOCKET_TYPE, 4, 1, ENOPROTOOPT, 2},
        {VSockType::Stream, kSocket, 99, 4, 1, ENOPROTOOPT, 0},
    };
    const RecLockScope lock(Device_GetDefaultLock());
    for (const auto& test : cases) {
        SCOPED_TRACE(std::to_string(test.option) + " = " + std::to_string(test.set));
        VSockRef socket;
        ASSERT_EQ(VSockSocket_Create(test.type, &socket), 0);
        EXPECT_EQ(VSockSocket_SetOption(socket.get(), test.level, test.option,
                                        bytes(test.set, test.width)),
                  test.error);
        Bytes value(test.width);
        if (VSockSocket_GetOption(socket.get(), test.level, test.option, value) == 0) {
            EXPECT_EQ(value, bytes(test.get, test.width));
        } else {
            EXPECT_EQ(test.get, 0u);
        }
    }
}

// The guest asks for more than the listener allows, and gets what the listener wants.
TEST_F(VSock, ListenersSetTheSizeOfQueues) {
    const VSockRef listener = Listen();
    const uint64_t most = kSize;
    EXPECT_EQ(
        VSockSocket_SetOption(listener.get(), VSockLevel::Stream, VSOCK_STREAM_MAX_QUEUE_SIZE,
                              std::span(reinterpret_cast<const uint8_t*>(&most), sizeof most)),
        0);
    Send(VSOCK_PACKET_REQUEST2, 2 * kSize, 1);
    Send(VSOCK_PACKET_OFFER, Alloc(1, kSize));
    EXPECT_THAT(Take(), ElementsAre(VSOCK_PACKET_NEGOTIATE2, VSOCK_PACKET_ATTACH));
    const VSockRef socket = Accept(listener);
    ASSERT_NE(socket, nullptr);
    EXPECT_EQ(VSockSocket_Poll(socket.get(), VSOCK_READY_READ | VSOCK_READY_WRITE),
              VSOCK_READY_WRITE);
}

}  // namespace
