// The host's name, and what tells it from other hosts.
#include <net/if.h>
#include <netdb.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/utsname.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fstream>

#include "lib/log/log.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/err.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/unicode/unicode.h"

std::optional<std::string> Hostinfo_HostName() {
    struct utsname system;
    // An empty node name counts as no name, and the look-up is skipped.
    if (uname(&system) != 0 || system.nodename[0] == '\0') {
        return std::nullopt;
    }
    std::string name = system.nodename;
    struct hostent entry;
    struct hostent* found = nullptr;
    char buffer[1024];
    int error;
    // When the look-up fails, or its answer doesn't fit the buffer, the kernel's name stays. The
    // official name lies in `buffer` and is therefore copied.
    if (gethostbyname_r(name.c_str(), &entry, buffer, sizeof buffer, &found, &error) == 0 &&
        found != nullptr) {
        name = found->h_name;
    }
    return Unicode_IsValidUTF8String(name) ? std::optional(name) : std::nullopt;
}

const char* Hostinfo_HostNameCached() {
    // Never destroyed: the log may ask until the process is gone.
    static const auto& name = *new std::optional<std::string>(Hostinfo_HostName());
    // The pointer stays valid until the process ends, so callers may keep it.
    return name ? name->c_str() : nullptr;
}

namespace {

uint32_t HashHostName() {
    const char* name = Hostinfo_HostNameCached();
    if (name == nullptr) {
        Warning("%s Hostinfo_HostName failure; providing default.\n", "Hostinfo_MachineID");
        return 0;
    }
    // Each byte is added to 33 times the hash so far, wrapping at 32 bits: "a" gives 5381 * 33 +
    // 97 = 177670. The cast keeps bytes above 127 positive. Another formula would give each host a
    // new identity.
    uint32_t hash = 5381;
    for (; *name != '\0'; name++) {
        hash = hash * 33 + static_cast<unsigned char>(*name);
    }
    return hash;
}

// 0 when no interface has an address; -1 with errno on failure.
int64_t ObtainHardwareID() {
    constexpr int kInterfaces = 8;
    // Tries eth0 to eth7 and takes the first that exists; ENODEV alone moves on to the next.
    for (int i = 0; i < kInterfaces; i++) {
        const Descriptor fd(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
        struct ifreq request = {};
        snprintf(request.ifr_name, sizeof request.ifr_name, "eth%u", i);
        if (fd && ioctl(fd.Get(), SIOCGIFHWADDR, &request) == 0) {
            int64_t address = 0;
            // Fills the low 48 bits, first byte lowest: 02:00:00:00:00:01 becomes 0x010000000002.
            // The upper bits stay 0, so an address can't be taken for the -1 of a failure.
            memcpy(&address, request.ifr_hwaddr.sa_data, 6);
            return address;
        }
        if (errno != ENODEV) {
            // Logging may change errno, which the caller still reports.
            const int error = errno;
            Warning("%s unexpected failure: %d.\n", __func__, error);
            errno = error;
            return -1;
        }
    }
    return 0;
}

uint64_t FindHardwareAddress() {
    const int64_t address = ObtainHardwareID();
    if (address >= 0) {
        return static_cast<uint64_t>(address);
    }
    Warning("%s ObtainHardwareID failure (%s); providing default.\n", "Hostinfo_MachineID",
            Err_LastErrnoString());
    return 0;
}

}  // namespace

std::string Hostinfo_InstallationID() {
    constexpr char kPath[] = "/etc/machine-id";
    constexpr size_t kDigits = 32;
    std::string id;
    // A missing file leaves `id` empty, and the check of the length then refuses it.
    std::getline(std::ifstream(kPath), id);
    if (id.size() != kDigits || id.find_first_not_of("0123456789abcdef") != std::string::npos) {
        return "";
    }
    // Where nothing has been stored, systemd mounts the id of this start over the file.
    struct stat stored;
    struct stat transient;
    // Equal device and inode mean that both paths lead to the same file. Where /run/machine-id
    // doesn't exist, the stored id counts as lasting.
    const bool isTransient = stat(kPath, &stored) == 0 &&
                             stat("/run/machine-id", &transient) == 0 &&
                             stored.st_dev == transient.st_dev && stored.st_ino == transient.st_ino;
    return isTransient ? "" : id;
}

HostinfoMachineID Hostinfo_MachineID() {
    // Computed by the first call, while other threads wait. A part that failed then stays 0 for
    // the life of the process.
    static const HostinfoMachineID id = {HashHostName(), FindHardwareAddress()};
    return id;
}
