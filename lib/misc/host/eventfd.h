// Event descriptors: a kernel counter that a write adds to, a read takes and clears, and poll
// reports as readable while it isn't 0.
//
// All calls return -1 with errno on failure and may be made on any thread.
#pragma once

#include <cstdint>

// The caller owns the new descriptor. Fails with ENOSYS where the host has no event descriptors
// (use a pipe), and with EINVAL where it has only the kind without flags and `flags` isn't 0.
[[nodiscard]] int Eventfd_Create(uint32_t initialValue, int flags);

// 0 on success. Both block unless the descriptor is non-blocking: Read while the counter is 0,
// Write while it is full.
[[nodiscard]] int Eventfd_Read(int fd, uint64_t* value);
[[nodiscard]] int Eventfd_Write(int fd, uint64_t value);
