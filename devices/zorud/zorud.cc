// The paravirtual RDMA adapter, which this product doesn't offer: a machine that has one is
// refused.
#include "lib/adapterTable/adapterRows.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"

namespace {

bool Refuse(const std::string&, int, Device**) {
    Msg_AppendAndPost(MsgSeverity::Error,
                      "@&!*@*@(msg.zorud.platformNotSupported)Paravirtual RDMA device is not "
                      "supported on %s. The virtual machine cannot be powered on.",
                      ProductState_GetName());
    return false;
}

}  // namespace

ADAPTER_TYPE_FUNCTIONS(ethernet, zorud, Refuse, nullptr);
