// Guest memory and what the memory scheduler asks of it: there is none, and nobody looks at what is
// published.
#include "lib/config/configDB.h"
#include "qev/main/memoryCalls.h"
#include "qev/pending/pending.h"
#include "vmcore/qev/main/busMem.h"
#include "vmcore/qev/main/hvCaps.h"
#include "vmcore/qev/main/physMem.h"
#include "vmcore/qev/main/vprobe.h"

PENDING uint32_t MainMem_GetSizeMB() {
    return static_cast<uint32_t>(ConfigDB_GetInt32(32, "memsize"));
}
PENDING std::optional<uint32_t> GuestOS_LookupMinMemory(const std::string&, uint32_t) { return {}; }
PENDING void GuestRpc_RegisterCommand(int, const char*, const char*, GuestRpcHandler, void*) {}
PENDING void GuestRpc_UnregisterCommand(int) {}
PENDING void* GuestRpc_SendTCLOMsg(const char*, std::string_view, uint64_t) { return nullptr; }
PENDING bool OverheadMem_Put(const OverheadMemFields&) { return true; }
PENDING void CrashDetector_Put(bool) {}
PENDING const ZoradClass* OverheadMem_GetZoradClass() { return nullptr; }
PENDING const ZoradClass* CrashDetector_GetZoradClass() { return nullptr; }

PENDING MXUserRecLock* physMemLock = nullptr;
PENDING PhysMemPageEntry* PhysMem_GetPageEntry(uint32_t, uint32_t) {
    // In use, so that nobody does anything with it.
    static PhysMemPageEntry entry = {.count = 1};
    return &entry;
}
PENDING int32_t PhysMem_UnlockPage(uint64_t) { return -2; }
PENDING PhysMemPageRef* busmemBalloonPageList = nullptr;
PENDING void BusMem_LogBalloon() {}

PENDING std::atomic<uint32_t> vprobeExecMask = 0;
PENDING void VProbe_FireStatic4(VProbeStatic, uint64_t, uint64_t, uint64_t, uint64_t) {}

PENDING bool HV_HostSupported() { return false; }
PENDING bool HV_HostEnabled() { return false; }
PENDING bool HV_HostHWMMUCapable() { return false; }
PENDING const char* HV_DiagnoseHost() { return ""; }
