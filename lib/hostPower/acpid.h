// Events of the host's ACPI daemon: batteries, adapter, buttons, lid.
//
// The daemon writes a line for each event, "CLASS DEVICE TYPE DATA", the last two in hexadecimal.
// Of the lid, daemons since version 2 say "button/lid LID open", or "close", instead. A connection
// belongs to one thread at a time. None of the calls waits for events.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "lib/misc/descriptor.h"

inline constexpr char kAcpidDefaultSocket[] = "/var/run/acpid.socket";

enum AcpidEventType : uint64_t {
    ACPID_STATUS_CHANGED = 0x80,  // of a battery or the adapter; a button was pressed
    ACPID_INFORMATION_CHANGED = 0x81,
};

struct AcpidEvent {
    std::string deviceClass;  // "battery", "button/power"
    uint64_t type;            // AcpidEventType, or what the class defines
};

class Acpid {
  public:
    // `user` begins the names under which the connection logs: "Battery".
    explicit Acpid(std::string user) : user_(std::move(user)) {}

    // As root for the default socket. False, with a line in the log, when the daemon isn't there.
    bool Connect(const std::string& socketName);
    // False for good once the daemon has ended.
    bool IsConnected() const { return bool{socket_}; }
    // The next event that has arrived.
    std::optional<AcpidEvent> Next();

  private:
    void Receive();

    const std::string user_;
    Descriptor socket_;
    std::string received_;  // lines not taken yet
    bool toldBadFormat_ = false;
};
