// The loader's heap, from the start of a power-on until the monitor is loaded and patched.
#include <cstdlib>
#include <span>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/misc/allocate.h"
#include "lib/misc/l2Libc.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "vmcore/decoder/patchDecoder.h"
#include "vmcore/loader/monitorImage.h"
#include "vmcore/monitorControl.h"

namespace {

constexpr size_t kHeapBytes = 0x8e8000;

void* heap = nullptr;
void* hostRodata = nullptr;

bool PowerOn() {
    const bool enabled = ConfigDB_GetBool(true, "l2libc.enable");
    if (enabled && heap == nullptr) {
        heap = Util_MallocOrPanic(kHeapBytes);
        L2Libc_InitArena(heap, kHeapBytes);
    }
    L2Libc_SetEnabled(enabled);
    return true;
}

void PowerOff(Device*) { VMLoader_Release(); }

// Adapts the monitor's read-only data to the host's processor.
bool Patch() {
    const VMLoaderImage* image = VMLoader_GetImage();
    const VMLoaderSection* rodata = image ? VMLoader_FindSection(image, ".rodata") : nullptr;
    if (rodata == nullptr || hostRodata == nullptr ||
        VMLoader_FindSection(image, ".patch") == nullptr) {
        return true;
    }
    std::optional<VMLoaderBytes> patches = VMLoader_ReadLinkedSection(".patch");
    if (!patches) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.moninit.read.patch)Could not read monitor binary (%s).\n",
                          "Possible file corruption");
        return false;
    }
    PatchSet_Apply({{static_cast<std::byte*>(hostRodata), rodata->size}, rodata->address},
                   {std::as_writable_bytes(std::span(patches->bytes)), patches->address},
                   PatchSetMode::AskProcessor);
    return true;
}

bool PowerOnPatches() {
    const bool patched = Patch();
    // Instrumentation scripts refer to the monitor's symbols.
    if (!MonitorControl_IsSet(MONITOR_CONTROL_ENABLE_VPROBES)) {
        VMLoader_Release();
    }
    return patched;
}

}  // namespace

POWERON_ROW(14, "VMLoader", PowerOn, PowerOff);
POWERON_ROW(158, "PatchMonitor", PowerOnPatches, nullptr);

void VMLoader_SetHostRodata(void* rodata) { hostRodata = rodata; }

void VMLoader_Release() {
    VMLoader_Unload();
    hostRodata = nullptr;
    if (heap != nullptr) {
        L2Libc_ExitArena();
        free(std::exchange(heap, nullptr));
    }
    L2Libc_SetEnabled(false);
}
