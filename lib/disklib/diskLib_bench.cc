// Whole disks beside the direct way of doing the same, with all files in the host's cache.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <openssl/evp.h>
#include <unistd.h>

#include <cstdlib>
#include <random>

#include "lib/disklib/create/childDisk.h"
#include "lib/disklib/jobs/clone.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/testing/testDirectory.h"

namespace {

constexpr uint64_t kSector = DISKLIB_SECTOR_SIZE;
constexpr uint64_t kCapacity = 1 << 18;  // these three in sectors
constexpr uint64_t kPage = 8;
constexpr uint64_t kGrain = DISKLIB_DEFAULT_GRAIN;

alignas(4096) uint8_t buffer[kGrain * kSector];

void Require(bool done) {
    if (!done) {
        abort();
    }
}
void Require(DiskLibError error) { Require(!DiskLib_Failed(error)); }

uint64_t RandomStart(uint64_t count) {
    static std::minstd_rand random(1);
    return random() % (kCapacity / count) * count;
}

// A chain whose links are named "0", "1", ...
struct Disk {
    explicit Disk(const DiskLibLayout& layout, const char* cipherName = nullptr) {
        static const bool started = DiskLib_Init();
        Require(started);
        DiskLibCreateParam param = {
            .path = directory.Path("0"), .capacity = kCapacity, .layout = layout};
        if (cipherName != nullptr) {
            std::unique_ptr<CryptoKey> key;
            Require(DiskLibCreateCryptoParam_SetCipherByName(&param.crypto, cipherName));
            Require(CryptoKey_Generate(param.crypto.cipher, &key) == CryptoError::Success);
            KeySafeUserRing_AddKey(&param.crypto.keyRing, std::move(key));
            param.crypto.enabled = true;
        }
        Require(DiskLib_Create(param));
        Open(param);
    }
    void Open(const DiskLibCreateParam& param) {
        DiskLibHandle* opened;
        handle.reset();
        Require(DiskLib_Open(param.path, OPEN_LOCK | OPEN_PARENT, &param.crypto.keyRing, &opened));
        handle.reset(opened);
    }
    void AddChild(uint64_t number) {
        DiskLibCreateParam param;
        Require(DiskLib_InitChildCreateParam(handle.get(), directory.Path(std::to_string(number)),
                                             &param));
        Require(DiskLib_CreateChild(handle.get(), param));
        Open(param);
    }
    // Every `step`-th grain.
    void Fill(uint64_t first = 0, uint64_t step = 1) const {
        std::ranges::fill(buffer, 'a');
        for (uint64_t grain = first; grain < kCapacity / kGrain; grain += step) {
            Require(DiskLib_Write(handle.get(), grain * kGrain, kGrain, buffer));
        }
    }
    void ReadAtRandom(benchmark::State& state, uint64_t count) const {
        for (auto _ : state) {
            Require(DiskLib_Read(handle.get(), RandomStart(count), count, buffer));
        }
    }

    const TestDirectory directory;
    std::unique_ptr<DiskLibHandle> handle;
};

// The argument of these two is the request's sectors.
void BarePread(benchmark::State& state) {
    const Disk disk(DiskLibMonolithicFlat{});
    disk.Fill();
    const Descriptor fd(open(disk.directory.Path("0-flat").c_str(), O_RDONLY));
    const auto count = static_cast<uint64_t>(state.range(0));
    for (auto _ : state) {
        Require(pread(fd.Get(), buffer, count * kSector,
                      static_cast<off_t>(RandomStart(count) * kSector)) > 0);
    }
}
BENCHMARK(BarePread)->Arg(kPage)->Arg(kGrain);

void ReadFlat(benchmark::State& state) {
    const Disk disk(DiskLibMonolithicFlat{});
    disk.Fill();
    disk.ReadAtRandom(state, static_cast<uint64_t>(state.range(0)));
}
BENCHMARK(ReadFlat)->Arg(kPage)->Arg(kGrain);

// The argument is the number of links, each of which holds its share of the grains.
void ReadChain(benchmark::State& state) {
    const auto links = static_cast<uint64_t>(state.range(0));
    Disk disk(DiskLibMonolithicSparse{});
    disk.Fill(0, links);
    for (uint64_t link = 1; link < links; link++) {
        disk.AddChild(link);
        disk.Fill(link, links);
    }
    disk.ReadAtRandom(state, kPage);
}
BENCHMARK(ReadChain)->Arg(1)->Arg(10);

// Each grain once, right after a snapshot. Those that hide data of the parent wait for the host's
// disk; the argument tells whether the parent has any.
void WriteAfterSnapshot(benchmark::State& state) {
    Disk disk(DiskLibMonolithicSparse{});
    if (state.range(0) != 0) {
        disk.Fill();
    }
    disk.AddChild(1);
    uint64_t grain = 0;
    for (auto _ : state) {
        Require(DiskLib_Write(disk.handle.get(), grain++ * kGrain, kGrain, buffer));
    }
    state.SetBytesProcessed(state.iterations() * sizeof buffer);
}
BENCHMARK(WriteAfterSnapshot)->Arg(0)->Arg(1)->Iterations(kCapacity / kGrain)->UseRealTime();

// A clone is on stable storage when it returns, and so the copy is too.
void BareCopy(benchmark::State& state) {
    const Disk disk(DiskLibMonolithicSparse{});
    disk.Fill(0, 2);
    const std::string command =
        "cd " + disk.directory.Path() + " && cp --reflink=never 0 copy && sync copy && rm copy";
    for (auto _ : state) {
        Require(system(command.c_str()) == 0);
    }
}
BENCHMARK(BareCopy)->UseRealTime()->Unit(benchmark::kMillisecond);

void Clone(benchmark::State& state) {
    const Disk disk(DiskLibMonolithicSparse{});
    disk.Fill(0, 2);
    for (auto _ : state) {
        Require(DiskLib_Clone(disk.handle.get(), {.path = disk.directory.Path("copy"),
                                                  .layout = DiskLibMonolithicSparse{},
                                                  .flags = DISKLIB_CREATE_DRY_RUN}));
    }
}
BENCHMARK(Clone)->UseRealTime()->Unit(benchmark::kMillisecond);

// These two take a grain at a time.
void BareXts(benchmark::State& state) {
    const uint8_t key[64] = {1};
    const uint8_t tweak[16] = {};
    const std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> context(EVP_CIPHER_CTX_new(),
                                                                             EVP_CIPHER_CTX_free);
    Require(EVP_DecryptInit_ex(context.get(), EVP_aes_256_xts(), nullptr, key, tweak) == 1);
    for (auto _ : state) {
        int length;
        Require(EVP_DecryptUpdate(context.get(), buffer, &length, buffer, sizeof buffer) == 1);
    }
}
BENCHMARK(BareXts);

void ReadEncrypted(benchmark::State& state) {
    const Disk disk(DiskLibMonolithicFlat{}, "XTS-AES-256");
    disk.ReadAtRandom(state, kGrain);
}
BENCHMARK(ReadEncrypted);

}  // namespace
