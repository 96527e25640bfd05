// Dragging between the host and the guest.
//
//   into the guest:   ready -> entered -> sent -> dragging -> (with files: sending)  -> ready
//   onto the host:    ready -> asked -> offered <-> private, fetching files          -> ready
#include "management/tools/dnd/dndSession.h"

namespace {

// The order matters, since ranges are compared: ENTERED to SENDING is a drag into the guest, ASKED
// and above one out of it. READY lies below both.
enum DnDState : int {
    ENTERED = 2,      // the host's drag is over the guest's window
    SENT = 3,         // the guest has the data, and begins to drag
    DRAGGING = 4,     // within the guest
    SENDING = 6,      // dropped: the host sends the files
    ASKED = 7,        // whether something is being dragged out of the guest
    OFFERED = 8,      // to the host
    FETCHING = 9,     // the host gets the files
    IS_PRIVATE = 10,  // the host's drag is back over the guest
};
constexpr auto kToGuest = DnDDirection::HostToGuest;
constexpr auto kToHost = DnDDirection::GuestToHost;

// Checks each step of a drag against session and state, translates its command for the other side,
// and ends the session when a step is out of order.
class DnDController final : public DnDSession {
  public:
    DnDController(int32_t version, DnDCPTransport* host, DnDCPTransport* guest,
                  FileTransferRelay* transferRelay)
        : DnDSession(DnDCPKind::DnD, version, host, guest, transferRelay) {}

    void LoseHost() override {
        if (state >= ENTERED) {
            // In DRAGGING (4) the guest gets DND_CMD_SRC_CANCEL, in OFFERED (8)
            // DND_CMD_DEST_CANCEL. In READY there is no drag to cancel, and only the reset
            // happens.
            const uint32_t command = state < ASKED ? DND_CMD_SRC_CANCEL : DND_CMD_DEST_CANCEL;
            ToGuest({.command = command, .session = session});
        }
        Reset();
    }

  private:
    bool IsTransferring() const override { return state == SENDING || state == FETCHING; }

    // Goes on to `next` and then passes the message to the guest, which may answer at once. True:
    // the step is done, and a failure has ended the session.
    bool Pass(int next, uint32_t command, const DnDCPMessage& message) {
        SetState(next);
        DnDCPMessage passed = message;
        passed.command = command;
        ToGuest(std::move(passed));
        return true;
    }
    void Cancel(uint32_t ofSession) {
        ToGuest({.command = DND_CMD_SRC_CANCEL, .session = ofSession});
        Reset();
    }
    void AnswerEnter(uint32_t ofSession, DnDCPStatus status) {
        ToHost({.command = DND_CMD_DEST_DRAG_ENTER_REPLY, .session = ofSession, .status = status});
    }

    // ---- From the user interface

    void OnHost(const DnDCPMessage& message) override {
        // These three can start something and so come before the test for a host; they do their
        // own checks.
        switch (message.command) {
            case DND_CMD_DEST_DRAG_ENTER:
                return Enter();
            case DND_CMD_QUERY_EXITING:
                return QueryExiting(message);
            case DND_CMD_UPDATE_UNITY_DET_WND:
                return UpdateWindow(message);
            default:
                break;
        }
        if (!hasHost) {
            return;
        }
        if (message.command == DND_CMD_DEST_CANCEL) {
            // A cancel for the other direction, or when no drag is running, is ignored and doesn't
            // reset. The session isn't compared here but passed on as received.
            if (state >= ENTERED && state <= SENDING) {
                Cancel(message.session);
            }
        } else if (message.command == DND_CMD_SRC_CANCEL) {
            if (state >= ASKED) {
                ToGuest({.command = DND_CMD_DEST_CANCEL, .session = message.session});
                Reset();
            }
        } else if (!Continue(message, message.session == session)) {
            Reset();
        }
    }

    // The steps of a session. False for one that is out of order.
    bool Continue(const DnDCPMessage& message, bool isCurrent) {
        switch (message.command) {
            case DND_CMD_DEST_SEND_CLIPBOARD:
                return isCurrent && state == ENTERED && SendClipboard(message);
            // Mouse moves that come too early or too late are dropped without ending the drag;
            // only a wrong session ends it.
            case DND_CMD_MOVE_MOUSE:
                if (isCurrent && (state == DRAGGING || state == IS_PRIVATE)) {
                    ToGuest(message);
                }
                return isCurrent;
            case DND_CMD_DEST_DRAG_LEAVE:
                return isCurrent && Pass(READY, DND_CMD_SRC_CANCEL, message);
            case DND_CMD_DEST_DROP:
                return isCurrent && Drop(message);
            case DND_CMD_SEND_FILES_DONE:
                if (!isCurrent || state != SENDING) {
                    return false;
                }
                // The relay is given up before the guest hears that the files are complete, as it
                // may answer at once.
                relay->End();
                return Pass(READY, DND_CMD_GET_FILES_DONE, message);
            case DND_CMD_PRIV_DRAG_ENTER:
                return isCurrent && state == OFFERED && Pass(IS_PRIVATE, message.command, message);
            case DND_CMD_PRIV_DRAG_LEAVE:
                return isCurrent && state == IS_PRIVATE && Pass(OFFERED, message.command, message);
            case DND_CMD_PRIV_DROP:
                return isCurrent && Pass(READY, message.command, message);
            case DND_CMD_SRC_DROP:
                if (!isCurrent) {
                    return false;
                }
                // The drop and the end of the file transfer can come in either order, and the
                // second of them leads to READY. Drop first: the state stays FETCHING until
                // DND_CMD_GET_FILES_DONE finds dropped_ set. Files first: filesDone_ is set, the
                // state goes back to OFFERED, and the drop ends it. Without files the drop alone
                // is enough.
                dropped_ = true;
                return Pass(guestHasFiles_ && !filesDone_ ? state : int{READY}, DND_CMD_DEST_DROP,
                            message);
            case DND_CMD_REQUEST_FILES:
                // relay->Begin() stands last, so the relay is claimed only when all other
                // conditions hold.
                if (!isCurrent || state != OFFERED || !guestHasFiles_ || !relay->Begin()) {
                    return false;
                }
                SetState(FETCHING);
                return true;
            case DND_CMD_GET_FILES_DONE:
                if (!isCurrent || state != FETCHING) {
                    return false;
                }
                relay->End();
                filesDone_ = true;
                SetState(dropped_ ? int{READY} : OFFERED);
                return true;
            default:
                return true;  // not for this side
        }
    }

    void Enter() {
        if (!IsAllowed(DND_CAP_DND, kToGuest)) {
            // Session 0 goes with a refusal, since none has been taken for this drag.
            AnswerEnter(0, DNDCP_STATUS_REFUSED);
        } else if (relay->isBusy || !Take()) {
            AnswerEnter(0, DNDCP_STATUS_BUSY);
        } else {
            SetState(ENTERED);
            AnswerEnter(session, DNDCP_STATUS_ACCEPTED);
        }
    }
    bool SendClipboard(const DnDCPMessage& message) {
        // Only session and data reach the guest; the other fields of the host's message are left
        // out. hostHasFiles_ is set here for Drop. Empty data returns false, upon which OnHost
        // resets.
        DnDCPMessage passed = {.session = session,
                               .data = Filter(message.data, kToGuest, &hostHasFiles_)};
        if (passed.data.empty()) {
            return false;
        }
        return Pass(SENT, DND_CMD_SRC_DRAG_BEGIN, passed);
    }
    bool Drop(const DnDCPMessage& message) {
        // The relay must be free before the guest hears of the drop. With files the state is
        // SENDING until the host reports them sent; without files the drag is over at once.
        if (hostHasFiles_ && !relay->Begin()) {
            return false;
        }
        return Pass(hostHasFiles_ ? int{SENDING} : int{READY}, DND_CMD_SRC_DROP, message);
    }

    void QueryExiting(const DnDCPMessage& message) {
        if (!IsAllowed(DND_CAP_DND, kToHost)) {
            Refuse(message.command, DNDCP_STATUS_REFUSED);
            // The guest is also told to cancel when dragging out isn't allowed. When busy, the
            // running session is left as it is.
            Cancel(session);
        } else if (relay->isBusy || !Take()) {
            Refuse(message.command, DNDCP_STATUS_BUSY);
        } else {
            DnDCPMessage passed = message;
            passed.session = session;
            passed.params[3] = 0;
            Pass(ASKED, message.command, passed);
        }
    }
    void UpdateWindow(const DnDCPMessage& message) {
        const bool shows = message.params[4] != 0;
        // In READY both showing and hiding go through. In other states showing is answered with
        // BUSY, while hiding still goes through if there is a host and is refused otherwise.
        if (state != READY && (shows || !hasHost)) {
            return Refuse(message.command, shows ? DNDCP_STATUS_BUSY : DNDCP_STATUS_REFUSED);
        }
        if (shows) {
            // Only showing the window begins a new session; hiding it uses the current one.
            NewSession();
        }
        DnDCPMessage passed = message;
        passed.session = session;
        ToGuest(std::move(passed));
    }

    // ---- From the guest

    void OnGuest(const DnDCPMessage& message) override {
        const bool isCurrent = message.session == session;
        switch (message.command) {
            case DND_CMD_DEST_DRAG_ENTER:
                return message.data.empty() ? void() : Offer(message);
            case DND_CMD_DRAG_NOT_PENDING:
                // Counts only as the answer to QueryExiting. In any other situation the guest's
                // drag is cancelled.
                if (isCurrent && state == ASKED) {
                    SetState(READY);
                    ToHost({.command = message.command, .session = session});
                } else {
                    Cancel(session);
                }
                return;
            case DND_CMD_SRC_DRAG_BEGIN_DONE:
                return isCurrent && state == SENT ? SetState(DRAGGING) : Reset();
            case DND_CMD_SRC_DROP_DONE:
                // The guest is ready for the files only now, so the request goes to the host from
                // here and not from Drop. message.data is handed on unchanged.
                if (!isCurrent || state != SENDING) {
                    return Reset();
                }
                ToHost(
                    {.command = DND_CMD_REQUEST_FILES, .session = session, .data = message.data});
                return;
            case DND_CMD_UPDATE_FEEDBACK:
                if (!isCurrent) {
                    return Reset();
                }
                // Of the parameters only params[1] is handed on, in its old place.
                ToHost({.command = message.command,
                        .session = session,
                        .params = {0, message.params[1]}});
                return;
            default:
                return;
        }
    }
    void Offer(const DnDCPMessage& message) {
        if (!IsAllowed(DND_CAP_DND, kToHost)) {
            return Cancel(message.session);
        }
        // What enters from the guest's side begins as a drag on the host's, hence the other
        // command.
        DnDCPMessage offer = {.command = DND_CMD_SRC_DRAG_BEGIN, .session = session};
        offer.data = Filter(message.data, kToHost, &guestHasFiles_);
        if (offer.data.empty()) {
            return Cancel(session);
        }
        // READY is accepted as well as ASKED, so the guest may offer a drag without having been
        // asked. During another drag the offer resets the session.
        if (message.session != session || (state != READY && state != ASKED)) {
            return Reset();
        }
        // Both may still be set from the previous drag, and would make DND_CMD_SRC_DROP or
        // DND_CMD_GET_FILES_DONE end this one too early.
        filesDone_ = dropped_ = false;
        SetState(OFFERED);
        ToHost(std::move(offer));
    }

    bool hostHasFiles_ = false;   // in the drag into the guest
    // Set by Filter in Offer. It lets DND_CMD_REQUEST_FILES through and makes a drop wait for the
    // files.
    bool guestHasFiles_ = false;  // in the drag onto the host
    bool filesDone_ = false;      // the host has them
    bool dropped_ = false;        // on the host
};

}  // namespace

std::unique_ptr<DnDSession> DnDController_Create(int32_t guestVersion, DnDCPTransport* host,
                                                 DnDCPTransport* guest, FileTransferRelay* relay) {
    return std::make_unique<DnDController>(guestVersion, host, guest, relay);
}
