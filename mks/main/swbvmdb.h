// The guest's screens and the host's windows in the tree database.
#pragma once

#include <cstdint>
#include <optional>

struct SWBOverlayBitmap;

// A frame is done: answers the fences that the user interface waits for. Within a frame, while
// MKSFrameWatcher::WindowFences watches.
void SWBVmdbSignalFence();

// The picture that the user interface has put there for the overlays of windows. Nothing when it
// can't be read. With the MKS lock held.
std::optional<SWBOverlayBitmap> SWBVmdb_ReadWindowOverlayBitmap(uint32_t bitmapId);
