// What the network adapters are all made of: windows and ports that a PCI function places, the
// cable, and the items of a checkpoint.
//
// The monitor has no code for any adapter. It forwards their windows and ports to the process and
// shares only their locks, each of which guards its adapter's whole record, these parts included.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <type_traits>

#include "devices/net/mac.h"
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

// ---- Windows and ports -------------------------------------------------------------------------

// Part of an adapter's memory region, which outlives it.
class AdapterWindow {
  public:
    AdapterWindow() = default;
    ~AdapterWindow() { Hide(); }
    AdapterWindow(const AdapterWindow&) = delete;
    AdapterWindow& operator=(const AdapterWindow&) = delete;

    // `base` is the register's address without its flags, 0 while the function doesn't decode it.
    // Nothing is shown at 0, nor at the top of the address space, where the guest puts a register
    // to learn its size.
    void Place(uint32_t region, uint64_t firstPage, uint64_t numPages, uint64_t base);
    void Hide();

  private:
    uint64_t base_ = 0;
    uint32_t mapping_ = 0;
};

class AdapterPorts {
  public:
    struct Range {
        uint16_t offset;
        const char* name;
        uint16_t count = 1;
    };
    // With the lock held, and without the VM lock. `*value` holds what the guest writes; for a read
    // it starts as all ones. The function may place the ports anew.
    using AccessFn = void (*)(void* data, uint32_t offset, bool isWrite, uint32_t size,
                              uint32_t* value);

    AdapterPorts() = default;
    ~AdapterPorts() { Remove(); }
    AdapterPorts(const AdapterPorts&) = delete;
    AdapterPorts& operator=(const AdapterPorts&) = delete;

    // In place of those before. There are none at 0, and none beyond the last port. `ranges` have
    // static storage, and lie within the alignment of `base`.
    void Place(uint64_t base, std::span<const Range> ranges, AccessFn access, void* data,
               MXUserRecLock* lock);
    void Remove();
    uint16_t Base() const { return base_; }  // 0 while there are none

  private:
    static uint32_t Serve(void* ports, uint16_t port, uint32_t count, uint32_t size,
                          uint32_t direction, void* buffer);

    uint16_t base_ = 0;
    std::span<const Range> ranges_;
    AccessFn access_ = nullptr;
    void* data_ = nullptr;
    uint32_t owner_ = 0;
};

// ---- Checkpoints -------------------------------------------------------------------------------

inline bool Adapter_IsRestoring() { return Checkpoint_GetMode() != CHECKPOINT_MODE_SAVING; }
// A clone goes on with the address of its own configuration.
bool Adapter_IsRestoringClone();

// Saves or restores items under common indices, each with the width of its variable.
class AdapterItems {
  public:
    explicit AdapterItems(CheckpointState* state, int index1 = -1, int index2 = -1)
        : state_(state), index1_(index1), index2_(index2) {}

    template <typename Value>
    bool operator()(const std::string& name, Value* value) const {
        const CheckpointItem item(name, index1_, index2_);
        if constexpr (std::is_same_v<Value, bool>) {
            return Checkpoint_Bool(state_, item, value);
        } else if constexpr (std::is_same_v<Value, uint8_t>) {
            return Checkpoint_Uint8(state_, item, value);
        } else if constexpr (std::is_same_v<Value, uint16_t>) {
            return Checkpoint_Uint16(state_, item, value);
        } else if constexpr (std::is_same_v<Value, uint32_t>) {
            return Checkpoint_Uint32(state_, item, value);
        } else if constexpr (std::is_same_v<Value, uint64_t>) {
            return Checkpoint_Uint64(state_, item, value);
        } else {
            return Checkpoint_Int64(state_, item, value);
        }
    }

    // An item for each element, under the next free index. False at the first that is missing.
    template <typename Elements>
    bool Each(const std::string& name, Elements&& elements) const {
        for (int i = 0; auto& element : elements) {
            const AdapterItems item =
                index1_ < 0 ? AdapterItems(state_, i++) : AdapterItems(state_, index1_, i++);
            if (!item(name, &element)) {
                return false;
            }
        }
        return true;
    }

  private:
    CheckpointState* const state_;
    const int index1_;
    const int index2_;
};
