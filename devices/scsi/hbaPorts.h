// The two ports through which the registers of some adapters can be reached beside their window in
// memory: the first holds a register's offset, the second is that register.
#pragma once

#include <cstdint>

struct MXUserRecLock;

inline constexpr uint32_t kHBAPorts = 8;  // of their BAR

struct HBAPorts {
    const char* const offsetName;
    const char* const dataName;
    const char* const handler;  // a function of the monitor (sharedCallbacks.h)

    uint32_t owner = 0;  // IOSpace_NewOwnerId
    uint16_t base = 0;   // 0: the ports aren't registered

    // Moves the ports to where the guest has put their BAR, if its command register enables ports.
    // `shared` goes to the handler, which runs with the lock held.
    void Apply(uint16_t command, uint32_t bar, MXUserRecLock* lock, void* shared);
};
