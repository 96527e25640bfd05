// Guest integrity: the monitor watches the guest and reports what it finds to one consumer outside.
//
// The consumer connects over a WebSocket with a ticket for the service "guestIntegrity". Each alert
// of the monitor reaches it as one message, unchanged and in order. Up to 128 alerts wait while
// nobody is connected or the connection is slow; what is lost is logged. The monitor can also have
// the machine suspended or, where that is impossible, powered off.
//
// "guestIntegrity.enable" turns it on, on virtual hardware that has it.
#pragma once

struct AsyncSocket;

// Any thread, while a configuration is loaded.
bool GI_IsEnabled();

// Takes a connected WebSocket over and closes it when it isn't wanted: there is a consumer already,
// or the machine doesn't use guest integrity. Main thread.
void GI_AcceptConnection(AsyncSocket* asock);
