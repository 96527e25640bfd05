/*
 * Keeps objects as byte vectors in memory and logs their writes, truncations and syncs as events,
 * from which the state after a crash can be rebuilt. The backend's operations reach the one live
 * store through a file-wide pointer, so a RecordingStore must exist before they run. A transfer,
 * truncation or sync first asks whether it is to fail, and what it then does is applied and logged
 * in one step. Requests held back are closures that run later, in random order.
 */
#include "lib/objlib/testing/recordingStore.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "lib/misc/containers/ioVector.h"
#include "lib/objlib/objLibBackend.h"
#include "lib/panic/panic.h"

namespace {

constexpr size_t kSectorBytes = 512;

RecordingStore* store;

// Grows the object where needed and never shrinks it. A gap is filled with zeros: 10 bytes stored
// at 200 in an object of 100 make it 210 long.
void Store(RecordingStore::Bytes* object, uint64_t offset, std::span<const uint8_t> data) {
    object->resize(std::max<size_t>(object->size(), offset + data.size()));
    std::ranges::copy(data, object->begin() + offset);
}

void Apply(const RecordingStore::Event& event, RecordingStore::Bytes* object) {
    if (event.kind == RecordingStore::Event::Write) {
        Store(object, event.offset, event.data);
    } else if (event.kind == RecordingStore::Event::Truncate) {
        object->resize(event.offset);
    }
}

}  // namespace

struct RecordedObject : ObjLibObject {
    static RecordedObject& Of(ObjLibObject* object) {
        return *static_cast<RecordedObject*>(object);
    }

    static ObjLibError Create(ObjLibCreateParams* params) {
        if (store->objects.contains(params->path) && params->action == FIO_ACT_CREATE_NEW) {
            return ObjLib_MakeFileIOError(FIO_EXISTS);
        }
        // With no offset given, the new size is 0. This empties an object that exists, and
        // recording it makes the entry for one that doesn't.
        store->Record({RecordingStore::Event::Truncate, params->path});
        return OBJLIB_SUCCESS;
    }

    static ObjLibError Open(const ObjLibOpenParams& params, std::unique_ptr<ObjLibObject>* object) {
        if (!store->objects.contains(params.path)) {
            return ObjLib_MakeFileIOError(FIO_NOT_FOUND);
        }
        auto opened = std::make_unique<RecordedObject>();
        opened->name = params.path;
        opened->writable = (params.flags & FIO_WRITE) != 0;
        *object = std::move(opened);
        return OBJLIB_SUCCESS;
    }

    static ObjLibError Queue(ObjLibObject* object, const ObjLibIORequest& request) {
        const RecordedObject& self = Of(object);
        if (request.write && !self.writable) {
            return ObjLib_MakeErrnoError(EBADF);
        }
        if (request.done == nullptr || !store->holdsRequests || self.syncDepth != 0) {
            return store->Transfer(self.name, request);
        }
        // Such a write enters the history now, ahead of requests that were queued before it and
        // are still held.
        if (request.write && store->random() % 2 == 0) {
            // It ends long before its completion.
            const ObjLibError error = store->Transfer(self.name, request);
            store->held_.push_back([kept = request, error] {
                kept.done(kept.clientData, kept.id, ObjLib_Failed(error) ? 0 : kept.size, error);
            });
            return OBJLIB_PENDING;
        }
        // The iovecs are copied because the request runs after this call has returned; the buffers
        // they point to must last until then. Capturing the name means that the handle isn't
        // needed.
        const std::vector<iovec> entries(request.entries.begin(), request.entries.end());
        store->held_.push_back([name = self.name, kept = request, entries]() mutable {
            kept.entries = entries;
            const ObjLibError error = store->Transfer(name, kept);
            kept.done(kept.clientData, kept.id, ObjLib_Failed(error) ? 0 : kept.size, error);
        });
        return OBJLIB_PENDING;
    }

    static bool Wait(ObjLibObject*, std::span<const uint32_t>) {
        const bool waited = !store->held_.empty();
        while (store->CompleteOne()) {
        }
        return waited;
    }

    static RecordingStore::Event SyncOf(ObjLibObject* object) {
        // The offset is the number of events so far, so the sync takes in the indexes below it.
        return {RecordingStore::Event::Sync, Of(object).name, store->history.events.size()};
    }

    static ObjLibError RunSync(ObjLibObject* object, const RecordingStore::Event& event) {
        const ObjLibError error = Change(event);
        Of(object).numFailedSyncs += ObjLib_Failed(error) ? 1 : 0;
        return error;
    }

    static ObjLibError StartSync(ObjLibObject* object, ObjLibDoneFn done, void* clientData) {
        if (!store->holdsRequests || Of(object).syncDepth != 0) {
            return RunSync(object, SyncOf(object));
        }
        if (store->random() % 2 == 0) {
            // The event is made now but recorded when the closure runs. If 4 events exist now and
            // a write follows as index 4, the sync lands at index 5 with offset 4 and doesn't save
            // that write. The object must outlive the closure.
            store->held_.push_back(
                [=, event = SyncOf(object)] { done(clientData, 0, 0, RunSync(object, event)); });
            return OBJLIB_PENDING;
        }
        // It ends long before its completion.
        const ObjLibError error = RunSync(object, SyncOf(object));
        store->held_.push_back([=] { done(clientData, 0, 0, error); });
        return OBJLIB_PENDING;
    }

    static ObjLibError Sync(ObjLibObject* object) {
        const ObjLibError error = RunSync(object, SyncOf(object));
        // Taken out before it runs, so a sync made inside it doesn't call it again. What it writes
        // is recorded behind this sync.
        if (const auto others = std::exchange(store->duringSync, nullptr)) {
            others();
        }
        return error;
    }

    // A sync that fails is still recorded, as another kind, because it limits what later syncs can
    // save. A truncation that fails leaves neither an event nor a change.
    static ObjLibError Change(RecordingStore::Event event) {
        const bool fails = store->Fails();
        if (fails && event.kind == RecordingStore::Event::Sync) {
            event.kind = RecordingStore::Event::FailedSync;
        }
        if (!fails || event.kind == RecordingStore::Event::FailedSync) {
            store->Record(std::move(event));
        }
        return ObjLib_MakeErrnoError(fails ? store->error_ : 0);
    }

    std::string name;
    bool writable = false;
    int syncDepth = 0;
    uint64_t numFailedSyncs = 0;
};

namespace {

constexpr ObjLibBEOps kOps = {
    .create = RecordedObject::Create,
    .open = RecordedObject::Open,
    .close = [](ObjLibObject*) { return OBJLIB_SUCCESS; },
    .queue = RecordedObject::Queue,
    .wait = RecordedObject::Wait,
    .truncate =
        [](ObjLibObject* object, uint64_t size) {
            return RecordedObject::Change(
                {RecordingStore::Event::Truncate, RecordedObject::Of(object).name, size});
        },
    .getAllocSize =
        [](ObjLibObject* object, uint32_t, ObjLibSizeInfo* sizes) {
            sizes->logicalBytes = sizes->allocatedBytes =
                store->objects[RecordedObject::Of(object).name].size();
            return OBJLIB_SUCCESS;
        },
    .isHandleAsync =
        [](ObjLibObject*, bool* isAsync) {
            *isAsync = store->holdsRequests;
            return OBJLIB_SUCCESS;
        },
    .sync = RecordedObject::Sync,
    .startSync = RecordedObject::StartSync,
    .countFailedSyncs =
        [](ObjLibObject* object, uint64_t* count) {
            *count = RecordedObject::Of(object).numFailedSyncs;
            return OBJLIB_SUCCESS;
        },
    .forceSyncMode =
        [](ObjLibObject* object, bool on) {
            // Held requests run first, so that nothing queued earlier completes after the mode has
            // changed.
            RecordedObject::Wait(object, {});
            RecordedObject::Of(object).syncDepth += on ? 1 : -1;
            return OBJLIB_SUCCESS;
        },
    .unlink =
        [](const std::string& path, uint32_t, const std::string&) {
            return ObjLib_MakeErrnoError(store->objects.erase(path) != 0 ? 0 : ENOENT);
        },
    .exists = [](const std::string& path) { return store->objects.contains(path); },
    .supportsSize = [](const std::string&, uint64_t) { return OBJLIB_SUCCESS; },
};

const ObjLibBackend kBackend = {.name = "recorded", .ops = &kOps};

}  // namespace

RecordingStore::RecordingStore() {
    VERIFY(store == nullptr);
    store = this;
    VERIFY(Type() != OBJTYPE_INVALID || ObjLib_RegisterDynamicBE(&kBackend));
}

RecordingStore::~RecordingStore() { store = nullptr; }

void RecordingStore::Forget() { history = {objects, {}}; }

void RecordingStore::Replay(const History& past, size_t count, Crash crash) {
    std::vector<bool> isSafe(count);
    std::map<std::string, uint64_t> numSynced;
    for (size_t i = count; i-- > 0;) {
        const Event& event = past.events[i];
        uint64_t& synced = numSynced[event.name];
        if (event.kind == Event::Sync) {
            // Syncs can be recorded in another order than they began, so the largest offset
            // counts.
            synced = std::max(synced, event.offset);
        } else if (event.kind == Event::FailedSync) {
            // On the way back, this cancels the later syncs for what came before. With write, sync
            // of 1, write, failed sync, write, sync of 5 at indexes 0 to 5, the writes at 0 and 4
            // are safe and the one at 2 isn't.
            synced = 0;
        }
        isSafe[i] = i < synced;
    }
    objects = past.start;
    for (size_t i = 0; i < count; i++) {
        const Event& event = past.events[i];
        Bytes* const object = &objects[event.name];
        if (crash == Crash::Process || isSafe[i]) {
            Apply(event, object);
        } else if (event.kind == Event::Write) {
            // Sectors are counted from the start of the write: 1200 bytes at offset 1000 are split
            // at 1512 and 2024.
            for (size_t done = 0; done < event.data.size(); done += kSectorBytes) {
                if (random() % 2 == 0) {
                    const size_t length = std::min(kSectorBytes, event.data.size() - done);
                    Store(object, event.offset + done, std::span(event.data).subspan(done, length));
                }
            }
        } else if (random() % 2 == 0) {
            Apply(event, object);
        }
    }
    // Comes last, as `past` may be this store's own history, which is overwritten here.
    Forget();
}

void RecordingStore::FailCall(int nth, int error, int count) {
    countdown_ = nth;
    // For 0 the countdown is over at once, so any failures left would hit the next call.
    failures_ = nth != 0 ? count : 0;
    error_ = error;
    failed_ = false;
}

bool RecordingStore::CompleteOne() {
    if (held_.empty()) {
        return false;
    }
    std::swap(held_[random() % held_.size()], held_.back());
    // Taken out of the list before it runs, because its completion may queue more requests and so
    // change the list.
    const std::function<void()> request = std::move(held_.back());
    held_.pop_back();
    request();
    return true;
}

bool RecordingStore::Fails() {
    // After FailCall(3, error, 2) the countdown goes 2, 1, 0 and the third call fails. The fourth
    // finds it still at 0 and fails too; the fifth finds no failures left.
    countdown_ -= countdown_ > 0 ? 1 : 0;
    const bool fails = countdown_ == 0 && failures_ > 0;
    failures_ -= fails ? 1 : 0;
    failed_ |= fails;
    return fails;
}

ObjLibError RecordingStore::Transfer(const std::string& name, const ObjLibIORequest& request) {
    const bool fails = Fails();
    if (request.write) {
        // Half is rounded down to whole sectors: a failing write of 1536 bytes stores 512, and one
        // of 1000 stores nothing and leaves no event.
        Bytes data(fails ? request.size / 2 / kSectorBytes * kSectorBytes : request.size);
        IOV_GatherToBuffer(request.entries, data.data(), data.size());
        if (!data.empty()) {
            Record({Event::Write, name, request.offset, std::move(data)});
        }
    } else if (!fails) {
        const Bytes& object = objects[name];
        // The first test keeps the subtraction from wrapping. Reading 20 bytes at 90 from an
        // object of 100 copies nothing, as only 10 are left.
        if (request.offset > object.size() || request.size > object.size() - request.offset) {
            return OBJLIB_READ_EOF;
        }
        IOV_ScatterFromBuffer(object.data() + request.offset, request.size, request.entries);
    }
    return ObjLib_MakeErrnoError(fails ? error_ : 0);
}

void RecordingStore::Record(Event event) {
    // Applied first, because the move below takes the event's contents away.
    Apply(event, &objects[event.name]);
    history.events.push_back(std::move(event));
}
