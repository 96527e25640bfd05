// Requests of file copies (lib/hgFileCopy/hgFileCopy.h) to the file server in the guest's tools, as
// messages of guest RPC: ToolsGetFileTransport (management/tools/toolsInt.h). Requests that a
// checkpoint cuts off are sent again afterwards; all are answered by the machine's power-off. Main
// thread.
#pragma once

// The machine goes on after a checkpoint.
void HgfcTransport_ResendPostponed();
