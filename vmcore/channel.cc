/*
 * Numbers channel names: Channel_Register and the user call both end in Register, which returns
 * the number of a known name or appends a new one. The list lives in a device that PowerOn
 * creates, and PowerOff clears the pointer to it, so calls belong between the two. A number is the
 * name's position in the list, which is why entries are not removed.
 */
#include "vmcore/channel.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "lib/moduleTable/moduleRows.h"
#include "qev/main/device/device.h"
#include "vmcore/sharedArea.h"
#include "vmcore/userCalls.h"

namespace {

constexpr int kMaxPayload = 256;
constexpr size_t kMaxChannels = 50;
constexpr size_t kNameLength = 23;  // compared

void PowerOff(Device* device);
constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
};

// Guarded by the VM lock while the machine runs.
struct ChannelRegistry : Device {
    // Room for 50 names up front keeps emplace_back from reallocating, so views from
    // Channel_GetName stay valid.
    ChannelRegistry() : Device("Channel", &kDeviceOps) { names.reserve(kMaxChannels); }

    std::vector<std::string> names;  // by channel number; they never move
    uint32_t* const numChannels = SharedArea_GetPerVM<uint32_t>("numChannels");
};
ChannelRegistry* registry = nullptr;

void PowerOff(Device* device) {
    registry = nullptr;
    Device_DefaultPowerOff(device);
}

bool PowerOn() {
    registry = new ChannelRegistry;
    Device_Register(registry);
    return true;
}

int Register(std::string_view name) {
    std::vector<std::string>& names = registry->names;
    const auto found = std::ranges::find_if(names, [=](std::string_view other) {
        return other.substr(0, kNameLength) == name.substr(0, kNameLength);
    });
    if (found == names.end()) {
        if (names.size() == kMaxChannels) {
            return -1;
        }
        names.emplace_back(name);
        ++*registry->numChannels;
        return static_cast<int>(names.size()) - 1;
    }
    return static_cast<int>(found - names.begin());
}

void ServeRegister(UserCallBlock* block) {
    struct Arguments {
        int16_t channel;  // out
        char name[kNameLength + 1];
    };
    auto* arguments = block->As<Arguments>();
    // A name that fills its 24 bytes without a terminator ends there.
    arguments->channel = static_cast<int16_t>(
        Register({arguments->name, strnlen(arguments->name, sizeof arguments->name)}));
}
USER_CALL(USERCALL_REGISTER_CHANNEL, UserCallVMLock::Held, ServeRegister);

}  // namespace

int Channel_Register(std::string_view name, int payloadSize) {
    return payloadSize > kMaxPayload ? -1 : Register(name);
}

// Reads just the data pointer, which a registration on another thread leaves alone. `channel` must
// come from Register.
std::string_view Channel_GetName(int channel) { return registry->names.data()[channel]; }

POWERON_ROW(39, "Channel", PowerOn, nullptr);
