#include "vmmon/soft/exits.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <utility>

namespace soft {

uint64_t Exits::ReadMemory(uint64_t address, unsigned bytes) {
    if (nextAnswer_ == kMaxAccesses) {
        return UINT64_MAX;
    }
    MemoryAccess& access = answers_[nextAnswer_];
    if (nextAnswer_ < numAnswers_ && access.address == address && access.bytes == bytes) {
        nextAnswer_++;
        return access.value;
    }
    // Another processor may have changed the instruction, or what it has read from memory.
    numAnswers_ = nextAnswer_;
    access = {.address = address, .value = 0, .bytes = bytes};
    Run()->exit_reason = KVM_EXIT_MMIO;
    Run()->mmio = {.phys_addr = address, .len = bytes, .is_write = 0};
    question_ = Question::Memory;
    due_ = true;
    throw Abandoned{};
}

void Exits::WriteMemory(uint64_t address, unsigned bytes, uint64_t value) {
    if (numWrites_ < kMaxAccesses) {
        writes_[numWrites_++] = {.address = address, .value = value, .bytes = bytes};
    }
}

bool Exits::TakePortAnswer(uint16_t port, uint8_t direction, unsigned bytes) {
    return std::exchange(portAnswered_, false) && port_.port == port &&
           port_.direction == direction && port_.bytes == bytes;
}

void Exits::LeaveForPort(const PortAccess& access) {
    port_ = access;
    Run()->exit_reason = KVM_EXIT_IO;
    Run()->io = {.direction = access.direction,
                 .size = static_cast<uint8_t>(access.bytes),
                 .port = access.port,
                 .count = access.count,
                 .data_offset = offsetof(Record, portData)};
    due_ = true;
}

const uint8_t* Exits::ReadPort(uint16_t port, unsigned bytes, unsigned* count) {
    if (TakePortAnswer(port, KVM_EXIT_IO_IN, bytes)) {
        *count = std::min(*count, port_.count);
        return record_.portData;
    }
    LeaveForPort({port, KVM_EXIT_IO_IN, bytes, std::min(*count, kMaxPortBytes / bytes)});
    question_ = Question::Port;
    return nullptr;
}

bool Exits::WritePort(uint16_t port, unsigned bytes, uint32_t value) {
    if (TakePortAnswer(port, KVM_EXIT_IO_OUT, bytes)) {
        return true;
    }
    WritePortLater(port, bytes, value);
    question_ = Question::Port;
    return false;
}

void Exits::WritePortLater(uint16_t port, unsigned bytes, uint32_t value) {
    LeaveForPort({port, KVM_EXIT_IO_OUT, bytes, 1});
    memcpy(record_.portData, &value, sizeof value);
}

bool Exits::PrepareExit() {
    if (std::exchange(due_, false)) {
        return true;
    }
    const MemoryAccess& write = writes_[nextWrite_++];
    Run()->exit_reason = KVM_EXIT_MMIO;
    Run()->mmio = {.phys_addr = write.address, .len = write.bytes, .is_write = 1};
    memcpy(Run()->mmio.data, &write.value, write.bytes);
    if (nextWrite_ == numWrites_) {
        DropWrites();
    }
    return true;
}

void Exits::TakeAnswer() {
    if (std::exchange(question_, Question::None) == Question::Memory) {
        MemoryAccess& access = answers_[numAnswers_++];
        memcpy(&access.value, Run()->mmio.data, access.bytes);
    } else {
        portAnswered_ = true;
    }
    nextAnswer_ = 0;
}

void Exits::ForgetAnswers() {
    question_ = Question::None;
    portAnswered_ = false;
    numAnswers_ = nextAnswer_ = 0;
}

}  // namespace soft
