// What a base address register of a PCI function shows the guest: part of a memory region, or
// ports. Guarded by the device's lock.
#pragma once

#include <cstdint>
#include <span>

struct MXUserRecLock;

// Part of a device's memory region, which outlives it.
class PCIMemoryWindow {
  public:
    PCIMemoryWindow() = default;
    ~PCIMemoryWindow() { Hide(); }
    PCIMemoryWindow(const PCIMemoryWindow&) = delete;
    PCIMemoryWindow& operator=(const PCIMemoryWindow&) = delete;

    // `base` is the register's address without its flags, 0 while the function doesn't decode it.
    // Nothing is shown at 0, nor at the end of the first 4 GB, where the guest puts a register to
    // learn its size, nor where the machine has no addresses.
    void Place(uint32_t region, uint64_t firstPage, uint64_t numPages, uint64_t base);
    void Hide();
    uint64_t Base() const { return base_; }  // 0 while nothing is shown

  private:
    uint64_t base_ = 0;
    uint32_t mapping_ = 0;
};

class PCIPorts {
  public:
    struct Range {
        uint16_t offset;
        const char* name;  // for the log
        uint16_t count = 1;
    };
    // With the lock held, and without the VM lock. `*value` holds what the guest writes; for a read
    // it starts as all ones. The function may place the ports anew.
    using AccessFn = void (*)(void* data, uint32_t offset, bool isWrite, uint32_t size,
                              uint32_t* value);
    // The same for what a string instruction moves at once: `count` elements, which start as all
    // ones for a read. Returns how many it has handled, and is called again with the rest.
    using StringFn = uint32_t (*)(void* data, uint32_t offset, bool isWrite, uint32_t count,
                                  uint32_t size, void* buffer);

    PCIPorts() = default;
    ~PCIPorts() { Remove(); }
    PCIPorts(const PCIPorts&) = delete;
    PCIPorts& operator=(const PCIPorts&) = delete;

    // In place of those before. There are none at 0, and none beyond the last port. `ranges` have
    // static storage, and lie within the alignment of `base`.
    void Place(uint64_t base, std::span<const Range> ranges, AccessFn access, void* data,
               MXUserRecLock* lock);
    void PlaceStrings(uint64_t base, std::span<const Range> ranges, StringFn access, void* data,
                      MXUserRecLock* lock);
    // The same for ports that a function of the monitor serves (sharedCallbacks.h); it gets
    // `shared`.
    void PlaceInMonitor(uint64_t base, std::span<const Range> ranges, const char* handler,
                        const void* shared, MXUserRecLock* lock);
    void Remove();
    uint16_t Base() const { return base_; }  // 0 while there are none

  private:
    bool Move(uint64_t base, std::span<const Range> ranges);
    void Register(MXUserRecLock* lock);
    static uint32_t Serve(void* ports, uint16_t port, uint32_t count, uint32_t size,
                          uint32_t direction, void* buffer);

    uint16_t base_ = 0;
    std::span<const Range> ranges_;
    AccessFn access_ = nullptr;
    StringFn accessString_ = nullptr;  // in place of access_
    void* data_ = nullptr;
    uint32_t owner_ = 0;
};
