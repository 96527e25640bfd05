// What the controllers of drag-and-drop and of the common clipboard have in common.
//
// A controller is between the user interface, its host side, and the guest's tools. It checks
// each step against the machine's settings, passes it on, and keeps the state of the one session
// that there can be. What comes out of order ends the session. Main thread.
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "lib/dnd/dndClipboard.h"
#include "lib/dnd/dndRpc.h"

// The copy of files that belongs to a session: only one at a time, of both controllers.
struct FileTransferRelay {
    bool isBusy = false;

    bool Begin() { return !std::exchange(isBusy, true); }
    void End() { isBusy = false; }
};

enum class DnDDirection { All, HostToGuest, GuestToHost };

class DnDSession {
  public:
    virtual ~DnDSession() = default;
    DnDSession(const DnDSession&) = delete;
    DnDSession& operator=(const DnDSession&) = delete;

    // The user interface has gone: ends its session, and tells the guest.
    virtual void LoseHost() = 0;

  protected:
    // States that both have; the others are the controller's.
    enum State : int { NO_GUEST = 0, READY = 1 };

    DnDSession(DnDCPKind kind, int32_t guestVersion, DnDCPTransport* host, DnDCPTransport* guest,
               FileTransferRelay* relay);
    virtual void OnHost(const DnDCPMessage& message) = 0;
    virtual void OnGuest(const DnDCPMessage& message) = 0;
    virtual bool IsTransferring() const = 0;  // in this state the relay's transfer is ours

    // Failures end the session.
    bool ToHost(DnDCPMessage message);
    bool ToGuest(DnDCPMessage message);
    // Answers the user interface's command with a status.
    void Refuse(uint32_t command, DnDCPStatus status);

    void SetState(int state);
    void Reset();
    // Begins a session with the user interface. False while another one is younger than 10 seconds.
    bool Take();
    void NewSession();

    // All of the capabilities are allowed.
    bool IsAllowed(uint32_t caps, DnDDirection direction) const;
    // The clipboard without what isn't allowed; empty when nothing is left.
    std::vector<uint8_t> Filter(std::span<const uint8_t> data, DnDDirection direction,
                                bool* hasFiles) const;

    int state = NO_GUEST;
    uint32_t session = 0;
    bool hasHost = false;  // the user interface has a session
    FileTransferRelay* const relay;

  private:
    void Answer(const DnDCPMessage& ping, bool isGuest);
    void ComputePolicy(uint32_t peerCaps);

    const DnDCPKind kind_;
    uint64_t lastChangeNs_ = 0;
    uint32_t capsToGuest_ = ~0u;
    uint32_t capsToHost_ = ~0u;
    const std::unique_ptr<DnDCPRpc> host_;
    const std::unique_ptr<DnDCPRpc> guest_;
};

// For a guest of version 2, 3 or 4. The transports and the relay outlive the controller.
std::unique_ptr<DnDSession> DnDController_Create(int32_t guestVersion, DnDCPTransport* host,
                                                 DnDCPTransport* guest, FileTransferRelay* relay);
std::unique_ptr<DnDSession> CopyPasteController_Create(int32_t guestVersion, DnDCPTransport* host,
                                                       DnDCPTransport* guest,
                                                       FileTransferRelay* relay);
