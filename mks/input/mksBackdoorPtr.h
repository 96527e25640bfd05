// The pointer of guests whose tools ask the backdoor where the host's pointer is, and tell it where
// they have moved their own.
#pragma once

#include <cstdint>

#include "lib/region/rect.h"

// The backdoor's commands: the position as x << 16 | y. Any thread, without the MKS lock.
uint32_t MKSBackdoorPtr_GuestGet();
void MKSBackdoorPtr_GuestSet(int32_t x, int32_t y);

// A remote console has moved the pointer, or has left.
void MKS_RemotePointerSet(int32_t x, int32_t y);
void MKS_RemotePointerClear();

// ---- For the grab, under the MKS lock --------------------------------------------------------

// Where the guest's pointer is to appear with the grab.
void MKSBackdoorPtr_BeginGrabWarp(uint32_t windowId, miPoint point);
// Has the guest move its pointer there, and calls back when it has. False when the pointer is just
// leaving.
using MKSWarpDoneFn = void (*)(uint32_t windowId, miPoint point);
bool MKSBackdoorPtr_RequestWarp(uint32_t windowId, miPoint point, MKSWarpDoneFn done);
void MKSBackdoorPtr_CancelWarp();

// ---- Any thread --------------------------------------------------------------------------------

int64_t MKSBackdoorPtr_LastSetTimeUs();  // 0: never
bool MKSBackdoorPtr_GuestHasAsked();
