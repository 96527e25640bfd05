// The BIOS's library: what the compiler calls by itself, the backdoor and time.
#include "firmware/base.h"

#include "firmware/platform.h"

namespace {

constexpr uint32_t kBackdoorMagic = 0x51455668;
constexpr uint32_t kBackdoorPort = 0x5658;

constexpr uint32_t kPMTimerMask = 0xFFFFFF;
constexpr uint32_t kPMTicksPerMs = 3580;
constexpr uint32_t kPMTicksPer1024Us = 3666;

}  // namespace

void* memcpy(void* to, const void* from, size_t bytes) {
    void* next = to;
    asm volatile("rep movsb" : "+D"(next), "+S"(from), "+c"(bytes) : : "memory");
    return to;
}

void* memset(void* to, int value, size_t bytes) {
    void* next = to;
    asm volatile("rep stosb" : "+D"(next), "+c"(bytes) : "a"(value) : "memory");
    return to;
}

int memcmp(const void* a, const void* b, size_t bytes) {
    for (size_t i = 0; i < bytes; i++) {
        if (const int difference = Pointer(Address(a))[i] - Pointer(Address(b))[i]) {
            return difference;
        }
    }
    return 0;
}

BackdoorRegisters Backdoor_Call(BackdoorCommand command, uint32_t ebx, uint32_t index, uint32_t esi,
                                uint32_t edi) {
    BackdoorRegisters r = {kBackdoorMagic, ebx, index << 16 | command, kBackdoorPort, esi, edi};
    asm volatile("inl %%dx, %%eax"
                 : "+a"(r.eax), "+b"(r.ebx), "+c"(r.ecx), "+d"(r.edx), "+S"(r.esi), "+D"(r.edi)
                 :
                 : "memory");
    return r;
}

Deadline Deadline::InUs(uint64_t us) {
    Deadline deadline;
    deadline.ticksLeft_ = static_cast<int64_t>(us * kPMTicksPer1024Us >> 10);
    deadline.lastCount_ = In32(kPMTimer);
    return deadline;
}

bool Deadline::IsFurtherThanMs(uint32_t ms) {
    const uint32_t count = In32(kPMTimer);
    ticksLeft_ -= (count - lastCount_) & kPMTimerMask;
    lastCount_ = count;
    return ticksLeft_ > int64_t{ms} * kPMTicksPerMs;
}

void Deadline::Wait() {
    while (!Passed()) {
        asm volatile("pause");
    }
}

uint8_t Checksum(const void* table, size_t bytes) {
    uint8_t sum = 0;
    for (size_t i = 0; i < bytes; i++) {
        sum -= Pointer(Address(table))[i];
    }
    return sum;
}
