// The life of PVSCSI adapters, their resets and checkpoints, and what their register halves ask
// for.
#include <algorithm>
#include <cstring>
#include <memory>

#include "devices/pvscsi/pvscsiInt.h"
#include "devices/scsi/hbaCommon.h"
#include "devices/scsi/hbaHosted.h"
#include "devices/scsi/scsiDevice.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/hwversionQEV.h"
#include "vmcore/channel.h"
#include "vmcore/loader/monitorModules.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/sharedCallbacks.h"
#include "vmcore/userCalls.h"

namespace {

// Each adapter's lock has a rank of its own: that of scsi3 is 621 + 3 = 624.
constexpr uint32_t kFirstLockRank = 621;
constexpr uint32_t kLatestRevision = 2;
constexpr uint32_t kFewestTargets = 16;

// ---- Requests ----------------------------------------------------------------------------------

// A copy, since the guest may write the next command's while this one has given the lock up.
template <typename Arguments>
Arguments ArgumentsOf(const PVSCSIShared& shared) {
    // Arguments larger than the register words would make the copy below read past them, so this
    // stops the build.
    static_assert(sizeof(Arguments) <= sizeof shared.arguments);
    Arguments arguments;
    memcpy(&arguments, shared.arguments, sizeof arguments);
    return arguments;
}

// Ends all commands and leaves the adapter without rings. The order matters: the request ring goes
// first, which makes TakesRequests() false, and the others go last, since completions need theirs
// during the flush. Interrupt bits are cleared after the flush, so that those set meanwhile go
// too.
void DropRings(PVSCSIAdapter* adapter) {
    // No request may be taken while the flush has given the lock up; completions still are posted.
    adapter->requests.numPages = 0;
    SCSI_FlushBus(adapter->bus, SCSIReset::Yes);
    adapter->shared->interruptStatus &= ~kPVSCSIInterrupts;
    adapter->shared->UpdateInterrupt();
    PVSCSIDropRings(adapter);
}

// A removed target leaves the bus before the guest is told, so a guest that looks at once on
// getting the message no longer finds it.
void ChangeTarget(PVSCSIAdapter* adapter, uint32_t target, bool removed) {
    if (removed) {
        HBACommon_RemoveTarget(adapter, target);
    }
    PVSCSIPostMessage(adapter, removed ? PVSCSI_TARGET_REMOVED : PVSCSI_TARGET_ADDED, target);
}

// Runs what the monitor's half can't do alone. The VM lock is held on entry, as registered with
// USER_CALL, and the adapter's lock is taken here, which gives the callees both. Results for the
// guest go into `commandStatus` or to an address that it named in the arguments.
void PVSCSIHandleMonitorRequest(UserCallBlock* block) {
    auto* const request = block->As<PVSCSIRequest>();
    auto* const adapter = static_cast<PVSCSIAdapter*>(
        HBACommon_GetAdapter(HBACommon_AdapterIndex(StorageKind::SCSI, request->adapter)));
    if (adapter == nullptr) {
        return;  // removed since the guest began its access
    }
    const HBALockScope scope(adapter->lock);
    PVSCSIShared* const shared = adapter->shared;
    switch (request->action) {
        case PVSCSI_RESET:
            return PVSCSIResetAdapter(adapter);
        case PVSCSI_ISSUE:
            return PVSCSIIssue(adapter, ArgumentsOf<PVSCSIIssueArguments>(*shared));
        case PVSCSI_SETUP_RINGS: {
            // Must come before DropRings, whose flush lets the guest write new arguments. The old
            // rings are gone even if the new ones are refused; the guest then has none and reads
            // kPVSCSIFailed.
            const auto arguments = ArgumentsOf<PVSCSIRingsArguments>(*shared);
            DropRings(adapter);
            shared->commandStatus = PVSCSISetupRings(adapter, arguments) ? 0 : kPVSCSIFailed;
            return;
        }
        case PVSCSI_SETUP_MESSAGE_RING:
            shared->commandStatus =
                PVSCSISetupMessageRing(adapter, ArgumentsOf<PVSCSIMessageRingArguments>(*shared))
                    ? 0
                    : kPVSCSIFailed;
            return;
        case PVSCSI_KICK:
            return PVSCSIServeRequests(adapter);
        case PVSCSI_RESET_BUS:
            return SCSI_ResetBus(adapter->bus);
        case PVSCSI_RESET_TARGET:
            return SCSI_ResetDevice(adapter->bus, shared->arguments[0], SCSILogReset::Yes);
        case PVSCSI_ABORT:
            return PVSCSIAbort(adapter, ArgumentsOf<PVSCSIAbortArguments>(*shared));
        case PVSCSI_GET_PAGE:
            return PVSCSIGetPage(adapter, ArgumentsOf<PVSCSIPageArguments>(*shared));
        case PVSCSI_ACCESS_MSIX:
            return PVSCSIPCIAccessMSIX(adapter, request);
        case PVSCSI_UNPLUG:
            return PVSCSIUnplug(adapter, ArgumentsOf<PVSCSIUnplugArguments>(*shared));
        // The target comes with the request itself and not from the argument words, which belong
        // to the guest's own command.
        case PVSCSI_TARGET_CHANGE:
            return ChangeTarget(adapter, request->change.target,
                                request->change.kind == HBA_HOTPLUG_REMOVE);
        case PVSCSI_GET_MAX_TARGETS:
            // The status register carries the answer itself here: the number of targets, or
            // kPVSCSIFailed where the virtual hardware doesn't support the question.
            shared->commandStatus = HWVersionQEV_ConfigGetBool("pvscsi.supportOver16Targets")
                                        ? adapter->maxTargets
                                        : kPVSCSIFailed;
            return;
    }
    // Each case returns, so only an action without a case gets here.
    NOT_REACHED();
}

// ---- Checkpoints -------------------------------------------------------------------------------
//
// Commands are finished when the machine stops, so there are none to save. Requests that the guest
// hasn't kicked the adapter for stay on their ring.

PVSCSIAdapter* AdapterOf(void* data) {
    return static_cast<PVSCSIAdapter*>(static_cast<Device*>(data));
}

void CheckpointVersion(CheckpointState* state, const char* item, std::string* version) {
    char text[32] = {};
    version->copy(text, sizeof text - 1);
    Checkpoint_Block(state, item, text, sizeof text);
    *version = std::string(text, strnlen(text, sizeof text - 1));
}

// Moves the registers in either direction and tells whether they can be true. The revision is
// given its default before the items are read, so that a checkpoint with that item overrides it.
bool CheckpointRegisters(CheckpointState* state, PVSCSIShared* shared) {
    if (Checkpoint_IsRestoring()) {
        shared->revision = 1;  // of adapters whose checkpoints don't name it
    }
    PVSCSICheckpointBits(state, "intrStatus", -1, &shared->interruptStatus);
    PVSCSICheckpointBits(state, "intrMask", -1, &shared->interruptMask);
    Checkpoint_Uint32(state, "ioRegister", &shared->ioRegister);
    Checkpoint_Block(state, "opromLastStatus", shared->scratch, sizeof shared->scratch);
    Checkpoint_Block(state, "cmdArgs", shared->arguments, sizeof shared->arguments);
    Checkpoint_Uint32(state, "cmdArgsIdx", &shared->numArguments);
    Checkpoint_Uint32(state, "cmdStatus", &shared->commandStatus);
    Checkpoint_Uint32(state, "cmd", &shared->command);
    Checkpoint_Uint8(state, "revision", &shared->revision);
    // A pending command must be a known one that still lacks arguments, as it runs once the last
    // has come. With a command of 4 words, 3 received words pass and 4 fail. The check also bounds
    // the index at which the next word would be stored.
    const uint32_t expected = PVSCSICountArguments(shared->command);
    return shared->command == kPVSCSINoCommand ||
           (expected != kPVSCSINoCommand && shared->numArguments < expected);
}

// Saves or restores one adapter, depending on the operation under way. Items that make up an
// impossible state fail the operation, after a reset that leaves no half-restored rings or
// registers behind.
int32_t Checkpoint(CheckpointState* state, void* data) {
    PVSCSIAdapter* const adapter = AdapterOf(data);
    if (Checkpoint_IsRestoring() && Checkpoint_IsGroupMissing(state)) {
        return CHECKPOINT_DONE;  // it has been added to the machine since
    }
    Checkpoint_Uint64(state, "sasWWID", &adapter->sasWWID);
    Checkpoint_Uint32(state, "sasMaxPhys", &adapter->maxTargets);
    CheckpointVersion(state, "opromVersionString", &adapter->romVersion);
    CheckpointVersion(state, "fwVersionString", &adapter->firmwareVersion);
    // The checks stop at the first that fails, and the later items aren't moved then. A count of
    // 16 targets passes and 15 doesn't.
    if (!PVSCSICheckpointRings(state, adapter) || adapter->maxTargets < kFewestTargets ||
        !CheckpointRegisters(state, adapter->shared)) {
        Log("PVSCSI: Corrupt checkpoint: the state of %s is impossible.\n", adapter->name.c_str());
        PVSCSIResetAdapter(adapter);
        return CHECKPOINT_FAILED;
    }
    // Comes after the registers, because PVSCSIPCICheckpoint builds the class and revision word
    // from the restored `revision`.
    return PVSCSIPCICheckpoint(state, adapter) && SCSI_Checkpoint(adapter->bus, state)
               ? CHECKPOINT_DONE
               : CHECKPOINT_FAILED;
}

// Stops the adapter before its state is taken and lets it go on afterwards. In the stunning mode
// `stunned` is set and the register window hidden before the bus is quiesced, so that no new
// requests arrive behind it. In the other modes both are undone. A quick checkpoint touches
// neither and only quiesces.
int32_t Sync(CheckpointState* state, void* data) {
    PVSCSIAdapter* const adapter = AdapterOf(data);
    // Checkpoints of changed groups follow each other too quickly to change the memory map.
    const bool quick = Checkpoint_GetOperation(state) == CHECKPOINT_OPERATION_CHANGED_GROUPS;
    const CheckpointMode mode = Checkpoint_GetMode();
    if (mode != CHECKPOINT_MODE_STUNNING) {
        adapter->shared->stunned = 0;
        PCIDevice_HideMemory(&adapter->pci, false);
    } else if (!quick) {
        adapter->shared->stunned = 1;
        PCIDevice_HideMemory(&adapter->pci, true);
    }
    if (mode == CHECKPOINT_MODE_RESTORE_SYNC) {
        PVSCSIClearCallThreshold(adapter);
    }
    return SCSI_QuiesceForCheckpoint(adapter->bus) ? CHECKPOINT_DONE : CHECKPOINT_FAILED;
}

constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = Checkpoint, .sync = Sync};

// ---- Power-on and power-off --------------------------------------------------------------------

// Adapters with a number below `end`.
uint32_t CountAdapters(uint32_t end = kStorageAdaptersPerKind) {
    uint32_t count = 0;
    for (uint32_t number = 0; number < end; number++) {
        // The bool counts as 0 or 1. The type is asked for only if the adapter is present.
        count += ConfigDB_GetBool(false, "scsi%d.present", number) &&
                 Disk_GetAdapterTypeOfIndex(number) == DISK_ADAPTER_PVSCSI;
    }
    return count;
}

// Reserves one record for each configured adapter, and nothing without any. InitSharedRecord
// counts again later, so the configuration has to give the same number then.
const char* PVSCSI_SelectModule() {
    const uint32_t count = CountAdapters();
    if (count == 0) {
        return nullptr;
    }
    SharedArea_Reserve("pvscsiShared", count * sizeof(PVSCSIShared));
    SharedArea_Reserve("numPvscsiAdapters", sizeof(uint32_t));
    return "pvscsi-pvscsi";
}

// Finds the adapter's record by its rank among the PVSCSI adapters, since the records have no
// gaps. If scsi0, scsi2 and scsi3 are of this type and scsi1 isn't, scsi2 has rank 1 of 3 and gets
// the second record.
PVSCSIShared* InitSharedRecord(uint32_t number) {
    const uint32_t count = CountAdapters(), rank = CountAdapters(number);
    VERIFY(rank < count);
    *kSharedNumPVSCSIAdapters.Get() = count;
    PVSCSIShared* const shared = &PVSCSIGetSharedRecords()[rank];
    shared->number = number;
    shared->ready = 1;
    shared->busMaster = shared->stunned = 0;
    const int32_t revision = ConfigDB_GetInt32(kLatestRevision, "pvscsi.revision");
    // Only 1 selects the old revision. Other values, such as 0 or 7, give the latest.
    shared->revision = revision == 1 ? 1 : kLatestRevision;
    Log("PVSCSI: scsi%u: h/w rev #%u\n", number, shared->revision);
    return shared;
}

// The commands are flushed while the PCI function still is as the guest set it up; only then is
// its configuration space built anew.
void Reset(Device* device) {
    auto* const adapter = static_cast<PVSCSIAdapter*>(device);
    PVSCSIResetAdapter(adapter);
    PVSCSIPCIReset(adapter);
}

// Unregistering comes first, so that requests from the monitor no longer find the adapter. The
// shared record is marked before the default power-off, after which nothing here touches the
// adapter.
void PowerOff(Device* device) {
    auto* const adapter = static_cast<PVSCSIAdapter*>(device);
    HBACommon_UnregisterAdapter(adapter);
    PCIDevice_Unregister(&adapter->pci);
    adapter->shared->ready = 0;
    Device_DefaultPowerOff(adapter);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
    .reset = Reset,
    .hotRemoveEarly = HBACommon_ForEachDisk,
};

// Gives the adapter its channel, its SAS address and its PCI function. On failure it undoes
// nothing itself; PVSCSICreateAdapter unregisters the adapter and frees it.
bool Connect(const std::string& name, PVSCSIAdapter* adapter) {
    PVSCSIShared* const shared = adapter->shared;
    adapter->channel = Channel_Register(Str_AsprintfOrPanic("pvscsi%u", adapter->number),
                                        sizeof(HBAHotPlugMessage));
    if (adapter->channel < 0) {
        return false;
    }
    shared->channel = static_cast<uint16_t>(adapter->channel);
    const std::optional<uint64_t> wwid = HBACommon_GetSASWWID(adapter->index);
    if (!wwid) {
        Warning("PVSCSI: Unable to obtain sas WWID for %s\n", name.c_str());
        return false;
    }
    // Needed before PVSCSIPCIInit, which puts it into the serial number capability.
    adapter->sasWWID = *wwid;
    if (!PVSCSIPCIInit(adapter)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.pvscsi.badPCI)Unable to allocate a PCI SCSI adapter. Too many PCI devices "
            "are already configured.\n");
        return false;
    }
    return true;
}

// Builds an adapter in its shared record and hands it to the caller through `device`. Until the
// release below the unique_ptr owns it, so a failure frees it.
bool PVSCSICreateAdapter(const std::string& name, int instance, Device** device) {
    const auto number = static_cast<uint32_t>(instance);
    PVSCSIShared* const shared = InitSharedRecord(number);
    auto adapter = std::make_unique<PVSCSIAdapter>(number, shared);
    HBACommon_RegisterAdapter(adapter.get(), &shared->lock, kFirstLockRank + number);
    HBAHosted_Init(adapter.get());
    adapter->maxTargets = static_cast<uint32_t>(adapter->bus->targets.size());
    if (!Connect(name, adapter.get())) {
        // The registration holds a plain pointer, so it has to end before the unique_ptr frees the
        // adapter on return.
        HBACommon_UnregisterAdapter(adapter.get());
        shared->ready = 0;
        Msg_AppendAndPost(
            MsgSeverity::Error,
            "@&!*@*@(msg.pvscsi.configFailed)Failed to configure virtual device '%s'.\n",
            name.c_str());
        return false;
    }
    // Gives the registers and rings their initial state before the device is registered and others
    // can reach it.
    PVSCSIResetAdapter(adapter.get());
    *device = adapter.release();
    Device_Register(*device);
    return true;
}

// A disk that can't be opened needn't stop the power-on: with "disk.powerOnWithDisabledDisk" this
// returns true and leaves `device` as it was.
bool PVSCSICreateTarget(const std::string&, int child, Device* parent, Device** device) {
    const SCSIDevice* const target =
        HBACommon_CreateTarget(static_cast<HBAAdapter*>(parent), static_cast<uint32_t>(child));
    if (target == nullptr) {
        return ConfigDB_GetBool(false, "disk.powerOnWithDisabledDisk");
    }
    *device = target->disk;
    return true;
}

}  // namespace

PVSCSIAdapter::PVSCSIAdapter(uint32_t adapterNumber, PVSCSIShared* record)
    : HBAAdapter(Str_AsprintfOrPanic("SCSI%u", adapterNumber), &kDeviceOps, StorageKind::SCSI,
                 adapterNumber),
      shared(record) {
    checkpointOps = &kCheckpointOps;
}

void PVSCSICheckpointBits(CheckpointState* state, const std::string& item, int index,
                          uint32_t* value) {
    // The value 0xB splits into lower 3 and upper 2, and comes back as 2 << 2 | 3. Masking the
    // lower item again keeps a bad checkpoint from altering the upper bits through it.
    uint32_t lower = *value & 3, upper = *value >> 2;
    Checkpoint_Uint32(state, {item, index}, &lower);
    Checkpoint_Uint32(state, {item + "Upper30Bits", index}, &upper);
    *value = upper << 2 | (lower & 3);
}

// Brings the adapter to the state without rings, pending command or interrupts. The registers are
// cleared after DropRings, so that what the guest wrote while the flush had given the lock up is
// wiped too. `revision`, `busMaster` and `stunned` stay as they are.
void PVSCSIResetAdapter(PVSCSIAdapter* adapter) {
    DropRings(adapter);
    PVSCSIShared* const shared = adapter->shared;
    std::ranges::fill(shared->arguments, 0);
    shared->command = kPVSCSINoCommand;
    shared->numArguments = shared->commandStatus = shared->ioRegister = 0;
    shared->interruptMask = shared->interruptStatus = 0;
    // DropRings did this as well, but the mask has changed since.
    shared->UpdateInterrupt();
}

USER_CALL(USERCALL_PVSCSI, UserCallVMLock::Held, PVSCSIHandleMonitorRequest);
MONITOR_MODULE_CHOOSER(PVSCSI, PVSCSI_SelectModule);
ADAPTER_TYPE_FUNCTIONS(scsi, pvscsi, PVSCSICreateAdapter, PVSCSICreateTarget);
