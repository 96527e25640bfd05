// Reference counting of the library's objects, by who holds the reference: a dump shows what keeps
// an object alive.
//
// An object begins with its tag, by which a handle is told from stray memory. It starts with the
// reference of its creation; the last release destroys it.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <utility>

enum KbzObjectTag : uint32_t {
    KBZ_TAG_INSTANCE = 0xc7700c77,
    KBZ_TAG_LISTENER = 0xc7711c77,
    KBZ_TAG_CHANNEL = 0xc7722c77,
    KBZ_TAG_SESSION = 0xc7733c77,
    KBZ_TAG_SEND_CONTEXT = 0xc7744c77,
    KBZ_TAG_OPEN_CHAN = 0xc7755c77,
    KBZ_TAG_MESSAGE = 0xc7766c77,
    KBZ_TAG_RECV_CONTEXT = 0xc7777c77,
    KBZ_TAG_ASOCK_BACKEND = 0xc7788c77,
    KBZ_TAG_MSG_BUFFER = 0xc7799c77,
};

// Who holds a reference. KbzRefTagName gives the names; 10, 12, 19 and 47 have none.
enum class KbzRefTag : uint8_t {
    Diag = 0,
    Creation = 1,
    External = 2,
    Snapshot = 3,
    FuncOpenChanTimeoutCb = 4,
    FuncActivateListener = 5,
    FuncSessionTransportSendComplete = 6,
    FuncScheduleHeadMsgFromChannel = 7,
    FuncCleanupMessageTree = 8,
    FindSessionFromId = 9,
    FindListenerFromNameAndId = 11,
    ChildOpenChan = 13,
    ChildMsg = 14,
    ChildListener = 15,
    ChildChannel = 16,
    ChildSession = 17,
    Event = 18,
    EventData = 20,
    DispatchEvents = 21,
    DispatchEventsPoll = 22,
    PurgeEvents = 23,
    SendCompletionContext = 24,
    OpenChanTimeout = 25,
    AsyncRead = 26,
    AsyncReRead = 27,
    PerfPoll = 28,
    FuncCloseChannelInt = 29,
    DispatchSendQueuesPeriodicPoll = 30,
    RttPoll = 31,
    DispatchSendQueues = 32,
    DeferredDispatchSendQueues = 33,
    DispatchSendPoll = 34,
    DispatchEventPoll = 35,
    Destroy = 36,
    MainInstance = 37,
    BandwidthStatsLoggingPoll = 38,
    SendTree = 39,
    ProbePoll = 40,
    FuncSessionTransportCancelIo = 41,
    CancelRecvBuffer = 42,
    AsockBackend = 43,
    CtrlKeepAlive = 44,
    AsockBeErrorHandler = 45,
    AsockBeRecvComplete = 46,
    CloseSessionChannelCleanup = 48,
    PurgeMptSendQueue = 49,
    PurgeSendQueue = 50,
    AsockBeGeneric = 51,
    AsockBeSnapshot = 52,
    AsockBeKeepaliveTimerCb = 53,
    AsockBeSessionParent = 54,
    AsockBeAsockApi = 55,
    AsockBeInAsockCb = 56,
};
inline constexpr size_t kKbzNumRefTags = 57;

struct KbzObject {
    explicit KbzObject(KbzObjectTag objectTag) : magic(objectTag) {
        tags[static_cast<size_t>(KbzRefTag::Creation)] = 1;
    }
    KbzObject(const KbzObject&) = delete;
    KbzObject& operator=(const KbzObject&) = delete;

    std::atomic<uint32_t> magic;
    std::atomic<uint32_t> refCount = 1;
    std::array<std::atomic<uint32_t>, kKbzNumRefTags> tags{};
    void* clientData = nullptr;
};

void KbzAddRef(KbzObject* object, KbzRefTag tag);
// Destroys the object with the last reference. Instances, sessions and sockets may then be
// destroyed too, so no lock of the library other than the session lock is held.
void KbzRelease(KbzObject* object, KbzRefTag tag);

// A reference that is dropped with its holder.
template <typename T>
class KbzRef {
  public:
    KbzRef() = default;
    KbzRef(T* object, KbzRefTag tag) : object_(object), tag_(tag) {
        if (object_ != nullptr) {
            KbzAddRef(object_, tag_);
        }
    }
    KbzRef(KbzRef&& other) noexcept
        : object_(std::exchange(other.object_, nullptr)), tag_(other.tag_) {}
    KbzRef& operator=(KbzRef&& other) noexcept {
        KbzRef old(std::move(*this));
        object_ = std::exchange(other.object_, nullptr);
        tag_ = other.tag_;
        return *this;
    }
    ~KbzRef() {
        if (object_ != nullptr) {
            KbzRelease(object_, tag_);
        }
    }
    // Takes over a reference that the caller holds.
    static KbzRef Adopt(T* object, KbzRefTag tag) {
        KbzRef ref;
        ref.object_ = object;
        ref.tag_ = tag;
        return ref;
    }

    T* Get() const { return object_; }
    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }
    explicit operator bool() const { return object_ != nullptr; }

  private:
    T* object_ = nullptr;
    KbzRefTag tag_ = KbzRefTag::Diag;
};
