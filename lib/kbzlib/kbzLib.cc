// Instances, listeners, the interface table and the library's log lines.
#include "lib/kbzlib/kbzLib.h"

#include <strings.h>

#include <algorithm>
#include <cstdarg>
#include <cstring>

#include "lib/kbzlib/kbzBandwidthDetection.h"
#include "lib/kbzlib/kbzDebug.h"
#include "lib/kbzlib/kbzPluginLoader.h"
#include "lib/kbzlib/kbzSession.h"
#include "lib/kbzlib/kbzTrace.h"
#include "lib/log/log.h"

namespace {

// Creates and ends instances, keeps each one's list of listeners, answers queries about sessions,
// and fills the function table for plug-ins. One instance may be the main one, published under the
// main lock; calls without an instance argument borrow it with a counted reference. Lists are read
// and changed under the instance lock, and code that goes on to take session locks or close things
// first copies references out. KBZLIB_Uninit relies on its order: unpublish, refuse newcomers,
// close what is there, run the resulting callbacks, then stop timers and let go.
constexpr uint32_t kMainLockRank = 0xf0007005;  // taken before all others of the library
// Can't be mistaken for an answer, because session ids are above 0.
constexpr int32_t kNoPlatformId = -128;

// The lock is created at the first use and kept in the static slot, so no start-up call has to
// come before it.
MXUserExclLock* MainLock() {
    static MXUserExclLock* slot;
    return MXUser_GetOrCreateExclLock(&slot, "kbzMainLock", kMainLockRank);
}
KbzInstance* mainInstance;  // under the main lock, with a reference of its own

// Tells a handle of another kind from an instance by its tag. It has to read the object for that,
// so the caller's handle must still be backed by a reference.
bool IsInstance(const KbzInstance* instance) {
    return instance != nullptr && instance->magic == KBZ_TAG_INSTANCE;
}
bool IsListener(const KbzListener* listener) {
    return listener != nullptr && listener->magic == KBZ_TAG_LISTENER;
}

// The new instance starts with its creation reference, which KBZLIB_Uninit gives up at the end.
KbzInstance* CreateInstance(const KbzInitParams& params) {
    auto* const instance = new KbzInstance;
    instance->name = params.name;
    instance->flags = params.flags;
    instance->clientData = params.clientData;
    instance->instanceBe = params.poll;
    // The hooks count as a pair: if either is missing, both are replaced by those of the library's
    // service thread. The user added here is taken off again in KBZLIB_Uninit, which recognises
    // this case by the callback pointer.
    if (params.poll.callback == nullptr || params.poll.remove == nullptr) {
        instance->instanceBe = kKbzServiceThreadHooks;
        KbzServiceThread_AddUser();
    }
    return instance;
}

// Copies the list under the instance lock, so that callers can lock or close sessions without
// holding it. The references keep these sessions alive even if they leave the list meanwhile;
// sessions added later aren't in the copy.
std::vector<KbzRef<KbzSession>> SnapshotSessions(KbzInstance* instance) {
    std::vector<KbzRef<KbzSession>> sessions;
    ExclLockScope lock(instance->lock.get());
    for (const auto& session : instance->sessions) {
        sessions.emplace_back(session.Get(), KbzRefTag::Snapshot);
    }
    return sessions;
}

// The index is reset first because a main instance can be created again after an earlier one has
// ended. The count means something only after the enumeration, and with nothing found nothing is
// loaded.
void StartPlugins() {
    KbzLdrResetPluginIndex();
    KBZLDR_EnumeratePlugins();
    if (KBZLDR_GetPluginCount() > 0) {
        LoadKbzPlugin(0);
    }
}

}  // namespace

// Folds the library's levels into two: numbers up to KBZ_LOG_WARN become warnings, higher ones
// become information.
void KbzLogLine(int32_t level, const char* format, ...) {
    va_list args;
    va_start(args, format);
    LogV(level <= KBZ_LOG_WARN ? LOG_LEVEL_WARNING : LOG_LEVEL_INFO, format, args);
    va_end(args);
}

// ---- Instances -------------------------------------------------------------------------------

int32_t KBZLIB_Init(const KbzInitParams& params, KbzInstance** instance) {
    if (instance == nullptr) {
        return KBZ_INVALID_ARGUMENT;
    }
    KbzLogLoadConfig();
    // Without KBZ_INIT_MAIN each call makes a separate instance, and KBZ_INIT_LOAD_PLUGINS has no
    // effect.
    if ((params.flags & KBZ_INIT_MAIN) == 0) {
        *instance = CreateInstance(params);
        return KBZ_SUCCESS;
    }
    {
        ExclLockScope lock(MainLock());
        // A later caller gets the existing instance without a reference of its own; its name,
        // hooks and flags are ignored and no plug-ins are started. The first KBZLIB_Uninit
        // therefore ends the instance for all callers.
        if (mainInstance != nullptr) {
            *instance = mainInstance;
            return KBZ_SUCCESS;
        }
        KbzCfgSetUseNative();
        *instance = mainInstance = CreateInstance(params);
        // Comes on top of the creation reference, so the global pointer stays valid by itself
        // until KBZLIB_Uninit takes it over.
        KbzAddRef(mainInstance, KbzRefTag::MainInstance);
    }
    // Runs after the main lock is released and the instance is published, because plug-ins may
    // create listeners through KbzMainInstanceAcquire, which takes that lock.
    if ((params.flags & KBZ_INIT_LOAD_PLUGINS) != 0) {
        StartPlugins();
    }
    return KBZ_SUCCESS;
}

int32_t KBZLIB_Uninit(KbzInstance* instance) {
    if (!IsInstance(instance)) {
        return KBZ_INVALID_ARGUMENT;
    }
    // Declared outside the lock's scope, so the main reference is dropped at the end of the
    // function and not under the main lock. Until then it also keeps a main instance alive.
    KbzRef<KbzInstance> wasMain;
    {
        ExclLockScope lock(MainLock());
        if (mainInstance == instance) {
            // From here on KbzMainInstanceAcquire returns nothing, so calls that need the main
            // instance fail with KBZ_INVALID_STATE while the rest is taken down.
            wasMain = KbzRef<KbzInstance>::Adopt(std::exchange(mainInstance, nullptr),
                                                 KbzRefTag::MainInstance);
        }
    }
    // The flag alone isn't enough, as an instance that isn't the main one may carry it without
    // having started any plug-ins. They are shut down before their code is unloaded.
    if (wasMain && (instance->flags & KBZ_INIT_LOAD_PLUGINS) != 0) {
        ShutdownPlugins();
        UnloadKbzPlugin();
    }
    if (wasMain) {
        KbzPerfLogStop();
    }
    // Dumped before anything is closed, while sessions and listeners can still be seen.
    if (gKbzDebugLogLevel > 1) {
        KbzDebugDumpInstance(instance);
    }
    {
        ExclLockScope lock(instance->lock.get());
        // Must come before the copies below: creating a listener tests this flag under the same
        // lock, so afterwards the lists can't grow and the copies miss nothing.
        instance->ending = true;  // no new sessions, listeners or timers
    }
    for (const auto& session : SnapshotSessions(instance)) {
        KBZLIB_CloseSession(session.Get(), {KbzSessionCloseNormal, KBZ_CLOSE_AT_ONCE});
    }
    // Copied for the same reason as the sessions: KBZLIB_CloseListener takes the instance lock
    // itself and erases from the list that would be walked here.
    std::vector<KbzRef<KbzListener>> listeners;
    {
        ExclLockScope lock(instance->lock.get());
        for (const auto& listener : instance->listeners) {
            listeners.emplace_back(listener.Get(), KbzRefTag::Snapshot);
        }
    }
    for (const auto& listener : listeners) {
        // The result is ignored on purpose: a listener that the program closed in the meantime
        // returns KBZ_INVALID_STATE, which does no harm.
        KBZLIB_CloseListener(listener.Get());
    }
    // Has to follow the closing, which queues the onClose events that are to run now.
    KbzDrainEvents(instance);
    KbzStopAllTimers(instance);
    // Swapped out so that these session references are dropped after the instance lock is
    // released.
    std::vector<KbzRef<KbzSession>> senders;
    {
        ExclLockScope lock(instance->lock.get());
        senders.swap(instance->sendersWaiting);
    }
    if (instance->instanceBe.callback == kKbzServiceThreadHooks.callback) {
        KbzServiceThread_RemoveUser();
    }
    // The caller's handle ends here. The memory may last longer, since a listener that the program
    // still references holds a reference to its instance.
    KbzRelease(instance, KbzRefTag::Creation);
    return KBZ_SUCCESS;
}

// Reads the pointer and adds the reference under one lock, so KBZLIB_Uninit can't let go of the
// instance in between. The result is empty when there is no main instance, and callers must test
// it.
KbzRef<KbzInstance> KbzMainInstanceAcquire() {
    ExclLockScope lock(MainLock());
    return {mainInstance, KbzRefTag::MainInstance};
}

// Returns a counted reference, so the session stays valid after the instance lock is released,
// even if it is closed at once. An unknown id gives an empty reference.
KbzRef<KbzSession> KbzInstanceFindSession(KbzInstance* instance, int32_t sessionId) {
    ExclLockScope lock(instance->lock.get());
    for (const auto& session : instance->sessions) {
        if (session->sessionId == sessionId) {
            return {session.Get(), KbzRefTag::FindSessionFromId};
        }
    }
    return {};
}

// ---- Listeners -------------------------------------------------------------------------------

bool KbzListenerNameMatches(std::string_view listenerName, std::string_view channelName) {
    const auto equal = [](std::string_view a, std::string_view b) {
        // The sizes are compared first because the views needn't end in a null character, and the
        // length then bounds the comparison.
        return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
    };
    if (listenerName.ends_with('*')) {
        listenerName.remove_suffix(1);
        return equal(listenerName, channelName.substr(0, listenerName.size()));
    }
    return equal(listenerName, channelName);
}

bool KbzListenerMatchesSession(const KbzSession* session, const KbzListener* listener) {
    return listener->sessionId == KBZ_ANY_SESSION || listener->sessionId == session->sessionId;
}

// The first match in order of creation wins, not the most exact one: an active "clip*" created
// before "clipboard*" gets "clipboard-text". Listeners that aren't activated yet are passed over.
KbzRef<KbzListener> KbzFindListener(KbzSession* session, std::string_view channelName) {
    KbzInstance* const instance = session->instance.Get();
    ExclLockScope lock(instance->lock.get());
    for (const auto& listener : instance->listeners) {
        if (listener->state == KBZ_LISTENER_ACTIVE &&
            KbzListenerMatchesSession(session, listener.Get()) &&
            KbzListenerNameMatches(listener->name, channelName)) {
            return {listener.Get(), KbzRefTag::FindListenerFromNameAndId};
        }
    }
    return {};
}

int32_t KBZLIB_CreateListenerInstance(KbzInstance* instance, uint32_t plugin, int32_t sessionId,
                                      const char* name, const KbzListenerEvents* events,
                                      void* clientData, KbzListener** listener) {
    if (!IsInstance(instance) || plugin >= kKbzMaxPlugins || name == nullptr || events == nullptr ||
        listener == nullptr || *name == '\0' || strlen(name) > KBZ_MAX_CHANNEL_NAME) {
        return KBZ_INVALID_ARGUMENT;
    }
    // Atomic because it is counted up outside the instance lock, and shared by the listeners of
    // all instances.
    static std::atomic<uint64_t> lastSerial = 0;
    auto created = KbzRef<KbzListener>::Adopt(new KbzListener, KbzRefTag::Creation);
    created->instance = {instance, KbzRefTag::ChildListener};
    created->serial = ++lastSerial;
    created->name = name;
    created->plugin = plugin;
    created->sessionId = sessionId;
    // The events are copied, so the caller's record is no longer needed after the call.
    created->events = *events;
    created->clientData = clientData;
    ExclLockScope lock(instance->lock.get());
    // The listener is built before the lock is taken and declared before it, so on this path the
    // lock is released first and the unused listener is freed afterwards.
    if (instance->ending) {
        return KBZ_INVALID_STATE;
    }
    *listener = created.Get();
    // The list takes over the creation reference. The handle given to the caller has none of its
    // own and is good until the listener is closed, unless KBZLIB_AddRefListener is called.
    instance->listeners.push_back(std::move(created));
    return KBZ_SUCCESS;
}

int32_t KBZLIB_CreateListener(uint32_t plugin, int32_t sessionId, const char* name,
                              const KbzListenerEvents* events, void* clientData,
                              KbzListener** listener) {
    const KbzRef<KbzInstance> instance = KbzMainInstanceAcquire();
    if (!instance) {
        KBZ_LOG(KBZ_LOG_ERROR, "KBZ: (ERROR) Failed to create listener, no main instance\n");
        return KBZ_INVALID_STATE;
    }
    return KBZLIB_CreateListenerInstance(instance.Get(), plugin, sessionId, name, events,
                                         clientData, listener);
}

int32_t KBZLIB_ActivateListener(KbzListener* listener) {
    if (!IsListener(listener)) {
        return KBZ_INVALID_ARGUMENT;
    }
    KbzInstance* const instance = listener->instance.Get();
    {
        ExclLockScope lock(instance->lock.get());
        // Works once per listener: a second call, or one after the listener was closed, finds
        // another state and is refused.
        if (listener->state != KBZ_LISTENER_INIT) {
            return KBZ_INVALID_STATE;
        }
        listener->state = KBZ_LISTENER_ACTIVE;
    }
    // The listener is already active when the sessions are visited, and the instance lock is free
    // again, so session locks are taken one at a time. Sessions that exist already get their
    // connect events queued, and open requests that are waiting are offered again, so a listener
    // may be activated late.
    for (const auto& session : SnapshotSessions(instance)) {
        KbzSessionLockScope lock(session->lock.get());
        KbzQueueListenerConnectEvents(session.Get());
        KbzOfferOpenRequests(session.Get());
        KbzPostWork(instance, session.Get());
    }
    return KBZ_SUCCESS;
}

int32_t KBZLIB_CloseListener(KbzListener* listener) {
    if (!IsListener(listener)) {
        return KBZ_INVALID_ARGUMENT;
    }
    KbzInstance* const instance = listener->instance.Get();
    // Receives the list's reference and is declared before the lock, so the listener stays valid
    // throughout and isn't freed while the instance lock is held.
    KbzRef<KbzListener> removed;
    ExclLockScope lock(instance->lock.get());
    const auto it = std::ranges::find(instance->listeners, listener, &KbzRef<KbzListener>::Get);
    // A listener that has been closed before is no longer in the list, so a second close queues no
    // second onClose.
    if (it == instance->listeners.end()) {
        return KBZ_INVALID_STATE;
    }
    removed = std::move(*it);
    instance->listeners.erase(it);
    listener->state = KBZ_LISTENER_CLOSING;
    // Queued and not called, since the instance lock is held here. The event has its own
    // reference, so the listener lasts until onClose has run, even when the list held the last
    // other one.
    KbzQueueEvent(instance, listener->plugin,
                  {.kind = KbzEvListenerOnClose,
                   .run =
                       [](KbzEvent& event) {
                           auto* const to = static_cast<KbzListener*>(event.object1.Get());
                           if (to->events.onClose != nullptr) {
                               to->events.onClose(to, to->clientData);
                           }
                       },
                   .object1 = {listener, KbzRefTag::Event}});
    lock.Release();
    return KBZ_SUCCESS;
}

int32_t KBZLIB_AddRefListener(KbzListener* listener) {
    if (!IsListener(listener)) {
        return KBZ_INVALID_ARGUMENT;
    }
    KbzAddRef(listener, KbzRefTag::External);
    return KBZ_SUCCESS;
}

// Gives back a reference from KBZLIB_AddRefListener, under the same tag. It isn't a substitute for
// KBZLIB_CloseListener, which drops the list's reference; after the last one the handle is gone.
int32_t KBZLIB_ReleaseListener(KbzListener* listener) {
    if (!IsListener(listener)) {
        return KBZ_INVALID_ARGUMENT;
    }
    KbzRelease(listener, KbzRefTag::External);
    return KBZ_SUCCESS;
}

// Returns what the listener was created with, so KBZ_ANY_SESSION for one that serves all sessions.
int32_t KBZLIB_GetListenerSessionId(KbzListener* listener, int32_t* sessionId) {
    if (!IsListener(listener) || sessionId == nullptr) {
        return KBZ_INVALID_ARGUMENT;
    }
    *sessionId = listener->sessionId;
    return KBZ_SUCCESS;
}

// ---- Queries ---------------------------------------------------------------------------------

int32_t KBZLIB_GetConnectSessionId(void* connection, int32_t* sessionId) {
    const auto* const session = static_cast<KbzSession*>(connection);
    // Here `connection` must be the session itself. The tag is read through the pointer, so the
    // plain id that KBZ_OPEN_BY_SESSION_ID allows elsewhere can't be passed.
    if (session == nullptr || session->magic != KBZ_TAG_SESSION || sessionId == nullptr) {
        return KBZ_INVALID_ARGUMENT;
    }
    *sessionId = session->sessionId;
    return KBZ_SUCCESS;
}

int32_t KBZLIB_GetCurrentProcessSessionId(int32_t* sessionId) {
    if (sessionId == nullptr) {
        return KBZ_INVALID_ARGUMENT;
    }
    const KbzRef<KbzInstance> instance = KbzMainInstanceAcquire();
    if (!instance) {
        return KBZ_INVALID_STATE;
    }
    ExclLockScope lock(instance->lock.get());
    if (instance->sessions.empty()) {
        return KBZ_NOT_FOUND;
    }
    *sessionId = instance->sessions.front()->sessionId;
    return KBZ_SUCCESS;
}

int32_t KbzGetInfoOnInstance(KbzInstance* instance, uint32_t type, uint32_t /*id*/, void* buffer,
                             uint32_t size, void* /*extra*/) {
    if (type != KBZ_INFO_SESSION || buffer == nullptr || size < sizeof(KbzSessionInfo)) {
        return KBZ_INVALID_ARGUMENT;
    }
    KbzSessionInfo info;
    // Copied in and out as bytes, so the buffer needs no alignment. The record is input first, for
    // its session id, and the buffer stays untouched on failure. A larger buffer is accepted, and
    // what lies behind the record is left alone.
    memcpy(&info, buffer, sizeof info);
    const KbzRef<KbzSession> session = KbzInstanceFindSession(instance, info.sessionId);
    if (!session) {
        return KBZ_NOT_FOUND;
    }
    // One lock over all fields makes them belong to the same moment. The instance lock is already
    // released by then; the reference keeps the session.
    KbzSessionLockScope lock(session->lock.get());
    info.state = session->state;
    info.sentBytes = session->sentBytes;
    info.recvedBytes = session->recvedBytes;
    info.rateBytesPerSecond = KbzBandwidthDetection_GetRate(session.Get(), 0);
    info.minRttSeconds = KbzBandwidthDetection_GetMinRtt(session.Get());
    memcpy(buffer, &info, sizeof info);
    return KBZ_SUCCESS;
}

int32_t KBZLIB_GetInfo(uint32_t type, uint32_t id, void* buffer, uint32_t size, void* extra) {
    const KbzRef<KbzInstance> instance = KbzMainInstanceAcquire();
    return instance ? KbzGetInfoOnInstance(instance.Get(), type, id, buffer, size, extra)
                    : static_cast<int32_t>(KBZ_INVALID_STATE);
}

int32_t KbzGetPlatformIdOnInstance(KbzInstance* instance, const int32_t* sessionId) {
    // The lookup only proves that the session exists; its temporary reference is dropped at once.
    if (sessionId == nullptr || !KbzInstanceFindSession(instance, *sessionId)) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Failed to get PlatformId. Invalid kbz session id (<=0) %d\n",
                sessionId != nullptr ? *sessionId : 0);
        return kNoPlatformId;
    }
    return *sessionId;  // a session is known to its platform by the same number
}

int32_t KBZLIB_GetPlatformIdFromKbzSessionId(const int32_t* sessionId) {
    const KbzRef<KbzInstance> instance = KbzMainInstanceAcquire();
    return instance ? KbzGetPlatformIdOnInstance(instance.Get(), sessionId) : kNoPlatformId;
}

// ---- The interface table ---------------------------------------------------------------------

int32_t KBZLIB_GetIntf(uint32_t plugin, const KbzVersion* version, KbzIntf* intf) {
    // Rows ascend by version, and each size is the offset of the first slot that the next version
    // adds: 168 bytes for 1.0, 176 for 1.1, 192 for 1.2, up to the whole 272 for 2.0. A new
    // version needs its row at the end, and the row before it needs the offset of the first new
    // slot.
    static constexpr struct {
        KbzVersion version;
        size_t size;
        const char* tooShort;
    } kVersions[] = {
        {{1, 0},
         offsetof(KbzIntf, GetChannelPriority),
         "KBZ: (ERROR) Failed to get kbz interface, not enough memory\n"},
        {{1, 1},
         offsetof(KbzIntf, GetCurrentProcessSessionId),
         "KBZ: (ERROR) Failed to get kbz interface, not enough memory for v1.1\n"},
        {{1, 2},
         offsetof(KbzIntf, RecvBuffer),
         "KBZ: (ERROR) Failed to get kbz interface, not enough memory for v1.2\n"},
        {{1, 3},
         offsetof(KbzIntf, SetFeatureName),
         "KBZ: (ERROR) Failed to get kbz interface, not enough memory for v1.3\n"},
        {{1, 4},
         offsetof(KbzIntf, CreateListener),
         "KBZ: (ERROR) Failed to get kbz interface, not enough memory for v1.4\n"},
        {{1, 5},
         offsetof(KbzIntf, OpenMsgChannel),
         "KBZ: (ERROR) Failed to get kbz interface, not enough memory for v1.5\n"},
        {{2, 0},
         sizeof(KbzIntf),
         "KBZ: (ERROR) Failed to get kbz interface, not enough memory for v2.0\n"},
    };
    if (version == nullptr || intf == nullptr || plugin >= kKbzMaxPlugins) {
        return KBZ_INVALID_ARGUMENT;
    }
    // The version must match exactly; there is no falling back to a lower one.
    const auto wanted = std::ranges::find_if(kVersions, [&](const auto& row) {
        return row.version.major == version->major && row.version.minor == version->minor;
    });
    if (wanted == std::end(kVersions)) {
        return KBZ_INVALID_ARGUMENT;
    }
    // Checks from 1.0 upwards so that the log names the first version that doesn't fit. For 1.4
    // with a length of 180, the 168 and 176 bytes pass, and the 192 of 1.2 fail with that
    // version's line.
    for (const auto* row = kVersions; row <= wanted; row++) {
        if (intf->length < row->size) {
            KBZ_LOG(KBZ_LOG_ERROR, "%s", row->tooShort);
            return KBZ_INVALID_ARGUMENT;
        }
    }
    // Index 2 is the row of 1.2. Callers of 1.0 and 1.1 get another creating function, because
    // their event records end before onDisconnect and reading that entry would go past them.
    const bool withOnDisconnect = wanted - kVersions >= 2;  // from 1.2 on
    // Filled completely whatever the version. The caller's length is carried over because it lies
    // in the part that is copied back.
    const KbzIntf whole = {
        .length = intf->length,
        .major = version->major,
        .minor = version->minor,
        .CreateListenerInstance = withOnDisconnect ? KbzLdrGetPluginCreateListener(plugin)
                                                   : KbzLdrGetPluginCreateListenerV10(plugin),
        .ActivateListener = KBZLIB_ActivateListener,
        .CloseListener = KBZLIB_CloseListener,
        .AddRefListener = KBZLIB_AddRefListener,
        .ReleaseListener = KBZLIB_ReleaseListener,
        .GetListenerSessionId = KBZLIB_GetListenerSessionId,
        .OpenChannel = KBZLIB_OpenChannel,
        .AcceptChannel = KBZLIB_AcceptChannel,
        .RejectChannel = KBZLIB_RejectChannel,
        .ResumeChannel = KBZLIB_ResumeChannel,
        .CloseChannel = KBZLIB_CloseChannel,
        .AddRefChannel = KBZLIB_AddRefChannel,
        .ReleaseChannel = KBZLIB_ReleaseChannel,
        .GetChannelId = KBZLIB_GetChannelId,
        .GetChannelName = KBZLIB_GetChannelName,
        .GetChannelSessionId = KBZLIB_GetChannelSessionId,
        .Send = KBZLIB_Send,
        .RecvComplete = KBZLIB_RecvComplete,
        .GetConnectSessionId = KBZLIB_GetConnectSessionId,
        .GetChannelPriority = KBZLIB_GetChannelPriority,
        .GetCurrentProcessSessionId = KBZLIB_GetCurrentProcessSessionId,
        .GetInfo = KBZLIB_GetInfo,
        .RecvBuffer = KBZLIB_RecvBuffer,
        .CancelRecvBuffer = KBZLIB_CancelRecvBuffer,
        .SetFeatureName = KBZLIB_SetFeatureName,
        .CreateListener = KbzLdrGetPluginCreateListenerBySid(plugin),
        .GetPlatformIdFromKbzSessionId = KBZLIB_GetPlatformIdFromKbzSessionId,
        .OpenMsgChannel = [](const int32_t*, const KbzMsgChannelEvents*, void*,
                             KbzMsgChannelDesc) -> int32_t { return KBZ_FAILURE; },
        .CloseMsgChannel = [](KbzMsgChannel*) -> int32_t { return KBZ_FAILURE; },
        .SendMsgChannel = [](KbzMsgChannel*, uint64_t, const void*, uint32_t) -> int32_t {
            return KBZ_FAILURE;
        },
        .GetMsgChannelInfo = [](const int32_t*, uint64_t, KbzMsgChannelInfo*) -> int32_t {
            return KBZ_FAILURE;
        },
        .CompareSerializedIdToKbzSessionId = [](const int32_t*, const char*) { return false; },
    };
    // Copies just the slots of the wanted version: with 1.2 the first 192 bytes, so a caller's
    // shorter table isn't overrun.
    memcpy(static_cast<void*>(intf), &whole, wanted->size);
    return KBZ_SUCCESS;
}
