// The SCSI core, between the storage controllers and their targets.
//
// A controller derives from HBAAdapter and owns one bus. For each request of the guest it fills a
// command and submits it; IDE, AHCI and NVMe translate theirs first. The core checks the command,
// has its buffers mapped (hbaHosted.h), orders it among those of its target (scsiDevice.h), starts
// it, and gives it back through exactly one of the adapter's four endings. That can happen before
// SCSI_SubmitCommand returns.
//
// The adapter's lock guards the bus, its targets and their commands. Every call here needs it, and
// the VM lock, which guards the disks. Whatever flushes gives both up while it waits
// (Disk_DrainIO).
#pragma once

#include <sys/uio.h>

#include <array>
#include <cstdint>
#include <memory>
#include <new>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "devices/disk/disk.h"
#include "lib/misc/allocate.h"
#include "lib/misc/containers/blockPool.h"
#include "lib/misc/containers/ioVector.h"
#include "lib/scsiCdb/scsiDefs.h"
#include "qev/main/device/device.h"

class SCSIDevice;
struct PhysMemPooledHandle;
struct SCSIBus;

// ---- Commands ----------------------------------------------------------------------------------

// What became of a command on its way to the target and back, numbered as on BusLogic adapters.
enum SCSIHostStatus : uint8_t {
    SCSI_HOST_OK = 0x00,
    SCSI_HOST_SELECTION_TIMEOUT = 0x11,  // no such target
    SCSI_HOST_DATA_RUN = 0x12,           // more or less data than expected
    SCSI_HOST_INVALID_PARAMETER = 0x1A,
    SCSI_HOST_HARDWARE_ERROR = 0x20,
    SCSI_HOST_NO_RESPONSE = 0x21,
    SCSI_HOST_BUS_RESET = 0x23,
    SCSI_HOST_SOFTWARE_ERROR = 0x27,
    SCSI_HOST_PARITY_ERROR = 0x34,
    SCSI_HOST_UNFINISHED = 0xDE,
};

enum SCSITag : uint8_t {
    SCSI_TAG_NONE = 0,
    SCSI_TAG_SIMPLE = 0x20,
    SCSI_TAG_HEAD_OF_QUEUE = 0x21,  // treated as simple
    SCSI_TAG_ORDERED = 0x22,        // runs alone
};

enum SCSIAddressType : uint32_t { SCSI_ADDRESS_GUEST = 0, SCSI_ADDRESS_HOST = 1 };

struct SCSISGEntry {
    uint64_t address;
    uint64_t length;
};

// A list that needs no allocation for the requests that guests normally make.
template <typename Entry>
class SCSIEntryList {
  public:
    void Append(const Entry& entry) {
        if (size_ < kInline) {
            inline_[size_++] = entry;
            return;
        }
        if (heap_.empty()) {
            heap_.assign(inline_, inline_ + kInline);
        }
        heap_.push_back(entry);
        size_++;
    }
    void Clear() {
        size_ = 0;
        heap_ = std::vector<Entry>();
    }
    std::span<Entry> Get() { return {size_ <= kInline ? inline_ : heap_.data(), size_}; }

  private:
    static constexpr size_t kInline = 512;

    size_t size_ = 0;
    std::vector<Entry> heap_;
    Entry inline_[kInline];  // not cleared
};

inline constexpr size_t kSCSIMaxSenseLength = 256;

// One request of the guest. Controllers derive their own records from it.
struct SCSICommand {
    virtual ~SCSICommand() = default;

    uint8_t Opcode() const { return cdb[0]; }
    bool Succeeded() const { return btstat == SCSI_HOST_OK && sdstat == SCSI_STATUS_GOOD; }
    uint32_t BytesTransferred() const { return static_cast<uint32_t>(iov.numBytes) - residual; }
    std::span<const uint8_t> Sense() const { return {sense, senseLen}; }

    // Filled by the controller.
    std::array<uint8_t, kSCSIMaxCdbLength> cdb = {};
    uint32_t cdbLen = 0;  // as the guest gave it, which may be more than `cdb` holds
    uint8_t lun = 0;
    SCSIDirection xferType = SCSI_DIRECTION_UNKNOWN;
    SCSITag tag = SCSI_TAG_ORDERED;
    uint64_t ccbAddr = 0;    // names the command to SCSI_AbortCommand and in logs
    uint32_t requester = 0;  // of its accesses to guest memory

    // The result.
    SCSIHostStatus btstat = SCSI_HOST_UNFINISHED;
    SCSIStatus sdstat = SCSI_STATUS_UNFINISHED;
    uint32_t residual = 0;  // of iov.numBytes, not moved
    uint32_t senseLen = 0;
    uint8_t sense[kSCSIMaxSenseLength];

    // The core's.
    SCSICommand* previous = nullptr;
    SCSICommand* next = nullptr;
    SCSIDevice* device = nullptr;
    uint32_t vcpuid = 0;
    uint32_t seqNumber = 0;
    SCSITag savedTag = SCSI_TAG_NONE;  // while the core has made the command an ordered one
    uint64_t rtStart = 0;              // pseudo-TSC
    int64_t vtFinish = 0;              // machine's time before which success isn't delivered

    // The data, see hbaHosted.h.
    IOVector iov = {};  // over dataEntries
    SCSIAddressType sgAddrType = SCSI_ADDRESS_GUEST;
    PhysMemPooledHandle* memHandles = nullptr;
    HeapPtr<uint8_t> bounceBuffer;
    SCSIEntryList<SCSISGEntry> sgTable;  // as the guest describes it
    SCSIEntryList<iovec> dataEntries;    // as the target sees it
};

// Commands in the order of their arrival. A command is in one queue at a time.
class SCSICommandQueue {
  public:
    bool IsEmpty() const { return first_ == nullptr; }
    SCSICommand* First() const { return first_; }  // the others follow through `next`
    void Append(SCSICommand* command);
    void Remove(SCSICommand* command);
    SCSICommand* TakeFirst();  // null when the queue is empty

  private:
    SCSICommand* first_ = nullptr;
    SCSICommand* last_ = nullptr;
};

// ---- Adapters ----------------------------------------------------------------------------------

// A controller as the core sees it. Its `lock` is set before its bus is created.
struct HBAAdapter : Device {
    HBAAdapter(std::string name, const DeviceOps* ops, StorageKind kind, uint32_t number);
    ~HBAAdapter() override;

    // The endings of a command, whose record is the adapter's again. Its buffers are released.
    virtual void Complete(SCSICommand* command) = 0;
    virtual void CompleteWithError(SCSICommand* command) = 0;
    virtual void Aborted(SCSICommand* command) = 0;  // by SCSI_AbortCommand; it never ran
    virtual void Flushed(SCSICommand* command) = 0;  // dropped by a reset or the machine's end

    // Lists the guest's buffers with HBAHosted_AddBuffer. False fails the command.
    virtual bool BuildSGList(SCSICommand* command) = 0;
    // Whether the running guest can be shown one more target. False is logged.
    virtual bool HasRoomFor(uint32_t /*target*/) const { return true; }
    // A target has accepted a RESERVE or RELEASE.
    virtual void Reserved(SCSICommand*) {}
    // The machine is being stopped for a checkpoint, and all targets are idle.
    virtual void Quiesce() {}

    // Records of one type, without an allocation once the pool is warm.
    template <typename Command>
    Command* NewCommand() {
        commandPool.blockSize = sizeof(Command);
        return new (BlockPool_Alloc(&commandPool)) Command;
    }
    static void DeleteCommand(SCSICommand* command) {
        command->~SCSICommand();
        BlockPool_Free(command);
    }

    const StorageKind kind;
    const uint32_t number;  // among those of its kind
    const uint32_t index;   // among all storage adapters
    SCSIBus* bus = nullptr;
    int channel = -1;  // on which the register half hears of hot-plugging; -1: it doesn't
    SCSITag untaggedTag = SCSI_TAG_ORDERED;  // for commands that the guest gave no tag
    BlockPool commandPool;
};

// ---- Buses -------------------------------------------------------------------------------------

struct SCSIBus {
    HBAAdapter* adapter;
    std::vector<std::unique_ptr<SCSIDevice>> targets;  // by id; null where there is none
    uint32_t seqNumber = 0;                            // of the next command
};

// With as many targets as the adapter's type and configuration allow. One for each adapter index.
SCSIBus* SCSI_CreateBus(HBAAdapter* adapter);
// Drops what waits, finishes what runs and destroys the targets.
void SCSI_DestroyBus(SCSIBus* bus);

SCSIDevice* SCSI_GetDevice(const SCSIBus* bus, uint32_t target);  // null also for a bad id
void SCSI_SetDevice(SCSIBus* bus, uint32_t target, std::unique_ptr<SCSIDevice> device);
void SCSI_RemoveDevice(SCSIBus* bus, uint32_t target);  // after finishing its commands

struct SCSIGeometry {
    uint64_t capacity;  // sectors
    uint32_t sectorSize;
    uint32_t heads;
    uint32_t sectorsPerTrack;
};
SCSIGeometry SCSI_GetDeviceGeometry(const SCSIBus* bus, uint32_t target);  // zeros without one
const char* SCSI_GetOpcodeName(const SCSIBus* bus, uint32_t target, uint8_t opcode);

// `target` may be whatever the guest said.
void SCSI_SubmitCommand(SCSIBus* bus, SCSICommand* command, uint32_t target);

// True when the command was still waiting. One that runs is waited for, and ends as usual.
bool SCSI_AbortCommand(SCSIBus* bus, uint64_t ccbAddr);

// All return when the targets are idle. A reset drops the commands that haven't started.
enum class SCSIReset : bool { No, Yes };
enum class SCSILogReset : bool { No, Yes };
void SCSI_FlushDevice(SCSIBus* bus, uint32_t target);
void SCSI_FlushBus(SCSIBus* bus, SCSIReset reset);
void SCSI_ResetDevice(SCSIBus* bus, uint32_t target, SCSILogReset log);
void SCSI_ResetBus(SCSIBus* bus);

// For the adapter's checkpoint operations: its sync, its items, and whether it must be saved again.
[[nodiscard]] bool SCSI_Quiesce(SCSIBus* bus, CheckpointMode mode);
[[nodiscard]] bool SCSI_QuiesceForCheckpoint(SCSIBus* bus);  // in the machine's mode
[[nodiscard]] bool SCSI_Checkpoint(SCSIBus* bus, CheckpointState* state);
// Whether the adapter that is being restored had a target there.
bool SCSI_WasSaved(CheckpointState* state, uint32_t target);
bool SCSI_IsBusy(const SCSIBus* bus);

// ---- For targets -------------------------------------------------------------------------------

void SCSI_SetGood(SCSICommand* command);
// Both set CHECK CONDITION; the second points at a byte of the CDB.
void SCSI_SetSense(SCSICommand* command, SCSISense sense);
void SCSI_SetSenseInvalidField(SCSICommand* command, uint16_t cdbIndex);
// Hands the guest as much of the data as it has asked for and has room for, and sets GOOD.
void SCSI_ReturnData(SCSICommand* command, std::span<const uint8_t> data, size_t allocationLength);

// Writes the texts into standard INQUIRY data, padded with blanks or cut. An empty optional leaves
// its field alone.
void SCSI_FillInquiryIdentity(std::optional<std::string_view> product,
                              std::optional<std::string_view> vendor,
                              std::optional<std::string_view> revision, std::span<uint8_t> data);

// The end of a command that was started.
void SCSI_CommandDone(SCSIDevice* device, SCSICommand* command);
// Starts the waiting commands that may run now.
void SCSIDeviceRunWaiting(SCSIDevice* device);
// Gives back a command that is in no queue, without a result.
void SCSI_DropCommand(SCSICommand* command);
// Delivers successes that were too early: a callback of vmcore/time/vtDelay.h.
void SCSIPostDelayedCmds(void* command, int fromPoll);
