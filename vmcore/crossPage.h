// A virtual CPU's cross page: what the monitor and the code that enters and leaves it share.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

struct VMCrossPage {
    uint32_t version;
    uint8_t reserved4[460];
    uint64_t rootAddress;  // of the page tables, in the machine
    uint8_t reserved472[48];
    uint64_t monitorStackPointer;
    uint8_t reserved528[104];
    uint64_t features;  // of the host
    uint8_t reserved640[1080];
    std::atomic<uint64_t> timerDeadline;  // of the monitor's timer, in pseudo-TSC cycles; all ones:
                                          // none
    uint8_t reserved1728[704];
    uint64_t switchError;  // 0: none
    uint8_t reserved2440[1656];
};
static_assert(offsetof(VMCrossPage, rootAddress) == 464);
static_assert(offsetof(VMCrossPage, monitorStackPointer) == 520);
static_assert(offsetof(VMCrossPage, features) == 632);
static_assert(offsetof(VMCrossPage, timerDeadline) == 1720);
static_assert(offsetof(VMCrossPage, switchError) == 2432);
static_assert(sizeof(VMCrossPage) == 4096);

// Null before the virtual CPU's address space exists. Any thread.
VMCrossPage* Monitor_GetCrossPage(int vcpu);
