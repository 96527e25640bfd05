/*
 * Frees the records of closed clients from both lists and lets the next close schedule another
 * cleanup.
 */
#include "lib/usbarblib/usbArbLib.h"

void UsbArbLibFreeClosedClientsCb(void* clientData) {
    auto* state = static_cast<UsbArbLibState*>(clientData);
    const auto isClosed = [](const UsbArbLibClient& client) { return !client.open; };
    state->newClients.remove_if(isClosed);
    state->attachedClients.remove_if(isClosed);
    state->cleanupScheduled = false;
}
