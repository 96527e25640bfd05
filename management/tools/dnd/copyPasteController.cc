// The common clipboard of host and guest.
#include "management/tools/dnd/dndSession.h"

namespace {

enum CopyPasteState : int {
    SENDING = 2,   // the guest gets the host's files
    ASKED = 3,     // for the guest's clipboard
    FETCHING = 4,  // the host gets the guest's files
};
constexpr auto kToGuest = DnDDirection::HostToGuest;
constexpr auto kToHost = DnDDirection::GuestToHost;

// Passes clipboard contents and file requests between the two sides and checks each against the
// session and state. After a completed file transfer the state is READY again with the session
// unchanged, so the same files can be pasted once more.
class CopyPasteController final : public DnDSession {
  public:
    CopyPasteController(int32_t version, DnDCPTransport* host, DnDCPTransport* guest,
                        FileTransferRelay* transferRelay)
        : DnDSession(DnDCPKind::CopyPaste, version, host, guest, transferRelay) {}

    // Only in SENDING is the guest told, as it is then waiting for files from the host. This
    // precedes Reset, while the session is still that of the transfer.
    void LoseHost() override {
        if (state == SENDING) {
            ToGuest({.command = CP_CMD_GET_FILES_DONE,
                     .session = session,
                     .status = DNDCP_STATUS_REFUSED});
        }
        Reset();
    }

  private:
    // Both states are entered only after relay->Begin() has succeeded.
    bool IsTransferring() const override { return state == SENDING || state == FETCHING; }

    void OnHost(const DnDCPMessage& message) override {
        // A message about finished files that belongs to another session or comes in the wrong
        // state resets the session, but only if there is a host. Without one it is ignored.
        const bool isCurrent = hasHost && message.session == session;
        switch (message.command) {
            case CP_CMD_SEND_CLIPBOARD:
                return message.data.empty() ? void() : SendClipboard(message);
            case CP_CMD_REQUEST_CLIPBOARD:
                return RequestClipboard(message);
            case CP_CMD_REQUEST_FILES:
                return FetchFiles(message);
            case CP_CMD_SEND_FILES_DONE:
                if (isCurrent && state == SENDING) {
                    relay->End();
                    SetState(READY);
                    DnDCPMessage passed = message;
                    // What the host has finished sending, the guest has finished getting, so the
                    // command changes on the way.
                    passed.command = CP_CMD_GET_FILES_DONE;
                    ToGuest(std::move(passed));
                } else if (hasHost) {
                    Reset();
                }
                return;
            case CP_CMD_GET_FILES_DONE:
                if (isCurrent && state == FETCHING) {
                    relay->End();
                    SetState(READY);
                } else if (hasHost) {
                    Reset();
                }
                return;
            default:
                return;
        }
    }

    void SendClipboard(const DnDCPMessage& message) {
        // A nonzero params[4] demands DND_CAP_CP_ACTIVE on top of DND_CAP_CP.
        const uint32_t needed = DND_CAP_CP | (message.params[4] != 0 ? DND_CAP_CP_ACTIVE : 0u);
        if (!IsAllowed(needed, kToGuest)) {
            Refuse(message.command, DNDCP_STATUS_REFUSED);
            return Reset();
        }
        // Unlike the refusal above, this leaves the session alone, so a transfer that is running
        // goes on.
        if (relay->isBusy || state == NO_GUEST) {
            return Refuse(message.command, DNDCP_STATUS_BUSY);
        }
        Reset();
        DnDCPMessage passed = message;
        passed.command = CP_CMD_RECV_CLIPBOARD;
        // Filter also notes in hostHasFiles_ whether files are among the data, which SendFiles
        // relies on later. If nothing is left after filtering, no new session begins and the guest
        // gets nothing.
        passed.data = Filter(message.data, kToGuest, &hostHasFiles_);
        if (!passed.data.empty()) {
            NewSession();
            passed.session = session;
            ToGuest(std::move(passed));
        }
    }

    void RequestClipboard(const DnDCPMessage& message) {
        if (!IsAllowed(DND_CAP_CP, kToHost)) {
            Refuse(message.command, DNDCP_STATUS_REFUSED);
            return Reset();
        }
        if (relay->isBusy || !Take()) {
            return Refuse(message.command, DNDCP_STATUS_BUSY);
        }
        // Set before the message goes out, because OnGuest accepts a clipboard only in ASKED.
        SetState(ASKED);
        DnDCPMessage passed = message;
        passed.session = session;
        ToGuest(std::move(passed));
    }

    void FetchFiles(const DnDCPMessage& message) {
        // Tested first and without a reset, so that a second request can't break off a transfer. A
        // wrong session or a clipboard without files does reset.
        if (state != READY) {
            return Refuse(message.command, DNDCP_STATUS_BUSY);
        }
        if (message.session != session || !guestHasFiles_) {
            Refuse(message.command,
                   message.session != session ? DNDCP_STATUS_WRONG_SESSION : DNDCP_STATUS_NOTHING);
            return Reset();
        }
        if (!relay->Begin()) {
            return Refuse(message.command, DNDCP_STATUS_BUSY);
        }
        SetState(FETCHING);
        // Refuse merely carries the status back to the host, here that of acceptance.
        Refuse(message.command, DNDCP_STATUS_ACCEPTED);
    }

    void OnGuest(const DnDCPMessage& message) override {
        if (message.command == CP_CMD_REQUEST_FILES) {
            SendFiles(message);
        } else if (message.command == CP_CMD_SEND_CLIPBOARD && !message.data.empty()) {
            // The guest's clipboard counts only as the answer to RequestClipboard, in the same
            // session. An empty one doesn't get here and changes nothing.
            if (message.session != session || state != ASKED) {
                return Reset();
            }
            DnDCPMessage passed = message;
            passed.command = CP_CMD_RECV_CLIPBOARD;
            passed.data = Filter(message.data, kToHost, &guestHasFiles_);
            if (passed.data.empty()) {
                passed.data = DnDClipboard().Serialize();  // the host waits for an answer
            }
            SetState(READY);
            ToHost(std::move(passed));
        }
    }

    // The guest pastes files that the host has copied.
    void SendFiles(const DnDCPMessage& message) {
        // Answers the request itself, with the command it refers to in params[1]. `fail` instead
        // reports the transfer as over and resets. Both use the session from the message, which
        // may differ from the current one.
        const auto refuse = [&](DnDCPStatus status) {
            return ToGuest({.command = DNDCP_CMP_REPLY,
                            .session = message.session,
                            .status = status,
                            .params = {0, message.command}});
        };
        const auto fail = [&] {
            ToGuest({.command = CP_CMD_GET_FILES_DONE,
                     .session = message.session,
                     .status = DNDCP_STATUS_REFUSED});
            Reset();
        };
        if (state != READY) {
            // No `fail` here: it would reset a transfer that is under way.
            refuse(DNDCP_STATUS_BUSY);
        } else if (message.session != session || !hostHasFiles_) {
            refuse(message.session != session ? DNDCP_STATUS_WRONG_SESSION : DNDCP_STATUS_NOTHING);
            fail();
        } else if (!relay->Begin()) {
            fail();
        } else {
            SetState(SENDING);
            // SENDING is already set when the host is asked. If the request can't be delivered,
            // the guest is told that the transfer is over.
            if (!ToHost(
                    {.command = CP_CMD_REQUEST_FILES, .session = session, .data = message.data})) {
                fail();
            }
        }
    }

    bool hostHasFiles_ = false;   // on the host's clipboard, which the guest has
    bool guestHasFiles_ = false;  // on the guest's, which the host has
};

}  // namespace

std::unique_ptr<DnDSession> CopyPasteController_Create(int32_t guestVersion, DnDCPTransport* host,
                                                       DnDCPTransport* guest,
                                                       FileTransferRelay* relay) {
    return std::make_unique<CopyPasteController>(guestVersion, host, guest, relay);
}
