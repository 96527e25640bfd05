// Suspending, beyond the requests that anybody makes (qev/checkpoint/checkpoint.h). Main thread.
#pragma once

#include "qev/checkpoint/checkpoint.h"

struct MsgList;

// Why a suspend can't start now, or SUSPEND_E_SUCCESS. The reason goes to `messages` (may be null);
// where it is a lack of space, to the thread's pending ones.
SuspendError Checkpoint_CanSuspend(MsgList* messages);

// For whoever needn't stop the guest at once: like Checkpoint_SuspendEx without flags, but the
// guest runs on while its memory is still being saved or restored in the background, rather than
// wait for that. SUSPEND_E_STATE when the machine powers off meanwhile.
void Checkpoint_SuspendAfterLazy(CheckpointProgressFn progress, void* progressData,
                                 CheckpointSuspendDoneFn done, void* data);

// For the module "Checkpoint". A power-off that overtakes a suspend's stun leaves it uncompleted.
void CheckpointSuspend_PowerOn();
void CheckpointSuspend_PowerOff();
