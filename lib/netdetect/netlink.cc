// Dumps of the kernel's routing netlink.
#include "lib/netdetect/netlink.h"

#include <sys/socket.h>

#include <cerrno>

#include "lib/log/log.h"
#include "lib/misc/descriptor.h"

namespace {

constexpr size_t kReplyBufferSize = 32768;  // the most that the kernel sends at once

// More means that the buffer is used up without an end marker and another receive is due. Failed
// comes with errno set, which Netlink_Dump logs.
enum class Progress { More, Done, Failed };

// Walks the messages that one receive has packed together. Each payload is copied into its
// NetlinkMessage, so the caller may reuse the buffer at once.
Progress TakeReplies(std::span<const uint8_t> replies, size_t recordSize,
                     std::vector<NetlinkMessage>* messages) {
    nlmsghdr header;
    while (replies.size() >= sizeof header) {
        memcpy(&header, replies.data(), sizeof header);
        // nlmsg_len includes the header. It must be checked before the spans are cut, since they
        // don't check bounds themselves, and a length of 0 would keep the loop in place.
        if (header.nlmsg_len < sizeof header || header.nlmsg_len > replies.size() ||
            header.nlmsg_type == NLMSG_ERROR) {
            errno = EPROTO;
            return Progress::Failed;
        }
        if (header.nlmsg_type == NLMSG_DONE) {
            return Progress::Done;
        }
        messages->emplace_back(replies.first(header.nlmsg_len).subspan(sizeof header), recordSize);
        // Messages begin at multiples of 4 bytes, but the last may lack its padding: with 30 bytes
        // left and a length of 30, the aligned 32 is cut back to 30.
        replies = replies.subspan(std::min<size_t>(NLMSG_ALIGN(header.nlmsg_len), replies.size()));
    }
    return Progress::More;
}

}  // namespace

std::optional<std::span<const uint8_t>> NetlinkMessage::Find(uint16_t type) const {
    rtattr attribute;
    // Attributes start behind the aligned record. With a record of 8 bytes and a first attribute
    // of length 8, the offsets are 8 and then 16.
    for (size_t offset = NLMSG_ALIGN(recordSize_); offset + sizeof attribute <= payload_.size();
         offset += RTA_ALIGN(attribute.rta_len)) {
        memcpy(&attribute, &payload_[offset], sizeof attribute);
        // rta_len includes its own 4-byte header. A smaller value could stall the loop and a
        // larger one than the rest would read past the payload, so either ends the search as if
        // nothing was found.
        if (attribute.rta_len < sizeof attribute || attribute.rta_len > payload_.size() - offset) {
            break;
        }
        if (attribute.rta_type == type) {
            return std::span(payload_).subspan(offset, attribute.rta_len).subspan(sizeof attribute);
        }
    }
    return {};
}

std::optional<uint32_t> NetlinkMessage::FindUint32(uint16_t type) const {
    const auto bytes = Find(type);
    uint32_t value;
    // Only an attribute of exactly 4 bytes is accepted. The bytes aren't swapped, so an IPv4
    // address stays in network order.
    if (!bytes || bytes->size() != sizeof value) {
        return {};
    }
    memcpy(&value, bytes->data(), sizeof value);
    return value;
}

std::optional<std::string> NetlinkMessage::FindString(uint16_t type) const {
    const auto bytes = Find(type);
    if (!bytes) {
        return {};
    }
    // Ends at the first zero byte, or at the attribute's end if it has none.
    return std::string(bytes->begin(), std::ranges::find(*bytes, 0));
}

std::optional<std::vector<NetlinkMessage>> Netlink_Dump(uint16_t request, uint8_t family,
                                                        size_t recordSize) {
    const Descriptor kernel(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE));
    if (!kernel) {
        Log("Unable to create a socket errno - %d\n", errno);
        return {};
    }
    // Every kind of record begins with the address family.
    const nlmsghdr header = {.nlmsg_len = static_cast<uint32_t>(NLMSG_LENGTH(recordSize)),
                             .nlmsg_type = request,
                             .nlmsg_flags = NLM_F_REQUEST | NLM_F_DUMP};
    // Serves for the request and then for the replies. It starts out as zeros, so the record's
    // fields behind the family are sent as 0.
    std::vector<uint8_t> buffer(kReplyBufferSize);
    memcpy(buffer.data(), &header, sizeof header);
    buffer[sizeof header] = family;
    if (send(kernel.Get(), buffer.data(), header.nlmsg_len, 0) < 0) {
        Log("Error while sending data, errno - %d\n", errno);
        return {};
    }
    std::vector<NetlinkMessage> messages;
    // A dump may take several receives, and only the end marker finishes it. After a failure the
    // messages collected so far are dropped, so a caller never gets a partial list.
    for (Progress progress = Progress::More; progress != Progress::Done;) {
        const ssize_t length =
            TEMP_FAILURE_RETRY(recv(kernel.Get(), buffer.data(), buffer.size(), 0));
        if (length == 0) {
            Log("Got no data\n");
            return {};
        }
        progress = length < 0 ? Progress::Failed
                              : TakeReplies(std::span(buffer).first(length), recordSize, &messages);
        if (progress == Progress::Failed) {
            Log("Error in receive errno - %d\n", errno);
            return {};
        }
    }
    return messages;
}

std::optional<std::vector<NetlinkLink>> Netlink_ListLinks() {
    const auto messages = Netlink_Dump(RTM_GETLINK, AF_UNSPEC, sizeof(ifinfomsg));
    if (!messages) {
        return {};
    }
    std::vector<NetlinkLink> links;
    for (const NetlinkMessage& message : *messages) {
        const auto record = message.GetRecord<ifinfomsg>();
        // A link without a name attribute is still listed, with an empty name.
        links.push_back({record.ifi_index, message.FindString(IFLA_IFNAME).value_or(""),
                         record.ifi_flags,
                         static_cast<int>(message.FindUint32(IFLA_MASTER).value_or(0))});
    }
    return links;
}
