// The record of a paravirtual RDMA adapter, its objects, and the calls between the package's
// sources. zorudRegs.h describes what the guest sees. The adapter's lock guards the whole record
// and is held for all calls.
//
// The guest creates objects by commands and names them by handles. Each kind has a table, which
// owns its objects. They exist from activation to reset:
//
//     user context -> protection domain -> memory region, queue pair, shared receive queue
//                  -> completion queue
//
// An object is destroyed with the one above it.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "devices/net/adapterParts.h"
#include "devices/net/mac.h"
#include "devices/pci/pciDevice.h"
#include "devices/zorud/zorudDiscovery.h"
#include "devices/zorud/zorudRegs.h"
#include "devices/zorud/zorudTransport.h"

inline constexpr uint32_t kZORUDNoHandle = UINT32_MAX;
inline constexpr uint32_t kZORUDMaxRingPages = 0x40000;  // what a page directory reaches
inline constexpr uint32_t kZORUDFastKeys = 256;          // of a fast-register region
inline constexpr uint32_t kZORUDGSIHandle = 1;

inline constexpr uint32_t kZORUDGIDs = 6;

enum ZORUDIntrMode : uint32_t { ZORUD_INTR_INTX, ZORUD_INTR_MSI, ZORUD_INTR_MSIX };

// What the adapter shares with the monitor, in "zorudUMShared".
struct ZORUDSharedState {
    uint32_t reserved0;
    uint32_t dmaAccess;
    ZORUDIntrMode intrMode;
    uint32_t pending;  // a bit for each vector that waits for its delivery; atomic
    uint8_t hostSuppliesCaps;
    uint8_t allowsAtomicArguments;
    uint8_t reserved18[2];
    uint8_t roceMode;
    uint8_t hostFeatures;
    uint8_t shiftsKeys;  // keys are handles << 8
    uint8_t hasSRQs;
    uint32_t reserved24;
    uint32_t activeMTU;  // in bytes
    uint64_t helloValue;
    ZORUDRingDescriptor events;
    ZORUDRingDescriptor completions;
    ZORUDGID gids[kZORUDGIDs];  // all zero: free
    uint8_t reserved168[24];
};
static_assert(sizeof(ZORUDSharedState) == 192 && offsetof(ZORUDSharedState, gids) == 72);
inline constexpr uint8_t kZORUDHostHasSRQs = 0x2;  // hostFeatures

struct ZORUDDevice;
struct ZORUDUserCtx;
struct VRDMAPD;
struct VRDMACQ;
struct VRDMASRQ;
struct VRDMAQP;

// Guest memory that a page directory describes. The first page of a queue holds its indices.
struct ZORUDRing {
    uint32_t numPages = 0;
    uint64_t directory = 0;
};

// ---- Objects -----------------------------------------------------------------------------------

struct ZORUDUserCtx {
    uint32_t handle = kZORUDNoHandle;
    uint64_t doorbellPage = 0;
};

struct VRDMAPD {
    uint32_t handle = kZORUDNoHandle;
    ZORUDUserCtx* userContext = nullptr;
};

// A fast-register region without shifted keys has kZORUDFastKeys handles, one for each key that the
// driver may give it. All of them lead to the same record.
struct VRDMAMR {
    uint32_t handle = kZORUDNoHandle;
    VRDMAPD* pd = nullptr;
    uint32_t lkey = 0;
    uint32_t rkey = 0;
    uint32_t access = 0;
    ZORUDMRKind kind = ZORUD_MR_MEMORY;
    uint64_t start = 0;
    uint64_t length = 0;
    ZORUDRing pages;
};

struct VRDMACQ {
    uint32_t handle = kZORUDNoHandle;
    ZORUDUserCtx* userContext = nullptr;
    uint32_t numCQEs = 0;
    ZORUDRing ring;
    uint32_t armed = 0;  // ZORUDArm; atomic
    uint32_t numQPs = 0;
};
enum ZORUDArm : uint32_t { ZORUD_ARM_SOLICITED = 0x1, ZORUD_ARM_ANY = 0x2 };

struct VRDMASRQ {
    uint32_t handle = kZORUDNoHandle;
    VRDMAPD* pd = nullptr;
    ZORUDSRQAttributes attributes = {};
    ZORUDRing ring;
    uint32_t slotSize = 0;
    uint32_t numSlots = 0;
    uint32_t numQPs = 0;
    uint32_t type = 0;  // this and the rest: the host's, kept in checkpoints
    uint32_t stagingIndex = 0;
    uint32_t stagingCount = 0;
};

// One direction of a queue pair: slots of a power of two bytes, a power of two of them.
struct ZORUDWorkQueue {
    uint32_t indices = 0;  // their offset in the ring's first page
    uint32_t firstPage = 0;
    uint32_t slotSize = 0;
    uint32_t numSlots = 0;
    uint32_t sgeOffset = 0;
    uint32_t maxSGEs = 0;
};

// The pieces of memory that a work request names.
struct ZORUDPieces {
    std::vector<ZORUDSGE> list;
    uint64_t length = 0;
};

// A send request that was taken from its queue.
struct ZORUDRequest {
    ZORUDSendWR wr = {};
    ZORUDPieces pieces;
    uint64_t done = 0;      // bytes that were sent, or that a read has received
    uint32_t response = 0;  // the number of the peer's answer
    bool isLocal = false;   // done, but waits for its turn to be completed
};

struct ZORUDReceive {  // a receive request that a message fills
    uint64_t id = 0;
    ZORUDPieces pieces;
    uint64_t done = 0;
};

struct ZORUDRemoteRange {  // of our memory, which the peer writes or reads
    uint64_t address = 0;
    uint32_t key = 0;
    uint32_t length = 0;
    uint32_t done = 0;
};

struct ZORUDAnswer {
    bool isRead = false;
    uint8_t syndrome = 0;
    uint32_t psn = 0;
    uint32_t response = 0;
    ZORUDRemoteRange range;  // of a read
};

// What is under way between a queue pair and its peer.
struct ZORUDConnection {
    std::deque<ZORUDRequest> outstanding;  // sent; oldest first
    std::optional<ZORUDRequest> sending;   // a part of it may have been sent
    uint32_t numReads = 0;                 // of both

    std::optional<ZORUDReceive> receive;
    ZORUDRemoteRange write;
    uint32_t keyToInvalidate = 0;
    bool invalidates = false;
    uint8_t previousOpcode = 3;  // ZORUD_MSG_SEND_ONLY
    std::deque<ZORUDAnswer> answers;
    bool isEstablished = false;

    // Both ends count the answers, with 24 bits, from 0 for each connection and each link.
    uint32_t lastResponse = 0;  // to own requests
    uint32_t lastAnswer = 0;    // to the peer's

    // Whether requests are under way.
    bool IsBusy() const { return sending || !outstanding.empty(); }

    bool isWaiting = false;  // for the link to the peer, with a timer
    uint32_t retries = 0;
    ZORUDPeerKey key;  // whom it waits for
};

struct VRDMAQP {
    uint32_t handle = kZORUDNoHandle;
    ZORUDQPType type = ZORUD_QP_RC;
    ZORUDQPAttributes attributes = {};  // with the state and the capabilities
    bool signalAll = false;
    VRDMAPD* pd = nullptr;
    VRDMACQ* sendCQ = nullptr;
    VRDMACQ* recvCQ = nullptr;
    VRDMASRQ* srq = nullptr;  // may be null
    ZORUDRing ring;
    uint16_t numSendPages = 0;
    uint16_t maxAtomicArgument = 0;
    ZORUDWorkQueue send;
    ZORUDWorkQueue recv;   // without slots when there is an SRQ
    bool flushes = false;  // when the restored machine goes on
    ZORUDDevice* device = nullptr;
    ZORUDConnection connection;
};

// Handles are given out in turn, so that one that was freed isn't soon used again.
template <typename Object>
class ZORUDObjTable {
  public:
    ZORUDObjTable(uint32_t firstHandle, uint32_t capacity)
        : first_(firstHandle), next_(firstHandle), capacity_(capacity) {}

    // Under the object's handle, or under a new one when it has none. Null when there is no room.
    Object* Add(Object object) {
        if (object.handle != kZORUDNoHandle) {
            return AddAt(object.handle, std::move(object));
        }
        for (const auto& [from, to] : {std::pair(next_, capacity_), std::pair(first_, next_)}) {
            for (uint32_t handle = from; handle < to; handle++) {
                if (Find(handle) == nullptr) {
                    next_ = handle + 1;
                    return AddAt(handle, std::move(object));
                }
            }
        }
        return nullptr;
    }
    // Takes `count` handles for one object; null when one of them is in use or beyond the table.
    Object* AddAt(uint32_t handle, Object object, uint32_t count = 1) {
        if (count > capacity_ || handle > capacity_ - count) {
            return nullptr;
        }
        for (uint32_t i = 0; i < count; i++) {
            if (Find(handle + i) != nullptr) {
                return nullptr;
            }
        }
        slots_.resize(std::max<size_t>(slots_.size(), handle + count));
        object.handle = handle;
        const auto owner = std::make_shared<Object>(std::move(object));
        std::fill_n(slots_.begin() + handle, count, owner);
        return owner.get();
    }
    Object* Find(uint32_t handle) const {
        return handle < slots_.size() ? slots_[handle].get() : nullptr;
    }
    uint32_t Count() const {
        uint32_t count = 0;
        ForEach([&count](const Object*) { count++; });
        return count;
    }
    void Remove(Object* object) {  // and frees it
        for (size_t i = object->handle; i < slots_.size() && slots_[i].get() == object; i++) {
            slots_[i].reset();
        }
    }
    // Whether `function` is true for all objects. It isn't called after the first that fails.
    template <typename Function>
    bool All(Function function) const {
        bool all = true;
        ForEach([&](Object* object) { all = all && function(object); });
        return all;
    }
    // `function` may remove the object that it is given.
    template <typename Function>
    void ForEach(Function function) const {
        for (size_t i = 0; i < slots_.size(); i++) {
            if (slots_[i] != nullptr && slots_[i]->handle == i) {
                function(slots_[i].get());
            }
        }
    }

  private:
    const uint32_t first_;
    uint32_t next_;
    const uint32_t capacity_;
    std::vector<std::shared_ptr<Object>> slots_;
};

struct ZORUDBackend {
    explicit ZORUDBackend(const ZORUDDeviceCaps& caps, bool hasSRQs)
        : userContexts(0, caps.maxUserContexts),
          pds(0, caps.maxPDs),
          cqs(0, caps.maxCQs),
          srqs(0, hasSRQs ? caps.maxSRQs : 1),
          qps(kZORUDGSIHandle + 1, caps.maxQPs),
          mrs(0, caps.maxMRs) {}

    ZORUDObjTable<ZORUDUserCtx> userContexts;  // 0 is the guest kernel's
    ZORUDObjTable<VRDMAPD> pds;
    ZORUDObjTable<VRDMACQ> cqs;
    ZORUDObjTable<VRDMASRQ> srqs;
    ZORUDObjTable<VRDMAQP> qps;
    ZORUDObjTable<VRDMAMR> mrs;
};

// ---- The host's side ---------------------------------------------------------------------------

// What the RDMA stack of a host does for the adapter. Every function answers here as for a host
// without one, which accepts all objects but can't activate the adapter. False refuses the
// operation, which is then undone.
struct ZORUDHost {
    virtual ~ZORUDHost() = default;

    virtual bool SetEnabled(bool) { return true; }
    // The identifier of the group of machines that may talk to each other.
    virtual std::optional<std::string> GetUUID() { return std::nullopt; }
    // Joins that group, from activation to reset.
    virtual bool StartEndpoint(ZORUDDevice*, const UUID&) { return true; }
    virtual void StopEndpoint() {}
    virtual bool AddGID(const ZORUDGID&, uint32_t /*index*/, uint32_t /*mtu*/, uint32_t /*vlan*/) {
        return true;
    }
    virtual bool RemoveGID(const ZORUDGID&, uint32_t /*index*/) { return true; }

    virtual void PostEvent(ZORUDEvent, uint32_t /*handle*/) {}
    // A solicited one also notifies a driver that has armed the queue for these only.
    virtual bool PostCompletion(VRDMACQ*, const ZORUDCompletion&, bool /*isSolicited*/) {
        return true;
    }

    virtual bool CreatePD(VRDMAPD*) { return true; }
    virtual void DestroyPD(VRDMAPD*) {}
    virtual bool CreateCQ(VRDMACQ*) { return true; }
    virtual void DestroyCQ(VRDMACQ*) {}
    virtual bool CreateSRQ(VRDMASRQ*) { return true; }
    virtual bool ModifySRQ(VRDMASRQ*, const ZORUDSRQAttributes&) { return true; }
    virtual bool QuerySRQ(VRDMASRQ*, uint32_t* /*limit*/) { return true; }
    virtual bool SaveSRQ(VRDMASRQ*) { return true; }
    virtual bool RestoreSRQ(VRDMASRQ*) { return true; }
    virtual void DestroySRQ(VRDMASRQ*) {}
    virtual bool CreateQP(VRDMAQP*) { return true; }
    // To all of these attributes; the queue pair still has the old ones.
    virtual bool ModifyQP(VRDMAQP*, const ZORUDQPAttributes&) { return true; }
    virtual bool QueryQP(VRDMAQP*) { return true; }  // may update the queue pair
    virtual void DestroyQP(VRDMAQP*) {}
    virtual void RecvPosted(VRDMAQP*) {}  // to a connected queue pair that isn't ready yet
    // Finds the machine and opens the link to it. While that is pending, the caller asks again; a
    // retry also accepts a machine whose addresses have changed.
    virtual ZORUDPath Connect(const ZORUDPeerKey&, bool /*isRetry*/) { return ZORUDPath::Failed; }
    // Whether that machine takes new requests now. Else the host calls ZORUD_KickAll once it does.
    virtual bool IsOpen(const ZORUDGID&) { return true; }
    // Carries a message to the machine with that GID, and never calls back before it returns. When
    // the link is busy, the host calls ZORUD_KickAll once it has room again.
    virtual ZORUDTransmit Transmit(const ZORUDGID&, std::span<const uint8_t>) {
        return ZORUDTransmit::Lost;
    }

    // Waits for data from that machine and handles it. False when none has come for some seconds.
    virtual bool Wait(const ZORUDGID&) { return false; }
    virtual void WorkEnded() {}  // of a queue pair, without an answer from its peer

    // Of the machines that it knows, for checkpoints.
    virtual std::span<const ZORUDPeer> GetPeers() { return {}; }
    // Waits until the other machines have no request under way, and keeps them quiet until Resume.
    // One that moves to another host closes its links, and the others wait for it.
    virtual void Drain(bool /*moves*/) {}
    virtual void Resume() {}

    virtual bool RegisterMR(VRDMAMR*) { return true; }  // also one that it has, after a change
    virtual void DeregisterMR(VRDMAMR*) {}
    virtual bool KeyValid(const VRDMAMR&) { return false; }
    virtual bool FastRegState(VRDMAMR*) { return true; }
    // Before a region's remote key becomes invalid, or is replaced.
    virtual bool InvalidateKey(VRDMAMR*, uint32_t /*key*/) { return true; }
    virtual bool ReplaceKey(VRDMAMR*, uint32_t /*key*/) { return true; }
    // Takes a request from a shared queue; false when there is none.
    virtual bool GetSRQRecv(VRDMASRQ*, std::span<uint8_t>) { return false; }
};

// A host whose adapters reach each other through its network.
struct ZORUDLinkedHost : ZORUDHost {
    bool StartEndpoint(ZORUDDevice* device, const UUID& group) override;
    void StopEndpoint() override;
    bool AddGID(const ZORUDGID& gid, uint32_t index, uint32_t mtu, uint32_t vlan) override;
    bool RemoveGID(const ZORUDGID& gid, uint32_t index) override;
    ZORUDPath Connect(const ZORUDPeerKey& key, bool isRetry) override;
    bool IsOpen(const ZORUDGID& gid) override;
    ZORUDTransmit Transmit(const ZORUDGID& gid, std::span<const uint8_t> message) override;
    bool Wait(const ZORUDGID& gid) override;
    void WorkEnded() override;

    std::span<const ZORUDPeer> GetPeers() override;
    void Drain(bool moves) override;
    void Resume() override;

    virtual SSL_CTX* NewContext();  // with a certificate; null on failure
    virtual std::optional<std::array<uint8_t, 16>> GetAddress();
    virtual void SendFrame(std::span<const uint8_t> frame);

    MACAdapter* ethernet = nullptr;  // the device's
    std::unique_ptr<ZORUDTransport> transport;
};

// ---- The adapter -------------------------------------------------------------------------------

// The host moves an active adapter to LinkDown when its own link goes down.
enum class ZORUDState : uint32_t { Inactive, Active, LinkDown };

inline constexpr uint32_t kZORUDFirstVersion = 17;  // knows no shared receive queues

extern const PCIDeviceOps zorudPCIOps;
extern const std::array<PCICapabilityPlace, 4> zorudCapabilities;

struct ZORUDDevice : Device {
    // The shared state and the host are borrowed.
    ZORUDDevice(std::string deviceName, uint32_t deviceVersion, const ZORUDDeviceCaps& deviceCaps,
                ZORUDSharedState* sharedState, ZORUDHost* rdmaHost);
    ~ZORUDDevice() override;

    const uint32_t version;
    ZORUDDeviceCaps caps;
    ZORUDSharedState* const shared;
    ZORUDHost* const host;
    uint32_t requester = 0;  // of its accesses to guest memory
    std::array<uint8_t, 6> mac = {};
    uint16_t port = 0;       // on which the host listens for other machines; 0: any
    MACAdapterPtr ethernet;  // carries the discovery of other machines; may be null
    IntrSource sources[kZORUDVectors] = {};
    PCIDevice pci{this, zorudPCIOps, zorudCapabilities, sources};

    std::unique_ptr<ZORUDBackend> backend;  // from activation to reset
    ZORUDState state = ZORUDState::Inactive;
    uint32_t error = 0;
    uint32_t cause = 0;
    uint32_t mask = UINT32_MAX;
    uint64_t sharedRegion = 0;
    uint64_t commandSlot = 0;
    uint64_t responseSlot = 0;
    uint64_t doorbellPage = 0;
    uint32_t driverVersion = 0;
    uint64_t guestOS = 0;
    struct {
        uint32_t mtu;
        uint32_t vlan;
        uint8_t type;
    } binds[kZORUDGIDs] = {};
    bool isHeld = false;   // for a checkpoint: no new requests are sent
    bool hasLeft = false;  // its links are closed since it was about to run on another host
    std::vector<ZORUDPeerKey> savedPeers;  // from a checkpoint
    uint32_t rediscoveries = 0;            // left; a timer runs unless 0
};

// ---- zorud.cc ----------------------------------------------------------------------------------

// The creation step of a product that offers these adapters: "ethernetNUMBER", in the machine's
// list of devices. The host is borrowed. False, with messages, on failure.
[[nodiscard]] bool ZORUD_Create(int number, ZORUDHost* host, Device** device);

// ---- zorudDevice.cc ----------------------------------------------------------------------------

uint32_t ZORUD_ReadRegister(ZORUDDevice* device, uint32_t offset);
void ZORUD_WriteRegister(ZORUDDevice* device, uint32_t offset, uint32_t value);
void ZORUD_WriteDoorbell(ZORUDDevice* device, uint32_t offset, uint32_t value);
void ZORUD_Reset(ZORUDDevice* device);
void ZORUD_RaiseVector(ZORUDDevice* device, ZORUDVector vector);
// Enables the host and creates the tables and the kernel's context: for activation, and to restore
// an active adapter. False, with nothing left behind, when the host refuses.
[[nodiscard]] bool ZORUD_StartBackend(ZORUDDevice* device);
// Tells a host that knows none of them about all objects and GIDs. False when it refuses one.
[[nodiscard]] bool ZORUD_RegisterObjects(ZORUDDevice* device);

// ---- zorudPci.cc -------------------------------------------------------------------------------

[[nodiscard]] bool ZORUD_PCIInit(ZORUDDevice* device);  // with the device's lock set
void ZORUD_PCIDestroy(ZORUDDevice* device);
[[nodiscard]] bool ZORUD_PCICheckpoint(CheckpointState* state, ZORUDDevice* device);

// ---- zorudCheckpoint.cc ------------------------------------------------------------------------

// Saves or restores the whole adapter. When that fails, a restored one has been reset.
[[nodiscard]] bool ZORUD_Checkpoint(CheckpointState* state, ZORUDDevice* device);
// For the sync function of the adapter's checkpoint group. Ends the requests of a machine that is
// stunned, and quiets its links. Once it goes on, also a restored one, completes the work of
// connections that are lost. False when the host can't save or restore its part.
[[nodiscard]] bool ZORUD_CheckpointMode(ZORUDDevice* device, CheckpointMode mode);
void ZORUD_StopRediscovery(ZORUDDevice* device);

// ---- zorudMemory.cc ----------------------------------------------------------------------------

enum class ZORUDCopy { FromGuest, ToGuest };

// False when part of the range isn't memory; what lies before that part has been copied.
[[nodiscard]] bool ZORUD_CopyGuest(const ZORUDDevice& device, uint64_t address, void* buffer,
                                   uint64_t length, ZORUDCopy direction);
// The same for an offset into the pages of a directory.
[[nodiscard]] bool ZORUD_CopyPages(const ZORUDDevice& device, const ZORUDRing& ring,
                                   uint64_t offset, void* buffer, uint64_t length,
                                   ZORUDCopy direction);
// Whether the directory, its first table and the first page are memory. Clears the first `clear`
// bytes of that page.
[[nodiscard]] bool ZORUD_InitRing(const ZORUDDevice& device, const ZORUDRing& ring, size_t clear);
// Appends an element, whose size is a power of two, to a ring that the driver reads. False when it
// is full or its indices are invalid.
[[nodiscard]] bool ZORUD_WriteRing(const ZORUDDevice& device, const ZORUDRing& ring,
                                   std::span<const uint8_t> element);

// ---- zorudCommands.cc --------------------------------------------------------------------------

void ZORUD_DispatchCmd(ZORUDDevice* device);

// ---- zorudObjects.cc ---------------------------------------------------------------------------
//
// Create calls check what the guest or a checkpoint asks for, and return null when they refuse it.
// An object that comes with a handle is restored: its guest memory stays as it is, whatever the
// guest has made of it since, and the host hears of the object from ZORUD_RegisterObjects. Destroy
// calls return false while the object is used.

void ZORUD_UCDestroy(ZORUDDevice* device, ZORUDUserCtx* userContext);
VRDMAPD* ZORUD_PDCreate(ZORUDDevice* device, ZORUDUserCtx* userContext,
                        uint32_t handle = kZORUDNoHandle);
void ZORUD_PDDestroy(ZORUDDevice* device, VRDMAPD* pd);
VRDMAMR* ZORUD_MRCreate(ZORUDDevice* device, VRDMAMR mr);
void ZORUD_MRDestroy(ZORUDDevice* device, VRDMAMR* mr);
VRDMACQ* ZORUD_CQCreate(ZORUDDevice* device, VRDMACQ cq);
[[nodiscard]] bool ZORUD_CQDestroy(ZORUDDevice* device, VRDMACQ* cq);
VRDMASRQ* ZORUD_SRQCreate(ZORUDDevice* device, VRDMASRQ srq);
[[nodiscard]] bool ZORUD_SRQDestroy(ZORUDDevice* device, VRDMASRQ* srq);

// Copies between `buffer` and memory that a region describes, for work of the domain `pd`.
ZORUDStatus ZORUD_MRAccess(ZORUDDevice* device, VRDMAMR* mr, const VRDMAPD* pd, uint64_t address,
                           std::span<uint8_t> buffer, ZORUDCopy direction);

VRDMAMR* ZORUD_MRFind(const ZORUDDevice& device, uint32_t key);
// Work requests that change a region of the domain `pd`.
ZORUDStatus ZORUD_MRInvalidate(ZORUDDevice* device, const VRDMAPD* pd, uint32_t key);
ZORUDStatus ZORUD_MRFastRegister(ZORUDDevice* device, const VRDMAPD* pd,
                                 const ZORUDFastRegisterWR& wr);

// ---- zorudQueuePair.cc -------------------------------------------------------------------------

VRDMAQP* ZORUD_QPCreate(ZORUDDevice* device, const ZORUDCreateQP& request,
                        uint32_t handle = kZORUDNoHandle);
void ZORUD_QPDestroy(ZORUDDevice* device, VRDMAQP* qp);
bool ZORUD_QPCheckTransition(const VRDMAQP& qp, uint32_t from, uint32_t to, uint32_t mask);
[[nodiscard]] bool ZORUD_QPModify(ZORUDDevice* device, VRDMAQP* qp, ZORUDQPState state,
                                  uint32_t mask, const ZORUDQPAttributes& attributes);
void ZORUD_QPFlush(ZORUDDevice* device, VRDMAQP* qp);  // completes all work as flushed
// Brings a queue pair that is new to the host to its state, step by step as its driver did.
[[nodiscard]] bool ZORUD_QPReplay(ZORUDDevice* device, VRDMAQP* qp);
void ZORUD_QPComplete(ZORUDDevice* device, const VRDMAQP& qp, const ZORUDSendWR& wr,
                      ZORUDStatus status);
void ZORUD_QPFail(ZORUDDevice* device, VRDMAQP* qp);  // enters the error state
// The request at the head of a queue; false when there is none. It stays until it is consumed.
inline constexpr size_t kZORUDLargestWR = 2048;
using ZORUDWRBuffer = std::array<uint8_t, kZORUDLargestWR>;
[[nodiscard]] bool ZORUD_QPPeek(const ZORUDDevice& device, const VRDMAQP& qp,
                                const ZORUDWorkQueue& queue, ZORUDWRBuffer* buffer);
[[nodiscard]] bool ZORUD_QPConsume(const ZORUDDevice& device, const VRDMAQP& qp,
                                   const ZORUDWorkQueue& queue);
void ZORUD_QPSendDoorbell(ZORUDDevice* device, VRDMAQP* qp);
void ZORUD_QPRecvDoorbell(ZORUDDevice* device, VRDMAQP* qp);

// The pieces that a request of a queue names. False when there are more than the queue allows, or
// when they are too long.
[[nodiscard]] bool ZORUD_SGETotal(const ZORUDWorkQueue& queue, const ZORUDWRBuffer& buffer,
                                  uint32_t count, ZORUDPieces* pieces);
// Copies between `bytes` and the pieces, from an offset into them on.
ZORUDStatus ZORUD_SGECopy(ZORUDDevice* device, const VRDMAPD* pd, const ZORUDPieces& pieces,
                          uint64_t offset, std::span<uint8_t> bytes, ZORUDCopy direction);

// ---- zorudDatagram.cc --------------------------------------------------------------------------

void ZORUD_SendDatagrams(ZORUDDevice* device, VRDMAQP* qp);
// From another machine, which may send anything.
void ZORUD_ReceiveDatagram(ZORUDDevice* device, std::span<const uint8_t> message);

// ---- zorudConnected.cc -------------------------------------------------------------------------

// Finds the link to a peer. While that is pending, a timer asks again, and then goes on with the
// queue pair's work.
ZORUDPath VRDMAQP_Connect(VRDMAQP* qp, const ZORUDPeerKey& key, uint32_t retries);
void VRDMAQP_StopWaiting(VRDMAQP* qp);
// Sends what waits: for doorbells, and when a link has room again.
void VRDMAQP_Kick(VRDMAQP* qp);
// The same for all queue pairs, also those that wait for a link.
void ZORUD_KickAll(ZORUDDevice* device);
// Whether a queue pair has requests to that machine under way.
bool ZORUD_IsBusy(const ZORUDDevice& device, const ZORUDGID& gid);
// The link to that machine is closed, or the GID is no longer this machine's. Ends the connections
// that have work under way. The others survive: their next request looks for the peer again.
void ZORUD_LinkLost(ZORUDDevice* device, const ZORUDGID& gid);
// Any message for a queue pair from another machine, which may send anything.
void ZORUD_ReceiveMessage(ZORUDDevice* device, std::span<const uint8_t> message);
