// For guestTools: the guest's file server, which is the machine's own library.
#include "monitor/boot/testing/guestFiles.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include "lib/config/configDB.h"
#include "lib/hgfsServer/hgfsServer.h"
#include "lib/panic/panic.h"

// What the library asks of the process: there is no configuration here.
bool ConfigDB_GetBool(bool defaultValue, const char*, ...) { return defaultValue; }
int32_t ConfigDB_GetInt32(int32_t defaultValue, const char*, ...) { return defaultValue; }
bool ConfigDB_NotSet(const char*, ...) { return true; }
std::optional<std::string> ConfigDB_GetString(const char* defaultValue, const char*, ...) {
    return defaultValue == nullptr ? std::nullopt : std::optional<std::string>(defaultValue);
}
void Panic(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    vfprintf(stderr, format, arguments);
    abort();
}

namespace {

class WholeGuest : public HgfsShareSource {
  public:
    std::optional<HgfsShare> Find(std::string_view name) const override {
        return name == "root" ? std::optional(HgfsShare{"root", "/", true, true, 0}) : std::nullopt;
    }
    std::vector<std::string> Names() const override { return {"root"}; }
};

}  // namespace

std::string ServeFiles(std::string_view request) {
    constexpr uint32_t kMaxPacket = 63'488;
    static const WholeGuest guest;
    static HgfsServer server(&guest);
    static const std::unique_ptr<HgfsTransport> transport = server.Connect(0, kMaxPacket);
    std::string reply(kMaxPacket, '\0');
    HgfsPacket packet = {
        .request = {reinterpret_cast<const uint8_t*>(request.data()), request.size()},
        .reply = {reinterpret_cast<uint8_t*>(reply.data()), reply.size()},
        .data = {}};
    reply.resize(transport->Receive(&packet));
    return reply;
}
