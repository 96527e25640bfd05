// A driver for the paravirtual RDMA adapter, in a whole machine: its registers are served on the
// virtual CPU's thread, and its messages on the main thread. The host is the test's own, since this
// product doesn't offer the adapter.
#include "devices/zorud/zorudInt.h"

#include <gmock/gmock.h>

#include <deque>

#include "devices/pci/pciBridge.h"
#include "devices/pci/pciShared.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/ssl/testing/sslTest.h"
#include "monitor/testing/directedGuest.h"
#include "monitor/testing/wholeMachineTest.h"
#include "qev/main/vm.h"
#include "vmcore/qev/main/memory/physMemHandle.h"

namespace {

TestAuthority* authority;

struct TestHost : ZORUDLinkedHost {
    std::optional<std::string> GetUUID() override {
        return "00 11 22 33 44 55 66 77-88 99 aa bb cc dd ee ff";
    }
    SSL_CTX* NewContext() override { return authority->Context("a"); }
    std::optional<std::array<uint8_t, 16>> GetAddress() override {
        return std::array<uint8_t, 16>{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF, 127, 0, 0, 1};
    }
    bool KeyValid(const VRDMAMR&) override { return true; }
    bool PostCompletion(VRDMACQ* cq, const ZORUDCompletion& completion, bool) override {
        return ZORUD_WriteRing(*device, cq->ring,
                               {reinterpret_cast<const uint8_t*>(&completion), sizeof completion});
    }
    ZORUDDevice* device = nullptr;
};

bool Create(const std::string&, int number, Device** device) {
    static TestHost host;
    if (!ZORUD_Create(number, &host, device)) {
        return false;
    }
    host.device = static_cast<ZORUDDevice*>(*device);
    return true;
}

template <typename Value>
void Poke(uint64_t address, const Value& value) {
    PhysMem_Write(address, &value, sizeof value, PHYSMEM_WRITE, PHYSMEM_REQUESTER_CPU);
}
template <typename Value>
Value Peek(uint64_t address) {
    Value value;
    PhysMem_Read(address, &value, sizeof value, PHYSMEM_READ, PHYSMEM_REQUESTER_CPU);
    return value;
}

// Writes from one queue pair to memory through another one of the same adapter.
class Driver : public Director {
  public:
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
    static constexpr uint32_t kSource = 0x303000;
    static constexpr uint32_t kPages = 4, kPageSize = 0x1000;
    enum Ring { Events, Notifications, Completions, Sender, Receiver, Target };

    static uint64_t Directory(int ring) { return 0x310000 + ring * 0x10000; }
    static uint64_t Page(int ring, int page) { return Directory(ring) + (2 + page) * kPageSize; }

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
    template <typename Request>
    void Run(ZORUDCommand command, Request request) {
        request.header.command = command;
        Do([=] { Poke(kCommands, request); });
        Write(kRegisters + ZORUD_REG_REQUEST, 0);
    }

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
        Run(ZORUD_CMD_CREATE_BIND, ZORUDCreateBind{.gid = {1}, .gidType = ZORUD_GID_ROUTABLE});
        Run(ZORUD_CMD_CREATE_PD, ZORUDHandleRequest{});
        Run(ZORUD_CMD_CREATE_CQ,
            ZORUDCreateCQ{.directory = Directory(Completions), .numCQEs = 64, .numPages = kPages});
        Run(ZORUD_CMD_CREATE_MR,
            ZORUDCreateMR{.access = ZORUD_ACCESS_LOCAL_WRITE, .kind = ZORUD_MR_DMA});
        Run(ZORUD_CMD_CREATE_MR, ZORUDCreateMR{.start = kPageSize,
                                               .length = kPageSize,
                                               .directory = Directory(Target),
                                               .access = ZORUD_ACCESS_REMOTE_WRITE,
                                               .numPages = 1});
        for (const int ring : {Sender, Receiver}) {
            Run(ZORUD_CMD_CREATE_QP, ZORUDCreateQP{.directory = Directory(ring),
                                                   .caps = {4, 4, 1, 1},
                                                   .numPages = kPages,
                                                   .numSendPages = 1,
                                                   .type = ZORUD_QP_RC});
        }
        for (const uint32_t qp : {2u, 3u}) {
            const uint32_t masks[] = {0x39, 0x129181, 0x12E01};  // to INIT, RTR and RTS
            for (uint32_t state = ZORUD_QPS_INIT; state <= ZORUD_QPS_RTS; state++) {
                Run(ZORUD_CMD_MODIFY_QP,
                    ZORUDModifyQP{.qp = qp,
                                  .mask = masks[state - 1],
                                  .attributes = {.state = state,
                                                 .pathMTU = 5,
                                                 .destination = qp ^ 1,
                                                 .access = ZORUD_ACCESS_REMOTE_WRITE,
                                                 .address = {.gid = {1}}}});
            }
        }
        Do([this] { Send(); });
    }

    void Send() {
        ZORUDRemoteWR wr = {.address = kPageSize, .key = 1};
        const ZORUDSendWR common = {.id = 77, .numSGEs = 1, .flags = ZORUD_SEND_SIGNALED};
        memcpy(wr.common, &common, sizeof wr.common);
        Poke(kSource, uint32_t{4711});
        Poke(Page(Sender, 1), wr);
        Poke(Page(Sender, 1) + sizeof wr, ZORUDSGE{kSource, sizeof(uint32_t), 0});
        Poke(Page(Sender, 0), uint32_t{1});
        Write(kDoorbells, ZORUD_DOORBELL_SEND | 2);
        Do([this] { Await(); });
    }

    void Await() {
        if (Peek<ZORUDRingIndices>(Page(Completions, 0) + sizeof(ZORUDRingIndices)).tail == 0) {
            Do([this] { Await(); });
            return;
        }
        const auto completion = Peek<ZORUDCompletion>(Page(Completions, 1));
        Log("Driver: request %lu has status %u and has written %u\n", completion.id,
            completion.status, Peek<uint32_t>(Page(Target, 0)));
        theCurrentVM->runState = VM_POWER_OFF_REQUESTED;
        QEV_WakeMainLoop();
    }

    std::deque<DirectedStep> steps_ = {
        {.operation = DIRECTED_NOTHING, .then = [this](uint32_t) {
             // The adapter is behind one of the ports of the root complex.
             for (uint32_t bdf = 0, bus = 1; bdf <= UINT8_MAX; bdf++) {
                 const PCIFunction* const function = PCI_LookupFunction(bdf);
                 if (function->slot != nullptr &&
                     PCIBridge_GetSecondaryBus(function->owner) != nullptr) {
                     WriteConfig(bdf, PCI_REG_BUS_NUMBERS, bus++ << 8);
                 }
             }
             Do([this] { PlaceAdapter(); });
         }}};
};

bool AddDriver() {
    static Driver driver;
    DirectedGuest_Attach(&driver);
    alarm(120);  // a deadlock ends the process, too
    return true;
}

class ZORUDGuest : public WholeMachineTest {};

TEST_P(ZORUDGuest, SendsToItself) {
    TestAuthority certificates;
    certificates.Sign("a", "/CN=a", "");
    authority = &certificates;
    WholeMachine_WriteROM(directory_.Path("test.rom"), DirectedGuest_GetROM());
    WholeMachine_WriteConfig(directory_.Path("test.qev"), "test.rom", 1);
    std::ofstream(directory_.Path("test.qev"), std::ios::app) << R"(
pciBridge4.present = "TRUE"
pciBridge4.virtualDev = "pcieRootPort"
ethernet0.present = "TRUE"
ethernet0.virtualDev = "zorud"
ethernet0.startConnected = "FALSE"
)";
    Run(directory_.Path("test.qev"));
    EXPECT_THAT(LinesWith("Driver: "),
                testing::ElementsAre("request 77 has status 0 and has written 4711"));
}
INSTANTIATE_TEST_SUITE_P(, ZORUDGuest, testing::Bool(), WholeMachineTest::NameOf);

}  // namespace

ADAPTER_TYPE_FUNCTIONS(ethernet, zorud, Create, nullptr);
POWERON_ROW(122, "GuestAppMonitor", AddDriver, nullptr);
