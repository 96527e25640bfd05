// Neighbours of the start-up and the power cycle within the process.
#include "qev/main/upgrade.h"
#include "qev/pending/pending.h"

PENDING bool Upgrade_IsPending() { return false; }
