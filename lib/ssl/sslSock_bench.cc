// Writes through a TLS socket beside the library's own call. After the handshake the data goes to
// /dev/null, so that no peer's pace shows.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>
#include <thread>

#include "lib/panic/panic.h"
#include "lib/ssl/openssl.h"
#include "lib/ssl/ssl.h"

namespace {

// Keys agreed without certificates are enough here.
SSL_CTX* AnonymousContext() {
    SSL_CTX* context = SSL_NewDefaultContext();
    // Suites without certificates lie below the library's default security level, so the list has
    // to lower it to 0 before one can be agreed on.
    VERIFY(SSL_CTX_set_cipher_listFn(context, "AECDH-AES128-SHA:@SECLEVEL=0") == 1);
    return context;
}

struct Connection {
    Connection() {
        context = AnonymousContext();
        VERIFY(socketpair(AF_UNIX, SOCK_STREAM, 0, fds) == 0);
        sock = SSL_SockNew(fds[0], true);
        // Each end of the handshake waits for the other, so the server's needs a thread of its
        // own.
        std::thread server([this] {
            SSLSock* peer = SSL_SockNew(fds[1], false);
            VERIFY(SSL_AcceptWithContext(peer, context));
            SSL_SockClose(peer);
        });
        VERIFY(SSL_ConnectAndVerifyWithContext(sock, nullptr, context));
        server.join();
        // From here on the same descriptor number leads to /dev/null, and the socket writes there
        // unaware. The server needs the real one until it is joined.
        int null = open("/dev/null", O_WRONLY);
        VERIFY(dup2(null, fds[0]) == fds[0]);
        close(null);
    }
    ~Connection() {
        SSL_SockClose(sock);
        // The server's socket only borrowed this end and left it open.
        close(fds[1]);
        SSL_FreeContext(context);
    }

    SSL_CTX* context;
    int fds[2];
    SSLSock* sock;
};

void SockWrite(benchmark::State& state) {
    Connection connection;
    std::string data(state.range(0), 'x');
    for (auto _ : state) {
        VERIFY(SSL_SockWrite(connection.sock, data.data(), data.size()) == ssize_t(data.size()));
    }
    state.SetBytesProcessed(state.iterations() * data.size());
}
// The short write shows the cost of a call; 16384 bytes is the most that one TLS record holds.
BENCHMARK(SockWrite)->Arg(64)->Arg(16384);

void LibraryWrite(benchmark::State& state) {
    Connection connection;
    SSL* session = SSL_SockGetSession(connection.sock);
    // Taken out once, so that the loop times the bare function.
    auto write = SSL_writeFn.function;
    std::string data(state.range(0), 'x');
    for (auto _ : state) {
        VERIFY(write(session, data.data(), data.size()) == int(data.size()));
    }
    state.SetBytesProcessed(state.iterations() * data.size());
}
BENCHMARK(LibraryWrite)->Arg(64)->Arg(16384);

}  // namespace
