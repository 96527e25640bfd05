// The poll loop of a process that has none of its own.
//
// It knows real-time timers, descriptors and loop passes in the classes 0 to 5; virtual time ends
// the process. Every callback runs with the lock it was registered with: while another thread
// holds that lock the callback waits for a later pass, so that the loop never blocks.
// Up to 4,095 descriptors a class.
#pragma once

#include "lib/poll/poll.h"

struct PollDefaultOptions {
    // Calls every callback in the loop's place, to wrap it (null: they are called directly).
    void (*runCallback)(PollCallbackFn, void* clientData, void* runnerData);
    void* runnerData;
};

// Both install the implementation into the front end; Poll_Exit ends it.
void PollDefault_Init();
void PollDefault_InitEx(const PollDefaultOptions& options);
