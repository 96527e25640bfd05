// The channel for guest integrity: it is off.
#include "vmcore/qev/main/guestIntegrity.h"

#include "qev/pending/pending.h"

PENDING bool GI_IsEnabled() { return false; }
