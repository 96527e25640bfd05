// Calls into the serial ports, for the layers below, which can't include the owner's own headers.
#pragma once

// Gives terminals that ports have made raw their settings back.
// Panic calls this on any thread, with any lock held: it must neither wait nor fail.
void SerialPanicHook();
