// What all of the BIOS is built on: ports, memory by address, the backdoor and time.
//
// The BIOS's C++ is flat 32-bit code that runs on one processor with interrupts off, so an address
// is a pointer and nothing needs a lock. Variables start as zeros; there is no library.
#pragma once

#include <stddef.h>
#include <stdint.h>

extern "C" {
void* memcpy(void* to, const void* from, size_t bytes);
void* memset(void* to, int value, size_t bytes);
int memcmp(const void* a, const void* b, size_t bytes);
}

inline constexpr uint32_t KiB = 1 << 10;
inline constexpr uint32_t MiB = 1 << 20;
inline constexpr uint64_t GiB = 1 << 30;
inline constexpr uint32_t kPageSize = 4 * KiB;

template <typename T>
constexpr T Min(T a, T b) {
    return a < b ? a : b;
}
template <typename T, size_t N>
constexpr size_t Count(const T (&)[N]) {
    return N;
}
constexpr uint32_t AlignUp(uint32_t value, uint32_t alignment) {
    return (value + alignment - 1) & -alignment;
}

// A list with a fixed capacity, which may be a variable: it starts empty.
template <typename T, size_t N>
class List {
  public:
    // Null when the list is full.
    T* Add(const T& item) { return size_ == N ? nullptr : &(items_[size_++] = item); }
    void Clear() { size_ = 0; }
    size_t Size() const { return size_; }
    T& operator[](size_t i) { return items_[i]; }
    const T& operator[](size_t i) const { return items_[i]; }
    T* begin() { return items_; }
    T* end() { return items_ + size_; }
    const T* begin() const { return items_; }
    const T* end() const { return items_ + size_; }

  private:
    T items_[N];
    size_t size_;
};

// ---- Memory and ports --------------------------------------------------------------------------

template <typename T = uint8_t>
T* Pointer(uint32_t address) {
    return reinterpret_cast<T*>(address);
}
inline uint32_t Address(const volatile void* pointer) {
    return reinterpret_cast<uint32_t>(pointer);
}
// A field of a record in memory, at any alignment.
template <typename T>
T& Field(void* record, uint32_t offset) {
    return *Pointer<T>(Address(record) + offset);
}

// Registers in memory, and memory that a device writes. Like the port accesses below, these keep
// the compiler from moving other accesses across them.
inline uint32_t Read32(uint32_t address) {
    uint32_t value;
    asm volatile("movl (%1), %0" : "=r"(value) : "r"(address) : "memory");
    return value;
}
inline void Write32(uint32_t address, uint32_t value) {
    asm volatile("movl %0, (%1)" : : "r"(value), "r"(address) : "memory");
}

template <typename T>
T In(uint16_t port) {
    T value;
    asm volatile("in %1, %0" : "=a"(value) : "d"(port) : "memory");
    return value;
}
template <typename T>
void Out(uint16_t port, T value) {
    asm volatile("out %0, %1" : : "a"(value), "d"(port) : "memory");
}
inline uint8_t In8(uint16_t port) { return In<uint8_t>(port); }
inline uint32_t In32(uint16_t port) { return In<uint32_t>(port); }
inline void Out8(uint16_t port, uint8_t value) { Out(port, value); }
inline void Out16(uint16_t port, uint16_t value) { Out(port, value); }
inline void Out32(uint16_t port, uint32_t value) { Out(port, value); }

// ---- The backdoor ------------------------------------------------------------------------------

enum BackdoorCommand : uint32_t {
    BACKDOOR_DISK_GEOMETRY = 3,
    BACKDOOR_OS_NOT_FOUND = 18,
    BACKDOOR_UUID = 19,
    BACKDOOR_MEMORY_SIZE = 20,
    BACKDOOR_ACPI_IS_OFF = 34,
    BACKDOOR_PATCH_SMBIOS = 37,
    BACKDOOR_PATCH_ACPI = 43,
    BACKDOOR_BOOT_DELAY = 48,
    BACKDOOR_BOOT_SETTING = 50,
    BACKDOOR_FIRMWARE_STARTS = 64,
    BACKDOOR_ACPI_SERVICE = 65,
};
inline constexpr uint32_t kNoAnswer = UINT32_MAX;  // of a command: take the default

struct BackdoorRegisters {
    uint32_t eax, ebx, ecx, edx, esi, edi;
};
// `index` goes into the upper half of ECX.
BackdoorRegisters Backdoor_Call(BackdoorCommand command, uint32_t ebx = 0, uint32_t index = 0,
                                uint32_t esi = 0, uint32_t edi = 0);

// ---- Time --------------------------------------------------------------------------------------

// A moment that the PM timer measures. It must be asked at least every four seconds.
class Deadline {
  public:
    Deadline() = default;
    static Deadline InUs(uint64_t us);
    static Deadline InMs(uint32_t ms) { return InUs(uint64_t{ms} * 1000); }
    bool Passed() { return !IsFurtherThanMs(0); }
    bool IsFurtherThanMs(uint32_t ms);
    void Wait();

  private:
    int64_t ticksLeft_;
    uint32_t lastCount_;
};

inline constexpr uint32_t kDeviceTimeoutMs = 30000;

// Halts the processor, where nobody else uses the timer that wakes it. The caller's interrupts
// wait meanwhile.
void HaltUs(uint32_t us);

// Polls a device. False when it took too long. Between the looks the processor halts, since the
// host may need it to do the device's work.
template <typename Condition>
bool WaitUntil(const Condition& done, uint32_t timeoutMs = kDeviceTimeoutMs) {
    constexpr int kLooksAwake = 16;
    constexpr uint32_t kFirstHaltUs = 20, kLongestHaltUs = 1000;
    if (done()) {
        return true;
    }
    int looks = 0;
    uint32_t haltUs = kFirstHaltUs;
    for (Deadline deadline = Deadline::InMs(timeoutMs); !deadline.Passed();) {
        if (done()) {
            return true;
        }
        if (++looks > kLooksAwake) {
            HaltUs(haltUs);
            haltUs = haltUs * 2 < kLongestHaltUs ? haltUs * 2 : kLongestHaltUs;
        }
    }
    return done();  // the last halt may have been long on a busy host
}

// What makes the bytes of a table sum to zero, when its checksum is still zero.
uint8_t Checksum(const void* table, size_t bytes);
