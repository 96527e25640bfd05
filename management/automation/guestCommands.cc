// Requests that the guest's tools carry out: programs, files and the registry of the guest. The
// process passes them on as they are, behind a line of text, and shapes the tools' answer into the
// one that the client expects.
//
//     to the guest    Jol_1_Relayed_Command "ID"  NUL  the request, with its login
//     its answer      ERROR ADDITIONAL-ERROR PAYLOAD
//     from the guest  Run_Program_Done ID ERROR ADDITIONAL-ERROR EXIT-CODE PID
//
// A request for the user at the guest's screen takes two messages: the tools' service checks the
// login first, and then the user's own process gets the request. The request stays as the client
// has sent it; each message is made of it afresh.
#include "management/automation/guestCommands.h"

#include <strings.h>

#include <algorithm>
#include <charconv>
#include <deque>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/log/guestLog.h"
#include "lib/mirraneMsg/jolCredential.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/random.h"
#include "lib/poll/poll.h"
#include "lib/string/str.h"
#include "qev/calls/guestRpc.h"

namespace {

constexpr char kService[] = "toolbox";
constexpr char kUser[] = "toolbox-dnd";
constexpr size_t kRunProgramSize = 63;

uint32_t requestCount = 0;          // begins anywhere, so that ids of earlier processes don't match
std::deque<uint64_t> heldCommands;  // until the checkpoint that has cut them off is over

int64_t NowUs() { return static_cast<int64_t>(Hostinfo_MonotonicTimeNS() / 1'000); }

bool NeedsUser(const VMAutomationCommand& command) {
    return (command.request.flags & JOL_REQUEST_NEEDS_USER) != 0;
}
bool IsProgram(const VMAutomationCommand& command) {
    return command.request.command == JOL_COMMAND_RUN_PROGRAM ||
           command.request.command == JOL_COMMAND_RUN_SCRIPT_IN_GUEST;
}
bool ReturnsAtOnce(const VMAutomationCommand& command) {
    constexpr uint32_t kReturnImmediately = 0x1;
    return (command.guest.options & kReturnImmediately) != 0;
}

// ---- Messages to the guest ---------------------------------------------------------------------

// Which command the guest gets, and with whose login.
struct Disguise {
    int32_t command;
    uint32_t credentialType;
    SecretBytes credential;
};

// The user's process trusts the service's check of the password, and gets the name alone.
JolError VMAutomationRemovePassword(uint32_t type, const SecretBytes& credential,
                                    SecretBytes* nameOnly) {
    constexpr uint32_t kNameAndPassword = 1;
    constexpr size_t kLengths = 8;
    SecretText name;
    SecretText password;
    if (type != kNameAndPassword || credential.size() <= kLengths ||
        !JolMsg_DecodeNamePassword(
            Secret_AsText(
                std::span(credential).subspan(kLengths, credential.size() - kLengths - 1)),
            &name, &password)) {
        Log("Unable to deobfuscate the guest username and password.\n");
        return JOL_E_FAIL;
    }
    const SecretText text = JolMsg_EncodeNamePassword(name, "");
    const auto length = static_cast<uint32_t>(name.size());
    nameOnly->assign(kLengths, 0);
    memcpy(nameOnly->data(), &length, sizeof length);
    nameOnly->insert(nameOnly->end(), text.c_str(), text.c_str() + text.size() + 1);
    return JOL_OK;
}

SecretText MakeRelayedMessage(const VMAutomationCommand& command, const Disguise& disguise) {
    const JolHeader& received = command.request.common;
    JolRequestHeader header = command.request;
    header.command = disguise.command;
    header.credentialType = disguise.credentialType;
    header.common.credentialLength = static_cast<uint32_t>(disguise.credential.size());
    header.common.totalLength =
        received.headerLength + received.bodyLength + header.common.credentialLength;
    SecretText message("Jol_1_Relayed_Command \"" + command.guest.id + '"');
    message.push_back('\0');
    message.append({reinterpret_cast<const char*>(&header), sizeof header});
    message.append(Secret_AsText(
        std::span(command.message).subspan(received.headerLength, received.bodyLength)));
    message.append(Secret_AsText(disguise.credential));
    return message;
}

JolError Disguised(VMAutomationCommand* command, std::string* application, Disguise* disguise) {
    constexpr uint32_t kCheckedUser = 8;
    *application = kService;
    *disguise = {command->request.command, command->request.credentialType,
                 command->guestCredential};
    if (disguise->command == JOL_COMMAND_WAIT_FOR_TOOLS) {
        disguise->command = JOL_COMMAND_GET_TOOLS_STATE;
    }
    if (!NeedsUser(*command)) {
        return JOL_OK;
    }
    if (!vmAutomation.toolsUserRuns) {
        return JOL_E_INTERACTIVE_SESSION_NOT_PRESENT;
    }
    if (!command->guest.userIsChecked) {
        disguise->command = JOL_COMMAND_CHECK_USER_ACCOUNT;
        return JOL_OK;
    }
    *application = kUser;
    disguise->credentialType = kCheckedUser;
    return VMAutomationRemovePassword(command->request.credentialType, command->guestCredential,
                                      &disguise->credential);
}

void OnAnswer(void* data, const GuestRpcAnswer& answer);

JolError Send(VMAutomationCommand* command, const std::string& application,
              std::string_view message, uint64_t timeoutUs) {
    command->guest.message = GuestRpc_SendTCLOMsg(application, message, timeoutUs, OnAnswer,
                                                  VMAutomation_ToData(command->id));
    return command->guest.message != 0 ? JOL_OK : JOL_E_TOOLS_NOT_RUNNING;
}

JolError Relay(VMAutomationCommand* command) {
    if (VMAutomation_QEVIsShuttingDown()) {
        return JOL_E_VM_NOT_RUNNING;
    }
    std::string application;
    Disguise disguise;
    uint32_t random;
    if (const JolError error = Disguised(command, &application, &disguise); error != JOL_OK) {
        return error;
    }
    if (!Random_Crypto(sizeof random, &random)) {
        return JOL_E_FAIL;
    }
    if (requestCount == 0) {
        requestCount = static_cast<uint32_t>(Random_ParkMillerNext(static_cast<int32_t>(NowUs())));
    }
    command->guest.id = Str_AsprintfOrPanic(
        "%lx", static_cast<unsigned long>(uint64_t{++requestCount} << 32 | random));
    command->guest.startUs = NowUs();
    return Send(command, application, MakeRelayedMessage(*command, disguise),
                static_cast<uint64_t>(command->guest.timeoutUs));
}

// ---- Failed deliveries -------------------------------------------------------------------------

enum class Failure { Answer, SendAgain, Hold };

Failure VMAutomationTranslateGuestRpcError(const VMAutomationCommand& command,
                                           const GuestRpcAnswer& answer, JolError* error) {
    *error = JOL_E_OBJECT_IS_BUSY;
    if (answer.status == GUESTRPC_TIMED_OUT) {
        *error = NeedsUser(command) && command.guest.userIsChecked
                     ? JOL_E_INTERACTIVE_SESSION_NOT_PRESENT
                     : JOL_E_TOOLS_NOT_RUNNING;
    } else if (answer.status == GUESTRPC_ERROR) {
        Log("Tools failed to recognize guest command op code=%d.\n", command.request.command);
        *error = JOL_E_UNRECOGNIZED_COMMAND_IN_GUEST;
    } else if ((answer.flags & GUESTRPC_POWER_OFF) != 0) {
        Log("A guest cmd is not sent and VM is powering off; giving up, op=%d.\n",
            command.request.command);
        *error = JOL_E_VM_NOT_RUNNING;
    } else if ((answer.flags & GUESTRPC_CHECKPOINT) != 0) {
        return Failure::Hold;
    } else if ((answer.flags & GUESTRPC_CHANNEL_CLOSED) != 0) {
        Log("A guest cmd cannot be sent because the connection to the guest was closed; giving up, "
            "op=%d.\n",
            command.request.command);
        *error = JOL_E_TOOLS_NOT_RUNNING;
    } else if ((answer.flags & GUESTRPC_NOT_SENT) != 0) {
        return Failure::SendAgain;
    } else {
        *error = JOL_E_UNRECOGNIZED_COMMAND_IN_GUEST;
    }
    return Failure::Answer;
}

// A request that the guest has been given isn't given to it twice, except where a checkpoint has
// forgotten it.
JolError Resend(VMAutomationCommand* command) {
    const int32_t most = ConfigDB_GetInt32(5, "vmAutomation.maxGuestRpcRetries");
    if (command->guest.id.empty() || command->guest.resends >= most) {
        Log("A guest command is not sent, because max number of retries reached, giving up, "
            "op=%d.\n",
            command->request.command);
        return JOL_E_OBJECT_IS_BUSY;
    }
    command->guest.resends++;
    return Relay(command);
}

// ---- Answers -----------------------------------------------------------------------------------

using Bytes = std::vector<uint8_t>;

void AppendText(Bytes* body, std::string_view text) {
    body->insert(body->end(), text.begin(), text.end());
    body->push_back(0);
}

// Takes a number and the blanks around it from the front.
template <typename T>
bool TakeNumber(std::string_view* text, T* number) {
    text->remove_prefix(std::min(text->find_first_not_of(' '), text->size()));
    const auto [end, error] = std::from_chars(text->data(), text->data() + text->size(), *number);
    if (error != std::errc()) {
        return false;
    }
    text->remove_prefix(static_cast<size_t>(end - text->data()));
    text->remove_prefix(std::min(text->find_first_not_of(' '), text->size()));
    return true;
}

struct Answer {
    int64_t error = 0;
    int32_t additionalError = 0;
    std::string_view payload;
};
bool ParseAnswer(std::string_view text, Answer* answer) {
    answer->payload = text;
    return TakeNumber(&answer->payload, &answer->error) &&
           TakeNumber(&answer->payload, &answer->additionalError);
}

// What the tools answer, besides an error.
enum class Payload { None, Text, Variable, Registry, Truth, Properties, Binary, Zero, Screen };

Payload PayloadOf(const VMAutomationCommand& command) {
    switch (command.request.command) {
        case JOL_COMMAND_READ_REGISTRY:
            return Payload::Registry;
        case JOL_COMMAND_READ_VARIABLE:
            return Payload::Variable;
        case JOL_COMMAND_GET_TOOLS_STATE:
            return Payload::Properties;
        case QEVI_HGFS_SEND_PACKET_COMMAND:
            return Payload::Binary;
        case JOL_COMMAND_CAPTURE_SCREEN:
            return Payload::Screen;
        case 74:
        case 75:
        case 79:
        case 94:
        case JOL_COMMAND_ACQUIRE_CREDENTIALS:
            return Payload::Text;
        case 19:
        case 22:
        case 70:
            return Payload::Truth;
        case 45:
        case 100:
            return Payload::Zero;
        default:
            break;
    }
    const uint8_t flags = command.request.common.flags;
    return (flags & JOL_MSG_TEXT_ANSWER) != 0         ? Payload::Text
           : (flags & JOL_MSG_TRUTH_ANSWER) != 0      ? Payload::Truth
           : (flags & JOL_MSG_PROPERTIES_ANSWER) != 0 ? Payload::Properties
           : (flags & JOL_MSG_BINARY_ANSWER) != 0     ? Payload::Binary
                                                      : Payload::None;
}

JolError ShapeReply(const VMAutomationCommand& command, std::string_view payload, Bytes* body) {
    constexpr int32_t kText = 2;
    int32_t number = 0;
    switch (PayloadOf(command)) {
        case Payload::Text:
            AppendText(body, payload);
            return JOL_OK;
        case Payload::Variable:
            JolMsg_Append<int32_t>(body, kText);
            JolMsg_Append<int32_t>(body, 0);
            JolMsg_Append<int32_t>(body, static_cast<int32_t>(payload.size() + 1));
            AppendText(body, payload);
            return JOL_OK;
        case Payload::Registry:
            if (command.guest.options == kText) {
                AppendText(body, payload);
                return JOL_OK;
            }
            if (!TakeNumber(&payload, &number)) {
                return JOL_E_INVALID_ARG;
            }
            JolMsg_Append<int32_t>(body, number);
            return JOL_OK;
        case Payload::Truth:
            if (!TakeNumber(&payload, &number)) {
                return JOL_E_INVALID_ARG;
            }
            body->push_back(number != 0);
            return JOL_OK;
        case Payload::Properties:
            return VMAutomationBuildToolsPropertyReply(payload, body);
        case Payload::Binary:
            if (!payload.starts_with('#')) {
                return JOL_E_INVALID_ARG;
            }
            body->assign(payload.begin() + 1, payload.end());
            return body->empty() ? JOL_E_FAIL : JOL_OK;
        case Payload::Zero:
            JolMsg_Append<int32_t>(body, 0);
            return JOL_OK;
        default:
            return JOL_OK;
    }
}

struct ProgramEnd {
    int32_t exitCode = 0;
    int64_t seconds = 0;
    int64_t pid = -1;
};
void AnswerProgram(VMAutomationCommand* command, JolError error, const ProgramEnd& end) {
    constexpr uint32_t kFromGuest = 0x02;
    Bytes body;
    JolMsg_Append<int32_t>(&body, end.exitCode);
    JolMsg_Append<int64_t>(&body, end.seconds);
    JolMsg_Append<int64_t>(&body, end.pid);
    JolMsg_Append<int64_t>(&body, 0);
    VMAutomation_SendResponse(command, error, body, kFromGuest);
}

// The program runs. Who doesn't want to wait for its end is answered now.
void HaveProgram(VMAutomationCommand* command, std::string_view payload) {
    ProgramEnd program;
    if (!ReturnsAtOnce(*command)) {
        command->guest.programRuns = true;
    } else if (payload.empty()) {
        VMAutomation_SendResponse(command, JOL_OK);
    } else if (!TakeNumber(&payload, &program.pid)) {
        VMAutomation_SendResponse(command, JOL_E_INVALID_ARG);
    } else {
        AnswerProgram(command, JOL_OK, program);
    }
}

void HaveFailure(VMAutomationCommand* command, const GuestRpcAnswer& answer) {
    JolError error;
    const Failure failure = VMAutomationTranslateGuestRpcError(*command, answer, &error);
    if (failure == Failure::Hold) {
        heldCommands.push_back(command->id);
        return;
    }
    if (failure == Failure::SendAgain) {
        error = Resend(command);
        if (error == JOL_OK) {
            return;
        }
    }
    // Tools that don't know relayed commands do run.
    Bytes body;
    if (error == JOL_E_UNRECOGNIZED_COMMAND_IN_GUEST &&
        command->request.command == JOL_COMMAND_GET_TOOLS_STATE) {
        error = VMAutomationBuildToolsPropertyReply({}, &body);
    }
    if (command->request.command == JOL_COMMAND_WAIT_FOR_TOOLS &&
        error == JOL_E_TOOLS_NOT_RUNNING) {
        error = JOL_E_TIMEOUT_WAITING_FOR_TOOLS;
    }
    VMAutomation_SendResponse(command, error, body);
}

void OnAnswer(void* data, const GuestRpcAnswer& reply) {
    VMAutomationCommand* const command = VMAutomationFindCommand(VMAutomation_FromData(data));
    if (command == nullptr) {
        Jol_Debug("VMAutomation. Ignoring a stale command\n");
        return;
    }
    command->guest.message = 0;
    if (!reply.Succeeded()) {
        return HaveFailure(command, reply);
    }
    Answer answer;
    if (!ParseAnswer(reply.text, &answer)) {
        Log("VMAutomation: Invalid string received over Guest RPC in OnBackdoorCallReturns.\n");
        return VMAutomation_SendResponse(command, JOL_E_INVALID_ARG);
    }
    command->additionalError = static_cast<uint32_t>(answer.additionalError);
    if (answer.error != 0) {
        return VMAutomation_SendResponse(command, static_cast<JolError>(answer.error));
    }
    if (NeedsUser(*command) && !command->guest.userIsChecked) {
        command->guest.userIsChecked = true;
        if (const JolError error = Relay(command); error != JOL_OK) {
            VMAutomation_SendResponse(command, error);
        }
        return;
    }
    if (IsProgram(*command)) {
        return HaveProgram(command, answer.payload);
    }
    if (command->request.command == JOL_COMMAND_WAIT_FOR_TOOLS) {
        return VMAutomation_AwaitCapabilities(command);
    }
    if (PayloadOf(*command) == Payload::Screen) {
        return VMAutomation_CaptureScreen(command);
    }
    Bytes body;
    const JolError error = ShapeReply(*command, answer.payload, &body);
    VMAutomation_SendResponse(command, error, error == JOL_OK ? body : Bytes());
}

// ---- The end of a program ----------------------------------------------------------------------

void HaveProgramEnd(const std::string& arguments) {
    std::string_view text = arguments;
    const std::string id(text.substr(0, text.find(' ')));
    text.remove_prefix(id.size());
    VMAutomationCommand* const command =
        VMAutomation_FindCommand([&](const VMAutomationCommand& known) {
            return strcasecmp(known.guest.id.c_str(), id.c_str()) == 0;
        });
    if (command == nullptr) {
        return;
    }
    if (!IsProgram(*command) || !command->guest.programRuns) {
        GUEST_LOG("%s: ID matched invalid command, ignoring.\n", "VMAutomationRunProgramDone");
        return;
    }
    Answer answer;
    ProgramEnd end;
    if (!ParseAnswer(text, &answer)) {
        return AnswerProgram(command, JOL_E_INVALID_ARG, end);
    }
    if (TakeNumber(&answer.payload, &end.exitCode)) {
        TakeNumber(&answer.payload, &end.pid);
    }
    if (answer.error == 0) {
        end.seconds = (NowUs() - command->guest.startUs) / 1'000'000;
    }
    command->additionalError = static_cast<uint32_t>(answer.additionalError);
    AnswerProgram(command, static_cast<JolError>(answer.error), end);
}

bool VMAutomationRunProgramDone(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                                std::string* reply) {
    constexpr size_t kMaxId = 31;
    *reply = "OK";
    const size_t length = arguments.substr(0, arguments.find('\0')).find(' ');
    if (length == 0 || length > kMaxId) {
        GUEST_LOG("%s: Invalid command ID received over Guest RPC (length=%zd).\n", __func__,
                  static_cast<ssize_t>(length));
    } else {
        VMAutomation_QueueOnMainThread([text = std::string(arguments)] { HaveProgramEnd(text); });
    }
    return true;
}

// ---- Requests ----------------------------------------------------------------------------------

JolError WithLogin(VMAutomationCommand* command) {
    const JolError error = VMAutomationGetUserCredentialForGuest(command);
    return error == JOL_OK ? VMAutomation_ForwardCommandToGuest(command) : error;
}

JolError Forward(VMAutomationCommand* command, JolCursor*) { return WithLogin(command); }

JolError RunProgram(VMAutomationCommand* command, JolCursor* body) {
    command->guest.options = JolMsg_Read<uint32_t>(body);
    return WithLogin(command);
}

JolError ReadRegistry(VMAutomationCommand* command, JolCursor* body) {
    JolMsg_Read<uint32_t>(body);
    command->guest.options = JolMsg_Read<uint32_t>(body);  // the type of the value
    return WithLogin(command);
}

JolError AskForTools(VMAutomationCommand* command, int32_t timeoutS) {
    constexpr int32_t kMost = 2'147;
    if (timeoutS > kMost) {
        Log("%s: Invalid timeout value %d specified.Using max value %d seconds instead.\n",
            "VMAutomation_GetToolsProperties", timeoutS, kMost);
        timeoutS = kMost;
    }
    command->guest.timeoutUs = int64_t{1'000'000} * timeoutS;
    return Relay(command);
}

JolError WaitForTools(VMAutomationCommand* command, JolCursor* body) {
    return AskForTools(command, std::max(JolMsg_Read<int32_t>(body), 0));
}

JolError GetToolsState(VMAutomationCommand* command, JolCursor*) {
    constexpr int32_t kDefault = 180;
    const int32_t timeoutS = ConfigDB_GetInt32(kDefault, "vmAutomation.toolsTimeout");
    return AskForTools(command, timeoutS < 0 ? kDefault : timeoutS);
}

// For tests of clients: a command that no tools know.
JolError SendUnrecognizedCommand(VMAutomationCommand* command, JolCursor*) {
    if (VMAutomation_QEVIsShuttingDown()) {
        return JOL_E_VM_NOT_RUNNING;
    }
    return Send(command, kService, "Jol_1_Unrecognized_Command \"0\" \"\"",
                VMAutomation_GetRPCTimeoutInUSecs());
}

constexpr VMAutomationHandler kHandlers[] = {
    {JOL_COMMAND_RUN_PROGRAM, kRunProgramSize, RunProgram},
    {JOL_COMMAND_RUN_SCRIPT_IN_GUEST, kJolHeaderSize + 4, RunProgram},
    {JOL_COMMAND_READ_REGISTRY, kRunProgramSize, ReadRegistry},
    {JOL_COMMAND_WAIT_FOR_TOOLS, kJolHeaderSize + 4, WaitForTools},
    {JOL_COMMAND_GET_TOOLS_STATE, kJolHeaderSize, GetToolsState},
    {JOL_COMMAND_CHECK_USER_ACCOUNT, kJolHeaderSize, Forward},
    {QEVI_HGFS_SEND_PACKET_COMMAND, kJolHeaderSize, Forward},
    {JOL_COMMAND_LOGOUT_IN_GUEST, kJolHeaderSize, Forward},
    {JOL_COMMAND_RELAY, kJolHeaderSize, SendUnrecognizedCommand},
};

}  // namespace

const VMAutomationHandlers vmAutomationGuestHandlers = kHandlers;

JolError VMAutomation_ForwardCommandToGuest(VMAutomationCommand* command) {
    command->guest.timeoutUs = static_cast<int64_t>(VMAutomation_GetRPCTimeoutInUSecs());
    return Relay(command);
}

JolError VMAutomation_ForwardWithLogin(VMAutomationCommand* command) { return WithLogin(command); }

JolError VMAutomation_MountHGFSInGuest(VMAutomationCommand* command) {
    if (VMAutomation_QEVIsShuttingDown()) {
        return JOL_E_VM_NOT_RUNNING;
    }
    return Send(command, kService, "Jol_1_Mount_Volumes \"3\" \"x\" \"vmhgfs\" \"0\" #",
                VMAutomation_GetRPCTimeoutInUSecs());
}

void VMAutomationResendQueuedCommands() {
    for (const uint64_t id : std::exchange(heldCommands, {})) {
        VMAutomationCommand* const command = VMAutomationFindCommand(id);
        if (command == nullptr) {
            continue;
        }
        if (const JolError error = Resend(command); error != JOL_OK) {
            VMAutomation_SendResponse(command, error);
        }
    }
}

void VMAutomation_RegisterGuestCommands() {
    GuestRpc_RegisterCommand(GUESTRPC_RUN_PROGRAM_DONE, "toolsRunProgramDone", "Run_Program_Done",
                             VMAutomationRunProgramDone, nullptr);
}
