// Asking the kernel about the host's network interfaces, addresses and routes.
//
// Any thread. The answers are those of the calling thread's network namespace.
#pragma once

#include <linux/rtnetlink.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <string>
#include <vector>

// One object of a dump: a fixed record (ifinfomsg, ifaddrmsg, rtmsg) and attributes behind it.
class NetlinkMessage {
  public:
    NetlinkMessage(std::span<const uint8_t> payload, size_t recordSize)
        : payload_(payload.begin(), payload.end()), recordSize_(recordSize) {}

    template <typename Record>
    Record GetRecord() const {
        Record record = {};
        memcpy(&record, payload_.data(), std::min(sizeof record, payload_.size()));
        return record;
    }

    // The first attribute of that type; the bytes live as long as the message.
    std::optional<std::span<const uint8_t>> Find(uint16_t type) const;
    std::optional<uint32_t> FindUint32(uint16_t type) const;  // as it is in memory
    std::optional<std::string> FindString(uint16_t type) const;

  private:
    std::vector<uint8_t> payload_;
    size_t recordSize_;
};

// All objects of a kind (RTM_GETLINK, RTM_GETADDR, RTM_GETROUTE) whose records have `recordSize`
// bytes, for an address family or AF_UNSPEC. Empty on failure, with errno and a line in the log.
std::optional<std::vector<NetlinkMessage>> Netlink_Dump(uint16_t request, uint8_t family,
                                                        size_t recordSize);

struct NetlinkLink {
    int index;
    std::string name;
    uint32_t flags;  // IFF_UP, IFF_RUNNING and their like
    int master;      // the index of its bridge; 0 for none
};
std::optional<std::vector<NetlinkLink>> Netlink_ListLinks();
