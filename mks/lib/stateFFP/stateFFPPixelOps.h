// What several kinds of pixel programs do with a colour.
#pragma once

#include "mks/lib/stateFFP/vmgiEmit.h"

enum class ColorKeyDiscard { Match, Others };

// Discards the pixel if the colour is the key, or if it isn't. All four components of a match
// differ by at most epsilon.
void StateFFP_EmitColorKeyTest(VMGIProgram* program, ColorKeyDiscard discard,
                               const VMGIEmitOperand& color, const VMGIEmitOperand& key,
                               const VMGIEmitOperand& epsilon);
