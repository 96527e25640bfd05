// The host has no sound.
#include "lib/soundlib/soundLib.h"
#include "qev/pending/pending.h"

PENDING std::unique_ptr<SoundBackend> SoundLib_CreateBackend(SoundDirection) { return nullptr; }
