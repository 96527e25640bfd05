// Calls into the network adapters, for the layers below, which can't include the owner's own
// headers. Main thread.
#pragma once

// Connects the adapters whose link is to come back after a delay at once: the machine is about to
// be stunned.
void Zorad_EthernetReconnectNow();
