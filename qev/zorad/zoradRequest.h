// Requests: the commands of management clients, on their way through the modules that carry them
// out.
//
// A client's command names a module and an operation of it, with arguments. The server
// (qev/zorad/zorad.h) makes a request of it and hands that to the module's class, which calls the
// module's handler. A handler that can't finish at once keeps a copy of the request, and answers
// later:
//
//     void TakeStarted(Device* device, const ZoradRequest& request, ...) {
//         job->request = request;
//     }
//     void TakeDone(Job* job) {
//         job->ok ? Zorad_ReplyDone(job->request) : Zorad_ReplyError(job->request, job->messages);
//     }
//
// A request is answered once; the first answer counts, and all later ones do nothing. When the
// module's device goes, its open requests are answered for it; but those that haven't begun wait
// for the device of a machine that restarts. So work that goes on for a request asks
// ZoradRequest_IsOpen before it touches the device. A request that nobody answers stays open until
// then, whether or not there are copies left.
//
// Answers and progress may come from any thread, and never fail for their caller: a client that has
// gone gets none.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "lib/user/msgList.h"

struct Device;
struct MXUserRecLock;
struct VmdbCtx;
struct ZoradRequestState;

// A counted handle: copy it to keep it.
struct ZoradRequest {
    std::shared_ptr<ZoradRequestState> state;  // null: no request

    explicit operator bool() const { return state != nullptr; }
    bool operator==(const ZoradRequest&) const = default;
};

// False once it has been answered, and without a request.
bool ZoradRequest_IsOpen(const ZoradRequest& request);
// False once its client has hung up. True for a command of the tree database.
bool ZoradRequest_HasClient(const ZoradRequest& request);
// The device of the module. Valid while the request is open.
Device* ZoradRequest_GetDevice(const ZoradRequest& request);
// The module's name, as the client sent it.
const std::string& ZoradRequest_GetDeviceName(const ZoradRequest& request);
// For a command that came through the tree database, a context at its "op" node: the
// arguments are below. Null for one that came over a socket. Main thread.
VmdbCtx* ZoradRequest_GetVmdbCtx(const ZoradRequest& request);
// For a command that came over a socket, the packed message with its arguments; may be empty.
std::span<const uint8_t> ZoradRequest_GetPayload(const ZoradRequest& request);

// What is done for the request goes on after a restart of the machine within the process, or begins
// only then, and answers it. Others are answered when their module's device goes. Main thread.
void ZoradRequest_OutliveRestart(const ZoradRequest& request);

// Runs `work` from the poll loop, on the main thread, with `lock` held unless it is null. It isn't
// called when the request has been answered by then. One piece of work at a time. Main thread.
using ZoradWorkFn = void (*)(const ZoradRequest& request, const void* argument);
enum class ZoradWorkTime {
    MachineRuns,  // or is paused
    Always,       // also while the machine is stunned, or its user is asked something
};
void ZoradRequest_QueueWork(const ZoradRequest& request, ZoradWorkFn work, const void* argument,
                            MXUserRecLock* lock = nullptr,
                            ZoradWorkTime time = ZoradWorkTime::MachineRuns);

// For work that finds the machine about to restart: the module's next device begins the request.
void ZoradRequest_BeginAfterRestart(const ZoradRequest& request);

// ---- Answers ---------------------------------------------------------------------------------

// Success. The calling thread's pending messages (lib/user/msg.h) go along, and are pending no
// more.
void Zorad_ReplyDone(const ZoradRequest& request);
// Failure, for the reasons given. An empty list stands for the calling thread's pending messages,
// and where there are none, "Unknown error.".
void Zorad_ReplyError(const ZoradRequest& request, const MsgList& messages = {});
// Success, with the module's packed fields. For requests that came over a socket. False when they
// can't be sent.
bool Zorad_SendFields(const ZoradRequest& request, std::span<const uint8_t> fields);

// Failures with a fixed reason: the module has no such operation, or there is no such module; the
// module isn't there now; the machine goes off, or has gone.
void Zorad_ReplyUnrecognized(const ZoradRequest& request, std::string_view device,
                             std::string_view operation);
void Zorad_ReplyUnrecognizedDevice(const ZoradRequest& request, std::string_view device);
void Zorad_ReplyDeviceNotAvailable(const ZoradRequest& request, std::string_view device);
void Zorad_ReplyPoweringOff(const ZoradRequest& request);

// The client is to wait for the end of the process, which tells the outcome: the operation has
// succeeded so far; it has failed, for the calling thread's pending messages; the machine has moved
// to another process. Clients see all three as errors, whose message tells which.
void Zorad_ReplyWaitForShutdown(const ZoradRequest& request);
void Zorad_ReplyWaitForShutdownFail(const ZoradRequest& request);
void Zorad_ReplyMigrationSuccess(const ZoradRequest& request);

// ---- Progress --------------------------------------------------------------------------------

// Step `done` of `total`, with a text if there is one. Cheap to call often: clients hear of a new
// percentage at most every 200 ms. On the main thread and those of virtual CPUs it lets the poll
// loop serve clients now and then, so callbacks may run inside. The request stays open.
void Zorad_ReportProgress(const ZoradRequest& request, uint64_t done, uint64_t total,
                          const MsgList* message = nullptr);
