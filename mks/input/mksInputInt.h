// What the sources of input and its queues tell each other.
#pragma once

#include "mks/input/mksInputSource.h"

// Adds an event to the incoming queue. Any thread.
void MKSInput_QueueIncoming(const MKSInputEvent& event);

// Like MKSInputSource_SendPointer, with as many steps of the wheel as the report has, and the pen.
void MKSInputSource_SendReport(MKSInputSource* source, const MKSMouseReport& report,
                               uint32_t flags);
