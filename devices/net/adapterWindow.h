// Part of an adapter's memory region, where a base address register of its PCI function puts it.
#pragma once

#include <cstdint>
#include <optional>

#include "lib/misc/page.h"
#include "vmcore/qev/main/memory/physMem.h"

// Guarded by the adapter's lock. The region outlives it.
class AdapterWindow {
  public:
    AdapterWindow() = default;
    ~AdapterWindow() { Hide(); }
    AdapterWindow(const AdapterWindow&) = delete;
    AdapterWindow& operator=(const AdapterWindow&) = delete;

    // `base` is the register's address without its flags, 0 while the function doesn't decode it.
    // Nothing is shown at 0, nor at the top of the address space, where the guest puts a register
    // to learn its size.
    void Place(uint32_t region, uint64_t firstPage, uint64_t numPages, uint64_t base) {
        const uint64_t last = base | (numPages * kPageSize - 1);
        if (numPages == 0 || last == UINT32_MAX || last == UINT64_MAX) {
            base = 0;
        }
        if (base == base_) {
            return;
        }
        Hide();
        if (base != 0) {
            base_ = base;
            mapping_ = PhysMem_MapRegionRange(region, base >> kPageShift, kPhysMemAllVCPUs,
                                              firstPage, numPages, PHYSMEM_PRIORITY_DEVICE);
        }
    }

    void Hide() {
        if (base_ != 0) {
            PhysMem_UnmapRegion(mapping_);
            base_ = 0;
        }
    }

  private:
    uint64_t base_ = 0;
    uint32_t mapping_ = 0;
};
