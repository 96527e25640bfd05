// For tests: objects in memory, named "recorded://...", whose store remembers every change. It can
// fail any call, hold completions back and deliver them in any order, and go back to the state that
// a crash at any earlier call would have left.
//
// One store lives at a time, inside the library's start and end, and on one thread.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "lib/objlib/objLib.h"

class RecordingStore {
  public:
    using Bytes = std::vector<uint8_t>;

    struct Event {
        enum Kind { Write, Truncate, Sync, FailedSync };

        Kind kind;
        std::string name;
        // Of a write. Of a truncation, the new size; of a sync, the events that it takes in.
        uint64_t offset = 0;
        Bytes data;
    };

    enum class Crash {
        Process,  // all that was written stays
        // Of what wasn't synced, each truncation and each sector stays or not. After a sync that
        // has failed the host forgets that it owes what came before, and later ones don't save
        // that.
        Power,
    };

    // The objects at the start of a history, and what was done to them since.
    struct History {
        std::map<std::string, Bytes> start;
        std::vector<Event> events;
    };

    RecordingStore();
    ~RecordingStore();
    RecordingStore(const RecordingStore&) = delete;
    RecordingStore& operator=(const RecordingStore&) = delete;

    static std::string Uri(const std::string& name) { return "recorded://" + name; }
    static ObjLibType Type() { return ObjLib_GetObjTypeFromName("recorded"); }

    // Makes the objects as they are the start of a new history.
    void Forget();
    // Puts the objects into the state after the first `count` events, and begins a new history.
    void Replay(const History& past, size_t count, Crash crash);

    // The nth call from now on that reads, writes, truncates or syncs fails with that errno, and so
    // do those behind it, `count` in all. A write that fails has stored its first half, as on a
    // disk that is full. 0 disarms.
    void FailCall(int nth, int error, int count = 1);
    bool HasFailed() const { return failed_; }

    // Runs and completes one of the held requests, any one. False when there is none.
    bool CompleteOne();

    std::map<std::string, Bytes> objects;  // by URI
    History history;
    bool holdsRequests = false;  // those with a completion wait for CompleteOne or ObjLib_Wait
    // What other threads do between the next blocking sync and its return.
    std::function<void()> duringSync;
    std::mt19937 random;

  private:
    friend struct RecordedObject;

    bool Fails();
    ObjLibError Transfer(const std::string& name, const ObjLibIORequest& request);
    void Record(Event event);

    std::vector<std::function<void()>> held_;
    int countdown_ = 0;
    int failures_ = 0;  // that are left once the countdown has ended
    int error_ = 0;
    bool failed_ = false;
};
