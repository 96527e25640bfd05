// The guest's I/O ports and who serves them.
//
// Every device registers its ports here, when it powers on or when the guest moves them. A port is
// served by a function of the device, by a function of the monitor (sharedCallbacks.h), or from a
// value that both sides share. The table lies in shared memory (ioSpaceShared.h), where the monitor
// looks up each access.
//
//     static uint32_t Access(void* data, uint16_t port, uint32_t count, uint32_t size,
//                            uint32_t direction, void* buffer);
//     IOSpace_RegisterPort({.port = 0x61, .name = "Speaker", .owner = kIOSpacePlatform,
//                           .flags = IOSPACE_VM_LOCK, .lock = lock}, Access, device);
//
// From the power-on of "IOSpace" to the machine's power-off, on any thread. The calls take
// "iospaceLock" (rank 1250) themselves.
//
// A port that is registered twice is served by the newer registration. There is room for 621
// registrations and one more for each virtual CPU; a machine that needs more ends the process.
#pragma once

#include <cstddef>
#include <cstdint>

#include "qev/calls/guestAccess.h"

struct MXRecLock;
struct MXUserRecLock;

enum IOSpaceDirection : uint32_t {
    IOSPACE_OUT = 0x1,  // the guest writes: its data is in the buffer
    IOSPACE_IN = 0x2,   // the guest reads: the buffer, all ones so far, is to be filled
};

// Serves `count` elements of `size` (1, 2 or 4) bytes and returns how many it has handled. It is
// called again with the rest; 0 ends the access. Called on the virtual CPU's thread that makes the
// access, with the port's locks held. It may register and unregister ports, its own as well.
using IOSpaceHandler = uint32_t (*)(void* data, uint16_t port, uint32_t count, uint32_t size,
                                    uint32_t direction, void* buffer);

enum IOSpacePortFlags : uint16_t {
    IOSPACE_STORE_WRITES = 0x1,  // what the guest writes is kept in the shared value, too
    IOSPACE_VM_LOCK = 0x80,      // the handler is called with the VM lock held
    IOSPACE_NO_VM_LOCK = 0x100,
};

inline constexpr uint32_t kIOSpacePlatform = 1;  // owner of the ports that stay where they are

struct IOSpacePort {
    uint16_t port;
    const char* name;  // for the log
    uint32_t owner;    // who may unregister it: kIOSpacePlatform, or from IOSpace_NewOwnerId
    uint16_t flags = 0;
    void* sharedValue = nullptr;  // of the shared area
    // Held around accesses. It must be one that is shared with the monitor (MX_CreateBoundRecLock,
    // Device_GetDefaultLock); any other is ignored, and the handler takes it itself.
    MXUserRecLock* lock = nullptr;
};

void IOSpace_RegisterPort(const IOSpacePort& port, IOSpaceHandler handler, void* data);
// The same with a lock that is no MXUserRecLock; `port.lock` is ignored. `lock` may be null.
void IOSpace_RegisterPortMonLock(const IOSpacePort& port, MXRecLock* lock, IOSpaceHandler handler,
                                 void* data);
// Served by the monitor's function with that handle (SCB_GetHandle), which gets `data`: an address
// in the shared area, or null.
void IOSpace_RegisterPortSCB(const IOSpacePort& port, uint32_t callback, const void* data);
// The same for `count` ports from `first.port` on.
void IOSpace_RegisterPortRangeSCB(const IOSpacePort& first, uint32_t count, uint32_t callback,
                                  const void* data);

// Ports that the owner doesn't have are left alone; those that nobody has are logged.
//
// Other virtual CPUs may be about to call the handler. They don't any more if the caller holds the
// port's lock, or the VM lock where the port has IOSPACE_VM_LOCK: the way to move a device whose
// handler looks at where its ports are. Without either, `data` must outlast the machine or go while
// the virtual CPUs are paused.
void IOSpace_UnregisterPorts(uint16_t first, uint32_t count, uint32_t owner);

uint32_t IOSpace_NewOwnerId();  // another one each time

// ---- Shared port slots -------------------------------------------------------------------------
//
// A slot lets the monitor answer reads of a port without the process, and keeps what the guest has
// written there last. There are 52; a machine that needs more ends the process.

struct [[gnu::packed]] IOSpaceSharedPort {
    uint32_t data;   // the device's, 0 at first
    uint32_t value;  // value, mask and kind tell the monitor how to answer
    uint32_t mask;
    uint16_t kind;
    uint16_t status;  // IOSpaceSharedPortStatus
    uint16_t port;    // while registered
};
static_assert(sizeof(IOSpaceSharedPort) == 18 && offsetof(IOSpaceSharedPort, port) == 16);

// The slot belongs to the caller until it frees it.
IOSpaceSharedPort* IOSpace_AllocSharedPort(uint16_t kind, uint32_t value, uint32_t mask);
void IOSpace_FreeSharedPort(IOSpaceSharedPort* slot);

// Serves a port from the slot. The handler gets the accesses that the monitor doesn't answer from
// there: it must be able to serve all of them. `port.sharedValue` is ignored.
void IOSpace_RegisterSharedPort(IOSpaceSharedPort* slot, const IOSpacePort& port,
                                IOSpaceHandler handler, void* data);
void IOSpace_UnregisterSharedPort(uint16_t port, IOSpaceSharedPort* slot, uint32_t owner);

// ---- For the monitor's loader ------------------------------------------------------------------

size_t IOSpaceSharedSize();    // bytes of the shared table, by the number of virtual CPUs
void IOSpace_ReserveShared();  // while the monitor's image is loaded
