/*
 * Formats localized status messages and passes them to QEVVmdb under numbers that count up from 1.
 * The list remembers up to 20 of these numbers, and removal depends on it: a number that isn't
 * listed gets a warning and no call to QEVVmdb.
 */
#include "qev/main/statusMessages.h"

#include <algorithm>
#include <cstdarg>
#include <string>
#include <vector>

#include "lib/log/log.h"
#include "lib/user/msg.h"
#include "qev/calls/vmdb.h"

namespace {

constexpr size_t kMaxStatusMessages = 20;

std::vector<int> statusMessages;  // those that can be replaced and removed
int nextStatusMessageId = 1;

}  // namespace

int VUI_AddStatusMessage(const char* message, ...) {
    va_list arguments;
    va_start(arguments, message);
    const std::string text = Msg_VFormatLocalized(message, arguments);
    va_end(arguments);
    const int id = nextStatusMessageId++;
    if (statusMessages.size() == kMaxStatusMessages) {
        // The 21st message still gets a number and goes to QEVVmdb, but its number isn't
        // remembered.
        Warning("VUI: Status message list overflow.\n");
    } else {
        statusMessages.push_back(id);
    }
    QEVVmdb_AddStatusMessage(text, id);
    return id;
}

void VUI_ReplaceStatusMessage(int id, const char* message, ...) {
    va_list arguments;
    va_start(arguments, message);
    const std::string text = Msg_VFormatLocalized(message, arguments);
    va_end(arguments);
    if (std::ranges::find(statusMessages, id) == statusMessages.end()) {
        Warning("VUI: Replacing non-existent status message %d\n", id);
    }
    QEVVmdb_AddStatusMessage(text, id);
}

void VUI_RemoveStatusMessage(int id) {
    // Erasing also frees a place: with 20 listed, one removal lets the next message be remembered.
    if (std::erase(statusMessages, id) == 0) {
        Warning("VUI: Removing non-existent status message %d\n", id);
    } else {
        QEVVmdb_RemoveStatusMessage(id);
    }
}
