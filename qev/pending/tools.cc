// The guest's tools: none run in the guest, and there are none to install.
#include "qev/calls/tools.h"
#include "lib/hgfsServer/hgfsProto.h"
#include "qev/pending/pending.h"
#include "qev/tools/toolsInt.h"

PENDING void DnD_SetGuestVersion(int32_t) {}
PENDING HGFileCopyTransport ToolsGetFileTransport(const std::string&) {
    return [](std::span<const uint8_t>, const HGFileCopyReplyHandler& done) {
        done(HGFS_STATUS_TRANSPORT_ERROR, {});
    };
}
