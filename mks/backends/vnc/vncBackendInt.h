// What the mirror of the screens and the back-ends share. Under the MKS lock.
#pragma once

#include <cstdint>
#include <span>

#include "lib/region/tileBitmap.h"
#include "lib/vnc/vnc.h"

// ---- vncSwb.cc: the mirror, while there is a back-end -----------------------------------------

// A client's first question is for the size of the guest's screens, if there are any. Clients that
// have a picture keep it until there is another one.
enum class VNCSWBClients { AreNew, HavePicture };
void VNCSWBStart(VNCSWBClients clients);
void VNCSWBStop();
// Tells a new client's server what the mirror has.
[[nodiscard]] VNCResult VNCSWBAttach(VNCServer* server);

// ---- vncBackend.cc: to all back-ends ----------------------------------------------------------

// The mirrored pixels are about to go.
void VNCBackendTopologyChanging();
void VNCBackendSetTopology(std::span<const VNCScreen> screens);
// Those tiles of a screen of the topology have changed.
void VNCBackendUpdateScreen(size_t index, const TileBitmap& changed);
void VNCBackendSetCursor(const VNCCursor& cursor);
void VNCBackendSetCursorPosition(miPoint position);  // on the guest's desktop
