// Putting a message of 1 MiB together from chunks, beside one copy of it.
#include <benchmark/benchmark.h>

#include <cstring>

#include "lib/kbzlib/kbzSession.h"

namespace {

constexpr size_t kMessage = 1 << 20;

void BM_Memcpy(benchmark::State& state) {
    const std::vector<uint8_t> from(kMessage, 1);
    std::vector<uint8_t> to(kMessage);
    for (auto _ : state) {
        memcpy(to.data(), from.data(), kMessage);
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(kMessage));
}
BENCHMARK(BM_Memcpy);

// The stream comes in blocks of the size in which a socket delivers it.
void BM_Parse(benchmark::State& state) {
    const auto chunk = static_cast<uint64_t>(state.range(0));
    std::vector<uint8_t> stream;
    for (uint64_t left = kMessage; left > 0;) {
        const KbzBuiltChunk built = KbzBuildChunkHeader(2, false, left, chunk, {});
        stream.insert(stream.end(), built.header, built.header + built.headerLength);
        stream.resize(stream.size() + built.dataLength, 1);
        left = built.remaining;
    }
    KbzSession session;
    KbzCreateChannel(&session, nullptr, 2, "bench", {}, nullptr);  // it drops what is complete
    KbzRecvState recvState(0);
    for (auto _ : state) {
        for (size_t at = 0; at < stream.size();) {
            const size_t length = std::min<size_t>(stream.size() - at, KbzRecvState::kSize);
            uint64_t useful;
            uint32_t leftover;
            if (KbzRecvParseMessage(&session, &recvState, stream.data() + at, length, &useful,
                                    &leftover) != KBZ_SUCCESS) {
                abort();
            }
            at += length - leftover;
        }
    }
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(kMessage));
    session.channels.clear();
}
BENCHMARK(BM_Parse)->Arg(65536)->Arg(1400);

}  // namespace
