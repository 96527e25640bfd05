// A network namespace for a test program.
#include "devices/net/testing/privateNetwork.h"

#include <arpa/inet.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <cstring>
#include <fstream>

#include "lib/misc/descriptor.h"

namespace {

bool WriteLine(const char* path, const std::string& line) {
    return static_cast<bool>(std::ofstream(path) << line << std::flush);
}

// The user is root there, so that the programs that the test starts keep their rights.
bool EnterAsUser() {
    const std::string user = "0 " + std::to_string(geteuid()) + " 1";
    const std::string group = "0 " + std::to_string(getegid()) + " 1";
    return unshare(CLONE_NEWUSER | CLONE_NEWNET) == 0 && WriteLine("/proc/self/uid_map", user) &&
           WriteLine("/proc/self/setgroups", "deny") && WriteLine("/proc/self/gid_map", group);
}

}  // namespace

bool PrivateNetwork_Enter() {
    return (unshare(CLONE_NEWNET) == 0 || EnterAsUser()) &&
           PrivateNetwork_SetAddress("lo", "127.0.0.1", 8) &&
           PrivateNetwork_SetAddress("lo:1", kPrivateHostAddress, 32);
}

bool PrivateNetwork_SetAddress(const std::string& interface, const char* address,
                               uint32_t prefixBits) {
    const Descriptor control(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    ifreq request = {};
    interface.copy(request.ifr_name, IFNAMSIZ - 1);
    const auto set = [&](unsigned long command, in_addr_t value) {
        const sockaddr_in field = {.sin_family = AF_INET, .sin_addr = {value}};
        memcpy(&request.ifr_addr, &field, sizeof field);
        return ioctl(control.Get(), command, &request) == 0;
    };
    if (!set(SIOCSIFADDR, inet_addr(address)) ||
        !set(SIOCSIFNETMASK, htonl(UINT32_MAX << (32 - prefixBits))) ||
        ioctl(control.Get(), SIOCGIFFLAGS, &request) != 0) {
        return false;
    }
    request.ifr_flags |= IFF_UP;
    return ioctl(control.Get(), SIOCSIFFLAGS, &request) == 0;
}
