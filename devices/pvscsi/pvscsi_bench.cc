// Reads of a disk through each kind of controller, 32 at once, from the guest's ring on, beside the
// same reads in the disk layer.
//
// With I/O on worker threads, as in a running machine, PVSCSI must reach 0.9 of the disk's own
// rate. The other benchmarks have it in the call, so that they show processor times: AHCI and NVMe
// may take 1.3 times that of PVSCSI for each command, and large reads straight into guest memory
// must be 1.3 times as fast as bounced ones.
#include <benchmark/benchmark.h>

#include "devices/ahci/ahciShared.h"
#include "devices/nvme/nvmeShared.h"
#include "devices/pvscsi/pvscsiShared.h"
#include "devices/scsi/testing/storageGuest.h"
#include "devices/vide/ataDefs.h"
#include "lib/aioManagers/aioGeneric.h"
#include "lib/disklib/diskLib.h"
#include "lib/thread/vthread.h"
#include "lib/workerLib/workerLib.h"
#include "qev/main/host/ptsc.h"

namespace {

using namespace storageGuest;

// AHCIRig sets all 32 bits of its slot registers and one page holds 32 PVSCSI requests, so neither
// can follow a change here.
constexpr uint32_t kDepth = 32;
constexpr uint32_t kBlockSize = 4096, kBlockSectors = kBlockSize / 512;
constexpr uint32_t kLargeSize = 256 << 10, kLargeSectors = kLargeSize / 512;
constexpr uint64_t kState = 0x10000, kRequests = 0x11000, kCompletions = 0x12000;
constexpr uint64_t kList = 0x10000, kFises = 0x11000, kTables = 0x12000;
constexpr uint64_t kAdmin = 0x10000, kQueue = 0x12000;  // each with its completions behind it
constexpr uint64_t kData = 0x100000;

std::string SlotSettings() {
    return "pciBridge4.present = TRUE\npciBridge4.virtualDev = pcieRootPort\n";
}

// The test fixture without a test runner: constructor and destructor take over the calls of SetUp
// and TearDown, so a benchmark has a running machine for as long as its rig lives.
class Rig : public storageGuest::Guest {
  public:
    Rig(const std::string& adapter, const std::string& settings, uint32_t bar) {
        SetUp();
        ptscInfo.hz = 1'000'000'000;  // or every command counts as slow, and is logged
        Start(adapter + ".present = TRUE\n" + SlotSettings() + settings + Disk(adapter + ":0"));
        // The bus behind the port becomes number 3; until it has a number, nothing there can be
        // addressed.
        WriteConfig(BdfOf("pciBridge4"), PCI_REG_BUS_NUMBERS, 0x030300);
        WriteConfig(BdfOf(adapter), static_cast<uint32_t>(bar), kRegisters);
        // Memory decoding makes the registers answer at the address just set, and bus mastering
        // lets the adapter reach rings and data.
        WriteConfig(BdfOf(adapter), PCI_REG_COMMAND, kPCICommandMemory | kPCICommandBusMaster);
    }
    ~Rig() override { TearDown(); }

  private:
    void TestBody() override {}
};

// Put writes requests into the ring once, and they serve again in later rounds: Kick just moves
// the producer count on, and the adapter meets the same descriptors as the count goes around the
// 32 entries.
class PVSCSIRig : public Rig {
  public:
    explicit PVSCSIRig(const std::string& settings = "")
        : Rig("scsi0", "scsi0.virtualDev = pvscsi\nvirtualHW.version = 14\n" + settings,
              PCI_REG_BAR1) {
        const PVSCSIRingsArguments rings = {
            1, 1, kState / kPageSize, {kRequests / kPageSize}, {kCompletions / kPageSize}};
        uint32_t words[sizeof rings / 4];
        memcpy(words, &rings, sizeof rings);
        Write(kRegisters + PVSCSI_REG_COMMAND, 4, PVSCSI_SETUP_RINGS);
        for (const uint32_t word : words) {
            Write(kRegisters + PVSCSI_REG_COMMAND_DATA, 4, word);
        }
    }
    // A transfer for each slot has a block of the disk of its own.
    void Put(uint32_t slot, SCSIOpcode opcode, uint32_t sectors) {
        // The CDB has the high byte first: slot 31 begins at sector 248, bytes 0 and 0xF8, and 512
        // sectors become 2 and 0. Buffers are one block apart, so those of large requests overlap.
        Poke(kRequests + slot * sizeof(PVSCSIRequestDescriptor),
             PVSCSIRequestDescriptor{
                 .dataAddress = kData + slot * kBlockSize,
                 .dataLength = sectors * 512,
                 .cdb = {opcode, 0, 0, 0, static_cast<uint8_t>(slot * kBlockSectors >> 8),
                         static_cast<uint8_t>(slot * kBlockSectors), 0,
                         static_cast<uint8_t>(sectors >> 8), static_cast<uint8_t>(sectors)},
                 .cdbLength = 10,
                 .tag = SCSI_TAG_SIMPLE});
    }
    void Kick(uint32_t count) {
        produced_ += count;
        Poke(kState, produced_);
        Write(kRegisters + PVSCSI_REG_KICK, 4, 0);
    }
    // Needs I/O that ends within the register write, since Reap doesn't wait.
    void Run(uint32_t count) {
        Kick(count);
        Reap();
    }
    void Reap() {
        VERIFY(Peek<uint32_t>(kState + offsetof(PVSCSIRingsState, completion)) == produced_);
        // Gives the entries back. A page holds 128 completions, so without this the fifth round of
        // 32 would find no room.
        Poke(kState + offsetof(PVSCSIRingsState, completion) + 4, produced_);
    }

    // Passes over requests as if they had been run: the two counts that the adapter otherwise
    // writes, requests consumed and completions produced, are moved on in guest memory, and the
    // next Kick starts behind them.
    void Skip(uint32_t count) {
        Poke(kState + 4, produced_ + count);
        Poke(kState + offsetof(PVSCSIRingsState, completion), produced_ + count);
        produced_ += count;
    }

  private:
    // A running count and not an index. As 32 divides 2^32, the place in the ring stays right when
    // it overflows.
    uint32_t produced_ = 0;
};

void Finish(benchmark::State& state, uint32_t commands) {
    state.SetItemsProcessed(state.iterations() * commands);
}

// Worker threads for the I/O of the machines that are started meanwhile.
class Workers {
  public:
    // Must come before the rig, whose disk is opened with the manager named here; declared first,
    // it is also destroyed last. The destructor takes the steps back in reverse, but for
    // VThread_Init.
    Workers() {
        VThread_Init("bench");  // the last thread that is registered ends the process
        VERIFY(DiskLib_Init());
        VERIFY(Worker_Init(VThread_CreateThreadDefault, VThread_DestroyThread, nullptr));
        AIOGeneric_InitEx(kDepth / 2);
        diskLibMiscOptions.aioMgrName = "Generic";
    }
    ~Workers() {
        // Rigs that are started later do their I/O in the call and must not ask for a manager that
        // is gone.
        diskLibMiscOptions.aioMgrName = "Simple";
        AIOGeneric_Exit();
        Worker_Exit();
        DiskLib_Exit();
    }
};
constexpr char kOnWorkers[] = "hard-disk.synchronous = FALSE\n";

void Drain() {
    const RecLockScope scope(theCurrentVM->vmLock);
    Disk_DrainIO(Disk_HandleLookupFromName("scsi0:0"));
}

void DiskAlone(benchmark::State& state) {
    const Workers workers;
    PVSCSIRig rig(kOnWorkers);
    std::vector<uint8_t> buffer(kDepth * kBlockSize);
    for (auto _ : state) {
        const RecLockScope scope(theCurrentVM->vmLock);
        DiskHandle* const disk = Disk_HandleLookupFromName("scsi0:0");
        for (uint32_t i = 0; i < kDepth; i++) {
            iovec entry = {&buffer[i * kBlockSize], kBlockSize};
            IOVector vector = {};
            vector.read = true;
            vector.startSector = i * kBlockSectors;
            vector.numSectors = kBlockSectors;
            vector.numBytes = kBlockSize;
            vector.numEntries = 1;
            vector.entries = &entry;
            Disk_RWv(
                disk, vector, nullptr, [](DiskIOStatus, void*) {}, nullptr);
        }
        Drain();
    }
    Finish(state, kDepth);
}
// The work is done on other threads, so this thread's processor time would miss it.
BENCHMARK(DiskAlone)->UseRealTime();

void PVSCSIOnWorkers(benchmark::State& state) {
    const Workers workers;
    PVSCSIRig rig(kOnWorkers);
    for (uint32_t slot = 0; slot < kDepth; slot++) {
        rig.Put(slot, SCSI_READ_10, kBlockSectors);
    }
    for (auto _ : state) {
        rig.Kick(kDepth);
        // Reap checks the count at once, so the workers must have finished by then.
        Drain();
        rig.Reap();
    }
    Finish(state, kDepth);
}
BENCHMARK(PVSCSIOnWorkers)->UseRealTime();

void PVSCSI(benchmark::State& state) {
    PVSCSIRig rig;
    for (uint32_t slot = 0; slot < kDepth; slot++) {
        rig.Put(slot, SCSI_READ_10, kBlockSectors);
    }
    for (auto _ : state) {
        rig.Run(kDepth);
    }
    Finish(state, kDepth);
}
BENCHMARK(PVSCSI);

class AHCIRig : public Rig {
  public:
    AHCIRig() : Rig("sata0", "", PCI_REG_BAR5) {
        // Both addresses have to be in place before the write to cmd starts the port.
        Write(Port(offsetof(AHCIPortRegs, clb)), 8, kList);
        Write(Port(offsetof(AHCIPortRegs, fb)), 8, kFises);
        Write(Port(offsetof(AHCIPortRegs, cmd)), 4, kAHCICmdFRE | kAHCICmdST);
        for (uint32_t slot = 0; slot < kDepth; slot++) {
            const uint64_t table = kTables + slot * 256;
            AHCIRegisterFis fis = {AHCI_FIS_REGISTER_H2D, kAHCIFisIsCommand, ATA_READ_FPDMA_QUEUED};
            fis.SetLBA(slot * kBlockSectors);
            fis.device = kATADeviceLBA;
            // A queued read has its sector count in the features, and its tag in bits 3 to 7 of
            // the count: slot 5 gives 40.
            fis.features = kBlockSectors;
            fis.count = static_cast<uint8_t>(slot << 3);
            Poke(table, fis);
            Poke(table + kAHCITableDescriptors,
                 AHCIDescriptor{kData + slot * kBlockSize, 0, kBlockSize - 1});
            Poke(kList + 32 * slot, AHCICommandHeader{5, 1, 0, table});
        }
    }
    void Run() {
        // For queued commands the bits in sact are set before those in ci. The adapter clears them
        // as the reads end, so zero means that all 32 are done.
        Write(Port(offsetof(AHCIPortRegs, sact)), 4, UINT32_MAX);
        Write(Port(offsetof(AHCIPortRegs, ci)), 4, UINT32_MAX);
        VERIFY(Read(Port(offsetof(AHCIPortRegs, sact)), 4) == 0);
    }

  private:
    static uint64_t Port(uint64_t field) { return kRegisters + 0x100 + field; }
};

void AHCI(benchmark::State& state) {
    AHCIRig rig;
    for (auto _ : state) {
        rig.Run();
    }
    Finish(state, kDepth);
}
BENCHMARK(AHCI);

class NVMeRig : public Rig {
  public:
    NVMeRig() : Rig("nvme0", "", PCI_REG_BAR0) {
        // Sizes and addresses of the admin queues have to be set before the last of these four
        // writes enables the controller. Sizes are stored less one, so 3 means four entries.
        Write(kRegisters + 0x24, 4, 0x30003);
        Write(kRegisters + 0x28, 8, kAdmin);
        Write(kRegisters + 0x30, 8, kAdmin + kPageSize);
        Write(kRegisters + 0x14, 4, 0x460001);
        constexpr uint32_t kIdAndSize = (kEntries - 1) << 16 | 1;
        // The completion queue is created first, since the submission queue names it in the upper
        // half of cdw11.
        Poke(kAdmin, NVMESubmission{
                         .opcode = 5, .prp1 = kQueue + kPageSize, .cdw10 = kIdAndSize, .cdw11 = 1});
        Poke(kAdmin + 64,
             NVMESubmission{.opcode = 1, .prp1 = kQueue, .cdw10 = kIdAndSize, .cdw11 = 0x10001});
        Write(kRegisters + kNVMEDoorbells, 4, 2);
        for (uint32_t slot = 0; slot < kEntries; slot++) {
            Poke(kQueue + slot * 64, NVMESubmission{.opcode = 2,
                                                    .namespaceId = 1,
                                                    .prp1 = kData + slot * kBlockSize,
                                                    .cdw10 = slot % kDepth * kBlockSectors,
                                                    .cdw12 = kBlockSectors - 1});
        }
    }
    void Run() {
        // The tail goes 32, 0, 32 and so on. Both doorbells get the same value, as each command
        // leaves one entry in a completion queue of the same length; the second write frees those
        // entries unread.
        tail_ = (tail_ + kDepth) % kEntries;
        Write(kRegisters + kNVMEDoorbells + 8, 4, tail_);
        Write(kRegisters + kNVMEDoorbells + 12, 4, tail_);
    }
    bool HasRead() const { return Peek(kData, kBlockSize) == Pattern(0, kBlockSize); }

  private:
    // A queue whose tail equals its head is empty, so 32 commands at once need more than 32
    // entries.
    static constexpr uint32_t kEntries = 2 * kDepth;
    uint32_t tail_ = 0;
};

void NVMe(benchmark::State& state) {
    NVMeRig rig;
    for (auto _ : state) {
        rig.Run();
    }
    VERIFY(rig.HasRead());
    Finish(state, kDepth);
}
BENCHMARK(NVMe);

void LargeRead(benchmark::State& state, const char* settings) {
    PVSCSIRig rig(settings);
    // Each round takes the next entry of the ring, so all 32 must hold the request though one runs
    // at a time.
    for (uint32_t slot = 0; slot < kDepth; slot++) {
        rig.Put(slot, SCSI_READ_10, kLargeSectors);
    }
    for (auto _ : state) {
        rig.Run(1);
    }
    state.SetBytesProcessed(state.iterations() * kLargeSize);
}
BENCHMARK_CAPTURE(LargeRead, Direct, "");
BENCHMARK_CAPTURE(LargeRead, Bounced, "scsi0:0.useBounceBuffers = TRUE\n");

// What a guest pays for a synced block, beside one that stays in the host's cache.
void Write(benchmark::State& state, bool flushed) {
    PVSCSIRig rig;
    for (uint32_t slot = 0; slot < kDepth; slot += 2) {
        rig.Put(slot, SCSI_WRITE_10, kBlockSectors);
        rig.Put(slot + 1, SCSI_SYNCHRONIZE_CACHE, 0);
    }
    for (auto _ : state) {
        rig.Run(1);
        // Odd entries hold the syncs. Without the skip, the cached case would run one in its next
        // round.
        flushed ? rig.Run(1) : rig.Skip(1);
    }
}
BENCHMARK_CAPTURE(Write, Cached, false);
BENCHMARK_CAPTURE(Write, Flushed, true)->UseRealTime();

}  // namespace
