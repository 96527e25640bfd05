// 64 KiB into a queue in guest memory and out of it, beside two memcpy between the same buffers.
// The queue must reach 0.8 of their speed.
#include "devices/crosstalk/vmciQueuePair.h"

#include <benchmark/benchmark.h>

#include "devices/crosstalk/vmciInt.h"
#include "devices/pci/testing/pciGuest.h"
#include "lib/misc/encoding/littleEndian.h"

namespace {

// Machine powers on a virtual machine with the device, allocates a pair as a guest would and keeps
// both ends. QueuePair enqueues at the process's end and dequeues at the guest's, so the queue is
// empty again after each round; Memcpy makes the same two copies through a plain buffer.
constexpr size_t kTransfer = 64 << 10;
constexpr uint64_t kQueue = 128 << 10;
constexpr uint32_t kContext = 4660;
constexpr uint64_t kFirstPage = 0x100;

class Machine : public pciGuest::Guest {
  public:
    Machine() {
        Start("vmci0.present = TRUE\nvmci0.id = 4660\n");
        VERIFY(PowerOnModule("DevicePowerOn"));
        WriteConfig(BdfOf("vmci0"), PCI_REG_COMMAND, kPCICommandBusMaster);
        // One header page for each queue besides the data: with 4 KiB pages, 2 * (32 + 1) = 66.
        const uint64_t numPages = 2 * (kQueue / kPageSize + 1);
        const uint64_t header[] = {VMCIHandle{kContext, 1}.Word(), 0, kQueue, kQueue, numPages};
        std::vector<uint8_t> request(sizeof header + numPages * 4);
        memcpy(request.data(), header, sizeof header);
        for (uint64_t i = 0; i < numPages; i++) {
            StoreLittleEndian(request.data() + sizeof header + i * 4,
                              static_cast<uint32_t>(kFirstPage + i));
        }
        const RecLockScope lock(Device_GetDefaultLock());
        std::vector<uint8_t> datagram =
            VMCIEncode({{kVMCIHostContext, VMCI_RESOURCE_QUEUE_PAIR_ALLOC},
                        {kContext, kVSockGuestResource},
                        request});
        VERIFY(VMCIDispatch(vmciCurrentDevice, datagram) == VMCI_SUCCESS);
        process = VMCIQueuePair_Attach({kContext, 1});
        guest = *process;
        // The guest's produce queue comes first in pages. With the halves exchanged, the copy
        // consumes what process produces. The sizes need no exchange only because they are equal.
        std::rotate(guest.pages.begin(),
                    guest.pages.begin() + static_cast<ptrdiff_t>(guest.numProducePages),
                    guest.pages.end());
    }
    ~Machine() override {
        VMCIQueuePair_Release(std::move(process));
        TearDown();
    }

    VMCIQueuePairRef process;
    VMCIQueuePair guest;  // the other end

  private:
    // Pure in the gtest base, so it must exist before a Machine can be made.
    void TestBody() override {}
};

void QueuePair(benchmark::State& state) {
    Machine machine;
    // Enqueue and Dequeue need the lock; taking it once keeps its cost out of the loop.
    const RecLockScope lock(Device_GetDefaultLock());
    std::vector<uint8_t> in(kTransfer, 1);
    std::vector<uint8_t> out(kTransfer);
    for (auto _ : state) {
        VERIFY(VMCIQueuePair_Enqueue(machine.process.get(), in) == kTransfer);
        VERIFY(VMCIQueuePair_Dequeue(&machine.guest, out) == kTransfer);
    }
    state.SetBytesProcessed(state.iterations() * 2 * kTransfer);
}
BENCHMARK(QueuePair);

void Memcpy(benchmark::State& state) {
    std::vector<uint8_t> in(kTransfer, 1);
    std::vector<uint8_t> out(kTransfer);
    std::vector<uint8_t> queue(kQueue);
    size_t offset = 0;
    for (auto _ : state) {
        memcpy(queue.data() + offset, in.data(), kTransfer);
        benchmark::ClobberMemory();
        memcpy(out.data(), queue.data() + offset, kTransfer);
        benchmark::ClobberMemory();
        // Alternates between 0 and 65536, as the queue's indexes do, so no copy wraps.
        offset = kTransfer - offset;
    }
    state.SetBytesProcessed(state.iterations() * 2 * kTransfer);
}
BENCHMARK(Memcpy);

}  // namespace
