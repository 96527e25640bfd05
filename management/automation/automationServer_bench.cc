// The automation server over pairs of sockets, beside the bare sockets.
#include <benchmark/benchmark.h>
#include <sys/socket.h>
#include <unistd.h>

#include "lib/panic/panic.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/ssl/ssl.h"
#include "management/automation/automationInt.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/testing/ownTree.h"

// Times a request with its answer, and one event sent to thirty clients, through the automation
// server, and sets beside each the same kind of traffic over sockets without it. Server and
// clients share one thread: Ask writes a request and then turns the poll loop itself until the
// answer can be read. A Server must exist before Connect is called, and its destructor closes the
// connections that are still listed. SendToAll is the measured loop of both event benchmarks and
// takes the sending as a function.
unsigned QEVVmdb_GetNumConnections(const char*) { return 0; }

namespace {

struct Sockets {
    int server;
    int client;
};

Sockets MakeSockets() {
    int ends[2];
    // Neither end may block: the server answers in this same thread, so a read that waited in Ask
    // or Drain would wait for ever.
    VERIFY(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends) == 0);
    return {ends[0], ends[1]};
}

VMAutomationConnectionPtr Connect(int fd) {
    const VMAutomationConnectionPtr connection = VMAutomationNewConnection(fd, true, false);
    VMAutomationAddConnection(connection);
    VMAutomationListenForNextMessage(connection);
    return connection;
}

class Server {
  public:
    Server() {
        PollDefault_Init();
        SSL_Init(nullptr, nullptr, nullptr);
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        vmAutomation = {.initialized = true};
    }
    ~Server() {
        // Walks a copy, so that the loop doesn't depend on what closing does to the list.
        // Configuration and poll loop go last, in the reverse order of their setup.
        for (const VMAutomationConnectionPtr& connection :
             std::vector(VMAutomation_GetConnections())) {
            VMAutomationCloseConnection(connection, VMAutomationEnd::Closed);
        }
        ConfigDB_Exit();
        Poll_Exit();
    }
};

// Sends the request and runs the loop until as many bytes have come; 0: as many as are ready.
size_t Ask(int client, std::span<const uint8_t> request, size_t answerSize) {
    VERIFY(write(client, request.data(), request.size()) == static_cast<ssize_t>(request.size()));
    static char answer[65536];
    size_t received = 0;
    // With an answerSize of 0 the first bytes end the loop. With 512, pieces of 300 and 212 bytes
    // take two reads: 300 is still too few, 512 ends it. A read that finds nothing gives -1 and
    // counts as 0.
    do {
        Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
        const ssize_t length = read(client, answer, sizeof answer);
        received += length > 0 ? static_cast<size_t>(length) : 0;
    } while (received == 0 || received < answerSize);
    return received;
}

void GetHandleState(benchmark::State& state) {
    const Server server;
    const Sockets sockets = MakeSockets();
    Connect(sockets.server);
    const std::vector<uint8_t> request = JolMsg_NewRequest(JOL_COMMAND_GET_HANDLE_STATE, 1, 0, {});
    // Learns the length from a first answer outside the measured time. Ask returns from each later
    // round only when at least that many bytes have come.
    const size_t answerSize = Ask(sockets.client, request, 0);
    for (auto _ : state) {
        Ask(sockets.client, request, answerSize);
    }
    close(sockets.client);
}
BENCHMARK(GetHandleState);

void Echo(benchmark::State& state) {
    PollDefault_Init();
    const Sockets sockets = MakeSockets();
    AsyncSocketError error;
    AsyncSocket* const socket = AsyncSocket_AttachToFd(sockets.server, nullptr, &error);
    AsyncSocket_SetErrorFn(
        socket, [](AsyncSocketError, AsyncSocket*, void*) {}, nullptr);
    std::vector<uint8_t> buffer(512);  // about as long as the state
    const auto received = [](void* data, int length, AsyncSocket* asock, void*) {
        VERIFY(AsyncSocket_Send(asock, data, length, nullptr, nullptr) == ASOCKERR_SUCCESS);
    };
    // Asked for once, before the loop; the same callback then serves every round. The buffer has
    // to outlive the socket, which is closed before the function ends.
    VERIFY(AsyncSocket_Recv(socket, buffer.data(), static_cast<int>(buffer.size()), received,
                            nullptr) == ASOCKERR_SUCCESS);
    const std::vector<uint8_t> request(buffer.size());
    for (auto _ : state) {
        Ask(sockets.client, request, request.size());
    }
    AsyncSocket_Close(socket);
    close(sockets.client);
    Poll_Exit();
}
BENCHMARK(Echo);

constexpr int kClients = 30;
constexpr size_t kEventSize = 56;

void Drain(const std::vector<Sockets>& sockets) {
    char buffer[4096];
    for (const Sockets& pair : sockets) {
        while (read(pair.client, buffer, sizeof buffer) > 0) {
        }
    }
}

// Both leave the events in the sockets, and empty those now and then outside the measured time.
template <typename Send>
void SendToAll(benchmark::State& state, const std::vector<Sockets>& sockets, Send send) {
    // Bounds what lies unread. In PlainSends that is 50 times 56, or 2800 bytes for each client; a
    // full socket would take less than a whole event and fail the VERIFY there.
    constexpr int kBetweenDrains = 50;
    int sent = 0;
    for (auto _ : state) {
        send();
        if (++sent % kBetweenDrains == 0) {
            state.PauseTiming();
            Drain(sockets);
            state.ResumeTiming();
        }
    }
    // Closes the client ends only. The server ends belong to the caller: EventToAll leaves them to
    // Server, PlainSends closes them itself.
    for (const Sockets& pair : sockets) {
        close(pair.client);
    }
}

void EventToAll(benchmark::State& state) {
    const Server server;
    std::vector<Sockets> sockets(kClients);
    for (Sockets& pair : sockets) {
        pair = MakeSockets();
        Connect(pair.server);
    }
    SendToAll(state, sockets, [] { VMAutomationSendPausedEvent(true); });
}
BENCHMARK(EventToAll);

void PlainSends(benchmark::State& state) {
    std::vector<Sockets> sockets(kClients);
    for (Sockets& pair : sockets) {
        pair = MakeSockets();
    }
    const std::vector<uint8_t> event(kEventSize);
    SendToAll(state, sockets, [&] {
        for (const Sockets& pair : sockets) {
            VERIFY(send(pair.server, event.data(), event.size(), MSG_NOSIGNAL) ==
                   static_cast<ssize_t>(event.size()));
        }
    });
    for (const Sockets& pair : sockets) {
        close(pair.server);
    }
}
BENCHMARK(PlainSends);

}  // namespace
