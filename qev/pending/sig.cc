// Signals until they are built: the system's dispositions stay.
#include "lib/sig/sig.h"

#include "qev/pending/pending.h"

PENDING void Sig_BlockThreadSignals() {}
PENDING void Sig_SetFaultJmpBuf(jmp_buf*) { LOG_PENDING_ONCE(); }
PENDING void Sig_SetSetUid() {}
PENDING void Sig_SetCoreDumpRegion(SigCoreRegion, void*, size_t) {}
PENDING void Sig_CoreDump() { LOG_PENDING_ONCE(); }
