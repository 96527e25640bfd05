#include "devices/crosstalk/vmciQueuePair.h"

#include <algorithm>
#include <atomic>
#include <list>
#include <utility>

#include "devices/crosstalk/vmciInt.h"
#include "lib/log/guestLog.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/page.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/host/vmciUser.h"

namespace {

constexpr uint64_t kMaxPages = 0x8000;  // of all queue pairs
constexpr uint32_t kFlagLocal = 0x2;

std::list<VMCIQueuePairRef> pairs;  // in the order of their allocation
uint64_t usedPages = 0;

auto Find(VMCIHandle handle) {
    return std::ranges::find_if(pairs, [=](const auto& pair) { return pair->handle == handle; });
}

// ---- Rings -------------------------------------------------------------------------------------

// What the guest shares of a header page.
struct Header {
    uint64_t handle;
    uint64_t producerTail;
    uint64_t consumerHead;
};
static_assert(sizeof(Header) == 24);

class HeaderMapping {
  public:
    explicit HeaderMapping(uint64_t page) {
        PhysMem_Get(page * kPageSize, sizeof(Header), PHYSMEM_READ_WRITE, PHYSMEM_REQUESTER_CHIPSET,
                    &handle_);
    }
    ~HeaderMapping() { PhysMem_Release(&handle_); }
    HeaderMapping(const HeaderMapping&) = delete;
    HeaderMapping& operator=(const HeaderMapping&) = delete;

    std::atomic_ref<uint64_t> Tail() const { return std::atomic_ref(Get()->producerTail); }
    std::atomic_ref<uint64_t> Head() const { return std::atomic_ref(Get()->consumerHead); }

  private:
    Header* Get() const { return reinterpret_cast<Header*>(handle_.data); }

    PhysMemHandle handle_;
};

enum class Direction { Produce, Consume };

// One of the queues, with both headers mapped.
class Ring {
  public:
    Ring(const VMCIQueuePair& pair, Direction direction)
        : pages_(std::span(pair.pages)
                     .subspan(direction == Direction::Produce ? pair.numProducePages : 0)),
          size_(direction == Direction::Produce ? pair.ProduceSize() : pair.ConsumeSize()),
          own_(pair.pages[pair.numProducePages]),
          guest_(pair.pages[0]),
          isOurs_(direction == Direction::Produce) {
        tail = (isOurs_ ? own_ : guest_).Tail().load(std::memory_order_acquire);
        head = (isOurs_ ? guest_ : own_).Head().load(std::memory_order_acquire);
    }

    bool IsValid() const { return tail < size_ && head < size_; }
    uint64_t Ready() const { return tail >= head ? tail - head : size_ - head + tail; }
    uint64_t Free() const { return size_ - 1 - Ready(); }

    void Write(std::span<const uint8_t> data) {
        Transfer(tail, data.size(), [&](uint64_t address, size_t done, size_t length) {
            PhysMem_Write(address, data.data() + done, length, 0, PHYSMEM_REQUESTER_CHIPSET);
        });
        own_.Tail().store((tail + data.size()) % size_, std::memory_order_release);
    }
    void Read(std::span<uint8_t> buffer) {
        Transfer(head, buffer.size(), [&](uint64_t address, size_t done, size_t length) {
            PhysMem_Read(address, buffer.data() + done, length, 0, PHYSMEM_REQUESTER_CHIPSET);
        });
    }
    void Advance(size_t length) {
        own_.Head().store((head + length) % size_, std::memory_order_release);
    }

    uint64_t tail = 0;
    uint64_t head = 0;

  private:
    // In pieces of pages that follow one another.
    template <typename Copy>
    void Transfer(uint64_t offset, size_t length, const Copy& copy) {
        for (size_t done = 0; done < length;) {
            const uint64_t first = 1 + offset / kPageSize;  // behind the header
            const uint64_t most = std::min<uint64_t>(length - done, size_ - offset);
            uint64_t piece = kPageSize - offset % kPageSize;
            for (uint64_t next = first + 1; piece < most && pages_[next] == pages_[next - 1] + 1;
                 next++) {
                piece += kPageSize;
            }
            piece = std::min(piece, most);
            copy(pages_[first] * kPageSize + offset % kPageSize, done, piece);
            done += piece;
            offset = (offset + piece) % size_;
        }
    }

    const std::span<const uint64_t> pages_;
    const uint64_t size_;
    const HeaderMapping own_;  // that we write
    const HeaderMapping guest_;
    const bool isOurs_;
};

int64_t Take(VMCIQueuePair* pair, std::span<uint8_t> buffer, bool advance) {
    if (pair->detached) {
        return VMCI_ERROR_DETACHED;
    }
    Ring ring(*pair, Direction::Consume);
    if (!ring.IsValid()) {
        return VMCI_ERROR_INVALID_SIZE;
    }
    const uint64_t length = std::min<uint64_t>(buffer.size(), ring.Ready());
    if (ring.Ready() == 0) {
        return VMCI_ERROR_QUEUE_EMPTY;
    }
    ring.Read(buffer.first(length));
    if (advance) {
        ring.Advance(length);
    }
    return static_cast<int64_t>(length);
}

int64_t Count(const VMCIQueuePair& pair, Direction direction, uint64_t (Ring::*count)() const) {
    if (pair.detached) {
        return 0;
    }
    const Ring ring(pair, direction);
    return ring.IsValid() ? static_cast<int64_t>((ring.*count)())
                          : int64_t{VMCI_ERROR_INVALID_SIZE};
}

int32_t GetIndexes(const VMCIQueuePair& pair, Direction direction, uint64_t* tail, uint64_t* head) {
    if (pair.detached) {
        return VMCI_ERROR_DETACHED;
    }
    const Ring ring(pair, direction);
    *tail = ring.tail;
    *head = ring.head;
    return ring.IsValid() ? VMCI_SUCCESS : VMCI_ERROR_INVALID_SIZE;
}

// ---- Other machines ----------------------------------------------------------------------------

void Unmap(VMCIQueuePair* pair) {
    if (std::exchange(pair->isMapped, false)) {
        PhysMem_Release(&pair->mapping);
    }
}

bool Map(VMCIQueuePair* pair) {
    pair->isMapped =
        PhysMem_MapGuestPages(pair->pages.data(), pair->pages.size(), PHYSMEM_READ_WRITE,
                              PHYSMEM_REQUESTER_CHIPSET, nullptr, &pair->mapping);
    return pair->isMapped;
}

int32_t GiveToHost(VMCIQueuePair* pair, uint32_t flags) {
    if (!Map(pair)) {
        GUEST_LOG("VMCI QueuePair: QueuePairPageStoreMap failed (res=%d).\n", VMCI_ERROR_NO_MEM);
        return VMCI_ERROR_NO_MEM;
    }
    VMCIQueuePairAlloc record = {.handle = pair->handle.Word(),
                                 .peer = pair->peer,
                                 .flags = flags,
                                 .produceSize = pair->guestProduceSize,
                                 .consumeSize = pair->guestConsumeSize,
                                 .address = reinterpret_cast<uintptr_t>(pair->mapping.data),
                                 .numPages = pair->pages.size(),
                                 .result = 0};
    const int32_t result = VMMon_VMCIQueuePairAlloc(&record);
    if (result < 0) {
        GUEST_LOG("VMCI QueuePair: VMMon_VMCIQueuePairAlloc failed (res=%d).\n", result);
        Unmap(pair);
    }
    return result;
}

int32_t TakeFromHost(const VMCIQueuePair& pair) {
    VMCIQueuePairDetach record = {pair.handle.Word(), 0};
    return VMMon_VMCIQueuePairDetach(&record);
}

// Detaches the guest, whether it has asked for that or not.
int32_t Release(const VMCIQueuePairRef& pair) {
    if (pair->peer == kVMCIHostContext) {
        VMCIDevice_DispatchEvent(VMCI_EVENT_PEER_DETACHED, pair->handle);
    } else if (!pair->restored) {
        const int32_t result = TakeFromHost(*pair);
        if (result < 0) {
            GUEST_LOG("VMCI QueuePair: VMMon_VMCIQueuePairDetach failed, result = %d\n", result);
            return result;
        }
    }
    Unmap(pair.get());
    pair->detached = true;
    usedPages -= pair->pages.size();
    pairs.remove(pair);
    return VMCI_SUCCESS;
}

// ---- Requests of the guest ---------------------------------------------------------------------

constexpr uint64_t PagesOf(uint64_t size) { return size / kPageSize + (size % kPageSize != 0); }

bool ArePagesUsable(std::span<const uint64_t> pages) {
    for (const uint64_t page : pages) {
        if (page > UINT32_MAX || !PhysMem_ArePagesValid(&page, 1)) {
            GUEST_LOG("VMCI QueuePair: Invalid PPN (%lx).\n", page);
            return false;
        }
        const uint64_t bpn = PhysMem_GPPNToBPN(page, PHYSMEM_READ_WRITE, PHYSMEM_REQUESTER_CHIPSET);
        if (bpn == kPhysMemNoBPN || bpn >> 32 != kPhysMemMainMemory) {
            GUEST_LOG("VMCI QueuePair: QueuePair can be on main memory only.\n");
            return false;
        }
    }
    return true;
}

void InitHeader(uint64_t page, VMCIHandle handle) {
    const Header header = {handle.Word(), 0, 0};
    PhysMem_Write(page * kPageSize, &header, sizeof header, 0, PHYSMEM_REQUESTER_CHIPSET);
}

}  // namespace

int32_t VMCIAllocQueuePair(VMCIDevice* device, const VMCIMessage& message) {
    const uint8_t* const data = message.payload.data();
    const size_t size = message.payload.size();
    const auto totalSize = static_cast<uint32_t>(size + kVMCIDatagramHeader);
    if (!device->pci.IsBusMaster()) {
        return VMCI_ERROR_UNAVAILABLE;
    }
    const VMCIHandle handle = size < sizeof(uint64_t)
                                  ? kVMCINoHandle
                                  : VMCIHandle::FromWord(LoadLittleEndian<uint64_t>(data));
    if (size < kVMCIAllocSize) {
        GUEST_LOG(
            "VMCI QueuePair: Queuepair alloc datagram (handle=0x%x:0x%x) too small (size=%u).\n",
            handle.context, handle.resource, totalSize);
        return VMCI_ERROR_INVALID_ARGS;
    }
    if (handle.context == kVMCINoId) {
        GUEST_LOG(
            "VMCI QueuePair: Queuepair alloc datagram (handle=0x%x:0x%x) has invalid handle.\n",
            handle.context, handle.resource);
        return VMCI_ERROR_INVALID_HANDLE;
    }
    auto pair = std::make_shared<VMCIQueuePair>();
    pair->handle = handle;
    pair->peer = LoadLittleEndian<uint32_t>(data + 8);
    const auto flags = LoadLittleEndian<uint32_t>(data + 12);
    pair->guestProduceSize = LoadLittleEndian<uint64_t>(data + 16);
    pair->guestConsumeSize = LoadLittleEndian<uint64_t>(data + 24);
    const auto numPages = LoadLittleEndian<uint64_t>(data + 32);
    pair->numProducePages = PagesOf(pair->guestProduceSize) + 1;
    if (numPages != pair->numProducePages + PagesOf(pair->guestConsumeSize) + 1) {
        GUEST_LOG(
            "VMCI QueuePair: Queuepair alloc datagram (handle=0x%x:0x%x) number of PPNs "
            "(count=%lu) doesn't match queue sizes (produce=%lu,consume=%lu).\n",
            handle.context, handle.resource, numPages, pair->guestProduceSize,
            pair->guestConsumeSize);
        return VMCI_ERROR_INVALID_ARGS;
    }
    if (numPages > kMaxPages - usedPages) {
        return VMCI_ERROR_NO_RESOURCES;
    }
    const bool isWide = (device->capabilities & VMCI_CAPABILITY_PPN64) != 0;
    const size_t entry = isWide ? sizeof(uint64_t) : sizeof(uint32_t);
    if (size < kVMCIAllocSize + numPages * entry) {
        GUEST_LOG(
            "VMCI QueuePair: Queuepair alloc datagram (handle=0x%x:0x%x) too small (size=%u) for "
            "number of PPNs (count=%lu).\n",
            handle.context, handle.resource, totalSize, numPages);
        return VMCI_ERROR_INVALID_ARGS;
    }
    if ((flags & kFlagLocal) != 0) {
        return VMCI_ERROR_INVALID_ARGS;
    }
    if (Find(handle) != pairs.end()) {
        GUEST_LOG("VMCI QueuePair: Already attached to queue pair (handle=0x%x:0x%x)\n",
                  handle.context, handle.resource);
        return VMCI_ERROR_ALREADY_EXISTS;
    }
    for (size_t i = 0; i < numPages; i++) {
        const uint8_t* const place = data + kVMCIAllocSize + i * entry;
        pair->pages.push_back(isWide ? LoadLittleEndian<uint64_t>(place)
                                     : LoadLittleEndian<uint32_t>(place));
    }
    if (!ArePagesUsable(pair->pages)) {
        GUEST_LOG("VMCI QueuePair: QueuePairAllocSetPPNs failed (res=%d).\n",
                  VMCI_ERROR_INVALID_ARGS);
        return VMCI_ERROR_INVALID_ARGS;
    }
    InitHeader(pair->pages[0], handle);
    InitHeader(pair->pages[pair->numProducePages], handle);
    const int32_t result = pair->peer == kVMCIHostContext ? 0 : GiveToHost(pair.get(), flags);
    if (result < 0) {
        return result;
    }
    usedPages += numPages;
    pairs.push_back(pair);
    if (pair->peer == kVMCIHostContext) {
        VMCIDevice_DispatchEvent(VMCI_EVENT_PEER_ATTACHED, handle);
    }
    return result;
}

int32_t VMCIDetachQueuePair(VMCIDevice*, const VMCIMessage& message) {
    if (message.payload.size() != sizeof(uint64_t)) {
        GUEST_LOG("VMCI QueuePair: Received QueuePair detach call with invalid data.\n");
        return VMCI_ERROR_INVALID_ARGS;
    }
    const VMCIHandle handle =
        VMCIHandle::FromWord(LoadLittleEndian<uint64_t>(message.payload.data()));
    const auto pair = Find(handle);
    if (pair == pairs.end()) {
        GUEST_LOG("VMCI QueuePair: %s failed --- handle %x:%x not found.\n", "VMCIQueuePairDetach",
                  handle.context, handle.resource);
        return VMCI_ERROR_INVALID_HANDLE;
    }
    return Release(VMCIQueuePairRef(*pair));
}

void VMCIQueuePairs_ReleaseAll() {
    for (const VMCIQueuePairRef& pair : std::list(pairs)) {
        if (Release(pair) < 0) {  // the host's driver forgets it with the context
            Unmap(pair.get());
            pair->detached = true;
            usedPages -= pair->pages.size();
            pairs.remove(pair);
        }
    }
}

// ---- The process's end -------------------------------------------------------------------------

VMCIQueuePairRef VMCIQueuePair_Attach(VMCIHandle handle) {
    const auto pair = Find(handle);
    if (pair == pairs.end() || (*pair)->peer != kVMCIHostContext || (*pair)->attached) {
        return nullptr;
    }
    (*pair)->attached = true;
    return *pair;
}

void VMCIQueuePair_Release(VMCIQueuePairRef pair) {
    pair->attached = false;
    const uint64_t payload[] = {pair->handle.Word(), pair->peer};
    if (!pair->detached && vmciCurrentDevice != nullptr &&
        VMCISendGuestEvent(vmciCurrentDevice, VMCI_EVENT_PEER_DETACHED, payload) < 0) {
        GUEST_LOG("VMCI QueuePair: Couldn't inform guest about peer detach event.\n");
    }
}

int64_t VMCIQueuePair_Enqueue(VMCIQueuePair* pair, std::span<const uint8_t> data) {
    if (pair->detached) {
        return VMCI_ERROR_DETACHED;
    }
    Ring ring(*pair, Direction::Produce);
    if (!ring.IsValid()) {
        return VMCI_ERROR_INVALID_SIZE;
    }
    const uint64_t length = std::min<uint64_t>(data.size(), ring.Free());
    if (ring.Free() == 0) {
        return VMCI_ERROR_QUEUE_FULL;
    }
    ring.Write(data.first(length));
    return static_cast<int64_t>(length);
}

int64_t VMCIQueuePair_Dequeue(VMCIQueuePair* pair, std::span<uint8_t> buffer) {
    return Take(pair, buffer, true);
}
int64_t VMCIQueuePair_Peek(VMCIQueuePair* pair, std::span<uint8_t> buffer) {
    return Take(pair, buffer, false);
}

int64_t VMCIQueuePair_ProduceFreeSpace(const VMCIQueuePair& pair) {
    return Count(pair, Direction::Produce, &Ring::Free);
}
int64_t VMCIQueuePair_ProduceBufReady(const VMCIQueuePair& pair) {
    return Count(pair, Direction::Produce, &Ring::Ready);
}
int64_t VMCIQueuePair_ConsumeFreeSpace(const VMCIQueuePair& pair) {
    return Count(pair, Direction::Consume, &Ring::Free);
}
int64_t VMCIQueuePair_ConsumeBufReady(const VMCIQueuePair& pair) {
    return Count(pair, Direction::Consume, &Ring::Ready);
}
int32_t VMCIQueuePair_GetProduceIndexes(const VMCIQueuePair& pair, uint64_t* tail, uint64_t* head) {
    return GetIndexes(pair, Direction::Produce, tail, head);
}
int32_t VMCIQueuePair_GetConsumeIndexes(const VMCIQueuePair& pair, uint64_t* tail, uint64_t* head) {
    return GetIndexes(pair, Direction::Consume, tail, head);
}

// ---- Checkpoint --------------------------------------------------------------------------------

namespace {

// Tells the guest of the pairs with other machines that it has lost.
void TellOfLostPairs(VMCIDevice* device, const std::vector<VMCIQueuePairRef>& lost) {
    bool resumed = false;
    for (const VMCIQueuePairRef& pair : lost) {
        if (pair->peer == kVMCINoId) {
            resumed = true;
            break;
        }
        const uint64_t payload[] = {pair->handle.Word(), pair->peer};
        if (VMCISendGuestEvent(device, VMCI_EVENT_PEER_DETACHED, payload) < 0) {
            Log("VMCI QueuePair: Couldn't inform guest about peer detach event.\n");
        }
    }
    if (resumed && VMCISendGuestEvent(device, VMCI_EVENT_QUEUE_PAIRS_RESUMED, {}) < 0) {
        Log("VMCI QueuePair: Couldn't inform guest about resume event.\n");
    }
}

bool RestorePair(CheckpointState* state, int index) {
    auto pair = std::make_shared<VMCIQueuePair>();
    uint64_t numPages = 0;
    const CheckpointItems item(state, index);
    if (!item("VMCIQPHANDLECID", &pair->handle.context) ||
        !item("VMCIQPHANDLERID", &pair->handle.resource) ||
        !item("VMCIQPPRODSIZE", &pair->guestProduceSize) ||
        !item("VMCIQPCONSSIZE", &pair->guestConsumeSize) ||
        !item("VMCIQPNUMPRODPPNS", &pair->numProducePages) || !item("VMCIQPNUMPPNS", &numPages)) {
        return false;
    }
    if (!item("VMCIQPPEERID", &pair->peer)) {
        pair->peer = kVMCINoId;
    }
    if (pair->numProducePages != PagesOf(pair->guestProduceSize) + 1 ||
        numPages != pair->numProducePages + PagesOf(pair->guestConsumeSize) + 1 ||
        numPages > kMaxPages - usedPages || Find(pair->handle) != pairs.end()) {
        return false;
    }
    std::vector<uint32_t> pages(numPages);
    if (!Checkpoint_Block(state, {"VMCIQPPPNs", index}, pages.data(),
                          pages.size() * sizeof pages[0])) {
        return false;
    }
    pair->pages.assign(pages.begin(), pages.end());
    if (!PhysMem_ArePagesValid(pair->pages.data(), pair->pages.size())) {
        return false;
    }
    pair->restored = true;
    usedPages += numPages;
    pairs.push_back(std::move(pair));
    return true;
}

bool SavePair(CheckpointState* state, int index, VMCIQueuePair* pair) {
    const CheckpointItems item(state, index);
    uint64_t numPages = pair->pages.size();
    std::vector<uint32_t> pages(pair->pages.begin(), pair->pages.end());
    return item("VMCIQPHANDLECID", &pair->handle.context) &&
           item("VMCIQPHANDLERID", &pair->handle.resource) &&
           item("VMCIQPPRODSIZE", &pair->guestProduceSize) &&
           item("VMCIQPCONSSIZE", &pair->guestConsumeSize) &&
           item("VMCIQPNUMPRODPPNS", &pair->numProducePages) && item("VMCIQPNUMPPNS", &numPages) &&
           item("VMCIQPPEERID", &pair->peer) &&
           Checkpoint_Block(state, {"VMCIQPPPNs", index}, pages.data(),
                            pages.size() * sizeof pages[0]);
}

}  // namespace

bool VMCICheckpointQueuePairs(CheckpointState* state) {
    auto count = static_cast<uint32_t>(pairs.size());
    if (!Checkpoint_IsRestoring()) {
        bool ok = Checkpoint_Item(state, "VMCINUMQPS", &count);
        for (int index = 0; const VMCIQueuePairRef& pair : pairs) {
            ok = ok && SavePair(state, index++, pair.get());
        }
        return ok;
    }
    pairs.clear();
    usedPages = 0;
    if (!Checkpoint_Item(state, "VMCINUMQPS", &count)) {
        return false;
    }
    for (uint32_t i = 0; i < count; i++) {
        if (!RestorePair(state, static_cast<int>(i))) {
            pairs.clear();
            usedPages = 0;
            return false;
        }
    }
    return true;
}

bool VMCISyncQueuePairs(VMCIDevice* device) {
    const CheckpointMode mode = Checkpoint_GetMode();
    std::vector<VMCIQueuePairRef> lost;
    for (const VMCIQueuePairRef& pair : pairs) {
        if (pair->peer == kVMCIHostContext) {
            continue;
        }
        if (mode == CHECKPOINT_MODE_RESTORE_SYNC) {
            pair->restored = true;
            lost.push_back(pair);
        } else if (pair->restored) {
            continue;
        } else if (mode == CHECKPOINT_MODE_STUNNING) {
            Unmap(pair.get());
            VMMon_VMCIQueuePairUnmap(pair->handle.Word());
        } else if (mode == CHECKPOINT_MODE_CONTINUE_SYNC && !pair->isMapped) {
            if (Map(pair.get()) && VMMon_VMCIQueuePairMap(pair->handle.Word(), pair->mapping.data,
                                                          pair->pages.size()) >= 0) {
                continue;
            }
            Unmap(pair.get());
            const int32_t result = TakeFromHost(*pair);
            if (result < 0) {
                Log("VMCI QueuePair: VMMon_VMCIQueuePairDetach failed during CPT_CONTINUE_SYNC "
                    "(result=%d).\n",
                    result);
                return false;
            }
            pair->restored = true;
            lost.push_back(pair);
        }
    }
    TellOfLostPairs(device, lost);
    return true;
}
