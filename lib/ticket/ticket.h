// Tickets: how a local peer proves that the VM process has sent it.
//
// The process writes a file that is named after a random text into a directory which only root can
// read, and hands the text to the peer. Whoever is shown a ticket compares it with the file, which
// also tells the machine and the service that it was issued for. Tickets are good for two minutes;
// a check doesn't use them up.
//
//     /var/run/zorvan/tickets/       mode 0700
//         vmtck-XXXXXXXXXXXXXXXX     mode 0600, the first 16 characters of the ticket
//
//     TICKET\n CONFIGURATION FILE\n [SERVICE\n]
//
// A ticket has 16 to 255 printable characters other than blanks. Any thread may call; the steps on
// the files are made as root. Failures are logged.
//
// For a service beside the machine that checks who comes. This program doesn't link it.
#pragma once

#include <optional>
#include <string>

// A new ticket, for the machine with this configuration file. Empty when it can't be written or the
// name holds a line feed.
std::optional<std::string> Ticket_Create(const std::string& configFile);
std::optional<std::string> Ticket_CreateForService(const std::string& configFile,
                                                   const std::string& service);
// Writes a ticket that the caller has made, of more than 16 characters. `service` isn't empty.
[[nodiscard]] bool Ticket_WriteForService(const std::string& configFile, const std::string& service,
                                          const std::string& ticket);

struct TicketOwner {
    std::string configFile;
    std::string service;  // empty when the ticket was issued for none
};
// Whom the ticket was issued for; empty when it isn't valid.
std::optional<TicketOwner> Ticket_Check(const std::string& ticket);

bool Ticket_Delete(const std::string& ticket);  // true when its file was removed
// Removes tickets that are older than two minutes, as every check does. False when the directory
// can't be listed.
bool Ticket_Reap();
