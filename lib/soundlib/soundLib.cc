// qev has no back-end for the host's sound.
#include "lib/soundlib/soundLib.h"

// Weak, so that a test can listen.
__attribute__((weak)) std::unique_ptr<SoundBackend> SoundLib_CreateBackend(SoundDirection) {
    return nullptr;
}
