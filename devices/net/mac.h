// The MAC layer: what every network adapter of the machine sends and receives through.
//
//     adapter (e1000, ...) -> MAC_Transmit -> transmit hooks -> back-end -> the host's network
//     adapter's buffer     <- MAC_Receive  <- receive hooks  <- back-end <- the host's network
//
// Frames are fetched, not delivered: the back-end calls the adapter's receiveReady, and the adapter
// calls MAC_Receive for as long as it has buffers and gets frames. Hooks shape, delay or drop
// traffic (macInjection.h); without any, a frame costs one indirect call.
//
// The functions on a frame's way, here and in what they call, are marked as hot: the linker then
// places them on a few pages that follow one another. On hosts where each system call makes the
// processor forget its address translations, spread functions cost a frame a tenth of its time.
//
// Adapters are created and destroyed on the main thread. All other calls are made with the
// adapter's lock held, on the main thread or that of a virtual CPU, and the layer's own callbacks
// run with that lock.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "devices/net/ethernet.h"
#include "lib/vmdb/vmdb.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/restart.h"

struct LED;
struct MACAdapter;
struct MXUserRecLock;

inline constexpr int kMACAdapters = 10;  // "ethernet0" to "ethernet9"

// No longer frame is sent or received; the second size holds it with its check sequence.
inline constexpr size_t kMACMaxFrameSize = 1600;
inline constexpr size_t kMACBufferSize = kMACMaxFrameSize + kEthFCSSize;

// ---- Frames ------------------------------------------------------------------------------------

// The pieces of a frame, or of a buffer for one, in order. It borrows what it points to.
struct MACSGList {
    enum Kind : uint16_t { GuestPhysical = 1, HostMemory = 2 };
    struct Entry {
        uint64_t address;
        uint32_t length;
    };
    static constexpr size_t kMaxEntries = 96;

    explicit MACSGList(Kind addressKind) : kind(addressKind) {}
    // One piece of the process's own memory. Only buffers that receive are written to, possibly
    // with more than the frame: the guest mustn't see them.
    explicit MACSGList(std::span<const uint8_t> bytes) : kind(HostMemory), count(1) {
        entries[0] = {reinterpret_cast<uintptr_t>(bytes.data()),
                      static_cast<uint32_t>(bytes.size())};
    }

    // False when the list is full.
    bool Append(uint64_t address, uint32_t length) {
        if (count == kMaxEntries) {
            return false;
        }
        entries[count++] = {address, length};
        return true;
    }
    std::span<const Entry> Entries() const { return {entries, count}; }
    size_t Length() const;

    Kind kind;
    uint16_t count = 0;
    Entry entries[kMaxEntries];
};

// Copy as many bytes as the shorter side has, from the start of the list. Guest memory that isn't
// there reads as all ones, and writes to it are dropped.
void MAC_Gather(const MACAdapter* adapter, const MACSGList& list, std::span<uint8_t> destination);
void MAC_Scatter(const MACAdapter* adapter, const MACSGList& list, std::span<const uint8_t> source);
// True for lists of the process's memory, too.
bool MAC_LiesInGuestMemory(const MACSGList& list);

// The number of bytes sent or received, 0 when there was no frame or policy dropped it, or one of
// the errors below.
using MACStatus = int32_t;
inline constexpr MACStatus kMACBufferTooSmall = -1;  // the frame waits for the next receive
inline constexpr MACStatus kMACBadAddress = -2;      // an entry lies outside guest memory
inline constexpr MACStatus kMACNoBackend = -3;
inline constexpr MACStatus kMACSendFailed = -4;  // also for a frame that is too long
inline constexpr MACStatus kMACReceiveFailed = -5;

// ---- Adapters ----------------------------------------------------------------------------------

enum MACInterfaceFlags : uint32_t {
    MAC_IF_UP = 0x1,
    MAC_IF_BROADCAST = 0x2,
    MAC_IF_PROMISCUOUS = 0x100,
    MAC_IF_ALL_MULTICAST = 0x200,
    MAC_IF_MULTICAST = 0x1000,  // a multicast filter is given
};

// The group addresses that pass: those listed, and those whose bit is set in the hash.
struct MACMulticastFilter {
    static constexpr size_t kMaxAddresses = 32;
    std::span<const MACAddress> addresses;
    uint64_t hash = 0;
};
uint32_t MAC_MulticastHashBit(const MACAddress& address);  // 0 to 63

enum class MACAdapterKind : int32_t { VLance = 1, Qevnet = 2, E1000 = 3, E1000e = 4, Qevnet3 = 5 };

// What an adapter tells the layer about itself. The functions get `clientData` and may be null.
struct MACCallbacks {
    void (*receiveReady)(void* clientData);  // frames may be waiting
    void (*poll)(void* clientData);          // every 10 ms while MAC_SetPeriodicPoll has it on
    void (*linkChanged)(void* clientData);   // MAC_IsLinkUp may answer differently now
    void* clientData;
    MXUserRecLock* lock;    // the adapter's; outlives the MAC adapter
    uint32_t dmaRequester;  // for accesses to guest memory; set once the PCI function has one
    MACAdapterKind kind;
};

enum class MACDirection : int { Receive = 0, Transmit = 1 };

// A stage of the transmit or the receive path. Hooks run in ascending order of priority.
class MACHook {
  public:
    MACHook(MACAdapter* owner, uint32_t hookPriority) : adapter(owner), priority(hookPriority) {}
    virtual ~MACHook() = default;

    // A transmit hook passes the frame on with MAC_TransmitBehind, keeps a copy or drops it;
    // `status` is 0. A receive hook finds a frame of `status` bytes in the buffer, if that is above
    // 0; it may take it out or put another one in, and passes that on with MAC_ReceiveBehind. Both
    // return what the adapter is told.
    virtual MACStatus Process(const MACSGList& list, MACStatus status) = 0;

    MACAdapter* const adapter;
    const uint32_t priority;
    std::unique_ptr<MACHook> next;
};

// What a back-end keeps for an adapter that is attached to it. It may leave that with an adapter
// that it detaches, whose guest's connections live on: while the cable is out, and while the
// machine restarts in this process to get a device. The next `attach` takes it or drops it.
struct MACBackendState : RestartKept {};

enum class MACDisconnectMode : bool { Notify, Quiet };

// One of several frames that are sent together. It lies in the process's memory, and is no longer
// than kMACBufferSize.
struct MACTxFrame {
    std::span<uint8_t> bytes;
    MACStatus status = 0;  // what MAC_Transmit would return
};
inline constexpr size_t kMACMaxFrames = 16;  // at once, in either direction

// A way to the host's networks. Every slot is filled, and called with the adapter's lock held.
struct MACBackendOps {
    // Connects the adapter if its configuration is for this back-end, and names the host's device.
    bool (*attach)(MACAdapter* adapter, std::optional<std::string>* deviceName);
    void (*detach)(MACAdapter* adapter);
    void (*setIFFlags)(MACAdapter* adapter, uint32_t flags);
    bool (*setAddress)(MACAdapter* adapter, const MACAddress& address);
    void (*setMulticastFilter)(MACAdapter* adapter, const MACMulticastFilter& filter);
    MACStatus (*transmit)(MACAdapter* adapter, const MACSGList& frame);
    void (*transmitAll)(MACAdapter* adapter, std::span<MACTxFrame> frames);  // in their order
    MACStatus (*receive)(MACAdapter* adapter, const MACSGList& buffer);
    bool (*receivePending)(const MACAdapter* adapter);  // false only when nothing waits
    void (*checkpointNotify)(MACAdapter* adapter, CheckpointMode mode);
    void (*drainReceive)(MACAdapter* adapter);
    bool (*wantsCallbackChip)(const MACAdapter* adapter);
    bool (*setPeriodicPoll)(MACAdapter* adapter, bool on);
    bool (*isLinkUp)(const MACAdapter* adapter);
};

struct MACAdapter {
    int index = 0;
    std::string displayName;  // "Ethernet0"
    MACCallbacks callbacks = {};
    MACAddress configuredAddress = {};
    MACAddress currentAddress = {};  // as the guest has programmed it
    uint32_t interfaceFlags = 0;     // MACInterfaceFlags, as the guest has set them

    // Settings of the machine.
    bool noPromisc = false;
    bool downWhenAddrMismatch = false;
    bool noForgedSrcAddr = false;
    bool receiveAfterSend = false;  // the adapter looks for frames after each send
    bool reassignMACOnResume = false;
    bool detectAddressConflict = false;

    bool rxHeld = false;   // a hook holds received frames,
    bool rxReady = false;  // and one of them may be delivered now
    bool receiveBlocked = false;
    bool stunned = false;  // for a checkpoint: guest memory mustn't change

    // Since they were last added to the process's counters.
    struct Statistics {
        uint32_t txPackets, rxPackets, txErrors, rxErrors, txBytes, rxBytes;
    } statistics = {};
    LED* led = nullptr;

    std::unique_ptr<MACHook> hooks[2];   // by MACDirection
    const MACBackendOps* ops = nullptr;  // null while disconnected
    std::unique_ptr<MACBackendState> backendState;
    std::unique_ptr<VmdbCtx> vmdb;
};

// Disconnects quietly and frees the adapter.
void MAC_Exit(MACAdapter* adapter);
struct MACAdapterDeleter {
    void operator()(MACAdapter* adapter) const { MAC_Exit(adapter); }
};
using MACAdapterPtr = std::unique_ptr<MACAdapter, MACAdapterDeleter>;

// A disconnected adapter with the address and the hooks that "ethernetINDEX" is configured for.
// Null on failure, with messages.
MACAdapterPtr MAC_Init(int index, const MACCallbacks& callbacks);
// The address that MAC_Init would choose. Empty on failure, with messages.
std::optional<MACAddress> MAC_GetConfiguredAddress(int index);
MACAdapter* MAC_GetAdapter(int index);  // null when there is none; main thread
void MAC_SetCallbacks(MACAdapter* adapter, const MACCallbacks& callbacks);

// False, usually with messages, when no back-end takes the adapter. `deviceName` may be null.
[[nodiscard]] bool MAC_Connect(MACAdapter* adapter, std::optional<std::string>* deviceName);
void MAC_Disconnect(MACAdapter* adapter, MACDisconnectMode mode);  // a connected adapter
inline bool MAC_IsConnected(const MACAdapter* adapter) { return adapter->ops != nullptr; }
bool MAC_IsLinkUp(const MACAdapter* adapter);  // false while disconnected

// Which frames the adapter wants. A back-end starts without any of this: adapters repeat it when
// they connect. MAC_SetAddress is false when the address is somebody else's.
void MAC_SetIFFlags(MACAdapter* adapter, uint32_t flags);
bool MAC_SetAddress(MACAdapter* adapter, const MACAddress& address);
void MAC_SetMulticastFilter(MACAdapter* adapter, const MACMulticastFilter& filter);

// Frames are sent without a check sequence. They are received with one, of zeros, and are then at
// least 64 bytes long. Neither call waits for the network.
MACStatus MAC_Transmit(MACAdapter* adapter, const MACSGList& frame);
MACStatus MAC_Receive(MACAdapter* adapter, const MACSGList& buffer);

// For adapters that send many frames: collects those of a transmit pass, and sends them together. A
// system call for each can take longer than the frames do.
//
// It lives in the pass's function, so that no frame waits for longer than that and nothing else
// happens to the adapter meanwhile.
class MACTxBatch {
  public:
    // Gets the status of each frame, in their order, and the tag that came with it.
    using DoneFn = void (*)(void* data, const MACSGList& frame, MACStatus status, uint32_t tag);

    MACTxBatch(MACAdapter* adapter, DoneFn done, void* data)
        : adapter_(adapter), done_(done), data_(data) {}
    ~MACTxBatch() { Send(); }
    MACTxBatch(const MACTxBatch&) = delete;
    MACTxBatch& operator=(const MACTxBatch&) = delete;

    // Copies the frame: the guest may have its buffers back. Sends when the batch is full.
    void Add(const MACSGList& frame, uint32_t tag = 0);
    void Send();

  private:
    MACAdapter* const adapter_;
    const DoneFn done_;
    void* const data_;
    size_t count_ = 0;
    MACTxFrame frames_[kMACMaxFrames];
    uint32_t tags_[kMACMaxFrames];
    uint8_t bytes_[kMACMaxFrames][kMACBufferSize];
};

// Whether MAC_Receive is worth calling.
bool MAC_HasFramesToReceive(const MACAdapter* adapter);
// For the end of an adapter's transmit pass: an answer is often there already.
void MAC_ReceiveAfterSend(MACAdapter* adapter);
void MAC_DrainReceive(MACAdapter* adapter);  // drops the frames that wait in the back-end
void MAC_SetReceiveBlocked(MACAdapter* adapter, bool blocked);  // no receiveReady meanwhile

// Adapters pass on the mode from their checkpoint group's sync function. There is no receiveReady
// from a stun to the end of the checkpoint.
void MAC_CheckpointNotify(MACAdapter* adapter, CheckpointMode mode);
// Whether batching the adapter's transmissions pays with this back-end.
bool MAC_WantsCallbackChip(const MACAdapter* adapter);
bool MAC_SetPeriodicPoll(MACAdapter* adapter, bool on);  // false when that isn't possible

struct MACCoalescingConfig {
    std::string scheme;
    std::string parameters;
};
MACCoalescingConfig MAC_GetCoalescingConfig(int index);

// ---- For back-ends and hooks -------------------------------------------------------------------

// Main thread, at the start of the process. The newest back-end is asked first.
void MAC_RegisterBackend(const MACBackendOps* ops);
void MAC_ReceiveReady(MACAdapter* adapter);
void MAC_LinkStateChanged(MACAdapter* adapter);
// Drops what a back-end has left, and with it the guest's connections: a disconnected adapter has
// changed its network, or hasn't come back with the machine. Main thread.
void MAC_ForgetNetwork(int index);

// The new hook goes ahead of those with the same priority. The other two calls mean the first hook
// with that priority; there need not be one.
void MAC_AddHook(MACDirection direction, std::unique_ptr<MACHook> hook);
MACHook* MAC_FindHook(MACAdapter* adapter, MACDirection direction, uint32_t priority);
void MAC_RemoveHook(MACAdapter* adapter, MACDirection direction, uint32_t priority);

// The rest of the path behind a hook. A held frame whose back-end has gone is dropped.
MACStatus MAC_TransmitBehind(const MACHook& hook, const MACSGList& frame);
MACStatus MAC_ReceiveBehind(const MACHook& hook, const MACSGList& buffer, MACStatus status);
