// The user interface behind the message layer: management clients that are connected.
#pragma once

// Nobody is there to see a message or, with `dialog`, to answer one.
bool VUINoConnection(bool dialog);
// Publishes the machine's configuration again.
void VUIPublishConfig();
