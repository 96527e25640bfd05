// The road of a command: entry checks, scheduling, completion; then buses and sense data.
#include "devices/scsi/scsi.h"

#include <algorithm>
#include <bitset>
#include <cstring>
#include <utility>

#include "devices/scsi/hbaHosted.h"
#include "devices/scsi/scsiDevice.h"
#include "lib/log/guestLog.h"
#include "lib/misc/encoding/bigEndian.h"
#include "lib/misc/memUtil.h"
#include "lib/panic/panic.h"
#include "lib/scsiCdb/scsiCdb.h"
#include "qev/main/device/led.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/time/vmTime.h"
#include "vmcore/time/vtDelay.h"

namespace {

constexpr uint32_t kSenseLength = 64;  // as handed to controllers

std::bitset<kStorageAdapters> busesInUse;  // main thread

// ---- Completion --------------------------------------------------------------------------------

void FailOnTheWay(HBAAdapter* adapter, SCSICommand* command, SCSIHostStatus status) {
    command->btstat = status;
    command->sdstat = SCSI_STATUS_GOOD;
    adapter->CompleteWithError(command);
}

// Some guests break when a command is over before they have noted that they issued it.
void SCSICompleteWhenDue(SCSICommand* command) {
    SCSIDevice* const device = command->device;
    VERIFY(command->vtFinish >= 0);
    const int64_t remainingUs = command->vtFinish - VmTime_ReadVirtualTime();
    if (remainingUs <= 0) {
        device->Adapter()->Complete(command);
        return;
    }
    if (device->delayed.size() <= command->vcpuid) {
        device->delayed.resize(command->vcpuid + 1);
    }
    SCSICommandQueue& queue = device->delayed[command->vcpuid];
    if (queue.IsEmpty() && !PowerCycle_HasStopped()) {
        VTDelay_Add(SCSIPostDelayedCmds, command,
                    static_cast<uint32_t>(std::min<int64_t>(remainingUs, UINT32_MAX)),
                    static_cast<int>(command->vcpuid), device->Adapter()->lock, VTDelayNotify::No);
    }
    queue.Append(command);
}

// ---- Scheduling --------------------------------------------------------------------------------

bool Conflict(const SCSICommand& a, const SCSICommand& b) {
    const auto transfers = [](uint8_t opcode) {
        return SCSICdb_IsRead(opcode) || SCSICdb_IsWrite(opcode);
    };
    if (!transfers(a.Opcode()) || !transfers(b.Opcode()) || (a.iov.read && b.iov.read)) {
        return false;
    }
    const bool aFirst = a.iov.startSector <= b.iov.startSector;
    const IOVector& first = aFirst ? a.iov : b.iov;
    const IOVector& second = aFirst ? b.iov : a.iov;
    return second.numSectors != 0 && second.startSector - first.startSector < first.numSectors;
}

// Checksums of sectors mean something only when overlapping transfers don't run together.
void OrderIfConflicting(const SCSIDevice& device, SCSICommand* command) {
    for (const SCSICommand* other = device.active.First(); other != nullptr; other = other->next) {
        if (other->tag != SCSI_TAG_ORDERED && Conflict(*command, *other)) {
            command->savedTag = std::exchange(command->tag, SCSI_TAG_ORDERED);
            return;
        }
    }
}

bool SCSIDeviceCanSchedule(const SCSIDevice& device, SCSICommand* command) {
    if (device.trackSectorChecksums && command->tag != SCSI_TAG_ORDERED) {
        OrderIfConflicting(device, command);
    }
    const bool isNext = device.waiting.IsEmpty() || device.waiting.First() == command;
    return isNext && !device.orderedActive &&
           (command->tag != SCSI_TAG_ORDERED || device.active.IsEmpty());
}

void Activate(SCSIDevice* device, SCSICommand* command) {
    device->orderedActive = command->tag == SCSI_TAG_ORDERED;
    if (command->tag == SCSI_TAG_HEAD_OF_QUEUE) {
        GUEST_WARNING("%s: Scheduling opcode %#x, with tag: %#x\n", device->name.c_str(),
                      command->Opcode(), command->tag);
    }
    device->CommandScheduled(*command);
    device->active.Append(command);
    SCSIDevice_Start(device, command);
}

// ---- Entry checks: false with the sense set ----------------------------------------------------

bool CheckCdbLength(const SCSIDevice& device, SCSICommand* command) {
    const char* const name = device.name.c_str();
    const uint8_t opcode = command->Opcode();
    const uint32_t length = command->cdbLen;
    const size_t expected = SCSICdb_GetGroupLength(opcode);
    if (expected == kSCSICdbReservedGroup) {
        GUEST_LOG("SCSI (%s): Operation rejected: reserved opcode %#x, cdbLen %u\n", name, opcode,
                  length);
        SCSI_SetSense(command, kSenseInvalidOpcode);
        return false;
    }
    if (expected == kSCSICdbVendorGroup) {
        if (length == 6 || length == 10 || length == 12 || length == 16) {
            return true;
        }
        GUEST_LOG("SCSI (%s): Vendor-specific operation %#x, CDB length %u -- rejected\n", name,
                  opcode, length);
        SCSI_SetSense(command, kSenseCommandPhaseError);
        return false;
    }
    if (length < expected) {
        GUEST_LOG("SCSI (%s): Unexpected cdbLen %u for operation %s; expecting %zu -- rejected\n",
                  name, length, device.OpcodeName(opcode), expected);
        SCSI_SetSense(command, kSenseCommandPhaseError);
        return false;
    }
    if (length > expected) {
        GUEST_LOG(
            "SCSI (%s): Unexpected cdbLen %u for operation %s; expecting %zu -- truncated (ok)\n",
            name, length, device.OpcodeName(opcode), expected);
        command->cdbLen = static_cast<uint32_t>(expected);
    }
    return true;
}

void SCSINoLun(const SCSIDevice& device, SCSICommand* command) {
    GUEST_LOG("SCSI: %s (0x%02x) for LUN.\n", device.OpcodeName(command->Opcode()),
              command->Opcode());
    SCSI_SetSense(command, kSenseLunNotSupported);
}

bool CheckCommand(const SCSIDevice& device, SCSICommand* command) {
    const char* const name = device.name.c_str();
    const uint8_t opcode = command->Opcode();
    if (!CheckCdbLength(device, command)) {
        return false;
    }
    if (!device.HasLun(command->lun) && opcode != SCSI_INQUIRY && opcode != SCSI_REQUEST_SENSE) {
        SCSINoLun(device, command);
        return false;
    }
    if (command->cdbLen >= kSCSIMaxCdbLength && !device.accepts16ByteCdbs) {
        GUEST_LOG("SCSI (%s): SCSI-3 %u-byte CDB format not supported (LUN %d).\n", name,
                  command->cdbLen, command->lun);
        SCSI_SetSense(command, kSenseInvalidOpcode);
        return false;
    }
    uint16_t field = 0;
    if (device.CheckCdb(*command, &field)) {
        return true;
    }
    if (field == 0) {
        GUEST_LOG("SCSI %s: Unsupported command %s issued. --ok\n", name,
                  device.OpcodeName(opcode));
        SCSI_SetSense(command, kSenseInvalidOpcode);
    } else {
        GUEST_LOG("SCSI %s: Invalid CDB[%u] = %#x for command %s issued.\n", name, field,
                  command->cdb[field], device.OpcodeName(opcode));
        SCSI_SetSenseInvalidField(command, field);
    }
    return false;
}

// Keeps a target, which may be null, through calls that give the locks up: see SCSI_RemoveDevice.
class TargetHold {
  public:
    explicit TargetHold(SCSIDevice* device) : device_(device) {
        if (device_ != nullptr) {
            device_->holds++;
        }
    }
    ~TargetHold() {
        if (device_ != nullptr) {
            device_->holds--;
        }
    }
    TargetHold(const TargetHold&) = delete;
    TargetHold& operator=(const TargetHold&) = delete;

  private:
    SCSIDevice* const device_;
};

// By index, since targets may come and go meanwhile.
template <typename Function>
bool AllDevices(const SCSIBus* bus, Function function) {
    for (uint32_t id = 0; id < bus->targets.size(); id++) {
        SCSIDevice* const device = bus->targets[id].get();
        const TargetHold hold(device);
        if (device != nullptr && !function(device)) {
            return false;
        }
    }
    return true;
}

}  // namespace

// ---- Commands ----------------------------------------------------------------------------------

void SCSICommandQueue::Append(SCSICommand* command) {
    command->previous = last_;
    command->next = nullptr;
    (last_ == nullptr ? first_ : last_->next) = command;
    last_ = command;
}

void SCSICommandQueue::Remove(SCSICommand* command) {
    VERIFY(!IsEmpty());
    (command->previous == nullptr ? first_ : command->previous->next) = command->next;
    (command->next == nullptr ? last_ : command->next->previous) = command->previous;
    command->previous = command->next = nullptr;
}

SCSICommand* SCSICommandQueue::TakeFirst() {
    SCSICommand* const command = first_;
    if (command != nullptr) {
        Remove(command);
    }
    return command;
}

void SCSI_SubmitCommand(SCSIBus* bus, SCSICommand* command, uint32_t target) {
    HBAAdapter* const adapter = bus->adapter;
    SCSIDevice* const device = SCSI_GetDevice(bus, target);
    if (device == nullptr) {
        FailOnTheWay(adapter, command,
                     target < bus->targets.size() ? SCSI_HOST_SELECTION_TIMEOUT
                                                  : SCSI_HOST_INVALID_PARAMETER);
        return;
    }
    command->device = device;
    command->seqNumber = bus->seqNumber++;
    if (!CheckCommand(*device, command)) {
        adapter->CompleteWithError(command);
        return;
    }
    if (!HBAHosted_PreIo(command)) {
        GUEST_LOG("SCSI %s: HBAHosted_PreIo failed for command %s\n", device->name.c_str(),
                  device->OpcodeName(command->Opcode()));
        HBAHosted_ReleaseBuffers(command);
        command->iov.numBytes = 0;
        FailOnTheWay(adapter, command, SCSI_HOST_INVALID_PARAMETER);
        return;
    }
    command->vcpuid = static_cast<uint32_t>(std::max(QEV_GetCurrentVCPU(), 0));
    // IDE paces its commands by itself.
    command->vtFinish = VmTime_ReadVirtualTime() +
                        (adapter->kind == StorageKind::IDE ? 0 : device->minVirtualTimeUs);
    command->rtStart = PTSC_Get();
    if (SCSIDeviceCanSchedule(*device, command)) {
        Activate(device, command);
    } else {
        device->waiting.Append(command);
    }
}

void SCSIDeviceRunWaiting(SCSIDevice* device) {
    while (PowerCycle_HasStopped() && !device->waiting.IsEmpty()) {
        SCSI_DropCommand(device->waiting.TakeFirst());
    }
    while (!device->waiting.IsEmpty() && SCSIDeviceCanSchedule(*device, device->waiting.First())) {
        device->drainDepth++;
        Activate(device, device->waiting.TakeFirst());
        device->drainDepth--;
    }
}

void SCSI_CommandDone(SCSIDevice* device, SCSICommand* command) {
    VERIFY(command->device == device);
    const uint64_t ticks = PTSC_Get() - command->rtStart;
    if (ticks > ptscInfo.hz) {
        Log("%s: Command %s took %5.3f seconds (ok)\n", device->name.c_str(),
            device->OpcodeName(command->Opcode()),
            static_cast<double>(ticks) / static_cast<double>(ptscInfo.hz));
    }
    device->active.Remove(command);
    if (device->active.IsEmpty()) {
        device->orderedActive = false;
        if (device->led != nullptr) {
            LED_SetActive(device->led, false);
        }
    }
    if (command->savedTag != SCSI_TAG_NONE) {
        command->tag = std::exchange(command->savedTag, SCSI_TAG_NONE);
    }
    if (PowerCycle_HasStopped()) {
        SCSI_DropCommand(command);
        return;
    }
    HBAHosted_PostIo(command);
    if (command->Succeeded()) {
        SCSICompleteWhenDue(command);
    } else {
        device->Adapter()->CompleteWithError(command);
    }
    // Commands that finish while they start would otherwise nest as deep as the queue is long.
    if (device->drainDepth == 0) {
        SCSIDeviceRunWaiting(device);
    }
}

void SCSI_DropCommand(SCSICommand* command) {
    HBAHosted_ReleaseBuffers(command);
    command->device->Adapter()->Flushed(command);
}

void SCSIPostDelayedCmds(void* data, int) {
    auto* const first = static_cast<SCSICommand*>(data);
    VERIFY(first->device != nullptr);
    first->vtFinish = VmTime_ReadVirtualTime();
    SCSICommandQueue queue = std::exchange(first->device->delayed[first->vcpuid], {});
    while (SCSICommand* command = queue.TakeFirst()) {
        SCSICompleteWhenDue(command);
    }
}

bool SCSI_AbortCommand(SCSIBus* bus, uint64_t ccbAddr) {
    GUEST_LOG("SCSI (scsi%d): ABORT CMD %#lx\n", bus->adapter->index, ccbAddr);
    return !AllDevices(bus, [=](SCSIDevice* device) { return !device->Abort(ccbAddr); });
}

// ---- Adapters and buses ------------------------------------------------------------------------

HBAAdapter::HBAAdapter(std::string deviceName, const DeviceOps* deviceOps, StorageKind adapterKind,
                       uint32_t adapterNumber)
    : Device(std::move(deviceName), deviceOps),
      kind(adapterKind),
      number(adapterNumber),
      index(Disk_GetFirstAdapterIndex(adapterKind) + adapterNumber) {
    VERIFY(number < kStorageAdaptersPerKind);
}

HBAAdapter::~HBAAdapter() { BlockPool_Destroy(&commandPool); }

SCSIBus* SCSI_CreateBus(HBAAdapter* adapter) {
    VERIFY(adapter->lock != nullptr && !busesInUse.test(adapter->index));
    busesInUse.set(adapter->index);
    auto* const bus = new SCSIBus{.adapter = adapter};
    bus->targets.resize(
        static_cast<size_t>(Disk_GetMaxTargetsOnAdapter(static_cast<int>(adapter->index))));
    return bus;
}

void SCSI_DestroyBus(SCSIBus* bus) {
    SCSI_FlushBus(bus, SCSIReset::Yes);
    busesInUse.reset(bus->adapter->index);
    delete bus;
}

SCSIDevice* SCSI_GetDevice(const SCSIBus* bus, uint32_t target) {
    return target < bus->targets.size() ? bus->targets[target].get() : nullptr;
}

void SCSI_SetDevice(SCSIBus* bus, uint32_t target, std::unique_ptr<SCSIDevice> device) {
    VERIFY(target < bus->targets.size() && bus->targets[target] == nullptr);
    bus->targets[target] = std::move(device);
}

void SCSI_RemoveDevice(SCSIBus* bus, uint32_t target) {
    // Off the bus first, so that no command arrives while the flush has given the lock up.
    const std::unique_ptr<SCSIDevice> device = std::move(bus->targets.at(target));
    if (device == nullptr) {
        return;
    }
    device->Flush(SCSIReset::No);
    while (device->holds != 0) {  // by virtual CPUs that flush it, too
        constexpr uint64_t kPollUs = 200;
        const DiskLockPause adapterLockPause(bus->adapter->lock);
        const DiskLockPause vmLockPause(VM_GetLock());
        Util_SleepUsec(kPollUs);
    }
}

SCSIGeometry SCSI_GetDeviceGeometry(const SCSIBus* bus, uint32_t target) {
    const SCSIDevice* const device = SCSI_GetDevice(bus, target);
    return device == nullptr ? SCSIGeometry{} : device->Geometry();
}

const char* SCSI_GetOpcodeName(const SCSIBus* bus, uint32_t target, uint8_t opcode) {
    const SCSIDevice* const device = SCSI_GetDevice(bus, target);
    return device == nullptr ? "NODEV-CMD" : device->OpcodeName(opcode);
}

void SCSI_FlushDevice(SCSIBus* bus, uint32_t target) {
    if (SCSIDevice* const device = SCSI_GetDevice(bus, target)) {
        const TargetHold hold(device);
        device->Flush(SCSIReset::No);
    }
}

void SCSI_FlushBus(SCSIBus* bus, SCSIReset reset) {
    AllDevices(bus, [=](SCSIDevice* device) {
        device->Flush(reset);
        return true;
    });
}

void SCSI_ResetDevice(SCSIBus* bus, uint32_t target, SCSILogReset log) {
    if (log == SCSILogReset::Yes) {
        GUEST_LOG("SCSI%d: RESET DEVICE %d\n", bus->adapter->index, target);
    }
    if (SCSIDevice* const device = SCSI_GetDevice(bus, target)) {
        const TargetHold hold(device);
        device->Reset();
    }
}

void SCSI_ResetBus(SCSIBus* bus) {
    SCSI_FlushBus(bus, SCSIReset::Yes);
    GUEST_LOG("SCSI%d: RESET BUS\n", bus->adapter->index);
    for (uint32_t target = 0; target < bus->targets.size(); target++) {
        SCSI_ResetDevice(bus, target, SCSILogReset::No);
    }
}

bool SCSI_Quiesce(SCSIBus* bus, CheckpointMode mode) {
    if (!AllDevices(bus, [=](SCSIDevice* device) { return device->Quiesce(mode); })) {
        return false;
    }
    if (mode == CHECKPOINT_MODE_STUNNING) {
        bus->adapter->Quiesce();
    }
    return true;
}

bool SCSI_QuiesceForCheckpoint(SCSIBus* bus) { return SCSI_Quiesce(bus, Checkpoint_GetMode()); }

bool SCSI_Checkpoint(SCSIBus* bus, CheckpointState* state) {
    if (Checkpoint_GetMode() == CHECKPOINT_MODE_SAVING) {
        bool quiesceMode = false;  // for older versions, which read it
        Checkpoint_Bool(state, "scsiQuiesceMode", &quiesceMode);
    }
    Checkpoint_Uint32(state, "scsiSeqNumber", &bus->seqNumber);
    return AllDevices(bus, [=](SCSIDevice* device) { return device->Checkpoint(state); });
}

bool SCSI_IsBusy(const SCSIBus* bus) {
    return !AllDevices(bus, [](const SCSIDevice* device) { return !device->IsBusy(); });
}

// ---- Results -----------------------------------------------------------------------------------

void SCSI_SetGood(SCSICommand* command) {
    command->btstat = SCSI_HOST_OK;
    command->sdstat = SCSI_STATUS_GOOD;
}

void SCSI_SetSense(SCSICommand* command, SCSISense sense) {
    memset(command->sense, 0, kSenseLength);
    std::ranges::copy(SCSICdb_EncodeSense(sense), command->sense);
    command->senseLen = kSenseLength;
    command->btstat = SCSI_HOST_OK;
    command->sdstat = SCSI_STATUS_CHECK_CONDITION;
}

void SCSI_SetSenseInvalidField(SCSICommand* command, uint16_t cdbIndex) {
    constexpr uint8_t kKeySpecificValid = 0x80, kFieldInCdb = 0x40;
    SCSI_SetSense(command, kSenseInvalidFieldInCdb);
    command->sense[SCSI_SENSE_KEY_SPECIFIC] = kKeySpecificValid | kFieldInCdb;
    StoreBigEndian(&command->sense[SCSI_SENSE_KEY_SPECIFIC + 1], cdbIndex);
}

void SCSI_ReturnData(SCSICommand* command, std::span<const uint8_t> data, size_t allocationLength) {
    const size_t length = std::min({data.size(), allocationLength, size_t{command->residual}});
    IOV_ScatterFromBuffer(data.data(), length, command->dataEntries.Get());
    command->residual -= static_cast<uint32_t>(length);
    SCSI_SetGood(command);
}

void SCSI_FillInquiryIdentity(std::optional<std::string_view> product,
                              std::optional<std::string_view> vendor,
                              std::optional<std::string_view> revision, std::span<uint8_t> data) {
    const auto fill = [&](std::optional<std::string_view> text, size_t offset, size_t width) {
        for (size_t i = 0; text && i < width && offset + i < data.size(); i++) {
            data[offset + i] = i < text->size() ? (*text)[i] : ' ';
        }
    };
    fill(vendor, 8, 8);
    fill(product, 16, 16);
    fill(revision, 32, 4);
}
