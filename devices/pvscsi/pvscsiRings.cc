// The rings of a PVSCSI adapter, and the requests on them.
//
// The guest can change its memory at any time. Each descriptor is copied before it is looked at,
// and indices are only ever used modulo the size of a ring that the adapter has recorded itself.
#include <algorithm>
#include <atomic>
#include <bit>

#include "devices/pvscsi/pvscsiInt.h"
#include "devices/scsi/hbaHosted.h"
#include "devices/scsi/scsiDevice.h"
#include "lib/config/configDB.h"
#include "lib/log/guestLog.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/hwversionQEV.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

// Bounds the walk through a guest's list: a chain entry may point back at its own list, and
// without a limit ListWalk::Next would follow it forever. 128 chains are followed, the 129th ends
// the walk.
constexpr uint32_t kMaxChains = 128;
// The largest request ring has as many entries, and a driver no more requests under way.
constexpr uint32_t kMaxInFlight = 1024;

// Each command here is created as this type by PVSCSISubmit, which is what makes the casts down
// from SCSICommand valid. The request is a private copy, so later steps see the same values
// whatever the guest does to its descriptor.
struct PVSCSICommand : SCSICommand {
    PVSCSIRequestDescriptor request;
    uint64_t completionAddress;  // 0: the ring
};

// False means that the range isn't valid, and then the record is left as it was.
template <typename Record>
bool ReadGuest(const PVSCSIAdapter& adapter, uint64_t address, Record* record) {
    if (!PhysMem_IsValidRange(address, sizeof *record)) {
        return false;
    }
    Hba_PhysMemRead(address, record, sizeof *record, adapter.shared->requester);
    return true;
}
// The type of the record decides how many bytes are written: a uint32_t changes a single index, a
// PVSCSIRingState all three dwords.
template <typename Record>
bool WriteGuest(const PVSCSIAdapter& adapter, uint64_t address, const Record& record) {
    return Hba_PhysMemWrite(address, &record, sizeof record, adapter.shared->requester);
}

// With 4 KB pages, state page 0x1234 and offset 0x80 give 0x1234080. The producer index comes
// first in PVSCSIRingState, so this is its address too.
uint64_t StateAddress(const PVSCSIAdapter& adapter, const PVSCSIRing& ring) {
    return adapter.statePage * kPageSize + ring.stateOffset;
}
// Takes one copy of the indices, on which the caller bases all of its decisions. The page number
// is compared first, since kPVSCSINoPage must not be made into an address.
bool ReadState(const PVSCSIAdapter& adapter, const PVSCSIRing& ring, PVSCSIRingState* state) {
    if (adapter.statePage != kPVSCSINoPage &&
        ReadGuest(adapter, StateAddress(adapter, ring), state)) {
        return true;
    }
    GUEST_LOG("PVSCSI: Failed to map rings state ppn 0x%lx\n", adapter.statePage);
    return false;
}

// ---- Setting up --------------------------------------------------------------------------------

void DropRing(PVSCSIRing* ring) {
    // Zero pages stand for a ring that doesn't exist, here as well as in checkpoints.
    ring->numPages = 0;
    ring->pages.fill(kPVSCSINoPage);
}

// Indices run through all 32-bit values and wrap to 0. The entry they select goes on without a
// jump only if the number of entries divides 2^32, hence powers of two. Zero passes, and the
// caller decides what it means: 3 fails, and so does 64 where 32 is the most.
bool CheckNumPages(const char* name, uint32_t numPages, uint32_t most) {
    if (numPages != 0 && !std::has_single_bit(numPages)) {
        GUEST_LOG("PVSCSI: %s (%u) is not a power of 2.\n", name, numPages);
        return false;
    }
    if (numPages > most) {
        GUEST_LOG("PVSCSI: %s (%u) is too large.\n", name, numPages);
        return false;
    }
    return true;
}

// Without the option, page numbers must fit in 32 bits: 0xFFFFFFFF passes, 0x100000000 doesn't.
// Whether the pages exist is only found out by StartRing.
bool CheckPages(const char* name, std::span<const uint64_t> pages) {
    if (HWVersionQEV_ConfigGetBool("mmu.pa44")) {
        return true;
    }
    for (size_t i = 0; i < pages.size(); i++) {
        if (pages[i] > UINT32_MAX) {
            GUEST_LOG("PVSCSI: %s[%zu]=0x%lx is too large\n", name, i, pages[i]);
            return false;
        }
    }
    return true;
}

// Zeroes the pages, and stores the number of entries.
bool StartRing(const PVSCSIAdapter& adapter, const PVSCSIRing& ring, const char* name,
               const char* what) {
    // The pages needn't be adjacent, so each is checked on its own. A failure leaves the earlier
    // pages zeroed and the state unwritten; the caller then has to drop the ring.
    for (uint32_t i = 0; i < ring.numPages; i++) {
        if (!PhysMem_IsValidRange(ring.pages[i] * kPageSize, kPageSize)) {
            GUEST_LOG("PVSCSI: Failed to %s ppn 0x%lx\n", what, ring.pages[i]);
            return false;
        }
        PhysMem_Zero(ring.pages[i] * kPageSize, kPageSize, adapter.shared->requester);
    }
    // For a power of two, the number of trailing zeros is the logarithm: 256 entries give 8. The
    // indices that aren't named become 0, so the ring starts out empty.
    const PVSCSIRingState state = {.entriesLog2 =
                                       static_cast<uint32_t>(std::countr_zero(ring.NumEntries()))};
    GUEST_LOG("PVSCSI: %s: %u entries, eSz=%zu, %u pages\n", name, ring.NumEntries(),
              kPageSize / ring.entriesPerPage, ring.numPages);
    return WriteGuest(adapter, StateAddress(adapter, ring), state);
}

// ---- Completions -------------------------------------------------------------------------------

// Changes the bit of a pair that is set: see PVSCSI_REG_INTERRUPT_STATUS.
void Raise(PVSCSIShared* shared, uint32_t pair) {
    // The lowest bit of the pair: 0x1 for completions (0x3), 0x4 for messages (0xC).
    const uint32_t first = pair & -pair;
    const uint32_t set = shared->interruptStatus & pair;
    // For messages, a status without either bit gets 0x4, then 0xC - 0x4 = 0x8, then 0x4 again. If
    // a driver reads 0x4 and a message arrives before it writes 0x4 back, 0x8 is what stays set.
    // Bits outside the pair are kept.
    shared->interruptStatus = (shared->interruptStatus & ~pair) | (set == 0 ? first : pair - set);
    shared->UpdateInterrupt();
}

// After Full, the caller's state holds the indices that were found. After Unreachable, it may not
// have been filled at all.
enum class PostResult { Done, Full, Unreachable };

// Adds one record for the guest: reads the indices, checks for room, writes the record, and only
// then moves the producer index.
template <typename Record>
PostResult Post(const PVSCSIAdapter& adapter, const PVSCSIRing& ring, const Record& record,
                PVSCSIRingState* state) {
    if (!ReadState(adapter, ring, state)) {
        return PostResult::Unreachable;
    }
    // Unsigned subtraction stays right when the producer has wrapped: 2 - 0xFFFFFFFE is 4 entries
    // in use. A consumer index ahead of the producer gives a huge difference, and so counts as
    // full.
    if (state->producer - state->consumer >= ring.NumEntries()) {
        return PostResult::Full;
    }
    const uint64_t address = ring.AddressOf(state->producer);
    if (!WriteGuest(adapter, address, record)) {
        GUEST_LOG("PVSCSI: Failed to map cmp ppn 0x%lx\n", address / kPageSize);
        return PostResult::Unreachable;
    }
    // The guest may be polling the index.
    std::atomic_thread_fence(std::memory_order_release);
    // The index must follow the record, or a polling guest would read an entry that isn't there
    // yet. Only this dword is written back: the consumer index belongs to the guest, which may
    // have moved it since the state was read.
    const uint32_t next = state->producer + 1;
    return WriteGuest(adapter, StateAddress(adapter, ring), next) ? PostResult::Done
                                                                  : PostResult::Unreachable;
}

// Complete, CompleteWithError, Aborted and Refuse all come here to report a command to the guest
// and release it. The statuses have to be set before, since they are copied into the descriptor.
// The command is gone on return.
void End(PVSCSIAdapter* adapter, SCSICommand* ended, uint32_t senseLength) {
    const auto& command = *static_cast<PVSCSICommand*>(ended);
    const PVSCSICompletionDescriptor descriptor = {
        .context = command.request.context,
        .dataLength = command.btstat == SCSI_HOST_OK ? command.BytesTransferred() : 0,
        .senseLength = senseLength,
        .hostStatus = command.btstat,
        .scsiStatus = command.sdstat};
    // Left unset, because it is only logged after Full, when Post has read it.
    PVSCSIRingState state;
    // Requests from PVSCSI_ISSUE carry their own address and must leave the completion ring alone.
    // PVSCSIPostDirectly raises the interrupt itself.
    if (command.completionAddress != 0) {
        PVSCSIPostDirectly(adapter, command.completionAddress, descriptor);
    } else {
        if (Post(*adapter, adapter->completions, descriptor, &state) == PostResult::Full) {
            GUEST_LOG("PVSCSI: No more room on completion ring: %u/%u/%u\n", state.producer,
                      state.consumer, state.entriesLog2);
        }
        // Raised even if the completion couldn't be posted.
        Raise(adapter->shared, kPVSCSICompletionInterrupts);
    }
    // Has to be last: it deletes the object that command refers to.
    adapter->Flushed(ended);
}

// Returns the bytes that the guest gets. Without a buffer, it can ask for the sense data.
uint32_t DeliverSense(const PVSCSICommand& command) {
    // Sense data only goes with a check condition, and only if the device has supplied some.
    if (command.sdstat != SCSI_STATUS_CHECK_CONDITION || command.senseLen == 0) {
        return 0;
    }
    // The shorter of the two lengths: 18 bytes of sense data fill a buffer of 96 only in part, and
    // are cut to 8 in a buffer of 8.
    const uint32_t length = std::min(command.request.senseLength, command.senseLen);
    // senseLen isn't 0 here, so it is the guest's buffer that has no room. The data is left with
    // the device instead of being lost.
    if (length == 0) {
        SCSIDevice_SetPendingSense(command.device, command.Sense());
        return 0;
    }
    // If the write fails, the completion reports 0 bytes, so that the driver doesn't take old
    // contents of its buffer for sense data.
    return Hba_PhysMemWrite(command.request.senseAddress, command.sense, length, command.requester)
               ? length
               : 0;
}

// ---- Requests ----------------------------------------------------------------------------------

SCSITag TagOf(uint8_t message) {
    // The byte comes from the guest. Only the two values compared here are cast; whatever else it
    // holds, 0 included, becomes a simple tag.
    return message == SCSI_TAG_ORDERED || message == SCSI_TAG_HEAD_OF_QUEUE
               ? static_cast<SCSITag>(message)
               : SCSI_TAG_SIMPLE;
}

// The order of the tests settles contradictory flags: NO_DATA wins over TO_HOST, and TO_HOST over
// TO_DEVICE.
SCSIDirection DirectionOf(const PVSCSIAdapter& adapter, const PVSCSIRequestDescriptor& request) {
    if ((request.flags & PVSCSI_REQUEST_NO_DATA) != 0) {
        return SCSI_DIRECTION_NONE;
    }
    if ((request.flags & PVSCSI_REQUEST_TO_HOST) != 0) {
        return SCSI_DIRECTION_IN;
    }
    if ((request.flags & PVSCSI_REQUEST_TO_DEVICE) != 0) {
        return SCSI_DIRECTION_OUT;
    }
    const SCSIDevice* const device = SCSI_GetDevice(adapter.bus, request.target);
    if (device == nullptr) {
        return SCSI_DIRECTION_NONE;
    }
    const SCSIDirection direction = device->TransferDirection(request.cdb[0]);
    // An opcode for which the device names no direction, but which comes with a length, is treated
    // as a read. With length 0 it stays without data.
    return direction == SCSI_DIRECTION_NONE && request.dataLength != 0 ? SCSI_DIRECTION_IN
                                                                       : direction;
}

// Ends a command that never reaches the bus.
void Refuse(PVSCSIAdapter* adapter, PVSCSICommand* command, SCSIHostStatus hostStatus,
            SCSIStatus scsiStatus) {
    command->btstat = hostStatus;
    command->sdstat = scsiStatus;
    // Deletes the command, so the caller must return at once.
    End(adapter, command, 0);
}

// Reads lists of buffers entry by entry, a batch at a time.
class ListWalk {
  public:
    ListWalk(const PVSCSIAdapter& adapter, uint64_t address)
        : adapter_(adapter), address_(address) {}

    // Null when the guest's list is wrong.
    const PVSCSISGEntry* Next() {
        // Goes round again only for chain entries, which the caller never sees. The result points
        // into the batch and holds until the next call. After null the walk must not be continued,
        // since the batch may not have been filled.
        while (true) {
            // True at the start of a list, when both are 0, and when a batch is used up.
            if (next_ == count_ && !Fetch()) {
                return nullptr;
            }
            const PVSCSISGEntry& entry = batch_[next_++];
            if ((entry.flags & PVSCSISGEntry::kChain) == 0) {
                return &entry;
            }
            if (++numChains_ > kMaxChains) {
                GUEST_LOG("PVSCSI: s/g table contains too many chained segments.\n");
                return nullptr;
            }
            address_ = entry.address;
            // A count of 0 makes the next round fetch, and tells Fetch that a list starts here,
            // which may be at the beginning of a page.
            next_ = count_ = 0;
        }
    }

  private:
    bool Fetch() {
        // Whole entries up to the end of the page: from offset 0xFC0, 64 bytes are left, which is
        // 4 entries. From 0xFF8 there are 8 bytes and so none, and the list is refused.
        const uint64_t inPage = (kPageSize - address_ % kPageSize) / sizeof(PVSCSISGEntry);
        // If a batch came before and the address is now at a page boundary, the list has run to
        // the end of its page without a chain entry. At the start of a list, the same address is
        // fine.
        if (inPage == 0 || (count_ != 0 && address_ % kPageSize == 0)) {
            GUEST_LOG("PVSCSI: Invalid s/g segment. Segment crosses a page boundary.\n");
            return false;
        }
        // The batch may reach past the guest's last entry, as the length of the list isn't known
        // here. It stays within the page, and the caller stops asking once it has all the bytes.
        count_ = std::min<uint64_t>(inPage, std::size(batch_));
        next_ = 0;
        if (!PhysMem_IsValidRange(address_, count_ * sizeof(PVSCSISGEntry))) {
            GUEST_LOG("PVSCSI: Failed to map s/g table 0x%lx\n", address_);
            return false;
        }
        Hba_PhysMemRead(address_, batch_, count_ * sizeof(PVSCSISGEntry),
                        adapter_.shared->requester);
        address_ += count_ * sizeof(PVSCSISGEntry);
        return true;
    }

    const PVSCSIAdapter& adapter_;
    uint64_t address_;  // behind the batch
    size_t count_ = 0;  // 0: at the start of a list
    size_t next_ = 0;
    uint32_t numChains_ = 0;
    PVSCSISGEntry batch_[32];
};

// The page numbers have two layouts in a checkpoint, one array or one item for each page, and the
// virtual hardware version selects between them.
bool CheckpointRing(CheckpointState* state, const std::string& name, std::span<uint64_t> pages) {
    if (HWVersionQEV_ConfigGetBool("virtualHW.atLeast11")) {
        return Checkpoint_PageNumArray(state, name, pages);
    }
    for (size_t i = 0; i < pages.size(); i++) {
        if (!Checkpoint_PPN(state, {name, i}, &pages[i])) {
            return false;
        }
    }
    return true;
}

// The rule of CheckNumPages for numbers out of a checkpoint. They have to meet it too, since
// numPages tells how much of the pages array is in use.
bool IsPossible(const PVSCSIRing& ring, uint32_t most) {
    return ring.numPages == 0 || (std::has_single_bit(ring.numPages) && ring.numPages <= most);
}

}  // namespace

// ---- Rings -------------------------------------------------------------------------------------

void PVSCSIDropRings(PVSCSIAdapter* adapter) {
    adapter->statePage = kPVSCSINoPage;
    DropRing(&adapter->requests);
    DropRing(&adapter->completions);
    DropRing(&adapter->messages);
}

bool PVSCSISetupRings(PVSCSIAdapter* adapter, const PVSCSIRingsArguments& arguments) {
    // The names are bound by position, so their order must be that of the fields in
    // PVSCSIRingsArguments.
    const auto& [requestPages, completionPages, statePage, requestRing, completionRing] = arguments;
    // Dropped before anything is checked: a setup that fails leaves the adapter without rings, not
    // with the previous ones.
    PVSCSIDropRings(adapter);
    // The counts have to be checked first, because the spans further down are as long as they say:
    // 40 pages would read beyond the 32 of the arguments. Zero passes CheckNumPages and is refused
    // here, as both rings are needed.
    if (!CheckNumPages("reqRingNumPages", requestPages, kPVSCSIMaxRingPages) ||
        !CheckNumPages("cmpRingNumPages", completionPages, kPVSCSIMaxRingPages) ||
        requestPages == 0 || completionPages == 0 ||
        !CheckPages("ringsStatePPN", {&statePage, 1}) ||
        !CheckPages("reqRingPPN", {requestRing, requestPages}) ||
        !CheckPages("cmpRingPPN", {completionRing, completionPages})) {
        return false;
    }
    adapter->statePage = statePage;
    adapter->requests.numPages = requestPages;
    std::copy_n(requestRing, requestPages, adapter->requests.pages.begin());
    adapter->completions.numPages = completionPages;
    std::copy_n(completionRing, completionPages, adapter->completions.pages.begin());
    // Without bus mastering guest memory isn't touched: the rings are recorded, but neither zeroed
    // nor given a state.
    if (adapter->shared->busMaster == 0) {
        return true;
    }
    if (!PhysMem_IsValidRange(statePage * kPageSize, kPageSize)) {
        GUEST_LOG("PVSCSI: Failed to zero rings state ppn 0x%lx\n", statePage);
        PVSCSIDropRings(adapter);
        return false;
    }
    // Must come before StartRing, which stores each ring's number of entries in this page.
    PhysMem_Zero(statePage * kPageSize, kPageSize, adapter->shared->requester);
    if (!StartRing(*adapter, adapter->requests, "ReqRing", "zero req") ||
        !StartRing(*adapter, adapter->completions, "CmpRing", "zero cmp")) {
        PVSCSIDropRings(adapter);
        return false;
    }
    return true;
}

bool PVSCSISetupMessageRing(PVSCSIAdapter* adapter, const PVSCSIMessageRingArguments& arguments) {
    PVSCSIRing& ring = adapter->messages;
    DropRing(&ring);
    if (!adapter->TakesRequests()) {
        return false;
    }
    // Shows the guest an empty state with entriesLog2 0, which is what remains if the arguments
    // are refused or ask for no ring. StartRing overwrites it otherwise.
    WriteGuest(*adapter, StateAddress(*adapter, ring), PVSCSIRingState{});
    if (!CheckNumPages("msgRingNumPages", arguments.pages, kPVSCSIMaxMessageRingPages) ||
        !CheckPages("msgRingPPN", {arguments.ring, arguments.pages})) {
        return false;
    }
    if (arguments.pages == 0) {
        return true;
    }
    ring.numPages = arguments.pages;
    std::copy_n(arguments.ring, arguments.pages, ring.pages.begin());
    if (!StartRing(*adapter, ring, "MsgRing", "map msg")) {
        DropRing(&ring);
        return false;
    }
    return true;
}

void PVSCSIServeRequests(PVSCSIAdapter* adapter) {
    const PVSCSIRing& ring = adapter->requests;
    // One call takes at most as many requests as the ring has entries, so a guest that keeps
    // adding some can't hold it here without end. Whether the adapter still takes requests is
    // asked again before each one.
    for (uint32_t taken = 0; adapter->TakesRequests() && taken < ring.NumEntries(); taken++) {
        PVSCSIRingState state;
        if (!ReadState(*adapter, ring, &state) || state.consumer == state.producer) {
            return;
        }
        const uint64_t address = ring.AddressOf(state.consumer);
        PVSCSIRequestDescriptor descriptor;
        if (!ReadGuest(*adapter, address, &descriptor)) {
            GUEST_LOG("PVSCSI: Failed to map req ppn 0x%lx\n", address / kPageSize);
            return;
        }
        // First, since another virtual CPU may kick the adapter while this request is submitted.
        const uint32_t next = state.consumer + 1;
        // Writes the consumer index alone, since the guest may be raising the producer index next
        // to it. The entry can be reused from now on, which does no harm as the descriptor has
        // been copied.
        WriteGuest(*adapter, StateAddress(*adapter, ring) + offsetof(PVSCSIRingState, consumer),
                   next);
        PVSCSISubmit(adapter, descriptor, 0);
    }
}

// Each pair is producer/consumer, then entriesLog2 in brackets. REQ: 70/64 (8) means that 6
// requests wait in a ring of 256 entries.
void PVSCSILogRings(const PVSCSIAdapter& adapter) {
    PVSCSIRingState request, completion;
    if (ReadState(adapter, adapter.requests, &request) &&
        ReadState(adapter, adapter.completions, &completion)) {
        GUEST_LOG("PVSCSI: AbortCmd: REQ: %u/%u (%u) -- CMP: %u/%u (%u)\n", request.producer,
                  request.consumer, request.entriesLog2, completion.producer, completion.consumer,
                  completion.entriesLog2);
    }
}

void PVSCSIClearCallThreshold(PVSCSIAdapter* adapter) {
    if (adapter->TakesRequests()) {
        // A typed constant, so that WriteGuest writes exactly the four bytes of callThreshold.
        constexpr uint32_t kNone = 0;
        Log("PVSCSI: scsi%u: Disable reqCallThreshold\n", adapter->number);
        if (!WriteGuest(*adapter,
                        adapter->statePage * kPageSize + offsetof(PVSCSIRingsState, callThreshold),
                        kNone)) {
            Log("PVSCSI: Failed to map rings state ppn 0x%lx\n", adapter->statePage);
        }
    }
}

bool PVSCSICheckpointRings(CheckpointState* state, PVSCSIAdapter* adapter) {
    PVSCSIRing& requests = adapter->requests;
    PVSCSIRing& completions = adapter->completions;
    PVSCSIRing& messages = adapter->messages;
    // Stops at the first item that fails. The checks at the end accept only numbers of pages that
    // a setup could have recorded, and a request ring only together with a completion ring.
    return Checkpoint_Uint32(state, "reqRingNumPages", &requests.numPages) &&
           Checkpoint_Uint32(state, "cmpRingNumPages", &completions.numPages) &&
           Checkpoint_PPN(state, "ringsStatePPN", &adapter->statePage) &&
           Checkpoint_Uint32(state, "msgRingNumPages", &messages.numPages) &&
           CheckpointRing(state, "reqRingPPN", requests.pages) &&
           CheckpointRing(state, "cmpRingPPN", completions.pages) &&
           CheckpointRing(state, "msgRingPPN",
                          std::span(messages.pages).first(kPVSCSIMaxMessageRingPages)) &&
           IsPossible(requests, kPVSCSIMaxRingPages) &&
           IsPossible(completions, kPVSCSIMaxRingPages) &&
           IsPossible(messages, kPVSCSIMaxMessageRingPages) &&
           (requests.numPages == 0) == (completions.numPages == 0);
}

// ---- Requests ----------------------------------------------------------------------------------

void PVSCSISubmit(PVSCSIAdapter* adapter, const PVSCSIRequestDescriptor& descriptor,
                  uint64_t completionAddress) {
    auto* const command = adapter->NewCommand<PVSCSICommand>();
    // Counted before the first check, because refused commands are taken off again as well, by
    // Flushed at the end of End.
    adapter->numInFlight++;
    command->request = descriptor;
    command->completionAddress = completionAddress;
    command->ccbAddr = descriptor.context;
    std::copy(std::begin(descriptor.cdb), std::end(descriptor.cdb), command->cdb.begin());
    command->cdbLen = descriptor.cdbLength;
    // In the common form of the eight-byte LUN, the second byte holds the number. The others
    // aren't looked at.
    command->lun = descriptor.lun[1];
    command->tag = TagOf(descriptor.tag);
    command->requester = adapter->shared->requester;
    // The known flags make up 0x1D, so 0x02 is refused, and 0x0A too although it contains TO_HOST.
    if ((descriptor.flags & ~PVSCSI_REQUEST_FLAGS) != 0) {
        GUEST_LOG("PVSCSI: Failing request with unimplemented flag. (flags=0x%x)\n",
                  descriptor.flags);
        return Refuse(adapter, command, SCSI_HOST_INVALID_PARAMETER, SCSI_STATUS_GOOD);
    }
    if (descriptor.bus != 0) {
        GUEST_LOG("PVSCSI: Failing request to bus=%u\n", descriptor.bus);
        return Refuse(adapter, command, SCSI_HOST_SELECTION_TIMEOUT, SCSI_STATUS_GOOD);
    }
    // The command has already counted itself: the 1024th goes on, the 1025th gets BUSY, on which a
    // driver can try again later.
    if (adapter->numInFlight > kMaxInFlight) {
        return Refuse(adapter, command, SCSI_HOST_OK, SCSI_STATUS_BUSY);
    }
    command->xferType = DirectionOf(*adapter, descriptor);
    SCSI_SubmitCommand(adapter->bus, command, descriptor.target);
}

bool PVSCSIAdapter::BuildSGList(SCSICommand* command) {
    const PVSCSIRequestDescriptor& request = static_cast<PVSCSICommand*>(command)->request;
    uint64_t remaining = request.dataLength;
    // Buffers have 32-bit lengths. Without this check, the cast below would turn 0x100000000 bytes
    // into 0.
    if (remaining > UINT32_MAX) {
        return false;
    }
    if ((request.flags & PVSCSI_REQUEST_SG_LIST) == 0) {
        HBAHosted_AddBuffer(command, request.dataAddress, static_cast<uint32_t>(remaining));
        return true;
    }
    ListWalk walk(*this, request.dataAddress);
    // The list has no count of its own; the request's length ends the walk, and a length of 0
    // reads no entry. Entries of length 0 bring the end no closer, but the page's end and the
    // limit on chains still stop the walk.
    while (remaining != 0) {
        const PVSCSISGEntry* const entry = walk.Next();
        if (entry == nullptr) {
            return false;
        }
        // The last entry is cut to what is left: 10000 bytes over entries of 4096 take 4096, 4096
        // and 1808.
        const auto length = static_cast<uint32_t>(std::min<uint64_t>(entry->length, remaining));
        HBAHosted_AddBuffer(command, entry->address, length);
        remaining -= length;
    }
    return true;
}

void PVSCSIAdapter::Complete(SCSICommand* command) { End(this, command, 0); }

void PVSCSIAdapter::CompleteWithError(SCSICommand* command) {
    // The sense data is delivered while the command still exists, and its length goes into the
    // completion.
    End(this, command, DeliverSense(*static_cast<PVSCSICommand*>(command)));
}

void PVSCSIAdapter::Aborted(SCSICommand* command) {
    GUEST_LOG("PVSCSI: cmd 0x%lx aborted\n", command->ccbAddr);
    command->btstat = SCSI_HOST_OK;
    command->sdstat = SCSI_STATUS_TASK_ABORTED;
    // The residual covers the whole buffer, so that the completion doesn't claim any moved bytes.
    command->residual = static_cast<uint32_t>(command->iov.numBytes);
    End(this, command, 0);
}

// Releases a command without telling the guest. It must run exactly once for each command, or
// numInFlight no longer matches what is under way.
void PVSCSIAdapter::Flushed(SCSICommand* command) {
    numInFlight--;
    DeleteCommand(command);
}

void PVSCSIPostDirectly(PVSCSIAdapter* adapter, uint64_t address,
                        PVSCSICompletionDescriptor descriptor) {
    // The descriptor is passed by value, so this changes only the copy that goes to the guest.
    descriptor.context = 0;
    if (!WriteGuest(*adapter, address, descriptor)) {
        GUEST_LOG("PVSCSI: Failed to post BIOS completion at 0x%lx\n", address);
    }
    Raise(adapter->shared, kPVSCSICompletionInterrupts);
}

// ---- Messages ----------------------------------------------------------------------------------

void PVSCSIPostMessage(PVSCSIAdapter* adapter, PVSCSIMessageType type, uint32_t target) {
    const char* const what = type == PVSCSI_TARGET_ADDED ? "ADDED" : "REMOVED";
    Log("PVSCSI: MSG: device scsi%u:%u %s\n", adapter->number, target, what);
    if (adapter->shared->revision < 2 || !ConfigDB_GetBool(true, "pvscsi.notificationEnabled")) {
        Log("PVSCSI: msg notification disabled (h/w rev #%u)\n", adapter->shared->revision);
        return;
    }
    PVSCSIRingState state = {};
    const PVSCSIMessageDescriptor descriptor = {.type = type, .target = target};
    // Unlike End, this interrupts only when a message has really been posted. Otherwise the
    // message is dropped and not tried again.
    switch (Post(*adapter, adapter->messages, descriptor, &state)) {
        case PostResult::Done:
            // The state was read before the index moved, so this is the index of the entry just
            // filled.
            Log("PVSCSI: Posting device %s msg at prodIdx=%u\n", what, state.producer);
            return Raise(adapter->shared, kPVSCSIMessageInterrupts);
        case PostResult::Full:
            Log("PVSCSI: No more room on message ring: %u/%u/%u\n", state.producer, state.consumer,
                state.entriesLog2);
            Log("PVSCSI: Dropping device %s msg because msg ring full\n", what);
            return;
        case PostResult::Unreachable:
            return;
    }
}
