// The breakpoints and watchpoints that the processors' debug registers hold for who looks at the
// guest from outside. There are four, which gdb and probe scripts share. Any thread.
#pragma once

#include "vmcore/debugStub/debugStubShared.h"

enum class DebugPointUser { Debugger, Probes };

// Takes one, and has the monitor set it. Its number, or -1 when all are taken or
// the host has none.
int DebugPoints_Add(DebugPointUser user, const DebugStubPoint& point);
void DebugPoints_Change(int number, const DebugStubPoint& point);
void DebugPoints_Remove(int number);
// The user's own that is just like `point`, or -1.
int DebugPoints_Find(DebugPointUser user, const DebugStubPoint& point);
