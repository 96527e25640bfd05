/*
 * Runs a function on a stack of its own, which a thread enters with Resume and which gives the
 * thread back with Suspend. While one side runs, the other's stack top is kept in a field, and
 * FiberSwitch trades one for the other. The constructor forges a saved state, so the first Resume
 * lands in FiberEntry and then in Start, while later ones continue inside Suspend. Suspend must be
 * called on the fiber's stack and Resume off it, and the function must never return.
 */
#include "monitor/fiber.h"

#include <sys/mman.h>

#include <cstdint>

#include "lib/panic/panic.h"
#include "lib/thread/vthread.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/common_interface_defs.h>
#endif
#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#endif

// Keeps what a called function must preserve on the current stack, notes that stack's top in
// `*from`, and goes on where `to` was left.
extern "C" void FiberSwitch(void** from, void* to);
// Where a new fiber begins: calls %r13 with %r12. Backtraces end here.
extern "C" void FiberEntry();

// The pushed registers are those that the x86-64 calling convention makes a callee keep; the
// caller already counts the others as lost.
asm(R"(
        .pushsection .text
        .globl  FiberSwitch
        .type   FiberSwitch, @function
FiberSwitch:
        pushq   %rbp
        pushq   %rbx
        pushq   %r12
        pushq   %r13
        pushq   %r14
        pushq   %r15
        subq    $8, %rsp
        stmxcsr (%rsp)
        fnstcw  4(%rsp)
        movq    %rsp, (%rdi)
        movq    %rsi, %rsp
        ldmxcsr (%rsp)
        fldcw   4(%rsp)
        addq    $8, %rsp
        popq    %r15
        popq    %r14
        popq    %r13
        popq    %r12
        popq    %rbx
        popq    %rbp
        ret
        .size   FiberSwitch, . - FiberSwitch

        .globl  FiberEntry
        .type   FiberEntry, @function
FiberEntry:
        .cfi_startproc
        .cfi_undefined rip
        movq    %r12, %rdi
        call    *%r13
        ud2
        .cfi_endproc
        .size   FiberEntry, . - FiberEntry
        .popsection
)");

namespace {

constexpr size_t kStackBytes = 256 << 10;
constexpr size_t kGuardBytes = 4096;

// What FiberSwitch leaves on a stack, from its top on.
struct SavedState {
    uint32_t mxcsr;
    uint16_t x87Control;
    uint16_t unused;
    uint64_t r15;
    uint64_t r14;
    uint64_t r13;
    uint64_t r12;
    uint64_t rbx;
    uint64_t rbp;
    void (*returnTo)();
};
static_assert(sizeof(SavedState) == 64);

}  // namespace

Fiber::Fiber(void (*run)(void*), void* data) : run_(run), data_(data) {
    void* const memory = mmap(nullptr, kGuardBytes + kStackBytes, PROT_READ | PROT_WRITE,
                              MAP_PRIVATE | MAP_ANONYMOUS | MAP_STACK, -1, 0);
    VERIFY_ALLOCATED(memory != MAP_FAILED);
    // An overflow of the stack faults on this page instead of writing into whatever lies below.
    VERIFY(mprotect(memory, kGuardBytes, PROT_NONE) == 0);
    stack_ = static_cast<char*>(memory) + kGuardBytes;
    // The forged state ends at the aligned top of the stack. Once FiberSwitch has popped it, the
    // stack pointer is back there, so the call in FiberEntry gives Start the alignment that the
    // ABI asks for.
    auto* const state = reinterpret_cast<SavedState*>(stack_ + kStackBytes) - 1;
    *state = {.mxcsr = 0x1F80,  // as every thread begins
              .x87Control = 0x37F,
              .r13 = reinterpret_cast<uint64_t>(Start),
              .r12 = reinterpret_cast<uint64_t>(this),
              .returnTo = FiberEntry};
    fiberTop_ = state;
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

// Must come first after each switch onto the fiber's stack. It notes the bounds of the thread's
// stack, which Suspend needs for the way back.
void Fiber::Arrive() {
#ifdef __SANITIZE_ADDRESS__
    __sanitizer_finish_switch_fiber(fiberFakeStack_, &threadStack_, &threadStackBytes_);
#endif
}

void Fiber::Start(Fiber* self) {
    self->Arrive();
    VThread_SetSecondStack(self->stack_, kStackBytes);  // for probes, which print what called them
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
    // Returns when the fiber next calls Suspend.
    FiberSwitch(&threadTop_, fiberTop_);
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
    FiberSwitch(&fiberTop_, threadTop_);
    Arrive();
}
