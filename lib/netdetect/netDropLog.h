// One line about a frame that the traffic filter has blocked, while details are logged.
#pragma once

#include <cstdint>
#include <span>

// `payload` is what follows the Ethernet header with that type, and may hold anything.
void NetDetect_LogDrop(uint16_t etherType, std::span<const uint8_t> payload);
