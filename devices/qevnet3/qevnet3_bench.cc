// Short and long frames between a guest's rings and a TAP device, beside a system call for each
// alone, of whose rate they must reach 0.9. And segmentation beside a copy, of whose rate it must
// reach 0.3.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <netpacket/packet.h>
#include <sys/ioctl.h>

#include "devices/net/macVNet.h"
#include "devices/net/netPkt.h"
#include "devices/net/testing/adapterGuest.h"
#include "devices/net/testing/privateNetwork.h"
#include "devices/qevnet3/qevnet3Int.h"
#include "lib/misc/descriptor.h"

// Measures how fast the adapter moves frames between guest rings and a TAP device, next to bare
// write and read calls on a TAP, and how fast a large frame is segmented next to memcpy. Machine
// builds a guest whose transmit and receive queues share the same ring memory; each pass fills all
// 64 descriptors and then runs the adapter's transmit function or the timer callbacks. The ring
// benchmarks take their item counts from the adapter's own statistics rather than from the number
// of passes.
bool PollQEV_RemoveVTimeTimer(PollCallbackFn, void*) { return false; }

namespace {

constexpr uint32_t kSlots = 64;  // each pass goes once around a ring
constexpr uint64_t kShared = 0x100000;
constexpr uint64_t kQueues = 0x101000;
constexpr uint64_t kRing = 0x102000;  // of both directions, of which a benchmark uses one
constexpr uint64_t kCompletions = 0x103000;
constexpr uint64_t kBuffers = 0x110000;
constexpr uint32_t kBufferSize = 2048;

// Runs during static initialization, before main starts a benchmark, so the interfaces opened
// later belong to the private network.
const bool hasPrivateNetwork = PrivateNetwork_Enter();

Frame FrameOf(const benchmark::State& state) {
    return TestFrame_Plain(kTestGuestMAC, state.range(0));
}

// An active adapter on the host-only network, whose lock is held.
class Machine : public adapterGuest::Guest {
  public:
    // SetUp and TearDown are called by hand because no test runner drives this fixture; the empty
    // TestBody is there only to make the class concrete.
    Machine() {
        SetUp();
        VERIFY(MACVNet_Init());
        ConfigDB_SetString("hostonly", "ethernet0.connectionType");
        ConfigDB_SetBool(true, "vorivi3.noOprom");
        Plug("vorivi3");
        WriteConfig(PCI_REG_COMMAND, kPCICommandBusMaster);
        // One entry serves as both queues. It holds the addresses of the ring, second ring and
        // completion ring and, after two zeros, their sizes 64, 0 and 64.
        const Qevnet3QueueEntry queue = {
            .config = {kRing, 0, kCompletions, 0, 0, kSlots, 0, kSlots}};
        Poke(kQueues, std::array{queue, queue});
        Poke(kShared, Qevnet3DriverShared{.magic = kQevnet3Magic,
                                          .misc = {.queueTable = kQueues,
                                                   .queueTableLength = 2 * sizeof queue,
                                                   .numTxQueues = 1,
                                                   .numRxQueues = 1}});
        // The adapter's functions are called directly from here on, so the lock stays held until
        // the destructor, which releases it before tearing down the guest.
        Device_Lock(device_);
        Qevnet3_WriteRegister(Adapter(), QEVNET3_SHARED_LOW, kShared);
        Qevnet3_WriteRegister(Adapter(), QEVNET3_COMMAND, QEVNET3_CMD_ACTIVATE);
    }
    ~Machine() override {
        Device_Unlock(device_);
        TearDown();
    }

    Qevnet3Adapter* Adapter() const { return static_cast<Qevnet3Adapter*>(device_); }
    // Transmit descriptors have frames of `length` bytes.
    template <typename Descriptor>
    void FillRing(uint32_t length = kBufferSize) {
        Descriptor ring[kSlots] = {};
        // Each call fills the whole ring once, so the generation flips per call: 1 on the first
        // pass, 0 on the second. A pass that left descriptors unused would put this out of step
        // with the adapter.
        generation_ ^= 1;
        for (uint32_t slot = 0; slot < kSlots; slot++) {
            ring[slot].address = kBuffers + slot * kBufferSize;
            ring[slot].generation = generation_;
            ring[slot].length = length;
            if constexpr (std::is_same_v<Descriptor, Qevnet3TxDescriptor>) {
                ring[slot].endOfPacket = true;
            }
        }
        Poke(kRing, ring);
    }
    // As the main thread does when the TAP device becomes readable.
    static void RunCallbacks() {
        // Walks a copy, because a callback that adds or removes timers would invalidate iterators
        // into the live list.
        for (const machineTest::Timer& timer : std::vector(machineTest::timers)) {
            timer.callback(timer.data);
        }
    }
    using Guest::PokeBytes;

  private:
    void TestBody() override {}
    uint32_t generation_ = 0;
};

bool CanRun(benchmark::State& state) {
    if (!hasPrivateNetwork || access("/dev/net/tun", R_OK | W_OK) != 0) {
        state.SkipWithError("needs a network namespace and /dev/net/tun");
    }
    return !state.error_occurred();
}

Descriptor OpenTap() {
    // O_NONBLOCK lets the read loop in PlainRead end once the queue is empty. IFF_NO_PI keeps the
    // four-byte prefix off, so a read or write carries just the Ethernet frame.
    Descriptor tap(open("/dev/net/tun", O_RDWR | O_NONBLOCK));
    ifreq request = {.ifr_ifrn = {"plain0"}};
    request.ifr_flags = IFF_TAP | IFF_NO_PI;
    VERIFY(ioctl(tap.Get(), TUNSETIFF, &request) == 0 &&
           PrivateNetwork_SetAddress("plain0", "10.0.9.1", 24));
    return tap;
}

// Outside the measured time.
void Inject(benchmark::State& state, const char* interface, const Frame& frame) {
    state.PauseTiming();
    // Opened once, on the first call; protocol 0 keeps the socket from receiving anything itself.
    // The interface is chosen per call through the address.
    static const Descriptor raw(socket(AF_PACKET, SOCK_RAW, 0));
    const sockaddr_ll to = {.sll_family = AF_PACKET,
                            .sll_ifindex = static_cast<int>(if_nametoindex(interface))};
    for (uint32_t i = 0; i < kSlots; i++) {
        sendto(raw.Get(), frame.data(), frame.size(), 0, reinterpret_cast<const sockaddr*>(&to),
               sizeof to);
    }
    state.ResumeTiming();
}

void PlainWrite(benchmark::State& state) {
    if (!CanRun(state)) {
        return;
    }
    const Descriptor tap = OpenTap();
    const Frame frame = FrameOf(state);
    for (auto _ : state) {
        benchmark::DoNotOptimize(write(tap.Get(), frame.data(), frame.size()));
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(PlainWrite)->Arg(60)->Arg(1514);

void RingToTap(benchmark::State& state) {
    if (!CanRun(state)) {
        return;
    }
    Machine machine;
    const Frame frame = FrameOf(state);
    for (uint32_t slot = 0; slot < kSlots; slot++) {
        // Payloads are written once. Each pass rewrites only the descriptors, and that refill is
        // part of the measured time.
        machine.PokeBytes(kBuffers + slot * kBufferSize, frame);
    }
    for (auto _ : state) {
        machine.FillRing<Qevnet3TxDescriptor>(frame.size());
        Qevnet3_Tx(machine.Adapter(), 0);
    }
    state.SetItemsProcessed(machine.Adapter()->setup.tx[0].statistics.unicast.packets);
}
BENCHMARK(RingToTap)->Arg(60)->Arg(1514);

void PlainRead(benchmark::State& state) {
    if (!CanRun(state)) {
        return;
    }
    const Descriptor tap = OpenTap();
    const Frame frame = FrameOf(state);
    int64_t frames = 0;
    for (auto _ : state) {
        Inject(state, "plain0", frame);
        // A full pass costs 65 calls for 64 frames, as one more read has to fail to show that the
        // queue is empty.
        for (uint8_t buffer[kBufferSize]; read(tap.Get(), buffer, sizeof buffer) > 0;) {
            frames++;
        }
    }
    state.SetItemsProcessed(frames);
}
BENCHMARK(PlainRead)->Arg(60)->Arg(1514);

void TapToRing(benchmark::State& state) {
    if (!CanRun(state)) {
        return;
    }
    Machine machine;
    const Frame frame = FrameOf(state);
    for (auto _ : state) {
        Inject(state, "vmnet1-0", frame);
        machine.FillRing<Qevnet3RxDescriptor>();
        machine.RunCallbacks();
    }
    state.SetItemsProcessed(machine.Adapter()->setup.rx[0].statistics.unicast.packets);
}
BENCHMARK(TapToRing)->Arg(60)->Arg(1514);

const Frame kLargeFrame =
    TestDatagram{.payload = TestFrame_Pattern(65000)}.BuildWith(TestChecksums::ForSegmentation);

void Copy(benchmark::State& state) {
    Frame copy(kLargeFrame.size());
    for (auto _ : state) {
        memcpy(copy.data(), kLargeFrame.data(), copy.size());
        benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(state.iterations() * kLargeFrame.size());
}
BENCHMARK(Copy);

void Segmentation(benchmark::State& state) {
    const MACAdapter mac;
    const MACSGList frame(kLargeFrame);
    // 65000 payload bytes make 45 segments: 44 of 1448 bytes and a last one of 1288. The headers
    // are parsed once, ahead of the loop, so only the offload itself is timed.
    NetPktOffload offload = {.mss = 1448};
    VERIFY(NetPkt_ParseTxHeaders(&mac, frame, &offload));
    for (auto _ : state) {
        benchmark::DoNotOptimize(NetPkt_TxOffload(&mac, frame, offload));
    }
    state.SetBytesProcessed(state.iterations() * kLargeFrame.size());
}
BENCHMARK(Segmentation);

}  // namespace
