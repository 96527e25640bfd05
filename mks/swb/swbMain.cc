/*
 * Owns the record of screens and windows, and creates the lock that guards its changes.
 */
#include "mks/main/mksModules.h"
#include "mks/swb/swbInt.h"

SWB swb;

namespace {

constexpr uint32_t kLockRank = 2000;

}  // namespace

void SWB_Init() {
    swb = {};
    swb.lock.reset(MXUser_CreateExclLock("swbDataLock", kLockRank));
}

void SWB_Exit() { swb = {}; }

MKS_MODULE_ROW(2, "SWB", .init = SWB_Init, .exit = SWB_Exit);
