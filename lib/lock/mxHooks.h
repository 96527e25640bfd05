// What the lock library asks of the locks shared with the monitor.
//
// vmcore/lock implements them and installs this table when the machine powers on.
#pragma once

struct MXRecLock;  // vmcore/lock/mxLock.h

struct MXUserMXHooks {
    // For recursive locks bound to a shared one, on any thread.
    void (*lockRec)(MXRecLock* lock);
    void (*unlockRec)(MXRecLock* lock);
    bool (*tryLockRec)(MXRecLock* lock);  // never blocks
    bool (*isLockedByCurThreadRec)(const MXRecLock* lock);
    // The panic mark that the monitor sees, also before the layer has an area to keep it in.
    void (*setInPanic)();
    bool (*inPanic)();
};

// `hooks` must live as long as the process. The first table stays; later calls do nothing.
void MXUser_InstallMXHooks(const MXUserMXHooks* hooks);
