// The manager "Linux": the kernel's own asynchronous I/O, on files that are opened for direct I/O.
//
// Offsets and sizes are multiples of 512 bytes; others get EINVAL. Data goes to the kernel without
// a copy when it lies in one piece of memory that begins at such a multiple. Ioctls block.
//
// Completions run in the poll loop of the main class, without a lock, or on a thread that waits.
// The latter must not hold a lock that a completion needs on another thread.
#pragma once

struct AIOMgrInterface;

extern const AIOMgrInterface gLinuxAIOMgrInterface;

// Both on the main thread, while the poll loop is installed. True also where the host lacks the
// library or refuses: files then can't be opened with this manager, and the log says why.
bool AIOLinux_Init();
// No further files are opened; requests of those that are still open run in the call.
void AIOLinux_Exit();
