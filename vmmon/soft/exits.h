// Accesses that the process serves: the processor leaves guest code for them, as KVM does.
//
// A read abandons its instruction, which runs again with the answers that have been recorded for
// it. Writes to memory are queued, and leave one by one when the instruction is complete.
#pragma once

#include <cstdint>

#include "vmmon/kvm.h"
#include "vmmon/soft/architecture.h"

namespace soft {

// Thrown by a read of memory that has no answer yet.
struct Abandoned {};

class Exits {
  public:
    static constexpr unsigned kMaxMemoryBytes = 8;  // of one exit
    static constexpr unsigned kMaxPortBytes = 1024;

    // The run record, and behind it the data of ports.
    struct Record {
        alignas(8) uint8_t run[kPageSize];
        alignas(8) uint8_t portData[kMaxPortBytes];
    };
    static_assert(sizeof(kvm_run) <= sizeof(Record::run));
    kvm_run* Run() { return reinterpret_cast<kvm_run*>(record_.run); }

    // ---- For instructions ----

    uint64_t ReadMemory(uint64_t address, unsigned bytes);  // or throws Abandoned
    void WriteMemory(uint64_t address, unsigned bytes, uint64_t value);
    // Ports are frequent, so they throw nothing. Null and false mean that the instruction has to
    // return as if it hadn't begun. ReadPort may lower `count`, to what it has an answer for.
    const uint8_t* ReadPort(uint16_t port, unsigned bytes, unsigned* count);
    [[nodiscard]] bool WritePort(uint16_t port, unsigned bytes, uint32_t value);
    // For OUTS, which KVM completes before it leaves.
    void WritePortLater(uint16_t port, unsigned bytes, uint32_t value);
    void DropWrites() { numWrites_ = nextWrite_ = 0; }  // the instruction doesn't complete

    // ---- For the loop of the virtual CPU ----

    // True when guest code is to be left now, for what the run record says.
    bool TakeExit() { return (due_ || nextWrite_ != numWrites_) && PrepareExit(); }
    bool AwaitsAnswer() const { return question_ != Question::None; }
    // Takes the answer from the run record. The instruction runs next.
    void TakeAnswer();
    // The instruction is complete, or will not run again.
    void ForgetAnswers();

  private:
    // An FXSAVE image that crosses a page is the most that an instruction reads or writes.
    static constexpr unsigned kMaxAccesses = sizeof(FXImage) / kMaxMemoryBytes + 8;
    enum class Question : uint8_t { None, Memory, Port };
    struct MemoryAccess {
        uint64_t address;
        uint64_t value;
        unsigned bytes;
    };
    struct PortAccess {
        uint16_t port;
        uint8_t direction;
        unsigned bytes;
        unsigned count;
    };

    bool PrepareExit();
    bool TakePortAnswer(uint16_t port, uint8_t direction, unsigned bytes);
    void LeaveForPort(const PortAccess& access);

    bool due_ = false;  // the run record holds an exit
    Question question_ = Question::None;
    bool portAnswered_ = false;
    unsigned numWrites_ = 0;
    unsigned nextWrite_ = 0;
    unsigned numAnswers_ = 0;
    unsigned nextAnswer_ = 0;
    PortAccess port_ = {};
    MemoryAccess writes_[kMaxAccesses];
    MemoryAccess answers_[kMaxAccesses];  // behind the last one, the open question
    Record record_ = {};
};

}  // namespace soft
