// Ranges of 1 MiB over one connection to a server in this process, beside libcurl where its headers
// are installed (libcurl4-openssl-dev).
#include "lib/http/httpIO.h"

#include <benchmark/benchmark.h>
#include <dlfcn.h>

#include <cstdlib>
#include <cstring>

#include "lib/http/testing/httpTestServer.h"
#include "lib/pollDefault/pollDefault.h"
#if __has_include(<curl/curl.h>)
#include <curl/curl.h>
#endif

namespace {

constexpr size_t kRange = 1 << 20;

HttpTestServer& Server() {
    static const std::string file(4 * kRange, 'x');
    static HttpTestServer server(
        [](int, const std::string& request) { return HttpTestServer::Range(file, request); });
    return server;
}

void Read(benchmark::State& state) {
    static const bool ready = (PollDefault_Init(), HttpIO_Init());
    const std::string url = Server().Url();
    HttpIOConnection* connection;
    if (!ready || HttpIO_Open(url, 1, 10'000, nullptr, {}, &connection) != HTTP_SUCCESS) {
        abort();
    }
    std::string buffer(kRange, '\0');
    uint64_t i = 0;
    for (auto _ : state) {
        if (HttpIO_Read(connection, url, i++ % 4 * kRange, buffer.data(), kRange, nullptr,
                        nullptr) != HTTP_SUCCESS) {
            abort();
        }
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kRange));
    (void)HttpIO_Close(connection);
}
BENCHMARK(Read)->UseRealTime();

#if __has_include(<curl/curl.h>)
struct Sink {
    char* buffer;
    size_t used;

    static size_t Write(char* data, size_t size, size_t count, void* sink) {
        auto* const self = static_cast<Sink*>(sink);
        memcpy(self->buffer + self->used, data, size * count);
        self->used += size * count;
        return size * count;
    }
};

void Curl(benchmark::State& state) {
    void* const library = dlopen("libcurl.so.4", RTLD_LAZY);
    const auto init = reinterpret_cast<CURL* (*)()>(dlsym(library, "curl_easy_init"));
    const auto set =
        reinterpret_cast<CURLcode (*)(CURL*, CURLoption, ...)>(dlsym(library, "curl_easy_setopt"));
    const auto perform = reinterpret_cast<CURLcode (*)(CURL*)>(dlsym(library, "curl_easy_perform"));
    const auto cleanup = reinterpret_cast<void (*)(CURL*)>(dlsym(library, "curl_easy_cleanup"));
    CURL* const curl = init();
    std::string buffer(kRange, '\0');
    Sink sink = {buffer.data(), 0};
    set(curl, CURLOPT_URL, Server().Url().c_str());
    set(curl, CURLOPT_NOPROXY, "*");
    set(curl, CURLOPT_WRITEFUNCTION, Sink::Write);
    set(curl, CURLOPT_WRITEDATA, &sink);
    uint64_t i = 0;
    for (auto _ : state) {
        const uint64_t first = i++ % 4 * kRange;
        const std::string range = std::to_string(first) + "-" + std::to_string(first + kRange - 1);
        set(curl, CURLOPT_RANGE, range.c_str());
        sink.used = 0;
        if (perform(curl) != CURLE_OK || sink.used != kRange) {
            abort();
        }
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kRange));
    cleanup(curl);
}
BENCHMARK(Curl)->UseRealTime();
#endif

}  // namespace
