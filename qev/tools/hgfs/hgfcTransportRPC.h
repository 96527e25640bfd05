// Requests of a file copy (lib/hgFileCopy/hgFileCopy.h) to the file server in the guest's tools,
// as messages of guest RPC. Main thread.
#pragma once

#include <string>

#include "lib/hgFileCopy/hgFileCopy.h"

// A transport to this application of the guest (Tools_GetHgfsChannel). Requests that a checkpoint
// cuts off are sent again afterwards; all are answered by the machine's power-off.
HGFileCopyTransport HgfcTransport_Create(std::string application);
// The machine goes on after a checkpoint.
void HgfcTransport_ResendPostponed();
