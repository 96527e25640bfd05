// The processor's accesses to memory. All of them may throw a Fault, and reads may throw Abandoned.
//
// An access within one page of memory is one access of the same size by the host, so that the
// host's ordering is the guest's. It is made in assembler, which hides guest memory from the
// sanitizers: what races there is the guest's business.
#pragma once

#include <emmintrin.h>

#include <cstdint>
#include <type_traits>

#include "vmmon/soft/cpu.h"

#define SOFT_INLINE [[gnu::always_inline]] inline

namespace soft {

typedef long long Vector128 __attribute__((vector_size(16)));

// ---- The host's memory ----

template <typename T>
SOFT_INLINE T HostLoad(const void* host) {
    T value;
    if constexpr (sizeof(T) == sizeof(Vector128)) {
        asm volatile("movdqu (%1), %0" : "=x"(value) : "r"(host));
    } else if constexpr (sizeof(T) < sizeof(uint32_t)) {
        uint32_t wide;  // a part of a register would wait for the rest
        if constexpr (sizeof(T) == 1) {
            asm volatile("movzbl (%1), %0" : "=r"(wide) : "r"(host));
        } else {
            asm volatile("movzwl (%1), %0" : "=r"(wide) : "r"(host));
        }
        value = static_cast<T>(wide);
    } else {
        asm volatile("mov (%1), %0" : "=r"(value) : "r"(host));
    }
    return value;
}

template <typename T>
SOFT_INLINE void HostStore(void* host, T value) {
    if constexpr (sizeof(T) == sizeof(Vector128)) {
        asm volatile("movdqu %0, (%1)" : : "x"(value), "r"(host));
    } else {
        asm volatile("mov %0, (%1)" : : "r"(value), "r"(host));
    }
}

// Stores `value` if `expected` is still there.
template <typename T>
SOFT_INLINE bool HostReplace(void* host, T expected, T value) {
    bool replaced;
    asm volatile("lock cmpxchg %3, (%2)"
                 : "+a"(expected), "=@ccz"(replaced)
                 : "r"(host), "r"(value));
    return replaced;
}

// Between guest memory and the same or our own. Up to 8 bytes, natural sizes are accessed whole.
void HostCopy(void* to, const void* from, size_t bytes);

// ---- By linear address ----

// Whose rights an access has. The processor's own accesses to its tables are the supervisor's.
enum class Privilege : uint8_t { Supervisor, User };
inline Privilege PrivilegeOf(unsigned level) {
    return level == kUserLevel ? Privilege::User : Privilege::Supervisor;
}

// Translates an access within a page, by the TLB or else the tables, and enters it in the TLB.
Piece Translate(CPU& cpu, uint64_t linear, unsigned bytes, Access access, Privilege privilege);
void DropTranslations(CPU& cpu);
void DropLocalTranslations(CPU& cpu);  // but those of global pages

// Up to a page.
void ReadLinear(CPU& cpu, uint64_t linear, void* data, unsigned bytes, Privilege privilege);
void WriteLinear(CPU& cpu, uint64_t linear, const void* data, unsigned bytes, Privilege privilege);

// Up to 8 bytes of a descriptor table or a TSS. Outside memory they read as all ones, so that the
// delivery of an event never has to wait for the process.
uint64_t ReadSystem(CPU& cpu, uint64_t linear, unsigned bytes);
// Sets bits of a byte of such a table, atomically. Nothing happens outside writable memory.
void SetSystemBits(CPU& cpu, uint64_t linear, uint8_t bits);

// ---- By segment ----

// Whether a segment allows an access, outside 64-bit mode.
bool Allows(const CPU& cpu, const Segment& segment, uint64_t offset, unsigned bytes, Access access);
// Checks an access against its segment and returns its linear address.
uint64_t Linearize(const CPU& cpu, SegmentName name, uint64_t offset, unsigned bytes,
                   Access access);

// Up to a page. A write happens whole or not at all.
void ReadBytes(CPU& cpu, SegmentName name, uint64_t offset, void* data, unsigned bytes);
void WriteBytes(CPU& cpu, SegmentName name, uint64_t offset, const void* data, unsigned bytes);
// Faults as the access would.
void CheckAccess(CPU& cpu, SegmentName name, uint64_t offset, unsigned bytes, Access access);

// Up to 8 bytes, for sizes that are known only at run time and for the slow paths below.
uint64_t ReadValue(CPU& cpu, SegmentName name, uint64_t offset, unsigned bytes);
void WriteValue(CPU& cpu, SegmentName name, uint64_t offset, uint64_t value, unsigned bytes);
Vector128 ReadVector(CPU& cpu, SegmentName name, uint64_t offset);
void WriteVector(CPU& cpu, SegmentName name, uint64_t offset, Vector128 value);

// The slow path of Modify: returns the operand's host address, or that of the processor's bounce
// value, which holds the operand until CloseBounce writes it back.
void* OpenOperand(CPU& cpu, SegmentName name, uint64_t offset, unsigned bytes, bool locked);
void CloseBounce(CPU& cpu);

// A store that begins in this window may reach the running block, which then ends.
inline constexpr unsigned kBlockBytes = 64;
inline constexpr unsigned kCodeWindowLead = sizeof(Vector128);
inline constexpr unsigned kCodeWindowBytes = kCodeWindowLead + kBlockBytes;

SOFT_INLINE void NoteStore(CPU& cpu, const void* host) {
    if (reinterpret_cast<uintptr_t>(host) - cpu.codeWindow < kCodeWindowBytes) [[unlikely]] {
        cpu.leave = true;
    }
}

// The fast path: false unless the access is allowed, cached and within one page of memory.
template <Access kAccess>
SOFT_INLINE bool FindHost(CPU& cpu, SegmentName name, uint64_t offset, unsigned bytes,
                          void** host) {
    static_assert(kAccess != Access::Fetch);
    constexpr auto kKind = static_cast<size_t>(kAccess);
    const SegmentWindow& window = cpu.windows[name];
    const uint64_t linear = offset + window.base;
    const DataTranslation entry = cpu.tlb->Data(linear);
    *host = reinterpret_cast<void*>(linear + entry.distance);
    return __builtin_expect(offset < window.end[kKind], true) &&
           __builtin_expect(linear - entry.tags[kKind] <= kPageSize - bytes, true);
}

template <typename T>
SOFT_INLINE T Read(CPU& cpu, SegmentName name, uint64_t offset) {
    if (void* host; FindHost<Access::Read>(cpu, name, offset, sizeof(T), &host)) {
        return HostLoad<T>(host);
    }
    if constexpr (sizeof(T) == sizeof(Vector128)) {
        return ReadVector(cpu, name, offset);
    } else {
        return static_cast<T>(ReadValue(cpu, name, offset, sizeof(T)));
    }
}

template <typename T>
SOFT_INLINE void Write(CPU& cpu, SegmentName name, uint64_t offset, T value) {
    if (void* host; FindHost<Access::Write>(cpu, name, offset, sizeof(T), &host)) {
        HostStore(host, value);
        NoteStore(cpu, host);
    } else if constexpr (sizeof(T) == sizeof(Vector128)) {
        WriteVector(cpu, name, offset, value);
    } else {
        WriteValue(cpu, name, offset, value, sizeof(T));
    }
}

inline bool CrossesCacheLine(const void* host, unsigned bytes) {
    constexpr unsigned kLineBytes = 64;
    return reinterpret_cast<uintptr_t>(host) % kLineBytes + bytes > kLineBytes;
}

// Replaces a value by what `change` makes of it, and returns the old one. When the access is
// locked, `change` may be called several times; the last call counts.
template <typename T, bool kLocked, typename Change>
SOFT_INLINE T Modify(CPU& cpu, SegmentName name, uint64_t offset, Change change) {
    void* host;
    if (!FindHost<Access::Write>(cpu, name, offset, sizeof(T), &host) ||
        (kLocked && CrossesCacheLine(host, sizeof(T)))) [[unlikely]] {
        host = OpenOperand(cpu, name, offset, sizeof(T), kLocked);
    }
    T old = HostLoad<T>(host);
    if constexpr (kLocked) {
        while (!HostReplace<T>(host, old, change(old))) {
            old = HostLoad<T>(host);
        }
    } else {
        HostStore<T>(host, change(old));
    }
    NoteStore(cpu, host);
    if (host == &cpu.bounce.value) [[unlikely]] {
        CloseBounce(cpu);
    }
    return old;
}

// ---- The stack ----

SOFT_INLINE void SetStackPointer(CPU& cpu, uint64_t value) {
    cpu.regs[RSP] = (cpu.regs[RSP] & ~cpu.stackMask) | (value & cpu.stackMask);
}

// With 64 bits of operand, the stack has as many.
template <typename T>
SOFT_INLINE void Push(CPU& cpu, T value) {
    if constexpr (sizeof(T) == sizeof(uint64_t)) {
        const uint64_t top = cpu.regs[RSP] - sizeof(T);
        Write(cpu, SS, top, value);
        cpu.regs[RSP] = top;
    } else {
        const uint64_t top = (cpu.regs[RSP] - sizeof(T)) & cpu.stackMask;
        Write(cpu, SS, top, value);
        SetStackPointer(cpu, top);
    }
}

template <typename T>
SOFT_INLINE T Peek(CPU& cpu) {
    return Read<T>(cpu, SS,
                   sizeof(T) == sizeof(uint64_t) ? cpu.regs[RSP] : cpu.regs[RSP] & cpu.stackMask);
}

// Ends a pop of a T, which takes `bytes` from the stack.
template <typename T>
SOFT_INLINE void Discard(CPU& cpu, uint64_t bytes = sizeof(T)) {
    if constexpr (sizeof(T) == sizeof(uint64_t)) {
        cpu.regs[RSP] += bytes;
    } else {
        SetStackPointer(cpu, cpu.regs[RSP] + bytes);
    }
}

// For an instruction that pushes or pops several values, perhaps on the stack of another privilege
// level. No register changes: the caller takes Pointer() when nothing can fault any more.
class Stack {
  public:
    explicit Stack(CPU& cpu);  // the present one
    // `is64Bit`: the segment doesn't count. `error` is that of a stack fault.
    Stack(CPU& cpu, const Segment& segment, uint64_t pointer, unsigned level, bool is64Bit,
          uint32_t error);

    void Push(uint64_t value, unsigned bytes);
    uint64_t Pop(unsigned bytes);
    void Skip(uint64_t bytes) { pointer_ = (pointer_ & ~mask_) | ((pointer_ + bytes) & mask_); }
    uint64_t Pointer() const { return pointer_; }

  private:
    uint64_t Top(unsigned bytes, Access access) const;

    CPU& cpu_;
    const Segment segment_;
    uint64_t pointer_;
    const uint64_t mask_;
    const Privilege privilege_;
    const uint32_t error_;
};

}  // namespace soft
