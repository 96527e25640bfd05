// Finds out that a Windows guest has stopped with a blue screen, by reading the screen.
#pragma once

#include <cstdint>

// The screen has changed. Within a frame, while MKSFrameWatcher::TextScreen watches.
void WinBSOD_Update(int32_t screenId);
