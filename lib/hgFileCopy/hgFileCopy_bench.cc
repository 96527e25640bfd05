// The shared-folder server beside the host's own calls, and a copy through it beside cp. The files
// are in the cache.
#include "lib/hgFileCopy/hgFileCopy.h"

#include <benchmark/benchmark.h>
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "lib/hgfsServer/hgfsPack.h"
#include "lib/hgfsServer/hgfsServer.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

using namespace std::string_literals;

// Equal to HGFILECOPY_CHUNK. The data of a read lands in Server's reply buffer of 65536 bytes,
// which leaves 4096 for headers; a greater size needs a greater buffer.
constexpr uint32_t READ_SIZE = 61440;
constexpr int NUM_ENTRIES = 10000;
constexpr size_t COPY_SIZE = size_t{1} << 30;

// Find ignores the name it is asked for, so whatever the share, the path leads into the same
// temporary directory.
class Share : public HgfsShareSource {
  public:
    std::optional<HgfsShare> Find(std::string_view) const override {
        return HgfsShare{"root", directory.Path(), true, true, 0};
    }
    std::vector<std::string> Names() const override { return {"root"}; }

    TestDirectory directory;
};

// The members are built in this order and destroyed in reverse: the server keeps a pointer to the
// share, and the channel comes from the server, so neither may move above what it uses.
struct Server {
    std::vector<uint8_t> Send(uint32_t operation, const std::vector<uint8_t>& payload) {
        request.clear();
        HgfsWriter(&request).Put<uint32_t>(0).Put(operation);
        request.insert(request.end(), payload.begin(), payload.end());
        HgfsPacket packet = {.request = request, .reply = reply, .data = {}};
        const size_t size = channel->Receive(&packet);
        // Drops the 8 bytes of header and copies at most the 56 after them, enough for a handle,
        // so a timed read doesn't pay for another copy of its 61440 bytes. The answer must have at
        // least 8 bytes, or the range would run backwards.
        return {reply.begin() + 8,
                reply.begin() + static_cast<ptrdiff_t>(std::min<size_t>(size, 64))};
    }

    Share share;
    HgfsServer server{&share};
    std::unique_ptr<HgfsTransport> channel = server.Connect(HGFS_CHANNEL_HAS_DATA, 1 << 24);
    std::vector<uint8_t> request;
    std::vector<uint8_t> reply = std::vector<uint8_t>(65536);
};

void ReadThroughServer(benchmark::State& state) {
    Server server;
    std::ofstream(server.share.directory.Path("file")) << std::string(READ_SIZE, 'x');
    std::vector<uint8_t> open;
    // The s suffix keeps the zero byte between share and file; as a plain literal the name would
    // end after "root".
    HgfsWriter(&open).Put<uint64_t>(0x803).Zeros(56).LongName({.name = "root\0file"s});
    const auto handle = LoadLittleEndian<uint32_t>(server.Send(HGFS_OP_OPEN_V3, open).data());
    std::vector<uint8_t> read;
    // Built once, with offset 0, so each round reads the same bytes and doesn't run into the end
    // of the file.
    HgfsWriter(&read).Put(handle).Put<uint64_t>(0).Put(READ_SIZE).Zeros(8);
    for (auto _ : state) {
        benchmark::DoNotOptimize(server.Send(HGFS_OP_READ_V3, read));
    }
}
BENCHMARK(ReadThroughServer);

void ReadDirectly(benchmark::State& state) {
    const TestDirectory directory;
    std::ofstream(directory.Path("file")) << std::string(READ_SIZE, 'x');
    const Descriptor file(open(directory.Path("file").c_str(), O_RDONLY));
    std::vector<uint8_t> data(READ_SIZE);
    for (auto _ : state) {
        benchmark::DoNotOptimize(pread(file.Get(), data.data(), data.size(), 0));
    }
}
BENCHMARK(ReadDirectly);

void MakeEntries(const std::string& path) {
    for (int i = 0; i < NUM_ENTRIES; i++) {
        // The unnamed stream closes at the end of the statement, so 10000 files don't use up the
        // descriptors.
        std::ofstream(path + "/entry" + std::to_string(i));
    }
}

void ListThroughServer(benchmark::State& state) {
    Server server;
    MakeEntries(server.share.directory.Path());
    std::vector<uint8_t> search;
    HgfsWriter(&search).Zeros(8).LongName({.name = "root"});
    // One read has to bring the whole listing: 4 MiB for 10002 entries is about 419 bytes for
    // each.
    std::vector<uint8_t> data(1 << 22);
    for (auto _ : state) {
        std::vector<uint8_t> request;
        HgfsWriter writer(&request);
        // 52 bytes of header and 20 of payload make the 72. The length is at offset 8, the
        // operation at 20 and the session at 36, where the lambda below patches them.
        writer.Put<uint32_t>(1).Put(HGFS_V4_MARKER).Put<uint32_t>(72).Put<uint32_t>(52);
        writer.Put<uint32_t>(0).Put<uint32_t>(HGFS_OP_CREATE_SESSION_V4).Zeros(28).Zeros(20);
        HgfsPacket packet = {.request = request, .reply = server.reply, .data = data};
        static_cast<void>(server.channel->Receive(&packet));
        const auto session = LoadLittleEndian<uint64_t>(&server.reply[52]);
        // Takes the header of the session request for each later one. The result is the first four
        // bytes after the reply's header: the handle for a search open, the number of entries for
        // a search read.
        const auto send = [&](uint32_t operation, const std::vector<uint8_t>& payload) {
            std::vector<uint8_t> bytes = request;
            bytes.resize(52);
            StoreLittleEndian(&bytes[8], static_cast<uint32_t>(52 + payload.size()));
            StoreLittleEndian(&bytes[20], operation);
            StoreLittleEndian(&bytes[36], session);
            bytes.insert(bytes.end(), payload.begin(), payload.end());
            HgfsPacket each = {.request = bytes, .reply = server.reply, .data = data};
            static_cast<void>(server.channel->Receive(&each));
            return LoadLittleEndian<uint32_t>(&server.reply[52]);
        };
        std::vector<uint8_t> read;
        HgfsWriter(&read).Put(~0u).Put(0u).Put(send(HGFS_OP_SEARCH_OPEN_V3, search));
        HgfsWriter(&read).Put(static_cast<uint32_t>(data.size())).Put(0u);
        // The two more are "." and "..". A listing that was cut short would look faster than it
        // is, so it counts as an error.
        if (send(HGFS_OP_SEARCH_READ_V4, read) != NUM_ENTRIES + 2) {
            state.SkipWithError("not all entries were listed");
        }
        send(HGFS_OP_DESTROY_SESSION_V4, std::vector<uint8_t>(8));
    }
}
BENCHMARK(ListThroughServer)->Unit(benchmark::kMillisecond);

void ListDirectly(benchmark::State& state) {
    const TestDirectory directory;
    MakeEntries(directory.Path());
    for (auto _ : state) {
        DIR* stream = opendir(directory.Path().c_str());
        while (const dirent* entry = readdir(stream)) {
            struct stat status;
            // Gets the attributes too, not just the names, with one call for each entry.
            benchmark::DoNotOptimize(lstat(directory.Path(entry->d_name).c_str(), &status));
        }
        closedir(stream);
    }
}
BENCHMARK(ListDirectly)->Unit(benchmark::kMillisecond);

void MakeBigFile(const std::string& path) {
    const std::string block(1 << 20, 'x');
    std::ofstream file(path);
    // Writes 1024 blocks of 1 MiB. A size that isn't a multiple of the block would be rounded up.
    for (size_t i = 0; i < COPY_SIZE; i += block.size()) {
        file << block;
    }
}

void CopyThroughServer(benchmark::State& state) {
    Server server;
    const TestDirectory directory;
    MakeBigFile(directory.Path("from"));
    HGFileCopyCaller caller;
    // Answers before it returns. Nothing here runs an event loop, so the timed call relies on this
    // to finish the copy. The reply buffer can be shared because a copy has one request in flight.
    caller.transport = [&](std::span<const uint8_t> request, const HGFileCopyReplyHandler& done) {
        HgfsPacket packet = {.request = request, .reply = server.reply, .data = {}};
        done(0, std::span(server.reply).first(server.channel->Receive(&packet)));
    };
    caller.completion = [&](bool success, uint32_t) {
        if (!success) {
            state.SkipWithError("the copy failed");
        }
        // False would undo the copy that has just succeeded.
        return true;
    };
    for (auto _ : state) {
        // The 1 is HGFILECOPY_SILENT. The second round finds the first one's file in place.
        HGFileCopy_SendFile(directory.Path("from"), "/to", caller, 1);
    }
}
BENCHMARK(CopyThroughServer)->Unit(benchmark::kMillisecond)->Iterations(2);

void CopyDirectly(benchmark::State& state) {
    const TestDirectory directory;
    MakeBigFile(directory.Path("from"));
    // Without --reflink=never, cp could share the blocks on some file systems and move no data.
    const std::string command =
        "cp --reflink=never " + directory.Path("from") + " " + directory.Path("to");
    for (auto _ : state) {
        benchmark::DoNotOptimize(system(command.c_str()));
    }
}
// The work is done in a child process, whose CPU time isn't counted here, so compare the elapsed
// times.
BENCHMARK(CopyDirectly)->Unit(benchmark::kMillisecond)->Iterations(2);

}  // namespace
