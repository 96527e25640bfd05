// The guest's memory map: there is no memory.
#include <cstring>

#include "qev/main/memoryCalls.h"
#include "qev/pending/pending.h"
#include "vmcore/qev/main/busMem.h"
#include "vmcore/qev/main/physMemCalls.h"
#include "vmcore/qev/main/physMemHandle.h"
#include "vmcore/qev/main/viommu.h"

PENDING PhysMemRegionOps physMemRegionsQEV[kPhysMemRegions] = {};
PENDING uint8_t* busmemTraceBitmap = nullptr;
PENDING VIOMMUOps viommuOps = {
    .translateDMA = nullptr,
    .isProtected = nullptr,
    .isRemappableMSI = [](uint64_t) { return false; },
    .remapMSI = nullptr,
    .allowsCompatibilityMSI = [](uint32_t) { return true; },
    .beginDMA = nullptr,
    .endDMA = nullptr,
    .invalidateContext = nullptr,
    .powerOnLate = nullptr,
    .powerOff = nullptr,
};

PENDING uint32_t PhysMem_CreateMemRegion(uint64_t, uint32_t, const char*, void*, int) {
    return kPhysMemNoRegion;
}
PENDING uint32_t PhysMem_CreateBackedRegion(uint64_t, uint32_t, const char*, int) {
    return kPhysMemNoRegion;
}
PENDING uint32_t PhysMem_CreateMMIORegion(uint64_t, uint32_t, const char*, uint32_t, uint32_t,
                                          void*) {
    return kPhysMemNoRegion;
}
PENDING uint32_t PhysMem_CreateUserMMIORegion(uint64_t, uint32_t, const char*, PhysMemUserMMIOFn,
                                              MXUserRecLock*, void*) {
    return kPhysMemNoRegion;
}
PENDING uint32_t PhysMem_CreateCustomRegion(uint64_t, uint32_t, const char*,
                                            const PhysMemRegionFns&, void*, int) {
    return kPhysMemNoRegion;
}
PENDING uint32_t PhysMem_CreateSCBLockerRegion(uint64_t, uint32_t, const char*, uint32_t,
                                               uint64_t) {
    return kPhysMemNoRegion;
}
PENDING uint32_t PhysMem_MapRegion(uint32_t, uint64_t, uint32_t) { return 0; }
PENDING uint32_t PhysMem_MapRegionRange(uint32_t, uint64_t, int32_t, uint64_t, uint64_t, uint32_t) {
    return 0;
}
PENDING void PhysMem_UnmapRegion(uint32_t) {}
PENDING void PhysMem_Rebuild() {}
PENDING bool PhysMem_IsValidRange(uint64_t, uint64_t) { return false; }
PENDING bool PhysMem_ArePagesValid(const uint64_t*, size_t count) { return count == 0; }
PENDING uint32_t PhysMem_GetPhysBits() { return 36; }
PENDING bool PhysMem_CanAccessDirectly() { return false; }
PENDING uint64_t PhysMem_TotalPages() { return 0; }
PENDING uint64_t PhysMem_TotalRAMPages() { return 0; }
PENDING uint64_t PhysMem_GPPNToBPN(uint64_t, uint32_t, uint32_t) { return 0; }
PENDING void PhysMem_SetDmaExt(bool, uint8_t) {}

PENDING bool PhysMem_GetChecked(uint64_t, uint64_t, uint32_t, uint32_t, PhysMemHandle* handle) {
    memset(handle, 0, sizeof *handle);
    return false;
}
PENDING void PhysMem_Release(PhysMemHandle*) {}
PENDING void PhysMem_Read(uint64_t, void* destination, uint64_t length, uint32_t, uint32_t) {
    memset(destination, 0xFF, length);
}
PENDING void PhysMem_Write(uint64_t, const void*, uint64_t, uint32_t, uint32_t) {}
PENDING void PhysMem_Zero(uint64_t, uint64_t, uint32_t) {}
PENDING void PhysMem_RegisterThread() {}
PENDING void PhysMem_UnregisterThread() {}
PENDING void PhysMem_RegisterDeviceLock(MXUserRecLock*, bool) {}
PENDING void PhysMemRegisterLockOps(void (*)(void*), void (*)(void*), bool (*)(void*), void*,
                                    uint32_t) {}

PENDING void BusMem_NotifyPages(uint64_t, uint64_t, bool) {}
PENDING void BusMem_PreallocMainMem(uint8_t) {}
PENDING void BusMem_PreallocPMem(uint8_t) {}
PENDING void BusMem_PreallocHint(uint64_t) {}
PENDING bool BusMem_PreallocDisabled() { return true; }
PENDING bool BusMem_MonitorControlBit6() { return false; }

PENDING uint64_t MainMem_GetTopPage() { return uint64_t{MainMem_GetSizeMB()} * 256 - 1; }
PENDING bool SVGA_IsThreadAlive() { return false; }
PENDING void SVGA_SyncPhysMem() {}
PENDING uint32_t TXT_GetProtectedRange() { return 0; }
