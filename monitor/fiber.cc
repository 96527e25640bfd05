#include "monitor/fiber.h"

#include <sys/mman.h>

#include <cstdint>

#include "lib/panic/panic.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/common_interface_defs.h>
#endif
#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#endif

namespace {

constexpr size_t kStackBytes = 256 << 10;
constexpr size_t kGuardBytes = 4096;

}  // namespace

Fiber::Fiber(void (*run)(void*), void* data) : run_(run), data_(data) {
    void* const memory = mmap(nullptr, kGuardBytes + kStackBytes, PROT_READ | PROT_WRITE,
                              MAP_PRIVATE | MAP_ANONYMOUS | MAP_STACK, -1, 0);
    VERIFY_ALLOCATED(memory != MAP_FAILED);
    VERIFY(mprotect(memory, kGuardBytes, PROT_NONE) == 0);
    stack_ = static_cast<char*>(memory) + kGuardBytes;
    getcontext(&fiber_);
    fiber_.uc_stack.ss_sp = stack_;
    fiber_.uc_stack.ss_size = kStackBytes;
    fiber_.uc_link = nullptr;
    const auto self = reinterpret_cast<uintptr_t>(this);
    makecontext(&fiber_, reinterpret_cast<void (*)()>(Start), 2, static_cast<unsigned>(self >> 32),
                static_cast<unsigned>(self));
#ifdef __SANITIZE_THREAD__
    fiberState_ = __tsan_create_fiber(0);
#endif
}

Fiber::~Fiber() {
#ifdef __SANITIZE_THREAD__
    __tsan_destroy_fiber(fiberState_);
#endif
    munmap(stack_ - kGuardBytes, kGuardBytes + kStackBytes);
}

void Fiber::Arrive() {
#ifdef __SANITIZE_ADDRESS__
    __sanitizer_finish_switch_fiber(fiberFakeStack_, &threadStack_, &threadStackBytes_);
#endif
}

void Fiber::Start(unsigned high, unsigned low) {
    auto* const self = reinterpret_cast<Fiber*>(uintptr_t{high} << 32 | low);
    self->Arrive();
    self->run_(self->data_);
    NOT_REACHED();
}

void Fiber::Resume() {
#ifdef __SANITIZE_ADDRESS__
    __sanitizer_start_switch_fiber(&threadFakeStack_, stack_, kStackBytes);
#endif
#ifdef __SANITIZE_THREAD__
    threadState_ = __tsan_get_current_fiber();
    __tsan_switch_to_fiber(fiberState_, 0);
#endif
    swapcontext(&thread_, &fiber_);
#ifdef __SANITIZE_ADDRESS__
    __sanitizer_finish_switch_fiber(threadFakeStack_, nullptr, nullptr);
#endif
}

void Fiber::Suspend() {
#ifdef __SANITIZE_ADDRESS__
    __sanitizer_start_switch_fiber(&fiberFakeStack_, threadStack_, threadStackBytes_);
#endif
#ifdef __SANITIZE_THREAD__
    __tsan_switch_to_fiber(threadState_, 0);
#endif
    swapcontext(&fiber_, &thread_);
    Arrive();
}
