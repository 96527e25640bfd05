// What the sources of the message layer share.
#pragma once

#include "lib/lock/userLock.h"
#include "lib/user/msg.h"

// "msgLock": guards the callbacks, the locale and the catalog.
MXUserRecLock* MsgLock();

// In English; other severities are shown as information.
const char* MsgTitle(MsgSeverity severity);

// Drops catalog and locale.
void MsgLocale_Exit();

// The user interface of a process that has no other: the first four callbacks, on the terminal.
extern const MsgCallbacks msgConsoleCallbacks;
