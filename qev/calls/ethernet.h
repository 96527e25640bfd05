// Calls into the network adapters, for the layers below, which can't include the owner's own
// headers. Main thread.
#pragma once

#include <cstdint>

// Connects the adapters whose link is to come back after a delay at once: the machine is about to
// be stunned.
void Zorad_EthernetReconnectNow();
// Connects these adapters (bit n: ethernetN) after a delay, so that the guest notices the change.
void Zorad_EthernetScheduleReconnect(uint32_t adapters);
void Zorad_EthernetCancelReconnect(unsigned adapter);
// A hot-plug batch has ended: forgets which adapters it has changed.
void Zorad_EthernetClearBatchMarks();
