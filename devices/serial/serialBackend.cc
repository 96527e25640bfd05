#include "devices/serial/serialBackend.h"

#include <cerrno>
#include <string>
#include <string_view>
#include <utility>

#include "devices/legacy/sio.h"
#include "devices/serial/serialClient.h"
#include "devices/serial/serialServer.h"
#include "devices/serial/serialTerminal.h"
#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/misc/err.h"
#include "lib/user/msg.h"
#include "qev/main/config/configFile.h"

namespace {

// Null when none has these settings. Another port may have had it: users exchange them.
std::unique_ptr<SerialStream> TakeKept(const SerialStream::Port& port) {
    auto own = Restart_Take<SerialStream>(port.name);
    if (own != nullptr && own->GetPort().settings == port.settings) {
        return own;
    }
    own.reset();  // before a new one is opened, which may need the same port or terminal
    for (unsigned number = 0; number < kSIOSerialPorts; number++) {
        const std::string name = "serial" + std::to_string(number);
        auto other = Restart_Take<SerialStream>(name);
        if (other != nullptr && other->GetPort().settings == port.settings) {
            return other;
        }
        if (other != nullptr) {
            Restart_Keep(name, std::move(other));
        }
    }
    return nullptr;
}

// These return null, with the reason in errno.

std::unique_ptr<SerialStream> OpenPipe(SerialStream::Port port, const std::string& path,
                                       bool isClient) {
    return isClient ? SerialClient::Connect(std::move(port), SerialAddress_OfFile(path))
                    : SerialServer::ListenAtFile(std::move(port), path);
}

std::unique_ptr<SerialStream> OpenNetwork(SerialStream::Port port, std::string_view address,
                                          bool isClient) {
    constexpr std::string_view kScheme = "tcp://";
    address.remove_prefix(address.starts_with(kScheme) ? kScheme.size() : 0);
    const size_t colon = address.rfind(':');
    if (colon == address.npos) {
        errno = EINVAL;
        return nullptr;
    }
    std::string host(address.substr(0, colon));
    if (host.starts_with('[') && host.ends_with(']')) {
        host = host.substr(1, host.size() - 2);
    }
    const std::string tcpPort(address.substr(colon + 1));
    if (!isClient) {
        return SerialServer::ListenOnNetwork(std::move(port), host, tcpPort);
    }
    return SerialClient::Connect(std::move(port),
                                 SerialAddress_OfHost(host.empty() ? "127.0.0.1" : host, tcpPort));
}

}  // namespace

std::unique_ptr<SerialStream> SerialBackend_Open(SerialStream::Port port) {
    const std::string portName = port.name;
    const char* const name = portName.c_str();
    const std::string typeName = ConfigDB_GetString("device", "%s.fileType", name).value_or("");
    const CfgEnumEntry* const type = CfgEnum_FindByName(typeName.c_str(), kSerialBackingTypes);
    if (type == nullptr || type->value == SERIAL_BACKING_THINPRINT) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.serial.badFileType)Serial port %s: the file type \"%s\" is not "
            "supported.\n",
            name, typeName.c_str());
        return nullptr;
    }
    const bool isNetwork = type->value == SERIAL_BACKING_NETWORK;
    const std::string path = (isNetwork ? ConfigDB_GetString(nullptr, "%s.fileName", name)
                                        : ConfigDB_GetPathName(nullptr, "%s.fileName", name))
                                 .value_or("");
    if (path.empty()) {
        Msg_AppendFormatted("@&!*@*@(msg.serial.noFileName)Serial port %s has no file name.\n",
                            name);
        return nullptr;
    }
    // The guest would write its own settings.
    if (!isNetwork && File_IsSameFile(path, ConfigDB_GetConfigFilePath().value_or(""))) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.serial.isConfigFile)Serial port %s: \"%s\" is the virtual machine's "
            "configuration file.\n",
            name, path.c_str());
        return nullptr;
    }
    if (isNetwork && !ConfigDB_GetString("", "%s.vspc", name).value_or("").empty()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.serial.noProxy)Serial port %s: there is no support for proxies "
            "(\"%s.vspc\").\n",
            name, name);
        return nullptr;
    }
    CfgView* const view = ConfigDB_GetCfgView();
    const bool isClient = isNetwork ? CfgView_GetEnum(view, portName + ".network.endPoint",
                                                      kSerialNetEndPoints) == SERIAL_NET_CLIENT
                                    : CfgView_GetEnum(view, portName + ".pipe.endPoint",
                                                      kSerialPipeEndPoints) == SERIAL_PIPE_CLIENT;
    port.settings = typeName + (isClient ? " client " : " server ") + path;
    if (std::unique_ptr<SerialStream> kept = TakeKept(port)) {
        kept->JoinPort(std::move(port));
        return kept;
    }
    std::unique_ptr<SerialStream> stream =
        type->value == SERIAL_BACKING_FILE
            ? SerialStream::OpenFile(std::move(port), SerialStream::Kind::File, path)
        : isNetwork                          ? OpenNetwork(std::move(port), path, isClient)
        : type->value == SERIAL_BACKING_PIPE ? OpenPipe(std::move(port), path, isClient)
                                             : SerialTerminal::Open(std::move(port), path);
    if (const int error = errno; stream == nullptr && error != 0) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.serial.openFailed)Serial port %s: unable to open \"%s\": %s.\n", name,
            path.c_str(), Err_ErrnoToString(error));
    }
    return stream;
}

void SerialBackend_Keep(std::unique_ptr<SerialStream> stream) {
    stream->LeavePort();
    const std::string name = stream->GetPort().name;
    Restart_Keep(name, std::move(stream));
}
