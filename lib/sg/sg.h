// SCSI commands to a drive of the host, through the kernel's SG_IO: mostly a CD drive's node.
//
//     SGHandle* drive;
//     AIOMgrError error = SG_Open("/dev/sr0", &drive);
//     if (error != AIOMGR_SUCCESS) { ... AIOMgr_Err2String(error) ... }
//     SGResult result = SG_SendCmd(drive, {.cdb = cdb, .entries = {&buffer, 1},
//                                          .direction = SCSI_DIRECTION_IN, .sense = sense});
//
// While a drive is open, the host neither locks its door nor closes its tray by itself. READ and
// WRITE commands of 2,048-byte sectors may be larger than the drive takes at once.
//
// Calls may be made on any thread. Completions run where the AIO manager runs them
// (lib/aiomgr/aioMgr.h).
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "lib/aiomgr/aioMgr.h"
#include "lib/scsiCdb/scsiDefs.h"

struct SGHandle;

// Set once, before the first drive is opened.
struct SGConfigOpts {
    int32_t timeoutSeconds = 60;
    int32_t closeSessionTimeoutSeconds = 60;  // of CLOSE TRACK/SESSION
    std::string aioManager = "Generic";
};
void SG_SetConfigOpts(const SGConfigOpts& options);

// "auto detect", in any case, is the host's first CD drive; other names are returned as they are.
std::string SG_ResolveDeviceName(const std::string& name);

// On failure, which is logged, `handle` is null.
AIOMgrError SG_Open(const std::string& path, SGHandle** handle);
// No command may be under way.
void SG_Close(SGHandle* handle);

template <>
struct std::default_delete<SGHandle> {
    void operator()(SGHandle* handle) const { SG_Close(handle); }
};

// The memory that a command names must live until it is completed; the rest is copied.
struct SGCommand {
    std::span<const uint8_t> cdb;  // at most 16 bytes
    std::span<const iovec> entries;
    SCSIDirection direction;
    // Gets the sense data of a command that fails, as much as fits. May be empty.
    std::span<uint8_t> sense;
};
struct SGResult {
    AIOMgrError error;   // the command didn't reach its end; the rest is 0 then
    uint64_t bytes = 0;  // that were moved; 0 when there is sense data
    uint8_t status = 0;  // the drive's SCSI status
};
using SGDoneFn = void (*)(void* clientData, const SGResult& result);

SGResult SG_SendCmd(SGHandle* handle, const SGCommand& command);
// `done` runs exactly once, possibly before this returns.
void SG_SendCmdAsync(SGHandle* handle, const SGCommand& command, SGDoneFn done, void* clientData);
// Returns when all commands of the handle are completed; false when there was none.
bool SG_Wait(SGHandle* handle);

// Single commands. A status other than GOOD is AIOMGR_CORRUPT. Failures are logged.

enum class SGTray { Eject, Load };

AIOMgrError SG_Inquiry(SGHandle* handle, std::span<uint8_t> buffer);
AIOMgrError SG_ModeSense(SGHandle* handle, uint8_t page, std::span<uint8_t> buffer);
AIOMgrError SG_StartUnit(SGHandle* handle, SGTray tray);
AIOMgrError SG_GetLockState(SGHandle* handle, bool* locked);
AIOMgrError SG_LockDoor(SGHandle* handle, bool lock);
