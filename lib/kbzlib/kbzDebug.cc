/*
 * Turns the library's numeric codes into words and writes the state of its live objects to the log
 * as indented text. Most name functions share one lookup with a fallback word; reference tags
 * index an array instead. A dump descends from an instance to its listeners, events and sessions,
 * and from a session to its channels and their queued messages, while links between objects take
 * one line, so cycles among them don't make the walk endless. KbzDebugDumpInstance takes the
 * locks; the session and channel dumps rely on their caller for that.
 */
#include "lib/kbzlib/kbzDebug.h"

#include <cstdarg>

#include "lib/config/configDB.h"
#include "lib/kbzlib/kbzBandwidthDetection.h"
#include "lib/string/str.h"

// ---- Names -----------------------------------------------------------------------------------

namespace {

struct Name {
    uint32_t value;
    const char* text;
};

// Takes the length of the table from its type, so a table can grow without a count to update. The
// first match wins. A value outside the table gives otherwise, which no caller here sets to null,
// so the result can go straight into a %s.
template <size_t n>
const char* Find(const Name (&names)[n], uint32_t value, const char* otherwise = "unknown") {
    for (const Name& name : names) {
        if (name.value == value) {
            return name.text;
        }
    }
    return otherwise;
}

}  // namespace

const char* KbzObjectTagName(uint32_t tag) {
    static constexpr Name kNames[] = {
        {KBZ_TAG_INSTANCE, "instance"},
        {KBZ_TAG_LISTENER, "listener"},
        {KBZ_TAG_CHANNEL, "channel"},
        {KBZ_TAG_SESSION, "session"},
        {KBZ_TAG_SEND_CONTEXT, "send completion context"},
        {KBZ_TAG_OPEN_CHAN, "open channel"},
        {KBZ_TAG_MESSAGE, "message"},
        {KBZ_TAG_RECV_CONTEXT, "receive completion context"},
    };
    return Find(kNames, tag);
}

const char* KbzSessionStateName(uint32_t state) {
    static constexpr Name kNames[] = {
        {KBZ_SESSION_INIT, "init"},
        {KBZ_SESSION_STARTED, "started"},
        {KBZ_SESSION_ESTABLISHED, "established"},
        {KBZ_SESSION_ERROR, "error"},
        {KBZ_SESSION_CLOSING, "closing"},
        {KBZ_SESSION_CLOSED, "closed"},
        {KBZ_SESSION_INACTIVE, "inactive"},
    };
    return Find(kNames, state);
}

const char* KbzSessionCloseReasonName(uint32_t reason) {
    static constexpr Name kNames[] = {
        {KbzSessionCloseInvalid, "KbzSessionCloseInvalid"},
        {KbzSessionCloseNormal, "KbzSessionCloseNormal"},
        {KbzSessionCloseNetworkDisconnect, "KbzSessionCloseNetworkDisconnect"},
        {KbzSessionClosePeerRejected, "KbzSessionClosePeerRejected"},
    };
    return Find(kNames, reason, "Unknown");
}

const char* KbzListenerStateName(uint32_t state) {
    static constexpr Name kNames[] = {
        {KBZ_LISTENER_INIT, "init"},
        {KBZ_LISTENER_ACTIVE, "active"},
        {KBZ_LISTENER_CLOSING, "closing"},
    };
    return Find(kNames, state);
}

const char* KbzEventName(uint32_t kind) {
    static constexpr Name kNames[] = {
        {KbzEvListenerOnConnect, "KbzEvListenerOnConnect"},
        {KbzEvListenerOnPeerOpen, "KbzEvListenerOnPeerOpen"},
        {KbzEvListenerOnClose, "KbzEvListenerOnClose"},
        {KbzEvChannelOnOpen, "KbzEvChannelOnOpen"},
        {KbzEvChannelOnClose, "KbzEvChannelOnClose"},
        {KbzEvChannelOnSendComplete, "KbzEvChannelOnSendComplete"},
        {KbzEvChannelOnDelivered, "KbzEvChannelOnDelivered"},
        {KbzEvChannelOnRecv, "KbzEvChannelOnRecv"},
        {KbzEvSessionOnError, "KbzEvSessionOnError"},
        {KbzEvListenerOnDisconnect, "KbzEvListenerOnDisconnect"},
    };
    return Find(kNames, kind);
}

const char* KbzChannelStateName(uint32_t state) {
    static constexpr Name kNames[] = {
        {KBZ_CHANNEL_INIT, "init"},
        {KBZ_CHANNEL_OPEN_FAILED, "open failed"},
        {KBZ_CHANNEL_ACCEPT_PAUSED, "accept paused"},
        {KBZ_CHANNEL_OPEN, "open"},
        {KBZ_CHANNEL_CLOSING, "closing"},
        {KBZ_CHANNEL_PEER_CLOSING, "peer closing"},
        {KBZ_CHANNEL_PEER_CLOSED, "peer closed"},
        {KBZ_CHANNEL_CLOSED, "closed"},
    };
    return Find(kNames, state);
}

const char* KbzChannelCloseReasonName(uint32_t reason) {
    static constexpr Name kNames[] = {
        {KBZ_CHANNEL_CLOSE_NORMAL, "normal"},
        {KBZ_CHANNEL_CLOSE_ERROR, "error"},
        {KBZ_CHANNEL_CLOSE_SESSION_ENDED, "session ended"},
        {KBZ_CHANNEL_CLOSE_REJECTED, "rejected"},
    };
    return Find(kNames, reason);
}

const char* KbzOpenStatusName(uint32_t status) {
    // These are bare numbers and not enumerators, so the compiler can't notice when the meaning of
    // a status changes; the table must then be changed by hand.
    static constexpr Name kNames[] = {
        {0, "success"}, {1, "rejected"}, {2, "timed out"}, {3, "closed"}};
    return Find(kNames, status);
}

const char* KbzDispatchContextName(uint32_t context) {
    static constexpr Name kNames[] = {
        {0, "poll callback"}, {1, "poll thread"},   {2, "deferred"},     {3, "on ctrl"},
        {4, "tp send compl"}, {5, "tp recv compl"}, {6, "channel send"},
    };
    return Find(kNames, context);
}

const char* KbzChannelCloseTriggerName(uint32_t trigger) {
    static constexpr Name kNames[] = {
        {0, "op close"},        {1, "op close ack"},     {2, "session close"},
        {3, "pending open"},    {4, "cleanup msg tree"}, {5, "destroy send compl ctx"},
        {6, "purge send tree"},
    };
    return Find(kNames, trigger);
}

const char* KbzSendPollCmdName(uint32_t command) {
    static constexpr Name kNames[] = {{0, "stop"}, {1, "restart"}, {2, "no work"}, {3, "dispatch"}};
    return Find(kNames, command);
}

const char* KbzNwStatsQueryReasonName(uint32_t reason) {
    static constexpr Name kNames[] = {
        {1, "GetSessionInfo"},
        {2, "GetChannelInfo"},
        {3, "QueueMessage"},
        {4, "DoDispatchSendQueues"},
    };
    return Find(kNames, reason, "ReasonDefault");
}

const char* KbzTransportKindName(uint32_t kind) {
    static constexpr Name kNames[] = {{0, "Default/Active"}, {1, "TCP"}, {2, "RIDO"}};
    return Find(kNames, kind, "Unknown");
}

const char* KbzRefTagName(uint32_t tag) {
    // The position in this array is the tag's number, so the order must match the numbering of the
    // tags. A nullptr keeps a place without a name: tag 10 gives "unknown", and tag 11 is still
    // "FindListenerFromNameAndId". Taking out a nullptr would shift the names after it. Too many
    // entries don't compile, but missing ones at the end silently become null.
    static constexpr const char* kNames[kKbzNumRefTags] = {
        "Diag",
        "Creation",
        "External",
        "Snapshot",
        "FuncOpenChanTimeoutCb",
        "FuncActivateListener",
        "FuncSessionTransportSendComplete",
        "FuncScheduleHeadMsgFromChannel",
        "FuncCleanupMessageTree",
        "FindSessionFromId",
        nullptr,
        "FindListenerFromNameAndId",
        nullptr,
        "ChildOpenChan",
        "ChildMsg",
        "ChildListener",
        "ChildChannel",
        "ChildSession",
        "Event",
        nullptr,
        "EventData",
        "DispatchEvents",
        "DispatchEventsPoll",
        "PurgeEvents",
        "SendCompletionContext",
        "OpenChanTimeout",
        "AsyncRead",
        "AsyncReRead",
        "PerfPoll",
        "FuncCloseChannelInt",
        "DispatchSendQueuesPeriodicPoll",
        "RttPoll",
        "DispatchSendQueues",
        "DeferredDispatchSendQueues",
        "DispatchSendPoll",
        "DispatchEventPoll",
        "Destroy",
        "MainInstance",
        "KbzTagBandwidthStatsLoggingPoll",
        "SendTree",
        "ProbePoll",
        "FuncSessionTransportCancelIo",
        "CancelRecvBuffer",
        "AsockBackend",
        "CtrlKeepAlive",
        "AsockBeErrorHandler",
        "AsockBeRecvComplete",
        nullptr,
        "CloseSessionChannelCleanup",
        "PurgeMptSendQueue",
        "PurgeSendQueue",
        "AsockBeGeneric",
        "AsockBeSnapshot",
        "AsockBeKeepaliveTimerCb",
        "AsockBeSessionParent",
        "AsockBeAsockApi",
        "AsockBeInAsockCb",
    };
    return tag < kKbzNumRefTags && kNames[tag] != nullptr ? kNames[tag] : "unknown";
}

// ---- Dumps -----------------------------------------------------------------------------------

namespace {

constexpr int kLabelWidth = 35;

// Writes the lines of one object, each behind the instance's name and the object's indent.
class Dump {
  public:
    // Level 0 gives an indent of 2 blanks, level 1 gives 4 and level 2 gives 6. The label is kept
    // as a pointer, so its text must outlive the Dump and those made from it by Deeper.
    Dump(const char* label, int level) : label_(label), indent_(2 * level + 2) {}

    void Line(const char* format, ...) const __attribute__((format(printf, 2, 3))) {
        va_list args;
        va_start(args, format);
        const std::string text = Str_VasprintfOrPanic(format, args);
        va_end(args);
        // The finished text goes in as a value for %s, so a percent sign in an object's name isn't
        // read as a format again. The %*s with an empty string writes indent_ blanks.
        KBZ_LOG(KBZ_LOG_INFO, "KBZ: >>> [%s] %*s%s\n", label_, indent_, "", text.c_str());
    }
    // A signed value would be converted to unsigned here, and -1 would show as
    // 18446744073709551615. The sessionId and unackedRecvBytes go through Line with a signed
    // format instead.
    void Field(const char* name, uint64_t value) const {
        Line("%-*s%lu", kLabelWidth, name, value);
    }
    void Field(const char* name, const void* value) const {
        Line("%-*s%p", kLabelWidth, name, value);
    }
    // Needs a name of its own, because a const char* passed to Field would pick the pointer
    // overload and print the address instead of the text.
    void Text(const char* name, const char* value) const {
        Line("%-*s%s", kLabelWidth, name, value);
    }
    // The auto parameter takes a callback of any signature, and the cast brings it to the pointer
    // form of Field. A callback that is null shows as a null pointer.
    void Callback(const char* name, auto function) const {
        Field(name, reinterpret_cast<const void*>(function));
    }

    // Reads the atomics one by one, so while other threads take and drop references, the total and
    // the counts by tag can come from different moments. All the tags are written, zeros and
    // nameless ones too, which makes kKbzNumRefTags lines for one object.
    void Common(const KbzObject& object) const {
        Line("common.magic:       %s (0x%x)", KbzObjectTagName(object.magic), object.magic.load());
        Line("common.refCount:    %u", object.refCount.load());
        Line("common.clientData:  %p", object.clientData);
        for (uint32_t i = 0; i < kKbzNumRefTags; i++) {
            Line("common.tags[%2d] %-40s:  %u", static_cast<int>(i), KbzRefTagName(i),
                 object.tags[i].load());
        }
    }

    // Writes one line for a linked object instead of its full dump; a session leads to its
    // channels and a channel back to its session, so following the links would never end. Null is
    // allowed.
    void Reference(const KbzObject* object) const {
        if (object == nullptr) {
            Line("(ref):                 none");
            return;
        }
        // The magic number decides which type the pointer is cast to, so a cast must stand under
        // the tag of its own type. A tag without a case, such as that of a message or a send
        // context, gets no such cast: its number and address are printed.
        switch (object->magic) {
            case KBZ_TAG_INSTANCE:
                return Line("instance (ref):        %s",
                            static_cast<const KbzInstance*>(object)->name.c_str());
            case KBZ_TAG_LISTENER:
                return Line("listener (ref):        %s",
                            static_cast<const KbzListener*>(object)->name.c_str());
            case KBZ_TAG_CHANNEL: {
                const auto* const channel = static_cast<const KbzChannel*>(object);
                return Line("channel (ref):         %s, %u",
                            channel->name.empty() ? "none" : channel->name.c_str(),
                            channel->channelId);
            }
            case KBZ_TAG_SESSION:
                return Line("session (ref):         %d",
                            static_cast<const KbzSession*>(object)->sessionId);
            case KBZ_TAG_OPEN_CHAN: {
                const auto* const request = static_cast<const KbzOpenChan*>(object);
                return Line("open channel (ref):    %s, %u", request->name.c_str(),
                            request->channelId);
            }
            default:
                return Line("unknown object (ref):  0x%x %p", object->magic.load(),
                            static_cast<const void*>(object));
        }
    }

    void Listener(const KbzListener& listener) const {
        Line("listener: %s (%p)", listener.name.c_str(), static_cast<const void*>(&listener));
        const Dump fields = Deeper();
        fields.Common(listener);
        fields.Text("state:", KbzListenerStateName(listener.state));
        fields.Line("%-*s%d", kLabelWidth, "sessionId:", listener.sessionId);
        fields.Callback("events.onConnect:", listener.events.onConnect);
        fields.Callback("events.onPeerOpen:", listener.events.onPeerOpen);
        fields.Callback("events.onClose:", listener.events.onClose);
        fields.Reference(listener.instance.Get());
    }

    // The number of the kind stands beside its name, so an event that KbzEventName doesn't know
    // can still be told apart. The buffer and the data are shown by address alone; their contents
    // stay out of the log.
    void Event(const KbzEvent& event) const {
        Line("event: %lu, %s (0x%x), recvBuf: %p, eventData: %p", event.seqNo,
             KbzEventName(event.kind), event.kind, event.buffer,
             static_cast<const void*>(event.data.data()));
        Deeper().Reference(event.object1.Get());
        Deeper().Reference(event.object2.Get());
    }

    void Message(const KbzMsg& message) const {
        Line("message: %lu", message.id);
        const Dump fields = Deeper();
        fields.Field("buf:", message.buffer);
        fields.Field("bufLen:", message.length);
        fields.Field("inlineCtrlMsg:", message.inlineCtrl);
        // What is still to be sent: a message of 9000 bytes with 4000 sent shows 5000.
        fields.Field("remaining:", message.length - message.sent);
    }

    // Turns the indent back into a level and adds one on the way, since indent_ / 2 is level + 1.
    // From level 1, an indent of 4 gives 2, and the new Dump indents by 6.
    Dump Deeper() const { return {label_, indent_ / 2}; }

  private:
    const char* const label_;
    const int indent_;
};

}  // namespace

// Takes no lock, though it walks the receive buffers and the send queue, which must not change
// meanwhile. KbzDebugDumpInstance gets here through the session's dump with the session lock held;
// another caller has to see to the same.
void KbzDebugDumpChannel(const char* label, int level, KbzChannel* channel) {
    const Dump dump(label, level);
    dump.Line("channel: %s (%u)", channel->name.c_str(), channel->channelId);
    const Dump fields = dump.Deeper();
    fields.Common(*channel);
    fields.Text("state:", KbzChannelStateName(channel->state));
    fields.Text("closeReason:", KbzChannelCloseReasonName(channel->closeReason));
    fields.Field("priority:", channel->priority);
    fields.Field("timeout:", channel->timeoutMs);
    fields.Field("flags:", channel->flags);
    fields.Callback("events.onOpen:", channel->events.onOpen);
    fields.Callback("events.onClose:", channel->events.onClose);
    fields.Callback("events.onSendComplete:", channel->events.onSendComplete);
    fields.Callback("events.onDelivered:", channel->events.onDelivered);
    fields.Callback("events.onRecv:", channel->events.onRecv);
    fields.Field("outstandingSends:", channel->unacked.size());
    fields.Field("channelOnCloseQueued:", channel->channelOnCloseQueued);
    for (const auto& [buffer, message] : channel->pendingRecvMsgs) {
        fields.Line("receive buffer: %p, magic: na, inUse: %u, recvLen: %zu, len: %zu", buffer,
                    message->inUse, message->length, message->capacity);
    }
    fields.Field("recvBuffer:", channel->recvBuffer);
    fields.Field("recvBufferLen:", channel->recvBufferLen);
    fields.Field("recvBufferRecvMin:", channel->recvBufferRecvMin);
    fields.Field("recvBufferRecvLen:", channel->recvBufferRecvLen);
    fields.Reference(channel->session.Get());
    fields.Reference(channel->listener.Get());
    for (const KbzMsgPtr& message : channel->queue) {
        fields.Message(*message);
    }
}

// Relies on the caller to hold the session lock, as KbzDebugDumpInstance does, since it goes
// through the channels, the open requests and the send tree. At level 1 the heading is indented by
// 4 and the fields by 6, and the channels' headings stand level with those fields.
void KbzDebugDumpSession(const char* label, int level, KbzSession* session) {
    const Dump dump(label, level);
    dump.Line("session: %d (%p)", session->sessionId, static_cast<void*>(session));
    const Dump fields = dump.Deeper();
    const KbzTransport& transport = session->transport;
    fields.Common(*session);
    fields.Field("connectionCaps:", session->caps);
    fields.Text("state:", KbzSessionStateName(session->state));
    fields.Field("transportBe.clientData:", transport.clientData);
    fields.Callback("transportBe.send:", transport.send);
    fields.Callback("transportBe.recv:", transport.recv);
    fields.Callback("transportBe.close:", transport.close);
    fields.Field("transportBe.flags:", transport.flags);
    fields.Field("transportBe.maxInFlight:", transport.maxInFlight);
    fields.Field("sending:", session->send.sending);
    fields.Field("peerVerMajor:", session->peerVerMajor);
    fields.Field("peerVerMinor:", session->peerVerMinor);
    fields.Field("negotiatedVerMajor:", session->negotiatedVerMajor);
    fields.Field("negotiatedVerMinor:", session->negotiatedVerMinor);
    fields.Field("sentBytes:", session->sentBytes);
    fields.Field("recvedBytes:", session->recvedBytes);
    fields.Field("bweAckedBytes:", session->detection.bweAckedBytes);
    fields.Line("%-*s%ld", kLabelWidth, "unackedRecvBytes:", session->unackedRecvBytes);
    fields.Field("virtualTime:", session->send.virtualTime);
    fields.Field("disableBandwidthDetection:", session->config.disableBandwidthDetection);
    fields.Field("dispatchSendIntervalUS:", session->send.period.lengthUs);
    fields.Field("dispatchSendIntervalSlopUS:", session->send.period.leadUs);
    fields.Field("inFlight:", session->send.inFlight);
    fields.Text("dispatchSendPollCmd:", session->send.command);
    fields.Reference(session->instance.Get());
    for (const auto& [_, channel] : session->channels) {
        KbzDebugDumpChannel(label, level + 1, channel.Get());
    }
    // These requests are kept apart from the channels map, so they need lines of their own. Of the
    // initial data the size is shown, not the bytes.
    for (const auto& request : session->openRequests) {
        fields.Line("open channel: %s (%u)", request->name.c_str(), request->channelId);
        fields.Deeper().Common(*request);
        fields.Deeper().Field("priority:", request->priorityWord);
        fields.Deeper().Field("timeout:", request->timeoutMs);
        fields.Deeper().Field("flags:", request->flags);
        fields.Deeper().Field("initialDataLen:", request->initialData.size());
    }
    fields.Line("send tree:");
    // The tree holds channel ids, not pointers, so they have to be looked up. The lines come in
    // the order of the tree, and Reference writes "none" for a null result.
    for (const auto& [_, channelId] : session->send.tree) {
        fields.Deeper().Reference(KbzFindChannelById(session, channelId));
    }
    if (const KbzBandwidthDetection* const bwd = session->detection.bwd.get()) {
        fields.Line("%-*s%f", kLabelWidth, "fixedBandwidthRate:", bwd->config.fixedRate);
        fields.Field("rttSendTimeUS:", bwd->rttSendTimeUS);
        fields.Field("bytesUnacked:", bwd->bytesUnacked);
        fields.Line("%-*s%f", kLabelWidth, "bandwidthMultiplier:", bwd->config.bandwidthMultiplier);
        fields.Line("%-*s%f", kLabelWidth,
                    "bandwidthProbeMultiplier:", bwd->config.bandwidthProbeMultiplier);
        // Milliseconds become microseconds to fit the name; 1000ull makes it a 64-bit product, so
        // 5000000 ms gives 5000000000 and doesn't wrap at 32 bits.
        fields.Field("rttIntervalUS:", bwd->config.rttIntervalMS * 1000ull);
        fields.Line("%-*s%f", kLabelWidth, "lastMaxMsgsOutLog:", bwd->lastMaxMsgsOutLog);
    }
}

// Works in two steps, so that the instance lock and a session lock are not held together here.
// Under the instance lock it writes the instance's own state and collects references to the
// sessions; after letting go it locks and dumps the sessions one at a time. The whole is therefore
// not a picture of one moment: a session that joins in between is missing, and one that leaves is
// still written.
void KbzDebugDumpInstance(KbzInstance* instance) {
    const char* const label = instance->name.c_str();
    std::vector<KbzRef<KbzSession>> sessions;
    {
        ExclLockScope lock(instance->lock.get());
        const Dump dump(label, 0);
        dump.Line("instance: %s (%p)", label, static_cast<void*>(instance));
        const Dump fields = dump.Deeper();
        fields.Common(*instance);
        fields.Field("flags:", instance->flags);
        fields.Field("queueSeqNo:", instance->queueSeqNo);
        fields.Callback("instanceBe.pollCallback:", instance->instanceBe.callback);
        fields.Callback("instanceBe.pollRemove:", instance->instanceBe.remove);
        for (const auto& listener : instance->listeners) {
            fields.Listener(*listener);
        }
        for (uint32_t plugin = 0; plugin < kKbzMaxPlugins; plugin++) {
            const KbzEventQueue& queue = instance->queues[plugin];
            // Queue 0 gets its heading even when empty; the queues of the other plugins get one if
            // they hold events, so idle ones leave no lines.
            if (plugin == 0) {
                fields.Line("events: dispatching: %u", queue.dispatching);
            } else if (!queue.events.empty()) {
                fields.Line("events for plugin %d: dispatching: %u", static_cast<int>(plugin),
                            queue.dispatching);
            }
            for (const KbzEvent& event : queue.events) {
                fields.Deeper().Event(event);
            }
        }
        for (const auto& session : instance->sessions) {
            // The reference keeps the session alive after the instance lock is released. It is
            // still held while the session is dumped, so the refCount in the log includes it.
            sessions.emplace_back(session.Get(), KbzRefTag::Diag);
        }
    }
    for (const auto& session : sessions) {
        KbzSessionLockScope lock(session->lock.get());
        KbzDebugDumpSession(label, 1, session.Get());
    }
}

// A call with equal states writes nothing, so callers need not compare first. Both states come as
// arguments and session->state isn't read, so the line is the same whether the call comes before
// or after the change.
void KbzDebugLogStateTransition(const char* instanceName, const KbzSession* session,
                                KbzSessionState oldState, KbzSessionState newState) {
    if (oldState != newState) {
        KBZ_LOG(KBZ_LOG_INFO, "KBZ: >>> [%s] %*ssession: %d (%p) state transition: [%s] --> [%s]\n",
                instanceName, 2, "", session->sessionId, static_cast<const void*>(session),
                KbzSessionStateName(oldState), KbzSessionStateName(newState));
    }
}

extern "C" {
// As -1 marks that the configuration hasn't been asked, it can't serve as a level. C linkage lets
// C code use the variable by its plain name.
int32_t gKbzDebugLogLevel = -1;  // not read yet
}

// Reads kbz.debugLogLevel, with 0 as the default, and keeps it, so later calls return at once and
// a change in the configuration goes unnoticed. A configured -1 would be read anew on every call.
void KbzDebugReadLogLevel() {
    if (gKbzDebugLogLevel == -1) {
        gKbzDebugLogLevel = ConfigDB_GetInt32(0, "%s.%s", "kbz", "debugLogLevel");
    }
}
