// Work of the main thread that a guest can cause as often as it likes, such as publishing the whole
// configuration. It is done once however often it was asked for, and then not again for ten times
// as long as it took, or for `minRestUs` if that is more.
#pragma once

#include <atomic>
#include <cstdint>

class ThrottledJob {
  public:
    explicit constexpr ThrottledJob(void (*job)(), uint64_t minRestUs = 0)
        : job_(job), minRestUs_(minRestUs) {}

    void Request();  // any thread
    // Does at once what is still to be done. Main thread, before the machine ends.
    void Finish();

  private:
    void Schedule();
    static void Run(void* self);

    void (*const job_)();
    const uint64_t minRestUs_;
    std::atomic<uint64_t> numRequests_ = 0;  // that the job hasn't served yet
    std::atomic<uint64_t> notBeforeUs_ = 0;
};
