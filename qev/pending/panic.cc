// What Panic asks of modules that aren't built yet: there is nothing to dump, release or call.
#include "qev/calls/screen.h"
#include "qev/pending/pending.h"

PENDING void MKS_PanicReleaseGrab() {}
