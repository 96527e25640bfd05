// Status messages: lines that clients show as long as something lasts. Main thread.
#pragma once

// `message` is a message string (lib/user/msg.h). Returns the number for the other two calls,
// which is never 0. Only 20 can be replaced and removed; further ones stay with the clients.
int VUI_AddStatusMessage(const char* message, ...) __attribute__((format(printf, 1, 2)));
void VUI_ReplaceStatusMessage(int id, const char* message, ...)
    __attribute__((format(printf, 2, 3)));
void VUI_RemoveStatusMessage(int id);
