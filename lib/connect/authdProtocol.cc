// The language of the authentication daemon.
//
// Commands are lines that end with CR LF. A reply is one or more lines, each with a decimal code
// and "-" or, in the last one, a blank; lines that begin with four blanks go on with the one
// before. The daemon speaks first:
//
//     220 Zorvan Authentication Daemon Version 1.10: SSL Required, ServerDaemonProtocol:SOAP, ...
//     USER ann
//     331 Password required for ann.
//     XPAS ...
//     230 User ann logged in.
//     CONNECT /vms/a/a.qev qev-vmdb
//     200 Connect ...
//
// From then on the connection is the service's.
#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstring>

#include "lib/config/preference.h"
#include "lib/connect/cnxInt.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/base64.h"
#include "lib/misc/encoding/escape.h"
#include "lib/misc/err.h"
#include "lib/misc/host/fdUtil.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/misc/random.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "lib/connect/authdProtocol"

namespace {

// With the line end, and room for a NUL, in the daemon's buffer.
constexpr size_t kMaxLine = 1023;
constexpr size_t kMaxReply = 1023;

constexpr unsigned kMajorVersion = 1;
constexpr unsigned kMinorVersion = 10;

// Where the daemon has another key, this one is set to the same.
constexpr char kScramblingKeySetting[] = "authd.scramblingKey";
constexpr char kDefaultScramblingKey[] = "zRv4nKey";

// Waits for what the socket wants before it goes on. False with errno.
bool WaitForSocket(const SSLSock* sock, bool writes, uint64_t deadlineNs) {
    const uint64_t now = Hostinfo_MonotonicTimeNS();
    const uint64_t leftNs = now < deadlineNs ? deadlineNs - now : 0;
    const int leftMs = static_cast<int>((leftNs + 999'999) / 1'000'000);
    if (SSL_SockIsEncrypted(sock)) {
        writes = SSL_SockWantsWrite(sock);
    }
    return writes ? FdUtil_WaitWritable(SSL_SockGetFd(sock), leftMs)
                  : FdUtil_WaitReadable(SSL_SockGetFd(sock), leftMs);
}

bool NeedsWait(int error) { return error == EAGAIN || error == EINTR; }

// "220-" or "220 ". 0 when the line doesn't begin like that.
int ParseCode(std::string_view line, bool* isLast) {
    int code = 0;
    const char* end = line.data() + line.size();
    const auto [next, error] = std::from_chars(line.data(), end, code);
    if (line.size() < 4 || error != std::errc() || next == end || (*next != '-' && *next != ' ')) {
        return 0;
    }
    *isLast = *next == ' ';
    return std::max(code, 0);
}

// The text without the codes at the beginnings of its lines.
std::string CnxAuthdStripReplyCodes(std::string_view text) {
    std::string stripped;
    while (!text.empty()) {
        const std::string_view line = text.substr(0, text.find('\n'));
        stripped += line.substr(std::min<size_t>(4, line.size()));
        text.remove_prefix(line.size());
        if (!text.empty()) {
            stripped += '\n';
            text.remove_prefix(1);
        }
    }
    return stripped;
}

// Sends the line and reads the reply. 0 on failure.
int Command(CnxConnection* connection, std::string_view line, std::string* reply) {
    return CnxAuthdProtoSendLine(connection, line)
               ? CnxAuthdProtoReadResponse(connection, connection->replyTimeoutMs, reply)
               : 0;
}

uint32_t CnxParseDisplayProtocols(std::string_view greeting) {
    constexpr std::string_view kKey = "MKSDisplayProtocol:";
    const size_t at = greeting.find(kKey);
    const std::string_view names = at == greeting.npos ? "" : greeting.substr(at + kKey.size());
    if (names.find("VNC") == names.npos) {
        return CNX_DISPLAY_IPC;
    }
    return CNX_DISPLAY_VNC | (names.find("IPC") == names.npos ? 0U : CNX_DISPLAY_IPC);
}

// Services that the daemon knows by name, and whose connections need no proof that they came
// through it.
bool IsWellKnown(const std::string& service) {
    return service == "qev-vmdb" || service == "jypa-nfc" || service == "ha-nfc";
}

std::string MakeNonce(const CnxConnectParams& params) {
    if (params.service.empty() || IsWellKnown(params.service)) {
        return params.serviceKind == CnxService::VM ? "" : "PlainText";
    }
    uint8_t bytes[12];
    VERIFY(Random_Crypto(sizeof bytes, bytes));
    return Base64_EasyEncode(bytes, sizeof bytes);
}

// Asks for the thumbprint of the certificate that the service will show.
bool CnxAuthdProtoSecureConnect(CnxConnectParams* params, CnxConnection* connection) {
    if (params->skipBanner) {
        Log("%s: BANNER check skipped.\n", __func__);
        return true;
    }
    std::string reply;
    int code = Command(connection, "BANNER ", &reply);
    if (code == 0) {
        return false;
    }
    if (code != 220) {
        Log("%s: Target authd does not support BANNER (%d).\n", __func__, code);
        params->skipBanner = true;
        return code == 530 || code == 500 || CnxDisconnect(connection, CNX_UNEXPECTED_REPLY, reply);
    }
    if (!CnxAuthdCheckGreeting(connection, code, reply)) {
        return false;
    }
    if (!connection->isSSL) {
        Log("%s: Unencrypted connection, skipping thumbprint exchange.\n", __func__);
        return true;
    }
    if (params->serviceKind != CnxService::VM) {
        if (reply.find("NFCSSL supported") == reply.npos) {
            Log("%s: NFC Server does not support the SSL commands\n", __func__);
            return true;
        }
        if (params->serviceKind == CnxService::Global &&
            reply.find("NFCSSL supported/t") == reply.npos) {
            Log("%s: NFC Server does not support the THUMBPRINT with ravind\n", __func__);
            return true;
        }
    }
    const std::string nonce = MakeNonce(*params);
    code = Command(connection, "THUMBPRINT " + nonce, &reply);
    if (code == 0) {
        return false;
    }
    if (code != 200) {
        Log("%s: Failed to retrieve server thumbprint (%d).\n", __func__, code);
        return CnxDisconnect(connection, CNX_UNEXPECTED_REPLY, reply);
    }
    if (params->transport == CnxTransport::TCP) {
        params->nonce = nonce;
    }
    connection->thumbprintParam = std::make_unique<SSLVerifyParam>();
    connection->thumbprintParam->thumbprint = reply.substr(std::min<size_t>(4, reply.size()), 191);
    return true;
}

std::string ConnectCommand(const CnxConnectParams& params, bool daemonTakesArgs) {
    const std::string service =
        params.id == 0 ? params.service
                       : Str_AsprintfOrPanic("%s,id:%u", params.service.c_str(), params.id);
    if (params.start == CnxStartVM::No || !daemonTakesArgs) {
        return (params.start == CnxStartVM::Yes ? "CONNECT " : "CONNECT_NOSTART ") +
               params.configPath + " " + service;
    }
    std::string line = params.argsKind == CnxVMArgs::Debug   ? "CONNECT_DEBUG_ARGV "
                       : params.argsKind == CnxVMArgs::Stats ? "CONNECT_STATS_ARGV "
                                                             : "CONNECT_ARGV ";
    for (const std::string& arg : params.args) {
        line += arg + " ";
    }
    return line + CnxEscapeArgument(params.configPath) + " " + CnxEscapeArgument(service) + " ";
}

// What a reply to a service command other than success means.
CnxError ErrorOfReply(CnxService kind, int code) {
    if (kind == CnxService::Proxy) {
        return CNX_UNEXPECTED_REPLY;
    }
    if (code == 550) {
        return CNX_DENIED;
    }
    if (kind == CnxService::Jypa && code == 500) {
        return CNX_INCOMPATIBLE;
    }
    if (kind == CnxService::VM) {
        switch (code) {
            case 551:
            case 553:
                return CNX_NO_VM;
            case 552:
                return CNX_LOCAL_CONSOLE;
            case 513:
                return CNX_REFUSED;
        }
    }
    return CNX_UNEXPECTED_REPLY;
}

bool RequestService(const CnxConnectParams& params, CnxConnection* connection,
                    const std::string& command) {
    std::string reply;
    const int code = Command(connection, command, &reply);
    if (code == 0) {
        return false;
    }
    if (code == 200 &&
        (params.serviceKind == CnxService::Proxy || reply.starts_with("200 Connect "))) {
        return true;
    }
    if (params.serviceKind == CnxService::VM && code != 200) {
        reply = code == 552   ? "Check to see if it is running in a Local Console."
                : code == 553 ? "Virtual machine config file does not exist."
                              : CnxAuthdStripReplyCodes(reply);
    }
    return CnxDisconnect(connection, ErrorOfReply(params.serviceKind, code), reply);
}

// XORs with the key, each byte of which counts 128 more.
void Scramble(char* bytes, size_t length, std::string_view key) {
    for (size_t i = 0; i < length; i++) {
        bytes[i] = static_cast<char>(bytes[i] ^ (key[i % key.size()] + 128));
    }
}

std::string ScramblingKey() {
    return Preference_GetString(kDefaultScramblingKey, kScramblingKeySetting).value_or("");
}

}  // namespace

// ---- Lines and replies -----------------------------------------------------------------------

uint64_t CnxAuthdProtoDeadline(int timeoutMs) {
    return Hostinfo_MonotonicTimeNS() + static_cast<uint64_t>(std::max(timeoutMs, 0)) * 1'000'000;
}

bool CnxAuthdProtoSendLine(CnxConnection* connection, std::string_view line) {
    if (connection->authdSock == nullptr) {
        return CnxDisconnect(connection, CNX_NOT_CONNECTED, "");
    }
    if (line.size() + 2 > kMaxLine || line.find_first_of("\r\n") != line.npos) {
        return CnxDisconnect(connection, CNX_INVALID_PARAMS, "");
    }
    SecretText text(line);  // passwords go this way too
    text.append("\r\n");
    SSLSock* sock = connection->authdSock.get();
    const uint64_t deadlineNs = CnxAuthdProtoDeadline(connection->replyTimeoutMs);
    size_t done = 0;
    while (done < text.size()) {
        const ssize_t written =
            SSL_SockWrite(sock, text.data() + done, static_cast<int>(text.size() - done));
        if (written > 0) {
            done += static_cast<size_t>(written);
        } else if (!NeedsWait(errno) || !WaitForSocket(sock, true, deadlineNs)) {
            return CnxDisconnect(
                connection, CNX_LOST,
                Str_AsprintfOrPanic("Error writing to zorvan-authd socket. Reason: %s",
                                    Err_LastErrnoString()));
        }
    }
    return true;
}

bool CnxAuthdProtoReadLine(CnxConnection* connection, size_t maxBytes, uint64_t deadlineNs,
                           std::string* line) {
    line->clear();
    SSLSock* sock = connection->authdSock.get();
    const auto readingFailed = [connection] {
        return CnxDisconnect(
            connection, CNX_LOST,
            Str_AsprintfOrPanic("Error reading from zorvan-authd socket. Reason: %s",
                                Err_LastErrnoString()));
    };
    // A peer that always has something more to say is never waited for.
    if (Hostinfo_MonotonicTimeNS() > deadlineNs) {
        errno = ETIMEDOUT;
        return readingFailed();
    }
    // Byte by byte, since what follows the last line isn't ours.
    for (;;) {
        char byte;
        errno = 0;
        const ssize_t received = SSL_SockRead(sock, &byte, 1);
        if (received < 0 && NeedsWait(errno) && WaitForSocket(sock, false, deadlineNs)) {
            continue;
        }
        if (received == 0 || (received < 0 && SSL_SockGetLastError(sock) == SSL_SOCK_CLOSED)) {
            return CnxDisconnect(connection, CNX_LOST, "Connection terminated by server");
        }
        if (received < 0) {
            return readingFailed();
        }
        if (byte == '\n') {
            break;
        }
        *line += byte;
        if (line->size() >= maxBytes) {
            return CnxDisconnect(connection, CNX_MALFORMED_REPLY,
                                 "Buffer overrun while reading from network connection");
        }
    }
    if (!line->ends_with('\r')) {
        return CnxDisconnect(connection, CNX_MALFORMED_REPLY, "Malformed response from server");
    }
    line->pop_back();
    return true;
}

int CnxAuthdProtoReadResponse(CnxConnection* connection, int timeoutMs, std::string* text) {
    const uint64_t deadlineNs = CnxAuthdProtoDeadline(timeoutMs);
    int code = 0;
    bool isFull = false;
    text->clear();
    for (bool isLast = false; !isLast;) {
        std::string line;
        if (!CnxAuthdProtoReadLine(connection, kMaxLine, deadlineNs, &line)) {
            return 0;
        }
        if (code == 0 || !line.starts_with("    ")) {
            const int lineCode = ParseCode(line, &isLast);
            if (lineCode == 0) {
                CnxDisconnect(connection, CNX_MALFORMED_REPLY,
                              Str_AsprintfOrPanic("Badly formed response from zorvan-authd: '%s'",
                                                  line.c_str()));
                return 0;
            }
            if (code != 0 && lineCode != code) {
                CnxDisconnect(connection, CNX_MALFORMED_REPLY,
                              Str_AsprintfOrPanic(
                                  "Error code mismatch in multi-line zorvan-authd response. First "
                                  "line error code %d, next line %d.",
                                  code, lineCode));
                return 0;
            }
            code = lineCode;
        }
        if (!isFull && text->size() + 1 + line.size() > kMaxReply) {
            Warning("Buffer full, discarding the rest of the data\n");
            Warning("buffer: %s\n", text->c_str());
            isFull = true;
        }
        if (isFull) {
            static uint32_t discarded = 0;
            WarningThrottled(&discarded, "discarded: %s\n", line.c_str());
            continue;
        }
        *text += (text->empty() ? "" : "\n") + line;
    }
    return code;
}

// ---- The exchange ----------------------------------------------------------------------------

bool CnxAuthdCheckGreeting(CnxConnection* connection, int code, std::string_view text) {
    constexpr std::string_view kPrefix = "Zorvan Authentication Daemon Version ";
    unsigned major = 0;
    unsigned minor = 0;
    const std::string greeting(text.substr(std::min<size_t>(4, text.size())));
    const bool known = code == 220 && greeting.starts_with(kPrefix);
    const std::string version = known ? greeting.substr(kPrefix.size()) : greeting;
    if (!known || sscanf(version.c_str(), "%u.%u", &major, &minor) != 2 || major != kMajorVersion ||
        minor > kMinorVersion) {
        return CnxDisconnect(
            connection, CNX_INCOMPATIBLE,
            Str_AsprintfOrPanic("zorvan-authd version (%s) does not match that of client (%u.%u)",
                                version.c_str(), kMajorVersion, kMinorVersion));
    }
    connection->isSSL = greeting.find("SSL") != greeting.npos;
    connection->supportsQevArgs = greeting.find("QEVARGS supported") != greeting.npos;
    connection->serverIsSOAP = greeting.find("ServerDaemonProtocol:SOAP") != greeting.npos;
    connection->displayProtocols = CnxParseDisplayProtocols(greeting);
    return true;
}

bool CnxAuthdProtoAuthenticate(const CnxConnectParams& params, CnxConnection* connection) {
    if (params.login == CnxLogin::Local || params.login == CnxLogin::Ticket) {
        return true;
    }
    VERIFY(params.login == CnxLogin::Password);
    std::string reply;
    int code = Command(connection, "USER " + params.user, &reply);
    if (code == 331) {
        const std::optional<SecretText> scrambled = CnxScramblePassword(params.password);
        SecretText command(scrambled ? "XPAS " : "PASS ");
        command.append(scrambled ? *scrambled : params.password);
        code = Command(connection, command, &reply);
    }
    switch (code) {
        case 230:
            return true;
        case 0:
            return false;
        case 530:
            return CnxDisconnect(connection, CNX_DENIED, "Login (username/password) incorrect");
        default:
            return CnxDisconnect(connection, CNX_UNEXPECTED_REPLY, reply);
    }
}

bool CnxAuthdProtoConnect(CnxConnectParams* params, CnxConnection* connection) {
    switch (params->serviceKind) {
        case CnxService::Global:
            return CnxAuthdProtoSecureConnect(params, connection) &&
                   RequestService(*params, connection, "GLOBAL " + params->service);
        case CnxService::VM:
            return CnxAuthdProtoSecureConnect(params, connection) &&
                   RequestService(*params, connection,
                                  ConnectCommand(*params, connection->supportsQevArgs));
        case CnxService::Jypa:
            return (params->service.empty() || IsWellKnown(params->service) ||
                    CnxAuthdProtoSecureConnect(params, connection)) &&
                   RequestService(*params, connection, "CONNECT_JYPA " + params->service);
        case CnxService::Proxy: {
            std::string reply;
            return (params->ticket.empty() ||
                    Command(connection, "SESSION " + params->ticket, &reply) != 0) &&
                   CnxAuthdProtoSecureConnect(params, connection) &&
                   RequestService(*params, connection, "PROXY " + params->service);
        }
        default:
            NOT_REACHED();
    }
}

std::string CnxEscapeArgument(std::string_view text) {
    EscapeTable special = {};
    for (const unsigned char byte : {' ', '\n', '\r', '%'}) {
        special[byte] = true;
    }
    return Escape_Encode('%', special, text);
}

// ---- Passwords -------------------------------------------------------------------------------

std::optional<SecretText> CnxScramblePassword(std::string_view password) {
    const std::string key = ScramblingKey();
    if (key.empty()) {
        return std::nullopt;
    }
    // Whole groups of three bytes need no fill characters.
    SecretText bytes(password);
    bytes.resize((password.size() + 2) / 3 * 3);
    Scramble(bytes.data(), bytes.size(), key);
    SecretText text;
    text.resize(bytes.size() / 3 * 4);
    VERIFY(Base64_Encode(bytes.c_str(), bytes.size(), text.data(), text.size() + 1, nullptr));
    return text;
}

std::optional<SecretText> CnxUnscramblePassword(std::string_view text) {
    const std::string key = ScramblingKey();
    SecretText bytes;
    bytes.resize(text.size() / 4 * 3);
    size_t length = 0;
    if (key.empty() || text.size() % 4 != 0 || text.find('=') != text.npos ||
        !Base64_IsValid(text) || !Base64_Decode(text, bytes.data(), bytes.size(), &length) ||
        length != bytes.size()) {
        return std::nullopt;
    }
    Scramble(bytes.data(), bytes.size(), key);
    return SecretText(bytes.c_str());  // without the zeros that filled it up
}
