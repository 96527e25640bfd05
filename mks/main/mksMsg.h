// Messages to the user from threads that must not wait for a user interface: the main thread shows
// them. Any thread may call, with any lock held.
//
// Messages are message strings, "@&!*@*@(id)English format" (lib/user/msgFmt.h).
#pragma once

#include "lib/user/msg.h"

void MKS_PostMsg(MsgSeverity severity, const char* message, ...)
    __attribute__((format(printf, 2, 3)));
void MKS_PostHint(MsgHintType type, const char* message, ...) __attribute__((format(printf, 2, 3)));

// Shows what is queued now. Main thread; blocks as long as the user interface takes.
void MKS_DeliverMsgs();

void MKSMsgQueue_Init();
void MKSMsgQueue_Exit();  // shows what is left
