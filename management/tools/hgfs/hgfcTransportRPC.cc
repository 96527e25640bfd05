/*
 * Sends the requests of file copies to the guest as RPC messages and hands each answer to the
 * request's handler. A Pending belongs to the RPC queue from Send until OnAnswer takes it back. If
 * a checkpoint cut it off, it waits in the postponed list until HgfcTransport_ResendPostponed
 * sends it again or the module's exit fails it.
 */
#include "management/tools/hgfs/hgfcTransportRPC.h"

#include <memory>
#include <utility>
#include <vector>

#include "lib/hgfsServer/hgfsProto.h"
#include "management/tools/rpc/guestRpcInt.h"
#include "management/tools/tools.h"
#include "management/tools/toolsInt.h"

namespace {

constexpr uint64_t kTimeoutUs = 90'000'000;

struct Pending {
    std::string application;
    std::string message;
    HGFileCopyReplyHandler done;
};
std::vector<std::unique_ptr<Pending>> postponed;  // in the order in which they came back
bool mayPostpone = false;                         // until the tools' module ends

void Fail(const Pending& request) { request.done(HGFS_STATUS_TRANSPORT_ERROR, {}); }

void OnAnswer(void* data, const GuestRpcAnswer& answer) {
    std::unique_ptr<Pending> request(static_cast<Pending*>(data));
    // After the module's exit nobody would empty the list again, so such a request then fails like
    // others without an answer.
    if ((answer.flags & GUESTRPC_CHECKPOINT) != 0 && mayPostpone) {
        postponed.push_back(std::move(request));
        return;
    }
    const bool isDelivered =
        (answer.flags & GUESTRPC_ANSWERED) != 0 && answer.status == GUESTRPC_OK;
    request->done(isDelivered ? 0u : HGFS_STATUS_TRANSPORT_ERROR,
                  {reinterpret_cast<const uint8_t*>(answer.text.data()), answer.text.size()});
}

// Takes the request over; gives it back when nothing was queued.
std::unique_ptr<Pending> Send(std::unique_ptr<Pending> request) {
    if (GuestRpc_SendTCLOMsg(request->application, request->message, kTimeoutUs, OnAnswer,
                             request.get()) != 0) {
        // The queue has the pointer now, and OnAnswer will delete the request; keeping it here
        // would free it twice.
        static_cast<void>(request.release());
    }
    return request;
}

bool HgfcTransport_Init() {
    mayPostpone = true;
    return true;
}

void HgfcTransport_Exit() {
    // Comes first, so that nothing can be postponed behind the list that is emptied next.
    mayPostpone = false;
    for (const std::unique_ptr<Pending>& request : std::exchange(postponed, {})) {
        Fail(*request);
    }
}

}  // namespace

TOOLS_MODULE(hgfc, .init = HgfcTransport_Init, .exit = HgfcTransport_Exit, .reset = nullptr);

HGFileCopyTransport ToolsGetFileTransport(const std::string& application) {
    return [application](std::span<const uint8_t> request, HGFileCopyReplyHandler done) {
        std::string message = "f ";
        // Appended as a range, so that zero bytes in the binary request don't end the message.
        message.append(request.begin(), request.end());
        const std::unique_ptr<Pending> refused = Send(
            std::make_unique<Pending>(Pending{application, std::move(message), std::move(done)}));
        if (refused != nullptr) {
            refused->done(0, {});  // which a copy takes for a failed request
        }
    };
}

void HgfcTransport_ResendPostponed() {
    GuestRpcTclo_FlushCompletions();  // the last ones may not have come back yet
    // The list is emptied before the loop: a request that is cut off again joins a new list, not
    // the one being walked.
    for (std::unique_ptr<Pending>& request : std::exchange(postponed, {})) {
        const std::unique_ptr<Pending> refused = Send(std::move(request));
        if (refused != nullptr) {
            Fail(*refused);
        }
    }
}
