// Checkpoint files as objects of the object library (lib/objlib/objLib.h), which must have been
// started. The handle's error codes are then ObjLibErrors.
#pragma once

#include <string>

#include "lib/checkpointdumper/dumper.h"

// A DumperOpenFn. `keyRing` is the KeySafeUserRing of an encrypted machine, or null; it is borrowed
// for the call. A new file belongs to its creator alone.
void* Dumper_OpenDefault(Dumper* dumper, const std::string& path, DumperAccess access,
                         void* keyRing);
