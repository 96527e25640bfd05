// Keys and buttons that the guest sees under another name.
#include <algorithm>
#include <vector>

#include "lib/lock/userLock.h"
#include "mks/input/mksFilters.h"
#include "mks/input/mksInputInt.h"
#include "mks/input/mksKeyFilters.h"
#include "mks/main/mksLocks.h"

namespace {

struct Renaming {
    MKSInputKind device;
    uint32_t from;
    uint32_t to;
};
std::vector<Renaming>& GetRenamings() {  // under "mksInputLock"
    static std::vector<Renaming>& renamings = *new std::vector<Renaming>;
    return renamings;
}

uint32_t Rename(MKSInputKind device, uint32_t usage) {
    const std::vector<Renaming>& renamings = GetRenamings();
    const auto found = std::ranges::find_if(renamings, [=](const Renaming& renaming) {
        return renaming.device == device && renaming.from == usage;
    });
    return found == renamings.end() ? usage : found->to;
}

}  // namespace

void MKSOneToOneMapper_PowerOn() { GetRenamings().clear(); }

void MKSOneToOneMapper_Set(MKSInputKind device, uint32_t from, uint32_t to) {
    const ExclLockScope lock(mksLocks.mksInputLock);
    std::erase_if(GetRenamings(), [=](const Renaming& renaming) {
        return renaming.device == device && renaming.from == from;
    });
    if (from != to) {
        GetRenamings().push_back({device, from, to});
    }
}

bool MKSOneToOneMapper_Filter(MKSInputEvent* event, MKSInputFollowUps*) {
    if (GetRenamings().empty()) {
        return true;
    }
    for (MKSInputEntry& entry : event->Entries()) {
        if (MKSInputEntry_IsFromHostDevice(entry) && (entry.flags & MKS_INPUT_REMAPPED) == 0) {
            entry.usage = Rename(event->kind, entry.usage);
        }
    }
    MKSInputState_RemoveIf(event, [](const MKSInputEntry& entry) { return entry.usage == 0; });
    return true;
}
