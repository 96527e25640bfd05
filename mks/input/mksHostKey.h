// Keys of the host that its desktop or the user interface gets while input is grabbed. Under the
// MKS lock.
#pragma once

#include <cstdint>

#include "mks/input/mksRemapper.h"

// The trigger types a key on the host's desktop, with these modifiers.
enum class MKSUngrabFirst : bool { No, Yes };
uint32_t MKSHostKey_Add(const MKSKeyTrigger& trigger, uint8_t modifiers, uint32_t usage,
                        MKSUngrabFirst ungrabFirst);

// The keys that the user interface has listed at "mks/uiHookedKeys/keylist": it finds them at
// "pressed" there. Starting reads the list; false when the tree database refuses.
bool MKSHostKey_StartHookedKeys();
void MKSHostKey_LoadHookedKeys();
void MKSHostKey_StopHookedKeys();
