// Turns the overhead model's lists into reservations and sums.
#include "vmcore/memory/ovhdModel.h"

#include <vector>

#include "lib/log/log.h"
#include "lib/scheme/scheme.h"
#include "lib/string/str.h"
#include "qev/checkpoint/checkpoint.h"
#include "vmcore/memory/ovhdMemInt.h"
#include "vmcore/memory/vmOvhd.h"

namespace {

// A restored machine needs what it had when it was saved, whatever its configuration says now.
const char* Restoring() { return Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORING ? "#t" : "#f"; }

// The numbers of a list of that length; empty for anything else. None is negative or needs more
// than 32 bits.
std::vector<uint32_t> ToNumbers(SchemeValue list, size_t length) {
    std::vector<uint32_t> numbers;
    // Anything but a pair ends the walk, so a value that isn't a list yields no numbers.
    for (; Scheme_IsPair(list); list = Scheme_GetSecond(list)) {
        const SchemeValue value = Scheme_GetFirst(list);
        // The range is checked before the cast, which would otherwise cut off high bits. The size
        // is checked before the push, so a list that is too long is given up at its first surplus
        // element.
        if (!Scheme_IsInt(value) || Scheme_GetInt(value) < 0 || Scheme_GetInt(value) > UINT32_MAX ||
            numbers.size() == length) {
            return {};
        }
        numbers.push_back(static_cast<uint32_t>(Scheme_GetInt(value)));
    }
    // A list that is too short fails too. Callers ask for three numbers, so empty can only mean
    // failure.
    return numbers.size() == length ? numbers : std::vector<uint32_t>();
}

}  // namespace

// Each item of the answer holds category, pages and kind: (44 50 0) reserves 50 pages of kind
// ProcessLocked for category 44. False if there is no answer or at the first bad item; the items
// before it are entered by then.
bool OvhdMem_PowerOn() {
    const std::string expression =
        Str_AsprintfOrPanic("(get-itemized-qev-overheads %s)", Restoring());
    const VMOvhdAnswer answer = VMOvhd_Eval(expression, VMOvhdMessages::Post);
    if (!answer.value) {
        return false;
    }
    // Taken after the model has answered and held to the end, so that other threads don't see half
    // of the reservations and the totals match the items.
    const RecLockScope scope(OvhdMemLock());
    for (SchemeValue list = answer.value; Scheme_IsPair(list); list = Scheme_GetSecond(list)) {
        const std::vector<uint32_t> item = ToNumbers(Scheme_GetFirst(list), 3);
        // The test for empty comes first, since the others read elements.
        if (item.empty() || item[0] >= kOvhdMemCategories ||
            item[2] > static_cast<uint32_t>(OvhdMemKind::Text)) {
            Warning("%s: the overhead model has a bad item: %s\n", __func__,
                    Scheme_ToString(Scheme_GetFirst(list)).c_str());
            return false;
        }
        OvhdMem_SetInitialReservation(static_cast<int>(item[0]), static_cast<OvhdMemKind>(item[2]),
                                      item[1]);
    }
    // Needs all the items entered, as it sums the reservations just made.
    const OvhdMemTotals totals = OvhdMem_Totals(OvhdMemReservation::Current);
    Log("OvhdMem_PowerOn: initial admission: paged %8d nonpaged %8d anonymous %8d\n", totals.paged,
        totals.nonpaged, totals.anonymous);
    OvhdMemLogTotals("Initial Reservation", totals);
    return true;
}

// Only asks the model for this guest size; the accounts stay as they are. On failure the totals
// are zero.
bool OvhdModel_GetOverheads(uint32_t guestPages, OvhdMemTotals* totals) {
    *totals = {};
    const std::string expression = Str_AsprintfOrPanic("(get-qev-overheads %s)", Restoring());
    const VMOvhdAnswer answer = VMOvhd_EvalEx(expression, VMOvhdMessages::Drop, guestPages);
    if (!answer.value) {
        return false;
    }
    // The sums come as anonymous, paged, nonpaged: (100 10 50) means 10 paged, 50 nonpaged and 100
    // anonymous pages. Text is not among them and is set to 0.
    const std::vector<uint32_t> sums = ToNumbers(answer.value, 3);
    if (sums.empty()) {
        Warning("%s: the overhead model has no sums: %s\n", __func__,
                Scheme_ToString(answer.value).c_str());
        return false;
    }
    *totals = {.paged = sums[1], .nonpaged = sums[2], .anonymous = sums[0], .text = 0};
    return true;
}
