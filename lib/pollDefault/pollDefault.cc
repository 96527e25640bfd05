#include "lib/pollDefault/pollDefault.h"

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/poll/pollLoop.h"

namespace {

constexpr size_t kMaxDescriptors = 4095;  // of a class

PollDefaultOptions options;

class PollDefault : public PollLoop {
  public:
    PollDefault() : PollLoop("pollDefaultLock", kMaxDescriptors, MaskMatch::Equal) {}

  private:
    bool LockingEnabled() const override { return true; }

    void Loop(bool loop, const PollExitFlag* exitFlag, int pollClass, uint32_t timeoutUs) override {
        if (exitFlag != nullptr && *exitFlag) {
            Log("Poll: Asked to return before even starting!\n");
            return;
        }
        PollLoop::Loop(loop, exitFlag, pollClass, timeoutUs);
    }

    // Never blocks: the loop goes on with other callbacks while a lock is held elsewhere.
    bool Run(const Ref& callback, int64_t nowUs, uint64_t wait) override {
        MXUserRecLock* const lock = callback->lock;
        if (lock != nullptr && !MXUser_TryAcquireRecLock(lock)) {
            callback->timesBusy++;
            return false;
        }
        callback->timesBusy = 0;
        Take(*callback, nowUs);
        Unlock();
        if (Start(*callback, wait)) {
            const auto& id = callback->id;
            if (options.runCallback != nullptr) {
                options.runCallback(id.fn, id.clientData, options.runnerData);
            } else {
                id.fn(id.clientData);
            }
            End(*callback);
        }
        if (lock != nullptr) {
            MXUser_ReleaseRecLock(lock);
        }
        Lock();
        Finish(*callback);
        return true;
    }

    void AddVirtual(Registration&, int64_t) override { NOT_REACHED(); }

    void DescriptorClosed(int pollClass, size_t slot, const pollfd& polled) override {
        const auto [reader, writer] = classes_[pollClass].slots[slot];
        const auto function = [](const Registration* callback) {
            return callback == nullptr ? nullptr : reinterpret_cast<void*>(callback->id.fn);
        };
        Log("POLL invalid fd %d events %#x revents %#x reader cbFn %p writer cbFn %p\n", polled.fd,
            polled.events, polled.revents, function(reader), function(writer));
        for (Registration* callback : {reader, writer == reader ? nullptr : writer}) {
            if (callback != nullptr) {
                Log("POLL: deleting entry %p for invalid fd %d\n", static_cast<void*>(callback),
                    polled.fd);
                Discard(callback->shared_from_this());
            }
        }
    }
};

const PollImpl impl = PollLoop::Table([] { PollLoop::Install(std::make_unique<PollDefault>()); });

}  // namespace

void PollDefault_Init() { PollDefault_InitEx({}); }

void PollDefault_InitEx(const PollDefaultOptions& newOptions) {
    options = newOptions;
    Poll_InitWithImpl(&impl);
}
