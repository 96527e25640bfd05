// What each operation does beside each other one.
#include <array>
#include <string_view>

#include "lib/user/msg.h"
#include "qev/operations/operationsInt.h"

namespace {

constexpr size_t kLabelSize = 12;
constexpr size_t kCellSize = 4;

// A row for each operation that somebody asks for, a column for each that is under way or waits, in
// the order of the enum. The letters are those of OperationRule. A snapshot for a backup lends the
// guest a disk, and waits until that has been removed: removals pass it and all that wait for it.
constexpr std::array<std::string_view, kOperations> kRules = {
    //           Tak Mem Del Con Sus Add Rem Dsk Shr Res Mov Pau Que Rst Off
    "take        W   H   W   I   W   W   W   W   I   W   R   B   W   W   R",
    "memory      B   B   B   B   B   B   B   B   B   B   B   B   B   B   B",
    "delete      W   H   W   B   W   W   W   W   B   W   R   B   W   W   R",
    "consolidate W   H   W   J   W   W   W   W   I   W   R   B   W   W   R",
    "suspend     I   H   I   I   W   W   W   W   I   W   E   B   E   W   R",
    "hot add     W   H   W   I   W   W   W   W   I   W   R   B   W   W   R",
    "remove      P   H   W   I   W   W   W   W   I   W   W   B   W   W   R",
    "change disk W   H   W   I   W   W   W   W   I   W   R   B   W   W   R",
    "shrink      W   H   W   W   W   W   W   W   R   W   R   B   W   W   R",
    "reset       B   B   B   B   B   B   B   B   B   B   B   B   E   B   B",
    "move        W   H   W   I   R   R   W   W   I   W   R   B   W   W   R",
    "pause       B   B   B   B   B   B   B   B   B   B   B   B   B   B   B",
    "question    B   B   B   B   B   B   B   B   B   B   B   B   B   B   B",
    "restart     I   B   B   I   B   B   I   I   I   B   E   B   E   B   B",
    "power off   E   E   E   E   E   E   E   E   E   E   E   B   E   E   B",
};

constexpr OperationRule RuleOf(size_t wanted, size_t other) {
    return static_cast<OperationRule>(kRules[wanted][kLabelSize + kCellSize * other]);
}

constexpr bool IsWhole() {
    for (size_t wanted = 0; wanted < kRules.size(); wanted++) {
        if (kRules[wanted].size() != kLabelSize + kCellSize * (kRules.size() - 1) + 1) {
            return false;
        }
        for (size_t other = 0; other < kRules.size(); other++) {
            if (std::string_view("BPWHJIER").find(static_cast<char>(RuleOf(wanted, other))) ==
                std::string_view::npos) {
                return false;
            }
        }
    }
    return true;
}
static_assert(IsWhole(), "the table has a letter for each pair");

}  // namespace

OperationRule Operations_GetRule(Operation wanted, Operation other) {
    return RuleOf(static_cast<size_t>(wanted), static_cast<size_t>(other));
}

void OperationsAppendReason(Operation underWay) {
    switch (underWay) {
        case Operation::PowerOff:
            return Msg_AppendFormatted(
                "@&!*@*@(msg.operations.poweringOff)The virtual machine is powering off.\n");
        case Operation::Move:
            return Msg_AppendFormatted(
                "@&!*@*@(msg.migrate.notify.error)The virtual machine cannot be quiesced while a "
                "migration is in progress.\n");
        case Operation::Shrink:
            return Msg_AppendFormatted(
                "@&!*@*@(msg.disk.zorad.shrinkInProgress)A disk shrink operation is already in "
                "progress.");
        default:
            return Msg_AppendFormatted(
                "@&!*@*@(msg.checkpoint.stun.errorBusy)The virtual machine cannot be quiesced "
                "while a quiesce operation is already in progress.\n");
    }
}
