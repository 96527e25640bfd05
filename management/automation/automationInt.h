// The automation server: clients that drive the machine with the messages of
// lib/mirraneMsg/jolMsg.h. What its files share; everybody else includes qev/calls/automation.h.
//
// The host's daemon, or another process of the user, hands a client's socket over through the local
// socket "testAutomation-fd" (lib/connect/cnxUnix.h). A request goes through these steps:
//
//     connection.cc       reads it off the socket
//     commandSecurity.cc  may this client give the command, and is it who it says?
//     intake.cc           now, later, or not at all?
//     dispatch.cc         finds the command's handler by its number
//     commandRecord.cc    keeps the request until it is answered
//
// A handler answers at once or keeps the command's id and answers when the work is done: by then
// the client may have gone, and the command with it.
//
// Main thread, unless said otherwise.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "lib/asyncsocket/asyncSocket.h"
#include "lib/crypto/cryptoKey.h"
#include "lib/mirraneMsg/jolMsg.h"
#include "lib/mirraneMsg/jolPropertyList.h"
#include "lib/misc/descriptor.h"
#include "qev/main/vui.h"
#include "qev/zorad/zoradRequest.h"

struct MsgList;

struct VMAutomationConnection;
using VMAutomationConnectionPtr = std::shared_ptr<VMAutomationConnection>;

// A request that waits until the machine runs.
struct VMAutomationPostponed {
    VMAutomationConnectionPtr connection;
    std::vector<uint8_t> message;
    Descriptor passedFd;
    std::unique_ptr<VUIUrgentRequest> urgent = nullptr;  // set: questions mustn't hold it up
};

struct VMAutomationConnection {
    VMAutomationConnection() = default;
    VMAutomationConnection(const VMAutomationConnection&) = delete;
    VMAutomationConnection& operator=(const VMAutomationConnection&) = delete;
    ~VMAutomationConnection() { AsyncSocket_Close(socket); }

    AsyncSocket* socket = nullptr;  // null once closed
    uint32_t id = 0;                // for the log
    bool privileged = false;        // the daemon says that the client is local
    bool isSSL = false;
    std::string token;  // what the client has yet to send first

    std::vector<uint8_t> message;  // the request that is being read
    size_t received = 0;           // bytes of it that earlier receives brought
    Descriptor passedFd;           // which came with them
    size_t queuedBytes = 0;        // on their way to the client

    bool hasSentInput = false;  // keys and buttons, which may be down

    // See commandSecurity.cc.
    bool sequenceInitialized = false;
    uint32_t expectedSequence = 0;
    uint64_t nonce = 0;  // 0: none yet
    bool authenticated = false;
    std::unique_ptr<CryptoKey> sessionKey;

    // A connection of another process that is being handed over through this one, and the requests
    // that its client had waiting there, still without their connection.
    VMAutomationConnectionPtr pendingTransfer;
    std::vector<VMAutomationPostponed> transferredRequests;
};

// What has become of a request that the guest's tools carry out (guestCommands.cc).
struct VMAutomationGuestWork {
    uint64_t message = 0;  // GuestRpcMessageId, while it is on its way
    std::string id;        // under which the tools know the request; empty for none
    uint32_t options = 0;  // of a program, or the type of a registry value
    int64_t timeoutUs = 0;
    int64_t startUs = 0;  // monotonic, when it was last sent
    int32_t resends = 0;
    bool userIsChecked = false;  // the tools know the login of one that needs the user's process
    bool programRuns = false;    // whose end the tools will report
};

// A request that is being worked on.
struct VMAutomationCommand {
    uint64_t id = 0;                       // never 0, and never used twice
    VMAutomationConnectionPtr connection;  // null for a request of the module "GuestOps":
    ZoradRequest zoradRequest;
    JolRequestHeader request = {};
    std::vector<uint8_t> message;
    Descriptor passedFd;

    SecretBytes guestCredential;  // as the guest's tools read it
    VMAutomationGuestWork guest;
    std::vector<uint8_t> reply;      // the body of the dispatcher's answer
    uint32_t additionalError = 0;    // what the answer says besides its error
    bool soft = false;               // the guest's tools carry the power operation out
    void* progressHandle = nullptr;  // of the snapshot that is being taken
};

// ---- The server (listener.cc) ----------------------------------------------------------------

struct VMAutomationServer {
    bool initialized = false;        // between the process's start and its end
    bool qevIsInitializing = false;  // until the first power-on is complete
    // Programs of the guest's tools: the service, and the process of the user at the screen.
    bool toolsServiceRuns = false;
    bool toolsUserRuns = false;
    bool toolsHaveCapabilities = false;  // they have told what they can do
};
extern VMAutomationServer vmAutomation;

// ---- Connections (connection.cc) -------------------------------------------------------------

const std::vector<VMAutomationConnectionPtr>& VMAutomation_GetConnections();  // newest first
// Takes the descriptor over. Null when there are too many connections, or it can't be used. The
// connection is served once it is added, and told to listen.
VMAutomationConnectionPtr VMAutomationNewConnection(int fd, bool privileged, bool isSSL);
void VMAutomationAddConnection(const VMAutomationConnectionPtr& connection);
void VMAutomationListenForNextMessage(const VMAutomationConnectionPtr& connection);
// Receives what is missing of a request whose first bytes have come, at most `message.size()`.
void VMAutomation_ReceiveRest(const VMAutomationConnectionPtr& connection);

enum class VMAutomationEnd : int {
    Closed = 1,  // by the client, or for an error
    PowerOff = 2,
    HandedOver = 3,  // another process of the machine takes the clients over
};
void VMAutomationCloseConnection(VMAutomationConnectionPtr connection, VMAutomationEnd end);
// Queues a message. A client that leaves too much unread is closed.
void VMAutomation_Send(const VMAutomationConnectionPtr& connection, std::vector<uint8_t> message);

// ---- Intake (intake.cc) ----------------------------------------------------------------------

// The machine runs, and nothing holds it up.
bool VMAutomationIsVMReady();
bool VMAutomation_QEVIsShuttingDown();  // perhaps only for a restart

enum class VMAutomationOrigin { Socket, Queue };
void VMAutomationProcessMessage(const VMAutomationConnectionPtr& connection,
                                std::vector<uint8_t> message, Descriptor passedFd,
                                VMAutomationOrigin origin);
void VMAutomationQueueCommand(VMAutomationPostponed postponed);
void VMAutomationProcessQueuedCommands();
void VMAutomation_RefuseQueuedCommands();  // the machine doesn't come any more
// Takes the requests of a connection out of the queue, oldest first.
std::vector<VMAutomationPostponed> VMAutomation_TakeQueuedCommands(
    const VMAutomationConnectionPtr& connection);

// ---- Guards (commandSecurity.cc) -------------------------------------------------------------

bool VMAutomationIsCommandAllowedForConnection(const VMAutomationConnection& connection,
                                               std::span<const uint8_t> message);
// Requests with a trailer are numbered without a gap; the first may have any number.
JolError VMAutomation_AuthenticateSequenceNumber(VMAutomationConnection* connection,
                                                 std::span<const uint8_t> message);
// The clients of an encrypted machine prove with every request that they have its key.
JolError VMAutomation_AuthenticateRequest(VMAutomationConnection* connection,
                                          std::span<const uint8_t> message);
// Takes the client's login for the guest out of the request and puts it into `guestCredential`.
JolError VMAutomationGetUserCredentialForGuest(VMAutomationCommand* command);
// False for clients of an encrypted machine that haven't proved it yet.
bool VMAutomation_MayHearEvents(const VMAutomationConnection& connection);

// ---- Commands (commandRecord.cc) -------------------------------------------------------------

// Null when the client has too many already.
VMAutomationCommand* VMAutomationNewCommand(const VMAutomationConnectionPtr& connection,
                                            std::vector<uint8_t> message, Descriptor passedFd);
VMAutomationCommand* VMAutomationFindCommand(uint64_t id);  // null once it is answered
VMAutomationCommand* VMAutomation_FindCommand(
    const std::function<bool(const VMAutomationCommand&)>& isIt);  // the newest, or null
// For a request of the module "GuestOps", which gets the answer. Null when there are too many.
VMAutomationCommand* VMAutomation_NewZoradCommand(const ZoradRequest& request,
                                                  std::vector<uint8_t> message);
void VMAutomation_AnswerZorad(const VMAutomationCommand& command, JolError error,
                              std::span<const uint8_t> body);  // guestOps.cc
// The tools can't report the end of programs any more: those that the service has started, or the
// process of the user.
void VMAutomation_DiscardPrograms(JolError error, bool ofUser);
// The newest that took this handle of a lasting operation, or with null the newest with this number
// that has none; null when there is none.
VMAutomationCommand* VMAutomation_FindCommandByProgress(JolCommand number, const void* handle);
// Answers the command, which is gone then.
void VMAutomation_SendResponse(VMAutomationCommand* command, JolError error,
                               std::span<const uint8_t> body = {}, uint32_t responseFlags = 0);
// Answers a request that has no record.
void VMAutomation_Refuse(const VMAutomationConnectionPtr& connection,
                         const JolRequestHeader& request, JolError error);
// Ends the commands that can't be completed any more: those of a connection that ends, or with null
// all that a power-off ends.
void VMAutomationDiscardActiveCommands(const VMAutomationConnectionPtr& connection,
                                       VMAutomationEnd end);
// Answers the commands with this number; `softOnly`: of those that the guest's tools carry out.
void VMAutomationReportPowerStateChange(JolCommand number, bool softOnly, JolError error);

// The id as client data of completions, and back.
inline void* VMAutomation_ToData(uint64_t id) { return reinterpret_cast<void*>(id); }
inline uint64_t VMAutomation_FromData(const void* data) { return reinterpret_cast<uint64_t>(data); }

// ---- Handlers (dispatch.cc) ------------------------------------------------------------------

// JOL_OK when the request is answered or will be. Any other error is the dispatcher's answer. The
// body has the command's fixed part.
using VMAutomationHandlerFn = JolError (*)(VMAutomationCommand* command, JolCursor* body);
// With `reply`, also for JOL_OK, unless the handler has passed the request on to the guest.
enum class VMAutomationAnswer { ByHandler, ByDispatcher };
enum class VMAutomationNeeds { Machine, Nothing };  // a running one; clients can ask at any time
struct VMAutomationHandler {
    int32_t command;
    size_t fixedSize;  // of the header and the fields that every request has
    VMAutomationHandlerFn handler;
    VMAutomationAnswer answer = VMAutomationAnswer::ByHandler;
    VMAutomationNeeds needs = VMAutomationNeeds::Machine;
};
// Each family of commands has its rows in its own source.
using VMAutomationHandlers = std::span<const VMAutomationHandler>;
extern const VMAutomationHandlers vmAutomationPowerHandlers;
extern const VMAutomationHandlers vmAutomationHotPlugHandlers;
extern const VMAutomationHandlers vmAutomationVariableHandlers;
extern const VMAutomationHandlers vmAutomationStateHandlers;
extern const VMAutomationHandlers vmAutomationSessionHandlers;
extern const VMAutomationHandlers vmAutomationSnapshotHandlers;
extern const VMAutomationHandlers vmAutomationGuestHandlers;
extern const VMAutomationHandlers vmAutomationWaitHandlers;
extern const VMAutomationHandlers vmAutomationConsoleHandlers;
extern const VMAutomationHandlers vmAutomationToolsHandlers;
extern const VMAutomationHandlers vmAutomationSharedFolderHandlers;
extern const VMAutomationHandlers vmAutomationNicHandlers;

void VMAutomation_Dispatch(VMAutomationCommand* command);

// Lets go of the keys and buttons that clients hold down (consoleCommands.cc).
void VMAutomation_ReleaseInput();

// ---- Events (events.cc) ----------------------------------------------------------------------

// Calls `work` on the main thread, from the poll loop. Any thread.
void VMAutomation_QueueOnMainThread(std::function<void()> work);
// Sends properties when user interfaces come and go, for the life of the process.
void VMAutomation_WatchConnections();
void VMAutomation_UnwatchConnections();
void VMAutomationSendPausedEvent(bool paused);
// The configuration and the list of snapshots, to one client or, with null, to all.
void VMAutomationSendSnapshotUpdateEvent(const VMAutomationConnectionPtr& connection);

// Events for the client of a request. Sending can end the command.
void VMAutomation_SendProgressMessage(const VMAutomationCommand& command, uint64_t workToDo,
                                      uint64_t workDone);
enum class VMAutomationStage : uint32_t {
    Consolidating = 10,       // the snapshots are deleted, their disks remain
    SavingInBackground = 32,  // the machine runs again, its memory is being saved
};
void VMAutomation_SendStageEvent(const VMAutomationCommand& command, VMAutomationStage stage);

// ---- The machine's state (stateRequests.cc) --------------------------------------------------

// Publish the module "VMAutomation": all of it at the power-on, then what changes.
void VMAutomationPublishStaticState();
void VMAutomationPublishState();
void VMAutomationClearCachedState();  // the machine has gone
void VMAutomation_AddMemoryProperties(JolPropertyList* properties);
// The configuration without passwords and keys, and the list of snapshots, as texts of their files.
// False, with nothing added, when one can't be read.
bool VMAutomation_AddSnapshotDictBuffersToPropList(JolPropertyList* properties);

// ---- Variables (variableRequests.cc) ---------------------------------------------------------

// The kinds of variables that clients read and write.
enum VMAutomationVariable : int32_t {
    JOL_VARIABLE_GUEST = 1,   // kept for the guest: "guestinfo.NAME"
    JOL_VARIABLE_CONFIG = 2,  // of the machine's configuration
    JOL_VARIABLE_GUEST_ENVIRONMENT = 3,
    JOL_VARIABLE_GUEST_REGISTRY = 4,
};
inline constexpr size_t kReadVariableSize = 63;
inline constexpr size_t kWriteVariableSize = 67;

// ---- Hot plug (hotPlugRequests.cc) -----------------------------------------------------------

// The connection ends: rolls back the batch that it has begun, if any.
void VMAutomation_AbortHotPlugBatch(const VMAutomationConnectionPtr& connection);
