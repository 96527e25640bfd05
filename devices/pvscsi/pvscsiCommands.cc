// The commands of a PVSCSI adapter other than those for its rings.
#include <memory>

#include "devices/pvscsi/pvscsiInt.h"
#include "devices/scsi/hbaCommon.h"
#include "devices/scsi/hbaHosted.h"
#include "devices/scsi/scsiDevice.h"
#include "lib/log/guestLog.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/poll/poll.h"
#include "lib/string/str.h"
#include "lib/unicode/unicode.h"
#include "qev/main/vm.h"
#include "vmcore/memory/physMem.h"

namespace {

// ---- Pages -------------------------------------------------------------------------------------

template <typename Page>
constexpr PVSCSIPageHeader Header(uint32_t page, SCSIHostStatus status = SCSI_HOST_OK) {
    // The length is in words of 4 bytes and counts the header as part of the page.
    return {.page = page, .dwords = sizeof(Page) / 4, .hostStatus = status};
}

// What a field can't hold is left out; a guest sees half of what would fit.
template <size_t size>
bool SetText(char16_t (&field)[size], const std::string& text) {
    // Only text that can't be converted makes the page fail. Text that is too long is cut and
    // logged, and still counts as a success.
    if (!Unicode_CanConvertTo(text, UnicodeEncoding::Utf16le)) {
        return false;
    }
    size_t copied;
    if (!Unicode_CopyBytes(field, text, sizeof field / 2, &copied, UnicodeEncoding::Utf16le)) {
        GUEST_LOG("PVSCSI: UTF16le for '%s' is truncated to %ld bytes.\n", text.c_str(), copied);
    }
    return true;
}

uint64_t AddressOfPhy(const PVSCSIAdapter& adapter, uint32_t phy) {
    // Phys follow the adapter's own address: phy 0 has sasWWID + 1 and phy 3 has sasWWID + 4, so
    // none shares it.
    return adapter.sasWWID + phy + 1;
}

// 0 without a target.
uint64_t AddressOfTarget(const PVSCSIAdapter& adapter, uint32_t target) {
    // The disk's own WWN wins. Otherwise the address is made up, 2^32 above that of the phy with
    // the same number: for target 3 it is sasWWID + 0x100000004, which no phy has.
    const SCSIDevice* const device = SCSI_GetDevice(adapter.bus, target);
    return device == nullptr
               ? 0
               : Disk_GetWWN(device->name).value_or(adapter.sasWWID + target + 0x100000001);
}

void FillControllerPage(const PVSCSIAdapter& adapter, PVSCSIControllerPage* page) {
    // Stands unless all five texts can be set; the first that fails ends the chain, and the
    // success header below is then never written.
    page->header.hostStatus = SCSI_HOST_SOFTWARE_ERROR;
    page->wwn = adapter.sasWWID;
    if (SetText(page->manufacturer, "Zorvan, Inc.") &&
        SetText(page->serialNumber, Str_AsprintfOrPanic("PVSCSISN-%lu", adapter.sasWWID)) &&
        SetText(page->romVersion, adapter.romVersion) &&
        SetText(page->hardwareVersion,
                Str_AsprintfOrPanic("PVSCSIHW-%u", adapter.shared->revision)) &&
        SetText(page->firmwareVersion, adapter.firmwareVersion)) {
        page->header = Header<PVSCSIControllerPage>(PVSCSI_PAGE_CONTROLLER);
        page->numPhys = adapter.maxTargets;
        // Holds because AddressOfPhy just adds the phy's number.
        page->consecutivePhyWWNs = 1;
    }
}

// A phy beyond the last leaves the header that the caller put there, which says that the parameter
// was invalid. With 16 targets phy 15 is answered and phy 16 isn't.
void FillPhyPage(const PVSCSIAdapter& adapter, uint32_t phy, PVSCSIPhyPage* page) {
    page->address = AddressOfPhy(adapter, phy);
    if (phy < adapter.maxTargets) {
        page->attachedAddress = AddressOfTarget(adapter, phy);
        page->isAttached = page->attachedAddress != 0;
        page->header = Header<PVSCSIPhyPage>(PVSCSI_PAGE_PHY);
    }
}

void FillDevicePage(const PVSCSIAdapter& adapter, uint32_t target, PVSCSIDevicePage* page) {
    // The number comes from the guest, so its range is checked before the bus is asked. A number
    // out of range and an empty target look the same to the guest: a selection timeout.
    const uint64_t address = target < adapter.maxTargets ? AddressOfTarget(adapter, target) : 0;
    if (address == 0) {
        page->header.hostStatus = SCSI_HOST_SELECTION_TIMEOUT;
        return;
    }
    *page = {.header = Header<PVSCSIDevicePage>(PVSCSI_PAGE_DEVICE),
             .address = address,
             .phyAddress = AddressOfPhy(adapter, target),
             .target = target,
             .phy = static_cast<uint8_t>(target)};
}

// ---- Unplugging --------------------------------------------------------------------------------

struct Unplug {
    uint32_t adapter;
    uint32_t target;
    uint64_t answer;
};

// Writes the outcome to the address that the guest gave. Without bus mastering the adapter may not
// write to memory, so the guest gets no answer and only the log tells.
void PostUnplugStatus(PVSCSIAdapter* adapter, uint64_t address, uint32_t hostStatus) {
    if (adapter->shared->busMaster == 0) {
        GUEST_LOG("PVSCSI: failed to post device unplug status: busmastering disabled\n");
    } else if (!Hba_PhysMemWrite(address, &hostStatus, sizeof hostStatus,
                                 adapter->shared->requester)) {
        GUEST_LOG("PVSCSI: device unplug: failed to post btstat=0x%x at pa=0x%lx\n", hostStatus,
                  address);
    }
}

void UnplugDone(void* data, int status, const MsgList&) {
    // Owns the record from here on, so it is freed even if the adapter no longer exists.
    const std::unique_ptr<Unplug> unplug(static_cast<Unplug*>(data));
    Log("PVSCSI: Device unplug done: VmdbRet=%d btstatAddr=0x%lx\n", status, unplug->answer);
    // The adapter may have been removed while the disk was being unplugged; there is nobody to
    // answer then.
    if (HBACommon_IsAdapterPresent(StorageKind::SCSI, unplug->adapter)) {
        auto* const adapter = static_cast<PVSCSIAdapter*>(HBACommon_GetAdapter(unplug->adapter));
        const HBALockScope scope(adapter->lock);
        PostUnplugStatus(adapter, unplug->answer,
                         status < HOTPLUG_DONE ? SCSI_HOST_SOFTWARE_ERROR : SCSI_HOST_OK);
    }
}

// From the poll loop, since hot plug belongs to the main thread.
void StartUnplug(void* data) {
    // Not freed here: the pointer travels on to UnplugDone, which frees it.
    auto* const unplug = static_cast<Unplug*>(data);
    const RecLockScope scope(VM_GetLock());
    Disk_HotRemoveByName(StorageKind::SCSI, unplug->adapter, unplug->target, UnplugDone, unplug);
}

}  // namespace

// Runs one request outside the rings. The descriptor is copied from guest memory once, so later
// changes by the guest don't matter. An address out of range is answered with a completion, like
// other failures, and not through the status register.
void PVSCSIIssue(PVSCSIAdapter* adapter, const PVSCSIIssueArguments& arguments) {
    PVSCSIRequestDescriptor descriptor;
    if (!PhysMem_IsValidRange(arguments.descriptor, sizeof descriptor)) {
        GUEST_LOG("PVSCSI: Failed to issue sync cmd w/ reqAddr=0x%lx\n", arguments.descriptor);
        return PVSCSIPostDirectly(adapter, arguments.completion,
                                  {.hostStatus = SCSI_HOST_INVALID_PARAMETER});
    }
    Hba_PhysMemRead(arguments.descriptor, &descriptor, sizeof descriptor,
                    adapter->shared->requester);
    PVSCSISubmit(adapter, descriptor, arguments.completion);
    // Makes the command synchronous: it has left the device before the guest's register access
    // ends.
    SCSI_FlushDevice(adapter->bus, descriptor.target);
}

void PVSCSIAbort(PVSCSIAdapter* adapter, const PVSCSIAbortArguments& arguments) {
    // Not finding the command is no error, as it may have completed before the guest's abort
    // arrived. It is only logged, and the status register isn't touched.
    if (!SCSI_AbortCommand(adapter->bus, arguments.context)) {
        GUEST_LOG("PVSCSI: scsi%u:%u: cmd 0x%lx not found.\n", adapter->index, arguments.target,
                  arguments.context);
    }
    PVSCSILogRings(*adapter);
}

// Answers a question about the controller, a phy or a device by writing a page to the guest. The
// answer starts out as a refusal, which the fill functions replace if they can, so a wrong address
// type or number needs no code of its own.
void PVSCSIGetPage(PVSCSIAdapter* adapter, const PVSCSIPageArguments& arguments) {
    if (adapter->shared->busMaster == 0) {
        GUEST_LOG("PVSCSI: failed to process config page: busmastering not enabled\n");
        return;
    }
    // The upper half tells what kind of address it is and the lower half which one:
    // 0x0000000200000005 is number 5 of kind 2.
    const auto type = static_cast<uint32_t>(arguments.address >> 32);
    const auto place = static_cast<uint32_t>(arguments.address);
    union {
        PVSCSIPageHeader header;
        PVSCSIControllerPage controller;
        PVSCSIPhyPage phy;
        PVSCSIDevicePage device;
    } answer = {};
    // An unknown page gets just the header, with the refusal in it. A known one is written at full
    // size even if refused.
    size_t size = sizeof answer.header;
    answer.controller = {.header =
                             Header<PVSCSIPageHeader>(arguments.page, SCSI_HOST_INVALID_PARAMETER)};
    switch (arguments.page) {
        case PVSCSI_PAGE_CONTROLLER:
            size = sizeof answer.controller;
            if (type == PVSCSI_ADDRESS_CONTROLLER) {
                FillControllerPage(*adapter, &answer.controller);
            }
            break;
        case PVSCSI_PAGE_PHY:
            size = sizeof answer.phy;
            if (type == PVSCSI_ADDRESS_PHY) {
                FillPhyPage(*adapter, place, &answer.phy);
            }
            break;
        case PVSCSI_PAGE_DEVICE:
            size = sizeof answer.device;
            // A phy serves as well as a target, since target n is attached to phy n.
            if (type == PVSCSI_ADDRESS_TARGET || type == PVSCSI_ADDRESS_PHY) {
                // A target's address has the bus above it, and only bus 0 exists.
                FillDevicePage(*adapter, place, &answer.device);
            }
            break;
    }
    if (!Hba_PhysMemWrite(arguments.answer, &answer, size, adapter->shared->requester)) {
        GUEST_LOG("PVSCSI: PhysMemCopyToMemory for 0x%lx failed.\n", arguments.answer);
    }
}

// Checks the bus, the LUN and the target, in that order. A request that fails is answered at once
// with a selection timeout; one that passes is answered later, by UnplugDone.
void PVSCSIUnplug(PVSCSIAdapter* adapter, const PVSCSIUnplugArguments& arguments) {
    const uint8_t* const lun = arguments.lun;
    GUEST_LOG("PVSCSI: scsi%u: UNPLUG request: bus=%u target=%u lun=%u btstatAddr=0x%lx\n",
              adapter->index, arguments.bus, arguments.target, lun[1], arguments.answer);
    if (arguments.bus != 0) {
        GUEST_LOG("PVSCSI: invalid bus: %u\n", arguments.bus);
    } else if (LoadLittleEndian<uint64_t>(lun) != 0) {
        GUEST_LOG("PVSCSI: invalid lun: %x-%x-%x-%x-%x-%x-%x-%x\n", lun[0], lun[1], lun[2], lun[3],
                  lun[4], lun[5], lun[6], lun[7]);
    } else if (SCSI_GetDevice(adapter->bus, arguments.target) != nullptr) {
        // The delay is 0 and the callback isn't periodic, so StartUnplug runs once, as soon as the
        // poll loop gets to it. The record passes to it and then to UnplugDone.
        Poll_CallbackRTime(StartUnplug,
                           new Unplug{adapter->number, arguments.target, arguments.answer}, 0,
                           false, nullptr);
        return;
    }
    PostUnplugStatus(adapter, arguments.answer, SCSI_HOST_SELECTION_TIMEOUT);
}
