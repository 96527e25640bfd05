// A driver of the paravirtual SCSI adapter, on two processors, with as many requests under way as
// fit. The disk works beside the guest, as in machines that people use. Meanwhile the machine is
// suspended and resumed.
#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <deque>
#include <filesystem>
#include <random>
#include <utility>
#include <vector>

#include "devices/pci/pci.h"
#include "devices/pci/pciBridge.h"
#include "devices/pci/pciShared.h"
#include "devices/pvscsi/pvscsiShared.h"
#include "devices/scsi/scsi.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "monitor/testing/directedGuest.h"
#include "monitor/testing/wholeMachineTest.h"
#include "qev/main/device/hotPlug.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

constexpr int kVCPUs = 2;
constexpr int kDiskMB = 4;
constexpr uint32_t kNumSectors = kDiskMB << 11;
constexpr uint32_t kSectorSize = 512;
constexpr uint32_t kMaxSectors = 64;  // of a request
constexpr uint32_t kNumRequests = 3000;
constexpr uint32_t kBetweenChanges = 100;

// Guest memory.
constexpr uint32_t kState = 0x200000, kCompletions = 0x202000;
constexpr uint32_t kRequestPages[] = {0x206000, 0x201000};
constexpr uint32_t kLists = 0x203000;
constexpr uint32_t kMessages = 0x204000, kAnswer = 0x205000;
constexpr uint32_t kBuffers = 0x300000;
constexpr uint32_t kEntriesPerPage = kPageSize / sizeof(PVSCSIRequestDescriptor);
constexpr uint32_t kRequestEntries = std::size(kRequestPages) * kEntriesPerPage;
constexpr uint32_t kCompletionEntries = 128;
constexpr uint32_t kSlots = 80;  // more than the request ring holds
constexpr uint32_t kRegisters = 0xE0000000;
constexpr uint32_t kUnplugged = 1;  // a target
constexpr uint32_t kNoAnswer = UINT32_MAX;

using Step = DirectedStep;

class Driver : public Director {
  public:
    // Of the machine: the second time it resumes.
    void PowerOn() {
        DirectedGuest_Attach(this);
        resumed_ = std::exchange(poweredOn_, true);
    }

    void Started(int vcpu) override {
        if (vcpu == 0) {
            constexpr uint32_t kInterruptCommand = 0xFEE00300;
            constexpr uint32_t kInitOthers = 0xC4500;
            constexpr uint32_t kStartOthers = 0xC4600 | DIRECTED_CODE / kPageSize;
            Add({DIRECTED_WRITE + 2, kInterruptCommand, kInitOthers});
            Add({DIRECTED_WRITE + 2, kInterruptCommand, kStartOthers});
            NumberBuses();
        }
    }

    Step Next(int vcpu) override {
        if (vcpu == 0 && !steps_.empty()) {
            Step step = std::move(steps_.front());
            steps_.pop_front();
            return step;
        }
        if (!ready_) {
            return {DIRECTED_NOTHING};
        }
        // Completions are only looked for when there is a signal, so that a lost one shows.
        if (const uint32_t signal = std::exchange(signals_[vcpu], 0)) {
            return {.operation = DIRECTED_WRITE + 2,
                    .place = kRegisters + PVSCSI_REG_INTERRUPT_STATUS,
                    .value = signal,
                    .then = [this](uint32_t) { Reap(); }};
        }
        if (numEnded_ > kBetweenChanges && !std::exchange(suspended_, true)) {
            Poll_CallbackRTime(Suspend, nullptr, 0, false, nullptr);
        }
        if (vcpu == 0 && numEnded_ >= nextChange_) {
            nextChange_ += kBetweenChanges;
            const uint32_t choice = random_() % 4;
            if (choice == 0) {
                Reset();
            } else if (choice == 1) {
                ResetFunction();
            } else {
                Abort();
            }
            return {DIRECTED_NOTHING};
        }
        if (vcpu == 0 && HasEnough() && numEnded_ == numStarted_) {
            ready_ = false;
            Unplug();
            return {DIRECTED_NOTHING};
        }
        if (FillRing()) {
            return {DIRECTED_WRITE + 2, kRegisters + PVSCSI_REG_KICK};
        }
        return {.operation = DIRECTED_READ + 2,
                .place = kRegisters + PVSCSI_REG_INTERRUPT_STATUS,
                .then = [=, this](uint32_t status) { signals_[vcpu] = status; }};
    }

  private:
    static constexpr uint32_t kUnknown = UINT32_MAX;  // a version that a reset has left open

    struct Request {
        uint32_t sector, count;
        uint32_t version;  // that is written
        bool write;
        bool underWay;
    };

    // ---- Setting up ----

    void Add(Step step) { steps_.push_back(std::move(step)); }
    void WriteConfig(uint32_t bdf, uint32_t offset, uint32_t value) {
        Add({DIRECTED_OUT + 2, kPCIAddressPort, kPCIAddressEnable | bdf << 8 | offset});
        Add({DIRECTED_OUT + 2, kPCIDataPort, value});
    }
    template <typename Arguments>
    void Command(PVSCSIAction action, const Arguments& arguments) {
        uint32_t words[sizeof arguments / 4];
        memcpy(words, &arguments, sizeof words);
        Add({DIRECTED_WRITE + 2, kRegisters + PVSCSI_REG_COMMAND, action});
        for (const uint32_t word : words) {
            Add({DIRECTED_WRITE + 2, kRegisters + PVSCSI_REG_COMMAND_DATA, word});
        }
    }

    void NumberBuses() {
        uint32_t numBuses = 1;
        for (uint32_t bdf = 0; bdf < 1 << 8; bdf++) {
            Device* const owner = PCI_LookupFunction(bdf)->owner;
            if (owner != nullptr && PCIBridge_GetSecondaryBus(owner) != nullptr) {
                WriteConfig(bdf, PCI_REG_BUS_NUMBERS, numBuses++ << 8);
            }
        }
        Add({.operation = DIRECTED_NOTHING, .then = [=, this](uint32_t) {
                 for (uint32_t bdf = 0; bdf < numBuses << 8; bdf++) {
                     const Device* const owner = PCI_LookupFunction(bdf)->owner;
                     if (owner != nullptr && owner->name == "SCSI0") {
                         bdf_ = bdf;
                         Enable();
                     }
                 }
             }});
    }

    void Enable() {
        WriteConfig(bdf_, PCI_REG_BAR1, kRegisters);
        WriteConfig(bdf_, PCI_REG_COMMAND, kPCICommandMemory | kPCICommandBusMaster);
        SetUpRings();
    }
    void SetUpRings() {
        PVSCSIRingsArguments rings = {std::size(kRequestPages), 1, kState / kPageSize, {}, {}};
        std::ranges::transform(kRequestPages, rings.requestRing,
                               [](uint32_t address) { return address / kPageSize; });
        rings.completionRing[0] = kCompletions / kPageSize;
        Command(PVSCSI_SETUP_RINGS, rings);
        Add({.operation = DIRECTED_NOTHING, .then = [this](uint32_t) { ready_ = true; }});
    }

    // Adding an adapter to the running machine does it.
    static void Suspend(void*) {
        Devices_HotAdd(
            "sata0", nullptr, false,
            [](void*, int status, const MsgList&) {
                if (status != HOTPLUG_DONE) {
                    Log("Driver: the machine can't be suspended\n");
                    QEVRequestPowerOff();
                }
            },
            nullptr);
    }

    // ---- Requests ----

    // A sector's content tells its place and its version; a new disk's are empty.
    static void Fill(uint32_t sector, uint32_t version, uint32_t* words) {
        for (uint32_t i = 0; i < kSectorSize / 4; i++) {
            words[i] = version == 0 ? 0 : (sector << 16 | version) * 0x9E3779B1 + i;
        }
    }
    static uint32_t BufferOf(uint32_t slot) { return kBuffers + slot * kMaxSectors * kSectorSize; }

    bool HasEnough() const { return numStarted_ >= kNumRequests && resumed_; }

    // False when nothing was added.
    bool FillRing() {
        if (HasEnough()) {
            return false;
        }
        auto ring = Peek<PVSCSIRingState>(kState);
        const uint32_t first = ring.producer;
        for (uint32_t slot = 0; slot < kSlots; slot++) {
            Request& request = requests_[slot];
            if (request.underWay || ring.producer - ring.consumer == kRequestEntries ||
                random_() % 4 == 0) {
                continue;
            }
            const uint32_t count = random_() % kMaxSectors + 1;
            const uint32_t sector = random_() % (kNumSectors - count);
            if (std::ranges::any_of(requests_, [=](const Request& other) {
                    return other.underWay && sector < other.sector + other.count &&
                           other.sector < sector + count;
                })) {
                continue;
            }
            request = {sector, count, nextVersion_++, random_() % 2 == 0, true};
            numStarted_++;
            const uint32_t place = ring.producer++ % kRequestEntries;
            Poke(kRequestPages[place / kEntriesPerPage] +
                     place % kEntriesPerPage * sizeof(PVSCSIRequestDescriptor),
                 Describe(slot));
        }
        Poke(kState, ring.producer);
        return ring.producer != first;
    }

    PVSCSIRequestDescriptor Describe(uint32_t slot) {
        const Request& request = requests_[slot];
        const uint32_t buffer = BufferOf(slot), size = request.count * kSectorSize;
        for (uint32_t i = 0; request.write && i < request.count; i++) {
            uint32_t words[kSectorSize / 4];
            Fill(request.sector + i, request.version, words);
            Poke(buffer + i * kSectorSize, words);
        }
        // In two pieces, half of the time.
        const bool inPieces = random_() % 2 == 0;
        const uint32_t first = random_() % size, list = kLists + slot * 2 * sizeof(PVSCSISGEntry);
        Poke(list, PVSCSISGEntry{buffer, first, 0});
        Poke(list + sizeof(PVSCSISGEntry), PVSCSISGEntry{buffer + first, size - first, 0});
        PVSCSIRequestDescriptor descriptor = {
            .context = slot,
            .dataAddress = inPieces ? list : buffer,
            .dataLength = size,
            .flags = (inPieces ? PVSCSI_REQUEST_SG_LIST : 0u) |
                     (request.write ? PVSCSI_REQUEST_TO_DEVICE : PVSCSI_REQUEST_TO_HOST),
            .cdb = {request.write ? SCSI_WRITE_10 : SCSI_READ_10, 0, 0, 0,
                    static_cast<uint8_t>(request.sector >> 8), static_cast<uint8_t>(request.sector),
                    0, 0, static_cast<uint8_t>(request.count)},
            .cdbLength = 10,
            .tag = static_cast<uint8_t>(random_() % 8 == 0 ? SCSI_TAG_ORDERED : SCSI_TAG_SIMPLE)};
        return descriptor;
    }

    void Reap() {
        if (!ready_) {  // the other processor is setting up new rings
            return;
        }
        auto ring = Peek<PVSCSIRingState>(kState + offsetof(PVSCSIRingsState, completion));
        for (; ring.consumer != ring.producer; ring.consumer++) {
            End(Peek<PVSCSICompletionDescriptor>(kCompletions +
                                                 ring.consumer % kCompletionEntries *
                                                     sizeof(PVSCSICompletionDescriptor)));
        }
        Poke(kState + offsetof(PVSCSIRingsState, completion.consumer), ring.consumer);
    }

    void End(const PVSCSICompletionDescriptor& completion) {
        const auto slot = static_cast<uint32_t>(completion.context);
        if (completion.context >= kSlots || !requests_[slot].underWay) {
            Log("Driver: an unknown request %lu has ended\n", completion.context);
            return;
        }
        Request& request = requests_[slot];
        request.underWay = false;
        numEnded_++;
        if (completion.scsiStatus == SCSI_STATUS_TASK_ABORTED) {
            return;
        }
        if (completion.hostStatus != SCSI_HOST_OK || completion.scsiStatus != SCSI_STATUS_GOOD ||
            completion.dataLength != request.count * kSectorSize) {
            Log("Driver: request %u has failed\n", slot);
        }
        for (uint32_t i = 0; i < request.count; i++) {
            uint32_t& version = versions_[request.sector + i];
            if (request.write) {
                version = request.version;
            } else if (version != kUnknown) {
                using Words = std::array<uint32_t, kSectorSize / 4>;
                Words expected;
                Fill(request.sector + i, version, expected.data());
                if (Peek<Words>(BufferOf(slot) + i * kSectorSize) != expected) {
                    Log("Driver: sector %u isn't what was written\n", request.sector + i);
                }
            }
        }
    }

    // ---- What drivers do when requests take too long ----

    void Abort() {
        const auto slot = static_cast<uint32_t>(random_() % kSlots);
        Command(PVSCSI_ABORT, PVSCSIAbortArguments{slot, 0, 0});
    }

    void Reset() {
        ready_ = false;
        Add({DIRECTED_WRITE + 2, kRegisters + PVSCSI_REG_COMMAND, PVSCSI_RESET});
        Add({.operation = DIRECTED_NOTHING, .then = [this](uint32_t) {
                 ForgetRequests();
                 SetUpRings();
             }});
    }

    // By the register that every PCI Express function has for it.
    void ResetFunction() {
        constexpr uint32_t kDeviceControl = 0x48, kStart = 0x8000;
        ready_ = false;
        WriteConfig(bdf_, kDeviceControl, kStart);
        AwaitReset();
    }
    void AwaitReset() {
        Add({DIRECTED_OUT + 2, kPCIAddressPort, kPCIAddressEnable | bdf_ << 8 | PCI_REG_COMMAND});
        Add({.operation = DIRECTED_IN + 1, .place = kPCIDataPort, .then = [this](uint32_t command) {
                 if ((command & UINT16_MAX) != 0) {
                     return AwaitReset();
                 }
                 ForgetRequests();
                 Enable();
             }});
    }

    // Nothing is written any more when a reset is over; what was under way may have been.
    void ForgetRequests() {
        for (Request& request : requests_) {
            if (std::exchange(request.underWay, false)) {
                numEnded_++;
                for (uint32_t i = 0; request.write && i < request.count; i++) {
                    versions_[request.sector + i] = kUnknown;
                }
            }
        }
    }

    // ---- The end ----

    void Unplug() {
        Poke(kAnswer, kNoAnswer);
        Command(PVSCSI_SETUP_MESSAGE_RING,
                PVSCSIMessageRingArguments{1, 0, {kMessages / kPageSize}});
        Command(PVSCSI_UNPLUG, PVSCSIUnplugArguments{kAnswer, 0, kUnplugged, {}});
        AwaitAnswer();
    }
    void AwaitAnswer() {
        Add({.operation = DIRECTED_NOTHING, .then = [this](uint32_t) {
                 const auto answer = Peek<uint32_t>(kAnswer);
                 if (answer == kNoAnswer) {
                     return AwaitAnswer();
                 }
                 const auto message = Peek<PVSCSIMessageDescriptor>(kMessages);
                 Log("Driver: unplugging has ended with %u, message %u for target %u\n", answer,
                     message.type, message.target);
                 QEVRequestPowerOff();
             }});
    }

    std::deque<Step> steps_;  // of the first processor, before anything else
    std::minstd_rand random_{1};
    std::vector<uint32_t> versions_ = std::vector<uint32_t>(kNumSectors);
    uint32_t nextVersion_ = 1;
    uint32_t bdf_ = 0;
    Request requests_[kSlots] = {};
    uint32_t signals_[kVCPUs] = {};  // read from the adapter, and not yet acknowledged
    uint32_t numStarted_ = 0;
    uint32_t numEnded_ = 0;
    uint32_t nextChange_ = kBetweenChanges;
    bool ready_ = false;
    bool poweredOn_ = false;
    bool suspended_ = false;  // or about to be
    bool resumed_ = false;
};

bool AddDriver() {
    static Driver driver;
    driver.PowerOn();
    return true;
}

class PVSCSIDriver : public WholeMachineTest {};

TEST_P(PVSCSIDriver, GetsWhatItHasWritten) {
    const std::filesystem::path tool =
        std::filesystem::path(QEV_BINARY).replace_filename("makeDisk");
    for (const char* disk : {"disk.vuvu", "unplugged.vuvu"}) {
        const std::string command =
            tool.string() + " " + directory_.Path(disk) + " " + std::to_string(kDiskMB);
        ASSERT_EQ(system(command.c_str()), 0);
    }
    WholeMachine_WriteROM(directory_.Path("test.rom"), DirectedGuest_GetROM());
    WholeMachine_WriteConfig(directory_.Path("test.qev"), "test.rom", kVCPUs);
    std::ofstream(directory_.Path("test.qev"), std::ios::app) << R"(
mainMem.backing = "swap"
pciBridge0.present = "TRUE"
pciBridge4.present = "TRUE"
pciBridge4.virtualDev = "pcieRootPort"
scsi0.present = "TRUE"
scsi0.virtualDev = "pvscsi"
scsi0:0.present = "TRUE"
scsi0:0.fileName = "disk.vuvu"
scsi0:1.present = "TRUE"
scsi0:1.fileName = "unplugged.vuvu"
)";
    Run(directory_.Path("test.qev"));
    EXPECT_THAT(LinesWith("Driver: "),
                testing::ElementsAre("unplugging has ended with 0, message 1 for target 1"));
}
INSTANTIATE_TEST_SUITE_P(, PVSCSIDriver, testing::Bool(), WholeMachineTest::NameOf);

}  // namespace

POWERON_ROW(122, "GuestAppMonitor", AddDriver, nullptr);
