// The guest's tools: none run in the guest, and there are none to install.
#include "qev/calls/tools.h"
#include "lib/hgfsServer/hgfsProto.h"
#include "qev/pending/pending.h"
#include "qev/tools/toolsInt.h"

// Reports version 0 and no image, and lets requests fail through their handlers. A handler runs
// before the request returns, so the caller's data must be ready by then.
PENDING bool ToolInstall_IsUsingDevice(const std::string&) { return false; }
PENDING std::optional<ToolInstallImage> ToolInstall_GetImageForDevice(const std::string&) {
    return {};
}
PENDING void ToolInstall_Cancel() {}
PENDING uint32_t Tools_GetVersion() { return 0; }
PENDING bool Tools_IsoImageExists() { return false; }
PENDING int ToolInstall_Begin(const std::optional<std::string>&, ToolInstallDoneFn done, void* data,
                              ToolInstallBacking, const std::optional<std::string>&, bool) {
    constexpr int kNoImage = 1;
    // The handler is optional; the caller learns of the same failure from the return value.
    if (done != nullptr) {
        done(data, kNoImage);
    }
    return kNoImage;
}
PENDING void ToolInstall_BeginDefault() {}
PENDING void ToolInstall_BeginWithImage(const std::string&) {}
PENDING void DnD_SetGuestVersion(int32_t) {}
// A working function is returned rather than an empty one, so each request gets its reply: a
// transport error without data.
PENDING HGFileCopyTransport ToolsGetFileTransport(const std::string&) {
    return [](std::span<const uint8_t>, const HGFileCopyReplyHandler& done) {
        done(HGFS_STATUS_TRANSPORT_ERROR, {});
    };
}
