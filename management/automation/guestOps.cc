// The module "GuestOps": a management client works inside the guest, as the user whose login it
// gives. Each operation becomes a request of an automation client, which the guest's tools carry
// out; the bodies are theirs to read.
//
// The first argument of nearly all is a property list with the login:
//
//     4526  kind: 1 name and password, 2 session ticket, 3 SSPI token, 4 SAML token
//     4527, 4528  name and password        4533  ticket        4531  SSPI token
//     4535, 4536  SAML token and its user's name
//     4534  the operation is for the process of the user at the guest's screen
#include <algorithm>
#include <cstring>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/hwversion/guestOS.h"
#include "lib/log/log.h"
#include "lib/mirraneMsg/jolCredential.h"
#include "lib/misc/encoding/base64.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/unicode/unicode.h"
#include "management/automation/guestCommands.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/device/device.h"
#include "zorad/modules/GuestOps.h"

namespace {

using Text = std::optional<std::string>;
using Blob = std::vector<uint8_t>;

enum LoginProperty : int32_t {
    LOGIN_KIND = 4526,
    LOGIN_NAME = 4527,
    LOGIN_PASSWORD = 4528,
    LOGIN_SSPI_TOKEN = 4531,
    LOGIN_TICKET = 4533,
    LOGIN_NEEDS_USER = 4534,
    LOGIN_SAML_TOKEN = 4535,
    LOGIN_SAML_NAME = 4536,
};

// ---- The login ---------------------------------------------------------------------------------

struct Login {
    uint32_t type;
    SecretBytes area;  // as the guest's tools read it
};

void AppendNumber(SecretBytes* area, size_t number) {
    const auto value = static_cast<uint32_t>(number);
    const auto* const bytes = reinterpret_cast<const uint8_t*>(&value);
    area->insert(area->end(), bytes, bytes + sizeof value);
}

void AppendText(SecretBytes* area, std::string_view text) {
    area->insert(area->end(), text.begin(), text.end());
    area->push_back(0);
}

const JolPropertyValue* FindText(const JolPropertyList& list, int32_t id) {
    const JolPropertyValue* value = nullptr;
    return JolPropertyList_Find(list, id, JOL_PROPERTY_STRING, 0, &value) == JOL_OK ? value
                                                                                    : nullptr;
}
std::string_view TextOf(const JolPropertyValue* value) {
    return value == nullptr || value->bytes.empty()
               ? std::string_view()
               : Secret_AsText(std::span(value->bytes).first(value->bytes.size() - 1));
}

JolError GuestOpsCredentialForGuest(const JolPropertyList& list, Login* login) {
    struct Kind {
        uint32_t type;
        int32_t first;
        int32_t second;  // 0: there is one text only
        const char* missing;
    };
    constexpr Kind kKinds[] = {
        {1, LOGIN_NAME, LOGIN_PASSWORD, "userName acquisition error\n"},
        {9, LOGIN_TICKET, 0, "Session ticket acquisition error\n"},
        {10, LOGIN_SSPI_TOKEN, 0, "SSPI token acquisition error\n"},
        {11, LOGIN_SAML_TOKEN, LOGIN_SAML_NAME, "SAML token acquisition error\n"}};
    const auto refuse = [](const char* text) {
        return Jol_ReportError(JOL_E_INVALID_ARG, "GuestOpsCredentialForGuest", __LINE__, __FILE__,
                               "%s", text);
    };
    int32_t number = 0;
    if (!ConfigDB_GetBool(true, "guest.commands.enabled")) {
        return JOL_E_GUEST_OPERATIONS_PROHIBITED;
    }
    if (JolPropertyList_GetInteger(list, LOGIN_KIND, 0, &number) != JOL_OK) {
        return refuse("authorization type acquisition error\n");
    }
    if (number < 1 || number > static_cast<int32_t>(std::size(kKinds))) {
        Log("Unsupported authorization type %d\n", number);
        return JOL_E_LOGIN_TYPE_NOT_SUPPORTED;
    }
    const Kind& kind = kKinds[number - 1];
    const JolPropertyValue* const first = FindText(list, kind.first);
    const JolPropertyValue* const second = FindText(list, kind.second);
    if (first == nullptr) {
        return refuse(kind.missing);
    }
    if (kind.second == LOGIN_PASSWORD && second == nullptr) {
        return refuse("password acquisition error\n");
    }
    login->type = kind.type;
    AppendNumber(&login->area, TextOf(first).size());
    if (kind.second == 0) {
        AppendText(&login->area, TextOf(first));
    } else {
        AppendNumber(&login->area, TextOf(second).size());
        AppendText(&login->area, JolMsg_EncodeNamePassword(TextOf(first), TextOf(second)));
    }
    return JOL_OK;
}

// ---- An operation on its way to the guest ------------------------------------------------------

enum class Routing : uint32_t { Plain = 0, ThroughZorad = 0x100 };

// Collects the body. The first check that fails is the client's answer.
class Operation {
  public:
    Operation(const ZoradRequest& request, const Blob& properties, int32_t command,
              uint8_t answer = 0, Routing routing = Routing::Plain)
        : request_(request),
          command_(command),
          answer_(answer),
          flags_(static_cast<uint32_t>(routing)) {
        Check(JolPropertyList_Deserialize(&properties_, properties));
        bool needsUser = false;
        JolPropertyList_GetBool(properties_, LOGIN_NEEDS_USER, 0, &needsUser);
        flags_ |= needsUser ? uint32_t{JOL_REQUEST_NEEDS_USER} : 0;
    }

    const JolPropertyList& Properties() const { return properties_; }

    Operation& Check(JolError error) {
        error_ = error_ == JOL_OK ? error : error_;
        return *this;
    }
    Operation& Require(bool ok) { return Check(ok ? JOL_OK : JOL_E_INVALID_ARG); }
    // The text is there, and is UTF-8.
    Operation& Require(const Text& text) { return Require(text.has_value()).Allow(text); }
    Operation& Allow(const Text& text) {
        return Check(!text || Unicode_IsValidUTF8String(*text) ? JOL_OK
                                                               : JOL_E_INVALID_UTF8_STRING);
    }

    template <typename T>
    Operation& Put(std::type_identity_t<T> value) {
        JolMsg_Append<T>(&body_, value);
        return *this;
    }
    Operation& Number(size_t value) { return Put<uint32_t>(static_cast<uint32_t>(value)); }
    Operation& Flag(bool value) { return Put<uint8_t>(value); }
    Operation& Length(const Text& text) { return Number(text ? text->size() : 0); }
    Operation& Size(const Text& text) { return Number(text ? text->size() + 1 : 0); }
    Operation& Add(const Text& text) {  // an absent one is empty
        if (text) {
            body_.insert(body_.end(), text->begin(), text->end());
        }
        body_.push_back(0);
        return *this;
    }
    Operation& AddIfThere(const Text& text) { return text ? Add(text) : *this; }
    Operation& Add(const Blob& blob) {
        body_.insert(body_.end(), blob.begin(), blob.end());
        return *this;
    }

    void Send() {
        Login login = {};
        Check(GuestOpsCredentialForGuest(properties_, &login));
        SendAs(std::move(login));
    }
    void SendAs(Login login) {
        std::vector<uint8_t> message = JolMsg_NewRequest(
            static_cast<JolCommand>(command_), static_cast<uint64_t>(command_), flags_, body_);
        Check(message.empty() ? JOL_E_ARGUMENT_TOO_BIG : JOL_OK);
        if (message.empty()) {
            message = JolMsg_NewRequest(static_cast<JolCommand>(command_), 0, 0, {});
        }
        message[offsetof(JolHeader, flags)] |= JOL_MSG_GUEST_COMMAND | answer_;
        VMAutomationCommand* const command =
            VMAutomation_NewZoradCommand(request_, std::move(message));
        if (command == nullptr) {
            return Zorad_ReplyError(request_);
        }
        command->request.credentialType = login.type;
        command->guestCredential = std::move(login.area);
        const JolError error =
            error_ == JOL_OK ? VMAutomation_ForwardCommandToGuest(command) : error_;
        if (error != JOL_OK) {
            VMAutomation_SendResponse(command, error);
        }
    }

  private:
    const ZoradRequest& request_;
    const int32_t command_;
    const uint8_t answer_;
    uint32_t flags_;
    JolPropertyList properties_;
    std::vector<uint8_t> body_;
    JolError error_ = JOL_OK;
};

constexpr uint8_t kText = JOL_MSG_TEXT_ANSWER;
constexpr Routing kZorad = Routing::ThroughZorad;

// At least `count` texts, each with its NUL; nothing at all for none.
bool HoldsTexts(const Blob& blob, int32_t count) {
    const auto ends = std::ranges::count(blob, 0);
    return count >= 0 && (count == 0 ? blob.empty() : ends >= count && blob.back() == 0);
}
JolError CheckTexts(const Blob& blob, int32_t count) {
    const std::string_view text(reinterpret_cast<const char*>(blob.data()), blob.size());
    return !HoldsTexts(blob, count)          ? JOL_E_INVALID_ARG
           : Unicode_IsValidUTF8String(text) ? JOL_OK
                                             : JOL_E_INVALID_UTF8_STRING;
}

// ---- Files -------------------------------------------------------------------------------------

void DeleteFile(Device*, const ZoradRequest& request, const Blob& login, const Text& path) {
    Operation(request, login, 194, 0, kZorad).Require(path).Number(0).Length(path).Add(path).Send();
}

void DeleteDirectory(Device*, const ZoradRequest& request, const Blob& login, const Text& path,
                     bool recursive) {
    Operation(request, login, 195, 0, kZorad)
        .Require(path)
        .Number(0)
        .Length(path)
        .Number(0)
        .Flag(recursive)
        .Add(path)
        .Send();
}

template <int32_t command>
void Move(Device*, const ZoradRequest& request, const Blob& login, const Text& from, const Text& to,
          bool overwrite) {
    Operation(request, login, command, 0, kZorad)
        .Require(from)
        .Require(to)
        .Number(0)
        .Length(from)
        .Length(to)
        .Number(0)
        .Flag(overwrite)
        .Add(from)
        .Add(to)
        .Send();
}

void MakeDirectory(Device*, const ZoradRequest& request, const Blob& login, const Text& path,
                   bool makeParents) {
    Operation(request, login, 178, 0, kZorad)
        .Require(path)
        .Number(0)
        .Length(path)
        .Number(0)
        .Flag(makeParents)
        .Add(path)
        .Send();
}

// What is to change of a file, and how: the mask says which of the values count.
struct Attributes {
    uint32_t mask = 0;
    int64_t times[2] = {-1, -1};
    int32_t owners[3] = {-1, -1, -1};
    bool flags[2] = {};
};
Attributes GetAttributes(const JolPropertyList& list) {
    Attributes found;
    const auto note = [&](uint32_t bit, JolError error) {
        found.mask |= error == JOL_OK ? bit : 0;
    };
    note(0x01, JolPropertyList_GetInt64(list, 7105, 0, &found.times[0]));
    note(0x02, JolPropertyList_GetInt64(list, 7106, 0, &found.times[1]));
    note(0x08, JolPropertyList_GetBool(list, 7108, 0, &found.flags[0]));
    note(0x04, JolPropertyList_GetBool(list, 7109, 0, &found.flags[1]));
    note(0x10, JolPropertyList_GetInteger(list, 7100, 0, &found.owners[0]));
    note(0x20, JolPropertyList_GetInteger(list, 7101, 0, &found.owners[1]));
    note(0x40, JolPropertyList_GetInteger(list, 7102, 0, &found.owners[2]));
    return found;
}

void SetFileAttributes(Device*, const ZoradRequest& request, const Blob& login, const Text& path) {
    Operation operation(request, login, 183, 0, kZorad);
    const Attributes attributes = GetAttributes(operation.Properties());
    operation.Require(path).Number(attributes.mask);
    for (const int64_t value : attributes.times) {
        operation.Put<int64_t>(value);
    }
    for (const int32_t value : attributes.owners) {
        operation.Put<int32_t>(value);
    }
    operation.Flag(attributes.flags[0]).Flag(attributes.flags[1]).Length(path).Add(path).Send();
}

template <int32_t command>
void CreateTemporary(Device*, const ZoradRequest& request, const Blob& login, const Text& prefix,
                     const Text& suffix, const Text& directory) {
    Operation(request, login, command, kText, kZorad)
        .Allow(prefix)
        .Allow(suffix)
        .Allow(directory)
        .Number(0)
        .Length(prefix)
        .Length(suffix)
        .Length(directory)
        .Number(0)
        .Add(prefix)
        .Add(suffix)
        .Add(directory)
        .Send();
}

void List(Operation operation, const Text& path, const Text& pattern, int32_t index, int32_t most,
          int64_t seen) {
    operation.Require(path)
        .Allow(pattern)
        .Require(index >= 0 && most >= 0)
        .Number(0)
        .Length(path)
        .Length(pattern)
        .Put<int32_t>(index)
        .Put<int32_t>(most)
        .Put<int64_t>(seen)
        .Add(path)
        .Add(pattern)
        .Send();
}
void ListFiles(Device*, const ZoradRequest& request, const Blob& login, const Text& path,
               const Text& pattern, int32_t index, int32_t most, int64_t seen) {
    List(Operation(request, login, 177, kText), path, pattern, index, most, seen);
}
void TransferFromGuest(Device*, const ZoradRequest& request, const Blob& login, const Text& path) {
    List(Operation(request, login, 188, kText), path, std::nullopt, 0, 1, 0);
}
void TransferToGuest(Device*, const ZoradRequest& request, const Blob& login, const Text& path,
                     bool overwrite) {
    Operation operation(request, login, 189, kText);
    operation.Require(path)
        .Number(GetAttributes(operation.Properties()).mask)
        .Length(path)
        .Flag(overwrite)
        .Add(path)
        .Send();
}

// ---- Programs ----------------------------------------------------------------------------------

void StartProgram(Device*, const ZoradRequest& request, const Blob& login, const Text& program,
                  const Text& arguments, const Text& directory, int32_t variables,
                  const Blob& environment, int32_t options) {
    constexpr int32_t kDontStartMinimized = 0x2;
    Operation(request, login, 185, kText)
        .Require(program)
        .Allow(arguments)
        .Allow(directory)
        .Check(CheckTexts(environment, variables))
        .Flag((options & kDontStartMinimized) == 0)
        .Size(program)
        .Size(arguments)
        .Size(directory)
        .Put<int32_t>(variables)
        .Number(environment.size())
        .Add(program)
        .AddIfThere(arguments)
        .AddIfThere(directory)
        .Add(environment)
        .Send();
}

void TerminateProcess(Device*, const ZoradRequest& request, const Blob& login, int64_t pid) {
    Operation(request, login, 193, 0, kZorad).Put<int64_t>(pid).Number(0).Send();
}

void ListProcesses(Device*, const ZoradRequest& request, const Blob& login, const Blob& pids,
                   int32_t key, int32_t offset) {
    constexpr size_t kPidSize = 8;
    Operation(request, login, 186, kText)
        .Require(pids.size() % kPidSize == 0)
        .Put<int32_t>(key)
        .Put<int32_t>(offset)
        .Number(pids.size() / kPidSize)
        .Add(pids)
        .Send();
}

void ReadEnvironmentVariables(Device*, const ZoradRequest& request, const Blob& login,
                              int32_t count, const Blob& names) {
    Operation(request, login, 187, kText)
        .Check(CheckTexts(names, count))
        .Put<int32_t>(count)
        .Number(names.size())
        .Add(names)
        .Send();
}

// ---- The registry ------------------------------------------------------------------------------

bool IsBitness(int32_t value) {
    const bool ok = value >= 0 && value <= 2;
    if (!ok) {
        Log("Unknown wowBitness %d\n", value);
    }
    return ok;
}

void DeleteRegistryKey(Device*, const ZoradRequest& request, const Blob& login, const Text& path,
                       int32_t bitness, bool recursive) {
    Operation(request, login, 203, 0, kZorad)
        .Require(path)
        .Require(IsBitness(bitness))
        .Number(0)
        .Size(path)
        .Put<int32_t>(bitness)
        .Flag(recursive)
        .Add(path)
        .Send();
}

void CreateRegistryKey(Device*, const ZoradRequest& request, const Blob& login, const Text& path,
                       const Text& classType, int32_t bitness, bool isVolatile) {
    Operation(request, login, 201, 0, kZorad)
        .Require(path)
        .Allow(classType)
        .Require(IsBitness(bitness))
        .Number(0)
        .Size(path)
        .Put<int32_t>(bitness)
        .Flag(isVolatile)
        .Size(classType)
        .Add(path)
        .Add(classType)
        .Send();
}

void DeleteRegistryValue(Device*, const ZoradRequest& request, const Blob& login, const Text& path,
                         const Text& name, int32_t bitness) {
    Operation(request, login, 206, 0, kZorad)
        .Require(path)
        .Allow(name)
        .Require(IsBitness(bitness))
        .Number(0)
        .Size(path)
        .Put<int32_t>(bitness)
        .Size(name)
        .Add(path)
        .Add(name)
        .Send();
}

JolError CheckRegistryData(int32_t type, const Blob& data) {
    enum { STRING = 2, EXPANDED_STRING = 3, STRINGS = 4, LAST = 5 };
    if (type < 0 || type > LAST) {
        Log("Unknown dataType %d\n", type);
        return JOL_E_INVALID_ARG;
    }
    const std::string_view text(reinterpret_cast<const char*>(data.data()), data.size());
    return type >= STRING && type <= STRINGS && !Unicode_IsValidUTF8String(text)
               ? JOL_E_INVALID_UTF8_STRING
               : JOL_OK;
}

void SetRegistryValue(Device*, const ZoradRequest& request, const Blob& login, const Text& path,
                      const Text& name, int32_t bitness, int32_t type, const Blob& data) {
    constexpr size_t kMost = 60'536;
    const size_t size =
        kJolHeaderSize + (path ? path->size() : 0) + (name ? name->size() : 0) + data.size();
    Operation(request, login, 204)
        .Require(path)
        .Allow(name)
        .Require(IsBitness(bitness))
        .Check(CheckRegistryData(type, data))
        .Check(size > kMost ? JOL_E_ARGUMENT_TOO_BIG : JOL_OK)
        .Number(0)
        .Size(path)
        .Put<int32_t>(bitness)
        .Size(name)
        .Put<int32_t>(type)
        .Number(data.size())
        .Add(path)
        .Add(name)
        .Add(data)
        .Send();
}

template <int32_t command>
void ListRegistry(Device*, const ZoradRequest& request, const Blob& login, const Text& path,
                  const Text& pattern, bool option, int32_t bitness, int32_t index,
                  int32_t offset) {
    Operation(request, login, command, kText, kZorad)
        .Require(path)
        .Allow(pattern)
        .Require(IsBitness(bitness))
        .Number(0)
        .Put<int32_t>(index)
        .Put<int32_t>(offset)
        .Size(path)
        .Put<int32_t>(bitness)
        .Flag(option)
        .Size(pattern)
        .Add(path)
        .Add(pattern)
        .Send();
}

// ---- Logins ------------------------------------------------------------------------------------

void ValidateCredentials(Device*, const ZoradRequest& request, const Blob& login) {
    Operation(request, login, 192).Send();
}
void ReleaseCredentials(Device*, const ZoradRequest& request, const Blob& login) {
    Operation(request, login, 191).Send();
}
void AcquireCredentials(Device*, const ZoradRequest& request, const Blob& login, int64_t session) {
    Operation(request, login, 190, kText).Put<int64_t>(session).Send();
}

void AddAuthAlias(Device*, const ZoradRequest& request, const Blob& login, const Text& user,
                  const Text& certificate, const Text& comment, const Text& subject, int32_t type,
                  bool map) {
    constexpr int32_t kNamed = 1;
    Operation(request, login, 197)
        .Require(user)
        .Require(certificate)
        .Allow(comment)
        .Allow(subject)
        .Require(type != kNamed || subject.has_value())
        .Number(0)
        .Size(user)
        .Size(certificate)
        .Flag(map)
        .Put<int32_t>(type)
        .Size(subject)
        .Number(comment ? comment->size() + 1 : 1)
        .Add(user)
        .Add(certificate)
        .AddIfThere(subject)
        .Add(comment)
        .Send();
}

void RemoveAuthAlias(Device*, const ZoradRequest& request, const Blob& login, const Text& user,
                     const Text& certificate, const Text& subject, int32_t type) {
    constexpr int32_t kNamed = 1;
    Operation(request, login, type != 0 ? 198 : 207)
        .Require(user)
        .Require(certificate)
        .Allow(subject)
        .Require(type != kNamed || subject.has_value())
        .Number(0)
        .Size(user)
        .Size(certificate)
        .Put<int32_t>(type)
        .Size(subject)
        .Add(user)
        .Add(certificate)
        .AddIfThere(subject)
        .Send();
}

void ListAuthAliases(Device*, const ZoradRequest& request, const Blob& login, const Text& user) {
    Operation(request, login, 199, kText, kZorad)
        .Require(user)
        .Number(0)
        .Size(user)
        .Add(user)
        .Send();
}
void ListMappedAuthAliases(Device*, const ZoradRequest& request, const Blob& login) {
    Operation(request, login, 200, kText, kZorad).Number(0).Send();
}

// ---- Others ------------------------------------------------------------------------------------

void GetToolsProperties(Device*, const ZoradRequest& request) {
    Operation(request, {}, JOL_COMMAND_GET_TOOLS_STATE, JOL_MSG_PROPERTIES_ANSWER).SendAs({});
}

void SendPacket(Device*, const ZoradRequest& request, const Blob& login, const Blob& data,
                int32_t timeout) {
    Operation(request, login, QEVI_HGFS_SEND_PACKET_COMMAND, JOL_MSG_BINARY_ANSWER)
        .Require(timeout >= 0)
        .Number(data.size())
        .Put<int32_t>(timeout)
        .Add(data)
        .Send();
}

bool PowerOn() {
    auto* const device = new Device("GuestOps", &Device_DefaultOps);
    device->zoradClass = GuestOps_GetZoradClass();
    Device_Register(device);
    VMAutomation_RegisterGuestCommands();
    return true;
}

}  // namespace

POWERON_ROW(54, "GuestOpsEarly", PowerOn, nullptr);

const ZoradVTable_GuestOps _zoradvtable_GuestOps = {
    .DeleteFile = {.async = DeleteFile},
    .DeleteDirectory = {.async = DeleteDirectory},
    .MoveFile = {.async = Move<179>},
    .MoveDirectory = {.async = Move<180>},
    .MakeDirectory = {.async = MakeDirectory},
    .SetFileAttributes = {.async = SetFileAttributes},
    .CreateTemporaryFile = {.async = CreateTemporary<181>},
    .CreateTemporaryDirectory = {.async = CreateTemporary<182>},
    .ListFiles = {.async = ListFiles},
    .InitiateFileTransferFromGuest = {.async = TransferFromGuest},
    .InitiateFileTransferToGuest = {.async = TransferToGuest},
    .StartProgram = {.async = StartProgram},
    .TerminateProcess = {.async = TerminateProcess},
    .ListProcesses = {.async = ListProcesses},
    .DeleteRegistryKey = {.async = DeleteRegistryKey},
    .CreateRegistryKey = {.async = CreateRegistryKey},
    .DeleteRegistryValue = {.async = DeleteRegistryValue},
    .SetRegistryValue = {.async = SetRegistryValue},
    .ListRegistryKeys = {.async = ListRegistry<202>},
    .ListRegistryValues = {.async = ListRegistry<205>},
    .ValidateCredentials = {.async = ValidateCredentials},
    .ReleaseCredentials = {.async = ReleaseCredentials},
    .AcquireCredentials = {.async = AcquireCredentials},
    .AddAuthAlias = {.async = AddAuthAlias},
    .RemoveAuthAlias = {.async = RemoveAuthAlias},
    .ListAuthAliases = {.async = ListAuthAliases},
    .ListMappedAuthAliases = {.async = ListMappedAuthAliases},
    .ReadEnvironmentVariables = {.async = ReadEnvironmentVariables},
    .GetToolsProperties = {.async = GetToolsProperties},
    .SendPacket = {.async = SendPacket},
};

void VMAutomation_AnswerZorad(const VMAutomationCommand& command, JolError error,
                              std::span<const uint8_t> body) {
    constexpr size_t kPropertiesOffset = 4;  // behind their length
    constexpr char kData[] = "@&!*@*@(msg.guestOperations.data)jol data = (%s).";
    const int32_t number = command.request.command;
    const std::string_view text = Secret_AsText(body).substr(0, body.empty() ? 0 : body.size() - 1);
    if (error == JOL_OK && (command.request.common.flags & JOL_MSG_TEXT_ANSWER) != 0 &&
        !Unicode_IsValidUTF8String(text)) {
        error = JOL_E_INVALID_UTF8_STRING;
    }
    if (error != JOL_OK) {
        return Zorad_ReplyError(
            command.zoradRequest,
            MsgList_Create("@&!*@*@(msg.guestOperations.error)jol error codes = (%u, %u).",
                           static_cast<unsigned>(error), command.additionalError));
    }
    // Clients take data from the message of a failure.
    if (number == JOL_COMMAND_GET_TOOLS_STATE || number == QEVI_HGFS_SEND_PACKET_COMMAND) {
        const size_t start =
            number == JOL_COMMAND_GET_TOOLS_STATE ? std::min(kPropertiesOffset, body.size()) : 0;
        const std::string data = Base64_EasyEncode(body.data() + start, body.size() - start);
        Zorad_ReplyError(command.zoradRequest, MsgList_Create(kData, data.c_str()));
    } else if (number == JOL_COMMAND_LIST_PROCESSES_EX) {
        Zorad_ReplyError(
            command.zoradRequest,
            MsgList_Create("@&!*@*@(msg.listProcesses.data)jol windows = %s; data = (%s).",
                           GuestOS_IsWindows(GuestOS_GetId()) ? "yes" : "no",
                           std::string(text).c_str()));
    } else if ((command.request.common.flags & JOL_MSG_TEXT_ANSWER) != 0) {
        Zorad_ReplyError(command.zoradRequest, MsgList_Create(kData, std::string(text).c_str()));
    } else {
        Zorad_ReplyDone(command.zoradRequest);
    }
}
