/*
 * Shows the adapter to the guest as a PCI function and moves its ports, memory windows and ROM to
 * where the guest wants them. SVGAPci_ConfigAccess passes writes to WriteConfig, which changes the
 * header kept in `pci`; the Place functions then bring the outside into line with that header.
 * Reset, late power-on and restore work the same way: they change the header or the BAR sizes and
 * call PlaceAll. SVGAPci_Create has to come first, as it makes `pci`, and SVGAPci_LatePowerOn
 * follows once the memories' sizes are known.
 */
#include "devices/svga/svgaPci.h"

#include <algorithm>
#include <bit>
#include <memory>
#include <utility>

#include "devices/firmware/oprom.h"
#include "devices/pci/pci.h"
#include "devices/pci/pciCap.h"
#include "devices/pci/pciWindow.h"
#include "devices/svga/svga.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/guestLog.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"
#include "lib/user/msg.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "vmcore/intr/intr.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/sharedCallbacks.h"

namespace {

constexpr uint32_t kDevice = 15;
constexpr uint16_t kDeviceId = 0x0A10;
constexpr uint16_t kDeviceIdVGAOnly = 0x0A11;
constexpr uint32_t kClassVGA = 0x030000;
// The command bits that the guest can set. Others are dropped on a write and after a restore.
constexpr uint16_t kWritableCommand = kPCICommandIO | kPCICommandMemory | kPCICommandBusMaster;
constexpr uint8_t kCacheLineSize = 8;
constexpr uint8_t kLatencyTimer = 64;
constexpr uint32_t kROMSize = 0x8000;
// This and kMaxFifo are the sizes a new machine starts with as well as the upper limits. They have
// to be powers of two, because -size serves as the address mask.
constexpr uint32_t kMaxFrameBuffer = 0x8000000;
constexpr uint32_t kMaxFifo = 0x800000;
constexpr uint32_t kOldFrameBuffer = 0x1000000;

// Tells drivers that the function has an interrupt, which its ancestors lacked.
constexpr uint32_t kInterruptCap = 0x40;
constexpr uint32_t kInterruptCapHeader = 0x00040009;  // the vendor's own, of 4 bytes
constexpr uint32_t kResetCap = 0x44;

enum Bar { BAR_PORTS, BAR_FRAME_BUFFER, BAR_FIFO };

constexpr PCIPorts::Range kPorts[] = {{0, "SVGA", SVGA_PORTS}};
// An older adapter had its registers here.
constexpr uint16_t kLegacyPort = 0x4560;

// The header is what counts: the ports and both windows are derived from it and can be placed anew
// at any time.
struct Function {
    PCIConfigHeader header = {};
    uint32_t interruptCap = 0;  // 0: none
    PCIAFCapability resetCap = {};
    uint32_t frameBufferSize = kMaxFrameBuffer;  // of the BARs
    uint32_t fifoSize = kMaxFifo;
    PCIFunction* function = nullptr;
    std::unique_ptr<OPROM> rom;
    PCIPorts ports;
    PCIMemoryWindow frameBuffer;
    PCIMemoryWindow fifo;
    uint32_t legacyOwner = 0;  // of the old port; 0 while it isn't registered
};
std::unique_ptr<Function> pci;

// ---- Places ------------------------------------------------------------------------------------

uint32_t ServeLegacyPort(void*, uint16_t, uint32_t count, uint32_t size, uint32_t, void*) {
    static bool told = false;
    // Only accesses of four bytes bring up the message, and only the first of them, however often
    // a driver tries.
    if (size == sizeof(uint32_t) && !std::exchange(told, true)) {
        Msg_AppendAndPost(
            MsgSeverity::Warning,
            "@&!*@*@(msg.svga.legacyDriver)Unable to use legacy SVGA driver. A video driver in the "
            "guest operating system has attempted to use an older SVGA interface than the one this "
            "virtual machine is configured to use. The guest OS might run in VGA mode (640x480 "
            "with only 16 colors) instead of in SVGA mode.\nIf you are upgrading a virtual disk at "
            "this time, this message is normal and you can continue to follow the upgrade "
            "instructions. If you are not upgrading a virtual disk at this time, this message "
            "indicates that your guest video drivers might require reinstallation\n");
    }
    return count;  // reads stay all ones
}

void PlaceLegacyPort(bool on) {
    // A nonzero owner doubles as the sign that the port is registered, so repeated calls with the
    // same wish do nothing.
    if (on == (pci->legacyOwner != 0)) {
        return;
    }
    if (on) {
        pci->legacyOwner = IOSpace_NewOwnerId();
        IOSpace_RegisterPort({.port = kLegacyPort,
                              .name = "SVGA warn accelerators",
                              .owner = pci->legacyOwner,
                              .flags = IOSPACE_VM_LOCK},
                             ServeLegacyPort, nullptr);
    } else {
        IOSpace_UnregisterPorts(kLegacyPort, 1, std::exchange(pci->legacyOwner, 0));
    }
}

void PlacePorts() {
    // The mask takes off the BAR's flag bits. Base 0 means no ports, which is also what the guest
    // gets by switching I/O decoding off in the command register.
    const uint32_t base = (pci->header.command & kPCICommandIO) != 0
                              ? pci->header.bars[BAR_PORTS] & -uint32_t{SVGA_PORTS}
                              : 0;
    const uint16_t before = pci->ports.Base();
    if (base == before) {
        return;
    }
    if (before != 0) {
        // The argument completes the word: "Unregistering" here, "Registering" below.
        GUEST_LOG("SVGA: %segistering IOSpace at %#x\n", "Unr", before);
    }
    pci->ports.PlaceInMonitor(base, kPorts, "SVGAIoSpaceHandler", svgaUser.shared, svgaUser.lock);
    if (pci->ports.Base() != 0) {
        GUEST_LOG("SVGA: %segistering IOSpace at %#x\n", "R", pci->ports.Base());
    }
    // The old port comes and goes with the real ones, so it is there only while those have a base.
    PlaceLegacyPort(pci->ports.Base() != 0);
}

// Amid the VGA's ports, of which they take the place.
void RegisterBIOSPorts() {
    // These two depend neither on a BAR nor on the command register, so they answer before
    // anything has configured the function.
    for (const SVGAPort port : {SVGA_PORT_INDEX, SVGA_PORT_VALUE}) {
        IOSpace_RegisterPortSCB({.port = static_cast<uint16_t>(kSVGABIOSPorts + port),
                                 .name = "SVGA BIOS",
                                 .owner = kIOSpacePlatform,
                                 .flags = IOSPACE_NO_VM_LOCK,
                                 .lock = svgaUser.lock},
                                SCB_GetHandle("SVGAIoSpaceHandler"), svgaUser.shared);
    }
}

void PlaceMemory() {
    SVGAShared* const svga = svgaUser.shared;
    const PCIConfigHeader& header = pci->header;
    const bool isShown = (header.command & kPCICommandMemory) != 0;
    svga->memoryEnabled = isShown;
    const auto place = [=](PCIMemoryWindow* window, uint32_t region, uint32_t bytes, uint32_t size,
                           Bar bar) {
        // The base is returned even while memory decoding is off: the adapter's registers then
        // still tell what the BAR holds, while the window itself is given 0.
        const uint32_t base = header.bars[bar] & -size;
        // Before the regions exist there is nothing to place, but the registers are still kept up
        // to date.
        if (region != kPhysMemNoRegion) {
            // Covers the memory that exists, not the whole BAR: 4 MB of frame buffer in a BAR of
            // 128 MB make 1024 pages.
            window->Place(region, 0, bytes / kPageSize, isShown ? base : 0);
        }
        return base;
    };
    svga->Set(SVGA_REG_FB_START, place(&pci->frameBuffer, svga->fbRegion, svgaUser.frameBufferBytes,
                                       pci->frameBufferSize, BAR_FRAME_BUFFER));
    SVGAThread_PostRequest(svga, SVGA_REQUEST_GART);
    svga->Set(SVGA_REG_MEM_START, place(&pci->fifo, svga->memRegion, svga->Get(SVGA_REG_MEM_SIZE),
                                        pci->fifoSize, BAR_FIFO));
    // The ROM's mapping depends on the command register too, so it is renewed here and not just
    // when its own base is written.
    OPROM_UpdateMapping(pci->rom.get(), header.command, header.romBase);
}

void PlaceAll() {
    PlacePorts();
    PlaceMemory();
}

// ---- Configuration space -----------------------------------------------------------------------

void WriteMemoryBar(Bar bar, uint32_t size, uint32_t value) {
    if (svgaUser.shared->vgaOnly == 0) {
        uint32_t& base = pci->header.bars[bar];
        // The low four bits are the BAR's type and stay as they are. This also answers a driver
        // that probes for the size: writing 0xFFFFFFFF to a prefetchable BAR of 0x8000000 bytes
        // leaves 0xF8000008, whose lowest address bit is the size.
        base = (value & -size) | (base & 0xF);
        PlaceMemory();
    }
}

void WriteConfig(uint32_t offset, uint32_t value) {
    PCIConfigHeader& header = pci->header;
    // Registers without a case are read-only: a write to them is dropped.
    switch (offset) {
        case PCI_REG_COMMAND:
            header.command = static_cast<uint16_t>(value & kWritableCommand);
            return PlaceAll();
        case PCI_REG_CACHE_LINE:
            // The timer is the second byte of this register, and its low four bits are fixed at
            // zero: a write of 0x4708 leaves 0x40. The cache line size in the first byte doesn't
            // change.
            header.latencyTimer = static_cast<uint8_t>(value >> 8 & 0xF0);
            return;
        case PCI_REG_BAR0:
            header.bars[BAR_PORTS] = (value & -uint32_t{SVGA_PORTS}) | kPCIBarIO;
            return PlacePorts();
        case PCI_REG_BAR1:
            return WriteMemoryBar(BAR_FRAME_BUFFER, pci->frameBufferSize, value);
        case PCI_REG_BAR2:
            return WriteMemoryBar(BAR_FIFO, pci->fifoSize, value);
        case PCI_REG_ROM:
            // Without a ROM the register stays as it is. With one of 0x8000 bytes the mask is
            // 0xFFFF8000 plus the enable bit.
            if (const auto size = static_cast<uint32_t>(OPROM_GetSize(pci->rom.get()))) {
                header.romBase = value & (-size | kPCIROMEnable);
                OPROM_UpdateMapping(pci->rom.get(), header.command, header.romBase);
            }
            return;
        case PCI_REG_INTERRUPT:
            if (header.interruptPin != 0) {
                // The cast keeps the line, which is the lowest byte; the pin above it can't be
                // written.
                header.interruptLine = static_cast<uint8_t>(value);
            }
            return;
    }
}

void SVGAPci_ConfigAccess(uint32_t address, PCIConfigFlags flags, uint32_t* value, void*) {
    svgaUser.shared->activity = 1;
    const uint32_t offset = PCI_DwordOffset(address);
    // Tested before the direction of the access, since this capability handles its own reads and
    // writes. It takes the number of a word: offset 0x48 is word 1.
    if (offset >= kResetCap && offset < kResetCap + sizeof pci->resetCap) {
        PCI_AFCapConfigAccess(&pci->resetCap, svgaUser.device, (offset - kResetCap) / 4, flags,
                              value);
    } else if (PCI_IsWrite(flags)) {
        WriteConfig(offset, *value);
    } else {
        *value = offset == kInterruptCap ? pci->interruptCap : PCI_ReadImage(pci->header, offset);
    }
}

void BuildConfigSpace() {
    const SVGAShared& svga = *svgaUser.shared;
    PCIConfigHeader& header = pci->header;
    const bool vgaOnly = svga.vgaOnly != 0;
    // The assignment zeroes what isn't named, the command register and the BARs among them, so
    // nothing is decoded until the guest asks for it.
    header = {.vendorId = kPCIVendorSystem,
              .deviceId = vgaOnly ? kDeviceIdVGAOnly : kDeviceId,
              .status = kPCIStatusFastBackToBack | kPCIStatusDevselMedium,
              .classRevision = kClassVGA << 8,
              .cacheLineSize = kCacheLineSize,
              .latencyTimer = kLatencyTimer,
              .interruptLine = 0xFF};
    header.bars[BAR_PORTS] = kPCIBarIO;
    if (HWVersionQEV_ConfigGetBool("svga.fbPrefetchable") && !vgaOnly) {
        header.bars[BAR_FRAME_BUFFER] = kPCIBarPrefetchable;
    }
    if (HWVersionQEV_ConfigGetBool("qev.alwaysUseSubsysID")) {
        header.subsystemVendorId = header.vendorId;
        header.subsystemId = header.deviceId;
    }
    const bool hasReset = HWVersionQEV_ConfigGetBool("svga.supportsFLR");
    // The list of capabilities is built from its end: this one becomes the head first, and the
    // interrupt's, if there is one, then takes its place and links to it.
    if (hasReset) {
        PCI_AFCapInit(&pci->resetCap);
        header.capabilities = kResetCap;
    }
    if (svga.Has(SVGA_CAP_IRQ)) {
        header.interruptPin = 1;
        header.capabilities = kInterruptCap;
        // The second byte is the link to the next capability: with a reset capability at 0x44 the
        // header 0x00040009 becomes 0x00044409. A link of 0 ends the list.
        pci->interruptCap = kInterruptCapHeader | (hasReset ? kResetCap << 8 : 0);
    }
    if (header.capabilities != 0) {
        header.status |= kPCIStatusCapabilities;
    }
}

}  // namespace

// ---- Power -------------------------------------------------------------------------------------

void SVGAPci_Create() {
    pci = std::make_unique<Function>();
    if (Checkpoint_IsRestoring()) {
        pci->frameBufferSize = kOldFrameBuffer;  // until the saved size is read
    }
    BuildConfigSpace();
    RegisterBIOSPorts();
    pci->function =
        PCI_RegisterFunctionAtSlot(PCI_GetRootBus(), kDevice, SVGAPci_ConfigAccess, nullptr,
                                   svgaUser.device, PCIHandle::Dynamic(&svgaUser.requester));
    VERIFY(pci->function != nullptr);
    SVGAShared* const svga = svgaUser.shared;
    // The route belongs to the registered function, so this can't be done any earlier.
    svga->irqLine = svga->Has(SVGA_CAP_IRQ) ? PCI_GetIntxRoute(pci->function) : kIntrNoLine;
    Intr_InitLine(&svga->irqLevel);
    pci->rom = OPROM_Create(ConfigDB_GetBool(false, "svga.noOprom") ? 0 : kROMSize, "VBIOS",
                            "vbios", OvhdUser_VBIOS);
}

void SVGAPci_LatePowerOn() {
    // BARs only grow here, and to a power of two: a size of 0x1000000 with 0x1800000 bytes of
    // memory becomes 0x2000000, while 0x8000000 would stay.
    const auto fit = [](uint32_t size, uint32_t bytes) {
        return std::bit_ceil(std::max(size, bytes));
    };
    const SVGAShared& svga = *svgaUser.shared;
    pci->frameBufferSize = fit(pci->frameBufferSize, svga.Get(SVGA_REG_VRAM_SIZE));
    pci->fifoSize = fit(pci->fifoSize, svga.Get(SVGA_REG_MEM_SIZE));
    VERIFY(pci->frameBufferSize <= kMaxFrameBuffer && pci->fifoSize <= kMaxFifo);
    Log("SVGA-PCI: BAR gfbSize=%d, fifoSize=%d\n", pci->frameBufferSize, pci->fifoSize);
    PlaceAll();
}

uint32_t SVGAPci_GetFrameBufferWindow() { return pci->frameBufferSize; }

void SVGAPci_Free() {
    // Power-on may have ended before SVGAPci_Create, or this may be a second call.
    if (pci == nullptr) {
        return;
    }
    // Comes before the reset of `pci`, which holds the port's owner.
    PlaceLegacyPort(false);
    PCI_UnregisterFunctionAndSlot(pci->function);
    pci.reset();
}

void SVGAPci_Reset() {
    PCIConfigHeader& header = pci->header;
    header.command = 0;
    header.latencyTimer = kLatencyTimer;
    for (const Bar bar : {BAR_PORTS, BAR_FRAME_BUFFER, BAR_FIFO}) {
        // Clears the address and keeps the type bits, which BuildConfigSpace has set once for the
        // whole run.
        header.bars[bar] &= 0xF;
    }
    header.romBase = 0;
    PlaceAll();
}

// ---- Checkpoint --------------------------------------------------------------------------------

bool SVGAPci_Checkpoint(CheckpointState* state) {
    PCIConfigHeader& header = pci->header;
    Checkpoint_Uint16(state, "svgaCmd", &header.command);
    Checkpoint_Uint8(state, "svgaLatencyTimer", &header.latencyTimer);
    Checkpoint_Uint32(state, "svgaBase10", &header.bars[BAR_PORTS]);
    Checkpoint_Uint32(state, "svgaBase14", &header.bars[BAR_FRAME_BUFFER]);
    Checkpoint_Uint32(state, "svgaBase18", &header.bars[BAR_FIFO]);
    Checkpoint_Uint8(state, "svgaIntrLine", &header.interruptLine);
    Checkpoint_Uint32(state, "svgaPCIFBSize", &pci->frameBufferSize);
    Checkpoint_Uint32(state, "svgaPCIAccelSize", &pci->fifoSize);
    // The sizes may have come from a file. The address masks need powers of two, so 0 and
    // 0x1800000 are refused, as is anything above the limits.
    if (!std::has_single_bit(pci->frameBufferSize) || pci->frameBufferSize > kMaxFrameBuffer ||
        !std::has_single_bit(pci->fifoSize) || pci->fifoSize > kMaxFifo ||
        !OPROM_Checkpoint(state, pci->rom.get(), -1, header.command, &header.romBase,
                          "svgaRomBaseAddr")) {
        return false;
    }
    header.command &= kWritableCommand;
    // Nothing has been placed yet: SVGAPci_Restored does that from the values read here.
    return true;
}

void SVGAPci_Restored() { PlaceAll(); }
