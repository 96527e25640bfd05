// The guest's screens and the host's windows in the tree database.
#pragma once

// A frame is done: answers the fences that the user interface waits for. Within a frame, while
// MKSFrameWatcher::WindowFences watches.
void SWBVmdbSignalFence();
