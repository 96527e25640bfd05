// For tests that send frames: a network namespace of the test program's own, from which nothing
// reaches the host's networks.
#pragma once

#include <cstdint>
#include <string>

// An address of the namespace's loopback interface that a guest behind NAT may connect to.
inline constexpr char kPrivateHostAddress[] = "192.0.2.1";

// Moves the calling thread, and with it the threads and programs that it starts, into a new
// namespace. An ordinary user gets a user namespace with it, which takes a process that has no
// other threads yet. False when the host doesn't allow it: the test then skips.
[[nodiscard]] bool PrivateNetwork_Enter();

// Gives an interface of the namespace an IPv4 address and brings it up.
[[nodiscard]] bool PrivateNetwork_SetAddress(const std::string& interface, const char* address,
                                             uint32_t prefixBits);
