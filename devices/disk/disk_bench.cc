// Reads of a flat disk on the way that a controller's take, beside the same reads of its file
// through the AIO manager alone; and the retrying manager beside the one that it forwards to. The
// file is in the host's cache, so that the cost of the way shows.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <memory>
#include <random>
#include <vector>

#include "devices/disk/disk.h"
#include "lib/aioManagers/aioGeneric.h"
#include "lib/disklib/create/diskCreate.h"
#include "lib/disklib/diskLib.h"
#include "lib/disklib/openFlags.h"
#include "lib/misc/testing/testDirectory.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/workerLib/workerLib.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/testing/modules.h"

namespace {

constexpr uint64_t kSector = 512;
constexpr uint64_t kCapacity = 1 << 18;  // sectors: 128 MiB

void Require(bool done) {
    if (!done) {
        abort();
    }
}

const std::string& DiskPath() {
    static const TestDirectory directory;
    static const std::string path = directory.Path("disk.vuvu");
    static const bool made = [] {
        VThread_Init("bench");
        PollDefault_Init();
        AIOMgr_Init();
        Require(Worker_Init(VThread_CreateThreadDefault, VThread_DestroyThread, nullptr) &&
                AIOGeneric_InitEx(32));
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
        Require(DiskLib_Init() && PowerOnModule("QEVAIOManager"));
        return !DiskLib_Failed(DiskLib_Create(
            {.path = path, .capacity = kCapacity, .layout = DiskLibMonolithicFlat{}}));
    }();
    Require(made);
    return path;
}

// Who is asked for reads. Each is answered by a call of Done with its number.
class Reader {
  public:
    virtual ~Reader() = default;

    void Run(benchmark::State& state, bool random) {
        const auto size = static_cast<size_t>(state.range(0));
        const auto depth = static_cast<size_t>(state.range(1));
        buffers_.assign(depth, std::vector<uint8_t>(size));
        sectors_ = size / kSector;
        random_ = random;
        for (uint32_t i = 0; i < depth; i++) {
            Next(i);
        }
        for (auto _ : state) {
            Next(AwaitOne());
        }
        state.SetBytesProcessed(state.iterations() * state.range(0));
        for (size_t i = 0; i < depth; i++) {
            AwaitOne();
        }
    }

  protected:
    virtual void Read(uint32_t number, uint64_t sector, std::vector<uint8_t>* buffer) = 0;
    void Done(uint32_t number) { done_.push_back(number); }

  private:
    uint32_t AwaitOne() {
        while (done_.empty()) {
            Poll_LoopTimeout(false, nullptr, PollClassMain, 1'000'000);
        }
        const uint32_t number = done_.back();
        done_.pop_back();
        return number;
    }
    void Next(uint32_t number) {
        const uint64_t places = kCapacity / sectors_;
        Read(number, (random_ ? generator_() : next_++) % places * sectors_, &buffers_[number]);
    }

    std::vector<std::vector<uint8_t>> buffers_;
    std::minstd_rand generator_{1};
    std::vector<uint32_t> done_;
    uint64_t sectors_ = 1, next_ = 0;
    bool random_ = false;
};

class ManagerReader : public Reader {
  public:
    explicit ManagerReader(const char* manager) {
        std::string path = DiskPath();
        path.insert(path.rfind('.'), "-flat");
        AIOHandle* file;
        Require(AIOMgr_Open(&file, path, FIO_READ, FIO_ACT_OPEN, manager) == AIOMGR_SUCCESS);
        file_.reset(file);
    }

  private:
    void Read(uint32_t number, uint64_t sector, std::vector<uint8_t>* buffer) override {
        const iovec entry = {buffer->data(), buffer->size()};
        const auto done = [](void* data, uint32_t id, uint64_t, AIOMgrError) {
            static_cast<ManagerReader*>(data)->Done(id);
        };
        Require(AIOMgr_Queue(file_.get(), {.entries = {&entry, 1},
                                           .write = false,
                                           .offset = sector * kSector,
                                           .size = buffer->size(),
                                           .id = number,
                                           .done = done,
                                           .clientData = this}) == AIOMGR_PENDING);
    }

    std::unique_ptr<AIOHandle> file_;
};

class DiskReader : public Reader {
  public:
    DiskReader() {
        Require(!DiskLib_Failed(
            DiskLib_Open(DiskPath(), OPEN_LOCK | OPEN_PARENT, nullptr, &disk_.diskLib)));
    }
    ~DiskReader() override {
        DiskLib_Close(disk_.diskLib);
        BlockPool_Destroy(&disk_.requestPool);
    }

  private:
    struct Request {
        DiskReader* reader;
        uint32_t number;
    };

    void Read(uint32_t number, uint64_t sector, std::vector<uint8_t>* buffer) override {
        iovec entry = {buffer->data(), buffer->size()};
        IOVector vector = {};
        vector.startSector = sector;
        vector.numSectors = buffer->size() / kSector;
        vector.numBytes = buffer->size();
        vector.numEntries = 1;
        vector.entries = &entry;
        vector.read = true;
        requests_[number] = {this, number};
        const auto done = [](DiskIOStatus, void* data) {
            const auto* const request = static_cast<Request*>(data);
            request->reader->Done(request->number);
        };
        Disk_RWv(&disk_, vector, nullptr, done, &requests_[number]);
    }

    static constexpr DeviceOps kOps = {.powerOff = [](Device*) {}};
    DiskHandle disk_{"sata0:0", &kOps};
    Request requests_[32];
};

void Manager(benchmark::State& state, const char* name, bool random) {
    DiskPath();
    ManagerReader(name).Run(state, random);
}
void Disk(benchmark::State& state, bool random) { DiskReader().Run(state, random); }

constexpr int64_t k4K = 4 << 10, k1M = 1 << 20;

BENCHMARK_CAPTURE(Manager, GenericSequential, "Generic", false)->Args({k1M, 1})->UseRealTime();
BENCHMARK_CAPTURE(Manager, QevSimpleSequential, "QevSimple", false)->Args({k1M, 1})->UseRealTime();
BENCHMARK_CAPTURE(Disk, Sequential, false)->Args({k1M, 1})->UseRealTime();
BENCHMARK_CAPTURE(Manager, GenericRandom, "Generic", true)->Args({k4K, 32})->UseRealTime();
BENCHMARK_CAPTURE(Manager, QevSimpleRandom, "QevSimple", true)->Args({k4K, 32})->UseRealTime();
BENCHMARK_CAPTURE(Disk, Random, true)->Args({k4K, 32})->UseRealTime();

}  // namespace
