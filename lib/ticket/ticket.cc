/*
 * Issues tickets as files in one directory, and checks, removes and expires them. A new ticket is
 * a random UUID that goes through Ticket_Write into a file named after its first 16 characters; a
 * check finds the file by the same 16 and then compares the whole ticket with the first line. Both
 * get the path from Ticket_GetFileName, which also vets the characters and sets up the directory,
 * so a RootScope has to be open before it is called. The age of a ticket is its file's
 * modification time, which only Ticket_Reap looks at, and each check begins with that. The one
 * shared variable is the directory's path.
 */
#include "lib/ticket/ticket.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <string_view>

#include "lib/file/file.h"
#include "lib/file/fileIO.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/misc/host/id.h"
#include "lib/misc/posix.h"
#include "lib/misc/timeUtil.h"
#include "lib/panic/panic.h"
#include "lib/ticket/ticketInt.h"
#include "lib/uuid/uuid.h"

// The pointer itself isn't const, so tests can aim it at a directory of their own. File names are
// appended to it as they are, hence the slash at the end.
const char* ticketDirectory = "/var/run/zorvan/tickets/";

namespace {

constexpr char kPrefix[] = "vmtck-";
constexpr size_t kNameLength = 16;  // of the ticket, in the file's name
constexpr size_t kMaxLength = 255;
constexpr int64_t kLifetimeSeconds = 120;

[[nodiscard]] bool Ticket_LimitFileAccess(const std::string& path, mode_t mode) {
    if (Posix_Chmod(path, mode) == 0) {
        return true;
    }
    // Saved at once, since the calls that build and write the message may change errno.
    const int error = errno;
    Warning("[Ticket] LimitFileAccess: chmod(%s, %oo) failed: %d/%s\n", path.c_str(), mode, error,
            Err_ErrnoToString(error));
    return false;
}

// The result of mkdir isn't needed: without a directory the chmod fails. The chmod also sets the
// mode of a directory that was there before, which mkdir leaves as it is.
[[nodiscard]] bool Ticket_GetDir() {
    Posix_Mkdir(ticketDirectory, S_IRWXU);  // mostly there already
    return Ticket_LimitFileAccess(ticketDirectory, S_IRWXU);
}

std::optional<std::string> Ticket_GetFileName(const std::string& ticket) {
    for (char byte : ticket) {
        // Bytes from 0x80 up are refused whether char is signed (negative, so below the blank) or
        // unsigned (above '~'). Line feeds are refused too, so a ticket always fits into the one
        // line that it has in the file.
        if (byte <= ' ' || byte > '~') {
            Log("[Ticket] Non-graphic character in the ticket.\n");
            return {};
        }
    }
    // Only these characters become part of a path, so slashes are looked for here and not in the
    // rest. Tickets that agree in their first 16 characters share a file.
    const std::string name = ticket.substr(0, kNameLength);
    if (name.find_first_of("/\\") != std::string::npos) {
        Log("[Ticket] Illegal character in the ticket.\n");
        return {};
    }
    if (!Ticket_GetDir()) {
        Log("[Ticket] Failed to setup ticket dir.\n");
        return {};
    }
    return ticketDirectory + (kPrefix + name);
}

bool Ticket_Write(const std::string& configFile, const std::string& service,
                  const std::string& ticket) {
    // The file is read back line by line. A line feed in the configuration file's name would turn
    // the rest of that name into the service.
    if ((configFile + service).find('\n') != std::string::npos) {
        Log("[Ticket] Line feed in the name of a ticket's owner.\n");
        return false;
    }
    const RootScope root;
    const auto path = Ticket_GetFileName(ticket);
    FileIODescriptor file;
    if (!path || FileIO_Create(&file, *path, FIO_WRITE | FIO_NOFOLLOW, FIO_ACT_CREATE_EMPTY,
                               S_IRUSR | S_IWUSR) != FIO_SUCCESS) {
        return false;
    }
    // The third line is left out for an empty service, and Ticket_Check reads its absence as just
    // that. For service "usb" the text is "TICKET\n/vm/c.qev\nusb\n", without one
    // "TICKET\n/vm/c.qev\n".
    const std::string text =
        ticket + "\n" + configFile + "\n" + (service.empty() ? "" : service + "\n");
    // The mode is set before the ticket goes in; if that fails nothing is written.
    const bool written = Ticket_LimitFileAccess(*path, S_IRUSR | S_IWUSR) &&
                         FileIO_Write(file, text.data(), text.size()) == FIO_SUCCESS;
    // The close comes first in the condition so that it also happens after a failed write. Any
    // failure, that of the close included, removes the file, so that no partial ticket stays
    // behind.
    if (FileIO_Close(&file) == FIO_SUCCESS && written) {
        return true;
    }
    File_Unlink(*path);
    return false;
}

std::optional<std::string> New(const std::string& configFile, const std::string& service) {
    // The text has 36 characters, hexadecimal digits and hyphens, so it passes the checks on
    // characters. The 16 in the file's name hold 14 digits, one of which is the fixed version
    // number 4.
    std::string ticket = *UUID_SpacedToRFC4122(UUID_FormatSpaced(UUID_CreateRandomRFC4122V4()));
    return Ticket_Write(configFile, service, ticket) ? std::optional(std::move(ticket))
                                                     : std::nullopt;
}

// Takes the next line off the text. False when it doesn't end in a line feed.
bool Ticket_ReadLine(std::string_view* text, const char* what, std::string* line) {
    const size_t end = text->find('\n');
    if (end == std::string_view::npos) {
        Log("[Ticket] Cannot read %s: ticket on disk is truncated.\n", what);
        return false;
    }
    *line = text->substr(0, end);
    // The line feed is dropped along with the line: "a.qev\nusb\n" gives "a.qev" and leaves
    // "usb\n".
    text->remove_prefix(end + 1);
    return true;
}

std::optional<std::string> ReadTicketFile(const std::string& path) {
    FileIODescriptor file;
    FileIOResult result = FileIO_Open(&file, path, FIO_READ | FIO_NOFOLLOW, FIO_ACT_OPEN);
    if (result == FIO_NOT_FOUND) {
        Log("[Ticket] Ticket not found: %s\n", path.c_str());
        return {};
    }
    std::string text;
    if (result == FIO_SUCCESS) {
        // A negative size counts as 0. The text is then empty, which Ticket_Check refuses as
        // shorter than the ticket.
        text.resize(static_cast<size_t>(std::max<int64_t>(FileIO_GetSize(file), 0)));
        result = FileIO_Read(file, text.data(), text.size());
    }
    if (result != FIO_SUCCESS) {
        Log("[Ticket] Cannot read %s: %s.\n", path.c_str(), FileIO_ErrorEnglish(result));
        return {};
    }
    return text;
}

bool IsLongEnough(const std::string& ticket) {
    // Without this a short ticket would lead to a file name with fewer than 16 characters of a
    // ticket.
    if (ticket.size() < kNameLength) {
        Log("[Ticket] Ticket is too short. Actual %zu, expected at least %d\n", ticket.size(),
            static_cast<int>(kNameLength));
        return false;
    }
    return true;
}

}  // namespace

std::optional<std::string> Ticket_Create(const std::string& configFile) {
    return New(configFile, "");
}

std::optional<std::string> Ticket_CreateForService(const std::string& configFile,
                                                   const std::string& service) {
    // A file written with an empty service couldn't be told from one of Ticket_Create.
    VERIFY(!service.empty());
    return New(configFile, service);
}

bool Ticket_WriteForService(const std::string& configFile, const std::string& service,
                            const std::string& ticket) {
    VERIFY(!service.empty());
    // The file's name shows 16 characters, so a ticket of just 16 would stand there in full.
    return ticket.size() > kNameLength && Ticket_Write(configFile, service, ticket);
}

std::optional<TicketOwner> Ticket_Check(const std::string& ticket) {
    // Nothing below looks at the age of the file; expiry rests on this call. A directory that
    // can't be listed therefore refuses every ticket.
    if (!Ticket_Reap() || !IsLongEnough(ticket)) {
        return {};
    }
    if (ticket.size() > kMaxLength) {
        Log("[Ticket] Ticket too long.\n");
        return {};
    }
    const RootScope root;
    const auto path = Ticket_GetFileName(ticket);
    const auto contents = path ? ReadTicketFile(*path) : std::nullopt;
    if (!contents) {
        return {};
    }
    // A valid file holds at least the ticket and its line feed.
    if (contents->size() <= ticket.size()) {
        Log("[Ticket] Invalid ticket - too long.\n");
        return {};
    }
    // With the line feed the comparison covers the whole first line. Otherwise
    // "0123456789abcdef-sec" would pass for a stored "0123456789abcdef-second".
    if (!contents->starts_with(ticket + "\n")) {
        Log("[Ticket] Invalid ticket.\n");
        return {};
    }
    std::string_view rest = std::string_view(*contents).substr(ticket.size() + 1);
    TicketOwner owner;
    // When nothing follows the second line the ticket is for no service and `service` stays empty.
    // If something does follow, it must end in a line feed too.
    if (!Ticket_ReadLine(&rest, "config file name", &owner.configFile) ||
        (!rest.empty() && !Ticket_ReadLine(&rest, "service name", &owner.service))) {
        return {};
    }
    return owner;
}

bool Ticket_Delete(const std::string& ticket) {
    if (!IsLongEnough(ticket)) {
        return false;
    }
    const RootScope root;
    const auto path = Ticket_GetFileName(ticket);
    if (!path) {
        return false;
    }
    if (File_Unlink(*path) != 0) {
        Log("[Ticket] Failed to delete ticket %s: %s\n", path->c_str(), Err_LastErrnoString());
        return false;
    }
    Log_Level(LOG_LEVEL_VERBOSE, "[Ticket] Deleted ticket %s\n", path->c_str());
    return true;
}

bool Ticket_Reap() {
    const RootScope root;
    if (!Ticket_GetDir()) {
        Log("[Ticket] Failed to get ticket dir in reap.\n");
        return false;
    }
    const auto names = File_ListDirectory(ticketDirectory);
    if (!names) {
        Log("[Ticket] Unable to open dir %s\n", ticketDirectory);
        return false;
    }
    // Read once, so all files are measured against the same moment.
    const int64_t now = TimeUtil_GetTimeOfDay().seconds;
    for (const std::string& name : *names) {
        // Other files in the directory are left alone, however old.
        if (!name.starts_with(kPrefix)) {
            continue;
        }
        const std::string path = ticketDirectory + name;
        FileData data;
        const int error = File_GetData(path, &data);
        if (error != 0) {
            // A file may vanish between the listing and this call, for instance through another
            // reaper, and that is no failure. The same goes for the unlink below.
            if (error != ENOENT) {
                Log("[Ticket] Failed to stat ticket %s: %s\n", path.c_str(),
                    Err_ErrnoToString(error));
            }
        } else if (now - data.modificationTime > kLifetimeSeconds) {
            Log_Level(LOG_LEVEL_VERBOSE, "[Ticket] Reaping stale ticket %s\n", path.c_str());
            if (File_Unlink(path) != 0 && errno != ENOENT) {
                Log("[Ticket] Failed to remove stale ticket %s: %s\n", path.c_str(),
                    Err_LastErrnoString());
            }
        }
    }
    return true;
}
