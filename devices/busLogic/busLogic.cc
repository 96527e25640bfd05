// A BusLogic adapter's interrupts, reset, registers, checkpoint and power-on.
#include "devices/busLogic/busLogic.h"

#include <algorithm>
#include <limits>
#include <string_view>
#include <utility>

#include "devices/scsi/hbaCommon.h"
#include "devices/scsi/hbaHosted.h"
#include "devices/scsi/scsiDevice.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/config/configDB.h"
#include "lib/hwversion/guestOS.h"
#include "lib/log/guestLog.h"
#include "lib/log/log.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/main/config/guestOSSettings.h"
#include "vmcore/cpu/vmce.h"
#include "vmcore/loader/monitorModules.h"
#include "vmcore/ports/ioSpace.h"

namespace {

// Emulates a SCSI host adapter that the guest drives through byte-wide ports. BusLogicAccessPort
// sends each access to the status and control register, the data register or the geometry
// register. One set of interrupt bits is presented at a time in the shared record:
// BusLogicRaiseInterrupt holds back later ones in pendingInterrupts until the guest acknowledges
// by a control write. A reset, from the guest or the machine, ends the commands and restores the
// factory setup. Creation registers the adapter and its lock before its PCI function, and
// power-off undoes this in the same order.
constexpr uint32_t kFirstLockRank = 1201;

// Bits of a write to the status port. Of the three resets the strongest that is set wins, and
// RESET_INTERRUPT works beside any of them.
enum Control : uint8_t {
    RESET_BUS = 0x10,
    RESET_INTERRUPT = 0x20,
    RESET_SOFT = 0x40,
    RESET_HARD = 0x80,
};

constexpr uint8_t kHardResetResetsBus = 0x20;   // of BUSLOGIC_RAM_BUS_OPTIONS
constexpr uint8_t kExtendedTranslation = 0x04;  // of BUSLOGIC_RAM_BIOS_OPTIONS

// The geometry register has a code of two bits for each of the first two targets.
enum GeometryCode : uint8_t { NO_DISK, HEADS_64, HEADS_128, HEADS_255 };
constexpr uint8_t kGeometryIsExtended = 0x80;

// The factory's setup, by offsets in the local RAM. The other bytes survive a reset.
constexpr std::pair<uint8_t, std::string_view> kFactorySetup[] = {
    {BUSLOGIC_RAM_SETUP, "FA\x40"},  // signature and length
    {BUSLOGIC_RAM_MODEL, "958   "},
    {BUSLOGIC_RAM_INTERRUPT_MODE, "\x04\x81\x83"},
    {BUSLOGIC_RAM_SCSI_ID, "\x07\x3F\x07\x04\x34"},
    {83, "\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF"},  // what each target is permitted
    {97, "\x10\xFF\xFF"},
    {105, "\x40\x05\x25"},
    {109, "\x01"},
};

// ---- Interrupts and reset ----------------------------------------------------------------------

void ClearInterrupt(BusLogicAdapter* adapter) {
    // Emptying the register matters as much as lowering the line, since BusLogicRaiseInterrupt
    // only queues while any bit is in it. Bits in pendingInterrupts are left alone.
    adapter->shared->interrupt = {};
    IntrSource_Set(&adapter->shared->source, 0);
}

// Mailboxes go first, and the others wait while a reply is being read.
void PresentNextInterrupt(BusLogicAdapter* adapter) {
    // Expects an empty interrupt register, which its caller has just cleared. Mailbox bits go out
    // together even during a reply, and the rest only when none of them are pending and DIRRDY is
    // clear.
    uint32_t bits = adapter->pendingInterrupts & (BUSLOGIC_IMBL | BUSLOGIC_MBOA);
    if (bits == 0 && (adapter->status & BUSLOGIC_DIRRDY) == 0) {
        bits = adapter->pendingInterrupts;
    }
    if (bits != 0) {
        // Taken out of the pending set before they are raised, or they would be presented a second
        // time at the next acknowledgement.
        adapter->pendingInterrupts &= ~bits;
        BusLogicRaiseInterrupt(adapter, bits);
    }
}

void LoadFactorySetup(BusLogicAdapter* adapter) {
    // Only the listed ranges are written. A string_view made from a literal ends at its first zero
    // byte, so an entry of the table can't contain one.
    for (const auto& [offset, bytes] : kFactorySetup) {
        std::ranges::copy(bytes, &adapter->ram[offset]);
    }
}

void BusLogicResetAdapter(BusLogicAdapter* adapter) {
    // Marks the time of the flush for code that runs during it. It is a count, so that a flush
    // within another period of reset doesn't end that period early.
    adapter->resetDepth++;
    // Goes first: whatever the ending commands leave in the status, the mailboxes or the pending
    // interrupts is overwritten below.
    SCSI_FlushBus(adapter->bus, SCSIReset::Yes);
    adapter->resetDepth--;
    LoadFactorySetup(adapter);
    adapter->phase = BUSLOGIC_IDLE;
    adapter->next = adapter->remaining = 0;
    // With a count of 0 there are no mailboxes, so the driver has to set them up again after each
    // reset.
    adapter->mailboxes = {};
    adapter->scanMode = 0;
    adapter->lunMask = kBusLogicNarrowLuns;
    adapter->announceFreeMailboxes = false;
    adapter->mailboxesScanned = 0;
    // Only DACT is set, as during the self-test. ReadStatus moves on from here.
    adapter->status = BUSLOGIC_DACT;
    adapter->pendingInterrupts = 0;
    ClearInterrupt(adapter);
}

// ---- Registers ---------------------------------------------------------------------------------

// Drivers wait for the self-test to begin, so it lasts until it has been seen.
uint8_t ReadStatus(BusLogicAdapter* adapter) {
    // The copy is taken before the change, so the read that ends the self-test still shows DACT,
    // and the next one shows the adapter ready.
    const uint8_t status = adapter->status;
    if ((status & BUSLOGIC_DACT) != 0) {
        adapter->ChangeStatus(BUSLOGIC_DACT, BUSLOGIC_INREQ | BUSLOGIC_HARDY);
    }
    return status;
}

void WriteControl(BusLogicAdapter* adapter, uint8_t value) {
    if ((value & RESET_HARD) != 0) {
        // The option is read before the adapter is reset, since the reset writes to the same RAM.
        if ((adapter->ram[BUSLOGIC_RAM_BUS_OPTIONS] & kHardResetResetsBus) != 0) {
            SCSI_ResetBus(adapter->bus);
        } else {
            GUEST_LOG("BUSLOGIC: HARD reset of adapter w/o SCSI bus reset\n");
        }
        BusLogicResetAdapter(adapter);
    } else if ((value & RESET_SOFT) != 0) {
        BusLogicResetAdapter(adapter);
    } else if ((value & RESET_BUS) != 0) {
        SCSI_ResetBus(adapter->bus);
        BusLogicResetAdapter(adapter);
        // Has to follow the reset, which clears both the presented and the pending interrupts and
        // would lose this one.
        BusLogicRaiseInterrupt(adapter, BUSLOGIC_RSTS);
    }
    // Runs after any reset in the same write. A value of 0x30 thus resets the bus, raises RSTS and
    // clears it again at once, with nothing pending to follow. A plain 0x20 acknowledges the
    // present interrupt and brings up the next.
    if ((value & RESET_INTERRUPT) != 0) {
        ClearInterrupt(adapter);
        PresentNextInterrupt(adapter);
    }
}

uint8_t ReadGeometry(const BusLogicAdapter& adapter) {
    const bool extended = (adapter.ram[BUSLOGIC_RAM_BIOS_OPTIONS] & kExtendedTranslation) != 0;
    const auto codeOf = [&](uint32_t target) {
        if (SCSI_GetDevice(adapter.bus, target) == nullptr) {
            return NO_DISK;
        }
        // Without extended translation each device counts as having 64 heads, and its geometry
        // isn't asked for.
        const uint32_t heads = extended ? SCSI_GetDeviceGeometry(adapter.bus, target).heads : 64;
        // Two bits leave no code for other numbers of heads, which read like an absent disk.
        return heads == 64    ? HEADS_64
               : heads == 128 ? HEADS_128
               : heads == 255 ? HEADS_255
                              : NO_DISK;
    };
    // Target 0 is in bits 0 and 1, target 1 in bits 2 and 3. With extended translation, 255 heads
    // on the first and 128 on the second give 3 | 2 << 2 | 0x80 = 0x8B.
    return static_cast<uint8_t>(codeOf(0) | codeOf(1) << 2 | (extended ? kGeometryIsExtended : 0));
}

// ---- Checkpoints -------------------------------------------------------------------------------
//
// Commands are finished when the machine stops, so there are none to save.

BusLogicAdapter* AdapterOf(void* device) {
    // Goes by way of Device because that is the type behind the callbacks' pointer. A direct cast
    // from void* would be wrong if the base didn't lie at the adapter's start.
    return static_cast<BusLogicAdapter*>(static_cast<Device*>(device));
}

// The same code saves and restores: each call writes the variable out or fills it in. The locals
// therefore get their values before the calls and are copied back after them.
bool CheckpointDataRegister(CheckpointState* state, BusLogicAdapter* adapter) {
    uint16_t phase = adapter->phase;
    // Saved one higher, so that 0 can mean that no transfer is under way: offset 4 is stored as 5.
    uint32_t nextPlusOne = phase == BUSLOGIC_IDLE ? 0 : adapter->next + 1;
    Checkpoint_Uint16(state, "cmdstate", &phase);
    Checkpoint_Block(state, "inoutBuf", adapter->buffer.data(), adapter->buffer.size());
    if (!Checkpoint_IsRestoring() || Checkpoint_HasItem(state, "nextDataByteOffsetPlusOne")) {
        Checkpoint_Uint32(state, "nextDataByteOffsetPlusOne", &nextPlusOne);
    } else {
        // Older files have an address in the process that saved them.
        uint32_t pointer = 0;
        Checkpoint_Uint32(state, "nextDataByte", &pointer);
        // An address from another process can't be turned into an offset, so a transfer under way
        // is refused with a message.
        if (pointer != 0) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.buslogic.nextDataByte.state)The virtual machine state was saved while "
                "it was in an inconsistent state.\n");
            return false;
        }
        // No transfer was under way. The check below then accepts only the idle phase.
        nextPlusOne = 0;
    }
    Checkpoint_Uint32(state, "dataRemaining", &adapter->remaining);
    adapter->phase = static_cast<BusLogicPhase>(phase);
    adapter->next = nextPlusOne == 0 ? 0 : nextPlusOne - 1;
    // A transfer needs a known phase, an offset and bytes that remain within the buffer. The sum
    // is made in 64 bits, since in 32 an offset of 0xFFFFFFFE and 4 remaining bytes would wrap to
    // 2 and pass.
    return phase == BUSLOGIC_IDLE ||
           (phase <= BUSLOGIC_RECEIVING && nextPlusOne != 0 && adapter->remaining != 0 &&
            uint64_t{adapter->next} + adapter->remaining <= adapter->buffer.size());
}

bool CheckpointRegisters(CheckpointState* state, BusLogicAdapter* adapter) {
    BusLogicMailboxes& mailboxes = adapter->mailboxes;
    uint32_t targets = adapter->InstalledTargets();  // for older versions, which read these two
    bool singleThreaded = false;
    Checkpoint_Uint8(state, "mboxMode", &adapter->scanMode);
    Checkpoint_Uint8(state, "lunMask", &adapter->lunMask);
    Checkpoint_Bool(state, "enableHAC", &adapter->interruptsEnabled);
    Checkpoint_Bool(state, "enableOMBR", &adapter->announceFreeMailboxes);
    Checkpoint_Uint16(state, "mboxCount", &mailboxes.count);
    Checkpoint_Uint16(state, "mboxIRotor", &mailboxes.inRotor);
    Checkpoint_Uint32(state, "mboxPtr", &mailboxes.address);
    Checkpoint_Block(state, "HALRAM", adapter->ram.data(), adapter->ram.size());
    Checkpoint_Uint32(state, "devices", &targets);
    Checkpoint_Block(state, "firmwareRev", adapter->firmware.data(), adapter->firmware.size());
    Checkpoint_Uint8(state, "statusReg", &adapter->status);
    Checkpoint_Uint32(state, "interruptReg", &adapter->shared->interrupt.bits);
    Checkpoint_Uint32(state, "pendingInterrupts", &adapter->pendingInterrupts);
    Checkpoint_Block(state, "unimplemented", adapter->reportedOpcodes.data(),
                     adapter->reportedOpcodes.size());
    // Set when Sync has left a scan of the mailboxes undone, which is then still due after the
    // restore.
    Checkpoint_Bool(state, "waitingForCCBs", &adapter->scanIsDue);
    Checkpoint_Uint32(state, "mboxesScanned", &adapter->mailboxesScanned);
    Checkpoint_Bool(state, "singleThreaded", &singleThreaded);
    Checkpoint_Uint16(state, "mboxORotor", &mailboxes.outRotor);
    // The incoming mailboxes follow the outgoing ones in one array and the rotors index all of it.
    // With a count of 32 the outgoing rotor is 0 to 31 and the incoming one 32 to 63. A count of 0
    // means none are set up, and the rotors don't matter.
    return mailboxes.count == 0 ||
           (mailboxes.count <= UINT8_MAX && mailboxes.outRotor < mailboxes.count &&
            mailboxes.inRotor >= mailboxes.count && mailboxes.inRotor < 2 * mailboxes.count);
}

int32_t Checkpoint(CheckpointState* state, void* data) {
    BusLogicAdapter* const adapter = AdapterOf(data);
    Checkpoint_Uint16(state, "iobase", &adapter->isaBase);
    // The base must be a multiple of the register count, because BusLogicAccessPort finds the
    // register from the port number modulo that count.
    if (adapter->isaBase % kBusLogicRegisters != 0 || !CheckpointDataRegister(state, adapter) ||
        !CheckpointRegisters(state, adapter)) {
        Log("BUSLOGIC: Corrupt checkpoint: the state of %s is impossible.\n",
            adapter->name.c_str());
        return CHECKPOINT_FAILED;
    }
    if (!BusLogicPCI_Checkpoint(state, adapter) || !SCSI_Checkpoint(adapter->bus, state)) {
        return CHECKPOINT_FAILED;
    }
    const bool isHidden = adapter->shared->interrupt.wasAsserted;  // which ends with the machine
    // An interrupt that is hidden for now counts as asserted, so that the restored machine has its
    // line up.
    uint32_t level = isHidden ? 1 : IntrSource_GetINTxLevel(&adapter->shared->source);
    Checkpoint_Uint32(state, "levelState", &level);
    if (Checkpoint_IsRestoring()) {
        IntrSource_Restore(&adapter->shared->source, level != 0, false);
    }
    return CHECKPOINT_DONE;
}

int32_t Sync(CheckpointState*, void* data) {
    BusLogicAdapter* const adapter = AdapterOf(data);
    // Outstanding commands have to end first, since none are saved.
    if (!SCSI_QuiesceForCheckpoint(adapter->bus)) {
        return CHECKPOINT_FAILED;
    }
    // A scan can start new commands, so while the machine is being stunned the flag stays set and
    // goes into the checkpoint. Otherwise it is cleared before the scan, which may set it anew.
    if (Checkpoint_GetMode() != CHECKPOINT_MODE_STUNNING &&
        std::exchange(adapter->scanIsDue, false)) {
        BusLogicScanMailboxes(adapter);
    }
    return CHECKPOINT_DONE;
}

const CheckpointGroupOps kCheckpointOps = {
    .checkpoint = Checkpoint,
    .sync = Sync,
};

// ---- Power-on and power-off --------------------------------------------------------------------

void Reset(Device* device) {
    BusLogicResetAdapter(AdapterOf(device));
    BusLogicPCI_Reset(AdapterOf(device));
}

void PowerOff(Device* device) {
    BusLogicAdapter* const adapter = AdapterOf(device);
    // Never lowered again, since the adapter is on its way out.
    adapter->resetDepth++;
    HBACommon_UnregisterAdapter(adapter);
    BusLogicPCI_Exit(adapter);
    // Comes last, and the adapter isn't touched after it.
    Device_DefaultPowerOff(adapter);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
    .reset = Reset,
    .hotRemoveEarly = HBACommon_ForEachDisk,
};

// Null, with a pending message.
std::unique_ptr<BusLogicAdapter> NewAdapter(const std::string& name, uint32_t number) {
    // Refused for 64-bit guests unless the adapter's own setting allows it, which is off by
    // default.
    if (GuestOS_Is64Bit(GuestOS_GetId()) &&
        !ConfigDB_GetBool(false, "%s.allow64bitBuslogic", name.c_str())) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.buslogic.notOn64bit)The BusLogic SCSI adapter is not supported for 64-bit "
            "guests. See the documentation for the appropriate type of SCSI adapter to use with "
            "64-bit guests.\n");
        return nullptr;
    }
    BusLogicShared* const shared = &kSharedBusLogic.Get()->at(number);
    // The record is not part of the adapter, so it is emptied here: a bit left in it would make
    // each new interrupt wait.
    shared->interrupt = {};
    auto adapter = std::make_unique<BusLogicAdapter>(number, shared);
    // Each adapter's lock has a rank of its own: adapter 2 gets 1203.
    HBACommon_RegisterAdapter(adapter.get(), &shared->lock, kFirstLockRank + number);
    HBAHosted_Init(adapter.get());
    if (!BusLogicPCI_Init(adapter.get())) {
        // Undoes the registration before the unique_ptr destroys the adapter on return.
        HBACommon_UnregisterAdapter(adapter.get());
        Msg_AppendFormatted(
            "@&!*@*@(msg.buslogic.cantAllocatePCISCSIAdapter)Unable to allocate a PCI SCSI "
            "adapter. Too many PCI devices are already configured.\n");
        return nullptr;
    }
    return adapter;
}

// The caller takes over the adapter through *device, which is null on failure. NewAdapter has only
// appended its message, and the one added here is posted with it.
bool BusLogicCreateAdapter(const std::string& name, int instance, Device** device) {
    *device = NewAdapter(name, static_cast<uint32_t>(instance)).release();
    if (*device == nullptr) {
        Msg_AppendAndPost(
            MsgSeverity::Error,
            "@&!*@*@(msg.buslogic.configFailed)Failed to configure virtual device '%s'.\n",
            name.c_str());
        return false;
    }
    Device_Register(*device);
    return true;
}

bool BusLogicAttachTarget(const std::string&, int child, Device* parent, Device** device) {
    const SCSIDevice* const target =
        HBACommon_CreateTarget(AdapterOf(parent), static_cast<uint32_t>(child));
    if (target == nullptr) {
        // Without a target, *device is left as it was, and the setting decides whether power-on
        // may go ahead without the disk.
        return ConfigDB_GetBool(false, "disk.powerOnWithDisabledDisk");
    }
    *device = target->disk;
    return true;
}

// The monitor's half is chosen only if at least one SCSI adapter is a BusLogic; null chooses none.
const char* BusLogic_SelectModule() {
    return Disk_CountSCSIAdapters(DISK_ADAPTER_BUSLOGIC) != 0 ? "buslogic-buslogic" : nullptr;
}

}  // namespace

BusLogicAdapter::BusLogicAdapter(uint32_t adapterNumber, BusLogicShared* record)
    : HBAAdapter(Str_AsprintfOrPanic("SCSI%u", adapterNumber), &kDeviceOps, StorageKind::SCSI,
                 adapterNumber),
      shared(record) {
    checkpointOps = &kCheckpointOps;
    lockAfterVMLock = true;
    // Puts the setup in place before the first reset. A restore later writes the saved RAM over
    // it.
    LoadFactorySetup(this);
}

// Bit n stands for target n, so devices at targets 0 and 3 give 0x0009.
uint16_t BusLogicAdapter::InstalledTargets() const {
    uint16_t targets = 0;
    for (uint32_t target = 0; target < std::numeric_limits<uint16_t>::digits; target++) {
        targets |= (SCSI_GetDevice(bus, target) != nullptr) << target;
    }
    return targets;
}

void BusLogicRaiseInterrupt(BusLogicAdapter* adapter, uint32_t bits) {
    BusLogicInterruptRegister& presented = adapter->shared->interrupt;
    // While a set of bits awaits acknowledgement, new ones only join the pending set. Those
    // already on show are left out, so a cause that repeats before it is acknowledged is reported
    // once.
    if (presented.bits != 0) {
        adapter->pendingInterrupts |= bits & ~presented.bits;
        return;
    }
    // INTV marks the register as valid and keeps it from being zero, which would mean that it is
    // free.
    presented.bits = bits | BUSLOGIC_INTV;
    // With interrupts disabled the line stays down, but the bits can still be read by a guest that
    // polls.
    if (adapter->interruptsEnabled) {
        IntrSource_Set(&adapter->shared->source, 1);
    }
}

uint32_t BusLogicAccessPort(void* data, uint16_t port, uint32_t count, uint32_t size,
                            uint32_t direction, void* buffer) {
    // Accesses wider than a byte are reported as unimplemented, and the whole count is returned as
    // done.
    if (size != 1) {
        VMCE_UnimplementedPort(__FILE__, __LINE__, port, size, count, direction, buffer);
        return count;
    }
    auto* const adapter = static_cast<BusLogicAdapter*>(data);
    uint8_t& value = *static_cast<uint8_t*>(buffer);
    const int offset = port % kBusLogicRegisters;
    if (direction == IOSPACE_IN) {
        // Reading has side effects here: a status read can end the self-test. An offset that is
        // neither status nor data reads as the geometry.
        value = offset == BUSLOGIC_STATUS ? ReadStatus(adapter)
                : offset == BUSLOGIC_DATA ? BusLogicReadData(adapter, port)
                                          : ReadGeometry(*adapter);
    } else if (offset == BUSLOGIC_STATUS) {
        WriteControl(adapter, value);
    } else if (offset == BUSLOGIC_DATA) {
        BusLogicWriteData(adapter, value);
    } else {
        GUEST_LOG("BUSLOGIC: Write of 0x%X to read-only geometry register ignored\n", value);
    }
    // One byte is handled for each call, whatever the count.
    return 1;
}

MONITOR_MODULE_CHOOSER(BusLogic, BusLogic_SelectModule);
ADAPTER_TYPE_FUNCTIONS(scsi, buslogic, BusLogicCreateAdapter, BusLogicAttachTarget);
// A second name for the same adapter type, served by the same two functions.
ADAPTER_TYPE_FUNCTIONS(scsi, qevbuslogic, BusLogicCreateAdapter, BusLogicAttachTarget);
