// What user messages ask of the log and of panics, until these are built.
#include "lib/log/logOutput.h"
#include "lib/panic/panicSupport.h"
#include "qev/pending/pending.h"

PENDING std::string Log_GetFileName() { return {}; }
PENDING bool Panic_GetMsgPostOnPanic() { return true; }
