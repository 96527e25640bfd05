// The place of paravirtual RDMA adapters in the machine. This product doesn't offer them: a machine
// that has one is refused. A product with RDMA would call ZORUD_Create instead (zorudAdapter.cc).
#include "devices/zorud/zorudInt.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "vmcore/deviceCensus.h"
#include "vmcore/loader/monitorModules.h"
#include "vmcore/sharedArea.h"

namespace {

constexpr uint32_t kSharedWithBothSize = 168;

const char* SelectMonitorModule() {
    if (Net_GetNumAdapters().zorud == 0) {
        return nullptr;
    }
    // Only the first adapter shares its state.
    SharedArea_Reserve("zorudUMKShared", kSharedWithBothSize);
    SharedArea_Reserve("zorudUMShared", sizeof(ZORUDSharedState));
    return "zorud-vrdma";
}

bool Refuse(const std::string&, int, Device**) {
    Msg_AppendAndPost(MsgSeverity::Error,
                      "@&!*@*@(msg.zorud.platformNotSupported)Paravirtual RDMA device is not "
                      "supported on %s. The virtual machine cannot be powered on.",
                      ProductState_GetName());
    return false;
}

}  // namespace

MONITOR_MODULE_CHOOSER(ZORUD, SelectMonitorModule);
ADAPTER_TYPE_FUNCTIONS(ethernet, zorud, Refuse, nullptr);
