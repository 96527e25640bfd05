// The calling thread's name, until threads are built.
#include "lib/thread/vthread.h"

#include "qev/pending/pending.h"

PENDING const char* VThread_CurName() { return "main"; }
