// The device "VMGenCtr": 128 random bits in guest memory that change whenever the machine may have
// been duplicated or rolled back, so that the guest reseeds its random numbers.
#pragma once

// The guest can't move the value any more, until the machine is reset. Nothing happens without the
// device. With the default device lock held.
void VMGenCtr_LockAddr();
