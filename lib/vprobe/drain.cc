#include "lib/vprobe/drain.h"

#include <poll.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cstring>
#include <memory>
#include <string_view>

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/thread/vthread.h"
#include "lib/vprobe/aggregate.h"
#include "lib/vprobe/engine.h"
#include "lib/vprobe/environment.h"
#include "lib/vprobe/exec.h"
#include "lib/vprobe/stackText.h"

namespace {

constexpr int kPeriodMs = 100;
constexpr int kEntriesPerPass = 500;  // others need safeCallLock, too
constexpr uint32_t kMuch = 16384;     // bytes in a queue

// ---- Output ------------------------------------------------------------------------------------

FILE* outputFile = nullptr;  // both under safeCallLock
FILE* errorFile = nullptr;

void Write(FILE* file, std::string_view text) {
    if (file != nullptr) {
        fwrite(text.data(), 1, text.size(), file);
    }
}
void Output(std::string_view text) { Write(outputFile, text); }
void Error(std::string_view text) { Write(errorFile, text); }

// ---- Entries -----------------------------------------------------------------------------------

// Reads what a writer put behind the other.
class Payload {
  public:
    Payload(const uint8_t* bytes, size_t length) : _bytes(bytes), _length(length) {}

    template <typename Value>
    Value Take() {
        Value value;
        VERIFY(_length >= sizeof value);
        memcpy(&value, _bytes, sizeof value);
        _bytes += sizeof value;
        _length -= sizeof value;
        return value;
    }
    std::string_view Text() const {
        const char* const text = reinterpret_cast<const char*>(_bytes);
        return {text, strnlen(text, _length)};
    }
    std::string_view Rest() const { return {reinterpret_cast<const char*>(_bytes), _length}; }

  private:
    const uint8_t* _bytes;
    size_t _length;
};

void PrintInteger(int64_t value) {
    char text[24];
    Output({text, std::to_chars(text, std::end(text), value).ptr});
}

void PrintStack(std::string_view text) {
    if (!VpStackPrint(text, Output)) {
        Error("VProbe drain error: printstack: invalid stack trace\n");
        Error("VProbe drain error:    '" + std::string(text) + "'\n");
    }
}

void HandleItem(VpInstance* instance, Payload payload) {
    switch (payload.Take<uint64_t>()) {
        case VP_ITEM_LOGINT:
            PrintInteger(payload.Take<int64_t>());
            break;
        case VP_ITEM_LOGSTR:
            Output(payload.Text());
            break;
        case VP_ITEM_WRITEINT: {
            const auto value = payload.Take<uint64_t>();
            Output({reinterpret_cast<const char*>(&value), payload.Take<uint8_t>()});
            break;
        }
        case VP_ITEM_PRINTA: {
            const auto aggregate = payload.Take<uint64_t>();
            const auto flags = payload.Take<uint64_t>();
            const auto limit = payload.Take<uint64_t>();
            VpAggrPrinta(instance->aggregates->aggregates.at(aggregate), payload.Text(), flags,
                         limit, Output, Error);
            break;
        }
        case VP_ITEM_PRINTSTACK:
            PrintStack(payload.Text());
            break;
        case VP_ITEM_CLEARAGGR:
            VpAggrClear(instance->aggregates, payload.Take<uint64_t>());
            break;
        default:
            NOT_REACHED();
    }
}

void AddSample(VpInstance* instance, Payload payload) {
    const auto sample = payload.Take<VpSample>();
    if (!VpAggrAddSample(instance->aggregates, sample, payload.Rest())) {
        Error("\nVProbe: Truncating output data (out of memory when adding aggregate samples)\n");
        VpAggrClear(instance->aggregates, sample.aggregate);
        VpRequestStop(instance);
    }
}

void HandleEntry(VpInstance* instance, const VpEntryHeader& header, const uint8_t* bytes) {
    const Payload payload(bytes, header.length);
    switch (header.kind) {
        case VP_ENTRY_SAMPLE:
            AddSample(instance, payload);
            break;
        case VP_ENTRY_RUNTIME:
            HandleItem(instance, payload);
            break;
        case VP_ENTRY_WARNING:
        case VP_ENTRY_ERROR:
            Error(payload.Text());
            break;
        case VP_ENTRY_LOG:
            Log("%.*s", static_cast<int>(payload.Text().size()), payload.Text().data());
            break;
        case VP_ENTRY_EXIT:
            Output("\nVProbe: Script exit requested\n");
            VpRequestStop(instance);
            break;
        case VP_ENTRY_OVERFLOW:
            Error("\nVProbe: Truncating output data (vpqueue overflow)\n");
            VpRequestStop(instance);
            break;
        case VP_ENTRY_CANCELLED:
        case VP_ENTRY_ENVIRONMENT:
            break;
        default:
            NOT_REACHED();
    }
}

// ---- Statistics --------------------------------------------------------------------------------

// Of the running script, for the log: with the setting "vprobe.drainStats" alone. Under
// safeCallLock.
struct Statistics {
    uint64_t entries[VP_ENTRY_KINDS];  // by VpEntryKind
    uint64_t emptyPasses;
    uint64_t passes;
    uint64_t cycles;  // of the passes that weren't empty
    uint64_t longestPass;
};
std::unique_ptr<Statistics> statistics;

void CountPass(int entries, uint64_t cycles) {
    if (entries == 0) {
        statistics->emptyPasses++;
        return;
    }
    statistics->passes++;
    statistics->cycles += cycles;
    statistics->longestPass = std::max(statistics->longestPass, cycles);
}

void LogStatistics() {
    const uint64_t passes = std::max<uint64_t>(statistics->passes, 1);
    Log("VProbes drain stats: %lu passes of %lu cycles, the longest of %lu; %lu empty ones\n",
        statistics->passes, statistics->cycles / passes, statistics->longestPass,
        statistics->emptyPasses);
    Log("VProbes drain stats: %lu samples, %lu items, %lu errors\n",
        statistics->entries[VP_ENTRY_SAMPLE], statistics->entries[VP_ENTRY_RUNTIME],
        statistics->entries[VP_ENTRY_ERROR]);
}

// ---- Order -------------------------------------------------------------------------------------

// The context whose entry was handled last, and the firing that it belonged to.
size_t lastContext = 0;
uint64_t lastSequence = 0;

struct Front {
    VpQueue* queue = nullptr;  // null: nothing to take
    VpEntryHeader header{};
    const uint8_t* payload = nullptr;
};

// The oldest firing's entry. One firing's entries are in one queue, and so come out together.
Front FindNext() {
    const auto contexts = VpThreadCtxs();
    Front next;
    size_t nextContext = 0;
    for (size_t i = 0; i < contexts.size(); i++) {
        const size_t context = (lastContext + i) % contexts.size();
        Front front{.queue = &contexts[context]->queue};
        if (!VpQueuePeek(front.queue, &front.header, &front.payload)) {
            continue;
        }
        if (next.queue == nullptr || front.header.sequence < next.header.sequence) {
            next = front;
            nextContext = context;
        }
        if (i == 0 && front.header.sequence == lastSequence) {
            break;
        }
    }
    if (next.queue != nullptr) {
        lastContext = nextContext;
    }
    lastSequence = next.header.sequence;
    return next;
}

// ---- The thread --------------------------------------------------------------------------------

VThreadID drainThread = 0;
std::unique_ptr<MXUserEvent> wakeEvent;  // "vprobeDrainSemaphore"
std::unique_ptr<MXUserEvent> idleEvent;  // answers VpDrain_Finish
std::atomic<bool> running;
std::atomic<bool> finishRequested;
std::atomic<bool> exitRequested;

void WaitForWork() {
    pollfd event{.fd = MXUser_GetEventWaitHandle(wakeEvent.get()), .events = POLLIN, .revents = 0};
    poll(&event, 1, running ? kPeriodMs : -1);
    (void)MXUser_TryWaitEvent(wakeEvent.get());
}

void VpDrain_Drain(void*) {
    while (!exitRequested) {
        if (!running) {
            WaitForWork();
            continue;
        }
        // Read first: what was written before the request is then seen by the pass.
        const bool finishing = finishRequested;
        ExclLockScope lock(safeCallLock);
        const bool mayHaveMore = VpDrainPass(VpGetInstance());
        lock.Release();
        if (mayHaveMore) {
            continue;
        }
        if (finishing) {
            if (statistics != nullptr) {
                LogStatistics();
            }
            finishRequested = false;
            running = false;
            MXUser_SignalEvent(idleEvent.get());
        } else {
            WaitForWork();
        }
    }
}

}  // namespace

bool VpDrain_Create() {
    wakeEvent.reset(MXUser_CreateEvent("vprobeDrainSemaphore", 0));
    idleEvent.reset(MXUser_CreateEvent("vprobeDrainIdle", 0));
    running = finishRequested = exitRequested = false;
    if (ConfigDB_GetBool(false, "vprobe.drainStats")) {
        statistics = std::make_unique<Statistics>();
        Log("VProbes drain stats started.\n");
    }
    return VThread_CreateThread(VpDrain_Drain, nullptr, "vprobeDrain", &drainThread);
}

void VpDrain_Destroy() {
    if (drainThread != 0) {
        exitRequested = true;
        VpDrain_Wake();
        VThread_DestroyThread(drainThread);
        drainThread = 0;
    }
    wakeEvent.reset();
    idleEvent.reset();
    statistics.reset();
}

void VpDrain_SetFiles(FILE* output, FILE* errors) {
    ExclLockScope lock(safeCallLock);
    outputFile = output;
    errorFile = errors;
}

void VpDrain_Begin() {
    if (statistics != nullptr) {
        const ExclLockScope lock(safeCallLock);
        *statistics = {};
    }
    running = true;
    VpDrain_Wake();
}

void VpDrain_Finish() {
    if (drainThread != 0 && running) {
        finishRequested = true;
        VpDrain_Wake();
        MXUser_WaitEvent(idleEvent.get());
    }
}

void VpDrain_Wake() {
    if (wakeEvent != nullptr) {
        MXUser_SignalEvent(wakeEvent.get());
    }
}

void VpDrain_WakeIfFull(const VpQueue& queue) {
    if (queue.Used() >= kMuch) {
        VpDrain_Wake();
    }
}

bool VpDrainPass(VpInstance* instance) {
    const uint64_t start = VpEnvTime();
    int entries = 0;
    for (; entries < kEntriesPerPass; entries++) {
        const uint32_t flags = instance->globalData->flags;
        if ((flags & VP_GLOBAL_STOPPING) != 0) {
            break;
        }
        if ((flags & VP_GLOBAL_OVERHEAD_ABORT) != 0) {
            instance->globalData->flags.fetch_and(~uint32_t{VP_GLOBAL_OVERHEAD_ABORT});
            Error("VProbe: aborting due to high cpu-overhead.\n");
            VpRequestStop(instance);
            break;
        }
        const Front next = FindNext();
        if (next.queue == nullptr) {
            break;
        }
        HandleEntry(instance, next.header, next.payload);
        if (statistics != nullptr) {
            statistics->entries[next.header.kind]++;
        }
        VpQueuePop(next.queue, next.header);
    }
    if (statistics != nullptr) {
        CountPass(entries, VpEnvTime() - start);
    }
    if (entries != 0) {
        for (FILE* const file : {outputFile, errorFile}) {
            if (file != nullptr) {
                fflush(file);
            }
        }
    }
    return entries == kEntriesPerPass;
}
