// Drivers for the paravirtual RDMA adapters of two machines, which reach each other's memory. The
// registers are served on a virtual CPU's thread, the links on the main thread. The host is the
// test's own, since this product doesn't offer the adapter.
#include "devices/zorud/zorudInt.h"

#include <gmock/gmock.h>
#include <sys/socket.h>
#include <sys/wait.h>

#include <deque>

#include "devices/pci/pciBridge.h"
#include "devices/pci/pciShared.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/lock/userLock.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "lib/ssl/testing/sslTest.h"
#include "monitor/testing/directedGuest.h"
#include "monitor/testing/wholeMachineTest.h"
#include "qev/checkpoint/migrate.h"
#include "qev/main/vm.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

// KVM may be an emulated one, on which an access takes a hundred times as long.
bool IsSlow() { return wholeMachineEngine != "software"; }
// The driver stops after this many rounds and the test expects this number in the log, so both
// must ask here.
uint32_t NumRounds() { return IsSlow() ? 30 : 1000; }

int self = 0;     // which of the two machines this process is
int networks[2];  // the guests' network: a socket for each
std::atomic<bool> otherIsThere = false;
// The test sets this before the fork, so both processes hold the same two certificates.
TestAuthority* authority;

// Must agree with the ethernet0.address that the test writes into each configuration, which ends
// in the machine's number, too.
constexpr MACAddress MACOf(int machine) { return {2, 0, 0, 0, 0, static_cast<uint8_t>(machine)}; }

struct TestHost : ZORUDLinkedHost {
    std::optional<std::string> GetUUID() override {
        return "00 11 22 33 44 55 66 77-88 99 aa bb cc dd ee ff";
    }
    SSL_CTX* NewContext() override { return authority->Context(self == 0 ? "a" : "b"); }
    std::optional<std::array<uint8_t, 16>> GetAddress() override {
        return std::array<uint8_t, 16>{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF, 127, 0, 0, 1};
    }
    void SendFrame(std::span<const uint8_t> frame) override {
        EXPECT_EQ(send(networks[self], frame.data(), frame.size(), 0),
                  static_cast<ssize_t>(frame.size()));
    }
    static void ReceiveFrame(void* host) {
        const auto* const that = static_cast<TestHost*>(host);
        uint8_t frame[kMACBufferSize];
        const ssize_t size = recv(networks[self], frame, sizeof frame, 0);
        const RecLockScope lock(that->device->lock);
        // A datagram of one byte isn't a frame but the greeting that Activate sends. Frames that
        // come before there is a transport are dropped.
        otherIsThere = otherIsThere || size == 1;
        if (size > 1 && that->transport != nullptr) {
            that->transport->ReceiveFrame({frame, static_cast<size_t>(size)});
        }
    }
    bool KeyValid(const VRDMAMR&) override { return true; }
    // The last argument is ignored, for the driver polls the completion ring and waits for no
    // notification.
    bool PostCompletion(VRDMACQ* cq, const ZORUDCompletion& completion, bool) override {
        return ZORUD_WriteRing(*device, cq->ring,
                               {reinterpret_cast<const uint8_t*>(&completion), sizeof completion});
    }
    ZORUDDevice* device = nullptr;
};

int migrationType = MIGRATION_NONE;

// In the midst of the traffic, as for a snapshot. Sometimes the machine is about to move to another
// host, and stays.
void StandStill(void*) {
    static int count = 0;
    // Every fourth stop looks like a migration to those who ask Migrate_GetMigrationType below.
    migrationType = ++count % 4 == 0 ? MIGRATION_SKELP : MIGRATION_NONE;
    Checkpoint_StunForDiskOp([](void*) { Log("Standing still\n"); },
                             [](void*, bool) {
                                 // The timer is set anew only when a stop is over, so stops can't
                                 // pile up.
                                 Poll_CallbackRTime(StandStill, nullptr,
                                                    IsSlow() ? 500'000 : 100'000, false, nullptr);
                             },
                             nullptr);
}

bool Create(const std::string&, int number, Device** device) {
    static TestHost host;
    if (!ZORUD_Create(number, &host, device)) {
        return false;
    }
    // ReceiveFrame takes its lock through this pointer, so it is set before the callback is
    // registered.
    host.device = static_cast<ZORUDDevice*>(*device);
    Poll_CallbackRTime(StandStill, nullptr, 100'000, false, nullptr);
    return Poll_CallbackDevice(TestHost::ReceiveFrame, &host, networks[self], true) == PollSuccess;
}

// Both machines connect a queue pair. The first writes to the memory of the other and reads it,
// over and over.
class Driver : public Director {
  public:
    // The guest's program is this queue, and it grows while it runs, since the action of a step
    // may push more. With nothing queued, the guest idles.
    DirectedStep Next(int) override {
        if (steps_.empty()) {
            return {DIRECTED_NOTHING};
        }
        const DirectedStep step = std::move(steps_.front());
        steps_.pop_front();
        return step;
    }

  private:
    static constexpr uint32_t kRegisters = 0x90000000, kDoorbells = 0x90100000;
    static constexpr uint32_t kShared = 0x300000, kCommands = 0x301000, kResponses = 0x302000;
    static constexpr uint32_t kBuffer = 0x303000;
    // The driver doesn't read the responses. It takes for granted that the first queue pair gets
    // number 2 on both machines, and that memory keys count from 0 in the order of creation.
    static constexpr uint32_t kQP = 2, kSlots = 4;
    static constexpr uint32_t kRemote = ZORUD_ACCESS_REMOTE_WRITE | ZORUD_ACCESS_REMOTE_READ;
    static constexpr uint32_t kPages = 4, kPageSize = 0x1000;
    enum Ring { Events, Notifications, Completions, Requests, Target };

    static uint8_t GIDOf(int machine) { return static_cast<uint8_t>(machine + 1); }
    // Each member of Ring has 0x10000 bytes: a directory, a table and then the pages. For
    // Completions these are at 0x330000, at 0x331000, and from 0x332000 to the last page at
    // 0x335000.
    static uint64_t Directory(int ring) { return 0x310000 + ring * 0x10000; }
    static uint64_t Page(int ring, int page) { return Directory(ring) + (2 + page) * kPageSize; }

    // Puts an action in line with the accesses, so that it runs after the steps queued before it
    // and not at once.
    void Do(std::function<void()> action) {
        steps_.push_back({.operation = DIRECTED_NOTHING, .then = [=](uint32_t) { action(); }});
    }
    void Write(uint32_t address, uint32_t value) {
        steps_.push_back({DIRECTED_WRITE + 2, address, value});
    }
    void WriteConfig(uint32_t bdf, uint32_t offset, uint32_t value) {
        steps_.push_back(
            {DIRECTED_OUT + 2, kPCIAddressPort, kPCIAddressEnable | bdf << 8 | offset});
        steps_.push_back({DIRECTED_OUT + 2, kPCIDataPort, value});
    }
    // All commands share the slot at kCommands. The request is therefore kept in its step and
    // poked just before the register write; poked at once, later commands would overwrite the
    // earlier ones before the adapter saw them.
    template <typename Request>
    void Run(ZORUDCommand command, Request request) {
        request.header.command = command;
        Do([=] { Poke(kCommands, request); });
        Write(kRegisters + ZORUD_REG_REQUEST, 0);
    }

    // Must run after the bridges have got their bus numbers, without which the adapter behind them
    // can't be addressed. The BARs are set before the command register turns memory decoding on.
    void PlaceAdapter() {
        uint32_t bdf = 0;
        while (PCI_LookupFunction(bdf)->owner != Device_Lookup("Ethernet0")) {
            bdf++;
        }
        WriteConfig(bdf, PCI_REG_BAR1, kRegisters);
        WriteConfig(bdf, PCI_REG_BAR2, kDoorbells);
        WriteConfig(bdf, PCI_REG_COMMAND, kPCICommandMemory | kPCICommandBusMaster);
        Activate();
    }

    // The pokes act at once while the register writes are queued, so the tables and the shared
    // region are complete before the adapter is told of them.
    void Activate() {
        for (int ring = Events; ring <= Target; ring++) {
            Poke(Directory(ring), Directory(ring) + kPageSize);
            for (uint32_t page = 0; page < kPages; page++) {
                Poke(Directory(ring) + kPageSize + 8 * page, Page(ring, page));
            }
        }
        Poke(kShared, ZORUDSharedRegion{.commandSlot = kCommands,
                                        .responseSlot = kResponses,
                                        .events = {kPages, 0, Directory(Events)},
                                        .completions = {kPages, 0, Directory(Notifications)}});
        Write(kRegisters + ZORUD_REG_DSR_LOW, kShared);
        Write(kRegisters + ZORUD_REG_DSR_HIGH, 0);
        Write(kRegisters + ZORUD_REG_CTL, ZORUD_CTL_ACTIVATE);
        Run(ZORUD_CMD_CREATE_BIND,
            ZORUDCreateBind{.gid = {GIDOf(self)}, .gidType = ZORUD_GID_ROUTABLE});
        Run(ZORUD_CMD_CREATE_PD, ZORUDHandleRequest{});
        Run(ZORUD_CMD_CREATE_CQ,
            ZORUDCreateCQ{.directory = Directory(Completions), .numCQEs = 64, .numPages = kPages});
        // The two regions take keys 0 and 1, which Send uses: the first for the guest's own
        // buffers, the second for the one page that the other machine may reach, at address
        // 0x1000.
        Run(ZORUD_CMD_CREATE_MR,
            ZORUDCreateMR{.access = ZORUD_ACCESS_LOCAL_WRITE, .kind = ZORUD_MR_DMA});
        Run(ZORUD_CMD_CREATE_MR, ZORUDCreateMR{.start = kPageSize,
                                               .length = kPageSize,
                                               .directory = Directory(Target),
                                               .access = kRemote,
                                               .numPages = 1});
        Do([this] {
            send(networks[self], "", 1, 0);
            Meet();
        });
    }

    // A peer that isn't there soon enough would end the connection.
    void Meet() {
        // Asking again in a new step, instead of looping here, lets the virtual CPU go on
        // meanwhile.
        if (!otherIsThere) {
            Do([this] { Meet(); });
            return;
        }
        Run(ZORUD_CMD_CREATE_QP, ZORUDCreateQP{.directory = Directory(Requests),
                                               .caps = {4, 4, 1, 1},
                                               .numPages = kPages,
                                               .numSendPages = 1,
                                               .type = ZORUD_QP_RC});
        ZORUDQPAttributes attributes = {.pathMTU = 5,
                                        .destination = kQP,
                                        .access = kRemote,
                                        .maxReads = 1,
                                        .maxResponderReads = 1,
                                        .address = {.gid = {GIDOf(!self)}}};
        std::ranges::copy(MACOf(!self), attributes.address.mac);
        // The queue pair has to pass through each state in turn, so the attributes are sent three
        // times with the state one higher, and the mask says which of them count.
        for (const uint32_t mask : {0x39, 0x129181, 0x12E01}) {  // to INIT, RTR and RTS
            attributes.state++;
            Run(ZORUD_CMD_MODIFY_QP,
                ZORUDModifyQP{.qp = kQP, .mask = mask, .attributes = attributes});
        }
        // Machine 1 queues nothing more: its adapter answers the requests without help from its
        // guest.
        if (self == 0) {
            Do([this] { Send(); });
        }
    }

    // A write, and a read of the same bytes to another place.
    void Send() {
        Poke(kBuffer, ++round_);
        for (uint32_t i = 0; i < 2; i++) {
            // Round 1 fills slots 0 and 1, round 2 fills 2 and 3, and round 3 starts over. Page 0
            // holds the ring's indices, so the requests begin on page 1.
            const uint64_t slot = Page(Requests, 1) + (2 * round_ - 2 + i) % kSlots * 128;
            ZORUDRemoteWR wr = {.address = kPageSize, .key = 1};
            const ZORUDSendWR common = {.numSGEs = 1,
                                        .opcode = i == 0 ? ZORUD_WR_WRITE : ZORUD_WR_READ,
                                        .flags = ZORUD_SEND_SIGNALED};
            memcpy(wr.common, &common, sizeof wr.common);
            Poke(slot, wr);
            Poke(slot + sizeof wr, ZORUDSGE{kBuffer + 8 * i, sizeof(uint32_t), 0});
        }
        // The index counts to twice the number of slots, so that a full ring differs from an empty
        // one: rounds 1 to 4 store 2, 4, 6 and 0. It must be in memory before the doorbell rings.
        Poke(Page(Requests, 0), 2 * round_ % (2 * kSlots));
        Write(kDoorbells, ZORUD_DOORBELL_SEND | kQP);
        Do([this] { Await(); });
    }

    void Await() {
        // Completions are counted by the second pair of indices on this page, so the first is
        // skipped.
        ZORUDRingIndices indices = Peek<ZORUDRingIndices>(Page(Completions, 0) + sizeof indices);
        if (indices.tail - indices.head < 2) {
            Do([this] { Await(); });
            return;
        }
        uint32_t status = ZORUD_STATUS_OK;
        for (; indices.head != indices.tail; indices.head++) {
            status |=
                Peek<ZORUDCompletion>(Page(Completions, 1) + indices.head * sizeof(ZORUDCompletion))
                    .status;
        }
        // Nothing is outstanding now, so the ring can be emptied by zeroing its indices. Each
        // round then finds its two completions in slots 0 and 1, and the ring never wraps.
        Poke(Page(Completions, 0) + sizeof indices, ZORUDRingIndices{});
        const auto read = Peek<uint32_t>(kBuffer + 8);
        // The value went to the other machine and came back to a different place, so a match needs
        // both the write and the read. A failure ends the run early, and the logged line then
        // differs from what the test expects.
        if (status == ZORUD_STATUS_OK && read == round_ && round_ < NumRounds()) {
            Send();
            return;
        }
        Log("Driver: round %u has read %u, status %u\n", round_, read, status);
        theCurrentVM->runState = VM_POWER_OFF_REQUESTED;
        QEV_WakeMainLoop();
    }

    uint32_t round_ = 0;
    std::deque<DirectedStep> steps_ = {
        {.operation = DIRECTED_NOTHING, .then = [this](uint32_t) {
             // The adapter is behind one of the ports of the root complex.
             for (uint32_t bdf = 0, bus = 1; bdf <= UINT8_MAX; bdf++) {
                 const PCIFunction* const function = PCI_LookupFunction(bdf);
                 if (function->slot != nullptr &&
                     PCIBridge_GetSecondaryBus(function->owner) != nullptr) {
                     // The secondary bus is the second byte of this register, so the first port
                     // gets 0x100 and the next 0x200.
                     WriteConfig(bdf, PCI_REG_BUS_NUMBERS, bus++ << 8);
                 }
             }
             Do([this] { PlaceAdapter(); });
         }}};
};

bool AddDriver() {
    static Driver driver;
    DirectedGuest_Attach(&driver);
    alarm(600);  // a deadlock ends the process, too
    return true;
}

class ZORUDGuest : public WholeMachineTest {};

TEST_P(ZORUDGuest, ReachesTheMemoryOfAnotherMachine) {
    TestAuthority certificates;
    certificates.Sign("a", "/CN=a", "");
    certificates.Sign("b", "/CN=b", "");
    authority = &certificates;
    // Datagrams keep the borders of frames. The pair must exist before the fork, so that both
    // processes have it.
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_DGRAM, 0, networks), 0);
    WholeMachine_WriteROM(directory_.Path("test.rom"), DirectedGuest_GetROM());
    std::string configs[2];
    for (int i = 0; i < 2; i++) {
        const std::string own = directory_.Path(std::to_string(i));
        std::filesystem::create_directory(own);
        configs[i] = own + "/test.qev";
        WholeMachine_WriteConfig(configs[i], directory_.Path("test.rom"), 1);
        std::ofstream(configs[i], std::ios::app) << R"(
pciBridge4.present = "TRUE"
pciBridge4.virtualDev = "pcieRootPort"
ethernet0.present = "TRUE"
ethernet0.virtualDev = "zorud"
ethernet0.startConnected = "FALSE"
ethernet0.addressType = "static"
ethernet0.address = "02:00:00:00:00:0)" << i << "\"\n";
    }
    const pid_t other = fork();
    if (other == 0) {
        self = 1;
        // It has no log, and asks whether to go on.
        if (freopen("/dev/null", "r", stdin) != nullptr) {
            WholeMachine_Run(configs[1]);
        }
        // Leaves without returning into the test, whose checks and cleanup belong to the parent.
        _exit(0);
    }
    Run(configs[0]);
    // The second machine's driver never powers it off, so it has to be killed.
    kill(other, SIGKILL);
    waitpid(other, nullptr, 0);
    EXPECT_FALSE(LinesWith("Standing still").empty());
    const std::string last = std::to_string(NumRounds());
    // There is exactly one such line, since the driver logs only when it stops.
    EXPECT_THAT(LinesWith("Driver: "),
                testing::ElementsAre("round " + last + " has read " + last + ", status 0"));
}
INSTANTIATE_TEST_SUITE_P(, ZORUDGuest, testing::Bool(), WholeMachineTest::NameOf);

}  // namespace

int Migrate_GetMigrationType() { return migrationType; }

ADAPTER_TYPE_FUNCTIONS(ethernet, zorud, Create, nullptr);
POWERON_ROW(122, "GuestAppMonitor", AddDriver, nullptr);
