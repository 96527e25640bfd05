// What the memory scheduler asks of guests and clients: nobody looks at what is published.
#include "lib/config/configDB.h"
#include "qev/calls/mainMem.h"
#include "qev/calls/tools.h"
#include "qev/calls/zorad.h"
#include "qev/pending/pending.h"
#include "vmcore/qev/main/vprobe.h"

PENDING uint32_t MainMem_GetSizeMB() {
    return static_cast<uint32_t>(ConfigDB_GetInt32(32, "memsize"));
}
PENDING void GuestRpc_RegisterCommand(int, const char*, const char*, GuestRpcHandler, void*) {}
PENDING void GuestRpc_UnregisterCommand(int) {}
PENDING void* GuestRpc_SendTCLOMsg(const char*, std::string_view, uint64_t) { return nullptr; }
PENDING bool OverheadMem_Put(const OverheadMemFields&) { return true; }
PENDING void CrashDetector_Put(bool) {}
PENDING const ZoradClass* OverheadMem_GetZoradClass() { return nullptr; }
PENDING const ZoradClass* CrashDetector_GetZoradClass() { return nullptr; }

PENDING std::atomic<uint32_t> vprobeExecMask = 0;
PENDING void VProbe_FireStatic2(VProbeStatic, uint64_t, uint64_t) {}
PENDING void VProbe_FireStatic3(VProbeStatic, uint64_t, uint64_t, uint64_t) {}
PENDING void VProbe_FireStatic4(VProbeStatic, uint64_t, uint64_t, uint64_t, uint64_t) {}
