// What the machine is doing, and who may begin: the one place that decides it. Only about
// power-off, reset and revert the power cycle decides: qev/main/powerCycle.h.
//
// A snapshot, a suspend, a hot add or a move each need the machine for themselves for a while. Each
// is an operation here, from the moment at which somebody asks for it to its answer. The table in
// table.cc says for every pair what a new one does beside one that is under way or waits before it.
// Nobody else holds one operation back for another.
//
// Whoever carries an operation out asks for it, and begins when `begin` is called, which may be at
// once. The operation is under way for as long as its ticket lives, and its ticket answers it:
//
//     void TakeSnapshot(Job* job) {
//         Operations_Request({.operation = Operation::Take,
//                             .begin = [=](OperationTicket ticket) {
//                                 job->ticket = std::move(ticket);
//                                 StunAndSave(job);
//                             },
//                             .unanswered = [=](OperationEnd why) { Fail(job, why); }});
//     }
//     void Saved(Job* job) { job->ticket.Answer([=] { job->done(job->uid); }); }
//
// Either a function given to Answer or `unanswered` is called, and only once, whatever becomes of
// the machine: also when a ticket goes without an answer, or the machine powers off before the
// operation could begin. Those that wait outlive a restart of the machine within the process.
//
// To add an operation: give it a name in the enum below, and a row and a column in the table. Then
// ask for it where it begins, whichever way clients come: the management socket, automation and the
// tree database all end in the same call of the module that does the work.
//
// Main thread, but for Operations_NoteQuestion.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

enum class Operation : uint8_t {
    Take,         // a snapshot, until its memory is saved, too
    Memory,       // memory is saved or read in the background, while the guest runs
    Delete,       // a snapshot
    Consolidate,  // disk links that no snapshot needs
    Suspend,
    HotAdd,      // an adapter, memory or processors: the machine suspends and resumes
    Remove,      // devices, for which the guest stops
    ChangeDisk,  // its sharing, its links or its size: the guest stops
    Shrink,      // disks
    Reset,
    Move,      // to another process, from the client's preparation on
    Pause,     // by a client
    Question,  // to the user, on any thread
    Restart,   // the machine goes off and on within the process
    PowerOff,  // also for a revert
};
inline constexpr int kOperations = static_cast<int>(Operation::PowerOff) + 1;

// What a new operation does beside another one.
enum class OperationRule : char {
    Begin = 'B',
    Pass = 'P',  // begins, also before those that wait: the other one may wait for it
    Wait = 'W',
    Hurry = 'H',      // waits, and has the other one leave out its pauses
    Join = 'J',       // begins beside the one that is under way, and shares its work
    Interrupt = 'I',  // goes first: the other one stops as soon as it can, and begins again later
    End = 'E',        // goes first: the other one ends, and its client hears why
    Refuse = 'R',     // doesn't begin: its client hears of the other one
};
OperationRule Operations_GetRule(Operation wanted, Operation other);

// Why an operation ends without an answer of its own.
enum class OperationEnd {
    Refused,  // the thread's pending messages say why
    Unwanted,
    PoweredOff,
    Suspended,  // the machine's state is saved, and it has powered off
    Dropped,    // its ticket has gone
};

struct OperationRecord;

// An operation that is under way. An empty one is none, and so is one whose operation has ended or
// begins again.
class OperationTicket {
  public:
    OperationTicket() = default;
    explicit OperationTicket(std::shared_ptr<OperationRecord> record);
    OperationTicket(OperationTicket&& other) noexcept;
    OperationTicket& operator=(OperationTicket&& other) noexcept;
    ~OperationTicket();  // ends the operation, if need be as Dropped

    // Ends the operation and calls `say`, unless it has been answered. The ticket may go within.
    void Answer(const std::function<void()>& say);
    // Others may begin as if the operation were over, though it has yet to be answered.
    void StepAside();
    // The operation has been interrupted: it waits, and `begin` is called again.
    void BeginAgain();

    explicit operator bool() const;

  private:
    std::shared_ptr<OperationRecord> record_;
    uint32_t turn_ = 0;
};

enum class OperationStop {
    Interrupt,  // stop where the work can go on later, and call BeginAgain; or finish it
    End,        // answer as soon as possible
};

struct OperationRequest {
    Operation operation;
    std::function<void(OperationTicket)> begin;
    std::function<void(OperationEnd)> unanswered;  // may be null
    // While it is under way; each may be null, and the others then wait for its end.
    std::function<void(OperationStop)> stop;
    std::function<void()> hurry;
    // Asked while it waits: false when it needn't begin any more, since its client has gone or has
    // cancelled it. May be null.
    std::function<bool()> isWanted;
    // It goes on while the machine restarts. Others that are under way then begin again.
    bool spansRestart = false;
};
// Begins, now or in its turn, unless the table refuses it.
void Operations_Request(OperationRequest request);

// For what comes without being asked, or can't wait: it is under way from now on, and others do
// what its row says. The request needs no `begin`.
[[nodiscard]] OperationTicket Operations_Enter(OperationRequest request);

// Ends those that wait and that nobody wants any more, before their turn comes.
void Operations_EndUnwanted();

// Whether the table refuses such an operation now; the thread's pending messages then say why.
bool Operations_IsRefused(Operation wanted);
bool Operations_IsUnderWay(Operation operation);

// The machine has gone, and comes back within the process.
void Operations_Restart();
// The machine powers off for good: those that wait are answered, and nobody begins any more.
void Operations_End(OperationEnd why);
// The machine and its devices have gone: answers what nobody has answered.
void Operations_Forget();

// A question to the user has come, or gone, which holds up the guest. Any thread.
void Operations_NoteQuestion(bool open);
