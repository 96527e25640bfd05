// CPU time of data over TCP on this host, sender and receiver together: a bare socket, and one that
// measures its line.
#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <sys/socket.h>

#include <vector>

#include "lib/asyncsocket/asyncSocket.h"
#include "lib/misc/descriptor.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/quarnSockets/asyncBweSocket.h"
#include "lib/ssl/ssl.h"

namespace {

constexpr int kLength = 1 << 20;

void Fail(AsyncSocketError, AsyncSocket*, void*) { abort(); }

// A connection to this process, as descriptors that don't block.
std::pair<int, int> Connect() {
    const Descriptor listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in address = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t length = sizeof address;
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (bind(listener.Get(), any, length) != 0 || listen(listener.Get(), 1) != 0 ||
        getsockname(listener.Get(), any, &length) != 0 || connect(fd, any, length) != 0) {
        abort();
    }
    const int peer = accept(listener.Get(), nullptr, nullptr);
    fcntl(fd, F_SETFL, O_NONBLOCK);
    fcntl(peer, F_SETFL, O_NONBLOCK);
    return {fd, peer};
}

void Transfer(benchmark::State& state, bool measured) {
    SSL_Init(nullptr, nullptr, nullptr);
    PollDefault_Init();
    const auto [fd, peer] = Connect();
    AsyncSocket* ends[] = {AsyncSocket_AttachToFd(fd, nullptr, nullptr),
                           AsyncSocket_AttachToFd(peer, nullptr, nullptr)};
    std::vector<char> buffers[] = {std::vector<char>(65536), std::vector<char>(65536)};
    int64_t received = 0;
    for (int i = 0; i < 2; i++) {
        ends[i] = measured ? AsyncBweSocket_Wrap(ends[i], nullptr) : ends[i];
        AsyncSocket_SetErrorFn(ends[i], Fail, nullptr);
        AsyncSocket_UseNodelay(ends[i], true);
        const auto count = [](void*, int length, AsyncSocket*, void* total) {
            *static_cast<int64_t*>(total) += length;
        };
        if (AsyncSocket_RecvPartial(ends[i], buffers[i].data(), 65536, count, &received) !=
            ASOCKERR_SUCCESS) {
            abort();
        }
    }
    const std::vector<char> data(kLength);
    int64_t sent = 0;
    const auto transfer = [&] {
        // The next buffer is queued before the last one is through, as by a busy owner.
        for (; sent < received + 2 * kLength; sent += kLength) {
            if (AsyncSocket_Send(ends[0], data.data(), kLength, nullptr, nullptr) !=
                ASOCKERR_SUCCESS) {
                abort();
            }
        }
        for (const int64_t end = received + kLength; received < end;) {
            Poll_LoopTimeout(false, nullptr, PollClassMain, 1'000'000);
        }
    };
    for (int i = 0; i < 200; i++) {  // until the line is known
        transfer();
    }
    for (auto _ : state) {
        transfer();
    }
    state.SetBytesProcessed(state.iterations() * kLength);
    AsyncSocket_Close(ends[0]);
    AsyncSocket_Close(ends[1]);
    Poll_Exit();
}

void BM_BareSocket(benchmark::State& state) { Transfer(state, false); }
void BM_EstimatingSocket(benchmark::State& state) { Transfer(state, true); }
BENCHMARK(BM_BareSocket)->MeasureProcessCPUTime()->UseRealTime();
BENCHMARK(BM_EstimatingSocket)->MeasureProcessCPUTime()->UseRealTime();

}  // namespace
