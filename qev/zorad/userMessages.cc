/*
 * Keeps the list of dialogs that clients see, and takes their answers back to the dialogs. A new
 * dialog is made into an event on the calling thread; RunOnMain passes it to the main thread,
 * which owns the list in Bootstrap's fields, appends the event and publishes. Dismissing and
 * revoking go the same way, so they take effect in the order in which they were queued. A client's
 * answer comes in on main and is judged at once by ZoradMessageReply, which judges dismissals too.
 * The server's lock guards the waiting calls, not the list.
 */
#include "qev/zorad/userMessages.h"

#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <functional>
#include <utility>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "qev/calls/vmdb.h"
#include "qev/main/standingQuestion.h"
#include "qev/main/vui.h"
#include "qev/zorad/zoradBootstrap.h"
#include "qev/zorad/zoradInt.h"
#include "zorad/modules/Bootstrap.h"

namespace {

using Event = BootstrapFields::MessageEvent;

// The length down to which old events are forgotten before a new one is added, so 21 are there
// afterwards. Open events can keep the list longer.
constexpr size_t kMaxEvents = 20;

// ---- To the main thread ----------------------------------------------------------------------

std::vector<std::function<void()>> waitingCalls;  // guarded by the server's lock

// Takes all calls at once and runs them without the lock, as a call may queue another or take
// locks of its own. When several callbacks were scheduled, the first does the work and the later
// ones find nothing.
void RunWaitingCalls(void*) {
    std::vector<std::function<void()>> calls;
    {
        const RecLockScope lock(Zorad_GetLock());
        calls.swap(waitingCalls);
    }
    for (const std::function<void()>& call : calls) {
        call();
    }
}

// Runs the call on the main thread, after those that wait already. The fields belong to it.
void RunOnMain(std::function<void()> call) {
    {
        // Queued before the callback is scheduled, so that the callback is sure to find it.
        const RecLockScope lock(Zorad_GetLock());
        waitingCalls.push_back(std::move(call));
    }
    // On Linux the two ids are equal on the main thread alone. Main doesn't wait for its poll
    // loop, but runs what other threads have queued before its own call.
    if (gettid() == getpid()) {
        RunWaitingCalls(nullptr);
    } else {
        VERIFY(Poll_Callback(PollMaskMainThread, 0, RunWaitingCalls, nullptr, PollRTime, 0,
                             nullptr) == PollSuccess);
    }
}

// ---- The list --------------------------------------------------------------------------------

Event* Find(int id) {
    // Null when Bootstrap has no fields or the number isn't in the list. The pointer leads into a
    // vector: it is good until events are added or erased.
    BootstrapFields* const fields = ZoradBootstrap_GetFields();
    if (fields == nullptr) {
        return nullptr;
    }
    const auto found = std::ranges::find(fields->messages, id, &Event::seq);
    return found == fields->messages.end() ? nullptr : &*found;
}

const char* IdOf(const Event& event) { return event.id ? event.id->c_str() : ""; }

// Forgets the oldest events, up to the first that is still open.
void ZoradPruneMessageQueue(std::vector<Event>* events) {
    // Only a run at the front is erased. Of 23 events whose first two are closed and whose third
    // is open, two go and 21 stay, even if later ones are closed.
    auto end = events->begin();
    while (static_cast<size_t>(events->end() - end) > kMaxEvents &&
           (end->revoked || end->answered)) {
        Log_Level(LOG_LEVEL_VERBOSE, "%s: event %s (seq %d) being deleted\n", __func__, IdOf(*end),
                  end->seq);
        ++end;
    }
    events->erase(events->begin(), end);
}

// Both choices are indices into the buttons. The cancel choice is the button that reads like the
// second one of a well-known set, so Msg_YesNoButtons gives 1. It stays -1 when there is none, and
// the last one counts when there are several.
BootstrapFields::MessageChoices MakeChoices(const char* const* buttons, int defaultChoice) {
    BootstrapFields::MessageChoices choices = {.defaultChoice = defaultChoice, .cancelChoice = -1};
    const auto isCancel = [](const char* button) {
        return std::ranges::any_of(
            std::initializer_list<const char* const*>{Msg_OKCancelButtons, Msg_YesNoButtons,
                                                      Msg_RetryAbortButtons},
            [&](const char* const* set) {
                // The English texts are compared, so neither the user's language nor the message
                // id of a button matters.
                return strcasecmp(MsgFmt_English(button), MsgFmt_English(set[1])) == 0;
            });
    };
    for (; *buttons != nullptr; ++buttons) {
        if (isCancel(*buttons)) {
            choices.cancelChoice = static_cast<int32_t>(choices.msgIDs.size());
        }
        choices.msgIDs.emplace_back(*buttons);
    }
    return choices;
}

// The type decides what `detail` is: a severity, a kind of hint, or a question's default button.
// The buttons are read for questions only.
void SetDetails(VUIDialogType type, int detail, const char* const* buttons, Event* event) {
    switch (type) {
        case VUIDialogType::Post:
            event->type = BootstrapFields::MESSAGE_POST;
            event->severity =
                detail == static_cast<int>(MsgSeverity::Warning) ? BootstrapFields::MESSAGE_WARNING
                : detail == static_cast<int>(MsgSeverity::Error) ? BootstrapFields::MESSAGE_ERROR
                                                                 : BootstrapFields::MESSAGE_INFO;
            break;
        case VUIDialogType::Hint:
            event->type = detail == static_cast<int>(MsgHintType::Ok)
                              ? BootstrapFields::MESSAGE_HINT
                              : BootstrapFields::MESSAGE_HINTQUESTION;
            break;
        case VUIDialogType::Question:
            event->type = BootstrapFields::MESSAGE_QUESTION;
            event->choices = MakeChoices(buttons, detail);
            return;
        default:
            NOT_IMPLEMENTED();
    }
    // Posts and hints bring no buttons of their own. A hint that asks gets OK and Cancel. The
    // others get a single OK that also serves as cancel, which MakeChoices wouldn't find by its
    // text.
    if (event->type == BootstrapFields::MESSAGE_HINTQUESTION) {
        event->choices = MakeChoices(Msg_OKCancelButtons, 0);
    } else {
        event->choices = MakeChoices(Msg_OKButtons, 0);
        event->choices.cancelChoice = 0;
    }
}

// What an answer does to an event. False with a message when it can't be given.
bool ZoradMessageReply(int id, int answer, bool byClient, MsgList* messages) {
    Event* const event = Find(id);
    if (event == nullptr) {
        MsgList_Append(
            messages,
            "@&!*@*@(msg.zorad.message.seqNotFound)The specified message (seq %d) is not found.",
            id);
        return false;
    }
    // A second answer is an error, unless the event was revoked as well: then there is nothing
    // left to do, and the caller is told that all is well. An event that is revoked but not
    // answered passes.
    if (event->answered) {
        if (event->revoked) {
            Log_Level(LOG_LEVEL_VERBOSE, "%s: The specified message (seq %d) is already revoked.\n",
                      __func__, id);
            return true;
        }
        MsgList_Append(
            messages,
            "@&!*@*@(msg.zorad.message.alreadyAnswered)The specified message (seq %d) is already "
            "answered.",
            id);
        return false;
    }
    // A hint that ends without its user has an answer that isn't among its choices.
    if (byClient && static_cast<uint32_t>(answer) >= event->choices.msgIDs.size()) {
        // Negative answers end here too: as an unsigned number, -1 is 4294967295, beyond the last
        // index.
        MsgList_Append(
            messages,
            "@&!*@*@(msg.zorad.message.invalidChoice)The specified choice (%d) is not valid.",
            answer);
        return false;
    }
    Log_Level(LOG_LEVEL_VERBOSE, "%s: event %s (seq %d, was%s revoked) %s\n", __func__,
              IdOf(*event), id, event->revoked ? "" : " not", byClient ? "answered" : "revoked");
    if (byClient) {
        // Marked before the calls, so that a reply arriving from within them would be refused as a
        // second one.
        event->answered = true;
        VUIDialogReply(id, answer, VUIReplySource::Client);
        StandingQuestion_Answer(id, answer);
    } else {
        // The dialog has its answer already, so nothing is passed on; the event is merely closed
        // for the list.
        event->revoked = true;
    }
    return true;
}

}  // namespace

void Zorad_MessageQueue(VUIDialogType type, int detail, const MsgList& messages,
                        const char* const* buttons, int id) {
    // Taken from the caller's list, where the first message is in front. The copy in the event is
    // reversed further down.
    const char* const firstId =
        MsgList_HasMsg(messages) ? messages.messages.front().id.c_str() : "";
    Event event = {
        .seq = id, .id = firstId, .text = Msg_ListToString(messages), .msgList = messages};
    event.msgList.messages.reverse();  // the newest first, as clients' side expects it
    SetDetails(type, detail, buttons, &event);
    // The event owns copies of the messages and button ids, as the caller's may be gone when main
    // gets to it.
    RunOnMain([event = std::move(event)] {
        BootstrapFields* const fields = ZoradBootstrap_GetFields();
        if (fields == nullptr) {
            return;
        }
        // Pruned before the new event is added, so that the limit applies to the older ones.
        // Without fields the event is dropped above.
        ZoradPruneMessageQueue(&fields->messages);
        fields->messages.push_back(event);
        ZoradBootstrap_Publish();
        Log_Level(LOG_LEVEL_VERBOSE, "%s: event %s (seq %d) queued\n", "Zorad_MessageQueue",
                  IdOf(event), event.seq);
    });
}

void Zorad_MessageDismiss(int id, int answer) {
    RunOnMain([id, answer] {
        MsgList messages;
        if (ZoradMessageReply(id, answer, false, &messages)) {
            ZoradBootstrap_Publish();
        } else {
            // There is no client to tell, so the reason goes to the log.
            MsgList_Log(messages);
        }
    });
}

void Zorad_MessageRevoke(int id) {
    RunOnMain([id] {
        Event* const event = Find(id);
        // The first revocation is published; a repeated one, or one of an unknown number, does
        // nothing.
        if (event != nullptr && !std::exchange(event->revoked, true)) {
            Log_Level(LOG_LEVEL_TRIVIA, "%s: message '%s' (seq %d) is revoked\n",
                      "Zorad_MessageRevoke", IdOf(*event), id);
            ZoradBootstrap_Publish();
        }
    });
}

bool ZoradBootstrapMessageReply(Device*, int32_t id, int32_t answer) {
    MsgList messages;
    const bool ok = ZoradMessageReply(id, answer, true, &messages);
    // Empty on success. On failure it leaves the reason pending for whoever answers the client.
    // The fields are published in both cases.
    Msg_AppendMsgList(messages);
    ZoradBootstrap_Publish();
    return ok;
}
