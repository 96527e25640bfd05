// No value that a guest writes, at any register and in any order, ends the process or reaches
// memory outside the guest's: two processors make random accesses to whatever the machine has. Nor
// do they keep the machine from being suspended and resumed, and no damage to the saved state does
// more than that it is refused.
//
// A device joins by being configured in kDevices. Its ports and windows are found in the machine's
// own tables. The test says most in the address sanitizer's build; QEV_RANDOM_SEED and
// QEV_RANDOM_ACCESSES give other runs and longer ones.
#include <fcntl.h>
#include <gmock/gmock.h>

#include <cstdlib>
#include <deque>
#include <filesystem>
#include <functional>
#include <random>

#include "devices/chipset/chipset.h"
#include "devices/firmware/backdoor.h"
#include "devices/heci/heciHost.h"
#include "devices/pci/pciBridge.h"
#include "devices/pci/pciShared.h"
#include "devices/svga/svgaShared.h"
#include "devices/zorud/zorudInt.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/lock/userLock.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "monitor/testing/directedGuest.h"
#include "monitor/testing/wholeMachineTest.h"
#include "qev/calls/chipset.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/vm.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/memory/physMemInt.h"
#include "vmcore/ports/ioSpaceShared.h"

// What a guest may rightly do to end the process. The test ends it through the run state.
void Chipset_GuestInitiatedPowerOff() {}
bool QEVRequestPowerOff() { return true; }
// Nothing is suspended here: done is called before this returns, with 1 as its second argument, so
// whoever waits for the answer gets it and the accesses go on. A null done is allowed.
void QEVRequestSuspend(QEVSuspendDoneFn done, void* data) {
    if (done != nullptr) {
        done(data, 1);
    }
}

// A management engine whose clients always have a message.
int HECIHost_Open() { return open("/dev/null", O_RDWR | O_CLOEXEC); }
bool HECIHost_Enumerate(int, HECIClientMap* clients) { return *clients = {0xFF}, true; }
// The client's number goes into the protocol and the connection limit, so the clients differ:
// client 0 has a limit of 0, client 7 one of 7. The message length is the same for all.
bool HECIHost_GetProperties(int, uint8_t client, HECIClientProperties* properties) {
    *properties = {.protocol = {client}, .maxConnections = client, .maxMessageLength = 700};
    return true;
}
bool HECIHost_Connect(int, const std::array<uint8_t, 16>&) { return true; }
// Claims a full read without touching the buffer, so a message is as long as the caller asks for
// and holds whatever was there before.
ssize_t HECIHost_Read(int, void*, size_t size) { return static_cast<ssize_t>(size); }
ssize_t HECIHost_Write(int, const void*, size_t size) { return static_cast<ssize_t>(size); }

namespace {

// Nothing is connected to the host's network.
constexpr const char* kDevices = R"(
mainMem.backing = "swap"
chipset.enableGART = "TRUE"
chipset.useAcpiBattery = "TRUE"
chipset.useApmBattery = "TRUE"
vmGenCounter.enable = "TRUE"
mem.hotadd = "TRUE"
vcpu.hotadd = "TRUE"
hpet0.present = "TRUE"
ich7m.present = "TRUE"
nvdimm0.present = "TRUE"
serial0.present = "TRUE"
serial0.fileType = "file"
serial0.fileName = "serial.out"
floppy0.fileType = "file"
floppy0.fileName = "floppy.img"
pciBridge0.present = "TRUE"
pciBridge4.present = "TRUE"
pciBridge4.virtualDev = "pcieRootPort"
pciBridge4.functions = "8"
sata0.present = "TRUE"
sata0:0.present = "TRUE"
sata0:0.fileName = "disk.vuvu"
sata0:1.present = "TRUE"
sata0:1.deviceType = "cdrom-image"
sata0:1.fileName = "disc.iso"
ide1:0.present = "TRUE"
ide1:0.fileName = "ide.vuvu"
ide1:1.present = "TRUE"
ide1:1.deviceType = "cdrom-image"
ide1:1.fileName = "disc.iso"
scsi0.present = "TRUE"
scsi0.virtualDev = "lsilogic"
scsi0:0.present = "TRUE"
scsi0:0.fileName = "scsi.vuvu"
scsi1.present = "TRUE"
scsi1.virtualDev = "lsisas1068"
scsi2.present = "TRUE"
scsi2.allow64bitBuslogic = "TRUE"
scsi2:0.present = "TRUE"
scsi2:0.deviceType = "cdrom-image"
scsi2:0.fileName = "disc.iso"
scsi3.present = "TRUE"
scsi3.virtualDev = "pvscsi"
scsi3:0.present = "TRUE"
scsi3:0.fileName = "pvscsi.vuvu"
nvme0.present = "TRUE"
nvme0:0.present = "TRUE"
nvme0:0.fileName = "nvme.vuvu"
ethernet0.present = "TRUE"
ethernet0.virtualDev = "e1000"
ethernet0.startConnected = "FALSE"
ethernet1.present = "TRUE"
ethernet1.virtualDev = "e1000e"
ethernet1.startConnected = "FALSE"
ethernet2.present = "TRUE"
ethernet2.virtualDev = "vlance"
ethernet2.startConnected = "FALSE"
ethernet3.present = "TRUE"
ethernet3.virtualDev = "qevnet"
ethernet3.startConnected = "FALSE"
ethernet4.present = "TRUE"
ethernet4.virtualDev = "vorivi3"
ethernet4.startConnected = "FALSE"
ethernet5.present = "TRUE"
ethernet5.virtualDev = "zorud"
ethernet5.startConnected = "FALSE"
svga.present = "TRUE"
svga.autodetect = "FALSE"
svga.vramSize = "4194304"
vmci0.present = "TRUE"
usb_xhci.present = "TRUE"
)";

// What only machines with EFI firmware have. A TPM is for encrypted ones.
constexpr const char* kEFIDevices = R"(
firmware = "efi"
efi32.filename = "test.rom"
dataFileKey = "type=key:cipher=AES-128:key=AAAAAAAAAAAAAAAAAAAAAA%3d%3d"
uefi.secureBoot.enabled = "TRUE"
windows.vbs.mor = "TRUE"
vtpm.present = "TRUE"
smc.present = "TRUE"
heci.present = "TRUE"
mainMem.backing = "swap"
sata0.present = "TRUE"
)";

// This product doesn't offer RDMA adapters. The test does, on a host that accepts everything.
struct RDMAHost : ZORUDHost {
    std::optional<std::string> GetUUID() override {
        return "00 11 22 33 44 55 66 77-88 99 aa bb cc dd ee ff";
    }
    // Random keys would hardly ever match a registered one. Accepting them lets the guest's
    // requests get to the code behind this check.
    bool KeyValid(const VRDMAMR&) override { return true; }
};
bool CreateRDMA(const std::string&, int number, Device** device) {
    // Static, because its address is handed to ZORUD_Create and has to stay good after this
    // function returns. Adapters created later share it.
    static RDMAHost host;
    return ZORUD_Create(number, &host, device);
}

// The state is set before the loop is woken, so that the loop finds the request when it looks.
void PowerOff() {
    theCurrentVM->runState = VM_POWER_OFF_REQUESTED;
    QEV_WakeMainLoop();
}
// Director::Next calls this through end, in the midst of a step, so the suspending itself is left
// to a callback of the poll loop with a delay of 0. PowerOff follows whatever the result was; a
// suspend that failed shows later, when the test counts the saved files.
void Suspend() {
    Poll_CallbackRTime(
        [](void*) {
            Checkpoint_Suspend(
                0, [](void*, int) { PowerOff(); }, nullptr);
        },
        nullptr, 0, false, nullptr);
}
// What the next process does when its guest has made its accesses, and when it ends in any case.
void (*end)() = PowerOff;
// In microseconds from the moment AddDirector runs. It is read once, there, so a test has to set
// it before it starts the process.
int64_t longestUs = 0;  // 0: it only ends so

constexpr int kVCPUs = 2;
// Also the usual length of a run on engines other than the software one, which therefore sets the
// machine up just once. A run of 60,000 does so at its start and 19 times more.
constexpr uint32_t kAccessesBetweenSetUps = 3000;

// Memory that values point into. It holds such values itself.
constexpr uint32_t kScratch = kDirectedStrings;
constexpr uint32_t kScratchSize = 0x10000;

// Base 0 takes hexadecimal with 0x and octal with a leading 0; text without a number gives 0. A
// number of accesses must be at least 1, as Next calls end when it counts down to 0.
uint32_t FromEnvironment(const char* name, uint32_t usual) {
    const char* const text = getenv(name);
    return text == nullptr ? usual : static_cast<uint32_t>(strtoul(text, nullptr, 0));
}

using Step = DirectedStep;

// Steps come from two sources. What is queued in setUp_ goes to the first processor in order, and
// a step's continuation may queue more, depending on what the guest has read. Once the queue is
// empty, each processor that asks gets a random step.
class RandomDirector : public Director {
  public:
    void Started(int vcpu) override {
        if (vcpu == 0) {
            constexpr uint32_t kInterruptCommand = 0xFEE00300;
            constexpr uint32_t kInitOthers = 0xC4500;
            constexpr uint32_t kStartOthers = 0xC4600 | DIRECTED_CODE / kPageSize;
            // The low byte of a startup command is the number of the page where the processor
            // begins, so the code has to start on a page boundary below 1 MB. Code at 0x8000 would
            // give 0xC4608.
            setUp_ = {{DIRECTED_WRITE + 2, kInterruptCommand, kInitOthers},
                      {DIRECTED_WRITE + 2, kInterruptCommand, kStartOthers}};
            // Appends behind the two commands above. Their assignment has dropped whatever was
            // still queued, so a processor that starts afresh doesn't continue half a setup.
            SetUpMachine();
        }
    }

    Step Next(int vcpu) override {
        Step step = {DIRECTED_NOTHING};
        // Started fills setUp_, and SetUpMachine fills functions_ at once, so both are empty just
        // where neither has run in this process. Without this, RandomStep would pick from an empty
        // list of functions.
        if (functions_.empty() && setUp_.empty()) {  // the guest has been resumed
            SetUpMachine();
        }
        if (!setUp_.empty() && vcpu == 0) {
            step = std::move(setUp_.front());
            setUp_.pop_front();
        } else if (setUp_.empty() && left_ != 0) {
            step = RandomStep();
            if (--left_ == 0) {
                // RunToTheEnd looks for this line, so it is written before end can stop the
                // process. As left_ stays at 0 from here on, end is called once, and later calls
                // of Next give steps that do nothing.
                Log("Director: done\n");
                end();
            } else if (left_ % kAccessesBetweenSetUps == 0) {
                // Random writes have moved or disabled devices by now. The setup is queued behind
                // the step that is returned here.
                SetUpMachine();
            }
        }
        return step;
    }

  private:
    struct Span {
        uint32_t first;
        uint32_t size;
    };

    // ---- What firmware does, again and again, so that the devices can be reached ----

    void WriteConfig(uint32_t bdf, uint32_t offset, uint32_t value) {
        // The address port is a single register for the whole machine, so the two steps must
        // follow each other with no other configuration access between them; that is why they go
        // through the queue of one processor. Device 15 on bus 0 is 0x78, and its register 0x10
        // gives 0x80007810.
        setUp_.push_back(
            {DIRECTED_OUT + 2, kPCIAddressPort, kPCIAddressEnable | bdf << 8 | offset});
        setUp_.push_back({DIRECTED_OUT + 2, kPCIDataPort, value});
    }
    void ReadConfig(uint32_t bdf, uint32_t offset, std::function<void(uint32_t)> then) {
        setUp_.push_back(
            {DIRECTED_OUT + 2, kPCIAddressPort, kPCIAddressEnable | bdf << 8 | offset});
        // The continuation gets the value that the guest has read, long after the caller has
        // returned. It must therefore capture by value what it needs.
        setUp_.push_back({.operation = DIRECTED_IN + 2, .place = kPCIDataPort, .then = then});
    }

    // Looks into the machine's own table instead of letting the guest probe. The bus is the part
    // of bdf above the low 8 bits, so three buses are the numbers below 0x300.
    void FindFunctions(uint32_t numBuses) {
        functions_.clear();
        for (uint32_t bdf = 0; bdf < numBuses << 8; bdf++) {
            if (PCI_LookupFunction(bdf)->slot != nullptr) {
                functions_.push_back(bdf);
            }
        }
    }

    void SetUpMachine() {
        std::vector<uint32_t> scratch(kScratchSize / sizeof(uint32_t));
        // About two in nine of these words point into the scratch memory again, so a device that
        // follows pointers finds further ones behind them.
        std::ranges::generate(scratch, [&] { return RandomValue(); });
        // Written by the process at once, while the configuration accesses below wait until the
        // guest makes them.
        PhysMem_Write(kScratch, scratch.data(), kScratchSize, PHYSMEM_WRITE, PHYSMEM_REQUESTER_CPU);

        const uint32_t pm = PCI_BDF(0, 7, CHIPSET_FUNCTION_PM);
        // Later steps take for granted that the windows are at kExtCfg and kExpressWindow. The
        // guest may have moved them since the last setup, so they are put back first.
        WriteConfig(0, 0x40, 0x1060);
        WriteConfig(0, 0x44, kExtCfg);
        WriteConfig(0, 0xC4, kExpressWindow | 3);
        WriteConfig(pm, 0x40, 0x1000);
        WriteConfig(pm, 0x80, 1);
        WriteConfig(pm, 0x90, 0x1040);
        // Only bus 0 for now: the bridges have to get their numbers before anything behind them
        // can be looked up. It runs at once, as the loop below needs the list.
        FindFunctions(1);
        uint32_t numBuses = 1;
        for (const uint32_t bdf : functions_) {
            if (PCIBridge_GetSecondaryBus(PCI_LookupFunction(bdf)->owner) != nullptr) {
                WriteConfig(bdf, PCI_REG_BUS_NUMBERS, 0);
                // The secondary bus is the second byte of the register, so the first bridge gets
                // 0x100 and the second 0x200. Afterwards numBuses is one more than the number of
                // bridges, which is the count that FindFunctions wants.
                WriteConfig(bdf, PCI_REG_BUS_NUMBERS, numBuses++ << 8);
            }
        }
        // Does nothing in the guest but marks a point in the queue: when its continuation runs,
        // the bridges have their numbers, and the functions behind them can be found.
        setUp_.push_back({.operation = DIRECTED_NOTHING, .then = [=, this](uint32_t) {
                              FindFunctions(numBuses);
                              // In one setup of three, every other window on average lies over its
                              // predecessor; in the others, one of a thousand does.
                              crowding_ = Below(3) == 0 ? 2 : 1000;
                              nextPort_ = 0x2000;
                              // PlaceBars advances before it uses an address, so the first window
                              // is usually at 0x80800000. With steps of 8 MB, 223 fit below
                              // kExpressWindow.
                              nextAddress_ = 0x80000000;
                              for (const uint32_t bdf : functions_) {
                                  // In a bridge's header the bus numbers are where other functions
                                  // have BAR2. Placing BARs there would undo the numbering.
                                  if (PCIBridge_GetSecondaryBus(PCI_LookupFunction(bdf)->owner) ==
                                      nullptr) {
                                      PlaceBars(bdf, PCI_REG_BAR0);
                                  }
                              }
                          }});
    }

    // From that one on; then it enables the function.
    void PlaceBars(uint32_t bdf, uint32_t offset) {
        // Handles one register and goes on to the next from the continuation of its read, since
        // the kind of a BAR decides where the next one is. Past the last, 7 enables ports, memory
        // and bus mastering. The lists are made anew after each function, so they are complete
        // after the last.
        if (offset > PCI_REG_BAR5) {
            WriteConfig(bdf, PCI_REG_COMMAND, 7);
            setUp_.push_back({.operation = DIRECTED_NOTHING,
                              .then = [this](uint32_t) { FindPortsAndWindows(); }});
            return;
        }
        ReadConfig(bdf, offset, [=, this](uint32_t bar) {
            // The low bits of a BAR tell its kind and can't be written, so one read is enough. A
            // BAR that a function lacks reads as 0 and passes for a 32-bit window; it uses up an
            // address and ignores the write.
            const bool isPort = (bar & kPCIBarIO) != 0;
            const bool isWide = !isPort && (bar & kPCIBarMemory64) != 0;
            // Some guests put several devices into one place, and move them there and away.
            const bool moves = Below(crowding_) == 0;
            // Each branch adds to its counter and takes the sum. Ports go 0x2100, 0x2200 and so
            // on; where moves is true, 0 is added and the place is that of the window before.
            const uint32_t place =
                isPort ? nextPort_ += moves ? 0 : 0x100 : nextAddress_ += moves ? 0 : 0x800000;
            WriteConfig(bdf, offset, place);
            // SVGAStep needs these two places, and they change with each setup.
            if (bdf == kSVGA && offset == PCI_REG_BAR0) {
                svgaPorts_ = place;
            } else if (bdf == kSVGA && offset == PCI_REG_BAR2) {
                svgaFifo_ = place;
            }
            if (isWide) {
                // The upper half of the address. The guest's accesses are 32 bits wide, so the
                // window has to stay below 4 GB.
                WriteConfig(bdf, offset + 4, 0);
            }
            PlaceBars(bdf, offset + (isWide ? 8 : 4));
        });
    }

    // The tables are read under their locks, as the machine is running and may change them.
    void FindPortsAndWindows() {
        ports_.clear();
        {
            const MXRecLockScope scope(&theIOSpace->lock);
            const IOSpaceEntry* const entries = theIOSpace->entries;
            for (const IOSpaceEntry& entry : std::span(entries, theIOSpace->length)) {
                ports_.push_back({entry.port, 1});
            }
            for (const IOSpacePortRange& range : theIOSpace->ranges) {
                // OneOf gives each entry of the list the same chance, so a range is entered once
                // for each port, but at most 8 times: one of 2 ports gets 2 entries, one of 32
                // gets 8 and doesn't crowd out the small ones.
                if (range.count != 0) {
                    ports_.insert(ports_.end(), std::min<size_t>(range.count, 8),
                                  {range.first, range.count});
                }
            }
        }
        windows_ = {{0xFFFFA000, 0x2000}};  // the flash part of the ROM
        const RecLockScope scope(physMemLock);
        for (const PhysMemMapping& mapping : physMemMappings.slots) {
            // The local APICs could stop a processor for good.
            const uint64_t first = mapping.first * kPageSize;
            // The region's number is tested before it serves as an index. The last page must be
            // below 2^20, that is, below 4 GB, so that the address fits into 32 bits. Mappings
            // with kDirectedPriority are left out, too.
            if (mapping.inUse && mapping.region < kPhysMemRegions && !mapping.isPrivate &&
                (thePhysMem->regions[mapping.region].flags & PHYSMEM_REGION_MMIO) != 0 &&
                mapping.Priority() != kDirectedPriority && mapping.last < (uint64_t{1} << 20)) {
                windows_.push_back({static_cast<uint32_t>(first),
                                    static_cast<uint32_t>((mapping.last + 1) * kPageSize - first)});
            }
        }
    }

    // ---- Random accesses ----

    uint32_t Below(size_t limit) { return static_cast<uint32_t>(random_() % limit); }
    // The list must not be empty, as Below divides by its size. The members that are passed here
    // therefore begin with an entry or are filled before the first random step.
    template <typename List>
    auto OneOf(const List& list) {
        return list[Below(std::size(list))];
    }

    // Evenly spread numbers would seldom pass a device's checks. So most cases give what registers
    // often hold: zero, all ones, a single bit, a small number or an address in the scratch
    // memory.
    uint32_t RandomValue() {
        switch (Below(9)) {
            case 0:
            case 1:
                return 0;
            case 2:
                return UINT32_MAX;
            case 3:
                return 1u << Below(32);
            case 4:
                // The limit is itself a random power of two from 2 to 65,536, so small numbers are
                // as likely as large ones are: a shift of 3 gives 0 to 15.
                return Below(2u << Below(16));
            case 5:
            case 6:
                // The shift clears up to 12 low bits of the offset, for structures that must be
                // aligned, up to a whole page. An offset of 0x1234 with a shift of 8 becomes
                // 0x1200.
                return kScratch + (Below(kScratchSize) & UINT32_MAX << Below(13));
            default:
                return static_cast<uint32_t>(random_());
        }
    }

    // Most registers lie at the start of their window.
    uint32_t RandomPlace(Span span, uint32_t size) {
        // The limit doubles from 16 bytes to 128 KB with equal chances and is cut to the span,
        // which must not be empty. In 15 of 16 cases the offset is then aligned to size, a power
        // of two: with 4, 0x13 becomes 0x10.
        const uint32_t offset = Below(std::min(span.size, 16u << Below(14)));
        return span.first + (Below(16) == 0 ? offset : offset & ~(size - 1));
    }

    Step PortStep() {
        // A size of 1 leaves the port as it is, whatever width is chosen below, so wide accesses
        // may start anywhere in a device and run over its end.
        uint32_t port = RandomPlace(OneOf(ports_), 1);
        // Resets would leave the other devices little time.
        const bool resets = port == 0xCF9 || port == 0x92 || port == 0x64;
        // One access in 50 goes to any port at all, known or not. A port that may reset the
        // machine is kept in one case of 20.
        if (Below(50) == 0 || (resets && Below(20) != 0)) {
            port = Below(0x10000);
        }
        if (Below(20) == 0) {
            return {.operation = DIRECTED_IN_STRING + Below(2), .place = port, .ecx = Below(40)};
        }
        return {(Below(3) == 0 ? DIRECTED_IN : DIRECTED_OUT) + Below(3), port, RandomValue()};
    }

    // Devices that have been ejected don't come back, so that is left for the end.
    bool MayEject(uint32_t address) const {
        constexpr uint32_t kEjectRegister = 0xA4;
        constexpr uint32_t kSlotControl = 0x68;
        const uint32_t offset = address % kPageSize;
        // A write of 8 bytes at 0x64 reaches the slot control at 0x68, so that offset counts as
        // well as 0x68 to 0x6F. Each function has a page of its own in the window, hence the
        // remainder above.
        return address >= kExpressWindow &&
               (offset == kEjectRegister || offset / 8 == kSlotControl / 8 ||
                offset + 4 == kSlotControl);
    }

    Step MemoryStep(Span window) {
        // Five of eight accesses are 4 bytes wide, the usual width of a device's registers.
        const uint32_t sizeShift = OneOf(std::array{0u, 1u, 2u, 2u, 2u, 2u, 2u, 3u});
        const bool writes = Below(3) != 0;
        // Even an access of 8 bytes then ends below 4 GB and doesn't wrap around to address 0.
        const uint32_t address = std::min(RandomPlace(window, 1u << sizeShift), 0xFFFFFFF0);
        Step step = {sizeShift == 3 ? (writes ? DIRECTED_WRITE_8 : DIRECTED_READ_8)
                                    : (writes ? DIRECTED_WRITE : DIRECTED_READ) + sizeShift,
                     address, RandomValue(), RandomValue()};
        // Such a step is given up rather than drawn again, and still counts as an access. In a run
        // of 60,000, writes that may eject begin with the last 6,000.
        if (address >> kPageShift == DIRECTED_NEXT >> kPageShift ||
            (writes && MayEject(address) && left_ > total_ / 10)) {
            return {DIRECTED_NOTHING};
        }
        if (step.operation == DIRECTED_READ + 2) {  // what reads as something has neighbours
            step.then = [=, this](uint32_t value) {
                if (value != 0 && value != UINT32_MAX && address < kExpressWindow) {
                    // Remembers the block of 64 bytes, 0x80800040 for 0x80800054, in place of a
                    // random older one. A block found several times may fill several slots and is
                    // then visited more often.
                    lively_[Below(lively_.size())] = address & ~0x3Fu;
                }
            };
        }
        return step;
    }

    // The magic value is always right, as a random one would hardly get past the first check. In
    // the string form ecx is a length of up to 8,999; otherwise it holds two small numbers, such
    // as 0x3002A for 3 and 42.
    Step BackdoorStep() {
        const bool isString = Below(8) == 0;
        return {.operation = isString ? DIRECTED_IN_STRING + Below(2) : DIRECTED_IN + 2,
                .place = isString ? kBackdoorHBPort : kBackdoorPort,
                .value = kBackdoorMagic,
                .ebx = Below(2) == 0 ? Below(16) : RandomValue(),
                .ecx = isString ? Below(9000) : Below(16) << 16 | Below(100)};
    }

    // A call of the variable services, a step at a time.
    Step EFIStep() {
        // A call comes together by chance from several draws. Half of them fill the first 12 words
        // of the window, so a command mostly finds arguments there that earlier steps have left.
        constexpr uint32_t kControl = kExtCfg + 0x280;
        constexpr uint32_t kWindow = kExtCfg + 0x8000;
        switch (Below(4)) {
            case 0:
                return {DIRECTED_WRITE + 2, kControl + 4, 0xD0 + Below(9) + (Below(4) << 8)};
            case 1:
                return {DIRECTED_WRITE + 2, kControl + 8, Below(2u << Below(17))};
            default:
                return {DIRECTED_WRITE + 2, kWindow + 4 * Below(12), RandomValue()};
        }
    }

    // Registers of the graphics adapter, by number, and commands for it.
    Step SVGAStep() {
        constexpr uint32_t kFirstCommand = SVGA_FIFO_REGISTERS;
        switch (Below(8)) {
            case 0:
            case 1:
                // The index and the value are separate steps, and others may come between them. A
                // value goes to whichever register was chosen last.
                return {DIRECTED_OUT + 2, svgaPorts_ + SVGA_PORT_INDEX, Below(SVGA_REG_COUNT)};
            case 2:
            case 3:
                return {DIRECTED_OUT + 2, svgaPorts_ + SVGA_PORT_VALUE,
                        Below(2) == 0 ? Below(1024) : RandomValue()};
            case 4:
                // Aims the FIFO's own pointers, which are byte offsets, at the same 256 words that
                // the default case fills with commands. Random offsets would mostly miss them.
                return {DIRECTED_WRITE + 2, svgaFifo_ + 4 * Below(SVGA_FIFO_CAPABILITIES),
                        4 * (kFirstCommand + Below(256))};
            default:
                return {DIRECTED_WRITE + 2, svgaFifo_ + 4 * (kFirstCommand + Below(256)),
                        Below(2) == 0 ? Below(48) : RandomValue()};
        }
    }

    Step RandomStep() {
        // After the EFI and graphics steps have had their tenths, the rest is split by twentieths:
        // 5 for ports, 1 for the backdoor, 2 for configuration space, 5 for lively blocks and 7
        // for windows. While a lively slot is still empty, its share goes to the windows.
        const uint32_t kind = Below(20);
        if (!Firmware_IsBIOS() && Below(10) == 0) {
            return EFIStep();
        }
        if (svgaPorts_ != 0 && Below(10) == 0) {
            return SVGAStep();
        }
        if (kind < 5) {
            return PortStep();
        }
        if (kind < 6) {
            return BackdoorStep();
        }
        if (kind < 8) {
            return MemoryStep({kExpressWindow + (OneOf(functions_) << kPCIFlatBDFShift),
                               Below(8) == 0 ? 0x1000u : 0x100u});
        }
        if (const uint32_t lively = OneOf(lively_); kind < 13 && lively != 0) {
            return MemoryStep({lively, 0x40});
        }
        return MemoryStep(OneOf(windows_));
    }

    static constexpr uint32_t kExpressWindow = 0xF0000000;
    static constexpr uint32_t kExtCfg = 0xFE800000;
    static constexpr uint32_t kSVGA = PCI_BDF(0, 15, 0);

    std::mt19937 random_{FromEnvironment("QEV_RANDOM_SEED", 1)};
    // KVM may be an emulated one, on which an access takes a hundred times as long.
    const uint32_t total_ = FromEnvironment(
        "QEV_RANDOM_ACCESSES", wholeMachineEngine == "software" ? 60'000 : kAccessesBetweenSetUps);
    // Members are initialized in the order of their declaration, so total_ has to stay above this
    // one.
    uint32_t left_ = total_;
    std::deque<Step> setUp_;  // for the first processor; the others wait meanwhile
    uint32_t nextPort_ = 0;
    uint32_t nextAddress_ = 0;
    uint32_t crowding_ = 1;   // one of so many windows lies over the one before it
    uint32_t svgaPorts_ = 0;  // 0 without the adapter
    uint32_t svgaFifo_ = 0;

    std::vector<uint32_t> functions_;
    std::vector<Span> ports_ = {{0, 0x400}};
    std::vector<Span> windows_ = {{kExpressWindow, 0x100}};
    std::array<uint32_t, 64> lively_ = {};
};

bool AddDirector() {
    // Static, as the guest goes on asking it for steps after this function has returned.
    static RandomDirector director;
    DirectedGuest_Attach(&director);
    alarm(600);  // a deadlock ends the process, too
    if (longestUs != 0) {
        Poll_CallbackRTime([](void*) { PowerOff(); }, nullptr, longestUs, false, nullptr);
    }
    return true;
}

class RandomGuest : public WholeMachineTest {
  protected:
    void Configure(const std::string& devices) {
        WholeMachine_WriteConfig(ConfigPath(), "test.rom", kVCPUs);
        std::ofstream(ConfigPath(), std::ios::app) << devices;
    }
    void ConfigureAll() {
        // The names of the files made here must match those in kDevices and in Configure, and the
        // files must exist before the machine starts.
        WholeMachine_WriteROM(directory_.Path("test.rom"), DirectedGuest_GetROM());
        std::ofstream(directory_.Path("disc.iso")) << std::string(1 << 20, 'c');
        std::ofstream(directory_.Path("floppy.img")) << std::string(720 << 10, 'f');
        const std::filesystem::path tool =
            std::filesystem::path(QEV_BINARY).replace_filename("makeDisk");
        for (const char* disk :
             {"disk.vuvu", "ide.vuvu", "nvme.vuvu", "pvscsi.vuvu", "scsi.vuvu"}) {
            ASSERT_EQ(system((tool.string() + " " + directory_.Path(disk) + " 8").c_str()), 0);
        }
        Configure(kDevices);
    }
    void RunToTheEnd() {
        // ComesBackFromItsSavedState runs the machine more than once, and a line left by an
        // earlier run would count as a second "done".
        std::filesystem::remove(path_);
        Run(ConfigPath());
        EXPECT_THAT(LinesWith("Director: "), testing::ElementsAre("done"));
        if (HasFailure()) {
            PrintLog();
        }
    }
    void PrintLog() const {
        const std::vector<std::string> lines = Lines();
        // last() must not be asked for more lines than there are.
        for (const std::string& line : std::span(lines).last(std::min<size_t>(lines.size(), 600))) {
            puts(line.c_str());
        }
    }
    std::string ConfigPath() const { return directory_.Path("test.qev"); }
};

TEST_P(RandomGuest, CantEndTheProcess) {
    ConfigureAll();
    RunToTheEnd();
}

TEST_P(RandomGuest, CantEndTheProcessWithEFI) {
    constexpr size_t kROMSize = 2 << 20;
    const std::string_view image = DirectedGuest_GetROM();
    // The processor starts at the end of the ROM, so the image goes there and the space before it
    // is filled up. It must not be larger than kROMSize, as the difference is unsigned.
    std::ofstream(directory_.Path("test.rom"), std::ios::binary)
        << std::string(kROMSize - image.size(), '\xFF') << image;
    wholeMachineLibDir = std::filesystem::path(QEV_BINARY).parent_path().parent_path();
    Configure(kEFIDevices);
    RunToTheEnd();
}

// Overwrites a number somewhere in one of a state's groups (lib/checkpointdumper/dumper.h), most of
// which consist of small items.
void Damage(std::string* state, std::mt19937* random) {
    constexpr size_t kTable = 20;
    constexpr size_t kEntry = 80;
    constexpr size_t kOffset = 64;
    constexpr size_t kUsualSize = 4096;
    const auto number = [&](size_t offset) {
        uint32_t value;
        memcpy(&value, state->data() + offset, sizeof value);
        return value;
    };
    // The table of groups starts at byte 20 with entries of 80 bytes. Group 2 has its entry at
    // 180, the group's offset at 244 and its size at 252. Both the number of groups and the size
    // must not be 0, as they serve as divisors.
    const uint32_t numGroups = number(8);
    const size_t entry = kTable + (*random)() % numGroups * kEntry;
    // In a large group, such as one with a device's memory, damage is kept to the first 4,096
    // bytes.
    const size_t size = std::min<size_t>(number(entry + kOffset + 8), kUsualSize);
    const uint32_t value = (*random)() % 2 == 0 ? UINT32_MAX : static_cast<uint32_t>((*random)());
    // Overwrites 1 to 4 bytes, so that parts of a number are hit, too.
    memcpy(state->data() + number(entry + kOffset) + (*random)() % size, &value,
           1 + (*random)() % sizeof value);
}

TEST_P(RandomGuest, ComesBackFromItsSavedState) {
    ConfigureAll();
    end = Suspend;
    RunToTheEnd();
    // A run may change or remove these files. With copies, each attempt starts from the same
    // state, and damage doesn't add up.
    std::map<std::string, std::string> saved;  // by path
    for (const auto& entry : std::filesystem::directory_iterator(directory_.Path())) {
        const std::string extension = entry.path().extension();
        if (extension == ".vmss" || extension == ".vmem" || extension == ".qev") {
            std::ifstream file(entry.path());
            saved[entry.path()] = (std::stringstream() << file.rdbuf()).str();
        }
    }
    ASSERT_EQ(saved.size(), 3u);
    end = PowerOff;
    // Resumes the undamaged state and demands a full run of accesses after it. This comes first,
    // so that a state that can't be resumed at all isn't mistaken for one that was refused.
    RunToTheEnd();

    longestUs = 500'000;  // damaged guests may have lost their way
    std::mt19937 random{FromEnvironment("QEV_RANDOM_SEED", 1)};
    const uint32_t numStates = FromEnvironment("QEV_RANDOM_STATES", GetParam() ? 1 : 8);
    for (uint32_t left = numStates; left != 0; left--) {
        for (const auto& [path, text] : saved) {
            std::string state = text;
            if (path.ends_with(".vmss")) {
                Damage(&state, &random);
            }
            std::ofstream(path) << state;
        }
        std::filesystem::remove(path_);
        const int status = TestProcess_Run(directory_.Path("stderr"), [&] {
            StartFile();
            WholeMachine_Run(ConfigPath());
        });
        // No "done" is demanded here, as the time may be up before the accesses are.
        EXPECT_THAT(status, testing::AnyOf(0, 1)) << "with " << left << " left";  // 1: refused
        if (HasFailure()) {
            return PrintLog();
        }
    }
}
INSTANTIATE_TEST_SUITE_P(, RandomGuest, testing::Bool(), WholeMachineTest::NameOf);

}  // namespace

// Makes the "zorud" of ethernet5 in kDevices known to the machine.
ADAPTER_TYPE_FUNCTIONS(ethernet, zorud, CreateRDMA, nullptr);
POWERON_ROW(122, "GuestAppMonitor", AddDirector, nullptr);
