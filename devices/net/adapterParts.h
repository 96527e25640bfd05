// What the network adapters have in common beside their PCI functions: locks, settings and the
// cable.
//
// The monitor has no code for any adapter. It forwards their windows and ports to the process and
// shares only their locks, each of which guards its adapter's whole record, these parts included.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <type_traits>

#include "devices/net/mac.h"
#include "lib/misc/host/hostinfo.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/sharedArea.h"

inline constexpr uint32_t kAdapterClass = 0x02000000;  // Ethernet, above the revision's byte
inline constexpr uint8_t kAdapterInterruptPin = 1;

// Complaints that a guest could repeat without end are made once in a process.
#define ADAPTER_ONCE(statement)                                    \
    do {                                                           \
        static bool done = false;                                  \
        if (!__atomic_exchange_n(&done, true, __ATOMIC_RELAXED)) { \
            statement;                                             \
        }                                                          \
    } while (0)

// The shared variable of each kind of adapter.
struct AdapterLocks {
    MXRecLock locks[kMACAdapters];
};
// The lock of the adapter with that number, whose rank is `firstRank` plus the number. Guest memory
// has it registered, and destroys it when the machine powers off.
MXUserRecLock* Adapter_CreateLock(SharedPerVM<AdapterLocks> shared, uint32_t firstRank, int number);

// The setting "vnet.NAME" of clustering; below 0 it fails the power-on with the adapter's message.
struct AdapterClusterSetting {
    const char* name;
    int32_t defaultValue;
    int32_t* value;  // null for a setting that is only checked
};
// Returns the name of the first setting that is below 0, or null.
const char* Adapter_ReadClusterSettings(std::span<const AdapterClusterSetting> settings);

// Connects or disconnects the MAC adapter unless it is so already, and tells the management.
// `changed` runs after the back-end has come or gone.
DeviceConnectResult Adapter_Connect(Device* device, MACAdapter* mac, bool on,
                                    void (*changed)(void* clientData));

// One pass over an adapter's transmit rings, which keeps the adapter's lock. The guest chooses how
// long its rings are, and can ask for thousands of frames with each descriptor. What a second isn't
// enough for is dropped, as by a congested network: the poll loop, and with it the machine's
// clients, may be waiting for the lock.
class AdapterTxPass {
  public:
    bool HasTime() {
        hasTime_ = hasTime_ && Hostinfo_MonotonicTimeNS() - startNs_ < kMaxNs;
        return hasTime_;
    }
    // For a request that sends one frame: these are quick, and only some of them look at the clock.
    bool HasTimeForOne() { return ++singleFrames_ % kFramesPerLook == 0 ? HasTime() : hasTime_; }

  private:
    static constexpr uint64_t kMaxNs = 1'000'000'000;
    static constexpr uint32_t kFramesPerLook = 8;
    const uint64_t startNs_ = Hostinfo_MonotonicTimeNS();
    bool hasTime_ = true;
    uint32_t singleFrames_ = 0;
};

// A clone goes on with the address of its own configuration.
bool Adapter_IsRestoringClone();
