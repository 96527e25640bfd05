#include "devices/pci/pciWindow.h"

#include <cstring>

#include "lib/misc/page.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/ports/ioSpaceShared.h"
#include "vmcore/sharedCallbacks.h"

namespace {

constexpr uint64_t kAddressEnd = uint64_t{0x7FFFFFFF} << kPageShift;  // of what can be mapped

}  // namespace

void PCIMemoryWindow::Place(uint32_t region, uint64_t firstPage, uint64_t numPages, uint64_t base) {
    const uint64_t last = base | (numPages * kPageSize - 1);
    if (numPages == 0 || last == UINT32_MAX || last >= kAddressEnd) {
        base = 0;
    }
    if (base == base_) {
        return;
    }
    Hide();
    if (base != 0) {
        base_ = base;
        mapping_ = PhysMem_MapRegionRange(region, base >> kPageShift, kPhysMemAllVCPUs, firstPage,
                                          numPages, PHYSMEM_PRIORITY_DEVICE);
    }
}

void PCIMemoryWindow::Hide() {
    if (base_ != 0) {
        PhysMem_UnmapRegion(mapping_);
        base_ = 0;
    }
}

// True when there are ports to be registered.
bool PCIPorts::Move(uint64_t base, std::span<const Range> ranges) {
    if (base == base_ && ranges.data() == ranges_.data() && ranges.size() == ranges_.size()) {
        return false;
    }
    Remove();
    if (base == 0 || base > UINT16_MAX) {
        return false;
    }
    base_ = static_cast<uint16_t>(base);
    ranges_ = ranges;
    if (owner_ == 0) {
        owner_ = IOSpace_NewOwnerId();
    }
    return true;
}

void PCIPorts::Place(uint64_t base, std::span<const Range> ranges, AccessFn access, void* data,
                     MXUserRecLock* lock) {
    if (!Move(base, ranges)) {
        return;
    }
    access_ = access;
    accessString_ = nullptr;
    data_ = data;
    Register(lock);
}

void PCIPorts::PlaceStrings(uint64_t base, std::span<const Range> ranges, StringFn access,
                            void* data, MXUserRecLock* lock) {
    if (!Move(base, ranges)) {
        return;
    }
    accessString_ = access;
    data_ = data;
    Register(lock);
}

void PCIPorts::Register(MXUserRecLock* lock) {
    uint16_t flags = IOSPACE_NO_VM_LOCK;
    if (accessString_ != nullptr) {
        flags |= IOSPACE_ENTRY_STRINGS;
    }
    for (const Range& range : ranges_) {
        for (uint16_t i = 0; i < range.count; i++) {
            IOSpace_RegisterPort({.port = static_cast<uint16_t>(base_ + range.offset + i),
                                  .name = range.name,
                                  .owner = owner_,
                                  .flags = flags,
                                  .lock = lock},
                                 Serve, this);
        }
    }
}

void PCIPorts::PlaceInMonitor(uint64_t base, std::span<const Range> ranges, const char* handler,
                              const void* shared, MXUserRecLock* lock) {
    if (!Move(base, ranges)) {
        return;
    }
    for (const Range& range : ranges_) {
        IOSpace_RegisterPortRangeSCB({.port = static_cast<uint16_t>(base_ + range.offset),
                                      .name = range.name,
                                      .owner = owner_,
                                      .flags = IOSPACE_NO_VM_LOCK,
                                      .lock = lock},
                                     range.count, SCB_GetHandle(handler), shared);
    }
}

void PCIPorts::Remove() {
    for (const Range& range : ranges_) {
        IOSpace_UnregisterPorts(base_ + range.offset, range.count, owner_);
    }
    base_ = 0;
    ranges_ = {};
}

uint32_t PCIPorts::Serve(void* ports, uint16_t port, uint32_t count, uint32_t size,
                         uint32_t direction, void* buffer) {
    const auto* const self = static_cast<PCIPorts*>(ports);
    const bool isWrite = direction == IOSPACE_OUT;
    if (self->accessString_ != nullptr) {
        return self->accessString_(self->data_, port - self->base_, isWrite, count, size, buffer);
    }
    uint32_t value = isWrite ? 0 : UINT32_MAX;
    if (isWrite) {
        memcpy(&value, buffer, size);
    }
    self->access_(self->data_, port - self->base_, isWrite, size, &value);
    if (!isWrite) {
        memcpy(buffer, &value, size);
    }
    return 1;
}
