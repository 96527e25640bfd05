// The connection over which a machine moves: guest memory as pages, the checkpoint as bytes at
// offsets, and the agreement on who runs the guest.
//
// The destination listens on TCP port 8000, the source connects. Each message has a header of 80
// bytes, little-endian; what isn't named is 0:
//
//     0   4  type (MigrateMessage)
//     4   4  version, 0x00020000; the upper half must agree
//     16  8  offset of the data, in guest memory or in the checkpoint
//     24  4  length of the data that follows
//     28  4  length of the data that follows an answer
//     32  4  the source's IPv4 address, in network order
//     40  8  migration id
//     48  4  world id, for the log
//
// An answer is the message's own header; that to PRECOPY_START has data, and says how long they
// are.
//
// The two sides begin by proving to each other that they know the secret which their client has
// given to both (migrateWire.h), since anybody can listen on the port, or connect to it.
//
// Who runs the guest. The source has stopped it, and starts it again after any failure:
//
//     source                      destination
//     SAVE_END                    opens the disks and restores the machine, up to its first step
//     RESTORE_START           ->
//                             <-  the answer: it could run now
//     RESTORE_END             ->
//                             <-  the answer: from here on the guest runs there
//
// The destination never starts the guest without RESTORE_END, and the source never starts it again
// after RESTORE_END while the destination may have got it: only the end of the connection without
// an answer tells that it hasn't. When neither comes, the source powers off.
//
// Main thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

#include "management/migrate/migrateSpec.h"

inline constexpr unsigned kMigratePort = 8000;

// The source's side. Calls that wait do so until `deadlineUs` (Hostinfo_MonotonicTimeNS / 1000),
// and keep management clients served. After a failure the connection is closed.

// Calls back once, when the destination has proved itself, or with the reason for a failure, unless
// MigrateHosted_Close comes first.
using MigrateConnectedFn = void (*)(const char* error);
void MigrateHosted_Connect(const MigrateSpec& spec, uint32_t worldId, MigrateConnectedFn done);
void MigrateHosted_SetDeadline(int64_t deadlineUs);
bool MigrateHosted_IsLate();
[[nodiscard]] bool MigrateHosted_WriteData(uint64_t offset, const void* data, size_t length);
// Calls `progress` with the part that has been sent.
[[nodiscard]] bool MigrateHosted_SendMemory(void (*progress)(int percent));
// The checkpoint is complete. True when the destination is about to run the guest.
[[nodiscard]] bool MigrateHosted_OfferMachine();
enum class MigrateHandOver { Taken, NotTaken, Unknown };
// Lets the destination run the guest. Waits for up to `patienceS` seconds.
MigrateHandOver MigrateHosted_HandOver(int64_t patienceS);

// The destination's side.

// Main memory has its paging file already.
[[nodiscard]] bool MigrateHosted_Listen(const MigrateSpec& spec);
enum class MigrateReceived { Nothing, Some, All, Failed };
struct MigrateProgress {
    MigrateReceived received;
    uint64_t bytes;
    int percent;  // of the guest's memory
};
// The data comes in while the poll loop's main class runs, and the guest's memory goes to its
// place.
MigrateProgress MigrateHosted_GetProgress();
// Copies received bytes of the checkpoint, and answers how many there were: fewer at its end.
size_t MigrateHosted_ReadData(uint64_t offset, void* buffer, size_t length);
// The machine could run now. True when it is to run here.
[[nodiscard]] bool MigrateHosted_TakeOver(int timeoutMs);

// Either side. Frees what has been received.
void MigrateHosted_Close();
