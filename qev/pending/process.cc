// Neighbours of the start-up and the power cycle within the process.
#include "lib/policy/oqe.h"
#include "qev/main/upgrade.h"
#include "qev/pending/pending.h"

PENDING bool Upgrade_IsPending() { return false; }

PENDING bool OQE_UseVM(const std::string&) { return true; }
PENDING void OQE_Exit() {}
PENDING bool OQE_IsManagedVM() { return false; }
