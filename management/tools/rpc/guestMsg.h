// Guest messages: whole byte strings between programs in the guest and the process, through the
// backdoor.
//
// A program opens one of eight channels for a protocol, which it names by a number. It sends a
// message by its size and then four bytes at a time, or in one string I/O transfer on the
// high-bandwidth port, and fetches the machine's message the same way. Contents are the protocols'
// business: see guestRpc.h.
//
// A step is an IN from the backdoor's port with 30 in CX (devices/firmware/backdoor.h):
//
//     upper half of ECX   in: GuestMsgStep           out: GuestMsgStatus bits, 0 when refused
//     upper half of EDX   in: the channel            out: what follows, see GuestMsgStep
//     EBX                 in: the argument           out: size or next bytes of the message
//     ESI, EDI            the halves of the cookie, on channels that were opened with one
//
// On the high-bandwidth port the command in BX is 0, and bit 16 of EBX says both ways that all is
// well. The cookie is in ESI and EBP for a transfer into the guest, else in EBP and EDI.
//
// All calls want the default device lock, and callbacks run with it. The guest's steps come on its
// virtual CPUs' threads, with the VM lock too.
#pragma once

#include <cstdint>
#include <string_view>

inline constexpr unsigned kGuestMsgChannels = 8;

enum GuestMsgStep : uint32_t {
    GUESTMSG_OPEN = 0,  // EBX: the protocol, with bit 31 for a cookie. EDX becomes the channel
    GUESTMSG_SEND_SIZE = 1,
    GUESTMSG_SEND_PAYLOAD = 2,
    GUESTMSG_RECEIVE_SIZE = 3,     // EDX becomes 1 when there is a message
    GUESTMSG_RECEIVE_PAYLOAD = 4,  // EBX bit 0: the guest is well so far. EDX becomes 2
    GUESTMSG_RECEIVE_STATUS = 5,   // EBX bit 0: the guest has the message
    GUESTMSG_CLOSE = 6,
};
enum GuestMsgStatus : uint32_t {
    GUESTMSG_SUCCESS = 0x01,
    GUESTMSG_HAS_MESSAGE = 0x02,
    GUESTMSG_CHECKPOINT = 0x10,  // cut the transfer off; the channel is idle again
    GUESTMSG_HIGH_BANDWIDTH = 0x80,
};
inline constexpr uint32_t kGuestMsgCookieFlag = 0x80000000;

// What has become of a posted message: a combination.
enum GuestMsgDoneFlags : uint32_t {
    GUESTMSG_DONE_READ = 0x01,
    GUESTMSG_DONE_CLOSED = 0x04,
    GUESTMSG_DONE_UNPOSTED = 0x08,
    GUESTMSG_DONE_CHECKPOINT = 0x10,
    GUESTMSG_DONE_POWER_OFF = 0x20,
    GUESTMSG_DONE_RECLAIMED = 0x40,  // another program needed the channel
};
enum class GuestMsgCloseReason : int { Guest = 0, Host = 1, Reclaimed = 2 };

// What a protocol does with its channels.
struct GuestMsgProtocol {
    uint32_t magic;  // by which the guest names it; bit 31 is clear
    // A complete message of the guest, valid until this returns. False answers it as failed. May
    // close the channel, or post a message.
    bool (*receive)(unsigned channel, std::string_view message);
    // The channel has closed, other than by power-off. May be null.
    void (*close)(unsigned channel, GuestMsgCloseReason reason);
    bool checkpointable;  // its channels survive a checkpoint
};
inline constexpr unsigned kGuestMsgProtocols = 3;
void GuestMsg_RegisterProtocol(unsigned slot, const GuestMsgProtocol& protocol);
void GuestMsg_UnregisterProtocol(unsigned slot);

// Called once for each posted message.
using GuestMsgDoneFn = void (*)(void* data, unsigned channel, uint32_t flags);
// The message stays the caller's, and valid until `done`. False when one is posted already.
[[nodiscard]] bool GuestMsg_Post(unsigned channel, std::string_view message, GuestMsgDoneFn done,
                                 void* data);
// Takes the message back, which `done` hears of with `reason` among the flags. False when none is
// posted.
bool GuestMsg_Unpost(unsigned channel, uint32_t reason);

void GuestMsg_CloseChannel(unsigned channel);        // does nothing when it is closed
int64_t GuestMsg_GetLastActivity(unsigned channel);  // virtual time in microseconds
