// What several kinds of pixel programs do with a colour: generated ones, translated ones, and those
// of blits.
#pragma once

#include "mks/lib/stateFFP/stateFFPKeys.h"
#include "mks/lib/vmgi/vmgiEmit.h"

// The interpolated colours: 0 diffuse, 1 specular.
VMGIEmitOperand StateFFP_ColorInput(VMGIProgram* program, uint32_t index);

// ---- Discarding pixels ----

enum class ColorKeyDiscard { Match, Others };

// Discards the pixel if the colour is the key, or if it isn't. All four components of a match
// differ by at most epsilon.
void StateFFP_EmitColorKeyTest(VMGIProgram* program, ColorKeyDiscard discard,
                               const VMGIEmitOperand& color, const VMGIEmitOperand& key,
                               const VMGIEmitOperand& epsilon);

// The colour key of a stage whose texture has this format: discards the pixel if the texel is it.
void StateFFP_EmitColorKeyDiscard(VMGIProgram* program, const StateFFPPixelStage& entry,
                                  uint32_t stage, const VMGIEmitOperand& texel);

// Compares alpha as a whole number from 0 to 255.
void StateFFP_EmitAlphaTest(VMGIProgram* program, const StateFFPPixelKey& key,
                            const VMGIEmitOperand& color);
// Whether the test looks at the colour at all.
bool StateFFP_NeedsAlphaTest(const StateFFPPixelKey& key);

// ---- Finishing the colour: what changes a register works on its x, y and z ----

bool StateFFP_NeedsFogOrSpecular(const StateFFPSharedFlags& flags);

// How much of the colour stays, by the distance in z, or in w.
enum class FogDistance { Z, W };
void StateFFP_EmitFogFactor(VMGIProgram* program, StateFFPFogFunc function, FogDistance distance,
                            const VMGIEmitOperand& dst, const VMGIEmitOperand& position);

// `specular` is read if the flags ask for it.
void StateFFP_EmitSpecularAndFog(VMGIProgram* program, const StateFFPSharedFlags& flags,
                                 const VMGIEmitOperand& color, const VMGIEmitOperand& specular);

// Encodes the colour as sRGB if the key asks for it.
void StateFFP_EmitOutputGamma(VMGIProgram* program, const StateFFPPixelKey& key,
                              const VMGIEmitOperand& color);
