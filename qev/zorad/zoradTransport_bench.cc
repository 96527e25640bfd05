// A request over the management socket, beside echoing the same bytes over a bare socket.
#include "qev/zorad/zoradTransport.h"

#include <benchmark/benchmark.h>
#include <unistd.h>

#include "lib/asyncsocket/asyncSocket.h"
#include "lib/panic/panic.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/ssl/ssl.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "qev/zorad/testing/zoradFrames.h"
#include "qev/zorad/zoradInt.h"
#include "zorad/modules/DizoBridge.h"

namespace {

struct Sockets {
    int server;
    int client;
};

// Both ends are non-blocking because one thread plays client and server: a read that waited in Ask
// would keep the poll loop from producing the answer it waits for.
Sockets MakeSockets() {
    int ends[2];
    VERIFY(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends) == 0);
    return {ends[0], ends[1]};
}

// Sends the request and runs the loop until as many bytes as `answerSize` have come.
void Ask(int client, const std::string& request, size_t answerSize) {
    // The request has to go into the socket in one write, as the loop that empties it runs
    // afterwards. An empty request writes 0 bytes and passes, so Ask can also just wait.
    VERIFY(write(client, request.data(), request.size()) == static_cast<ssize_t>(request.size()));
    char answer[256];
    for (size_t received = 0; received < answerSize;) {
        Poll_LoopTimeout(false, nullptr, PollClassMain, 0);
        const ssize_t length = read(client, answer, sizeof answer);
        // A read that finds nothing returns -1 and counts as 0, so the loop polls again.
        received += length > 0 ? static_cast<size_t>(length) : 0;
    }
}

const std::string kRequest = EncodeZoradFrame(ZORAD_GET_FIELDS, 1, "DizoBridge");

void QueryFields(benchmark::State& state) {
    PollDefault_Init();
    SSL_Init(nullptr, nullptr, nullptr);
    VM vm;
    theCurrentVM = &vm;
    auto* const device = new Device("DizoBridge", &Device_DefaultOps);
    device->zoradClass = DizoBridge_GetZoradClass();
    Device_Register(device);
    const Sockets sockets = MakeSockets();
    ZoradTransport_ServerInit(sockets.server, false, Zorad_ClientRequestCb);
    // Taken out before the timing starts; left in the socket, its 48 bytes would count towards the
    // first answer.
    Ask(sockets.client, "", sizeof(ZoradFrameHeader));  // the greeting
    // The answer has a header and the module's name like the request, and adds the packed status.
    // With "DizoBridge" and its NUL a request has 48 + 11 = 59 bytes, and an answer 61.
    constexpr size_t kStatusSize = 2;
    for (auto _ : state) {
        Ask(sockets.client, kRequest, kRequest.size() + kStatusSize);
    }
    ZoradTransport_ServerDestroy();
    DevicesPowerOffAll();
    theCurrentVM = nullptr;
    close(sockets.client);
    Poll_Exit();
}
BENCHMARK(QueryFields);

void Echo(benchmark::State& state) {
    PollDefault_Init();
    const Sockets sockets = MakeSockets();
    AsyncSocketError error;
    AsyncSocket* const socket = AsyncSocket_AttachToFd(sockets.server, nullptr, &error);
    AsyncSocket_SetErrorFn(
        socket, [](AsyncSocketError, AsyncSocket*, void*) {}, nullptr);
    // Has the size of one request and must outlive the socket, which receives into it until it is
    // closed below.
    std::string buffer = kRequest;
    const auto received = [](void* data, int length, AsyncSocket* asock, void*) {
        VERIFY(AsyncSocket_Send(asock, data, length, nullptr, nullptr) == ASOCKERR_SUCCESS);
    };
    VERIFY(AsyncSocket_Recv(socket, buffer.data(), static_cast<int>(buffer.size()), received,
                            nullptr) == ASOCKERR_SUCCESS);
    for (auto _ : state) {
        Ask(sockets.client, kRequest, kRequest.size());
    }
    AsyncSocket_Close(socket);
    close(sockets.client);
    Poll_Exit();
}
BENCHMARK(Echo);

}  // namespace
