// Work queues: any thread has a function run on the thread of a poll adaptor, without calling it.
//
// All entries of one adaptor share a queue, which has one descriptor and one poll callback and
// lives as long as they do.
#pragma once

#include <functional>
#include <memory>

#include "lib/vmdb/vmdbError.h"

class VmdbOnPoll;
struct WQPollEntry;

// Any thread, also from the entry's own function. A run that has just begun on the poll thread
// isn't waited for, so the function must keep alive what it uses.
void WQPoolFreeEntry(WQPollEntry* entry);
template <>
struct std::default_delete<WQPollEntry> {
    void operator()(WQPollEntry* entry) const { WQPoolFreeEntry(entry); }
};

// VMDB_ERROR when the process or the poll loop has no room for another descriptor.
VmdbError WQPoolAllocPoll(const std::shared_ptr<VmdbOnPoll>& poll, std::function<void()> function,
                          std::unique_ptr<WQPollEntry>* entry);

// Has the function run soon, once for all signals until then. Never blocks.
void WQPoolSignal(WQPollEntry* entry);

std::shared_ptr<VmdbOnPoll> WQPoolGetEntryPoll(const WQPollEntry* entry);
