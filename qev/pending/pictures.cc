// Text in surfaces.
#include "lib/svga/sFont.h"
#include "qev/pending/pending.h"

// Ignores its arguments, so the surface keeps its earlier contents.
PENDING void SFont_DrawChar(const Svga3dImageView&, uint32_t, uint32_t, uint32_t, const SDrawColor&,
                            char) {}
