// The process's end on what must not go on: Panic.
//
// The message goes everywhere it can: the standard error stream, the log, core dumps, the user
// interface. A fault on the way there is a panic during a panic, which takes a shorter way.
#include "lib/panic/panic.h"

#include <unistd.h>

#include <cstdarg>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/util.h"
#include "lib/panic/backtrace.h"
#include "lib/panic/panicSupport.h"
#include "lib/thread/vthread.h"
#include "qev/calls/mainMem.h"
#include "qev/calls/monitorCore.h"
#include "qev/calls/pci.h"
#include "qev/calls/screen.h"
#include "qev/calls/serial.h"
#include "qev/main/powerCycle.h"
#include "qev/main/vm.h"

void Panic(const char* format, ...) {
    char message[1024];
    va_list args;
    va_start(args, format);
    const int earlierPanics = Panic_Begin(message, sizeof message, format, args);
    va_end(args);
    if (earlierPanics > 0) {
        Panic_EndNested(earlierPanics, message);
    }
    Log_Level(LOG_LEVEL_PANIC, "PANIC: %s", message);
    MainMem_PanicHook();

    const bool hasMonitor = !PowerCycle_IsStarting() && !PowerCycle_HasStopped();
    bool lockedVM = false;
    if (PowerCycle_IsRunning()) {
        lockedVM = VM_GetLock() != nullptr && MXUser_TryAcquireRecLock(VM_GetLock());
        if (!lockedVM) {
            Log("Panic: can't get userlevel lock.\n");
        }
    }

    if (Panic_GetCoreDumpOnPanic()) {
        Panic_PreCoreDumpHook();
        Panic_CoreDump();
    }
    if (!hasMonitor) {
        Log("%s: monitor not available, skipping monitor coredump.\n", __func__);
    } else if (VThread_IsInSignalHandler()) {
        Log("%s: panic from signal, skipping monitor coredump.\n", __func__);
    } else {
        MonitorLoop_DumpCore(true);
    }

    Backtrace_LogLoadedObjects(true);
    Util_Backtrace(0);
    Panic_LoopOnPanic();

    MKS_PanicRelease();
    SerialPanicHook();
    PCIPlugin_PanicAll();
    if (lockedVM) {
        Panic_TellUser(message);
    }
    Log("Exiting\n");
    _exit(255);
}
