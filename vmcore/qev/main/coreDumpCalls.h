// What core dumps of the monitor ask of the devices above, which define this call.
#pragma once

#include <cstdint>

// The last value that the guest has reported through the backdoor. Any thread, with any lock held.
uint64_t Backdoor_GetLastGuestValue();
