// The settings of the MKS, read once at each power-on.
//
// Modules of the MKS read `mks.config` (mks/main/mks.h) and never ask the configuration themselves:
// so a setting holds for the whole run of a machine, and a user's preference counts where the
// machine says nothing else.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

struct MKSConfig {
    using Bool = bool;
    using Int32 = int32_t;
    using Int64 = int64_t;
    using TriState = int32_t;  // 0 and 1; -1 leaves it to the module
    using String = std::optional<std::string>;

#define MKS_KEY(type, field, key, defaultValue) type field{};
#include "mks/main/mksConfigKeys.inc"
#undef MKS_KEY

    // Follow from the keys above.
    bool allowKeyboardUngrab = false;
    bool noSharedMemoryImages = false;  // the X server gets its pictures through the connection
    bool enableSVGA3D21 = false;
    bool recordToggle = false;  // a key starts and ends a recording
    bool enableSM5 = false;     // shaders of model 5
};

// Reads all of it. The machine's setting counts when it differs from the default; else the user's
// preference does. Main thread.
MKSConfig MKS_ReadConfig();
