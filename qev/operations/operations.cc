// The operations that are under way or wait, in their order. The rules are in table.cc.
#include "qev/operations/operations.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <utility>
#include <vector>

#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "qev/main/vui.h"
#include "qev/operations/operationsInt.h"

// One request from its arrival to its end, shared by the list and the tickets given out for it. It
// goes from Waiting to UnderWay, perhaps Aside or back to Waiting, and ends as Over, when it is no
// longer in the list.
struct OperationRecord {
    enum class State { Waiting, UnderWay, Aside, Over };

    OperationRequest request;
    State state = State::Waiting;
    uint32_t turn = 0;  // counts how often it had to wait again
    // Set before the requester is told, so it hears one outcome at most. True from the start for
    // those that were entered, which have nobody to tell.
    bool answered = false;
    bool waited = false;  // it couldn't begin at once
    bool hurried = false;
    bool interrupted = false;
    bool ended = false;
    std::optional<VUIUrgentRequest> urgent;  // a question has held it up, and it has yet to begin

    bool IsUnderWay() const { return state == State::UnderWay; }
    bool IsWaiting() const { return state == State::Waiting; }
    // The requester is asked just while the operation waits after a first try that failed. One
    // that has begun, or has no such function, counts as wanted.
    bool IsWanted() const {
        return !IsWaiting() || !waited || request.isWanted == nullptr || request.isWanted();
    }
};

namespace {

using Record = std::shared_ptr<OperationRecord>;
using State = OperationRecord::State;

// Oldest first, but those that go first stand before the ones that they overtake. Never destroyed:
// the process may end while a machine runs.
std::vector<Record>& records = *new std::vector<Record>;
// Keeps several endings in a row from queuing a callback each; one look covers them all.
bool isLookQueued = false;
OperationTicket ending;  // the power-off, once it has been asked for
OperationEnd endingWhy = OperationEnd::PoweredOff;

// Questions to the user may come from any thread.
std::atomic<int> questions = 0;
std::atomic<bool> isHeldByQuestion = false;

void BeginWaiting(void*);

// Others may begin now, but not within the call that has ended this one.
void LookAgain() {
    // The flag is set just if something waits, since the second condition isn't reached otherwise.
    if (std::ranges::any_of(records, [](const Record& record) { return record->IsWaiting(); }) &&
        !std::exchange(isLookQueued, true)) {
        VERIFY(Poll_Callback(PollMaskMain | PollMaskPaused, 0, BeginWaiting, nullptr, PollRTime, 0,
                             nullptr) == PollSuccess);
    }
}

// Just waiting ones can be overtaken. One that is under way has to make room first, which is
// MakeRoom's part.
bool Overtakes(const OperationRecord& first, const OperationRecord& other) {
    const OperationRule rule = Operations_GetRule(first.request.operation, other.request.operation);
    return other.IsWaiting() && (rule == OperationRule::Interrupt || rule == OperationRule::End);
}

bool Passes(const OperationRecord& wanted, const OperationRecord& other) {
    return Operations_GetRule(wanted.request.operation, other.request.operation) ==
           OperationRule::Pass;
}

void Leave(const Record& record) {
    record->state = State::Over;
    record->urgent.reset();
    // The reference must not point into `records`: erasing moves the elements while it is still
    // compared with them. Callers pass a copy of the pointer.
    std::erase(records, record);
    LookAgain();
}

// Ends one that hasn't answered by itself.
void EndUnanswered(const Record& record, OperationEnd why) {
    // Taken out before the requester is told, so that the callback finds a list without it and may
    // make a new request.
    Leave(record);
    if (!std::exchange(record->answered, true) && record->request.unanswered != nullptr) {
        record->request.unanswered(why);
    }
}

void Stop(const Record& other, OperationStop how) {
    // Each kind of stop is sent once. After an Interrupt an End still goes through, but after an
    // End nothing more does. The mark is set before the call, so a stop that leads back here does
    // nothing.
    bool& done = how == OperationStop::End ? other->ended : other->interrupted;
    if (other->request.stop != nullptr && !done && !other->ended) {
        done = true;
        other->request.stop(how);
    }
}

// Does to one that is under way what the new one's row says. False when the new one has to wait.
bool MakeRoom(const OperationRecord& wanted, const Record& other) {
    switch (Operations_GetRule(wanted.request.operation, other->request.operation)) {
        case OperationRule::Begin:
        case OperationRule::Pass:
        case OperationRule::Join:
            return true;
        case OperationRule::Hurry:
            // The callback may finish the operation at once, which is why the state is read after
            // it and not before.
            if (other->request.hurry != nullptr && !std::exchange(other->hurried, true)) {
                other->request.hurry();
            }
            return !other->IsUnderWay();
        case OperationRule::Interrupt:
            Stop(other, OperationStop::Interrupt);
            return !other->IsUnderWay();
        case OperationRule::End:
            Stop(other, OperationStop::End);
            return !other->IsUnderWay();
        case OperationRule::Wait:
        case OperationRule::Refuse:  // one that waits isn't refused any more
            return false;
    }
    NOT_REACHED();
}

// A virtual CPU that asks something can't be stopped, nor can the main thread do anything else.
bool AwaitsAnswer(const Record& wanted) {
    const OperationRule rule = Operations_GetRule(wanted->request.operation, Operation::Question);
    if (questions == 0 || rule == OperationRule::Begin) {
        return false;
    }
    // Set before `questions` is read again. If the last question closes just before, the second
    // reading sees 0; if it closes after, Operations_NoteQuestion finds the flag and queues a
    // look. The other order could leave the operation waiting with nobody to wake it.
    isHeldByQuestion = true;
    if (rule == OperationRule::End) {
        // Makes the open questions end, so that the operation needn't wait for a user. Begin and
        // Leave take it back.
        wanted->urgent.emplace(VUIEnd::Suspend);
    }
    return questions != 0;
}

bool MayBegin(const Record& wanted) {
    bool may = !AwaitsAnswer(wanted);
    // One that passes something under way needn't queue behind those that wait, so then nobody
    // counts as being before it.
    bool isBefore = std::ranges::none_of(records, [&](const Record& other) {
        return other->IsUnderWay() && Passes(*wanted, *other);
    });
    // Works on a copy, since hurrying or stopping an operation may change the list.
    for (const Record& other : std::vector(records)) {
        if (other == wanted) {
            isBefore = false;
        } else if (other->IsUnderWay()) {
            // No early exit: each one under way has to hear that it should hurry or stop, even
            // when it is already clear that the new one must wait.
            may &= MakeRoom(*wanted, other);
        } else if (other->IsWaiting() && isBefore) {
            may &= Overtakes(*wanted, *other) ||
                   Operations_GetRule(wanted->request.operation, other->request.operation) ==
                       OperationRule::Begin;
        }
    }
    // A callback above may have begun or ended this one, so its state is checked once more.
    return may && wanted->IsWaiting();
}

// Behind those for which it has stopped.
void Requeue(const Record& record) {
    record->state = State::Waiting;
    // Makes the ticket of the earlier run invalid, so that whoever still holds it can't end the
    // new run.
    record->turn++;
    record->waited = true;
    std::erase(records, record);
    // Searches from the back for the last waiting one that overtakes this one, and base() is the
    // place right after it. With A overtaking it and B not, A B becomes A, this one, B. Without
    // such a one it goes to the very front.
    const auto last = std::find_if(records.rbegin(), records.rend(), [&](const Record& other) {
        return other->IsWaiting() && Overtakes(*other, *record);
    });
    records.insert(last.base(), record);
    LookAgain();
}

void Begin(const Record& record) {
    // It may have waited long, and the requester may have gone meanwhile.
    if (!record->IsWanted()) {
        return EndUnanswered(record, OperationEnd::Unwanted);
    }
    record->state = State::UnderWay;
    record->urgent.reset();
    // A new run may be hurried and interrupted again. `ended` stays as it is.
    record->hurried = record->interrupted = false;
    record->request.begin(OperationTicket(record));
}

// Each that begins changes what the next ones may do.
void BeginWaiting(void*) {
    // Cleared first, so that an operation that ends during the loop can queue another look.
    isLookQueued = false;
    for (const Record& record : std::vector(records)) {
        // The loop runs over a copy, so an earlier one's start may already have begun or ended
        // this one.
        if (record->IsWaiting() && MayBegin(record)) {
            Begin(record);
        }
    }
}

// Before those that it overtakes.
void Insert(const Record& record) {
    auto place = records.end();
    // Stops at the first that it doesn't overtake, even if there are others further ahead that it
    // would.
    while (place != records.begin() && Overtakes(*record, **std::prev(place))) {
        --place;
    }
    records.insert(place, record);
}

}  // namespace

// ---- Tickets -----------------------------------------------------------------------------------

OperationTicket::OperationTicket(std::shared_ptr<OperationRecord> record)
    : record_(std::move(record)), turn_(record_->turn) {}

OperationTicket::OperationTicket(OperationTicket&& other) noexcept
    : record_(std::exchange(other.record_, nullptr)), turn_(other.turn_) {}

OperationTicket& OperationTicket::operator=(OperationTicket&& other) noexcept {
    // Takes over what this ticket held. Its destructor runs on return, when the new record is in
    // place, and ends the old operation if that is still open.
    const OperationTicket old = std::move(*this);
    record_ = std::exchange(other.record_, nullptr);
    turn_ = other.turn_;
    return *this;
}

// Holds for the one run for which the ticket was made. A ticket with turn 0 turns false once
// Requeue has raised the record's turn to 1.
OperationTicket::operator bool() const {
    return record_ != nullptr && record_->turn == turn_ && record_->state != State::Over;
}

OperationTicket::~OperationTicket() {
    // A ticket that is lost without an answer still ends its operation, so others aren't blocked
    // by it and the requester hears of it.
    if (*this) {
        EndUnanswered(record_, ending ? endingWhy : OperationEnd::Dropped);
    }
}

void OperationTicket::Answer(const std::function<void()>& say) {
    if (*this) {
        // The ticket lets go of the record first, and the operation leaves the list before `say`
        // runs. What `say` requests is therefore not held up by it.
        const Record record = std::exchange(record_, nullptr);
        Leave(record);
        if (!std::exchange(record->answered, true)) {
            say();
        }
    }
}

void OperationTicket::StepAside() {
    if (*this) {
        // The ticket stays valid, but the operation no longer blocks or refuses others until it is
        // answered or begins again.
        record_->state = State::Aside;
        LookAgain();
    }
}

void OperationTicket::BeginAgain() {
    if (*this) {
        const Record record = std::exchange(record_, nullptr);
        // Once the machine is ending nothing is queued again; the requester gets the reason of the
        // end instead.
        ending ? EndUnanswered(record, endingWhy) : Requeue(record);
    }
}

// ---- Requests ----------------------------------------------------------------------------------

void Operations_Request(OperationRequest request) {
    const Record record = std::make_shared<OperationRecord>(std::move(request));
    // A refused one doesn't enter the list. The check has already added the reason to the messages
    // when the callback runs.
    if (Operations_IsRefused(record->request.operation)) {
        record->state = State::Over;
        record->answered = true;
        if (record->request.unanswered != nullptr) {
            record->request.unanswered(OperationEnd::Refused);
        }
        return;
    }
    // Has to be in the list before MayBegin, which finds out from its place who stands before it.
    Insert(record);
    if (MayBegin(record)) {
        Begin(record);
    } else {
        record->waited = true;
    }
}

// For what happens whether or not there is room: it is under way at once. Others are still told to
// hurry or stop, but the result of MakeRoom isn't waited for.
OperationTicket Operations_Enter(OperationRequest request) {
    const Record record = std::make_shared<OperationRecord>(std::move(request));
    record->state = State::UnderWay;
    record->answered = true;
    records.push_back(record);
    for (const Record& other : std::vector(records)) {
        if (other != record && other->IsUnderWay()) {
            MakeRoom(*record, other);
        }
    }
    LookAgain();  // one that waits may have something to tell it
    return OperationTicket(record);
}

void Operations_EndUnwanted() {
    for (const Record& record : std::vector(records)) {
        if (!record->IsWanted()) {
            EndUnanswered(record, OperationEnd::Unwanted);
        }
    }
}

bool Operations_IsRefused(Operation wanted) {
    const auto found = std::ranges::find_if(records, [=](const Record& other) {
        // Those that have stepped aside or are no longer wanted refuse nobody, even while they are
        // still in the list.
        return other->state != State::Aside && other->IsWanted() &&
               Operations_GetRule(wanted, other->request.operation) == OperationRule::Refuse;
    });
    if (found != records.end()) {
        OperationsAppendReason((*found)->request.operation);
    }
    return found != records.end();
}

bool Operations_IsUnderWay(Operation operation) {
    return std::ranges::any_of(records, [=](const Record& record) {
        return record->IsUnderWay() && record->request.operation == operation;
    });
}

void Operations_NoteQuestion(bool open) {
    questions += open ? 1 : -1;
    if (!open && isHeldByQuestion.exchange(false)) {
        // May run on any thread, so it queues the look for the main thread and leaves
        // `isLookQueued`, which isn't atomic, alone.
        VERIFY(Poll_Callback(PollMaskMain | PollMaskPaused, 0, BeginWaiting, nullptr, PollRTime, 0,
                             nullptr) == PollSuccess);
    }
}

// ---- The machine's end -------------------------------------------------------------------------

void Operations_Restart() {
    for (const Record& record : std::vector(records)) {
        if (!record->IsUnderWay() || record->request.spansRestart) {
            continue;
        }
        // One that can begin by itself waits for its turn anew. One that was entered has no
        // function to begin it, so it just leaves.
        if (record->request.begin != nullptr) {
            Requeue(record);
        } else {
            Leave(record);
        }
    }
}

void Operations_End(OperationEnd why) {
    // The first reason stands; a later call changes nothing.
    if (ending) {
        return;
    }
    // Kept in `ending`, so that the power-off stays under way and tickets dropped from now on
    // report its reason.
    ending = Operations_Enter({.operation = Operation::PowerOff});
    endingWhy = why;
    for (const Record& record : std::vector(records)) {
        if (record->IsWaiting()) {
            EndUnanswered(record, why);
        }
    }
}

void Operations_Forget() {
    while (!records.empty()) {
        // One that has stepped aside may be answered by the one for which it has.
        const auto next = std::ranges::find_if(
            records, [](const Record& record) { return record->state != State::Aside; });
        // Makes a copy of the pointer, since Leave erases the element from which it comes. Each
        // round takes out at least this one, so the loop ends.
        EndUnanswered(Record(next == records.end() ? records.front() : *next), endingWhy);
    }
    // The power-off's own record is Over by now, so dropping its ticket ends nothing more.
    ending = {};
    endingWhy = OperationEnd::PoweredOff;
}
