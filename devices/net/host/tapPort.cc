// A port on one of the host's bridges: a TAP device.
#include <fcntl.h>
#include <net/if.h>
#include <net/if_arp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/un.h>

#include <linux/aio_abi.h>
#include <linux/if.h>
#include <linux/if_tun.h>
#include <linux/sockios.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "devices/net/host/hostPort.h"
#include "devices/net/macAddress.h"
#include "lib/misc/encoding/checksum.h"
#include "lib/misc/err.h"
#include "lib/misc/host/id.h"
#include "lib/netdetect/netlink.h"
#include "lib/panic/panic.h"
#include "lib/user/msg.h"

namespace {

constexpr char kCloneDevice[] = "/dev/net/tun";
constexpr int kTapsPerNetwork = 64;

std::string TapPrefix(const std::string& network) { return network + "-"; }

ifreq RequestFor(const std::string& name) {
    ifreq request = {};
    name.copy(request.ifr_name, IFNAMSIZ - 1);
    return request;
}

// A bridge, and with it the host, has the lowest address of its ports. Neighbours and guests lose
// the host for a while when that changes, so it mustn't as machines come and go: their ports on a
// network all have the same one, which is higher than any real interface's.
MACAddress PortAddress(const std::string& network) {
    const uint32_t number = Util_Crc32(network.data(), network.size());
    MACAddress address = {0xFE};
    memcpy(&address[2], &number, sizeof number);
    return address;
}

// Devices that outlast their ports are the administrator's, who may have chosen their addresses.
void SetAddress(int tapFd, const std::string& network) {
    ifreq request = {};
    if (ioctl(tapFd, TUNGETIFF, &request) != 0 || (request.ifr_flags & IFF_PERSIST) != 0) {
        return;
    }
    request.ifr_hwaddr = {.sa_family = ARPHRD_ETHER, .sa_data = {}};
    std::ranges::copy(PortAddress(network), request.ifr_hwaddr.sa_data);
    static_cast<void>(ioctl(tapFd, SIOCSIFHWADDR, &request));  // guests are reached at any address
}

// What the administrator has done already needs no rights.
int BringUp(const std::string& tap, const std::string& bridge) {
    const Descriptor control(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    const auto links = Netlink_ListLinks();
    if (!control || !links) {
        return errno;
    }
    const auto device = std::ranges::find(*links, tap, &NetlinkLink::name);
    const auto master = std::ranges::find(*links, bridge, &NetlinkLink::name);
    if (device == links->end()) {
        return ENODEV;
    }
    if (master != links->end() && device->master != master->index) {
        ifreq request = RequestFor(bridge);
        request.ifr_ifindex = device->index;
        if (ioctl(control.Get(), SIOCBRADDIF, &request) != 0) {
            return errno;
        }
    }
    if ((device->flags & IFF_UP) == 0) {
        ifreq request = RequestFor(tap);
        request.ifr_flags = static_cast<short>(device->flags | IFF_UP);
        if (ioctl(control.Get(), SIOCSIFFLAGS, &request) != 0) {
            return errno;
        }
    }
    return 0;
}

struct Tap {
    Descriptor fd;
    std::string name;
    int error = 0;  // why there is none
};

// With the program's own rights only new devices are taken: those that exist are some user's.
enum class Rights { User, Program };

Tap OpenFreeTap(const std::string& network, Rights rights) {
    Tap tap;
    for (int number = 0; number < kTapsPerNetwork; number++) {
        tap.name = TapPrefix(network) + std::to_string(number);
        if (tap.name.size() >= IFNAMSIZ) {
            return {.error = ENAMETOOLONG};
        }
        tap.fd.Reset(open(kCloneDevice, O_RDWR | O_NONBLOCK | O_CLOEXEC));
        if (!tap.fd) {
            return {.error = errno};
        }
        ifreq request = RequestFor(tap.name);
        request.ifr_flags = static_cast<short>(IFF_TAP | IFF_NO_PI |
                                               (rights == Rights::Program ? IFF_TUN_EXCL : 0));
        if (ioctl(tap.fd.Get(), TUNSETIFF, &request) != 0) {
            tap.error = errno;
            continue;
        }
        SetAddress(tap.fd.Get(), network);
        tap.error = BringUp(tap.name, network);
        if (tap.error == 0) {
            return tap;
        }
    }
    return {.error = tap.error};
}

// Calls a function with the rights that a port's device has taken.
template <typename Function>
auto With(Rights rights, const Function& function) {
    std::optional<RootScope> root;
    if (rights == Rights::Program) {
        root.emplace();
    }
    return function();
}

bool HostHasLink(const std::string& name) {
    const auto links = Netlink_ListLinks();
    return links && std::ranges::find(*links, name, &NetlinkLink::name) != links->end();
}

// Tells what the administrator can do.
void ReportNoTap(const std::string& network, int error) {
    if (!HostHasLink(network)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vnet.noBridge)This host has no network '%s'. Use the connection type "
            "\"nat\", which needs nothing of the host, or have the administrator make the network, "
            "as MACHINES.md tells.\n",
            network.c_str());
        return;
    }
    // Those that there are may be in use.
    int number = 0;
    while (HostHasLink(TapPrefix(network) + std::to_string(number))) {
        number++;
    }
    const std::string tap = TapPrefix(network) + std::to_string(number);
    Msg_AppendFormatted(
        "@&!*@*@(msg.vnet.noTap)Could not open a TAP device for the network '%s': %s. Use the "
        "connection type \"nat\", which needs nothing of the host, or have the administrator "
        "run \"ip tuntap add %s mode tap user USER\" and \"ip link set %s address %s master %s "
        "up\".\n",
        network.c_str(), Err_ErrnoToString(error), tap.c_str(), tap.c_str(),
        MAC_FormatAddress(PortAddress(network)).c_str(), network.c_str());
}

// Reads or writes several frames in one system call. Where the host doesn't offer that, or has too
// many users of it, there is one for each frame.
class FrameCalls {
  public:
    FrameCalls() = default;
    ~FrameCalls() {
        if (context_ != 0) {
            syscall(SYS_io_destroy, context_);
        }
    }
    FrameCalls(const FrameCalls&) = delete;
    FrameCalls& operator=(const FrameCalls&) = delete;

    // `command` is IOCB_CMD_PREAD or IOCB_CMD_PWRITE, and the descriptor doesn't block.
    [[gnu::hot]] void Run(uint16_t command, int fd, std::span<VNetHostFrame> frames) {
        for (VNetHostFrame& frame : frames.subspan(RunTogether(command, fd, frames))) {
            const auto [data, size] = std::pair(frame.bytes.data(), frame.bytes.size());
            const ssize_t count =
                command == IOCB_CMD_PREAD ? read(fd, data, size) : write(fd, data, size);
            frame.result = count < 0 ? -errno : count;
        }
    }

  private:
    static constexpr size_t kMaxFrames = 16;
    static constexpr size_t kMinFrames = 3;  // it takes a second call to get the results

    // Returns how many of the first frames have their results.
    [[gnu::hot]] size_t RunTogether(uint16_t command, int fd, std::span<VNetHostFrame> frames) {
        if (frames.size() < kMinFrames || frames.size() > kMaxFrames || !HasContext()) {
            return 0;
        }
        iocb requests[kMaxFrames];
        iocb* list[kMaxFrames];
        for (size_t i = 0; i < frames.size(); i++) {
            requests[i] = {.aio_data = i,
                           .aio_lio_opcode = command,
                           .aio_fildes = static_cast<uint32_t>(fd),
                           .aio_buf = reinterpret_cast<uintptr_t>(frames[i].bytes.data()),
                           .aio_nbytes = frames[i].bytes.size()};
            list[i] = &requests[i];
        }
        const long submitted = syscall(SYS_io_submit, context_, frames.size(), list);
        // Each request has ended by now, so this doesn't wait.
        for (long done = 0; done < submitted;) {
            io_event events[kMaxFrames];
            const long count = syscall(SYS_io_getevents, context_, submitted - done,
                                       submitted - done, events, nullptr);
            VERIFY(count >= 0 || errno == EINTR);
            for (long i = 0; i < count; i++) {
                frames[events[i].data].result = events[i].res;
            }
            done += std::max(count, 0L);
        }
        return std::max(submitted, 0L);
    }

    bool HasContext() {
        if (!std::exchange(tried_, true) && syscall(SYS_io_setup, kMaxFrames, &context_) != 0) {
            context_ = 0;
        }
        return context_ != 0;
    }

    bool tried_ = false;
    aio_context_t context_ = 0;
};

class TapPort : public VNetHostPort {
  public:
    TapPort(std::string network, Tap tap, Rights rights)
        : network_(std::move(network)), tap_(std::move(tap)), rights_(rights) {}

    [[gnu::hot]] int GetDataFd() const override { return tap_.fd.Get(); }
    bool IsOpenedAsUser() const override { return rights_ == Rights::User; }
    [[gnu::hot]] void Send(std::span<VNetHostFrame> frames) override {
        calls_.Run(IOCB_CMD_PWRITE, tap_.fd.Get(), frames);
    }
    [[gnu::hot]] void Receive(std::span<VNetHostFrame> buffers) override {
        calls_.Run(IOCB_CMD_PREAD, tap_.fd.Get(), buffers);
    }

    // An administrator who restarts a network deletes its devices, and makes them again before the
    // bridge is up. A device that was made for this port meanwhile would be in the way.
    bool Renew() override {
        const std::optional<Survey> survey = TakeSurvey();
        if (!survey || survey->bridge == 0) {
            return false;
        }
        Tap tap = With(rights_, [this] { return OpenFreeTap(network_, rights_); });
        if (!tap.fd) {
            return false;
        }
        tap_ = std::move(tap);
        return true;
    }

    // Every change of any interface wakes the descriptor; TakeEvent then looks at the whole.
    Descriptor OpenEvents() override {
        Descriptor events(
            socket(AF_NETLINK, SOCK_RAW | SOCK_NONBLOCK | SOCK_CLOEXEC, NETLINK_ROUTE));
        const sockaddr_nl changes = {.nl_family = AF_NETLINK, .nl_groups = RTMGRP_LINK};
        // Its acknowledgement makes the descriptor readable.
        const nlmsghdr nothing = {.nlmsg_len = sizeof nothing,
                                  .nlmsg_type = NLMSG_NOOP,
                                  .nlmsg_flags = NLM_F_REQUEST | NLM_F_ACK};
        if (!events ||
            bind(events.Get(), reinterpret_cast<const sockaddr*>(&changes), sizeof changes) != 0 ||
            send(events.Get(), &nothing, sizeof nothing, 0) < 0) {
            return {};
        }
        reported_.reset();
        return events;
    }

    std::optional<VNetLinkEvent> TakeEvent(int eventFd) override {
        char unread;
        while (recv(eventFd, &unread, sizeof unread, 0) >= 0 || errno == ENOBUFS) {
        }
        const std::optional<Survey> survey = TakeSurvey();
        // A restarted network has another bridge.
        if (survey && survey->bridge != 0 && survey->bridge != bridge_) {
            bridge_ = survey->bridge;
            With(rights_, [this] { return BringUp(tap_.name, network_); });
        }
        if (!survey || (reported_ && reported_->up == survey->link.up)) {
            return {};
        }
        const uint32_t lastCarrier = reported_ ? reported_->hostAdapter : 0;
        reported_ = survey->link.up ? survey->link : VNetLinkEvent{false, lastCarrier};
        return reported_;
    }

    std::optional<VNetBridgeStatus> GetBridgeStatus() override {
        const std::optional<Survey> survey = TakeSurvey();
        return survey ? std::optional(survey->status) : std::nullopt;
    }

    // The claim is the name of a socket, which the host frees with the process and keeps apart for
    // each network namespace.
    bool ClaimAddress(const MACAddress& address) override {
        claim_.Reset(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        sockaddr_un name = {.sun_family = AF_UNIX};
        const std::string text = "qev/" + network_ + "/" + MAC_FormatAddress(address);
        text.copy(name.sun_path + 1, sizeof name.sun_path - 1);
        return bind(claim_.Get(), reinterpret_cast<const sockaddr*>(&name), sizeof name) == 0 ||
               errno != EADDRINUSE;
    }

  private:
    struct Survey {
        VNetBridgeStatus status;
        VNetLinkEvent link;
        int bridge;  // its index if it is up, else 0
    };

    // The link follows the carrier of the bridge's real interfaces. Where there are none, it is up
    // as long as the bridge is, or without a bridge the TAP device.
    std::optional<Survey> TakeSurvey() const {
        const auto links = Netlink_ListLinks();
        if (!links) {
            return {};
        }
        const auto isUp = [&links](auto link) {
            return link != links->end() && (link->flags & IFF_UP) != 0;
        };
        const auto bridge = std::ranges::find(*links, network_, &NetlinkLink::name);
        if (bridge == links->end()) {
            const auto tap = std::ranges::find(*links, tap_.name, &NetlinkLink::name);
            return Survey{VNetBridgeStatus::NotRunning, {isUp(tap), 0}, 0};
        }
        int numUplinks = 0;
        std::vector<uint32_t> running;
        for (const NetlinkLink& link : *links) {
            if (link.master == bridge->index && !link.name.starts_with(TapPrefix(network_))) {
                numUplinks++;
                if ((link.flags & IFF_LOWER_UP) != 0 && isUp(bridge)) {
                    running.push_back(link.index);
                }
            }
        }
        if (running.empty()) {
            return Survey{VNetBridgeStatus::InterfaceDown,
                          {numUplinks == 0 && isUp(bridge), 0},
                          isUp(bridge) ? bridge->index : 0};
        }
        return Survey{
            std::ssize(running) == numUplinks ? VNetBridgeStatus::Up : VNetBridgeStatus::SomeDown,
            {true, running.front()},
            bridge->index};
    }

    const std::string network_;
    Tap tap_;
    const Rights rights_;
    FrameCalls calls_;
    Descriptor claim_;
    int bridge_ = 0;  // that the device has joined
    std::optional<VNetLinkEvent> reported_;
};

}  // namespace

std::unique_ptr<VNetHostPort> VNetHostPort_OpenTap(const std::string& network) {
    Rights rights = Rights::User;
    Tap tap = OpenFreeTap(network, rights);
    if (tap.error == EPERM || tap.error == EACCES) {
        rights = Rights::Program;
        tap = With(rights, [&] { return OpenFreeTap(network, rights); });
    }
    if (!tap.fd) {
        ReportNoTap(network, tap.error);
        return nullptr;
    }
    return std::make_unique<TapPort>(network, std::move(tap), rights);
}
