// A USB mouse that gives positions: its descriptors, its answers to control requests, and its
// reports. How requests come to it is the controller's business (xhciInt.h).
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

// One report fills 7 bytes: buttons, X and Y, wheel, AC Pan.
struct USBPointerReport {
    static constexpr uint16_t kMaxPosition = 0x7FFF;
    static constexpr size_t kSize = 7;

    uint8_t buttons = 0;  // bit 0 left, 1 right, 2 middle, 3 back, 4 forward
    uint16_t x = 0;       // 0 to kMaxPosition across the guest's desktop
    uint16_t y = 0;
    int8_t wheel = 0;  // positive away from the user
    int8_t pan = 0;    // positive to the right

    std::array<uint8_t, kSize> Encode() const;
    bool operator==(const USBPointerReport&) const = default;
};

// The first 8 bytes of every control transfer.
struct USBSetup {
    static constexpr uint8_t kIn = 0x80;  // of requestType

    uint8_t requestType;
    uint8_t request;
    uint16_t value;
    uint16_t index;
    uint16_t length;

    bool IsIn() const { return (requestType & kIn) != 0; }
};
static_assert(sizeof(USBSetup) == 8);

inline constexpr uint8_t kUSBPointerControlPacket = 64;  // bytes

struct USBPointer {
    uint8_t configuration = 0;  // 0: none has been chosen
    USBPointerReport last;      // that the guest has got

    // The answer to a request, of any length, or nothing where the device stalls. No request of its
    // host to it has data that matters.
    std::optional<std::vector<uint8_t>> Control(const USBSetup& setup);
};
