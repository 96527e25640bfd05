// Suspending, beyond the requests that anybody makes (qev/checkpoint/checkpoint.h). Main thread.
#pragma once

#include "qev/checkpoint/checkpoint.h"

struct MsgList;

// Why a suspend can't start now, or SUSPEND_E_SUCCESS. The reason goes to `messages` (may be null);
// where it is a lack of space, to the thread's pending ones.
SuspendError Checkpoint_CanSuspend(MsgList* messages);

// For the module "Checkpoint".
void CheckpointSuspend_PowerOff();
