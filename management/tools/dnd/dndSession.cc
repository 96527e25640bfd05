/*
 * Holds the state that a controller keeps between the user interface and the guest. Messages from
 * either side arrive through two RPC objects; pings are answered here and the rest goes to the
 * derived class. The guest's ping sets the allowed capabilities and lifts the state from NO_GUEST
 * to READY, from where Take can begin a session. A send that fails on either side falls back
 * through Reset.
 */
#include "management/tools/dnd/dndSession.h"

#include "lib/config/configDB.h"
#include "lib/misc/host/hostinfo.h"

namespace {

struct PolicyRow {
    DnDCPKind kind;
    DnDDirection direction;
    uint32_t cap;
    const char* key;
};
constexpr PolicyRow kPolicy[] = {
#define POLICY(kind, direction, cap, key) {DnDCPKind::kind, DnDDirection::direction, cap, key},
#include "management/tools/dnd/dndPolicy.inc"
#undef POLICY
};

uint32_t ReadPolicy(DnDCPKind kind, DnDDirection direction) {
    // Starts with every bit set; each matching setting that is true takes its bits away. Rows for
    // All match only when All is asked for, so ComputePolicy combines them with each direction.
    uint32_t caps = ~0u;
    for (const PolicyRow& row : kPolicy) {
        if (row.kind == kind && row.direction == direction &&
            ConfigDB_GetBool(false, "%s", row.key)) {
            caps &= ~row.cap;
        }
    }
    return caps;
}

}  // namespace

DnDSession::DnDSession(DnDCPKind kind, int32_t guestVersion, DnDCPTransport* host,
                       DnDCPTransport* guest, FileTransferRelay* transferRelay)
    : relay(transferRelay),
      kind_(kind),
      host_(DnDCPRpc_Create(4, host, kind,
                            [this](const DnDCPMessage& message) {
                                if (message.command == DNDCP_CMD_PING) {
                                    Answer(message, false);
                                } else {
                                    OnHost(message);
                                }
                            })),
      guest_(DnDCPRpc_Create(guestVersion, guest, kind, [this](const DnDCPMessage& message) {
          if (message.command == DNDCP_CMD_PING) {
              Answer(message, true);
          } else {
              OnGuest(message);
          }
      })) {
    constexpr int32_t kFirstWithPing = 4;
    // Older guests aren't waited for: with version 2 or 3 the session is ready at once, limited by
    // the settings alone.
    if (guestVersion < kFirstWithPing) {
        ComputePolicy(~0u);
        SetState(READY);
    }
}

void DnDSession::ComputePolicy(uint32_t peerCaps) {
    // Without the valid bit the peer's word says nothing about its capabilities, so it restricts
    // nothing.
    const uint32_t peer = (peerCaps & DND_CAP_VALID) != 0 ? peerCaps : ~0u;
    const uint32_t all = ReadPolicy(kind_, DnDDirection::All) & peer;
    capsToGuest_ = ReadPolicy(kind_, DnDDirection::HostToGuest) & all;
    capsToHost_ = ReadPolicy(kind_, DnDDirection::GuestToHost) & all;
}

void DnDSession::Answer(const DnDCPMessage& ping, bool isGuest) {
    bool isNew = false;
    if (isGuest) {
        ComputePolicy(ping.params[3]);
        // Read before SetState changes it. The user interface hears only of the guest's first
        // ping; its own ping gets no reply until the guest is there.
        isNew = state == NO_GUEST;
        if (isNew) {
            SetState(READY);
        }
    }
    if (isNew || (!isGuest && state != NO_GUEST)) {
        ToHost({.command = DNDCP_CMD_PING_REPLY, .params = {0, 0, 0, capsToGuest_}});
    }
    if (isGuest) {
        ToGuest({.command = DNDCP_CMD_PING_REPLY, .params = {0, 0, 0, capsToHost_}});
    }
}

bool DnDSession::ToHost(DnDCPMessage message) {
    const bool ok = host_->Send(message);
    if (!ok) {
        Reset();
    }
    return ok;
}

bool DnDSession::ToGuest(DnDCPMessage message) {
    const bool ok = guest_->Send(message);
    if (!ok) {
        Reset();
    }
    return ok;
}

void DnDSession::Refuse(uint32_t command, DnDCPStatus status) {
    ToHost(
        {.command = DNDCP_CMP_REPLY, .session = session, .status = status, .params = {0, command}});
}

void DnDSession::SetState(int newState) {
    state = newState;
    lastChangeNs_ = Hostinfo_MonotonicTimeNS();
}

void DnDSession::Reset() {
    // Asked before the state changes, since the answer depends on it; otherwise the relay would
    // stay busy for both controllers.
    if (IsTransferring()) {
        relay->End();
    }
    if (state != NO_GUEST) {
        SetState(READY);
    }
    hasHost = false;
}

bool DnDSession::Take() {
    constexpr uint64_t kPatienceNs = 10'000'000'000;
    if (state != READY) {
        // A session whose state last changed 4 seconds ago is left alone; after 12 seconds it is
        // reset and replaced.
        if (state == NO_GUEST || Hostinfo_MonotonicTimeNS() - lastChangeNs_ < kPatienceNs) {
            return false;
        }
        Reset();
    }
    NewSession();
    return true;
}

void DnDSession::NewSession() {
    hasHost = true;
    // After the highest number comes 1, so 0 stays the value from before the first session.
    session = session == ~0u ? 1 : session + 1;
}

bool DnDSession::IsAllowed(uint32_t caps, DnDDirection direction) const {
    const uint32_t allowed = direction == DnDDirection::HostToGuest ? capsToGuest_ : capsToHost_;
    // Asking for 0b110 when 0b010 is allowed leaves 0b100, so the answer is false. Asking for
    // nothing is allowed.
    return (caps & ~allowed) == 0;
}

std::vector<uint8_t> DnDSession::Filter(std::span<const uint8_t> data, DnDDirection direction,
                                        bool* hasFiles) const {
    // The other kind's settings don't count.
    constexpr uint32_t kDnDFormats = DND_CAP_DND_TEXT | DND_CAP_DND_RTF | DND_CAP_DND_IMAGE |
                                     DND_CAP_DND_FILES | DND_CAP_DND_FILE_CONTENTS;
    const uint32_t own = kind_ == DnDCPKind::DnD ? kDnDFormats : ~kDnDFormats;
    const uint32_t caps = direction == DnDDirection::HostToGuest ? capsToGuest_ : capsToHost_;
    DnDClipboard clipboard;
    *hasFiles = false;
    // Data that can't be read and data with nothing left both come back empty, with hasFiles
    // false. Files are looked for only after filtering, so forbidden ones don't count.
    if (!clipboard.Unserialize(data) || clipboard.FilterByCaps(caps & own)) {
        return {};
    }
    *hasFiles = clipboard.ItemExists(DND_FORMAT_FILE_LIST);
    return clipboard.Serialize();
}
