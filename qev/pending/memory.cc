// What the memory scheduler asks of guests and clients: nobody looks at what is published.
#include "qev/calls/screen.h"
#include "qev/calls/tools.h"
#include "qev/calls/vmdb.h"
#include "qev/calls/zorad.h"
#include "qev/pending/pending.h"
#include "vmcore/qev/main/vprobe.h"

PENDING bool SVGA_IsThreadAlive() { return false; }
PENDING void SVGA_SyncPhysMem() {}
PENDING void GuestRpc_RegisterCommand(int, const char*, const char*, GuestRpcHandler, void*) {}
PENDING void GuestRpc_UnregisterCommand(int) {}
PENDING void* GuestRpc_SendTCLOMsg(const char*, std::string_view, uint64_t) { return nullptr; }

PENDING std::atomic<uint32_t> vprobeExecMask = 0;
PENDING void VProbe_FireStatic1(VProbeStatic, uint64_t) {}
PENDING void VProbe_FireStaticN(VProbeStatic, std::span<const uint64_t>) {}
PENDING void VProbe_FireStatic2(VProbeStatic, uint64_t, uint64_t) {}
PENDING void VProbe_FireStatic3(VProbeStatic, uint64_t, uint64_t, uint64_t) {}
PENDING void VProbe_FireStatic4(VProbeStatic, uint64_t, uint64_t, uint64_t, uint64_t) {}
