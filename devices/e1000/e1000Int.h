// The e1000 and e1000e network adapters: the record of one, and what their files ask of each other.
//
//     e1000.cc            the register file and the reset
//     e1000Intr.cc        causes, masks and the three ways of delivering interrupts
//     e1000Filter.cc      from the registers to what is enabled and which frames are wanted
//     e1000Rx.cc, e1000Tx.cc, e1000Cluster.cc    the rings
//     e1000Eeprom.cc, e1000Flash.cc, e1000Phy.cc the chips beside the controller
//     pciE1000.cc         configuration space and windows
//     e1000Hosted.cc, e1000Checkpoint.cc         life cycle
//
// The adapter's lock ("e1000Lock", rank 601 plus its number) guards the whole record, and is held
// for every call here.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "devices/e1000/e1000Eeprom.h"
#include "devices/e1000/e1000Regs.h"
#include "devices/net/adapterParts.h"
#include "devices/net/mac.h"
#include "devices/pci/pciMsix.h"
#include "devices/pci/pciWindow.h"
#include "qev/main/device/device.h"
#include "vmcore/intr/intrSource.h"
#include "vmcore/memory/physMem.h"

struct PCIFunction;

inline constexpr uint32_t kE1000MaxFrameSize = 1522;  // with a tag and the check sequence

enum class E1000IntrMode : uint8_t { INTx = 0, MSI = 1, MSIX = 2 };

// What the receive path needs for every frame, worked out when the registers change.
struct E1000RxFilter {
    enum class Format : uint8_t { Legacy, Extended, PacketSplit };

    Format format = Format::Legacy;
    std::array<uint32_t, 4> bufferSizes = {};    // only the first without packet split
    std::vector<MACAddress> multicastAddresses;  // sorted
    bool checkMulticast = false;                 // the MAC layer lets more pass than the MTA does
};

struct E1000TxContext {
    uint32_t ipStart, ipEnd, ipOffset, tcpStart, tcpEnd, tcpOffset;
};

struct E1000Flash {
    enum State : uint32_t {  // of the 82545EM's parallel flash
        READ_ARRAY = 0x1234,
        UNLOCKED_ONCE = 0x1235,
        UNLOCKED = 0x1236,
        PROGRAM = 0x1237,
        IDENTIFY = 0x1238,
        ERASE_SETUP = 0x1239,
        ERASE_UNLOCKED_ONCE = 0x123A,
        ERASE_UNLOCKED = 0x123B,
    };

    std::vector<uint8_t> data;  // empty without a flash; never resized
    uint32_t state = READ_ARRAY;
    bool writeable = false;
};

struct E1000Phy {
    std::array<uint16_t, 32> registers = {};
    // The 82574's registers 16 to 21 on the other pages, by the page's lowest bit.
    std::array<uint16_t, 32> paged[2] = {};
};

struct E1000PCI {
    struct PowerManagement {
        uint8_t id, next;
        uint16_t capabilities;
        uint16_t controlStatus;
        uint8_t bridge, data;
    };
    struct PCIX {
        uint8_t id, next;
        uint16_t command;
        uint32_t status;
    };

    PCIConfigHeader header = {};
    PowerManagement power = {};
    PCIMSICapability msi = {};
    PCIX pcix = {};          // 82545EM
    PCIMSIXCapability msix;  // these three: 82574
    PCIeCapability express = {};
    PCIDevSerialCapability serial = {};

    PCIFunction* function = nullptr;
    uint32_t region = kPhysMemNoRegion;  // all windows, one behind the other
    PCIMemoryWindow registerWindow, flashWindow, romWindow, msixWindow;
    uint32_t ioSize = 0;
    PCIPorts ports;
    uint32_t ioAddress = 0;  // the register that the data port reaches
};

struct E1000Adapter : Device {
    E1000Adapter(int index, E1000Eeprom image, const DeviceOps* deviceOps);

    bool IsExpress() const { return eeprom.model == E1000Model::E1000e; }
    uint32_t NumQueues() const { return IsExpress() ? 2 : 1; }
    uint32_t& Reg(uint32_t offset) { return registers[offset / sizeof(uint32_t)]; }
    uint32_t Reg(uint32_t offset) const { return registers[offset / sizeof(uint32_t)]; }
    bool Has(E1000Register offset, uint32_t bits) const { return (Reg(offset) & bits) != 0; }
    uint16_t Setting(E1000Setting setting) const { return E1000EepromQuery(eeprom, setting); }
    bool HasLink() const { return MAC_IsLinkUp(mac.get()); }
    uint32_t Requester() const { return mac->callbacks.dmaRequester; }

    const int number;
    bool wakeOnPacket = true;
    bool auxPower = true;  // the wake-up registers survive resets
    bool ignoreBusMasterDisable = false;
    bool useGlobalLink = false;

    E1000Eeprom eeprom;
    E1000Flash flash;
    E1000Phy phy;
    E1000PCI pci;
    MACAdapterPtr mac;

    std::array<uint32_t, E1000_REGISTERS_END / sizeof(uint32_t)> registers = {};
    std::vector<uint32_t> packetBuffer;  // empty until the guest uses it

    E1000IntrMode intrMode = E1000IntrMode::INTx;
    IntrSource sources[kE1000Vectors] = {};  // the first also serves INTx and MSI
    struct {
        uint32_t delayUs = 0;  // of the machine's time
        uint32_t threshold = 0;
        uint32_t nonDelayedCount = 0;
        bool scheduled = false;
        int64_t startUs = 0;
    } delayedIntr;

    bool rxEnabled = false;
    E1000RxFilter filter;
    struct {
        bool armed = false;
        uint32_t tail = 0;
        uint32_t checks = 0;
    } ringFullWatch;

    uint32_t txQueues = 0;  // a bit for each that is enabled
    E1000TxContext checksumContext = {};
    struct {
        E1000TxContext checksums;
        uint32_t mss, headerLength, payloadLength;
        bool ipv4, tcp;
    } segmentation = {};
    std::vector<E1000TxDescriptor> txDescriptors;  // of the frame at hand; kept for its capacity

    struct {
        bool counted = false;  // the adapter takes part
        bool on = false;
        bool pollArmed = false;
        uint32_t waitingKicks = 0;
        uint32_t kicks = 0;  // since the last recalculation
        uint32_t rate = 0;
        uint64_t lastRecalcUs = 0;
    } cluster;

    bool changed = true;  // since the last save
};

// One queue's registers, by the offset of its RDBAL or TDBAL. Counts are in slots of 16 bytes.
struct E1000Ring {
    E1000Ring(E1000Adapter* adapter, E1000Register first, uint32_t queue);

    bool IsUsable() const;  // it has slots and lies in guest memory
    uint64_t AddressOf(uint32_t slot) const { return base + uint64_t{slot} * kE1000DescriptorSize; }
    uint32_t Next(uint32_t slot) const { return slot + 1 >= size ? 0 : slot + 1; }

    uint64_t base;
    uint32_t size;
    uint32_t& head;
    uint32_t& tail;
};

// ---- e1000.cc ----------------------------------------------------------------------------------

// An access to the register window. A read fills `bytes`.
void E1000RegisterCommon(E1000Adapter* adapter, uint32_t offset, bool isWrite,
                         std::span<uint8_t> bytes);
void E1000UpdateStatus(E1000Adapter* adapter);
void E1000InitRegisters(E1000Adapter* adapter);  // those that no reset touches
void E1000Reset(E1000Adapter* adapter);

MACAddress E1000GetReceiveAddress(const E1000Adapter& adapter, uint32_t entry);
void E1000SetReceiveAddress(E1000Adapter* adapter, uint32_t entry, const MACAddress& address);

void E1000CountOctets(E1000Adapter* adapter, E1000Register low, uint32_t count);
// 0 to 5: the counter of a frame of that size, from PRC64 or PTC64 on.
uint32_t E1000SizeClass(uint32_t length);

// ---- e1000Intr.cc ------------------------------------------------------------------------------

void E1000UpdateIntr(E1000Adapter* adapter);
void E1000RaiseIntr(E1000Adapter* adapter, uint32_t causes);
void E1000UpdateIntrMode(E1000Adapter* adapter);  // after a change of MSI or MSI-X
E1000IntrMode E1000GetConfiguredIntrMode(const E1000Adapter& adapter);

uint32_t E1000ReadICR(E1000Adapter* adapter, uint32_t offset);
void E1000WriteICR(E1000Adapter* adapter, uint32_t offset, uint32_t value);
void E1000WriteICS(E1000Adapter* adapter, uint32_t offset, uint32_t value);
void E1000WriteIMS(E1000Adapter* adapter, uint32_t offset, uint32_t value);
void E1000WriteIMC(E1000Adapter* adapter, uint32_t offset, uint32_t value);
void E1000WritePBACLR(E1000Adapter* adapter, uint32_t offset, uint32_t value);

// A delayed interrupt stays scheduled while its timer is off, and goes on with what was left.
void E1000StopDelayedIntr(E1000Adapter* adapter);
void E1000ResumeDelayedIntr(E1000Adapter* adapter);

// ---- The rings ---------------------------------------------------------------------------------

void E1000UpdateRxFilter(E1000Adapter* adapter);

void E1000_Rx(void* adapter);  // stores waiting frames if receiving is enabled
void E1000StopRingFullWatch(E1000Adapter* adapter);
void E1000TxRing(E1000Adapter* adapter);  // all queues that are enabled

// Reads the settings of all adapters. False, with a message, for a bad one.
bool E1000ClusterSetup();
void E1000ClusterJoin(E1000Adapter* adapter);
void E1000ClusterLeave(E1000Adapter* adapter);  // forgets the kicks that wait
// The guest has written TDT: runs the transmit rings, now or together with the next kicks.
void E1000ClusterKick(E1000Adapter* adapter);

// ---- e1000Flash.cc -----------------------------------------------------------------------------

void E1000CreateFlash(E1000Adapter* adapter, bool writeable);  // as the EEPROM describes it
void E1000AccessFlash(E1000Adapter* adapter, uint32_t offset, bool isWrite,
                      std::span<uint8_t> bytes);
void E1000AccessOptionROM(E1000Adapter* adapter, uint32_t offset, bool isWrite,
                          std::span<uint8_t> bytes);

// The registers that reach the EEPROM and the flash.
uint32_t E1000ReadEECD(E1000Adapter* adapter, uint32_t offset);
void E1000WriteEECD(E1000Adapter* adapter, uint32_t offset, uint32_t value);
uint32_t E1000ReadFLA(E1000Adapter* adapter, uint32_t offset);
void E1000WriteFLA(E1000Adapter* adapter, uint32_t offset, uint32_t value);
void E1000WriteEERD(E1000Adapter* adapter, uint32_t offset, uint32_t value);
void E1000WriteEEWR(E1000Adapter* adapter, uint32_t offset, uint32_t value);

// ---- e1000Phy.cc -------------------------------------------------------------------------------

void E1000WriteMDIC(E1000Adapter* adapter, uint32_t offset, uint32_t value);
void E1000PhyReset(E1000Adapter* adapter);
void E1000PhyUpdateStatus(E1000Adapter* adapter);
bool E1000PhyPassesFrames(const E1000Adapter& adapter);
bool E1000PhyHasInterrupt(const E1000Adapter& adapter);

// ---- pciE1000.cc -------------------------------------------------------------------------------

void E1000InitConfigSpace(E1000Adapter* adapter);  // from the EEPROM, address included
// Both are false, with a line in the log, on failure. Only while the machine powers on.
[[nodiscard]] bool E1000CreateRegion(E1000Adapter* adapter);
[[nodiscard]] bool E1000RegisterPCI(E1000Adapter* adapter);
void E1000UnregisterPCI(E1000Adapter* adapter);
// Brings windows, ports and interrupt sources into line with a restored configuration space.
void E1000ApplyConfigSpace(E1000Adapter* adapter);
void E1000SignalWake(E1000Adapter* adapter);  // if the guest sleeps and has asked for it

// ---- e1000Checkpoint.cc ------------------------------------------------------------------------

int32_t E1000Checkpoint(CheckpointState* state, void* device);
