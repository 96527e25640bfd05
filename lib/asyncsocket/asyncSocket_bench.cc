// Receives of 64 KiB over TCP on this host, beside a bare read loop.
#include <benchmark/benchmark.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <thread>
#include <vector>

#include "lib/asyncsocket/asyncSocket.h"
#include "lib/misc/descriptor.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/ssl/ssl.h"

namespace {

// 64 << 10 is 65536 bytes. One iteration of either benchmark stands for one piece of this size,
// which keeps their rates comparable.
constexpr int kLength = 64 << 10;

// A connection whose other end sends without end.
class Source {
  public:
    // The port is left at 0, so bind picks a free one, and getsockname writes it back into the
    // address that connect then uses.
    Source() {
        SSL_Init(nullptr, nullptr, nullptr);  // ignores broken pipes
        Descriptor listener(socket(AF_INET, SOCK_STREAM, 0));
        sockaddr_in address = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t length = sizeof address;
        auto raw = reinterpret_cast<sockaddr*>(&address);
        if (bind(listener.Get(), raw, length) != 0 || listen(listener.Get(), 1) != 0 ||
            getsockname(listener.Get(), raw, &length) != 0) {
            abort();
        }
        fd.Reset(socket(AF_INET, SOCK_STREAM, 0));
        if (connect(fd.Get(), raw, length) != 0) {
            abort();
        }
        // connect has already succeeded through the backlog, so accept finds the connection
        // waiting. The thread owns the accepted end.
        sender_ = std::thread([peer = Descriptor(accept(listener.Get(), nullptr, nullptr))] {
            const std::vector<char> data(kLength);
            while (write(peer.Get(), data.data(), data.size()) > 0) {
            }
        });
    }
    // Closing this end makes the sender's write fail, which ends its loop; joining first would
    // wait forever. Whoever took fd out must have closed it by now.
    ~Source() {
        fd.Reset();
        sender_.join();
    }

    Descriptor fd;

  private:
    std::thread sender_;
};

void BM_Read(benchmark::State& state) {
    Source source;
    std::vector<char> buffer(kLength);
    for (auto _ : state) {
        // A read may bring less than asked for: after 20000 bytes the next one asks for 45536.
        for (int got = 0; got < kLength;) {
            got += static_cast<int>(
                read(source.fd.Get(), buffer.data() + got, static_cast<size_t>(kLength - got)));
        }
    }
    state.SetBytesProcessed(state.iterations() * kLength);
}
BENCHMARK(BM_Read)->UseRealTime();

// Posts the next receive, as protocols do that read one piece after another.
void Received(void* buffer, int, AsyncSocket* asock, void* count) {
    ++*static_cast<int64_t*>(count);
    if (AsyncSocket_Recv(asock, buffer, kLength, Received, count) != ASOCKERR_SUCCESS) {
        abort();
    }
}

void BM_AsyncSocketRecv(benchmark::State& state) {
    Source source;
    PollDefault_Init();
    std::vector<char> buffer(kLength);
    int64_t received = -1;  // the first call only posts
    AsyncSocket* asock = AsyncSocket_AttachToFd(source.fd.Take(), nullptr, nullptr);
    AsyncSocket_SetErrorFn(
        asock, [](AsyncSocketError, AsyncSocket*, void*) { abort(); }, nullptr);
    Received(buffer.data(), 0, asock, &received);
    int64_t wanted = 0;
    for (auto _ : state) {
        // One pass of the poll loop can bring several receives. After three at once, the next two
        // iterations find their count reached and don't poll.
        for (wanted++; received < wanted;) {
            Poll_LoopTimeout(false, nullptr, PollClassMain, 1'000'000);
        }
    }
    state.SetBytesProcessed(state.iterations() * kLength);
    AsyncSocket_Close(asock);
    Poll_Exit();
}
BENCHMARK(BM_AsyncSocketRecv)->UseRealTime();

}  // namespace
