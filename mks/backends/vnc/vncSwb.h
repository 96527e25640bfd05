// The mirror of the guest's screens for remote consoles: a copy of each screen's pixels, which all
// clients are served from, and in which only what really differs counts as changed.
//
// It runs while there is a client. The calls here are the broker's and the frame's; those for the
// back-ends are in vncBackendInt.h. Under the MKS lock; UpdateScreen with the GL lock, too.
#pragma once

#include <cstdint>

// A listener of the broker: `changes` are the flags of a screen's change (mks/swb).
void VNCSWB_ScreenChanged(int32_t screenId, uint32_t changes);
// The pixels of a screen have changed, as the compositor knows. Called in each frame while the
// remote display watches (MKSFrameWatcher::RemoteDisplay).
void VNCSWB_UpdateScreen(int32_t screenId);
// The guest has another cursor, or it is somewhere else.
void VNCSWB_UpdateCursor();
void VNCSWB_UpdateCursorPosition();
