// The host as the machine's process uses it: checks at start-up and power-on, the frequency of its
// processors, and where on it the process runs.
//
// Main thread, unless said otherwise.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

// The frequency of the time-stamp counter. Computed once; 0, with a message to the user, when there
// is no estimate.
uint32_t Host_GetTSCkHz();

// Puts the process on the processors and memory nodes that the configuration names. Before the
// machine powers on.
void Host_PlaceProcess();

// The functions of the host's library for memory nodes that the process uses, in the library's
// first binary interface: masks are plain arrays of bits.
struct HostNumaOps {
    int (*available)();  // -1: the host has no nodes
    int (*maxNode)();
    int (*nodeToCPUs)(int node, unsigned long* mask, int bytes);  // 0 or -1
    long long (*nodeSize64)(int node, long long* free);           // bytes
    int (*runOnNode)(int node);
    void (*setMembind)(const unsigned long* mask);
};
// Null when the host has no such library or no nodes.
const HostNumaOps* Host_LoadLibnuma();

// Asks for a faster host timer. When the host refuses, the user is told once why the guest's clock
// may suffer, and the answer is 0; else the request's result.
int Host_SetClockRate(unsigned rate);
// Whether its clock counts nanoseconds. Any thread.
bool Host_HasHighResClock();

void Host_LogUname();
// Logs the change. False, with errno, when the directory can't be entered.
[[nodiscard]] bool Host_Chdir(const std::string& path);
// As mprotect; a failure is logged. Any thread.
int Host_MemProtect(void* address, size_t length, int protection);
