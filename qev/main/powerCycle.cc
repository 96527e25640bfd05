/*
 * Runs the power cycle as a state machine: kMoves says what an event does in the present phase,
 * and PowerCycleMove looks that up, swaps in the new phase and reason as one atomic value and then
 * updates the current machine's run state. Requests that have to wait are kept in two flags, which
 * PowerCycleTakeLater hands over and a move to Off clears. Some questions are answered from the
 * phase and reason, others from theCurrentVM. A machine goes through PowerOn, PowerCycleStartVM,
 * Run, Launched, a request, Stop and PowerCycleStopVM.
 */
#include "qev/main/powerCycle.h"

#include <array>
#include <atomic>
#include <optional>
#include <string_view>

#include "lib/panic/panic.h"
#include "qev/main/powerCycleInt.h"

namespace {

constexpr size_t kPhases = static_cast<size_t>(PowerPhase::Ending) + 1;
constexpr size_t kLabelSize = 12;
constexpr size_t kCellSize = 12;

// A row for each event, a column for each phase in which it may come, both in the order of their
// enums. O, S, L, N, R and E lead to the phase Off, Starting, Launching, On, Restarting and Ending;
// the other letters are those of PowerOutcome.
constexpr std::array<std::string_view, kPowerEvents> kMoves = {
    //           off         starting    launching   on          restarting  ending
    "power on    S           -           -           -           =           -",
    "run         -           L           -           -           L           -",
    "launched    -           -           N           =           -           -",
    "no start    -           E           -           -           E           -",
    "fail        -           E           -           -           E           -",
    "stop        -           -           O           O           =           O",
    "reverted    O           -           -           -           -           -",
    "power off   C           C           E           E           W           -",
    "revert      -           -           E           E           -           -",
    "reset       -           -           R           R           W           -",
    "resume      -           -           R           R           R           -",
};

// For PowerOff, row 7, in Restarting, phase 4, the index is 12 + 12 * 4 = 60, where the row has W.
constexpr char MoveOf(size_t event, size_t phase) {
    return kMoves[event][kLabelSize + kCellSize * phase];
}

constexpr bool IsWhole() {
    for (size_t event = 0; event < kMoves.size(); event++) {
        // The last cell is a bare letter, so a row has 12 + 12 * 5 + 1 = 73 characters. Checking
        // this first keeps MoveOf within the row.
        if (kMoves[event].size() != kLabelSize + kCellSize * (kPhases - 1) + 1) {
            return false;
        }
        for (size_t phase = 0; phase < kPhases; phase++) {
            // A letter that leads to no phase is cast to PowerOutcome in PowerCycleMove, so a
            // stray one would become a value without a name.
            if (std::string_view("OSLNRE=WC-").find(MoveOf(event, phase)) ==
                std::string_view::npos) {
                return false;
            }
        }
    }
    return true;
}
static_assert(IsWhole(), "the table has a letter for each event in each phase");

PowerReason ReasonOf(PowerEvent event, PowerReason before) {
    switch (event) {
        case PowerEvent::PowerOn:
        case PowerEvent::Launched:
            return PowerReason::None;
        case PowerEvent::PowerOff:
        // No more is to come now, but None would make PowerCycle_HasEnded false.
        case PowerEvent::Reverted:
            return PowerReason::PowerOff;
        case PowerEvent::Revert:
            return PowerReason::Revert;
        case PowerEvent::Reset:
            return PowerReason::Reset;
        case PowerEvent::Resume:
            return PowerReason::Resume;
        case PowerEvent::NoStart:
            return PowerReason::NoStart;
        case PowerEvent::Fail:
            return PowerReason::Failed;
        // The reason has to outlast these steps: a restart is still known as one in Launching, and
        // a revert in Off.
        case PowerEvent::Run:
        case PowerEvent::Stop:
            return before;
    }
    NOT_REACHED();
}

// Phase and reason share one atomic, so that no reader pairs a new phase with an old reason.
std::atomic<PowerState> state = PowerState{PowerPhase::Off, PowerReason::None};
static_assert(std::atomic<PowerState>::is_always_lock_free);
std::atomic<uint32_t> powerOns = 0;
// Set by a power-off that comes in Off, Starting or Restarting. It outlasts PowerOn, Run and
// Launched.
std::atomic<bool> powerOffLater = false;
std::atomic<bool> resetLater = false;

std::optional<PowerPhase> PhaseOf(char move) {
    // In the order of PowerPhase, as the position found is cast to it: R is at 4, which is
    // Restarting.
    constexpr std::string_view kLetters = "OSLNRE";
    const size_t found = kLetters.find(move);
    return found == std::string_view::npos ? std::nullopt
                                           : std::optional(static_cast<PowerPhase>(found));
}

// The machine's record is written with the phase, and tells how far the run loop is within it.
void SetRunState(PowerEvent event) {
    switch (event) {
        case PowerEvent::Run:
            theCurrentVM->runState = VM_RUNNING;
            theCurrentVM->restartPending = false;
            break;
        case PowerEvent::PowerOff:
            theCurrentVM->runState = VM_POWER_OFF_REQUESTED;
            break;
        case PowerEvent::Revert:
            theCurrentVM->runState = VM_REVERT_REQUESTED;
            break;
        case PowerEvent::Reset:
        case PowerEvent::Resume:
            theCurrentVM->runState = VM_RESET_REQUESTED;
            break;
        // The other events leave the record alone, so they need no machine. VM_STOPPED comes from
        // PowerCycleStopVM.
        default:
            break;
    }
}

bool IsIn(VMRunState runState) {
    return theCurrentVM != nullptr && theCurrentVM->runState == runState;
}

}  // namespace

// ---- Questions ---------------------------------------------------------------------------------

PowerState PowerCycle_GetState() { return state; }

bool PowerCycle_IsStarting() { return IsIn(VM_POWERING_ON); }
bool PowerCycle_IsRunning() { return IsIn(VM_RUNNING); }
bool PowerCycle_IsAboutToRestart() { return IsIn(VM_RESET_REQUESTED); }
bool PowerCycle_HasStopped() { return theCurrentVM == nullptr || IsIn(VM_STOPPED); }

bool PowerCycle_IsRestarting() {
    const PowerState now = state;
    // Run carries a restart's reason into Launching, and Launched clears it. A first power-on is
    // in Launching with None.
    return now.phase == PowerPhase::Restarting ||
           (now.phase == PowerPhase::Launching && now.why != PowerReason::None);
}

bool PowerCycle_IsResuming() {
    return PowerCycle_IsRestarting() && state.load().why == PowerReason::Resume;
}

bool PowerCycle_HasEnded() {
    const PowerState now = state;
    // The process begins in Off with None, which doesn't count as an end.
    return now.phase == PowerPhase::Ending ||
           (now.phase == PowerPhase::Off && now.why != PowerReason::None);
}

bool PowerCycle_IsMoreToCome() {
    return PowerCycle_IsRestarting() || state.load().why == PowerReason::Revert;
}

bool PowerCycle_IsPowerOffAwaited() {
    const PowerState now = state;
    return powerOffLater || (now.phase == PowerPhase::Ending &&
                             (now.why == PowerReason::PowerOff || now.why == PowerReason::Revert));
}

uint32_t PowerCycle_CountPowerOns() { return powerOns; }

// ---- Changes -----------------------------------------------------------------------------------

PowerOutcome PowerCycleMove(PowerEvent event) {
    PowerState before = state;
    char move;
    std::optional<PowerPhase> next;
    // A failed exchange loads the present state into before, so the move is looked up afresh. If
    // Reset and Revert race in On, the loser is judged by the column of the phase that the winner
    // has set.
    do {
        move = MoveOf(static_cast<size_t>(event), static_cast<size_t>(before.phase));
        next = PhaseOf(move);
    } while (next && !state.compare_exchange_weak(before, {*next, ReasonOf(event, before.why)}));
    const auto outcome = next ? PowerOutcome::Done : static_cast<PowerOutcome>(move);
    if (outcome == PowerOutcome::Refused) {
        return outcome;
    }
    // The move was C or W: the phase stays, and the flag keeps the request.
    if (event == PowerEvent::PowerOff && !next) {
        powerOffLater = true;
    }
    // A restart does for a reset, too, unless the guest goes on behind it.
    if (before.phase == PowerPhase::Restarting &&
        (event == PowerEvent::Reset ? before.why == PowerReason::Resume
                                    : event == PowerEvent::Resume)) {
        // If Resume comes during a restart for Reset, the reason becomes Resume, and the reset is
        // still owed afterwards.
        resetLater = true;
    }
    // Stop has = in Restarting, so next is empty there and the flags outlive the restart.
    if (next == PowerPhase::Off) {
        powerOffLater = resetLater = false;
    }
    // Counted without regard to next, as the PowerOn of a restart leaves the phase at Restarting.
    powerOns += event == PowerEvent::PowerOn ? 1 : 0;
    // A power-off in Off may find no machine. Its C gives no next, so the record isn't touched.
    if (next) {
        SetRunState(event);
    }
    return outcome;
}

void PowerCycleStartVM() {
    // The pointer is overwritten, so the caller has to delete the previous record first. In a
    // restart the new one has restartPending set until Run.
    theCurrentVM = new VM;
    theCurrentVM->restartPending = PowerCycle_IsRestarting();
}

VMRunState PowerCycleStopVM() {
    VM* const vm = theCurrentVM;
    // There must be a machine. After a revert, the caller gets VM_REVERT_REQUESTED while the
    // record says VM_STOPPED.
    const VMRunState before = vm->runState.exchange(VM_STOPPED);
    vm->restartPending = PowerCycle_IsMoreToCome();
    return before;
}

PowerCycleLater PowerCycleTakeLater() {
    // Reading and clearing are one step, so a request isn't handed out twice.
    return {.powerOff = powerOffLater.exchange(false), .reset = resetLater.exchange(false)};
}
