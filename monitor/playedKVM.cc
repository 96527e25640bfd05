/*
 * Answers the requests of the KVM interface inside the process, playing guest code one instruction
 * at a time. PlayedKVM_Request finds a descriptor by its file's inode and passes the request to
 * the system, a Machine or a VCPU. KVM_RUN goes through Run, Enter and ExecuteSlice to
 * PlayedProcessor, which calls back into VCPU for memory, ports and MSRs. An access that neither
 * memory nor chips can answer fills the run record and leaves guest code; the next KVM_RUN
 * completes it first. The memory lock is held shared during execution, and the chips' lock is
 * taken inside it.
 */
#include <poll.h>
#include <pthread.h>
#include <sys/eventfd.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include <cpuid.h>
#include <x86intrin.h>

#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "monitor/playedChips.h"
#include "monitor/playedProcessor.h"
#include "monitor/playedRules.h"

namespace {

constexpr uint32_t kPage = 4096;
// One page for the record itself and one for the data of port accesses.
constexpr size_t kRunBytes = 2 * kPage;
constexpr size_t kPortData = kPage;  // in the run record
constexpr int kTSCkHz = 2'000'000;
constexpr int kSlice = 1000;  // instructions between looks at signals and timers

// Fails as a system call does, so that callers can return its result directly.
int Fail(int error) {
    errno = error;
    return -1;
}

// ---- Memory ------------------------------------------------------------------------------------

struct Slot : kvm_userspace_memory_region {
    std::vector<uint64_t> written;  // a bit for each page, when it is logged

    // Subtracting instead of adding the size to the start keeps the test right for a slot that
    // ends at the top of the address space.
    bool Holds(uint64_t address) const {
        return address >= guest_phys_addr && address - guest_phys_addr < memory_size;
    }
    void* At(uint64_t address) const {
        return reinterpret_cast<void*>(userspace_addr + address - guest_phys_addr);
    }
    void NoteWrite(uint64_t address) {
        if ((flags & KVM_MEM_LOG_DIRTY_PAGES) != 0) {
            const uint64_t page = (address - guest_phys_addr) / kPage;
            // Several virtual CPUs may log pages of the same word at once, as they share the
            // memory lock; a plain |= could lose a bit. Page 70 is bit 6 of word 1. Relaxed order
            // is enough, since GetLog takes the lock exclusively.
            __atomic_fetch_or(&written[page / 64], uint64_t{1} << page % 64, __ATOMIC_RELAXED);
        }
    }
};

// The guest's physical memory as a list of slots. Changing slots and fetching the log need the
// lock exclusively, so they wait until no virtual CPU is within a slice.
class Memory {
  public:
    int Set(const kvm_userspace_memory_region& wanted);
    int GetLog(const kvm_dirty_log& log);
    // Takes no lock itself: the caller must hold it for as long as it uses the pointer, because
    // Set can move or erase slots. Null means that no memory is there.
    Slot* Find(uint64_t address) {
        const auto found =
            std::ranges::find_if(slots_, [&](const Slot& slot) { return slot.Holds(address); });
        return found == slots_.end() ? nullptr : &*found;
    }

    std::shared_mutex lock;  // held by virtual CPUs while they execute

  private:
    std::vector<Slot> slots_;
};

// Creates, changes or deletes the slot with the wanted number. All checks come before the first
// change, so a refused request leaves the slots as they were.
int Memory::Set(const kvm_userspace_memory_region& wanted) {
    const std::lock_guard guard(lock);
    const auto old = std::ranges::find(slots_, wanted.slot, &Slot::slot);
    if ((wanted.flags & ~uint32_t{KVM_MEM_LOG_DIRTY_PAGES | KVM_MEM_READONLY}) != 0) {
        return Fail(EINVAL);
    }
    // A size of 0 deletes the slot, which must exist.
    if (wanted.memory_size == 0) {
        if (old == slots_.end()) {
            return Fail(EINVAL);
        }
        slots_.erase(old);
        return 0;
    }
    // One test finds a misaligned value among the three, since their low bits are joined. An
    // existing slot may only move in guest memory or change its logging; size, host address and
    // being read-only are fixed.
    if ((wanted.guest_phys_addr | wanted.memory_size | wanted.userspace_addr) % kPage != 0 ||
        (old != slots_.end() &&
         (old->memory_size != wanted.memory_size || old->userspace_addr != wanted.userspace_addr ||
          ((old->flags ^ wanted.flags) & KVM_MEM_READONLY) != 0))) {
        return Fail(EINVAL);
    }
    if (PlayedRules_IsKeptByKVM(wanted.guest_phys_addr, wanted.memory_size)) {
        return Fail(EEXIST);
    }
    // Two ranges overlap when each begins before the other ends, so slots that merely touch are
    // allowed. The slot's own old place doesn't count.
    for (const Slot& other : slots_) {
        if (other.slot != wanted.slot &&
            other.guest_phys_addr < wanted.guest_phys_addr + wanted.memory_size &&
            wanted.guest_phys_addr < other.guest_phys_addr + other.memory_size) {
            return Fail(EEXIST);
        }
    }
    Slot& slot = old == slots_.end() ? slots_.emplace_back() : *old;
    // Assigns the part inherited from KVM's structure only. The bitmap is made anew below, so
    // every change of a slot also empties its log.
    static_cast<kvm_userspace_memory_region&>(slot) = wanted;
    // Rounded up by a whole word, so that the last pages have their bits too.
    slot.written.assign(wanted.memory_size / kPage / 64 + 1, 0);
    return 0;
}

int Memory::GetLog(const kvm_dirty_log& log) {
    const std::lock_guard guard(lock);
    const auto slot = std::ranges::find(slots_, log.slot, &Slot::slot);
    if (slot == slots_.end() || (slot->flags & KVM_MEM_LOG_DIRTY_PAGES) == 0) {
        return Fail(ENOENT);
    }
    // The caller's bitmap has whole 64-bit words: 65 pages take 2.
    const uint64_t words = (slot->memory_size / kPage + 63) / 64;
    // Copied and cleared under the exclusive lock, so no write can fall between the two and be
    // lost.
    std::copy_n(slot->written.begin(), words, static_cast<uint64_t*>(log.dirty_bitmap));
    std::ranges::fill(slot->written, 0);
    return 0;
}

// Natural sizes are accessed whole, as other processors expect.
template <typename Function>
auto WithType(uint32_t size, const Function& function) {
    // The value passed only carries the type. Sizes other than 1 and 2 are taken as 4, and the
    // function must return the same type for all three.
    return size == 1   ? function(uint8_t{})
           : size == 2 ? function(uint16_t{})
                       : function(uint32_t{});
}

// ---- Virtual CPUs ------------------------------------------------------------------------------

// Thrown by an instruction that has to leave guest code: the run record says what for.
struct Leave {};

struct Machine;

// A virtual CPU and the bus its processor works on. An instruction that needs an answer from the
// process is given up by throwing Leave and executed again from the start once the answer is
// there. The state at the end of the class keeps track of what has been answered, so that no
// access is asked for twice.
class VCPU : public PlayedBus {
  public:
    VCPU(Machine* machine, uint32_t index, int fd);

    // Other threads' requests wait while guest code runs.
    int Request(unsigned long request, void* argument);

  private:
    int Run();
    int Serve(unsigned long request, void* argument);
    int MoveMSRs(unsigned long request, kvm_msrs* list);
    int SetCPUID(const kvm_cpuid2& list);
    uint32_t PhysicalBits() const;

    // ---- What the guest reaches ----
    uint32_t Read(uint32_t address, uint32_t size) override;
    void Write(uint32_t address, uint32_t size, uint32_t value) override;
    bool Replace(uint32_t address, uint32_t size, uint32_t expected, uint32_t value) override;
    uint32_t In(uint16_t port, uint32_t size, uint32_t wanted) override;
    void Out(uint16_t port, uint32_t size, uint32_t value, bool isString) override;
    // The sum wraps, so the offset can also set the guest's clock back.
    uint64_t ReadTSC() override { return __rdtsc() + tscOffset_; }
    bool ReadMSR(uint32_t number, uint64_t* value) override;
    bool WriteMSR(uint32_t number, uint64_t value) override;
    void CPUID(uint32_t* registers) override;

    // ---- Running ----
    // 0 when guest code is to be left for what the run record says, or a negative error number.
    int Enter();
    // Nothing while guest code can go on.
    std::optional<int> Execute();  // an instruction
    std::optional<int> ExecuteSlice();
    std::optional<int> Finish(PlayedStep result, uint32_t place);
    std::optional<uint8_t> TakeEvents();
    void Reset();
    bool IsRunning() const { return mpState_ == KVM_MP_STATE_RUNNABLE && !processor_.halted; }
    std::optional<int> LeaveForWrites();
    void TakeAnswer();
    bool Complete();
    int Wait(uint64_t due);
    bool IsSignalled() const;
    void SetRegisters(const kvm_regs& regs);
    kvm_vcpu_events GetEvents();
    void SetEvents(const kvm_vcpu_events& events);

    // Held for a whole request, including KVM_RUN.
    std::mutex lock_;
    Machine& machine_;
    const uint32_t index_;
    // The first page of the descriptor's file, mapped shared, so that the process sees the same
    // record through a mapping of its own.
    kvm_run* const run_;
    // Other threads reach it through the chips, so its state is used under the chips' lock.
    PlayedLapic lapic_;
    PlayedProcessor processor_;
    uint32_t mpState_;  // without KVM_MP_STATE_HALTED, which the processor tells
    sigset_t signals_;  // blocked by the caller
    uint64_t tscOffset_ = 0;
    // Numbers that haven't been written read as 0.
    std::map<uint32_t, uint64_t> msrs_;
    std::vector<kvm_cpuid_entry2> leaves_;
    // From the first KVM_RUN on, SetCPUID refuses changes.
    bool hasRun_ = false;
    std::map<unsigned long, std::string> records_;  // see kKeptRecords
    template <typename Record>
    void Keep(unsigned long request, const Record& record) {
        // Kept as raw bytes, under the number of the request that gets it. The size stored here is
        // what Serve copies later.
        records_[request].assign(reinterpret_cast<const char*>(&record), sizeof record);
    }

    // An access that guest code was left for. The instruction is executed again with the answer.
    enum class Unfinished { Nothing, PortRead, PortWrite, MemoryRead } unfinished_ = {};
    uint64_t unfinishedPlace_ = 0;      // instruction pointer; if it changes, nothing is completed
    bool registersSet_ = false;         // meanwhile
    std::deque<uint32_t> portAnswers_;  // elements
    // Tells Out, when the instruction is executed again, that the process has already done the
    // write.
    bool portWritten_ = false;
    std::vector<uint32_t> memoryAnswers_;  // to the reads of one instruction
    // Starts at 0 with each execution, while the answers themselves stay until the instruction is
    // done.
    size_t answersUsed_ = 0;

    struct MemoryWrite {
        uint32_t address;
        uint32_t size;
        uint32_t value;
    };
    std::deque<MemoryWrite> memoryWrites_;  // of an instruction that is done
    bool leavesForString_ = false;
};

struct Machine {
    const pid_t process = getpid();  // no other one can use it
    bool hasChips = false;
    bool hasTimer = false;
    Memory memory;
    PlayedChips chips;
    // Held by pointer, as the descriptors and the chips keep addresses that must stay good when
    // the list grows.
    std::vector<std::unique_ptr<VCPU>> vcpus;
};

VCPU::VCPU(Machine* machine, uint32_t index, int fd)
    : machine_(*machine),
      index_(index),
      run_(static_cast<kvm_run*>(
          mmap(nullptr, kRunBytes, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0))),
      lapic_(index),
      mpState_(index == 0 ? KVM_MP_STATE_RUNNABLE : KVM_MP_STATE_UNINITIALIZED) {
    // Only the first virtual CPU starts out runnable; the others wait for signals from it.
    Reset();
    // Every record in kKeptRecords has to be kept once here: Serve takes its size from what is
    // stored.
    Keep(KVM_GET_XSAVE, kvm_xsave{.region = {0x37F, 0, 0, 0, 0, 0, 0x1F80}});
    Keep(KVM_GET_XCRS, kvm_xcrs{.nr_xcrs = 1, .flags = 0, .xcrs = {{.value = 1}}});
    Keep(KVM_GET_DEBUGREGS, kvm_debugregs{.dr6 = 0xFFFF0FF0, .dr7 = 0x400});
    // The chips are shared with virtual CPUs that may already be running, so the list is extended
    // under their lock.
    const std::lock_guard guard(machine_.chips.lock);
    machine_.chips.lapics.push_back(&lapic_);
}

// Used at creation and when an INIT signal comes. The APIC base is set again afterwards, as it
// differs for the first processor.
void VCPU::Reset() {
    constexpr uint64_t kApicBase = 0xFEE00800;
    constexpr uint64_t kIsFirst = 0x100;
    processor_.Reset();
    processor_.sregs.apic_base = kApicBase | (index_ == 0 ? kIsFirst : 0);
}

// ---- Memory and registers in memory ----

uint32_t VCPU::Read(uint32_t address, uint32_t size) {
    // Plain memory is the common case and needs no lock but the one already held by the caller.
    // Next the chips are asked, and what is left over belongs to the process.
    if (const Slot* const slot = machine_.memory.Find(address)) {
        return WithType(size, [&]<typename T>(T) -> uint32_t {
            return __atomic_load_n(static_cast<T*>(slot->At(address)), __ATOMIC_ACQUIRE);
        });
    }
    uint32_t value = 0;
    if (const std::lock_guard guard(machine_.chips.lock);
        machine_.chips.Read(&lapic_, address, &value)) {
        return value;
    }
    // Executed again, the instruction makes the same reads in the same order. One that reads twice
    // outside memory leaves at its first read, then uses that answer and leaves at the second,
    // then has both.
    if (answersUsed_ < memoryAnswers_.size()) {
        return memoryAnswers_[answersUsed_++];
    }
    run_->exit_reason = KVM_EXIT_MMIO;
    run_->mmio = {.phys_addr = address, .len = size, .is_write = 0};
    unfinished_ = Unfinished::MemoryRead;
    // Gives up the instruction half way; Execute catches this.
    throw Leave{};
}

void VCPU::Write(uint32_t address, uint32_t size, uint32_t value) {
    Slot* const slot = machine_.memory.Find(address);
    // Read-only memory is written like a device: the chips may take the value, or else the process
    // gets it.
    if (slot == nullptr || (slot->flags & KVM_MEM_READONLY) != 0) {
        const std::lock_guard guard(machine_.chips.lock);
        if (!machine_.chips.Write(&lapic_, address, value)) {
            // A write needs no answer, so the instruction runs to its end and LeaveForWrites hands
            // the queue over afterwards.
            memoryWrites_.push_back({address, size, value});
        }
        return;
    }
    slot->NoteWrite(address);
    WithType(size, [&]<typename T>(T) {
        __atomic_store_n(static_cast<T*>(slot->At(address)), static_cast<T>(value),
                         __ATOMIC_RELEASE);
    });
}

bool VCPU::Replace(uint32_t address, uint32_t size, uint32_t expected, uint32_t value) {
    Slot* const slot = machine_.memory.Find(address);
    // Outside writable memory there is nothing to compare with, so this is a plain write that
    // succeeds.
    if (slot == nullptr || (slot->flags & KVM_MEM_READONLY) != 0) {
        Write(address, size, value);
        return true;
    }
    // Logged even if the exchange fails then: the log may name a page too many, but not one too
    // few.
    slot->NoteWrite(address);
    return WithType(size, [&]<typename T>(T) {
        T old = static_cast<T>(expected);
        return __atomic_compare_exchange_n(static_cast<T*>(slot->At(address)), &old,
                                           static_cast<T>(value), false, __ATOMIC_SEQ_CST,
                                           __ATOMIC_SEQ_CST);
    });
}

// ---- Ports ----

uint32_t VCPU::In(uint16_t port, uint32_t size, uint32_t wanted) {
    uint32_t value = 0;
    if (const std::lock_guard guard(machine_.chips.lock); machine_.chips.In(port, &value)) {
        return value;
    }
    // Answers to an earlier exit are used up one element at a time before the process is asked
    // again.
    if (!portAnswers_.empty()) {
        const uint32_t answer = portAnswers_.front();
        portAnswers_.pop_front();
        return answer;
    }
    run_->exit_reason = KVM_EXIT_IO;
    run_->io = {.direction = KVM_EXIT_IO_IN,
                .size = static_cast<uint8_t>(size),
                .port = port,
                .count = std::min(wanted, kPage / size),
                .data_offset = kPortData};
    unfinished_ = Unfinished::PortRead;
    throw Leave{};
}

void VCPU::Out(uint16_t port, uint32_t size, uint32_t value, bool isString) {
    // This is the second execution of an OUT that the process has dealt with, so only the
    // instruction has to be finished. The mark is taken back, and the next OUT leaves again.
    if (std::exchange(portWritten_, false)) {
        return;
    }
    if (const std::lock_guard guard(machine_.chips.lock); machine_.chips.Out(port, value)) {
        return;
    }
    run_->exit_reason = KVM_EXIT_IO;
    run_->io = {.direction = KVM_EXIT_IO_OUT,
                .size = static_cast<uint8_t>(size),
                .port = port,
                .count = 1,
                .data_offset = kPortData};
    memcpy(reinterpret_cast<char*>(run_) + kPortData, &value, size);
    if (isString) {  // KVM has done the instruction then
        leavesForString_ = true;
        return;
    }
    // The instruction is executed again after the exit, and portWritten_ then keeps it from
    // writing twice.
    unfinished_ = Unfinished::PortWrite;
    throw Leave{};
}

// ---- The rest of the processor ----

bool VCPU::ReadMSR(uint32_t number, uint64_t* value) {
    constexpr uint32_t kTSC = 0x10;
    constexpr uint32_t kApicBase = 0x1B;
    *value = number == kTSC        ? ReadTSC()
             : number == kApicBase ? processor_.sregs.apic_base
                                   : msrs_[number];
    return true;
}

bool VCPU::WriteMSR(uint32_t number, uint64_t value) {
    constexpr uint32_t kTSC = 0x10;
    if (number == kTSC) {
        // Chosen so that ReadTSC gives the written value at this moment and counts on from there.
        tscOffset_ = value - __rdtsc();
    }
    msrs_[number] = value;
    return true;
}

void VCPU::CPUID(uint32_t* registers) {
    // The index in ECX counts only for leaves that are marked as having one. A leaf that isn't in
    // the list gives four zeros.
    const auto leaf = std::ranges::find_if(leaves_, [&](const kvm_cpuid_entry2& entry) {
        return entry.function == registers[0] &&
               ((entry.flags & KVM_CPUID_FLAG_SIGNIFCANT_INDEX) == 0 ||
                entry.index == registers[2]);
    });
    const kvm_cpuid_entry2 entry = leaf == leaves_.end() ? kvm_cpuid_entry2{} : *leaf;
    registers[0] = entry.eax;
    registers[1] = entry.ebx;
    registers[2] = entry.ecx;
    registers[3] = entry.edx;
}

// ---- Running -----------------------------------------------------------------------------------

// A signal that the caller doesn't block.
bool VCPU::IsSignalled() const {
    sigset_t pending;
    sigpending(&pending);
    for (int signal = 1; signal < NSIG; signal++) {
        if (sigismember(&pending, signal) == 1 && sigismember(&signals_, signal) == 0) {
            return true;
        }
    }
    return false;
}

// Until something has come for the processor or a clock is due.
int VCPU::Wait(uint64_t due) {
    constexpr uint64_t kSecond = 1'000'000'000;
    const uint64_t now = Hostinfo_MonotonicTimeNS();
    // A time that has passed gives 0 rather than wrapping, and no wait lasts longer than a second:
    // for UINT64_MAX it is exactly one second, after which the caller looks again.
    const uint64_t left = std::min(due - std::min(due, now), kSecond);
    const timespec timeout = {.tv_sec = static_cast<time_t>(left / kSecond),
                              .tv_nsec = static_cast<long>(left % kSecond)};
    pollfd wake = {.fd = lapic_.wake, .events = POLLIN};
    // ppoll puts the caller's signal mask in place for the wait alone, in one step, so a signal
    // that came just before still ends it.
    if (ppoll(&wake, 1, &timeout, &signals_) < 0) {
        run_->exit_reason = KVM_EXIT_INTR;
        return -EINTR;
    }
    eventfd_t count;
    // Resets the event, or the next wait would end at once. The count itself doesn't matter.
    eventfd_read(lapic_.wake, &count);
    return 0;
}

// Signals of other processors change the state at once. An interrupt that is taken now is returned.
std::optional<uint8_t> VCPU::TakeEvents() {
    constexpr uint8_t kNMI = 2;
    const std::lock_guard guard(machine_.chips.lock);
    // Cleared before the events are looked at and under the lock, so that none that comes later is
    // missed.
    lapic_.news = false;
    if (std::exchange(lapic_.init, false)) {
        // After INIT the first processor starts over at once, while the others wait for a start
        // signal.
        Reset();
        mpState_ = index_ == 0 ? KVM_MP_STATE_RUNNABLE : KVM_MP_STATE_INIT_RECEIVED;
    }
    const int vector = std::exchange(lapic_.startVector, -1);
    // A start signal counts only after INIT; otherwise it is dropped. Vector 0x9A gives selector
    // 0x9A00 and base 0x9A000, with execution beginning at offset 0.
    if (vector >= 0 && mpState_ == KVM_MP_STATE_INIT_RECEIVED) {
        processor_.sregs.cs.selector = static_cast<uint16_t>(vector << 8);
        processor_.sregs.cs.base = static_cast<uint32_t>(vector) << 12;
        processor_.regs.rip = 0;
        mpState_ = KVM_MP_STATE_RUNNABLE;
    }
    std::optional<uint8_t> interrupt;
    if (mpState_ == KVM_MP_STATE_RUNNABLE) {
        // An NMI goes first and doesn't ask whether interrupts are taken. It stays pending while
        // the processor isn't runnable.
        if (std::exchange(lapic_.nmi, false)) {
            interrupt = kNMI;
        } else if (processor_.TakesInterrupts()) {
            interrupt = machine_.chips.Acknowledge(&lapic_);
        }
    }
    // An interrupt that can't be taken yet must not be forgotten: the mark makes ExecuteSlice look
    // again before the next instruction.
    if (machine_.chips.HasInterrupt(&lapic_)) {
        lapic_.news = true;
    }
    return interrupt;
}

// What the process has answered stands in the run record.
void VCPU::TakeAnswer() {
    const char* const data = reinterpret_cast<char*>(run_) + kPortData;
    uint32_t value = 0;
    switch (unfinished_) {
        case Unfinished::PortRead:
            // There may be many elements for a repeated input. Each is widened to 32 bits; the
            // upper bytes stay 0, as all elements have the same size.
            for (uint32_t i = 0; i < run_->io.count; i++) {
                memcpy(&value, data + i * run_->io.size, run_->io.size);
                portAnswers_.push_back(value);
            }
            break;
        case Unfinished::PortWrite:
            portWritten_ = true;
            break;
        case Unfinished::MemoryRead:
            memcpy(&value, run_->mmio.data, run_->mmio.len);
            memoryAnswers_.push_back(value);
            break;
        case Unfinished::Nothing:
            break;
    }
    // The answer is taken once; another exit of the same instruction sets this anew.
    unfinished_ = Unfinished::Nothing;
}

std::optional<int> VCPU::LeaveForWrites() {
    if (memoryWrites_.empty()) {
        // Without writes, only string output may still have to leave, and Out has filled the run
        // record for it.
        return std::exchange(leavesForString_, false) ? std::optional(0) : std::nullopt;
    }
    // The run record holds one write, so each takes an exit of its own. Complete hands over the
    // rest on later entries, before any further instruction.
    const MemoryWrite write = memoryWrites_.front();
    memoryWrites_.pop_front();
    run_->exit_reason = KVM_EXIT_MMIO;
    run_->mmio = {.phys_addr = write.address, .len = write.size, .is_write = 1};
    memcpy(run_->mmio.data, &write.value, write.size);
    return 0;
}

// Whether guest code is to be left after a step that began at `place`.
std::optional<int> VCPU::Finish(PlayedStep result, uint32_t place) {
    // The instruction has ended one way or another, so its answers must not serve the next one.
    memoryAnswers_.clear();
    if (result == PlayedStep::Done) {
        return LeaveForWrites();
    }
    if (result == PlayedStep::Shutdown) {
        run_->exit_reason = KVM_EXIT_SHUTDOWN;
        return 0;
    }
    // The processor has met something it can't play. The first eight bytes of the code go to the
    // log, with ff for those outside memory, and the process gets an emulation error.
    std::string code;
    for (uint32_t i = 0; i < 8; i++) {
        const Slot* const slot = machine_.memory.Find(place + i);
        char byte[4];
        snprintf(byte, sizeof byte, " %02x",
                 slot == nullptr ? 0xFF : *static_cast<uint8_t*>(slot->At(place + i)));
        code += byte;
    }
    Log("vcpu-%u: the played KVM can't execute the code at %#x:%s\n", index_, place, code.c_str());
    run_->exit_reason = KVM_EXIT_INTERNAL_ERROR;
    run_->internal.suberror = KVM_INTERNAL_ERROR_EMULATION;
    run_->internal.ndata = 0;
    return 0;
}

// The caller must hold the memory lock. Empty means that guest code can go on.
std::optional<int> VCPU::Execute() {
    answersUsed_ = 0;
    // Drops writes queued by an execution that was left half way, since the instruction queues
    // them again. Writes of finished instructions have been handed over by now.
    memoryWrites_.clear();
    // Taken before the step, which moves the instruction pointer.
    const auto place = static_cast<uint32_t>(processor_.sregs.cs.base + processor_.regs.rip);
    try {
        return Finish(processor_.Step(this), place);
    } catch (const Leave&) {
        // Complete compares this with the pointer at the next entry to see whether the answer
        // still belongs to the instruction.
        unfinishedPlace_ = processor_.regs.rip;
        return 0;
    }
}

std::optional<int> VCPU::ExecuteSlice() {
    // Held for the slice, not for each instruction. Between slices requests that change memory get
    // their turn.
    const std::shared_lock guard(machine_.memory.lock);
    for (int i = 0; i < kSlice; i++) {
        // Looked at before each instruction, so the lock of the chips is taken only when there is
        // news.
        if (lapic_.news) {
            if (const std::optional<uint8_t> vector = TakeEvents()) {
                const auto place = static_cast<uint32_t>(processor_.regs.rip);
                if (const auto result = Finish(processor_.Interrupt(this, *vector), place)) {
                    return result;
                }
            }
        }
        // The processor has halted or waits for a start signal; Enter then waits instead of
        // playing.
        if (!IsRunning()) {
            break;
        }
        if (const std::optional<int> result = Execute()) {
            return result;
        }
    }
    return {};
}

// What the guest has begun before it was left. False when it is to be left again.
bool VCPU::Complete() {
    if (LeaveForWrites()) {
        return false;
    }
    // The caller has moved the processor elsewhere, so the answer has lost its instruction and is
    // dropped.
    if (unfinished_ == Unfinished::Nothing || processor_.regs.rip != unfinishedPlace_) {
        unfinished_ = Unfinished::Nothing;
        memoryAnswers_.clear();
        return true;
    }
    TakeAnswer();
    // Kept from before the execution, which changes the registers.
    const kvm_regs set = processor_.regs;
    const std::shared_lock guard(machine_.memory.lock);
    // A repeated input may have many answers, one for each element. With three answers the
    // instruction is executed three times before normal execution goes on, so none is left over.
    do {
        if (Execute()) {
            return false;
        }
    } while (!portAnswers_.empty());
    // Registers that the caller set after the exit win over what the instruction has put into
    // them. Only the instruction pointer is taken from the execution, so that it isn't done again.
    if (registersSet_) {
        const uint64_t next = processor_.regs.rip;
        processor_.regs = set;
        processor_.regs.rip = next;
    }
    return true;
}

int VCPU::Enter() {
    // Another thread may set this at any time. Even then a begun instruction is completed below,
    // but no new one is started.
    const bool enters = __atomic_load_n(&run_->immediate_exit, __ATOMIC_SEQ_CST) == 0;
    if (mpState_ == KVM_MP_STATE_UNINITIALIZED) {
        const int result = enters ? Wait(UINT64_MAX) : -EINTR;
        if (result == 0) {
            // The wait may have ended by a signal from another processor, and this is where it
            // takes effect. The caller gets EAGAIN and has to enter again.
            TakeEvents();
        }
        return result != 0 ? result : -EAGAIN;
    }
    if (!Complete()) {
        return 0;
    }
    while (enters) {
        // Asked before each slice, which bounds the delay of a signal to one slice or one wait.
        if (IsSignalled()) {
            run_->exit_reason = KVM_EXIT_INTR;
            break;
        }
        if (const std::optional<int> result = ExecuteSlice()) {
            return *result;
        }
        std::unique_lock guard(machine_.chips.lock);
        // Brings the timers up to date and learns when the next is due. The lock is released
        // before the wait, or other threads couldn't send what it waits for.
        const uint64_t due = machine_.chips.Advance(Hostinfo_MonotonicTimeNS());
        guard.unlock();
        if (const int result = IsRunning() ? 0 : Wait(due); result != 0) {
            return result;
        }
    }
    return -EINTR;
}

void VCPU::SetRegisters(const kvm_regs& regs) {
    // Complete must know that these came from the caller, to keep them when it finishes an
    // instruction.
    processor_.regs = regs;
    registersSet_ = true;
}

int VCPU::Run() {
    constexpr uint64_t kKnown = KVM_SYNC_X86_REGS | KVM_SYNC_X86_SREGS;
    hasRun_ = true;
    // Other groups of registers can't be passed in the run record, and asking for them is an
    // error.
    if (((run_->kvm_valid_regs | run_->kvm_dirty_regs) & ~kKnown) != 0) {
        return Fail(EINVAL);
    }
    if ((run_->kvm_dirty_regs & KVM_SYNC_X86_REGS) != 0) {
        SetRegisters(run_->s.regs.regs);
    }
    if ((run_->kvm_dirty_regs & KVM_SYNC_X86_SREGS) != 0) {
        processor_.sregs = run_->s.regs.sregs;
    }
    run_->kvm_dirty_regs = 0;
    // Signals wait until guest code has been left, but for those that say what went wrong here.
    sigset_t all;
    sigfillset(&all);
    // These come from faults in this code itself. Blocked, they couldn't reach a handler of the
    // process.
    for (const int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGABRT}) {
        sigdelset(&all, signal);
    }
    pthread_sigmask(SIG_SETMASK, &all, &signals_);
    const int result = Enter();
    // Matters only between two entries; what is set from here on concerns the next one.
    registersSet_ = false;
    // Copied after errors and interruptions as well, so the record is current whenever the call
    // returns.
    if ((run_->kvm_valid_regs & KVM_SYNC_X86_REGS) != 0) {
        run_->s.regs.regs = processor_.regs;
    }
    if ((run_->kvm_valid_regs & KVM_SYNC_X86_SREGS) != 0) {
        run_->s.regs.sregs = processor_.sregs;
    }
    run_->if_flag = (processor_.regs.rflags >> 9 & 1) != 0;
    run_->cr8 = processor_.sregs.cr8;
    run_->apic_base = processor_.sregs.apic_base;
    // Pending signals are delivered here, when the run record is complete. errno is set only after
    // that, so a handler can't spoil it.
    pthread_sigmask(SIG_SETMASK, &signals_, nullptr);
    return result < 0 ? Fail(-result) : result;
}

// ---- Requests ----------------------------------------------------------------------------------

template <typename Record>
int Give(const Record& record, void* argument) {
    // The size comes from the record's type, so the argument must have room for all of it.
    memcpy(argument, &record, sizeof record);
    return 0;
}
// The reverse of Give: the size is that of the destination.
template <typename Record>
int Take(const void* argument, Record* record) {
    memcpy(record, argument, sizeof *record);
    return 0;
}

// Gives the checks of all kept records the same signature, so that they fit into one table.
template <typename Record>
int CheckRecord(const void* record) {
    return PlayedRules_Check(*static_cast<const Record*>(record));
}

// State that guests here don't touch: what has been set can be got.
constexpr struct {
    unsigned long get;
    unsigned long set;
    // Gives an error number, or 0 if the record can be taken over.
    int (*check)(const void* record);
} kKeptRecords[] = {
    {KVM_GET_XSAVE, KVM_SET_XSAVE, CheckRecord<kvm_xsave>},
    {KVM_GET_XCRS, KVM_SET_XCRS, CheckRecord<kvm_xcrs>},
    {KVM_GET_DEBUGREGS, KVM_SET_DEBUGREGS, CheckRecord<kvm_debugregs>},
};

kvm_vcpu_events VCPU::GetEvents() {
    const std::lock_guard guard(machine_.chips.lock);
    kvm_vcpu_events events = {};
    events.flags =
        KVM_VCPUEVENT_VALID_NMI_PENDING | KVM_VCPUEVENT_VALID_SHADOW | KVM_VCPUEVENT_VALID_SMM;
    events.interrupt.shadow = processor_.shadow ? KVM_X86_SHADOW_INT_STI : 0;
    events.nmi.pending = lapic_.nmi;
    return events;
}
void VCPU::SetEvents(const kvm_vcpu_events& events) {
    const std::lock_guard guard(machine_.chips.lock);
    // Only fields whose flag is set are taken over; the others keep their state.
    if ((events.flags & KVM_VCPUEVENT_VALID_SHADOW) != 0) {
        processor_.shadow = events.interrupt.shadow != 0;
    }
    if ((events.flags & KVM_VCPUEVENT_VALID_NMI_PENDING) != 0) {
        lapic_.nmi = events.nmi.pending != 0;
    }
    lapic_.Wake();
}

// Stops at the first that can't be moved, and tells how many have been.
int VCPU::MoveMSRs(unsigned long request, kvm_msrs* list) {
    const bool get = request == KVM_GET_MSRS;
    int moved = 0;
    // With three entries of which the second is refused, the result is 1: the first has been moved
    // and the third isn't tried.
    for (kvm_msr_entry& entry : std::span(list->entries, list->nmsrs)) {
        uint64_t value = entry.data;
        if (get ? !PlayedRules_HasMSR(entry.index) || !ReadMSR(entry.index, &value)
                : !PlayedRules_CanWriteMSR(entry.index) || !WriteMSR(entry.index, value)) {
            break;
        }
        entry.data = value;
        moved++;
    }
    return moved;
}

// The processor stays what the guest has seen.
int VCPU::SetCPUID(const kvm_cpuid2& list) {
    if (const int error = hasRun_ ? EINVAL : PlayedRules_Check(list); error != 0) {
        return Fail(error);
    }
    leaves_.assign(list.entries, list.entries + list.nent);
    return 0;
}

uint32_t VCPU::PhysicalBits() const {
    constexpr uint32_t kWithoutLeaf = 36;
    // The low byte of EAX in this leaf is the width of physical addresses. KVM_SET_SREGS checks
    // the registers against it, so the CPUID should be set first.
    const auto leaf = std::ranges::find(leaves_, 0x80000008, &kvm_cpuid_entry2::function);
    return leaf == leaves_.end() ? kWithoutLeaf : leaf->eax & 0xFF;
}

int VCPU::Request(unsigned long request, void* argument) {
    const std::lock_guard guard(lock_);
    // After a fork the child has the descriptors too but can't use them.
    return machine_.process == getpid() ? Serve(request, argument) : Fail(EIO);
}

int VCPU::Serve(unsigned long request, void* argument) {
    switch (request) {
        case KVM_RUN:
            return argument == nullptr ? Run() : Fail(EINVAL);
        case KVM_GET_REGS:
            return Give(processor_.regs, argument);
        case KVM_SET_REGS:
            SetRegisters(*static_cast<kvm_regs*>(argument));
            return 0;
        case KVM_GET_SREGS:
            return Give(processor_.sregs, argument);
        case KVM_SET_SREGS: {
            const auto& sregs = *static_cast<kvm_sregs*>(argument);
            // Checked before anything is copied, so refused registers leave the old ones in place.
            const int error = PlayedRules_Check(sregs, PhysicalBits());
            return error == 0 ? Take(argument, &processor_.sregs) : Fail(error);
        }
        case KVM_GET_MP_STATE:
            return Give(kvm_mp_state{processor_.halted ? KVM_MP_STATE_HALTED : mpState_}, argument);
        case KVM_SET_MP_STATE:
            mpState_ = static_cast<kvm_mp_state*>(argument)->mp_state;
            // Being halted is kept in the processor alone. HALTED is split here into a runnable
            // state and the mark, and KVM_GET_MP_STATE puts the two together again.
            processor_.halted = mpState_ == KVM_MP_STATE_HALTED;
            mpState_ = processor_.halted ? KVM_MP_STATE_RUNNABLE : mpState_;
            return 0;
        case KVM_GET_VCPU_EVENTS:
            return Give(GetEvents(), argument);
        case KVM_SET_VCPU_EVENTS: {
            const auto& events = *static_cast<kvm_vcpu_events*>(argument);
            if (const int error = PlayedRules_Check(events); error != 0) {
                return Fail(error);
            }
            SetEvents(events);
            return 0;
        }
        case KVM_GET_LAPIC: {
            const std::lock_guard guard(machine_.chips.lock);
            return Give(lapic_.Save(), argument);
        }
        case KVM_SET_LAPIC: {
            const std::lock_guard guard(machine_.chips.lock);
            lapic_.Load(*static_cast<kvm_lapic_state*>(argument));
            return 0;
        }
        case KVM_NMI: {
            const std::lock_guard guard(machine_.chips.lock);
            lapic_.nmi = true;
            lapic_.Wake();
            return 0;
        }
        case KVM_GET_MSRS:
        case KVM_SET_MSRS:
            return MoveMSRs(request, static_cast<kvm_msrs*>(argument));
        case KVM_SET_CPUID2:
            return SetCPUID(*static_cast<kvm_cpuid2*>(argument));
        case KVM_GET_TSC_KHZ:
            // The result is the frequency itself, not a record.
            return kTSCkHz;
        default:
            break;
    }
    for (const auto& [get, set, check] : kKeptRecords) {
        // Both requests of a pair find the record under the number that gets it.
        std::string& record = records_[get];
        if (request == get) {
            memcpy(argument, record.data(), record.size());
            return 0;
        }
        if (request == set) {
            const int error = check(argument);
            // Copies nothing when the check fails, so the old record stays.
            memcpy(record.data(), argument, error == 0 ? record.size() : 0);
            return error == 0 ? 0 : Fail(error);
        }
    }
    return Fail(ENOTTY);
}

// What all virtual CPUs share comes before the first of them, and the chips before what needs them.
int Prepare(Machine* machine, unsigned long request) {
    // The caller holds the chips' lock. These requests only note what exists, since the chips are
    // part of every Machine.
    const bool hasVCPUs = !machine->vcpus.empty();
    switch (request) {
        case KVM_SET_TSS_ADDR:
            return 0;
        case KVM_SET_IDENTITY_MAP_ADDR:
            return hasVCPUs ? Fail(EINVAL) : 0;
        case KVM_CREATE_IRQCHIP:
            if (machine->hasChips || hasVCPUs) {
                return Fail(machine->hasChips ? EEXIST : EINVAL);
            }
            machine->hasChips = true;
            return 0;
        default:
            // KVM_CREATE_PIT2, the one request left: the timer needs the chips and can be created
            // once.
            if (machine->hasTimer || !machine->hasChips) {
                return Fail(machine->hasTimer ? EEXIST : ENOENT);
            }
            machine->hasTimer = true;
            return 0;
    }
}

int RequestOfMachine(Machine* machine, unsigned long request, void* argument) {
    if (machine->process != getpid()) {
        return Fail(EIO);
    }
    // Requests about memory are done before the chips' lock is taken. Virtual CPUs take the chips'
    // lock while holding the memory's, and the other order could lock up both.
    if (request == KVM_SET_USER_MEMORY_REGION) {
        return machine->memory.Set(*static_cast<kvm_userspace_memory_region*>(argument));
    }
    if (request == KVM_GET_DIRTY_LOG) {
        return machine->memory.GetLog(*static_cast<kvm_dirty_log*>(argument));
    }
    PlayedChips& chips = machine->chips;
    const std::lock_guard guard(chips.lock);
    switch (request) {
        case KVM_SET_TSS_ADDR:
        case KVM_SET_IDENTITY_MAP_ADDR:
        case KVM_CREATE_IRQCHIP:
        case KVM_CREATE_PIT2:
            return Prepare(machine, request);
        default:
            break;
    }
    // All requests below work on the chips, so these have to be created first.
    if (!machine->hasChips) {
        return Fail(ENXIO);
    }
    switch (request) {
        case KVM_SET_GSI_ROUTING: {
            const auto& table = *static_cast<kvm_irq_routing*>(argument);
            if (const int error = PlayedRules_Check(table); error != 0) {
                return Fail(error);
            }
            chips.SetRoutes(table);
            return 0;
        }
        case KVM_IRQ_LINE: {
            const auto& line = *static_cast<kvm_irq_level*>(argument);
            chips.SetLine(line.irq, line.level != 0);
            return 0;
        }
        case KVM_SIGNAL_MSI: {
            const auto& msi = *static_cast<kvm_msi*>(argument);
            // 1 tells that the message was delivered, 0 that it wasn't.
            return chips.SendMessage(msi.address_lo, msi.data) ? 1 : 0;
        }
        case KVM_GET_IRQCHIP:
        case KVM_SET_IRQCHIP: {
            auto& chip = *static_cast<kvm_irqchip*>(argument);
            const bool get = request == KVM_GET_IRQCHIP;
            // Comes before the number is used as an index: beyond the I/O APIC there is nothing,
            // and the numbers before it are the two PICs.
            if (chip.chip_id > KVM_IRQCHIP_IOAPIC) {
                return Fail(EINVAL);
            }
            if (chip.chip_id == KVM_IRQCHIP_IOAPIC) {
                return get ? Give(chips.ioapic, &chip.chip) : Take(&chip.chip, &chips.ioapic);
            }
            kvm_pic_state& pic = chips.pics[chip.chip_id];
            return get ? Give(pic, &chip.chip) : Take(&chip.chip, &pic);
        }
        case KVM_GET_PIT2:
            return Give(chips.pit, argument);
        case KVM_SET_PIT2:
            chips.SetPIT(*static_cast<kvm_pit_state2*>(argument));
            return 0;
        default:
            return Fail(ENOTTY);
    }
}

// ---- Descriptors -------------------------------------------------------------------------------

// Each is a file of its own in memory; machines live until the process ends.
struct Descriptors {
    std::mutex lock;
    std::map<ino_t, Machine*> machines;  // null: the system
    std::map<ino_t, VCPU*> vcpus;
};
Descriptors& GetDescriptors() {
    // Allocated and not destroyed, so it is still there for threads that run while the process is
    // ending.
    static Descriptors& descriptors = *new Descriptors;
    return descriptors;
}

// Duplicates of a descriptor lead to the same file and so to the same number, which a table of
// descriptor numbers couldn't offer. 0 stands for a descriptor that can't be examined.
ino_t NumberOf(int fd) {
    struct stat status;
    return fstat(fd, &status) == 0 ? status.st_ino : 0;
}

int NewFile(size_t bytes) {
    const int fd = static_cast<int>(syscall(SYS_memfd_create, "played KVM", MFD_CLOEXEC));
    return fd < 0 || ftruncate(fd, static_cast<off_t>(bytes)) == 0 ? fd : -1;
}

// A null machine makes a descriptor for the system as a whole.
int NewMachine(Machine* machine) {
    Descriptors& descriptors = GetDescriptors();
    const int fd = NewFile(0);
    const std::lock_guard guard(descriptors.lock);
    descriptors.machines[NumberOf(fd)] = machine;
    return fd;
}

int NewVCPU(Machine* machine, uint32_t index) {
    Descriptors& descriptors = GetDescriptors();
    // The file gets its size before the constructor maps it; touching a page beyond the end would
    // raise SIGBUS.
    const int fd = NewFile(kRunBytes);
    machine->vcpus.push_back(std::make_unique<VCPU>(machine, index, fd));
    const std::lock_guard guard(descriptors.lock);
    // Entered last, when the virtual CPU is complete, since from now on requests can find it.
    descriptors.vcpus[NumberOf(fd)] = machine->vcpus.back().get();
    return fd;
}

// What the host's processor has, as if KVM supported it all.
int GetSupportedCPUID(kvm_cpuid2* list) {
    constexpr struct {
        uint32_t leaf;
        uint32_t subleaves;
    } kLeaves[] = {{0x0, 1},        {0x1, 1},        {0x2, 1},       {0x4, 4},
                   {0x7, 1},        {0xB, 2},        {0xD, 2},       {0x80000000, 1},
                   {0x80000001, 1}, {0x80000007, 1}, {0x80000008, 1}};
    uint32_t count = 0;
    for (const auto& [leaf, subleaves] : kLeaves) {
        for (uint32_t subleaf = 0; subleaf < subleaves; subleaf++) {
            // The list comes with the number of entries it has room for; 16 are needed for all
            // leaves. On success the number is replaced by that of the entries filled.
            if (count == list->nent) {
                return Fail(E2BIG);
            }
            kvm_cpuid_entry2& entry = list->entries[count++];
            entry = {.function = leaf, .index = subleaf};
            // Leaf 7 is marked too, though only one of its subleaves is listed, so the guest gets
            // zeros for the others.
            entry.flags = subleaves > 1 || leaf == 0x7 ? KVM_CPUID_FLAG_SIGNIFCANT_INDEX : 0;
            __cpuid_count(leaf, subleaf, entry.eax, entry.ebx, entry.ecx, entry.edx);
        }
    }
    list->nent = count;
    return 0;
}

int CheckExtension(intptr_t capability) {
    switch (capability) {
        case KVM_CAP_TSC_CONTROL:
        case KVM_CAP_TSC_DEADLINE_TIMER:
            return 0;
        case KVM_CAP_SYNC_REGS:
            return KVM_SYNC_X86_REGS | KVM_SYNC_X86_SREGS | KVM_SYNC_X86_EVENTS;
        case KVM_CAP_IRQ_ROUTING:
            return 4096;
        // Whatever isn't named above is reported as present.
        default:
            return 1;
    }
}

int ListMSRs(kvm_msr_list* list) {
    constexpr uint32_t kNumbers[] = {0x10, 0x174, 0x1A0, 0x9E, 0xFE, 0x4B564D01};
    // The needed number is stored even when the room is too small, so the caller can come back
    // with a list that fits.
    const uint32_t room = std::exchange(list->nmsrs, std::size(kNumbers));
    if (room < std::size(kNumbers)) {
        return Fail(E2BIG);
    }
    std::ranges::copy(kNumbers, list->indices);
    return 0;
}

int RequestOfSystem(unsigned long request, void* argument) {
    // Requests that take no argument insist on null. KVM_CHECK_EXTENSION is the exception, as its
    // number is passed in the argument itself.
    if (_IOC_SIZE(request) == 0 && request != KVM_CHECK_EXTENSION && argument != nullptr) {
        return Fail(EINVAL);
    }
    switch (request) {
        case KVM_GET_API_VERSION:
            return KVM_API_VERSION;
        case KVM_GET_VCPU_MMAP_SIZE:
            return kRunBytes;
        case KVM_CHECK_EXTENSION:
            return CheckExtension(reinterpret_cast<intptr_t>(argument));
        case KVM_GET_MSR_INDEX_LIST:
            return ListMSRs(static_cast<kvm_msr_list*>(argument));
        case KVM_GET_SUPPORTED_CPUID:
            return GetSupportedCPUID(static_cast<kvm_cpuid2*>(argument));
        case KVM_CREATE_VM:
            return NewMachine(new Machine);
        default:
            return Fail(EINVAL);
    }
}

}  // namespace

int PlayedKVM_Open() { return NewMachine(nullptr); }

// Empty means that the request isn't one for this code, because of its type or its descriptor, and
// is left to the caller.
std::optional<int> PlayedKVM_Request(int fd, unsigned long request, void* argument) {
    if (_IOC_TYPE(request) != KVMIO) {
        return {};
    }
    Descriptors& descriptors = GetDescriptors();
    std::unique_lock guard(descriptors.lock);
    const ino_t number = NumberOf(fd);
    if (const auto vcpu = descriptors.vcpus.find(number); vcpu != descriptors.vcpus.end()) {
        // Released before the request, which may run guest code for long. The iterator stays good,
        // since entries are added to the map but not removed.
        guard.unlock();
        return vcpu->second->Request(request, argument);
    }
    const auto machine = descriptors.machines.find(number);
    if (machine == descriptors.machines.end()) {
        return {};
    }
    guard.unlock();
    if (machine->second == nullptr) {
        return RequestOfSystem(request, argument);
    }
    if (request == KVM_CREATE_VCPU) {
        // The argument is the index itself, not a pointer to it.
        return NewVCPU(machine->second,
                       static_cast<uint32_t>(reinterpret_cast<uintptr_t>(argument)));
    }
    return RequestOfMachine(machine->second, request, argument);
}
