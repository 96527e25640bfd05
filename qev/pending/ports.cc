// Interrupts and machine checks: nothing is raised.
#include <cstring>

#include "qev/pending/pending.h"
#include "vmcore/qev/main/intrSource.h"
#include "vmcore/qev/main/ioSpace.h"
#include "vmcore/qev/main/platformCalls.h"
#include "vmcore/qev/main/st.h"
#include "vmcore/qev/main/vmce.h"
#include "vmmon/requests.h"

// Remembers the levels of interrupt lines and sources but delivers nothing to a VCPU. A line's
// level lives in a variable of the caller, a source's level in the IntrSource itself, and the
// setters and getters work on these alone. Edges, messages, NMIs and SMIs are dropped, and so are
// machine-check events.
PENDING bool Chipset_SRPEnabled() { return false; }
PENDING void VCPUHotPlug_SetSMITargets(const VCPUSet&) {}

PENDING void Intr_InitLine(uint32_t* level) { *level = 0; }
// The comparison comes before the store, and any level but zero counts as asserted. Asserting a
// line at 0 returns true; asserting it again returns false.
PENDING bool Intr_SetLevel(uint32_t, uint32_t* level, bool asserted) {
    const bool changed = (*level != 0) != asserted;
    *level = asserted;
    return changed;
}
PENDING void Intr_Lower(uint32_t, uint32_t* level) { *level = 0; }
PENDING void Intr_PostEdge(uint32_t) {}
PENDING void Intr_CheckpointLine(CheckpointState*, uint32_t, const char*, uint32_t*) {}
PENDING void Intr_SetPCIRoute(uint32_t, uint8_t) {}
PENDING void Intr_SendNMI(int) {}
PENDING void Intr_SendSMI(const VCPUSet&) {}
PENDING VCPUSet Intr_FilterVCPUSet(const VCPUSet& vcpus) { return vcpus; }
PENDING uint32_t Intr_VCPUToApicId(int vcpu) { return static_cast<uint32_t>(vcpu); }
PENDING TimeTrackerClient* Intr_GetApicTimerClient(int) { return nullptr; }
PENDING void Intr_OverrideApicTimerProgress(uint32_t, bool, uint32_t) {}
PENDING void Intr_EndApicTimerOverride() {}

// The clearing comes first, because it would wipe the line and the source's number.
PENDING void IntrSource_Init(IntrSource* source, uint32_t line, uint32_t sourceId) {
    *source = {};
    source->line = line;
    source->sourceId = sourceId;
}
PENDING void IntrSource_Detach(IntrSource*) {}
PENDING void IntrSource_Set(IntrSource* source, uint32_t level) { source->level = level; }
PENDING void IntrSource_SetFromIOMMU(IntrSource* source, uint32_t level) { source->level = level; }
PENDING void IntrSource_SetMSI(IntrSource*, uint64_t, uint32_t, bool) {}
PENDING void IntrSource_SetINTx(IntrSource*, bool) {}
PENDING void IntrSource_SetMSIMasked(IntrSource*, bool) {}
PENDING void IntrSource_SetINTxMasked(IntrSource*, bool) {}
// This is the level last stored by IntrSource_Set or IntrSource_SetFromIOMMU; IntrSource_SetINTx
// and the masks don't change it.
PENDING uint32_t IntrSource_GetINTxLevel(const IntrSource* source) { return source->level; }
PENDING bool IntrSource_IsPending(const IntrSource*) { return false; }
PENDING void IntrSource_Restore(IntrSource*, uint32_t, bool) {}

// ST_Post calls no callback, so all of them can share one number.
PENDING uint8_t ST_RegisterCallback(STCallback) { return 1; }
PENDING void ST_Post(uint8_t, const void*, size_t, uint16_t) {}

PENDING void VMCE_QueueEvent(const VMCEEvent&) {}
// A read is answered with all bits set: two items of 4 bytes fill 8 bytes with 0xff. The product
// is made in size_t so that it can't wrap at 32 bits. Without the IOSPACE_IN bit the data isn't
// touched.
PENDING void VMCE_UnimplementedPort(const char*, int, uint16_t, uint32_t size, uint32_t count,
                                    uint32_t direction, void* data) {
    if ((direction & IOSPACE_IN) != 0) {
        memset(data, 0xff, size_t{size} * count);
    }
}
PENDING const char* VMCE_SelectModule() { return "vmce-none"; }
PENDING bool VMCE_CheckpointVCPU(CheckpointState*, int) { return true; }
