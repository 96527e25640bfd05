// What the backdoor and the monitor share.
#pragma once

#include <cstddef>
#include <cstdint>

#include "vmcore/sharedArea.h"

inline constexpr unsigned kBackdoorChannels = 8;

struct BackdoorShared {
    uint8_t monitor0[24];
    uint8_t rpcChannelHasNews[kBackdoorChannels];
    uint8_t msgChannelHasNews[kBackdoorChannels];
    uint8_t nestingControlDisabled;
    uint8_t guestIntegrityDisabled;
    uint8_t monitor42[6];
};
static_assert(offsetof(BackdoorShared, rpcChannelHasNews) == 24 &&
              offsetof(BackdoorShared, nestingControlDisabled) == 40 &&
              sizeof(BackdoorShared) == 48);
inline constexpr SharedPerVM<BackdoorShared> kSharedBackdoor{"backdoorShared"};

// The arguments of USERCALL_BACKDOOR: an access to the low-bandwidth port.
struct BackdoorRequest {
    uint32_t size;       // 1, 2 or 4
    uint32_t direction;  // IOSpaceDirection
    uint32_t data;       // on return: what an IN reads
};
