// The program in the guest that tells of its windows has a server of its own, and says in a
// datagram where: the user interface connects to it.
#include "devices/crosstalk/vmci.h"
#include "lib/log/guestLog.h"
#include "lib/unicode/unicode.h"
#include "management/tools/rpc/xdrBuf.h"
#include "management/tools/tools.h"
#include "qev/calls/tools.h"
#include "qev/vmdb/guestIntegration.h"

namespace {

constexpr uint32_t kResource = 14;  // to which the guest sends it

VMCIHandle handle = kVMCINoHandle;  // without a device for datagrams there is none

int32_t TakeAddress(void*, const VMCIMessage& message) {
    XdrMessage<UnityRegisterPbrpcServer> registration;
    const std::string_view bytes(reinterpret_cast<const char*>(message.payload.data()),
                                 message.payload.size());
    const UnityRegisterPbrpcServerV1* const server =
        registration.Read(bytes, xdr_UnityRegisterPbrpcServer)
            ? registration->UnityRegisterPbrpcServer_u.v1
            : nullptr;
    if (server == nullptr || !Unicode_IsValidUTF8String(server->address)) {
        GUEST_LOG("Unity: the guest has registered no valid server.\n");
        return VMCI_ERROR_NOT_INITIALIZED;
    }
    Tools_RunOnMainThread([family = server->addressFamily, address = std::string(server->address),
                           port = server->port] {
        QEVVmdb_SetUnityPbrpcServer(static_cast<int32_t>(family), address,
                                    static_cast<int32_t>(port));
    });
    return static_cast<int32_t>(message.payload.size() + kVMCIDatagramHeader);
}

bool Init() {
    return !VMCIDevice_IsPresent() ||
           GuestIsolation_IsDisabled("unityPBRPCServerRegistrationDisable") ||
           VMCIDevice_CreateDatagramHandle(kResource, TakeAddress, nullptr, &handle) ==
               VMCI_SUCCESS;
}

void Exit() {
    if (handle != kVMCINoHandle) {
        VMCIDevice_DestroyDatagramHandle(handle);
        handle = kVMCINoHandle;
    }
}

}  // namespace

TOOLS_MODULE(unity, .init = Init, .exit = Exit);
